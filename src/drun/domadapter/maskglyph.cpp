#include "drun/domadapter/maskglyph.h"

#include "common/libpack/imagecodec.h"
#include "controller/edlerror.h"
#include "dom/nodes/contentdetails.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domglyph.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"

namespace DIZ::domadapter {
namespace {

// Beyond these, drawing the mask as an image is no slower.
constexpr uint64_t mostDots = 1 << 20;
constexpr uint32_t mostCorners = 1 << 14;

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

// A bitmap with a blank border of one dot around it.
class CDots {
public:
    explicit CDots(const CMask& mask)
        : m_width(mask.width), m_height(mask.height), m_dots(size_t(m_width + 2) * size_t(m_height + 2), blank) {
        for (int32_t y = 0; y < m_height; ++y) {
            const char* row = &mask.rows[size_t(y) * mask.getRowBytes()];
            for (int32_t x = 0; x < m_width; ++x)
                at(x, y) = row[x / 8] & 0x80 >> x % 8 ? ink : blank;
        }
    }

    // Every contour has an upper edge of an inked dot in it. False when there are too many corners.
    bool trace(const Matrix& transform, CDOMPointsList& outline) {
        for (int32_t y = 0; y < m_height; ++y) {
            for (int32_t x = 0; x < m_width; ++x) {
                if (at(x, y) == ink && at(x, y - 1) == blank)
                    traceContour(x, y, transform, outline);
                if (outline.size() > mostCorners)
                    return false;
            }
        }
        return true;
    }

private:
    enum eDot : uint8_t { blank, ink, inkWithTracedTop };

    eDot& at(int32_t x, int32_t y) { return m_dots[size_t(y + 1) * size_t(m_width + 2) + size_t(x + 1)]; }

    // Walks along the edges between dots with the ink on its right, from a dot's top left corner until it is back
    // there.
    void traceContour(int32_t startX, int32_t startY, const Matrix& transform, CDOMPointsList& outline) {
        enum : int { east, south, west, north, directions };
        // For each direction: the step, and which of the four dots around a corner lies ahead on the right.
        constexpr int32_t stepX[] = {1, 0, -1, 0}, stepY[] = {0, 1, 0, -1};
        constexpr int32_t rightX[] = {0, -1, -1, 0}, rightY[] = {0, 0, -1, -1};
        int32_t x = startX, y = startY;
        int direction = east;
        outline.append(eMoveTo, true, transform.map(x, y));
        while (true) {
            if (direction == east)
                at(x, y) = inkWithTracedTop;
            x += stepX[direction];
            y += stepY[direction];
            const int before = direction, left = (direction + directions - 1) % directions;
            if (at(x + rightX[direction], y + rightY[direction]) == blank)
                direction = (direction + 1) % directions;
            else if (at(x + rightX[left], y + rightY[left]) != blank)
                direction = left;
            if (x == startX && y == startY && direction == east)
                break;
            if (direction != before)
                outline.append(eLineTo, true, transform.map(x, y));
        }
        outline.append(eClosePath, true, {});
    }

    const int32_t m_width, m_height;
    std::vector<eDot> m_dots;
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
    if (frame->getBitsPerComponent() != 1 || frame->getNumChannels() != 1 || width * height > mostDots ||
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
    try {
        return readMask(factory, *path, toGlyph);
    } catch (const IEDLError& error) {
        if (error.getErrorCode() == errPanic || error.getErrorCode() == errAborted)
            throw;
        return std::nullopt; // Drawing it as an image tells of the damage.
    }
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
    if (CDOMPointsList outline; CDots(*mask).trace(mask->toGlyph, outline)) {
        m_byteCount += outline.size() * sizeof(Point);
        entry->second = uint32_t(m_outlines.size());
        m_outlines.push_back(std::move(outline));
    }
    return entry->second;
}

} // namespace DIZ::domadapter
