/*
 * Sets VEXA_WORK_BUDGET to round numbers, so that the limits of budgets, scopes and bands are
 * reached with exact sums. The variable must be set before a budget is made, because the
 * constructor reads it.
 */
#include "platform/workbudget.h"

#include "platform/testhost.h"

#include <gtest/gtest.h>

using platform::work_budget;

TEST(WorkBudget, growsWithTheInputAndThePageAndStaysSpent) {
    const platform::scoped_environment small("VEXA_WORK_BUDGET", "1000");
    EXPECT_TRUE(work_budget().spend(999));
    // Spending all that is left already counts as too much: 1000 units give out 999 at most.
    EXPECT_FALSE(work_budget().spend(1000));
    EXPECT_TRUE(work_budget(1).spend(10'000));
    EXPECT_TRUE(work_budget(0, 1).spend(5'000));
    // Kept work has 1'000 + 10'000 units here, without the pixel's 5'000, and must stay below
    // that.
    EXPECT_TRUE(work_budget(1, 1).spend_on_kept(10'000));
    EXPECT_FALSE(work_budget(1, 1).spend_on_kept(11'000)); // The pixel has no room for it.
    EXPECT_TRUE(work_budget(UINT64_MAX, UINT64_MAX).spend(1ULL << 60));

    work_budget budget;
    budget.add_input(1);
    EXPECT_TRUE(budget.spend(10'000));
    EXPECT_FALSE(budget.is_spent());
    EXPECT_FALSE(budget.spend(UINT64_MAX));
    budget.add_input(1);
    EXPECT_TRUE(budget.is_spent());
    EXPECT_FALSE(budget.spend(1));
}

TEST(WorkBudget, workFarBelowCountsInTheInnermostScopeOfTheThread) {
    const platform::scoped_environment small("VEXA_WORK_BUDGET", "1000");
    work_budget outer, inner;
    // No scope lives yet, so these units are counted nowhere.
    platform::work_scope::count(1000);
    const platform::work_scope around(outer);
    platform::work_scope::count(300);
    {
        const platform::work_scope within(inner);
        platform::work_scope::count(1000);
    }
    platform::work_scope::count(300);
    // That is 1000 less the 300 before and the 300 after the inner scope.
    EXPECT_EQ(outer.left(), 400u);
    EXPECT_TRUE(inner.is_spent());
}

TEST(WorkBudget, bandsOfAPageSpendOneInAnyOrder) {
    const platform::scoped_environment small("VEXA_WORK_BUDGET", "1000000000");
    for (const bool suffices : {true, false}) {
        const auto sum = std::make_shared<std::atomic<uint64_t>>();
        work_budget first, second;
        for (work_budget* band : {&first, &second})
            band->share(sum, 0);
        EXPECT_TRUE(first.spend(99'000'000)); // The second isn't told of it before the end.
        EXPECT_TRUE(second.spend(suffices ? 900'000'000 : 902'000'000));
        EXPECT_TRUE(second.spend_on_shared(50'000'000));
        EXPECT_TRUE(second.settle());
        // The sum is 999 million in the first round and 1'001 million in the second, against a
        // limit of 1'000 million. The 50 million of shared work are in neither.
        EXPECT_EQ(first.settle(), suffices);
        EXPECT_EQ(second.settle(), suffices);
    }
}
