// Colour spaces as PostScript, and their resources.
#include "rip/translator/spaces.h"

#include "rip/colour/ciespace.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/fonts/entries.h"
#include "rip/kernel/names.h"
#include "rip/translator/encoding.h"
#include "rip/translator/functions.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// The index is the number of components. The empty entries at 0 and 2 keep the others in place,
// since no device space has that many.
constexpr std::string_view device_names[] = {"", "/DeviceGray", "", "/DeviceRGB", "/DeviceCMYK"};

// ----- CIE-based spaces

// They are written from what the engine has read of them, so that the dictionary's other entries stay behind.
class cie_writer {
public:
    cie_writer(xlat_job& owner, const cie_space_data& read, xlat_text& text, xlat_uses& needs)
        : job(owner), data(read), out(text), uses(needs) {}

    // The stages go out in the order in which a colour passes through them: the table's inputs and
    // the table itself if there is one, then A or ABC, then LMN. The letters serve twice, as the
    // ending of the keys and, by their count, as the number of components of the stage.
    void write() {
        // Indexed by the table's dimensions, so 3 gives /CIEBasedDEF and 4 gives /CIEBasedDEFG.
        // Without a table the name comes from the inputs instead, as /CIEBasedA or /CIEBasedABC.
        static constexpr std::string_view table_inputs[] = {"", "", "", "DEF", "DEFG"};
        const size_t dimensions = data.table.dimensions;
        const std::string_view letters = data.inputs == 1 ? "A" : "ABC";
        out << "[/CIEBased" << (dimensions ? table_inputs[dimensions] : letters) << " <<\n";
        if (dimensions) {
            write_stage(table_inputs[dimensions], data.def, dimensions);
            out << (dimensions == 3 ? "/RangeHIJ" : "/RangeHIJK");
            xlat_put_ranges(out, std::span(data.hij).first(dimensions));
            write_table();
        }
        write_stage(letters, data.abc, letters.size());
        // Each input contributes three numbers, so MatrixA takes the first 3 elements and
        // MatrixABC all 9.
        out << "/Matrix" << letters << xlat_reals{std::span(data.abc_matrix).first(3 * letters.size())} << '\n';
        write_stage("LMN", data.lmn, 3);
        out << "/MatrixLMN" << xlat_reals{data.lmn_matrix} << '\n';
        out << "/WhitePoint" << xlat_reals{data.white} << "/BlackPoint" << xlat_reals{data.black} << ">>]";
        // The spaces with a table came with LanguageLevel 3, the plain A and ABC ones with level
        // 2.
        uses.need_level(dimensions ? 3 : 2);
    }

private:
    // Writes the range of a stage and, if it has functions at all, its decoding procedures. The
    // stage may have room for more components than the space uses, so `count` limits both.
    void write_stage(std::string_view letters, const cie_stage& stage, size_t count) {
        xlat_put_ranges(out << "/Range" << letters, std::span(stage.range).first(count));
        out << '\n';
        // PostScript takes a missing Decode entry for the identity, so a stage without functions
        // needs none.
        if (std::ranges::none_of(stage.functions, [](const auto& decode) { return decode != nullptr; }))
            return;
        // DecodeA is a bare procedure, while the entries for several components are arrays of
        // procedures. The closing bracket below depends on the same test.
        out << "/Decode" << letters << (count > 1 ? "[" : "");
        for (size_t i = 0; i < count; ++i) {
            // Within an array, a component without a function still needs its place. An empty
            // procedure leaves its operand on the stack unchanged.
            if (!stage.functions[i])
                out << "{}";
            else
                xlat_put_procedure(job, stage.procedures[i], *stage.functions[i], out, uses);
            out << '\n';
        }
        out << (count > 1 ? "]\n" : "");
    }

    // Each string holds the last two dimensions.
    void write_table() {
        const cie_table& table = data.table;
        const size_t dimensions = table.dimensions;
        // The bytes of one string. A table of 9 by 9 by 9 entries with 3 outputs has strings of 9
        // * 9 * 3 = 243 bytes, and its 2187 bytes make 9 of them. There must be at least three
        // dimensions, or the index for `in_group` would wrap around.
        const auto plane = static_cast<size_t>(table.size[dimensions - 1] * table.size[dimensions - 2]) * table.outputs;
        const auto in_group = static_cast<size_t>(table.size[dimensions - 3]);
        out << "/Table[";
        for (size_t i = 0; i < dimensions; ++i)
            out << table.size[i] << ' ';
        out << (dimensions == 4 ? "[" : "");
        // Strings are gathered in arrays of `in_group`. With three dimensions that is the first
        // size, which makes a single array. With sizes 5, 6, 7 and 8 there are 30 strings in 5
        // arrays of 6, and the brackets around this loop add the outer array that four dimensions
        // need.
        for (size_t i = 0; i < table.entries.size() / plane; ++i) {
            out << (i % in_group == 0 ? "[\n" : "");
            xlat_put_data_string(job.ctx, job.options, out, as_text(table.entries).substr(i * plane, plane));
            out << (i % in_group == in_group - 1 ? "]\n" : "\n");
        }
        out << (dimensions == 4 ? "]]\n" : "]\n");
    }

