// Makes ready what a content stream can name, before its operators run: references are resolved, colour spaces become
// the engine's, forms get a procedure that paints them. Fonts are loaded and patterns are made by the operators that
// choose them.
//
// What a page needs is kept in the document, so it is made once for all pages.
#include "rip/functions/function.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <utility>
#include <vector>

namespace rip {

constexpr rip_loss loss_mask{"image lacks its mask and was drawn without it",
                             "images lack their masks and were drawn without them"};

// ----- functions

static bool is_stitching(ps_value function) {
    // Stitching functions are the ones that hold other functions, so function_resolve descends
    // into these alone.
    return ps_dict_get(pdf_dict_of(function), "FunctionType"_n) == ps_value::of_int(3);
}

// What may still be met: a few functions that name each other many times stand for an enormous tree.
struct functions_left {
    // One budget is passed by reference through the whole recursion. The depth limit alone
    // wouldn't do: ten levels of functions with ten parts each already make 10 to the power of 10
    // functions.
    int functions = 1 << 17;
    uint32_t parts = 1 << 20; // of stitching functions, which may share them
};

// A gradient may have hundreds of parts, and a page thousands of gradients. Each part begins with the colour with which
// the one before has ended, so they can share the arrays that say so.
static rip_status share_arrays(rip_context* ctx, ps_dict* part, const ps_dict* before) {
    // Each pair names a key of this part and the key of the part before that is likely to hold the
    // same numbers. If one part has C1 [1 0 0] and the next has C0 [1 0 0], the second gets the
    // first one's array.
    const std::pair<ps_value, ps_value> keys[] = {{"Domain"_n, "Domain"_n}, {"C0"_n, "C1"_n}};
    for (const auto& [own, of_before] : keys) {
        const ps_value mine = ps_dict_get(part, own), known = ps_dict_get(before, of_before);
        // Arrays that are already the same object are left alone. Once shared, an array belongs to
        // both parts, so whoever wants to change one must put a new array in its place and not
        // write into it.
        if (ps_is_array(mine) && ps_is_array(known) && !(mine == known) &&
            std::ranges::equal(*mine.as<ps_array>(), *known.as<ps_array>()))
            RETURN_IF_FAILED(ps_dict_give(ctx, part, own, ps_ref(known)));
    }
    return rip_status::ok;
}

// Some programs also give the end of the last part. Others round the bounds, so that some lie before others or beyond
// the domain. The parts between them are empty, and no input meets those beyond: the end of the domain still belongs to
// the part before them, whose colour also extends a gradient.
static rip_status mend_bounds(rip_context* ctx, ps_dict* function, size_t parts) {
    // The caller has checked that Bounds is an array.
    const auto* const given = ps_dict_get(function, "Bounds"_n).as<ps_array>();
    float domain[2];
    if (parts == 0 || given->length < parts - 1 || !ps_get_float_array(ps_dict_get(function, "Domain"_n), domain, 2))
        return rip_status::ok; // Whoever reads the function refuses it.
    // N parts have N - 1 bounds between them. What the file gives beyond that is dropped, because
    // the loop runs over this vector and not over the given array.
    std::vector<float> bounds(parts - 1);
    bool is_sound = given->length == parts - 1;
    float last = domain[0];
    for (size_t i = 0; i < bounds.size(); ++i) {
        float bound = 0;
        if (!ps_get_float(given->items[i], &bound))
            return rip_status::typecheck;
        // Each bound is raised to the largest one so far. With four parts, Domain [0 1] and Bounds
        // [0.5 0.4 1.2], the bounds become [0.5 0.5 1.2], and the domain then grows to [0 1.2].
        last = bounds[i] = std::max(last, bound);
        is_sound &= bound == last;
    }
    // The new array lies in the same kind of VM as the function, since a global dictionary must
    // not refer to a local array.
    const auto replace = [&](ps_value key, std::span<const float> numbers) {
        ps_array* const mended = ps_array_new(ctx, numbers.size(), function->attributes & attr_global);
        if (mended)
            std::ranges::transform(numbers, mended->items, ps_value::of_real);
        return ps_dict_give(ctx, function, key, mended);
    };
    // The bounds never fall, so the last one is the largest, and comparing it alone shows whether
    // the domain has to grow.
    if (last > domain[1])
        RETURN_IF_FAILED(replace("Domain"_n, std::array{domain[0], last}));
    // Sound bounds keep their array, which saves a copy for the many functions that need no
    // mending.
    return is_sound ? rip_status::ok : replace("Bounds"_n, bounds);
}

// Returns a new reference to the function with its references resolved, or an error. A stitching
// function is changed in place: its Functions array ends up holding the resolved parts themselves.
static ps_value function_resolve(rip_context* ctx, pdf_document* doc, ps_value value, int depth, functions_left& left) {
    ps_holder object(ctx, pdf_resolve(ctx, doc, value));
    ps_dict* dict = pdf_dict_of(object.get());
    if (!dict)
        return object.get().is_error() ? object.get() : ps_value(rip_status::typecheck);
    if (depth > 16 || --left.functions < 0) // Beyond that depth, the functions form a circle.
        return rip_status::limitcheck;
    pdf_dict_complete(ctx, doc, dict,
                      {"Encode"_n, "Decode"_n, "Domain"_n, "Range"_n, "Size"_n, "BitsPerSample"_n, "Order"_n, "C0"_n,
                       "C1"_n, "N"_n, "Bounds"_n, "FunctionType"_n});
    // Many shadings may share one function, whose samples can take megabytes. Damaged files may name any other stream
    // here, which must still be prepared for its own use.
    if (doc && pdf_is_stream(object.get()) && ps_dict_get(dict, "FunctionType"_n) != ps_no_value)
        if (const int32_t number = object.get().as<pdf_stream>()->number; number >= 0)
            RETURN_IF_FAILED(pdf_cache_store(ctx, doc, number, object.get()));
    // Functions without parts are finished here.
    if (!is_stitching(object.get()))
        return object.release();
    const ps_value parts = pdf_dict_resolve_in_place(ctx, doc, dict, "Functions"_n);
    if (!ps_is_array(parts) || !ps_is_array(ps_dict_get(dict, "Bounds"_n)))
        return rip_status::typecheck;
    auto* array = parts.as<ps_array>();
    // The bounds are mended before the parts are resolved, as this needs nothing but their number.
    RETURN_IF_FAILED(mend_bounds(ctx, dict, array->length));
    // The comparison must come before the subtraction, because `parts` is unsigned and would wrap
    // round to a huge budget.
    if (array->length > left.parts)
        return rip_status::limitcheck;
    left.parts -= array->length;
    // A gradient that repeats names the same few parts again and again. They are read once, but those that have parts
    // themselves count each time. The keys are the numbers of references, or the parts where an earlier use has put
    // them in their place.
    struct known_part {
        // Where the resolved part lies in the array, and what resolving it took from the budget.
        uint32_t place;
        functions_left cost;
    };
    std::map<ps_word, known_part> known;
    for (uint32_t i = 0; i < array->length; ++i) {
        const ps_value given = array->items[i];
        // Two references to one object are different values, so they are compared by the object's
        // number. A part that stands directly in the array is its own key.
        const ps_word key = pdf_is_ref(given) ? ps_value::of_int(pdf_ref_number(given)) : given;
        ps_value part;
        if (const auto found = known.find(key); found != known.end()) {
            const auto& [place, cost] = found->second;
            // A repeated part is charged as if it were resolved again. If a stitching part took 40
            // functions and 60 parts the first time, naming it three times takes 120 and 180 in
            // all.
            if (cost.functions > left.functions || cost.parts > left.parts)
                return rip_status::limitcheck;
            left.functions -= cost.functions;
            left.parts -= cost.parts;
            part = ps_ref(array->items[place]);
        } else {
            // The difference between this copy and what is left after the call is the cost of the
            // part with everything below it.
            const functions_left before = left;
            part = function_resolve(ctx, doc, given, depth + 1, left);
            if (part.is_error())
                return part;
            functions_left cost{0, 0};
            // A part without parts of its own keeps a cost of zero, so its repetitions take
            // nothing more than their places in the array, which were charged above.
            if (is_stitching(part))
                cost = {before.functions - left.functions, before.parts - left.parts};
            known.emplace(key, known_part{i, cost});
            ps_dict* const own = pdf_dict_of(part);
            // The item before has been replaced by its resolved part by now, so its arrays can be
            // compared. The first part has none before it.
            if (const ps_dict* const before = i ? pdf_dict_of(array->items[i - 1]) : nullptr; own && before)
                if (const rip_status status = share_arrays(ctx, own, before); failed(status)) {
                    // No holder owns the part until it is in the array, so each way out before
                    // that has to release it.
                    ps_unref(ctx, part);
                    return status;
                }
        }
        if (rip_status status = vm_array_prepare_write(ctx, array); failed(status)) {
            ps_unref(ctx, part);
            return status;
        }
        // The array takes over the reference.
        ps_replace(ctx, array->items[i], part);
    }
    return object.release();
}

ps_value pdf_function_resolve(rip_context* ctx, pdf_document* doc, ps_value value) {
    // Each call starts with a full budget, so the functions of a shading's array don't use up one
    // another's.
    functions_left left;
    return function_resolve(ctx, doc, value, 0, left);
}

// Makes the procedure {function execfunction}, with the resolved function as its first item.
ps_value pdf_function_procedure(rip_context* ctx, pdf_document* doc, ps_value value) {
    ps_holder function(ctx, pdf_function_resolve(ctx, doc, value));
    if (function.get().is_error())
        return function.get();
    std::shared_ptr<const rip::function> compiled;
    // The compiled function isn't used here. What counts is that a function that can't be compiled
    // fails now, and not when the procedure runs.
    RETURN_IF_FAILED(function_create(ctx, function.get(), compiled));
    ps_array* procedure = ps_array_new(ctx, 2, ctx->vm_mode);
    if (!procedure)
        return rip_status::VMerror;
    procedure->attributes |= attr_exec | attr_procedure;
    procedure->items[0] = function.release();
    procedure->items[1] = "execfunction"_xn;
    return procedure;
}

// ----- shadings

// Prepared shadings hold their colour space, with its profile, under this key too. No file has such a key.
static constexpr ps_value shared_space = ps_value::of_int(0);

static rip_status set_shading_space(rip_context* ctx, ps_dict* shading, ps_value space) {
    if (space.is_error())
        return space.status();
    // The profile is taken off first, so that its number can go under ICCBased beside the colour
    // space. A negative number means that there is none, and no entry is made.
    const int32_t profile = pdf_icc_unwrap(space);
    RETURN_IF_FAILED(ps_dict_give(ctx, shading, "ColorSpace"_n, ps_ref(space)));
    return profile < 0 ? rip_status::ok : ps_dict_give(ctx, shading, "ICCBased"_n, ps_value::of_int(profile));
}

// Returns a new reference to the shading's dictionary, ps_no_value if there is no such object, or
// an error. The result doesn't depend on the default colour spaces of the content that asks;
// pdf_shading_in_content adds those.
ps_value pdf_shading_prepare(rip_context* ctx, pdf_exec_state& state, ps_value value) {
    pdf_document* doc = state.document;
    // Direct objects have no number, so they are neither looked up nor stored.
    const int32_t number = pdf_is_ref(value) ? pdf_ref_number(value) : -1;
    if (number >= 0)
        if (const ps_value known = pdf_cache_find(doc, number); ps_is_dict(known))
            return ps_ref(known);
    const ps_holder object(ctx, pdf_resolve(ctx, doc, value));
    if (object.get() == ps_no_value || object.get().is_null())
        return ps_no_value;
    ps_dict* dict = pdf_dict_of(object.get());
    if (!dict)
        return object.get().is_error() ? object.get() : ps_value(rip_status::typecheck);
    // Damaged files may name any other object here, which must still be prepared for its own use.
    if (ps_dict_get(dict, "ShadingType"_n) == ps_no_value)
        return rip_status::undefined;
    const ps_holder held(ctx, ps_ref(ps_value(dict)));
    // The dictionary alone is handed on, so the stream's data has to go into it.
    if (pdf_is_stream(object.get()))
        RETURN_IF_FAILED(ps_dict_give(
            ctx, dict, "DataSource"_n,
            pdf_stream_read_all(ctx, doc, object.get().as<pdf_stream>(), 0, dict->attributes & attr_global)));

    const ps_value given = pdf_dict_resolve_in_place(ctx, doc, dict, "ColorSpace"_n);
    if (given == ps_no_value)
        return rip_status::undefined;
    if (ps_dict_get(dict, shared_space) == ps_no_value) { // It wasn't prepared before.
        // Contents with other default spaces may use it, too.
        const auto defaults = std::exchange(state.default_spaces, {});
        const ps_holder space(ctx, pdf_colour_space_for(ctx, state, given));
        state.default_spaces = defaults;
        RETURN_IF_FAILED(set_shading_space(ctx, dict, space.get()));
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, shared_space, ps_ref(space.get())));
    }
    const ps_value named = ps_dict_get(dict, "Function"_n);
    // This must be read before pdf_dict_complete, which puts the function itself in place of the
    // reference.
    const int32_t function_number = pdf_is_ref(named) ? pdf_ref_number(named) : -1;
    pdf_dict_complete(ctx, doc, dict,
                      {"Extend"_n, "Coords"_n, "Background"_n, "BBox"_n, "Domain"_n, "Matrix"_n, "Function"_n,
                       "Decode"_n, "ShadingType"_n, "AntiAlias"_n, "BitsPerCoordinate"_n, "BitsPerFlag"_n,
                       "BitsPerComponent"_n, "VerticesPerRow"_n});
    const ps_value function = ps_dict_get(dict, "Function"_n);
    // A shading may have an array of functions instead of one. They are resolved one by one and
    // put back into the same array.
    if (ps_is_array(function)) {
        auto* array = function.as<ps_array>();
        for (uint32_t i = 0; i < array->length; ++i) {
            const ps_value part = pdf_function_resolve(ctx, doc, array->items[i]);
            if (part.is_error())
                return part;
            RETURN_IF_FAILED(vm_array_prepare_write(ctx, array));
            ps_replace(ctx, array->items[i], part);
        }
    } else if (pdf_dict_of(function)) {
        const ps_value resolved = pdf_function_resolve(ctx, doc, function);
        RETURN_IF_FAILED(ps_dict_give(ctx, dict, "Function"_n, resolved));
        // Thousands of shadings may share a function of hundreds of parts.
        if (function_number >= 0 && ps_is_dict(resolved) && ps_dict_get(resolved, "FunctionType"_n) != ps_no_value)
            RETURN_IF_FAILED(pdf_cache_store(ctx, doc, function_number, resolved));
    }
    // Only a shading that has passed every step is stored here. The next content that names it
    // returns at the top.
    if (number >= 0)
        RETURN_IF_FAILED(pdf_cache_store(ctx, doc, number, dict));
    return ps_ref(ps_value(dict));
}

