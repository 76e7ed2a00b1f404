// Resources: objects that stand for external data. Two templates hold what all their classes share.
#pragma once

#include "dom/domrecord.h"
#include "dom/domtypes.h"

#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/streams/edlstream.h"

namespace DIZ {

class IDOMResource : public IEDLObject {
public:
    // A copy of the stream with a position of its own; null without a stream.
    virtual shared_ptr<IInputStream> getStream() = 0;
    virtual void setStream(const shared_ptr<IInputStream>& stream) = 0;
    // In bytes; 0 where the maker couldn't tell. setStream doesn't change it.
    virtual int64_t getLength() const = 0;
    // The resource's part name in a package, where it has one.
    virtual CEDLString getName() const = 0;
    virtual void setName(const CEDLString& name) = 0;
};

// The first fields of every resource's record.
struct CDOMResourceData : public CClassParams {
    CEDLString name;
    shared_ptr<IInputStream> stream;
    int64_t length = 0;
};

// T: a resource's interface with its record T::Data, which is the object's state. The lock comes before those of the
// resources it is made from.
template<class T> class CDOMResourceImpl : public T {
public:
    // Called by the create function. The factory outlives the object.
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
    // Folds the resource's content hash into the state. It is computed once, by computeHash.
    bool hashResource(uint64_t& state) {
        CEDLLock lock(m_lock);
        if (!m_hash && !computeHash(m_hash))
            m_hash = 0;
        if (!m_hash)
            return false;
        state = m_hash;
        return true;
    }
    // From a state of 0. The name has no part in it.
    virtual bool computeHash(uint64_t& state) { return hashStream(state); }
    bool hashStream(uint64_t& state) {
        shared_ptr<IInputStream> stream = getStream();
        return stream && stream->hash(state);
    }

    mutable CEDLCriticalSection m_lock;
    typename T::Data m_data;
    IEDLClassFactory* m_factory = nullptr;
    uint64_t m_hash = 0; // 0: not computed
};

} // namespace DIZ
