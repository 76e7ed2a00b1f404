// Text: each character is measured, wrapped or dropped at the right margin, and drawn; the underline follows the
// cursor.
#pragma once

#include "drunvexa/pcl5in/fonts/font.h"
#include "drunvexa/pcl5in/handler.h"

namespace DrunVexa::pcl5 {

// The parsing method says which bytes start a two-byte code. The values are those that the command uses.
enum class eTextParsing : int32_t {
    oneByte = 0,
    alsoOneByte = 1,
    twoBytes = 21,
    shiftJis = 31,
    highBitStartsTwo = 38,
    utf8 = 83 // It isn't supported: each byte is a code.
};

struct TextInfo {
    eTextParsing parsing = eTextParsing::oneByte;
    eTextPath path = eTextPath::horizontal;
    bool wrapsLines = false;
    bool overstrikePending = false; // After a backspace in a proportional font, the next character is centred.
    int32_t last_char_width = unitsPerInch / 2;
};

enum class eUnderline : uint8_t { off, fixed, floating };

// A segment is a stretch of one line that is underlined but not drawn yet.
struct UnderlineSegment {
    Point start;
    Point end;
    double floatingDistance = 0; // This is the largest distance that the segment's fonts ask for.
};

struct TextRunState {
    bool devicePrepared = false; // The graphics state has been that of the text since the last command.
    eUnderline underline = eUnderline::off;
    UnderlineSegment segment;
};

// This tells what becomes of codes for which the font's symbol set has no characters.
enum class eControlCodes { dropped, printed };

bool pcl5_char_is_printable(eSymbolSetType type, uint16_t code);
// Reads the second byte of a code if the first one needs it. Returns nothing if the data ends before it.
std::optional<uint16_t> pcl5_complete_code(PCL5Context& context, int firstByte);
void pcl5_print_char(PCL5Context& context, uint16_t code, eControlCodes controlCodes);

// Call this after a move of the cursor. It extends the segment or, on another line, draws it.
void pcl5_underline_follow_cursor(PCL5Context& context);
// Draws the segment and starts a new one at the cursor.
void pcl5_underline_flush(PCL5Context& context);
// Starts a new segment without drawing the old one.
void pcl5_underline_begin(PCL5Context& context);

PCL5Handler pcl5_underline_on;
PCL5Handler pcl5_underline_off;
PCL5Handler pcl5_set_line_wrap;
PCL5Handler pcl5_set_text_path;
PCL5Handler pcl5_set_text_parsing_method;
PCL5Handler pcl5_print_transparent_data;
PCL5Handler pcl5_display_functions;

} // namespace DrunVexa::pcl5
