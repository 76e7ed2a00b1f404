// Tasks and owners without the exec loop.
#include "rip/kernel/task.h"

#include <gtest/gtest.h>

#include <string>

namespace rip {
namespace {

struct Task : testing::Test {
    std::string log;

    // Notes the end of a scope, however it ends.
    struct scope {
        std::string& log;
        char name;
        scope(std::string& l, char n) : log(l), name(n) { log += name; }
        ~scope() { log += static_cast<char>(name - 'a' + 'A'); }
    };
    ps_task inner(rip_status status) {
        const scope own(log, 'i');
        co_await status;
        log += '+';
    }
    ps_task outer(rip_status status) {
        const scope own(log, 'o');
        co_await inner(status);
        co_await rip_status::handled; // is no failure
        log += '-';
    }
    ps_task steps() {
        for (const rip_status status : {rip_status::ok, rip_status::again, rip_status::undefined})
            log += co_await ps_step(status) == status ? '1' : '0';
    }
};

TEST_F(Task, waitsForTheInterpreterAndGoesOn) {
    ps_task_loop loop(outer(rip_status::again));
    EXPECT_EQ(log, ""); // It begins when its frame does.
    EXPECT_EQ(loop.run(), rip_status::again);
    EXPECT_EQ(log, "oi");
    EXPECT_EQ(loop.run(), rip_status::ok);
    EXPECT_EQ(log, "oi+I-O");
}

// `stop` and errors of what the task waits for take its frame away.
TEST_F(Task, endsItsScopesFromTheInnermostWhenItIsTakenAway) {
    {
        ps_task_loop loop(outer(rip_status::again));
        EXPECT_EQ(loop.run(), rip_status::again);
    }
    EXPECT_EQ(log, "oiIO");
}

TEST_F(Task, failsOnceAndHasNothingLeftToDo) {
    ps_task_loop loop(outer(rip_status::rangecheck));
    try {
        static_cast<void>(loop.run());
        ADD_FAILURE() << "no failure";
    } catch (const ps_failure& failure) {
        EXPECT_EQ(failure.status, rip_status::rangecheck);
    }
    EXPECT_EQ(log, "oiIO");
    EXPECT_EQ(loop.run(), rip_status::ok); // The error's handler has come back.
}

TEST_F(Task, goesOnBehindAFailedStep) {
    ps_task_loop loop(steps());
    EXPECT_EQ(loop.run(), rip_status::again);
    EXPECT_EQ(loop.run(), rip_status::undefined);
    EXPECT_EQ(loop.run(), rip_status::ok);
    EXPECT_EQ(log, "111");
}

TEST(Owner, countsItsReferences) {
    ps_string object{};
    object.refs = 1;
    {
        const ps_owner first = ps_share(nullptr, &object);
        ps_owner second = first;
        EXPECT_EQ(object.refs, 3U);
        ps_owner third = std::move(second);
        EXPECT_EQ(object.refs, 3U);
        EXPECT_FALSE(second);
        third = {};
        EXPECT_EQ(object.refs, 2U);
        EXPECT_EQ(ps_owner(first).release(), &object);
    }
    EXPECT_EQ(object.refs, 2U); // That which was released is still there.
}

} // namespace
} // namespace rip
