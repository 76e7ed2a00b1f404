// What band writers put into their planes, as pictures.
#include "rip/raster/band_writer.h"

#include "rip/colour/halftone.h"
#include "rip/colour/screens.h"
#include "rip/graphics/bitrows.h"
#include "rip/graphics/graphicstest.h"
#include "rip/graphics/pagerecord.h"
#include "rip/raster/marks.h"
#include "rip/raster/merge.h"

#include <cmath>
#include <cstring>
#include <memory>
#include <random>
#include <utility>
#include <vector>

namespace rip {
namespace {

// Paints into small planes through the writers' operations and compares the outcome with a
// picture, with a formula, or with a second way of painting the same thing. open gives a test a
// white plane and makes black the current colour; level changes that colour, and pixels turns the
// plane into text, top row first. Tests make their regions themselves and release them. A test
// that lends the context a page or a halftone of its own takes it out again at the end. The merge
// rules are checked on plain numbers, without a plane.
constexpr uint32_t format8 = 0x04001020, format16 = 0x08001020;

// Holds one writer at a time. open releases the one before, so a test can open planes in a loop,
// and TearDown releases the last one before the base class takes down the context it needs.
struct WriterTest : GraphicsTest {
    band_writer* w = nullptr;

    void TearDown() override {
        bw_destroy(ctx, w);
        GraphicsTest::TearDown();
    }
    void open(uint32_t format, int x0, int y0, int x1, int y1) {
        bw_destroy(ctx, w);
        // ASSERT_EQ leaves the function at once when it fails, and w must not point to the
        // released writer then.
        w = nullptr;
        ASSERT_EQ(
            bw_create(ctx,
                      {.format = format | bw_alloc, .colorant = rip_status::ok, .x0 = x0, .x1 = x1, .y0 = y0, .y1 = y1},
                      w),
            rip_status::ok);
        // All ones is white. The whole size is filled, including the bytes between the last pixel
        // and the stride.
        std::memset(w->buffer, 0xFF, static_cast<size_t>(w->size));
        level(0);
    }
    // Gives all process colorants the same 16-bit level. 0x80FF shows as 8 in the pictures of both
    // depths.
    void level(uint16_t l) {
        colour_record& c = ctx->gs->colour;
        c.flags = cspace_gray;
        std::fill_n(c.derived, process_colorant_count, l);
    }
    // '.' for what is still white, else the first digit of the byte.
    std::string pixels() const {
        std::string text;
        // Works only for pixels of whole bytes: 1 or 4 bits would give 0 here.
        const int bytes = w->bpp / 8;
        for (int y = w->y1 - 1; y >= w->y0; --y) {
            for (int x = 0; x < w->x1 - w->x0; ++x) {
                // The buffer begins at the band's left edge, so x counts from there and not from
                // device 0. The last byte of a pixel is its high one. A 16-bit pixel counts as
                // white only if its first byte is 0xFF too.
                const uint8_t* p = w->row(y) + x * bytes;
                text += *p == 0xFF && p[bytes - 1] == 0xFF ? '.' : "0123456789ABCDEF"[p[bytes - 1] >> 4];
            }
            text += '\n';
        }
        return text;
    }
    // Counts the pixels that are wrongly black or white after a grid of black samples has been painted. Pixels whose
    // centres lie within `unsure` samples of its edge may be either.
    int misplaced_pixels(const rip_matrix& m, float width, float height, float unsure) const {
        int wrong = 0;
        for (int y = w->y0; y < w->y1; ++y)
            for (int x = w->x0; x < w->x1; ++x) {
                float u = 0, v = 0;
                // Takes the pixel's centre back into the grid, where a sample measures 1 by 1.
                EXPECT_TRUE(mtx_itransform(m, static_cast<float>(x) + 0.5F, static_cast<float>(y) + 0.5F, u, v));
                // The distance to the nearest edge, positive inside and negative outside. In a
                // grid of 100 by 100, u = 3 and v = 10 give 3, and u = -2 gives -2.
                const float inside = std::min({u, v, width - u, height - v});
                // Reads one byte for each pixel, so the plane must have 8 bits.
                if (std::fabs(inside) > unsure)
                    wrong += (w->row(y)[x - w->x0] == 0) != (inside > 0);
            }
        return wrong;
    }
};

TEST_F(WriterTest, fillsInsideClipAndBandOnly) {
    for (uint32_t format : {format8, format16}) {
        open(format, 10, 20, 19, 24);
        // Clip, shape and band overlap in x 11 to 17 and y 21 to 22, which are columns 1 to 7 of
        // the two middle rows. Both regions reach beyond the band, so the writer has to cut them
        // itself.
        region* clip = region_new_rect(ctx, 0, 0, 18, 100);
        region* shape = region_new_rect(ctx, 11, 21, 100, 23);
        level(0x80FF);
        EXPECT_EQ(w->ops->fill_region(ctx, w, clip, shape), rip_status::ok);
        EXPECT_EQ(pixels(), ".........\n"
                            ".8888888.\n"
                            ".8888888.\n"
                            ".........\n");
        // This level must leave the plane alone. The top row, y 23, lies inside the clip and was
        // white before, so paint would show there.
        level(level_unpainted);
        EXPECT_EQ(w->ops->fill_region(ctx, w, clip, clip), rip_status::ok);
        EXPECT_EQ(pixels().substr(0, 10), ".........\n");
        ps_unref(ctx, clip);
        ps_unref(ctx, shape);
    }
}

// Runs of each length are written in a way of their own.
TEST_F(WriterTest, runsOfAnyLengthEndWhereTheyShould) {
    constexpr int longest = 80;
    for (int length = 1; length <= longest; ++length) {
        open(format8, 0, 0, longest + 10, 1);
        // A start at 5 lies in the middle of a 64-bit word. Lengths up to 80 then give runs inside
        // one word, runs across a border and runs over several whole words.
        region* shape = region_new_rect(ctx, 5, 0, 5 + length, 1);
        EXPECT_EQ(w->ops->fill_region(ctx, w, shape, shape), rip_status::ok);
        const auto side = [](int pixels) { return std::string(static_cast<size_t>(pixels), '.'); };
        EXPECT_EQ(pixels(),
                  side(5) + std::string(static_cast<size_t>(length), '0') + side(longest + 5 - length) + "\n");
        ps_unref(ctx, shape);
    }
}

TEST_F(WriterTest, hairlinesTakeOnePixelPerStep) {
    // The fifth line climbs a quarter of a pixel per column. At the centre of column 2 it is
    // exactly at y = 1, and the lower pixel gets it, so row 0 has three pixels, row 1 four and row
    // 2 two. The sixth line is its mirror image and must decide the same way. A line without
    // length still paints one pixel, and the last line's ends lie far outside the band.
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
        // With 12 fraction bits, 3.5 becomes 14336.
        const auto fixed = [](double v) { return static_cast<int64_t>(v * 4096); };
        const hairline line{fixed(c.x0), fixed(c.y0), fixed(c.x1), fixed(c.y1)};
        EXPECT_EQ(w->ops->draw_hairlines(ctx, w, all, {&line, 1}, all), rip_status::ok);
        EXPECT_EQ(pixels(), c.picture) << c.x0 << ' ' << c.y0 << ' ' << c.x1 << ' ' << c.y1;
        ps_unref(ctx, all);
    }
}

// A line drawn in narrow clips is the line drawn at once.
TEST_F(WriterTest, clipsDoNotBendHairlines) {
    // The fixed seed makes each run draw the same lines. The low eight bits are shifted out
    // because in such a generator they repeat after at most 256 steps.
    uint32_t seed = 1;
    const auto random = [&seed](int range) {
        return static_cast<int64_t>((seed = seed * 1103515245 + 12345) >> 8) % range;
    };
    for (int i = 0; i < 500; ++i) {
        // The ends lie between -50 and 150 pixels, so many lines enter or leave the plane through
        // its sides.
        const hairline line{random(200 << 12) - (50 << 12), random(200 << 12) - (50 << 12),
                            random(200 << 12) - (50 << 12), random(200 << 12) - (50 << 12)};
        std::string pictures[2];
        for (int strips = 0; strips < 2; ++strips) {
            open(format8, 0, 0, 100, 100);
            // Either one clip of 100 or strips of 7, the last one from 98 to 100. The strips add
            // up in one plane, so a line that was rounded afresh at a strip's edge could step at
            // another place and differ from the whole one.
            for (int k = 0; k < 100; k += strips ? 7 : 100) {
                const int end = std::min(100, strips ? k + 7 : 100);
                // Odd rounds use upright strips, even rounds level ones.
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
    // With two samples to a pixel, centres fall exactly on sample borders. In the fourth case the
    // centre 3.5 is at (3.5 - 3) / 0.5 = 1, and sample 1 is shown. In the mirrored fifth case the
    // centre 4.5 is also at 1, but sample 0 is shown, as it covers 4.5 to 5. So a border belongs
    // to the sample on its right in the plane, whichever way the row runs.
    struct {
        rip_matrix m;
        image_orientation orientation;
        const char* picture;
    } cases[] = {
        {{1, 0, 0, 1, 2, 1}, image_orientation::rows, "........\n........\n..1234..\n........\n"},
        {{2, 0, 0, 2, 0, 1}, image_orientation::rows, "........\n11223344\n11223344\n........\n"},
        {{-1, 0, 0, 1, 5, 0}, image_orientation::rows, "........\n........\n........\n.4321...\n"},
        {{0.5, 0, 0, 1, 3, 0}, image_orientation::rows, "........\n........\n........\n...24...\n"},
        {{-0.5, 0, 0, 1, 5, 0}, image_orientation::rows, "........\n........\n........\n...31...\n"},
        {{0, 1, 2, 0, 3, 0}, image_orientation::columns, "...44...\n...33...\n...22...\n...11...\n"},
    };
    for (const auto& c : cases) {
        open(format8, 0, 0, 8, 4);
        region* all = region_new_rect(ctx, 0, 0, 8, 4);
        EXPECT_EQ(w->ops->image_row(ctx, w, all, {c.orientation, c.m}, samples, 4), rip_status::ok);
        EXPECT_EQ(pixels(), c.picture);
        ps_unref(ctx, all);
    }
}

TEST_F(WriterTest, maskRowsPaintTheirRuns) {
    const uint8_t bits[] = {0b10110001, 0b11000000};
    // The ten samples are 1011000111. In the last case the centre of pixel 5 lies at (5.5 -
    // 2.0001) / 0.5 = 6.9998, yet it must show sample 7, which is set, and not sample 6, which
    // isn't. The third case stops after four samples, so the bits behind its count must not
    // appear.
    struct {
        rip_matrix m;
        image_orientation orientation;
        int32_t count;
        const char* picture;
    } cases[] = {
        {{1, 0, 0, 1, 0, 1}, image_orientation::rows, 10, "..........\n..........\n0.00...000\n..........\n"},
        {{-1, 0, 0, 2, 10, 1}, image_orientation::rows, 10, "..........\n000...00.0\n000...00.0\n..........\n"},
        {{0, 1, 3, 0, 2, 0}, image_orientation::columns, 4, "..000.....\n..000.....\n..........\n..000.....\n"},
        // The pixels' centres lie between two samples, but for rounding errors. Images show the same ones.
        {{0.5F, 0, 0, 1, 1.9999F, 1}, image_orientation::rows, 10, "..........\n..........\n...0.00...\n..........\n"},
        {{0.5F, 0, 0, 1, 2.0001F, 1}, image_orientation::rows, 10, "..........\n..........\n...0.00...\n..........\n"},
    };
    for (const auto& c : cases) {
        open(format8, 0, 0, 10, 4);
        region* all = region_new_rect(ctx, 0, 0, 10, 4);
        EXPECT_EQ(w->ops->imagemask_row(ctx, w, all, {{c.orientation, c.m}, c.count, bits}), rip_status::ok);
        EXPECT_EQ(pixels(), c.picture);
        ps_unref(ctx, all);
    }
}

// Some of these runs lie between the centres of two pixels.
TEST_F(WriterTest, regionsOfFineMaskRowsHaveThePixelsOfTheirRuns) {
    const uint8_t bits[] = {0b10110001, 0b01001010, 0b10011100};
    for (const auto orientation : {image_orientation::rows, image_orientation::columns}) {
        const bool across = orientation == image_orientation::rows;
        // A sample is 0.4 pixels long. The first one is set but covers only 0 to 0.4, short of the
        // centre at 0.5, and so paints nothing by itself.
        const mask_row row{
            {orientation, across ? rip_matrix{0.4F, 0, 0, 2, 0, 1} : rip_matrix{0, 0.4F, 2, 0, 1, 0}}, 24, bits};
        open(format8, 0, 0, 10, 10);
        region* all = region_new_rect(ctx, 0, 0, 10, 10);
        EXPECT_EQ(w->ops->imagemask_row(ctx, w, all, row), rip_status::ok);
        const std::string painted = pixels();
        region* found = nullptr;
        EXPECT_EQ(mask_row_region(ctx, all, row, found), rip_status::ok);
        // The rows of a region must rise strictly, also when the mask runs up the plane and some
        // of its runs hold no pixel.
        for (int32_t i = 1; i < found->row_count; ++i)
            EXPECT_LT(found->rows[i - 1].y, found->rows[i].y);
        open(format8, 0, 0, 10, 10);
        // The region found is filled into a fresh plane, which must then look like the one that
        // the mask row painted directly.
        EXPECT_EQ(w->ops->fill_region(ctx, w, found, all), rip_status::ok);
        EXPECT_EQ(pixels(), painted);
        // mask_row_region hands over a region that the caller has to release.
        ps_unref(ctx, found);
        ps_unref(ctx, all);
    }
}

// Masks whose samples are pixels are written eight at a time.
TEST_F(WriterTest, masksOfWholePixelsAreClippedAnywhere) {
    std::mt19937 random(1);
    uint8_t bits[8];
    for (uint8_t& byte : bits)
        byte = static_cast<uint8_t>(random() | random()); // Some bytes are full.
    // With one empty byte as well, the row has groups of eight that are full, mixed and empty.
    bits[3] = 0;
    // These 21 positions put the row's start at each of the eight places within a byte, both left
    // of the band's edge at 3 and right of it.
    for (int32_t left = -9; left < 12; ++left)
        for (const int32_t x0 : {3, 6, 20}) {
            // The place begins at column 8 of row 1, and the matrix takes 8 off again, so the
            // first sample lands at left. Row 1 covers y from 5 - 4 = 1 to 5 - 2 = 3, two pixel
            // rows.
            const mask_row row{
                {image_orientation::rows, {1, 0, 0, -2, static_cast<float>(left) - 8, 5}, {8, 1}}, 60, bits};
            open(format8, 3, 0, 50, 4);
            // The clip ends at y 2 and so keeps only the lower of the two pixel rows. On the right
            // it stops at 49, one pixel before the band.
            region* const clip = region_new_rect(ctx, x0, 0, 49, 2);
            EXPECT_EQ(w->ops->imagemask_row(ctx, w, clip, row), rip_status::ok);
            std::string expected;
            // The expected picture is worked out pixel by pixel, without groups of eight.
            for (int32_t y = 3; y >= 0; --y, expected += '\n')
                for (int32_t x = 3; x < 50; ++x)
                    expected += y == 1 && x >= x0 && x < 49 && x >= left && x < left + 60 && bitrow_get(bits, x - left)
                                    ? '0'
                                    : '.';
            EXPECT_EQ(pixels(), expected) << left << ' ' << x0;
            ps_unref(ctx, clip);
        }
}

TEST_F(WriterTest, turnedMasksPaintThePixelsWhoseCentresTheyCover) {
    constexpr int size = 120;
    // A sample's side is about 0.69 pixels. The turned grid spans x 10.3 to 103.3 and y 3.7 to
    // 96.7, so it lies wholly inside the plane.
    const rip_matrix m{0.62F, 0.31F, -0.31F, 0.62F, 41.3F, 3.7F}; // the mask's pixels are smaller than the plane's
    open(format8, 0, 0, size, size);
    region* all = region_new_rect(ctx, 0, 0, size, size);
    // 16 bytes hold 128 bits, enough for the 100 samples of a row. The same full row serves for
    // all rows.
    const std::vector<uint8_t> bits(16, 0xFF);
    for (int32_t row = 0; row < 100; ++row)
        EXPECT_EQ(w->ops->imagemask_row(ctx, w, all, {{image_orientation::general, m, {0, row}}, 100, bits.data()}),
                  rip_status::ok);
    ps_unref(ctx, all);
    // The mask is solid, so a white pixel inside it would be a gap between two neighbouring rows.
    EXPECT_EQ(misplaced_pixels(m, 100, 100, 0.05F), 0);
}

// A pixel shows the sample that its centre lies in, also when a row of the mask passes between most of the centres.
TEST_F(WriterTest, turnedMasksFinerThanThePixelsAreSampledAtTheCentres) {
    constexpr int32_t columns = 300, rows = 200, size = 60;
    std::mt19937 random(1);
    std::vector<uint8_t> bits(static_cast<size_t>(rows) * (columns + 7) / 8 + 8);
    for (uint8_t& byte : bits)
        byte = static_cast<uint8_t>(random());
    // 300 / 8 gives 37 bytes, so the last four samples of a row are read from the first byte of
    // the next one. The check below uses the same function and therefore expects the same bits.
    const auto row_bits = [&](int32_t row) { return bits.data() + static_cast<size_t>(row) * (columns / 8); };
    region* all = region_new_rect(ctx, 0, 0, size, size);
    // One matrix turns slightly, one turns and mirrors, and the last is almost along the axes with
    // its rows running downward.
    for (const rip_matrix& m :
         {rip_matrix{0.15F, 0.05F, -0.07F, 0.2F, 11, 3}, rip_matrix{-0.11F, 0.09F, 0.12F, 0.13F, 25, 2},
          rip_matrix{0.19F, 0.001F, 0, -0.25F, 1, 55}}) {
        open(format8, 0, 0, size, size);
        for (int32_t row = 0; row < rows; ++row)
            EXPECT_EQ(
                w->ops->imagemask_row(ctx, w, all, {{image_orientation::general, m, {0, row}}, columns, row_bits(row)}),
                rip_status::ok);
        int wrong = 0, black = 0;
        for (int32_t y = 0; y < size; ++y)
            for (int32_t x = 0; x < size; ++x) {
                float u = 0, v = 0;
                EXPECT_TRUE(mtx_itransform(m, static_cast<float>(x) + 0.5F, static_cast<float>(y) + 0.5F, u, v));
                constexpr float unsure = 0.1F; // samples
                // Within 0.1 of a whole number, rounding may choose either neighbour, so such
                // pixels aren't judged. 7.95 is skipped, 7.85 isn't.
                const auto at_edge = [](float at) { return std::fabs(at - std::round(at)) < unsure; };
                if (at_edge(u) || at_edge(v))
                    continue;
                // The range is tested first, so that no bit is read outside the mask.
                const bool is_set = u > 0 && v > 0 && u < columns && v < rows &&
                                    bitrow_get(row_bits(static_cast<int32_t>(v)), static_cast<int32_t>(u));
                wrong += (w->row(y)[x] == 0) != is_set;
                black += is_set;
            }
        EXPECT_EQ(wrong, 0) << m.a;
        // Makes sure that enough set samples were compared; an empty comparison would pass as
        // well.
        EXPECT_GT(black, 300) << m.a;
    }
    ps_unref(ctx, all);
}

// Composite planes: each channel in the place that the page's order gives it.
TEST_F(WriterTest, compositePixelsHoldAllChannels) {
    page_params page;
    page.plate_order = {"Black"_n, "Cyan"_n, "Magenta"_n, "Yellow"_n};
    // The context only borrows the page, which lives on this function's stack. It has to be in
    // place before open, because the writer takes the channels' places from its plate order.
    ctx->gs->page_device = &page;
    for (uint32_t format : {0x10001080U, 0x20001080U}) {
        open(format, 0, 0, 3, 2);
        // One byte for each channel at 32 bits, two at 64.
        const int channel = w->bpp / 4 / 8;
        const auto pixel = [&](int x) {
            std::string text;
            // Reads the high byte of each of the four channels in memory order: with two bytes to
            // a channel these are bytes 1, 3, 5 and 7.
            for (int i = 0; i < 4; ++i)
                text += "0123456789ABCDEF"[w->row(0)[x * 4 * channel + (i + 1) * channel - 1] >> 4];
            return text;
        };
        region* one = region_new_rect(ctx, 1, 0, 2, 1);
        colour_record& c = ctx->gs->colour;
        c.flags = cspace_cmyk;
        const uint16_t levels[] = {0x1000, 0x2000, 0x3000, 0x4000};
        std::copy(levels, levels + 4, c.derived + colorant_cyan);
        EXPECT_EQ(w->ops->fill_region(ctx, w, one, one), rip_status::ok);
        // Cyan, magenta, yellow and black have the levels 1, 2, 3 and 4. Black comes first in the
        // plate order, so the pixel reads 4123.
        EXPECT_EQ(pixel(0) + pixel(1) + pixel(2), "FFFF4123FFFF");
        // What isn't painted stays.
        c.derived[colorant_cyan] = c.derived[colorant_yellow] = level_unpainted;
        c.derived[colorant_black] = c.derived[colorant_magenta] = 0x8000;
        EXPECT_EQ(w->ops->fill_region(ctx, w, one, one), rip_status::ok);
        // Black and magenta become 8, while cyan keeps its 1 and yellow its 3.
        EXPECT_EQ(pixel(1), "8183");
        // Image rows likewise
        const uint8_t packed[] = {0x50, 0x60, 0x70, 0x90};
        // Opens bytes 1 and 2 only, which are cyan and magenta here. The packed samples already
        // stand in the plane's order, so these two become 6 and 7, and 8183 turns into 8673.
        w->image_lanes = 0x00FFFF00;
        EXPECT_EQ(w->ops->image_row(ctx, w, one, {image_orientation::rows, {1, 0, 0, 1, 1, 0}}, packed, 1),
                  rip_status::ok);
        EXPECT_EQ(pixel(0) + pixel(1) + pixel(2), "FFFF8673FFFF");
        ps_unref(ctx, one);
    }
    // Cyan appears twice and magenta is missing, so the four channels can't all be given a place.
    page.plate_order = {"Black"_n, "Cyan"_n, "Cyan"_n, "Yellow"_n};
    band_writer* none = nullptr;
    EXPECT_EQ(
        bw_create(ctx,
                  {.format = 0x10001080 | bw_alloc, .colorant = rip_status::ok, .x0 = 0, .x1 = 1, .y0 = 0, .y1 = 1},
                  none),
        rip_status::configurationerror);
    // The page ends with this function, so the context must let go of it.
    ctx->gs->page_device = nullptr;
}

TEST_F(WriterTest, indexedPlanesNumberTheColours) {
    open(0x08001040, 0, 0, 6, 1);
    region* all = region_new_rect(ctx, 0, 0, 6, 1);
    const auto numbers = [&] {
        std::string text;
        // A pixel takes two bytes. The low one is enough for the few colours here.
        for (int x = 0; x < 6; ++x)
            text += std::to_string(w->row(0)[2 * x]);
        return text;
    };
    // Six pixels of four bytes. New colours are numbered as they appear: 1 2 3 gets 0, 9 2 3 gets
    // 1 and 9 9 3 gets 2. The fourth pixel differs from the first only in its last byte, which
    // doesn't count, so it is 0 too.
    const uint8_t pixels[] = {1, 2, 3, 0, 9, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 7, 9, 9, 3, 0, 9, 2, 3, 0};
    EXPECT_EQ(w->ops->image_row(ctx, w, all, {image_orientation::rows, {1, 0, 0, 1, 0, 0}}, pixels, 6), rip_status::ok);
    EXPECT_EQ(numbers(), "010021");
    ctx->gs->colour.flags = cspace_rgb;
    // The high bytes are 9, 2 and 3, a colour that the image has already numbered 1. The fill must
    // find that number again and not make a new one, so pixels 2 and 3 both become 1.
    const uint16_t levels[] = {0x0900, 0x0200, 0x0300};
    std::copy(levels, levels + 3, ctx->gs->colour.derived);
    region* two = region_new_rect(ctx, 2, 0, 4, 1);
    EXPECT_EQ(w->ops->fill_region(ctx, w, all, two), rip_status::ok);
    EXPECT_EQ(numbers(), "011121");
    ps_unref(ctx, all);
    ps_unref(ctx, two);
}

// Screened planes against the thresholds themselves.
TEST_F(WriterTest, screensCompareLevelsWithThresholds) {
    auto made = std::make_unique<halftone_tile>();
    // The reference stays good after the pointer has moved into the globals, since the tile itself
    // doesn't move.
    halftone_tile& tile = *made;
    tile.id = 77;
    tile.width = 5;
    tile.height = 3;
    tile.shift = 2;
    tile.row_words = 2;
    // The thresholds lie between 1 and 255 and are all different. Sample 0 therefore reaches none
    // of them and sample 255 reaches each one.
    for (int i = 0; i < 15; ++i)
        tile.thresholds.push_back(static_cast<uint8_t>(1 + i * 73 % 255));
    colour_globals globals;
    globals.tiles.push_back(std::move(made));
    // The context uses these local globals until the end of the test, where the old ones return.
    colour_globals* colours_before = std::exchange(ctx->colour, &globals);
    halftone_entry entry{};
    // The entry carries the tile's id, 77, which ties the halftone to the tile in the globals.
    entry.id = 77;
    halftone_set set{};
    set.refs = 1;
    set.count = 1;
    set.entries = &entry;
    halftone_set* before = std::exchange(ctx->gs->halftone, &set);

    for (int bpp : {1, 4}) {
        // The depth stands from bit 23 upward. The band begins at negative coordinates, where the
        // place in the tile can't be found with a plain remainder.
        open(static_cast<uint32_t>(bpp) << 23 | 0x1020, -30, -7, 170, 8);
        region* shape = region_new_rect(ctx, -21, -6, 163, 7);
        const auto value_at = [&](int x, int y) {
            const int bit = (x - w->x0) * bpp;
            // The least significant bits come first, so at 4 bits the left pixel of a byte is its
            // low half.
            return w->row(y)[bit / 8] >> bit % 8 & ((1 << bpp) - 1);
        };
        const auto expect = [&](int x, int y, int sample) {
            int32_t column, row;
            tile.locate(x, y, column, row);
            const int threshold = tile.thresholds[static_cast<size_t>(row * 5 + column)];
            // At 1 bit a sample that reaches the threshold is white. At 4 bits, sample 100 lies
            // above level 5 (85) with 15 left over; scaled to 225, that gives level 6 where the
            // threshold is at most 225, and 5 elsewhere. Sample 136 is exactly level 8 and has no
            // remainder, so it comes out flat.
            return bpp == 1 ? sample >= threshold : sample / 17 + (std::lround(sample % 17 * 255 / 17.0) >= threshold);
        };
        for (int sample : {0, 1, 100, 136, 200, 255}) {
            level(static_cast<uint16_t>(sample << 8));
            ASSERT_EQ(w->ops->fill_region(ctx, w, shape, shape), rip_status::ok);
            // The whole band is checked, because pixels around the shape must keep their ones even
            // where they share a byte with painted ones.
            for (int y = w->y0; y < w->y1; ++y)
                for (int x = w->x0; x < w->x1; ++x)
                    ASSERT_EQ(value_at(x, y),
                              x >= -21 && x < 163 && y >= -6 && y < 7 ? expect(x, y, sample) : (1 << bpp) - 1)
                        << bpp << " bits, " << sample << " at " << x << ' ' << y;
        }
        // Images too, sample by sample
        std::vector<uint8_t> samples(100);
        // Steps of 37 wrap at 256, so neighbouring samples differ widely.
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = static_cast<uint8_t>(i * 37);
        ASSERT_EQ(
            w->ops->image_row(ctx, w, shape, {image_orientation::rows, {2, 0, 0, 20, -30, -10}}, samples.data(), 100),
            rip_status::ok);
        // Samples are two pixels wide and start at x -30, so pixel -21 shows sample 9 / 2 = 4. The
        // row is 20 pixels high and covers the whole shape.
        for (int y = -6; y < 7; ++y)
            for (int x = -21; x < 163; ++x)
                ASSERT_EQ(value_at(x, y), expect(x, y, samples[static_cast<size_t>((x + 30) / 2)])) << x << ' ' << y;
        ps_unref(ctx, shape);
    }
    // Both pointers lead to local objects and must be put back before these are gone.
    ctx->gs->halftone = before;
    ctx->colour = colours_before;
}

TEST(Merge, combinesChannelsByRule) {
    using enum merge_rule;
    // In add_ink two halves make three quarters, 128 and 128 giving 191, and full ink stays full.
    // join_bits sets one more bit when both sides have some: 5 and 10 give 0x1F, not 0x0F. With 0
    // on one side nothing is added.
    const struct {
        merge_rule rule;
        int fresh, old, result8;
    } cases[] = {
        {add_ink, 128, 128, 191},     {add_ink, 1, 1, 1},   {add_ink, 255, 9, 255},   {add_ink, 0, 9, 9},
        {multiply, 255, 77, 77},      {multiply, 0, 77, 0}, {multiply, 128, 128, 64}, {join_bits, 5, 10, 0x1F},
        {join_bits, 0x0F, 0xF0, 255}, {join_bits, 0, 7, 7}, {join_bits, 7, 0, 7},     {replace, 3, 9, 3},
    };
    for (const auto& c : cases) {
        const auto fresh = static_cast<uint8_t>(c.fresh), old = static_cast<uint8_t>(c.old);
        EXPECT_EQ(merge_channel<uint8_t>(c.rule, fresh, old), c.result8) << int(c.rule) << ' ' << c.fresh;
        // In a word only the mask's channels change; lanes that don't combine are replaced.
        const uint64_t word = merge_word<uint8_t>({c.rule, 0xFF00}, fresh * 0x010101U, old * 0x01010101U, 0xFFFF);
        // In the first case this is 0x8080BF80: the upper two bytes lie outside the mask and stay
        // old, the next holds the merged 191, and the lowest is simply the new value.
        EXPECT_EQ(word, uint64_t(old) * 0x01010000U + uint64_t(c.result8) * 256 + fresh);
    }
    EXPECT_EQ(merge_channel<uint16_t>(add_ink, 0x8000, 0x8000), 0xC000);
    // The bit that joining adds stays inside the mark.
    EXPECT_EQ(merge_word<uint8_t>({join_bits, 0}, 0x20, 0x10, 0xF0), 0x30U);
    // Of two pixels that share a byte, none changes the other.
    EXPECT_EQ(merge_word<uint8_t>({multiply, 0, true}, 0xF8F0, 0x0F9F, 0xFFF0), 0x089FU);
}

// Bit 24 alone means a depth of 2 bits, for which the table has no row.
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
