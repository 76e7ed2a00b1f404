// Copies objects out of their stores into an output's storage, and gives them the output's numbers.
#pragma once

#include "drunvexa/pdfmetadatastorage.h"

namespace DrunVexa {

class IPDFObjectStore;

// Of several copies of an object the one that is packed first counts. Single values and the data of streams are shared.
class CObjectPacker {
public:
    // Objects of the source with this id keep their numbers.
    CObjectPacker(const shared_ptr<DIZ::CPDFDocumentStorage>& storage, int64_t sourceId, bool utf8TextStrings);
    ~CObjectPacker();

    bool keepsNumber(const CPDFFarReference& reference) const {
        return reference.sourceId == m_sourceId && reference.allocatorId == m_sourceId;
    }
    // The same answer each time. Throws errUndefined when no number is left.
    CPDFReference mapReference(const CPDFFarReference& reference);

    // The copy names the output's objects; those that the store holds are packed, too. The key is the one that the
    // object stands under, which tells whether a string is text.
    shared_ptr<IPDFObject> packObject(const shared_ptr<IPDFObject>& object, const shared_ptr<IPDFObjectStore>& store,
                                      const CEDLString& key = {});
    // A reference to the root, or the root itself when it has no number and needs none. Null without a root.
    shared_ptr<IPDFObject> packStore(const shared_ptr<IPDFObjectStore>& store, bool forceIndirect);
    // The root replaces whatever stands under its number.
    shared_ptr<IPDFReference> packRootAnew(const shared_ptr<IPDFObjectStore>& store);

    // A store's objects that aren't packed yet may be named by other stores: those that are get packed at the end.
    void noteImportedObjects(const shared_ptr<IPDFObjectStore>& store);
    void writeDeferredObjects();

    // While it lives, the objects given to it have new numbers: for a second copy of a page or an annotation.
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
    // A copy of an array or a dictionary whose values are still the store's.
    struct CWaiting {
        shared_ptr<IPDFObject> container;
        bool holdsText; // of an array: it stands under a key whose strings are text
    };
    using Waiting = std::vector<CWaiting>;

    CPDFReference allocate();
    shared_ptr<IPDFObject> copy(const shared_ptr<IPDFObject>& object, IPDFObjectStore& store, bool isText,
                                Waiting& waiting);
    shared_ptr<IPDFObject> copyValue(const shared_ptr<IPDFObject>& value, bool isText, Waiting& waiting) const;

    const shared_ptr<DIZ::CPDFDocumentStorage> m_storage;
    const int64_t m_sourceId;
    const bool m_utf8TextStrings;
    std::map<CPDFFarReference, CPDFReference> m_referenceMap;
    std::map<CPDFFarReference, shared_ptr<IPDFObjectStore>> m_deferredObjects;
    std::vector<CPDFFarReference> m_missing; // named by what was packed, but not held by its store
};

// The far reference of what a reference or far reference of the store names, whether the store holds it or not.
CPDFFarReference identityIn(IPDFObjectStore& store, const shared_ptr<IPDFObject>& reference);

} // namespace DrunVexa
