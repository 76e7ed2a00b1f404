// execform. A form's procedure runs once, into a display list, which is then drawn, and kept for the next time.
#include "rip/displaylist/devices.h"
#include "rip/displaylist/list.h"
#include "rip/displaylist/store.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

using cache = std::vector<display_list_globals::cache_entry>;

cache::iterator find(cache& forms, const ps_object* key) {
    return std::find_if(forms.begin(), forms.end(), [key](const auto& e) { return e.key == key; });
}

// What the colours of a form depend on beside their own values.
std::vector<ps_value> colour_conversions(const gstate& gs) {
    std::vector<ps_value> all = {gs.colour_rendering, gs.rendering_intent};
    if (gs.state_flags & state_default_transfer)
        return all;
    all.insert(all.end(), gs.transfer.begin(), gs.transfer.end());
    all.insert(all.end(), {gs.black_generation, gs.undercolor_removal, gs.halftone_dict});
    return all;
}

void drop(rip_context* ctx, cache::iterator entry) {
    const display_list_globals::cache_entry dropped = std::move(*entry); // It may have forms of its own to drop.
    ctx->system->cur_form_cache -= static_cast<int32_t>(dropped.bytes);
    ctx->lists->forms.erase(entry);
}

void remember(rip_context* ctx, form_record* form, display_list* list) {
    cache& forms = ctx->lists->forms;
    // A host keeps the marks of some lists, which then are nothing but their records.
    const int64_t size = std::max<int64_t>(list->bytes, sizeof *list), item_limit = ctx->params.max_form_item,
                  limit = ctx->system->max_form_cache;
    if ((item_limit && size > item_limit) || (limit > 0 && size > limit))
        return;
    while (!forms.empty() && limit > 0 && limit - ctx->system->cur_form_cache < size)
        drop(ctx, forms.end() - 1);
    std::vector<ps_holder> conversions;
    for (const ps_value value : colour_conversions(*ctx->gs))
        conversions.push_back(ps_share(ctx, value));
    forms.insert(forms.begin(), {form, ps_share(ctx, list), size, ps_share(ctx, ctx->gs->font), ctx->gs->colour,
                                 std::move(conversions)});
    ctx->system->cur_form_cache += static_cast<int32_t>(size);
}

bool is_same_plain_colour(const colour_record& a, const colour_record& b) {
    return !(a.flags & (cspace_devicen | cspace_pattern)) && a.space == b.space && a.index == b.index &&
           a.icc_index == b.icc_index && std::ranges::equal(a.values, b.values);
}

// Returns true if the list may show a font or a colour that its procedure inherited and that has changed since. Marks
// before the first change of colour take the current one, but those after a grestore have the inherited one recorded.
// Recorded colours and images have gone through the transfer functions of that time.
bool inherits_other_state(const display_list_globals::cache_entry& entry, const gstate& gs) {
    const display_list& list = *entry.list;
    if (list.flags & dl_has_glyphs && !(list.flags & dl_font_changed) && entry.font != gs.font)
        return true;
    if ((list.store->items[item_colour] || list.flags & dl_has_image) &&
        !std::ranges::equal(entry.conversions, colour_conversions(gs)))
        return true;
    return list.store->items[item_colour] && !is_same_plain_colour(entry.colour, gs.colour);
}

bool is_document(const gstate* gs) { return gs->state_flags & state_document_content; }
bool may_record(const rip_context* ctx) { return !ctx->params.disable_ps_form_cache || is_document(ctx->gs); }

rip_status draw_list(rip_context* ctx, const form_record* form, display_list* list) {
    dl_place(ctx->gs, form->matrix, list->replayed);
    return send_paint_object(ctx, list);
}

struct form_frame {
    enum class step : uint8_t { start, recorded, drawn, finished };
    ps_owner<form_record*> form; // The procedure may use the dictionary for something else.
    ps_owner<ps_dict*> dictionary;
    ps_owner<display_list*> list;
    step at;
    bool restore_due, cacheable, records;
    // The procedure runs under `stopped`, since what it paints before an error is to show. After it has run, this is
    // true if it was stopped.
    bool may_stop;
    rip_matrix pattern_base;
    uint32_t last_pattern_before, oldest_pattern_before; // oldest_pattern_set of the form around this one

    ps_value run(cont_frame& frame);
    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, dictionary.get()); }
    void leave(rip_context* ctx) const;
    rip_status take_list(rip_context* ctx);
};

