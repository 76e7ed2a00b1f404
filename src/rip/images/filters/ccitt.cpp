/*
 * Reads and writes the rows of fax images, coded by themselves or against the row above. A row is
 * held as the ascending positions where its colour changes: it begins white, so even entries begin
 * black runs and odd ones white. The decoders look codes up in tables and hand the runs to a
 * builder, which keeps the list in this form; the encoders walk the list and put codes into a bit
 * writer. For rows coded against the one above, a forward search supplies the changes of that row.
 * Painting and scanning turn such lists into pixels and back.
 */
#include "rip/images/filters/ccitt.h"

#include <algorithm>
#include <array>
#include <bit>

namespace rip {

namespace {

// The code is in the lower `length` bits. Leading zeros count: 0x07 with length 4 is 0111.
struct run_code {
    uint8_t length;
    uint16_t code;
};

// Runs of 0 to 63, then of 64, 128 ... 1728.
constexpr run_code white_codes[] = {
    {8, 0x35}, {6, 0x07}, {4, 0x07}, {4, 0x08}, {4, 0x0b}, {4, 0x0c}, {4, 0x0e}, {4, 0x0f}, {5, 0x13}, {5, 0x14},
    {5, 0x07}, {5, 0x08}, {6, 0x08}, {6, 0x03}, {6, 0x34}, {6, 0x35}, {6, 0x2a}, {6, 0x2b}, {7, 0x27}, {7, 0x0c},
    {7, 0x08}, {7, 0x17}, {7, 0x03}, {7, 0x04}, {7, 0x28}, {7, 0x2b}, {7, 0x13}, {7, 0x24}, {7, 0x18}, {8, 0x02},
    {8, 0x03}, {8, 0x1a}, {8, 0x1b}, {8, 0x12}, {8, 0x13}, {8, 0x14}, {8, 0x15}, {8, 0x16}, {8, 0x17}, {8, 0x28},
    {8, 0x29}, {8, 0x2a}, {8, 0x2b}, {8, 0x2c}, {8, 0x2d}, {8, 0x04}, {8, 0x05}, {8, 0x0a}, {8, 0x0b}, {8, 0x52},
    {8, 0x53}, {8, 0x54}, {8, 0x55}, {8, 0x24}, {8, 0x25}, {8, 0x58}, {8, 0x59}, {8, 0x5a}, {8, 0x5b}, {8, 0x4a},
    {8, 0x4b}, {8, 0x32}, {8, 0x33}, {8, 0x34}, {5, 0x1b}, {5, 0x12}, {6, 0x17}, {7, 0x37}, {8, 0x36}, {8, 0x37},
    {8, 0x64}, {8, 0x65}, {8, 0x68}, {8, 0x67}, {9, 0xcc}, {9, 0xcd}, {9, 0xd2}, {9, 0xd3}, {9, 0xd4}, {9, 0xd5},
    {9, 0xd6}, {9, 0xd7}, {9, 0xd8}, {9, 0xd9}, {9, 0xda}, {9, 0xdb}, {9, 0x98}, {9, 0x99}, {9, 0x9a}, {6, 0x18},
    {9, 0x9b}};
constexpr run_code black_codes[] = {
    {10, 0x37}, {3, 0x02},  {2, 0x03},  {2, 0x02},  {3, 0x03},  {4, 0x03},  {4, 0x02},  {5, 0x03},  {6, 0x05},
    {6, 0x04},  {7, 0x04},  {7, 0x05},  {7, 0x07},  {8, 0x04},  {8, 0x07},  {9, 0x18},  {10, 0x17}, {10, 0x18},
    {10, 0x08}, {11, 0x67}, {11, 0x68}, {11, 0x6c}, {11, 0x37}, {11, 0x28}, {11, 0x17}, {11, 0x18}, {12, 0xca},
    {12, 0xcb}, {12, 0xcc}, {12, 0xcd}, {12, 0x68}, {12, 0x69}, {12, 0x6a}, {12, 0x6b}, {12, 0xd2}, {12, 0xd3},
    {12, 0xd4}, {12, 0xd5}, {12, 0xd6}, {12, 0xd7}, {12, 0x6c}, {12, 0x6d}, {12, 0xda}, {12, 0xdb}, {12, 0x54},
    {12, 0x55}, {12, 0x56}, {12, 0x57}, {12, 0x64}, {12, 0x65}, {12, 0x52}, {12, 0x53}, {12, 0x24}, {12, 0x37},
    {12, 0x38}, {12, 0x27}, {12, 0x28}, {12, 0x58}, {12, 0x59}, {12, 0x2b}, {12, 0x2c}, {12, 0x5a}, {12, 0x66},
    {12, 0x67}, {10, 0x0f}, {12, 0xc8}, {12, 0xc9}, {12, 0x5b}, {12, 0x33}, {12, 0x34}, {12, 0x35}, {13, 0x6c},
    {13, 0x6d}, {13, 0x4a}, {13, 0x4b}, {13, 0x4c}, {13, 0x4d}, {13, 0x72}, {13, 0x73}, {13, 0x74}, {13, 0x75},
    {13, 0x76}, {13, 0x77}, {13, 0x52}, {13, 0x53}, {13, 0x54}, {13, 0x55}, {13, 0x5a}, {13, 0x5b}, {13, 0x64},
    {13, 0x65}};
// These codes of the runs 1792, 1856 ... 2560 serve both colours.
constexpr run_code long_codes[] = {{11, 0x08}, {11, 0x0c}, {11, 0x0d}, {12, 0x12}, {12, 0x13}, {12, 0x14}, {12, 0x15},
                                   {12, 0x16}, {12, 0x17}, {12, 0x1c}, {12, 0x1d}, {12, 0x1e}, {12, 0x1f}};
// No code above has more bits, so a look at this many decides which one it is.
constexpr int longest = 13;

// Turns an index of the two colour tables into a run: 63 gives 63, 64 gives 64, and 90 gives 1728.
constexpr int32_t run_of(size_t index) {
    return index < 64 ? static_cast<int32_t>(index) : (static_cast<int32_t>(index) - 63) * 64;
}

struct table_entry {
    uint8_t length; // 0: no such code
    int16_t run;
};
using run_table = std::array<table_entry, 1 << longest>;

// Codes differ in length, so each fills all the entries that begin with it, and a single look
// finds it. The white run of 2, 0111, fills 512 entries from 7 << 9 = 3584. Entries that no code
// reaches keep the length 0.
constexpr run_table make_table(std::span<const run_code> codes) {
    run_table table{};
    const auto add = [&table](run_code code, int32_t run) {
        const size_t first = size_t{code.code} << (longest - code.length);
        for (size_t i = 0; i < size_t{1} << (longest - code.length); ++i)
            table[first + i] = {code.length, static_cast<int16_t>(run)};
    };
    for (size_t i = 0; i < codes.size(); ++i)
        add(codes[i], run_of(i));
    for (size_t i = 0; i < std::size(long_codes); ++i)
        add(long_codes[i], 1792 + 64 * static_cast<int32_t>(i));
    return table;
}
const run_table white_table = make_table(white_codes), black_table = make_table(black_codes);

// Appends runs to a row.
class row_builder {
public:
    // The row is cleared here, so it must not be the one that serves as reference.
    row_builder(fax_row& row, int32_t columns, bool clamps = false) : row(row), columns(columns), clamps(clamps) {
        row.clear();
    }
    // False beyond the row's end.
    bool run_to(bool black, int32_t to) {
        // `at` stays between 0 and `columns`, as the clamp requires.
        if (clamps)
            to = std::clamp(to, at, columns);
        if (to > columns || to < at)
            return false;
        // An odd number of changes means that the row is black at present. A change is noted just
        // when a run of the other colour has a pixel, so empty runs leave no trace and the
        // positions strictly ascend. White 0, black 3 and white 5 give {0, 3}.
        if (to > at && row.size() % 2 != black)
            row.push_back(at);
        at = to;
        return true;
    }
    bool run(bool black, int32_t length) {
        // The length is checked or cut before it is added, since a sum of long codes can be huge.
        return (length <= columns || clamps) && run_to(black, at + std::min(length, columns));
    }
    // The rest is white.
    void finish() {
        // A black run that stops short of the end needs a change back to white.
        if (row.size() % 2 && at < columns)
            row.push_back(at);
    }

