// The operations that paint in the current colour. Raster formats differ only in how that colour becomes pixels.
#pragma once

#include "rip/raster/marks.h"
#include "rip/raster/writers.h"

namespace rip {

// Format::with_paint(ctx, writer, draw) calls draw(const solid_paint&) with the current colour and returns its status.
// It returns ok without a call when the colour leaves the plane alone.
template<class Format> struct solid_marks {
    static rip_status fill_region(rip_context* ctx, band_writer* w, region* clip, region* shape) {
        return mark(ctx, w, clip, shape, [&](region* inside, const solid_paint& paint) {
            paint_region(ctx, *w, *inside, paint);
            return rip_status::ok;
        });
    }

    static rip_status draw_hairlines(rip_context* ctx, band_writer* w, region* clip, std::span<const hairline> lines,
                                     region* bounds) {
        return mark(ctx, w, clip, bounds, [&](region* inside, const solid_paint& paint) {
            paint_hairlines(ctx, *w, *inside, lines, paint);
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

private:
    template<class Draw>
    static rip_status mark(rip_context* ctx, band_writer* w, region* clip, region* shape, Draw&& draw) {
        region* inside = bw_clipped(ctx, w, clip, shape);
        if (!inside)
            return rip_status::VMerror;
        if (inside->empty())
            return rip_status::ok;
        return Format::with_paint(ctx, w, [&](const solid_paint& paint) { return draw(inside, paint); });
    }
};

// The operations of such a format, to which it adds those for sampled images.
template<class Format> constexpr bw_ops solid_ops() {
    bw_ops ops{};
    ops.fill_region = solid_marks<Format>::fill_region;
    ops.draw_hairlines = solid_marks<Format>::draw_hairlines;
    ops.fill_glyphs = solid_marks<Format>::fill_glyphs;
    ops.imagemask_row = solid_marks<Format>::imagemask_row;
    return ops;
}

} // namespace rip
