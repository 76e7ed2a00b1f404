// Converts a document with the SDK's output modules: sdkconvert SOURCE OUTPUT [preset=NAME] [key=value ...]
#include "app/messages.h"
#include "app/renderoptions.h"

#include "common/libcmm/colormanager.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/filestream.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domiccprofile.h"
#include "drunvexa/outputintent.h"
#include "drunvexa/pdfout/pdfoutput.h"
#include "drunvexa/xpsout/xpsoutput.h"
#include "platform/memory.h"
#include "platform/pendingfile.h"
#include "platform/process.h"
#include "transforms/colour/colourconverter.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

using namespace DrunVexa;

namespace {

constexpr uint32_t printerClass = 0x70727472; // 'prtr'

eFormat outputFormatForPath(const std::string& path) {
    const eFormat format = inputFormatForPath(path);
    if (format != eFormatPDF && format != eFormatXPS && format != eFormatOpenXPS && format != eFormatPostScript)
        throw std::invalid_argument("The output must be a .pdf, .xps, .oxps or .ps file: " + path);
    return format;
}

// Returns whether the text begins with a key and its equals sign. The SDK takes keys in any case.
bool isSettingOf(const std::string& setting, const char* key) {
    return strncasecmp(setting.c_str(), key, std::strlen(key)) == 0;
}

// Readers of XPS show grays as sRGB does. In three colours a scanned page would take many times the room.
shared_ptr<IColorConverterTransform> createScreenConverter(const shared_ptr<IDrunVexa>& root) {
    const shared_ptr<IColorConverterTransform> converter = IColorConverterTransform::create(root);
    converter->setTargetColorSpace(DIZ::IDOMColorSpacesRGB::create(root.get()));
    converter->setSkipRenderedNodes(true);
    converter->setKeepEquivalentIndexedBase(true);
    for (const DIZ::eColorSpaceType gray : {DIZ::eColorSpaceDeviceGray, DIZ::eColorSpacesGray})
        converter->setConvertColorSpaceKind(gray, false);
    return converter;
}

// The SDK's defaults are made for a known workflow: PostScript is separated into CMYK for a press, and XPS keeps ICC
// profiles, which many readers ignore. A caller who says nothing about colour gets what looks most like the source.
void chooseColours(const shared_ptr<IDrunVexa>& root, IOutput& output, eFormat format,
                   const std::vector<std::string>& settings) {
    const auto isAboutColour = [](const std::string& setting) {
        const char* const keys[] = {
            "preset=", "targetcolorspace=", "targetprofile=", "convertallobjectstotargetcolorspace="};
        return std::ranges::any_of(keys, [&](const char* key) { return isSettingOf(setting, key); });
    };
    if (format == eFormatPDF || std::ranges::any_of(settings, isAboutColour))
        return;
    if (format == eFormatPostScript) {
        output.setParameter("convertallobjectstotargetcolorspace", "false");
        output.setParameter("targetcolorspace", "DeviceRGB"); // for what has to be flattened
    } else {
        static_cast<IXPSOutput&>(output).setColorConverter(createScreenConverter(root));
    }
}

// A preset starts all over, so it comes first wherever it stands. Otherwise it would drop the password before it, and
// anybody could read the file.
void configure(IOutput& output, std::vector<std::string> settings) {
    std::ranges::stable_partition(settings, [](const std::string& setting) { return isSettingOf(setting, "preset="); });
    for (const std::string& setting : settings) {
        const size_t equals = setting.find('=');
        if (equals == std::string::npos)
            throw std::invalid_argument("Expected key=value: " + setting);
        const std::string key = setting.substr(0, equals), value = setting.substr(equals + 1);
        try {
            if (key == "preset")
                output.setPreset(value);
            else
                output.setParameter(key, value);
        } catch (const DIZ::IEDLError&) {
            // The value may be a password, which no log should keep.
            printMessage("This output has no setting " + key + ", or refuses its value");
            throw;
        }
    }
}

// PDF/X names the press that its CMYK colours are meant for: that of the target profile, or else that which the
// document names itself. The standard output intent would give the document's inks another meaning.
void choosePress(const shared_ptr<IDrunVexa>& root, IDocument& document, IPDFOutput& output) {
    const CPDFOutputOptions options = output.getOptions();
    const shared_ptr<DIZ::IDOMColorSpace>& target = options.targetColorSpace;
    const DIZ::eColorSpaceType kind = target->getColorSpaceType();
    if (options.version != ePDFX1a && (options.version != ePDFX4 || target->getNumComponents() != 4))
        return;
    const shared_ptr<DIZ::IColorManager> colorManager = DIZ::IColorManager::create(root.get());
    if (kind == DIZ::eColorSpaceICCBased && target->getNumComponents() == 4)
        colorManager->setDefaultCMYKSpace(target);
    if (kind == DIZ::eColorSpaceICCBased || kind == DIZ::eColorSpaceDeviceGray)
        return;
    for (const shared_ptr<IOutputIntent>& intent : document.getOutputIntents()) {
        const shared_ptr<DIZ::IDOMICCProfile>& profile = intent->getDestOutputProfile();
        if (intent->getSubtype() != "GTS_PDFX")
            continue;
        // Some intents only name a printing condition, which the output can't look up.
        const bool fits = profile && DIZ::attempt([&] {
                              const auto space = DIZ::IDOMColorSpaceICCBased::create(root.get(), profile);
                              uint8_t major = 0, minor = 0;
                              colorManager->getProfileVersion(space, major, minor);
                              if (space->getNumComponents() != 4 || profile->getDeviceClass() != printerClass ||
                                  (options.version == ePDFX1a && major > 2))
                                  DIZ::throwError(DIZ::errBadColorSpace);
                              colorManager->setDefaultCMYKSpace(space);
                              output.setOutputIntent(intent);
                          });
        if (!fits)
            printMessage("The document's output intent doesn't fit the standard, and is replaced");
        return;
    }
}

bool hasPages(IDocumentAssembly& assembly) {
    for (uint32_t i = 0; assembly.documentExists(i); ++i)
        if (assembly.getDocument(i)->pageExists(0))
            return true;
    return false;
}

void convert(const shared_ptr<IDrunVexa>& root, const std::string& source, const shared_ptr<DIZ::IInputStream>& file,
             const std::string& target, const std::vector<std::string>& settings) {
    DIZ::CLossReport losses;
    const DIZ::CLossScope scope(&losses);
    const shared_ptr<DIZ::IColorManager> colorManager = DIZ::IColorManager::create(root.get());
    // Without it black ink becomes a dark grey in RGB.
    colorManager->setDefaultBlackPointCompensation(DIZ::eBPCOn);
    // Without it gray text takes four inks in CMYK, which don't quite meet on a press.
    colorManager->setConvertGrayToBlack(true);
    const shared_ptr<IInput> input = IInput::create(root, inputFormatForPath(source));
    const shared_ptr<IDocumentAssembly> assembly = input->open(file);
    if (!hasPages(*assembly)) {
        assembly->throwInputError(); // it tells more
        DIZ::throwError(DIZ::errNoPages);
    }
    const eFormat format = outputFormatForPath(target);
    const shared_ptr<IOutput> output = IOutput::create(root, format);
    // An output that asks for no permission refuses every encrypted source. XPS is for printing, as PostScript is.
    if (format == eFormatXPS || format == eFormatOpenXPS)
        output->setAllowedPermissions(ePermissionPrintWell);
    chooseColours(root, *output, format, settings);
    configure(*output, settings);
    if (format == eFormatPDF)
        choosePress(root, *assembly->getDocument(0), static_cast<IPDFOutput&>(*output));
    output->writeAssembly(assembly, target);
    printLosses("", losses);
    assembly->throwInputError();
}

} // namespace

int main(int argc, char** argv) {
    platform::occupy_standard_streams();
    platform::keep_heap_memory();
    platform::remove_pending_files_on_signals();
    if (argc < 3) {
        printMessage("Usage: sdkconvert SOURCE OUTPUT [preset=NAME] [key=value ...]");
        return 1;
    }
    try {
        const shared_ptr<IDrunVexa> root = IDrunVexa::create();
        const shared_ptr<DIZ::IInputStream> file = DIZ::IInputStream::createFromFile(root.get(), argv[1]);
        try {
            convert(root, argv[1], file, argv[2], {argv + 3, argv + argc});
        } catch (...) { // What else is wrong follows from data that were lost on their way.
            throwIfReadFailed(getReadState(file));
            root->getTempStore()->requireNoRefusalsSince(0);
            throw;
        }
        return 0;
    } catch (...) {
        return reportFailure(argv[1]);
    }
}
