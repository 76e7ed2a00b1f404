#include "rip/distiller/device/repeats.h"

#include "rip/graphics/path.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Longer paths are seldom repeated.
constexpr uint32_t most_segments = 64;
// A run begins at this credit and ends at none, so that a few equal rules in a table stay as they are.
constexpr int credit_to_begin = 16, most_credit = 256;
// Readers add the moves up in single precision. A new level now and then keeps their error from growing.
constexpr int most_moves = 64;
// One more level must stay within the 28 that old readers and PDF/A allow.
constexpr size_t most_open_levels = 27;
// Within this distance from the stream's origin, differences have no more digits than numbers are written with.
constexpr double farthest = 5000;

} // namespace

bool dist_repeats::is_repeat(const rip_path& path, dist_point start) {
    uint32_t hash = path.count;
    const auto add = [&hash](double distance) {
        hash = (hash + static_cast<uint32_t>(std::llround(distance * 1000))) * 0x9E3779B1U;
        hash ^= hash >> 15;
    };
    for (uint32_t i = 0; i < path.count; ++i)
        if (path.ops[i] == path_op::line || path.ops[i] == path_op::curve) {
            const dist_point end = dist_written_point(content, {path.slots[i].x1, path.slots[i].y1});
            add(end.x - start.x);
            add(end.y - start.y);
        }
    return std::exchange(shapes[hash % shapes.size()], hash) == hash;
}

void dist_repeats::move_origin(dist_point to) {
    if (origin && moves == most_moves) {
        dist_emit(content, "Q\n");
        origin.reset();
    }
    if (!origin) {
        dist_emit(content, "q\n");
        origin.emplace();
        moves = 0;
    }
    dist_emit(content, "1 0 0 1 ");
    dist_emit_difference(content, to, *origin);
    dist_emit(content, "cm\n");
    origin = to;
    ++moves;
}

std::optional<dist_point> dist_repeats::begin_path(const rip_path& path) {
    if (content.data->size() != end_of_last_path) { // Something else was written, and has closed the level.
        origin.reset();
        credit = 0;
    }
    const dist_point start =
        path.empty() ? dist_point{} : dist_written_point(content, {path.slots->x0, path.slots->y0});
    const bool repeats = !path.empty() && path.count <= most_segments && is_repeat(path, start);
    credit = std::clamp(credit + (repeats ? 1 : -1), 0, most_credit);
    const bool fits = !path.empty() && std::fabs(start.x) < farthest && std::fabs(start.y) < farthest &&
                      content.saved.size() <= most_open_levels;
    if (!fits || credit < (origin ? 1 : credit_to_begin)) {
        origin.reset(); // The path's first word closes the level.
        return std::nullopt;
    }
    content.origin_is_shifted = false; // What is written until end_path belongs into the level.
    move_origin(start);
    return origin;
}

void dist_repeats::end_path() {
    content.origin_is_shifted = origin.has_value();
    end_of_last_path = content.data->size();
}

} // namespace rip
