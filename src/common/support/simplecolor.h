// Colours without colour management, and functions as tables.
#pragma once

#include "dom/paint/domfunction.h"

namespace DIZ {

// The function as a table of bytes: the more inputs, the coarser. The outputs' ranges are those of the space, if given.
shared_ptr<IDOMSampledFunction> sampleFunction(IEDLClassFactory* factory, const shared_ptr<IDOMFunction>& function,
                                               const shared_ptr<IDOMColorSpace>& space = nullptr);

// Between gray, RGB and CMYK by plain formulas; spaces count by their number of components. Pixels are as in images.
void naiveConvertSamples(uint32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                         const shared_ptr<IDOMColorSpace>& destination, const uint8_t* sourceData,
                         uint8_t* destinationData, uint8_t sourceBits, uint8_t destinationBits);

// Gives an Indexed space another base, with each entry converted. False: the space isn't Indexed.
bool convertIndexedBase(IEDLClassFactory* factory, shared_ptr<IDOMColorSpace>& space,
                        const shared_ptr<IDOMColorSpace>& newBase, int32_t intent, int32_t blackPointCompensation);

} // namespace DIZ
