/*
 * Joins neighbouring sibling nodes that each show one whole image on a common pixel grid into a
 * single image node. The transform walks a node's children before it descends into them, and
 * starts a run at a child that is followed by another whole image. The run takes further siblings
 * until one doesn't fit, measuring each in the pixels of its first piece. The merged image is then
 * built in the cheapest form that the pieces allow: joined JPEG data, copied samples, a stencil,
 * or a newly painted picture, if need be with a mask. The tree is changed after that image has
 * been built, so a failure leaves the pieces as they were.
 */
#include "transforms/images/imagemerger.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "controller/losses.h"
#include "controller/values/pvalue.h"
#include "dom/documents/domtarget.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimagefilter.h"
#include "drun/storedimage.h"
#include "drunvexa/drunvexa.h"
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
    // Right and bottom are exclusive: a piece of 100 by 50 pixels at the origin is {0, 0, 100,
    // 50}, and the one below it starts at top 50.
    double left, top, right, bottom;

    double width() const { return right - left; }
    double height() const { return bottom - top; }
    // Each side is cut off at 0 first, or two negative sides from shared() would multiply to a
    // positive area.
    double area() const { return std::max(width(), 0.0) * std::max(height(), 0.0); }
    CBox with(const CBox& other) const {
        return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                std::max(bottom, other.bottom)};
    }
    // Its right edge lies before the left one, or its bottom above its top, if the two have nothing in common.
    CBox shared(const CBox& other) const {
        return {std::max(left, other.left), std::max(top, other.top), std::min(right, other.right),
                std::min(bottom, other.bottom)};
    }
    // A gap of up to one pixel still counts as touching, and so does a common corner: a box that
    // ends at 10 touches one that starts at 11.
    bool touches(const CBox& other) const {
        return left <= other.right + 1 && other.left <= right + 1 && top <= other.bottom + 1 && other.top <= bottom + 1;
    }
};

// Samples of the pixels along one side of a piece, and of those behind them.
struct CSide {
    // There is one byte for each colour sample. Of a 16-bit sample just the first byte is kept,
    // which is enough to compare steps.
    std::vector<uint8_t> outer, inner;

    void add(const uint8_t* outerSample, const uint8_t* innerSample) {
        outer.push_back(*outerSample);
        inner.push_back(*innerSample);
    }
};

struct CPiece {
    shared_ptr<IDOMPathNode> node;
    // Joining JPEG data or raw samples reads the source, while comparing sides and painting read
    // the image.
    shared_ptr<IDOMImage> source, image; // as it came; and not indexed, with 8 or 16 bits
    // These are the colour spaces of the two images above: sourceSpace may be indexed, space is
    // what remains after the palette is resolved.
    shared_ptr<IDOMColorSpace> sourceSpace, space;
    uint8_t sourceBits, bits;
    bool hasMask;
    uint64_t paint;  // identifies the colour that a stencil is painted with; 0: it is a picture
    Matrix toParent; // from its pixels
    // It starts as {0, 0, width, height} and is moved by place() to where the piece lies in the
    // first piece's pixels.
    CBox box;
    CSide top, bottom, left, right; // They are empty until the piece meets another.
    bool overlaps = false;          // with an earlier piece

    // A single row or column doesn't tell how the picture goes on.
    bool hasRows() const { return box.height() > 1; }
    bool hasColumns() const { return box.width() > 1; }
    bool isPhotograph() const {
        const eDOMImageType type = source->getImageType();
        return type == eImageJPEG || type == eImageJPX;
    }
};

// Compares the step from one piece to the next with the steps within them.
class CSeam {
public:
    // The sides face each other. Positions count along them.
    void add(const CSide& a, double startOfA, const CSide& b, double startOfB, double from, double to, size_t samples) {
        // The positions are turned into indexes of each side's own samples. If a starts at 0, b at
        // 4, the common part is 4 to 10 and there are 3 samples, then i runs from 12 to 30 and j
        // starts at 0.
        for (auto i = size_t(from - startOfA) * samples, j = size_t(from - startOfB) * samples,
                  end = size_t(to - startOfA) * samples;
             i < end; ++i, ++j) {
            m_step += std::abs(a.outer[i] - b.outer[j]);
            m_steps += std::abs(a.outer[i] - a.inner[i]) + std::abs(b.outer[j] - b.inner[j]);
            ++m_count;
        }
    }
    // Pictures that lie side by side by chance differ by much more than the rows of one picture. Compression adds a
    // little.
    bool isWithinPicture() const { return m_step <= m_steps + 8 * m_count; }

private:
    // If both pieces change by 3 from pixel to pixel near the seam, the step across it may average
    // 3 + 3 + 8 = 14. With nothing added, 0 <= 0 holds, so pieces that can't be compared count as
    // one picture.
    int64_t m_step = 0, m_steps = 0, m_count = 0; // m_steps has two for each pixel of the seam.
};

