#include "platform/thread.h"

#include "platform/clock.h"
#include "platform/event.h"
#include "platform/lock.h"

#include <atomic>
#include <gtest/gtest.h>
#include <mutex>

using namespace platform;

TEST(Thread, criticalSectionLetsItsOwnerInAgain) {
    critical_section section;
    std::lock_guard outer(section);
    EXPECT_TRUE(section.try_lock());
    section.unlock();
    bool entered = true;
    thread other;
    ASSERT_TRUE(other.start([&] { entered = section.try_lock(); }));
    other.join();
    EXPECT_FALSE(entered);
}

TEST(Event, autoResetLetsOneThroughManualEverybody) {
    event once(false, true), stays(true, true);
    EXPECT_TRUE(once.wait());
    EXPECT_FALSE(once.wait(1));
    EXPECT_TRUE(stays.wait());
    EXPECT_TRUE(stays.wait(0));
}

// Every hand-over goes through one of the ways to wait; a lost wake-up hangs the test.
TEST(Event, noWakeUpIsLost) {
    constexpr int rounds = 20000;
    event first(false), second(false), answer(false);
    event* both[] = {&first, &second};
    thread other;
    ASSERT_TRUE(other.start([&] {
        for (int i = 0; i < rounds; ++i) {
            if (i % 2)
                EXPECT_EQ(wait_any(both, 2), i % 4 == 1 ? 0 : 1);
            else
                wait_all(both, 2);
            answer.set();
        }
    }));
    for (int i = 0; i < rounds; ++i) {
        if (i % 4 != 3)
            first.set();
        if (i % 4 != 1)
            second.set();
        ASSERT_TRUE(answer.wait(30000));
    }
}

// More items than processors, all waiting for the last one: a bounded pool would stand still.
TEST(WorkPool, longItemsDontHoldUpOthers) {
    static event all_here(true);
    static semaphore done;
    static std::atomic<int> running;
    const int count = processor_count() * 4;
    static int expected;
    expected = count;
    for (int i = 0; i < count; ++i)
        ASSERT_TRUE(queue_work(
            [](void*) {
                if (++running == expected)
                    all_here.set();
                all_here.wait();
                done.release();
            },
            nullptr));
    for (int i = 0; i < count; ++i)
        ASSERT_TRUE(done.wait(30000));
}

TEST(MessageQueue, keepsOrder) {
    message_queue queue;
    thread sender;
    ASSERT_TRUE(sender.start([&] {
        for (uint32_t i = 0; i < 1000; ++i)
            queue.post(i, nullptr);
    }));
    for (uint32_t i = 0; i < 1000; ++i)
        ASSERT_EQ(queue.get().word, i);
}

TEST(Clock, calendarTimesGoBothWays) {
    const int64_t moment = 1709210096; // in a leap year's February
    const calendar_time fields = to_universal_time(moment);
    EXPECT_EQ(fields.month, 2);
    EXPECT_EQ(fields.day, 29);
    EXPECT_EQ(from_calendar_time(fields), moment);
    EXPECT_EQ(from_calendar_time(to_local_time(moment)), moment);
}
