// Reading the job's colour spaces, and converting between them.
#include "rip/translator/spaces.h"

#include "rip/colour/ciespace.h"
#include "rip/colour/colour.h"
#include "rip/colour/profilespace.h"
#include "rip/distiller/colour/duotone.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/fonts/entries.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/names.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

using space_ptr = std::shared_ptr<const xlat_space>;

// Spaces nest, so the readers below call this function for their base or alternate space while it
// calls them.
rip_status capture_space(xlat_job& job, ps_value given, space_ptr& result);

// The pointer shares ownership of nothing and merely points at the static table. Each device space
// therefore has one address, which later code compares to recognise it.
space_ptr device_space(size_t components) { return {space_ptr(), &xlat_device_space(components)}; }

// Tests whether the tint transform merely scales its full ink. The transform must have four
// outputs, as they go straight into an xlat_inks; the caller makes sure of it by asking only where
// the alternate space is DeviceCMYK.
std::optional<xlat_inks> linear_inks_of(const function& tint) {
    constexpr float tolerance = 1.5F / 255, full = 1;
    xlat_inks inks, found;
    if (failed(tint(&full, inks.data())))
        return std::nullopt;
    for (float& ink : inks) // There is no more than the full ink.
        ink = std::clamp(ink, 0.0F, 1.0F);
    // With a full ink of 0.8, step 51 is a tint of 0.2 and should give 0.16. A result of 0.165 is
    // within the tolerance of about 0.0059, and 0.17 is not. Step 0 demands that no tint gives
    // practically no ink. Step 255 is left out because it was sampled above.
    for (int step = 0; step < 255; ++step) {
        const float share = static_cast<float>(step) / 255;
        if (failed(tint(&share, found.data())))
            return std::nullopt;
        // The comparison is negated so that a NaN from the transform counts as a mismatch.
        for (size_t i = 0; i < inks.size(); ++i)
            if (!(std::fabs(found[i] - share * inks[i]) <= tolerance))
                return std::nullopt;
    }
    return inks;
}

// The description is read from the items of the procedure without running it. Anything that
// departs from the expected form gives no colour at all, not a partial one.
std::optional<xlat_hifi_colour> read_hifi(rip_context* ctx, ps_value tint) {
    const ps_value described = numbered_entry(tint, 1);
    if (numbered_entry(tint, 0) != ps_name_intern(ctx, "HIFI") || !ps_is_array(described))
        return std::nullopt;
    constexpr uint32_t inks_begin = 4;
    // What can't be turned into a name becomes an empty string, which the last line of the
    // function rejects if it was to be the colour's name.
    const auto text = [ctx](ps_value value) {
        const ps_value name = ps_to_name(ctx, value);
        return std::string(name.is_name() ? ps_name_chars(ctx, name) : std::string_view());
    };
    const std::span<const ps_value> items(*described.as<ps_array>());
    xlat_hifi_colour colour;
    // Four process values and the name are the least there can be. The check also keeps the count
    // in the subspan below from wrapping around.
    if (items.size() <= inks_begin)
        return std::nullopt;
    for (size_t i = 0; i < inks_begin; ++i)
        if (!ps_get_unit_float(items[i], &colour.equivalent[i]))
            return std::nullopt;
    // The last item is the name and not an ink: of eight items, the three at indices 4 to 6 are
    // read here.
    for (const ps_value ink : items.subspan(inks_begin, items.size() - inks_begin - 1)) {
        float value = 0;
        if (!ps_is_array(ink) || !ps_get_unit_float(numbered_entry(ink, 1), &value))
            return std::nullopt;
        colour.inks.emplace_back(text(numbered_entry(ink, 0)), value);
    }
    colour.name = text(items.back());
    return colour.name.empty() ? std::nullopt : std::optional(std::move(colour));
}

// ----- duotones

// The caller's reference, or an error. It takes references of its own to the items.
ps_value array_of(rip_context* ctx, const std::vector<ps_value>& items, uint32_t attributes = 0) {
    ps_array* array = ps_array_new(ctx, items.size(), ctx->vm_mode);
    if (!array)
        return rip_status::VMerror;
    std::ranges::transform(items, array->items, [](ps_value item) { return ps_ref(item); });
    array->attributes |= attributes;
    return array;
}

