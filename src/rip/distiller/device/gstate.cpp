// Brings what a content stream has in force in line with the graphics state: clips, ExtGStates and the line style.
#include "rip/distiller/device/device.h"

#include "rip/distiller/device/groups.h"
#include "rip/distiller/text/text.h"
#include "rip/distiller/writer/serialise.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/shortage.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace rip {
namespace {

// ----- clips

class clip_writer final : public clip_follower::writer {
public:
    explicit clip_writer(dist_content& target) : content(target) {}

    void open_level() override {
        dist_flush_marks(content);
        dist_emit_q(content);
    }
    void close_level() override {
        dist_flush_marks(content);
        dist_emit_Q(content);
    }
    void clip(const rip_path* shape, fill_rule rule) override {
        dist_flush_marks(content);
        if (rule != fill_rule::evenodd && dist_clip_glyph_path(content, shape) != rip_status::ok)
            return; // The job keeps an error.
        dist_emit_path(content, shape, true);
        dist_emit(content, rule == fill_rule::evenodd ? "W* n\n" : "W n\n");
    }

private:
    dist_content& content;
};

// ----- ExtGStates

constexpr float default_smoothness = 0.01F;

struct soft_masks {
    struct mask {
        dist_object* object;
        rip_matrix to_device;
    };
    std::map<int32_t, mask> by_id;
};

// What the mark doesn't use, the stream keeps as it has it.
tr_params wanted_transparency(const dist_content& content, dist_paint paint) {
    tr_params wanted = content.transparency;
    const tr_params& in_force = content.emitted.ext.transparency;
    // MuPDF 1.21 and pdftocairo 22.12 paint a pattern's cells with both alphas in force: what a cell fills with that of
    // fills, and its lines with that of strokes.
    const bool is_pattern = content.ctx->gs->colour.is_pattern();
    if (paint == dist_paint::fill)
        wanted.stroke_alpha = is_pattern ? wanted.fill_alpha : in_force.stroke_alpha;
    else if (paint == dist_paint::stroke)
        wanted.fill_alpha = is_pattern ? wanted.stroke_alpha : in_force.fill_alpha;
    const bool is_opaque = paint != dist_paint::masked_image && wanted.fill_alpha >= 1 && wanted.stroke_alpha >= 1 &&
                           wanted.soft_mask == 0;
    if (is_opaque && !wanted.alpha_is_shape && in_force.alpha_is_shape == dist_unknown_flag)
        wanted.alpha_is_shape = dist_unknown_flag;
    return wanted;
}

// Finds the values that the next mark needs. Those that are not to be written stay as the stream has them.
rip_status wanted_ext_state(dist_content& content, dist_paint paint, dist_ext_state& wanted) {
    const gstate& gs = *content.ctx->gs;
    const dist_params& params = content.state.params;
    wanted = content.emitted.ext;
    if (content.kind != dist_content_kind::glyph) {
        wanted.stroke_adjust = gs.stroke_adjust();
        if (gs.flatness != wanted.flatness.value_or(1))
            wanted.flatness = gs.flatness;
        if (gs.smoothness != wanted.smoothness.value_or(default_smoothness))
            wanted.smoothness = gs.smoothness;
    }
    wanted.transparency = wanted_transparency(content, paint); // Uncoloured cells and glyphs have it, too.
    if (!content.colour_allowed)
        return rip_status::ok;
    if (params.preserve_overprint_settings) {
        wanted.overprint = gs.overprint();
        if (gs.overprint())
            wanted.overprint_mode = params.overprint_mode_set || content.ctx->dom ? gs.overprint_mode() : params.opm;
    }
    wanted.rendering_intent = dist_rendering_intent(gs);
    wanted.black_point = content.black_point;
    return dist_rendering_entries(content, wanted.rendering);
}

// Whatever was set before and is not wanted any more goes back to its default.
void put_rendering(dist_state& state, dist_dict& dict, const dist_dict* before, const dist_dict* wanted) {
    if (wanted)
        dict.merge(*wanted);
    if (!before)
        return;
    const auto dropped = [&](const char* key, const char* second_key) {
        return (before->has(key) || before->has(second_key)) && !dict.has(key) && !dict.has(second_key);
    };
    for (const auto& [key, second_key] : {std::pair{"BG", "BG2"}, {"UCR", "UCR2"}, {"TR", "TR2"}, {"HT", "HT"}})
        if (dropped(key, second_key) && !(key[0] == 'T' && dist_pdfx_part(state)))
            dict[second_key] = dist_name{"Default"};
}

void put_transparency(dist_state& state, dist_dict& dict, const tr_params& before, const tr_params& wanted) {
    if (wanted.fill_alpha != before.fill_alpha)
        dict["ca"] = wanted.fill_alpha;
    if (wanted.stroke_alpha != before.stroke_alpha)
        dict["CA"] = wanted.stroke_alpha;
    if (wanted.mode != before.mode)
        dict["BM"] = dist_name{std::string(blend_mode_names[static_cast<size_t>(wanted.mode)])};
    if (wanted.alpha_is_shape != before.alpha_is_shape)
        dict["AIS"] = wanted.alpha_is_shape != 0;
    if (wanted.text_knockout != before.text_knockout)
        dict["TK"] = wanted.text_knockout != 0;
    if (wanted.soft_mask != before.soft_mask)
        dict["SMask"] =
            wanted.soft_mask ? dist_value(state.part<soft_masks>().by_id[wanted.soft_mask].object) : dist_name{"None"};
}

// Returns the entries that differ from what is in force.
dist_dict ext_state_difference(dist_content& content, const dist_ext_state& wanted) {
    const dist_ext_state& before = content.emitted.ext;
    const auto name = [&content](ps_value value, const char* otherwise) {
        return dist_name{value ? std::string(ps_name_chars(content.ctx, value)) : otherwise};
    };
    dist_dict dict;
    if (wanted.rendering != before.rendering)
        put_rendering(content.state, dict, before.rendering, wanted.rendering);
    if (!(wanted.rendering_intent == before.rendering_intent))
        dict["RI"] = name(wanted.rendering_intent, "RelativeColorimetric");
    if (!(wanted.black_point == before.black_point))
        dict["UseBlackPtComp"] = name(wanted.black_point, "Default");
    if (wanted.overprint != before.overprint)
        dict["OP"] = *wanted.overprint;
    if (wanted.overprint_mode != before.overprint_mode)
        dict["OPM"] = *wanted.overprint_mode ? 1 : 0;
    if (wanted.smoothness != before.smoothness)
        dict["SM"] = *wanted.smoothness;
    if (wanted.flatness != before.flatness)
        dict["FL"] = *wanted.flatness;
    if (wanted.stroke_adjust != before.stroke_adjust)
        dict["SA"] = *wanted.stroke_adjust;
    put_transparency(content.state, dict, before.transparency, wanted.transparency);
    return dict;
}

rip_status emit_ext_state(dist_content& content, dist_dict entries) {
    entries["Type"] = dist_name{"ExtGState"};
    dist_object* object = nullptr;
    RETURN_IF_FAILED(dist_obj_shared(content.state, std::move(entries), object));
    dist_emit_resource(content, dist_resource::ext_gstate, *object, "GS");
    dist_emit(content, " gs\n");
    return rip_status::ok;
}

rip_status dist_extgstate_sync(dist_content& content, dist_paint paint) {
    dist_ext_state wanted;
    RETURN_IF_FAILED(wanted_ext_state(content, paint, wanted));
    dist_dict dict = ext_state_difference(content, wanted);
    if (dict.empty())
        return rip_status::ok;

    // A soft mask lies in the coordinates that are in force when it is set.
    rip_matrix mask_place;
    const bool sets_mask = dict.get("SMask").object();
    if (sets_mask)
        mask_place =
            dist_to_stream(content, content.state.part<soft_masks>().by_id[wanted.transparency.soft_mask].to_device);
    // Glyphs of one text object would knock each other out.
    if (!tr_is_plain(wanted.transparency) || !tr_is_plain(content.emitted.ext.transparency)) {
        if (!content.knocks_out || !mtx_is_identity(mask_place))
            dist_flush_marks(content);
        content.seen.transparency = true;
    }

    // Ghostscript 10.0 would draw the groups of this mask through the one before, and apply that one's transfer
    // function.
    if (sets_mask && content.emitted.ext.transparency.soft_mask)
        RETURN_IF_FAILED(emit_ext_state(content, {{"SMask", dist_name{"None"}}}));
    dist_emit_concat_matrix(content, mask_place);
    RETURN_IF_FAILED(emit_ext_state(content, std::move(dict)));
    mtx_invert(mask_place, rip_matrix(mask_place));
    dist_emit_concat_matrix(content, mask_place);
    wanted.mask_is_fresh = sets_mask || (wanted.mask_is_fresh && wanted.transparency.soft_mask);
    content.emitted.ext = wanted;
    return rip_status::ok;
}

std::string dash_operands(dist_state& state, const dash_record* dash, float scale) {
    if (!dash || dash->count == 0)
        return "[]0";
    const double length = std::accumulate(dash->all().begin(), dash->all().end(), 0.0);
    // Only PDF 2.0 says what a negative phase means, and MuPDF 1.21 takes it otherwise.
    double phase = dash->offset;
    if (phase < 0 && length > 0)
        phase = std::fmod(phase, 2 * length) + 2 * length;
    // An odd number of lengths swaps dashes and gaps each time it repeats. MuPDF 1.21 and pdftoppm 22.12 forget that
    // when they skip whole repetitions at the start, so the pattern is then written with both of its halves.
    const int repetitions = dash->count % 2 && phase >= length ? 2 : 1;
    std::string text = "[";
    for (int i = 0; i < repetitions; ++i) {
        for (float part : dash->all()) {
            dist_format_number(state, text, std::max(1.0, std::round(part * scale * 1e4)) / 1e4, 4);
            text += ' ';
        }
    }
    text.back() = ']';
    dist_format_number(state, text, phase * scale, 4);
    return text;
}

} // namespace

