// The commands that reset the plotter and set up its coordinate system.
#include "drunvexa/pcl5in/hpgl2/interpreter.h"
#include "drunvexa/pcl5in/hpgl2/labelfont.h"
#include "drunvexa/pcl5in/hpgl2/painting.h"
#include "drunvexa/pcl5in/hpgl2/plotter.h"
#include "drunvexa/pcl5in/units.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

void setDefaultScalingPoints(PCL5PrintEnvironment& environment) {
    environment.hpgl2_info.config.p1 = {};
    environment.hpgl2_info.config.p2 = getFrameSize(environment);
}

// Resets what DF resets. That keeps the scaling points, the rotation, the pens and where the pen is.
void setDefaults(PCL5Context& context) {
    HPGL2Environment& env = context.mpe().hpgl2_info;
    env.config.scaling.reset();
    env.config.window.reset();
    env.line = {};
    const FillStyle oldStyle = std::exchange(env.fill, {}).style;
    env.fill.style.rasterInCurrentPen = oldStyle.rasterInCurrentPen;
    env.fill.style.pclUserPattern = oldStyle.pclUserPattern;
    env.fill.anchor = env.config.p1;
    env.screen.type = eFillType::solid;
    env.characters = {};
    env.relativePlotting = false;
    FontState& fonts = context.mpe().label_font_info;
    fonts = {{makeDefaultLabelFont(), makeDefaultLabelFont()}, eFont::primary};
    context.mpe().print_model.mode.code = ropSourceOrPaint;
    HPGL2PrintState& state = context.state.hpgl2_state;
    state.dotPending = false;
    state.polygon = {};
    state.rasterFills = {};
}

void comment(CPlotter& plotter) {
    CJobReader& input = plotter.scanner.getInput();
    if (plotter.scanner.atEnd() && input.skipText("\"") && input.findText("\""))
        input.get();
}

void defaultValues(CPlotter& plotter) {
    setDefaults(plotter.context);
    plotter.updateCoordinates();
}

void initialize(CPlotter& plotter) {
    constexpr uint32_t bitsOfEightPens = 3;
    hpgl2_initialize(plotter.context);
    if (plotter.context.config.supportsColor)
        plotter.getPalette() = ColorPalette::createForHpgl2(bitsOfEightPens);
    else
        std::ranges::fill(plotter.getPalette().pen_widths, defaultPenWidth);
    plotter.updateCoordinates();
}

// The reader gives a point in plotter units. Without a second one P2 moves with P1.
template<class F> void inputScalingPoints(CPlotter& plotter, F&& readPoint) {
    HPGL2ConfigInfo& config = plotter.env.config;
    if (plotter.scanner.atEnd()) {
        setDefaultScalingPoints(plotter.context.mpe());
    } else {
        const std::optional<Point> p1 = readPoint();
        if (!p1)
            return;
        std::optional<Point> p2 = plotter.scanner.atEnd() ? *p1 + config.p2 - config.p1 : readPoint();
        if (!p2)
            return;
        config.p1 = *p1;
        config.p2 =
            *p2 + Point{std::abs(p2->x - p1->x) < tolerance ? 1. : 0., std::abs(p2->y - p1->y) < tolerance ? 1. : 0.};
    }
    plotter.updateCoordinates();
}

void inputP1P2(CPlotter& plotter) {
    Point factors = plotter.env.config.scaling ? Point{1, 1} : plotter.getPlotSizeFactors();
    bool isFirst = true;
    inputScalingPoints(plotter, [&]() -> std::optional<Point> {
        const std::optional<Point> given = plotter.scanner.readPoint();
        if (!given)
            return std::nullopt;
        // The plot's size counts for an area, not for a first point that comes alone and only moves the area.
        if (std::exchange(isFirst, false) && plotter.scanner.atEnd())
            factors = {1, 1};
        return Point{std::trunc(std::trunc(given->x) * factors.x), std::trunc(std::trunc(given->y) * factors.y)};
    });
}

