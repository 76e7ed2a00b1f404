// The outlines from which the appearances of annotations are made.
#pragma once

#include "dom/geometry/domgeometry.h"

#include <array>
#include <span>
#include <vector>

namespace DIZ {

// Moves the sides inwards; a side that is too short for it shrinks to its middle. An empty rectangle stays as it is.
Rect insetRect(Rect rect, double dx, double dy);

// One figure for each list of points, filled non-zero.
shared_ptr<IDOMPathGeometry> createPolylines(IEDLClassFactory* factory, std::span<const std::vector<Point>> figures,
                                             bool closed);
shared_ptr<IDOMPathGeometry> createPolyline(IEDLClassFactory* factory, const std::vector<Point>& points);

// A quadrilateral around a piece of text, in a space whose y grows downwards.
class CTextQuad {
public:
    // The corners in the order of PDF: upper left, upper right, lower left, lower right.
    explicit CTextQuad(const std::array<Point, 4>& corners);

    double getLength() const { return m_length; } // along the text
    double getHeight() const { return m_height; }
    std::vector<Point> getOutline() const;
    // The line that joins the two sides at a fraction of their height above the lower edge.
    std::vector<Point> getLineAcross(double fraction) const;
    // A line parallel to the lower edge, at a distance above it.
    std::vector<Point> getLineAbove(double distance) const;
    // The same line, swinging to both sides in steps as long as the amplitude. A flat one has no swings.
    std::vector<Point> getZigzagAbove(double distance, double amplitude) const;

private:
    Point m_upperLeft, m_upperRight, m_lowerLeft, m_lowerRight;
    double m_length, m_height;
    Matrix m_frame; // from the distances along the lower edge and below it
};

// The rectangle or ellipse that fills the box. Null when the box has no area.
shared_ptr<IDOMPathGeometry> createShapeInBox(IEDLClassFactory* factory, const Rect& box, bool ellipse);

} // namespace DIZ
