// The page device: what the interpreter asks of it, and what output devices are installed with.
#pragma once

#include "rip/graphics/pagerecord.h"
#include "rip/graphics/path.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/value.h"
#include "rip/raster/pageoutput.h"
#include "rip/tables.h"

#include <cstdint>

namespace rip {

struct dev_class;
struct gstate;

// Makes a dictionary of this capacity with an empty record. Returns null when memory is short.
ps_owner<ps_dict*> page_dict_new(rip_context* ctx, uint32_t capacity);
bool page_params_release(rip_context* ctx, ps_object* object);

// Pushes the frame that leaves the current page device for that of a saved state, and then calls `install`. The frame
// holds a reference to `argument`, which may be null.
rip_status pd_leave(rip_context* ctx, device_install* install, ps_object* argument, const gstate& target);
// Computes the default matrix and makes it the current CTM.
rip_status pd_default_matrix(rip_context* ctx, page_params* page);
// Computes device_box and imageable_box.
rip_status pd_device_box(rip_context* ctx, page_params* page);
// Computes placement_matrix, and from it the CTM of every state that has this record.
rip_status pd_placement(rip_context* ctx, page_params* page);
rip_status pd_initclip(rip_context* ctx);
// Gives the current page's ImagingBBox in pixels, but not rounded to them. Returns false if it leaves out nothing.
bool pd_imaging_box(const rip_context& ctx, device_box& box);

// Gives the page a new budget of work, which grows with its pixels and with the input that describes it. If the page is
// one of several pictures that share a budget, `pixels` makes room for all of them in place of its own.
void pd_begin_work(rip_context* ctx, int64_t input_bytes = 0, uint64_t pixels = 0);

// Starts a page: tells the chain the transfer and the halftone, and erases the whole raster.
rip_status dev_open_chain(rip_context* ctx);
// Erases only the imageable area, which is one cell of a signature.
rip_status dev_erase_page(rip_context* ctx);

// ----- output devices

// OutputDevice names an output type, and its options follow after semicolons. The open function pushes the device's
// chain and sets the callbacks of "@page". It returns configurationerror when the options make no sense.
struct output_type {
    const char* name;
    rip_status (*open)(rip_context*, const char* options);
};
// rip/tables.cpp defines this list, which ends with null. Each of its tables ends with an empty row.
extern const output_type* const output_type_tables[];
extern const output_type raster_output_types[], reduced_output_types[], dither_output_types[], plates_output_types[];

extern const dev_class page_device, dither_device, pagefront_device, plates_device;
extern const operator_row page_operators[];

// Replaces the chain by "@page", which paints marks as they come, and pushes the filters in front of it. Their list
// ends with null, and the last one becomes the head. callbacks.close frees `job`, also after an error.
rip_status pd_output_install(rip_context* ctx, const output_callbacks& callbacks, void* job,
                             const char* const* filters);
rip_status pd_install_device(rip_context* ctx, ps_dict* request);

} // namespace rip
