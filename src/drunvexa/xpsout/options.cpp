#include "drunvexa/xpsout/options.h"

#include "drunvexa/idrunvexa.h"
#include "drunvexa/modules/patternenlarger.h"
#include "drunvexa/modules/transferfunctions.h"

#include "common/libcmm/complexcolor.h"
#include "dom/domproperties.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/dombrush.h"
#include "drun/domadapter/transparencycheck.h"
#include "transforms/colour/colourconverter.h"
#include "transforms/colour/complexcoloursimplifier.h"
#include "transforms/fonts/cffsanitiser.h"
#include "transforms/fonts/cidsplitter.h"
#include "transforms/fonts/fontrenamer.h"
#include "transforms/fonts/originzeroer.h"
#include "transforms/framework/customtransform.h"
#include "transforms/images/imagedownsampler.h"
#include "transforms/images/imageencoder.h"
#include "transforms/images/imageenlarger.h"
#include "transforms/images/imagemerger.h"
#include "transforms/optionalcontentfixer.h"
#include "transforms/pagecropper.h"
#include "transforms/patternconverter.h"
#include "transforms/renderer/renderertransform.h"
#include "transforms/softmaskconverter.h"
#include "transforms/strokertransform.h"
#include "transforms/type3unpacker.h"
#include "transforms/unicodestripper.h"

#include <algorithm>
#include <array>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint32_t defaultRenderResolution = 150;

// It converts the spaces that XPS hasn't, and profiles of one or two components: libgxps 0.3 leaves out what has
// such a colour.
shared_ptr<IColorConverterTransform> createColorConverter(const shared_ptr<IDrunVexa>& root,
                                                          const shared_ptr<IAbort>& abort) {
    const shared_ptr<IColorConverterTransform> converter = IColorConverterTransform::create(root, abort);
    converter->setTargetColorSpace(IDOMColorSpacesRGB::create(root.get()));
    converter->setSkipRenderedNodes(true);
    converter->setKeepEquivalentIndexedBase(true);
    for (int32_t kind = eColorSpaceDeviceRGB; kind <= eColorSpaceICCBased; ++kind)
        converter->setConvertColorSpaceKind(eColorSpaceType(kind), false);
    converter->setConvertICCComponents(1, true);
    converter->setConvertICCComponents(2, true);
    return converter;
}

bool makesCoarseImages(const IImageDownsamplerTransform& downsampler) {
    using Downsampler = IImageDownsamplerTransform;
    return std::ranges::any_of(std::array{Downsampler::eColor, Downsampler::eGray, Downsampler::eMono}, [&](auto kind) {
        const float resolution = downsampler.getDownsamplingResolution(kind);
        return resolution > 0 && resolution < IImageEnlargerTransform::coarse;
    });
}

// Some programs write each equation as a mask of a hundred million pixels. MuPDF 1.21 and libgxps 0.3 decode such a
// mask anew wherever it stands, so that a page could take them minutes. Smaller images cost them little and keep all
// their data.
shared_ptr<IImageDownsamplerTransform> createFinenessLimit(const shared_ptr<IDrunVexa>& root) {
    using Downsampler = IImageDownsamplerTransform;
    constexpr float finest = 4800, fine = 1200; // pixels per inch
    const shared_ptr<Downsampler> downsampler = Downsampler::create(root);
    downsampler->setLeastPixels(1 << 24);
    downsampler->setOnlyHalves(true);
    for (const auto kind : {Downsampler::eGray, Downsampler::eMono}) {
        downsampler->setDownsamplingMethod(kind, IDOMImageDownsamplerFilter::eAverage);
        downsampler->setDownsamplingResolution(kind, fine);
        downsampler->setDownsamplingThreshold(kind, finest);
    }
    return downsampler;
}

