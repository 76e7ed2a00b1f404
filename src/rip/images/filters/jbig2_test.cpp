// JBIG2 images from a small encoder of the test's own, whose files jbig2dec shows alike.
#include "rip/images/filters/jbig2.h"
#include "rip/images/filters/ccitt.h"
#include "rip/images/filters/mqencoder.h"

#include "platform/paths.h"

#include <cstdlib>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <string>

namespace rip {
namespace {

using bytes = std::vector<uint8_t>;

// Codes whole numbers as a series of yes-or-no decisions for the arithmetic coder. The context of
// a decision is the path of decisions before it in the same number, so the statistics adapt over a
// run. Each kind of number (height, width, distance and so on) needs an object of its own, used
// for as long as one coder lives, because the decoder keeps its statistics apart in the same way.
struct number_encoder {
    std::array<mq_context, 512> contexts{};
    // No real number may have this value. It is written as minus zero: the sign is 1 and the rest
    // is that of 0.
    static constexpr int64_t out_of_band = INT64_MIN;

    // Writes the sign, then the number of the range in ones ended by a zero, then the offset in
    // that range, highest bit first. For 5 the sign is 0, the range is 1 (it starts at 4 and has 4
    // bits), and so the bits are 0, 1 0, 0001.
    void encode(mq_encoder& out, int64_t value) {
        int previous = 1;
        const auto bit = [&](int64_t decision) {
            out.encode(contexts[static_cast<size_t>(previous)], decision & 1);
            // The leading one marks how many decisions came before, up to eight of them. From then
            // on the index stays within 256 to 511 and holds just the last eight decisions, which
            // keeps it inside the 512 contexts.
            previous = previous < 256 ? previous << 1 | static_cast<int>(decision & 1)
                                      : ((previous << 1 | static_cast<int>(decision & 1)) & 511) | 256;
        };
        static constexpr int sizes[] = {2, 4, 6, 8, 12, 32};
        // Each start is the one before plus the size of its range: 0 + 4 = 4, 4 + 16 = 20, 20 + 64
        // = 84, 84 + 256 = 340, 340 + 4096 = 4436. The last entry only stops the search for the
        // range.
        static constexpr int64_t firsts[] = {0, 4, 20, 84, 340, 4436, INT64_MAX};
        // The sign has to go out before the value is made positive. It is also what tells
        // out_of_band from a real 0, as both go on as 0.
        bit(value < 0);
        value = value == out_of_band ? 0 : std::abs(value);
        int range = 0;
        while (value >= firsts[range + 1])
            ++range;
        for (int i = 0; i < range; ++i)
            bit(1);
        // Five ones can only mean the last range, so no zero ends them.
        if (range < 5)
            bit(0);
        for (int i = sizes[range] - 1; i >= 0; --i)
            bit((value - firsts[range]) >> i);
    }
};

// The context of each pixel by the standard's figures.
uint32_t context_of(const jbig2_bitmap& b, int32_t x, int32_t y, int shape, const std::array<jbig2_pixel, 4>& a) {
    // The first pixel added becomes the lowest bit. Shape 0 gathers 16 pixels, shape 1 gathers 13,
    // and shapes 2 and 3 gather 10 each, so 65536 contexts are enough for any of them. The order
    // has to be the decoder's, as the contexts of the marks for typical rows are given as plain
    // numbers.
    uint32_t context = 0;
    int bit = 0;
    const auto add = [&](int32_t dx, int32_t dy) { context |= static_cast<uint32_t>(b.get(x + dx, y + dy)) << bit++; };
    const auto run = [&](int32_t from, int32_t to, int32_t dy) {
        for (; from >= to; --from)
            add(from, dy);
    };
    run(-1, shape == 0 || shape == 3 ? -4 : shape == 1 ? -3 : -2, 0);
    add(a[0].x, a[0].y);
    // This shape looks at no more than one row above, and takes five pixels of it: 4 + 1 + 5 = 10.
    if (shape == 3) {
        run(1, -3, -1);
        return context;
    }
    run(shape == 2 ? 1 : 2, -2, -1);
    if (shape == 0) {
        add(a[1].x, a[1].y);
        add(a[2].x, a[2].y);
    }
    run(shape == 1 ? 2 : 1, -1, -2);
    if (shape == 0)
        add(a[3].x, a[3].y);
    return context;
}

// Makes a picture with curved shapes and some scattered dots. The same arguments give the same
// picture, which the tests rely on when they call this a second time for the expected result. The
// highest bit of a byte is its leftmost pixel.
jbig2_bitmap picture(int32_t width, int32_t height, uint32_t seed) {
    std::mt19937 random(seed);
    jbig2_bitmap bitmap(width, height);
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            if ((x * x / 37 + y * y / 11) % 9 < 3 || random() % 50 == 0)
                bitmap.row(y)[x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
    // Two equal rows, 10 and 11, make sure that a picture of more than 12 rows has at least one
    // row that can be left out as a repetition.
    if (height > 12)
        std::copy_n(bitmap.row(10), bitmap.stride, bitmap.row(11)); // for typical prediction
    return bitmap;
}

// The index is the shape. Shape 0 uses four adaptive pixels, the others just the first, and the
// empty entries are not written to the file.
constexpr std::array<jbig2_pixel, 4> usual[] = {{{{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}},
                                                {{{3, -1}, {}, {}, {}}},
                                                {{{2, -1}, {}, {}, {}}},
                                                {{{2, -1}, {}, {}, {}}}};

// Codes the pixels row by row, each under the context of those already coded. The caller owns the
// coder and the contexts, so that several pictures can go on with the same statistics, as the
// symbols of a dictionary and the planes of a halftone do. Pixels marked in skip are not coded but
// still count in the contexts of others, so they must be white in the picture.
void encode_generic(mq_encoder& out, jbig2_contexts& contexts, const jbig2_bitmap& b, int shape, bool typical,
                    const std::array<jbig2_pixel, 4>& adaptive, const jbig2_bitmap* skip = nullptr) {
    // One context for each shape, in the same array as those of the pixels: the mark of a row
    // shares its statistics with pixels that have this context.
    static constexpr uint32_t typical_contexts[] = {0x9b25, 0x0795, 0x00e5, 0x0195};
    bool repeats = false;
    for (int32_t y = 0; y < b.height; ++y) {
        if (typical) {
            // The first row has none above it here and is coded in full, even when it is white.
            const bool same = y > 0 && std::equal(b.row(y), b.row(y) + b.stride, b.row(y - 1));
            // What is coded is whether the state changes, not the state itself. Rows that are new,
            // new, same, same, new give 0, 0, 1, 0, 1.
            out.encode(contexts[typical_contexts[shape]], same != repeats);
            repeats = same;
            if (same)
                continue;
        }
        for (int32_t x = 0; x < b.width; ++x)
            if (!skip || !skip->get(x, y))
                out.encode(contexts[context_of(b, x, y, shape, adaptive)], b.get(x, y));
    }
}

// Writes the lowest count bytes of the value, highest first: put(to, 0x102, 2) appends 1 and 2.
void put(bytes& to, uint32_t value, int count) {
    while (count > 0)
        to.push_back(static_cast<uint8_t>(value >> 8 * --count));
}
void append(bytes& to, const bytes& more) { to.insert(to.end(), more.begin(), more.end()); }

// Without references the header takes 4 + 1 + 1 + 1 + 4 = 11 bytes, and each reference adds one.
// The tests count on this when they change bytes at fixed places. References are single bytes, so
// the segments referred to need small numbers, and their count sits in the upper three bits of its
// byte.
bytes segment(uint32_t number, int type, const bytes& referred, const bytes& data) {
    bytes out;
    put(out, number, 4);
    out.push_back(static_cast<uint8_t>(type));
    out.push_back(static_cast<uint8_t>(referred.size() << 5));
    append(out, referred);
    // The page that the segment belongs to. Dictionaries also name page 1 here.
    out.push_back(1);
    put(out, static_cast<uint32_t>(data.size()), 4);
    append(out, data);
    return out;
}
// Its 19 bytes of data are the width, the height, two resolutions that are left unknown, one byte
// of flags and two for stripes. Zero flags mean a page that starts out white. The segment number
// is 1, so the other segments of a file use different ones.
bytes page_segment(int32_t width, int32_t height) {
    bytes data;
    put(data, static_cast<uint32_t>(width), 4);
    put(data, static_cast<uint32_t>(height), 4);
    put(data, 0, 4);
    put(data, 0, 4);
    put(data, 0, 3);
    return segment(1, 48, {}, data);
}
// The 17 bytes that every kind of region starts with. The last of them is the operator, and 0
// combines with the page by or. Tests that want another operator change that byte afterwards.
bytes region_start(int32_t width, int32_t height, int32_t x = 0, int32_t y = 0) {
    bytes data;
    for (int32_t value : {width, height, x, y})
        put(data, static_cast<uint32_t>(value), 4);
    data.push_back(0);
    return data;
}
// Builds a whole region at the upper left corner of the page, with statistics that start anew. Its
// coded data lie behind 11 bytes of header, 17 of region start, 1 of flags and the adaptive
// pixels, which take 8 bytes for shape 0 and 2 for the others.
bytes generic_segment(uint32_t number, const jbig2_bitmap& b, int shape, bool typical,
                      const std::array<jbig2_pixel, 4>& adaptive) {
    bytes data = region_start(b.width, b.height);
    data.push_back(static_cast<uint8_t>(shape << 1 | typical << 3));
    for (size_t i = 0; i < (shape ? 1 : 4); ++i) {
        // Offsets are signed bytes: -3 is written as 253.
        data.push_back(static_cast<uint8_t>(adaptive[i].x));
        data.push_back(static_cast<uint8_t>(adaptive[i].y));
    }
    mq_encoder coder;
    jbig2_contexts contexts(65536);
    encode_generic(coder, contexts, b, shape, typical, adaptive);
    append(data, coder.finish());
    return segment(number, 38, {}, data);
}

// Builds segment 2, a dictionary that exports each of its symbols. Everything goes through a
// single coder, and the numbers have to come in just the order in which the decoder asks for them.
bytes symbols_segment(const std::vector<jbig2_bitmap>& symbols) {
    bytes data;
    put(data, 0, 2);
    for (const jbig2_pixel& pixel : usual[0]) {
        data.push_back(static_cast<uint8_t>(pixel.x));
        data.push_back(static_cast<uint8_t>(pixel.y));
    }
    put(data, static_cast<uint32_t>(symbols.size()), 4);
    put(data, static_cast<uint32_t>(symbols.size()), 4);
    mq_encoder coder;
    number_encoder height, width, exported;
    jbig2_contexts contexts(65536);
    int32_t before = 0;
    for (const jbig2_bitmap& symbol : symbols) { // each a height of its own
        // Only the difference from the class before is coded: heights of 12, 14 and 20 give 12, 2
        // and 6. Widths start from 0 in each class, so the single symbol of a class has its width
        // coded in full.
        height.encode(coder, symbol.height - before);
        before = symbol.height;
        width.encode(coder, symbol.width);
        encode_generic(coder, contexts, symbol, 0, false, usual[0]);
        // Takes the place of a further width, and so ends the class.
        width.encode(coder, number_encoder::out_of_band);
    }
    // Runs of symbols that are left out and that are exported take turns, beginning with those
    // left out. A run of 0 is needed before the one that exports them all.
    exported.encode(coder, 0);
    exported.encode(coder, std::ssize(symbols));
    append(data, coder.finish());
    return segment(2, 0, {}, data);
}

// Gives the page but drops what the decoder says about damage. Tests that ask for damage() keep a
// decoder of their own.
jbig2_bitmap decoded(const bytes& data) {
    jbig2_decoder decoder;
    decoder.read(data);
    return decoder.page();
}

TEST(JBIG2, genericRegions) {
    // 203 pixels are 25 bytes and 3 bits, so the last byte of each row is partly filled. Comparing
    // the bits also compares that filling.
    const jbig2_bitmap source = picture(203, 60, 1);
    for (int shape = 0; shape < 4; ++shape)
        for (bool typical : {false, true}) {
            bytes file = page_segment(203, 60);
            append(file, generic_segment(2, source, shape, typical, usual[shape]));
            EXPECT_TRUE(decoded(file).bits == source.bits) << shape << typical;
        }
    // The first set reaches to -128, the lowest offset that a signed byte can hold. The second
    // puts all four pixels in the row that is being decoded, beginning right beside the fixed
    // ones, which end at -4.
    const std::array<jbig2_pixel, 4> far{{{-20, 0}, {100, -9}, {-128, -128}, {5, -2}}},
        sameRow{{{-5, 0}, {-11, 0}, {-12, 0}, {-16, 0}}};
    for (const auto& adaptive : {far, sameRow}) {
        bytes file = page_segment(203, 60);
        append(file, generic_segment(2, source, 0, false, adaptive));
        EXPECT_TRUE(decoded(file).bits == source.bits) << adaptive[0].x;
    }
}

TEST(JBIG2, pixelsOfATemplateThatComeLaterAreWhite) {
    const jbig2_bitmap source = picture(203, 60, 1);
    // In a picture of 60 rows, 128 rows up is outside for every pixel, so the data are coded as if
    // these four were white throughout.
    const jbig2_pixel outside{-128, -128};
    bytes file = page_segment(203, 60),
          region = generic_segment(2, source, 0, false, {outside, outside, outside, outside});
    // The header, the region's start and the flags. Only the offsets are exchanged and the coded
    // data stay, so the page comes out right just when the decoder takes the new pixels as white.
    constexpr size_t template_at = 11 + 17 + 1;
    const bytes later{3, 0, 0, 0, 2, 2, 253, 1}; // These pixels lie to the right, here, and in rows below.
    std::copy(later.begin(), later.end(), region.begin() + template_at);
    append(file, region);
    EXPECT_EQ(decoded(file).bits, source.bits);
}

TEST(JBIG2, text) {
    const std::vector<jbig2_bitmap> symbols{picture(9, 12, 3), picture(17, 14, 4), picture(5, 20, 5)};
    bytes file = symbols_segment(symbols);
    append(file, page_segment(150, 90));
    bytes data = region_start(150, 90);
    put(data, 1 << 4, 2); // top left corners
    // Two lines of three symbols.
    put(data, 6, 4);
    mq_encoder coder;
    number_encoder dt, fs, ds;
    // Three symbols need identifiers of two bits. The index is a leading one followed by the bits
    // so far: 1 for the first bit, then 2 or 3 for the second.
    jbig2_contexts identifiers(4);
    jbig2_bitmap expected(150, 90), withoutLast;
    // The starting row of the text. The rows of the lines are added to it: 3, then 3 + 40 = 43.
    dt.encode(coder, 0);
    for (int line = 0; line < 2; ++line) {
        dt.encode(coder, line ? 40 : 3);
        // The start of a line counts from that of the line before: 7, then 7 - 2 = 5.
        fs.encode(coder, line ? -2 : 7);
        int32_t x = line ? 5 : 7;
        for (int i = 0; i < 3; ++i) {
            if (i) {
                // Distances count from the last column of the symbol before, hence the width less
                // one below. In the first line the symbols start at 7, at 7 + 8 + 9 = 24 and at 24
                // + 16 + 8 = 48.
                ds.encode(coder, 10 - i);
                x += 10 - i;
            }
            const size_t id = static_cast<size_t>((i + line) % 3);
            uint32_t previous = 1;
            for (int bit = 1; bit >= 0; --bit) {
                coder.encode(identifiers[previous], id >> bit & 1);
                previous = previous << 1 | (id >> bit & 1);
            }
            // After the loops this is the text with five of its six symbols.
            withoutLast = expected;
            expected.compose(symbols[id], x, line ? 43 : 3, jbig2_operator::or_);
            x += symbols[id].width - 1;
        }
        // Ends the line in place of a further distance.
        ds.encode(coder, number_encoder::out_of_band);
    }
    append(data, coder.finish());
    bytes damaged = file;
    append(file, segment(3, 6, {2}, data));
    EXPECT_TRUE(decoded(file).bits == expected.bits);

    // With a wrong number of symbols, those that it counts are shown, and so is what comes behind the text.
    constexpr size_t lowestByteOfTheNumber = 22;
    data[lowestByteOfTheNumber] = 5;
    append(damaged, segment(3, 6, {2}, data));
    // Lies behind the damaged text in the file, so it shows that the decoder goes on with the next
    // segment.
    const jbig2_bitmap mark = picture(20, 10, 6);
    append(damaged, generic_segment(4, mark, 0, false, usual[0]));
    withoutLast.compose(mark, 0, 0, jbig2_operator::or_);
    jbig2_decoder decoder;
    decoder.read(damaged);
    EXPECT_STREQ(decoder.damage(), "Missing OOB");
    EXPECT_TRUE(decoder.page().bits == withoutLast.bits);
}

TEST(JBIG2, aSymbolWithoutItsPlaceIsTold) {
    bytes file = symbols_segment({picture(9, 12, 3)}), data = region_start(150, 90);
    // With strips of more than one row, a symbol also has a number for its row in the strip, which
    // comes after the start of the line.
    put(data, 1 << 4 | 2 << 2, 2); // top left corners, and strips of four rows
    put(data, 1, 4);
    mq_encoder coder;
    number_encoder dt, fs, row;
    dt.encode(coder, 1);
    dt.encode(coder, 0);
    fs.encode(coder, 0);
    // No row can be out of band: unlike for a distance, this has no meaning here and has to be
    // reported.
    row.encode(coder, number_encoder::out_of_band);
    append(data, coder.finish());
    append(file, page_segment(150, 90));
    append(file, segment(3, 6, {2}, data));
    jbig2_decoder decoder;
    decoder.read(file);
    EXPECT_STREQ(decoder.damage(), "Bad number");
}

// What is missing is white, not the noise that a decoder makes of no data.
TEST(JBIG2, whatPrecedesTheEndOfACutFileIsShown) {
    const jbig2_bitmap source = picture(203, 60, 1);
    bytes file = page_segment(203, 60);
    append(file, generic_segment(2, source, 0, false, usual[0]));
    // The cut falls within the coded pixels. The checks keep away from the exact row where the
    // data end: the first 20 rows have to be right, and those from 45 on have to be white.
    file.resize(file.size() / 2);
    jbig2_decoder decoder;
    decoder.read(file);
    EXPECT_TRUE(decoder.damage());
    const jbig2_bitmap page = decoder.page();
    EXPECT_TRUE(std::equal(page.row(0), page.row(20), source.row(0)));
    EXPECT_TRUE(std::all_of(page.row(45), page.row(60), [](uint8_t byte) { return byte == 0; }));
}

// Codes of the Huffman tables, and plain bits.
struct bit_writer {
    bytes out;
    // How many low bits of the last byte are still free. At 0 the next bit starts a new byte, so
    // whole bytes may be appended to out directly only after align().
    int left = 0;

    // Writes the lowest count bits, highest first. In an empty writer, 0b011 with a count of 3
    // makes the byte 0x60 and leaves 5 bits free.
    void put_bits(uint64_t value, int count) {
        while (count-- > 0) {
            if (left == 0) {
                out.push_back(0);
                left = 8;
            }
            out.back() |= static_cast<uint8_t>((value >> count & 1) << --left);
        }
    }
    // Writes the code of the first line that covers the value, followed by the offset within that
    // line. A line for low values counts downwards from its bound, so its offset is low - value. A
    // value that no line covers fails the test and writes nothing.
    void encode(int table, int64_t value) {
        for (const auto& line : jbig2_huffman_table::standard(table)->lines) {
            const bool is_oob = line.kind == line.oob;
            const int64_t offset = line.kind == line.lower ? line.low - value : value - line.low;
            if (is_oob != (value == number_encoder::out_of_band) ||
                (!is_oob && (offset < 0 || offset >= int64_t{1} << line.range_length)))
                continue;
            put_bits(line.code, line.prefix_length);
            if (!is_oob)
                put_bits(static_cast<uint64_t>(offset), line.range_length);
            return;
        }
        ADD_FAILURE() << value << " has no code";
    }
    // The bits that are left over in the last byte stay 0.
    void align() { left = 0; }
};

// A standard table as a file's own: it gives the same codes.
bytes table_segment(uint32_t number, int table) {
    // The file gives no starts for the lines but the first. Each one begins where the one before
    // ends, so they have to be written in the order of their values, which the map provides.
    std::map<int32_t, jbig2_huffman_table::line> ranges;
    std::optional<int> lower, oob;
    for (const auto& line : jbig2_huffman_table::standard(table)->lines) {
        if (line.kind == line.normal)
            ranges[line.low] = line;
        else
            (line.kind == line.oob ? oob : lower) = line.prefix_length;
    }
    constexpr int prefix_bits = 4, range_bits = 4;
    // The highest line is open upwards. Its start is the upper bound in the header, and only the
    // length of its code is written, behind the others.
    const int32_t low = ranges.begin()->first, high = ranges.rbegin()->first;
    // Both sizes are stored less one: with 4 and 4 the byte is 0x36, or 0x37 when the table has a
    // code for out of band.
    bytes data{static_cast<uint8_t>((range_bits - 1) << 4 | (prefix_bits - 1) << 1 | oob.has_value())};
    put(data, static_cast<uint32_t>(low), 4);
    put(data, static_cast<uint32_t>(high), 4);
    bit_writer writer;
    for (const auto& [first, line] : ranges) {
        if (first == high)
            break;
        writer.put_bits(static_cast<uint64_t>(line.prefix_length), prefix_bits);
        writer.put_bits(static_cast<uint64_t>(line.range_length), range_bits);
    }
    // A length of 0 means that there is no such code. The line for low values has its place in the
    // data even when the table has none.
    writer.put_bits(static_cast<uint64_t>(lower.value_or(0)), prefix_bits);
    writer.put_bits(static_cast<uint64_t>(ranges[high].prefix_length), prefix_bits);
    if (oob)
        writer.put_bits(static_cast<uint64_t>(*oob), prefix_bits);
    writer.put_bits(0, 8); // jbig2dec wants something behind the last bit
    append(data, writer.out);
    return segment(number, 53, {}, data);
}

// What jbig2dec makes of the page.
jbig2_bitmap reference(const bytes& segments) {
    // One random name for the process, so that tests running side by side do not overwrite each
    // other's files. Within a process the files are removed after each use.
    static const std::string run = std::to_string(std::random_device()());
    const std::string packed = platform::join_path(platform::temp_folder(), "vexa-jbig2-test-" + run + ".jb2");
    const std::string plain = packed + ".pbm";
    // The header of a file of its own: eight bytes that identify the format, a flag for segments
    // in sequence, and the number of pages, which is 1. The segments in the tests come without it,
    // and without the ends of page and file that are added below.
    bytes file{0x97, 'J', 'B', '2', 13, 10, 26, 10, 1, 0, 0, 0, 1};
    append(file, segments);
    append(file, segment(90, 49, {}, {}));
    append(file, segment(91, 51, {}, {}));
    // The stream is a temporary that closes at the end of the statement, so the file is complete
    // before jbig2dec opens it.
    std::ofstream(packed, std::ios::binary).write(reinterpret_cast<const char*>(file.data()), std::ssize(file));
    EXPECT_EQ(std::system(("jbig2dec -t pbm -o " + plain + " " + packed + " >/dev/null 2>&1").c_str()), 0);
    std::ifstream in(plain, std::ios::binary);
    std::string kind;
    int width = 0, height = 0;
    in >> kind >> width >> height;
    // Exactly one character separates the height from the pixels. Skipping white space in general
    // could swallow pixel bytes that look like it.
    in.get();
    jbig2_bitmap result(width, height);
    in.read(reinterpret_cast<char*>(result.bits.data()), std::ssize(result.bits));
    std::remove(packed.c_str());
    std::remove(plain.c_str());
    return result;
}

// Holds a page against both the expected picture and jbig2dec, which shows that the encoder and
// the decoder do not merely share a mistake. It also demands that no damage is told. When jbig2dec
// is not installed, the test fails here and the last comparison is left out.
void expect_page(const bytes& file, const jbig2_bitmap& expected) {
    jbig2_decoder decoder;
    decoder.read(file);
    EXPECT_TRUE(decoder.page().bits == expected.bits);
    EXPECT_FALSE(decoder.damage());
    ASSERT_EQ(std::system("command -v jbig2dec >/dev/null"), 0) << "run scripts/setup test";
    EXPECT_TRUE(reference(file).bits == expected.bits) << "jbig2dec sees something else";
}

bytes facsimile(const jbig2_bitmap& b) {
    bytes data;
    fax_writer out{&data};
    // The first row is coded against an empty one. After each row the two are swapped, so that the
    // row just written becomes the reference of the next.
    fax_row reference, row;
    for (int32_t y = 0; y < b.height; ++y) {
        fax_scan({b.row(y), b.stride}, b.width, true, row);
        fax_encode_2d(out, b.width, reference, row);
        std::swap(row, reference);
    }
    // The closing code has 24 bits and goes out in two halves of 12, the upper one first. Filling
    // up the last byte afterwards lets the size count whole bytes.
    out.put(fax_end_of_block >> 12, 12);
    out.put(fax_end_of_block & 0xfff, 12);
    out.align();
    return data;
}

// Two symbols of height 12 as plain pixels, then one of height 20 as facsimile data.
bytes huffman_dictionary(const std::vector<jbig2_bitmap>& symbols, bool has_empty_class) {
    bytes data;
    put(data, 1, 2); // Huffman codes, the first standard tables
    put(data, 3, 4);
    put(data, 3, 4);
    bit_writer dictionary;
    // The third symbol is 8 rows higher than the first two. With an empty class of height 12 + 3 =
    // 15 in between, 5 rows remain.
    const int rise = has_empty_class ? 5 : 8;
    for (size_t first : {size_t{0}, size_t{2}}) {
        const size_t last = first ? 3 : 2;
        // The empty class: its rise in height, the end of its widths at once, and a size of 0 with
        // no pixels behind it.
        if (first && has_empty_class) {
            dictionary.encode(4, 3);
            dictionary.encode(2, number_encoder::out_of_band);
            dictionary.encode(1, 0);
            dictionary.align();
        }
        dictionary.encode(4, first ? rise : 12);
        // The symbols of a class are stored as one picture, side by side: 9 + 17 = 26 columns for
        // the first class and 5 for the second.
        jbig2_bitmap all(first ? 5 : 26, symbols[first].height);
        int32_t x = 0, before = 0;
        for (size_t i = first; i < last; ++i) {
            // Widths are differences within the class, here 9 and then 17 - 9 = 8.
            dictionary.encode(2, symbols[i].width - before);
            before = symbols[i].width;
            all.compose(symbols[i], x, 0, jbig2_operator::or_);
            x += symbols[i].width;
        }
        dictionary.encode(2, number_encoder::out_of_band);
        const bytes pixels = first ? facsimile(all) : all.bits;
        dictionary.encode(1, first ? static_cast<int32_t>(pixels.size()) : 0); // 0 stands for plain pixels.
        // Pixel data start at a whole byte. As they are whole bytes themselves, the next code may
        // start right behind them.
        dictionary.align();
        append(dictionary.out, pixels);
    }
    // Export runs as in the arithmetic case: none left out, then all three exported.
    dictionary.encode(1, 0);
    dictionary.encode(1, 3);
    append(data, dictionary.out);
    return segment(0, 0, {}, data);
}

TEST(JBIG2, huffmanText) {
    const std::vector<jbig2_bitmap> symbols{picture(9, 12, 3), picture(17, 12, 4), picture(5, 20, 5)};
    bytes file = huffman_dictionary(symbols, false);
    // Lets the page and the text be used again below behind another dictionary.
    const ptrdiff_t dictionary_size = std::ssize(file);
    append(file, page_segment(150, 90));
    bytes data = region_start(150, 90);
    put(data, 1 | 1 << 4, 2); // top left corners
    put(data, 0, 2);
    put(data, 6, 4);
    bit_writer text;
    // Only the lengths 1 and 2 occur, and each gets a code of one bit: 0 stands for length 1, and
    // 1 for length 2.
    for (int length = 0; length < 35; ++length) // of the codes for the lengths of the symbols' codes
        text.put_bits(length == 1 || length == 2, 4);
    text.put_bits(0b011, 3); // one bit for the first symbol, two for the others
    text.align();
    jbig2_bitmap expected(150, 90);
    // This table has no code for 0, its lowest value being 1. The text therefore starts at row -1,
    // and the first line adds 4 to reach row 3.
    text.encode(11, 1);
    int32_t y = -1;
    for (int line = 0; line < 2; ++line) {
        text.encode(11, line ? 40 : 4);
        y += line ? 40 : 4;
        text.encode(6, line ? -2 : 7);
        int32_t x = line ? 5 : 7;
        for (int i = 0; i < 3; ++i) {
            if (i) {
                text.encode(8, 10 - i);
                x += 10 - i;
            }
            const size_t id = static_cast<size_t>((i + line) % 3);
            // Lengths of 1, 2 and 2 give the codes 0, 10 and 11: symbol 1 is written as 2 in two
            // bits, and symbol 2 as 3.
            text.put_bits(id ? id + 1 : 0, id ? 2 : 1);
            expected.compose(symbols[id], x, y, jbig2_operator::or_);
            x += symbols[id].width - 1;
        }
        text.encode(8, number_encoder::out_of_band);
    }
    append(data, text.out);
    bytes with_own_tables = file;
    append(file, segment(3, 6, {0}, data));
    expect_page(file, expected);
    bytes with_empty_class = huffman_dictionary(symbols, true); // jbig2dec refuses such a class
    // The file already holds the text by now, so everything behind the first dictionary is taken
    // over.
    append(with_empty_class, bytes(file.begin() + dictionary_size, file.end()));
    EXPECT_TRUE(decoded(with_empty_class).bits == expected.bits);

    constexpr size_t huffman_flags = 17 + 2;
    // The low byte of the two. The tables are used in the order in which the text refers to them,
    // first segment 4 and then segment 5. As they give the same codes as the standard ones, the
    // coded text needs no change.
    data[huffman_flags + 1] = 3 | 3 << 2; // own tables for the starts of lines, and for the distances
    append(with_own_tables, table_segment(4, 6));
    append(with_own_tables, table_segment(5, 8));
    append(with_own_tables, segment(6, 6, {0, 4, 5}, data));
    expect_page(with_own_tables, expected);
}

// The order of a context's pixels makes no difference to its statistics.
void encode_refinement(mq_encoder& coder, const jbig2_bitmap& b, const jbig2_bitmap& before, int32_t dx, int32_t dy) {
    // Four pixels of the new picture and six of the earlier one make 10 bits. The contexts start
    // anew, so this serves for one refinement in a coder's run.
    jbig2_contexts contexts(1 << 10);
    for (int32_t y = 0; y < b.height; ++y)
        for (int32_t x = 0; x < b.width; ++x) {
            uint32_t context = 0;
            for (const auto& [u, v] : {std::pair{-1, 0}, {-1, -1}, {0, -1}, {1, -1}})
                context = context << 1 | static_cast<uint32_t>(b.get(x + u, y + v));
            // The earlier picture lies moved by dx and dy, so that the pixel at x, y has its
            // counterpart at x - dx, y - dy.
            for (const auto& [u, v] : {std::pair{0, -1}, {-1, 0}, {0, 0}, {1, 0}, {0, 1}, {1, 1}})
                context = context << 1 | static_cast<uint32_t>(before.get(x - dx + u, y - dy + v));
            coder.encode(contexts[context], b.get(x, y));
        }
}

TEST(JBIG2, aSymbolRefinesAnEarlierOne) {
    const std::vector<jbig2_bitmap> symbols{picture(9, 12, 3), picture(17, 14, 4)};
    jbig2_bitmap refined(18, 15);
    // Moved down by 2, the 14 rows would need 16, so the last one falls off. The small picture
    // added next makes the result differ from a mere copy.
    refined.compose(symbols[1], 1, 2, jbig2_operator::or_);
    refined.compose(picture(3, 3, 7), 4, 4, jbig2_operator::xor_);
    bytes file = symbols_segment(symbols), data;
    put(data, 1 << 12 | 1 << 1, 2); // symbols made of earlier ones; the smaller context for refinements
    for (const jbig2_pixel& pixel : usual[0]) {
        data.push_back(static_cast<uint8_t>(pixel.x));
        data.push_back(static_cast<uint8_t>(pixel.y));
    }
    put(data, 1, 4);
    put(data, 1, 4);
    {
        mq_encoder coder;
        number_encoder height, width, instances, dx, dy, exported;
        height.encode(coder, refined.height);
        width.encode(coder, refined.width);
        // With exactly one instance, the identifier, the shift and the refined pixels follow
        // directly, without a text region inside the dictionary.
        instances.encode(coder, 1);
        jbig2_contexts identifiers(4);
        // The count of three includes the new symbol itself. Identifier 1 is 01 in two bits: the
        // first is coded in context 1, the second in context 2.
        coder.encode(identifiers[1], 0); // symbol 1 of three, in two bits
        coder.encode(identifiers[2], 1);
        dx.encode(coder, 1);
        dy.encode(coder, 2);
        encode_refinement(coder, refined, symbols[1], 1, 2);
        width.encode(coder, number_encoder::out_of_band);
        // The two symbols of the earlier dictionary are left out, and just the refined one is
        // exported.
        exported.encode(coder, 2);
        exported.encode(coder, 1);
        append(data, coder.finish());
    }
    append(file, segment(3, 0, {2}, data));

    append(file, page_segment(40, 30));
    data = region_start(40, 30);
    put(data, 1 << 4, 2); // top left corners
    put(data, 1, 4);
    mq_encoder coder;
    number_encoder dt, fs, ds;
    dt.encode(coder, 0);
    dt.encode(coder, 3);
    // No identifier follows the start of the line: the text can only choose from one symbol, which
    // takes zero bits.
    fs.encode(coder, 7);
    ds.encode(coder, number_encoder::out_of_band);
    append(data, coder.finish());
    append(file, segment(4, 6, {3}, data));
    jbig2_bitmap expected(40, 30);
    expected.compose(refined, 7, 3, jbig2_operator::or_);
    expect_page(file, expected);
}

// Rows that are typical leave out each pixel that has nine equal ones around its place in the picture before.
TEST(JBIG2, thePageIsRefinedWithTypicalRows) {
    const jbig2_bitmap before = picture(61, 40, 8);
    jbig2_bitmap after = before;
    // Flips the pixels in columns 27 and 28 of these rows.
    for (int y = 12; y < 20; ++y)
        after.row(y)[3] ^= 0x18;
    const auto around = [&](int32_t x, int32_t y) {
        int sum = 0;
        for (int i = 0; i < 9; ++i)
            sum += before.get(x + i % 3 - 1, y + i / 3 - 1);
        return sum;
    };
    bytes file = page_segment(61, 40), data = region_start(61, 40);
    append(file, generic_segment(2, before, 0, false, usual[0]));
    // The region refers to no other, so it refines what is already on the page. Its result has to
    // replace those pixels, since combining by or could not turn black into white.
    data.back() = static_cast<uint8_t>(jbig2_operator::replace);
    put(data, 1 << 1, 1);
    for (int value : {-1, -1, -1, -1})
        data.push_back(static_cast<uint8_t>(value));
    mq_encoder coder;
    // 4 pixels of the new picture and 9 of the one before make 13 bits.
    jbig2_contexts contexts(1 << 13);
    bool typical = false;
    for (int32_t y = 0; y < after.height; ++y) {
        bool fits = true;
        // A row fits when each pixel whose nine neighbours in the picture before are equal, itself
        // included, is unchanged. The sum of the nine is then 0 or 9, and its remainder by 9 is 0.
        for (int32_t x = 0; x < after.width; ++x)
            fits &= around(x, y) % 9 != 0 || after.get(x, y) == before.get(x, y);
        // The nine pixels of the picture before fill the lowest bits, and the middle one of them
        // is bit 4, hence 0x10. As in generic regions, the mark tells whether the state changes.
        coder.encode(contexts[0x10], fits != typical); // the picture before has one black pixel, in the middle
        typical = fits;
        for (int32_t x = 0; x < after.width; ++x) {
            if (typical && around(x, y) % 9 == 0)
                continue;
            uint32_t context = 0;
            for (const auto& [u, v] : {std::pair{-1, 0}, {-1, -1}, {0, -1}, {1, -1}})
                context = context << 1 | static_cast<uint32_t>(after.get(x + u, y + v));
            for (int i = 0; i < 9; ++i)
                context = context << 1 | static_cast<uint32_t>(before.get(x + i % 3 - 1, y + i / 3 - 1));
            coder.encode(contexts[context], after.get(x, y));
        }
    }
    append(data, coder.finish());
    append(file, segment(3, 42, {}, data));
    expect_page(file, after);
}

// A region that is written before its height is known: its rows are counted behind its data.
TEST(JBIG2, aRegionOfUnknownLength) {
    const jbig2_bitmap source = picture(203, 40, 1);
    bytes region = generic_segment(2, source, 1, true, usual[1]);
    // The length follows 4 + 1 + 1 + 1 bytes of the header. Behind its own 4 bytes come the width
    // and then the height.
    constexpr size_t length_at = 7, height_at = length_at + 4 + 4;
    std::fill_n(region.begin() + length_at, 4, uint8_t{255});
    // The region claims 60 rows, while the number behind its data says 40. The decoder has to
    // believe the latter.
    region[height_at + 3] = 60;
    put(region, 40, 4);
    bytes file = page_segment(203, 60);
    append(file, region);
    // Can only be found when the decoder works out where the data of the region before really end.
    append(file, generic_segment(3, picture(30, 10, 5), 0, false, usual[0]));
    jbig2_bitmap expected(203, 60);
    expected.compose(source, 0, 0, jbig2_operator::or_);
    expected.compose(picture(30, 10, 5), 0, 0, jbig2_operator::or_);
    expect_page(file, expected);
}

TEST(JBIG2, aPageOfUnknownHeightGrowsWithItsStripes) {
    constexpr uint32_t stripe_rows = 30, rows = 50;
    // The places of the flags and of the operator are equal, but the first is in the page segment
    // and the other in a region.
    constexpr size_t height_at = 11 + 4, flags_at = 11 + 16, lowest_byte_of_y = 11 + 15, operator_at = 11 + 16;
    bytes file = page_segment(203, 0);
    // All bits set mark a height that is not known yet.
    std::fill_n(file.begin() + height_at, 4, uint8_t{255});
    file[flags_at] = 4; // black
    // The upper bit of the two bytes announces stripes, and the rest is their greatest height.
    file[flags_at + 1] = 0x80;
    file[flags_at + 2] = stripe_rows;
    jbig2_bitmap expected(203, rows, true);
    for (uint8_t y : {0, 30}) {
        const jbig2_bitmap source = picture(190, y ? 20 : 30, y); // It leaves the right edge black.
        bytes region = generic_segment(2, source, 0, false, usual[0]), end_row;
        region[lowest_byte_of_y] = y;
        region[operator_at] = static_cast<uint8_t>(jbig2_operator::replace);
        append(file, region);
        // The end of a stripe gives its last row, 29 and then 49. The second one settles the
        // height of the page at 50.
        put(end_row, y ? rows - 1 : stripe_rows - 1, 4);
        append(file, segment(3, 50, {}, end_row));
        expected.compose(source, 0, y, jbig2_operator::replace);
    }
    expect_page(file, expected);
}

TEST(JBIG2, segmentsThatAreCutOffAreFound) {
    bytes file = page_segment(8, 8);
    append(file, segment(2, 38, {}, bytes(30)));
    EXPECT_TRUE(jbig2_keeps_its_lengths(file));
    file.push_back('\n');
    EXPECT_TRUE(jbig2_keeps_its_lengths(file));
    // Takes off the line break and one byte of the region's data, which is then shorter than its
    // header says.
    file.resize(file.size() - 2);
    EXPECT_FALSE(jbig2_keeps_its_lengths(file));
}

// Their pixels aren't black and white.
TEST(JBIG2, aRegionInColourIsLeftOut) {
    const jbig2_bitmap source = picture(30, 10, 5);
    constexpr size_t operator_at = 11 + 16;
    bytes file = page_segment(30, 10), region = generic_segment(3, picture(30, 10, 1), 0, false, usual[0]);
    // Sets the mark for colour and leaves the operator at or. If the region were shown, its
    // different picture would add black pixels to the page.
    region[operator_at] = 1 << 3;
    append(file, generic_segment(2, source, 0, false, usual[0]));
    append(file, region);
    EXPECT_EQ(decoded(file).bits, source.bits);
}

TEST(JBIG2, wrongBitsInFacsimileDataAreTold) {
    jbig2_bitmap source(64, 40);
    // Each row shifts the edges of the bars by one pixel and starts over after eight, so that
    // neighbouring rows differ and the codes vary.
    for (int32_t y = 5; y < 35; ++y)
        std::fill_n(source.row(y) + 2, 4, static_cast<uint8_t>(0xff << y % 8));
    const bytes coded = facsimile(source);
    const auto decode = [&](const bytes& facsimile_data, jbig2_decoder& decoder) {
        bytes file = page_segment(64, 40), data = region_start(64, 40);
        // This flag tells that facsimile data follow. No adaptive pixels are written in this case.
        data.push_back(1);
        append(data, facsimile_data);
        append(file, segment(2, 38, {}, data));
        decoder.read(file);
        return decoder.page();
    };
    jbig2_decoder sound;
    EXPECT_TRUE(decode(coded, sound).bits == source.bits);
    EXPECT_FALSE(sound.damage());

    size_t told = 0;
    // Leaves out the last four bytes, which hold the 24 bits of the closing code and the filling
    // behind it.
    const size_t bits = (coded.size() - 4) * 8;
    for (size_t bit = 0; bit < bits; ++bit) {
        bytes damaged = coded;
        damaged[bit / 8] ^= static_cast<uint8_t>(0x80 >> bit % 8);
        jbig2_decoder decoder;
        decode(damaged, decoder);
        told += decoder.damage() != nullptr;

        // The next plane of a halftone follows at once.
        append(damaged, coded);
        jbig2_bitmap first(64, 40), second(64, 40);
        bool has_wrong_bits = false;
        // The return value is how many bytes the first plane took. When wrong bits are noticed it
        // still has to lead exactly to the second plane, or that one would come out wrong.
        const size_t used = jbig2_decode_mmr({.data = damaged, .has_wrong_bits = &has_wrong_bits}, first);
        if (has_wrong_bits) {
            jbig2_decode_mmr({.data = std::span(damaged).subspan(used)}, second);
            EXPECT_TRUE(second.bits == source.bits) << bit;
        }
    }
    EXPECT_GT(told, bits / 2); // The others make sense, too.
}

TEST(JBIG2, wrongBitsInArithmeticCodesAreTold) {
    const jbig2_bitmap source = picture(500, 400, 1);
    const bytes region = generic_segment(2, source, 0, false, usual[0]);
    size_t told = 0, damages = 0;
    // Starting at byte 100 leaves the 11 + 17 + 1 + 8 = 37 bytes in front of the coded pixels
    // alone. Stopping at the middle leaves at least half of the region behind the changed bit,
    // where its effect can show.
    for (size_t at = 100; at < region.size() / 2; at += 97, ++damages) {
        bytes file = page_segment(source.width, source.height);
        append(file, region);
        file[file.size() - region.size() + at] ^= 0x10;
        jbig2_decoder decoder;
        decoder.read(file);
        told += decoder.damage() != nullptr;
    }
    EXPECT_GT(told, damages * 9 / 10);
}

TEST(JBIG2, aFileThatEndsBeforeARegionOrWithinAHeaderIsTold) {
    const bytes page = page_segment(30, 10), region = generic_segment(2, picture(30, 10, 5), 0, false, usual[0]);
    bytes unrefined = region; // The refinement that shows it is lost but for the first bytes of its number.
    // Type 36 in place of 38 makes a region that is kept for a later one and not shown by itself.
    unrefined[4] = 36;
    append(unrefined, {0, 0});
    const bytes unused = symbols_segment({picture(9, 12, 3)});
    bytes blank_page = unused;
    append(blank_page, segment(3, 49, {}, {}));
    // A started header, a region kept for nothing and a dictionary that nothing follows are
    // damage. A dictionary before the end of its page is not, and neither are a line break or a
    // few zero bytes at the end.
    const std::pair<bytes, bool> rests[] = {{{region.begin(), region.begin() + 4}, true},
                                            {unrefined, true},
                                            {unused, true},
                                            {blank_page, false},
                                            {{}, false},
                                            {{'\r', '\n'}, false},
                                            {{0, 0, 0}, false}};
    for (const auto& [rest, is_damaged] : rests) {
        bytes file = page;
        append(file, rest);
        jbig2_decoder decoder;
        decoder.read(file);
        EXPECT_EQ(decoder.damage() != nullptr, is_damaged) << rest.size();
    }
}

TEST(JBIG2, aRegionWithoutWidthIsRefused) {
    // Facsimile data first, then arithmetic codes with shape 3. No width means no pixels at all,
    // so a limit on their number alone would let these 2,147,483,647 rows pass.
    for (const uint8_t flags : {uint8_t{1}, uint8_t{6}}) {
        bytes file = page_segment(64, 40), data = region_start(0, INT32_MAX);
        append(data, {flags, 2, 255, 0, 0, 0, 0, 0});
        append(file, segment(2, 38, {}, data));
        jbig2_decoder decoder;
        decoder.read(file);
        EXPECT_STREQ(decoder.damage(), "Image is too large");
    }
}

TEST(JBIG2, wideRegionsOfNextToNoRowsTakeLittleMemory) {
    const struct {
        // Without rows the first case needs no pixels and is no damage. Room for the 128 rows
        // above it would take 128 times 250 million bytes, so that must not be set aside.
        int32_t width, height;
        const char* damage;
    } cases[] = {{2'000'000'000, 0, nullptr}, {100'000'000, 1, "Image is too large"}};
    for (const auto& c : cases) {
        bytes file = page_segment(64, 40), data = region_start(c.width, c.height);
        append(data, {6, 0, 128, 0, 0, 0, 0, 0}); // Its template looks 128 rows up.
        append(file, segment(2, 38, {}, data));
        jbig2_decoder decoder;
        decoder.read(file);
        EXPECT_STREQ(decoder.damage(), c.damage) << c.width;
    }
}

TEST(JBIG2, largeDrawingsHaveRoom) {
    EXPECT_NO_THROW(jbig2_bitmap(19866, 28087)); // A0 at 600 dpi
    // 2 to the power of 40 pixels would take 128 GiB.
    EXPECT_THROW(jbig2_bitmap(1 << 20, 1 << 20), jbig2_trouble);
}

TEST(JBIG2, hugeRegionsOnASmallPageEnd) {
    // Each region has 2 to the power of 29 pixels, though just three bytes of facsimile data stand
    // for them and the page shows only 64 by 40.
    bytes file = page_segment(64, 40), data = region_start(1 << 15, 1 << 14);
    append(data, {1, 0, 0x10, 0x01}); // facsimile data without a row
    for (uint32_t number = 2; number < 4; ++number)
        append(file, segment(number, 38, {}, data));
    jbig2_decoder decoder;
    decoder.read(file);
    EXPECT_STREQ(decoder.damage(), "Regions are too large");
}

TEST(JBIG2, fewBytesDoNotFillTheMemoryWithEmptySymbolsOrPatterns) {
    // The numbers below are 2 to the power of 27, and no data stand behind them. They have to be
    // refused by the count alone, before room is made for that many.
    bytes symbols{0, 1}, patterns{1, 1, 1}; // Both have facsimile data.
    put(symbols, 1 << 27, 4);
    put(symbols, 1 << 27, 4);
    put(patterns, 1 << 27, 4);
    jbig2_decoder first, second;
    first.read(segment(0, 0, {}, symbols));
    second.read(segment(0, 16, {}, patterns));
    EXPECT_STREQ(first.damage(), "Too many symbols");
    EXPECT_STREQ(second.damage(), "Too many patterns");
}

TEST(JBIG2, aDictionaryEndsWhereItsDataDo) {
    bytes data{0x08, 0, 1, 0};
    put(data, 1000, 4);
    put(data, 1000, 4);
    append(data, {0x1d, 0xba, 0xfe, 0, 0xff, 0xff, 0, 0, 0, 0}); // What follows the marker is never read.
    struct endless {};
    jbig2_decoder decoder;
    // The decoder calls this while it works. An exception after a million calls turns a decoder
    // that goes on without data into a failed test instead of one that hangs.
    decoder.between_rows = [questions = 0](int64_t) mutable {
        if (++questions > 1'000'000)
            throw endless();
    };
    EXPECT_NO_THROW(decoder.read(segment(0, 0, {}, data)));
    EXPECT_STREQ(decoder.damage(), "Data end too early");
}

// A dictionary that exports the empty symbols of an earlier one, and adds some.
bytes empty_symbols(uint32_t number, const bytes& earlier, uint32_t before, uint32_t added) {
    bytes data{0, 0};
    for (const jbig2_pixel& pixel : usual[0]) {
        data.push_back(static_cast<uint8_t>(pixel.x));
        data.push_back(static_cast<uint8_t>(pixel.y));
    }
    // The exported symbols include those of the earlier dictionary, the new ones only those that
    // are added here. Without new ones no height is written at all, and the export runs are the
    // only coded data.
    put(data, before + added, 4);
    put(data, added, 4);
    mq_encoder coder;
    number_encoder height, width, exported;
    if (added) {
        height.encode(coder, 0);
        for (uint32_t i = 0; i < added; ++i)
            width.encode(coder, 0);
        width.encode(coder, number_encoder::out_of_band);
    }
    exported.encode(coder, 0);
    exported.encode(coder, before + added);
    append(data, coder.finish());
    return segment(number, 0, earlier, data);
}

TEST(JBIG2, fewBytesDoNotPileUpDictionaries) {
    constexpr uint32_t count = 1 << 18, dictionaries = 20;
    const bytes first = empty_symbols(0, {}, 0, count), page = page_segment(64, 40);
    bytes again = first, patterns, references = first, text = region_start(64, 40);
    // 18 more dictionaries, each with no symbols of its own, export the same 262,144 again. That
    // makes 4,718,592 entries from very few bytes.
    for (uint32_t number = 2; number < dictionaries; ++number)
        append(again, empty_symbols(number, {0}, count, 0));
    for (uint32_t number = 2; number < 80; ++number)
        append(patterns, segment(number, 16, {}, {1, 1, 0, 0, 0, 255, 255, 0, 0x10, 0x01}));
    text.resize(text.size() + 20);
    append(references, page);
    append(references, empty_symbols(2, {0}, count, 1));
    // Naming the same dictionary three times counts three times: 3 * 262,144 + 262,145 = 1,048,577
    // symbols.
    append(references, segment(3, 6, {0, 0, 0, 2}, text));
    for (const auto& [file, damage] : {std::pair{again, "Dictionaries are too large"},
                                       {patterns, "Dictionaries are too large"},
                                       {references, "Too many symbols"}}) {
        jbig2_decoder decoder;
        decoder.read(file);
        EXPECT_STREQ(decoder.damage(), damage);
    }
}

// Its lines have no code, and each takes two bits.
TEST(JBIG2, fewBytesDoNotPileUpTables) {
    const auto table = [](uint32_t number, int32_t high) {
        bytes data{0};
        put(data, 0, 4);
        put(data, static_cast<uint32_t>(high), 4);
        // 19,991 zero bytes behind the 9 of the header hold 79,964 lines of two bits, enough for
        // the 65,536 that a bound of 1 << 16 asks for. With INT32_MAX as the bound the data end
        // long before the lines do.
        data.resize(20000);
        return segment(number, 53, {}, data);
    };
    bytes file;
    for (uint32_t number = 2; number < 250; ++number)
        append(file, table(number, 1 << 16));
    for (const auto& [data, damage] :
         {std::pair{table(2, INT32_MAX), "Bad table segment"}, {file, "Dictionaries are too large"}}) {
        jbig2_decoder decoder;
        decoder.read(data);
        EXPECT_STREQ(decoder.damage(), damage);
    }
}

// All of the grid's cells lie in one place.
bytes piled_halftone(uint32_t x) {
    const bytes no_rows{0, 0x10, 0x01}; // facsimile data
    bytes patterns{1, 255, 255, 0, 0, 0, 0}, data = region_start(1024, 1024);
    append(patterns, no_rows);
    data.push_back(1);
    // The grid of 2048 by 1024 cells, its start in 256ths of a pixel, and a step of 0 packed into
    // one value. With x at 0 each cell draws the same 255 by 255 pixels. With x at 2000 they all
    // lie right of the region, so nothing is drawn but the cells still have to be gone through.
    for (const uint32_t value : {uint32_t{2048}, uint32_t{1024}, x << 8, uint32_t{0}, uint32_t{0}})
        put(data, value, 4);
    append(data, no_rows);
    bytes file = segment(0, 16, {}, patterns);
    append(file, page_segment(64, 40));
    append(file, segment(3, 22, {0}, data));
    return file;
}

TEST(JBIG2, halftonesThatPileUpTheirPatternsEnd) {
    jbig2_decoder decoder;
    decoder.read(piled_halftone(0));
    EXPECT_STREQ(decoder.damage(), "Too many marks in a region");
}

TEST(JBIG2, tinyHalftonesWithHugeGridsEnd) {
    const bytes no_rows{0, 0x10, 0x01};
    bytes patterns{1, 1, 1}, data = region_start(1, 1);
    put(patterns, 0xffff, 4); // Their numbers take 16 planes.
    append(patterns, no_rows);
    data.push_back(1);
    // The grid starts at column 1000 and so lies outside the region of a single pixel. Still, 16
    // planes of 65,536 cells are decoded for each region, and the 300 regions together come to
    // some 314 million.
    for (const uint32_t value : {256, 256, 1000 << 8, 0, 0})
        put(data, value, 4);
    for (int plane = 0; plane < 16; ++plane)
        append(data, no_rows);
    bytes file = segment(0, 16, {}, patterns);
    append(file, page_segment(64, 40));
    for (int i = 0; i < 300; ++i)
        append(file, segment(3, 22, {0}, data));
    jbig2_decoder decoder;
    decoder.read(file);
    EXPECT_STREQ(decoder.damage(), "Regions are too large");
}

TEST(JBIG2, anAbortEndsARegionBeforeItIsComplete) {
    constexpr int32_t rows = 1000;
    bytes fax_page = page_segment(8, rows), data = region_start(8, rows);
    data.push_back(1);
    append(data, facsimile(jbig2_bitmap(8, rows)));
    append(fax_page, segment(2, 38, {}, data));
    // Both kinds have plenty of rows to go through but little to draw. The exception has to come
    // out of read() unchanged, and not be taken for damage in the file.
    for (const bytes& file : {fax_page, piled_halftone(2000)}) {
        struct aborted {};
        jbig2_decoder decoder;
        decoder.between_rows = [questions = 0](int64_t) mutable {
            if (++questions > 100)
                throw aborted();
        };
        EXPECT_THROW(decoder.read(file), aborted);
    }
}

TEST(JBIG2, halftones) {
    constexpr int size = 4, count = 6, across = 24, down = 11;
    for (int shape = 0; shape < 4; ++shape) {
        // The patterns stand side by side in one picture and are coded as such. The value of a
        // cell chooses its pattern by the column value * size.
        const jbig2_bitmap patterns = picture(size * count, size, 9);
        bytes data{static_cast<uint8_t>(shape << 1), size, size};
        put(data, count - 1, 4);
        // The first pixel looks one pattern to the left in the same row. The offsets are not
        // written to the file, as they follow from the shape and the width of the patterns.
        std::array<jbig2_pixel, 4> adaptive{{{-size, 0}, {-3, -1}, {2, -2}, {-2, -2}}};
        {
            mq_encoder coder;
            jbig2_contexts contexts(65536);
            encode_generic(coder, contexts, patterns, shape, false, adaptive);
            append(data, coder.finish());
        }
        bytes file = segment(0, 16, {}, data);
        append(file, page_segment(120, 60));

        // A grid that is turned a little. Values come as Gray codes, the highest bits first. Every other file leaves
        // out the values of the cells that lie outside the region.
        const int32_t x0 = 300, y0 = 1500, step_x = 1100, step_y = 130;
        data = region_start(120, 60);
        const bool skips = shape % 2;
        data.push_back(static_cast<uint8_t>(shape << 1 | skips << 3));
        for (int32_t value : {across, down, x0, y0})
            put(data, static_cast<uint32_t>(value), 4);
        put(data, step_x, 2);
        put(data, step_y, 2);
        jbig2_bitmap expected(120, 60), outside(across, down), planes[3];
        for (jbig2_bitmap& plane : planes)
            plane = jbig2_bitmap(across, down);
        for (int m = 0; m < down; ++m)
            for (int n = 0; n < across; ++n) {
                // The shift rounds down, for negative numbers too. Cell 1 of row 0 lies at 1400 >>
                // 8 = 5 and 1370 >> 8 = 5. Cell 23 of that row lies at y = -1490 >> 8 = -6, so its
                // four rows end above the region.
                const int x = (x0 + m * step_y + n * step_x) >> 8, y = (y0 + m * step_x - n * step_y) >> 8;
                if (x + size <= 0 || x >= expected.width || y + size <= 0 || y >= expected.height) {
                    outside.row(m)[n / 8] |= static_cast<uint8_t>(0x80 >> n % 8);
                    // The planes stay white here. Skipped cells count as white in the contexts of
                    // others, and in the files that skip none they are coded as the value 0 and
                    // draw nothing.
                    continue;
                }
                // Neighbouring values differ in one bit of the code: 3 gives 3 ^ 1 = 2, and 4
                // gives 4 ^ 2 = 6. The decoder gets a value back by combining each plane with the
                // one above it by xor.
                const int value = (m * n + n / 3) % count, code = value ^ value >> 1;
                for (int i = 0; i < 3; ++i)
                    if (code >> i & 1)
                        planes[i].row(m)[n / 8] |= static_cast<uint8_t>(0x80 >> n % 8);
                expected.compose(patterns.part(value * size, 0, size, size), x, y, jbig2_operator::or_);
            }
        // The planes use another first pixel than the patterns did. It isn't written to the file
        // either, and depends on the shape alone.
        adaptive[0] = {shape <= 1 ? 3 : 2, -1};
        mq_encoder coder;
        jbig2_contexts contexts(65536);
        // All planes go through one coder with the same contexts, so the statistics of the upper
        // ones carry over to the lower.
        for (int i = 2; i >= 0; --i)
            encode_generic(coder, contexts, planes[i], shape, false, adaptive, skips ? &outside : nullptr);
        append(data, coder.finish());
        append(file, segment(3, 22, {0}, data));
        SCOPED_TRACE(shape);
        expect_page(file, expected);
    }
}

TEST(JBIG2, composition) {
    std::mt19937 random(8);
    for (int i = 0; i < 300; ++i) {
        const jbig2_bitmap source = picture(1 + random() % 40, 1 + random() % 9, random());
        const jbig2_bitmap before = picture(1 + random() % 40, 1 + random() % 9, random());
        // Offsets from -25 to 24 and from -6 to 5 let the source stick out on each side, start
        // within a byte, or miss the target altogether.
        const int32_t x = static_cast<int32_t>(random() % 50) - 25, y = static_cast<int32_t>(random() % 12) - 6;
        const int op = static_cast<int>(random() % 5);
        jbig2_bitmap after = before;
        after.compose(source, x, y, static_cast<jbig2_operator>(op));
        for (int32_t v = 0; v < before.height; ++v)
            for (int32_t u = 0; u < before.width; ++u) {
                const int old = before.get(u, v), made = source.get(u - x, v - y);
                const bool inside = u >= x && v >= y && u < x + source.width && v < y + source.height;
                // In the order of the operators' numbers: or, and, xor, equal, replace. Pixels
                // that the source does not cover have to stay as they were.
                const int results[] = {old | made, old & made, old ^ made, !(old ^ made), made};
                ASSERT_EQ(after.get(u, v), inside ? results[op] : old) << op << " at " << u << ", " << v;
            }
    }
}

// Each leaves no code free, and its values follow one another.
TEST(JBIG2, standardTables) {
    for (int i = 1; i <= 15; ++i) {
        const jbig2_table table = jbig2_huffman_table::standard(i);
        double codes = 0;
        std::map<int64_t, int64_t> ranges;
        for (const auto& line : table->lines) {
            // A code of n bits uses up a share of 2 to the power of -n. The shares add up to
            // exactly 1 when no code is free and none is given twice, and as powers of two they
            // add without rounding.
            codes += std::ldexp(1.0, -line.prefix_length);
            if (line.kind == line.normal)
                ranges[line.low] = line.low + (int64_t{1} << line.range_length);
        }
        EXPECT_EQ(codes, 1) << "table " << i;
        // Compares the end of each range with the start of the next. The last one is open upwards,
        // so only its start is checked, and the lines for low values and for out of band take no
        // part.
        for (auto next = ranges.begin(), range = next++; next != ranges.end(); range = next++)
            EXPECT_EQ(range->second, next->first) << "table " << i;
    }
}

TEST(JBIG2, damagedFilesEnd) {
    std::mt19937 random(7);
    bytes file = symbols_segment({picture(9, 12, 3), picture(17, 14, 4)});
    append(file, page_segment(100, 50));
    append(file, generic_segment(3, picture(100, 50, 2), 1, true, usual[1]));
    for (int i = 0; i < 1000; ++i) {
        bytes damaged = file;
        // Changes one to four bytes. About a third of them get a single set bit, the others a
        // random value. The seed is fixed, so a failure comes back on the next run.
        for (uint32_t n = 1 + random() % 4; n > 0; --n)
            damaged[random() % damaged.size()] = static_cast<uint8_t>(random() % 3 ? random() : 1u << random() % 8);
        try {
            // Any picture will do as long as the decoder ends and keeps to a limit of 1 GiB.
            // Giving up with jbig2_trouble is fine too, while another exception fails the test.
            EXPECT_LE(decoded(damaged).bits.size(), size_t{1} << 30);
        } catch (const jbig2_trouble&) {
        }
    }
}

} // namespace
} // namespace rip
