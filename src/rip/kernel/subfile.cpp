// Filters that cut or decrypt a stream: SubFileDecode, Crypt, PFBDecode and eexec.
#include "rip/kernel/context.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/littleendian.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/shortage.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace rip {

namespace {

// ----- SubFileDecode

class subfile_decoder final : public decode_filter {
public:
    // Without a marker, count is the number of bytes to pass, and 0 sets no limit. With one, count
    // 0 ends at the first marker, which is swallowed; count n passes n markers as data and ends
    // behind the last of them.
    subfile_decoder(int64_t count, std::string_view marker, bool own_position)
        : count(count), marker(marker), keeps_position(own_position) {
        unlimited = count == 0 && marker.empty();
        ends_itself = unlimited ? delimited::no : delimited::yes;
        holds_last_byte = !marker.empty();
        // How much of the marker may still stand when it breaks off.
        shorter.resize(marker.size());
        // shorter[i] is the length of the longest start of the marker that also ends at i without
        // being the whole piece: "abab" gives 0 0 1 2.
        for (size_t i = 1, k = 0; i < marker.size(); ++i) {
            while (k && marker[i] != marker[k])
                k = shorter[k - 1];
            k += marker[i] == marker[k];
            shorter[i] = k;
        }
    }

    // With keeps_position others may move the source between calls, so each call puts it back
    // where the last one left it and notes the place again.
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        if (keeps_position) {
            if (source_position < 0)
                source_position = base_pos; // where the source was when this filter was made
            if (ps_file_tell(source_file()) != source_position &&
                ps_file_seek(ctx, source_file(), source_position) != rip_status::ok)
                return fail(ctx, "");
        }
        file_step step = marker.empty() ? copy(ctx, room, made) : search(ctx, room, made);
        if (keeps_position)
            source_position = ps_file_tell(source_file());
        return step;
    }

private:
    file_step copy(rip_context* ctx, std::span<uint8_t> room, size_t& made) {
        if (!unlimited && count == 0)
            return file_step::end;
        if (file_step got = input(ctx); got != file_step::ready)
            return got;
        file_body& in = *source();
        int64_t n = std::min(in.avail, static_cast<int64_t>(room.size()));
        if (!unlimited) {
            n = std::min(n, count);
            count -= n;
        }
        std::memcpy(room.data(), in.ptr, static_cast<size_t>(n));
        in.take(n);
        made = static_cast<size_t>(n);
        // The end comes together with the last bytes: count 10 and room for 4 give 4, 4, and then
        // 2 with `end`, if the source has them at hand.
        return !unlimited && count == 0 ? file_step::end : file_step::ready;
    }

    // The search does not step back in the source: bytes of a match under way are already taken,
    // and when it breaks they are copied out of the marker. The members carry match and debt over
    // from one call to the next.
    file_step search(rip_context* ctx, std::span<uint8_t> room, size_t& made) {
        for (;;) {
            // Bytes that looked like the marker's start but were none.
            if (owed) {
                size_t n = std::min(owed, room.size() - made);
                std::memcpy(&room[made], marker.data() + owed_at, n);
                made += n;
                owed -= n;
                owed_at += n;
                if (owed)
                    return file_step::ready;
            }
            // Comes after the owed bytes, which still have to go out when `over` is set.
            if (over)
                return file_step::end;
            if (made == room.size())
                return file_step::ready;
            file_step got = input(ctx);
            // The source ended inside a possible marker, so the matched bytes are data.
            if (got == file_step::end && matched) {
                owe(matched);
                matched = 0;
                over = true;
                continue;
            }
            if (got != file_step::ready)
                return got;
            file_body& in = *source();
            // Copies up to the marker's first character in one go. Behind this block either a
            // match is under way or the next byte is that character, so a mismatch below has
            // matched at 1 or more.
            if (matched == 0) {
                size_t n = std::min(static_cast<size_t>(in.avail), room.size() - made);
                if (const void* start = std::memchr(in.ptr, marker[0], n))
                    n = static_cast<size_t>(static_cast<const uint8_t*>(start) - in.ptr);
                std::memcpy(&room[made], in.ptr, n);
                made += n;
                in.take(static_cast<int64_t>(n));
                if (in.avail <= 0 || made == room.size())
                    continue;
            }
            char c = static_cast<char>(*in.ptr);
            if (c != marker[matched]) {
                // With marker "aab" and input "aaab", the third "a" breaks a match of 2;
                // shorter[1] keeps 1 and one "a" is owed. The same "a" then extends the match, and
                // "b" completes it.
                size_t keep = shorter[matched - 1];
                owe(matched - keep);
                matched = keep;
                continue; // the same byte again
            }
            in.take(1);
            if (++matched < marker.size())
                continue;
            matched = 0;
            if (count > 0) { // this one is data
                owe(marker.size());
                over = --count == 0;
            } else {
                over = true;
            }
        }
    }
    void owe(size_t n) {
        owed = n;
        owed_at = 0;
    }