// It renders all that no later transform can turn into something of XPS.
shared_ptr<IRendererTransform> createRenderer(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort) {
    const shared_ptr<IRendererTransform> renderer = IRendererTransform::create(root, abort);
    renderer->setTargetColorSpace(IDOMColorSpacesRGB::create(root.get()));
    renderer->setResolution(defaultRenderResolution);
    renderer->setSmoothEdges(true);
    renderer->setSolidHairlines(true);
    renderer->setMergeAllSpotInks(true);
    renderer->setFlattenBlendModes(true);
    renderer->setFlattenTransparencyGroups(true);
    renderer->setAlwaysRenderBrushType(eShadingPatternType1Brush, true);
    renderer->setAlwaysRenderBrushType(eShadingPatternType4567Brush, true);
    renderer->setNeverRenderBrushType(eSoftMaskBrush, true);
    renderer->setRenderRadialFocusOutside(true);
    renderer->setRenderUnconvertibleRadialShadings(true);
    renderer->setRenderUnconvertibleTilingPatterns(true);
    renderer->setMaxVisualBrushSize(1000);
    renderer->setRenderRestrictedFonts(true);
    renderer->setRenderType3Text(true);
    renderer->setKeepsText(true);
    renderer->setRenderNodeCallback([](void*, const shared_ptr<IDOMNode>& node) { return hasTransferFunctions(*node); },
                                    nullptr);
    return renderer;
}

// The simplifier takes tints to their alternate space. Converted from there, a registration colour could be tinted, and
// black ink could become a mix of four. So tints that the target prints in colorants of its own are described in the
// target beforehand. What is blended in inks on its way to light, or in light on its way to inks, is left alone, since
// it is blended before it is converted.
class CDeviceColorants : public ICustomTransform::IImplementation {
public:
    CDeviceColorants(IEDLClassFactory* factory, const shared_ptr<IColorConverterTransform>& converter)
        : m_factory(factory), m_converter(converter) {}

    Node transformFixedPage(IImplementation* generic, Ref<IDOMFixedPage> page, bool& changed, bool descend,
                            const State& state) override {
        const shared_ptr<IDOMTransparencyGroup> group = page->getPageGroup();
        State inside = state;
        if (group && blendsApart(*group, *page, inside))
            return page;
        return generic->transformFixedPage(nullptr, page, changed, descend, inside);
    }

    Node transformTransparencyGroup(IImplementation* generic, Ref<IDOMTransparencyGroup> group, bool& changed,
                                    bool descend, const State& state) override {
        State inside = state;
        if (group->getIsolated() && blendsApart(*group, *group, inside))
            return group;
        return generic->transformTransparencyGroup(nullptr, group, changed, descend, inside);
    }

    shared_ptr<IDOMColorSpace> transformColorSpace(IImplementation*, Ref<IDOMColorSpace> space, const State&) override {
        const auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space);
        const auto inks = dynamicCast<IDOMColorSpaceDeviceN>(indexed ? indexed->getUnderlyingSpace() : space);
        if (!inks || !m_converter->getConvertColorSpaceKind(inks->getAlternateSpace()->getColorSpaceType()))
            return space;
        return retargetDeviceColorants(m_factory, space, m_converter->getTargetColorSpace());
    }

private:
    // Without transparency nothing is blended, in whatever space. The note tells that this is known, so that groups
    // within groups aren't searched again and again.
    struct COpaque {};
    bool blendsApart(const IDOMTransparencyGroup& group, IDOMNode& content, State& inside) {
        const shared_ptr<IDOMColorSpace> space = group.getColorSpace();
        const auto isInk = [](const shared_ptr<IDOMColorSpace>& colors) { return colors->getNumComponents() == 4; };
        if (inside.note.is<COpaque>() || !space || isInk(space) == isInk(m_converter->getTargetColorSpace()))
            return false;
        if (checkNodeForTransparency(m_factory, content))
            return true;
        inside.note = CTransformNote::of<COpaque>();
        return false;
    }

    IEDLClassFactory* const m_factory;
    const shared_ptr<IColorConverterTransform> m_converter;
};

// A group with a single mark has nothing to knock out. Office programs give every translucent shape such a group. A
// canvas can show that, whereas a group that knocks out becomes a picture, together with the text above it.
class CSingleMarkGroups : public ICustomTransform::IImplementation {
public:
    Node transformTransparencyGroup(IImplementation* generic, Ref<IDOMTransparencyGroup> group, bool& changed,
                                    bool descend, const State& state) override {
        if (group->getKnockout() && hasSingleMark(*group)) {
            group->setKnockout(false);
            changed = true;
        }
        return generic->transformTransparencyGroup(nullptr, group, changed, descend, state);
    }

private:
    static bool hasSingleMark(const IDOMGroup& group) {
        const IDOMNode* mark = group.firstChild();
        while (mark && !mark->nextSibling() && mark->getNodeType() == eNodeGroup)
            mark = mark->firstChild();
        if (!mark || mark->nextSibling())
            return false;
        if (mark->getNodeType() == eNodePath)
            return !showsImage(static_cast<const IDOMPathNode&>(*mark));
        // Without text knockout, each glyph is a mark.
        return mark->getNodeType() == eNodeGlyphs && isPropertySet(*mark, "TextKnockout", true);
    }

