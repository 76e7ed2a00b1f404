// Spaces of named colorants: Separation, DeviceN, and the duotones of image programs.
#include "rip/colour/colour.h"
#include "rip/distiller/colour/colourset.h"
#include "rip/distiller/colour/duotone.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/colour/spaces.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <deque>

namespace rip {
namespace {

// Colorants may be given as names or as strings, and both end up as the same PDF name.
dist_name colorant_name(rip_context* ctx, ps_value name) {
    return {std::string(ps_is_string(name) ? name.as<ps_string>()->text() : ps_name_chars(ctx, name))};
}

// The second element is an array of names in a DeviceN space and a single name in a Separation,
// which counts as 1. The array must have at least two elements.
size_t colorant_count(const ps_array& array) {
    return ps_is_array(array.items[1]) ? array.items[1].as<ps_array>()->length : 1;
}

// ----- tint transforms

// Most spot colours are a straight line from white to their full tint.
bool is_straight(const dist_sampled_function& table) {
    // Compares each inner sample with the line between the first and last one and allows a
    // difference of 1, which rounding to bytes can cause. With 256 points running from 0 to 255,
    // point 128 should be 128, so 127 to 129 pass. It reads the samples as a single row of points,
    // so it fits tables with one input only.
    const size_t n = table.range.size(), last = static_cast<size_t>(table.points) - 1;
    const auto at = [&](size_t point, size_t i) {
        return static_cast<float>(static_cast<uint8_t>(table.samples[point * n + i]));
    };
    for (size_t point = 1; point < last; ++point)
        for (size_t i = 0; i < n; ++i)
            if (std::abs(std::lerp(at(0, i), at(last, i), static_cast<float>(point) / static_cast<float>(last)) -
                         at(point, i)) > 1)
                return false;
    return true;
}

// The points along each input of a sampled tint transform, by the number of inputs: some thousand in all.
constexpr int32_t tint_points[] = {0, 256, 33, 17, 9, 6, 4, 3, 3, 2, 2, 2, 2, 2, 2, 2, 2};

// Tabulates the tint transform together with the conversion of the alternate space, so the
// resulting function leads straight to the space that is written.
rip_status sample_tint_transform(dist_state& state, const function& tint, const dist_space& alternate,
                                 dist_value& result) {
    // The table size is the points to the power of the inputs: 17 for three inputs gives 4913
    // entries, 9 for four gives 6561. The leading 0 in tint_points is never used, because
    // dist_tint_transform refuses a space without colorants.
    dist_sampled_function table{std::vector<float_range>(tint.domain.size(), {0, 1}), alternate.written().target,
                                tint_points[tint.domain.size()]};
    const auto evaluate = [&](const float* in, float* out) {
        dist_components values{};
        RETURN_IF_FAILED(tint(in, values.data()));
        alternate.convert(values);
        // A procedure may return values outside the range of its space, and the samples can only
        // express what lies inside.
        for (size_t i = 0; i < table.range.size(); ++i)
            out[i] = std::clamp(values[i], table.range[i].lo, table.range[i].hi);
        return rip_status::ok;
    };
    RETURN_IF_FAILED(table.sample(state.ctx, tint.work(), evaluate));
    if (table.domain.size() > 1 || !is_straight(table))
        return dist_function_capture_sampled(state, table, result);
    // The ends are evaluated afresh, since the samples are rounded to bytes and would shift the
    // full tint slightly.
    const float none = 0, full = 1;
    std::vector<float> from(table.range.size()), to(table.range.size());
    RETURN_IF_FAILED(evaluate(&none, from.data()));
    RETURN_IF_FAILED(evaluate(&full, to.data()));
    return dist_function_capture_line(state, from, to, result);
}

// As exactly as can be: the job's own function, the procedure's own text, or samples. With too many inputs for
// a table the space isn't written: its colours become those of its alternate.
rip_status capture_tint_transform(dist_state& state, const ps_array& array, dist_space& space, dist_value& result) {
    const ps_value procedure = array.items[3];
    // A function already known for the whole array is preferred to one known for the procedure
    // alone.
    for (const ps_value source : {ps_value(&array), procedure})
        if (const dist_value* given = dist_function_cache_find(state, source)) {
            result = *given;
            return rip_status::ok;
        }
    // The job's own function gives colours of the alternate space as the job defined it. It can be
    // kept only if that space is written unchanged; otherwise the conversion has to be sampled in.
    if (space.base->is_plain()) {
        if (function_of_procedure(state.ctx, procedure))
            return dist_function_capture_dict(state, procedure.as<ps_array>()->items[0], result);
        // A space with one component skips this and is sampled, which may reduce it to a straight
        // line.
        if (std::string text; space.components() > 1 && dist_calculator_text(state, procedure, text))
            return dist_function_capture_calculator(state, space.source, space.base->target, text, result);
    }
    std::shared_ptr<const function> tint;
    RETURN_UNLESS_OK(dist_tint_transform(state, array, tint));
    if (space.components() < std::size(tint_points))
        return sample_tint_transform(state, *tint, *space.base, result);
    // Too many inputs for a table: the space gets a conversion and no function, and result stays
    // null. The shared pointer keeps the function alive as long as the space. The input is copied
    // because the function writes its output over the same values, and a failure goes to the state
    // since a conversion returns no status.
    space.to_base = [tint, &state](dist_components& values) {
        if (const rip_status status = (*tint)(dist_components(values).data(), values.data()); failed(status))
            state.fail(status);
    };
    return rip_status::ok;
}

// Gives 0 for Cyan, 1 for Magenta, 2 for Yellow and 3 for any other ink, Black included.
uint8_t light_of(const dist_value& ink) {
    constexpr std::string_view process_inks[] = {"Cyan", "Magenta", "Yellow"};
    const auto known = std::ranges::find_if(process_inks, [&ink](std::string_view name) { return ink.is_name(name); });
    return static_cast<uint8_t>(known - process_inks);
}

// The four elements that Separation and DeviceN spaces have.
rip_status capture_colorants(dist_state& state, const ps_array& array, dist_value names, dist_space& space,
                             dist_array& result) {
    space.source = space.target = std::vector<float_range>(colorant_count(array), {0, 1});
    // The base has to be known first, because capture_tint_transform decides by it and converts
    // through it.
    RETURN_UNLESS_OK(dist_cspace_underlying(state, array.items[2], space.base));
    dist_value tint;
    RETURN_UNLESS_OK(capture_tint_transform(state, array, space, tint));
    // The inks are read here, before names is moved into the result below.
    if (const dist_array* inks = names.as<dist_array>())
        std::ranges::transform(*inks, std::back_inserter(space.lights), light_of);
    else
        space.lights.push_back(light_of(names));
    // The alternate is named in its written form, which is also the space that the tint function
    // was made for.
    result = {dist_name{space.kind == dist_space_kind::devicen ? "DeviceN" : "Separation"}, std::move(names),
              dist_cspace_value(state, space.base->written()), tint};
    return rip_status::ok;
}

// ----- the attributes of DeviceN spaces

class attributes_writer {
public:
    explicit attributes_writer(dist_state& owner) : state(owner) {}