// Returns a new reference: to the shared shading if no default space of this content applies to
// it, otherwise to a copy that differs in its colour space.
ps_value pdf_shading_in_content(rip_context* ctx, pdf_exec_state& state, ps_dict* shading) {
    const ps_value shared = ps_dict_get(shading, shared_space);
    if (shared == ps_no_value || !pdf_takes_default_space(ctx, state, shared))
        return ps_ref(ps_value(shading));
    // The copy belongs to this content, so it is made in local VM even if the shared shading is
    // global.
    const vm_mode_guard mode(ctx, 0);
    ps_dict* copy = ps_dict_new(ctx, shading->capacity, 0);
    if (!copy)
        return rip_status::VMerror;
    ps_holder held(ctx, copy);
    // The copy is shallow. Functions and data stay shared with the original, so only entries of
    // the copy itself may be replaced.
    RETURN_IF_FAILED(ps_dict_copy_into(ctx, shading, copy));
    const ps_holder space(ctx, pdf_colour_space_for(ctx, state, shared));
    RETURN_IF_FAILED(set_shading_space(ctx, copy, space.get()));
    return held.release();
}

// ----- without references

namespace {

// The objects that are being resolved, innermost first. Each level of the recursion adds one on
// its own stack, so a link is valid only during that call.
struct visited {
    const ps_object* object;
    const visited* before;
};

// `left`: how many items the copies may still get. A few arrays that name each other many times stand for an enormous
// one.
ps_value deep_resolve(rip_context* ctx, pdf_document* doc, ps_value value, const visited* chain, int depth,
                      uint32_t& left) {
    // What lies too deep is returned as it is, not as an error, so the result may still contain
    // references there.
    if (!value.is_object() || depth > 100)
        return ps_ref(value);
    // An object that contains itself stays in the copy as the original, which ends the circle.
    for (const visited* v = chain; v; v = v->before)
        if (v->object == value.object())
            return ps_ref(value);
    if (pdf_is_ref(value)) {
        // Each fetch makes a new object, so circles are found by the number.
        for (const visited* v = chain; v; v = v->before)
            if (v->object->type == type_pdf_reference &&
                static_cast<const pdf_reference*>(v->object)->number == pdf_ref_number(value))
                return ps_ref(value);
        constexpr uint32_t cost = 16; // To read an object takes longer than to copy an item.
        // At 16 each, the budget of 1048576 items allows at most 65536 fetches.
        if (left < cost)
            return rip_status::limitcheck;
        left -= cost;
        const visited here{value.object(), chain};
        const ps_holder object(ctx, pdf_resolve(ctx, doc, value));
        // A reference to nothing becomes null in the copy.
        return object.get() == ps_no_value ? ps_null : deep_resolve(ctx, doc, object.get(), &here, depth + 1, left);
    }
    const visited here{value.object(), chain};
    if (ps_is_array(value)) {
        const auto* source = value.as<ps_array>();
        // It is tested before the array is made, so an enormous length can't take memory first.
        if (source->length > left)
            return rip_status::limitcheck;
        left -= source->length;
        ps_array* copy = ps_array_new(ctx, source->length, source->attributes & attr_global);
        if (!copy)
            return rip_status::VMerror;
        ps_holder held(ctx, copy);
        // The holder owns the unfinished copy, so an error in one of the items releases those
        // already made.
        for (uint32_t i = 0; i < source->length; ++i) {
            const ps_value item = deep_resolve(ctx, doc, source->items[i], &here, depth + 1, left);
            if (item.is_error())
                return item;
            copy->items[i] = item;
        }
        return held.release();
    }
    const ps_dict* source = pdf_dict_of(value);
    if (!source)
        return ps_ref(value);
    // The whole capacity is charged and not just the entries in use, as the copy is made with the
    // same capacity.
    if (source->capacity > left)
        return rip_status::limitcheck;
    left -= source->capacity;
    ps_dict* copy = ps_dict_new(ctx, source->capacity, source->attributes & attr_global);
    if (!copy)
        return rip_status::VMerror;
    ps_holder held(ctx, copy);
    for (const dict_entry& entry : *source) {
        if (!entry.used())
            continue;
        const ps_value item = deep_resolve(ctx, doc, entry.value, &here, depth + 1, left);
        if (item.is_error())
            return item;
        RETURN_IF_FAILED(ps_dict_give(ctx, copy, entry.key, item));
    }
    return held.release();
}

} // namespace

