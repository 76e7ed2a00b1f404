// Fonts of the machine, and which of them stands for a font that a document names but doesn't hold.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

class face_program;
struct rip_context;

// A font of the engine's, by the name of its file in %font%; borrowed. Null: there is none.
face_program* installed_font(rip_context* ctx, std::string_view name);
// For characters of East Asia, and others that the usual substitutes lack; borrowed. Null: there is none.
face_program* wide_font(rip_context* ctx);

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
};

// The programs are borrowed, and null when there is no font.
struct substitute_faces {
    face_program* known = nullptr; // tells the glyphs of names and characters
    face_program* drawn = nullptr; // the same, or one made of it with the same glyph numbers
    bool itself = false;           // it is the font that was asked for, so the document's glyph numbers hold

    explicit operator bool() const { return known != nullptr; }
};

// The standard font that has the design and the widths of one with another name; borrowed. Null: none is known.
face_program* fixed_substitute(rip_context* ctx, std::string_view name);
// The font of this name, or one that is known to be as good. "Name,Bold" may be made of "Name".
substitute_faces font_by_name(rip_context* ctx, const font_description& wanted);
// A font of the host that is usual for a character collection, such as "Japan1".
substitute_faces font_for_collection(rip_context* ctx, std::string_view ordering, const font_description& wanted);
// The last resort: the standard font that comes nearest. `emulate`: one with an unknown name is given the weight and
// the kind of letters that are described.
substitute_faces substitute_font(rip_context* ctx, const font_description& wanted, bool emulate);

} // namespace rip
