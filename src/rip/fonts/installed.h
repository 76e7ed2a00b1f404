// Fonts of the machine, and which of them stands for a font that a document names but doesn't hold.
#pragma once

#include <cmath>
#include <cstdint>
#include <string_view>

namespace rip {

class face_program;
struct ps_dict;
struct rip_context;

// Returns the font of this name in %font%, borrowed, or null if there is none.
face_program* installed_font(rip_context* ctx, std::string_view name);
// Returns the font for East Asian characters and others that the usual substitutes lack, borrowed, or null if there is
// none.
face_program* wide_font(rip_context* ctx);

// Forgets all programs but those of the engine's own font folders: the next job may have other fonts.
void forget_job_fonts(rip_context* ctx);

// True when the engine, the job or the host has a font program of this name, apart from a subset tag.
bool font_is_known(rip_context* ctx, std::string_view name);
// Returns the program of a Type 1, Type 2 or Type 42 font dictionary, borrowed, or null for any other font.
face_program* program_of_dictionary(rip_context* ctx, const ps_dict* font);

// What a PDF font descriptor tells. Numbers that it doesn't give are 0.
struct font_description {
    enum flag : int32_t {
        fixed_pitch = 1,
        serif = 2,
        symbolic = 4,
        script = 8,
        italic = 0x40,
        all_capitals = 0x10000,
        small_capitals = 0x20000,
        force_bold = 0x40000,
    };

    std::string_view name;
    int32_t flags = 0;
    float stem_v = 0, stem_h = 0, weight = 0, italic_angle = 0, cap_height = 0, x_height = 0;

    // A height that exceeds the ascent or doesn't exceed a stem is a mistake, and counts as missing.
    float believed_height(float given, float ascent) const {
        return std::abs(given) <= std::abs(ascent) && std::abs(given) > std::abs(stem_v) ? std::abs(given) : 0;
    }
};

// The programs are borrowed, and null when there is no font.
struct substitute_faces {
    face_program* known = nullptr; // This program tells the glyphs of names and characters.
    face_program* drawn = nullptr; // This one is drawn: the same, or one made of it with the same glyph numbers.
    bool itself = false;           // True when it is the font that was asked for, so the document's glyph numbers hold.
    bool other_design = false;     // True when its letters look different from those of the font that was asked for.

    explicit operator bool() const { return known != nullptr; }
};

// Returns the standard font that has the design and the widths of the named one, borrowed, or null if none is known.
face_program* fixed_substitute(rip_context* ctx, std::string_view name);
// Finds the font of this name, or one that is known to be as good. "Name,Bold" may be made of "Name".
substitute_faces font_by_name(rip_context* ctx, const font_description& wanted);
// Finds a font of the host that is usual for a character collection, such as "Japan1".
substitute_faces font_for_collection(rip_context* ctx, std::string_view ordering, const font_description& wanted);
// Finds the standard font that comes nearest, as the last resort. With `emulate`, the substitute for an unknown name is
// given the weight and the kind of letters that are described.
substitute_faces substitute_font(rip_context* ctx, const font_description& wanted, bool emulate);

} // namespace rip
