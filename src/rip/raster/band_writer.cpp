// Making band writers: one module for each raster format.
#include "rip/raster/writers.h"

#include "rip/graphics/gstate.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <bit>

namespace rip {

// Chooses the module for a raster format by its key and builds a band writer around it. bw_create
// settles geometry and buffer first, because the module's open function is handed the writer, and
// only afterwards applies what the caller says about a separation, over the defaults that open has
// set. bw_open_separation sets such defaults for a plane of one colorant, and bw_clipped cuts a
// shape down to clip and band. bw_destroy takes a writer apart and also serves a creation that
// fails halfway.
static constexpr uint32_t separation_key(int bits) { return format_depth(bits) | bw_band | bw_separation; }
static constexpr uint32_t composite_key(int bits) { return format_depth(bits) | bw_band | bw_composite; }
static constexpr uint32_t composite_cmyk_key(int bits) { return format_depth(bits) | bw_band | bw_composite_cmyk; }

// The first row that fits is taken.
const bw_depth bw_depth_table[] = {
    // one colorant
    {separation_key(1), bw1_open}, // screened
    {separation_key(4), bw4_open}, // likewise, between 16 levels
    {separation_key(8), bw8_open},
    {separation_key(16), bw16_open},
    // all channels of a colour
    {composite_key(24), bw32_open}, // in the room of 32 bits
    {composite_key(32), bw32_open},
    {composite_cmyk_key(32), bw32_open},
    {composite_key(48), bw64_open}, // in the room of 64 bits
    {composite_key(64), bw64_open},
    {composite_cmyk_key(64), bw64_open},
    // numbers of colours
    {composite_key(16), bw16_index_open},
    {composite_cmyk_key(16), bw16_index_open},
    {},
};

// Refuses a format that isn't a separation of the module's depth, then describes a gray plane;
// bw_create replaces model, colorant and index later. The depth must be a power of two: 4 bits
// give log2_bpp 2.
rip_status bw_open_separation(band_writer* writer, const bw_ops& ops, int bpp) {
    if (writer->bpp != bpp || !(writer->format & bw_separation))
        return rip_status::configurationerror;
    writer->ops = &ops;
    writer->model = model_gray;
    writer->log2_bpp = static_cast<uint8_t>(std::countr_zero(writer->bpp));
    writer->colorant = "Gray"_n;
    writer->comp_index[0] = colorant_gray;
    return rip_status::ok;
}

// The result is borrowed. It may be empty, and it is null when a region can't be made.
region* bw_clipped(rip_context* ctx, const band_writer* writer, region* clip, region* shape) {
    region* inside = region_intersect(ctx, clip, shape, region_result::borrowed);
    if (!inside || inside->empty() ||
        (inside->x0 >= writer->x0 && inside->x1 <= writer->x1 && inside->y0 >= writer->y0 && inside->y1 <= writer->y1))
        return inside;
    // Callers clip to the band; a clip that reaches beyond it must not write beyond the buffer.
    region_scratch* band = region_scratch_begin(ctx, 2, 2, inside);
    if (!band)
        return nullptr;
    // A single strip from y0 to y1 that uses xs[0] and xs[1]. The row at y1 only closes it, and
    // its 2 marks the end of the strip's xs.
    band->rows[0] = {writer->y0, 0};
    band->rows[1] = {writer->y1, 2};
    band->xs[0] = writer->x0;
    band->xs[1] = writer->x1;
    return region_intersect(ctx, inside, region_finish_scratch(ctx, band, 1, region_result::borrowed),
                            region_result::borrowed);
}

rip_status bw_create(rip_context* ctx, const bw_create_args& args, band_writer*& result) {
    const uint32_t key = args.format & bw_key;
    // The search leaves out the empty last row, so a format that nothing fits ends there, where
    // open is null.
    const bw_depth* module = std::find_if(std::begin(bw_depth_table), std::end(bw_depth_table) - 1,
                                          [key](const bw_depth& row) { return row.key == key; });
    if (!module->open || args.x0 > args.x1 || args.y0 > args.y1)
        return rip_status::configurationerror;

    auto* writer = mem_new<band_writer>(ctx);
    if (!writer)
        return rip_status::VMerror;
    // Taken in 64 bits, since the difference of two 32-bit coordinates can overflow 32.
    const int64_t width = int64_t{args.x1} - args.x0, height = int64_t{args.y1} - args.y0;
    writer->format = args.format;
    writer->x0 = args.x0;
    writer->x1 = args.x1;
    writer->y0 = args.y0;
    writer->y1 = args.y1;
    writer->x_bias = -args.x0;
    writer->row_bias = 1 - args.y1;
    writer->bpp = static_cast<uint8_t>(bw_format_bits(args.format));
    // Rounded up to whole bytes, then to whole 64-bit words: 9 pixels of 8 bits take 9 bytes and
    // get a stride of 16.
    const int64_t row_bytes = (bw_stored_bits(writer->bpp) * width + 7) / 8;
    writer->stride = args.stride ? args.stride : (row_bytes + 7) / 8 * 8;
    writer->size = args.size ? args.size : writer->stride * height;
    writer->buffer = args.buffer;
    rip_status status = rip_status::ok;
    if (args.format & bw_alloc) {
        // An empty band has size 0 but still gets 8 bytes.
        writer->buffer =
            static_cast<uint8_t*>(mem_alloc_aligned(ctx, 64, static_cast<size_t>(std::max<int64_t>(writer->size, 8))));
        writer->owns_buffer = true;
        if (!writer->buffer)
            status = rip_status::VMerror;
    }
    if (status == rip_status::ok)
        status = module->open(ctx, writer);
    // The caller's result is set only on success, so after a failure it keeps its old value.
    if (status != rip_status::ok) {
        bw_destroy(ctx, writer);
        return status;
    }

    // Deep pixels: the devices in front deliver 16 bits.
    if (writer->bpp == 16 || writer->bpp == 48 || writer->bpp == 64)
        for (dev_node* node = ctx->gs->device_chain; node; node = node->next)
            node->dev.state |= dev_converts_colour;

    if (args.format & bw_separation) {
        writer->model = args.format & bw_model;
        if (args.colorant)
            writer->colorant = args.colorant;
        // Index 8 becomes -1, which means that the colorant is found by its name.
        const uint32_t index = (args.format & bw_colorant_index) >> 19;
        writer->comp_index[0] = static_cast<int8_t>(index == 8 ? -1 : static_cast<int>(index));
    }
    result = writer;
    return rip_status::ok;
}

void bw_destroy(rip_context* ctx, band_writer* writer) {
    if (!writer)
        return;
    // close is handed the writer, so it runs while buffer and writer still exist.
    if (writer->ops && writer->ops->close)
        writer->ops->close(ctx, writer);
    if (writer->owns_buffer)
        mem_free(ctx, writer->buffer);
    ps_unref(ctx, writer->shared_table);
    mem_delete(ctx, writer);
}

} // namespace rip
