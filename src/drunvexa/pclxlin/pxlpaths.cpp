// The operators that build the current path: the cursor, lines, curves, arcs and whole shapes.
#include "drunvexa/pclxlin/pxlparser.h"
#include "controller/values/points.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

// Reads the points in the block of data behind the operator, one by one.
class CEmbeddedPoints {
public:
    CEmbeddedPoints(CPxlParser& parser, std::string_view closedSourceText)
        : m_stream(parser.stream()), m_littleEndian(parser.session.dataSourceLittleEndian),
          m_count(parser.attributes.takeUInt(NumberOfPoints)), m_type(parser.attributes.takeUInt(PointType)) {
        // The attributes have been taken by now, and no data has been read yet.
        if (!parser.session.dataSourceOpen)
            parser.fail(closedSourceText);
        // An unknown point type counts as no points: an empty block then draws nothing, and a
        // block with data fails as ExtraData.
        if (m_type > signedWord)
            m_count = 0;
        // A point takes two bytes or two words, so 3 points of signedWord need 12 bytes. The
        // product is made in 64 bits because a large count times 4 would overflow 32. As the
        // length must match exactly, next() never reads beyond the block.
        const uint64_t needed = uint64_t{m_count} * (m_type <= signedByte ? 2 : 4);
        if (const uint32_t length = m_stream.readEmbeddedLength(); length != needed)
            parser.fail(length > needed ? "ExtraData" : "MissingData");
    }

    uint32_t countLeft() const { return m_count; }
    Point next() {
        // Call this only while countLeft() isn't 0, since the count would wrap around to a huge
        // number.
        --m_count;
        // The x is read in a statement of its own because it comes first in the data.
        const double x = readCoordinate();
        return {x, readCoordinate()};
    }

private:
    enum : uint32_t { unsignedByte, signedByte, unsignedWord, signedWord };

    double readCoordinate() {
        switch (m_type) {
        case unsignedByte:
            return m_stream.readByte();
        case signedByte:
            return int8_t(m_stream.readByte());
        case unsignedWord:
            return m_stream.readUInt16(m_littleEndian);
        default:
            // Only signedWord gets here, since the constructor leaves no points for higher types.
            // The cast restores the sign: 0xFFFE becomes -2.
            return int16_t(m_stream.readUInt16(m_littleEndian));
        }
    }

    CPxlStream& m_stream;
    const bool m_littleEndian;
    uint32_t m_count;
    const uint32_t m_type;
};

void newPath(CPxlParser& parser) { parser.state().path.restart(); }
void closeSubPath(CPxlParser& parser) { parser.state().path.closeFigure(); }

void setCursor(CPxlParser& parser) { parser.state().path.moveTo(parser.attributes.takeXY(Cursor), parser.state().ctm); }

void setCursorRel(CPxlParser& parser) {
    parser.state().path.moveBy(parser.attributes.takeXY(Cursor), parser.state().ctm);
}

// In the relative forms each line or curve counts from the end of the one before.
template<bool relative> void linePath(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    // The relative form asks for the cursor at once and fails without one, even if no line
    // follows. The absolute form fails only at its first line.
    Point origin = relative ? state.path.getUserCurrentPoint(state.ctm) : Point{};
    const auto addLine = [&](const Point& end) {
        // The origin is kept in user units, so the transform is inverted just once. From (100,
        // 100) the relative ends (10, 0) and (0, 10) give (110, 100) and (110, 110).
        state.path.lineTo(origin + end, state.ctm);
        if (relative)
            origin = origin + end;
    };
    if (parser.attributes.has(EndPoint))
        return addLine(parser.attributes.takeXY(EndPoint));
    for (CEmbeddedPoints points(parser, "LinePath: DataSourceNotOpen"); points.countLeft();)
        addLine(points.next());
}

