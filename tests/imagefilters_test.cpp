// Image filters as PostScript programs use them: over procedures that cut the data anywhere, and over TIFF files.
#include "psinstance.h"

#include "platform/testhost.h"

#include <gtest/gtest.h>
#include <tiffio.h>

#include <cstring>
#include <filesystem>
#include <unistd.h>

namespace {

// Turns raw bytes into a PostScript hex string literal, so that zeros, parentheses and backslashes
// can stand in a job's text. The loop variable is unsigned because a negative char would index
// before the start of the digit table.
std::string hexString(const std::string& bytes) {
    std::string text = "<";
    for (const unsigned char byte : bytes)
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text + ">";
}

// PostScript definitions put in front of most jobs. readall returns at most 60000 bytes and drops
// the end-of-file flag, so images here stay at 57600 bytes or less. encoded closes the encoder
// before the file under it, since closing the encoder writes the last of its data. pieces leaves a
// procedure that hands out the string bit by bit; once nothing is left, size falls to 0 and the
// empty string it returns marks the end of data. Its state is in the names rest and size, so one
// such procedure can be in use at a time.
const std::string tools = R"(
    /readall { 60000 string readstring pop } def
    /encoded { % samples params filter encoded string
        (%ram%data) (w) file dup 4 2 roll filter dup 4 -1 roll writestring closefile closefile
        (%ram%data) (r) file readall
    } def
    /pieces { % string size pieces procedure
        /size exch def /rest exch def
        { rest length size lt { /size rest length def } if
          rest 0 size getinterval /rest rest size rest length size sub getinterval def }
    } def
    /flat 57600 string def
    /busy 57600 string def 0 1 57599 { busy exch dup 999 mod dup mul 97 idiv 255 and put } for
)";

// The rows decoded from one whole string are the reference, not the original image, because DCT
// loses detail. Decoding is then repeated from procedures that deliver 1, 7 or 4096 bytes a call;
// two images times three sizes give the six words expected.
TEST(ImageFilters, rowsDoNotDependOnHowTheInputIsCut) {
    // Every codec describes an image of exactly 57600 bytes, the length of flat and busy: 160 *
    // 120 * 3 for the colour image, and 480 * 960 / 8 and 4800 * 96 / 8 for those of one bit a
    // pixel.
    const char* const codecs[] = {
        "/params << /Columns 160 /Rows 120 /Colors 3 >> def /encoder /DCTEncode def /decoder /DCTDecode def",
        "/params << /Columns 480 /Rows 960 /K -1 >> def /encoder /CCITTFaxEncode def /decoder /CCITTFaxDecode def",
        "/params << /Columns 4800 /Rows 96 /K 2 /EndOfLine true >> def "
        "/encoder /CCITTFaxEncode def /decoder /CCITTFaxDecode def",
    };
    PsInstance instance("");
    for (const char* codec : codecs) {
        instance.runJob(tools + codec + R"(
            [ flat busy 0 57600 getinterval ] {
                params encoder encoded /data exch def
                data params decoder filter readall /whole exch def
                [ 1 7 4096 ] { data exch pieces params decoder filter readall whole eq =print } forall
            } forall)");
        EXPECT_EQ(instance.takeOutput(), "truetruetruetruetruetrue") << codec;
    }
}

