/*
 * Recognises glyphs that consist only of a one-bit image and turns such images into outlines.
 * findGlyphMask goes down to the glyph's single path, checks that its fill shows one whole image
 * in one plain paint, and copies the dots together with a transform to the glyph's space.
 * traceGlyphMask takes that result and returns the contours around the dots. Both return nothing
 * when the glyph or image doesn't fit.
 */
#include "drun/glyphmask.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domimage.h"
#include "drun/engineterms.h"
#include "rip/fonts/dots.h"

#include <cmath>
#include <span>

namespace DIZ {
namespace {

// The one path below a glyph, with the transform from its space to the glyph's; null when there is more to the glyph.
const IDOMPathNode* findOnlyPath(const IDOMGlyph& glyph, Matrix& transform) {
    const IDOMNode* node = glyph.firstChild();
    // Groups are entered only while each is an only child. The transform is changed on the way
    // even if null is returned in the end, so it counts only together with a path.
    for (; node && !node->nextSibling() && node->getNodeType() == eNodeGroup; node = node->firstChild()) {
        const auto& group = static_cast<const IDOMGroup&>(*node);
        if (group.getClip() || group.getOptionalContentDetails())
            return nullptr;
        transform = concat(group.getRenderTransform(), transform);
    }
    const auto* path = node && !node->nextSibling() ? dynamic_cast<const IDOMPathNode*>(node) : nullptr;
    if (!path || path->getStroke() || path->getClip() || path->getOpacityMask() || path->getOpacity() != 1 ||
        path->getBlendMode() != eBlendNormal)
        return nullptr;
    transform = concat(path->getRenderTransform(), transform);
    return path;
}

bool areAlike(const Rect& a, const Rect& b) {
    // The tolerance follows the size of b: for 100 by 100 it is 0.02.
    const double tolerance = 1e-4 * (b.width + b.height);
    return std::max({std::abs(a.x - b.x), std::abs(a.y - b.y), std::abs(a.width - b.width),
                     std::abs(a.height - b.height)}) <= tolerance;
}

std::optional<CGlyphMask> readMask(IEDLClassFactory* factory, const IDOMPathNode& path, const Matrix& toGlyph) {
    const auto brush = dynamicCast<IDOMMaskedBrush>(path.getFill());
    if (!brush || brush->getOpacity() != 1 || brush->getOptionalContent() || !path.getGeometry())
        return std::nullopt;
    // A missing paint or a null brush passes as well as a solid color.
    if (const shared_ptr<IDOMBrush> paint = brush->getSubBrush();
        paint && paint->getBrushType() != eNullBrush && paint->getBrushType() != eSolidColorBrush)
        return std::nullopt;
    const Rect viewport = brush->getViewport();
    Rect covered = viewport, filled;
    transformRectBounds(brush->getTransform(), covered);
    // If the path's rectangle differs from the area of the viewport, the image would be cropped or
    // repeated, and its dots alone wouldn't give the glyph.
    if (!path.getGeometry()->getRect(filled) || !areAlike(filled, covered))
        return std::nullopt;

    const shared_ptr<IImageFrame> frame = brush->getImageSource()->getImageFrame(factory);
    const double width = frame->getWidth(), height = frame->getHeight();
    // The size is in units of 1/96 inch: 300 dots at 300 per inch give 96. An empty viewbox below
    // stands for the whole image.
    const Rect whole{0, 0, width * 96 / frame->getXResolution(), height * 96 / frame->getYResolution()};
    if (frame->getBitsPerComponent() != 1 || frame->getNumChannels() != 1 ||
        width * height > rip::dot_outline::most_dots ||
        !(brush->getViewbox().isEmpty() || areAlike(brush->getViewbox(), whole)))
        return std::nullopt;
    // This maps dots to the viewport: with 20 dots, x = 5 and a width of 10, dot 20 lands at 20 *
    // 0.5 + 5 = 15.
    const Matrix toViewport{viewport.width / width, 0, 0, viewport.height / height, viewport.x, viewport.y};
    CGlyphMask mask{int32_t(width), int32_t(height), concat(concat(toViewport, brush->getTransform()), toGlyph), {}};
    std::vector<uint8_t> row(frame->getRowBytes());
    for (int32_t y = 0; y < mask.height; ++y) {
        frame->readScanLine(row.data(), row.size());
        // The frame's rows may be longer than their dots need, so only the used bytes are kept: 20
        // dots take (20 + 7) / 8 = 3.
        mask.rows.append(reinterpret_cast<const char*>(row.data()), (frame->getWidth() + 7) / 8);
    }
    return mask;
}

} // namespace

std::optional<CGlyphMask> findGlyphMask(IEDLClassFactory* factory, const IDOMGlyph& glyph) {
    Matrix toGlyph;
    const IDOMPathNode* path = glyph.isColored() ? nullptr : findOnlyPath(glyph, toGlyph);
    if (!path)
        return std::nullopt;
    // Drawing a damaged one as an image tells of the damage.
    return attempt([&] { return readMask(factory, *path, toGlyph); });
}

std::optional<std::vector<std::vector<Point>>> traceGlyphMask(const CGlyphMask& mask) {
    const std::span rows(reinterpret_cast<const uint8_t*>(mask.rows.data()), mask.rows.size());
    const auto outline = rip::dot_outline::trace(rows, mask.width, mask.height, engineMatrix(mask.toGlyph));
    if (!outline)
        return std::nullopt;
    std::vector<std::vector<Point>> contours;
    for (const rip::dot_outline::corner& corner : outline->get_corners()) {
        // The first corner must be marked as a start, since back() needs a contour to exist.
        if (corner.starts)
            contours.emplace_back();
        contours.back().push_back({corner.at.x, corner.at.y});
    }
    return contours;
}

} // namespace DIZ
