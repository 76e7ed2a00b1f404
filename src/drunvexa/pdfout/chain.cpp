#include "drunvexa/pdfout/chain.h"

#include "dom/domfunction.h"
#include "dom/domglyphs.h"
#include "dom/domgradient.h"
#include "dom/domgroup.h"
#include "dom/dompath.h"
#include "dom/domshading.h"
#include "transforms/colour/colourconverter.h"
#include "transforms/fonts/glyphnamer.h"
#include "transforms/fonts/glyphrepeater.h"
#include "transforms/fonts/hintprocessor.h"
#include "transforms/imagedownsampler.h"
#include "transforms/renderer/renderertransform.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// Readers draw radial shadings of more pieces very slowly.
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

bool renderSelectionCallback(void* factory, const shared_ptr<IDOMNode>& node) {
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

// Null when no kind of image is to be downsampled.
shared_ptr<ITransform> createDownsampler(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options) {
    using Downsampler = IImageDownsamplerTransform;
    shared_ptr<Downsampler> downsampler;
    for (const auto& [kind, images] : {std::pair{Downsampler::eColor, options.colorImages},
                                       {Downsampler::eGray, options.grayImages},
                                       {Downsampler::eMono, options.monoImages}}) {
        if (images.resolution <= 0)
            continue;
        if (!downsampler)
            downsampler = Downsampler::create(root);
        downsampler->setDownsamplingMethod(kind, uint32_t(images.method));
        downsampler->setDownsamplingResolution(kind, images.resolution);
        downsampler->setDownsamplingThreshold(kind, std::max(images.threshold, images.resolution));
    }
    if (downsampler) {
        downsampler->setDownsampleMaskedImages(options.downsampleMaskedImages);
        downsampler->setUseMaskResolutionForMaskedImages(options.useMaskResolutionForMaskedImages);
    }
    return downsampler;
}

shared_ptr<ITransform> createRenderer(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options) {
    const shared_ptr<IRendererTransform> renderer = IRendererTransform::create(root);
    renderer->setTargetColorSpace(options.targetColorSpace);
    renderer->setResolution(uint32_t(std::max(options.renderResolution, 0)));
    renderer->setTrueTypeNotDef(options.enableTrueTypeNotdef);
    renderer->setFlattenTransparency(!allowsTransparency(options.version));
    // The other standards would rather refuse text than turn it into a picture.
    const bool isForPlates = options.version == ePDFX1a;
    if (isForPlates || !isStandard(options.version)) {
        renderer->setRenderNodeCallback(renderSelectionCallback, static_cast<IEDLClassFactory*>(root.get()));
        renderer->setRenderRestrictedFonts(isForPlates || !options.allowRestrictedFonts);
        renderer->setRenderNoSubsetFonts(isForPlates);
        renderer->setRenderNonEditableFonts(isForPlates);
    }
    if (isForPlates && !options.convertAllColors)
        renderer->setKeepAllSpotInks(true);
    return renderer;
}

std::pair<uint8_t, uint8_t> getNewestICCVersion(const CPDFOutputOptions& options) {
    if (options.overrideMaximumICCVersionMajor || options.overrideMaximumICCVersionMinor)
        return {uint8_t(options.overrideMaximumICCVersionMajor), uint8_t(options.overrideMaximumICCVersionMinor)};
    switch (plainVersion(options.version)) {
    case ePDF13:
        return {2, 1};
    case ePDF14:
        return {2, 2};
    case ePDF15:
        return {4, 0};
    case ePDF16:
        return {4, 1};
    case ePDF17:
        return {4, 2};
    default:
        return {4, 3};
    }
}

shared_ptr<ITransform> createColorConverter(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options) {
    const shared_ptr<IColorConverterTransform> converter = IColorConverterTransform::create(root);
    const auto leave = [&converter](std::initializer_list<eColorSpaceType> kinds) {
        for (const eColorSpaceType kind : kinds)
            converter->setConvertColorSpaceKind(kind, false);
    };
    converter->setTargetColorSpace(options.targetColorSpace);
    converter->setSkipRenderedNodes(true);
    const auto [major, minor] = getNewestICCVersion(options);
    converter->setMaxICCVersion(major, minor);

    if (options.version == ePDFA1b)
        return converter;
    if (options.version == ePDFX1a) {
        if (!options.convertGray)
            leave({eColorSpaceDeviceGray});
        if (!options.convertAllColors) {
            leave({eColorSpaceDeviceGray, eColorSpaceDeviceN, eColorSpaceIndexed});
            converter->setCheckDeviceNAlternate(true);
            converter->setCheckDeviceNColorants(false);
            converter->setPreserveDeviceN(true);
        }
        return converter;
    }
    leave({eColorSpaceIndexed});
    if (!options.convertAllColors) {
        // What is left to convert are the profiles for which PDF has no space.
        leave({eColorSpaceDeviceRGB, eColorSpaceDeviceGray, eColorSpaceDeviceCMYK, eColorSpacesRGB, eColorSpacesGray,
               eColorSpacescRGB, eColorSpaceDeviceN, eColorSpaceLAB, eColorSpaceDeviceCMY});
        for (const uint8_t components : {1, 3, 4})
            converter->setConvertICCComponents(components, false);
    } else if (!options.convertGray) {
        leave({eColorSpaceDeviceGray, eColorSpacesGray});
        converter->setConvertICCComponents(1, false);
    }
    return converter;
}

} // namespace

shared_ptr<ITransformChain> buildTransformChain(const shared_ptr<IDrunVexa>& root,
                                                const shared_ptr<IProgressMonitor>& monitor,
                                                const CPDFOutputOptions& options) {
    const shared_ptr<ITransformChain> chain = ITransformChain::create(root, monitor);
    const shared_ptr<ITrueTypeGlyphNamerTransform> namer = ITrueTypeGlyphNamerTransform::create(root);
    namer->setKeepDocumentFonts(true);
    chain->append(namer);
    if (options.ttfInvalidHints != eTTFInvalidHints::allow)
        chain->append(ITrueTypeHintProcessorTransform::create(
            root, ITrueTypeHintProcessorTransform::eMode(options.ttfInvalidHints)));
    if (const shared_ptr<ITransform> downsampler = createDownsampler(root, options))
        chain->append(downsampler);
    chain->append(createRenderer(root, options));
    // The later standards keep their colours, and have rules of their own for them.
    if (!isLaterStandard(options.version))
        chain->append(createColorConverter(root, options));
    chain->append(IInvisibleTextUnicodeGlyphRepeater::create(root));
    return chain;
}

shared_ptr<IFontProcessorDeferredTransform>
createFontMerger(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort, const CPDFOutputOptions& options) {
    const shared_ptr<IFontProcessorDeferredTransform> merger = IFontProcessorDeferredTransform::create(root, abort);
    merger->setSubsetFonts(false);
    merger->setMergeFonts(true);
    if (!options.embedIdentityCIDFonts) {
        merger->setIgnoredFonts(options.neverEmbed);
        merger->setIgnoreRestrictedFonts(!options.embedFonts);
        merger->setIgnoreNonEmbeddableFonts(!options.embedFonts);
    }
    return merger;
}

} // namespace DrunVexa
