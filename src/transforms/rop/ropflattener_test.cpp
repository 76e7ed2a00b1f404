// Pages of raster operations, flattened and drawn, against the same operations done pixel by pixel.
#include "transforms/rop/ropflattener.h"
#include "transforms/transformtest.h"

#include "controller/testerrors.h"
#include "dom/resources/domfontopentype.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/domhooks.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/domproperties.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/nodes/domsearch.h"
#include "drun/storedimage.h"
#include "platform/testhost.h"

#include <functional>
#include <random>

using namespace DIZ;
using namespace DrunVexa;

namespace {

using Pixel = std::array<uint8_t, 3>;
// In gray, shade keeps the second component, so red becomes 16 and blue 64. The four colours thus
// stay distinct on both kinds of page.
constexpr Pixel black{0, 0, 0}, white{255, 255, 255}, red{200, 16, 32}, blue{8, 64, 240};

// A brush, and its colour at each pixel of the page.
struct CPaint {
    shared_ptr<IDOMBrush> brush;
    // It takes whole pixel coordinates of the page, not negative, and must agree with what the
    // brush draws there, as the model is built from it alone.
    std::function<Pixel(int x, int y)> at;
};

// The code is a truth table of eight bits. Its bit number 4 * paint + 2 * source + destination is
// the result for those three bits. So 0x66 has bits 1, 2, 5 and 6 set, which is source XOR
// destination; likewise 0x5A is paint XOR destination, 0x55 inverts the destination, and 0xF0
// copies the paint.
struct CMode {
    uint8_t code;
    bool sourceTransparent = false, paintTransparent = false;
};

// The page has a pixel for each unit.
class RopFlattener : public TransformTest {
protected:
    static constexpr int size = 32;

    // This follows inColor, so paints have to be made after startPage has set it for the page that
    // they are meant for.
    shared_ptr<IDOMColorSpace> space() const {
        if (inColor)
            return IDOMColorSpaceDeviceRGB::create(factory);
        return IDOMColorSpaceDeviceGray::create(factory);
    }
    Pixel shade(Pixel pixel) const { return inColor ? pixel : Pixel{pixel[1], pixel[1], pixel[1]}; }

    // The colour is shaded before the lambda copies it, so that brush and model agree on gray
    // pages too.
    CPaint plain(Pixel color) {
        color = shade(color);
        const float values[] = {color[0] / 255.0f, color[1] / 255.0f, color[2] / 255.0f};
        return {IDOMSolidColorBrush::createFromValues(factory, space(), 1, values), [=](int, int) { return color; }};
    }

    // Slanted stripes of the colours, from samples of 2 by 2 pixels. With a depth, they come from a palette.
    CPaint stripes(std::vector<Pixel> colors, bool tiled = false, uint8_t indexBits = 0) {
        // A tile has as many samples as there are colours, so the diagonal stripes go on unbroken
        // from one tile to the next: three colours give a tile of 3 by 3 samples, or 6 by 6 units.
        // Without tiling, 16 by 16 samples cover the whole page.
        const int count = int(colors.size()), samples = tiled ? count : size / 2;
        CEDLVector<uint8_t> palette;
        for (Pixel& color : colors) {
            color = shade(color);
            for (int i = 0; i < space()->getNumComponents(); ++i)
                palette.push_back(color[i]);
        }
        CStoredImageWriter writer(
            *root, indexBits ? IDOMColorSpaceIndexed::createFromTable(factory, space(), palette) : space(), samples,
            samples, indexBits ? indexBits : 8);
        for (int y = 0; y < samples; ++y) {
            // An indexed row gets a byte for each sample, which is enough at any depth up to 8
            // bits. Other rows start empty and grow by one or three bytes a sample.
            std::vector<uint8_t> row(indexBits ? samples : 0);
            for (int x = 0; x < samples; ++x) {
                const int index = (x + y) % count;
                // Indices are packed from the high bits down. With 2 bits, sample 5 begins at bit
                // 10, so it goes into byte 1, shifted left by 8 - 2 - 2 = 4. The depth must divide
                // 8, since no index is split between bytes.
                if (indexBits)
                    row[x * indexBits / 8] |= uint8_t(index << (8 - indexBits - x * indexBits % 8));
                else
                    row.insert(row.end(), colors[index].begin(), colors[index].begin() + space()->getNumComponents());
            }
            writer.writeRow(row.data());
        }
        // The viewport is 2 units wide for each sample, which is why the lambda halves x and y
        // before it adds them.
        return {IDOMImageBrush::create(factory, writer.finish(), emptyRect, {0, 0, 2.0 * samples, 2.0 * samples},
                                       Matrix(), 1, tiled ? eTileTile : eTileNone),
                [=](int x, int y) { return colors[(x / 2 + y / 2) % count]; }};
    }

