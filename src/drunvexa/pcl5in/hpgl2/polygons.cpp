// The commands that record the polygon buffer and edge or fill it. Rectangles and wedges pass through it, too.
#include "drunvexa/pcl5in/hpgl2/painting.h"
#include "drunvexa/pcl5in/hpgl2/vectors.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

void polygonMode(CPlotter& plotter) {
    enum { begin, closeSubpolygon, end };
    // Values out of range go to the nearest mode, so 5 ends the polygon. Without a value the mode
    // is begin, which does nothing while the buffer is already recording.
    const int32_t mode = std::clamp<int32_t>(plotter.scanner.readInt16().value_or(begin), begin, end);
    const HPGL2PolygonBuffer& polygon = plotter.state.polygon;
    if (!polygon.isRecording) {
        if (mode == begin && !plotter.state.isLost)
            plotter.beginPolygon();
    } else if (mode == closeSubpolygon) {
        plotter.closeFigure(plotter.env.penDown);
    } else if (mode == end) {
        plotter.endPolygon(plotter.env.penDown);
        // The closing edge above follows the pen as it was last set inside the polygon. Only then
        // does the pen return to its state from before.
        plotter.env.penDown = polygon.penWasDown;
    }
}

void edgePolygon(CPlotter& plotter) {
    // Strokes aren't charged by strokeWithPen, whereas fillWithFillType charges for its path
    // itself.
    spendOnPath(plotter, plotter.state.polygon.path);
    strokeWithPen(plotter, plotter.state.polygon.path);
}
void fillEvenOdd(CPlotter& plotter) { fillWithFillType(plotter, plotter.state.polygon.path, DIZ::eFillEvenOdd); }

void fillPolygon(CPlotter& plotter) {
    const bool nonZero = plotter.scanner.readInt16().value_or(0) > 0;
    fillWithFillType(plotter, plotter.state.polygon.path, nonZero ? DIZ::eFillNonZero : DIZ::eFillEvenOdd);
}

// The corner opposite the pen.
std::optional<Point> readCorner(CPlotter& plotter, bool relative) {
    const std::optional<Point> corner = plotter.scanner.readPoint();
    // Anything after the pair makes the whole command void.
    return corner && plotter.scanner.atEnd() ? std::optional(plotter.locate(*corner, relative)) : std::nullopt;
}

template<bool relative, void (*draw)(CPlotter&)> void rectangle(CPlotter& plotter) {
    const std::optional<Point> corner = readCorner(plotter, relative);
    if (!corner)
        return;
    // This has to be a copy, as getPen refers to the polygon's pen during recording and that moves
    // with each corner.
    const Point pen = plotter.getPen();
    plotter.beginPolygon();
    for (const Point& point : {Point{corner->x, pen.y}, *corner, Point{pen.x, corner->y}})
        plotter.plotTo(point, true);
    // Closing draws the fourth side. From a pen at (0, 0) with the corner (100, 50), the points
    // are (100, 0), (100, 50) and (0, 50).
    plotter.endPolygon(true);
    draw(plotter);
}

// Does the same as RR, but the polygon buffer keeps what it holds.
void quickRectangle(CPlotter& plotter) {
    const HPGL2PolygonBuffer kept = plotter.state.polygon;
    rectangle<true, fillEvenOdd>(plotter);
    plotter.state.polygon = kept;
}

template<void (*draw)(CPlotter&)> void wedge(CPlotter& plotter) {
    CScanner& scanner = plotter.scanner;
    // Separate declarators are evaluated in order, so the radius is read before the start angle.
    // As arguments of one call they could be read in either order.
    const std::optional<double> radius = scanner.readNumber(), start = scanner.readNumber();
    const std::optional<double> givenSweep = scanner.readNumber();
    if (!radius || !start || !givenSweep)
        return;
    const double sweep = std::clamp(*givenSweep, -360.0, 360.0);
    const Point centre = plotter.getPen();
    // The buffer starts at the centre. Below 360 degrees, the pen-down move to the arc draws one
    // radius and closing draws the other. For a full circle the move is made with the pen up and
    // replaces the centre as the starting point.
    plotter.beginPolygon();
    // A whole circle has no radii.
    plotter.plotTo(centre + plotter.vectorFromUser(rotation(*start).map(*radius, 0)), std::abs(sweep) < 360);
    plotArc(plotter, plotter.toUser(centre), sweep, readChordAngle(scanner), eChordRounding::tolerant, true);
    plotter.endPolygon(true);
    draw(plotter);
}

} // namespace

HPGL2Commands getPolygonCommands() {
    // PM alone runs in polygon mode and with a lost pen, so that a recording can still be ended.
    // It checks for a lost pen itself before it begins one. The array is static because the
    // returned span refers to it.
    static constexpr HPGL2OpEntry rows[] = {
        {"EA", dropsDot, rectangle<false, edgePolygon>},
        {"EP", dropsDot, edgePolygon},
        {"ER", dropsDot, rectangle<true, edgePolygon>},
        {"EW", dropsDot, wedge<edgePolygon>},
        {"FP", dropsDot, fillPolygon},
        {"PM", inPolygon | whenLost | dropsDot, polygonMode},
        {"RA", dropsDot, rectangle<false, fillEvenOdd>},
        {"RQ", dropsDot, quickRectangle},
        {"RR", dropsDot, rectangle<true, fillEvenOdd>},
        {"WG", dropsDot, wedge<fillEvenOdd>},
    };
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
