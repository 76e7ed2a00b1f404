/*
 * Checks brushes by their hashes, their conversions into one another and the errors they raise.
 * The fixture makes small images, rectangles and solid brushes, from which the tests build the
 * more complex brushes. Expected matrices and boxes are written out as numbers that follow from
 * the viewbox, viewport and transform given at creation. Errors are compared by number, so a test
 * also notices when a call fails for another reason than the intended one.
 */
#include "dom/paint/dombrush.h"

#include "common/libpack/imagecodec.h"
#include "dom/domclassid.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/domhooks.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domgradient.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/domshading.h"
#include "dom/nodes/domroots.h"
#include "dom/domtest.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/paint/domvisualbrush.h"
#include "dom/nodes/contentdetails.h"
#include "common/pdfobjects/pdfobject.h"

#include "controller/streams/streamclasses.h"

#include <functional>

namespace DIZ {

namespace {

// The helpers need the factory of the base fixture, so they are members rather than free
// functions.
class BrushTest : public DOMTest {
protected:
    // Makes a gray image whose samples are all zero. The resolutions matter as much as the pixel
    // counts, since the size of the image in units follows from both.
    shared_ptr<IDOMImage> makeImage(uint32_t width, uint32_t height, double xResolution, double yResolution,
                                    uint8_t bits = 8) {
        CIORAMemoryStreamClassParams params;
        auto stream = makeStream<IRAInputOutputStream>(factory, params);
        shared_ptr<IImageFrameWriter> writer;
        auto image = IDOMRawImage::create(factory, writer, IDOMColorSpaceDeviceGray::create(factory), width, height,
                                          bits, xResolution, yResolution, eECNone, stream, stream);
        // The writer knows the length of a row for the given bit depth: a one-bit image needs
        // fewer bytes per row than an eight-bit one.
        std::vector<uint8_t> row(writer->getRowBytes());
        for (uint32_t y = 0; y < height; ++y)
            writer->writeScanLine(row.data(), row.size());
        // The image reads from the same stream that the writer fills, so the rows are flushed
        // before it is handed out.
        writer->flush();
        return image;
    }
    // The rectangle is filled with opaque black, the default of makeSolid.
    shared_ptr<IDOMPathNode> makeRect(const Rect& rect) {
        return IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, rect), makeSolid());
    }
    shared_ptr<IDOMSolidColorBrush> makeSolid(float gray = 0, float opacity = 1) {
        return IDOMSolidColorBrush::create(factory, createDeviceGrayColor(factory, gray), opacity);
    }
};

// Collects the transforms in sibling order, which is what lets a test compare them with a fixed
// list. Whatever isn't a path is cast to a group unchecked, so the children may be nothing but
// paths and groups.
std::vector<Matrix> transformsOf(const IDOMNode& group) {
    std::vector<Matrix> transforms;
    for (IDOMNode* child = group.firstChild(); child; child = child->nextSibling())
        transforms.push_back(child->getNodeType() == eNodePath ? static_cast<IDOMPathNode*>(child)->getRenderTransform()
                                                               : static_cast<IDOMGroup*>(child)->getRenderTransform());
    return transforms;
}

// The four places of a unit tile that is mirrored both ways. The second maps x to 2 - x: the
// tile's edge at 1 stays where it is and the one at 0 goes to 2, so the copy fills 1 to 2.
// Together the four fill a square of 2 by 2.
const std::vector<Matrix> mirrors = {{}, {-1, 0, 0, 1, 2, 0}, {1, 0, 0, -1, 0, 2}, {-1, 0, 0, -1, 2, 2}};

} // namespace