// The operator comes straight from systemdict, so a procedure built with it does not depend on
// what the job has defined under the same name.
ps_value system_operator(rip_context* ctx, std::string_view name) {
    return font_entry(ctx->systemdict, ps_name_intern(ctx, name));
}

// A duotone's transform finds a boolean beneath the tints, and may leave it there. The result is borrowed, or an error;
// it is the same procedure when the question is asked again after sampling.
ps_value duotone_tint(xlat_job& job, ps_value given, int32_t inputs, int32_t outputs) {
    // This is the index of `given` in the list below, and has to change if items are added or
    // removed before it.
    constexpr size_t place_of_given = 5;
    ps_holder& kept = job.spaces.duotone_tint;
    // Only the last wrapper is kept. A transform that is asked for alternately with another gets a
    // new wrapper each time. An error that was kept is not an array, so the next call tries again.
    if (ps_is_array(kept) && kept.get().as<ps_array>()->items[place_of_given] == given)
        return kept;
    const auto op = [&job](std::string_view name) { return system_operator(job.ctx, name); };
    const auto n = [](int32_t value) { return ps_value::of_int(value); };
    // With two inputs, `4 2 roll` turns `a b mark false` into `mark false a b`, and `given` then
    // sees the boolean under its tints. With four outputs and the boolean still there,
    // `counttomark 1 add` gives 6, and `6 4 roll` lifts the outputs out beneath the mark. If the
    // boolean was consumed the count is 5 and the result is the same, since cleartomark removes
    // whatever remains.
    kept = {job.ctx, array_of(job.ctx,
                              {op("mark"), ps_false, n(inputs + 2), n(2), op("roll"), given, op("exec"),
                               op("counttomark"), n(1), op("add"), n(outputs), op("roll"), op("cleartomark")},
                              attr_exec | attr_procedure)};
    return kept;
}

// The colour that the inks make travels along in components named None, which are all that the tint transform keeps.
rip_status capture_duotone_inks(xlat_job& job, const ps_array& inks, ps_value shown_space, space_ptr& result) {
    rip_context* ctx = job.ctx;
    const int32_t count = static_cast<int32_t>(inks.length),
                  kept = cspace_classify(ctx, shown_space) & int{cspace_ncomps};
    std::vector<ps_value> names(inks.begin(), inks.end());
    names.insert(names.end(), static_cast<size_t>(kept), "None"_n);
    // With two inks and an RGB colour the operands are `i j r g b`. Then `5 -2 roll` makes them `r
    // g b i j`, and two pops leave `r g b` for the shown space.
    std::vector<ps_value> steps{ps_value::of_int(count + kept), ps_value::of_int(-count), system_operator(ctx, "roll")};
    steps.insert(steps.end(), inks.length, system_operator(ctx, "pop"));
    const ps_holder colorants(ctx, array_of(ctx, names)), tint(ctx, array_of(ctx, steps, attr_exec | attr_procedure));
    if (colorants.get().is_error() || tint.get().is_error())
        return rip_status::VMerror;
    const ps_holder space(ctx, array_of(ctx, {"DeviceN"_n, colorants.get(), shown_space, tint.get()}));
    return space.get().is_error() ? rip_status::VMerror : capture_space(job, space.get(), result);
}

// ----- the job's arrays

// The space that the page gives device colours, or ps_no_value. It counts where it can be written as it is.
ps_value space_for_device_colours(const xlat_job& job, uint32_t code) {
    const page_params* page = job.ctx->gs->page_device;
    // The code is compared before it serves as an index. The options asked for here are those
    // under which is_written accepts a CIE-based space of any number of components.
    const bool counts = page && code <= cspace_cmyk && page->default_codes[code] & cspace_cie &&
                        job.options.level == 3 && job.options.cie && !job.options.separations;
    return counts ? page->default_spaces[code] : ps_no_value;
}

