/*
 * Makes the brushes that paint a colour through a pattern. Solid and white patterns become solid
 * brushes; others become a tiling brush over a cell, a small group of filled paths that shows one
 * repeat of the bitmap. Cells and solid brushes are cached under a hash of what determines their
 * look. Origin, rotation and resolution aren't part of a cell but go into the tiling brush's
 * matrix, so one cell can serve many places on the page.
 */
#include "drunvexa/pcl5in/device/brushes.h"

#include "drunvexa/pcl5in/device/graphicsstate.h"

#include "common/pdfobjects/pdfobject.h"
#include "controller/values/edlhash.h"
#include "dom/nodes/contentdetails.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"
#include "dom/paint/domtilingbrush.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

// The space belongs to the key, as the same components mean another colour in another space.
void hashColor(const Pcl5Color& color, uint64_t& state) {
    hashValue(color.space, state);
    hashBytes(color.components.data(), sizeof color.components, state);
}

// Whatever changes a cell's look must enter this key, or two different patterns would share one
// cell. A monochrome bitmap depends on the current colour, a colour bitmap on its palette instead.
// Origin, quarter turns and resolution stay out, because getBrush applies them outside the cell.
uint64_t hashCell(const Pcl5Color& color, const PatternDefinition& pattern, ePatternGround ground) {
    const PatternBitmap& bitmap = *pattern.bitmap;
    uint64_t state = 0;
    hashValue(std::array{bitmap.width, bitmap.height, bitmap.bitsPerPixel, uint32_t(bitmap.colour)}, state);
    hashBytes(bitmap.rows.data(), uint32_t(bitmap.rows.size()), state);
    if (bitmap.colour) {
        hashValue(std::array{uint32_t(pattern.palette.space), uint32_t(pattern.palette.keepZero)}, state);
        hashBytes(pattern.palette.entries.data(), uint32_t(pattern.palette.entries.size()), state);
    } else {
        hashColor(color, state);
    }
    hashValue(uint32_t(ground), state);
    return state;
}

// A colour pattern that uses only black and white is drawn in grey, as these colours are elsewhere.
Pcl5ColorTable simplifyPalette(const Pcl5ColorTable& palette, size_t highestIndex) {
    // The grey table has one byte for each entry, 0 for black and 255 for white, and keeps the
    // indices valid.
    Pcl5ColorTable gray{eColorSpace::k, Bytes(palette.size())};
    // Entries above the highest index in use aren't looked at, so a colour there doesn't keep the
    // pattern from turning grey.
    for (size_t i = 0; i <= highestIndex; ++i) {
        const Pcl5Color color = palette.getColor(i);
        if (!color.isBlack() && !color.isWhite())
            return palette;
        gray.entries[i] = color.isWhite() ? 255 : 0;
    }
    return gray;
}

// Gives white pixels the colour of one before them. Programs that show a written pattern smaller mix its colours apart
// from the mask that leaves the white out, and it would fade.
void replaceWhite(Bytes& indices, const Pcl5ColorTable& palette) {
    const auto isWhite = [&](uint8_t index) { return palette.getColor(index).isWhite(); };
    // The last pixel comes before the first, as the pattern repeats.
    const auto last = std::find_if_not(indices.rbegin(), indices.rend(), isWhite);
    // A pattern that is white throughout has no colour to spread and stays as it is.
    if (last == indices.rend())
        return;
    // Starting with the last colour serves white pixels at the beginning: white, red, white, blue
    // becomes blue, red, red, blue.
    uint8_t color = *last;
    for (uint8_t& index : indices) {
        if (isWhite(index))
            index = color;
        color = index;
    }
}

} // namespace

