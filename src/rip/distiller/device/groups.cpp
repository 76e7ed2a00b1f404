#include "rip/distiller/device/groups.h"

#include "rip/distiller/colour/functions.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/colour/spaces.h"
#include "rip/distiller/device/device.h"
#include "rip/distiller/device/forms.h"
#include "rip/distiller/text/textobject.h"
#include "rip/functions/function.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/losses.h"

#include <algorithm>

namespace rip {
namespace {

// Each content that a group was begun in has this part. A group that needs no form leaves its marks where they are.
struct open_groups {
    struct group {
        tr_params around; // This was in force where the group began.
        bool has_form = false, is_object = false;
        bool knocked_out = false; // Did the content knock out before the object began?
    };
    std::vector<group> list;
};

// The form that takes a group's marks has this part.
struct group_form {
    dist_object* object = nullptr;
    dist_dict attributes; // These become the entry Group.
    bool is_mask = false;
    dist_dict mask;      // These are the entries of a soft mask, apart from its group.
    int32_t mask_id = 0; // The reader tells it at the end. It stays 0 when an error has ended the mask.
};

// A page has this part when the group of a PDF page is its own.
struct page_group {
    dist_dict attributes;
};

struct lost_transparency {
    bool any = false;
    int32_t components = 0; // The page's group names a space with this many, or none.
};

dist_dict attributes_of(dist_state& state, const tr_group_params& params) {
    dist_dict group{{"S", dist_name{"Transparency"}}};
    if (const int32_t components = params.space > 0 ? params.space & int32_t{cspace_ncomps} : 0)
        group["CS"] = dist_cspace_value(
            state, dist_space_with_profile(state, dist_plain_device_space(state, static_cast<size_t>(components)),
                                           params.profile));
    if (params.flags & tr_group_isolated)
        group["I"] = true;
    if (params.flags & tr_group_knockout)
        group["K"] = true;
    return group;
}

// The clip in force holds for all that the group or the mask is used for.
dist_array clip_box(const dist_content& content) {
    rip_path* clip = content.ctx->gs->clip;
    path_stroke_outline(content.ctx, clip);
    constexpr float margin = 1; // The clip may be rounded to pixels.
    const device_box& box = clip->box;
    float corners[4] = {box.x0 - margin, box.y0 - margin, box.x1 + margin, box.y1 + margin};
    if (!mtx_transform_rect(content.from_device, corners[0], corners[1], corners[2], corners[3]))
        std::ranges::fill(corners, 0.0F);
    return dist_numbers(corners);
}

rip_status begin_group(dist_content& content, const tr_group_params& params) {
    dist_state& state = content.state;
    std::vector<open_groups::group>& open = content.part<open_groups>().list;
    open.push_back({.around = content.transparency, .knocked_out = content.knocks_out});
    if (params.flags & tr_group_of_object) {
        dist_flush_marks(content);
        open.back().is_object = content.knocks_out = true;
        return rip_status::ok;
    }
    const bool is_mask = params.flags & tr_group_softmask;
    if (params.flags & tr_group_of_page && params.space > 0)
        state.part<lost_transparency>().components = params.space & int32_t{cspace_ncomps};
    if (!is_mask) {
        const bool is_plain = tr_is_plain(content.transparency);
        if (!dist_keeps_transparency(state) || (params.flags & tr_group_undeclared && is_plain))
            return rip_status::ok;
        if (params.flags & tr_group_of_page && is_plain && !content.marked && &content == state.page.get()) {
            content.part<page_group>().attributes = attributes_of(state, params);
            return rip_status::ok;
        }
    }
    open.back().has_form = true;
    dist_flush_marks(content);
    content.nested = std::make_unique<dist_content>(state, dist_content_kind::form, content.to_device);
    dist_content& form = *content.nested;
    form.outer = &content;
    form.colour_allowed = is_mask || content.colour_allowed;
    form.knocks_out = params.flags & tr_group_knockout;
    // The other parameters of transparency are those around the group.
    form.emitted.ext.transparency = tr_made_plain(content.transparency);
    if (is_mask)
        form.emitted.ext.transparency.alpha_is_shape = dist_unknown_flag;
    group_form& group = form.part<group_form>();
    group.object = &dist_obj_new(state, dist_dict{{"BBox", clip_box(content)}});
    group.attributes = attributes_of(state, params);
    group.is_mask = is_mask;
    if (is_mask) // A mask by alpha says that it has no components.
        group.mask = {{"Type", dist_name{"Mask"}}, {"S", dist_name{params.space == 0 ? "Alpha" : "Luminosity"}}};
    return rip_status::ok;
}

// Returns the content that the innermost open group was begun in, or null. It may be the one around the group's form.
dist_content* owner_of_group(dist_content& content) {
    for (dist_content* owner = &content; owner; owner = owner->outer)
        if (const open_groups* open = owner->find_part<open_groups>(); open && !open->list.empty())
            return owner;
    return nullptr;
}

rip_status end_group(dist_content& content, int32_t mask_id) {
    dist_content* owner = owner_of_group(content);
    if (!owner)
        return rip_status::ok;
    std::vector<open_groups::group>& open = owner->part<open_groups>().list;
    const open_groups::group ended = open.back();
    open.pop_back();
    if (ended.has_form && owner->nested) {
        if (group_form* group = owner->nested->find_part<group_form>(); group)
            group->mask_id = mask_id;
        while (owner->nested)
            RETURN_IF_FAILED(dist_form_end(*owner));
    }
    if (ended.is_object) {
        dist_flush_marks(*owner);
        owner->knocks_out = ended.knocked_out;
        return rip_status::ok;
    }
    owner->transparency = ended.around;
    return rip_status::ok;
}

// An error may have cut the page short, and the job goes on.
rip_status end_abandoned_groups(dist_content& content) {
    for (dist_content* owner = owner_of_group(content); owner; owner = owner_of_group(*owner))
        RETURN_IF_FAILED(end_group(dist_innermost(*owner), no_mask));
    return rip_status::ok;
}

rip_status set_transfer(dist_content& content, group_form& group, const function& transfer) {
    dist_sampled_function table{{{0, 1}}, {{0, 1}}};
    RETURN_IF_FAILED(table.sample(content.ctx, transfer.work(),
                                  [&transfer](const float* in, float* out) { return transfer(in, out); }));
    return dist_function_capture_sampled(content.state, table, group.mask["TR"]);
}

// The current colour is that of the backdrop, in the group's space.
rip_status set_backdrop(dist_content& content, group_form& group) {
    dist_colour colour;
    RETURN_IF_FAILED(dist_without_waiting(content.ctx, dist_current_colour(content, colour)));
    if (!colour.space)
        return rip_status::handled;
    group.attributes["CS"] = dist_cspace_value(content.state, *colour.space);
    group.mask["BC"] = dist_numbers(std::span(colour.values).first(colour.space->components()));
    return rip_status::handled;
}

// The page model's adapter tells only of paths that are filled and stroked as one object.
bool is_object_of_model(dist_content& content, const control_request& request) {
    if (const auto* begun = request.as<control::group_begin>())
        return begun->flags & tr_group_of_object;
    return request.code == control::group_end && owner_of_group(content);
}

std::optional<rip_status> group_control(dist_content& content, const control_request& request) {
    if (content.ctx->dom && !is_object_of_model(content, request))
        return std::nullopt;
    group_form* group = content.find_part<group_form>();
    switch (request.code) {
    case control::grestored:
        if (!content.ctx->in_pdf_job)
            RETURN_IF_FAILED(end_abandoned_groups(content));
        return std::nullopt;
    case control::group_begin:
        return begin_group(content, *request.as<control::group_begin>());
    case control::group_end:
        return end_group(content, *request.as<control::group_end>());
    case control::group_colour:
        return group ? dist_colour_space_value(content, request.as<control::group_colour>()->space,
                                               group->attributes["CS"])
                     : rip_status::ok;
    case control::softmask_transfer_function:
        return group ? set_transfer(content, *group, *request.as<control::softmask_transfer_function>()->body)
                     : rip_status::ok;
    case control::group_backdrop_done:
        return group ? set_backdrop(content, *group) : rip_status::handled;
    case control::softmask_handled:
        if (dist_keeps_transparency(content.state))
            return rip_status::handled;
        dist_note_lost_transparency(content.state);
        return rip_status::ok;
    default:
        return std::nullopt;
    }
}

// - dist_lost_transparency components true, or false. Has the page lost its transparency? Then another device may draw
// it from now on, until the page device comes back.
rip_status answer_lost_transparency(dist_content& content) {
    rip_context* ctx = content.ctx;
    const lost_transparency lost = std::exchange(content.state.part<lost_transparency>(), {});
    if (!lost.any)
        return ps_push(ctx, ps_value::of_bool(false));
    // A page whose group names no space is blended in that of its colours. One that mixes inks with RGB stays in RGB,
    // which has the brighter colours.
    dist_content& page = *content.state.page;
    dist_flush_marks(page);
    const int32_t of_colours = page.seen.cmyk && !page.seen.rgb ? 4 : 3;
    RETURN_IF_FAILED(ps_push(ctx, ps_value::of_int(lost.components > 0 ? lost.components : of_colours)));
    RETURN_IF_FAILED(ps_push(ctx, ps_value::of_bool(true)));
    return rip_status::ok;
}

// - dist_stand_aside -. The next page device may be another one. The job goes on when its own comes back.
rip_status stand_aside(dist_content& content) {
    dist_stand_in(content.state, false);
    return rip_status::ok;
}

const dist_request_row group_requests[] = {
    {"dist_lost_transparency", answer_lost_transparency}, {"dist_stand_aside", stand_aside}, {}};

// Only `PDFrun` makes an image of such a page; a job that runs the page by itself loses its transparency.
rip_status tell_loss(dist_content& page, dist_object&) {
    if (std::exchange(page.state.part<lost_transparency>(), {}).any)
        rip_warn(page.ctx, "A page has lost its transparency, which the file may not have");
    return rip_status::ok;
}

} // namespace

bool dist_keeps_transparency(dist_state& state) {
    if (dist_compat_level(state) < 14)
        return false;
    return state.params.allow_transparency ||
           dist_ps_get(state.ctx, dist_system_dict(state.ctx, "QuorinDict"), "KeepPDFTransparency").is_true();
}

bool dist_in_object(const dist_content& content) {
    const open_groups* open = content.find_part<open_groups>();
    return open && !open->list.empty() && open->list.back().is_object;
}

void dist_note_lost_transparency(dist_state& state) { state.part<lost_transparency>().any = true; }

rip_status dist_group_finish(dist_content& outer, dist_content& form) {
    group_form* group = form.find_part<group_form>();
    if (!group)
        return rip_status::ok;
    dist_state& state = outer.state;
    if (group->is_mask && (group->mask_id <= 0 || !dist_keeps_transparency(state)))
        return rip_status::handled;
    RETURN_IF_FAILED(dist_content_into(form, *group->object));
    if (!group->is_mask && !form.marked)
        return rip_status::handled;
    group->object->dict()["Group"] = std::move(group->attributes);
    dist_object* object = group->object;
    RETURN_IF_FAILED(dist_form_write(state, object));
    if (group->is_mask) {
        group->mask["G"] = object;
        RETURN_IF_FAILED(dist_soft_mask_define(state, group->mask_id, std::move(group->mask), form.to_device));
        return rip_status::handled;
    }
    RETURN_IF_FAILED(dist_mark_begin(outer));
    outer.seen |= form.seen;
    outer.seen.transparency = true;
    const rip_matrix placement = dist_to_stream(outer, form.to_device);
    dist_text_shown_by_form(outer, dist_text_shown(form), placement);
    RETURN_IF_FAILED(dist_form_show(outer, *object, placement));
    return rip_status::handled;
}

void dist_page_group_put(dist_content& page, dist_dict& entries) {
    if (const page_group* group = page.find_part<page_group>())
        entries["Group"] = group->attributes;
}

const dist_area dist_groups_area = {.requests = group_requests, .control = group_control, .page_end = tell_loss};

} // namespace rip
