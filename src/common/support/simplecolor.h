// Colours without colour management, and functions as tables.
#pragma once

#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"

namespace DIZ {

// Tells whether the space's components are amounts of gray, light or inks: no indices, spot colours or L*a*b* values.
bool isSimpleColorSpace(const IDOMColorSpace& space);

// Samples the function into a table of bytes, which is coarser the more inputs there are. When a space is given, the
// outputs take its ranges.
shared_ptr<IDOMSampledFunction> sampleFunction(IEDLClassFactory* factory, const shared_ptr<IDOMFunction>& function,
                                               const shared_ptr<IDOMColorSpace>& space = nullptr);

// Converts between gray, RGB and CMYK by plain formulas. Only the spaces' numbers of components matter. Pixels are
// packed as in images.
void naiveColourConvert(uint32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                        const shared_ptr<IDOMColorSpace>& destination, const uint8_t* sourceData,
                        uint8_t* destinationData, uint8_t sourceBits, uint8_t destinationBits);

// Gives an Indexed space another base and converts each entry. Returns false when the space isn't Indexed.
bool convertIndexedSpaceToUseDifferentUnderlying(IEDLClassFactory* factory, shared_ptr<IDOMColorSpace>& space,
                                                 const shared_ptr<IDOMColorSpace>& newBase, eRenderingIntent intent,
                                                 eBlackPointCompensation blackPointCompensation);

} // namespace DIZ
