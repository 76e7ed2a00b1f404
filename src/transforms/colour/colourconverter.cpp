/*
 * Converts the colours of a page tree into one target space, walking over pages, groups, nodes,
 * brushes, images and colours. Nodes and groups get a CScope, whose context travels down in the
 * state's note: it holds the chain of spaces to pass through and brings back whether a brush
 * changed its inks. After the walk below a node, transform() reads that and sets or clears the
 * overprint mode. CColorRouter finds the routes, and convertColor(), convertImage() and
 * convertShadingBrush() make the new values. Results are cached under keys that include the
 * context, and a setter that changes a setting empties the caches.
 */
#include "transforms/colour/colourconverter.h"

#include "transforms/colour/route.h"
#include "transforms/framework/transformcommon.h"

#include "controller/values/edlhash.h"
#include "controller/hostservices.h"
#include "controller/values/pvalue.h"
#include "dom/domproperties.h"
#include "dom/nodes/devicefunctions.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domglyphs.h"
#include "dom/resources/domiccprofile.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"
#include "drun/domadapter/transparencycheck.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using Settings = CColorConversionSettings;

// A state whose context is a copy of that of the state it is made from, or a new one that leads to the target.
class CScope {
public:
    // The chain of steps is borrowed, not owned, so the target, or the step that an outer call put
    // in front of it, must outlive the scope. A copied context keeps the chain, the page's
    // colorants and the kind of mark until someone overrides them.
    CScope(const CTransformState& outer, const CConversionStep& target) : state(outer) {
        if (hasContext(outer))
            context = CColorRouter::getContext(outer);
        else
            context.steps = &target;
        // What is reported back starts afresh, so that the paints of a node's children don't count
        // for the node itself.
        context.modified = false;
        context.keptPlates = 0;
        // The note must lead to this object's own context. That is also why copying is ruled out:
        // the note of a copy would still point into the first object.
        state.note = &context;
    }
    static bool hasContext(const CTransformState& state) { return state.note.is<CConversionContext>(); }
    CScope(const CScope&) = delete;
    CScope& operator=(const CScope&) = delete;

    CConversionContext context;
    CTransformState state;
};

