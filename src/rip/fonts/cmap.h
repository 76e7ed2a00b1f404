// CMaps: from character codes to CIDs, names or Unicode, as definecmap compiles them.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <span>
#include <vector>

namespace rip {

struct ps_dict;

// A box of codes: byte k of a code lies between byte k of `low` and that plus byte k of `extent`.
struct cmap_range {
    uint8_t nbytes; // 1 to 4
    uint8_t escapes;
    uint16_t font; // number of the descendant font
    uint32_t low;
    uint32_t extent;
};
static_assert(sizeof(cmap_range) == 12);

enum class cmap_kind : uint8_t { cid = 1, to_unicode = 2 };

// The lists belong together by index.
struct cmap_lists {
    std::vector<cmap_range> codespace; // empty with a parent: the parent's

    std::vector<cmap_range> cid_ranges;
    std::vector<uint32_t> first_cids;

    std::vector<cmap_range> bf_ranges;
    std::vector<uint32_t> bf_first;  // index of the range's first value, or ToUnicode destination
    std::vector<ps_value> bf_values; // integers or names

    std::vector<cmap_range> offset_ranges; // composite and rearranged fonts only
    std::vector<uint32_t> offsets;

    std::vector<cmap_range> notdef_ranges;
    std::vector<uint32_t> notdef_cids;

    std::vector<uint32_t> destinations; // ToUnicode: where each starts in `bytes`, and the end
    std::vector<uint8_t> bytes;
};

struct cmap_record : ps_object { // type_cmap
    uint8_t map_type;            // FMapType that it serves: 9, 2 to 8 for composite fonts, 0 rearranged
    cmap_kind kind;
    bool has_wmode, vertical;
    ps_dict* dictionary;        // owns the record; not counted
    cmap_record* parent;        // UseCMap; counted
    int32_t parent_font_offset; // added to the font numbers of the parent's matches
    int32_t notdef_font;
    cmap_lists* lists; // owned

    std::span<const cmap_range> codespace() const {
        const cmap_record* map = this;
        while (map->lists->codespace.empty() && map->parent)
            map = map->parent;
        return map->lists->codespace;
    }
};

// A new record with the same contents; null: out of memory.
cmap_record* cmap_copy(rip_context* ctx, const cmap_record* map);

} // namespace rip
