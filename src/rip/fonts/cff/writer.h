// Writes CFF font programs.
#pragma once

#include "rip/fonts/cff/reader.h"

#include <map>
#include <string>
#include <vector>

namespace rip {

using byte_buffer = std::vector<uint8_t>;

void cff_put_fixed(byte_buffer& out, int32_t value); // Writes a 16.16 number; only charstrings allow a fraction.
void cff_put_longint(byte_buffer& out, int32_t value);
void cff_put_real(byte_buffer& out, double value);
void cff_build_index(byte_buffer& out, const std::vector<byte_buffer>& items);

// A font to be written. Of `top` and `priv` only the values count, not positions or identifiers.
struct cff_build {
    struct glyph {
        std::string name;       // The first glyph is .notdef.
        uint16_t cid = 0;       // A CID-keyed font has this in place of the name.
        uint8_t dict = 0;       // This one of `dicts` draws the glyph.
        byte_buffer charstring; // The charstring is of Type 2.
    };
    std::string name;
    cff_record top;
    std::string version, notice, copyright, full_name, family_name, weight, registry, ordering;
    std::vector<cff_record> dicts;       // A CID-keyed font has its matrices and private values here.
    std::vector<std::string> dict_names; // These are their names, as far as they are known.
    std::vector<glyph> glyphs;
    // These are the glyph names of the codes. They count with `own_encoding`; otherwise the font has StandardEncoding.
    std::map<uint32_t, std::string> encoding;
    bool own_encoding = false;
};
// Takes over the Top DICT of a font, and the texts that it refers to.
void cff_take_top(const cff_font& from, cff_build& to);
// The result is empty if the name is missing or too long, or if there are no glyphs or too many.
byte_buffer cff_assemble(const cff_build& font);

} // namespace rip