// Captures the base or alternate space of another.
rip_status capture_underlying(xlat_job& job, ps_value given, space_ptr& result) {
    const int code = cspace_classify(job.ctx, given);
    // The space is replaced only if its code is that of a device space. An error code skips this,
    // and the capture at the end then reports it.
    if (const ps_value cie = code > 0 ? space_for_device_colours(job, static_cast<uint32_t>(code)) : ps_no_value;
        cie != ps_no_value)
        if (const rip_status status = capture_space(job, cie, result); !failed(status))
            return status;
    return capture_space(job, given, result);
}

// Reads a Separation or DeviceN space. The alternate space comes before the tint transform because
// its number of components is the number of outputs to sample.
rip_status read_named(xlat_job& job, xlat_space& space) {
    // A Separation has a single name here, which is treated as a list of one. The span then points
    // at this variable.
    const ps_value names = space.item(1);
    for (const ps_value name :
         ps_is_array(names) ? std::span<const ps_value>(*names.as<ps_array>()) : std::span(&names, 1))
        space.colorants.emplace_back(ps_is_string(name) ? name.as<ps_string>()->text() : ps_name_chars(job.ctx, name));
    // Colours travel in arrays of xlat_most_components values, so more colorants would not fit.
    // The lower bound matters too: is_named() tells these spaces from others by their colorants.
    if (space.colorants.empty() || space.colorants.size() > xlat_most_components)
        return rip_status::limitcheck;
    space.family = ps_is_array(names) ? xlat_family::devicen : xlat_family::separation;
    // The ranges also determine components(), which the duotone's procedure needs below.
    space.ranges.assign(space.colorants.size(), {0, 1});

    RETURN_UNLESS_OK(capture_underlying(job, space.item(2), space.base));
    const auto outputs = static_cast<int32_t>(space.base->components());
    space.is_duotone = ps_is_array(names) && duotone_has_inks(job.ctx, names);
    const ps_value tint = space.is_duotone
                              ? duotone_tint(job, space.item(3), static_cast<int32_t>(space.components()), outputs)
                              : space.item(3);
    if (tint.is_error())
        return tint.status();
    // The function leaves here if the samples aren't available yet. The space has not been entered
    // in `recent` then, so the next attempt reads it from the start.
    RETURN_UNLESS_OK(job.spaces.procedures.find(job.ctx, {tint, space.ranges, outputs}, space.tint));
    if (space.family == xlat_family::separation)
        space.hifi = read_hifi(job.ctx, space.item(3));
    // Spots are defined while their dictionary is the current one, where these names would hide what is called there.
    const bool hides_procedure =
        space.is_separation("end") || space.is_separation("fcc") || space.is_separation("findcmykcustomcolor");
    // Comparing addresses is enough, as there is one DeviceCMYK record. If the page put a
    // CIE-based space in its place, the outputs are no inks and can't be tested this way.
    if (space.family == xlat_family::separation && space.base.get() == &xlat_device_space(4) && !hides_procedure)
        space.linear_inks = linear_inks_of(*space.tint);
    return rip_status::ok;
}

