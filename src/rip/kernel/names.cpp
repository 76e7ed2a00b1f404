// The names of an instance: a hash table of their numbers, and the characters of those that are no system names.
#include "rip/kernel/names.h"

#include "rip/kernel/context.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/numbers.h"

#include <algorithm>
#include <cstring>

namespace rip {

// Characters are laid one after the other into blocks.
struct text_block {
    // The blocks form a list from the newest, which name_table::blocks points to, down to the
    // oldest. ps_names_restore frees from the head, so this order must follow the order of the
    // names' numbers.
    text_block* older;
    uint32_t first_name; // the first name whose characters lie here
    // Both count bytes of `chars`, and `used` includes the zero byte behind each text.
    uint32_t used, size;
    char chars[1];
};

namespace {

// A longer text gets a block made to its own size.
constexpr uint32_t text_block_size = 16000;
// A power of two, so that twice the capacity is one as well and a slot can be found with a mask.
// 3000 system names would give 4096 names and 8192 slots, which leaves room for at least 1000
// names before the first grow.
constexpr uint32_t first_capacity = std::bit_ceil(static_cast<uint32_t>(system_name_count) + 1000);

// Reads eight bytes at a time: it runs for every token.
uint32_t hash_text(std::string_view text) {
    constexpr uint64_t k = 0x9E3779B97F4A7C15;
    const char* s = text.data();
    size_t n = text.size();
    // The length goes in first because the short case below repeats characters: "a", "aa" and
    // "aaa" all load the same word and differ by their length alone.
    uint64_t h = n * k;
    uint64_t word;
    for (; n >= 8; n -= 8, s += 8) {
        memcpy(&word, s, 8);
        h = (h ^ word) * k;
        h ^= h >> 32;
    }
    // For 4 to 7 remaining bytes the two reads overlap instead of passing the end: with 5 bytes
    // they cover bytes 0 to 3 and 1 to 4.
    if (n >= 4) {
        uint32_t low, high;
        memcpy(&low, s, 4);
        memcpy(&high, s + n - 4, 4);
        word = low | uint64_t{high} << 32;
    } else if (n)
        word = static_cast<uint8_t>(s[0]) | static_cast<uint64_t>(static_cast<uint8_t>(s[n / 2])) << 8 |
               static_cast<uint64_t>(static_cast<uint8_t>(s[n - 1])) << 16;
    else
        word = 0;
    h = (h ^ word) * k;
    return static_cast<uint32_t>(h >> 32);
}

// What every instance starts with, made once in the process.
struct system_table {
    // Twice as many slots as names keeps the table at most half full, so a search always meets a
    // free slot and ends.
    uint32_t slots[first_capacity * 2] = {};
    uint32_t hashes[system_name_count];
    system_table() {
        for (uint32_t i = 0; i < static_cast<uint32_t>(system_name_count); ++i) {
            // The hash is stored even for a repeated name, since text_of looks it up by number.
            hashes[i] = hash_text(system_names[i]);
            if (system_name_index(system_names[i]) != static_cast<int>(i))
                continue; // stands in several lists
            uint32_t at = hashes[i] & (first_capacity * 2 - 1);
            while (slots[at])
                at = (at + 1) & (first_capacity * 2 - 1);
            slots[at] = i + 1;
        }
    }
};
// The table is built on the first call, and later calls share it. Instances copy its slots but
// read its hashes in place.
const system_table& system_text() {
    static const system_table table;
    return table;
}

struct known_text {
    std::string_view text;
    uint32_t hash;
};
known_text text_of(const name_table& names, uint32_t index) {
    if (index < static_cast<uint32_t>(system_name_count))
        return {system_names[index], system_text().hashes[index]};
    // `texts` starts with the first name that is no system name, so numbers are shifted down by
    // system_name_count.
    const name_text& t = names.texts[index - system_name_count];
    return {{t.chars, t.length}, t.hash};
}

// The slot of the name, or the free one where it belongs.
uint32_t find_slot(const name_table& names, std::string_view text, uint32_t hash) {
    uint32_t at = hash & names.slot_mask;
    for (; names.slots[at]; at = (at + 1) & names.slot_mask) {
        known_text known = text_of(names, names.slots[at] - 1);
        // Comparing the hashes first spares most comparisons of characters while the search passes
        // other names.
        if (known.hash == hash && known.text == text)
            break;
    }
    return at;
}

// Doubles the capacity and rebuilds the slots, because a name's place depends on the mask. The old
// slots, mask and capacity stay in force until all three arrays have their new size, so after a
// VMerror the table still works with the names it has.
rip_status grow(rip_context* ctx) {
    name_table& names = ctx->names;
    uint32_t capacity = names.capacity * 2;
    auto* slots = mem_new_array<uint32_t>(ctx, size_t{capacity} * 2);
    if (!slots || !mem_resize(ctx, names.texts, capacity - system_name_count) ||
        !mem_resize(ctx, names.bindings, capacity)) {
        mem_free(ctx, slots);
        // The dictionary stack holds its own copy of this pointer. One resize may have moved the
        // array even though another request failed, so the copy is renewed on both paths.
        ctx->dstack.bindings = names.bindings;
        return rip_status::VMerror;
    }
    ctx->dstack.bindings = names.bindings;
    // Only the added part is cleared, as the bindings of existing names stay valid. This needs the
    // old names.capacity, which is therefore replaced last.
    memset(static_cast<void*>(names.bindings + names.capacity), 0, (capacity - names.capacity) * sizeof(name_binding));
    uint32_t mask = capacity * 2 - 1;
    // In the order of their numbers: ps_names_restore relies on older names lying first on the way.
    for (uint32_t i = 0; i < names.count; ++i) {
        // A repeated system name is found under its first number, so its later numbers get no
        // slot, just as in system_table.
        if (i < static_cast<uint32_t>(system_name_count) && system_name_index(system_names[i]) != static_cast<int>(i))
            continue;
        uint32_t at = text_of(names, i).hash & mask;
        while (slots[at])
            at = (at + 1) & mask;
        slots[at] = i + 1;
    }
    mem_free(ctx, names.slots);
    names.slots = slots;
    names.slot_mask = mask;
    names.capacity = capacity;
    return rip_status::ok;
}

// A copy of the characters with a zero byte behind them.
const char* keep_text(rip_context* ctx, std::string_view text) {
    name_table& names = ctx->names;
    text_block* block = names.blocks;
    // `<=` keeps a byte for the closing zero: 10 free bytes take a text of at most 9. Just the
    // newest block is tried, and what is left in older ones stays unused.
    if (!block || block->size - block->used <= text.size()) {
        uint32_t size = std::max(text_block_size, static_cast<uint32_t>(text.size()) + 1);
        block = static_cast<text_block*>(mem_alloc(ctx, sizeof(text_block) + size));
        if (!block)
            return nullptr;
        block->older = names.blocks;
        // The caller raises the count after this call, so names.count is still the number the new
        // name will get.
        block->first_name = names.count;
        block->used = 0;
        block->size = size;
        names.blocks = block;
    }
    char* chars = block->chars + block->used;
    memcpy(chars, text.data(), text.size());
    chars[text.size()] = 0;
    block->used += static_cast<uint32_t>(text.size()) + 1;
    return chars;
}

} // namespace

rip_status ps_names_init(rip_context* ctx) {
    name_table& names = ctx->names;
    // Clearing comes first: if an allocation below fails, ps_names_free walks the block list,
    // which must be empty by then.
    names = {};
    names.count = system_name_count;
    names.capacity = first_capacity;
    names.slot_mask = first_capacity * 2 - 1;
    // Copying the finished slots avoids inserting each system name again. The copy fits because
    // slot_mask is built from the same first_capacity.
    names.slots = static_cast<uint32_t*>(mem_dup(ctx, system_text().slots, sizeof system_table::slots));
    names.texts = static_cast<name_text*>(mem_alloc(ctx, (first_capacity - system_name_count) * sizeof(name_text)));
    names.bindings = mem_new_array<name_binding>(ctx, first_capacity);
    ctx->dstack.bindings = names.bindings;
    if (names.slots && names.texts && names.bindings)
        return rip_status::ok;
    ps_names_free(ctx);
    return rip_status::VMerror;
}

void ps_names_free(rip_context* ctx) {
    name_table& names = ctx->names;
    while (text_block* block = names.blocks) {
        names.blocks = block->older;
        mem_free(ctx, block);
    }
    mem_free(ctx, names.slots);
    mem_free(ctx, names.texts);
    mem_free(ctx, names.bindings);
    names = {};
    ctx->dstack.bindings = nullptr;
}

// `count` must not be less than system_name_count, since system names have no entry in `texts` to
// find their slot by. Values of the forgotten names must not be used afterwards, because their
// numbers are given out again.
void ps_names_restore(rip_context* ctx, uint32_t count) {
    name_table& names = ctx->names;
    // The newest first: nothing that stays was put behind one of them.
    while (names.count > count) {
        const name_text& last = names.texts[names.count - 1 - system_name_count];
        uint32_t at = last.hash & names.slot_mask;
        // Slots hold a number plus one, and for the last name that is exactly names.count.
        while (names.slots[at] != names.count)
            at = (at + 1) & names.slot_mask;
        names.slots[at] = 0;
        --names.count;
        // After the decrement this is the removed name's number. The next name to receive it must
        // not inherit the old binding.
        names.bindings[names.count] = {};
    }
    // A block whose first name is forgotten holds no text of a name that stays, because later
    // names lie in it or in newer blocks.
    while (names.blocks && names.blocks->first_name >= count) {
        text_block* block = names.blocks;
        names.blocks = block->older;
        mem_free(ctx, block);
    }
    if (text_block* block = names.blocks) { // it also holds text of names that stay
        const name_text& last = names.texts[count - 1 - system_name_count];
        // The space behind the last remaining text is used again: if that text starts at offset
        // 120 and has 5 characters, `used` becomes 126. Such a name exists, because a block that
        // is still here began with a number below `count`.
        block->used = static_cast<uint32_t>(last.chars - block->chars) + last.length + 1;
    }
}

// Looks the text up and adds it if it is new. The count and the slot change last, so a failure on
// the way leaves the set of names as it was.
ps_value ps_name_intern(rip_context* ctx, std::string_view text) {
    name_table& names = ctx->names;
    constexpr uint64_t hashed_in_one_unit = 4; // A name may be as long as a string.
    // The work is charged by length, 100 units for 400 characters, and the name is made whatever
    // the call returns.
    static_cast<void>(rip_spend(ctx, text.size() / hashed_in_one_unit));
    uint32_t hash = hash_text(text);
    uint32_t at = find_slot(names, text, hash);
    if (names.slots[at])
        return ps_name_of_index(names.slots[at] - 1);
    // From here on lengths are kept in 32 bits, and the closing zero must fit as well.
    if (text.size() > INT32_MAX)
        return rip_status::limitcheck;
    if (names.count == names.capacity) {
        if (rip_status error = grow(ctx); failed(error))
            return error;
        // The slot found before belonged to the old, smaller table.
        at = find_slot(names, text, hash);
    }
    const char* chars = keep_text(ctx, text);
    if (!chars)
        return rip_status::VMerror;
    names.texts[names.count - system_name_count] = {chars, static_cast<uint32_t>(text.size()), hash};
    // With 5000 names the new one gets number 5000, and its slot holds 5001, the raised count.
    names.slots[at] = ++names.count;
    return ps_name_of_index(names.count - 1);
}

ps_value ps_name_intern_hex_escapes(rip_context* ctx, std::string_view text) {
    if (text.find('#') == text.npos)
        return ps_name_intern(ctx, text);
    char small[256];
    // Decoding never lengthens the text, so a buffer of the source's size is enough.
    mem_holder<char> large(ctx, text.size() > sizeof small ? static_cast<char*>(mem_alloc(ctx, text.size())) : nullptr);
    if (text.size() > sizeof small && !large)
        return rip_status::VMerror;
    char* chars = large ? large.get() : small;
    size_t n = 0;
    int escapes = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        // A `#` without a hexadecimal digit behind it stays as an ordinary character.
        int first = text[i] == '#' && i + 1 < text.size() ? hex_digit(text[i + 1]) : -1;
        if (first < 0) {
            chars[n++] = text[i];
            continue;
        }
        if (++escapes > 1024)
            return rip_status::limitcheck;
        // One digit is enough: "A#20B" becomes "A B", while "A#4" becomes "A" and a byte of value
        // 4.
        int second = i + 2 < text.size() ? hex_digit(text[i + 2]) : -1;
        chars[n++] = static_cast<char>(second < 0 ? first : first * 16 + second);
        i += second < 0 ? 1 : 2;
    }
    return ps_name_intern(ctx, {chars, n});
}

