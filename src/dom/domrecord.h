// Helpers for the classes whose whole state is their parameter record.
#pragma once

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"

namespace DIZ {

// Throws errBadArguments, located at the caller, unless the condition holds.
inline void requireArgument(bool isValid, ErrorSite site = errBadArguments) {
    if (!isValid)
        throwErrorAt(site, {});
}

// Implements init: copies the parameters into the state. Returns false if they are a record of another type.
template<class Data> bool takeRecord(Data& state, const CClassParams* params) {
    const auto* record = dynamic_cast<const Data*>(params);
    if (record)
        state = *record;
    return record;
}

// Implements clone: the factory makes another object of the class, which is then initialised from the record.
inline bool cloneFromRecord(const CClassID& classID, CClassParams& record, shared_ptr<IEDLObject>& copy,
                            IEDLClassFactory* factory) {
    copy = factory ? factory->createObject(classID) : nullptr;
    return copy && copy->init(&record);
}

// Implements init and clone for the interface T, whose record is T::Data. A clone shares what the record refers to.
template<class T> class CDOMRecordObject : public T {
public:
    using Data = typename T::Data;

    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneFromRecord(this->getClassID(), m_data, copy, factory);
    }

protected:
    Data m_data;
};

} // namespace DIZ
