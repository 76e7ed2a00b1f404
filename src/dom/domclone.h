// Cloning of shared objects, and casts that follow a look at an object's type code.
#pragma once

#include "controller/edlerror.h"
#include "controller/edlobject.h"

namespace DIZ {

// Clones a brush, colour, geometry or similar object. Throws errUndefined if that fails.
template<class T> shared_ptr<T> cloneObject(T& object, IEDLClassFactory* factory) {
    shared_ptr<IEDLObject> copy;
    shared_ptr<T> result = object.clone(copy, factory) ? dynamicCast<T>(copy) : nullptr;
    if (!result)
        throwError(errUndefined);
    return result;
}

// Casts without a run-time check. The object must be a T or null.
template<class T, class U> shared_ptr<T> staticCast(const shared_ptr<U>& source) {
    return shared_ptr<T>(static_cast<T*>(source.get()));
}

} // namespace DIZ
