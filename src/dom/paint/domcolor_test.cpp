// Colour spaces, inks, functions and colours.
#include "dom/paint/domcolor.h"
#include "dom/domclassid.h"

#include "common/libcmm/builtinprofiles.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "dom/domclone.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domiccprofile.h"
#include "dom/domtest.h"
#include "common/pdfobjects/pdfobject.h"

#include <bit>
#include <random>

using namespace DIZ;

namespace {

// GoogleTest makes a new fixture for each test. The spaces are built by member initialisers, so
// they use the factory while the fixture is being constructed, before SetUp runs.
class Colors : public DOMTest {
protected:
    using Values = CEDLVector<float>;
    // The outputs start empty and are sized by the function, so a comparison by expectNear also
    // checks how many numbers came out.
    static Values evaluate(const shared_ptr<IDOMFunction>& function, const Values& inputs) {
        Values outputs;
        function->evaluate(inputs, outputs);
        return outputs;
    }
    static void expectNear(const Values& a, const Values& b, float tolerance = 0.001f) {
        // A failure here leaves only this helper, which keeps the loop from reading past the
        // shorter vector. The test itself goes on.
        ASSERT_EQ(a.size(), b.size());
        for (uint32_t i = 0; i < a.size(); ++i)
            EXPECT_NEAR(a[i], b[i], tolerance) << i;
    }
    shared_ptr<IDOMICCProfile> profile(std::span<const uint8_t> bytes) {
        return IDOMICCProfile::create(
            factory, IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.size()), true, false));
    }

    shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
    shared_ptr<IDOMColorSpace> sRGB = IDOMColorSpacesRGB::create(factory);
};

// The grid has two points along the first input, which varies fastest, and three along the second.
// The same six samples are packed at each width, and the width must not change the results.
TEST_F(Colors, sampledFunctionsInterpolate) {
    IDOMSampledFunction::Data data;
    data.numInputs = 2;
    data.domain = {0, 1, 0, 10};
    data.numOutputs = 1;
    data.range = {0, 100};
    data.size = {2, 3};
    for (int bits : {1, 2, 4, 8, 12, 16, 24, 32}) {
        data.bitsPerSample = uint8_t(bits);
        // 0 1 / 1 0 / 0 1, with the largest value for 1
        data.samples = CEDLVector<uint8_t>(24);
        // Samples follow each other without padding, highest bit first. At 12 bits, sample 1 takes
        // bits 12 to 23, which are the low half of byte 1 and all of byte 2. The 24 bytes are what
        // six samples of 32 bits need, so narrower ones leave some unused.
        for (int sample : {1, 2, 5})
            for (int bit = sample * bits; bit < (sample + 1) * bits; ++bit)
                data.samples[size_t(bit / 8)] |= uint8_t(0x80 >> bit % 8);
        auto function = IDOMSampledFunction::create(factory, data);
        // On a domain of 0 to 10 with three points, 2.5 lies halfway between the first two, whose
        // values are 0 and 100, and gives 50. The inputs 9 and 99 are clamped to 1 and 10, where
        // the last sample lies.
        const float cases[][3] = {{0, 0, 0}, {1, 0, 100}, {0.25f, 0, 25}, {0, 2.5f, 50}, {0.5f, 3, 50}, {9, 99, 100}};
        for (const auto& c : cases)
            expectNear(evaluate(function, {c[0], c[1]}), {c[2]});
    }
    data.samples = {0}; // too few
    EXPECT_EQ(errorOf([&] { IDOMSampledFunction::create(factory, data); }), errCreateDOMObject);
    // At 32 bits a sample, this asks for 65535 * 65535 * 4 bytes, about 17 GB. The size no longer
    // fits 32 bits, and the record must still be refused.
    data.size = {65535, 65535};
    EXPECT_EQ(errorOf([&] { IDOMSampledFunction::create(factory, data); }), errCreateDOMObject);
}

