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

// Turns a page of this size clockwise by 0 to 3 quarters, so that it lies at the origin again.
DIZ::Matrix getQuarterTurns(int32_t quarters, double width, double height);

// Null when no kind of image is to be downsampled.
shared_ptr<IImageDownsamplerTransform> createDownsampler(const shared_ptr<IDrunVexa>& root, const CDownsampling& color,
                                                         const CDownsampling& gray, const CDownsampling& mono);

} // namespace DrunVexa
