/*
 * Turns a character code into pen strokes or into an advance width. Both fonts have a glyph table
 * of their own, and a glyph names a run of entries in the strokePoints array that they share. The
 * points are scaled from the table's grid to ems and then mapped by the caller's matrix.
 */
#include "drunvexa/pcl5in/hpgl2/strokefont.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

struct StrokeGlyph {
    uint8_t code;
    uint8_t advance;
    uint16_t firstPoint, pointCount;
};
// The kind is 'm' for a move, 'l' for a line, and 'c' for each of a curve's three points.
struct StrokePoint {
    int16_t x, y;
    char kind;
};
#include "../data/pcl/strokefont.inc"

// Points are finer than advances, which count whole units. In the stick font an x of 384 is 48
// units, or the cell's full width of 2/3 em.
constexpr double partsOfUnit = 8; // in which the points are counted

// The glyphs of a font, and its grid unit in ems.
struct StrokeFontTable {
    std::span<const StrokeGlyph> glyphs;
    Point unit;
};
constexpr double unitsPerCell = 48;
constexpr StrokeFontTable stickFont{stickGlyphs, {stickCell.x / unitsPerCell, stickCell.y / unitsPerCell}};
constexpr StrokeFontTable arcFont{arcGlyphs, {0.885 * 0.7 / unitsPerCell, 0.885 / unitsPerCell}};

const StrokeFontTable& getTable(eStrokeFont font) { return font == eStrokeFont::stick ? stickFont : arcFont; }

const StrokeGlyph* findGlyph(eStrokeFont font, uint16_t code) {
    const std::span<const StrokeGlyph> glyphs = getTable(font).glyphs;
    // The search needs glyphs sorted by code. It finds the first code that isn't smaller, hence
    // the test for equality.
    const auto found = std::ranges::lower_bound(glyphs, code, {}, &StrokeGlyph::code);
    return found != glyphs.end() && found->code == code ? &*found : nullptr;
}

} // namespace

double getStrokeAdvance(eStrokeFont font, uint16_t code) {
    if (code > UINT8_MAX)
        return 0;
    // The pitch is fixed, so even a code without a glyph advances by a cell here. In the arc font
    // it advances by 0.
    if (font == eStrokeFont::stick)
        return stickCell.x;
    const StrokeGlyph* glyph = findGlyph(font, code);
    return glyph ? glyph->advance * getTable(font).unit.x : 0;
}

CPcl5Path makeStrokeGlyph(eStrokeFont font, uint16_t code, const Matrix& matrix) {
    CPcl5Path path;
    const StrokeGlyph* glyph = findGlyph(font, code);
    if (!glyph)
        return path;
    const Point& unit = getTable(font).unit;
    const Matrix whole = DIZ::concat(Matrix{unit.x / partsOfUnit, 0, 0, unit.y / partsOfUnit}, matrix);
    const auto pointAt = [](size_t i) { return Point{double(strokePoints[i].x), double(strokePoints[i].y)}; };
    const size_t end = size_t{glyph->firstPoint} + glyph->pointCount;
    for (size_t i = glyph->firstPoint; i < end; ++i) {
        if (strokePoints[i].kind == 'c') {
            path.curveTo(pointAt(i), pointAt(i + 1), pointAt(i + 2), whole);
            // A curve takes three points: two are skipped here and the third by the loop.
            i += 2;
        } else {
            // Any kind but 'l' moves with the pen up.
            path.lineTo(pointAt(i), whole, true, strokePoints[i].kind == 'l');
        }
    }
    return path;
}

} // namespace DrunVexa::pcl5::hpgl2