    // Builds the PDF attributes from the job's dictionary, taking over only the keys named here. A
    // key that is missing is left out, while one of the wrong type fails the whole conversion.
    rip_status write(ps_value given, dist_dict& result) {
        if (!ps_is_dict(given))
            return rip_status::typecheck;
        RETURN_IF_FAILED(copy(given, {"Subtype"}, result));
        // Each colorant must be a Separation, and the process space below must not be a special
        // space at all.
        RETURN_UNLESS_OK(each_entry(given, "Colorants", result, [this](ps_value space, dist_value& value) {
            return space_value(space, cspace_separation, value);
        }));
        if (const ps_value process = get(given, "Process"); process != ps_no_value) {
            dist_dict entries;
            RETURN_IF_FAILED(copy(process, {"Components"}, entries));
            RETURN_UNLESS_OK(space_value(get(process, "ColorSpace"), 0, entries["ColorSpace"]));
            result["Process"] = std::move(entries);
        }
        if (const ps_value hints = get(given, "MixingHints"); hints != ps_no_value) {
            dist_dict entries;
            RETURN_IF_FAILED(copy(hints, {"Solidities", "PrintingOrder"}, entries));
            RETURN_IF_FAILED(each_entry(hints, "DotGain", entries,
                                        [this](ps_value f, dist_value& value) { return dot_gain(f, value); }));
            result["MixingHints"] = std::move(entries);
        }
        return rip_status::ok;
    }

private:
    dist_state& state;

