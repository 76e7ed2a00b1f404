// Writers of 8 and 16 bits a pixel: each pixel holds the level of one colorant. Every page for a frame buffer of the
// host passes through the first one.
#include "rip/graphics/gstate.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/levels.h"
#include "rip/raster/marks.h"
#include "rip/raster/merge.h"
#include "rip/raster/solidmarks.h"
#include "rip/raster/spans.h"
#include "rip/raster/writers.h"

#include <type_traits>

namespace rip {
namespace {

template<class Pixel> struct separation {
    static constexpr bool wide = sizeof(Pixel) == 2;

    // Fills a word with copies of the pixel, four of 16 bits or eight of 8 bits. The narrow pixel
    // is the upper byte of the level: 0x8000 becomes 0x8080808080808080 before the inversion.
    template<class Draw> static rip_status with_paint(rip_context* ctx, const band_writer* w, Draw&& draw) {
        const uint16_t level = band_colour_value(ctx, w);
        if (level == level_unpainted)
            return rip_status::ok;
        const uint64_t pixels = wide ? uint64_t{deep_channel(level)} * 0x0001000100010001
                                     : uint64_t{static_cast<uint8_t>(level >> 8)} * 0x0101010101010101;
        return draw(solid_paint{pixels ^ w->invert[0], ~uint64_t{0}, wide});
    }

    // The common part of both image operations. value(i) must return the finished pixel for sample
    // i, widened and inverted, since nothing is converted after it. Merging reads the old pixel;
    // otherwise it is just overwritten.
    template<class Value>
    static rip_status image(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place, int32_t count,
                            Value&& value) {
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
        // Multiplying by 257 repeats the byte, so that 0x12 becomes 0x1212 and 255 becomes 65535.
        // Inverting before that gives the same pixel as inverting after it, as long as all bytes
        // of invert[0] are equal.
        return image(ctx, w, clip, place, count,
                     [=](int32_t i) { return static_cast<Pixel>((samples[i] ^ invert) * (wide ? 257 : 1)); });
    }

    static rip_status image_row16(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place,
                                  const uint16_t* samples, int32_t count) {
        const auto invert = static_cast<uint16_t>(w->invert[0]);
        return image(ctx, w, clip, place, count, [=](int32_t i) { return static_cast<Pixel>(samples[i] ^ invert); });
    }

    static constexpr bw_ops make_ops() {
        bw_ops ops = solid_ops<separation>();
        ops.image_row = image_row;
        // Planes of 8 bits don't get this operation, so the cast in image_row16 never drops bits.
        if (wide)
            ops.image_row16 = image_row16;
        return ops;
    }

    static rip_status open(band_writer* w) {
        static constexpr bw_ops ops = make_ops();
        return bw_open_separation(w, ops, 8 * sizeof(Pixel));
    }
};

} // namespace

// Fills one shape in several planes with a single walk over its spans. Clipping, rows and bias
// come from the first plane alone, so there must be at least one plane and the others must have
// the same layout. Pixels are overwritten, without a look at merging.
rip_status bw8_fill_region_in_all(rip_context* ctx, std::span<band_writer* const> planes, region* shape) {
    const band_writer& first = *planes[0];
    const region* inside = bw_clipped(ctx, &first, shape, shape);
    if (!inside)
        return rip_status::VMerror;
    byte_planes_store store;
    const auto fill = [&] {
        // The store is returned by reference, which saves a copy for each row.
        store_region(first, *inside, [&store](int32_t, uint8_t*) -> const byte_planes_store& { return store; });
        store.count = 0;
    };
    // A plane that the colour leaves unpainted never gets into the store, because with_paint then
    // returns without calling the lambda.
    for (const band_writer* w : planes)
        RETURN_IF_FAILED(separation<uint8_t>::with_paint(ctx, w, [&](const solid_paint& paint) {
            store.planes[store.count++] = {w->buffer - first.buffer, paint.colour};
            // The store holds four planes. With six painted ones, the shape is filled after the
            // fourth, and the last two are left for the call after the loop.
            if (store.count == std::size(store.planes))
                fill();
            return rip_status::ok;
        }));
    if (store.count)
        fill();
    return rip_status::ok;
}

// Writes the same samples to all planes, so they are inverted once, with the value of the first
// plane. The others must share that value as well as the layout. As in the fill above, nothing is
// merged.
rip_status bw8_image_row_to_all(rip_context* ctx, std::span<band_writer* const> planes, region* clip,
                                const image_row_place& place, const uint8_t* samples, int32_t count) {
    const band_writer& first = *planes[0];
    const region* inside = bw_clipped(ctx, &first, clip, clip);
    if (!inside)
        return rip_status::VMerror;
    const auto invert = static_cast<uint8_t>(first.invert[0]);
    paint_image_row<uint8_t>(
        first, *inside, place, count, [=](int32_t i) { return static_cast<uint8_t>(samples[i] ^ invert); }, plain_put{},
        planes.subspan(1));
    return rip_status::ok;
}

rip_status bw8_open(rip_context*, band_writer* w) { return separation<uint8_t>::open(w); }
rip_status bw16_open(rip_context*, band_writer* w) { return separation<uint16_t>::open(w); }

} // namespace rip