ps_value dist_rendering_intent(const gstate& gs) {
    const ps_value intent = gs.rendering_intent;
    const bool other = intent == "AbsoluteColorimetric"_n || intent == "Perceptual"_n || intent == "Saturation"_n;
    return other ? intent : ps_value(rip_status::ok);
}

rip_status dist_rendering_change(dist_state& state, const dist_dict* in_force, const dist_dict* wanted,
                                 dist_object*& result) {
    dist_dict dict{{"Type", dist_name{"ExtGState"}}};
    put_rendering(state, dict, in_force, wanted);
    return dist_obj_shared(state, std::move(dict), result);
}

void dist_clip_sync(dist_content& content) {
    clip_writer writer(content);
    content.clips.follow(content.ctx->gs->clip, writer);
}

rip_status dist_text_mark_begin(dist_content& content, dist_paint paint) {
    if (content.marks++ == 0) // The first page began before the host's parameters were set.
        content.is_read_back = content.kind == dist_content_kind::page && dist_is_for_reading(content.ctx);
    // The page model will need at least this much for each mark and for the points of its path.
    constexpr uint64_t per_mark = 200, bytes_per_point_byte = 2;
    const auto written = static_cast<uint64_t>(content.data->size());
    if (content.is_read_back &&
        !mem_painted_page_may_take(content.ctx, content.marks * per_mark + written / bytes_per_point_byte))
        return rip_status::VMerror;
    dist_clip_sync(content);
    RETURN_IF_FAILED(dist_extgstate_sync(content, paint));
    return content.state.error;
}

