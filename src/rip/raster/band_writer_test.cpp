// What band writers put into their planes, as pictures.
#include "rip/raster/band_writer.h"

#include "rip/graphics/graphicstest.h"

#include <cstring>

namespace rip {
namespace {

constexpr uint32_t format8 = 0x04001020, format16 = 0x08001020;

struct WriterTest : GraphicsTest {
    band_writer* w = nullptr;

    void TearDown() override {
        bw_destroy(ctx, w);
        GraphicsTest::TearDown();
    }
    void open(uint32_t format, int x0, int y0, int x1, int y1) {
        bw_destroy(ctx, w);
        w = nullptr;
        ASSERT_EQ(
            bw_create(ctx,
                      {.format = format | bw_alloc, .colorant = rip_status::ok, .x0 = x0, .x1 = x1, .y0 = y0, .y1 = y1},
                      w),
            rip_status::ok);
        std::memset(w->buffer, 0xFF, static_cast<size_t>(w->size));
        level(0);
    }
    void level(uint16_t l) {
        colour_record& c = ctx->gs->colour;
        c.flags = cspace_gray;
        std::fill_n(c.derived, process_colorant_count, l);
    }
    // '.' for what is still white, else the first digit of the byte.
    std::string pixels() const {
        std::string text;
        const int bytes = w->bpp / 8;
        for (int y = w->y1 - 1; y >= w->y0; --y) {
            for (int x = 0; x < w->x1 - w->x0; ++x) {
                const uint8_t* p = w->row(y) + x * bytes;
                text += *p == 0xFF && p[bytes - 1] == 0xFF ? '.' : "0123456789ABCDEF"[p[bytes - 1] >> 4];
            }
            text += '\n';
        }
        return text;
    }
};

TEST_F(WriterTest, fillsInsideClipAndBandOnly) {
    for (uint32_t format : {format8, format16}) {
        open(format, 10, 20, 19, 24);
        region* clip = region_new_rect(ctx, 0, 0, 18, 100);
        region* shape = region_new_rect(ctx, 11, 21, 100, 23);
        level(0x80FF);
        EXPECT_EQ(w->ops->fill_region(ctx, w, clip, shape), rip_status::ok);
        EXPECT_EQ(pixels(), ".........\n"
                            ".8888888.\n"
                            ".8888888.\n"
                            ".........\n");
        level(level_unpainted);
        EXPECT_EQ(w->ops->fill_region(ctx, w, clip, clip), rip_status::ok);
        EXPECT_EQ(pixels().substr(0, 10), ".........\n");
        ps_unref(ctx, clip);
        ps_unref(ctx, shape);
    }
}

TEST_F(WriterTest, hairlinesTakeOnePixelPerStep) {
    struct {
        double x0, y0, x1, y1;
        const char* picture;
    } cases[] = {
        {3.5, 1.5, 3.5, 1.5, ".........\n.........\n...0.....\n.........\n"},
        {5.5, 1, 5.5, 4, ".....0...\n.....0...\n.....0...\n.........\n"},
        {2, 1.5, 9, 1.5, ".........\n.........\n..0000000\n.........\n"},
        {0.5, 0.5, 3.5, 3.5, "...0.....\n..0......\n.0.......\n0........\n"},
        {0.5, 0.5, 8.5, 2.5, ".........\n.......00\n...0000..\n000......\n"},
        {8.5, 0.5, 0.5, 2.5, ".........\n00.......\n..0000...\n......000\n"},
        {-1e5, 0.5, 1e5, 0.5, ".........\n.........\n.........\n000000000\n"},
    };
    for (const auto& c : cases) {
        open(format8, 0, 0, 9, 4);
        region* all = region_new_rect(ctx, 0, 0, 9, 4);
        const auto fixed = [](double v) { return static_cast<int64_t>(v * 4096); };
        const hairline line{fixed(c.x0), fixed(c.y0), fixed(c.x1), fixed(c.y1)};
        EXPECT_EQ(w->ops->draw_hairlines(ctx, w, all, {&line, 1}, all), rip_status::ok);
        EXPECT_EQ(pixels(), c.picture) << c.x0 << ' ' << c.y0 << ' ' << c.x1 << ' ' << c.y1;
        ps_unref(ctx, all);
    }
}

// A line drawn in narrow clips is the line drawn at once.
TEST_F(WriterTest, clipsDoNotBendHairlines) {
    uint32_t seed = 1;
    const auto random = [&seed](int range) {
        return static_cast<int64_t>((seed = seed * 1103515245 + 12345) >> 8) % range;
    };
    for (int i = 0; i < 500; ++i) {
        const hairline line{random(200 << 12) - (50 << 12), random(200 << 12) - (50 << 12),
                            random(200 << 12) - (50 << 12), random(200 << 12) - (50 << 12)};
        std::string pictures[2];
        for (int strips = 0; strips < 2; ++strips) {
            open(format8, 0, 0, 100, 100);
            for (int k = 0; k < 100; k += strips ? 7 : 100) {
                const int end = std::min(100, strips ? k + 7 : 100);
                region* clip = i % 2 ? region_new_rect(ctx, k, 0, end, 100) : region_new_rect(ctx, 0, k, 100, end);
                EXPECT_EQ(w->ops->draw_hairlines(ctx, w, clip, {&line, 1}, clip), rip_status::ok);
                ps_unref(ctx, clip);
            }
            pictures[strips] = pixels();
        }
        ASSERT_EQ(pictures[0], pictures[1]) << i;
    }
}

TEST_F(WriterTest, imageRowsTakeTheSampleAtEachPixelsCentre) {
    const uint8_t samples[] = {0x10, 0x20, 0x30, 0x40};
    struct {
        rip_matrix m;
        image_orientation orientation;
        const char* picture;
    } cases[] = {
        {{1, 0, 0, 1, 2, 1}, image_orientation::rows, "........\n........\n..1234..\n........\n"},
        {{2, 0, 0, 2, 0, 1}, image_orientation::rows, "........\n11223344\n11223344\n........\n"},
        {{-1, 0, 0, 1, 5, 0}, image_orientation::rows, "........\n........\n........\n.4321...\n"},
        {{0.5, 0, 0, 1, 3, 0}, image_orientation::rows, "........\n........\n........\n...24...\n"},
        {{0, 1, 2, 0, 3, 0}, image_orientation::columns, "...44...\n...33...\n...22...\n...11...\n"},
        {{1, 0, 0, 1, 2, 1}, image_orientation::general, "........\n........\n..1234..\n........\n"},
        {{1, 1, -1, 1, 3.25, 0}, image_orientation::general, ".....34.\n....23..\n...12...\n...1....\n"},
    };
    for (const auto& c : cases) {
        open(format8, 0, 0, 8, 4);
        region* all = region_new_rect(ctx, 0, 0, 8, 4);
        EXPECT_EQ(w->ops->image_row(ctx, w, all, 0, c.m, c.orientation, samples, 4), rip_status::ok);
        EXPECT_EQ(pixels(), c.picture);
        ps_unref(ctx, all);
    }
}

TEST_F(WriterTest, maskRowsPaintTheirRuns) {
    const uint8_t bits[] = {0b10110001, 0b11000000};
    struct {
        rip_matrix m;
        image_orientation orientation;
        int32_t count;
        const char* picture;
    } cases[] = {
        {{1, 0, 0, 1, 0, 1}, image_orientation::rows, 10, "..........\n..........\n0.00...000\n..........\n"},
        {{-1, 0, 0, 2, 10, 1}, image_orientation::rows, 10, "..........\n000...00.0\n000...00.0\n..........\n"},
        {{0, 1, 3, 0, 2, 0}, image_orientation::columns, 4, "..000.....\n..000.....\n..........\n..000.....\n"},
    };
    for (const auto& c : cases) {
        open(format8, 0, 0, 10, 4);
        region* all = region_new_rect(ctx, 0, 0, 10, 4);
        EXPECT_EQ(w->ops->imagemask_row(ctx, w, all, {c.orientation, c.m, c.count, 0, bits}), rip_status::ok);
        EXPECT_EQ(pixels(), c.picture);
        ps_unref(ctx, all);
    }
}

TEST_F(WriterTest, refusesFormatsWithoutAModule) {
    band_writer* none = nullptr;
    EXPECT_EQ(
        bw_create(ctx,
                  {.format = 0x01001020 | bw_alloc, .colorant = rip_status::ok, .x0 = 0, .x1 = 1, .y0 = 0, .y1 = 1},
                  none),
        rip_status::configurationerror);
}

} // namespace
} // namespace rip
