/*
 * Checks a pool from outside: what it runs, in what order, with how many threads, and what happens
 * to it at the end of the process. The tests wrap a lambda in an item, queue it and let the pool
 * go out of scope, which blocks until the queue is empty, so results are compared only after that
 * scope. Latches hold a worker at a known point where the order of events matters.
 */
#include "controller/messages/threadpool.h"

#include "controller/edlerror.h"
#include "platform/thread.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>

#include <functional>
#include <latch>
#include <stdlib.h>
#include <thread>
#include <unistd.h>

using namespace DIZ;

namespace {

class CItem : public ITPWorkItem {
public:
    explicit CItem(std::function<void()> action) : m_action(std::move(action)) {}
    void run() override { m_action(); }

private:
    std::function<void()> m_action;
};

shared_ptr<ITPWorkItem> item(std::function<void()> action) { return new CRCObjectSingle<CItem>(std::move(action)); }

} // namespace

TEST(ThreadPool, runsAllThatIsQueuedBeforeItEnds) {
    std::atomic<int> ran{0};
    {
        auto pool = CThreadPool::create(4);
        for (int i = 0; i < 1000; ++i) {
            // The count goes up before an item throws, so throwing items are counted too. Ten of
            // the 1000 throw a standard exception (0, 100, 200 and so on) and ten throw a plain
            // int (1, 101, 201), and neither kind may stop a worker or lose the items behind it.
            pool->addWorkItem(item([&, i] {
                                  ++ran;
                                  if (i % 100 == 0)
                                      throw std::runtime_error("one of many");
                                  if (i % 100 == 1)
                                      throw i;
                              }),
                              false);
        }
        EXPECT_LE(pool->getThreadCount(), 4);
        EXPECT_GE(pool->getThreadCount(), 1);
        EXPECT_THROW(pool->addWorkItem(nullptr, false), CEDLError);
    }
    EXPECT_EQ(ran, 1000);
}

// Static objects of the engine, such as this pool, aren't destroyed, as jobs may still use them.
TEST(ThreadPool, theProcessMayEndWhileItWorks) {
    const auto exitAmidWork = [] {
        CThreadPool::initInstance();
        std::latch started(1);
        CThreadPool::getInstance()->addWorkItem(item([&] {
                                                    started.count_down();
                                                    std::this_thread::sleep_for(std::chrono::seconds(2));
                                                    _exit(1);
                                                }),
                                                false);
        // Without this wait the process could end before a worker had taken the item, and the test
        // would show nothing. If exit waited for the item, its _exit(1) would come first and the
        // expected code 0 would be missed.
        started.wait();
        exit(0);
    };
    EXPECT_EXIT(exitAmidWork(), testing::ExitedWithCode(0), "");
}

TEST(ThreadPool, takesUrgentItemsFirst) {
    const auto any = item([] {});
    EXPECT_FALSE(any->hasFailed() || any->wasAborted()) << "only items that can fail say so";
    std::string order;
    std::latch start(1);
    {
        // With one worker the items run strictly one after the other, so the string needs no lock
        // and shows the order.
        auto pool = CThreadPool::create(1);
        pool->addWorkItem(item([&] { start.wait(); }), false);
        while (pool->getThreadCount() == 0)
            std::this_thread::yield();
        for (char name : {'a', 'b', 'c'})
            pool->addWorkItem(item([&order, name] { order += name; }), false);
        // Behind the waiting item, or before it when the worker is slow to take that.
        pool->addWorkItem(item([&order] { order += '!'; }), true);
        start.count_down();
    }
    EXPECT_EQ(order, "!abc");
}

TEST(ThreadPool, takesItsLimitFromTheEnvironment) {
    int processors = platform::processor_count();
    struct {
        const char* value;
        // The limit expected from create(0): zero, a negative number and a number with text behind
        // it all fall back to the processors. An explicit limit of 2 wins over each setting.
        int limit;
    } cases[] = {{"3", 3}, {"0", processors}, {"-2", processors}, {"3x", processors}};
    for (auto c : cases) {
        const platform::scoped_environment setting("VEXA_THREADPOOL_NUM_THREADS", c.value);
        EXPECT_EQ(CThreadPool::create(0)->getThreadLimit(), c.limit) << c.value;
        EXPECT_EQ(CThreadPool::create(2)->getThreadLimit(), 2);
    }
    EXPECT_THROW(CThreadPool::create(-1), CEDLError);
}