// Of so many inputs, not all corners of a cell are blended. The samples grow alike with each of them.
TEST_F(Colors, sampledFunctionsTakeManyInputs) {
    IDOMSampledFunction::Data data;
    data.numInputs = 14;
    data.numOutputs = 1;
    data.bitsPerSample = 8;
    data.range = {0, 255};
    Values inputs;
    for (uint32_t i = 0; i < data.numInputs; ++i) {
        data.size.push_back(2);
        data.domain.append(Values{0, 1}.data(), 2);
        inputs.push_back(i % 2 ? 0.25f : 0.5f);
    }
    // There are 2^14 = 16384 corners, and each bit of the number tells whether that input is at
    // its upper end. All 14 bits together give 18 * 14 = 252, which still fits a byte.
    for (uint32_t corner = 0; corner >> data.numInputs == 0; ++corner)
        data.samples.push_back(uint8_t(18 * std::popcount(corner)));
    // Seven inputs of 0.5 and seven of 0.25 add up to 5.25, and 18 * 5.25 = 94.5. The samples are
    // linear in the inputs, so a blend of fewer corners can still be exact.
    expectNear(evaluate(IDOMSampledFunction::create(factory, data), inputs), {94.5f});
}

// Large tables of bytes are kept as they are. Those of wider samples are decoded.
TEST_F(Colors, largeTablesOfBytesGiveTheSameAsOthers) {
    IDOMSampledFunction::Data data;
    data.numInputs = 3;
    data.numOutputs = 5;
    data.domain = {0, 1, 0, 1, 0, 1};
    data.range = {-1, 1, 0, 1, 0, 50, 0, 1, 0, 1};
    data.size = {61, 62, 63};
    data.bitsPerSample = 8;
    // The copy is taken while there are no samples yet, so the loop below can fill both tables
    // side by side.
    IDOMSampledFunction::Data wide = data;
    wide.bitsPerSample = 16;
    // The product wraps at 32 bits, and its top byte scatters the samples, so that reading from a
    // wrong offset shows. Writing a byte b twice makes the 16-bit sample b * 257, and b * 257 /
    // 65535 equals b / 255, so both tables hold the same fractions.
    for (uint32_t i = 0; i < 61 * 62 * 63 * 5; ++i) {
        const auto sample = uint8_t(i * 2654435761U >> 24);
        data.samples.push_back(sample);
        wide.samples.append(CEDLVector<uint8_t>{sample, sample}.data(), 2);
    }
    const auto bytes = IDOMSampledFunction::create(factory, data), words = IDOMSampledFunction::create(factory, wide);
    // The inputs 0 and 1 reach the first and last grid points, beyond which there is no neighbour
    // to blend with.
    for (const Values& inputs :
         {Values{0, 0, 0}, Values{1, 1, 1}, Values{0.3f, 0.77f, 1}, Values{0.123f, 0.456f, 0.789f}})
        expectNear(evaluate(bytes, inputs), evaluate(words, inputs));
}

TEST_F(Colors, aFunctionOutlivesABadRecord) {
    // The samples 0 and 255 over a range of 0 to 1 make the identity. An input of 0.5 therefore
    // gives 0.5 as long as the function still has this record.
    IDOMSampledFunction::Data data;
    data.numInputs = data.numOutputs = 1;
    data.domain = data.range = {0, 1};
    data.size = {2};
    data.bitsPerSample = 8;
    data.samples = {0, 255};
    const auto function = IDOMSampledFunction::create(factory, data);
    // The entries start from the good record, so that a message belongs to one fault. A size of 2,
    // 2 would also need four samples where there are two, and its message shows that the size
    // vector is checked before the table.
    const std::pair<void (*)(IDOMSampledFunction::Data&), const char*> faults[] = {
        {[](auto& bad) { bad.domain.push_back(1); }, "Incorrect size of domain vector!"},
        {[](auto& bad) { bad.range.push_back(1); }, "Incorrect size of range vector!"},
        {[](auto& bad) {
             bad.size = {2, 2};
         },
         "Invalid size vector!"},
        {[](auto& bad) { bad.bitsPerSample = 7; }, "Invalid BitsPerSample!"},
        {[](auto& bad) { bad.encode = {0}; }, "Incorrect size of encode vector!"},
        {[](auto& bad) { bad.size = {3}; }, "Size of table data is not as expected!"},
    };
    for (const auto& [spoil, text] : faults) {
        IDOMSampledFunction::Data bad = data;
        spoil(bad);
        // A new collector in each round keeps the messages of earlier faults out of the
        // comparison.
        const CDebugTexts told;
        EXPECT_FALSE(function->init(&bad));
        EXPECT_EQ(told.texts, text);
        expectNear(evaluate(function, {0.5f}), {0.5f});
    }
    EXPECT_TRUE(functionsSampleEqual(function, function));
    const auto blank = createInstance<IDOMFunction>(factory, classid::CDOMSampledFunction);
    EXPECT_FALSE(functionsSampleEqual(blank, blank)) << "what was never initialised has no values";
    const CDebugTexts told;
    // NaN has no place in the table. The function reports it and gives 0, so that no NaN gets into
    // a colour.
    expectNear(evaluate(function, {NAN}), {0});
    EXPECT_EQ(told.texts, "Non-finite value being presented to a function!");
}

