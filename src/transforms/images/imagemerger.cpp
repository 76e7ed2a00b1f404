#include "transforms/images/imagemerger.h"

#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/values/pvalue.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimagefilter.h"
#include "dom/nodes/dompath.h"
#include "drun/storedimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "drunvexa/drunvexa.h"
#include "dom/resources/domiccprofile.h"
#include "dom/documents/domtarget.h"
#include "transforms/framework/transformcommon.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

using namespace DIZ;

namespace DrunVexa {

namespace {

// The merged image is put together in memory.
constexpr double mostBytes = 256 << 20;

// The edges are in pixels and count from the first piece's corner.
struct CBox {
    double left, top, right, bottom;

    double area() const { return (right - left) * (bottom - top); }
    CBox with(const CBox& other) const {
        return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                std::max(bottom, other.bottom)};
    }
    bool touches(const CBox& other) const {
        return left <= other.right + 1 && other.left <= right + 1 && top <= other.bottom + 1 && other.top <= bottom + 1;
    }
};

struct CPiece {
    shared_ptr<IDOMPathNode> node;
    shared_ptr<IDOMImage> image; // not indexed, 8 or 16 bits
    shared_ptr<IDOMColorSpace> space;
    uint8_t bits;
    bool hasMask;
    Matrix toParent; // from its pixels
    CBox box;
};

bool hasDeviceFunctions(const IDOMNode& node) {
    PValue value;
    return std::ranges::any_of(nodekey::deviceFunctions,
                               [&](std::string_view key) { return node.getProperty(key, value); });
}

// Whether the node paints its fill and no more, and has nothing that would be lost with it.
bool isPlain(IDOMPathNode& path) {
    return !path.getStroke() && path.getGeometry() && path.getOpacity() == 1 && path.getBlendMode() == eBlendNormal &&
           !path.getOpacityMask() && !path.getTarget() && !hasDeviceFunctions(path) && !path.getUserData();
}

bool shows(IDOMPathGeometry* geometry, const Rect& area) {
    if (!geometry)
        return true;
    Point corner, opposite;
    bool horizontalFirst = false, closed = false;
    if (!geometry->isRectangle(corner, opposite, horizontalFirst, closed))
        return false;
    const Rect rect = geometry->getBounds(true);
    const double slack = 1e-5 * (area.width + area.height);
    return rect.x <= area.x + slack && rect.y <= area.y + slack && rect.x + rect.width >= area.x + area.width - slack &&
           rect.y + rect.height >= area.y + area.height - slack;
}

// The brush of a node that shows all of one image, or null.
shared_ptr<IDOMImageBrush> findWholeImage(IDOMNode& node) {
    if (node.getNodeType() != eNodePath)
        return nullptr;
    auto& path = static_cast<IDOMPathNode&>(node);
    const auto brush = dynamicCast<IDOMImageBrush>(path.getFill());
    if (!brush || !isPlain(path) || brush->getOpacity() != 1 || brush->getTileMode() != eTileNone ||
        brush->getOptionalContent() || !brush->getAlternateImages().empty() || brush->getColorProfile())
        return nullptr;
    Rect area = brush->getViewport();
    transformRectBounds(brush->getTransform(), area);
    return shows(path.getGeometry().get(), area) && shows(path.getClip().get(), area) ? brush : nullptr;
}

bool interpolates(IDOMPathNode& path) { return static_cast<IDOMImageBrush&>(*path.getFill()).getInterpolate(); }

bool paintsAlike(IDOMPathNode& a, IDOMPathNode& b) {
    return a.getFillOverprint() == b.getFillOverprint() && a.getOverprintMode() == b.getOverprintMode() &&
           a.getRenderingIntent() == b.getRenderingIntent() &&
           a.getBlackPointCompensation() == b.getBlackPointCompensation() && interpolates(a) == interpolates(b);
}

// The pieces of one merged image.
class CRun {
public:
    CRun(ISession& session, bool masked) : m_session(session), m_factory(session.getFactory()), m_masked(masked) {}

    size_t size() const { return m_pieces.size(); }

    bool append(const shared_ptr<IDOMNode>& node) {
        std::optional<CPiece> piece = prepare(node);
        if (!piece || (!m_pieces.empty() && !place(*piece)))
            return false;
        m_box = m_pieces.empty() ? piece->box : m_box.with(piece->box);
        m_pieces.push_back(std::move(*piece));
        return true;
    }

