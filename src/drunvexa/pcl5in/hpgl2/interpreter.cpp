#include "drunvexa/pcl5in/hpgl2/interpreter.h"

#include "controller/losses.h"
#include "controller/text/ascii.h"
#include "drunvexa/pcl5in/dispatch.h"
#include "drunvexa/pcl5in/hpgl2/painting.h"
#include "drunvexa/pcl5in/raster.h"
#include "drunvexa/pcl5in/units.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

constexpr int32_t commandsBetweenAbortChecks = 1024;

// The low five bits of a letter are the same in both cases.
size_t getMnemonicIndex(int first, int second) { return size_t((first & 0x1F) << 5 | (second & 0x1F)); }
using CommandTable = std::array<const HPGL2OpEntry*, 1 << 10>;

CommandTable makeCommandTable() {
    CommandTable table{};
    for (const HPGL2Commands rows :
         {getConfigCommands(), getLineCommands(), getFillCommands(), getVectorCommands(), getEncodedCommands(),
          getPolygonCommands(), getCharacterCommands(), getLabelCommands()}) {
        for (const HPGL2OpEntry& row : rows)
            table[getMnemonicIndex(row.mnemonic[0], row.mnemonic[1])] = &row;
    }
    return table;
}

// Takes the second letter if the two make a command.
const HPGL2OpEntry* scanMnemonic(CJobReader& input, int first) {
    const HPGL2OpEntry* entry = findCommand(first, input.peek());
    if (entry)
        input.get();
    return entry;
}

void drawPendingDot(CPlotter& plotter) {
    CPcl5Path dot;
    dot.moveTo(plotter.getPen(), plotter.getCTM());
    dot.lineTo(plotter.getPen() + Point{1, 0}, plotter.getCTM());
    selectPenPaint(plotter);
    strokeSolid(plotter, dot, getPenWidth(plotter), plotter.env.line.shape);
}

// What a handler leaves unread are numbers and separators, which the loop passes over.
void dispatch(CPlotter& plotter, const HPGL2OpEntry& entry) {
    HPGL2PrintState& state = plotter.state;
    const bool allowed =
        (!state.polygon.isRecording || (entry.flags & inPolygon)) && (!state.isLost || (entry.flags & whenLost));
    if (allowed && !(entry.flags & continuesLine))
        plotter.finishLine();
    const bool leavesDot = allowed && (entry.flags & keepsDot);
    if (!leavesDot && std::exchange(state.dotPending, false) && allowed && !(entry.flags & dropsDot))
        drawPendingDot(plotter);
    if (allowed)
        entry.run(plotter);
}

// Titles and messages of commands that aren't known here may hold letters that look like commands. The input stands
// behind the opening quotation mark; one without a partner in its line is passed over alone.
void skipString(CJobReader& input) {
    const int64_t start = input.tell();
    int c = input.get();
    while (c >= ' ' && c != '"')
        c = input.get();
    if (c != '"')
        input.seek(start);
}

enum class eExit { none, endOfData, withinCommand, behindSetting, toPcl, toPclAtPen, toNextPage, reset, universalExit };

bool isOddAndPositive(double value) { return int32_t(value) % 2 == 1; }

// The input stands behind the escape byte. Other sequences than these are read as HP-GL/2.
eExit scanEscape(CPlotter& plotter) {
    CScanner& scanner = plotter.scanner;
    CJobReader& input = scanner.getInput();
    if (input.skipText("E") || input.skipText("e"))
        return eExit::reset;
    if (input.skipText("*t")) { // Drivers give the resolution of a plotter's next image behind the last page's end.
        PCL5ParamValue resolution;
        resolution.real = resolution.integer = scanner.readInt().value_or(0);
        if (input.skipText("R"))
            pcl5_set_raster_resolution(plotter.context, resolution);
        return eExit::none;
    }
    if (!input.skipText("%"))
        return eExit::none;
    const double value = scanner.readNumber().value_or(0);
    if (input.skipText("A") || input.skipText("a"))
        return isOddAndPositive(value) ? eExit::toPclAtPen : eExit::toPcl;
    if (input.skipText("X") || input.skipText("x"))
        return value == -12345 ? eExit::universalExit : eExit::none;
    input.skipText("B");
    return eExit::none;
}

// The last command of a plot, and where its parameters begin and end.
struct CLastCommand {
    std::string_view name; // It is empty behind a letter that is no command.
    int64_t parameters = 0, end = 0;
};

