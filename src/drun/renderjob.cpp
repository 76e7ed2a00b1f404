/*
 * Renders pages through one engine instance, either into the caller's memory or into images. Each
 * render operation checks its parameters, has choosePlates fix the planes and their order,
 * describes an output type and goes through draw, which sets up a page device in PostScript and
 * lets the engine process the page. Operations for memory lend the caller's planes to the engine
 * meanwhile; those for images bind stored streams before draw and read them after it. The page
 * context is shared with the engine and rewritten for each render, so renders of one job can't
 * overlap.
 */
#include "drun/renderjob.h"

#include "drun/domadapter/pagecontext.h"
#include "drun/domadapter/sdkobject.h"
#include "drun/domadapter/compositedpage.h"
#include "drun/halftones.h"
#include "drun/storedimage.h"

#include "common/libcmm/colormanager.h"
#include "common/libcmm/complexcolor.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/text/numbertext.h"
#include "dom/domclassid.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domiccprofile.h"
#include "dom/resources/domimagefilter.h"
#include "dom/nodes/dompage.h"
#include "drunvexa/documentobjects.h"
#include "drunvexa/layerorigin.h"
#include "controller/messages/progressmonitor.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>

namespace DIZ {

namespace {

// The plane of the opacity goes by this name among the separations. checkParameters refuses it as
// a caller's colorant when alpha is asked for.
constexpr const char* alphaSpot = "VEXAAlphaAsSpot";
constexpr const char* unscreenable = "Unsupported number of base components!";

// choosePlates compares the spots with all eight names, whatever the target is, so a spot called
// Green is renamed on a CMYK target too.
const char* const processNames[] = {"Green", "Red", "Blue", "Gray", "Cyan", "Magenta", "Yellow", "Black"};

// A variable that is set to nothing counts as not set, while one set to 0 counts as set.
bool isSet(const char* variable) { return !dizGetEnv(variable).empty(); }

template<class T> bool contains(const std::vector<T>& list, const T& value) {
    return std::find(list.begin(), list.end(), value) != list.end();
}

// Names go as bytes in hexadecimal: they come from documents.
CEDLString nameList(const std::vector<CEDLString>& names) {
    // Red becomes <526564> cvn, a string that the engine turns into a name, so spaces and brackets
    // in a name can't break the PostScript around it.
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
    // Their order is the order of the first planes.
    std::vector<CEDLString> colorants;
    // This goes into the page device as it stands, slash included.
    const char* model;
    bool subtractive;

    // The string_view makes this compare characters; two plain pointers would compare addresses.
    bool isDeviceN() const { return model == std::string_view("/DeviceN"); }
};

// The number of components alone decides here, so checkParameters has to refuse spaces that merely
// have a fitting number. The caller's colorant names count only for other numbers: a space of six
// components needs exactly six of them.
CProcess getProcess(const CRenderParameters& parameters) {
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

// Runs before an operation draws anything. The operation's name serves the error messages alone.
void checkParameters(const char* operation, const shared_ptr<IDOMFixedPage>& page,
                     const CRenderParameters& parameters) {
    // The sums are made in 64 bits. In 32 bits a first row of 4294967295 with 2 rows would wrap to
    // 1 and pass. A band of 0 rows or columns stands for all of them.
    if (!page || !parameters.colorSpace || !parameters.width || !parameters.height ||
        uint64_t(parameters.firstRow) + parameters.bandRows > parameters.height ||
        uint64_t(parameters.firstColumn) + parameters.bandColumns > parameters.width)
        throwError(errBadArguments);
    if (parameters.antiAliasing > 15)
        throwExplained(errBadArguments, operation, "Anti Aliased out of range (max 15)");
    if (parameters.depth != 8 && parameters.depth != 16)
        throwError(errBadArguments);
    // The event is what setUpContext passes on to decide which optional content shows, so content
    // settings without one can't be judged.
    if (parameters.optionalContent && parameters.optionalContentEvent == DrunVexa::eOptionalContentNone)
        throwError(errBadArguments);
    // A spot in both lists would be named twice among the separations.
    for (const CEDLString& spot : parameters.droppedSpots) {
        if (contains(parameters.retainedSpots, spot))
            throwError(errGeneral, "Internal Error: renderSeparatedPage() has a spot colorant that is both retained "
                                   "and dropped.");
    }
    // scRGB and Lab have three components, so getProcess would take them for DeviceRGB.
    switch (parameters.colorSpace->getColorSpaceType()) {
    case eColorSpacescRGB:
    case eColorSpaceIndexed:
    case eColorSpaceDeviceN:
    case eColorSpaceLAB:
        throwExplained(errUndefined, operation, "Unsupported space for rendering!");
    default:
        break;
    }
    // Without alpha no plane of the job's own bears the name, and such a spot goes through the
    // renaming in choosePlates.
    if (parameters.alpha && (contains(parameters.retainedSpots, CEDLString(alphaSpot)) ||
                             contains(parameters.processColorants, CEDLString(alphaSpot))))
        throwExplained(errBadArguments, operation, "The specified Spot colour name VEXAAlphaAsSpot is reserved.");
}

// An empty rectangle stands for the whole page. The condition is written as a negated whole so
// that a NaN fails it too, and the sum is finite only if all four numbers are.
Rect getShownRectangle(const IDOMFixedPage& page, const CRenderParameters& parameters) {
    const Rect shown =
        parameters.rectangle.isEmpty() ? Rect{0, 0, page.getWidth(), page.getHeight()} : parameters.rectangle;
    if (!(shown.width > 0 && shown.height > 0 && std::isfinite(shown.x + shown.width + shown.y + shown.height)))
        throwError(errBadArguments);
    return shown;
}

// Counted in pixels of the whole picture, not of the part.
struct CPixelSpan {
    uint32_t first, count;
};
// With a count of 0 the first row is ignored and the span is the full height; getColumns treats
// the width alike.
CPixelSpan getRows(const CRenderParameters& parameters) {
    return parameters.bandRows ? CPixelSpan{parameters.firstRow, parameters.bandRows}
                               : CPixelSpan{0, parameters.height};
}
CPixelSpan getColumns(const CRenderParameters& parameters) {
    return parameters.bandColumns ? CPixelSpan{parameters.firstColumn, parameters.bandColumns}
                                  : CPixelSpan{0, parameters.width};
}
bool drawsPart(const CRenderParameters& parameters) { return parameters.bandRows || parameters.bandColumns; }

// Scales the rectangle to the pixels that it fills. At 96 dots per inch one unit is one pixel.
CPageView getView(const IDOMFixedPage& page, const CRenderParameters& parameters, uint32_t resolution) {
    const Rect shown = getShownRectangle(page, parameters);
    // At 300 dots per inch a pixel is 0.32 units, so 2550 pixels make 816 units. A page 816 units
    // wide then gets a scale of 1. Width and height are scaled apart, so a picture of other
    // proportions stretches the page. The resolution can't be 0 here.
    const double pixel = 96.0 / resolution, width = parameters.width * pixel, height = parameters.height * pixel;
    const double x = width / shown.width, y = height / shown.height;
    // The shift brings the rectangle's corner to the origin: with x at 100 and a scale of 2 it is
    // -200, and 100 * 2 - 200 is 0.
    CPageView view{Matrix(x, 0, 0, y, -shown.x * x, -shown.y * y), width, height, {}};
    if (drawsPart(parameters)) {
        // The clip only spares work. It stays clear of the part, so that it changes none of its pixels.
        const double margin = 2 * pixel;
        // If just one direction is limited, the other span covers the whole picture. At 96 dots
        // per inch, 50 rows from row 100 give a window that starts at 98 and is 54 high.
        const CPixelSpan columns = getColumns(parameters), rows = getRows(parameters);
        view.window = Rect{columns.first * pixel - margin, rows.first * pixel - margin,
                           columns.count * pixel + 2 * margin, rows.count * pixel + 2 * margin};
    }
    return view;
}

// 50 rows from row 100 give ";firstrow=100;rows=50". The device's width and height remain those of
// the whole picture.
CEDLString getPartOptions(const CRenderParameters& parameters) {
    CEDLString options;
    if (parameters.bandRows)
        options += ";firstrow=" + std::to_string(parameters.firstRow) + ";rows=" + std::to_string(parameters.bandRows);
    if (parameters.bandColumns)
        options += ";firstcolumn=" + std::to_string(parameters.firstColumn) +
                   ";columns=" + std::to_string(parameters.bandColumns);
    return options;
}

CEDLString getSeparationOptions(const CRenderParameters& parameters) {
    // A part goes through the averaging output even without anti-aliasing; the factor is then
    // raised from 0 to 1, which averages nothing.
    const bool averages = parameters.antiAliasing || drawsPart(parameters);
    CEDLString options = averages ? "filebandseparationaa" : "filebandseparation";
    options += ";bits=" + std::to_string(parameters.depth) + ";totalsize=0;bandsize=0;parallel";
    if (averages)
        options += ";aafactor=" + std::to_string(std::max<int>(parameters.antiAliasing, 1));
    return options + getPartOptions(parameters);
}

// Gives null for a halftone of another kind, which callers take to mean screening to one bit.
const DrunVexa::CEDSHalftone* asErrorDiffusion(const CRenderJob::CScreening& screening) {
    return dynamic_cast<const DrunVexa::CEDSHalftone*>(&screening.halftone);
}

// drawIntoImages tells by the single bit that a file holds ink, so a change of these depths has to
// be matched there.
CEDLString getScreenedOptions(const CRenderJob::CScreening& screening) {
    return asErrorDiffusion(screening) ? "filebandseparation;eds;bits=8;parallel"
                                       : "filebandseparation;bits=1;parallel";
}

// Tests the colour space itself, since renderPageToBuffer calls this ahead of checkParameters.
// What passes has a fixed process model, so getProcess needs no colorant names for it.
void requireProcessOnly(const char* operation, const CRenderParameters& parameters, const char* complaint) {
    if (!parameters.colorSpace || !parameters.retainedSpots.empty())
        throwError(errBadArguments);
    const uint32_t components = parameters.colorSpace->getNumComponents();
    if (components != 1 && components != 3 && components != 4)
        throwExplained(errUndefined, operation, complaint);
}

shared_ptr<IDOMImage> inverted(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image) {
    return IDOMFilteredImage::create(factory, image, IDOMImageInverterFilter::create(factory));
}

// Turns the samples of a gray image that aren't 0 into the highest.
shared_ptr<IDOMImage> hardened(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image) {
    // The range maps a sample of 1/65535, the least above 0 in 16 bits, to 1 and an 8-bit 1/255 to
    // 257; whatever exceeds the highest value ends there.
    return IDOMFilteredImage::create(factory, image, IDOMImageDecodeFilter::create(factory, {0, 65535}));
}

// The next to use the engine may be somebody else, whom an abort of this render must not stop.
class CMonitoredRender {
public:
    CMonitoredRender(CDrunInstance& engine, const CRenderJob::Monitor& monitor) : m_engine(engine) {
        engine.setProgressMonitor(monitor);
    }
    ~CMonitoredRender() { m_engine.setProgressMonitor(nullptr); }
    // A copy would take the monitor away when it ends, while the render still runs.
    CMonitoredRender(const CMonitoredRender&) = delete;

private:
    CDrunInstance& m_engine;
};

// The engine may write into the caller's planes while this lives.
class CLentPlanes {
public:
    CLentPlanes(CDrunInstance& engine, const std::vector<CFrameBufferInfo>& planes) : m_engine(engine) {
        std::vector<uint8_t*> buffers;
        for (const CFrameBufferInfo& plane : planes) {
            // Thrown before anything is lent, which matters because the destructor doesn't run for
            // a constructor that fails.
            if (!plane.buffer)
                throwError(errBadArguments);
            // A buffer's place in this list is the number by which getMemoryOptions refers to it.
            buffers.push_back(plane.buffer + plane.offset);
        }
        engine.lendBuffers(std::move(buffers));
    }
    // Takes the memory back also when the render throws, so the engine keeps no pointers into
    // planes that the caller may free.
    ~CLentPlanes() { m_engine.lendBuffers({}); }
    CLentPlanes(const CLentPlanes&) = delete;

private:
    CDrunInstance& m_engine;
};

} // namespace

// The separations of the page device.
struct CRenderJob::CPlates {
    CProcess process;
    std::vector<CEDLString> order; // those that get a plane: process colorants, retained spots, alpha
    // The device has to know the dropped ones as separations to keep them out of the others. CMYK
    // with one retained spot, one dropped spot and alpha has 7 names here but 6 planes in the
    // order.
    std::vector<CEDLString> names; // and those that are dropped