    // A drawing whose left half has the one colour, and whose right half the other.
    CPaint halves(Pixel left, Pixel right) {
        // The lambda below copies this array, and with it both colours as shaded for the current
        // page.
        const CPaint paints[] = {plain(left), plain(right)};
        const shared_ptr<IDOMGroup> drawing = IDOMGroup::create(factory);
        for (int i = 0; i < 2; ++i)
            drawing->appendChild(rectangle({i * size / 2.0, 0, size / 2.0, size}, paints[i].brush));
        return {IDOMVisualBrush::create(factory, drawing, {0, 0, size, size}, {0, 0, size, size}),
                [=](int x, int y) { return paints[x >= size / 2].at(x, y); }};
    }

    // The model isn't touched here. Tests that call this directly compare the page with something
    // else, or add operations that cancel out. The two nodes must be distinct, because both become
    // children of the group.
    void addGroup(CMode mode, const shared_ptr<IDOMNode>& source, const shared_ptr<IDOMNode>& paint) {
        const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory);
        group->setProperty(nodekey::ropGroup, PValue(int32_t(mode.code)));
        if (mode.sourceTransparent)
            group->setProperty(nodekey::sourceTransparent, PValue(true));
        if (mode.paintTransparent)
            group->setProperty(nodekey::paintTransparent, PValue(true));
        source->setProperty(nodekey::ropSource, PValue(true));
        paint->setProperty(nodekey::ropPaint, PValue(true));
        group->appendChild(source);
        group->appendChild(paint);
        page->appendChild(group);
    }

    // Adds the group to the page and computes the same operation in the model. The rectangle needs
    // whole coordinates and must lie within 32 by 32, as the model is indexed unchecked.
    void add(CMode mode, const Rect& rect, const CPaint& source, const CPaint& paint) {
        addGroup(mode, rectangle(rect, source.brush), rectangle(rect, paint.brush));
        for (int y = int(rect.y); y < rect.y + rect.height; ++y)
            for (int x = int(rect.x); x < rect.x + rect.width; ++x) {
                const Pixel s = source.at(x, y), p = paint.at(x, y);
                // A white source pixel is governed by sourceTransparent alone: if that is off, the
                // paint is applied there even if it is white and paintTransparent is on. White
                // paint is skipped just where the source isn't white.
                if (s == white ? mode.sourceTransparent : mode.paintTransparent && p == white)
                    continue;
                for (int c = 0; c < 3; ++c) {
                    // The old value is taken out and the sample cleared, so that the loop can set
                    // the result bit by bit.
                    const uint8_t d = std::exchange(model[y][x][c], 0);
                    for (int bit = 0; bit < 8; ++bit) {
                        // For code 0x66, source 200 and destination 255 over black paint, bit 0
                        // gives term 1, whose bit in the code is set, and bit 3 gives term 3,
                        // whose bit is clear. All eight bits together make 55, which is 200 XOR
                        // 255.
                        const int term = (p[c] >> bit & 1) * 4 + (s[c] >> bit & 1) * 2 + (d >> bit & 1);
                        model[y][x][c] |= uint8_t((mode.code >> term & 1) << bit);
                    }
                }
            }
    }

