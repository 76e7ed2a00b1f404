// Marked content, and what optional content hides.
//
// The chain is told of marked content. "@pdf_optional_content" stands in front of it when the document has layers, and
// lets no marks pass between a BDC that hides and its EMC.
#include "rip/graphics/device.h"
#include "rip/graphics/displaylist.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <utility>

namespace rip {

// ----- is it visible?

namespace {

// A layer whose intent doesn't fit the configuration is not_applicable rather than visible, so
// that lists of layers and expressions can pass over it without letting it decide the result. In
// the final answer of pdf_oc_visible it counts as visible.
enum class visibility { hidden, visible, not_applicable };

// Answers whether the content that belongs to a layer, or to a membership dictionary, is shown.
// of_value sends a layer to group and a membership to membership, which asks group about its
// layers or hands an expression to evaluate. evaluate and operand call each other for nested
// arrays and end in group. Use one object for one question, since the count of expressions isn't
// set back.
class optional_content {
public:
    optional_content(rip_context* ctx, pdf_document* doc) : ctx(ctx), doc(doc) {}

    // Sets result to visible before anything else. The other methods count on that, as many of
    // their early returns leave result untouched. A null, a missing value or a dictionary of
    // another type is therefore visible, and only a resolved object that isn't a dictionary fails.
    rip_status of_value(ps_value value, visibility& result) {
        result = visibility::visible;
        if (value.is_null() || value == ps_no_value)
            return rip_status::ok;
        const ps_holder object(ctx, pdf_resolve(ctx, doc, value));
        if (object.get().is_null() || object.get() == ps_no_value)
            return rip_status::ok;
        if (!ps_is_dict(object.get()))
            return rip_status::typecheck;
        const auto* dict = object.get().as<ps_dict>();
        const ps_holder type(ctx, get(dict, "Type"_n));
        if (type.get() == "OCG"_n)
            return group(value, dict, result);
        return type.get() == "OCMD"_n ? membership(dict, result) : rip_status::ok;
    }

private:
    // What it returns has to be released, so each caller puts it in a ps_holder.
    ps_value get(const ps_dict* dict, ps_value key) { return pdf_dict_get_resolved(ctx, doc, dict, key); }

    // Does the name, or one of the array's, fit the configuration's intent?
    bool intents_meet(ps_value wanted, ps_value own) {
        // The list may be a single name or an array. Items of an array may be references, so each
        // is resolved before it is compared.
        const auto has = [this](ps_value list, ps_value name) {
            if (!ps_is_array(list))
                return list == name;
            return std::any_of(list.as<ps_array>()->begin(), list.as<ps_array>()->end(), [&](ps_value v) {
                const ps_holder item(ctx, pdf_resolve(ctx, doc, v));
                return item.get() == name;
            });
        };
        if (has(wanted, "All"_n))
            return true;
        // One common name is enough: with a configuration that wants View and Design, a layer with
        // only Design fits.
        if (!ps_is_array(own))
            return has(wanted, own);
        return std::any_of(own.as<ps_array>()->begin(), own.as<ps_array>()->end(), [&](ps_value v) {
            const ps_holder item(ctx, pdf_resolve(ctx, doc, v));
            return has(wanted, item.get());
        });
    }