    ps_value get(ps_value dict, std::string_view key) const { return dist_ps_get(state.ctx, dict.as<ps_dict>(), key); }

    rip_status copy(ps_value dict, std::initializer_list<std::string_view> keys, dist_dict& result) const {
        if (!ps_is_dict(dict))
            return rip_status::typecheck;
        for (const std::string_view key : keys)
            if (const ps_value value = get(dict, key); value != ps_no_value)
                RETURN_IF_FAILED(dist_value_from(state.ctx, value, result[key]));
        return rip_status::ok;
    }

    // The dictionary under `key`, with each of its values converted.
    template<class Convert>
    rip_status each_entry(ps_value dict, std::string_view key, dist_dict& result, Convert convert) const {
        const ps_value given = get(dict, key);
        if (given == ps_no_value)
            return rip_status::ok;
        if (!ps_is_dict(given))
            return rip_status::typecheck;
        dist_dict entries;
        // Unused slots of the dictionary and keys that aren't names are passed over. The result is
        // stored only once all values are converted.
        for (const dict_entry& entry : *given.as<ps_dict>())
            if (entry.used() && entry.key.is_name())
                RETURN_UNLESS_OK(convert(entry.value, entries[ps_name_chars(state.ctx, entry.key)]));
        result[key] = std::move(entries);
        return rip_status::ok;
    }

    // `special` is the one kind of special space that may stand here, so that no space can contain itself.
    rip_status space_value(ps_value given, uint32_t special, dist_value& result) const {
        const int code = cspace_classify(state.ctx, given);
        // The low eight bits of the class are left out of the comparison, so any number of
        // components will do. The rest must equal the permitted kind exactly; a space with a
        // further flag is refused.
        if (code < 0 || (static_cast<uint32_t>(code) & ~0xFFU) != special)
            return rip_status::typecheck;
        const dist_space* space = nullptr;
        RETURN_UNLESS_OK(dist_cspace_resource(state, given, space));
        result = dist_cspace_value(state, space->written());
        return rip_status::ok;
    }

