// Images seen through filters, and put together from others. Samples are written and read as plain numbers.
#include "common/libpack/imagefilters.h"

#include "common/libcmm/colormanager.h"
#include "common/pdfobjects/pdfobject.h"
#include "common/support/bitscaler.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domimage.h"
#include "dom/domtest.h"

#include <numeric>
#include <random>

using namespace DIZ;

namespace {

using Row = std::vector<int>;
using Rows = std::vector<Row>;

// Builds images in memory from rows of plain samples, sends them through a filter and unpacks the
// outcome into rows again, so that a test can state both sides as numbers. Errors are compared as
// codes in the same way. gtest makes a new fixture for each test, so nothing carries over.
class ImageFilters : public DOMTest {
protected:
    // A row lists samples, not pixels, and counts the extra channel in: 8 samples in RGB with
    // alpha make a width of 8 / 4 = 2. The first row decides the width, so there must be one, and
    // the others must be as long.
    shared_ptr<IDOMImage> image(const shared_ptr<IDOMColorSpace>& space, int bits, const Rows& rows,
                                eExtraChannelType extra = eECNone) {
        IDOMTrivialImage::Data data;
        data.space = space;
        const uint32_t channels = space->getNumComponents() + uint32_t(extra != eECNone);
        data.width = uint16_t(rows[0].size() / channels);
        data.height = uint16_t(rows.size());
        data.bitsPerComponent = uint8_t(bits);
        data.extraChannelType = extra;
        // Rows are one byte longer than their samples need, so code that takes them to follow each
        // other without a gap gets wrong samples from the second row on. Three 1-bit samples give
        // (3 + 7) / 8 + 1 = 2 bytes.
        data.rowBytes = uint32_t(rows[0].size() * size_t(bits) + 7) / 8 + 1;
        data.samples.resize(data.rowBytes * data.height);
        auto writer = IBitScaler::createSampleWriter(bits);
        for (size_t y = 0; y < rows.size(); ++y) {
            writer->setBuffer(data.samples.data() + y * data.rowBytes);
            for (int sample : rows[y])
                writer->writeSample(uint16_t(sample));
        }
        return createInstance<IDOMImage>(factory, classid::CDOMTrivialImage, &data);
    }

    // Takes the next row off the frame, so the order of calls matters. The buffer may be longer
    // than the samples, and what follows the last of them is ignored.
    static Row readRow(IImageFrame& frame) {
        CEDLBuffer bytes(frame.getRowBytes());
        frame.readScanLine(bytes.data(), bytes.length());
        Row row(frame.getWidth() * frame.getNumChannels());
        auto reader = IBitScaler::createSampleReader(frame.getBitsPerComponent());
        reader->setBuffer(bytes.data());
        for (int& sample : row)
            sample = reader->readSample();
        return row;
    }
    // All of it; and what skipping gives is the same.
    Rows read(const shared_ptr<IDOMImage>& image) {
        auto frame = image->getImageFrame(factory);
        Rows rows;
        for (uint32_t y = 0; y < frame->getHeight(); ++y)
            rows.push_back(readRow(*frame));
        EXPECT_NE(errorOf([&] { readRow(*frame); }), 0) << "past the end";
        // Odd counts read one row first and skip the rest, even ones skip everything from the top:
        // 3 is one read and a skip of 2, and 1 ends in a skip of 0. Both ways have to arrive at
        // the same row. A frame can't go back, hence a new one each time.
        for (uint32_t skipped = 1; skipped < rows.size(); ++skipped) {
            frame = image->getImageFrame(factory);
            if (skipped % 2)
                readRow(*frame);
            frame->skipScanLines(skipped - skipped % 2);
            EXPECT_EQ(readRow(*frame), rows[skipped]) << "after " << skipped << " rows";
        }
        return rows;
    }
    shared_ptr<IDOMImage> filtered(const shared_ptr<IDOMImage>& source, const shared_ptr<IDOMImageFilter>& filter) {
        return IDOMFilteredImage::create(factory, source, filter);
    }
    Rows through(const shared_ptr<IDOMImage>& source, const shared_ptr<IDOMImageFilter>& filter) {
        return read(filtered(source, filter));
    }
    // An error counts whether it comes from making the filtered image or from opening its frame.
    // No row is read, so unsuitable parameters have to be found before that.
    int refusal(const shared_ptr<IDOMImage>& source, const shared_ptr<IDOMImageFilter>& filter) {
        return errorOf([&] { filtered(source, filter)->getImageFrame(factory); });
    }

    // Cyan and Orange over CMYK, where orange is 60 % magenta and all yellow.
    shared_ptr<IDOMColorSpaceDeviceN> cyanOrange() {
        // Components are shares of full ink in the order of CMYK. An orange of 255 comes to 0.6 *
        // 255 = 153 in magenta and 255 in yellow, before any rounding.
        CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> colorants(2);
        colorants[0].name = "Cyan";
        colorants[0].components = {1, 0, 0, 0};
        colorants[1].name = "Orange";
        colorants[1].components = {0, 0.6f, 1, 0};
        return IDOMColorSpaceDeviceN::createFromColorantInfo(factory, colorants, cmyk);
    }

    shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
};

// Nests random filters in one chain, and beside it copies the outcome of each step into a plain
// image in memory. Both must read the same, which fails when a filter depends on the kind of
// source that hands it the rows.
TEST_F(ImageFilters, chainsGiveWhatTheirFiltersGiveOneByOne) {
    const shared_ptr<IDOMImageFilter> filters[] = {
        IDOMImageInverterFilter::create(factory),
        IDOMImageCropperFilter::create(factory, 0, 0, 3, 3),
        IDOMImageBleederFilter::create(factory, 2),
        IDOMImageBitScalerFilter::create(factory, 16),
        IDOMImageEnlargerFilter::create(factory, 3),
        IDOMImageBitScalerFilter::create(factory, 8),
        IDOMImagePermuteFilter::create(factory, rgb, {2, 0, 1}),
    };
    // The seed is fixed and mt19937 gives the same numbers on every platform, so a chain that
    // fails does so again under the same i.
    std::mt19937 random(5);
    Rows rows(6, Row(5 * 4));
    for (Row& row : rows)
        for (int& sample : row)
            sample = int(random() % 16);
    const auto source = image(rgb, 4, rows, eECAlpha);
    for (int i = 0; i < 60; ++i) {
        auto chain = source, alone = source;
        for (int n = 0; n < 5; ++n) {
            // The filters fit in any order: none leaves less than the 3 by 3 pixels that the
            // cropper needs, and all keep the three components and the alpha that the permutation
            // counts on.
            const auto& filter = filters[random() % std::size(filters)];
            chain = filtered(chain, filter);
            auto step = filtered(alone, filter);
            // This frame is opened for its space, depth and channel type, which the copy must
            // carry for the next filter to see the same image. The rows come from other frames,
            // which read opens.
            auto frame = step->getImageFrame(factory);
            alone =
                image(frame->getColorSpace(), frame->getBitsPerComponent(), read(step), frame->getExtraChannelType());
        }
        ASSERT_EQ(read(chain), read(alone)) << i;
    }
}

TEST_F(ImageFilters, cropper) {
    auto source = image(gray, 1, {{0, 0, 0, 0, 0}, {1, 0, 0, 1, 0}, {0, 1, 1, 0, 1}});
    // Takes columns 3 and 4 of rows 1 and 2. With 1-bit samples the cut starts in the middle of a
    // byte, so copying whole bytes wouldn't do.
    EXPECT_EQ(through(source, IDOMImageCropperFilter::create(factory, 3, 1, 2, 2)), (Rows{{1, 0}, {0, 1}}));
    // Columns 3 to 5 reach past the width of 5. Such an area is refused, not cut to fit, and so is
    // one without width.
    EXPECT_EQ(refusal(source, IDOMImageCropperFilter::create(factory, 3, 1, 3, 2)), errImageDecode);
    EXPECT_EQ(refusal(source, IDOMImageCropperFilter::create(factory, 0, 0, 0, 1)), errImageDecode);
    auto colors = image(rgb, 8, {{1, 2, 3, 4, 5, 6}, {7, 8, 9, 10, 11, 12}});
    EXPECT_EQ(through(colors, IDOMImageCropperFilter::create(factory, 1, 0, 1, 2)), (Rows{{4, 5, 6}, {10, 11, 12}}));
}

TEST_F(ImageFilters, permute) {
    auto source = image(rgb, 8, {{10, 20, 30, 40}}, eECAlpha);
    // The numbers are source channels, one for each component of the new space. The alpha isn't
    // listed and follows by itself.
    EXPECT_EQ(through(source, IDOMImagePermuteFilter::create(factory, rgb, {2, 1, 0})), (Rows{{30, 20, 10, 40}}));
    // Channel 3 of this source is its alpha, which may serve as a colour, and -1 fills a component
    // with 0. That gives 10, 20, 40, 0 and then the alpha, 40.
    EXPECT_EQ(through(source, IDOMImagePermuteFilter::create(factory, cmyk, {0, 1, 3, -1})),
              (Rows{{10, 20, 40, 0, 40}}));
    // Three numbers are too few for CMYK, and in the next line channel 4 is past the last one, 3.
    EXPECT_EQ(refusal(source, IDOMImagePermuteFilter::create(factory, cmyk, {0, 1, 2})), errImageDecode);
    EXPECT_EQ(refusal(source, IDOMImagePermuteFilter::create(factory, rgb, {0, 1, 4})), errImageDecode);
}

TEST_F(ImageFilters, inverterAndSubstitution) {
    EXPECT_EQ(through(image(gray, 16, {{0x1234, 0}}), IDOMImageInverterFilter::create(factory)),
              (Rows{{0xedcb, 0xffff}}));
    auto source = image(rgb, 8, {{1, 2, 3}});
    auto lab = IDOMColorSpaceLAB::create(factory, 1, 1, 1, 0, 0, 0, -100, 100, -100, 100);
    // Substitution gives the samples another meaning without converting them, so the number of
    // components must agree: three for RGB and Lab, but four for CMYK. The space that the image
    // already has gives back the very same object.
    auto substitute = source->substituteColorSpace(factory, lab);
    EXPECT_EQ(read(substitute), (Rows{{1, 2, 3}}));
    EXPECT_EQ(substitute->getColorSpace(factory)->getColorSpaceType(), eColorSpaceLAB);
    EXPECT_EQ(source->substituteColorSpace(factory, rgb).get(), source.get());
    EXPECT_EQ(errorOf([&] { source->substituteColorSpace(factory, cmyk); }), errBadArguments);
}

TEST_F(ImageFilters, channelSelector) {
    using Filter = IDOMImageChannelSelectorFilter;
    auto source = image(rgb, 4, {{1, 2, 3, 4, 5, 6, 7, 8}}, eECAlpha);
    EXPECT_EQ(through(source, Filter::create(factory, Filter::eExtraChannel, 0)), (Rows{{4, 8}}));
    // The alpha comes twice for each pixel, once as the gray and once as the extra channel.
    EXPECT_EQ(through(source, Filter::create(factory, Filter::eExtraChannelWithAlpha, 0)), (Rows{{4, 4, 8, 8}}));
    EXPECT_EQ(through(source, Filter::create(factory, Filter::eColorChannels, 0)), (Rows{{1, 2, 3, 5, 6, 7}}));
    // Component 1 holds 2 and 6, which gives 15 - 2 = 13 and 15 - 6 = 9. Number 3 is past the
    // components and gives full samples; it must not reach the alpha, which would give 15 - 4 =
    // 11.
    EXPECT_EQ(through(source, Filter::create(factory, Filter::eInvertedColorant, 1)), (Rows{{13, 9}}));
    EXPECT_EQ(through(source, Filter::create(factory, Filter::eInvertedColorant, 3)), (Rows{{15, 15}}));
    EXPECT_EQ(refusal(image(rgb, 8, {{1, 2, 3}}), Filter::create(factory, Filter::eColorChannels, 0)), errImageDecode);
}

TEST_F(ImageFilters, bleeder) {
    auto source = image(gray, 8, {{1, 2}, {3, 4}});
    // The outermost pixels are repeated by the given number on each side, so 2 by 2 pixels grow to
    // 4 by 4, and a single one to 3 by 3.
    EXPECT_EQ(through(source, IDOMImageBleederFilter::create(factory, 1)),
              (Rows{{1, 1, 2, 2}, {1, 1, 2, 2}, {3, 3, 4, 4}, {3, 3, 4, 4}}));
    EXPECT_EQ(through(source, IDOMImageBleederFilter::create(factory, 0)), read(source));
    EXPECT_EQ(through(image(gray, 1, {{1}}), IDOMImageBleederFilter::create(factory, 1)), Rows(3, {1, 1, 1}));
}

TEST_F(ImageFilters, enlarger) {
    // Whole pixels are repeated, not samples: 1, 2, 3 comes twice before 4, 5, 6, and then the row
    // comes again.
    EXPECT_EQ(through(image(rgb, 8, {{1, 2, 3, 4, 5, 6}}), IDOMImageEnlargerFilter::create(factory, 2)),
              (Rows{{1, 2, 3, 1, 2, 3, 4, 5, 6, 4, 5, 6}, {1, 2, 3, 1, 2, 3, 4, 5, 6, 4, 5, 6}}));
    EXPECT_EQ(through(image(gray, 1, {{1, 0}, {0, 1}}), IDOMImageEnlargerFilter::create(factory, 2)),
              (Rows{{1, 1, 0, 0}, {1, 1, 0, 0}, {0, 0, 1, 1}, {0, 0, 1, 1}}));
}

TEST_F(ImageFilters, colorKey) {
    auto source = image(rgb, 8, {{10, 20, 30, 11, 20, 30}});
    // Each pair is the lowest and highest sample of a component, ends included. The first pixel is
    // within all three and gets alpha 0. In the second, 11 is above 10, and one component outside
    // is enough to show it.
    EXPECT_EQ(through(source, IDOMImageColorKeyFilter::create(factory, {0, 10, 20, 20, 0, 255})),
              (Rows{{10, 20, 30, 0, 11, 20, 30, 255}}));
    EXPECT_EQ(through(image(gray, 1, {{1, 0}}), IDOMImageColorKeyFilter::create(factory, {1, 1, 0, 0})),
              (Rows{{1, 0, 0, 1}}))
        << "ranges beyond the components are ignored";
}

TEST_F(ImageFilters, dePremultiplier) {
    auto filter = IDOMDePremultiplierFilter::create(factory);
    // Colours are divided by the alpha and rounded down: 100 * 255 / 128 = 199.2 gives 199, and 50
    // gives 99.6 and thus 99. 200 over an alpha of 100 would be 510 and is held at 255. Where the
    // alpha is 0 there is nothing to divide by, and the colour stays.
    EXPECT_EQ(through(image(rgb, 8, {{100, 50, 25, 128, 200, 10, 0, 100, 7, 8, 9, 0}}, eECPremultipliedAlpha), filter),
              (Rows{{199, 99, 49, 128, 255, 25, 0, 100, 7, 8, 9, 0}}));
    EXPECT_EQ(through(image(gray, 16, {{0x8000, 0xffff, 0x8000, 0x8000}}, eECPremultipliedAlpha), filter),
              (Rows{{0x8000, 0xffff, 0xffff, 0x8000}}));
    EXPECT_EQ(through(image(gray, 4, {{7, 15, 3, 6}}, eECPremultipliedAlpha), filter), (Rows{{7, 15, 7, 6}}));
    EXPECT_EQ(through(image(gray, 8, {{100, 128}}, eECAlpha), filter), (Rows{{100, 128}}));
}

TEST_F(ImageFilters, bitScaler) {
    auto scaled = [&](int from, int to, const Row& row) {
        return through(image(gray, from, {row}), IDOMImageBitScalerFilter::create(factory, uint8_t(to)))[0];
    };
    EXPECT_EQ(scaled(1, 8, {1, 0, 1}), (Row{255, 0, 255}));
    // Full stays full in the new depth, so 7 of 15 becomes 7 * 17 = 119 of 255.
    EXPECT_EQ(scaled(4, 8, {15, 7}), (Row{255, 119}));
    EXPECT_EQ(scaled(16, 8, {0x1234}), (Row{0x12}));
    // Going down to 1 bit doesn't round to the nearest: even 1 of 255 becomes 1, and 0 stays 0.
    EXPECT_EQ(scaled(8, 1, {0, 1, 255}), (Row{0, 1, 1}));
    EXPECT_EQ(scaled(8, 8, {5}), (Row{5}));
    EXPECT_EQ(refusal(image(gray, 8, {{1}}), IDOMImageBitScalerFilter::create(factory, 3)), errImageDecode);
}

TEST_F(ImageFilters, decode) {
    auto decoded = [&](const shared_ptr<IDOMColorSpace>& space, int bits, const Row& row, CEDLVector<float> decode,
                       eExtraChannelType extra = eECNone) {
        return through(image(space, bits, {row}, extra), IDOMImageDecodeFilter::create(factory, decode))[0];
    };
    // A pair tells what 0 and the full sample become, and the samples between lie on a line, so
    // {1, 0} inverts. The alpha has no pair and keeps its value.
    EXPECT_EQ(decoded(gray, 1, {1, 0, 1}, {0, 1}), (Row{1, 0, 1}));
    EXPECT_EQ(decoded(gray, 1, {1, 0, 1}, {1, 0}), (Row{0, 1, 0}));
    EXPECT_EQ(decoded(rgb, 8, {1, 2, 3, 4}, {1, 0, 1, 0, 1, 0}, eECAlpha), (Row{254, 253, 252, 4}));
    // Half of full has no exact place in 4 or 2 bits, so these come out with 8: 0.5 * 255 = 127.5
    // is rounded to 128. The alpha is scaled along, from 1 of 3 to 85 of 255.
    EXPECT_EQ(decoded(gray, 4, {15, 0}, {0, 0.5f}), (Row{128, 0}));
    EXPECT_EQ(decoded(gray, 2, {3, 1}, {0, 0.5f}, eECAlpha), (Row{128, 85}));
    EXPECT_EQ(decoded(gray, 8, {0, 255}, {-1, 2}), (Row{0, 255}));
    const auto palette = IDOMColorSpaceIndexed::createFromTable(factory, gray, {1, 2, 3, 4});
    // For a palette the pair holds indexes, not shares of full. With 8 bits, 80 gives 3 - 3 * 80 /
    // 255 = 2.06 and thus 2. With 2 bits, 1 gives 3 - 1 = 2.
    EXPECT_EQ(decoded(palette, 8, {0, 80, 255}, {3, 0}), (Row{3, 2, 0}));
    EXPECT_EQ(decoded(palette, 2, {0, 1, 3}, {3, 0}), (Row{3, 2, 0}));
    EXPECT_EQ(refusal(image(rgb, 8, {{1, 2, 3}}), IDOMImageDecodeFilter::create(factory, {0, 1, 0, 1})),
              errImageDecode);
}

TEST_F(ImageFilters, curves) {
    // The samples expected below are those of a straight line from `first` at 0 to `last` at full.
    const auto line = [&](float first, float last) {
        IDOMExponentialFunction::Data data;
        data.domain = {0, 1};
        data.numOutputs = 1;
        data.c0 = {first};
        data.c1 = {last};
        return shared_ptr<IDOMFunction>(IDOMExponentialFunction::create(factory, data));
    };
    const auto half = IDOMImageCurveFilter::create(factory, {line(0, 0.5f)});
    const auto inverse = IDOMImageCurveFilter::create(factory, {line(1, 0)});
    EXPECT_EQ(through(image(gray, 1, {{1, 0, 1}}), inverse), (Rows{{0, 1, 0}}));
    // The inverse above fits in 1 bit, but half of full doesn't, so this comes out with 8 bits and
    // the mask goes from 1 to 255.
    EXPECT_EQ(through(image(gray, 1, {{1, 1, 0, 0}}, eECMask), half), (Rows{{128, 255, 0, 0}}));
    EXPECT_EQ(through(image(gray, 16, {{65534, 2}}), half), (Rows{{32767, 1}}));
    const auto each = IDOMImageCurveFilter::create(factory, {line(0, 1), line(1, 0), line(2, -1)});
    // Each component has its own curve, and the alpha has none. 2 becomes 255 - 2 = 253, and 3
    // becomes 2 - 3 * 3 / 255 = 1.96 of full, which is held at 255.
    EXPECT_EQ(through(image(rgb, 8, {{1, 2, 3, 4}}, eECAlpha), each), (Rows{{1, 253, 255, 4}}));
    EXPECT_EQ(refusal(image(gray, 8, {{1}}), each), errImageDecode);
}

TEST_F(ImageFilters, matteRemover) {
    auto black = IDOMColor::createOneComponent(factory, gray, 1, 0);
    auto mask = image(gray, 16, {{32768, 32768, 32768, 0}, {65535, 0, 0, 0}, {32768, 0, 0, 0}});
    auto filter = IDOMImageMatteRemoverFilter::create(factory, black, mask);
    // Undoes a blend with the matte as matte + (sample - matte) / alpha. At half, 100 * 65535 /
    // 32768 = 199.997 gives 199, and 40000 is held at 65535. Where the mask is 0 the sample stays
    // as it is.
    EXPECT_EQ(through(image(gray, 16, {{100, 30000, 40000, 123}, {7, 0, 0, 0}, {100, 0, 0, 0}}), filter),
              (Rows{{199, 59999, 65535, 123}, {7, 0, 0, 0}, {199, 0, 0, 0}}));
    EXPECT_EQ(refusal(image(gray, 8, {{1, 2, 3}}), filter), errImageDecode);

    auto blue = IDOMColor::createThreeComponent(factory, rgb, 1, 0, 0, 1);
    filter = IDOMImageMatteRemoverFilter::create(factory, blue, image(gray, 8, {{51, 255}}));
    // With a matte other than black the difference from it is what grows. The mask's 51 is a fifth
    // of full, so red is 10 * 5 = 50 and blue is 255 + (230 - 255) * 5 = 130.
    EXPECT_EQ(through(image(rgb, 8, {{10, 20, 230, 10, 20, 230}}), filter), (Rows{{50, 100, 130, 10, 20, 230}}));
}

TEST_F(ImageFilters, maskExpander) {
    auto expanded = [&](int bits, const Row& mask, float alpha) {
        auto red = IDOMColor::createThreeComponent(factory, rgb, alpha, 1, 0, 0);
        return filtered(image(gray, bits, {mask}), IDOMImageMaskExpanderFilter::create(factory, red));
    };
    // The colour fills hidden pixels too, and the mask becomes the extra channel. An alpha of the
    // colour's own is multiplied in: 0.5 * 255 = 127.5 gives 127 two checks further on.
    EXPECT_EQ(read(expanded(1, {1, 0}, 1)), (Rows{{255, 0, 0, 255, 255, 0, 0, 0}}));
    EXPECT_EQ(expanded(1, {1}, 1)->getImageFrame(factory)->getExtraChannelType(), eECMask);
    EXPECT_EQ(read(expanded(1, {1}, 0.5f)), (Rows{{255, 0, 0, 127}}));
    EXPECT_EQ(read(expanded(8, {128}, 1)), (Rows{{255, 0, 0, 128}}));
}

// Neighbours count by what the source shows, not by what was filled in. The 7 has a hidden 6 to
// its left and takes the 3 above; the 8 finds a 3 at its corner. In the last row the third pixel
// has no visible neighbour and turns white, although the 7 above it was given a colour.
TEST_F(ImageFilters, maskDilator) {
    auto dilated = [&](const Rows& rows) {
        auto frame = createMaskDilatorFrame(image(gray, 8, rows, eECMask)->getImageFrame(factory));
        Rows result;
        for (size_t y = 0; y < rows.size(); ++y)
            result.push_back(readRow(*frame));
        return result;
    };
    // Left comes before above, corners last.
    EXPECT_EQ(dilated({{1, 255, 2, 255, 3, 255, 4, 0}, {5, 255, 6, 0, 7, 0, 8, 0}, {9, 0, 9, 0, 9, 0, 9, 0}}),
              (Rows{{1, 255, 2, 255, 3, 255, 3, 0}, {5, 255, 5, 0, 3, 0, 3, 0}, {5, 0, 5, 0, 255, 0, 255, 0}}));
}

TEST_F(ImageFilters, downsamplers) {
    using Filter = IDOMImageDownsamplerFilter;
    // A vertical resolution of 0 stands for the same as the horizontal one, so 3 by 3 pixels
    // become 2 by 2 at 64 of 96.
    auto sampled = [&](const Rows& rows, double resolution, Filter::eMethod method, int bits = 8) {
        return through(image(gray, bits, rows), Filter::create(factory, resolution, 0, method));
    };
    const Rows nine{{0, 100, 200}, {0, 100, 200}, {0, 100, 200}};
    // Images in memory have 96 pixels per inch.
    EXPECT_EQ(sampled(nine, 64, Filter::eSubsample), (Rows{{0, 100}, {0, 100}}));
    // A new pixel covers 1.5 old ones: (0 + 100 / 2) / 1.5 = 33.3 and (100 / 2 + 200) / 1.5 =
    // 166.7, both rounded down.
    EXPECT_EQ(sampled(nine, 64, Filter::eAverage), (Rows{{33, 166}, {33, 166}}));
    EXPECT_EQ(sampled({{10, 20}, {30, 41}}, 48, Filter::eAverage), (Rows{{25}}));
    // Averages of 1-bit samples come out with 8 bits, 127.5 as 127. Subsampling picks samples as
    // they are and keeps the 1 bit.
    EXPECT_EQ(sampled({{1, 0}, {1, 0}}, 48, Filter::eAverage, 1), (Rows{{127}}));
    EXPECT_EQ(sampled({{1, 0}, {1, 0}}, 48, Filter::eSubsample, 1), (Rows{{1}}));
    EXPECT_EQ(sampled(nine, 64, Filter::eMethod(7)), (Rows{{0, 100}, {0, 100}})) << "an unknown method";
    EXPECT_EQ(refusal(image(gray, 8, nine), Filter::create(factory, 97, 0, Filter::eSubsample)), errImageDecode);

    // Pixels that a mask hides lend no colour to those beside them.
    const Rows half(8, Row{50, 255, 200, 0, 50, 255, 200, 0, 50, 255, 200, 0, 50, 255, 200, 0});
    // Each new pixel covers as many visible 50s as hidden 200s. A plain mean would give 125, so
    // the colours have to be weighted by the mask. The step of 2 passes over the mask's own
    // samples.
    for (auto method : {Filter::eAverage, Filter::eBicubic})
        for (const Row& row : through(image(gray, 8, half, eECMask), Filter::create(factory, 48, 0, method)))
            for (size_t i = 0; i < row.size(); i += 2)
                EXPECT_EQ(row[i], 50) << method;

    // The same holds for masks of their own, which may have other pixels than the image.
    const Rows striped(6, Row{200, 200, 50, 50, 200, 200});
    // The masks show the two middle columns in three sizes: pixel for pixel, with one pixel for 2
    // by 6 of the image, and with twice the columns but a third of the rows, where each image
    // pixel shows just half.
    const Rows masks[] = {Rows(6, Row{0, 0, 1, 1, 0, 0}),
                          Rows(1, Row{0, 1, 0}),
                          {{0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 1, 0, 1, 0, 0, 0, 0}}};
    for (auto method : {Filter::eSubsample, Filter::eAverage, Filter::eBicubic})
        for (const Rows& mask : masks)
            EXPECT_EQ(through(image(gray, 8, striped), Filter::create(factory, 32, 0, method, image(gray, 1, mask))),
                      Rows(2, Row{50, 50}))
                << method << ": mask of " << mask.front().size();

    // A pixel that is hidden altogether takes the colour of one beside it that shows. Reduced masks may touch it.
    const Rows bands(3, Row{200, 200, 200, 200, 200, 200, 200, 50, 200, 200, 200, 200});
    // Three columns go into one, and column 7, with the 50, is the single visible one. It falls
    // into new pixel 2, which lends its colour to 1 and 3. Pixel 0 has no visible neighbour and
    // keeps 200.
    for (auto method : {Filter::eSubsample, Filter::eAverage})
        EXPECT_EQ(
            through(image(gray, 8, bands),
                    Filter::create(factory, 32, 0, method, image(gray, 1, {{0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0}}))),
            (Rows{{200, 50, 50, 50}}))
            << method;

    // What is white stays white, in every size.
    for (auto method : {Filter::eSubsample, Filter::eAverage, Filter::eBicubic})
        for (int bits : {1, 4, 8, 16})
            for (double resolution : {95, 71, 40, 23, 5, 1}) {
                const Rows white(31, Row(53, (1 << bits) - 1));
                // Subsampling keeps the depth; the other methods give 8 bits, or 16 for 16. The
                // weights have to add up to exactly one, or rounding down would turn 255 into 254.
                const int full = method == Filter::eSubsample ? (1 << bits) - 1 : bits == 16 ? 65535 : 255;
                for (const Row& row : sampled(white, resolution, method, bits))
                    EXPECT_EQ(row, Row(row.size(), full)) << method << ": " << bits << " bits at " << resolution;
            }
    // A cubic spline keeps a ramp, but for the ends.
    Rows ramp(40, Row(40));
    for (Row& row : ramp)
        std::iota(row.begin(), row.end(), 0);
    auto halved = sampled(ramp, 48, Filter::eBicubic);
    // New pixel x lies between the old 2x and 2x + 1, so x = 3 is 6.5, which is rounded up to 7.
    // The first pixel and the last two are left out because the spline lacks neighbours there.
    for (int x = 1; x < 18; ++x)
        EXPECT_EQ(halved[10][size_t(x)], 2 * x + 1);
    // Two bands stay two bands when only their length is reduced.
    const auto shortened =
        through(image(gray, 8, {Row(12, 10), Row(12, 200)}), Filter::create(factory, 32, 96, Filter::eBicubic));
    EXPECT_EQ(shortened, (Rows{Row(4, 10), Row(4, 200)}));
}

TEST_F(ImageFilters, deindexer) {
    auto palette = IDOMColorSpaceIndexed::createFromTable(factory, rgb, {1, 2, 3, 200, 201, 255});
    EXPECT_EQ(through(image(palette, 1, {{1, 0}}), IDOMImageDeindexerFilter::create(factory)),
              (Rows{{200, 201, 255, 1, 2, 3}}));
    // Colours come from the table with 8 bits, and the alpha has to be scaled to match: 15 becomes
    // 255, and 5 becomes 5 * 17 = 85. An image without a palette passes unchanged, as the next
    // check shows.
    EXPECT_EQ(through(image(palette, 4, {{0, 15, 1, 5}}, eECAlpha), IDOMImageDeindexerFilter::create(factory)),
              (Rows{{1, 2, 3, 255, 200, 201, 255, 85}}));
    EXPECT_EQ(through(image(rgb, 8, {{1, 2, 3}}), IDOMImageDeindexerFilter::create(factory)), (Rows{{1, 2, 3}}));
}

TEST_F(ImageFilters, deviceNToBase) {
    auto filter = IDOMImageDeviceNToBaseFilter::create(factory, false);
    EXPECT_EQ(through(image(cyanOrange(), 8, {{255, 0, 0, 255, 0, 0}}), filter),
              (Rows{{255, 0, 0, 0, 0, 152, 255, 0, 0, 0, 0, 0}})); // rounded down
    EXPECT_EQ(refusal(image(rgb, 8, {{1, 2, 3}}), filter), errImageDecode);

    // In large images a calculator function is replaced by a table.
    using DrunVexa::IPDFOperator;
    IDOMPostScriptCalculatorFunction::Data tints;
    tints.factory = factory;
    tints.numInputs = 2;
    tints.numOutputs = 3;
    tints.domain = {0, 1, 0, 1};
    tints.range = {0, 1, 0, 1, 0, 1};
    // From A and B on the stack, the program makes A, B, B, B and multiplies the last two. The
    // three outputs are A, B and B * B, so the last one isn't linear.
    tints.program = DrunVexa::IPDFArray::create(
        {IPDFOperator::create("dup"), IPDFOperator::create("dup"), IPDFOperator::create("mul")}, true);
    auto space = IDOMColorSpaceDeviceN::createFromNames(factory, {"A", "B"}, rgb,
                                                        IDOMPostScriptCalculatorFunction::create(factory, tints));
    Row samples;
    // A runs through all values in order. B does so in steps of 7, which has no factor in common
    // with 256, so it meets each value once too.
    for (int i = 0; i < 256; ++i)
        samples.insert(samples.end(), {i, i * 7 % 256});
    const Row exact = through(image(space, 8, {samples}), filter)[0];
    for (bool direct : {false, true}) {
        // The single row above is the yardstick. The same samples in a taller image may differ
        // from it by 2 at most, with either setting of the flag.
        auto row = through(image(space, 8, Rows(9, samples)), IDOMImageDeviceNToBaseFilter::create(factory, direct))[7];
        for (size_t i = 0; i < row.size(); ++i)
            ASSERT_NEAR(row[i], exact[i], 2);
    }
}

TEST_F(ImageFilters, colorConverter) {
    auto convert = [&](const shared_ptr<IDOMColorSpace>& space, bool naive) {
        return IDOMImageColorConverterFilter::create(factory, space, eIntentRelativeColorimetric, eBPCDefault, naive);
    };
    auto source = image(rgb, 8, {{255, 0, 0, 7, 0, 0, 0, 8}}, eECAlpha);
    // The plain conversion moves what the inks have in common into black: red becomes full magenta
    // and yellow, and black becomes 255 in the last ink alone. The alphas 7 and 8 pass through.
    EXPECT_EQ(through(source, convert(cmyk, true)), (Rows{{0, 255, 255, 0, 7, 0, 0, 0, 255, 8}}));
    EXPECT_EQ(through(image(cmyk, 4, {{0, 15, 0, 0}}), convert(rgb, true)), (Rows{{255, 0, 255}}));
    EXPECT_EQ(through(image(rgb, 16, {{65535, 65535, 65535}}), convert(gray, true)), (Rows{{65535}}));
    EXPECT_EQ(refusal(source, convert(cyanOrange(), true)), errImageDecode);

    // Managed, white is white and alpha is as it was; Indexed, DeviceN and premultiplied images come along, too.
    auto managed = through(image(gray, 8, {{255, 9}}, eECPremultipliedAlpha), convert(rgb, false));
    EXPECT_EQ(managed, (Rows{{255, 255, 255, 9}}));
    auto palette = IDOMColorSpaceIndexed::createFromTable(factory, cyanOrange(), {0, 0, 0, 255});
    auto colors = through(image(palette, 1, {{0, 1}}), convert(rgb, false))[0];
    EXPECT_EQ(Row(colors.begin(), colors.begin() + 3), (Row{255, 255, 255}));
    // Entry 1 of the palette is full orange, so red must clearly exceed green, and green exceed
    // blue. The exact numbers depend on the profiles and aren't tested.
    EXPECT_GT(colors[3], colors[4] + 50);
    EXPECT_GT(colors[4], colors[5] + 50);

    // A logo matches the plain colour around it.
    const float around[] = {49 / 255.0f, 18 / 255.0f, 29 / 255.0f};
    float inks[4];
    IColorManager::create(factory)->convertColors(1, false, rgb, cmyk, eIntentRelativeColorimetric, eBPCDefault, around,
                                                  inks);
    // An image of one pixel has to agree, within one step of 255, with what the colour manager
    // gives for the same colour as floating point numbers.
    const Row logo = through(image(rgb, 8, {{49, 18, 29}}), convert(cmyk, false))[0];
    for (int i = 0; i < 4; ++i)
        EXPECT_NEAR(float(logo[i]), inks[i] * 255, 1) << i;

    // A palette's colours become those that the same colours become in an image, whatever the depth of the indexes.
    auto greens = IDOMColorSpaceIndexed::createFromTable(factory, rgb, {0, 90, 7, 200, 201, 255});
    // Index 1 stands for 200, 201, 255 and index 0 for 0, 90, 7, so this is the image that the
    // palette image below shows, with the same alphas.
    auto direct = through(image(rgb, 8, {{200, 201, 255, 9, 0, 90, 7, 8}}, eECAlpha), convert(cmyk, false));
    EXPECT_EQ(through(image(greens, 8, {{1, 9, 0, 8}}, eECAlpha), convert(cmyk, false)), direct);
    EXPECT_EQ(through(image(greens, 1, {{1, 0}}), convert(cmyk, false)),
              through(image(rgb, 8, {{200, 201, 255, 0, 90, 7}}), convert(cmyk, false)));

    // The grays of several rows are looked up, and those of a single row converted.
    for (int bits : {1, 2, 4, 8}) {
        // The row holds each possible sample of the depth once, from 2 of them at 1 bit to 256 at
        // 8, so no gray can differ between the two ways unnoticed.
        Row grays(size_t(1) << bits);
        std::iota(grays.begin(), grays.end(), 0);
        const Row converted = through(image(gray, bits, {grays}), convert(cmyk, false))[0];
        EXPECT_EQ(through(image(gray, bits, {grays, grays}), convert(cmyk, false)), (Rows{converted, converted}));
    }
}

TEST_F(ImageFilters, spotMerger) {
    auto merge = [&](const CEDLVector<CEDLString>& keep, const CEDLVector<CEDLString>& drop) {
        return IDOMImageSpotMergerFilter::create(factory, nullptr, true, {}, keep, drop, {});
    };
    auto source = image(cyanOrange(), 8, {{255, 255, 0, 128}});
    // Both colorants go into CMYK. In the first pixel orange adds 153 magenta and 255 yellow to
    // the cyan; in the second, 128 * 0.6 = 76.8 is rounded to 77.
    EXPECT_EQ(through(source, merge({}, {})), (Rows{{255, 153, 255, 0, 0, 77, 128, 0}}));
    // Keeping orange leaves the image with its two channels as they were. Dropping it, in the next
    // check, leaves cyan alone, with nothing of the orange in other inks.
    EXPECT_EQ(through(source, merge({"Orange"}, {})), (Rows{{255, 255, 0, 128}}));
    EXPECT_EQ(through(source, merge({}, {"Orange"})), (Rows{{255, 0}}));
    EXPECT_EQ(refusal(image(rgb, 8, {{1, 2, 3}}), merge({}, {})), errImageDecode);
}

TEST_F(ImageFilters, composite) {
    auto top = image(gray, 8, {{1, 2}, {3, 4}}), bottom = image(gray, 8, {{5, 6}});
    // The same image may occur twice, and its second turn has to start at its first row again.
    EXPECT_EQ(read(IDOMCompositeImage::create(factory, {top, bottom, top})),
              (Rows{{1, 2}, {3, 4}, {5, 6}, {1, 2}, {3, 4}}));
    auto mixed = IDOMCompositeImage::create(factory, {top, image(gray, 8, {{1}})});
    // Images of different widths can be put together, but the frame can't be opened. An empty list
    // is refused sooner, when the composite is made.
    EXPECT_EQ(errorOf([&] { mixed->getImageFrame(factory); }), errImageDecode);
    EXPECT_EQ(errorOf([&] { IDOMCompositeImage::create(factory, {}); }), errBadArguments);
}

TEST_F(ImageFilters, rowsBeyondTheEndAreAGeneralError) {
    IDOMCompositeImage::Data stacked;
    stacked.images = {image(gray, 8, {{1}}), image(gray, 8, {{2}})};
    const auto both = createInstance<IDOMImage>(factory, classid::CDOMCompositeImage, &stacked);
    EXPECT_EQ(read(both), (Rows{{1}, {2}}));
    for (const auto& image :
         {both, filtered(both, IDOMImageInverterFilter::create(factory)),
          filtered(both, IDOMImageDownsamplerFilter::create(factory, 96, 0, IDOMImageDownsamplerFilter::eAverage))}) {
        EXPECT_EQ(errorOf([&] { image->getImageFrame(factory)->skipScanLines(3); }), errGeneral);
        const auto frame = image->getImageFrame(factory);
        frame->skipScanLines(2);
        // The composite reports a read past its end as a decoding error, and the filters on top
        // turn that into a general one. Skipping too far is a general error for all three.
        EXPECT_EQ(errorOf([&] { readRow(*frame); }), image == both ? errImageDecode : errGeneral);
    }
}

TEST_F(ImageFilters, recombine) {
    IDOMRecombineImage::Data data;
    data.space = rgb;
    data.planes = {image(gray, 4, {{1, 2}, {9, 9}, {1, 2}}), image(gray, 4, {{3, 4}, {9, 9}, {3, 4}}),
                   image(gray, 4, {{5, 6}, {9, 9}, {5, 6}})};
    data.alphaImage = image(gray, 4, {{7, 8}, {9, 9}, {0, 1}});
    // Pixels take one sample from each plane and then the alpha, so the first is 1, 3, 5, 7. The
    // first and last rows have the same colours but not the same alpha.
    EXPECT_EQ(read(createInstance<IDOMImage>(factory, classid::CDOMRecombineImage, &data)),
              (Rows{{1, 3, 5, 7, 2, 4, 6, 8}, Row(8, 9), {1, 3, 5, 0, 2, 4, 6, 1}}));
    data.space = cmyk;
    // Three planes don't make CMYK. createObject answers this with no object instead of an
    // exception.
    EXPECT_FALSE(factory->createObject(classid::CDOMRecombineImage, &data));

    auto palette = IDOMColorSpaceIndexed::createFromTable(factory, rgb, {1, 2, 3, 4, 5, 6});
    auto withAlpha =
        IDOMRecombineAlphaImage::create(factory, image(palette, 1, {{0, 1}}), image(gray, 1, {{1, 0}}), true);
    // The palette is resolved on the way, since indexes can't stand beside the 8-bit alpha, and
    // the mask's 1 becomes 255.
    EXPECT_EQ(read(withAlpha), (Rows{{1, 2, 3, 255, 4, 5, 6, 0}}));
    EXPECT_EQ(withAlpha->getImageFrame(factory)->getExtraChannelType(), eECMask);
}

TEST_F(ImageFilters, cachedImagesAndHashes) {
    auto source = image(rgb, 8, {{1, 2, 3}, {4, 5, 6}});
    auto cached = IDOMCachedImage::create(factory, source, true, false);
    EXPECT_EQ(read(cached), read(source));
    // The cached image shares the properties object of its source and has no copy of it.
    EXPECT_EQ(cached->getImageProperties().get(), source->getImageProperties().get());
    const auto relabelled = cached->substituteColorSpace(factory, IDOMColorSpacesRGB::create(factory));
    EXPECT_TRUE(dynamicCast<IDOMCachedImage>(relabelled));
    EXPECT_EQ(relabelled->getImageFrame(factory)->getColorSpace()->getColorSpaceType(), eColorSpacesRGB);
    EXPECT_EQ(read(relabelled), read(source));

    uint64_t plain = 0, same = 0, inverted = 0, cropped = 0;
    // The second image is built separately from equal samples, so the hash must depend on the
    // content and not on the object.
    EXPECT_TRUE(source->hash(plain) && image(rgb, 8, {{1, 2, 3}, {4, 5, 6}})->hash(same));
    EXPECT_EQ(plain, same);
    // From here on `image` hides the fixture's method of that name, so images have to be built
    // before this line.
    auto image = IDOMFilteredImage::create(factory, source, IDOMImageInverterFilter::create(factory));
    EXPECT_TRUE(image->hash(inverted));
    // The filter is added to the same object, whose hash must change with it. The crop takes the
    // second row after the inversion: 255 - 4 = 251, 250 and 249.
    image->appendFilter(IDOMImageCropperFilter::create(factory, 0, 1, 1, 1));
    EXPECT_TRUE(image->hash(cropped));
    EXPECT_NE(plain, inverted);
    EXPECT_NE(inverted, cropped);
    EXPECT_EQ(read(image), (Rows{{251, 250, 249}}));
}

TEST_F(ImageFilters, pcl) {
    // Hides the fixture's method: this one decodes a stream of 8-bit gray, three pixels wide. Rows
    // are filled up to a multiple of 2 bytes, so they take 4, and the strings expected below
    // include the filling byte.
    auto image = [&](std::string_view data, int32_t height,
                     IDOMPCLImage::eCompression compression) -> shared_ptr<IDOMImage> {
        auto stream = IInputStream::createFromMemory(factory, data.data(), int64_t(data.size()), true, false);
        return IDOMPCLImage::create(factory, stream, gray, 8, 3, height, 2, compression);
    };
    const auto row = [&](const shared_ptr<IImageFrame>& frame) {
        CEDLBuffer bytes(frame->getRowBytes());
        frame->readScanLine(bytes.data(), bytes.length());
        return CEDLString(bytes.begin(), bytes.end());
    };
    auto frame = image("abcdefgh", 2, IDOMPCLImage::eUncompressed)->getImageFrame(factory);
    frame->skipScanLines(1);
    EXPECT_EQ(row(frame), "efgh");
    EXPECT_EQ(errorOf([&] { row(frame); }), errImageDecode);

    EXPECT_EQ(errorOf([&] { image("abcd", 1, IDOMPCLImage::eCompression(2)); }), errBadArguments);

    // A run goes on in the next row.
    frame = image({"\xfb"
                   "a\x80\x01"
                   "bc",
                   6},
                  2, IDOMPCLImage::eRunLength)
                ->getImageFrame(factory);
    // 0xfb is -5 and repeats the a 6 times, 0x80 does nothing, and 1 announces two plain bytes.
    // These 8 bytes make two rows, with the run of a's split 4 and 2.
    EXPECT_EQ(row(frame), "aaaa");
    EXPECT_EQ(row(frame), "aabc");
    // 5 announces six plain bytes, but just two follow, so the row must fail instead of being
    // filled up.
    EXPECT_NE(errorOf([&] {
                  row(image("\x05"
                            "ab",
                            1, IDOMPCLImage::eRunLength)
                          ->getImageFrame(factory));
              }),
              0);

    // Changes beyond the end of the row are dropped.
    EXPECT_EQ(row(image({"\x06\0\x80"
                         "vwxyz",
                         8},
                        1, IDOMPCLImage::eDeltaRow)
                      ->getImageFrame(factory)),
              "vwxy");

    // Each row changes the one above, also across the parts of a composite image.
    const std::string_view all("\x05\0\x60"
                               "abcd",
                               7),
        second("\x02\0\x02"
               "x\0\0",
               6);
    // Each row starts with its length in two bytes, the low one first. In a command, the upper
    // three bits are the count less one and the lower five the offset: 0x60 sets 4 bytes at 0, and
    // 0x02 sets one at 2, turning abcd into abxd. A length of 0 repeats the row. The second image
    // has no abcd of its own and must get it from the first.
    auto both = IDOMCompositeImage::create(
        factory, {image(all, 1, IDOMPCLImage::eDeltaRow), image(second, 2, IDOMPCLImage::eDeltaRow)});
    frame = both->getImageFrame(factory);
    EXPECT_EQ(row(frame), "abcd");
    EXPECT_EQ(row(frame), "abxd");
    EXPECT_EQ(row(frame), "abxd");
    // 0x24 sets 2 bytes at offset 4, where a row of 4 bytes has already ended. A change that
    // starts there is an error, unlike one that starts inside and runs over. The length is given
    // because the data contain a zero byte, which would end a plain string.
    const std::string_view beyond("\x03\0\x24"
                                  "xy",
                                  5);
    EXPECT_EQ(errorOf([&] { row(image(beyond, 1, IDOMPCLImage::eDeltaRow)->getImageFrame(factory)); }), errImageDecode);
}

} // namespace
