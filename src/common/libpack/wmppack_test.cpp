// Images are written by the library's encoder, without loss, in the layouts of pixels that documents bring.
#include "common/libpack/imagecodec.h"

#include "controller/losses.h"
#include "controller/messages/abortscope.h"
#include "controller/messages/progressmonitor.h"
#include "controller/testerrors.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"
#include "dom/domtest.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

#include <JXRGlue.h>
#undef min // macros of its own
#undef max
#undef Test

using namespace DIZ;

namespace {

// Encodes tiny images with jxrlib, opens them through IDOMWMPImage and compares the rows that come
// out with bytes worked out by hand. The pixels become a file in memory, which HDPhoto::open()
// passes on by way of a temporary file; some tests damage, cut or rearrange its bytes in between.
// The sides of the images differ, so that turned ones show, and a row of 18 bits doesn't fill
// whole bytes.
constexpr uint32_t width = 18, height = 5;

// Takes the values as they lie in memory, so on a little-endian machine 0x1234 gives the bytes 34
// 12. Frames are expected to deliver 12 34, the high byte first.
template<class T> std::string bytes(std::initializer_list<T> values) {
    return {reinterpret_cast<const char*>(std::data(values)), values.size() * sizeof(T)};
}

// Rows must come without padding, since the stride is the size of all pixels divided by the
// height. The file is returned with its full 64 KB, zeros behind the image, so tests that need its
// true length look for the last byte that isn't 0.
std::string encodePixels(const PKPixelFormatGUID& format, std::string pixels, ORIENTATION orientation, bool blackIs1) {
    std::string file(1 << 16, '\0');
    PKPixelInfo info{};
    info.pGUIDPixFmt = &format;
    PixelFormatLookup(&info, LOOKUP_FORWARD);
    CWMIStrCodecParam settings{};
    // A format with subsampled colours would blend neighbouring pixels, but the tests compare
    // exact bytes.
    settings.cfColorFormat = info.cfColorFormat == Y_ONLY ? Y_ONLY : info.cfColorFormat == CMYK ? CMYK : YUV_444;
    settings.bdBitDepth = BD_LONG;
    settings.bBlackWhite = blackIs1;
    settings.bfBitstreamFormat = FREQUENCY;
    settings.uAlphaMode = info.grBit & PK_pixfmtHasAlpha ? 2 : 0;
    // At index 1 nothing is quantized away.
    settings.uiDefaultQPIndex = settings.uiDefaultQPIndexAlpha = 1;
    WMPStream* stream = nullptr;
    PKImageEncode* encoder = nullptr;
    EXPECT_EQ(CreateWS_Memory(&stream, file.data(), file.size()), 0);
    EXPECT_EQ(PKImageEncode_Create_WMP(&encoder), 0);
    EXPECT_EQ(encoder->Initialize(encoder, stream, &settings, sizeof settings), 0);
    // Alpha is coded with settings of its own. They are changed after Initialize, which fills the
    // encoder from the settings above.
    encoder->WMP.wmiSCP_Alpha.uiDefaultQPIndex = 1;
    // The orientation is stored twice, in the container's directory and in the header of the coded
    // image.
    encoder->WMP.oOrientation = orientation;
    encoder->WMP.wmiI.oOrientation = orientation;
    encoder->SetPixelFormat(encoder, format);
    encoder->SetSize(encoder, I32(width), I32(height));
    encoder->SetResolution(encoder, 200, 100);
    EXPECT_EQ(encoder->WritePixels(encoder, height, reinterpret_cast<U8*>(pixels.data()), U32(pixels.size() / height)),
              0);
    encoder->Release(&encoder); // closes the stream, too
    return file;
}

// Every pixel is the same but for the first, whose bytes are all 0.
std::string encode(const PKPixelFormatGUID& format, const std::string& pixel, ORIENTATION orientation = O_NONE,
                   bool blackIs1 = false) {
    // For black and white, a "pixel" is a byte here but a bit to the encoder: rows are 18 bytes
    // long, of which it takes the first 18 bits.
    std::string pixels(pixel.size(), '\0');
    for (uint32_t i = 1; i < width * height; ++i)
        pixels += pixel;
    return encodePixels(format, pixels, orientation, blackIs1);
}

class HDPhoto : public DOMTest {
protected:
    // Unlike streams over memory, those over files can't be opened twice.
    shared_ptr<IImageFrame> open(const std::string& file) {
        char name[] = "/tmp/vexawmpXXXXXX";
        const int handle = mkstemp(name);
        EXPECT_EQ(write(handle, file.data(), file.size()), ssize_t(file.size()));
        close(handle);
        const auto stream = IInputStream::createFromFile(factory, name);
        // The file's name goes as soon as this function ends, also by an exception. On POSIX, what
        // is open already stays readable.
        const auto remover = std::unique_ptr<char, int (*)(const char*)>(name, remove);
        return IDOMWMPImage::create(factory, stream)->getImageFrame(factory);
    }
};

TEST_F(HDPhoto, everyLayoutOfPixelsBecomesOurs) {
    const struct {
        const char* name;
        PKPixelFormatGUID format;
        // Narrow components are widened by repeating their top bits: 16 of 5 bits becomes 0x84,
        // and 820 of 10 bits becomes 820 << 6 | 820 >> 4, or 0xCD33, where rounding would give
        // 0xCD32. Strings with zeros in them need an explicit length, or they would end at the
        // first one.
        std::string pixel, expected;
        // Fixed-point numbers count in steps of 1/8192, so 4096 is 0.5. In scRGB that stays linear
        // and gives 0x7FFF, while gray goes through the curve of sRGB and gives 0xBC3F, about
        // 0.735. Values outside 0 to 1 are clamped.
        eColorSpaceType space;
        eExtraChannelType extra;
    } cases[] = {
        {"gray", GUID_PKPixelFormat8bppGray, "\x42", "\x42", eColorSpacesGray, eECNone},
        {"16-bit gray", GUID_PKPixelFormat16bppGray, bytes<uint16_t>({0x1234}), "\x12\x34", eColorSpacesGray, eECNone},
        {"RGB", GUID_PKPixelFormat24bppRGB, "\x10\x20\x30", "\x10\x20\x30", eColorSpacesRGB, eECNone},
        {"BGR", GUID_PKPixelFormat24bppBGR, "\x30\x20\x10", "\x10\x20\x30", eColorSpacesRGB, eECNone},
        {"BGRA", GUID_PKPixelFormat32bppBGRA, "\x30\x20\x10\x77", "\x10\x20\x30\x77", eColorSpacesRGB, eECAlpha},
        {"premultiplied", GUID_PKPixelFormat32bppPBGRA, "\x30\x20\x10\x77", "\x10\x20\x30\x77", eColorSpacesRGB,
         eECPremultipliedAlpha},
        {"16-bit RGB", GUID_PKPixelFormat48bppRGB, bytes<uint16_t>({0x1234, 0x5678, 0x9ABC}),
         "\x12\x34\x56\x78\x9A\xBC", eColorSpacesRGB, eECNone},
        {"CMYK", GUID_PKPixelFormat32bppCMYK, "\x10\x20\x30\x40", "\x10\x20\x30\x40", eColorSpaceDeviceCMYK, eECNone},
        {"3 channels", GUID_PKPixelFormat24bpp3Channels, "\x10\x20\x30", "\x10\x20\x30", eColorSpacesRGB, eECNone},
        {"4 channels", GUID_PKPixelFormat32bpp4Channels, "\x10\x20\x30\x40", "\x10\x20\x30\x40", eColorSpaceDeviceCMYK,
         eECNone},
        {"5 channels", GUID_PKPixelFormat40bpp5Channels, "\x10\x20\x30\x40\x50", "\x10\x20\x30\x40",
         eColorSpaceDeviceCMYK, eECNone},
        {"5 bits", GUID_PKPixelFormat16bppRGB555, bytes<uint16_t>({31 << 10 | 16 << 5 | 1}), "\xFF\x84\x08",
         eColorSpacesRGB, eECNone},
        {"10 bits", GUID_PKPixelFormat32bppRGB101010, bytes<uint32_t>({1023u << 20 | 820 << 10}),
         std::string("\xFF\xFF\xCD\x33\0\0", 6), eColorSpacesRGB, eECNone},
        {"fixed point", GUID_PKPixelFormat48bppRGBFixedPoint, bytes<int16_t>({4096, 12000, -5}),
         std::string("\x7F\xFF\xFF\xFF\0\0", 6), eColorSpacescRGB, eECNone},
        {"fixed-point gray", GUID_PKPixelFormat16bppGrayFixedPoint, bytes<int16_t>({4096}), "\xBC\x3F",
         eColorSpacesGray, eECNone},
        {"halves", GUID_PKPixelFormat48bppRGBHalf, bytes<uint16_t>({0x3800, 0x4000, 0xB800}),
         std::string("\x80\0\xFF\xFF\0\0", 6), eColorSpacescRGB, eECNone},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        auto frame = open(encode(c.format, c.pixel));
        EXPECT_EQ(frame->getWidth(), width);
        EXPECT_EQ(frame->getHeight(), height);
        EXPECT_EQ(frame->getXResolution(), 200);
        EXPECT_EQ(frame->getYResolution(), 100);
        EXPECT_EQ(frame->getColorSpace()->getColorSpaceType(), c.space);
        EXPECT_EQ(frame->getExtraChannelType(), c.extra);
        // The buffer below gets its size from this, so a mismatch ends the test.
        ASSERT_EQ(frame->getRowBytes(), width * c.expected.size());
        std::string row(frame->getRowBytes(), '\0'), expected;
        for (uint32_t x = 0; x < width; ++x)
            expected += c.expected;
        // The first row holds the pixel of zeros and would differ from the expected one.
        frame->skipScanLines(1);
        for (uint32_t y = 1; y < height; ++y) {
            frame->readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size());
            EXPECT_EQ(row, expected) << y;
        }
    }
}

