/*
 * Records drawing calls as a flat list of elements with absolute points and wraps that list into a
 * path geometry. Path text takes the same way: the parser reads one command after another and
 * turns each drawing command into a call on a builder, whose current point it also uses to work
 * out horizontal and vertical lines and smooth curves. A move has to come before anything else is
 * drawn, because the current point starts with it. Of the two functions that read text, one throws
 * when the text is bad and the other returns null.
 */
#include "dom/geometry/domgeometrybuilder.h"

#include "dom/domclassid.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/domregister.h"

#include "common/support/xmlattributes.h"
#include "controller/edlerror.h"

#include <cstring>
#include <utility>

namespace DIZ {

// A line, move or close takes one element, a quadratic curve two, a cubic curve or an arc three in
// a row. Whoever reads the list relies on these counts.
class CDOMPathGeometryBuilder : public IDOMPathGeometryBuilder {
public:
    const CClassID& getClassID() const override { return classid::CDOMPathGeometryBuilder; }
    // The subpath's start isn't reset, but it can't be read before the next move sets it, as
    // m_hasCurrent is false until then.
    bool init(CClassParams*) override {
        m_elements.clear();
        m_hasCurrent = false;
        m_current = {};
        return true;
    }
    // The clone is another builder, with nothing recorded.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy = factory ? factory->createObject(getClassID()) : nullptr;
        return copy && copy->init(nullptr);
    }

    // A move right behind another one overwrites it, so no empty subpath is left. A relative one
    // still counts from the move it replaces: 1,1 and then 2,0 gives a single move to 3,1.
    void moveTo(const Point& point, bool absolute) override {
        Point target = absolute ? point : fromCurrent(point);
        if (uint32_t count = m_elements.size(); count && m_elements.kind(count - 1) == eMoveTo)
            m_elements.setPoint(count - 1, target);
        else
            m_elements.append(eMoveTo, true, target);
        m_start = m_current = target;
        m_hasCurrent = true;
    }
    void lineTo(const Point& point, bool absolute, bool stroked) override {
        draw(eLineTo, stroked, {resolve(point, absolute)});
    }
    void curveTo(const Point& control1, const Point& control2, const Point& end, bool absolute, bool stroked) override {
        // All three points are resolved before draw changes the current point, so relative ones
        // count from the start of the curve, not from each other.
        draw(eCurveTo, stroked, {resolve(control1, absolute), resolve(control2, absolute), resolve(end, absolute)});
    }
    void quadTo(const Point& control, const Point& end, bool absolute, bool stroked) override {
        draw(eQuadTo, stroked, {resolve(control, absolute), resolve(end, absolute)});
    }
    void arcTo(const Point& radii, double rotationAngle, bool largeArc, eSweepDirection sweepDirection,
               const Point& end, bool absolute, bool stroked) override {
        // The flags travel as a double in the y of the second point, next to the rotation. The
        // radii are lengths, so they are never moved by the current point.
        int flags = (largeArc ? arcLarge : 0) | (sweepDirection == eSweepClockwise ? arcClockwise : 0);
        draw(eArcTo, stroked, {radii, {rotationAngle, double(flags)}, resolve(end, absolute)});
    }
    void close(bool closeFigure) override {
        // Called only for its error: without a move the list is empty, and there would be no last
        // element to look at.
        resolve({}, true);
        if (m_elements.kind(m_elements.size() - 1) != eClosePath) {
            // A second close in a row is dropped, even if its flag differs. What is drawn next
            // without a move begins at m_start.
            m_elements.append(eClosePath, closeFigure, m_start);
            m_current = m_start;
        }
    }

    shared_ptr<IDOMPathGeometry> createGeometry(IEDLClassFactory* factory, eFillRule fillRule, bool dropEmptyFigures,
                                                const Matrix& transform) override {
        return makeGeometry(factory, m_elements, fillRule, dropEmptyFigures, transform);
    }
    // Hands the elements over without a copy, which leaves the builder empty.
    shared_ptr<IDOMPathGeometry> takeGeometry(IEDLClassFactory* factory, eFillRule fillRule, const Matrix& transform) {
        // The current point isn't reset here. Both callers let their builder go right afterwards.
        return makeGeometry(factory, std::move(m_elements), fillRule, false, transform);
    }
    Point getLastSubpathStart() const override {
        if (!m_hasCurrent)
            throwError(errBadPath, "Failed to get last subpath start point");
        return m_start;
    }

