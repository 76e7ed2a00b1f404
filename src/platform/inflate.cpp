/*
 * Unpacks a zlib stream: a two-byte header, deflate blocks and a checksum. run() keeps count of
 * the history and sums the input around decode(), which goes from step to step and can stop
 * wherever input or room runs out; the next call carries on from the members. Bits wait in buffer,
 * the earliest lowest, and held says how many there are. Each compressed block sets lit and dist
 * to its tables, through which decode_codes turns bits into bytes. Matches copy from output
 * already written, so the caller must keep the last `history` bytes in front of out between calls.
 */
#include "platform/inflate.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <isa-l/igzip_lib.h>
#include <vector>

namespace platform {

namespace {

// A table entry.
//   bits 0..5    bits to drop: the code and its extra bits
//   bits 8..11   bits of the code alone; of a link: width of the small table
//   bits 16..31  literal, first length or distance, or where the small table starts
constexpr uint32_t is_literal = 0x40, is_special = 0x80; // special: link, end of the block, or no code
// Both come together with is_special, so a single test sets the rare cases apart from lengths and
// distances.
constexpr uint32_t is_link = 0x1000, is_end = 0x2000;
// Special, but neither link nor end. Its drop is 0, so it never looks too long for the bits at
// hand.
constexpr uint32_t no_code = is_special;

constexpr const char* too_far_back = "Distance beyond the start of the data";

constexpr uint32_t drop_of(uint32_t e) { return e & 0x3f; }
constexpr uint32_t code_bits_of(uint32_t e) { return e >> 8 & 0xf; }
constexpr uint32_t value_of(uint32_t e) { return e >> 16; }

// Index 0 is symbol 257. A length is its base plus the extra bits read behind the code.
constexpr uint16_t length_base[] = {3,  4,  5,  6,  7,  8,  9,  10, 11,  13,  15,  17,  19,  23, 27,
                                    31, 35, 43, 51, 59, 67, 83, 99, 115, 131, 163, 195, 227, 258};
constexpr uint8_t length_extra[] = {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2,
                                    2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0};
constexpr uint16_t dist_base[] = {1,    2,    3,    4,    5,    7,    9,    13,    17,    25,
                                  33,   49,   65,   97,   129,  193,  257,  385,   513,   769,
                                  1025, 1537, 2049, 3073, 4097, 6145, 8193, 12289, 16385, 24577};
// The lengths of the code length code arrive in this order, so that those seldom needed come last
// and can be left out.
constexpr uint8_t clen_order[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};

// Gives the entry without its code: the low bits hold just the number of extra bits, and
// make_table adds the code's length to both fields. Symbol 266 has base 13 and one extra bit; with
// a code of 7 bits its entry drops 8 bits, 7 of them code, and means length 13 or 14.
constexpr uint32_t lit_entry(int symbol) {
    if (symbol < 256)
        return is_literal | static_cast<uint32_t>(symbol) << 16;
    if (symbol == 256)
        return is_special | is_end;
    if (symbol > 285)
        return no_code;
    return static_cast<uint32_t>(length_base[symbol - 257]) << 16 | length_extra[symbol - 257];
}
// From symbol 4 on, each pair of symbols has one extra bit more. Symbol 10 has base 33 and 10 / 2
// - 1 = 4 extra bits, so it covers 33 to 48, and symbol 11 starts at 49.
constexpr uint32_t dist_entry(int symbol) {
    if (symbol > 29)
        return no_code;
    uint32_t extra = symbol < 4 ? 0 : static_cast<uint32_t>(symbol) / 2 - 1;
    return static_cast<uint32_t>(dist_base[symbol]) << 16 | extra;
}
constexpr uint32_t clen_entry(int symbol) { return static_cast<uint32_t>(symbol) << 16; }

// Codes are sent from their highest bit on, but the buffer yields the earliest bit lowest. Turned
// round, a code can serve as an index: 110 becomes 011.
uint32_t reversed(uint32_t code, int n) {
    uint32_t result = 0;
    for (; n > 0; --n, code >>= 1)
        result = result << 1 | (code & 1);
    return result;
}

// Returns false when the lengths ask for more codes than there are. Places without a code say so.
bool make_table(uint32_t* table, int bits, const uint8_t* lengths, int count, uint32_t (*entry_of)(int)) {
    // Codes follow from the lengths alone: shorter ones come first, equal ones in the order of
    // their symbols. Lengths 2, 1, 3, 3 give next[1] = 0, next[2] = 2 and next[3] = 6, so the
    // symbols 0 to 3 get the codes 10, 0, 110 and 111.
    uint16_t counts[16] = {};
    for (int i = 0; i < count; ++i)
        ++counts[lengths[i]];
    counts[0] = 0;
    uint32_t next[16], code = 0;
    int longest = 0;
    for (int n = 1; n < 16; ++n) {
        next[n] = code;
        code += counts[n];
        // Too few codes are let through, since a block may have a single distance code. The unused
        // places keep no_code and matter only when the data leads there.
        if (code > uint32_t{1} << n)
            return false;
        code <<= 1;
        if (counts[n])
            longest = n;
    }
    std::fill_n(table, size_t{1} << bits, no_code);
    // Small tables are laid one after another behind the main one. They share one width, that of
    // the longest code's remainder, so the array must have room for one of that size for each
    // link.
    uint32_t free = uint32_t{1} << bits;
    const int small_bits = longest > bits ? longest - bits : 0;
    for (int symbol = 0; symbol < count; ++symbol) {
        int n = lengths[symbol];
        if (!n)
            continue;
        uint32_t at = reversed(next[n]++, n), entry = entry_of(symbol);
        if (n <= bits) {
            // The length goes into both fields. With at most 15 bits of code and 13 extra bits the
            // lower sum is 28, so it can't spill into the flags.
            entry += static_cast<uint32_t>(n) | static_cast<uint32_t>(n) << 8;
            // The bits above a short code belong to whatever follows, so the entry goes to each
            // place that has the code in its low bits. In a table of 4 bits the turned code 01
            // fills 1, 5, 9 and 13.
            for (; at < uint32_t{1} << bits; at += uint32_t{1} << n)
                table[at] = entry;
            continue;
        }
        // The low bits of the turned code are the ones read first. Long codes that begin alike
        // share one link, which is made when the first of them comes.
        uint32_t& link = table[at & ((1U << bits) - 1)];
        if (!(link & is_link)) {
            link = is_special | is_link | static_cast<uint32_t>(bits) | static_cast<uint32_t>(small_bits) << 8 |
                   free << 16;
            std::fill_n(table + free, size_t{1} << small_bits, no_code);
            free += uint32_t{1} << small_bits;
        }
        // The reader drops the link's bits before it looks into the small table, so entries there
        // count only what is left of the code.
        n -= bits;
        entry += static_cast<uint32_t>(n) | static_cast<uint32_t>(n) << 8;
        uint32_t* small = table + value_of(link);
        for (at >>= bits; at < uint32_t{1} << small_bits; at += uint32_t{1} << n)
            small[at] = entry;
    }
    return true;
}

// Makes the first byte the lowest on either kind of machine, which matches the order in which
// single bytes are put into the buffer.
uint64_t load64(const uint8_t* p) {
    uint64_t v;
    std::memcpy(&v, p, 8);
    if constexpr (std::endian::native == std::endian::big)
        v = __builtin_bswap64(v);
    return v;
}

// May write up to 16 bytes too many.
inline void copy_match(uint8_t* out, uint32_t distance, uint32_t length) {
    // The source may run into the output itself: a distance smaller than the length repeats the
    // last bytes. Each branch therefore copies in pieces no longer than the distance, or builds
    // the pattern up first.
    const uint8_t* from = out - distance;
    uint8_t* end = out + length;
    if (distance >= 16) {
        // Whole pieces only: a length of 258 takes 17 rounds and writes 272 bytes, 14 too many.
        // The next output goes over them.
        do {
            std::memcpy(out, from, 16);
            out += 16;
            from += 16;
        } while (out < end);
    } else if (distance >= 8) {
        do {
            std::memcpy(out, from, 8);
            out += 8;
            from += 8;
        } while (out < end);
    } else if (distance == 1) {
        std::memset(out, *from, length);
    } else {
        // A short pattern is doubled until eight bytes can be copied at once.
        uint64_t bytes;
        // With distance 3 the first copy makes three good bytes and out moves by 3; source and
        // output are now 6 apart, the next copy makes six, and at 12 the plain loop can take over.
        // The source stays where it is all the while.
        for (; distance < 8; distance *= 2) {
            // The two places are less than eight bytes apart, and memcpy doesn't allow overlapping
            // ranges, so the bytes pass through a variable.
            std::memcpy(&bytes, from, 8);
            std::memcpy(out, &bytes, 8);
            out += distance;
        }
        for (; out < end; out += 8, from += 8) {
            std::memcpy(&bytes, from, 8);
            std::memcpy(out, &bytes, 8);
        }
    }
}

} // namespace

// The tables for blocks that bring none of their own. Symbols 286 and 287 and distances 30 and 31
// mean nothing, but they take part because the other codes are counted out with them; their
// entries are special and end in an error.
struct inflater::fixed_tables {
    uint32_t lit[lit_size];
    uint32_t dist[dist_size];

