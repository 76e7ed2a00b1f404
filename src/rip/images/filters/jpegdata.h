// The data of JPEG images that a job's filters have decoded. The distiller keeps them for a while: when an image turns
// out to have the samples of one of them, however they got from the filter to the image, its data go into the document
// as they came.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>

namespace rip {

// A digest of an image's rows. An image and its negative have the same value: both are taken as the one of them that
// begins with a dark sample.
class sample_digest {
public:
    void add_row(std::span<const uint8_t> row) {
        if (!is_negative)
            is_negative = !row.empty() && row[0] > 127;
        const uint64_t flip = *is_negative ? ~uint64_t{0} : 0;
        uint64_t word = 0;
        for (; row.size() >= sizeof(word); row = row.subspan(sizeof(word))) {
            std::memcpy(&word, row.data(), sizeof(word));
            mix(word ^ flip);
        }
        word = flip;
        std::memcpy(&word, row.data(), row.size());
        mix(word ^ flip);
    }
    bool equals_or_inverts(const sample_digest& other) const { return value == other.value; }
    bool operator==(const sample_digest&) const = default;

private:
    void mix(uint64_t word) {
        value = (value ^ word) * 0x9e3779b97f4a7c15;
        value = value << 29 | value >> 35;
    }

    uint64_t value = 1;
    std::optional<bool> is_negative; // It is known from the first row on.
};

struct jpeg_image {
    int32_t width = 0, height = 0, ncomps = 0;
    sample_digest samples;
    // This tells whether the data hold luminance and chrominance, if readers would take them for the contrary.
    std::optional<bool> colour_transform;
};

// The interpreter's context knows the distiller's state only by this base.
struct distiller_globals {
    // A filter is being made. Returns false if its data aren't wanted.
    virtual bool expect_jpeg_data() = 0;
    // The filter has decoded an image to its end, without a fault.
    virtual void add_jpeg_data(const jpeg_image& image, std::string_view data) = 0;

protected:
    ~distiller_globals() = default;
};

} // namespace rip
