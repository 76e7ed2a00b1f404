/*
 * Sends small jobs through run_apart and checks what comes back: the result, writes to shared
 * memory, and false for a copy that crashes or is stopped.
 */
#include "platform/process.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <unistd.h>

namespace platform {
namespace {

TEST(Process, crashesOfACopyHarmNobody) {
    const shared_memory shared(100);
    int own = 1;
    EXPECT_TRUE(run_apart([&] {
        own = 2;
        shared.get()[99] = 3;
        return true;
    }));
    EXPECT_EQ(own, 1);
    EXPECT_EQ(shared.get()[99], 3);
    EXPECT_FALSE(run_apart([] { return false; }));
    EXPECT_FALSE(run_apart([]() -> bool { std::abort(); }));
}

TEST(Process, aCopyEndsWhenItsCallerNeedsItNoMore) {
    const auto work = [] {
        sleep(20);
        return true;
    };
    int questions = 0;
    // The third question comes long before the 20 seconds are over, so the copy is killed while
    // its result byte is still zero.
    EXPECT_FALSE(run_apart(work, [&] { return ++questions == 3; }));
    EXPECT_EQ(questions, 3);
    EXPECT_TRUE(run_apart([] { return true; }, [] { return false; }));
}

} // namespace
} // namespace platform