    const Point& getCurrent() const { return m_current; }
    bool hasCurrent() const { return m_hasCurrent; }
    void reserve(uint32_t elements) { m_elements.reserve(elements); }

private:
    static shared_ptr<IDOMPathGeometry> makeGeometry(IEDLClassFactory* factory, CDOMPointsList elements,
                                                     eFillRule fillRule, bool dropEmptyFigures,
                                                     const Matrix& transform) {
        if (!factory)
            throwError(errBadArguments);
        CDOMPointsListPathGeometryData data;
        data.transform = transform;
        data.factory = factory;
        // The elements came by value, so the end mark goes into this geometry's list and never
        // into one that a builder still draws on.
        elements.reserve(elements.size() + 1);
        elements.append(eEndPath, true, {});
        data.elements = std::move(elements);
        data.fillRule = fillRule;
        data.dropEmptyFigures = dropEmptyFigures;
        return createPointsListGeometry(data);
    }
    Point fromCurrent(const Point& offset) const {
        if (!m_hasCurrent)
            throwError(errUndefined);
        return {m_current.x + offset.x, m_current.y + offset.y};
    }
    // Drawing needs a current point even for absolute points.
    Point resolve(const Point& point, bool absolute) const {
        Point moved = fromCurrent(point);
        return absolute ? point : moved;
    }
    void draw(eElementKind kind, bool stroked, std::initializer_list<Point> points) {
        for (const Point& point : points)
            m_elements.append(kind, stroked, point);
        // The end point comes last in each kind, and the list of points must not be empty.
        m_current = points.end()[-1];
    }

    CDOMPointsList m_elements;
    Point m_current, m_start; // The last subpath begins at m_start.
    bool m_hasCurrent = false;
};

shared_ptr<IDOMPathGeometryBuilder> IDOMPathGeometryBuilder::create() {
    return new CRCObjectSingle<CDOMPathGeometryBuilder>;
}

namespace {

[[noreturn]] void throwBadText() { throwError(errBadPath, "Failed to create geometry from abbreviated string"); }

// Reads XPS's path syntax into a builder.
class PathTextParser {
public:
    // The characters per point are only an estimate for the first allocation: 120 characters
    // reserve room for 14 elements. The text must outlive the parser, which keeps a pointer into
    // it.
    PathTextParser(const char* text, CDOMPathGeometryBuilder& path) : m_next(text), m_path(path) {
        constexpr size_t charactersPerPoint = 12;
        path.reserve(uint32_t(std::strlen(text) / charactersPerPoint + 4));
    }

    // In a page's markup the first move may be relative: to the origin.
    void startAtOrigin() { m_startsAtOrigin = true; }

