/*
 * Keeps the coordinate systems of a plot and collects pen movements into paths. Points arrive in
 * plotter units and are mapped to the device as they are added, so a path keeps its place when the
 * scaling changes later. Movements go to the polygon buffer while it is recording, and otherwise
 * to a pending line that is stroked by finishLine. The pens and the polygon buffer live in the
 * job's state, but the pending line belongs to the plotter, so it is lost unless finishLine is
 * called.
 */
#include "drunvexa/pcl5in/hpgl2/plotter.h"

#include "drunvexa/pcl5in/hpgl2/painting.h"
#include "drunvexa/pcl5in/units.h"

using DIZ::concat;

namespace DrunVexa::pcl5::hpgl2 {

namespace {

using eSubpolygon = HPGL2PolygonBuffer::eSubpolygon;

constexpr double unitsPerPlotterUnit = unitsPerInch / plotterUnitsPerInch;

// Scaling can take a point anywhere. This is beyond where the pen counts as lost, and keeps all arithmetic finite.
Point limited(const Point& point) {
    constexpr double farthest = 1e11;
    return {std::clamp(point.x, -farthest, farthest), std::clamp(point.y, -farthest, farthest)};
}

// The origin lies in the frame's corner that is the lower left one after the turn.
Matrix getPlotterToPcl(const PictureFrameInfo& frame, int32_t turns) {
    // These are the lower left, lower right, upper right and upper left corners, as y runs down
    // here. The index is the number of quarter turns and must be from 0 to 3. The negative factor
    // in the matrix below turns y upwards.
    const Point corners[] = {{0, frame.height}, {frame.width, frame.height}, {frame.width, 0}, {0, 0}};
    const Point origin = frame.anchor + corners[turns];
    return concat(rotation(90 * turns), Matrix{unitsPerPlotterUnit, 0, 0, -unitsPerPlotterUnit, origin.x, origin.y});
}

// Needs a scaling to be set. For point factors the second pair holds the factors themselves.
// Otherwise it is the far end of the user range, which is fitted between P1 and P2: a range of 100
// over 1000 units gives a factor of 10.
Matrix getScalingMatrix(const HPGL2ConfigInfo& config) {
    const Scaling& user = *config.scaling;
    const Point area = config.p2 - config.p1, range = user.maximumOrFactor - user.minimum;
    Point factors = user.maximumOrFactor;
    Point corner = config.p1;
    if (user.type != Scaling::eType::pointFactor)
        factors = {area.x / range.x, area.y / range.y};
    if (user.type == Scaling::eType::isotropic) {
        const double smaller = std::min(std::abs(factors.x), std::abs(factors.y));
        // The smaller size serves both axes, while each keeps its sign so that a mirrored axis
        // stays mirrored.
        factors = {std::copysign(smaller, factors.x), std::copysign(smaller, factors.y)};
        const Point spare = area - scaling(factors).map(range);
        // For an area of 1000 by 500 and a range of 100 by 100, the factor is 5 and 500 units are
        // spare in x. A slack of 50 percent moves the corner by 250.
        corner = corner + Point{spare.x * user.slack.x / 100, spare.y * user.slack.y / 100};
    }
    // The origin is chosen so that the user minimum falls on the corner: with a minimum of 20, a
    // factor of 10 and a corner at 0, it is -200.
    const Point origin = corner - scaling(factors).map(user.minimum);
    return {factors.x, 0, 0, factors.y, origin.x, origin.y};
}

std::shared_ptr<const Pcl5Clip> makeClip(const Point& corner, const Point& opposite, const Matrix& ctm) {
    Pcl5Clip clip;
    clip.path.rectangle(limited(corner), limited(opposite), ctm);
    return std::make_shared<const Pcl5Clip>(clip);
}

} // namespace

Matrix rotation(double degrees) {
    Matrix matrix;
    DIZ::rotateMatrix(matrix, degrees * std::numbers::pi / 180);
    return matrix;
}

Point getFrameSize(const PCL5PrintEnvironment& environment) {
    const PictureFrameInfo& frame = environment.picture_frame_info;
    const Point size{frame.width / unitsPerPlotterUnit, frame.height / unitsPerPlotterUnit};
    // An odd number of quarter turns swaps width and height.
    return environment.hpgl2_info.config.quarterTurns % 2 ? Point{size.y, size.x} : size;
}

CPlotter::CPlotter(PCL5Context& jobContext)
    : context(jobContext), env(context.mpe().hpgl2_info), state(context.state.hpgl2_state), scanner(*context.input) {
    updateCoordinates();
}

// The order matters: the clips are built with m_ctm, and a window in user units needs the new
// m_fromUser. Such a window is stored unmapped, so it follows each change of scaling.
void CPlotter::updateCoordinates() {
    const HPGL2ConfigInfo& config = env.config;
    m_fromUser = concat(config.scaling ? getScalingMatrix(config) : Matrix(), scaling(getUnitFactors()));
    m_toDevice = concat(getPlotterToPcl(context.mpe().picture_frame_info, config.quarterTurns),
                        pcl5_orientation_matrix(context));
    m_ctm = concat(m_toDevice, translation(halfPixel, halfPixel));
    m_clips = {makeClip({}, getFrameSize(context.mpe()), m_ctm)};
    if (const std::optional<SoftClipWindow>& window = config.window) {
        const Matrix toPlotter = window->inUserUnits ? m_fromUser : Matrix();
        m_clips.push_back(makeClip(toPlotter.map(window->corner), toPlotter.map(window->opposite), m_ctm));
    }
}

Point CPlotter::getPlotSizeFactors() const {
    const PictureFrameInfo& frame = context.mpe().picture_frame_info;
    // A plot size that hasn't been stated leaves its axis at 1. A frame twice as wide as the
    // stated plot gives 2.
    const Point factors{frame.plotWidth > 0 ? frame.width / frame.plotWidth : 1,
                        frame.plotHeight > 0 ? frame.height / frame.plotHeight : 1};
    return env.config.quarterTurns % 2 ? Point{factors.y, factors.x} : factors;
}

Point CPlotter::getUnitFactors() const {
    const std::optional<Scaling>& user = env.config.scaling;
    return user && user->type != Scaling::eType::pointFactor ? Point{1, 1} : getPlotSizeFactors();
}

double CPlotter::getDiagonal() const {
    const Point diagonal = env.config.p2 - env.config.p1;
    return std::hypot(diagonal.x, diagonal.y);
}

// The path that a drawn segment is to be added to.
CPcl5Path& CPlotter::continueFigure() {
    if (HPGL2PolygonBuffer& polygon = state.polygon; polygon.isRecording) {
        // Only a curve can get here with no subpolygon begun, as plotInPolygon begins one itself.
        // It then starts at the polygon's pen.
        if (std::exchange(polygon.subpolygon, eSubpolygon::hasEdges) == eSubpolygon::none)
            polygon.path.moveTo(polygon.pen, m_ctm);
        return polygon.path;
    }
    if (!std::exchange(m_figureOpen, true))
        m_line.moveTo(state.pen, m_ctm);
    return m_line;
}

// A line that has come back to its start is joined there.
void CPlotter::endFigureOfLine() {
    // The flag is cleared even if the line hasn't come back to its start, so the next segment
    // begins with a move.
    if (std::exchange(m_figureOpen, false) && m_line.isAtSubpathStart())
        m_line.closePath();
}

void CPlotter::plotTo(const Point& point, bool penDown) {
    const Point end = limited(point);
    if (state.polygon.isRecording)
        return plotInPolygon(end, penDown);
    if (penDown)
        continueFigure().lineTo(end, m_ctm);
    else
        endFigureOfLine();
    state.pen = end;
}

// With the pen up, an edge bounds the fill and isn't stroked. But before the first edge, and after an outline that has
// come back to its start, such a move only says where the next one begins.
void CPlotter::plotInPolygon(const Point& point, bool penDown) {
    HPGL2PolygonBuffer& polygon = state.polygon;
    if (!penDown && polygon.subpolygon == eSubpolygon::hasEdges && polygon.path.isAtSubpathStart())
        closeFigure(true);
    // The first point of a subpolygon is a move even with the pen down. Further moves with the pen
    // up merely replace it until there is an edge.
    if (polygon.subpolygon == eSubpolygon::none || (!penDown && polygon.subpolygon == eSubpolygon::started)) {
        polygon.path.moveTo(point, m_ctm);
        polygon.subpolygon = eSubpolygon::started;
    } else if (penDown) {
        continueFigure().lineTo(point, m_ctm);
    } else {
        polygon.path.hiddenLineTo(point, m_ctm);
    }
    polygon.pen = point;
}

void CPlotter::curveTo(const Point& control1, const Point& control2, const Point& end, bool penDown) {
    // With the pen up only the end counts. In polygon mode that makes a straight hidden edge.
    if (!penDown)
        return plotTo(end, false);
    continueFigure().curveTo(limited(control1), limited(control2), limited(end), m_ctm);
    (state.polygon.isRecording ? state.polygon.pen : state.pen) = limited(end);
}

void CPlotter::closeFigure(bool penDown) {
    HPGL2PolygonBuffer& polygon = state.polygon;
    if (!polygon.isRecording) {
        if (std::exchange(m_figureOpen, false))
            m_line.closePath();
    } else if (std::exchange(polygon.subpolygon, eSubpolygon::none) == eSubpolygon::hasEdges) {
        polygon.path.closePath(penDown);
        polygon.pen = polygon.path.getCurrentPoint(m_ctm);
    }
}

void CPlotter::finishLine() {
    endFigureOfLine();
    // The exchange leaves an empty line behind, so the same segments can't be stroked twice.
    if (m_line.hasCurrentPoint())
        strokeWithPen(*this, std::exchange(m_line, {}));
}

void CPlotter::beginPolygon() {
    state.polygon = {.path = {}, .isRecording = true, .pen = {}, .penWasDown = env.penDown};
    // The ordinary pen isn't moved while recording. It gives the first point here, and it is still
    // in place when the polygon ends.
    plotInPolygon(state.pen, false);
}

void CPlotter::endPolygon(bool penDown) {
    // This must come before recording is switched off, or it would close the pending line instead.
    closeFigure(penDown);
    state.polygon.isRecording = false;
}

} // namespace DrunVexa::pcl5::hpgl2
