// The files of the page device share these functions. page.h has what other code uses.
#pragma once

#include "rip/graphics/pagerecord.h"

namespace rip {

// Copies the dictionary and its record; the paths and counters start anew. Returns null when memory is short.
ps_owner<ps_dict*> page_dict_copy(rip_context* ctx, const ps_dict* source);

// Sets errorinfo to [key value] and returns configurationerror.
rip_status page_key_error(rip_context* ctx, ps_value key, ps_value value);
// A key whose value is null counts as absent.
bool page_key_absent(const ps_dict* dict, ps_value key);

// These read into the record what the dictionary asks of the medium, and what it asks of the output.
rip_status pd_parse_request(rip_context* ctx, const ps_dict* dict, page_params* page);
rip_status pd_parse_output_keys(rip_context* ctx, ps_dict* dict, page_params* page);
// Returns true if new SeparationColorNames make the page's SeparationOrder void: on a page that has no process
// colorants, and on one that puts out all its plates, as it then goes on to do.
bool pd_names_void_order(rip_context* ctx, const page_params& page, ps_value new_names);
// Fills a new device's dictionary with what its record implies. Keys that it has already are kept.
rip_status pd_device_defaults(rip_context* ctx, ps_dict* dict, page_params* page);
// Makes the record's `sources` from an InputAttributes dictionary.
rip_status pd_read_sources(rip_context* ctx, const ps_dict* attributes, page_params* page);

// Returns the policy that the dictionary has for a key: 0 is an error, 1 ignores the key, 2 asks the host. PageSize has
// more.
int32_t pd_policy(const ps_dict* dict, ps_value key);
// Tells whether a key whose value can't be met is to be ignored.
bool pd_may_ignore(rip_context* ctx, const ps_dict* dict, ps_value key, ps_value value);
// Chooses the medium, and sets media_position and page_size. `old` is the previous device's record. `report` collects
// the policies that were applied. Both may be null.
rip_status pd_select_medium(rip_context* ctx, ps_dict* dict, page_params* page, const page_params* old,
                            ps_dict* report);
// Looks the dictionary's OutputType up in its OutputAttributes.
rip_status pd_select_output(rip_context* ctx, ps_dict* dict, ps_dict* report);
// Makes the current cell of a signature the initial clip, also in the saved states that have the old one.
rip_status pd_clip_to_cell(rip_context* ctx, page_params* page);

} // namespace rip