TEST_F(Colors, functionsCombine) {
    IDOMExponentialFunction::Data square;
    square.domain = {0, 1};
    square.numOutputs = 1;
    square.n = 2;
    auto first = IDOMExponentialFunction::create(factory, square);
    // The record is reused for 1 - x. The first function must have kept its own copy, as it still
    // squares its input below.
    square.c0 = {1};
    square.c1 = {0};
    square.n = 1;
    auto second = IDOMExponentialFunction::create(factory, square);

    IDOMStitchingFunction::Data stitching;
    stitching.domain = {0, 2};
    stitching.numOutputs = 1;
    stitching.bounds = {1};
    // The second pair runs backwards, so 1 is mapped to 1 and 2 to 0. An input of 1.75 becomes
    // 0.25, and 1 - 0.25 is 0.75. The bound itself belongs to the second function, which gives 0
    // there, where the first would give 1.
    stitching.encode = {0, 1, 1, 0};
    stitching.functions.push_back(first);
    stitching.functions.push_back(second);
    auto stitched = IDOMStitchingFunction::create(factory, stitching);
    expectNear(evaluate(stitched, {0.5f}), {0.25f});
    expectNear(evaluate(stitched, {1}), {0});
    expectNear(evaluate(stitched, {1.75f}), {0.75f});

    // Nothing lies between equal bounds, and of bounds that fall the first one that is greater ends the search.
    const struct {
        CEDLVector<float> bounds;
        float at, value;
    } steps[] = {
        {{1, 1, 1, 2}, 0.5f, 0}, {{1, 1, 1, 2}, 1, 3},    {{1, 1, 1, 2}, 2, 4},
        {{1, 2, 1, 3}, 1.5f, 1}, {{1, 2, 1, 3}, 2.5f, 3}, {{2, 1, 1, 1}, 1.5f, 0},
    };
    IDOMStitchingFunction::Data levels;
    levels.domain = {0, 4};
    levels.numOutputs = 1;
    // Each function gives its own index whatever the input, so the result names the function that
    // was chosen. With bounds 1, 1, 1, 2, an input of 1 finds the first greater bound at index 3.
    // For 2 there is none, which leaves the last function, 4.
    for (const float level : {0, 1, 2, 3, 4}) {
        IDOMExponentialFunction::Data plain;
        plain.domain = {0, 1};
        plain.numOutputs = 1;
        plain.c0 = plain.c1 = {level};
        levels.functions.push_back(IDOMExponentialFunction::create(factory, plain));
        levels.encode.push_back(0);
        levels.encode.push_back(1);
    }
    for (const auto& step : steps) {
        levels.bounds = step.bounds;
        expectNear(evaluate(IDOMStitchingFunction::create(factory, levels), {step.at}), {step.value});
    }

    IDOMGroupingFunction::Data grouping;
    // Both functions get the same input and their outputs are joined in order: 0.5 squared is
    // 0.25, and 1 - 0.5 is 0.5.
    grouping.functions = stitching.functions;
    expectNear(evaluate(IDOMGroupingFunction::create(factory, grouping), {0.5f}), {0.25f, 0.5f});

    IDOMPostScriptCalculatorFunction::Data calculator;
    calculator.domain = {0, 1};
    calculator.numOutputs = 2;
    calculator.factory = factory;
    calculator.range = {0, 1, 0, 1};
    using namespace DrunVexa;
    // The input stays on the stack as the first output, and its copy times 3 becomes the second.
    calculator.program =
        IPDFArray::create({IPDFOperator::create("dup"), IPDFReal::create(3), IPDFOperator::create("mul")}, true);
    auto program = IDOMPostScriptCalculatorFunction::create(factory, calculator);
    expectNear(evaluate(program, {0.25f}), {0.25f, 0.75f});
    // There are more samples than one block has, and some are like their neighbour.
    constexpr uint32_t samples = 100;
    float places[samples], colors[2 * samples];
    // The places come in runs of three and jump by 7/32, wrapping at 1. Multiples of 1/32 and
    // their triples are exact in floats, so the results can be compared without a tolerance. From
    // 11/32 on, the triple exceeds 1 and is cut off by the range.
    for (uint32_t i = 0; i < samples; ++i)
        places[i] = float(i / 3 * 7 % 32) / 32;
    program->evaluateSamples(samples, places, colors);
    for (uint32_t i = 0; i < samples; ++i) {
        EXPECT_EQ(colors[2 * i], places[i]) << i;
        EXPECT_EQ(colors[2 * i + 1], std::min(3 * places[i], 1.0f)) << i;
    }
    CEDLString text;
    EXPECT_TRUE(IInputStream::readAllToString(program->getProgramStream(), text));
    // The program was built from objects, so this text is written anew: reals get six decimals,
    // and a blank follows the closing brace.
    EXPECT_EQ(text, "{ dup 3.000000 mul } ");

    // A program of this length runs for the points of a grid, which blurs a step, and not for each pixel of a page.
    calculator.domain = {0, 1, -1, 3};
    calculator.numInputs = 2;
    // The first exch brings the first input to the top, where it is replaced by 1 if it is above
    // 0.5 and by 0 otherwise. The outputs are therefore the second input and then the step.
    calculator.program =
        IPDFArray::create({IPDFOperator::create("exch"), IPDFReal::create(0.5), IPDFOperator::create("gt"),
                           IPDFArray::create({IPDFReal::create(1)}, true),
                           IPDFArray::create({IPDFReal::create(0)}, true), IPDFOperator::create("ifelse")},
                          true);
    // An even number of swaps restores the order, so these lengthen the program without changing
    // its result.
    for (int i = 0; i < 20000; ++i)
        calculator.program->append(IPDFOperator::create("exch"));
    const auto step = IDOMPostScriptCalculatorFunction::create(factory, calculator);
    expectNear(evaluate(step, {0.25f, 0.75f}), {0.75f, 0});
    expectNear(evaluate(step, {0.75f, 0.25f}), {0.25f, 1});
    CEDLVector<float> blurred;
    // Run exactly, the program would give 1 here. A value below 0.9 shows that the result was
    // blended from grid points on both sides of the step.
    step->evaluate({0.5001f, 2}, blurred);
    EXPECT_LT(blurred[1], 0.9f);
    CLossReport losses;
    // The scope stays open to the end of the test. No loss may be recorded for the angle below, so
    // that the single function counted later is the one that fails.
    CLossScope scope(&losses);
    // Two zeros have no angle. A gradient that turns around this point takes the colour beside it.
    calculator.domain = {-1, 1, -1, 1};
    calculator.program = IPDFArray::create(
        {IPDFOperator::create("atan"), IPDFReal::create(90), IPDFOperator::create("div"), IPDFOperator::create("dup")},
        true);
    // The program divides by 90, so 0.5 stands for an angle of 45 degrees.
    expectNear(evaluate(IDOMPostScriptCalculatorFunction::create(factory, calculator), {0, 0}), {0.5f, 0.5f});
    EXPECT_TRUE(losses.describe().empty());
    calculator.domain = {0, 1};
    calculator.numInputs = 1;

    // A program that adds to a truth value spoils its colour, not the page.
    calculator.program = IPDFArray::create({IPDFOperator::create("true"), IPDFOperator::create("add")}, true);
    // The first range starts at 0.25, which shows that a failed program still gives numbers within
    // its ranges and not plain zeros.
    calculator.range = {0.25f, 1, 0, 1};
    expectNear(evaluate(IDOMPostScriptCalculatorFunction::create(factory, calculator), {1}), {0.25f, 0});
    EXPECT_EQ(losses.describe(), std::vector<std::string>{"1 function of a colour fails and gave a wrong one"});

    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(stitched->clone(copy, factory));
    // Equal hashes prove something only if different functions hash differently, which the next
    // line checks.
    EXPECT_EQ(dynamicCast<IDOMFunction>(copy)->hashOrThrow(), stitched->hashOrThrow());
    EXPECT_NE(first->hashOrThrow(), second->hashOrThrow());
}