Point clampPercentages(const Point& given) {
    return {std::clamp(given.x, 0.0, 100.0), std::clamp(given.y, 0.0, 100.0)};
}

void inputRelativeP1P2(CPlotter& plotter) {
    const Point frame = getFrameSize(plotter.context.mpe());
    inputScalingPoints(plotter, [&]() -> std::optional<Point> {
        const std::optional<Point> given = plotter.scanner.readPoint();
        if (!given)
            return std::nullopt;
        return scaling({frame.x / 100, frame.y / 100}).map(clampPercentages(*given));
    });
}

void inputWindow(CPlotter& plotter) {
    CScanner& scanner = plotter.scanner;
    HPGL2ConfigInfo& config = plotter.env.config;
    if (scanner.atEnd()) {
        config.window.reset();
    } else {
        const std::optional<Point> corner = scanner.readPoint(), opposite = scanner.readPoint();
        if (!corner || !opposite || !scanner.atEnd())
            return;
        config.window = {*corner, *opposite, config.scaling.has_value()};
    }
    plotter.updateCoordinates();
}

// The pen and the anchor keep their places on the page.
void rotate(CPlotter& plotter) {
    const int32_t angle = plotter.scanner.readInt16().value_or(0);
    if (angle < 0 || angle > 270 || angle % 90)
        return;
    const Matrix before = plotter.getToDevice();
    plotter.env.config.quarterTurns = angle / 90;
    plotter.updateCoordinates();
    for (Point* point : {&plotter.state.pen, &plotter.env.fill.anchor})
        *point = pcl5_transform_point(*point, before, plotter.getToDevice());
    plotter.state.carriageReturnPoint = plotter.state.pen;
    plotter.env.fill.userAnchor.reset();
}

// What was given in user units stays as large as it is.
void endScaling(CPlotter& plotter) {
    if (std::optional<SoftClipWindow>& window = plotter.env.config.window; window && window->inUserUnits)
        window = {plotter.fromUser(window->corner), plotter.fromUser(window->opposite), false};
    for (Hatch* hatch : {&plotter.env.fill.hatch, &plotter.env.fill.crossHatch}) {
        if (std::exchange(hatch->inUserUnits, false))
            hatch->spacing = std::abs(plotter.vectorFromUser({hatch->spacing, 0}).x);
        if (hatch->spacing == 0)
            hatch->spacing = plotter.getDiagonal() / 100;
    }
    plotter.env.config.scaling.reset();
}

std::optional<Scaling> readScaling(CScanner& scanner) {
    const std::optional<Point> xRange = scanner.readPoint(), yRange = scanner.readPoint();
    if (!xRange || !yRange)
        return std::nullopt;
    Scaling given{Scaling::eType(std::clamp(scanner.readInt().value_or(0), 0, int32_t(Scaling::eType::pointFactor))),
                  {xRange->x, yRange->x},
                  {xRange->y, yRange->y}};
    if (given.type == Scaling::eType::isotropic && !scanner.atEnd()) {
        const std::optional<Point> slack = scanner.readPoint();
        if (!slack)
            return std::nullopt;
        given.slack = clampPercentages(*slack);
    }
    const Point extent = given.maximumOrFactor - (given.type == Scaling::eType::pointFactor ? Point{} : given.minimum);
    if (std::abs(extent.x) < tolerance || std::abs(extent.y) < tolerance)
        return std::nullopt;
    return given;
}

void scale(CPlotter& plotter) {
    if (plotter.scanner.atEnd())
        endScaling(plotter);
    else if (const std::optional<Scaling> given = readScaling(plotter.scanner))
        plotter.env.config.scaling = given;
    plotter.updateCoordinates();
}

void mergeControl(CPlotter& plotter) {
    constexpr int32_t off = 0, on = 1, ropMerge = 168;
    uint8_t& code = plotter.context.mpe().print_model.mode.code;
    const std::optional<int32_t> mode = plotter.scanner.readInt16();
    const int32_t given = plotter.scanner.readInt().value_or(ropMerge);
    if (mode == on && (given < 0 || given > UINT8_MAX))
        pcl5_refuse(plotter.context, "Invalid rop code.");
    else if (mode == off)
        code = ropSourceOrPaint;
    else if (mode == on)
        code = uint8_t(given);
}