TEST_F(BrushTest, solidBrushesHashByContent) {
    auto hashOf = [](const shared_ptr<IDOMBrush>& brush) {
        uint64_t state = 0;
        EXPECT_TRUE(brush->hashInto(state));
        return state;
    };
    auto brush = makeSolid(0.5f);
    // The two brushes have separate colour objects, so equal hashes show that the content counts
    // and not the address.
    EXPECT_EQ(hashOf(brush), hashOf(makeSolid(0.5f)));
    // 0.5 is exact in float and in double, so narrowing can't make the hashes differ.
    constexpr double half = 0.5;
    EXPECT_EQ(hashOf(brush), hashOf(IDOMSolidColorBrush::createFromComponents(
                                 factory, IDOMColorSpaceDeviceGray::create(factory), 1, &half)));
    EXPECT_NE(hashOf(brush), hashOf(makeSolid(0.25f)));
    EXPECT_NE(hashOf(brush), hashOf(makeSolid(0.5f, 0.5f)));
    // Creation and the setter refuse the same opacity with different errors: 504 for the record,
    // 16 for the argument.
    EXPECT_EQ(errorOf([&] { makeSolid(0, 1.5f); }), 504);
    EXPECT_EQ(errorOf([&] { brush->setOpacity(1.5f); }), 16);
    // Made without a record, the brush has no colour yet, and asking for it is an error rather
    // than a null result.
    EXPECT_EQ(errorOf([&] { createInstance<IDOMSolidColorBrush>(factory, classid::CDOMSolidColorBrush)->getColor(); }),
              503);
    // A solid colour looks the same under a scale, so the brush itself comes back and no copy is
    // made.
    EXPECT_EQ(brush->getInverseTransformedBrush(factory, {2, 0, 0, 2, 0, 0}), brush);
}

