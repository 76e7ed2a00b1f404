/*
 * Turns paths that are already in device coordinates into marks, in the current pen, line type and
 * fill type. The entry points first drop a path that would leave no mark. They then select the
 * paint, which sets matrix, clips, colour, pattern and raster operation in the device, and only
 * then stroke or fill. Since each selection overwrites all of that state, anything special, such
 * as an extra clip, has to be set after it. Hatched fills are built from strokes clipped to the
 * path, while the other fill types paint the path with a pattern.
 */
#include "drunvexa/pcl5in/hpgl2/painting.h"

using DIZ::concat;

namespace DrunVexa::pcl5::hpgl2 {

namespace {

constexpr uint8_t ropLeaveDestination = 0xAA;

// ----- patterns

PatternDefinition placeAtAnchor(CPlotter& plotter, const PatternBitmapPtr& bitmap) {
    constexpr double farthest = 1e6; // pixels
    // The pattern turns with the page's orientation and the plot's own rotation, so the two
    // quarter turns are added.
    const int32_t turns = int32_t(plotter.context.page().format.orientation) + plotter.env.config.quarterTurns;
    const Point anchor = plotter.getCTM().map(plotter.env.fill.anchor);
    // Clamping and flooring put the anchor on a whole pixel within a bounded range, however far
    // scaling has moved it.
    return pcl5_place_pattern(
        plotter.context, bitmap, turns,
        {std::floor(std::clamp(anchor.x, -farthest, farthest)), std::floor(std::clamp(anchor.y, -farthest, farthest))});
}

// A pattern that doesn't exist is solid.
PatternDefinition findPattern(CPlotter& plotter, const FillStyle& style) {
    switch (style.type) {
    case eFillType::shading:
        // The level is cut to an integer first, so 0.6 counts as 0 and gives white. A negative
        // level gets no bitmap.
        if (const auto level = int32_t(style.shadingLevel); level != 0)
            return placeAtAnchor(plotter, level > 0 ? pcl5_get_shading(level) : nullptr);
        return PatternDefinition::white();
    case eFillType::raster:
        // Raster indexes count from 1, so index 1 is the first entry of rasterFills.
        return placeAtAnchor(plotter, plotter.state.rasterFills[size_t(style.rasterIndex - 1)]);
    case eFillType::pclCrossHatch:
        return placeAtAnchor(plotter, pcl5_get_cross_hatch(style.pclCrossHatch));
    case eFillType::pclUserPattern: {
        const auto& patterns = plotter.context.patterns.entries;
        const auto found = patterns.find(style.pclUserPattern);
        return placeAtAnchor(plotter, found == patterns.end() ? nullptr : found->second.bitmap);
    }
    default:
        return {};
    }
}

void selectPaint(CPlotter& plotter, const FillStyle& style) {
    const PatternDefinition pattern = findPattern(plotter, style);
    // A raster fill that isn't tied to the current pen is painted in pen 1. If its bitmap doesn't
    // exist, the current pen is used after all.
    const bool inPenOne = style.type == eFillType::raster && pattern.bitmap && !style.rasterInCurrentPen;
    selectSolidPaint(plotter, inPenOne ? 1 : plotter.env.pen);
    // This has to follow selectSolidPaint, which clears the pattern.
    plotter.context.graphics().pattern = pattern;
}

// Many plots don't say how large they are. A mark that lies beyond the sheet tells that a plotter's sheet was larger.
void checkOnSheet(const CPlotter& plotter, const CPcl5Path& path) {
    constexpr double slack = deviceResolution / 4.0; // Frames and pens reach a little over the edge.
    constexpr double pixelsPerPoint = deviceResolution / 72.0;
    // Only jobs configured to start in HP-GL/2 are checked, and an empty path has no bounds to
    // judge by.
    if (!plotter.context.config.startsInHpgl2 || path.getElements().empty())
        return;
    const Pcl5Sheet& sheet = plotter.context.device.getSheet();
    const Rect bounds = path.getBounds(true);
    // Only a path that lies wholly past one edge counts, as its near side is compared with the
    // sheet. One that merely crosses the edge isn't reported, unless the plot has asked for a
    // larger sheet.
    if (plotter.state.asksForLargerSheet || bounds.x > sheet.width * pixelsPerPoint + slack ||
        bounds.y > sheet.height * pixelsPerPoint + slack || bounds.x + bounds.width < -slack ||
        bounds.y + bounds.height < -slack)
        DIZ::reportLoss(lossOfPlot);
}

// ----- lines

// The parts of each pattern, a dash first. The adaptive forms have half of that dash at either end.
const std::vector<double> builtInPatterns[linePatternCount] = {
    {0, 1},
    {0.5, 0.5},
    {0.7, 0.3},
    {0.8, 0.1, 0, 0.1},
    {0.7, 0.1, 0.1, 0.1},
    {0.5, 0.1, 0.1, 0.1, 0.1, 0.1},
    {0.7, 0.1, 0, 0.1, 0, 0.1},
    {0.5, 0.1, 0, 0.1, 0.1, 0.1, 0, 0.1},
};

// Returns 0 for a line without dashes.
double getPatternLength(const CPlotter& plotter) {
    const LineType& type = plotter.env.line.type;
    if (type.pattern.value_or(0) == 0)
        return 0;
    // A length that isn't in millimetres is a percentage of the distance from P1 to P2: with a
    // diagonal of 10000 units, a length of 4 gives 400.
    return type.length * (type.inMillimetres ? plotterUnitsPerMillimetre : plotter.getDiagonal() / 100);
}

// Needs a line type whose pattern is set and isn't 0, as the pattern is dereferenced and its
// absolute value less 1 is the index. Patterns 2 and -2 thus share entry 1, and the sign matters
// only for the built-in parts. A user's pattern goes before the built-in one.
void setDashes(const CPlotter& plotter, double length, Pcl5StrokeParams& stroke) {
    const int32_t pattern = *plotter.env.line.type.pattern;
    const size_t index = size_t(std::abs(pattern) - 1);
    std::vector<double> parts = plotter.env.line.userPatterns[index];
    double start = 0;
    if (parts.empty()) {
        parts = builtInPatterns[index];
        // With {0.7, 0.3} and a length of 100, an adaptive line begins 35 into its dash, so 35 of
        // it are left before the first gap.
        start = pattern < 0 ? parts[0] / 2 : 0;
    } else if (parts.size() == 1) {
        // A single part has no gap, so the line stays solid.
        return;
    } else if (parts.size() % 2) {
        // The last dash runs on into the first.
        start = parts.back();
        parts.pop_back();
        // For {0.5, 0.2, 0.3} the parts become {0.8, 0.2} and the start 0.3. The line still begins
        // with a dash of 0.5, and the count is even, as the loop below needs.
        parts[0] += start;
    }
    for (size_t i = 0; i < parts.size(); i += 2) {
        // A dash of no length is a dot, which a butt end would leave invisible.
        const double dot = parts[i] == 0 ? std::min(1.0, parts[i + 1] * length) : 0;
        stroke.dashes.push_back(parts[i] * length + dot);
        // The dot's length comes out of its gap, so the period doesn't change. The dot is never
        // longer than the gap, which keeps this from going negative.
        stroke.dashes.push_back(parts[i + 1] * length - dot);
    }
    stroke.dashOffset = start * length;
}

Pcl5StrokeParams makeStrokeParams(double width, const LineShape& shape) {
    constexpr double widestPen = 1e6;
    constexpr DIZ::eLineCap caps[] = {DIZ::eCapFlat, DIZ::eCapSquare, DIZ::eCapTriangle, DIZ::eCapRound};
    Pcl5StrokeParams stroke;
    stroke.lineWidth = std::clamp(width, 0.0, widestPen);
    stroke.miterLimit = shape.miterLimit;
    // The line ends count from 1, in the order of this table.
    stroke.startCap = stroke.endCap = stroke.dashCap = caps[size_t(shape.end) - 1];
    if (shape.join == eLineJoin::round || (shape.join == eLineJoin::none && shape.end == eLineEnd::round))
        stroke.join = DIZ::eJoinRound;
    else if (shape.join > eLineJoin::miteredOrBeveled)
        stroke.join = DIZ::eJoinBevel;
    return stroke;
}

// Lines take only the logical operations that make no use of the source.
void stroke(CPlotter& plotter, const CPcl5Path& path, Pcl5StrokeParams params) {
    constexpr uint8_t codesForLines[] = {0x00, ropLeaveDestination, 0xFA, 0xFF};
    CVexaDevice& device = plotter.context.device;
    // This reference writes through to the device. The given code is put back after the stroke, so
    // that a later mark in the same paint still finds it.
    uint8_t& code = device.getRopMode().code;
    const uint8_t given = code;
    if (std::ranges::find(codesForLines, code) == std::end(codesForLines))
        code = ropSourceOrPaint;
    device.getGraphicsState().stroke = std::move(params);
    device.strokePath(path);
    code = given;
    checkOnSheet(plotter, path);
}

// Gives each vertex a line one plotter unit long. The path is in device coordinates already, so
// the step is mapped to them as well and the points are added with an identity matrix.
CPcl5Path makeDotsAtVertices(const CPlotter& plotter, const CPcl5Path& path) {
    const Point step = mapVector(plotter.getCTM(), {1, 0});
    const DIZ::CDOMPointsList& elements = path.getElements();
    CPcl5Path dots;
    for (uint32_t i = 0; i < elements.size(); ++i) {
        if (elements.kind(i) == DIZ::eCurveTo)
            i += 2;
        dots.moveTo(elements.point(i), {});
        dots.lineTo(elements.point(i) + step, {});
    }
    return dots;
}

// ----- hatching

double getHatchSpacing(const CPlotter& plotter, const Hatch& hatch) {
    // A spacing of 0 stands for one percent of the distance from P1 to P2.
    if (hatch.spacing == 0)
        return plotter.getDiagonal() / 100;
    return hatch.inUserUnits ? std::abs(plotter.vectorFromUser({hatch.spacing, 0}).x) : hatch.spacing;
}

// Lines across the box. One would pass through the anchor, and all have their dashes in step with that one.
void addHatchLines(const CPlotter& plotter, Rect box, double spacing, double angle, CPcl5Path& lines) {
    const Point& anchor = plotter.env.fill.anchor;
    const Matrix fromHatch = concat(rotation(angle), translation(anchor.x, anchor.y));
    const Matrix toDevice = concat(fromHatch, plotter.getCTM());
    // The box is now in the hatch's own coordinates, where the lines are horizontal and the anchor
    // is the origin. It is a copy, so the caller's box stays as it is.
    DIZ::transformRectBounds(inverse(fromHatch), box);
    const double period = getPatternLength(plotter);
    // Starting at a multiple of the period keeps the dashes in step: with a period of 100, a box
    // that begins at -250 has its lines begin at -300.
    const double left = period > 0 ? std::floor(box.x / period) * period : box.x;
    const double firstY = std::floor(box.y / spacing) * spacing;
    // Rounding firstY down and cutting the quotient can each lose up to one spacing, which the
    // extra 2 makes up for. For a box from 5 to 25 and a spacing of 10, the lines run from 0 to
    // 40.
    for (int32_t line = 0; line <= int32_t(box.height / spacing) + 2; ++line) {
        lines.moveTo({left, firstY + line * spacing}, toDevice);
        lines.lineTo({box.x + box.width, firstY + line * spacing}, toDevice);
    }
}

// The part of the path's bounds that lies on the sheet, in plotter units.
Rect getVisibleBounds(const CPlotter& plotter, const CPcl5Path& path) {
    constexpr double pixelsPerPoint = deviceResolution / 72.0;
    const Pcl5Sheet& sheet = plotter.context.device.getSheet();
    const Rect bounds = path.getBounds(true);
    const Point low{std::max(bounds.x, 0.0), std::max(bounds.y, 0.0)};
    Rect visible{low.x, low.y, std::min(bounds.x + bounds.width, sheet.width * pixelsPerPoint) - low.x,
                 std::min(bounds.y + bounds.height, sheet.height * pixelsPerPoint) - low.y};
    // The cut to the sheet is made in pixels and mapped back afterwards. It keeps the number of
    // hatch lines in proportion to the sheet, even for a huge path.
    DIZ::transformRectBounds(inverse(plotter.getCTM()), visible);
    return visible;
}

void hatchFill(CPlotter& plotter, const CPcl5Path& path, DIZ::eFillRule rule) {
    CVexaDevice& device = plotter.context.device;
    const FillInfo& fill = plotter.env.fill;
    const bool crossed = fill.style.type == eFillType::crossHatch;
    const Hatch& hatch = crossed ? fill.crossHatch : fill.hatch;
    const double spacing = getHatchSpacing(plotter, hatch), width = getPenWidth(plotter);
    // No line is thinner than a plotter unit, so such lines leave no gaps.
    const bool isDense = spacing < std::max(width, 1.0);
    // A dense hatch becomes a solid area in the current pen. An opaque one with gaps gets a white
    // ground first, over which the lines are then drawn.
    if (isDense || !fill.transparent) {
        selectSolidPaint(plotter, plotter.env.pen);
        if (!isDense)
            device.getGraphicsState().pattern = PatternDefinition::white();
        device.fillPath(path, rule);
    }
    const Rect box = getVisibleBounds(plotter, path);
    if (isDense || box.isEmpty())
        return;
    CPcl5Path lines;
    addHatchLines(plotter, box, spacing, hatch.angle, lines);
    if (crossed)
        addHatchLines(plotter, box, spacing, hatch.angle + 90, lines);
    // The lines are charged separately from the outline, since a small path can call for very many
    // of them.
    spendOnPath(plotter, lines);
    selectPenPaint(plotter);
    // Selecting the paint has just reset the operation and the clips, so both changes must come
    // after it. The added clip cuts the lines to the path, within the frame and window, and lasts
    // until the next selection.
    device.getRopMode().code = ropSourceOrPaint;
    device.getGraphicsState().clips.push_back(std::make_shared<const Pcl5Clip>(Pcl5Clip{path, rule}));
    // Line type 0 would make strokeInLineType draw dots at the ends of the hatch lines only, so it
    // is stroked solid here.
    if (plotter.env.line.type.pattern == 0)
        strokeSolid(plotter, lines, width, plotter.env.line.shape);
    else
        strokeInLineType(plotter, lines, width, plotter.env.line.shape);
}

bool drawsNothing(const CPlotter& plotter, const CPcl5Path& path) {
    return path.getBounds(true).isEmpty() || plotter.context.mpe().print_model.mode.code == ropLeaveDestination;
}

} // namespace

void spendOnPath(const CPlotter& plotter, const CPcl5Path& path) {
    if (plotter.context.device.isDrawing()) // Other pages keep nothing.
        plotter.context.budget.spendOnPath(path.getElements().size(), plotter.context.jobReader.tell());
}

size_t wrapPen(const ColorPalette& palette, int32_t pen) {
    const size_t count = palette.pen_widths.size(), wanted = size_t(std::max(pen, 0));
    // With 8 entries, pens 0 to 7 stand for themselves, pen 8 becomes 1 and pen 9 becomes 2.
    // Negative numbers become 0.
    return wanted < count ? wanted : (wanted - 1) % (count - 1) + 1;
}

double widthFromMillimetres(const CPlotter& plotter, double millimetres) {
    const Point factors = plotter.getUnitFactors();
    // With unequal factors the smaller one counts, so factors of 2 and 0.5 halve the width.
    return millimetres * plotterUnitsPerMillimetre * std::min(factors.x, factors.y);
}

double getPenWidth(CPlotter& plotter) {
    const ColorPalette& palette = plotter.getPalette();
    const double width = palette.pen_widths[wrapPen(palette, plotter.env.pen)];
    if (width < 0) {
        pcl5_refuse(plotter.context, "Negative pen width");
        return 0;
    }
    // A relative width is a percentage of the diagonal: 0.1 with a diagonal of 10000 gives 10
    // units.
    return plotter.env.relativeWidths ? width / 100 * plotter.getDiagonal() : widthFromMillimetres(plotter, width);
}

// The other selections build on this one. It replaces the clips as a whole, which also removes the
// one that a hatched fill has added.
void selectSolidPaint(CPlotter& plotter, int32_t pen) {
    const ColorPalette& palette = plotter.getPalette();
    CPcl5GraphicsState& graphics = plotter.context.graphics();
    graphics.ctm = plotter.getCTM();
    graphics.clips = plotter.getClips();
    graphics.color = palette.colors.getColor(wrapPen(palette, pen));
    graphics.pattern = {};
    const bool transparent = plotter.env.fill.transparent;
    plotter.context.device.getRopMode() = {plotter.context.mpe().print_model.mode.code, transparent, transparent};
}

void selectPenPaint(CPlotter& plotter) { selectPaint(plotter, plotter.env.screen); }

void selectFillPaint(CPlotter& plotter) {
    // A hatch is made of strokes and has no pattern of its own, so the pen's screen stands in for
    // it.
    selectPaint(plotter, plotter.env.fill.style.isHatched() ? plotter.env.screen : plotter.env.fill.style);
}

void strokeSolid(CPlotter& plotter, const CPcl5Path& path, double width, const LineShape& shape) {
    stroke(plotter, path, makeStrokeParams(width, shape));
}

void strokeInLineType(CPlotter& plotter, const CPcl5Path& path, double width, const LineShape& shape) {
    // Finer patterns look like solid lines, and would take for ever on a long one.
    constexpr double shortestPattern = 2, mostPatternsAcross = 1e5;
    if (plotter.env.line.type.pattern == 0)
        return strokeSolid(plotter, makeDotsAtVertices(plotter, path), width, shape);
    Pcl5StrokeParams params = makeStrokeParams(width, shape);
    // The length is 0 without a line type, so setDashes is reached only with a pattern it can look
    // up.
    if (const double length = getPatternLength(plotter); length >= shortestPattern) {
        const Rect bounds = path.getBounds(true);
        if (std::max(bounds.width, bounds.height) < length * mostPatternsAcross)
            setDashes(plotter, length, params);
    }
    stroke(plotter, path, std::move(params));
}

void strokeWithPen(CPlotter& plotter, const CPcl5Path& path) {
    if (drawsNothing(plotter, path))
        return;
    selectPenPaint(plotter);
    strokeInLineType(plotter, path, getPenWidth(plotter), plotter.env.line.shape);
}

void fillWithFillType(CPlotter& plotter, const CPcl5Path& path, DIZ::eFillRule rule) {
    if (drawsNothing(plotter, path))
        return;
    checkOnSheet(plotter, path);
    spendOnPath(plotter, path);
    // This comes before the paint is selected because hatchFill makes its own selections.
    if (plotter.env.fill.style.isHatched())
        return hatchFill(plotter, path, rule);
    selectFillPaint(plotter);
    plotter.context.device.fillPath(path, rule);
}

} // namespace DrunVexa::pcl5::hpgl2
