// "@disclist": records a page. While the page is drawn from its list, calls pass through to the devices behind.
#include "rip/colour/blend.h"
#include "rip/displaylist/devices.h"
#include "rip/displaylist/store.h"
#include "rip/fonts/font.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/vm.h"

#include <utility>

namespace rip {
namespace {

// True while calls go into the list. With no list in the node, or while the list's store is being
// played, it is false, and the callbacks below send their calls to the next device. Without the
// second test, playing a page would record its marks again.
bool records(const dev_node* node) { return node->data && !list_of(node)->store->playing; }

// The state is compared when a mark needs it: most changes need no note.
template<rip_status (*forward)(rip_context*, dev_reason, dev_node*)>
rip_status changed(rip_context* ctx, dev_reason reason, dev_node* node) {
    // While the page is recorded, the devices behind hear nothing of such a change; they get it
    // when the list is played.
    return records(node) ? rip_status::ok : forward(ctx, reason, node->next);
}

rip_status list_colour(rip_context* ctx, dev_reason reason, dev_node* node) {
    if (!records(node))
        return send_colour(ctx, reason, node->next);
    // Nothing is written yet, so any number of colour changes between two marks costs no more than
    // this flag.
    list_of(node)->store->colour_due = true;
    return rip_status::ok;
}

rip_status list_overprint(rip_context* ctx, dev_reason reason, dev_node* node) {
    if (!records(node))
        return send_overprint(ctx, reason, node->next);
    list_of(node)->store->colour_due = true; // It tells which inks are left alone.
    return rip_status::ok;
}

rip_status list_pattern(rip_context* ctx, dev_reason reason, pattern_record* pattern, dev_node* node) {
    if (!records(node))
        return send_pattern(ctx, reason, pattern, node->next);
    list_of(node)->store->colour_due = true;
    return rip_status::ok;
}

rip_status list_set_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    if (!records(node))
        return send_path(ctx, path, rule, node->next);
    dl_set_path(list_of(node), path, rule);
    return rip_status::ok;
}

rip_status list_set_region(rip_context* ctx, region* shape, dev_node* node) {
    return records(node) ? dl_set_region(list_of(node), shape) : send_region(ctx, shape, node->next);
}

rip_status list_fill(rip_context* ctx, dev_node* node) {
    return records(node) ? dl_record_paint(ctx, list_of(node), paint_fill) : send_fill(ctx, node->next);
}

rip_status list_stroke(rip_context* ctx, dev_node* node) {
    return records(node) ? dl_record_paint(ctx, list_of(node), paint_stroke) : send_stroke(ctx, node->next);
}

rip_status list_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    return records(node) ? dl_record_glyphs(ctx, list_of(node), run) : send_glyphs(ctx, run, node->next);
}

rip_status list_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    return records(node) ? dl_record_image_begin(ctx, list_of(node), image, true)
                         : send_image_begin(ctx, image, node->next);
}

rip_status list_image_end(rip_context* ctx, dev_node* node) {
    return records(node) ? dl_record_image_end(ctx, list_of(node)) : send_image_end(ctx, node->next);
}

rip_status list_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    return records(node) ? dl_record_image_data(ctx, list_of(node), image) : send_image_data(ctx, image, node->next);
}

rip_status list_render_page(rip_context* ctx, dev_node* node) {
    if (!records(node))
        return send_render_page(ctx, node->next);
    // The call ends here while recording: the store is cleared, and the devices behind aren't told
    // of the page.
    list_of(node)->store->clear(false);
    return rip_status::ok;
}

rip_status list_paint_object(rip_context* ctx, display_list* other, const line_state* recorded, line_state* current,
                             dev_node* node) {
    if (!records(node))
        return send_paint_object(ctx, other, recorded, current, node->next);
    const rip_status status = dl_record_list(ctx, list_of(node), other, *current);
    // A list that was taken as one mark is reported as `handled` instead of `ok`, so that the
    // caller can tell the two apart. Failures go back unchanged.
    return status == rip_status::ok ? rip_status::handled : status;
}

rip_status list_blend(rip_context* ctx, const blend_params& params, dev_node* node) {
    return records(node) ? dl_record_blend(ctx, list_of(node), params, false) : send_blend(ctx, params, node->next);
}

