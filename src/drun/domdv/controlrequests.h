// The DOM device's answers to the engine's control requests.
#pragma once

#include "drun/domdv/domdvinstance.h"

#include "rip/graphics/control.h"

#include <optional>

namespace DrunVexa {

// The private data of a DOM device in the engine's chain.
struct CDomDvNode {
    shared_ptr<CDomDevice> device;
    shared_ptr<CDomDvInstance> instance; // It is null before the first page and after the last.
    shared_ptr<CDomDvInstance> around;   // The enclosing instance waits here while a glyph is captured.
    bool suppressMarks = false;          // This is set while the chain erases the page.
};

// There is no answer when the request is for the devices behind the node. SDK exceptions are left to the caller.
std::optional<rip::rip_status> answerRequest(rip::rip_context* ctx, CDomDvNode& node,
                                             const rip::control_request& request);

} // namespace DrunVexa