    fixed_tables() {
        uint8_t lengths[288];
        std::fill_n(lengths, 288, uint8_t{8});
        std::fill(lengths + 144, lengths + 256, uint8_t{9});
        std::fill(lengths + 256, lengths + 280, uint8_t{7});
        make_table(lit, lit_bits, lengths, 288, lit_entry);
        std::fill_n(lengths, 32, uint8_t{5});
        make_table(dist, dist_bits, lengths, 32, dist_entry);
    }
};

const inflater::fixed_tables& inflater::fixed() {
    // Built on the first call, once even when several threads get here together. After that it is
    // only read, so the inflaters can share it.
    static const fixed_tables tables;
    return tables;
}

// Takes single bytes and no more than needed, so fewer than 8 bits are left over when it had to
// read. On false the input is used up, and the bits gathered so far stay in the buffer for the
// next call.
bool inflater::fill_bits(const uint8_t*& in, const uint8_t* in_end, unsigned n) {
    while (held < n) {
        if (in == in_end)
            return false;
        buffer |= static_cast<uint64_t>(*in++) << held;
        held += 8;
    }
    return true;
}

// Works on copies of the buffer and of both places. They get back into the members and the
// caller's pointers only through leave(), so each return has to use it. done means that the block
// is over, not the stream.
inflater::result inflater::decode_codes(const uint8_t*& in_ref, const uint8_t* in_end, uint8_t*& out_ref,
                                        uint8_t* out_end) {
    const uint8_t* in = in_ref;
    uint8_t* out = out_ref;
    uint64_t bits = buffer;
    unsigned count = held;
    const uint32_t *const lits = lit, *const dists = dist;
    const uint8_t* const first = oldest;
    constexpr uint32_t lit_mask = (1U << lit_bits) - 1, dist_mask = (1U << dist_bits) - 1;

    auto leave = [&](result r) {
        // The fast loop leaves bits above count whose bytes still count as unread. They have to
        // go, or they would mix with what is put there later. A shift by 64 is undefined, hence
        // the case of its own.
        buffer = count < 64 ? bits & ((uint64_t{1} << count) - 1) : bits;
        held = count;
        in_ref = in;
        out_ref = out;
        return r;
    };

    // A match that ran out of room in an earlier call is finished first. Its distance was checked
    // when it was read.
    while (match_left) {
        if (out == out_end)
            return leave(result::needs_room);
        *out = *(out - match_distance);
        ++out;
        --match_left;
    }

    // With enough of both at hand nothing needs to be checked in between.
    while (in_end - in >= 32 && out_end - out >= 300) {
        // 56 to 63 bits afterwards; the bytes behind them are read again next time.
        bits |= load64(in) << count;
        in += (63 - count) >> 3;
        // Says the same as adding the bits of the bytes passed over. With 13 bits held, (63 - 13)
        // >> 3 is 6 bytes, and 13 + 48 = 61 = 13 | 56. The loaded bits above count are the same
        // ones that the next load puts there, so joining them twice does no harm.
        count |= 56;
        uint32_t e = lits[bits & lit_mask];
        if (e & is_literal) {
            bits >>= drop_of(e);
            count -= drop_of(e);
            *out++ = static_cast<uint8_t>(value_of(e));
            // Up to three literals are taken for one filling. An entry of another kind goes on
            // below with its bits still in place.
            e = lits[bits & lit_mask];
            if (e & is_literal) {
                bits >>= drop_of(e);
                count -= drop_of(e);
                *out++ = static_cast<uint8_t>(value_of(e));
                e = lits[bits & lit_mask];
                if (e & is_literal) {
                    bits >>= drop_of(e);
                    count -= drop_of(e);
                    *out++ = static_cast<uint8_t>(value_of(e));
                    continue;
                }
            }
        }
        if (e & is_special) {
            if (e & is_link) {
                bits >>= lit_bits;
                count -= lit_bits;
                // The link tells where the small table starts and how many bits choose the place
                // in it.
                e = lits[value_of(e) + (bits & ((1U << code_bits_of(e)) - 1))];
                if (e & is_literal) {
                    bits >>= drop_of(e);
                    count -= drop_of(e);
                    *out++ = static_cast<uint8_t>(value_of(e));
                    continue;
                }
            }
            // Still special after a link was followed, or special from the start: the end of the
            // block or no code.
            if (e & is_special) {
                bits >>= drop_of(e);
                count -= drop_of(e);
                if (!(e & is_end)) {
                    text = "Bad Huffman code";
                    return leave(result::bad);
                }
                step = step_block;
                return leave(result::done);
            }
        }
        // The extra bits lie right above the code, and their number is the difference of the two
        // fields. Without extra bits the mask is 0 and the base stands.
        uint32_t length = value_of(e) + (static_cast<uint32_t>(bits >> code_bits_of(e)) &
                                         ((1U << (drop_of(e) - code_bits_of(e))) - 1));
        bits >>= drop_of(e);
        count -= drop_of(e);
        // Filled up again because a distance can take 28 bits, 15 for the code and 13 extra. Both
        // loads together stay well inside the 32 bytes checked above.
        bits |= load64(in) << count;
        in += (63 - count) >> 3;
        count |= 56;
        e = dists[bits & dist_mask];
        if (e & is_special) {
            if (e & is_link) {
                bits >>= dist_bits;
                count -= dist_bits;
                e = dists[value_of(e) + (bits & ((1U << code_bits_of(e)) - 1))];
            }
            if (e & is_special) {
                text = "Bad Huffman code";
                return leave(result::bad);
            }
        }
        uint32_t distance = value_of(e) + (static_cast<uint32_t>(bits >> code_bits_of(e)) &
                                           ((1U << (drop_of(e) - code_bits_of(e))) - 1));
        bits >>= drop_of(e);
        count -= drop_of(e);
        // Nothing before oldest belongs to this stream's output, so a distance that reaches there
        // is an error and must be caught before copying.
        if (distance > static_cast<size_t>(out - first)) {
            text = too_far_back;
            return leave(result::bad);
        }
        // A round writes at most two literals and a match of 258 bytes, with up to 16 bytes too
        // many: 276 of the 300 that the loop asked for.
        copy_match(out, distance, length);
        out += length;
    }

    // Near an end: a symbol, or a length with its distance, is taken only when all its bits are there (48 at most).
    for (;;) {
        // From here on the bits above count are zero, so a lookup depends on nothing but bits that
        // were counted.
        bits &= count < 64 ? (uint64_t{1} << count) - 1 : ~uint64_t{0};
        while (count <= 55 && in < in_end) {
            bits |= static_cast<uint64_t>(*in++) << count;
            count += 8;
        }
        // A trial copy. The real bits move on only when the whole symbol is there, so a lack of
        // input or room leaves them untouched and the next call reads the symbol again.
        uint64_t rest = bits;
        unsigned left = count;
        uint32_t e = lits[rest & lit_mask];
        if (e & is_link) {
            if (left < lit_bits)
                return leave(result::needs_input);
            rest >>= lit_bits;
            left -= lit_bits;
            e = lits[value_of(e) + (rest & ((1U << code_bits_of(e)) - 1))];
        }
        // A code that is too short for the bits at hand may be one that only seems to match.
        if (drop_of(e) > left)
            return leave(result::needs_input);
        if (e & is_special && !(e & is_end)) {
            // The longest code has 15 bits. With fewer at the end of the input, the zeros above
            // them may have led to an empty place, so the code isn't called bad yet.
            if (left < 15 && in == in_end)
                return leave(result::needs_input);
            text = "Bad Huffman code";
            return leave(result::bad);
        }
        if (e & is_end) {
            bits = rest >> drop_of(e);
            count = left - drop_of(e);
            step = step_block;
            return leave(result::done);
        }
        if (e & is_literal) {
            // Asked only for bytes to be written: the end of the block above gets through even
            // when the output is exactly full.
            if (out == out_end)
                return leave(result::needs_room);
            *out++ = static_cast<uint8_t>(value_of(e));
            bits = rest >> drop_of(e);
            count = left - drop_of(e);
            continue;
        }
        uint32_t length = value_of(e) + (static_cast<uint32_t>(rest >> code_bits_of(e)) &
                                         ((1U << (drop_of(e) - code_bits_of(e))) - 1));
        rest >>= drop_of(e);
        left -= drop_of(e);
        e = dists[rest & dist_mask];
        if (e & is_link) {
            // A length without its whole distance isn't taken either; both are read again from the
            // length on.
            if (left < dist_bits)
                return leave(result::needs_input);
            rest >>= dist_bits;
            left -= dist_bits;
            e = dists[value_of(e) + (rest & ((1U << code_bits_of(e)) - 1))];
        }
        if (drop_of(e) > left)
            return leave(result::needs_input);
        if (e & is_special) {
            if (left < 15 && in == in_end)
                return leave(result::needs_input);
            text = "Bad Huffman code";
            return leave(result::bad);
        }
        match_distance = value_of(e) + (static_cast<uint32_t>(rest >> code_bits_of(e)) &
                                        ((1U << (drop_of(e) - code_bits_of(e))) - 1));
        if (match_distance > static_cast<size_t>(out - first)) {
            text = too_far_back;
            return leave(result::bad);
        }
        // The bits are used up before the copying starts. When room runs out halfway, match_left
        // and match_distance carry the rest, and the pair isn't decoded a second time.
        bits = rest >> drop_of(e);
        count = left - drop_of(e);
        match_left = length;
        while (match_left) {
            if (out == out_end)
                return leave(result::needs_room);
            *out = *(out - match_distance);
            ++out;
            --match_left;
        }
    }
}

// Reads the literal and the distance lengths as one list, so a repetition may cross from the first
// kind to the second. A symbol is taken only together with its extra bits, and lengths_done keeps
// the place, so the next call can go on after a lack of input.
inflater::result inflater::read_lengths(const uint8_t*& in, const uint8_t* in_end) {
    constexpr uint32_t repeat_bits[] = {2, 3, 7}; // behind the symbols 16 to 18
    const unsigned total = lit_count + dist_count;
    while (lengths_done < total) {
        // A code of up to 7 bits and up to 7 extra bits. Near the end fewer may be enough, so the
        // result is left aside and the checks below decide.
        fill_bits(in, in_end, 14);
        // Until the list is complete, dist_table holds the code for the lengths. The real distance
        // table replaces it at the end.
        uint32_t e = dist_table[buffer & ((1U << clen_bits) - 1)];
        uint32_t symbol = value_of(e), n = drop_of(e);
        const uint32_t extra = e == no_code || symbol < 16 ? 0 : repeat_bits[symbol - 16];
        // With enough bits for the lookup an empty place is an error. With fewer, the missing bits
        // may have led there, and more input is asked for.
        if (e == no_code && held >= clen_bits)
            return error("Bad Huffman code");
        if (e == no_code || n + extra > held)
            return result::needs_input;
        take_bits(n);
        if (symbol < 16) {
            lengths[lengths_done++] = static_cast<uint8_t>(symbol);
            continue;
        }
        if (symbol == 16 && !lengths_done)
            return error("Out of range huffman table index");
        uint8_t value = symbol == 16 ? lengths[lengths_done - 1] : 0;
        // Symbol 16 repeats the last length 3 to 6 times; 17 gives 3 to 10 zeros, 18 gives 11 to
        // 138.
        uint32_t repeat = take_bits(extra) + (symbol == 18 ? 11 : 3);
        // The list is checked for overrunning only after the loop. The last repetition can go up
        // to 137 places past the total, and lengths must have room for them.
        std::fill_n(lengths + lengths_done, repeat, value);
        lengths_done = static_cast<uint16_t>(lengths_done + repeat);
    }
    if (lengths_done > total)
        return error("Out of range huffman table index");
    if (!make_table(lit_table, lit_bits, lengths, lit_count, lit_entry) ||
        !make_table(dist_table, dist_bits, lengths + lit_count, dist_count, dist_entry))
        return error("Bad Huffman code");
    lit = lit_table;
    dist = dist_table;
    return result::done;
}

inflater::result inflater::run(const uint8_t*& in, const uint8_t* in_end, uint8_t*& out, uint8_t* out_end) {
    // reach is how much output of this stream lies in front of out, at most `history`. It is a
    // count and not a pointer, so the caller may move the window between calls if the bytes before
    // out come along.
    oldest = out - reach;
    const uint8_t* taken = in;
    const result r = decode(in, in_end, out, out_end);
    reach = std::min(history, static_cast<size_t>(out - oldest));
    const size_t of_header = std::min(header_left, static_cast<size_t>(in - taken));
    header_left -= of_header;
    taken += of_header;
    // Runs over what this call took in the end. Bytes that decode() gave back lie behind in and
    // are summed when they are taken again; the stream's header is left out.
    input_sum = isal_adler32(input_sum, taken, static_cast<uint64_t>(in - taken));
    return r;
}

// The input ended with the four bytes of the checksum, which are taken out of the sum again.
uint32_t inflater::sum_of_packed() const {
    // The sum adds a byte to low and then low to high, so undoing takes low from high first and
    // the byte from low after that. The last byte is the lowest in checksum, so the loop starts
    // there. Adding the modulus before each subtraction keeps the numbers from wrapping round.
    constexpr uint32_t modulus = 65521;
    uint32_t low = input_sum & 0xffff, high = input_sum >> 16;
    for (int shift = 0; shift < 32; shift += 8) {
        high = (high + modulus - low) % modulus;
        low = (low + modulus - (checksum >> shift & 0xff)) % modulus;
    }
    return high << 16 | low;
}

// Goes round until a step ends the call. A step changes only when its work is complete, so a call
// that ended for lack of input or room is repeated with the same step.
inflater::result inflater::decode(const uint8_t*& in, const uint8_t* in_end, uint8_t*& out, uint8_t* out_end) {
    const uint8_t* const in_start = in;
    // Bytes taken too early go back: whoever reads the source next must find them.
    auto give_back = [&](result r) {
        // Only bytes taken in this call can go back, since in can't move in front of its start.
        // Bits kept from earlier calls stay in the buffer.
        size_t whole = std::min<size_t>(held / 8, static_cast<size_t>(in - in_start));
        in -= whole;
        held -= static_cast<unsigned>(whole) * 8;
        buffer &= (uint64_t{1} << held) - 1;
        return r;
    };
    for (;;) {
        switch (step) {
        case step_header: {
            if (!fill_bits(in, in_end, 16))
                return result::needs_input;
            uint32_t method = take_bits(8), flags = take_bits(8);
            if ((method & 15) != 8)
                return error("Invalid compression method");
            // The two bytes, read as one number, must be a multiple of 31: 0x78 and 0x9c make
            // 30876, which is 31 * 996.
            if ((method << 8 | flags) % 31)
                return error("Invalid header checksum");
            if (flags & 0x20)
                return error("Preset dictionary flag set");
            step = step_block;
            break;
        }
        case step_block: {
            // Looked at only after the last block's content is through, because each kind of block
            // comes back to this step.
            if (last_block) {
                // The checksum starts on a whole byte. Input is taken in whole bytes, so held % 8
                // is what is left of the current one.
                take_bits(held % 8);
                step = step_trailer;
                break;
            }
            if (!fill_bits(in, in_end, 3))
                return result::needs_input;
            last_block = take_bits(1);
            had_block = true;
            uint32_t type = take_bits(2);
            if (type == 3)
                return error("Invalid block type");
            if (type == 0) {
                take_bits(held % 8);
                step = step_stored;
            } else if (type == 1) {
                // These tables are shared; the ones inside this object are left as they are.
                lit = fixed().lit;
                dist = fixed().dist;
                step = step_codes;
            } else {
                step = step_counts;
            }
            break;
        }
        case step_stored:
            // The length and its complement, 16 bits each. The bits were brought to a whole byte
            // before this step.
            if (!fill_bits(in, in_end, 32))
                return result::needs_input;
            stored_left = static_cast<uint16_t>(take_bits(16));
            // Damaged files exist in which only its complement is wrong.
            if (take_bits(16) != (stored_left ^ 0xffffU)) {
                if (is_strict)
                    return error("Stored lengths differ");
                lengths_differed = true;
            }
            step = step_copy;
            break;
        case step_copy:
            // Bytes that are in the buffer already come before those at in. Once it is empty, the
            // rest can be copied directly.
            for (; held && stored_left; --stored_left) {
                if (out == out_end)
                    return give_back(result::needs_room);
                *out++ = static_cast<uint8_t>(take_bits(8));
            }
            if (stored_left) {
                size_t n = std::min({static_cast<size_t>(stored_left), static_cast<size_t>(in_end - in),
                                     static_cast<size_t>(out_end - out)});
                std::memcpy(out, in, n);
                in += n;
                out += n;
                stored_left = static_cast<uint16_t>(stored_left - n);
                // Something is missing for the rest. When both input and room are used up, input
                // is asked for first.
                if (stored_left)
                    return in == in_end ? result::needs_input : give_back(result::needs_room);
            }
            step = step_block;
            break;
        case step_counts:
            if (!fill_bits(in, in_end, 14))
                return result::needs_input;
            // The counts are sent less their smallest values, so they come to 257 to 288 literal
            // and length codes, 1 to 32 distances and 4 to 19 code lengths.
            lit_count = static_cast<uint16_t>(take_bits(5) + 257);
            dist_count = static_cast<uint16_t>(take_bits(5) + 1);
            clen_count = static_cast<uint16_t>(take_bits(4) + 4);
            lengths_done = 0;
            // Lengths that aren't sent must count as zero, and the array still holds those of the
            // block before.
            std::fill_n(lengths, 19, uint8_t{0});
            step = step_code_lengths;
            break;
        case step_code_lengths:
            for (; lengths_done < clen_count; ++lengths_done) {
                if (!fill_bits(in, in_end, 3))
                    return result::needs_input;
                lengths[clen_order[lengths_done]] = static_cast<uint8_t>(take_bits(3));
            }
            // The distance table is not in use now.
            if (!make_table(dist_table, clen_bits, lengths, 19, clen_entry))
                return error("Bad Huffman code");
            // The same counter and array now serve the list of literal and distance lengths,
            // starting at the front again.
            lengths_done = 0;
            step = step_lengths;
            break;
        case step_lengths:
            if (const result r = read_lengths(in, in_end); r != result::done)
                return r;
            step = step_codes;
            break;
        case step_codes: {
            result r = decode_codes(in, in_end, out, out_end);
            // Input may be left when room runs out, so unused bytes go back. Success needs no
            // return here: the step is step_block again and the loop goes on.
            if (r == result::needs_room)
                return give_back(r);
            if (r != result::done)
                return r;
            break;
        }
        case step_trailer:
            if (!fill_bits(in, in_end, 32))
                return result::needs_input;
            // The checksum is sent with its highest byte first, unlike the other numbers in the
            // stream.
            for (int i = 0; i < 4; ++i)
                checksum = checksum << 8 | take_bits(8);
            step = step_done;
            break;
        default:
            // Calls after the end get here again and return done. Whole bytes behind the checksum
            // were taken along by the decoding and go back to the source.
            return give_back(result::done);
        }
    }
}

// Also answers for a stream that broke off. At the end the sum may be that of the plain data or of
// the packed data. In the middle of the checksum the bytes that came are compared, if there are
// enough; in other cases nothing speaks against the sum and the answer is true.
bool inflater::has_checksum(uint32_t sum) const {
    constexpr unsigned least = 3; // Fewer bytes may be the end of a line.
    if (step == step_done)
        return checksum == sum || checksum == sum_of_packed();
    const unsigned there = step == step_trailer ? held / 8 : 0;
    const auto byte_of_sum = [sum](unsigned i) { return sum >> (24 - 8 * i) & 0xff; };
    bool fits = true;
    // The lowest byte in the buffer came first and is the highest of the sum. For 0x11223344 the
    // bytes 11 22 33 fit and 11 22 34 don't.
    for (unsigned i = 0; i < there && there >= least; ++i)
        fits &= (buffer >> 8 * i & 0xff) == byte_of_sum(i);
    return fits;
}

// True only when the stream ends and fills `plain` exactly. The decoding goes into a buffer of its
// own, so a failure leaves `plain` as it was.
bool inflate_all(std::span<const uint8_t> packed, std::span<uint8_t> plain) {
    std::vector<uint8_t> buffer(inflater::history + plain.size() + 16);
    const uint8_t* in = packed.data();
    uint8_t *start = buffer.data() + inflater::history, *out = start;
    inflater inflate;
    // Content that is longer than `plain` stops with needs_room and shorter content leaves out in
    // front of the end; both count as failures.
    if (inflate.run(in, in + packed.size(), out, start + plain.size()) != inflater::result::done ||
        out != start + plain.size())
        return false;
    std::copy(start, out, plain.data());
    return true;
}

} // namespace platform
