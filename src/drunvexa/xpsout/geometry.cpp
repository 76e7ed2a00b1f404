/*
 * Turns path geometries into XPS markup, either as the compact text of an attribute or as nested
 * elements. A geometry comes as a list of points, as compact data or as figures with segments, and
 * the attribute writer feeds each of these to one CPathText, which places letters and blanks.
 * Callers have to ask canAbbreviateGeometry first, since the attribute would lose unfilled figures
 * and unstroked segments, which the element form keeps. The attribute holds points that are
 * already transformed, while the element carries the matrix beside untouched points.
 */
#include "drunvexa/xpsout/geometry.h"

#include "common/support/xmlwriter.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/geometry/domgeometry.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

const char* textOf(bool value) { return value ? "true" : "false"; }

bool draws(eElementKind kind) { return kind != eMoveTo && kind != eClosePath && kind != eEndPath; }

// The text of an attribute that holds commands and points, with a blank between any two.
class CPathText {
public:
    // The attribute stays open for as long as the object lives, so it has to go out of scope
    // before another attribute or the end of the element is written.
    CPathText(CXMLWriter& xml, std::string_view attribute) : m_xml(xml) { xml.startAttribute(attribute); }
    ~CPathText() { m_xml.endAttribute(); }

    // One that draws goes on from the same one before it.
    void command(char letter) {
        // A point that is closed at once is a dot under round caps. MuPDF 1.21 sees it only as a line without length.
        if (letter == 'Z' && m_command == 'M') {
            // A move to 5,5 and a close give "M 5,5 L 5,5 Z".
            command('L');
            point(m_last);
        }
        // Lines to 1,1 and 2,2 become "L 1,1 2,2". M is repeated, because further points after an
        // M would be read as lines, and Z has no points that could go on.
        if (letter != m_command || letter == 'M' || letter == 'Z')
            word({&letter, 1});
        m_command = letter;
    }
    void word(std::string_view text) {
        separate();
        m_xml.appendText(text);
    }
    void point(const Point& point) {
        separate();
        m_last = point;
        m_xml.appendNumber(point.x);
        m_xml.appendText(",");
        m_xml.appendNumber(point.y);
    }
    // Radii of 10,5 without rotation, as the small clockwise arc to 20,20, give "A 10,5 0 0 1
    // 20,20".
    void arc(const Point& radii, double rotation, bool large, bool clockwise, const Point& end) {
        command('A');
        point(radii);
        separate();
        m_xml.appendNumber(rotation);
        word(large ? "1" : "0");
        word(clockwise ? "1" : "0");
        point(end);
    }
    // A word such as F1 leaves this false, since the letter is set by command alone.
    bool hasCommands() const { return m_command != 0; }

private:
    void separate() {
        if (std::exchange(m_started, true))
            m_xml.appendText(" ");
    }

    CXMLWriter& m_xml;
    Point m_last{};
    char m_command = 0;
    bool m_started = false;
};

// There is a row for each of the three kinds of segment that are lists of points.
struct CPolySegment {
    char command;
    const char* element;
    const IDOMPathSegment::Points& points;
};

CPolySegment describe(const IDOMPathSegment& segment) {
    switch (segment.getSegmentType()) {
    case eSegmentPolyLine:
        return {'L', "PolyLineSegment", static_cast<const IDOMPolyLineSegment&>(segment).getPoints()};
    case eSegmentPolyBezier:
        return {'C', "PolyBezierSegment", static_cast<const IDOMPolyBezierSegment&>(segment).getPoints()};
    default:
        // An arc would end up here and be cast to the wrong type, so callers have to sort arcs out
        // first.
        return {'Q', "PolyQuadraticBezierSegment",
                static_cast<const IDOMPolyQuadraticBezierSegment&>(segment).getPoints()};
    }
}

