// What requests about transparency mean for a page.
#include "rip/graphics/transparency.h"

namespace rip {

// The other fields, such as alpha_is_shape and text_knockout, aren't asked, so a record may differ
// from the defaults and still be plain.
bool tr_is_plain(const tr_params& p) {
    return p.fill_alpha >= 1 && p.stroke_alpha >= 1 && p.soft_mask == 0 && p.mode == blend_mode::normal;
}

// The record is a copy, so the caller's stays as it was, and the fields that tr_is_plain ignores
// pass through.
tr_params tr_made_plain(tr_params params) {
    params.fill_alpha = params.stroke_alpha = 1;
    params.mode = blend_mode::normal;
    params.soft_mask = 0;
    return params;
}

bool tr_makes_transparent(const control_request& request) {
    if (request.code == control::softmasked_image)
        return true;
    // An isolated or knockout group isn't enough by itself: only a conversion or a soft mask
    // counts here.
    if (const auto* group = request.as<control::group_begin>())
        return group->flags & (tr_group_converts | tr_group_softmask);
    const auto* params = request.as<control::transparency_params>();
    return params && !tr_is_plain(*params);
}

bool tr_begins_mask(const control_request& request) {
    const auto* group = request.as<control::group_begin>();
    return group && group->flags & tr_group_softmask;
}

bool tr_begins_apart(const control_request& request) {
    const auto* group = request.as<control::group_begin>();
    return group && group->flags & (tr_group_isolated | tr_group_knockout | tr_group_of_page) &&
           !(group->flags & (tr_group_undeclared | tr_group_opaque));
}

} // namespace rip
