/*
 * Replaces soft mask brushes by image brushes that hold the rendered mask. hasWork has to see the
 * content first: it counts the marks of each mask and empties the picture cache. On the way down,
 * the transform functions narrow the state's bounds to what a mask can affect, and
 * transformSoftMaskBrush turns these bounds into a grid, either the pixels of the mask's only
 * image or one at the set resolution. convertSoftMask then takes the picture for that grid from
 * the cache or has renderMask paint it, and places it in the mask's space.
 */
#include "transforms/softmaskconverter.h"

#include "transforms/framework/pooledrender.h"
#include "transforms/framework/transformcommon.h"

#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "drun/storedimage.h"
#include "drunvexa/idrunvexa.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <tuple>

using namespace DIZ;

namespace DrunVexa {

namespace {

// A mask whose image grid would need more pixels than this is sampled at the set resolution
// instead.
constexpr double mostPixelsOnImageGrid = 100e6;
// A strip has one byte per pixel, so this is a buffer of 16 MiB. A picture 4096 pixels wide is
// rendered 4096 rows at a time.
constexpr uint32_t stripPixels = 16 << 20;

// Where a mask is sampled.
struct CMaskGrid {
    Matrix fromMask; // from the mask's content to the space of the area
    Rect area;
    double pixelsPerUnit;
};

// A rectangle that is all but made of whole pixels counts as such.
void snapToPixels(double& start, double& length) {
    // A start of 2.99995 and a length of 4.0001 give 3 and 4; without the tolerance they would
    // grow to 2 and 6. The end has to be taken before the start is rounded.
    constexpr double nearly = 1e-4;
    const double end = start + length;
    start = std::floor(start + nearly);
    length = std::max(std::ceil(end - nearly) - start, 1.0);
}

// Writers find an image in the unit square easiest to place.
void simplifyPlacement(IDOMImageBrush& brush) {
    const Matrix matrix = brush.getTransform();
    Rect placed = brush.getViewport();
    transformRectBounds(matrix, placed);
    const auto isNear = [](double a, double b) { return std::abs(a - b) < 1e-5; };
    // Only an upright, unmirrored placement may be replaced, as the identity matrix would lose a
    // rotation or a flip.
    if (matrix.a > 0 && matrix.b == 0 && matrix.c == 0 && matrix.d > 0 && isNear(placed.x, 0) && isNear(placed.y, 0) &&
        isNear(placed.width, 1) && isNear(placed.height, 1)) {
        brush.setViewport({0, 0, 1, 1});
        brush.setTransform(Matrix());
    }
}

class CSoftMaskConverterTransform : public CTransform<ISoftMaskConverterTransform> {
public:
    // A picture depends on the scale, the position and the clip of its place, so the state is part
    // of the cache key. Otherwise the result for one place would be used at another.
    CSoftMaskConverterTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort,
                     {.type3Fonts = true,
                      .tracking = {.linearPart = true, .translation = true, .clipBounds = true},
                      .stateInCacheKey = true}) {}

    // The resolution has to be positive because withinMark divides by it and grids are scaled by
    // it.
    void setResolution(int32_t resolution) override {
        if (resolution <= 0)
            throwError(errBadArguments);
        m_resolution = resolution;
        settingsChanged();
    }

    bool hasWork(IDOMNode& content) override {
        m_marks.clear();
        m_pictures.clear();
        // The predicate returns false even for a hit, so that the search goes on and the counts
        // are complete.
        containsNode(content, [this](IDOMNode& node) {
            if (hasSoftMask(node))
                ++m_marks[getOpacityMaskOf(node).get()];
            return false;
        });
        return !m_marks.empty();
    }

    // transformSoftMaskBrush can't work without bounds, so a node that is reached without them
    // supplies its own. A page passes none on, which leaves each of its children to do so.
    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        if (!node || state.hasBounds || node->getNodeType() == eNodeFixedPage)
            return CTransform::transform(node, changed, descend, state);
        State limited = state;
        limited.limitBounds(node->getBounds(true, true));
        return CTransform::transform(node, changed, descend, limited);
    }

    Node transformTransparencyGroup(Ref<IDOMTransparencyGroup> group, bool& changed, bool descend,
                                    const State& state) override {
        State limited = state;
        limited.limitBounds(group->getBounds(false, true));
        return CTransform::transformTransparencyGroup(group, changed, descend, limited);
    }