    xlat_job& job;
    const cie_space_data& data;
    xlat_text& out;
    xlat_uses& uses;
};

// Takes the text of a space from the profile's finished program if the space names one, or else
// has cie_writer compose it from the space's array. Either way the result is kept in
// `space.resource`, so that xlat_space_resource doesn't come here again for the same space.
rip_status define_cie(xlat_job& job, const xlat_space& space) {
    xlat_text text(job.spool);
    xlat_uses uses;
    // Counted from 1, so that 0 can mean that there is no profile.
    auto profile = static_cast<size_t>(space.profile);
    if (profile != 0) {
        const std::string& program = *job.spaces.profiles[profile - 1].program;
        text << program;
        // The search also finds /CIEBasedDEFG, which begins with the same letters and needs level
        // 3 as well.
        uses.need_level(program.find("/CIEBasedDEF") != program.npos ? 3 : 2);
    } else {
        std::shared_ptr<const cie_space_data> data;
        RETURN_IF_FAILED(
            dist_without_waiting(job.ctx, cie_prepare_space(job.ctx, space.array.get(), space.code, data)));
        cie_writer(job, *data, text, uses).write();
        // A space that comes as an array can still belong to one of the job's profiles, which its
        // dictionary then tells by the same count from 1. Without the entry the result is 0, which
        // means none.
        profile = static_cast<size_t>(font_int_entry(space.item(1).as<ps_dict>(), "ICCIndex"_n, 0));
    }
    // What a CIE-based colour becomes on the device isn't known here, so all four process colours
    // are noted.
    xlat_note_process_colours(4, uses);
    RETURN_IF_FAILED(text.status());

    // The number may have come from a dictionary of the job, so it is compared with the list
    // before it is used as an index. A negative one has become a huge size_t by the cast and fails
    // the upper bound.
    const bool has_profile = job.options.icc && profile >= 1 && profile <= job.spaces.profiles.size();
    xlat_resource& resource = job.resources.define(has_profile ? xlat_kind::icc_space : xlat_kind::space, text, uses);
    resource.is_cie = true;
    if (has_profile && job.options.profile_comments)
        resource.profile = job.spaces.profiles[profile - 1].bytes;
    space.resource = &resource;
    return rip_status::ok;
}

// ----- Separation and DeviceN

std::optional<xlat_inks> declared_inks(const xlat_job& job, const std::string& colorant) {
    // A process colorant is full strength of its own ink, even if the job declares something else
    // under that name. None gives four zeros, which is an answer, whereas a colorant that nobody
    // has declared gives no value.
    xlat_inks inks{};
    if (const std::optional<size_t> process = xlat_process_index(colorant))
        inks[*process] = 1;
    else if (const auto declared = job.spaces.declared_inks.find(colorant); declared != job.spaces.declared_inks.end())
        inks = declared->second;
    else if (colorant != "None")
        return std::nullopt;
    return inks;
}

// The attributes of a DeviceN space may describe each colorant by a Separation space. Returns null if they don't.
std::shared_ptr<const xlat_space> own_space_of_colorant(xlat_job& job, const xlat_space& space, size_t colorant) {
    // The array holds the family, the names, the alternate space, the tint transform and then,
    // optionally, the attributes, so these exist only if the length is at least 5.
    constexpr size_t attributes = 4;
    if (space.family != xlat_family::devicen || space.array.get().as<ps_array>()->length <= attributes ||
        !ps_is_dict(space.item(attributes)))
        return nullptr;
    const ps_dict* described = font_dict_entry(space.item(attributes).as<ps_dict>(), "Colorants"_n);
    const ps_value own = font_entry(described, ps_name_intern(job.ctx, space.colorants[colorant]));
    std::shared_ptr<const xlat_space> found;
    // Insisting on a Separation space also ends the recursion in equivalent_of, as this function
    // returns null for any family but DeviceN.
    const bool is_usable = ps_is_array(own) && xlat_described_space(job, own, found) == rip_status::ok &&
                           found->family == xlat_family::separation;
    return is_usable ? found : nullptr;
}

