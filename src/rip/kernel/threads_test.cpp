#include "rip/kernel/context.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/threads.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

namespace rip {

TEST(ThreadSettings, countsStayWithinReason) {
    struct {
        int request, processors, slots;
    } cases[] = {{0, 24, 16}, {40, 24, 16}, {-3, 8, 1}, {5, 8, 5}, {16, 4, 4}, {8, 4, 8}};
    rip_start_record before = rip_thread_settings();
    for (const auto& c : cases) {
        rip_start_record record;
        record.slot_count = c.request;
        ASSERT_EQ(rip_thread_settings_set(record, c.processors), rip_status::ok);
        EXPECT_EQ(rip_thread_settings().slot_count, c.slots) << c.request << " of " << c.processors;
    }
    EXPECT_EQ(rip_thread_settings_set(before, 8), rip_status::ok);
}

TEST(SequenceGate, completesInOrderAndStopsAtTheFirstError) {
    sequence_gate gate;
    std::string order;
    std::vector<rip_status> results(5);
    std::vector<std::thread> threads;
    for (uint32_t number : {2U, 0U, 4U, 3U, 1U})
        threads.emplace_back([&, number] {
            results[number] = gate.pass(number, [&] {
                order += static_cast<char>('0' + number);
                return number == 2 ? rip_status::ioerror : rip_status::ok;
            });
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(order, "012");
    EXPECT_EQ(results, (std::vector{rip_status::ok, rip_status::ok, rip_status::ioerror, rip_status::ioerror,
                                    rip_status::ioerror}));
}

TEST(Workers, slotsAreBusyUntilTheirWorkIsDone) {
    rip_start_record before = rip_thread_settings();
    rip_start_record record;
    record.slot_count = 3;
    ASSERT_EQ(rip_thread_settings_set(record, 8), rip_status::ok);
    rip_context ctx{};
    ASSERT_EQ(mem_init(&ctx, uint64_t{1} << 20), rip_status::ok);
    ASSERT_EQ(rip_thread_record_new(&ctx), rip_status::ok);
    static std::atomic<int> running, most, done;
    running = most = done = 0;
    for (int i = 0; i < 200; ++i)
        ASSERT_TRUE(rip_worker_queue(
            &ctx, rip_worker_free_slot(&ctx),
            [](void*) {
                int now = ++running;
                for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) {
                }
                --running;
                ++done;
            },
            nullptr));
    rip_wait_workers(&ctx);
    EXPECT_EQ(done, 200);
    EXPECT_LE(most, 3);
    rip_thread_record_destroy(&ctx);
    mem_shutdown(&ctx);
    EXPECT_EQ(rip_thread_settings_set(before, 8), rip_status::ok);
}

} // namespace rip
