// The operators of sessions and pages, of the stack of graphics states, of the transform and of the render settings.
#include "drunvexa/pclxlin/pxlparser.h"

#include "controller/losses.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"
#include "dom/paint/domcolor.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

constexpr size_t pageStateCount = 2; // the page's defaults, and the state that it starts with
// This bounds the memory that a job can take by pushing without popping. It includes the page's
// own two states, so 4094 pushes fit.
constexpr size_t deepestStates = 4096;
// This is 300 inches in the page's units of 1/96 inch, which makes 28800.
constexpr double longestPageSide = 300 * 96;

// Tells how many of the measure that the attribute names make an inch.
double takeMeasuresPerInch(CPxlParser& parser, ePxlAttribute id, std::string_view errorText) {
    constexpr double measuresPerInch[] = {1, 25.4, 254}; // inch, millimetre, tenth of a millimetre
    const uint32_t measure = parser.attributes.takeUInt(id);
    if (measure >= std::size(measuresPerInch))
        parser.fail(errorText);
    return measuresPerInch[measure];
}

Point takeUnitsPerInch(CPxlParser& parser, const CEDLString& operatorName) {
    const double measures = takeMeasuresPerInch(parser, Measure, operatorName + ": IllegalAttributeValue (Measure)");
    const Point units = parser.attributes.takeXY(UnitsPerMeasure);
    // Both values later serve as divisors, in beginPage and setPageScale, so zero can't be let
    // through.
    if (units.x <= 0 || units.y <= 0)
        parser.fail(operatorName + ": IllegalAttributeValue (UnitsPerMeasure)");
    // For example, 10 units per millimetre make 254 units per inch.
    return {units.x * measures, units.y * measures};
}

void beginSession(CPxlParser& parser) {
    parser.session.unitsPerInch = takeUnitsPerInch(parser, "BeginSession");
    // The value isn't used, but BeginSession has ePxlChecked, so an attribute left here would be
    // an error.
    parser.attributes.drop(ErrorReport);
    // Patterns end with their session. The user streams and media settings aren't reset here and
    // pass on to the next one.
    parser.session.patterns = {};
}

// An operator without a row is skipped with its attributes. EndSession has a row so that its flags
// apply: leftover attributes are an error, and in a user stream it is ignored.
void doNothing(CPxlParser&) {}

// The operator's data is PCL5, for a printer to run in the middle of the page.
void passthrough(CPxlParser&) {
    constexpr CLossKind lostData{"block of PCL5 commands in a PCL XL page was left out",
                                 "blocks of PCL5 commands in PCL XL pages were left out"};
    // The row lacks ePxlScanned, so only the replay reports the loss.
    reportLoss(lostData);
}

void openDataSource(CPxlParser& parser) {
    if (parser.session.dataSourceOpen)
        parser.fail("OpenDataSource: Data Source already open");
    const uint32_t sourceType = parser.attributes.takeUInt(SourceType);
    const uint32_t order = parser.attributes.takeUInt(DataOrg);
    // Only source type 0 is accepted. An order of 0 means big-endian and 1 little-endian. The
    // session changes only after this check, so a refused source stays closed.
    if (sourceType != 0 || order > 1)
        parser.fail("OpenDataSource: IllegalAttributeValue");
    parser.session.dataSourceLittleEndian = order == 1;
    parser.session.dataSourceOpen = true;
}

// It is no error to close a source that isn't open.
void closeDataSource(CPxlParser& parser) { parser.session.dataSourceOpen = false; }

// ----- pages

CPxlMediaSize takeNamedMediaSize(CPxlParser& parser) {
    std::optional<CPxlMediaSize> known;
    PValue media;
    if (parser.attributes.isByteArray(MediaSize)) {
        CEDLString name = parser.attributes.takeString(MediaSize);
        // The lookup and the resolver both get the name in lower case.
        stringToLower(name);
        known = mediaSizeForName(name);
        media = PValue(dizUtf8ToWideString(name));
    } else {
        const uint32_t code = parser.attributes.takeUInt(MediaSize);
        known = mediaSizeForCode(code);
        media = PValue(int32_t(code));
    }
    // The built-in sizes come first. For an unknown name or code, the size from the job's PJL
    // header is the fallback, and the resolver, if there is one, is asked with it.
    CPxlMediaSize size = known.value_or(parser.job.media.size);
    if (IMediaSizeResolver* resolver = parser.job.settings.mediaSizeResolver; resolver && !known)
        resolver->resolve(media, size.width, size.height);
    return size;
}

