// Turns the work items of a plan into plain content.
#pragma once

#include "transforms/renderer/plan.h"
#include "transforms/scanners/spotinks.h"

#include "controller/values/edlcache.h"
#include "controller/messages/progressmonitor.h"
#include "dom/paint/domcolor.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "drunvexa/renderparameters.h"

namespace DrunVexa {

class IDrunVexa;

struct CRenderedPicture {
    shared_ptr<DIZ::IDOMImage> image;
    shared_ptr<DIZ::IDOMImage> stencil; // A halftoned picture that is masked has this one; otherwise it is null.
    uint64_t storedBytes = 0;           // What both take in the temporary store.
};

// Holds results for content that comes again. The keys are hashes of that content and the settings.
struct CRenderCaches {
    DIZ::CEDLCache<CRenderedPicture> images{1};
    DIZ::CEDLCache<std::vector<shared_ptr<DIZ::IDOMPathNode>>> areas{1};
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMImage>> fragmentImages{1};
    DIZ::CEDLCache<shared_ptr<DIZ::IDOMColor>> fragmentColors{1};
};

// The work items of one call of the transform share this context. Any number of threads may use it.
struct CRenderContext {
    shared_ptr<IDrunVexa> root;
    const CRenderSettings& settings;
    shared_ptr<IProgressMonitor> monitor;
    CRenderCaches& caches;
    // The colours of such a page go through the space that it blends in, and so must those of its opaque parts.
    bool pageHadTransparency;
    const DIZ::CDOMIntRect fullPixels;          // As in the plan.
    const std::shared_ptr<DIZ::CPageWork> work; // All pictures of the page share it.
    const uint8_t samplesAcross;                // Each pixel is the mean of this many by this many samples.
};

// The pictures of a plan take so many samples in all.
struct CSampling {
    uint8_t across; // a pixel
    uint64_t samples;
};
CSampling chooseSampling(const CRenderSettings& settings, const CRenderPlan& plan);
// Returns a page with copies of the item's units and of the groups above them. The chosen units have nodeFlagMasked. Of
// other forms only those parts are there that lie in the item's area, at this resolution.
shared_ptr<DIZ::IDOMFixedPage> copyWorkItemContent(DIZ::IEDLClassFactory* factory, const CRenderPlan& plan,
                                                   const CRenderWorkItem& item, uint32_t resolution);

// Registration marks print in all inks of the page, and a picture has those that its content uses. Where the content of
// an item has such marks, this adds a path without an area that uses the others.
void addInksOfRegistrationMarks(DIZ::IEDLClassFactory* factory, const shared_ptr<DIZ::IDOMFixedPage>& content,
                                const CInks& pageInks);

// Returns paths in page units that show the pixels of the area, one path for each strip.
std::vector<shared_ptr<DIZ::IDOMPathNode>> renderWorkItemAsImage(const CRenderContext& context,
                                                                 const shared_ptr<DIZ::IDOMFixedPage>& content,
                                                                 const DIZ::CDOMIntRect& area);

// The picture shows the area in this many columns and rows of pixels. It is in the target space, or in a space with the
// inks that are kept. The mask may be null.
CRenderedPicture renderPicture(const CRenderContext& context, const shared_ptr<DIZ::IDOMFixedPage>& content,
                               const shared_ptr<DIZ::IDOMFixedPage>& mask, const DIZ::CDOMIntRect& area,
                               uint32_t columns, uint32_t rows);
// Hashes an item's content and area, and the settings. It returns false if the result can't be cached.
bool hashWorkItem(const CRenderContext& context, DIZ::IDOMFixedPage& content, const DIZ::CDOMIntRect& area,
                  uint64_t& key);
// Converts a rectangle of pixels at the resolution to page units.
DIZ::Rect toPageUnits(const DIZ::CDOMIntRect& area, uint32_t resolution);

} // namespace DrunVexa
