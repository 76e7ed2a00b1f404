/*
 * Runs the file functions and pending_file against the real file system, in a folder made anew for
 * each FileTest and removed after it. What ends a process or changes it for good happens in a
 * forked child, whose exit status tells the parent how it went. Tests about permissions switch the
 * effective user when they run as root, since root isn't held back by permissions, and switch back
 * before the folder is cleaned up. The last test checks reserved memory and needs no folder.
 */
#include "platform/file.h"

#include "platform/memory.h"
#include "platform/paths.h"
#include "platform/pendingfile.h"
#include "platform/testhost.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace platform;

namespace {

class FileTest : public testing::Test {
protected:
    void SetUp() override {
        // This makes a file, but only its unused name is wanted: the file goes and a folder takes
        // its place.
        folder = make_unique_file(temp_folder(), "vexa_test_");
        ASSERT_FALSE(folder.empty());
        remove_file(folder);
        ASSERT_TRUE(make_directories(folder + "/deep/er"));
    }
    void TearDown() override {
        for (const std::string& path : find_files(folder))
            remove_file(path);
        // rmdir takes empty folders only, so the deepest goes first. The results of these two
        // don't count; what they leave makes the check on the outer folder fail.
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
    // Cuts "hello world" down to "hello", the five bytes that the reads below expect.
    EXPECT_TRUE(out.truncate(5));
    EXPECT_TRUE(out.close());
    // The file exists now, so the same flags that made it must fail.
    EXPECT_FALSE(out.open(path, open_write | open_create | open_exclusive));
    EXPECT_FALSE(out.open(folder, open_read)) << "a folder is no file";

    file in;
    ASSERT_TRUE(in.open(path, open_read));
    char text[16] = {};
    EXPECT_TRUE(in.seek(1));
    // Of the five bytes four are left behind position 1, so a request for 16 comes back short. The
    // zeros in the buffer end the text.
    EXPECT_EQ(in.read(text, sizeof text), 4);
    EXPECT_STREQ(text, "ello");
    EXPECT_EQ(in.read_at(0, text, 1), 1);

    // The temporary takes over the descriptor and closes it at the end of this statement.
    EXPECT_TRUE(file(std::move(in)).is_open());
    // "b" exists before the renaming, which therefore has to replace it. In the list "a" is gone
    // and "b" is there once.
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
        // The child leaves with _exit so that the parent's test machinery isn't run down twice. A
        // failed step ends it normally, which the parent's WIFSIGNALED check turns into a failure.
        if (!nameless.open_temporary(folder) || !nameless.write("x", 1) ||
            !named.open(folder + "/c", open_read | open_write | open_create | open_delete_on_close) ||
            !named.write("x", 1))
            _exit(1);
        // SIGKILL can't be caught and no destructor runs, so the system alone has to clear the
        // files away.
        raise(SIGKILL);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status));
    EXPECT_TRUE(find_files(folder).empty());
}

// Nobody can make a file in the folder, but anybody may write this one.
TEST_F(FileTest, pendingFilesOverwriteWhatTheyCantReplace) {
    const std::string path = folder + "/deep/output";
    file old;
    ASSERT_TRUE(old.open(path, open_write | open_create) && old.write("older and longer", 16) && old.close());
    // The results are joined with '|', so the sum is zero only when both calls succeeded. The
    // folder now bars new files, while the old file stays open to everybody for writing.
    ASSERT_EQ(chmod(path.c_str(), 0666) | chmod((folder + "/deep").c_str(), 0555), 0);
    const bool is_root = geteuid() == 0; // Root may write everywhere.
    // Only the effective user changes. The real one remains root, which is what allows the way
    // back below.
    ASSERT_EQ(is_root ? seteuid(65534) : 0, 0);
    {
        // "fresh" has no old file to write into and must fail. "dropped" is never published and is
        // destroyed after "kept" has been, so it must neither change the old text nor disturb the
        // new one.
        pending_file dropped, kept, fresh;
        EXPECT_FALSE(fresh.create(folder + "/deep/new"));
        EXPECT_TRUE(dropped.create(path));
        EXPECT_TRUE(kept.create(path));
        file out;
        EXPECT_TRUE(out.open(kept.path(), open_write) && out.write("new", 3) && out.close());
        EXPECT_EQ(read_bytes(path), "older and longer");
        EXPECT_TRUE(kept.publish());
    }
    ASSERT_EQ(is_root ? seteuid(0) : 0, 0);
    // Three bytes over sixteen: overwriting has to shorten the file as well, or the old tail would
    // show.
    EXPECT_EQ(read_bytes(path), "new");
    // Without this a user other than root couldn't remove the file in TearDown.
    EXPECT_EQ(chmod((folder + "/deep").c_str(), 0755), 0);
}

