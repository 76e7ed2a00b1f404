// Writers whose pixels hold all channels of a colour side by side: three additive or four subtractive ones, of 8 or 16
// bits. Three channels take the room of four.
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/levels.h"
#include "rip/raster/marks.h"
#include "rip/raster/merge.h"
#include "rip/raster/solidmarks.h"
#include "rip/raster/writers.h"

#include <type_traits>

namespace rip {
namespace {

// Paints colours and image samples into pixels of four equal lanes, where the fourth is padding
// for additive colour. open checks the plate order, records which lane holds which colorant and
// installs the ops, so it must succeed first. Solid marks then go through with_paint, and image
// rows through image_row or image_row16, which hand image a function yielding finished pixels.
// Values are xored with w->invert before they are stored, and with_paint and begin_image both set
// the graphics state's merge_lanes.
template<class Channel> struct composite {
    static constexpr bool wide = sizeof(Channel) == 2;
    using pixel = std::conditional_t<wide, uint64_t, uint32_t>;

    // A 32-bit pixel fills both halves of the 64-bit word, so 0x11223344 becomes
    // 0x1122334411223344. A 64-bit pixel already fills it.
    static uint64_t repeated(uint64_t word) { return wide ? word : word << 32 | (word & 0xFFFFFFFF); }

    template<class Draw> static rip_status with_paint(rip_context* ctx, const band_writer* w, Draw&& draw) {
        pixel_paint p;
        if (!pixel_word<Channel>(ctx, w, p))
            return rip_status::ok;
        if constexpr (wide) {
            uint64_t scaled = 0;
            // deep_channel takes one 16-bit value, so the lanes are converted singly, and before
            // the inversion below.
            for (int shift = 0; shift < 64; shift += 16)
                scaled |= uint64_t{deep_channel(static_cast<uint16_t>(p.pixel >> shift))} << shift;
            p.pixel = scaled;
        }
        ctx->gs->merge_lanes = repeated(p.merged);
        return draw(solid_paint{repeated(p.pixel) ^ w->invert[0], repeated(p.painted), wide});
    }

    // The channels that the image's colorants leave untouched are combined, or all of them when that isn't known.
    static rip_status begin_image(rip_context* ctx, band_writer* w, image_record* image, region*) {
        // Cleared before the early return, so that lanes set for an earlier paint or image don't
        // apply to this one.
        ctx->gs->merge_lanes = 0;
        if (!(w->format & bw_composite_cmyk) || image->kind == image_kind::stencil || !image->colour)
            return rip_status::ok;
        uint64_t lanes = 0;
        // Flags follow the colorants, lanes the plate order; chan_pos translates. With 8 bits, the
        // flag for i = 1 and chan_pos[1] = 2 give 0xFF << 16.
        for (int i = 0; i < 4; ++i)
            if (image->colour->flags & colour_cyan_untouched << i)
                lanes |= uint64_t{static_cast<Channel>(~0)} << w->chan_pos[i] * 8 * static_cast<int>(sizeof(Channel));
        ctx->gs->merge_lanes = repeated(lanes);
        return rip_status::ok;
    }

    // The row's pixels, packed by the caller; w->image_lanes tells which of their channels count.
    template<class Value>
    static rip_status image(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place, int32_t count,
                            Value&& value) {
        region* inside = bw_clipped(ctx, w, clip, clip);
        if (!inside)
            return rip_status::VMerror;
        // image_lanes has one byte per channel at either depth, and a byte that isn't zero selects
        // the whole lane. With 16 bits, 0x00FF00FF becomes 0x0000FFFF0000FFFF.
        pixel lanes = 0;
        for (int i = 0; i < 4; ++i)
            if (w->image_lanes >> 8 * i & 0xFF)
                lanes |= pixel{static_cast<Channel>(~0)} << i * 8 * static_cast<int>(sizeof(Channel));
        // Merging and partial lanes read the old pixel, so each device row is computed by itself.
        // With all lanes selected, plain_put lets paint_image_row copy the first finished row to
        // the others.
        if (merging(ctx->gs))
            paint_image_row<pixel>(*w, *inside, place, count, value,
                                   [lanes, mode = merge_mode_of(ctx->gs)](auto* at, pixel v) {
                                       *at = static_cast<pixel>(merge_word<Channel>(mode, v, *at, lanes));
                                   });
        else if (static_cast<pixel>(~lanes) == 0)
            paint_image_row<pixel>(*w, *inside, place, count, value, plain_put{});
        else
            paint_image_row<pixel>(*w, *inside, place, count, value,
                                   [lanes](auto* at, pixel v) { *at = (v & lanes) | (*at & ~lanes); });
        return rip_status::ok;
    }

    static rip_status image_row(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place,
                                const uint8_t* samples, int32_t count) {
        // The low half is enough even for wide pixels, as bytes are inverted before they are
        // widened: 0x12 becomes 0xED and then 0xEDED, the complement of 0x1212.
        const auto invert = static_cast<uint32_t>(w->invert[0]);
        return image(ctx, w, clip, place, count, [=](int32_t i) {
            uint32_t p;
            std::memcpy(&p, samples + 4 * static_cast<size_t>(i), 4);
            p ^= invert;
            if constexpr (!wide)
                return p;
            // Moves each byte into a 16-bit lane of its own: 0x44332211 becomes
            // 0x0044003300220011. Multiplying by 257 doubles each byte, to 0x4444333322221111; 255
            // gives 65535, so no lane carries into the next.
            uint64_t spread = (p | uint64_t{p} << 16) & 0x0000FFFF0000FFFF;
            spread = (spread | spread << 8) & 0x00FF00FF00FF00FF;
            return static_cast<pixel>(spread * 257);
        });
    }

    static rip_status image_row16(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place,
                                  const uint16_t* samples, int32_t count) {
        return image(ctx, w, clip, place, count, [=, invert = w->invert[0]](int32_t i) {
            uint64_t p;
            // The pointer counts 16-bit samples, so 4 * i advances by the 8 bytes of a pixel;
            // memcpy asks for no alignment.
            std::memcpy(&p, samples + 4 * static_cast<size_t>(i), 8);
            return static_cast<pixel>(p ^ invert);
        });
    }

    static constexpr bw_ops make_ops() {
        bw_ops ops = solid_ops<composite>();
        ops.begin_image = begin_image;
        ops.image_row = image_row;
        // Wide writers take both sample depths: image_row widens 8-bit samples, image_row16 uses
        // 16-bit ones as they come.
        if (wide)
            ops.image_row16 = image_row16;
        return ops;
    }

    static rip_status open(rip_context* ctx, band_writer* w) {
        const bool subtractive = w->format & bw_composite_cmyk;
        const int channels = subtractive ? 4 : 3;
        const page_params* page = ctx->gs->page_device;
        if (!page || page->plate_order.size() < static_cast<size_t>(channels))
            return rip_status::configurationerror;
        // Channel i holds the plate_order's i-th colorant: each of the family once.
        const int first = subtractive ? colorant_cyan : colorant_red;
        // As many colorants as channels, all in range and none twice, must be a complete set. The
        // range is tested first, since k indexes seen.
        bool seen[4] = {};
        for (int i = 0; i < channels; ++i) {
            const int k = colorant_process_index(page->plate_order[static_cast<size_t>(i)]) - first;
            if (k < 0 || k >= channels || std::exchange(seen[k], true))
                return rip_status::configurationerror;
            // The two tables are inverses: if colorant k = 2 comes first, comp_index[0] is first +
            // 2 and chan_pos[2] is 0.
            w->comp_index[i] = static_cast<int8_t>(k + first);
            w->chan_pos[k] = static_cast<uint8_t>(i);
        }
        if (!subtractive) {
            w->comp_index[3] = 0;
            w->chan_pos[3] = 3;
        }
        // Static, because the writer keeps a pointer to it after open returns.
        static constexpr bw_ops ops = make_ops();
        w->ops = &ops;
        w->model = w->format & bw_model;
        w->log2_bpp = wide ? 6 : 5;
        w->colorant = "All"_n;
        w->image_lanes = ~uint64_t{0};
        return rip_status::ok;
    }
};

} // namespace

rip_status bw32_open(rip_context* ctx, band_writer* w) { return composite<uint8_t>::open(ctx, w); }
rip_status bw64_open(rip_context* ctx, band_writer* w) { return composite<uint16_t>::open(ctx, w); }

} // namespace rip