    // Expects result to be visible already. A layer that is given directly has no reference to
    // look for in the configuration's lists, so it stays visible, as do layers when the document
    // has no configuration.
    rip_status group(ps_value reference, const ps_dict* dict, visibility& result) {
        if (!pdf_is_ref(reference))
            return rip_status::ok;
        // The host may decide first. With "handled" its answer is final, with "ok" it has no
        // opinion and the configuration below decides, and a failure is passed on.
        if (ctx->config->layer_visible) {
            bool visible = true;
            const rip_status answer = ctx->config->layer_visible(ctx, doc, reference, &visible);
            if (answer == rip_status::handled)
                result = visible ? visibility::visible : visibility::hidden;
            if (answer != rip_status::ok)
                return failed(answer) ? answer : rip_status::ok;
        }
        if (!ps_is_dict(doc->oc_configuration))
            return rip_status::ok;
        const auto* configuration = doc->oc_configuration.as<ps_dict>();
        const ps_holder base(ctx, get(configuration, "BaseState"_n));
        if (!base.get().is_name() && base.get() != ps_no_value && !base.get().is_null())
            return rip_status::typecheck;
        // Only OFF starts with the layers hidden. A missing state or any other name counts as on.
        const bool off = base.get() == "OFF"_n;

        const ps_holder wanted(ctx, get(configuration, "Intent"_n)), own(ctx, get(dict, "Intent"_n));
        // A missing intent counts as View on either side, so a layer and a configuration that both
        // say nothing fit each other.
        const auto or_view = [](ps_value v) { return v == ps_no_value || v.is_null() ? "View"_n : v; };
        if (!intents_meet(or_view(wanted.get()), or_view(own.get()))) {
            result = visibility::not_applicable;
            return rip_status::ok;
        }
        // Only the exceptions to the base state matter: the ON list if layers start off, the OFF
        // list otherwise. The other list isn't read.
        const ps_holder list(ctx, get(configuration, off ? "ON"_n : "OFF"_n));
        bool listed = false;
        if (ps_is_array(list.get()))
            for (ps_value v : *list.get().as<ps_array>())
                listed |= pdf_is_ref(v) && pdf_ref_number(v) == pdf_ref_number(reference);
        // With layers on by default, off is false: a layer in the OFF list makes listed true, the
        // two differ and it is hidden. With layers off by default, one in the ON list makes both
        // true and it is visible.
        result = off == listed ? visibility::visible : visibility::hidden;
        return rip_status::ok;
    }

    // An expression takes precedence over the policy and the list of layers, which aren't read if
    // there is one. As in group, result must be visible on entry, since an empty list, or one
    // whose items are all skipped, leaves it so.
    rip_status membership(const ps_dict* dict, visibility& result) {
        // The bound is a little below 1.6, so that the rounding of a floating-point version can't
        // shut out 1.6 itself.
        if (doc->version >= 1.599F || ctx->params.optional_content_in_old_pdf) {
            const ps_holder expression(ctx, get(dict, "VE"_n));
            if (expression.get() != ps_no_value && !expression.get().is_null())
                return evaluate(expression.get(), result, 0);
        }
        // A policy that is missing or unknown matches none of the three names and so works as
        // AnyOn.
        const ps_holder policy(ctx, get(dict, "P"_n));
        const bool all_on = policy.get() == "AllOn"_n, all_off = policy.get() == "AllOff"_n,
                   any_off = policy.get() == "AnyOff"_n;
        // The entry is kept unresolved beside the resolved one, because group needs the reference
        // if a single layer stands here instead of an array.
        const ps_value given = ps_dict_get(dict, "OCGs"_n);
        const ps_holder groups(ctx, get(dict, "OCGs"_n));
        if (groups.get() == ps_no_value || groups.get().is_null())
            return rip_status::ok;
        if (ps_is_dict(groups.get())) {
            RETURN_IF_FAILED(group(given, groups.get().as<ps_dict>(), result));
            // With one layer "all" and "any" mean the same, so only on or off matters: a hidden
            // layer under AnyOff makes on false and the policy's side true, which differ, and the
            // content shows.
            const bool on = result != visibility::hidden;
            result = on != (all_off || any_off) ? visibility::visible : visibility::hidden;
            return rip_status::ok;
        }
        if (!ps_is_array(groups.get()))
            return rip_status::typecheck;
        for (ps_value v : *groups.get().as<ps_array>()) {
            const ps_holder object(ctx, pdf_resolve(ctx, doc, v));
            if (object.get().is_null() || object.get() == ps_no_value)
                continue;
            if (!ps_is_dict(object.get()))
                return rip_status::typecheck;
            visibility one = visibility::visible;
            RETURN_IF_FAILED(group(v, object.get().as<ps_dict>(), one));
            if (one == visibility::not_applicable)
                continue;
            const bool on = one == visibility::visible;
            // For AnyOn with a hidden layer and then a visible one, the first gives false and the
            // loop goes on, and the second gives true and ends it. For AllOff the same two give
            // true, then false, which hides the content.
            const bool shows = on != (all_off || any_off);
            result = shows ? visibility::visible : visibility::hidden;
            if (shows != (all_on || all_off)) // An "all" ends with what hides, an "any" with what shows.
                return rip_status::ok;
        }
        return rip_status::ok;
    }

