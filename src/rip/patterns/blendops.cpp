/*
 * Implements an operator that draws a blend of colours in stages, so that the job's own PostScript
 * procedures can run in between. op_blend reads the operands into a blend_operation and hands it
 * to a frame on the execution stack. Each call of run does one stage: save the graphics state and,
 * where needed, start a colour procedure; choose the colour from what that left; install it; draw;
 * restore. If the operation is cut short, the frame's cleanup pops the saved state.
 */
#include "rip/patterns/blendops.h"

#include "rip/colour/blend.h"
#include "rip/colour/colour.h"
#include "rip/colour/colourinternal.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace rip {
namespace {

// These stand in the order of blend_kind and of blend_shape.
constexpr std::string_view kind_names[] = {
    "linear", "log", "piecewise", "hsb", "piecewisehsb", "hsbcounter", "piecewisehsbcounter", "double", "custom"};
constexpr std::string_view shape_names[] = {"radial", "square", "diamond"};
// No device shows more, and each step takes memory.
constexpr int32_t most_steps = 1 << 20;

// The plate that a job draws in gray by a `setcmykcolor` of its own, which keeps one ink of each colour.
enum class gray_plate : int8_t { none = -1, cyan, magenta, yellow, black, other };

// What such a procedure has made of the inks 0.2 0.4 0.6 0.8.
gray_plate plate_of_probe(const colour_record& colour) {
    // The gray is 1 minus the ink that was kept: 0.8 means cyan, 0.6 magenta, 0.4 yellow and 0.2
    // black. The limits lie halfway between. A gray of 1 means that all four inks were dropped, so
    // the plate is for some other ink.
    if ((colour.flags & cspace_code) != cspace_gray)
        return gray_plate::none;
    const float gray = colour.values[0];
    if (gray < 0.3F)
        return gray_plate::black;
    if (gray < 0.5F)
        return gray_plate::yellow;
    if (gray < 0.7F)
        return gray_plate::magenta;
    return gray < 0.9F ? gray_plate::cyan : gray_plate::other;
}

// params.colour points at the member `colour`, so the object has to stay where it was made; it can
// be neither copied nor moved.
class blend_operation {
public:
    explicit blend_operation(rip_context* context) : ctx(context) {}
    ~blend_operation() {
        colour_release(ctx, colour);
        ps_unref(ctx, custom_colour);
    }
    blend_operation(const blend_operation&) = delete;
    blend_operation& operator=(const blend_operation&) = delete;

    rip_status read_operands(const ps_value* operands);
    // A matrix with determinant 0 squeezes the blend to a line or a point, which leaves nothing to
    // draw.
    bool is_empty() const { return params.matrix.a * params.matrix.d == params.matrix.b * params.matrix.c; }
    ps_value run();

    bool restore_due = false;

private:
    enum class stage : uint8_t { start, choose_colour, install_colour, draw, restore, done };

    rip_context* ctx;
    stage next = stage::start;
    blend_params params{};
    bool shaped = false, probed = false;
    int32_t components = 1;
    ps_value custom_colour{rip_status::ok}; // [c m y k name], counted; null: the current space; 0: a device space
    colour_record colour{};
    std::vector<float> ramp;      // the starts, then the increments
    std::vector<uint8_t> samples; // of blend_sampled