// What the job's comments declare, or what the colorant's own space or else the tint transform makes of it alone.
std::optional<xlat_inks> equivalent_of(xlat_job& job, const xlat_space& space, size_t colorant) {
    if (const std::optional<xlat_inks> declared = declared_inks(job, space.colorants[colorant]))
        return declared;
    if (const std::shared_ptr<const xlat_space> own = own_space_of_colorant(job, space, colorant))
        return equivalent_of(job, *own, 0);
    // Components named None carry the colour that is shown, whatever the tints are.
    if (std::ranges::find(space.colorants, "None") != space.colorants.end())
        return std::nullopt;
    // One colorant at full strength and the others at zero show what the transform makes of this
    // one by itself.
    xlat_components tints{}, values{};
    tints[colorant] = 1;
    const xlat_space& base = *space.base;
    size_t components = base.components();
    // The transform's result must be a colour that can be judged by its components, which tints of
    // another named space or an index into a palette are not. The transform runs last, once the
    // base has passed.
    if (base.is_named() || base.family == xlat_family::indexed || failed((*space.tint)(tints.data(), values.data())))
        return std::nullopt;
    if (base.family == xlat_family::cie && base.array) {
        cie_converter to_device;
        if (dist_without_waiting(job.ctx, to_device.prepare(job.ctx, base.array.get(), base.code)) != rip_status::ok)
            return std::nullopt;
        // Input and output share `values`, so the converter reads from a copy. The number of
        // components may change here, too, which is why it is taken from the converter afterwards.
        to_device(xlat_components(values).data(), values.data());
        components = static_cast<size_t>(to_device.components);
    }
    return xlat_inks_that_look_like(std::span(values).first(components));
}

// For an alternate space that the output can't have. Where the job has told the inks of all colorants, they add up.
void put_converted_alternate(xlat_job& job, const xlat_space& space, const xlat_conversion& conversion, xlat_text& out,
                             xlat_uses& uses) {
    std::vector<xlat_inks> declared;
    for (const std::string& colorant : space.colorants)
        if (const std::optional<xlat_inks> inks = declared_inks(job, colorant))
            declared.push_back(*inks);
    // Only if every colorant has known inks can the tints be mixed by adding. If one is missing,
    // the space's own tint transform is sampled and its result converted.
    const bool adds_up = declared.size() == space.components();
    const xlat_space& alternate = adds_up ? xlat_device_space(4) : *conversion.to;
    xlat_put_space(job, alternate, out, uses);
    const auto evaluate = [&](const float* tints, float* result) {
        xlat_components values{};
        if (adds_up) {
            // One loop runs over colorants and inks, with i / 4 as the colorant and i % 4 as the
            // ink. Tints of 0.5 and 0.5 for inks {0, 1, 0, 0} and {0, 0.4, 1, 0} give 0.5 + 0.2 =
            // 0.7 of the second ink and 0.5 of the third.
            for (size_t i = 0; i < 4 * declared.size(); ++i)
                values[i % 4] += tints[i / 4] * declared[i / 4][i % 4];
        } else {
            // The transform yields components of the base space, and the conversion replaces them
            // in place by those of `conversion.to`, which is the alternate in this case.
            RETURN_IF_FAILED((*space.tint)(tints, values.data()));
            conversion(values);
        }
        std::copy_n(values.begin(), alternate.components(), result);
        return rip_status::ok;
    };
    // The sampler passes many colours at once, packed without gaps, so both pointers advance by
    // their own number of components.
    const auto evaluate_all = [&](size_t count, const float* tints, float* result) {
        for (; count; --count, tints += space.ranges.size(), result += alternate.components())
            RETURN_IF_FAILED(evaluate(tints, result));
        return rip_status::ok;
    };
    xlat_put_sampled_procedure(job, {space.ranges, alternate.ranges, evaluate_all}, out << '\n', uses);
}