// Expands the whole table into floats in the base's own ranges, so that a conversion needs no more
// than a copy.
rip_status read_indexed(xlat_job& job, xlat_space& space) {
    const std::optional<duotone> tones = duotone_of(job.ctx, *space.array.get().as<ps_array>());
    // A duotone gets a DeviceN base that has its inks followed by the components of the colour
    // shown. Its table then has that many bytes for each entry.
    RETURN_UNLESS_OK(tones ? capture_duotone_inks(job, *space.item(1).as<ps_array>()->items[1].as<ps_array>(),
                                                  tones->shown_space, space.base)
                           : capture_underlying(job, space.item(1), space.base));
    const auto last = static_cast<int32_t>(space.item(2).integer());
    const size_t n = space.base->components();
    space.family = xlat_family::indexed;
    space.ranges = {{0, static_cast<float>(last)}};
    // The index runs from 0 to `last` inclusive: with a `last` of 255 and three components there
    // are 768 values. They start as zero, and stay so where a string is too short.
    space.lookup.resize((static_cast<size_t>(last) + 1) * n);

    const ps_value table = space.item(3);
    if (ps_is_string(table)) {
        // In documents the bytes span the base's ranges, in programs the range from 0 to 1.
        const bool spans_ranges = job.ctx->gs->state_flags & state_document_content;
        const std::string_view bytes = tones ? std::string_view(tones->table) : table.as<ps_string>()->text();
        for (size_t i = 0; i < std::min<size_t>(space.lookup.size(), bytes.size()); ++i) {
            // For a component that ranges from -128 to 127, byte 128 becomes 0 in a document. In a
            // program it becomes 128/255, about 0.5.
            const float_range range = spans_ranges ? space.base->ranges[i % n] : float_range{0, 1};
            space.lookup[i] = std::lerp(range.lo, range.hi, static_cast<float>(static_cast<uint8_t>(bytes[i])) / 255);
        }
        return rip_status::ok;
    }
    // The table is a procedure. It is asked for `last + 1` samples, and each whole index is then
    // evaluated once, after which the function is no longer needed.
    std::shared_ptr<const function> colour_of;
    RETURN_UNLESS_OK(
        job.spaces.procedures.find(job.ctx, {table, space.ranges, static_cast<int32_t>(n), last + 1}, colour_of));
    for (int32_t entry = 0; entry <= last; ++entry) {
        const auto index = static_cast<float>(entry);
        RETURN_IF_FAILED((*colour_of)(&index, &space.lookup[static_cast<size_t>(entry) * n]));
    }
    return rip_status::ok;
}

rip_status read_cie(xlat_job& job, xlat_space& space) {
    std::shared_ptr<const cie_space_data> data;
    RETURN_UNLESS_OK(cie_prepare_space(job.ctx, space.array.get(), space.code, data));
    space.family = xlat_family::cie;
    // Only the ranges are kept from the prepared data. A conversion prepares its own converter
    // later, from the array and the code.
    space.ranges.assign(data->first().range.begin(), data->first().range.begin() + (space.code & int{cspace_ncomps}));
    return rip_status::ok;
}

// Finds a space among the recent ones or reads it. Spaces beneath it pass through here too and are
// kept on their own, so a repeated attempt can find those that were already complete.
rip_status capture_space(xlat_job& job, ps_value given, space_ptr& result) {
    constexpr size_t most_recent = 64;
    auto& recent = job.spaces.recent;
    if (const auto known = recent.find(given.bits); known != recent.end()) {
        result = known->second;
        return rip_status::ok;
    }
    const int code = cspace_classify(job.ctx, given);
    // Callers have to replace a pattern by the space beneath it first.
    if (code < 0 || code & int{cspace_pattern})
        return rip_status::typecheck;
    if (code <= int{cspace_cmyk}) {
        result = device_space(static_cast<size_t>(code));
        return rip_status::ok;
    }

    auto space = std::make_shared<xlat_space>();
    space->array = ps_share(job.ctx, given);
    space->code = code;
    if (code & int{cspace_indexed}) {
        RETURN_UNLESS_OK(read_indexed(job, *space));
    } else {
        RETURN_UNLESS_OK(code & int{cspace_separation | cspace_devicen} ? read_named(job, *space)
                                                                        : read_cie(job, *space));
    }
    // Clearing everything is harmless to spaces in use, because their users and the spaces above
    // them hold shared pointers.
    if (recent.size() >= most_recent)
        recent.clear();
    // A space is entered only when it has been read completely; the early returns above keep
    // unfinished ones out.
    result = recent[given.bits] = std::move(space);
    return rip_status::ok;
}

// Returns null when the pattern has no colour beneath it.
ps_value beneath_pattern(ps_value space) {
    const bool has_base = ps_is_array(space) && space.as<ps_array>()->length > 1;
    return has_base ? space.as<ps_array>()->items[1] : ps_null;
}

