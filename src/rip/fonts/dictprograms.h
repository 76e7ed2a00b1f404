// Programs whose glyphs lie in a font dictionary. They keep the objects that they read, and look a glyph up when it is
// asked for, because printer drivers add glyphs to a font long after definefont.
#pragma once

#include "rip/fonts/font.h"
#include "rip/fonts/program.h"

namespace rip {

// A glyph whose CharStrings entry is a string is numbered by its name, above all glyph indices.
inline constexpr uint32_t first_named_glyph = 0x10000;
inline uint32_t glyph_of_charstring(ps_value name) { return first_named_glyph + ps_name_index(name); }

// Each of these puts a new reference into `program`: to that of an earlier font with the same glyph data, or to a new
// one.

// This serves FontType 1 and 2, and any font that holds the program of a CFF font set under /CFF.
rip_status charstring_program_of(rip_context* ctx, ps_dict* font, glyph_program*& program);
// This serves CIDFontType 0. The program's units are those of the CIDFont's glyph space.
rip_status cid_program_of(rip_context* ctx, ps_dict* font, glyph_program*& program);
// This serves FontType 42 and CIDFontType 2.
rip_status type42_program_of(rip_context* ctx, ps_dict* font, glyph_program*& program);

// While a listing lives, its program can be found by the objects that hold its glyphs.
class program_listing {
public:
    program_listing(rip_context* ctx, glyph_program* program, ps_value first, ps_value second);
    ~program_listing();
    program_listing(const program_listing&) = delete;
    program_listing& operator=(const program_listing&) = delete;

    // Returns a new reference to a program over these objects that `fits`, or null if there is none.
    template<class Program, class Fits>
    static Program* find(rip_context* ctx, ps_value first, ps_value second, const Fits& fits) {
        const auto [begin, end] = ctx->fonts->programs.equal_range({first.bits, second.bits});
        for (auto at = begin; at != end; ++at)
            if (auto* program = dynamic_cast<Program*>(at->second); program && fits(*program)) {
                ++program->uses;
                return program;
            }
        return nullptr;
    }

private:
    rip_context* context;
    ps_holder held_first, held_second; // They are held so that no other object gets their addresses.
    decltype(font_globals::programs)::iterator place;
};

} // namespace rip
