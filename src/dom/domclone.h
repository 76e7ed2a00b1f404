// Copies of shared objects, and casts after a look at an object's type.
#pragma once

#include "controller/edlerror.h"
#include "controller/edlobject.h"

namespace DIZ {

// A copy of a brush, a colour, a shape ... that must succeed.
template<class T> shared_ptr<T> cloneObject(T& object, IEDLClassFactory* factory) {
    shared_ptr<IEDLObject> copy;
    shared_ptr<T> result = object.clone(copy, factory) ? dynamicCast<T>(copy) : nullptr;
    if (!result)
        throwError(errUndefined);
    return result;
}

// For an object that is known to be a T, or null.
template<class T, class U> shared_ptr<T> staticCast(const shared_ptr<U>& source) {
    return shared_ptr<T>(static_cast<T*>(source.get()));
}

} // namespace DIZ
