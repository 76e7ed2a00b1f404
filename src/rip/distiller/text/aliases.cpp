// Fonts that stand for another one. A driver may send the glyphs of a TrueType font anew for a size, as pictures or as
// outlines, and say in that font's dictionary where they come from. Text in it is then written in the TrueType font:
//
//     /DistillerAlias /Serif     the font that has the glyphs; the job must have defined it, as a Type 42 font
//     /ReverseCMap <...>         a string that gives the code in that font for each code of this one; 0 is no code
//     /Page 2                    this font has the glyphs 512 to 767 of the other one, by their codes
//
// Without an alias, ReverseCMap gives the codes that the text had before the driver counted its glyphs anew.
#include "rip/distiller/text/fonts.h"

#include "rip/fonts/layout.h"
#include "rip/fonts/operators.h"
#include "rip/kernel/dict.h"

namespace rip {
namespace {

ps_dict* font_named(rip_context* ctx, ps_value given) {
    const std::string_view name = ps_is_string(given) ? given.as<ps_string>()->text() : ps_name_chars(ctx, given);
    for (const ps_value directory :
         {ps_value(ctx->font_directory), ps_dict_get(ctx->systemdict, "GlobalFontDirectory"_n)})
        if (ps_is_dict(directory))
            if (const ps_value found = dist_ps_get(ctx, directory.as<ps_dict>(), name); ps_is_dict(found))
                return found.as<ps_dict>();
    return nullptr;
}

// Returns null when the font has no alias, or one that can't be used.
ps_dict* aliased_font(rip_context* ctx, const ps_dict* font) {
    const ps_value name = dist_ps_get(ctx, font, "DistillerAlias");
    ps_dict* other = name.is_name() || ps_is_string(name) ? font_named(ctx, name) : nullptr;
    const font_instance* instance = font_of_dict(other);
    return other != font && instance && instance->record->type == font_type::truetype && instance->record->program
               ? other
               : nullptr;
}

int32_t code_in_alias(rip_context* ctx, const text_code& shown) {
    // These values of distNTfont tell that the codes are the other font's already.
    constexpr int32_t keeps_codes = 3, never_maps = 5;
    const ps_value kind = dist_ps_get(ctx, shown.font, "distNTfont");
    return kind == ps_value::of_int(keeps_codes) || kind == ps_value::of_int(never_maps)
               ? shown.code
               : dist_original_code(ctx, shown);
}

// The glyphs of a Type 42 font are known by their names.
ps_value name_of_glyph(const font_record& record, int64_t number) {
    if (ps_is_dict(record.char_strings))
        for (const dict_entry& entry : *record.char_strings.as<ps_dict>())
            if (entry.used() && entry.key.is_name() && entry.value == ps_value::of_int(number))
                return entry.key;
    return ps_no_value;
}

} // namespace

int32_t dist_original_code(rip_context* ctx, const text_code& shown) {
    const ps_value map = dist_ps_get(ctx, shown.font, "ReverseCMap");
    if (shown.code < 0 || !ps_is_string(map) || static_cast<size_t>(shown.code) >= map.as<ps_string>()->length)
        return shown.code;
    const uint8_t original = map.as<ps_string>()->bytes[shown.code];
    return original ? original : shown.code;
}

bool dist_alias_glyph(rip_context* ctx, const text_code& shown, const rip_matrix& em_to_device, text_glyph& glyph) {
    ps_dict* font = shown.code < 0 ? nullptr : aliased_font(ctx, shown.font);
    if (!font)
        return false;
    const font_record& record = *font_of_dict(font)->record;
    const int32_t code = code_in_alias(ctx, shown);
    const ps_value page = dist_ps_get(ctx, shown.font, "Page");
    const ps_value selector = page.is_int() && page.integer() > 0 ? name_of_glyph(record, 256 * page.integer() + code)
                                                                  : ps_value::of_int(code);
    std::vector<text_code> codes;
    if (selector == ps_no_value || failed(text_select(ctx, font, selector, codes)) || codes[0].procedure ||
        codes[0].notdef)
        return false;
    text_code& c = codes[0];
    const float em = record.program->units_per_em() * record.unit;
    c.matrix = {em_to_device.a / em, em_to_device.b / em, em_to_device.c / em, em_to_device.d / em, 0, 0};
    c.code = c.root_code = code;
    c.nbytes = 1;
    const glyph_layout layout = layout_of(ctx, c);
    const device_point origin{em_to_device.tx, em_to_device.ty};
    glyph = {c, layout, origin, origin, device_advance(c, layout)};
    return true;
}

std::vector<text_glyph> dist_alias_run(rip_context* ctx, std::span<const text_glyph> run) {
    std::vector<text_glyph> others;
    for (const text_glyph& shown : run) {
        text_glyph other;
        if (!dist_alias_glyph(ctx, shown, shown.em_to_device(), other))
            return {};
        other.pen = shown.pen;
        other.advance = shown.advance;
        others.push_back(other);
    }
    return others;
}

} // namespace rip