    // Starts afresh with an empty page and a white model, which stands for the bare paper. It has
    // to come before the paints and groups of that page.
    void startPage(bool color) {
        inColor = color;
        page = IDOMFixedPage::create(factory, size, size);
        model.assign(size, std::vector<Pixel>(size, white));
    }
    // At 96 dpi the flattener computes one pixel for each unit, just as the model does. The page
    // is changed in place, and needs at least one ROP group for `changed` to become true.
    void flatten(uint32_t resolution = 96) {
        const shared_ptr<IRopFlattenerTransform> flattener = IRopFlattenerTransform::create(root);
        flattener->setResolution(resolution);
        bool changed = false;
        flattener->transform(page, changed);
        EXPECT_TRUE(changed);
    }
    int countDeviations() {
        const CPicture picture = render(page, 1, space());
        int count = 0;
        // A gray picture has one component, so only the first sample of each model pixel is
        // compared; the other two equal it.
        for (int y = 0; y < size; ++y)
            for (int x = 0; x < size; ++x)
                count += picture.at(x, y) != std::vector<int>(&model[y][x][0], &model[y][x][0] + picture.components);
        return count;
    }
    std::vector<uint32_t> getImageWidths() {
        std::vector<uint32_t> widths;
        // The callback returns false even for a match, so that the search goes on and collects the
        // widths in the order it meets them. These are samples of the stored images, not units of
        // the page.
        containsNode(*page, [&](IDOMNode& node) {
            auto* path = dynamic_cast<IDOMPathNode*>(&node);
            if (const auto brush = dynamicCast<IDOMImageBrush>(path ? path->getFill() : nullptr))
                widths.push_back(brush->getImageSource()->getImageFrame(factory)->getWidth());
            return false;
        });
        return widths;
    }

    bool inColor = true;
    shared_ptr<IDOMFixedPage> page;
    // Indexed by row, then column, and kept in three components on gray pages as well.
    std::vector<std::vector<Pixel>> model;
};

} // namespace

TEST_F(RopFlattener, overlappingOperationsEqualTheModel) {
    // The flattener picks gray or RGB pixels by the colours it finds on the page, so both ways are
    // taken.
    for (const bool color : {false, true}) {
        startPage(color);
        add({0xF0}, {2, 2, 20, 20}, plain(black), plain(red));
        add({0xCC, true}, {0, 10, 30, 8}, stripes({white, black}, false, 1), plain(black));
        add({0xFC, true}, {0, 16, 30, 8}, stripes({white, blue, red}), plain(black));
        add({0x66}, {8, 4, 20, 20}, stripes({blue, white, red}), plain(black));
        // 0xB8 keeps the destination where the source bit is 1, and takes the paint where it is 0.
        add({0xB8, true, true}, {4, 12, 24, 18}, stripes({black, white, blue}), stripes({white, red}, true));
        add({0xFC, false, true}, {20, 0, 12, 32}, plain(black), stripes({white, blue}, true));
        add({0x5A, false, true}, {0, 0, 12, 12}, plain(black), stripes({white, red}, true));
        // The inversion stops one row above the bottom, so the last row must keep what the earlier
        // operations left.
        add({0x55}, {0, 0, 32, 31}, plain(black), plain(black));
        add({0x66}, {10, 20, 12, 10}, halves(red, blue), plain(black));
        flatten();
        EXPECT_EQ(countDeviations(), 0) << color;
    }
}

// Four rows and columns of samples for each pixel, which lie upright, upside down or turned.
TEST_F(RopFlattener, imagesFinerThanThePixelsAreReadInAnyDirection) {
    // There are 128 samples a side, so twice the column or row is at most 254: it fits a byte, and
    // no two columns or rows share a value.
    constexpr int scale = 4, samples = size * scale;
    const auto colorAt = [](int column, int row) { return Pixel{uint8_t(2 * column), uint8_t(2 * row), 77}; };
    const double side = size;
    // Each matrix maps the square of 32 by 32 onto itself, so the picture fills the page in each
    // direction.
    for (const Matrix& matrix :
         {Matrix(), {1, 0, 0, -1, 0, side}, {0, 1, 1, 0, 0, 0}, {0, -1, 1, 0, 0, side}, {-1, 0, 0, 1, side, 0}}) {
        startPage(true);
        CStoredImageWriter writer(*root, space(), samples, samples, 8);
        for (int row = 0; row < samples; ++row) {
            std::vector<Pixel> pixels;
            for (int column = 0; column < samples; ++column)
                pixels.push_back(colorAt(column, row));
            writer.writeRow(pixels[0].data());
        }
        Matrix toImage;
        invertMatrix(matrix, toImage);
        const CPaint picture{IDOMImageBrush::create(factory, writer.finish(), emptyRect, {0, 0, side, side}, matrix),
                             [=](int x, int y) {
                                 // Each pixel is expected to have the sample found at its centre.
                                 // Upright, pixel 3 has its centre at 3.5 * 4 = 14, so it shows
                                 // column 14, whose first component is 28.
                                 const Point point = toImage.map(x + 0.5, y + 0.5);
                                 return colorAt(int(point.x * scale), int(point.y * scale));
                             }};
        add({0x66}, {0, 0, side, side}, picture, plain(black));
        flatten();
        EXPECT_EQ(countDeviations(), 0) << matrix.a << ' ' << matrix.b << ' ' << matrix.c << ' ' << matrix.d;
    }
}