// The walk. The class below it adds the setters.
class CColorConverterWalk : public CTransform<IColorConverterTransform> {
public:
    // The same brush can come out differently under another intent, in another group or on another
    // kind of mark. The state is therefore part of the cache key, and hashState() below adds the
    // context to it.
    CColorConverterWalk(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(
              root, abort,
              {.colors = true, .type3Fonts = true, .tracking = {.renderingIntent = true}, .stateInCacheKey = true}) {}

    Node transform(Ref<IDOMNode> node, bool& changed, bool, const State& outer) override {
        if (!node)
            throwError(errBadArguments);
        changed = false;
        if (m_settings.skipRenderedNodes && isPropertySet(*node, "Rendered", false))
            return node;
        CScope scope(outer, *m_target);
        describeNode(*node, scope.context);
        // Kept in this frame so that the pointer in the context stays good during the whole walk
        // below. Only the outermost node makes the search, since nodes further down find the
        // pointer in their copy of the context.
        std::optional<CPageColorants> colorants;
        if (!scope.context.pageColorants && m_settings.changesSpots())
            scope.context.pageColorants = &colorants.emplace(m_router.findPageColorants(node));
        Node result = CTransform::transform(node, changed, true, scope.state);
        // One paint with changed inks is enough to clear the mode. To set it, each paint must have
        // kept its plate: a path with fill and stroke needs keptPlates to be 2, and with 1 its
        // mode stays as it was.
        if (result && scope.context.modified)
            setOverprintMode(*result, false);
        else if (result && scope.context.keptPlates > 0 && scope.context.keptPlates == countPaints(*result))
            setOverprintMode(*result, true);
        return result;
    }

    // ----- groups

    Node transformFixedPage(Ref<IDOMFixedPage> page, bool& changed, bool, const State& state) override {
        const shared_ptr<IDOMTransparencyGroup> group = m_settings.useGroupColorSpaces ? page->getPageGroup() : nullptr;
        const shared_ptr<IDOMColorSpace> space = group ? group->getColorSpace() : nullptr;
        CScope scope(state, *m_target);
        // The step goes in front of the chain, so colours first enter the space of the page's
        // group and from there go on to the target. It is held here because the contexts below
        // only point to it.
        std::optional<CConversionStep> step;
        // Without transparency nothing is blended, in whatever space.
        if (space && !areBothInks(space, scope.context.steps->colorSpace) &&
            (isPropertySet(*page, "HadTransparency", false) || checkNodeForTransparency(getFactory(), *page)))
            scope.context.steps = &step.emplace(space, eIntentRelativeColorimetric, eBPCDefault, scope.context.steps);
        return CTransform::transformFixedPage(page, changed, true, scope.state);
    }

    // Only an isolated group adds a step, since any other blends in the space around it. With
    // DeviceRGB as the target and an isolated DeviceGray group, red goes through gray first and
    // ends with three equal components. A space equivalent to the one around it would change
    // nothing and is left out.
    Node transformTransparencyGroup(Ref<IDOMTransparencyGroup> group, bool& changed, bool descend,
                                    const State& state) override {
        const bool blends = m_settings.useGroupColorSpaces && group->getIsolated();
        const shared_ptr<IDOMColorSpace> space = blends ? group->getColorSpace() : nullptr;
        CScope scope(state, *m_target);
        std::optional<CConversionStep> step;
        if (space && !areBothInks(space, scope.context.steps->colorSpace) &&
            !scope.context.steps->colorSpace->isEquivalent(space, false)) {
            // As the renderer does, this takes no notice of the intent that the space's profile names for itself.
            const bool hasIntent = m_settings.useNodeRenderingIntent && state.hasRenderingIntent;
            const eRenderingIntent intent = hasIntent ? state.renderingIntent : eIntentRelativeColorimetric;
            scope.context.steps = &step.emplace(space, intent, state.blackPointCompensation, scope.context.steps);
        }
        return CTransform::transformTransparencyGroup(group, changed, descend, scope.state);
    }

    Node transformCharPathGroup(Ref<IDOMCharPathGroup> group, bool& changed, bool, const State& state) override {
        // The path drawn by the pen is announced as text, so that black outlines of letters are
        // treated like black letters. The clipped content and the children get the plain state. If
        // one of the first two steps fails, the children aren't converted at all.
        CScope ofPen(state, *m_target);
        ofPen.context.strokesText = true;
        if (!transformStrokePath(*group, changed, ofPen.state) || !transformClippedContent(*group, changed, state))
            return nullptr;
        transformChildren(*group, changed, state);
        return group;
    }

    // ----- brushes

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        // The temporary scope lives until the end of the full expression and so lasts for the
        // whole nested call. What is noted in its context is dropped with it, as there is no node
        // here to receive it.
        if (!CScope::hasContext(state))
            return transformBrush(brush, use, CScope(state, *m_target).state);
        // The marks of such a pattern take the colour that the pattern is painted with, so their
        // own brushes have nothing to convert.
        if (brush && state.uncoloredPattern)
            return brush;
        Brush result = CTransform::transformBrush(brush, use, state);
        // A mask counts by its alpha, whatever becomes of its inks.
        if (!result && use == eBrushUseOpacityMask)
            return brush;
        // What is noted in this context is read by transform() once the node is done. A brush
        // counts only if it is a new object and its inks really changed, not if its colour merely
        // got another name.
        CConversionContext& context = CColorRouter::getContext(state);
        if (result && result != brush && !m_settings.keepOverprintMode && !isInTarget(*brush, context) &&
            changesInks(*result)) {
            if (keepsPlate(*brush, context))
                ++context.keptPlates;
            else
                context.modified = true;
        }
        return result;
    }

    Brush transformGradientBrush(Ref<IDOMGradientBrush> brush, const State& state) override {
        // A stop that stayed pure black would leave a step in the gradient.
        CScope scope(state, *m_target);
        scope.context.kind = CConversionContext::eOther;
        return CTransform::transformGradientBrush(brush, scope.state);
    }

    Brush transformShadingPatternBrush(Ref<IDOMShadingPatternBrush> brush, const State& state) override {
        return convertShadingBrush(m_router, brush, state);
    }