void takeMediaSize(CPxlParser& parser, CPxlMediaSize& size) {
    CPxlAttributes& attributes = parser.attributes;
    if (attributes.has(MediaSize)) {
        // A page names its size either by MediaSize or by the custom pair, so even one half of the
        // pair beside MediaSize is refused.
        if (attributes.has(CustomMediaSize) || attributes.has(CustomMediaSizeUnits))
            parser.fail("BeginPage: IllegalAttributeCombination");
        size = takeNamedMediaSize(parser);
    } else if (attributes.has(CustomMediaSize) && attributes.has(CustomMediaSizeUnits)) {
        const Point given = attributes.takeXY(CustomMediaSize);
        const double measures = takeMeasuresPerInch(parser, CustomMediaSizeUnits,
                                                    "BeginPage: IllegalAttributeValue (CustomMediaSizeUnits)");
        // For example, 2100 by 2970 tenths of a millimetre become 2100 / 254 * 96 = 793.7 by
        // 1122.5 units.
        size = {given.x / measures * 96, given.y / measures * 96};
    }
    // This also covers sizes that come from the page before or from the resolver. The comparison
    // is negated so that NaN fails as well.
    if (!(size.width > 0 && size.height > 0) || std::max(size.width, size.height) > longestPageSide)
        parser.fail("BeginPage: IllegalAttributeValue");
}

// What a page doesn't name, it has from the page before.
void takeMediaSettings(CPxlParser& parser, CPxlMediaSettings& media) {
    constexpr uint32_t defaultOrientation = 4, verticalBinding = 1;
    CPxlAttributes& attributes = parser.attributes;
    // The copies are the exception: endPage overwrites them with the page's own count, and a page
    // with 3 copies must not make the next one print 3 times.
    media.copies = parser.job.media.copies;
    const uint32_t orientation = attributes.takeUInt(Orientation, defaultOrientation);
    if (orientation > defaultOrientation)
        parser.fail("BeginPage: IllegalAttributeValue (Orientation)");
    // The value 4 acts like a missing attribute and keeps the orientation of the page before.
    if (orientation != defaultOrientation)
        media.orientation = ePxlOrientation(orientation);
    takeMediaSize(parser, media.size);
    if (attributes.has(MediaType))
        media.mediaType = attributes.takeString(MediaType);
    media.mediaSource = uint8_t(attributes.takeUInt(MediaSource, media.mediaSource));
    media.mediaDestination = uint8_t(attributes.takeUInt(MediaDestination, media.mediaDestination));
    if (attributes.has(SimplexPageMode))
        media.duplex = false;
    // The presence of the attribute is enough, so its value is dropped unread.
    attributes.drop(SimplexPageMode);
    // This comes after the simplex mode, so duplex wins where a page names both.
    if (attributes.has(DuplexPageMode)) {
        media.duplex = true;
        media.verticalBinding = attributes.takeUInt(DuplexPageMode) == verticalBinding;
    }
    // A forced side holds for one page only and isn't inherited.
    media.forcedBackSide.reset();
    if (attributes.has(DuplexPageSide))
        media.forcedBackSide = attributes.takeUInt(DuplexPageSide) != 0;
}