    // Accepts a function dictionary, a procedure made from one, or a procedure that the function
    // cache knows. Any other procedure is undefined, as it isn't sampled here.
    rip_status dot_gain(ps_value given, dist_value& result) const {
        if (ps_is_dict(given))
            return dist_function_capture_dict(state, given, result);
        if (function_of_procedure(state.ctx, given))
            return dist_function_capture_dict(state, given.as<ps_array>()->items[0], result);
        const dist_value* known = dist_function_cache_find(state, given);
        if (known)
            result = *known;
        return known ? rip_status::ok : rip_status::undefined;
    }
};

// The custom colours among the names join the Colorants of the attributes.
rip_status add_custom_colours(dist_state& state, const dist_array& names, dist_dict& attributes) {
    for (const dist_value& name : names) {
        dist_value space;
        RETURN_IF_FAILED(dist_custom_colour_space(state, name.text(), space));
        // Colorants is created only after this test. Without custom colours the attributes thus
        // stay as they were, and if they are empty finish_devicen leaves out the fifth element.
        if (space.is_null())
            continue;
        dist_value& colorants = attributes["Colorants"];
        if (!colorants.as<dist_dict>())
            colorants = dist_dict{};
        (*colorants.as<dist_dict>())[name.text()] = space;
    }
    return rip_status::ok;
}

// Appends to names and stops at the first element that is neither name nor string, so after a
// failure the list may be half filled.
rip_status read_names(rip_context* ctx, ps_value given, dist_array& names) {
    if (!ps_is_array(given))
        return rip_status::typecheck;
    for (const ps_value name : *given.as<ps_array>()) {
        if (!name.is_name() && !ps_is_string(name))
            return rip_status::typecheck;
        names.emplace_back(colorant_name(ctx, name));
    }
    return rip_status::ok;
}

// ----- duotones

// The Indexed array that a name stands for now, if it has a table; else null.
const ps_array* indexed_space_named(rip_context* ctx, std::string_view name) {
    // The name is looked up as the interpreter would at this moment, so the answer depends on what
    // the job has defined so far. A table given as a procedure doesn't count, because the callers
    // read its bytes.
    const ps_value space = ps_load(ctx, ps_name_intern(ctx, name));
    const int code = ps_is_array(space) ? cspace_classify(ctx, space) : -1;
    const bool is_indexed = code > 0 && code & cspace_indexed && !(code & cspace_pattern);
    return is_indexed && space.as<ps_array>()->length == 4 && ps_is_string(space.as<ps_array>()->items[3])
               ? space.as<ps_array>()
               : nullptr;
}

// The names must agree in number and order. The second list is consulted only if the first isn't
// defined, and a list that is missing or malformed means no duotone.
bool is_duotone_list(rip_context* ctx, const dist_array& names) {
    ps_value list = ps_load(ctx, "PSDuotoneList"_n);
    if (list == ps_no_value)
        list = ps_load(ctx, "PhotoshopDuotoneList"_n);
    dist_array listed;
    return read_names(ctx, list, listed) == rip_status::ok && listed == names;
}

std::string_view table_of(const ps_array& indexed) { return indexed.items[3].as<ps_string>()->text(); }

// Each entry of the image's table, followed by the colour that shows it. False: the tables don't fit together.
bool join_tables(const ps_array& image, const ps_array& inks, size_t ink_count, const ps_array& shown,
                 size_t shown_count, std::string& table) {
    const auto bytes = [](std::string_view text) { return reinterpret_cast<const uint8_t*>(text.data()); };
    // A partial entry at the end of either table is dropped, and so are steps that only one of
    // them has.
    const size_t pairs = std::min(table_of(inks).size() / ink_count, table_of(shown).size() / shown_count);
    const auto entries = static_cast<size_t>(image.items[2].integer()) + 1;
    if (entries > colour_set::capacity || table_of(image).size() < entries * ink_count)
        return false;
    colour_set known(ink_count);
    std::vector<size_t> pair_of;
    // add returns the next free number only for a new colour. For the steps A, B, A, C the numbers
    // are 0, 1, 0, 2, so pair_of becomes 0, 1, 3: a repeated colour keeps the first colour shown
    // for it.
    for (size_t i = 0; i < pairs; ++i)
        if (known.add(bytes(table_of(inks)) + i * ink_count) == std::ssize(pair_of))
            pair_of.push_back(i);
    for (size_t i = 0; i < entries; ++i) {
        const std::string_view entry = table_of(image).substr(i * ink_count, ink_count);
        const int32_t found = known.find(bytes(entry));
        if (found == colour_set::none)
            return false;
        // With two inks and a shown colour of three components, each entry of the result takes
        // five bytes, the inks first. This is the order of components that add_shown_colour gives
        // the space.
        table += entry;
        table += table_of(shown).substr(pair_of[static_cast<size_t>(found)] * shown_count, shown_count);
    }
    return true;
}

// What a program has announced for the space of its inks: the same tones in the inks, and in a space that shows them.
struct announced_tones {
    const ps_array *inks, *shown;
};
// The announcement counts only if its inks are in this very space, its names are those of the
// duotone list, and the shown colours are not in named colorants themselves. Definitions left over
// from another image are thereby passed over. The ink space must be an array with its names
// second.
std::optional<announced_tones> tones_announced_for(rip_context* ctx, ps_value ink_space) {
    const ps_array* inks = indexed_space_named(ctx, "PhotoshopDuotoneColorSpace");
    const ps_array* shown = indexed_space_named(ctx, "PhotoshopDuotoneAltColorSpace");
    if (!inks || !shown || inks->items[1] != ink_space || !duotone_has_inks(ctx, ink_space.as<ps_array>()->items[1]) ||
        cspace_classify(ctx, shown->items[1]) & (cspace_devicen | cspace_separation))
        return std::nullopt;
    return announced_tones{inks, shown};
}

// Returns a tint transform that keeps the last `kept` of `all` inputs.
std::string duotone_tint(size_t all, size_t kept) {
    std::string text = "{ " + std::to_string(all) + " -" + std::to_string(all - kept) + " roll ";
    for (size_t i = kept; i < all; ++i)
        text += "pop ";
    return text + "}\n";
}

// Custom colours have to be added before the test for empty attributes, since they may be the only
// ones. The elements are copied into the space and then moved into the object.
rip_status finish_devicen(dist_state& state, dist_array elements, dist_dict attributes, dist_space& space) {
    RETURN_IF_FAILED(add_custom_colours(state, *elements[1].as<dist_array>(), attributes));
    if (!attributes.empty())
        elements.emplace_back(std::move(attributes));
    space.elements = elements;
    space.object = &dist_obj_new(state, std::move(elements));
    return dist_obj_write_shared(state, space.object);
}

bool wants_duotones(const dist_state& state) {
    constexpr int32_t no_duotones = 0x10; // of OffDrunOptimizations
    return !(state.params.off_drun_optimizations & no_duotones);
}

// The program gives each step of a duotone twice: as inks, and as the colour that they make. No tint transform could
// tell the one from the other, so the colour travels along in components named None.
rip_status add_shown_colour(dist_state& state, ps_value ink_space, ps_value shown_space, dist_space& space,
                            bool& is_duotone) {
    dist_array names;
    if (read_names(state.ctx, ink_space.as<ps_array>()->items[1], names) != rip_status::ok)
        return rip_status::ok;
    RETURN_UNLESS_OK(dist_cspace_resource(state, shown_space, space.base));
    const size_t kept = space.base->components();
    // The shown components pass through the tint transform unchanged. That works only if the base
    // is written as it is and each of its components runs from 0 to 1, like a tint.
    if (space.base->to_base || names.size() + kept > dist_most_components ||
        space.base->target != std::vector<float_range>(kept, {0, 1}))
        return rip_status::ok;

    is_duotone = true;
    // A device that prints the inks directly ignores components named None; one that uses the tint
    // transform sees only them.
    names.insert(names.end(), kept, dist_name{"None"});
    space.kind = dist_space_kind::devicen;
    space.source = space.target = std::vector<float_range>(names.size(), {0, 1});
    space.lights.clear(); // The colours that are shown must stay those of the inks.
    dist_value tint;
    RETURN_IF_FAILED(dist_function_capture_calculator(state, space.source, space.base->target,
                                                      duotone_tint(names.size(), kept), tint));
    return finish_devicen(state, {dist_name{"DeviceN"}, names, dist_cspace_value(state, *space.base), tint}, {}, space);
}

// The tones of a duotone: for each colour in the inks, the one that shows it.
class shown_tones {
public:
    // Copies what it needs out of both tables, so it doesn't depend on the job's arrays
    // afterwards. The number of a tone in known is also its position in colours: a repeated tone,
    // or one past the capacity, adds to neither.
    shown_tones(const announced_tones& tones, size_t inks, size_t shown)
        : known(inks), ink_count(inks), shown_count(shown) {
        const std::string_view from = table_of(*tones.inks), to = table_of(*tones.shown);
        for (size_t i = 0; i < std::min(from.size() / inks, to.size() / shown); ++i) {
            const int32_t before = known.size();
            if (known.add(reinterpret_cast<const uint8_t*>(from.data()) + i * inks) == before)
                colours += to.substr(i * shown, shown);
        }
    }

