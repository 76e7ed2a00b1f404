// Writers of 8 and 16 bits a pixel: each pixel holds the level of one colorant. Every page for a frame buffer of the
// host passes through the first one.
#include "rip/graphics/gstate.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/levels.h"
#include "rip/raster/marks.h"
#include "rip/raster/merge.h"
#include "rip/raster/writers.h"

#include <type_traits>

namespace rip {
namespace {

template<class Pixel> struct separation {
    static constexpr bool wide = sizeof(Pixel) == 2;

    // False: the current colour doesn't paint this plane.
    static bool colour_word(rip_context* ctx, const band_writer* w, uint64_t& colour) {
        const uint16_t level = band_colour_value(ctx, w);
        if (level == level_unpainted)
            return false;
        if constexpr (wide)
            colour =
                uint64_t{static_cast<uint16_t>(static_cast<float>(level) / 65534.0F * 65535.0F)} * 0x0001000100010001;
        else
            colour = uint64_t{static_cast<uint8_t>(level >> 8)} * 0x0101010101010101;
        colour ^= w->invert[0];
        return true;
    }

    // Deep planes replace where a CMYK colour with black overprints in mode 1: its zeros are left out already.
    static void settle_merging(gstate* gs) {
        if constexpr (wide) {
            const colour_record& c = gs->colour;
            const uint32_t space = c.flags & cspace_ncomps;
            if (merging(gs) && gs->overprint_mode() && space == cspace_cmyk &&
                !(c.flags & (cspace_separation | cspace_devicen | colour_linear_tint)) && c.values[3] != 0)
                gs->paint_flags &= ~paint_merge;
        }
    }

    // Clip and colour of a mark; null in `inside`: nothing to paint.
    static rip_status begin(rip_context* ctx, band_writer* w, region* clip, region* shape, region*& inside,
                            solid_paint& paint) {
        settle_merging(ctx->gs);
        inside = nullptr;
        paint = {0, ~uint64_t{0}, wide};
        if (!colour_word(ctx, w, paint.colour))
            return rip_status::ok;
        region* cut = bw_clipped(ctx, w, clip, shape);
        if (!cut)
            return rip_status::VMerror;
        if (!cut->empty())
            inside = cut;
        return rip_status::ok;
    }

    static rip_status fill_region(rip_context* ctx, band_writer* w, region* clip, region* shape) {
        region* inside;
        solid_paint paint;
        const rip_status status = begin(ctx, w, clip, shape, inside, paint);
        if (inside)
            paint_region(ctx, *w, *inside, paint);
        return status;
    }

    static rip_status draw_hairlines(rip_context* ctx, band_writer* w, region* clip, std::span<const hairline> lines,
                                     region* bounds) {
        region* inside;
        solid_paint paint;
        const rip_status status = begin(ctx, w, clip, bounds, inside, paint);
        if (inside)
            paint_hairlines(ctx, *w, *inside, lines, paint);
        return status;
    }

    static rip_status fill_glyphs(rip_context* ctx, band_writer* w, region* clip, glyph_run run, region* bounds) {
        region* inside;
        solid_paint paint;
        const rip_status status = begin(ctx, w, clip, bounds, inside, paint);
        return inside ? paint_glyphs(ctx, *w, *inside, run, paint) : status;
    }

    static rip_status imagemask_row(rip_context* ctx, band_writer* w, region* clip, const mask_row& mask) {
        region* inside;
        solid_paint paint;
        const rip_status status = begin(ctx, w, clip, clip, inside, paint);
        return inside ? paint_mask_row(ctx, *w, inside, mask, paint) : status;
    }

    template<class Value>
    static rip_status image(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place, int32_t count,
                            Value&& value) {
        settle_merging(ctx->gs);
        region* inside = bw_clipped(ctx, w, clip, clip);
        if (!inside)
            return rip_status::VMerror;
        if (merging(ctx->gs)) {
            const merge_rule rule = merge_mode_of(ctx->gs).rule;
            paint_image_row<Pixel>(*w, *inside, place, count, value,
                                   [rule](auto* at, Pixel v) { *at = merge_channel<Pixel>(rule, v, *at); });
        } else {
            paint_image_row<Pixel>(*w, *inside, place, count, value, plain_put{});
        }
        return rip_status::ok;
    }

    static rip_status image_row(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place,
                                const uint8_t* samples, int32_t count) {
        const auto invert = static_cast<uint8_t>(w->invert[0]);
        return image(ctx, w, clip, place, count,
                     [=](int32_t i) { return static_cast<Pixel>((samples[i] ^ invert) * (wide ? 257 : 1)); });
    }

    static rip_status image_row16(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place,
                                  const uint16_t* samples, int32_t count) {
        const auto invert = static_cast<uint16_t>(w->invert[0]);
        return image(ctx, w, clip, place, count, [=](int32_t i) { return static_cast<Pixel>(samples[i] ^ invert); });
    }

    static bw_paint set_colour(rip_context* ctx, band_writer* w, bw_colour_phase phase, const region*, int32_t,
                               uint64_t* word, uint64_t* second) {
        if (phase != bw_colour_phase::classify)
            return bw_paint::solid;
        *second = ~uint64_t{0};
        return colour_word(ctx, w, *word) ? bw_paint::solid : bw_paint::nothing;
    }

    static constexpr bw_ops ops = {
        .fill_region = fill_region,
        .draw_hairlines = draw_hairlines,
        .fill_glyphs = fill_glyphs,
        .begin_image = nullptr,
        .image_row = image_row,
        .image_row16 = wide ? image_row16 : nullptr, // the caller keeps the high bytes
        .imagemask_row = imagemask_row,
        .pre_mark = nullptr,
        .set_colour = set_colour,
        .release = nullptr,
        .close = nullptr,
    };

    static rip_status open(band_writer* w) {
        if (w->bpp != 8 * sizeof(Pixel) || !(w->format & bw_separation))
            return rip_status::configurationerror;
        w->ops = &ops;
        w->model = 2;
        w->log2_bpp = wide ? 4 : 3;
        w->colorant = "Gray"_n;
        w->comp_index[0] = colorant_gray;
        return rip_status::ok;
    }
};

} // namespace

rip_status bw8_open(rip_context*, band_writer* w) { return separation<uint8_t>::open(w); }
rip_status bw16_open(rip_context*, band_writer* w) { return separation<uint16_t>::open(w); }

} // namespace rip
