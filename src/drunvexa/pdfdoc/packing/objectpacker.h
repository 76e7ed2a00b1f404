// The packer copies objects out of their stores into an output's storage, and gives them the output's numbers.
#pragma once

#include "drunvexa/pdfdocumentstorage.h"

namespace DrunVexa {

class IPDFObjectStore;

// If several stores hold a copy of an object, the one that is packed first counts. Simple values and stream data are
// shared, not copied.
class CObjectPacker {
public:
    // Objects of the source with this id keep their numbers. It has none from `firstFreeNumber` on, so a reference to
    // such a number leads nowhere, and must not lead to an object that gets the number now.
    CObjectPacker(const shared_ptr<DIZ::CPDFDocumentStorage>& storage, int64_t sourceId, uint32_t firstFreeNumber,
                  bool utf8TextStrings);
    ~CObjectPacker();

    bool keepsNumber(const CPDFFarReference& reference) const {
        return reference.sourceId == m_sourceId && reference.allocatorId == m_sourceId;
    }
    // A reference is always mapped to the same number. It throws errUndefined when no number is left.
    CPDFReference mapReference(const CPDFFarReference& reference);

    // Returns a copy whose references name the output's objects, and packs those objects too if the store holds them.
    // The key is the one that the object stands under; it tells whether a string is text.
    shared_ptr<IPDFObject> packObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                                      const CEDLString& key = {});
    // Returns a reference to the packed root, or the root itself if it has no number and needs none. A store without a
    // root gives null.
    shared_ptr<IPDFObject> packStore(const shared_ptr<IPDFObjectStore>& store, bool forceIndirect);
    // The root replaces whatever stands under its number.
    shared_ptr<IPDFReference> packRootAnew(const shared_ptr<IPDFObjectStore>& store);

    // References to the object become null, and in an update the object itself does.
    void removeObject(const CPDFFarReference& identity);

    // Other stores may name objects of this store that are not packed yet. writeDeferredObjects packs those that were
    // named.
    void noteImportedObjects(const shared_ptr<IPDFObjectStore>& store);
    void writeDeferredObjects();

    // While this lives, the objects added to it have new numbers. It serves for a second copy of a page or an
    // annotation.
    class CRenumbering {
    public:
        explicit CRenumbering(CObjectPacker& packer) : m_packer(packer) {}
        CRenumbering(const CRenumbering&) = delete;
        ~CRenumbering();
        void add(const CPDFFarReference& reference);

    private:
        CObjectPacker& m_packer;
        std::map<CPDFFarReference, CPDFReference> m_before;
    };

private:
    // This is the copy of an array or a dictionary whose values still have to be translated.
    struct CWaiting {
        shared_ptr<IPDFObject> container;
        bool holdsText; // This is set for an array that stands under a key whose strings are text.
    };
    using Waiting = std::vector<CWaiting>;

    CPDFReference allocate();
    shared_ptr<IPDFObject> copy(const shared_ptr<IPDFObject>& object, IPDFObjectStore& store, bool isText,
                                Waiting& waiting);
    shared_ptr<IPDFObject> copyValue(const shared_ptr<IPDFObject>& value, bool isText, Waiting& waiting) const;

    const shared_ptr<DIZ::CPDFDocumentStorage> m_storage;
    const int64_t m_sourceId;
    const uint32_t m_firstFreeNumber;
    const bool m_utf8TextStrings;
    std::map<CPDFFarReference, CPDFReference> m_referenceMap;
    std::map<CPDFFarReference, shared_ptr<IPDFObjectStore>> m_deferredObjects;
    std::set<uint64_t> m_notedSharedObjects; // Their objects have a store in m_deferredObjects, or are packed.
    std::set<CPDFFarReference> m_removed;
    // These deferred objects are named by something that was packed, but its store doesn't hold them.
    std::vector<CPDFFarReference> m_missing;
};

// Returns the id of the file or the like that the store's objects come from, or 0 for null.
int64_t getSourceId(const shared_ptr<IPDFObjectStore>& store);

// Returns the identity of the object that a reference or far reference in the store names, whether or not the store
// holds it.
CPDFFarReference identityIn(IPDFObjectStore& store, const shared_ptr<IPDFObject>& reference);

} // namespace DrunVexa
