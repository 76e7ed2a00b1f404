// What the transform chains of the PDF and the PostScript output have in common.
#pragma once

#include "drunvexa/configutils.h"

#include "transforms/imagedownsampler.h"

namespace DrunVexa {

// For the renderer's node callback, whose user pointer is the class factory: whether the node is painted with a radial
// gradient of so many pieces that a picture of it is better.
bool hasIntricateGradient(void* factory, const shared_ptr<DIZ::IDOMNode>& node);

// Null when no kind of image is to be downsampled.
shared_ptr<IImageDownsamplerTransform> createDownsampler(const shared_ptr<IDrunVexa>& root, const CDownsampling& color,
                                                         const CDownsampling& gray, const CDownsampling& mono);

} // namespace DrunVexa
