// The commands that choose the fonts of labels and set their size, direction, place and paint.
#include "drunvexa/pcl5in/hpgl2/labelfont.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

// Turns the parameters of label commands into changes of two places: the label fonts of the
// current environment, reached through here, and the character settings in plotter.env. Font
// changes go through the pcl5_set functions that PCL text uses too, so the selection itself waits.
// Parameters are read in order from the plotter's scanner, and a missing one either stands for a
// default or keeps the old value, as each command decides. The table at the end ties the
// two-letter names to the handlers.
FontState& getFonts(CPlotter& plotter) { return plotter.context.mpe().label_font_info; }

// Returns false for a kind or a value that doesn't exist.
bool setCharacteristic(CPlotter& plotter, eFont which, int32_t kind, double value) {
    enum { symbolSet = 1, spacing, pitch, height, posture, strokeWeight, typeface };
    // A pitch of 0 passes the check below and is raised to this, because pcl5_set_font_pitch
    // divides by the pitch.
    constexpr double smallestPitch = 0.01;
    PCL5Context& context = plotter.context;
    FontState& fonts = getFonts(plotter);
    // Cuts off the fraction, so a spacing of 1.7 counts as 1. Pitch and height use the value as
    // given.
    const auto whole = int32_t(value);
    if (kind == symbolSet)
        pcl5_set_font_symbol_set(context, fonts, whole, which);
    else if (kind == spacing && (whole == 0 || whole == 1))
        pcl5_set_font_spacing(context, fonts, whole == 1, which);
    else if (kind == pitch && value >= 0)
        pcl5_set_font_pitch(context, fonts, std::max(value, smallestPitch), which);
    else if (kind == height && value >= 0)
        pcl5_set_font_height(context, fonts, value, which);
    else if (kind == posture && whole >= 0 && whole <= 2)
        pcl5_set_font_style(context, fonts, whole, which);
    else if (kind == strokeWeight && (std::abs(whole) <= 7 || whole == hairlineWeight))
        pcl5_set_font_weight(context, fonts, whole, which);
    else if (kind == typeface)
        pcl5_set_font_typeface(context, fonts, whole, which);
    else
        return false;
    return true;
}

// Pairs of kind and value take effect one by one, so those before a bad pair stay. Of
// 1,21,2,1,9,5,4,12 the symbol set and the spacing are set, the unknown kind 9 ends the command,
// and the height of 12 is never read.
template<eFont which> void defineFont(CPlotter& plotter) {
    constexpr int mostPairs = 7;
    // Without parameters the font gets its defaults, and the loop then ends at its first read.
    if (plotter.scanner.atEnd())
        getFonts(plotter).get(which) = makeDefaultLabelFont();
    for (int i = 0; i < mostPairs; ++i) {
        const std::optional<Point> pair = plotter.scanner.readPoint16();
        if (!pair || !setCharacteristic(plotter, which, int32_t(pair->x), pair->y))
            return;
    }
}

template<eFont which> void selectFont(CPlotter& plotter) { getFonts(plotter).active = which; }

// The setting is kept twice, in the character settings and as an exclusion in both fonts, and the
// two must agree.
void allowBitmapFonts(CPlotter& plotter, bool allow) {
    plotter.env.characters.allowsBitmapFonts = allow;
    for (const eFont which : {eFont::primary, eFont::secondary})
        pcl5_set_exclude_bitmap(plotter.context, getFonts(plotter), !allow, which);
}

// A missing or negative ID changes nothing. A bitmap font also lifts the exclusion of bitmaps for
// both fonts, while a scalable one leaves it as it was.
template<eFont which> void selectFontById(CPlotter& plotter) {
    const int32_t id = plotter.scanner.readInt16().value_or(-1);
    if (id < 0)
        return;
    FontCriteria& font = getFonts(plotter).get(which);
    pcl5_select_font_by_id(plotter.context, getFonts(plotter), FontKey::fromNumber(id), which);
    if (!font.valid || !font.fontInfo.getFace().isBitmap())
        return;
    font.wanted.exclude_bitmap = false; // first, so that the font stays selected
    // For this font, pcl5_set_exclude_bitmap finds nothing to change and returns. The other font
    // is selected anew if it excluded bitmaps until now.
    allowBitmapFonts(plotter, true);
}

void scalableOrBitmapFonts(CPlotter& plotter) {
    if (const int32_t mode = plotter.scanner.readInt16().value_or(0); mode == 0 || mode == 1)
        allowBitmapFonts(plotter, mode == 1);
}

void defineTerminator(CPlotter& plotter) {
    HPGL2CharInfo& characters = plotter.env.characters;
    CJobReader& input = plotter.scanner.getInput();
    if (input.atEnd() || input.peek() == escape)
        return;
    // Read straight from the input and not as a parameter, since the terminator may be any byte
    // but an escape.
    const auto terminator = uint8_t(input.get());
    // A semicolon right behind the command means that no terminator was given, and brings back the
    // defaults.
    if (terminator == ';') {
        characters.terminator = endOfText;
        characters.printsTerminator = false;
        return;
    }
    // A zero or a line feed keeps the old terminator, but the mode behind it still counts.
    if (terminator != 0 && terminator != '\n')
        characters.terminator = terminator;
    // Mode 0 prints the terminator and 1 doesn't. An empty optional equals neither, so a missing
    // mode keeps the setting.
    if (const std::optional<int32_t> mode = plotter.scanner.readInt16(); mode == 0 || mode == 1)
        characters.printsTerminator = mode == 0;
}

void transparentData(CPlotter& plotter) {
    if (const int32_t mode = plotter.scanner.readInt16().value_or(0); mode == 0 || mode == 1)
        plotter.env.characters.transparentData = mode == 1;
}

