// How a mark gets onto a PCL XL page: with its render settings, under its raster operation, inside its clip.
#pragma once

#include "drunvexa/pclxlin/pxlgstate.h"
#include "drunvexa/pclxlin/pxlmosaic.h"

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
    explicit CPxlPaintTarget(IDrunVexa& root) : m_root(root), m_factory(&root) {}

    void beginPage(double width, double height);
    // Returns the finished page.
    const shared_ptr<DIZ::IDOMFixedPage>& getPage();
    uint64_t getMarkCount() const { return m_markCount; }

    // The marks' render transforms lead to page units.
    void addPath(const CPxlGraphicsState& state, const shared_ptr<DIZ::IDOMPathNode>& path);
    void addGlyphs(const CPxlGraphicsState& state, const shared_ptr<DIZ::IDOMGlyphs>& run);
    void addImage(const CPxlGraphicsState& state, const shared_ptr<DIZ::IDOMPathNode>& image);
    // Fills a rectangle of user units if it belongs to a long row of tiny ones. Otherwise it returns false, and the
    // caller adds the rectangle as a path.
    bool addToMosaic(const CPxlGraphicsState& state, const DIZ::Rect& rectangle);

private:
    void beginMark();
    bool moveRowToMosaic();
    void finishMosaic();
    shared_ptr<DIZ::IDOMNode> applyRopToPath(const CRopMode& mode, const shared_ptr<DIZ::IDOMPathNode>& path);
    DIZ::IDOMNode& getPaintTarget(const CPxlGraphicsState& state);

    struct COpenClip {
        std::shared_ptr<const CPxlClipItem> item;
        DIZ::IDOMNode* group; // The page owns it.
    };
    IDrunVexa& m_root;
    DIZ::IEDLClassFactory* const m_factory; // This is the root.
    shared_ptr<DIZ::IDOMFixedPage> m_page;
    std::vector<COpenClip> m_openClips; // Each group is the last child of the one before.
    uint64_t m_markCount = 0;           // Marks in mosaics don't count.

    // The latest row of tiny rectangles. Until it is long enough for a mosaic, they are marks of their own.
    std::vector<CPxlMosaic::CTile> m_row;
    CPxlMosaic::CTile m_lastTile = {};
    CPxlMosaic m_mosaic;
    CPxlGraphicsState m_rowState;
    uint64_t m_markCountOfRow = 0; // If the count has grown since, the row has ended.
};

} // namespace DrunVexa
