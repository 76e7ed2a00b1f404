// Where an image lies on the device, and which part of it the clip shows.
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/path.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

static void snap(float& scale, int32_t n) {
    const float length = std::abs(scale * static_cast<float>(n));
    if (std::trunc(length + 0.05F) != std::trunc(length))
        scale = std::round(scale * static_cast<float>(n)) / static_cast<float>(n);
}

// A rule that is drawn as an image must not fall between the centres of two pixels: it gets the one that its middle
// lies in.
static void widen_to_pixel(float& scale, float& start, int32_t n) {
    const float length = scale * static_cast<float>(n);
    if (length == 0 || std::abs(length) >= 1)
        return;
    const float pixel = std::floor(start + length / 2);
    scale = std::copysign(1 / static_cast<float>(n), scale);
    start = length > 0 ? pixel : pixel + 1;
}

void image_place(rip_context* ctx, image_record& image, int32_t width, int32_t height) {
    rip_matrix& m = image.matrix;
    image.orientation = image_orientation::general;
    const bool on_pixels = !ctx->capture; // a page model keeps the exact size
    if (ctx->gs->device_flags & dev_keeps_geometry) {
        // Nothing moves, and there are no rows of pixels to lie along.
    } else if (m.b == 0 && m.c == 0) {
        if (on_pixels) {
            widen_to_pixel(m.a, m.tx, width);
            widen_to_pixel(m.d, m.ty, height);
        }
        snap(m.a, width);
        snap(m.d, height);
        image.orientation = image_orientation::rows;
    } else if (m.a == 0 && m.d == 0) {
        if (on_pixels) {
            widen_to_pixel(m.b, m.ty, width);
            widen_to_pixel(m.c, m.tx, height);
        }
        snap(m.b, width);
        snap(m.c, height);
        image.orientation = image_orientation::columns;
    }
    rip_matrix placed = m;
    image.outline = path_make_device_rect_snap(ctx, placed, 0, 0, width, height).release();
}

// The samples in the clip's box, which is grown by `pixels` on each side.
static image_window samples_in_clip(rip_context* ctx, const rip_matrix& m, int32_t width, int32_t height,
                                    int32_t margin, float pixels) {
    const image_window all{0, width, 0, height};
    rip_path* clip = ctx->gs->clip;
    if (!clip || !(ctx->gs->device_chain->flags & dev_culls) || m.a * m.d - m.b * m.c == 0)
        return all;
    path_stroke_outline(ctx, clip);
    const device_box& box = clip->box;
    rip_matrix inverse;
    mtx_invert(inverse, m);
    float x0 = INFINITY, x1 = -INFINITY, y0 = INFINITY, y1 = -INFINITY;
    for (float x : {box.x0 - pixels, box.x1 + pixels})
        for (float y : {box.y0 - pixels, box.y1 + pixels}) {
            const auto [u, v] = mtx_point(inverse, {x, y});
            x0 = std::min(x0, u);
            x1 = std::max(x1, u);
            y0 = std::min(y0, v);
            y1 = std::max(y1, v);
        }
    const auto w = static_cast<float>(width), h = static_cast<float>(height);
    if (x1 < 0 || x0 > w || y1 < 0 || y0 > h)
        return {};
    const auto low = [margin](float v, float most) {
        return std::max(static_cast<int32_t>(std::clamp(v, 0.0F, most)) - margin, 0);
    };
    const auto high = [margin](float v, int32_t size) {
        return std::min(static_cast<int32_t>(std::ceil(std::clamp(v, 0.0F, static_cast<float>(size)))) + margin, size);
    };
    return {low(x0, w), high(x1, width), low(y0, h), high(y1, height)};
}

image_window image_visible_part(rip_context* ctx, const rip_matrix& m, int32_t width, int32_t height, int32_t margin) {
    return samples_in_clip(ctx, m, width, height, margin, 0);
}

image_window image_rendered_part(rip_context* ctx, const image_record& image, int32_t width, int32_t height,
                                 int32_t margin, bool has_mask) {
    // A clip lets every pixel through that it touches, and the centre of such a pixel may lie outside it.
    image_window part = samples_in_clip(ctx, image.matrix, width, height, margin, 1);
    if (has_mask && image.orientation == image_orientation::general) {
        part.x0 -= part.x0 % mask_piece_columns;
        part.x1 += std::min((mask_piece_columns - part.x1 % mask_piece_columns) % mask_piece_columns, width - part.x1);
    }
    return part;
}

image_columns image_seen_columns(rip_context* ctx, const image_row_place& place, int32_t count) {
    path_stroke_outline(ctx, ctx->gs->clip);
    return image_seen_columns(ctx->gs->clip->box, place, count);
}

image_columns image_seen_columns(const device_box& clip, const image_row_place& place, int32_t count, int32_t rows) {
    // These are seen, too, if only through rounding and smoothing.
    constexpr double pixels = 2, samples = 4, rows_beside = 2;
    const rip_matrix& m = place.matrix;
    double first = 0, end = count;
    const auto limit = [&](double along, double across, double origin, double low, double high) {
        if (along == 0)
            return;
        const auto [near, far] =
            std::minmax({across * (place.first.row - rows_beside), across * (place.first.row + rows + rows_beside)});
        const auto [from, to] =
            std::minmax({(low - pixels - origin - far) / along, (high + pixels - origin - near) / along});
        first = std::max(first, from - samples - place.first.column);
        end = std::min(end, to + samples - place.first.column);
    };
    limit(m.a, m.c, m.tx, clip.x0, clip.x1);
    limit(m.b, m.d, m.ty, clip.y0, clip.y1);
    if (!(first < end))
        return {};
    return {static_cast<int32_t>(first), static_cast<int32_t>(std::ceil(end))};
}

// The pixels that a row which lies along the axes covers, across its length.
static std::pair<int32_t, int32_t> pixels_of_row(const image_row_place& place) {
    const bool rows = place.orientation == image_orientation::rows;
    const float step = rows ? place.matrix.d : place.matrix.c, origin = rows ? place.matrix.ty : place.matrix.tx;
    return std::minmax(
        {image_row_edge(place.first.row, step, origin), image_row_edge(place.first.row + 1, step, origin)});
}

bool image_row_is_shown(const image_row_place& place) {
    const auto [low, high] = pixels_of_row(place);
    return low < high;
}

bool image_row_is_seen(const device_box& clip, const image_row_place& place) {
    const bool rows = place.orientation == image_orientation::rows;
    const auto [low, high] = pixels_of_row(place);
    // The clip lets every pixel through that it touches.
    const float from = std::floor(rows ? clip.y0 : clip.x0), to = std::ceil(rows ? clip.y1 : clip.x1);
    if (low == high)
        return false;
    return static_cast<float>(high) > from && static_cast<float>(low) < to;
}

rip_matrix image_matrix_from(rip_matrix m, sample_position first) {
    const auto x = static_cast<float>(first.column), y = static_cast<float>(first.row);
    m.tx += x * m.a + y * m.c;
    m.ty += x * m.b + y * m.d;
    return m;
}

} // namespace rip