// Each odd marker segment must be ignored by the default decoder and refused with its own message
// under /Picky 1.
TEST(ImageFilters, onlyAPickyJPEGDecoderRefusesOddSegments) {
    const struct {
        const char *segment, *message;
    } cases[] = {
        {"<ffe0 0010 4a46494600 0200 00 0001 0001 0000>", "Wrong JPEG major version number"},
        {"<ffee 000e 41646f6265 0064 0000 0001 00>", "Non-zero flags1 in Adobe APPE marker"},
        {"<ffee 000e 41646f6265 0064 0000 0000 02>", "Bad color transform code in Adobe APPE marker"},
    };
    PsInstance instance("");
    for (const auto& c : cases) {
        // The segment goes in right after the two bytes ffd8 that start a JPEG stream, and the
        // rest of the plain stream follows. The 64 printed first shows that the image of 8 by 8
        // still decodes in full; only then does the picky decoder get the same data.
        instance.runJob(tools + "/segment " + c.segment + R"( def
            /plain 64 string << /Columns 8 /Rows 8 /Colors 1 >> /DCTEncode encoded def
            /data plain length segment length add string def
            data 0 <ffd8> putinterval data 2 segment putinterval
            data segment length 2 add plain 2 plain length 2 sub getinterval putinterval
            data /DCTDecode filter readall length =
            { data << /Picky 1 >> /DCTDecode filter readall } stopped pop $error /errorinfo get 1 get =)");
        EXPECT_EQ(instance.takeOutput(), std::string("64\n") + c.message + "\n");
    }
    // Here the streams themselves are at fault. Three components of 4 by 1 samples make 12 blocks
    // in a group, above the 10 that baseline JPEG allows, so the encoder needs /Relax to write
    // them at all. The second stream is overwritten at offset 9000, so busy is used to keep it
    // longer than that: a flat image would compress to far less.
    instance.runJob(tools + R"(
        /refusal { << /Picky 1 >> /DCTDecode filter { readall } stopped pop $error /errorinfo get 1 get = } def
        /sampling << /Columns 8 /Rows 8 /Colors 3 /HSamples [4 4 4] /VSamples [1 1 1] /Relax 1 >> def
        busy 0 192 getinterval sampling /DCTEncode encoded refusal
        /data busy << /Columns 240 /Rows 240 /Colors 1 >> /DCTEncode encoded def
        data 9000 <00000000001234567654> putinterval data refusal)");
    EXPECT_EQ(instance.takeOutput(), "Non-baseline sampling factors\nBad compressed data\n");
}

// Each component may have one to four samples for every four pixels, across and down.
TEST(ImageFilters, jpegComponentsMayBeReducedInAnyWay) {
    // Without /Relax the products of HSamples and VSamples may add up to 10 at most: [4 3 1]
    // across gives 8 and passes, while [4 4 4] gives 12 and ends in rangecheck.
    const struct {
        const char *params, *result;
    } cases[] = {
        {"/HSamples [2 1 1] /VSamples [2 1 1]", "true"},
        {"/HSamples [2 1 1] /VSamples [2 1 1] /Blend 1", "true"},
        {"/HSamples [3 2 1] /VSamples [1 1 1]", "true"},
        {"/HSamples [4 3 1] /VSamples [1 1 1] /Blend 1", "true"},
        {"/HSamples [1 1 1] /VSamples [4 3 2]", "true"},
        {"/HSamples [4 4 4] /VSamples [1 1 1]", "rangecheck"},
        {"/HSamples [4 4 4] /VSamples [1 1 1] /Relax 1", "true"},
        {"/HSamples [4 1 3] /VSamples [4 3 1] /Relax 1", "true"},
    };
    PsInstance instance("");
    for (const auto& c : cases) {
        // A slope in every component, in a size that no block or group fits.
        instance.runJob(tools + R"(
            /w 101 def /h 67 def /slope w h mul 3 mul string def
            0 1 h 1 sub { /y exch def 0 1 w 1 sub { /x exch def /i y w mul x add 3 mul def
                slope i x 2 mul put slope i 1 add y 3 mul put slope i 2 add x y add put } for } for
            { slope << /Columns w /Rows h /Colors 3 /QFactor 0.1 )" +
                        std::string(c.params) + R"( >> /DCTEncode encoded /DCTDecode filter readall } stopped
            { $error /errorname get =print } {
                /back exch def true
                0 1 slope length 1 sub { dup back exch get exch slope exch get sub abs 12 le and } for =print
            } ifelse)");
        EXPECT_EQ(instance.takeOutput(), c.result) << c.params;
    }
}

