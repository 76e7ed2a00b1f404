// What the outputs have in common in making a page fit for their formats.
#pragma once

#include "drunvexa/configutils.h"
#include "drunvexa/idrunvexa.h"

#include "dom/nodes/domnode.h"

namespace DrunVexa {

class IImageDownsamplerTransform;

// For the renderer's node callback, whose user pointer is the class factory: whether the node is painted with a radial
// gradient of so many pieces that a picture of it is better.
bool hasIntricateGradient(void* factory, const shared_ptr<DIZ::IDOMNode>& node);

// Null when no kind of image is to be downsampled.
shared_ptr<IImageDownsamplerTransform> createDownsampler(const shared_ptr<IDrunVexa>& root, const CDownsampling& color,
                                                         const CDownsampling& gray, const CDownsampling& mono);

} // namespace DrunVexa
