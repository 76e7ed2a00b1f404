// Fonts that are made at run time of the outlines of others, to look like fonts that are missing.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

class face_program;
struct rip_context;

enum class letter_case : uint8_t { normal, all_capitals, small_capitals };

struct font_change {
    int thicker_stems = 0, thicker_bars = 0; // in thousandths of the em; negative: thinner
    float slant = 0;                         // the tangent of the angle
    letter_case letters = letter_case::normal;

    bool operator==(const font_change&) const = default;
};

// The master with other outlines under the same glyph numbers and with the same advances, except where capitals take
// the places of small letters. It is a CFF program, so devices can keep it. Borrowed, and made once for each change;
// the master itself when there is nothing to change or it can't be done.
face_program* emulated_font(rip_context* ctx, face_program& master, const font_change& change);

// The stem width that the end of a font's name tells of, in thousandths of the em. 0: it tells nothing.
int stem_width_of_name(std::string_view name);

} // namespace rip
