// What is written comes back: pixels, resolution, alpha and profile, for every format.
#include "common/libpack/imagecodec.h"
#include "common/libpack/interlacedpng.h"
#include "common/libpack/jpegmarkers.h"
#include "common/libpack/jpegstreams.h"
#include "common/libpack/packedrows.h"
#include "common/libpack/sequentialjpeg.h"

#include "common/libcmm/builtinprofiles.h"
#include "common/libcmm/testprofiles.h"
#include "controller/values/edlbuffer.h"
#include "controller/isession.h"
#include "controller/losses.h"
#include "controller/streams/streamclasses.h"
#include "controller/text/textencoding.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagewriter.h"
#include "dom/domclone.h"
#include "dom/domtest.h"
#include "platform/paths.h"
#include "platform/testhost.h"

#include <cstdio>
#include <cstdlib>
#include <jpeglib.h>
#include <png.h>
#include <random>
#include <thread>
#include <tiffio.h>

using namespace DIZ;

namespace {

// Holds a whole image in memory, both as the original and as what came back. Samples are
// interleaved and packed without gaps, the extra channel behind the colours of its pixel. Rows are
// compared byte by byte, which works because addRow clears the bits that belong to no pixel.
struct Picture {
    shared_ptr<IDOMColorSpace> space;
    uint32_t width = 0, height = 0;
    uint8_t bits = 0;
    eExtraChannelType extra = eECNone;
    double xResolution = 96, yResolution = 96;
    std::vector<CEDLString> rows; // without what lies behind the last pixel

    // The extra channel counts as one more sample of the same depth. 37 gray pixels of 1 bit take
    // 37 bits and so 5 bytes; with alpha they take 74 bits and 10 bytes.
    size_t rowBits() const { return size_t(space->getNumComponents() + (extra != eECNone)) * bits * width; }
    size_t rowSize() const { return (rowBits() + 7) / 8; }
    // What lies behind the last pixel is nobody's business.
    void addRow(const void* bytes) {
        rows.emplace_back(static_cast<const char*>(bytes), rowSize());
        // The shift is the number of unused bits, from 0 to 7. With 37 bits in 5 bytes it is 3,
        // and the mask keeps the upper five bits of the last byte. The row must have at least one
        // byte, since back() needs one.
        rows.back().back() = char(rows.back().back() & 0xFF << (rowSize() * 8 - rowBits()));
    }
};

// A PNG file of a gray or RGB picture with 8 bits, made without our encoder.
std::string packedByLibpng(const Picture& picture, int interlacing) {
    std::string bytes;
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
    png_infop info = png_create_info_struct(png);
    // The string is the write target: libpng hands its address back through png_get_io_ptr, and
    // each piece of output is appended. The string must therefore stay where it is until the file
    // is finished.
    png_set_write_fn(
        png, &bytes,
        [](png_structp to, png_bytep data, size_t size) {
            static_cast<std::string*>(png_get_io_ptr(to))->append(reinterpret_cast<const char*>(data), size);
        },
        nullptr);
    // The level matters to pngFiltersAreThoseOfLibpng, which compares the compressed bytes
    // themselves. With another level the same pixels would give other data.
    png_set_compression_level(png, 6);
    png_set_IHDR(png, info, picture.width, picture.height, 8,
                 picture.space->getNumComponents() == 1 ? PNG_COLOR_TYPE_GRAY : PNG_COLOR_TYPE_RGB, interlacing,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_write_info(png, info);
    std::vector<png_bytep> rows;
    // libpng takes pointers to rows that aren't const, though it only reads them here. The
    // pointers go into the picture's own strings, so nothing is copied.
    for (const CEDLString& row : picture.rows)
        rows.push_back(reinterpret_cast<png_bytep>(const_cast<char*>(row.data())));
    // png_write_image gets all rows at once and goes over them as often as the interlacing needs,
    // so the same call serves plain and Adam7 files.
    png_write_image(png, rows.data());
    png_write_end(png, info);
    png_destroy_write_struct(&png, &info);
    return bytes;
}

// The fixture for the round trips. A test makes a Picture, write sends it through an encoder into
// a memory stream, read takes it out of a decoder's frame, and expectSame compares the two. Files
// made by libpng, libjpeg or libtiff enter through memory(bytes) or a temporary file, so that the
// decoders are also tried without our encoders.
class ImagePacks : public DOMTest {
protected:
    shared_ptr<IRAInputOutputStream> memory() {
        CIORAMemoryStreamClassParams params;
        auto stream = makeStream<IRAInputOutputStream>(factory, params);
        stream->open();
        return stream;
    }
    shared_ptr<IRAInputOutputStream> memory(std::string_view bytes) {
        auto stream = memory();
        stream->completeWriteString(bytes);
        return stream;
    }
    static CEDLString bytesOf(const shared_ptr<IInputStream>& stream) {
        CEDLString bytes;
        IInputStream::readAllToString(stream, bytes);
        return bytes;
    }

    Picture randomPicture(const shared_ptr<IDOMColorSpace>& space, uint8_t bits, eExtraChannelType extra,
                          uint32_t width = 37, uint32_t height = 23) {
        // The resolutions differ, 300 across and 150 down, so a codec that exchanges them is
        // noticed. The usual width of 37 leaves a part of a byte at the end of rows with few bits.
        Picture picture{space, width, height, bits, extra, 300, 150, {}};
        // The seed is the depth, so equal arguments give the same picture in each run, and a
        // failure can be repeated.
        std::mt19937 random(bits);
        for (uint32_t y = 0; y < height; ++y) {
            CEDLString row(picture.rowSize(), '\0');
            for (char& byte : row)
                byte = char(random());
            picture.addRow(row.data());
        }
        return picture;
    }

    // Makes all the settings before begin, because checkBegin of CImageFrameWriter refuses to
    // start without width, height, depth and space. The call of flush belongs to the round trip:
    // it is where missing rows and late failures of the output are reported.
    static void write(const Picture& picture, IImageFrameWriter& writer) {
        writer.setWidth(picture.width);
        writer.setHeight(picture.height);
        writer.setBitsPerComponent(picture.bits);
        writer.setExtraChannelType(picture.extra);
        writer.setXResolution(picture.xResolution);
        writer.setYResolution(picture.yResolution);
        writer.setColorSpace(picture.space);
        writer.begin();
        for (const CEDLString& row : picture.rows)
            writer.writeScanLine(reinterpret_cast<const uint8_t*>(row.data()), row.size());
        writer.flush();
    }
    // Takes the frame from its first row to its last through one buffer, from which addRow copies.
    // The frame must be new, since rows that were read or skipped before would be missing at the
    // end.
    static Picture read(IImageFrame& frame) {
        Picture picture{
            frame.getColorSpace(),       frame.getWidth(),       frame.getHeight(),      frame.getBitsPerComponent(),
            frame.getExtraChannelType(), frame.getXResolution(), frame.getYResolution(), {}};
        CEDLBuffer row(frame.getRowBytes());
        for (uint32_t y = 0; y < picture.height; ++y) {
            frame.readScanLine(row.data(), row.length());
            picture.addRow(row.data());
        }
        // One row more than the height has to fail. As this stands in read, the end of the image
        // is checked for nearly every file that the tests decode.
        EXPECT_EQ(errorOf([&] { frame.readScanLine(row.data(), row.length()); }), errImageDecode) << "past the end";
        return picture;
    }
    // Compares the kind of colour space, not its profile, which has tests of its own. Resolutions
    // may differ by 0.001, because a file needn't store them as floating-point numbers. The rows
    // are compared in one expression, so a failure doesn't print the whole binary contents.
    static void expectSame(const Picture& a, const Picture& b) {
        EXPECT_EQ(a.space->getColorSpaceType(), b.space->getColorSpaceType());
        EXPECT_EQ(a.width, b.width);
        EXPECT_EQ(a.height, b.height);
        EXPECT_EQ(a.bits, b.bits);
        EXPECT_EQ(a.extra, b.extra);
        EXPECT_NEAR(a.xResolution, b.xResolution, 0.001);
        EXPECT_NEAR(a.yResolution, b.yResolution, 0.001);
        EXPECT_TRUE(a.rows == b.rows);
    }

    shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(factory);
    shared_ptr<IDOMColorSpace> rgb = IDOMColorSpaceDeviceRGB::create(factory);
    shared_ptr<IDOMColorSpace> cmyk = IDOMColorSpaceDeviceCMYK::create(factory);
};

// Tries 3 spaces, 6 depths and 3 kinds of extra channel, 54 files in all. The space is handed to
// the decoder together with the file.
TEST_F(ImagePacks, rawImagesComeBack) {
    for (const auto& space : {gray, rgb, cmyk}) {
        for (int bits : {1, 2, 4, 8, 12, 16}) {
            for (auto extra : {eECNone, eECAlpha, eECMask}) {
                auto picture = randomPicture(space, uint8_t(bits), extra);
                auto file = memory();
                write(picture, *createRAWImageEncoder(file)->createFrameWriter());
                auto decoder = createRAWImageDecoder(factory, file, space);
                expectSame(picture, read(*decoder->openFrame(0)));
                // The decoder has already given out a frame that was read to its end. A second one
                // has to begin at the first row again, or the skipping below would land elsewhere.
                auto frame = decoder->openFrame(0);
                frame->skipScanLines(20);
                CEDLString row(frame->getRowBytes(), '\0');
                frame->readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size());
                // The row is compared without passing through addRow. The unused bits were cleared
                // before writing, so they have to come back as zeros too.
                EXPECT_EQ(row, picture.rows[20]);
                // Of 23 rows, 20 were skipped and one was read. Two are left, so skipping 3 goes
                // past the end and has to fail like reading does.
                EXPECT_EQ(errorOf([&] { frame->skipScanLines(3); }), errImageDecode);
            }
        }
    }
}

TEST_F(ImagePacks, pngImagesComeBack) {
    const struct {
        shared_ptr<IDOMColorSpace> space;
        uint8_t bits;
        eExtraChannelType extra;
    } cases[] = {{gray, 1, eECNone}, {gray, 8, eECNone}, {gray, 8, eECAlpha}, {rgb, 8, eECNone}, {rgb, 8, eECAlpha}};
    for (const auto& c : cases) {
        auto picture = randomPicture(c.space, c.bits, c.extra);
        auto file = memory();
        write(picture, *createPNGImageEncoder(file)->createFrameWriter());
        // The decoder also gets properties, as an image of a document would pass them. The loop
        // below opens two frames from one decoder, and both have to deliver everything.
        auto decoder = createPNGImageDecoder(factory, file, IDOMImageProperties::create());
        for (int i = 0; i < 2; ++i)
            expectSame(picture, read(*decoder->openFrame(0)));
    }
    // Deeper samples are cut to 8 bits.
    auto deep = randomPicture(rgb, 16, eECNone);
    auto file = memory();
    write(deep, *createPNGImageEncoder(file)->createFrameWriter());
    auto back = read(*createPNGImageDecoder(factory, file, nullptr)->openFrame(0));
    // Each sample of 16 bits has its high byte first, so sample i of the result is byte 2 * i of
    // the source. The low byte is dropped without rounding: 0x12FF becomes 0x12.
    for (uint32_t y = 0; y < deep.height; ++y)
        for (uint32_t i = 0; i < deep.width * 3; ++i)
            ASSERT_EQ(back.rows[y][i], deep.rows[y][2 * i]);
}

// Rows for each of the filters: the file's pixels are packed as libpng packs them by itself.
TEST_F(ImagePacks, pngFiltersAreThoseOfLibpng) {
    for (const int components : {1, 3}) {
        // Only 8 bits are tried, because packedByLibpng writes that depth.
        Picture picture{components == 1 ? gray : rgb, 301, 120, 8, eECNone, 96, 96, {}};
        std::mt19937 random(7);
        for (uint32_t y = 0; y < picture.height; ++y) {
            CEDLString row(picture.rowSize(), '\0');
            for (size_t x = 0; x < row.size(); ++x) {
                // The generator is called for each sample, also where the noise isn't used. The
                // contents therefore depend on the order of the loops, but not on which kind a row
                // has.
                const size_t waves = x * x / 97 + y * y / 11, slope = x + 2 * y, noise = random();
                const size_t kinds[] = {255, 0, waves, slope, noise, slope + noise % 5, waves * (y % 3), x / 9 * 31};
                // A kind lasts for two rows, so a row is filtered once against a row of another
                // kind and once against its own. For x = 20 and y = 6 the index is 3, the slope,
                // and the sample is 20 + 12 = 32. The 120 rows go through the eight kinds more
                // than seven times.
                row[x] = char(kinds[y / 2 % 8]);
            }
            picture.addRow(row.data());
        }
        auto file = memory();
        write(picture, *createPNGImageEncoder(file)->createFrameWriter());
        const CEDLString ours = bytesOf(file);
        const std::string plain = packedByLibpng(picture, PNG_INTERLACE_NONE);
        // The comparison starts at the name of the first data chunk, so what precedes it, such as
        // a resolution, may differ. From there on everything has to agree: the filters, the
        // matches of the deflater, the division into chunks and the checksums.
        EXPECT_TRUE(ours.substr(ours.find("IDAT")) == plain.substr(plain.find("IDAT"))) << components;
    }
}

// The decoder looks at the alpha samples and tells the simplest channel type that describes them.
// The four cases are full opacity, a plain mask of 0 and 255, a chequerboard of these values, and
// a single pixel of 128, which alone turns the channel into a real alpha.
TEST_F(ImagePacks, pngAlphaIsExaminedOnce) {
    const struct {
        std::function<int(uint32_t x, uint32_t y)> alpha;
        eExtraChannelType type;
    } cases[] = {
        {[](uint32_t, uint32_t) { return 255; }, eECNone},
        {[](uint32_t x, uint32_t) { return x < 20 ? 255 : 0; }, eECMask},
        {[](uint32_t x, uint32_t y) { return (x + y) % 2 ? 255 : 0; }, eECFragmentedMask},
        {[](uint32_t x, uint32_t y) { return x == 5 && y == 5 ? 128 : 255; }, eECAlpha},
    };
    for (const auto& c : cases) {
        auto picture = randomPicture(rgb, 8, eECAlpha, 40, 30);
        // The random alpha is replaced by that of the case. A pixel has four bytes, so the alpha
        // of pixel 5 is byte 23.
        for (uint32_t y = 0; y < picture.height; ++y)
            for (uint32_t x = 0; x < picture.width; ++x)
                picture.rows[y][x * 4 + 3] = char(c.alpha(x, y));
        auto file = memory();
        write(picture, *createPNGImageEncoder(file)->createFrameWriter());
        if (c.type == eECNone) // the alpha isn't delivered
            for (auto& row : picture.rows)
                for (uint32_t x = picture.width; x-- > 0;)
                    row.erase(x * 4 + 3, 1);
        // This has to come after writing, since the file is written with plain alpha and the
        // simpler type is what the decoder finds out.
        picture.extra = c.type;
        auto properties = IDOMImageProperties::create();
        for (int i = 0; i < 2; ++i) // the second time from the properties
            expectSame(picture, read(*createPNGImageDecoder(factory, file, properties)->openFrame(0)));
        int32_t type = -1;
        // The result is kept with the image, under a name that other code may look up. It has to
        // be there for opaque images as well, or they would be examined again.
        EXPECT_TRUE(properties->getInt(u"image.m_extraChannelType", type));
        EXPECT_EQ(type, c.type);
    }
}

// Looking at the alpha takes the whole image, but must not lose the rows before a damage.
TEST_F(ImagePacks, cutPNGsWithAlphaShowWhatTheyHave) {
    const Picture picture = randomPicture(rgb, 8, eECAlpha, 200, 100); // 80,000 random bytes
    auto file = memory();
    write(picture, *createPNGImageEncoder(file)->createFrameWriter());
    const CEDLString whole = bytesOf(file);
    // The decoder is a temporary and is gone when this returns. The frame has to hold what it
    // needs of the stream by itself.
    const auto openStart = [&](size_t length) {
        return createPNGImageDecoder(factory, memory(std::string_view(whole).substr(0, length)), nullptr)->openFrame(0);
    };
    shared_ptr<IImageFrame> frame = openStart(whole.size() / 2);
    EXPECT_EQ(frame->getExtraChannelType(), eECAlpha);
    CEDLString row(frame->getRowBytes(), '\0');
    uint32_t read = 0;
    const auto readNext = [&] { frame->readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size()); };
    // The height is checked first, so no row past the end is asked for. The row number advances
    // only after a successful read, so afterwards it is the count of rows that came back.
    while (read < picture.height && errorOf(readNext) == 0)
        EXPECT_EQ(row, picture.rows[read++]);
    // With its filter byte a row takes 801 bytes, and random bytes don't shrink. Half of the file
    // is a little more than 40,050 bytes, which hold 50 rows, or 49 whole ones after the headers
    // and the overhead are taken off.
    EXPECT_GE(read, 49u);
    EXPECT_LE(read, 50u);
    // The loop has met the error already. Asking again has to give the same error instead of old
    // or empty pixels.
    EXPECT_EQ(errorOf(readNext), errCorruptPNG);

