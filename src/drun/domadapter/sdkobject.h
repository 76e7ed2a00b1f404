// SDK objects as operands of the engine.
#pragma once

#include "controller/ircobject.h"
#include "rip/kernel/context.h"

namespace DIZ {

// A reference of its own goes onto the operand stack. The instance's configuration names releaseSDKObject for objects
// of type user1.
rip::rip_status pushSDKObject(rip::rip_context* ctx, IRCObject* object);
// Null for other values.
IRCObject* getSDKObject(rip::ps_value value);
bool releaseSDKObject(rip::rip_context* ctx, rip::ps_object* object);

} // namespace DIZ
