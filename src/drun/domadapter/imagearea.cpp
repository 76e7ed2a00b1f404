/*
 * Works out which samples of an image a brush shows, and prepares brushes and images for drawing.
 * Viewboxes count 96 units to the inch, and areaOf() turns them into samples by the image's
 * resolution; the tests for cut samples and whole images rest on its result. Comparisons allow for
 * small rounding errors. The last functions look beneath caches and filters and weigh the work of
 * a row against the stored data.
 */
#include "drun/domadapter/imagearea.h"

#include "common/libpack/imagecodec.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domimagebrush.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "platform/workbudget.h"

#include <algorithm>
#include <cmath>

namespace DIZ::domadapter {

CSampleGrid CSampleGrid::of(IImageFrame& frame) {
    return {frame.getWidth(), frame.getHeight(), frame.getXResolution(), frame.getYResolution()};
}

CSampleGrid CSampleGrid::of(IEDLClassFactory* factory, IDOMImage& image) {
    constexpr double usualResolution = 96;
    // PDF images get 96 dots per inch, which makes a unit of the viewbox one sample.
    if (const auto* pdf = dynamic_cast<const IDOMPDFImage*>(&image); pdf && pdf->getWidth() > 0 && pdf->getHeight() > 0)
        return {static_cast<uint32_t>(pdf->getWidth()), static_cast<uint32_t>(pdf->getHeight()), usualResolution,
                usualResolution};
    return of(*image.getImageFrame(factory));
}

// At 192 dots per inch a viewbox with x 10 and width 20 covers the samples from 20 to 60.
CPixelArea areaOf(const Rect& viewbox, const CSampleGrid& grid) {
    constexpr double dotsPerInch = 96; // of viewboxes
    const double rx = grid.xResolution / dotsPerInch, ry = grid.yResolution / dotsPerInch;
    CPixelArea a{viewbox.x * rx, viewbox.y * ry, viewbox.width * rx, viewbox.height * ry, 0, 0, 0, 0};
    // Rounding alone must not add a sample: a start at 19.99995 counts as 20, and an end at
    // 60.00005 as 60.
    constexpr double nearly = 1e-4;
    // A viewbox wholly beside the image gets an empty range, as both ends are clamped to the same
    // edge.
    const auto whole = [](double v, uint32_t size) {
        return static_cast<int32_t>(std::clamp(v, 0.0, static_cast<double>(size)));
    };
    a.x0 = whole(std::floor(a.x + nearly), grid.width);
    a.y0 = whole(std::floor(a.y + nearly), grid.height);
    a.x1 = whole(std::ceil(a.x + a.width - nearly), grid.width);
    a.y1 = whole(std::ceil(a.y + a.height - nearly), grid.height);
    return a;
}

// A start at 20.3 cuts sample 20 by 0.3. Where the viewbox reaches beyond the image the
// differences are negative, and so don't count.
bool cutsSamples(const CPixelArea& a) {
    constexpr double close = 0.01;
    return std::max({a.x - a.x0, a.y - a.y0, a.x1 - a.x - a.width, a.y1 - a.y - a.height}) > close;
}

bool showsAllOf(const Rect& viewbox, const CSampleGrid& grid) {
    const CPixelArea a = areaOf(viewbox, grid);
    constexpr double close = 0.001;
    return std::abs(a.x) < close && std::abs(a.y) < close && std::abs(a.width - grid.width) < close &&
           std::abs(a.height - grid.height) < close;
}

bool showsWholeImage(IEDLClassFactory* factory, const IDOMImageBrush& brush) {
    return showsAllOf(brush.getViewbox(), CSampleGrid::of(factory, *brush.getImageSource()));
}

// Compares bounds, so a mirrored brush can land on the same area.
bool landsOnSameArea(const IDOMImageBrush& one, const IDOMImageBrush& other) {
    Rect a = one.getViewport(), b = other.getViewport();
    transformRectBounds(one.getTransform(), a);
    transformRectBounds(other.getTransform(), b);
    constexpr double close = 0.001;
    return std::abs(a.x - b.x) < close && std::abs(a.y - b.y) < close && std::abs(a.width - b.width) < close &&
           std::abs(a.height - b.height) < close;
}

shared_ptr<IDOMImageBrush> withImage(IEDLClassFactory* factory, const IDOMImageBrush& brush,
                                     const shared_ptr<IDOMImage>& image) {
    const shared_ptr<IDOMImageBrush> other = IDOMImageBrush::create(
        factory, image, brush.getViewbox(), brush.getViewport(), brush.getTransform(), 1, brush.getTileMode());
    other->setInterpolate(brush.getInterpolate());
    return other;
}

shared_ptr<IDOMImage> imageWithProfile(IEDLClassFactory* factory, const IDOMImageBrush& brush) {
    shared_ptr<IDOMImage> image = brush.getImageSource();
    const shared_ptr<IDOMICCProfile> profile = brush.getColorProfile();
    if (!image || !profile)
        return image;
    // An indexed image has one channel, its index. Deindexed, it has those of its base space,
    // which can then match the profile's.
    if (image->getColorSpace(factory)->getColorSpaceType() == eColorSpaceIndexed)
        image = IDOMFilteredImage::create(factory, image, IDOMImageDeindexerFilter::create(factory));
    const shared_ptr<IDOMColorSpace> space = IDOMColorSpaceICCBased::create(factory, profile);
    if (space->getNumComponents() != image->getColorSpace(factory)->getNumComponents())
        return brush.getImageSource();
    return image->substituteColorSpace(factory, space);
}

IDOMImage* originOf(const shared_ptr<IDOMImage>& image) {
    IDOMImage* origin = image.get();
    // Caches and filters can wrap each other in any order, so they are peeled off until neither is
    // left.
    for (;;) {
        if (const auto* cached = dynamic_cast<const IDOMCachedImage*>(origin))
            origin = cached->getSourceImage().get();
        else if (const auto* filtered = dynamic_cast<const IDOMFilteredImage*>(origin))
            origin = filtered->getSourceImage().get();
        else
            return origin;
    }
}

uint64_t findUnexplainedWorkOfRow(IEDLClassFactory* factory, IDOMImage& image, IImageFrame& frame) {
    using platform::work_budget;
    const uint64_t work = frame.getSourceBytes() * work_budget::per_byte;
    const uint64_t explained = image.countStoredBytes(factory) * work_budget::room_per_byte;
    // The smaller of the two is subtracted so that the unsigned difference can't wrap: work of
    // 1000 with 400 explained gives 6 for each of 100 rows, and with 1500 explained it gives 0.
    return (work - std::min(work, explained)) / std::max(frame.getHeight(), 1U);
}

} // namespace DIZ::domadapter
