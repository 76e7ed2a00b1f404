#include "rip/raster/maskdevice.h"

#include "rip/graphics/bitrows.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"
#include "rip/raster/marks.h"
#include "rip/raster/marks_walk.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

namespace rip {

namespace {

// Corners are rounded when pixels are sought, so that one whose centre lies on the slanted edge between two rows might
// belong to neither. Rows overlap by this much. They are moved, too: at simple slopes many centres would lie there.
constexpr float row_overlap = 1.0F / 1024;
constexpr device_point off_centres{1.0F / 300, 1.0F / 400};

// With `whole_pixels`, the edges of an upright row lie where those of an image would. Otherwise the pixels count that a
// run touches.
rip_status add_mask_row(rip_context* ctx, const mask_row& mask, bool whole_pixels) {
    const rip_matrix& m = mask.place.matrix;
    const bool slanted = !mask.place.lies_along_axes();
    const device_point offset = slanted ? off_centres : device_point{};
    const auto row = static_cast<float>(mask.place.first.row);
    const float row_end = row + 1 + (slanted ? row_overlap / std::hypot(m.c, m.d) : 0);
    gstate* gs = ctx->gs;
    const auto at = [&](int32_t column, float line) {
        const device_point p = mtx_point(m, {static_cast<float>(column), line});
        const auto edge = [](float v) { return static_cast<float>(image_row_edge(0, 0, v)); };
        return whole_pixels ? device_point{edge(p.x), edge(p.y)} : device_point{p.x + offset.x, p.y + offset.y};
    };
    for (mask_runs run(mask); run.next();) {
        const device_point first = at(run.from, row), last = at(run.to, row_end);
        if (whole_pixels && (first.x == last.x || first.y == last.y))
            continue;
        RETURN_IF_FAILED(path_end_subpath(ctx));
        gs->current_point = gs->subpath_start = first;
        gs->state_flags |= state_current_point;
        for (const device_point p : {at(run.to, row), last, at(run.from, row_end)})
            RETURN_IF_FAILED(path_lineto_dev(ctx, p.x, p.y));
        RETURN_IF_FAILED(path_close(ctx));
    }
    return rip_status::ok;
}

} // namespace

rip_status path_add_mask_row(rip_context* ctx, const mask_row& mask) { return add_mask_row(ctx, mask, false); }

namespace {

// Leaves out what lies beside the clip.
mask_row seen_part(rip_context* ctx, const mask_row& mask) {
    if (!mask.place.lies_along_axes())
        return mask;
    const image_columns seen = image_seen_columns(ctx, mask.place, mask.count);
    return part_of_mask_row(mask, mask.place.first.column + seen.first, mask.place.first.column + seen.end);
}

struct mask_state {
    enum {
        runs,       // each image row in pieces: the mask's pixels are whole samples, and the next device takes that
        fine_runs,  // each mask row in pieces, with a sample of the coarser image for each pixel of the mask
        mask_rows,  // a clip for each mask row, which covers one image row or more
        image_rows, // a clip for each image row, from several mask rows
        mixed_rows  // a clip wherever a row of either begins within one of the other
    } mode;
    int32_t samples_per_bit = 1;
    bool fills_gaps = false; // masked samples take the colour of their neighbours, lest it shows at the edges
    bool skips = false;      // the next device refused the image, or this piece of it
    bool has_begun = false;  // a mask row has come; a band's replay may begin with samples that the band doesn't show
    bool clip_saved = false, piece_open = false;
    image_record image;      // as the next device sees it
    rip_matrix mask_matrix;  // from mask bits to device space
    rip_matrix image_matrix; // of the whole image
    float rows_per_bit = 1;
    ps_owner<rip_path*> saved_path;
    ps_owner<region*> last_piece;  // the pixels of the row that was last drawn in runs
    std::vector<uint8_t> row;      // samples that wait for their mask rows
    std::vector<uint8_t> fine_run; // those that the pixels of a run in the mask show
    std::vector<uint8_t> mask_row; // bits that wait for their first image row
    bool row_waits = false;
    int32_t first_mask_row = 0, next_mask_row = 0; // of those that it has got so far

