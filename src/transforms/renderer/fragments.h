// A work item as outlines filled with opaque colours, which stay sharp at any resolution.
#pragma once

#include "transforms/renderer/workitem.h"

namespace DrunVexa {

// Cuts what the chosen nodes cover into regions that have the same marks over them. Where all of these marks have plain
// colours, the region is filled with the colour that they blend to; any other region gets a picture within its outline.
// With more regions than the settings allow, it falls back on renderWorkItemAsImage.
std::vector<shared_ptr<DIZ::IDOMPathNode>> renderWorkItemAsFragments(const CRenderContext& context,
                                                                     const shared_ptr<DIZ::IDOMFixedPage>& content,
                                                                     const DIZ::CDOMIntRect& area);

} // namespace DrunVexa
