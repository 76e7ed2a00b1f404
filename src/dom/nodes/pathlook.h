// What a path shows, for those who read all of it at once.
#pragma once

#include "dom/documents/domtarget.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/dombrush.h"
#include "dom/sharedvalue.h"

#include <algorithm>

namespace DIZ {

// How a path is painted, without its own brushes.
struct CDOMPathStyle {
    double thickness = 1;
    double miterLimit = 10;
    double dashOffset = 0;
    eLineJoin lineJoin = eJoinMiter;
    eLineCap startLineCap = eCapFlat;
    eLineCap endLineCap = eCapFlat;
    eLineCap dashCap = eCapFlat;
    eMiterStyle miterStyle = eMiterClipped;
    float opacity = 1;
    eBlendMode blendMode = eBlendNormal;
    bool thin = false;
    bool adjusted = false;
    bool strokeOverprint = false;
    bool fillOverprint = false;
    bool overprintMode = false;
    bool aliased = false;
    bool snapsToDevicePixels = false;
    CEDLVector<double> dashes;
    shared_ptr<IDOMPathGeometry> clip;
    shared_ptr<IDOMBrush> opacityMask;
    shared_ptr<IDOMTarget> target;
    CEDLWString language;
    CEDLWString automationName;
    CEDLWString automationHelpText;

    bool operator==(const CDOMPathStyle&) const = default;
    bool refersToObjects() const { return clip || opacityMask || target; }
    bool isDashed() const {
        return std::any_of(dashes.begin(), dashes.end(), [](double length) { return length > 0; });
    }
};

// Plots have a million paths. What most of them have in common is kept only once.
struct CDOMPathLook {
    CSharedMatrix renderTransform;
    shared_ptr<IDOMBrush> fill;
    shared_ptr<IDOMBrush> stroke;
    shared_ptr<IDOMPathGeometry> geometry;
    CSharedValue<CDOMPathStyle> style;
};

} // namespace DIZ