    Brush transformSoftMaskBrush(Ref<IDOMSoftMaskBrush> brush, const State& state) override {
        // Masks of other types go on to the base class whatever the setting says.
        if (!m_settings.convertSoftMasks && brush->getMaskType() == IDOMSoftMaskBrush::eLuminosity)
            return brush;
        return CTransform::transformSoftMaskBrush(brush, state);
    }

    Brush transformMaskedBrush(Ref<IDOMMaskedBrush> brush, const State& state) override {
        return transformSubBrush(brush, state);
    }

    // Stencils have no colours to convert.
    Node transformGlyph(Ref<IDOMGlyph> glyph, bool& changed, bool descend, const State& state) override {
        return glyph->isColored() ? CTransform::transformGlyph(glyph, changed, descend, state) : glyph;
    }
    // A font is the same font in whatever run it is shown.
    Font transformFont(Ref<IDOMFont> font, uint32_t& faceIndex, const State& state) override {
        // The scope is a copy, so clearing the flag for the font leaves the context of the run as
        // it was.
        CScope scope(state, *m_target);
        scope.context.fillOverprint = false;
        return CTransform::transformFont(font, faceIndex, scope.state);
    }

    // ----- colours and images

    // The space of a group follows its marks. Otherwise black ink alone would come out of the group as a mix of inks.
    shared_ptr<IDOMColorSpace> transformColorSpace(Ref<IDOMColorSpace> space, const State& state) override {
        if (!CScope::hasContext(state))
            return transformColorSpace(space, CScope(state, *m_target).state);
        // The last hop names the space in which the route ends. Without any hop the space stays as
        // it is.
        const std::vector<CColorRouter::CHop> hops = m_router.findHops(space, state);
        return hops.empty() ? space : hops.back().space;
    }

    shared_ptr<IDOMColor> transformColor(Ref<IDOMColor> color, const State& state) override {
        checkAbort();
        if (!color)
            throwError(errBadArguments);
        if (!CScope::hasContext(state))
            return transformColor(color, CScope(state, *m_target).state);
        const shared_ptr<IDOMColorSpace> space = color->getColorSpace();
        // A colour in the target space with no group on its way is finished. Comparing pointers is
        // cheap, and an equal space in another object merely takes the longer way. DeviceN colours
        // don't take this shortcut, so that convertColor() decides about their inks.
        const bool isHome = space == m_settings.targetColorSpace && !CColorRouter::getContext(state).steps->next;
        if (!isDeviceN(getBaseOf(space)) &&
            ((isHome && !m_settings.leaveDeviceColor) || !m_router.needsConversion(space)))
            return color;
        // Pages use few colours, over and over.
        uint64_t key = color->hashOrThrow();
        hashState(key, state);
        // For a colour that didn't change, the caller gets back its own object and not the equal
        // one that was cached first, so that comparing pointers shows that nothing happened.
        if (CKnownColor known; m_colors.contains(key, known))
            return known.unchanged ? color : known.result;
        const shared_ptr<IDOMColor> result = convertColor(m_router, color, state);
        m_colors.insert(key, {result == color, result});
        return result;
    }

    shared_ptr<IDOMImage> transform(Ref<IDOMImage> image, const State& state) override {
        if (!CScope::hasContext(state))
            return transform(image, CScope(state, *m_target).state);
        if (image && m_settings.skipRenderedNodes && image->isRenderedImage())
            return image;
        return CTransform::transform(image, state);
    }

    shared_ptr<IDOMImage> transformImage(Ref<IDOMImage> image, const State& state) override {
        // Where no colour space is found, there is nothing to convert from, and the image stays.
        const shared_ptr<IDOMColorSpace> space = findColorSpace(*image);
        return space ? convertImage(m_router, *getRoot(), image, space, state) : image;
    }

