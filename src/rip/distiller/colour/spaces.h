// The colour spaces of a job. Each is one record and one object, however often the job builds its array anew.
#pragma once

#include "rip/distiller/colour/colour.h"
#include "rip/distiller/colour/functions.h"

#include <functional>

namespace rip {

struct colour_record;
struct dist_content;

enum class dist_space_kind : uint8_t { device, profiled_device, cie, indexed, separation, devicen };

// The record of one colour space. It stays at its address until the job ends.
struct dist_space {
    dist_space_kind kind = dist_space_kind::device;
    // The range of each component: as the engine's colours have it, and as the PDF space expects it.
    std::vector<float_range> source, target;

    dist_object* object = nullptr;   // This is null for a device space, and for one that isn't written.
    std::vector<dist_object*> parts; // The space refers to these streams, which are written when it is first used.
    dist_array elements;             // A Separation or DeviceN space keeps what its object is made of.
    bool is_black_ink = false;       // True for the Separation space of the colorant Black.
    // The inks of a Separation or DeviceN space go through the transfer functions of these lights: red, green, blue,
    // and gray for any but the process inks.
    std::vector<uint8_t> lights;

    // This is the base of an Indexed space, or the alternate of a Separation or DeviceN space.
    const dist_space* base = nullptr;
    // An Indexed space keeps the components of its base here, for each index.
    std::vector<float> lookup;
    // This is set when PDF or the job's parameters don't allow the space to be written. It turns its colours into those
    // of `base`.
    std::function<void(dist_components&)> to_base;

    size_t components() const { return source.size(); }
    bool is_device(size_t n) const { return kind == dist_space_kind::device && components() == n; }
    // Returns the space that its colours are written in.
    const dist_space& written() const { return to_base ? base->written() : *this; }
    // True if the engine's components are written as they are.
    bool is_plain() const { return !to_base && source == target; }
    // Turns the components of one of the engine's colours into those of written().
    void convert(dist_components& values) const;
    // For an Indexed space, replaces the index by the components of the base.
    void look_up(dist_components& values) const;
};

// Gives the record of a space, and builds it if the job has none like it. It may return `again`: see prepare.h.
rip_status dist_cspace_resource(dist_state& state, ps_value space, const dist_space*& result);
// Does the same for the base or alternate space of another. UseCIEColor holds for device spaces there, too.
rip_status dist_cspace_underlying(dist_state& state, ps_value space, const dist_space*& result);
// Builds the record of a space that the job is setting, so that marks in it will find it at once.
rip_status dist_cspace_prepare(dist_state& state, ps_value space);
// Builds the records of the spaces that device colours stand for on this page. It may return `again`.
rip_status dist_cspace_page_defaults(dist_state& state);
// Gives a mark the record of its colour's space, or of the underlying one if that is a Pattern space.
rip_status dist_cspace_capture(dist_state& state, const colour_record& colour, const dist_space*& result);
// Keeps a profile that a PDF page brings along, and returns the number by which colour records refer to it.
int32_t dist_profile_register(dist_state& state, std::string_view profile);
// Returns the space with its device colours described by that profile, or the space itself where the two don't match.
const dist_space& dist_space_with_profile(dist_state& state, const dist_space& plain, int32_t number);
// Notes that the stream shows colours of this space.
void dist_see_colours(dist_content& content, const dist_space& space);
bool dist_cspace_known(dist_state& state, ps_value space);

// These return DeviceGray, DeviceRGB or DeviceCMYK: the first as it is, the second with the profile that the job's
// parameters may name for it.
const dist_space& dist_plain_device_space(dist_state& state, size_t components);
const dist_space& dist_device_space(dist_state& state, size_t components);
// Returns an Indexed space over `base`. The table must already be in the form that the file needs.
const dist_space& dist_indexed_space(dist_state& state, const dist_space& base, std::string_view table);

// Returns the value of a ColorSpace entry for a space that is written. The space's objects go into the file now.
dist_value dist_cspace_value(dist_state& state, const dist_space& space);

// Gives the Separation space of a colorant that the job's comments have defined, and null for any other colorant.
rip_status dist_custom_colour_space(dist_state& state, std::string_view colorant, dist_value& result);

// ----- between the builders

rip_status dist_cs_separation(dist_state& state, const ps_array& array, dist_space& space);
rip_status dist_cs_devicen(dist_state& state, const ps_array& array, dist_space& space);
rip_status dist_cs_cie(dist_state& state, ps_value array, dist_space& space);
// Gives the tint transform of a Separation or DeviceN array as a function. It may return `again`.
rip_status dist_tint_transform(dist_state& state, const ps_array& array, std::shared_ptr<const function>& result);
// If the Indexed array is that of a duotone image, gives its base with further components, and the table to go with
// them.
rip_status dist_cs_duotone(dist_state& state, const ps_array& indexed, dist_space& base, std::string& table,
                           bool& is_duotone);
// If an image comes in the inks of a duotone themselves, gives the space that adds the colours which they make.
rip_status dist_duotone_samples(dist_state& state, ps_value ink_space, const dist_space*& result);
// Makes the space [/ICCBased stream]. Its ranges must have been set.
void dist_make_iccbased(dist_state& state, std::string_view profile, dist_space& space);

} // namespace rip
