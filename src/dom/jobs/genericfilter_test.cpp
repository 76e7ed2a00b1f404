#include "dom/jobs/genericfilter.h"

#include <gtest/gtest.h>

using namespace DIZ;

namespace {

struct CCounter : IFilterImplementation {
    explicit CCounter(int32_t steps) : steps(steps) {}
    bool accept(IGenericFilter&, const CFilterLink&) override { return steps > 0; }
    bool prepare() override { return true; }
    bool finish(int32_t result) override { return result == 0; }
    int32_t getErrorCode() override { return 0; }
    CEDLWString getErrorMessage() override { return {}; }
    int32_t run() override { return --steps; }
    const CClassID& getClassID() const override { return id; }
    static constexpr CClassID id{1, 2, 3, 4};
    int32_t steps;
};

} // namespace

TEST(GenericFilter, contextsOutliveAChangeOfTheImplementation) {
    const shared_ptr<IGenericFilter> filter = IGenericFilter::create();
    EXPECT_EQ(filter->getClassID(), IGenericFilter::classID);
    EXPECT_FALSE(filter->createContext({}));
    const auto counter = std::make_shared<CCounter>(2);
    filter->setImplementation(counter);
    EXPECT_EQ(filter->getImplementation(), counter.get());
    const shared_ptr<IFilterContext> context = filter->createContext({});
    ASSERT_TRUE(context);
    filter->setImplementation(std::make_shared<CCounter>(0));
    EXPECT_FALSE(filter->createContext({}));
    EXPECT_EQ(context->getRunnable()->run(), 1);
    EXPECT_EQ(context->getRunnable()->run(), 0);
    EXPECT_EQ(context->getClassID(), CCounter::id);
}
