/*
 * Decodes the contents of JBIG2 segments: Huffman tables, generic, refinement, text and halftone
 * regions, and the symbol and pattern dictionaries that regions draw from. The entry functions
 * read a segment's header fields in stream order, then set up either an arithmetic decoder with
 * its contexts or a bit reader with Huffman tables or facsimile codes. Symbol dictionaries reuse
 * the generic, refinement and text decoders and must carry on with the same contexts and stream
 * position from one symbol to the next. Malformed data throw jbig2_trouble, while damage that can
 * be bridged only sets the reader's has_wrong_bits flag. Long loops report their work to a
 * listener, which may throw to stop them.
 */
#include "rip/images/filters/jbig2.h"

#include "rip/images/filters/ccitt.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <utility>

namespace rip {

// ----- Huffman codes

jbig2_huffman_table::jbig2_huffman_table(std::vector<line> given) : lines(std::move(given)) {
    // A prefix length of 0 marks a value that has no code. Such lines must go before codes are
    // handed out.
    std::erase_if(lines, [](const line& l) { return l.prefix_length <= 0; });
    // The sort has to be stable: lines with equally long prefixes get their codes in the order in
    // which they were given.
    std::stable_sort(lines.begin(), lines.end(),
                     [](const line& a, const line& b) { return a.prefix_length < b.prefix_length; });
    // Codes count upwards and are lengthened with zeros at each longer prefix. Lengths 1, 2, 3, 3
    // give the codes 0, 10, 110 and 111.
    uint64_t code = 0;
    int length = 0;
    for (line& l : lines) {
        if (l.prefix_length > 32)
            throw jbig2_trouble{"Bad Huffman table"};
        code <<= l.prefix_length - length;
        length = l.prefix_length;
        l.code = static_cast<uint32_t>(code++);
    }
}

// Tries one prefix length after another, reading only the bits by which the next length is longer.
// In table B.1, the bits 110 fail at lengths 1 and 2 and at length 3 match the line that starts at
// 272; 16 more bits with the value 5 then make 277. A table without lines throws at once.
int64_t jbig2_huffman_table::decode(jbig2_reader& in) const {
    uint32_t code = 0;
    int length = 0;
    for (auto first = lines.begin(); first != lines.end();) {
        const int more = first->prefix_length - length;
        // The first prefix can be 32 bits long, and shifting a 32-bit number by 32 is undefined,
        // so nothing is shifted before the first read.
        code = (length ? code << more : 0) | in.read_bits(more);
        length = first->prefix_length;
        const auto next = std::ranges::upper_bound(first, lines.end(), length, {}, &line::prefix_length);
        const uint32_t index = code - first->code; // The codes of one length follow one another.
        if (index < static_cast<size_t>(next - first)) {
            const line& found = first[index];
            if (found.kind == line::oob)
                return out_of_band;
            // A `lower` line counts downwards from its first value, so its range is subtracted.
            const int64_t distance = in.read_bits(found.range_length);
            return found.kind == line::lower ? found.low - distance : found.low + distance;
        }
        first = next;
    }
    throw jbig2_trouble{"Bad Huffman code"};
}

jbig2_table jbig2_huffman_table::parse(jbig2_reader in) {
    constexpr size_t most_lines = 1 << 16; // The standard's own tables have at most 22.
    // Bit 0 tells whether an out-of-band line follows; bits 1 to 3 and 4 to 6 hold the widths of
    // the two length fields, less one.
    const uint32_t flags = in.number(1);
    const int prefix_bits = static_cast<int>(flags >> 1 & 7) + 1, range_bits = static_cast<int>(flags >> 4 & 7) + 1;
    const int32_t low = static_cast<int32_t>(in.number(4)), high = static_cast<int32_t>(in.number(4));
    std::vector<line> lines;
    // Held in 64 bits because a range of 32 bits takes it past what an int32_t can hold. A line's
    // own start still fits: it is either `low` or below `high`.
    int64_t next = low;
    // One line is read even if `high` is not above `low`. Ranges of 0 bits advance by just one
    // value, which is why the number of lines needs a limit.
    do {
        const int prefix = static_cast<int>(in.read_bits(prefix_bits)),
                  range = static_cast<int>(in.read_bits(range_bits));
        if (range > 32 || lines.size() == most_lines)
            throw jbig2_trouble{"Bad table segment"};
        lines.push_back({prefix, range, static_cast<int32_t>(next)});
        next += int64_t{1} << range;
    } while (next < high);
    // The two open-ended lines come after the others: one from `low` - 1 downwards, one from
    // `high` upwards. The maximum keeps the subtraction from overflowing when `low` is INT32_MIN.
    lines.push_back({static_cast<int>(in.read_bits(prefix_bits)), 32, std::max(low, INT32_MIN + 1) - 1, line::lower});
    lines.push_back({static_cast<int>(in.read_bits(prefix_bits)), 32, high});
    if (flags & 1)
        lines.push_back({static_cast<int>(in.read_bits(prefix_bits)), 0, 0, line::oob});
    return std::make_shared<jbig2_huffman_table>(std::move(lines));
}

// `number` runs from 1 to 15 and is not checked here. The tables are built at the first call and
// shared from then on. The order of lines within a table matters, since lines with equal prefix
// lengths take their codes in that order.
jbig2_table jbig2_huffman_table::standard(int number) {
    constexpr auto lower = line::lower, oob = line::oob;
    const auto table = [](std::vector<line> rows) { return std::make_shared<jbig2_huffman_table>(std::move(rows)); };
    // Each line has the lengths of its prefix and its range, and its first value.
    // clang-format off
    static const jbig2_table tables[] = {
        // B.1
        table({{1, 4, 0}, {2, 8, 16}, {3, 16, 272}, {3, 32, 65808}}),
        // B.2
        table({{1, 0, 0}, {2, 0, 1}, {3, 0, 2}, {4, 3, 3}, {5, 6, 11}, {6, 32, 75}, {6, 0, 0, oob}}),
        // B.3
        table({{8, 8, -256}, {1, 0, 0}, {2, 0, 1}, {3, 0, 2}, {4, 3, 3}, {5, 6, 11}, {8, 32, -257, lower}, {7, 32, 75},
               {6, 0, 0, oob}}),
        // B.4
        table({{1, 0, 1}, {2, 0, 2}, {3, 0, 3}, {4, 3, 4}, {5, 6, 12}, {5, 32, 76}}),
        // B.5
        table({{7, 8, -255}, {1, 0, 1}, {2, 0, 2}, {3, 0, 3}, {4, 3, 4}, {5, 6, 12}, {7, 32, -256, lower},
               {6, 32, 76}}),
        // B.6
        table({{5, 10, -2048}, {4, 9, -1024}, {4, 8, -512}, {4, 7, -256}, {5, 6, -128}, {5, 5, -64}, {4, 5, -32},
               {2, 7, 0}, {3, 7, 128}, {3, 8, 256}, {4, 9, 512}, {4, 10, 1024}, {6, 32, -2049, lower}, {6, 32, 2048}}),
        // B.7
        table({{4, 9, -1024}, {3, 8, -512}, {4, 7, -256}, {5, 6, -128}, {5, 5, -64}, {4, 5, -32}, {4, 5, 0},
               {5, 5, 32}, {5, 6, 64}, {4, 7, 128}, {3, 8, 256}, {3, 9, 512}, {3, 10, 1024}, {5, 32, -1025, lower},
               {5, 32, 2048}}),
        // B.8
        table({{8, 3, -15}, {9, 1, -7}, {8, 1, -5}, {9, 0, -3}, {7, 0, -2}, {4, 0, -1}, {2, 1, 0}, {5, 0, 2},
               {6, 0, 3}, {3, 4, 4}, {6, 1, 20}, {4, 4, 22}, {4, 5, 38}, {5, 6, 70}, {5, 7, 134}, {6, 7, 262},
               {7, 8, 390}, {6, 10, 646}, {9, 32, -16, lower}, {9, 32, 1670}, {2, 0, 0, oob}}),
        // B.9
        table({{8, 4, -31}, {9, 2, -15}, {8, 2, -11}, {9, 1, -7}, {7, 1, -5}, {4, 1, -3}, {3, 1, -1}, {3, 1, 1},
               {5, 1, 3}, {6, 1, 5}, {3, 5, 7}, {6, 2, 39}, {4, 5, 43}, {4, 6, 75}, {5, 7, 139}, {5, 8, 267},
               {6, 8, 523}, {7, 9, 779}, {6, 11, 1291}, {9, 32, -32, lower}, {9, 32, 3339}, {2, 0, 0, oob}}),
        // B.10
        table({{7, 4, -21}, {8, 0, -5}, {7, 0, -4}, {5, 0, -3}, {2, 2, -2}, {5, 0, 2}, {6, 0, 3}, {7, 0, 4}, {8, 0, 5},
               {2, 6, 6}, {5, 5, 70}, {6, 5, 102}, {6, 6, 134}, {6, 7, 198}, {6, 8, 326}, {6, 9, 582}, {6, 10, 1094},
               {7, 11, 2118}, {8, 32, -22, lower}, {8, 32, 4166}, {2, 0, 0, oob}}),
        // B.11
        table({{1, 0, 1}, {2, 1, 2}, {4, 0, 4}, {4, 1, 5}, {5, 1, 7}, {5, 2, 9}, {6, 2, 13}, {7, 2, 17}, {7, 3, 21},
               {7, 4, 29}, {7, 5, 45}, {7, 6, 77}, {7, 32, 141}}),
        // B.12
        table({{1, 0, 1}, {2, 0, 2}, {3, 1, 3}, {5, 0, 5}, {5, 1, 6}, {6, 1, 8}, {7, 0, 10}, {7, 1, 11}, {7, 2, 13},
               {7, 3, 17}, {7, 4, 25}, {8, 5, 41}, {8, 32, 73}}),
        // B.13
        table({{1, 0, 1}, {3, 0, 2}, {4, 0, 3}, {5, 0, 4}, {4, 1, 5}, {3, 3, 7}, {6, 1, 15}, {6, 2, 17}, {6, 3, 21},
               {6, 4, 29}, {6, 5, 45}, {7, 6, 77}, {7, 32, 141}}),
        // B.14
        table({{3, 0, -2}, {3, 0, -1}, {1, 0, 0}, {3, 0, 1}, {3, 0, 2}}),
        // B.15
        table({{7, 4, -24}, {6, 2, -8}, {5, 1, -4}, {4, 0, -2}, {3, 0, -1}, {1, 0, 0}, {3, 0, 1}, {4, 0, 2}, {5, 1, 3},
               {6, 2, 5}, {7, 4, 9}, {7, 32, -25, lower}, {7, 32, 25}}),
    };
    // clang-format on
    return tables[number - 1];
}

namespace {

constexpr int64_t out_of_band = jbig2_huffman_table::out_of_band;

// ----- numbers from the arithmetic decoder

class number_decoder {
public:
    // Reads a sign, then up to five bits that choose a range, then the offset within it. After a
    // positive sign, the bits 1, 1, 0 choose the range of 6 bits that starts at 20, and 000101
    // makes it 25.
    int64_t decode(mq_decoder& in) {
        static constexpr struct {
            int bits;
            int64_t first;
        } ranges[] = {{2, 0}, {4, 4}, {6, 20}, {8, 84}, {12, 340}, {32, 4436}};
        // The bits read so far, behind a leading 1, choose the context of the next one. From 256
        // on, only the last eight bits are kept below a fixed top bit, so the index stays under
        // 512.
        int previous = 1;
        const auto bit = [&] {
            const int decision = in.decode(contexts[static_cast<size_t>(previous)]);
            previous = previous < 256 ? previous << 1 | decision : ((previous << 1 | decision) & 511) | 256;
            return decision;
        };
        const bool negative = bit();
        int range = 0;
        while (range < 5 && bit())
            ++range;
        int64_t value = 0;
        for (int i = 0; i < ranges[range].bits; ++i)
            value = value << 1 | bit();
        value += ranges[range].first;
        if (!negative)
            return value;
        // Minus zero is no number of its own and serves as the out-of-band mark.
        return value ? -value : out_of_band;
    }

private:
    std::array<mq_context, 512> contexts{};
};

class identifier_decoder {
public:
    // One context for each prefix of an identifier. The leading 1 in `previous` keeps prefixes of
    // different lengths apart, and the index stays below 1 << length because the last bit is no
    // longer used to choose a context.
    explicit identifier_decoder(int length) : length(length), contexts(size_t{1} << length) {}
    uint32_t decode(mq_decoder& in) {
        // With a length of 3, the bits 1, 0, 1 turn 1 into 3, 6 and 13; taking off 8 leaves 5. A
        // length of 0 reads nothing and gives 0.
        uint32_t previous = 1;
        for (int i = 0; i < length; ++i)
            previous = previous << 1 | static_cast<uint32_t>(in.decode(contexts[previous]));
        return previous - (1u << length);
    }

private:
    int length;
    jbig2_contexts contexts;
};

// Bits needed for the numbers below count.
int bits_for(size_t count) { return count < 2 ? 0 : std::bit_width(count - 1); }

// The pixels take `cost` times as long as those of a plain bitmap.
void expect_data(mq_decoder& in, int64_t pixels, int64_t cost = 1) {
    // The listener comes first, so that a job can be stopped before more work is done. `cost`
    // weighs only what the listener hears; the test for the end of the data uses the plain number
    // of pixels.
    if (in.between_rows)
        (*in.between_rows)(pixels * cost);
    if (!in.may_go_on(pixels))
        throw jbig2_trouble{"Data end too early"};
}

// Arithmetic codes have no checksum, but damaged ones lose their step, and then end far from where their data do. A
// sound encoder may leave out the last bytes, of which only blank pixels are made.
void check_end(const jbig2_reader& from, const mq_decoder& decoder, int64_t pixels) {
    // An image of 4096 by 4096 pixels may end 64 + 128 = 192 away from the end of its data. Beyond
    // that the damage is only noted, and the pixels are kept.
    constexpr int64_t usual_distance = 64, blank_pixels_of_a_byte = 1 << 17;
    if (from.has_wrong_bits && decoder.distance_from_end() > usual_distance + pixels / blank_pixels_of_a_byte)
        *from.has_wrong_bits = true;
}
int64_t pixels_of(const jbig2_bitmap& bitmap) { return int64_t{bitmap.width} * bitmap.height; }

constexpr size_t most_symbols = 1 << 20; // Empty ones need no data.
constexpr int64_t pixels_for_each = 512; // Even an empty symbol or pattern takes memory and time.

// Symbol numbers run through the dictionaries in the order in which they are referred to. The list
// holds shared pointers, so the bitmaps themselves are not copied.
std::vector<jbig2_symbol> all_symbols(const jbig2_referred& referred) {
    std::vector<jbig2_symbol> symbols;
    for (const jbig2_symbol_dictionary* dictionary : referred.dictionaries) {
        if (symbols.size() + dictionary->symbols.size() > most_symbols)
            throw jbig2_trouble{"Too many symbols"};
        symbols.insert(symbols.end(), dictionary->symbols.begin(), dictionary->symbols.end());
    }
    return symbols;
}

// The symbols or patterns of a region may overlap, but a few bytes could pile up huge ones for hours.
class mark_limit {
public:
    // A region of 1000 by 1000 pixels allows 16,000,000 + 16,777,216 pixels of marks in total.
    mark_limit(const jbig2_bitmap& region, const mq_listener* between_marks)
        : pixels_left(most_layers * region.width * region.height + most_more), between_marks(between_marks) {}
    void count(int64_t pixels) {
        constexpr int64_t each = 4; // Marks take time even where they lie outside.
        constexpr int64_t copied_for_decoded = 16, portion = 1 << 16;
        // The extra 4 makes marks of no pixels use up the limit too, so a huge number of them also
        // comes to an end.
        if ((pixels_left -= pixels + each) < 0)
            throw jbig2_trouble{"Too many marks in a region"};
        // Copied pixels are gathered until there are at least 65536, then reported as a sixteenth
        // of that, 4096 decoded ones, as copying is so much quicker. The exchange starts the next
        // portion.
        copied += pixels;
        if (between_marks && copied >= portion)
            (*between_marks)(std::exchange(copied, 0) / copied_for_decoded);
    }

private:
    static constexpr int64_t most_layers = 16, most_more = 1 << 24;
    int64_t pixels_left, copied = 0;
    const mq_listener* between_marks;
};

// Bounds a coded number before it is narrowed to 32 bits. The limit of 2^30 leaves room for small
// sums such as (rdw >> 1) + rdx.
int32_t checked(int64_t value) {
    if (value < -(1 << 30) || value > 1 << 30)
        throw jbig2_trouble{"Bad number"};
    return static_cast<int32_t>(value);
}

} // namespace

// ----- generic regions

void jbig2_generic_params::read_adaptive(jbig2_reader& in) {
    // Template 0 has four adaptive pixels, the others one. Both bytes of a pixel are read before
    // it can be reset, so the reader stays in step.
    for (int i = 0; i < (shape == 0 ? 4 : 1); ++i) {
        jbig2_pixel& pixel = adaptive[static_cast<size_t>(i)];
        pixel.x = in.signed_byte();
        pixel.y = in.signed_byte();
        if (pixel.y > 0) // Pixels that are yet to come count as white, as do all from this one on.
            pixel = {};
    }
}

namespace {

// Where the pixels of a context lie; those with 9 are adaptive, in their order.
constexpr int8_t adaptive_mark = 9;
// Pixel i of a template supplies bit i of the context. Neighbours in a row stand one after
// another, from right to left, which lets jbig2_decode_generic fetch them together.
struct template_shape {
    int count;
    int8_t pixels[16][2]; // the lowest bit first
    // The context of the decision whether a row is like the one above it.
    int typical_context;
};
constexpr template_shape shapes[] = {
    {16,
     {{-1, 0},
      {-2, 0},
      {-3, 0},
      {-4, 0},
      {9, 0},
      {2, -1},
      {1, -1},
      {0, -1},
      {-1, -1},
      {-2, -1},
      {9, 0},
      {9, 0},
      {1, -2},
      {0, -2},
      {-1, -2},
      {9, 0}},
     0x9b25},
    {13,
     {{-1, 0},
      {-2, 0},
      {-3, 0},
      {9, 0},
      {2, -1},
      {1, -1},
      {0, -1},
      {-1, -1},
      {-2, -1},
      {2, -2},
      {1, -2},
      {0, -2},
      {-1, -2}},
     0x0795},
    {10, {{-1, 0}, {-2, 0}, {9, 0}, {1, -1}, {0, -1}, {-1, -1}, {-2, -1}, {1, -2}, {0, -2}, {-1, -2}}, 0x00e5},
    {10, {{-1, 0}, {-2, 0}, {-3, 0}, {-4, 0}, {9, 0}, {1, -1}, {0, -1}, {-1, -1}, {-2, -1}, {-3, -1}}, 0x0195}};

// The rows that a context looks at, a byte for each pixel, with room at both ends. The lowest bit is the pixel, the
// others are the seven to its left.
class pixel_window {
public:
    static constexpr int32_t margin = 260; // patterns look 255 to the left
    // The rows form a ring, with row y at y % rows, so only as many are kept as the template can
    // look back. New memory is zero, which makes the rows above the image white.
    pixel_window(int32_t width, int rows) : length(static_cast<size_t>(width) + 2 * margin), rows(rows) {
        constexpr size_t most_pixels = size_t{1} << 28; // A single row can be as long as a whole page.
        if (length * static_cast<size_t>(rows) > most_pixels)
            throw jbig2_trouble{"Image is too large"};
        pixels.resize(length * static_cast<size_t>(rows));
    }
    // dy: 0 or above.
    uint8_t* row(int32_t y, int dy) {
        // Adding `rows` keeps the sum from being negative. With 3 rows, y = 0 and dy = -2 give
        // ring row 1, which is still blank.
        return pixels.data() + static_cast<size_t>((y + dy + rows) % rows) * length + margin;
    }
    // A ring row still holds an older row. It is cleared with its margins, so that pixels yet to
    // be decoded and those outside the image read as white.
    void clear(int32_t y) { std::fill_n(row(y, 0) - margin, length, uint8_t(0)); }

private:
    const size_t length;
    const int rows;
    std::vector<uint8_t> pixels;
};

// Bits are added to the bitmap with OR, so its rows have to be blank beforehand.
void pack_row(const uint8_t* pixels, jbig2_bitmap& bitmap, int32_t y) {
    uint8_t* to = bitmap.row(y);
    for (int32_t x = 0; x < bitmap.width; x += 8) {
        uint64_t eight;
        // If the width is no multiple of 8, the last read goes up to 7 bytes past the row. They
        // lie in the margin, where the row decoder has left white pixels.
        std::memcpy(&eight, pixels + x, 8);
        if constexpr (std::endian::native == std::endian::big)
            eight = __builtin_bswap64(eight);
        // Each byte also carries its left neighbours; the mask leaves only the pixel itself.
        eight &= 0x0101010101010101;
        *to++ |= static_cast<uint8_t>(eight * 0x8040201008040201 >> 56); // each to its place in the top byte
    }
}

} // namespace

// Sorts the template's pixels by how they can be fetched: from the history of the current row, in
// groups from rows above, or singly. For each row it first gathers what the rows above add to
// every context, then decodes from left to right and packs the result. `contexts` and `in` carry
// on from call to call, so several bitmaps can share one stream.
void jbig2_decode_generic(mq_decoder& in, jbig2_contexts& contexts, const jbig2_generic_params& params,
                          jbig2_bitmap& bitmap) {
    if (bitmap.height == 0)
        return; // Such a bitmap may have any width.
    const template_shape& shape = shapes[params.shape];
    jbig2_pixel places[16];
    size_t next_adaptive = 0;
    // Fixed template pixels reach two rows up. An adaptive pixel at y = -5 raises the number of
    // rows to 6, the current one included.
    int rows = 3;
    for (int i = 0; i < shape.count; ++i) {
        const auto& pixel = shape.pixels[i];
        places[i] = pixel[0] == adaptive_mark ? params.adaptive[next_adaptive++] : jbig2_pixel{pixel[0], pixel[1]};
        rows = std::max(rows, 1 - places[i].y);
    }
    // Pixels of this row that follow each other from the last one on move through the context, which remembers eight of
    // them; others are looked up.
    int others[16], other_count = 0;
    // A bit is set for each context bit that can be taken straight from the history. In template 3
    // these are bits 0 to 3, and bit 4 as well if the adaptive pixel is at (-5, 0).
    uint32_t moving = 0;
    struct group { // neighbours in a row above
        jbig2_pixel last;
        int first_bit, count;
    } groups[16];
    int group_count = 0;
    // A group grows while the next context bit is the pixel one further left in the same row, up
    // to the eight pixels that a window byte holds. In template 3 the row above gives one group
    // with `last` at (1, -1), first_bit 5 and count 5. An adaptive pixel that happens to continue
    // a row joins its group.
    for (int i = 0; i < shape.count; ++i) {
        const jbig2_pixel place = places[i];
        if (place.y == 0 && place.x == -1 - i && i < 8)
            moving |= 1u << i;
        else if (place.y == 0)
            others[other_count++] = i;
        else if (i > 0 && place.y == places[i - 1].y && place.x == places[i - 1].x - 1 &&
                 groups[group_count - 1].count < 8)
            ++groups[group_count - 1].count;
        else
            groups[group_count++] = {place, i, 1};
    }

    pixel_window window(bitmap.width, rows);
    std::vector<uint16_t> above(static_cast<size_t>(bitmap.width)); // what the rows above add to the contexts
    bool repeats = false;
    for (int32_t y = 0; y < bitmap.height; ++y) {
        // Asked for repeated rows as well, so a tall image that says nothing new still lets the
        // listener in.
        expect_data(in, bitmap.width);
        window.clear(y);
        uint8_t* row = window.row(y, 0);
        // The decoded bit says whether the state changes, not what it is. After a 1, rows repeat
        // until the next 1.
        if (params.typical && in.decode(contexts[static_cast<size_t>(shape.typical_context)]))
            repeats = !repeats;
        if (repeats) {
            // The 8 bytes past the end are copied too, because the rows below look at them. If the
            // first row repeats, it copies a blank one.
            std::copy_n(window.row(y, -1), bitmap.width + 8, row);
            pack_row(row, bitmap, y);
            continue;
        }
        std::fill(above.begin(), above.end(), uint16_t(0));
        for (int i = 0; i < group_count; ++i) {
            // The byte at the group's rightmost pixel already holds the others in its higher bits,
            // so one mask and one multiplication move the whole group to its place in the context.
            const uint8_t* source = window.row(y, groups[i].last.y) + groups[i].last.x;
            const uint8_t mask = static_cast<uint8_t>((1 << groups[i].count) - 1);
            const uint16_t factor = static_cast<uint16_t>(1 << groups[i].first_bit);
            for (size_t x = 0; x < above.size(); ++x)
                above[x] |= static_cast<uint16_t>((source[x] & mask) * factor);
        }
        // A decoder of its own stays in registers: contexts and pixels are bytes, which may lie anywhere.
        mq_decoder coder = in;
        // `count` is either a constant 0, for which the loop over single pixels disappears, or the
        // real number. The copied decoder must be stored back after the row, or the next row would
        // decode the same data again.
        const auto decode_row = [&, learned = contexts.data(), width = bitmap.width, skip = params.skip,
                                 upper = above.data(), moving](auto count) {
            uint32_t history = 0;
            for (int32_t x = 0; x < width; ++x) {
                uint32_t context = (history & moving) | upper[x];
                for (int i = 0; i < count; ++i)
                    context |= (row[x + places[others[i]].x] & 1u) << others[i];
                // White surroundings mostly stay white.
                if (!(context | history) && count == 0 && !skip && x + 8 <= width) {
                    // Eight pixels can be taken at once if each of their contexts is 0: nothing
                    // black in the history, nothing from above for all eight, no single pixels to
                    // look up and none to skip. The test of x + 8 against the width keeps the read
                    // within `above`. The skipped bytes need no writing, since the row was
                    // cleared, and x += 7 together with the loop's own step makes eight.
                    uint64_t next[2];
                    std::memcpy(next, upper + x, sizeof next);
                    if (!(next[0] | next[1]) && !(learned[0] & 1) && coder.decode_run(learned[0], 8)) {
                        x += 7;
                        continue;
                    }
                }
                uint32_t pixel = 0;
                // A skipped pixel is white and takes nothing from the decoder.
                if (!skip || !skip->get(x, y))
                    pixel = static_cast<uint32_t>(coder.decode(learned[context]));
                // The stored byte holds this pixel and the seven before it, as the groups of the
                // following rows expect.
                history = (history << 1 | pixel) & 255;
                row[x] = static_cast<uint8_t>(history);
            }
            // Lets the last pixels move out through eight bytes past the end. A group whose
            // rightmost pixel lies beyond the edge then still sees those inside: the byte at
            // `width` + 1 has the last pixel in bit 2.
            for (int32_t x = width; x < width + 8; ++x)
                row[x] = static_cast<uint8_t>(history <<= 1);
        };
        if (other_count == 0)
            decode_row(std::integral_constant<int, 0>());
        else
            decode_row(other_count);
        in = coder;
        pack_row(row, bitmap, y);
    }
}

// Returns the number of bytes used, which callers need when more data follow. `in.at` and `end`
// count bits. Rows are decoded against the one before until the bitmap is full, the data end or
// the end-of-block mark appears.
size_t jbig2_decode_mmr(const jbig2_reader& from, jbig2_bitmap& bitmap) {
    const std::span<const uint8_t> data = from.data;
    fax_reader in{data};
    const auto at_mark = [](const fax_reader& reader) { return reader.peek(24) == fax_end_of_block; };
    fax_row reference, row;
    size_t end = data.size() * 8;
    int32_t mended_rows = 0;
    for (int32_t y = 0; y < bitmap.height && in.at <= end && !at_mark(in); ++y) {
        from.let_others_in(bitmap.width);
        const size_t start = in.at;
        if (!fax_decode_2d(in, bitmap.width, reference, row)) {
            // The first bad row starts a search for the mark, bit by bit from the beginning of the
            // data. Where it is found, it becomes the new end for the rows that are left.
            if (mended_rows == 0) { // Codes out of step can run over the mark, into the data that follow.
                fax_reader mark{data};
                while (mark.at < end && !at_mark(mark))
                    ++mark.at;
                end = mark.at;
            }
            if (++mended_rows > fax_most_mended_rows)
                break;
            // The failed attempt has moved the reader, so mending starts again from the beginning
            // of the row.
            in.at = start;
            fax_mend_2d(in, bitmap.width, reference, row);
        }
        fax_paint(row, bitmap.width, true, {bitmap.row(y), bitmap.stride});
        // The row just made becomes the reference for the next one, and the old reference's
        // storage is used again.
        std::swap(row, reference);
    }
    // After damage the reader's place means little. Going to `end` lets the data behind this
    // bitmap be found all the same.
    if (mended_rows > 0) {
        in.at = end;
        if (from.has_wrong_bits)
            *from.has_wrong_bits = true;
    }
    // The mark is optional. If it is there, it belongs to the bitmap's data and is counted before
    // rounding up to a whole byte.
    if (at_mark(in))
        in.at += 24;
    in.align();
    return std::min(in.at / 8, data.size());
}

void jbig2_read_generic_region(jbig2_reader in, jbig2_bitmap& region) {
    const uint32_t flags = in.number(1);
    // Facsimile data follow the flags directly; the template's adaptive pixels are present only
    // with arithmetic coding.
    if (flags & 1) {
        jbig2_decode_mmr(in, region);
        return;
    }
    jbig2_generic_params params;
    params.shape = flags >> 1 & 3;
    params.typical = flags & 8;
    params.read_adaptive(in);
    jbig2_contexts contexts(params.context_count);
    mq_decoder decoder = in.arithmetic_decoder(INT64_MAX); // a white page is but a few bytes
    jbig2_decode_generic(decoder, contexts, params, region);
    check_end(in, decoder, pixels_of(region));
}

// ----- refinement

void jbig2_refinement_params::read_adaptive(jbig2_reader& in) {
    // Only template 0 has adaptive pixels, so for template 1 there are no bytes to read.
    if (shape)
        return;
    for (jbig2_pixel& pixel : adaptive) {
        pixel.x = in.signed_byte();
        pixel.y = in.signed_byte();
    }
}

// Makes a bitmap from a similar one: pixel (x, y) lies over pixel (x - dx, y - dy) of the
// reference. Contexts mix pixels already made here with those around that place in the reference.
// The bitmap must come in white, since only black pixels are written and made() reads from it
// meanwhile.
void jbig2_decode_refinement(mq_decoder& in, jbig2_contexts& contexts, const jbig2_refinement_params& params,
                             const jbig2_bitmap& reference, int32_t dx, int32_t dy, jbig2_bitmap& bitmap) {
    constexpr int64_t cost = 3;
    bool typical = false;
    for (int32_t y = 0; y < bitmap.height; ++y) {
        expect_data(in, bitmap.width, cost);
        // As in generic regions, the bit switches the state. Its context is the one in which just
        // the reference pixel at the centre is set: bit 7 for template 1, bit 8 for template 0.
        if (params.typical && in.decode(contexts[params.shape ? 0x080 : 0x100]))
            typical = !typical;
        for (int32_t x = 0; x < bitmap.width; ++x) {
            const auto made = [&](int32_t ax, int32_t ay) { return static_cast<uint32_t>(bitmap.get(x + ax, y + ay)); };
            const auto old = [&](int32_t ax, int32_t ay) {
                return static_cast<uint32_t>(reference.get(x - dx + ax, y - dy + ay));
            };
            int pixel = -1;
            // Where the nine reference pixels around the place agree, the pixel is taken from them
            // and nothing is decoded. Sums of 1 to 8 leave it at -1, and it is decoded as usual.
            if (typical) {
                int sum = 0;
                for (int32_t ay = -1; ay <= 1; ++ay)
                    for (int32_t ax = -1; ax <= 1; ++ax)
                        sum += static_cast<int>(old(ax, ay));
                if (sum == 0 || sum == 9)
                    pixel = sum == 9;
            }
            if (pixel < 0) {
                // The order of these bits is part of the coding. Template 1 uses 10 of them and
                // template 0 uses 13, two of which are adaptive: one in the new bitmap, one in the
                // reference.
                uint32_t context = made(-1, 0) | made(1, -1) << 1 | made(0, -1) << 2;
                if (params.shape)
                    context |= made(-1, -1) << 3 | old(1, 1) << 4 | old(0, 1) << 5 | old(1, 0) << 6 | old(0, 0) << 7 |
                               old(-1, 0) << 8 | old(0, -1) << 9;
                else
                    context |= made(params.adaptive[0].x, params.adaptive[0].y) << 3 | old(1, 1) << 4 | old(0, 1) << 5 |
                               old(-1, 1) << 6 | old(1, 0) << 7 | old(0, 0) << 8 | old(-1, 0) << 9 | old(1, -1) << 10 |
                               old(0, -1) << 11 | old(params.adaptive[1].x, params.adaptive[1].y) << 12;
                pixel = in.decode(contexts[context]);
            }
            if (pixel)
                bitmap.row(y)[x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
        }
    }
}

// The reference is used without any shift, so its top left pixel has to be the one that belongs to
// the region's.
void jbig2_read_refinement_region(jbig2_reader in, const jbig2_bitmap& reference, jbig2_bitmap& region) {
    const uint32_t flags = in.number(1);
    jbig2_refinement_params params;
    params.shape = flags & 1;
    params.typical = flags & 2;
    params.read_adaptive(in);
    jbig2_contexts contexts(params.context_count);
    mq_decoder decoder = in.arithmetic_decoder(int64_t{1} << 27);
    jbig2_decode_refinement(decoder, contexts, params, reference, 0, 0, region);
    check_end(in, decoder, pixels_of(region));
}

// ----- text

namespace {

// The numbers of a text region, by either coding.
struct text_coding {
    bool huffman = false;
    jbig2_reader bits;           // huffman
    mq_decoder* coded = nullptr; // else

    // Holds the means for both codings; `huffman` decides which of the two is used, and the table
    // stays null for arithmetic coding.
    struct number {
        jbig2_table table;
        number_decoder coded;
    };
    // `dt` moves on to a strip, `fs` to its first symbol and `ds` from one symbol to the next.
    // `rdw` to `rdy` change the size and the place of a refined symbol, and `rsize` is the length
    // of its data in bytes, which only Huffman coding has.
    number dt, fs, ds, rdw, rdh, rdx, rdy, rsize;
    // The offset of a symbol within its strip, and whether it is refined.
    number_decoder it, ri;
    jbig2_table symbol_table; // huffman; null: plain numbers
    int symbol_bits = 0;
    std::unique_ptr<identifier_decoder> identifiers;

    // May return out_of_band. Callers for which that is possible compare the result before they
    // use it as a number; the others go through read_value.
    int64_t read(number& n) { return huffman ? n.table->decode(bits) : n.coded.decode(*coded); }
    int32_t read_value(number& n) { return checked(read(n)); }
    // With Huffman codes, these numbers are plain bits.
    int32_t read_small(number_decoder& n, int size) {
        return checked(huffman ? bits.read_bits(size) : n.decode(*coded));
    }
    size_t read_symbol() {
        // A dictionary leaves symbol_table null, so with Huffman codes its symbol numbers are read
        // as plain bits of a fixed length.
        if (!huffman)
            return identifiers->decode(*coded);
        return symbol_table ? static_cast<size_t>(symbol_table->decode(bits)) : bits.read_bits(symbol_bits);
    }
};

struct text_params {
    // The defaults are those that a symbol dictionary needs for its aggregates; a text region
    // overwrites them from its flags.
    bool refines = false, transposed = false;
    int log_strips = 0;
    int corner = 1; // 0 bottom left, 1 top left, 2 bottom right, 3 top right
    jbig2_operator op = jbig2_operator::or_;
    int32_t space = 0; // between symbols, beside what is coded
    uint32_t instances = 0;
    jbig2_refinement_params refinement;
};

// Symbols are placed strip after strip. `s` is the position along a strip and `t` the one across it; in a transposed
// region, strips run downwards. Each symbol's `s` is coded as its distance from the end of the one before.
void decode_text(text_coding& in, const text_params& params, std::span<const jbig2_symbol> symbols,
                 jbig2_contexts& refinement_contexts, jbig2_bitmap& region) {
    constexpr int64_t refinement_cost = 8; // A refined pixel takes at least so much longer than one that is copied.
    constexpr int64_t pixels_for_instance = 1000;
    // The same listener hears of decoded data and of the copying of marks, whichever coding is
    // used.
    mark_limit limit(region, in.huffman ? in.bits.between_rows : in.coded->between_rows);
    const int32_t strips = 1 << params.log_strips;
    // The starting place is coded negated. With strips of 4 rows, a first number of 2 gives -8,
    // and a step of 3 for the first strip leads to 4.
    int64_t strip = -int64_t{in.read_value(in.dt)} * strips, first = 0;
    for (uint32_t done = 0; done < params.instances;) {
        strip += int64_t{in.read_value(in.dt)} * strips;
        // Each strip's start is coded relative to the start of the strip before, not to where that
        // strip ended.
        first += in.read_value(in.fs);
        int64_t s = first;
        for (bool begins = true;; begins = false) {
            if (!begins) {
                // A strip ends with an out-of-band distance, even after the last instance. It has
                // to be read there too, because a dictionary goes on reading from the same stream.
                const int64_t ds = in.read(in.ds);
                if (ds == out_of_band)
                    break;
                if (done >= params.instances)
                    throw jbig2_trouble{"Missing OOB"};
                s += checked(ds) + params.space;
            }
            if (in.huffman)
                in.bits.let_others_in(pixels_for_instance);
            else
                expect_data(*in.coded, pixels_for_instance);
            int64_t t = strip;
            // A strip of one row leaves no choice, and no offset is coded for it.
            if (strips > 1)
                t += in.read_small(in.it, params.log_strips);
            const size_t number = in.read_symbol();
            // While a dictionary is being read, the list holds just the symbols made so far, so an
            // aggregate cannot refer to itself or to later ones.
            if (number >= symbols.size())
                throw jbig2_trouble{"Out-of-range symbol ID"};
            const jbig2_bitmap* symbol = symbols[number].get();
            jbig2_bitmap refined;
            if (params.refines && in.read_small(in.ri, 1)) {
                const int32_t rdw = in.read_value(in.rdw), rdh = in.read_value(in.rdh);
                const int32_t rdx = in.read_value(in.rdx), rdy = in.read_value(in.rdy);
                refined = jbig2_bitmap(int64_t{symbol->width} + rdw, int64_t{symbol->height} + rdh);
                // Counted before the pixels are decoded, so a refinement that is too large stops
                // ahead of the work.
                limit.count(refinement_cost * refined.width * refined.height);
                // Half of the growth goes to each side, so the old symbol stays about in the
                // middle. A growth of 3 with rdx = 1 gives 1 + 1 = 2; a growth of -3 gives -2 + 1
                // = -1, since the shift rounds down.
                const int32_t dx = (rdw >> 1) + rdx, dy = (rdh >> 1) + rdy;
                if (in.huffman) {
                    // With Huffman codes, each refinement is a piece of arithmetic code that
                    // starts at a whole byte. The reader moves on by the coded size, however much
                    // of it the decoder uses. The contexts are still shared with the other
                    // refinements.
                    const int32_t size = in.read_value(in.rsize);
                    in.bits.align();
                    mq_decoder own(in.bits.take(static_cast<size_t>(std::max(size, 0))));
                    own.between_rows = in.bits.between_rows;
                    jbig2_decode_refinement(own, refinement_contexts, params.refinement, *symbol, dx, dy, refined);
                } else {
                    jbig2_decode_refinement(*in.coded, refinement_contexts, params.refinement, *symbol, dx, dy,
                                            refined);
                }
                symbol = &refined;
            }
            // One less than the size, so that `s` ends on the symbol's last pixel. A symbol 10
            // wide at 20 covers 20 to 29 and leaves `s` at 29; a distance of 2 starts the next one
            // at 31.
            const int32_t width = symbol->width - 1, height = symbol->height - 1;
            // Along the strip, the corner decides only whether `s` moves before or after drawing,
            // and the symbol lands in the same place. Across the strip, it decides to which side
            // of `t` the symbol extends.
            const bool right = params.corner & 2, bottom = !(params.corner & 1);
            if (params.transposed) {
                if (bottom)
                    s += height;
                limit.count(region.compose(*symbol, right ? t - width : t, bottom ? s - height : s, params.op));
                if (!bottom)
                    s += height;
            } else {
                if (right)
                    s += width;
                limit.count(region.compose(*symbol, right ? s - width : s, bottom ? t - height : t, params.op));
                if (!right)
                    s += width;
            }
            ++done;
        }
    }
}

// Hands out a segment's own tables in their order.
class table_chooser {
public:
    // Keeps a reference to the list, so the segments referred to must outlive the chooser.
    explicit table_chooser(const jbig2_referred& referred) : own(referred.tables) {}
    // choice: the place in the list; the last stands for a table of the segment's own.
    jbig2_table choose(uint32_t choice, std::initializer_list<int> standard, uint32_t own_choice = 3) {
        // Each use of an own table takes the next one in the list. The calls to choose therefore
        // have to follow the order of the fields in the flags.
        if (choice == own_choice) {
            if (next == own.size())
                throw jbig2_trouble{"Missing Huffman table"};
            return own[next++];
        }
        if (choice >= standard.size())
            throw jbig2_trouble{"Bad Huffman table"};
        return jbig2_huffman_table::standard(standard.begin()[choice]);
    }

private:
    const std::vector<jbig2_table>& own;
    size_t next = 0;
};

// The lengths of the symbols' codes are coded themselves.
jbig2_table read_symbol_table(jbig2_reader& in, size_t count) {
    using line = jbig2_huffman_table::line;
    std::vector<line> lines;
    // First come 35 code lengths of 4 bits each, for the codes in which the symbols' lengths are
    // written.
    for (int i = 0; i < 35; ++i)
        lines.push_back({static_cast<int>(in.read_bits(4)), 0, i});
    const jbig2_huffman_table runs(std::move(lines));
    lines.clear();
    while (lines.size() < count) {
        const int code = static_cast<int>(runs.decode(in));
        size_t repeat = 1;
        int length = code;
        // Codes below 32 are lengths themselves. Code 32 repeats the last length 3 to 6 times, 33
        // stands for 3 to 10 zeros and 34 for 11 to 138 zeros.
        if (code >= 32) {
            static constexpr struct { int bits, least; } kinds[] = {{2, 3}, {3, 3}, {7, 11}};
            const auto& kind = kinds[code - 32];
            repeat = in.read_bits(kind.bits) + static_cast<uint32_t>(kind.least);
            // A repetition with nothing before it counts as zeros.
            length = code == 32 && !lines.empty() ? lines.back().prefix_length : 0;
        }
        // A run that goes past the last symbol is cut off. A line's value is the symbol's number,
        // with no range bits after it; symbols of length 0 are dropped when the table is built.
        for (; repeat > 0 && lines.size() < count; --repeat)
            lines.push_back({length, 0, static_cast<int32_t>(lines.size())});
    }
    in.align();
    return std::make_shared<jbig2_huffman_table>(std::move(lines));
}

} // namespace

// Reads the fields in stream order: flags, table choices, adaptive pixels, number of instances
// and, with Huffman codes, the symbols' code lengths. Only then may the reader be handed to the
// coding, which starts right behind them.
void jbig2_read_text_region(jbig2_reader in, const jbig2_referred& referred, jbig2_bitmap& region) {
    const uint32_t flags = in.number(2);
    text_params params;
    text_coding coding;
    coding.huffman = flags & 1;
    params.refines = flags & 2;
    params.log_strips = flags >> 2 & 3;
    params.corner = flags >> 4 & 3;
    params.transposed = flags & 0x40;
    params.op = static_cast<jbig2_operator>(flags >> 7 & 3);
    // The space is a signed number of five bits: 29 stands for -3.
    params.space = static_cast<int32_t>(flags >> 10 & 31);
    if (params.space > 15)
        params.space -= 32;
    params.refinement.shape = flags >> 15;
    if (coding.huffman) {
        const uint32_t choice = in.number(2);
        // The calls below must stay in this order, because each own table that is chosen uses up
        // one of the segment's tables.
        table_chooser tables(referred);
        coding.fs.table = tables.choose(choice & 3, {6, 7});
        coding.ds.table = tables.choose(choice >> 2 & 3, {8, 9, 10});
        coding.dt.table = tables.choose(choice >> 4 & 3, {11, 12, 13});
        coding.rdw.table = tables.choose(choice >> 6 & 3, {14, 15});
        coding.rdh.table = tables.choose(choice >> 8 & 3, {14, 15});
        coding.rdx.table = tables.choose(choice >> 10 & 3, {14, 15});
        coding.rdy.table = tables.choose(choice >> 12 & 3, {14, 15});
        coding.rsize.table = tables.choose(choice >> 14 & 1, {1}, 1);
    }
    if (params.refines)
        params.refinement.read_adaptive(in);
    params.instances = in.number(4);
    const std::vector<jbig2_symbol> symbols = all_symbols(referred);
    // Bit 9 makes the region black before any symbol is placed on it.
    if (flags & 0x200)
        std::fill(region.bits.begin(), region.bits.end(), uint8_t(0xff));

    jbig2_contexts refinement_contexts(params.refinement.context_count);
    mq_decoder decoder;
    if (coding.huffman) {
        // The code lengths are read first; `bits` then takes a copy of the reader at the place
        // where they end.
        coding.symbol_table = read_symbol_table(in, symbols.size());
        coding.bits = in;
    } else {
        decoder = in.arithmetic_decoder();
        coding.coded = &decoder;
        // Identifiers are as long as the number of available symbols requires: five symbols need 3
        // bits, a single one none.
        coding.identifiers = std::make_unique<identifier_decoder>(bits_for(symbols.size()));
    }
    decode_text(coding, params, symbols, refinement_contexts, region);
    if (!coding.huffman)
        check_end(in, decoder, pixels_of(region));
}

// ----- symbol dictionaries

namespace {

// The new symbols of a dictionary come in classes of one height, each class with growing widths. A symbol is coded as a
// generic region, or is put together from earlier symbols; with Huffman codes and no aggregation, a whole class is one
// bitmap. Last, runs tell which of the old and new symbols the dictionary exports.
class symbol_dictionary_reader {
public:
    // Takes in the header in stream order, then the earlier symbols and contexts, and leaves the
    // coding at the first height class. `text` points to the `decoder` member of this object, so
    // the object must stay where it was made.
    symbol_dictionary_reader(jbig2_reader in, const jbig2_referred& segments) : referred(segments) {
        const uint32_t flags = in.number(2);
        text.huffman = flags & 1;
        aggregates = flags & 2;
        keeps_contexts = flags & 0x200;
        generic.shape = flags >> 10 & 3;
        // With Huffman codes, no symbol is coded as a generic region, and the header has no
        // adaptive pixels for one.
        if (text.huffman)
            choose_tables(flags);
        else
            generic.read_adaptive(in);
        aggregate.refines = true;
        aggregate.refinement.shape = flags >> 12 & 1;
        if (aggregates)
            aggregate.refinement.read_adaptive(in);
        exported = in.number(4);
        const uint32_t added = in.number(4);

        // Bit 8 asks for the contexts of an earlier dictionary to be carried on.
        take_inputs(flags & 0x100);
        total = symbols.size() + added;
        if (total > most_symbols)
            throw jbig2_trouble{"Too many symbols"};
        // Copied for arithmetic coding too, where check_end needs it to note damage.
        text.bits = in;
        if (!text.huffman) {
            decoder = in.arithmetic_decoder();
            text.coded = &decoder;
        }
        // Counts the symbols still to come as well, so numbers keep the same length throughout the
        // dictionary. Five symbols in total need 3 bits; with Huffman codes at least 1 bit is
        // read, even for a single symbol.
        text.symbol_bits = std::max(bits_for(total), text.huffman ? 1 : 0);
        text.identifiers = std::make_unique<identifier_decoder>(text.symbol_bits);
    }

    // May be called once, as it moves the result out. The exports must be read after the last
    // height class, because they follow it in the stream.
    jbig2_symbol_dictionary read() {
        for (int64_t height = 0; symbols.size() < total;) {
            // A height class can be empty and add no symbol. Claiming some pixels for each one
            // keeps a long row of them from running on past the end of the data.
            if (!text.huffman)
                expect_data(decoder, 1000);
            height += text.read_value(height_delta);
            read_height_class(height);
        }
        read_exports();
        if (!text.huffman)
            check_end(text.bits, decoder, area);
        // Empty context lists tell a later dictionary that there is nothing to carry on.
        if (!keeps_contexts) {
            result.generic.clear();
            result.refinement.clear();
        }
        result.cost = area + pixels_for_each * std::ssize(symbols);
        return std::move(result);
    }

private:
    void choose_tables(uint32_t flags) {
        // Own tables are handed out in the order of these four calls. The tables set after them
        // are fixed for text inside a dictionary.
        table_chooser tables(referred);
        height_delta.table = tables.choose(flags >> 2 & 3, {4, 5});
        width_delta.table = tables.choose(flags >> 4 & 3, {2, 3});
        bitmap_size.table = tables.choose(flags >> 6 & 1, {1}, 1);
        instance_count.table = tables.choose(flags >> 7 & 1, {1}, 1);
        export_run.table = jbig2_huffman_table::standard(1);
        text.fs.table = jbig2_huffman_table::standard(6);
        text.ds.table = jbig2_huffman_table::standard(8);
        text.dt.table = jbig2_huffman_table::standard(11);
        text.rdw.table = text.rdh.table = text.rdx.table = text.rdy.table = jbig2_huffman_table::standard(15);
        text.rsize.table = jbig2_huffman_table::standard(1);
    }

    void take_inputs(bool continues_contexts) {
        result.generic.resize(generic.context_count);
        result.refinement.resize(aggregate.refinement.context_count);
        // Only the last dictionary referred to passes on its contexts, and only if it kept them.
        // They are copied, since other segments may refer to the same dictionary.
        if (continues_contexts && !referred.dictionaries.empty()) {
            const jbig2_symbol_dictionary& last = *referred.dictionaries.back();
            if (!last.generic.empty()) {
                result.generic = last.generic;
                result.refinement = last.refinement;
            }
        }
        symbols = all_symbols(referred);
    }

    void read_height_class(int64_t height) {
        std::vector<int32_t> widths; // of the symbols that wait for the class's bitmap
        int64_t width = 0;
        // Widths are coded as differences within the class: 10, 2 and 3 make widths of 10, 12 and
        // 15. An out-of-band value ends the class.
        for (int64_t delta = text.read(width_delta); delta != out_of_band; delta = text.read(width_delta)) {
            if (symbols.size() + widths.size() == total)
                throw jbig2_trouble{"Too many symbols"};
            width += checked(delta);
            if (width < 0)
                throw jbig2_trouble{"Bad symbol"};
            // Without aggregation, Huffman coding has just the widths here, and the pixels follow
            // for the whole class. Otherwise a symbol is decoded at once and joins the list, where
            // the next one can already refer to it.
            if (text.huffman && !aggregates)
                widths.push_back(checked(width));
            else
                symbols.push_back(std::make_shared<jbig2_bitmap>(read_symbol(width, height)));
        }
        if (text.huffman && !aggregates)
            read_collective_bitmap(widths, height);
    }

    jbig2_bitmap new_bitmap(int64_t width, int64_t height) {
        constexpr int64_t most_pixels = 1 << 28;
        // `area` adds up over the whole dictionary, so the limit holds for all new symbols
        // together. Both sides are bounded before they are multiplied, which keeps the product
        // within 64 bits.
        if (width > most_pixels || height < 0 || height > most_pixels || (area += width * height) > most_pixels)
            throw jbig2_trouble{"Symbols are too large"};
        return {width, height};
    }

    jbig2_bitmap read_symbol(int64_t width, int64_t height) {
        jbig2_bitmap bitmap = new_bitmap(width, height);
        if (!aggregates) {
            jbig2_decode_generic(decoder, result.generic, generic, bitmap);
            return bitmap;
        }
        aggregate.instances = static_cast<uint32_t>(text.read_value(instance_count));
        // A single instance can be coded in a shorter form, with just a symbol number and a shift.
        // Which form the data use is told from outside by refines_single_instances.
        if (aggregate.instances == 1 && referred.refines_single_instances)
            refine_earlier_symbol(bitmap);
        else
            decode_text(text, aggregate, symbols, result.refinement, bitmap);
        return bitmap;
    }

    // The new symbol's size is already known from its class, so no change of size is read here,
    // unlike in decode_text. The shift is used as it stands.
    void refine_earlier_symbol(jbig2_bitmap& bitmap) {
        const size_t number = text.read_symbol();
        const int32_t dx = text.read_value(text.rdx), dy = text.read_value(text.rdy);
        if (number >= symbols.size())
            throw jbig2_trouble{"Out-of-range symbol ID"};
        if (text.huffman) { // Each refinement is then a piece of arithmetic code by itself.
            const int32_t size = text.read_value(text.rsize);
            text.bits.align();
            decoder = mq_decoder(text.bits.take(static_cast<size_t>(std::max(size, 0))));
            // The new decoder replaces the one before, so the listener has to be set again. The
            // contexts live in `result` and carry on.
            decoder.between_rows = text.bits.between_rows;
        }
        jbig2_decode_refinement(decoder, result.refinement, aggregate.refinement, *symbols[number], dx, dy, bitmap);
    }

    // The symbols of the class lie side by side, uncompressed or as facsimile data.
    void read_collective_bitmap(const std::vector<int32_t>& widths, int64_t height) {
        const int32_t size = text.read_value(bitmap_size);
        text.bits.align();
        if (widths.empty()) { // Even such a class has a size and the bytes that it counts.
            text.bits.take(static_cast<size_t>(std::max(size, 0)));
            return;
        }
        // Widths of 10, 12 and 15 make a sheet 37 pixels wide, from which the symbols are cut at
        // 0, 10 and 22.
        jbig2_bitmap all = new_bitmap(std::accumulate(widths.begin(), widths.end(), int64_t{0}), height);
        // A size of 0 means that the rows are stored as they are, as many bytes as the sheet
        // itself has.
        if (size == 0)
            std::ranges::copy(text.bits.take(all.bits.size()), all.bits.begin());
        else
            jbig2_decode_mmr(text.bits.take_part(static_cast<size_t>(std::max(size, 0))), all);
        int32_t x = 0;
        for (const int32_t width : widths) {
            symbols.push_back(std::make_shared<jbig2_bitmap>(all.part(x, 0, width, all.height)));
            x += width;
        }
    }

    // Runs of symbols that are left out alternate with runs of those that are exported.
    void read_exports() {
        // The first run is of symbols left out. With 3 old symbols and 2 new ones, the runs 3 and
        // 2 export just the new ones.
        bool exports = false;
        int empty_runs = 0;
        for (auto next = symbols.begin(); next != symbols.end(); exports = !exports) {
            const int32_t run = text.read_value(export_run);
            // An empty run is allowed, as it lets the first symbol be exported, but it brings the
            // loop no further. More than 8 in a row are refused.
            empty_runs = run == 0 ? empty_runs + 1 : 0;
            if (run < 0 || run > symbols.end() - next || empty_runs > 8)
                throw jbig2_trouble{"Bad export flags"};
            if (exports)
                result.symbols.insert(result.symbols.end(), next, next + run);
            next += run;
        }
        // The header's number of exported symbols has to agree with what the runs have chosen.
        if (result.symbols.size() != exported)
            throw jbig2_trouble{"Bad export flags"};
    }

    const jbig2_referred& referred;
    bool aggregates, keeps_contexts;
    uint32_t exported;
    size_t total; // of the symbols that it refers to and those that it adds
    jbig2_generic_params generic;
    text_params aggregate;

    mq_decoder decoder;
    text_coding text;
    text_coding::number height_delta, width_delta, bitmap_size, instance_count, export_run;
    // The symbols of the dictionaries referred to come first, then the new ones in the order in
    // which they are made.
    std::vector<jbig2_symbol> symbols;
    int64_t area = 0; // of the new symbols
    jbig2_symbol_dictionary result;
};

} // namespace

jbig2_symbol_dictionary jbig2_read_symbol_dictionary(jbig2_reader in, const jbig2_referred& referred) {
    return symbol_dictionary_reader(in, referred).read();
}

// ----- halftones

jbig2_pattern_dictionary jbig2_read_pattern_dictionary(jbig2_reader in) {
    const uint32_t flags = in.number(1);
    const int32_t width = static_cast<int32_t>(in.number(1)), height = static_cast<int32_t>(in.number(1));
    // The field holds the highest pattern number, hence the 1. It is added in 64 bits, where it
    // cannot overflow.
    const int64_t count = int64_t{in.number(4)} + 1;
    constexpr int64_t most_patterns = 65536;
    if (count > most_patterns)
        throw jbig2_trouble{"Too many patterns"};
    // The patterns lie side by side in one bitmap: 17 patterns 8 pixels wide make 136 columns.
    jbig2_bitmap all(count * width, height);
    if (flags & 1) {
        jbig2_decode_mmr(in, all);
    } else {
        jbig2_generic_params params;
        params.shape = flags >> 1 & 3;
        // The first adaptive pixel lies one pattern's width to the left, at the same place in the
        // pattern before. A width of 255 is what the window's margin has to allow for.
        params.adaptive = {{{-width, 0}, {-3, -1}, {2, -2}, {-2, -2}}};
        jbig2_contexts contexts(params.context_count);
        mq_decoder decoder = in.arithmetic_decoder();
        jbig2_decode_generic(decoder, contexts, params, all);
    }
    jbig2_pattern_dictionary result;
    result.cost = count * (int64_t{width} * height + pixels_for_each);
    // Patterns without width give an empty list, which a halftone region refuses.
    for (int64_t i = 0; i < count && width > 0; ++i)
        result.patterns.push_back(all.part(static_cast<int32_t>(i) * width, 0, width, height));
    return result;
}

// Decodes a grid of pattern numbers, plane by plane, then draws one pattern for each cell that
// touches the region. Returns the pixels in all the planes, including when the operator draws
// nothing.
int64_t jbig2_read_halftone_region(jbig2_reader in, const jbig2_referred& referred, jbig2_bitmap& region) {
    if (!referred.patterns || referred.patterns->patterns.empty())
        throw jbig2_trouble{"Bad halftone region segment"};
    const auto& patterns = referred.patterns->patterns;
    const uint32_t flags = in.number(1);
    const uint32_t grid_width = in.number(4), grid_height = in.number(4);
    const int64_t grid_x = static_cast<int32_t>(in.number(4)), grid_y = static_cast<int32_t>(in.number(4));
    const int64_t step_x = in.number(2), step_y = in.number(2);
    if (flags & 0x80)
        std::fill(region.bits.begin(), region.bits.end(), uint8_t(0xff));

    const int64_t cells_at_most = int64_t{4} * region.width * region.height + 65536; // A turned grid has idle corners.
    // Multiplied as unsigned 64-bit numbers, so two large sides cannot wrap around and slip under
    // the limit.
    if (uint64_t{grid_width} * grid_height > static_cast<uint64_t>(std::min<int64_t>(cells_at_most, 1 << 26)))
        throw jbig2_trouble{"Bad halftone region segment"};
    jbig2_bitmap skip(grid_width, grid_height);
    // Places are in units of 1/256 pixel. With the grid at 0, step_x = 2048 and step_y = 0, the
    // cell m = 2, n = 3 lies at x = 24, y = 16. The result tells whether any part of the pattern
    // falls within the region.
    const auto place = [&](int64_t m, int64_t n, int64_t& x, int64_t& y) {
        x = (grid_x + m * step_y + n * step_x) >> 8;
        y = (grid_y + m * step_x - n * step_y) >> 8;
        return x + patterns[0].width > 0 && x < region.width && y + patterns[0].height > 0 && y < region.height;
    };
    int64_t x, y;
    jbig2_generic_params params;
    params.shape = flags >> 1 & 3;
    // The first adaptive pixel lies just right of the fixed ones in the row above, which end at 2
    // in templates 0 and 1 and at 1 in the other two.
    params.adaptive = {{{params.shape < 2 ? 3 : 2, -1}, {-3, -1}, {2, -2}, {-2, -2}}};
    if (flags & 8) {
        // Cells that do not touch the region have no coded value, so the plane decoder has to pass
        // over the same ones.
        for (int32_t m = 0; m < skip.height; ++m)
            for (int32_t n = 0; n < skip.width; ++n)
                if (!place(m, n, x, y))
                    skip.row(m)[n / 8] |= static_cast<uint8_t>(0x80 >> n % 8);
        params.skip = &skip;
    }
    // The planes of a Gray code, the highest first.
    const int planes = std::max(bits_for(patterns.size()), 1);
    std::vector<jbig2_bitmap> gray;
    // The planes share the contexts and the decoder and form one continuous stream, so they must
    // be decoded in order.
    jbig2_contexts contexts(params.context_count);
    mq_decoder decoder = in.arithmetic_decoder();
    for (int i = 0; i < planes; ++i) {
        jbig2_bitmap plane(grid_width, grid_height);
        // Facsimile planes follow one another in the data. Taking the returned number of bytes
        // moves the reader to the next one.
        if (flags & 1)
            in.take(jbig2_decode_mmr(in, plane));
        else
            jbig2_decode_generic(decoder, contexts, params, plane);
        // Each plane is combined with the finished one above it. Coded bits 1, 1, 0 for a cell
        // become 1, 0, 0, the number 4.
        if (i > 0)
            std::transform(plane.bits.begin(), plane.bits.end(), gray.back().bits.begin(), plane.bits.begin(),
                           std::bit_xor<uint8_t>());
        gray.push_back(std::move(plane));
    }
    const int64_t grid_pixels = int64_t{grid_width} * grid_height * planes;
    if (!(flags & 1))
        check_end(in, decoder, grid_pixels);
    const uint32_t op = flags >> 4 & 7;
    if (op > static_cast<uint32_t>(jbig2_operator::replace))
        return grid_pixels; // These operators draw nothing.
    mark_limit limit(region, in.between_rows);
    for (int32_t m = 0; m < skip.height; ++m)
        for (int32_t n = 0; n < skip.width; ++n) {
            constexpr int32_t portion = 1024, pixels_for_cell = 8;
            if (n % portion == 0)
                in.let_others_in(std::min(portion, skip.width - n) * pixels_for_cell);
            // Tested again for each cell, because grids without the skip flag can have cells
            // outside the region too.
            if (!place(m, n, x, y))
                continue;
            size_t value = 0;
            for (const jbig2_bitmap& plane : gray)
                value = value << 1 | static_cast<size_t>(plane.get(n, m));
            // The planes can express more numbers than there are patterns. With 17 patterns, the
            // value 20 uses the last one, number 16.
            const jbig2_bitmap& pattern = patterns[std::min(value, patterns.size() - 1)];
            limit.count(region.compose(pattern, x, y, static_cast<jbig2_operator>(op)));
        }
    return grid_pixels;
}

} // namespace rip