// The list must be one that simplifyPointsList has checked. Arcs can't be mapped, so there must be none under a
// transform.
void abbreviateElements(CPathText& text, const CDOMPointsList& elements, const Matrix& transform, bool dropEmpty) {
    const uint32_t count = elements.size();
    for (uint32_t i = 0; i < count && elements.kind(i) != eEndPath; ++i) {
        const eElementKind kind = elements.kind(i);
        // A move is dropped if nothing is drawn from it. For M Z M L the index steps over the Z as
        // well, and the text starts at the second M; otherwise the Z would close a figure that was
        // never begun.
        if (kind == eMoveTo && dropEmpty && (i + 1 == count || !draws(elements.kind(i + 1)))) {
            i += i + 1 < count && elements.kind(i + 1) == eClosePath;
        } else if (kind == eClosePath) {
            text.command('Z');
        } else if (kind == eArcTo) {
            // An arc takes three entries: the radii, then rotation and flags as x and y, then the
            // end point.
            const auto flags = int(elements.point(i + 1).y);
            text.arc(elements.point(i), elements.point(i + 1).x, flags & arcLarge, flags & arcClockwise,
                     elements.point(i + 2));
            i += 2;
        } else {
            // The letters stand in the order of the values of eElementKind; arcs and the end of
            // the path are caught before. A curve has an entry for each of its points, and command
            // writes the letter once for the run.
            text.command("MZLCQ"[kind]);
            text.point(transform.map(elements.point(i)));
        }
    }
}

// Only a figure without arcs may have a transform.
void abbreviateFigure(CPathText& text, const IDOMPathFigure& figure, const Matrix& transform) {
    text.command('M');
    text.point(transform.map(figure.getStartPoint()));
    for (const shared_ptr<IDOMPathSegment>& segment : figure.getSegments()) {
        // The values of an arc go out unmapped, which is why canAbbreviateGeometry refuses figures
        // with arcs under a transform.
        if (segment->getSegmentType() == eSegmentArc) {
            const auto& arc = static_cast<const IDOMArcSegment&>(*segment);
            text.arc({arc.getXRadius(), arc.getYRadius()}, arc.getRotationAngle(), arc.isLargeArc(),
                     arc.getSweepDirection() == eSweepClockwise, arc.getPoint());
            continue;
        }
        const CPolySegment poly = describe(*segment);
        for (const Point& point : poly.points) {
            text.command(poly.command);
            text.point(transform.map(point));
        }
    }
    if (figure.isClosed())
        text.command('Z');
}

void writeSegment(CXMLWriter& xml, const IDOMPathSegment& segment) {
    if (segment.getSegmentType() == eSegmentArc) {
        const auto& arc = static_cast<const IDOMArcSegment&>(segment);
        xml.startElement("ArcSegment");
        xml.attribute("Size", {arc.getXRadius(), arc.getYRadius()});
        xml.attribute("RotationAngle", arc.getRotationAngle());
        xml.attribute("IsLargeArc", textOf(arc.isLargeArc()));
        xml.attribute("SweepDirection", arc.getSweepDirection() == eSweepClockwise ? "Clockwise" : "Counterclockwise");
        xml.attribute("Point", {arc.getPoint().x, arc.getPoint().y});
    } else {
        const CPolySegment poly = describe(segment);
        // This has to come before the element is started, or it would be left open.
        if (poly.points.empty())
            return;
        xml.startElement(poly.element);
        // The text ends with this block, so that IsStroked becomes an attribute of its own.
        CPathText text(xml, "Points");
        for (const Point& point : poly.points)
            text.point(point);
    }
    xml.attribute("IsStroked", textOf(segment.isStroked()));
    xml.endElement();
}

} // namespace

