#include "rip/graphics/clipfollower.h"

#include <algorithm>
#include <utility>

namespace rip {
namespace {

// Beyond this many, new clips join the innermost level: readers limit how deeply levels nest.
constexpr size_t most_levels = 12;

// Programs often leave a clip only to set the same one again.
bool same_clip(const rip_path* a, const rip_path* b) {
    return a == b || (a->clip_outer == b->clip_outer && a->clip_shape_rule == b->clip_shape_rule &&
                      !a->clip_shape->empty() && path_equal(a->clip_shape, b->clip_shape));
}

} // namespace

clip_follower::clip_follower(rip_context* ctx, rip_path* outside) : context(ctx), base(ps_share(ctx, outside)) {}

void clip_follower::close_one(writer& out) {
    out.close_level();
    levels.pop_back();
}

void clip_follower::follow(rip_path* clip, writer& out) {
    if (in_force(clip))
        return;
    // Back through the history to a clip that some level has reached.
    std::vector<rip_path*> missing;
    size_t kept = 0;
    for (rip_path* step = clip; step != base && step->clip_shape && kept == 0; step = step->clip_outer) {
        const auto level = std::ranges::find_if(levels, [step](const rip_path* l) { return same_clip(l, step); });
        if (level == levels.end()) {
            missing.push_back(step);
        } else {
            kept = static_cast<size_t>(level - levels.begin()) + 1;
            *level = ps_share(context, step);
        }
    }
    while (levels.size() > kept)
        close_one(out);

    for (size_t i = missing.size(); i-- > 0;) {
        rip_path* step = missing[i];
        if (levels.size() < most_levels) {
            out.open_level();
            levels.emplace_back();
        }
        levels.back() = ps_share(context, step);
        out.clip(step->clip_shape, step->clip_shape_rule);
    }
    current = ps_share(context, clip);
}

void clip_follower::close_all(writer& out) {
    while (!levels.empty())
        close_one(out);
    current = {};
}

} // namespace rip
