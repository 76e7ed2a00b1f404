// An unpacker copies objects of an open PDF document into object stores, which live on without the file.
#pragma once

#include "drunvexa/optionalcontent.h"
#include "drunvexa/pdfdoc/packing/copyrules.h"
#include "drunvexa/pdfdoc/pdfobjectsource.h"
#include "common/pdfobjects/pdfobjectstore.h"
#include "common/pdfobjects/pdfobjecttraits.h"
#include "controller/attempt.h"
#include "controller/messages/progressmonitor.h"

#include <deque>
#include <map>

namespace DrunVexa {

class IDrunVexa;
class IOutputIntent;

// Copies keep their object numbers. Nothing here recurses by the depth of what a file holds.
class CObjectStoreUnpackerCommon {
public:
    virtual ~CObjectStoreUnpackerCommon();

    // Reads the /OutputIntents of the catalogue or of a page. Elements that are not dictionaries are left out.
    std::vector<shared_ptr<IOutputIntent>> unpackOutputIntents(const shared_ptr<IPDFObject>& value);

protected:
    using Descriptor = IIndependentCopyDescriptor;

    // The identity is the id of the document's object stores. It names the document in far references.
    CObjectStoreUnpackerCommon(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                               const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity);

    // Returns a reference to an existing copy of the object, or null if the object still has to be copied.
    virtual shared_ptr<IPDFObject> findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                                    const shared_ptr<IPDFObjectStore>& target);
    // If this returns true, neither the object nor what it leads to is copied, and a far reference names it.
    virtual bool staysOutside(const IPDFObject& /*object*/) { return false; }
    // Chooses the store that receives the object. If that is not the target, the object becomes its root.
    virtual shared_ptr<IPDFObjectStore> selectTargetStore(const shared_ptr<IPDFObject>& /*object*/,
                                                          const shared_ptr<IPDFObjectStore>& target) {
        return target;
    }

    // With follow, the objects that references name are copied too; without it the references are kept, and the store
    // gets a null object for each. With independent, an object is copied even if another store already has it.
    shared_ptr<IPDFObject> unpackObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                                        bool follow = true, bool independent = false,
                                        const Descriptor* descriptor = nullptr);
    void unpackAsRoot(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                      const Descriptor* descriptor = nullptr);
    // Nothing happens when the source has no such entry.
    void unpackEntry(IPDFDictionary& target, const IPDFDictionary& source, const CEDLString& key,
                     const shared_ptr<IPDFObjectStore>& store, bool follow = true);
    // Copies all entries except those in the list. An entry that is damaged is left out.
    void unpackOtherEntries(IPDFDictionary& target, const IPDFDictionary& source,
                            const shared_ptr<IPDFObjectStore>& store,
                            std::initializer_list<std::string_view> exceptions);

    // Counts the points of an annotation that was copied into this store: each has its own in the page model, also
    // where many share one list.
    void keepPoints(IPDFObjectStore& annotation) const;

    // Stores the object under the document's own reference, and remembers which store has it.
    void enter(const shared_ptr<IPDFReference>& reference, const shared_ptr<IPDFObject>& object,
               const shared_ptr<IPDFObjectStore>& store);
    shared_ptr<IPDFObjectStore> createStore() const;
    shared_ptr<IPDFDictionary> createDictionary() const;
    // Makes an empty dictionary the store's root, and returns it. If the value is a reference, the root takes its
    // number.
    shared_ptr<IPDFDictionary> createRoot(const shared_ptr<IPDFObjectStore>& store,
                                          const shared_ptr<IPDFObject>& value);
    void checkAbort() const;

    // This lends a source to an unpacker that outlives it.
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
    const shared_ptr<IAbort> m_abort; // This may be null.
    shared_ptr<IPdfObjectSource> m_source;
    const int64_t m_documentIdentity;
    // This tells which store holds each copy, by keyOf the document's reference.
    std::map<uint64_t, shared_ptr<IPDFObjectStore>> m_storeOfCopy;
    // These copies of file specifications lack the /EF entry, because the files in it can't be read.
    std::vector<shared_ptr<IPDFObject>> m_specificationsOfLostFiles;

private:
    struct CItem;
    using Queue = std::deque<CItem>;

    shared_ptr<IPDFArray> embedValues(IPDFArray& array, int levels);
    shared_ptr<IPDFObject> readSharedValue(const CPDFReference& reference);
    shared_ptr<IPDFDictionary> removeLostFiles(const shared_ptr<IPDFDictionary>& specification);
    shared_ptr<IPDFObject> unpackReference(const shared_ptr<IPDFReference>& reference, bool follow,
                                           const shared_ptr<IPDFObjectStore>& store, Queue& queue, bool independent,
                                           const Descriptor* descriptor);
    shared_ptr<IPDFObject> copyArray(const CItem& item, const shared_ptr<IPDFObjectStore>& store, bool follow,
                                     Queue& queue);
    shared_ptr<IPDFObject> copyDictionary(const CItem& item, const shared_ptr<IPDFObjectStore>& store, bool follow,
                                          Queue& queue);
    shared_ptr<IPDFObject> copyTree(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                                    bool follow, bool independent, const Descriptor* descriptor);

    // Fields may share a list of choices, say, or a name. Each store gets a copy, since it can't look into the others.
    // These are the originals by keyOf their references, or null for what is no value.
    std::map<uint64_t, shared_ptr<IPDFObject>> m_sharedValues;
    const shared_ptr<IPDFObject> m_nullPlaceholder = IPDFNull::create();
    // These are the roots of new stores that references led to. They are copied after the objects that hold the
    // references.
    struct CPendingRoot {
        shared_ptr<IPDFObject> object;
        shared_ptr<IPDFReference> reference;
        shared_ptr<IPDFObjectStore> store;
    };
    std::deque<CPendingRoot> m_pendingRoots;
};

bool isAnnotation(IPdfObjectSource& source, const IPDFDictionary& dictionary);

} // namespace DrunVexa
