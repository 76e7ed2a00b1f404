#include "drunvexa/pcl5in/textrun.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/dispatch.h"
#include "drunvexa/pcl5in/margins.h"

#include "controller/losses.h"

namespace DrunVexa::pcl5 {

namespace {

// These are in internal units; the distances are those of the line's middle.
constexpr double underlineThickness = 72, fixedUnderlineDistance = 168, floatingUnderlineGap = 48;

bool isLeadByte(eTextParsing parsing, int byte) {
    switch (parsing) {
    case eTextParsing::twoBytes:
        return byte > ' ';
    case eTextParsing::shiftJis:
        return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xFC);
    case eTextParsing::highBitStartsTwo:
        return byte >= 0x80;
    default:
        return false;
    }
}

// Hinting may end a line half a pixel early. So the parts of a box are drawn a little larger, around their cells'
// middles, and overlap.
void drawBoxPart(PCL5Context& context, const Pcl5Character& character, const Point& origin) {
    constexpr double growth = 0.03;
    constexpr double middleX = 0.3, middleY = 0.25; // ems
    Matrix& matrix = context.graphics().fontMatrix;
    const Matrix usual = matrix;
    matrix = {usual.a * (1 + growth), 0, 0, usual.d * (1 + growth)};
    context.device.showChar(character, {origin.x - middleX * growth * usual.a, origin.y - middleY * growth * usual.d},
                            false);
    matrix = usual;
}

void drawCharacter(PCL5Context& context, const Pcl5Character& character, const Point& origin) {
    if (!std::exchange(context.state.text_run_state.devicePrepared, true)) {
        const FontInfo& font = pcl5_get_current_font(context, context.mpe().font_info);
        pcl5_prepare_marks(context, context.mpe().print_model.currentPattern);
        context.graphics().font = font.font;
        const double em = font.size * font.getFace().emScale * unitsPerPoint;
        context.graphics().fontMatrix = {em, 0, 0, -em};
    }
    // Only the printer's Courier has an em of its own. Its boxes are to have no gaps.
    const bool isBoxDrawing = character.text >= 0x2500 && character.text <= 0x257F;
    if (isBoxDrawing && pcl5_get_current_font(context, context.mpe().font_info).getFace().emScale != 1)
        drawBoxPart(context, character, origin);
    else
        context.device.showChar(character, origin, false);
}

// The bytes of other characters than ASCII stand for wrong ones in UTF-8. Whether the font has those doesn't matter.
Pcl5Character findCharacter(PCL5Context& context, uint16_t code) {
    constexpr DIZ::CLossKind unknownEncoding{"Text in UTF-8 is unknown in PCL5; characters other than ASCII are wrong",
                                             nullptr};
    const TextInfo& text = context.mpe().text_info;
    const CPcl5Font& font = pcl5_get_current_font(context, context.mpe().font_info).font;
    if (text.parsing != eTextParsing::utf8 || code < 0x80)
        return font.mapCharacter(code, text.path);
    DIZ::reportLoss(unknownEncoding);
    const DIZ::CLossScope ignored(nullptr);
    return font.mapCharacter(code, text.path);
}

double getUnderlineDistance(PCL5Context& context) {
    return pcl5_get_current_font(context, context.mpe().font_info).getUnderlineDistance() * unitsPerPoint;
}

// Without wrapping, text stops at the right margin; text that starts beyond it stops at the page's edge.
double getTextLimit(const PageCtrlInfo& page, double x) {
    return x <= page.rightMargin ? page.rightMargin : page.getWidth();
}

void startPrinting(PCL5Context& context) { context.state.text_run_state.devicePrepared = false; }

} // namespace

bool pcl5_char_is_printable(eSymbolSetType type, uint16_t code) {
    if (code > 0xFF || (code >= 0x20 && code <= 0x7F))
        return true;
    switch (type) {
    case eSymbolSetType::sevenBit:
        return false;
    case eSymbolSetType::eightBit:
        return code >= 0xA0;
    case eSymbolSetType::pc8:
        return code != 0 && code != escape && (code < 7 || code > 15);
    default:
        return true;
    }
}

std::optional<uint16_t> pcl5_complete_code(PCL5Context& context, int firstByte) {
    if (!isLeadByte(context.mpe().text_info.parsing, firstByte))
        return uint16_t(firstByte);
    if (context.input->atEnd())
        return std::nullopt;
    return uint16_t(firstByte << 8 | context.input->get());
}

