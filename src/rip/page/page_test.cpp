// Marks on their way through "@page" into pixels.
#include "rip/graphics/graphicstest.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/page.h"

#include <cmath>
#include <cstring>

namespace rip {
namespace {

// Builds a gray page by hand, sends marks into its chain, and compares the pixels as text. A test
// calls open first and close last, and reads pixels in between through `output`.
struct PageTest : GraphicsTest {
    page_output* output = nullptr;
    colour_record image_colour{};
    image_record image{};

    // A page of gray pixels.
    void open(int32_t width, int32_t height) {
        // The graphics state takes over the reference here, and close gives it up.
        ctx->gs->page_dict = page_dict_new(ctx, 4).release();
        ASSERT_TRUE(ctx->gs->page_dict);
        page_params* page = ctx->gs->page_device = page_params_of(ctx->gs->page_dict);
        // The box lists its x range first and then its y range.
        page->device_box = page->imageable_box = {0, width, 0, height};
        page->plate_order = {"Gray"_n};
        page->process_models = model_gray;
        // The loop allocates a separate rectangle for each field, so the two don't share one path.
        for (rip_path** path : {&page->device_rect, &page->imaging_clip})
            *path = path_seg_alloc(ctx, 0, 0, static_cast<float>(width), static_cast<float>(height)).release();
        // Without callbacks, job or filters the marks go straight to "@page".
        static constexpr output_callbacks none;
        ASSERT_EQ(pd_output_install(ctx, none, nullptr, nullptr), rip_status::ok);
        plane_format planes[] = {{0x04001022, {}, nullptr, 0, 0}};
        ASSERT_EQ(dev_ask<control::set_planes>(ctx, std::span<const plane_format>(planes)), rip_status::ok);
        ASSERT_EQ(gs_initclip(ctx), rip_status::ok);
        ASSERT_EQ(dev_ask<control::page_start>(ctx, 0), rip_status::ok);
        // Asked for after the page has started. One plane was set, so there must be exactly one
        // writer, and pixels reads that one.
        ASSERT_EQ(dev_ask<control::output_state>(ctx, output), rip_status::ok);
        ASSERT_EQ(output->writers.size(), 1U);
    }

    // Each pixel as a digit of 0 to 9, white as a dot.
    std::string pixels() const {
        const band_writer& w = *output->writers[0];
        std::string text;
        // Runs from y1 - 1 down to y0, so the first line of text is the top of the page.
        for (int32_t y = w.y1; y-- > w.y0;) {
            // Dividing by 25 undoes the levels of draw: 50 shows as 2. White is 255 and has to be
            // tested first, as it would give 10.
            for (int32_t x = 0; x < w.x1 - w.x0; ++x)
                text += w.row(y)[x] == 255 ? '.' : static_cast<char>('0' + w.row(y)[x] / 25);
            text += '\n';
        }
        return text;
    }

