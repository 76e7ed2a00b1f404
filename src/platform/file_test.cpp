#include "platform/file.h"

#include "platform/memory.h"
#include "platform/paths.h"

#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace platform;

namespace {

class FileTest : public testing::Test {
protected:
    void SetUp() override {
        folder = make_unique_file(temp_folder(), "vexa_test_");
        ASSERT_FALSE(folder.empty());
        remove_file(folder);
        ASSERT_TRUE(make_directories(folder + "/deep/er"));
    }
    void TearDown() override {
        for (const std::string& path : find_files(folder))
            remove_file(path);
        remove_directory(folder + "/deep/er");
        remove_directory(folder + "/deep");
        EXPECT_TRUE(remove_directory(folder)) << "left behind in " << folder;
    }
    std::string folder;
};

} // namespace

TEST_F(FileTest, writesReadsAndRefuses) {
    const std::string path = folder + "/a";
    file out;
    EXPECT_FALSE(out.open(path, open_write));
    ASSERT_TRUE(out.open(path, open_write | open_create | open_exclusive));
    EXPECT_TRUE(out.write("hello world", 11));
    EXPECT_TRUE(out.truncate(5));
    EXPECT_TRUE(out.close());
    EXPECT_FALSE(out.open(path, open_write | open_create | open_exclusive));
    EXPECT_FALSE(out.open(folder, open_read)) << "a folder is no file";

    file in;
    ASSERT_TRUE(in.open(path, open_read));
    char text[16] = {};
    EXPECT_TRUE(in.seek(1));
    EXPECT_EQ(in.read(text, sizeof text), 4);
    EXPECT_STREQ(text, "ello");
    EXPECT_EQ(in.read_at(0, text, 1), 1);

    EXPECT_TRUE(file(std::move(in)).is_open());
    ASSERT_TRUE(out.open(folder + "/b", open_write | open_create));
    EXPECT_TRUE(rename_file(path, folder + "/b"));
    std::vector<std::string> names;
    EXPECT_TRUE(list_directory(folder, names));
    EXPECT_EQ(names, (std::vector<std::string>{"b", "deep"}));
}

// Temporary data may be large and private: a killed process must not leave it on the disk.
TEST_F(FileTest, vanishingFilesLeaveNothingWhenTheProcessIsKilled) {
    pid_t child = fork();
    if (child == 0) {
        file nameless, named;
        if (!nameless.open_temporary(folder) || !nameless.write("x", 1) ||
            !named.open(folder + "/c", open_read | open_write | open_create | open_delete_on_close) ||
            !named.write("x", 1))
            _exit(1);
        raise(SIGKILL);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_TRUE(find_files(folder).empty());
}

TEST(Memory, reservedRangesAreZeroOnceCommitted) {
    const size_t page = page_size();
    auto* range = static_cast<char*>(reserve_memory(1000 * page));
    ASSERT_TRUE(range);
    ASSERT_TRUE(commit_memory(range + page, page));
    EXPECT_EQ(range[page], 0);
    std::memset(range + page, 1, page);
    release_memory(range, 1000 * page);
}