// Readers learn the colour transform from the marker, by the codes that all of them know.
TEST(ImageFilters, jpegEncoderNamesItsColourTransform) {
    // The 12 sample bytes suit every case, as 4 rows of 3 colours or 3 rows of 4. Three colours
    // are transformed by default and four are not. The code in the marker is not simply the
    // parameter: /ColorTransform 1 with four colours is written as 2.
    const struct {
        const char *params, *code;
    } cases[] = {
        {"/Rows 4 /Colors 3", "1"},
        {"/Rows 4 /Colors 3 /ColorTransform 0", "0"},
        {"/Rows 3 /Colors 4", "0"},
        {"/Rows 3 /Colors 4 /ColorTransform 1", "2"},
        {"/Rows 4 /Colors 3 /NoMarker true", "none"},
    };
    PsInstance instance("");
    for (const auto& c : cases) {
        // After a match, search leaves the text behind "Adobe" under two strings that are popped.
        // That text holds a version and two flag words of 2 bytes each, so the transform code is
        // at index 6. Without the marker, search leaves only the original string, which is
        // replaced by "none".
        instance.runJob(tools + "12 string << /Columns 1 " + c.params +
                        " >> /DCTEncode encoded (Adobe) search { pop pop 6 get } { pop (none) } ifelse =print");
        EXPECT_EQ(instance.takeOutput(), c.code) << c.params;
    }
}

// A job's own tables need codes for what is in the image, and for nothing else.
TEST(ImageFilters, jpegEncoderRefusesMissingHuffmanCodes) {
    // Each table is 16 counts, of the codes with 1 to 16 bits, followed by the symbols. The first
    // DC table thus has one code each of 1, 2 and 3 bits, for the size categories 0, 3 and 4.
    const struct {
        const char *dc, *ac, *result;
    } cases[] = {
        {"<01010100000000000000000000000000 000304>", "<01000000000000000000000000000000 00>", "gray"},
        {"<01000000000000000000000000000000 00>", "<01000000000000000000000000000000 00>", "Invalid DC Huffman table"},
        {"<01010100000000000000000000000000 000304>", "<01000000000000000000000000000000 01>",
         "Invalid AC Huffman table"},
    };
    PsInstance instance("");
    for (const auto& c : cases) {
        // A flat block of 140 lies 12 above the middle value 128, so its DC coefficient is 8 * 12
        // = 96 before quantisation and every AC coefficient is 0. The block therefore needs a DC
        // category other than 0, and from the AC table just symbol 00, the end of block. The
        // second case lacks the former and the third the latter.
        instance.runJob(tools +
                        "/gray 64 string def 0 1 63 { gray exch 140 put } for "
                        "{ gray << /Columns 8 /Rows 8 /Colors 1 /HuffTables [" +
                        c.dc + c.ac +
                        "] >> /DCTEncode encoded /DCTDecode filter readall gray eq { (gray) } { (wrong) } ifelse } "
                        "stopped { $error /errorinfo get 1 get } if =print");
        EXPECT_EQ(instance.takeOutput(), c.result);
    }
}

// Describes one TIFF file for makeTIFF to write and expectedSamples to predict. The tests fill it
// by position, so the order of the fields matters; those with defaults come last and may be left
// out.
struct TIFFLayout {
    const char* mode; // of libtiff: the byte order
    uint16_t compression, photometric, samples, bits, planar;
    uint32_t rowsPerStrip;
    // 1 means no prediction; 2 stores each sample as the difference from the one to its left.
    uint16_t predictor = 1;
    uint16_t extraSamples = 0;
    uint32_t faxOptions = 0;
    uint16_t fillOrder = FILLORDER_MSB2LSB;

    // Samples of 1 bit count as whole bytes here, which works because such layouts have a single
    // sample per pixel and are copied unchanged.
    size_t sampleBytes() const { return bits == 16 ? 2 : 1; }
};
// A width of 24 fills 3 whole bytes at 1 bit a pixel, so no row has padding. A height of 5 leaves
// a shorter last strip when strips have 2 or 3 rows.
constexpr uint32_t width = 24, height = 5;