// The list leaves the recorder, and the graphics state is that of the operator again.
rip_status form_frame::take_list(rip_context* ctx) {
    const gstate* below = ctx->gs;
    while (below && below->kind != saved_kind::recording)
        below = below->saved;
    if (!below)
        return rip_status::limitcheck;
    auto id = static_cast<int32_t>(form->id);
    RETURN_IF_FAILED(dev_ask<control::list_identity>(ctx, id, below->device_chain));
    display_list* taken = nullptr;
    RETURN_IF_FAILED(dev_ask<control::form_list_end>(ctx, taken, below->device_chain));
    list = {ctx, taken};
    if (!list)
        return rip_status::limitcheck;
    restore_due = false;
    const rip_status status = gs_restore_to(ctx, nullptr, saved_kind::recording);
    if (!failed(status) && cacheable && ctx->graphics->oldest_pattern_set > last_pattern_before)
        remember(ctx, form, list);
    return status;
}

ps_value form_frame::run(cont_frame& frame) {
    rip_context* ctx = frame.ctx;
    gstate* gs = ctx->gs;
    switch (at) {
    case step::start:
        at = may_record(ctx) ? step::recorded : step::finished;
        RETURN_IF_FAILED(ps_push_ref(ctx, dictionary.get()));
        gs->colour.flags |= colour_force_update;
        gs->runs_procedure = true;
        gs->sets_overprint = false;
        pattern_base = std::exchange(ctx->graphics->pattern_base, gs->ctm);
        may_stop = records && !is_document(gs);
        if (!may_stop)
            return ps_dict_get(dictionary, "PaintProc"_n);
        RETURN_IF_FAILED(ps_push_ref(ctx, ps_dict_get(dictionary, "PaintProc"_n)));
        return ps_dict_get(ctx->systemdict, "stopped"_n);
    case step::recorded: {
        gs->colour.flags &= ~uint32_t{colour_force_update};
        gs->runs_procedure = false;
        ctx->graphics->pattern_base = pattern_base;
        if (!records) {
            at = step::finished;
            restore_due = false;
            return gs_pop(ctx);
        }
        at = step::drawn;
        if (may_stop) {
            may_stop = *ctx->op == ps_true;
            cacheable &= !may_stop;
            ps_pop(ctx);
        }
        const rip_status status = take_list(ctx);
        if (status != rip_status::ok)
            return status;
        [[fallthrough]];
    }
    case step::drawn: {
        at = step::finished;
        const rip_status status = accepted(draw_list(ctx, form, list));
        if (status != rip_status::ok)
            return status;
        [[fallthrough]];
    }
    case step::finished:
        if (std::exchange(restore_due, false)) {
            gs->colour.flags &= ~uint32_t{colour_force_update};
            ctx->graphics->pattern_base = pattern_base;
            return gs_pop(ctx);
        }
        return std::exchange(may_stop, false) ? ps_dict_get(ctx->systemdict, "stop"_n) : ps_value(rip_status::ok);
    }
    return rip_status::ok;
}

void form_frame::leave(rip_context* ctx) const {
    if (records)
        ctx->graphics->oldest_pattern_set = std::min(ctx->graphics->oldest_pattern_set, oldest_pattern_before);
    if (restore_due) {
        if (at != step::start)
            ctx->graphics->pattern_base = pattern_base;
        static_cast<void>(records ? gs_restore_to(ctx, nullptr, saved_kind::recording) : gs_pop(ctx));
    }
}