    Node transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        return CTransform::transformPathNode(path, changed, withinMark(*path, state));
    }
    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        return CTransform::transformGlyphs(glyphs, changed, withinMark(*glyphs, state));
    }

    // Results depend on the place, so what has no soft masks had better not be copied for each.
    Node transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        return containsNode(*instance, hasSoftMask) ? CTransform::transformFormInstance(instance, changed, state)
                                                    : instance;
    }
    // Leaves out the offset and the bounds, so that text of one size gets the same font wherever
    // it stands. Matrices {2, 0, 0, 2, 10, 0} and {2, 0, 0, 2, 50, 9} both become {2, 0, 0, 2, 0,
    // 0}. Glyphs then get their bounds from their own nodes.
    Font transformFont(Ref<IDOMFont> font, uint32_t& faceIndex, const State& state) override {
        State anywhere;
        anywhere.matrix = {state.matrix.a, state.matrix.b, state.matrix.c, state.matrix.d, 0, 0};
        anywhere.depth = state.depth;
        anywhere.enclosing = state.enclosing;
        return CTransform::transformFont(font, faceIndex, anywhere);
    }

    // The engine draws the masks within the mask itself.
    Brush transformSoftMaskBrush(Ref<IDOMSoftMaskBrush> mask, const State& state) override {
        if (!state.hasBounds)
            throwError(errUndefined);
        Matrix fromPage;
        // With nothing visible, or a matrix that flattens everything, there is no area to sample
        // and the result is null.
        if (state.bounds.isEmpty() || !invertMatrix(state.matrix, fromPage))
            return nullptr;
        Rect areaInMask = state.bounds;
        transformRectBounds(fromPage, areaInMask);
        // An image sampled on its own pixels isn't blurred by a second grid, so this is tried
        // first.
        if (const std::optional<CMaskGrid> grid = findImageGrid(*mask, areaInMask)) {
            const shared_ptr<IDOMImageBrush> brush = convertSoftMask(*mask, *grid);
            simplifyPlacement(*brush);
            return brush;
        }
        // Bounds are in units of 1/96 inch. At 150 dpi this gives 1.5625 pixels per unit.
        return convertSoftMask(*mask, {state.matrix, state.bounds, m_resolution / 96.0});
    }

