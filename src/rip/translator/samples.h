// The data of an image on its way into the output: its rows are packed, joined with the mask's, and compressed.
#pragma once

#include "rip/translator/encoding.h"

namespace rip {

struct xlat_job;

// The ways in which a row stands in the data. Offsets and lengths have 16 bits each.
enum class xlat_row_layout : uint8_t {
    plain,
    delta,      // At level 1 an offset and a length precede the bytes that differ from the row before.
    mask_bits,  // The mask's row precedes the image's.
    mask_bytes, // The mask's row precedes the image's, with a byte for each pixel.
    runs,       // Each run of the mask has its start, its length and its pixels. Zeros end the row.
};

struct xlat_sample_format {
    int32_t width = 0, height = 0, components = 1, bits = 8;
    xlat_row_layout layout = xlat_row_layout::plain;
    // The engine has drawn the image at the output's resolution, so most pixels are like their neighbours.
    bool rendered = false;

    size_t row_bytes() const { return (static_cast<size_t>(width) * static_cast<size_t>(components * bits) + 7) / 8; }
    int64_t bytes() const { return static_cast<int64_t>(row_bytes()) * height; }
};

// The filter that compresses the data. If it has no name, they are not compressed.
struct xlat_filter {
    std::string name;           // The name lacks "Encode" and "Decode", as in "Flate".
    std::string encode, decode; // These are the entries of the two filters' dictionaries.
};

// `wanted` gives way to another filter where it doesn't suit the data or the language level.
xlat_filter xlat_choose_filter(xlat_job& job, const xlat_sample_format& format, xlat_compression wanted,
                               const xlat_image_options& options, bool may_lose);

class xlat_samples {
public:
    xlat_samples(xlat_job& job, const xlat_sample_format& written, xlat_filter compression);

    // The row has a byte for each sample; `mask` has a bit for each pixel, or is null where the layout has no mask.
    void add_row(const uint8_t* row, const uint8_t* mask);
    // Adds a row that is packed in the output's format already.
    void add_packed_row(std::string_view row, const uint8_t* mask);
    // Ends the data. From now on the format's height is that of the rows that came.
    rip_status finish();

    xlat_sample_format format;
    const xlat_filter filter;
    xlat_text data;

private:
    void write(std::string_view bytes) { data.fail(encoder.write(bytes)); }
    void write_pair(size_t first, size_t second);
    void write_delta(std::string_view row);
    void write_runs(std::string_view row, const uint8_t* mask);

    xlat_encoder encoder;
    std::string packed, previous;
    int32_t rows = 0;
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