    bool empty() const { return colours.empty(); }
    // Puts the colour behind the inks. A tone between two steps takes the nearest one's.
    void add_colour(dist_components& values) const {
        std::array<uint8_t, dist_most_components> wanted;
        for (size_t i = 0; i < ink_count; ++i)
            wanted[i] = static_cast<uint8_t>(std::lround(float_range{0, 1}.share_of(values[i]) * 255));
        int32_t tone = known.find(wanted.data());
        if (tone == colour_set::none)
            tone = nearest_to(wanted.data());
        const size_t at = static_cast<size_t>(tone) * shown_count;
        for (size_t i = 0; i < shown_count; ++i)
            values[ink_count + i] = static_cast<float>(static_cast<uint8_t>(colours[at + i])) / 255;
    }

private:
    // The distance is the sum of the differences over all inks, and the first of equally near
    // tones wins. For the inks 100 and 50, the tone 90, 50 is 10 away and is preferred to 100, 70,
    // which is 20 away.
    int32_t nearest_to(const uint8_t* wanted) const {
        int32_t nearest = 0, least = INT32_MAX;
        for (int32_t tone = 0; tone < known.size(); ++tone) {
            int32_t distance = 0;
            for (size_t i = 0; i < ink_count; ++i)
                distance += std::abs(known.colour(tone)[i] - wanted[i]);
            if (distance < least) {
                least = distance;
                nearest = tone;
            }
        }
        return nearest;
    }

