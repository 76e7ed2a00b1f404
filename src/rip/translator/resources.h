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
using xlat_inks = std::array<float, 4>; // cyan, magenta, yellow and black

inline constexpr std::string_view xlat_process_names[] = {"Cyan", "Magenta", "Yellow", "Black"};
inline constexpr size_t xlat_black = 3;
// The place of a process colorant in xlat_inks.
std::optional<size_t> xlat_process_index(std::string_view colorant);

// In the order in which their dictionaries are written: each may refer to those before it while it is being defined.
enum class xlat_kind : uint8_t { icc_space, spot, space, halftone, transfer, form, function, pattern, image };
inline constexpr size_t xlat_kind_count = 9;

// What a text needs of the document around it.
struct xlat_uses {
    struct in_order {
        bool operator()(const xlat_resource* a, const xlat_resource* b) const;
    };

    std::bitset<xlat_part_count> parts; // of the prolog
    int32_t level = 1;
    bool cmyk_extension = false;
    std::bitset<4> process_colours;
    std::set<const xlat_resource*, in_order> resources; // with all that they need in turn
    std::set<size_t> fonts;                             // by their numbers

    void need(xlat_part part) { parts.set(static_cast<size_t>(part)); }
    bool has(xlat_part part) const { return parts.test(static_cast<size_t>(part)); }
    void need_level(int32_t wanted) { level = std::max(level, wanted); }
    void need(const xlat_resource& resource);
    void add(const xlat_uses& other);
};

// A colorant that is no process colour, as the document's comments list it.
struct xlat_custom_colour {
    std::string name;
    std::optional<xlat_inks> equivalent;
};

struct xlat_resource {
    xlat_kind kind;
    int32_t number;       // counts within the kind, and never changes
    xlat_text definition; // the whole entry of the dictionary, with its key
    xlat_uses uses;
    std::vector<xlat_custom_colour> custom_colours; // of a spot or a space
    bool is_cie = false;                            // of a space whose colours depend on the rendering intent
    std::vector<int32_t> plates;                    // there is an entry for each of these; empty: one serves all
    std::string profile;                            // of an ICC space, when the comments are to have it
};

class xlat_resources {
public:
    explicit xlat_resources(xlat_spool& overflow) : spool(overflow) {}

    // The resource whose content has this digest. True: it is new, and the caller has to fill it in.
    std::pair<xlat_resource*, bool> find_or_add(xlat_kind kind, const xlat_digest& digest);
    // For those whose entry is their key and a value.
    xlat_resource& define(xlat_kind kind, xlat_text& value, const xlat_uses& uses);
    size_t count(xlat_kind kind) const { return tables[static_cast<size_t>(kind)].size(); }

private:
    xlat_spool& spool;
    std::array<std::map<xlat_digest, xlat_resource>, xlat_kind_count> tables;
};

xlat_digest xlat_digest_of(xlat_text& text);

// The key as a literal: "/S3". A plate's number is added where the resource has an entry for each.
struct xlat_key {
    const xlat_resource& resource;
    int32_t plate = 0;
};
xlat_text& operator<<(xlat_text& out, xlat_key key);

// The name of the dictionary that holds the resources of a kind.
std::string_view xlat_dictionary_name(xlat_kind kind);

} // namespace rip