void beginPage(CPxlParser& parser) {
    // States on the stack mean that the page before hasn't ended.
    if (!parser.states.empty())
        parser.fail("BeginPage: Bad State; Graphics State Stack not empty");
    // This is a reference into the session, so what this page sets is what the next one starts
    // from.
    CPxlMediaSettings& media = parser.session.media;
    takeMediaSettings(parser, media);
    const CPxlMediaSize size = media.getPageSize();
    if (!parser.isScanning())
        parser.target.beginPage(size.width, size.height);

    CPxlGraphicsState state;
    // The transform takes user units to units of 1/96 inch. At 600 units per inch the factor is
    // 0.16, so (600, 1200) lands at (96, 192).
    state.ctm = {96 / parser.session.unitsPerInch.x, 0, 0, 96 / parser.session.unitsPerInch.y, 0, 0};
    // From reversePortrait on, the page is turned by half: a point (x, y) goes to (width - x,
    // height - y), so the user origin lies in the opposite corner.
    if (media.orientation >= ePxlOrientation::reversePortrait)
        state.ctm = concat(state.ctm, Matrix{-1, 0, 0, -1, size.width, size.height});
    state.colorSpace = IDOMColorSpaceDeviceRGB::create(parser.getFactory());
    state.brush = state.pen = IDOMSolidColorBrush::create(
        parser.getFactory(), IDOMColor::createThreeComponent(parser.getFactory(), state.colorSpace, 1, 0, 0, 0));
    // Both states start out equal. Operators change the last one, while the first stays as it is
    // for SetDefaultGS and SetPageDefaultCTM.
    parser.states.assign(pageStateCount, state);
}

void endPage(CPxlParser& parser) {
    // The empty stack is what lets the next BeginPage through.
    parser.states.clear();
    int32_t& copies = parser.session.media.copies;
    // The limit is applied while the number is unsigned, so that the cast can't turn it negative:
    // 4294967295 becomes 2147483647.
    copies = int32_t(std::min<uint32_t>(parser.attributes.takeUInt(PageCopies, copies), INT32_MAX));
}

// ----- the stack of graphics states

void pushGS(CPxlParser& parser) {
    if (parser.states.size() >= deepestStates)
        parser.fail("PushGS: InsufficientMemory");
    // The push may move the states in memory, so a reference from state() must not be used beyond
    // it.
    parser.states.push_back(parser.state());
}

void popGS(CPxlParser& parser) {
    // Surplus pops are ignored, so the page's two states always survive. Outside a page the stack
    // is empty and nothing happens either, which is why the row doesn't need ePxlInPage.
    if (parser.states.size() > pageStateCount)
        parser.states.pop_back();
}

// This replaces the whole current state, but the depth of the stack stays the same.
void setDefaultGS(CPxlParser& parser) { parser.state() = parser.states.front(); }

// ----- the transform

void applyToUserSpace(CPxlParser& parser, const Matrix& first) {
    // This is far beyond any real page, and small enough that whatever a job's numbers are mapped to stays finite.
    constexpr double largestElement = 1e15;
    // The new transform acts first and the old one after it, so its numbers are in current user
    // units. With a scale of 0.16, the origin (100, 50) shifts the page by (16, 8).
    const Matrix ctm = concat(first, parser.state().ctm);
    for (const double element : {ctm.a, ctm.b, ctm.c, ctm.d, ctm.e, ctm.f}) {
        // Negating the comparison catches NaN as well as infinity. The transform is stored only
        // after all elements have passed.
        if (!(std::abs(element) < largestElement))
            parser.fail("IllegalAttributeValue");
    }
    parser.state().ctm = ctm;
}

// This undoes origin, rotation and scale, and leaves the rest of the state alone.
void setPageDefaultCTM(CPxlParser& parser) { parser.state().ctm = parser.states.front().ctm; }

void setPageOrigin(CPxlParser& parser) {
    const Point origin = parser.attributes.takeXY(PageOrigin);
    applyToUserSpace(parser, {1, 0, 0, 1, origin.x, origin.y});
}

void setPageRotation(CPxlParser& parser) {
    applyToUserSpace(parser, makeRotation(parser.attributes.takeReal(PageAngle)));
}

void setPageScale(CPxlParser& parser) {
    Point scale;
    if (parser.attributes.has(PageScale)) {
        scale = parser.attributes.takeXY(PageScale);
    } else {
        const Point units = takeUnitsPerInch(parser, "SetPageScale");
        // The scale makes the new units take the place of the session's. From 600 to 300 units per
        // inch it is 2, and 2 * 96 / 600 equals 96 / 300.
        scale = {parser.session.unitsPerInch.x / units.x, parser.session.unitsPerInch.y / units.y};
    }
    applyToUserSpace(parser, {scale.x, 0, 0, scale.y, 0, 0});
}

// ----- render settings

