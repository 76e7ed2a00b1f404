/*
 * Checks how absolute_path cleans up paths, and how a named_signal connects those who use the same
 * name. Opening must fail while nobody has created the signal, and must not create anything
 * itself.
 */
#include "platform/paths.h"

#include "platform/file.h"
#include "platform/signal.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>
#include <unistd.h>

using namespace platform;

TEST(Paths, absolute) {
    const struct { const char *path, *absolute; } cases[] = {{"/a//b/./../c/", "/a/c"}, {"/../..", "/"}, {"", ""}};
    for (const auto& c : cases)
        EXPECT_EQ(absolute_path(c.path), c.absolute) << c.path;
    EXPECT_EQ(absolute_path("x"), join_path(absolute_path("."), "x"));
}

TEST(Signal, lookingForOneLeavesNothingBehind) {
    const std::string folder = testing::TempDir() + "vexa_signal_" + std::to_string(getpid());
    ASSERT_TRUE(make_directory(folder));
    {
        // The empty setting counts as unset, so the search can get as far as the new folder in
        // TMPDIR. Both settings end with this block.
        const scoped_environment runtime("XDG_RUNTIME_DIR", ""), temporary("TMPDIR", folder);
        EXPECT_FALSE(named_signal().open("vexa_test"));
    }
    EXPECT_TRUE(remove_directory(folder)) << "it isn't empty";
}

TEST(Signal, reachesOthersWhileItExists) {
    // The process number keeps test runs at the same time from meeting each other's signal.
    const std::string name = "vexa_test_" + std::to_string(getpid());
    named_signal offered, job;
    EXPECT_FALSE(job.open(name.c_str()));
    EXPECT_FALSE(job.is_set());
    ASSERT_TRUE(offered.create(name.c_str()));
    ASSERT_TRUE(job.open(name.c_str()));
    EXPECT_FALSE(job.is_set());
    EXPECT_TRUE(offered.set());
    EXPECT_TRUE(job.is_set());
    EXPECT_TRUE(offered.reset());
    EXPECT_FALSE(job.is_set());
    named_signal::remove(name.c_str());
}
