/*
 * Turns the colour of the graphics state into colour operators of a PDF content stream.
 * dist_current_colour reads the colour record, converts it to the space that gets written and
 * applies any transfer function; dist_colour_sync then writes the result if it differs from what
 * the stream has in force. content.emitted holds the colour in force for each side, so it must
 * change together with the operators. dist_special_fill is the other way out, for shadings that
 * can be painted with sh. dist_colour_area hands the device slots and control requests of this
 * area to the distiller.
 */
#include "rip/distiller/colour/colour.h"

#include "rip/colour/cms.h"
#include "rip/distiller/colour/patterns.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/colour/rendering.h"
#include "rip/distiller/colour/requests.h"
#include "rip/graphics/gstate.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace rip {
namespace {

constexpr int colour_digits = 3;

// The spaces [/Pattern base] of uncoloured patterns, by their base.
struct pattern_spaces {
    // The key is the address of a space, so a dist_space must not move while the state refers to
    // it. One array object then serves every use of the same base.
    std::map<const dist_space*, dist_object*> objects;
};

// An indexed colour has one component, its table index, whatever the count says. The tints of a
// DeviceN colour are kept in an array of their own.
void read_components(const colour_record& colour, size_t count, dist_components& values) {
    if (colour.flags & cspace_indexed)
        values[0] = colour.index;
    else
        std::copy_n(colour.flags & cspace_devicen ? colour.dn_tints : colour.values, count, values.begin());
}

// A transfer function works on colour values, not on table indices, so an indexed colour first
// becomes a colour of its base. The look-up has to come before the space is replaced, because the
// table belongs to the indexed space.
void apply_transfer(const dist_applied_transfer& transfer, dist_colour& colour) {
    if (colour.space->kind == dist_space_kind::indexed) {
        colour.space->look_up(colour.values);
        colour.space = colour.space->base;
    }
    transfer.apply(*colour.space, colour.values);
}

// ----- operators

bool needs_space_operator(const dist_colour& colour) { return colour.pattern || colour.space->object; }

// Writes only the operand; dist_colour_sync adds CS or cs. A coloured pattern has no space and
// needs the bare name Pattern, while an uncoloured one needs the array that also names its base.
void emit_space(dist_content& content, const dist_colour& colour) {
    dist_state& state = content.state;
    if (!colour.space) {
        dist_emit(content, "/Pattern");
        return;
    }
    const dist_value value = dist_cspace_value(state, *colour.space);
    dist_object* object = value.object();
    if (colour.pattern) {
        dist_object*& known = state.part<pattern_spaces>().objects[colour.space];
        if (!known)
            known = &dist_obj_new(state, dist_array{dist_name{"Pattern"}, value});
        object = known;
    }
    dist_emit_resource(content, dist_resource::colour_space, *object, "CS");
}

// Plain device spaces are told apart by their number of components: 1 gives g, 3 gives rg, and the
// rest k. These operators set space and colour together, so no cs goes before them.
const char* colour_operator(const dist_colour& colour, bool stroke) {
    if (needs_space_operator(colour))
        return stroke ? "SCN\n" : "scn\n";
    if (colour.space->components() == 1)
        return stroke ? "G\n" : "g\n";
    if (colour.space->components() == 3)
        return stroke ? "RG\n" : "rg\n";
    return stroke ? "K\n" : "k\n";
}

// `shfill` fills the clip, or a rectangle around it.
bool covers_clip(rip_context* ctx, rip_path* path) {
    rip_path* clip = ctx->gs->clip;
    if (path == clip || path_equal(path, clip))
        return true;
    // Only for a rectangle does enclosing the clip's box mean enclosing the clip. The clip itself
    // may have any shape, because nothing outside it is painted.
    if (!path_is_rect(path))
        return false;
    path_stroke_outline(ctx, path);
    path_stroke_outline(ctx, clip);
    const device_box &outer = path->box, &inner = clip->box;
    return outer.x0 <= inner.x0 && outer.y0 <= inner.y0 && outer.x1 >= inner.x1 && outer.y1 >= inner.y1;
}

// ----- the device

// Damaged cells may be far larger than any page, and their pixels would take for ever.
bool clip_is_paintable(rip_context* ctx) {
    // This is 67,108,864 pixels; a box of 8192 by 8192 just passes.
    constexpr double most_pixels = 1 << 26;
    rip_path* clip = ctx->gs->clip;
    if (!clip)
        return false;
    path_stroke_outline(ctx, clip);
    const device_box& box = clip->box;
    // The sides are computed as doubles, since both the differences and their product could
    // overflow an integer for a huge box.
    return (double{box.x1} - box.x0) * (double{box.y1} - box.y0) <= most_pixels;
}

rip_status rendering_changed(rip_context*, dev_reason reason, dev_node* node) {
    dist_state& state = dist_content_of(node).state;
    return reason == reason_setup && state.writer ? dist_rendering_prepare(state) : rip_status::ok;
}

void fill_slots(dev_class& device) {
    device.halftone = rendering_changed;
    device.transfer = rendering_changed;
    // Marks find the pattern in the graphics state. Without this operation the engine would paint it itself, as it does
    // with the shadings of uncoloured cells, of which only the shape counts.
    device.pattern = [](rip_context* ctx, dev_reason, pattern_record* pattern, dev_node* node) {
        const bool counts_as_shape = pattern && pattern->shading && !dist_content_of(node).colour_allowed;
        return counts_as_shape && clip_is_paintable(ctx) ? dev_push_pattern(ctx, pattern, false, node) : rip_status::ok;
    };
}

// An empty result means that the request was not dealt with here. Capability and profile requests
// are answered only without a dom and with a writer.
std::optional<rip_status> colour_control(dist_content& content, const control_request& request) {
    if (!content.ctx->dom && content.state.writer) {
        // A PDF page asks for both.
        if (auto* affirmed = request.as<control::colour_capability, control::icc_for_cie>()) {
            *affirmed = 1;
            return rip_status::ok;
        }
        if (auto* profile = request.as<control::icc_register>()) {
            if (profile->length >= 128) // the length of its header
                profile->index = dist_profile_register(content.state, {reinterpret_cast<const char*>(profile->bytes),
                                                                       static_cast<size_t>(profile->length)});
            return rip_status::ok;
        }
    }
    const auto* space = request.as<control::colour_space_set>();
    if (!space || !content.state.writer)
        return std::nullopt;
    return dist_cspace_prepare(content.state, *space);
}

const dist_device_row colour_devices[] = {{"@patterndisplaylist", dist_pattern_device}, {}};

} // namespace

