/*
 * Decides whether a colour space must be converted and lists the conversions that lead from it to
 * the target. Spaces with spot inks can instead get a route that merges the inks, and callers ask
 * for that before they ask for hops. Both ways walk the chain of steps from the context in the
 * state's note, and the settings stored in one step apply to the conversion into the next. Answers
 * that need sample conversions, and DeviceN spaces described anew, are cached under hashes of
 * everything that they depend on.
 */
#include "transforms/colour/route.h"

#include "transforms/scanners/spotinks.h"

#include "common/libcmm/colormanager.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/resources/domiccprofile.h"

#include <algorithm>
#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

using Colorants = IColorConverterTransform::Colorants;

// DeviceN counts as a device space here, so leaveDeviceColor also keeps spot colours out of the
// ordinary way. Indexed doesn't count, but needsConversion reaches its base by asking again.
bool isDeviceSpace(eColorSpaceType kind) {
    return kind == eColorSpaceDeviceRGB || kind == eColorSpaceDeviceGray || kind == eColorSpaceDeviceCMYK ||
           kind == eColorSpaceDeviceN;
}

// Whether the test holds for the own space of one of the colorants.
template<class F> bool anyColorantSpace(const IDOMColorSpaceDeviceN& space, F&& test) {
    for (uint8_t i = 0; i < space.getNumComponents(); ++i)
        if (const shared_ptr<IDOMColorSpace> own = space.getColorant(i)->getAlternateSpace(); own && test(own))
            return true;
    return false;
}

// A space that doesn't tell what its inks look like depends on the list for them.
bool hasUnlistedSpotColorants(const shared_ptr<IDOMColorSpaceDeviceN>& space, const Colorants& list) {
    // These names are never reported as missing, since they are no spot inks. With "Cyan" and
    // "Orange" in the space, only "Orange" has to be in the list.
    constexpr std::string_view noSpots[] = {"None", "Cyan", "Magenta", "Yellow", "Black"};
    if (!deviceNHasIneffectiveColorant(space))
        return false;
    for (uint8_t i = 0; i < space->getNumComponents(); ++i) {
        const CEDLString name = space->getColorantName(i);
        if (std::ranges::find(noSpots, name) == std::end(noSpots) &&
            std::ranges::find(list, name, &IDOMColorSpaceDeviceN::CColorantInfo::name) == list.end())
            return true;
    }
    return false;
}

} // namespace

shared_ptr<IDOMColorSpace> getBaseOf(const shared_ptr<IDOMColorSpace>& space) {
    if (space->getColorSpaceType() != eColorSpaceIndexed)
        return space;
    return static_cast<IDOMColorSpaceIndexed&>(*space).getUnderlyingSpace();
}

// The hash takes in that of the next step, so a chain must be built from the target backwards. It
// isn't updated when a step changes later. The next step isn't owned and must outlive this one.
CConversionStep::CConversionStep(const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent,
                                 eBlackPointCompensation compensation, const CConversionStep* next)
    : colorSpace(space), renderingIntent(intent), blackPointCompensation(compensation), next(next), hash(0) {
    if (!space->hash(hash))
        throwError(errBadColorSpace, "Failed to hash the  group color space");
    hashValue(intent, hash);
    hashValue(compensation, hash);
    hashValue(next ? next->hash : 0, hash);
}

// ----- the ordinary way

