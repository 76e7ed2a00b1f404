// Outlines that follow the edges of a bitmap's dots, so that bitmap glyphs are drawn and cached like all others.
#pragma once

#include "rip/graphics/matrix.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace rip {

class outline_builder;

class dot_outline {
public:
    // Beyond this many dots, drawing the bitmap as an image is no slower.
    static constexpr int64_t most_dots = 1 << 20;

    // `rows` has whole bytes for each row, in which a set bit is ink. The matrix leads from columns and rows to the
    // glyph. Returns nothing if the outline has too many corners to be of use.
    static std::optional<dot_outline> trace(std::span<const uint8_t> rows, int32_t width, int32_t height,
                                            const rip_matrix& to_glyph);

    // The outline is filled by the non-zero rule.
    void draw(outline_builder& out) const;
    struct corner {
        device_point at;
        bool starts; // a contour, which leads back to this corner
    };
    const std::vector<corner>& get_corners() const { return corners; }
    size_t byte_count() const { return corners.size() * sizeof(corner); }

private:
    struct extent;

    extent find_extent(const rip_matrix& matrix) const;
    bool is_pattern_cell() const;
    void cover_whole_pixels(outline_builder& out) const;

    std::vector<corner> corners;
};

} // namespace rip