rip_status form_draw(rip_context* ctx, form_record* form) {
    cache& forms = ctx->lists->forms;
    // Lists keep text as masks, of which charpath can't use the outlines.
    const bool drawn_directly = ctx->gs->device_flags & (dev_recorder | dev_glyph_outlines);
    bool cacheable = !drawn_directly;
    auto entry = drawn_directly ? forms.end() : find(forms, form);
    if (entry != forms.end()) {
        std::rotate(forms.begin(), entry, entry + 1);
        entry = forms.begin();
    }
    const auto unusable = [&] { // another holder still needs the list: leave it there, and keep no second one
        if (entry->list->refs == 1)
            drop(ctx, entry);
        else
            cacheable = false;
    };
    if (is_document(ctx->gs)) {
        const rip_status offer = dev_ask<control::form_cached>(ctx, *form);
        if (offer == rip_status::handled || failed(offer))
            return accepted(offer);
        if (entry != forms.end())
            unusable();
    } else if (entry != forms.end()) {
        const rip_status status =
            inherits_other_state(*entry, *ctx->gs) ? rip_status::ok : draw_list(ctx, form, entry->list);
        if (status != rip_status::ok)
            return accepted(status);
        unusable();
    }

    auto* frame = ps_push_frame<form_frame>(ctx, 0, "@form"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->form = ps_share(ctx, form);
    frame->dictionary = ps_share(ctx, form->dictionary);
    frame->cacheable = cacheable && form_keeps_details(*form, ctx->gs->ctm);
    const auto prepare = [&]() -> rip_status {
        gstate* gs = ctx->gs;
        rip_matrix m;
        mtx_concat(m, form->matrix, gs->ctm);
        ps_owner<rip_path*> box;
        RETURN_IF_FAILED(path_make_rect(ctx, m, form->bbox[0], form->bbox[1], form->bbox[2], form->bbox[3], box));
        if (!drawn_directly && may_record(ctx)) {
            RETURN_IF_FAILED(dev_push_display_list(ctx, "@formdisplaylist", std::move(box), false, m));
            frame->records = frame->restore_due = true;
            frame->last_pattern_before = ctx->lists->last_pattern_id;
            frame->oldest_pattern_before = std::exchange(ctx->graphics->oldest_pattern_set, UINT32_MAX);
            return dev_ask<control::form_list_begin>(ctx, *form);
        }
        RETURN_IF_FAILED(gs_push(ctx));
        frame->restore_due = true;
        // A recorder clips to the box itself, and so do the procedures of PDF forms.
        if (!is_document(gs)) {
            const rip_status clipped = gs_clip_with_path(ctx, box, fill_rule::nonzero);
            RETURN_IF_FAILED(clipped);
            if (clipped == rip_status::ok)
                RETURN_IF_FAILED(send_clip_path(ctx, box, fill_rule::nonzero));
        }
        gs_set_ctm(ctx, m);
        return rip_status::ok;
    };
    const rip_status status = prepare();
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    return rip_status::again;
}

void sort_box(float (&box)[4]) {
    if (box[0] > box[2])
        std::swap(box[0], box[2]);
    if (box[1] > box[3])
        std::swap(box[1], box[3]);
}

rip_status form_new(rip_context* ctx, ps_dict* dict) {
    int32_t type;
    float box[4], matrix[6];
    if (!ps_get_int(ps_dict_get(dict, "FormType"_n), &type) || type != 1)
        return rip_status::rangecheck;
    if (!ps_get_float_array(ps_dict_get(dict, "BBox"_n), box, 4) ||
        !ps_get_float_array(ps_dict_get(dict, "Matrix"_n), matrix, 6) ||
        !ps_is_procedure(ps_dict_get(dict, "PaintProc"_n)))
        return rip_status::typecheck;
    sort_box(box);
    auto* form = vm_new<form_record>(ctx, type_form, dict->attributes & attr_global);
    if (!form)
        return rip_status::VMerror;
    form->id = ++ctx->lists->last_form_id;
    form->matrix = {matrix[0], matrix[1], matrix[2], matrix[3], matrix[4], matrix[5]};
    std::copy_n(box, 4, form->bbox);
    if (const rip_status status = ps_dict_put(ctx, dict, "Implementation"_n, ps_true); status != rip_status::ok) {
        ps_unref(ctx, form);
        return status;
    }
    form->dictionary = dict;
    dict->represents = form;
    dict->attributes &= ~attr_write;
    return rip_status::ok;
}

rip_status op_execform(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    auto* dict = ctx->op->as<ps_dict>();
    if (!dict->represents)
        RETURN_IF_FAILED(form_new(ctx, dict));
    if (dict->represents->type != type_form)
        return rip_status::typecheck;
    RETURN_IF_FAILED(rip_spend(ctx, platform::work_budget::per_mark)); // It may lie off the page and leave no mark.
    const rip_status status = form_draw(ctx, static_cast<form_record*>(dict->represents));
    if (!failed(status))
        ps_pop(ctx);
    return status;
}

} // namespace

bool form_keeps_details(const form_record& form, const rip_matrix& ctm) {
    // The least share that the shorter side has of the coordinates. Their numbers then distort it by less than a
    // hundredth, and a hairline on a large sheet still counts as a form that repeats.
    constexpr double least_share = 2e-5;
    rip_matrix m;
    mtx_concat(m, form.matrix, ctm);
    float x0 = form.bbox[0], y0 = form.bbox[1], x1 = form.bbox[2], y1 = form.bbox[3];
    const double area = std::abs((double(m.a) * m.d - double(m.b) * m.c) * (double(x1) - x0) * (double(y1) - y0));
    if (!mtx_transform_rect(m, x0, y0, x1, y1))
        return false;
    const double longer_side = std::max(x1 - x0, y1 - y0);
    const double farthest = std::max({std::abs(x0), std::abs(y0), std::abs(x1), std::abs(y1)});
    return area > least_share * farthest * longer_side;
}

bool form_record_release(rip_context* ctx, ps_object* object) {
    if (!ctx->lists)
        return true;
    cache& forms = ctx->lists->forms;
    if (const auto entry = find(forms, object); entry != forms.end())
        drop(ctx, entry);
    return true;
}

const operator_row display_list_operators[] = {
    {"execform", op_execform},
    {},
};

} // namespace rip