    frame = openStart(100); // not even one row
    EXPECT_EQ(frame->getExtraChannelType(), eECAlpha);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(errorOf(readNext), errCorruptPNG);
}

// Every pass of an interlaced file has something of all rows.
TEST_F(ImagePacks, cutInterlacedPNGsAreCoarser) {
    constexpr uint32_t side = 400;
    Picture picture{gray, side, side, 8, eECNone, 96, 96, {}};
    for (uint32_t y = 0; y < side; ++y) {
        CEDLString row(side, '\0');
        for (uint32_t x = 0; x < side; ++x) {
            const uint32_t i = y * side + x;
            // The slope reaches 798 / 4 = 199, and the upper four bits of the product add a noise
            // from 0 to 15, so no sample exceeds 214. The product may wrap, which is defined for
            // unsigned numbers. The noise keeps the file from shrinking to almost nothing.
            row[x] = char((x + y) / 4 + (i * i * 2654435761u >> 28));
        }
        picture.addRow(row.data());
    }
    const std::string whole = packedByLibpng(picture, PNG_INTERLACE_ADAM7);

    CLossReport losses;
    {
        const CLossScope scope(&losses);
        // In Adam7 the last pass holds the odd rows, half of all pixels. Cutting the file in the
        // middle thus loses mostly that pass, and the rows concerned have to be filled from those
        // of the earlier passes.
        const auto stream = memory(whole.substr(0, whole.size() / 2));
        const Picture half = read(*createPNGImageDecoder(factory, stream, nullptr)->openFrame(0));
        for (uint32_t y = 0; y < side; y += 37)
            for (uint32_t x = 0; x < side; x += 41)
                ASSERT_NEAR(uint8_t(half.rows[y][x]), uint8_t(picture.rows[y][x]), 16) << x << " " << y;
    }
    // However many rows are affected, the report gets one line for the file.
    EXPECT_EQ(losses.describe().size(), 1u);
}

// Damaged data often inflate to other pixels without an error, and only the checksum tells. It may also be a writer's
// own fault, so the rows are all delivered.
TEST_F(ImagePacks, wrongChecksumsOfPNGsAreTold) {
    const Picture picture = randomPicture(rgb, 8, eECNone, 20, 16);
    constexpr size_t behindChecksum = 12; // the last chunk
    for (const int interlacing : {PNG_INTERLACE_NONE, PNG_INTERLACE_ADAM7}) {
        std::string file = packedByLibpng(picture, interlacing);
        // The number is both the round and the expected count of losses. The first round reads the
        // intact file, and the end of the loop damages it for the second.
        for (const size_t lines : {0, 1}) {
            CLossReport losses, lossesByRow;
            {
                const CLossScope scope(&losses);
                EXPECT_EQ(read(*createPNGImageDecoder(factory, memory(file), nullptr)->openFrame(0)).rows,
                          picture.rows);
            }
            EXPECT_EQ(losses.describe().size(), lines) << interlacing;
            if (interlacing == PNG_INTERLACE_ADAM7) {
                const CLossScope scope(&lossesByRow);
                // Interlaced files have a second way of being read, row by row. It has to tell the
                // wrong checksum just like the usual decoder, so its losses are counted in a
                // report of their own.
                const auto rows = CInterlacedPNG::open(factory, memory(file));
                std::vector<uint8_t> row(picture.rowSize());
                for (uint32_t y = 0; y < picture.height; ++y)
                    rows->readRow(row.data());
                EXPECT_EQ(lossesByRow.describe().size(), lines);
            }
            // The end chunk consists of a length, a name and a checksum of four bytes each, 12
            // together. The byte before them is the last one of the data chunk's checksum, so a
            // flipped bit there leaves the compressed pixels as they were.
            file[file.size() - behindChecksum - 1] ^= 1;
        }
    }
}

