/*
 * Replays a recorded image from a display list to a device row by row, and decides beforehand
 * whether the images in a pattern's cell can be played as one large image. The constructor copies
 * the record and, for a pattern, turns the copies in all cells into one image with more columns
 * and rows, or into one with a sample for each pixel where dots are finer than pixels or cells are
 * slanted. run() then begins the image, sends its rows and ends it, keeping its stage so that a
 * call after an interruption goes on where the last one stopped. Rows of samples and of the mask
 * advance separately, since their counts may differ, and come from the store, from turned tiles or
 * from the dots. The outline is made or read before rows are chosen, because the choice rests on
 * its box.
 */
#include "rip/displaylist/imageplayer.h"

#include "rip/displaylist/imagerecording.h"
#include "rip/graphics/bitrows.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace rip {
namespace {

constexpr int64_t most_dots = 1 << 20; // in a cell whose dots are averaged

// True if the edges of an image are the steps between cells that are turned by any angle, and the cell shows all of it.
// `cell` is the box around the cell.
bool fills_slanted_cell(const rip_matrix& m, float width, float height, const device_box& cell, const dl_tiles& tiles) {
    constexpr float tolerance = 1.0F / 64;
    // Copies that go the opposite way cover the same cells, so an edge may match a step or its
    // negative. An edge of (-8, 0) matches a step of (8, 0), because the sum of the two has no
    // length.
    const auto is_step = [](float x, float y, float step_x, float step_y) {
        return std::min(std::hypot(x - step_x, y - step_y), std::hypot(x + step_x, y + step_y)) < tolerance;
    };
    const float ax = m.a * width, ay = m.b * width, bx = m.c * height, by = m.d * height;
    // The lowest corner is the start plus whichever edges are negative, and it must meet the low
    // side of the box. The highest corner may lie short of the high side but not beyond it. A
    // start of 5 with edges of 4 and -3 spans 2 to 9.
    const auto fills = [](float start, float a, float b, float low, float high) {
        return std::fabs(start + std::min(a, 0.0F) + std::min(b, 0.0F) - low) < tolerance &&
               start + std::max(a, 0.0F) + std::max(b, 0.0F) - high < tolerance;
    };
    return ((is_step(ax, ay, tiles.a, tiles.b) && is_step(bx, by, tiles.c, tiles.d)) ||
            (is_step(ax, ay, tiles.c, tiles.d) && is_step(bx, by, tiles.a, tiles.b))) &&
           fills(m.tx, ax, bx, cell.x0, cell.x1) && fills(m.ty, ay, by, cell.y0, cell.y1);
}

// True if the image is exactly as large as the cell, which shows all of it, and all its copies together aren't too
// large for an image.
bool fills_cells(const dl_image& record, const device_box& cell, const dl_tiles& tiles) {
    constexpr double most_samples = 1 << 28, longest_row = 1 << 20; // in all copies
    const image_record& image = record.image;
    const bool stencil = image.kind == image_kind::stencil;
    if (image.interpolate || image.mask_interpolate)
        return false;
    // repeat() derives one scale from a single width and height, so the mask must have as many
    // columns and rows as the samples. In a tiled record turn() swaps the samples' sides and
    // leaves the mask's as they are, so the two would no longer match.
    if (image.kind == image_kind::masked &&
        (record.tiled || image.mask_width0 != image.width0 || image.mask_height != image.height))
        return false;
    const rip_matrix& m = image.matrix;
    const int32_t width = stencil ? image.mask_width0 : image.width0;
    const int32_t height = stencil ? image.mask_height : image.height;
    if (!tiles.is_upright())
        return fills_slanted_cell(m, static_cast<float>(width), static_cast<float>(height), cell, tiles);
    if (!((m.b == 0 && m.c == 0) || (m.a == 0 && m.d == 0)))
        return false;
    // Both ends of a range belong to it: -2 to 5 makes 8 cells. Doubles keep the differences and
    // the products below from overflowing 32 bits.
    const double cells_by_i = double(tiles.i1) - tiles.i0 + 1, cells_by_j = double(tiles.j1) - tiles.j0 + 1;
    const double columns = width * cells_by_i, rows = height * cells_by_j;
    // Compares one axis of the image with the same axis of the cell. Sixteen samples at a scale of
    // 0.5 are 8 pixels long and need a step of 8. If the cell begins at 3, the image starts at 3,
    // or at 11 where the scale is negative and it runs backwards.
    const auto fills = [](float scale, int32_t samples, float start, float step, float low, float high) {
        constexpr float tolerance = 1.0F / 256;
        const float length = std::fabs(scale) * static_cast<float>(samples);
        if (length <= 1 && std::fabs(step) <= 1) // An image that is smaller than a pixel has been widened to one.
            return true;
        // The image may end behind the cell, if no pixel has its centre there in any copy.
        const float end = low + length;
        // With a whole step, all copies lie alike on the pixel grid, so one look at the centres
        // speaks for all of them. An image that ends at 8.0 passes in a cell that ends at 7.6,
        // since the centre at 7.5 is still inside, but not in one that ends at 7.4.
        const bool sees_end =
            end - high < tolerance || (step == std::round(step) && std::ceil(high - 0.5F) == std::ceil(end - 0.5F));
        return std::fabs(length - std::fabs(step)) < tolerance &&
               std::fabs((scale > 0 ? start : start - length) - low) < tolerance && sees_end;
    };
    // In an upright grid one of the two terms is zero, so the sum picks the step that counts.
    const float across = tiles.a + tiles.c, up = tiles.b + tiles.d; // the cell's width and height
    const bool by_rows = m.a != 0;
    // Dots that are finer than the pixels are averaged, and their copies never become a large image.
    const bool is_averaged = (dot_axis{.per_pixel = (by_rows ? width : height) / across}.is_fine() ||
                              dot_axis{.per_pixel = (by_rows ? height : width) / up}.is_fine()) &&
                             int64_t{width} * height <= most_dots;
    // Averaged dots are stored once, but repeat() still multiplies their sides as 32-bit numbers,
    // so the largest product has to fit. Other images are limited by what is really sent: 64 by 64
    // samples in 100 by 100 cells make 6400 by 6400, about 41 million, which is below the limit of
    // 268 million.
    const bool fits = is_averaged ? std::max(width, height) * std::max(cells_by_i, cells_by_j) <= INT32_MAX
                                  : columns * rows <= most_samples && std::max(columns, rows) <= longest_row;
    return fits &&
           (by_rows
                ? fills(m.a, width, m.tx, across, cell.x0, cell.x1) && fills(m.d, height, m.ty, up, cell.y0, cell.y1)
                : fills(m.b, width, m.ty, up, cell.y0, cell.y1) && fills(m.c, height, m.tx, across, cell.x0, cell.x1));
}

// Images often come with their own outline as the clip.
bool shows_all_of(rip_context* ctx, const dl_clip& record, const rip_path& cell) {
    rip_path* clip = nullptr;
    // The clip's path lies directly behind its record. A region, or a path that can't be read,
    // counts as hiding something, so that the answer errs towards playing the cell in the ordinary
    // way.
    if (record.is_region || failed(get_path(ctx, reinterpret_cast<const uint8_t*>(&record + 1), 0, 0, clip)))
        return false;
    const ps_holder held(ctx, clip);
    return quad_encloses(*clip, cell);
}

constexpr float largest_cell = 64; // pixels; larger ones take little time beside that of their pixels

} // namespace

