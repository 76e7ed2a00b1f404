// TrueType glyphs: their data, their outlines as designed, and hinted by the font's own instructions.
#pragma once

#include "rip/fonts/shape.h"
#include "rip/fonts/truetype/sfnt.h"

#include <memory>
#include <optional>

namespace rip {

// The limits of one glyph: its points, its components, and how deep components nest.
inline constexpr size_t tt_most_points = 0x10000;
inline constexpr int tt_most_parts = 1024, tt_most_levels = 8;

struct tt_point {
    int32_t x, y;
    bool on_curve, last; // last of its contour
};

struct tt_spacing {
    uint32_t advance;
    int32_t left_bearing;
};

// Stands in for `glyf`, `loca` and `hmtx` in fonts that get their glyphs one by one. No answer: the tables hold.
class tt_glyph_source {
public:
    virtual std::optional<font_bytes> data_of(uint32_t glyph) = 0;
    virtual std::optional<tt_spacing> spacing_of(uint32_t glyph) = 0;

protected:
    ~tt_glyph_source() = default;
};

// A font's tables that glyphs are made from, and its instructions' limits.
class tt_font {
public:
    // Null: tables that glyphs need are missing.
    static std::unique_ptr<tt_font> open(font_bytes file, int font = 0, tt_glyph_source* source = nullptr);

    const sfnt_file& file() const { return sfnt; }
    uint32_t glyph_count() const { return glyphs; }
    int32_t units_per_em() const { return metrics.units; }
    uint32_t advance(uint32_t glyph) const { return spacing(glyph).advance; } // in units
    int32_t left_bearing(uint32_t glyph) const { return spacing(glyph).left_bearing; }
    int32_t origin(uint32_t glyph) const;        // where its bearing says that x = 0 lies
    font_bytes glyph_data(uint32_t glyph) const; // empty: nothing to draw

    // The outline in font units. False: it is damaged.
    bool draw(uint32_t glyph, glyph_shape& out);

    // For instructions.
    struct limits {
        uint32_t points, contours, twilight, storage, functions, definitions, stack;
    } max{};
    font_bytes font_program, cvt_program, cvt;

private:
    tt_spacing spacing(uint32_t glyph) const;

    tt_glyph_source* source = nullptr;
    sfnt_file sfnt;
    sfnt_metrics metrics;
    font_bytes glyf, loca;
    uint32_t glyphs = 0;
    bool long_loca = false;
    std::vector<uint32_t> lengths; // only where offsets are out of order
    std::vector<tt_point> points;  // of the glyph being drawn
};

// The points of a simple glyph: appended to `points`. Tells where its instructions lie. False: it is damaged.
bool tt_read_points(font_bytes glyph, std::vector<tt_point>& points, font_bytes* instructions = nullptr);

struct tt_component {
    uint32_t flags, glyph;
    int32_t first, second; // an offset, or two points that are to meet
    float xx = 1, yx = 0, xy = 0, yy = 1;
    bool is_offset() const { return flags & 2; }
    bool round_offset() const { return flags & 4; }
    bool is_transformed() const { return flags & 0xc8; }
    bool gives_metrics() const { return flags & 0x200; }
    bool scales_offset() const { return (flags & 0x1800) == 0x0800; }
};
// The parts of a composite glyph; false: it is damaged.
bool tt_read_components(font_bytes glyph, std::vector<tt_component>& parts, font_bytes* instructions = nullptr);

// Contours as lines and quadratic curves, with coordinates multiplied by `scale`.
void tt_points_to_shape(std::span<const tt_point> points, float scale, glyph_shape& out);

} // namespace rip
