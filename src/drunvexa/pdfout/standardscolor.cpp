/*
 * Rewrites colour spaces into ones that fit the output intent: device spaces that the intent
 * covers stay, others get ICC profiles, and a profile equal to the intent's becomes the intent's
 * device space. normalize is the hub: it remembers results by hash, has a rule picked by type, and
 * is called again for the spaces inside Indexed and DeviceN. Ink descriptions come from a scanner
 * shared with the page scan that runs earlier. The glyph and path overrides also turn off
 * overprint mode where a CMYK profile paints.
 */
#include "drunvexa/pdfout/standardscolor.h"

#include "drunvexa/pdfout/standardscommon.h"

#include "common/libcmm/colormanager.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edlbuffer.h"
#include "dom/domclone.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/nodes/domglyphs.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimage.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/nodes/dompath.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domtilingbrush.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using Colours = CPdfStandardColourTransformImplementation;
using Space = Colours::Space;

// The space that the brush itself paints in, or null.
Space getPaintSpace(IEDLClassFactory* factory, const shared_ptr<IDOMBrush>& brush) {
    // A masked brush answers for the brush under its mask, and an uncoloured tiling pattern for
    // the colour it is painted with. A pattern without such a colour gives null, so the colours
    // inside its own content don't count here.
    if (const auto solid = dynamicCast<IDOMSolidColorBrush>(brush))
        return solid->getColor()->getColorSpace();
    if (const auto masked = dynamicCast<IDOMMaskedBrush>(brush))
        return getPaintSpace(factory, masked->getSubBrush());
    if (const auto image = dynamicCast<IDOMImageBrush>(brush))
        return image->getImageSource()->getColorSpace(factory);
    if (const auto shading = dynamicCast<IDOMShadingPatternBrush>(brush))
        return shading->getColorSpace();
    const auto pattern = dynamicCast<IDOMTilingPatternBrush>(brush);
    return pattern && pattern->getPatternColor() ? pattern->getPatternColor()->getColorSpace() : nullptr;
}

} // namespace

shared_ptr<IDOMICCProfile> labelAsVersion42(IEDLClassFactory* factory, const shared_ptr<IDOMICCProfile>& profile) {
    constexpr size_t headerSize = 128, majorVersionAt = 8, minorVersionAt = 9, checksumAt = 84, checksumSize = 16;
    CEDLBuffer bytes;
    if (!IInputStream::readAllToBuffer(profile->getStream(), bytes) || bytes.length() < headerSize)
        throwError(errIO);
    // The offsets are those of the ICC profile header. Byte 9 holds the minor version in its upper
    // four bits, so 0x30 is 4.3 and 0x40 is 4.4; both become 0x20, which is 4.2.
    if (bytes.data()[majorVersionAt] != 4 || bytes.data()[minorVersionAt] < 0x30)
        return profile;
    bytes.data()[minorVersionAt] = 0x20;
    std::fill_n(bytes.data() + checksumAt, checksumSize, uint8_t(0)); // It is optional.
    return IDOMICCProfile::create(
        factory, IInputStream::createFromMemory(factory, bytes.data(), int64_t(bytes.length()), true, false));
}

Colours::CPdfStandardColourTransformImplementation(
    IEDLClassFactory* factory, const CPDFOutputOptions& options,
    const std::shared_ptr<CPdfStandardScannerTransformImplementation>& inks)
    : m_factory(factory), m_options(options), m_inks(inks), m_colorManager(IColorManager::create(factory)) {
    // Without intents m_intentSpace stays null and the hash stays zero; the hash is compared only
    // where the space is set. PDF/X-4 is refused in this state.
    if (options.outputIntentsCleared) {
        if (options.version == ePDFX4)
            throwError(errBadArguments);
        return;
    }
    m_intentSpace = createDeviceSpace(factory, options.targetColorSpace->getNumComponents());
    if (!m_intentSpace)
        throwError(errPDFX, "Output intent does not have 1, 3 or 4 components");
    const shared_ptr<IDOMICCProfile> profile = m_colorManager->getICCProfile(options.targetColorSpace);
    if (!profile)
        throwError(errPDFX, "A profile for the given output intent could not be determined");
    m_intentHash = profile->hashOrThrow();
}

Colours::~CPdfStandardColourTransformImplementation() = default;

// ----- spaces