    // Returns the fill rule.
    eFillRule parse(bool allowFillRule) {
        skipSpace();
        for (char previous = 0; *m_next; skipSpace()) {
            char command = *m_next;
            if (std::strchr("FMmLlHhVvCcSsQqAaZz", command)) {
                ++m_next;
                skipSpace();
            } else if (previous && previous != 'Z' && previous != 'z') {
                command = previous; // it takes further numbers
            } else {
                throwBadText();
            }
            // F may only come first. Digits left over behind its flag repeat the F and fail here
            // too.
            if (command == 'F' && (previous || !allowFillRule))
                throwBadText();
            run(command);
            previous = command;
        }
        return m_fillRule;
    }

private:
    void run(char command) {
        bool absolute = command < 'a', curve = false;
        Point current = m_path.getCurrent(), control1, control2;
        switch (command & ~0x20) {
        case 'F':
            m_fillRule = readFlag() ? eFillNonZero : eFillEvenOdd;
            break;
        case 'M':
            m_path.moveTo(readPoint(), absolute || (m_startsAtOrigin && !m_path.hasCurrent()));
            break;
        case 'L':
            m_path.lineTo(readPoint(), absolute, true);
            break;
        case 'H':
            // A relative line leaves the other coordinate at offset 0; an absolute one has to
            // repeat the current value.
            m_path.lineTo({readNumber(), absolute ? current.y : 0}, absolute, true);
            break;
        case 'V':
            m_path.lineTo({absolute ? current.x : 0, readNumber()}, absolute, true);
            break;
        case 'C':
        case 'S': {
            // For relative curves curveTo adds the current point again, so it is taken off the
            // computed control points here. With the current point 4,1 and the last control point
            // 3,2 the mirror image is 5,0, passed on as 1,-1.
            Point origin = absolute ? Point() : current;
            if (command == 'C' || command == 'c')
                control1 = readPoint();
            else if (m_lastWasCubic) // the mirror image of the last control point
                control1 = {2 * current.x - m_control.x - origin.x, 2 * current.y - m_control.y - origin.y};
            else
                control1 = {current.x - origin.x, current.y - origin.y};
            // Read in a statement of its own, because the order in which the arguments of a call
            // are evaluated isn't fixed.
            control2 = readPoint();
            m_path.curveTo(control1, control2, readPoint(), absolute, true);
            m_control = {origin.x + control2.x, origin.y + control2.y};
            curve = true;
            break;
        }
        case 'Q':
            control1 = readPoint();
            m_path.quadTo(control1, readPoint(), absolute, true);
            break;
        case 'A': {
            Point radii = readPoint();
            if (radii.x < 0 || radii.y < 0)
                throwBadText();
            double rotation = readNumber();
            bool large = readFlag(), clockwise = readFlag();
            m_path.arcTo(radii, rotation, large, clockwise ? eSweepClockwise : eSweepCounterclockwise, readPoint(),
                         absolute, true);
            break;
        }
        case 'Z':
            m_path.close(true);
            break;
        }
        // Any other command in between resets this, so S mirrors only a control point that comes
        // directly from C or S.
        m_lastWasCubic = curve;
    }

    void skipSpace() { skip_white_space(m_next); }
    double readNumber() {
        double value = 0;
        if (!read_number(m_next, value))
            throwError(errBadPath, "Failed to convert coordinate");
        skipSpace();
        return value;
    }
    Point readPoint() {
        skipSpace();
        double x = readNumber();
        // The comma is required, though space may stand on either side of it.
        if (*m_next != ',')
            throwError(errBadPath, "Failed to convert point");
        ++m_next;
        skipSpace();
        return {x, readNumber()};
    }
    bool readFlag() {
        if (*m_next != '0' && *m_next != '1')
            throwBadText();
        // Takes a single character, so flags may stand together: "10" is a 1 and a 0.
        bool flag = *m_next++ == '1';
        skipSpace();
        return flag;
    }

    const char* m_next;
    CDOMPathGeometryBuilder& m_path;
    Point m_control; // This is the second control point of the last cubic curve.
    bool m_lastWasCubic = false;
    bool m_startsAtOrigin = false;
    eFillRule m_fillRule = eFillEvenOdd;
};

} // namespace

shared_ptr<IDOMPathGeometry> IDOMPathGeometry::createFromAbbreviatedString(IEDLClassFactory* factory,
                                                                           const CEDLString& text,
                                                                           const Matrix& transform) {
    if (!factory)
        throwError(errBadArguments);
    CRCObjectSingle<CDOMPathGeometryBuilder> builder;
    eFillRule fillRule = PathTextParser(text.c_str(), builder).parse(true);
    return builder.takeGeometry(factory, fillRule, transform);
}

shared_ptr<IDOMPathGeometry> convert_abbreviated_geometry_str(IEDLClassFactory* factory, const char* text,
                                                              bool allowFillRule) try {
    // Text that can't be read, or that draws before its first move, ends in the handler and gives
    // null. Other errors go on to the caller, such as the one for a null factory.
    CRCObjectSingle<CDOMPathGeometryBuilder> builder;
    PathTextParser parser(text, builder);
    parser.startAtOrigin();
    const eFillRule fillRule = parser.parse(allowFillRule);
    return builder.takeGeometry(factory, fillRule, Matrix());
} catch (const IEDLError& error) {
    if (error.getErrorCode() != errBadPath && error.getErrorCode() != errUndefined)
        throw;
    return nullptr;
}

CDOMClasses geometryBuilderClasses() {
    static constexpr CClassRow rows[] = {{classid::CDOMPathGeometryBuilder, createClass<CDOMPathGeometryBuilder>}};
    return rows;
}

} // namespace DIZ
