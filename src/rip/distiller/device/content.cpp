/*
 * Writes the operators and numbers of a PDF content stream, and keeps the state that goes with
 * them: saved graphics states, resources, and marks held back. Output passes through dist_emit,
 * which first puts out a pending fill or waiting text, so that operators keep the order of the
 * marks. Coordinates are brought from device to stream space and rounded to digits that suit the
 * resolution. At the end, dist_content_end closes what is still open, and dist_content_into then
 * hands resources and data to an object.
 */
#include "rip/distiller/device/content.h"

#include "rip/distiller/areas.h"
#include "rip/distiller/device/device.h"
#include "rip/distiller/device/forms.h"
#include "rip/distiller/writer/serialise.h"
#include "rip/graphics/gstate.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

constexpr size_t pdfa_deepest_nesting = 28;
// PDF 1.4 knows no larger number.
constexpr float largest_coefficient = 32767;

// A stream other than a page starts in whatever state it is painted in, so nothing may be taken as
// set already. The value -1 is no possible width, cap or join, so a comparison with a wanted one
// will differ.
const dist_emitted nothing_known = {
    .fill = {},
    .stroke = {},
    .ext = {.overprint = {},
            .overprint_mode = {},
            .stroke_adjust = {},
            .flatness = {},
            .smoothness = {},
            .transparency = {}},
    .line = {.width = -1, .miter_limit = -1, .cap = -1, .join = -1, .dash = {}},
    .text = {.character_spacing = {}, .word_spacing = {}, .leading = {}, .horizontal_scaling = {}, .render_mode = -1},
};

// A thousandth of a point is finer than any device, and coarser than what the engine's numbers lose on their way.
int digits_for(const rip_matrix& to_device) {
    constexpr double finest = 0.005; // pixels
    // At 1 pixel per unit, 1 / 0.005 is 200, whose logarithm of 2.3 gives 3 digits; at 10 pixels
    // it is 3.3 and gives 4. The upper bound of 8 also keeps rounded_length within its table of
    // powers.
    const double pixels = std::max(std::hypot(to_device.a, to_device.b), std::hypot(to_device.c, to_device.d));
    // A form may be placed larger the next time.
    return pixels > 0 ? static_cast<int>(std::clamp(std::ceil(std::log10(pixels / finest)), 3.0, 8.0)) : 4;
}

// From 1000 on, the last digit is little more than the noise of a float.
int digits_of_length(const dist_content& content, double length) {
    // The condition counts as 1 when true: with 4 digits, a length of 1234.5678 in a page model
    // gets 3.
    return content.point_digits - (content.ctx->dom && std::fabs(length) >= 1000);
}

double rounded_length(const dist_content& content, double length) {
    constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
    const double scale = powers[digits_of_length(content, length)];
    return std::round(length * scale) / scale;
}

dist_point in_stream(const dist_content& content, device_point point) {
    const rip_matrix& m = content.from_device;
    // The sums are made in double, as products of floats would lose digits that are still to be
    // written.
    const double x = double{point.x} * m.a + double{point.y} * m.c + m.tx;
    const double y = double{point.x} * m.b + double{point.y} * m.d + m.ty;
    // Other jobs get an infinite limit, which leaves the point as it is.
    const double limit = content.ctx->dom && dist_pdfa_part(content.state) ? largest_coefficient : HUGE_VAL;
    return {std::clamp(x, -limit, limit), std::clamp(y, -limit, limit)};
}

} // namespace

// A page starts without an outer clip path. The other kinds take over the one that is current when
// they begin.
dist_content::dist_content(dist_state& job, dist_content_kind content_kind, const rip_matrix& stream_to_device)
    : dist_content(job, content_kind, stream_to_device,
                   content_kind == dist_content_kind::page ? nullptr : job.ctx->gs->clip) {}

dist_content::dist_content(dist_state& job, dist_content_kind content_kind, const rip_matrix& stream_to_device,
                           rip_path* outside)
    : state(job), ctx(job.ctx), kind(content_kind), to_device(stream_to_device),
      data(std::make_unique<dist_spool>(job)), clips(ctx, outside) {
    mtx_invert(from_device, to_device);
    if (ctx->dom)
        point_digits = digits_for(to_device);
    if (kind == dist_content_kind::page)
        emitted.fill = emitted.stroke = dist_initial_colour(state);
    else
        emitted = nothing_known;
}

dist_content::~dist_content() { clear_parts(); }

// ----- writing

