// The commands that choose pens, and say how they draw: colours, widths, line types, ends, joins and symbols.
#include "drunvexa/pcl5in/hpgl2/painting.h"

#include <bit>
#include <numeric>

namespace DrunVexa::pcl5::hpgl2 {

namespace {

// ----- pens

double getDefaultPenWidth(const CPlotter& plotter) {
    constexpr double defaultRelativeWidth = 0.1;
    return plotter.env.relativeWidths ? defaultRelativeWidth : defaultPenWidth;
}

// A missing number selects pen 0, and a negative one leaves the pen as it is.
void selectPen(CPlotter& plotter) {
    if (const int32_t pen = plotter.scanner.readInt().value_or(0); pen >= 0)
        plotter.env.pen = int32_t(wrapPen(plotter.getPalette(), pen));
}

void penWidth(CPlotter& plotter) {
    constexpr double widestPen = 32677, narrowestPen = -32678;
    std::vector<double>& widths = plotter.getPalette().pen_widths;
    const double width = plotter.scanner.readReal16().value_or(getDefaultPenWidth(plotter));
    const std::optional<int32_t> pen = plotter.scanner.readInt();
    if (width < narrowestPen || width > widestPen)
        return;
    // Without a pen number, the width goes to every pen of the palette. A negative number becomes
    // a huge size_t and fails the test, just like one past the end.
    if (!pen)
        std::ranges::fill(widths, width);
    else if (size_t(*pen) < widths.size())
        widths[size_t(*pen)] = width;
}

void penWidthUnit(CPlotter& plotter) {
    const int32_t unit = plotter.scanner.readInt16().value_or(0);
    if (unit != 0 && unit != 1)
        return;
    // The unit must be stored before the widths are filled, because getDefaultPenWidth reads it.
    // All widths are reset, since the old numbers would mean something else in the new unit; this
    // happens even if the unit stays the same.
    plotter.env.relativeWidths = unit == 1;
    std::ranges::fill(plotter.getPalette().pen_widths, getDefaultPenWidth(plotter));
}

// A palette of the same kind with its default colours.
ColorPalette makeDefaultPalette(const ColorPalette& like, uint32_t bitsPerIndex) {
    // Callers pass the palette's own bitsPerIndex to get the defaults for its present size, or
    // another one to resize it.
    if (like.colors.keepZero)
        return ColorPalette::createForHpgl2(bitsPerIndex);
    return ColorPalette::create(like.type, like.colors.space, like.encoding, bitsPerIndex);
}

void numberOfPens(CPlotter& plotter) {
    constexpr int32_t defaultCount = 8, mostPens = 256;
    ColorPalette& palette = plotter.getPalette();
    const int32_t count = std::min(plotter.scanner.readInt16().value_or(defaultCount), mostPens);
    if (count < 2 || palette.type != ColorPalette::eType::configured)
        return;
    // The number of pens is rounded up to a power of two: for 5 pens, bit_width(4) is 3 bits,
    // which makes 8, and for 9 pens it is 4 bits, which makes 16.
    ColorPalette resized = makeDefaultPalette(palette, uint32_t(std::bit_width(uint32_t(count - 1))));
    // The pens that exist in both palettes keep their colours. Added ones have the default colours
    // that the new palette came with.
    std::copy_n(palette.colors.entries.begin(), std::min(palette.colors.entries.size(), resized.colors.entries.size()),
                resized.colors.entries.begin());
    // The old widths are resized and then carried over, so that only added pens get the default
    // width. This has to happen before the palette is replaced.
    palette.pen_widths.resize(resized.pen_widths.size(), getDefaultPenWidth(plotter));
    resized.pen_widths = palette.pen_widths;
    palette = resized;
}

void colorRange(CPlotter& plotter) {
    HPGL2ColorRange range;
    // Without parameters, the loop doesn't run and the default range is stored. Once there is a
    // first pair, all the pairs are needed: if one is missing, the function returns before the
    // range in force is touched.
    for (size_t i = 0; i < range.black.size() && (i > 0 || !plotter.scanner.atEnd()); ++i) {
        const std::optional<Point> blackAndWhite = plotter.scanner.readPoint16();
        if (!blackAndWhite)
            return;
        range.black[i] = blackAndWhite->x;
        range.white[i] = blackAndWhite->y;
    }
    plotter.env.colorRange = range;
}

void penColor(CPlotter& plotter) {
    ColorPalette& palette = plotter.getPalette();
    Bytes& entries = palette.colors.entries;
    const std::optional<int32_t> pen = plotter.scanner.readInt();
    if (!pen) {
        // Without a pen, all the colours return to their defaults. The widths stay.
        entries = makeDefaultPalette(palette, palette.bitsPerIndex).colors.entries;
        return;
    }
    std::array<uint8_t, 3> color;
    // This also turns away negative pens, which become huge as size_t, and palettes whose colours
    // don't have three components. The entries are one flat array of bytes, so pen 2 starts at
    // byte 6.
    if (size_t(*pen) >= palette.colors.size() || componentsOf(palette.colors.space) != color.size())
        return;
    const size_t place = size_t(*pen) * color.size();
    // A pen without a colour gets back its own default and leaves the others alone.
    if (plotter.scanner.atEnd()) {
        std::copy_n(&makeDefaultPalette(palette, palette.bitsPerIndex).colors.entries[place], color.size(),
                    &entries[place]);
        return;
    }
    const HPGL2ColorRange& range = plotter.env.colorRange;
    for (size_t i = 0; i < color.size(); ++i) {
        const std::optional<double> value = plotter.scanner.readNumber();
        if (!value)
            return;
        // Equal ends of the range would divide by zero below.
        if (range.black[i] == range.white[i])
            return pcl5_refuse(plotter.context, "Bad color component");
        // The range may also run downwards: with black at 255 and white at 0, a value of 0 gives a
        // level of 1 and is stored as 255. Values outside the range are clamped to its ends.
        const double level = (*value - range.black[i]) / (range.white[i] - range.black[i]);
        color[i] = uint8_t(std::lround(std::clamp(level, 0.0, 1.0) * UINT8_MAX));
    }
    // The colour is stored only when all three components have been read, so an incomplete command
    // leaves the pen unchanged. Palettes of another type read the values but ignore them.
    if (palette.type == ColorPalette::eType::configured)
        std::ranges::copy(color, &entries[place]);
}

// ----- lines

void setLineType(LineInfo& line, const LineType& type) {
    // Solid lines have no pattern and aren't remembered, so the last patterned type survives
    // several changes to solid in a row.
    if (line.type.pattern)
        line.previousType = line.type;
    line.type = type;
}

void lineType(CPlotter& plotter) {
    constexpr int32_t previousPattern = 99, relative = 0, millimetres = 1;
    LineInfo& line = plotter.env.line;
    const std::optional<int32_t> pattern = plotter.scanner.readInt16();
    if (!pattern)
        return setLineType(line, {});
    // The previous type returns only while the line is solid. setLineType remembers only types
    // that have a pattern, so there is a value to take the absolute of.
    if (*pattern == previousPattern && !line.type.pattern && line.previousType) {
        line.type = *line.previousType;
        line.type.pattern = std::abs(*line.type.pattern);
    }
    const double length = plotter.scanner.readReal16().value_or(line.type.length);
    const std::optional<int32_t> mode = plotter.scanner.readInt16();
    // A relative length is limited to 100: 150 is accepted with mode 1 but not with mode 0.
    // Without a mode, the present unit stays in force and the limit isn't checked.
    const bool modeFits = !mode || *mode == millimetres || (*mode == relative && length <= 100);
    if (std::abs(*pattern) <= linePatternCount && length >= 0 && modeFits)
        setLineType(line, {pattern, length, mode ? *mode == millimetres : line.type.inMillimetres});
}

void userLineType(CPlotter& plotter) {
    constexpr size_t mostParts = 20;
    const std::optional<int32_t> index = plotter.scanner.readInt16();
    // Without an index, all the user patterns are dropped, and the next test then ends the
    // command.
    if (!index)
        plotter.env.line.userPatterns = {};
    if (index.value_or(0) == 0 || std::abs(*index) > linePatternCount)
        return;
    std::vector<double> parts;
    while (const std::optional<double> part = plotter.scanner.readReal16()) {
        // A negative part or a twenty-first one discards the whole command, and the old pattern
        // stays.
        if (*part < 0 || parts.size() == mostParts)
            return;
        parts.push_back(*part);
    }
    const double sum = std::reduce(parts.begin(), parts.end());
    // Parts that add up to zero can't be normalised. An index without any parts passes, and stores
    // an empty pattern.
    if (sum == 0 && !parts.empty())
        return;
    // Parts are kept as shares of the pattern's length: 2, 1, 1 becomes 0.5, 0.25, 0.25.
    for (double& part : parts)
        part /= sum;
    plotter.env.line.userPatterns[size_t(std::abs(*index) - 1)] = parts;
}

void lineAttributes(CPlotter& plotter) {
    enum { ends = 1, joins, miterLimit, kindCount = miterLimit };
    LineShape& shape = plotter.env.line.shape;
    if (plotter.scanner.atEnd())
        shape = {};
    // Each pair takes effect as soon as it is read, so those before a bad pair stay in force.
    // After a reset, the first read finds nothing and returns.
    for (int pairs = 0; pairs < kindCount; ++pairs) {
        const std::optional<Point> pair = plotter.scanner.readPoint16();
        if (!pair)
            return;
        const auto kind = int32_t(pair->x), choice = int32_t(pair->y);
        if (kind == ends && choice >= 1 && choice <= int32_t(eLineEnd::round))
            shape.end = eLineEnd(choice);
        else if (kind == joins && choice >= 1 && choice <= int32_t(eLineJoin::none))
            shape.join = eLineJoin(choice);
        else if (kind == miterLimit)
            shape.miterLimit = std::max(pair->y, 1.0);
        else
            return;
    }
}

// A code of two bytes may also begin with a byte that isn't a character.
bool isSymbol(int firstByte, bool hasTwoBytes) {
    constexpr int enquiry = 5, deletion = 0x7F, lastUpperControl = 0xA0;
    if (hasTwoBytes)
        return firstByte != 0 && firstByte != enquiry;
    // Single bytes from 33 to 126 and from 161 upwards are symbols.
    return firstByte > ' ' && (firstByte < deletion || firstByte > lastUpperControl);
}

void symbolMode(CPlotter& plotter) {
    CJobReader& input = plotter.scanner.getInput();
    if (input.atEnd())
        return;
    // The old symbol goes first, so a terminator or an unsuitable character switches symbol mode
    // off.
    plotter.env.line.symbol = 0;
    // These are only peeked at, so they remain in the input for whoever reads it next.
    if (input.peek() == ';' || input.peek() == escape)
        return;
    const bool hasTwoBytes = plotter.env.characters.twoByteCodes;
    const int first = input.get();
    // Two bytes are joined with the first one on top: 0x30 and 0x21 give 0x3021. If the input ends
    // after the first, that byte is the code.
    if (isSymbol(first, hasTwoBytes))
        plotter.env.line.symbol = uint16_t(hasTwoBytes && !input.atEnd() ? first << 8 | input.get() : first);
}

} // namespace

// The handlers receive only the plotter and read their own parameters from its scanner, which is
// why each of them decides what a missing one means.
HPGL2Commands getLineCommands() {
    static constexpr HPGL2OpEntry rows[] = {
        {"CR", 0, colorRange},
        {"LA", whenLost, lineAttributes},
        {"LT", whenLost, lineType},
        {"NP", 0, numberOfPens},
        {"PC", 0, penColor},
        {"PW", whenLost, penWidth},
        {"SM", whenLost, symbolMode},
        {"SP", whenLost | keepsDot, selectPen},
        {"UL", whenLost, userLineType},
        {"WU", whenLost, penWidthUnit},
    };
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
