// Facsimile data: our encoder and libtiff's read by our decoder, and the other way round.
#include "rip/images/filters/ccitt.h"
#include "rip/images/filters/testinstance.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/vm.h"

#include "platform/paths.h"

#include <gtest/gtest.h>
#include <random>
#include <tiffio.h>

namespace rip {
namespace {

using bytes = std::vector<uint8_t>;

// Sends pictures through CCITTFaxEncode and CCITTFaxDecode, compares the decoder with libtiff's
// output and with bytes written by hand, and then feeds it damaged data. The fixture draws a
// picture from positions of colour changes, turns a fax_mode into a parameter dictionary and runs
// bytes through a filter in either direction. Each test releases the dictionaries it makes. The
// repair tests set repair_broken_pdf in the context before they decode, because the decoder takes
// that setting when it is created.
struct fax_mode {
    int k;
    bool end_of_line, byte_align, end_of_block, black_is_1;
};

class FaxFilters : public TestWithInstance {
protected:
    // Runs of all lengths.
    static bytes picture(int columns, int rows, uint32_t seed, bool black_is_1 = false) {
        std::mt19937 random(seed);
        const size_t row_bytes = (static_cast<size_t>(columns) + 7) / 8;
        bytes data;
        fax_row row;
        for (int y = 0; y < rows; ++y) {
            // Each third row is drawn anew and the two behind it are slight shifts of it, so that
            // two-dimensional coding finds a reference row that nearly fits. An empty row has
            // nothing to shift and is drawn again.
            if (y % 3 == 0 || row.empty()) {
                row.clear();
                // Four steps in five are 1 to 9 pixels long, the others up to 3000. No step is 0,
                // so the positions rise strictly. A first position of 0 makes the row begin with
                // black.
                for (int32_t x = static_cast<int32_t>(random() % 70); x < columns;
                     x += 1 + static_cast<int32_t>(random() % (random() % 5 ? 9 : 3000)))
                    row.push_back(x);
            } else {
                // A change moves only if it stays in front of the next one, which hasn't moved
                // yet, or of the row's end. In {3, 4} the 3 has to stay, while the 4 may become 5.
                for (size_t i = 0; i < row.size(); ++i)
                    if (row[i] + 1 < (i + 1 < row.size() ? row[i + 1] : columns))
                        row[i] += static_cast<int32_t>(random() % 2);
            }
            data.resize(data.size() + row_bytes);
            fax_paint(row, columns, black_is_1, std::span(data).last(row_bytes));
        }
        return data;
    }

