// Hexadecimal and base-85 text, run lengths, and the encoder that changes nothing.
#include "rip/images/filters/codecs.h"
#include "rip/kernel/context.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {

namespace {

// The six white-space characters of PostScript.
bool is_space(int c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f' || c == 0; }

// A NUL is a blank, too, but nobody writes one into text. It stands where a disk or a transfer has lost something.
void look_for_lost_text(rip_context* ctx, file_body& filter, unsigned c) {
    // The flag is set with the first NUL, so a filter reports the loss once, however many follow.
    if (c == 0 && !std::exchange(filter.damaged, true))
        rip_report_loss(ctx, loss_of_data);
}

// ----- hexadecimal

// Says whether data follow the wrong character that is read next. Several of them are a program.
bool is_alone(const file_body& text) { return hex_digit(text.ptr[1]) >= 0 || text.ptr[1] == '>'; }

// Turns pairs of hexadecimal digits into bytes up to a `>`. A digit without a partner counts as
// the upper half of a byte whose lower half is 0.
class hex_decoder final : public decode_filter {
public:
    hex_decoder() {
        holds_last_byte = true;
        ends_itself = delimited::yes;
    }

    // Returns `ready` once the room is full, and otherwise what stopped it. Unread input stays in
    // the source, and a half-read byte stays in `digit`, so the next call goes on at the same
    // place.
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        while (made < room.size()) {
            if (file_step got = input(ctx); got != file_step::ready) {
                // The source may end without a `>`: a last digit 4 then gives 0x40. The loop's
                // condition has made sure that there is room for this byte.
                if (got == file_step::end && digit >= 0) {
                    room[made++] = static_cast<uint8_t>(digit << 4);
                    digit = -1;
                }
                return got;
            }
            file_body& in = *source();
            const uint8_t *p = in.ptr, *end = p + in.avail;
            for (; p < end && made < room.size(); ++p) {
                int value = hex_digit(*p);
                if (value >= 0) {
                    if (digit < 0) {
                        digit = value;
                    } else {
                        // The digits 4 and 1 give 0x41.
                        room[made++] = static_cast<uint8_t>(digit << 4 | value);
                        digit = -1;
                    }
                } else if (*p == '>') {
                    // The marker is taken as well, so that whoever reads the source next begins
                    // behind it.
                    in.take(p + 1 - in.ptr);
                    if (digit >= 0)
                        room[made++] = static_cast<uint8_t>(digit << 4);
                    return file_step::end;
                } else if (is_space(*p)) {
                    look_for_lost_text(ctx, *this, *p);
                } else {
                    // The source is moved up to the wrong character, but not past it. Then
                    // `input(ctx, 2)` asks for it and the one behind, which `is_alone` looks at.
                    // If the input isn't ready, the next call meets the same character again.
                    in.take(p - in.ptr);
                    const file_step got = faults_to_pass > 0 ? input(ctx, 2) : file_step::end;
                    if (got == file_step::end || (got == file_step::ready && !is_alone(in)))
                        return faults_to_pass > 0 && reads_program(ctx) ? end_at_program() : fail(ctx, "Bad hex data");
                    if (got != file_step::ready)
                        return got;
                    --faults_to_pass;
                    // The request may have refilled the buffer, so both pointers are read anew.
                    // `p` stands at the wrong character, and the loop's `++p` steps over it. In
                    // `4x1` the x is passed, and 4 and 1 still make one byte.
                    p = in.ptr;
                    end = p + in.avail;
                }
            }
            // The inner loop also stops when the room is full, so just the characters looked at
            // are taken.
            in.take(p - in.ptr);
        }
        return file_step::ready;
    }

    // Readers that know how much they want leave the end marker behind; the program goes on after it.
    file_step close(rip_context* ctx, bool abandon) override {
        // Emptying the buffer drops what was decoded but not read, and one more fill lets the
        // decoder run on to the marker. Its result is ignored, since closing goes on either way. A
        // filter that nobody has read from is left alone, and so is one that is abandoned.
        if (!abandon && !at_end && ptr != base) {
            avail = 0;
            (void)fill(ctx);
        }
        return decode_filter::close(ctx, abandon);
    }

private:
    // It is -1 between bytes, and is a member because the input can break off between two digits.
    int digit = -1; // the first one of a byte
};

// Writes two digits a byte. `column` counts bytes across calls, so the line breaks don't depend on
// how the data are cut into pieces.
class hex_encoder final : public encode_filter {
public:
    explicit hex_encoder(bool ends) : ends(ends) {}

    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        static const char digits[] = "0123456789abcdef";
        for (uint8_t byte : data) {
            out.push_back(static_cast<uint8_t>(digits[byte >> 4]));
            out.push_back(static_cast<uint8_t>(digits[byte & 15]));
            // 39 bytes make a line of 78 digits.
            if (++column == 39) {
                out.push_back('\n');
                column = 0;
            }
        }
        return true;
    }
    bool finish(rip_context*, std::vector<uint8_t>& out) override {
        if (ends)
            out.push_back('>');
        return true;
    }

private:
    bool ends;
    int column = 0;
};