    void hashState(uint64_t& key, const State& state) override {
        if (!CScope::hasContext(state)) // an annotation's appearance has no node above it
            return hashState(key, CScope(state, *m_target).state);
        CTransform::hashState(key, state);
        const CConversionContext& context = CColorRouter::getContext(state);
        // Whatever can alter a converted colour has to go into the key, or the caches would return
        // results from another context. The kind of mark counts only while black is preserved, so
        // that text and graphics share their entries otherwise. All elements are uint64_t, so no
        // padding gets into the hash.
        const bool keepsBlack = m_settings.preserveBlackText || m_settings.preserveBlackGraphics;
        const uint64_t parts[] = {context.steps->hash,
                                  context.pageColorants ? context.pageColorants->hash : 0,
                                  uint64_t(keepsBlack ? context.kind : 0),
                                  m_router.knocksOut(state),
                                  state.uncoloredPattern,
                                  context.staysGray};
        hashBytes(parts, sizeof parts, key);
    }

    void flushCache() override {
        CTransform::flushCache();
        m_colors.clear();
    }

protected:
    // T is deduced from the member pointer alone, so that the value may convert to it, as a
    // DeviceRGB space does to a general one. The final step of the chains holds the target and is
    // made anew. m_target is empty until the first call, which the constructor of the class below
    // makes.
    template<class T> void set(T Settings::*setting, const std::type_identity_t<T>& value) {
        m_settings.*setting = value;
        m_target.emplace(m_settings.targetColorSpace, eIntentRelativeColorimetric, eBPCDefault, nullptr);
        flushCache();
    }

    Settings m_settings;

private:
    struct CKnownColor {
        bool unchanged = false;
        shared_ptr<IDOMColor> result;
    };

    // The inks of a group are blended as those around it. On a way through another printer's profile, black ink would
    // become a mix of four.
    static bool areBothInks(const shared_ptr<IDOMColorSpace>& group, const shared_ptr<IDOMColorSpace>& around) {
        // Four components stand for inks here, so DeviceCMYK and a printer's ICC space count
        // alike.
        return group->getNumComponents() == 4 && around->getNumComponents() == 4;
    }

    // Black ink stands for gray. Of a gray that is written as a mix with no cyan, magenta and yellow, an inverting
    // transfer function would make full amounts of these.
    bool staysGray(const IDOMNode& node) const {
        // Only the presence of the property matters, and its value isn't looked at.
        PValue function;
        return m_settings.targetColorSpace->getNumComponents() == 4 && node.hasProperties() &&
               node.getProperty(nodekey::deviceFunctions[0], function);
    }

    void describeNode(const IDOMNode& node, CConversionContext& context) const {
        context.staysGray = staysGray(node);
        // Reading the flag uses it up, so it holds for the path that the pen draws and not for any
        // node inside that. The other fields are set anew because the context began as a copy of
        // the outer node's.
        const bool strokesText = std::exchange(context.strokesText, false);
        context.kind = CConversionContext::eOther;
        context.fillOverprint = context.strokeOverprint = false;
        if (node.getNodeType() == eNodeGlyphs) {
            context.kind = CConversionContext::eText;
            context.fillOverprint = static_cast<const IDOMGlyphs&>(node).getOverprint();
        } else if (node.getNodeType() == eNodePath) {
            context.kind = strokesText ? CConversionContext::eText : CConversionContext::eGraphics;
            context.fillOverprint = static_cast<const IDOMPathNode&>(node).getFillOverprint();
            context.strokeOverprint = static_cast<const IDOMPathNode&>(node).getStrokeOverprint();
        }
    }

    static void setOverprintMode(IDOMNode& node, bool on) {
        if (node.getNodeType() == eNodePath)
            static_cast<IDOMPathNode&>(node).setOverprintMode(on);
        else if (node.getNodeType() == eNodeGlyphs)
            static_cast<IDOMGlyphs&>(node).setOverprintMode(on);
    }

    // The number that keptPlates has to reach. A run of glyphs counts as one paint.
    static uint32_t countPaints(const IDOMNode& node) {
        const auto* const path = dynamic_cast<const IDOMPathNode*>(&node);
        return path && path->getFill() && path->getStroke() ? 2 : 1;
    }