// The image is red left of its middle, and blue right of it.
TEST_F(RopFlattener, slantedImagesAreReadWhereEachPixelLies) {
    // As 0.8² + 0.6² = 1, the matrix turns the image without scaling it.
    constexpr double cosine = 0.8, sine = 0.6, middle = size / 2;
    startPage(true);
    CStoredImageWriter writer(*root, space(), 2, 1, 8);
    const uint8_t row[] = {red[0], red[1], red[2], blue[0], blue[1], blue[2]};
    writer.writeRow(row);
    // The image reaches from -32 to 32, so its two samples meet at 0, which the matrix puts at the
    // middle of the page. No pixel centre lies on that line: the offsets from the middle are odd
    // halves m/2 and n/2, and 4m + 3n is odd, never 0. So each pixel has one definite colour.
    const CPaint slanted{
        IDOMImageBrush::create(factory, writer.finish(), emptyRect, {-size, -size, 2 * size, 2 * size},
                               {cosine, sine, -sine, cosine, middle, middle}, 1, eTileNone),
        [=](int x, int y) { return cosine * (x + 0.5 - middle) + sine * (y + 0.5 - middle) < 0 ? red : blue; }};
    add({0x66}, {4, 4, 24, 24}, slanted, plain(black));
    flatten();
    EXPECT_EQ(countDeviations(), 0);
}

// A slanted image or stencil paints each pixel that it touches, also where the pixel's centre lies beside it.
TEST_F(RopFlattener, slantedImagesHaveNoSeamAlongTheirEdges) {
    const Rect rect{0, 0, 16, 16};
    // A stencil is a gray mask, white throughout, through which the red brush paints. It reads one
    // byte a sample, so its rows use just the first third of the data.
    const auto square = [&](uint32_t samples, bool isStencil) -> shared_ptr<IDOMBrush> {
        CStoredImageWriter writer(*root, isStencil ? IDOMColorSpaceDeviceGray::create(factory) : space(), samples,
                                  samples, 8);
        const std::vector<Pixel> row(samples, isStencil ? white : red);
        for (uint32_t y = 0; y < samples; ++y)
            writer.writeRow(row[0].data());
        if (isStencil)
            return IDOMMaskedBrush::create(factory, writer.finish(), plain(red).brush, emptyRect, rect);
        return IDOMImageBrush::create(factory, writer.finish(), emptyRect, rect);
    };
    // One sample is far coarser than the pixels. With 100 samples on 16 units there are 6.25 for
    // each pixel at 96 dpi, but exactly one at 600 dpi.
    for (const uint32_t samples : {1, 100})
        for (const auto& [isStencil, resolution] : {std::pair{false, 96}, {true, 96}, {false, 600}, {true, 600}}) {
            startPage(true);
            const auto image = rectangle(rect, square(samples, isStencil));
            const auto paint = rectangle(rect, plain(black).brush);
            for (const auto& node : {image, paint})
                node->setRenderTransform({0.8, 0.6, -0.6, 0.8, 14, 4});
            // The model knows upright rectangles only, so this group bypasses it.
            addGroup({0x66}, image, paint);
            flatten(uint32_t(resolution)); // The page itself is drawn at 96 dpi.
            const CPicture picture = render(page, 1, space());
            // Source XOR white is 255 minus the source, here 55, 239 and 223. A pixel along the
            // edge may be untouched or fully inverted, but a blend of the two fails the test.
            const std::vector<int> backdrop{255, 255, 255}, inverted{255 - red[0], 255 - red[1], 255 - red[2]};
            for (uint32_t y = 0; y < size; ++y)
                for (uint32_t x = 0; x < size; ++x)
                    if (const std::vector<int> pixel = picture.at(x, y); pixel != backdrop)
                        EXPECT_EQ(pixel, inverted) << x << ", " << y << ": " << samples << isStencil << resolution;
        }
}