// ----- base 85

class ascii85_decoder final : public decode_filter {
public:
    // Values beyond 32 bits wrap when `lenient`: such data exist, and other readers take them.
    explicit ascii85_decoder(bool lenient) : largest_group(lenient ? UINT64_MAX : UINT32_MAX) {
        holds_last_byte = true;
    }

    // Five digits give four bytes, the highest first. `group`, `count` and `tilde` carry a group
    // or an end marker that is split between two inputs.
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        // While faults are passed, the digits are skipped, not decoded. An empty group makes
        // `finish_group` write nothing and succeed when the end is found.
        if (faults_to_pass > 0)
            group = count = 0;
        // A group or a `z` writes four bytes at once, so up to three bytes of the room may stay
        // unused. With less than four, nothing would be decoded.
        while (room.size() - made >= 4) {
            file_step got = input(ctx);
            if (got == file_step::end) { // a missing end marker is no fault
                if (!tilde && !finish_group(room, made))
                    return fail(ctx, "Bad ASCII data");
                return got;
            }
            if (got != file_step::ready)
                return got;
            file_body& in = *source();
            const uint8_t *p = in.ptr, *end = p + in.avail;
            for (; p < end && room.size() - made >= 4; ++p) {
                unsigned c = *p;
                // Behind the `~`, blanks are skipped and a `>` is taken. Another character ends
                // the data, too, but is left in the source.
                if (tilde) {
                    if (is_space(static_cast<int>(c)))
                        continue;
                    in.take(p + (c == '>') - in.ptr);
                    return file_step::end;
                }
                if (c == '\n' || c == '\r') {
                    // The source must stand at the line break before the program is looked for. If
                    // it goes on here, the group begun is written as far as it is valid, and the
                    // data end.
                    in.take(p - in.ptr);
                    got = look_for_program(ctx);
                    if (got == file_step::end)
                        static_cast<void>(finish_group(room, made));
                    if (got != file_step::ready)
                        return got;
                    // The search may have changed the buffer, so the pointers are read anew.
                    p = in.ptr;
                    end = p + in.avail;
                }
                if (faults_to_pass > 0 && c != '~') {
                    // Digits, `z` and line breaks cost nothing; another character uses up one of
                    // the faults to pass, and the last of them fails.
                    if (c - '!' < 85 || c == 'z' || c == '\n' || c == '\r' || --faults_to_pass > 0)
                        continue;
                    in.take(p - in.ptr);
                    return fail(ctx, "Bad ASCII data");
                }
                // The subtraction is unsigned: characters below `!` wrap to huge values, so one
                // comparison checks both ends of the range `!` to `u`.
                if (c - '!' < 85) {
                    // `9jqo^` has the digits 24, 73, 80, 78 and 61, which make 0x4D616E20.
                    group = group * 85 + (c - '!');
                    if (++count == 5) {
                        if (group > largest_group) {
                            in.take(p - in.ptr);
                            return fail(ctx, "Bad ASCII data");
                        }
                        put(room, made, 4);
                        group = count = 0;
                    }
                } else if (c == 'z' && count == 0) {
                    // `group` is 0 whenever `count` is, so this writes four zero bytes. A `z`
                    // within a group is an error.
                    put(room, made, 4);
                } else if (c == '~') {
                    if (!finish_group(room, made)) {
                        in.take(p - in.ptr);
                        return fail(ctx, "Bad ASCII data");
                    }
                    tilde = true;
                } else if (is_space(static_cast<int>(c))) {
                    look_for_lost_text(ctx, *this, c);
                } else {
                    in.take(p - in.ptr);
                    return fail(ctx, "Bad ASCII data");
                }
            }
            in.take(p - in.ptr);
        }
        return file_step::ready;
    }