bool canAbbreviateGeometry(const IDOMPathGeometry& geometry) {
    if (const auto list = getPointsList(geometry)) {
        // Moves and the end have no stroke, so their flags aren't looked at. Arcs under a
        // transform are no obstacle in a list, for writeGeometryAttribute tells simplifyPointsList
        // whether there is one.
        for (uint32_t i = 0; i < list->elements.size(); ++i)
            if (const eElementKind kind = list->elements.kind(i);
                kind != eMoveTo && kind != eEndPath && !list->elements.flag(i))
                return false;
        return true;
    }
    if (geometry.isCompact())
        return true;
    const bool isMoved = !(geometry.getTransform() == Matrix());
    return std::ranges::all_of(geometry.getFigures(), [isMoved](const auto& figure) {
        return figure->isFilled() && std::ranges::all_of(figure->getSegments(), [isMoved](const auto& segment) {
                   return segment->isStroked() && (!isMoved || segment->getSegmentType() != eSegmentArc);
               });
    });
}

bool hasSegments(const IDOMPathGeometry& geometry, bool pointsCount) {
    if (const auto list = getPointsList(geometry)) {
        // With pointsCount a lone move counts too, unless the list drops empty figures, as
        // abbreviateElements then leaves it out of the text.
        for (uint32_t i = 0; i < list->elements.size(); ++i)
            if (const eElementKind kind = list->elements.kind(i);
                draws(kind) || (kind == eMoveTo && pointsCount && !list->dropEmptyFigures))
                return true;
        return false;
    }
    return geometry.isCompact() || std::ranges::any_of(geometry.getFigures(), [&](const auto& figure) {
               return pointsCount || figure->getNumSegments() > 0;
           });
}

void writeGeometryAttribute(CXMLWriter& xml, std::string_view name, const IDOMPathGeometry& geometry) {
    CPathText text(xml, name);
    // Even-odd is the default of the syntax, so only the other rule is named, and it has to come
    // first.
    if (geometry.getFillRule() == eFillNonZero)
        text.word("F1");
    // The syntax has no place for a matrix, so it is worked into the points.
    const Matrix transform = geometry.getTransform();
    if (const auto list = getPointsList(geometry)) {
        const bool isMoved = !(transform == Matrix());
        abbreviateElements(text, simplifyPointsList(list->elements, isMoved, false), transform, list->dropEmptyFigures);
    } else if (geometry.isCompact()) {
        abbreviateElements(text, getSimpleElements(geometry, false), transform, false);
    } else {
        for (const shared_ptr<IDOMPathFigure>& figure : geometry.getFigures())
            abbreviateFigure(text, *figure, transform);
    }
    // An empty clip hides everything. The format wants a figure, though MuPDF 1.21 and libgxps 0.3 do without.
    if (!text.hasCommands())
        text.word("M 0,0 L 0,0 Z");
}

void writeGeometryProperty(CXMLWriter& xml, std::string_view name, const IDOMPathGeometry& geometry) {
    xml.startElement(name);
    xml.startElement("PathGeometry");
    xml.attribute("FillRule", geometry.getFillRule() == eFillEvenOdd ? "EvenOdd" : "NonZero");
    writeMatrixAttribute(xml, "Transform", geometry.getTransform());
    for (const shared_ptr<IDOMPathFigure>& figure : geometry.getFigures()) {
        // Unlike in the attribute, a figure that is just a point leaves no trace here.
        if (figure->getNumSegments() == 0)
            continue;
        xml.startElement("PathFigure");
        xml.attribute("StartPoint", {figure->getStartPoint().x, figure->getStartPoint().y});
        xml.attribute("IsClosed", textOf(figure->isClosed()));
        xml.attribute("IsFilled", textOf(figure->isFilled()));
        for (const shared_ptr<IDOMPathSegment>& segment : figure->getSegments())
            writeSegment(xml, *segment);
        xml.endElement();
    }
    xml.endElement();
    xml.endElement();
}

void writeMatrixAttribute(CXMLWriter& xml, std::string_view name, const Matrix& matrix) {
    if (!(matrix == Matrix()))
        xml.attribute(name, {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f});
}

void writeRectAttribute(CXMLWriter& xml, std::string_view name, const Rect& rect) {
    xml.attribute(name, {rect.x, rect.y, rect.width, rect.height});
}

} // namespace DrunVexa