void pcl5_print_char(PCL5Context& context, uint16_t code, eControlCodes controlCodes) {
    const FontInfo& font = pcl5_get_current_font(context, context.mpe().font_info);
    if (controlCodes == eControlCodes::dropped && !pcl5_char_is_printable(font.symbolset_type, code))
        return;
    TextInfo& text = context.mpe().text_info;
    const PageCtrlInfo& page = context.page();
    Pcl5Character character = findCharacter(context, code);
    const int32_t width = character.hasGlyph && !font.isFixedPitch()
                              ? pcl5_round_to_pcl_unit(page, character.advance * font.size * unitsPerPoint)
                              : pcl5_get_hmi(context);
    // An overstruck character takes the cell of the one under it.
    const int32_t cellWidth = text.overstrikePending && !font.isFixedPitch() ? text.last_char_width : width;

    CursorState& cursor = context.state.cursor;
    cursor.isExplicit = true;
    if (text.wrapsLines) {
        pcl5_wrap_if_needed(context, cellWidth);
        // The overlay of a page that ended here may have changed the fonts.
        if (!context.state.text_run_state.devicePrepared)
            character = findCharacter(context, code);
    }
    Point origin = cursor.position;
    const double limit = text.wrapsLines ? page.getWidth() : getTextLimit(page, origin.x);
    const double end = origin.x + cellWidth;
    if (!text.wrapsLines && origin.x >= limit)
        return;
    if (!text.wrapsLines && end <= limit)
        origin.x += (cellWidth - width) / 2;
    if (character.hasGlyph)
        drawCharacter(context, character, origin);

    TextRunState& run = context.state.text_run_state;
    if (run.underline == eUnderline::floating)
        run.segment.floatingDistance = std::max(run.segment.floatingDistance, getUnderlineDistance(context));
    pcl5_set_cursor_x(context, std::min(end, limit));
    text.last_char_width = cellWidth;
    text.overstrikePending = false;
}

void pcl5_underline_follow_cursor(PCL5Context& context) {
    TextRunState& run = context.state.text_run_state;
    const Point& cursor = context.state.cursor.position;
    if (run.underline == eUnderline::off)
        return;
    // Text to the left of the segment needs an underline of its own.
    if (cursor.y == run.segment.end.y && cursor.x >= run.segment.start.x)
        run.segment.end.x = std::max(run.segment.end.x, cursor.x);
    else
        pcl5_underline_flush(context);
}

void pcl5_underline_flush(PCL5Context& context) {
    TextRunState& run = context.state.text_run_state;
    const UnderlineSegment& segment = run.segment;
    if (run.underline != eUnderline::off && segment.end.x > segment.start.x) {
        const double distance = run.underline == eUnderline::fixed ? fixedUnderlineDistance
                                                                   : segment.floatingDistance + floatingUnderlineGap;
        pcl5_prepare_marks(context, context.mpe().print_model.currentPattern);
        context.device.fillRectangle({segment.start.x, segment.start.y + distance - underlineThickness / 2,
                                      segment.end.x - segment.start.x, underlineThickness});
    }
    pcl5_underline_begin(context);
}

void pcl5_underline_begin(PCL5Context& context) {
    TextRunState& run = context.state.text_run_state;
    if (run.underline != eUnderline::off)
        run.segment = {context.state.cursor.position, context.state.cursor.position, getUnderlineDistance(context)};
}

void pcl5_underline_on(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t floating = 3;
    pcl5_underline_flush(context);
    context.state.text_run_state.underline = value.integer == floating ? eUnderline::floating : eUnderline::fixed;
    pcl5_underline_begin(context);
}

void pcl5_underline_off(PCL5Context& context, const PCL5ParamValue&) {
    pcl5_underline_flush(context);
    context.state.text_run_state.underline = eUnderline::off;
}

void pcl5_set_line_wrap(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.getMagnitude() <= 1)
        context.mpe().text_info.wrapsLines = value.integer == 0;
}

void pcl5_set_text_path(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.integer == 0 || value.integer == -1)
        context.mpe().text_info.path = value.integer == 0 ? eTextPath::horizontal : eTextPath::vertical;
}

void pcl5_set_text_parsing_method(PCL5Context& context, const PCL5ParamValue& value) {
    using enum eTextParsing;
    for (const eTextParsing method : {oneByte, alsoOneByte, twoBytes, shiftJis, highBitStartsTwo, utf8})
        if (method == eTextParsing(value.integer))
            context.mpe().text_info.parsing = method;
}

void pcl5_print_transparent_data(PCL5Context& context, const PCL5ParamValue& value) {
    CJobReader& input = *context.input;
    const int64_t end = input.tell() + value.getLimitedMagnitude();
    startPrinting(context);
    while (input.tell() < end && !input.atEnd()) {
        const int byte = input.get();
        // The second byte of a code that the data cuts off would be the escape byte of the next command.
        if (input.tell() == end && isLeadByte(context.mpe().text_info.parsing, byte))
            break;
        if (const std::optional<uint16_t> code = pcl5_complete_code(context, byte))
            pcl5_print_char(context, *code, eControlCodes::printed);
    }
    pcl5_skip_data(context, int32_t(end - input.tell())); // notes that the job has ended too early
}

// Every byte is printed, up to and including ESC Z. A carriage return also starts a new line, unless it follows an
// escape byte.
void pcl5_display_functions(PCL5Context& context, const PCL5ParamValue&) {
    const LineTermination termination = std::exchange(context.page().lineTermination, {true, true});
    startPrinting(context);
    for (int previous = 0; !context.input->atEnd();) {
        const int byte = context.input->get();
        pcl5_print_char(context, uint16_t(byte), eControlCodes::printed);
        const bool followsEscape = previous == escape;
        if (followsEscape && byte == 'Z')
            break;
        if (!followsEscape && byte == '\r')
            pcl5_control_cr(context);
        previous = followsEscape ? 0 : byte;
    }
    context.page().lineTermination = termination;
}

} // namespace DrunVexa::pcl5
