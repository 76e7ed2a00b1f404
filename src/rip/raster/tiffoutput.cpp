// Planes as baseline TIFF files: one directory, the whole image in one strip.
#include "rip/kernel/context.h"
#include "rip/kernel/vm.h"
#include "rip/raster/backendfiles.h"

#include <bit>
#include <cstring>
#include <string_view>

namespace rip {
namespace {

// The numbers go into the file as they are, as the value of the Compression field.
enum class tiff_compression : uint16_t { none = 1, fax3 = 3, fax4 = 4, lzw = 5, packbits = 32773 };

// The head takes 8 bytes and the number of entries 2. Eight entries of 12 bytes come before this
// one, whose value starts at its byte 8: 10 + 96 + 8 = 114. An entry added before it in start()
// moves this place.
constexpr int64_t byte_count_at = 114; // of StripByteCounts' value

class tiff_plane final : public file_plane {
public:
    tiff_plane(rip_context* context, const plane_info& info, tiff_compression wanted)
        : file_plane(context, info), compression(wanted) {
        // The fax methods code single bits, and packbits is kept to pixels of at most 8 bits.
        // Other planes are written uncompressed instead of being refused.
        if (((compression == tiff_compression::fax3 || compression == tiff_compression::fax4) && bits != 1) ||
            (compression == tiff_compression::packbits && bits > 8))
            compression = tiff_compression::none;
    }

    // Creates the file and writes everything that comes before the pixels. The offsets are worked
    // out first, so the order and sizes of the writes below must match them.
    rip_status start(const plane_info& info) {
        // Rows are padded to whole bytes: 1001 pixels of 1 bit take 126. Only without compression
        // is this the final size, so compressed planes are checked in finish().
        const int64_t bytes = (int64_t{bits} * width + 7) / 8 * height;
        if (compression == tiff_compression::none && bytes > UINT32_MAX)
            return too_large();
        if (rip_status status = create_file(info); status != rip_status::ok)
            return status;
        const int channels = channels_of(bits).channels;
        const auto channel_bits = static_cast<uint32_t>(channels_of(bits).bits);
        // The 14 bytes are the head, the number of entries and the closing offset of the
        // directory. With 3 channels and 11 entries, the channel sizes lie at 146, the resolutions
        // at 152 and the pixels at 168.
        const uint32_t entries = info.has_opacity ? 12 : 11, values_at = 14 + 12 * entries;
        const uint32_t resolutions_at = values_at + (channels == 1 ? 0 : 2 * static_cast<uint32_t>(channels));

        // The length is given because the text contains zero bytes.
        std::string head("II\x2A\0\x08\0\0\0", 8);
        const auto put16 = [&](uint32_t v) {
            head += static_cast<char>(v);
            head += static_cast<char>(v >> 8);
        };
        const auto put32 = [&](uint32_t v) {
            put16(v);
            put16(v >> 16);
        };
        enum : uint16_t { type_short = 3, type_long = 4, type_rational = 5 };
        // Numbers are little-endian, so a short value written as 32 bits still lies in the first
        // two bytes of its field. Entries must come in rising order of their tags.
        const auto entry = [&](uint32_t tag, uint32_t type, uint32_t count, uint32_t value) {
            put16(tag);
            put16(type);
            put32(count);
            put32(value);
        };
        put16(entries);
        entry(254, type_long, 1, 0);
        entry(256, type_long, 1, static_cast<uint32_t>(width));
        entry(257, type_long, 1, static_cast<uint32_t>(height));
        entry(258, type_short, static_cast<uint32_t>(channels), channels == 1 ? channel_bits : values_at);
        entry(259, type_short, 1, static_cast<uint32_t>(compression));
        entry(262, type_short, 1, tiff_photometric(info));
        entry(273, type_long, 1, resolutions_at + 16);
        entry(277, type_short, 1, static_cast<uint32_t>(channels));
        // For compressed planes this only holds the place, and bits lost in the cast don't matter.
        entry(279, type_long, 1, static_cast<uint32_t>(bytes)); // of compressed images: see finish
        entry(282, type_rational, 1, resolutions_at);
        entry(283, type_rational, 1, resolutions_at + 8);
        // This is the twelfth entry that `entries` has counted.
        if (info.has_opacity)
            entry(338, type_short, 1, 1); // ExtraSamples: an opacity by which the colours were multiplied
        put32(0);
        if (channels > 1)
            for (int i = 0; i < channels; ++i)
                put16(channel_bits);
        // Each resolution is a fraction over 1, so 72.5 is stored as 72, and a negative one as 0.
        for (float resolution : {info.x_resolution, info.y_resolution}) {
            put32(static_cast<uint32_t>(std::max(resolution, 0.0F)));
            put32(1);
        }
        data_start = static_cast<int64_t>(head.size());
        // The head must be out before compress() adds a filter, or it would be encoded with the
        // pixels.
        if (rip_status status = write(head.data(), head.size()); failed(status))
            return status;
        return compress();
    }