bool hasDeviceFunctions(const IDOMNode& node) {
    PValue value;
    return std::ranges::any_of(nodekey::deviceFunctions,
                               [&](std::string_view key) { return node.getProperty(key, value); });
}

// Whether the node paints its fill and no more, and has nothing that would be lost with it.
bool isPlain(IDOMPathNode& path) {
    // The replacement is built from the image and a few copied properties, so a node with anything
    // else, such as a stroke, a target or user data, has to stay.
    return !path.getStroke() && path.getGeometry() && path.getOpacity() == 1 && path.getBlendMode() == eBlendNormal &&
           !path.getOpacityMask() && !path.getTarget() && !hasDeviceFunctions(path) && !path.getUserData();
}

// Tells whether the geometry leaves the whole area visible. Null means that nothing is cut off, as
// for a node without a clip; isPlain() has already refused a path without geometry.
bool shows(IDOMPathGeometry* geometry, const Rect& area) {
    if (!geometry)
        return true;
    Point corner, opposite;
    bool horizontalFirst = false, closed = false;
    // Other shapes are refused even if they would cover the area.
    if (!geometry->isRectangle(corner, opposite, horizontalFirst, closed))
        return false;
    const Rect rect = geometry->getBounds(true);
    // The slack grows with the area: 600 by 400 units allow 0.01, which absorbs rounded
    // coordinates.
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
    // A masked brush passes as well, since it is a kind of image brush; prepare() tells stencils
    // from pictures later. Nothing is decoded here, so this can be asked of a neighbour at little
    // cost.
    if (!brush || !isPlain(path) || brush->getOpacity() != 1 || brush->getTileMode() != eTileNone ||
        brush->getOptionalContent() || !brush->getAlternateImages().empty() || brush->getColorProfile())
        return nullptr;
    // The viewport is brought into the space of the path's geometry, where it can be compared with
    // the outline and the clip.
    Rect area = brush->getViewport();
    transformRectBounds(brush->getTransform(), area);
    return shows(path.getGeometry().get(), area) && shows(path.getClip().get(), area) ? brush : nullptr;
}

// The cast relies on findWholeImage() having accepted the node.
bool interpolates(IDOMPathNode& path) { return static_cast<IDOMImageBrush&>(*path.getFill()).getInterpolate(); }

// The merged node takes these properties from the first piece alone, so a piece that differs in
// one of them would be painted differently after the merge.
bool paintsAlike(IDOMPathNode& a, IDOMPathNode& b) {
    return a.getFillOverprint() == b.getFillOverprint() && a.getOverprintMode() == b.getOverprintMode() &&
           a.getRenderingIntent() == b.getRenderingIntent() &&
           a.getBlackPointCompensation() == b.getBlackPointCompensation() && interpolates(a) == interpolates(b);
}

// The pieces of one merged image.
class CRun {
public:
    // With masked set, pieces may leave gaps and have masks of their own, and stencils may be
    // merged. Without it, the pieces have to fill a rectangle at every step.
    CRun(ISession& session, bool masked) : m_session(session), m_factory(session.getFactory()), m_masked(masked) {}

    size_t size() const { return m_pieces.size(); }

    // The first piece needs no place, as it defines the grid. For later ones place() compares with
    // the box of the pieces so far, so the box, the area and the list are updated after it has
    // agreed. When this returns false, the node isn't part of the run.
    bool append(const shared_ptr<IDOMNode>& node) {
        std::optional<CPiece> piece = prepare(node);
        if (!piece || (!m_pieces.empty() && !place(*piece)))
            return false;
        m_box = m_pieces.empty() ? piece->box : m_box.with(piece->box);
        m_area += piece->box.area();
        m_overlaps = m_overlaps || piece->overlaps;
        m_pieces.push_back(std::move(*piece));
        return true;
    }