// Small images are put together in memory by libpng, and large ones by our own reader, which has to agree with it.
TEST_F(ImagePacks, largeInterlacedPNGsAreReadRowByRow) {
    // Tiny pictures leave some of the seven passes empty. With 1 by 1 only the first has a pixel,
    // and with 3 by 2 the second is empty because it begins at column 4. The last size is large
    // enough for all passes to have several rows.
    constexpr struct { uint32_t width, height; } sizes[] = {{1, 1}, {3, 2}, {4, 9}, {5, 1}, {61, 43}};
    for (const auto& space : {gray, rgb}) {
        for (const auto& size : sizes) {
            const Picture picture = randomPicture(space, 8, eECNone, size.width, size.height);
            const size_t rowBytes = picture.rowSize();
            const std::string whole = packedByLibpng(picture, PNG_INTERLACE_ADAM7);
            // Opens the same bytes both ways and compares row after row, the error codes as well
            // as the pixels. It stops at the first error that both agree on, because the contents
            // of the buffers mean nothing after that. A failed ASSERT leaves just this lambda.
            const auto expectRows = [&](size_t length) {
                const auto stream = memory(whole.substr(0, length));
                const auto frame = createPNGImageDecoder(factory, stream, nullptr)->openFrame(0);
                const auto rows = CInterlacedPNG::open(factory, stream);
                std::vector<uint8_t> expected(rowBytes), row(rowBytes);
                for (uint32_t y = 0; y < size.height; ++y) {
                    const int error = errorOf([&] { frame->readScanLine(expected.data(), rowBytes); });
                    ASSERT_EQ(errorOf([&] { rows->readRow(row.data()); }), error) << length << " bytes, row " << y;
                    if (error)
                        break;
                    ASSERT_EQ(row, expected) << length << " bytes, row " << y;
                }
            };
            expectRows(whole.size());
            for (const size_t part : {2, 5, 10, 40, 90}) // percent: the damage lies in another pass each time
                if (size.height > 9)
                    expectRows(whole.size() * part / 100);
        }
    }
}

// The data have 10 of 10,000 million pixels.
TEST_F(ImagePacks, smallFilesThatClaimHugeInterlacedPicturesAreRefused) {
    Picture picture{gray, 3200, 3200, 8, eECNone, 96, 96, std::vector<CEDLString>(3200, CEDLString(3200, '\0'))};
    std::string file = packedByLibpng(picture, PNG_INTERLACE_ADAM7);
    // Behind the signature of 8 bytes stand the length and the name of the first chunk, 4 bytes
    // each, so the width is at 16 and the height at 20. The chunk's checksum isn't renewed, and
    // opening has to succeed nevertheless.
    for (const size_t offset : {16, 20}) // of the width and the height
        png_save_uint_32(reinterpret_cast<png_bytep>(&file[offset]), 100'000);
    const auto frame = createPNGImageDecoder(factory, memory(file), nullptr)->openFrame(0);
    std::vector<uint8_t> row(frame->getRowBytes());
    // The refusal is expected from the first row, not from openFrame: the header alone is still a
    // possible picture. Its size can be asked for, and a buffer for one row takes 100,000 bytes.
    EXPECT_EQ(errorOf([&] { frame->readScanLine(row.data(), row.size()); }), errImageDecode);
}

TEST_F(ImagePacks, palettesBecomePNGPalettes) {
    CEDLVector<uint8_t> table{10, 20, 30, 40, 50, 60, 70, 80, 90};
    auto indexed = IDOMColorSpaceIndexed::createFromTable(factory, rgb, table);
    auto picture = randomPicture(indexed, 2, eECNone, 4, 1);
    picture.rows[0] = "\x1B"; // 0 1 2 3, which is past the table and has its last colour
    auto file = memory();
    write(picture, *createPNGImageEncoder(file)->createFrameWriter());
    auto back = read(*createPNGImageDecoder(factory, file, nullptr)->openFrame(0));
    // The palette is resolved into RGB with 8 bits, so four indexes become twelve bytes. The last
    // three, 70, 80 and 90, come twice: for index 2 and for index 3.
    EXPECT_EQ(back.rows[0], "\x0A\x14\x1E\x28\x32\x3C\x46\x50\x5A\x46\x50\x5A");

    // Black and white stay single bits, but only in this order.
    for (const uint8_t first : {0, 255}) {
        // With 0 the table is black and then white, with 255 it is white and then black. The cast
        // is needed because ~ works on int, and its result doesn't fit a byte.
        table = {first, first, first, uint8_t(~first), uint8_t(~first), uint8_t(~first)};
        picture = randomPicture(IDOMColorSpaceIndexed::createFromTable(factory, rgb, table), 1, eECNone, 4, 1);
        picture.rows[0] = "\x50"; // 0 1 0 1
        const auto twoColours = memory();
        write(picture, *createPNGImageEncoder(twoColours)->createFrameWriter());
        back = read(*createPNGImageDecoder(factory, twoColours, nullptr)->openFrame(0));
        // For black before white, the index is already the gray value, and the bits 0101 come back
        // as they are. For the opposite order they would show a negative, so the decoder has to
        // deliver colours of 8 bits. The length of 12 is given because the text contains zeros.
        EXPECT_EQ(back.bits, first ? 8 : 1);
        EXPECT_EQ(back.rows[0], first ? CEDLString("\xff\xff\xff\0\0\0\xff\xff\xff\0\0\0", 12) : "\x50");
    }
}

// Combines the compressions with depths and channels that they can hold, and writes each
// combination as a classic file and as BigTIFF. Pixels have to come back unchanged, also after
// skipping and from a stream that can't seek.
TEST_F(ImagePacks, tiffImagesComeBack) {
    const struct {
        shared_ptr<IDOMColorSpace> space;
        uint8_t bits;
        eExtraChannelType extra;
        IDOMTIFFImage::eCompression compression;
    } cases[] = {
        {gray, 1, eECNone, IDOMTIFFImage::eCompressionAutomatic},
        {gray, 1, eECNone, IDOMTIFFImage::eCompressionRLE},
        {gray, 1, eECNone, IDOMTIFFImage::eCompressionGroup3},
        {gray, 1, eECAlpha, IDOMTIFFImage::eCompressionLZW},
        {gray, 8, eECNone, IDOMTIFFImage::eCompressionPackBits},
        {gray, 16, eECAlpha, IDOMTIFFImage::eCompressionNone},
        {rgb, 8, eECNone, IDOMTIFFImage::eCompressionAutomatic},
        {rgb, 8, eECPremultipliedAlpha, IDOMTIFFImage::eCompressionAutomatic},
        {rgb, 16, eECNone, IDOMTIFFImage::eCompressionAutomatic},
        {cmyk, 8, eECAlpha, IDOMTIFFImage::eCompressionAutomatic},
        {cmyk, 16, eECNone, IDOMTIFFImage::eCompressionNone},
    };
    for (const auto& c : cases) {
        for (bool big : {false, true}) {
            SCOPED_TRACE(testing::Message() << int(c.space->getNumComponents()) << '*' << int(c.bits) << ' ' << c.extra
                                            << ' ' << c.compression << big);
            auto picture = randomPicture(c.space, c.bits, c.extra);
            auto file = memory();
            auto options = createTIFFOptions(c.compression, 1, big, c.bits == 1, !c.extra);
            write(picture, *createTIFFImageEncoder(nullptr, file, options)->createFrameWriter());
            // Both files are little-endian, which II stands for. The number after it is 42, the
            // asterisk, in a classic file and 43, the plus sign, in BigTIFF.
            EXPECT_EQ(bytesOf(file).substr(0, 3), big ? "II+" : "II*");
            auto decoder = createTIFFImageDecoder(factory, file, 0, false);
            expectSame(picture, read(*decoder->openFrame(0)));
            auto frame = decoder->openFrame(0);
            // Rows may be compressed together in strips, so skipping has to keep the decompression
            // in step. The beginning of row 20 shows whether it did.
            frame->skipScanLines(20);
            CEDLString row(frame->getRowBytes(), '\0');
            frame->readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size());
            EXPECT_EQ(row.substr(0, 4), picture.rows[20].substr(0, 4));
            // The directory stands behind the pixels, so a stream that only moves forwards is read twice.
            const shared_ptr<IInputStream> sequential = IInputStream::createComposite(factory, {file});
            sequential->open();
            expectSame(picture, read(*createTIFFImageDecoder(factory, sequential, 0, false)->openFrame(0)));
        }
    }
}

TEST_F(ImagePacks, jpegImagesComeNearlyBack) {
    for (const auto& space : {gray, rgb, cmyk}) {
        // The density in a JFIF header is a whole number. 300 fits there, but 299.5 needs another
        // place in the file, and both have to come back within the tolerance of expectSame.
        for (double resolution : {300.0, 299.5}) {
            auto picture = randomPicture(space, 8, eECNone, 50, 40);
            picture.xResolution = resolution;
            for (uint32_t y = 0; y < picture.height; ++y)
                for (uint32_t i = 0; i < picture.rows[y].size(); ++i)
                    picture.rows[y][i] = char(y * 3 + i / space->getNumComponents() * 2);
            auto file = memory();
            auto options = createJPEGOptions(5);
            write(picture, *createJPEGImageEncoder(file, options)->createFrameWriter());
            auto back = read(*createJPEGImageDecoder(factory, file, nullptr)->openFrame(0));
            for (uint32_t y = 0; y < picture.height; ++y)
                for (uint32_t i = 0; i < picture.rows[y].size(); ++i)
                    ASSERT_NEAR(uint8_t(back.rows[y][i]), uint8_t(picture.rows[y][i]), 6);
            // The pixels were compared with a tolerance just before. With the original rows put
            // in, expectSame checks the remaining properties and no longer fails on the rounding
            // of samples.
            back.rows = picture.rows;
            expectSame(picture, back);
        }
    }
}

