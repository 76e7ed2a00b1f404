// Fonts that are made at run time of the outlines of others, to look like fonts that are missing.
#pragma once

#include "rip/fonts/description.h"
#include "rip/fonts/program.h"

#include <cstdint>
#include <string_view>

namespace rip {

enum class letter_case : uint8_t { normal, all_capitals, small_capitals };

struct font_change {
    int thicker_stems = 0, thicker_bars = 0; // These are in thousandths of the em; negative values make thinner.
    float slant = 0;                         // The slant is the tangent of its angle.
    letter_case letters = letter_case::normal;
    int capital_percent = 100, small_percent = 100; // These scale the heights of A to Z, and of all other glyphs.

    bool operator==(const font_change&) const = default;
};

// Returns the master with changed outlines. The glyph numbers stay, and so do the advances, except where capitals take
// the places of small letters. The result is a CFF program, so devices can embed it. It is borrowed, and made once for
// each change. The master itself is returned when there is nothing to change or the change can't be made.
face_program* emulated_font(rip_context* ctx, face_program& master, const font_change& change);

// A fitted program holds some glyphs of a substitute as a written document needs them: with the widths of the missing
// font, and stretched to fill them. They are charstrings in thousandths of the em, numbered as they are added.
class fitted_program final : public glyph_program {
public:
    fitted_program(rip_context* ctx, face_program& master);

    // Returns the new glyph's number. Without `glyph` the new one is blank. The width is in ems.
    uint32_t add(std::optional<uint32_t> glyph, float width, float stretch);
    bool is_stretched(uint32_t glyph) const { return glyph >= glyphs.size() || glyphs[glyph].stretch != 1; }
    // Returns the width that the substitute itself gives the glyph, in ems, or nothing if the glyph was stretched.
    std::optional<float> unstretched_width(uint32_t glyph) const;

    bool draw(rip_context* ctx, uint32_t glyph, outline_builder& out, device_point& advance) override;
    float units_per_em() const override;
    program_kind kind() const override { return program_kind::charstrings; }
    const program_description* describe(rip_context*) override { return &description; }
    bool export_glyph(rip_context* ctx, uint32_t glyph, exported_glyph& out, std::optional<float> width = {}) override;

private:
    struct fitted_glyph {
        std::optional<uint32_t> source;
        float width, stretch;
    };
    glyph_shape shape_of(const fitted_glyph& glyph);

    const held_face master;
    program_description description;
    bool keeps_hints; // True when the master's own charstrings fit the description.
    std::vector<fitted_glyph> glyphs{{std::nullopt, 0, 1}};
};

// Returns the stem width that the end of a font's name suggests, in thousandths of the em, or 0 if it suggests none.
int stem_width_of_name(std::string_view name);

} // namespace rip
