#include "rip/distiller/device/forms.h"

#include "rip/displaylist/store.h"
#include "rip/distiller/device/device.h"
#include "rip/distiller/device/groups.h"
#include "rip/distiller/text/textobject.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/numbers.h"

#include <deque>
#include <ranges>

namespace rip {

struct dist_form {
    dist_object* object = nullptr;
    size_t index = 0; // This is its place among the job's forms.
    rip_matrix matrix;
    float bbox[4] = {};
    // These are the form's own counts. While it is captured, they hold what the page had before.
    std::array<int64_t, 4> text_directions{};
    dist_seen seen{};

    // This is set for the appearance of an annotation, which is never painted.
    std::optional<dist_old_reference> appearance;
    bool has_identity = false; // If true, others know it by its object, so that no equal form can replace it.
    // If the number is not 0, the form is the group of the soft mask with these entries.
    int32_t soft_mask_id = 0;
    dist_dict soft_mask;
};

namespace {

// The names of forms in content streams begin with this.
constexpr const char* form_prefix = "Fm";

// The engine's cache may keep a list longer than the job lasts, so lists point here weakly.
struct job_forms {
    std::deque<std::shared_ptr<dist_form>> all; // Those that were released leave null, or no place at the end.
    // The form that was captured last mostly is a group that is about to be painted. The text of all forms would fill
    // the memory.
    const dist_form* last = nullptr;
    std::vector<dist_shown_glyph> text_of_last;

    std::shared_ptr<dist_form> add() {
        const std::shared_ptr<dist_form>& form = all.emplace_back(std::make_shared<dist_form>());
        form->index = all.size() - 1;
        return form;
    }
    // A page may paint millions of groups, each of them once.
    void release(const dist_form& form) {
        if (last == &form)
            last = nullptr;
        all[form.index].reset();
        while (!all.empty() && !all.back())
            all.pop_back();
    }
};

// What a form's procedure finds in force, and may paint with. The stream has these values written into it, so it serves
// again only where they are the same.
struct inherited_state {
    dist_colour colour;
    bool colour_allowed = true;
    const dist_dict* rendering = nullptr;
    uint32_t paint_flags = 0;
    float half_line_width = 0, miter_limit = 0;
    int32_t dash_serial = 0;
    const ps_dict* font = nullptr;
    std::optional<rip_matrix> pattern_space{}; // A pattern stays where it is while the form moves.
    tr_params transparency{};