    // Gives the value of an array whose first item is And, Or or Not and whose other items are
    // layers or further arrays. If no operand applies, the result is visible.
    rip_status evaluate(ps_value given, visibility& result, int depth) {
        const ps_holder expression(ctx, pdf_resolve(ctx, doc, given));
        result = visibility::visible;
        if (expression.get().is_null())
            return rip_status::ok;
        if (!ps_is_array(expression.get()))
            return rip_status::typecheck;
        const auto* array = expression.get().as<ps_array>();
        // The depth guards the stack against arrays that contain themselves, and the count guards
        // the time, since it runs on over the whole question. Depths 0 to 32 are accepted, thus 33
        // nested arrays.
        if (array->length < 2 || depth > 32 || ++expressions > most_expressions)
            return rip_status::rangecheck;
        RETURN_IF_FAILED(rip_spend(ctx, platform::work_budget::per_mark));
        // The operator must stand in the array itself. It isn't resolved, so a reference to a name
        // is a typecheck.
        const ps_value operation = array->items[0];
        if (!operation.is_name())
            return rip_status::typecheck;
        // Only the first operand is read. One that doesn't apply stays so instead of being turned
        // round.
        if (operation == "Not"_n) {
            RETURN_IF_FAILED(operand(array->items[1], result, depth));
            if (result != visibility::not_applicable)
                result = result == visibility::visible ? visibility::hidden : visibility::visible;
            return rip_status::ok;
        }
        const bool any = operation == "Or"_n;
        if (!any && !(operation == "And"_n))
            return rip_status::rangecheck;
        for (uint32_t i = 1; i < array->length; ++i) {
            visibility one;
            RETURN_IF_FAILED(operand(array->items[i], one, depth));
            if (one == visibility::not_applicable)
                continue;
            // Until the loop breaks, the operands that apply all have the same value, so the
            // latest is the result so far. Or stops at the first visible one and And at the first
            // hidden one: visible, hidden, visible under And ends at the second with hidden.
            result = one;
            if ((one == visibility::visible) == any)
                break;
        }
        return rip_status::ok;
    }

    // Sets result on each path that succeeds, which is why evaluate may leave its variable without
    // a value. A dictionary is taken for a layer whatever its type, and a null operand is a
    // typecheck, unlike a null expression.
    rip_status operand(ps_value given, visibility& result, int depth) {
        const ps_holder object(ctx, pdf_resolve(ctx, doc, given));
        if (ps_is_array(object.get()))
            return evaluate(object.get(), result, depth + 1);
        result = visibility::visible;
        return ps_is_dict(object.get()) ? group(given, object.get().as<ps_dict>(), result) : rip_status::typecheck;
    }

    // Operands may name the same array again and again, so that a few objects stand for an enormous expression.
    static constexpr int most_expressions = 1 << 18;