TEST_F(FileTest, pendingFilesHeedTheOwnerAndThePermissionsOfWhatTheyReplace) {
    const std::string path = folder + "/output";
    file old;
    ASSERT_TRUE(old.open(path, open_write | open_create) && old.close());
    // The folder is open to everybody so that the refusal further down can come only from the
    // file's own permissions.
    ASSERT_EQ(chmod(path.c_str(), 0600) | chmod(folder.c_str(), 0777), 0);
    const bool is_root = geteuid() == 0; // Root may write everywhere, and give files away.
    const uid_t owner = is_root ? 65534 : geteuid();
    // A group of -1 leaves the group as it is. For a user other than root the call changes
    // nothing, since the owner is that user already.
    ASSERT_EQ(chown(path.c_str(), owner, is_root ? 65533 : gid_t(-1)), 0);
    {
        pending_file pending;
        EXPECT_TRUE(pending.create(path) && pending.publish());
    }
    struct stat state = {};
    EXPECT_EQ(stat(path.c_str(), &state), 0);
    EXPECT_EQ(state.st_mode & 0777, 0600u);
    EXPECT_EQ(state.st_uid, owner);
    EXPECT_EQ(state.st_gid, is_root ? 65533 : getegid());

    // Nobody may write the file now, though the folder would allow a new one in its place.
    // create() has to refuse by itself, with EACCES.
    ASSERT_EQ(chmod(path.c_str(), 0444), 0);
    ASSERT_EQ(is_root ? seteuid(65534) : 0, 0);
    pending_file refused;
    EXPECT_FALSE(refused.create(path));
    EXPECT_EQ(errno, EACCES);
    ASSERT_EQ(is_root ? seteuid(0) : 0, 0);
}

TEST_F(FileTest, pendingFilesFollowLinks) {
    const std::string to_old = folder + "/to_old", to_new = folder + "/to_new", circle = folder + "/circle";
    // True only when each step from create to publish succeeded.
    const auto publish = [](const std::string& name, const std::string& text) {
        pending_file pending;
        file out;
        return pending.create(name) && out.open(pending.path(), open_write) && out.write(text.data(), text.size()) &&
               out.close() && pending.publish();
    };
    ASSERT_TRUE(publish(folder + "/deep/old", "old"));
    // Two links in a row: a relative one with ".." in it, then an absolute one to the file.
    ASSERT_EQ(symlink("deep/../to_deeper", to_old.c_str()), 0);
    ASSERT_EQ(symlink((folder + "/deep/old").c_str(), (folder + "/to_deeper").c_str()), 0);
    // The target doesn't exist yet, only its folder does. Publishing through the link has to make
    // it there.
    ASSERT_EQ(symlink("deep/er/new", to_new.c_str()), 0);
    // This link points to itself; following it must end in a failure and not in an endless loop.
    ASSERT_EQ(symlink("circle", circle.c_str()), 0);
    {
        pending_file dropped;
        EXPECT_TRUE(dropped.create(to_old));
    }
    EXPECT_EQ(read_bytes(folder + "/deep/old"), "old");
    EXPECT_TRUE(publish(to_old, "replaced"));
    EXPECT_EQ(read_bytes(folder + "/deep/old"), "replaced");
    EXPECT_TRUE(publish(to_new, "made"));
    EXPECT_EQ(read_bytes(folder + "/deep/er/new"), "made");
    EXPECT_FALSE(publish(circle, ""));
    // The content went to the targets, so the links must still be links and not files put in their
    // place.
    for (const std::string& link : {to_old, folder + "/to_deeper", to_new, circle})
        EXPECT_TRUE(std::filesystem::is_symlink(link)) << link;

    // Whoever has the file open, such as the shell for "/dev/stdout", gets the content.
    file open;
    ASSERT_TRUE(open.open(folder + "/deep/old", open_read));
    EXPECT_TRUE(publish("/dev/fd/" + std::to_string(open.handle()), "written"));
    char text[8] = {};
    // The descriptor was opened before publishing. Had a new file taken the name, it would still
    // read "replace", the first seven bytes of the old text.
    EXPECT_EQ(open.read(text, 7), 7);
    EXPECT_STREQ(text, "written");
    for (const std::string& link : {to_old, folder + "/to_deeper", to_new, circle})
        EXPECT_TRUE(remove_file(link));
}

