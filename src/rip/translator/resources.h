// Resources: what is defined once, in a dictionary of the output, and called by its key wherever it is needed.
#pragma once

#include "rip/translator/procsets.h"
#include "rip/translator/text_out.h"

#include <array>
#include <bitset>
#include <deque>
#include <optional>
#include <set>

namespace rip {

struct xlat_font;
struct xlat_resource;

using xlat_digest = std::array<uint8_t, 16>;
using xlat_inks = std::array<float, 4>; // The order is cyan, magenta, yellow, black.

inline constexpr std::string_view xlat_process_names[] = {"Cyan", "Magenta", "Yellow", "Black"};
inline constexpr size_t xlat_black = 3;
// Returns the index of a process colorant in xlat_inks, and nothing for a spot colorant.
std::optional<size_t> xlat_process_index(std::string_view colorant);

// The kinds stand in the order in which their dictionaries are written. The definition of a resource may refer to the
// kinds before its own.
enum class xlat_kind : uint8_t { icc_space, spot, hifi, space, halftone, transfer, form, function, pattern, image };
inline constexpr size_t xlat_kind_count = 10;

// What a piece of text needs of the document around it.
struct xlat_uses {
    struct in_order {
        bool operator()(const xlat_resource* a, const xlat_resource* b) const;
    };

    std::bitset<xlat_part_count> parts; // The prolog must have these parts.
    int32_t level = 1;
    bool cmyk_extension = false;
    std::bitset<4> process_colours;
    std::set<const xlat_resource*, in_order> resources; // The set includes all that these need in turn.
    std::set<size_t> fonts;                             // These are the fonts' numbers.

    void need(xlat_part part) { parts.set(static_cast<size_t>(part)); }
    bool has(xlat_part part) const { return parts.test(static_cast<size_t>(part)); }
    void need_level(int32_t wanted) { level = std::max(level, wanted); }
    void need(const xlat_resource& resource);
    void add(const xlat_uses& other);
};

// A spot colorant, as the document's comments list it.
struct xlat_custom_colour {
    std::string name;
    std::optional<xlat_inks> equivalent;
};

struct xlat_resource {
    xlat_kind kind;
    int32_t number;       // It counts within the kind, and never changes.
    xlat_text definition; // This is the whole entry of the dictionary, with its key.
    xlat_uses uses;
    std::vector<xlat_custom_colour> custom_colours; // A spot colour or a space names these colorants.
    std::string colour_key;      // The entry of a spot or high-fidelity colour has this key: mostly the colour's name.
    bool is_cie = false;         // The space's colours depend on the rendering intent.
    std::vector<int32_t> plates; // Each of these has an entry. If there are none, one entry serves all.
    std::string profile;         // An ICC space keeps its profile if the comments are to have it.
};

class xlat_resources {
public:
    explicit xlat_resources(xlat_spool& overflow) : spool(overflow) {}

    // Returns the resource whose content has this digest, and true if it is new: then the caller has to fill it in.
    std::pair<xlat_resource*, bool> find_or_add(xlat_kind kind, const xlat_digest& digest);
    // Finds or adds a resource whose entry is just its key and a value.
    xlat_resource& define(xlat_kind kind, xlat_text& value, const xlat_uses& uses);
    size_t count(xlat_kind kind) const { return tables[static_cast<size_t>(kind)].size(); }

private:
    xlat_spool& spool;
    std::array<std::map<xlat_digest, xlat_resource>, xlat_kind_count> tables;
};

xlat_digest xlat_digest_of(xlat_text& text);

// Writes a resource's key as a literal name, such as "/S3". The plate's number is added if the resource has an entry
// for each plate.
struct xlat_key {
    const xlat_resource& resource;
    int32_t plate = 0;
};
xlat_text& operator<<(xlat_text& out, xlat_key key);

// Returns the name of the dictionary that holds the resources of a kind.
std::string_view xlat_dictionary_name(xlat_kind kind);

} // namespace rip
