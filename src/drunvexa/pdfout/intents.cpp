/*
 * Decides which output intents the file declares, checks the profile behind them against the
 * standard, and writes them as PDF objects. writeOutputIntents leads the way: it either builds a
 * default intent from the target colour space or takes those in the options, of which exactly one
 * must have the subtype of the standard. The checks on the standard's profile run before any
 * dictionary is written. One writer serves the whole call, so that intents with the same profile
 * share a single stream.
 */
#include "drunvexa/pdfout/intents.h"

#include "drunvexa/pdfout/standardscolor.h"
#include "drunvexa/pdfout/standardscommon.h"

#include "common/libcmm/colormanager.h"
#include "common/libcmm/printerprofile.h"
#include "common/pdfobjects/pdfobjectstore.h"
#include "controller/edlerror.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domiccprofile.h"

#include <map>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr const char* iccRegistry = "http://www.color.org";

constexpr uint32_t printerClass = 0x70727472, monitorClass = 0x6d6e7472; // 'prtr', 'mntr'

// All parts of PDF/A share one subtype, so parts 2 and 3 use the name with the 1 as well. Any
// other version is treated as PDF/X.
const char* getSubtype(ePDFVersion version) { return pdfAPart(version) ? "GTS_PDFA1" : "GTS_PDFX"; }

// Names the condition after the profile: sRGB and the default CMYK profile get registered names,
// while others get the profile's own description, which also serves as info.
IOutputIntent::Data createDefaultOutputIntent(IEDLClassFactory* factory, const CPDFOutputOptions& options) {
    const shared_ptr<IColorManager> colors = IColorManager::create(factory);
    const shared_ptr<IDOMColorSpace> space = colors->getEffectiveColorSpace(options.targetColorSpace);
    IOutputIntent::Data intent;
    intent.subtype = getSubtype(options.version);
    intent.destOutputProfile = colors->getICCProfile(space);
    if (!intent.destOutputProfile)
        throwError(errUnsupported);
    // Taken here because the profile may be replaced at the end.
    const bool isPrinter = intent.destOutputProfile->getDeviceClass() == printerClass;
    if (space->getColorSpaceType() == eColorSpacesRGB) {
        intent.outputCondition = intent.outputConditionIdentifier = "sRGB IEC61966-2.1";
        intent.registryName = iccRegistry;
    } else if (intent.destOutputProfile->hashOrThrow() == colors->getDefaultCMYKProfile()->hashOrThrow()) {
        intent.outputCondition = "CGATS TR 005 (SWOP)";
        intent.outputConditionIdentifier = "CGATS TR 005";
        intent.registryName = iccRegistry;
    } else {
        intent.outputConditionIdentifier = intent.info = colors->getProfileDescription(space);
    }
    // PDF/X takes only a printer's profile, so another kind, such as a monitor's, is turned into
    // one. This comes last: the comparison with the default CMYK profile above needs the original.
    if (pdfXVersion(options.version) && !isPrinter)
        intent.destOutputProfile = createPrinterProfile(factory, intent.destOutputProfile);
    return intent;
}

void checkProfileForStandard(IEDLClassFactory* factory, const CPDFOutputOptions& options,
                             const shared_ptr<IDOMICCProfile>& profile) {
    const uint32_t deviceClass = profile->getDeviceClass();
    if (pdfXVersion(options.version) && deviceClass != printerClass)
        throwIncompatible(options.version, "The output intent's profile is not a printer's");
    // PDF/X has already been dealt with, so in effect this lets PDF/A use a monitor's profile as
    // well.
    if (deviceClass != printerClass && deviceClass != monitorClass)
        throwIncompatible(options.version, "The output intent's profile is neither a printer's nor a monitor's");
    // The limits on the profile's version and number of components below hold for the earlier
    // standards only.
    if (isLaterStandard(options.version))
        return;
    const shared_ptr<IDOMColorSpace> space = IDOMColorSpaceICCBased::create(factory, profile);
    uint8_t major = 0, minor = 0;
    IColorManager::create(factory)->getProfileVersion(space, major, minor);
    // The minor number doesn't matter: 2.4 passes and 4.0 is refused.
    if (major > 2)
        throwIncompatible(options.version, "The output intent's profile is newer than version 2");
    if (space->getNumComponents() != options.targetColorSpace->getNumComponents())
        throwIncompatible(options.version, "The output intent's profile doesn't fit the target colour space");
}

// Keep one writer for all intents of a file; its table of profiles is what prevents duplicate
// streams.
class CIntentWriter {
public:
    CIntentWriter(IEDLClassFactory* factory, IPDFObjectStore& store) : m_factory(factory), m_store(store) {}

