// CMaps: from the bytes of a string to character codes, fonts and CIDs.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace rip {

struct ps_dict;

struct mapped_code {
    uint32_t code;
    uint32_t cid;
    uint16_t font;      // number of the descendant font
    uint8_t nbytes = 0; // that the code took
    ps_value name;      // in place of a CID, or 0
    bool in_codespace = false;
    bool mapped = false; // a range holds the code
};

class code_map {
public:
    // A run of codes of one length. Each byte lies between those of `low` and `high`; CIDs count by the last one.
    struct range {
        uint32_t low, high;
        uint32_t first; // CID of `low`
        uint16_t font;
        uint8_t nbytes;
        ps_value name; // all codes stand for this glyph name; 0: for CIDs
        uint32_t rank = 0, reach = 0;
    };
    std::vector<range> codespace, cids, notdefs;
    std::shared_ptr<const code_map> parent; // what this one adds to
    bool rearranged = false;                // a code that no range holds is for font 0 to read
    bool vertical = false, has_wmode = false;

    // Brings the ranges into order, once they are all there.
    void finish();
    // The next code of a string that isn't empty. Bytes outside the codespace are skipped as a code of CID 0.
    mapped_code next(std::span<const uint8_t> text) const;

    // The text of a CMap file. `named` finds the one that usecmap names. Null: it makes no sense.
    template<class Named> static std::shared_ptr<const code_map> read(std::string_view text, const Named& named) {
        auto map = std::make_shared<code_map>();
        std::string_view parent;
        if (!map->parse(text, parent))
            return nullptr;
        if (!parent.empty())
            map->parent = named(parent);
        return map;
    }

private:
    bool parse(std::string_view text, std::string_view& parent);
    bool look_up(mapped_code& code) const;
};

// One of the resource files, by name. Null: there is none.
std::shared_ptr<const code_map> code_map_named(rip_context* ctx, std::string_view name, int depth = 0);
// From the CIDs of one of the usual character collections ("Japan1" ...), as codes of two bytes, to Unicode. Null for
// other collections.
std::shared_ptr<const code_map> code_map_of_collection(rip_context* ctx, std::string_view ordering);

// What definecmap makes of a CMap dictionary, which stands for it.
struct cmap_record : ps_object {          // type_cmap
    std::shared_ptr<const code_map>* map; // owned
};
cmap_record* cmap_record_new(rip_context* ctx, std::shared_ptr<const code_map> map);
bool cmap_record_release(rip_context* ctx, ps_object* object);

} // namespace rip