// Lets libtiff write the file and returns its bytes. The samples come interleaved by pixel, top
// row first, with 16-bit values in the byte order of the host. The process number in the path
// keeps test processes that run side by side apart; within one process the name is used again, so
// each call removes its file.
std::string makeTIFF(const TIFFLayout& layout, const std::string& samples) {
    const std::string path = std::filesystem::temp_directory_path() / ("vexa-tiff-" + std::to_string(getpid()));
    TIFF* tiff = TIFFOpen(path.c_str(), layout.mode);
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, layout.bits);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, layout.samples);
    // This has to come before the predictor and the fax options, because libtiff knows those tags
    // only once their codec has been chosen.
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, layout.compression);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, layout.photometric);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, layout.planar);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, layout.rowsPerStrip);
    if (layout.predictor != 1)
        TIFFSetField(tiff, TIFFTAG_PREDICTOR, layout.predictor);
    // The tag takes a count and a pointer to that many values. There is one value here, so a
    // layout can have no more than one extra sample.
    if (const uint16_t alpha = EXTRASAMPLE_UNASSALPHA; layout.extraSamples)
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, layout.extraSamples, &alpha);
    if (layout.fillOrder != FILLORDER_MSB2LSB)
        TIFFSetField(tiff, TIFFTAG_FILLORDER, layout.fillOrder);
    if (layout.faxOptions)
        TIFFSetField(tiff, TIFFTAG_GROUP3OPTIONS, layout.faxOptions);
    if (layout.photometric == PHOTOMETRIC_PALETTE) {
        // libtiff reads two to the power of BitsPerSample entries from each array, so these two
        // entries serve only 1-bit images. Colours have 16 bits, of which the test expects the
        // high byte back.
        uint16_t red[] = {0x1100, 0x4400}, green[] = {0x2200, 0x5500}, blue[] = {0x3300, 0x6600};
        TIFFSetField(tiff, TIFFTAG_COLORMAP, red, green, blue);
    }
    const size_t planes = layout.planar == PLANARCONFIG_SEPARATE ? layout.samples : 1;
    const size_t rowBytes = samples.size() / height;
    // With separate planes, all rows of one plane are written before the next plane begins, and
    // each row picks out every planes-th sample: for 8-bit RGB, plane 1 takes bytes 1, 4, 7 and so
    // on. Otherwise there is one pass that copies entire rows.
    for (size_t plane = 0; plane < planes; ++plane) {
        for (uint32_t y = 0; y < height; ++y) {
            std::string row;
            for (size_t i = plane * layout.sampleBytes(); i < rowBytes; i += planes * layout.sampleBytes())
                row += samples.substr(y * rowBytes + i, layout.sampleBytes());
            TIFFWriteScanline(tiff, row.data(), y, uint16_t(plane));
        }
    }
    // Closing writes the last strip and the directory, so the file can't be read back earlier.
    TIFFClose(tiff);
    const std::string bytes = platform::read_bytes(path);
    std::filesystem::remove(path);
    return bytes;
}

// The samples that a reader who knows only the photometric kind expects, with the high byte of each first.
std::string expectedSamples(const TIFFLayout& layout, const std::string& written) {
    std::string expected;
    const size_t size = layout.sampleBytes();
    for (size_t i = 0; i < written.size() / size; ++i) {
        // Extra samples come last in a pixel and are dropped: with 4 samples of which 1 is extra,
        // positions 0 to 2 stay. The inner loop turns the bytes of each sample round, which puts
        // the high byte first on a little-endian host.
        if (i % layout.samples < size_t(layout.samples - layout.extraSamples))
            for (size_t byte = size; byte-- > 0;)
                expected += written[i * size + byte];
    }
    return expected;
}

// Gives PostScript text that leaves the decoding file on the operand stack and the dictionary in
// params, where the filter puts what it learns about the image. The reusable stream makes the data
// positionable, which TIFF needs because its directory and strips are found by offset.
std::string openTIFF(const std::string& bytes) {
    return "/params 8 dict def " + hexString(bytes) + " << >> /ReusableStreamDecode filter params /TIFFDecode filter ";
}

