// Spaces, transfer functions and screens are captured when the job sets them, so nobody has to ask for that; these
// requests do the same on demand.
#include "rip/distiller/colour/requests.h"

#include "rip/colour/colour.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/colour/rendering.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <cmath>
#include <utility>

namespace rip {
namespace {

struct image_space_override {
    // A holder, because the space has to outlive its place on the operand stack.
    ps_holder space;
};

rip_status need(rip_context* ctx, int operands) {
    return ps_has_operands(ctx, operands) ? rip_status::ok : rip_status::stackunderflow;
}

rip_status replace_operands(rip_context* ctx, int operands, const dist_value& result) {
    // The value is made while the operands are still there, so a failure leaves the stack as it
    // was. With 0 operands this only pushes, for callers that have already taken theirs off.
    const ps_value value = dist_value_to_ps(ctx, result);
    if (value.is_error())
        return value.status();
    ps_pop(ctx, operands);
    return ps_push(ctx, value);
}

// Takes the top operand off the stack, where the procedures that `work` runs must not find it.
rip_status prepare_operand(rip_context* ctx, const std::function<rip_status(ps_value)>& work) {
    // Once off the stack, the operand may have no other owner. The holder bridges the time until
    // `dist_prepare` has its own share in the frame; the bare value in the lambda relies on these
    // two. The caller must have made sure that there is an operand.
    const ps_holder operand(ctx, *ctx->op--);
    return dist_prepare(ctx, operand.get(), [work, subject = operand.get()] { return work(subject); });
}

// ----- colour spaces

rip_status set_image_colour_space(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(need(ctx, 1));
    ps_holder& space = content.part<image_space_override>().space;
    // Cleared before the type is checked, so a wrong operand leaves the images without a space of
    // their own rather than with the previous one. For null, nothing more is to be done.
    space = {};
    if (ctx->op->is_null()) {
        ps_pop(ctx);
        return rip_status::ok;
    }
    if (!ps_is_array(*ctx->op) || cspace_classify(ctx, *ctx->op) < 0)
        return rip_status::typecheck;
    // Taken off the stack before the space is prepared, as that may run procedures, which must not
    // find it there.
    space = {ctx, *ctx->op--};
    return dist_cspace_prepare(content.state, space);
}

rip_status get_image_colour_space(dist_content& content) {
    // No space is given as null, which `dist_set_image_colour_space` takes to mean the same. So a
    // procedure can fetch the value and later hand it back unchanged.
    const ps_value space = dist_image_colour_space(content);
    return ps_push_ref(content.ctx, space ? space : ps_null);
}

// The operands are the array and, on top, a name. The class of the name decides whether this is a
// CIE-based space; the array only has to be an array.
rip_status capture_cie(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(need(ctx, 2));
    const int code = ctx->op->is_name() ? cspace_classify(ctx, *ctx->op) : -1;
    // The sign is tested before the bit, because -1 has all bits set and would pass for a
    // CIE-based space.
    if (code < 0 || !(code & cspace_cie) || !ps_is_array(ctx->op[-1]))
        return rip_status::typecheck;
    ps_pop(ctx);
    const ps_holder space(ctx, *ctx->op--);
    return dist_cspace_prepare(content.state, space.get());
}

rip_status capture_colour_space_now(dist_content& content) {
    return dist_cspace_prepare(content.state, content.ctx->gs->colour.space);
}

rip_status have_colour_space(dist_content& content) {
    RETURN_IF_FAILED(need(content.ctx, 1));
    return replace_operands(content.ctx, 1, dist_cspace_known(content.state, *content.ctx->op));
}

// Replaces the space on the stack by what `answer` says of it.
template<dist_value answer(const dist_space&)> rip_status ask_space(dist_content& content) {
    RETURN_IF_FAILED(need(content.ctx, 1));
    if (cspace_classify(content.ctx, *content.ctx->op) < 0)
        return rip_status::typecheck;
    // The operand is already gone when the space is captured, hence the 0 for `replace_operands`.
    // Nothing is pushed before the capture is done, so after `again` the answer doesn't end up on
    // the stack twice.
    return prepare_operand(content.ctx, [&state = content.state](ps_value given) {
        const dist_space* space = nullptr;
        RETURN_UNLESS_OK(dist_cspace_resource(state, given, space));
        return replace_operands(state.ctx, 0, answer(*space));
    });
}
dist_value input_range(const dist_space& space) { return dist_ranges_array(space.target); }
dist_value original_input_range(const dist_space& space) { return dist_ranges_array(space.source); }
// True as soon as one range differs: for 0 to 100 that became 0 to 1, but not for 0 to 1 that
// stayed so.
dist_value was_remapped(const dist_space& space) { return space.source != space.target; }

rip_status set_colour_rendering(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(need(ctx, 1));
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    // Only the intent is taken from the dictionary. A string is turned into a name first; if the
    // entry is missing or of another type, the intent of the graphics state stays.
    const ps_value intent = dist_ps_get(ctx, ctx->op->as<ps_dict>(), "RenderingIntent");
    if (const ps_value name = ps_is_string(intent) ? ps_to_name(ctx, intent) : intent; name.is_name())
        ctx->gs->rendering_intent = name.literal();
    ps_pop(ctx);
    return rip_status::ok;
}

// ----- functions

template<rip_status capture(dist_state&, ps_value, dist_value&)> rip_status capture_procedure(dist_content& content) {
    RETURN_IF_FAILED(need(content.ctx, 1));
    if (!ps_is_procedure(*content.ctx->op))
        return rip_status::typecheck;
    return prepare_operand(content.ctx, [&state = content.state](ps_value procedure) {
        // The capture itself is what the request is for, so the value is dropped and nothing goes
        // back on the stack.
        dist_value unused;
        return capture(state, procedure, unused);
    });
}

// The function that a string of samples stands for, by what it is for.
dist_sampled_function sampled_function_of(std::string_view kind, std::string_view samples) {
    // A spot function has two inputs, x and y, with 33 points each, which makes 33 × 33 = 1089
    // bytes. The other kinds have one input and as many points as the string has bytes.
    if (kind == "SpotFunction")
        return {{{-1, 1}, {-1, 1}}, {{-1, 1}}, 33, 8, std::string(samples)};
    // Undercolour removal can also be negative: byte 0 stands for -1 and byte 255 for 1. For the
    // other kinds byte 0 stands for 0.
    const float least = kind == "UCR" ? -1 : 0;
    return {{{0, 1}}, {{least, 1}}, static_cast<int32_t>(samples.size()), 8, std::string(samples)};
}

// kind source function distsetfunction -
rip_status set_function(dist_content& content) {
    // The operands are popped only at the end, so that they are still there after an error.
    rip_context* ctx = content.ctx;
    dist_state& state = content.state;
    RETURN_IF_FAILED(need(ctx, 3));
    const ps_value given = *ctx->op;
    if (!ctx->op[-2].is_name())
        return rip_status::typecheck;
    const std::string_view kind = ps_name_chars(ctx, ctx->op[-2]);
    dist_value function;
    if (given.is_name()) {
        function = dist_name{std::string(ps_name_chars(ctx, given))};
    } else if (ps_is_string(given)) {
        const dist_sampled_function table = sampled_function_of(kind, given.as<ps_string>()->text());
        // Identity as a name is a form for transfer functions alone; the other kinds are written
        // as samples even if they change nothing.
        RETURN_IF_FAILED(kind.starts_with("TR") ? dist_transfer_value(state, table, function)
                                                : dist_function_capture_sampled(state, table, function));
    } else {
        RETURN_IF_FAILED(dist_function_capture_dict(state, given, function));
    }
    RETURN_IF_FAILED(dist_rendering_override(state, kind, function));
    ps_pop(ctx, 3);
    return rip_status::ok;
}

rip_status read_ranges(ps_value array, std::vector<float_range>& ranges) {
    // Four numbers make two ranges. They are read straight into the vector, so `float_range` has
    // to remain a plain pair of floats, `lo` first. Refusing an empty array also makes sure that
    // there is a `ranges[0]`.
    if (!ps_is_array(array) || array.as<ps_array>()->length == 0 || array.as<ps_array>()->length % 2)
        return rip_status::typecheck;
    ranges.resize(array.as<ps_array>()->length / 2);
    return ps_get_float_array(array, &ranges[0].lo, static_cast<int>(2 * ranges.size())) ? rip_status::ok
                                                                                         : rip_status::typecheck;
}

// source samples domain range points 0 distmakeTTfunction -
// source program domain range 4 distmakeTTfunction -
rip_status make_tint_function(dist_content& content) {
    rip_context* ctx = content.ctx;
    int32_t type = 0;
    RETURN_IF_FAILED(need(ctx, 1));
    if (!ps_get_int(*ctx->op, &type))
        return rip_status::typecheck;
    if (type != 0 && type != 4)
        return rip_status::rangecheck;
    // The type on top tells how many operands there are, itself included, so it has to be read
    // before the others can be checked.
    const int count = type == 0 ? 6 : 5;
    RETURN_IF_FAILED(need(ctx, count));
    // Counted from the deepest one, so that the source, the data, the domain and the range have
    // the same places for both types. Only then does a sampled function have its number of points.
    const ps_value* operands = ctx->op - count + 1;
    dist_sampled_function table;
    // For type 4 this is the text of the program, and `points` plays no part.
    RETURN_IF_FAILED(dist_copy_data_source(ctx, operands[1], table.samples));
    RETURN_IF_FAILED(read_ranges(operands[2], table.domain));
    RETURN_IF_FAILED(read_ranges(operands[3], table.range));
    if (type == 0 && !ps_get_int(operands[4], &table.points))
        return rip_status::typecheck;
    if (type == 0 && table.points < 1)
        return rip_status::rangecheck;
    dist_value function;
    RETURN_IF_FAILED(type == 0 ? dist_function_capture_sampled(content.state, table, function)
                               : dist_function_capture_calculator(content.state, table.domain, table.range,
                                                                  table.samples, function));
    // The function is filed under the job's own source, the way by which it gets used; nothing is
    // pushed.
    dist_function_cache_add(content.state, operands[0], function);
    ps_pop(ctx, count);
    return rip_status::ok;
}

// source dictionary distmakeTTfunctionfordict -
rip_status make_tint_function_of_dict(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(need(ctx, 2));
    dist_value function;
    RETURN_IF_FAILED(dist_function_capture_dict(content.state, *ctx->op, function));
    dist_function_cache_add(content.state, ctx->op[-1], function);
    ps_pop(ctx, 2);
    return rip_status::ok;
}

// samples kind distmakefunction function: a dictionary or /Identity, as distsetfunction takes them.
rip_status make_function(dist_content& content) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(need(ctx, 2));
    // A number on top means the operands of `distmakeTTfunction`. That one leaves no result, so
    // null is pushed to give this request one in either case.
    if (ctx->op->is_number()) {
        RETURN_IF_FAILED(make_tint_function(content));
        return ps_push(ctx, ps_null);
    }
    if (!ctx->op->is_name() || !ps_is_string(ctx->op[-1]))
        return rip_status::typecheck;
    const dist_sampled_function table =
        sampled_function_of(ps_name_chars(ctx, *ctx->op), ctx->op[-1].as<ps_string>()->text());
    dist_value written;
    // Also writes the function. Of the written value only the name Identity is passed on;
    // otherwise the job gets a dictionary built from the table.
    RETURN_IF_FAILED(dist_transfer_value(content.state, table, written));
    if (written.is_name("Identity"))
        return replace_operands(ctx, 2, written);
    // With the samples as its DataSource, the dictionary stands by itself and can go to
    // `distsetfunction`, which captures it like one of the job's own.
    dist_dict function = table.entries();
    function["DataSource"] = dist_string{table.samples};
    return replace_operands(ctx, 2, function);
}

} // namespace

