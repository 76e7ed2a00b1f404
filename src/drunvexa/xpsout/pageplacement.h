// How a page of the page model lies on a page of XPS, which has no rotation of its own.
#pragma once

#include "dom/domtypes.h"

namespace DrunVexa {

struct CPagePlacement {
    // A page with the properties "PlatformSDKRequiredWidth" and "PlatformSDKRequiredHeight" is scaled to fit that size,
    // and centred. A rotation that is no multiple of 90 degrees is none.
    CPagePlacement(const DIZ::IDOMFixedPage& page, int32_t degrees);

    DIZ::Matrix getMatrix() const { return concat(rotationMatrix, scaleMatrix); }

    int32_t rotation = 0; // clockwise: 0, 90, 180 or 270
    DIZ::Matrix rotationMatrix, scaleMatrix;
    double width, height;    // of the XPS page, at least 1
    DIZ::Point originOffset; // by which the page's annotations are moved first
};

} // namespace DrunVexa
