// Turns the work items of a plan into plain content.
#pragma once

#include "transforms/renderer/plan.h"

#include "controller/values/edlcache.h"
#include "controller/messages/progressmonitor.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "drunvexa/renderparameters.h"

namespace DrunVexa {

class IDrunVexa;

struct CRenderedPicture {
    shared_ptr<DIZ::IDOMImage> image;
    shared_ptr<DIZ::IDOMImage> stencil; // of a halftoned picture that is masked; else null
};

// Results for content that comes again, under hashes of that content and the settings.
struct CRenderCaches {
    DIZ::CEDLCache<CRenderedPicture> images{1};
    DIZ::CEDLCache<std::vector<shared_ptr<DIZ::IDOMPathNode>>> areas{1};
};

// What the work items of one call of the transform share. Any number of threads may use it.
struct CRenderContext {
    shared_ptr<IDrunVexa> root;
    const CRenderSettings& settings;
    shared_ptr<IProgressMonitor> monitor;
    CRenderCaches& caches;
};

// A page with copies of the item's units and the groups above them. The chosen ones have nodeFlagMasked.
shared_ptr<DIZ::IDOMFixedPage> copyWorkItemContent(DIZ::IEDLClassFactory* factory, const CRenderPlan& plan,
                                                   const CRenderWorkItem& item);

// Paths, in page units, that show the pixels of the area: one for each strip.
std::vector<shared_ptr<DIZ::IDOMPathNode>> renderWorkItemAsImage(const CRenderContext& context,
                                                                 const shared_ptr<DIZ::IDOMFixedPage>& content,
                                                                 const DIZ::CDOMIntRect& area);

// In the target space, or with the inks that are kept. The mask may be null.
CRenderedPicture renderPicture(const CRenderContext& context, const shared_ptr<DIZ::IDOMFixedPage>& content,
                               const shared_ptr<DIZ::IDOMFixedPage>& mask, const DIZ::CDOMIntRect& area);
// Of an item's content and area, and the settings. False: the result can't be cached.
bool hashWorkItem(const CRenderContext& context, DIZ::IDOMFixedPage& content, const DIZ::CDOMIntRect& area,
                  uint64_t& key);
// Of pixels at the resolution, in page units.
DIZ::Rect toPageUnits(const DIZ::CDOMIntRect& area, uint32_t resolution);

} // namespace DrunVexa
