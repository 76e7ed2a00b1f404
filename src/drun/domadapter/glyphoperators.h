// These operators connect the engine's fonts with those of the page model.
#pragma once

#include "rip/kernel/context.h"

namespace DIZ::domadapter {

rip::rip_status registerGlyphOperators(rip::rip_context* ctx);

} // namespace DIZ::domadapter