// Pictures are cached by the hashes of brushes: an edit that doesn't show there leaves the old picture.
TEST_F(BrushTest, everyEditShowsInTheHashOfTheEditedCopyAlone) {
    using Axial = IDOMShadingPatternType2Brush;
    using Circles = IDOMShadingPatternType3Brush;
    using Mesh = IDOMShadingPatternType4567Brush;
    using Linear = IDOMLinearGradientBrush;
    using Radial = IDOMRadialGradientBrush;
    using Tiling = IDOMTilingPatternBrush;
    using Visual = IDOMVisualBrush;
    using Image = IDOMImageBrush;
    // Makes a function from one input to one output, running from 0 to the given end. Another end
    // is enough to get a function with another hash.
    const auto function = [&](float end) {
        IDOMExponentialFunction::Data data;
        data.domain = {0, 1};
        data.range = {0, 1};
        data.numOutputs = 1;
        data.c0 = {0};
        data.c1 = {end};
        return IDOMExponentialFunction::create(factory, data);
    };
    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    // Takes the record by value, so filling in the colour space and function leaves the caller's
    // record alone. It works for the record of each shading type because all of them have these
    // two members.
    const auto shading = [&]<class Data>(Data data, const CClassID& id) {
        data.colorSpace = gray;
        data.function = function(1);
        return createFromRecord<IDOMBrush>(factory, id, data);
    };
    Mesh::Data mesh;
    mesh.bitsPerCoordinate = mesh.bitsPerFlag = mesh.bitsPerComponent = 8;
    // Three pairs: the range of x, that of y and that of the single value passed to the function.
    // At 8 bits each, a flag, two coordinates and one value take up the four bytes of the data
    // below.
    mesh.decode = {0, 1, 0, 1, 0, 1};
    mesh.dataSource = DrunVexa::IPDFString::create("abcd");
    Linear::Data linear;
    linear.endPoint = {9, 0};
    Radial::Data radial;
    linear.stops = {IDOMGradientStop::create(factory, createDeviceGrayColor(factory, 0), 0),
                    IDOMGradientStop::create(factory, createDeviceGrayColor(factory, 1), 1)};
    // Both records point to the same two stops, so an edit that reached a shared stop would show
    // in more than one brush.
    radial.stops = linear.stops;
    radial.radiusX = radial.radiusY = 9;
    const auto linearBrush = createFromRecord<IDOMBrush>(factory, classid::CDOMLinearGradientBrush, linear);
    const auto radialBrush = createFromRecord<IDOMBrush>(factory, classid::CDOMRadialGradientBrush, radial);
    const auto plane = shading(IDOMShadingPatternType1Brush::Data(), classid::CDOMShadingPatternType1Brush);
    const auto axial = shading(Axial::Data(), classid::CDOMShadingPatternType2Brush);
    const auto circles = shading(Circles::Data(), classid::CDOMShadingPatternType3Brush);
    const auto meshBrush = shading(mesh, classid::CDOMShadingPatternType4567Brush);
    const shared_ptr<IDOMBrush> tiling =
        Tiling::create(factory, makeRect({0, 0, 1, 1}), {0, 0, 10, 10}, Tiling::eUncolored, nullptr, 9, 9,
                       Tiling::eConstantSpacing, Matrix());
    const shared_ptr<IDOMBrush> visual = Visual::create(factory, makeRect({0, 0, 1, 1}), {0, 0, 1, 1}, {0, 0, 2, 2});
    const shared_ptr<IDOMBrush> image = Image::create(factory, makeImage(8, 8, 96, 96), emptyRect, {0, 0, 8, 8});
    const shared_ptr<IDOMBrush> solid = makeSolid();

    // The parameter is a function pointer so that T can be deduced from it, which a closure
    // wouldn't allow; hence the plus sign before the lambdas in the table. The cast to a reference
    // throws if an edit is listed under a brush of the wrong type.
    const auto change = []<class T>(void (*edit)(T&)) {
        return [edit](IDOMBrush& brush) { edit(dynamic_cast<T&>(brush)); };
    };
    // type_identity keeps the value out of deduction. Value then comes from the setter alone, and
    // an argument of another type, such as a pointer to a derived class, is converted to it. The
    // closure holds a copy, since the temporaries in the table are gone by the time the edit runs.
    const auto give = []<class T, class Value>(void (T::*set)(Value), const std::type_identity_t<Value>& value) {
        return [set, value](IDOMBrush& brush) { (dynamic_cast<T&>(brush).*set)(value); };
    };
    using ShadingBrush = IDOMShadingPatternBrush;
    // Each row has a brush and edits that must each change its hash. An edit has to set something
    // other than what the brush starts with: the linear gradient ends at 9, so its edit moves the
    // end to 1. Setters of a common base, such as setBBox of shadings, are tried on one brush that
    // has them. A new property that shows in the picture needs an edit here.
    const struct {
        shared_ptr<IDOMBrush> brush;
        std::vector<std::function<void(IDOMBrush&)>> edits;
    } cases[] = {
        {solid, {give(&IDOMSolidColorBrush::setColor, createDeviceGrayColor(factory, 1))}},
        {plane,
         {change(+[](IDOMShadingPatternType1Brush& brush) {
              constexpr float domain[] = {0, 1, 0, 2};
              brush.setDomain(domain);
          }),
          give(&IDOMShadingPatternType1Brush::setShadingMatrix, Matrix{2, 0, 0, 1})}},
        {axial,
         {change(+[](Axial& brush) { brush.setDomain(0, 2); }), give(&Axial::setStartPoint, Point{1, 0}),
          give(&Axial::setEndPoint, Point{1, 0}), change(+[](Axial& brush) { brush.setExtend(true, false); }),
          give(&ShadingBrush::setBBox, CDOMBox{0, 0, 1, 1}),
          give(&ShadingBrush::setBackground, createDeviceGrayColor(factory, 1)),
          give(&ShadingBrush::setFunction, shared_ptr<IDOMFunction>(function(0.5F))),
          give(&ShadingBrush::setColorSpace, shared_ptr<IDOMColorSpace>(IDOMColorSpaceDeviceRGB::create(factory))),
          give(&IDOMTransformableBrush::setTransform, Matrix{2, 0, 0, 1})}},
        {circles,
         {give(&Circles::setStartCenter, Point{1, 0}), give(&Circles::setEndCenter, Point{1, 0}),
          give(&Circles::setStartRadius, 1.0F), give(&Circles::setEndRadius, 1.0F),
          change(+[](Circles& brush) { brush.setExtend(false, true); })}},
        {meshBrush,
         {give(&Mesh::setShadingType, uint8_t(5)), give(&Mesh::setVerticesPerRow, 2),
          give(&Mesh::setBitsPerCoordinate, uint8_t(16)), give(&Mesh::setBitsPerComponent, uint8_t(4)),
          give(&Mesh::setBitsPerFlag, uint8_t(2)), give(&Mesh::setDecode, CEDLVector<float>{0, 2, 0, 1, 0, 1}),
          give(&Mesh::setDataSource, DrunVexa::IPDFString::create("abce")),
          give(&ShadingBrush::setFunction, shared_ptr<IDOMFunction>(function(0.5F)))}},
        {linearBrush,
         {give(&Linear::setStartPoint, Point{1, 0}), give(&Linear::setEndPoint, Point{1, 0}),
          give(&IDOMGradientBrush::setSpreadMethod, IDOMGradientBrush::eRepeat),
          give(&IDOMGradientBrush::setColorInterpolationMode, IDOMGradientBrush::eScRgbLinear),
          give(&IDOMGradientBrush::addStop,
               IDOMGradientStop::create(factory, createDeviceGrayColor(factory, 0.2F), 0.5)),
          change(+[](Linear& brush) { brush.getStops()[0]->setOffset(0.5); })}},
        {radialBrush,
         {give(&Radial::setCenter, Point{1, 0}), give(&Radial::setGradientOrigin, Point{1, 0}),
          give(&Radial::setRadiusX, 1.0), give(&Radial::setRadiusY, 1.0)}},
        {tiling,
         {give(&Tiling::setBBox, CDOMBox{0, 0, 1, 1}), change(+[](Tiling& brush) { brush.setStep(9, 8); }),
          give(&Tiling::setPaintType, Tiling::eColored), give(&Tiling::setTilingType, Tiling::eNoDistortion),
          give(&Tiling::setPatternColor, createDeviceGrayColor(factory, 1)),
          give(&Tiling::setVisual, shared_ptr<IDOMNode>(makeRect({0, 0, 1, 2})))}},
        {visual,
         {give(&Visual::setViewbox, Rect{0, 0, 1, 2}), give(&Visual::setViewport, Rect{0, 0, 1, 2}),
          give(&Visual::setTileMode, eTileFlipX),
          give(&Visual::setVisual, shared_ptr<IDOMNode>(makeRect({0, 0, 1, 2})))}},
        {image,
         {give(&Image::setViewbox, Rect{0, 0, 1, 2}), give(&Image::setViewport, Rect{0, 0, 1, 2}),
          give(&Image::setTileMode, eTileFlipX), give(&Image::setInterpolate, true),
          give(&Image::setImageSource, makeImage(4, 8, 96, 96))}},
    };
    const auto hashOf = [](IDOMBrush& brush) {
        uint64_t state = 0;
        EXPECT_TRUE(brush.hashInto(state));
        return state;
    };
    for (const auto& c : cases) {
        const uint64_t original = hashOf(*c.brush);
        for (const auto& edit : c.edits) {
            // A fresh copy for each edit, so that the edits don't add up and one without effect
            // can't hide behind an earlier one.
            const shared_ptr<IDOMBrush> copy = cloneObject(*c.brush, factory);
            // The copy must start with the same hash; otherwise the difference after the edit
            // would prove nothing.
            EXPECT_EQ(hashOf(*copy), original);
            edit(*copy);
            // The message gives the brush type and the index of the edit in its row, as the
            // closures have no names.
            EXPECT_NE(hashOf(*copy), original) << c.brush->getBrushType() << " " << &edit - c.edits.data();
            // Catches copies that share a changeable part with their original. The gradient edit
            // that moves a stop in place is such a case: it passes only if the clone has stops of
            // its own.
            EXPECT_EQ(hashOf(*c.brush), original) << c.brush->getBrushType() << " " << &edit - c.edits.data();
        }
    }
}