rip_status dist_mark_begin(dist_content& content, dist_paint paint) {
    dist_flush_marks(content);
    return dist_text_mark_begin(content, paint);
}

bool dist_stroke_joins_fill(dist_content& content) {
    dist_ext_state wanted;
    if (!(content.knocks_out || tr_is_plain(content.transparency)) || content.ctx->gs->overprint() ||
        !content.clips.in_force(content.ctx->gs->clip) || failed(wanted_ext_state(content, dist_paint::stroke, wanted)))
        return false;
    // Ghostscript 10.0 paints the line with the opacity of the fill if one operator paints both.
    if (!content.knocks_out && wanted.transparency.fill_alpha != wanted.transparency.stroke_alpha)
        return false;
    dist_dict missing = ext_state_difference(content, wanted);
    missing.erase("SA"); // Stroke adjustment changes nothing about the fill.
    if (content.knocks_out) {
        missing.erase("CA");
        // What alpha means isn't settled yet in a form whose fills were opaque, and changes nothing about them.
        if (content.emitted.ext.transparency.alpha_is_shape == dist_unknown_flag)
            missing.erase("AIS");
    }
    return missing.empty();
}

void dist_close_levels(dist_content& content) {
    dist_flush_marks(content);
    dist_end_shift(content);
    clip_writer writer(content);
    content.clips.close_all(writer);
}

