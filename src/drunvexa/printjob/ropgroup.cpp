/*
 * Expresses a raster operation as a group node whose properties hold the ROP code and the
 * transparency flags, and whose children are marked as source and paint. The functions for shapes
 * and images derive the missing child by cloning the node that they get, then leave the assembly
 * to createRopGroup(). Later, flattenRops() runs the flattener over a finished page if the job's
 * settings ask for it.
 */
#include "drunvexa/printjob/ropgroup.h"

#include "drunvexa/printjob/jobsettings.h"

#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/domproperties.h"
#include "transforms/rop/ropflattener.h"

using namespace DIZ;

namespace DrunVexa {

// Zero means black only where components add light, which is why other colour spaces, such as
// CMYK, end in the default case. The comparison is exact: a gray of 0.001 isn't black.
bool isSolidBlack(const shared_ptr<IDOMBrush>& brush) {
    if (!brush || brush->getBrushType() != eSolidColorBrush)
        return false;
    const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(*brush).getColor();
    switch (color->getColorSpace()->getColorSpaceType()) {
    case eColorSpaceDeviceGray:
    case eColorSpacesGray:
        return color->getComponentValue(0) == 0;
    case eColorSpaceDeviceRGB:
    case eColorSpacesRGB:
        return color->getComponentValue(0) == 0 && color->getComponentValue(1) == 0 && color->getComponentValue(2) == 0;
    default:
        return false;
    }
}

shared_ptr<IDOMBrush> createBlackBrush(IEDLClassFactory* factory) {
    return IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0));
}

shared_ptr<IDOMGroup> createRopGroup(IEDLClassFactory* factory, const CRopMode& mode,
                                     const shared_ptr<IDOMNode>& source, const shared_ptr<IDOMNode>& paint,
                                     eRopChildOrder order) {
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory);
    group->setProperty(nodekey::ropGroup, PValue(int32_t(mode.code)));
    if (mode.sourceTransparent)
        group->setProperty(nodekey::sourceTransparent, PValue(true));
    // The caller's own nodes are marked and adopted here, not copies of them.
    source->setProperty(nodekey::ropSource, PValue(true));
    group->appendChild(source);
    if (!paint)
        return group;
    if (mode.paintTransparent)
        group->setProperty(nodekey::paintTransparent, PValue(true));
    paint->setProperty(nodekey::ropPaint, PValue(true));
    // With no reference node, the paint goes to the front, before the source that was appended
    // above.
    group->insertChild(order == eRopChildOrder::sourceFirst ? source : nullptr, paint, false);
    return group;
}

shared_ptr<IDOMGroup> createRopGroupForShape(IEDLClassFactory* factory, const CRopMode& mode,
                                             const shared_ptr<IDOMNode>& mark) {
    // The copy is taken before createRopGroup() marks the original as paint; otherwise the source
    // would carry that mark too.
    const shared_ptr<IDOMNode> source = mark->cloneNode(factory);
    bool hasPaint = true;
    if (const auto run = dynamicCast<IDOMGlyphs>(source)) {
        // The fill must be looked at before the black brush replaces it. A run without a fill
        // gives a group with a source only.
        hasPaint = bool(run->getFill());
        run->setFill(createBlackBrush(factory));
    } else if (const auto path = dynamicCast<IDOMPathNode>(source); !path) {
        throwError(errBadArguments);
    } else if (path->getStroke()) {
        path->setStroke(createBlackBrush(factory));
    } else {
        path->setFill(createBlackBrush(factory));
    }
    return createRopGroup(factory, mode, source, hasPaint ? mark : nullptr, eRopChildOrder::sourceFirst);
}

shared_ptr<IDOMGroup> createRopGroupForImage(IEDLClassFactory* factory, const CRopMode& mode,
                                             const shared_ptr<IDOMNode>& image, const shared_ptr<IDOMBrush>& paint) {
    shared_ptr<IDOMPathNode> painted;
    if (paint) {
        // The copy keeps the image's geometry, so the paint covers the same area as the source.
        // Without a brush, painted stays null and the group has no paint child.
        painted = dynamicCast<IDOMPathNode>(image->cloneNode(factory));
        if (!painted)
            throwError(errBadArguments);
        painted->setFill(paint);
    }
    return createRopGroup(factory, mode, image, painted, eRopChildOrder::paintFirst);
}

shared_ptr<IDOMFixedPage> flattenRops(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                      const CPrintJobSettings& settings, const shared_ptr<IDOMFixedPage>& page) {
    if (!settings.flattenRops)
        return page;
    const auto flattener = IRopFlattenerTransform::create(root, monitor ? monitor->getAbort() : nullptr);
    flattener->setResolution(uint32_t(settings.resolution));
    // The flattener must be given this flag, but its result isn't used: the page is changed in
    // place, and the same object is returned either way.
    bool changed = false;
    flattener->transform(page, changed);
    return page;
}

} // namespace DrunVexa
