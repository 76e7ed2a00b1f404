#include "drunvexa/pcl5in/dispatch.h"

#include "drunvexa/pcl5in/alphanumericid.h"
#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/fontcommands.h"
#include "drunvexa/pcl5in/margins.h"
#include "drunvexa/printjob/pjlparser.h"

#include "controller/losses.h"

#include <algorithm>

namespace DrunVexa::pcl5 {

namespace {

// Says what a command does while a raster area is open.
enum class eInRaster : uint8_t { endsArea, ignored, runs };

struct PCL5Command {
    std::string_view name; // the parameterised character, the group if there is one, and the letter
    PCL5Handler* handler;
    eInRaster inRaster = eInRaster::endsArea;
    bool needsColor = false; // a monochrome printer passes over it

    // The value counts bytes that follow the command.
    constexpr bool hasData() const { return name.back() == 'W' || name == "*bV" || name == "&pX"; }
};

void ignore(PCL5Context&, const PCL5ParamValue&) {}
void skipData(PCL5Context& context, const PCL5ParamValue& value) {
    pcl5_skip_data(context, value.getLimitedMagnitude());
}

// Only inkjets know this command. Without it their rows have another size or other colours.
void skipRasterConfiguration(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr DIZ::CLossKind unknownConfiguration{"Raster configurations of inkjets are unknown; images may be wrong",
                                                  nullptr};
    skipData(context, value);
    DIZ::reportLoss(unknownConfiguration);
}

constexpr eInRaster ignoredInRaster = eInRaster::ignored, runsInRaster = eInRaster::runs;
constexpr bool needsColor = true;
constexpr eFont primary = eFont::primary, secondary = eFont::secondary;
using PrimaryFont = PCL5FontCommands<primary>;
using SecondaryFont = PCL5FontCommands<secondary>;

constexpr PCL5Command commands[] = {
    {"%A", ignore}, // it only means something in HP-GL/2 mode
    {"%B", pcl5_enter_hpgl2},
    {"%X", pcl5_universal_exit},
    {"&aC", pcl5_move_to_column},
    {"&aG", pcl5_select_duplex_side},
    {"&aH", pcl5_move_x_in_decipoints},
    {"&aL", pcl5_set_left_margin},
    {"&aM", pcl5_set_right_margin},
    {"&aP", pcl5_select_print_direction},
    {"&aR", pcl5_move_to_row},
    {"&aV", pcl5_move_y_in_decipoints},
    {"&bM", pcl5_set_monochrome_mode},
    {"&bW", skipData}, // I/O configuration
    {"&cT", pcl5_set_text_path},
    {"&dD", pcl5_underline_on},
    {"&d@", pcl5_underline_off},
    {"&fI", pcl5_set_custom_page_width},
    {"&fJ", pcl5_set_custom_page_length},
    {"&fS", pcl5_push_or_pop_cursor},
    {"&fX", pcl5_macro_control},
    {"&fY", pcl5_set_macro_id},
    {"&kG", pcl5_set_line_termination},
    {"&kH", pcl5_set_hmi},
    {"&kS", pcl5_set_pitch_mode},
    {"&lA", pcl5_set_page_size},
    {"&lC", pcl5_set_vmi},
    {"&lD", pcl5_set_lines_per_inch},
    {"&lE", pcl5_set_top_margin},
    {"&lF", pcl5_set_text_length},
    {"&lG", pcl5_set_output_bin},
    {"&lH", pcl5_set_paper_source},
    {"&lL", pcl5_set_perforation_skip},
    {"&lM", ignore}, // media type by number
    {"&lO", pcl5_set_orientation},
    {"&lP", pcl5_set_page_length},
    {"&lS", pcl5_set_duplex},
    {"&lT", ignore}, // job separation
    {"&lU", pcl5_set_left_registration},
    {"&lX", pcl5_set_copies},
    {"&lZ", pcl5_set_top_registration},
    {"&nW", pcl5_alphanumeric_id},
    {"&pC", pcl5_palette_control, ignoredInRaster, needsColor},
    {"&pI", pcl5_set_palette_control_id, ignoredInRaster, needsColor},
    {"&pS", pcl5_select_palette, ignoredInRaster, needsColor},
    {"&pX", pcl5_print_transparent_data},
    {"&rF", pcl5_flush_pages},
    {"&sC", pcl5_set_line_wrap},
    {"&tJ", ignore, ignoredInRaster},
    {"&tP", pcl5_set_text_parsing_method},
    {"&uD", pcl5_set_unit_of_measure},
    {"(@", PrimaryFont::byDefault},
    {"(X", PrimaryFont::byId},
    {"(fW", pcl5_define_symbol_set},
    {"(sB", PrimaryFont::weight},
    {"(sH", PrimaryFont::pitch},
    {"(sP", PrimaryFont::spacing},
    {"(sS", PrimaryFont::style},
    {"(sT", PrimaryFont::typeface},
    {"(sV", PrimaryFont::height},
    {"(sW", pcl5_download_character},
    {")@", SecondaryFont::byDefault},
    {")X", SecondaryFont::byId},
    {")sB", SecondaryFont::weight},
    {")sH", SecondaryFont::pitch},
    {")sP", SecondaryFont::spacing},
    {")sS", SecondaryFont::style},
    {")sT", SecondaryFont::typeface},
    {")sV", SecondaryFont::height},
    {")sW", pcl5_download_font_header},
    {"*bM", pcl5_set_compression, runsInRaster},
    {"*bV", pcl5_transfer_plane, runsInRaster, needsColor},
    {"*bW", pcl5_transfer_row, runsInRaster},
    {"*bY", pcl5_raster_y_offset, runsInRaster},
    {"*cA", pcl5_set_fill_width_in_units},
    {"*cB", pcl5_set_fill_height_in_units},
    {"*cD", pcl5_set_font_id},
    {"*cE", pcl5_set_character_code},
    {"*cF", pcl5_font_control},
    {"*cG", pcl5_set_area_fill_id},
    {"*cH", pcl5_set_fill_width_in_decipoints},
    {"*cK", pcl5_set_plot_width},
    {"*cL", pcl5_set_plot_height},
    {"*cP", pcl5_fill_rectangle},
    {"*cQ", pcl5_pattern_control},
    {"*cR", pcl5_set_symbol_set_id},
    {"*cS", pcl5_symbol_set_control},
    {"*cT", pcl5_set_picture_frame_anchor},
    {"*cV", pcl5_set_fill_height_in_decipoints},
    {"*cW", pcl5_download_pattern},
    {"*cX", pcl5_set_picture_frame_width},
    {"*cY", pcl5_set_picture_frame_height},
    {"*gW", skipRasterConfiguration},
    {"*iW", skipData}, // viewing illuminant
    {"*lO", pcl5_set_logical_operation},
    {"*lR", ignore},   // pixel placement
    {"*lW", skipData}, // colour lookup tables
    {"*mW", skipData}, // dither matrix
    {"*oW", skipData}, // driver configuration
    {"*pP", pcl5_push_or_pop_palette, ignoredInRaster, needsColor},
    {"*pR", pcl5_set_pattern_reference_point},
    {"*pX", pcl5_move_x_in_units},
    {"*pY", pcl5_move_y_in_units},
    {"*rA", pcl5_start_raster, ignoredInRaster},
    {"*rB", pcl5_end_raster},
    {"*rC", pcl5_end_and_reset_raster},
    {"*rF", pcl5_set_presentation_mode, ignoredInRaster},
    {"*rS", pcl5_set_source_width, ignoredInRaster},
    {"*rT", pcl5_set_source_height, ignoredInRaster},
    {"*rU", pcl5_set_simple_color, ignoredInRaster, needsColor},
    {"*sI", ignore}, // these five ask for the printer's status
    {"*sM", ignore},
    {"*sT", ignore},
    {"*sU", ignore},
    {"*sX", ignore},
    {"*tH", pcl5_set_destination_width, ignoredInRaster},
    {"*tI", ignore, ignoredInRaster}, // gamma
    {"*tJ", ignore},                  // render algorithm
    {"*tK", ignore},                  // scale algorithm
    {"*tR", pcl5_set_raster_resolution, ignoredInRaster},
    {"*tV", pcl5_set_destination_height, ignoredInRaster},
    {"*vA", pcl5_set_color_component<0>, ignoredInRaster, needsColor},
    {"*vB", pcl5_set_color_component<1>, ignoredInRaster, needsColor},
    {"*vC", pcl5_set_color_component<2>, ignoredInRaster, needsColor},
    {"*vI", pcl5_assign_color_index, ignoredInRaster, needsColor},
    {"*vN", pcl5_set_source_transparency},
    {"*vO", pcl5_set_pattern_transparency},
    {"*vS", pcl5_set_foreground_color, ignoredInRaster, needsColor},
    {"*vT", pcl5_set_current_pattern},
    {"*vW", pcl5_configure_image_data, ignoredInRaster, needsColor},
};

// The low five bits tell the characters of each kind apart. Groups count from 1, so that 0 is "none".
constexpr size_t getSlot(char parameterised, char group, char letter) {
    return size_t((parameterised & 15) << 10 | (group ? (group & 31) + 1 : 0) << 5 | (letter & 31));
}

// Each slot holds the number of its command, counted from 1.
constexpr auto commandNumbers = [] {
    std::array<uint8_t, 1 << 14> numbers{};
    uint8_t number = 0;
    for (const PCL5Command& command : commands) {
        const std::string_view name = command.name;
        numbers[getSlot(name[0], name.size() == 3 ? name[1] : '\0', name.back())] = ++number;
    }
    return numbers;
}();

// Whatever isn't part of a raster area or of a character download ends them.
void endOpenTransfers(PCL5Context& context) {
    pcl5_end_raster_graphics(context);
    pcl5_finish_character_download(context);
}

void runCommand(PCL5Context& context, const PCL5Command& command, const PCL5ParamValue& value) {
    const bool isRecorded =
        context.macros.isRecording() && command.handler != pcl5_macro_control && command.handler != pcl5_universal_exit;
    const bool isInRaster = context.state.rasterArea.has_value();
    const bool isBeyondPrinter =
        command.needsColor && !context.config.supportsColor && !(isInRaster && command.inRaster == eInRaster::runs);
    if (isRecorded || isBeyondPrinter || (isInRaster && command.inRaster == eInRaster::ignored)) {
        if (command.hasData())
            context.input->skip(value.getMagnitude());
    } else {
        if (command.inRaster == eInRaster::endsArea)
            pcl5_end_raster_graphics(context);
        if (command.handler != pcl5_download_character)
            pcl5_finish_character_download(context);
        command.handler(context, value);
    }
    if (command.hasData() && command.handler != pcl5_print_transparent_data && context.input == &context.jobReader)
        context.endOfData = context.input->tell();
}

void runParameter(PCL5Context& context, char parameterised, char group, const PCL5Parameter& parameter) {
    const bool namesFont = parameterised == '(' || parameterised == ')';
    if (const uint8_t number = commandNumbers[getSlot(parameterised, group, parameter.letter)])
        runCommand(context, commands[number - 1], parameter.value);
    else if (namesFont && !group && !context.macros.isRecording())
        pcl5_designate_symbol_set(context, parameterised == '(' ? primary : secondary, parameter);
}

// Behind blank rows ("ESC * b 9 Y") or a first plane ("ESC * b 9 V"), drivers of colour inkjets send the next ones as
// if that had ended in lower case. No text can stand there.
bool rowsFollow(CJobReader& input) {
    const int64_t start = input.tell();
    while (input.peek() >= '0' && input.peek() <= '9')
        input.get();
    const bool found = input.peek() == 'v' || input.peek() == 'w';
    if (input.tell() != start) // A seek costs the buffer.
        input.seek(start);
    return found;
}

// Called where a command lacks its end, which may be that of the file.
void tellOfCutCommand(PCL5Context& context) {
    constexpr DIZ::CLossKind lostCommand{"command is incomplete and was ignored",
                                         "commands are incomplete and were ignored"};
    if (context.input != &context.jobReader)
        return;
    const int next = context.input->peek();
    if (next == CJobReader::endOfData) {
        if (context.state.rasterArea || context.device.pageHasMarks())
            DIZ::reportLoss(lossOfPageEnd);
    } else if (next != escape) { // Some drivers end a list of rows with the next command.
        DIZ::reportLoss(lostCommand);
    }
}

void runParameterisedSequence(PCL5Context& context, char parameterised) {
    CJobReader& input = *context.input;
    const char group = pcl5_scan_group(input);
    bool isComplete = false;
    while (const std::optional<PCL5Parameter> parameter = pcl5_scan_parameter(input)) {
        runParameter(context, parameterised, group, *parameter);
        const bool isWithinImage =
            parameterised == '*' && group == 'b' && (parameter->letter == 'Y' || parameter->letter == 'V');
        isComplete = context.stop || (parameter->isLast && !(isWithinImage && rowsFollow(input)));
        if (isComplete)
            break;
        context.commandStart = input.tell();
    }
    if (!isComplete)
        tellOfCutCommand(context);
    pcl5_begin_macro_recording(context);
}

void runTwoCharacterCommand(PCL5Context& context, int character) {
    PCL5Handler* handler = nullptr;
    switch (character) {
    case '9':
        handler = pcl5_clear_horizontal_margins;
        break;
    case '=':
        handler = pcl5_half_line_feed;
        break;
    case 'E':
        handler = pcl5_reset_command;
        break;
    case 'Y':
        handler = pcl5_display_functions;
        break;
    case 'Z':
    case 'z':
        handler = ignore;
        break;
    default:
        return;
    }
    if (context.macros.isRecording() && handler != pcl5_reset_command)
        return;
    endOpenTransfers(context);
    handler(context, {});
}

void runEscapeSequence(PCL5Context& context) {
    CJobReader& input = *context.input;
    context.commandStart = input.tell();
    input.get();
    if (isParameterisedCharacter(input.peek()))
        runParameterisedSequence(context, char(input.get()));
    else if (isTwoCharacterFinal(input.peek()))
        runTwoCharacterCommand(context, input.get());
    else
        tellOfCutCommand(context);
}

void runTextByte(PCL5Context& context, int byte) {
    switch (byte) {
    case '\0':
    case '\a':
    case '\v':
        break;
    case '\b':
        pcl5_backspace(context);
        break;
    case '\t':
        pcl5_horizontal_tab(context);
        break;
    case '\n':
        pcl5_control_lf(context);
        break;
    case '\f':
        pcl5_control_ff(context);
        break;
    case '\r':
        pcl5_control_cr(context);
        break;
    case 0x0E: // shift out
        pcl5_set_active_font(context, context.mpe().font_info, secondary);
        break;
    case 0x0F: // shift in
        pcl5_set_active_font(context, context.mpe().font_info, primary);
        break;
    case 0x1A: // DOS puts this byte (^Z) behind files that it joins.
        if (context.input == &context.jobReader && context.input->atEnd())
            break;
        [[fallthrough]];
    default:
        if (const std::optional<uint16_t> code = pcl5_complete_code(context, byte))
            pcl5_print_char(context, *code, eControlCodes::dropped);
    }
}

bool startsCommand(std::string_view bytes) {
    if (bytes.size() < 3 || bytes[0] != escape)
        return false;
    const char second = bytes[2];
    return bytes[1] == 'E' || (isParameterisedCharacter(bytes[1]) &&
                               (second == '-' || (second >= '0' && second <= '9') || (second >= 'a' && second <= 'z')));
}

// Says whether the command belongs to the same image or font as the data before it.
bool continuesTransfer(std::string_view command, bool isInRaster) {
    constexpr std::string_view inImage[] = {"\033*b", "\033*rB", "\033*rC", "\033*rb", "\033*r0B", "\033*r0C"};
    constexpr std::string_view inFont[] = {"\033*c", "\033(s", "\033)s"};
    return std::ranges::any_of(isInRaster ? std::span<const std::string_view>(inImage) : inFont,
                               [&](std::string_view start) { return command.starts_with(start); });
}

// Says whether bytes behind some data are surely no text. That may hold any code of which its font has a character.
// Drivers pad with zeros, and flow control and marks between files get into jobs by accident.
bool areStray(PCL5Context& context, std::string_view bytes) {
    constexpr std::string_view strayControls = "\1\2\3\5\6\a\v\x10\x12\x14\x15\x16\x17\x18\x19\x1C\x1D\x1E\x1F";
    const bool isInRaster = context.state.rasterArea.has_value();
    const int fewestStrays = isInRaster ? 2 : 4;
    const FontInfo& font = pcl5_get_current_font(context, context.mpe().font_info);
    const bool isSoftFont = font.getFace().kind == Pcl5FaceInfo::eKind::downloaded;
    const auto isStray = [&](char c) {
        if (isInRaster && uint8_t(c) >= 0x80)
            return true;
        return strayControls.find(c) != strayControls.npos &&
               (isInRaster || !isSoftFont || !font.font.mapCharacter(uint8_t(c)).hasGlyph);
    };
    return std::ranges::count_if(bytes, isStray) >= fewestStrays;
}

// Where a block of the file is lost, the data of a command end amidst those of another one, such as an image's next
// row. As text, the rest would be printed all over the page. This goes on to the next command instead.
void skipStrayData(PCL5Context& context) {
    constexpr size_t sampleSize = 64, longestRest = 1 << 16, longestStart = 5;
    CJobReader& input = context.jobReader;
    for (size_t size = sampleSize; size <= longestRest; size *= 4) {
        const std::string_view bytes = input.lookAhead(size);
        size_t end = 0;
        while (end < bytes.size() && !startsCommand(bytes.substr(end)))
            end = std::min(bytes.find(char(escape), end + 1), bytes.size());
        if (end + longestStart > bytes.size())
            continue;
        const size_t start = bytes.find_first_not_of('\0');
        if (continuesTransfer(bytes.substr(end), context.state.rasterArea.has_value()) &&
            areStray(context, bytes.substr(start, std::min(end - start, sampleSize)))) {
            DIZ::reportLoss(lossOfSense);
            input.skip(int64_t(end));
        }
        return;
    }
}

bool isIgnoredInRaster(int byte) { return (byte >= 2 && byte <= 7) || (byte >= 16 && byte <= 30); }

// Runs up to the next escape sequence, or to a page's end.
void runText(PCL5Context& context) {
    CJobReader& input = *context.input;
    context.state.text_run_state.devicePrepared = false;
    if (&input == &context.jobReader && input.tell() == context.endOfData) {
        skipStrayData(context);
        if (input.tell() != context.endOfData)
            return;
    }
    do {
        if (context.macros.isRecording() || (context.state.rasterArea && isIgnoredInRaster(input.peek()))) {
            input.get();
            continue;
        }
        endOpenTransfers(context);
        if (input.peek() == 0)
            pcl5_skip_zeros(context);
        else if (!(context.config.skipPrescribe && input.peek() == '!' && CPjlParser::skipPrescribe(input)))
            runTextByte(context, input.get());
    } while (input.peek() != escape && !input.atEnd() && !context.device.hasCompletedPages());
}

// Says whether the rest of the last page is missing, though its data end between two commands. Who sends text behind a
// few commands may leave out the last reset, but not the end of the last line. Others leave it out behind a picture or
// a plot.
bool lacksEnd(PCL5Context& context) {
    const bool awaitsEnd =
        context.awaitsAdvance || (context.awaitsEnd && context.jobReader.tell() != context.endOfPlot);
    if (!awaitsEnd || context.config.endsAtExit || !context.device.pageHasMarks())
        return false;
    const std::string end = context.getLastBytes(4);
    // DOS puts its mark (^Z) behind files that it joins. Pictures end with "ESC * r B" or C, plots put back their pen.
    constexpr std::string_view usualEnds[] = {"\n", "\x1A", "*rB", "*r0B", "*rC", "*r0C", "*rbC", "SP;", "SP0;"};
    return std::ranges::none_of(usualEnds, [&](std::string_view usual) { return end.ends_with(usual); });
}

void refuseCutShort(PCL5Context& context) {
    if (context.jobReader.atEnd()) // else a macro ends
        DIZ::reportLoss(lossOfPageEnd);
    pcl5_refuse(context, "Generic PCL5 Parser error");
}

void runStep(PCL5Context& context) {
    if (context.input->peek() == escape)
        runEscapeSequence(context);
    else
        runText(context);
}

} // namespace

eRunResult pcl5_run_to_page(PCL5Context& context) {
    while (!context.stop && !context.input->atEnd()) {
        runStep(context);
        if (context.device.hasCompletedPages())
            return eRunResult::pageAvailable;
    }
    pcl5_abandon_macro_definition(context);
    endOpenTransfers(context);
    if (lacksEnd(context))
        DIZ::reportLoss(lossOfPageEnd);
    pcl5_page_eject(context, eEject::ifMarked);
    return eRunResult::jobEnded;
}

void pcl5_run(PCL5Context& context) {
    while (!context.input->atEnd()) {
        const int64_t start = context.input->tell();
        const uint32_t pagesBefore = context.device.countPages();
        runStep(context);
        const uint32_t pages = context.device.countPages() - pagesBefore;
        if (pages > 0)
            context.budgetOfPages.spendOnPages(pages, context.jobReader.tell());
        const uint64_t marks = context.device.countMarks();
        context.budget.spend({uint64_t(context.input->tell() - start),
                              marks - std::exchange(context.macros.countedMarks, marks),
                              context.state.rasterArea.has_value()},
                             context.jobReader.tell());
    }
    endOpenTransfers(context);
}

void pcl5_skip_zeros(PCL5Context& context) {
    constexpr int64_t blockSize = 512, longestPadding = 1024, fewestZeros = 16;
    CJobReader& input = *context.input;
    int64_t zeros = 0;
    for (; input.peek() == 0; input.get())
        ++zeros;
    const bool isBehindPage = input.atEnd() || input.startsWith("\033E") || input.startsWith("\033%-12345X");
    // The data of a command may have taken the first of a block's zeros.
    const auto endsBlock = [&] {
        return &input == &context.jobReader && zeros >= fewestZeros && input.tell() % blockSize == 0 &&
               context.getLastBytes(blockSize).find_first_not_of('\0') == std::string::npos;
    };
    const bool isLostBlock = zeros > longestPadding
                                 ? !isBehindPage || context.device.pageHasMarks()
                                 : !isBehindPage && zeros > 0 && (zeros % blockSize == 0 || endsBlock());
    if (isLostBlock)
        DIZ::reportLoss(lossOfSense);
}

Bytes pcl5_read_data(PCL5Context& context, int32_t count) {
    Bytes bytes;
    if (context.input->append(bytes, size_t(count)) < size_t(count))
        refuseCutShort(context);
    return bytes;
}

void pcl5_skip_data(PCL5Context& context, int32_t count) {
    if (context.input->skip(count) != count)
        refuseCutShort(context);
}

} // namespace DrunVexa::pcl5
