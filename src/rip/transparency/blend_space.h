// Colour spaces in which groups are blended, and how pixels come into them and leave.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <span>
#include <vector>

namespace rip {

struct blend_space;
struct comp_buffer;
struct dev_node;
struct image_record;
struct trans_image;
struct trans_state;

// Values are 16-bit blend values, multiplied by their alpha; pixels come in runs of at most 1024.
struct blend_space_ops {
    // The gstate's device colour times alpha; true when some channel is left unpainted.
    bool (*current_colour)(rip_context*, trans_state*, uint16_t* values, uint32_t alpha);
    rip_status (*image_row8)(rip_context*, trans_state*, image_record*, trans_image*, uint8_t* out);
    rip_status (*image_row16)(rip_context*, trans_state*, image_record*, trans_image*, uint16_t* out);
    rip_status (*to_device)(rip_context*, int32_t count, trans_state*, const blend_space* from, const uint16_t* values,
                            const blend_space* to, int32_t* out, uint32_t alpha, bool undercolour);
    rip_status (*set_device_colour)(rip_context*, trans_state*, const uint16_t* pixel);
    rip_status (*send_rows8)(rip_context*, comp_buffer*, trans_image*, int32_t channels, dev_node*);
    rip_status (*send_rows16)(rip_context*, comp_buffer*, trans_image*, int32_t channels, dev_node*);
    rip_status (*from_device)(rip_context*, int32_t count, trans_state*, const blend_space* from, const int32_t* values,
                              const blend_space* to, uint16_t* out, uint32_t alpha);
    int32_t (*luminosity)(rip_context*, const uint16_t* pixel, uint32_t alpha); // 0 when alpha is 0
};

struct blend_space {
    blend_space* next;
    int32_t components;       // process channels: 1 gray, 3 RGB, 4 CMYK, or more
    uint32_t word;            // bits that go into colour words
    std::vector<uint8_t> key; // of spaces that came with the document: a profile
    int32_t id;               // in the device's colour conversions; -2: built in
    int32_t parent_id;        // an equal earlier space; -1: none
    const blend_space_ops* ops;
};

} // namespace rip
