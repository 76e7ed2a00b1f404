// PDF images through the SDK's own filters and the engine's, and images whose rows are kept.
#include "drunvexa/drunvexa.h"

#include "common/libpack/imagecodec.h"
#include "controller/values/edlbuffer.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/messages/abortscope.h"
#include "controller/messages/progressmonitor.h"
#include "controller/streams/tempstore.h"
#include "controller/testerrors.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagewriter.h"
#include "drunvexa/root/imagecache.h"
#include "platform/testhost.h"

#include <gtest/gtest.h>

using namespace DIZ;

namespace {

// Builds tiny images from byte strings, reads their rows back through frames and compares the
// samples with the expected ones. The helpers wrap the bytes in a stream, describe an image of
// three by two pixels over it, and join its rows into a string. GoogleTest makes a new fixture for
// each test, so what one test leaves in the caches of its root isn't there for the next. Where it
// matters whether an object was kept, a test makes a cache of its own over a session and compares
// pointers. The limits of such a cache are read from the environment when it is constructed, so
// they have to be set before.
class PDFImages : public testing::Test {
protected:
    shared_ptr<IInputStream> stream(std::string_view bytes) {
        // The length comes from the view and not from a terminator, so data with zero bytes inside
        // arrive whole.
        return IInputStream::createFromMemory(root.get(), bytes.data(), int64_t(bytes.size()), true, false);
    }
    // Reads from the frame's current row, so it needs a fresh frame to get the whole image: a
    // frame only reads forward.
    static CEDLString rowsOf(IImageFrame& frame) {
        CEDLString rows;
        CEDLBuffer row(frame.getRowBytes());
        for (uint32_t y = 0; y < frame.getHeight(); ++y) {
            frame.readScanLine(row.data(), row.length());
            rows.append(reinterpret_cast<const char*>(row.data()), row.length());
        }
        return rows;
    }
    // Two rows of three pixels.
    shared_ptr<IDOMPDFImage> image(std::string_view data, const IDOMPDFImage::FilterKinds& kinds,
                                   const IDOMPDFImage::DecodeParams& parameters = {},
                                   const CEDLVector<float>& decode = {}, const IDOMPDFImage::ColorKeys& keys = {}) {
        // At 8 bits and one component, a row takes 3 bytes and the image 6, which is why most
        // samples here are six letters.
        return IDOMPDFImage::create(root.get(), stream(data), kinds, parameters, gray, 3, 2, 8, decode, keys);
    }
    // Describes the same image, as the cache wants it.
    IDOMPDFImage::Data record(std::string_view packed, eDOMImageType filter) {
        // sourceSerial keeps its default. A test that evicts the image has to pass the value from
        // this record.
        IDOMPDFImage::Data data;
        data.imageSerial = 1;
        data.stream = stream(packed);
        data.filterKinds = {filter};
        data.space = gray;
        data.width = 3;
        data.height = 2;
        data.bitsPerComponent = 8;
        return data;
    }
    CEDLString rowsOf(const shared_ptr<IDOMImage>& image) { return rowsOf(*image->getImageFrame(root.get())); }