    ps_dict* dict(const fax_mode& mode, int columns, int rows) {
        ps_dict* params = ps_dict_new(ctx, 8, 0);
        const auto put = [&](ps_value key, ps_value value) {
            EXPECT_EQ(ps_dict_put(ctx, params, key, value), rip_status::ok);
        };
        put("K"_n, ps_value::of_int(mode.k));
        put("Columns"_n, ps_value::of_int(columns));
        put("Rows"_n, ps_value::of_int(rows));
        put("EndOfLine"_n, ps_value::of_bool(mode.end_of_line));
        put("EncodedByteAlign"_n, ps_value::of_bool(mode.byte_align));
        put("EndOfBlock"_n, ps_value::of_bool(mode.end_of_block));
        put("BlackIs1"_n, ps_value::of_bool(mode.black_is_1));
        return params;
    }
    bytes encoded(const bytes& samples, ps_dict* params) { return encode("CCITTFaxEncode"_n, samples, params); }
    bytes decoded(const bytes& data, ps_value params, std::string_view rest = {}, size_t limit = 1 << 24) {
        ps_value source = ps_file_of_bytes(ctx, data);
        // The second reference keeps the source alive when the filter is released, so that what
        // the filter left unread can be looked at.
        ps_ref(source);
        ps_value filter = filter_create_by_name(ctx, source, "CCITTFaxDecode"_n, params);
        // The buffer needn't hold whole rows: with rows of 216 bytes, a read of 777 ends within
        // the fourth. The limit is tested before each read, so the result can exceed it by up to
        // 776 bytes.
        bytes out, buffer(777);
        int64_t got;
        while (out.size() < limit &&
               (got = ps_file_read_some(ctx, ps_as_file(filter), buffer.data(), std::ssize(buffer))) > 0)
            out.insert(out.end(), buffer.begin(), buffer.begin() + got);
        ps_unref(ctx, filter);
        // What follows the fax data must still be in the source. The spaces stay where the read
        // brings too little, and the comparison then fails.
        if (!rest.empty()) {
            std::string left(rest.size(), ' ');
            (void)ps_file_read_some(ctx, ps_as_file(source), left.data(), std::ssize(left));
            EXPECT_EQ(left, rest);
        }
        ps_unref(ctx, source);
        return out;
    }
};

TEST_F(FaxFilters, imagesComeBack) {
    // The widths cover a single pixel, a full byte, a last byte partly used, and rows long enough
    // for runs above 2560, which need more than one make-up code. Modes without an end-of-block
    // code rely on Rows to stop the decoder.
    for (int columns : {1, 8, 30, 1728, 6001})
        for (const fax_mode& mode : {fax_mode{-1, false, false, true, false},
                                     {-1, false, true, false, true},
                                     {0, false, false, true, false},
                                     {0, true, true, true, true},
                                     {0, false, false, false, false},
                                     {4, true, false, true, false},
                                     {4, false, false, true, false},
                                     {2, true, true, false, true}}) {
            const bytes samples = picture(columns, 40, static_cast<uint32_t>(columns), mode.black_is_1);
            ps_dict* params = dict(mode, columns, 40);
            bytes packed = encoded(samples, params);
            // These bytes stand directly behind the last coded byte. A decoder that stops too late
            // or keeps what it read ahead would lose some of them.
            packed.insert(packed.end(), {'n', 'e', 'x', 't'});
            EXPECT_TRUE(decoded(packed, params, "next") == samples) << mode.k << ", " << columns << " columns";
            ps_unref(ctx, params);
        }
}

TEST_F(FaxFilters, agreesWithLibtiff) {
    const int columns = 2000, rows = 60;
    const bytes samples = picture(columns, rows, 5);
    const std::string path = platform::join_path(platform::temp_folder(), "vexa-fax-test.tif");
    for (int k : {-1, 0, 4}) {
        TIFF* tiff = TIFFOpen(path.c_str(), "w");
        ASSERT_TRUE(tiff);
        TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, columns);
        TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, rows);
        TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
        TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
        // With all rows in one strip, the raw strip read below is the whole of the coded data.
        TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, rows);
        TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
        TIFFSetField(tiff, TIFFTAG_COMPRESSION, k < 0 ? COMPRESSION_CCITTFAX4 : COMPRESSION_CCITTFAX3);
        if (k > 0)
            TIFFSetField(tiff, TIFFTAG_GROUP3OPTIONS, GROUP3OPT_2DENCODING);
        // Black is 0 in the samples, but 1 in a TIFF where the smallest value is white. A row of
        // 2000 pixels fills 250 bytes exactly, so inverting touches no unused bits.
        bytes ones = samples;
        for (uint8_t& byte : ones)
            byte = static_cast<uint8_t>(~byte);
        EXPECT_GT(TIFFWriteEncodedStrip(tiff, 0, ones.data(), std::ssize(ones)), 0);
        TIFFClose(tiff);

        tiff = TIFFOpen(path.c_str(), "r");
        bytes packed(static_cast<size_t>(TIFFRawStripSize(tiff, 0)));
        TIFFReadRawStrip(tiff, 0, packed.data(), std::ssize(packed));
        TIFFClose(tiff);
        // The decoder looks only at the sign of K, so libtiff may place its one-dimensional rows
        // at other distances than 4. It also skips end-of-line codes when EndOfLine is false.
        ps_dict* params = dict({k, false, false, true, false}, columns, rows);
        EXPECT_TRUE(decoded(packed, params) == samples) << k;
        ps_unref(ctx, params);
    }
    std::remove(path.c_str());
}

