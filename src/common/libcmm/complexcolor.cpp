/*
 * Reduces Indexed and DeviceN colours to spaces that the colour manager can convert. The
 * converter's constructor plans the work: each input becomes a process channel, stays a spot of
 * its own, is mixed into the process channels or is dropped. The conversion methods then gather
 * the process values, send them through the chain of conversions and let mix add the spots,
 * without changing the plan. The free functions at the end work without a converter and use the
 * mapping functions and tint transforms of the spaces themselves.
 */
#include "common/libcmm/complexcolor.h"

#include "controller/edlerror.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"

#include <algorithm>
#include <utility>

namespace DIZ {

namespace {

// In PDF, None marks nothing and All marks every plate. The order of processInks matters, because
// retargetDeviceColorants uses the position of a name as the component number.
constexpr std::string_view none = "None", all = "All", processInks[] = {"Cyan", "Magenta", "Yellow", "Black"};

bool contains(const CEDLVector<CEDLString>& names, const CEDLString& name) {
    return std::ranges::find(names, name) != names.end();
}

CEDLVector<CEDLString> colorantNames(const IDOMColorSpace& space) {
    CEDLVector<CEDLString> names;
    for (uint8_t i = 0; i < space.getNumComponents(); ++i)
        names.push_back(space.getColorantName(i));
    return names;
}

// Returns what the function makes of the colour, in another space and with the same alpha.
shared_ptr<IDOMColor> mapColor(IEDLClassFactory* factory, const IDOMColor& color, IDOMFunction& function,
                               const shared_ptr<IDOMColorSpace>& space) {
    CEDLVector<float> in(color.getColorSpace()->getNumComponents()), out(function.getNumOutputs());
    // The function gets bare pointers, so the sizes must agree before it is called.
    if (in.size() != function.getNumInputs() || out.size() != space->getNumComponents())
        throwError(errGeneral, "Tint transform has too many components");
    for (uint32_t i = 0; i < in.size(); ++i)
        in[i] = color.getComponentValue(i);
    function.evaluate(in.data(), out.data());
    return IDOMColor::createFromVector(factory, space, color.getAlpha(), out);
}

} // namespace

// Order matters here: setConversions compares with the process space that chooseProcessSpace has
// set, and the colorant info below is asked for in the final space that setConversions has set.
CComplexColorConverter::CComplexColorConverter(IEDLClassFactory* factory,
                                               const shared_ptr<IDOMColorSpaceDeviceN>& space,
                                               const IDOMImageSpotMergerFilter::Data& settings, bool preserveBlack)
    : m_factory(factory), m_preserveBlack(preserveBlack) {
    if (!factory || !space || settings.conversions.empty())
        throwError(errBadArguments);
    m_manager = IColorManager::create(factory);
    const Names processNames = chooseProcessSpace(space, settings.space);
    setConversions(space, settings.conversions);

    const auto ownInfo = space->getColorantInfo(factory, m_finalSpace);
    const auto& known = settings.colorants.empty() ? ownInfo : settings.colorants;

    // The outputs begin with the four process channels, each of them pure in its own component, so
    // the third has 0, 0, 1, 0. In m_processInputs, -1 stands for a channel that no input feeds.
    CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> outputs(processChannels);
    for (uint32_t i = 0; i < processChannels; ++i) {
        outputs[i].name = m_finalSpace->getColorantName(uint8_t(i));
        outputs[i].components.resize(processChannels);
        outputs[i].components[i] = 1;
        m_processInputs.push_back(-1);
    }
    bool mixesSpots = false;
    for (uint32_t i = 0; i < space->getNumComponents(); ++i) {
        const CEDLString name = space->getColorantName(uint8_t(i));
        Input& input = m_inputs.emplace_back();
        // Process names are looked up first, so dropNames and the colorant list have no effect on
        // them.
        auto process = std::ranges::find(processNames, name);
        if (process != processNames.end()) {
            m_processInputs[size_t(process - processNames.begin())] = int32_t(i);
            m_hasProcessInput = true;
            continue;
        }
        if (name == none || contains(settings.dropNames, name)) {
            m_needsProcessing = true;
            continue;
        }
        // A spot that is missing from the list isn't an error. It falls through and keeps a
        // channel of its own, as do All and the names in keepNames.
        if (settings.useColorantList && name != all && !contains(settings.keepNames, name)) {
            auto spot = std::ranges::find(known, name, &IDOMColorSpaceDeviceN::CColorantInfo::name);
            if (spot != known.end()) {
                if (spot->components.size() != processChannels)
                    throwError(errBadArguments);
                input.process = spot->components;
                m_needsProcessing = mixesSpots = true;
                continue;
            }
        }
        // Spots come after the process channels and keep the order of the input. Their look comes
        // from the space itself, even when the settings bring a colorant list.
        input.output = int32_t(outputs.size());
        outputs.push_back(ownInfo[i]);
    }

    // Process channels that nothing can reach are left out.
    const uint32_t spots = outputs.size() - processChannels;
    const bool converts = m_hasProcessInput && !m_conversions.empty();
    m_needsProcessing = m_needsProcessing || converts;
    // A conversion or a mixed spot can put ink into any of the four channels, so they must all
    // stay. Otherwise a channel without input would be zero throughout.
    if (!mixesSpots && !converts) {
        // Running downwards keeps the lower indices valid while entries are erased. Spots come
        // after the process channels, so each removal moves them down by one: with Cyan and one
        // spot, three channels go and the spot moves from output 4 to 1.
        for (uint32_t i = processChannels; i-- > 0;) {
            if (m_processInputs[i] >= 0)
                continue;
            outputs.erase(i);
            m_processInputs.erase(i);
            for (Input& input : m_inputs)
                --input.output;
        }
    }
    // All inputs were dropped. The target space stays null, and the methods that need it throw.
    if (outputs.empty())
        return;
    if (spots || outputs.size() < processChannels)
        m_targetSpace = IDOMColorSpaceDeviceN::createFromColorantInfo(factory, outputs, m_finalSpace);
    else
        m_targetSpace = m_finalSpace;
}

// Sets the space that the process inputs are in, and returns the names by which they are
// recognised, in the order of its components.
CComplexColorConverter::Names CComplexColorConverter::chooseProcessSpace(const shared_ptr<IDOMColorSpaceDeviceN>& space,
                                                                         const shared_ptr<IDOMColorSpace>& given) {
    m_processSpace = given ? given : space->getProcessColorSpace();
    if (given && given->getNumComponents() != processChannels)
        throwError(errBadArguments);
    // A process space of the DeviceN space that hasn't four components, such as an RGB one, is
    // replaced by DeviceCMYK, and its component names are ignored with it.
    if (!m_processSpace || m_processSpace->getNumComponents() != processChannels)
        m_processSpace = IDOMColorSpaceDeviceCMYK::create(m_factory);
    else if (!given && !space->getProcessComponentNames().empty()) {
        if (space->getProcessComponentNames().size() != processChannels)
            throwError(errBadColorSpace,
                       "DeviceN number of process color names does not match the number of process color components");
        return space->getProcessComponentNames();
    }
    return colorantNames(*m_processSpace);
}

void CComplexColorConverter::setConversions(const shared_ptr<IDOMColorSpaceDeviceN>& space,
                                            const CEDLVector<Conversion>& conversions) {
    m_conversions = conversions;
    // A single conversion may leave its space open and then goes to the alternate space. In a
    // longer chain, a missing space is an error.
    if (!m_conversions.back().space && m_conversions.size() == 1)
        m_conversions.back().space = space->getAlternateSpace();
    // Steps in between may have fewer than four components but not more, because convertProcess
    // has room for four per colour. The last one needs exactly four.
    for (const Conversion& conversion : m_conversions)
        if (!conversion.space || conversion.space->getNumComponents() > processChannels)
            throwError(errBadArguments);
    m_finalSpace = m_conversions.back().space;
    if (m_finalSpace->getNumComponents() != processChannels)
        throwError(errBadArguments);
    // If all steps stay in the process space, there is nothing to convert. An empty list means
    // just that from here on, so the final space must have been taken from it before.
    if (std::ranges::all_of(m_conversions, [&](const Conversion& conversion) {
            return colorSpacesEqual(conversion.space, m_processSpace);
        }))
        m_conversions.clear();
}

void CComplexColorConverter::checkUse() const {
    if (!m_needsProcessing || !m_targetSpace)
        throwError(errGeneral, "Called when no processing is required or where a null result would occur");
}

shared_ptr<IDOMColorSpace> CComplexColorConverter::getTargetSpace() const {
    if (!m_targetSpace)
        throwError(errGeneral, "Internal Error: Target color space missing");
    return m_targetSpace;
}

// Converts colours of four values in place.
void CComplexColorConverter::convertProcess(uint32_t count, float* values, bool preserveBlack) const {
    shared_ptr<IDOMColorSpace> space = m_processSpace;
    CEDLVector<float> in(count * processChannels), out(count * processChannels);
    std::copy_n(values, in.size(), in.begin());
    for (const Conversion& step : m_conversions) {
        // Keeping black is tried on the first step alone, while the values are still the original
        // inks. It makes one colour from the whole buffer, so the caller may ask for it with a
        // count of 1 and no more.
        if (std::exchange(preserveBlack, false)) {
            auto color = IDOMColor::createFromVector(m_factory, space, 1, in);
            // The qualified name is needed because the parameter hides the function.
            if (DIZ::preserveBlack(m_factory, color, step)) {
                for (uint32_t i = 0; i < step.space->getNumComponents(); ++i)
                    in[i] = color->getComponentValue(i);
                space = step.space;
                continue;
            }
        }
        m_manager->convertColors(int32_t(count), false, space, step.space, step.intent, step.blackPointCompensation,
                                 in.data(), out.data());
        // The result becomes the input of the next step, so after the loop the final values are in
        // `in`.
        std::swap(in, out);
        space = step.space;
    }
    std::copy_n(in.begin(), in.size(), values);
}

// Spots darken what the process inks leave of the paper.
void CComplexColorConverter::mix(const float* tints, const float* process, float* out) const {
    const uint32_t channels = m_processInputs.size();
    // Process outputs hold light, not ink, until the caller turns them back. Cyan 0.2 leaves 0.8.
    // A spot with tint 0.5 and 0.6 of cyan multiplies this by 0.7, which gives 0.56, or 0.44 of
    // ink.
    for (uint32_t i = 0; i < channels; ++i)
        out[i] = 1 - process[i];
    for (uint32_t i = 0; i < m_inputs.size(); ++i) {
        const Input& input = m_inputs[i];
        if (input.output >= 0)
            out[input.output] = tints[i];
        else if (tints[i] != 0 && !input.process.empty())
            for (uint32_t k = 0; k < channels; ++k)
                out[k] *= 1 - tints[i] * input.process[k];
    }
}

void CComplexColorConverter::convertValues(const float* in, float* out) const {
    checkUse();
    float process[processChannels] = {};
    for (uint32_t i = 0; i < m_processInputs.size(); ++i)
        process[i] = m_processInputs[i] < 0 ? 0 : in[m_processInputs[i]];
    if (m_hasProcessInput && !m_conversions.empty())
        convertProcess(1, process, m_preserveBlack);
    mix(in, process, out);
    // Spots lie behind the process channels and are tints already, so they aren't inverted.
    for (uint32_t i = 0; i < m_processInputs.size(); ++i)
        out[i] = 1 - out[i];
}

shared_ptr<IDOMColor> CComplexColorConverter::convertColor(const shared_ptr<IDOMColor>& color) const {
    // The count is checked because convertValues reads one value for each planned input.
    if (!color || color->getColorSpace()->getNumComponents() != m_inputs.size())
        throwError(errBadArguments);
    checkUse();
    CEDLVector<float> in(m_inputs.size()), out(m_targetSpace->getNumComponents());
    for (uint32_t i = 0; i < in.size(); ++i)
        in[i] = color->getComponentValue(i);
    convertValues(in.data(), out.data());
    return IDOMColor::createFromVector(m_factory, m_targetSpace, color->getAlpha(), out);
}

// Works in two passes over the row, so that the colour manager is called once for all pixels and
// not for each of them. The extra channel is copied as it is.
void CComplexColorConverter::convertPixels8(uint32_t count, const uint8_t* in, uint8_t* out,
                                            bool hasExtraChannel) const {
    checkUse();
    const uint32_t inputs = m_inputs.size(), outputs = m_targetSpace->getNumComponents();
    const uint32_t channels = m_processInputs.size();
    CEDLVector<float> process(count * processChannels);
    float* values = process.data();
    const uint8_t* pixel = in;
    for (uint32_t x = 0; x < count; ++x, pixel += inputs + hasExtraChannel, values += processChannels)
        for (uint32_t i = 0; i < channels; ++i)
            values[i] = m_processInputs[i] < 0 ? 0 : float(pixel[m_processInputs[i]]) / 255;
    // Black isn't kept specially here, because the buffer holds many colours and that path takes
    // one.
    if (m_hasProcessInput && !m_conversions.empty())
        convertProcess(count, process.data(), false);

    // These have a fixed size, so neither the inputs nor the outputs may exceed maxComponents.
    float tints[maxComponents], result[maxComponents];
    values = process.data();
    for (uint32_t x = 0; x < count; ++x, values += processChannels) {
        for (uint32_t i = 0; i < inputs; ++i)
            tints[i] = float(*in++) / 255;
        mix(tints, values, result);
        for (uint32_t i = 0; i < outputs; ++i) {
            // Conversions can go slightly beyond 0 to 1, and without the clamp the byte would
            // wrap. Light of 0.56 gives 142.8 + 0.5, cut to 143, and the ink is 255 - 143 = 112.
            const uint8_t byte = uint8_t(std::clamp(result[i], 0.0f, 1.0f) * 255 + 0.5f);
            *out++ = i < channels ? uint8_t(255 - byte) : byte;
        }
        if (hasExtraChannel)
            *out++ = *in++;
    }
}

// Resolves one level of indexing. Any other colour comes back as the same object, and
// simplifyComplexColor relies on that to see whether something changed.
shared_ptr<IDOMColor> deindexColor(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color) {
    if (!factory || !color)
        throwError(errBadArguments, "No input colour!");
    auto indexed = dynamicCast<IDOMColorSpaceIndexed>(color->getColorSpace());
    return indexed ? mapColor(factory, *color, *indexed->getMappingFunction(), indexed->getUnderlyingSpace()) : color;
}

// Returns null when the colour marks nothing because all its colorants are None, so callers must
// be ready for that. A DeviceN colour ends up in its alternate space.
shared_ptr<IDOMColor> simplifyComplexColor(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color) {
    shared_ptr<IDOMColor> simple = deindexColor(factory, color);
    if (simple != color)
        return simplifyComplexColor(factory, simple);
    auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(color->getColorSpace());
    if (!deviceN)
        return color;
    if (!deviceN->hasColorantOtherThanNone())
        return nullptr;
    return mapColor(factory, *color, *deviceN->getTintTransform(), deviceN->getAlternateSpace());
}

bool isAllNoneColorSpace(const shared_ptr<IDOMColorSpace>& space) {
    if (!space)
        throwError(errBadArguments);
    if (auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space))
        return isAllNoneColorSpace(indexed->getUnderlyingSpace());
    auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(space);
    return deviceN && !deviceN->hasColorantOtherThanNone();
}

