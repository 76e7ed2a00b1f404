// Names. System names are known when the program is built: "DeviceGray"_n is a constant, also in `case`. Others are
// added while an instance runs. A name's value holds its number, so no characters are ever compared.
//
// A missing system name is an error of the compiler: add it to your folder's file in names/ (one a line, in
// alphabetical order; the same name may stand in several files).
#pragma once

#include "rip/kernel/value.h"

#include <array>

namespace rip {

inline constexpr std::string_view system_names[] = {
#include "rip/kernel/names/fixed.inc" // first: the places of its names have a meaning, see there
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

// Places in fixed.inc.
inline constexpr int first_glyph_name = 0;   // .notdef; 391 standard strings of CFF, in their order
inline constexpr int glyph_name_count = 229; // the standard glyphs among them
inline constexpr int first_error_name = 391; // `none`, then those of rip_status from `undefined`

namespace names_detail {
constexpr uint32_t hash(std::string_view text) {
    uint32_t h = 2166136261U;
    for (char c : text)
        h = (h ^ static_cast<uint8_t>(c)) * 16777619U;
    return h ^ h >> 15;
}
inline constexpr uint32_t slots = std::bit_ceil(static_cast<uint32_t>(system_name_count) * 2);
constexpr auto make_index() {
    std::array<uint16_t, slots> table{}; // number + 1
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

// The number of a system name, or -1.
constexpr int system_name_index(std::string_view text) {
    uint32_t at = names_detail::hash(text) % names_detail::slots;
    for (; names_detail::index[at]; at = (at + 1) % names_detail::slots)
        if (system_names[names_detail::index[at] - 1] == text)
            return names_detail::index[at] - 1;
    return -1;
}

constexpr ps_value ps_name_of_index(int64_t index) {
    return ps_value::from_bits(static_cast<uint64_t>(index + 46) << 3 | 2);
}
constexpr uint32_t ps_name_index(ps_value name) { return static_cast<uint32_t>(name.bits >> 3) - 46; }

consteval ps_value operator""_n(const char* text, size_t length) {
    int index = system_name_index({text, length});
    if (index < 0)
        throw "this name stands in no file of rip/kernel/names";
    return ps_name_of_index(index);
}
// The executable form.
consteval ps_value operator""_xn(const char* text, size_t length) { return operator""_n(text, length).executable(); }

constexpr ps_value ps_sysname(int index) { return ps_name_of_index(index); }
// Negative when the value isn't a system name.
constexpr int ps_sysname_index(ps_value v) {
    return v.is_name() && ps_name_index(v) < static_cast<uint32_t>(system_name_count)
               ? static_cast<int>(ps_name_index(v))
               : -1;
}

// Where a name was last found, see dict.h.
struct name_binding {
    ps_value* value;
    uint64_t epoch;
};

struct name_text {
    const char* chars; // a zero byte follows
    uint32_t length;
    uint32_t hash;
};

// One instance's names.
struct name_table {
    uint32_t* slots; // open addressing; number + 1
    uint32_t slot_mask;
    uint32_t count;         // system names included
    uint32_t capacity;      // of the two arrays
    name_text* texts;       // of the names that are no system names
    name_binding* bindings; // of all names
    struct text_block* blocks;
};

rip_status ps_names_init(rip_context* ctx);
void ps_names_free(rip_context* ctx);
// Forgets the names added since `count` was the number of names.
void ps_names_restore(rip_context* ctx, uint32_t count);

// The literal name of these characters; VMerror when there is no memory.
ps_value ps_name_intern(rip_context* ctx, std::string_view text);
// The same, after decoding the #xx of names in PDF files.
ps_value ps_name_intern_hex_escapes(rip_context* ctx, std::string_view text);
// The name if it exists already, else ps_no_value.
ps_value ps_name_find(const rip_context* ctx, std::string_view text);
// A zero byte follows the characters.
std::string_view ps_name_chars(const rip_context* ctx, ps_value name);

// Names become literal, strings the name of their bytes, anything else stays: what every dictionary key goes through.
ps_value ps_to_name(rip_context* ctx, ps_value value);

ps_value ps_error_name(rip_status code);
rip_status ps_error_from_name(ps_value name); // `undefined` for a name that is no error's
ps_value ps_type_name(uint8_t type);          // `dicttype` ...
ps_value ps_type_of(ps_value value);          // what `type` answers, as a literal name
// The names of binary tokens, 0 to 502; 0 when none has the number.
ps_value ps_binary_sysname(unsigned index);

} // namespace rip
