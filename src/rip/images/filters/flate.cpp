// FlateDecode and FlateEncode. The decoder's buffer is also its history: readers take the bytes where they were
// written.
#include "platform/inflate.h"
#include "rip/images/filters/codecs.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <cstring>
#include <isa-l/igzip_lib.h>
#include <zlib.h>

namespace rip {

namespace {

using platform::inflater;

constexpr int64_t history = inflater::history;
constexpr int64_t output_room = 65536; // decoded at once: stays in the processor's cache until it is read

class flate_decoder final : public decode_filter {
public:
    file_step fill(rip_context* ctx) override {
        if (trouble)
            return fail(ctx, trouble);
        if (source_failed) {
            error = true; // The source has told why.
            return file_step::failed;
        }
        if (!end) {
            base_pos -= history; // the history stands before the first byte
            make_buffer(history + output_room);
            std::memset(base, 0, history);
            ptr = end = base + history;
        }
        if (base + buf_size - end < output_room / 4) {
            // Drops what has been read and is no longer needed for copies.
            int64_t drop = std::min(ptr - base, end - base - history);
            std::memmove(base, base + drop, static_cast<size_t>(end - base - drop));
            ptr -= drop;
            end -= drop;
            base_pos += drop;
        }
        // It is -1 until the first byte has been decoded, which is then held back: there is still nothing to read.
        const int64_t before = std::max<int64_t>(avail, 0);
        file_step step = decode(ctx, before);
        avail = readable();
        if (step == file_step::wait)
            return step;
        if (avail > before)
            return file_step::ready;
        error = source_failed;
        return trouble ? fail(ctx, trouble) : step;
    }

    file_step close(rip_context* ctx, bool abandon) override {
        make_buffer(0);
        return decode_filter::close(ctx, abandon);
    }

private:
    // The last byte waits until the end of the data is known, see filter.h.
    int64_t readable() const { return end - ptr - (at_end || trouble || source_failed ? 0 : 1); }

    file_step decode(rip_context* ctx, int64_t before) {
        while (!at_end) {
            file_body& in = *source();
            if (in.avail <= 0) {
                if (readable() > before)
                    return file_step::ready; // readers get what there is before the source is asked for more
                file_step got = input(ctx);
                if (got == file_step::end) {
                    at_end = true; // What is there counts.
                    // A cipher's cut data may end before a block begins.
                    cut_short = inflate.in_block() || in.cut_short;
                    check_sum(ctx);
                    break;
                }
                source_failed = got == file_step::failed;
                if (got != file_step::ready)
                    return got;
            }
            const uint8_t* from = in.ptr;
            const uint8_t* const decoded = end;
            inflater::result result = inflate.run(from, in.ptr + in.avail, end, base + buf_size);
            checksum = isal_adler32(checksum, decoded, static_cast<uint64_t>(end - decoded));
            in.take(from - in.ptr);
            if (result == inflater::result::bad) {
                trouble = inflate.message(); // reported when the good bytes have been read
                return file_step::failed;
            }
            if (result == inflater::result::needs_room)
                return file_step::ready;
            at_end = result == inflater::result::done;
            if (at_end)
                check_sum(ctx);
        }
        return file_step::end;
    }

    void check_sum(rip_context* ctx) {
        damaged = !inflate.has_checksum(checksum);
        if (damaged)
            rip_report_loss(ctx, {"Compressed data has a wrong checksum; parts of it may be damaged", nullptr});
    }

    inflater inflate;
    uint32_t checksum = 1;  // of what has been decoded
    uint8_t* end = nullptr; // of what has been decoded
    const char* trouble = nullptr;
    bool source_failed = false; // What came before the failure is read first.
};

class flate_encoder final : public encode_filter {
public:
    ~flate_encoder() override {
        if (open)
            deflateEnd(&stream);
    }

    bool start() {
        // Level 5 with a small window: spool files and output streams want speed first.
        open = deflateInit2(&stream, 5, Z_DEFLATED, 13, 8, Z_DEFAULT_STRATEGY) == Z_OK;
        return open;
    }

