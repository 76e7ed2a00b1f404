// How a mark gets onto a PCL XL page: with its render settings, under its raster operation, inside its clip.
#pragma once

#include "drunvexa/pclxlin/pxlgstate.h"

#include "dom/nodes/dompage.h"

namespace DIZ {
class IDOMGlyphs;
class IDOMPathNode;
} // namespace DIZ

namespace DrunVexa {

// Each path of the clip is a group in page units, the oldest outermost. Marks share as many of these groups with the
// mark before them as they can.
class CPxlPaintTarget {
public:
    explicit CPxlPaintTarget(DIZ::IEDLClassFactory* factory) : m_factory(factory) {}

    void beginPage(double width, double height);
    const shared_ptr<DIZ::IDOMFixedPage>& getPage() const { return m_page; }

    // The marks' render transforms lead to page units.
    void addPath(const CPxlGraphicsState& state, const shared_ptr<DIZ::IDOMPathNode>& path);
    void addGlyphs(const CPxlGraphicsState& state, const shared_ptr<DIZ::IDOMGlyphs>& run);
    void addImage(const CPxlGraphicsState& state, const shared_ptr<DIZ::IDOMPathNode>& image);

private:
    shared_ptr<DIZ::IDOMNode> applyRopToPath(const CRopMode& mode, const shared_ptr<DIZ::IDOMPathNode>& path);
    DIZ::IDOMNode& getPaintTarget(const CPxlGraphicsState& state);

    struct COpenClip {
        std::shared_ptr<const CPxlClipItem> item;
        DIZ::IDOMNode* group; // the page's
    };
    DIZ::IEDLClassFactory* m_factory;
    shared_ptr<DIZ::IDOMFixedPage> m_page;
    std::vector<COpenClip> m_openClips; // each group is the last child of the one before
};

} // namespace DrunVexa