// The codes 0xFC and 0xCC don't read the destination, as bits 2k and 2k + 1 of each are equal. So
// the source image can be recoloured and masked without computing any pixels.
TEST_F(RopFlattener, transparentImagesKeepTheirOwnResolution) {
    const struct {
        CMode mode;
        std::vector<Pixel> colors;
        uint8_t indexBits;
        Pixel paint;
    } cases[] = {
        {{0xFC, true}, {white, black}, 1, red},       {{0xFC, true, true}, {black, white}, 1, blue},
        {{0xCC, true}, {white, black}, 1, red},       {{0xFC, true}, {white, red, blue}, 0, black},
        {{0xCC, true}, {red, white, blue}, 2, white}, {{0xFC, true}, {white, red, white, blue}, 4, black},
    };
    for (const auto& c : cases) {
        startPage(true);
        // The left half gets another ground, so that transparent places must show two different
        // colours through.
        add({0xF0}, {0, 0, 16, 32}, plain(black), plain({90, 90, 0}));
        add(c.mode, {0, 0, 32, 32}, stripes(c.colors, false, c.indexBits), plain(c.paint));
        // An image computed at 600 dpi would be 200 pixels wide. A width of 16 shows that the
        // samples of the stripes were kept.
        flatten(600);
        EXPECT_EQ(countDeviations(), 0) << &c - cases;
        EXPECT_EQ(getImageWidths(), std::vector<uint32_t>{16}) << &c - cases;
    }
}

// Operations that share a pattern share its tile, too. The cells of this one are half empty.
TEST_F(RopFlattener, aPatternKeepsItsPlaceInEachOperation) {
    startPage(true);
    // The cell holds a bar 2 units wide but is repeated every 4. The gap counts as white paint,
    // which 0x5A inverts the destination with.
    const shared_ptr<IDOMGroup> cell = IDOMGroup::create(factory);
    cell->appendChild(rectangle({0, 0, 2, 4}, plain(red).brush));
    const auto bars = [&](int offset) {
        // Adding 32 keeps the left side of the remainder from going negative, as the offsets go up
        // to 30.
        return CPaint{IDOMTilingPatternBrush::create(factory, cell, {0, 0, 2, 4}, IDOMTilingPatternBrush::eColored,
                                                     nullptr, 4, 4, IDOMTilingPatternBrush::eConstantSpacing,
                                                     {1, 0, 0, 1, double(offset), 0}),
                      [=](int x, int) { return (x - offset + 32) % 4 < 2 ? red : white; }};
    };
    // Offsets 0 and 4 put the bars in the same place, and so do -2 and 30. The others need places
    // of their own, though the cell is the same.
    const int offsets[] = {0, 1, 3, 4, -2, 30};
    for (int i = 0; i < 6; ++i)
        add({0x5A}, {double(i), 5.0 * i, 20, 5}, plain(black), bars(offsets[i]));
    flatten();
    EXPECT_EQ(countDeviations(), 0);
}

