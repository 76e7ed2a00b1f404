// A name's value holds its number, so names are compared without their characters. System names are known when the
// program is built: "DeviceGray"_n is a constant that may also stand in a `case`. Other names are added while an
// instance runs.
//
// A missing system name is an error of the compiler: add it to your folder's file in names/ (one a line, in
// alphabetical order; the same name may stand in several files).
#pragma once

#include "rip/kernel/value.h"

#include <array>

namespace rip {

inline constexpr std::string_view system_names[] = {
#include "rip/kernel/names/fixed.inc" // It comes first, because the places of its names have a meaning.
//
#include "rip/kernel/names/colour.inc"
#include "rip/kernel/names/common.inc"
#include "rip/kernel/names/displaylist.inc"
#include "rip/kernel/names/fonts.inc"
#include "rip/kernel/names/graphics.inc"
#include "rip/kernel/names/images.inc"
#include "rip/kernel/names/kernel.inc"
#include "rip/kernel/names/pdf.inc"
#include "rip/kernel/names/shading.inc"
#include "rip/kernel/names/transparency.inc"
};
inline constexpr int system_name_count = std::size(system_names);

// These are places in fixed.inc.
inline constexpr int first_glyph_name = 0;   // The 391 standard strings of CFF begin here, with .notdef.
inline constexpr int glyph_name_count = 229; // This many of them are the names of standard glyphs.
inline constexpr int no_error_name = 391;    // `none` stands here, and then the errors in the order of rip_status.

namespace names_detail {
constexpr uint32_t hash(std::string_view text) {
    uint32_t h = 2166136261U;
    for (char c : text)
        h = (h ^ static_cast<uint8_t>(c)) * 16777619U;
    return h ^ h >> 15;
}
inline constexpr uint32_t slots = std::bit_ceil(static_cast<uint32_t>(system_name_count) * 2);
constexpr auto make_index() {
    std::array<uint16_t, slots> table{}; // A slot holds a name's number plus one.
    for (int i = 0; i < system_name_count; ++i) {
        uint32_t at = hash(system_names[i]) % slots;
        while (table[at] && system_names[table[at] - 1] != system_names[i])
            at = (at + 1) % slots;
        if (!table[at])
            table[at] = static_cast<uint16_t>(i + 1);
    }
    return table;
}
inline constexpr auto index = make_index();
} // namespace names_detail

// Returns the number of a system name, or -1.
constexpr int system_name_index(std::string_view text) {
    uint32_t at = names_detail::hash(text) % names_detail::slots;
    for (; names_detail::index[at]; at = (at + 1) % names_detail::slots)
        if (system_names[names_detail::index[at] - 1] == text)
            return names_detail::index[at] - 1;
    return -1;
}

constexpr ps_value ps_name_of_index(int64_t index) {
    return ps_value::from_bits(first_name_word + (static_cast<uint64_t>(index) << 3));
}
constexpr uint32_t ps_name_index(ps_value name) { return static_cast<uint32_t>((name.bits - first_name_word) >> 3); }

consteval ps_value operator""_n(const char* text, size_t length) {
    int index = system_name_index({text, length});
    if (index < 0)
        throw "this name stands in no file of rip/kernel/names";
    return ps_name_of_index(index);
}
// This literal makes the executable form of the name.
consteval ps_value operator""_xn(const char* text, size_t length) { return operator""_n(text, length).executable(); }

constexpr ps_value ps_sysname(int index) { return ps_name_of_index(index); }
// Returns -1 when the value isn't a system name.
constexpr int ps_sysname_index(ps_value v) {
    return v.is_name() && ps_name_index(v) < static_cast<uint32_t>(system_name_count)
               ? static_cast<int>(ps_name_index(v))
               : -1;
}

// A binding remembers where a name was last found; see dict.h.
struct name_binding {
    ps_value* value;
    uint64_t epoch;
};

struct name_text {
    const char* chars; // A zero byte follows them.
    uint32_t length;
    uint32_t hash;
};

// This table holds the names of one instance.
struct name_table {
    uint32_t* slots; // They form an open hash table of the names' numbers plus one.
    uint32_t slot_mask;
    uint32_t count;         // The system names are included.
    uint32_t capacity;      // The two arrays below have room for this many names.
    name_text* texts;       // System names have no entry here.
    name_binding* bindings; // Every name has one.
    struct text_block* blocks;
};

rip_status ps_names_init(rip_context* ctx);
void ps_names_free(rip_context* ctx);
// Forgets the names added since `count` was the number of names.
void ps_names_restore(rip_context* ctx, uint32_t count);

// Returns the literal name with these characters, or VMerror.
ps_value ps_name_intern(rip_context* ctx, std::string_view text);
// Does the same after decoding the #xx escapes of PDF names.
ps_value ps_name_intern_hex_escapes(rip_context* ctx, std::string_view text);
// Returns the name if it exists already, and ps_no_value otherwise.
ps_value ps_name_find(const rip_context* ctx, std::string_view text);
// A zero byte follows the characters.
std::string_view ps_name_chars(const rip_context* ctx, ps_value name);

// Converts a value to a dictionary key: a name becomes literal, a string becomes a name, and anything else stays.
ps_value ps_to_name(rip_context* ctx, ps_value value);

ps_value ps_error_name(rip_status code);
rip_status ps_error_from_name(ps_value name); // A name that is no error's gives `undefined`.
ps_value ps_type_name(ps_type type);          // It gives names such as `dicttype`.
ps_value ps_type_of(ps_value value);          // It gives what `type` does, as a literal name.
// Returns the name that binary tokens mean by a number from 0 to 502, or 0 when the number has none.
ps_value ps_binary_sysname(unsigned index);

} // namespace rip