// Writes the colorants, the alternate space and the tint transform in the order of the PostScript
// array. A DeviceN space with a single colorant comes out as a Separation space, which needs only
// level 2.
rip_status define_named(xlat_job& job, const xlat_space& space) {
    xlat_text text(job.spool);
    xlat_uses uses;
    const bool several = space.components() > 1;
    uses.need_level(several ? 3 : 2);
    text << (several ? "[/DeviceN [" : "[/Separation ");
    std::vector<xlat_custom_colour> custom;
    for (size_t i = 0; i < space.components(); ++i) {
        const std::string& name = space.colorants[i];
        text << xlat_string{name};
        // Process colorants are noted as such, and All and None name no ink of their own. What
        // remains is a custom colour, listed with its equivalent inks or with none if they can't
        // be found.
        if (const std::optional<size_t> process = xlat_process_index(name))
            uses.process_colours.set(*process);
        else if (name != "All" && name != "None")
            custom.push_back({name, equivalent_of(job, space, i)});
    }
    text << (several ? "] " : " ");

    xlat_conversion conversion;
    xlat_uses alternate_uses; // Its process colours are not the document's.
    RETURN_IF_FAILED(conversion.prepare(job, *space.base, {}));
    // If the output can have the base space as it is, the original tint transform is written for
    // it. Otherwise both the alternate and the transform have to be replaced together, as the
    // transform must yield components of the alternate.
    if (conversion.changes()) {
        put_converted_alternate(job, space, conversion, text, alternate_uses);
    } else {
        xlat_put_space(job, *space.base, text, alternate_uses);
        // A duotone passes null for the source procedure and relies on the function alone. For the
        // others, element 3 of the array is the tint transform.
        xlat_put_procedure(job, space.is_duotone ? ps_null : space.item(3), *space.tint, text << '\n', alternate_uses);
    }
    // Only the process colours are dropped. The language level and the resources that the
    // alternate needs must still reach the users of this space.
    alternate_uses.process_colours.reset();
    uses.add(alternate_uses);
    // A failure while writing shows up in the stream's status, so it is checked before the text
    // becomes a resource.
    RETURN_IF_FAILED((text << ']').status());
    xlat_resource& resource = job.resources.define(xlat_kind::space, text, uses);
    resource.custom_colours = std::move(custom);
    space.resource = &resource;
    return rip_status::ok;
}

// Converts the palette once, entry by entry, so that the indexes in the job stay as they are. The
// last index is included: with a limit of 255 and three components the table has 256 * 3 = 768
// bytes.
void put_indexed(xlat_job& job, const xlat_space& space, xlat_text& out, xlat_uses& uses) {
    xlat_conversion conversion;
    out.fail(conversion.prepare(job, space, {}));
    if (failed(out.status()))
        return;
    std::string table;
    for (int32_t entry = 0; entry <= static_cast<int32_t>(space.ranges[0].hi); ++entry) {
        xlat_components values{static_cast<float>(entry)};
        conversion(values);
        // Each component is stored as its share of the range that it has in the target space,
        // scaled to a byte. A share of 0.5 becomes 127.5 and is rounded to 128.
        for (size_t i = 0; i < conversion.to->components(); ++i)
            table += static_cast<char>(std::lround(conversion.to->ranges[i].share_of(values[i]) * 255));
    }
    xlat_put_space(job, *conversion.to, out << "[/Indexed ", uses);
    xlat_put_data_string(job.ctx, job.options, out << ' ' << xlat_real{space.ranges[0].hi} << '\n', table);
    out << ']';
}

} // namespace

const xlat_resource* xlat_spot_resource(xlat_job& job, const xlat_space& space) {
    // A space whose spot is settled returns it at once. All and None are not inks, and without
    // linear inks there is nothing to define a spot by.
    if (space.spot || !space.linear_inks || space.is_separation("All") || space.is_separation("None"))
        return space.spot;
    const std::string& name = space.colorants[0];
    const xlat_inks& inks = *space.linear_inks;
    // Programs give a spot these inks where they don't know its own ones. Those then serve the earlier marks, too.
    constexpr xlat_inks unknown{0.5F, 0.5F, 0.5F, 0};
    std::string key = name;
    for (int further = 1;; ++further) {
        // An entry that exists keeps its inks, and a new one gets these and a null resource. Both
        // names are references, so the assignments below change the table itself.
        auto& [known_inks, known] = job.spaces.spots.try_emplace(key, inks, nullptr).first->second;
        if (!known || (known_inks == unknown && inks != unknown && job.options.mode == xlat_mode::assembled)) {
            xlat_text digested;
            // The digest covers the key alone, not the inks. A later definition with real inks
            // therefore finds the same resource and rewrites it, and whatever already refers to it
            // gets the new inks.
            xlat_resource& spot = *job.resources.find_or_add(xlat_kind::spot, xlat_digest_of(digested << key)).first;
            spot.definition.clear();
            spot.definition << xlat_string{key};
            for (const float ink : inks)
                spot.definition << xlat_real{ink} << ' ';
            // Under its own name the ink is defined directly. Under a further key, the key is
            // bound to a custom colour that still carries the ink's real name.
            if (key == name)
                spot.definition << "fcc\n";
            else
                spot.definition << xlat_string{name} << "findcmykcustomcolor def\n";
            spot.uses.need(xlat_part::custom_colours);
            spot.custom_colours = {{name, declared_inks(job, name).value_or(inks)}};
            spot.colour_key = key;
            known = &spot;
            known_inks = inks;
        }
        // Unknown inks accept whatever is on record at level 1. Otherwise a name with different
        // inks goes on to a further key there: after Gold come Gold__1 and Gold__2, until one is
        // new or has the same inks.
        if (known_inks == inks || (inks == unknown && job.options.level == 1))
            return space.spot = known;
        // Another definition of the ink becomes a space of its own, or at level 1, which has none, another entry.
        if (job.options.level > 1)
            return nullptr;
        key = name + "__" + std::to_string(further);
    }
}