// Network drives refuse nameless files; a filter on this process's system calls makes every folder do so.
bool refuse_nameless_files() {
    // O_TMPFILE contains the bit of O_DIRECTORY. Without taking that out, the filter would refuse
    // the opening of ordinary folders as well.
    constexpr unsigned nameless = O_TMPFILE & ~O_DIRECTORY;
    // Jumps count the rules to skip. A call other than openat skips three and is allowed; an
    // openat without the nameless bit in its flags skips one and is allowed; what remains fails
    // with EOPNOTSUPP, on which open_temporary falls back to a named file.
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, __NR_openat, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[2])),
        BPF_JUMP(BPF_JMP | BPF_JSET | BPF_K, nameless, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EOPNOTSUPP),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter = {std::size(rules), rules};
    // A process without privileges may set a filter only after giving up new ones. The filter
    // can't be taken off again, so this belongs in a child.
    return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) == 0;
}

TEST_F(FileTest, signalsRemoveHiddenFiles) {
    for (const int ending : {SIGTERM, SIGPIPE}) {
        const pid_t child = fork();
        if (child == 0) {
            // Ignored before the handlers are set up, and it must stay so: the SIGHUP raised below
            // may not end the child.
            signal(SIGHUP, SIG_IGN);
            remove_pending_files_on_signals();
            pending_file published, pending;
            std::vector<std::string> names;
            // The three names are "deep", "published" and the hidden file of the pending one,
            // which proves that there is something to remove.
            if (!refuse_nameless_files() || !published.create(folder + "/published") || !published.publish() ||
                !pending.create(folder + "/pending") || !list_directory(folder, names) || names.size() != 3)
                _exit(1);
            raise(SIGHUP);
            raise(ending);
            // Reached only when the signal didn't end the process.
            _exit(2);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        // The cleaning up must not swallow the signal: the parent has to see the child die of the
        // same one.
        EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == ending) << status;
        std::vector<std::string> names;
        EXPECT_TRUE(list_directory(folder, names));
        EXPECT_EQ(names, (std::vector<std::string>{"deep", "published"}));
    }
}

TEST(Memory, reservedRangesAreZeroOnceCommitted) {
    const size_t page = page_size();
    auto* range = static_cast<char*>(reserve_memory(1000 * page));
    ASSERT_TRUE(range);
    // Only the second of the thousand pages is committed, so only that one is touched. The release
    // names the whole range again.
    ASSERT_TRUE(commit_memory(range + page, page));
    EXPECT_EQ(range[page], 0);
    std::memset(range + page, 1, page);
    release_memory(range, 1000 * page);
}
