#include "drun/domadapter/maskglyph.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/contentdetails.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "drun/engineterms.h"

namespace DIZ::domadapter {
namespace {

struct CMask {
    int32_t width, height;
    Matrix toGlyph;   // from columns and rows
    std::string rows; // each whole bytes

    size_t getRowBytes() const { return size_t(width + 7) / 8; }
    std::string makeKey() const {
        const double head[] = {double(width), toGlyph.a, toGlyph.b, toGlyph.c, toGlyph.d, toGlyph.e, toGlyph.f};
        return std::string(reinterpret_cast<const char*>(head), sizeof head) + rows;
    }
};

// The one path below a glyph, with the transform from its space to the glyph's; null when there is more to the glyph.
const IDOMPathNode* findOnlyPath(const IDOMGlyph& glyph, Matrix& transform) {
    const IDOMNode* node = glyph.firstChild();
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
    const double tolerance = 1e-4 * (b.width + b.height);
    return std::max({std::abs(a.x - b.x), std::abs(a.y - b.y), std::abs(a.width - b.width),
                     std::abs(a.height - b.height)}) <= tolerance;
}

std::optional<CMask> readMask(IEDLClassFactory* factory, const IDOMPathNode& path, const Matrix& toGlyph) {
    const auto brush = dynamicCast<IDOMMaskedBrush>(path.getFill());
    if (!brush || brush->getOpacity() != 1 || brush->getOptionalContent() || !path.getGeometry())
        return std::nullopt;
    if (const shared_ptr<IDOMBrush> paint = brush->getSubBrush();
        paint && paint->getBrushType() != eNullBrush && paint->getBrushType() != eSolidColorBrush)
        return std::nullopt;
    const Rect viewport = brush->getViewport();
    Rect covered = viewport, filled;
    transformRectBounds(brush->getTransform(), covered);
    if (!path.getGeometry()->getRect(filled) || !areAlike(filled, covered))
        return std::nullopt;

    const shared_ptr<IImageFrame> frame = brush->getImageSource()->getImageFrame(factory);
    const double width = frame->getWidth(), height = frame->getHeight();
    const Rect whole{0, 0, width * 96 / frame->getXResolution(), height * 96 / frame->getYResolution()};
    if (frame->getBitsPerComponent() != 1 || frame->getNumChannels() != 1 ||
        width * height > rip::dot_outline::most_dots ||
        !(brush->getViewbox().isEmpty() || areAlike(brush->getViewbox(), whole)))
        return std::nullopt;
    const Matrix toViewport{viewport.width / width, 0, 0, viewport.height / height, viewport.x, viewport.y};
    CMask mask{int32_t(width), int32_t(height), concat(concat(toViewport, brush->getTransform()), toGlyph), {}};
    std::vector<uint8_t> row(frame->getRowBytes());
    for (int32_t y = 0; y < mask.height; ++y) {
        frame->readScanLine(row.data(), row.size());
        mask.rows.append(reinterpret_cast<const char*>(row.data()), mask.getRowBytes());
    }
    return mask;
}

std::optional<CMask> findMask(IEDLClassFactory* factory, const IDOMGlyph& glyph) {
    Matrix toGlyph;
    const IDOMPathNode* path = glyph.isColored() ? nullptr : findOnlyPath(glyph, toGlyph);
    if (!path)
        return std::nullopt;
    // Drawing a damaged one as an image tells of the damage.
    return attempt([&] { return readMask(factory, *path, toGlyph); });
}

} // namespace

std::optional<uint32_t> CMaskGlyphs::findNumber(const IDOMType3Font& font, uint16_t glyph) {
    constexpr size_t mostPlaces = 1 << 14;
    const uint64_t place = font.getIdentity() << 16 | glyph;
    if (const auto known = m_byPlace.find(place); known != m_byPlace.end())
        return known->second;
    if (!font.hasGlyphForID(glyph))
        return std::nullopt;
    if (m_byPlace.size() == mostPlaces)
        m_byPlace.clear();
    return m_byPlace[place] = numberByContent(*font.getGlyphForID(glyph));
}

std::optional<uint32_t> CMaskGlyphs::numberByContent(const IDOMGlyph& glyph) {
    if (!glyph.hasChildren())
        return 0;
    const std::optional<CMask> mask = findMask(m_factory, glyph);
    if (!mask)
        return std::nullopt;
    const auto [entry, isNew] = m_byContent.try_emplace(mask->makeKey());
    if (!isNew)
        return entry->second;
    m_byteCount += entry->first.size();
    const std::span rows(reinterpret_cast<const uint8_t*>(mask->rows.data()), mask->rows.size());
    if (auto outline = rip::dot_outline::trace(rows, mask->width, mask->height, engineMatrix(mask->toGlyph))) {
        m_byteCount += outline->byte_count();
        entry->second = uint32_t(m_outlines.size());
        m_outlines.push_back(std::move(*outline));
    }
    return entry->second;
}

} // namespace DIZ::domadapter
