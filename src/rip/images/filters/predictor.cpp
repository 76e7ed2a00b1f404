// Predictors: rows of samples stored as differences, around the LZW and Flate filters.
#include "platform/vectorclones.h"
#include "rip/kernel/context.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/shortage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace rip {

namespace {

// Puts a filter on top of another one that turns rows of samples into differences from their
// neighbours, or back. filter_apply_predictor() has read_format() fill and check a row_format,
// then wraps the given filter in a predictor_encoder or predictor_decoder; with predictor 1 it
// returns that filter as it is. Both classes gather a row before they work on it. Predictor 2 uses
// tiff_row() in both directions, while those from 10 up put a tag byte before a row and also need
// the row above, which `prior` keeps.
struct row_format {
    int32_t predictor = 1;
    int32_t columns = 1, colors = 1, bits = 8;

    bool png() const { return predictor >= 10; }
    // Rounds up to whole bytes: 10 columns of 3 colors at 1 bit are 30 bits, so 4 bytes.
    // read_format() bounds columns times colors before it calls this, which keeps the product
    // within 64 bits.
    int64_t row_bytes() const { return (int64_t{columns} * colors * bits + 7) / 8; }
    size_t pixel_bytes() const { return static_cast<size_t>((int64_t{colors} * bits + 7) / 8); }
};

uint8_t paeth(int left, int up, int upper_left) {
    // The guess would be left + up - upper_left; its distances to the three are computed without
    // it. For 10, 20 and 12 they are 8, 2 and 6, so the 20 above is nearest. Ties go to the left
    // first, then to the one above. subtract_paeth() has to choose alike.
    int a = std::abs(up - upper_left), b = std::abs(left - upper_left), c = std::abs(left + up - 2 * upper_left);
    const int nearer_above = b <= c ? up : upper_left;
    return static_cast<uint8_t>(a <= b && a <= c ? left : nearer_above);
}

// Writes what a row's bytes differ from their Paeth guesses. There is a pixel in front of both rows. Without branches
// and in 16 bits, so that the compiler does many bytes at once.
VEXA_VECTOR_CLONES void subtract_paeth(const uint8_t* row, const uint8_t* up, size_t pixel, size_t count,
                                       uint8_t* __restrict out) {
    const uint8_t *const left = row - pixel, *const upper_left = up - pixel;
    for (size_t i = 0; i < count; ++i) {
        const auto a = static_cast<int16_t>(std::abs(up[i] - upper_left[i]));
        const auto b = static_cast<int16_t>(std::abs(left[i] - upper_left[i]));
        const auto c = static_cast<int16_t>(std::abs(left[i] + up[i] - 2 * upper_left[i]));
        const int16_t nearer_above = b <= c ? up[i] : upper_left[i];
        const int16_t guess = (a <= b) & (a <= c) ? left[i] : nearer_above;
        out[i] = static_cast<uint8_t>(row[i] - guess);
    }
}

// ----- decoding, in place

// The pixel size as a constant lets the compiler keep the left pixel in registers.
template<size_t fixed> void png_decode(int tag, uint8_t* row, const uint8_t* up, size_t n, size_t pixel) {
    const size_t bpp = fixed ? fixed : pixel, first = std::min(bpp, n);
    switch (tag) {
    // Goes forward, because row[i - bpp] has to be decoded already. The first pixel has nothing to
    // its left and stays as it is.
    case 1:
        for (size_t i = bpp; i < n; ++i)
            row[i] = static_cast<uint8_t>(row[i] + row[i - bpp]);
        break;
    case 2:
        for (size_t i = 0; i < n; ++i)
            row[i] = static_cast<uint8_t>(row[i] + up[i]);
        break;
    case 3:
        for (size_t i = 0; i < first; ++i)
            row[i] = static_cast<uint8_t>(row[i] + up[i] / 2);
        for (size_t i = bpp; i < n; ++i)
            row[i] = static_cast<uint8_t>(row[i] + (row[i - bpp] + up[i]) / 2);
        break;
    case 4:
        for (size_t i = 0; i < first; ++i)
            row[i] = static_cast<uint8_t>(row[i] + up[i]);
        for (size_t i = bpp; i < n; ++i)
            row[i] = static_cast<uint8_t>(row[i] + paeth(row[i - bpp], up[i], up[i - bpp]));
        break;
    // Tag 0 and unknown tags leave the row as it was read.
    default:
        break;
    }
}

uint32_t sample_at(const uint8_t* row, size_t i, unsigned bits) {
    // Works for 1, 2 and 4 bits, where no sample crosses a byte. Sample 5 of 2 bits starts at bit
    // 10, so it is in byte 1 and is shifted down by 4.
    size_t at = i * bits;
    return row[at / 8] >> (8 - bits - at % 8) & ((1U << bits) - 1);
}
void set_sample(uint8_t* row, size_t i, unsigned bits, uint32_t value) {
    size_t at = i * bits;
    unsigned shift = static_cast<unsigned>(8 - bits - at % 8), mask = (1U << bits) - 1;
    row[at / 8] = static_cast<uint8_t>((row[at / 8] & ~(mask << shift)) | (value & mask) << shift);
}

// sign +1 decodes, -1 encodes. `n` bytes may be less than a row.
void tiff_row(const row_format& format, uint8_t* row, size_t n, int sign) {
    const size_t colors = static_cast<size_t>(format.colors);
    const unsigned bits = static_cast<unsigned>(format.bits);
    // Leaves alone the padding bits at the end of a row, and a sample that a short row has only in
    // part.
    const size_t samples = std::min(static_cast<size_t>(format.columns) * colors, n * 8 / bits);
    // Encoding goes backwards: each sample needs its left neighbour as it was.
    auto each = [&](auto change) {
        if (sign > 0)
            for (size_t i = colors; i < samples; ++i)
                change(i);
        else
            for (size_t i = samples; i-- > colors;)
                change(i);
    };
    if (bits == 8) {
        each([&](size_t i) { row[i] = static_cast<uint8_t>(row[i] + sign * row[i - colors]); });
    } else if (bits == 16) {
        auto at = [&](size_t i) { return row[2 * i] << 8 | row[2 * i + 1]; };
        each([&](size_t i) {
            int value = at(i) + sign * at(i - colors);
            row[2 * i] = static_cast<uint8_t>(value >> 8);
            row[2 * i + 1] = static_cast<uint8_t>(value);
        });
    } else {
        each([&](size_t i) {
            uint32_t left = sample_at(row, i - colors, bits);
            // The sample keeps only its low bits, so differences wrap: at 4 bits, 3 after 5 is
            // encoded as 14, and 14 + 5 = 19 is cut to 3 again.
            set_sample(row, i, bits, sample_at(row, i, bits) + (sign > 0 ? left : 0U - left));
        });
    }
}

// `row` is filled from the source, decoded in place and handed out in pieces as large as the
// caller has room for. The progress is kept in members, so decode() can return for want of input
// and later go on with the same row.
class predictor_decoder final : public decode_filter {
public:
    // `tag` is 1 for PNG rows and 0 otherwise. `row` needs it for its size, and `prior` needs the
    // size of `row`, so the members have to be declared in this order. `prior` starts as zeros,
    // which stand above the first row.
    explicit predictor_decoder(const row_format& format)
        : format(format), tag(format.png()), row(static_cast<size_t>(format.row_bytes()) + tag),
          prior(format.png() ? row.size() : 0) {}

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        while (made < room.size()) {
            if (passed < ready) {
                size_t n = std::min(ready - passed, room.size() - made);
                std::memcpy(&room[made], row.data() + passed, n);
                made += n;
                passed += n;
                continue;
            }
            if (ready) { // the row has been read: it is the upper one now
                if (format.png())
                    row.swap(prior);
                ready = collected = 0;
            }
            // A row that is still incomplete when the data end is decoded as far as it goes; a tag
            // without samples is dropped.
            file_step got = input(ctx);
            if (got == file_step::ready) {
                file_body& in = *source();
                size_t n = std::min(row.size() - collected, static_cast<size_t>(in.avail));
                std::memcpy(row.data() + collected, in.ptr, n);
                in.take(static_cast<int64_t>(n));
                collected += n;
                if (collected < row.size())
                    continue;
            } else if (got != file_step::end || collected <= tag) {
                return got; // a last row may be short
            }
            undo();
        }
        return file_step::ready;
    }

private:
    void undo() {
        ready = collected;
        passed = tag;
        if (!format.png()) {
            tiff_row(format, row.data(), ready, 1);
            return;
        }
        uint8_t *samples = row.data() + 1, *up = prior.data() + 1;
        size_t n = ready - 1, pixel = format.pixel_bytes();
        switch (pixel) {
        case 1:
            png_decode<1>(row[0], samples, up, n, 1);
            break;
        case 3:
            png_decode<3>(row[0], samples, up, n, 3);
            break;
        case 4:
            png_decode<4>(row[0], samples, up, n, 4);
            break;
        default:
            png_decode<0>(row[0], samples, up, n, pixel);
            break;
        }
    }