    rip_context* ctx;
    pdf_document* doc;
    int expressions = 0; // It counts those that have been evaluated.
};

} // namespace

// Each call starts a new count of expressions. The flag is set even on failure, when it may be
// either value, so look at the status first.
rip_status pdf_oc_visible(rip_context* ctx, pdf_document* doc, ps_value value, bool& visible) {
    visibility result;
    const rip_status status = optional_content(ctx, doc).of_value(value, result);
    visible = result != visibility::hidden;
    return status;
}

// ----- the device

namespace {

// The state of one node in the chain. It changes with the marks that arrive through
// layers_control, and the drawing hooks read only whether hidden is set.
struct layer_state {
    int32_t depth;  // This much marked content is open.
    int32_t hidden; // Hidden content began at this depth; 0 means that nothing is hidden.
    // What the chain behind asked to be told, without what this device needs for itself.
    content_reports settings;
};

constexpr char device_name[] = "@pdf_optional_content";

bool hides(const dev_node* node) { return static_cast<const layer_state*>(node->data)->hidden != 0; }

rip_status layers_open(rip_context* ctx, dev_node* node) {
    auto* state = mem_new<layer_state>(ctx);
    if (!state)
        return rip_status::VMerror;
    // A node pushed for the list of a form or pattern comes after the request that asked for
    // reports, so it takes the settings of the nearest open node of its kind. The depth and the
    // hidden mark aren't copied, since they belong to the other node's content.
    for (const dev_node* next = node->next; next; next = next->next)
        if (next->dev.is(device_name) && next->data) {
            state->settings = static_cast<const layer_state*>(next->data)->settings;
            break;
        }
    node->data = state;
    return rip_status::ok;
}

// Hidden marks succeed without going further, so the content runs on as if they had been painted.
// The hooks below follow the same pattern.
rip_status layers_fill(rip_context* ctx, dev_node* node) {
    return hides(node) ? rip_status::ok : send_fill(ctx, node->next);
}
rip_status layers_stroke(rip_context* ctx, dev_node* node) {
    return hides(node) ? rip_status::ok : send_stroke(ctx, node->next);
}
rip_status layers_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    return hides(node) ? rip_status::ok : send_glyphs(ctx, run, node->next);
}
rip_status layers_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    return hides(node) ? rip_status::handled : send_image_begin(ctx, image, node->next);
}
rip_status layers_image_end(rip_context* ctx, dev_node* node) {
    return hides(node) ? rip_status::ok : send_image_end(ctx, node->next);
}
rip_status layers_text(rip_context* ctx, const text_frame& text, dev_node* node) {
    return hides(node) ? rip_status::ok : send_text(ctx, text, node->next);
}
rip_status layers_object(rip_context* ctx, display_list* object, const line_state* recorded, line_state* current,
                         dev_node* node) {
    return hides(node) ? rip_status::ok : send_paint_object(ctx, object, recorded, current, node->next);
}

// Keeps the depth in step with the marks. MP and DP are single points and change nothing here.
rip_status layers_marked(rip_context* ctx, layer_state& state, const marked_content& event) {
    if (event.name == "BMC"_n) {
        ++state.depth;
    } else if (event.name == "EMC"_n) {
        // An EMC with nothing open is ignored. If a BDC hides at depth 3 and a BMC inside makes it
        // 4, the first EMC gives 3, which isn't below 3, and the second gives 2 and ends the
        // hiding. While hidden is 0 the test can't succeed.
        if (state.depth && --state.depth < state.hidden) {
            state.hidden = 0;
            if (pdf_exec_state* content = pdf_current_exec(ctx)) // See layers_control.
                content->sent_any = false;
        }
    } else if (event.name == "BDC"_n) {
        // It counts before any return below, so that the EMC of this mark finds its partner even
        // if the layer isn't looked up or the lookup fails.
        ++state.depth;
        const pdf_exec_state* content = pdf_current_exec(ctx);
        // Nothing inside hidden content can show, so its layers aren't asked for, and hidden keeps
        // the depth of the outermost mark that hides.
        if (state.hidden || !content || !(event.tag == "OC"_n) || !ps_is_dict(content->document->optional_content))
            return rip_status::ok;
        const ps_value group =
            event.properties.is_name()
                ? pdf_resource_lookup(content->resources, resource_category::properties, event.properties)
                : event.properties;
        bool visible = true;
        if (group != ps_no_value)
            RETURN_IF_FAILED(pdf_oc_visible(ctx, content->document, group, visible));
        if (!visible)
            state.hidden = state.depth;
    }
    return rip_status::ok;
}