    // Returns false when the pieces are better left apart, as when one turns out to be damaged: its missing rows aren't
    // to be painted.
    bool replaceIn(IDOMNode& parent) {
        const CPiece& first = m_pieces.front();
        if (first.isPhotograph() && !isWhole()) // With a mask it would become many times larger.
            return false;
        // Losses met while reading are held here and passed on once the merged image is certain to
        // be used. If the pieces stay, their losses would otherwise be told for an image that
        // nobody sees.
        CLossReport losses;
        shared_ptr<IDOMImage> image;
        if (!readsSoundly(losses, [&] { image = createImage(); }) || !image)
            return false;
        losses.repeat();
        // The area is in the first piece's pixels, so its corner can be negative: a later piece
        // that lies 100 rows above the first gives a top of -100. The render transform set below
        // brings it to its place.
        const Rect area{m_box.left, m_box.top, m_box.width(), m_box.height()};
        const shared_ptr<IDOMPathNode> merged = IDOMPathNode::createImageRectangle(m_factory, image, area);
        // For a stencil the image is just the shape; the colour comes from the first piece's
        // brush, and is the same in all pieces because their paint agrees.
        if (first.paint)
            merged->setFill(IDOMMaskedBrush::create(m_factory, image,
                                                    staticCast<IDOMMaskedBrush>(first.node->getFill())->getSubBrush(),
                                                    {0, 0, area.width, area.height}, area));
        // This comes after the fill is settled, as a stencil's new brush would otherwise lose the
        // setting.
        static_cast<IDOMImageBrush&>(*merged->getFill()).setInterpolate(interpolates(*first.node));
        // This matrix already contains the old brush's transform and the old node's own, so
        // neither is set again.
        merged->setRenderTransform(first.toParent);
        merged->setEdgeMode(first.node->getEdgeMode());
        merged->setFillOverprint(first.node->getFillOverprint());
        merged->setOverprintMode(first.node->getOverprintMode());
        merged->setRenderingIntent(first.node->getRenderingIntent());
        merged->setBlackPointCompensation(first.node->getBlackPointCompensation());
        // The merged node takes the first piece's place in the painting order. The pieces are
        // consecutive siblings, so nothing that was painted between them changes its order.
        parent.replaceChild(first.node, merged);
        for (size_t i = 1; i < m_pieces.size(); ++i)
            parent.extractChild(m_pieces[i].node);
        return true;
    }

private:
    // Turns a node into a piece at the origin of its own pixels, or returns nothing if it can't be
    // merged with anything. Nothing in the tree is changed.
    std::optional<CPiece> prepare(const shared_ptr<IDOMNode>& node) const {
        const shared_ptr<IDOMImageBrush> brush = findWholeImage(*node);
        if (!brush)
            return {};
        const shared_ptr<IDOMPathNode> path = staticCast<IDOMPathNode>(node);
        const shared_ptr<IDOMImage> source = brush->getImageSource();
        shared_ptr<IDOMImage> image = source;
        // Each call wraps the image as it is so far, so the palette is resolved before the bits
        // are scaled.
        const auto apply = [&](const shared_ptr<IDOMImageFilter>& filter) {
            image = IDOMFilteredImage::create(m_factory, image, filter);
        };
        uint64_t paint = 0;
        // A stencil is merged only in masked mode and with an opaque solid colour, whose hash then
        // stands for the paint that the pieces must share.
        if (const auto stencil = dynamicCast<IDOMMaskedBrush>(brush)) {
            const auto color = dynamicCast<IDOMSolidColorBrush>(stencil->getSubBrush());
            // An overprinting colour spares other inks than an image of it would.
            if (!m_masked || !color || color->getOpacity() != 1 || color->getColor()->getAlpha() != 1 ||
                path->getFillOverprint() || !color->getColor()->hash(paint))
                return {};
        }

        const shared_ptr<IImageFrame> stored = attempt([&] { return source->getImageFrame(m_factory); });
        if (!stored)
            return {}; // Whoever draws or writes it tells what is wrong.
        // Two pieces may have different palettes, so their numbers can't be mixed; the colours
        // behind them can.
        if (stored->getColorSpace()->getColorSpaceType() == eColorSpaceIndexed)
            apply(IDOMImageDeindexerFilter::create(m_factory));
        const shared_ptr<IImageFrame> frame =
            image == source ? stored : attempt([&] { return image->getImageFrame(m_factory); });
        if (!frame)
            return {};
        // The merged mask is all or nothing, so partly transparent pixels can't be kept. A simple
        // mask is taken in masked mode, but not on a stencil, which is a mask already.
        const eExtraChannelType extra = frame->getExtraChannelType();
        if (extra == eECAlpha || extra == eECPremultipliedAlpha || (extra != eECNone && (!m_masked || paint)))
            return {};
        const Rect view = brush->getViewbox();
        const double width = frame->getWidth(), height = frame->getHeight();
        // The viewbox counts in 1/96 inch. At 300 pixels per inch the factor is 3.125, so a
        // viewbox 192 wide covers an image of 600 pixels.
        const double xPixels = frame->getXResolution() / 96, yPixels = frame->getYResolution() / 96;
        // The viewbox has to cover the image exactly, as the rows are later copied whole and a
        // cropped part would reappear.
        if (!isNear(view.x * xPixels, 0) || !isNear(view.y * yPixels, 0) || !isNear(view.width * xPixels, width) ||
            !isNear(view.height * yPixels, height))
            return {};
        // This leads from pixels to the viewport, then through the brush's transform and the
        // node's own, into the parent's space. There the pieces can be compared even if their
        // nodes have different transforms.
        const Matrix toParent =
            concat(concat(mapPixelsToViewport(*brush, *frame), brush->getTransform()), path->getRenderTransform());
        // The determinant is 0 for an image squeezed to a line or a point, and place() divides by
        // it.
        if (toParent.a * toParent.d == toParent.b * toParent.c)
            return {};
        // Samples of up to 8 bits become 8 and larger ones 16, so a sample fills whole bytes: 1
        // bit becomes 8, 12 bits become 16.
        const uint8_t bits = frame->getBitsPerComponent() > 8 ? 16 : 8;
        if (bits != frame->getBitsPerComponent())
            apply(IDOMImageBitScalerFilter::create(m_factory, bits));
        return CPiece{path,
                      source,
                      image,
                      stored->getColorSpace(),
                      frame->getColorSpace(),
                      stored->getBitsPerComponent(),
                      bits,
                      extra != eECNone,
                      paint,
                      toParent,
                      {0, 0, width, height},
                      {},
                      {},
                      {},
                      {},
                      false};
    }

