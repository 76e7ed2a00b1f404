// Strokes as filled outlines.
#pragma once

#include "dom/nodes/dompath.h"

namespace DIZ {

struct CStrokeStyle {
    double thickness = 1;
    double miterLimit = 10;
    double dashOffset = 0;     // like the dashes: in thicknesses
    CEDLVector<double> dashes; // solid unless one of them is longer than 0
    eLineJoin lineJoin = eJoinMiter;
    eMiterStyle miterStyle = eMiterClipped;
    eLineCap startLineCap = eCapFlat;
    eLineCap endLineCap = eCapFlat;
    eLineCap dashCap = eCapFlat;
};
CStrokeStyle getStrokeStyle(const IDOMPathNode& path);

// The area that the stroke paints, to be filled non-zero, in the space around the geometry. The transform leads on to
// pixels: it decides how fine curves become. A thickness of 0 gives a line of one pixel.
shared_ptr<IDOMPathGeometry> strokeGeometry(IEDLClassFactory* factory, IDOMPathGeometry& geometry,
                                            const Matrix& transform, const CStrokeStyle& style);
// A copy of the node that fills what this one strokes; null where nothing is stroked. The transform leads from around
// the node to the page.
shared_ptr<IDOMPathNode> strokePathNode(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& transform,
                                        float resolution);

bool geometryHasUnstrokedSegments(const IDOMPathGeometry& geometry);
// Whether a corner is too sharp for the whole of its mitre.
bool strokeAffectedByMiterLimit(IDOMPathNode& path);

} // namespace DIZ