// Tells a plot that was cut off from a whole one. That may lack the semicolon behind its last command if this only puts
// the pen away. But none ends with a setting for what is to follow.
eExit endPlot(const CPlotter& plotter, const CLastCommand& command) {
    constexpr std::string_view drawing = "AA AR AT BR BZ CI EA EP ER EW FP LB PA PD PE PR PU RA RQ RR RT WG";
    const int64_t position = plotter.context.jobReader.tell();
    const std::string end = plotter.context.getLastBytes(5);
    const uint8_t last = end.empty() ? 0 : uint8_t(end.back());
    const bool hasEnd = position != command.end || last == plotter.env.characters.terminator ||
                        (last <= ' ' && command.name != "LB" && command.name != "PE");
    const bool putsPenAway = end.ends_with("SP0") || end.ends_with("SP0;") || end.ends_with("PU0,0");
    if (command.name.empty())
        return eExit::withinCommand;
    if (putsPenAway || command.parameters == command.end)
        return eExit::endOfData;
    if (!hasEnd)
        return eExit::withinCommand;
    return drawing.find(command.name) == drawing.npos ? eExit::behindSetting : eExit::endOfData;
}

eExit runCommands(CPlotter& plotter) {
    CJobReader& input = plotter.scanner.getInput();
    CLastCommand last;
    constexpr int endOfLabel = 3, strayCodesOfDamage = 16;
    int strayCodes = 0;
    for (uint32_t count = 1;; ++count) {
        const int c = input.get();
        if (c == CJobReader::endOfData)
            return endPlot(plotter, last);
        if (c == escape) {
            if (const eExit exit = scanEscape(plotter); exit != eExit::none)
                return exit;
        } else if (c == '"') {
            skipString(input);
        } else if (const HPGL2OpEntry* entry = scanMnemonic(input, c)) {
            last = {entry->mnemonic, input.tell()};
            dispatch(plotter, *entry);
            last.end = input.tell();
            if (plotter.endsPage)
                return eExit::toNextPage;
        } else if (DIZ::isLetter(c)) {
            last.name = {};
        } else if (c == 0) {
            input.unget();
            pcl5_skip_zeros(plotter.context);
        } else if ((c < '\t' && c != endOfLabel) || c > '~') {
            if (++strayCodes == strayCodesOfDamage)
                DIZ::reportLoss(lossOfSense);
        }
        if (count % commandsBetweenAbortChecks == 0)
            plotter.context.checkAbort();
    }
}

} // namespace

const HPGL2OpEntry* findCommand(int first, int second) {
    static const CommandTable table = makeCommandTable();
    return DIZ::isLetter(first) && DIZ::isLetter(second) ? table[getMnemonicIndex(first, second)] : nullptr;
}

void hpgl2_run(PCL5Context& context, bool penTakesCursor) {
    const CPcl5GraphicsState pclGraphics = context.graphics();
    const Matrix cursorToDevice = pcl5_direction_matrix(context);
    CPlotter plotter(context);
    if (FillInfo& fill = plotter.env.fill; fill.userAnchor)
        fill.anchor = plotter.fromUser(*fill.userAnchor);
    if (penTakesCursor) {
        plotter.state.pen = pcl5_transform_point(context.state.cursor.position, cursorToDevice, plotter.getToDevice());
        plotter.state.carriageReturnPoint = plotter.state.pen;
    }
    const eExit exit = runCommands(plotter);
    plotter.finishLine();
    // By the next visit the page or the frame may be another.
    if (std::exchange(plotter.state.dotPending, false))
        drawPendingDot(plotter);
    context.graphics() = pclGraphics;
    pcl5_apply_print_model(context);

    if (context.input == &context.jobReader) {
        if (exit == eExit::withinCommand)
            context.awaitsEnd = true;
        else if (exit != eExit::behindSetting)
            context.endOfPlot = context.jobReader.tell();
    }

    if (exit == eExit::toPclAtPen) {
        pcl5_set_cursor(context, pcl5_transform_point(plotter.state.pen, plotter.getToDevice(), cursorToDevice));
        context.state.cursor.isExplicit = true;
        // An image that begins elsewhere than at the origin keeps its place among the lines of the plot.
        if (context.state.cursor.position.y < context.page().textLength)
            plotter.state.plotSize.reset();
    } else if (exit == eExit::toNextPage) {
        pcl5_page_eject(context, eEject::ifMarked);
        context.jobReader.insert("\x1b%0B");
    } else if (exit == eExit::reset) {
        pcl5_reset_command(context, {});
    } else if (exit == eExit::universalExit) {
        PCL5ParamValue value;
        value.real = value.integer = -12345;
        pcl5_universal_exit(context, value);
    }
}

} // namespace DrunVexa::pcl5::hpgl2
