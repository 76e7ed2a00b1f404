// The text of a page, as runs from whose places a caller can rebuild words and lines.
#pragma once

#include "dom/nodes/domglyphs.h"

#include <array>
#include <vector>

namespace DrunVexa {

// One glyphs node where it is drawn. Callable from any thread.
class ITextRun : public DIZ::IRCObject {
public:
    virtual DIZ::CEDLWString getText() = 0;
    virtual DIZ::CEDLString getTextUtf8() = 0;
    virtual DIZ::Matrix getTransform() const = 0; // from the run's space to the page's
    virtual DIZ::Point getOrigin() = 0;
    // In the run's space: around its ink, or from the font's ascent to its descent. Type 3 fonts have ink only.
    virtual DIZ::Rect getBounds(bool ink) = 0;
    // Of those bounds, on the page: from their origin along the text, and round.
    virtual std::array<DIZ::Point, 4> getCorners(bool ink) = 0;
    virtual std::vector<DIZ::shared_ptr<ITextRun>> split() = 0; // a run for each cluster
    virtual double getSpaceWidth() const = 0;                   // in ems
    virtual double getSpaceWidthOnPage() = 0;
    virtual double getFontSizeOnPage() = 0;
    virtual DIZ::shared_ptr<DIZ::IDOMGlyphs> getGlyphs() const = 0;
};

// In drawing order, with the text in forms, masks and visual brushes, but not that in tiling patterns.
std::vector<DIZ::shared_ptr<ITextRun>> extractTextRuns(DIZ::IEDLClassFactory* factory,
                                                       const DIZ::shared_ptr<DIZ::IDOMNode>& content);

} // namespace DrunVexa
