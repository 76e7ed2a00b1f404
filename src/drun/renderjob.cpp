#include "drun/renderjob.h"

#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/domadapter/transparencycheck.h"

#include "common/libcmm/colormanager.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/numbertext.h"
#include "dom/domcolorspace.h"
#include "dom/domgeometry.h"
#include "dom/domgroup.h"
#include "dom/domiccprofile.h"
#include "dom/dompage.h"
#include "drunvexa/documentobjects.h"
#include "controller/progressmonitor.h"

#include <algorithm>
#include <cinttypes>

namespace DIZ {

namespace {

constexpr const char* alphaSpot = "VEXAAlphaAsSpot";

const char* const processNames[] = {"Green", "Red", "Blue", "Gray", "Cyan", "Magenta", "Yellow", "Black"};

bool isSet(const char* variable) { return !dizGetEnv(variable).empty(); }

template<class T> bool contains(const std::vector<T>& list, const T& value) {
    return std::find(list.begin(), list.end(), value) != list.end();
}

// Names go as bytes in hexadecimal: they come from documents.
CEDLString nameList(const std::vector<CEDLString>& names) {
    CEDLString text;
    for (const CEDLString& name : names)
        text += "<" + hexEncode(name) + "> cvn ";
    return text;
}

void appendItem(CEDLString& list, const CEDLString& item) {
    if (!list.empty())
        list += ',';
    list += item;
}

// The target as the engine's page device knows it.
struct CProcess {
    std::vector<CEDLString> colorants;
    const char* model;
    bool subtractive;
};

CProcess getProcess(const CRenderParameters& parameters) {
    switch (parameters.colorSpace->getColorSpaceType()) {
    case eColorSpacescRGB:
    case eColorSpaceIndexed:
    case eColorSpaceDeviceN:
    case eColorSpaceLAB:
        throwError(errUndefined);
    default:
        break;
    }
    const uint32_t components = parameters.colorSpace->getNumComponents();
    switch (components) {
    case 1:
        return {{"Gray"}, "/DeviceGray", false};
    case 3:
        return {{"Red", "Green", "Blue"}, "/DeviceRGB", false};
    case 4:
        return {{"Cyan", "Magenta", "Yellow", "Black"}, "/DeviceCMYK", true};
    default:
        if (parameters.processColorants.size() != components)
            throwError(errBadArguments, "For multi-colour/hifi profile, processColorNames not provided or has the "
                                        "wrong number of components");
        return {parameters.processColorants, "/DeviceN", true};
    }
}

void checkParameters(const shared_ptr<IDOMFixedPage>& page, const CRenderParameters& parameters) {
    if (!page || !parameters.colorSpace || !parameters.width || !parameters.height ||
        uint64_t(parameters.firstRow) + parameters.bandRows > parameters.height)
        throwError(errBadArguments);
    if (parameters.antiAliasing > 15 || (parameters.depth != 8 && parameters.depth != 16))
        throwError(errBadArguments);
    if (parameters.optionalContent && !parameters.optionalContentEvent)
        throwError(errBadArguments);
    for (const CEDLString& spot : parameters.droppedSpots) {
        if (contains(parameters.retainedSpots, spot))
            throwError(errGeneral, "Internal Error: renderSeparatedPage() has a spot colorant that is both retained "
                                   "and dropped.");
    }
}

// Scales the rectangle to the pixels that it fills: at 96 dots per inch one unit is one pixel.
CPageView getView(const IDOMFixedPage& page, const CRenderParameters& parameters) {
    Rect shown = parameters.rectangle;
    if (shown.width < 0 || shown.height < 0)
        shown = {0, 0, page.getWidth(), page.getHeight()};
    if (!(shown.width > 0 && shown.height > 0))
        throwError(errBadArguments);
    const double x = parameters.width / shown.width, y = parameters.height / shown.height;
    CPageView view{
        Matrix(x, 0, 0, y, -shown.x * x, -shown.y * y), double(parameters.width), double(parameters.height), {}};
    if (parameters.bandRows) {
        // The clip only spares work. It stays clear of the band, so that it changes none of its pixels.
        constexpr double margin = 2;
        view.window =
            Rect{-margin, parameters.firstRow - margin, view.width + 2 * margin, parameters.bandRows + 2 * margin};
    }
    return view;
}

} // namespace

shared_ptr<CRenderJob> CRenderJob::beginRenderJob(const shared_ptr<ISession>& session) {
    return new CRCObjectSingle<CRenderJob>(session);
}

CRenderJob::~CRenderJob() = default;

CRenderJob::CRenderJob(const shared_ptr<ISession>& session)
    : m_factory(session->getFactory()), m_colorManager(IColorManager::create(m_factory)),
      m_pageContext(std::make_unique<CPageContext>()), m_engine(session) {
    m_pageContext->factory = m_factory;
    m_pageContext->grossClipImages = dizGetEnv("VEXA_RENDER_GROSS_CLIP_IMAGES") != "disable";
    int32_t limit;
    if (dizGetEnvInt("VEXA_RENDER_PATTERN_DL_LIMIT_BYTES", limit) && limit >= 0)
        m_pageContext->patternListLimit = limit;
    m_engine.startDrun({.pageContext = m_pageContext.get()});
    const auto setParameter = [this](const char* key, bool value) {
        m_engine.runPostScript(CEDLString("<< /") + key + (value ? " true" : " false") + " >> setuserparams\n");
    };
    setParameter("UseFullResolutionForRadialBlend", dizGetEnv("VEXA_RENDER_FULL_RESOLUTION_RADIAL") == "enabled");
    setParameter("UseOldTRDVMultipleImageScalingMethod", isSet("VEXA_USE_OLD_MULTIPLE_IMAGE_SCALING"));
    setParameter("UseNewThinLineRendering", !isSet("VEXA_USE_OLD_THIN_LINE_RENDERING"));
    setParameter("IgnoreColourCorrectionForDeviceGrayToDeviceCMYK", m_colorManager->getConvertGrayToBlack());

    m_cmyk = getProfileFileForSpace(m_colorManager->getDefaultCMYKSpace());
    m_rgb = getProfileFileForSpace(m_colorManager->getDefaultRGBSpace());
    m_gray = getProfileFileForSpace(m_colorManager->getDefaultGraySpace());
    IColorManager::Numbers whitePoint(3);
    whitePoint[0] = 0.9642;
    whitePoint[1] = 1;
    whitePoint[2] = 0.8249;
    m_xyz = getProfileFile(m_colorManager->createXYZProfile(whitePoint, {}));
}

CRenderJob::CProfileFile CRenderJob::getProfileFile(const shared_ptr<IDOMICCProfile>& profile) {
    if (!profile)
        throwError(errUndefined);
    // Equal profiles have equal names, however often they are bound.
    char name[32];
    snprintf(name, sizeof name, "%" PRIx64 ".icc", profile->hashOrThrow());
    const shared_ptr<IInputStream> stream = profile->getStream();
    if (!stream)
        throwError(errBadColorSpace, "Could not obtain stream from an IDOMICCProfile");
    return {name, stream};
}

CRenderJob::CProfileFile CRenderJob::getProfileFileForSpace(const shared_ptr<IDOMColorSpace>& space) {
    return getProfileFile(m_colorManager->getICCProfile(space));
}

// The page device's entry for them, or nothing.
CEDLString CRenderJob::bindDeviceLinks() {
    CEDLString text;
    for (uint32_t i = 0; i < m_colorManager->getNumDeviceLinks(); ++i) {
        shared_ptr<IDOMColorSpace> source, destination;
        shared_ptr<IDOMICCProfile> profile;
        m_colorManager->getDeviceLink(i, source, destination, profile);
        const CProfileFile link = getProfileFile(profile);
        bind(link);
        text += (i ? ";" : "") + getProfileFileForSpace(source).name + "," + getProfileFileForSpace(destination).name +
                "=" + link.name;
    }
    return text.empty() ? text : "/DeviceLinkProfileSetup (" + text + ")\n";
}

void CRenderJob::renderSeparatedPageToFrameBuffers(const shared_ptr<DrunVexa::IProgressMonitor>& monitor,
                                                   const shared_ptr<IDOMFixedPage>& page,
                                                   const std::vector<CFrameBufferInfo>& planes,
                                                   const CRenderParameters& parameters) {
    checkParameters(page, parameters);
    const CProcess process = getProcess(parameters);
    const size_t processCount = process.colorants.size();

    CPageContext& context = *m_pageContext;
    context.spotNamesToRename.clear();
    if (!isSet("VEXA_DISABLE_SPOT_COLOR_RENAME")) {
        // An ink may be called like a process colorant, without being one.
        for (const char* name : processNames) {
            if (contains(parameters.retainedSpots, CEDLString(name)))
                context.spotNamesToRename.push_back(name);
        }
    }
    std::vector<CEDLString> order = process.colorants, names;
    for (const CEDLString& spot : parameters.retainedSpots)
        order.push_back(context.getPlateName(spot));
    names = order;
    names.insert(names.end(), parameters.droppedSpots.begin(), parameters.droppedSpots.end());
    if (parameters.alpha) {
        if (contains(order, CEDLString(alphaSpot)))
            throwError(errBadArguments);
        order.push_back(alphaSpot);
        names.push_back(alphaSpot);
    }
    if (planes.size() != order.size())
        throwError(errBadArguments);

    const int32_t sampleBytes = parameters.depth / 8;
    CEDLString buffers, strides, pixelStrides, inverts;
    for (size_t i = 0; i < planes.size(); ++i) {
        const CFrameBufferInfo& plane = planes[i];
        if (!plane.buffer || (plane.pixelStride && std::abs(plane.pixelStride) < sampleBytes))
            throwError(errBadArguments);
        char address[32];
        snprintf(address, sizeof address, "%p", static_cast<void*>(plane.buffer + plane.offset));
        appendItem(buffers, address);
        appendItem(strides, std::to_string(plane.rowStride));
        appendItem(pixelStrides, std::to_string(plane.pixelStride ? plane.pixelStride : sampleBytes));
        const bool isAlpha = parameters.alpha && i + 1 == planes.size();
        appendItem(inverts, !isAlpha && (process.subtractive || i >= processCount) ? "1" : "0");
    }

    m_engine.claim();
    m_engine.forgetMessages();
    m_engine.setProgressMonitor(monitor);

    context.preserveBlackText = parameters.preserveBlackText;
    context.preserveBlackGraphics = parameters.preserveBlackGraphics;
    context.keepICCSpaces = parameters.processColorPassThrough;
    context.targetSpace = parameters.colorSpace;
    context.target_is_rgb = processCount == 3;
    context.target_is_gray = processCount == 1;
    context.isVisible = [&parameters](const DrunVexa::IOptionalContentDetails& details) {
        return details.isVisible(parameters.optionalContentEvent, parameters.optionalContent);
    };

    for (const CProfileFile* profile : {&m_cmyk, &m_rgb, &m_gray, &m_xyz})
        bind(*profile);
    const CEDLString deviceLinks = bindDeviceLinks();
    const CProfileFile target = getProfileFileForSpace(parameters.colorSpace);
    bind(target);
    const CEDLString outputGray = processCount == 1 ? target.name : m_gray.name;
    const CEDLString outputRGB = processCount == 3 ? target.name : m_rgb.name;
    const CEDLString outputCMYK = processCount == 4 ? target.name : m_cmyk.name;
    const bool isOtherModel = process.model == CEDLString("/DeviceN");
    const bool passes = parameters.processColorPassThrough;

    const shared_ptr<IDOMTransparencyGroup> pageGroup = page->getPageGroup();
    const shared_ptr<IDOMColorSpace> groupSpace = pageGroup ? pageGroup->getColorSpace() : nullptr;
    const bool ignoresGroupSpace = !groupSpace || groupSpace->isEquivalent(parameters.colorSpace, false);

    const auto diz = [](const CEDLString& name) { return "%diz%" + name; };
    CEDLString device = "filebandseparation";
    const bool averages = parameters.antiAliasing || parameters.bandRows;
    device += averages ? "aa" : "";
    device += ";cc;bits=" + std::to_string(parameters.depth) + ";totalsize=0;bandsize=0;parallel;format=mem";
    device += ";buffers=" + buffers + ";strides=" + strides + ";pstrides=" + pixelStrides + ";inverts=" + inverts;
    device +=
        ";dpi=96;width=" + std::to_string(parameters.width) + "p;height=" + std::to_string(parameters.height) + "p";
    if (averages)
        device += ";aafactor=" + std::to_string(std::max<int>(parameters.antiAliasing, 1));
    if (parameters.bandRows)
        device += ";firstrow=" + std::to_string(parameters.firstRow) + ";rows=" + std::to_string(parameters.bandRows);
    device += isOtherModel ? ";dn" : "";
    device += parameters.depth == 16 && !parameters.machineByteOrder ? ";bswap" : "";

    m_engine.runPostScript(
        "[ 10.0 72.0 div 0 0 10.0 72 div 0 0 ] setmatrix\n"
        "<< /Enable16BitTransparency true >> setuserparams\n"
        "<< /ColorCorrectProcessSeparations false >> setuserparams\n"
        "<<\n   /OutputDevice\n   (" +
        device + ")\n   " + deviceLinks + "   /BlendingProfileSetup\n   (RGB=" + diz(m_rgb.name) +
        ";CMYK=" + diz(m_cmyk.name) +
        ")\n   /ProfileSetup\n   (InputGrey=" + diz(passes && processCount == 1 ? outputGray : m_gray.name) +
        ";OutputGrey=" + diz(outputGray) + ";InputRGB=" + diz(passes && processCount == 3 ? outputRGB : m_rgb.name) +
        ";OutputRGB=" + diz(outputRGB) + ";InputCMYK=" + diz(passes && processCount == 4 ? outputCMYK : m_cmyk.name) +
        ";OutputCMYK=" + diz(outputCMYK) + ";XYZ=" + diz(m_xyz.name) +
        (isOtherModel ? ";OutputFinal=" + diz(target.name) : CEDLString()) + ")\n   /SeparationColorNames [ " +
        nameList(names) + " ]\n   /SeparationOrder [ " + nameList(order) + " ]\n   /ProcessColorModel " +
        process.model + "\n   /Separations true\n>> setpagedevice\n<< /TSCIgnorePageGroupSpace " +
        (ignoresGroupSpace ? "true" : "false") + " /Threshold 0 /MaxBlendSteps " +
        (parameters.depth == 16 ? "65535" : "1024") + " >> setuserparams\n");

    context.view = getView(*page, parameters);
    context.hasTransparency = -1;
    if (CPageFacts* facts = parameters.pageFacts.get()) {
        std::call_once(facts->found, [&] { facts->hasTransparency = hasTransparency(m_factory, *page); });
        context.hasTransparency = facts->hasTransparency;
    }
    if (failed(pushSDKObject(m_engine.getContext(), page.get())))
        throwError(errOutOfMemory);
    m_engine.runPostScript("domprocesspage\n");
    m_engine.getFiles().removeAllFiles();
}

} // namespace DIZ