    // An overprinted colour that names an ink leaves the others alone, such as black text or a spot colour. As a mix of
    // inks it needs the overprint mode for that.
    bool keepsPlate(const IDOMBrush& brush, const CConversionContext& context) const {
        // This needs the brush from before the conversion, whose DeviceN space still names the
        // ink. Overprinted black text becomes 0 0 0 1, and with the mode on, its three zeros leave
        // the cyan, magenta and yellow beneath alone.
        const shared_ptr<IDOMColorSpace>& target = m_settings.targetColorSpace;
        if (!(context.fillOverprint || context.strokeOverprint) || context.steps->next ||
            target->getColorSpaceType() != eColorSpaceDeviceCMYK || brush.getBrushType() != eSolidColorBrush)
            return false;
        return isDeviceN(static_cast<const IDOMSolidColorBrush&>(brush).getColor()->getColorSpace());
    }

    // A colour in the profile that stands for the target's inks only gets another name.
    bool isInTarget(const IDOMBrush& brush, const CConversionContext& context) const {
        // With a group on the way, the values may change even where both ends are equivalent.
        return !context.steps->next && brush.getBrushType() == eSolidColorBrush &&
               static_cast<const IDOMSolidColorBrush&>(brush).getColor()->getColorSpace()->isEquivalent(
                   m_settings.targetColorSpace, false);
    }

    // Told from the converted brush, since it may have come from the cache. Of images, only those whose spots were
    // merged count, and the marks of a pattern have an overprint mode of their own.
    bool changesInks(IDOMBrush& result) const {
        shared_ptr<IDOMColorSpace> space;
        if (const auto* solid = dynamic_cast<IDOMSolidColorBrush*>(&result))
            space = solid->getColor()->getColorSpace();
        else if (const auto* shading = dynamic_cast<IDOMShadingPatternBrush*>(&result))
            space = shading->getColorSpace();
        else if (const auto* pattern = dynamic_cast<IDOMTilingPatternBrush*>(&result);
                 pattern && pattern->getPatternColor())
            space = pattern->getPatternColor()->getColorSpace();
        else if (const auto* image = dynamic_cast<IDOMImageBrush*>(&result))
            return hasMergedSpots(image->getImageSource());
        else if (dynamic_cast<IDOMGradientBrush*>(&result))
            return !m_settings.preserveBlackText && !m_settings.preserveBlackGraphics;
        // A result that is still DeviceN while spots aren't handled has kept its inks, and only
        // its description changed. A brush for which no space was found, such as a pattern with
        // colours of its own, doesn't count either.
        const bool onlyRelabelled = space && isDeviceN(space) && !m_settings.handlesSpots();
        return space && !onlyRelabelled;
    }

    std::optional<CConversionStep> m_target;
    // Has to be declared after m_settings, from which it is initialized, as members are built in
    // the order of their declaration.
    CColorRouter m_router{getFactory(), m_settings};
    CEDLCache<CKnownColor> m_colors{0, 1024};
};

class CColorConverterTransform : public CColorConverterWalk {
public:
    // The first settings are assigned directly and set() comes last. It fills m_target, without
    // which no scope can be made.
    CColorConverterTransform(Ref<IDrunVexa> root, Ref<IAbort> abort) : CColorConverterWalk(root, abort) {
        const shared_ptr<IColorManager> manager = IColorManager::create(getFactory());
        m_settings.preserveBlackText = manager->getPreserveBlackForText();
        m_settings.preserveBlackGraphics = manager->getPreserveBlackForGraphics();
        m_settings.cacheConvertedImages = dizGetEnv("VEXA_DONT_CACHE_CONVERTED_IMAGES").empty();
        set(&Settings::targetColorSpace, IDOMColorSpaceDeviceRGB::create(getFactory()));
    }

    void setTargetColorSpace(Ref<IDOMColorSpace> space) override {
        // Null is taken for Indexed, so that one test refuses both.
        const eColorSpaceType kind = space ? space->getColorSpaceType() : eColorSpaceIndexed;
        if (kind == eColorSpaceIndexed || kind == eColorSpaceDeviceN || kind == eColorSpaceDeviceCMY)
            throwError(errBadArguments);
        set(&Settings::targetColorSpace, space);
    }
    shared_ptr<IDOMColorSpace> getTargetColorSpace() const override { return m_settings.targetColorSpace; }
    void setTargetProfile(Ref<IDOMICCProfile> profile) override {
        if (!profile)
            throwError(errBadArguments);
        setTargetColorSpace(IDOMColorSpaceICCBased::create(getFactory(), profile));
    }
    void setTargetDefaultCMYK() override {
        setTargetProfile(IColorManager::create(getFactory())->getDefaultCMYKProfile());
    }