ps_value dist_image_colour_space(dist_content& content) {
    // There may be no such part, if no space has been set for this stream.
    const auto* given = content.find_part<image_space_override>();
    return given ? given->space.get() : rip_status::ok;
}

// The header declares no length, so the empty row marks the end and has to stay last.
const dist_request_row dist_colour_requests[] = {
    {"dist_capture_cie", capture_cie},
    {"dist_capture_colour_space_now", capture_colour_space_now},
    {"dist_capture_halftone_transfer", capture_procedure<dist_capture_transfer_function>},
    {"dist_capture_spot_function", capture_procedure<dist_capture_spot_function>},
    {"dist_get_csa_input_range", ask_space<input_range>},
    {"dist_get_csa_orig_input_range", ask_space<original_input_range>},
    {"dist_get_image_colour_space", get_image_colour_space},
    {"dist_have_colour_space", have_colour_space},
    {"dist_set_image_colour_space", set_image_colour_space},
    {"dist_was_csa_input_range_remapped", ask_space<was_remapped>},
    {"distmakefunction", make_function},
    {"distmakeTTfunction", make_tint_function},
    {"distmakeTTfunctionfordict", make_tint_function_of_dict},
    {"distsetcolorrendering", set_colour_rendering},
    {"distsetfunction", set_function},
    {},
};

} // namespace rip
