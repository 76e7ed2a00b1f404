// This copies the logical structure out of an open PDF file.
#pragma once

#include "drunvexa/pdfdoc/packing/objectunpacker.h"
#include "drunvexa/structure.h"

#include <set>

namespace DrunVexa {

// An unpacker is used once. The root and each element get a store of their own. A damaged child is left out, and the
// others are still read.
class CStructureUnpacker : public CObjectStoreUnpackerCommon {
public:
    CStructureUnpacker(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort,
                       const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity)
        : CObjectStoreUnpackerCommon(root, abort, source, documentIdentity) {}

    // Returns null if the document has no structure tree.
    shared_ptr<IStructure> unpackLogicalStructure();

private:
    // A node is the tree's root or one of its elements.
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
    // Returns null for a child that is left out.
    shared_ptr<IPDFObject> unpackStructureKid(const shared_ptr<IPDFObject>& kid, const CNode& parent);
    shared_ptr<IPDFObject> unpackContentReference(const IPDFDictionary& source, const CEDLString& type,
                                                  const shared_ptr<IPDFObjectStore>& store);
    void unpackEntries(const CNode& node);
    shared_ptr<IPDFFarReference> toFarReference(const IPDFReference& reference) const;

    // The root comes first. A deque keeps references to its nodes valid while more are added.
    std::deque<CNode> m_nodes;
    std::set<CPDFReference> m_kidArrays;
};

} // namespace DrunVexa
