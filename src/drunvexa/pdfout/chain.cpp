#include "drunvexa/pdfout/chain.h"

#include "drunvexa/modules/outputtransforms.h"
#include "drunvexa/modules/patternenlarger.h"
#include "drunvexa/modules/transferfunctions.h"

#include "dom/domclone.h"
#include "dom/domproperties.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domimagebrush.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/resources/domimage.h"
#include "dom/resources/domimagefilter.h"
#include "transforms/colour/colourconverter.h"
#include "transforms/fonts/glyphnamer.h"
#include "transforms/fonts/glyphrepeater.h"
#include "transforms/fonts/hintprocessor.h"
#include "transforms/framework/customtransform.h"
#include "transforms/images/imagedownsampler.h"
#include "transforms/renderer/renderertransform.h"

#include <algorithm>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

eBlendMode getBlendMode(const IDOMNode& node) {
    switch (node.getNodeType()) {
    case eNodePath:
        return static_cast<const IDOMPathNode&>(node).getBlendMode();
    case eNodeGlyphs:
        return static_cast<const IDOMGlyphs&>(node).getBlendMode();
    case eNodeTransparencyGroup:
        return static_cast<const IDOMTransparencyGroup&>(node).getBlendMode();
    case eNodeFormInstance:
        return static_cast<const IDOMFormInstance&>(node).getBlendMode();
    default:
        return eBlendNormal;
    }
}

// Tells the renderer's callbacks in what colours a node is blended. It comes before the renderer to see each page,
// since a form doesn't know the pages that show it.
class CBlendingSpaces : public ICustomTransform::IImplementation {
public:
    explicit CBlendingSpaces(IEDLClassFactory* factory) : factory(factory) {}

    Node transformFixedPage(IImplementation*, Ref<IDOMFixedPage> page, bool&, bool, const State&) override {
        m_pageComponents = countComponents(page->getPageGroup().get());
        return page;
    }
    void transformAnnotation(IImplementation*, Ref<IAnnotation>) override {}

    // Returns how many components the colours have, or 0 if the page doesn't say.
    uint32_t countComponentsAround(const IDOMNode& node) const {
        for (IDOMNode* outer = node.parentNode(); outer; outer = outer->parentNode()) {
            if (outer->getNodeType() == eNodeFixedPage)
                return countComponents(static_cast<IDOMFixedPage&>(*outer).getPageGroup().get());
            auto* const group = dynamic_cast<IDOMTransparencyGroup*>(outer);
            if (group && group->getIsolated() && group->getColorSpace())
                return countComponents(group);
        }
        return m_pageComponents;
    }

    IEDLClassFactory* const factory;

private:
    static uint32_t countComponents(const IDOMTransparencyGroup* group) {
        return group && group->getColorSpace() ? group->getColorSpace()->getNumComponents() : 0;
    }

    uint32_t m_pageComponents = 0;
};

// What only darkens gives much the same colours in inks as in light. The other modes take the black in a mix of inks
// for a colour of its own, so that pale colours turn white, or the page black.
bool dependsOnInks(eBlendMode mode) { return mode != eBlendNormal && mode != eBlendMultiply && mode != eBlendDarken; }

// These modes keep the brightness of what lies beneath. In a gray group they would cover it.
bool dependsOnHues(eBlendMode mode) { return mode == eBlendHue || mode == eBlendSaturation || mode == eBlendColor; }

// These modes turn a saturated colour into one of another brightness, also on plain paper. Grays blend alike.
bool dependsOnSaturation(eBlendMode mode) {
    return mode == eBlendHardLight || mode == eBlendColorDodge || mode == eBlendColorBurn || mode == eBlendDifference ||
           mode == eBlendExclusion || mode == eBlendLuminosity;
}

// In these modes white covers what lies beneath, in inks as in light.
bool coversInWhite(eBlendMode mode) {
    return mode == eBlendScreen || mode == eBlendLighten || mode == eBlendHardLight || mode == eBlendLuminosity;
}

// These tell of a colour in RGB whether it looks white or gray.
constexpr float colorTolerance = 2.0F / 255;
bool isWhite(float red, float green, float blue) { return std::min({red, green, blue}) >= 1 - colorTolerance; }
bool isGray(float red, float green, float blue) {
    return std::abs(red - green) <= colorTolerance && std::abs(green - blue) <= colorTolerance;
}

