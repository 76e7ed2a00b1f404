// An engine instance without files, for the tests of the filters.
#pragma once

#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"

#include <gtest/gtest.h>

#include <mutex>

namespace rip {

class TestWithInstance : public testing::Test {
protected:
    void SetUp() override {
        static std::once_flag once;
        std::call_once(once, [] { (void)rip_init(); });
        ctx = rip_instance_new(
            [](rip_config& config, void*) {
                config.message = config.error_output = [](rip_context*, const char*, size_t) {};
                config.loss = [](rip_context*, const rip_loss&, const char*, size_t) { ++losses; };
            },
            nullptr);
        ASSERT_TRUE(ctx);
        const fs_device* none = nullptr;
        ASSERT_EQ(rip_start(ctx, none), 0);
        losses = 0;
    }
    void TearDown() override { rip_instance_destroy(&ctx); }

    rip_context* ctx = nullptr;
    static inline int losses = 0; // that the filters have reported
};

} // namespace rip