    // Rows from the top; a digit d is the level 25 d. `mask` may be empty.
    void draw(int32_t scale, const std::vector<std::string>& rows, const std::vector<std::string>& mask = {}) {
        const auto s = static_cast<float>(scale);
        // The negative scale puts row 0 at the top, and the offsets leave a margin of one pixel at
        // the left and the bottom. Two rows at scale 2 get an offset of 5, so row 0 covers y from
        // 3 to 5.
        draw({s, 0, 0, -s, 1, 1 + s * static_cast<float>(rows.size())}, rows, mask);
    }
    void draw(const rip_matrix& matrix, const std::vector<std::string>& rows,
              const std::vector<std::string>& mask = {}) {
        image_colour.flags = cspace_gray;
        image = {};
        image.kind = mask.empty() ? image_kind::image : image_kind::masked;
        image.bits = 8;
        image.ncomps = 1;
        image.colour = &image_colour;
        image.width = image.width0 = static_cast<int32_t>(rows[0].size());
        image.height = image.height0 = static_cast<int32_t>(rows.size());
        image.mask_width = image.mask_width0 = mask.empty() ? 0 : static_cast<int32_t>(mask[0].size());
        image.mask_height = image.mask_height0 = static_cast<int32_t>(mask.size());
        image.matrix = matrix;
        image.orientation = matrix.b == 0 ? image_orientation::rows : image_orientation::general;
        // Owned by this function, so the outline lasts until after send_image_end.
        ps_owner<rip_path*> outline;
        ASSERT_EQ(path_make_rect(ctx, image.matrix, 0, 0, static_cast<float>(image.width),
                                 static_cast<float>(image.height), outline),
                  rip_status::ok);
        image.outline = outline;
        dev_node* node = ctx->gs->device_chain;
        if (!mask.empty())
            ASSERT_EQ(dev_push_before(ctx, dev_find_class(ctx, "@mask"), node), rip_status::ok);
        const rip_status begun = send_image_begin(ctx, &image, node);
        // A chain that has dealt with the image, or wants no samples, gets neither rows nor an end
        // call.
        if (begun == rip_status::handled || image.skip_data)
            return;
        ASSERT_EQ(begun, rip_status::ok);
        // As image sources deliver them: whichever has more rows comes with every call.
        const size_t steps = std::max(rows.size(), mask.size());
        std::vector<uint8_t> samples, bits;
        for (size_t i = 0; i < steps; ++i) {
            // The shorter of the two repeats its rows. With 2 sample rows and 4 mask rows, `row`
            // runs 0, 0, 1, 1, and has_row is true in steps 0 and 2 only. Step 0 is tested apart
            // because i - 1 would wrap.
            const size_t row = i * rows.size() / steps, mask_row = mask.empty() ? 0 : i * mask.size() / steps;
            image.has_row = i == 0 || row != (i - 1) * rows.size() / steps;
            image.has_mask_row = !mask.empty() && (i == 0 || mask_row != (i - 1) * mask.size() / steps);
            samples.clear();
            for (char c : rows[row])
                samples.push_back(static_cast<uint8_t>((c - '0') * 25));
            image.row = static_cast<int32_t>(row);
            image.row_data = samples.data();
            if (!mask.empty()) {
                // Beyond the bytes that the mask fills, at least eight more stay zero.
                bits.assign(mask[mask_row].size() / 8 + 9, 0);
                // The leftmost column is the highest bit, and a one lets the sample show: "#.#"
                // becomes 0xA0.
                for (size_t x = 0; x < mask[mask_row].size(); ++x)
                    if (mask[mask_row][x] == '#')
                        bits[x / 8] = static_cast<uint8_t>(bits[x / 8] | 0x80 >> (x & 7));
                image.mask_row = static_cast<int32_t>(mask_row);
                image.mask_row_data = bits.data();
            }
            // The row pointers lead into vectors that the next step refills, so they hold good for
            // this call only.
            ASSERT_EQ(send_image_data(ctx, &image, node), rip_status::ok);
        }
        ASSERT_EQ(send_image_end(ctx, node), rip_status::ok);
        // Whatever was pushed for the mask must have left the chain by the end of the image.
        EXPECT_TRUE(ctx->gs->device_chain->dev.is("@page"));
    }