    row_format format;
    size_t tag; // bytes in front of the samples
    std::vector<uint8_t> row, prior;
    // All three count from the start of `row`, with the tag: bytes read, bytes decoded and bytes
    // handed out. While passed < ready, decoded bytes are waiting and nothing is read.
    size_t collected = 0, ready = 0, passed = 0;
};

// Between calls `row` holds less than `size` bytes, so each round of encode() can take some data.
// finish() writes what is left as a shorter row.
class predictor_encoder final : public encode_filter {
public:
    explicit predictor_encoder(const row_format& format)
        : format(format), size(static_cast<size_t>(format.row_bytes())), prior(format.png() ? size : 0) {
        row.reserve(size);
    }

    bool encode(rip_context*, std::span<const uint8_t> data, std::vector<uint8_t>& out) override {
        while (!data.empty()) {
            size_t n = std::min(data.size(), size - row.size());
            row.insert(row.end(), data.begin(), data.begin() + static_cast<ptrdiff_t>(n));
            data = data.subspan(n);
            if (row.size() == size)
                put_row(out);
        }
        return true;
    }
    bool finish(rip_context*, std::vector<uint8_t>& out) override {
        if (!row.empty())
            put_row(out);
        return true;
    }

private:
    void put_row(std::vector<uint8_t>& out) {
        if (!format.png()) {
            tiff_row(format, row.data(), row.size(), -1);
            out.insert(out.end(), row.begin(), row.end());
            row.clear();
            return;
        }
        // Predictors 10 to 14 stand for the tags 0 to 4. 15 leaves the choice to the encoder,
        // which takes 1 for all rows.
        int tag = format.predictor == 15 ? 1 : format.predictor - 10;
        size_t bpp = format.pixel_bytes(), at = out.size();
        out.resize(at + 1 + row.size());
        out[at++] = static_cast<uint8_t>(tag);
        const bool takes_upper = tag == 2 || tag == 4;
        // With equal rows the left pixel equals the upper left one, so the Paeth guess is the byte
        // above, as for tag 2. The resize has already written the zeros, and `prior` is right for
        // the next row. A short last row never matches, as the sizes differ.
        if (takes_upper && row == prior) {
            row.clear(); // and all differences are 0
            return;
        }
        // The first pixel has none to its left, and its Paeth guess is the one above.
        const size_t first = std::min(bpp, row.size());
        // subtract_paeth() reads a pixel in front of both rows, so for tag 4 only the first pixel
        // is done here.
        for (size_t i = 0; i < (tag == 4 ? first : row.size()); ++i) {
            const int left = i < bpp ? 0 : row[i - bpp], up = prior[i];
            const int guesses[] = {0, left, up, (left + up) / 2, up};
            out[at + i] = static_cast<uint8_t>(row[i] - guesses[tag]);
        }
        if (tag == 4)
            subtract_paeth(row.data() + first, prior.data() + first, first, row.size() - first,
                           out.data() + at + first);
        // Keeps the samples and not the differences, because the decoder guesses from restored
        // rows.
        std::copy(row.begin(), row.end(), prior.begin());
        row.clear();
    }