    bool encode(rip_context* ctx, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        constexpr uint64_t per_byte = 3; // of data that are all alike; others take longer, and their reader counts, too
        static_cast<void>(rip_spend(ctx, per_byte * data.size()));
        return run(ctx, data, out, Z_NO_FLUSH);
    }
    bool finish(rip_context* ctx, std::vector<uint8_t>& out) override { return run(ctx, {}, out, Z_FINISH); }

private:
    bool run(rip_context* ctx, std::span<const uint8_t> data, std::vector<uint8_t>& out, int mode) {
        stream.next_in = const_cast<uint8_t*>(data.data());
        stream.avail_in = static_cast<uInt>(data.size());
        for (;;) {
            uint8_t packed[4096];
            stream.next_out = packed;
            stream.avail_out = sizeof packed;
            int result = deflate(&stream, mode);
            out.insert(out.end(), packed, packed + (sizeof packed - stream.avail_out));
            if (result == Z_STREAM_ERROR) {
                (void)fail(ctx, "Out of memory");
                return false;
            }
            if (result == Z_STREAM_END || (mode == Z_NO_FLUSH && stream.avail_out > 0))
                return true;
        }
    }

    z_stream stream{};
    bool open = false;
};

// Takes an eighth of the other's time, for data that are soon read back and dropped.
class quick_flate_encoder final : public encode_filter {
public:
    quick_flate_encoder() {
        isal_deflate_init(&stream);
        stream.gzip_flag = IGZIP_ZLIB;
        stream.level = 2;
        stream.level_buf = tables;
        stream.level_buf_size = sizeof tables;
    }

    bool encode(rip_context* ctx, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        return run(ctx, data, out);
    }
    bool finish(rip_context* ctx, std::vector<uint8_t>& out) override {
        stream.end_of_stream = 1;
        return run(ctx, {}, out);
    }

private:
    bool run(rip_context* ctx, std::span<const uint8_t> data, std::vector<uint8_t>& out) {
        stream.next_in = const_cast<uint8_t*>(data.data());
        stream.avail_in = static_cast<uint32_t>(data.size());
        do {
            uint8_t packed[16384];
            stream.next_out = packed;
            stream.avail_out = sizeof packed;
            if (isal_deflate(&stream) != COMP_OK) {
                (void)fail(ctx, "Data can't be compressed");
                return false;
            }
            out.insert(out.end(), packed, stream.next_out);
        } while (stream.avail_in > 0 || stream.avail_out == 0);
        return true;
    }

    isal_zstream stream;
    // Blocks of a stronger alignment than the heap's own leave holes behind that the next encoder doesn't fit into.
    alignas(std::max_align_t) uint8_t tables[ISAL_DEF_LVL2_MEDIUM];
};

std::unique_ptr<encode_filter> make_encoder(rip_context* ctx, ps_value params) {
    const ps_value effort = ps_dict_get(params, "Effort"_n);
    if (effort.is_int() && effort.integer() == 0)
        return std::make_unique<quick_flate_encoder>();
    constexpr uint64_t per_encoder = 1'500; // Its tables are large.
    static_cast<void>(rip_spend(ctx, per_encoder));
    auto encoder = std::make_unique<flate_encoder>();
    return encoder->start() ? std::move(encoder) : nullptr;
}

} // namespace

ps_value flate_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    ps_value filter =
        filter_decode_new(ctx, std::make_unique_for_overwrite<flate_decoder>(), "FlateDecode"_n, 0, source, params);
    return ps_is_file(filter) ? filter_apply_predictor(ctx, filter, source, params, false) : filter;
}

ps_value flate_encode_create(rip_context* ctx, ps_value target, ps_value params) {
    std::unique_ptr<encode_filter> encoder = make_encoder(ctx, params);
    if (!encoder)
        return rip_status::VMerror;
    ps_value filter = filter_encode_new(ctx, std::move(encoder), "FlateEncode"_n, 4096, target, params);
    return ps_is_file(filter) ? filter_apply_predictor(ctx, filter, target, params, true) : filter;
}

} // namespace rip