    int64_t count;
    std::string marker;
    bool keeps_position, unlimited, over = false;
    int64_t source_position = -1;
    std::vector<size_t> shorter;
    size_t matched = 0;           // bytes of the marker that stand at the source's position
    size_t owed = 0, owed_at = 0; // part of the marker that is data and has not been passed on
};

// ----- Crypt

class crypt_decoder final : public decode_filter {
public:
    // One request serves all calls and keeps the decryption's state between them. more_input stays
    // true until the source has ended.
    crypt_decoder(pdf_security* security, int32_t number, int32_t generation, ps_value filter_name) {
        request.security = security;
        request.number = number;
        request.generation = generation;
        request.filter_name = filter_name;
        request.more_input = true;
    }

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        for (;;) {
            if (!request.host_pending) {
                if (!request.more_input)
                    return file_step::end;
                file_step got = input(ctx);
                // An `end` goes on to the decryption, which must be told with more_input false
                // that nothing follows, even if no bytes are left.
                if (got == file_step::wait || got == file_step::failed)
                    return got;
                file_body& in = *source();
                int64_t n = std::min(in.avail, static_cast<int64_t>(room.size()));
                request.input = in.ptr;
                request.input_count = static_cast<int32_t>(std::max<int64_t>(n, 0));
                in.take(request.input_count);
                // The last bytes must be known as such.
                if (in.avail <= 0) {
                    // Finding out whether more follows means filling the source, which may
                    // overwrite the buffer input points to, so the bytes move to carry first. A
                    // `wait` leaves more_input true, and these bytes are still decrypted.
                    carry.assign(request.input, request.input + request.input_count);
                    file_step more = got == file_step::end ? got : ps_file_fill(ctx, source_file());
                    if (more == file_step::failed)
                        return more;
                    request.more_input = more != file_step::end;
                    request.input = carry.data();
                }
            } else {
                request.input = nullptr;
                request.input_count = 0;
            }
            request.output = room.data();
            request.output_room = static_cast<int32_t>(room.size());
            request.output_count = 0;
            if (failed(rip_pdf_security_decrypt(ctx, request)))
                return fail(ctx, "Bad encrypted data");
            cut_short = request.cut_short;
            if (request.output_count > 0) {
                made = std::min(static_cast<size_t>(request.output_count), room.size());
                return file_step::ready;
            }
        }
    }

    // With both flags down, a later decode reports the end without touching the decryptor or the
    // source.
    file_step close(rip_context* ctx, bool abandon) override {
        request.decryptor.reset();
        request.more_input = request.host_pending = false;
        return decode_filter::close(ctx, abandon);
    }

private:
    crypt_request request{};
    std::vector<uint8_t> carry;
};

// ----- PFB files: Type 1 fonts in segments

