// Brushes with transparent parts: these are painted as an opaque brush, with a mask that has their alpha.
#pragma once

#include "controller/values/geometry.h"
#include "dom/domtypes.h"

namespace DIZ::domadapter {

// The gradient that was painted last, and the two that stand for it. Thousands of marks may share one, which may have
// thousands of stops.
struct CSplitGradient {
    shared_ptr<IDOMBrush> gradient, opaque, alpha;
    shared_ptr<IDOMColorSpace> graySpace; // that of the alpha
};

// True if the brush has parts of different alpha. It is then painted as an opaque brush, with itself as opacity mask.
bool brushNeedsMask(IEDLClassFactory* factory, IDOMBrush& brush);
shared_ptr<IDOMBrush> makeOpaque(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush, CSplitGradient& last);
// Makes any brush a mask over the area, which is as dark as its marks are to be, or else leaves an image's opacity to
// them. Without a space for its gray values it gets DeviceGray.
shared_ptr<IDOMSoftMaskBrush> softMaskOf(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush,
                                         const Rect& area, shared_ptr<IDOMColorSpace> graySpace, bool includesOpacity,
                                         CSplitGradient& last);

// True for images with a mask of their own, hard or soft.
bool isMaskedImage(IEDLClassFactory* factory, IDOMBrush& brush);
// True if PDF can paint the brush as an image with a soft mask, should it have alpha.
bool keepsItsAlpha(IEDLClassFactory* factory, IDOMBrush& brush);
// An image that has no such channel, or doesn't use it, isn't decoded for that.
eExtraChannelType extraChannelOf(IEDLClassFactory* factory, IDOMImage& image);
// Returns the picture of a masked brush, if the two make one image with a mask; else null.
shared_ptr<IDOMImageBrush> findMaskedPicture(IEDLClassFactory* factory, const IDOMMaskedBrush& mask);

} // namespace DIZ::domadapter
