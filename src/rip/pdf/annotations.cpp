// The pass over a page's annotations: each one's appearance stream is drawn into its rectangle.
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/appearance.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace rip {
namespace {

// Prepares a page's annotations for drawing, one at a time. pdf_annotations_push makes a frame
// that holds the list, and pdf_annotation_setup readies the item at content_index: it leaves a
// stream in state.appearance, or leaves that empty if there is nothing to draw. Normally the class
// annotation picks the stream, applies form data and fits it to the rectangle. With
// exec_all_annotations, the list holds the appearance streams themselves, and each is offered to
// the device.
enum annotation_flags { annotation_hidden = 2, annotation_prints = 4, annotation_stays_upright = 16 };

// Every appearance stream of every annotation: an array, or an error.
ps_value collect_appearances(rip_context* ctx, pdf_document* doc, const ps_array* annotations) {
    std::vector<ps_value> found; // It owns a reference to each.
    const auto release = [&] {
        for (ps_value v : found)
            ps_unref(ctx, v);
    };
    for (ps_value item : *annotations) {
        const ps_holder annotation(ctx, pdf_resolve(ctx, doc, item));
        if (!ps_is_dict(annotation.get()))
            continue;
        const ps_holder appearances(ctx, pdf_dict_get_resolved(ctx, doc, annotation.get().as<ps_dict>(), "AP"_n));
        if (!ps_is_dict(appearances.get()))
            continue;
        for (const dict_entry& entry : *appearances.get().as<ps_dict>()) {
            if (!entry.used())
                continue;
            const ps_holder appearance(ctx, pdf_resolve(ctx, doc, entry.value));
            // The value is kept as it stands in the dictionary, before pdf_resolve, so a reference
            // stays a reference. pdf_annotation_setup resolves it again.
            if (pdf_is_stream(appearance.get()))
                found.push_back(ps_ref(entry.value));
            else if (ps_is_dict(appearance.get()))
                for (const dict_entry& one : *appearance.get().as<ps_dict>()) {
                    if (!one.used())
                        continue;
                    const ps_holder stream(ctx, pdf_resolve(ctx, doc, one.value));
                    if (pdf_is_stream(stream.get()))
                        found.push_back(ps_ref(one.value));
                }
        }
    }
    ps_array* array = ps_array_new(ctx, found.size(), ctx->vm_mode);
    if (!array) {
        // No array exists to take over the references, so they are given back here.
        release();
        return rip_status::VMerror;
    }
    // The references move into the array with the values, so they are neither counted again nor
    // released.
    std::copy(found.begin(), found.end(), array->items);
    return array;
}

// One annotation, with the form field that a job has given for it.
class annotation {
public:
    annotation(rip_context* ctx, pdf_exec_state& state, ps_dict* dict)
        : ctx(ctx), state(state), doc(state.document), dict(dict) {}

    // Returning ok with state.appearance still empty means that the annotation is skipped. Only a
    // failure status stops the run.
    rip_status set_up() {
        if (ps_is_array(state.fdf)) {
            const ps_value match = pdf_field_find(ctx, doc, dict, state.fdf);
            if (match.is_error())
                return match.status();
            // With form data, an annotation without a matching field is drawn only if its subtype
            // is in the list of wanted ones.
            if (ps_is_dict(match))
                field = match.as<ps_dict>();
            else if (!subtype_wanted())
                return rip_status::ok;
        }
        const int64_t given = flags();
        // Of the two bits, the print bit must be set and the hidden bit clear. Flags of 4 or 20
        // pass, while 0, 2 and 6 don't.
        if ((given & (annotation_hidden | annotation_prints)) != annotation_prints)
            return rip_status::ok;
        if (const ps_value content = ps_dict_get(dict, "OC"_n); content != ps_no_value) {
            bool visible = true;
            // One return serves both cases: a failure passes on its status, and hidden content
            // returns ok with nothing to draw.
            if (rip_status status = pdf_oc_visible(ctx, doc, content, visible); failed(status) || !visible)
                return status;
        }
        float rect[4];
        const bool placed = pdf_get_numbers(ctx, doc, ps_dict_get(dict, "Rect"_n), rect);
        const ps_value stream = find_appearance();
        ps_holder held(ctx, stream);
        if (stream.is_error() || !pdf_is_stream(stream))
            return stream.is_error() ? stream.status() : rip_status::ok;
        // Tested only after a stream was found, so a bad rectangle doesn't matter for an
        // annotation that has no appearance.
        if (!placed)
            return rip_status::typecheck;
        read_field();
        state.appearance = std::move(held);
        const ps_holder subtype(ctx, get(dict, "Subtype"_n));
        const bool upright = given & annotation_stays_upright || subtype.get() == "Text"_n; // notes always are
        return place(state.appearance.get().as<pdf_stream>()->dictionary, rect,
                     upright ? upright_turn(rect) : identity_matrix);
    }

private:
    ps_value get(const ps_dict* from, ps_value key) { return pdf_dict_get_resolved(ctx, doc, from, key); }

    int64_t number(const ps_dict* from, ps_value key, int64_t otherwise) {
        const ps_holder value(ctx, get(from, key));
        int64_t result;
        return ps_get_integer(value.get(), &result) ? result : otherwise;
    }

    // The first item of the form data is expected to be an array of subtype names. If it is
    // missing or something else, no subtype is wanted.
    bool subtype_wanted() {
        const auto* list = state.fdf.get().as<ps_array>();
        const ps_value wanted = list->length ? list->items[0] : ps_no_value;
        const ps_holder subtype(ctx, get(dict, "Subtype"_n));
        return ps_is_array(wanted) && std::find(wanted.as<ps_array>()->begin(), wanted.as<ps_array>()->end(),
                                                subtype.get()) != wanted.as<ps_array>()->end();
    }

    int64_t flags() {
        int64_t value = number(dict, "F"_n, 0);
        if (!field)
            return value;
        // The field's own F replaces the annotation's flags altogether. The default of -1 tells a
        // missing key from a real 0.
        if (const int64_t own = number(field, "F"_n, -1); own >= 0)
            return own;
        // Bits are set before they are cleared, so ClrF wins where both name a bit. Flags of 4
        // with SetF 2 and ClrF 4 give 6 and then 2.
        value |= number(field, "SetF"_n, 0);
        return value & ~number(field, "ClrF"_n, 0);
    }

    // Returns a reference that the caller must release, an error, or ps_no_value if there is
    // nothing to draw. The field's appearances come before the annotation's own.
    ps_value find_appearance() {
        ps_holder appearances(ctx, field ? get(field, "AP"_n) : ps_no_value);
        if (appearances.get() != ps_no_value && !ps_is_dict(appearances.get()))
            return rip_status::typecheck;
        const ps_holder own(ctx, ps_is_dict(appearances.get()) ? ps_ref(appearances.get()) : get(dict, "AP"_n));
        if (!ps_is_dict(own.get()))
            return ps_no_value;
        ps_holder normal(ctx, get(own.get().as<ps_dict>(), "N"_n));
        // N is either the stream itself or a dictionary of states. A missing or null N is passed
        // on as it is, and set_up then skips the annotation.
        if (!ps_is_dict(normal.get()))
            return pdf_is_stream(normal.get()) || normal.get() == ps_no_value || normal.get().is_null()
                       ? normal.release()
                       : ps_value(rip_status::typecheck);
        // The field's state has precedence over the annotation's. Without a name, no state is
        // chosen and nothing is drawn.
        ps_value state_name = field ? ps_dict_get(field, "AS"_n) : ps_no_value;
        if (state_name == ps_no_value)
            state_name = ps_dict_get(dict, "AS"_n);
        const ps_holder name(ctx, state_name == ps_no_value ? state_name : pdf_resolve(ctx, doc, state_name));
        return name.get().is_name() ? get(normal.get().as<ps_dict>(), name.get()) : ps_no_value;
    }

    // Hands the text of a filled field to the frame. Only widgets with a matched field have it,
    // and only text and choice fields with a string as value replace their text.
    void read_field() {
        // Reset before the early return, so the alignment of the annotation before doesn't carry
        // over.
        state.quadding = 0;
        const ps_holder subtype(ctx, get(dict, "Subtype"_n));
        if (!field || !(subtype.get() == "Widget"_n))
            return;
        const ps_holder type(ctx, get(dict, "FT"_n));
        ps_holder value(ctx, get(field, "V"_n));
        if ((type.get() == "Tx"_n || type.get() == "Ch"_n) && ps_is_string(value.get()))
            state.replacement_text = std::move(value);
        state.quadding = static_cast<int32_t>(number(dict, "Q"_n, 0));
    }

    // Turns back what the page's own rotation will turn, around the upper left corner of the rectangle.
    rip_matrix upright_turn(const float (&rect)[4]) {
        static constexpr rip_matrix turns[] = {
            identity_matrix, {0, 1, -1, 0, 0, 0}, {-1, 0, 0, -1, 0, 0}, {0, -1, 1, 0, 0, 0}};
        const ps_holder page(ctx, pdf_page_lookup(ctx, doc, state.page_number));
        if (!ps_is_dict(page.get()))
            return identity_matrix;
        const float x = std::min(rect[0], rect[2]), y = std::max(rect[1], rect[3]);
        rip_matrix turn;
        // The corner moves to the origin, the turn is applied, and the corner moves back. The mask
        // keeps the index within the four turns: 360 gives 4 and so 0, and -90 gives -1 and so 3.
        // For a rectangle 100 500 120 520 on a page turned by 90, the corner (100, 520) stays and
        // (120, 520) goes to (100, 540).
        mtx_concat(turn, {1, 0, 0, 1, -x, -y}, turns[pdf_page_rotation(ctx, doc, page.get().as<ps_dict>()) / 90 & 3]);
        mtx_concat(turn, turn, {1, 0, 0, 1, x, y});
        return turn;
    }

    // Makes the appearance's box fill the rectangle, and clips to it.
    rip_status place(const ps_dict* form, const float (&rect)[4], const rip_matrix& turn) {
        RETURN_IF_FAILED(gs_push(ctx));
        ctx->gs->saved->kind = saved_kind::replay;
        gs_set_ctm(ctx, state.base_ctm);
        // The user unit is applied to the page's matrix before the form's own matrix comes into
        // play, so it scales the rectangle and the appearance alike.
        gs_scale_ctm(ctx, state.user_unit, state.user_unit);
        rip_matrix ctm = identity_matrix;
        if (float m[6]; pdf_get_numbers(ctx, doc, ps_dict_get(form, "Matrix"_n), m))
            ctm = {m[0], m[1], m[2], m[3], m[4], m[5]};
        float box[4];
        if (!pdf_get_numbers(ctx, doc, ps_dict_get(form, "BBox"_n), box))
            return rip_status::ok;
        // These are copies, so box keeps the form's own coordinates for the clip at the end.
        auto [x0, y0, x1, y1] = box;
        // Without width or height the divisions below would be by zero.
        if (!mtx_transform_rect(ctm, x0, y0, x1, y1) || x0 == x1 || y0 == y1)
            return rip_status::ok;
        // A box 0 0 10 20 in a rectangle 100 200 150 300 gets the scales 5 and 5 and the offsets
        // 100 and 200, so (10, 20) lands on (150, 300). The absolute values and minima let the
        // rectangle's corners come in any order.
        const float sx = std::fabs((rect[2] - rect[0]) / (x1 - x0)), sy = std::fabs((rect[3] - rect[1]) / (y1 - y0));
        mtx_concat(ctm, ctm,
                   {sx, 0, 0, sy, std::min(rect[0], rect[2]) - std::min(x0, x1) * sx,
                    std::min(rect[1], rect[3]) - std::min(y0, y1) * sy});
        // The order matters: the form's matrix, the fit to the rectangle, the turn, and the page
        // last. The turn is given in the page's coordinates, so it has to follow the fit.
        mtx_concat(ctm, ctm, turn);
        mtx_concat(ctm, ctm, ctx->gs->ctm);
        gs_set_ctm(ctx, ctm);
        // The matrix now contains the form's own, so the clip takes the box before its
        // transformation.
        return pdf_clip_to_box(ctx, box);
    }

    rip_context* ctx;
    pdf_exec_state& state;
    pdf_document* doc;
    ps_dict* dict;
    ps_dict* field = nullptr;
};

// Replaces the resources of the previous appearance with those of this form. Missing ones are
// allowed; those of a wrong type are an error, or count as missing when repairs are on.
rip_status take_resources(rip_context* ctx, pdf_exec_state& state, const ps_dict* form) {
    const ps_holder resources(ctx, pdf_dict_get_resolved(ctx, state.document, form, "Resources"_n));
    const bool usable = ps_is_dict(resources.get()) || resources.get().is_null() || resources.get() == ps_no_value;
    if (!usable && !ctx->params.repair_broken_pdf)
        return rip_status::typecheck;
    rip_status status;
    pdf_resources_release(ctx, state.resources);
    state.resources = pdf_resources_new(ctx, state.document, usable ? resources.get() : ps_no_value, status);
    return status;
}

// The stream becomes the next one to run, unless the device doesn't want it.
rip_status offer_appearance(rip_context* ctx, pdf_exec_state& state, ps_value stream) {
    // The placement starts as the identity, which leaves the appearance where the page's matrix
    // puts it unless the device changes it.
    appearance_request request{stream.as<pdf_stream>(), {1, 0, 0, 1, 0, 0}};
    RETURN_IF_FAILED(take_resources(ctx, state, request.stream->dictionary));
    // Any status but ok ends here, before the state is pushed and the appearance set, so the
    // stream isn't run.
    if (rip_status status = dev_ask<control::annotation_begin>(ctx, request); status != rip_status::ok)
        return accepted(status);
    RETURN_IF_FAILED(gs_push(ctx));
    ctx->gs->saved->kind = saved_kind::replay;
    rip_matrix ctm;
    mtx_concat(ctm, request.placement, state.base_ctm);
    gs_set_ctm(ctx, ctm);
    state.appearance = ps_share(ctx, stream);
    return rip_status::ok;
}

} // namespace

rip_status pdf_annotations_push(rip_context* ctx, pdf_exec_state& page) {
    pdf_document* doc = page.document;
    const ps_holder dict(ctx, pdf_page_lookup(ctx, doc, page.page_number));
    if (!ps_is_dict(dict.get()))
        return dict.get().status();
    ps_holder list(ctx, pdf_dict_get_resolved(ctx, doc, dict.get().as<ps_dict>(), "Annots"_n));
    if (list.get() == ps_no_value || list.get().is_null())
        return rip_status::ok;
    if (!ps_is_array(list.get()))
        return rip_status::typecheck;
    const bool all = page.flags & exec_all_annotations;
    // Either way the result carries a reference: the collected array is new, and release gives up
    // the one that list had.
    const ps_value annotations = all ? collect_appearances(ctx, doc, list.get().as<ps_array>()) : list.release();
    if (annotations.is_error())
        return annotations.status();
    ps_holder held(ctx, annotations);
    // An empty list needs no frame, so the page goes on at once.
    if (annotations.as<ps_array>()->length == 0)
        return rip_status::ok;

    pdf_exec_state* state = pdf_exec_push(ctx, content_kind::annotation, doc);
    if (!state)
        return rip_status::execstackoverflow;
    if (rip_status status = pdf_exec_inherit(ctx, *state, page); failed(status)) {
        // The frame is already on the stack, so it has to be taken off again before the error goes
        // out.
        ps_pop_frame(ctx);
        return status;
    }
    // Tells pdf_annotation_setup that the items are streams and not annotation dictionaries.
    if (all)
        state->flags |= exec_appearance_list | exec_all_annotations;
    state->user_unit = all ? 1 : page.user_unit;
    state->annotation_list = std::move(held);
    state->fdf = page.fdf;
    // The matrix at this point is the base from which each annotation starts, whatever the one
    // before did to its own.
    state->base_ctm = ctx->gs->ctm;
    // Success is told as `again`, because the new frame has yet to run.
    return pdf_gstate_reset(ctx, *state->gs) == rip_status::ok ? rip_status::again : rip_status::VMerror;
}

rip_status pdf_annotation_setup(rip_context* ctx, pdf_exec_state& state) {
    pdf_document* doc = state.document;
    // Cleared first, since an empty appearance is the sign for nothing to draw and the last
    // annotation's text mustn't reach this one.
    state.appearance = state.replacement_text = {};
    const ps_value item = state.annotation_list.get().as<ps_array>()->items[state.content_index];
    const ps_holder object(ctx, pdf_resolve(ctx, doc, item));
    if (state.flags & exec_appearance_list)
        return pdf_is_stream(object.get()) ? offer_appearance(ctx, state, object.get()) : rip_status::typecheck;
    if (!ps_is_dict(object.get()))
        return ctx->params.repair_broken_pdf ? rip_status::ok : rip_status::typecheck;
    // A skipped annotation ends here with ok. Resources are taken only for a stream that will be
    // drawn.
    if (rip_status status = annotation(ctx, state, object.get().as<ps_dict>()).set_up();
        failed(status) || !pdf_is_stream(state.appearance))
        return status;
    return take_resources(ctx, state, state.appearance.get().as<pdf_stream>()->dictionary);
}

} // namespace rip