    bool operator==(const inherited_state&) const = default;
};

rip_status read_inherited(dist_content& content, const rip_matrix& form_to_device, inherited_state& found) {
    const gstate& gs = *content.ctx->gs;
    found = {{},
             content.colour_allowed,
             nullptr,
             gs.paint_flags & ~uint32_t{paint_ctm_conformal},
             gs.half_line_width,
             gs.miter_limit,
             gs.dash_serial,
             gs.font};
    RETURN_IF_FAILED(dist_current_colour(content, found.colour));
    if (found.colour.pattern)
        found.pattern_space = form_to_device;
    found.transparency = content.transparency;
    found.transparency.mark_flags = 0;
    return dist_rendering_entries(content, found.rendering);
}

// The content that captures the form has this part. Afterwards the form's display list has a copy of it.
struct capture {
    std::weak_ptr<dist_form> form;
    inherited_state inherited;
    ps_holder font; // While this holds it, no other font can have the address in `inherited`.
    bool painted = false;
};

// ----- painting

rip_status dist_form_paint(dist_content& content, dist_form& form, const rip_matrix& to_device) {
    const rip_matrix& m = form.matrix;
    if (form.appearance || m.a * m.d == m.b * m.c)
        return rip_status::ok;
    rip_matrix user_space; // The reader applies the form's Matrix itself.
    mtx_concat_inverse_left(user_space, form.matrix, to_device);

    if (form.soft_mask_id > 0) {
        dist_dict entries = form.soft_mask;
        entries["G"] = form.object;
        return dist_soft_mask_define(content.state, form.soft_mask_id, std::move(entries), user_space);
    }
    auto [x0, y0, x1, y1] = form.bbox;
    if (mtx_transform_rect(to_device, x0, y0, x1, y1) && dist_clipped_away(content, {x0, x1, y0, y1}))
        return rip_status::ok;
    RETURN_IF_FAILED(dist_mark_begin(content));
    content.seen |= form.seen;
    for (size_t i = 0; i < form.text_directions.size(); ++i)
        content.state.text_directions[i] += form.text_directions[i];
    const rip_matrix placement = dist_to_stream(content, user_space);
    if (const job_forms& forms = content.state.part<job_forms>(); forms.last == &form)
        dist_text_shown_by_form(content, forms.text_of_last, placement);
    return dist_form_show(content, *form.object, placement);
}

rip_status dist_form_replay_hook(rip_context*, display_list* list, const line_state*, line_state* current,
                                 decltype(dev_class::paint_object), dev_node* node) {
    capture& captured = *static_cast<capture*>(list->host);
    const std::shared_ptr<dist_form> form = captured.form.lock();
    dist_content* content = dist_chain_content(node);
    if (!form || !content)
        return rip_status::ok;
    if (std::exchange(captured.painted, true)) {
        inherited_state now;
        RETURN_IF_FAILED(read_inherited(*content, current->ctm, now));
        if (now != captured.inherited)
            return rip_status::ok;
    }
    RETURN_IF_FAILED(dist_form_paint(*content, *form, current->ctm));
    return rip_status::handled;
}

// ----- what the page model adds to a form's dictionary

rip_status read_host_reference(dist_content& content, const ps_dict* description, dist_form& form) {
    static constexpr const char* keys[] = {"ObjectRefDocIdLo",       "ObjectRefDocIdHi", "ObjectRefAllocatorIdLo",
                                           "ObjectRefAllocatorIdHi", "ObjectRefNum",     "ObjectRefGeneration"};
    if (dist_ps_get(content.ctx, description, keys[0]) == ps_no_value || !content.state.host)
        return rip_status::ok;
    uint64_t words[std::size(keys)];
    for (size_t i = 0; i < std::size(keys); ++i) {
        const ps_value value = dist_ps_get(content.ctx, description, keys[i]);
        if (!value.is_int())
            return rip_status::undefined;
        words[i] = static_cast<uint32_t>(value.integer());
    }
    form.has_identity = true;
    content.state.host->object_replaced({words[1] << 32 | words[0], words[3] << 32 | words[2],
                                         static_cast<int32_t>(words[4]), static_cast<int32_t>(words[5])},
                                        *form.object);
    return rip_status::ok;
}

void read_appearance(dist_content& content, const ps_dict* description, dist_form& form) {
    const auto get = [&](const char* key) { return dist_ps_get(content.ctx, description, key); };
    if (!get("AppearanceStream").is_true())
        return;
    dist_old_reference old;
    if (!ps_get_int(get("ObjId"), &old.number) || !ps_get_int(get("ObjGen"), &old.generation))
        old = {};
    form.appearance = old;
    form.has_identity = true;
    if (content.state.update && old.number > 0) {
        form.object->number = old.number;
        form.object->generation = old.generation;
    }
}

rip_status read_soft_mask(dist_content& content, const ps_dict* description, dist_form& form) {
    const auto get = [&](const char* key) { return dist_ps_get(content.ctx, description, key); };
    if (get("SMask") == ps_no_value)
        return rip_status::ok;
    if (!get("ID").is_int())
        return rip_status::undefined;
    form.soft_mask_id = static_cast<int32_t>(get("ID").integer());
    form.soft_mask = {{"Type", dist_name{"Mask"}},
                      {"S", dist_name{get("SMask") == ps_value::of_int(2) ? "Alpha" : "Luminosity"}}};
    if (!(get("BC") == ps_no_value))
        RETURN_IF_FAILED(dist_value_from(content.ctx, get("BC"), form.soft_mask["BC"]));
    return get("TR") == ps_no_value ? rip_status::ok : dist_function_value(content, get("TR"), form.soft_mask["TR"]);
}

rip_status read_description(dist_content& content, const ps_dict* description, dist_form& form) {
    const auto get = [&](const char* key) { return dist_ps_get(content.ctx, description, key); };
    dist_dict& dict = form.object->dict();
    for (const char* key : {"StructParent", "StructParents"})
        if (!(get(key) == ps_no_value))
            RETURN_IF_FAILED(dist_value_from(content.ctx, get(key), dict[key]));
    if (const ps_value group = get("Group"); !(group == ps_no_value)) {
        if (!ps_is_dict(group))
            return rip_status::typecheck;
        content.seen.transparency = true;
        RETURN_IF_FAILED(dist_group_value(content, *group.as<ps_dict>(), dict["Group"]));
        const dist_dict* written = dict.get("Group").as<dist_dict>();
        content.knocks_out = written && written->get("K").is_true();
    }
    if (const ps_value properties = get("VEXAPDFProperties"); !(properties == ps_no_value) && content.state.host) {
        dist_value entries;
        RETURN_IF_FAILED(content.state.host->operand_value(content.state, properties, entries));
        if (entries.as<dist_dict>())
            dict.merge(*entries.as<dist_dict>());
    }
    read_appearance(content, description, form);
    RETURN_IF_FAILED(read_host_reference(content, description, form));
    return read_soft_mask(content, description, form);
}

// ----- "@formdisplaylist"

void put_form_keys(dist_object& object) {
    object.dict().merge({{"Type", dist_name{"XObject"}}, {"Subtype", dist_name{"Form"}}, {"FormType", 1}});
}

void put_form_name(dist_state& state, dist_object& object) {
    object.dict()["Name"] = dist_name{dist_obj_resource_name(state, object, form_prefix)};
}

rip_status write_form(dist_state& state, dist_object& object) {
    if (!object.written)
        put_form_name(state, object);
    return dist_obj_write(state, object);
}

rip_status open_capture(rip_context* ctx, dev_node* node) {
    dist_content* outer = dist_chain_content(node->next);
    if (!outer)
        return rip_status::undefined;
    auto content = std::make_unique<dist_content>(outer->state, dist_content_kind::form, ctx->gs->ctm);
    content->colour_allowed = outer->colour_allowed;
    capture& captured = content->part<capture>();
    if (ctx->dom) { // The page model's marks bring their own colours and pens.
        RETURN_IF_FAILED(dist_rendering_entries(*outer, captured.inherited.rendering));
        content->emitted.ext.overprint = content->emitted.ext.stroke_adjust = false;
        content->emitted.ext.transparency.alpha_is_shape = dist_unknown_flag; // Groups don't reset it.
        content->emitted.ext.rendering_intent = dist_rendering_intent(*ctx->gs);
        content->emitted.ext.black_point = content->black_point = outer->black_point;
    } else {
        RETURN_IF_FAILED(read_inherited(*outer, ctx->gs->ctm, captured.inherited));
        content->transparency = content->emitted.ext.transparency = outer->transparency;
    }
    captured.font = ps_share(ctx, ps_value(ctx->gs->font));
    content->emitted.ext.rendering = content->rendering_at_start = captured.inherited.rendering;
    dist_node_attach(node, std::move(content));
    return rip_status::ok;
}

rip_status begin_capture(dist_content& content, const form_record& description) {
    dist_state& state = content.state;
    const std::shared_ptr<dist_form> form = state.part<job_forms>().add();
    content.part<capture>().form = form;
    form->matrix = description.matrix;
    std::ranges::copy(description.bbox, form->bbox);
    form->text_directions = state.text_directions;
    form->object = &dist_obj_new(state, dist_dict{{"BBox", dist_numbers(form->bbox)}});
    if (!mtx_is_identity(form->matrix))
        form->object->dict()["Matrix"] = dist_matrix_array(form->matrix);
    put_form_keys(*form->object);
    return read_description(content, description.dictionary, *form);
}

rip_status end_capture(dist_content& content, display_list*& list) {
    dist_state& state = content.state;
    const std::shared_ptr<dist_form> form = content.part<capture>().form.lock();
    if (!form)
        return rip_status::undefined;
    RETURN_IF_FAILED(dist_content_into(content, *form->object));
    const std::span<const dist_shown_glyph> text = dist_text_shown(content);
    state.part<job_forms>().last = form.get();
    state.part<job_forms>().text_of_last.assign(text.begin(), text.end());
    RETURN_IF_FAILED(form->has_identity ? write_form(state, *form->object) : dist_form_write(state, form->object));
    form->seen = content.seen;
    // The form's text counts each time that it is painted.
    std::swap(form->text_directions, state.text_directions);
    for (size_t i = 0; i < state.text_directions.size(); ++i)
        form->text_directions[i] -= state.text_directions[i];

    rip_status status = rip_status::ok;
    list = dl_form_list_new(state.ctx, &status);
    if (!list)
        return status;
    list->play = dist_form_replay_hook;
    list->host = new capture(content.part<capture>());
    list->host_release = [](void* host) { delete static_cast<capture*>(host); };
    return rip_status::ok;
}

rip_status capture_control(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    case control::form_list_begin:
        return begin_capture(dist_own_content(node), *request.as<control::form_list_begin>());
    case control::form_list_end:
        return end_capture(dist_own_content(node), *request.as<control::form_list_end>());
    case control::adapter_form:
        *request.as<control::adapter_form>() = dist_own_content(node).part<capture>().form.lock().get();
        return rip_status::handled;
    case control::list_clip:
    case control::list_identity:
        return rip_status::ok;
    default:
        return dist_dev_control(ctx, request, node);
    }
}

const dist_device_row form_devices[] = {
    {"@formdisplaylist",
     [] {
         dev_class device = dist_capture_class("@formdisplaylist");
         device.open = open_capture;
         device.control = capture_control;
         return device;
     }},
    {},
};

std::optional<rip_status> form_control(dist_content& content, const control_request& request) {
    const auto* placement = request.as<control::adapter_form_place>();
    if (!placement)
        return std::nullopt;
    if (!placement->form)
        return rip_status::typecheck;
    RETURN_IF_FAILED(dist_form_paint(content, *placement->form, placement->to_device));
    if (placement->is_last)
        content.state.part<job_forms>().release(*placement->form);
    return rip_status::handled;
}

// ----- forms of pdfmarks

// Each content that a pdfmark has begun has this part.
struct bracket {
    dist_object* object = nullptr;
    // Where the stream has painted the form that was ended last inside it.
    const dist_object* inner = nullptr;
    int64_t inner_start = 0, inner_end = 0;
    bool paints_itself = false; // If true, the form is painted where it was begun, even on the page.
};

void nest_form(dist_content& content, dist_object& object, rip_path* outside) {
    dist_flush_marks(content);
    put_form_keys(object);
    content.nested =
        std::make_unique<dist_content>(content.state, dist_content_kind::form, content.ctx->gs->ctm, outside);
    content.nested->outer = &content;
    content.nested->culls = false; // The form may be painted anywhere.
    content.nested->part<bracket>().object = &object;
}

// dictionary dist_begin_proxy -. The marks up to dist_end_proxy become a form with these entries.
rip_status begin_proxy(dist_content& content) {
    rip_context* ctx = content.ctx;
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    dist_value entries;
    RETURN_IF_FAILED(ps_is_dict(*ctx->op) ? dist_value_from(ctx, *ctx->op, entries) : rip_status::typecheck);
    ps_pop(ctx);
    nest_form(content, dist_obj_new(content.state, std::move(entries)), ctx->gs->clip);
    content.nested->part<bracket>().paints_itself = true;
    return rip_status::ok;
}

// key value dist_proxy_entry -. The open proxy's picture has this property, too.
rip_status add_proxy_entry(dist_content& content) {
    rip_context* ctx = content.ctx;
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    dist_value value;
    RETURN_IF_FAILED(ctx->op[-1].is_name() ? dist_value_from(ctx, *ctx->op, value) : rip_status::typecheck);
    if (const bracket* own = content.find_part<bracket>(); own && own->paints_itself)
        if (dist_dict* versions = own->object->dict()["OPI"].as<dist_dict>())
            for (auto& [version, entries] : *versions)
                if (dist_dict* picture = entries.as<dist_dict>())
                    (*picture)[ps_name_chars(ctx, ctx->op[-1])] = value;
    ps_pop(ctx, 2);
    return rip_status::ok;
}

rip_status end_proxy(dist_content& content) {
    const bracket* own = content.find_part<bracket>();
    return own && own->paints_itself ? dist_form_end(*content.outer) : rip_status::ok;
}

const dist_request_row form_requests[] = {
    {"dist_begin_proxy", begin_proxy}, {"dist_end_proxy", end_proxy}, {"dist_proxy_entry", add_proxy_entry}, {}};

} // namespace