// Some encoders leave out the last bits, but not the end marker behind them as well.
TEST_F(ImagePacks, aJpegImageThatIsCutInItsLastRowsIsTold) {
    const auto file = memory();
    write(randomPicture(gray, 8, eECNone, 200, 40),
          *createJPEGImageEncoder(file, createJPEGOptions(5))->createFrameWriter());
    file->seek(0);
    const CEDLString bytes = bytesOf(file);
    // Taking 2 bytes away removes just the end marker, which isn't worth a report. Taking 50 also
    // removes pixels, and these must be told once. The picture is random, so its rows are long and
    // the missing bytes belong to its end.
    for (const size_t missing : {0, 2, 50}) {
        CLossReport losses;
        const CLossScope scope(&losses);
        read(*createJPEGImageDecoder(factory, memory(bytes.substr(0, bytes.size() - missing)), nullptr)->openFrame(0));
        EXPECT_EQ(losses.describe().size(), missing == 50 ? 1u : 0u) << missing;
    }
}

// A progressive file of gray stripes, whose coefficients take more than a frame may keep.
std::string packedProgressively(uint32_t size) {
    jpeg_error_mgr errors;
    jpeg_compress_struct jpeg = {};
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* bytes = nullptr;
    unsigned long length = 0;
    // With a null pointer and a length of 0, libjpeg allocates the buffer and enlarges it as
    // needed. It belongs to the caller, is released with free, and isn't touched by
    // jpeg_destroy_compress. Its address and length are final only after jpeg_finish_compress.
    jpeg_mem_dest(&jpeg, &bytes, &length);
    jpeg.image_width = jpeg.image_height = size;
    jpeg.input_components = 1;
    jpeg.in_color_space = JCS_GRAYSCALE;
    jpeg_set_defaults(&jpeg);
    // This replaces the single scan by a script of several, so it has to stand between the
    // defaults and the start of the compression.
    jpeg_simple_progression(&jpeg);
    jpeg_start_compress(&jpeg, TRUE);
    std::vector<JSAMPLE> row(size);
    for (uint32_t y = 0; y < size; ++y) {
        // The cast keeps the lowest 8 bits: row 51 has 255, and row 52 begins again with 4. Each
        // row is uniform, which keeps the file small although its frame is huge.
        std::ranges::fill(row, JSAMPLE(y * 5));
        JSAMPROW start = row.data();
        jpeg_write_scanlines(&jpeg, &start, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    std::string file(reinterpret_cast<char*>(bytes), length);
    std::free(bytes);
    return file;
}

// Threads that draw the bands of a page open the same image again and again.
TEST_F(ImagePacks, framesOfALargeProgressiveJpegShareItsDecoding) {
    const std::string bytes = packedProgressively(6000);
    const auto file = memory(bytes);
    IEDLTempStore::Data settings;
    settings.factory = factory;
    settings.tempDirectory = platform::temp_folder();
    const shared_ptr<IEDLTempStore> store = IEDLTempStore::create(settings);
    // The two objects differ in the second argument. With 0 the decoded rows are left to the
    // store, so both ways of keeping them are compared with plain decoding below.
    const shared_ptr<ISequentialJPEG> copy = createSequentialJPEG(store), storedCopy = createSequentialJPEG(store, 0);
    // Opens a new decoder and frame each time, as a thread would, so nothing but the shared object
    // carries over from one call to the next. The first 40 rows are enough for a comparison and
    // give 240,000 bytes.
    const auto rowsOf = [&](const shared_ptr<ISequentialJPEG>& shared, const shared_ptr<IInputStream>& file) {
        const auto frame = createJPEGImageDecoder(factory, file, nullptr, shared)->openFrame(0);
        CEDLString rows, row(frame->getRowBytes(), '\0');
        for (int i = 0; i < 40; ++i) {
            frame->readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size());
            rows += row.substr(0, 6000);
        }
        return rows;
    };
    const CEDLString rows = rowsOf(nullptr, file);
    EXPECT_TRUE(rowsOf(copy, file) == rows);
    EXPECT_TRUE(rowsOf(storedCopy, file) == rows);
    // Only what is left out of memory is copied in spite of damage.
    CLossReport losses;
    {
        const CLossScope scope(&losses);
        const auto cut = memory(bytes.substr(0, bytes.size() / 2));
        // No reader is made from a cut file here, so the caller has to decode the file by itself.
        // With 0 as the second argument the rows do come, and the damage is told once for both
        // attempts.
        EXPECT_FALSE(createSequentialJPEG(store)->createReader(cut));
        EXPECT_EQ(rowsOf(createSequentialJPEG(store, 0), cut).size(), rows.size());
    }
    EXPECT_EQ(losses.describe().size(), 1u);
    // What the second frame shows doesn't come from the scans of the file, which are gone.
    constexpr size_t scanHeader = 10;
    // The header of a scan with one component has 10 bytes: marker, length, count, two for the
    // component and three for the range of coefficients. The data of the first scan begin behind
    // it.
    const size_t scan = bytes.find("\xff\xda") + scanHeader;
    ASSERT_TRUE(file->seek(int64_t(scan)));
    // Everything from there on is overwritten with zeros of the same length, so the headers remain
    // readable but the pixels are gone. The equality below thus holds only if the rows come from
    // the shared copy.
    file->completeWriteString(std::string(bytes.size() - scan, '\0'));
    file->seek(0);
    EXPECT_TRUE(rowsOf(copy, file) == rows);
}

// A picture of 48 by 40 pixels is cut twice.
TEST_F(ImagePacks, partsOfAJpegImageAreJoinedAsTheyAre) {
    const auto fileOf = [&](const shared_ptr<IDOMColorSpace>& space, uint32_t width, uint32_t height,
                            uint32_t quality) {
        const auto file = memory();
        write(randomPicture(space, 8, eECNone, width, height),
              *createJPEGImageEncoder(file, createJPEGOptions(quality))->createFrameWriter());
        file->seek(0);
        return file;
    };
    const auto join = [&](const shared_ptr<IDOMColorSpace>& space, uint32_t column, uint32_t row,
                          uint32_t quality = 5) {
        // The lower part spans the whole width, and the upper one consists of a left and a right
        // part. They are listed from the bottom up, so joining can't rely on their order. Only the
        // lower part gets the quality that the caller chooses.
        const std::vector<CJPEGPart> parts = {{fileOf(space, 48, 40 - row, quality), 0, row},
                                              {fileOf(space, column, row, 5), 0, 0},
                                              {fileOf(space, 48 - column, row, 5), column, 0}};
        const auto file = memory();
        if (!joinJPEGData(parts, 48, 40, file))
            return false;
        const Picture whole = read(*createJPEGImageDecoder(factory, file, nullptr)->openFrame(0));
        for (const CJPEGPart& part : parts) {
            // The part is decoded alone and compared with its place in the whole without a
            // tolerance. Decoding and packing again would change some samples, so equality shows
            // that the compressed blocks were taken over.
            const Picture own = read(*createJPEGImageDecoder(factory, part.data, nullptr)->openFrame(0));
            // The colours of pixels beside a cut are smoothed across it.
            const uint32_t margin = space == gray ? 0 : 2, samples = space->getNumComponents();
            for (uint32_t y = margin; y < own.height - margin; ++y)
                EXPECT_EQ(
                    whole.rows[part.y + y].substr((part.x + margin) * samples, (own.width - 2 * margin) * samples),
                    own.rows[y].substr(margin * samples, (own.width - 2 * margin) * samples));
        }
        return true;
    };
    // Gray can be cut at multiples of 8, the size of a block, so 24 and 8 are accepted but 12
    // isn't. With colours at half the resolution a unit covers 16 pixels: 16 and 32 are accepted,
    // and 24, one and a half units, is refused.
    EXPECT_TRUE(join(gray, 24, 8));
    EXPECT_TRUE(join(rgb, 16, 32));
    EXPECT_FALSE(join(rgb, 24, 32)) << "The cut goes through a block.";
    EXPECT_FALSE(join(gray, 24, 12));
    EXPECT_FALSE(join(gray, 24, 8, 2)) << "The lower part has other tables.";
}

TEST_F(ImagePacks, smallProgressiveJpegsThatClaimToBeHugeAreRefused) {
    std::string file = packedProgressively(64);
    // Behind the marker stand a length of two bytes and the depth of one, so the height begins at
    // 5 and the width two bytes later.
    const size_t frameHeader = file.find("\xff\xc2"), height = frameHeader + 5, width = height + 2;
    // Both become 0xFE01, which is 65,025, while the data still describe 64 by 64 pixels. Opening
    // succeeds, and the refusal is expected when the first row is asked for, before the
    // coefficients of over 4,000 million pixels take any memory.
    file.replace(height, 2, "\xfe\x01");
    file.replace(width, 2, "\xfe\x01");
    const auto frame = createJPEGImageDecoder(factory, memory(file), nullptr)->openFrame(0);
    std::vector<uint8_t> row(frame->getRowBytes());
    EXPECT_EQ(errorOf([&] { frame->readScanLine(row.data(), row.size()); }), errImageDecode);
}

// The inks of an XPS JPEG are inverted unless the file says otherwise. Nothing but the image's properties tells that.
TEST_F(ImagePacks, clonesOfJpegImagesKeepTheirInks) {
    const auto file = memory();
    write(randomPicture(cmyk, 8, eECNone), *createJPEGImageEncoder(file, createJPEGOptions(5))->createFrameWriter());
    const auto rowsOf = [&](IDOMImage& image) { return read(*image.getImageFrame(factory)).rows; };
    const shared_ptr<IDOMJPEGImage> image = IDOMJPEGImage::create(factory, file, true);
    EXPECT_EQ(rowsOf(*cloneObject(*image, factory)), rowsOf(*image));
    // The other value of the flag has to give other rows. Without this line the equality above
    // would also hold if the flag had no effect at all.
    EXPECT_NE(rowsOf(*IDOMJPEGImage::create(factory, file, false)), rowsOf(*image));
}

TEST_F(ImagePacks, resolutionsOfUnsignedEXIFMarkersCountOnRequest) {
    // A TIFF header, and a directory whose only entry is the XResolution: 300 / 1, at byte 26.
    static constexpr uint8_t marker[] = {'N', 'o', 'n', 'e', 0, 0, 'M', 'M', 0, 42, 0, 0, 0, 8, 0, 1,  1, 26, 0, 5,
                                         0,   0,   0,   1,   0, 0, 0,   26,  0, 0,  0, 0, 0, 0, 1, 44, 0, 0,  0, 1};
    // Counted from MM, the header takes 8 bytes, the number of entries 2, the entry 12 and the
    // offset of the next directory 4, which makes 26. There 0 0 1 44 is 256 + 44 = 300, and the
    // divisor 1 follows.
    double x = 0, y = 0;
    EXPECT_FALSE(parseExifResolution(marker, x, y));
    // The marker is signed None instead of Exif and is accepted only with this setting. It has to
    // be a named variable, since a temporary would be gone before the next call.
    const platform::scoped_environment setting("VEXA_JPEG_RELAXED_EXIF_VALIDATION", "1");
    EXPECT_TRUE(parseExifResolution(marker, x, y));
    EXPECT_EQ(x, 300);
}

TEST_F(ImagePacks, jpegImagesHaveTheResolutionThatPhotoshopGivesThem) {
    const auto file = memory();
    write(randomPicture(gray, 8, eECNone), *createJPEGImageEncoder(file, createJPEGOptions(5))->createFrameWriter());
    const CEDLString jpeg = bytesOf(file);
    // Another block with a name stands before the resolutions, which are 72.5 and 200 in 16.16 fixed point.
    constexpr std::string_view blocks("Photoshop 3.0\0"
                                      "8BIM\x04\x04\2Me\0\0\0\0\1x\0"
                                      "8BIM\x03\xed\0\0\0\0\0\x10\0\x48\x80\0\0\1\0\1\0\xc8\0\0\0\1\0\1",
                                      14 + 16 + 28);
    // The length of a segment counts its own two bytes: 58 + 2 = 60, which fits into the lower
    // byte. In the first block both the name with its length byte and the single byte of data are
    // filled up to an even size. A reader that forgets this misses the second block.
    const CEDLString marker = CEDLString("\xff\xed\0", 3) + char(blocks.size() + 2) + CEDLString(blocks);
    // The marker goes right behind the first two bytes, which begin the file. The resolutions that
    // the encoder wrote, 300 and 150, stay in the file and have to yield to those of the marker.
    const auto frame = createJPEGImageDecoder(factory, memory(jpeg.substr(0, 2) + marker + jpeg.substr(2)), nullptr);
    const Picture picture = read(*frame->openFrame(0));
    // Both numbers can be expressed exactly in 16.16 and in a double, so no tolerance is needed:
    // 0x00488000 / 65,536 is 72.5.
    EXPECT_EQ(std::pair(picture.xResolution, picture.yResolution), std::pair(72.5, 200.0));
}

// Photoshop writes its own marker behind that of EXIF, and stores the inks of a CMYK image as light.
TEST_F(ImagePacks, inksFromPhotoshopAreInvertedWhateverElseTheFileTells) {
    const auto file = memory();
    write(randomPicture(cmyk, 8, eECNone), *createJPEGImageEncoder(file, createJPEGOptions(5))->createFrameWriter());
    CEDLString jpeg = bytesOf(file);
    // Behind the five letters stand a version and two fields of flags, two bytes each, so the
    // transform is byte 11.
    constexpr size_t transformOffset = 11;
    jpeg[jpeg.find("Adobe") + transformOffset] = 2; // YCCK
    const size_t tables = jpeg.find("\xff\xdb");
    // The new marker is put in front of the tables. This makes sure that it lands behind the EXIF
    // marker, which is the order the test is about.
    ASSERT_LT(jpeg.find("Exif"), tables);
    const auto rowsOf = [&](const CEDLString& bytes) {
        return read(*createJPEGImageDecoder(factory, memory(bytes), nullptr)->openFrame(0)).rows;
    };
    // The same file without the marker gives the rows to compare with. Inverting a sample is its
    // complement, so 0 becomes 255 and 10 becomes 245.
    auto inverted = rowsOf(jpeg);
    for (auto& row : inverted)
        for (auto& sample : row)
            sample = ~sample;
    // The segment holds nothing but its name: a length of 16, which is 2 + 14. Its presence has to
    // be enough to invert the inks.
    EXPECT_EQ(rowsOf(jpeg.substr(0, tables) + CEDLString("\xff\xed\0\x10Photoshop 3.0\0", 18) + jpeg.substr(tables)),
              inverted);
}

// Random bits change colour far more often than the scanned text these codes are made for, so the
// coded rows get longer than the plain ones. The width of 37 isn't a multiple of 8 or 16, which
// tests how each variant aligns the ends of its rows.
TEST_F(ImagePacks, faxCompressionsKeepAllRows) {
    const auto picture = randomPicture(gray, 1, eECNone);
    for (const char16_t* compression :
         {u"COMPRESSION_CCITTRLE", u"COMPRESSION_CCITTRLEW", u"COMPRESSION_CCITTFAX3", u"COMPRESSION_CCITTFAX4"}) {
        const auto properties = IDOMImageProperties::create();
        properties->setString(u"compressionFormat", compression);
        const auto file = memory();
        write(picture, *createTIFFImageEncoder(nullptr, file, properties)->createFrameWriter());
        EXPECT_EQ(read(*createTIFFImageDecoder(factory, file, 0, false)->openFrame(0)).rows, picture.rows)
            << dizWideToUtf8String(compression);
    }
}

TEST_F(ImagePacks, profilesTravelWithTheImage) {
    // This profile belongs to neither the sRGB nor the gray space that profileOfSpace has built-in
    // bytes for. A codec that puts a standard profile in its place is therefore found out.
    auto bytes = dizGetBuiltInScRgbProfile();
    auto stream = IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.size()), true, false);
    auto space = IDOMColorSpaceICCBased::create(factory, IDOMICCProfile::create(factory, stream));
    auto picture = randomPicture(space, 8, eECNone);
    // 0 is PNG, 1 is TIFF and 2 is JPEG. They embed a profile in different ways, but the bytes
    // have to come back the same.
    for (int format = 0; format < 3; ++format) {
        auto file = memory();
        auto encoder = format == 0   ? createPNGImageEncoder(file)
                       : format == 1 ? createTIFFImageEncoder(nullptr, file, nullptr)
                                     : createJPEGImageEncoder(file, nullptr);
        write(picture, *encoder->createFrameWriter());
        auto decoder = format == 0   ? createPNGImageDecoder(factory, file, nullptr)
                       : format == 1 ? createTIFFImageDecoder(factory, file, 0, false)
                                     : createJPEGImageDecoder(factory, file, nullptr);
        auto back = dynamicCast<IDOMColorSpaceICCBased>(decoder->openFrame(0)->getColorSpace());
        ASSERT_TRUE(back) << format;
        // The bytes are compared and not just the resulting colours, because a profile that was
        // packed anew or lost its end could still look right.
        EXPECT_EQ(bytesOf(back->getProfile()->getStream()),
                  CEDLString(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
        EXPECT_TRUE(colorSpacesEqual(back, space));
    }
}

// A link converts straight from one device to another, so it can be embedded like a profile but
// describes no colours of its own. spaceOfProfile returns null for it, and the image has to be
// shown in some other space.
TEST_F(ImagePacks, aLinkBetweenDevicesIsNoColorSpace) {
    const auto link = IDOMColorSpaceICCBased::create(factory, createInvertingLink(factory));
    const auto file = memory();
    write(randomPicture(link, 8, eECNone), *createJPEGImageEncoder(file, nullptr)->createFrameWriter());
    const auto frame = createJPEGImageDecoder(factory, file, nullptr)->openFrame(0);
    EXPECT_NE(frame->getColorSpace()->getColorSpaceType(), eColorSpaceICCBased);
}

TEST_F(ImagePacks, whatCannotBeWrittenIsRefused) {
    const struct {
        // 0 is PNG, 1 is TIFF, 2 is JPEG and 3 is TIFF with fax compression, which has neither
        // colours nor an alpha. A depth of 3 isn't in the list that CImageFrameWriter accepts,
        // whatever the format.
        int format;
        shared_ptr<IDOMColorSpace> space;
        uint8_t bits;
        eExtraChannelType extra;
        int32_t error;
    } cases[] = {
        {0, cmyk, 8, eECNone, errEncoderRange},  {0, rgb, 4, eECNone, errEncoderRange},
        {0, gray, 4, eECAlpha, errEncoderRange}, {1, rgb, 4, eECNone, errBadArguments},
        {2, rgb, 16, eECNone, errBadArguments},  {2, rgb, 8, eECAlpha, errEncoderParameter},
        {0, rgb, 3, eECNone, errBadArguments},   {3, gray, 1, eECAlpha, errEncoderParameter},
        {3, rgb, 1, eECNone, errEncoderRange},
    };
    const auto fax = IDOMImageProperties::create();
    fax->setString(u"compressionFormat", u"COMPRESSION_CCITTFAX4");
    for (const auto& c : cases) {
        auto encoder = c.format == 0   ? createPNGImageEncoder(memory())
                       : c.format == 2 ? createJPEGImageEncoder(memory(), nullptr)
                                       : createTIFFImageEncoder(nullptr, memory(), c.format == 3 ? fax : nullptr);
        // The picture has no rows, so writeScanLine is never called. What can't be written has to
        // be refused because of its settings, before a caller has produced any pixels.
        Picture picture{c.space, 5, 0, c.bits, c.extra, 96, 96, {}};
        picture.height = 1;
        EXPECT_EQ(errorOf([&] { write(picture, *encoder->createFrameWriter()); }), c.error) << c.format;
    }
}

// libtiff guesses what follows a wrong code in a row, and calls that a success.
TEST_F(ImagePacks, damagedFaxesAndPhotographsInTIFFFilesAreTold) {
    for (const auto& [format, bits] :
         {std::pair{u"COMPRESSION_CCITTFAX3", 1}, {u"COMPRESSION_CCITTFAX4", 1}, {u"COMPRESSION_JPEG", 8}}) {
        const Picture picture = randomPicture(gray, uint8_t(bits), eECNone, 300, 100);
        auto properties = IDOMImageProperties::create();
        properties->setString(u"compressionFormat", format);
        auto file = memory();
        write(picture, *createTIFFImageEncoder(nullptr, file, properties)->createFrameWriter());
        CEDLString bytes = bytesOf(file);
        for (const size_t lines : {0, 1}) {
            CLossReport losses;
            const CLossScope scope(&losses);
            // The image is read to its end in both rounds, so damage mustn't stop the rows from
            // coming. The report alone tells the difference.
            read(*createTIFFImageDecoder(factory, memory(bytes), 0, false)->openFrame(0));
            EXPECT_EQ(losses.describe().size(), lines);
            // At the end of the first round 8 bytes in the middle of the file become zeros. The
            // directory stands behind the pixels, so they hit compressed data and leave the
            // description of the image intact.
            std::fill_n(bytes.begin() + ptrdiff_t(bytes.size() / 2), 8, '\0');
        }
    }
}

// TIFF files of others.
struct TIFFKind {
    // The planar configuration is 1 for samples side by side and 2 for one plane after the other.
    // The values are those that libtiff takes for its fields.
    uint16_t photometric, bits, samples, planar;
    const char* row;        // of a contiguous file, or of its planes one after the other
    const char* delivered;  // two pixels
    uint16_t extraKind = 0; // of the last sample; 0xFFFF: none
    uint16_t mapUnit = 0;   // Old writers fill colour maps with values of 8 bits, whose unit is 1.
};

TEST_F(ImagePacks, foreignTIFFSamplesAreBroughtIntoOrder) {
    // Where white is 0, gray is inverted but alpha isn't: 01 02 becomes FE 02. Four bits are
    // widened by repetition, 3 to 33. Samples of 16 bits are delivered with the high byte first.
    // The signed a and b of Lab come back 127 higher: 0x82 is -126 and becomes 1, 0x7F becomes
    // 0xFE, and -128 is held at 0.
    const TIFFKind cases[] = {
        {PHOTOMETRIC_MINISWHITE, 1, 1, 1, "\x40", "\x80", 0xFFFF},
        {PHOTOMETRIC_MINISBLACK, 4, 1, 1, "\x3C", "\x33\xCC", 0xFFFF},
        {PHOTOMETRIC_MINISWHITE, 4, 1, 1, "\x3C", "\xCC\x33", 0xFFFF},
        {PHOTOMETRIC_MINISWHITE, 8, 2, 1, "\x01\x02\x03\x04", "\xFE\x02\xFC\x04", EXTRASAMPLE_UNASSALPHA},
        {PHOTOMETRIC_MINISBLACK, 16, 1, 1, "\x02\x01\x04\x03", "\x01\x02\x03\x04", 0xFFFF},
        {PHOTOMETRIC_RGB, 8, 3, 2, "\x01\x02\x03\x04\x05\x06", "\x01\x03\x05\x02\x04\x06", 0xFFFF},
        {PHOTOMETRIC_CIELAB, 8, 3, 1, "\x32\x80\x7F\x32\x82\x01", "\x32\x00\xFE\x32\x01\x80", 0xFFFF},
        {PHOTOMETRIC_PALETTE, 4, 1, 1, "\x1F", "\x01\x11\xFE\x0F\x1F\xF0", 0xFFFF, 257},
        {PHOTOMETRIC_PALETTE, 4, 1, 1, "\x1F", "\x01\x11\xFE\x0F\x1F\xF0", 0xFFFF, 1},
    };
    for (const TIFFKind& c : cases) {
        SCOPED_TRACE(testing::Message() << c.photometric << ' ' << c.bits << ' ' << c.samples);
        // mkstemp overwrites the six X, so the name is made anew for each case. It also opens the
        // file, and as libtiff opens it again by name, that first handle is closed at once.
        char name[] = "/tmp/vexatiffXXXXXX";
        close(mkstemp(name));
        TIFF* tiff = TIFFOpen(name, "w");
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, 2);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, 1);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, c.bits);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, c.samples);
        TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, c.planar);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, c.photometric);
        if (c.extraKind != 0xFFFF)
            TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &c.extraKind);
        if (c.mapUnit) {
            uint16_t maps[3][16];
            for (uint16_t i = 0; i < 16; ++i) {
                // Red is the index, green 16 more, and blue runs down from 255, so exchanged
                // channels or entries show. The pixels 1 and 15 give 01 11 FE and 0F 1F F0. The
                // unit 257 spreads 8 bits over 16, at most 255 * 257 = 65,535. Both units have to
                // give the same colours.
                maps[0][i] = uint16_t(i * c.mapUnit);
                maps[1][i] = uint16_t((i + 16) * c.mapUnit);
                maps[2][i] = uint16_t((255 - i) * c.mapUnit);
            }
            TIFFSetField(tiff, TIFFTAG_COLORMAP, maps[0], maps[1], maps[2]);
        }
        // The size is that of two pixels over all samples, rounded up to whole bytes: 4 bits make
        // 1 byte, and three samples of 8 bits make 6.
        CEDLString row(c.row, size_t((c.bits * c.samples * 2 + 7) / 8));
        // The one case with separate planes has 8 bits and two pixels, so a plane takes two bytes
        // of the row.
        for (uint16_t plane = 0; plane < (c.planar == 2 ? c.samples : 1); ++plane)
            TIFFWriteScanline(tiff, row.data() + 2 * plane, 0, plane);
        TIFFClose(tiff);
        auto decoder = createTIFFImageDecoder(factory, IInputStream::createFromFile(factory, name), 0, false);
        auto back = read(*decoder->openFrame(0));
        // The length comes from the row that was read, because the expected bytes may contain
        // zeros, where a plain literal would end.
        EXPECT_EQ(back.rows[0], CEDLString(c.delivered, back.rows[0].size()));
        remove(name);
    }
}

