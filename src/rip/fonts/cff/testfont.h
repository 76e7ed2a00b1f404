// A small font program for tests.
#pragma once

#include "rip/fonts/cff/flatten.h"
#include "rip/fonts/cff/writer.h"

namespace rip {

// Returns a CID-keyed font of Adobe's character collection with this ordering. Its second glyph, a triangle, has the
// CID. The matrices are those of the Top DICT and the Font DICT; all 0 means none.
inline std::string cid_keyed_triangle(const char* ordering, uint16_t cid, const rip_matrix& top = {0, 0, 0, 0, 0, 0},
                                      const rip_matrix& part = {0, 0, 0, 0, 0, 0}) {
    cff_build font;
    font.name = "Triangle";
    font.registry = "Adobe";
    font.ordering = ordering;
    font.top.cid_keyed = true;
    font.top.font_matrix = top;
    font.dicts.emplace_back().font_matrix = part;
    t2_writer triangle;
    triangle.move({0, 0});
    triangle.line({500 << 16, 0});
    triangle.line({0, 700 << 16});
    font.glyphs = {{"", 0, 0, t2_writer().finish(0, {})}, {"", cid, 0, triangle.finish(600, {})}};
    const byte_buffer bytes = cff_assemble(font);
    return {bytes.begin(), bytes.end()};
}

} // namespace rip
