#include "platform/thread.h"

#include <gtest/gtest.h>
#include <latch>

using namespace platform;

// There are more items than processors, and all wait for the last one: a bounded pool would stand still.
TEST(WorkPool, longItemsDontHoldUpOthers) {
    const int count = processor_count() * 4;
    static std::latch all_here(count + 1);
    for (int i = 0; i < count; ++i)
        ASSERT_TRUE(queue_work([](void*) { all_here.arrive_and_wait(); }, nullptr));
    all_here.arrive_and_wait();
}
