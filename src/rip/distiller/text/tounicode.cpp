// The CMaps that tell which characters a font's codes stand for.
#include "rip/distiller/text/fonts.h"

#include <cstdio>

namespace rip {
namespace {

constexpr size_t most_in_block = 100;

std::string hex(unsigned value, int digits) {
    char text[9];
    std::snprintf(text, sizeof text, "%0*x", digits, value);
    return text;
}

std::string destination(const std::u16string& characters) {
    std::string text = "<";
    for (char16_t unit : characters)
        text += hex(unit, 4);
    return text + '>';
}

// Within a range only the last byte of codes and values may change.
bool dist_tounicode_adjacent(const dist_glyph& a, const dist_glyph& b) {
    std::u16string next = a.unicode;
    return b.code == a.code + 1 && (b.code & 0xFF) != 0 && (++next.back() & 0xFF) != 0 && next == b.unicode;
}

void write_blocks(dist_spool& out, const std::vector<std::string>& lines, const std::string& kind) {
    for (size_t first = 0; first < lines.size(); first += most_in_block) {
        const size_t count = std::min(most_in_block, lines.size() - first);
        out.write(std::to_string(count) + " begin" + kind + '\n');
        for (size_t i = first; i < first + count; ++i)
            out.write(lines[i] + '\n');
        out.write("end" + kind + '\n');
    }
}

} // namespace

rip_status dist_tounicode_write(dist_state& state, dist_font& font) {
    std::vector<const dist_glyph*> glyphs = dist_glyphs_of(font);
    std::erase_if(glyphs, [](const dist_glyph* glyph) { return glyph->unicode.empty(); });
    if (glyphs.empty())
        return rip_status::ok;

    const auto code = [&](size_t i) { return '<' + hex(glyphs[i]->code, font.face.by_cid ? 4 : 2) + '>'; };
    std::vector<std::string> singles, ranges;
    for (size_t first = 0, last = 0; first < glyphs.size(); first = ++last) {
        while (last + 1 < glyphs.size() && dist_tounicode_adjacent(*glyphs[last], *glyphs[last + 1]))
            ++last;
        if (last == first)
            singles.push_back(code(first) + destination(glyphs[first]->unicode));
        else
            ranges.push_back(code(first) + code(last) + destination(glyphs[first]->unicode));
    }

    dist_object& cmap = dist_obj_new_stream(state);
    dist_spool& out = *cmap.stream;
    const std::string& name = font.object.resource_name;
    out.write("/CIDInit /ProcSet findresource begin 12 dict begin begincmap /CIDSystemInfo <<\n/Registry (" + name +
              ") /Ordering (T42UV) /Supplement 0 >> def\n/CMapName /" + name + " def\n/CMapType 2 def\n");
    out.write(font.face.by_cid ? "1 begincodespacerange <0000> <FFFF> endcodespacerange\n"
                               : "1 begincodespacerange <00> <FF> endcodespacerange\n");
    write_blocks(out, singles, "bfchar");
    write_blocks(out, ranges, "bfrange");
    out.write("endcmap CMapName currentdict /CMap defineresource pop end end\n");
    font.object.dict()["ToUnicode"] = cmap;
    return dist_obj_write(state, cmap);
}

} // namespace rip
