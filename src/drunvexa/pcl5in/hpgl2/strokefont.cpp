#include "drunvexa/pcl5in/hpgl2/strokefont.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

struct StrokeGlyph {
    uint8_t code;
    uint8_t advance;
    uint16_t firstPoint, pointCount;
};
struct StrokePoint {
    int8_t x, y;
    uint8_t penDown;
};
#include "../data/pcl/strokefont.inc"

// Both fonts are one set of shapes, whose capitals are this high and usually this wide.
constexpr Point capitalSize{16, 21};

constexpr Point stickLetter{stickCell.x * 2 / 3, stickCell.y * 2 / 3};
constexpr Point arcUnit{0.885 * 0.7 / 24, 0.885 * 0.75 / capitalSize.y};

const StrokeGlyph* findGlyph(uint16_t code) {
    const auto found = std::ranges::lower_bound(strokeGlyphs, code, {}, &StrokeGlyph::code);
    return found != std::end(strokeGlyphs) && found->code == code ? found : nullptr;
}

// A letter of the stick font is centred in its part of the cell, and narrowed if it is wider.
Matrix fitIntoStickCell(std::span<const StrokePoint> points) {
    const auto [left, right] = std::ranges::minmax(points, {}, &StrokePoint::x);
    const double unit = stickLetter.x / std::max<double>(right.x - left.x, capitalSize.x);
    return {unit, 0, 0, stickLetter.y / capitalSize.y, (stickLetter.x - (left.x + right.x) * unit) / 2, 0};
}

} // namespace

double getStrokeAdvance(eStrokeFont font, uint16_t code) {
    if (code > UINT8_MAX)
        return 0;
    if (font == eStrokeFont::stick)
        return stickCell.x;
    const StrokeGlyph* glyph = findGlyph(code);
    return glyph ? glyph->advance * arcUnit.x : 0;
}

CPcl5Path makeStrokeGlyph(eStrokeFont font, uint16_t code, const Matrix& matrix) {
    CPcl5Path path;
    const StrokeGlyph* glyph = findGlyph(code);
    if (!glyph || glyph->pointCount == 0)
        return path;
    const std::span points = std::span(strokePoints).subspan(glyph->firstPoint, glyph->pointCount);
    const Matrix toEms = font == eStrokeFont::stick ? fitIntoStickCell(points) : Matrix{arcUnit.x, 0, 0, arcUnit.y};
    const Matrix whole = DIZ::concat(toEms, matrix);
    for (const StrokePoint& point : points)
        path.lineTo({double(point.x), double(point.y)}, whole, true, point.penDown);
    return path;
}

} // namespace DrunVexa::pcl5::hpgl2
