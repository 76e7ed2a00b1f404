// Keeps the clips of a page description that is being written in line with the engine's.
//
// Such a description can narrow its clip at any time, but widen it only by closing a level that was opened before. The
// follower goes by the history that clips carry under dev_keeps_geometry, so it needs to hear of no gsave, grestore,
// initclip or restore: ask it before each mark.
#pragma once

#include "rip/graphics/path.h"

#include <vector>

namespace rip {

class clip_follower {
public:
    struct writer {
        virtual void open_level() = 0;
        virtual void close_level() = 0;
        // The shape may have a region in place of segments, or nothing at all.
        virtual void clip(const rip_path* shape, fill_rule rule) = 0;

    protected:
        ~writer() = default;
    };

    // `outside` is a clip that is already in force around the description, and is therefore not written. It may be
    // null.
    clip_follower(rip_context* ctx, rip_path* outside);
    clip_follower(const clip_follower&) = delete;
    clip_follower& operator=(const clip_follower&) = delete;

    rip_path* outside() const { return base; }
    // When this is true, `follow` writes nothing.
    bool in_force(const rip_path* clip) const { return clip == current; }
    // Closes and opens levels until the description's clip is `clip`.
    void follow(rip_path* clip, writer& out);
    void close_all(writer& out);

private:
    void close_one(writer& out);

    rip_context* context;
    ps_owner<rip_path*> base, current;
    std::vector<ps_owner<rip_path*>> levels; // Each open level has reached one of these clips.
};

} // namespace rip