// Looks at lengths alone, not at where the image lies, and with a wider tolerance than
// fills_cells(), so true means no more than that the full check may succeed. Sixteen samples at
// 0.5 are 8 pixels long and pass for a step of 8.02. Sizes of at most one pixel pass with any step
// up to one pixel.
bool dl_may_fill_cell(const image_record& image, device_point steps) {
    const rip_matrix& m = image.matrix;
    const auto fills = [](float length, float step) {
        constexpr float tolerance = 1.0F / 32;
        return step <= largest_cell && (std::fabs(length - step) < tolerance || std::max(length, step) <= 1);
    };
    const auto width = static_cast<float>(image.width), height = static_cast<float>(image.height);
    return fills(std::fabs(m.a) * width + std::fabs(m.c) * height, steps.x) &&
           fills(std::fabs(m.b) * width + std::fabs(m.d) * height, steps.y);
}

// Walks through the cell's records in order while it keeps track of the clip in force. A single
// image that doesn't fill the cell, or that is clipped when it is drawn, makes the answer false.
// Other marks are no obstacle.
bool dl_images_fill_cells(rip_context* ctx, const display_list& cell, const dl_tiles& tiles) {
    constexpr uint32_t most_marks = 8;
    dl_store& s = *cell.store;
    const float steps[] = {tiles.a, tiles.b, tiles.c, tiles.d};
    // The walk goes from record to record by their sizes, and stored positions are used as offsets
    // from the start, which works only while everything lies in one block.
    if (s.marks > most_marks || s.records.block_count() != 1 ||
        !std::ranges::all_of(steps, [](float v) { return std::fabs(v) <= largest_cell; }))
        return false;
    path_stroke_outline(ctx, cell.clip);
    rip_status error = rip_status::ok;
    const uint8_t* bytes = s.records.block(ctx, 0, &error);
    const uint8_t* const start = bytes;
    // If the block can't be read, start and end are both null, the loop doesn't run, and the
    // result depends on the error alone.
    const uint8_t* const end = bytes ? bytes + s.records.block_bytes(0) : nullptr;
    const auto shows_cell = [&](dl_position at) {
        // A position of zero stands for no clip at all, which hides nothing.
        return !at || shows_all_of(ctx, *reinterpret_cast<const dl_clip*>(start + at.offset), *cell.clip);
    };
    bool is_whole = true; // False while a clip is in force that hides a part of the cell.
    for (const dl_head* head; bytes != end; bytes += head->size) {
        head = reinterpret_cast<const dl_head*>(bytes);
        switch (head->kind) {
        // The clip can change in three ways: together with the other items by a stored position,
        // by a record that holds the clip itself, or by one that refers to a clip stored elsewhere
        // in the block. Each replaces the former state, so a later clip can make the cell whole
        // again.
        case dl_record::items:
            is_whole = shows_cell(static_cast<const dl_items*>(head)->at[item_clip]);
            break;
        case dl_record::item:
            if (head->code == item_clip)
                is_whole = shows_all_of(ctx, *static_cast<const dl_clip*>(head), *cell.clip);
            break;
        case dl_record::use_item:
            if (head->code == item_clip)
                is_whole = shows_cell(static_cast<const dl_use_item*>(head)->at);
            break;
        case dl_record::path:
        case dl_record::same_path:
        case dl_record::region:
        case dl_record::glyphs:
            break;
        case dl_record::image:
            if (!is_whole || !fills_cells(*static_cast<const dl_image*>(head), cell.clip->box, tiles))
                return false;
            break;
        // Records of kinds that aren't listed here may change what is seen in ways this walk
        // doesn't follow, so they rule the cell out.
        default:
            return false;
        }
    }
    return error == rip_status::ok;
}