// A program may have changed the array since it was last set.
bool is_stale(const xlat_job& job, ps_value space) {
    const auto known = job.spaces.recent.find(space.bits);
    return known != job.spaces.recent.end() && known->second->family != xlat_family::cie &&
           !(job.ctx->gs->state_flags & state_document_content);
}

// Returns null when the output can't have it.
space_ptr space_of_profile(xlat_job& job, int32_t number, size_t components) {
    // Numbers start at 1, so the caller must have checked that this one is in range.
    xlat_profile& profile = job.spaces.profiles[static_cast<size_t>(number - 1)];
    // An unset program means that no conversion was tried yet, and an empty one that the output
    // can't have the profile. The work is thus done once for each profile.
    if (!profile.program) {
        profile.program = cms_postscript_space(profile.bytes, components);
        // The search also finds /CIEBasedDEFG, which starts with the same characters.
        if (job.options.level < 3 && profile.program->find("/CIEBasedDEF") != std::string::npos)
            profile.program->clear();
        // The device space supplies unit ranges for the right number of components. The array
        // stays null, which is how these spaces differ from the job's CIE-based ones.
        auto space = std::make_shared<xlat_space>(xlat_device_space(components));
        space->family = xlat_family::cie;
        space->profile = number;
        profile.space = std::move(space);
    }
    return !profile.program->empty() && profile.space->components() == components ? profile.space : nullptr;
}

// A default space of the page counts as well, because capture_underlying may already have put it
// where the job had a device space. A profile's space has no array and does not match.
bool stands_for_device_colours(const xlat_job& job, const xlat_space& space) {
    const page_params* page = job.ctx->gs->page_device;
    return space.family == xlat_family::device ||
           (space.array && page && std::ranges::count(page->default_spaces, space.array.get()) > 0);
}

// A PDF's ICC-based space comes as its alternate one, and the colour names the profile.
space_ptr with_profile(xlat_job& job, const space_ptr& space, int32_t number) {
    if (stands_for_device_colours(job, *space)) {
        const space_ptr described = space_of_profile(job, number, space->components());
        return described ? described : space;
    }
    // Without a base there is nothing to replace. Linear inks are amounts of device CMYK, so a
    // space that has them keeps its alternate space.
    if (!space->base || space->linear_inks)
        return space;
    if (space->over_profile.first != number) {
        // The call goes down to the bottom of the chain, and each level above is copied only if
        // its base has changed. For an Indexed space over a Separation over DeviceRGB, both are
        // copied, and the originals remain valid for colours without the profile.
        const space_ptr base = with_profile(job, space->base, number);
        if (base == space->base)
            return space;
        auto copy = std::make_shared<xlat_space>(*space);
        copy->base = base;
        // The resource that came with the copy describes the space over its old base, so it must
        // be made anew.
        copy->resource = nullptr;
        copy->over_profile = {};
        space->over_profile = {number, std::move(copy)};
    }
    return space->over_profile.second;
}

// Tells whether colours can stay in this space. A device space always can, which is what ends the
// descent in xlat_conversion.
bool is_written(const xlat_job& job, const xlat_space& space, std::span<const xlat_plate* const> plates) {
    const xlat_options& options = job.options;
    const auto is_transformed = [&job](const std::string& name) { return job.spaces.transformed_spots.contains(name); };
    const auto has_plate = [plates](const std::string& name) {
        return name == "None" || std::ranges::find(plates, name, &xlat_plate::name) != plates.end();
    };
    if (space.family == xlat_family::device || space.is_separation("All") || space.is_separation("None"))
        return true;
    if (std::ranges::any_of(space.colorants, is_transformed))
        return false;
    // An Indexed space has no colorants of its own and fails this test, as does a CIE-based one,
    // so separations get the colours beneath them.
    if (options.separations)
        return space.is_named() && std::ranges::all_of(space.colorants, has_plate);
    if (space.family == xlat_family::cie)
        return options.cie && (options.level == 3 || space.components() < 4);
    // Indexed spaces end here with false, since their one component has no name. Below level 2 a
    // named colour needs inks that can be written without its space: linear ones or a
    // high-fidelity description.
    if (space.components() == 1)
        return space.is_named() && (options.level >= 2 || space.linear_inks || space.hifi);
    // A tint transform with more inputs can't be held in a table.
    constexpr size_t most_sampled = 12;
    return options.devicen && space.components() <= most_sampled;
}

} // namespace