// Tells whether a brush or node paints nothing but solid colours that pass the test.
using ColorTest = decltype(isGray)*;
bool paintsOnly(ColorTest test, IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) {
    if (!brush || brush->getBrushType() == eNullBrush)
        return true;
    if (brush->getBrushType() != eSolidColorBrush)
        return false;
    const shared_ptr<IDOMColor> rgb = cloneObject(*static_cast<IDOMSolidColorBrush&>(*brush).getColor(), factory);
    rgb->convertToColorSpace(IDOMColorSpacesRGB::create(factory), eIntentRelativeColorimetric, eBPCDefault, factory);
    return test(rgb->getComponentValue(0), rgb->getComponentValue(1), rgb->getComponentValue(2));
}
bool paintsOnly(ColorTest test, IEDLClassFactory* factory, const IDOMNode& node) {
    if (node.getNodeType() == eNodeGlyphs)
        return paintsOnly(test, factory, static_cast<const IDOMGlyphs&>(node).getFill());
    if (node.getNodeType() != eNodePath)
        return false;
    const auto& path = static_cast<const IDOMPathNode&>(node);
    return paintsOnly(test, factory, path.getFill()) && paintsOnly(test, factory, path.getStroke());
}

// These are node callbacks of the renderer, for pages whose colours become inks or gray.
bool needsPictureInInks(void* context, const shared_ptr<IDOMNode>& node) {
    const auto& spaces = *static_cast<const CBlendingSpaces*>(context);
    const eBlendMode mode = getBlendMode(*node);
    const auto blendsInLight = [&] {
        const uint32_t components = spaces.countComponentsAround(*node);
        return components > 0 && components < 4;
    };
    const auto covers = [&] { return coversInWhite(mode) && paintsOnly(isWhite, spaces.factory, *node); };
    return (dependsOnInks(mode) && blendsInLight() && !covers()) || hasIntricateGradient(spaces.factory, node);
}
bool needsPictureInGray(void* context, const shared_ptr<IDOMNode>& node) {
    const auto& spaces = *static_cast<const CBlendingSpaces*>(context);
    const eBlendMode mode = getBlendMode(*node);
    const bool dependsOnColor =
        dependsOnHues(mode) || (dependsOnSaturation(mode) && !paintsOnly(isGray, spaces.factory, *node));
    return (dependsOnColor && spaces.countComponentsAround(*node) > 1) || hasIntricateGradient(spaces.factory, node);
}

// Returns a renderer with the settings that hold whatever it is to render.
shared_ptr<IRendererTransform> createCommonRenderer(const shared_ptr<IDrunVexa>& root,
                                                    const CPDFOutputOptions& options) {
    const shared_ptr<IRendererTransform> renderer = IRendererTransform::create(root);
    renderer->setResolution(uint32_t(std::max(options.renderResolution, 0)));
    renderer->setTrueTypeNotDef(options.enableTrueTypeNotdef);
    renderer->setKeepsText(true);
    return renderer;
}

eTransferTarget getTransferTarget(const CPDFOutputOptions& options) {
    const bool isForPress = pdfXVersion(options.version) && options.targetColorSpace->getNumComponents() == 4;
    return isForPress ? eTransferTarget::press : eTransferTarget::screen;
}

// The standards allow no transfer functions. What still has them becomes a picture in RGB, where they do what the
// document shows on a screen.
shared_ptr<ITransform> createTransferRenderer(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options) {
    const shared_ptr<IRendererTransform> renderer = createCommonRenderer(root, options);
    renderer->setRenderNodeCallback([](void*, const shared_ptr<IDOMNode>& node) { return hasTransferFunctions(*node); },
                                    nullptr);
    return renderer;
}

shared_ptr<IRendererTransform> createRenderer(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options) {
    const shared_ptr<IRendererTransform> renderer = createCommonRenderer(root, options);
    renderer->setTargetColorSpace(options.targetColorSpace);
    renderer->setFlattenTransparency(!allowsTransparency(options.version));
    // The other standards would rather refuse text than turn it into a picture.
    const bool isForPlates = options.version == ePDFX1a;
    if (isForPlates || !isStandard(options.version)) {
        renderer->setRenderNodeCallback(hasIntricateGradient, static_cast<IEDLClassFactory*>(root.get()));
        renderer->setRenderRestrictedFonts(isForPlates || !options.allowRestrictedFonts);
        renderer->setRenderNoSubsetFonts(isForPlates);
        renderer->setRenderNonEditableFonts(isForPlates);
    }
    if (isForPlates && !options.convertAllColors)
        renderer->setKeepAllSpotInks(true);
    return renderer;
}