bool CColorRouter::needsConversion(const Space& space) const {
    const eColorSpaceType kind = space->getColorSpaceType();
    if (m_settings.leaveDeviceColor && isDeviceSpace(kind))
        return false;
    // This branch answers for ICCBased completely, so the bit for that kind in convertKind isn't
    // looked at here.
    if (kind == eColorSpaceICCBased) {
        // A format without Lab has no way to write the values that go with its profile either.
        if (m_settings.convertKind[eColorSpaceLAB] && static_cast<IDOMColorSpaceICCBased&>(*space).isLab())
            return true;
        // Three components ask bit 2, four ask bit 3. The remainder keeps the index within the 32
        // bits.
        const auto converts = [this](uint8_t components) {
            return m_settings.convertICCComponents[(components - 1) % 32];
        };
        // A format that lacks spaces of five inks knows no more about three or four inks of any kind.
        constexpr uint8_t manyInks = 5;
        if (converts(space->getNumComponents()) ||
            (converts(manyInks) && !IColorManager::create(m_factory)->getProfileForSpace(space)->suitsDocuments()))
            return true;
        uint8_t major = 0, minor = 0;
        // Without a limit the version stays 0.0 and the comparison below is false. With a limit of
        // 1024, which is 4.0, a profile of version 4.2 gives 4 * 256 + 2 = 1026 and is converted.
        if (m_settings.maxICCVersion)
            static_cast<IDOMColorSpaceICCBased&>(*space).getProfile()->getVersion(major, minor);
        return major * 256 + minor > m_settings.maxICCVersion;
    }
    if (m_settings.convertKind[kind])
        return true;
    // An Indexed space that may stay Indexed still has to change when its base does.
    if (kind == eColorSpaceIndexed)
        return needsConversion(getBaseOf(space));
    if (kind != eColorSpaceDeviceN || !m_settings.checkDeviceNAlternate)
        return false;
    const auto& deviceN = static_cast<IDOMColorSpaceDeviceN&>(*space);
    // The space is converted if its alternate space has to be, or, where the settings ask for it,
    // if the own space of a single colorant has to be.
    return needsConversion(deviceN.getAlternateSpace()) ||
           (m_settings.checkDeviceNColorants &&
            anyColorantSpace(deviceN, [this](const Space& own) { return needsConversion(own); }));
}

eRenderingIntent CColorRouter::getIntent(const IDOMColorSpace& space, const CTransformState& state) const {
    return m_settings.useNodeRenderingIntent ? state.getRenderingIntent(space) : space.getRenderingIntent();
}

// Returns a table of the colours that the tints have in the target, or null when very many inks would make it too
// large.
static shared_ptr<IDOMFunction> convertTintTransform(IEDLClassFactory* factory, const IDOMColorSpaceDeviceN& space,
                                                     const shared_ptr<IDOMColorSpace>& target,
                                                     const CColorRouter::CHop& hop) {
    // This many samples lie along each tint, by the number of inks.
    constexpr uint32_t sizes[] = {256, 33, 17, 9, 7, 5, 4, 3, 3, 2, 2, 2, 2, 2};
    const uint32_t inks = space.getNumComponents();
    // The table covers up to 14 inks. For more, retargetDeviceN keeps the space that it built from
    // the full tints alone.
    if (inks > std::size(sizes))
        return nullptr;
    // The grid has size to the power of inks points, so the size falls as inks are added: 33 * 33
    // = 1089 points for two inks, 9^4 = 6561 for four, and never more than 3^9 = 19683.
    const uint32_t size = sizes[inks - 1];
    IDOMSampledFunction::Data data;
    data.numInputs = inks;
    data.numOutputs = target->getNumComponents();
    data.bitsPerSample = 8;
    uint32_t count = 1;
    for (uint32_t ink = 0; ink < inks; ++ink) {
        data.domain.push_back(0);
        data.domain.push_back(1);
        data.size.push_back(size);
        count *= size;
    }
    std::vector<float> tints;
    // The digits of i, written in base size, are the positions along the tints, with the first ink
    // varying fastest, as a sampled function expects. With two inks and size 33, i = 34 has the
    // digits 1 and 1, so both tints are 1/32.
    for (uint32_t i = 0; i < count; ++i)
        for (uint32_t ink = 0, rest = i; ink < inks; ++ink, rest /= size)
            tints.push_back(float(rest % size) / float(size - 1));
    const shared_ptr<IDOMColorSpace> alternate = space.getAlternateSpace();
    std::vector<float> colors(size_t(count) * alternate->getNumComponents()),
        converted(size_t(count) * data.numOutputs);
    // The tints first become colours in the alternate space, and these are then converted to the
    // target in one call.
    space.getTintTransform()->evaluateSamples(count, tints.data(), colors.data());
    IColorManager::create(factory)->convertColors(int32_t(count), false, alternate, target, hop.intent,
                                                  hop.blackPointCompensation, colors.data(), converted.data());
    for (uint32_t k = 0; k < data.numOutputs; ++k) {
        const auto [min, max] = componentRangeOf(*target, k);
        data.range.push_back(min);
        data.range.push_back(max);
    }
    for (size_t i = 0; i < converted.size(); ++i) {
        // The range holds a minimum and a maximum for each output, and the outputs of one point
        // lie side by side.
        const float* const range = &data.range[uint32_t(2 * (i % data.numOutputs))];
        // The value is scaled to its place in the range, because a sample of 8 bits spans the
        // whole range. In a range from 0 to 1, 0.5 gives 127.5 and is stored as 128.
        const float share = (converted[i] - range[0]) / (range[1] - range[0]);
        data.samples.push_back(uint8_t(std::lround(std::clamp(share, 0.0F, 1.0F) * 255)));
    }
    return IDOMSampledFunction::create(factory, data);
}