TEST_F(HDPhoto, anAbortEndsTheDecodingAndSpoilsNothing) {
    struct CAborted : DrunVexa::IAbort {
        bool isAborted() override { return true; }
    };
    const auto frame = open(encode(GUID_PKPixelFormat8bppGray, "\x42"));
    std::vector<uint8_t> row(frame->getRowBytes());
    {
        // The abort holds only within these braces. Afterwards the same frame has to go on
        // decoding.
        const DrunVexa::CAbortScope scope(shared_ptr<DrunVexa::IAbort>(new CRCObjectSingle<CAborted>));
        EXPECT_EQ(errorOf([&] { frame->readScanLine(row.data(), row.size()); }), errAborted);
    }
    frame->readScanLine(row.data(), row.size());
    // The buffer began as zeros and the image's first pixel is 0, too, so only a later pixel
    // proves that data arrived.
    EXPECT_EQ(row.back(), 0x42);
}

TEST_F(HDPhoto, imagesStandUpright) {
    const struct {
        ORIENTATION orientation;
        bool turned;
        uint32_t x, y; // where the first pixel goes
    } cases[] = {
        {O_NONE, false, 0, 0},
        {O_FLIPV, false, 0, height - 1},
        {O_FLIPH, false, width - 1, 0},
        {O_RCW, true, height - 1, 0},
        {O_RCW_FLIPV, true, height - 1, width - 1},
        {O_RCW_FLIPH, true, 0, 0},
        {O_RCW_FLIPVH, true, 0, width - 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.orientation);
        auto frame = open(encode(GUID_PKPixelFormat8bppGray, "\xFF", c.orientation));
        EXPECT_EQ(frame->getWidth(), c.turned ? height : width);
        ASSERT_EQ(frame->getHeight(), c.turned ? width : height);
        for (uint32_t y = 0; y < frame->getHeight(); ++y) {
            // The longer side is enough for both shapes. A turned row fills only 5 of these bytes.
            uint8_t row[width];
            frame->readScanLine(row, sizeof row);
            for (uint32_t x = 0; x < frame->getWidth(); ++x)
                EXPECT_EQ(row[x], x == c.x && y == c.y ? 0 : 0xFF) << x << ", " << y;
        }
    }
}

