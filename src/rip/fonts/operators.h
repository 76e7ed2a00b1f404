// What the operators of this folder share.
#pragma once

#include "rip/fonts/entries.h"
#include "rip/fonts/textrun.h"
#include "rip/graphics/operators.h"
#include "rip/kernel/losses.h"

namespace rip {

inline constexpr rip_loss loss_damaged_glyphs{"font is damaged; some of its characters could not be drawn",
                                              "fonts are damaged; some of their characters could not be drawn"};

extern const operator_row font_operators[], show_operators[], cmap_operators[], cff_set_operators[],
    sfnt_set_operators[], bitmap_font_operators[], master_operators[];

// Does what definefont does, and enters the dictionary in the font directory under the key.
rip_status font_define(rip_context* ctx, ps_value key, ps_dict* dict);
// Gives a dictionary the FID of the font at this matrix, and makes it read-only.
rip_status font_attach(rip_context* ctx, ps_dict* dict, font_record* record, const rip_matrix& matrix);
// Does what makefont does, and gives the same dictionary each time. Returns a new reference, or an error.
ps_value font_transformed(rip_context* ctx, ps_dict* dict, const rip_matrix& m);
// Makes a defined font the current one.
rip_status font_set_current(rip_context* ctx, ps_dict* dict);

// Appends the characters that a string has in a font, under the current CTM.
rip_status text_decode(rip_context* ctx, ps_dict* font, std::span<const uint8_t> text, std::vector<text_code>& codes);
// Appends one glyph by its name or CID. In base fonts an integer is a character code.
rip_status text_select(rip_context* ctx, ps_dict* font, ps_value selector, std::vector<text_code>& codes);

} // namespace rip
