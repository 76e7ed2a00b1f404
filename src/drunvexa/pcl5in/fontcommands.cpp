/*
 * Checks the parameters of font and symbol set commands and passes them to the font state of the
 * current environment or to the registry in context.fonts. Selection commands change the primary
 * or the secondary font, as their template argument says. Management commands share
 * font_management: some store a font ID, a character code or a symbol set ID there, and later
 * downloads and control commands act on what was stored last, so the ID has to come first. The
 * blocks of a character gather in context.state.characterDownload until
 * pcl5_finish_character_download hands them over.
 */
#include "drunvexa/pcl5in/fontcommands.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/dispatch.h"
#include "drunvexa/pclfonts/softfontlosses.h"

namespace DrunVexa::pcl5 {

namespace {

// The lower bound keeps the pitch above 0, as FontCharacteristics demands: 0 becomes 0.1, and 1000
// becomes 576.
double limitPitch(double pitch) { return pcl5_round_to_ndp(std::clamp(pitch, 0.1, 576.0), 2); }
double limitHeight(double height) {
    return pcl5_round_to_ndp(std::clamp(height, smallestFontSize, largestFontSize), 2);
}

// Returns nothing for a number outside the operations that fonts and symbol sets share, so that
// pcl5_font_control can go on to try its own numbers.
std::optional<eResourceControl> toResourceControl(int32_t value) {
    const auto operation = eResourceControl(value);
    if ((operation >= eResourceControl::deleteAll && operation <= eResourceControl::deleteOne) ||
        operation == eResourceControl::makeTemporary || operation == eResourceControl::makePermanent)
        return operation;
    return std::nullopt;
}

// Returns nothing if the job ends before the data does.
std::optional<Bytes> readDownload(PCL5Context& context, int32_t count) {
    // The bytes leave the job's data even if the caller then drops them. Left there, they would be
    // taken for commands and text.
    Bytes data = pcl5_read_data(context, count);
    if (data.size() < size_t(count))
        return std::nullopt;
    return data;
}

} // namespace

void pcl5_select_initial_fonts(PCL5Context& context) {
    FontCriteria font;
    font.wanted.pitch = limitPitch(context.config.pitch);
    font.wanted.height = limitHeight(context.config.pointSize);
    font.wanted.symbolSet = context.config.symbolSet;
    context.fonts.wantInternalFont(font.wanted, context.config.fontNumber);
    context.fonts.selectFontByAttributes(font);
    font.stability = FontCriteria::eStability::none;
    // One selection serves both fonts. They differ once a command changes one of them.
    context.mpe().font_info.fonts = {font, font};
}

void pcl5_delete_temporary_fonts(PCL5Context& context) {
    context.fonts.fontControl(eResourceControl::deleteTemporary, {});
    context.fonts.symbolSetControl(eResourceControl::deleteTemporary, 0);
    context.fontAliases.clear();
}

void pcl5_designate_symbol_set(PCL5Context& context, eFont which, const PCL5Parameter& parameter) {
    // A higher number leaves the font's symbol set as it was. The number 8 with the letter U names
    // the set 8U.
    constexpr int32_t highestNumber = 1023;
    const PCL5ParamValue& value = parameter.value;
    if (!value.hasPoint && value.sign <= 0 && value.getMagnitude() <= highestNumber)
        pcl5_set_font_symbol_set(context, context.mpe().font_info, symbolSetValue(value.integer, parameter.letter),
                                 which);
}

template<eFont which> void PCL5FontCommands<which>::spacing(PCL5Context& context, const PCL5ParamValue& value) {
    // Going by the magnitude lets -1 work like 1. Larger values are ignored, not limited.
    if (value.getMagnitude() <= 1)
        pcl5_set_font_spacing(context, context.mpe().font_info, value.integer != 0, which);
}

template<eFont which> void PCL5FontCommands<which>::pitch(PCL5Context& context, const PCL5ParamValue& value) {
    pcl5_set_font_pitch(context, context.mpe().font_info, limitPitch(value.real), which);
}

template<eFont which> void PCL5FontCommands<which>::height(PCL5Context& context, const PCL5ParamValue& value) {
    pcl5_set_font_height(context, context.mpe().font_info, limitHeight(value.real), which);
}

template<eFont which> void PCL5FontCommands<which>::style(PCL5Context& context, const PCL5ParamValue& value) {
    pcl5_set_font_style(context, context.mpe().font_info, value.getLimitedMagnitude(), which);
}

template<eFont which> void PCL5FontCommands<which>::weight(PCL5Context& context, const PCL5ParamValue& value) {
    // Font matching turns the weight into a bit number by adding 8, so it has to stay within -7 to
    // 7. A job that asks for 9 gets 7.
    pcl5_set_font_weight(context, context.mpe().font_info, std::clamp(value.integer, -7, 7), which);
}

template<eFont which> void PCL5FontCommands<which>::typeface(PCL5Context& context, const PCL5ParamValue& value) {
    // Too large a number is limited, not ignored: 70000 becomes 65535.
    pcl5_set_font_typeface(context, context.mpe().font_info, std::min<int32_t>(value.getMagnitude(), UINT16_MAX),
                           which);
}

template<eFont which> void PCL5FontCommands<which>::byId(PCL5Context& context, const PCL5ParamValue& value) {
    // The sign is dropped, so -5 selects font 5, whereas pcl5_set_font_id ignores negative
    // numbers.
    if (value.getMagnitude() <= maxValue)
        pcl5_select_font_by_id(context, context.mpe().font_info, FontKey::fromNumber(value.getMagnitude()), which);
}

template<eFont which> void PCL5FontCommands<which>::byDefault(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t defaultFont = 3;
    if (value.integer == defaultFont)
        pcl5_select_default_font(context, context.mpe().font_info, which);
}

// The header declares these two instances extern, and the members are defined only here, so
// without these lines the command table's references wouldn't link.
template struct PCL5FontCommands<eFont::primary>;
template struct PCL5FontCommands<eFont::secondary>;

void pcl5_set_pitch_mode(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr std::pair<int32_t, double> pitchModes[] = {{0, 10}, {2, 16.66}, {4, 12}};
    // The command names no font, so both get the pitch. A mode that isn't in the table changes
    // nothing.
    for (const auto& [mode, pitch] : pitchModes)
        if (mode == value.integer)
            for (const eFont which : {eFont::primary, eFont::secondary})
                pcl5_set_font_pitch(context, context.mpe().font_info, pitch, which);
}

void pcl5_set_font_id(PCL5Context& context, const PCL5ParamValue& value) {
    // An ID out of range leaves the former one in force, and later downloads go to that.
    if (value.integer >= 0 && value.integer <= maxValue)
        context.mpe().font_management.fontId = FontKey::fromNumber(value.integer);
}

void pcl5_set_character_code(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.integer >= 0 && value.integer <= UINT16_MAX)
        context.mpe().font_management.characterCode = uint16_t(value.integer);
}

