// A piece is placed by its nearest neighbour, not by the group's first piece: the small errors with which drivers round
// the positions of their strips would add up otherwise.
#include "rip/images/mergegroups.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// The pixels of two pieces are alike when they differ by no more than this part of their size.
constexpr float same_size = 0.001F;
// Pieces that are shifted against each other leave holes, which cost as much as samples. Groups stop growing before
// they are nearly all holes.
constexpr int64_t most_pixels_for_each_sample = 16;

// One piece in the image space of another.
struct relation {
    rip_matrix matrix;
    float x0 = 0, y0 = 0, x1, y1;
    float pixel_width, pixel_height; // of the other, in device pixels
    bool finite;

    relation(const merge_piece& piece, const merge_piece& other)
        : x1(static_cast<float>(piece.width)), y1(static_cast<float>(piece.height)),
          pixel_width(std::hypot(other.matrix.a, other.matrix.b)),
          pixel_height(std::hypot(other.matrix.c, other.matrix.d)) {
        // Small images far from the origin keep their precision if the difference of the positions is taken first.
        rip_matrix from = piece.matrix, to = other.matrix;
        from.tx -= to.tx;
        from.ty -= to.ty;
        to.tx = to.ty = 0;
        mtx_concat_inverse(matrix, to, from);
        finite = mtx_transform_rect(matrix, x0, y0, x1, y1);
    }
    bool same_pixels() const {
        return finite && std::abs(std::abs(matrix.a) - 1) <= same_size && std::abs(matrix.b) <= same_size &&
               std::abs(std::abs(matrix.d) - 1) <= same_size && std::abs(matrix.c) <= same_size;
    }
};

void set_surroundings(merge_piece& piece, float reach) {
    float x0 = 0, y0 = 0, x1 = static_cast<float>(piece.width), y1 = static_cast<float>(piece.height);
    const bool finite = mtx_transform_rect(piece.matrix, x0, y0, x1, y1);
    const float margin = finite ? reach + 1 + same_size * std::max(x1 - x0, y1 - y0) : INFINITY;
    piece.left = x0 - margin;
    piece.top = y0 - margin;
    piece.right = x1 + margin;
    piece.bottom = y1 + margin;
}

// A scan comes as thousands of strips, and each is compared with all others: this test spares the matrices for most.
bool are_far_apart(const merge_piece& a, const merge_piece& b) {
    return a.bottom < b.top || b.bottom < a.top || a.right < b.left || b.right < a.left;
}

// Turns an interval round within [0, size).
void mirror(int64_t& low, int64_t& high, int64_t size) {
    const int64_t old_low = low;
    low = size - high;
    high = size - old_low;
}

// A piece whose place is given in the image space of `other`, as it lies in the grid in which `other` is placed.
merge_piece seen_from(const merge_piece& other, merge_piece piece) {
    merge_rect& r = piece.place;
    if (other.mirrored_x)
        mirror(r.x0, r.x1, other.width);
    if (other.mirrored_y)
        mirror(r.y0, r.y1, other.height);
    r = {r.x0 + other.place.x0, r.y0 + other.place.y0, r.x1 + other.place.x0, r.y1 + other.place.y0};
    piece.mirrored_x ^= other.mirrored_x;
    piece.mirrored_y ^= other.mirrored_y;
    return piece;
}

// The reverse: `piece` and `other` lie in one grid, and the result is placed in the image space of `other`.
merge_piece relative_to(const merge_piece& other, merge_piece piece) {
    merge_rect& r = piece.place;
    r = {r.x0 - other.place.x0, r.y0 - other.place.y0, r.x1 - other.place.x0, r.y1 - other.place.y0};
    merge_piece at_origin = other;
    at_origin.place = {0, 0, other.width, other.height};
    return seen_from(at_origin, piece);
}

bool has_room(const merge_group& group, const merge_rect& place) {
    return !group.bounds.meets(place) ||
           std::ranges::none_of(group.pieces, [&](const merge_piece& piece) { return piece.place.meets(place); });
}

bool is_dense(const merge_rect& bounds, int64_t area) {
    return bounds.width() * bounds.height() <= most_pixels_for_each_sample * area;
}

// Moves all pieces of `source` into `target`. One piece is placed in both, and so tells how the grids lie.
bool absorb(merge_group& target, const merge_piece& in_target, const merge_group& source,
            const merge_piece& in_source) {
    std::vector<merge_piece> moved;
    merge_rect bounds = target.bounds;
    for (const merge_piece& piece : source.pieces) {
        moved.push_back(seen_from(in_target, relative_to(in_source, piece)));
        if (!has_room(target, moved.back().place))
            return false;
        bounds = bounds.joined(moved.back().place);
    }
    if (!is_dense(bounds, target.area + source.area))
        return false;
    for (const merge_piece& piece : moved)
        target.add(piece);
    return true;
}

} // namespace

