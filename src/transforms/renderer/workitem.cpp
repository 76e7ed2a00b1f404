/*
 * Rendering starts from a page of its own: copyWorkItemContent rebuilds an item's units under
 * copies of their groups, and addInksOfRegistrationMarks may add to that page.
 * renderWorkItemAsImage cuts the area into strips and looks each one up in the image cache by a
 * hash of content, settings and place. On a miss, renderPicture chooses the spot inks, draws the
 * strip with a render job and merges the inks that aren't kept. Each picture ends as the brush of
 * a rectangular path. Changes to the content must come before hashing and drawing, as both read
 * the inks and flags from it.
 */
#include "transforms/renderer/workitem.h"

#include "transforms/maskpage.h"
#include "transforms/renderer/parts.h"
#include "transforms/framework/pooledrender.h"

#include "common/libcmm/colormanager.h"
#include "common/pdfobjects/pdfobject.h"
#include "controller/values/edlhash.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/contentdetails.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/domhashing.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "drunvexa/idrunvexa.h"

#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A damaged page can be miles wide, and then gets coarser pixels. These are enough for A0 at 1500 per inch.
constexpr double mostPixels = 4e9;

// The inks that are drawn into channels of their own.
struct CSpotChoice {
    // Holds the kept inks as well as those to be merged, so equal sizes of both lists mean that
    // nothing is left to merge.
    std::vector<CEDLString> retained;
    CEDLVector<CEDLString> kept; // the others are merged
};

// The content is searched for inks only if some setting could keep or merge one. An ink that is in
// neither list of the result is drawn in its alternate colour.
CSpotChoice chooseSpots(const CRenderContext& context, const shared_ptr<IDOMNode>& content) {
    const CRenderSettings& settings = context.settings;
    const uint32_t processCount = settings.targetColorSpace->getNumComponents();
    // Into a target of any other number of components nothing is merged, whatever the merge
    // settings say.
    const bool mayMerge = processCount == 4 && (settings.mergeAllSpotInks || !settings.spotInksToMerge.empty());
    CSpotChoice choice;
    if (!settings.inkHandling || !(mayMerge || settings.keepAllSpotInks || !settings.spotInksToKeep.empty()))
        return choice;
    for (const auto& ink : findSpotInks(context.root.get(), content, settings.targetColorSpace)) {
        const auto isIn = [&ink](const std::vector<CEDLString>& names) { return std::ranges::count(names, ink.name); };
        const bool keeps = settings.keepAllSpotInks || isIn(settings.spotInksToKeep);
        const bool merges = mayMerge && (settings.mergeAllSpotInks || isIn(settings.spotInksToMerge));
        // The process components and the spot inks share the channels of one DeviceN space. With
        // four process components, maxColorants - 4 inks fit, and those found later fall back to
        // their alternate colours.
        if ((!keeps && !merges) || processCount + choice.retained.size() == IDOMColorSpaceDeviceN::maxColorants)
            continue;
        choice.retained.push_back(ink.name);
        // An ink that is to be both kept and merged is kept.
        if (keeps)
            choice.kept.push_back(ink.name);
    }
    return choice;
}

shared_ptr<IDOMImage> mergeSpots(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image,
                                 const shared_ptr<IDOMColorSpace>& target, const CEDLVector<CEDLString>& kept) {
    IDOMImageSpotMergerFilter::Conversions conversions(1);
    conversions[0].space = target;
    conversions[0].intent = eIntentRelativeColorimetric;
    return IDOMFilteredImage::create(
        factory, image, IDOMImageSpotMergerFilter::create(factory, target, true, {}, kept, {}, conversions));
}

