/*
 * Keeps the colour palettes: a store by ID with one active, a stack for push and pop, and a saved
 * copy in the environment. Simple colour commands and image data headers replace the active
 * palette under its ID, while selecting changes which ID is active. Colours are entered in steps:
 * component values are collected first, then assigning an index scales them by the component
 * maxima and writes them into the active palette. The maxima come from the image data header, so
 * that has to precede the components it applies to. Simple palettes can't be edited this way.
 */
#include "drunvexa/pcl5in/palettes.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/dispatch.h"

#include "controller/losses.h"

namespace DrunVexa::pcl5 {

namespace {

constexpr size_t paletteStackDepth = 4096;

// Default colours have each component on or off: bit 0 is the first component.
constexpr uint8_t allOff = 0, allOn = 7;

// Returns one byte per palette index, with a bit for each component. Two bits per index give 0, 1,
// 2 and 7: black, red, green and white in RGB, but white, cyan, magenta and black in CMY. Beyond
// eight entries, the rest is black.
Bytes getDefaultColors(eColorSpace space, uint32_t bitsPerIndex) {
    const uint8_t black = space == eColorSpace::cmy ? allOn : allOff;
    if (bitsPerIndex == 1)
        return {uint8_t(allOn - black), black};
    if (bitsPerIndex == 2)
        return {allOff, 1, 2, allOn};
    Bytes colors{0, 1, 2, 3, 4, 5, 6, 7};
    colors.resize(size_t{1} << bitsPerIndex, black);
    return colors;
}

// Spreads each colour's bits over full bytes: with three components, 5 becomes 255, 0, 255.
Bytes toEntries(const Bytes& colors, eColorSpace space) {
    Bytes entries;
    for (const uint8_t color : colors)
        for (size_t component = 0; component < componentsOf(space); ++component)
            entries.push_back(color >> component & 1 ? 255 : 0);
    return entries;
}

// The first bytes of the command that configures image data.
struct ImageDataHeader {
    enum : uint8_t { deviceRGB, deviceCMY, colorimetricRGB };

    // Tests what the encoding needs from the header. For indexes by pixel, a whole number of them
    // must fill a byte, so 1, 2, 4 and 8 bits pass. 0 passes too, is tested first to avoid a
    // modulo by zero, and later counts as 1.
    bool isValid() const {
        const auto allPrimariesHave = [&](int bits) { return std::ranges::count(bitsPerPrimary, bits) == 3; };
        if (space > colorimetricRGB)
            return false;
        switch (encoding) {
        case ePixelEncoding::indexedByPlane:
            return bitsPerIndex <= 8;
        case ePixelEncoding::indexedByPixel:
            return bitsPerIndex == 0 || 8 % bitsPerIndex == 0;
        case ePixelEncoding::directByPlane:
            return allPrimariesHave(1);
        case ePixelEncoding::directByPixel:
            return allPrimariesHave(8);
        default:
            return false;
        }
    }