TEST_F(BrushTest, imageBrushBecomesATilingPattern) {
    // 300 pixels at 150 per inch and 150 at 75 are both 2 inches, or 192 units of 1/96 inch. The
    // empty viewbox stands for the whole image, which is why a square of 192 is expected next
    // although the pixel counts differ.
    auto brush =
        IDOMImageBrush::create(factory, makeImage(300, 150, 150, 75), emptyRect, {10, 20, 30, 40}, {1, 0, 0, 1, 5, 0});
    EXPECT_EQ(brush->getViewbox(), (Rect{0, 0, 192, 192}));
    // The brush doesn't tile yet, and without tiling there is no equivalent pattern.
    EXPECT_EQ(errorOf([&] { brush->getEquivalentTilingBrush(factory); }), 99);

    brush->setTileMode(eTileFlipXY);
    auto tiling = brush->getEquivalentTilingBrush(factory);
    // Mirrored both ways, the pattern only repeats after two tiles in each direction, so its cell
    // is 2 by 2 unit tiles.
    EXPECT_EQ(tiling->getBBox(), (CDOMBox{0, 0, 2, 2}));
    // A unit tile is scaled to the viewport's 30 by 40 and moved to 10, 20; the brush's own
    // transform then adds 5 to x, which makes 15.
    EXPECT_EQ(tiling->getTransform(), (Matrix{30, 0, 0, 40, 15, 20}));
    EXPECT_EQ(transformsOf(*tiling->getVisual()), mirrors);
    EXPECT_EQ(brush->getEquivalentTilingBrush(factory), tiling); // kept until the brush changes
    brush->setOpacity(0.5f);
    // The old pattern is still held here, so a new one can't have the same address by chance and
    // the comparison of pointers is sound.
    EXPECT_NE(brush->getEquivalentTilingBrush(factory), tiling);

    auto visual = brush->getEquivalentVisualBrush(factory);
    EXPECT_EQ(visual->getViewport(), brush->getViewport());
    // Unlike the pattern, the visual brush has a tile mode of its own, so the mirrors are kept as
    // a mode instead of being drawn out.
    EXPECT_EQ(visual->getTileMode(), eTileFlipXY);

    // An extra transform on the way is undone.
    auto moved = dynamicCast<IDOMImageBrush>(brush->getInverseTransformedBrush(factory, {2, 0, 0, 2, 0, 0}));
    // The scale of 2 is undone by 0.5, and the offset of 5 shrinks with it to 2.5.
    EXPECT_EQ(moved->getTransform(), (Matrix{0.5, 0, 0, 0.5, 2.5, 0}));
}

