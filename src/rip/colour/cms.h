// Colour management as the devices see it: the page's ICC profiles, and requests to convert samples between them.
#pragma once

#include "rip/colour/colour.h"
#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace rip {

struct ps_dict;
struct cms_profile;   // an opened profile
struct cms_transform; // from one profile to another

// Numbers of entries in the profile table count from 1; below 1 means none.
struct cms_transform_entry {
    int32_t destination;
    int32_t bpc_mode;
    ps_value intent;
    std::shared_ptr<cms_transform> transform;
};

struct cms_profile_entry {
    int32_t family = 0;        // components: 1 grey, 3, 4 CMYK, 5 to 15
    std::vector<uint8_t> data; // profiles that came with the document
    std::string name;          // profiles named by the set-up
    std::shared_ptr<cms_profile> profile;
    std::vector<cms_transform_entry> transforms;
    uint32_t device_class = 0, colour_space = 0, pcs = 0; // ICC signatures
    int32_t link_source = -1, link_destination = -1;      // device links: the conversion they replace
};

struct cms_profile_table {
    bool valid = false; // the set-up succeeded
    std::vector<cms_profile_entry> entries;
    int32_t named_count = 0; // the first ones; those above belong to the current page
    int32_t bpc_mode = 0;    // black-point compensation: 0 default, 1 off, 2 on
    int32_t link_count = 0;
    struct family_profiles {
        int32_t grey = -1, rgb = -1, cmyk = -1;
    } output, input, image, blend, saved; // `saved`: the input and image defaults before a document replaced them
    family_profiles saved_image;
    bool has_saved = false;
    int32_t output_final = -1, xyz = -1;
    int32_t final_components = 0;
    std::string final_name;
    int32_t current_output = -1; // chosen at page set-up
    bool busy = false;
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

// control::mask_hook: told of colours and samples that were converted into separations.
struct cms_colour_hook {
    rip_status (*converted)(rip_context*, void* user, const colour_record* source, colour_record* output, void* values,
                            bool samples, int64_t count, int bits);
    rip_status (*colorants)(rip_context*, void* user, colour_record* output);
    int32_t name_count;
    ps_value* names; // count as output colorants
    void* user;
};

// Sets up the colour management of the chain from the ProfileSetup of setpagedevice's keys. `separates`: the device
// takes colorants by name. `converts`: how many conversions it does itself, -1 without colour management.
rip_status cms_setup_from_request(rip_context* ctx, ps_dict* keys, bool separates, int32_t& converts);

} // namespace rip
