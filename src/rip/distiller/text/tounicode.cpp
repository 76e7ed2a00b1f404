// The CMaps that tell which characters a font's codes stand for.
#include "rip/distiller/text/fonts.h"

#include "rip/fonts/cmap.h"
#include "rip/kernel/file.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstdio>

namespace rip {
namespace {

constexpr size_t most_in_block = 100;

std::string hex(unsigned value, int digits) {
    char text[9];
    std::snprintf(text, sizeof text, "%0*x", digits, value);
    return text;
}

// U+0000 stands for a glyph that adds nothing to the text, as the one before it has all of theirs.
std::string destination(const std::u16string& characters) {
    if (characters == std::u16string(1, u'\0'))
        return "<>";
    std::string text = "<";
    for (char16_t unit : characters)
        text += hex(unit, 4);
    return text + '>';
}

struct coded_text {
    uint16_t code;
    std::u16string text;
};

// Readers that go by glyph names take the ligature "ffi" for three letters, so that a search for a word finds it.
coded_text text_of(const dist_glyph& glyph) {
    const std::string letters = glyph.name.substr(0, glyph.name.find('.'));
    const bool is_ligature = glyph.unicode.size() == 1 && glyph.unicode[0] >= 0xFB00 && glyph.unicode[0] <= 0xFB04;
    if (is_ligature && !letters.empty() && letters.find_first_not_of("fil") == letters.npos)
        return {glyph.code, std::u16string(letters.begin(), letters.end())};
    return {glyph.code, glyph.unicode};
}

// Within a range only the last byte of codes and values may change.
bool dist_tounicode_adjacent(const coded_text& a, const coded_text& b) {
    std::u16string next = a.text;
    return b.code == a.code + 1 && (b.code & 0xFF) != 0 && (++next.back() & 0xFF) != 0 && next == b.text;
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

// Tells whether every reader of the file's version knows the characters of the collection's CIDs.
bool is_known_collection(dist_state& state, const dist_collection& collection) {
    static constexpr struct {
        std::string_view ordering;
        int32_t supplements[3]; // at levels 1.3, 1.4, and from 1.5 on
    } known[] = {{"GB1", {2, 4, 4}}, {"CNS1", {0, 3, 4}}, {"Japan1", {2, 4, 5}}, {"Korea1", {1, 2, 2}}};
    const int level = std::clamp(dist_compat_level(state), 13, 15) - 13;
    return collection.registry == "Adobe" && std::ranges::any_of(known, [&](const auto& row) {
               return row.ordering == collection.ordering && collection.supplement <= row.supplements[level];
           });
}

// A later supplement's characters come from the engine's table of the collection, for the CIDs that were shown.
void take_collection_characters(dist_state& state, dist_face& face) {
    if (face.collection.registry != "Adobe" || is_known_collection(state, face.collection))
        return;
    const std::shared_ptr<const code_map> map = code_map_of_collection(state.ctx, face.collection.ordering);
    for (auto& [key, glyph] : face.glyphs) {
        const uint8_t cid[] = {static_cast<uint8_t>(glyph.code >> 8), static_cast<uint8_t>(glyph.code)};
        if (map && glyph.code && glyph.unicode.empty())
            glyph.unicode = map->text_of(cid);
    }
}

// A site may have a CMap from the CIDs of a collection of its own to their characters, such as "CMap/Acme-Signs-002".
rip_status copy_collection_cmap(dist_state& state, const dist_collection& collection, dist_dict& dictionary) {
    rip_context* ctx = state.ctx;
    char supplement[16];
    std::snprintf(supplement, sizeof supplement, "-%03d", collection.supplement);
    const std::string name = collection.registry + '-' + collection.ordering + supplement;
    if (is_known_collection(state, collection) || name.find_first_of("/%") != name.npos)
        return rip_status::ok;
    const ps_holder file(
        ctx, ps_file_open(ctx, ctx->system->generic_resource_dir + "CMap" + ctx->system->resource_path_separator + name,
                          mode_read));
    std::vector<uint8_t> bytes;
    if (!ps_is_file(file.get()))
        return rip_status::ok;
    RETURN_IF_FAILED(read_rest(ctx, ps_as_file(file.get()), bytes));
    dist_object& cmap = dist_obj_new_stream(state);
    cmap.stream->write(bytes.data(), bytes.size());
    dictionary["ToUnicode"] = cmap;
    return dist_obj_write(state, cmap);
}

} // namespace

rip_status dist_tounicode_write(dist_state& state, dist_font& font) {
    if (!font.cmap.empty()) // Readers know the characters of its codes.
        return rip_status::ok;
    if (font.face.by_cid)
        take_collection_characters(state, font.face);
    std::vector<coded_text> glyphs;
    for (const dist_glyph* glyph : dist_glyphs_of(font))
        if (!glyph->unicode.empty())
            glyphs.push_back(text_of(*glyph));
    if (glyphs.empty())
        return font.face.by_cid ? copy_collection_cmap(state, font.face.collection, font.object.dict())
                                : rip_status::ok;

    const auto code = [&](size_t i) { return '<' + hex(glyphs[i].code, font.face.by_cid ? 4 : 2) + '>'; };
    std::vector<std::string> singles, ranges;
    for (size_t first = 0, last = 0; first < glyphs.size(); first = ++last) {
        while (last + 1 < glyphs.size() && dist_tounicode_adjacent(glyphs[last], glyphs[last + 1]))
            ++last;
        if (last == first)
            singles.push_back(code(first) + destination(glyphs[first].text));
        else
            ranges.push_back(code(first) + code(last) + destination(glyphs[first].text));
    }

    dist_object& cmap = dist_obj_new_stream(state);
    dist_spool& out = *cmap.stream;
    const std::string& name = dist_obj_resource_name(state, font.object, "F");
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