TEST_F(ImagePacks, tiledTIFFFilesReadLikeThoseWithStrips) {
    // Neither side is a multiple of 16: the last column of tiles has 8 pixels of the image, and
    // the last row of tiles has 5. What fills up these tiles must not appear in the picture.
    constexpr uint32_t width = 40, height = 37, tileSize = 16;
    const struct { uint16_t bits, samples, planar; } cases[] = {{1, 1, 1}, {8, 1, 1}, {8, 3, 1}, {8, 3, 2}, {16, 3, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.bits << ' ' << c.samples << ' ' << c.planar);
        // With separate planes a tile or row holds one sample for each pixel, otherwise all of
        // them.
        const uint32_t pixelBits = c.bits * (c.planar == 2 ? 1 : c.samples);
        const uint32_t rowBytes = pixelBits * width / 8, tileRowBytes = pixelBits * tileSize / 8;
        std::vector<CEDLString> delivered[2];
        // The same samples are written once in strips and once in tiles, and the two results are
        // compared. What the decoder makes of the samples needn't be spelled out here.
        for (const bool tiled : {false, true}) {
            char name[] = "/tmp/vexatiffXXXXXX";
            close(mkstemp(name));
            TIFF* tiff = TIFFOpen(name, "w");
            TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
            TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
            TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, c.bits);
            TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, c.samples);
            TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, c.planar);
            TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, c.samples == 3 ? PHOTOMETRIC_RGB : PHOTOMETRIC_MINISBLACK);
            TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
            if (tiled) {
                TIFFSetField(tiff, TIFFTAG_TILEWIDTH, tileSize);
                TIFFSetField(tiff, TIFFTAG_TILELENGTH, tileSize);
            }
            for (uint16_t plane = 0; plane < (c.planar == 2 ? c.samples : 1); ++plane) {
                std::vector<uint8_t> rows(size_t(rowBytes) * height);
                for (size_t i = 0; i < rows.size(); ++i)
                    rows[i] = uint8_t(i * 7 + i / rowBytes * 31 + plane * 101);
                for (uint32_t y = 0; !tiled && y < height; ++y)
                    TIFFWriteScanline(tiff, &rows[size_t(y) * rowBytes], y, plane);
                for (uint32_t y = 0; tiled && y < height; y += tileSize)
                    for (uint32_t x = 0; x < width; x += tileSize) {
                        // The tile starts as zeros and stays so outside the image.
                        std::vector<uint8_t> tile(size_t(tileRowBytes) * tileSize);
                        const uint32_t at = x * pixelBits / 8;
                        // For 1 bit and x = 32 the tile begins at byte 4 of a row of 5 bytes, so 1
                        // byte is copied instead of 2. For y = 32 only 5 of 16 rows exist. Without
                        // these limits the copy would run past the end of the rows.
                        for (uint32_t k = 0; k < std::min(tileSize, height - y); ++k)
                            std::copy_n(&rows[size_t(y + k) * rowBytes + at], std::min(tileRowBytes, rowBytes - at),
                                        &tile[size_t(k) * tileRowBytes]);
                        TIFFWriteTile(tiff, tile.data(), x, y, 0, plane);
                    }
            }
            TIFFClose(tiff);
            auto decoder = createTIFFImageDecoder(factory, IInputStream::createFromFile(factory, name), 0, false);
            delivered[tiled] = read(*decoder->openFrame(0)).rows;
            remove(name);
        }
        EXPECT_EQ(delivered[1], delivered[0]);
    }
}