private:
    // Writes the upper `n` of the low four bytes; the cast drops what lies beyond 32 bits.
    void put(std::span<uint8_t> room, size_t& made, unsigned n) {
        for (unsigned i = 0; i < n; ++i)
            room[made++] = static_cast<uint8_t>(group >> (24 - 8 * i));
    }
    // `n` digits stand for `n` - 1 bytes, so a single digit is an error, while an empty group is
    // fine.
    bool finish_group(std::span<uint8_t> room, size_t& made) {
        if (count == 1)
            return false;
        unsigned bytes = count ? count - 1 : 0;
        // The encoder has cut off the low digits, so they are filled with the largest one, 84, to
        // get back above the cut. `5l` becomes 0x41028C2F, whose first byte is 0x41; filled with
        // zeros, it would give 0x40.
        for (; count && count < 5; ++count)
            group = group * 85 + 84;
        if (group > largest_group)
            return false;
        put(room, made, bytes);
        group = count = 0;
        return true;
    }

    // Five digits reach 85^5 - 1 = 4437053124, more than 32 bits hold, so `group` has 64 bits to
    // make the excess visible. `s8W-!` is 0xFFFFFFFF, the largest group allowed; one more wraps to
    // 0 if lenient.
    const uint64_t largest_group;
    uint64_t group = 0;
    unsigned count = 0;
    bool tilde = false;
};

// Collects four bytes, which may come from several calls, and writes them as five digits.
class ascii85_encoder final : public encode_filter {
public:
    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        for (uint8_t byte : data) {
            group = group << 8 | byte;
            if (++count < 4)
                continue;
            // This short form is for whole groups: `finish` writes a partial group of zeros as
            // digits, since a `z` would stand for four bytes.
            if (group == 0)
                out.push_back('z');
            else
                put(out, 5);
            // Counts characters, not bytes. A line is broken once it has more than 70, hence after
            // 71 to 75.
            column += group ? 5 : 1;
            if (column > 70) {
                out.push_back('\n');
                column = 0;
            }
            group = 0;
            count = 0;
        }
        return true;
    }
    bool finish(rip_context*, std::vector<uint8_t>& out) override {
        if (count) {
            // The missing bytes are filled with zeros, and one digit more than there are bytes is
            // written. The byte 0x41 becomes 0x41000000 and then `5l`.
            group <<= 8 * (4 - count);
            put(out, count + 1);
        }
        out.push_back('~');
        out.push_back('>');
        return true;
    }

private:
    void put(std::vector<uint8_t>& out, unsigned n) {
        // The digits come out lowest first, so the array is filled from its end; the first `n` are
        // the highest.
        uint32_t value = group;
        uint8_t digits[5];
        for (int i = 4; i >= 0; --i, value /= 85)
            digits[i] = static_cast<uint8_t>('!' + value % 85);
        out.insert(out.end(), digits, digits + n);
    }

    uint32_t group = 0;
    unsigned count = 0;
    int column = 0;
};

// ----- run lengths

class run_length_decoder final : public decode_filter {
public:
    run_length_decoder() { holds_last_byte = true; }

    // A length byte below 128 announces that many bytes and one more, to be copied. One above 128
    // announces 257 minus itself copies of the next byte, and 128 ends the data.
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        while (made < room.size()) {
            // This comes before the request for input, as the rest of a repeat run needs none.
            if (left > 0 && repeated >= 0) {
                size_t n = std::min(left, room.size() - made);
                std::memset(&room[made], repeated, n);
                made += n;
                left -= n;
                continue;
            }
            if (file_step got = input(ctx); got != file_step::ready)
                return got;
            file_body& in = *source();
            // The program's next line is looked for from here, and not again before the source
            // reaches it.
            if (faults_to_pass > 0 && in.position() >= line_at && reads_program(ctx)) {
                size_t length = 0;
                const file_step got = filter_find_program_line(ctx, source_file(), length);
                if (got != file_step::ready)
                    return got == file_step::end ? end_at_program() : got;
                line_at = in.position() + static_cast<int64_t>(length);
            }
            if (left > 0 && literal) {
                // A copy also stops at `line_at`, so that the check above runs exactly there.
                size_t n = std::min({left, room.size() - made, static_cast<size_t>(in.avail)});
                if (line_at > in.position())
                    n = std::min(n, static_cast<size_t>(line_at - in.position()));
                std::memcpy(&room[made], in.ptr, n);
                made += n;
                left -= n;
                in.take(static_cast<int64_t>(n));
                continue;
            }
            // A line break stands for 11 or 14 bytes, but the program may go on there, too.
            if (left == 0 && (*in.ptr == '\n' || *in.ptr == '\r'))
                if (const file_step got = look_for_program(ctx); got != file_step::ready)
                    return got;
            int byte = *in.ptr;
            in.take(1);
            // A run that is still open here is a repeat run whose byte was missing; its length may
            // have been the last byte of the input before.
            if (left > 0) {
                repeated = byte;
                continue;
            }
            if (byte == 128)
                return file_step::end;
            literal = byte < 128;
            repeated = -1;
            // 2 announces three bytes to copy, 254 three equal ones. Repeat runs are thus 2 to 128
            // long.
            left = static_cast<size_t>(literal ? byte + 1 : 257 - byte);
        }
        return file_step::ready;
    }

