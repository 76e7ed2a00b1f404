/*
 * Replaces small repeating patterns by larger cells that hold the same pattern several times in
 * both directions. Tiled PCL images and tiling patterns made of bitmaps take separate paths, but
 * both choose a whole number of repeats, copy the samples with `repeatImage` and enlarge the
 * painted area by the same factor, so the look stays the same. Results are cached by the address
 * of their source, so brushes that share a source share the enlarged one. A brush that doesn't
 * meet the conditions is returned as it was.
 */
#include "drunvexa/modules/patternenlarger.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/values/edlcache.h"
#include "dom/domclassid.h"
#include "dom/domregister.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domsearch.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domtilingbrush.h"
#include "transforms/framework/transformcommon.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Printers keep the drawn cell of a pattern in their memory, but not any larger one.
constexpr uint32_t mostPixels = 128;

// Builds one band of rows that are repeated sideways, then appends that band for the repeats
// downwards. The image thus grows by `times` in both directions, and the frame is read just once,
// from top to bottom.
shared_ptr<IDOMTrivialImage> repeatImage(IEDLClassFactory* factory, IDOMImage& image, uint32_t times) {
    const shared_ptr<IImageFrame> frame = image.getImageFrame(factory);
    const size_t rowBits = size_t(frame->getWidth()) * frame->getNumChannels() * frame->getBitsPerComponent();
    IDOMTrivialImage::Data data;
    data.space = frame->getColorSpace();
    // The callers choose `times` so that neither side exceeds `mostPixels`, so the narrow type is
    // wide enough.
    data.width = uint16_t(frame->getWidth() * times);
    data.height = uint16_t(frame->getHeight() * times);
    data.bitsPerComponent = frame->getBitsPerComponent();
    // The copies follow each other without padding, and only the whole row is rounded up to bytes:
    // 5 pixels of one bit, 25 times, are 125 bits and take 16 bytes.
    data.rowBytes = uint32_t((rowBits * times + 7) / 8);
    std::vector<uint8_t> row(frame->getRowBytes());
    for (uint32_t y = 0; y < frame->getHeight(); ++y) {
        frame->readScanLine(row.data(), row.size());
        const size_t start = data.samples.size();
        data.samples.resize(uint32_t(start + data.rowBytes));
        for (size_t to = 0; to < rowBits * times; ++to) {
            const size_t from = to % rowBits;
            // Copies single bits, counted from the highest in each byte, because a copy may start
            // within a byte. With 5 bits in a row, target bit 13 comes from bit 3: it is shifted
            // up to 0x80, then down by 5 to 0x04 in the second byte. Bits are only ever set, so
            // the bytes added above must start as zero.
            data.samples[uint32_t(start + to / 8)] |= uint8_t((row[from / 8] << from % 8 & 0x80) >> to % 8);
        }
    }
    // The band is copied first because `samples` grows in the loop. Appending it to itself would
    // double it each time and read from a buffer that may move.
    const CEDLVector<uint8_t> once = data.samples;
    for (uint32_t i = 1; i < times; ++i)
        data.samples.append(once.data(), once.size());
    return createFromRecord<IDOMTrivialImage>(factory, classid::CDOMTrivialImage, data);
}

class CPatternEnlarger : public CTransform<ITransform> {
public:
    explicit CPatternEnlarger(Ref<IDrunVexa> root) : CTransform(root, nullptr, {.images = true}) {}

    // A quick test of fills and strokes that looks at the kind of brush alone. It can say yes to a
    // pattern that the transform then leaves as it is.
    bool hasWork(IDOMNode& content) override {
        return containsNode(content, [](const IDOMNode& node) {
            const auto isPattern = [](const Brush& brush) {
                return brush && (brush->getBrushType() == eTilingPatternBrush || isTiledBitmap(*brush));
            };
            if (node.getNodeType() == eNodeGlyphs)
                return isPattern(static_cast<const IDOMGlyphs&>(node).getFill());
            return node.getNodeType() == eNodePath && (isPattern(static_cast<const IDOMPathNode&>(node).getFill()) ||
                                                       isPattern(static_cast<const IDOMPathNode&>(node).getStroke()));
        });
    }