    colour_set known;
    size_t ink_count, shown_count;
    std::string colours;
};

struct duotone_spaces {
    // A deque keeps its elements in place when it grows at the end, which the pointers to these
    // spaces rely on.
    std::deque<dist_space> all;
};

} // namespace

// An empty list is refused, so the number of inks can be used as a divisor when tables are split
// into entries.
bool duotone_has_inks(rip_context* ctx, ps_value colorants) {
    dist_array names;
    return read_names(ctx, colorants, names) == rip_status::ok && !names.empty() && is_duotone_list(ctx, names);
}

// Gives the shown space and the joined table only if every entry of the image's table occurs among
// the announced steps; a single unknown one makes it an ordinary indexed image.
std::optional<duotone> duotone_of(rip_context* ctx, const ps_array& indexed) {
    const ps_value base = indexed.items[1];
    if (!(cspace_classify(ctx, base) & cspace_devicen) || !ps_is_string(indexed.items[3]))
        return std::nullopt;
    const std::optional<announced_tones> tones = tones_announced_for(ctx, base);
    if (!tones)
        return std::nullopt;
    duotone found{tones->shown->items[1], {}};
    const int components = cspace_classify(ctx, found.shown_space) & int{cspace_ncomps};
    return join_tables(indexed, *tones->inks, colorant_count(*base.as<ps_array>()), *tones->shown,
                       static_cast<size_t>(components), found.table)
               ? std::optional(std::move(found))
               : std::nullopt;
}

rip_status dist_tint_transform(dist_state& state, const ps_array& array, std::shared_ptr<const function>& result) {
    if (array.length < 4 || !ps_is_procedure(array.items[3]))
        return rip_status::typecheck;
    const size_t n = colorant_count(array);
    // Zero colorants would leave the function without input, and more than dist_most_components
    // wouldn't fit the fixed arrays that colours are held in.
    if (n == 0 || n > dist_most_components)
        return rip_status::limitcheck;
    const int32_t outputs = cspace_classify(state.ctx, array.items[2]) & int{cspace_ncomps};
    return dist_procedure_function(state, {array.items[3], std::vector<float_range>(n, {0, 1}), outputs}, result);
}

// One component is few enough for a table, so unlike a DeviceN space this one always gets an
// object when it succeeds.
rip_status dist_cs_separation(dist_state& state, const ps_array& array, dist_space& space) {
    if (!array.items[1].is_name() && !ps_is_string(array.items[1]))
        return rip_status::typecheck;
    const dist_name name = colorant_name(state.ctx, array.items[1]);
    space.kind = dist_space_kind::separation;
    space.is_black_ink = name.text == "Black";
    dist_array elements;
    RETURN_UNLESS_OK(capture_colorants(state, array, name, space, elements));
    space.elements = elements;
    space.object = &dist_obj_new(state, std::move(elements));
    return rip_status::ok;
}

rip_status dist_cs_devicen(dist_state& state, const ps_array& array, dist_space& space) {
    dist_array names, elements;
    RETURN_IF_FAILED(read_names(state.ctx, array.items[1], names));
    space.kind = dist_space_kind::devicen;
    dist_dict attributes;
    if (array.length == 5 && !array.items[4].is_null() && dist_compat_level(state) >= 16) {
        if (const rip_status status = attributes_writer(state).write(array.items[4], attributes);
            failed(status) && state.ctx->gs->state_flags & state_document_content)
            attributes = {}; // They refer to objects of the PDF page's file, and its colours are the same without them.
        else if (status != rip_status::ok)
            return status;
    }
    RETURN_UNLESS_OK(capture_colorants(state, array, std::move(names), space, elements));
    // The space has a conversion to its base instead of a tint function, so there is nothing to
    // write for it, and the attributes are dropped too.
    if (space.to_base)
        return rip_status::ok;
    return finish_devicen(state, std::move(elements), std::move(attributes), space);
}

// The table is filled before it is known whether the spaces can be combined, so it counts only if
// is_duotone is set on return.
rip_status dist_cs_duotone(dist_state& state, const ps_array& indexed, dist_space& space, std::string& table,
                           bool& is_duotone) {
    std::optional<duotone> found = wants_duotones(state) ? duotone_of(state.ctx, indexed) : std::nullopt;
    if (!found)
        return rip_status::ok;
    table = std::move(found->table);
    return add_shown_colour(state, indexed.items[1], found->shown_space, space, is_duotone);
}

// Serves image samples given directly in the inks. The result is a space with the inks as input
// that converts each sample to the longer DeviceN colour by way of shown_tones. If the image is no
// duotone, result is left as the caller set it.
rip_status dist_duotone_samples(dist_state& state, ps_value ink_space, const dist_space*& result) {
    const bool may_be =
        wants_duotones(state) && ps_is_array(ink_space) && cspace_classify(state.ctx, ink_space) & cspace_devicen;
    const std::optional<announced_tones> tones = may_be ? tones_announced_for(state.ctx, ink_space) : std::nullopt;
    if (!tones)
        return rip_status::ok;
    dist_space written;
    bool is_duotone = false;
    RETURN_UNLESS_OK(add_shown_colour(state, ink_space, tones->shown->items[1], written, is_duotone));
    if (!is_duotone)
        return rip_status::ok;
    const size_t shown = written.base->components(), inks = written.components() - shown;
    shown_tones table(*tones, inks, shown);
    if (table.empty())
        return rip_status::ok;
    std::deque<dist_space>& spaces = state.part<duotone_spaces>().all;
    dist_space samples;
    samples.kind = dist_space_kind::devicen;
    samples.source = samples.target = std::vector<float_range>(inks, {0, 1});
    // The component counts were taken from the space above, before this move. The base has to be
    // in the deque first, so that its address is final.
    samples.base = &spaces.emplace_back(std::move(written));
    samples.to_base = [table = std::move(table)](dist_components& values) { table.add_colour(values); };
    result = &spaces.emplace_back(std::move(samples));
    return rip_status::ok;
}

// A null result with status ok means that the colorant isn't a custom colour. A definition that is
// an array but not of three or four numbers is an error.
rip_status dist_custom_colour_space(dist_state& state, std::string_view colorant, dist_value& result) {
    rip_context* ctx = state.ctx;
    result = {};
    const ps_value colours = dist_ps_get(ctx, dist_system_dict(ctx, "QuorinDict"), "CustomColours");
    const ps_value definition = ps_is_dict(colours) ? dist_ps_get(ctx, colours.as<ps_dict>(), colorant) : ps_no_value;
    if (!ps_is_array(definition))
        return rip_status::ok;
    const size_t n = definition.as<ps_array>()->length;
    std::vector<float> full(n);
    if ((n != 3 && n != 4) || !ps_get_float_array(definition, full.data(), static_cast<int>(n)))
        return rip_status::typecheck;
    // No ink means white, which is 1 in each of three components and 0 in each of four. With the
    // full colour 0.2 0.4 0.6, a tint of 0.5 gives 0.6 0.7 0.8.
    const std::vector<float> paper(n, n == 3 ? 1.0F : 0.0F);
    dist_value tint;
    RETURN_IF_FAILED(dist_function_capture_line(state, paper, full, tint));
    dist_object* space =
        &dist_obj_new(state, dist_array{dist_name{"Separation"}, dist_name{std::string(colorant)},
                                        dist_cspace_value(state, dist_plain_device_space(state, n)), tint});
    RETURN_IF_FAILED(dist_obj_write_shared(state, space));
    result = space;
    return rip_status::ok;
}

} // namespace rip
