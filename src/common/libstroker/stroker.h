// The stroker turns strokes into outlines that can be filled. README.md describes how.
#pragma once

#include "dom/nodes/dompath.h"

#include <optional>

namespace DIZ {

class CDOMPointsList;

struct CStrokeStyle {
    double thickness = 1;
    double miterLimit = 10;
    double dashOffset = 0;     // Like the dashes, it is a multiple of the thickness.
    CEDLVector<double> dashes; // The line is solid unless one of them is longer than 0.
    eLineJoin lineJoin = eJoinMiter;
    eMiterStyle miterStyle = eMiterClipped;
    eLineCap startLineCap = eCapFlat;
    eLineCap endLineCap = eCapFlat;
    eLineCap dashCap = eCapFlat;
};
CStrokeStyle getStrokeStyle(const IDOMPathNode& path);

// Returns the area that the stroke paints, in the coordinates around the geometry, to be filled by the non-zero rule.
// The transform maps those coordinates to pixels and decides how finely curves are flattened. A thickness of 0 gives a
// line of one pixel. Dashes that can't be seen may be left out: a line can have millions of them far off the page. What
// can be seen is given in the coordinates around the geometry, and null means everything.
shared_ptr<IDOMPathGeometry> strokeGeometry(IEDLClassFactory* factory, IDOMPathGeometry& geometry,
                                            const Matrix& transform, const CStrokeStyle& style,
                                            const Rect* seen = nullptr);
// Tells whether no dash has a length, so that only caps show.
bool areDots(const CEDLVector<double>& dashes);
// A plain pen has the same cap at all ends of lines and dashes, and bevels the miters beyond the limit. Returns the cap
// of one that draws most of this stroke, or nothing if none does.
std::optional<eLineCap> findPenCap(const CStrokeStyle& style);
// Returns the area that the stroke paints beyond such a pen, as strokeGeometry does. Some of it lies beneath the pen's
// own line. The geometry may have no segments that aren't stroked.
shared_ptr<IDOMPathGeometry> strokeBeyondPen(IEDLClassFactory* factory, const IDOMPathGeometry& geometry,
                                             const Matrix& transform, const CStrokeStyle& style);
// Returns the parts of a line between its unstroked segments as figures of their own, which any pen can stroke. Returns
// null if there are no such segments, or if the stroke of the parts would look different.
shared_ptr<IDOMPathGeometry> cutAtGaps(IEDLClassFactory* factory, const IDOMPathGeometry& geometry,
                                       const CStrokeStyle& style);
// Returns a copy of the node that fills what this one strokes, or null when nothing is stroked. The transform maps the
// coordinates around the node to the page.
shared_ptr<IDOMPathNode> strokePathNode(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& transform,
                                        float resolution);

// Returns the thickness that makes a hairline one unit of the page thick, for formats without hairlines, such as XPS.
// Where the matrix stretches one direction more than the other, the line is thinner in the latter.
double getSolidHairlineThickness(const Matrix& toPage);
// Returns what paints such a hairline equally thick in all directions, or null if the matrix makes no difference
// or the dashes are too fine to be seen. Dashes may be left out beyond the page; if that is null, they all stay.
shared_ptr<IDOMNode> evenOutHairline(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& parentToPage,
                                     const Rect* page);

// The following two take the elements that getSimpleElements returns.
bool hasUnstrokedSegments(const CDOMPointsList& elements);
// Tells whether any subpath has lines, but none that leaves its start.
bool hasPoints(const CDOMPointsList& elements);
// Tells whether any corner is so sharp that the miter limit cuts it. Where a curve takes part in the corner, an angle
// that is wider by less than the margin (in radians) counts, too. A curve whose control point lies on its end takes
// part only if `taperingCurves` is set. Drawings are full of hairs and leaves with such tips, and their thin outlines
// would look heavier than others if they were all converted to fills.
bool strokeAffectedByMiterLimit(const IDOMPathNode& path, double curveMargin = 0, bool taperingCurves = false);

// The figures of a stroke that look the same in both miter styles, and those that don't. Either may be null.
struct CFiguresByMiterStyle {
    shared_ptr<IDOMPathGeometry> same, different;
};
CFiguresByMiterStyle sortByMiterStyle(IEDLClassFactory* factory, const IDOMPathNode& path);

} // namespace DIZ
