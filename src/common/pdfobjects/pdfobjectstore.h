// The numbered objects of a document or a page, which references name.
#pragma once

#include "common/pdfobjects/pdfobject.h"

namespace DrunVexa {

// No lock of its own: its owner serialises access. Unknown references throw errPDFObjectNotFound where they are
// resolved and errUndefined elsewhere.
class IPDFObjectStore : public DIZ::IRCObject {
public:
    // Stores that are made from the same source share its id.
    static shared_ptr<IPDFObjectStore> create(DIZ::IEDLClassFactory* factory, int64_t sourceId);
    // With a fresh id and an empty dictionary as root.
    static shared_ptr<IPDFObjectStore> createWithRoot(DIZ::IEDLClassFactory* factory);

    virtual shared_ptr<IPDFObjectStore> clone() = 0;
    virtual shared_ptr<IPDFFarReference> getRootReference() = 0;
    virtual shared_ptr<IPDFObject> getRoot() = 0;
    virtual bool hasObject(const shared_ptr<IPDFObject>& reference) = 0;
    // What is no reference comes back as it is.
    virtual shared_ptr<IPDFObject> resolve(const shared_ptr<IPDFObject>& object) = 0;
    // Replaces an array that holds references by one that holds their objects.
    virtual void resolveArray(shared_ptr<IPDFArray>& array) = 0;
    // A container marks the numbered object that holds it.
    virtual void markDirty(const shared_ptr<IPDFObject>& object) = 0;
    virtual void markRootDirty() = 0;
    virtual shared_ptr<IPDFReference> newReference() = 0;
    virtual void setObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFReference>& reference,
                           bool dirty) = 0;
    virtual shared_ptr<IPDFReference> addObject(const shared_ptr<IPDFObject>& object) = 0;
    virtual shared_ptr<IPDFFarReference> getFarReference(const shared_ptr<IPDFReference>& reference) = 0;
};

class CObjectStore : public IPDFObjectStore {
public:
    // A null reference is given the next number.
    virtual void addReference(shared_ptr<IPDFReference>& reference) = 0;
    // A null reference: a root without a number.
    virtual void setRoot(const shared_ptr<IPDFObject>& object, shared_ptr<IPDFReference> reference) = 0;
    virtual bool hasRoot() const = 0;
    virtual bool isDirty(const shared_ptr<IPDFObject>& reference) = 0;
    virtual bool isRootDirty() = 0;
    virtual void clearRootDirty() = 0;
    virtual bool hasUnnumberedRoot() const = 0;
    virtual int64_t getSourceId() const = 0;
    // In the order of their numbers; objects may be null.
    using ObjectCallback = void (*)(void* context, const CPDFFarReference& identity,
                                    const shared_ptr<IPDFObject>& object, bool dirty);
    virtual void forEachObject(ObjectCallback callback, void* context) = 0;

    static shared_ptr<IPDFObjectStore> findStoreWithRoot(const shared_ptr<IPDFReference>& reference,
                                                         const DIZ::CEDLVector<shared_ptr<IPDFObjectStore>>& stores);
};

} // namespace DrunVexa
