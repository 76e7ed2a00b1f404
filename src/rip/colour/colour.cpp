// Colour records: what a colour space means for them, and how they are copied.
#include "rip/colour/colour.h"

#include "rip/colour/cie.h"
#include "rip/colour/colourinternal.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/vm.h"

#include <algorithm>

namespace rip {

// ----- colour spaces

namespace {

// Sorts colour spaces into codes, checks their structure, and prepares colour records for use with
// them. A code joins the innermost family with a bit for each special space around it, and
// validation and colour_special_space peel those layers off from the outside in. The set-up
// functions for Separation and DeviceN then take colorant names from the space and ask the device
// chain about them. gs_set_colour_space changes the current colour of the graphics state and first
// gives up what the old colour held.
constexpr struct {
    ps_value family;
    int code;
} families[] = {
    {"DeviceGray"_n, cspace_gray},       {"DeviceRGB"_n, cspace_rgb}, {"DeviceCMYK"_n, cspace_cmyk},
    {"CIEBasedA"_n, cspace_cie_a},       {"CalGray"_n, cspace_cie_a}, {"CIEBasedABC"_n, cspace_cie_abc},
    {"CalRGB"_n, cspace_cie_abc},        {"Lab"_n, cspace_cie_abc},   {"CIEBasedDEF"_n, cspace_cie_def},
    {"CIEBasedDEFG"_n, cspace_cie_defg},
};

// A space that is no array, or is too short, gives ps_no_value. Callers can therefore chain
// lookups and test the result without checking lengths first.
ps_value element(ps_value space, size_t index) {
    if (!ps_is_array(space) || space.as<ps_array>()->length <= index)
        return ps_no_value;
    return space.as<ps_array>()->items[index];
}

// Works inwards by recursion, and `depth` limits which spaces may contain which. An Indexed space
// over a Separation over DeviceCMYK passes at depths 0, 2 and 3 and gives cspace_cmyk with both
// bits. A Separation within a DeviceN fails, since it would stand at 3 and its deepest is 2. Only
// names and nesting are judged here; cspace_validate checks the other elements.
int classify(ps_value space, int depth) {
    const ps_value family = ps_is_array(space) ? element(space, 0).literal() : space.literal();
    for (const auto& known : families)
        if (known.family == family)
            return known.code;
    struct {
        ps_value name;
        size_t inner;    // element with the space beneath
        int deepest;     // nesting at which it may stand
        int inner_depth; // and that of the space beneath
        int bit;
    } const special[] = {
        {"Indexed"_n, 1, 1, 2, cspace_indexed},
        {"Separation"_n, 2, 2, 3, cspace_separation},
        {"DeviceN"_n, 2, 2, 3, cspace_devicen},
        {"Pattern"_n, 1, 0, 1, cspace_pattern},
    };
    for (const auto& s : special) {
        if (!(s.name == family))
            continue;
        if (depth > s.deepest)
            return -1;
        const ps_value inner = element(space, s.inner);
        // A Pattern space may stand alone, as a name or an array of one element. Without this case
        // the missing inner space would be classified as unknown.
        if (s.bit == cspace_pattern && inner == ps_no_value)
            return cspace_pattern;
        const int code = classify(inner, s.inner_depth);
        return code < 0 ? -1 : code | s.bit;
    }
    return -1;
}

bool is_procedure_object(ps_value v) { return v.is_object() && ps_is_procedure(v); }

rip_status check_names(rip_context* ctx, ps_value names) {
    if (!ps_is_array(names))
        return rip_status::typecheck;
    for (ps_value name : *names.as<ps_array>()) {
        if (!name.is_name() && !ps_is_string(name))
            return rip_status::typecheck;
        // The converted name is dropped, as only a failure matters here. The array keeps its
        // strings, and colour_devicen_setup converts them again.
        if (const ps_value converted = ps_to_name(ctx, name); converted.is_error())
            return converted.status();
    }
    return rip_status::ok;
}

// True when the highest index is in range and the lookup is a procedure or has this many entries of this size.
bool has_sound_lookup(ps_value indexed, int64_t components) {
    const ps_value hival = element(indexed, 2), lookup = element(indexed, 3);
    if (!hival.is_int() || hival.integer() < 0 || hival.integer() > 4095)
        return false;
    // With 3 components and a highest index of 255 the string needs at least 768 bytes; a longer
    // one passes too.
    if (ps_is_string(lookup))
        return lookup.as<ps_string>()->length >= components * (hival.integer() + 1);
    return is_procedure_object(lookup);
}

} // namespace

int cspace_classify(rip_context*, ps_value space) { return classify(space, 0); }

// Expects the code that classification gave for this space. Each block checks one layer and then
// puts the space beneath into `space`, so the blocks must keep the order in which the layers can
// nest.
rip_status cspace_validate(rip_context* ctx, ps_value space, int code) {
    // The capture is by reference, so this measures the layer that `space` holds at the moment of
    // the call.
    const auto length = [&space] { return ps_is_array(space) ? space.as<ps_array>()->length : 0; };
    if (code & cspace_pattern) {
        if (length() <= 1)
            return rip_status::ok;
        if (length() != 2)
            return rip_status::typecheck;
        space = element(space, 1);
    }
    if (code & cspace_indexed) {
        const ps_value base = element(space, 1);
        // The component bits of the code belong to the innermost space. A table entry over a
        // Separation holds one tint whatever lies beneath, and one over a DeviceN holds a tint for
        // each name.
        int64_t components = code & cspace_separation ? 1 : code & cspace_ncomps;
        if (code & cspace_devicen) {
            const ps_value names = element(base, 1);
            if (!ps_is_array(names))
                return rip_status::typecheck;
            components = names.as<ps_array>()->length;
        }
        if (length() != 4 || !has_sound_lookup(space, components))
            return rip_status::typecheck;
        space = base;
    }
    if (code & cspace_devicen) {
        // The optional fifth element must be a dictionary, except when a document model is present
        // in `ctx->dom`.
        if (length() != 4 && (length() != 5 || (!ctx->dom && !ps_is_dict(element(space, 4)))))
            return rip_status::typecheck;
        if (!is_procedure_object(element(space, 3)))
            return rip_status::typecheck;
        if (rip_status status = check_names(ctx, element(space, 1)); status != rip_status::ok)
            return status;
        space = element(space, 2);
    }
    if (code & cspace_separation) {
        const ps_value name = element(space, 1);
        if (length() != 4 || (!name.is_name() && !ps_is_string(name)) || !is_procedure_object(element(space, 3)))
            return rip_status::typecheck;
        space = element(space, 2);
    }
    if (!(code & cspace_cie))
        return rip_status::ok;
    // A CIE-based space can't be used without a colour rendering dictionary, and that is reported
    // before the space itself is examined.
    if (!ps_is_dict(ctx->gs->colour_rendering))
        return rip_status::undefined;
    return length() == 2 ? cie_check_space(ctx, space, code & cspace_final) : rip_status::typecheck;
}

// Returns the array of the layer that `bit` names, or null when its lookup or procedure is not
// sound. The colour must have that layer, which callers test in its flags first. A result has at
// least four elements, because the check has found the one at index 3, so callers may read the
// items up to there directly.
ps_array* colour_special_space(const colour_record& colour, uint32_t bit) {
    ps_value space = colour.space;
    if (colour.flags & cspace_pattern)
        space = element(space, 1);
    if (colour.flags & cspace_indexed && bit != cspace_indexed)
        space = element(space, 1);
    const bool is_sound = bit == cspace_indexed ? has_sound_lookup(space, colour_base_ncomps(colour))
                                                : is_procedure_object(element(space, 3));
    return is_sound ? space.as<ps_array>() : nullptr;
}

// ----- colorants

namespace {

// Does the page's process model have it?
bool in_process_model(const gstate* gs, ps_value name) {
    const int index = colorant_process_index(name);
    if (index < 0)
        return false;
    // Gray is settled first, so that the comparison below has to separate just the RGB colorants
    // from the CMYK ones.
    if (index == colorant_gray)
        return gs->process_models & model_gray;
    return gs->process_models & (index <= colorant_blue ? model_rgb : model_cmyk);
}

// Tints tell how much ink there is, and light isn't ink. PostScript counts a tint of Red as the lack of red light;
// documents mean the colour that their tint transform gives. Where the device has no such light, the name is an ink's.
bool is_light_of_document(const rip_context* ctx, ps_value name) {
    // A name that is no process colorant has a negative index and passes this comparison;
    // in_process_model then turns it away.
    return (ctx->dom || ctx->gs->state_flags & state_document_content) &&
           colorant_process_index(name) < colorant_cyan && in_process_model(ctx->gs, name);
}

} // namespace

bool colour_colorant_is_listed(const rip_context* ctx, ps_value name) {
    const page_params* page = ctx->gs->page_device;
    return page && std::ranges::find(page->separation_names, name) != page->separation_names.end();
}

// The order of the tests decides. An absent name counts as renderable, a refusal by the devices
// outweighs both the process model and the page's list, and that list is the last resort.
bool colour_colorant_renderable(rip_context* ctx, ps_value name) {
    if (!name || name.is_null() || name == ps_no_value)
        return true;
    if (name == "CCI"_n || is_light_of_document(ctx, name))
        return false;
    const gstate* gs = ctx->gs;
    colorant_query query{256, 0, name};
    if (dev_ask<control::colorant_query>(ctx, query) != rip_status::ok)
        return false;
    if (gs->device_flags & dev_knows_plates && dev_ask<control::colorant_painted>(ctx, query) == rip_status::handled)
        return true;
    if (name == "All"_n || name == "None"_n || in_process_model(gs, name))
        return true;
    return colour_colorant_is_listed(ctx, name);
}

// Unlike colour_colorant_renderable, this ignores the page's list of separations: a spot ink
// listed there can be rendered and still isn't a process colorant.
bool colour_colorant_is_process(rip_context* ctx, ps_value name) {
    if (!name || name.is_null() || name == "All"_n || name == "None"_n)
        return true;
    if (is_light_of_document(ctx, name))
        return false;
    colorant_query query{256, -1, name};
    return in_process_model(ctx->gs, name) && dev_ask<control::colorant_query>(ctx, query) == rip_status::ok;
}

rip_status colour_separation_setup(rip_context* ctx, colour_record& c) {
    // Cleared before anything can fail, so an error leaves no colorant of an earlier space behind.
    c.colorant = ps_null;
    if (!(c.flags & cspace_separation))
        return rip_status::ok;
    const ps_array* space = colour_special_space(c, cspace_separation);
    if (!space)
        return rip_status::typecheck;
    const ps_value name = ps_to_name(ctx, element(space, 1));
    if (name.is_error())
        return name.status();
    c.colorant = name.literal();
    if ((c.flags & cspace_final) != cspace_cmyk)
        return rip_status::ok;
    const ps_value transform = element(space, 3);
    // The procedure must have exactly five elements: index 4 exists and index 5 doesn't. Its last
    // one may be the name stdtinttransform or, as after `bind`, the value which systemdict has for
    // that name.
    if (element(transform, 4) != ps_no_value && element(transform, 5) == ps_no_value) {
        const ps_value last = element(transform, 4);
        if (last == "stdtinttransform"_xn || last == ps_dict_get(ctx->systemdict, "stdtinttransform"_n))
            c.flags |= colour_linear_tint;
    }
    return rip_status::ok;
}

rip_status colour_devicen_setup(rip_context* ctx, colour_record& c) {
    if (!(c.flags & cspace_devicen))
        return rip_status::ok;
    const ps_array* space = colour_special_space(c, cspace_devicen);
    if (!space || !ps_is_array(space->items[1]))
        return rip_status::typecheck;
    const ps_value names = space->items[1];
    const size_t n = names.as<ps_array>()->length;
    // Checked before the arrays are allocated.
    if (n > UINT16_MAX)
        return rip_status::limitcheck;
    if (!colour_new_devicen(ctx, c, n))
        return rip_status::VMerror;
    c.dn_not_rendered = 0;

    for (size_t i = 0; i < n; ++i) {
        const ps_value name = ps_to_name(ctx, names.as<ps_array>()->items[i]);
        if (name.is_error())
            return name.status();
        c.dn_names[i] = name.literal();
        c.dn_tints[i] = 1;
        // One colorant that can't be rendered marks the whole colour: with three names of which
        // the second fails, the result stays 1 after the third.
        c.dn_not_rendered |= !colour_colorant_renderable(ctx, c.dn_names[i]);
    }
    return rip_status::ok;
}

rip_status colour_set_initial_gray(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode) {
    gstate* gs = ctx->gs;
    // The current colour goes through gs_set_colour_space, which also releases its pattern and
    // DeviceN arrays and drops outdated tables. Another record just has its fields written.
    if (&colour == &gs->colour) {
        if (rip_status status = gs_set_colour_space(ctx, "DeviceGray"_n, cspace_gray); status != rip_status::ok)
            return status;
    } else {
        colour.space = "DeviceGray"_n;
        colour.flags = cspace_gray;
        colour.colorant = ps_null;
    }
    colour.icc_index = -1;
    const uint32_t before = gs->paint_flags;
    // The overprint mode is switched in the graphics state for this one call. Afterwards that bit
    // alone returns to its earlier value, on failure too, and other changes to the flags are kept.
    gs->paint_flags = overprint_mode ? before | paint_overprint_mode : before & ~paint_overprint_mode;
    const rip_status status = colour_set_initial(ctx, colour, cspace_gray, overprint);
    gs->paint_flags = (gs->paint_flags & ~paint_overprint_mode) | (before & paint_overprint_mode);
    return status;
}

// ----- the current colour space

namespace {

void release_pattern_of(rip_context* ctx, colour_record& colour) {
    pattern_unref(ctx, colour.pattern);
    colour.pattern = nullptr;
}

// Two names count as the same, even DeviceGray and DeviceRGB, so switching between such spaces
// doesn't invalidate the tables.
bool same_space(ps_value a, ps_value b) { return a == b || (a.is_name() && b.is_name()); }

} // namespace

rip_status gs_set_colour_space(rip_context* ctx, ps_value space, uint32_t code) {
    gstate* gs = ctx->gs;
    colour_record& colour = gs->colour;
    // The new space may be the old one or lie inside it, so it gets its own reference before the
    // old one is given up.
    ps_holder held(ctx, ps_ref(space));
    if (!same_space(space, colour.space))
        if (rip_status status = gs_params_invalidate(ctx, gs, colour_space_tables); status != rip_status::ok)
            return status;

    // Devices are told of the end of the old pattern before its reference goes. The first device
    // with a pattern handler gets the call, unless the head of the chain is disabled or skips
    // objects; otherwise dev_push_pattern does the work. The results are ignored, so the change of
    // space goes on regardless.
    if (colour.is_pattern()) {
        const dev_node* head = gs->device_chain;
        dev_node* taker = gs->device_chain;
        while (taker && !taker->dev.pattern)
            taker = taker->next;
        if (taker && !(head->dev.state & (dev_disabled | dev_skips_objects)))
            static_cast<void>(taker->dev.pattern(ctx, reason_setup, nullptr, taker));
        else
            static_cast<void>(dev_push_pattern(ctx, nullptr, true, gs->device_chain));
        release_pattern_of(ctx, colour);
    }
    // Borrowed arrays belong to another record and must not be freed here. For owned ones a single
    // mem_free is made, and the other pointers are cleared along with it.
    if (colour.flags & cspace_devicen && !colour.dn_borrowed && colour.dn_names) {
        mem_free(ctx, colour.dn_names);
        colour.dn_names = nullptr;
        colour.dn_tints = nullptr;
        colour.dn_levels = colour.dn_levels_out = nullptr;
        colour.dn_count = 0;
    }
    if (code & cspace_pattern)
        if (rip_status status = send_pattern(ctx, reason_setup, nullptr); failed(status))
            return status;

    // This test is stricter than same_space: going from DeviceGray to DeviceRGB keeps the tables
    // but must forget the profile number.
    if (!(space == colour.space))
        colour.icc_index = -1;
    constexpr uint32_t cached = cspace_cie | cspace_separation | cspace_indexed | cspace_devicen;
    // Either side is enough: leaving an Indexed space for DeviceGray drops the tables just as
    // entering it does.
    if ((colour.flags | code) & cached)
        gs->params->valid &= ~colour_space_tables;
    const ps_value old = colour.space;
    // The holder's reference passes to the record here, and the old space is released only after
    // the record has stopped pointing to it.
    colour.space = held.release();
    colour.colorant = ps_null;
    colour.flags = code;
    ps_unref(ctx, old);
    return rip_status::ok;
}

} // namespace rip
