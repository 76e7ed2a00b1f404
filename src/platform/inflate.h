// DEFLATE data (RFC 1950 and 1951), decoded as input comes and room allows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace platform {

class inflater {
public:
    static constexpr size_t history = 32768;

    // The usual decoder goes on after two kinds of damage. A strict one tells them, as zlib does: copies from before
    // the start of the data, and stored blocks whose two lengths differ.
    explicit inflater(bool strict = false) : is_strict(strict), reach(strict ? 0 : history) {}

    enum class result {
        needs_input, // All input was taken.
        needs_room,  // Input that isn't needed yet was left unread.
        done,        // The input stands right after the compressed data.
        bad,         // message() tells what is wrong.
    };

    // Reads from `in` and writes to `out`, and moves both on. The `history` bytes before `out` must hold what was
    // written last, or zeros at the start.
    result run(const uint8_t*& in, const uint8_t* in_end, uint8_t*& out, uint8_t* out_end);
    const char* message() const { return text; }
    // Says whether the checksum behind the data may be this one, the Adler-32 of what was written. Some writers leave
    // it out, or give that of the compressed bytes, and damage may have run on into it. It is left to the caller to
    // ask, since a picture with one wrong byte is better than none.
    bool has_checksum(uint32_t sum) const;
    // True within the data of a block, and before the first one unless there was no data at all. Some writers leave out
    // the last block, which is empty. The zeros of lost sectors look like empty blocks, too, but for the complement of
    // their length.
    bool in_block() const {
        if (step == step_header)
            return held > 0;
        return step == step_block ? !had_block || lengths_differed : step < step_trailer;
    }
    // True when all data has been written, and at most the checksum is missing.
    bool has_all_data() const { return step >= step_trailer; }

private:
    enum : uint8_t {
        step_header,
        step_block,
        step_stored,
        step_copy,
        step_counts,
        step_code_lengths,
        step_lengths,
        step_codes,
        step_trailer,
        step_done,
    };

    // A Huffman code's table is indexed by this many bits; longer codes go on in small tables after it. make_table
    // describes the entries.
    static constexpr int lit_bits = 11, dist_bits = 8, clen_bits = 7;
    static constexpr size_t lit_size = (1U << lit_bits) + 288 * 16, dist_size = (1U << dist_bits) + 32 * 128;

    struct fixed_tables;
    static const fixed_tables& fixed();

    result error(const char* message) {
        text = message;
        return result::bad;
    }
    uint32_t sum_of_packed() const;
    bool fill_bits(const uint8_t*& in, const uint8_t* in_end, unsigned n);
    uint32_t take_bits(unsigned n) {
        uint32_t value = static_cast<uint32_t>(buffer & ((uint64_t{1} << n) - 1));
        buffer >>= n;
        held -= n;
        return value;
    }
    // Reads the code lengths of a block with codes of its own, and makes its tables. `done` means that it is through.
    result read_lengths(const uint8_t*& in, const uint8_t* in_end);
    result decode(const uint8_t*& in, const uint8_t* in_end, uint8_t*& out, uint8_t* out_end);
    result decode_codes(const uint8_t*& in, const uint8_t* in_end, uint8_t*& out, uint8_t* out_end);

    bool is_strict;
    size_t reach;                    // Copies may begin this many bytes before the output, which is at most `history`.
    const uint8_t* oldest = nullptr; // They begin there during a run.
    uint64_t buffer = 0;             // bits not used yet, the next one lowest
    unsigned held = 0;               // their number
    uint8_t step = step_header;
    bool last_block = false, had_block = false;
    bool lengths_differed = false; // A stored block's length had another complement.
    uint32_t checksum = 0;
    uint32_t input_sum = 1; // the Adler-32 of all input but the header
    size_t header_left = 2; // bytes of it that are still to come
    uint16_t stored_left = 0;
    uint16_t lit_count = 0, dist_count = 0, clen_count = 0, lengths_done = 0;
    uint32_t match_left = 0, match_distance = 0; // a copy that ran out of room
    const char* text = nullptr;
    const uint32_t *lit = nullptr, *dist = nullptr; // the tables in use
    uint8_t lengths[288 + 32 + 138];
    uint32_t lit_table[lit_size];
    uint32_t dist_table[dist_size];
};

// Decodes a whole stream of known size. Returns false when it is damaged or has another size.
bool inflate_all(std::span<const uint8_t> packed, std::span<uint8_t> plain);

} // namespace platform
