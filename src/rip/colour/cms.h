// Colour management as the devices see it: the page's ICC profiles, and requests to convert samples between them.
#pragma once

#include "rip/colour/profiles.h"
#include "rip/kernel/value.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace rip {

struct ps_dict;

struct cms_profile_entry {
    std::shared_ptr<const cms_profile> profile;
    std::string name;                                // It is empty for a profile that came with the document.
    int32_t link_source = -1, link_destination = -1; // A device link replaces the conversion between these.
};

// One profile for each family, that is, for colours of 1, 3 and 4 components. Profiles are given by their number in the
// table, counted from 1; a number below 1 means none.
struct cms_family_profiles {
    int32_t grey = -1, rgb = -1, cmyk = -1;

    int32_t* of(int32_t family);
    int32_t get(int32_t family) const {
        const int32_t* found = const_cast<cms_family_profiles*>(this)->of(family);
        return found ? *found : -1;
    }
};

struct cms_profile_table {
    bool valid = false; // The set-up has succeeded.
    std::vector<cms_profile_entry> entries;
    size_t named_count = 0; // This many entries come from the set-up; the others belong to the current page.
    cms_black_point black_point = cms_black_point::by_profile;
    cms_family_profiles output, input, image, blend;
    int32_t output_final = -1; // This profile leads to the page's own set of colorants.
    int32_t xyz = -1;          // CIE-based colours come as XYZ in this profile.

    // These were the input and image defaults before the document replaced them for the current page.
    std::unique_ptr<std::pair<cms_family_profiles, cms_family_profiles>> replaced;
    std::vector<std::pair<cms_transform_key, std::shared_ptr<const cms_transform>>> transforms; // in use on this page

    const cms_profile* profile(int32_t index) const {
        return index > 0 && static_cast<size_t>(index) <= entries.size()
                   ? entries[static_cast<size_t>(index) - 1].profile.get()
                   : nullptr;
    }
    int32_t final_components() const { return output_final > 0 ? profile(output_final)->family : 0; }
};

// One profile of a set-up, and the slot that takes its number. An empty name leaves the slot without a profile.
struct cms_named_setting {
    int32_t* slot;
    int32_t family; // 0 accepts any family.
    std::string name;
};
// Loads the profiles. When one can't be used, it empties the table and returns configurationerror with errorinfo.
rip_status cms_setup_profiles(rip_context* ctx, cms_profile_table& table, const std::vector<cms_named_setting>& names);
// Registers a document's profile. It returns rangecheck when the bytes are no profile.
rip_status cms_add_profile_data(rip_context* ctx, cms_profile_table& table, std::span<const uint8_t> data,
                                int32_t& index);
// The link replaces the conversion between the first profiles whose names contain these texts. Nothing happens when
// there are no such profiles, or when the link doesn't fit them.
void cms_add_device_link(rip_context* ctx, cms_profile_table& table, std::string_view source,
                         std::string_view destination, const std::string& link);
void cms_end_page(cms_profile_table& table); // Drops the document's profiles.

// These are the bits of cms_convert_request::flags.
enum cms_convert_flags : uint32_t {
    // The source holds image samples, in which inks count up. Without this bit it holds levels, which are always light.
    cms_image_samples = 0x1,
    cms_prefers_image_profiles = 0xF, // Any of these bits chooses the default profiles for images.
};

// A request to convert pixels. It is the argument of control::colour_convert, and the colour devices use it directly.
struct cms_convert_request {
    int32_t source_family;  // the number of components, with cspace_cie for a CIE-based source
    int32_t source_profile; // Below 1 means the default.
    ps_value intent;
    const void* source;
    int32_t source_bits; // 8 or 16
    int32_t output_family;
    int32_t output_profile; // Below 1 means the default. It becomes the profile that was used.
    void* output;
    int32_t output_bits;
    int32_t chosen_output_family; // filled in
    uint32_t flags;               // cms_convert_flags
    int64_t count;                // the number of pixels; for a route, those of the whole image, or 0 if it isn't known
};

// A route tells how a request is carried out, so that all rows of an image can share the decision. Where a profile is
// missing, the `plain` route converts by the engine's formulas for device colours.
struct cms_route {
    enum kind_t : uint8_t { copy, plain, through_profiles } kind = plain;
    bool grey_as_black = false; // Grey goes into a CMYK profile as its black.
    bool inks_in = false, inks_out = false;
    bool takes_bytes = false; // The transform is one for pixels of bytes, not of 16 bits.
    int32_t from = 0, to = 0; // channels of a pixel
    int32_t output_profile = -1;
    std::shared_ptr<const cms_transform> transform;
};
rip_status cms_find_route(rip_context* ctx, cms_profile_table& table, const cms_convert_request& request,
                          cms_route& route);
void cms_run(rip_context* ctx, const cms_route& route, const cms_convert_request& request);
rip_status cms_convert(rip_context* ctx, cms_profile_table& table, cms_convert_request& request);

// This is the argument of control::icc_register and control::icc_make_default.
struct icc_registration {
    const uint8_t* bytes;
    int32_t length;
    int32_t family;
    int32_t index; // filled in
};

// This is the argument of control::blend_profile_grey and the other requests for one of the default profiles.
struct profile_query {
    int64_t reserved;
    int32_t family; // filled in
    int32_t index;  // filled in, -1 for none
};

// Sets up the chain's colour management from the ProfileSetup among setpagedevice's keys. `converts` becomes the number
// of colorants of the OutputFinal profile, or 0 or less when colours reach the device as process colours.
rip_status cms_setup_from_request(rip_context* ctx, ps_dict* keys, int32_t& converts);

} // namespace rip
