// Plain stand-ins for functions that other folders are still to write: the linker prefers theirs. Each row goes when
// the real one has come.
#include "rip/colour/cie.h"
#include "rip/colour/cms.h"
#include "rip/displaylist/list.h"
#include "rip/graphics/gstate.h"
#include "rip/images/image.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>

namespace rip {

// ----- colour: CIE-based components as if they were device components

[[gnu::weak]] rip_status cie_check_space(rip_context*, ps_value, int) { return rip_status::ok; }
[[gnu::weak]] void cie_component_ranges(rip_context*, ps_value, int, float*) {}
[[gnu::weak]] rip_status cie_colour_render(rip_context* ctx, colour_record& colour, std::span<const float> values,
                                           int code, ps_value, bool overprint, bool overprint_mode) {
    const size_t n = code & cspace_ncomps;
    for (size_t i = 0; i < n; ++i) {
        colour.values[i] = i < values.size() ? values[i] : 0;
        colour.levels[i] = level_of(n == 4 ? 1 - colour.values[i] : colour.values[i]);
    }
    return colour_derive_levels(ctx, colour, static_cast<uint32_t>(n), overprint, overprint_mode);
}
[[gnu::weak]] bool colour_colorants_test(rip_context*, const colour_record&) { return false; }
[[gnu::weak]] bool colour_needs_separation(rip_context*, const image_record&) { return false; }

// ----- images and blends

[[gnu::weak]] rip_status image_merge_decide(rip_context*, image_record*, dev_node*) { return rip_status::ok; }
[[gnu::weak]] rip_status blend_render(rip_context*, const blend_params&, dev_node*) { return rip_status::ok; }
[[gnu::weak]] rip_status blend_render_shaped(rip_context*, const blend_params&, float, dev_node*) {
    return rip_status::ok;
}
[[gnu::weak]] rip_status cms_setup_from_request(rip_context*, ps_dict*, bool, int32_t& converts) {
    converts = -1;
    return rip_status::ok;
}

[[gnu::weak]] rip_status image_setup(rip_context* ctx, int, ps_value, colour_record*, bool) {
    constexpr std::string_view text = "%%[ Warning: an image is left out ]%%\n";
    rip_host_message(ctx, text.data(), text.size());
    return rip_status::ok;
}

} // namespace rip
