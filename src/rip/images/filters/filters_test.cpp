// Decoders on data from zlib, and on data that somebody has damaged.
#include "platform/inflate.h"
#include "rip/images/filters/rowdecoder.h"
#include "rip/images/filters/testinstance.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <random>
#include <zlib.h>

namespace rip {
namespace {

using platform::inflater;
using bytes = std::vector<uint8_t>;

// Packs everything in one deflate call with Z_FINISH. That works because the output buffer is
// sized up front; total_out then cuts it to what was written. Window bits of 15 give the largest
// window and the zlib header and checksum around the data.
bytes zlib_pack(const bytes& plain, int level, int strategy) {
    z_stream stream{};
    deflateInit2(&stream, level, Z_DEFLATED, 15, 8, strategy);
    // The bound is asked for after deflateInit2, since it depends on the level and strategy set
    // there.
    bytes packed(deflateBound(&stream, plain.size()) + 100);
    stream.next_in = const_cast<uint8_t*>(plain.data());
    stream.avail_in = static_cast<uInt>(plain.size());
    stream.next_out = packed.data();
    stream.avail_out = static_cast<uInt>(packed.size());
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

// Something of everything: text, runs, noise, far repeats.
bytes mixed_data(size_t size, std::mt19937& random) {
    bytes data;
    // The last piece isn't cut, so the result can exceed size by up to 2999 bytes. A caller that
    // needs an exact length has to resize.
    while (data.size() < size) {
        size_t n = 1 + random() % 3000;
        switch (random() % 4) {
        case 0:
            data.insert(data.end(), n, static_cast<uint8_t>(random()));
            break;
        case 1:
            for (size_t i = 0; i < n; ++i)
                data.push_back(static_cast<uint8_t>(random()));
            break;
        case 2:
            // The text has 20 characters, so the index never reaches its closing zero. The square
            // skips ahead faster and faster: i from 0 to 6 picks 0, 0, 0, 1, 2, 3, 5.
            for (size_t i = 0; i < n; ++i)
                data.push_back(static_cast<uint8_t>("the quick brown fox "[(i * i / 7) % 20]));
            break;
        default:
            // The distance is drawn once per piece and may exceed the 32768 bytes that deflate can
            // look back. If it is below n, the copy overlaps itself: with back at 2, "ab" goes on
            // as "abab". If it reaches before the start, nothing is added and the outer loop draws
            // again.
            for (size_t back = 1 + random() % 40000, i = 0; i < n && back <= data.size(); ++i)
                data.push_back(data[data.size() - back]);
        }
    }
    return data;
}

class Filters : public TestWithInstance {
protected:
    // A filter over the bytes, which arrive in pieces of up to `piece`.
    ps_value filter_over(ps_value name, const bytes& data, ps_value params) {
        ps_value source = ps_file_of_bytes(ctx, data);
        ps_value filter = filter_create_by_name(ctx, source, name, params);
        // A creation that fails leaves the source with its caller. After success, tests release
        // only the filter.
        if (!ps_is_file(filter))
            ps_unref(ctx, source);
        return filter;
    }
    // All that comes, read in pieces of random length; false when it ended with an error.
    bool read_all(ps_value filter, bytes& out, std::mt19937& random, size_t limit = 1 << 24) {
        ps_file* file = ps_as_file(filter);
        for (;;) {
            uint8_t buffer[5000];
            int64_t wanted = 1 + static_cast<int64_t>(random() % sizeof buffer);
            int64_t got = ps_file_read_some(ctx, file, buffer, wanted);
            if (got < 0)
                return false;
            out.insert(out.end(), buffer, buffer + got);
            // A short count, zero included, marks the end. Passing the limit also gives true, so
            // that a decoder that never ends can't hang the test; the caller has to judge the
            // output.
            if (got < wanted || out.size() > limit)
                return true;
        }
    }
};

TEST_F(Filters, flateGivesWhatZlibGives) {
    std::mt19937 random(1);
    // 33000 is just more than deflate's window, and 300000 is several times the decoder's output
    // room of 65536, so its buffer has to be moved along during decoding.
    for (size_t size : {0, 1, 100, 33000, 300000}) {
        bytes plain = mixed_data(size, random);
        plain.resize(size);
        for (int level : {0, 1, 9})
            for (int strategy : {Z_DEFAULT_STRATEGY, Z_HUFFMAN_ONLY, Z_RLE, Z_FIXED}) {
                ps_value filter = filter_over("FlateDecode"_n, zlib_pack(plain, level, strategy), rip_status::ok);
                bytes out;
                ASSERT_TRUE(read_all(filter, out, random));
                ps_unref(ctx, filter);
                ASSERT_TRUE(out == plain) << size << ' ' << level << ' ' << strategy;
            }
    }
}

// The text of a job comes in blocks, and one may end anywhere in the data of an image.
TEST_F(Filters, flateGoesOnWhereverItsSourceWaits) {
    // Gives one byte per call and waits before each one, so its reader is interrupted at every
    // byte of the packed data.
    struct slow_source final : decode_filter {
        file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
            waits = !waits;
            if (waits)
                return file_step::wait;
            if (const file_step got = input(ctx); got != file_step::ready)
                return got;
            // A ready input has at least one byte. It has to be copied before take moves the
            // pointer on.
            room[made++] = *source()->ptr;
            source()->take(1);
            return file_step::ready;
        }
        bool waits = false;
    };
    bytes plain(256);
    std::iota(plain.begin(), plain.end(),
              uint8_t{0}); // No code is shorter than a byte, so that none comes with others.
    const ps_value packed = ps_file_of_bytes(ctx, zlib_pack(plain, 9, Z_FIXED));
    const ps_value slow =
        filter_decode_new(ctx, std::make_unique<slow_source>(), "SubFileDecode"_n, 64, packed, rip_status::ok);
    const ps_value filter = filter_create_by_name(ctx, slow, "FlateDecode"_n, rip_status::ok);
    ASSERT_TRUE(ps_is_file(filter));
    file_body& body = *ps_as_file(filter)->body;
    bytes out;
    // The body is filled and emptied by hand here, which makes each wait visible as a step after
    // which the loop simply tries again. Only the end or a failure stops it.
    for (file_step step = file_step::ready; step == file_step::ready || step == file_step::wait;) {
        step = ps_file_fill(ctx, ps_as_file(filter));
        // The decoder holds its last byte back, so avail is -1 as long as nothing has been
        // decoded. Taken as 0, it makes the insertion and the take below do nothing.
        const int64_t n = std::max<int64_t>(body.avail, 0);
        out.insert(out.end(), body.ptr, body.ptr + n);
        body.take(n);
    }
    EXPECT_TRUE(out == plain) << out.size() << " of " << plain.size();
    ps_unref(ctx, filter);
}

// A byte at a time on both sides: every place where the decoder can be interrupted.
TEST(Inflate, stopsAndGoesOnAnywhere) {
    std::mt19937 random(2);
    bytes plain = mixed_data(40000, random), packed = zlib_pack(plain, 9, Z_DEFAULT_STRATEGY), out;
    const size_t length = packed.size();
    // These bytes don't belong to the stream; the decoder must stop in front of them.
    packed.insert(packed.end(), {1, 2, 3, 4, 5, 6, 7, 8, 9});
    // Copies may reach back before the first decoded byte, so a full history of zeros stands
    // there. The 16 bytes at the end are spare and left out of the comparison.
    bytes window(inflater::history + plain.size() + 16);
    // There is no room at first. The limit moves by one byte, and only when the decoder asks for
    // it.
    uint8_t *end = window.data() + inflater::history, *limit = end;
    inflater inflate(true);
    size_t at = 0;
    for (;;) {
        bytes piece{packed[at]}; // nothing behind it may be touched
        const uint8_t* in = piece.data();
        inflater::result result = inflate.run(in, in + 1, end, limit);
        // Adds 0 or 1. A byte that wasn't taken, perhaps for lack of room, is offered again in the
        // next turn.
        at += static_cast<size_t>(in - piece.data());
        if (result == inflater::result::done)
            break;
        ASSERT_NE(result, inflater::result::bad) << inflate.message();
        if (result == inflater::result::needs_room)
            ++limit;
    }
    EXPECT_EQ(at, length); // what follows is left for the next reader
    EXPECT_TRUE(std::equal(plain.begin(), plain.end(), window.begin() + inflater::history, window.end() - 16));
}

// Long runs take shortcuts through the table.
TEST_F(Filters, lzwPacksRunsOfAnyLength) {
    std::mt19937 random(4);
    bytes plain;
    for (int i = 0; i < 300; ++i) {
        // Every fifth run has up to 59999 bytes, the others fewer than 300. The random byte after
        // each one usually breaks the pattern.
        plain.insert(plain.end(), random() % (i % 5 ? 300 : 60000), static_cast<uint8_t>(random() % 3));
        plain.push_back(static_cast<uint8_t>(random()));
    }
    const bytes packed = encode("LZWEncode"_n, plain, nullptr);
    // Within a run, each new string is one byte longer than the last, so 30000 equal bytes take
    // about 245 codes (1 + 2 + ... + 244 = 29890). At 12 bits each, that is some 370 bytes.
    EXPECT_LT(packed.size(), plain.size() / 60);
    ps_value filter = filter_over("LZWDecode"_n, packed, nullptr);
    ASSERT_TRUE(ps_is_file(filter));
    bytes out;
    (void)read_all(filter, out, random);
    EXPECT_TRUE(out == plain);
    ps_unref(ctx, filter);
}

TEST_F(Filters, predictedRowsComeBack) {
    std::mt19937 random(5);
    const bytes plain = mixed_data(20000, random);
    // The number of colors sets how far back a predictor looks for the pixel to the left. The data
    // aren't cut to whole rows, so the last row may be short.
    for (const int32_t colors : {1, 3, 4, 5})
        for (int32_t predictor = 10; predictor <= 14; ++predictor) {
            ps_dict* params = ps_dict_new(ctx, 4, 0);
            ASSERT_EQ(ps_dict_put(ctx, params, "Predictor"_n, ps_value::of_int(predictor)), rip_status::ok);
            ASSERT_EQ(ps_dict_put(ctx, params, "Colors"_n, ps_value::of_int(colors)), rip_status::ok);
            ASSERT_EQ(ps_dict_put(ctx, params, "Columns"_n, ps_value::of_int(77)), rip_status::ok);
            // Both directions get the same dictionary, as the decoder must undo exactly the rows
            // that the encoder formed.
            ps_value filter = filter_over("LZWDecode"_n, encode("LZWEncode"_n, plain, params), params);
            ASSERT_TRUE(ps_is_file(filter));
            bytes out;
            (void)read_all(filter, out, random);
            EXPECT_TRUE(out == plain) << colors << ' ' << predictor;
            ps_unref(ctx, filter);
            ps_unref(ctx, params);
        }
}

TEST_F(Filters, endlessChainsAreRefused) {
    ps_value chain = ps_file_of_bytes(ctx, {'>'});
    ps_value next = chain;
    // The count only ends the loop if no limit ever comes. chain keeps the last filter that could
    // be made, since next then holds the error.
    for (int filters = 0; filters < 100000 && ps_is_file(next); ++filters) {
        chain = next;
        next = filter_create_by_name(ctx, chain, "ASCIIHexDecode"_n, rip_status::ok);
    }
    EXPECT_EQ(next, ps_value(rip_status::limitcheck));
    // The source has nothing but the end mark, so each filter finds the one below it empty. The
    // read has to get through the whole chain and back.
    EXPECT_EQ(ps_file_getc(ctx, ps_as_file(chain)), -1);
    ps_unref(ctx, chain);
}

TEST_F(Filters, aRowOfManyPiecesIsTriedAFewTimes) {
    // Asks for more data at each try and never completes a row. The counter lives in the test
    // because the filter owns the decoder.
    struct endless_row final : row_decoder {
        explicit endless_row(int& tries) : tries(tries) { repeats_rows = true; }
        progress next_row() override {
            ++tries;
            return progress::needs_data;
        }
        int& tries;
    };
    // The inflated zeros come in pieces of at most 65536 bytes, hence at least 256 of them.
    constexpr size_t megabytes = 16;
    int tries = 0;
    const ps_value pieces =
        filter_over("FlateDecode"_n, zlib_pack(bytes(megabytes << 20), 9, Z_DEFAULT_STRATEGY), rip_status::ok);
    const ps_value filter =
        filter_decode_new(ctx, std::make_unique<endless_row>(tries), "CCITTFaxDecode"_n, 4096, pieces, rip_status::ok);
    EXPECT_EQ(ps_file_getc(ctx, ps_as_file(filter)), -1);
    EXPECT_LT(tries, 60); // It would be hundreds with one for each piece.
    ps_unref(ctx, filter);
}

// Whatever is in the data, decoders end, stay within their memory and give at most what their format can pack.
TEST_F(Filters, damagedDataEnds) {
    std::mt19937 random(3);
    bytes plain = mixed_data(20000, random);
    const struct {
        ps_value encoder, decoder;
    } pairs[] = {{"FlateEncode"_n, "FlateDecode"_n},
                 {"LZWEncode"_n, "LZWDecode"_n},
                 {"ASCII85Encode"_n, "ASCII85Decode"_n},
                 {"ASCIIHexEncode"_n, "ASCIIHexDecode"_n},
                 {"RunLengthEncode"_n, "RunLengthDecode"_n}};
    for (const auto& pair : pairs) {
        ps_dict* params = ps_dict_new(ctx, 4, 0);
        ASSERT_EQ(ps_dict_put(ctx, params, "RecordSize"_n, ps_value::of_int(500)), rip_status::ok);
        // Predictor isn't in the dictionary yet, so the data are packed without one. Decoding with
        // 12 below therefore also feeds the predictor rows that were never meant for it.
        const bytes packed = encode(pair.encoder, plain, params);
        ASSERT_FALSE(packed.empty());
        for (int i = 0; i < 400; ++i) {
            bytes damaged = packed;
            if (i % 4 == 0)
                damaged.resize(random() % damaged.size());
            // The first round is only cut short; later ones get 1 to 6 random bytes. The cut may
            // leave nothing, and then there is no place to pick.
            for (uint32_t n = i ? 1 + random() % 6 : 0; n > 0 && !damaged.empty(); --n)
                damaged[random() % damaged.size()] = static_cast<uint8_t>(random());
            ASSERT_EQ(ps_dict_put(ctx, params, "Predictor"_n, ps_value::of_int(i % 3 ? 1 : 12)), rip_status::ok);
            ps_value filter = filter_over(pair.decoder, damaged, params);
            // Damage must not keep a filter from being made, even if no data are left; it may only
            // show during reading.
            ASSERT_TRUE(ps_is_file(filter));
            bytes out;
            (void)read_all(filter, out, random);
            // Deflate can reach 1032 to 1, with 258 bytes in two bits. The constant leaves room
            // for output from very short data.
            EXPECT_LE(out.size(), damaged.size() * 1100 + 70000);
            ps_unref(ctx, filter);
        }
        ps_unref(ctx, params);
    }
}

} // namespace
} // namespace rip
