// Writes CFF font programs.
#pragma once

#include "rip/fonts/cff/reader.h"

#include <string>
#include <vector>

namespace rip {

using byte_buffer = std::vector<uint8_t>;

void cff_put_fixed(byte_buffer& out, int32_t value); // 16.16, as charstrings and DICTs have it
void cff_put_longint(byte_buffer& out, int32_t value);
void cff_put_real(byte_buffer& out, double value);
void cff_build_index(byte_buffer& out, const std::vector<byte_buffer>& items);

// A font to be written. Of `top` and `priv` only the values count, not positions or identifiers.
struct cff_build {
    struct glyph {
        std::string name;       // .notdef comes first
        uint16_t cid = 0;       // in its place when `top.cid_keyed`
        uint8_t dict = 0;       // which of `dicts` draws it
        byte_buffer charstring; // Type 2
    };
    std::string name;
    cff_record top;
    std::string version, notice, copyright, full_name, family_name, weight, registry, ordering;
    std::vector<cff_record> dicts; // CID-keyed fonts: matrix and private values
    std::vector<glyph> glyphs;
    std::array<std::string, 256> encoding; // empty: StandardEncoding
    bool own_encoding = false;
};
// Empty: the name is too long, or there are too many glyphs.
byte_buffer cff_assemble(const cff_build& font);

} // namespace rip
