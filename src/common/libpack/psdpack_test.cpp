// Documents are written here as Photoshop lays them out; every way of packing gives the same rows.
#include "common/libpack/imagecodec.h"

#include "common/libpack/psdfile.h"
#include "controller/streams/streamclasses.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domimage.h"
#include "dom/domtest.h"

#include <bit>
#include <zlib.h>

using namespace DIZ;

namespace {

constexpr int width = 5, height = 3;

// Writes the lowest bytes of value, high byte first: number(0x1234, 2) gives 12 34. Anything above
// them is dropped, so an id of -1 comes out as FF FF.
std::string number(uint64_t value, int bytes) {
    std::string text;
    while (bytes--)
        text += char(value >> 8 * bytes);
    return text;
}

// The pixels of a row add 0, 0, 5, 5 and 10. Channels 0 to 3 fit in a byte: the largest sample is
// 180 + 40 + 10 = 230.
uint8_t sampleAt(int channel, int x, int y) { return uint8_t(channel * 60 + y * 20 + x / 2 * 5); }

// One channel's samples, packed in one of the four ways; counts gets the lengths of the rows.
std::string plane(int channel, int depth, int compression, std::string& counts) {
    std::string plain, packed;
    for (int y = 0; y < height; ++y) {
        std::string row;
        for (int x = 0; x < width; ++x) {
            const uint32_t value = sampleAt(channel, x, y);
            // Whatever the depth, the tests expect value back in 8 bits. At 16 bits the 0x77 lies
            // below the byte that counts; at 32 bits 60 is stored as 60.5 / 255, and that times
            // 255, cut to a whole number, is 60 again.
            row += depth == 8    ? number(value, 1)
                   : depth == 16 ? number(value << 8 | 0x77, 2)
                                 : number(std::bit_cast<uint32_t>((float(value) + 0.5f) / 255), 4);
        }
        const std::string before = row;
        if (compression == 3 && depth == 16) {
            // Differences are taken from before, since row already holds differences to the left
            // of i. The first sample stays whole and a negative difference wraps in 16 bits: 0077
            // 0077 0577 becomes 0077 0000 0500.
            for (size_t i = 2; i < row.size(); i += 2) {
                auto at = [&](size_t k) { return uint8_t(before[k]) << 8 | uint8_t(before[k + 1]); };
                row.replace(i, 2, number(uint64_t(at(i) - at(i - 2)), 2));
            }
        } else if (compression == 3) {
            // Floats are split so that bytes of the same weight stand together: byte 6, the third
            // of sample 1, moves to 2 * 5 + 1 = 11.
            if (depth == 32)
                for (size_t i = 0; i < row.size(); ++i)
                    row[i % 4 * width + i / 4] = before[i];
            // Goes backwards, so that row[i - 1] is still a sample byte and not yet a difference.
            for (size_t i = row.size() - 1; i > 0; --i)
                row[i] = char(row[i] - row[i - 1]);
        }
        plain += row;
        std::string runs; // a run of one byte, one of three, the rest as it is, and a byte that says nothing
        // A control byte n below 128 means that n + 1 bytes follow as they are, and 128 means
        // nothing. A row of 5 bytes becomes 00 b0 80 03 b1 b2 b3 b4, so a packed row is 3 bytes
        // longer than a plain one.
        runs += '\0';
        runs += row[0];
        runs += char(128);
        runs += char(row.size() - 2);
        runs += row.substr(1);
        packed += runs;
        // Filled for every packing and appended to what the caller has, so the caller decides
        // whether the lengths go into the file.
        counts += number(runs.size(), 2);
    }
    if (compression == 0)
        return plain;
    if (compression == 1)
        return packed;
    // Packings 2 and 3 both end here; 3 differs by the differences already in plain. compress sets
    // length to the bytes it used, and the spare room from compressBound is cut off.
    std::string zipped(compressBound(plain.size()), '\0');
    uLongf length = zipped.size();
    compress(reinterpret_cast<Bytef*>(zipped.data()), &length, reinterpret_cast<const Bytef*>(plain.data()),
             plain.size());
    return zipped.substr(0, length);
}

struct Document {
    int mode = 3, channels = 3, depth = 8, compression = 0;
    bool hasLayer = false;

