// What requests about transparency mean for a page.
#include "rip/graphics/transparency.h"

namespace rip {

const tr_group_params* tr_begun_group(control request, const void* data, int64_t size) {
    return request == control::group_begin && size == sizeof(tr_group_params)
               ? static_cast<const tr_group_params*>(data)
               : nullptr;
}

bool tr_is_plain(const tr_params& p) {
    return p.fill_alpha >= 1 && p.stroke_alpha >= 1 && p.soft_mask == 0 && p.mode == blend_mode::normal;
}

tr_params tr_made_plain(tr_params params) {
    params.fill_alpha = params.stroke_alpha = 1;
    params.mode = blend_mode::normal;
    params.soft_mask = 0;
    return params;
}

bool tr_makes_transparent(control request, const void* data, int64_t size) {
    if (request == control::softmasked_image)
        return true;
    if (const tr_group_params* group = tr_begun_group(request, data, size))
        return group->flags & (tr_group_converts | tr_group_softmask);
    return request == control::transparency_params && data && size == sizeof(tr_params) &&
           !tr_is_plain(*static_cast<const tr_params*>(data));
}

bool tr_begins_mask(control request, const void* data, int64_t size) {
    const tr_group_params* group = tr_begun_group(request, data, size);
    return group && group->flags & tr_group_softmask;
}

bool tr_begins_apart(control request, const void* data, int64_t size) {
    const tr_group_params* group = tr_begun_group(request, data, size);
    return group && group->flags & (tr_group_isolated | tr_group_knockout | tr_group_of_page) &&
           !(group->flags & (tr_group_undeclared | tr_group_opaque));
}

} // namespace rip
