// Most operations of the printer languages need no pixels computed. Raster images with a transparent source stay at
// their own resolution, and are masked. So are the patterns that shapes are filled with.
#pragma once

#include "transforms/rop/ropgroup.h"

#include <map>

namespace DrunVexa {

class CRopShortCuts {
public:
    explicit CRopShortCuts(DIZ::IEDLClassFactory* factory) : m_factory(factory) {}

    // Returns plain content that looks like the group, or null if there is no short cut for it.
    shared_ptr<DIZ::IDOMNode> find(const CRopGroup& group);

private:
    shared_ptr<DIZ::IDOMNode> findForShape(const CRopGroup& group);
    shared_ptr<DIZ::IDOMNode> findForImage(const CRopGroup& group);
    shared_ptr<DIZ::IDOMBrush> findPattern(const CRopGroup& group);

    DIZ::IEDLClassFactory* const m_factory;
    // Tiled brushes, each with its copy that leaves the white out, or with null where no such copy can be made. Marks
    // that share a brush share the copy, too.
    std::map<shared_ptr<DIZ::IDOMBrush>, shared_ptr<DIZ::IDOMBrush>> m_withoutWhite;
};

} // namespace DrunVexa
