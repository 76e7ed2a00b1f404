/*
 * Copies the CFF table of an OpenType file, and rebuilds it only if contours are to be reversed or
 * `hmtx` gives other widths. For a rebuild, each glyph's charstring is walked as a series of
 * events that go to a writer, either directly or through a listener that turns each contour round.
 * The written glyphs, the names, the encoding and the top values are then assembled into a new
 * font. Wherever a rebuild isn't possible, the table is returned as it was.
 */
#include "rip/fonts/cff/opentype.h"

#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/cff/type2.h"
#include "rip/fonts/truetype/sfnt.h"

#include <cmath>

namespace rip {

namespace {

// Holds back the segments of a contour until it closes, since the last one has to be written
// first.
class contour_reverser final : public t2_listener {
public:
    explicit contour_reverser(t2_writer& to) : writer(to) {}

    void stem(bool, int32_t, int32_t) override {}
    void mask(bool, font_bytes) override {}
    void move(t2_point to) override { start = to; }
    void line(t2_point to) override { segments.push_back({false, {}, {}, to}); }
    void curve(t2_point first, t2_point second, t2_point to) override { segments.push_back({true, first, second, to}); }
    void close() override {
        if (segments.empty())
            return;
        // A contour from A by B to C is written as a move to C and lines to B and A. Each segment
        // ends where its predecessor ended, and the first one at `start`.
        writer.move(segments.back().to);
        for (size_t i = segments.size(); i-- > 0;) {
            const segment& s = segments[i];
            const t2_point from = i ? segments[i - 1].to : start;
            // A curve that is run backwards meets its control points in the opposite order.
            if (s.is_curve)
                writer.curve(s.second, s.first, from);
            else
                writer.line(from);
        }
        writer.close();
        segments.clear();
    }

private:
    struct segment {
        bool is_curve;
        t2_point first, second, to;
    };

    t2_writer& writer;
    t2_point start;
    std::vector<segment> segments; // These belong to the open contour.
};

// Returns a glyph's width from `hmtx` where that is another than the charstring's own. It has whole numbers only.
float width_of(const sfnt_metrics& metrics, uint32_t glyph, float own) {
    const auto given = static_cast<float>(metrics.advance(glyph));
    // A difference below one unit passes for rounding, so an own width of 500.4 stands against a
    // given 500.
    return metrics.count && std::abs(given - own) >= 1 ? given : own;
}

bool widths_differ(const sfnt_metrics& metrics, const cff_font& font) {
    t2_machine machine;
    machine.measures_only = true;
    glyph_shape unused;
    // One differing glyph is enough to call for a rebuild. Glyphs that fail to draw are passed
    // over.
    for (uint32_t glyph = 0; glyph < font.glyph_count(); ++glyph) {
        if (machine.draw(font, glyph, unused) && width_of(metrics, glyph, machine.advance) != machine.advance)
            return true;
        unused.clear();
    }
    return false;
}

} // namespace

byte_buffer cff_of_opentype(const sfnt_file& file, contour_direction direction) {
    const font_bytes table = file.table(sfnt_tag("CFF "));
    byte_buffer unchanged(table.begin(), table.end());
    const std::unique_ptr<cff_font> from = cff_font::open(table);
    if (!from || from->top().cid_keyed)
        return unchanged;
    sfnt_metrics metrics;
    metrics.open(file);
    // A factor of 0.001 fits 1000 units, but with 2048 the product is 2.048. The count then
    // becomes 0, which makes width_of keep the charstrings' widths.
    const float unit = from->top().font_matrix.a != 0 ? from->top().font_matrix.a : 0.001F;
    if (std::abs(unit * static_cast<float>(metrics.units) - 1) > 0.001F) // Charstrings count in other units.
        metrics.count = 0;

    const bool reverses = direction == contour_direction::reversed;
    if (!reverses && !widths_differ(metrics, *from))
        return unchanged;

    cff_build font;
    font.name = from->name();
    cff_take_top(*from, font);
    font.own_encoding = true;
    // Codes that lead to glyph 0 get no entry.
    for (uint32_t code = 0; code < 256; ++code)
        if (const uint32_t glyph = from->glyph_of_code(code))
            font.encoding[code] = from->glyph_name(glyph);
    for (uint32_t glyph = 0; glyph < from->glyph_count(); ++glyph) {
        t2_writer writer;
        contour_reverser reverser{writer};
        const std::optional<float> own = reverses ? t2_walk(*from, glyph, reverser) : t2_walk(*from, glyph, writer);
        // A single glyph that can't be walked gives up the whole rebuild, so that no glyph goes
        // missing.
        if (!own)
            return unchanged;
        font.glyphs.push_back(
            {std::string(from->glyph_name(glyph)), 0, 0, writer.finish(width_of(metrics, glyph, *own), font.top.priv)});
    }
    return cff_assemble(font);
}

} // namespace rip