rip_status list_blend_shaped(rip_context* ctx, const blend_params& params, dev_node* node) {
    return records(node) ? dl_record_blend(ctx, list_of(node), params, true)
                         : send_blend_shaped(ctx, params, node->next);
}

rip_status list_event(rip_context* ctx, int32_t event, dev_node* node) {
    return records(node) ? dl_record_marker(ctx, list_of(node), event) : send_gstate_event(ctx, event, node->next);
}

// ----- control requests

list_use use_in_page(control request) {
    // The table in control.inc makes one case for each request, and this expansion picks the
    // column for pages. A code without a row leaves the switch and is passed on, so new requests
    // reach the devices behind unless a row says otherwise.
    switch (request) {
#define ROW(name, number, record, page, cell)                                                                          \
    case control::name:                                                                                                \
        return list_use::page;
#include "rip/graphics/control.inc"
#undef ROW
    }
    return list_use::pass;
}

rip_status list_control(rip_context* ctx, const control_request& request, dev_node* node) {
    display_list* list = list_of(node);
    switch (request.code) {
    // The new list is counted before the old one is released, as both may be the same and the last
    // count could go. A null request leaves the node without a list, and from then on the
    // callbacks pass their calls on.
    case control::page_list_install: {
        auto* given = request.as<control::page_list_install>();
        if (given)
            ps_ref(given);
        node->data = given;
        ps_unref(ctx, list);
        return rip_status::ok;
    }
    // The devices behind hear of this in either case, but the store is only cleared while it
    // records. Clearing it during playback would take away the records that are being read.
    case control::forget_page:
        if (records(node))
            list->store->clear(false);
        return send_control(ctx, request, node->next);
    default:
        break;
    }
    // A node without a list doesn't leave here. It still drops what the table doesn't pass on.
    if (list && list->store->playing)
        return send_control(ctx, request, node->next);

    // The answer comes from the spaces that are open in the recording. The devices behind aren't
    // asked, since they haven't seen the recorded groups yet.
    if (const auto* query = request.as<control::colorant_query>())
        return list ? list->store->open_spaces.answer(ctx, *query) : rip_status::ok;
    const list_use use = use_in_page(request.code);
    if (use == list_use::pass)
        return send_control(ctx, request, node->next);
    // Without a list there is nowhere to record, so requests that would be recorded are swallowed
    // like those to be dropped.
    if (use == list_use::drop || !list)
        return rip_status::ok;
    dl_store& s = *list->store;
    dl_follow_groups(ctx, list, request);
    // The flag is only added here. It stays when later requests close the space, because the list
    // as a whole then has transparency.
    if (s.open_spaces.composites_page())
        list->flags |= dl_has_transparency;
    // The dictionary owns the pattern's record, and `restore` may part the two, so the store has
    // to keep both.
    if (auto* pattern = request.as<control::pattern_colour>()) {
        s.keep(pattern);
        if (pattern->dictionary)
            s.keep(pattern->dictionary);
    }
    if (request.code == control::transparency_params) { // The next mark writes them, if it needs others than the last.
        s.groups.follow(request);
        return rip_status::ok;
    }
    // Such a request is recorded as well. The flag makes the next mark look at the colour again.
    if (use == list_use::record_colour)
        s.colour_due = true;
    return dl_record_control(ctx, list, request);
}

} // namespace

// The node's `data` is the list itself, which `page_list_install` puts there. The entries made
// from `changed` do nothing while a page is recorded.
const dev_class page_list_device = {
    .name = "@disclist",
    .flags = dev_filter | dev_interprets | dev_list_boundary | dev_data_object | dev_has_page,
    .state = 0,
    .colour = list_colour,
    .overprint = list_overprint,
    .halftone = changed<send_halftone>,
    .transfer = changed<send_transfer>,
    .set_path = list_set_path,
    .set_region = list_set_region,
    .fill = list_fill,
    .stroke = list_stroke,
    .clip = changed<send_clip>,
    .glyphs = list_glyphs,
    .image_begin = list_image_begin,
    .image_end = list_image_end,
    .image_data = list_image_data,
    .render_page = list_render_page,
    .paint_object = list_paint_object,
    .pattern = list_pattern,
    .blend = list_blend,
    .blend_shaped = list_blend_shaped,
    .control = list_control,
    .gstate_event = list_event,
};

} // namespace rip
