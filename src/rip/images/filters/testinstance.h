// An engine instance without files, for the tests of the filters.
#pragma once

#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/file.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/vm.h"

#include <gtest/gtest.h>

#include <mutex>
#include <vector>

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

    // Returns what the encoding filter writes, or nothing when it refuses the parameters.
    std::vector<uint8_t> encode(ps_value filter, const std::vector<uint8_t>& samples, ps_dict* params) {
        ps_string* target = ps_string_new(ctx, 1 << 20, 0);
        ps_ref(target);
        const ps_value encoder = filter_create_by_name(ctx, target, filter, params);
        if (!ps_is_file(encoder))
            return {};
        EXPECT_EQ(ps_file_write(ctx, ps_as_file(encoder), samples.data(), static_cast<int64_t>(samples.size())),
                  rip_status::ok);
        EXPECT_EQ(ps_file_close(ctx, ps_as_file(encoder), false), rip_status::ok);
        const file_body* written = ps_as_file(encoder)->body;
        while (ps_is_file(written->underlying)) // A predictor has the filter beneath it.
            written = ps_as_file(written->underlying)->body;
        std::vector<uint8_t> packed(written->base, written->ptr);
        ps_unref(ctx, encoder);
        ps_unref(ctx, target);
        return packed;
    }

    rip_context* ctx = nullptr;
    static inline int losses = 0; // that the filters have reported
};

} // namespace rip