    // With mixed_rows, these are the newest rows of both, and the ones before them.
    struct kept_row {
        int32_t number = -1;
        std::vector<uint8_t> data;
        ps_owner<region*> pixels; // An upright image row will be drawn in these, which its mask rows show.
    };
    std::array<kept_row, 2> image_rows_kept, mask_rows_kept;
};

size_t sample_bytes(const image_record& image) {
    return static_cast<size_t>(image.ncomps) * (image.bits == 16 ? 2 : 1);
}

rip_status undo_clip(rip_context* ctx, mask_state& state, dev_node* next) {
    if (!std::exchange(state.clip_saved, false) || !gs_cliprestore_quiet(ctx))
        return rip_status::ok;
    return send_clip(ctx, reason_grestore, next);
}

rip_status clip_with(rip_context* ctx, rip_path* path, dev_node* next) {
    RETURN_IF_FAILED(gs_clip_with_path(ctx, path, fill_rule::nonzero));
    return send_clip_path(ctx, path, fill_rule::nonzero, next);
}

rip_status begin_piece(rip_context* ctx, mask_state& state, dev_node* next) {
    const rip_status status = send_image_begin(ctx, &state.image, next);
    state.skips = status == rip_status::handled;
    state.piece_open = status == rip_status::ok;
    return state.skips ? rip_status::ok : status;
}

rip_status end_piece(rip_context* ctx, mask_state& state, dev_node* next) {
    const rip_status status = std::exchange(state.piece_open, false) ? send_image_end(ctx, next) : rip_status::ok;
    const rip_status undone = undo_clip(ctx, state, next);
    return failed(status) ? status : undone;
}

// Draws one row of samples, which covers `count` rows of the matrix.
rip_status draw_row(rip_context* ctx, mask_state& state, const rip_matrix& m, float first, float count,
                    dev_node* next) {
    image_record& image = state.image;
    image.matrix.c = m.c * count;
    image.matrix.d = m.d * count;
    image.matrix.tx = m.tx + first * m.c;
    image.matrix.ty = m.ty + first * m.d;
    image.height = image.height0 = 1;
    image.row = image.origin.row = 0;
    RETURN_IF_FAILED(begin_piece(ctx, state, next));
    return state.skips ? rip_status::ok : send_image_data(ctx, &image, next);
}

// Leaves out what the row before has painted. Slanted rows overlap, and a translucent image would be darker there.
rip_status leave_out_last_piece(rip_context* ctx, mask_state& state, rip_path* runs) {
    RETURN_IF_FAILED(path_make_region(ctx, runs, true));
    region* const piece = runs->region;
    ps_owner rest(ctx, state.last_piece ? region_subtract(ctx, piece, state.last_piece, region_result::owned)
                                        : region_share(ctx, piece));
    if (!rest)
        return rip_status::VMerror;
    if (!rest->empty()) // The empty region is shared.
        rest->rule = piece->rule;
    state.last_piece = {ctx, std::exchange(runs->region, rest.release())};
    return rip_status::ok;
}

// Draws such a row through the runs that are the current path.
rip_status draw_row_in_runs(rip_context* ctx, mask_state& state, const rip_matrix& m, float first, float count,
                            dev_node* next) {
    if (ctx->gs->has_current_point()) {
        RETURN_IF_FAILED(leave_out_last_piece(ctx, state, ctx->gs->path));
        RETURN_IF_FAILED(clip_with(ctx, ctx->gs->path, next));
        RETURN_IF_FAILED(draw_row(ctx, state, m, first, count, next));
    }
    return end_piece(ctx, state, next);
}

// Draws an upright row in the pixels that its mask rows have shown.
rip_status draw_row_in_pixels(rip_context* ctx, mask_state& state, mask_state::kept_row& row, dev_node* next) {
    if (!row.pixels)
        return rip_status::ok;
    const ps_owner shape = path_of_region(ctx, row.pixels.release());
    if (!shape)
        return rip_status::VMerror;
    if (shape->region->empty())
        return rip_status::ok;
    RETURN_IF_FAILED(gs_clipsave_core(ctx));
    state.clip_saved = true;
    RETURN_IF_FAILED(clip_with(ctx, shape, next));
    state.image.row_data = row.data.data();
    // It covers its neighbours, too, so that it leaves no pixel of the clip out.
    RETURN_IF_FAILED(draw_row(ctx, state, state.image_matrix, static_cast<float>(row.number - 1), 3, next));
    return end_piece(ctx, state, next);
}

// The row that waits, through the clip that its mask rows have made.
rip_status draw_waiting_row(rip_context* ctx, mask_state& state, dev_node* next) {
    if (!std::exchange(state.row_waits, false))
        return rip_status::ok;
    // A mask row may reach into the next image row. This one is made to fit its mask rows, so that no gap is left.
    // It reaches a mask row beyond them at both ends, since pixels are rounded otherwise for clips than for images.
    const auto first = static_cast<float>(state.first_mask_row - 1);
    const auto count = static_cast<float>(state.next_mask_row - state.first_mask_row + 2);
    return draw_row_in_runs(ctx, state, state.mask_matrix, first, count, next);
}

void fill_gaps(mask_state& state, const image_record& image) {
    const size_t size = sample_bytes(image);
    uint8_t* row = state.row.data();
    const auto fill = [&](int32_t from, int32_t to, int32_t with) {
        for (int32_t x = from; x < to; ++x)
            std::memcpy(row + static_cast<size_t>(x) * size, row + static_cast<size_t>(with) * size, size);
    };
    int32_t from, to = 0, last = -1;
    while (bitrow_find_run(image.mask_row_data, to, image.mask_width, from, to)) {
        const int32_t middle = last < 0 ? 0 : (last + from) / 2;
        if (last >= 0)
            fill(last + 1, middle, last);
        fill(middle, from, from);
        last = to - 1;
    }
    if (last >= 0)
        fill(last + 1, image.width, last);
}

rip_status remove(rip_context* ctx, dev_node* node) { return dev_node_free(ctx, node); }

rip_status mask_open(rip_context*, dev_node* node) {
    node->dev.flags = (node->dev.flags & ~uint32_t{dev_filter}) | (node->next->dev.flags & dev_filter);
    node->data = new mask_state{};
    return rip_status::ok;
}

rip_status mask_close(rip_context* ctx, dev_node* node) {
    const std::unique_ptr<mask_state> state(static_cast<mask_state*>(std::exchange(node->data, nullptr)));
    if (state)
        ps_unref(ctx, state->image.outline);
    return rip_status::ok;
}

// Can each pixel of the mask show a single sample? Where one lies across the edge between two samples, the edge moves
// by up to half such a pixel, which must not be seen.
bool samples_fit_mask(rip_context* ctx, const image_record& image) {
    if (!image.width || !image.height || image.width > image.mask_width || image.height > image.mask_height)
        return false;
    if (image.mask_width % image.width == 0 && image.mask_height % image.height == 0)
        return true;
    const page_params* const page = ctx->gs->page_device;
    const auto output_pixel = static_cast<float>(std::max(page ? page->band_granule : 1, 1));
    const rip_matrix m = image.mask_matrix();
    return std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)) <= output_pixel;
}

