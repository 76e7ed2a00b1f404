// For tests: a context with graphics and no interpreter, paths from text, and regions as pictures.
#pragma once

#include "rip/graphics/gstate.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace rip {

// Gives each test a fresh context with memory, names and graphics, but with no interpreter behind
// it. A test writes a path as text for build(), turns it into a region with regionOf() and
// compares the picture() of that with the rows it expects. All of them work on the one context, so
// the current path stays until the next build(). TearDown() also checks for leaks, so a test must
// give back what it was handed.
struct GraphicsTest : testing::Test {
    rip_config config;
    system_params system;
    rip_context* ctx = new rip_context{};
    ps_value operands[64];

    void SetUp() override {
        ctx->config = &config;
        ctx->system = &system;
        ASSERT_EQ(mem_init(ctx, 0), rip_status::ok);
        ASSERT_EQ(vm_init(ctx), rip_status::ok);
        ASSERT_EQ(ps_names_init(ctx), rip_status::ok);
        // The slot below the stack holds no value. With op pointing at it the stack is empty, and
        // the first operand goes to operands[1].
        operands[0] = ps_no_value;
        ctx->ostack = operands + 1;
        ctx->op = operands;
        ctx->olimit = operands + 63;
        ASSERT_EQ(graphics_module.create(ctx), rip_status::ok);
        ASSERT_EQ(graphics_module.toplevel(ctx), rip_status::ok);
        // Pictures depend on both settings, so they are fixed here after the graphics module has
        // set its own.
        ctx->gs->flatness = 0.2F;
        ctx->gs->paint_flags &= ~paint_stroke_adjust;
    }
    void TearDown() override {
        graphics_module.destroy(ctx);
        vm_destroy(ctx);
        ps_names_free(ctx);
        // The count is right only after graphics, virtual memory and names are gone, and before
        // the memory itself is shut down.
        EXPECT_EQ(mem_bytes_in_use(ctx), 0U);
        mem_shutdown(ctx);
        delete ctx;
    }

    // "m 0 0 l 10 0 c 1 2 3 4 5 6 h": builds the current path.
    void build(const std::string& text) {
        ASSERT_EQ(gs_newpath(ctx), rip_status::ok);
        std::istringstream in(text);
        std::string op;
        float v[6];
        const auto numbers = [&](int n) {
            for (int i = 0; i < n; ++i)
                in >> v[i];
        };
        while (in >> op) {
            rip_status status = rip_status::ok;
            if (op == "m") {
                numbers(2);
                status = path_moveto(ctx, v[0], v[1]);
            } else if (op == "l") {
                numbers(2);
                status = path_lineto_user(ctx, v[0], v[1]);
            } else if (op == "c") {
                numbers(6);
                status = path_curveto_user(ctx, v[0], v[1], v[2], v[3], v[4], v[5]);
            } else {
                // Any other word closes the subpath, not just "h". The current point then goes
                // back to where the subpath began.
                status = path_close(ctx);
                ctx->gs->current_point = ctx->gs->subpath_start;
            }
            ASSERT_EQ(status, rip_status::ok) << op;
        }
    }

    // The caller owns the region and must drop it before TearDown() counts the bytes.
    region* regionOf(rip_path* path, fill_rule rule) {
        ps_owner<region*> r;
        EXPECT_EQ(path_to_region(ctx, path, rule, nullptr, nullptr, r), rip_status::ok);
        return r.release();
    }

    // The rows from top to bottom, each ended by a line break.
    static std::string picture(const region* r, int width, int height) {
        std::string text;
        for (int y = height; y-- > 0;) {
            std::string row(static_cast<size_t>(width), '.');
            if (const region_row* band = region_row_find(r, y)) {
                const std::span<const int32_t> xs = r->band(static_cast<int32_t>(band - r->rows));
                // The numbers come in pairs of a first column and the column after the last. In a
                // width of 8, the pair 2, 5 gives "..###...".
                for (size_t i = 0; i < xs.size(); i += 2)
                    for (int x = std::max(0, xs[i]); x < std::min(width, xs[i + 1]); ++x)
                        row[static_cast<size_t>(x)] = '#';
            }
            text += row + "\n";
        }
        return text;
    }
};

} // namespace rip