TEST_F(Colors, spacesKnowTheirComponents) {
    // This compares pointers: asking again for device RGB gives the same object. The alternate
    // space below is compared with it in the same way.
    EXPECT_EQ(rgb, IDOMColorSpaceDeviceRGB::create(factory));
    EXPECT_EQ(cmyk->getColorantName(3), "Black");
    EXPECT_EQ(errorOf([&] { gray->getColorantName(1); }), errBadArguments);
    float min, max;
    EXPECT_FALSE(IDOMColorSpacescRGB::create(factory)->getComponentRange(0, min, max));

    auto based = IDOMColorSpaceICCBased::create(factory, profile(dizGetBuiltInSrgbProfile()));
    EXPECT_EQ(based->getNumComponents(), 3);
    EXPECT_EQ(based->getAlternateSpace(), rgb);
    EXPECT_EQ(based->getColorantName(1), "Green");
    EXPECT_TRUE(colorSpacesEqual(based, IDOMColorSpaceICCBased::create(factory, profile(dizGetBuiltInSrgbProfile()))));
    // The alternate space must have as many components as the profile, and CMYK has four against
    // three.
    EXPECT_EQ(errorOf([&] { IDOMColorSpaceICCBased::create(factory, based->getProfile(), cmyk); }), errBadColorSpace);
    EXPECT_EQ(errorOf([&] {
                  IDOMColorSpaceICCBased::create(factory, profile({(const uint8_t*)"no profile", 10}));
              }),
              errBadColorSpace);
    uint8_t major = 0, minor = 0;
    based->getProfile()->getVersion(major, minor);
    EXPECT_GE(major, 2);
    EXPECT_EQ(based->getProfile()->getColorSpaceSignature(), 0x52474220u);
    EXPECT_FALSE(based->getProfile()->getDescription().empty());

    // A palette of 256 entries with three bytes each takes 768 bytes. The table of 767 further
    // down has an incomplete last entry and is refused.
    auto indexed = IDOMColorSpaceIndexed::createFromTable(factory, rgb, CEDLVector<uint8_t>(768));
    // The two arguments bound the second and third components, while the first runs from 0 to 100.
    // With 0 and 100 all three ranges are alike, and with -128 and 127 they are not.
    const auto lab = [&](float least, float most) {
        return IDOMColorSpaceLAB::create(factory, 0.95f, 1, 1.09f, 0, 0, 0, least, most, least, most);
    };
    EXPECT_TRUE(rgb->hasUniformRanges() && indexed->hasUniformRanges() && lab(0, 100)->hasUniformRanges());
    EXPECT_FALSE(based->hasUniformRanges() || lab(-128, 127)->hasUniformRanges());
    EXPECT_EQ(errorOf([&] { lab(0, 100)->getColorantName(0); }), errColorantName);
    EXPECT_EQ(errorOf([&] { indexed->getColorantName(0); }), errColorantName);
    EXPECT_EQ(based->getProfile()->getPCS(), 0x58595A20u); // 'XYZ '
    EXPECT_TRUE(based->getProfile()->isIntentSupported(eIntentRelativeColorimetric, true));
    // The palette gives its range even for index 7, although its colours have just one number, the
    // entry.
    EXPECT_TRUE(indexed->getComponentRange(7, min, max));
    EXPECT_EQ(max, 255);
    EXPECT_EQ(errorOf([&] { IDOMColorSpaceIndexed::createFromTable(factory, rgb, CEDLVector<uint8_t>(767)); }),
              errBadColorSpace);

    EXPECT_FALSE(rgb->isEquivalent(sRGB, true));
    EXPECT_TRUE(rgb->isEquivalent(sRGB, false)) << "device RGB stands for sRGB";
    EXPECT_FALSE(rgb->isEquivalent(gray, false));
    EXPECT_TRUE(sRGB->isColorimetricallyEquivalent(based, eIntentRelativeColorimetric, eBPCDefault));
    EXPECT_FALSE(sRGB->isColorimetricallyEquivalent(IDOMColorSpacescRGB::create(factory), eIntentRelativeColorimetric,
                                                    eBPCDefault));
    // Palettes are equal when their entries are, whichever of the equal spaces they lie in.
    for (const uint8_t last : {uint8_t(0), uint8_t(9)}) {
        CEDLVector<uint8_t> table(768);
        // This is the last component of the last entry, so a comparison that stops early would
        // miss the difference.
        table.back() = last;
        EXPECT_EQ(IDOMColorSpaceIndexed::createFromTable(factory, based, table)
                      ->isColorimetricallyEquivalent(
                          IDOMColorSpaceIndexed::createFromTable(factory, sRGB, CEDLVector<uint8_t>(768)),
                          eIntentRelativeColorimetric, eBPCDefault),
                  last == 0);
    }
}