template<bool relative> void bezierPath(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    CPxlAttributes& attributes = parser.attributes;
    Point origin = relative ? state.path.getUserCurrentPoint(state.ctm) : Point{};
    // All three points of a relative curve count from the same origin, not from each other. From
    // (100, 100) the points (10, 0), (20, 10), (30, 10) give a curve that ends at (130, 110),
    // where the next one begins.
    const auto addCurve = [&](const std::array<Point, 3>& points) {
        state.path.curveTo(origin + points[0], origin + points[1], origin + points[2], state.ctm);
        if (relative)
            origin = origin + points[2];
    };
    // ControlPoint1 selects the form with a single curve in the attributes; the other two points
    // are then required. Without it, the curves come from the data.
    if (attributes.has(ControlPoint1)) {
        parser.require(ControlPoint2, "MissingAttribute ControlPoint2");
        parser.require(EndPoint, "MissingAttribute EndPoint");
        return addCurve(
            {attributes.takeXY(ControlPoint1), attributes.takeXY(ControlPoint2), attributes.takeXY(EndPoint)});
    }
    parser.require(NumberOfPoints, "IllegalAttribute");
    CEmbeddedPoints points(parser, "BezierPath : DataSourceNotOpen");
    // This is checked before the first curve, so that a wrong count leaves the path unchanged.
    if (points.countLeft() % 3)
        parser.fail("BezierPath : IllegalAttributeValue");
    // Braces evaluate their items from left to right, which keeps the points in the order of the
    // data. The arguments of a plain function call would have no such order.
    while (points.countLeft())
        addCurve({points.next(), points.next(), points.next()});
}

// ----- shapes in a box

// Holds the box of a shape with its sides in order.
struct CShapeBox {
    // The corners may come in any order: (30, 40) and (10, 20) give left 10, top 20, right 30 and
    // bottom 40, while firstCorner stays (30, 40).
    explicit CShapeBox(const CPxlBox& box)
        : firstCorner(box.first), left(std::min(box.first.x, box.second.x)), top(std::min(box.first.y, box.second.y)),
          right(std::max(box.first.x, box.second.x)), bottom(std::max(box.first.y, box.second.y)) {}

    Point getCentre() const { return {(left + right) / 2, (top + bottom) / 2}; }
    Point getRadii() const { return {(right - left) / 2, (bottom - top) / 2}; }
    // The angle for getPointOnEllipse where the line from the centre to the point crosses the ellipse.
    double getAngleTowards(const Point& point) const {
        const Point centre = getCentre(), radii = getRadii();
        // This is atan2(dy / ry, dx / rx) with both sides multiplied by the radii, so a flat box
        // causes no division by zero. With radii 20 and 10, a point at (20, 10) from the centre
        // gives 45 degrees, and getPointOnEllipse then returns about (14.1, 7.1) from the centre,
        // on the same line.
        return std::atan2((point.y - centre.y) * radii.x, (point.x - centre.x) * radii.y);
    }
    Point getPointOnEllipse(double angle) const {
        // Angle 0 is the right end of the ellipse. With y down, growing angles run clockwise.
        return getCentre() + Point{getRadii().x * std::cos(angle), getRadii().y * std::sin(angle)};
    }

    Point firstCorner; // where the cursor is left
    double left, top, right, bottom;
};

CShapeBox takeShapeBox(CPxlParser& parser, std::string_view missingText = "MissingAttribute BoundingBox") {
    parser.require(BoundingBox, missingText);
    return CShapeBox(parser.attributes.takeBox(BoundingBox));
}

// Adds a figure along the box's ellipse, all around it if both angles are the same.
void addArc(CPxlGraphicsState& state, const CShapeBox& box, double startAngle, double endAngle, bool clockwise) {
    constexpr double fullTurn = 2 * std::numbers::pi;
    // The angles may lie on both sides of the jump from pi to -pi, so a full turn is added before
    // the remainder is taken. Clockwise from 135 to -135 degrees gives -270 + 360 = 90 degrees.
    double sweep = std::fmod((clockwise ? endAngle - startAngle : startAngle - endAngle) + fullTurn, fullTurn);
    if (sweep == 0)
        sweep = fullTurn;
    // In quarters at most, the ends of a part tell its centre well.
    const int parts = int(std::ceil(sweep / (fullTurn / 4)));
    const Point start = box.getPointOnEllipse(startAngle);
    // The arc begins a figure of its own; no line joins it to the old cursor.
    state.path.moveTo(start, state.ctm);
    const double turn = clockwise ? sweep : -sweep;
    Point from = start;
    for (int part = 1; part <= parts; ++part) {
        // The last part takes endAngle itself instead of a sum with rounding errors, so the arc
        // ends just where it should, and a full ellipse meets its start.
        const double angle = part == parts ? endAngle : startAngle + turn * part / parts;
        const Point to = box.getPointOnEllipse(angle);
        state.path.arcTo(from, to, box.getRadii(), clockwise, state.ctm);
        from = to;
    }
}