// Gives device colorants a new alternate space. If one colorant doesn't qualify, the whole space
// is returned as the same object, which the Indexed case uses to tell that its base is unchanged.
shared_ptr<IDOMColorSpace> retargetDeviceColorants(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                   const shared_ptr<IDOMColorSpace>& target, bool isPrinted) {
    if (!factory || !space || !target)
        throwError(errBadArguments);
    if (auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space)) {
        // The mapping function can be kept, because the new base has the same colorants in the
        // same order.
        const auto base = indexed->getUnderlyingSpace(),
                   newBase = retargetDeviceColorants(factory, base, target, isPrinted);
        return newBase == base ? space : IDOMColorSpaceIndexed::create(factory, newBase, indexed->getMappingFunction());
    }
    const auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(space);
    // Four components are taken as cyan, magenta, yellow and black in this order. Other targets
    // must be additive.
    const bool hasInks = target->getNumComponents() == 4 && target->getColorSpaceType() != eColorSpaceDeviceN;
    if (!deviceN || !deviceN->hasColorantOtherThanNone() || !(hasInks || isAdditive(*target)))
        return space;
    CEDLVector<IDOMColorSpaceDeviceN::CColorantInfo> inks;
    for (const CEDLString& name : colorantNames(*deviceN)) {
        const auto own = std::ranges::find(processInks, name);
        // All counts as registration when it is the sole colorant. Next to others it makes the
        // space unfit.
        const bool isRegistration = name == all && deviceN->getNumComponents() == 1;
        const bool isProcess = hasInks && isPrinted && (own != std::end(processInks) || name == none);
        if (!isRegistration && !isProcess)
            return space;
        IDOMColorSpaceDeviceN::CColorantInfo ink;
        ink.name = name;
        ink.components.resize(target->getNumComponents()); // In light, a full tint is black.
        // Registration fills all four inks, Magenta becomes 0, 1, 0, 0, and None keeps its zeros.
        if (isRegistration && hasInks)
            std::ranges::fill(ink.components, 1.0F);
        else if (own != std::end(processInks))
            ink.components[uint32_t(own - std::begin(processInks))] = 1;
        inks.push_back(ink);
    }
    return IDOMColorSpaceDeviceN::createFromColorantInfo(factory, inks, target);
}