void pcl5_font_control(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t deleteCharacter = 3, copyActiveFont = 6;
    const FontManagement& current = context.mpe().font_management;
    // The shared operations are tried first. Only the two that fonts have besides them are
    // compared by number, and what remains is refused.
    if (const std::optional<eResourceControl> operation = toResourceControl(value.integer))
        context.fonts.fontControl(*operation, current.fontId);
    else if (value.integer == deleteCharacter)
        context.fonts.deleteCharacter(current.fontId, current.characterCode);
    else if (value.integer == copyActiveFont)
        context.fonts.copyFontAsSoftFont(pcl5_get_current_font(context, context.mpe().font_info).font, current.fontId);
    else
        pcl5_refuse(context, "Invalid font control command");
}

void pcl5_download_font_header(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr size_t shortestHeader = 64;
    const std::optional<Bytes> header = readDownload(context, value.getMagnitude());
    if (!header || header->empty())
        return;
    // An empty header is passed over silently, while one of 1 to 63 bytes is reported as a lost
    // font.
    if (header->size() >= shortestHeader)
        context.fonts.downloadFontHeader(context.mpe().font_management.fontId, *header);
    else
        DIZ::reportLoss(lostSoftFont);
}

// A further block begins with the format and a mark of continuation, which aren't part of the character.
void pcl5_download_character(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr size_t continuationHeaderSize = 2;
    std::optional<Bytes>& character = context.state.characterDownload;
    std::optional<Bytes> block = readDownload(context, std::min<int32_t>(value.getMagnitude(), UINT16_MAX));
    if (!block) {
        // The job has ended within a block, so the blocks gathered before it are dropped, too. The
        // character would be incomplete.
        character.reset();
    } else if (!character && !block->empty()) {
        // The first block is kept whole, with its own format and continuation bytes, because the
        // face checks them. Later blocks lose theirs: blocks of 100 and 32 bytes make a character
        // of 130.
        character = std::move(block);
    } else if (block->size() > continuationHeaderSize) {
        // A refused block leaves the gathered ones in place, so the character can still be
        // finished without it.
        if ((*block)[1] != 1)
            return pcl5_refuse(context, "We were expecting a character continuation block.");
        character->insert(character->end(), block->begin() + continuationHeaderSize, block->end());
    }
}

void pcl5_finish_character_download(PCL5Context& context) {
    if (!context.state.characterDownload)
        return;
    // The ID and the code are read now, not when the blocks arrived. This has to run before a
    // command changes either of them, or the character would go to the wrong place.
    const FontManagement& current = context.mpe().font_management;
    context.fonts.downloadCharacter(current.fontId, current.characterCode, *context.state.characterDownload);
    // Without this the next character's first block would be taken for a continuation of this one.
    context.state.characterDownload.reset();
}

void pcl5_set_symbol_set_id(PCL5Context& context, const PCL5ParamValue& value) {
    if (value.integer >= 0 && value.integer <= maxValue)
        context.mpe().font_management.symbolSetId = value.integer;
}

void pcl5_symbol_set_control(PCL5Context& context, const PCL5ParamValue& value) {
    const std::optional<eResourceControl> operation = toResourceControl(value.integer);
    if (!operation)
        return;
    // Selected fonts may use a set that is about to go. The comparison relies on the deletions
    // having the lowest numbers; making a set temporary or permanent doesn't change its
    // characters.
    if (*operation <= eResourceControl::deleteOne)
        pcl5_invalidate_fonts(context, nullptr);
    context.fonts.symbolSetControl(*operation, context.mpe().font_management.symbolSetId);
}

void pcl5_define_symbol_set(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr size_t shortestDefinition = 18;
    const std::optional<Bytes> definition = readDownload(context, value.getLimitedMagnitude());
    if (!definition || definition->size() < shortestDefinition)
        return;
    context.fonts.defineSymbolSet(context.mpe().font_management.symbolSetId, *definition);
    // Fonts that were selected earlier may use the former definition under this ID, or have been
    // chosen for want of one.
    pcl5_invalidate_fonts(context, nullptr);
}

} // namespace DrunVexa::pcl5
