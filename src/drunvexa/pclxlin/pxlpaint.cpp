// The operators that say how to paint (brush, pen, line style, raster operation), and those that paint paths and scan
// lines.
#include "drunvexa/pclxlin/pxlparser.h"

#include "controller/attempt.h"
#include "controller/losses.h"
#include "dom/annotations/domappearances.h"
#include "dom/nodes/contentdetails.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domimagebrush.h"
#include "dom/nodes/dompath.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using enum ePxlAttribute;

// ----- brushes and pens

// Components that the array lacks are 0.
shared_ptr<IDOMBrush> makeColorBrush(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                     const CPxlArray& components) {
    float values[3] = {};
    // Components after the third are ignored, and values outside 0 to 1 are clamped instead of
    // failing.
    for (size_t i = 0; i < std::min(components.size(), std::size(values)); ++i)
        values[i] = std::clamp(components.getNormalized(i), 0.f, 1.f);
    return IDOMSolidColorBrush::createFromValues(factory, space, 1, values);
}

const CPxlRastPattern* findRasterPattern(CPxlParser& parser, int64_t id) {
    // The innermost graphics state is searched first, then the outer ones, the page and the
    // session. A temporary pattern therefore hides a page or session pattern with the same number.
    // The result points into the parser's own tables and is null if no level has the number.
    for (auto state = parser.states.rbegin(); state != parser.states.rend(); ++state) {
        if (const CPxlRastPattern* pattern = state->tempPatterns.find(id))
            return pattern;
    }
    const CPxlRastPattern* pattern = parser.pagePatterns.find(id);
    return pattern ? pattern : parser.session.patterns.find(id);
}

shared_ptr<IDOMBrush> takePatternBrush(CPxlParser& parser) {
    CPxlAttributes& attributes = parser.attributes;
    // An unknown pattern isn't an error: the brush becomes a solid gray of level 1, and the job
    // goes on.
    const CPxlRastPattern* pattern = findRasterPattern(parser, attributes.takeInt(PatternSelectID));
    if (!pattern)
        return createGraySolidBrush(parser.getFactory(), 1);
    const Point origin = attributes.has(PatternOrigin) ? attributes.takeXY(PatternOrigin) : Point{};
    // The size given with the operator takes precedence over the one stored with the pattern. Both
    // it and the origin are in user units, as the brush gets the current transform below.
    const Point size =
        attributes.has(NewDestinationSize) ? attributes.takeXY(NewDestinationSize) : pattern->destinationSize;
    if (size.x <= 0 || size.y <= 0)
        parser.fail("SetBrushOrPenSource: IllegalAttributeValue");
    const Rect tile{origin.x, origin.y, size.x, size.y};
    // The transform at the time of selection is kept in the brush. Painting has to take it out
    // again where the node carries a transform of its own. If the brush can't be made, the loss is
    // reported and solid gray takes its place.
    const shared_ptr<IDOMImageBrush> brush = attempt([&] {
        return IDOMImageBrush::create(parser.getFactory(), pattern->image, emptyRect, tile, parser.state().ctm, 1,
                                      eTileTile);
    });
    if (brush)
        return brush;
    reportLoss(lossImageLeftOut);
    return createGraySolidBrush(parser.getFactory(), 1);
}

shared_ptr<IDOMBrush> takePaintSource(CPxlParser& parser, ePxlAttribute nullSource) {
    CPxlAttributes& attributes = parser.attributes;
    IEDLClassFactory* factory = parser.getFactory();
    // Null means that nothing is to be filled or stroked. The painting code tests the brush and
    // the pen for it. The sources are tried in a fixed order, so the null source wins over a
    // colour that comes with it.
    if (attributes.has(nullSource))
        return nullptr;
    if (attributes.has(RGBColor)) {
        const CPxlArray components = attributes.takeArray(RGBColor);
        // An RGB colour must be complete, whereas a short PrimaryArray is filled up with zeros.
        if (components.size() != 3)
            parser.fail("SetBrushOrPenSource: IllegalAttribute");
        return makeColorBrush(factory, IDOMColorSpaceDeviceRGB::create(factory), components);
    }
    if (attributes.has(GrayLevel)) {
        const float level = attributes.takeNormalized(GrayLevel);
        // Unlike the components of an array, a gray level out of range fails the operator.
        if (level < 0 || level > 1)
            parser.fail("SetBrushOrPenSource: IllegalColorValue");
        return createGraySolidBrush(factory, level);
    }
    if (attributes.has(PrimaryArray) || attributes.has(PrimaryDepth)) {
        // The two attributes belong together: either one without the other fails. The colour is
        // read in the colour space that is current now, so a later SetColorSpace doesn't change
        // this brush.
        parser.require(PrimaryArray, "SetBrushOrPenSource: MissingAttributePrimaryArray");
        parser.require(PrimaryDepth, "SetBrushOrPenSource: MissingAttributePrimaryDepth");
        return makeColorBrush(factory, parser.state().colorSpace, attributes.takeArray(PrimaryArray));
    }
    // An operator that names no source at all selects solid gray of level 1.
    return attributes.has(PatternSelectID) ? takePatternBrush(parser) : createGraySolidBrush(factory, 1);
}

