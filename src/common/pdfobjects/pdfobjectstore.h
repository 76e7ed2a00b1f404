// An object store holds the indirect objects of a document or a page, which references name by number.
#pragma once

#include "common/pdfobjects/pdfobject.h"
#include "controller/uniqueid.h"

#include <set>

namespace DrunVexa {

// A store has no lock; its owner serialises access. An unknown reference throws errPDFObjectNotFound where it is
// resolved, and errUndefined elsewhere. An object is dirty when it has changed, so that an incremental update must
// write it.
class IPDFObjectStore : public DIZ::IRCObject {
public:
    // Stores that are made from the same source share its id.
    static shared_ptr<IPDFObjectStore> create(DIZ::IEDLClassFactory* factory, int64_t sourceId);
    // Makes a store with a fresh source id and an empty dictionary as its root.
    static shared_ptr<IPDFObjectStore> createWithRoot(DIZ::IEDLClassFactory* factory);

    virtual shared_ptr<IPDFObjectStore> clone() = 0;
    virtual shared_ptr<IPDFFarReference> getRootReference() = 0;
    virtual shared_ptr<IPDFObject> getRoot() = 0;
    virtual bool hasObject(const shared_ptr<IPDFObject>& reference) = 0;
    // An object that is not a reference is returned as it is.
    virtual shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) = 0;
    // Replaces an array that holds references by one that holds their objects.
    virtual void resolveArray(shared_ptr<IPDFArray>& array) = 0;
    // Takes a reference or a container. A container marks the indirect object that holds it.
    virtual void markDirty(const shared_ptr<IPDFObject>& object) = 0;
    virtual void markRootDirty() = 0;
    virtual shared_ptr<IPDFReference> newReference() = 0;
    virtual void setObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFReference>& reference,
                           bool dirty) = 0;
    virtual shared_ptr<IPDFReference> addObject(const shared_ptr<IPDFObject>& object) = 0;
    virtual shared_ptr<IPDFFarReference> getFarReference(const shared_ptr<IPDFReference>& reference) = 0;
};

// Objects that several stores have alike, which never change. A store takes a copy of its own of each one that somebody
// asks for, so sharing them shows only in time and memory.
class CSharedObjects : public DIZ::IRCObject {
public:
    const uint64_t id = DIZ::dizNewUniqueID(); // An address may serve again.
};

// These are the further operations that the document layer needs. Every store has them.
class CObjectStore : public IPDFObjectStore {
public:
    // Reserves the reference's number. A null reference is set to the next free number.
    virtual void addReference(shared_ptr<IPDFReference>& reference) = 0;
    // With a null reference, the root has no number.
    virtual void setRoot(const shared_ptr<IPDFObject>& object, shared_ptr<IPDFReference> reference) = 0;
    virtual bool hasRoot() const = 0;
    virtual bool isDirty(const shared_ptr<IPDFObject>& reference) = 0;
    virtual bool isRootDirty() = 0;
    virtual void clearRootDirty() = 0;
    virtual bool hasUnnumberedRoot() const = 0;
    virtual int64_t getSourceId() const = 0;
    // The callback gets the store's own objects in the order of their numbers, and then the shared ones. The object of
    // a number that is only reserved is null. Shared objects whose id is in the set are passed over, and others enter
    // it.
    using ObjectCallback = void (*)(void* context, const CPDFFarReference& identity,
                                    const shared_ptr<IPDFObject>& object, bool dirty);
    virtual void forEachObject(ObjectCallback callback, void* context, std::set<uint64_t>* known = nullptr) = 0;

    virtual size_t countOwnObjects() const = 0;
    // Makes the source's objects shared, all but the root, and returns them for other stores of the same source.
    virtual shared_ptr<const CSharedObjects> shareObjects() = 0;
    // The store takes part in the objects if the reference names one of them that is not null. What it has already
    // stays as it is.
    virtual bool takePartIn(const shared_ptr<const CSharedObjects>& objects,
                            const shared_ptr<IPDFReference>& reference) = 0;

    static shared_ptr<IPDFObjectStore> findStoreWithRoot(const shared_ptr<IPDFReference>& reference,
                                                         const DIZ::CEDLVector<shared_ptr<IPDFObjectStore>>& stores);
};

} // namespace DrunVexa