rip_status mask_image_begin(rip_context* ctx, image_record* given, dev_node* node) {
    auto& state = node->state<mask_state>();
    image_record& image = state.image = *given;
    if (image.outline)
        ps_ref(image.outline);
    const int32_t mask_width = given->mask_width, mask_height = given->mask_height;
    image.mask_width = image.mask_height = image.mask_width0 = image.mask_height0 = 0;
    image.kind = image_kind::image;
    image.has_row = true;
    image.has_mask_row = false;
    const bool takes_runs = mask_width && mask_height && node->next->flags & dev_takes_regions;
    const bool has_whole_samples = image.width >= mask_width && image.height >= mask_height && takes_runs &&
                                   image.width % mask_width == 0 && image.height % mask_height == 0;
    // At an angle, each row would need a clip with slanted edges, and that for a page of text.
    const bool gets_samples = takes_runs && !has_whole_samples && image.orientation == image_orientation::general &&
                              samples_fit_mask(ctx, *given);
    if (gets_samples) {
        image.matrix = given->mask_matrix();
        image.origin = given->mask_origin;
        image.width = image.width0 = mask_width;
        image.height = image.height0 = mask_height;
        image.interpolate = false; // It has been smoothed where it could be.
    }
    if (has_whole_samples || gets_samples) {
        state.mode = gets_samples ? mask_state::fine_runs : mask_state::runs;
        state.samples_per_bit = image.width / mask_width;
        const rip_status status = send_image_begin(ctx, &image, node->next);
        if (status != rip_status::handled && !image.skip_data) {
            state.piece_open = status == rip_status::ok;
            return status;
        }
        given->skip_data = true;
        RETURN_IF_FAILED(remove(ctx, node));
        return accepted(status);
    }

    state.rows_per_bit = static_cast<float>(image.height) / static_cast<float>(std::max(mask_height, 1));
    state.image_matrix = image.matrix;
    state.mask_matrix = given->mask_matrix();
    state.mode = image.height < mask_height ? mask_state::image_rows : mask_state::mask_rows;
    // The rows of an upright mask show whole pixels, so that an image row needs no clip of paths, however many it has.
    const bool shows_pixels = given->orientation != image_orientation::general && node->next->flags & dev_takes_regions;
    if (mask_height > 0 && image.height > 0 && image.height % mask_height &&
        (mask_height % image.height || shows_pixels))
        state.mode = mask_state::mixed_rows;
    state.fills_gaps = image.width == mask_width && image.height == mask_height;
    state.saved_path = ps_share(ctx, ctx->gs->path);
    return rip_status::ok;
}