void dist_emit(dist_content& content, std::string_view text) {
    // What waits was painted earlier, so it must reach the stream before the new text.
    if (content.pending_fill)
        dist_paint_pending(content);
    if (content.text_waits) {
        // The flag is cleared first, so that what flush emits doesn't start another flush.
        content.text_waits = false;
        content.open_text->flush(content);
    }
    // An empty text only brings out what waits, and leaves a shifted origin in force.
    if (!text.empty())
        dist_end_shift(content);
    content.marked = content.state.has_content = true;
    // The exec loop ends a job that has spent its budget.
    static_cast<void>(rip_spend(content.ctx, text.size() * 2 * platform::work_budget::per_byte));
    content.data->write(text);
}

void dist_end_shift(dist_content& content) {
    // The Q goes straight to the data, since dist_emit itself calls this function. Unlike
    // dist_emit_Q, it takes nothing from `saved`.
    if (std::exchange(content.origin_is_shifted, false))
        content.data->write("Q\n");
}

void dist_emit_real(dist_content& content, double value, int digits) {
    std::string text;
    dist_format_number(content.state, text, value, digits);
    text += ' ';
    dist_emit(content, text);
}

void dist_emit_length(dist_content& content, double length) {
    // Unless they are rounded here, small numbers get further digits, which in a page model are noise.
    if (content.ctx->dom && std::fabs(length) < 1)
        length = rounded_length(content, length);
    dist_emit_real(content, length, digits_of_length(content, length));
}

void dist_emit_point(dist_content& content, device_point point) {
    const auto [x, y] = in_stream(content, point);
    dist_emit_length(content, x);
    dist_emit_length(content, y);
}

// Gives the point as rounded for the stream. Differences between such points start from what the
// file really says, so rounding errors don't add up along a path.
dist_point dist_written_point(const dist_content& content, device_point point) {
    const auto [x, y] = in_stream(content, point);
    return {rounded_length(content, x), rounded_length(content, y)};
}

void dist_emit_difference(dist_content& content, dist_point point, dist_point origin) {
    dist_emit_real(content, point.x - origin.x, content.point_digits);
    dist_emit_real(content, point.y - origin.y, content.point_digits);
}

void dist_emit_matrix(dist_content& content, const rip_matrix& m) {
    // The coefficients have no unit and get 5 digits at any resolution. The translation is a
    // length, and is rounded like one.
    for (float coefficient : {m.a, m.b, m.c, m.d})
        dist_emit_real(content, coefficient, 5);
    dist_emit_length(content, m.tx);
    dist_emit_length(content, m.ty);
}

bool dist_is_identity(const rip_matrix& m) {
    constexpr float least_coefficient = 5e-7F, least_distance = 5e-5F;
    const auto near = [](float value, float wanted, float least) { return std::fabs(value - wanted) < least; };
    // A translation of 0.00004 still passes, but a coefficient of 1.000001 doesn't. NaN fails each
    // comparison, so a matrix with one is never taken for the identity.
    return near(m.a, 1, least_coefficient) && near(m.b, 0, least_coefficient) && near(m.c, 0, least_coefficient) &&
           near(m.d, 1, least_coefficient) && near(m.tx, 0, least_distance) && near(m.ty, 0, least_distance);
}

void dist_emit_concat_matrix(dist_content& content, const rip_matrix& m) {
    if (dist_is_identity(m))
        return;
    const float sizes[] = {std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)};
    const auto tiny = [](float size) { return size > 0 && size < 0.01F; };
    const auto huge = [](float size) { return size >= largest_coefficient && std::isfinite(size); };
    // A coefficient of 40000 is written as 5000 and then scaled by 8; one of 300000 takes two such
    // steps. Infinity doesn't count as huge, or the recursion wouldn't end. With a tiny
    // coefficient the matrix isn't split, as dividing by 8 would cost it digits.
    if (std::ranges::any_of(sizes, huge) && std::ranges::none_of(sizes, tiny)) {
        dist_emit_concat_matrix(content, {m.a / 8, m.b / 8, m.c / 8, m.d / 8, m.tx, m.ty});
        // PDF applies the later matrix first. The scale therefore acts before the translation,
        // which needs no division.
        dist_emit(content, "8 0 0 8 0 0 cm\n");
        return;
    }
    dist_emit_matrix(content, m);
    dist_emit(content, "cm\n");
}

void dist_emit_value(dist_content& content, const dist_value& value) {
    std::string text;
    dist_write_value(content.state, text, value);
    dist_emit(content, text);
}

