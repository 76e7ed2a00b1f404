// This converts between the page model's space (1/96 inch from the media box's top left corner, y downwards) and a PDF
// page's own.
#pragma once

#include "common/pdfobjects/pdfobject.h"
#include "controller/values/geometry.h"

#include <span>
#include <vector>

namespace DrunVexa {

struct CPDFPageSpace {
    DIZ::Rect mediaBox;  // It is in the page's own space, with y upwards.
    double userUnit = 1; // One unit of that space is this many points. It must be above 0.

    // Takes a media box that is given in points. A unit of 0 or less throws errBadArguments.
    static CPDFPageSpace ofBoxInPoints(const DIZ::Rect& mediaBox, double userUnit);

    double toPdfLength(double length) const { return length / userUnit * 72 / 96; }
    DIZ::Point toPdfPoint(DIZ::Point point) const {
        return {mediaBox.x + toPdfLength(point.x), mediaBox.y + mediaBox.height - toPdfLength(point.y)};
    }
    // An empty rectangle stays empty, in both directions.
    DIZ::Rect toPdfRect(const DIZ::Rect& rect) const {
        if (rect.isEmpty())
            return {0, 0, -1, -1};
        const DIZ::Point corner = toPdfPoint({rect.x, rect.y + rect.height});
        return {corner.x, corner.y, toPdfLength(rect.width), toPdfLength(rect.height)};
    }

    double fromPdfLength(double length) const { return length * userUnit * 96 / 72; }
    DIZ::Point fromPdfPoint(DIZ::Point point) const {
        return {fromPdfLength(point.x - mediaBox.x), fromPdfLength(mediaBox.y + mediaBox.height - point.y)};
    }

    // These convert between the numbers of PDF arrays and the page model's places. They are in
    // pdfdoc/annotations/annotationvalues.cpp.
    DIZ::Rect makeRect(std::span<const double, 4> corners) const; // It takes any two opposite corners.
    shared_ptr<IPDFArray> makeRectArray(const DIZ::Rect& rect) const;
    // The points count from the given origin. A last number without a partner is ignored.
    std::vector<DIZ::Point> makePoints(std::span<const double> numbers, const DIZ::Point& origin = {}) const;
    shared_ptr<IPDFArray> makePointArray(std::span<const DIZ::Point> points, const DIZ::Point& origin = {}) const;
};

} // namespace DrunVexa