// Content and mask are screened separately, because a halftoned picture carries its mask as a
// stencil beside it. The mask uses the default threshold halftone, not the one from the settings,
// and its picture is inverted to become the stencil.
CRenderedPicture renderScreened(const CRenderContext& context, CRenderJob& job,
                                const shared_ptr<IDOMFixedPage>& content, const shared_ptr<IDOMFixedPage>& mask,
                                const CRenderParameters& parameters) {
    const auto screen = [&](const shared_ptr<IDOMFixedPage>& page, const IHalftone& halftone) {
        return job.renderScreenedPage(context.monitor, page, parameters, context.settings.resolution, {halftone, true})
            .front();
    };
    CRenderedPicture picture;
    picture.image = screen(content, *context.settings.halftone);
    if (mask)
        picture.stencil = IDOMFilteredImage::create(context.root.get(), screen(mask, CThresholdHalftone()),
                                                    IDOMImageInverterFilter::create(context.root.get()));
    return picture;
}

// Moves only the right and bottom ends. If the page's full pixels end at 2549, an area from 2000
// with a width of 550 gets min(550, 549) = 549. An area that begins beyond the end gets a width or
// height below 1, which callers must check.
CDOMIntRect cutToFullPixels(const CRenderContext& context, const CDOMIntRect& area) {
    const CDOMIntRect& page = context.fullPixels;
    return {area.x, area.y, std::min(area.width, page.x + page.width - area.x),
            std::min(area.height, page.y + page.height - area.y)};
}

// Where an image ends with the page, the ground would show in the last pixels as a thin line. They repeat those beside
// them instead.
CRenderedPicture renderUpToEdge(const CRenderContext& context, const shared_ptr<IDOMFixedPage>& content,
                                const shared_ptr<IDOMFixedPage>& mask, const CDOMIntRect& area, uint32_t columns,
                                uint32_t rows) {
    const CDOMIntRect full = cutToFullPixels(context, area);
    const bool isWhole = full == area || full.width < 1 || full.height < 1;
    const bool isScaled = columns != uint32_t(area.width) || rows != uint32_t(area.height);
    // The repair below counts in pixels of the area, so it needs one picture pixel for each of
    // them. Scaled and halftoned pictures are drawn over the whole area instead, as are areas
    // without a full pixel.
    if (isWhole || isScaled || context.settings.grayscaleOutput)
        return renderPicture(context, content, mask, area, columns, rows);
    IEDLClassFactory* const factory = context.root.get();
    CRenderedPicture picture = renderPicture(context, content, mask, full, uint32_t(full.width), uint32_t(full.height));
    IDOMFilteredImage::Filters filters;
    filters.push_back(IDOMImageBleederFilter::create(factory, 1));
    // The bleeder has put a border of one pixel around the picture. Cropping from (1, 1) drops it
    // at the left and top but leaves it where the area is larger: 549 columns become 551, of which
    // 550 remain. This relies on the area passing the full pixels by one pixel at most.
    filters.push_back(IDOMImageCropperFilter::create(factory, 1, 1, area.width, area.height));
    picture.image = IDOMFilteredImage::createWithFilters(factory, picture.image, filters);
    return picture;
}

} // namespace

// Starting from the fingerprint makes entries from before a change of settings unreachable. The
// key is altered even when the result is false, and must not be used then.
bool hashWorkItem(const CRenderContext& context, IDOMFixedPage& content, const CDOMIntRect& area, uint64_t& key) {
    key = context.settings.fingerprint;
    hashValue(area, key);
    hashValue(context.pageHadTransparency, key);
    // The same content gives another result when other parts of it are chosen.
    containsNode(content, [&key](IDOMNode& node) {
        // Returning false keeps the search going, so that the flags of all visited nodes enter the
        // key.
        hashValue(node.getFlags()->getFlag(nodeFlagMasked), key);
        return false;
    });
    // The group is hashed apart from the nodes because the colours depend on the space it blends
    // in. A page without one can still be cached.
    const shared_ptr<IDOMTransparencyGroup> group = content.getPageGroup();
    return hashNode(content, true, true, key) && (!group || hashNode(*group, true, false, key));
}