    // Returns false when a piece turns out to be damaged. The pieces stay apart then, so that its missing rows aren't
    // painted.
    bool replaceIn(IDOMNode& parent) {
        const uint64_t losses = countReportedLosses(lossImageInPart);
        const shared_ptr<IDOMImage> image = attempt([&] { return createImage(); });
        if (!image || countReportedLosses(lossImageInPart) != losses)
            return false;
        const CPiece& first = m_pieces.front();
        const shared_ptr<IDOMPathNode> merged = IDOMPathNode::createImageRectangle(
            m_factory, image, {m_box.left, m_box.top, m_box.right - m_box.left, m_box.bottom - m_box.top});
        static_cast<IDOMImageBrush&>(*merged->getFill()).setInterpolate(interpolates(*first.node));
        merged->setRenderTransform(first.toParent);
        merged->setEdgeMode(first.node->getEdgeMode());
        merged->setFillOverprint(first.node->getFillOverprint());
        merged->setOverprintMode(first.node->getOverprintMode());
        merged->setRenderingIntent(first.node->getRenderingIntent());
        merged->setBlackPointCompensation(first.node->getBlackPointCompensation());
        parent.replaceChild(first.node, merged);
        for (size_t i = 1; i < m_pieces.size(); ++i)
            parent.extractChild(m_pieces[i].node);
        return true;
    }

private:
    std::optional<CPiece> prepare(const shared_ptr<IDOMNode>& node) const {
        const shared_ptr<IDOMImageBrush> brush = findWholeImage(*node);
        if (!brush)
            return {};
        const shared_ptr<IDOMPathNode> path = staticCast<IDOMPathNode>(node);
        shared_ptr<IDOMImage> image = brush->getImageSource();
        const auto apply = [&](const shared_ptr<IDOMImageFilter>& filter) {
            image = IDOMFilteredImage::create(m_factory, image, filter);
        };
        if (const auto stencil = dynamicCast<IDOMMaskedBrush>(brush)) {
            const auto paint = dynamicCast<IDOMSolidColorBrush>(stencil->getSubBrush());
            // An overprinting colour spares other inks than an image of it would.
            if (!m_masked || !paint || paint->getOpacity() != 1 || paint->getColor()->getAlpha() != 1 ||
                path->getFillOverprint())
                return {};
            apply(IDOMImageMaskExpanderFilter::create(m_factory, paint->getColor()));
        }
        apply(IDOMImageDeindexerFilter::create(m_factory));

        const shared_ptr<IImageFrame> frame = attempt([&] { return image->getImageFrame(m_factory); });
        if (!frame)
            return {}; // Whoever draws or writes it tells what is wrong.
        const eExtraChannelType extra = frame->getExtraChannelType();
        if (extra == eECAlpha || extra == eECPremultipliedAlpha || (extra != eECNone && !m_masked))
            return {};
        const Rect view = brush->getViewbox();
        const double width = frame->getWidth(), height = frame->getHeight();
        const double xPixels = frame->getXResolution() / 96, yPixels = frame->getYResolution() / 96;
        if (!isNear(view.x * xPixels, 0) || !isNear(view.y * yPixels, 0) || !isNear(view.width * xPixels, width) ||
            !isNear(view.height * yPixels, height))
            return {};
        const Matrix toParent =
            concat(concat(mapPixelsToViewport(*brush, *frame), brush->getTransform()), path->getRenderTransform());
        if (toParent.a * toParent.d == toParent.b * toParent.c)
            return {};
        const uint8_t bits = frame->getBitsPerComponent() > 8 ? 16 : 8;
        if (bits != frame->getBitsPerComponent())
            apply(IDOMImageBitScalerFilter::create(m_factory, bits));
        return CPiece{path, image, frame->getColorSpace(), bits, extra != eECNone, toParent, {0, 0, width, height}};
    }

    static bool isNear(double a, double b) { return std::abs(a - b) <= 0.01; }

    // Moves the piece's box to its place among the others, if it has one.
    bool place(CPiece& piece) const {
        const CPiece& first = m_pieces.front();
        const Matrix &grid = first.toParent, &own = piece.toParent;
        const auto agree = [](double a, double b) { return std::abs(a - b) <= std::abs(b) / 1000; };
        if (!agree(grid.a, own.a) || !agree(grid.b, own.b) || !agree(grid.c, own.c) || !agree(grid.d, own.d) ||
            piece.bits != first.bits || !colorSpacesEqual(piece.space, first.space) ||
            !paintsAlike(*piece.node, *first.node))
            return false;
        const double dx = own.e - grid.e, dy = own.f - grid.f, determinant = grid.a * grid.d - grid.b * grid.c;
        const double x = (dx * grid.d - dy * grid.c) / determinant, y = (dy * grid.a - dx * grid.b) / determinant;
        const double column = std::round(x), row = std::round(y);
        if (!isNear(x, column) || !isNear(y, row))
            return false;
        const CBox box = piece.box = {column, row, column + piece.box.right, row + piece.box.bottom};
        const CBox all = m_box.with(box);
        if (all.area() * double(getPixelBytes()) > mostBytes)
            return false;
        if (m_masked)
            return box.touches(m_box) || all.area() - m_box.area() <= 5 * box.area();
        // Without a mask no pixel may stay unpainted.
        const double sharedWidth = std::min(box.right, m_box.right) - std::max(box.left, m_box.left);
        const double sharedHeight = std::min(box.bottom, m_box.bottom) - std::max(box.top, m_box.top);
        return all.area() == m_box.area() + box.area() - std::max(sharedWidth, 0.0) * std::max(sharedHeight, 0.0);
    }

    size_t getPixelBytes() const {
        return size_t(m_pieces.front().space->getNumComponents() + m_masked) * m_pieces.front().bits / 8;
    }