bool is_composited(const rip_context* ctx) {
    const pdf_exec_state* content = pdf_current_exec(ctx);
    return content && content->document->composited;
}

rip_status layers_control(rip_context* ctx, const control_request& request, dev_node* node) {
    auto& state = node->state<layer_state>();
    switch (request.code) {
    case control::content_marked:
        // The chain behind gets each mark it asked for even while content is hidden, so that its
        // own nesting stays balanced. If it fails, this mark isn't counted here.
        if (state.settings.marked_content)
            RETURN_IF_FAILED(send_control(ctx, request, node->next));
        return layers_marked(ctx, state, *request.as<control::content_marked>());
    case control::content_operator:
        // A hidden Do ends here, even if the chain behind asked for operators.
        if (state.hidden && request.as<control::content_operator>()->name == "Do"_n)
            return rip_status::handled;
        return state.settings.any_operator() ? send_control(ctx, request, node->next) : rip_status::ok;
    case control::content_reports: {
        RETURN_IF_FAILED(accepted(send_control(ctx, request, node->next)));
        auto& reports = *request.as<control::content_reports>();
        // The order matters: the chain behind has filled in its wishes, which are saved before
        // this device adds its own. Saved afterwards, they would send the chain reports it never
        // asked for.
        state.settings = reports;
        reports.marked_content = reports.xobjects = true;
        return rip_status::ok;
    }
    case control::transparency_params: // What isn't seen doesn't make a page composited.
        return state.hidden && is_composited(ctx) ? rip_status::ok : send_control(ctx, request, node->next);
    case control::soft_mask_drawn: // A mask that is drawn unseen is empty.
        return state.hidden ? rip_status::ok : send_control(ctx, request, node->next);
    case control::form_list_begin:
    case control::pattern_list_begin: {
        const rip_status status = send_control(ctx, request, node->next);
        // The request may have changed the front of the chain. Unless a node of this kind stands
        // there already, one is pushed, so that layers inside the list are heeded too. Any status
        // but ok leaves the chain alone.
        if (status != rip_status::ok || ctx->gs->device_chain->dev.is(device_name))
            return status;
        return dev_push(ctx, dev_find_class(ctx, device_name));
    }
    default:
        return send_control(ctx, request, node->next);
    }
}

} // namespace

const dev_class pdf_optional_content_device = {
    .name = device_name,
    .flags = 0, // The flags of the chain behind it hold.
    .state = dev_hands_text_on,
    .fill = layers_fill,
    .stroke = layers_stroke,
    .glyphs = layers_glyphs,
    .image_begin = layers_image_begin,
    .image_end = layers_image_end,
    .open = layers_open,
    .text = layers_text,
    .paint_object = layers_object,
    .control = layers_control,
};

// ----- operators

