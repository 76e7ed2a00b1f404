// Paths to regions and regions to pixels.
#include "rip/graphics/graphicstest.h"
#include "rip/graphics/stroke.h"
#include "rip/raster/band_writer.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

using namespace rip;

namespace {

// Measures turning paths into regions and filling a region with pixels on a page of 5000 by 5000.
// Fixture uses the test class without a test runner: its constructor calls SetUp itself, and its
// destructor releases the writer and the page before TearDown. A benchmark draws its path into the
// current graphics state with move and line, and convert then makes a region from that same path
// on every pass. Random shapes come from a fixed seed, so runs can be compared.
struct Fixture : GraphicsTest {
    band_writer* writer = nullptr;
    region* page = nullptr;

    Fixture() {
        SetUp();
        static_cast<void>(bw_create(
            ctx,
            {.format = 0x04001020 | bw_alloc, .colorant = rip_status::ok, .x0 = 0, .x1 = 5000, .y0 = 0, .y1 = 5000},
            writer));
        page = region_new_rect(ctx, 0, 0, 5000, 5000);
    }
    ~Fixture() override {
        bw_destroy(ctx, writer);
        ps_unref(ctx, page);
        TearDown();
    }
    // The test base class declares this pure virtual; without a body Fixture could not be created.
    void TestBody() override {}

    void convert(benchmark::State& state, fill_rule rule, int64_t segments) {
        for (auto _ : state) {
            // Owned inside the loop, so releasing the region is timed with making it.
            ps_owner<region*> r;
            if (path_to_region(ctx, ctx->gs->path, rule, page, nullptr, r) != rip_status::ok)
                state.SkipWithError("no region");
            benchmark::DoNotOptimize(r.get());
        }
        // segments is the caller's count for one pass and turns the result into a rate per
        // segment.
        state.SetItemsProcessed(state.iterations() * segments);
    }
    void line(float x, float y) { static_cast<void>(path_lineto_dev(ctx, x, y)); }
    void move(float x, float y) { static_cast<void>(path_moveto_dev(ctx, x, y)); }
};

// Small closed shapes all over the page: time per segment must not grow with their number.
void BM_planInOnePath(benchmark::State& state) {
    Fixture f;
    std::mt19937 random(1);
    // The argument counts segments, eight to a shape: 10,000 gives 1,250 shapes.
    const auto shapes = state.range(0) / 8;
    for (int64_t i = 0; i < shapes; ++i) {
        const auto x = static_cast<float>(random() % 4980), y = static_cast<float>(random() % 4980);
        // The angle grows by one radian a point, so the eighth, at 7, lies past the full turn of
        // about 6.28 and the shape overlaps itself a little. The nonzero rule fills that part too.
        for (int k = 0; k < 8; ++k) {
            const float px = x + 10 * std::cos(static_cast<float>(k)), py = y + 10 * std::sin(static_cast<float>(k));
            // One move and seven lines; closing the path adds the eighth segment.
            k ? f.line(px, py) : f.move(px, py);
        }
        static_cast<void>(path_close(f.ctx));
    }
    f.convert(state, fill_rule::nonzero, shapes * 8);
}
BENCHMARK(BM_planInOnePath)->Arg(10'000)->Arg(100'000)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

// One contour that winds over the whole page.
void BM_coastline(benchmark::State& state) {
    Fixture f;
    std::mt19937 random(1);
    float x = 2500, y = 2500;
    f.move(x, y);
    // Starts at 1 because closing adds the last segment: 999,999 lines and the closing one make a
    // million.
    for (int64_t i = 1; i < state.range(0); ++i) {
        // A step between -5 and 5: a remainder of 1500 gives 7.5 - 5 = 2.5. Clamping keeps the
        // walk on the page.
        x = std::clamp(x + static_cast<float>(random() % 2001) / 200 - 5, 0.0F, 5000.0F);
        y = std::clamp(y + static_cast<float>(random() % 2001) / 200 - 5, 0.0F, 5000.0F);
        f.line(x, y);
    }
    static_cast<void>(path_close(f.ctx));
    f.convert(state, fill_rule::evenodd, state.range(0));
}
BENCHMARK(BM_coastline)->Arg(1'000'000)->Unit(benchmark::kMillisecond);

void BM_strokedLine(benchmark::State& state) {
    Fixture f;
    // Half of the width, so the stroke is 1.5 wide.
    f.ctx->gs->half_line_width = 0.75F;
    f.move(100.3F, 100.3F);
    f.line(160, 133);
    f.convert(state, fill_rule::stroke, 1);
}
BENCHMARK(BM_strokedLine);

void BM_smallQuad(benchmark::State& state) {
    Fixture f;
    f.move(100.3F, 100.3F);
    f.line(160, 133);
    f.line(140, 153);
    f.line(130, 163);
    static_cast<void>(path_close(f.ctx));
    // Counts the whole shape as one item, not its four sides.
    f.convert(state, fill_rule::nonzero, 1);
}
BENCHMARK(BM_smallQuad);

void BM_fillPage(benchmark::State& state) {
    Fixture f;
    for (auto _ : state)
        static_cast<void>(f.writer->ops->fill_region(f.ctx, f.writer, f.page, f.page));
    // 5000 * 5000 pixels, counted as one byte each.
    state.SetBytesProcessed(state.iterations() * 25'000'000);
}
BENCHMARK(BM_fillPage);

} // namespace