CSampling chooseSampling(const CRenderSettings& settings, const CRenderPlan& plan) {
    // Areas count pixels of the first resolution in both directions. At 300 by 600 dots per inch
    // the stretch is 2, and each row of an area stands for two rows of the picture.
    const double stretch = double(settings.secondResolution) / settings.resolution;
    double pixels = 0;
    // Each item is capped as in renderWorkItemAsImage, which makes larger pictures coarser.
    for (const CRenderWorkItem& item : plan.items)
        pixels += std::min(stretch * item.area.width * item.area.height, mostPixels);
    // Pixels that are fine enough need no smoothing, and with those of a page that is miles wide it would take hours.
    constexpr uint32_t samplesPerInch = 600, most = 4;
    // 300 dots per inch give 600 / 300 = 2, so four samples a pixel; 150 and less give the most, 4
    // by 4. Above 600 the division yields 0, which is raised to 1 below.
    uint32_t across = settings.smoothEdges ? std::min(samplesPerInch / settings.resolution, most) : 1;
    // The limit holds for all items together: 1.5e9 pixels with 2 by 2 samples would take 6e9, so
    // they get one sample each.
    while (across > 1 && pixels * across * across > mostPixels)
        --across;
    across = std::max(across, 1u);
    return {uint8_t(across), uint64_t(pixels * across * across)};
}

// A page unit is 1/96 inch, so at 300 dots per inch a pixel is 0.32 units wide. Pass the first
// resolution, also for heights, since areas are counted in it.
Rect toPageUnits(const CDOMIntRect& area, uint32_t resolution) {
    const double pixel = 96.0 / resolution;
    return {area.x * pixel, area.y * pixel, area.width * pixel, area.height * pixel};
}

shared_ptr<IDOMFixedPage> copyWorkItemContent(IEDLClassFactory* factory, const CRenderPlan& plan,
                                              const CRenderWorkItem& item, uint32_t resolution) {
    // Its size doesn't count: it is drawn by rectangles.
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, 1, 1);
    // The copy must blend in the same space as the original page, or its colours would differ from
    // those around it.
    if (plan.root->getNodeType() == eNodeFixedPage)
        page->setPageGroup(static_cast<IDOMFixedPage&>(*plan.root).getPageGroup());
    const auto* rootGroup = dynamic_cast<const IDOMGroup*>(plan.root.get());
    // This group stands in for the root. It carries the matrix from the plan and the root's clip,
    // if the root is a group.
    page->appendChild(IDOMGroup::create(factory, plan.rootMatrix, rootGroup ? rootGroup->getClip() : nullptr));

    // Maps originals to their copies, which the new page owns. The root is entered beforehand, and
    // that is what ends the recursion in getCopyOf.
    std::map<const IDOMNode*, IDOMNode*> copies{{plan.root.get(), page->firstChild()}};
    const std::function<IDOMNode&(IDOMNode&)> getCopyOf = [&](IDOMNode& group) -> IDOMNode& {
        // The reference stays valid while the recursive call adds the parents, because a std::map
        // doesn't move its elements.
        IDOMNode*& copy = copies[&group];
        if (!copy) {
            const shared_ptr<IDOMNode> made = group.cloneNode(factory);
            // Parents are copied first, and a group is copied once, when the first unit below it
            // comes up. Units of one group therefore share a single copy.
            getCopyOf(*group.parentNode()).appendChild(made);
            copy = made.get();
        }
        return *copy;
    };
    // Multiplies from the inside outwards, so the result takes coordinates within the group to
    // page units. For the root itself it is just the plan's matrix. Every node on the way up must
    // be a group.
    const auto getMatrixIn = [&plan](const IDOMNode* group) {
        Matrix matrix;
        for (; group != plan.root.get(); group = group->parentNode())
            matrix = concat(matrix, static_cast<const IDOMGroup*>(group)->getRenderTransform());
        return concat(matrix, plan.rootMatrix);
    };
    constexpr double margin = 1; // A hairline may be drawn a unit wide.
    Rect shown = toPageUnits(item.area, resolution);
    shown = {shown.x - margin, shown.y - margin, shown.width + 2 * margin, shown.height + 2 * margin};
    // Copies are appended in the order of the units, which thus decides what is painted over what.
    for (const uint32_t index : item.units) {
        const CRenderUnit& unit = plan.units[index];
        // A form that isn't chosen can be far larger than the item, so only its parts near the
        // area are copied. A chosen one is copied whole.
        if (IDOMNode* const parent = unit.node->parentNode();
            !unit.chosen && unit.node->getNodeType() == eNodeFormInstance) {
            copyParts(factory, *unit.node, getMatrixIn(parent), shown, getCopyOf(*parent));
            continue;
        }
        const shared_ptr<IDOMNode> copy = unit.node->cloneTree(factory);
        // The flag is written in both cases, so that one cloned from the original doesn't remain
        // on a unit that isn't chosen.
        copy->getFlags()->setFlag(nodeFlagMasked, unit.chosen);
        getCopyOf(*unit.node->parentNode()).appendChild(copy);
    }
    return page;
}

