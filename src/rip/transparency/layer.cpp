/*
 * Makes the tiles of a layer and moves them between their states: none yet, even, or ordinary with
 * a part of their own. The entry of a place records the state, and a mere lookup can change it,
 * since it spreads an even tile. Layers form a chain through `start`: a row that is to see its
 * backdrop first has this done in the layers beneath, and reading the backdrop may make tiles
 * there.
 */
#include "rip/transparency/layer.h"

#include <utility>

namespace rip {

// With 100 needed, sizes of 50, 300 and 120 give the 120; with 400 needed they give the 300, which
// `need` then replaces. If nothing is spare, a new buffer is made.
level_buffer take_best_buffer(std::vector<level_buffer>& spare, size_t needed) {
    const auto best = std::min_element(spare.begin(), spare.end(), [needed](const auto& a, const auto& b) {
        return a.size >= needed && b.size >= needed ? a.size < b.size : a.size > b.size;
    });
    level_buffer taken;
    if (best != spare.end()) {
        taken = std::move(*best);
        spare.erase(best);
    }
    taken.need(needed);
    return taken;
}

void level_buffer::need(size_t count) {
    if (count <= size)
        return;
    // The old block goes first, so that the two are never held at once, and a failed allocation
    // leaves an empty buffer whose size is right.
    values.reset();
    size = 0;
    values = std::make_unique_for_overwrite<uint16_t[]>(count);
    size = count;
}

tiled_layer::tiled_layer(const pixel_box& area, int colour_count, tiled_layer* beneath, bool with_shape,
                         std::vector<level_buffer>& spare)
    : box(area), start(beneath), has_shape(with_shape), colours(colour_count),
      column_count(box.x0 < box.x1 ? static_cast<size_t>(column_of(box.x1 - 1) - column_of(box.x0) + 1) : 0),
      tile_size(static_cast<size_t>(colours + 1 + has_shape + (start != nullptr)) * blend_run),
      seeing_rows(start ? static_cast<size_t>(box.y1 - box.y0) : 0),
      entries(column_count * static_cast<size_t>(box.y1 - box.y0)) {
    // A place is a guest at most once, for after `spread` it keeps a part of its own. So one part
    // and one shared pixel for each place are enough: 16 places need 16 + 1 parts.
    const size_t shared_parts = (entries.size() + blend_run - 1) / blend_run;
    memory = take_best_buffer(spare, (entries.size() + shared_parts) * tile_size);
}

layer_pixels tiled_layer::add_tile(int32_t x, int32_t y, bool initialise) {
    made.push_back(tile_at(x, y));
    const uint32_t entry = entries[place_of(x, y)] = ++parts;
    if (initialise) {
        const int32_t left = column_of(x) * blend_run;
        const layer_pixels whole = pixels_at(entry, left);
        uint16_t* rest = whole.colour(0);
        if (const layer_pixels beneath = backdrop(x, y)) {
            const int32_t into_tile = x - left;
            // Both layers cut their tiles alike, so going back by `into_tile` reaches the first
            // pixel of the tile beneath. Colours and alpha are copied in one go; shape and group
            // alpha stay 0, as the group itself has painted nothing yet.
            rest = std::copy(beneath.colour(0) - into_tile, beneath.extra(0) - into_tile, rest);
        }
        // Colours don't count under an alpha of 0, but the formulas read them all the same.
        std::fill(rest, whole.colour(0) + tile_size, uint16_t{0});
    }
    return pixels_at(entry, x);
}

void tiled_layer::spread(uint32_t& entry, int32_t x, int32_t y) {
    const layer_pixels all = even_pixel(entry);
    // A guest's pixel lies among those of other tiles, so it needs a new part. Any other even tile
    // still has its own: pixel 517 lies in part 517 / 256 + 1 = 3.
    entry = entry & is_guest ? ++parts : (entry & ~is_even) / blend_run + 1;
    const tile to = tile_at(x, y);
    const layer_pixels first = pixels_at(entry, to.x);
    for (int plane = 0; plane < static_cast<int>(tile_size / blend_run); ++plane)
        std::fill_n(first.colour(plane), to.count, uint16_t{*all.colour(plane)});
}

layer_pixels tiled_layer::make_even(int32_t x, int32_t y, int32_t count, bool hides) {
    const tile whole = tile_at(x, y);
    if (x != whole.x || count != whole.count)
        return {};
    uint32_t& entry = entries[place_of(x, y)];
    if (!entry) {
        // The pixels of the backdrop may differ, so one can't stand for them unless the run hides
        // them all.
        if (!hides && sees_backdrop(y))
            return {};
        made.push_back(whole);
        // With 2 parts in use, the next shared one begins at pixel 512 and is full when
        // `next_guest` gets to 768.
        if (next_guest % blend_run == 0)
            next_guest = parts++ * blend_run;
        entry = next_guest++ | is_even | is_guest;
        const layer_pixels all = even_pixel(entry);
        for (int plane = 0; plane < static_cast<int>(tile_size / blend_run); ++plane)
            *all.colour(plane) = 0;
    } else if (hides && !(entry & is_even)) {
        entry = ((entry - 1) * blend_run + static_cast<uint32_t>(x & (blend_run - 1))) | is_even;
    }
    return entry & is_even ? even_pixel(entry) : layer_pixels{};
}

layer_pixels tiled_layer::make_opaque(int32_t x, int32_t y, int32_t count) {
    layer_pixels at = find(x, y);
    if (!at)
        at = add_tile(x, y, count < blend_run);
    set_opaque(at, y, count);
    return at;
}

void tiled_layer::set_opaque(layer_pixels at, int32_t y, int32_t count) const {
    for (uint16_t* plane : {at.alpha(), group_alpha(at, y), shape(at)})
        if (plane)
            std::fill_n(plane, count, blend_one);
}

layer_pixels tiled_layer::backdrop(int32_t x, int32_t y) {
    if (!sees_backdrop(y))
        return {};
    // The group around it may show its own backdrop where it has no marks.
    return start->backdrop(x, y) ? start->make(x, y) : start->find(x, y);
}

void tiled_layer::see_backdrop(int32_t y) {
    if (!start || sees_backdrop(y))
        return;
    // This comes first because `group_alpha` and `backdrop` ask for it. It also keeps a second
    // call from adding the backdrop twice.
    seeing_rows[static_cast<size_t>(y - box.y0)] = 1;
    start->see_backdrop(y);
    for (size_t column = 0; column < column_count; ++column) {
        if (!entries[static_cast<size_t>(y - box.y0) * column_count + column])
            continue;
        const int32_t place = (column_of(box.x0) + static_cast<int32_t>(column)) * blend_run;
        const auto [x, row, count] = tile_at(std::max(place, box.x0), y);
        const layer_pixels at = find(x, y), beneath = backdrop(x, y);
        uint16_t *const alpha = at.alpha(), *const own = group_alpha(at, y);
        std::copy_n(alpha, count, own);
        if (!beneath)
            continue;
        for (int c = 0; c < colours; ++c)
            blend_add_backdrop(at.colour(c), own, beneath.colour(c), beneath.alpha(), count);
        // Two alphas of one half give 0.5 + 0.5 - 0.25 = 0.75.
        for (int32_t i = 0; i < count; ++i)
            alpha[i] = static_cast<uint16_t>(own[i] + beneath.alpha()[i] - blend_times(own[i], beneath.alpha()[i]));
    }
}

} // namespace rip
