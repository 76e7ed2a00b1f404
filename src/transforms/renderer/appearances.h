// Renders the appearances of annotations that an output can't carry as they are.
#pragma once

#include "transforms/renderer/renderertransform.h"

namespace DrunVexa {

// An appearance blends with the page beneath it, so that is rendered with it. When transparency is flattened, the
// opacity of a markup annotation goes into its appearances, and the annotation becomes opaque.
void renderAnnotationAppearances(DIZ::IEDLClassFactory* factory, IRendererTransform& renderer, CPageEdit& edit);

} // namespace DrunVexa