class pfb_decoder final : public decode_filter {
public:
    // The header 128 1 5 0 0 0 sets left to 5: five bytes pass unchanged, then the next header is
    // due. Types 1 and 2 are treated alike, and a segment of length 0 leads straight to the next
    // header.
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        while (left == 0) {
            // Asks for two bytes first, as the closing header of type 3 has no length and may end
            // the source. Nothing is taken until the header is complete, so after a wait it is
            // read from its start.
            if (file_step got = input(ctx, 2); got != file_step::ready)
                return got;
            file_body& in = *source();
            if (in.ptr[0] != 128 || in.ptr[1] < 1 || in.ptr[1] > 3)
                return fail(ctx, "Bad Data header");
            if (in.ptr[1] == 3) {
                in.take(2);
                return file_step::end;
            }
            if (file_step got = input(ctx, 6); got != file_step::ready)
                return got;
            left = get_le32(in.ptr + 2);
            in.take(6);
        }
        if (file_step got = input(ctx); got != file_step::ready)
            return got;
        file_body& in = *source();
        int64_t n = std::min({left, in.avail, static_cast<int64_t>(room.size())});
        std::memcpy(room.data(), in.ptr, static_cast<size_t>(n));
        in.take(n);
        left -= n;
        made = static_cast<size_t>(n);
        return file_step::ready;
    }

private:
    int64_t left = 0; // of the segment
};

// ----- eexec

struct type1_cipher {
    uint16_t key;
    // The shift binds before the exclusive or, so the key's high byte masks the input. The next
    // key comes from the cipher byte, so bytes must pass in order and none may be left out. With
    // key 55665 a 0 gives 217 and the key 56284. The U keeps the product unsigned, as it can
    // exceed a signed 32-bit int.
    uint8_t operator()(uint8_t cipher) {
        uint8_t plain = static_cast<uint8_t>(cipher ^ key >> 8);
        key = static_cast<uint16_t>((cipher + key) * 52845U + 22719U);
        return plain;
    }
};

bool is_blank(int c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

// A program leaves the encrypted part by closing it, at the end of a line: nothing behind that line may have been read.
class eexec_decoder final : public decode_filter {
public:
    eexec_decoder() { one_step_at_a_time = true; }

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        if (form == unknown) {
            do {
                if (file_step got = input(ctx); got != file_step::ready)
                    return got;
                if (is_blank(*source()->ptr))
                    source()->take(1);
                else
                    break;
            } while (true);
            // Looks at up to 8 bytes without taking them, and makes do with fewer at the end of
            // the source. One byte that is neither hex digit nor blank makes the form binary.
            file_step got = input(ctx, 8);
            if (got == file_step::wait || got == file_step::failed)
                return got;
            form = hex;
            for (int64_t i = 0; i < std::min<int64_t>(source()->avail, 8); ++i)
                if (int c = source()->ptr[i]; hex_digit(c) < 0 && !is_blank(c))
                    form = binary;
        }
        // Stops behind a decrypted line end even if there is room, since the program may close the
        // file there and go on reading the source.
        while (made < room.size()) {
            if (file_step got = input(ctx); got != file_step::ready)
                return got;
            file_body& in = *source();
            const uint8_t *p = in.ptr, *end = p + in.avail;
            bool line_ends = false;
            while (p < end && made < room.size() && !line_ends) {
                uint8_t c = *p;
                if (form == hex) {
                    int digit = hex_digit(c);
                    if (digit < 0) {
                        if (!is_blank(c) && c != '%' && c != 0) {
                            in.take(p - in.ptr);
                            return fail(ctx, "Bad hex data");
                        }
                        ++p;
                        // Before output is made, skipped bytes are passed over; after that, one of
                        // them ends the step.
                        line_ends = made > 0;
                        continue;
                    }
                    ++p;
                    // The first digit waits in high, also over calls, as a blank or the end of a
                    // piece may split the pair. 4 and 1 give 65.
                    if (high < 0) {
                        high = digit;
                        continue;
                    }
                    c = static_cast<uint8_t>(high << 4 | digit);
                    high = -1;
                } else {
                    ++p;
                }
                uint8_t plain = cipher(c);
                // Dropped after decryption, not before, because the key depends on these bytes
                // too.
                if (noise > 0) {
                    --noise;
                    continue;
                }
                room[made++] = plain;
                line_ends = plain == '\n' || plain == '\r';
            }
            // Bytes behind a line end stay in the source for its next reader.
            in.take(p - in.ptr);
            if (line_ends)
                break;
        }
        return file_step::ready;
    }

private:
    enum { unknown, binary, hex } form = unknown;
    int noise = 4; // random bytes in front of the program
    int high = -1;
    type1_cipher cipher{55665};
};

} // namespace

