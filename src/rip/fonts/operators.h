// Between the operators of this folder.
#pragma once

#include "rip/fonts/font.h"
#include "rip/graphics/operators.h"

namespace rip {

extern const operator_row font_operators[], show_operators[], font_set_operators[];

// What definefont does; the dictionary is entered in the directory under the key.
rip_status font_define(rip_context* ctx, ps_value key, ps_dict* dict);
// A defined font through a matrix: a new dictionary; the caller's reference, or an error.
ps_value font_transformed(rip_context* ctx, ps_dict* dict, const rip_matrix& m);
// Makes a defined font the current one.
rip_status font_set_current(rip_context* ctx, ps_dict* dict);

// One character of a string that is shown.
struct text_code {
    ps_dict* font;      // that has it: the current one, or a descendant of it. Held by the current one
    rip_matrix matrix;  // from its glyph space to device space, without translation
    ps_value selector;  // the glyph's name, CID or code
    ps_value procedure; // that draws it, or 0
    uint32_t glyph;     // of the font's program
    int32_t code;
    bool vertical;
};
// With a font for the whole string, or glyphshow's selector.
rip_status text_decode(rip_context* ctx, ps_dict* font, std::span<const uint8_t> text, std::vector<text_code>& codes);
rip_status text_select(rip_context* ctx, ps_dict* font, ps_value selector, std::vector<text_code>& codes);

// Stores and gives up the reference to the value, also when it fails.
inline rip_status put_new(rip_context* ctx, ps_dict* dict, ps_value key, ps_value value) {
    if (value.is_error() || (!value && value.is_status()))
        return value.is_error() ? value.status() : rip_status::VMerror;
    const rip_status status = ps_dict_put(ctx, dict, key, value);
    if (failed(status))
        ps_unref(ctx, value);
    return status;
}

} // namespace rip