    rip_status read_colour(ps_value given);
    rip_status read_data(ps_value data, bool run_length);
    ps_value call_colour_procedure();
    void keep_one_plate(gray_plate plate);
    rip_status draw();
};

// ----- operands

rip_status blend_operation::read_colour(ps_value given) {
    // A number selects a device space by its count of components. A string is looked up in the
    // job's Transspots dictionary, and a name that is not there means the current colour space.
    if (given.is_int()) {
        const int64_t n = given.integer();
        components = static_cast<int32_t>(n);
        return n == 1 || n == 3 || n == 4 ? rip_status::ok : rip_status::rangecheck;
    }
    const ps_value spots = ps_load(ctx, ps_name_intern(ctx, "Transspots"));
    if (!ps_is_string(given) || !ps_is_dict(spots))
        return rip_status::typecheck;
    const ps_value found = ps_dict_get(spots.as<ps_dict>(), ps_to_name(ctx, given).literal());
    constexpr size_t parts = 5;
    if (found.is_null()) {
        custom_colour = ps_null;
        return rip_status::ok;
    }
    if (!ps_is_array(found) || found.as<ps_array>()->length < parts)
        return rip_status::typecheck;
    custom_colour = ps_array_subrange(ctx, found.as<ps_array>(), 0, parts);
    return custom_colour ? rip_status::ok : rip_status::VMerror;
}

rip_status blend_operation::read_data(ps_value data, bool run_length) {
    const auto unit = static_cast<size_t>(components), size = static_cast<size_t>(params.steps) * unit;
    if (params.kind != blend_sampled) {
        ramp.resize(2 * unit);
        return ps_get_float_array(data, ramp.data(), 2 * components) ? rip_status::ok : rip_status::typecheck;
    }
    if (!ps_is_string(data))
        return rip_status::typecheck;
    std::string_view bytes = data.as<ps_string>()->text();
    if (!run_length)
        samples.assign(bytes.begin(), bytes.end());
    while (run_length && samples.size() < size && !bytes.empty()) {
        // A count up to 128 is followed by count + 1 colours to copy; a greater one repeats a
        // single colour 257 - count times. With three components, 2 is followed by 9 bytes, and
        // 255 by 3 bytes that are used twice.
        const auto count = static_cast<uint8_t>(bytes[0]);
        const bool literal = count <= 128;
        const size_t length = literal ? (count + size_t{1}) * unit : unit;
        if (bytes.size() <= length)
            return rip_status::rangecheck;
        for (int copies = literal ? 1 : 257 - count; copies > 0; --copies)
            samples.insert(samples.end(), bytes.begin() + 1, bytes.begin() + 1 + length);
        bytes.remove_prefix(1 + length);
    }
    // A last run that goes past the expected size is refused, just like data that ends too early.
    return samples.size() == size ? rip_status::ok : rip_status::rangecheck;
}

// data steps interpolation colour parameter matrix shape
rip_status blend_operation::read_operands(const ps_value* operands) {
    const ps_value steps = operands[1], kind = operands[2], parameter = operands[4], shape = operands[6];
    if (!shape.is_name())
        return rip_status::typecheck;
    shaped = ps_name_chars(ctx, shape) != "linear";
    if (shaped) {
        const auto known = std::ranges::find(shape_names, ps_name_chars(ctx, shape)) - shape_names;
        if (known == std::ssize(shape_names))
            return rip_status::rangecheck;
        params.shape = static_cast<blend_shape>(known);
    }
    if (!ps_get_float_array(operands[5], &params.matrix.a, 6) || !parameter.is_int())
        return rip_status::typecheck;
    mtx_concat(params.matrix, params.matrix, ctx->gs->ctm);
    // read_data needs `components`, `kind` and `steps` to know how long the data must be, so it
    // comes last.
    RETURN_IF_FAILED(read_colour(operands[3]));

    if (!kind.is_name())
        return rip_status::typecheck;
    // "custom2" is sampled data packed in runs. The other names become a blend_kind by their place
    // in the table.
    const bool run_length = ps_name_chars(ctx, kind) == "custom2";
    const auto known = std::ranges::find(kind_names, ps_name_chars(ctx, kind)) - kind_names;
    if (!run_length && known == std::ssize(kind_names))
        return rip_status::rangecheck;
    params.kind = run_length ? blend_sampled : static_cast<blend_kind>(known);
    if (!steps.is_int())
        return rip_status::typecheck;
    if (steps.integer() < 1)
        return rip_status::rangecheck;
    if (steps.integer() > most_steps || std::abs(parameter.integer()) > most_steps)
        return rip_status::limitcheck;
    params.steps = static_cast<int32_t>(steps.integer());
    params.pad = static_cast<int32_t>(parameter.integer());
    params.bits = 8;
    params.colour = &colour;
    return read_data(operands[0], run_length);
}

// ----- drawing

// The job's own procedures set custom colours, and tell whether it makes separations.
ps_value blend_operation::call_colour_procedure() {
    if (ps_is_array(custom_colour)) {
        RETURN_IF_FAILED(ps_push_ref(ctx, custom_colour));
        return ps_name_intern(ctx, "setcustomimagecolorspace").executable();
    }
    // A setcmykcolor that is not an operator was defined by the job. It is tried with four
    // different inks, so that the gray it sets tells which one it keeps.
    probed = components == 4 && !ps_is_operator(ps_load(ctx, "setcmykcolor"_n));
    if (!probed)
        return rip_status::again;
    for (const float ink : {0.2F, 0.4F, 0.6F, 0.8F})
        RETURN_IF_FAILED(ps_push(ctx, ps_value::of_real(ink)));
    return "setcmykcolor"_xn;
}

void blend_operation::keep_one_plate(gray_plate plate) {
    params.data = params.kind == blend_sampled ? static_cast<const void*>(samples.data()) : ramp.data();
    const blend_ramp inks = blend_build_ramp(params);
    samples.clear();
    for (int32_t step = 0; step < inks.steps; ++step) {
        // The plate's value is also the place of its ink in a CMYK colour. Ink turns into gray, so
        // 64 becomes 191, and a plate for another ink gets 255, which is white.
        const uint8_t ink = plate == gray_plate::other ? 0 : inks.at(step, params.bits)[static_cast<int>(plate)];
        samples.push_back(static_cast<uint8_t>(255 - ink));
    }
    params.kind = blend_sampled;
    params.steps = inks.steps;
    params.pad = 0;
    colour = colour_plain(cspace_gray, -1);
}

rip_status blend_operation::draw() {
    rip_matrix& m = params.matrix;
    // The test accepts sides that are equally long and at right angles, within small tolerances: a
    // square that is turned, mirrored or both.
    constexpr float little = 0.01F;
    // Circles look the same however they are turned, and are drawn faster when they are not.
    if (shaped && params.shape == blend_shape::radial && std::abs(std::abs(m.a) - std::abs(m.d)) < little &&
        std::abs(std::abs(m.b) - std::abs(m.c)) < little && std::abs(m.a * m.c + m.b * m.d) < 1) {
        // The centre of the square stays put. For {0, 100, -100, 0, 200, 50} the side is 100 and
        // the centre (150, 100); the new matrix {100, 0, 0, -100, 100, 150} has the same centre.
        const float side = std::hypot(m.a, m.b);
        m = {side, 0, 0, -side, m.tx + (m.a + m.c - side) / 2, m.ty + (m.b + m.d + side) / 2};
    }
    // The pointer is set just before drawing, because keep_one_plate may have refilled `samples`.
    params.data = params.kind == blend_sampled ? static_cast<const void*>(samples.data()) : ramp.data();
    return shaped ? send_blend_shaped(ctx, params) : send_blend(ctx, params);
}

ps_value blend_operation::run() {
    const auto then = [](rip_status status) { return failed(status) ? status : rip_status::again; };
    // Each stage sets `next` before it works, since a procedure that it starts runs before the
    // following call.
    switch (next) {
    case stage::start:
        next = stage::choose_colour;
        RETURN_IF_FAILED(gs_push(ctx));
        // Set after gs_push has succeeded, so that cleanup does not pop a state that was not
        // pushed.
        restore_due = true;
        return call_colour_procedure();
    case stage::choose_colour:
        next = stage::install_colour;
        if (custom_colour) {
            // The data of a spot colour was read with one component, so the current space must
            // have one too.
            if (ctx->gs->colour.is_pattern() || colour_ncomps(ctx->gs->colour) != 1)
                return rip_status::typecheck;
            return then(colour_copy(ctx, colour, false, ctx->gs->colour));
        }
        colour = colour_plain(components, -1);
        // A gray result shows that the job makes separations itself, so the blend is cut down to
        // the plate being drawn.
        if (probed && plate_of_probe(ctx->gs->colour) != gray_plate::none)
            keep_one_plate(plate_of_probe(ctx->gs->colour));
        return rip_status::again;
    case stage::install_colour:
        next = stage::draw;
        return then(image_colour_install(ctx, colour));
    case stage::draw:
        next = stage::restore;
        return then(draw());
    case stage::restore:
        next = stage::done;
        // Cleared first, so that cleanup does not pop a second time if gs_pop fails.
        restore_due = false;
        return then(gs_pop(ctx));
    case stage::done:
        break;
    }
    return rip_status::ok;
}

struct blend_operation_frame {
    blend_operation* job; // owned

