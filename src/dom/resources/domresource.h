// Resources are objects that stand for external data. This file has their interface and their base class.
#pragma once

#include "dom/domrecord.h"
#include "dom/domtypes.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/streams/edlstream.h"

namespace DIZ {

class IDOMResource : public IDOMHashable {
public:
    // Returns a clone of the stream, which has a read position of its own, or null if there is no stream.
    virtual shared_ptr<IInputStream> getStream() = 0;
    virtual void setStream(const shared_ptr<IInputStream>& stream) = 0;
    // The length is in bytes, and 0 if the resource's maker didn't know it. setStream doesn't change it.
    virtual int64_t getLength() const = 0;
    // The name is the resource's part name, if it came from a package.
    virtual CEDLString getName() const = 0;
    virtual void setName(const CEDLString& name) = 0;
};

// Every resource's record begins with these fields.
struct CDOMResourceData : public CClassParams {
    CEDLString name;
    shared_ptr<IInputStream> stream;
    int64_t length = 0;
};

// T is the resource's interface, and its record T::Data is the object's state. A resource's lock is taken before the
// locks of the resources that it is made from.
template<class T> class CDOMResourceImpl : public T {
public:
    // The create function calls this. The factory outlives the object.
    void setFactory(IEDLClassFactory* factory) {
        m_factory = factory;
        m_hash = 0;
    }

    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<typename T::Data*>(params);
        if (!record)
            return false;
        CEDLLock lock(m_lock);
        m_data = *record;
        m_hash = 0;
        return true;
    }

    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        CEDLLock lock(m_lock);
        return cloneFromRecord(this->getClassID(), m_data, copy, factory);
    }

    shared_ptr<IInputStream> getStream() override {
        CEDLLock lock(m_lock);
        if (!m_data.stream)
            return nullptr;
        auto copy = cloneInputStream(m_data.stream, m_factory);
        if (!copy)
            throwError(errGeneral, "Unable to clone resource stream");
        return copy;
    }
    void setStream(const shared_ptr<IInputStream>& stream) override {
        CEDLLock lock(m_lock);
        m_data.stream = stream;
        m_hash = 0;
    }
    int64_t getLength() const override {
        CEDLLock lock(m_lock);
        return m_data.length;
    }
    CEDLString getName() const override {
        CEDLLock lock(m_lock);
        return m_data.name;
    }
    void setName(const CEDLString& name) override {
        CEDLLock lock(m_lock);
        m_data.name = name;
    }

protected:
    // Sets the state to the resource's content hash, which computeHash computes once.
    bool hashResource(uint64_t& state) {
        CEDLLock lock(m_lock);
        if (!m_hash && !computeHash(m_hash))
            m_hash = 0;
        if (!m_hash)
            return false;
        state = m_hash;
        return true;
    }
    // Computes the content hash, starting from a state of 0. The resource's name isn't part of it.
    virtual bool computeHash(uint64_t& state) { return hashStream(state); }
    bool hashStream(uint64_t& state) {
        shared_ptr<IInputStream> stream = getStream();
        return stream && stream->hash(state);
    }

    mutable CEDLCriticalSection m_lock;
    typename T::Data m_data;
    IEDLClassFactory* m_factory = nullptr;
    uint64_t m_hash = 0; // It is 0 until it has been computed.
};

} // namespace DIZ
