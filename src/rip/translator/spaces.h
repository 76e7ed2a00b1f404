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

// A colour that a program describes by process inks, and by further inks that a host with the plates may use instead.
// Its Separation space has a tint transform that begins with /HIFI and [cyan magenta yellow black [ink value] ...
// name].
struct xlat_hifi_colour {
    std::string name;
    xlat_inks equivalent;
    std::vector<std::pair<std::string, float>> inks;
};

// A colour space of the job. The record is used only while the job's array is in use, and so may refer to it.
struct xlat_space {
    xlat_family family = xlat_family::device;
    std::vector<float_range> ranges;        // There is one for each component.
    ps_holder array;                        // It is null for device spaces and for those of profiles.
    int code = 0;                           // This is the engine's classification of the space.
    std::shared_ptr<const xlat_space> base; // This is the base of an Indexed space, or the alternate space.

    std::vector<std::string> colorants;
    std::shared_ptr<const function> tint;
    bool is_duotone = false; // The job's tint transform needs an operand that the output would not give it.
    std::optional<xlat_hifi_colour> hifi;
    std::optional<xlat_inks> linear_inks; // A Separation's tint transform may only scale these inks.
    std::vector<float> lookup;            // An Indexed space has the base's components for each entry.
    int32_t profile = 0;                  // The space was made from the profile of this number.

    // This caches the same space with the profile that it was last used with in the place of its device space.
    mutable std::pair<int32_t, std::shared_ptr<const xlat_space>> over_profile;
    mutable const xlat_resource *resource = nullptr, *spot = nullptr,
                                *hifi_resource = nullptr; // They are made when they are first needed.

    size_t components() const { return ranges.size(); }
    bool is_named() const { return !colorants.empty(); }
    bool is_separation(std::string_view name) const {
        return family == xlat_family::separation && colorants[0] == name;
    }
    bool has_unit_ranges() const { return ranges == std::vector<float_range>(ranges.size(), {0, 1}); }
    ps_value item(size_t index) const { return array.get().as<ps_array>()->items[index]; }
};

struct xlat_profile {
    std::string bytes;
    std::optional<std::string> program{}; // This code makes the space. It is empty if the output can't have it.
    std::shared_ptr<const xlat_space> space{};
};

// All colour spaces, spot colours and profiles of a job.
struct xlat_spaces {
    std::unordered_map<uint64_t, std::shared_ptr<const xlat_space>> recent; // The key is the array's address.
    kept_procedures procedures;
    ps_holder duotone_tint;                                      // This procedure was last made to sample a duotone.
    std::map<std::string, xlat_inks, std::less<>> declared_inks; // The job's comments gave these equivalents.
    std::map<std::string, std::pair<xlat_inks, xlat_resource*>, std::less<>> spots;
    std::optional<float> hifi_tint; // The program has asked for this tint of its high-fidelity colour.
    std::set<std::string, std::less<>> transformed_spots; // The page device asks for process colours in their place.
    std::map<xlat_digest, int32_t> profile_numbers;
    std::vector<xlat_profile> profiles; // Profiles are numbered from 1.
};

const xlat_space& xlat_device_space(size_t components);

// Called when the job has set a space. Marks can't wait for the interpreter, so the space's procedures are sampled now
// if they need it; then the answer is `again`.
rip_status xlat_prepare_space(xlat_job& job, ps_value space);
// Finds the space of a colour. For a pattern that is the underlying space.
rip_status xlat_space_of(xlat_job& job, const colour_record& colour, std::shared_ptr<const xlat_space>& space);
// Finds a space that the job has described without setting it. This fails if the space's procedures have to be run.
rip_status xlat_described_space(xlat_job& job, ps_value description, std::shared_ptr<const xlat_space>& space);
// Returns the number that stands for the profile in the dictionaries of CIE-based spaces.
int32_t xlat_register_profile(xlat_job& job, std::string_view bytes);

// Converts the colours of a space to the first of its base or alternate spaces that the output can have.
class xlat_conversion {
public:
    // `plates` are those of a job that is written as separations. Their colorants are kept, and all others are
    // converted.
    rip_status prepare(xlat_job& job, const xlat_space& given, std::span<const xlat_plate* const> plates);

    // Extends the conversion from a Separation or DeviceN space to its alternate space.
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

// Defines the spot colour of a Separation space. Returns null if the space is not written as a spot colour.
const xlat_resource* xlat_spot_resource(xlat_job& job, const xlat_space& space);
// Defines the high-fidelity colour that the space stands for. Returns null if it stands for none.
const xlat_resource* xlat_hifi_resource(xlat_job& job, const xlat_space& space);
// Defines a space that is neither a device space nor Indexed.
rip_status xlat_space_resource(xlat_job& job, const xlat_space& space, const xlat_resource*& resource);

// Writes an expression that leaves the space on the stack.
void xlat_put_space(xlat_job& job, const xlat_space& space, xlat_text& out, xlat_uses& uses);
// Makes the resource's space the current one.
void xlat_select_space(const xlat_job& job, const xlat_resource& space, xlat_text& out);

// Notes the process inks that a device space of this many components may use.
void xlat_note_process_colours(size_t components, xlat_uses& uses);
// Adds the colorants that are not in the lists yet.
void xlat_list_colours(const xlat_uses& uses, std::vector<xlat_custom_colour>& custom, std::bitset<4>& process);

// Converts a gray, RGB or CMYK colour to the inks that the engine's own plates have. What cyan, magenta and yellow of
// an RGB colour have in common becomes black.
xlat_inks xlat_inks_of_device_colour(std::span<const float> values);
// Does the same for inks that stand in for the colour where it is shown: black ink also darkens the light that the
// others leave, so there is more of them.
xlat_inks xlat_inks_that_look_like(std::span<const float> values);

} // namespace rip
