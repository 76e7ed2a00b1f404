/*
 * Turns the colour spaces of a job into shared dist_space records and gives the values that name
 * them in the PDF file. When the job sets a space, dist_cspace_prepare digests it, builds a record
 * if none has that digest, and remembers the record under the address of the array, so that
 * dist_cspace_capture finds it for a mark without digesting again. Indexed spaces take another way
 * and are found by base and table. Records live in the space_store of the state; page_profiles
 * keeps the ICC profiles of pages, which must be registered before a colour can refer to them by
 * number. A space's PDF objects are written when dist_cspace_value is first asked for it.
 */
#include "rip/distiller/colour/spaces.h"

#include "rip/colour/cie.h"
#include "rip/colour/ciespace.h"
#include "rip/colour/colour.h"
#include "rip/distiller/colour/icc.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/device/content.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/digest.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <map>

namespace rip {
namespace {

// A highest index below this, thus 0 to 255, can be written as a PDF Indexed space. With a higher
// one the table stays in the record and serves to convert colours.
constexpr int64_t most_palette_entries = 256;

// Callers pass 1, 3 or 4. There is no check: 2 would come out as DeviceCMYK too.
const char* device_space_name(size_t components) {
    if (components == 1)
        return "DeviceGray";
    return components == 3 ? "DeviceRGB" : "DeviceCMYK";
}

// Pointers to records are kept in the maps, in `base` and by callers. They stay valid because a
// deque doesn't move its elements when one is added at the end, and no code here removes one.
class space_store {
public:
    explicit space_store(dist_state& state) : ctx(state.ctx) {
        // The number of components is the index, so devices[3] has three ranges from 0 to 1. The
        // entries 0 and 2 stand for no device space.
        for (size_t n = 0; n < devices.size(); ++n)
            devices[n].source = devices[n].target = std::vector<float_range>(n, {0, 1});
    }

    // Goes by the address of the array and not by its content, which makes it cheap. It gives null
    // for a space that is only a name, and for an array that hasn't been remembered.
    const dist_space* find_array(ps_value array) const {
        const auto found = ps_is_array(array) ? by_array.find(array.as<ps_array>()) : by_array.end();
        return found == by_array.end() ? nullptr : found->second.record;
    }
    void remember(ps_value array, const dist_space* record) {
        if (!ps_is_array(array))
            return;
        // If a sweep leaves 20 arrays, the next one waits until there are 48. The threshold grows
        // with the map, so that sweeping stays cheap per insertion even when a job keeps many
        // arrays.
        if (by_array.size() >= next_sweep)
            sweep();
        // An array that is set again may mean something else by now, so the new record takes the
        // place of the old one.
        by_array.insert_or_assign(array.as<ps_array>(), known_array{ps_share(ctx, array), record});
    }

    std::array<dist_space, 5> devices;                                       // by their components
    // Where no profile is found, the entry points to the plain device space, so the search isn't
    // repeated.
    std::map<std::pair<size_t, std::u16string>, const dist_space*> profiled; // by components and description
    // Three kinds of digest serve as keys here: that of key_of, that of a written Indexed space
    // (base value and table bytes), and that of an Indexed space which isn't written (address of
    // the base and components).
    std::map<dist_digest, const dist_space*> by_content;
    std::deque<dist_space> records;

private:
    // Forgets the arrays that the job no longer has.
    void sweep() {
        // The holder in the entry counts as one reference. If it is the only one left, the job
        // can't set this array again.
        std::erase_if(by_array, [](const auto& entry) { return entry.first->refs == 1; });
        next_sweep = 2 * by_array.size() + 8;
    }

