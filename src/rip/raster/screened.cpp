// Writers of 1 and 4 bits a pixel for one colorant. Levels that the pixels can't show are screened: the thresholds of
// the colorant's halftone say which pixels get the lighter and which the darker one of the two nearest values.
#include "rip/graphics/gstate.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/levels.h"
#include "rip/raster/marks.h"
#include "rip/raster/merge.h"
#include "rip/raster/spans.h"
#include "rip/raster/writers.h"

namespace rip {
namespace {

// The lower of the two values around a level of 8 bits, and what the thresholds compare.
struct mixture {
    int base, level;
};
constexpr mixture mixture_of(int level, bool nibbles) {
    if (!nibbles)
        return {0, level};
    return {level / 17, (level % 17 * 255 * 2 + 17) / 34};
}

template<bool nibbles> struct screened {
    enum class found { nothing, no_screen, paint };

    static found colour(rip_context* ctx, const band_writer* w, solid_paint& paint, screen_pattern& screen) {
        const uint16_t value = band_colour_value(ctx, w);
        if (value == level_unpainted)
            return found::nothing;
        const mixture m = mixture_of(value >> 8, nibbles);
        const uint64_t solid = nibbles   ? 0x1111111111111111 * static_cast<uint64_t>(m.base)
                               : m.level ? ~uint64_t{0}
                                         : 0;
        paint = {solid ^ w->invert[0], ~uint64_t{0}, false};
        if (m.level == 0 || (!nibbles && m.level == 255))
            return found::paint;
        screen = {halftone_find_tile(ctx, ctx->gs->halftone, w->colorant), m.level, m.base, w->invert[0]};
        if (!screen.tile)
            return found::no_screen;
        paint.screen = &screen;
        return found::paint;
    }

    template<class Draw>
    static rip_status mark(rip_context* ctx, band_writer* w, region* clip, region* shape, Draw&& draw) {
        region* inside = bw_clipped(ctx, w, clip, shape);
        if (!inside)
            return rip_status::VMerror;
        if (inside->empty())
            return rip_status::ok;
        solid_paint paint;
        screen_pattern screen;
        switch (colour(ctx, w, paint, screen)) {
        case found::nothing:
            return rip_status::ok;
        case found::no_screen:
            return rip_status::configurationerror;
        case found::paint:
            break;
        }
        return draw(inside, paint);
    }

    static rip_status fill_region(rip_context* ctx, band_writer* w, region* clip, region* shape) {
        return mark(ctx, w, clip, shape, [&](region* inside, const solid_paint& paint) {
            paint_region(ctx, *w, *inside, paint);
            return rip_status::ok;
        });
    }

    static rip_status fill_glyphs(rip_context* ctx, band_writer* w, region* clip, glyph_run run, region* bounds) {
        return mark(ctx, w, clip, bounds, [&](region* inside, const solid_paint& paint) {
            return paint_glyphs(ctx, *w, *inside, run, paint);
        });
    }

    static rip_status imagemask_row(rip_context* ctx, band_writer* w, region* clip, const mask_row& mask) {
        return mark(ctx, w, clip, clip, [&](region* inside, const solid_paint& paint) {
            return paint_mask_row(ctx, *w, inside, mask, paint);
        });
    }

    // Lines of one pixel are too thin for a screen: the nearest value.
    static rip_status draw_hairlines(rip_context* ctx, band_writer* w, region* clip, std::span<const hairline> lines,
                                     region* bounds) {
        const uint16_t value = band_colour_value(ctx, w);
        if (value == level_unpainted)
            return rip_status::ok;
        region* inside = bw_clipped(ctx, w, clip, bounds);
        if (!inside)
            return rip_status::VMerror;
        const uint64_t solid = nibbles ? 0x1111111111111111 * (value >> 12) : value > 0x7FFF ? ~uint64_t{0} : 0;
        paint_hairlines(ctx, *w, *inside, lines, {solid ^ w->invert[0], ~uint64_t{0}, false});
        return rip_status::ok;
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
        const merge_mode mode = merge_mode_of(ctx->gs);
        const auto draw = [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1, const sample_walk& walk) {
            for (int32_t y = y1 - 1; y >= y0; --y) {
                int32_t column, tile_row;
                tile->locate(x0, y, column, tile_row);
                const uint8_t* thresholds = tile->thresholds.data() + int64_t{tile_row} * tile->width;
                auto* line = reinterpret_cast<word*>(w->row(y));
                for (int32_t x = x0; x < x1;) {
                    const int32_t at = x + w->x_bias, place = at % per_word, n = std::min(per_word - place, x1 - x);
                    uint64_t fresh = 0;
                    for (int32_t i = 0; i < n; ++i) {
                        const mixture mix = mixture_of(samples[walk(x + i)], nibbles);
                        const int lighter = mix.level >= thresholds[column];
                        fresh |= static_cast<uint64_t>(nibbles ? mix.base + lighter : lighter) << i * bits;
                        if (++column == tile->width)
                            column = 0;
                    }
                    const uint64_t mask = (~uint64_t{0} >> (64 - n * bits)) << place * bits;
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

    static bw_paint set_colour(rip_context* ctx, band_writer* w, bw_colour_phase phase, const region*, int32_t,
                               uint64_t* word, uint64_t* second) {
        if (phase != bw_colour_phase::classify)
            return bw_paint::solid;
        solid_paint paint;
        screen_pattern screen;
        const found result = colour(ctx, w, paint, screen);
        if (result != found::paint)
            return result == found::nothing ? bw_paint::nothing : bw_paint::no_memory;
        *word = paint.colour;
        *second = ~uint64_t{0};
        return paint.screen ? bw_paint::tile_screen : bw_paint::solid;
    }

    static constexpr bw_ops ops = {
        .fill_region = fill_region,
        .draw_hairlines = draw_hairlines,
        .fill_glyphs = fill_glyphs,
        .begin_image = nullptr,
        .image_row = image_row,
        .image_row16 = nullptr, // the caller keeps the high bytes
        .imagemask_row = imagemask_row,
        .pre_mark = nullptr,
        .set_colour = set_colour,
        .release = nullptr,
        .close = nullptr,
    };

    static rip_status open(band_writer* w) {
        if (w->bpp != (nibbles ? 4 : 1) || !(w->format & bw_separation))
            return rip_status::configurationerror;
        w->ops = &ops;
        w->model = 2;
        w->log2_bpp = nibbles ? 2 : 0;
        w->halftoned = true;
        w->colorant = "Gray"_n;
        w->comp_index[0] = colorant_gray;
        return rip_status::ok;
    }
};

} // namespace

rip_status bw1_open(rip_context*, band_writer* w) { return screened<false>::open(w); }
rip_status bw4_open(rip_context*, band_writer* w) { return screened<true>::open(w); }

} // namespace rip