    // The engine's planes hold light; callers get the amount of each ink.
    bool isInk(size_t index) const {
        // For RGB with one spot and alpha, planes 0 to 2 stay light, plane 3 is an ink and plane
        // 4, the opacity, stays as it is.
        return order[index] != alphaSpot && (process.subtractive || index >= process.colorants.size());
    }
    // The options of the engine's output for the caller's memory, without pixel strides.
    CEDLString getMemoryOptions(const std::vector<CFrameBufferInfo>& planes) const {
        // The caller has to supply a plane for the alpha too, after the spots.
        if (planes.size() != order.size())
            throwError(errBadArguments);
        // The three lists run in step, one item for each plane. Plain CMYK gives buffers=0,1,2,3
        // and inverts=1,1,1,1.
        CEDLString buffers, strides, inverts;
        for (size_t i = 0; i < planes.size(); ++i) {
            appendItem(buffers, std::to_string(i));
            appendItem(strides, std::to_string(planes[i].rowStride));
            appendItem(inverts, isInk(i) ? "1" : "0");
        }
        return ";format=mem;buffers=" + buffers + ";strides=" + strides + ";inverts=" + inverts;
    }
};

// What tells the page devices of the operations apart.
struct CRenderJob::CDevice {
    CEDLString options; // the output type and its options, but for size and colour management
    // The operations that are given no resolution and don't screen keep this value, at which a
    // pixel is one unit of the page.
    uint32_t resolution = 96;
    // False for renderAntiAliasedPage, whose one file holds all components together.
    bool separations = true;
    // Points to the caller's argument, which has to last until draw returns. Null means continuous
    // tone.
    const CScreening* screening = nullptr;
};

// Reads the rectangle from the same parameters, so that has to be set first. Halves round up: 816
// units at 300 dots per inch are 2550 pixels. A length of 0.1 units at 96 would round to 0 and
// becomes 1 pixel, as the renders refuse a size of 0.
void setSizeForResolution(CRenderParameters& parameters, const IDOMFixedPage& page, uint32_t resolution) {
    const auto pixels = [resolution](double length) {
        const double count = std::floor(length / 96 * resolution + 0.5);
        if (!resolution || !(count <= INT32_MAX))
            throwError(errBadArguments);
        return uint32_t(std::max(count, 1.0));
    };
    const Rect shown = getShownRectangle(page, parameters);
    parameters.width = pixels(shown.width);
    parameters.height = pixels(shown.height);
}

shared_ptr<CRenderJob> CRenderJob::beginRenderJob(const shared_ptr<ISession>& session) {
    return new CRCObjectSingle<CRenderJob>(session);
}

// A pool drops its jobs without ending them.
CRenderJob::~CRenderJob() { releaseFonts(m_engine.getContext()); }

// The engine is given a pointer to the page context, so the context is filled before startDrun.
// The variables read here hold for the life of the job, unlike those that choosePlates and
// setUpContext look up during a render.
CRenderJob::CRenderJob(const shared_ptr<ISession>& session)
    : m_factory(session->getFactory()), m_colorManager(IColorManager::create(m_factory)),
      m_pageContext(std::make_unique<CPageContext>()), m_engine(session),
      m_wrapRenderedImages(!isSet("VEXA_DONT_WRAP_RENDERED_IMAGES")) {
    m_pageContext->factory = m_factory;
    m_pageContext->cachesImages = !isSet("VEXA_DONT_CACHE_IMAGES_IN_RENDERER");
    m_pageContext->cropsImages = dizGetEnv("VEXA_RENDER_GROSS_CLIP_IMAGES") != "disable";
    m_pageContext->patternListLimit = int32_t(dizGetEnvCount("VEXA_RENDER_PATTERN_DL_LIMIT_BYTES", 0, 10 << 20));
    m_engine.startDrun({.pageContext = m_pageContext.get()});
    setParameter("UseNewThinLineRendering", !isSet("VEXA_USE_OLD_THIN_LINE_RENDERING"));
    takeColorDefaults();

    // This profile doesn't depend on the colour manager's defaults, so it is made once, while
    // takeColorDefaults can renew the other three.
    IColorManager::Numbers whitePoint(3);
    whitePoint[0] = 0.9642;
    whitePoint[1] = 1;
    whitePoint[2] = 0.8249;
    m_xyz = getProfileFile(m_colorManager->createXYZProfile(whitePoint, {}));
}

// Gives a line such as << /UseNewThinLineRendering true >> setuserparams. The key goes in
// unescaped, so it has to be a plain name. The setting lasts beyond the page.
void CRenderJob::setParameter(const char* key, bool value) {
    m_engine.runPostScript(CEDLString("<< /") + key + (value ? " true" : " false") + " >> setuserparams\n");
}

// The profiles are kept in members and reused by the renders, so a change of the colour manager's
// defaults takes effect there only after another call.
void CRenderJob::takeColorDefaults() {
    setParameter("IgnoreColourCorrectionForDeviceGrayToDeviceCMYK", m_colorManager->getConvertGrayToBlack());
    m_cmyk = getProfileFileForSpace(IDOMColorSpaceDeviceCMYK::create(m_factory));
    m_rgb = getProfileFileForSpace(IDOMColorSpaceDeviceRGB::create(m_factory));
    m_gray = getProfileFileForSpace(IDOMColorSpaceDeviceGray::create(m_factory));
}

void CRenderJob::setTrueTypeNotDef(bool show) { m_engine.setTrueTypeNotDef(show); }

// ----- profiles

CRenderJob::CProfileFile CRenderJob::getProfileFile(const shared_ptr<IDOMICCProfile>& profile) {
    if (!profile)
        throwExplained(errUndefined, "DIZ::CDrunInstance::getProfileStreamAndNameForSpace", "Could not get profile!");
    // Equal profiles have equal names, however often they are bound.
    char name[32];
    // The hash has at most 16 digits, so with the suffix and the final zero 21 bytes are needed. A
    // hash of 0x1a2b gives 1a2b.icc.
    snprintf(name, sizeof name, "%" PRIx64 ".icc", profile->hashOrThrow());
    const shared_ptr<IInputStream> stream = profile->getStream();
    if (!stream)
        throwExplained(errBadColorSpace, "DIZ::CDrunInstance::getProfileStreamAndName",
                       "Could not get stream from profile!", "Could not obtain stream from an IDOMICCProfile");
    return {name, stream};
}

CRenderJob::CProfileFile CRenderJob::getProfileFileForSpace(const shared_ptr<IDOMColorSpace>& space) {
    return getProfileFile(m_colorManager->getICCProfile(space));
}

// The page device's entry for them, or nothing.
CEDLString CRenderJob::bindDeviceLinks() {
    // The stream has to be bound before the page device names it, so binding and naming go
    // together.
    const auto bindNamed = [this](const CProfileFile& file) {
        bind(file);
        return "%diz%" + file.name;
    };
    CEDLString text;
    for (uint32_t i = 0; i < m_colorManager->getNumDeviceLinks(); ++i) {
        shared_ptr<IDOMColorSpace> source, destination;
        shared_ptr<IDOMICCProfile> profile;
        m_colorManager->getDeviceLink(i, source, destination, profile);
        // One link reads source,destination=link, with each file under %diz%, and a semicolon
        // stands between links.
        text += (i ? ";" : "") + bindNamed(getProfileFileForSpace(source)) + "," +
                bindNamed(getProfileFileForSpace(destination)) + "=" + bindNamed(getProfileFile(profile));
    }
    return text.empty() ? text : "/DeviceLinkProfileSetup (" + text + ")\n";
}

// The page device's entries for them.
CEDLString CRenderJob::bindProfiles(const CRenderParameters& parameters, const CPlates& plates) {
    // draw removes the engine's files when it is done, so these are bound again for each
    // colour-managed render.
    for (const CProfileFile* profile : {&m_cmyk, &m_rgb, &m_gray, &m_xyz})
        bind(*profile);
    const CProfileFile target = getProfileFileForSpace(parameters.colorSpace);
    bind(target);
    const auto diz = [](const CProfileFile& profile) { return "%diz%" + profile.name; };
    // The family with as many components as the target gets the target's profile as its output;
    // the others keep their usual one. For a CMYK target, InputCMYK is the default profile and
    // OutputCMYK the target's. With pass-through both are the target's, so process colours of that
    // family have nothing to be converted to.
    const auto family = [&](const CEDLString& name, size_t components, const CProfileFile& usual) {
        const CProfileFile& output = plates.process.colorants.size() == components ? target : usual;
        return "Input" + name + "=" + diz(parameters.processColorPassThrough ? output : usual) + ";Output" + name +
               "=" + diz(output) + ";";
    };
    // A DeviceN target matches none of the three families, so its profile is named as the final
    // output instead.
    return bindDeviceLinks() + "/BlendingProfileSetup (RGB=" + diz(m_rgb) + ";CMYK=" + diz(m_cmyk) +
           ")\n/ProfileSetup (" + family("Grey", 1, m_gray) + family("RGB", 3, m_rgb) + family("CMYK", 4, m_cmyk) +
           "XYZ=" + diz(m_xyz) + (plates.process.isDeviceN() ? ";OutputFinal=" + diz(target) : CEDLString()) + ")\n";
}

// ----- what all operations do

CRenderJob::CPlates CRenderJob::choosePlates(const CRenderParameters& parameters) {
    CPlates plates{getProcess(parameters), {}, {}};
    CPageContext& context = *m_pageContext;
    // The context outlives the render, and names left from the last one would rename spots of this
    // one.
    context.spotNamesToRename.clear();
    if (!isSet("VEXA_DISABLE_SPOT_COLOR_RENAME")) {
        // An ink may be called like a process colorant or the plate of the opacity, without being one.
        context.spotNamesToRename.push_back(alphaSpot);
        // A process name is added only if a spot of this render bears it.
        for (const char* name : processNames) {
            if (contains(parameters.retainedSpots, CEDLString(name)) ||
                contains(parameters.droppedSpots, CEDLString(name)))
                context.spotNamesToRename.push_back(name);
        }
    }
    // Plate names are asked for once the list of renamed names is complete, so that all spots are
    // named by the same rules.
    plates.order = plates.process.colorants;
    for (const CEDLString& spot : parameters.retainedSpots)
        plates.order.push_back(context.getPlateName(spot));
    // Copied before the alpha joins, so that the dropped spots come between the retained ones and
    // the alpha.
    plates.names = plates.order;
    for (const CEDLString& spot : parameters.droppedSpots)
        plates.names.push_back(context.getPlateName(spot));
    // The alpha goes last in both lists; renderPageToImage relies on that when it takes the last
    // plane.
    if (parameters.alpha) {
        plates.order.push_back(alphaSpot);
        plates.names.push_back(alphaSpot);
    }
    return plates;
}

void CRenderJob::setUpContext(IDOMFixedPage& page, const CRenderParameters& parameters, uint32_t resolution) {
    CPageContext& context = *m_pageContext;
    context.view = getView(page, parameters, resolution);
    context.exactPatternSteps = parameters.exactPatternSteps;
    context.solidHairlines = parameters.solidHairlines;
    context.preserveBlackText = parameters.preserveBlackText;
    context.preserveBlackGraphics = parameters.preserveBlackGraphics;
    context.keepICCSpaces = parameters.processColorPassThrough;
    context.targetSpace = parameters.colorSpace;
    // Gray or RGB has inks once a spot is retained; without one, the second look for overprint
    // below is spared.
    context.hasInks = parameters.colorSpace->getNumComponents() >= 4 || !parameters.retainedSpots.empty();
    // Holds a reference to the parameters, so it may be called only while the render that set it
    // runs.
    context.isVisible = [&parameters](const DrunVexa::IOptionalContentDetails& details) {
        return isShownIn(parameters.optionalContent, details, parameters.optionalContentEvent);
    };
    // Several renders can share these facts. The first to arrive settles them with its own page,
    // rectangle, inks and visible content, and the others take over its findings.
    context.facts = parameters.pageFacts ? parameters.pageFacts : std::make_shared<CPageFacts>(parameters.pageWork);
    CPageFacts& facts = *context.facts;
    // Renders on other threads that share the facts wait here. If the search throws, the next one
    // to arrive tries again.
    std::call_once(facts.found, [&] {
        const Rect shown = getShownRectangle(page, parameters);
        // This scale leads to pixels, whereas the one in getView leads to units of 1/96 inch.
        const double x = parameters.width / shown.width, y = parameters.height / shown.height;
        const auto isComposited = [&](bool showsOverprint) {
            return isCompositedPage(m_factory, page, shown, {x, 0, 0, y, -shown.x * x, -shown.y * y}, context.isVisible,
                                    showsOverprint);
        };
        // With the variable set, the page counts as transparent without being searched.
        facts.hasTransparency = isSet("RENDER_DONT_PERFORM_TRANSPARENCY_CHECK") || isComposited(false);
        // Overprint is looked for only if the page has no transparency otherwise. If it is found,
        // the page is treated as transparent and keepsInks records that overprint was the reason.
        if (!facts.hasTransparency && context.hasInks)
            facts.hasTransparency = facts.keepsInks = isComposited(true);
    });
    context.pageHasTransparency = facts.hasTransparency;
    context.keepsInks = facts.keepsInks;
}

// The one way by which all operations reach the engine. The caller has to have bound its output
// files or lent its planes before, because the page device refers to them.
void CRenderJob::draw(const Monitor& monitor, const Page& page, const CRenderParameters& parameters,
                      const CPlates& plates, const CDevice& device) {
    // Made before the engine's state is touched, so that a halftone that fails leaves that as it
    // was.
    const CEDLString halftone =
        device.screening ? getHalftoneSetup(device.screening->halftone, plates.process.colorants) : CEDLString();
    const bool colorManaged = !device.screening || device.screening->colorManaged;
    m_engine.forgetMessages();
    const CMonitoredRender monitored(m_engine, monitor);
    setUpContext(*page, parameters, device.resolution);

    // At 96 dots per inch a page of 816 by 1056 pixels ends the options with
    // ";dpi=96;width=816p;height=1056p".
    CEDLString entries = "/OutputDevice (" + device.options + (colorManaged ? ";cc" : "") +
                         (plates.process.isDeviceN() ? ";dn" : "") + ";dpi=" + std::to_string(device.resolution) +
                         ";width=" + std::to_string(parameters.width) +
                         "p;height=" + std::to_string(parameters.height) + "p)\n";
    if (colorManaged)
        entries += bindProfiles(parameters, plates);
    // The page device keeps what the last render asked for, so each one says all.
    entries += "/SeparationColorNames [ " + nameList(device.separations ? plates.names : std::vector<CEDLString>()) +
               " ]\n/SeparationOrder [ " + nameList(device.separations ? plates.order : std::vector<CEDLString>()) +
               " ]\n/ProcessColorModel " + plates.process.model + "\n/Separations " +
               (device.separations ? "true\n" : "false\n");
    // The engine calls this at the start of a page with the page count on the stack, which pop
    // removes. The procedure stays in the page device for later renders, and the test for
    // TSCHalftone makes it do nothing there.
    if (device.screening)
        entries += "/BeginPage { pop userdict /TSCHalftone known { userdict /TSCHalftone get sethalftone } if } bind\n";

    const shared_ptr<IDOMTransparencyGroup> pageGroup = page->getPageGroup();
    const shared_ptr<IDOMColorSpace> groupSpace = pageGroup ? pageGroup->getColorSpace() : nullptr;
    // The group's space matters only where it differs from the target; a page without a group or
    // without a space for it has none to observe.
    const bool ignoresGroupSpace = !groupSpace || groupSpace->isEquivalent(parameters.colorSpace, false);
    m_engine.runPostScript("[ 10.0 72.0 div 0 0 10.0 72 div 0 0 ] setmatrix\n"
                           "<< /Enable16BitTransparency true /ColorCorrectProcessSeparations false >> setuserparams\n"
                           "<<\n" +
                           entries + ">> setpagedevice\n<< /TSCIgnorePageGroupSpace " +
                           (ignoresGroupSpace ? "true" : "false") + " /Threshold 0 /MaxBlendSteps " +
                           (parameters.depth == 16 ? "65535" : "1024") + " >> setuserparams\n");
    // Run after setpagedevice, which would put the device's own halftone back.
    if (device.screening)
        m_engine.runPostScript("<< /IgnoreCriticalDpiForDefaultSpot true >> setuserparams\n" + halftone);

    // The engine gets a plain pointer, so the caller's reference has to keep the page alive until
    // domprocesspage is done.
    if (failed(pushSDKObject(m_engine.getContext(), page.get())))
        throwError(errOutOfMemory);
    m_engine.runPostScript("domprocesspage\n");
    // Ends the effect of the BeginPage procedure, so that the next render doesn't start with this
    // halftone.
    if (device.screening)
        m_engine.runPostScript("userdict /TSCHalftone undef\n");
    // Lets go of the profiles and output streams of this render. The image operations hold their
    // streams themselves and can still read them.
    m_engine.getFiles().removeAllFiles();
}

// ----- into the caller's memory

void CRenderJob::renderSeparatedPageToFrameBuffers(const Monitor& monitor, const Page& page,
                                                   const std::vector<CFrameBufferInfo>& planes,
                                                   const CRenderParameters& parameters) {
    checkParameters("DIZ::CDrunInstance::renderSeparatedPageToFrameBuffers", page, parameters);
    const CPlates plates = choosePlates(parameters);
    const int32_t sampleBytes = parameters.depth / 8;
    CEDLString pixelStrides;
    // A stride of 0 means samples without gaps, which is 2 bytes at a depth of 16. It may be
    // negative, but neighbouring samples mustn't overlap.
    for (const CFrameBufferInfo& plane : planes) {
        if (plane.pixelStride && std::abs(plane.pixelStride) < sampleBytes)
            throwError(errBadArguments);
        appendItem(pixelStrides, std::to_string(plane.pixelStride ? plane.pixelStride : sampleBytes));
    }
    // Samples of 8 bits have no byte order, so the flag matters at 16 alone.
    const bool swapsBytes = parameters.depth == 16 && !parameters.machineByteOrder;
    // Lives until the function ends, so the planes stay lent for all of draw and are taken back if
    // it throws.
    const CLentPlanes lent(m_engine, planes);
    draw(monitor, page, parameters, plates,
         {getSeparationOptions(parameters) + plates.getMemoryOptions(planes) + ";pstrides=" + pixelStrides +
          (swapsBytes ? ";bswap" : "")});
}

// Treats interleaved pixels as planes that share one buffer and its strides and differ in their
// offset by a byte each.
void CRenderJob::renderPageToBuffer(const Monitor& monitor, const Page& page, const CFrameBufferInfo& pixels,
                                    bool reverseComponents, const CRenderParameters& parameters) {
    requireProcessOnly("DIZ::CDrunInstance::renderPageToBuffer", parameters, "Unsupported number of components!");
    const uint32_t components = parameters.colorSpace->getNumComponents();
    // The row is computed in 64 bits, so a wide picture can't wrap it. RGB with alpha needs at
    // least 4 bytes for a pixel.
    if (parameters.depth != 8 || pixels.pixelStride < int32_t(components + parameters.alpha) ||
        pixels.rowStride < int64_t(pixels.pixelStride) * getColumns(parameters).count)
        throwError(errBadArguments);
    std::vector<CFrameBufferInfo> planes(components + parameters.alpha, pixels);
    // Reversing leaves the alpha in its place: RGB with alpha gets the offsets 2, 1, 0 and 3,
    // which is BGRA in memory.
    for (uint32_t i = 0; i < planes.size(); ++i)
        planes[i].offset += reverseComponents && i < components ? components - 1 - i : i;
    renderSeparatedPageToFrameBuffers(monitor, page, planes, parameters);
}

// The resolution isn't given but worked out from the size, since the halftone depends on it: 2550
// pixels across 816 units are 2550 * 96 / 816 = 300 dots per inch.
void CRenderJob::renderScreenedPageToBuffers(const Monitor& monitor, const Page& page,
                                             const std::vector<CFrameBufferInfo>& planes,
                                             const CRenderParameters& parameters, const CScreening& screening) {
    constexpr const char* operation = "DIZ::CDrunInstance::renderScreenedPageToBuffers";
    checkParameters(operation, page, parameters);
    requireProcessOnly(operation, parameters, unscreenable);
    const DrunVexa::CEDSHalftone* const diffusion = asErrorDiffusion(screening);
    if (diffusion && drawsPart(parameters)) // Each pixel depends on those above it.
        throwError(errBadArguments);
    // Several drop sizes don't fit into one bit, so each pixel then takes 4.
    const int64_t bits = diffusion && diffusion->dropSizes > 1 ? 4 : 1;
    // Rows are rounded up to whole bytes: 2551 columns take 319 bytes at 1 bit and 1276 at 4. A
    // negative stride fails here.
    for (const CFrameBufferInfo& plane : planes)
        if (plane.rowStride < (getColumns(parameters).count * bits + 7) / 8)
            throwError(errGeneral, "Strides too small for rendered result");
    // Frequencies count lines per inch of the page.
    const double resolution =
        std::clamp(std::round(parameters.width * 96.0 / getShownRectangle(*page, parameters).width), 1.0, 10'000.0);
    const CPlates plates = choosePlates(parameters);
    const CLentPlanes lent(m_engine, planes);
    draw(monitor, page, parameters, plates,
         {getScreenedOptions(screening) + getPartOptions(parameters) + plates.getMemoryOptions(planes),
          uint32_t(resolution), true, &screening});
}

// ----- into images

CStoredStreams CRenderJob::bindOutput(const CEDLString& name) {
    // Has to come before draw, which writes to the name. The pair that is returned lets the caller
    // close the output and read the same data through the input.
    const CStoredStreams streams(*m_engine.getSession(), m_compressTemporaryFiles);
    m_engine.getFiles().setStreamForFile(streams.output, name);
    return streams;
}

CRenderJob::Images CRenderJob::drawIntoImages(const Monitor& monitor, const Page& page,
                                              const CRenderParameters& parameters, const CPlates& plates,
                                              CDevice device) {
    // The files are made for whole pictures; parts can go only to the caller's memory.
    if (drawsPart(parameters))
        throwError(errBadArguments);
    std::vector<CStoredStreams> files;
    // The files are numbered in the order of the planes, which is what %p in the file name below
    // stands for. As that name is a pattern, its other percent signs are doubled.
    for (size_t i = 0; i < plates.order.size(); ++i)
        files.push_back(bindOutput("out" + std::to_string(i) + ".raw"));
    device.options += ";format=vexaraw;filename=%%diz%%out%p.raw";
    draw(monitor, page, parameters, plates, device);

    const shared_ptr<IDOMColorSpace> gray = IDOMColorSpaceDeviceGray::create(m_factory);
    Images images;
    for (size_t i = 0; i < files.size(); ++i) {
        // Closed before the input is read and the size is taken, so that both see all of the data.
        files[i].output->close();
        m_storedBytes += files[i].getStoredBytes();
        const shared_ptr<IDOMImage> plane = IDOMRawImage::create(m_factory, gray, files[i].input, true);
        // Files of one bit hold ink, all others light.
        const bool holdsInk = plane->getImageFrame(m_factory)->getBitsPerComponent() == 1;
        // In the result an ink's plane holds the amount of ink and a plane of RGB or gray holds
        // light. An 8-bit cyan file is inverted, a 1-bit one is not; for a red plane it is the
        // other way round.
        images.push_back(plates.isInk(i) == holdsInk ? plane : inverted(m_factory, plane));
    }
    return images;
}

// The size has to be set to suit the resolution, as setSizeForResolution does; here neither is
// derived from the other.
CRenderJob::Images CRenderJob::renderSeparatedPage(const Monitor& monitor, const Page& page,
                                                   const CRenderParameters& parameters, uint32_t resolution) {
    checkParameters("DIZ::CDrunInstance::renderSeparatedPage", page, parameters);
    return drawIntoImages(monitor, page, parameters, choosePlates(parameters),
                          {getSeparationOptions(parameters), resolution});
}

CRenderJob::Images CRenderJob::renderScreenedPage(const Monitor& monitor, const Page& page,
                                                  const CRenderParameters& parameters, uint32_t resolution,
                                                  const CScreening& screening) {
    constexpr const char* operation = "DIZ::CDrunInstance::renderScreenedPage";
    checkParameters(operation, page, parameters);
    requireProcessOnly(operation, parameters, unscreenable);
    return drawIntoImages(monitor, page, parameters, choosePlates(parameters),
                          {getScreenedOptions(screening), resolution, true, &screening});
}

shared_ptr<IDOMImage> CRenderJob::renderPageToImage(const Monitor& monitor, const Page& page,
                                                    const CRenderParameters& parameters, uint32_t resolution,
                                                    const Page& mask) {
    checkParameters("DIZ::CDrunInstance::renderPageToImage", page, parameters);
    IDOMRecombineImage::Data data;
    data.imageType = eImageRendered;
    data.space = parameters.colorSpace;
    // The space of the image has to have a component for each plane, so the spots join the process
    // colours in the order that choosePlates gives them.
    if (!parameters.retainedSpots.empty()) {
        CEDLVector<CEDLString> spots;
        for (const CEDLString& spot : parameters.retainedSpots)
            spots.push_back(spot);
        data.space = createProcessAndSpotColorSpace(m_factory, parameters.colorSpace, spots, page);
    }
    // The colours are those on white paper, so the alpha is drawn by itself.
    CRenderParameters ofColors = parameters;
    ofColors.alpha = false;
    const Images planes = renderSeparatedPage(monitor, page, ofColors, resolution);
    // A mask page takes precedence over the page's own alpha. Either way this is a second render,
    // in gray and without spots or anti-aliasing.
    if (mask || parameters.alpha) {
        CRenderParameters ofMask = ofColors;
        ofMask.colorSpace = IDOMColorSpaceDeviceGray::create(m_factory);
        ofMask.retainedSpots.clear();
        ofMask.antiAliasing = 0;
        ofMask.alpha = !mask;
        // With a mask the gray plane is the only one; otherwise the alpha follows it, so the last
        // is right in both cases.
        const shared_ptr<IDOMImage> shape = renderSeparatedPage(monitor, mask ? mask : page, ofMask, resolution).back();
        // What is black on the mask page becomes opaque. From the page's own alpha, whatever is
        // covered at all becomes fully opaque.
        data.alphaImage = mask ? inverted(m_factory, shape) : hardened(m_factory, shape);
        data.alphaIsMask = true;
    }
    // Beside spot inks, light is described by the ink that would take it away.
    const size_t lights = parameters.retainedSpots.empty() || !isAdditive(*parameters.colorSpace)
                              ? 0
                              : parameters.colorSpace->getNumComponents();
    // The number of planes added so far is the index of the next. RGB with one spot has planes 0
    // to 2 inverted and the spot left alone; without spots nothing is inverted.
    for (const shared_ptr<IDOMImage>& plane : planes)
        data.planes.push_back(data.planes.size() < lights ? inverted(m_factory, plane) : plane);
    const shared_ptr<IDOMImage> image = createFromRecord<IDOMImage>(m_factory, classid::CDOMRecombineImage, data);
    return m_wrapRenderedImages ? IDOMCachedImage::create(m_factory, image, false, false) : image;
}

// The caller's colour space is replaced by DeviceRGB, and the spots get no planes, since the
// device makes no separations. The result is one raw file of three 8-bit components for each
// pixel.
shared_ptr<IDOMImage> CRenderJob::renderAntiAliasedPage(const Monitor& monitor, const Page& page,
                                                        const CRenderParameters& given, uint32_t resolution,
                                                        uint32_t samples) {
    CRenderParameters parameters = given;
    parameters.colorSpace = IDOMColorSpaceDeviceRGB::create(m_factory);
    constexpr const char* operation = "DIZ::CDrunInstance::renderAntiAliasedPage";
    checkParameters(operation, page, parameters);
    if (samples < 1 || samples > 16)
        throwExplained(errBadArguments, operation, "Super sample size out of range (max 15)");
    // The name has to be the one in the options below.
    const CStoredStreams file = bindOutput("out.raw");
    const CEDLString options =
        "antialiased;bits=24;format=vexaraw;filename=%%diz%%out.raw;filter=box;supersample=" + std::to_string(samples);
    draw(monitor, page, parameters, choosePlates(parameters), {options, resolution, false});
    // The image reads the file through its input, so the output is closed first.
    file.output->close();
    m_storedBytes += file.getStoredBytes();
    return IDOMRawImage::create(m_factory, parameters.colorSpace, file.input, true);
}

} // namespace DIZ