// Whether the device space of this many components has a meaning in the file.
bool Colours::intentCovers(uint8_t components) const {
    const uint8_t own = m_intentSpace ? m_intentSpace->getNumComponents() : 0;
    // A single component is also covered by a CMYK intent, and by an RGB one in PDF/A. So with an
    // RGB intent DeviceGray stays in PDF/A but gets a profile in PDF/X. Without an intent own is
    // 0, and no device space is covered.
    return own == components || (components == 1 && (own == 4 || (own == 3 && pdfAPart(m_options.version))));
}

Space Colours::getGraySubstitute() { return intentCovers(1) ? nullptr : normalize(createDeviceSpace(m_factory, 1)); }

Space Colours::normalizeProfile(const Space& space) const {
    uint8_t major = 0, minor = 0;
    m_colorManager->getProfileVersion(space, major, minor);
    const std::pair<uint32_t, uint32_t> version{major, minor}, none{0, 0}, newest{4, 2};
    // Pairs compare the major number first. An override of 4.4 lets a 4.3 profile through with its
    // label as it is. With no override, 4.3 is relabelled as 4.2 at the end, and 5.0 is refused.
    const std::pair allowed{m_options.overrideMaximumICCVersionMajor, m_options.overrideMaximumICCVersionMinor};
    if (allowed != none && version > allowed)
        throwIncompatible(m_options.version, "ICC Profile version newer than the override found in content");
    if (allowed == none && major > newest.first)
        throwIncompatible(m_options.version, "ICC Profile version newer than 4.2 found in content");
    if (!createDeviceSpace(m_factory, space->getNumComponents()))
        throwIncompatible(m_options.version, "ICC Profile has other than 1, 3, or 4 channels");
    const shared_ptr<IDOMICCProfile> profile = m_colorManager->getICCProfile(space);
    // This comes after the checks, so the intent's own profile must meet the version rule as well
    // when content uses it.
    if (m_intentSpace && profile->hashOrThrow() == m_intentHash)
        return m_intentSpace;
    return allowed == none && version > newest
               ? IDOMColorSpaceICCBased::create(m_factory, labelAsVersion42(m_factory, profile))
               : space;
}

Space Colours::normalizeInks(const shared_ptr<IDOMColorSpaceDeviceN>& space) {
    m_inks->scan(*space); // the chain may have made it
    IDOMColorSpaceDeviceN::Colorants colorants;
    for (uint8_t i = 0; i < space->getNumComponents(); ++i) {
        // useColorant gives the description that the scanner has settled on for this name, not the
        // one in the space at hand, so an ink keeps one description across spaces. Its alternate
        // space is normalized before the new colorant is made.
        IDOMDeviceNColorant::Data ink = getColorantData(*m_inks->useColorant(space->getColorantName(i)));
        ink.alternateSpace = normalize(ink.alternateSpace);
        colorants.push_back(createColorant(m_factory, ink));
    }

    Space process = space->getProcessColorSpace() ? normalize(space->getProcessColorSpace()) : nullptr;
    CEDLVector<CEDLString> processNames = space->getProcessComponentNames();
    // A process space that differs from the intent's is refused under eDeviceNRuleProcessSpace and
    // replaced otherwise. The names change with it because their number must match: three names
    // for RGB would not fit the four components of a CMYK intent.
    if (process && m_intentSpace && process != m_intentSpace) {
        if (m_options.deviceNErrorHandling & eDeviceNRuleProcessSpace)
            throwIncompatible(m_options.version, "Mismatched DeviceN Process color space found");
        process = m_intentSpace;
        processNames = getProcessNames(process->getNumComponents());
    }
    if (colorants.size() > 1)
        return IDOMColorSpaceDeviceN::create(m_factory, colorants, normalize(space->getAlternateSpace()),
                                             space->getTintTransform(), process, processNames,
                                             space->getPrintingOrder(), space->isNChannel());
    // A single ink is written as a Separation space, which is its description.
    CEDLVector<CEDLString> names;
    names.push_back(colorants[0]->getName());
    return IDOMColorSpaceDeviceN::createFromNames(m_factory, names, colorants[0]->getAlternateSpace(),
                                                  colorants[0]->getTintTransform());
}