TEST_F(FaxFilters, codes) {
    ps_dict* params = dict({0, false, false, false, false}, 8, 1);
    // Eight white pixels have the code 10011, and three zeros fill up the byte: 10011000 is 0x98.
    EXPECT_EQ(encoded({0xff}, params), (bytes{0x98}));
    ps_unref(ctx, params);
    // Uncompressed mode: five white pixels, a black one, and out with one more white.
    params = dict({0, false, false, false, false}, 8, 1);
    // The 0 behind the exit code says that white goes on, and 000111 is a white run of one. That
    // makes 5 + 1 + 1 + 1 = 8 pixels.
    const bytes plain{0x00, 0xf0, 0x60, 0x21, 0xc0}; // 000000001111 000001 1 00000001 0 000111
    const bytes row = decoded(plain, params);
    ASSERT_EQ(row.size(), 1u);
    // Only the pixel at position 5 is black, so 11111011.
    EXPECT_EQ(row[0], 0xfb);
    ps_unref(ctx, params);
}

TEST_F(FaxFilters, endOfLineCodesOnBothSidesOfTheByte) {
    // Both hold the same rows: 6 white, 2 black, 8 white, then 4, 4 and 8. In the second, five
    // zeros left over from the first row belong to the next end-of-line code. Aligning before
    // looking for it would leave only seven zeros in front of its 1, too few for a code.
    const struct {
        const char* name;
        bytes packed;
    } cases[] = {{"rows begin with their code", {0x00, 0x1e, 0xe6, 0x00, 0x1b, 0x73}},
                 {"rows begin behind it", {0x00, 0x01, 0xee, 0x60, 0x01, 0xb7, 0x30}}};
    for (const auto& c : cases)
        for (bool end_of_line : {true, false}) {
            ps_dict* params = dict({0, end_of_line, true, true, false}, 16, 2);
            EXPECT_EQ(decoded(c.packed, params), (bytes{0xfc, 0xff, 0xf0, 0xff})) << c.name << ", " << end_of_line;
            ps_unref(ctx, params);
        }
}

// The zeros that fill up the first row and those of the next one's first code are as many as in an end-of-line code.
// Some encoders do write such codes, each ending with a byte.
TEST_F(FaxFilters, alignedGroup4RowsNeedNoEndOfLineCodes) {
    // The first row takes ten bits, which leaves six zeros, and the next begins with 0000010.
    // These eleven zeros and the 1 look like an end-of-line code, but it would end at bit 22,
    // within a byte, so the decoder aligns instead. In the second data the real code ends at bit
    // 40.
    for (const bytes& packed : {bytes{0x3f, 0xc0, 0x05, 0x80}, bytes{0x00, 0x01, 0x3f, 0xc0, 0x01, 0x05, 0x80}})
        for (bool end_of_line : {true, false}) {
            ps_dict* params = dict({-1, end_of_line, true, false, false}, 16, 2);
            EXPECT_EQ(decoded(packed, params), (bytes{0xfe, 0x7f, 0xf0, 0x7f})) << packed.size() << end_of_line;
            ps_unref(ctx, params);
        }
}

