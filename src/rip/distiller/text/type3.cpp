// "@distt3" captures what a glyph's procedure draws, once for each glyph, as the content stream of a Type 3 glyph.
#include "rip/distiller/text/fonts.h"

#include "rip/distiller/device/device.h"
#include "rip/distiller/writer/serialise.h"
#include "rip/fonts/scaledfonts.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"

#include <cmath>

namespace rip {
namespace {

// The glyph that is being captured. It is a part of the job, since a `restore` within the procedure takes the device
// away before the glyph ends.
struct captured_glyph {
    const glyph_bracket* bracket = nullptr; // It is null when no glyph is being captured.
    dist_content* content = nullptr;        // It is null once the device has given its content up.
    glyph_box box;                          // The glyph's origin is the current point of the show.
    bool strokes = false;
    dist_seen seen{};
    int64_t first_mark = 0; // The marks begin here in the content's data.
    std::unique_ptr<dist_spool> data;
    decltype(dist_content::resources) resources;

    void take_marks() {
        static_cast<void>(dist_content_end(*content)); // The job keeps the error.
        seen = content->seen;
        data = std::exchange(content->data, std::make_unique<dist_spool>(content->state));
        resources = std::exchange(content, nullptr)->resources;
    }
};

// In vertical writing the glyph hangs from another origin, so it is another glyph.
std::pair<uint64_t, uint32_t> key_of(const text_code& code) { return {code.selector.bits, code.vertical}; }

device_point advance_of(const glyph_bracket& bracket) {
    return bracket.code->vertical ? bracket.widths.vertical_advance : bracket.widths.width;
}

// The font's own box, if the job wants to keep it. Many fonts have one that is too small for their glyphs, which
// readers would cut off there, so it only grows.
glyph_box own_box(dist_state& state, const ps_dict* font, float unit) {
    float edges[4];
    if (!(state.params.off_drun_optimizations & font_keeps_type3_box) ||
        !ps_get_float_array(dist_ps_get(state.ctx, font, "FontBBox"), edges, 4) || !(edges[0] < edges[2]) ||
        !(edges[1] < edges[3]) ||
        !mtx_transform_rect(font_defined_matrix(font), edges[0], edges[1], edges[2], edges[3]))
        return {};
    return {edges[0] / unit, edges[1] / unit, edges[2] / unit, edges[3] / unit};
}

dist_face& face_of(dist_state& state, const text_code& code) {
    dist_font_table& table = state.part<dist_font_table>();
    dist_face*& face = table.by_serial[code.record()->serial];
    if (!face) {
        face = &table.faces.emplace_back();
        face->unit = font_unit_for_type3(code.font);
        face->box = own_box(state, code.font, static_cast<float>(face->unit));
    }
    return *face;
}

// A font may do no more than stroke the outlines of another one. Such text is text of that other font: from its stroke
// on, the glyph is drawn where it stands, and the stroke becomes text there.
bool is_stroked_copy(const captured_glyph& captured, const dist_content& around, const rip_path* path) {
    const dist_content& own = *captured.content;
    return !own.pending_fill && !own.text_waits && own.data->size() == captured.first_mark &&
           dist_outlines_character(around, path, captured.bracket->code->code);
}

rip_status stroke_in_place(rip_context* ctx, dev_node* node, dist_content& around) {
    const ps_owner path = ps_share(ctx, dist_node_path(node));
    around.state.part<captured_glyph>() = {};
    RETURN_IF_FAILED(dev_node_free(ctx, node)); // The procedure's further marks go on to the device behind.
    return dist_stroke(around, path);
}

rip_status take_stroke(rip_context* ctx, dev_node* node) {
    captured_glyph& captured = dist_own_content(node).state.part<captured_glyph>();
    dist_content* around = dist_chain_content(node->next);
    if (around && captured.content == &dist_own_content(node) && dist_node_path(node) &&
        is_stroked_copy(captured, *around, dist_node_path(node)))
        return stroke_in_place(ctx, node, *around);
    // Firefox 153 strokes within a glyph in the stroke colour, so the text has to set that too.
    captured.strokes = true;
    return dist_capture_class("@dist").stroke(ctx, node);
}

rip_status dist_t3_close(rip_context* ctx, dev_node* node) {
    dist_state* state = dist_state_of(ctx);
    captured_glyph* captured = state ? state->find_part<captured_glyph>() : nullptr;
    if (captured && node->data && captured->content == &dist_own_content(node))
        captured->take_marks();
    return dist_capture_class("@dist").close(ctx, node);
}

dev_class glyph_class() {
    dev_class device = dist_capture_class("@distt3");
    device.stroke = take_stroke;
    device.close = dist_t3_close;
    return device;
}

// Gives the glyph its procedure, its metrics and a code.
void define_glyph(dist_state& state, const glyph_bracket& bracket, dist_object* procedure, dist_glyph& glyph) {
    dist_face& face = face_of(state, *bracket.code);
    glyph.number = static_cast<uint32_t>(face.glyphs.size());
    glyph.procedure = procedure;
    glyph.advance = advance_of(bracket);
    glyph.width = std::round(double{glyph.advance.x} * 1000) * face.unit; // as the procedure and Widths round it
    dist_code_for_glyph(state, face, *bracket.code, glyph);
}

} // namespace

const dist_glyph* dist_type3_glyph(dist_state& state, const text_code& shown) {
    const dist_face& face = face_of(state, shown);
    const auto found = face.glyphs.find(key_of(shown));
    return found == face.glyphs.end() ? nullptr : &found->second;
}

const dist_glyph& dist_type3_blank(dist_state& state, const glyph_bracket& bracket) {
    constexpr uint32_t blank = 2; // The glyphs with marks have the numbers 0 and 1.
    dist_face& face = face_of(state, *bracket.code);
    const auto [found, is_new] = face.glyphs.try_emplace({bracket.code->selector.bits, blank});
    if (!is_new)
        return found->second;
    dist_object* procedure = &dist_obj_new_stream(state);
    std::string text;
    dist_format_number(state, text, advance_of(bracket).x, 3);
    procedure->stream->write(text + " 0 d0\n");
    if (const rip_status status = dist_obj_write_shared(state, procedure); failed(status))
        state.fail(status);
    define_glyph(state, bracket, procedure, found->second);
    return found->second;
}

rip_matrix dist_type3_em_to_device(const glyph_bracket& bracket) {
    rip_matrix result;
    mtx_concat_inverse_left(result, font_defined_matrix(bracket.code->font), bracket.start);
    return result;
}

rip_status dist_type3_glyph_begin(dist_content& content, const glyph_bracket& bracket) {
    rip_context* ctx = content.ctx;
    captured_glyph& captured = content.state.part<captured_glyph>();
    if (captured.bracket)
        return rip_status::ok;
    auto glyph = std::make_unique<dist_content>(content.state, dist_content_kind::glyph, bracket.start);
    glyph->colour_allowed = bracket.keeps_colours;
    glyph->culls = false; // The glyph will be shown in other places too.
    glyph_box box = bracket.box;
    // The box is given in the coordinates of the moment, which the procedure may have changed.
    if (!mtx_transform_rect(dist_to_stream(*glyph, ctx->gs->ctm), box.x0, box.y0, box.x1, box.y1))
        return rip_status::rangecheck;
    for (float number : {advance_of(bracket).x, 0.0F})
        dist_emit_real(*glyph, number, 3);
    if (bracket.cacheable)
        for (float number : {box.x0, box.y0, box.x1, box.y1})
            dist_emit_real(*glyph, number, 3);
    dist_emit(*glyph, bracket.cacheable ? "d1\n" : "d0\n");

    RETURN_IF_FAILED(dev_push(ctx, glyph_class()));
    captured = {.bracket = &bracket,
                .content = glyph.get(),
                .box = box,
                .first_mark = glyph->data->size(),
                .data = nullptr,
                .resources = {}};
    dist_node_attach(ctx->gs->device_chain, std::move(glyph));
    ctx->gs->device_flags &= ~dev_culls;
    ctx->gs->device_chain->flags &= ~dev_culls;
    return rip_status::ok;
}

rip_status dist_type3_glyph_end(dist_content& content, const glyph_bracket& bracket) {
    dist_state& state = content.state;
    if (state.part<captured_glyph>().bracket != &bracket)
        return rip_status::ok;
    captured_glyph captured = std::exchange(state.part<captured_glyph>(), {});
    if (bracket.failed)
        return rip_status::ok;
    if (captured.content)
        captured.take_marks();
    const text_code& code = *bracket.code;
    dist_object* procedure = &dist_obj_new_stream(state);
    procedure->stream = std::move(captured.data);
    RETURN_IF_FAILED(dist_obj_write_shared(state, procedure));

    dist_face& face = face_of(state, code);
    for (size_t kind = 0; kind < dist_resource_kinds; ++kind)
        face.resources[kind].merge(captured.resources[kind]);
    const glyph_box& box = captured.box;
    face.box = {std::min(face.box.x0, box.x0), std::min(face.box.y0, box.y0), std::max(face.box.x1, box.x1),
                std::max(face.box.y1, box.y1)};

    dist_glyph& glyph = face.glyphs[key_of(code)];
    glyph.box = box;
    glyph.strokes = captured.strokes;
    glyph.seen = captured.seen;
    define_glyph(state, bracket, procedure, glyph);
    return rip_status::handled;
}

} // namespace rip