    // Both values are in pixels wherever this is used, so a hundredth of a pixel is let pass.
    static bool isNear(double a, double b) { return std::abs(a - b) <= 0.01; }

    // Moves the piece's box to its place among the others, if it has one.
    bool place(CPiece& piece) {
        CPiece& first = m_pieces.front();
        const Matrix &grid = first.toParent, &own = piece.toParent;
        // The tolerance is a thousandth of the first piece's value. Where that is 0, as b and c
        // are in an upright image, the other has to be exactly 0 too.
        const auto agree = [](double a, double b) { return std::abs(a - b) <= std::abs(b) / 1000; };
        if (!agree(grid.a, own.a) || !agree(grid.b, own.b) || !agree(grid.c, own.c) || !agree(grid.d, own.d) ||
            piece.bits != first.bits || piece.paint != first.paint || piece.isPhotograph() != first.isPhotograph() ||
            !colorSpacesEqual(piece.space, first.space) || !paintsAlike(*piece.node, *first.node))
            return false;
        // The offset in the parent's space is turned into pixels by the inverse of the grid's
        // matrix. With a = d = 0.5 and b = c = 0, an offset dy of 100 gives y = 100 * 0.5 / 0.25 =
        // 200 rows.
        const double dx = own.e - grid.e, dy = own.f - grid.f, determinant = grid.a * grid.d - grid.b * grid.c;
        const double x = (dx * grid.d - dy * grid.c) / determinant, y = (dy * grid.a - dx * grid.b) / determinant;
        const double column = std::round(x), row = std::round(y);
        // A piece between two pixels would have to be resampled to fit the grid.
        if (!isNear(x, column) || !isNear(y, row))
            return false;
        const CBox box = piece.box = {column, row, column + piece.box.right, row + piece.box.bottom};
        // Without a mask, the grown box must have just the area that its parts cover. A 100 by 30
        // piece below one of 100 by 50 fits, with 8000 = 5000 + 3000; one only 90 wide doesn't, as
        // 5000 + 2700 falls short.
        const CBox all = m_box.with(box);
        // The size is checked before continues(), which may have to decode pieces. At 4 bytes for
        // each pixel the limit is 67,108,864 pixels, gaps included, so two distant pieces can't
        // ask for a huge image.
        if (all.area() * double(getPixelBytes()) > mostBytes || !continues(piece))
            return false;
        // Without a mask no pixel may stay unpainted.
        return m_masked || all.area() == m_box.area() + box.area() - m_box.shared(box).area();
    }

    // Tells whether the piece was cut from the same picture as those that it touches.
    bool continues(CPiece& piece) {
        // One seam gathers the steps towards every neighbour, so a piece that touches several is
        // judged by their sum.
        CSeam seam;
        bool touches = false;
        for (CPiece& other : m_pieces) {
            if (!piece.box.touches(other.box))
                continue;
            touches = true;
            // For pieces that just meet, one side of this is 0 or negative and the other gives the
            // length of the seam. At a mere corner neither is positive, and nothing is compared.
            const CBox common = piece.box.shared(other.box);
            piece.overlaps = piece.overlaps || common.area() > 0;
            // Stencils and drawings have steps everywhere, and lose nothing when they are joined.
            if (piece.paint || piece.hasMask || piece.sourceBits < 8 || common.area() > 0)
                continue;
            // The sides are read as late as this, so pieces that need no comparison aren't decoded
            // for it.
            if (!examine(piece) || !examine(other))
                return false;
            const size_t samples = piece.space->getNumComponents();
            // The area in common is empty here, so pieces that share columns lie one above the
            // other, and the smaller top tells which is the upper one.
            const CPiece &upper = piece.box.top < other.box.top ? piece : other,
                         &lower = &upper == &piece ? other : piece;
            // The bottom of a piece with a single row is never filled, so hasRows() must be asked
            // before it is used.
            if (common.right > common.left && upper.hasRows() && lower.hasRows())
                seam.add(upper.bottom, upper.box.left, lower.top, lower.box.left, common.left, common.right, samples);
            const CPiece &before = piece.box.left < other.box.left ? piece : other,
                         &behind = &before == &piece ? other : piece;
            if (common.bottom > common.top && before.hasColumns() && behind.hasColumns())
                seam.add(before.right, before.box.top, behind.left, behind.box.top, common.top, common.bottom, samples);
        }
        return touches && seam.isWithinPicture();
    }

