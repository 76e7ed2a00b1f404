// CMaps: from the bytes of a string to character codes, fonts and CIDs.
#pragma once

#include "rip/kernel/value.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct ps_dict;

struct mapped_code {
    uint32_t code;
    uint32_t cid;
    uint16_t font;      // The descendant font of this number shows the code.
    uint8_t nbytes = 0; // The code took this many bytes of the string.
    ps_value name;      // A glyph name may stand in place of the CID; otherwise this is 0.
    bool in_codespace = false;
    bool mapped = false; // True when a range holds the code.
};

class code_map {
public:
    // A range holds codes of one length. Each of a code's bytes lies between those of `low` and `high`, and CIDs count
    // upwards with the last byte changing fastest.
    struct range {
        uint32_t low, high;
        uint32_t first; // This is the CID of `low`.
        uint16_t font;
        uint8_t nbytes;
        ps_value name; // The code stands for this glyph name. It is 0 in ranges of CIDs.
        // finish() sets these: the range's place in the order given, and the highest code of all ranges that sort
        // before it or with it.
        uint32_t rank = 0, reach = 0;
        // In a map to Unicode, `first` holds the last two UTF-16 units of the text. If the text is longer, the units
        // before them are in `beginnings` at this place, counted from 1.
        uint32_t beginning = 0;
    };
    std::vector<range> codespace, cids, notdefs;
    std::vector<std::u16string> beginnings;
    // Codes that this map lacks are looked up in the one that usecmap named, which has the codespace of both.
    std::shared_ptr<const code_map> parent;
    bool rearranged = false; // In a rearranged font, font 0 reads the codes that no range holds.
    bool vertical = false, has_wmode = false;

    // Sorts the ranges for searching, once they are all there. Where ranges overlap, the one given first counts.
    void finish();
    // Decodes the first code of a string, which must not be empty. Bytes outside the codespace are skipped as one code
    // of CID 0.
    mapped_code next(std::span<const uint8_t> text) const;
    // Returns the text, in UTF-16, that a map to Unicode has for the code with these bytes. It may be empty.
    std::u16string text_of(std::span<const uint8_t> code) const;
    // Returns the bytes of a code that stands for this CID, or nothing when there is none.
    std::string code_of(uint32_t cid) const;

    // Parses the text of a CMap file. `find_parent` is called with the name that usecmap gives, or an empty one, and
    // returns the map that this one builds on, or null. The result is null if the text is no CMap.
    template<class Find> static std::shared_ptr<const code_map> read(std::string_view text, const Find& find_parent) {
        auto map = std::make_shared<code_map>();
        std::string_view parent;
        if (!map->parse(text, parent))
            return nullptr;
        map->build_on(find_parent(parent));
        return map;
    }

private:
    bool parse(std::string_view text, std::string_view& parent);
    void build_on(std::shared_ptr<const code_map> base);
    std::shared_ptr<const code_map> with_codespace(const std::vector<range>& more) const;
    bool look_up(mapped_code& code) const;
};

// Returns the CMap resource of this name, or null if there is none.
std::shared_ptr<const code_map> code_map_named(rip_context* ctx, std::string_view name, int depth = 0);
// Returns the map from the CIDs of a usual character collection, such as "Japan1", to Unicode. The CIDs are its codes,
// of two bytes each. Returns null for other collections.
std::shared_ptr<const code_map> code_map_of_collection(rip_context* ctx, std::string_view ordering);

// definecmap makes this record of a CMap dictionary, which represents it from then on. Its type is type_cmap.
struct cmap_record : ps_object {
    std::shared_ptr<const code_map>* map; // The record owns this pointer.
};
cmap_record* cmap_record_new(rip_context* ctx, std::shared_ptr<const code_map> map);
bool cmap_record_release(rip_context* ctx, ps_object* object);

} // namespace rip