    // Puts the real size of a compressed strip into the directory, as it is known only when the
    // encoder has ended.
    rip_status finish(rip_context* context) override {
        if (!filter)
            return file_plane::finish(context);
        // The filter has to end before the position is read, so that its last output is counted.
        rip_status status = end_filter();
        ps_file* file = ps_as_file(target);
        const int64_t size = ps_file_tell(file) - data_start;
        if (!failed(status) && size > UINT32_MAX)
            status = too_large();
        if (!failed(status))
            status = ps_file_seek(ctx, file, byte_count_at);
        if (!failed(status)) {
            const auto count = static_cast<uint32_t>(size);
            // These four bytes are in the order of the host, which must be little-endian like the
            // rest of the directory.
            status = write(&count, sizeof count);
        }
        // The file is finished even after a failure, and the earlier failure is the one returned.
        const rip_status closed = file_plane::finish(context);
        return failed(status) ? status : closed;
    }

private:
    // The result is limitcheck even when there is no memory for the string that explains it.
    rip_status too_large() {
        if (ps_string* key = ps_string_from(ctx, "TIFF", attr_global)) {
            const ps_holder release(ctx, key);
            ps_set_errorinfo(ctx, key, "4GB Limit exceeded");
        }
        return rip_status::limitcheck;
    }

    // Adds the encoder that later writes pass through. For fax data, K is -1 for Group 4 and 0 for
    // the one-dimensional Group 3, and BlackIs1 agrees with the white_is_zero that
    // tiff_photometric() gives for 1 bit.
    rip_status compress() {
        if (compression == tiff_compression::none)
            return rip_status::ok;
        if (compression == tiff_compression::lzw)
            return add_filter("LZWEncode"_n, nullptr);
        // Four places are enough for the longest list, that of fax3.
        ps_dict* params = ps_dict_new(ctx, 4, 0);
        if (!params)
            return rip_status::VMerror;
        const ps_holder release(ctx, params);
        rip_status status = rip_status::ok;
        // After a failure the remaining entries are skipped, so the first status is kept.
        const auto set = [&](ps_value key, ps_value value) {
            if (!failed(status))
                status = ps_dict_put(ctx, params, key, value);
        };
        // With a record for each row, no run of equal bytes goes on into the next row, as TIFF
        // requires.
        if (compression == tiff_compression::packbits) {
            set("RecordSize"_n, ps_value::of_int((int64_t{bits} * width + 7) / 8));
            return failed(status) ? status : add_filter("RunLengthEncode"_n, params);
        }
        set("K"_n, ps_value::of_int(compression == tiff_compression::fax4 ? -1 : 0));
        set("Columns"_n, ps_value::of_int(width));
        set("BlackIs1"_n, ps_true);
        if (compression == tiff_compression::fax3)
            set("EndOfLine"_n, ps_true);
        return failed(status) ? status : add_filter("CCITTFaxEncode"_n, params);
    }

    tiff_compression compression;
    int64_t data_start = 0;
};

using tiff_output = file_output<tiff_plane, tiff_compression>;

} // namespace

// Four channels are red, green, blue and opacity if the plane has opacity, and the four process
// inks otherwise.
uint16_t tiff_photometric(const plane_info& info) {
    enum : uint16_t { white_is_zero = 0, black_is_zero = 1, rgb = 2, separated = 5 };
    switch (channels_of(info.bits_per_pixel).channels) {
    case 3:
        return rgb;
    case 4:
        return info.has_opacity ? rgb : separated;
    default:
        return info.bits_per_pixel == 1 ? white_is_zero : black_is_zero;
    }
}

// Picks the compression from the part of the format before the first semicolon. No text there
// means uncompressed, and an unknown name leaves `output` untouched.
rip_status tiff_output_open(rip_context*, const char* format, const char*, std::unique_ptr<raster_output>& output) {
    static constexpr struct {
        std::string_view prefix;
        tiff_compression compression;
    } formats[] = {
        {"tiffpackbits", tiff_compression::packbits},
        {"tifflzw", tiff_compression::lzw},
        {"tiffg3", tiff_compression::fax3},
        {"tiffg4", tiff_compression::fax4},
        {"tiff", tiff_compression::none},
    };
    const std::string_view text(format, std::strcspn(format, ";"));
    if (text.empty()) {
        output = std::make_unique<tiff_output>(tiff_compression::none);
        return rip_status::ok;
    }
    // The first match wins, so the bare "tiff" has to stay last: it is a prefix of all the others.
    // "tiffg4;x" gives fax4, while a name like "tiff24" falls through to no compression.
    for (const auto& [prefix, compression] : formats)
        if (text.starts_with(prefix)) {
            output = std::make_unique<tiff_output>(compression);
            return rip_status::ok;
        }
    return rip_status::rangecheck;
}

} // namespace rip