TEST_F(Colors, inksAddUp) {
    using Infos = CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo>;
    auto lab = IDOMColorSpaceLAB::create(factory, 0.9642f, 1, 0.8249f, 0, 0, 0, -128, 127, -128, 127);
    // The standard fixes the output of this generator for a given seed, so a failure can be
    // repeated.
    std::mt19937 random(1);
    auto fraction = [&] { return float(random() % 1000) / 1000; };
    for (const shared_ptr<IDOMColorSpace>& space : {gray, rgb, cmyk, shared_ptr<IDOMColorSpace>(lab)}) {
        // Without ink, gray and RGB stand at 1, CMYK at 0 and Lab at 100, 0, 0. The expected
        // colour starts from that white.
        bool additive = space == gray || space == rgb;
        for (uint32_t count : {1, 2, 5, 17, 32}) {
            uint32_t n = space->getNumComponents();
            Infos infos(count);
            for (uint32_t ink = 0; ink < count; ++ink) {
                infos[ink].name = "Ink" + std::to_string(ink);
                for (uint32_t i = 0; i < n; ++i) { // pale, so that sums stay in range
                    // Dividing by the number of inks keeps the sum of their parts below 1. In Lab
                    // the first component thus stays above 100 - 90 = 10 and the others below 60,
                    // so no clamping can hide a wrong sum.
                    float part = fraction() / float(count);
                    infos[ink].components.push_back(space == lab ? (i ? part * 60 : 100 - part * 90)
                                                    : additive   ? 1 - part
                                                                 : part);
                }
            }
            auto deviceN = IDOMColorSpaceDeviceN::createFromColorantInfo(factory, infos, space);
            EXPECT_EQ(deviceN->getNumComponents(), count);
            Values tints, expected(n), white(n);
            for (uint32_t i = 0; i < n; ++i)
                expected[i] = white[i] = space == lab ? (i ? 0 : 100) : additive;
            for (uint32_t ink = 0; ink < count; ++ink) {
                tints.push_back(fraction());
                // An ink moves the colour away from white in proportion to its tint. An RGB
                // component of 0.8 at a tint of 0.5 adds 0.5 * (0.8 - 1), which takes 1 down to
                // 0.9.
                for (uint32_t i = 0; i < n; ++i)
                    expected[i] += tints[ink] * (infos[ink].components[i] - white[i]);
            }
            SCOPED_TRACE(testing::Message() << count << " inks over " << space->getColorSpaceType());
            expectNear(evaluate(deviceN->getTintTransform(), tints), expected, space == lab ? 0.02f : 0.002f);
            // The inks are read back from the finished space and must match what went in, within
            // the same tolerance as the sums.
            auto back = deviceN->getColorantInfo(factory, nullptr);
            for (uint32_t ink = 0; ink < count; ++ink)
                expectNear(back[ink].components, infos[ink].components, space == lab ? 0.02f : 0.002f);
        }
    }
    // The loop has shown that 32 inks are accepted. One more is refused.
    EXPECT_EQ(errorOf([&] { IDOMColorSpaceDeviceN::createFromColorantInfo(factory, Infos(33), cmyk); }),
              errBadArguments);

    // One ink needs no room between a component's ends.
    const auto grays = IDOMColorSpaceLAB::create(factory, 0.9642f, 1, 0.8249f, 0, 0, 0, 0, 0, 0, 0);
    Infos ink(1);
    ink[0].name = "Ink";
    ink[0].components = {40, 0, 0};
    const auto single = IDOMColorSpaceDeviceN::createFromColorantInfo(factory, ink, grays);
    // White is 100 in the first component, so half of an ink at 40 gives 100 - 0.5 * 60 = 70.
    expectNear(evaluate(single->getTintTransform(), {0.5f}), {70, 0, 0});
    // With a second ink, a component whose range has equal ends becomes an error.
    ink.push_back(ink[0]);
    EXPECT_EQ(errorOf([&] { IDOMColorSpaceDeviceN::createFromColorantInfo(factory, ink, grays); }), errBadColorSpace);
}