// Returns a copy and leaves the source unchanged. The budget covers the whole tree.
ps_value pdf_object_deep_resolve(rip_context* ctx, pdf_document* doc, ps_value value) {
    uint32_t left = 1 << 20;
    return deep_resolve(ctx, doc, value, nullptr, 0, left);
}

// ----- the pass over all categories

namespace {

// The program leaves a dictionary on the operand stack. For L* = 100 and a* = b* = 0, DecodeABC
// gives 116/116 = 1, and g(1) = 1. For L* = 0 it gives 16/116 = 4/29, which is below 6/29, and g
// makes it 0.
constexpr char lab_program[] = "<<\n/DecodeABC [{16 add 116 div} bind {500 div} bind {200 div} bind]\n"
                               "/MatrixABC [1 1 1 1 0 0 0 0 -1]\n"
                               "/g {dup 6 29 div ge {dup dup mul mul} {4 29 div sub 108 841 div mul} ifelse}\n>>";

// Runs the pass in steps, in the order of the enumeration. Steps that need PostScript return an
// executable object for the exec loop and have set `next` beforehand; the frame then goes on with
// the step that takes the result from the operand stack.
struct prepare_frame {
    enum step : uint8_t {
        make_lab,
        take_lab,
        find_spot_functions,
        take_spot_functions,
        color_spaces,
        defaults,
        shadings,
        xobjects,
        ext_gstates,
        done,
    };
    pdf_exec_state* state;
    step next;
    uint32_t slot;     // This is the next one of the category's dictionary.
    ps_holder program; // The exec loop runs it.

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        ps_value result;
        // Steps that return ok follow one another without going back to the exec loop. Anything
        // else, an error or something to execute, leaves the loop at once.
        do
            result = advance(ctx);
        while (result == rip_status::ok && next != done);
        return result;
    }

private:
    ps_value advance(rip_context* ctx) {
        pdf_document* doc = state->document;
        switch (next) {
        case make_lab:
            // The parameters are kept in the document, so later passes skip both steps.
            next = ps_is_dict(doc->lab_parameters) ? find_spot_functions : take_lab;
            if (next == find_spot_functions)
                return rip_status::ok;
            program = {ctx, ps_string_from(ctx, lab_program, 0)};
            if (!program)
                return rip_status::VMerror;
            // Without this attribute the exec loop would take the string for data and push it.
            program.get().object()->attributes |= attr_exec;
            return program;
        case take_lab:
            next = find_spot_functions;
            if (!ps_has_operands(ctx, 1) || !ps_is_dict(*ctx->op))
                return rip_status::typecheck;
            // The operand is moved, not copied: the document takes over the reference that the
            // stack held.
            ps_replace(ctx, doc->lab_parameters, *ctx->op--);
            return rip_status::ok;
        case find_spot_functions:
            next = doc->spot_functions ? color_spaces : take_spot_functions;
            if (next == color_spaces)
                return rip_status::ok;
            // Room is needed for both operands before the first is pushed. findresource expects
            // the category on top and the key below it.
            RETURN_IF_FAILED(ps_ostack_reserve(ctx, 2));
            *++ctx->op = "PDFSpotFunctions"_n;
            *++ctx->op = "ProcSet"_n;
            return "findresource"_xn;
        case take_spot_functions:
            next = color_spaces;
            if (!ps_has_operands(ctx, 1))
                return rip_status::stackunderflow;
            ps_replace(ctx, doc->spot_functions, *ctx->op--);
            return rip_status::ok;
        case color_spaces:
            return category(ctx, resource_category::color_space, defaults, &prepare_frame::color_space);
        case defaults:
            next = shadings;
            return pdf_default_spaces_load(ctx, *state);
        case shadings:
            return category(ctx, resource_category::shading, xobjects, &prepare_frame::shading);
        case xobjects:
            return category(ctx, resource_category::xobject, ext_gstates, &prepare_frame::xobject);
        case ext_gstates:
            return category(ctx, resource_category::ext_gstate, done, &prepare_frame::ext_gstate);
        case done:
            break;
        }
        return rip_status::ok;
    }