shared_ptr<IDOMImage> createTrivialImage(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                         uint32_t bitsPerComponent, uint32_t width, uint32_t height, ByteSpan rows) {
    IDOMTrivialImage::Data data;
    data.space = space;
    // Width and height must fit into 16 bits.
    data.width = uint16_t(width);
    data.height = uint16_t(height);
    data.bitsPerComponent = uint8_t(bitsPerComponent);
    // The height must not be 0, and the rows must all have the same number of bytes: 16 bytes in 8
    // rows make 2 for each.
    data.rowBytes = uint32_t(rows.size() / height);
    data.samples = CEDLVector<uint8_t>(rows.data(), uint32_t(rows.size()));
    return createFromRecord<IDOMImage>(factory, classid::CDOMTrivialImage, data);
}

CPcl5Brushes::CPcl5Brushes(IEDLClassFactory* factory) : m_factory(factory) {}
CPcl5Brushes::~CPcl5Brushes() = default;

// A cached brush may be in use by several nodes, so callers must not change it.
shared_ptr<IDOMBrush> CPcl5Brushes::getSolidBrush(const Pcl5Color& color) {
    uint64_t key = 0;
    hashColor(color, key);
    shared_ptr<IDOMBrush> brush = m_solidBrushes.get(key);
    if (!brush) {
        brush = IDOMSolidColorBrush::create(m_factory, createColor(m_factory, color));
        m_solidBrushes.insert(key, brush);
    }
    return brush;
}

shared_ptr<IDOMImage> CPcl5Brushes::createStencil(const PatternBitmap& bitmap, ByteSpan rows) const {
    return createTrivialImage(m_factory, createColorSpace(m_factory, eColorSpace::k), 1, bitmap.width, bitmap.height,
                              rows);
}

// A single pixel is enough, as the image brush stretches it over the whole tile. In this space 255
// is white, as in simplifyPalette.
shared_ptr<IDOMImage> CPcl5Brushes::createWhitePixel() const {
    constexpr uint8_t white[] = {255};
    return createTrivialImage(m_factory, createColorSpace(m_factory, eColorSpace::k), 8, 1, 1, white);
}

// Returns the stencil that leaves out a colour pattern's white pixels, or null if it has none.
shared_ptr<IDOMImage> CPcl5Brushes::createMaskOfColors(const PatternDefinition& pattern) const {
    const PatternBitmap& bitmap = *pattern.bitmap;
    // Rows are padded to whole bytes: 9 pixels take 2.
    const size_t rowBytes = (bitmap.width + 7) / 8;
    Bytes rows(rowBytes * bitmap.height);
    bool hasWhite = false;
    for (uint32_t y = 0; y < bitmap.height; ++y)
        for (uint32_t x = 0; x < bitmap.width; ++x) {
            // A set bit lets the colour through, and the leftmost pixel has the highest bit: x =
            // 10 sets 0x20 in the row's second byte. Pixel values are wrapped as in
            // createColorImage, so that mask and image agree.
            if (pattern.palette.getColor(pattern.palette.wrap(bitmap.getPixel(x, y))).isWhite())
                hasWhite = true;
            else
                rows[y * rowBytes + x / 8] |= uint8_t(0x80 >> x % 8);
        }
    // Without white pixels a mask would hide nothing, and null spares the caller the masked brush.
    return hasWhite ? createStencil(bitmap, rows) : nullptr;
}

shared_ptr<IDOMImage> CPcl5Brushes::createColorImage(const PatternDefinition& pattern, ePatternGround ground) const {
    const PatternBitmap& bitmap = *pattern.bitmap;
    Bytes indices;
    for (uint32_t y = 0; y < bitmap.height; ++y)
        for (uint32_t x = 0; x < bitmap.width; ++x)
            indices.push_back(uint8_t(pattern.palette.wrap(bitmap.getPixel(x, y))));
    // This has to come before the palette is simplified, which looks at the highest index that is
    // left. On a white ground the white pixels are painted and must stay.
    if (ground == ePatternGround::transparent)
        replaceWhite(indices, pattern.palette);
    // The bitmap must have at least one pixel, as an empty range has no maximum.
    const Pcl5ColorTable palette = simplifyPalette(pattern.palette, std::ranges::max(indices));
    return createTrivialImage(m_factory, createIndexedSpace(m_factory, palette), 8, bitmap.width, bitmap.height,
                              indices);
}

