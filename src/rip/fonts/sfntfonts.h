// What the tables of a TrueType file say about the entries of its font dictionary.
#pragma once

#include "rip/fonts/entries.h"
#include "rip/fonts/truetype/sfnt.h"

namespace rip {

// A font's tables, and the character map that its codes go through.
struct sfnt_view {
    sfnt_file file;
    cmap_choice choice;
    bool is_mac_map = false, is_windows_map = false; // These tell where a base font's Roman or Unicode map is from.

    uint32_t glyph_count() const { return be16_at(file.table(sfnt_tag("maxp")), 4); }
    // Lists the glyph index of each code, in `width` bytes. Returns rangecheck if the map's format can't be listed.
    rip_status list_glyphs(rip_context* ctx, std::span<uint8_t> out, int width) const;
};

// ----- base fonts (sfntencoding.cpp)

// Writes Encoding and CharStrings. `candidates` is an array of encodings, `base` one encoding; both may be absent.
rip_status sfnt_post_encoding(rip_context* ctx, const sfnt_view& font, ps_value candidates, ps_value base,
                              ps_dict* dict);

// ----- CIDFonts (sfntcids.cpp)

// Returns the character collection that the languages of the font's names agree on.
cmap_class sfnt_name_class(const sfnt_file& file);

struct collection_name {
    std::string_view ordering; // The ordering is empty if the class stands for no collection.
    int32_t supplement = 0;
};
collection_name collection_of_class(cmap_class cls);
// Names the CIDRemap resource that leads from the CIDs of a collection to the codes of a class of map. The name is
// empty if there can be none.
std::string cid_remap_name(std::string_view registry, collection_name collection, cmap_class codes);

struct cid_map {
    std::vector<uint8_t> glyphs; // This holds the glyph index of each CID.
    int width = 2;               // Each index takes this many bytes.

    size_t count() const { return glyphs.size() / static_cast<size_t>(width); }
};
// Runs the codes of a CIDRemap resource through the font's character map.
rip_status cid_map_from_remap(rip_context* ctx, const sfnt_view& font, ps_value remap, cid_map& map);

// Makes a CMap of a dictionary, whose CIDs are the glyph indices of a character map.
rip_status sfnt_cmap_extract(rip_context* ctx, const cmap_entry& subtable, ps_dict* dict);

} // namespace rip
