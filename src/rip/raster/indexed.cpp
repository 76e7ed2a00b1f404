// Writers of colour numbers.
#include "rip/raster/indexed.h"

#include "rip/graphics/gstate.h"
#include "rip/kernel/memory.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/levels.h"
#include "rip/raster/marks.h"
#include "rip/raster/solidmarks.h"
#include "rip/raster/writers.h"

#include <vector>

namespace rip {

// Gives each distinct colour a number and paints those numbers as 16-bit pixels. Solid paints and
// image samples both reach this lookup through the writer's index_of, which first applies the
// inversion; a negative result means that nothing is painted. bw16_index_open creates the table
// and the row buffer and installs the ops, so it comes before any painting.
int32_t colour_index_table::index_of(uint32_t colour) {
    // The low bits of each component that can differ
    const uint32_t kept = colour >> shift & 0x0F0F0F0F;
    // Packs the four kept nibbles into 16 bits: 0x04030201 leads to bucket 0x4321.
    const uint32_t bucket = (kept | kept >> 4) & 0x00FF00FF;
    // Drops the low bits of each component, so that near colours share a number: with a shift of
    // 4, 0x12345678 becomes 0x10305070.
    if (shift)
        colour &= 0x01010101U * static_cast<uint8_t>(0xFF << shift);
    // Links hold a number plus one, so that zero ends a chain. After the search, link points at
    // that zero, where a new entry is attached.
    int32_t* link = &first[(bucket | bucket >> 8) & 0xFFFF];
    while (*link) {
        if (colours[*link - 1] == colour)
            return *link - 1;
        link = &next[*link - 1];
    }
    // Tested only after the search, so colours already known keep their numbers in a full table.
    if (count == size)
        return when_full;
    colours[count] = colour;
    *link = ++count;
    return count - 1;
}

namespace {

struct index_row {
    std::vector<uint16_t> indices; // of the image row last converted
};

colour_index_table* table_of(const band_writer* w) { return static_cast<colour_index_table*>(w->shared_table); }

int32_t index_of(const band_writer* w, uint32_t colour) {
    colour ^= static_cast<uint32_t>(w->invert[0]);
    // Without a fourth component, the top byte is cleared, lest padding give one colour several
    // numbers.
    return table_of(w)->index_of(w->format & bw_composite_cmyk ? colour : colour & 0xFFFFFF);
}

// Numbers can't be mixed: overprinting replaces them.
class no_merging {
public:
    explicit no_merging(gstate* gs) : state(gs), before(gs->paint_flags) { gs->paint_flags &= ~paint_merge; }
    ~no_merging() { state->paint_flags = before; }
    no_merging(const no_merging&) = delete;
    no_merging& operator=(const no_merging&) = delete;

private:
    gstate* state;
    uint32_t before;
};

struct colour_numbers {
    template<class Draw> static rip_status with_paint(rip_context* ctx, const band_writer* w, Draw&& draw) {
        pixel_paint p;
        if (!pixel_word<uint8_t>(ctx, w, p))
            return rip_status::ok;
        const int32_t index = index_of(w, static_cast<uint32_t>(p.pixel));
        if (index < 0)
            return rip_status::ok;
        // Lives until draw has returned; its destructor then restores the flags.
        const no_merging plain(ctx->gs);
        // The number fills all four 16-bit lanes: 3 becomes 0x0003000300030003.
        return draw(solid_paint{static_cast<uint64_t>(index) * 0x0001000100010001, ~uint64_t{0}, true});
    }
};

// Converts the whole row before painting, so a colour without a number leaves the entire row
// unpainted.
rip_status image_row(rip_context* ctx, band_writer* w, region* clip, const image_row_place& place,
                     const uint8_t* samples, int32_t count) {
    region* inside = bw_clipped(ctx, w, clip, clip);
    if (!inside)
        return rip_status::VMerror;
    std::vector<uint16_t>& indices = static_cast<index_row*>(w->priv)->indices;
    indices.resize(static_cast<size_t>(std::max(count, 0)));
    uint32_t last = 0;
    // Forces a lookup for the first sample, which may well equal the initial last of 0.
    int32_t index = -1;
    for (int32_t i = 0; i < count; ++i) {
        uint32_t colour;
        std::memcpy(&colour, samples + 4 * static_cast<size_t>(i), 4);
        if (index < 0 || colour != last) { // neighbours are often equal
            index = index_of(w, colour);
            if (index < 0)
                return rip_status::ok;
            // Kept as it was sampled, before index_of inverts it, to compare with the next raw
            // sample.
            last = colour;
        }
        indices[static_cast<size_t>(i)] = static_cast<uint16_t>(index);
    }
    paint_image_row<uint16_t>(
        *w, *inside, place, count, [&](int32_t i) { return indices[static_cast<size_t>(i)]; }, plain_put{});
    return rip_status::ok;
}

// Empties the indices but keeps the index_row, so image_row can fill it again; close deletes it.
void release(rip_context*, band_writer* w) { static_cast<index_row*>(w->priv)->indices = {}; }
void close(rip_context*, band_writer* w) { delete static_cast<index_row*>(w->priv); }

constexpr bw_ops index_ops = [] {
    bw_ops ops = solid_ops<colour_numbers>();
    ops.image_row = image_row;
    ops.release = release;
    ops.close = close;
    return ops;
}();

} // namespace

rip_status bw16_index_open(rip_context* ctx, band_writer* w) {
    if (w->bpp != 16 || w->format & 1)
        return rip_status::configurationerror;
    auto* table = static_cast<colour_index_table*>(mem_calloc(ctx, sizeof(colour_index_table)));
    if (!table)
        return rip_status::VMerror;
    table->refs = 1;
    table->type = type_slot_table;
    w->shared_table = table;
    w->priv = new index_row;
    const bool subtractive = w->format & bw_composite_cmyk;
    for (int i = 0; i < 4; ++i) {
        // Additive colour has three components, so the unused fourth entry wraps round to 0.
        w->comp_index[i] = static_cast<int8_t>(subtractive ? colorant_cyan + i : i % 3);
        w->chan_pos[i] = static_cast<uint8_t>(i);
    }
    w->ops = &index_ops;
    w->colorant = "All"_n;
    w->model = subtractive ? 4 : 1;
    w->log2_bpp = 4;
    return rip_status::ok;
}

} // namespace rip
