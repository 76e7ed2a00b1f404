#include "rip/displaylist/groups.h"

#include <utility>

namespace rip {

void recorded_groups::need_mask(int32_t id, dl_rows rows) {
    const auto mask = id ? masks.find(id) : masks.end();
    if (mask == masks.end())
        return;
    groups[mask->second].seen_through_until = next_number();
    // It may have been made in a group that has ended, and that a strip would skip together with it.
    for (uint32_t i = mask->second; i != no_group && !groups[i].is_open; i = groups[i].outer)
        groups[i].needed.join(rows);
}

void recorded_groups::add_mark(dl_rows reached) {
    if (!open.empty())
        groups[open.back().number].needed.join(reached);
    need_mask(params.soft_mask, reached);
}

void recorded_groups::follow(const control_request& request) {
    if (const auto* given = request.as<control::transparency_params>()) {
        params = *given;
    } else if (const auto* begun = request.as<control::group_begin>()) {
        // The first one may be the page's own, by which the devices know the others.
        const bool is_first = open.empty();
        const uint32_t number = next_number();
        groups.push_back({is_first ? dl_all_rows : dl_no_rows, is_first ? no_group : open.back().number, true});
        open.push_back({number, (begun->flags & tr_group_softmask) != 0, params});
        in_force = params = tr_made_plain(params);
    } else if (const auto* mask = request.as<control::group_end>(); mask && !open.empty()) {
        const open_group ended = open.back();
        open.pop_back();
        dl_rows& needed = groups[ended.number].needed;
        groups[ended.number].is_open = false;
        params = ended.outside;
        in_force.reset();
        if (ended.is_mask) { // Nothing is seen through it yet.
            masks[*mask] = ended.number;
            if (!open.empty())
                needed = dl_no_rows;
        } else {
            add_mark(needed);
        }
    } else if (const auto* step = request.as<control::softmasked_image>()) {
        if (*step == tr_image_step::mask)
            of_image = std::exchange(params, {});
        else if (of_image)
            params = *std::exchange(of_image, {});
        in_force = params;
    }
}

} // namespace rip