// The page has a pixel for each 4 by 4 of the printer.
TEST_F(RopFlattener, patternsKeepTheirToneAtLowResolutions) {
    startPage(true);
    // Each pixel drawn at a quarter of the size covers 2 by 2 samples, two white and two black.
    // Their mean is 127.5, hence the 128 with a tolerance of 1 below.
    add({0x5A}, {0, 0, 16, 16}, plain(black), stripes({white, black}, true));
    add({0xA5, false, true}, {16, 0, 16, 16}, plain(black), stripes({white, black}, true));
    add({0xFC, false, true}, {0, 16, 32, 16}, plain(black), stripes({white, red}, true));
    flatten();
    const CPicture picture = render(page, 0.25);
    int reds = 0;
    for (uint32_t x = 0; x < 8; ++x)
        for (uint32_t y = 0; y < 4; ++y) {
            EXPECT_NEAR(picture.at(x, y)[0], 128, 1) << x << " " << y;
            // Where the paint is transparent, pixels must not blend into pink. Instead half of the
            // 32 pixels in these rows should be pure red.
            reds += picture.at(x, y + 4) == std::vector<int>(red.begin(), red.end());
        }
    EXPECT_EQ(reds, 16);

    // A quarter of a picture's samples is left. One for each pixel of the page would be half of those.
    startPage(true);
    add({0xFC, true, true}, {0, 0, 32, 32}, stripes({red}), stripes({white, white, white, black}, true));
    flatten();
    const CPicture sparse = render(page, 0.25);
    reds = 0;
    for (uint32_t x = 0; x < 8; ++x)
        for (uint32_t y = 0; y < 8; ++y) {
            const bool isRed = sparse.at(x, y) == std::vector<int>(red.begin(), red.end());
            // The green component of red is 16, so a mixture with white would have less than 255
            // and fail.
            EXPECT_TRUE(isRed || sparse.at(x, y)[1] == 255) << x << " " << y;
            reds += isRed;
        }
    EXPECT_NEAR(reds, 16, 2);

    startPage(true);
    // The frame has no fill, and its stroke of 8 units reaches from 4 to 12 along the top. Pixel
    // row 1 of the small picture covers units 4 to 8, and its pixels 1 to 6 lie wholly on the
    // stroke.
    const shared_ptr<IDOMPathNode> frame = rectangle({8, 8, 16, 16}, nullptr);
    frame->setStroke(plain(black).brush);
    frame->setStrokeThickness(8);
    addGroup({0x5A}, frame, rectangle({0, 0, 32, 32}, stripes({white, black}, true).brush));
    flatten();
    const CPicture stroked = render(page, 0.25);
    for (uint32_t x = 1; x < 7; ++x)
        EXPECT_NEAR(stroked.at(x, 1)[0], 128, 1) << x;
}

// The height of an A4 sheet isn't whole in the page's pixels, nor is the resolution that the picture is reduced to.
TEST_F(RopFlattener, patternsStaySharpOnPagesOfAnyHeight) {
    startPage(false);
    // Only the page is replaced; the model keeps its 32 rows.
    page = IDOMFixedPage::create(factory, size, size - 0.1);
    add({0x5A}, {0, 0, size, size}, plain(black), stripes({white, black}, true));
    flatten();
    // At half size each pixel covers one sample of the pattern. It must be plain black or white as
    // in the model, where smoothing would leave gray.
    const CPicture picture = render(page, 0.5);
    for (uint32_t y = 0; y < size / 2; ++y)
        for (uint32_t x = 0; x < size / 2; ++x)
            EXPECT_EQ(picture.at(x, y)[0], model[2 * y][2 * x][0]) << x << " " << y;
}

TEST_F(RopFlattener, anOpaqueResultDropsThoseThatItHides) {
    startPage(true);
    // This lies wholly inside the last rectangle, so its image is dropped. The next one reaches
    // out to 26 and has to stay, which leaves the widths 10 and 20.
    add({0x66}, {4, 4, 8, 8}, stripes({red, blue}), plain(black));
    add({0x66}, {16, 16, 10, 10}, stripes({red, blue}), plain(black));
    add({0x55}, {0, 0, 20, 20}, plain(black), plain(black));
    flatten();
    EXPECT_EQ(countDeviations(), 0);
    EXPECT_EQ(getImageWidths(), (std::vector<uint32_t>{10, 20}));
}

TEST_F(RopFlattener, solidOperandsOnFlatColourNeedNoImage) {
    startPage(true);
    // The order matters. This one makes the whole page one flat colour, so the next still finds a
    // single colour beneath it. The third crosses both colours, but needs neither.
    add({0x66}, {0, 0, 32, 32}, plain(red), plain(black));
    add({0x5A}, {4, 4, 20, 20}, plain(black), plain(blue));
    add({0x0F}, {0, 16, 32, 8}, plain(black), plain(red));        // doesn't read the destination
    add({0xEE}, {0, 0, 32, 32}, plain(black), plain(black));      // leaves it as it is
    add({0x55, true}, {0, 0, 32, 32}, plain(white), plain(blue)); // is transparent
    flatten(600);
    EXPECT_EQ(countDeviations(), 0);
    EXPECT_EQ(getImageWidths(), std::vector<uint32_t>{});
}