rip_status draw_runs(rip_context* ctx, mask_state& state, const image_record& given, dev_node* next) {
    image_record& image = state.image;
    if (!given.has_row || !state.has_begun)
        return rip_status::ok;
    const size_t size = sample_bytes(given);
    int32_t from, to = 0;
    while (bitrow_find_run(given.mask_row_data, to, given.mask_width, from, to)) {
        const int32_t x = from * state.samples_per_bit;
        image.row_data = given.row_data + static_cast<size_t>(x) * size;
        image.width = (to - from) * state.samples_per_bit;
        image.origin.column = given.origin.column + x;
        image.row = given.row;
        RETURN_IF_FAILED(send_image_data(ctx, &image, next));
    }
    return rip_status::ok;
}

// Each image row comes with the first of its mask rows, and is kept for the others.
rip_status draw_fine_runs(rip_context* ctx, mask_state& state, const image_record& given, dev_node* next) {
    image_record& image = state.image;
    const size_t size = sample_bytes(image);
    if (given.has_row)
        state.row.assign(given.row_data, given.row_data + static_cast<size_t>(given.width) * size);
    if (!given.has_mask_row || state.row.empty())
        return rip_status::ok;
    image.row = given.mask_row;
    image.origin.column = given.mask_origin.column;
    const double samples_per_bit = static_cast<double>(given.width) / given.mask_width;
    const image_columns seen = image_seen_columns(ctx, image.row_place(), given.mask_width);
    int32_t from, to = seen.first;
    while (bitrow_find_run(given.mask_row_data, to, seen.end, from, to)) {
        state.fine_run.resize(static_cast<size_t>(to - from) * size);
        with_pixel_size(size, [&](auto bytes) {
            uint8_t* sample = state.fine_run.data();
            for (int32_t x = from; x < to; ++x, sample += bytes)
                std::memcpy(sample, state.row.data() + static_cast<size_t>((x + 0.5) * samples_per_bit) * bytes, bytes);
        });
        image.row_data = state.fine_run.data();
        image.width = to - from;
        image.origin.column = given.mask_origin.column + from;
        RETURN_IF_FAILED(send_image_data(ctx, &image, next));
    }
    return rip_status::ok;
}