dist_colour dist_initial_colour(dist_state& state) { return {.space = &dist_plain_device_space(state, 1)}; }

// When colours aren't allowed, the result stays "unknown", which dist_colour_sync passes over
// without writing anything.
rip_status dist_current_colour(dist_content& content, dist_colour& colour) {
    const colour_record& current = content.ctx->gs->colour;
    colour = {};
    if (!content.colour_allowed)
        return rip_status::ok;
    if (current.is_pattern()) {
        RETURN_IF_FAILED(dist_pattern_capture(content, current.pattern, colour.pattern));
        // A pattern with paint type 1, a shading or an absent pattern needs no underlying colour.
        // Only an uncoloured tiling goes on, to read the colour that it is painted in.
        if (!current.pattern || !current.pattern->tiling || current.pattern->tiling->paint_type == 1)
            return rip_status::ok;
    }
    const dist_space* space = nullptr;
    RETURN_IF_FAILED(dist_cspace_capture(content.state, current, space));
    read_components(current, space->components(), colour.values);
    // The components are read in the job's space and must be converted before colour.space names
    // the written one, or values and space would not belong together. The transfer is then chosen
    // for the written space.
    space->convert(colour.values);
    colour.space = &space->written();
    const dist_applied_transfer* transfer = nullptr;
    RETURN_IF_FAILED(dist_transfer_to_apply(content.state, *colour.space, transfer));
    if (transfer)
        apply_transfer(*transfer, colour);
    return rip_status::ok;
}

