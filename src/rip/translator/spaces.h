// Colour spaces: what the job's arrays mean, which of them the output can have, and how they are written.
#pragma once

#include "rip/colour/cie.h"
#include "rip/colour/keptprocedures.h"
#include "rip/translator/resources.h"

#include <memory>
#include <unordered_map>

namespace rip {

struct colour_record;
struct xlat_job;
struct xlat_plate;

inline constexpr size_t xlat_most_components = 32;
using xlat_components = std::array<float, xlat_most_components>;

enum class xlat_family : uint8_t { device, cie, separation, devicen, indexed };

// It is used only while the job's array is in use, and so may refer to it.
struct xlat_space {
    xlat_family family = xlat_family::device;
    std::vector<float_range> ranges;        // one for each component
    std::shared_ptr<ps_holder> array;       // null for device spaces, and those of profiles
    int code = 0;                           // the engine's
    std::shared_ptr<const xlat_space> base; // of an Indexed space, or the alternate one

    std::vector<std::string> colorants;
    std::shared_ptr<const function> tint;
    std::optional<xlat_inks> linear_inks; // of a Separation whose tint transform only scales these
    std::vector<float> lookup;            // Indexed: the base's components for each entry
    int32_t profile = 0;                  // the number of the one that the space was made from

    // The same space over the profile that it was last used with, in the place of its device space
    mutable std::pair<int32_t, std::shared_ptr<const xlat_space>> over_profile;
    mutable const xlat_resource *resource = nullptr, *spot = nullptr; // made when they are first needed

    size_t components() const { return ranges.size(); }
    bool is_named() const { return !colorants.empty(); }
    bool is_separation(std::string_view name) const {
        return family == xlat_family::separation && colorants[0] == name;
    }
    bool has_unit_ranges() const { return ranges == std::vector<float_range>(ranges.size(), {0, 1}); }
    ps_value item(size_t index) const { return array->get().as<ps_array>()->items[index]; }
};

struct xlat_profile {
    std::string bytes;
    std::optional<std::string> program{}; // that makes its space; empty: the output can't have that
    std::shared_ptr<const xlat_space> space{};
};

// A part of the job.
struct xlat_spaces {
    std::unordered_map<uint64_t, std::shared_ptr<const xlat_space>> recent; // by the address of the array
    kept_procedures procedures;
    std::map<std::string, xlat_inks, std::less<>> declared_inks; // by the job's comments
    std::map<std::string, std::pair<xlat_inks, const xlat_resource*>, std::less<>> spots;
    std::map<xlat_digest, int32_t> profile_numbers;
    std::vector<xlat_profile> profiles; // by their numbers, which count from 1
};

const xlat_space& xlat_device_space(size_t components);

// The job has set this space. Its procedures are run now if they have to, since marks can't wait: may answer `again`.
rip_status xlat_prepare_space(xlat_job& job, ps_value space);
// The space of a colour; of a pattern, the space beneath it.
rip_status xlat_space_of(xlat_job& job, const colour_record& colour, std::shared_ptr<const xlat_space>& space);
// The number that stands for a profile in the dictionaries of CIE-based spaces.
int32_t xlat_register_profile(xlat_job& job, std::string_view bytes);

// Leads colours of a space to the first one beneath it that the output can have.
class xlat_conversion {
public:
    // `plates`: those of a job that is written as separations; all their colorants are kept, and no other space.
    rip_status prepare(xlat_job& job, const xlat_space& given, std::span<const xlat_plate* const> plates);

    // Leads on from a Separation or DeviceN space to its alternate one.
    rip_status go_beyond_colorants(xlat_job& job);

    bool changes() const { return from != to; }
    void operator()(xlat_components& values) const;

    const xlat_space *from = nullptr, *to = nullptr;
    bool passes_cie = false;

private:
    rip_status descend(xlat_job& job, std::span<const xlat_plate* const> plates);

    cie_converter cie;
};

// ----- writing; only spaces that conversions lead to, and Indexed ones over those

// Null: it is no spot colour.
const xlat_resource* xlat_spot_resource(xlat_job& job, const xlat_space& space);
// Of a space that is neither a device's nor Indexed.
rip_status xlat_space_resource(xlat_job& job, const xlat_space& space, const xlat_resource*& resource);

// An expression that leaves the space on the stack.
void xlat_put_space(xlat_job& job, const xlat_space& space, xlat_text& out, xlat_uses& uses);
// Makes the resource's space the current one.
void xlat_select_space(const xlat_job& job, const xlat_resource& space, xlat_text& out);

void xlat_note_process_colours(size_t components, xlat_uses& uses);
// Adds the colorants that are not in the lists yet.
void xlat_list_colours(const xlat_uses& uses, std::vector<xlat_custom_colour>& custom, std::bitset<4>& process);

// The least black that stands in for the other three.
xlat_inks xlat_inks_of_device_colour(std::span<const float> values);

} // namespace rip