TEST_F(BrushTest, visualBrushLosesItsMirrors) {
    auto brush = IDOMVisualBrush::create(factory, makeRect({0, 0, 1, 1}), {0, 0, 10, 10}, {10, 0, 20, 20});
    // Without mirrors there is nothing to replace, so the brush is its own equivalent.
    EXPECT_EQ(brush->getEquivalentVisualBrush(factory), brush);
    brush->setTileMode(eTileFlipX);
    auto plain = brush->getEquivalentVisualBrush(factory);
    EXPECT_EQ(plain->getTileMode(), eTileTile);
    // Mirrored in x alone, the new tile is two old ones wide and one high, counted in old tiles.
    EXPECT_EQ(plain->getViewport(), (Rect{0, 0, 2, 1}));
    // One old tile is the viewport, 20 by 20 at 10, 0, so that is the scale and the offset.
    EXPECT_EQ(plain->getTransform(), (Matrix{20, 0, 0, 20, 10, 0}));
    auto tile = plain->getVisual();
    auto inner = dynamicCast<IDOMGroup>(tile->getFirstChild());
    // The viewbox, 10 wide, is shrunk to a tile of width 1.
    EXPECT_EQ(inner->getRenderTransform(), (Matrix{0.1, 0, 0, 0.1, 0, 0}));
    EXPECT_TRUE(inner->getClip()); // the viewbox
    // The rectangle covers 0 to 0.1 of the first tile. Its mirror image covers 1.9 to 2, so the
    // right edge lies at 2 only if the mirrored copy is there.
    EXPECT_EQ(tile->getBounds(true, true).x + tile->getBounds(true, true).width, 2);
}