// The text holds the equivalent inks, the pairs of ink and value, their count and the name. Its
// digest identifies the resource, so equal mixtures share one, which is filled in only when it is
// new.
const xlat_resource* xlat_hifi_resource(xlat_job& job, const xlat_space& space) {
    if (space.hifi_resource || !space.hifi)
        return space.hifi_resource;
    xlat_text text;
    for (const float ink : space.hifi->equivalent)
        text << xlat_real{ink} << ' ';
    for (const auto& [ink, value] : space.hifi->inks)
        text << xlat_string{ink} << xlat_real{value} << ' ';
    text << space.hifi->inks.size() << xlat_string{space.hifi->name} << "fhc\n";
    const auto [resource, is_new] = job.resources.find_or_add(xlat_kind::hifi, xlat_digest_of(text));
    if (is_new) {
        resource->definition << text;
        resource->uses.need(xlat_part::custom_colours);
        resource->uses.need(xlat_part::hifi_colours);
        resource->custom_colours.push_back({space.hifi->name, space.hifi->equivalent});
        resource->colour_key = space.hifi->name;
    }
    space.hifi_resource = resource;
    return resource;
}

// Spaces are defined when first asked for. On failure `resource` is left untouched, which
// xlat_put_space relies on.
rip_status xlat_space_resource(xlat_job& job, const xlat_space& space, const xlat_resource*& resource) {
    if (!space.resource)
        RETURN_IF_FAILED(space.is_named() ? define_named(job, space) : define_cie(job, space));
    resource = space.resource;
    return rip_status::ok;
}

void xlat_put_space(xlat_job& job, const xlat_space& space, xlat_text& out, xlat_uses& uses) {
    uses.need_level(2);
    if (space.family == xlat_family::device) {
        xlat_note_process_colours(space.components(), uses);
        out << device_names[space.components()];
    } else if (space.family == xlat_family::indexed) {
        put_indexed(job, space, out, uses);
    } else {
        const xlat_resource* resource = nullptr;
        // There is no status to return, so a failure is handed to the stream, where whoever checks
        // the text finds it.
        out.fail(xlat_space_resource(job, space, resource));
        if (!resource)
            return;
        uses.need(*resource);
        out << xlat_dictionary_name(resource->kind) << ' ' << xlat_key{*resource} << " get";
    }
}

void xlat_select_space(const xlat_job& job, const xlat_resource& space, xlat_text& out) {
    if (space.kind == xlat_kind::space) {
        out << xlat_key{space} << " tsscs ";
    } else if (job.options.profile_comments) {
        // Structuring comments are recognised only at the beginning of a line, so the current one
        // is ended first.
        out.wrap(0);
        out << "%%BeginSetColorSpace S" << space.number << '\n' << xlat_key{space} << " iccscs\n%%EndSetColorSpace\n";
    } else {
        out << xlat_key{space} << " iccscs\n";
    }
}

// Gray needs black alone. Other colours may be separated into any of the four inks, so all are
// noted.
void xlat_note_process_colours(size_t components, xlat_uses& uses) {
    if (components == 1)
        uses.process_colours.set(xlat_black);
    else
        uses.process_colours.set();
}

// Adds to what the caller has already gathered. Of several colours with the same name the first
// one stays, with its equivalent, and process colours that a resource lists by name go into the
// bits.
void xlat_list_colours(const xlat_uses& uses, std::vector<xlat_custom_colour>& custom, std::bitset<4>& process) {
    process |= uses.process_colours;
    for (const xlat_resource* resource : uses.resources)
        for (const xlat_custom_colour& colour : resource->custom_colours) {
            if (const std::optional<size_t> index = xlat_process_index(colour.name))
                process.set(*index);
            else if (std::ranges::find(custom, colour.name, &xlat_custom_colour::name) == custom.end())
                custom.push_back(colour);
        }
}

} // namespace rip