    fax_row& row;
    const int32_t columns;
    const bool clamps; // Runs beyond the row's end, or back from where they begin, are shortened.
    int32_t at = 0;
};

// A terminating code with those in front; -1 when there is none.
int32_t read_run(fax_reader& in, bool black) {
    int32_t run = 0;
    for (;;) {
        // Runs of 64 and more are followed by another code, and one below 64 ends the sum: 200 is
        // 192 and 8. Beyond the data `peek` gives zeros, which are no code, so the loop ends
        // there.
        const table_entry entry = (black ? black_table : white_table)[in.peek(longest)];
        // Checked before adding, so that many long codes in a row can't overflow the sum.
        if (!entry.length || run > INT32_MAX / 2)
            return -1;
        in.at += entry.length;
        run += entry.run;
        if (entry.run < 64)
            return run;
    }
}

// Pixels as they are, until an exit code, which tells the colour that follows.
bool read_uncompressed(fax_reader& in, row_builder& row, bool& black) {
    for (;;) {
        // The shift brings the 25 bits to the top of the word, where the leading zeros are
        // counted. Up to four zeros and a one are as many white pixels and a black one, and five
        // are five white ones. Six to ten are the exit code, with zeros - 6 white pixels before it
        // and the next colour behind it.
        const int zeros = std::countl_zero(in.peek(25) << 7);
        if (zeros > 10 || in.beyond_end())
            return false;
        in.at += static_cast<size_t>(zeros) + 1;
        if (zeros >= 6) {
            black = in.peek(1) != 0;
            ++in.at;
            return row.run(false, zeros - 6);
        }
        if (!row.run(false, zeros) || (zeros < 5 && !row.run(true, 1)))
            return false;
    }
}

// The bits must lie within the data, since the zeros that `peek` supplies behind them would pass
// for an end of line.
bool at_end_of_line(const fax_reader& in) { return in.at + 11 <= in.bytes.size() * 8 && in.peek(11) == 0; }

void put_run(fax_writer& out, bool black, int32_t length) {
    // Leaves at most 2623 = 2560 + 63, which one long code and a final one can express. 3000
    // becomes 2560, 384 and 56.
    for (; length >= 2624; length -= 2560)
        out.put(long_codes[12].code, long_codes[12].length);
    const auto codes = black ? std::span<const run_code>(black_codes) : std::span<const run_code>(white_codes);
    if (length >= 1792) {
        const run_code code = long_codes[(length - 1792) / 64];
        out.put(code.code, code.length);
    } else if (length >= 64) {
        const run_code code = codes[static_cast<size_t>(length / 64 + 63)];
        out.put(code.code, code.length);
    }
    // The final code is needed even for 0, as it is what ends the run for the reader.
    const run_code code = codes[static_cast<size_t>(length % 64)];
    out.put(code.code, code.length);
}

// The first change after `from` to the other colour, and the one behind it.
class reference_row {
public:
    reference_row(const fax_row& row, int32_t columns) : row(row), columns(columns) {}
    void find(int32_t from, bool black, int32_t& b1, int32_t& b2) {
        // `next` moves forward only, so `from` must not decrease between calls on one row. In
        // return a whole row costs one pass over the reference.
        while (next < row.size() && row[next] <= from)
            ++next;
        // Even entries change to black and odd ones to white, so the entry is skipped if it leads
        // to the colour in force. Behind the last change both results are `columns`.
        const size_t i = next + (next % 2 != black);
        b1 = i < row.size() ? row[i] : columns;
        b2 = i + 1 < row.size() ? row[i + 1] : columns;
    }

private:
    const fax_row& row;
    const int32_t columns;
    size_t next = 0;
};

// How far the change is to the right of the one above, from -3 to 3.
constexpr run_code vertical_codes[] = {{7, 2}, {6, 2}, {3, 2}, {1, 1}, {3, 3}, {6, 3}, {7, 3}};

} // namespace

// Doesn't move on. `count` may be 1 to 25: four bytes are loaded, and up to seven bits of the
// first are already used. Bits behind the data read as zeros.
uint32_t fax_reader::peek(int count) const {
    uint32_t word = 0;
    const size_t first = at / 8;
    for (size_t i = 0; i < 4; ++i)
        word = word << 8 | (first + i < bytes.size() ? bytes[first + i] : 0u);
    return word << at % 8 >> (32 - count);
}

bool fax_reader::skip_end_of_line() {
    if (!at_end_of_line(*this))
        return false;
    // More zeros may stand before the one that ends the code, as filling.
    size_t to = at + 11;
    for (; to < bytes.size() * 8; ++to)
        if (bytes[to / 8] << to % 8 & 0x80) {
            at = to + 1;
            return true;
        }
    at = to + 1; // only zeros: nobody knows yet
    return false;
}

// Runs alternate from white until the row is full. An end of line that comes early is no error:
// the rest of the row becomes white.
bool fax_decode_1d(fax_reader& in, int32_t columns, fax_row& row) {
    row_builder builder(row, columns);
    bool black = false, valid = true;
    while (valid && builder.at < columns && !at_end_of_line(in)) {
        if (in.peek(12) == 0x00f) {
            in.at += 12;
            valid = read_uncompressed(in, builder, black);
            continue;
        }
        const int32_t run = read_run(in, black);
        valid = run >= 0 && builder.run(black, run);
        // The colour changes even after a run of 0, which is how a row begins with black.
        black = !black;
    }
    builder.finish();
    return valid;
}

// `reference` and `row` must be different objects, as `row` is cleared before the reference is
// read. After an error `row` still holds what was decoded up to there.
bool fax_decode_2d(fax_reader& in, int32_t columns, const fax_row& reference, fax_row& row, bool clamps) {
    row_builder builder(row, columns, clamps);
    reference_row above(reference, columns);
    bool black = false, valid = true;
    // One before the first pixel, so that a change at 0 in the reference is found, too.
    int32_t a0 = -1;
    while (valid && builder.at < columns && !in.beyond_end()) {
        int32_t b1, b2;
        above.find(a0, black, b1, b2);
        // No ordinary code is longer than seven bits. The comparisons run from large to small, so
        // each tells a code by its leading bits: 0x20 to 0x2f is 010, one pixel to the left of the
        // change above.
        const uint32_t code = in.peek(7);
        const auto vertical = [&](size_t code_length, int offset) {
            in.at += code_length;
            valid = builder.run_to(black, b1 + offset);
            black = !black;
        };
        if (code >= 0x40) {
            vertical(1, 0);
        } else if (code >= 0x20) {
            vertical(3, code >= 0x30 ? 1 : -1);
        } else if (code >= 0x10) { // horizontal
            in.at += 3;
            // Two runs follow, and the colour changes twice, so it is the same afterwards.
            for (int i = 0; i < 2 && valid; ++i, black = !black) {
                const int32_t run = read_run(in, black);
                valid = run >= 0 && builder.run(black, run);
            }
        } else if (code >= 0x08) { // pass
            in.at += 4;
            // Goes on below the end of the run above without a change of colour.
            valid = builder.run_to(black, b2);
        } else if (code >= 0x04) {
            vertical(6, code >= 0x06 ? 2 : -2);
        } else if (code >= 0x02) {
            vertical(7, code == 0x03 ? 3 : -3);
        } else if (in.peek(10) == 0x00f) {
            in.at += 10;
            valid = read_uncompressed(in, builder, black);
        } else {
            valid = false;
        }
        a0 = builder.at;
    }
    builder.finish();
    return valid;
}

void fax_mend_2d(fax_reader& in, int32_t columns, const fax_row& reference, fax_row& row) {
    // With clamping, positions that don't fit are shortened, and what still fails is a code that
    // can't be read. At the end of the block nothing is skipped, so the caller can still find it.
    if (!fax_decode_2d(in, columns, reference, row, true) && in.peek(24) != fax_end_of_block)
        ++in.at; // Behind a code that makes no sense, the others soon do again.
}

void fax_writer::put(uint32_t code, int length) {
    // `code` must have no bits above `length`, or it would spoil those waiting. With 5 bits
    // waiting, 7 more write one byte and leave 4; bits already written may stay higher up, as the
    // casts cut them off.
    pending = pending << length | code;
    for (count += length; count >= 8; count -= 8)
        out->push_back(static_cast<uint8_t>(pending >> (count - 8)));
}

void fax_writer::align() {
    // Fills the byte with zeros, and adds nothing where one has just ended.
    if (count > 0)
        put(0, 8 - count);
}

void fax_encode_1d(fax_writer& out, int32_t columns, const fax_row& row) {
    int32_t at = 0;
    // The first run is white, so a row that begins with black starts with a white run of 0.
    for (size_t i = 0; at < columns; ++i) {
        const int32_t to = i < row.size() ? row[i] : columns;
        put_run(out, i % 2, to - at);
        at = to;
    }
}

void fax_encode_2d(fax_writer& out, int32_t columns, const fax_row& reference, const fax_row& row) {
    reference_row above(reference, columns);
    const auto change = [&](size_t i) { return i < row.size() ? row[i] : columns; };
    int32_t a0 = -1;
    for (size_t i = 0; a0 < columns;) {
        const bool black = i % 2;
        int32_t b1, b2;
        above.find(a0, black, b1, b2);
        const int32_t a1 = change(i);
        // The run above ends before this one does, so it is passed. `i` stays, since no change of
        // this row has been coded yet.
        if (b2 < a1) {
            out.put(1, 4);
            a0 = b2;
        } else if (a1 - b1 >= -3 && a1 - b1 <= 3) {
            // The difference of -3 to 3 is moved to the indices 0 to 6. With {3, 6} above, the row
            // {4, 6} starts with 1 to the right, code 011.
            const run_code code = vertical_codes[a1 - b1 + 3];
            out.put(code.code, code.length);
            a0 = a1;
            ++i;
        } else {
            const int32_t a2 = change(i + 1);
            out.put(1, 3);
            // At the start `a0` is -1, but the first run is counted from pixel 0.
            put_run(out, black, a1 - std::max(a0, 0));
            put_run(out, !black, a2 - a1);
            a0 = a2;
            i += 2;
        }
    }
}

void fax_paint(const fax_row& row, int32_t columns, bool ones, std::span<uint8_t> to) {
    // The row is made white as a whole, and the black runs are then flipped in, so the bits behind
    // the last column stay white.
    std::fill(to.begin(), to.end(), ones ? uint8_t(0) : uint8_t(0xff));
    for (size_t i = 0; i < row.size(); i += 2) {
        const size_t from = static_cast<size_t>(row[i]);
        const size_t end = static_cast<size_t>(i + 1 < row.size() ? row[i + 1] : columns);
        // An empty run must be skipped: `end - 1` would lie before it, or wrap at 0.
        if (from == end)
            continue;
        // The masks cover the run from its first pixel on and up to its last. From 3 to 6 they are
        // 0x1f and 0xfc, which meet in 0x1c.
        const uint8_t first = static_cast<uint8_t>(0xff >> from % 8);
        const uint8_t last = static_cast<uint8_t>(0xff << (7 - (end - 1) % 8));
        if (from / 8 == (end - 1) / 8) {
            to[from / 8] ^= first & last;
            continue;
        }
        to[from / 8] ^= first;
        std::fill(to.begin() + static_cast<ptrdiff_t>(from / 8 + 1), to.begin() + static_cast<ptrdiff_t>((end - 1) / 8),
                  ones ? uint8_t(0xff) : uint8_t(0));
        to[(end - 1) / 8] ^= last;
    }
}

void fax_scan(std::span<const uint8_t> from, int32_t columns, bool ones, fax_row& row) {
    row.clear();
    const uint8_t white = ones ? 0 : 0xff;
    for (int32_t at = 0; at < columns;) {
        // What differs from the colour in force.
        const uint8_t colour = row.size() % 2 ? static_cast<uint8_t>(~white) : white;
        // Bits that differ from the current colour become ones, and the mask hides the pixels
        // before `at`. The byte 0x1c with black ones gives a change at 3, then, with the colour
        // reversed, one at 6.
        const uint8_t other = static_cast<uint8_t>((from[static_cast<size_t>(at / 8)] ^ colour) & 0xff >> at % 8);
        if (!other) {
            at = (at / 8 + 1) * 8;
            continue;
        }
        at = at / 8 * 8 + std::countl_zero(other);
        // Filling bits behind the last column may differ, but they are no change of the row.
        if (at < columns)
            row.push_back(at);
    }
}

} // namespace rip