    shared_ptr<IPDFDictionary> writeOutputIntent(const IOutputIntent::Data& intent) {
        const shared_ptr<IPDFDictionary> entries = IPDFDictionary::create(m_factory);
        entries->put("Type", IPDFName::create(m_factory, "OutputIntent"));
        entries->put("S", IPDFName::create(m_factory, intent.subtype));
        // An intent may lack a profile, in which case the entry is left out, as are empty texts
        // below.
        if (intent.destOutputProfile)
            entries->put("DestOutputProfile", writeProfile(intent.destOutputProfile));
        for (const auto& [key, text] : {std::pair{"OutputCondition", intent.outputCondition},
                                        {"OutputConditionIdentifier", intent.outputConditionIdentifier},
                                        {"RegistryName", intent.registryName},
                                        {"Info", intent.info}}) {
            if (!text.empty())
                entries->put(key, IPDFString::createTextString(text));
        }
        return entries;
    }

private:
    shared_ptr<IPDFReference> writeProfile(const shared_ptr<IDOMICCProfile>& profile) {
        const uint8_t components = IColorManager::create(m_factory)->getProfileNumComponents(profile);
        // These are the counts for which the table of alternates below has a name.
        if (components != 1 && components != 3 && components != 4)
            throwError(errUnsupported);
        if (!profile->getStream())
            throwError(errUndefined, "Unable to get profile stream");
        // The key is the hash of the profile as given, not of what labelAsVersion42 returns. A new
        // key yields a null reference, and assigning to it below fills the table itself.
        shared_ptr<IPDFReference>& reference = m_profileReferences[profile->hashOrThrow()];
        if (!reference) {
            // Indexed by the number of components, so 3 finds DeviceRGB; the empty places can't be
            // reached after the check above.
            constexpr const char* alternates[] = {"", "DeviceGray", "", "DeviceRGB", "DeviceCMYK"};
            const shared_ptr<IPDFStream> stream =
                IPDFStream::create(m_factory, labelAsVersion42(m_factory, profile)->getStream());
            stream->put("N", IPDFInteger::create(components));
            stream->put("Alternate", IPDFName::create(m_factory, alternates[components]));
            reference = m_store.addObject(stream);
        }
        return reference;
    }

    IEDLClassFactory* const m_factory;
    IPDFObjectStore& m_store;
    std::map<uint64_t, shared_ptr<IPDFReference>> m_profileReferences;
};

} // namespace

// Intents of another subtype are passed over. None of the right one, or more than one, is an
// error, so the options must hold at least one intent before this is called.
shared_ptr<IDOMICCProfile> findProfileForStandard(const CPDFOutputOptions& options) {
    shared_ptr<IOutputIntent> found;
    for (const shared_ptr<IOutputIntent>& intent : options.outputIntents) {
        if (intent->getSubtype() != getSubtype(options.version))
            continue;
        if (found)
            throwError(errGeneral, "Multiple output intents for the same output condition found");
        found = intent;
    }
    if (!found)
        throwError(errGeneral, "Failed to find an output intent for the current output PDF standard");
    if (!found->getDestOutputProfile())
        throwIncompatible(options.version, "Provided Output Intent does not specify a profile");
    return found->getDestOutputProfile();
}

shared_ptr<IPDFArray> writeOutputIntents(const shared_ptr<IDrunVexa>& root, const CPDFOutputOptions& options,
                                         IPDFObjectStore& store) {
    // The result is null rather than an empty array here, and callers must expect that. PDF/A-1
    // and PDF/X go on and get their intents even when the options say cleared.
    if (pdfAPart(options.version) > 1 && options.outputIntentsCleared)
        return nullptr;
    CIntentWriter writer(root.get(), store);
    const shared_ptr<IPDFArray> intents = IPDFArray::create(0);
    // PDF/A-1b gets the default intent even if the options bring their own, which are then
    // ignored.
    if (options.outputIntents.empty() || options.version == ePDFA1b) {
        const IOutputIntent::Data intent = createDefaultOutputIntent(root.get(), options);
        checkProfileForStandard(root.get(), options, intent.destOutputProfile);
        intents->append(writer.writeOutputIntent(intent));
        return intents;
    }
    // Only the profile of the standard's own intent is checked for its class and version. The
    // others are written too, whatever their subtype.
    checkProfileForStandard(root.get(), options, findProfileForStandard(options));
    const uint64_t standardProfile = findProfileForStandard(options)->hashOrThrow();
    for (const shared_ptr<IOutputIntent>& intent : options.outputIntents) {
        const shared_ptr<IDOMICCProfile>& profile = intent->getDestOutputProfile();
        // An intent without a profile passes, and PDF/X intents may differ from each other.
        if (pdfAPart(options.version) && profile && profile->hashOrThrow() != standardProfile)
            throwIncompatible(options.version,
                              "For PDF/A-2/3/ua output, all output intents must specify the same profile");
        intents->append(writer.writeOutputIntent(intent->getData()));
    }
    return intents;
}

} // namespace DrunVexa