rip_status dist_form_show(dist_content& content, dist_object& form, const rip_matrix& placement) {
    const bool moved = !dist_is_identity(placement);
    if (moved)
        dist_emit_q(content);
    dist_emit_concat_matrix(content, placement);
    dist_emit_resource(content, dist_resource::xobject, form, form_prefix);
    dist_emit(content, " Do\n");
    if (moved)
        dist_emit_Q(content);
    // pdftocairo 22.12 forgets the soft mask in force when it has painted a group, so the next mark sets it again.
    constexpr int32_t unknown_mask = -1;
    if (int32_t& mask = content.emitted.ext.transparency.soft_mask; mask != 0)
        mask = unknown_mask;
    return content.state.error;
}

rip_status dist_form_write(dist_state& state, dist_object*& form) {
    put_form_keys(*form);
    RETURN_IF_FAILED(dist_obj_merge_equal(state, form));
    return write_form(state, *form);
}

void dist_form_begin(dist_content& content, dist_object& object) {
    nest_form(content, object, content.clips.outside());
}

rip_status dist_form_end(dist_content& outer) {
    if (!outer.nested)
        return rip_status::undefined;
    dist_content* parent = &outer;
    while (parent->nested->nested)
        parent = parent->nested.get();
    const std::unique_ptr<dist_content> form = std::move(parent->nested);
    if (const rip_status status = dist_group_finish(*parent, *form); status != rip_status::ok)
        return accepted(status);
    dist_object& object = *form->part<bracket>().object;
    RETURN_IF_FAILED(dist_content_into(*form, object));
    put_form_name(outer.state, object);
    if (form->part<bracket>().paints_itself) // Any other one has a name, by which later marks may add to it.
        RETURN_IF_FAILED(dist_obj_write(outer.state, object));
    parent->seen |= form->seen;

    bracket* around = parent->find_part<bracket>();
    if (!around && !form->part<bracket>().paints_itself)
        return rip_status::ok;
    RETURN_IF_FAILED(dist_mark_begin(*parent));
    const int64_t start = parent->data->size();
    RETURN_IF_FAILED(dist_form_show(*parent, object, dist_to_stream(*parent, form->to_device)));
    if (around) {
        around->inner = &object;
        around->inner_start = start;
        around->inner_end = parent->data->size();
    }
    return rip_status::ok;
}

rip_status dist_named_xobject_do(dist_content& content, dist_object& object) {
    dist_flush_marks(content);
    if (bracket* own = content.find_part<bracket>();
        own && own->inner == &object && own->inner_end == content.data->size()) {
        content.data->truncate(own->inner_start);
        own->inner = nullptr;
    }
    RETURN_IF_FAILED(dist_mark_begin(content));
    return dist_form_show(content, object, dist_to_stream(content, content.ctx->gs->ctm));
}

dist_object* dist_form_find_appearance(dist_state& state, int32_t number, int32_t generation) {
    // The form that is asked for has mostly just been captured.
    for (const std::shared_ptr<dist_form>& form : std::views::reverse(state.part<job_forms>().all))
        if (form && form->appearance == dist_old_reference{number, generation})
            return form->object;
    return nullptr;
}

const dist_area dist_forms_area = {.devices = form_devices, .requests = form_requests, .control = form_control};

} // namespace rip
