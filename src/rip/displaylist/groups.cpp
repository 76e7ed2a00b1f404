#include "rip/displaylist/groups.h"

#include <utility>

namespace rip {

void recorded_groups::need_mask(int32_t id, dl_rows rows) {
    if (const auto mask = id ? masks.find(id) : masks.end(); mask != masks.end())
        needed[mask->second].join(rows);
}

void recorded_groups::add_mark(dl_rows reached) {
    if (!open.empty())
        needed[open.back().number].join(reached);
    need_mask(params.soft_mask, reached);
}

void recorded_groups::follow(const control_request& request) {
    if (const auto* given = request.as<control::transparency_params>()) {
        params = *given;
    } else if (const auto* begun = request.as<control::group_begin>()) {
        open.push_back({next_number(), (begun->flags & tr_group_softmask) != 0, params});
        // The first one may be the page's own, by which the devices know the others.
        needed.push_back(open.size() == 1 ? dl_all_rows : dl_no_rows);
        in_force = params = tr_made_plain(params);
    } else if (const auto* mask = request.as<control::group_end>(); mask && !open.empty()) {
        const open_group ended = open.back();
        open.pop_back();
        params = ended.outside;
        in_force.reset();
        if (ended.is_mask) { // Nothing is seen through it yet.
            masks[*mask] = ended.number;
            if (!open.empty())
                needed[ended.number] = dl_no_rows;
        } else {
            add_mark(needed[ended.number]);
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