// The data behind the record is copied in words of 8 bytes, and the pointers set below lead into
// that copy. Its order is fixed: positions of sample groups, positions of mask groups, decode
// values, keys, colour and outline. Optional parts have no marker of their own, so each must be
// passed over by its exact length to find the next.
image_player::image_player(dl_player& list_player, const dl_image* from)
    : player(list_player), image(from->image), record(*from), bytes((from->size - sizeof *from) / 8) {
    std::memcpy(bytes.data(), from + 1, bytes.size() * 8);
    const auto padded = [](size_t n) { return (n + 7) / 8; };
    const uint64_t* next = bytes.data();
    groups = reinterpret_cast<const dl_position*>(next);
    mask_groups = groups + record.groups;
    next += record.groups + record.mask_groups;
    if (record.decode_count)
        image.decode = reinterpret_cast<const float*>(next);
    // Each part is filled up to whole words: three floats are 12 bytes and take two words.
    next += padded(record.decode_count * sizeof(float));
    if (record.key_count) {
        // The lower bounds of all components come first. If there are more keys than components,
        // the second set follows: with three components and six keys it begins at the fourth.
        image.key_low = reinterpret_cast<const uint32_t*>(next);
        if (record.key_count > static_cast<uint32_t>(image.ncomps))
            image.key_range = image.key_low + image.ncomps;
    }
    next += padded(record.key_count * sizeof(uint32_t));
    if (record.has_colour) {
        const auto* stored = reinterpret_cast<const dl_colour*>(next);
        colour = dl_colour_of(stored);
        // This points to a member of the player itself, so it holds only while the player stays
        // where it is.
        image.colour = &colour;
        next += stored->size / 8;
    }

    // The matrix and the outline must move by the same amount, or the image would slip out from
    // under its own edge.
    const device_point by = player.exact_move();
    image.matrix.tx += by.x;
    image.matrix.ty += by.y;
    if (next < bytes.data() + bytes.size())
        static_cast<void>(get_path(player.ctx, reinterpret_cast<const uint8_t*>(next), by.x, by.y,
                                   outline)); // without it the device makes its own

    const bool samples = image.kind != image_kind::stencil;
    // Unpacked samples take one byte for each component, or two at 16 bits, while the mask takes
    // one bit for each column. A row of 100 columns with three components at 8 bits has 300 bytes,
    // and its mask row has 13.
    pixel_bytes = static_cast<size_t>(image.ncomps) * (image.bits == 16 ? 2 : 1);
    row_bytes = samples ? pixel_bytes * static_cast<size_t>(image.width0) : 0;
    mask_bytes = (static_cast<size_t>(image.mask_width0) + 7) / 8;
    rows = samples ? image.height : 0;
    mask_rows = image.kind == image_kind::image ? 0 : image.mask_height;
    if (record.tiled)
        turn();
    // The counts of a single copy are kept after turn() has settled them and before repeat()
    // multiplies them. Rows of the store are found by these counts later.
    own_rows = rows;
    own_mask_rows = mask_rows;
    if (player.tiles && !player.image_tiles->is_upright()) {
        show_slanted(*player.image_tiles);
    } else if (player.tiles) {
        const device_point own_place = repeat(*player.image_tiles);
        show_tone_of(*player.image_tiles, own_place);
    }
    // This start makes the first step of next_row() move both sets together, because the smaller
    // count plus the difference is exactly the larger one.
    if (rows && mask_rows)
        ahead = std::abs(rows - mask_rows);
}

