#include "rip/distiller/colour/colour.h"

#include "rip/distiller/areas.h"
#include "rip/graphics/gstate.h"

#include <algorithm>

namespace rip {

dist_colour dist_initial_colour(dist_state&) { return {.components = 1}; }

rip_status dist_current_colour(dist_content& content, dist_colour& colour) {
    const colour_record& current = content.ctx->gs->colour;
    colour = {.components = static_cast<int32_t>(current.flags & cspace_ncomps)};
    if ((current.flags & cspace_code) <= cspace_cmyk) {
        std::copy_n(current.values, colour.components, colour.values);
        return rip_status::ok;
    }
    colour.components = 3;
    for (int i = 0; i < 3; ++i)
        colour.values[i] = static_cast<float>(current.derived[colorant_red + i]) / level_full_light;
    return rip_status::ok;
}

rip_status dist_colour_sync(dist_content& content, dist_side side, const dist_colour& colour) {
    static constexpr const char* operators[2][5] = {{"", "g\n", "", "rg\n", "k\n"}, {"", "G\n", "", "RG\n", "K\n"}};
    dist_colour& in_force = side == dist_side::fill ? content.emitted.fill : content.emitted.stroke;
    if (in_force == colour)
        return rip_status::ok;
    in_force = colour;
    for (int i = 0; i < colour.components; ++i)
        dist_emit_real(content, colour.values[i]);
    dist_emit(content, operators[side == dist_side::stroke][colour.components]);
    return rip_status::ok;
}

rip_status dist_special_fill(dist_content&, rip_path*, bool) { return rip_status::ok; }

rip_status dist_rendering_entries(dist_content&, const dist_dict*& entries) {
    entries = nullptr;
    return rip_status::ok;
}

rip_status dist_colour_space_value(dist_content& content, ps_value space, dist_value& result) {
    return dist_value_from(content.ctx, space, result);
}

rip_status dist_function_value(dist_content& content, ps_value function, dist_value& result) {
    return dist_value_from(content.ctx, function, result);
}

const dist_area dist_colour_area = {};

} // namespace rip
