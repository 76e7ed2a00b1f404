// After flattening, nothing may be left that leads a writer to emit a group or an opacity.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The cleaner is for content that needs no compositing. Transparency groups and canvases become plain groups, except
// canvases with a link. Marks with an opacity of 0 are removed, but text stays as invisible text.
shared_ptr<ITransform> createOpaqueCleaner(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort);
bool needsOpaqueCleaning(DIZ::IEDLClassFactory* factory, DIZ::IDOMNode& content);

} // namespace DrunVexa