image_player::~image_player() { ps_unref(player.ctx, outline); }

// What were columns become rows.
void image_player::turn() {
    std::swap(image.width, image.height);
    std::swap(image.width0, image.height0);
    std::swap(image.origin.column, image.origin.row);
    // Columns and rows change places in the matrix as well, so each sample stays where it was on
    // the page.
    rip_matrix& m = image.matrix;
    std::swap(m.a, m.c);
    std::swap(m.b, m.d);
    if (image.orientation == image_orientation::columns)
        image.orientation = image_orientation::rows;

    rows = image.height;
    // The length in bytes comes from the full stored width, so it has to be computed before that
    // width is replaced by the shown one.
    row_bytes = pixel_bytes * static_cast<size_t>(image.width0);
    image.width0 = image.width;
    image.height0 = image.height;
}

// The copies lie side by side, so the image just gets more columns and rows. It begins in the cell from which the
// others lie in the direction of its own columns and rows. Returns where it would begin in the cell at (0, 0).
device_point image_player::repeat(const dl_tiles& cells) {
    const bool stencil = image.kind == image_kind::stencil;
    const int32_t width = stencil ? image.mask_width0 : image.width0, height = stencil ? mask_rows : rows;
    const bool by_i = cells.a != 0; // The step between columns is the horizontal one.
    const float across = by_i ? cells.a : cells.c, up = by_i ? cells.d : cells.b;
    const int32_t wide = by_i ? cells.i1 - cells.i0 + 1 : cells.j1 - cells.j0 + 1;
    const int32_t high = by_i ? cells.j1 - cells.j0 + 1 : cells.i1 - cells.i0 + 1;

    // Each copy is exactly as large as a cell. Otherwise thousands of them would add their errors up.
    rip_matrix& m = image.matrix;
    const device_box& cell = player.list->clip->box;
    // Gives the image the exact size and place of the cell but keeps its direction. With 16
    // samples, a step of 8, a low edge of 3 and a scale near -0.5, the scale becomes exactly -0.5
    // and the origin 11.
    const auto place = [](float& scale, float& origin, int32_t samples, float step, float low) {
        origin = scale > 0 ? low : low + std::fabs(step);
        scale = std::copysign(std::fabs(step) / static_cast<float>(samples), scale);
    };
    const bool upright = m.a != 0;
    place(upright ? m.a : m.c, m.tx, upright ? width : height, across, cell.x0);
    place(upright ? m.d : m.b, m.ty, upright ? height : width, up, cell.y0);
    // If the image runs against the step, it has to begin in the last cell. At a scale of -0.5
    // with a step of 8 and cells 0 to 3, the origin 11 moves by 24 to 35, and 64 columns lead back
    // to 3.
    const auto first = [](float scale, float step, int32_t low, int32_t last) { return scale * step > 0 ? low : last; };
    const float scale_x = m.a + m.c, scale_y = m.b + m.d;
    const device_point start =
        cells.exact_place(first(by_i ? scale_x : scale_y, by_i ? across : up, cells.i0, cells.i1),
                          first(by_i ? scale_y : scale_x, by_i ? up : across, cells.j0, cells.j1));
    const device_point own_place{m.tx, m.ty};
    m.tx += start.x;
    m.ty += start.y;

    // Copies beside each other along a row are made by copies_of(), and those in the other
    // direction by taking the row number modulo the rows of one copy. For a turned image the rows
    // run upwards, so the two counts change places.
    copies = upright ? wide : high;
    for (int32_t* side : {&image.width, &image.width0, &image.mask_width, &image.mask_width0})
        *side *= copies;
    for (int32_t* side : {&image.height, &image.height0, &image.mask_height, &image.mask_height0, &rows, &mask_rows})
        *side *= upright ? high : wide;
    // The recorded outline surrounds a single copy. Without it, begin() makes one for the whole
    // image.
    ps_unref(player.ctx, std::exchange(outline, nullptr));
    return own_place;
}