    // Prepares entry after entry. Each returns a new reference to what takes its place, ps_no_value if there is
    // nothing, or an error.
    using prepare_entry = ps_value (prepare_frame::*)(rip_context*, ps_value value);
    // On success it moves on to `after` and sets `slot` to zero for the next category. A missing
    // dictionary counts as an empty one.
    ps_value category(rip_context* ctx, resource_category which, step after, prepare_entry prepare) {
        ps_dict* dict = state->resources->category(which);
        while (dict && slot <= dict->mask) {
            // This is a copy, because the entry in the dictionary is overwritten below while the
            // key is still needed.
            const dict_entry entry = dict->entries[slot++];
            if (!entry.used() || entry.value.is_null())
                continue;
            // What is made for a global dictionary must be global as well.
            const vm_mode_guard mode(ctx, dict->attributes & attr_global);
            const ps_holder value(ctx, ps_ref(entry.value));
            // A failed entry may leave operands behind. With the count from before, just those are
            // popped, and nothing if there are fewer than before.
            const int operands = ps_operand_count(ctx);
            ps_value result = (this->*prepare)(ctx, value.get());
            if (result.is_error()) {
                // A resource that is damaged may never be used.
                if (!ctx->params.repair_broken_pdf || result == rip_status::VMerror)
                    return result;
                ps_pop(ctx, std::max(ps_operand_count(ctx) - operands, 0));
                result = ps_no_value;
            }
            // Keys keep their places during the walk: an entry that comes to nothing gets
            // pdf_lost_resource as its value instead of being removed.
            RETURN_IF_FAILED(ps_dict_give(ctx, dict, entry.key, result == ps_no_value ? pdf_lost_resource : result));
        }
        next = after;
        slot = 0;
        return rip_status::ok;
    }