// The first eight pixels are black, because they share a byte.
TEST_F(HDPhoto, bitsStandUprightToo) {
    for (const bool blackIs1 : {false, true}) {
        auto frame = open(encode(GUID_PKPixelFormatBlackWhite, "\xFF", O_RCW, blackIs1));
        EXPECT_EQ(frame->getBitsPerComponent(), 1);
        ASSERT_EQ(frame->getRowBytes(), 1u);
        for (uint32_t y = 0; y < width; ++y) {
            uint8_t row = 0;
            frame->readScanLine(&row, 1);
            // Turned clockwise, the top row becomes the right column, the fifth bit from the left.
            // Its first eight pixels are black, so that bit is 0 while y < 8. If black is 1, the
            // five pixels flip, but the three bits of padding stay 0.
            EXPECT_EQ(row, (y < 8 ? 0b11110000 : 0b11111000) ^ (blackIs1 ? 0b11111000 : 0)) << y;
        }
    }
}

// The library crashes on the first kind of damage. The second makes a file of a kilobyte claim 4 billion pixels.
TEST_F(HDPhoto, damagedDataAreErrors) {
    std::string noise;
    // Noise hardly shrinks, so the image's data stay long enough to have a byte at 170. The
    // product wraps, and its top byte is the same in each run.
    for (uint32_t i = 0; i < width * height * 3; ++i)
        noise += char(i * i * 2654435761u >> 24);
    const std::string whole = encodePixels(GUID_PKPixelFormat24bppRGB, noise, O_NONE, false);
    const struct {
        size_t at, count; // from the start of the image's data
        char value;
    } damages[] = {{170, 1, 0}, {12, 4, char(0xFF)}};
    for (const auto& damage : damages) {
        std::string file = whole.substr(0, whole.find_last_not_of('\0') + 1);
        std::fill_n(file.begin() + long(file.find("WMPHOTO") + damage.at), damage.count, damage.value);
        // Opening must still succeed. The error is due when the first row is read.
        const auto frame = open(file);
        std::vector<uint8_t> row(frame->getRowBytes());
        EXPECT_EQ(errorOf([&] { frame->readScanLine(row.data(), row.size()); }), errImageDecode) << damage.at;
    }
}