    void close() {
        // The chain is replaced while the page's dictionary still exists. page_device is cleared
        // as well, since its record belongs to that dictionary.
        ASSERT_EQ(dev_set_base(ctx, null_device), rip_status::ok);
        ps_unref(ctx, std::exchange(ctx->gs->page_dict, nullptr));
        ctx->gs->page_device = nullptr;
    }
};

TEST_F(PageTest, PathsAndErasing) {
    open(8, 4);
    // x from 1 to 4 and y from 1 to 3 cover three pixels in each of two rows, with none cut by an
    // edge.
    build("m 1 1 l 4 1 l 4 3 l 1 3 h");
    EXPECT_EQ(send_filled_path(ctx, ctx->gs->path, fill_rule::nonzero), rip_status::ok);
    EXPECT_EQ(pixels(), "........\n"
                        ".000....\n"
                        ".000....\n"
                        "........\n");
    // Starting a page again must wipe what was painted.
    EXPECT_EQ(dev_ask<control::page_start>(ctx, 0), rip_status::ok);
    EXPECT_EQ(pixels(), "........\n........\n........\n........\n");
    close();
}

TEST_F(PageTest, Images) {
    open(8, 6);
    // Each sample becomes a square of 2 by 2 pixels inside a margin of one.
    draw(2, {"123", "456"});
    EXPECT_EQ(pixels(), "........\n"
                        ".112233.\n"
                        ".112233.\n"
                        ".445566.\n"
                        ".445566.\n"
                        "........\n");
    close();
}

// Devices that take no regions get whole rows through a clip, and colours from beneath the mask must not show.
TEST_F(PageTest, SamplesBesideAMaskAreThoseOfTheirNeighbours) {
    open(8, 4);
    ctx->gs->device_chain->flags &= ~uint32_t{dev_takes_regions};
    // Only columns 1 and 4 of the first row show, with samples 2 and 5. A wrong neighbour would
    // appear as another digit.
    draw(1, {"123456", "234567"}, {".#..#.", "......"});
    EXPECT_EQ(pixels(), "........\n"
                        "..2..5..\n"
                        "........\n"
                        "........\n");
    close();
}

TEST_F(PageTest, MasksOfWholeSamples) {
    open(8, 6);
    // Each mask pixel covers 2 by 2 samples. The middle one of the second mask row lets 5 and 6
    // through, and 6 and 7 below them.
    draw(1, {"123456", "234567", "345678", "456789"}, {"#.#", ".#."});
    EXPECT_EQ(pixels(), "........\n"
                        ".12..56.\n"
                        ".23..67.\n"
                        "...56...\n"
                        "...67...\n"
                        "........\n");
    close();
}

TEST_F(PageTest, MasksThatAreFiner) {
    open(8, 6);
    // Here a mask pixel is one page pixel and a sample is four, so the mask cuts through samples:
    // its second row keeps just one pixel of the 1 and one of the 3.
    draw(2, {"123", "456"}, {"######", "#....#", "..##..", "......"});
    EXPECT_EQ(pixels(), "........\n"
                        ".112233.\n"
                        ".1....3.\n"
                        "...55...\n"
                        "........\n"
                        "........\n");
    close();
}

TEST_F(PageTest, MasksThatAreCoarser) {
    open(8, 6);
    // A mask pixel is 5/3 samples wide, so its edges fall inside samples and the pixel centres
    // decide. Centres 0.5 and 1.5 lie in the first, 2.5 in the hidden second, and 3.5 and 4.5 in
    // the third.
    draw(1, {"12345", "12345", "12345", "12345"}, {"#.#", "..#"});
    EXPECT_EQ(pixels(), "........\n"
                        ".12.45..\n"
                        ".12.45..\n"
                        "....45..\n"
                        "....45..\n"
                        "........\n");
    close();
}

// The larger image doesn't fit into the memory for rows that wait. Its mask hides much of it, also in its last rows.
TEST_F(PageTest, PixelsShowTheSampleOfASlantedImageThatTheyLieIn) {
    constexpr int32_t size = 90;
    // The small images are magnified, so that a sample covers many pixels; the last two are
    // reduced, with many samples to a pixel. `shown` of 10 means that no mask is sent.
    const struct {
        rip_matrix matrix;
        int32_t columns, rows;
        int32_t shown;   // The mask shows this many columns and rows of every ten.
        float finer = 1; // It has this many pixels for each sample in both directions.
    } cases[] = {
        {{6.1F, 3.2F, -2.9F, 5.3F, 40.2F, 3.3F}, 7, 8, 10},
        {{-5.3F, 0.1F, 0.2F, 6.1F, 70, 1}, 12, 13, 6},
        {{-5.3F, 1.1F, 1.2F, 6.1F, 70, 1}, 11, 12, 6, 3},
        {{-5.3F, 1.1F, 1.2F, 6.1F, 70, 1}, 10, 12, 6, 1.5F},
        {{0.0413F, 0.0297F, 0.0203F, -0.0511F, 10.2F, 53.1F}, 1400, 1000, 10},
        {{0.0413F, 0.0297F, 0.0203F, -0.0511F, 10.2F, 53.1F}, 1400, 1000, 6},
    };
    for (const auto& c : cases) {
        open(size, size);
        std::vector<std::string> rows, mask;
        for (int32_t v = 0; v < c.rows; ++v) {
            rows.emplace_back();
            // Neighbours along a row or a column always differ, so reading one sample too far in
            // either direction changes the level.
            for (int32_t u = 0; u < c.columns; ++u)
                rows.back() += static_cast<char>('0' + (u * 7 + v * 3) % 10);
        }
        for (int32_t v = 0; v < static_cast<int32_t>(static_cast<float>(c.rows) * c.finer); ++v) {
            mask.emplace_back();
            for (int32_t u = 0; u < static_cast<int32_t>(static_cast<float>(c.columns) * c.finer); ++u)
                mask.back() += u % 10 < c.shown && v % 10 < c.shown ? '#' : '.';
        }
        // When everything shows, the mask is still built, all '#', so the check below can use it
        // without a special case.
        draw(c.matrix, rows, c.shown < 10 ? mask : std::vector<std::string>{});
        const band_writer& w = *output->writers[0];
        int wrong = 0, painted = 0;
        for (int32_t y = 0; y < size; ++y)
            for (int32_t x = 0; x < size; ++x) {
                float u = 0, v = 0;
                // The centre of the pixel is taken back into image space, where one unit is one
                // sample.
                ASSERT_TRUE(mtx_itransform(c.matrix, static_cast<float>(x) + 0.5F, static_cast<float>(y) + 0.5F, u, v));
                // The tolerance is in samples, so it grows as the image shrinks: about 0.012 for a
                // scale of 6.1, but about 0.25 for 0.0413.
                const auto unsure = 0.01F + 0.01F / std::abs(c.matrix.a);
                const auto lies_at_edge = [unsure](float at) { return std::abs(at - std::round(at)) < unsure; };
                const float mask_u = u * c.finer, mask_v = v * c.finer;
                // So near an edge of a sample or a mask pixel rounding may choose either side, and
                // the pixel isn't judged.
                if (lies_at_edge(u) || lies_at_edge(v) || lies_at_edge(mask_u) || lies_at_edge(mask_v))
                    continue;
                // floor rather than a plain cast, which would turn -0.3 into 0 and count a pixel
                // outside as inside.
                const auto column = static_cast<int32_t>(std::floor(u)), row = static_cast<int32_t>(std::floor(v));
                const bool is_inside = column >= 0 && row >= 0 && column < c.columns && row < c.rows;
                // is_inside must come first, as it keeps the indices within the mask and the rows.
                const bool shows = is_inside && mask[static_cast<size_t>(mask_v)][static_cast<size_t>(mask_u)] == '#';
                const int expected =
                    shows ? (rows[static_cast<size_t>(row)][static_cast<size_t>(column)] - '0') * 25 : 255;
                wrong += w.row(y)[x] != expected;
                painted += shows;
            }
        EXPECT_EQ(wrong, 0) << c.columns << ' ' << c.shown;
        // Guards against a pass in which hardly any sample was compared.
        EXPECT_GT(painted, 200);
        close();
    }
}

TEST_F(PageTest, EmptyMasks) {
    open(8, 3);
    // The pointers are kept to show that a mask which hides everything leaves the current path and
    // clip the same objects as before.
    rip_path *path = ctx->gs->path, *clip = ctx->gs->clip;
    draw(1, {"12345"}, {"..", ".."});
    EXPECT_EQ(pixels(), "........\n........\n........\n");
    EXPECT_EQ(ctx->gs->path, path);
    EXPECT_EQ(ctx->gs->clip, clip);
    close();
}

} // namespace
} // namespace rip
