// LZWDecode and LZWEncode.
#include "rip/images/filters/codecs.h"
#include "rip/kernel/context.h"

#include <algorithm>
#include <cstring>

namespace rip {

namespace {

// Expands and packs LZW data as a stream, with codes of at most 12 bits. The decoder gathers
// source bytes in a bit buffer, cuts codes from it and rebuilds the writer's table, one entry
// behind. The encoder extends one current string across calls and writes its code once the table
// has no longer match; finish has to come last, as it writes the pending string and the end code.
// Both keep their progress in members, so a call can stop between any two bytes. The create
// functions read the parameters, wrap a codec in a filter and apply the predictor.
constexpr int table_size = 4096;
constexpr int widest = 12;

struct lzw_params {
    int32_t early_change = 1; // codes widen one entry before they must
    int32_t unit_length = 8;
    bool low_bit_first = false;
};

class lzw_decoder final : public decode_filter {
public:
    explicit lzw_decoder(const lzw_params& params) : params(params), clear_code(1 << params.unit_length) {
        holds_last_byte = true;
        for (int i = 0; i < clear_code; ++i) {
            lengths[i] = 1;
            last_bytes[i] = first_bytes[i] = static_cast<uint8_t>(i);
        }
        clear();
    }

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        for (;;) {
            // The rest of a string that overflowed an earlier room goes out before another code is
            // read, as the next string would overwrite staging.
            if (staged_at < staged) {
                size_t n = std::min(staged - staged_at, room.size() - made);
                std::memcpy(&room[made], staging + staged_at, n);
                staged_at += n;
                made += n;
            }
            // Past this point at least one byte is free, which the single-byte case below relies
            // on.
            if (made == room.size())
                return file_step::ready;
            // At most 11 bits are left over here, so the buffer never holds more than 19. They
            // stay in members when input runs dry, and the next call goes on from them.
            while (held < width) {
                if (file_step got = input(ctx); got != file_step::ready) {
                    cut_short = got == file_step::end && ends_within_code();
                    return got;
                }
                uint32_t byte = *source()->ptr;
                source()->take(1);
                bits = params.low_bit_first ? bits | byte << held : bits << 8 | byte;
                held += 8;
            }
            int code;
            held -= width;
            if (params.low_bit_first) {
                code = static_cast<int>(bits & ((1U << width) - 1));
                bits >>= width;
            } else {
                // Used bits stay above the unused ones and are masked off here. In both bit orders
                // the unused bits are thus the lowest ones, as ends_within_code expects.
                code = static_cast<int>(bits >> held & ((1U << width) - 1));
            }

            if (code == clear_code) {
                clear();
                continue;
            }
            if (code == clear_code + 1)
                return file_step::end;
            // The first code after a clear has no predecessor, so it adds no entry and has to be a
            // plain byte.
            if (previous < 0) {
                if (code > clear_code)
                    return fail(ctx, "Mangled input");
                room[made++] = static_cast<uint8_t>(code);
                previous = code;
                continue;
            }
            // A full table stays as it is for one more code: some encoders clear it only then.
            int entry = next++;
            if (entry > table_size)
                return fail(ctx, "Code table overflow");
            // A code may equal the entry that is just being made: it then stands for the previous
            // string plus that string's own first byte. Anything higher is undefined, and this
            // also keeps out stale entries from before a clear.
            if (code > entry || (code == entry && entry == table_size))
                return fail(ctx, "Mangled input");
            if (entry < table_size) {
                prefixes[entry] = static_cast<uint16_t>(previous);
                lengths[entry] = static_cast<uint16_t>(lengths[previous] + 1);
                first_bytes[entry] = first_bytes[previous];
                last_bytes[entry] = first_bytes[code == entry ? previous : code];
                // With early_change 1, entry 510 is the last one at 9 bits and the next code has
                // 10; with 0 it is entry 511.
                if (entry == (1 << width) - 1 - params.early_change && width < widest)
                    ++width;
            }
            size_t length = lengths[code];
            bool fits = length <= room.size() - made;
            uint8_t* out = fits ? &room[made] : staging;
            // Prefixes lead from a string's last byte to its first, so it is written backwards and
            // its length has to be known beforehand. Staging holds even the longest one: with
            // 3-bit units, entries 10 to 4095 reach 4087 bytes.
            for (int c = code, i = static_cast<int>(length) - 1; i >= 0; --i, c = prefixes[c])
                out[i] = last_bytes[c];
            if (fits) {
                made += length;
            } else {
                staged = length;
                staged_at = 0;
            }
            previous = code;
        }
    }

private:
    // Some writers leave out the end marker, but they fill the last byte with zeros.
    bool ends_within_code() const { return held >= 8 || (bits & ((1U << held) - 1)) != 0; }
    // The tables need no wiping, since each entry is written again before a code can refer to it.
    void clear() {
        next = clear_code + 2;
        width = static_cast<unsigned>(params.unit_length) + 1;
        previous = -1;
    }

