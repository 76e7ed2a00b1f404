// The outlines from which the appearances of annotations are made.
#pragma once

#include "dom/geometry/domgeometry.h"

#include <array>
#include <span>
#include <vector>

namespace DIZ {

// Moves the sides of a rectangle inwards. A width or height that is too small for that shrinks to 0 around its middle.
// An empty rectangle stays as it is.
Rect insetRect(Rect rect, double dx, double dy);

// Makes one figure of each list of points. The geometry has the non-zero fill rule.
shared_ptr<IDOMPathGeometry> createPolylines(IEDLClassFactory* factory, std::span<const std::vector<Point>> figures,
                                             bool closed);
shared_ptr<IDOMPathGeometry> createPolyline(IEDLClassFactory* factory, const std::vector<Point>& points);

// A quadrilateral around a piece of text, in a space whose y grows downwards.
class CTextQuad {
public:
    // The corners come as PDF files have them: upper left, upper right, lower left, lower right, or else all around.
    explicit CTextQuad(const std::array<Point, 4>& corners);

    double getLength() const { return m_length; } // The length is measured along the text.
    double getHeight() const { return m_height; }
    std::vector<Point> getOutline() const;
    // Returns the line that joins the two sides at a fraction of their height above the lower edge.
    std::vector<Point> getLineAcross(double fraction) const;
    // Returns the line that is parallel to the lower edge, at a distance above it.
    std::vector<Point> getLineAbove(double distance) const;
    // Returns a zigzag around that line, whose steps are as long as its amplitude. An amplitude of 0 gives only the
    // start point.
    std::vector<Point> getZigzagAbove(double distance, double amplitude) const;

private:
    struct Sorted {};
    CTextQuad(const std::array<Point, 4>& corners, Sorted);

    Point m_upperLeft, m_upperRight, m_lowerLeft, m_lowerRight;
    double m_length, m_height;
    Matrix m_frame; // This maps distances along the lower edge and below it into the quadrilateral's space.
};

// Makes the rectangle or ellipse that fills the box. Returns null if the box has no area.
shared_ptr<IDOMPathGeometry> createShapeInBox(IEDLClassFactory* factory, const Rect& box, bool ellipse);

} // namespace DIZ
