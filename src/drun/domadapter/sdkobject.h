// These functions hand SDK objects to the engine: as operands, or in control requests.
#pragma once

#include "controller/ircobject.h"
#include "rip/graphics/adapterrequests.h"
#include "rip/kernel/context.h"

namespace DIZ {

// Pushes a new reference to the object onto the operand stack. The instance's configuration must name releaseSDKObject
// for objects of type user1.
rip::rip_status pushSDKObject(rip::rip_context* ctx, IRCObject* object);
// Returns null for any other value.
IRCObject* getSDKObject(rip::ps_value value);
bool releaseSDKObject(rip::rip_context* ctx, rip::ps_object* object);

// The engine knows the objects in its requests by a type of its own.
inline rip::sdk_object* toEngine(IRCObject* object) { return reinterpret_cast<rip::sdk_object*>(object); }
inline IRCObject* fromEngine(rip::sdk_object* object) { return reinterpret_cast<IRCObject*>(object); }

} // namespace DIZ
