/*
 * Runs the host services against the real system: environment variables, files in the temporary
 * folder, a limit on file sizes and the new-handler. Much of this belongs to the whole process, so
 * the tests take back their variable, limit, signal handler and debug callback before they end.
 * The memory test is different: it uses up the reserve and leaves no new-handler behind.
 */
#include "controller/hostservices.h"

#include "controller/values/edlbuffer.h"
#include "controller/edlerror.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <new>
#include <sys/resource.h>

using namespace DIZ;

TEST(HostServices, settings) {
    // The last case has 261 digits, one more than dizGetEnv accepts, so it reads as an empty text.
    // Where no number is found, the 0 shows that the variable was left alone.
    const struct {
        std::string text;
        bool isNumber;
        int32_t number;
    } cases[] = {{" 42", true, 42}, {"-7", true, -7}, {"99999999999", true, INT32_MAX}, {"42x", false, 0},
                 {"", false, 0},    {" ", false, 0},  {std::string(261, '1'), false, 0}};
    for (const auto& c : cases) {
        setenv("VEXA_TEST_SETTING", c.text.c_str(), 1);
        int32_t number = 0;
        EXPECT_EQ(dizGetEnvInt("VEXA_TEST_SETTING", number), c.isNumber) << c.text;
        EXPECT_EQ(number, c.number) << c.text;
        // These lie around the value 42: it passes for 0 and 42, but 43 gives the usual 5. The -7
        // gives 5 even for a least of 0.
        for (const uint32_t least : {0U, 42U, 43U}) {
            const uint32_t count = c.isNumber && c.number >= int32_t(least) ? uint32_t(c.number) : 5;
            EXPECT_EQ(dizGetEnvCount("VEXA_TEST_SETTING", least, 5), count) << c.text << " " << least;
        }
    }
    // Exactly 260 units are still accepted.
    setenv("VEXA_TEST_SETTING", std::string(260, 'x').c_str(), 1);
    EXPECT_EQ(dizGetEnv("VEXA_TEST_SETTING").size(), 260u);
    unsetenv("VEXA_TEST_SETTING");
    EXPECT_EQ(dizGetEnv("VEXA_TEST_SETTING"), "");
}

TEST(HostServices, wholeFiles) {
    const std::string path = platform::make_unique_file(platform::temp_folder(), "vexa_test_");
    CEDLBuffer content;
    // Each text is shorter than the one before, so a rest of the old content would show. The last
    // one checks that an empty file can be written and read.
    for (const char* text : {"longer", "short", ""}) {
        dizWriteWholeFile(path, CEDLBuffer(text, uint32_t(strlen(text))));
        dizReadWholeFile(path, content);
        EXPECT_EQ(std::string(content.begin(), content.end()), text);
    }

    // The disk has no room for all of the new content.
    dizWriteWholeFile(path, CEDLBuffer("old", 3));
    rlimit usual = {};
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
    // Only the soft limit is lowered. The hard one stays, so the old limit can be set again
    // afterwards.
    const rlimit full = {4096, usual.rlim_max};
    // By default this signal ends the process when a write goes past the limit. Ignored, it lets
    // the write fail with an error code, so it must be set before the limit is.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &full), 0);
    // 10000 bytes are more than the 4096 allowed, so the write can't complete.
    content.resize(10000);
    EXPECT_THROW(dizWriteWholeFile(path, content), IEDLError);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &usual), 0);
    std::signal(SIGXFSZ, handler);
    // The failure came before the new file was published, so the old content must still be there.
    dizReadWholeFile(path, content);
    EXPECT_EQ(std::string(content.begin(), content.end()), "old");

    platform::remove_file(path);
    EXPECT_THROW(dizReadWholeFile(path, content), IEDLError);
    // The path was just removed, so it can't serve as a folder for the new file.
    EXPECT_THROW(dizWriteWholeFile(path + "/x", content), IEDLError);
    EXPECT_EQ(dizGetFullPath(""), "");
    EXPECT_THROW(dizGetFullPath("\xff"), IEDLError);
}

TEST(HostServices, foldersAreNoFiles) {
    const CEDLString folder = platform::temp_folder(), file = platform::make_unique_file(folder, "vexatest");
    EXPECT_TRUE(dizIsDirectory(folder.c_str()) && dizFileExists(file.c_str()));
    EXPECT_FALSE(dizIsDirectory(file.c_str()) || dizFileExists(folder.c_str()));
    platform::remove_file(file);
    // A path that no longer exists is neither a folder nor a file.
    EXPECT_FALSE(dizIsDirectory(file.c_str()) || dizFileExists(file.c_str()));
    EXPECT_EQ(dizGetAppDataDirectory().back(), '/');
}

TEST(HostServices, memoryReserveIsGivenUpOnce) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer's operator new ends the process";
#endif
    installGrowZone(); // other tests may have done so
    // The size is far beyond any address space. It is volatile so that the compiler can't work out
    // the result or drop the allocation together with its delete.
    volatile size_t tooMuch = SIZE_MAX / 4;
    // The first failure uses up the reserve and keeps the handler; the second makes the handler
    // remove itself. This holds only if no earlier failure in this process has taken the reserve.
    EXPECT_THROW(operator delete(operator new(tooMuch)), std::bad_alloc);
    EXPECT_NE(std::get_new_handler(), nullptr);
    EXPECT_THROW(operator delete(operator new(tooMuch)), std::bad_alloc);
    EXPECT_EQ(std::get_new_handler(), nullptr);
}

TEST(HostServices, debugReportsReachTheirReceiver) {
    // Static, because a lambda that serves as a plain function pointer can't capture a local
    // variable.
    static std::string received;
    EXPECT_EQ(dizDebugMessage("f", "nobody listens"), 0);
    setDebugCallback(
        [](void*, const char* function, const char* text) {
            received = std::string(function) + ": " + text;
            return 5;
        },
        nullptr);
    // The 5 comes from the callback, so its result is passed through both message functions.
    EXPECT_EQ(dizDebugMessagef("f", "%d", 7), 5);
    EXPECT_EQ(received, "f: 7");
    setDebugCallback(nullptr, nullptr);
}