    // An image loses nothing in a picture, and MuPDF 1.21 applies a canvas's opacity twice to an image with an
    // opacity mask.
    static bool showsImage(const IDOMPathNode& path) {
        const shared_ptr<IDOMBrush> fill = path.getFill();
        return path.getOpacityMask() ||
               (fill && (fill->getBrushType() == eImageBrush || fill->getBrushType() == eMaskedBrush));
    }
};

} // namespace

CXPSOutputOptions::CXPSOutputOptions(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort)
    : layerFixer(IOptionalContentFixerTransform::create(root, abort)), renderer(createRenderer(root, abort)),
      softMaskConverter(ISoftMaskConverterTransform::create(root, abort)),
      colorConverter(createColorConverter(root, abort)), imageEncoder(IImageEncoderTransform::create(root, abort)) {
    layerFixer->setResolveAlternateImages(true);
    layerFixer->setTellsLosses(true);
    softMaskConverter->setResolution(defaultRenderResolution);
}

CXPSOutputOptions& CXPSOutputOptions::operator=(CXPSOutputOptions&&) = default;
CXPSOutputOptions::~CXPSOutputOptions() = default;

shared_ptr<ITransformChain> CXPSOutputOptions::createChain(const shared_ptr<IDrunVexa>& root,
                                                           const shared_ptr<IProgressMonitor>& monitor) const {
    // Shadings become gradients only when they are written.
    const shared_ptr<IPatternConverterTransform> patternConverter = IPatternConverterTransform::create(root);
    patternConverter->setConvertAxialShadings(false);
    patternConverter->setConvertRadialShadings(false);
    const shared_ptr<IStrokerTransform> stroker = IStrokerTransform::create(root);
    stroker->setXPSPreset();
    stroker->setMiterThreshold(10);

    const shared_ptr<ITransformChain> chain = ITransformChain::create(root, monitor);
    if (mergeAdjacentImages)
        chain->append(IImageMergerTransform::create(root));
    chain->append(IPageCropperTransform::create(root));
    chain->append(createPatternEnlarger(root));
    chain->append(layerFixer);
    chain->append(imageDownsampler ? imageDownsampler : createFinenessLimit(root));
    if (!imageDownsampler || !makesCoarseImages(*imageDownsampler)) // These would be enlarged again.
        chain->append(IImageEnlargerTransform::create(root));
    chain->append(ICustomTransform::create(root, std::make_shared<CDeviceColorants>(root.get(), colorConverter)));
    chain->append(IComplexColorSimplifierTransform::create(root));
    chain->append(createTransferFunctionApplier(root, eTransferTarget::screen, colorConverter->getTargetColorSpace()));
    const shared_ptr<IType3UnpackerTransform> type3Unpacker = IType3UnpackerTransform::create(root);
    type3Unpacker->setKeepsText(true);
    chain->append(type3Unpacker); // Pictures of such text would be coarse.
    chain->append(ICustomTransform::create(root, std::make_shared<CSingleMarkGroups>()));
    chain->append(renderer);
    chain->append(softMaskConverter);
    chain->append(colorConverter);
    chain->append(imageEncoder);
    chain->append(ICFFSanitizerTransform::create(root));
    chain->append(ICFFCIDSplitterTransform::create(root));
    chain->append(patternConverter);
    chain->append(stroker);
    chain->append(IGlyphOriginZeroerTransform::create(root));
    if (stripUnicode)
        chain->append(ICustomTransform::create(root, std::make_shared<CUnicodeStripperImplementation>(root)));
    if (renameFonts)
        chain->append(IFontRenamerTransform::create(root));
    return chain;
}

} // namespace DrunVexa