// The same colorants, described in the target. Null for a space that doesn't tell what they look like.
CColorRouter::Space CColorRouter::retargetDeviceN(const shared_ptr<IDOMColorSpaceDeviceN>& space, const Space& target,
                                                  const CHop& hop) const {
    const auto differs = [&target](const Space& other) { return !other->isEquivalent(target, true); };
    // The colorants' own spaces are ignored only when the settings check alternate spaces but not
    // colorants. In that case needsConversion ignores them as well.
    const bool colorantsCount = !m_settings.checkDeviceNAlternate || m_settings.checkDeviceNColorants;
    if (!differs(space->getAlternateSpace()) && !(colorantsCount && anyColorantSpace(*space, differs)))
        return space;
    // With null, resolveStepTarget falls back to the plain target, and the inks are converted
    // away.
    if (deviceNHasIneffectiveColorant(space))
        return nullptr;
    // The key holds all that the result depends on besides the fixed settings. The space in the
    // hop is left out because findHops hasn't set it for this step yet.
    uint64_t key = space->hashOrThrow();
    hashValue(target->hashOrThrow(), key);
    hashValue(hop.intent, key);
    hashValue(hop.blackPointCompensation, key);
    if (Space known; m_retargeted.contains(key, known))
        return known;
    Colorants colorants(space->getNumComponents());
    for (uint8_t i = 0; i < colorants.size(); ++i) {
        // Each ink is converted alone at full strength, which gives the colour that describes it
        // in the target.
        const shared_ptr<IDOMColor> color = getFullTint(m_factory, space, i);
        color->convertToColorSpace(target, hop.intent, hop.blackPointCompensation, m_factory);
        colorants[i].name = space->getColorantName(i);
        for (uint32_t k = 0; k < target->getNumComponents(); ++k)
            colorants[i].components.push_back(color->getComponentValue(k));
    }
    auto result = IDOMColorSpaceDeviceN::createFromColorantInfo(m_factory, colorants, target);
    // The table replaces the tint transform made from the full tints, so that mixtures and partial
    // tints follow the original space. The colorants described above are carried over.
    if (const shared_ptr<IDOMFunction> tintTransform = convertTintTransform(m_factory, *space, target, hop)) {
        IDOMColorSpaceDeviceN::Colorants described;
        for (uint8_t i = 0; i < colorants.size(); ++i)
            described.push_back(result->getColorant(i));
        result = IDOMColorSpaceDeviceN::create(m_factory, described, target, tintTransform);
    }
    m_retargeted.insert(key, result);
    return result;
}