rip_status draw_mask_row(rip_context* ctx, mask_state& state, const image_record& given, dev_node* next) {
    image_record& image = state.image;
    if (given.has_mask_row)
        state.mask_row.assign(given.mask_row_data, given.mask_row_data + (given.mask_width + 7) / 8);
    if (given.has_row && !state.mask_row.empty()) {
        RETURN_IF_FAILED(end_piece(ctx, state, next));
        RETURN_IF_FAILED(gs_clipsave_core(ctx));
        state.clip_saved = true;
        RETURN_IF_FAILED(gs_newpath(ctx));
        // The mask row holds for whole image rows, and a band may begin with any of them. An upright one reaches into
        // the next, since pixels are rounded otherwise for clips than for images.
        const int32_t row = given.origin.row + given.row, rows_per_bit = static_cast<int32_t>(state.rows_per_bit);
        const bool slanted = given.orientation == image_orientation::general;
        const int32_t count = slanted ? rows_per_bit - row % rows_per_bit : rows_per_bit + 1;
        const auto first = static_cast<float>(row), covered = static_cast<float>(count);
        rip_matrix runs = state.mask_matrix;
        runs.c = state.image_matrix.c * covered;
        runs.d = state.image_matrix.d * covered;
        image.matrix.tx = runs.tx = state.image_matrix.tx + first * state.image_matrix.c;
        image.matrix.ty = runs.ty = state.image_matrix.ty + first * state.image_matrix.d;
        const image_row_place place{given.orientation, runs, {given.mask_origin.column, 0}};
        RETURN_IF_FAILED(path_add_mask_row(ctx, seen_part(ctx, {place, given.mask_width, state.mask_row.data()})));
        state.mask_row.clear();
        state.skips = !ctx->gs->has_current_point();
        if (!state.skips) {
            if (slanted)
                RETURN_IF_FAILED(leave_out_last_piece(ctx, state, ctx->gs->path));
            else // A single run mustn't be wider than it would be among others.
                RETURN_IF_FAILED(path_make_region(ctx, ctx->gs->path, true));
            RETURN_IF_FAILED(clip_with(ctx, ctx->gs->path, next));
            image.height = image.height0 = count;
            image.row = image.origin.row = 0;
            RETURN_IF_FAILED(begin_piece(ctx, state, next));
        }
    }
    if (state.skips || !state.has_begun || !given.has_row)
        return rip_status::ok;
    image.row_data = given.row_data;
    if (state.fills_gaps) {
        state.row.assign(given.row_data, given.row_data + static_cast<size_t>(given.width) * sample_bytes(given));
        fill_gaps(state, given);
        image.row_data = state.row.data();
    }
    const rip_status status = send_image_data(ctx, &image, next);
    ++image.row;
    return status;
}

rip_status collect_mask_rows(rip_context* ctx, mask_state& state, const image_record& given, dev_node* next) {
    image_record& image = state.image;
    if (given.has_row) {
        RETURN_IF_FAILED(draw_waiting_row(ctx, state, next));
        state.row.assign(given.row_data, given.row_data + static_cast<size_t>(given.width) * sample_bytes(given));
        image.row_data = state.row.data();
        state.row_waits = true;
        state.first_mask_row = state.next_mask_row;
        RETURN_IF_FAILED(gs_clipsave_core(ctx));
        state.clip_saved = true;
        RETURN_IF_FAILED(gs_newpath(ctx));
    }
    if (!given.has_mask_row)
        return rip_status::ok;
    const int32_t row = given.mask_origin.row + given.mask_row;
    if (state.first_mask_row == state.next_mask_row)
        state.first_mask_row = row;
    state.next_mask_row = row + 1;
    const image_row_place place{given.orientation, state.mask_matrix, {given.mask_origin.column, row}};
    return path_add_mask_row(ctx, seen_part(ctx, {place, given.mask_width, given.mask_row_data}));
}

// Adds the pixels that a mask row shows of an upright image row. Neighbours never both have the pixel between them.
rip_status add_pixels(rip_context* ctx, mask_state::kept_row& row, const mask_row& mask) {
    region* shown = nullptr;
    RETURN_IF_FAILED(mask_row_region(ctx, ctx->gs->clip->region, mask, shown));
    ps_owner pixels(ctx, shown);
    if (row.pixels)
        pixels = {ctx, region_union(ctx, row.pixels, shown, region_result::owned)};
    row.pixels = std::move(pixels);
    return row.pixels ? rip_status::ok : rip_status::VMerror;
}