    void setRenderingIntent(eRenderingIntent intent) override {
        if (intent < eIntentPerceptual || intent > eIntentAbsoluteColorimetric)
            throwError(errBadArguments);
        set(&Settings::renderingIntent, intent);
    }
    void setUseNodeRenderingIntent(bool use) override { set(&Settings::useNodeRenderingIntent, use); }
    void setPreserveBlack(bool text, bool graphics) override {
        set(&Settings::preserveBlackText, text);
        set(&Settings::preserveBlackGraphics, graphics);
    }
    void setLeaveDeviceColor(bool leave) override { set(&Settings::leaveDeviceColor, leave); }
    void setDeviceTargetByComponents(bool on) override { set(&Settings::deviceTargetByComponents, on); }
    void setCheckDeviceNAlternate(bool check) override { set(&Settings::checkDeviceNAlternate, check); }
    void setCheckDeviceNColorants(bool check) override { set(&Settings::checkDeviceNColorants, check); }
    void setPreserveDeviceN(bool preserve) override { set(&Settings::preserveDeviceN, preserve); }
    void setKeepEquivalentIndexedBase(bool keep) override { set(&Settings::keepEquivalentIndexedBase, keep); }
    void setSkipRenderedNodes(bool skip) override { set(&Settings::skipRenderedNodes, skip); }
    void setForceIndexedConversion(bool force) override { set(&Settings::forceIndexedConversion, force); }
    void setConvertSoftMasks(bool convert) override { set(&Settings::convertSoftMasks, convert); }
    void setUseGroupColorSpaces(bool use) override { set(&Settings::useGroupColorSpaces, use); }
    void setKeepOverprintMode(bool keep) override { set(&Settings::keepOverprintMode, keep); }

    // For ICC spaces this sets the flags of all numbers of components at once. A choice made with
    // setConvertICCComponents() therefore has to come after it to last.
    void setConvertColorSpaceKind(eColorSpaceType kind, bool convert) override {
        m_settings.convertKind[checkedKind(kind)] = convert;
        if (kind == eColorSpaceICCBased)
            m_settings.convertICCComponents = convert ? ~0ull : 0;
        flushCache();
    }
    bool getConvertColorSpaceKind(eColorSpaceType kind) const override {
        return m_settings.convertKind[checkedKind(kind)];
    }
    void setConvertICCComponents(uint8_t components, bool convert) override {
        if (components < 1 || components > m_settings.convertICCComponents.size())
            throwError(errBadArguments);
        // The flags count from 0, so that of four components is number 3.
        m_settings.convertICCComponents[components - 1] = convert;
        flushCache();
    }
    // Both parts form one number that sorts as versions do: 4.2 becomes 1026 and 2.4 becomes 516.
    void setMaxICCVersion(uint8_t major, uint8_t minor) override {
        set(&Settings::maxICCVersion, uint16_t(major * 256 + minor));
    }

    void setSpotColorHandling(bool process, bool useList, const Colorants& colorants, const Names& retain,
                              const Names& drop, bool whiteForRemoved) override {
        m_settings.processSpotColors = process;
        m_settings.useSpotColorantList = useList;
        m_settings.spotColorants = colorants;
        m_settings.retainSpotNames = retain;
        m_settings.dropSpotNames = drop;
        m_settings.whiteForRemovedSpots = whiteForRemoved;
        flushCache();
    }

private:
    static size_t checkedKind(eColorSpaceType kind) {
        // The cast would turn a negative value into a huge one, so a single comparison guards both
        // ends of convertKind.
        if (size_t(kind) > eColorSpaceDeviceCMY)
            throwError(errBadArguments);
        return size_t(kind);
    }
};

} // namespace

shared_ptr<IColorConverterTransform> IColorConverterTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                      const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CColorConverterTransform>(root, abort);
}

} // namespace DrunVexa
