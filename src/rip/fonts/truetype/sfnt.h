// The tables of TrueType and OpenType files, and their character maps. Read in place: the file's bytes outlive what is
// made here.
#pragma once

#include "rip/fonts/bytes.h"

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// Returns a tag as a number, as in sfnt_tag("glyf").
constexpr uint32_t sfnt_tag(const char (&text)[5]) {
    uint32_t v = 0;
    for (int i = 0; i < 4; ++i)
        v = v << 8 | static_cast<uint8_t>(text[i]);
    return v;
}

// What character collection a cmap subtable speaks of.
enum class cmap_class : uint8_t {
    none,
    mac_roman,
    unicode,
    japanese,
    shift_jis,
    traditional_chinese,
    simplified_chinese,
    korean_wansung,
    korean_johab,
    symbol,
    korean,
    full_unicode,
};
cmap_class cmap_class_of(uint32_t platform, uint32_t encoding);

struct cmap_entry {
    uint32_t platform, encoding;
    font_bytes table; // The bytes reach from the subtable's start to the end of `cmap`.
};

class sfnt_file {
public:
    // Opens a file, or one font of a collection. Returns false if the data is no sfnt.
    bool open(font_bytes file, int font = 0);

    font_bytes table(uint32_t tag) const;  // Returns as much of a table as is there, which may be nothing.
    uint32_t checksum(uint32_t tag) const; // Returns the checksum that the directory claims.
    bool has_checksum(uint32_t tag) const; // True when the table's bytes really have that checksum.
    bool is_cut_off(uint32_t tag) const;   // True when the file ends before the table does.
    bool has(uint32_t tag) const { return !table(tag).empty(); }
    std::vector<uint32_t> tags() const;
    std::span<const cmap_entry> cmaps() const { return maps; }
    // Returns null if the font has no such map.
    const cmap_entry* find_cmap(uint32_t platform, uint32_t encoding) const;

private:
    struct row {
        uint32_t tag, offset, length, checksum;
    };
    void mend_lengths();

    font_bytes data;
    std::vector<row> rows;
    std::vector<cmap_entry> maps;
};

// Advances and bearings along the line, in font units.
struct sfnt_metrics {
    font_bytes table;   // This is `hmtx`.
    uint32_t count = 0; // There are this many full entries. The last one's advance holds for all that follow.
    int32_t units = 0;  // The em has this many units.

    void open(const sfnt_file& file);
    uint32_t advance(uint32_t glyph) const {
        return count ? be16_at(table, size_t{std::min(glyph, count - 1)} * 4) : 0;
    }
    int32_t left_bearing(uint32_t glyph) const {
        return sbe16_at(table, glyph < count ? size_t{glyph} * 4 + 2 : size_t{glyph + count} * 2);
    }
};

// Returns the font's PostScript name from `name` in UTF-8, which is empty if it has none.
std::string sfnt_name(const sfnt_file& file);
// sfnt_text returns another text of `name`, reduced to Latin-1, or an empty one. It prefers the English Macintosh
// record, then the English Windows one, and then, with `any_language`, the first Windows one.
enum class sfnt_text_id : uint8_t { notice = 0, family = 1, full_name = 4, version = 5, postscript_name = 6 };
std::string sfnt_text(const sfnt_file& file, sfnt_text_id id, bool any_language = true);
// Returns the 258 names of the Macintosh glyph order.
const std::vector<std::string_view>& sfnt_standard_names();
// Returns the glyph names of `post`, if it has any.
std::vector<std::string_view> sfnt_glyph_names(const sfnt_file& file);

// Returns the glyph of a code, or 0. `bytes` tells codes of one and of two bytes apart in mixed encodings (format 2).
uint32_t tt_cmap_lookup(font_bytes subtable, uint32_t code, int bytes = 2);
// Looks a code up in a symbol font, which may keep its codes in a private range of Unicode.
uint32_t tt_cmap_symbol_lookup(font_bytes subtable, uint32_t code);

struct cmap_choice {
    int map = -1, variations = -1; // These index cmaps(), or are -1.
    cmap_class cls = cmap_class::none, code_page = cmap_class::mac_roman;
};
// Chooses the subtable that simple fonts and CIDFonts are made from. `preset` is the collection that the caller knows.
cmap_choice sfnt_cmap_choose(const sfnt_file& file, bool prefer_unicode, cmap_class preset = cmap_class::none);
// Lists the glyph of each code, in `width` bytes. With `windows_punctuation`, the Unicode characters that code page
// 1252 has between 0x80 and 0x9F go there. Returns false if the map's format cannot be listed.
bool sfnt_cmap_to_array(const sfnt_file& file, const cmap_choice& choice, std::span<uint8_t> out, int width,
                        bool windows_punctuation = false);

// Returns the variation sequences of each selector, as records of five bytes: a character and its glyph.
std::map<uint32_t, font_bytes> sfnt_variations(font_bytes subtable);

} // namespace rip