CColorRouter::Space CColorRouter::resolveStepTarget(const Space& source, const CConversionStep& step,
                                                    const CHop& hop) const {
    Space target = step.colorSpace;
    // Only the last step is replaced, as steps before it are spaces of groups. One component, or
    // four and more, goes to DeviceCMYK, and two or three go to DeviceRGB.
    if (!step.next && m_settings.leaveDeviceColor && m_settings.deviceTargetByComponents) {
        const uint32_t components = source->getNumComponents();
        if (components == 1 || components >= 4)
            target = IDOMColorSpaceDeviceCMYK::create(m_factory);
        else
            target = IDOMColorSpaceDeviceRGB::create(m_factory);
    }
    // From here on, a DeviceN source keeps its inks if it can be described in the target.
    if (!m_settings.preserveDeviceN || !isDeviceN(source))
        return target;
    const Space retargeted = retargetDeviceN(dynamicCast<IDOMColorSpaceDeviceN>(source), target, hop);
    return retargeted ? retargeted : target;
}

std::vector<CColorRouter::CHop> CColorRouter::findHops(const Space& source, const CTransformState& state) const {
    std::vector<CHop> hops;
    const bool isGray = getBaseOf(source)->getColorSpaceType() == eColorSpaceDeviceGray;
    if (!needsConversion(source) || (isGray && getContext(state).staysGray))
        return hops;
    // To leave its palette is a conversion for an Indexed colour, even where its base stays.
    bool mustExpand = source->getColorSpaceType() == eColorSpaceIndexed && m_settings.convertKind[eColorSpaceIndexed];
    // Hops start from the base of an Indexed space, since its palette entries are colours in that
    // base.
    Space current = getBaseOf(source);
    CHop hop;
    hop.intent = getIntent(*source, state);
    hop.blackPointCompensation = state.blackPointCompensation;
    hop.isFirstStep = true;
    // The hop is copied with the intent and compensation that are set at this moment. Moving
    // current along makes the next hop start where this one ends.
    const auto add = [&](const Space& space, bool keepsValues) {
        hops.push_back(hop);
        hops.back().space = current = space;
        hops.back().keepsValues = keepsValues;
    };
    const shared_ptr<IColorManager> manager = IColorManager::create(m_factory);
    const bool printsInks = m_settings.targetColorSpace->getNumComponents() == 4;
    for (const CConversionStep* step = getContext(state).steps; step; step = step->next) {
        // An intent from the settings overrides that of the node and of every step.
        hop.intent = m_settings.renderingIntent.value_or(hop.intent);
        Space target = resolveStepTarget(current, *step, hop);
        // Black ink alone is lighter than the gray that it stands for. On a screen it would stay so.
        if (step->next && !printsInks && target->getColorSpaceType() == eColorSpaceDeviceCMYK &&
            current->getColorSpaceType() != eColorSpaceDeviceCMYK)
            target = manager->getEffectiveColorSpace(target);
        // If this gives another space, the colours are only relabelled with it, and the rest of
        // the step starts from there.
        if (const Space own = retargetDeviceColorants(m_factory, current, target, !step->next); own != current)
            add(own, true);
        // Gray that prints in black ink alone does so on every printer, as in the pictures that are rendered for it.
        const Space described =
            isDeviceN(current) ? static_cast<IDOMColorSpaceDeviceN&>(*current).getAlternateSpace() : current;
        const bool isBlackInk =
            printsInks && target->getColorSpaceType() == eColorSpaceICCBased && target->getNumComponents() == 4 &&
            described->getColorSpaceType() == eColorSpaceDeviceGray && manager->getConvertGrayToBlack();
        // The gray is really converted only into DeviceCMYK. The hop to the profile that follows
        // then relabels those values, so the black ink alone survives.
        if (isBlackInk)
            add(IDOMColorSpaceDeviceCMYK::create(m_factory), false);
        // The exchange clears the flag, so only the first step is forced to add a hop between
        // equivalent spaces. Into DeviceN the tints stay the same and only their description
        // changes, so the values are kept.
        if (std::exchange(mustExpand, false) || !current->isEquivalent(target, true))
            add(target, isBlackInk || isDeviceN(target));
        // A step's settings are for the conversion out of it, so they must not be taken over
        // before its own hops are added.
        hop.intent = step->renderingIntent;
        hop.blackPointCompensation = step->blackPointCompensation;
        hop.isFirstStep = false;
    }
    return hops;
}

