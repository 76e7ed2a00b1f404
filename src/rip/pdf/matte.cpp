// Soft-masked images may have been blended with a matte colour beforehand, each pixel by its share in the mask. That is
// undone in the image's own colour space: in another one, the soft edges would take colours that nobody chose.
#include "rip/graphics/image.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/operators.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace rip {
namespace {

// A row of samples comes from a file in pieces.
struct sample_row {
    std::vector<uint8_t> bytes;
    size_t have = 0;

    explicit sample_row(int64_t bits) : bytes(static_cast<size_t>((bits + 7) / 8)) {}

    // `ready`: the row is there. At the end it may be short.
    file_step read(rip_context* ctx, ps_file* file) {
        while (have < bytes.size()) {
            if (file->body->avail <= 0)
                if (const file_step step = ps_file_fill(ctx, file); step != file_step::ready)
                    return step == file_step::end && have ? file_step::ready : step;
            const size_t n = std::min(bytes.size() - have, static_cast<size_t>(file->body->avail));
            std::memcpy(&bytes[have], file->body->ptr, n);
            file->body->take(static_cast<int64_t>(n));
            have += n;
        }
        return file_step::ready;
    }
};

class matte_remover final : public decode_filter {
public:
    // Takes over the reference to the file with the mask's samples.
    matte_remover(const pdf_matte& description, ps_value mask_file)
        : matte(description), mask(mask_file),
          row(int64_t{matte.width} * static_cast<int64_t>(matte.colour.size()) * matte.bits),
          mask_row(int64_t{matte.width} * matte.mask_bits) {}

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        while (made < room.size()) {
            if (!is_undone) {
                if (const file_step step = row.read(ctx, source_file()); step != file_step::ready)
                    return step;
                // Where the mask has no rows left, nothing will be seen.
                if (mask_row.read(ctx, ps_as_file(mask)) == file_step::wait)
                    return file_step::wait;
                undo();
                is_undone = true;
            }
            const size_t n = std::min(row.have - passed, room.size() - made);
            std::memcpy(&room[made], &row.bytes[passed], n);
            made += n;
            passed += n;
            if (passed < row.have)
                break;
            row.have = mask_row.have = passed = 0;
            is_undone = false;
        }
        return file_step::ready;
    }

    file_step close(rip_context* ctx, bool abandon) override {
        ps_unref(ctx, std::exchange(mask, rip_status::ok));
        return decode_filter::close(ctx, abandon);
    }

private:
    void undo() {
        const auto most = static_cast<float>((1 << matte.bits) - 1),
                   most_share = static_cast<float>((1 << matte.mask_bits) - 1);
        const size_t comps = matte.colour.size(),
                     pixels = std::min(static_cast<size_t>(matte.width),
                                       mask_row.have * 8 / static_cast<size_t>(matte.mask_bits));
        uint32_t bits = 0;
        int32_t pending = 0;
        size_t to = 0;
        for (size_t pixel = 0; pixel < pixels; ++pixel) {
            const float share = matte.mask_decode[0] +
                                (matte.mask_decode[1] - matte.mask_decode[0]) *
                                    static_cast<float>(image_sample(mask_row.bytes.data(), pixel, matte.mask_bits)) /
                                    most_share;
            for (size_t c = 0; c < comps; ++c) {
                uint32_t sample = image_sample(row.bytes.data(), pixel * comps + c, matte.bits);
                if (share > 0 && share != 1) { // Most pixels are opaque or hidden, and stay as they are.
                    const float backdrop = matte.colour[c] * most,
                                before = backdrop + (static_cast<float>(sample) - backdrop) / share;
                    sample = static_cast<uint32_t>(std::lround(std::clamp(before, 0.0F, most)));
                }
                bits = bits << matte.bits | sample;
                for (pending += matte.bits; pending >= 8; pending -= 8)
                    row.bytes[to++] = static_cast<uint8_t>(bits >> (pending - 8));
            }
        }
        if (pending)
            row.bytes[to] = static_cast<uint8_t>(bits << (8 - pending));
    }

    pdf_matte matte;
    ps_value mask;
    sample_row row, mask_row;
    size_t passed = 0; // this many bytes of the row have been delivered
    bool is_undone = false;
};

} // namespace

ps_value pdf_matte_remover_new(rip_context* ctx, const pdf_matte& matte, ps_value samples, ps_value mask) {
    const ps_value file =
        filter_decode_new(ctx, std::make_unique<matte_remover>(matte, mask), "Matte"_n, 16384, samples, rip_status::ok);
    if (file.is_error()) {
        ps_unref(ctx, samples);
        ps_unref(ctx, mask);
    }
    return file;
}

} // namespace rip