// This file takes any amount of data and keeps none.
class CBottomlessFile : public virtual IRAOutputStream {
public:
    static constexpr CClassID classID{};
    const CClassID& getClassID() const override { return classID; }
    bool isOpen() override { return true; }
    void open() override {}
    void close() override {}
    int64_t tell() override { return m_position; }
    int64_t getLength() override { return m_length; }
    // Any position is accepted, also behind the end. The length stays as it is, because only a
    // write can extend the file.
    bool seek(int64_t position) override {
        m_position = position;
        return true;
    }
    int32_t write(const void*, int32_t count) override {
        m_position += count;
        // A writer goes back to fill in offsets. Writing before the end moves the position but
        // must not shorten the file.
        m_length = std::max(m_length, m_position);
        return count;
    }
    bool flush() override { return true; }

private:
    int64_t m_position = 0, m_length = 0;
};

TEST_F(ImagePacks, onlyBigTIFFFilesExceed4GB) {
    // One row of packed data is prepared and written 90 times. It is a strip by itself, whose end
    // is the size of the bytes. They are zeros and not real LZW codes, which doesn't matter since
    // nothing decodes them.
    CPackedRows piece;
    piece.rows = piece.rowsPerStrip = 1;
    piece.bytes.resize(50 << 20);
    piece.stripEnds = {piece.bytes.size()};
    for (const bool bigTiff : {false, true}) {
        const shared_ptr<IOutputStream> file(new CRCObjectSingle<CBottomlessFile>);
        const auto options = createTIFFOptions(IDOMTIFFImage::eCompressionLZW, 0, bigTiff, false, true);
        const auto writer = createTIFFImageEncoder(nullptr, file, options)->createFrameWriter();
        writer->setWidth(uint32_t(piece.bytes.size()));
        // 90 pieces of 52,428,800 bytes are 4,718,592,000, more than the 4,294,967,296 that
        // offsets of 32 bits reach. The limit is passed within the 82nd piece, so a shorter
        // picture might not show the failure.
        writer->setHeight(90);
        writer->setBitsPerComponent(8);
        writer->setXResolution(96);
        writer->setYResolution(96);
        writer->setColorSpace(gray);
        writer->begin();
        std::string failure;
        // The failure may come from a row or from flush, which completes the file, so both are
        // inside.
        try {
            for (int row = 0; row < 90; ++row)
                dynamic_cast<IPackedRowsWriter&>(*writer).writePackedRows(piece);
            writer->flush();
        } catch (const IEDLError& error) {
            failure = error.what();
        }
        // The classic file has to fail with a text that names BigTIFF, so that a user learns the
        // way out. The BigTIFF file has to succeed without any message.
        EXPECT_EQ(failure.find("BigTIFF") != std::string::npos, !bigTiff);
        EXPECT_EQ(failure.empty(), bigTiff) << failure;
    }
}

