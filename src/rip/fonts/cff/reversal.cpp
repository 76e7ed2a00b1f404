/*
 * Rebuilds a CFF font with its outlines running backwards. t2_walk reports the drawing of each
 * glyph to a listener, which collects the segments of one contour and writes them in reverse when
 * the contour closes; cff_assemble then makes a font of the results. Each glyph gets a new
 * listener, so neither segments nor written operators carry over to the next.
 */
#include "rip/fonts/cff/reversal.h"

#include "rip/fonts/cff/flatten.h"

namespace rip {

namespace {

class contour_reverser final : public t2_listener {
public:
    void stem(bool, int32_t, int32_t) override {}
    void mask(bool, font_bytes) override {}
    void move(t2_point to) override { start = to; }
    void line(t2_point to) override { segments.push_back({false, {}, {}, to}); }
    void curve(t2_point first, t2_point second, t2_point to) override { segments.push_back({true, first, second, to}); }
    void close() override {
        if (segments.empty())
            return;
        // The old end becomes the new start: a contour from A with lines to B and C is written as
        // a move to C and lines to B and A.
        writer.move(segments.back().to);
        for (size_t i = segments.size(); i-- > 0;) {
            const segment& s = segments[i];
            const t2_point from = i ? segments[i - 1].to : start;
            // Seen from its other end, a curve has its control points in the opposite order.
            if (s.is_curve)
                writer.curve(s.second, s.first, from);
            else
                writer.line(from);
        }
        writer.close();
        segments.clear();
    }

    t2_writer writer;

private:
    struct segment {
        bool is_curve;
        t2_point first, second, to;
    };

    t2_point start;
    std::vector<segment> segments; // These belong to the open contour.
};

} // namespace

byte_buffer cff_with_reversed_contours(font_bytes data) {
    const std::unique_ptr<cff_font> from = cff_font::open(data);
    if (!from || from->top().cid_keyed)
        return {};
    cff_build font;
    font.name = from->name();
    cff_take_top(*from, font);
    font.own_encoding = true;
    for (uint32_t code = 0; code < 256; ++code)
        if (const uint32_t glyph = from->glyph_of_code(code))
            font.encoding[code] = from->glyph_name(glyph);
    for (uint32_t glyph = 0; glyph < from->glyph_count(); ++glyph) {
        contour_reverser reverser;
        const std::optional<float> width = t2_walk(*from, glyph, reverser);
        if (!width)
            return {};
        font.glyphs.push_back(
            {std::string(from->glyph_name(glyph)), 0, 0, reverser.writer.finish(*width, font.top.priv)});
    }
    return cff_assemble(font);
}

} // namespace rip