template<class F>
bool CColorRouter::remember(const Space& source, const CHop& hop, eQuestion question, F&& find) const {
    uint64_t key = source->hashOrThrow();
    hashValue(hop.space->hashOrThrow(), key);
    hashValue(hop.intent, key);
    hashValue(hop.blackPointCompensation, key);
    // Both questions share one cache, so without this an answer to one could be returned for the
    // other.
    hashValue(question, key);
    bool answer = false;
    if (!m_equivalences.contains(key, answer)) {
        answer = find();
        m_equivalences.insert(key, answer);
    }
    return answer;
}

bool CColorRouter::isEquivalent(const Space& source, const CHop& hop) const {
    // Spaces with different numbers of components are turned down before anything is hashed or
    // cached.
    return source->getNumComponents() == hop.space->getNumComponents() && remember(source, hop, eIsEquivalent, [&] {
               return source->isColorimetricallyEquivalent(hop.space, hop.intent, hop.blackPointCompensation);
           });
}

bool CColorRouter::keepsLevels(const Space& source, const CHop& hop) const {
    constexpr int32_t n = 3, steps = 9, points = steps * steps * steps;
    if (source->getColorSpaceType() != eColorSpaceICCBased || source->getNumComponents() != n ||
        hop.space->getNumComponents() != n)
        return false;
    // The test converts a grid of 9 * 9 * 9 = 729 colours, with levels in steps of 1/8. For i = 10
    // the digits in base 9 are 1, 1 and 0, so the colour is 0.125, 0.125, 0. A single component
    // that moves by more than 1/255 makes the answer false.
    return remember(source, hop, eKeepsLevels, [&] {
        float levels[points * n], converted[points * n];
        for (int32_t i = 0; i < points; ++i)
            for (int32_t c = 0, place = i; c < n; ++c, place /= steps)
                levels[i * n + c] = float(place % steps) / (steps - 1);
        IColorManager::create(m_factory)->convertColors(points, false, source, hop.space, hop.intent,
                                                        hop.blackPointCompensation, levels, converted);
        return std::ranges::equal(levels, converted, [](float a, float b) { return std::abs(a - b) <= 1.0F / 255; });
    });
}

bool CColorRouter::repeatsGrays(const Space& source, const CHop& hop) const {
    const eColorSpaceType from = source->getColorSpaceType(), to = hop.space->getColorSpaceType();
    if ((from != eColorSpaceDeviceGray && from != eColorSpacesGray) ||
        (to != eColorSpaceDeviceRGB && to != eColorSpacesRGB))
        return false;
    // The colour manager may have been given another meaning of gray.
    constexpr int32_t count = 5;
    const float grays[count] = {0, 0.25F, 0.5F, 0.75F, 1};
    float levels[3 * count];
    IColorManager::create(m_factory)->convertColors(count, false, source, hop.space, hop.intent,
                                                    hop.blackPointCompensation, grays, levels);
    // Each gray has three levels in a row, so i = 7 is the green of grays[2]. Half a level of 8
    // bits is allowed, a stricter limit than in keepsLevels.
    for (int32_t i = 0; i < 3 * count; ++i)
        if (std::abs(levels[i] - grays[i / 3]) > 0.5F / 255)
            return false;
    return true;
}

// ----- spot colours

