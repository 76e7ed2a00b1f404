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

// Returns the brush with which a mark is painted on the page. It is the given one unless the mark is such a result. The
// matrix leads from the mark's space to the device.
shared_ptr<IDOMBrush> averagePrinterPixels(IEDLClassFactory* factory, const IDOMNode& mark,
                                           const shared_ptr<IDOMBrush>& brush, const Matrix& toDevice);

} // namespace DIZ::domadapter