// A wrong bit in Group 4 data rarely makes a code that doesn't exist, so that the codes behind it stay in step. Rows of
// Group 3 begin anew at each end-of-line code.
TEST_F(FaxFilters, aWrongBitCostsLittleOfARepairedPicture) {
    bytes shape;
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 8; ++x)
            shape.push_back(y > 8 && y < 56 && x > 1 && x < 6 ? static_cast<uint8_t>(0xff << y % 8) : uint8_t{0});
    for (int k : {-1, 4}) {
        ps_dict* params = dict({k, k > 0, false, true, true}, 64, 64);
        const bytes packed = encoded(shape, params);
        // Returns the percentage of bytes that come out right, over all single wrong bits. Rows
        // that are missing count as wrong.
        const auto countSame = [&](bool repairs) {
            // Both settings are needed: Group 4 is mended only with repair_broken_pdf, whereas
            // Group 3 goes by the number of damaged rows. 99 is more than the 64 rows there are.
            ctx->params.repair_broken_pdf = repairs;
            EXPECT_EQ(ps_dict_put(ctx, params, "DamagedRowsBeforeError"_n, ps_value::of_int(repairs ? 99 : 0)),
                      rip_status::ok);
            size_t same = 0;
            // The last four bytes stay whole. In Group 4 they contain the 24 bits that end the
            // data.
            for (size_t bit = 0; bit < (packed.size() - 4) * 8; ++bit) {
                bytes damaged = packed;
                damaged[bit / 8] ^= static_cast<uint8_t>(1 << bit % 8);
                const bytes rows = decoded(damaged, params);
                for (size_t i = 0; i < std::min(rows.size(), shape.size()); ++i)
                    same += rows[i] == shape[i];
            }
            return same * 100 / (shape.size() * (packed.size() - 4) * 8);
        };
        EXPECT_GT(countSame(true), countSame(false) + 20) << k;
        ps_unref(ctx, params);
    }
}

// Where the codes of a dense picture get out of step, mending row after row would fill the rest with black.
TEST_F(FaxFilters, whatIsOutOfStepDoesNotBlackenThePicture) {
    constexpr size_t row_bytes = 63, height = 600;
    ps_dict* params = dict({-1, false, false, true, true}, row_bytes * 8, height);
    bytes lines; // of small letters
    std::mt19937 random(4);
    for (size_t i = 0; i < row_bytes * height; ++i) {
        const size_t x = i % row_bytes, y = i / row_bytes;
        // Combining two random numbers makes about one bit in four black, within seven rows of
        // every 24.
        lines.push_back(y % 24 < 7 && x > 4 && x < 40 ? static_cast<uint8_t>(random() & random()) : uint8_t{0});
    }
    const bytes packed = encoded(lines, params);
    ctx->params.repair_broken_pdf = true;
    size_t black = 0, wrong = 0;
    constexpr size_t trials = 50;
    for (size_t i = 0; i < trials; ++i) {
        bytes damaged = packed;
        // Each trial flips one bit in another byte, from a quarter of the data onwards, so that
        // many rows follow the damage.
        damaged[packed.size() / 4 + i] ^= 0x10;
        const bytes rows = decoded(damaged, params);
        for (size_t at = 0; at < lines.size(); ++at) {
            black += static_cast<size_t>(std::popcount(lines[at]));
            // Counts only black where the original is white. Rows that are missing or left white
            // cost nothing here.
            if (at < rows.size())
                wrong += static_cast<size_t>(std::popcount(static_cast<uint8_t>(rows[at] & ~lines[at])));
        }
    }
    EXPECT_LT(wrong, black / 3);
    ps_unref(ctx, params);
}

TEST_F(FaxFilters, damagedDataEnd) {
    std::mt19937 random(6);
    for (int k : {-1, 0, 3}) {
        // Without a number of rows, only the data can end the decoding.
        ps_dict* params = dict({k, k > 0, false, true, false}, 500, 0);
        const bytes packed = encoded(picture(500, 60, 9), params);
        for (int i = 0; i < 500; ++i) {
            ASSERT_EQ(ps_dict_put(ctx, params, "DamagedRowsBeforeError"_n, ps_value::of_int(i % 3)), rip_status::ok);
            bytes damaged = packed;
            if (i % 4 == 0)
                damaged.resize(random() % damaged.size());
            // A cut can leave nothing at all, and the remainder below must not be taken of zero.
            for (uint32_t n = 1 + random() % 5; n > 0 && !damaged.empty(); --n)
                damaged[random() % damaged.size()] = static_cast<uint8_t>(random());
            // A row has 63 bytes and should use up at least one bit, which allows as many rows as
            // there are bits, and one more. A decoder that makes rows without moving on exceeds
            // this.
            EXPECT_LE(decoded(damaged, params).size(), 63 * damaged.size() * 8 + 63);
        }
        ps_unref(ctx, params);
    }
}

} // namespace
} // namespace rip