// Images of PDF/A are shown without smoothing. Where transparency is drawn into a picture, its images must look like
// the rest of them beside it.
class CUnsmoothedImages : public ICustomTransform::IImplementation {
public:
    explicit CUnsmoothedImages(const shared_ptr<IDrunVexa>& root) : m_root(root) {}

    Brush transformImageBrush(IImplementation* generic, Ref<IDOMImageBrush> brush, const State& state) override {
        return unsmoothed(generic->transformImageBrush(nullptr, brush, state));
    }
    Brush transformMaskedBrush(IImplementation* generic, Ref<IDOMMaskedBrush> brush, const State& state) override {
        return unsmoothed(generic->transformMaskedBrush(nullptr, brush, state));
    }

private:
    Brush unsmoothed(const Brush& brush) const {
        const auto image = dynamicCast<IDOMImageBrush>(brush);
        if (!image || !image->getInterpolate())
            return brush;
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*image, m_root.get());
        copy->setInterpolate(false);
        return copy;
    }

    const shared_ptr<IDrunVexa> m_root;
};

// Takes the pictures of createTransferRenderer to the target, since the colour converter leaves pictures alone.
class CPicturesInTarget : public ICustomTransform::IImplementation {
public:
    CPicturesInTarget(const shared_ptr<IDrunVexa>& root, const shared_ptr<IDOMColorSpace>& target)
        : m_root(root), m_target(target) {}

    Node transformPathNode(IImplementation* generic, Ref<IDOMPathNode> path, bool& changed,
                           const State& state) override {
        const bool isPicture = isPropertySet(*path, "Rendered", false);
        const auto brush = isPicture ? dynamicCast<IDOMImageBrush>(path->getFill()) : nullptr;
        if (!brush)
            return generic->transformPathNode(nullptr, path, changed, state);
        const shared_ptr<IDOMImageBrush> copy = cloneObject(*brush, m_root.get());
        copy->setImageSource(IDOMFilteredImage::create(
            m_root.get(), brush->getImageSource(),
            IDOMImageColorConverterFilter::create(m_root.get(), m_target, eIntentRelativeColorimetric, eBPCDefault)));
        path->setFill(copy);
        changed = true;
        return path;
    }

private:
    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IDOMColorSpace> m_target;
};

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
    // A mark whose colour was no mix of inks covers what lies beneath it, also where it has become 0 of an ink.
    converter->setKeepOverprintMode(false);
    const auto [major, minor] = getNewestICCVersion(options);
    converter->setMaxICCVersion(major, minor);
    // In ink, black lets a little through and the shades between shift, and so would the opacities that they stand for.
    converter->setConvertSoftMasks(!options.convertAllColors);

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
    chain->append(createPatternEnlarger(root));
    if (options.ttfInvalidHints != eTTFInvalidHints::allow)
        chain->append(ITrueTypeHintProcessorTransform::create(
            root, ITrueTypeHintProcessorTransform::eMode(options.ttfInvalidHints)));
    if (const auto downsampler = createDownsampler(root, options.colorImages, options.grayImages, options.monoImages)) {
        downsampler->setDownsampleMaskedImages(options.downsampleMaskedImages);
        downsampler->setUseMaskResolutionForMaskedImages(options.useMaskResolutionForMaskedImages);
        downsampler->setKeepHardMasks(!allowsTransparency(options.version));
        chain->append(downsampler);
    }
    if (options.version == ePDFA1b)
        chain->append(ICustomTransform::create(root, std::make_shared<CUnsmoothedImages>(root)));
    if (isStandard(options.version)) {
        chain->append(createTransferFunctionApplier(root, getTransferTarget(options)));
        chain->append(createTransferRenderer(root, options));
        if (!isLaterStandard(options.version))
            chain->append(
                ICustomTransform::create(root, std::make_shared<CPicturesInTarget>(root, options.targetColorSpace)));
    }
    const shared_ptr<IRendererTransform> renderer = createRenderer(root, options);
    const uint32_t components = options.targetColorSpace->getNumComponents();
    if (!isStandard(options.version) && options.convertAllColors && (components == 4 || components == 1)) {
        const auto spaces = std::make_shared<CBlendingSpaces>(root.get());
        chain->append(ICustomTransform::create(root, spaces));
        renderer->setRenderNodeCallback(components == 4 ? needsPictureInInks : needsPictureInGray, spaces.get());
    }
    chain->append(renderer);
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
