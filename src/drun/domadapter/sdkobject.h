// These functions make SDK objects into operands of the engine.
#pragma once

#include "controller/ircobject.h"
#include "rip/kernel/context.h"

namespace DIZ {

// Pushes a new reference to the object onto the operand stack. The instance's configuration must name releaseSDKObject
// for objects of type user1.
rip::rip_status pushSDKObject(rip::rip_context* ctx, IRCObject* object);
// Returns null for any other value.
IRCObject* getSDKObject(rip::ps_value value);
bool releaseSDKObject(rip::rip_context* ctx, rip::ps_object* object);

} // namespace DIZ