    // Reads the sides of a piece. Returns false if it is damaged.
    bool examine(CPiece& piece) const {
        // A piece is compared with each later neighbour, but its sides are kept from the first
        // time.
        if (!piece.top.outer.empty())
            return true;
        CLossReport losses; // Whoever draws or writes it tells them.
        return readsSoundly(losses, [&] {
            const auto height = size_t(piece.box.height()), sample = size_t(piece.bits / 8);
            const size_t samples = piece.space->getNumComponents(), rowSamples = size_t(piece.box.width()) * samples;
            // These are indexes of first samples. In a row of 4 pixels with 3 samples, last is 9,
            // next 3 and nextToLast 6. With a single column last and next are 0, so the inner
            // samples equal the outer ones and stay within the row.
            const size_t last = rowSamples - samples, next = std::min(samples, last), nextToLast = last - next;
            std::vector<uint8_t> above;
            readRows(*piece.image, [&](const std::vector<uint8_t>& row, size_t y) {
                for (size_t i = 0; i < samples; ++i) {
                    piece.left.add(&row[i * sample], &row[(next + i) * sample]);
                    piece.right.add(&row[(last + i) * sample], &row[(nextToLast + i) * sample]);
                }
                for (size_t i = 0; i < rowSamples * sample; i += sample) {
                    // The top needs the first two rows, so it is filled when the second arrives,
                    // with the first still in above. An image of one row gives that row for both.
                    if (y == 1 || height == 1)
                        piece.top.add(y ? &above[i] : &row[i], &row[i]);
                    // The last row is the outer one here and the row before it the inner one. With
                    // a single row y stays 0, and the bottom stays empty.
                    if (y > 0 && y + 1 == height)
                        piece.bottom.add(&row[i], &above[i]);
                }
                // The row is copied because readRows() uses the same buffer for the next one. It
                // must come last, as the code above still needs the row before.
                above = row;
            });
        });
    }

    // Damage shows in two ways: reading fails, or it goes on and reports an image read in part.
    // The second is found by comparing the number of such reports before and after, counted inside
    // the scope.
    template<class Read> static bool readsSoundly(CLossReport& losses, Read&& read) {
        const CLossScope scope(&losses);
        const uint64_t before = countReportedLosses(lossImageInPart);
        return attempt([&] {
                   read();
                   return true;
               }) &&
               countReportedLosses(lossImageInPart) == before;
    }

    // The work gets each row, and its number.
    template<class Work> void readRows(IDOMImage& image, Work&& work) const {
        // Rows are read in order and can't be asked for by number, so each pass gets the frame
        // anew.
        const shared_ptr<IImageFrame> frame = image.getImageFrame(m_factory);
        // The buffer is reused for each row, so the work has to copy what it wants to keep.
        std::vector<uint8_t> row(frame->getRowBytes());
        for (size_t y = 0, height = frame->getHeight(); y < height; ++y) {
            frame->readScanLine(row.data(), row.size());
            work(row, y);
        }
    }

    // Tells whether the pieces cover the whole area, each a part of its own.
    bool isWhole() const { return !m_overlaps && m_area == m_box.area(); }

    // A mask adds one sample: RGB with 8 bits takes 3 bytes, or 4 with a mask, and with 16 bits 8.
    // It needs a first piece, whose format the others share.
    size_t getPixelBytes() const {
        return size_t(m_pieces.front().space->getNumComponents() + m_masked) * m_pieces.front().bits / 8;
    }

    // The edges are whole numbers, as place() rounds them, so the cast loses nothing.
    uint32_t getWidth() const { return uint32_t(m_box.width()); }
    uint32_t getHeight() const { return uint32_t(m_box.height()); }

    shared_ptr<IDOMImage> createImage() const {
        if (m_pieces.front().paint)
            return createStencil();
        // Pieces that tile the box in one format needn't be converted: JPEG data are joined if
        // possible, and otherwise the stored samples are copied. The rest is painted from the
        // converted images.
        if (isWhole() && haveSameSamples()) {
            const shared_ptr<IDOMImage> joined = joinPhotograph();
            return joined ? joined : joinSamples();
        }
        return createPicture();
    }