    rip_context* ctx;
    // What each array meant when it was last set. Marks need not digest it, and after a `grestore` its procedures might
    // give other results. The arrays are held, so that no other one can come to lie at their address.
    struct known_array {
        ps_holder held;
        const dist_space* record;
    };
    std::map<ps_array*, known_array> by_array;
    size_t next_sweep = 8;
};

// The array's text doesn't tell all: its procedures may use names, and its functions may read files. So some of their
// results count too.
rip_status add_behaviour(dist_state& state, ps_value space, md5_ctx& md5) {
    const int code = cspace_classify(state.ctx, space);
    // Indexed spaces need no samples, since capture_indexed reads their whole table anyway.
    if (code < 0 || code & (cspace_indexed | cspace_pattern) || !ps_is_array(space))
        return rip_status::ok;
    std::shared_ptr<const function> tint;
    std::shared_ptr<const cie_space_data> cie;
    if (code & (cspace_separation | cspace_devicen)) {
        RETURN_UNLESS_OK(dist_tint_transform(state, *space.as<ps_array>(), tint));
    } else if (code & cspace_cie) {
        RETURN_UNLESS_OK(cie_prepare_space(state.ctx, space, code, cie));
    }
    // The components fall off as 1, 1/2, 1/3 and so on: for 0.3 they are 0.3, 0.15, 0.1. As they
    // differ from each other, a function that uses its inputs in another order gives another
    // digest.
    for (const float value : {0.3F, 1.0F}) {
        // The output starts as zeros for each sample, so that places which the function doesn't
        // fill are digested alike each time.
        dist_components in, out{};
        for (size_t i = 0; i < in.size(); ++i)
            in[i] = value / static_cast<float>(i + 1);
        if (tint)
            static_cast<void>((*tint)(in.data(), out.data()));
        else if (cie)
            std::ranges::copy(cie->to_xyz(in.data()), out.begin());
        md5_update(&md5, out.data(), sizeof out);
    }
    return rip_status::ok;
}

// The space that device colours stand for on a page with UseCIEColor, or ps_no_value.
ps_value cie_space_of_page(const dist_state& state, size_t components) {
    const page_params* page = state.ctx->gs->page_device;
    // The default must be CIE-based to count. In all other cases, a missing page device included,
    // device colours keep their own meaning.
    return page && page->default_codes[components] & cspace_cie ? page->default_spaces[components] : ps_no_value;
}

// The space itself, or what the page has for the device space that it is.
ps_value meant_by(const dist_state& state, ps_value space) {
    const int code = cspace_classify(state.ctx, space);
    // The code of a device space is its number of components, so it can serve as the index below.
    // Negative codes, which report a failure, are kept out by the first comparison.
    const bool is_device = code > 0 && code <= int{cspace_cmyk};
    const ps_value cie = is_device ? cie_space_of_page(state, static_cast<size_t>(code)) : ps_no_value;
    return cie == ps_no_value ? space : cie;
}

// Digests all that decides how a space is written: its text, the meaning of its alternate on this
// page, the colour strategy and some results of its functions. Two arrays with equal keys share
// one record.
rip_status key_of(dist_state& state, ps_value space, dist_digest& key) {
    md5_ctx md5;
    md5_init(&md5);
    md5_update_object(state.ctx, &md5, space);
    // The array may name DeviceCMYK as its alternate while the page puts a CIE-based space in its
    // place. The text is the same with and without that default, so the space that is meant has to
    // be digested as well.
    if (cspace_classify(state.ctx, space) & (cspace_separation | cspace_devicen))
        md5_update_object(state.ctx, &md5, meant_by(state, space.as<ps_array>()->items[2]));
    md5_update(&md5, &state.params.colour_conversion_strategy, sizeof(dist_colour_strategy));
    const rip_status status = add_behaviour(state, space, md5);
    // The digest is finished even if add_behaviour failed. The key then lacks the samples, so
    // callers must look at the status before they use it.
    key = dist_digest_end(md5);
    return status;
}

// ----- Indexed spaces

rip_status read_lookup(dist_state& state, const ps_array& array, dist_space& space) {
    // Fills the lookup with the base's components, entry after entry. `base` and `source` must
    // have been set, and the highest index checked: 3 over a base of three components makes 4
    // entries and 12 numbers.
    const size_t n = space.base->components();
    const auto entries = static_cast<size_t>(array.items[2].integer()) + 1;
    // The work is charged before the memory is taken, so a job without budget stops here.
    RETURN_IF_FAILED(rip_spend(state.ctx, entries * n * platform::work_budget::per_byte));
    space.lookup.resize(entries * n);
    if (const ps_value table = array.items[3]; ps_is_string(table)) {
        // A longer string is accepted, and its surplus bytes are ignored.
        if (table.as<ps_string>()->length < space.lookup.size())
            return rip_status::rangecheck;
        // A document's table spans the ranges of the base, that of a PostScript program gives 0 to 1.
        const bool spans_ranges = state.ctx->dom || state.ctx->gs->state_flags & state_document_content;
        for (size_t i = 0; i < space.lookup.size(); ++i) {
            const float_range range = spans_ranges ? space.base->source[i % n] : float_range{0, 1};
            // A byte of 51 is a fifth of the way. In a range from -100 to 100 it gives -60, and in
            // one from 0 to 1 it gives 0.2.
            space.lookup[i] = std::lerp(range.lo, range.hi, static_cast<float>(table.as<ps_string>()->bytes[i]) / 255);
        }
        return rip_status::ok;
    }
    std::shared_ptr<const function> procedure;
    // The table may also be a procedure that takes an index and leaves n components. It is made
    // into a function over the index range first, which may return `again`.
    const colour_procedure wanted{array.items[3], space.source, static_cast<int32_t>(n), static_cast<int32_t>(entries)};
    RETURN_UNLESS_OK(dist_procedure_function(state, wanted, procedure));
    RETURN_IF_FAILED(rip_spend(state.ctx, entries * procedure->work()));
    for (size_t i = 0; i < entries; ++i) {
        const auto index = static_cast<float>(i);
        RETURN_IF_FAILED((*procedure)(&index, &space.lookup[i * n]));
    }
    return rip_status::ok;
}

// Makes the bytes that the PDF needs. Each index goes the way of a colour: to the components of
// the base, then to those of the space in which the base is written, and at last to its place in
// their target range. A value at a fifth of its range becomes 51.
std::string table_of(const dist_space& indexed) {
    const std::vector<float_range>& ranges = indexed.base->written().target;
    std::string table;
    for (int32_t index = 0; index <= static_cast<int32_t>(indexed.source[0].hi); ++index) {
        dist_components values{static_cast<float>(index)};
        indexed.look_up(values);
        indexed.base->convert(values);
        for (size_t i = 0; i < ranges.size(); ++i)
            table += static_cast<char>(std::lround(ranges[i].share_of(values[i]) * 255));
    }
    return table;
}

// An Indexed space is its base and its table, so they are what it is found by.
rip_status capture_indexed(dist_state& state, const ps_array& array, const dist_space*& result) {
    space_store& store = state.part<space_store>();
    // read_lookup casts the highest index to an unsigned size and allocates by it, so negative and
    // excessive ones must be refused here.
    if (array.length != 4 || !array.items[2].is_int() || array.items[2].integer() < 0 ||
        array.items[2].integer() > 4095)
        return rip_status::typecheck;
    dist_space duotone;
    std::string table;
    bool is_duotone = false;
    RETURN_UNLESS_OK(dist_cs_duotone(state, array, duotone, table, is_duotone));
    if (is_duotone) {
        // The base moves into the store first, because the Indexed record will keep its address.
        result = &dist_indexed_space(state, store.records.emplace_back(std::move(duotone)), table);
        return rip_status::ok;
    }

    dist_space space;
    space.kind = dist_space_kind::indexed;
    space.source = space.target = {{0, static_cast<float>(array.items[2].integer())}};
    RETURN_UNLESS_OK(dist_cspace_underlying(state, array.items[1], space.base));
    RETURN_UNLESS_OK(read_lookup(state, array, space));
    // The base may itself not be writable. The written space therefore lies over base->written(),
    // and table_of has converted the entries to match.
    if (array.items[2].integer() < most_palette_entries) {
        result = &dist_indexed_space(state, space.base->written(), table_of(space));
        return rip_status::ok;
    }
    md5_ctx md5;
    md5_init(&md5);
    // The address is enough to tell the base, as equal spaces share one record that doesn't move.
    md5_update(&md5, &space.base, sizeof space.base);
    md5_update(&md5, space.lookup.data(), space.lookup.size() * sizeof(float));
    const dist_space*& known = store.by_content[dist_digest_end(md5)];
    if (!known) {
        dist_space& kept = store.records.emplace_back(std::move(space));
        // The closure must refer to the record in the store. It is set after the move, since
        // `space` ends with this function. `object` stays null, and written() leads to the base.
        kept.to_base = [&kept](dist_components& values) { kept.look_up(values); };
        known = &kept;
    }
    result = known;
    return rip_status::ok;
}

// An uncoloured pattern has its colour in the second element: [/Pattern /DeviceRGB] gives
// DeviceRGB. A Pattern space without a base comes back unchanged.
ps_value beneath_pattern(ps_value space) {
    const bool has_base = ps_is_array(space) && space.as<ps_array>()->length == 2 &&
                          space.as<ps_array>()->items[0].literal() == "Pattern"_n;
    return has_base ? space.as<ps_array>()->items[1] : space;
}

} // namespace

void dist_space::look_up(dist_components& values) const {
    // The range runs from 0 to the highest index, so the share times that index is the index
    // again: with 15 as the highest, 7 gives 7/15 and then 7. It is read before the components
    // overwrite values[0].
    const auto index = static_cast<size_t>(std::lround(source[0].share_of(values[0]) * source[0].hi));
    std::copy_n(&lookup[index * base->components()], base->components(), values.begin());
}

void dist_space::convert(dist_components& values) const {
    // The base may have a `to_base` of its own. The recursion follows the same chain as written(),
    // so the values end up in that space.
    if (to_base) {
        to_base(values);
        base->convert(values);
        return;
    }
    // Where the ranges agree, the value isn't touched and can't lose accuracy. From a source of 0
    // to 1 into a target of 0 to 100, 0.25 becomes 25.
    for (size_t i = 0; i < source.size(); ++i)
        if (source[i] != target[i])
            values[i] = std::lerp(target[i].lo, target[i].hi, source[i].share_of(values[i]));
}

const dist_space& dist_plain_device_space(dist_state& state, size_t components) {
    return state.part<space_store>().devices[components];
}

// The copy brings the ranges that dist_make_iccbased needs. If the original had a profile already,
// its stream and object are replaced in the copy only.
static const dist_space& add_profiled_space(dist_state& state, const dist_space& device, std::string_view profile) {
    dist_space& space = state.part<space_store>().records.emplace_back(device);
    space.kind = dist_space_kind::profiled_device;
    dist_make_iccbased(state, profile, space);
    return space;
}

const dist_space& dist_device_space(dist_state& state, size_t components) {
    space_store& store = state.part<space_store>();
    const dist_params& params = state.params;
    if (params.colour_conversion_strategy != dist_colour_strategy::device_independent)
        return store.devices[components];
    // The index is the number of components. The entries 0 and 2 are null, so only 1, 3 and 4 may
    // be asked for.
    const std::u16string* const descriptions[] = {nullptr, &params.cal_gray_profile, nullptr, &params.cal_rgb_profile,
                                                  &params.cal_cmyk_profile};
    const std::u16string& description = *descriptions[components];
    // This refers to the slot in the map and stays valid while others are added. Writing to it
    // below is what stores the result.
    const dist_space*& known = store.profiled[{components, description}];
    if (known)
        return *known;
    const std::string profile = description.empty() ? "" : dist_icc_find_profile(state.ctx, description, components);
    const dist_space& device = store.devices[components];
    known = profile.empty() ? &device : &add_profiled_space(state, device, profile);
    return *known;
}

const dist_space& dist_indexed_space(dist_state& state, const dist_space& base, std::string_view table) {
    space_store& store = state.part<space_store>();
    // This already writes the objects of the base, if it has any. The value is also part of the
    // key, so the same table over another base gives another space.
    const dist_value base_value = dist_cspace_value(state, base);
    md5_ctx md5;
    md5_init(&md5);
    dist_digest_add(md5, base_value);
    md5_update(&md5, table.data(), table.size());
    const dist_space*& known = store.by_content[dist_digest_end(md5)];
    if (known)
        return *known;

    dist_space& space = store.records.emplace_back();
    // Twelve bytes over three components are 4 entries, so the highest index is 3. The table must
    // hold at least one entry, or the subtraction would wrap around.
    const size_t n = base.components(), hival = table.size() / n - 1;
    space.kind = dist_space_kind::indexed;
    space.base = &base;
    space.source = space.target = {{0, static_cast<float>(hival)}};
    // The stream gets the bytes as they are, while the record keeps them as components in the
    // base's source ranges, which is what look_up has to return.
    for (size_t i = 0; i < table.size(); ++i)
        space.lookup.push_back(std::lerp(base.source[i % n].lo, base.source[i % n].hi,
                                         static_cast<float>(static_cast<uint8_t>(table[i])) / 255));
    dist_object& lookup = dist_obj_new_stream(state);
    lookup.stream->write(table);
    space.parts = {&lookup};
    space.object = &dist_obj_new(state, dist_array{dist_name{"Indexed"}, base_value, hival, lookup});
    known = &space;
    return space;
}

void dist_make_iccbased(dist_state& state, std::string_view profile, dist_space& space) {
    const size_t n = space.components();
    dist_object& stream = dist_obj_new_stream(state, {{"N", n}, {"Alternate", dist_name{device_space_name(n)}}});
    // PDF takes 0 to 1 for each component if there is no Range, so it is given only where it
    // differs.
    if (space.target != std::vector<float_range>(n, {0, 1}))
        stream.dict()["Range"] = dist_ranges_array(space.target);
    stream.always_compress = true;
    stream.stream->write(profile);
    space.parts = {&stream};
    space.object = &dist_obj_new(state, dist_array{dist_name{"ICCBased"}, stream});
}

// Device spaces need no digest, and Indexed ones are found by their content in capture_indexed.
// The others are looked up by key_of and built only if that finds nothing. `result` is meaningful
// only if the status is ok.
rip_status dist_cspace_resource(dist_state& state, ps_value value, const dist_space*& result) {
    const int code = cspace_classify(state.ctx, value);
    if (code < 0 || code & cspace_pattern)
        return rip_status::typecheck;
    if (code <= int{cspace_cmyk}) {
        result = &dist_device_space(state, static_cast<size_t>(code));
        return rip_status::ok;
    }
    if (!ps_is_array(value))
        return rip_status::typecheck;
    const ps_array& array = *value.as<ps_array>();
    // A program may make up new ones without end.
    constexpr uint64_t memory_per_space = 1'000;
    space_store& store = state.part<space_store>();
    if (code & cspace_indexed) {
        // A duotone can add two records and a known space none, so the count tells whether there
        // is new memory to charge for.
        const size_t known = store.records.size();
        RETURN_UNLESS_OK(capture_indexed(state, array, result));
        const bool fits = store.records.size() == known ||
                          mem_keep(state.ctx, memory_per_space + result->lookup.size() * sizeof(float));
        return fits ? rip_status::ok : rip_status::VMerror;
    }

    dist_digest key;
    RETURN_UNLESS_OK(key_of(state, value, key));
    if (const auto known = store.by_content.find(key); known != store.by_content.end()) {
        result = known->second;
        return rip_status::ok;
    }
    // The space is built in a local record. A builder that fails or returns `again` thus leaves
    // nothing half made in the store, and a later call starts afresh.
    dist_space space;
    rip_status status;
    if (code & cspace_devicen)
        status = dist_cs_devicen(state, array, space);
    else if (code & cspace_separation)
        status = dist_cs_separation(state, array, space);
    else
        status = dist_cs_cie(state, value, space);
    if (status == rip_status::ok && !mem_keep(state.ctx, memory_per_space))
        return rip_status::VMerror;
    if (status == rip_status::ok)
        result = store.by_content[key] = &store.records.emplace_back(std::move(space));
    return status;
}

rip_status dist_cspace_underlying(dist_state& state, ps_value space, const dist_space*& result) {
    return dist_cspace_resource(state, meant_by(state, space), result);
}

rip_status dist_cspace_prepare(dist_state& state, ps_value given) {
    const ps_value space = beneath_pattern(given);
    const int code = cspace_classify(state.ctx, space);
    // Device spaces need no building ahead. A negative code ends here with ok as well.
    if (code <= int{cspace_cmyk} || code & cspace_pattern)
        return rip_status::ok;
    // A page sets its spot colours thousands of times, and to digest the profile beneath them takes a millisecond. The
    // page model's spaces never change, unlike those of a job.
    if (state.ctx->dom && state.part<space_store>().find_array(space))
        return rip_status::ok;
    // For a job's own array this runs even if the array is remembered, because its content may
    // have changed since. Only a finished record is remembered; other statuses, `again` among
    // them, go back without one.
    return dist_prepare(state, space, [&state, space] {
        const dist_space* record = nullptr;
        const rip_status status = dist_cspace_resource(state, space, record);
        if (status == rip_status::ok)
            state.part<space_store>().remember(space, record);
        return status;
    });
}

rip_status dist_cspace_page_defaults(dist_state& state) {
    for (const size_t components : {1U, 3U, 4U}) {
        const ps_value space = cie_space_of_page(state, components);
        const dist_space* record = nullptr;
        if (space == ps_no_value)
            continue;
        RETURN_UNLESS_OK(dist_cspace_resource(state, space, record));
        // capture_without_profile gets the same arrays from cie_space_of_page, and will find their
        // records by address.
        state.part<space_store>().remember(space, record);
    }
    return rip_status::ok;
}

static rip_status capture_without_profile(dist_state& state, const colour_record& colour, const dist_space*& result) {
    // Without the pattern bit, the code is that of the space beneath.
    const uint32_t code = colour.flags & cspace_code & ~uint32_t{cspace_pattern};
    ps_value space = beneath_pattern(colour.space);
    if (code <= cspace_cmyk) {
        // A Pattern space without a base leaves the code 0, which counts as gray here.
        const size_t components = std::max(code, uint32_t{cspace_gray});
        // Only the index -1 lets the page's CIE-based default apply. With another one the colour
        // stays in its device space, to which dist_cspace_capture may add a profile.
        space = colour.icc_index != -1 ? ps_no_value : cie_space_of_page(state, components);
        if (space == ps_no_value) {
            result = &dist_device_space(state, components);
            return rip_status::ok;
        }
    }
    space_store& store = state.part<space_store>();
    result = store.find_array(space);
    if (result)
        return rip_status::ok;
    // A space that wasn't prepared is built now, and remembered for the marks that follow.
    RETURN_IF_FAILED(dist_without_waiting(state.ctx, dist_cspace_resource(state, space, result)));
    store.remember(space, result);
    return rip_status::ok;
}

void dist_see_colours(dist_content& content, const dist_space& space) {
    // The last base decides: Indexed over Separation over DeviceCMYK counts as CMYK. There only
    // the number of components matters, whatever the kind.
    const dist_space* shown = &space;
    while (shown->base)
        shown = shown->base;
    content.seen.rgb |= shown->components() == 3;
    content.seen.cmyk |= shown->components() == 4;
}

rip_status dist_cspace_capture(dist_state& state, const colour_record& colour, const dist_space*& result) {
    RETURN_IF_FAILED(capture_without_profile(state, colour, result));
    // Profile numbers start at 1, so 0 and -1 leave the space as it is.
    if (colour.icc_index > 0)
        result = &dist_space_with_profile(state, *result, colour.icc_index);
    return rip_status::ok;
}

namespace {

// The second map also keeps the pairs for which the space stayed as it was, so they aren't
// examined twice.
struct page_profiles {
    std::vector<std::string> all; // The first has the number 1.
    std::map<std::pair<const dist_space*, int32_t>, const dist_space*> spaces;
};

} // namespace

int32_t dist_profile_register(dist_state& state, std::string_view profile) {
    std::vector<std::string>& all = state.part<page_profiles>().all;
    const auto known = std::ranges::find(all, profile);
    // The number is taken before the profile is added, because that may invalidate the iterator.
    // With two profiles kept, a new one is found at the end and gets 3.
    const auto number = static_cast<int32_t>(known - all.begin()) + 1;
    if (known == all.end())
        all.emplace_back(profile);
    return number;
}

// An Indexed, Separation or DeviceN space shows its colours in its base, so that gets the profile.
static const dist_space& add_profile_to_base(dist_state& state, const dist_space& plain, int32_t number) {
    const dist_space& base = dist_space_with_profile(state, *plain.base, number);
    // Nothing beneath has changed, so the existing record and its object can go on being used.
    if (&base == plain.base)
        return plain;
    if (plain.kind == dist_space_kind::indexed) {
        std::string table;
        // The table is made anew from the components, taken as lying between 0 and 1, so that 0.2
        // gives 51.
        for (const float value : plain.lookup)
            table += static_cast<char>(std::lround(std::clamp(value, 0.0F, 1.0F) * 255));
        return dist_indexed_space(state, base, table);
    }
    dist_space& space = state.part<space_store>().records.emplace_back(plain);
    space.base = &base;
    if (space.object) {
        // The third element of the array is the alternate. A new object is needed, since the old
        // one still serves the plain space. A space that isn't written needs only the new base.
        space.elements[2] = dist_cspace_value(state, base);
        space.object = &dist_obj_new(state, space.elements);
    }
    return space;
}

const dist_space& dist_space_with_profile(dist_state& state, const dist_space& plain, int32_t number) {
    page_profiles& profiles = state.part<page_profiles>();
    if (number < 1 || number > std::ssize(profiles.all))
        return plain;
    const dist_space*& known = profiles.spaces[{&plain, number}];
    if (known)
        return *known;
    // This stands if the profile doesn't fit. The slot stays valid although the recursion through
    // the base adds others to the map.
    known = &plain;
    if (plain.base) {
        known = &add_profile_to_base(state, plain, number);
    } else if (plain.kind == dist_space_kind::device || plain.kind == dist_space_kind::profiled_device) {
        // The job's parameters may have given device colours another profile.
        constexpr size_t place_of_signature = 16;
        const std::string& profile = profiles.all[static_cast<size_t>(number) - 1];
        // An ICC header names its colour space in four characters at this place. A profile for RGB
        // thus leaves a CMYK space unchanged.
        if (profile.compare(place_of_signature, 4, dist_icc_space_signature(plain.components())) == 0)
            known = &add_profiled_space(state, plain, profile);
    }
    return *known;
}

// Builds nothing. The digest is made only if the array isn't remembered, as it costs far more than
// the look at the address.
bool dist_cspace_known(dist_state& state, ps_value space) {
    const space_store& store = state.part<space_store>();
    dist_digest key;
    return store.find_array(space) || (dist_without_waiting(state.ctx, key_of(state, space, key)) == rip_status::ok &&
                                       store.by_content.contains(key));
}

dist_value dist_cspace_value(dist_state& state, const dist_space& space) {
    if (!space.object)
        return dist_name{device_space_name(space.components())};
    if (space.object->written)
        return space.object;
    // The array goes first and then the streams it refers to. After a failure the rest is left
    // out, and the error is kept in the state, because the caller gets a value and no status.
    rip_status status = dist_obj_write(state, *space.object);
    for (dist_object* part : space.parts)
        if (!failed(status))
            status = dist_obj_write(state, *part);
    if (failed(status))
        state.fail(status);
    return space.object;
}

} // namespace rip
