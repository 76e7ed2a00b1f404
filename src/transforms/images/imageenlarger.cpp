#include "transforms/images/imageenlarger.h"

#include "common/libpack/imagecodec.h"
#include "controller/attempt.h"
#include "dom/resources/domimagefilter.h"
#include "dom/paint/dommaskedbrush.h"
#include "transforms/framework/transformcommon.h"

#include <cmath>
#include <set>
#include <string>

using namespace DIZ;

namespace DrunVexa {

namespace {

class CImageEnlargerTransform : public CTransform<IImageEnlargerTransform> {
public:
    CImageEnlargerTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.images = true, .tracking = {.linearPart = true}, .stateInCacheKey = true}) {}

    Brush transformImageBrush(Ref<IDOMImageBrush> brush, const State& state) override {
        const shared_ptr<IDOMImage> image = brush->getImageSource();
        if (brush->getInterpolate() || !showsItsPixels(*image))
            return brush;
        const uint16_t factor = findFactor(*brush, *image->getImageFrame(getFactory()), state.matrix);
        if (factor == 1)
            return brush;
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*brush, getFactory());
        copy->setImageSource(
            IDOMFilteredImage::create(getFactory(), image, IDOMImageEnlargerFilter::create(getFactory(), factor)));
        return copy;
    }

    // A mask and its picture can be written as one image only while they have the same pixels, so either both are
    // enlarged or neither is.
    Brush transformMaskedBrush(Ref<IDOMMaskedBrush> brush, const State& state) override {
        const auto result = staticCast<IDOMMaskedBrush>(CTransformCommon::transformMaskedBrush(brush, state));
        const bool changesMask = result->getImageSource() != brush->getImageSource();
        const bool changesPicture = result->getSubBrush() != brush->getSubBrush();
        const bool hasPicture = brush->getSubBrush()->getBrushType() == eImageBrush;
        return hasPicture && changesMask != changesPicture ? brush : Brush(result);
    }

private:
    // Renderings and photographs look better if they are smoothed. The image files of XPS documents always were.
    bool showsItsPixels(IDOMImage& image) const {
        return findColorSpace(image) && !image.isRenderedImage() && image.getImageType() != eImageJPEG &&
               !dynamic_cast<IDOMPNGImage*>(&image) && !dynamic_cast<IDOMTIFFImage*>(&image);
    }

    static uint16_t findFactor(const IDOMImageBrush& brush, IImageFrame& frame, const Matrix& toPage) {
        constexpr double fine = 300; // pixels per inch
        constexpr double mostPixels = 1 << 20;
        // More data would make the file larger, for a blur that is small beside the picture.
        constexpr uint64_t mostBytes = 1 << 15;
        const double width = frame.getWidth(), height = frame.getHeight();
        if (uint64_t(frame.getRowBytes()) * frame.getHeight() > mostBytes)
            return 1;
        const Matrix m = concat(mapPixelsToViewport(brush, frame), toPage);
        // Pixels that fill the image from side to side are smoothed, too: libgxps 0.3 mixes them with the emptiness
        // around.
        const double resolution = 96 / std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d));
        if (!(resolution < coarse))
            return 1;
        // Nobody shows a photograph with pixels of a millimetre: they are the cells of a heat map, whose colours mean
        // something.
        constexpr double cells = 25.4;
        if (resolution > cells && width > 1 && height > 1 && !attempt([&] { return hasFewColors(frame); }))
            return 1;
        return uint16_t(std::min(std::ceil(fine / resolution), std::floor(std::sqrt(mostPixels / (width * height)))));
    }

    // Photographs and drawings with smooth edges have many. They look better if they are smoothed, and would make the
    // file many times as large.
    static bool hasFewColors(IImageFrame& frame) {
        constexpr size_t most = 16;
        const size_t bits = frame.getNumChannels() * frame.getBitsPerComponent();
        if (bits % 8 != 0)
            return bits < 8;
        std::set<std::string> colors;
        std::string row(frame.getRowBytes(), '\0');
        for (uint32_t y = 0; y < frame.getHeight() && colors.size() <= most; ++y) {
            frame.readScanLine(reinterpret_cast<uint8_t*>(row.data()), row.size());
            for (size_t x = 0; x < row.size(); x += bits / 8)
                colors.insert(row.substr(x, bits / 8));
        }
        return colors.size() <= most;
    }
};

} // namespace

shared_ptr<IImageEnlargerTransform> IImageEnlargerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                    const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CImageEnlargerTransform>(root, abort);
}

} // namespace DrunVexa