private:
    size_t left = 0; // of the run
    bool literal = false;
    int repeated = -1; // the byte of a repeat run, once it is read
    // While only the end marker is searched, the program may go on at this position of the source, and not before.
    int64_t line_at = 0;
};

class run_length_encoder final : public encode_filter {
public:
    // The size must not be 0, else `encode` would put empty records forever.
    explicit run_length_encoder(size_t record_size) : record_size(record_size) {}

    // Runs never cross a record.
    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        while (!data.empty()) {
            // A full record is put and cleared at once, so there is room here for at least one
            // byte.
            size_t n = std::min(data.size(), record_size - record.size());
            record.insert(record.end(), data.begin(), data.begin() + static_cast<ptrdiff_t>(n));
            data = data.subspan(n);
            if (record.size() == record_size)
                put_record(out);
        }
        return true;
    }
    // The last record may be short, or empty, which writes nothing but the end marker.
    bool finish(rip_context*, std::vector<uint8_t>& out) override {
        put_record(out);
        out.push_back(128);
        return true;
    }

private:
    // Cuts a stretch into pieces of at most 128 bytes, each behind its length less one: 300 bytes
    // become 128, 128 and 44.
    void put_literal(std::vector<uint8_t>& out, size_t from, size_t to) {
        while (from < to) {
            size_t n = std::min<size_t>(to - from, 128);
            out.push_back(static_cast<uint8_t>(n - 1));
            out.insert(out.end(), &record[from], &record[from] + n);
            from += n;
        }
    }
    // `literal` is where the bytes not yet written begin. In `aaabccd` the first three become 254
    // and `a`; the pair `cc` comes while `b` is waiting, so `bccd` follows as one piece behind a
    // 3.
    void put_record(std::vector<uint8_t>& out) {
        size_t literal = 0, size = record.size();
        for (size_t i = 0; i < size;) {
            size_t end = i + 1;
            while (end < size && record[end] == record[i] && end - i < 128)
                ++end;
            // Two equal bytes within literals cost less there than as a run.
            if (end - i >= 3 || (end - i == 2 && literal == i)) {
                // The waiting bytes must go out before the run that follows them.
                put_literal(out, literal, i);
                // Runs of 2 to 128 give 255 to 129, so the end marker 128 can't arise.
                out.push_back(static_cast<uint8_t>(257 - (end - i)));
                out.push_back(record[i]);
                literal = end;
            }
            i = end;
        }
        put_literal(out, literal, size);
        record.clear();
    }

    size_t record_size;
    std::vector<uint8_t> record;
};

class null_encoder final : public encode_filter {
public:
    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        out.insert(out.end(), data.begin(), data.end());
        return true;
    }
    bool finish(rip_context*, std::vector<uint8_t>&) override { return true; }
};

constexpr int64_t buffer_size = 4096;

} // namespace

ps_value ascii_hex_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    return filter_decode_new(ctx, std::make_unique<hex_decoder>(), "ASCIIHexDecode"_n, buffer_size, source, params);
}

ps_value ascii_hex_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    // This stands if the parameters don't say otherwise.
    bool ends = true;
    if (rip_status status = filter_param(ctx, params, "EOD"_n, ends); failed(status))
        return status;
    return filter_encode_new(ctx, std::make_unique<hex_encoder>(ends), "ASCIIHexEncode"_n, buffer_size, target, params);
}

ps_value ascii85_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    return filter_decode_new(ctx, std::make_unique<ascii85_decoder>(ctx->params.ascii85_bug), "ASCII85Decode"_n,
                             buffer_size, source, params);
}

ps_value ascii85_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    return filter_encode_new(ctx, std::make_unique<ascii85_encoder>(), "ASCII85Encode"_n, buffer_size, target, params);
}

ps_value run_length_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    return filter_decode_new(ctx, std::make_unique<run_length_decoder>(), "RunLengthDecode"_n, buffer_size, source,
                             params);
}

ps_value run_length_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    int32_t record_size = -1;
    if (rip_status status = filter_param(ctx, params, "RecordSize"_n, record_size, 0, 1 << 24); failed(status))
        return status;
    // The -1 is still there if no size was given, and the size is required.
    if (record_size < 0)
        return rip_status::typecheck;
    // 0 asks for no records of its own, but the encoder needs a size to collect by.
    auto encoder = std::make_unique<run_length_encoder>(record_size ? static_cast<size_t>(record_size) : 1024);
    return filter_encode_new(ctx, std::move(encoder), "RunLengthEncode"_n, buffer_size, target, params);
}

ps_value null_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    return filter_encode_new(ctx, std::make_unique<null_encoder>(), "NullEncode"_n, buffer_size, target, params);
}

} // namespace rip
