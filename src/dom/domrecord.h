// Objects that are their record.
#pragma once

#include "controller/edlclassfactory.h"

namespace DIZ {

// T: the interface, with its record T::Data. A copy shares what the record refers to.
template<class T> class CDOMRecordObject : public T {
public:
    using Data = typename T::Data;
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (record)
            m_data = *record;
        return record;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(this->getClassID()) : nullptr;
        return copy && copy->init(&m_data);
    }

protected:
    Data m_data;
};

} // namespace DIZ