TEST(ImageFilters, tiffFilesGiveTheirSamples) {
    // The layouts vary byte order, compression, planes, predictor, depth, fill order and strip
    // height, so that strips of unequal length and rows joined from several planes are covered
    // too.
    const TIFFLayout layouts[] = {
        {"wl", COMPRESSION_NONE, PHOTOMETRIC_MINISBLACK, 1, 8, PLANARCONFIG_CONTIG, 2},
        {"wb", COMPRESSION_PACKBITS, PHOTOMETRIC_SEPARATED, 4, 8, PLANARCONFIG_CONTIG, 3},
        {"wl", COMPRESSION_LZW, PHOTOMETRIC_RGB, 3, 8, PLANARCONFIG_CONTIG, 5, 2},
        {"wb", COMPRESSION_LZW, PHOTOMETRIC_RGB, 3, 8, PLANARCONFIG_SEPARATE, 2, 2},
        {"wl", COMPRESSION_CCITTRLE, PHOTOMETRIC_MINISWHITE, 1, 1, PLANARCONFIG_CONTIG, 5},
        {"wl", COMPRESSION_CCITTFAX3, PHOTOMETRIC_MINISWHITE, 1, 1, PLANARCONFIG_CONTIG, 5},
        {"wl", COMPRESSION_CCITTFAX4, PHOTOMETRIC_MINISWHITE, 1, 1, PLANARCONFIG_CONTIG, 2},
        {"wl", COMPRESSION_CCITTFAX3, PHOTOMETRIC_MINISWHITE, 1, 1, PLANARCONFIG_CONTIG, 5, 1, 0,
         GROUP3OPT_2DENCODING | GROUP3OPT_FILLBITS},
        {"wl", COMPRESSION_CCITTFAX4, PHOTOMETRIC_MINISWHITE, 1, 1, PLANARCONFIG_CONTIG, 5, 1, 0, 0, FILLORDER_LSB2MSB},
        {"wl", COMPRESSION_NONE, PHOTOMETRIC_PALETTE, 1, 1, PLANARCONFIG_CONTIG, 5},
        {"wl", COMPRESSION_LZW, PHOTOMETRIC_RGB, 3, 16, PLANARCONFIG_CONTIG, 5, 2},
        {"wb", COMPRESSION_NONE, PHOTOMETRIC_RGB, 4, 8, PLANARCONFIG_CONTIG, 2, 1, 1},
        {"wl", COMPRESSION_PACKBITS, PHOTOMETRIC_RGB, 4, 16, PLANARCONFIG_SEPARATE, 2, 1, 1},
    };
    PsInstance instance("");
    for (const TIFFLayout& layout : layouts) {
        // Multiplying before dividing by 8 keeps the 1-bit size right: 24 * 5 * 1 * 1 / 8 is 15
        // bytes.
        std::string samples(width * height * layout.samples * layout.bits / 8, 0);
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = char(i * i / 3);
        const std::string file = makeTIFF(layout, samples);
        // Palette is looked up with where, since params has that key only for palette images; for
        // the others nothing is printed after the photometric number.
        instance.runJob(tools + openTIFF(file) + "readall " + hexString(expectedSamples(layout, samples)) +
                        " eq = params begin Width = Photometric = /Palette where { pop Palette = } if");
        EXPECT_EQ(instance.takeOutput(),
                  "true\n24\n" + std::to_string(layout.photometric) + "\n" +
                      (layout.photometric == PHOTOMETRIC_PALETTE ? "\x11\x22\x33\x44\x55\x66\n" : ""))
            << "compression " << layout.compression;
    }
}

// Puts a value of 4 bytes, or another tag, into an entry of a little-endian file's directory.
void changeEntry(std::string& file, uint16_t tag, uint16_t newTag, uint32_t value) {
    // Bytes 4 to 7 of the header hold the offset of the directory, which starts with a count of 2
    // bytes. Each entry then has 12 bytes: tag, type, number of values, and the value itself. The
    // copies and comparisons also rely on a little-endian host.
    uint32_t directory;
    std::memcpy(&directory, &file[4], 4);
    for (size_t at = directory + 2; at + 12 <= file.size(); at += 12)
        if (std::memcmp(&file[at], &tag, 2) == 0) {
            // The entry may have been written with 2-byte values, so its type becomes LONG to make
            // all 4 bytes count. The number of values is left alone, so a new value makes sense
            // only for an entry that has one.
            const uint16_t isLong = 4;
            std::memcpy(&file[at], &newTag, 2);
            std::memcpy(&file[at + 2], &isLong, 2);
            std::memcpy(&file[at + 8], &value, 4);
            return;
        }
    FAIL() << "no tag " << tag;
}