    // Besides having equal formats, each piece has to start on a whole byte, since joinSamples()
    // doesn't shift bits. With one bit for each pixel, a piece at column 16 passes and one at
    // column 12 doesn't.
    bool haveSameSamples() const {
        const CPiece& first = m_pieces.front();
        const size_t pixelBits = first.sourceSpace->getNumComponents() * first.sourceBits;
        return std::ranges::all_of(m_pieces, [&](const CPiece& piece) {
            return !piece.hasMask && piece.sourceBits == first.sourceBits &&
                   colorSpacesEqual(piece.sourceSpace, first.sourceSpace) &&
                   size_t(piece.box.left - m_box.left) * pixelBits % 8 == 0;
        });
    }

    // Returns null unless the pieces are parts of one JPEG image, whose data can stay as they are.
    shared_ptr<IDOMImage> joinPhotograph() const {
        // Positions count from the corner of the whole box, which needn't be that of the first
        // piece.
        std::vector<CJPEGPart> parts;
        for (const CPiece& piece : m_pieces) {
            if (!isCodedLike(*piece.source, *m_pieces.front().source))
                return nullptr;
            parts.push_back({piece.source->getStream(), uint32_t(piece.box.left - m_box.left),
                             uint32_t(piece.box.top - m_box.top)});
            parts.back().data->open();
        }
        const CStoredStreams streams(m_session, false);
        // JPEG data that can't be joined as they are give null, and createImage() goes on with
        // their samples.
        if (!joinJPEGData(parts, getWidth(), getHeight(), streams.output))
            return nullptr;
        streams.output->close();
        const auto data = dynamicCast<IDOMPDFImage>(m_pieces.front().source);
        if (!data)
            return IDOMJPEGImage::create(m_factory, streams.input, hasXPSInks(*m_pieces.front().source));
        // Only the data and the size are new. The decoding parameters come from the first piece,
        // which isCodedLike() has compared with the others where they matter for the colours.
        return IDOMPDFImage::create(m_factory, streams.input, data->getFilterKinds(), data->getDecodeParams(),
                                    data->getDataColorSpace(), int32_t(getWidth()), int32_t(getHeight()),
                                    data->getBitsPerComponent(), data->getDecode());
    }

    // A missing property counts as false.
    static bool hasXPSInks(IDOMImage& image) {
        bool xps = false;
        return image.getImageProperties()->getBool(u"XpsJpeg", xps) && xps;
    }

    // Tells whether both are JPEG data that mean the same colours.
    static bool isCodedLike(IDOMImage& image, IDOMImage& first) {
        if (dynamic_cast<IDOMJPEGImage*>(&image))
            return dynamic_cast<IDOMJPEGImage*>(&first) && hasXPSInks(image) == hasXPSInks(first);
        const auto *const own = dynamic_cast<IDOMPDFImage*>(&image), *const others =
                                                                         dynamic_cast<IDOMPDFImage*>(&first);
        // Missing parameters give -1, so an image that says nothing about the transform isn't
        // joined with one that states it.
        const auto transformOf = [](const IDOMPDFImage& data) {
            const auto parameters = dynamicCast<IDOMPDFImage::DCTParams>(data.getDecodeParam(0));
            return parameters ? int64_t(parameters->colorTransform) : -1;
        };
        // The data must be JPEG with no other filter around them, as they are joined in coded
        // form. Colour keys make pixels transparent and are refused. The first piece is also
        // compared with itself, so it has to meet these rules too.
        return own && others && own->getFilterKinds() == IDOMPDFImage::FilterKinds{eImageJPEG} &&
               own->getFilterKinds() == others->getFilterKinds() && own->getColorKeys().empty() &&
               own->getDecode() == others->getDecode() && transformOf(*own) == transformOf(*others);
    }

    // Copies the samples as they are, be they single bits or the numbers of a palette's colours.
    shared_ptr<IDOMImage> joinSamples() const {
        const CPiece& first = m_pieces.front();
        // The writer gets the source's colour space and bits, so an indexed image stays indexed.
        CStoredImageWriter writer(m_session, first.sourceSpace, getWidth(), getHeight(), first.sourceBits, eECNone,
                                  first.sourceBits == 1 ? first.source->getImageType() : getType());
        // Rows are filled up to whole bytes: 20 pixels of one bit take 3 bytes.
        const size_t pixelBits = first.sourceSpace->getNumComponents() * first.sourceBits,
                     rowBytes = (getWidth() * pixelBits + 7) / 8;
        std::vector<uint8_t> pixels(rowBytes * getHeight());
        for (const CPiece& piece : m_pieces) {
            // The last byte may hold padding, but only at the right edge of the box: a piece
            // further to the right starts on a whole byte, so the one before it ends there.
            const size_t bytes = (size_t(piece.box.width()) * pixelBits + 7) / 8;
            uint8_t* const corner = &pixels[size_t(piece.box.top - m_box.top) * rowBytes +
                                            size_t(piece.box.left - m_box.left) * pixelBits / 8];
            readRows(*piece.source, [&](const std::vector<uint8_t>& row, size_t y) {
                std::memcpy(corner + y * rowBytes, row.data(), bytes);
            });
        }
        for (size_t y = 0; y < getHeight(); ++y)
            writer.writeRow(&pixels[y * rowBytes]);
        return writer.finish();
    }