TEST_F(BrushTest, tilingPatternBecomesAVisual) {
    using Tiling = IDOMTilingPatternBrush;
    auto pattern = [&](Tiling::ePaintType paintType, float step) {
        return IDOMTilingPatternBrush::create(factory, makeRect({0, 0, 1, 1}), {0, 0, 10, 10}, paintType, nullptr, step,
                                              step, Tiling::eConstantSpacing, Matrix());
    };
    // The cell is 10 wide but repeats after 9, so neighbours overlap by 1. The result is null, not
    // an error, and callers have to expect that.
    EXPECT_FALSE(pattern(Tiling::eColored, 9)->getEquivalentVisualBrush(factory)); // overlapping cells
    auto colored = pattern(Tiling::eColored, 12)->getEquivalentVisualBrush(factory);
    // The viewbox follows the step of 12 and not the box of 10, so that the gap of 2 between cells
    // is kept.
    EXPECT_EQ(colored->getViewbox(), (Rect{0, 0, 12, 12}));
    EXPECT_EQ(pattern(Tiling::eColored, 12)->getPatternColor(), nullptr);

    // The stencil masks a rectangle of the colour, black unless told otherwise.
    auto stencil = pattern(Tiling::eUncolored, 12);
    EXPECT_EQ(stencil->getPatternColor()->getComponentValue(0), 0);
    // The first child is the painted rectangle: its fill carries the colour, and its opacity mask
    // carries the shape of the cell.
    auto path = dynamicCast<IDOMPathNode>(stencil->getEquivalentVisualBrush(factory)->getVisual()->getFirstChild());
    ASSERT_TRUE(path);
    EXPECT_EQ(path->getFill()->getBrushType(), eSolidColorBrush);
    EXPECT_EQ(path->getOpacityMask()->getBrushType(), eVisualBrush);

    // Colouring the content is left to a hook, and without one the call fails.
    EXPECT_EQ(errorOf([&] { stencil->getColoredTilingBrush(factory); }), 100);
    // This hook hands the content back as it is, which is enough to see what the brush does around
    // it.
    domHooks.applyPatternColor = [](IEDLClassFactory*, const shared_ptr<IDOMNode>& content,
                                    const shared_ptr<IDOMColor>&) { return content; };
    auto applied = stencil->getColoredTilingBrush(factory);
    // The hooks are global, so this one is taken out again before it can reach other tests.
    domHooks.applyPatternColor = nullptr;
    EXPECT_EQ(applied->getPaintType(), 1);
    // Even though the hook changed nothing, the result has a visual node of its own.
    EXPECT_NE(applied->getVisual(), stencil->getVisual());
    EXPECT_EQ(applied->getPatternType(), 1);
    EXPECT_EQ(errorOf([&] { pattern(Tiling::ePaintType(3), 12)->setPaintType(Tiling::ePaintType(3)); }), 16);
}

