/*
 * Reads coordinates from the scanner and turns them into movements of the plotter's pen. Straight
 * lines go through plotVertex, which also draws symbols, while arcs and circles are broken into
 * chords by plotArc, and Bezier curves are handed to the plotter whole. Commands that draw from
 * the pen finish by making its new place the carriage return point; a circle leaves both where
 * they were. The table at the end connects the command names with their functions.
 */
#include "drunvexa/pcl5in/hpgl2/vectors.h"

#include "drunvexa/pcl5in/hpgl2/labels.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

void endVectorCommand(CPlotter& plotter) { plotter.state.carriageReturnPoint = plotter.getPen(); }

// ----- lines

// A lost pen is found again by an absolute point.
void plotCoordinates(CPlotter& plotter) {
    const bool relative = plotter.env.relativePlotting;
    // A relative step needs a known start, so the coordinates stay unread and the carriage return
    // point is kept.
    if (plotter.state.isLost && relative)
        return;
    plotter.state.isLost = false;
    // Each point is located after the one before it was plotted, so relative pairs add up.
    while (const std::optional<Point> point = plotter.scanner.readPoint())
        plotVertex(plotter, plotter.locate(*point, relative));
    endVectorCommand(plotter);
}

template<bool relative> void plot(CPlotter& plotter) {
    plotter.env.relativePlotting = relative;
    plotCoordinates(plotter);
}

void penDown(CPlotter& plotter) {
    const bool wasUp = !std::exchange(plotter.env.penDown, true);
    // The pen makes a dot only if it was up, no coordinates follow and no polygon is being
    // recorded. The call to atEnd skips nothing but separators, so plotCoordinates still finds its
    // first number.
    plotter.state.dotPending = wasUp && plotter.scanner.atEnd() && !plotter.state.polygon.isRecording;
    plotCoordinates(plotter);
}

void penUp(CPlotter& plotter) {
    plotter.env.penDown = false;
    plotCoordinates(plotter);
}

template<bool relative> void bezier(CPlotter& plotter) {
    CScanner& scanner = plotter.scanner;
    while (true) {
        // The three are read in this order, and an incomplete set at the end of the list is
        // dropped.
        const std::optional<Point> first = scanner.readPoint(), second = scanner.readPoint(), end = scanner.readPoint();
        if (!first || !second || !end)
            return;
        // All three points are located before the pen moves, so relative ones count from the start
        // of their curve, not from each other.
        plotter.curveTo(plotter.locate(*first, relative), plotter.locate(*second, relative),
                        plotter.locate(*end, relative), plotter.env.penDown);
        endVectorCommand(plotter);
    }
}

// ----- arcs

// The user point that a relative or absolute coordinate pair means.
Point locateInUserUnits(const CPlotter& plotter, const Point& given, bool relative) {
    return relative ? plotter.toUser(plotter.getPen()) + given : given;
}

template<bool relative> void arc(CPlotter& plotter) {
    const std::optional<Point> centre = plotter.scanner.readPoint();
    const std::optional<double> sweep = plotter.scanner.readNumber();
    if (!centre || !sweep)
        return;
    plotArc(plotter, locateInUserUnits(plotter, *centre, relative), *sweep, readChordAngle(plotter.scanner),
            eChordRounding::exact, plotter.env.penDown);
    endVectorCommand(plotter);
}

// The points count from the pen, in user units.
void plotArcThrough(CPlotter& plotter, const Point& middle, const Point& end, double chordAngle) {
    const Point start = plotter.toUser(plotter.getPen());
    const bool down = plotter.env.penDown;
    // When the end meets the start, the three points don't determine a circle. The middle point is
    // then taken as the far end of a diameter, which puts the centre halfway to it.
    if (length(end) < tolerance && length(middle) >= tolerance) {
        plotArc(plotter, start + Point{middle.x / 2, middle.y / 2}, 360, chordAngle, eChordRounding::exact, down);
        return plotter.closeFigure(down);
    }
    // It is positive when the way through the three points turns left.
    const double turn = cross(middle, end);
    // The cross product is both lengths times the sine of the angle between them, so this test
    // doesn't depend on the arc's size. Points in one line have no finite centre and get a
    // straight line; zero lengths also end here, before the division by turn.
    if (std::abs(turn) <= tolerance * length(middle) * length(end))
        return plotter.plotTo(plotter.fromUser(start + end), down);
    // This is the point equally far from the pen, the middle and the end. With the middle at (2,
    // 0) and the end at (1, 1), turn is 2 and the centre is (1, 0).
    const Point centre{(end.y * dot(middle, middle) - middle.y * dot(end, end)) / (2 * turn),
                       (middle.x * dot(end, end) - end.x * dot(middle, middle)) / (2 * turn)};
    const Point from = Point{} - centre, to = end - centre;
    double sweep = std::atan2(cross(from, to), dot(from, to)) * 180 / std::numbers::pi;
    // The arctangent gives the shorter way round, which may miss the middle point. In the example
    // above it gives -90 although turn is positive, so the sweep becomes 270.
    if (sweep * turn < 0)
        sweep += std::copysign(360, turn);
    plotArc(plotter, start + centre, sweep, chordAngle, eChordRounding::exact, down);
}