TEST_F(ImagePacks, furtherTIFFChannelsBecomeInks) {
    auto file = memory();
    // RGB with alpha, its alpha renamed: a fourth colour.
    write(randomPicture(rgb, 8, eECAlpha), *createTIFFImageEncoder(nullptr, file, nullptr)->createFrameWriter());
    CEDLString bytes = bytesOf(file);
    // This is the directory entry in little-endian order: tag 0x0152, which is 338 for the extra
    // samples, type 3 for 16 bits, one value, and the value 2 for alpha that isn't multiplied into
    // the colours. The length is given because of the zeros.
    size_t entry = bytes.find(CEDLString("\x52\x01\x03\x00\x01\x00\x00\x00\x02", 9));
    ASSERT_NE(entry, CEDLString::npos);
    // The value 0 leaves the meaning of the extra sample open.
    bytes[entry + 8] = 0;
    // The error comes from creating the decoder, without a call of openFrame. The last argument
    // decides whether such files are refused or read with an ink for each channel.
    EXPECT_EQ(errorOf([&] { createTIFFImageDecoder(factory, memory(bytes), 0, false); }), errImageDecode);
    auto space = dynamicCast<IDOMColorSpaceDeviceN>(
        createTIFFImageDecoder(factory, memory(bytes), 0, true)->openFrame(0)->getColorSpace());
    ASSERT_TRUE(space);
    EXPECT_EQ(space->getNumComponents(), 4);
    // The first three channels keep the names of their colours, and the further one is called by
    // its number. The names of the first and the fourth, put together, are Red4.
    EXPECT_EQ(space->getColorantName(0) + space->getColorantName(3), "Red4");
}

TEST_F(ImagePacks, damagedFilesAreErrors) {
    // JPEG can't hold an alpha channel, so that format gets the opaque picture.
    auto picture = randomPicture(rgb, 8, eECAlpha, 100, 100);
    auto opaque = randomPicture(rgb, 8, eECNone, 100, 100);
    // The fixed seed makes the damage the same in each run, so a crash can be repeated.
    std::mt19937 random(4);
    for (int format = 0; format < 4; ++format) {
        auto file = memory();
        auto encoder = format == 0   ? createPNGImageEncoder(file)
                       : format == 1 ? createTIFFImageEncoder(nullptr, file, nullptr)
                       : format == 2 ? createJPEGImageEncoder(file, nullptr)
                                     : createRAWImageEncoder(file);
        write(format == 2 ? opaque : picture, *encoder->createFrameWriter());
        CEDLString whole = bytesOf(file);
        // Goes through the whole way from the stream to the last row and returns the error code,
        // or 0 when nothing was thrown.
        auto decode = [&](std::string_view bytes) {
            return errorOf([&] {
                auto stream = memory(bytes);
                auto decoder = format == 0   ? createPNGImageDecoder(factory, stream, nullptr)
                               : format == 1 ? createTIFFImageDecoder(factory, stream, 0, true)
                               : format == 2 ? createJPEGImageDecoder(factory, stream, nullptr)
                                             : createRAWImageDecoder(factory, stream, rgb);
                auto frame = decoder->openFrame(0);
                CEDLBuffer row(frame->getRowBytes());
                // Changed bytes may claim an enormous height, so no more than 5,000 rows are read.
                // The intact picture has 100.
                for (uint32_t y = std::min(frame->getHeight(), 5000u); y > 0; --y)
                    frame->readScanLine(row.data(), row.length());
            });
        };
        EXPECT_EQ(decode(whole), 0);
        for (size_t length :
             {size_t(0), size_t(3), size_t(30), whole.size() / 4, whole.size() / 2, whole.size() * 8 / 10})
            EXPECT_NE(decode(std::string_view(whole).substr(0, length)), 0) << format << " cut after " << length;
        // The odd rounds change only the first 300 bytes, where headers are likely, and the even
        // ones the whole file. One to three bytes are changed at a time.
        for (int i = 0; i < 300; ++i) {
            CEDLString changed = whole;
            for (int changes = 0; changes <= i % 3; ++changes)
                changed[random() % (i % 2 ? std::min<size_t>(300, whole.size()) : whole.size())] = char(random());
            // The result isn't checked, because a changed byte may do no harm or just give other
            // pixels. What counts is that the decoder returns, with or without an error.
            decode(changed);
        }
    }
}

