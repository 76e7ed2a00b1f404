/*
 * Pins down how gradients and shadings turn into each other, and which colours they have
 * afterwards. The fixture builds small brushes whose stops differ in red alone, so that one number
 * is enough to tell colours apart. Gradients go through normalizeStops or straight to a shading,
 * whose function is then evaluated at chosen places. Shadings go the other way through
 * getEquivalentGradientBrush, or through convertToColorSpace, after which their function is
 * evaluated again. The last two tests read meshes as entries and move them to other colour spaces.
 * Brushes are often changed and asked again within a test, so the order of the steps matters.
 */
#include "dom/paint/domgradient.h"

#include "common/libcmm/colormanager.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/domshading.h"
#include "dom/domtest.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/resources/domiccprofile.h"
#include "common/pdfobjects/pdfobject.h"

namespace DIZ {

namespace {

// Short form of a stop for the test tables. Green and blue are zero and alpha is 1 once makeStops
// has turned it into a real stop.
struct Stop {
    double offset;
    float red;
};

// Each helper makes new stops and colours, so a test may change what it gets without touching
// another brush.
class GradientTest : public DOMTest {
protected:
    shared_ptr<IDOMColor> red(float value) {
        return IDOMColor::createThreeComponent(factory, IDOMColorSpacesRGB::create(factory), 1, value, 0, 0);
    }
    // Keeps the order and the offsets as given, even unsorted ones or those outside 0 to 1,
    // because the normalising test needs such input.
    IDOMGradientBrush::Stops makeStops(std::initializer_list<Stop> stops) {
        IDOMGradientBrush::Stops result;
        for (const Stop& stop : stops)
            result.push_back(IDOMGradientStop::create(factory, red(stop.red), stop.offset));
        return result;
    }
    // The gradient runs along the x axis from the default start point to 10, so a place of 0.25 in
    // its shading lies at x = 2.5.
    shared_ptr<IDOMLinearGradientBrush> makeLinear(std::initializer_list<Stop> stops,
                                                   IDOMGradientBrush::eSpreadMethod spread = IDOMGradientBrush::ePad) {
        IDOMLinearGradientBrush::Data data;
        data.stops = makeStops(stops);
        data.endPoint = {10, 0};
        data.spreadMethod = spread;
        return createFromRecord<IDOMLinearGradientBrush>(factory, classid::CDOMLinearGradientBrush, data);
    }
    // Makes a circle of radius 10 around the default centre. The origin is an x coordinate: 0
    // gives concentric rings, and 10 puts the origin on the circle itself.
    shared_ptr<IDOMRadialGradientBrush> makeRadial(std::initializer_list<Stop> stops,
                                                   IDOMGradientBrush::eSpreadMethod spread, double origin) {
        IDOMRadialGradientBrush::Data data;
        data.stops = makeStops(stops);
        data.radiusX = data.radiusY = 10;
        data.gradientOrigin = {origin, 0};
        data.spreadMethod = spread;
        return createFromRecord<IDOMRadialGradientBrush>(factory, classid::CDOMRadialGradientBrush, data);
    }
};

// Writes each stop as offset:red/alpha with four significant digits and a space after it, so
// expected texts must end with a space too. Only component 0 is shown, which is the gray level if
// the colour is gray.
std::string textOf(const IDOMGradientBrush& brush) {
    std::string text;
    for (const shared_ptr<IDOMGradientStop>& stop : brush.getStops()) {
        char part[64];
        std::snprintf(part, sizeof part, "%.4g:%.4g/%.4g ", stop->getOffset(), stop->getColor()->getComponentValue(0),
                      stop->getColor()->getAlpha());
        text += part;
    }
    return text;
}

} // namespace

TEST_F(GradientTest, stopsAreNormalised) {
    // Where a stop lies outside 0 to 1, the colour at the border is interpolated: from 1 at -0.25
    // to 0 at 0.75, a quarter of the way is done at 0, which leaves 0.75. Likewise 0.75 at 1.5
    // gives 0.5 at 1. If all stops lie before 0, the last colour fills the whole range. Of three
    // stops at the same offset only the outer two count, since the middle one has no width.
    const struct {
        std::initializer_list<Stop> stops;
        const char* normal;
    } cases[] = {
        {{{0.3, 1}, {0.7, 0}}, "0:1/1 0.3:1/1 0.7:0/1 1:0/1 "},
        {{{0.7, 0}, {0.3, 1}}, "0:1/1 0.3:1/1 0.7:0/1 1:0/1 "},
        {{{-0.25, 1}, {0.75, 0}}, "0:0.75/1 0.75:0/1 1:0/1 "},
        {{{0, 0}, {1.5, 0.75}, {2, 1}}, "0:0/1 1:0.5/1 "},
        {{{-2, 0.25}, {-1, 0.5}}, "0:0.5/1 1:0.5/1 "},
        {{{0, 0}, {0.5, 0.25}, {0.5, 0.5}, {0.5, 0.75}, {1, 1}}, "0:0/1 0.5:0.25/1 0.5:0.75/1 1:1/1 "},
    };
    for (const auto& c : cases) {
        auto brush = makeLinear(c.stops);
        brush->normalizeStops(factory, nullptr, eIntentRelativeColorimetric, eBPCDefault);
        EXPECT_EQ(textOf(*brush), c.normal);
    }
    // Who else holds a stop sees no change.
    auto brush = makeLinear({{0, 0}, {1, 1}});
    // Taken before the conversion to gray, so it is the very object the brush held. It must still
    // be sRGB afterwards, while the brush has a gray stop in its place.
    auto stop = brush->getStops()[1];
    brush->normalizeStops(factory, IDOMColorSpaceDeviceGray::create(factory), eIntentRelativeColorimetric, eBPCDefault);
    EXPECT_EQ(brush->getStops()[1]->getColor()->getColorSpace()->getColorSpaceType(), eColorSpaceDeviceGray);
    EXPECT_EQ(stop->getColor()->getColorSpace()->getColorSpaceType(), eColorSpacesRGB);
    // A gradient can't be left without stops, so an empty list is refused.
    EXPECT_EQ(errorOf([&] { brush->setStops({}); }), 16);
    stop->setColor(red(0.25F));
    EXPECT_EQ(stop->getColor()->getComponentValue(0), 0.25F);
    EXPECT_EQ(errorOf([&] { stop->setColor(nullptr); }), errBadArguments);
}

// A null space normally means that of the first stop. If that stop is gray and another is
// coloured, this would take the colour away, so both must end up in sRGB. The loop puts the
// coloured stop first and then second.
TEST_F(GradientTest, colouredStopsKeepTheirColourBesideGrayOnes) {
    for (const uint32_t coloured : {0, 1}) {
        auto brush = makeLinear({{0, 1}, {1, 1}});
        const auto gray = IDOMColor::createOneComponent(factory, IDOMColorSpaceDeviceGray::create(factory), 1, 0.5F);
        // The list is returned by value, but its elements are shared pointers, so setting the
        // colour here reaches the brush's own stop.
        brush->getStops()[1 - coloured]->setColor(gray);
        brush->normalizeStops(factory, nullptr, eIntentRelativeColorimetric, eBPCDefault);
        const auto stops = brush->getStops();
        EXPECT_EQ(stops[1 - coloured]->getColor()->getColorSpace()->getColorSpaceType(), eColorSpacesRGB);
        EXPECT_EQ(stops[coloured]->getColor()->getComponentValue(0), 1) << coloured;
        EXPECT_EQ(stops[coloured]->getColor()->getComponentValue(1), 0) << coloured;
    }
}

TEST_F(GradientTest, linearGradientBecomesAShading) {
    // Two stops at 0.5 make a jump from 0.5 to 1. At 0.499 the first half has reached 0.499, and
    // at 0.501 the second has fallen from 1 to 0.998, so the tolerances below leave no room for a
    // blurred jump.
    auto shading = makeLinear({{0, 0}, {0.5, 0.5}, {0.5, 1}, {1, 0}})->getAsShadingPatternBrush(factory, false, false);
    bool start = false, end = false;
    shading->getExtend(start, end);
    EXPECT_TRUE(start && end);
    // The output vector must have a place for each of the three RGB components before the call,
    // though only red is looked at.
    auto valueAt = [](const shared_ptr<IDOMFunction>& function, float t) {
        CEDLVector<float> values(3);
        function->evaluate({t}, values);
        return values[0];
    };
    EXPECT_NEAR(valueAt(shading->getFunction(), 0.25f), 0.25, 1e-5);
    EXPECT_NEAR(valueAt(shading->getFunction(), 0.499f), 0.5, 2e-3);
    EXPECT_NEAR(valueAt(shading->getFunction(), 0.501f), 1, 3e-3);

    // A single axial shading can only extend its end colours, so a reflected gradient gives null
    // when the spread may not be ignored, and a tiling pattern otherwise.
    auto reflected = makeLinear({{0, 0}, {1, 1}}, IDOMGradientBrush::eReflect);
    EXPECT_FALSE(reflected->getAsShadingPatternBrush(factory, false, false));
    auto tiling = dynamicCast<IDOMTilingPatternBrush>(reflected->getEquivalentBrush(factory, false));
    ASSERT_TRUE(tiling);
    // The tile is measured in gradient lengths: one forwards and one back make 2. The matrix then
    // scales one such length to the 10 units between start and end point.
    EXPECT_EQ(tiling->getBBox(), (CDOMBox{0, 0, 2, 1}));
    EXPECT_EQ(tiling->getTransform(), (Matrix{10, 0, -0.0, 10, 0, 0}));

    // Stops on the ends leave bounds inside the domain.
    auto stitched = dynamicCast<IDOMStitchingFunction>(
        makeLinear({{0, 0}, {0, 1}, {1, 0.5}, {1, 0}})->getAsShadingPatternBrush(factory, false, false)->getFunction());
    // Four stops make three parts and thus two bounds. A stitching function needs bounds strictly
    // inside its domain, so the jumps at 0 and 1 are moved inwards by 1e-5 and not dropped.
    EXPECT_EQ(stitched->getBounds(), (CEDLVector<float>{1e-5f, 0.99999f}));
}

// The colours at the ends are the same in both modes, so only the middle shows which one was used.
// Half of the light is 0.735 in sRGB values, while sRGB 0.5 is 0.214 in linear light. The scRGB
// profile stores linear values, hence its numbers 0.214 and 0.5.
TEST_F(GradientTest, shadingFollowsTheInterpolationModeInEachSpace) {
    const auto scRGB = IDOMColorSpaceICCBased::create(factory, IColorManager::create(factory)->getScRGBProfile());
    const struct {
        shared_ptr<IDOMColorSpace> space;
        double half, halfOfTheLight;
    } cases[] = {{IDOMColorSpacesRGB::create(factory), 0.5, 0.735},
                 {IDOMColorSpaceDeviceRGB::create(factory), 0.5, 0.735},
                 {scRGB, 0.214, 0.5}};
    for (const auto& c : cases) {
        const auto brush = makeLinear({{0, 0}, {1, 1}});
        // Puts the stops into the space under test. The shading below keeps that space because
        // useStopColorSpace is true; with false it would be sRGB or scRGB for all three cases.
        brush->normalizeStops(factory, c.space, eIntentRelativeColorimetric, eBPCOff);
        for (const bool linearLight : {false, true}) {
            brush->setColorInterpolationMode(linearLight ? IDOMGradientBrush::eScRgbLinear
                                                         : IDOMGradientBrush::eSRgbLinear);
            CEDLVector<float> values(3);
            brush->getAsShadingPatternBrush(factory, false, true)->getFunction()->evaluate({0.5f}, values);
            EXPECT_NEAR(values[0], linearLight ? c.halfOfTheLight : c.half, 4e-3) << c.space->getColorSpaceType();
        }
    }
}

// PostScript refuses a function that is joined from more than 2,000 parts, and each part would take a kilobyte.
TEST_F(GradientTest, veryManyStopsBecomeATableWithTheSameColours) {
    // Well above 2,000 parts, and chosen so that there are 3,000 equal steps between the first
    // stop and the last.
    constexpr int count = 3001;
    // A sawtooth of seven levels from 0 to 1. Neighbours differ by at least 1/6, so a table that
    // is shifted by a single sample fails the test.
    const auto redOf = [](int stop) { return float(stop % 7) / 6; };
    const auto makeBrush = [&](bool areEven) {
        const auto brush = makeLinear({{0, 0}, {1, 1}});
        IDOMGradientBrush::Stops stops;
        for (int i = 0; i < count; ++i) {
            // The uneven offsets still run from 0 to 1 and still rise, but their spacing grows
            // from about half the even step to about one and a half times it: the stop at 0.5
            // moves to 0.375.
            const double place = double(i) / (count - 1);
            stops.push_back(
                IDOMGradientStop::create(factory, red(redOf(i)), areEven ? place : place * (1 + place) / 2));
        }
        brush->setStops(stops);
        return brush;
    };
    // Asks the brush for a shading on each call, so that changes made to its stops or its mode in
    // between are seen.
    const auto redAt = [&](IDOMLinearGradientBrush& brush, double place) {
        CEDLVector<float> values(3);
        brush.getAsShadingPatternBrush(factory, false, false)->getFunction()->evaluate({float(place)}, values);
        return values[0];
    };
    const auto even = makeBrush(true), uneven = makeBrush(false);
    const auto table =
        dynamicCast<IDOMSampledFunction>(even->getAsShadingPatternBrush(factory, false, false)->getFunction());
    ASSERT_TRUE(table);
    EXPECT_EQ(table->getSize(0), uint32_t(count)) << "each stop is a sample";
    // Covers both ends, their neighbours and one stop in the middle. Even stops coincide with
    // samples and must match closely, whereas uneven ones fall between samples and get a wider
    // tolerance.
    for (const int stop : {0, 1, 1234, 2999, 3000}) {
        const double place = double(stop) / (count - 1);
        EXPECT_NEAR(redAt(*even, place), redOf(stop), 1e-3) << stop;
        EXPECT_NEAR(redAt(*uneven, place * (1 + place) / 2), redOf(stop), 0.02) << stop;
    }
    // Halfway between two stops the table is interpolated: 1234 leaves 2 when divided by 7 and
    // 1235 leaves 3, so the mean of 2/6 and 3/6 is expected, about 0.417.
    EXPECT_NEAR(redAt(*even, 1234.5 / (count - 1)), (redOf(1234) + redOf(1235)) / 2, 1e-3);
    even->setColorInterpolationMode(IDOMGradientBrush::eScRgbLinear);
    // The place 1.5 lies midway between stops 1 and 2. Their plain mean would be 0.25, which the
    // tolerance of 0.01 around 0.263 excludes, so the check fails if the table ignores the linear
    // mode.
    CEDLVector<float> light(3);
    even->getAsShadingPatternBrush(factory, false, true)->getFunction()->evaluate({1.5F / (count - 1)}, light);
    EXPECT_NEAR(light[0], 0.263, 0.01) << "half of the light of 1/6 and 1/3";

    // What lies beyond the ends has the outermost colours.
    IDOMGradientBrush::Stops stops = even->getStops();
    // Now two stops share each end, with red 1 on the outside and 1/6 or 1/2 on the inside. A
    // table has one sample per place, so it has to choose, and the outer colour must win at
    // exactly 0 and 1.
    stops[1]->setOffset(0);
    stops[count - 2]->setOffset(1);
    stops[0]->setColor(red(1));
    stops[count - 1]->setColor(red(1));
    even->setColorInterpolationMode(IDOMGradientBrush::eSRgbLinear);
    EXPECT_EQ(redAt(*even, 0), 1);
    EXPECT_EQ(redAt(*even, 1), 1);
}

// No colour can be converted to inks, and those of Lab reach far beyond 1.
TEST_F(GradientTest, shadingKeepsTheSpaceOfInksAndLab) {
    IDOMColorSpaceDeviceN::CColorantInfo ink;
    ink.name = "Gold";
    ink.components = {0, 0, 1, 0};
    // The number beside each space is the greatest value of its first component: a full ink is 1,
    // but the lightness here goes up to 80. If it were cut off at 1 as RGB values are, the check
    // would fail.
    const std::pair<shared_ptr<IDOMColorSpace>, float> cases[] = {
        {IDOMColorSpaceDeviceN::createFromColorantInfo(factory, {ink}, IDOMColorSpaceDeviceCMYK::create(factory)), 1},
        {IDOMColorSpaceLAB::create(factory, 0.9642F, 1, 0.8249F, 0, 0, 0, -128, 127, -128, 127), 80},
    };
    for (const auto& [space, most] : cases) {
        // The stops lie at -1 and 1, so the shading has to find the colour at 0 within these
        // spaces. The place 0.5 is three quarters of the way from -1 to 1, hence the factor 0.75
        // below.
        const auto brush = makeLinear({{-1, 0}, {1, 0}});
        CEDLVector<float> values(space->getNumComponents());
        for (const shared_ptr<IDOMGradientStop>& stop : brush->getStops()) {
            // The two stops are told apart by the sign of their offsets. The other components stay
            // zero, so only the first one varies.
            values[0] = stop->getOffset() < 0 ? 0 : most;
            stop->setColor(IDOMColor::createFromVector(factory, space, 1, values));
        }
        brush->getAsShadingPatternBrush(factory, false, true)->getFunction()->evaluate({0.5F}, values);
        EXPECT_NEAR(values[0], most * 0.75F, most * 0.05F);
    }
}

// What the shading paints at a distance from the origin is what the gradient has there.
TEST_F(GradientTest, radialGradientBecomesAShading) {
    for (auto spread : {IDOMGradientBrush::ePad, IDOMGradientBrush::eReflect, IDOMGradientBrush::eRepeat}) {
        auto brush = makeRadial({{0, 0}, {1, 1}}, spread, 0);
        // The area reaches 25 units to either side, which is two and a half radii. That lets
        // reflected and repeated rings show beyond the first one.
        auto shading = brush->getAsShadingPatternBrush(factory, {-25, 0, 50, 1}, false);
        float outer = shading->getStartRadius();
        // The shading runs inwards, from the outermost circle to a point at the origin. This is
        // why its function is asked at 1 - t / outer further down.
        EXPECT_EQ(shading->getEndRadius(), 0);
        EXPECT_EQ(shading->getTransform().a, 10);
        for (double distance : {2.5, 7.5, 12.5, 22.5}) {
            // The matrix scales by 10, so t counts in radii. At a distance of 12.5, t is 1.25 and
            // ring is 1: padding gives 1, repeating 0.25, and reflecting 0.75 because odd rings
            // run backwards.
            double t = distance / 10, ring = std::floor(t);
            double expected = spread == IDOMGradientBrush::ePad ? std::min(t, 1.0) : t - ring;
            if (spread == IDOMGradientBrush::eReflect && int(ring) % 2)
                expected = 1 - expected;
            CEDLVector<float> values(3);
            // Outside the largest circle the function isn't asked at all, since the background is
            // painted there. It must have the colour the gradient would have.
            if (t > outer)
                values[0] = shading->getBackground()->getComponentValue(0);
            else
                shading->getFunction()->evaluate({float(1 - t / outer)}, values);
            EXPECT_NEAR(values[0], expected, 1e-4) << "spread " << spread << " at " << distance;
        }
    }
    // The area reaches one and a half radii, so two rings are needed and each takes half of the
    // new range. The reflected one rises and falls back; the repeated one needs two stops at 0.5
    // for its jump from 1 to 0.
    auto padded =
        makeRadial({{0, 0}, {1, 1}}, IDOMGradientBrush::eReflect, 0)->getPaddedEquivalent(factory, {-15, 0, 30, 1});
    EXPECT_EQ(textOf(*padded), "0:0/1 0.5:1/1 1:0/1 ");
    padded = makeRadial({{0, 0}, {1, 1}}, IDOMGradientBrush::eRepeat, 0)->getPaddedEquivalent(factory, {-15, 0, 30, 1});
    EXPECT_EQ(textOf(*padded), "0:0/1 0.5:1/1 0.5:0/1 1:1/1 ");
    EXPECT_EQ(padded->getSpreadMethod(), IDOMGradientBrush::ePad);
    // On the edge the rings never end.
    EXPECT_EQ(makeRadial({{0, 0}, {1, 1}}, IDOMGradientBrush::eRepeat, 10)
                  ->getAsShadingPatternBrush(factory, {0, 0, 50, 50}, false)
                  ->getStartRadius(),
              50);
    // The far corner is 50,000 units away, since 30,000 and 40,000 are the legs of a right
    // triangle. Divided by the radius of 10 this gives 5,000 rings.
    EXPECT_EQ(makeRadial({{0, 0}, {1, 1}}, IDOMGradientBrush::eRepeat, 0)
                  ->getAsShadingPatternBrush(factory, {0, 0, 30000, 40000}, false)
                  ->getStartRadius(),
              5000)
        << "thin rings reach the corner of a poster";
}

TEST_F(GradientTest, shadingBecomesAGradient) {
    // Builds an axial shading in gray from 0 to 10. With zero samples its function is a blend from
    // 0 to 1; otherwise it is a table with that many samples.
    auto make = [&](bool extend, int samples) {
        IDOMShadingPatternType2Brush::Data data;
        data.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
        data.endPoint = {10, 0};
        data.extendStart = data.extendEnd = extend;
        if (samples) {
            IDOMSampledFunction::Data table;
            table.numInputs = table.numOutputs = 1;
            table.domain = table.range = table.decode = {0, 1};
            table.size = {uint32_t(samples)};
            table.encode = {0, float(samples - 1)};
            table.bitsPerSample = 8;
            // Samples rise in steps of 51, a fifth of 255, so five of them end at 204, which is
            // 0.8. More than six would overflow the byte and start again from the bottom.
            for (int i = 0; i < samples; ++i)
                table.samples.push_back(uint8_t(i * 51));
            data.function = IDOMSampledFunction::create(factory, table);
        } else {
            IDOMExponentialFunction::Data blend;
            blend.domain = {0, 1};
            blend.numOutputs = 1;
            blend.c0 = {0};
            blend.c1 = {1};
            data.function = IDOMExponentialFunction::create(factory, blend);
        }
        return createFromRecord<IDOMShadingPatternType2Brush>(factory, classid::CDOMShadingPatternType2Brush, data);
    };
    // Takes axial and radial shadings alike. The result of the cast is used unchecked, so this is
    // only for shadings whose equivalent is a gradient and not a visual brush or null.
    auto stopsOf = [&](const auto& brush) {
        return textOf(*dynamicCast<IDOMGradientBrush>(brush->getEquivalentGradientBrush(factory, 255)));
    };
    EXPECT_EQ(stopsOf(make(true, 0)), "0:0/1 1:1/1 ");
    // A padded gradient goes on beyond its ends, but this shading doesn't. Clear stops at 0 and 1
    // therefore carry the padding, and the real end colours move slightly inwards to make room.
    EXPECT_EQ(stopsOf(make(false, 0)), "0:0/0 0.0001:0/1 0.999:1/1 1:1/0 ");
    IDOMShadingPatternType3Brush::Data rings;
    rings.colorSpace = make(false, 0)->getColorSpace();
    rings.function = make(false, 0)->getFunction();
    rings.endRadius = 10;
    const auto shining =
        createFromRecord<IDOMShadingPatternType3Brush>(factory, classid::CDOMShadingPatternType3Brush, rings);
    EXPECT_EQ(stopsOf(shining), "0:0/1 0.999:1/1 1:1/0 ") << "there is nothing inside a point";
    EXPECT_EQ(stopsOf(make(true, 5)), "0:0/1 1:0.8/1 "); // the samples lie on a line
    IDOMExponentialFunction::Data steep;
    steep.domain = {0, 1};
    steep.numOutputs = 1;
    steep.c0 = {0};
    steep.c1 = {2};
    // The function reaches 2 at the end, so it passes 1 halfway. A straight blend between the
    // clipped ends would be too dark in between, which is why a stop at 0.5 is expected.
    const auto cutOff = make(true, 0);
    cutOff->setFunction(IDOMExponentialFunction::create(factory, steep));
    EXPECT_EQ(stopsOf(cutOff), "0:0/1 0.5:1/1 1:1/1 ") << "there is nothing beyond white";

    auto brush = make(true, 0);
    // Keeping this pointer matters for the next check: while it is held, a new brush can't get the
    // same address. The request with 100 must give another object, after which both numbers lead
    // to one and the same, so these calls can't change places.
    auto fine = brush->getEquivalentGradientBrush(factory, 255);
    EXPECT_NE(brush->getEquivalentGradientBrush(factory, 100), fine);
    EXPECT_EQ(brush->getEquivalentGradientBrush(factory, 255), brush->getEquivalentGradientBrush(factory, 100));
    const auto ends = make(false, 0);
    // With a background, what lies beyond the ends isn't clear but has the background's colour, so
    // the outer stops become opaque 0.5.
    ends->setBackground(IDOMColor::createFromVector(factory, ends->getColorSpace(), 1, {0.5f}));
    EXPECT_EQ(stopsOf(ends), "0:0.5/1 0.0001:0/1 0.999:1/1 1:0.5/1 ");
    // A gradient brush has no bounding box to clip with, so the shading has to be wrapped in a
    // visual brush. The brush has already given out a gradient, which mustn't be returned again
    // now.
    brush->setBBox({0, 0, 5, 5});
    EXPECT_EQ(brush->getEquivalentGradientBrush(factory, 255)->getBrushType(), eVisualBrush);
    const auto point = make(true, 0);
    point->setStartPoint(point->getEndPoint());
    EXPECT_FALSE(point->getEquivalentGradientBrush(factory, 255)) << "it paints nothing";

    brush->convertToColorSpace(factory, IDOMColorSpaceDeviceRGB::create(factory), eIntentRelativeColorimetric,
                               eBPCDefault);
    // The function had one output in gray and has three in RGB, so there must be room for three.
    // White at the end has to show in blue as well as in red.
    CEDLVector<float> values(3);
    brush->getFunction()->evaluate({1}, values);
    EXPECT_NEAR(values[0], 1, 1e-3); // the ends keep their colours
    EXPECT_NEAR(values[2], 1, 1e-3);
}

// The function is 0 up to 0.3 and 1 after it. Tables and evenly spread stops would turn this jump
// into a ramp or move it.
TEST_F(GradientTest, aSuddenChangeStaysSuddenAndWhereItIs) {
    IDOMStitchingFunction::Data steps;
    steps.domain = {0, 1};
    steps.numOutputs = 1;
    steps.bounds = {0.3f};
    steps.encode = {0, 1, 0, 1};
    for (const float level : {0.0f, 1.0f}) {
        IDOMExponentialFunction::Data plain;
        plain.domain = {0, 1};
        plain.numOutputs = 1;
        // Equal ends make each part constant, so the encode values have no influence on the
        // result.
        plain.c0 = plain.c1 = {level};
        steps.functions.push_back(IDOMExponentialFunction::create(factory, plain));
    }
    IDOMShadingPatternType2Brush::Data data;
    data.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
    data.endPoint = {10, 0};
    data.function = IDOMStitchingFunction::create(factory, steps);
    for (const bool extended : {false, true}) {
        data.extendStart = data.extendEnd = extended;
        const auto brush =
            createFromRecord<IDOMShadingPatternType2Brush>(factory, classid::CDOMShadingPatternType2Brush, data);
        const auto stops = dynamicCast<IDOMGradientBrush>(brush->getEquivalentGradientBrush(factory, 255))->getStops();
        // Index of the stop just before the jump. Extended ends need one stop each, which makes
        // four with the two at the jump; other ends need two each, which makes six.
        const uint32_t first = extended ? 1 : 2; // After the ends comes the step.
        ASSERT_EQ(stops.size(), 2 * first + 2);
        EXPECT_NEAR(stops[first]->getOffset(), 0.3, 3e-4);
        EXPECT_NEAR(stops[first + 1]->getOffset(), 0.3, 3e-4);

        brush->convertToColorSpace(factory, IDOMColorSpaceDeviceRGB::create(factory), eIntentRelativeColorimetric,
                                   eBPCDefault);
        CEDLVector<float> values(3);
        // The places lie only 0.0001 to either side of the jump, so the conversion must keep a
        // real step there.
        for (const auto& [place, gray] : {std::pair{0.2999f, 0.0f}, {0.3001f, 1.0f}}) {
            brush->getFunction()->evaluate({place}, values);
            EXPECT_NEAR(values[1], gray, 0.01) << place;
        }
    }
}

// The function is defined over 10,000 units, of which the shading shows only one. Samples spread
// evenly over the whole domain would miss nearly all of what is visible.
TEST_F(GradientTest, aShadingThatShowsLittleOfItsFunctionKeepsItsColoursInAnotherSpace) {
    IDOMStitchingFunction::Data joined;
    joined.domain = {-5000, 5000};
    joined.numOutputs = 1;
    joined.bounds = {0.5f};
    joined.encode = {-5000, 0.5f, 5000, 0.5f}; // The second part runs backwards.
    // Each part returns its input less the start. The first is fed its input unchanged, so it
    // gives 0.25 at 0.25. The second is fed 5000.5 less the place, which makes 1.5 less the place:
    // 0.95 at 0.55 and 0.75 at 0.75.
    for (const float start : {0.0f, 4999.0f}) {
        IDOMExponentialFunction::Data rise;
        rise.domain = joined.domain;
        rise.numOutputs = 1;
        rise.c0 = {-start};
        rise.c1 = {1 - start};
        joined.functions.push_back(IDOMExponentialFunction::create(factory, rise));
    }
    IDOMShadingPatternType2Brush::Data data;
    data.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
    data.endPoint = {10, 0};
    data.function = IDOMStitchingFunction::create(factory, joined);
    const auto brush =
        createFromRecord<IDOMShadingPatternType2Brush>(factory, classid::CDOMShadingPatternType2Brush, data);
    brush->convertToColorSpace(factory, IDOMColorSpaceDeviceRGB::create(factory), eIntentRelativeColorimetric,
                               eBPCDefault);
    CEDLVector<float> values(3);
    for (const auto& [place, gray] : {std::pair{0.25f, 0.25f}, {0.45f, 0.45f}, {0.55f, 0.95f}, {0.75f, 0.75f}}) {
        brush->getFunction()->evaluate({place}, values);
        EXPECT_NEAR(values[1], gray, 0.01) << place;
    }
}

TEST_F(GradientTest, aGradientThatRepeatsThousandsOfTimesKeepsItsColoursInAnotherSpace) {
    constexpr int parts = 10000;
    // The cases differ in what a conversion could share between parts: one object, equal objects,
    // or objects that are only nearly equal. The last one has a range that clips the whole
    // function, not its parts.
    const struct {
        const char* repeats;
        int objects;       // The parts take turns with so many functions,
        float differences; // which differ by this much from one to the next.
        float low, high;   // The range of the whole function
    } cases[] = {
        {"one part", 1, 0, 0, 1},
        {"a part that is written anew each time", parts, 0, 0, 1},
        {"different parts", parts, 1e-6f, 0, 1},
        {"a part whose ends are cut off", 1, 0, 0.3f, 0.7f},
    };
    for (const auto& c : cases) {
        std::vector<shared_ptr<IDOMFunction>> functions;
        for (int i = 0; i < c.objects; ++i) {
            IDOMExponentialFunction::Data rise;
            rise.domain = {-5000, 5000}; // The gradient uses little of it.
            rise.numOutputs = 1;
            rise.c0 = {0};
            // With a difference of 1e-6 the last of the 10,000 parts still reaches about 0.99, so
            // the same expected values serve for all cases.
            rise.c1 = {1 - float(i) * c.differences};
            functions.push_back(IDOMExponentialFunction::create(factory, rise));
        }
        IDOMStitchingFunction::Data repeats;
        repeats.domain = {0, parts};
        repeats.range = {c.low, c.high};
        repeats.numOutputs = 1;
        for (int i = 0; i < parts; ++i) {
            // There is one bound fewer than there are parts, so the first part adds none.
            if (i > 0)
                repeats.bounds.push_back(float(i));
            // Even parts run from 0 to 1 and odd ones back, which makes a zigzag: 1.25 is a
            // quarter into an odd part and gives 0.75, and 9999.75 gives 0.25.
            repeats.encode.push_back(float(i % 2));
            repeats.encode.push_back(float(1 - i % 2));
            repeats.functions.push_back(functions[size_t(i % c.objects)]);
        }
        IDOMShadingPatternType2Brush::Data data;
        data.colorSpace = IDOMColorSpaceDeviceGray::create(factory);
        data.endPoint = {10, 0};
        data.function = IDOMStitchingFunction::create(factory, repeats);
        // Without this the shading would show just the first of the parts.
        data.domain[1] = parts;
        const auto brush =
            createFromRecord<IDOMShadingPatternType2Brush>(factory, classid::CDOMShadingPatternType2Brush, data);
        EXPECT_FALSE(brush->looksLikeGradient(factory, 255));
        brush->convertToColorSpace(factory, IDOMColorSpaceDeviceRGB::create(factory), eIntentRelativeColorimetric,
                                   eBPCDefault);
        CEDLVector<float> values(3);
        for (const auto& [place, gray] :
             {std::pair{0.25f, 0.25f}, {1.25f, 0.75f}, {7000.5f, 0.5f}, {9999.75f, 0.25f}}) {
            brush->getFunction()->evaluate({place}, values);
            // In the case that is cut off, 0.25 becomes 0.3 and 0.75 becomes 0.7. Parts that
            // differ slightly get a wider tolerance, so that similar ones may be treated as one.
            EXPECT_NEAR(values[1], std::clamp(gray, c.low, c.high), c.differences > 0 ? 0.1 : 0.01)
                << c.repeats << place;
        }
    }
}

TEST_F(GradientTest, aGradientInInkHasNoMoreStopsThanReadersTake) {
    IDOMSampledFunction::Data table;
    table.numInputs = 1;
    table.numOutputs = 4;
    table.domain = {0, 1};
    table.range = table.decode = {0, 1, 0, 1, 0, 1, 0, 1};
    table.size = {256};
    table.encode = {0, 255};
    table.bitsPerSample = 8;
    // Four bytes for each sample, in the order of the inks: magenta rises to full and yellow to
    // half of that. The inks rise in a nearly straight line, but the colour they make doesn't.
    for (int i = 0; i < 256; ++i)
        for (const int sample : {0, i, i / 2, 0})
            table.samples.push_back(uint8_t(sample));
    IDOMShadingPatternType2Brush::Data data;
    data.colorSpace = IDOMColorSpaceDeviceCMYK::create(factory);
    data.endPoint = {10, 0};
    data.function = IDOMSampledFunction::create(factory, table);
    const auto brush =
        createFromRecord<IDOMShadingPatternType2Brush>(factory, classid::CDOMShadingPatternType2Brush, data);
    const auto stops = dynamicCast<IDOMGradientBrush>(brush->getEquivalentGradientBrush(factory, 255))->getStops();
    EXPECT_LE(stops.size(), 100u);
    EXPECT_GE(stops.size(), 6u) << "the blend is a curve in RGB";
    // Compares the objects, not only the kind of space: the stops must keep the shading's own inks
    // although the number of stops depends on how the blend looks in RGB.
    EXPECT_EQ(stops[0]->getColor()->getColorSpace(), data.colorSpace);

    // The same must hold for a plain blend from magenta to cyan, whose two ends alone would
    // suggest two stops. Setting it on the same brush also shows that the earlier gradient isn't
    // reused.
    IDOMExponentialFunction::Data blend;
    blend.domain = {0, 1};
    blend.numOutputs = 4;
    blend.c0 = {0, 1, 0, 0};
    blend.c1 = {1, 0, 0, 0};
    brush->setFunction(IDOMExponentialFunction::create(factory, blend));
    EXPECT_GE(dynamicCast<IDOMGradientBrush>(brush->getEquivalentGradientBrush(factory, 255))->getStops().size(), 6u);
}

TEST_F(GradientTest, meshesAreUnpackedAndPacked) {
    IDOMShadingPatternType4567Brush::Data data;
    data.bitsPerFlag = 2;
    data.bitsPerCoordinate = 16;
    data.bitsPerComponent = 12;
    // Pairs of lowest and highest values: first for x and y, then for each of the three colour
    // components.
    data.decode = {0, 100, 0, 100, 0, 1, 0, 1, 0, 1};
    data.colorSpace = IDOMColorSpaceDeviceRGB::create(factory);
    for (uint8_t type : {4, 5, 6, 7}) {
        data.shadingType = type;
        auto brush =
            createFromRecord<IDOMShadingPatternType4567Brush>(factory, classid::CDOMShadingPatternType4567Brush, data);
        // The brush has no data source yet, so reading fails and doesn't give an empty list.
        EXPECT_EQ(errorOf([&] { brush->getMeshEntries(); }), 503);
        IDOMShadingPatternType4567Brush::MeshEntries entries;
        // Flag 0 starts a new triangle or patch, while others continue from an edge of the one
        // before. Type 5 is a lattice without flags, so it is written and compared with 0.
        for (uint8_t flag : {0, 1, 3}) {
            auto& entry = entries.emplace_back();
            entry.flag = type == 5 ? 0 : flag;
            // A vertex has one point. A Coons patch has 12 and a tensor patch 16, but four fewer
            // if it shares an edge with the patch before. Two of its four corner colours come from
            // there as well.
            uint32_t points = type < 6 ? 1 : (type == 6 ? 12 : 16) - (flag ? 4 : 0);
            // At most 16 points in steps of 5 stay between 0 and 100, as the decode array demands.
            for (uint32_t i = 0; i < points; ++i)
                entry.points.push_back({i * 5.0, 100 - i * 5.0});
            for (uint32_t i = 0; i < (type < 6 ? 1u : flag ? 2u : 4u); ++i)
                entry.colors.push_back({0.25f * float(i), 1, 0});
        }
        brush->setMeshEntries(entries);
        auto read = brush->getMeshEntries();
        ASSERT_EQ(read.size(), entries.size()) << int(type);
        for (uint32_t i = 0; i < read.size(); ++i) {
            EXPECT_EQ(read[i].flag, entries[i].flag);
            ASSERT_EQ(read[i].points.size(), entries[i].points.size());
            // With 16 bits for a range of 100, one step is about 0.0015, so rounding to the
            // nearest value stays within this tolerance.
            for (uint32_t k = 0; k < read[i].points.size(); ++k)
                EXPECT_NEAR(read[i].points[k].x, entries[i].points[k].x, 1e-3);
            ASSERT_EQ(read[i].colors.size(), entries[i].colors.size());
            EXPECT_NEAR(read[i].colors.back()[0], entries[i].colors.back()[0], 1e-3);
        }
        brush->convertToColorSpace(factory, IDOMColorSpaceDeviceGray::create(factory), eIntentRelativeColorimetric,
                                   eBPCDefault);
        EXPECT_EQ(brush->getMeshEntries()[0].colors[0].size(), 1u);
        // Four numbers for x and y remain, and the three pairs for the colour have shrunk to one
        // for gray.
        EXPECT_EQ(brush->getDecode().size(), 6u);

        // Cut short, or with a flag that doesn't exist.
        CEDLString bytes = brush->getDataSource()->getValue();
        // One byte less leaves the last entry incomplete. This must be an error, not a shorter
        // list.
        brush->setDataSource(DrunVexa::IPDFString::create(bytes.substr(0, bytes.size() - 1)));
        EXPECT_EQ(errorOf([&] { brush->getMeshEntries(); }), 16);
        entries[0].points.push_back({});
        EXPECT_EQ(errorOf([&] { brush->setMeshEntries(entries); }), 503);
    }
}

TEST_F(GradientTest, meshesLeaveIndexedSpaces) {
    IDOMShadingPatternType4567Brush::Data data;
    data.shadingType = 5;
    data.bitsPerCoordinate = 8;
    data.bitsPerComponent = 4;
    // The highest index is 15 for 4 bits, so decoding leaves the stored number as it is, and it
    // can serve as an index into the table.
    data.decode = {0, 255, 0, 255, 0, 15};
    data.colorSpace = IDOMColorSpaceIndexed::createFromTable(factory, IDOMColorSpaceDeviceRGB::create(factory),
                                                             {0, 0, 0, 255, 0, 51, 0, 255, 0});
    // The index takes only half of the last byte, and the rest fills it up, since the data for a
    // vertex ends on a whole byte.
    data.dataSource = DrunVexa::IPDFString::create(CEDLString("\x05\x06\x10", 3)); // one vertex with colour 1
    auto brush =
        createFromRecord<IDOMShadingPatternType4567Brush>(factory, classid::CDOMShadingPatternType4567Brush, data);
    brush->removeIndexedColorSpace(factory);
    EXPECT_EQ(brush->getColorSpace()->getColorSpaceType(), eColorSpaceDeviceRGB);
    // The vertex must now store the colour itself and not its index. Entry 1 of the table is 255,
    // 0, 51, so red is 1 and blue is 51 / 255 = 0.2, which 8 bits hold exactly.
    EXPECT_EQ(brush->getBitsPerComponent(), 8);
    auto entries = brush->getMeshEntries();
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_EQ(entries[0].points[0], (Point{5, 6}));
    EXPECT_NEAR(entries[0].colors[0][0], 1, 1e-6);
    EXPECT_NEAR(entries[0].colors[0][2], 0.2, 1e-6);

    // A shading that has no indexed space keeps the one it has. This one has no function either,
    // which the call must be able to bear.
    const auto axial = createInstance<IDOMShadingPatternBrush>(factory, classid::CDOMShadingPatternType2Brush);
    axial->setColorSpace(IDOMColorSpaceDeviceRGB::create(factory));
    axial->removeIndexedColorSpace(factory);
    EXPECT_EQ(axial->getColorSpace()->getColorSpaceType(), eColorSpaceDeviceRGB);
}

} // namespace DIZ