// Where the dots are finer than the pixels, the image gets one sample for each pixel. The first cell differs from band
// to band, but the one at (0, 0) doesn't, so the dots are counted from there.
void image_player::show_tone_of(const dl_tiles& cells, device_point own_place) {
    const bool stencil = image.kind == image_kind::stencil;
    const int32_t high = stencil ? own_mask_rows : own_rows,
                  wide = (stencil ? image.mask_width0 : image.width0) / copies;
    const rip_matrix& m = image.matrix;
    const bool turned_cell = m.a == 0;
    const page_params* const page = player.ctx->gs->page_device;
    const bool is_smoothed = page && page->samples_per_pixel > 1;
    // Gives the dots that one pixel spans and the dot at which pixel 0 begins, reduced by whole
    // repeats. A scale of 0.25, an origin of 3 and 16 dots give 4 dots per pixel and a start of
    // -12. The sign stays, as fmod keeps that of its first argument.
    const auto axis = [is_smoothed](double scale, double origin, int32_t count) {
        return dot_axis{1 / scale, std::fmod(-origin / scale, count), count, is_smoothed};
    };
    const dot_axis across = turned_cell ? axis(m.c, own_place.x, high) : axis(m.a, own_place.x, wide);
    const dot_axis up = turned_cell ? axis(m.b, own_place.y, wide) : axis(m.d, own_place.y, high);
    // The same limit on dots is used in fills_cells(), where it lets such an image pass without
    // the limit on all its copies. The two have to agree, or a huge repeated image could be sent.
    if (!(across.is_fine() || up.is_fine()) || int64_t{wide} * high > most_dots)
        return;
    dots = std::make_unique<fine_dots>();
    dots->across = across;
    dots->up = up;
    dots->turned = turned_cell;
    dots->comps = image.ncomps;
    dots->bits = image.bits;

    // This comes last because it overwrites the matrix and the sizes from which the axes above are
    // computed.
    show_one_sample_per_pixel(cells);
}

// The copies in cells that are turned by any angle would be an image with slanted rows, larger than what is seen of it.
void image_player::show_slanted(const dl_tiles& cells) {
    const bool stencil = image.kind == image_kind::stencil;
    const int32_t wide = stencil ? image.mask_width0 : image.width0, high = stencil ? own_mask_rows : own_rows;
    // The edges of the image are the steps between cells, but for rounding errors that thousands of cells would add up.
    const rip_matrix& m = image.matrix;
    // Picks the step whose direction is closer to the edge. Each cross product grows with the
    // length of its step, so both are multiplied by the other's length to compare angles alone.
    // With steps (3, 4) and (-4, 3), an edge of (-3, -4.001) gives 0.003 against 25.004, and the
    // sign turns the result into (-3, -4).
    const auto nearest_step = [&cells](double x, double y, double(&edge)[2]) {
        const double along = std::abs(x * cells.b - y * cells.a), upward = std::abs(x * cells.d - y * cells.c);
        const bool by_i = along * std::hypot(cells.c, cells.d) < upward * std::hypot(cells.a, cells.b);
        const double step_x = by_i ? cells.a : cells.c, step_y = by_i ? cells.b : cells.d;
        const double sign = x * step_x + y * step_y < 0 ? -1 : 1;
        edge[0] = sign * step_x;
        edge[1] = sign * step_y;
    };
    double across[2], up[2];
    nearest_step(m.a, m.b, across);
    nearest_step(m.c, m.d, up);
    dots = std::make_unique<fine_dots>();
    dots->across.count = wide;
    dots->up.count = high;
    dots->slant.emplace(m.tx, m.ty, across, up, wide, high);
    dots->style.play = 1;
    dots->comps = image.ncomps;
    dots->bits = image.bits;
    ps_unref(player.ctx, std::exchange(outline, nullptr));
    show_one_sample_per_pixel(cells);
}

// From here on the image is the area itself, with one column and one row for each pixel. The
// number of stored rows and their length in bytes keep their old values, because read_dots() still
// needs them to find the source.
void image_player::show_one_sample_per_pixel(const dl_tiles& cells) {
    const device_box& area = cells.area;
    const auto width = static_cast<int32_t>(area.x1 - area.x0), height = static_cast<int32_t>(area.y1 - area.y0);
    image.matrix = {1, 0, 0, 1, area.x0, area.y0};
    image.origin = image.mask_origin = {};
    image.orientation = image_orientation::rows;
    if (mask_rows) {
        image.mask_width = image.mask_width0 = width;
        image.mask_height = image.mask_height0 = mask_rows = height;
    }
    if (image.kind != image_kind::stencil) {
        image.width = image.width0 = width;
        image.height = image.height0 = rows = height;
        image.source_bits = image.bits;
    }
    copies = 1;
    // Keeps choose_rows() from narrowing the rows, as the image already covers just the area.
    all_rows = true;
}

rip_status image_player::read_dots() {
    // If the cell is turned, the image's rows run upwards, so their length is the count of the
    // vertical axis.
    const int32_t wide = dots->turned ? dots->up.count : dots->across.count;
    rip_status error = rip_status::ok;
    for (int32_t r = 0; r < own_rows; ++r) {
        const uint8_t* from = record.tiled ? turned_row(r, &error) : sample_row(r, &error);
        if (!from)
            return error;
        // The row may lie in a buffer that the next call fills again, so it is copied at once.
        dots->samples.insert(dots->samples.end(), from, from + static_cast<size_t>(wide) * pixel_bytes);
    }
    for (int32_t r = 0; r < own_mask_rows; ++r) {
        const uint8_t* from = mask_row(r, &error);
        if (!from)
            return error;
        for (int32_t x = 0; x < wide; ++x)
            dots->mask.push_back(bitrow_get(from, x));
    }
    if (!own_mask_rows || dots->slant) // Slanted dots need no style.
        return rip_status::ok;
    // Styles are kept in the store under the position of the first mask group, so other players of
    // the same mask find the style there and needn't work it out again.
    auto& known = player.store.dot_styles;
    auto found = std::ranges::find(known, mask_groups[0], &dl_store::known_style::rows);
    if (found == known.end())
        found = known.insert(found, {mask_groups[0], dots->find_style()});
    dots->style = found->style;
    return rip_status::ok;
}

