// Hard masks get another size before they reach the engine where theirs would cost much time, or doesn't suit their
// picture.
#pragma once

#include "dom/domtypes.h"

#include <cstdint>

namespace DIZ {
class IEDLClassFactory;
class IImageFrame;
} // namespace DIZ

namespace DIZ::domadapter {

// The frame has one channel of one bit, and is read to its end. The new size is no larger than its own. A sample of the
// result is set when any of those that it covers is, as a clip shows every pixel that it touches. From the first
// damaged row on, nothing is set, and the loss is told for `source`, the frame's image.
shared_ptr<IDOMImage> reduceMask(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source, uint32_t width,
                                 uint32_t height);

// The frame is of the same kind, and damage is dealt with in the same way. The new height is no less than its own, and
// each row of the result repeats the one that lies there.
shared_ptr<IDOMImage> stretchMask(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source,
                                  uint32_t height);

// How the rows or the columns of a mask lie on the device, along whose axis they are.
struct CMaskAxis {
    double scale, origin;  // Sample number i begins at the pixel coordinate scale * i + origin.
    int32_t first, pixels; // The mask touches so many pixels, from `first` on.

    static CMaskAxis of(double scale, double origin, int32_t samples);
};

// Tells whether the mask is a screen whose dots or lines stand about as close as the pixels, or closer. The size of its
// samples is given in pixels. A soft mask may be one, too: its samples of 8 bits count as set from half their range on.
bool isFineScreen(IImageFrame& mask, const IDOMImage& source, double sampleWidth, double sampleHeight);

// Brings a mask that is finer than the device's pixels to these. Each written pixel, which is the mean of `painted` by
// `painted` ones, shows as much as the mask covers of it. In a screen, the neighbours of a pixel make up for what it
// shows too much or too little, so that the tone stays. The lines of other masks stay even without that. The result has
// the order of the mask's own rows and columns.
shared_ptr<IDOMImage> fitMaskToPixels(IEDLClassFactory* factory, IImageFrame& mask, const IDOMImage& source,
                                      const CMaskAxis& across, const CMaskAxis& down, int32_t painted, bool isScreen);

} // namespace DIZ::domadapter