    // Takes over the reference.
    static rip_status replace(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
        if (value == ps_no_value) {
            // Removing a key is a change too, so the dictionary has to be prepared for it as for
            // any write.
            RETURN_IF_FAILED(vm_dict_prepare_write(ctx, dict));
            ps_dict_remove(ctx, dict, key);
            return rip_status::ok;
        }
        return ps_dict_give(ctx, dict, key, value);
    }

    // Direct objects have no number to be found by, so for them there is nothing to do.
    rip_status keep(rip_context* ctx, ps_value reference, ps_value object) const {
        return pdf_is_ref(reference) ? pdf_cache_store(ctx, state->document, pdf_ref_number(reference), object)
                                     : rip_status::ok;
    }
    // The result is borrowed from the cache; callers that hand it on take a reference of their
    // own.
    ps_value known(ps_value reference) const {
        return pdf_is_ref(reference) ? pdf_cache_find(state->document, pdf_ref_number(reference)) : ps_no_value;
    }

    ps_value color_space(rip_context* ctx, ps_value value) {
        if (const ps_value cached = known(value); cached != ps_no_value)
            return ps_ref(cached);
        ps_holder space(ctx, pdf_resolve(ctx, state->document, value));
        if (space.get() == ps_no_value || space.get().is_null())
            return ps_no_value;
        // An array with just a name in it means the same as the name: [/DeviceRGB] becomes
        // /DeviceRGB.
        if (ps_is_array(space.get()) && space.get().as<ps_array>()->length == 1) {
            const ps_holder only(ctx, pdf_resolve(ctx, state->document, space.get().as<ps_array>()->items[0]));
            if (only.get().is_name())
                return only.get();
        }
        if (space.get().is_name())
            return space.get();
        const ps_value translated = pdf_colour_space_translate_icc(ctx, *state, space.get());
        // If storing fails, the result is still good, and the next use merely makes it again. The
        // same holds for the other calls of keep.
        if (!translated.is_error())
            static_cast<void>(keep(ctx, value, translated));
        return translated;
    }