// Tells whether a colorant other than None leaves the result of the tint transform unchanged.
// Spaces without None, or with nothing else, are answered with false at once.
bool deviceNHasIneffectiveColorant(const shared_ptr<IDOMColorSpaceDeviceN>& space) {
    if (!space)
        throwError(errBadArguments);
    const auto names = colorantNames(*space);
    const auto nones = std::ranges::count(names, none);
    if (nones == 0 || size_t(nones) == names.size())
        return false;
    auto transform = space->getTintTransform();
    CEDLVector<float> tints(names.size()), white(transform->getNumOutputs()), color(white.size());
    // The result for no ink at all is what the others are compared with, whatever colour it is.
    transform->evaluate(tints.data(), white.data());
    for (uint32_t i = 0; i < names.size(); ++i) {
        if (names[i] == none)
            continue;
        constexpr int steps = 30;
        bool shows = false;
        // Several tints are tried, because a transform may show nothing at one of them and
        // something at another. The first difference ends the search.
        for (int step = 1; step < steps && !shows; ++step) {
            tints[i] = float(step) / steps;
            transform->evaluate(tints.data(), color.data());
            shows = !std::equal(color.begin(), color.end(), white.begin());
        }
        // The tint goes back to zero so that the next colorant is tried by itself.
        tints[i] = 0;
        if (!shows)
            return true;
    }
    return false;
}

} // namespace DIZ
