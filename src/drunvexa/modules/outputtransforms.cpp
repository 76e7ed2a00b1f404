#include "drunvexa/modules/outputtransforms.h"

#include "dom/paint/domfunction.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/domgradient.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domshading.h"
#include "transforms/images/imagedownsampler.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Ghostscript 10.0 needs seconds for a radial shading of 100 pieces, and minutes for one of 1000.
constexpr uint32_t mostGradientPieces = 100;

uint32_t countStitchedExponentials(const shared_ptr<IDOMFunction>& function) {
    const auto stitching = dynamicCast<IDOMStitchingFunction>(function);
    if (!stitching)
        return dynamicCast<IDOMExponentialFunction>(function) ? 1 : 0;
    uint32_t count = 0;
    for (uint32_t i = 0; i < stitching->getNumFunctions(); ++i)
        count += countStitchedExponentials(stitching->getFunction(i));
    return count;
}

bool isIntricateRadialGradient(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush, IDOMNode& node) {
    if (!brush || brush->getBrushType() != eRadialGradientBrush)
        return false;
    auto& gradient = static_cast<IDOMRadialGradientBrush&>(*brush);
    if (gradient.getStops().size() > mostGradientPieces)
        return true;
    if (gradient.getSpreadMethod() == IDOMGradientBrush::ePad)
        return false;
    const auto shading = gradient.getAsShadingPatternBrush(factory, node.getBounds(false, true), true);
    return shading && countStitchedExponentials(shading->getFunction()) >= mostGradientPieces;
}

} // namespace

bool hasIntricateGradient(void* factory, const shared_ptr<IDOMNode>& node) {
    const auto isIntricate = [&](const shared_ptr<IDOMBrush>& brush) {
        return isIntricateRadialGradient(static_cast<IEDLClassFactory*>(factory), brush, *node);
    };
    switch (node->getNodeType()) {
    case eNodeTransparencyGroup:
        return isIntricate(static_cast<IDOMTransparencyGroup&>(*node).getOpacityMask());
    case eNodeGlyphs: {
        auto& glyphs = static_cast<IDOMGlyphs&>(*node);
        return isIntricate(glyphs.getFill()) || isIntricate(glyphs.getOpacityMask());
    }
    case eNodePath: {
        auto& path = static_cast<IDOMPathNode&>(*node);
        return isIntricate(path.getFill()) || isIntricate(path.getStroke()) || isIntricate(path.getOpacityMask());
    }
    default:
        return false;
    }
}

shared_ptr<IImageDownsamplerTransform> createDownsampler(const shared_ptr<IDrunVexa>& root, const CDownsampling& color,
                                                         const CDownsampling& gray, const CDownsampling& mono) {
    using Downsampler = IImageDownsamplerTransform;
    shared_ptr<Downsampler> downsampler;
    for (const auto& [kind, images] :
         {std::pair{Downsampler::eColor, color}, {Downsampler::eGray, gray}, {Downsampler::eMono, mono}}) {
        if (images.resolution <= 0)
            continue;
        if (!downsampler)
            downsampler = Downsampler::create(root);
        downsampler->setDownsamplingMethod(kind, Downsampler::eMethod(images.method));
        downsampler->setDownsamplingResolution(kind, images.resolution);
        downsampler->setDownsamplingThreshold(kind, std::max(images.threshold, images.resolution));
    }
    return downsampler;
}

} // namespace DrunVexa