void setBrushSource(CPxlParser& parser) { parser.state().brush = takePaintSource(parser, NullBrush); }
void setPenSource(CPxlParser& parser) { parser.state().pen = takePaintSource(parser, NullPen); }

shared_ptr<IDOMColorSpace> takeColorSpace(CPxlParser& parser) {
    enum : uint8_t { gray = 1, rgb = 2, sRGB = 6 };
    parser.require(ColorSpace, "SetColorSpace: MissingAttributeColorSpace");
    switch (uint8_t(parser.attributes.takeInt(ColorSpace))) {
    case gray:
        return IDOMColorSpaceDeviceGray::create(parser.getFactory());
    case rgb:
        return IDOMColorSpaceDeviceRGB::create(parser.getFactory());
    case sRGB:
        return IDOMColorSpacesRGB::create(parser.getFactory());
    default:
        parser.fail("SetColorSpace: UnsupportedColorSpace");
    }
}

void setColorSpace(CPxlParser& parser) {
    constexpr uint32_t eightBits = 2;
    constexpr std::string_view illegalValue = "SetColorSpace: IllegalAttributeValue";
    CPxlGraphicsState& state = parser.state();
    state.colorSpace = takeColorSpace(parser);
    // A new colour space drops the old palette even if it brings none of its own, because the old
    // entries were meant for the old space.
    state.palette.reset();
    if (!parser.attributes.has(PaletteDepth) && !parser.attributes.has(PaletteData))
        return;
    if (parser.attributes.takeUInt(PaletteDepth) != eightBits)
        parser.fail(illegalValue);
    const CPxlArray entries = parser.attributes.takeUIntArray(PaletteData);
    // Entries of device RGB come in triples: 6 make two colours, and 7 fail.
    if (state.colorSpace->getColorSpaceType() == eColorSpaceDeviceRGB && entries.size() % 3)
        parser.fail(illegalValue);
    std::vector<uint8_t> palette(entries.size());
    for (size_t i = 0; i < palette.size(); ++i) {
        // A larger value fails here, as the cast below would wrap it, 256 becoming 0.
        if (entries[i] > UINT8_MAX)
            parser.fail(illegalValue);
        palette[i] = uint8_t(entries[i]);
    }
    // The state gets the palette once every entry has passed. As it is shared and constant, a
    // copied state refers to the same entries.
    state.palette = std::make_shared<const std::vector<uint8_t>>(std::move(palette));
}

// ----- fill rule and line style

// The low byte of the attribute chooses one of the values.
template<class T, size_t count>
T takeChoice(CPxlParser& parser, ePxlAttribute id, const char* operatorName, const T (&values)[count]) {
    // A missing attribute and a bad value give different errors. The array's length sets the
    // limit, so adding a value to a caller's list is enough to accept one more choice.
    if (!parser.attributes.has(id))
        parser.fail(CEDLString(operatorName) + ": IllegalOperator");
    // Higher bytes are dropped before the range check: 257 counts as 1.
    const auto choice = uint8_t(parser.attributes.takeInt(id));
    if (choice >= count)
        parser.fail(CEDLString(operatorName) + ": IllegalAttributeValue");
    return values[choice];
}

void setFillMode(CPxlParser& parser) {
    // The order of the list is the meaning of the attribute: 0 is the nonzero rule and 1 is the
    // even-odd rule.
    parser.state().fillRule = takeChoice(parser, FillMode, "SetFillMode", {eFillNonZero, eFillEvenOdd});
}

void setLineCap(CPxlParser& parser) {
    parser.state().lineCap =
        takeChoice(parser, LineCapStyle, "SetLineCap", {eCapFlat, eCapRound, eCapSquare, eCapTriangle});
}