ps_value ps_name_find(const rip_context* ctx, std::string_view text) {
    uint32_t slot = ctx->names.slots[find_slot(ctx->names, text, hash_text(text))];
    return slot ? ps_name_of_index(slot - 1) : ps_no_value;
}

// The view points at the stored characters. Growing the table doesn't move them, but it ends with
// the name itself in ps_names_restore or ps_names_free.
std::string_view ps_name_chars(const rip_context* ctx, ps_value name) {
    return text_of(ctx->names, ps_name_index(name)).text;
}

ps_value ps_to_name(rip_context* ctx, ps_value value) {
    if (value.is_name())
        return value.literal();
    return ps_is_string(value) ? ps_name_intern(ctx, value.as<ps_string>()->text()) : value;
}

// The statuses of errors lie this far apart.
constexpr int error_step = static_cast<int>(rip_status::configurationerror) - static_cast<int>(rip_status::undefined);

ps_value ps_error_name(rip_status code) {
    // `undefined` gives place 1 and configurationerror place 2; a status that is no failure gives
    // place 0, the name `none`.
    const int place =
        failed(code) ? 1 + (static_cast<int>(code) - static_cast<int>(rip_status::undefined)) / error_step : 0;
    return ps_sysname(no_error_name + place);
}

rip_status ps_error_from_name(ps_value name) {
    // For a value that is no system name this is -1 - 391 = -392, and the test for a positive
    // place below turns it into `undefined`.
    const int place = ps_sysname_index(name) - no_error_name;
    if (place == 0)
        return rip_status::ok;
    const auto code = static_cast<rip_status>(static_cast<int>(rip_status::undefined) + (place - 1) * error_step);
    return place > 0 && code <= rip_status::finished ? code : rip_status::undefined;
}

