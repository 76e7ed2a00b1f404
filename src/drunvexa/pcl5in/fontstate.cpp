/*
 * Keeps the fonts of PCL text and of labels in step with what commands ask for. Setters store a
 * characteristic and clear the font's valid flag, and pcl5_get_current_font or
 * pcl5_revalidate_fonts later selects by all that was noted. The stability of a font tells how it
 * was selected, and so whether a repeated value or a new size selects anew. Each change that can
 * touch the active PCL font also drops the page's HMI.
 */
#include "drunvexa/pcl5in/fontstate.h"

#include "drunvexa/pcl5in/context.h"
#include "drunvexa/pcl5in/hpgl2/labelfont.h"

namespace DrunVexa::pcl5 {

namespace {

using eStability = FontCriteria::eStability;

// The state is compared by address, so label fonts and the font that isn't active leave the page's
// HMI alone.
void invalidateHmi(PCL5Context& context, const FontState& state, eFont which) {
    if (&state == &context.mpe().font_info && which == state.active)
        context.page().hmi.reset();
}

// A value that is only repeated selects anew, too, unless characteristics have selected the font.
template<class T>
void setCharacteristic(PCL5Context& context, FontState& state, eFont which, T FontCharacteristics::*field, T value) {
    FontCriteria& font = state.get(which);
    // The exchange stands first, so the value is stored even where the stability alone would
    // decide.
    if (std::exchange(font.wanted.*field, value) != value || font.stability != eStability::byCharacteristics)
        font.valid = false;
    invalidateHmi(context, state, which);
}

// A font marked for selection doesn't count, as its present face is about to be replaced.
bool isScalableById(const FontCriteria& font) {
    return font.valid && font.stability == eStability::byId && !font.fontInfo.getFace().isBitmap();
}

// The size goes in quarter points, the HMI doesn't.
void resize(FontInfo& font, double size) {
    // With a width of 0.6 and a size of 10.1, both within the limits, the HMI becomes 6.06 and the
    // size 10.
    size = std::clamp(size, smallestFontSize, largestFontSize);
    font.hmi = font.getFace().width * size;
    font.size = std::round(size * 4) / 4;
}

void checkSelectedFont(PCL5Context& context, const FontCriteria& font) {
    if (font.valid && font.fontInfo.symbolset_type > eSymbolSetType::everyCode)
        pcl5_refuse(context, "Unexpected symbolset_type");
}

void selectFontByAttributes(PCL5Context& context, FontCriteria& font) {
    context.fonts.selectFontByAttributes(font);
    checkSelectedFont(context, font);
}

// Reaches environments besides the current one, so that none keeps a font that has to be given up.
template<class F> void forEachFont(PCL5Context& context, F&& visit) {
    for (PCL5PrintEnvironment& environment : context.state.environments)
        for (FontState* state : {&environment.font_info, &environment.label_font_info})
            for (FontCriteria& font : state->fonts)
                visit(font);
}

} // namespace

// The reference points into the state, so a later selection or resize changes what the caller
// sees. The HMI is dropped only if a selection took place.
const FontInfo& pcl5_get_current_font(PCL5Context& context, FontState& state) {
    FontCriteria& font = state.get(state.active);
    if (!font.valid) {
        selectFontByAttributes(context, font);
        invalidateHmi(context, state, state.active);
    }
    return font.fontInfo;
}

void pcl5_set_active_font(PCL5Context& context, FontState& state, eFont which) {
    if (std::exchange(state.active, which) == which)
        return;
    // Works only after state.active has its new value, because invalidateHmi compares the two.
    invalidateHmi(context, state, which);
    context.state.text_run_state.devicePrepared = false;
}

void pcl5_set_font_symbol_set(PCL5Context& context, FontState& state, int32_t value, eFont which) {
    setCharacteristic(context, state, which, &FontCharacteristics::symbolSet, value);
}

void pcl5_set_font_spacing(PCL5Context& context, FontState& state, bool proportional, eFont which) {
    setCharacteristic(context, state, which, &FontCharacteristics::proportional, proportional);
}

void pcl5_set_font_style(PCL5Context& context, FontState& state, int32_t style, eFont which) {
    setCharacteristic(context, state, which, &FontCharacteristics::style, style);
}

void pcl5_set_font_weight(PCL5Context& context, FontState& state, int32_t weight, eFont which) {
    setCharacteristic(context, state, which, &FontCharacteristics::strokeWeight, weight);
}

void pcl5_set_font_typeface(PCL5Context& context, FontState& state, int32_t typeface, eFont which) {
    setCharacteristic(context, state, which, &FontCharacteristics::typeface, typeface);
}

// For a scalable font selected by its ID, only a fixed pitch font changes its size. A proportional
// one just has the pitch noted.
void pcl5_set_font_pitch(PCL5Context& context, FontState& state, double pitch, eFont which) {
    FontCriteria& font = state.get(which);
    if (!isScalableById(font)) {
        setCharacteristic(context, state, which, &FontCharacteristics::pitch, pitch);
    } else if (std::exchange(font.wanted.pitch, pitch) != pitch && font.fontInfo.isFixedPitch()) {
        // A width of 0.6 and a pitch of 10 give 72 / 6 = 12 points, and so an HMI of 7.2, a tenth
        // of an inch.
        resize(font.fontInfo, 72 / (font.fontInfo.getFace().width * pitch));
        font.heightFromPitch = true;
        invalidateHmi(context, state, which);
    }
}

void pcl5_set_font_height(PCL5Context& context, FontState& state, double height, eFont which) {
    FontCriteria& font = state.get(which);
    // A size that came from a pitch isn't the noted height, so even an equal height counts as
    // another size. The height is only compared here, since setCharacteristic must still see the
    // old one.
    const bool hadOtherSize = std::exchange(font.heightFromPitch, false) || font.wanted.height != height;
    if (!isScalableById(font)) {
        setCharacteristic(context, state, which, &FontCharacteristics::height, height);
        return;
    }
    font.wanted.height = height;
    if (hadOtherSize && !font.fontInfo.isFixedPitch()) {
        resize(font.fontInfo, height);
        invalidateHmi(context, state, which);
    }
}

void pcl5_set_exclude_bitmap(PCL5Context& context, FontState& state, bool exclude, eFont which) {
    FontCriteria& font = state.get(which);
    if (std::exchange(font.wanted.exclude_bitmap, exclude) == exclude)
        return;
    // Once bitmaps are allowed, one of them may match better, so the font is selected anew. Once
    // they are excluded, only a bitmap font has to go.
    if (!exclude || (font.valid && font.fontInfo.getFace().isBitmap())) {
        font.valid = false;
        invalidateHmi(context, state, which);
    }
}

void pcl5_select_font_by_id(PCL5Context& context, FontState& state, const FontKey& key, eFont which) {
    const auto alias = context.fontAliases.find(key);
    // One step only: an alias that leads to another alias isn't followed further.
    context.fonts.selectFontById(state.get(which), alias == context.fontAliases.end() ? key : alias->second);
    checkSelectedFont(context, state.get(which));
    invalidateHmi(context, state, which);
}

void pcl5_select_default_font(PCL5Context& context, FontState& state, eFont which) {
    // Copies the criteria along with the selected font, and takes the primary font even where the
    // secondary one is set.
    state.get(which) = context.state.defaultEnvironment.font_info.get(eFont::primary);
    invalidateHmi(context, state, which);
}

void pcl5_revalidate_fonts(PCL5Context& context) {
    FontState& state = context.mpe().font_info;
    // The active font goes first and by this way, since the loop below doesn't drop the HMI.
    pcl5_get_current_font(context, state);
    for (FontCriteria& font : state.fonts)
        if (!font.valid)
            selectFontByAttributes(context, font);
    // Label fonts that ask for the stroke font stay unselected.
    for (FontCriteria& font : context.mpe().label_font_info.fonts)
        if (!font.valid && !hpgl2::asksForStrokeFont(font.wanted))
            selectFontByAttributes(context, font);
}

void pcl5_invalidate_fonts(PCL5Context& context, const IPcl5UnderlyingFont* face) {
    forEachFont(context, [face](FontCriteria& font) {
        if (!face || font.fontInfo.font.face.get() == face) {
            font.valid = false;
            font.stability = eStability::none;
        }
    });
    // Done for all environments, matching face or not, as invalidateHmi would reach only the
    // current page.
    for (PCL5PrintEnvironment& environment : context.state.environments)
        environment.page_info.hmi.reset();
}

void pcl5_fonts_changed(PCL5Context& context, const IPcl5UnderlyingFont* deleted) {
    if (deleted) {
        pcl5_invalidate_fonts(context, deleted);
        return;
    }
    // A new font doesn't replace those in use, but it takes part in the next selection.
    pcl5_revalidate_fonts(context);
    // Comes last, to cover the fonts just selected as well. They stay valid, but even a repeated
    // characteristic now selects anew, and a font chosen by its ID no longer keeps its face when
    // the pitch or height is set.
    forEachFont(context, [](FontCriteria& font) { font.stability = eStability::none; });
}

} // namespace DrunVexa::pcl5