TEST_F(HDPhoto, cutFilesTellOfIt) {
    const std::string file = encode(GUID_PKPixelFormat24bppRGB, "\x10\x20\x30");
    const size_t length = file.find_last_not_of('\0') + 1;
    for (const size_t missing : {0, 30}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const auto frame = open(file.substr(0, length - missing));
        // Skipping rows is enough to bring the loss to light. A cut file throws nothing and
        // reports one loss, however many rows are missing.
        frame->skipScanLines(height);
        EXPECT_EQ(losses.describe().size(), missing ? 1u : 0u);
    }
}

// The file is read in pieces until its pixels are wanted. The library would end the process over the directory's
// unknown orientation.
TEST_F(HDPhoto, directoriesMayLieAnywhere) {
    // A directory is a count of 2 bytes, 8 entries of 12 and the 4-byte offset of the next one,
    // 102 bytes in all. The orientation is the value of the second entry, which lies 8 bytes into
    // it.
    constexpr size_t start = 32, length = 2 + 8 * 12 + 4, orientation = 2 + 12 + 8;
    const std::string file = encode(GUID_PKPixelFormat8bppGray, "\x42");
    // The directory moves from just before the 16 KB mark to just behind it, in 18 places. In
    // between, the mark cuts entries after 4 bytes, or after 10, in the middle of their value.
    for (size_t place = (1 << 14) - length; place <= 1 << 14; place += 6) {
        std::string moved = file;
        moved.replace(place, length, file, start, length);
        // Whoever still read the directory at its old place would find rubbish. All replacements
        // keep the length, so no other offset shifts.
        moved.replace(start, length, length, '\xEE');
        moved.replace(4, 4, bytes<uint32_t>({uint32_t(place)}));
        moved[place + orientation] = 99;
        const auto frame = open(moved);
        uint8_t row[width];
        frame->skipScanLines(1);
        frame->readScanLine(row, sizeof row);
        // The last of 18 pixels is there, so an unknown orientation leaves the image unturned.
        EXPECT_EQ(row[width - 1], 0x42) << place;
    }
}

TEST_F(HDPhoto, otherFilesAreRefused) {
    std::string file = encode(GUID_PKPixelFormat8bppGray, "\x42");
    file[3] = 2;
    // Unlike damaged pixels, a wrong header fails on opening already.
    EXPECT_EQ(errorOf([&] { open(file); }), errImageDecode) << "version 2";
    EXPECT_EQ(errorOf([&] { open("II"); }), errImageDecode);
}

} // namespace