    // The patterns of PCL XL are tiled images.
    Brush transformImageBrush(Ref<IDOMImageBrush> brush, const State&) override {
        if (!isTiledBitmap(*brush))
            return brush;
        // Whoever writes an image that can't be read reports what is wrong.
        const Brush result = attempt([&] { return enlargeTile(*brush); });
        // Null stands for a large enough tile as well as for a failed attempt, and in both cases
        // the brush stays.
        return result ? result : Brush(brush);
    }

    Brush transformTilingPatternBrush(Ref<IDOMTilingPatternBrush> brush, const State&) override {
        const Rect cell = brush->getBBox().toRect();
        float xStep, yStep;
        brush->getStep(xStep, yStep);
        const double side = std::max(cell.width, cell.height);
        // The cell must start at the origin and the steps must equal its size, since gaps or
        // overlaps wouldn't survive the repeating. A side above 64 leaves no room for two repeats.
        if (cell.x != 0 || cell.y != 0 || xStep != cell.width || yStep != cell.height || side < 1 ||
            side > mostPixels / 2)
            return brush;
        // The longer side decides for both directions: a cell of 8 by 32 is repeated 4 times and
        // becomes 32 by 128. A side of 48 gives 2, and thus 96.
        const auto times = uint32_t(mostPixels / side);
        const Node visual = enlargeCell(brush->getVisual(), cell, times);
        if (!visual)
            return brush;
        // The change is made on a clone, so the brush that was passed in stays as it was. Box,
        // step and visual have to grow by the same factor, or the pattern would be scaled or torn
        // apart.
        const shared_ptr<IDOMTilingPatternBrush> copy = cloneObject(*brush, getFactory());
        copy->setBBox({0, 0, cell.width * times, cell.height * times});
        copy->setStep(xStep * float(times), yStep * float(times));
        copy->setVisual(visual);
        return copy;
    }

private:
    static bool isTiledBitmap(const IDOMBrush& brush) {
        if (brush.getBrushType() != eImageBrush)
            return false;
        const auto& tiles = static_cast<const IDOMImageBrush&>(brush);
        return tiles.getTileMode() == eTileTile && dynamicCast<IDOMPCLImage>(tiles.getImageSource());
    }

    // The small ones are kept so that no others get their addresses.
    template<class T> struct CEnlarged { shared_ptr<T> small, large; };
    using CCell = CEnlarged<IDOMNode>;
    using CTile = CEnlarged<IDOMImage>;
    template<class T> static uint64_t keyOf(Ref<T> object) {
        return uint64_t(reinterpret_cast<uintptr_t>(object.get()));
    }

    // Returns null for a tile that is large enough.
    Brush enlargeTile(const IDOMImageBrush& brush) {
        const shared_ptr<IDOMImage> image = brush.getImageSource();
        const shared_ptr<IImageFrame> frame = image->getImageFrame(getFactory());
        // Here the pixels count, not the painted size: an image of 40 by 20 gets 3 repeats, and
        // one with a side of 65 gets 1 and is left alone.
        const uint32_t times = mostPixels / std::max(frame->getWidth(), frame->getHeight());
        if (times < 2)
            return nullptr;
        CTile known;
        // The factor follows from the image alone, so brushes with different viewports can share
        // the enlarged image.
        if (!m_tiles.contains(keyOf(image), known)) {
            known = {image, repeatImage(getFactory(), *image, times)};
            m_tiles.insert(keyOf(image), known);
        }
        const Rect tile = brush.getViewport();
        // The origin is kept so that the pattern stays in place, and the size grows with the
        // pixels, so each pixel is painted as large as before.
        return IDOMImageBrush::create(getFactory(), known.large, emptyRect,
                                      {tile.x, tile.y, tile.width * times, tile.height * times}, brush.getTransform(),
                                      brush.getOpacity(), eTileTile);
    }