// The count may be 0 to 4 and is used as an index unchecked. The records live as long as the
// program, so pointers to them need no owner, and equal addresses mean equal device spaces.
const xlat_space& xlat_device_space(size_t components) {
    static const std::array<xlat_space, 5> spaces = [] {
        std::array<xlat_space, 5> all;
        for (size_t n = 0; n < all.size(); ++n)
            all[n].ranges.assign(n, {0, 1});
        return all;
    }();
    return spaces[components];
}

rip_status xlat_prepare_space(xlat_job& job, ps_value space) {
    // The tint belongs to the space that was current before, so setting any space drops it, even
    // one that needs no preparation.
    job.spaces.hifi_tint.reset();
    if (const int code = cspace_classify(job.ctx, space); code >= 0 && code & int{cspace_pattern})
        space = beneath_pattern(space);
    // Device spaces given by name have no procedures to sample, and neither does a pattern without
    // a space beneath it.
    if (!ps_is_array(space))
        return rip_status::ok;
    // This must precede the capture, which would otherwise find the old record under the same
    // address.
    if (is_stale(job, space))
        job.spaces.recent.erase(space.bits);
    // The capture may run after this function has returned, when the job could be gone. It
    // therefore holds the job weakly, and does nothing successfully if there is none.
    const auto capture = [alive = job.weak_from_this(), space] {
        const std::shared_ptr<xlat_job> owner = alive.lock();
        space_ptr captured;
        if (!owner)
            return rip_status::ok;
        RETURN_UNLESS_OK(capture_space(*owner, space, captured));
        // The colour rendering dictionary may have procedures too.
        for (const xlat_space* step = captured.get(); step; step = step->base.get())
            if (step->family == xlat_family::cie && step != captured.get())
                return cie_converter().prepare(owner->ctx, step->array.get(), step->code);
        return rip_status::ok;
    };
    return dist_prepare(job.ctx, space, job.spaces.procedures.afresh(capture));
}

rip_status xlat_described_space(xlat_job& job, ps_value description, std::shared_ptr<const xlat_space>& space) {
    return dist_without_waiting(job.ctx, capture_space(job, description, space));
}

rip_status xlat_space_of(xlat_job& job, const colour_record& colour, std::shared_ptr<const xlat_space>& space) {
    // Without the pattern bit, this is the code of the space beneath the pattern, or 0 if there is
    // none.
    const uint32_t code = colour.flags & cspace_code & ~uint32_t{cspace_pattern};
    const bool has_profile =
        job.options.icc && colour.icc_index >= 1 && colour.icc_index <= std::ssize(job.spaces.profiles);
    if (code > cspace_cmyk) {
        const ps_value given = colour.is_pattern() ? beneath_pattern(colour.space) : colour.space;
        RETURN_IF_FAILED(dist_without_waiting(job.ctx, capture_space(job, given, space)));
        if (has_profile)
            space = with_profile(job, space, colour.icc_index);
        return rip_status::ok;
    }
    if (has_profile && code != 0) {
        space = with_profile(job, device_space(code), colour.icc_index);
        return rip_status::ok;
    }
    // An index of -1 is the only one that lets the page's default spaces take the place of device
    // colours.
    const ps_value cie = colour.icc_index == -1 ? space_for_device_colours(job, code) : ps_no_value;
    // If the default space can't be had without waiting, the colour is still usable as a device
    // colour.
    if (cie == ps_no_value || failed(dist_without_waiting(job.ctx, capture_space(job, cie, space))))
        space = device_space(code);
    // The caller gets the empty device space along with this error, so `space` is not left unset.
    return code == 0 ? rip_status::typecheck : rip_status::ok;
}