    ps_value shading(rip_context* ctx, ps_value value) { return pdf_shading_prepare(ctx, *state, value); }

    // The dictionary is fetched but its entries are left as they are, references included.
    ps_value ext_gstate(rip_context* ctx, ps_value value) {
        if (!pdf_is_ref(value))
            return ps_ref(value);
        if (const ps_value cached = known(value); cached != ps_no_value)
            return ps_ref(cached);
        const ps_value object = pdf_resolve(ctx, state->document, value);
        if (!object.is_error() && object != ps_no_value)
            static_cast<void>(keep(ctx, value, object));
        return object;
    }

    // ----- XObjects

    ps_value xobject(rip_context* ctx, ps_value value) {
        // Something else may be stored under this number, so only a stream counts as found.
        if (const ps_value cached = known(value); pdf_is_stream(cached))
            return ps_ref(cached);
        ps_holder object(ctx, pdf_resolve(ctx, state->document, value));
        if (object.get() == ps_no_value || object.get().is_null())
            return ps_no_value;
        if (!pdf_is_stream(object.get()))
            return rip_status::typecheck;
        auto* stream = object.get().as<pdf_stream>();
        ps_dict* dict = stream->dictionary;
        pdf_document* doc = state->document;
        const ps_value subtype = pdf_dict_resolve_in_place(ctx, doc, dict, "Subtype"_n);
        if (subtype == "Image"_n) {
            for (ps_value key :
                 {"Width"_n, "Height"_n, "BitsPerComponent"_n, "Mask"_n, "SMask"_n, "Matte"_n, "Decode"_n,
                  "SMaskInData"_n, "ColorSpace"_n, "ImageMask"_n, "Interpolate"_n, "Intent"_n}) {
                const bool is_mask = key == "Mask"_n || key == "SMask"_n;
                // The original value is held because resolving overwrites it in the dictionary,
                // and pdf_is_dangling needs both.
                const ps_holder given(ctx, ps_ref(ps_dict_get(dict, key)));
                const ps_value found =
                    (key == "ColorSpace"_n ? pdf_dict_resolve_in_place : pdf_dict_resolve_items)(ctx, doc, dict, key);
                if (is_mask && pdf_is_dangling(doc, given.get(), found))
                    rip_report_loss(ctx, loss_mask);
                // A mask is a stream or an array of colour ranges. When repairing, anything else
                // is removed, and the image is drawn as if it had none.
                const bool is_meaningless =
                    is_mask && ctx->params.repair_broken_pdf && !pdf_dict_of(found) && !ps_is_array(found);
                // Keys that were never there are passed over, so the dictionary isn't written to
                // without need.
                if ((found == ps_no_value || is_meaningless) && ps_dict_get(dict, key) != ps_no_value)
                    static_cast<void>(replace(ctx, dict, key, ps_no_value));
            }
        } else if (!pdf_is_program(ctx, dict)) {
            // Whatever is neither an image nor a program is treated as a form, even if its Subtype
            // is missing.
            RETURN_IF_FAILED(prepare_form(ctx, stream));
        }
        static_cast<void>(keep(ctx, value, object.get()));
        return object.release();
    }

