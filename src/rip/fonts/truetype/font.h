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
    bool on_curve, last; // `last` marks the end of a contour.
};

struct tt_spacing {
    uint32_t advance;
    int32_t left_bearing;
};

// A glyph source stands in for `glyf`, `loca` and `hmtx` in fonts that get their glyphs one by one. Where it gives no
// answer, the tables hold.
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
    // Returns null if tables that glyphs need are missing.
    static std::unique_ptr<tt_font> open(font_bytes file, int font = 0, tt_glyph_source* source = nullptr);

    const sfnt_file& file() const { return sfnt; }
    uint32_t glyph_count() const { return glyphs; }
    int32_t units_per_em() const { return metrics.units; }
    uint32_t advance(uint32_t glyph) const { return spacing(glyph).advance; }
    int32_t left_bearing(uint32_t glyph) const { return spacing(glyph).left_bearing; }
    int32_t origin(uint32_t glyph) const;        // Returns the x at which the glyph's side bearing puts its origin.
    font_bytes glyph_data(uint32_t glyph) const; // The data is empty for a blank glyph.
    // True when the file ends before the glyph's data. Its data is empty, but the glyph isn't blank.
    bool has_lost(uint32_t glyph) const;
    bool is_cut_off() const { return cut_off; } // True when the last glyphs are lost.

    // Draws the unhinted outline in font units. Returns false if the glyph is damaged.
    bool draw(uint32_t glyph, glyph_shape& out);

    // The hinter needs these limits from `maxp`, and the three tables below.
    struct limits {
        uint32_t points, contours, twilight, storage, functions, definitions, stack;
    } max{};
    font_bytes font_program, cvt_program, cvt;

private:
    tt_spacing spacing(uint32_t glyph) const;
    struct range {
        size_t at, length;
    };
    range place_of(uint32_t glyph) const; // in `glyf`
    font_bytes stored_data(uint32_t glyph) const;

    tt_glyph_source* source = nullptr;
    sfnt_file sfnt;
    sfnt_metrics metrics;
    font_bytes glyf, loca;
    uint32_t glyphs = 0;
    bool long_loca = false, cut_off = false;
    std::vector<uint32_t> lengths; // The glyphs' lengths are kept only where `loca` is out of order.
    std::vector<tt_point> points;  // These belong to the glyph that is being drawn.
};

// Appends the points of a simple glyph to `points`, and tells where its instructions lie. Returns false if it is
// damaged.
bool tt_read_points(font_bytes glyph, std::vector<tt_point>& points, font_bytes* instructions = nullptr);

struct tt_component {
    static constexpr uint32_t metrics_flag = 0x200;
    size_t place; // The flags stand here in the composite glyph's data, and the part's number follows them.
    uint32_t flags, glyph;
    int32_t first, second; // These are an offset, or the numbers of two points that are to meet.
    float xx = 1, yx = 0, xy = 0, yy = 1;
    bool is_offset() const { return flags & 2; }
    bool round_offset() const { return flags & 4; }
    bool is_transformed() const { return flags & 0xc8; }
    bool gives_metrics() const { return flags & metrics_flag; }
    bool scales_offset() const { return (flags & 0x1800) == 0x0800; }
};
// Reads the components of a composite glyph. Returns false if it is damaged.
bool tt_read_components(font_bytes glyph, std::vector<tt_component>& parts, font_bytes* instructions = nullptr);

// Turns contours into lines and quadratic curves, with coordinates multiplied by `scale`.
void tt_points_to_shape(std::span<const tt_point> points, float scale, glyph_shape& out);

} // namespace rip