Space Colours::normalizeAnew(const Space& space) {
    switch (space->getColorSpaceType()) {
    case eColorSpaceDeviceGray:
    case eColorSpaceDeviceRGB:
    case eColorSpaceDeviceCMYK:
        return intentCovers(space->getNumComponents()) ? space
                                                       : normalize(m_colorManager->getEffectiveColorSpace(space));
    case eColorSpacesGray:
    case eColorSpacesRGB:
    case eColorSpacescRGB: {
        const shared_ptr<IDOMICCProfile> profile = m_colorManager->getICCProfile(space);
        if (m_intentSpace && profile->hashOrThrow() == m_intentHash)
            return m_intentSpace;
        return IDOMColorSpaceICCBased::create(m_factory, profile);
    }
    case eColorSpaceICCBased:
        return normalizeProfile(space);
    case eColorSpaceIndexed: {
        const auto& indexed = static_cast<IDOMColorSpaceIndexed&>(*space);
        const Space base = normalize(indexed.getUnderlyingSpace());
        if (base == indexed.getUnderlyingSpace())
            return space;
        return IDOMColorSpaceIndexed::create(m_factory, base, indexed.getMappingFunction());
    }
    case eColorSpaceDeviceN:
        return normalizeInks(staticCast<IDOMColorSpaceDeviceN>(space));
    case eColorSpaceLAB:
        return space;
    default:
        throwError(errBadColorSpace, "Unexpected color space type encountered during output color normalization");
    }
}

Space Colours::normalize(const Space& space) {
    const uint64_t hash = space->hashOrThrow();
    auto known = m_results.find(hash);
    if (known == m_results.end()) {
        const Space result = normalizeAnew(space);
        // Null stands for no change, and the caller then gets back the very object that it passed.
        // If the first object were stored instead, an equal space met later as another object
        // would fail the pointer comparisons by which callers detect a change.
        known = m_results.emplace(hash, result == space ? nullptr : result).first;
    }
    return known->second ? known->second : space;
}

Space Colours::transformColorSpace(IImplementation*, Ref<IDOMColorSpace> space, const State&) {
    return normalize(space);
}

// The mask has no colours.
Colours::Brush Colours::transformMaskedBrush(IImplementation* generic, Ref<IDOMMaskedBrush> brush, const State& state) {
    const Brush paint = generic->transformBrush(nullptr, brush->getSubBrush(), state.brushUse, state);
    if (paint == brush->getSubBrush())
        return brush;
    // The brush is cloned only when its paint has changed, and the original stays as it was for
    // others that may hold it.
    const shared_ptr<IDOMMaskedBrush> copy = cloneObject(*brush, m_factory);
    copy->setSubBrush(paint);
    return copy;
}

// ----- overprint

// Whether a reader spares the inks at zero of a CMYK profile's colours depends on its device.
bool Colours::forbidsOverprintMode(const Brush& brush) const {
    Space space = getPaintSpace(m_factory, brush);
    // An Indexed space counts by its base, since its palette holds colours of that space.
    if (space && space->getColorSpaceType() == eColorSpaceIndexed)
        space = static_cast<IDOMColorSpaceIndexed&>(*space).getUnderlyingSpace();
    // In PDF/A a four-channel profile is enough. In PDF/X it counts only with a CMYK intent, so
    // under an RGB intent the mode stays.
    return space && space->getColorSpaceType() == eColorSpaceICCBased && space->getNumComponents() == 4 &&
           (pdfAPart(m_options.version) || intentCovers(4));
}

Colours::Node Colours::transformGlyphs(IImplementation* generic, Ref<IDOMGlyphs> glyphs, bool& changed,
                                       const State& state) {
    const Node result = generic->transformGlyphs(nullptr, glyphs, changed, state);
    // The mode belongs to the node and not to its colours, so a node whose colours all stay can
    // still change here. Without setting changed, the new mode could go unnoticed.
    if (glyphs->getOverprintMode() && forbidsOverprintMode(glyphs->getFill())) {
        glyphs->setOverprintMode(false);
        changed = true;
    }
    return result;
}

Colours::Node Colours::transformPathNode(IImplementation* generic, Ref<IDOMPathNode> path, bool& changed,
                                         const State& state) {
    const Node result = generic->transformPathNode(nullptr, path, changed, state);
    // One flag serves both fill and stroke, so either of them is enough to clear it for the whole
    // path.
    if (path->getOverprintMode() &&
        (forbidsOverprintMode(path->getFill()) || forbidsOverprintMode(path->getStroke()))) {
        path->setOverprintMode(false);
        changed = true;
    }
    return result;
}

} // namespace DrunVexa
