// Between the files of the page device: see page.h for what others use.
#pragma once

#include "rip/graphics/page.h"

namespace rip {

// The dictionary and its record, ready for changes; paths and counters start anew. Null: out of memory.
ps_dict* page_dict_copy(rip_context* ctx, const ps_dict* source);

// errorinfo [key value], and configurationerror.
rip_status page_key_error(rip_context* ctx, ps_value key, ps_value value);
bool page_key_absent(const ps_dict* dict, ps_value key); // or null

// What the dictionary asks of the medium, and of the output.
rip_status pd_parse_request(rip_context* ctx, const ps_dict* dict, page_params* page);
rip_status pd_parse_output_keys(rip_context* ctx, ps_dict* dict, page_params* page);
// What the device's record implies for a dictionary that doesn't say otherwise.
rip_status pd_device_defaults(rip_context* ctx, ps_dict* dict, page_params* page);
// `sources` from the dictionary's InputAttributes.
rip_status pd_read_sources(rip_context* ctx, const ps_dict* attributes, page_params* page);

// The policy for a key that can't be met: 0 error, 1 ignore, 2 ask; PageSize has more.
int32_t pd_policy(const ps_dict* dict, ps_value key);
// Chooses the medium: media_position and page_size. `old` is the previous device's record, or null.
rip_status pd_select_medium(rip_context* ctx, ps_dict* dict, page_params* page, const page_params* old,
                            ps_dict* report);
// Looks the dictionary's OutputType up in its OutputAttributes.
rip_status pd_select_output(rip_context* ctx, ps_dict* dict, ps_dict* report);
// Makes the current cell of a signature the initial clip, also in the saved states that have the old one.
rip_status pd_clip_to_cell(rip_context* ctx, page_params* page);

} // namespace rip