private:
    static bool hasSoftMask(IDOMNode& node) {
        const Brush mask = getOpacityMaskOf(node);
        return mask && mask->getBrushType() == eSoftMaskBrush;
    }

    // Marks that share a mask share its picture, which is as large as they may be. That of a single mark reaches a
    // little beyond it, as readers soften the edges of pictures.
    State withinMark(IDOMNode& mark, const State& state) const {
        // A mark without a soft mask isn't in the map and keeps its state, too.
        const auto marks = m_marks.find(getOpacityMaskOf(mark).get());
        if (marks == m_marks.end() || marks->second != 1)
            return state;
        // This is two pixels of the picture, or 1.28 units at 150 dpi.
        const double margin = 2 * 96.0 / m_resolution;
        State inside = state;
        // The old bounds are set aside so that the margin is added to the mark's own. They are
        // applied again last, which keeps the margin within the clip.
        inside.hasBounds = false;
        inside.limitBounds(mark.getBounds(false, true));
        const Rect area = inside.bounds;
        inside.bounds = {area.x - margin, area.y - margin, area.width + 2 * margin, area.height + 2 * margin};
        if (state.hasBounds)
            intersectRect(inside.bounds, state.bounds);
        return inside;
    }

    // The pixels of the image that is all the mask's content, if there is one.
    std::optional<CMaskGrid> findImageGrid(const IDOMSoftMaskBrush& mask, Rect area) const {
        const shared_ptr<IDOMTransparencyGroup> group = mask.getTransparencyGroup();
        const auto path = dynamicCast<IDOMPathNode>(group->getFirstChild());
        // A sibling or a backdrop colour would add something to the mask that the image's pixels
        // don't show.
        const Brush fill = path && !path->nextSibling() && !mask.getBackdropColor() ? path->getFill() : nullptr;
        const auto brush = fill && fill->getBrushType() == eImageBrush ? staticCast<IDOMImageBrush>(fill) : nullptr;
        if (!brush || brush->getTileMode() != eTileNone || !findColorSpace(*brush->getImageSource()))
            return std::nullopt;
        // Leads from the image's pixels through the brush, the path and the group to the mask's
        // content. The inverse below is what the grid needs.
        const Matrix fromPixels =
            concat(mapPixelsToViewport(*brush, *brush->getImageSource()->getImageFrame(getFactory())),
                   State::initRoot(*group).forNode(*path).forBrush(*brush, eBrushUseFill).matrix);
        Matrix toPixels;
        if (!invertMatrix(fromPixels, toPixels))
            return std::nullopt;
        transformRectBounds(toPixels, area);
        snapToPixels(area.x, area.width);
        snapToPixels(area.y, area.height);
        // Written as a negation so that a NaN is refused as well.
        if (!(area.width * area.height <= mostPixelsOnImageGrid))
            return std::nullopt;
        return CMaskGrid{toPixels, area, 1};
    }

    shared_ptr<IDOMImageBrush> convertSoftMask(IDOMSoftMaskBrush& mask, const CMaskGrid& grid) {
        // No side is shorter than a point.
        const auto pixels = [&grid](double length) {
            // A point is 4/3 units. The small deduction keeps a rounding error from adding a
            // pixel: 300.0000001 stays 300, while 156.25 becomes 157.
            const double count = std::ceil(std::max(length, 4.0 / 3) * grid.pixelsPerUnit - 1e-6);
            // Checked before the cast, which is undefined for values that don't fit; a NaN ends
            // here too.
            if (!(count <= INT32_MAX / 4))
                throwError(errOutOfMemory);
            return uint32_t(count);
        };
        const double scale = grid.pixelsPerUnit;
        const Matrix toPixels =
            concat(grid.fromMask, Matrix{scale, 0, 0, scale, -grid.area.x * scale, -grid.area.y * scale});
        const uint32_t width = pixels(grid.area.width), height = pixels(grid.area.height);
        // A new entry starts out null and is filled through the reference. If rendering throws, it
        // stays null and the next use tries again.
        shared_ptr<IDOMImage>& image = m_pictures[{Brush(&mask), roundMatrix(toPixels), width, height}];
        if (!image)
            image = renderMask(mask, toPixels, width, height);
        Matrix toMask;
        // This can't fail, as both kinds of grid come from a matrix that has been inverted before.
        invertMatrix(grid.fromMask, toMask);
        // The source rectangle keeps its fraction, such as 156.25 of 157 pixels, so that rounding
        // up the picture's size doesn't stretch the mask.
        return IDOMImageBrush::create(getFactory(), image, {0, 0, grid.area.width * scale, grid.area.height * scale},
                                      grid.area, concat(toMask, mask.getTransform()));
    }

    // Places that differ by a thousandth of a pixel look the same.
    static std::array<int64_t, 6> roundMatrix(const Matrix& m) {
        // The limits keep the cast within the range of int64_t.
        const auto round = [](double value) { return int64_t(std::clamp(std::round(value), -1e18, 1e18)); };
        // An error of 1e-7 in the linear part shifts a point 10000 units away by a thousandth of a
        // pixel.
        constexpr double linear = 1e7, offset = 1e3; // The linear part grows with the size of the mask.
        return {round(m.a * linear), round(m.b * linear), round(m.c * linear),
                round(m.d * linear), round(m.e * offset), round(m.f * offset)};
    }

    // Paints black through the mask.
    shared_ptr<IDOMImage> renderMask(IDOMSoftMaskBrush& mask, const Matrix& toPixels, uint32_t width,
                                     uint32_t height) const {
        IEDLClassFactory* const factory = getFactory();
        // The mask gets another transform for rendering, so a copy is used and the one in the
        // document stays as it is.
        const shared_ptr<IDOMSoftMaskBrush> placed = cloneObject(mask, factory);
        placed->setTransform(toPixels);
        const shared_ptr<IDOMPathNode> path = IDOMPathNode::create(
            factory, IDOMPathGeometry::createFromRect(factory, {0, 0, double(width), double(height)}),
            IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, 0)));
        path->setOpacityMask(placed);
        const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, width, height);
        page->appendChild(path);

        CRenderParameters parameters;
        parameters.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
        parameters.width = width;
        parameters.height = height;
        CStoredImageWriter writer(*getRoot(), parameters.colorSpace, width, height, 8, eECAlpha);
        // A picture wider than a whole strip still gets one row at a time.
        const uint32_t stripRows = std::clamp(stripPixels / width, 1u, height);
        std::vector<uint8_t> strip(size_t(width) * stripRows), row(size_t(width) * 2);
        for (; parameters.firstRow < height; parameters.firstRow += stripRows) {
            parameters.bandRows = std::min(stripRows, height - parameters.firstRow);
            withRenderJob(*getRoot(), [&](CRenderJob& job) {
                job.renderPageToBuffer(IProgressMonitor::create(getProgressMonitor()->getAbort()), page,
                                       {strip.data(), 0, int32_t(width), 1}, false, parameters);
            });
            for (size_t y = 0; y < parameters.bandRows; ++y) {
                // Where the mask lets all the black through, the page is 0 and the opacity 255;
                // where it hides it, the white page gives 0. Both bytes of the pixel, gray and
                // alpha, get this value.
                for (size_t x = 0; x < width; ++x)
                    row[2 * x] = row[2 * x + 1] = uint8_t(255 - strip[y * width + x]);
                writer.writeRow(row.data());
            }
        }
        return writer.finish();
    }

    int32_t m_resolution = 150;
    // Filled by hasWork and read by withinMark. The keys serve for comparison and don't keep the
    // masks alive.
    std::map<const IDOMBrush*, uint32_t> m_marks; // how many of the page's marks each soft mask hides
    // Maps and plots place a symbol with a mask by the thousand, and it looks the same everywhere. The keys are the
    // mask, which is kept so that no other gets its address, and how it lies on the picture's pixels.
    std::map<std::tuple<Brush, std::array<int64_t, 6>, uint32_t, uint32_t>, shared_ptr<IDOMImage>> m_pictures;
};

} // namespace

shared_ptr<ISoftMaskConverterTransform> ISoftMaskConverterTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                            const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CSoftMaskConverterTransform>(root, abort);
}

} // namespace DrunVexa