bool dist_clipped_away(const dist_content& content, const device_box& box) {
    return !content.state.keeps_clipped_marks && dist_outside_clip(content, box);
}

bool dist_outside_clip(const dist_content& content, const device_box& box) {
    if (content.kind == dist_content_kind::page && !content.state.wants_current_page()) {
        // Until here the program may have added something to the pages that it has shown.
        if (content.state.is_behind_wanted_pages())
            ps_interrupt_program(content.ctx);
        return true;
    }
    const rip_path* clip = content.ctx->gs->clip;
    if (!content.culls || (content.kind == dist_content_kind::glyph && !clip->clip_shape))
        return false;
    // The page's own clip is rounded to pixels.
    constexpr float margin = 1;
    return (clip->region && clip->region->empty()) || box.x1 < clip->box.x0 - margin ||
           box.x0 > clip->box.x1 + margin || box.y1 < clip->box.y0 - margin || box.y0 > clip->box.y1 + margin;
}

rip_status dist_paint_colour_sync(dist_content& content, dist_side side) {
    if (!content.colour_allowed)
        return rip_status::ok;
    dist_colour colour;
    RETURN_IF_FAILED(dist_current_colour(content, colour));
    return dist_colour_sync(content, side, colour);
}

void dist_line_style_sync(dist_content& content, float scale, std::optional<float> width) {
    const gstate& gs = *content.ctx->gs;
    dist_line_style& line = content.emitted.line;
    std::string text;
    const auto change = [&](auto& in_force, auto wanted, const char* name) {
        // Differences that only come from the rounding of matrices don't count.
        if (std::fabs(static_cast<double>(in_force - wanted)) <= 1e-5 * std::fabs(static_cast<double>(wanted)))
            return;
        in_force = wanted;
        dist_format_number(content.state, text, static_cast<double>(wanted), 4);
        text += name;
    };
    change(line.cap, static_cast<int8_t>(gs.cap()), " J ");
    change(line.join, static_cast<int8_t>(gs.join()), " j ");
    change(line.miter_limit, gs.miter_limit, " M ");
    if (std::string dash = dash_operands(content.state, gs.dash, scale); dash != line.dash) {
        text += dash + " d ";
        line.dash = std::move(dash);
    }
    change(line.width, std::fabs(width.value_or(2 * gs.half_line_width * scale)), " w ");
    if (!text.empty()) {
        text.back() = '\n';
        dist_emit(content, text);
    }
}

rip_status dist_soft_mask_define(dist_state& state, int32_t id, dist_dict mask, const rip_matrix& to_device) {
    dist_object* object = nullptr;
    RETURN_IF_FAILED(dist_obj_shared(state, std::move(mask), object));
    state.part<soft_masks>().by_id[id] = {object, to_device};
    return rip_status::ok;
}

void dist_soft_mask_define(dist_state& state, int32_t id, dist_object& mask, const rip_matrix& to_device) {
    state.part<soft_masks>().by_id[id] = {&mask, to_device};
}

rip_status dist_transparency_params(dist_content& content, const tr_params& params) {
    dist_state& state = content.state;
    if (!dist_keeps_transparency(state)) {
        if (!tr_is_plain(params))
            dist_note_lost_transparency(state);
        return rip_status::ok;
    }
    if (params.mode < blend_mode::normal || params.mode > blend_mode::color)
        return rip_status::rangecheck;
    if (params.soft_mask > 0 && !state.part<soft_masks>().by_id.contains(params.soft_mask))
        return rip_status::undefined;
    content.transparency = params;
    content.transparency.soft_mask = std::max(params.soft_mask, 0);
    return rip_status::ok;
}

} // namespace rip
