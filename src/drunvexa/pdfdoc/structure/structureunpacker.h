// Takes the logical structure out of an open PDF file.
#pragma once

#include "drunvexa/pdfdoc/packing/objectunpacker.h"
#include "drunvexa/structure.h"

#include <set>

namespace DrunVexa {

// For one use. The root and each element get a store of their own. A damaged child is left out; the others go on.
class CStructureUnpacker : public CObjectStoreUnpackerCommon {
public:
    CStructureUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                       const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity)
        : CObjectStoreUnpackerCommon(root, abort, source, documentIdentity) {}

    // Null for a document without one.
    shared_ptr<IStructure> unpackLogicalStructure();

private:
    // The root or an element.
    struct CNode {
        shared_ptr<IPDFDictionary> source, copy;
        shared_ptr<IPDFObjectStore> store;
        int depth = 0;
    };

    shared_ptr<IPDFObject> findExistingCopy(const shared_ptr<IPDFReference>& reference,
                                            const shared_ptr<IPDFObjectStore>& target) override;

    shared_ptr<IPDFFarReference> addNode(const shared_ptr<IPDFObject>& value, const shared_ptr<IPDFDictionary>& source,
                                         int depth);
    void unpackKids(const CNode& node);
    shared_ptr<IPDFObject> unpackStructureKid(const shared_ptr<IPDFObject>& kid, const CNode& parent); // or null
    shared_ptr<IPDFObject> unpackContentReference(const IPDFDictionary& source, const CEDLString& type);
    void unpackEntries(const CNode& node);
    shared_ptr<IPDFFarReference> toFarReference(const IPDFReference& reference) const;

    std::deque<CNode> m_nodes; // the root first; adding moves none
    std::set<CPDFReference> m_kidArrays;
};

} // namespace DrunVexa
