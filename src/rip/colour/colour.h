// What a colour space means for a colour, and how colours are set and derived.
#pragma once

#include "rip/graphics/colour.h"
#include "rip/kernel/value.h"

#include <array>
#include <cstdint>
#include <span>

namespace rip {

// Returns the code of a colour space, or -1 when the value is no colour space.
int cspace_classify(rip_context* ctx, ps_value space);
rip_status cspace_validate(rip_context* ctx, ps_value space, int code);

// These fill in the colorants from the colour's `space`, if it is of their kind.
rip_status colour_separation_setup(rip_context* ctx, colour_record& colour);
rip_status colour_devicen_setup(rip_context* ctx, colour_record& colour);
rip_status colour_set_initial_gray(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode);

// Does for any record what setcolor does: it takes a pattern, an index or components from the stack.
rip_status colour_push_setcolor(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode);

// These set a colour's values and derive its levels. They return `again` when they have pushed a frame that runs a tint
// transform or transfer function and then completes the work.
rip_status colour_set_initial(rip_context* ctx, colour_record& colour, int code, bool overprint);
rip_status colour_set_values(rip_context* ctx, colour_record& colour, std::span<float> values, bool overprint,
                             bool overprint_mode);
// `kind` has the code of the space that `levels` are in, and perhaps colour_derive_only.
rip_status colour_derive_levels(rip_context* ctx, colour_record& colour, uint32_t kind, bool overprint,
                                bool overprint_mode);
// Derives a colour anew from the levels that it has, because something on their way to the devices has changed.
rip_status colour_derive_again(rip_context* ctx, colour_record& colour, bool overprint, bool overprint_mode);
// Call this when a transfer function, black generation or undercolour removal has changed. It rebuilds what follows
// from them and gives the current colour to the device chain again.
rip_status colour_chain_setup(rip_context* ctx);

// These set the current colour as setcolorspace and setcolor do. The third one acts as setgray, setrgbcolor or
// setcmykcolor, according to the number of values.
rip_status colour_set_space(rip_context* ctx, ps_value space);
rip_status colour_set_components(rip_context* ctx, std::span<const float> values);
rip_status colour_set_device(rip_context* ctx, std::span<float> values);

// Gives the current colour a space with this code. Its components are still to be set.
rip_status gs_set_colour_space(rip_context* ctx, ps_value space, uint32_t code);
// Gives the current state the transfer functions that another one had. The answer `again` means that frames must run.
rip_status gs_put_transfers(rip_context* ctx, const std::array<ps_value, 4>& procedures);

// Prepares the chain's converters for a colour: the tables of transfer functions, black generation and undercolour
// removal. It returns `again` when procedures have to run first; the record must stay where it is until then.
rip_status image_colour_install(rip_context* ctx, colour_record& colour);

// Looks up the spaces that device colours stand for under UseCIEColor: DefaultGray, DefaultRGB and DefaultCMYK.
void colour_reset_default_spaces(rip_context* ctx);

// True when the device paints the colorant itself, so that the alternate space isn't needed.
bool colour_colorant_renderable(rip_context* ctx, ps_value name);
// True if the page device lists the ink, which then has its plate to itself, even if that is called like one of the
// device's lights.
bool colour_colorant_is_listed(const rip_context* ctx, ps_value name);
// True for the colorants of the page's process model, and for All and None.
bool colour_colorant_is_process(rip_context* ctx, ps_value name);

} // namespace rip
