// Colour management as the devices see it: the page's ICC profiles, and requests to convert samples between them.
#pragma once

#include "rip/colour/colour.h"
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
    std::string name;                                // empty: it came with the document
    int32_t link_source = -1, link_destination = -1; // device links: the conversion they replace
};

// Profiles by the number of channels that they serve. Numbers of entries in the profile table count from 1; below 1
// means none.
struct cms_family_profiles {
    int32_t grey = -1, rgb = -1, cmyk = -1;

    int32_t* of(int32_t family);
    int32_t get(int32_t family) const {
        const int32_t* found = const_cast<cms_family_profiles*>(this)->of(family);
        return found ? *found : -1;
    }
};

struct cms_profile_table {
    bool valid = false; // the set-up succeeded
    std::vector<cms_profile_entry> entries;
    size_t named_count = 0; // the first ones; those above belong to the current page
    cms_black_point black_point = cms_black_point::by_profile;
    cms_family_profiles output, input, image, blend;
    int32_t output_final = -1; // brings colours to a page's own set of colorants
    int32_t xyz = -1;          // for CIE-based colours as XYZ

    // Input and image defaults before the document replaced them
    std::unique_ptr<std::pair<cms_family_profiles, cms_family_profiles>> replaced;
    std::vector<std::pair<cms_transform_key, std::shared_ptr<const cms_transform>>> transforms; // in use on this page

    const cms_profile* profile(int32_t index) const {
        return index > 0 && static_cast<size_t>(index) <= entries.size()
                   ? entries[static_cast<size_t>(index) - 1].profile.get()
                   : nullptr;
    }
    int32_t final_components() const { return output_final > 0 ? profile(output_final)->family : 0; }
};

// The profiles of a set-up by name; an empty one is none.
struct cms_named_setting {
    int32_t* slot;
    int32_t family; // 0: any
    std::string name;
};
// configurationerror with errorinfo when one can't be used: the table is empty then.
rip_status cms_setup_profiles(rip_context* ctx, cms_profile_table& table, const std::vector<cms_named_setting>& names);
// Registers a document's profile; rangecheck when it is none.
rip_status cms_add_profile_data(rip_context* ctx, cms_profile_table& table, std::span<const uint8_t> data,
                                int32_t& index);
// For conversions between the first profiles whose names hold these texts. Nothing happens when there are none.
void cms_add_device_link(rip_context* ctx, cms_profile_table& table, std::string_view source,
                         std::string_view destination, const std::string& link);
void cms_end_page(cms_profile_table& table); // the document's profiles go

// These are the bits of cms_convert_request::flags.
enum cms_convert_flags : uint32_t {
    // The source holds image samples, in which inks count up. Without this bit it holds levels, which are always light.
    cms_image_samples = 0x1,
    cms_prefers_image_profiles = 0xF, // Any of these bits chooses the default profiles for images.
};

// control::colour_convert, and what the colour devices ask.
struct cms_convert_request {
    int32_t source_family;  // bits 0 to 4; 0x80: a CIE-based source
    int32_t source_profile; // below 1: the default
    ps_value intent;
    const void* source;
    int32_t source_bits; // 8 or 16
    int32_t output_family;
    int32_t output_profile; // below 1: the default; then the one that was used
    void* output;
    int32_t output_bits;
    int32_t chosen_output_family; // filled in
    uint32_t flags;               // bit 0: image samples in the profile's own polarity; 0 to 3: prefer image profiles;
                                  // bit 4: overprint mode 1
    int64_t count;                // of samples
};

// How a request will be carried out. Rows of an image share one.
struct cms_route {
    enum kind_t : uint8_t { copy, plain, through_profiles } kind = plain;
    bool grey_as_black = false; // grey goes in as the black of CMYK
    bool inks_in = false, inks_out = false;
    int32_t from = 0, to = 0; // channels of a pixel
    int32_t output_profile = -1;
    std::shared_ptr<const cms_transform> transform;
};
rip_status cms_find_route(rip_context* ctx, cms_profile_table& table, const cms_convert_request& request,
                          cms_route& route);
void cms_run(rip_context* ctx, const cms_route& route, const cms_convert_request& request);
rip_status cms_convert(rip_context* ctx, cms_profile_table& table, cms_convert_request& request);

// control::icc_register and control::icc_make_default.
struct icc_registration {
    const uint8_t* bytes;
    int32_t length;
    int32_t family;
    int32_t index; // filled in
};

// control::blend_profile_grey and its neighbours.
struct profile_query {
    int64_t reserved;
    int32_t family; // filled in
    int32_t index;  // filled in, -1 for none
};

// control::profile_details
struct profile_details {
    const uint8_t* bytes; // filled in
    int32_t length;       // filled in
    int32_t family;       // filled in
    int32_t index;        // -2: there is none of this number
};

// control::mask_hook: colorants that somebody adds to every colour and image that is converted. The sender keeps the
// record until it sends null.
struct cms_colour_hook {
    // Sets the added colorants' values in `values`: `count` pixels over output->dn_names, 16-bit levels of a colour or
    // samples (inks) of 8 or 16 bits.
    rip_status (*converted)(rip_context*, void* user, const colour_record* source, colour_record* output, void* values,
                            bool samples, int64_t count, int bits);
    int32_t name_count;
    const ps_value* names;
    void* user;
};

// Sets up the colour management of the chain from the ProfileSetup of setpagedevice's keys. `separates`: the device
// takes colorants by name. `converts`: colours reach the device as these many colorants of its own, by the profile
// given as OutputFinal; 0 or less: as process colours.
rip_status cms_setup_from_request(rip_context* ctx, ps_dict* keys, int32_t& converts);

} // namespace rip