    // A pixel is painted if any of the pieces paints it.
    shared_ptr<IDOMImage> createStencil() const {
        const CPiece& first = m_pieces.front();
        const size_t width = getWidth(), height = getHeight(), sample = first.bits / 8u, rowBytes = width * sample;
        // Zero means unpainted, so gaps between the pieces need no further work.
        std::vector<uint8_t> pixels(rowBytes * height);
        for (const CPiece& piece : m_pieces) {
            uint8_t* const corner =
                &pixels[size_t(piece.box.top - m_box.top) * rowBytes + size_t(piece.box.left - m_box.left) * sample];
            readRows(*piece.image, [&](const std::vector<uint8_t>& row, size_t y) {
                uint8_t* const to = corner + y * rowBytes;
                // The larger sample wins, whatever the order of the pieces: 0x40 over 0xC0 leaves
                // 0xC0. The bytes are compared from the first on, which orders 16-bit samples by
                // their first byte.
                for (size_t i = 0, end = size_t(piece.box.width()) * sample; i < end; i += sample)
                    if (std::memcmp(&row[i], to + i, sample) > 0)
                        std::memcpy(to + i, &row[i], sample);
            });
        }
        // If every piece came with single bits, the result is packed into bits again. The samples
        // then have 8 bits each, so row[x] below is pixel x.
        const bool isHard = std::ranges::all_of(m_pieces, [](const CPiece& piece) { return piece.sourceBits == 1; });
        CStoredImageWriter writer(m_session, first.space, getWidth(), getHeight(), isHard ? 1 : first.bits, eECNone,
                                  first.source->getImageType());
        std::vector<uint8_t> packed((width + 7) / 8);
        for (size_t y = 0; y < height; ++y) {
            const uint8_t* const row = &pixels[y * rowBytes];
            if (!isHard) {
                writer.writeRow(row);
                continue;
            }
            // The bits are added with OR, so those of the row before have to go first.
            std::ranges::fill(packed, uint8_t(0));
            // The first pixel takes the highest bit: pixel 10 goes to byte 1 as 0x80 >> 2 = 0x20.
            for (size_t x = 0; x < width; ++x)
                packed[x / 8] |= uint8_t((row[x] & 0x80) >> x % 8);
            writer.writeRow(packed.data());
        }
        return writer.finish();
    }

    // Paints the pieces in their order, so that a later one covers an earlier one as it did on the
    // page.
    shared_ptr<IDOMImage> createPicture() const {
        const CPiece& first = m_pieces.front();
        const uint32_t width = getWidth(), height = getHeight();
        const size_t rowBytes = width * getPixelBytes();
        // The zeros also clear the mask, so a pixel that no piece paints remains a gap.
        std::vector<uint8_t> pixels(rowBytes * height);
        for (const CPiece& piece : m_pieces)
            paint(piece,
                  &pixels[size_t(piece.box.top - m_box.top) * rowBytes +
                          size_t(piece.box.left - m_box.left) * getPixelBytes()],
                  rowBytes);
        // Without gaps the mask says nothing, and would keep the image from formats that have none.
        const size_t pixelBytes = getPixelBytes(), maskBytes = m_masked ? first.bits / 8 : 0;
        // This can be told only after all pieces are painted, as a later one may fill the holes of
        // another.
        const bool dropsMask = m_masked && !hasGaps(pixels, pixelBytes, maskBytes);
        CStoredImageWriter writer(m_session, first.space, width, height, first.bits,
                                  m_masked && !dropsMask ? eECMask : eECNone, getType());
        for (size_t y = 0; y < height; ++y) {
            uint8_t* const row = &pixels[y * rowBytes];
            // Closes the row over the mask samples in place. For RGB with 8 bits, pixel 2 moves
            // from byte 8 to byte 6. Going from left to right never overwrites a pixel that is
            // still to be moved, but its own old and new bytes can overlap, hence memmove. Pixel 0
            // is in place already.
            for (size_t x = 1; dropsMask && x < width; ++x)
                std::memmove(row + x * (pixelBytes - maskBytes), row + x * pixelBytes, pixelBytes - maskBytes);
            writer.writeRow(row);
        }
        return writer.finish();
    }