    // The order of these members matters: root is taken from owner, and gray is made with root.
    // They are destroyed the other way round.
    shared_ptr<DrunVexa::IDrunVexa> owner = DrunVexa::IDrunVexa::create();
    shared_ptr<DrunVexa::CDrunVexa> root = DrunVexa::getRoot(owner);
    shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(root.get());
};

TEST_F(PDFImages, plainData) {
    // Without filters, getDecompressedStream() only clones the stream, and the decompressor isn't
    // put in the cache.
    EXPECT_EQ(rowsOf(image("abcdef", {})), "abcdef");
    EXPECT_EQ(rowsOf(image("abc", {})), CEDLString("abc\0\0\0", 6)) << "what is missing is zero";
    // The decode array turns the samples round: 'a' is 0x61, and 0xff - 0x61 = 0x9e.
    EXPECT_EQ(rowsOf(image("abcdef", {}, {}, {1, 0})), "\x9e\x9d\x9c\x9b\x9a\x99");
    // Color keys add an opacity behind each sample: 0 for those from 'b' to 'c', 0xff for the
    // rest, so 6 samples become 12 bytes. The literal is split because a letter such as 'b' behind
    // \xff would be read as another hexadecimal digit.
    EXPECT_EQ(rowsOf(image("abcdef", {}, {}, {}, {'b', 'c'})), CEDLString("a\xff"
                                                                          "b\0c\0d\xff"
                                                                          "e\xff"
                                                                          "f\xff",
                                                                          12));
}

TEST_F(PDFImages, gigabytesOfMissingRowsAreNotMadeUp) {
    const auto frame =
        IDOMPDFImage::create(root.get(), stream("abc"), {}, {}, gray, 3, 2'000'000'000, 8)->getImageFrame(root.get());
    // The data hold exactly the first row. In plainData a missing second row is filled with zeros,
    // but at two billion rows reading it has to fail, or a reader would go through gigabytes of
    // nothing.
    uint8_t row[3];
    frame->readScanLine(row, sizeof row);
    EXPECT_THROW(frame->readScanLine(row, sizeof row), IEDLError);
}

TEST_F(PDFImages, filtersOfTheEngine) {
    // The run, and a literal.
    EXPECT_EQ(rowsOf(image("\xfe"
                           "a\x02"
                           "bcd\x80",
                           {eImageRunLength})),
              "aaabcd");
    const char lzw[] = "\x80\x0b\x60\x50\x22\x0c\x0c\x85\x01"; // -----A---B
    // Nothing is set in these parameters, so getStage() finds each value equal to the usual one,
    // and the filter gets the empty dictionary "<< >>".
    auto parameters = shared_ptr<IDOMPDFImage::IDecodeParams>(new CRCObjectSingle<IDOMPDFImage::FlateLZWParams>);
    // The data unpack to ten samples, but the image ends after six.
    EXPECT_EQ(rowsOf(image({lzw, 9}, {eImageLZW}, {parameters})), "-----A");
    EXPECT_EQ(rowsOf(image({lzw, 9}, {eImageLZW}, {parameters})), "-----A") << "from the cache";
    // The lambda returns 0 when nothing is thrown, so the check fails both for a missing error and
    // for an error without a code.
    EXPECT_NE(0, [&] {
        try {
            // The filters run in the order of the list: LZW gets these bytes first, and run-length
            // would get its result.
            rowsOf(image("\x02zz", {eImageLZW, eImageRunLength}));
        } catch (const IEDLError& error) {
            return error.getErrorCode();
        }
        return 0;
    }());
    // The engine is as good as before.
    EXPECT_EQ(rowsOf(image("\xfb*\x80", {eImageRunLength})), "******");
    root->clearCaches();
    // The other letter shows that these samples were decoded after the clearing and aren't left
    // from the image before. The length byte 0xfb stands for 257 - 251 = 6 copies.
    EXPECT_EQ(rowsOf(image("\xfb+\x80", {eImageRunLength})), "++++++");
}

// A small file may unpack to more than the disk holds.
TEST_F(PDFImages, dataFarBeyondTheLastRowAreNotUnpacked) {
    // The length byte 5 announces 5 + 1 = 6 literal bytes, which are already the whole image.
    CEDLString packed("\x05"
                      "abcdef");
    // Each pair adds 257 - 129 = 128 bytes, so the runs would unpack to 12,800,000 bytes.
    for (int i = 0; i < 100'000; ++i)
        packed.append("\x81z"); // 128 bytes
    const IDOMPDFImage::Data data = record(packed, eImageRunLength);
    const auto unpacked = dynamicCast<IRAInputStream>(root->getImageDecompressor(data)->getDecompressedStream());
    ASSERT_TRUE(unpacked && unpacked->tryOpen());
    // getCost() asks the engine for just 6 bytes. The bound leaves it room to overshoot, but is
    // far below the full 12.8 million.
    EXPECT_LT(unpacked->getLength(), 2'000'000);
    EXPECT_EQ(rowsOf(image(packed, {eImageRunLength})), "abcdef");
}

// Each set bit is a blank row here.
TEST_F(PDFImages, aFewBytesDoNotFillTheDisk) {
    // The budget has to be in place before the engine starts on the data, and it lasts until the
    // end of the test.
    const platform::scoped_environment budget("VEXA_WORK_BUDGET", "10000000");
    // The plain pointer is only for filling in the fields; the shared pointer in decodeParams
    // takes ownership below.
    auto* values = new CRCObjectSingle<IDOMPDFImage::CCITTFaxParams>;
    values->k = -1;
    values->columns = 60'000;
    // 1000 bytes of ones are 8000 blank rows. At 60,000 / 8 = 7500 bytes each, they would unpack
    // to 60,000,000 bytes.
    IDOMPDFImage::Data data = record(CEDLString(1000, '\xff'), eImageCCITT);
    data.decodeParams = {shared_ptr<IDOMPDFImage::IDecodeParams>(values)};
    data.width = 60'000;
    data.bitsPerComponent = 1;
    // 100 rows need 750,000 bytes, so the decoding can stop long before the data end, and the
    // budget isn't reached.
    data.height = 100;
    EXPECT_TRUE(root->getImageDecompressor(data)->getDecompressedStream());
    data.imageSerial = 2;
    // Now the image asks for more rows than the data have, so the height no longer stops the
    // decoding, and the budget must.
    data.height = 1'000'000'000;
    EXPECT_EQ(errorOf([&] { root->getImageDecompressor(data)->getDecompressedStream(); }), errTooMuchWork);
}

// The page places a symbol of 8 by 2 pixels, which is in the globals.
TEST_F(PDFImages, jbig2SymbolsMayLieInTheGlobals) {
    // The length is given because the data contain zeros, at which a plain literal would end.
    const std::string_view globals(
        "\0\0\0\x02\0\0\x01\0\0\0\x19\0\0\x03\xff\xfd\xff\x02\xfe\xfe\xfe\0\0\0\x01\0\0\0\x01"
        "\x7a\xd9\xbc\x45\x27\xff\xac",
        36);
    const std::string_view page(
        "\0\0\0\x01\x30\0\x01\0\0\0\x13\0\0\0\x10\0\0\0\x02\0\0\0\0\0\0\0\0\0\0\0"
        "\0\0\0\x03\x06\x20\x02\x01\0\0\0\x1c\0\0\0\x10\0\0\0\x02\0\0\0\0\0\0\0\0\0\0\x10\0\0\0\x01"
        "\xa8\x14\x7f\xff\xac",
        69);
    // getStage() hands this stream to the engine and names it as /JBIG2Globals in the parameters
    // of the filter.
    const shared_ptr<IDOMPDFImage::IDecodeParams> parameters(
        new CRCObjectSingle<IDOMPDFImage::JBIG2Params>(stream(globals)));
    // 16 pixels of one bit make 2 bytes a row, so the four bytes are both rows.
    EXPECT_EQ(rowsOf(IDOMPDFImage::create(root.get(), stream(page), {eImageJBIG2}, {parameters}, gray, 16, 2, 1)),
              "\xf5\xaf\xfc\x3f");
}

// The rows of a JBIG2 image come only when all have been decoded.
TEST_F(PDFImages, anAbortEndsTheDecodingOfJBIG2AndSpoilsNothing) {
    constexpr uint32_t rows = 0x8000;
    struct CLateAbort : DrunVexa::IAbort {
        uint32_t questions = 0;
        // The answer turns to true at question 16,385 and stays so. The abort thus comes in the
        // middle of the work and not before it.
        bool isAborted() override { return ++questions > rows / 2; }
    };
    const std::string_view page("\0\0\0\x01\x30\0\x01\0\0\0\x13\0\0\0\x08\0\0\x80\0\0\0\0\0\0\0\0\0\0\0\0"
                                "\0\0\0\x02\x26\0\x01\0\0\0\x1c\0\0\0\x08\0\0\x80\0\0\0\0\0\0\0\0\0\0"
                                "\0\x03\xff\xfd\xff\x02\xfe\xfe\xfe\xff\xac",
                                69);
    const auto read = [&] {
        return rowsOf(IDOMPDFImage::create(root.get(), stream(page), {eImageJBIG2}, {}, gray, 8, rows, 1));
    };
    {
        // The scope ends with the block, so the second read below runs without the abort.
        const DrunVexa::CAbortScope scope(shared_ptr<DrunVexa::IAbort>(new CRCObjectSingle<CLateAbort>));
        EXPECT_EQ(errorOf(read), errAborted);
    }
    // A row is one byte, hence as many bytes as rows. The decompressor stores its result only
    // after the engine has returned, so an aborted attempt leaves no half image for this read to
    // find.
    EXPECT_EQ(read().length(), rows);
}

// What precedes the damage is shown, and of fax data with end-of-line codes also what follows it.
TEST_F(PDFImages, damagedDataCountUpToTheDamage) {
    const auto fax = [&](std::string_view data, int32_t k) {
        auto* values = new CRCObjectSingle<IDOMPDFImage::CCITTFaxParams>;
        const shared_ptr<IDOMPDFImage::IDecodeParams> parameters(values);
        // A negative k means purely two-dimensional coding, where a row is coded against the one
        // above. With 0, each row stands on its own, so the decoder can go on at the next
        // end-of-line code.
        values->k = k;
        values->columns = 8;
        // The image has three rows of one byte. BlackIs1 keeps its default, so a white row is
        // 0xff, and a row that was lost shows as zero.
        return rowsOf(
            IDOMPDFImage::create(root.get(), stream(data), {eImageCCITT}, {parameters}, gray, 8, 3, 1, {}, {}));
    };
    // Vertical codes for a white row, and then zeros.
    EXPECT_EQ(fax(std::string_view("\x80\0\0\0\0\0\0\0\0", 9), -1), CEDLString("\xff\0\0", 3));
    // White rows of eight pixels behind their end-of-line codes; the second has a code that doesn't exist.
    EXPECT_EQ(fax(std::string_view("\x00\x19\x80\x10\x08\x00\x19\x80\x00\x00\x00\x00", 12), 0), "\xff\xff\xff");
}

// Some writers name predictors and row filters that don't exist. Whoever decodes the image takes its samples as they
// are.
TEST_F(PDFImages, unknownPredictorsAreIgnored) {
    const std::string_view plain("\x78\x9c\x4b\x4c\x4a\x4e\x49\x4d\x03\x00\x08\x1e\x02\x56", 14); // abcdef
    const std::string_view rows("\x78\x9c\x63\x4f\x4c\x4a\x66\x62"
                                "\x60\x60\x00\x00\x07\x2a\x01\x30",
                                16); // filter 7 over "abc", and a row that is equal to the one above
    // Predictors 0 and 3 don't exist, so the unpacked bytes are the samples. 15 does exist: there
    // each row starts with a byte for its filter, and only the unknown filter 7 is passed over.
    const struct {
        int32_t predictor;
        std::string_view data, samples;
    } cases[] = {{0, plain, "abcdef"}, {3, plain, "abcdef"}, {15, rows, "abcabc"}};
    // An empty value leaves Flate to the SDK's own decoder, and "1" sends it to the engine. Both
    // must give the same samples.
    for (const char* engine : {"", "1"}) {
        const platform::scoped_environment setting("DV_USE_INTERPRETER_FOR_FLATE", engine);
        for (const auto& c : cases) {
            auto* values = new CRCObjectSingle<IDOMPDFImage::FlateLZWParams>;
            const shared_ptr<IDOMPDFImage::IDecodeParams> parameters(values);
            values->predictor = c.predictor;
            // The predictor needs the true row length: with 3 columns, it takes 1 + 3 bytes for
            // each row.
            values->columns = 3;
            EXPECT_EQ(rowsOf(image(c.data, {eImageFlate}, {parameters})), c.samples) << c.predictor << engine;
        }
    }
}

// Flate data is decoded anew for each reader, by the SDK itself, unless the environment says otherwise.
TEST_F(PDFImages, flateVariables) {
    const std::string_view packed("\x78\x9c\x4b\x4c\x4a\x4e\x49\x4d\x03\x00\x08\x1e\x02\x56", 14); // abcdef
    const IDOMPDFImage::Data data = record(packed, eImageFlate);
    // A cache of its own allows comparing the decompressors themselves, which samples alone can't
    // tell apart.
    DrunVexa::CImageCache cache(root->createSession());
    // Both results live until the comparison is done, so a second decompressor can't get the
    // address of the first and pass for it.
    const auto isKept = [&] { return cache.getImageDecompressor(data) == cache.getImageDecompressor(data); };
    EXPECT_FALSE(isKept());
    for (const char* variable : {"DV_SHOULD_CACHE_FLATE", "DV_USE_INTERPRETER_FOR_FLATE"}) {
        // These variables are read at each request, so they act on a cache that already exists,
        // unlike the limits.
        const platform::scoped_environment setting(variable, "1");
        EXPECT_TRUE(isKept()) << variable;
        EXPECT_EQ(rowsOf(image(packed, {eImageFlate})), "abcdef") << variable;
        // Without this, the second variable could be tested on the decompressor and the data that
        // the first one left behind.
        cache.clear();
        root->clearCaches();
    }
}

// Every band of a page asks for its images again.
TEST_F(PDFImages, imagesBeyondTheCacheAreDecodedOnceAllTheSame) {
    IDOMPDFImage::Data data = record("\xfb*\x80", eImageRunLength);
    // 2000 by 2000 bytes are 4,000,000, above the limit of 1,048,576, so the decompressor goes to
    // the large images.
    data.width = data.height = 2000;
    const platform::scoped_environment setting("DECOMPRESSOR_CACHE_SIZE_MB", "1");
    DrunVexa::CImageCache cache(root->createSession());
    const auto first = cache.getImageDecompressor(data);
    EXPECT_EQ(cache.getImageDecompressor(data), first);
    cache.evictSourceImages(data.sourceSerial);
    // The variable first still holds the old decompressor, so the new one must have another
    // address.
    EXPECT_NE(cache.getImageDecompressor(data), first) << "its file is closed";

    const auto keep = [&](uint64_t key, int32_t height) {
        // Each request brings a frame that nothing was read from, as getCachedImage() demands.
        const auto plain = IDOMPDFImage::create(root.get(), stream("abc"), {}, {}, gray, 2000, height, 8);
        return cache.getCachedImage(key, plain, plain->getImageFrame(root.get()), false);
    };
    // The cost is 2000 * (2000 + 8) = 4,016,000 with the table of rows, again above the limit. For
    // such images the second request is enough, instead of the usual fifth.
    EXPECT_FALSE(keep(7, 2000)) << "it may be the only band";
    const auto rows = keep(7, 2000);
    EXPECT_TRUE(rows);
    EXPECT_EQ(keep(7, 2000), rows);
    // A null result makes the second request run too. The first is refused for its count, the
    // second for its size: some 4 * 10^12 bytes are beyond the 4 GiB for all large images, and the
    // table of rows isn't even allocated.
    EXPECT_FALSE(keep(8, 2'000'000'000) || keep(8, 2'000'000'000)) << "it could fill the disk";
}

// A sheet of labels shows its designs in turn.
TEST_F(PDFImages, imagesThatComeBackFindRoomInTheCache) {
    const platform::scoped_environment setting("DECOMPRESSOR_CACHE_SIZE_MB", "1");
    DrunVexa::CImageCache cache(root->createSession());
    const auto openInTurn = [&] {
        std::vector<shared_ptr<IPDFImageDecompressor>> opened;
        for (const std::string_view packed : {"\xfb*\x80", "\xfb+\x80", "\xfb-\x80"}) {
            IDOMPDFImage::Data data = record(packed, eImageRunLength);
            // Each image costs 640,000 bytes, so the limit of 1,048,576 holds one of them but not
            // two.
            data.width = data.height = 800;
            opened.push_back(cache.getImageDecompressor(data));
        }
        return opened;
    };
    // The first round is opened before the second. In the second, an image that was dropped is
    // already known in m_seen, so insertImage() raises the limit by its cost: 1,688,576 for one,
    // 2,328,576 for two, which holds all three.
    const auto first = openInTurn(), second = openInTurn();
    EXPECT_NE(second, first) << "they may have been needed only once";
    EXPECT_EQ(openInTurn(), second);
}

// The page is drawn all the same, and its other temporary files find room.
TEST_F(PDFImages, largeImagesLeaveHalfOfTheDisk) {
    const platform::scoped_environment setting("DECOMPRESSOR_CACHE_SIZE_MB", "1");
    const auto session = root->createSession();
    // Of 14 << 20 = 14,680,064 bytes, half is 7,340,032. That is the most large images may take
    // while nothing is promised.
    session->setTempStoreParameters(1 << 20, 14 << 20, 0);
    DrunVexa::CImageCache cache(session);
    const auto keep = [&](uint64_t key, int32_t height) {
        const auto plain = IDOMPDFImage::create(root.get(), stream("abc"), {}, {}, gray, 2000, height, 8);
        return cache.getCachedImage(key, plain, plain->getImageFrame(root.get()), true);
    };
    // 4000 * 2008 = 8,032,000 bytes are more than that half.
    EXPECT_FALSE(keep(1, 4000));
    const auto first = keep(2, 2000);
    EXPECT_TRUE(first);
    // The first image has promised 4,016,000 bytes and written none of them. Half of the remaining
    // 10,664,064 is 5,332,032, which is still enough for one more.
    const auto second = keep(3, 2000);
    EXPECT_TRUE(second);
    // Two promises leave 6,648,064 bytes, and half of these, 3,324,032, is too little. The
    // promises last as long as the images, so first and second must stay alive up to here.
    EXPECT_FALSE(keep(4, 2000)) << "the others will need the room";
    EXPECT_NE(keep(2, 2000), first) << "both together are too large";
}

// Its space and depth come from the data.
TEST_F(PDFImages, jpeg2000) {
    static constexpr uint8_t file[] = {
        // abc, def
        0x00, 0x00, 0x00, 0x0c, 0x6a, 0x50, 0x20, 0x20, 0x0d, 0x0a, 0x87, 0x0a, 0x00, 0x00, 0x00, 0x14, 0x66, 0x74,
        0x79, 0x70, 0x6a, 0x70, 0x32, 0x20, 0x00, 0x00, 0x00, 0x00, 0x6a, 0x70, 0x32, 0x20, 0x00, 0x00, 0x00, 0x2d,
        0x6a, 0x70, 0x32, 0x68, 0x00, 0x00, 0x00, 0x16, 0x69, 0x68, 0x64, 0x72, 0x00, 0x00, 0x00, 0x02, 0x00, 0x00,
        0x00, 0x03, 0x00, 0x01, 0x07, 0x07, 0x00, 0x00, 0x00, 0x00, 0x00, 0x0f, 0x63, 0x6f, 0x6c, 0x72, 0x01, 0x00,
        0x00, 0x00, 0x00, 0x00, 0x11, 0x00, 0x00, 0x00, 0x88, 0x6a, 0x70, 0x32, 0x63, 0xff, 0x4f, 0xff, 0x51, 0x00,
        0x29, 0x00, 0x00, 0x00, 0x00, 0x00, 0x03, 0x00, 0x00, 0x00, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
        0x00, 0x00, 0x00, 0x00, 0x03, 0x00, 0x00, 0x00, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
        0x01, 0x07, 0x01, 0x01, 0xff, 0x52, 0x00, 0x0c, 0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x04, 0x04, 0x00, 0x01,
        0xff, 0x5c, 0x00, 0x04, 0x40, 0x40, 0xff, 0x64, 0x00, 0x25, 0x00, 0x01, 0x43, 0x72, 0x65, 0x61, 0x74, 0x65,
        0x64, 0x20, 0x62, 0x79, 0x20, 0x4f, 0x70, 0x65, 0x6e, 0x4a, 0x50, 0x45, 0x47, 0x20, 0x76, 0x65, 0x72, 0x73,
        0x69, 0x6f, 0x6e, 0x20, 0x32, 0x2e, 0x35, 0x2e, 0x30, 0xff, 0x90, 0x00, 0x0a, 0x00, 0x00, 0x00, 0x00, 0x00,
        0x16, 0x00, 0x01, 0xff, 0x93, 0xc3, 0xe7, 0x0a, 0x08, 0x90, 0x3c, 0xd5, 0xbf, 0xff, 0xd9,
    };
    const std::string_view data(reinterpret_cast<const char*>(file), sizeof file);
    // Without a space and with a depth of 0, the decompressor has to take both from the data,
    // through readJPXInfo().
    auto image = IDOMPDFImage::create(root.get(), stream(data), {eImageJPX}, {}, nullptr, 3, 2, 0);
    EXPECT_EQ(image->getColorSpace(root.get())->getColorSpaceType(), eColorSpaceDeviceGray);
    EXPECT_EQ(rowsOf(image), "abcdef");
    // The last argument promises an opacity in the data, so each sample is followed by one.
    EXPECT_EQ(rowsOf(IDOMPDFImage::create(root.get(), stream(data), {eImageJPX}, {}, gray, 3, 2, 8, {}, {}, 1)),
              "a\xff"
              "b\xff"
              "c\xff"
              "d\xff"
              "e\xff"
              "f\xff")
        << "an image without the opacity that it promises is opaque";

    std::string broken(data); // Its colour space is a profile that makes no sense.
    // The byte right behind the four letters of the box type tells how the box describes its
    // space.
    broken[broken.find("colr") + 4] = 2;
    image = IDOMPDFImage::create(root.get(), stream(broken), {eImageJPX}, {}, nullptr, 3, 2, 0);
    EXPECT_EQ(image->getColorSpace(root.get())->getColorSpaceType(), eColorSpaceDeviceGray);
    EXPECT_EQ(rowsOf(image), "abcdef");
}

// Pixels "a" and "b" with the opacities "y" and "z", which a common subsampling spreads over 4 by 2 pixels.
TEST_F(PDFImages, opacityOfSubsampledJpeg2000) {
    static constexpr uint8_t codestream[] = {
        0xff, 0x4f, 0xff, 0x51, 0x00, 0x2c, 0x00, 0x00, 0x00, 0x00, 0x00, 0x04, 0x00, 0x00, 0x00, 0x02,
        0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x04, 0x00, 0x00, 0x00, 0x02,
        0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x02, 0x07, 0x02, 0x02, 0x07, 0x02, 0x02,
        0xff, 0x52, 0x00, 0x0c, 0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x04, 0x04, 0x00, 0x01, 0xff, 0x5c,
        0x00, 0x04, 0x40, 0x40, 0xff, 0x90, 0x00, 0x0a, 0x00, 0x00, 0x00, 0x00, 0x00, 0x18, 0x00, 0x01,
        0xff, 0x93, 0xc3, 0xe7, 0x04, 0x08, 0x5b, 0xc0, 0xf8, 0x42, 0x08, 0x4f, 0xff, 0xd9,
    };
    const std::string_view data(reinterpret_cast<const char*>(codestream), sizeof codestream);
    // Only the size in the dictionary differs between the two calls; the data are the same.
    const auto rows = [&](int32_t width, int32_t height) {
        return rowsOf(
            IDOMPDFImage::create(root.get(), stream(data), {eImageJPX}, {}, gray, width, height, 8, {}, {}, 1));
    };
    EXPECT_EQ(rows(2, 1), "aybz");
    // Each pixel with its opacity appears twice in a row, and the row "ayaybzbz" appears twice.
    EXPECT_EQ(rows(4, 2), "ayaybzbzayaybzbz");
}

TEST_F(PDFImages, cachedRows) {
    auto cached = IDOMCachedImage::create(root.get(), image("abcdef", {}), true, true);
    auto frame = cached->getImageFrame(root.get());
    // Starting at the second row leaves CCachedImage to store the first on the way, or to come
    // back for it with a new frame if the frame could jump over it. The full reads below need
    // both.
    frame->skipScanLines(1);
    CEDLBuffer row(3);
    frame->readScanLine(row.data(), 3);
    EXPECT_EQ(CEDLString(row.begin(), row.end()), "def");
    EXPECT_EQ(rowsOf(cached), "abcdef");
    EXPECT_EQ(rowsOf(cached), "abcdef");
    // Kept rows are dropped for whatever serial is given, since only decompressors know their
    // source. The image must be able to decode them again.
    root->evictSourceImages(7);
    EXPECT_EQ(rowsOf(cached), "abcdef");
}

// Rows that follow the damage would be shown in the place of others.
TEST_F(PDFImages, cachedRowsEndAtTheDamageEachTimeTheyAreRead) {
    const std::string_view rows("\4\0\x40"
                                "abc"
                                "\2\0\x1Ex"
                                "\4\0\x40"
                                "def",
                                16);
    const auto source = IDOMPCLImage::create(root.get(), stream(rows), gray, 8, 3, 3, 1, IDOMPCLImage::eDeltaRow);
    const auto cached = IDOMCachedImage::create(root.get(), source, true, true);
    // The first pass meets the damage while decoding. Later ones get the first row from the store
    // and are stopped by m_firstLostRow without trying again.
    for (int time = 0; time < 3; ++time) {
        const auto frame = cached->getImageFrame(root.get());
        uint8_t row[3];
        frame->readScanLine(row, sizeof row);
        EXPECT_EQ(std::string(row, row + 3), "abc");
        // Were the frame allowed to go on, "def" from the third row would come back here as the
        // second.
        EXPECT_THROW(frame->readScanLine(row, sizeof row), IEDLError) << time;
    }
}

// A picture ends for its readers where rows are missing, but not where it is in doubt.
TEST_F(PDFImages, cachedRowsAboveMissingOnesAreStillShown) {
    const std::string_view packed("\x78\x01\1\3\0\xFC\xFF"
                                  "abc"
                                  "\0\0\0\0", // a wrong checksum
                                  14);
    const auto cached = IDOMCachedImage::create(root.get(), image(packed, {eImageFlate}), true, true);
    // The second pass reads stored rows, so its losses come from the record kept for each row and
    // not from decoding.
    for (int time = 0; time < 2; ++time) {
        CLossReport losses;
        const CLossScope scope(&losses);
        const auto frame = cached->getImageFrame(root.get());
        uint8_t row[3];
        const uint64_t before = countReportedLosses(lossImageInPart);
        frame->readScanLine(row, sizeof row);
        EXPECT_EQ(losses.describe().size(), 1u) << time;
        // The wrong checksum puts the first row in doubt, but it is there. Counting it as missing
        // would end the picture above it.
        EXPECT_EQ(countReportedLosses(lossImageInPart), before) << time;
        frame->readScanLine(row, sizeof row);
        // The data have only three bytes for six samples, so the second row is missing and adds a
        // loss of its own.
        EXPECT_EQ(losses.describe().size(), 2u) << time;
    }
}

// Bands that get their rows from the cache must not hide what the others would tell.
TEST_F(PDFImages, damageInCachedRowsIsToldEachTimeTheyAreRead) {
    std::string noise;
    // The unsigned product wraps around and its top byte is taken, which gives the same noise on
    // each run.
    for (uint32_t i = 0; i < 8 * 64; ++i)
        noise += char(i * i * 2654435761u >> 24);
    const auto plain = IDOMPDFImage::create(root.get(), stream(noise), {}, {}, gray, 8, 64, 8);
    const auto file = root->getTempStore()->createReaderWriter();
    writeImageFrameAsJPEG(root, plain->getImageFrame(root.get()), file, 5);
    CEDLString bytes;
    ASSERT_TRUE(IInputStream::readAllToString(file, bytes));
    // The place is halfway between the start of the scan and the end of the file, so the marker
    // lands among the coded samples and not in the headers. With the scan at 200 of 600 bytes, it
    // would be 300 + 100 = 400.
    bytes.insert(bytes.size() / 2 + bytes.find("\xFF\xDA") / 2, "\xFF\xD3"); // a restart out of place
    const auto cached =
        IDOMCachedImage::create(root.get(), IDOMJPEGImage::create(root.get(), stream(bytes)), true, true);
    // The first pass decodes and the second reads what was kept; both must report the damage.
    for (int time = 0; time < 2; ++time) {
        CLossReport losses;
        const CLossScope scope(&losses);
        (void)rowsOf(cached);
        EXPECT_EQ(losses.describe().size(), 1u) << time;
    }
    CLossReport losses;
    const CLossScope scope(&losses);
    const auto frame = cached->getImageFrame(root.get());
    CEDLBuffer row(frame->getRowBytes());
    frame->readScanLine(row.data(), row.length());
    // One row of 64 has been read, so passing over 62 leaves just the last.
    frame->skipScanLines(frame->getHeight() - 2);
    EXPECT_TRUE(losses.describe().empty());
    // readScanLine() is told how many rows were passed over and reports their losses with those of
    // the row itself, here from the second row to the last.
    frame->readScanLine(row.data(), row.length());
    EXPECT_EQ(losses.describe().size(), 1u) << "of the rows that were passed over";
}

} // namespace