template<bool relative> void threePointArc(CPlotter& plotter) {
    const std::optional<Point> middle = plotter.scanner.readPoint(), end = plotter.scanner.readPoint();
    if (!middle || !end)
        return;
    // Relative points already count from the pen; absolute ones have its place subtracted.
    const Point origin = relative ? Point{} : plotter.toUser(plotter.getPen());
    plotArcThrough(plotter, *middle - origin, *end - origin, readChordAngle(plotter.scanner));
    endVectorCommand(plotter);
}

// A figure of its own around the pen, which stays where it is.
void circle(CPlotter& plotter) {
    const std::optional<double> radius = plotter.scanner.readNumber();
    if (!radius)
        return;
    // The chords move the pen, so its place is kept and put back at the end, into whichever pen is
    // in use.
    const Point centre = plotter.getPen();
    HPGL2PolygonBuffer& polygon = plotter.state.polygon;
    if (polygon.isRecording)
        plotter.closeFigure(plotter.env.penDown);
    // The circle starts at angle 0, and the pen gets there raised. The chords are then drawn
    // whether or not the job has lowered the pen.
    plotter.plotTo(centre + plotter.vectorFromUser({*radius, 0}), false);
    plotArc(plotter, plotter.toUser(centre), 360, readChordAngle(plotter.scanner), eChordRounding::tolerant, true);
    plotter.closeFigure(true);
    (polygon.isRecording ? polygon.pen : plotter.state.pen) = centre;
}

} // namespace

void plotVertex(CPlotter& plotter, const Point& point) {
    plotter.plotTo(point, plotter.env.penDown);
    if (plotter.env.line.symbol && !plotter.state.polygon.isRecording)
        drawSymbol(plotter, plotter.env.line.symbol);
}

double readChordAngle(CScanner& scanner) {
    constexpr double finest = 0.5, usual = 5, coarsest = 180;
    // An angle of 0 or less becomes 0.5, so plotArc doesn't divide by zero.
    return std::clamp(scanner.readNumber().value_or(usual), finest, coarsest);
}

void plotArc(CPlotter& plotter, const Point& userCentre, double sweep, double chordAngle, eChordRounding rounding,
             bool penDown) {
    constexpr double toleratedExcess = 1.0 / 119;
    if (std::abs(sweep) < tolerance)
        return;
    // Further turns would only draw the same circle again.
    if (std::abs(sweep) > 720)
        sweep = std::copysign(360, sweep) + std::fmod(sweep, 360);
    // The last chord may not be whole, so the count is rounded up: 360 degrees in chords of 7 need
    // 52. Tolerant rounding forgives a small excess: chords of 2.98 degrees give 120.8, for which
    // 120 are enough instead of 121.
    const double exactCount = std::abs(sweep) / chordAngle;
    int32_t count = int32_t(exactCount);
    if (exactCount > count * (rounding == eChordRounding::tolerant ? 1 + toleratedExcess : 1))
        ++count;
    const Point radius = plotter.toUser(plotter.getPen()) - userCentre;
    // Each chord's end is turned from the first radius, not from the chord before, so rounding
    // errors don't build up and the last one gets the full sweep.
    for (int32_t chord = 1; chord <= count; ++chord)
        plotter.plotTo(plotter.fromUser(userCentre + rotation(sweep * chord / count).map(radius)), penDown);
}

HPGL2Commands getVectorCommands() {
    constexpr int drawing = inPolygon | dropsDot | continuesLine;
    static constexpr HPGL2OpEntry rows[] = {
        {"AA", drawing, arc<false>},
        {"AR", drawing, arc<true>},
        {"AT", drawing, threePointArc<false>},
        {"BR", drawing, bezier<true>},
        {"BZ", drawing, bezier<false>},
        {"CI", inPolygon | dropsDot, circle},
        {"PA", drawing | whenLost, plot<false>},
        {"PD", drawing | whenLost, penDown},
        {"PR", drawing, plot<true>},
        {"PU", inPolygon | whenLost, penUp},
        {"RT", drawing, threePointArc<true>},
    };
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
