#include "platform/paths.h"

#include "platform/signal.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

using namespace platform;

TEST(Paths, foreignPathsInThisSystemsTerms) {
    setenv("XDG_CACHE_HOME", "/cache/", 1);
    setenv("XDG_DATA_HOME", "relative", 1);
    setenv("HOME", "/home/me", 1);
    const struct {
        const char *foreign, *ours;
    } cases[] = {
        {"C:\\jobs\\a.pdf", "/jobs/a.pdf"},
        {"folder\\a b.pdf", "folder/a b.pdf"},
        {"%LocalAppData%\\DrunVexa\\", "/cache/DrunVexa/"},
        {"%LOCALAPPDATA%\\Microsoft\\Windows\\Fonts\\x.ttf", "/home/me/.local/share/fonts/x.ttf"},
        {"%SystemRoot%\\Fonts", "/usr/share/fonts"},
        {"100%\\%unknown%", "100%/%unknown%"},
        {"c:notes", "c:notes"},
        {"", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(system_path(c.foreign), c.ours) << c.foreign;
}

TEST(Paths, absolute) {
    const struct { const char *path, *absolute; } cases[] = {{"/a//b/./../c/", "/a/c"}, {"/../..", "/"}, {"", ""}};
    for (const auto& c : cases)
        EXPECT_EQ(absolute_path(c.path), c.absolute) << c.path;
    EXPECT_EQ(absolute_path("x"), join_path(absolute_path("."), "x"));
}

TEST(Signal, reachesOthersWhileItExists) {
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
