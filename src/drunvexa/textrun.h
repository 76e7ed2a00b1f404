// The text of a page comes as runs, from whose places a caller can rebuild words and lines.
#pragma once

#include "dom/nodes/domglyphs.h"

#include <array>
#include <vector>

namespace DrunVexa {

// A run is one glyphs node at the place where it is drawn. Any thread may use it.
class ITextRun : public DIZ::IRCObject {
public:
    virtual DIZ::CEDLWString getText() = 0;
    virtual DIZ::CEDLString getTextUtf8() = 0;
    virtual DIZ::Matrix getTransform() const = 0; // It maps the run's space to the page's.
    virtual DIZ::Point getOrigin() = 0;
    // The bounds are in the run's space. They go around the ink, or else from the font's ascent to its descent. Type 3
    // fonts have ink bounds only.
    virtual DIZ::Rect getBounds(bool ink) = 0;
    // Returns the corners of those bounds on the page, starting at their origin and going along the text first.
    virtual std::array<DIZ::Point, 4> getCorners(bool ink) = 0;
    virtual std::vector<DIZ::shared_ptr<ITextRun>> split() = 0; // It returns a run for each cluster.
    virtual double getSpaceWidth() const = 0;                   // It is in ems.
    virtual double getSpaceWidthOnPage() = 0;
    virtual double getFontSizeOnPage() = 0;
    virtual DIZ::shared_ptr<DIZ::IDOMGlyphs> getGlyphs() const = 0;
};

// Returns the runs in drawing order. Text in forms, masks and visual brushes is included, but not that in tiling
// patterns.
std::vector<DIZ::shared_ptr<ITextRun>> extractTextRuns(DIZ::IEDLClassFactory* factory,
                                                       const DIZ::shared_ptr<DIZ::IDOMNode>& content);

} // namespace DrunVexa