void addArcBetweenPoints(CPxlParser& parser, const CShapeBox& box, bool clockwise) {
    // The two points needn't lie on the ellipse, as only their directions from the centre count.
    // If both have the same direction, addArc goes all the way around.
    parser.require(StartPoint, "MissingAttribute StartPoint");
    parser.require(EndPoint, "MissingAttribute EndPoint");
    const double startAngle = box.getAngleTowards(parser.attributes.takeXY(StartPoint));
    addArc(parser.state(), box, startAngle, box.getAngleTowards(parser.attributes.takeXY(EndPoint)), clockwise);
}

void arcPath(CPxlParser& parser) {
    constexpr uint32_t clockwise = 0, counterClockwise = 1;
    const CShapeBox box = takeShapeBox(parser);
    // Without the attribute the arc runs counterclockwise.
    const uint32_t direction = parser.attributes.takeUInt(ArcDirection, counterClockwise);
    if (direction > counterClockwise)
        parser.fail("IllegalAttributeValue in ArcDirection");
    // Unlike the closed shapes, the arc stays open and leaves the cursor at its end, so that a
    // following line continues it.
    addArcBetweenPoints(parser, box, direction == clockwise);
}

void addRectangle(CPxlGraphicsState& state, const CShapeBox& box) {
    // The sorted corners make the rectangle run down the left side first, in whatever order the
    // job gave them. The other closed shapes here run counterclockwise, too, which matters where
    // figures overlap under the non-zero rule.
    state.path.addRectangle({box.left, box.top}, {box.right, box.bottom}, state.ctm);
    state.path.moveTo(box.firstCorner, state.ctm);
}

void rectanglePath(CPxlParser& parser) { addRectangle(parser.state(), takeShapeBox(parser)); }

void roundRectanglePath(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    const CShapeBox box = takeShapeBox(parser, "RoundRectangle : MissingAttribute BoundingBox");
    parser.require(EllipseDimension, "RoundRectangle : MissingAttribute EllipseDimension");
    // The attribute holds the width and height of the whole corner ellipse. In a box from (0, 0)
    // to (100, 60), the value (20, 10) gives radii 10 and 5, and the left side runs from (0, 5) to
    // (0, 55).
    const Point diameters = parser.attributes.takeXY(EllipseDimension);
    const Point radii{diameters.x / 2, diameters.y / 2};
    if (radii.x < 0 || radii.y < 0)
        parser.fail("RoundRectangle : IllegalAttributeValue");
    const struct {
        Point from, to;
    } corners[] = {
        {{box.left, box.bottom - radii.y}, {box.left + radii.x, box.bottom}},
        {{box.right - radii.x, box.bottom}, {box.right, box.bottom - radii.y}},
        {{box.right, box.top + radii.y}, {box.right - radii.x, box.top}},
        {{box.left + radii.x, box.top}, {box.left, box.top + radii.y}},
    };
    state.path.moveTo({box.left, box.top + radii.y}, state.ctm);
    // Each line starts where the corner before ended. The last corner ends at the point of the
    // first move, so the close adds no visible side.
    for (const auto& corner : corners) {
        state.path.lineTo(corner.from, state.ctm);
        state.path.arcTo(corner.from, corner.to, radii, false, state.ctm);
    }
    state.path.closeFigure();
    state.path.moveTo(box.firstCorner, state.ctm);
}