// Returns false when the operator names no object type.
bool takeByObjectType(CPxlAttributes& attributes, CPxlRenderSettings::CByObjectType& values) {
    // The order must match that of the values, as both are used with the same index.
    constexpr ePxlAttribute objectTypes[] = {TextObjects, VectorObjects, RasterObjects};
    bool found = false;
    for (size_t type = 0; type < values.size(); ++type) {
        // The check stands before the take, which consumes the attribute. A type that isn't named
        // keeps its value.
        found = found || attributes.has(objectTypes[type]);
        values[type] = int32_t(attributes.takeUInt(objectTypes[type], values[type]));
    }
    // AllObjectTypes counts only where no single type is named; otherwise it stays untaken, and
    // the operators with ePxlChecked treat it as an error.
    if (found || !attributes.has(AllObjectTypes))
        return found;
    values.fill(int32_t(attributes.takeUInt(AllObjectTypes)));
    return true;
}

template<CPxlRenderSettings::CByObjectType CPxlRenderSettings::*setting> void setRenderSetting(CPxlParser& parser) {
    if (!takeByObjectType(parser.attributes, parser.state().render.*setting))
        parser.fail("MissingAttribute");
}

void setColorTreatment(CPxlParser& parser) {
    CPxlRenderSettings::CByObjectType& values = parser.state().render.colorTreatment;
    // Without any object type, the plain ColorTreatment attribute applies to all types.
    if (!takeByObjectType(parser.attributes, values))
        values.fill(int32_t(parser.attributes.takeUInt(ColorTreatment)));
}

void setHalftoneMethod(CPxlParser& parser) {
    // The dither attributes have no effect here, but must be dropped because the operator has
    // ePxlChecked.
    for (const ePxlAttribute id :
         {DitherOrigin, DeviceMatrix, DitherMatrixDataType, DitherMatrixSize, DitherMatrixDepth})
        parser.attributes.drop(id);
    // The result is ignored, since this operator may come without an object type and then changes
    // nothing.
    takeByObjectType(parser.attributes, parser.state().render.halftoneMethod);
}

} // namespace

CPxlOperators getSessionOperators() {
    constexpr int framing = ePxlScanned | ePxlChecked | ePxlNotNested;
    constexpr int setting = ePxlInPage | ePxlChecked;
    // The scan runs the operators that frame pages, open or close the data source, or change the
    // stack, so the state it carries from page to page stays right. It skips those of the
    // transform and the render settings.
    static constexpr CPxlOperatorInfo rows[] = {
        {ePOBeginSession, "BeginSession", framing, beginSession},
        {ePOEndSession, "EndSession", framing, doNothing},
        {ePOBeginPage, "BeginPage", framing, beginPage},
        {ePOEndPage, "EndPage", framing, endPage},
        {ePOOpenDataSource, "OpenDataSource", ePxlScanned | ePxlChecked, openDataSource},
        {ePOCloseDataSource, "CloseDataSource", ePxlScanned | ePxlChecked, closeDataSource},
        {ePOPassthrough, "Passthrough", 0, passthrough},
        {ePOPushGS, "PushGS", ePxlInPage | ePxlScanned, pushGS},
        {ePOPopGS, "PopGS", ePxlScanned, popGS},
        {ePOSetDefaultGS, "SetDefaultGS", ePxlInPage | ePxlScanned, setDefaultGS},
        {ePOSetPageDefaultCTM, "SetPageDefaultCTM", ePxlInPage, setPageDefaultCTM},
        {ePOSetPageOrigin, "SetPageOrigin", setting, setPageOrigin},
        {ePOSetPageRotation, "SetPageRotation", setting, setPageRotation},
        {ePOSetPageScale, "SetPageScale", setting, setPageScale},
        {ePOSetAdaptiveHalftoning, "SetAdaptiveHalftoning", setting,
         setRenderSetting<&CPxlRenderSettings::adaptiveHalftoning>},
        {ePOSetColorTrapping, "SetColorTrapping", setting, setRenderSetting<&CPxlRenderSettings::colorTrapping>},
        {ePOSetNeutralAxis, "SetNeutralAxis", setting, setRenderSetting<&CPxlRenderSettings::neutralAxis>},
        {ePOSetColorTreatment, "SetColorTreatment", setting, setColorTreatment},
        {ePOSetHalftoneMethod, "SetHalftoneMethod", setting, setHalftoneMethod},
    };
    return rows;
}

} // namespace DrunVexa