    row_format format;
    size_t size;
    std::vector<uint8_t> row, prior;
};

// Every wrong value is a typecheck here.
rip_status read_format(rip_context* ctx, ps_value params, row_format& format) {
    constexpr int32_t most = 0x7fffffff;
    rip_status status = filter_param(ctx, params, "Predictor"_n, format.predictor, 1, 15);
    // When repairing, a number outside 1 to 15 or from 3 to 9 means no predictor; other errors
    // still fail below.
    if (ctx->params.repair_broken_pdf &&
        (status == rip_status::rangecheck || (format.predictor > 2 && format.predictor < 10))) {
        rip_warn(ctx, "Unknown predictor ignored");
        format.predictor = 1;
        return rip_status::ok;
    }
    if (!failed(status) && format.predictor > 2 && format.predictor < 10) {
        ps_set_errorinfo(ctx, "Predictor"_n, ps_value::of_int(format.predictor));
        status = rip_status::typecheck;
    }
    if (failed(status) || format.predictor == 1)
        return status == rip_status::rangecheck ? rip_status::typecheck : status;
    status = filter_param(ctx, params, "Columns"_n, format.columns, 1, most);
    if (!failed(status))
        status = filter_param(ctx, params, "Colors"_n, format.colors, 1, most);
    if (!failed(status))
        status = filter_param(ctx, params, "BitsPerComponent"_n, format.bits, 1, 16);
    // Only powers of two pass: 12 & 11 is 8, so 12 is refused, while 16 & 15 is 0.
    if (!failed(status) && format.bits & (format.bits - 1)) {
        ps_set_errorinfo(ctx, "BitsPerComponent"_n, ps_value::of_int(format.bits));
        status = rip_status::typecheck;
    }
    // A row is held in memory, whatever a damaged file says about it.
    if (!failed(status) && (int64_t{format.columns} * format.colors > int64_t{1} << 30 || format.row_bytes() > 1 << 28))
        return rip_status::limitcheck;
    return status == rip_status::rangecheck ? rip_status::typecheck : status;
}

} // namespace

// Whether the parameters, the memory or the making of the file fails, the way out leads through
// filter_drop_new(), so that `filter` is not left behind.
ps_value filter_apply_predictor(rip_context* ctx, ps_value filter, ps_value source_or_target, ps_value params,
                                bool encode) {
    row_format format;
    ps_value result = read_format(ctx, params, format);
    if (!result.is_error()) {
        if (format.predictor == 1)
            return filter;
        try {
            if (encode)
                result = filter_encode_new(ctx, std::make_unique<predictor_encoder>(format), "Predictor"_n, 4096,
                                           filter, rip_status::ok);
            else
                result = filter_decode_new(ctx, std::make_unique<predictor_decoder>(format), "Predictor"_n, 16384,
                                           filter, rip_status::ok);
        } catch (const std::bad_alloc&) {
            mem_note_refusal(ctx);
            result = rip_status::VMerror;
        }
    }
    // The caller gets only the outer file, so closing it has to close the filter below as well.
    if (ps_is_file(result))
        ps_as_file(result)->body->close_underlying = true;
    else
        filter_drop_new(ctx, filter, source_or_target);
    return result;
}

} // namespace rip