    lzw_params params;
    int clear_code;
    int next = 0, previous = -1;
    unsigned width = 0;
    uint32_t bits = 0;
    unsigned held = 0;                // bits not used yet
    size_t staged = 0, staged_at = 0; // a string that did not fit into the room
    uint16_t prefixes[table_size]{}, lengths[table_size]{};
    uint8_t last_bytes[table_size]{}, first_bytes[table_size]{};
    uint8_t staging[table_size];
};

class lzw_encoder final : public encode_filter {
public:
    explicit lzw_encoder(int early_change) : early_change(early_change) { clear(); }

    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        size_t i = 0;
        if (current < 0) {
            put(out, 256);
            current = data[i++];
        }
        for (; i < data.size(); ++i) {
            // Here the current string is a single byte and the same byte follows. If the longest
            // known run has 5 bytes, the next 4 must match; comparing 3 bytes with their
            // neighbours proves it. All shorter runs are in the table too, so the jump ends where
            // single steps would.
            if (current == data[i]) {
                size_t more = runs[data[i]].length - 1U;
                if (more > 1 && more <= data.size() - i && std::memcmp(&data[i], &data[i + 1], more - 1) == 0) {
                    current = runs[data[i]].code;
                    i += more - 1;
                    continue;
                }
            }
            if (uint32_t next_string = newest[current]; static_cast<uint16_t>(next_string) == data[i]) {
                current = static_cast<int>(next_string >> 16);
                continue;
            }
            // The key is the string's code and the byte after it, 20 bits in all. Probing ends
            // because at most 3837 of the 8192 slots are filled before a clear.
            uint32_t key = static_cast<uint32_t>(current) << 8 | data[i];
            uint32_t at = key * 2654435761U >> 19; // 13 bits
            while (slots[at].code && slots[at].key != key)
                at = (at + 1) % slot_count;
            if (slots[at].code) {
                current = slots[at].code;
                continue;
            }
            put(out, current);
            slots[at] = {key, static_cast<uint16_t>(next)};
            newest[current] = static_cast<uint32_t>(next) << 16 | data[i];
            if (run& longest = runs[data[i]]; longest.code == current)
                longest = {static_cast<uint16_t>(next), static_cast<uint16_t>(longest.length + 1)};
            // The increment is done before widen runs, so the 258 that a clear sets remains. The
            // entry has to be stored first, or it would land in the fresh table.
            widen(out, next++);
            // A plain byte's code is valid in any table, even one just cleared.
            current = data[i];
        }
        return true;
    }

    // Without data this writes 256 and 257 at 9 bits each, which gives the bytes 0x80, 0x40, 0x40.
    // After a pending string, widen runs once more because the reader adds an entry for it, and
    // the end code must have the width it then expects.
    bool finish(rip_context*, std::vector<uint8_t>& out) override {
        put(out, current < 0 ? 256 : current);
        if (current >= 0)
            widen(out, next);
        put(out, 257);
        if (held)
            out.push_back(static_cast<uint8_t>(bits << (8 - held)));
        return true;
    }

private:
    static constexpr uint32_t slot_count = 8192;
    struct slot {
        uint32_t key;
        uint16_t code; // 0: free
    };
    struct run {
        uint16_t code, length;
    };
    static constexpr uint32_t no_string = 0xFFFF; // matches no byte