void setLineJoin(CPxlParser& parser) {
    // Choice 3 asks for no join. It is stored as an empty optional, and the substitute is picked
    // at painting time, since the line cap may still change until then.
    constexpr std::optional<eLineJoin> joins[] = {eJoinMiter, eJoinRound, eJoinBevel, std::nullopt};
    parser.state().lineJoin = takeChoice(parser, LineJoinStyle, "SetLineJoin", joins);
}

// Where there is to be no join, this returns the one that looks most like two caps.
eLineJoin getLineJoin(const CPxlGraphicsState& state) {
    // An explicit join holds whatever the cap is. Without one, flat and square caps both lead to a
    // bevel.
    if (state.lineJoin)
        return *state.lineJoin;
    if (state.lineCap == eCapRound)
        return eJoinRound;
    return state.lineCap == eCapTriangle ? eJoinMiter : eJoinBevel;
}

void setLineDash(CPxlParser& parser) {
    CPxlGraphicsState& state = parser.state();
    // A solid line takes precedence over a dash array in the same operator. The offset goes too,
    // so that it can't leak into a later dash pattern.
    if (parser.attributes.has(SolidLine)) {
        state.dashes.reset();
        state.dashOffset = 0;
        return;
    }
    // With neither attribute the dashes stay as they are, and leftover attributes are checked.
    if (!parser.attributes.has(LineDashStyle))
        return parser.checkAttributesConsumed("SetLineDash");
    // Every stroked path gets a copy of them; printers take 20.
    constexpr size_t mostDashes = 1024;
    const CPxlArray given = parser.attributes.takeArray(LineDashStyle);
    std::vector<double> dashes;
    for (size_t i = 0; i < given.size(); ++i) {
        // The check comes before the push, so 1024 dashes pass and the next one fails. The old
        // dashes stay in the state until the whole array has been accepted.
        if (given[i] < 0 || i == mostDashes)
            parser.fail("SetLineDash: IllegalAttributeValue");
        dashes.push_back(given[i]);
    }
    state.dashes = std::make_shared<const std::vector<double>>(std::move(dashes));
    // Drivers leave out an offset of 0, also where the dashes before had another one.
    state.dashOffset = parser.attributes.has(DashOffset) ? double(parser.attributes.takeInt(DashOffset)) : 0;
}

void setMiterLimit(CPxlParser& parser) {
    parser.require(MiterLength, "SetMiterLength: IllegalOperator");
    // The fraction is cut off first: 2.7 becomes 2, while 0.5 becomes 0 and so selects the default
    // limit. Negative limits of -1 and below are raised to 1.
    const double limit = std::trunc(parser.attributes.takeReal(MiterLength));
    parser.state().miterLimit = limit == 0 ? CPxlGraphicsState().miterLimit : std::max(limit, 1.0);
}

void setPenWidth(CPxlParser& parser) {
    parser.require(PenWidth, "SetPenWidth: IllegalOperator");
    // The width is stored as given, 0 included. What a thin or zero width means is settled when
    // the path is stroked.
    parser.state().penWidth = parser.attributes.takeReal(PenWidth);
}

// ----- raster operations

void setROP(CPxlParser& parser) { parser.state().rop.code = uint8_t(parser.attributes.takeInt(ROP3)); }

template<bool CRopMode::*mode> void setTxMode(CPxlParser& parser) {
    constexpr int64_t transparent = 1;
    // Values other than 1 count as opaque. The template argument says whether the paint or the
    // source flag is set.
    parser.state().rop.*mode = parser.attributes.takeInt(TxMode) == transparent;
}

// ----- painting

shared_ptr<IDOMPathNode> makeStrokedPath(IEDLClassFactory* factory, const CPxlGraphicsState& state,
                                         const shared_ptr<IDOMPathGeometry>& geometry) {
    // The page model counts dashes in line widths.
    const double dashUnit = std::max(state.penWidth, 1.0);
    // With a pen 4 wide, dashes of 12 and 8 become 3 and 2, and an offset of 6 becomes 1.5. For a
    // pen narrower than 1, the unit is 1 and the lengths stay as they are.
    CEDLVector<double> dashes;
    for (size_t i = 0; state.dashes && i < state.dashes->size(); ++i)
        dashes.push_back((*state.dashes)[i] / dashUnit);
    // The caller must have made sure that there is a pen and that the transform can be inverted.
    // The node applies the transform to the brush as well, so the brush gets the inverse
    // beforehand. A width of 0 is passed on as 0, and one between 0 and 1 is drawn as 1.
    return IDOMPathNode::createStroked(factory, geometry, state.pen->getInverseTransformedBrush(factory, state.ctm),
                                       state.ctm, nullptr, state.penWidth == 0 ? 0 : dashUnit, state.miterLimit,
                                       getLineJoin(state), state.lineCap, state.lineCap, state.lineCap, eMiterBeveled,
                                       state.dashOffset / dashUnit, dashes, true);
}

