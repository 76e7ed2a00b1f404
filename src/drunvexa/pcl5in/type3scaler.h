// Bitmap and Intellifont glyphs are drawn in a space of about one unit, which readers of our output round badly. This
// transform gives their runs an equal font whose glyphs are at least 100 units wide and high.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa::pcl5 {

// The transform keeps the fonts that it has scaled, so that the pages of a document share them.
shared_ptr<ITransform> createType3Scaler(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort);

} // namespace DrunVexa::pcl5
