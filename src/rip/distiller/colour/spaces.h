// The colour spaces of a job. Each is one record and one object, however often the job builds its array anew.
#pragma once

#include "rip/distiller/colour/colour.h"
#include "rip/distiller/colour/functions.h"

#include <functional>

namespace rip {

struct colour_record;

enum class dist_space_kind : uint8_t { device, profiled_device, cie, indexed, separation, devicen };

// It stays at its address until the job ends.
struct dist_space {
    dist_space_kind kind = dist_space_kind::device;
    // The range of each component: as the engine's colours have it, and as the PDF space expects it.
    std::vector<float_range> source, target;

    dist_object* object = nullptr;   // null: a device space, or one that isn't written
    std::vector<dist_object*> parts; // streams that it refers to; they are written when it is first used
    bool is_black_ink = false;       // Separation Black

    // Of an Indexed space, its base; of a Separation or DeviceN space, its alternate.
    const dist_space* base = nullptr;
    // Indexed: the components of the base for each index.
    std::vector<float> lookup;
    // Set when the space isn't written, as PDF or the job's parameters don't allow it: its colours become those of
    // `base`.
    std::function<void(dist_components&)> to_base;

    size_t components() const { return source.size(); }
    bool is_device(size_t n) const { return kind == dist_space_kind::device && components() == n; }
    // The space that its colours are written in.
    const dist_space& written() const { return to_base ? base->written() : *this; }
    // The engine's components are written as they are.
    bool is_plain() const { return !to_base && source == target; }
    // Turns the components of one of the engine's colours into those of written().
    void convert(dist_components& values) const;
    // Indexed: the index becomes the components of the base.
    void look_up(dist_components& values) const;
};

// The record of a space, built now if the job has none like it. May answer `again`: see prepare.h.
rip_status dist_cspace_resource(dist_state& state, ps_value space, const dist_space*& result);
// For a space that the job is setting: marks in it will find its record at once.
rip_status dist_cspace_prepare(dist_state& state, ps_value space);
// For marks: the space of a colour, or the one beneath it if that is a Pattern space.
rip_status dist_cspace_capture(dist_state& state, const colour_record& colour, const dist_space*& result);
bool dist_cspace_known(dist_state& state, ps_value space);

// DeviceGray, DeviceRGB or DeviceCMYK as it is, and as the job's parameters have it: perhaps with a profile.
const dist_space& dist_plain_device_space(dist_state& state, size_t components);
const dist_space& dist_device_space(dist_state& state, size_t components);
// An Indexed space over `base`, whose table is already in the form of the file.
const dist_space& dist_indexed_space(dist_state& state, const dist_space& base, std::string_view table);

// What a ColorSpace entry takes for a space that is written. Its objects go into the file now.
dist_value dist_cspace_value(dist_state& state, const dist_space& space);

// The Separation space of a colorant that the job's comments have defined; null for any other colorant.
rip_status dist_custom_colour_space(dist_state& state, std::string_view colorant, dist_value& result);

// ----- between the builders

rip_status dist_cs_separation(dist_state& state, const ps_array& array, dist_space& space);
rip_status dist_cs_devicen(dist_state& state, const ps_array& array, dist_space& space);
rip_status dist_cs_cie(dist_state& state, ps_value array, dist_space& space);
// The tint transform of a Separation or DeviceN array as a function. May answer `again`.
rip_status dist_tint_transform(dist_state& state, const ps_array& array, std::shared_ptr<const function>& result);
// If the Indexed array is that of a duotone image: its base with further components, and the table to go with them.
rip_status dist_cs_duotone(dist_state& state, const ps_array& indexed, dist_space& base, std::string& table,
                           bool& is_duotone);
// Makes the space [/ICCBased stream]; its ranges are set.
void dist_make_iccbased(dist_state& state, std::string_view profile, dist_space& space);

} // namespace rip