    ps_value run(cont_frame&) const { return job->run(); }
    // On `restore` the job is kept. For another reason it is deleted, and exchange clears the
    // pointer so that this happens once. The graphics state is popped only when the frame is
    // popped while a restore is still due.
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        if (reason == cleanup_reason::popped && job->restore_due)
            static_cast<void>(gs_pop(frame.ctx));
        delete std::exchange(job, nullptr);
        return true;
    }
};

rip_status op_blend(rip_context* ctx, ps_object*) {
    constexpr int operands = 7;
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    auto job = std::make_unique<blend_operation>(ctx);
    RETURN_IF_FAILED(job->read_operands(ctx->op - operands + 1));
    const bool draws = !job->is_empty();
    if (draws) {
        auto* frame = ps_push_frame<blend_operation_frame>(ctx, 0, "@blend"_n);
        if (!frame)
            return rip_status::execstackoverflow;
        // The frame takes ownership once it exists; until then the unique_ptr frees the job on an
        // error.
        frame->job = job.release();
    }
    // The operands are popped last, so they are still on the stack when an earlier step fails.
    ps_pop(ctx, operands);
    return draws ? rip_status::again : rip_status::ok;
}

} // namespace

const operator_row blend_operators[] = {
    {"##_drunblend_##", op_blend},
    {},
};

} // namespace rip