TEST_F(RopFlattener, anyNumberOfLargeOperationsEndsInAFewImages) {
    // The fixed seed gives the same sequence of numbers in each run.
    std::mt19937 random(1);
    const auto anyPaint = [&] {
        // The paints are made anew at each call, because their colour space depends on the page
        // just started.
        const CPaint paints[] = {plain(black), plain(red), stripes({white, blue, red}), stripes({white, red}, true)};
        return paints[random() % 4];
    };
    // At the last resolution a row has many cells, and an operand several strips.
    for (const uint32_t resolution : {96, 96, 96, 96, 96 * 9, 96 * 9, 96 * 52}) {
        startPage(random() % 2);
        for (int i = 0; i < 16; ++i) {
            // Offsets of at most 5 keep the squares of 26 within the page, as the model requires.
            const double x = random() % 6, y = random() % 6;
            add({uint8_t(random()), random() % 3 == 0, random() % 3 == 0}, {x, y, 26, 26}, anyPaint(), anyPaint());
            add({0xF0}, {double(random() % 28), double(random() % 28), 4, 4}, plain(black), plain(blue));
        }
        flatten(resolution);
        // The mean of 52 by 52 pixels may reach over an edge.
        EXPECT_LE(countDeviations(), resolution > 96 * 9 ? 2 : 0) << resolution;
        // Computed images may have as many pixels together as the page. At 96 dpi that is 1024,
        // and a large operation takes 26 * 26 = 676. The first image leaves 348 and a second would
        // overdraw that, so it and the later ones are merged into one picture.
        EXPECT_LE(getImageWidths().size(), 2u) << resolution;
    }
}

TEST_F(RopFlattener, operationsWithoutEndAreRefused) {
    const platform::scoped_environment small("VEXA_WORK_BUDGET", "10000000");
    // These are made before any page is started, which works because inColor is true at first and
    // stays so here.
    const CPaint paints[] = {plain(red), stripes({white, red})};
    for (const CPaint& paint : paints) {
        const auto flattenMany = [&](int count) {
            startPage(true);
            for (int i = 0; i < count; ++i)
                addGroup({0x5A}, rectangle({0, 0, 32, 32}, paint.brush), rectangle({0, 0, 32, 32}, paint.brush));
            // At 960 dpi an operation covers 320 * 320 = 102400 pixels. Five of them come to about
            // half a million and a thousand to 102 million, while the budget is set to ten
            // million.
            flatten(960);
        };
        EXPECT_NO_THROW(flattenMany(5));
        EXPECT_EQ(errorOf([&] { flattenMany(1000); }), errTooMuchWork);
    }
}

TEST_F(RopFlattener, aHugeSheetIsComputedOnCoarserPixels) {
    startPage(false);
    page = IDOMFixedPage::create(factory, 16000, 16000);
    add({0x66}, {0, 0, 32, 32}, stripes({white, black}), plain(black));
    // This group serves to stretch the area of all operations over the whole sheet. At 384 dpi
    // that is 64000 pixels a side. Halving goes on past 16000, whose square is still above 140
    // million, to 8000. There a unit is half a pixel, so the stripes' image is 16 wide.
    const shared_ptr<IDOMNode> corner = rectangle({15990, 15990, 10, 10}, plain(black).brush);
    // The clone is made before addGroup marks the original as the source, so it doesn't carry that
    // mark.
    addGroup({0x55}, corner, corner->cloneNode(factory));
    flatten(384);
    EXPECT_EQ(getImageWidths(), std::vector<uint32_t>{16});
}

TEST_F(RopFlattener, textAndHairlinesInvertTheirBackdrop) {
    uint32_t face = 0;
    const shared_ptr<IDOMFont> font = findFontByName(factory, "DejaVuSans", face);
    // Each call makes new nodes, as the expected page and the flattened one need their own.
    const auto marks = [&](const shared_ptr<IDOMBrush>& brush) -> std::vector<shared_ptr<IDOMNode>> {
        const shared_ptr<IDOMPathNode> line = IDOMPathNode::createStroked(
            factory, IDOMPathGeometry::createFromAbbreviatedString(factory, "M2,30.1 L30,30.1"), brush);
        line->setStrokeThickness(0);
        line->setThinStroke(true);
        return {IDOMGlyphs::create(factory, u"H", 30, {4, 26}, brush, font), line};
    };
    startPage(true);
    // The stripes are ordinary content, not a ROP group, so the flattener has to draw them into
    // its backdrop to invert them.
    page->appendChild(rectangle({0, 0, 32, 32}, stripes({red, blue}).brush));
    // The copy is taken before any group is added. Its marks are painted in 255 minus red and 255
    // minus blue, which is what an inversion of the stripes should show.
    const auto expected = dynamicCast<IDOMFixedPage>(page->cloneTree(factory));
    for (const shared_ptr<IDOMNode>& mark : marks(stripes({{55, 239, 223}, {247, 191, 15}}).brush))
        expected->appendChild(mark);
    for (const shared_ptr<IDOMNode>& mark : marks(solid(0, 0, 0)))
        addGroup({0x55}, mark, mark->cloneNode(factory));
    flatten(384);
    // Four pixels a unit are 384 dpi, the resolution used for flattening, so the pixels of both
    // pictures coincide. At most 39 of the 128 * 128 may differ.
    EXPECT_LT(render(page, 4).countDifferences(render(expected, 4)), 40u);
}

