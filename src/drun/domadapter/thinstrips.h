// Gradients that come as a row of strips thinner than a pixel.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {
class IDOMPathNode;
class IEDLClassFactory;
} // namespace DIZ

namespace DIZ::domadapter {

// Viewers that smooth the edges of shapes let the page shine through where each strip covers a part of a pixel, and the
// gradient looks pale. Returns a rectangle that also lies beneath the strips that follow the path and hide what is
// added, or null if the path is no such strip. The matrix leads from the path's own space to that of the paper.
shared_ptr<IDOMPathGeometry> reachBeneathNextStrips(IEDLClassFactory* factory, const IDOMPathNode& path,
                                                    const Matrix& toPaper, const Rect& paper);

} // namespace DIZ::domadapter
