// The operators of the clip.
#include "drunvexa/pclxlin/pxlparser.h"

#include "dom/geometry/domshape.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

// Each item of a clip becomes a group, and pages can only be nested so deeply.
constexpr size_t mostClipItems = 900;

// This removes the attribute, so an operator can call it only once. Any value but 1 means the
// interior.
bool takeIsExterior(CPxlParser& parser) {
    constexpr uint32_t exterior = 1;
    return parser.attributes.takeUInt(ClipRegion) == exterior;
}

Rect getPageRect(const CPxlParser& parser) {
    const CPxlMediaSize size = parser.session.media.getPageSize();
    return {0, 0, size.width, size.height};
}

// Several paths are intersected as areas of whole pixels, which are as fine as the session's units.
CPxlPath getClipOutline(CPxlParser& parser, const CPxlClipItem& clip) {
    // A session with 600 units per inch is intersected at 600, one with 7200 at 1200 and one with
    // 10 at 72.
    constexpr double coarsestGrid = 72, finestGrid = 1200;
    IEDLClassFactory* factory = parser.getFactory();
    const auto resolution = float(std::clamp(parser.session.unitsPerInch.x, coarsestGrid, finestGrid));
    // Starting from the page keeps the outline within it, however far the paths reach.
    const shared_ptr<IDOMShape> area = IDOMShape::create(factory, getPageRect(parser), resolution);
    // The chain runs from the newest item to the oldest, and each contributes its area under its
    // own fill rule.
    for (const CPxlClipItem* item = &clip; item; item = item->outer.get())
        area->intersectWith(item->path.makeGeometry(factory, item->fillRule)->getShape(factory, {}, resolution));
    CPxlPath outline;
    if (area->isEmpty())
        return outline;
    const shared_ptr<IDOMPathGeometry> geometry = area->getPathGeometry(factory);
    const Rect bounds = geometry->getBounds(true);
    outline.moveTo({bounds.x, bounds.y}, Matrix());
    outline.addOutline(*geometry, Matrix());
    return outline;
}

// Nothing lies within an empty path. Drivers set one for marks that can't be seen, and send these all the same.
CPxlPath makeInterior(const CPxlPath& path) {
    if (path.hasSegments())
        return path;
    CPxlPath besideThePage;
    // The page begins at (0, 0), so this square lies wholly outside it. It gives the clip a real
    // area that hides everything on the page.
    besideThePage.addRectangle({-2, -2}, {-1, -1}, Matrix());
    return besideThePage;
}

// Makes one item of all, for jobs that intersect the clip again and again.
void joinClipItems(CPxlParser& parser, CPxlGraphicsState& state) {
    // The clip must not be null here. The new item has no outer one and starts again at depth 0.
    // If the intersection is empty, makeInterior keeps it as a clip that hides everything.
    state.clip = std::make_shared<const CPxlClipItem>(
        CPxlClipItem{nullptr, 0, makeInterior(getClipOutline(parser, *state.clip)), eFillNonZero});
}

void intersectClip(CPxlParser& parser, const CPxlPath& path, bool exterior) {
    CPxlGraphicsState& state = parser.state();
    // Depths count from 0, so a clip of depth 899 already has 900 items. They are joined into one,
    // and the item added below gets depth 1.
    if (state.clip && state.clip->depth + 1 == mostClipItems)
        joinClipItems(parser, state);
    CPxlClipItem item{state.clip, state.clip ? state.clip->depth + 1 : 0, {}, state.clipRule};
    // Under the even-odd rule the page's rectangle turns the path into a hole: a point inside both
    // is covered twice and is out, while a point in the rectangle alone is covered once and is in.
    // With an empty path the whole page stays visible.
    if (exterior) {
        const Rect page = getPageRect(parser);
        item.path.addRectangle({}, {page.width, page.height}, Matrix());
        item.path.addPath(path);
    } else {
        item.path = makeInterior(path);
    }
    state.clip = std::make_shared<const CPxlClipItem>(std::move(item));
    // `path` may be the state's own path, as in setClipReplace, so it can be restarted only after
    // the item has been made from it.
    state.path.restart();
}

void replaceClip(CPxlParser& parser, const CPxlPath& path, const char* operatorName) {
    parser.require(ClipRegion, "MissingAttribute ClipRegion");
    const bool exterior = takeIsExterior(parser);
    // Exterior regions rely on even-odd filling. The test comes before the reset, so a refused
    // operator leaves the clip as it was.
    if (exterior && parser.state().clipRule == eFillNonZero)
        parser.fail(CEDLString(operatorName) + ": Incompatible ClipRegion and ClipMode");
    // Without an earlier clip, intersectClip makes an item that has no outer one, and that is a
    // replacement.
    parser.state().clip.reset();
    intersectClip(parser, path, exterior);
}

void setClipReplace(CPxlParser& parser) { replaceClip(parser, parser.state().path, "SetClipReplace"); }

void setClipIntersect(CPxlParser& parser) {
    // An exterior region takes the place of the earlier clip instead of narrowing it.
    const bool exterior = takeIsExterior(parser);
    if (exterior)
        parser.state().clip.reset();
    intersectClip(parser, parser.state().path, exterior);
}

void setClipRectangle(CPxlParser& parser) {
    parser.require(BoundingBox, "MissingAttribute BoundingBox");
    const CPxlBox box = parser.attributes.takeBox(BoundingBox);
    CPxlPath rectangle;
    // The corners go through the matrix now, so later changes to it don't move the clip.
    rectangle.addRectangle(box.first, box.second, parser.state().ctm);
    replaceClip(parser, rectangle, "SetClipRectangle");
}

void setClipToPage(CPxlParser& parser) {
    // A null clip means that there is none, unlike the clip of an empty path, which hides
    // everything.
    parser.state().clip.reset();
    parser.state().path.restart();
}

// The mode holds for the path that was set last, too.
void setClipMode(CPxlParser& parser) {
    constexpr uint32_t evenOdd = 1;
    CPxlGraphicsState& state = parser.state();
    const uint32_t mode = parser.attributes.takeUInt(ClipMode);
    if (mode > evenOdd)
        parser.fail("SetClipMode: Unknown ClipMode");
    state.clipRule = mode == evenOdd ? eFillEvenOdd : eFillNonZero;
    if (!state.clip || state.clip->fillRule == state.clipRule)
        return;
    // Items are const and shared through pointers, so a changed copy takes the place of the newest
    // one. The items further out keep their rules.
    CPxlClipItem changed = *state.clip;
    changed.fillRule = state.clipRule;
    state.clip = std::make_shared<const CPxlClipItem>(std::move(changed));
}

void setPathToClip(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    if (!state.clip)
        state.path = {};
    else
        state.path = state.clip->outer ? getClipOutline(parser, *state.clip) : state.clip->path;
}

} // namespace

CPxlOperators getClipOperators() {
    // The rows are static, so they outlive the call even if the result only refers to them.
    static constexpr CPxlOperatorInfo rows[] = {
        {ePOSetClipReplace, "SetClipReplace", ePxlInPage, setClipReplace},
        {ePOSetClipIntersect, "SetClipIntersect", ePxlInPage, setClipIntersect},
        {ePOSetClipRectangle, "SetClipRectangle", ePxlInPage, setClipRectangle},
        {ePOSetClipToPage, "SetClipToPage", ePxlInPage, setClipToPage},
        {ePOSetClipMode, "SetClipMode", ePxlInPage, setClipMode},
        {ePOSetPathToClip, "SetPathToClip", ePxlInPage, setPathToClip},
    };
    return rows;
}

} // namespace DrunVexa