// A gray slope of 64 by 64 pixels; the other kind of file has a restart marker behind each row of blocks.
std::string makeSlopeJPEG(bool isProgressive) {
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    uint8_t* memoryOfFile = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&jpeg, &memoryOfFile, &size);
    jpeg.image_width = jpeg.image_height = 64;
    jpeg.input_components = 1;
    jpeg.in_color_space = JCS_GRAYSCALE;
    jpeg_set_defaults(&jpeg);
    if (isProgressive)
        jpeg_simple_progression(&jpeg);
    else
        jpeg.restart_in_rows = 1;
    jpeg_start_compress(&jpeg, TRUE);
    uint8_t row[64];
    for (int y = 0; y < 64; ++y) {
        for (int x = 0; x < 64; ++x)
            row[x] = uint8_t(2 * (x + y) + (x * y) % 7);
        JSAMPROW rows = row;
        jpeg_write_scanlines(&jpeg, &rows, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    const std::string file(reinterpret_cast<const char*>(memoryOfFile), size);
    std::free(memoryOfFile);
    return file;
}

// Every scan of a progressive file has all rows, so what is cut off is only less sharp.
TEST_F(ImagePacks, progressiveJPEGFilesMayEndEarly) {
    const std::string whole = makeSlopeJPEG(true);
    // The first cut falls into the header of the second scan, and the other one into a scan's data.
    const size_t secondScan = whole.find("\xFF\xDA", whole.find("\xFF\xDA") + 2);
    for (const size_t length : {secondScan + 5, whole.size() - 200}) {
        CLossReport losses;
        {
            const CLossScope scope(&losses);
            const auto stream = memory(whole.substr(0, length));
            const Picture picture = read(*createJPEGImageDecoder(factory, stream, nullptr)->openFrame(0));
            // After the first cut just the first scan is complete, which has the mean of each
            // block. The block from 56 to 63 has a slope of 238 on average plus at most 6, well
            // within 16 of the expected value.
            EXPECT_NEAR(uint8_t(picture.rows[60][60]), 240, 16) << length;
        }
        EXPECT_EQ(losses.describe().size(), 1u) << length;
    }
}

// A small file may have any number of scans, each of which goes over the whole image.
TEST_F(ImagePacks, aJPEGFileOfEndlessScansShowsTheFirstOnes) {
    std::string file = makeSlopeJPEG(true);
    // The first scan reaches from its marker to the tables of the next one. A copy of this piece
    // is a complete scan that uses the tables already read.
    const size_t scan = file.find("\xFF\xDA"), nextTables = file.find("\xFF\xC4", scan);
    const std::string bytes = file.substr(scan, nextTables - scan);
    for (int i = 0; i < 1000; ++i)
        file.insert(nextTables, bytes);
    CLossReport losses;
    {
        const CLossScope scope(&losses);
        const Picture picture = read(*createJPEGImageDecoder(factory, memory(file), nullptr)->openFrame(0));
        EXPECT_NEAR(uint8_t(picture.rows[60][60]), 240, 16);
    }
    // The decoder may stop after some scans, but it has to say so, and only once.
    EXPECT_EQ(losses.describe().size(), 1u);
}

// A scan of a few bytes can say that it has nothing for any block.
TEST_F(ImagePacks, scansOfHugeJPEGFramesNeedData) {
    const struct {
        const char* what;
        int scan;
        uint32_t side;
        uint64_t bytes;
        bool isRefused;
    } cases[] = {{"a white poster with a bit for each block", 10, 65'496, 8'400'000, false},
                 {"a photograph", 12, 8'000, 2'000'000, false},
                 {"a small picture in many scans", 500, 600, 20'000, false},
                 {"empty scans of a huge frame", 2, 65'496, 8'000, true}};
    // Counted in blocks that the scans go over for each byte of the file, the cases have about 80,
    // 6, 141 and 16,757. Only the last is out of proportion. The third shows that many scans alone
    // are no reason to refuse a small picture.
    for (const auto& c : cases) {
        const auto file = memory("");
        JPEGSource source(*file);
        source.readBytes = c.bytes;
        // No decoder of libjpeg is created. The structure starts as zeros and gets just the fields
        // below, so a monitor that looks at further ones needs them set here.
        jpeg_decompress_struct jpeg = {};
        jpeg.src = &source;
        jpeg.image_width = c.side;
        // The row is set to the total, as if the scan had been gone through. For a side of 65,496
        // these are 8,187 rows of blocks.
        jpeg.total_iMCU_rows = jpeg.input_iMCU_row = c.side / DCTSIZE;
        jpeg.input_scan_number = c.scan;
        const JPEGScanLimit limit;
        EXPECT_EQ(errorOf([&] { limit.progress_monitor(reinterpret_cast<j_common_ptr>(&jpeg)); }),
                  c.isRefused ? errImageDecode : 0)
            << c.what;
    }
}

TEST_F(ImagePacks, damageWithinJPEGFilesIsTold) {
    const std::string whole = makeSlopeJPEG(false);
    // The marker with the number 2 is the third, so there are intact rows before and after the
    // damage.
    const size_t restart = whole.find("\xFF\xD2");
    ASSERT_NE(restart, std::string::npos);
    std::string tooShort = whole, tooLong = whole, withoutRestart = whole;
    // The pieces are removed or inserted directly before the marker, which stays intact. The
    // decoder can find its step again there, but has to tell what went wrong before.
    tooShort.erase(restart - 20, 20);
    tooLong.insert(restart, 20, 'x');
    // The marker stays where it is but gets the number 6 instead of 2, so the sequence is broken.
    withoutRestart[restart + 1] = '\xD6';
    // Codes that have lost their step may leave some of the data over. Encoders fill up files with equal bytes.
    std::string leavesData = whole, filledUp = whole;
    // The last two bytes are the end marker, so both insertions lie between the picture and its
    // end. Text there is a sign of lost codes, while equal bytes are mere filling.
    leavesData.insert(whole.size() - 2, "left over");
    filledUp.insert(whole.size() - 2, 20, '\0');
    // Where the end is missing, too, the zeros stand for the rest of the picture.
    const std::string cutAndFilledUp = whole.substr(0, whole.size() - 12) + std::string(1000, '\0');
    // Only the end marker is replaced here, and the pixels are complete, so nothing is lost.
    const std::string withoutEnd = whole.substr(0, whole.size() - 2) + "\r\n";
    std::string tooContrasty = whole; // with another first number in its quantisation table
    // Marker, length and the number of the table take five bytes, and the first step size follows.
    // With 127 in its place the means of the blocks are scaled up far beyond what samples can be.
    tooContrasty[whole.find("\xFF\xDB") + 5] = '\x7F';
    const struct {
        const std::string& file;
        size_t losses;
    } cases[] = {{whole, 0},    {tooShort, 1},     {tooLong, 1},        {withoutRestart, 1}, {leavesData, 1},
                 {filledUp, 0}, {tooContrasty, 1}, {cutAndFilledUp, 1}, {withoutEnd, 0}};
    for (const auto& c : cases) {
        CLossReport losses;
        {
            const CLossScope scope(&losses);
            (void)read(*createJPEGImageDecoder(factory, memory(c.file), nullptr)->openFrame(0));
        }
        // The difference of the pointers is the index of the case, which a failure prints.
        EXPECT_EQ(losses.describe().size(), c.losses) << &c - cases;
    }
}

TEST_F(ImagePacks, domImagesWriteAndRead) {
    auto file = memory();
    shared_ptr<IImageFrameWriter> writer;
    auto image = IDOMPNGImage::createWriterAndImage(factory, writer, rgb, 2, 1, 8, 96, 96, false, file, file);
    // The writer comes ready for its rows: two RGB pixels make six bytes, and begin isn't called
    // here. The image reads from the stream that the writer fills, so flush has to come before its
    // frame is opened.
    writer->writeScanLine(reinterpret_cast<const uint8_t*>("abcdef"), 6);
    writer->flush();
    auto tiff = memory();
    writeImageFrameAsTIFF(nullptr, image->getImageFrame(factory), tiff, IDOMTIFFImage::eCompressionAutomatic, 0, true);
    auto copy = IDOMTIFFImage::create(factory, tiff);
    EXPECT_EQ(read(*copy->getImageFrame(factory)).rows[0], "abcdef");
    EXPECT_EQ(image->getImageType(), eImagePNG);
    EXPECT_EQ(errorOf([&] { createJPEGOptions(6); }), errEncoderRange);
}

// Paper, text-like specks, gradients and noise, so that every filter and deflater is chosen and the LZW table fills up.
TEST_F(ImagePacks, bandsPackedApartMakeOneFile) {
    // The height isn't a multiple of the band, so the last band has 48 rows and the others 64.
    constexpr uint32_t width = 701, height = 240, bandHeight = 64;
    // Computes a sample from its place alone, so bands can be made apart and checked without
    // keeping the picture. The kinds of content change at rows 30, 110 and 192. The first two lie
    // inside a band, and the last is where the fourth band begins.
    const auto sample = [](uint32_t x, uint32_t y, uint32_t plane) {
        const uint32_t noise = (x * 7919 + y * 104729 + plane) * 2654435761u >> 24;
        if (y < 30)
            return uint8_t(x % 97 < 3 && y > 9 ? noise : 255);
        if (y >= 192)
            return uint8_t((x * x + y * y * (plane + 1)) / 2000);
        return uint8_t(y < 110 ? x / 2 + y * (plane + 1) + noise / 100 : noise);
    };
    for (const bool isPNG : {true, false}) {
        // 1 plane is gray and 3 are RGB. 2 and 4 are the same with alpha, which is why an even
        // number asks for it.
        for (const uint32_t planes : {1, 2, 3, 4}) {
            const shared_ptr<IDOMColorSpace> space =
                planes < 3 ? shared_ptr<IDOMColorSpace>(IDOMColorSpaceDeviceGray::create(factory))
                           : shared_ptr<IDOMColorSpace>(IDOMColorSpaceDeviceRGB::create(factory));
            const auto file = memory();
            shared_ptr<IImageFrameWriter> writer;
            shared_ptr<IDOMImage> image;
            if (isPNG)
                image = IDOMPNGImage::createWriterAndImage(factory, writer, space, width, height, 8, 96, 96,
                                                           planes % 2 == 0, file, file);
            else
                image = IDOMTIFFImage::createWriterAndImage(factory, writer, space, width, height, 8, 96, 96,
                                                            IDOMTIFFImage::eCompressionAutomatic, 0, planes % 2 == 0,
                                                            false, file, file);
            for (uint32_t first = 0; first < height; first += bandHeight) {
                const uint32_t rows = std::min(bandHeight, height - first);
                std::vector<uint8_t> samples(width * rows * planes);
                for (uint32_t i = 0; i < samples.size(); ++i)
                    samples[i] = sample(i % width, first + i / width % rows, i / width / rows);
                const CPlanarRows band{samples.data(), width, rows, planes};
                // Each band is packed without knowing the others. The writer has to join them in
                // the order of the calls, so they are given from top to bottom.
                dynamic_cast<IPackedRowsWriter&>(*writer).writePackedRows(isPNG ? packRowsForPNG(band)
                                                                                : packRowsForTIFF(band, 16, 255));
            }
            writer->flush();
            const auto rows = read(*image->getImageFrame(factory)).rows;
            for (uint32_t i = 0; i < width * height * planes; ++i)
                ASSERT_EQ(uint8_t(rows.at(i / planes / width).at(i % (width * planes))),
                          sample(i / planes % width, i / planes / width, i % planes))
                    << (isPNG ? "PNG" : "TIFF") << " with " << planes << " planes, sample " << i;
        }
    }
}

// Each thread has a packer of its own, at another address and with another past. A packer that lets a number of 15 bits
// that comes from its address, such as a hash, take part in the matches fails for some of these rows.
TEST(PackedRowsForPNG, areTheSameOnAllThreads) {
    constexpr uint32_t beginnings = 1 << 16;
    const auto packAll = [](uint32_t step) {
        std::vector<std::vector<uint8_t>> packed(beginnings);
        for (uint32_t i = 0; i < beginnings; ++i) {
            // With a step of 65,535 the product runs backwards modulo 65,536: 0, 65,535, 65,534
            // and so on. Both threads thus pack all beginnings, but with different rows before
            // each. The largest product still fits into 32 bits.
            const uint32_t beginning = i * step % beginnings;
            const uint8_t a = uint8_t(beginning), b = uint8_t(beginning >> 8);
            // What the row begins with comes again behind other bytes, once from each place.
            const uint8_t row[] = {1,  a,  b,  2,  3,  4,  5,  6,  7,  0,  1,  a,  b,  8,  9,  1,
                                   a,  b,  2,  10, 11, a,  b,  2,  3,  12, 13, 14, 15, 16, 17, 18,
                                   19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33};
            // The result is stored under its beginning and not in the order of the work, so the
            // two threads' lists can be compared entry by entry.
            packed[beginning] = packRowsForPNG({row, sizeof row, 1, 1}).bytes;
        }
        return packed;
    };
    std::vector<std::vector<uint8_t>> forwards, backwards;
    std::thread first([&] { forwards = packAll(1); });
    std::thread second([&] { backwards = packAll(beginnings - 1); });
    // Each thread fills a list of its own, so no lock is needed. Both must have ended before the
    // lists are read.
    first.join();
    second.join();
    // The differences are counted, so that a failure prints one number instead of thousands of
    // lines.
    uint32_t differences = 0;
    for (uint32_t i = 0; i < beginnings; ++i)
        differences += forwards[i] != backwards[i];
    EXPECT_EQ(differences, 0u);
}

} // namespace