void beginPlot(CPlotter& plotter) { plotter.context.awaitsAdvance = true; }

// In a plotter's job, this alone leads to the next page. A printer's page may go on in PCL, which also ends it. Some
// plots have nothing behind this.
void advancePage(CPlotter& plotter) {
    plotter.context.awaitsEnd = plotter.context.awaitsAdvance = false;
    plotter.endsPage = plotter.context.config.startsInHpgl2 && !plotter.context.macros.isRunning();
}

// The job's header chooses the sheet, whatever the plot asks for here. Its length lies along x. Drivers ask before each
// page, also where only a raster image follows, which lies on the sheet as it is.
void plotSize(CPlotter& plotter) {
    constexpr double slack = 0.01; // Drivers round to their own steps.
    const PageFormat& format = plotter.context.page().format;
    const double width = format.getLogicalWidth() + 2 * format.offset, height = format.getLogicalLength();
    const auto isLonger = [](std::optional<double> given, double side) {
        return given.value_or(0) * unitsPerInch / plotterUnitsPerInch > side * (1 + slack);
    };
    const std::optional<double> x = plotter.scanner.readNumber(), y = plotter.scanner.readNumber();
    plotter.state.asksForLargerSheet = isLonger(x, width) || isLonger(y, height);
    plotter.state.plotSize.reset();
    if (x && y)
        plotter.state.plotSize = {*y * 72 / plotterUnitsPerInch, *x * 72 / plotterUnitsPerInch};
}

// Serves commands of a plotter's machinery. They have rows because drivers leave out semicolons: of "ECRO90" the C
// would otherwise begin the next command.
void ignore(CPlotter&) {}

} // namespace

void hpgl2_initialize(PCL5Context& context) {
    HPGL2Environment& env = context.mpe().hpgl2_info;
    env.config.quarterTurns = 0;
    env.colorRange = {};
    env.relativeWidths = false;
    env.penDown = false;
    context.state.hpgl2_state.isLost = false;
    hpgl2_reset_for_picture_frame(context);
    setDefaults(context);
}

void hpgl2_reset_for_picture_frame(PCL5Context& context) {
    setDefaultScalingPoints(context.mpe());
    context.mpe().hpgl2_info.config.window.reset();
    HPGL2PrintState& state = context.state.hpgl2_state;
    state.pen = state.carriageReturnPoint = {};
    state.polygon = {};
}

HPGL2Commands getConfigCommands() {
    constexpr int withoutEffect = inPolygon | whenLost | keepsDot | continuesLine;
    static constexpr HPGL2OpEntry rows[] = {
        {"BP", withoutEffect, beginPlot},
        {"CO", withoutEffect, comment},
        {"DF", inPolygon | whenLost, defaultValues},
        {"EC", withoutEffect, ignore}, // enable cutter
        {"FR", withoutEffect, ignore}, // frame advance
        {"IN", inPolygon | whenLost, initialize},
        {"IP", whenLost, inputP1P2},
        {"IR", whenLost, inputRelativeP1P2},
        {"IW", whenLost, inputWindow},
        {"MC", whenLost, mergeControl},
        {"MG", withoutEffect, ignore}, // message
        {"MT", withoutEffect, ignore}, // media type
        {"NR", withoutEffect, ignore}, // not ready
        {"PG", whenLost, advancePage},
        {"PP", whenLost, ignore}, // pixel placement: marks lie on the output's pixels
        {"PS", whenLost, plotSize},
        {"QL", withoutEffect, ignore}, // quality level
        {"RO", whenLost, rotate},
        {"RP", withoutEffect, ignore}, // replot
        {"SC", whenLost, scale},
        {"ST", withoutEffect, ignore}, // sort
        {"VS", withoutEffect, ignore}, // velocity select
    };
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