// Draws the part of an image row that lies in a mask row, or keeps it to be drawn with the others.
rip_status draw_common_part(rip_context* ctx, mask_state& state, const image_record& given, mask_state::kept_row& row,
                            const mask_state::kept_row& mask, dev_node* next) {
    const auto row_start = static_cast<float>(row.number), mask_start = static_cast<float>(mask.number);
    const float from = std::max(row_start, mask_start * state.rows_per_bit),
                to = std::min(row_start + 1, (mask_start + 1) * state.rows_per_bit);
    const float least_part = std::min(state.rows_per_bit, 1.0F) / 1024;
    if (row.number < 0 || mask.number < 0 || to - from < least_part)
        return rip_status::ok;
    const rip_matrix& m = state.image_matrix;
    rip_matrix runs = state.mask_matrix;
    runs.tx = m.tx + from * m.c;
    runs.ty = m.ty + from * m.d;
    runs.c = (to - from) * m.c;
    runs.d = (to - from) * m.d;
    const image_row_place place{given.orientation, runs, {given.mask_origin.column, 0}};
    const mask_row bits = seen_part(ctx, {place, given.mask_width, mask.data.data()});
    if (place.lies_along_axes() && next->flags & dev_takes_regions && ctx->gs->clip->region)
        return add_pixels(ctx, row, bits);
    state.image.row_data = row.data.data();
    RETURN_IF_FAILED(gs_clipsave_core(ctx));
    state.clip_saved = true;
    RETURN_IF_FAILED(gs_newpath(ctx));
    // Neighbours mustn't both have the pixel between them.
    RETURN_IF_FAILED(add_mask_row(ctx, bits, place.lies_along_axes()));
    // The row covers its neighbours, too, so that it leaves no pixel of the clip out.
    return draw_row_in_runs(ctx, state, m, row_start - 1, 3, next);
}

// Each new row is drawn with those of the other kind that it meets.
rip_status draw_mixed_rows(rip_context* ctx, mask_state& state, const image_record& given, dev_node* next) {
    auto &rows = state.image_rows_kept, &masks = state.mask_rows_kept;
    const auto keep = [](std::array<mask_state::kept_row, 2>& kept, int32_t number, const uint8_t* data, size_t size,
                         size_t from, size_t end) {
        std::swap(kept[0], kept[1]);
        kept[0].number = number;
        kept[0].data.resize(size);
        std::copy(data + from, data + end, kept[0].data.data() + from);
    };
    if (given.has_row) {
        const image_columns seen = image_seen_columns(ctx, given.row_place(), given.width);
        const size_t size = sample_bytes(given);
        RETURN_IF_FAILED(draw_row_in_pixels(ctx, state, rows[1], next));
        keep(rows, given.origin.row + given.row, given.row_data, static_cast<size_t>(given.width) * size,
             static_cast<size_t>(seen.first) * size, static_cast<size_t>(seen.end) * size);
        for (const auto& mask : masks)
            RETURN_IF_FAILED(draw_common_part(ctx, state, given, rows[0], mask, next));
    }
    if (given.has_mask_row) {
        const size_t size = (static_cast<size_t>(given.mask_width) + 7) / 8;
        keep(masks, given.mask_origin.row + given.mask_row, given.mask_row_data, size, 0, size);
        for (auto& row : rows)
            RETURN_IF_FAILED(draw_common_part(ctx, state, given, row, masks[0], next));
    }
    return rip_status::ok;
}

rip_status mask_image_data(rip_context* ctx, image_record* given, dev_node* node) {
    auto& state = node->state<mask_state>();
    if (given->has_row) // devices in front convert the colour with the samples
        state.image.colour = given->colour;
    state.has_begun |= given->has_mask_row;
    switch (state.mode) {
    case mask_state::runs:
        return draw_runs(ctx, state, *given, node->next);
    case mask_state::fine_runs:
        return draw_fine_runs(ctx, state, *given, node->next);
    case mask_state::mask_rows:
        return draw_mask_row(ctx, state, *given, node->next);
    case mask_state::mixed_rows:
        return draw_mixed_rows(ctx, state, *given, node->next);
    default:
        return collect_mask_rows(ctx, state, *given, node->next);
    }
}

rip_status mask_image_end(rip_context* ctx, dev_node* node) {
    auto& state = node->state<mask_state>();
    rip_status status = draw_waiting_row(ctx, state, node->next);
    for (auto& row : state.image_rows_kept)
        if (!failed(status))
            status = draw_row_in_pixels(ctx, state, row, node->next);
    const rip_status ended = end_piece(ctx, state, node->next);
    if (!failed(status))
        status = ended;
    if (state.saved_path) {
        const rip_status restored = path_set_current(ctx, std::exchange(state.saved_path, {}));
        if (!failed(status))
            status = restored;
    }
    const rip_status removed = remove(ctx, node);
    return failed(status) ? status : removed;
}

} // namespace

const dev_class mask_device = {
    .name = "@mask",
    .flags = dev_filter,
    .state = 0,
    .image_begin = mask_image_begin,
    .image_end = mask_image_end,
    .image_data = mask_image_data,
    .open = mask_open,
    .close = mask_close,
};

} // namespace rip