TEST_F(RopFlattener, manyInversionsOfOneAreaEndInOnePicture) {
    for (const bool color : {false, true}) {
        startPage(color);
        add({0xF0}, {0, 0, 32, 8}, plain(black), plain(blue));
        // Each round paints a black square between two equal inversions. Outside it they cancel
        // out, and inside it black XOR pattern leaves the pattern. The 120 readers are above the
        // 100 from which one picture is considered, and read their area far more than four times.
        for (int i = 0; i < 60; ++i) {
            const CPaint pattern = stripes({white, i % 2 ? red : blue, black}, true);
            add({0x5A}, {3, 3, 26, 26}, plain(black), pattern);
            add({0xF0}, {4.0 + i % 20, 4.0 + i / 3, 3, 3}, plain(black), plain(black));
            add({0x5A}, {3, 3, 26, 26}, plain(black), pattern);
        }
        // Halves that abut inside a pixel invert it once, and the whole inverts it back.
        for (const Rect& half : {Rect{4, 4, 6.3, 9}, Rect{10.3, 4, 5.7, 9}, Rect{4, 4, 12, 9}})
            addGroup({0x55}, rectangle(half, plain(black).brush), rectangle(half, plain(black).brush));
        add({0x66, true}, {8, 8, 10, 10}, stripes({white, red}), plain(black));
        // This comes after the last reader, when the picture is complete, so it stays a solid
        // shape on top. The picture covers just the area that was read, 26 pixels wide.
        add({0xF0}, {20, 20, 12, 12}, plain(black), plain(red));
        flatten();
        EXPECT_EQ(countDeviations(), 0) << color;
        EXPECT_EQ(getImageWidths(), std::vector<uint32_t>{26}) << color;
    }
}

TEST_F(RopFlattener, clippingAndStrokedTextIsInvertedLikeOtherContent) {
    // The content strokes an S in text mode 1, clips two rectangles to a W in mode 7, and strokes
    // an O with a tiling pattern. Each has to reach the backdrop correctly to be inverted.
    const shared_ptr<IDocument> document =
        openPDF({"1 1 0 rg 0 0 72 72 re f BT 1 0 0 RG 2 w /Sans 20 Tf 4 50 Td 1 Tr (S) Tj ET "
                 "q BT /Sans 40 Tf 7 Tr 4 4 Td (W) Tj ET 0 1 0 rg 0 0 30 40 re f 0 0 1 rg 30 0 40 40 re f Q "
                 "BT /Sans 30 Tf 1 Tr 3 w /Pattern CS /Colored SCN 44 20 Td (O) Tj ET"},
                "/Pattern<</Colored 10 0 R>>/Font<</Sans<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>",
                {stream("/PatternType 1/TilingType 1/BBox[0 0 6 6]/XStep 6/YStep 6/Resources<<>>/PaintType 1",
                        "1 0.5 0 rg 0 0 6 3 re f 0 1 1 rg 0 3 6 3 re f")});
    page = document->getPage(0)->editContent();
    // This has to be drawn before flattening, which changes the same page in place.
    const CPicture before = render(page, 2);
    const Rect all{0, 0, page->getWidth(), page->getHeight()};
    addGroup({0x55}, rectangle(all, solid(0, 0, 0)), rectangle(all, solid(0, 0, 0)));
    flatten(192);
    CPicture after = render(page, 2);
    // Inverting the samples once more undoes the operation, so the result can be held against the
    // original picture.
    for (uint8_t& sample : after.samples)
        sample = uint8_t(255 - sample);
    EXPECT_LT(after.countDifferences(before, 2), 200u); // along the edges
}
