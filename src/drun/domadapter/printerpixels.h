// Results of raster operations are computed in the pixels of a printer. Where a page has larger ones, each shows the
// mean of those that it covers: one of them would give a pattern a wrong tone.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"

namespace DIZ {
class IDOMBrush;
class IDOMNode;
class IEDLClassFactory;
} // namespace DIZ

namespace DIZ::domadapter {

// Tells whether a mark is such a result.
bool hasPrinterPixels(const IDOMNode& mark);

// Returns the brush with which such a mark is painted on the page. It is the given one, which may be null, if the
// page's pixels aren't larger. The matrix leads from the mark's space to the device. Nothing outside `seen`, which is
// in the mark's space, is needed.
shared_ptr<IDOMBrush> averagePrinterPixels(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush,
                                           const Matrix& toDevice, const Rect& seen);

} // namespace DIZ::domadapter