    std::string layers() const {
        std::string channelTable, data;
        // The alpha channel has id -1 and comes first, with the samples of plane 0. Colours 0, 1
        // and 2 get planes 1, 2 and 3.
        for (int id = -1; id < channels; ++id) {
            std::string counts, samples = plane(id + 1, depth, compression, counts);
            if (compression == 1)
                samples = counts + samples;
            // The length in the table includes the two bytes of the packing number that precede
            // the samples.
            channelTable += number(uint64_t(id), 2) + number(samples.size() + 2, 4);
            data += number(uint64_t(compression), 2) + samples;
        }
        // The rectangle is top 1, left 2, bottom 4, right 7: moved from the corner, yet as large
        // as the picture. The 12 zero bytes stand for no mask, no blending ranges and an empty,
        // padded name.
        const std::string record = number(1, 4) + number(2, 4) + number(1 + height, 4) + number(2 + width, 4) +
                                   number(uint64_t(channels) + 1, 2) + channelTable + "8BIMnorm" +
                                   number(0xFF000000, 4) + number(12, 4) + std::string(12, '\0');
        return number(1, 2) + record + data;
    }
    std::string file() const {
        std::string text = "8BPS" + number(1, 2) + number(0, 6) + number(uint64_t(channels), 2) + number(height, 4) +
                           number(width, 4) + number(uint64_t(depth), 2) + number(uint64_t(mode), 2);
        std::string palette;
        // All reds, then all greens, then all blues: entry 7 is 7, 57, 107. In other modes the
        // loop doesn't run and the length written is 0.
        for (int i = 0; mode == 2 && i < 768; ++i)
            palette += char(i / 256 * 50 + i % 256);
        text += number(palette.size(), 4) + palette + number(0, 4);
        std::string section;
        if (hasLayer && depth == 8)
            section = number(layers().size(), 4) + layers() + number(0, 4);
        else if (hasLayer) // these depths keep them in a block of their own
            section = number(0, 8) + "8BIM" + (depth == 16 ? "Lr16" : "Lr32") + number(layers().size(), 4) + layers();
        text += number(section.size(), 4) + section;
        std::string counts, data;
        // The merged picture is either packed in runs or plain, so packings 2 and 3 reach only the
        // layer.
        const int packing = compression == 1;
        // counts collects the row lengths of all channels, because they stand together before the
        // first row.
        for (int channel = 0; channel < channels; ++channel)
            data += plane(channel, depth, packing, counts);
        return text + number(uint64_t(packing), 2) + (packing ? counts : "") + data;
    }
};

class PSDImages : public DOMTest {
protected:
    // Layer 0 is the merged picture; real layers count from 1.
    shared_ptr<IImageFrame> open(const std::string& file, uint16_t layer) {
        auto stream = IInputStream::createFromMemory(factory, file.data(), int64_t(file.size()), true, false);
        return IDOMPSDImage::create(factory, stream, layer)->getImageFrame(factory);
    }
};

TEST_F(PSDImages, resourcesNamesAndMasksAreRead) {
    const auto sized = [](const std::string& bytes) { return number(bytes.size(), 4) + bytes; };
    const auto resource = [&](int id, const std::string& bytes) {
        // The two zero bytes are an empty name. Odd data gets a byte of padding that its length
        // doesn't count.
        return "8BIM" + number(uint64_t(id), 2) + number(0, 2) + sized(bytes) + std::string(bytes.size() % 2, '\0');
    };
    const std::string resources =
        resource(1006, "\4Mask") + resource(1077, number(1, 4) + std::string(10, '\0') + number(70, 2) + "\1") +
        resource(1060, "<x/>") + resource(1058, "MM") +
        resource(1036,
                 number(1, 4) + number(7, 4) + number(9, 4) + number(0, 8) + number(4, 4) + number(0, 4) + "JFIF");
    // A rectangle one row high and two pixels wide, then a flag 0x10 that announces parameters,
    // and a parameter flag 1 that says a density, 0x80, follows.
    const std::string mask = number(0, 8) + number(1, 4) + number(2, 4) + number(0xff10, 2) + number(0x0180, 2);
    const std::string extra =
        sized(mask) + sized("") + "\3Sky" + "8BIMluni" + sized(number(1, 4) + number(0xe9, 2) + number(0, 2));
    // The layer's own rectangle is empty and its one channel, 0xfffe or -2, is the mask. The two
    // bytes "ab" can be found only if the size is taken from the mask's rectangle. In 0x80000200
    // the 2 hides the layer.
    const std::string layers = number(1, 2) + std::string(16, '\0') + number(1, 2) + number(0xfffe, 2) + number(4, 4) +
                               "8BIMmul " + number(0x80000200, 4) + sized(extra) + number(0, 2) + "ab";
    const std::string bytes = "8BPS" + number(1, 2) + number(0, 6) + number(4, 2) + number(1, 4) + number(1, 4) +
                              number(8, 2) + number(3, 2) + sized("") + sized(resources) + sized(sized(layers));
    const shared_ptr<IRAInputStream> file =
        IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.size()), true, false);
    file->open();
    const psd::DocumentInfo document = *psd::parseDocumentInfo(*file);

    const psd::ResourceBlockSet blocks = psd::parseResourceBlocks(*file, document);
    EXPECT_EQ(blocks.alphaChannels.at(0).name + blocks.xmp + blocks.exif + blocks.thumbnail.jpeg, "Mask<x/>MMJFIF");
    EXPECT_EQ(blocks.alphaChannels.at(0).opacity, 70);
    const psd::LayerRecord layer = psd::parseLayerInfo(*file, document).at(0);
    EXPECT_EQ(layer.name + layer.blendMode, "Skymul ");
    EXPECT_EQ(layer.unicodeName, u"\u00e9");
    EXPECT_FALSE(layer.visible);
    EXPECT_EQ(layer.layerMask.value().density, 0x80);
    EXPECT_EQ(psd::loadLayerChannel(*file, document, layer, layer.channels[0]), (psd::Plane{'a', 'b'}));
}

