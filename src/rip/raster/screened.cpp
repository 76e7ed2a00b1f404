// Writers of 1 and 4 bits a pixel for one colorant. Levels that the pixels can't show are screened: the thresholds of
// the colorant's halftone say which pixels get the lighter and which the darker one of the two nearest values.
#include "rip/graphics/gstate.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/levels.h"
#include "rip/raster/marks.h"
#include "rip/raster/merge.h"
#include "rip/raster/solidmarks.h"
#include "rip/raster/spans.h"
#include "rip/raster/writers.h"

namespace rip {
namespace {

// The lower of the two values around a level of 8 bits, and what the thresholds compare.
struct mixture {
    // `base` is the darker pixel value; `level` says how far the wanted level lies above it, on
    // the scale of the thresholds.
    int base, level;
};
// Nibbles show 16 values that lie 17 levels apart, and the remainder of 0 to 16 is stretched by 15
// for the thresholds. Level 100 gives base 5 and a remainder of 15, so {5, 225}: pixels whose
// threshold is at most 225 get 6, the others 5. Level 255 gives {15, 0}.
constexpr mixture mixture_of(int level, bool nibbles) {
    if (!nibbles)
        return {0, level};
    return {level / 17, (level % 17 * 255 * 2 + 17) / 34};
}

template<bool nibbles> struct screened {
    template<class Draw> static rip_status with_paint(rip_context* ctx, const band_writer* w, Draw&& draw) {
        const uint16_t value = band_colour_value(ctx, w);
        if (value == level_unpainted)
            return rip_status::ok;
        const mixture m = mixture_of(value >> 8, nibbles);
        // A single bit has base 0 even at the full level, so 255 needs a case of its own. Nibbles
        // reach 15 by the division and leave through the test for level 0 below.
        if (!nibbles && m.level == 255)
            return draw(solid_paint{~w->invert[0], ~uint64_t{0}, false});
        // Repeats the nibble in the 16 pixels of a word. For single bits the base is 0, and so is
        // the word.
        const uint64_t lower = 0x1111111111111111 * static_cast<uint64_t>(m.base);
        solid_paint paint{lower ^ w->invert[0], ~uint64_t{0}, false};
        if (m.level == 0)
            return draw(paint);
        const screen_pattern screen{halftone_find_tile(ctx, ctx->gs->halftone, w->colorant), m.level, m.base,
                                    w->invert[0]};
        if (!screen.tile)
            return rip_status::VMerror;
        // The paint points to a local pattern, so draw must have finished with it when it returns.
        paint.screen = &screen;
        return draw(paint);
    }

    static rip_status image_row(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place,
                                const uint8_t* samples, int32_t count) {
        region* inside = bw_clipped(ctx, w, clip, clip);
        if (!inside)
            return rip_status::VMerror;
        const halftone_tile* tile = halftone_find_tile(ctx, ctx->gs->halftone, w->colorant);
        if (!tile)
            return rip_status::VMerror;
        constexpr int bits = nibbles ? 4 : 1, per_word = 64 / bits;
        const bool merges = merging(ctx->gs);
        const merge_mode mode = merge_mode_of(ctx->gs, w->log2_bpp);
        // Rows that show the same samples are still computed one by one, because the thresholds
        // change with y.
        const auto draw = [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1, const sample_walk& walk) {
            for (int32_t y = y1 - 1; y >= y0; --y) {
                int32_t column, tile_row;
                tile->locate(x0, y, column, tile_row);
                const uint8_t* thresholds = tile->thresholds.data() + int64_t{tile_row} * tile->width;
                auto* line = reinterpret_cast<word*>(w->row(y));
                for (int32_t x = x0; x < x1;) {
                    // A step ends with the word or with the run. For nibbles, at = 21 with 4
                    // pixels left gives place 5 in word 1, n = 4 and the mask 0xFFFF << 20.
                    const int32_t at = x + w->x_bias, place = at % per_word, n = std::min(per_word - place, x1 - x);
                    uint64_t fresh = 0;
                    for (int32_t i = 0; i < n; ++i) {
                        const mixture mix = mixture_of(samples[walk(x + i)], nibbles);
                        const int lighter = mix.level >= thresholds[column];
                        fresh |= static_cast<uint64_t>(nibbles ? mix.base + lighter : lighter) << i * bits;
                        // The tile repeats along the row, so the column carries on from one word
                        // to the next.
                        if (++column == tile->width)
                            column = 0;
                    }
                    // n is at least 1, so the right shift is at most 63 and stays defined.
                    const uint64_t mask = (~uint64_t{0} >> (64 - n * bits)) << place * bits;
                    // This inverts the bits around the run too; the mask keeps them out of the
                    // plane.
                    fresh = (fresh << place * bits) ^ w->invert[0];
                    word& target = line[at / per_word];
                    target =
                        merges ? merge_word<uint8_t>(mode, fresh, target, mask) : (target & ~mask) | (fresh & mask);
                    x += n;
                }
            }
        };
        walk_image_row(*inside, place, count, draw);
        return rip_status::ok;
    }

    static constexpr bw_ops make_ops() {
        bw_ops ops = solid_ops<screened>();
        ops.image_row = image_row;
        return ops;
    }

    static rip_status open(band_writer* w) {
        static constexpr bw_ops ops = make_ops();
        w->halftoned = true;
        return bw_open_separation(w, ops, nibbles ? 4 : 1);
    }
};

} // namespace

rip_status bw1_open(rip_context*, band_writer* w) { return screened<false>::open(w); }
rip_status bw4_open(rip_context*, band_writer* w) { return screened<true>::open(w); }

} // namespace rip