// The runs of a group of scan lines. Each becomes a line along the middle of its row.
class CScanRuns {
public:
    explicit CScanRuns(CPxlParser& parser) : m_parser(parser) {}

    void add(double x, double y, uint16_t length) {
        // A dithered photograph has millions of runs, and would take gigabytes as one path. The raster operations that
        // apply to lines give the same picture if parts overlap.
        constexpr uint32_t mostInPath = 1 << 16;
        // Runs without a length or a brush are dropped here, so they don't count towards the size
        // of a path.
        if (length == 0 || !m_parser.state().brush)
            return;
        // A full path is painted before the next run goes in. One scan can thus leave several
        // marks, each with up to 65536 runs.
        if (m_count == mostInPath)
            paint();
        // The identity matrix keeps the runs in user units. The node's transform puts them on the
        // page.
        m_path.moveTo({x, y}, Matrix());
        m_path.lineTo({x + length, y}, Matrix());
        ++m_count;
    }

    void paint() {
        if (m_count == 0)
            return;
        CPxlGraphicsState& state = m_parser.state();
        IEDLClassFactory* factory = m_parser.getFactory();
        // Unlike paths, the runs take a pattern in their own user space, whatever the transform was when it was
        // selected.
        const auto pattern = dynamicCast<IDOMImageBrush>(state.brush);
        // The pattern's transform is the one that was current when it was selected. Taking its
        // inverse cancels it, which leaves the node's transform as the one that applies.
        const Matrix selected = pattern ? pattern->getTransform() : Matrix();
        m_parser.target.addPath(
            state, IDOMPathNode::createStroked(factory, m_path.makeGeometry(factory, eFillNonZero),
                                               state.brush->getInverseTransformedBrush(factory, selected), state.ctm));
        // The current path of the graphics state starts over as well, not just the path of runs. A
        // scan that had nothing to paint leaves it alone.
        state.path.restart();
        m_path.restart();
        m_count = 0;
    }

private:
    CPxlParser& m_parser;
    CPxlPath m_path; // in user units
    uint32_t m_count = 0;
};

// Reads the block of one ScanLineRel.
void readScanLines(CPxlParser& parser, CScanRuns& runs) {
    // The block starts with a byte for the type of the coordinates. Each line then has a start x,
    // a y and a pair count as words, a byte for the type of its pairs, and the pairs themselves: a
    // gap and a run length.
    constexpr uint8_t signedWords = 3, bytePairs = 0, wordPairs = 2;
    const int64_t lineCount =
        parser.attributes.has(NumberOfScanLines) ? parser.attributes.takeInt(NumberOfScanLines) : 1;
    if (lineCount <= 0)
        parser.fail("ScanLineRel: IllegalAttributeValue");
    parser.checkAttributesConsumed("ScanLineRel");
    CPxlStream& stream = parser.stream();
    const uint32_t length = stream.readEmbeddedLength();
    const int64_t end = stream.position() + length;
    // These words follow the byte order of the session's data source, which is kept apart from
    // that of the stream.
    const auto readWord = [&] { return stream.readUInt16(parser.session.dataSourceLittleEndian); };
    if (stream.readByte() != signedWords)
        parser.fail("ScanLineRel: IllegalDataValue");
    // The comparison includes the end on purpose. If lines are missing, the next one is read past
    // the end, and the check after the loop reports it. Once the position is beyond the end, the
    // loop stops.
    for (int64_t line = 0; line < lineCount && stream.position() <= end; ++line) {
        double x = int16_t(readWord());
        // Adding a half moves the line to the middle of its row: row 10 is drawn at 10.5.
        const double y = int16_t(readWord()) + 0.5;
        const uint16_t pairCount = readWord();
        const uint8_t pairType = stream.readByte();
        // A line without pairs may have any type, as nothing is read by it.
        if (pairCount && pairType != bytePairs && pairType != wordPairs)
            parser.fail("ScanLineRel: IllegalDataValue");
        for (uint16_t pair = 0; pair < pairCount; ++pair) {
            // Gaps count from the end of the run before. From a start at 100, the pairs 5, 10 and
            // 3, 4 give runs from 105 to 115 and from 118 to 122. As x is a double, long lines
            // don't wrap at 16 bits.
            x += pairType == bytePairs ? stream.readByte() : readWord();
            const uint16_t runLength = pairType == bytePairs ? stream.readByte() : readWord();
            runs.add(x, y, runLength);
            x += runLength;
        }
    }
    // The lines must use up the block exactly, or the next operator would be read from the wrong
    // place.
    if (stream.position() != end)
        parser.fail(stream.position() < end ? "ScanLineRel: ExtraData" : "ScanLineRel: MissingData");
}