// Runs 3 depths, 4 packings and 2 layers, 24 cases, against the same sampleAt values. The result
// has 8 bits per sample whatever the file's depth.
TEST_F(PSDImages, everyDepthAndPackingGivesTheSameRows) {
    for (int depth : {8, 16, 32}) {
        for (int compression = 0; compression < 4; ++compression) {
            for (uint16_t layer : {0, 1}) {
                SCOPED_TRACE(testing::Message() << depth << " bits, packing " << compression << ", layer " << layer);
                Document document;
                document.depth = depth;
                document.compression = compression;
                document.hasLayer = true;
                auto frame = open(document.file(), layer);
                ASSERT_EQ(frame->getWidth(), uint32_t(width));
                ASSERT_EQ(frame->getHeight(), uint32_t(height));
                EXPECT_EQ(frame->getBitsPerComponent(), 8);
                EXPECT_EQ(frame->getExtraChannelType(), layer ? eECAlpha : eECNone);
                const int channels = layer ? 4 : 3;
                uint8_t row[width * 4];
                for (int y = 0; y < height; ++y) {
                    frame->readScanLine(row, sizeof row);
                    for (int i = 0; i < width * channels; ++i) {
                        const int stored = layer ? (i % channels + 1) % 4 : i % channels; // alpha comes first in files
                        ASSERT_EQ(row[i], sampleAt(stored, i / channels, y)) << i << ", " << y;
                    }
                }
                // One read after the last row has to fail rather than return old or zero samples.
                EXPECT_EQ(errorOf([&] { frame->readScanLine(row, sizeof row); }), errImageDecode);
            }
        }
    }
}

