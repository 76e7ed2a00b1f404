// How a page of the page model lies on a page of XPS, which has no rotation of its own.
#pragma once

#include "dom/domtypes.h"

namespace DrunVexa {

struct CPagePlacement {
    // A page with the properties "PlatformSDKRequiredWidth" and "PlatformSDKRequiredHeight" is scaled to fit that size,
    // and centred. A rotation that is no multiple of 90 degrees is ignored.
    CPagePlacement(const DIZ::IDOMFixedPage& page, int32_t degrees);

    DIZ::Matrix getMatrix() const { return concat(rotationMatrix, scaleMatrix); }

    int32_t quarterTurns = 0; // The page is turned clockwise by 0 to 3 quarters.
    DIZ::Matrix rotationMatrix, scaleMatrix;
    double width, height;    // The XPS page has this size, which is at least 1 by 1.
    DIZ::Point originOffset; // The page's annotations are moved by this first.
};

} // namespace DrunVexa