ps_value ps_type_name(ps_type type) {
    // The type's number is the index, so the entries must keep the order of ps_type.
    static constexpr ps_value names[type_count] = {
        "operatortype"_n, "booleantype"_n, "dicttype"_n,     "fontIDtype"_n,   "fonttype"_n,         "integertype"_n,
        "marktype"_n,     "nametype"_n,    "nulltype"_n,     "realtype"_n,     "savetype"_n,         "gstatetype"_n,
        "processtype"_n,  "pathtype"_n,    "shapetype"_n,    "locktype"_n,     "conditiontype"_n,    "dicttype"_n,
        "dicttype"_n,     "dicttype"_n,    "opaquetype"_n,   "opaquetype"_n,   "dicttype"_n,         "dicttype"_n,
        "dicttype"_n,     "dicttype"_n,    "dicttype"_n,     "PDFfiletype"_n,  "PDFreferencetype"_n, "PDFstreamtype"_n,
        "PDFfonttype"_n,  "warptype"_n,    "userdef1type"_n, "userdef1type"_n, "stringtype"_n,       "filetype"_n,
        "arraytype"_n,    "dicttype"_n};
    return names[type];
}

ps_value ps_binary_sysname(unsigned index) {
    static constexpr std::string_view names[] = {
#include "rip/kernel/names/binary.inc"
    };
    static constexpr auto values = [] {
        std::array<ps_value, std::size(names)> table{};
        for (size_t i = 0; i < table.size(); ++i)
            table[i] = names[i].empty() ? ps_value(rip_status::ok) : ps_sysname(system_name_index(names[i]));
        return table;
    }();
    // Numbers past the end of the table are answered like entries without a name.
    return index < values.size() ? values[index] : ps_value(rip_status::ok);
}

} // namespace rip