TEST_F(BrushTest, maskedBrushIsAnImageBrushThatNeverTiles) {
    // One bit per pixel can only show or hide, so this mask doesn't count as a soft one.
    auto mask = makeImage(8, 8, 96, 96, 1);
    auto brush = IDOMMaskedBrush::create(factory, mask, makeSolid(), emptyRect, {0, 0, 8, 8});
    EXPECT_EQ(brush->getBrushType(), eMaskedBrush);
    EXPECT_FALSE(brush->isSoftMask(factory));
    const auto outer = IDOMMaskedBrush::create(factory, mask, brush, emptyRect, {0, 0, 8, 8});
    // The outer brush already paints with this one, and closing the ring would leave anything that
    // follows sub-brushes without an end.
    EXPECT_EQ(errorOf([&] { brush->setSubBrush(outer); }), errBadBrush) << "it would paint with itself";
    const auto unfinished = IDOMMaskedBrush::create(factory, mask, nullptr, emptyRect, {0, 0, 8, 8});
    brush->setSubBrush(unfinished);
    // The ring is longer here: unfinished, outer, brush and back to unfinished. Looking at the
    // direct sub-brush alone wouldn't find it, so the whole chain has to be followed.
    EXPECT_EQ(errorOf([&] { unfinished->setSubBrush(outer); }), errBadBrush);
    EXPECT_EQ(errorOf([&] { brush->setTileMode(eTileTile); }), 16);
    EXPECT_EQ(errorOf([&] { brush->getEquivalentTilingBrush(factory); }), 100);
    EXPECT_EQ(errorOf([&] { brush->getEquivalentVisualBrush(factory); }), errUnsupported);
    const auto profile = createInstance<IDOMICCProfile>(factory, classid::CDOMICCProfile);
    // A profile is refused, while null is accepted, so clearing it is harmless.
    EXPECT_EQ(errorOf([&] { brush->setColorProfile(profile); }), errBadArguments);
    brush->setColorProfile(nullptr);
    brush->setSubBrush(IDOMNullBrush::create(factory));
    // The null brush has no pixels to combine with the mask, so there is no equivalent image and
    // the result is null.
    EXPECT_FALSE(brush->getEquivalentImageBrush(factory));
    // Images are only combined when pixel lies on pixel.
    auto image = IDOMImageBrush::create(factory, makeImage(8, 8, 96, 96), emptyRect, {1, 0, 8, 8});
    brush->setSubBrush(image);
    // Both images are 8 by 8 at 96 per inch, so a pixel is one unit. The picture lies one unit to
    // the right of the mask, and this shift alone rules out combining them.
    EXPECT_FALSE(brush->getEquivalentImageBrush(factory));
}

TEST_F(BrushTest, softMasksCheckTheirRecord) {
    auto gray = IDOMColorSpaceDeviceGray::create(factory);
    auto makeGroup = [&](const shared_ptr<IDOMColorSpace>& space) {
        return IDOMTransparencyGroup::create(factory, Matrix(), nullptr, 1, nullptr, eBlendNormal, space, true, false);
    };
    auto black = createDeviceGrayColor(factory, 0);
    auto rgb = IDOMColor::createThreeComponent(factory, IDOMColorSpaceDeviceRGB::create(factory), 1, 0, 0, 0);
    // The type is a plain number so that 2, which is refused, can be tried as well. An error of 0
    // means that creation succeeds. Type 0 refuses a backdrop; type 1 takes one in the group's
    // colour space, so black in RGB fails with a gray group. Type 1 also fails for a group without
    // a colour space, which type 0 accepts.
    const struct {
        shared_ptr<IDOMTransparencyGroup> group;
        int32_t type;
        shared_ptr<IDOMColor> backdrop;
        int32_t error;
    } cases[] = {
        {makeGroup(nullptr), 0, nullptr, 0}, {makeGroup(gray), 0, black, 504},      {makeGroup(gray), 1, black, 0},
        {makeGroup(gray), 1, rgb, 504},      {makeGroup(nullptr), 1, nullptr, 504}, {makeGroup(gray), 2, nullptr, 504},
        {nullptr, 0, nullptr, 504},
    };
    for (const auto& c : cases)
        EXPECT_EQ(errorOf([&] {
                      IDOMSoftMaskBrush::create(factory, c.group, IDOMSoftMaskBrush::eMaskType(c.type), Matrix(),
                                                c.backdrop);
                  }),
                  c.error);
}

} // namespace DIZ