const uint8_t* image_player::row_of_dots(int32_t wanted, bool of_mask, rip_status* error) {
    // The dots are read when the first row is wanted, so an image that shows nothing costs no
    // reading.
    if (dots->samples.empty() && dots->mask.empty()) {
        *error = read_dots();
        if (*error != rip_status::ok)
            return nullptr;
    }
    const int32_t width = of_mask ? image.mask_width0 : image.width0;
    *error = rip_spend(player.ctx, dots->work_of_row(width, of_mask));
    if (*error != rip_status::ok)
        return nullptr;
    // One sample is one pixel now, so the origin gives page coordinates directly. With an origin
    // of (40, 200) and a width of 100, row 3 covers pixels 40 up to 140 at height 203.
    const auto x0 = static_cast<int32_t>(image.matrix.tx), y = static_cast<int32_t>(image.matrix.ty) + wanted;
    return of_mask ? dots->mask_row(x0, x0 + width, y) : dots->row(x0, x0 + width, y);
}

const uint8_t* image_player::copies_of(const uint8_t* row_of_one, size_t bits, std::vector<uint8_t>& repeated) const {
    // A null row passes through, so the caller still sees that reading failed.
    if (copies == 1 || !row_of_one)
        return row_of_one;
    const auto count = static_cast<size_t>(copies);
    repeated.assign((bits * count + 7) / 8 + 8, 0);
    if (bits % 8 == 0) {
        for (size_t i = 0; i < count; ++i)
            std::memcpy(repeated.data() + i * bits / 8, row_of_one, bits / 8);
        return repeated.data();
    }
    // Eight copies fill whole bytes, which are then repeated.
    const auto width = static_cast<int32_t>(bits);
    // Eight copies of 5 bits fill 5 bytes, so each later byte equals the one 5 places before it.
    // For 20 copies, 100 bits in 13 bytes, bytes 5 to 12 are copied. With fewer than eight copies
    // the second loop finds nothing to do.
    for (int32_t copy = 0; copy < std::min(copies, 8); ++copy)
        for (int32_t i = 0; i < width; ++i)
            if (bitrow_get(row_of_one, i))
                bitrow_set(repeated.data(), copy * width + i);
    for (size_t i = bits; i < (bits * count + 7) / 8; ++i)
        repeated[i] = repeated[i - bits];
    return repeated.data();
}

rip_status image_player::run() {
    if (at == stage::begin) {
        // The stage moves on before the call, so that a later run() doesn't begin the image again.
        // The end of the image is treated alike.
        at = stage::rows;
        const rip_status status = begin();
        // The image counts as done here, and no end is sent for it.
        if (status == rip_status::handled) {
            at = stage::finished;
            return rip_status::ok;
        }
        // A filter that stands in front of the device that wants no rows is taken away when the image ends.
        if (status == rip_status::ok && image.skip_data)
            at = stage::end;
        if (status != rip_status::ok)
            return status;
        leave_out_unseen_rows();
    }
    while (at == stage::rows) {
        if (row + 1 >= rows && mask_at + 1 >= mask_rows) {
            at = stage::end;
            break;
        }
        // The row numbers have already advanced when this returns, so the next run() goes on with
        // the following row.
        if (const rip_status status = next_row(); status == rip_status::again || failed(status))
            return status;
    }
    if (at == stage::end) {
        at = stage::finished;
        return send_image_end(player.ctx, player.node);
    }
    return rip_status::ok;
}

rip_status image_player::begin() {
    rip_context* ctx = player.ctx;
    if (!outline) {
        const bool samples = image.kind != image_kind::stencil;
        const auto w = static_cast<float>(samples ? image.width : image.mask_width);
        const auto h = static_cast<float>(samples ? image.height : image.mask_height);
        ps_owner<rip_path*> made;
        RETURN_IF_FAILED(path_make_rect(ctx, image_matrix_from(image.matrix, image.placed_origin()), 0, 0, w, h, made));
        outline = made.release();
    }
    // Reads the box of the outline, so the outline must exist by now.
    choose_rows();
    if (shows_nothing)
        return rip_status::handled;
    // Slanted edges go through pixels, and only those count whose centres lie inside.
    if (image.orientation == image_orientation::general && outline->flags & path_region_first && !outline->region)
        RETURN_IF_FAILED(path_make_region(ctx, outline));
    image.outline = outline;
    return send_image_begin(ctx, &image, player.node);
}

