// The primary and the secondary font of PCL text, or of HP-GL/2 labels. A command only notes what is wanted; the font
// is selected when text or a measure needs it.
#pragma once

#include "drunvexa/pcl5in/fonts/fontregistry.h"

namespace DrunVexa::pcl5 {

struct PCL5Context;

enum class eFont : uint8_t { primary, secondary };

struct FontState {
    FontCriteria& get(eFont which) { return fonts[size_t(which)]; }

    std::array<FontCriteria, 2> fonts;
    eFont active = eFont::primary;
};

// Holds the IDs that the next download or control command refers to.
struct FontManagement {
    FontKey fontId;
    uint16_t characterCode = 0;
    int32_t symbolSetId = 0;
};

// Whatever changes the active font of PCL text also gives the page that font's HMI.

// Returns the active font, and selects it first if need be.
const FontInfo& pcl5_get_current_font(PCL5Context& context, FontState& state);
void pcl5_set_active_font(PCL5Context& context, FontState& state, eFont which);

void pcl5_set_font_symbol_set(PCL5Context& context, FontState& state, int32_t value, eFont which);
void pcl5_set_font_spacing(PCL5Context& context, FontState& state, bool proportional, eFont which);
void pcl5_set_font_style(PCL5Context& context, FontState& state, int32_t style, eFont which);
void pcl5_set_font_weight(PCL5Context& context, FontState& state, int32_t weight, eFont which);
void pcl5_set_font_typeface(PCL5Context& context, FontState& state, int32_t typeface, eFont which);
// A scalable font that was selected by its ID stays, and takes its size from one of these two.
void pcl5_set_font_pitch(PCL5Context& context, FontState& state, double pitch, eFont which);
void pcl5_set_font_height(PCL5Context& context, FontState& state, double height, eFont which);
void pcl5_set_exclude_bitmap(PCL5Context& context, FontState& state, bool exclude, eFont which);

// The key may be an alias.
void pcl5_select_font_by_id(PCL5Context& context, FontState& state, const FontKey& key, eFont which);
void pcl5_select_default_font(PCL5Context& context, FontState& state, eFont which);

// Selects whichever font of PCL text or of labels isn't selected yet.
void pcl5_revalidate_fonts(PCL5Context& context);
// Marks the fonts of this face, in every environment, to be selected anew. With a null face it marks all fonts.
void pcl5_invalidate_fonts(PCL5Context& context, const IPcl5UnderlyingFont* face);
// The font registry calls this when its faces change.
void pcl5_fonts_changed(PCL5Context& context, const IPcl5UnderlyingFont* deleted);

} // namespace DrunVexa::pcl5
