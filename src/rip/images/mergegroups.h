// Which images lie edge to edge, and where each lies in the one image that they make.
#pragma once

#include "rip/graphics/matrix.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace rip {

// Pixels from (x0, y0) up to, but without, (x1, y1).
struct merge_rect {
    int64_t x0, y0, x1, y1;

    int64_t width() const { return x1 - x0; }
    int64_t height() const { return y1 - y0; }
    bool meets(const merge_rect& other) const {
        return x0 < other.x1 && other.x0 < x1 && y0 < other.y1 && other.y0 < y1;
    }
    merge_rect joined(const merge_rect& other) const;
};

struct merge_piece {
    rip_matrix matrix; // It leads from the samples to device space.
    int32_t width, height;
    int64_t spool_offset; // Its first row lies here in the spool.

    // This is its place in the grid of its group. It is mirrored when its columns or rows run against the grid's.
    merge_rect place{};
    bool mirrored_x = false, mirrored_y = false;
    // The part of device space in which it can touch another piece. The table sets it.
    float left = 0, top = 0, right = 0, bottom = 0;
};

struct merge_group {
    size_t format; // This is the caller's number for a kind of samples. Only pieces of one format are merged.
    std::vector<merge_piece> pieces;
    merge_rect bounds;
    int64_t area = 0; // The pieces cover this many pixels.

    bool has_holes() const { return area != bounds.width() * bounds.height(); }
    // The matrix maps the samples of the merged image to device space.
    rip_matrix matrix() const;
    void add(const merge_piece& piece);
};

class merge_table {
public:
    // Edges count as touching when the square of their distance in device pixels is at most `tolerance`.
    explicit merge_table(float tolerance);

    // True if the piece would cover a part of an earlier one: those must be drawn first.
    bool overlaps(merge_piece piece) const;
    // Adds the piece to the groups that it touches, which become one, or begins a new group with it.
    void add(merge_piece piece, size_t format);

    std::vector<merge_group> groups; // They are in the order of their first pieces.

private:
    float reach; // It is measured in device pixels.

    std::optional<merge_piece> place_in(const merge_group& group, const merge_piece& piece) const;
};

} // namespace rip