void addInksOfRegistrationMarks(IEDLClassFactory* factory, const shared_ptr<IDOMFixedPage>& content,
                                const CInks& pageInks) {
    const auto has = [](const CInks& inks, const CEDLString& ink) {
        return std::ranges::count(inks, ink, &CInkInfo::name) > 0;
    };
    // This test comes first because it spares most pages the search through the content.
    if (!has(pageInks, "All"))
        return;
    const CInks own = findInks(factory, content);
    if (!has(own, "All"))
        return;
    // An empty geometry paints nothing, but the ink of its brush is still found when the content
    // is searched.
    const shared_ptr<IDOMPathGeometry> nowhere = IDOMPathGeometry::create(factory, {});
    for (const CInkInfo& ink : pageInks) {
        // The vector starts out with zeros, one tint for each component of the ink's space.
        const std::vector<float> tints(ink.space->getNumComponents());
        if (!has(own, ink.name))
            content->appendChild(IDOMPathNode::create(
                factory, nowhere, IDOMSolidColorBrush::createFromValues(factory, ink.space, 1, tints.data())));
    }
}

CRenderedPicture renderPicture(const CRenderContext& context, const shared_ptr<IDOMFixedPage>& content,
                               const shared_ptr<IDOMFixedPage>& mask, const CDOMIntRect& area, uint32_t columns,
                               uint32_t rows) {
    const CRenderSettings& settings = context.settings;
    const CSpotChoice spots = chooseSpots(context, content);
    CRenderParameters parameters;
    parameters.rectangle = toPageUnits(area, settings.resolution);
    parameters.width = columns;
    parameters.height = rows;
    // A single sample is passed as 0, which turns anti-aliasing off.
    parameters.antiAliasing = context.samplesAcross > 1 ? context.samplesAcross : 0;
    parameters.solidHairlines = settings.solidHairlines;
    parameters.colorSpace = settings.targetColorSpace;
    parameters.retainedSpots = spots.retained;
    parameters.pageWork = context.work;
    parameters.exactPatternSteps = true; // The rest of a pattern may stay beside the picture.
    if (context.pageHadTransparency && content->getPageGroup()) {
        parameters.pageFacts = std::make_shared<CPageFacts>(context.work);
        // Using up the once-flag here settles the answer beforehand. Otherwise an item of opaque
        // parts could be taken for a page without transparency, and its colours would skip the
        // blend space.
        std::call_once(parameters.pageFacts->found, [&] { parameters.pageFacts->hasTransparency = true; });
    }
    const shared_ptr<IColorManager> manager = IColorManager::create(context.root.get());
    parameters.preserveBlackText = manager->getPreserveBlackForText();
    parameters.preserveBlackGraphics = manager->getPreserveBlackForGraphics();

    CRenderedPicture picture;
    const auto draw = [&](CRenderJob& job) {
        // The job's count may include earlier work, so only the increase is charged to this
        // picture. It covers the stencil, too.
        const uint64_t storedBefore = job.getStoredBytes();
        if (settings.grayscaleOutput)
            picture = renderScreened(context, job, content, mask, parameters);
        else
            picture.image = job.renderPageToImage(context.monitor, content, parameters, settings.resolution, mask);
        picture.storedBytes = job.getStoredBytes() - storedBefore;
    };
    withRenderJob(*context.root, draw, settings.trueTypeNotDef);
    // With three inks retained and one kept, the other two are mixed into the target here. That
    // has to wait until the drawing is done, as they need channels of their own until then.
    if (spots.kept.size() != spots.retained.size())
        picture.image = mergeSpots(context.root.get(), picture.image, settings.targetColorSpace, spots.kept);
    return picture;
}