rip_status dist_colour_sync(dist_content& content, dist_side side, const dist_colour& colour) {
    const bool stroke = side == dist_side::stroke;
    dist_colour& in_force = stroke ? content.emitted.stroke : content.emitted.fill;
    // A colour with neither space nor pattern is "unknown" and has no operator.
    if (colour == in_force || !content.colour_allowed || (!colour.space && !colour.pattern))
        return rip_status::ok;
    if (colour.space)
        dist_see_colours(content, *colour.space);
    // The space is written again when a pattern comes or goes, even over the same base, because
    // [/Pattern base] and base are different spaces. From one coloured pattern to the next both
    // spaces are null and no cs is needed.
    if (needs_space_operator(colour) && (colour.space != in_force.space || !colour.pattern != !in_force.pattern)) {
        emit_space(content, colour);
        dist_emit(content, stroke ? " CS " : " cs ");
    }
    // Operands go in the order that scn expects: the tints first, then the pattern's name. The
    // test above compares unrounded values, so two colours that differ only past the written
    // digits are both written.
    for (size_t i = 0; colour.space && i < colour.space->components(); ++i)
        dist_emit_real(content, colour.values[i], colour_digits);
    if (colour.pattern) {
        dist_emit_resource(content, dist_resource::pattern, *colour.pattern, "PT");
        dist_emit(content, " ");
    }
    dist_emit(content, colour_operator(colour, stroke));
    in_force = colour;
    return content.state.error;
}

rip_status dist_special_fill(dist_content& content, rip_path* path) {
    const colour_record& current = content.ctx->gs->colour;
    if (!current.is_pattern() || !content.colour_allowed)
        return rip_status::ok;
    if (!current.pattern) // the first colour of a Pattern space paints nothing
        return rip_status::handled;
    const shading_record* shading = current.pattern->shading;
    // The sh operator ignores a shading's Background, so a shading that has one is filled as a
    // pattern. The same goes for a path that leaves part of the clip uncovered, since sh would
    // paint beyond it.
    if (!shading || shading->has_background || !covers_clip(content.ctx, path))
        return rip_status::ok;
    RETURN_IF_FAILED(dist_see_shading(content, *shading));
    dist_object* object = nullptr;
    RETURN_IF_FAILED(dist_shading_capture(content.state, *current.pattern, object));
    // The matrix of the shading must apply to sh alone, so it is set between q and Q.
    dist_emit_q(content);
    dist_emit_concat_matrix(content, dist_to_stream(content, shading->matrix));
    // BX and EX let a reader that doesn't know sh skip it without an error.
    dist_emit(content, "BX");
    dist_emit_resource(content, dist_resource::shading, *object, "Sh");
    dist_emit(content, " sh EX\n");
    dist_emit_Q(content);
    return failed(content.state.error) ? content.state.error : rip_status::handled;
}

rip_status dist_colour_space_value(dist_content& content, ps_value space, dist_value& result) {
    const dist_space* record = nullptr;
    RETURN_IF_FAILED(dist_without_waiting(content.ctx, dist_cspace_resource(content.state, space, record)));
    result = dist_cspace_value(content.state, record->written());
    return content.state.error;
}

// The function is either a dictionary or an integer that the cache knows; an unknown integer gives
// undefined.
rip_status dist_function_value(dist_content& content, ps_value function, dist_value& result) {
    if (function.is_int()) { // a function that distmakeTTfunctionfordict has taken under this number
        const dist_value* known = dist_function_cache_find(content.state, function);
        if (!known)
            return rip_status::undefined;
        result = *known;
        return rip_status::ok;
    }
    return dist_function_capture_dict(content.state, function, result);
}

const dist_area dist_colour_area = {
    .fill_slots = fill_slots,
    .devices = colour_devices,
    .requests = dist_colour_requests,
    .control = colour_control,
};

} // namespace rip
