// "@dist" and the devices that capture marks like it: their operations and the control requests that they answer.
#include "rip/distiller/device/device.h"

#include "rip/distiller/areas.h"
#include "rip/distiller/job/job.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/keptpath.h"
#include "rip/graphics/operators.h"
#include "rip/patterns/patterns.h"

namespace rip {
namespace {

struct node_data {
    // "@dist" has the job's state, and each of the others a content of its own.
    std::unique_ptr<dist_state> state;
    std::unique_ptr<dist_content> content;
    ps_owner<rip_path*> path{}; // The next fill or stroke paints it.
    fill_rule rule = fill_rule::nonzero;
};

node_data& data_of(const dev_node* node) { return *static_cast<node_data*>(node->data); }

// ----- operations

rip_status ignore_change(rip_context*, dev_reason, dev_node*) { return rip_status::ok; }

rip_status fill(rip_context* ctx, dev_node* node) {
    rip_path* path = data_of(node).path;
    return path && !ctx->gs->erasing() ? dist_fill(dist_content_of(node), path, data_of(node).rule) : rip_status::ok;
}

rip_status stroke(rip_context*, dev_node* node) {
    rip_path* path = data_of(node).path;
    return path ? dist_stroke(dist_content_of(node), path) : rip_status::ok;
}

rip_status close_node(rip_context*, dev_node* node) {
    delete static_cast<node_data*>(std::exchange(node->data, nullptr));
    return rip_status::ok;
}

// Calls `take` with the name and class of each device that stands in for one of the engine's.
template<class F> void for_each_stand_in(F take) {
    // Transparency is written down, not composited.
    for (const char* name : {"@transparencyfront", "@transparencyfront2", "@transparency"})
        take(name, nullfilter_device);
    for (const dist_area* area : dist_areas())
        for (const dist_device_row* row = area->devices; row && row->name; ++row)
            take(row->name, row->make());
}

rip_status close_page_node(rip_context* ctx, dev_node* node) {
    if (node->data && ctx->distiller == data_of(node).state.get())
        dist_stand_in(*data_of(node).state, false);
    return close_node(ctx, node);
}

// ----- control requests

// Answers the requests about the page as a whole, and nothing to any other.
std::optional<rip_status> page_control(dist_state& state, const control_request& request) {
    switch (request.code) {
    case control::marks_end:
        // The job has shown a page, unless its device is only set up.
        state.page->holds_pages = *request.as<control::marks_end>() == 0;
        return std::nullopt;
    case control::page_output:
        return dist_showpage(state, state.ctx->gs->page_device->page_count - 1, dist_page_reason::shown);
    case control::page_start:
        // What a program does behind the last wanted page, before its next mark ends it, takes a moment.
        if (constexpr uint64_t moment = 1'000'000'000; state.is_behind_wanted_pages())
            state.ctx->work.cut_to(moment);
        dist_page_erased(state);
        [[fallthrough]];
    case control::forget_page:
        dist_page_reset(state);
        return rip_status::ok;
    case control::pdf_permissions: // A document that forbids anything is not copied.
        return *request.as<control::pdf_permissions>() == -1 ? rip_status::ok : rip_status::invalidaccess;
    case control::adapter_rotation:
        state.part<dist_page_hints>().rotation = *request.as<control::adapter_rotation>();
        return rip_status::ok;
    case control::adapter_orientation:
        state.part<dist_page_hints>().quarter_turns = *request.as<control::adapter_orientation>();
        return rip_status::ok;
    case control::adapter_offset:
        return dist_page_offset(state, *request.as<control::adapter_offset>());
    default:
        return std::nullopt;
    }
}

std::optional<rip_status> content_control(dist_content& content, const control_request& request) {
    switch (request.code) {
    case control::operator_override:
        return dist_request_dispatch(content, *request.as<control::operator_override>());
    case control::transparency_params:
        return dist_transparency_params(content, *request.as<control::transparency_params>());
    case control::black_point_mode:
        if (const ps_value name = *request.as<control::black_point_mode>(); dist_compat_level(content.state) == 20)
            content.black_point = name == "ON"_n || name == "OFF"_n ? name : ps_value(rip_status::ok);
        return rip_status::ok;
    case control::adapter_matrix: // The stream has no matrix in force but its first one.
        *request.as<control::adapter_matrix>() = content.to_device;
        return rip_status::handled;
    default:
        return std::nullopt;
    }
}

} // namespace

void dist_stand_in(dist_state& state, bool wanted) {
    rip_context* ctx = state.ctx;
    ctx->distiller = wanted ? &state : nullptr;
    for_each_stand_in([ctx, wanted](const char* name, const dev_class& stand_in) {
        if (wanted)
            static_cast<void>(dev_register(ctx, name, stand_in));
        else
            dev_unregister(ctx, name);
    });
    pattern_expire_cells(ctx);
}

dist_content& dist_innermost(dist_content& content) {
    dist_content* inner = &content;
    while (inner->nested)
        inner = inner->nested.get();
    return *inner;
}

dist_content& dist_own_content(const dev_node* node) {
    const node_data& data = data_of(node);
    return data.content ? *data.content : *data.state->page;
}

rip_path* dist_node_path(const dev_node* node) { return data_of(node).path; }

dist_content& dist_content_of(const dev_node* node) { return dist_innermost(dist_own_content(node)); }

dist_content* dist_chain_content(const dev_node* node) {
    while (node && !(node->dev.set_path == dev_keep_path<node_data> && node->data))
        node = node->next;
    return node ? &dist_content_of(node) : nullptr;
}

void dist_node_attach(dev_node* node, std::unique_ptr<dist_content> content) {
    node->data = new node_data{nullptr, std::move(content)};
}

rip_status dist_dev_control(rip_context* ctx, const control_request& request, dev_node* node) {
    if (request.code == control::gsaved || !node->data)
        return send_control(ctx, request, node->next);
    for (const dist_area* area : dist_areas())
        if (area->control)
            if (const std::optional<rip_status> answer = area->control(dist_content_of(node), request))
                return *answer;
    std::optional<rip_status> answer = content_control(dist_content_of(node), request);
    if (!answer && data_of(node).state)
        answer = page_control(*data_of(node).state, request);
    return answer ? *answer : send_control(ctx, request, node->next);
}

dev_class dist_capture_class(const char* name) {
    dev_class device = {
        .name = name,
        .flags = dev_keeps_geometry | dev_interprets,
        .state = 0,
        // Marks read the state when they are made.
        .colour = ignore_change,
        .overprint = ignore_change,
        .halftone = ignore_change,
        .transfer = ignore_change,
        .set_path = dev_keep_path<node_data>,
        .set_region = dev_set_region_as_path,
        .fill = fill,
        .stroke = stroke,
        .clip = ignore_change,
        .close = close_node,
        .control = dist_dev_control,
    };
    for (const dist_area* area : dist_areas())
        if (area->fill_slots)
            area->fill_slots(device);
    return device;
}

rip_status dist_device_push(rip_context* ctx, std::unique_ptr<dist_state> state) {
    dev_class device = dist_capture_class("@dist");
    device.flags |= dev_has_page;
    device.close = close_page_node;
    RETURN_IF_FAILED(dev_push(ctx, device));
    dist_state& job = *state;
    ctx->gs->device_chain->data = new node_data{std::move(state), nullptr};
    dist_stand_in(job, true);

    // Programs look for these in systemdict.
    std::vector<ps_value> operators;
    for (const char* name :
         {"pdfmark", "currentdistillerparams", "setdistillerparams", "setoverprintmode", ".setblendmode"})
        if (operators.emplace_back(ps_name_intern(ctx, name)).is_error())
            return rip_status::VMerror;
    return dev_override_operators(ctx, operators.data(), static_cast<int>(operators.size()));
}

} // namespace rip