    shared_ptr<IDOMImage> createImage() const {
        const CPiece& first = m_pieces.front();
        const auto width = uint32_t(m_box.right - m_box.left), height = uint32_t(m_box.bottom - m_box.top);
        const size_t rowBytes = width * getPixelBytes();
        std::vector<uint8_t> pixels(rowBytes * height);
        for (const CPiece& piece : m_pieces)
            paint(piece,
                  &pixels[size_t(piece.box.top - m_box.top) * rowBytes +
                          size_t(piece.box.left - m_box.left) * getPixelBytes()],
                  rowBytes);
        // Without gaps the mask says nothing, and would keep the image from formats that have none.
        const size_t pixelBytes = getPixelBytes(), maskBytes = m_masked ? first.bits / 8 : 0;
        const bool dropsMask = m_masked && !hasGaps(pixels, pixelBytes, maskBytes);
        CStoredImageWriter writer(m_session, first.space, width, height, first.bits,
                                  m_masked && !dropsMask ? eECMask : eECNone, getType());
        for (size_t y = 0; y < height; ++y) {
            uint8_t* const row = &pixels[y * rowBytes];
            for (size_t x = 1; dropsMask && x < width; ++x)
                std::memmove(row + x * (pixelBytes - maskBytes), row + x * pixelBytes, pixelBytes - maskBytes);
            writer.writeRow(row);
        }
        return writer.finish();
    }

    // A photograph that came as JPEG strips would become many times larger if an output took it for a drawing.
    eDOMImageType getType() const {
        const auto isPhotograph = [](const CPiece& piece) {
            const eDOMImageType type = piece.image->getImageType();
            return type == eImageJPEG || type == eImageJPX;
        };
        return std::ranges::all_of(m_pieces, isPhotograph) ? eImageJPEG : eImageNone;
    }

    // The mask comes last in each pixel, and is all or nothing.
    static bool hasGaps(const std::vector<uint8_t>& pixels, size_t pixelBytes, size_t maskBytes) {
        for (size_t mask = pixelBytes - maskBytes; mask < pixels.size(); mask += pixelBytes)
            if (pixels[mask] == 0)
                return true;
        return false;
    }

    void paint(const CPiece& piece, uint8_t* corner, size_t rowBytes) const {
        const shared_ptr<IImageFrame> frame = piece.image->getImageFrame(m_factory);
        const size_t width = frame->getWidth(), sample = piece.bits / 8,
                     color = piece.space->getNumComponents() * sample;
        const size_t step = piece.hasMask ? color + sample : color;
        std::vector<uint8_t> row(frame->getRowBytes());
        for (size_t y = 0; y < frame->getHeight(); ++y) {
            frame->readScanLine(row.data(), row.size());
            uint8_t* to = corner + y * rowBytes;
            if (!m_masked) {
                std::memcpy(to, row.data(), width * color);
                continue;
            }
            for (const uint8_t* from = row.data(); from < row.data() + width * step;
                 from += step, to += color + sample) {
                if (piece.hasMask && from[color] == 0)
                    continue;
                std::memcpy(to, from, color);
                std::memset(to + color, 0xFF, sample);
            }
        }
    }

    ISession& m_session;
    IEDLClassFactory* const m_factory;
    const bool m_masked;
    std::vector<CPiece> m_pieces;
    CBox m_box = {};
};

class CImageMergerTransform : public CTransform<IImageMergerTransform> {
public:
    CImageMergerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.stateInCacheKey = true}) {}

    void setMaskedMerge(bool masked) override {
        m_masked = masked;
        settingsChanged();
    }

    using CTransform::transform;

    // The state has an extra inside a knockout group, where a masked pixel would still knock out what is below it.
    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        if (!node || !node->getFirstChild())
            return CTransformCommon::transform(node, changed, descend, state);
        State inside = state;
        if (const auto group = dynamicCast<IDOMTransparencyGroup>(node); group && group->getKnockout())
            inside.extra = this;
        const bool merged = mergeChildren(*node, m_masked && !inside.extra);
        const Node result = CTransformCommon::transform(node, changed, descend, inside);
        changed = changed || merged;
        return result;
    }

    void hashState(uint64_t& key, const State& state) override { hashBytes(&state.extra, sizeof state.extra, key); }

private:
    bool mergeChildren(IDOMNode& parent, bool masked) {
        bool merged = false;
        for (Node child = parent.getFirstChild(); child;) {
            checkAbort();
            CRun run(*getRoot(), masked);
            const Node next = child->getNextSibling();
            // An image without a neighbour isn't even opened.
            if (!next || !findWholeImage(*next) || !run.append(child)) {
                child = next;
                continue;
            }
            for (child = next; child && run.append(child);)
                child = child->getNextSibling();
            if (run.size() > 1 && run.replaceIn(parent))
                merged = true;
        }
        return merged;
    }

    bool m_masked = true;
};

} // namespace

shared_ptr<IImageMergerTransform> IImageMergerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CImageMergerTransform>(root, abort);
}

} // namespace DrunVexa