    uint8_t space;
    ePixelEncoding encoding;
    uint8_t bitsPerIndex;
    std::array<uint8_t, 3> bitsPerPrimary;
};

// Returns false if the command is refused.
bool configurePalette(PCL5Context& context, const ImageDataHeader& header) {
    // Direct pixels get a palette of 256 entries, whatever index size the header names.
    const uint32_t bits =
        header.encoding == ePixelEncoding::directByPixel ? 8 : std::max<uint32_t>(header.bitsPerIndex, 1);
    // Only the direct encoding by plane can get here with more than 8 bits, as isValid doesn't
    // look at its index size.
    if (bits > 8) {
        pcl5_refuse(context, "Invalid bits_per_index");
        return false;
    }
    const eColorSpace space = header.space == ImageDataHeader::deviceCMY ? eColorSpace::cmy : eColorSpace::rgb;
    context.state.color_state.getActive() =
        ColorPalette::create(ColorPalette::eType::configured, space, header.encoding, bits);
    return true;
}

// After a deletion, the active ID must name a stored palette again, so a black and white one is
// put at ID 0 and selected.
void activateDefaultPalette(ColorState& colors) {
    colors.store.insert_or_assign(0, ColorPalette::createSimple(eColorSpace::k));
    colors.activeId = 0;
}

} // namespace

// Colours and pen widths both get 2 to the power of bitsPerIndex entries, so that one index serves
// for both.
ColorPalette ColorPalette::create(eType type, eColorSpace space, ePixelEncoding encoding, uint32_t bitsPerIndex) {
    return {type,
            encoding,
            bitsPerIndex,
            {space, toEntries(getDefaultColors(space, bitsPerIndex), space)},
            std::vector(size_t{1} << bitsPerIndex, defaultPenWidth)};
}

ColorPalette ColorPalette::createSimple(eColorSpace space) {
    if (space == eColorSpace::k)
        return create(eType::blackAndWhite, space, ePixelEncoding::monochrome, 1);
    return create(eType::simple, space, ePixelEncoding::indexedByPlane, 3);
}

ColorPalette ColorPalette::createForHpgl2(uint32_t bitsPerIndex) {
    ColorPalette palette = create(eType::configured, eColorSpace::rgb, ePixelEncoding::monochrome, bitsPerIndex);
    // White, black, red, green, yellow, blue, magenta and cyan; further pens are black.
    Bytes pens{allOn, allOff, 1, 2, 3, 4, 5, 6};
    // This also shortens the list: one bit per index leaves just white and black.
    pens.resize(size_t{1} << bitsPerIndex, allOff);
    palette.colors = {eColorSpace::rgb, toEntries(pens, eColorSpace::rgb), true};
    return palette;
}

// The lowest bit of an index is the black ink, and the three above it are cyan, magenta and
// yellow. Index 6 is therefore colour 3, cyan with magenta, while index 7 is black, as is any
// other odd index.
ColorPalette ColorPalette::createForFourInks() {
    ColorPalette palette = create(eType::simple, eColorSpace::cmy, ePixelEncoding::indexedByPlane, 4);
    Bytes inks;
    for (uint8_t colors = 0; colors <= allOn; ++colors)
        inks.insert(inks.end(), {colors, allOn});
    palette.colors.entries = toEntries(inks, eColorSpace::cmy);
    return palette;
}

void pcl5_palette_set_simple(PCL5Context& context, eColorSpace space) {
    ColorState& colors = context.state.color_state;
    colors.store.insert_or_assign(colors.activeId, ColorPalette::createSimple(space));
}

// The copy keeps later changes to the active palette out of the saved one.
void pcl5_palette_save(PCL5Context& context) {
    ColorInfo& info = context.mpe().color_info;
    info.savedPaletteId = context.state.color_state.activeId;
    info.savedPalette = context.state.color_state.getActive();
}

// Needs a pcl5_palette_save before it, since value() throws when nothing is saved. The exchange
// empties the saved palette, so one save serves one restore. The palette returns under its old ID
// and replaces what is stored there, while the other stored palettes stay as they are.
void pcl5_palette_restore(PCL5Context& context) {
    ColorInfo& info = context.mpe().color_info;
    ColorState& colors = context.state.color_state;
    colors.activeId = info.savedPaletteId;
    colors.store.insert_or_assign(colors.activeId, std::exchange(info.savedPalette, std::nullopt).value());
}

// The value waits here, rounded to four decimals, until an index is assigned. The caller must pass
// a component that the array has.
void pcl5_store_color_component(PCL5Context& context, size_t component, const PCL5ParamValue& value) {
    context.state.color_state.componentValues[component] = pcl5_round_to_ndp(value.getLimitedReal(), 4);
}

void pcl5_assign_color_index(PCL5Context& context, const PCL5ParamValue& value) {
    ColorState& colors = context.state.color_state;
    if (colors.getActive().type != ColorPalette::eType::configured)
        return;
    Pcl5ColorTable& table = colors.getActive().colors;
    if (value.integer >= 0 && size_t(value.integer) < table.size())
        for (size_t i = 0; i < 3; ++i) {
            const double maximum = colors.componentMaxima[i];
            // Scales the component to a byte, rounding to the nearest: with a maximum of 15, a
            // value of 5 becomes 85. The factor 3 holds because configured palettes are RGB or
            // CMY.
            table.entries[3 * size_t(value.integer) + i] =
                uint8_t(std::clamp(colors.componentValues[i], 0.0, maximum) * 255 / maximum + 0.5);
        }
    // The components go back to 0 even if the index was out of range, so they don't leak into the
    // next assignment.
    colors.componentValues = {};
}

void pcl5_set_foreground_color(PCL5Context& context, const PCL5ParamValue& value) {
    const Pcl5ColorTable& table = context.state.color_state.getActive().colors;
    // Negative indexes become 0 before the cast, which would turn them into huge numbers.
    context.mpe().color_info.foreground = table.getColor(table.wrap(size_t(std::clamp(value.integer, 0, maxValue))));
}

void pcl5_set_simple_color(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr DIZ::CLossKind unknownPalette{"palette of inkjets is unknown; its images lack their colours",
                                            "palettes of inkjets are unknown; their images lack their colours"};
    constexpr int32_t fourInks = -4;
    ColorState& colors = context.state.color_state;
    // 1 selects black and white, 3 RGB, -3 CMY and -4 the four inks. Other values of larger
    // magnitude are reported and leave the palette alone; 0, -1, 2 and -2 do nothing.
    if (value.integer == 1)
        pcl5_palette_set_simple(context, eColorSpace::k);
    else if (value.getMagnitude() == 3)
        pcl5_palette_set_simple(context, value.integer > 0 ? eColorSpace::rgb : eColorSpace::cmy);
    else if (value.integer == fourInks)
        colors.store.insert_or_assign(colors.activeId, ColorPalette::createForFourInks());
    else if (value.getMagnitude() > 3)
        DIZ::reportLoss(unknownPalette, std::to_string(value.integer));
}

// The long form's black and white references aren't used: the ranges follow from the bits of the primaries.
void pcl5_configure_image_data(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t headerSize = 6;
    const Bytes bytes = pcl5_read_data(context, std::min(value.getMagnitude(), headerSize));
    if (bytes.size() < headerSize)
        return;
    // The rest of the long form is skipped before the header is checked, so that even a refused
    // command doesn't leave its data to be read as commands.
    context.input->skip(value.getMagnitude() - headerSize);
    const ImageDataHeader header{bytes[0], ePixelEncoding(bytes[1]), bytes[2], {bytes[3], bytes[4], bytes[5]}};
    if (!header.isValid())
        return;
    ColorState& colors = context.state.color_state;
    // For this combination the palette stays as it is, and just the maxima below change.
    const bool keepsPalette =
        header.space == ImageDataHeader::colorimetricRGB && header.encoding == ePixelEncoding::directByPlane;
    if (!keepsPalette && !configurePalette(context, header))
        return;
    for (size_t i = 0; i < 3; ++i) {
        // 0 bits count as 8 and more than 15 as 15, so a maximum lies between 1 and 32767. For
        // example, 4 bits give 15.
        const int bits = header.bitsPerPrimary[i] == 0 ? 8 : std::min<int>(header.bitsPerPrimary[i], 15);
        colors.componentMaxima[i] = (1 << bits) - 1;
    }
}

void pcl5_select_palette(PCL5Context& context, const PCL5ParamValue& value) {
    ColorState& colors = context.state.color_state;
    // An ID without a stored palette is ignored, which keeps the active ID valid.
    if (colors.store.contains(value.getLimitedMagnitude()))
        colors.activeId = value.getLimitedMagnitude();
}

void pcl5_push_or_pop_palette(PCL5Context& context, const PCL5ParamValue& value) {
    constexpr int32_t push = 0, pop = 1;
    ColorState& colors = context.state.color_state;
    if (value.getMagnitude() == push) {
        // Jobs that push without popping must not run out of memory; they won't miss the oldest.
        if (colors.stack.size() == paletteStackDepth)
            colors.stack.erase(colors.stack.begin(), colors.stack.begin() + paletteStackDepth / 2);
        colors.stack.push_back(colors.getActive());
    } else if (value.getMagnitude() == pop && !colors.stack.empty()) {
        // The popped palette overwrites the active one, and the active ID stays the same. With an
        // empty stack, a pop does nothing.
        colors.getActive() = std::move(colors.stack.back());
        colors.stack.pop_back();
    }
}

void pcl5_set_palette_control_id(PCL5Context& context, const PCL5ParamValue& value) {
    context.mpe().color_info.paletteControlId = value.getLimitedMagnitude();
}

// Deleting and copying take their ID from the last pcl5_set_palette_control_id, not from the
// active palette. Deleting all palettes leaves the stack untouched, so pushed ones can still be
// popped.
void pcl5_palette_control(PCL5Context& context, const PCL5ParamValue& value) {
    enum : int32_t { deleteAll = 0, clearStack = 1, deleteOne = 2, copyActive = 6 };
    ColorState& colors = context.state.color_state;
    const int32_t id = context.mpe().color_info.paletteControlId;
    switch (value.integer) {
    case deleteAll:
        colors.store.clear();
        activateDefaultPalette(colors);
        break;
    case clearStack:
        colors.stack.clear();
        break;
    case deleteOne:
        colors.store.erase(id);
        // Deleting another palette than the active one doesn't change the selection.
        if (id == colors.activeId)
            activateDefaultPalette(colors);
        break;
    case copyActive:
        // The active palette lies in the same store, so a separate copy is made before the store
        // changes.
        colors.store.insert_or_assign(id, ColorPalette(colors.getActive()));
        break;
    default:
        break;
    }
}

} // namespace DrunVexa::pcl5
