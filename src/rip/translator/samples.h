// The data of an image on its way into the output: its rows are packed, joined with the mask's, and compressed.
#pragma once

#include "rip/translator/encoding.h"

namespace rip {

struct xlat_job;

enum class xlat_row_layout : uint8_t {
    plain,
    delta,      // level 1: an offset and a length of 16 bits each, then the bytes that differ from the row before
    mask_bits,  // the mask's row, then the image's
    mask_bytes, // the same with a byte for each pixel of the mask
    runs,       // for each run of the mask its start and length of 16 bits each and its pixels; zeros end the row
};

struct xlat_sample_format {
    int32_t width = 0, height = 0, components = 1, bits = 8;
    xlat_row_layout layout = xlat_row_layout::plain;

    size_t row_bytes() const { return (static_cast<size_t>(width) * static_cast<size_t>(components * bits) + 7) / 8; }
    int64_t bytes() const { return static_cast<int64_t>(row_bytes()) * height; }
};

// How the data are compressed. Without a name they are not.
struct xlat_filter {
    std::string name;           // "Flate"
    std::string encode, decode; // the entries of the two filters' dictionaries
};

// `wanted` gives way to another filter where it doesn't suit the data or the language level.
xlat_filter xlat_choose_filter(xlat_job& job, const xlat_sample_format& format, xlat_compression wanted,
                               const xlat_image_options& options, bool may_lose);

class xlat_samples {
public:
    xlat_samples(xlat_job& job, const xlat_sample_format& written, xlat_filter compression);

    // The row has a byte for each sample; `mask` has a bit for each pixel, or is null where the layout has no mask.
    void add_row(const uint8_t* row, const uint8_t* mask);
    // For a row that has the format already.
    void add_packed_row(std::string_view row, const uint8_t* mask);
    rip_status finish();

    const xlat_sample_format format;
    const xlat_filter filter;
    xlat_text data;

private:
    void write(std::string_view bytes) { data.fail(encoder.write(bytes)); }
    void write_pair(size_t first, size_t second);
    void write_delta(std::string_view row);
    void write_runs(std::string_view row, const uint8_t* mask);

    xlat_encoder encoder;
    std::string packed, previous;
};

// Calls `take` with the start and the end of each run of set bits.
template<class Take> void xlat_for_each_run(const uint8_t* bits, size_t count, Take take) {
    const auto skip = [bits, count](size_t at, bool set) {
        const uint8_t whole = set ? 0xFF : 0;
        while (at < count && (bits[at / 8] >> (7 - at % 8) & 1) == set)
            at += at % 8 == 0 && bits[at / 8] == whole ? 8 : 1;
        return std::min(at, count);
    };
    for (size_t start = skip(0, false); start < count;) {
        const size_t end = skip(start, true);
        take(start, end);
        start = skip(end, false);
    }
}

} // namespace rip