    // Leaves current and the bit buffer alone, since a clear can come in the middle of the data.
    void clear() {
        std::memset(slots, 0, sizeof slots);
        std::ranges::fill(newest, no_string);
        for (int byte = 0; byte < 256; ++byte)
            runs[byte] = {static_cast<uint16_t>(byte), 1};
        next = 258;
        width = 9;
    }
    // After entry n: the reader is one entry behind.
    void widen(std::vector<uint8_t>& out, int n) {
        // With early_change 1, the width grows to 10 after entry 511, when the reader has just
        // made 510. At 12 bits the table is dropped after entry 4094 whatever early_change is, and
        // the clear code is still written at the old width.
        if (n != (1 << width) - (width == widest ? 2 : early_change))
            return;
        if (width < widest) {
            ++width;
            return;
        }
        put(out, 256);
        clear();
    }
    // Fewer than 8 bits wait between calls, so a 12-bit code makes 19 at most. Bits already
    // written are cut off by the cast.
    void put(std::vector<uint8_t>& out, int code) {
        bits = bits << width | static_cast<uint32_t>(code);
        for (held += width; held >= 8;) {
            held -= 8;
            out.push_back(static_cast<uint8_t>(bits >> held));
        }
    }

    int early_change;
    int next = 0, current = -1;
    unsigned width = 0;
    uint32_t bits = 0;
    unsigned held = 0;
    slot slots[slot_count];
    // Most of a rendered page are even areas. These two make them quick: the longest string that repeats a byte, for
    // each byte, and for each string the newest one that is a byte longer, as its code and below that the byte.
    run runs[256];
    uint32_t newest[table_size];
};

// Both UnitSize and UnitLength go into unit_length. The decoder passes 3 as least_unit; the
// encoder passes 8, because its codes 256 and 257 are fixed.
rip_status read_params(rip_context* ctx, ps_value dict, lzw_params& params, int least_unit) {
    rip_status status = filter_param(ctx, dict, "EarlyChange"_n, params.early_change, 0, 1);
    if (!failed(status))
        status = filter_param(ctx, dict, "UnitSize"_n, params.unit_length, least_unit, 8);
    if (!failed(status))
        status = filter_param(ctx, dict, "UnitLength"_n, params.unit_length, least_unit, 8);
    if (!failed(status))
        status = filter_param(ctx, dict, "LowBitFirst"_n, params.low_bit_first);
    return status;
}

} // namespace

ps_value lzw_decode_create(rip_context* ctx, ps_value source, ps_value dict) {
    lzw_params params;
    if (rip_status status = read_params(ctx, dict, params, 3); failed(status))
        return status;
    ps_value filter = filter_decode_new(ctx, std::make_unique<lzw_decoder>(params), "LZWDecode"_n, 16384, source, dict);
    return ps_is_file(filter) ? filter_apply_predictor(ctx, filter, source, dict, false) : filter;
}

ps_value lzw_encode_create(rip_context* ctx, ps_value target, ps_value dict) {
    lzw_params params;
    rip_status status = read_params(ctx, dict, params, 8);
    // The encoder packs only from the high bit down, so the other order is refused.
    if (!failed(status) && params.low_bit_first)
        status = rip_status::rangecheck;
    if (failed(status))
        return status;
    ps_value filter =
        filter_encode_new(ctx, std::make_unique<lzw_encoder>(params.early_change), "LZWEncode"_n, 32768, target, dict);
    return ps_is_file(filter) ? filter_apply_predictor(ctx, filter, target, dict, true) : filter;
}

} // namespace rip
