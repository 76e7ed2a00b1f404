// The outputs share these steps in making a page fit for their formats.
#pragma once

#include "drunvexa/configutils.h"
#include "drunvexa/idrunvexa.h"

#include "dom/nodes/domnode.h"

namespace DrunVexa {

class IImageDownsamplerTransform;

// Tells whether the node is painted with a radial gradient of so many pieces that a picture of it is better. This is a
// node callback of the renderer transform, whose user pointer is the class factory.
bool hasIntricateGradient(void* factory, const shared_ptr<DIZ::IDOMNode>& node);

// Returns null when no kind of image is to be downsampled.
shared_ptr<IImageDownsamplerTransform> createDownsampler(const shared_ptr<IDrunVexa>& root, const CDownsampling& color,
                                                         const CDownsampling& gray, const CDownsampling& mono);

} // namespace DrunVexa
