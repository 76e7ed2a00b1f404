// Facsimile coding of black and white rows (ITU-T T.4 and T.6), for the filters and for whoever has such data in
// memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace rip {

// A row as the positions where its colour changes, beginning with white: {0, 3} are three black pixels.
using fax_row = std::vector<int32_t>;

// Reads bits, the most significant one of each byte first. Beyond the end it reads zeros.
struct fax_reader {
    std::span<const uint8_t> bytes;
    size_t at = 0; // the position in bits

    bool beyond_end() const { return at > bytes.size() * 8; }
    uint32_t peek(int count) const; // It shows up to 25 bits.
    // Skips an end-of-line code with any number of zeros in front of it, and tells whether there was one. When only
    // zeros are left, the reader ends up beyond the end.
    bool skip_end_of_line();
    void align() { at = (at + 7) / 8 * 8; }
};

constexpr uint32_t fax_end_of_block = 0x001001; // These 24 bits end Group 4 data.

// Behind a wrong bit, codes that are still in step need little mending. If more rows need it, the rest is left white:
// it would cover the page with black.
inline constexpr int32_t fax_most_mended_rows = 8;

// Both return false at a code that makes no sense, and the row then has what came before it. A row may end early at an
// end-of-line code.
bool fax_decode_1d(fax_reader& in, int32_t columns, fax_row& row);
bool fax_decode_2d(fax_reader& in, int32_t columns, const fax_row& reference, fax_row& row, bool clamps = false);
// Reads a row that fax_decode_2d has refused again from its start, as far as it makes sense, and goes on to where the
// next one may begin.
void fax_mend_2d(fax_reader& in, int32_t columns, const fax_row& reference, fax_row& row);

struct fax_writer {
    std::vector<uint8_t>* out;
    uint32_t pending = 0; // Its lowest `count` bits have yet to be written.
    int count = 0;

    void put(uint32_t code, int length);
    void align();
};

void fax_encode_1d(fax_writer& out, int32_t columns, const fax_row& row);
void fax_encode_2d(fax_writer& out, int32_t columns, const fax_row& reference, const fax_row& row);

// These convert a row to and from one bit for each pixel, the most significant first. With `ones`, black is 1.
void fax_paint(const fax_row& row, int32_t columns, bool ones, std::span<uint8_t> to);
void fax_scan(std::span<const uint8_t> from, int32_t columns, bool ones, fax_row& row);

} // namespace rip