    // Returns null for a cell that isn't made of bitmaps which fill it.
    Node enlargeCell(Ref<IDOMNode> cell, const Rect& area, uint32_t times) {
        if (CCell known; m_cells.contains(keyOf(cell), known))
            return known.large;
        const auto group = dynamicCast<IDOMGroup>(cell);
        // The new group gets no transform and no clip, so a cell that has either would look
        // different and is refused.
        if (!group || group->getNodeType() != eNodeGroup || group->getRenderTransform() != Matrix() ||
            group->getClip() || !group->hasChildren())
            return nullptr;
        const Rect large{0, 0, area.width * times, area.height * times};
        const shared_ptr<IDOMPathGeometry> outline = IDOMPathGeometry::createFromRect(getFactory(), large);
        Node result = IDOMGroup::create(getFactory());
        // A single unsuitable child spoils the whole cell: the result becomes null, which also
        // ends the loop.
        for (IDOMNode* child = cell->firstChild(); child && result; child = child->nextSibling()) {
            const shared_ptr<IDOMImageBrush> bitmap = findBitmap(*child, area);
            if (bitmap)
                result->appendChild(IDOMPathNode::create(getFactory(), outline, enlargeBitmap(*bitmap, large, times)));
            else
                result = nullptr;
        }
        // A null result is stored, too, so a cell whose children don't fit isn't examined again
        // while it is in the cache.
        m_cells.insert(keyOf(cell), {cell, result});
        return result;
    }

    // Tells whether the brush is a bitmap that fills the area, with a unit or more for each pixel.
    bool fills(const IDOMImageBrush& brush, const Rect& area) const {
        const auto image = dynamicCast<IDOMTrivialImage>(brush.getImageSource());
        // The enlarged brush is created without these properties, so they must have their plain
        // values here.
        if (!image || brush.getViewport() != area || brush.getTransform() != Matrix() || brush.getOpacity() != 1)
            return false;
        const shared_ptr<IImageFrame> frame = image->getImageFrame(getFactory());
        // This also bounds the result: in an area of 32 an image of 32 pixels becomes 128, while
        // one of 64 would become 256 and is refused.
        return frame->getWidth() <= area.width && frame->getHeight() <= area.height;
    }

    // Returns what the node is painted with, or null if that isn't a bitmap as large as the cell.
    shared_ptr<IDOMImageBrush> findBitmap(IDOMNode& node, const Rect& area) const {
        if (node.getNodeType() != eNodePath)
            return nullptr;
        const auto& path = static_cast<const IDOMPathNode&>(node);
        const auto brush = dynamicCast<IDOMImageBrush>(path.getFill());
        Rect outline;
        // The new path takes over neither transform nor clip, and its outline is the full
        // rectangle of the enlarged cell, so the old one must fill its cell exactly.
        if (!brush || !fills(*brush, area) || !path.getGeometry()->getRect(outline) || outline != area ||
            path.getRenderTransform() != Matrix() || path.getClip())
            return nullptr;
        const auto masked = dynamicCast<IDOMMaskedBrush>(brush);
        const Brush inner = masked ? masked->getSubBrush() : nullptr;
        const auto colors = dynamicCast<IDOMImageBrush>(inner);
        // Without a mask there is no inner brush and the bitmap will do. Behind a mask, a solid
        // color can stay as it is, and a bitmap must fill the same area so that it can be repeated
        // along with the mask.
        return !inner || inner->getBrushType() == eSolidColorBrush || (colors && fills(*colors, area)) ? brush
                                                                                                       : nullptr;
    }

    // For a masked brush the mask and the bitmap behind it are enlarged by the same factor, the
    // latter by recursion, so their pixels still meet. A solid color is passed on unchanged.
    shared_ptr<IDOMBrush> enlargeBitmap(const IDOMImageBrush& brush, const Rect& area, uint32_t times) const {
        const shared_ptr<IDOMImage> image = repeatImage(getFactory(), *brush.getImageSource(), times);
        const auto* const masked = dynamic_cast<const IDOMMaskedBrush*>(&brush);
        if (!masked)
            return IDOMImageBrush::create(getFactory(), image, emptyRect, area);
        const auto colors = dynamicCast<IDOMImageBrush>(masked->getSubBrush());
        return IDOMMaskedBrush::create(
            getFactory(), image, colors ? enlargeBitmap(*colors, area, times) : masked->getSubBrush(), emptyRect, area);
    }

    CEDLCache<CCell> m_cells{100};
    CEDLCache<CTile> m_tiles{100};
};

} // namespace

// Each call makes a new transform with caches of its own, so enlarged patterns are shared within
// one transform but not between two.
shared_ptr<ITransform> createPatternEnlarger(const shared_ptr<IDrunVexa>& root) {
    return new CRCObjectSingle<CPatternEnlarger>(root);
}

} // namespace DrunVexa