TEST_F(PSDImages, coloursFollowTheMode) {
    uint8_t row[width * 4];
    auto cmyk = open(Document{.mode = 4, .channels = 4}.file(), 0);
    EXPECT_EQ(cmyk->getColorSpace()->getColorSpaceType(), eColorSpaceDeviceCMYK);
    cmyk->readScanLine(row, sizeof row);
    EXPECT_EQ(row[1], 255 - sampleAt(1, 0, 0)); // files store the paper

    auto indexed =
        dynamicCast<IDOMColorSpaceIndexed>(open(Document{.mode = 2, .channels = 1}.file(), 0)->getColorSpace());
    ASSERT_TRUE(indexed);
    // Entry 7 has the blue value 2 * 50 + 7 = 107, which shows that the palette is read plane by
    // plane.
    float index = 7, color[3];
    indexed->getMappingFunction()->evaluate(&index, color);
    EXPECT_NEAR(color[2] * 255, 107, 0.01);

    // Byte 128 must mean exactly 0. A range from -128 to 127 gives that, while -100 to 100 would
    // give about 0.39.
    float least, most;
    ASSERT_TRUE(open(Document{.mode = 9}.file(), 0)->getColorSpace()->getComponentRange(1, least, most));
    EXPECT_EQ(least + 128 * (most - least) / 255, 0) << "grays of Lab pictures have a tint";

    EXPECT_EQ(errorOf([&] { open(Document{.mode = 0, .channels = 1}.file(), 0); }), errImageDecode) << "bitmap";
}

TEST_F(PSDImages, damagedFilesAreRefusedOrPadded) {
    Document document;
    document.hasLayer = true;
    const std::string whole = document.file();
    EXPECT_EQ(errorOf([&] { open(whole, 2); }), errImageDecode) << "there is one layer";
    std::string large = whole;
    large[5] = 2;
    EXPECT_EQ(errorOf([&] { open(large, 0); }), errImageDecode) << "version 2";
    std::string bomb = whole;
    // Bytes 14 to 21 hold height and width, and both become 32767.
    bomb.replace(14, 8, number(0x7FFF00007FFF, 8));
    EXPECT_EQ(errorOf([&] { open(bomb, 0); }), errImageDecode) << "more pixels than the file can hold";

    bomb = Document{.compression = 1}.file() + std::string(100'000, '\0');
    // Channels, height and width are replaced together. 65535 channels of 100'000'000 rows need
    // far more lengths than the added 100'000 bytes hold, and their product doesn't fit in 32
    // bits.
    bomb.replace(12, 10, number(0xFFFF, 2) + number(100'000'000, 4) + number(1, 4));
    EXPECT_EQ(errorOf([&] { open(bomb, 0); }), errImageDecode) << "more rows than the file has lengths for";

    uint8_t row[width * 3];
    // The missing byte is the last blue sample. The last row is still delivered, with green 60 +
    // 40 + 10 = 110 intact and 0 for the blue.
    auto cut = open(whole.substr(0, whole.size() - 1), 0);
    cut->skipScanLines(height - 1);
    cut->readScanLine(row, sizeof row);
    EXPECT_EQ(row[width * 3 - 2], sampleAt(1, width - 1, height - 1));
    EXPECT_EQ(row[width * 3 - 1], 0);
    // Three rows are used up by now, and 3 + (2^32 - 3) is 0 in 32 bits. The skip itself may pass,
    // but the next read must not start at row 0 again.
    cut->skipScanLines(UINT32_MAX - height + 1); // so many rows that a counter of 32 bits would start again
    EXPECT_EQ(errorOf([&] { cut->readScanLine(row, sizeof row); }), errImageDecode);
}

} // namespace