void beginScan(CPxlParser& parser) {
    parser.checkAttributesConsumed("BeginScan");
    if (parser.stream().atEmbeddedData())
        parser.fail("BeginScan: Unexpected data");
    CScanRuns runs(parser);
    // The first call also finishes BeginScan itself. Nothing but ScanLineRel may stand before
    // EndScan.
    for (ePxlOperator tag = parser.readNextInGroup(); tag != ePOEndScan; tag = parser.readNextInGroup()) {
        if (tag != ePOScanLineRel)
            parser.fail("BeginScan: InvalidOperatorSequence");
        readScanLines(parser, runs);
    }
    // Paints the last path, which is usually not full. Without this, short scans would leave no
    // mark.
    runs.paint();
}

} // namespace

void paintPath(CPxlParser& parser) {
    const CPxlGraphicsState& state = parser.state();
    IEDLClassFactory* factory = parser.getFactory();
    // An empty path isn't counted and leaves no mark. The path isn't cleared after painting
    // either, unlike in a scan.
    if (!state.path.hasSegments())
        return;
    parser.countPath();
    // Without a pen, the fill needs no inverse: geometry and brush are used as they are. It
    // therefore also works where the transform can't be inverted.
    if (!state.pen) {
        if (state.brush)
            parser.target.addPath(
                state, IDOMPathNode::create(factory, state.path.makeGeometry(factory, state.fillRule), state.brush));
        return;
    }
    // The pen's width is in user units, so the node must have the transform, and the geometry its inverse.
    Matrix toUser;
    // A transform that flattens everything, such as a scale of 0, has no inverse. Then neither the
    // stroke nor the fill is painted.
    if (!invertMatrix(state.ctm, toUser))
        return;
    const auto path = makeStrokedPath(factory, state, state.path.makeGeometry(factory, state.fillRule, toUser));
    // Fill and stroke share one node, so a raster operation applies to them as a single mark.
    if (state.brush)
        path->setFill(state.brush->getInverseTransformedBrush(factory, state.ctm));
    parser.target.addPath(state, path);
}

CPxlOperators getPaintOperators() {
    // The rows must be static, because the parser's table keeps pointers to them. The optional
    // last name replaces the operator's own in the error for use outside a page. Operators without
    // ePxlChecked must check for leftover attributes themselves if that matters.
    static constexpr CPxlOperatorInfo rows[] = {
        {ePOSetBrushSource, "SetBrushSource", ePxlInPage, setBrushSource, "SetBrushOrPenSource"},
        {ePOSetPenSource, "SetPenSource", ePxlInPage, setPenSource, "SetBrushOrPenSource"},
        // The scan needs it for patterns that outlive their page.
        {ePOSetColorSpace, "SetColorSpace", ePxlInPage | ePxlScanned, setColorSpace},
        {ePOSetFillMode, "SetFillMode", ePxlInPage, setFillMode},
        {ePOSetLineCap, "SetLineCap", ePxlInPage, setLineCap},
        {ePOSetLineJoin, "SetLineJoin", ePxlInPage, setLineJoin},
        {ePOSetLineDash, "SetLineDash", ePxlInPage, setLineDash},
        {ePOSetMiterLimit, "SetMiterLimit", ePxlInPage, setMiterLimit},
        {ePOSetPenWidth, "SetPenWidth", ePxlInPage, setPenWidth},
        {ePOSetROP, "SetROP", ePxlInPage | ePxlChecked, setROP},
        {ePOSetPaintTxMode, "SetPaintTxMode", ePxlInPage | ePxlChecked, setTxMode<&CRopMode::paintTransparent>},
        {ePOSetSourceTxMode, "SetSourceTxMode", ePxlInPage | ePxlChecked, setTxMode<&CRopMode::sourceTransparent>},
        {ePOPaintPath, "PaintPath", ePxlInPage, paintPath},
        {ePOBeginScan, "BeginScan", ePxlInPage, beginScan, "EndScan"},
    };
    return rows;
}

} // namespace DrunVexa