// The area must be at least one pixel wide and high: its sides are divisors and the upper bound of
// a clamp.
std::vector<shared_ptr<IDOMPathNode>> renderWorkItemAsImage(const CRenderContext& context,
                                                            const shared_ptr<IDOMFixedPage>& content,
                                                            const CDOMIntRect& area) {
    IEDLClassFactory* const factory = context.root.get();
    const CRenderSettings& settings = context.settings;
    // One mask for the whole content serves all strips.
    const shared_ptr<IDOMFixedPage> mask =
        settings.restrictToAffectedAreas ? makeMaskPage(context.root, *content, true) : nullptr;
    const double stretch = double(settings.secondResolution) / settings.resolution;
    // The root spreads the reduction over both directions. An area of 100,000 by 100,000 at equal
    // resolutions has 1e10 pixels, so the scale is sqrt(0.4), about 0.63, and some 63,246 columns
    // remain.
    const double columnScale = std::min(1.0, std::sqrt(mostPixels / area.width / area.height / stretch));
    const double rowScale = columnScale * stretch;
    const auto columns = uint32_t(std::max(std::round(area.width * columnScale), 1.0));
    // Counts rows of the area, not of the picture, hence the division by rowScale. With the
    // default limit and 10,200 unscaled columns, 12,254 rows fit, so an area 13,200 high makes
    // strips of 12,254 and 946.
    const double mostRows = settings.maxBandPixels ? double(settings.maxBandPixels) / columns / rowScale : HUGE_VAL;
    // At least one row is taken even if a single one exceeds the limit, or the loop below would
    // not advance.
    const auto rows = int32_t(std::clamp(mostRows, 1.0, double(area.height)));

    std::vector<shared_ptr<IDOMPathNode>> paths;
    for (int32_t top = 0; top < area.height; top += rows) {
        const CDOMIntRect strip{area.x, area.y + top, area.width, std::min(rows, area.height - top)};
        uint64_t key = 0;
        // With the cache off, the content isn't hashed, and the key that the next lines build goes
        // unused.
        const bool cacheable = settings.imageCacheBytes && hashWorkItem(context, *content, strip, key);
        hashValue(context.samplesAcross, key);
        hashValue(columns, key); // The same strip is coarser as a part of a larger area.
        // Strips of equal content and size differ if one passes the page's last full pixel,
        // because its edge is repeated.
        hashValue(cutToFullPixels(context, strip), key);
        CRenderedPicture picture;
        if (!cacheable || !context.caches.images.contains(key, picture)) {
            // Rounding could leave a thin strip of a scaled picture without rows.
            const auto pixelRows = uint32_t(std::max(std::round(strip.height * rowScale), 1.0));
            picture = renderUpToEdge(context, content, mask, strip, columns, pixelRows);
            if (cacheable)
                context.caches.images.insert(key, picture, picture.storedBytes);
        }
        // The place comes from the area and not from the picture's size, so coarser pixels or a
        // second resolution change only the detail, not the size on the page.
        const Rect place = toPageUnits(strip, settings.resolution);
        shared_ptr<IDOMBrush> brush = IDOMImageBrush::create(factory, picture.image, emptyRect, place);
        if (picture.stencil)
            brush = IDOMMaskedBrush::create(factory, picture.stencil, brush, emptyRect, place);
        paths.push_back(IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, place), brush));
    }
    return paths;
}

} // namespace DrunVexa