    // A photograph that came as JPEG strips would become many times larger if an output took it for a drawing.
    eDOMImageType getType() const { return m_pieces.front().isPhotograph() ? eImageJPEG : eImageNone; }

    // The mask comes last in each pixel, and is all or nothing.
    static bool hasGaps(const std::vector<uint8_t>& pixels, size_t pixelBytes, size_t maskBytes) {
        // The first byte of a mask sample is enough, since paint() sets its bytes together.
        for (size_t mask = pixelBytes - maskBytes; mask < pixels.size(); mask += pixelBytes)
            if (pixels[mask] == 0)
                return true;
        return false;
    }

    // Copies one piece into the merged pixels, where corner is the place of its first pixel and
    // rowBytes the length of a merged row.
    void paint(const CPiece& piece, uint8_t* corner, size_t rowBytes) const {
        const size_t width = size_t(piece.box.width()), sample = piece.bits / 8u,
                     color = piece.space->getNumComponents() * sample;
        // The piece and the target may have different pixel sizes: a piece without a mask advances
        // by 3 bytes for RGB with 8 bits while the target advances by 4.
        const size_t step = piece.hasMask ? color + sample : color;
        readRows(*piece.image, [&](const std::vector<uint8_t>& row, size_t y) {
            uint8_t* to = corner + y * rowBytes;
            // prepare() takes no piece with a mask in this mode, so both have the same pixels and
            // the row can be copied at once.
            if (!m_masked) {
                std::memcpy(to, row.data(), width * color);
                return;
            }
            for (const uint8_t* from = row.data(); from < row.data() + width * step;
                 from += step, to += color + sample) {
                // The pixel is left alone rather than cleared, so an earlier piece still shows
                // through the hole.
                if (piece.hasMask && from[color] == 0)
                    continue;
                std::memcpy(to, from, color);
                std::memset(to + color, 0xFF, sample);
            }
        });
    }

    ISession& m_session;
    IEDLClassFactory* const m_factory;
    const bool m_masked;
    std::vector<CPiece> m_pieces;
    // Encloses the pieces so far. Its corner moves when a piece lies above or to the left of the
    // first.
    CBox m_box = {};
    // Overlapping parts count twice, so an equal area could hide a gap; isWhole() therefore asks
    // for m_overlaps as well.
    double m_area = 0; // of all pieces
    bool m_overlaps = false;
};

class CImageMergerTransform : public CTransform<IImageMergerTransform> {
public:
    // The same node can be met inside and outside a knockout group with different results, so what
    // hashState() adds has to be part of the cache key.
    CImageMergerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.stateInCacheKey = true}) {}

    void setMaskedMerge(bool masked) override {
        m_masked = masked;
        // Results made with the other setting no longer apply.
        settingsChanged();
    }

    using CTransform::transform;

    // Inside a knockout group, a masked pixel would still knock out what is below it.
    struct CInKnockout {};
    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        if (!node || !node->getFirstChild())
            return CTransformCommon::transform(node, changed, descend, state);
        // The note is set on a copy, so it reaches everything below the knockout group but not the
        // group's siblings.
        State inside = state;
        if (const auto group = dynamicCast<IDOMTransparencyGroup>(node); group && group->getKnockout())
            inside.note = CTransformNote::of<CInKnockout>();
        // Merging comes before the descent, so the base class meets the merged nodes and not the
        // pieces.
        const bool merged = mergeChildren(*node, m_masked && !inside.note.is<CInKnockout>());
        const Node result = CTransformCommon::transform(node, changed, descend, inside);
        // The base class knows nothing of the merge, so it is added to what it reports.
        changed = changed || merged;
        return result;
    }

    void hashState(uint64_t& key, const State& state) override { hashValue(state.note.is<CInKnockout>(), key); }

private:
    bool mergeChildren(IDOMNode& parent, bool masked) {
        bool merged = false;
        for (Node child = parent.getFirstChild(); child;) {
            checkAbort();
            // A run that ended can't be continued, so each start gets a new one.
            CRun run(*getRoot(), masked);
            // The sibling is taken before anything is replaced, as the child may leave the tree.
            const Node next = child->getNextSibling();
            // An image without a neighbour isn't even opened.
            if (!next || !findWholeImage(*next) || !run.append(child)) {
                child = next;
                continue;
            }
            // This stops at the first node that doesn't fit. That node isn't in the run, so it is
            // still a child of the parent after the replacement, and the next run may start with
            // it.
            for (child = next; child && run.append(child);)
                child = child->getNextSibling();
            // A single piece is left as it is, and so is a run that replaceIn() gives up.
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