CPageColorants CColorRouter::findPageColorants(const shared_ptr<IDOMNode>& node) const {
    CInks inks = findInks(m_factory, node);
    removeUndefinedInks(inks);
    CPageColorants colorants{inksToColorants(m_factory, inks, m_settings.targetColorSpace)};
    // The hash covers names and colours in list order, so pages whose lists are the same get the
    // same hash. It stays 0 for an empty list.
    for (const IDOMColorSpaceDeviceN::CColorantInfo& colorant : colorants.list) {
        hashBytes(colorant.name.data(), uint32_t(colorant.name.size()), colorants.hash);
        for (const float value : colorant.components)
            hashValue(value, colorants.hash);
    }
    return colorants;
}

std::unique_ptr<CColorRouter::CSpotRoute> CColorRouter::findSpotRoute(const Space& space, const CTransformState& state,
                                                                      bool preserveBlack) const {
    // A mark in "None" has no ink to lose. It never knocked anything out.
    if (!m_settings.handlesSpots() || !isDeviceN(getBaseOf(space)) || isAllNoneColorSpace(space))
        return nullptr;
    const auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(getBaseOf(space));
    const CConversionContext& context = getContext(state);
    const Space& target = m_settings.targetColorSpace;
    // Inks are gathered from the space itself only when the context has no list for the page.
    CInks ownInks = context.pageColorants ? CInks() : collectColorSpaceInks(deviceN);
    removeUndefinedInks(ownInks);
    const Colorants known =
        context.pageColorants ? context.pageColorants->list : inksToColorants(m_factory, ownInks, target);
    // An ink of unknown colour can't be merged, so the space is left to the ordinary way.
    if (hasUnlistedSpotColorants(deviceN, known))
        return nullptr;
    // The merger needs a target of four components. This is checked only once a space really calls
    // for spot handling, so other documents convert to any target.
    if (target->getNumComponents() != 4)
        throwError(errGeneralConfiguration);

    IDOMImageSpotMergerFilter::Data settings;
    const Space ownProcess = deviceN->getProcessColorSpace();
    settings.space = ownProcess && ownProcess->getNumComponents() == 4 ? nullptr : target;
    settings.useColorantList = m_settings.useSpotColorantList;
    // A list given in the settings takes precedence over the inks that were found.
    if (m_settings.useSpotColorantList)
        settings.colorants = m_settings.spotColorants.empty() ? known : m_settings.spotColorants;
    settings.keepNames = m_settings.retainSpotNames;
    settings.dropNames = m_settings.dropSpotNames;
    IDOMImageSpotMergerFilter::CProcessConversion conversion;
    conversion.intent = getIntent(*target, state);
    conversion.blackPointCompensation = state.blackPointCompensation;
    // One conversion is recorded for each step, with the settings shifted by one as in findHops.
    // For a group followed by the target, the first uses the intent and compensation of the state
    // and the second those of the group.
    for (const CConversionStep* step = context.steps; step; step = step->next) {
        conversion.space = step->colorSpace;
        conversion.intent = m_settings.renderingIntent.value_or(conversion.intent);
        settings.conversions.push_back(conversion);
        conversion.intent = step->renderingIntent;
        conversion.blackPointCompensation = step->blackPointCompensation;
    }
    return std::make_unique<CSpotRoute>(settings, CComplexColorConverter(m_factory, deviceN, settings, preserveBlack));
}

// White is needed only where the mark would have covered what lies below, which is when it doesn't
// overprint. Fills and strokes each ask their own overprint flag, and any other use of a brush
// gives false.
bool CColorRouter::knocksOut(const CTransformState& state) const {
    const CConversionContext& context = getContext(state);
    return m_settings.whiteForRemovedSpots && ((state.brushUse == eBrushUseFill && !context.fillOverprint) ||
                                               (state.brushUse == eBrushUseStroke && !context.strokeOverprint));
}

} // namespace DrunVexa