void image_player::choose_rows() {
    if (!(player.culls || player.tiles) || all_rows || !(rows || mask_rows))
        return;
    const gstate* gs = player.ctx->gs;
    path_stroke_outline(player.ctx, gs->clip);
    path_stroke_outline(player.ctx, outline);
    const device_box &clip = gs->clip->box, &whole = outline->box;
    // One pixel is added on each side, so a near miss still counts as seen. If the clip ends at
    // 10, an outline from 11.5 is kept, while one from 12 shows nothing.
    float x0 = std::max(clip.x0, whole.x0) - 1, x1 = std::min(clip.x1, whole.x1) + 1;
    float y0 = std::max({clip.y0, whole.y0, static_cast<float>(player.y0)}) - 1;
    float y1 = std::min({clip.y1, whole.y1, static_cast<float>(player.y1)}) + 1;
    if (x0 >= x1 || y0 >= y1) {
        shows_nothing = true;
        return;
    }
    const rip_matrix m = image_matrix_from(image.matrix, image.placed_origin());
    // A matrix that flattens the image can't be inverted, so its rows aren't narrowed.
    if (m.a * m.d - m.b * m.c == 0)
        return;
    rip_matrix inverse;
    mtx_invert(inverse, m);
    if (!mtx_transform_rect(inverse, x0, y0, x1, y1))
        return;
    const int32_t margin = image.interpolate || image.mask_interpolate ? 2 : 1;
    // A mask may be far finer or coarser than its image. Its rows decide, and the samples' rows that they touch come
    // along.
    const int32_t placed = rows ? rows : mask_rows, decisive = mask_rows ? mask_rows : rows;
    const double per_placed_row = static_cast<double>(decisive) / placed;
    // The value is bounded while it is still a double, since converting one beyond the range of an
    // integer is undefined.
    const auto bounded = [decisive](double y) { return static_cast<int32_t>(std::clamp<double>(y, 0, decisive)); };
    const row_range needed{bounded(std::floor(y0 * per_placed_row) - margin),
                           bounded(std::ceil(y1 * per_placed_row) + margin)};
    visible = visible_of_mask = needed;
    // With 100 rows, 400 mask rows and a margin of 1, heights from 10.2 to 20.5 need mask rows 39
    // up to 83, the last excluded. The first sample row is 39 / 4 less the margin, so 8, and the
    // end is 83 / 4 rounded up plus the margin, so 22.
    if (rows != decisive) {
        const int64_t count = rows;
        visible.first = static_cast<int32_t>(std::max<int64_t>(needed.first * count / decisive - margin, 0));
        visible.last = static_cast<int32_t>(std::min((needed.last * count + decisive - 1) / decisive + margin, count));
    }
    shows_nothing = needed.first >= needed.last;
}

// A page that is drawn in many bands would count all rows in each of them.
void image_player::leave_out_unseen_rows() {
    // Sets of different length are paired by counting from their first rows. A start in the middle
    // would pair them wrongly, so they go through all steps and next_row() drops what isn't seen.
    const bool keeps_step = rows && mask_rows && rows != mask_rows;
    if (keeps_step || !(player.node->flags & dev_skips_rows))
        return;
    if (rows) {
        // next_row() adds one before it uses the number, so this stands one row before the first
        // that is wanted.
        row = visible.first - 1;
        rows = std::min(rows, visible.last);
    }
    if (mask_rows) {
        mask_at = visible_of_mask.first - 1;
        mask_rows = std::min(mask_rows, visible_of_mask.last);
    }
}

