// Palettes and the foreground colour. Raster images and colour patterns index the active palette, and its entries are
// the pens of HP-GL/2.
#pragma once

#include "drunvexa/pcl5in/device/color.h"
#include "drunvexa/pcl5in/handler.h"

#include <map>

namespace DrunVexa::pcl5 {

// Says how raster rows give their pixels. The first four values are those of the Configure Image Data command.
enum class ePixelEncoding : uint8_t { indexedByPlane, indexedByPixel, directByPlane, directByPixel, monochrome };

inline constexpr double defaultPenWidth = 0.35; // millimetres

struct ColorPalette {
    // Only the entries of a configured palette can be changed.
    enum class eType : uint8_t { blackAndWhite, simple, configured };

    // These create palettes with the default colours and pen widths.
    static ColorPalette create(eType type, eColorSpace space, ePixelEncoding encoding, uint32_t bitsPerIndex);
    static ColorPalette createSimple(eColorSpace space);
    static ColorPalette createForHpgl2(uint32_t bitsPerIndex);
    // Inkjets have a plane for black before those of cyan, magenta and yellow.
    static ColorPalette createForFourInks();

    eType type;
    ePixelEncoding encoding;
    uint32_t bitsPerIndex; // This is 1 to 8. There are as many entries as this many bits can count.
    Pcl5ColorTable colors;
    std::vector<double> pen_widths;
};

// All environments share this state.
struct ColorState {
    ColorPalette& getActive() { return store.at(activeId); }

    std::map<int32_t, ColorPalette> store{{0, ColorPalette::createSimple(eColorSpace::k)}};
    int32_t activeId = 0;
    std::vector<ColorPalette> stack;
    std::array<double, 3> componentMaxima{255, 255, 255};
    std::array<double, 3> componentValues{}; // The next entry that is assigned gets these.
};

struct ColorInfo {
    int32_t paletteControlId = 0;
    Pcl5Color foreground;
    // These fields keep the active palette while a macro's environment lies over this one.
    int32_t savedPaletteId = 0;
    std::optional<ColorPalette> savedPalette;
};

// Replaces the active palette by a simple one: black and white for K, and otherwise the eight primaries.
void pcl5_palette_set_simple(PCL5Context& context, eColorSpace space);
void pcl5_palette_save(PCL5Context& context);
void pcl5_palette_restore(PCL5Context& context);

void pcl5_store_color_component(PCL5Context& context, size_t component, const PCL5ParamValue& value);
template<size_t component> void pcl5_set_color_component(PCL5Context& context, const PCL5ParamValue& value) {
    pcl5_store_color_component(context, component, value);
}

PCL5Handler pcl5_assign_color_index;
PCL5Handler pcl5_set_foreground_color;
PCL5Handler pcl5_set_simple_color;
PCL5Handler pcl5_configure_image_data;
PCL5Handler pcl5_select_palette;
PCL5Handler pcl5_push_or_pop_palette;
PCL5Handler pcl5_set_palette_control_id;
PCL5Handler pcl5_palette_control;

} // namespace DrunVexa::pcl5
