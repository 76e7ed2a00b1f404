// Copies objects of an open PDF document into stores of their own, which live on without the file.
#pragma once

#include "drunvexa/optionalcontent.h"
#include "drunvexa/pdfdoc/attempt.h"
#include "drunvexa/pdfdoc/packing/copyrules.h"
#include "drunvexa/pdfdoc/pdfobjectsource.h"
#include "common/pdfobjects/pdfobjectstore.h"
#include "controller/messages/progressmonitor.h"

#include "controller/edlerror.h"

#include <deque>
#include <map>

namespace DrunVexa {

class IDrunVexa;
class IOutputIntent;

// Copies keep their object numbers. Nothing here recurses by the depth of what a file holds.
class CObjectStoreUnpackerCommon {
public:
    virtual ~CObjectStoreUnpackerCommon();

    // Of the document's catalogue or of a page. What is no dictionary is left out.
    std::vector<shared_ptr<IOutputIntent>> unpackOutputIntents(const shared_ptr<IPDFObject>& value);

protected:
    using Descriptor = IIndependentCopyDescriptor;

    // Identity: the id of the document's object stores. It names the document in far references.
    CObjectStoreUnpackerCommon(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                               const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity);

    // The reference that a copy holds instead of another copy of the object; null: it has to be copied.
    virtual shared_ptr<IPDFObject> findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                                    const shared_ptr<IPDFObjectStore>& target);
    // True: the object isn't copied, nor what it leads to. A far reference names it.
    virtual bool staysOutside(const IPDFObject& /*object*/) { return false; }
    // The store that gets the object. Another one than the target will have it as its root.
    virtual shared_ptr<IPDFObjectStore> selectTargetStore(const shared_ptr<IPDFObject>& /*object*/,
                                                          const shared_ptr<IPDFObjectStore>& target) {
        return target;
    }

    // Follow: what references name is copied, too; else they are kept, and the store has a null for each.
    // Independent: a copy that another store has doesn't do.
    shared_ptr<IPDFObject> unpackObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                                        bool follow = true, bool independent = false,
                                        const Descriptor* descriptor = nullptr);
    void unpackAsRoot(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                      const Descriptor* descriptor = nullptr);
    // Nothing happens when the source has no such entry.
    void unpackEntry(IPDFDictionary& target, const IPDFDictionary& source, const CEDLString& key,
                     const shared_ptr<IPDFObjectStore>& store, bool follow = true);
    // All entries but those of the list.
    void unpackOtherEntries(IPDFDictionary& target, const IPDFDictionary& source,
                            const shared_ptr<IPDFObjectStore>& store,
                            std::initializer_list<std::string_view> exceptions);

    // Numbers the object in the store as the document does, and remembers where it is.
    void enter(const shared_ptr<IPDFReference>& reference, const shared_ptr<IPDFObject>& object,
               const shared_ptr<IPDFObjectStore>& store);
    shared_ptr<IPDFObjectStore> createStore() const;
    shared_ptr<IPDFDictionary> createDictionary() const;
    // With an empty dictionary as its root, under the document's reference when the value is one.
    shared_ptr<IPDFDictionary> createRoot(const shared_ptr<IPDFObjectStore>& store,
                                          const shared_ptr<IPDFObject>& value);
    void checkAbort() const;

    static uint64_t keyOf(const CPDFReference& reference) {
        return uint64_t(reference.objectNumber) << 32 | reference.generation;
    }

    // Lends the source to an unpacker that outlives it.
    class CSourceInUse {
    public:
        CSourceInUse(shared_ptr<IPdfObjectSource>& place, const shared_ptr<IPdfObjectSource>& source) : m_place(place) {
            m_place = source;
        }
        ~CSourceInUse() { m_place.reset(); }

    private:
        shared_ptr<IPdfObjectSource>& m_place;
    };

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IAbort> m_abort; // or null
    shared_ptr<IPdfObjectSource> m_source;
    const int64_t m_documentIdentity;
    std::map<uint64_t, shared_ptr<IPDFObjectStore>> m_storeOfCopy; // by the document's reference

private:
    struct CItem;
    using Queue = std::deque<CItem>;

    shared_ptr<IPDFObject> unpackReference(const shared_ptr<IPDFReference>& reference, bool follow,
                                           const shared_ptr<IPDFObjectStore>& store, Queue& queue, bool independent,
                                           const Descriptor* descriptor);
    shared_ptr<IPDFObject> copyArray(const CItem& item, const shared_ptr<IPDFObjectStore>& store, bool follow,
                                     Queue& queue);
    shared_ptr<IPDFObject> copyDictionary(const CItem& item, const shared_ptr<IPDFObjectStore>& store, bool follow,
                                          Queue& queue);
    shared_ptr<IPDFObject> copyTree(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                                    bool follow, bool independent, const Descriptor* descriptor);

    const shared_ptr<IPDFObject> m_nullPlaceholder = IPDFNull::create();
    // Roots of stores that references led to: copied after what holds the references.
    struct CPendingRoot {
        shared_ptr<IPDFObject> object;
        shared_ptr<IPDFReference> reference;
        shared_ptr<IPDFObjectStore> store;
    };
    std::deque<CPendingRoot> m_pendingRoots;
};

bool isAnnotation(IPdfObjectSource& source, const IPDFDictionary& dictionary);

} // namespace DrunVexa