merge_rect merge_rect::joined(const merge_rect& other) const {
    return {std::min(x0, other.x0), std::min(y0, other.y0), std::max(x1, other.x1), std::max(y1, other.y1)};
}

void merge_group::add(const merge_piece& piece) {
    bounds = pieces.empty() ? piece.place : bounds.joined(piece.place);
    area += int64_t{piece.width} * piece.height;
    pieces.push_back(piece);
}

// The outermost pieces tell where the edges are. The first piece is never mirrored: it gave the grid its directions.
rip_matrix merge_group::matrix() const {
    const merge_piece& first = pieces.front();
    float x0 = 0, y0 = 0, x1 = 0, y1 = 0;
    for (const merge_piece& piece : pieces) {
        const relation r(piece, first);
        if (piece.place.x0 == bounds.x0)
            x0 = r.x0;
        if (piece.place.x1 == bounds.x1)
            x1 = r.x1;
        if (piece.place.y0 == bounds.y0)
            y0 = r.y0;
        if (piece.place.y1 == bounds.y1)
            y1 = r.y1;
    }
    const float across = (x1 - x0) / static_cast<float>(bounds.width());
    const float down = (y1 - y0) / static_cast<float>(bounds.height());
    rip_matrix result;
    mtx_concat(result, {across, 0, 0, down, x0, y0}, first.matrix);
    return result;
}

merge_table::merge_table(float tolerance) : reach(std::sqrt(tolerance)) {}

bool merge_table::overlaps(merge_piece piece) const {
    set_surroundings(piece, reach);
    // Strips may be thinner than the tolerance: half of one is an overlap in any case.
    const auto covers = [this](float low, float high, int32_t size, float pixel) {
        const float common = std::min(high, static_cast<float>(size)) - std::max(low, 0.0F);
        return common * pixel > reach + same_size || 2 * common > std::min(high - low, static_cast<float>(size));
    };
    for (const merge_group& group : groups)
        for (const merge_piece& other : group.pieces) {
            if (are_far_apart(piece, other))
                continue;
            const relation r(piece, other);
            if (!r.finite ||
                (covers(r.x0, r.x1, other.width, r.pixel_width) && covers(r.y0, r.y1, other.height, r.pixel_height)))
                return true;
        }
    return false;
}

// Above or below a neighbour a piece may be shifted by whole pixels. Beside it, it must have the same rows.
std::optional<merge_piece> merge_table::place_in(const merge_group& group, const merge_piece& piece) const {
    std::optional<merge_piece> best;
    float least_error = reach + same_size;
    for (const merge_piece& other : group.pieces) {
        if (are_far_apart(piece, other))
            continue;
        const relation r(piece, other);
        const auto consider = [&](int64_t x, int64_t y) {
            const float error = std::max(std::abs(r.x0 - static_cast<float>(x)) * r.pixel_width,
                                         std::abs(r.y0 - static_cast<float>(y)) * r.pixel_height);
            if (!(error < least_error))
                return;
            merge_piece placed = piece;
            placed.place = {x, y, x + piece.width, y + piece.height};
            placed.mirrored_x = r.matrix.a < 0;
            placed.mirrored_y = r.matrix.d < 0;
            placed = seen_from(other, placed);
            if (has_room(group, placed.place)) {
                best = placed;
                least_error = error;
            }
        };
        if (!r.same_pixels())
            continue;
        if (r.x1 > 0.5F && r.x0 < static_cast<float>(other.width) - 0.5F) {
            const bool flush = piece.width == other.width && std::abs(r.x0) * r.pixel_width <= reach;
            const int64_t x = flush ? 0 : std::llround(r.x0);
            consider(x, other.height);
            consider(x, -piece.height);
        }
        // Strips of few pixels may touch at their corners alone, and yet lie within the tolerance of the same rows.
        if (piece.height == other.height && 2 * std::abs(r.y0) < static_cast<float>(piece.height)) {
            consider(other.width, 0);
            consider(-piece.width, 0);
        }
    }
    if (best && !is_dense(group.bounds.joined(best->place), group.area + int64_t{piece.width} * piece.height))
        return std::nullopt;
    return best;
}

void merge_table::add(merge_piece piece, size_t format) {
    set_surroundings(piece, reach);
    std::optional<merge_piece> placed;
    size_t home = 0;
    for (size_t i = 0; i < groups.size(); ++i) {
        const std::optional<merge_piece> here = groups[i].format == format ? place_in(groups[i], piece) : std::nullopt;
        if (here && !placed) {
            placed = here;
            home = i;
            groups[i].add(*here);
        } else if (here && absorb(groups[home], *placed, groups[i], *here)) {
            groups.erase(groups.begin() + static_cast<std::ptrdiff_t>(i--));
        }
    }
    if (placed)
        return;
    merge_piece first = piece;
    first.place = {0, 0, piece.width, piece.height};
    groups.push_back({format, {}, {}});
    groups.back().add(first);
}

} // namespace rip