TEST_F(Colors, colorsKeepToTheirSpace) {
    auto color = IDOMColor::createThreeComponent(factory, sRGB, 0.5, 1.5, 0.5, -0.2);
    // The 1.5 has been clamped to 1 and the -0.2 to 0, so their sum is exactly 1.
    EXPECT_EQ(color->getComponentValue(0) + color->getComponentValue(2), 1);
    EXPECT_EQ(errorOf([&] { color->getComponentValue(3); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { IDOMColor::createThreeComponent(factory, gray, 1, 0, 0, 0); }), errBadArguments);
    EXPECT_EQ(errorOf([&] { IDOMColor::createOneComponent(factory, gray, 1.2, 0); }), errBadArguments);
    shared_ptr<IEDLObject> copy;
    ASSERT_TRUE(color->clone(copy, factory));
    auto other = dynamicCast<IDOMColor>(copy);
    EXPECT_EQ(other->hashOrThrow(), color->hashOrThrow());
    // Only the clone becomes opaque. The original keeps its alpha of 0.5, and the hash must tell
    // them apart although their values are equal.
    other->setAlpha(1);
    EXPECT_NE(other->hashOrThrow(), color->hashOrThrow());
    // Device RGB has three components like sRGB, so the 0.5 survives. CMYK has four, and the
    // values start again from the lower end of their ranges.
    color->setColorSpace(rgb, false);
    EXPECT_EQ(color->getComponentValue(1), 0.5f);
    color->setColorSpace(cmyk, false);
    EXPECT_EQ(color->getComponentValue(1), 0);
}

TEST_F(Colors, colorsKeepAnyNumberOfValuesBesideTheirAlpha) {
    CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> inks(5);
    for (uint32_t i = 0; i < inks.size(); ++i) {
        inks[i].name = "Ink" + std::to_string(i);
        inks[i].components = {0.1f, 0.1f, 0.1f, 0.1f};
    }
    const shared_ptr<IDOMColorSpace> fiveInks = IDOMColorSpaceDeviceN::createFromColorantInfo(factory, inks, cmyk);
    // Eighths are exact in floats, so they must come back unchanged. A space with fewer than five
    // components takes its values from the front.
    const float values[] = {0.125f, 0.25f, 0.375f, 0.5f, 0.625f};
    const auto expectColor = [&](const IDOMColor& color, uint32_t count, float alpha) {
        EXPECT_EQ(color.getAlpha(), alpha) << count;
        for (uint32_t i = 0; i < count; ++i)
            EXPECT_EQ(color.getComponentValue(i), values[i]) << i << " of " << count;
        // The alpha may be stored right behind the last component, and an index of this size must
        // not reach it.
        EXPECT_EQ(errorOf([&] { color.getComponentValue(count); }), errBadArguments);
    };
    // These spaces lie on both sides of the four numbers that fit into the object. With an alpha
    // of 0.75, gray needs two and RGB four, while CMYK needs five and the inks six, which go to an
    // array.
    for (const shared_ptr<IDOMColorSpace>& space : {gray, rgb, cmyk, fiveInks}) {
        const uint32_t count = space->getNumComponents();
        const auto color = IDOMColor::createFromArray(factory, space, 0.75f, values);
        expectColor(*color, count, 0.75f);
        expectColor(*cloneObject(*color, factory), count, 0.75f);
        // For CMYK, an alpha of 1 brings the numbers back into the object, and 0 moves them out to
        // an array again.
        for (const float alpha : {1.f, 0.f}) {
            color->setAlpha(alpha);
            expectColor(*color, count, alpha);
        }
        // The alpha has to move with each new count: there are six numbers, then two, then five.
        // It is 0 by now, so losing it would show up as 1.
        for (const shared_ptr<IDOMColorSpace>& other : {fiveInks, gray, cmyk}) {
            color->setColorSpace(other, false);
            EXPECT_EQ(color->getAlpha(), 0);
        }
    }
}

TEST_F(Colors, colorsConvert) {
    // Through a palette and an ink.
    auto indexed = IDOMColorSpaceIndexed::createFromTable(factory, sRGB, {255, 0, 0, 255, 255, 255});
    // Entry 0 of the palette is red and entry 1 is white. The entry is looked up first, and its
    // colour is then converted from sRGB to sRGB, which must leave it exact.
    auto red = IDOMColor::createOneComponent(factory, indexed, 1, 0);
    red->convertToColorSpace(sRGB, eIntentRelativeColorimetric, eBPCDefault, factory);
    EXPECT_EQ(red->getComponentValue(0), 1);
    EXPECT_EQ(red->getComponentValue(1), 0);
    red->convertToColorSpace(cmyk, eIntentRelativeColorimetric, eBPCDefault, factory);
    // The exact amounts depend on how CMYK is defined, so the test asks only for little cyan and
    // much magenta.
    EXPECT_LT(red->getComponentValue(0), 0.2f);
    EXPECT_GT(red->getComponentValue(1), 0.8f);
    // A palette cannot be the target of a conversion. The failure must leave the colour in CMYK,
    // which the next check confirms.
    EXPECT_EQ(errorOf([&] { red->convertToColorSpace(indexed, eIntentRelativeColorimetric, eBPCDefault, factory); }),
              errColorConversion);
    EXPECT_EQ(red->getColorSpace(), cmyk);

    auto bluest = IDOMColor::createThreeComponent(factory, sRGB, 1, 0, 0, 1);
    EXPECT_FALSE(bluest->isInGamut(factory, cmyk, eIntentRelativeColorimetric, eBPCDefault));
    auto middle = IDOMColor::createThreeComponent(factory, sRGB, 1, 0.5, 0.5, 0.5);
    EXPECT_TRUE(middle->isInGamut(factory, cmyk, eIntentRelativeColorimetric, eBPCDefault));

    IDOMColorSpaceDeviceN::CColorantInfo none;
    // An ink of this name leaves no mark, even at full tint and with the components of solid
    // black. Converting it must therefore give a transparent colour and not a black one.
    none.name = "None";
    none.components = {0, 0, 0, 1};
    auto invisible = IDOMColor::createOneComponent(
        factory, IDOMColorSpaceDeviceN::createFromColorantInfo(factory, {none}, cmyk), 1, 1);
    invisible->convertToColorSpace(rgb, eIntentRelativeColorimetric, eBPCDefault, factory);
    EXPECT_EQ(invisible->getAlpha(), 0);
}

} // namespace
