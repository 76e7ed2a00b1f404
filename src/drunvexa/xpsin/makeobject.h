// Objects of the page model, made through the class factory.
#pragma once

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "dom/domclassid.h"

namespace DIZ {

// Never returns null. It throws errUndefined if the class is missing or refuses the record.
template<class T>
shared_ptr<T> makeObject(IEDLClassFactory* factory, const CClassID& classID, CClassParams* record = nullptr) {
    shared_ptr<T> object = createInstance<T>(factory, classID);
    if (!object || (record && !object->init(record)))
        throwError(errUndefined);
    return object;
}

} // namespace DIZ