int32_t xlat_register_profile(xlat_job& job, std::string_view bytes) {
    xlat_text text;
    const auto next = static_cast<int32_t>(job.spaces.profiles.size()) + 1;
    // Equal bytes give the same digest and so the same number. The new number is the size of the
    // list after the push below, which keeps profile n at index n - 1.
    const auto [entry, is_new] = job.spaces.profile_numbers.try_emplace(xlat_digest_of(text << bytes), next);
    if (is_new)
        job.spaces.profiles.push_back({std::string(bytes)});
    return entry->second;
}

// ----- conversions

rip_status xlat_conversion::prepare(xlat_job& job, const xlat_space& given, std::span<const xlat_plate* const> plates) {
    // Both are plain pointers, so the space given must outlive the conversion.
    from = to = &given;
    return descend(job, plates);
}

// The space reached so far must have a base. No plates are passed, so for separations the descent
// also leaves behind alternates whose colorants have plates.
rip_status xlat_conversion::go_beyond_colorants(xlat_job& job) {
    to = to->base.get();
    return descend(job, {});
}

rip_status xlat_conversion::descend(xlat_job& job, std::span<const xlat_plate* const> plates) {
    while (!is_written(job, *to, plates)) {
        if (to->base) {
            to = to->base.get();
            continue;
        }
        // What has no base and can't be written is CIE-based. The converter leads to a device
        // space that is not in the chain of bases, and passes_cie records that the chain was left.
        RETURN_IF_FAILED(dist_without_waiting(job.ctx, cie.prepare(job.ctx, to->array.get(), to->code)));
        to = &xlat_device_space(static_cast<size_t>(cie.components));
        passes_cie = true;
    }
    return rip_status::ok;
}

// Repeats the descent for one colour. The loop stops at `to`, or at the end of the chain if the
// last step was the CIE conversion, whose result is already in `to`.
void xlat_conversion::operator()(xlat_components& values) const {
    for (const xlat_space* space = from; space && space != to; space = space->base.get()) {
        // Each step reads from this copy, because it writes its result over the values.
        const xlat_components given = values;
        if (space->family == xlat_family::indexed) {
            const size_t n = space->base->components();
            // With a highest index of 3, a value of 7.2 gives entry 3, and 1.5 is rounded to 2.
            // With four components, entry 3 begins at offset 12 of the table.
            const auto entry = static_cast<size_t>(std::lround(std::clamp(given[0], 0.0F, space->ranges[0].hi)));
            std::copy_n(&space->lookup[entry * n], n, values.begin());
        } else if (space->family == xlat_family::cie) {
            cie(given.data(), values.data());
        } else if (failed((*space->tint)(given.data(), values.data()))) {
            values.fill(0);
        }
    }
    for (size_t i = 0; i < to->components(); ++i)
        values[i] = std::lerp(to->ranges[i].lo, to->ranges[i].hi, to->ranges[i].share_of(values[i]));
}

// Any size other than 1 or 4 is read as RGB. For 0.2, 0.5, 0.4 the lightest value is 0.5, which
// gives cyan 0.3, magenta 0, yellow 0.1 and black 0.5.
xlat_inks xlat_inks_of_device_colour(std::span<const float> values) {
    if (values.size() == 1)
        return {0, 0, 0, 1 - values[0]};
    if (values.size() == 4)
        return {values[0], values[1], values[2], values[3]};
    const float lightest = std::max({values[0], values[1], values[2]});
    return {lightest - values[0], lightest - values[1], lightest - values[2], 1 - lightest};
}

xlat_inks xlat_inks_that_look_like(std::span<const float> values) {
    xlat_inks inks = xlat_inks_of_device_colour(values);
    const float light = 1 - inks[xlat_black];
    // For 0.2, 0.5, 0.4 black leaves half the light, so cyan 0.3 becomes 0.6 and yellow 0.1
    // becomes 0.2; (1 - 0.6) * 0.5 is the red of 0.2 again. Pure black leaves no light to divide
    // by, and its other inks are zero already. Gray and CMYK values remain as they are.
    for (size_t i = 0; i < xlat_black && values.size() == 3 && light > 0; ++i)
        inks[i] /= light;
    return inks;
}

} // namespace rip