namespace {

// The variant in an operator's row that makes op_marked take a property list above the tag.
enum marked_variant { has_properties = 1 };

// Tells the chain, and counts what the stream leaves open.
rip_status tell_operator(rip_context* ctx, pdf_exec_state& state, const marked_content& event) {
    // An EMC without a partner doesn't take the count below zero, but the chain is still told of
    // it.
    if (event.name == "BMC"_n || event.name == "BDC"_n)
        ++state.open_marks;
    else if (event.name == "EMC"_n && state.open_marks > 0)
        --state.open_marks;
    return pdf_tell_marked(ctx, state, event);
}

// Serves BMC, BDC, MP and DP, which differ only in their name and in the number of operands.
rip_status op_marked(rip_context* ctx, ps_object* self) {
    const int operands = operator_variant(self) & has_properties ? 2 : 1;
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    // The top of the stack is op[0]. With two operands the tag is at op[-1] below the properties,
    // and with one it is at op[0] itself.
    const marked_content event{static_cast<ps_operator*>(self)->name.literal(), ctx->op[1 - operands],
                               operands == 2 ? *ctx->op : ps_no_value};
    pdf_exec_state* state = pdf_current_exec(ctx);
    if (!event.tag.is_name()) {
        // The EMC that follows must not end the mark around this one.
        const bool begins = event.name == "BMC"_n || event.name == "BDC"_n;
        // A plain BMC stands in even for a BDC: it raises the depth but can't hide anything. MP
        // and DP open nothing and need no substitute.
        if (begins && state && ctx->params.repair_broken_pdf)
            RETURN_IF_FAILED(tell_operator(ctx, *state, {"BMC"_n, ps_name_intern(ctx, ""), ps_no_value}));
        // The operands may be those of the program that runs the page, which must keep them.
        return rip_status::typecheck;
    }
    // The event refers to operands on the stack, so they are popped only after the chain has been
    // told, whether or not that succeeded. Outside a content stream they are just dropped.
    const rip_status status = state ? tell_operator(ctx, *state, event) : rip_status::ok;
    ps_pop(ctx, operands);
    return status;
}

rip_status op_end_marked(rip_context* ctx, ps_object*) {
    pdf_exec_state* state = pdf_current_exec(ctx);
    return state ? tell_operator(ctx, *state, {"EMC"_n, ps_no_value, ps_no_value}) : rip_status::ok;
}

// Selects a configuration of the document that runs: by its place in /Configs, or by its name.
rip_status op_set_configuration(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    const ps_value operand = *ctx->op;
    if (!operand.is_name() && !operand.is_int())
        return rip_status::typecheck;
    // Without a document, or one without layers, the operand is popped and nothing else happens.
    pdf_document* doc = pdf_current_document(ctx);
    ps_value chosen = ps_no_value;
    if (doc && ps_is_dict(doc->optional_content)) {
        const auto* properties = doc->optional_content.as<ps_dict>();
        const ps_holder configurations(ctx, pdf_dict_get_resolved(ctx, doc, properties, "Configs"_n));
        if (ps_is_array(configurations.get())) {
            const auto* list = configurations.get().as<ps_array>();
            if (operand.is_int() && (operand.integer() < 0 || operand.integer() >= list->length))
                return rip_status::rangecheck;
            // The first configuration with the name wins. A search by name fails at any earlier
            // item that isn't a dictionary, while a number looks only at its own place.
            for (uint32_t i = 0; i < list->length && chosen == ps_no_value; ++i) {
                if (operand.is_int() && operand.integer() != i)
                    continue;
                const ps_value one = pdf_resolve(ctx, doc, list->items[i]);
                ps_holder held(ctx, one);
                if (!ps_is_dict(one))
                    return rip_status::typecheck;
                const ps_holder name(ctx, pdf_dict_get_resolved(ctx, doc, one.as<ps_dict>(), "Name"_n));
                // Releasing the holder keeps the match alive beyond this round, whereas the others
                // are let go at its end.
                if (operand.is_int() || ps_to_name(ctx, name.get()) == operand.literal())
                    chosen = held.release();
            }
        } else {
            // Without an array of configurations the default one is taken, whatever the operand
            // says.
            chosen = pdf_dict_get_resolved(ctx, doc, properties, "D"_n);
            if (!ps_is_dict(chosen))
                return chosen == ps_no_value ? rip_status::ioerror : rip_status::typecheck;
        }
    }
    // A name that matches nothing leaves the present configuration in force and is no error. The
    // operand is popped last, so the failures above leave it on the stack.
    if (chosen != ps_no_value)
        ps_replace(ctx, doc->oc_configuration, chosen);
    ps_pop(ctx);
    return rip_status::ok;
}

} // namespace

// A row without a third value has variant 0, and the empty row ends the table.
const operator_row pdf_marked_operators[] = {
    {"BMC", op_marked, 0},
    {"MP", op_marked, 0},
    {"BDC", op_marked, has_properties},
    {"DP", op_marked, has_properties},
    {"EMC", op_end_marked},
    {},
};

const operator_row pdf_oc_operators[] = {{"PDFSetOCCD", op_set_configuration}, {}};

} // namespace rip