void ellipsePath(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    const CShapeBox box = takeShapeBox(parser);
    // Equal angles give the whole ellipse.
    addArc(state, box, 0, 0, false);
    state.path.closeFigure();
    state.path.moveTo(box.firstCorner, state.ctm);
}

template<bool throughCentre> void chordOrPiePath(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    const CShapeBox box = takeShapeBox(parser);
    addArcBetweenPoints(parser, box, false);
    // The close draws the last straight side: from the centre to the start of the arc for a pie,
    // or from one end of the arc to the other for a chord.
    if (throughCentre)
        state.path.lineTo(box.getCentre(), state.ctm);
    state.path.closeFigure();
    // This must follow the close, which needs the open figure and itself sets the current point to
    // the figure's start.
    state.path.moveTo(box.firstCorner, state.ctm);
}
constexpr auto chordPath = chordOrPiePath<false>;
constexpr auto piePath = chordOrPiePath<true>;

void paintAddedShape(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    paintPath(parser);
    // With neither brush nor pen, the shape stays as the current path for the operators that
    // follow. Otherwise only the cursor remains.
    if (state.brush || state.pen)
        state.path.restart();
}

template<void (*addShape)(CPxlParser&)> void paintShape(CPxlParser& parser) {
    // The old path is dropped first, or it would be painted together with the shape.
    parser.state().path.restart();
    addShape(parser);
    paintAddedShape(parser);
}

void rectangle(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    state.path.restart();
    const CShapeBox box = takeShapeBox(parser);
    // If the mosaic takes the rectangle, no path is built. The path is empty already and the
    // cursor goes to the first corner, so what follows finds the same state as after ordinary
    // painting.
    if (state.brush &&
        parser.target.addToMosaic(state, {box.left, box.top, box.right - box.left, box.bottom - box.top}))
        return state.path.moveTo(box.firstCorner, state.ctm);
    addRectangle(state, box);
    paintAddedShape(parser);
}

} // namespace

CPxlOperators getPathOperators() {
    // No row has ePxlScanned, so the scan builds no paths. Only the cursor operators leave open
    // text open, as a driver may move the cursor between single characters.
    static constexpr CPxlOperatorInfo rows[] = {
        {ePONewPath, "NewPath", ePxlInPage | ePxlChecked, newPath},
        {ePOCloseSubPath, "CloseSubPath", ePxlInPage, closeSubPath},
        {ePOSetCursor, "SetCursor", ePxlInPage | ePxlChecked | ePxlKeepsText, setCursor},
        {ePOSetCursorRel, "SetCursorRel", ePxlInPage | ePxlChecked | ePxlKeepsText, setCursorRel},
        {ePOLinePath, "LinePath", ePxlInPage, linePath<false>},
        {ePOLineRelPath, "LineRelPath", ePxlInPage, linePath<true>},
        {ePOBezierPath, "BezierPath", ePxlInPage, bezierPath<false>},
        {ePOBezierRelPath, "BezierRelPath", ePxlInPage, bezierPath<true>},
        {ePOArcPath, "ArcPath", ePxlInPage, arcPath},
        {ePORectanglePath, "RectanglePath", ePxlInPage, rectanglePath, "RectanglePath "},
        {ePORoundRectanglePath, "RoundRectanglePath", ePxlInPage, roundRectanglePath, "RoundRectanglePath "},
        {ePOEllipsePath, "EllipsePath", ePxlInPage, ellipsePath, "EllipsePath "},
        {ePOChordPath, "ChordPath", ePxlInPage, chordPath, "ChordPath "},
        {ePOPiePath, "PiePath", ePxlInPage, piePath, "PiePath "},
        {ePORectangle, "Rectangle", ePxlInPage, rectangle},
        {ePORoundRectangle, "RoundRectangle", ePxlInPage, paintShape<roundRectanglePath>},
        {ePOEllipse, "Ellipse", ePxlInPage, paintShape<ellipsePath>},
        {ePOChord, "Chord", ePxlInPage, paintShape<chordPath>, "Chord "},
        {ePOPie, "Pie", ePxlInPage, paintShape<piePath>},
    };
    return rows;
}

} // namespace DrunVexa
