#include "platform/process.h"

#include <gtest/gtest.h>

#include <cstdlib>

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

} // namespace
} // namespace platform