// Three files with a single strip, so that its offset and size stand in the directory entries
// themselves. The first has no byte counts, as their tag is renamed; the second claims far more
// bytes than the file has. Both must still give all 120 samples.
TEST(ImageFilters, tiffStripsWithoutASoundSizeAreRead) {
    const TIFFLayout layout{"wl", COMPRESSION_NONE, PHOTOMETRIC_MINISBLACK, 1, 8, PLANARCONFIG_CONTIG, height};
    const std::string samples(width * height, 'x');
    std::string untold = makeTIFF(layout, samples), tooLong = untold, cutOff = untold;
    changeEntry(untold, TIFFTAG_STRIPBYTECOUNTS, 65000, 0);
    changeEntry(tooLong, TIFFTAG_STRIPBYTECOUNTS, TIFFTAG_STRIPBYTECOUNTS, 1'000'000);
    // The strip now starts where the file used to end, so the three bytes added next are all its
    // data, and they must come out without any filling up.
    changeEntry(cutOff, TIFFTAG_STRIPOFFSETS, TIFFTAG_STRIPOFFSETS, uint32_t(cutOff.size()));
    cutOff += "abc";
    PsInstance instance("");
    for (const auto& [file, expected] : {std::pair{untold, samples}, {tooLong, samples}, {cutOff, {"abc"}}}) {
        instance.runJob(tools + openTIFF(file) + "readall =");
        EXPECT_EQ(instance.takeOutput(), expected + "\n");
    }
}

// The three samples of each pixel are followed by a fourth, for which BitsPerSample has no value.
TEST(ImageFilters, tiffSamplesWithoutASizeAreAsLargeAsTheFirst) {
    std::string file = makeTIFF({"wl", COMPRESSION_NONE, PHOTOMETRIC_RGB, 3, 8, PLANARCONFIG_CONTIG, height},
                                std::string(width * height * 3, 'x'));
    changeEntry(file, TIFFTAG_SAMPLESPERPIXEL, TIFFTAG_SAMPLESPERPIXEL, 4);
    PsInstance instance("");
    instance.runJob(tools + openTIFF(file) + "readall =");
    // The strip keeps its 360 bytes, but a row of 4 samples a pixel takes 96, so 3 whole rows fit
    // and the remainder gives no output. Each row yields 72 bytes once the fourth sample is
    // dropped, 216 in all.
    const size_t rows = height * 3 / 4;
    std::string expected(width * rows * 3, 'x');
    expected += '\n';
    EXPECT_EQ(instance.takeOutput(), expected);
}

// Sets every byte of a file in turn to 0 and to 255. Whether decoding succeeds or raises an error
// doesn't matter: stopped catches either outcome, and the test asks only that the job ends and the
// same instance can run the next one.
TEST(ImageFilters, damagedTIFFFilesEnd) {
    const std::string file = makeTIFF({"wl", COMPRESSION_LZW, PHOTOMETRIC_RGB, 3, 8, PLANARCONFIG_SEPARATE, 2, 2},
                                      std::string(width * height * 3, 'x'));
    PsInstance instance("");
    for (size_t i = 0; i < file.size(); ++i) {
        for (const char byte : {'\0', '\xff'}) {
            std::string damaged = file;
            damaged[i] = byte;
            // The string of 999 bytes is longer than the 360 of the undamaged image, so reading
            // goes on to the end of the data rather than stopping at a full string.
            instance.runJob("{ " + openTIFF(damaged) + "999 string readstring } stopped (ended) =");
            ASSERT_EQ(instance.takeOutput(), "ended\n") << "byte " << i;
        }
    }
}

} // namespace
