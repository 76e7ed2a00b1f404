/*
 * Wraps a counted object in an engine value of type user1, which owns one reference from
 * pushSDKObject until releaseSDKObject gives it back.
 */
#include "drun/domadapter/sdkobject.h"

#include "rip/kernel/vm.h"

#include <utility>

namespace DIZ {
namespace {

struct SDKObject : rip::ps_object {
    IRCObject* object; // counted
};

} // namespace

rip::rip_status pushSDKObject(rip::rip_context* ctx, IRCObject* object) {
    rip::ps_object* made = rip::vm_alloc(ctx, rip::type_user1, sizeof(SDKObject), 0);
    if (!made)
        return rip::rip_status::VMerror;
    object->addRef();
    static_cast<SDKObject*>(made)->object = object;
    const rip::rip_status status = ps_push(ctx, made);
    // After a failed push the wrapper still belongs to this function, and with it the reference
    // taken above.
    if (failed(status))
        rip::ps_unref(ctx, made);
    return status;
}

IRCObject* getSDKObject(rip::ps_value value) {
    return value.is_object(rip::type_user1) ? value.as<SDKObject>()->object : nullptr;
}

bool releaseSDKObject(rip::rip_context*, rip::ps_object* object) {
    // Null stays behind, so a second call releases nothing.
    if (IRCObject* held = std::exchange(static_cast<SDKObject*>(object)->object, nullptr))
        held->release();
    return false; // the engine frees the value
}

} // namespace DIZ