void labelMode(CPlotter& plotter) {
    enum { twoBytes = 1, turned = 2 };
    // The mode is read before the row, as the declarators are evaluated in order.
    const int32_t mode = plotter.scanner.readInt16().value_or(0), row = plotter.scanner.readInt16().value_or(0);
    if (mode < 0 || mode > (twoBytes | turned))
        return;
    HPGL2CharInfo& characters = plotter.env.characters;
    // The mode is a sum of two bits, so 3 sets both flags and 0 clears both.
    characters.twoByteCodes = mode & twoBytes;
    characters.turnsCharacters = mode & turned;
    // The row becomes the high byte of a code: 33 gives 0x2100. One beyond a byte counts as 0.
    characters.row = uint16_t(row >= 0 && row <= UINT8_MAX ? row << 8 : 0);
    plotter.env.line.symbol = 0;
}

// A new origin, direction or path starts its lines at the pen.
HPGL2CharInfo& startLinesAtPen(CPlotter& plotter) {
    // Callers do this before they read parameters, so even a command whose value is ignored moves
    // the start of the lines.
    plotter.state.carriageReturnPoint = plotter.getPen();
    return plotter.env.characters;
}

void labelOrigin(CPlotter& plotter) {
    HPGL2CharInfo& characters = startLinesAtPen(plotter);
    // Lets through 1 to 9, 11 to 19 and 21. The remainder rules out 10 and 20.
    if (const int32_t origin = plotter.scanner.readInt16().value_or(1); origin > 0 && origin <= 21 && origin % 10)
        characters.origin = origin;
}

template<bool relative> void direction(CPlotter& plotter) {
    HPGL2CharInfo& characters = startLinesAtPen(plotter);
    // Without parameters the direction is a run of 1 and no rise. An incomplete pair keeps the old
    // direction.
    if (const std::optional<Point> runAndRise = plotter.scanner.atEnd() ? Point{1, 0} : plotter.scanner.readPoint16())
        characters.direction = {*runAndRise, relative};
}

void textPath(CPlotter& plotter) {
    HPGL2CharInfo& characters = startLinesAtPen(plotter);
    // Needed because a missing second parameter otherwise keeps the line feed's direction, while a
    // missing path is 0 anyway.
    if (plotter.scanner.atEnd())
        characters.lineFeedsUp = false;
    if (const int32_t path = plotter.scanner.readInt16().value_or(0); path >= 0 && path <= int32_t(eLabelPath::up))
        characters.path = eLabelPath(path);
    if (const std::optional<int32_t> feed = plotter.scanner.readInt16(); feed == 0 || feed == 1)
        characters.lineFeedsUp = feed == 1;
}

void extraSpace(CPlotter& plotter) {
    Point& extra = plotter.env.characters.extraSpace;
    // Without parameters both values become 0, and the reads below keep them. A single parameter
    // changes only x.
    if (plotter.scanner.atEnd())
        extra = {};
    extra.x = plotter.scanner.readReal16().value_or(extra.x);
    extra.y = plotter.scanner.readReal16().value_or(extra.y);
}

void absoluteSize(CPlotter& plotter) {
    // No parameters clear the size altogether, unlike in relativeSize, where they set a default.
    // The flag beside a size tells whether it is relative.
    if (plotter.scanner.atEnd())
        plotter.env.characters.size.reset();
    else if (const std::optional<Point> size = plotter.scanner.readPoint16())
        plotter.env.characters.size = {*size, false};
}

void relativeSize(CPlotter& plotter) {
    constexpr Point defaultSize{0.75, 1.5};
    if (const std::optional<Point> size = plotter.scanner.atEnd() ? defaultSize : plotter.scanner.readPoint16())
        plotter.env.characters.size = {*size, true};
}

void slant(CPlotter& plotter) { plotter.env.characters.slant = plotter.scanner.readReal16().value_or(0); }

void characterFill(CPlotter& plotter) {
    HPGL2CharInfo& characters = plotter.env.characters;
    const std::optional<int32_t> mode = plotter.scanner.readInt16();
    if (mode && (*mode < 0 || *mode > int32_t(eCharacterFill::filledAndEdged)))
        return;
    characters.fill = eCharacterFill(mode.value_or(0));
    // A mode without a pen leaves the edge pen empty, whereas a command without parameters sets it
    // to 0.
    characters.edgePen = mode ? plotter.scanner.readInt() : 0;
}

} // namespace

HPGL2Commands getCharacterCommands() {
    // Commands that differ only in the font or in being relative share one template, such as SD
    // and AD or DI and DR. FI, FN and LO are the rows without a flag.
    static constexpr HPGL2OpEntry rows[] = {
        {"AD", whenLost, defineFont<eFont::secondary>},
        {"CF", whenLost, characterFill},
        {"DI", whenLost, direction<false>},
        {"DR", whenLost, direction<true>},
        {"DT", whenLost, defineTerminator},
        {"DV", whenLost, textPath},
        {"ES", whenLost, extraSpace},
        {"FI", 0, selectFontById<eFont::primary>},
        {"FN", 0, selectFontById<eFont::secondary>},
        {"LM", whenLost, labelMode},
        {"LO", 0, labelOrigin},
        {"SA", whenLost, selectFont<eFont::secondary>},
        {"SB", whenLost, scalableOrBitmapFonts},
        {"SD", whenLost, defineFont<eFont::primary>},
        {"SI", whenLost, absoluteSize},
        {"SL", whenLost, slant},
        {"SR", whenLost, relativeSize},
        {"SS", whenLost, selectFont<eFont::primary>},
        {"TD", whenLost, transparentData},
    };
    return rows;
}

} // namespace DrunVexa::pcl5::hpgl2