// Returns one tile, which has a unit for each pixel.
shared_ptr<IDOMNode> CPcl5Brushes::getCell(const Pcl5Color& color, const PatternDefinition& pattern,
                                           ePatternGround ground) {
    // The key has to be computed from the same three arguments that the cell is drawn from.
    const uint64_t key = hashCell(color, pattern, ground);
    if (shared_ptr<IDOMNode> known = m_cells.get(key))
        return known;

    const Rect area{0, 0, double(pattern.bitmap->width), double(pattern.bitmap->height)};
    const shared_ptr<IDOMPathGeometry> outline = IDOMPathGeometry::createFromRect(m_factory, area);
    const shared_ptr<IDOMNode> cell = IDOMGroup::create(m_factory);
    const auto fill = [&](const shared_ptr<IDOMBrush>& brush) {
        cell->appendChild(IDOMPathNode::create(m_factory, outline, brush));
    };
    if (pattern.bitmap->colour) {
        shared_ptr<IDOMBrush> brush =
            IDOMImageBrush::create(m_factory, createColorImage(pattern, ground), emptyRect, area);
        // The mask is made from the pattern and not from the image, whose white pixels have been
        // recoloured by now, so it still leaves them out.
        if (ground == ePatternGround::transparent)
            if (const shared_ptr<IDOMImage> mask = createMaskOfColors(pattern))
                brush = IDOMMaskedBrush::create(m_factory, mask, brush, emptyRect, area);
        fill(brush);
    } else {
        // Viewers that smooth the edges of shapes would show what lies beneath between white shapes, but not between
        // images.
        if (ground == ePatternGround::white)
            fill(IDOMImageBrush::create(m_factory, createWhitePixel(), emptyRect, area));
        // The bitmap itself is the stencil, through which the solid colour is painted. On a
        // transparent ground this is the cell's only content, and what lies beneath shows through
        // the clear bits.
        fill(IDOMMaskedBrush::create(m_factory, createStencil(*pattern.bitmap, pattern.bitmap->rows),
                                     getSolidBrush(color), emptyRect, area));
    }
    // Later brushes may share this cell, so it must not be changed once it is here.
    m_cells.insert(key, cell);
    return cell;
}

shared_ptr<IDOMBrush> CPcl5Brushes::getBrush(const Pcl5Color& color, const PatternDefinition& pattern,
                                             const Matrix& nodeToDevice, ePatternGround ground) {
    // Solid and white patterns are settled before the bitmap is dereferenced, so they don't need
    // one. White ignores the current colour.
    if (pattern.kind == PatternDefinition::eKind::solid)
        return getSolidBrush(color);
    if (pattern.kind == PatternDefinition::eKind::white)
        return getSolidBrush(Pcl5Color::white());

    const PatternBitmap& bitmap = *pattern.bitmap;
    // A pattern of 300 dots per inch gets the factor 2, so each of its pixels covers 2 by 2 device
    // pixels.
    const Matrix scale{double(deviceResolution) / bitmap.xResolution, 0, 0,
                       double(deviceResolution) / bitmap.yResolution};
    // The order matters: the cell is scaled, turned about its own corner, and only then moved, so
    // that this corner lands on the pattern's origin whatever the rotation.
    const Matrix cellToDevice =
        concat(concat(scale, quarterTurns(pattern.quarterTurns)), translation(pattern.origin.x, pattern.origin.y));
    const auto width = float(bitmap.width), height = float(bitmap.height);
    // The steps equal the cell's size, so the tiles adjoin without gaps. The inverse cancels the
    // node's own matrix, which keeps the pattern's size and position fixed on the page however the
    // node is transformed.
    return IDOMTilingPatternBrush::create(
        m_factory, getCell(color, pattern, ground), {0, 0, width, height}, IDOMTilingPatternBrush::eColored, nullptr,
        width, height, IDOMTilingPatternBrush::eConstantSpacing, concat(cellToDevice, inverse(nodeToDevice)));
}

} // namespace DrunVexa::pcl5