rip_status image_player::next_row() {
    rip_context* ctx = player.ctx;
    // The set with more rows moves on with each step, the other one when its next row is due.
    bool samples = true, mask = true;
    // With 2 rows and 6 mask rows, `ahead` starts at 4: the first step moves both, the next two
    // move the mask alone, and the fourth moves both again. With 4 and 6 the steps are both, mask,
    // samples, mask, and then the same again, so a step may also move the shorter set alone.
    if (rows != mask_rows) {
        const int32_t few = std::min(rows, mask_rows), many = std::max(rows, mask_rows);
        const int64_t sum = int64_t{few} + ahead;
        bool few_moves = true, many_moves = true;
        if (sum > many) {
            ahead -= many;
            many_moves = false;
        } else if (sum == many) {
            ahead = 0;
        } else {
            ahead = static_cast<int32_t>(sum);
            few_moves = false;
        }
        samples = rows > mask_rows ? many_moves : few_moves;
        mask = rows > mask_rows ? few_moves : many_moves;
    }
    samples &= row + 1 < rows;
    mask &= mask_at + 1 < mask_rows;
    row += samples;
    mask_at += mask;
    if (!samples && !mask)
        return rip_status::ok;

    const bool row_shows = visible.contains(row), mask_row_shows = visible_of_mask.contains(mask_at);
    // A device that can skip rows isn't sent the unseen ones. Others get blank rows in their
    // place, so their count of rows stays right, and nothing has to be read for these.
    if (player.node->flags & dev_skips_rows) {
        samples &= row_shows;
        mask &= mask_row_shows;
        if (!samples && !mask)
            return rip_status::ok;
    }
    rip_status error = rip_status::ok;
    image.has_row = samples;
    image.has_mask_row = mask;
    image.width = image.width0;
    image.mask_width = image.mask_width0;
    if ((samples && !row_shows) || (mask && !mask_row_shows))
        blank.resize(std::max(row_bytes, mask_bytes) * static_cast<size_t>(copies) + 8);
    if (samples) {
        image.row = image.row_count = row;
        if (!row_shows)
            image.row_data = blank.data();
        else if (dots)
            image.row_data = row_of_dots(row, false, &error);
        else
            image.row_data =
                copies_of(record.tiled ? turned_row(row % own_rows, &error) : sample_row(row % own_rows, &error),
                          row_bytes * 8, repeated);
        if (!image.row_data)
            return error;
    }
    if (mask) {
        image.mask_row = image.mask_row_count = mask_at;
        if (!mask_row_shows)
            image.mask_row_data = blank.data();
        else if (dots)
            image.mask_row_data = row_of_dots(mask_at, true, &error);
        else
            image.mask_row_data = copies_of(mask_row(mask_at % own_mask_rows, &error),
                                            static_cast<size_t>(image.mask_width0 / copies), repeated_mask);
        if (!image.mask_row_data)
            return error;
    }
    // The pixels count for themselves, but thousands of rows may lie in one of them, in each cell of a pattern.
    constexpr uint64_t per_row = 100;
    RETURN_IF_FAILED(rip_spend(ctx, per_row));
    return send_image_data(ctx, &image, player.node);
}

const uint8_t* image_player::sample_row(int32_t wanted, rip_status* error) {
    const auto r = static_cast<uint32_t>(wanted);
    const dl_position place = groups[r / record.group_rows];
    const uint8_t* group = player.store.pictures->samples.at(player.ctx, place, error);
    // Samples that are all 0 or 255 may be stored as single bits, with each row beginning on a
    // whole byte. A row of 300 bytes then takes 38, so the sixth row of a group begins at byte
    // 190. The unpacked row is good until the next call.
    if (!group || !place.has_bits)
        return group ? group + r % record.group_rows * row_bytes : nullptr;
    unpacked.resize(row_bytes + 8);
    bitrow_unpack(group + r % record.group_rows * ((row_bytes + 7) / 8), 0, row_bytes, 255, unpacked.data());
    return unpacked.data();
}

const uint8_t* image_player::mask_row(int32_t wanted, rip_status* error) {
    const auto r = static_cast<uint32_t>(wanted);
    const uint8_t* group = player.store.mask_samples.at(player.ctx, mask_groups[r / record.mask_group_rows], error);
    return group ? group + r % record.mask_group_rows * mask_bytes : nullptr;
}

// A row lies in a tile of each group of stored rows. Tiles that are in the file are read once for their 128 rows. The
// others may go there while the image is played into another list.
const uint8_t* image_player::turned_row(int32_t wanted, rip_status* error) {
    constexpr size_t side = tile_side;
    const size_t tile_bytes = side * side * pixel_bytes;
    const size_t tiles = (static_cast<size_t>(own_rows) + side - 1) / side; // of each group
    const size_t stored_groups = record.groups / tiles;
    const int32_t index = wanted / tile_side;
    // The strip holds the tiles for one range of rows. When the range changes all of them are
    // dropped, so rows that are asked for in order read each tile once.
    if (std::exchange(strip_index, index) != index)
        strip.assign(stored_groups, {});
    // The row is rounded up to whole tiles, so it may be longer than the image is wide. Readers
    // take no more than the image's own length from it.
    turned.resize(stored_groups * side * pixel_bytes);
    const size_t line = static_cast<size_t>(wanted % tile_side) * side * pixel_bytes;
    dl_stream& samples = player.store.pictures->samples;
    for (size_t g = 0; g < stored_groups; ++g) {
        const dl_position place = groups[g * tiles + static_cast<size_t>(index)];
        // Memory is asked anew for every row, because a tile may have left it since the last one.
        // A copy is made only where neither memory nor the strip has the tile.
        const uint8_t* tile = samples.in_memory(place);
        if (!tile && strip[g].empty()) {
            strip[g].resize(place.has_bits ? tile_bytes / 8 : tile_bytes);
            *error = samples.copy(player.ctx, place, strip[g].data(), strip[g].size());
            if (*error != rip_status::ok)
                return nullptr;
        }
        if (!tile)
            tile = strip[g].data();
        uint8_t* const to = turned.data() + g * side * pixel_bytes;
        if (place.has_bits)
            bitrow_unpack(tile, line, side, 255, to);
        else
            std::memcpy(to, tile + line, side * pixel_bytes);
    }
    return turned.data();
}

} // namespace rip
