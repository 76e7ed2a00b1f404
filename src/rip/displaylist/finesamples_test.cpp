// The samples that are kept of a fine image paint the same pixels as all of them.
#include "rip/displaylist/finesamples.h"

#include "rip/graphics/graphicstest.h"
#include "rip/raster/image_rows.h"

#include <map>
#include <random>
#include <utility>

namespace rip {
namespace {

using FineSamples = GraphicsTest;

// The sample that each pixel shows.
using sample_map = std::map<std::pair<int32_t, int32_t>, uint8_t>;

// Notes which value each pixel inside the clip gets from this row. `row` counts from the first row
// of the image, and a later row overwrites pixels that an earlier one has set.
void paint_row(const region& clip, const image_record& image, int32_t row, const uint8_t* samples, sample_map& pixels) {
    const image_row_place place{image.orientation, image.matrix, {image.origin.column, image.origin.row + row}};
    walk_image_row(clip, place, image.width, [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1, sample_walk walk) {
        for (int32_t y = y0; y < y1; ++y)
            for (int32_t x = x0; x < x1; ++x)
                pixels[{x, y}] = samples[walk(x)];
    });
}

// Paints 300 random images twice, once from all samples and once from what take returns, and
// compares the pixels. Remainders of i choose mirrored rows, a row step of -0.25 and turned
// images, so that these cases meet in many combinations.
TEST_F(FineSamples, paintTheSamePixels) {
    region* const clip = region_new_rect(ctx, -200, -200, 200, 200);
    const ps_holder held(ctx, clip);
    std::mt19937 random(1);
    const auto between = [&random](float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random);
    };
    for (int i = 0; i < 300; ++i) {
        image_record image{};
        image.kind = image_kind::image;
        image.orientation = image_orientation::rows;
        image.bits = 8;
        image.ncomps = 1;
        image.width = image.width0 = 150;
        image.height = image.height0 = 90;
        image.origin = {i % 3, i % 5};
        image.matrix = {between(0.05F, 0.5F), 0, 0, between(0.05F, 0.5F), between(-50, 50), between(-50, 50)};
        if (i % 2)
            image.matrix.a = -image.matrix.a;
        if (i % 4 < 2)
            image.matrix.d = -0.25F; // edges that lie on the centres of pixels
        // Swapping a with b and c with d turns the image by 90 degrees: the steps along and across
        // the rows keep their values but change their axes.
        if (i % 7 < 3) {
            image.orientation = image_orientation::columns;
            std::swap(image.matrix.a, image.matrix.b);
            std::swap(image.matrix.c, image.matrix.d);
        }
        // reduce rewrites the record that it gets, and the full one is still needed to paint the
        // expected pixels.
        image_record fewer = image;
        std::optional<fine_samples> samples = fine_samples::reduce(fewer);
        ASSERT_TRUE(samples);
        sample_map expected, found;
        int32_t kept = 0;
        for (int32_t row = 0; row < image.height; ++row) {
            uint8_t all[150];
            for (uint8_t& sample : all)
                sample = static_cast<uint8_t>(random());
            paint_row(*clip, image, row, all, expected);
            const image_row_place place{image.orientation, image.matrix, {0, image.origin.row + row}};
            if (row % 2 && !image_row_is_shown(place)) // Such rows may come or not.
                continue;
            // `kept` numbers the rows of the reduced image, so it grows only when take returns
            // one.
            if (const uint8_t* some = samples->take(place, all))
                paint_row(*clip, fewer, kept++, some, found);
        }
        // take must have returned as many rows as the reduced record says it has.
        EXPECT_EQ(kept, fewer.height) << i;
        EXPECT_EQ(found, expected) << i;
    }
}

} // namespace
} // namespace rip
