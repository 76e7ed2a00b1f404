// Paths that repeat a shape. Plans and maps draw hatches, dots and symbols as thousands of equal small paths, and in
// absolute coordinates each of them is new to the compressor. So a run of such paths moves the origin along instead:
//
//     q
//     1 0 0 1 741.92 1131.7 cm  0 0 m 3 3 l S
//     1 0 0 1 0 -0.36 cm        0 0 m 3 3 l S
//     1 0 0 1 0 -0.36 cm        0 0 m 3 3 l S
//     Q
//
// All numbers are differences of rounded coordinates, so they add up to just what would be written otherwise.
#pragma once

#include "rip/distiller/device/content.h"

#include <optional>

namespace rip {

class dist_repeats {
public:
    explicit dist_repeats(dist_content& owner) : content(owner) {}

    // Call this before a path is written and painted. If it returns a point, it has moved the origin there.
    std::optional<dist_point> begin_path(const rip_path& path);
    // Call this after the operator that paints the path.
    void end_path();

private:
    bool is_repeat(const rip_path& path, dist_point start);
    void move_origin(dist_point to);

    dist_content& content;
    // These are the hashes of recent shapes, each in the place that its low bits choose.
    std::array<uint32_t, 1024> shapes{};
    // The credit grows with each repeated shape of the run, and shrinks with each new one.
    int credit = 0;
    int64_t end_of_last_path = -1;    // This is an offset in the stream's data.
    std::optional<dist_point> origin; // It has a value while the origin is shifted.
    int moves = 0;                    // This counts the moves since the level was opened.
};

} // namespace rip