    // The stream's dictionary becomes a form dictionary that PostScript can execute: it gets
    // PaintProc and FormType, and Matrix and BBox where needed.
    rip_status prepare_form(rip_context* ctx, pdf_stream* stream) {
        ps_dict* dict = stream->dictionary;
        pdf_document* doc = state->document;
        const ps_value resources = pdf_dict_resolve_in_place(ctx, doc, dict, "Resources"_n);
        const ps_value group = pdf_dict_resolve_in_place(ctx, doc, dict, "Group"_n);
        const ps_value procedure = pdf_form_paintproc_new(ctx, doc, stream, resources, group, !ps_is_dict(group));
        if (procedure.is_error())
            return procedure.status();
        RETURN_IF_FAILED(replace(ctx, dict, "PaintProc"_n, procedure));
        RETURN_IF_FAILED(replace(ctx, dict, "FormType"_n, ps_value::of_int(1)));
        const bool repairs = ctx->params.repair_broken_pdf;
        float numbers[6];
        const ps_value matrix = ps_dict_get(dict, "Matrix"_n);
        // A missing Matrix is always replaced by the identity, one that isn't six numbers only
        // when repairing. The numbers read here are not used; just the success counts.
        if (matrix == ps_no_value || (repairs && !pdf_get_numbers(ctx, doc, matrix, numbers)))
            RETURN_IF_FAILED(put_integers(ctx, dict, "Matrix"_n, {1, 0, 0, 1, 0, 0}));
        // A form without a box is drawn unclipped.
        constexpr int32_t far = 32000;
        // Without repair, a missing box is left for whoever executes the form to judge. The box
        // put in its place is 64000 units wide and high, centred on the origin.
        if (repairs && !pdf_get_numbers(ctx, doc, ps_dict_get(dict, "BBox"_n), {numbers, 4}))
            return put_integers(ctx, dict, "BBox"_n, {-far, -far, far, far});
        return rip_status::ok;
    }

    static rip_status put_integers(rip_context* ctx, ps_dict* dict, ps_value key,
                                   std::initializer_list<int32_t> values) {
        // The array follows the dictionary into global or local VM.
        ps_array* array = ps_array_new(ctx, values.size(), dict->attributes & attr_global);
        if (!array)
            return rip_status::VMerror;
        std::transform(values.begin(), values.end(), array->items, [](int32_t v) { return ps_value::of_int(v); });
        return replace(ctx, dict, key, array);
    }
};

} // namespace

// Nothing is prepared yet when this returns `again`: the exec loop runs the frame, and operators
// that name resources have to wait until it is done.
rip_status pdf_resources_prepare_push(rip_context* ctx, pdf_exec_state& state) {
    auto* frame = ps_push_frame<prepare_frame>(ctx, 0, "@PDFfileexec"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    // Only the state is set, so the pass relies on a new frame being zeroed: `next` is then
    // make_lab and `slot` is 0. The state must outlive the frame.
    frame->state = &state;
    return rip_status::again;
}

} // namespace rip