void dist_emit_q(dist_content& content) {
    // Ghostscript 10.0 forgets a soft mask at the end of the level in which something is first painted through it. An
    // empty path is enough to make that this level.
    if (std::exchange(content.emitted.ext.mask_is_fresh, false))
        dist_emit(content, "0 0 m f\n");
    dist_emit(content, "q\n");
    // The copy is made after the q is written. Waiting marks come out before the q, so a change
    // they make to the state belongs to the outer level.
    content.saved.push_back(content.emitted);
    if (content.saved.size() > pdfa_deepest_nesting && dist_pdfa_part(content.state))
        content.state.fail(rip_status::limitcheck, "PDF/A: Graphics state nesting limit exceeded");
}

void dist_emit_Q(dist_content& content) {
    // Each call needs an earlier dist_emit_q, as `saved` must not be empty. The Q comes first, so
    // that waiting marks are still written in the inner state.
    dist_emit(content, "Q\n");
    content.emitted = std::move(content.saved.back());
    content.saved.pop_back();
}

void dist_flush_marks(dist_content& content) {
    // The pending marks come out before the text object is closed, because waiting text belongs
    // inside it.
    if (content.pending_fill || content.text_waits)
        dist_emit(content, {});
    if (dist_open_text* text = std::exchange(content.open_text, nullptr))
        text->end(content);
}

rip_matrix dist_to_stream(const dist_content& content, const rip_matrix& to_device) {
    rip_matrix result;
    // Equal matrices skip the product, since multiplying by the inverse could leave rounding
    // noise.
    if (to_device != content.to_device)
        mtx_concat(result, to_device, content.from_device);
    return result;
}

// ----- resources

// Returns the object's name among the stream's resources.
static const std::string& dist_resource_use(dist_content& content, dist_resource kind, dist_object& object,
                                            std::string_view prefix) {
    const std::string& name = dist_obj_resource_name(content.state, object, prefix);
    // An object that is used again keeps its one entry.
    content.resources[static_cast<size_t>(kind)].try_emplace(name, object);
    return name;
}

void dist_emit_resource(dist_content& content, dist_resource kind, dist_object& object, std::string_view prefix) {
    std::string text;
    dist_format_name(content.state, text, dist_resource_use(content, kind, object, prefix));
    dist_emit(content, text);
}

dist_dict dist_resources_build(dist_content& content) {
    // The names are found by the number of the kind, so their order must be that of dist_resource.
    static constexpr const char* keys[dist_resource_kinds] = {"Font",      "XObject",    "Pattern",   "Shading",
                                                              "ExtGState", "ColorSpace", "Properties"};
    dist_array proc_sets{dist_name{"PDF"}};
    if (!content.resources[static_cast<size_t>(dist_resource::font)].empty())
        proc_sets.push_back(dist_name{"Text"});
    for (const auto& [bit, name] :
         {std::pair{proc_set_image_b, "ImageB"}, {proc_set_image_c, "ImageC"}, {proc_set_image_i, "ImageI"}})
        if (content.proc_sets & bit)
            proc_sets.push_back(dist_name{name});

    dist_dict all{{"ProcSet", std::move(proc_sets)}};
    for (size_t kind = 0; kind < dist_resource_kinds; ++kind) {
        dist_dict of_kind;
        for (const auto& [name, value] : content.resources[kind])
            of_kind.append(name, value);
        if (!of_kind.empty())
            all.append(keys[kind], std::move(of_kind));
    }
    return all;
}

// ----- the end

rip_status dist_content_end(dist_content& content) {
    // Forms still open inside this stream must end first, before its own levels are closed.
    while (content.nested)
        RETURN_IF_FAILED(dist_form_end(content));
    dist_close_levels(content);
    for (const dist_area* area : dist_areas())
        if (area->content_end)
            area->content_end(content);
    // Emitting returns no status, so an error on the way, such as too deep a nesting, shows up
    // here.
    return content.state.error;
}

rip_status dist_content_into(dist_content& content, dist_object& object) {
    RETURN_IF_FAILED(dist_content_end(content));
    // The resources are collected only now, because ending the stream may still have added some.
    object.dict()["Resources"] = dist_resources_build(content);
    // The content gets a new, empty spool, so `data` isn't null afterwards.
    object.stream = std::exchange(content.data, std::make_unique<dist_spool>(content.state));
    return rip_status::ok;
}

} // namespace rip