ps_value subfile_decode_new(rip_context* ctx, ps_value source, int64_t count, std::string_view marker,
                            bool own_position) {
    try {
        // Just a file that can seek can keep a position; for other sources the wish is dropped.
        own_position = own_position && ps_is_file(source) && ps_as_file(source)->body->can_seek;
        auto filter = std::make_unique<subfile_decoder>(count, marker, own_position);
        return filter_decode_new(ctx, std::move(filter), "SubFileDecode"_n, 16384, source, rip_status::ok);
    } catch (const std::bad_alloc&) {
        mem_note_shortage(ctx);
        return rip_status::VMerror;
    }
}

ps_value subfile_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    ps_value marker = ps_dict_get(params, "EODString"_n);
    ps_value count = ps_dict_get(params, "EODCount"_n);
    // Both keys are required, and a negative count gives typecheck as a wrong type does.
    if (!ps_is_string(marker) || !count.is_int() || count.integer() < 0)
        return rip_status::typecheck;
    auto filter = std::make_unique<subfile_decoder>(count.integer(), marker.as<ps_string>()->text(), false);
    return filter_decode_new(ctx, std::move(filter), "SubFileDecode"_n, 4096, source, params);
}

ps_value crypt_decode_new(rip_context* ctx, ps_value source, pdf_security* security, int32_t number, int32_t generation,
                          ps_value filter_name) {
    auto filter = std::make_unique<crypt_decoder>(security, number, generation, filter_name);
    ps_value file = filter_decode_new(ctx, std::move(filter), "Crypt"_n, 16384, source, rip_status::ok);
    // Positions count from the start of the decrypted data, not from the source's place.
    if (ps_is_file(file))
        ps_as_file(file)->body->base_pos = 0;
    return file;
}

ps_value pfb_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    return filter_decode_new(ctx, std::make_unique<pfb_decoder>(), "PFBDecode"_n, 4096, source, params);
}

ps_value eexec_decode_new(rip_context* ctx, ps_value source) {
    ps_value file = filter_decode_new(ctx, std::make_unique<eexec_decoder>(), "eexec"_n, 256, source, rip_status::ok);
    if (ps_is_file(file))
        file.object()->attributes |= attr_exec;
    return file;
}

// The operand goes once the filter exists, so an earlier failure leaves it on the stack.
rip_status psop_eexec(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 1))
        return rip_status::stackunderflow;
    ps_value source = *ctx->op;
    if (!ps_is_file(source) && !ps_is_string(source))
        return rip_status::typecheck;
    ps_value file = eexec_decode_new(ctx, source);
    if (!ps_is_file(file))
        return file.status();
    --ctx->op; // the filter has the reference
    ps_holder held(ctx, file);
    // The dictionary stack takes over this reference; if the push fails, it is given back.
    ps_ref(ctx->systemdict);
    if (rip_status status = ps_dstack_push(ctx, ctx->systemdict); failed(status)) {
        ps_unref(ctx, ctx->systemdict);
        return status;
    }
    // If the scanner does not take the file, systemdict must not stay on the dictionary stack.
    rip_status status = scan_push_file(ctx, file.object());
    if (failed(status))
        (void)ps_dstack_pop(ctx);
    return status;
}

} // namespace rip
