// These functions tell which samples of its image a brush shows, and where.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {
class IImageFrame;
}

namespace DIZ::domadapter {

struct CSampleGrid {
    uint32_t width, height;
    double xResolution, yResolution;

    static CSampleGrid of(IImageFrame& frame);
    // An image that knows its size isn't decoded.
    static CSampleGrid of(IEDLClassFactory* factory, IDOMImage& image);
};

struct CPixelArea {
    double x, y, width, height; // This is the viewbox, in samples.
    int32_t x0, y0, x1, y1;     // These are the whole samples that it touches.
};

CPixelArea areaOf(const Rect& viewbox, const CSampleGrid& grid);
bool cutsSamples(const CPixelArea& area); // True if the viewbox takes only a part of some samples.
bool showsAllOf(const Rect& viewbox, const CSampleGrid& grid);
bool showsWholeImage(IEDLClassFactory* factory, const IDOMImageBrush& brush);
bool landsOnSameArea(const IDOMImageBrush& one, const IDOMImageBrush& other);

// Makes an opaque brush that shows another image in the same way.
shared_ptr<IDOMImageBrush> withImage(IEDLClassFactory* factory, const IDOMImageBrush& brush,
                                     const shared_ptr<IDOMImage>& image);
// Returns the brush's image. A profile that the brush names replaces the image's own, if it has as many channels.
shared_ptr<IDOMImage> imageWithProfile(IEDLClassFactory* factory, const IDOMImageBrush& brush);
// Returns the image that the document has. Its colours and its alpha are often drawn as two, but are damaged as one.
IDOMImage* originOf(const shared_ptr<IDOMImage>& image);
// Returns the work that reading a row takes beyond what the document's own data explain. The data of photographs and
// scans explain all of it. Only those of huge blank images are too few.
uint64_t findUnexplainedWorkOfRow(IEDLClassFactory* factory, IDOMImage& image, IImageFrame& frame);

} // namespace DIZ::domadapter
