// MD5 (RFC 1321), and digests of objects.
#include "rip/kernel/digest.h"

#include "rip/kernel/context.h"
#include "rip/kernel/objects.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

namespace rip {

namespace {

// The walk is recursive, so this also bounds the native stack that it needs.
constexpr int deepest_walk = 1000; // deeper objects add their attributes only

// Entry i is the whole part of |sin(i + 1)| times 2 to the 32nd, with the angle in radians; entry
// 0 is 0xd76aa478. The table may be filled only at program start, so static initializers elsewhere
// must not compute digests.
const std::array<uint32_t, 64> sines = [] {
    std::array<uint32_t, 64> table{};
    for (size_t i = 0; i < 64; ++i)
        table[i] = static_cast<uint32_t>(std::floor(std::fabs(std::sin(static_cast<double>(i + 1))) * 0x1p32));
    return table;
}();

// Each of the four rounds is a loop of its own that the compiler unrolls. That takes two thirds of the time.
void md5_block(uint32_t* state, const uint8_t* bytes) {
    uint32_t words[16];
    // The copy allows input at any alignment. It takes the words in the machine's byte order, and
    // MD5 needs them little-endian.
    memcpy(words, bytes, 64);
    uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
    // Each step computes one new word and moves the other three along, so after 16 steps the
    // variables have their first roles again. The word index is reduced here, which lets the
    // rounds pass numbers above 15.
    const auto step = [&](uint32_t f, uint32_t word, uint32_t sine, int shift) {
        const uint32_t next = b + std::rotl(a + f + sines[sine] + words[word % 16], shift);
        a = d;
        d = c;
        c = b;
        b = next;
    };
#pragma GCC unroll 16
    for (uint32_t i = 0; i < 16; ++i)
        step((b & c) | (~b & d), i, i, 7 + 5 * static_cast<int>(i % 4));
#pragma GCC unroll 16
    for (uint32_t i = 0; i < 16; ++i) {
        constexpr int shifts[4] = {5, 9, 14, 20};
        // The words are taken five apart: i = 3 gives 16, which is word 0.
        step((d & b) | (~d & c), 5 * i + 1, 16 + i, shifts[i % 4]);
    }
#pragma GCC unroll 16
    for (uint32_t i = 0; i < 16; ++i) {
        constexpr int shifts[4] = {4, 11, 16, 23};
        // Here they are three apart: i = 4 gives 17, which is word 1.
        step(b ^ c ^ d, 3 * i + 5, 32 + i, shifts[i % 4]);
    }
#pragma GCC unroll 16
    for (uint32_t i = 0; i < 16; ++i) {
        constexpr int shifts[4] = {6, 10, 15, 21};
        // Here they are seven apart: i = 3 gives 21, which is word 5.
        step(c ^ (b | ~d), 7 * i, 48 + i, shifts[i % 4]);
    }
    // Adding to the former state, instead of replacing it, chains each block to those before it.
    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
}

// Feeds a value and all it contains into the MD5 context. walk() handles one value and calls
// content() for an object, which calls walk() again for the parts.
struct walker {
    rip_context* ctx;
    md5_ctx* md5;
    // The links live in the stack frames of walk() and lead from the current object up to the
    // root.
    struct link {
        const ps_object* object;
        const link* above;
        int depth;
    };

    // This adds the raw bytes of the value, so the digest depends on the width of the type: an int
    // zero adds four bytes.
    template<class T> void add(T value) { md5_update(md5, &value, sizeof value); }
    void add(std::string_view text) { md5_update(md5, text.data(), text.size()); }

    void walk(ps_value v, const link* above) {
        if (!v.is_object()) {
            if (v.is_name()) { // its number means nothing to other instances
                add(v.bits & 7);
                add(ps_name_chars(ctx, v));
            }
            add(v.is_name() ? 0 : v.bits);
            return;
        }
        const ps_object* o = v.object();
        // An object inside itself adds nothing, which ends cycles. Only the objects above are
        // compared, so one that is reached by two separate paths is walked twice.
        for (const link* l = above; l; l = l->above)
            if (l->object == o)
                return;
        // Objects that share others can stand for billions. What is left out after that doesn't matter: the page fails.
        constexpr uint64_t per_object = platform::work_budget::per_mark / 3;
        // The charge falls due on each visit, also for an object that was met before on another
        // path.
        if (failed(rip_spend_on_shared(ctx, per_object)))
            return;
        link here{o, above, above ? above->depth + 1 : 0};
        // Other attribute bits are masked out, so they don't affect the digest.
        add(o->attributes & (attr_access | attr_global | attr_procedure | attr_operator | attr_packed));
        // The root has depth 0, so objects down to depth 999 add their content.
        if (here.depth < deepest_walk)
            content(o, &here);
    }

    void content(const ps_object* o, const link* here) {
        switch (o->type) {
        case type_operator: {
            auto* op = static_cast<const ps_operator*>(o);
            add(op->run);
            add(op->variant);
            walk(op->name, here);
            walk(op->data, here);
            break;
        }
        case type_number:
            add(static_cast<const ps_number*>(o)->value);
            break;
        case type_string:
            add(static_cast<const ps_string*>(o)->text());
            break;
        case type_array:
            for (ps_value item : *static_cast<const ps_array*>(o))
                walk(item, here);
            break;
        case type_dict:
            dictionary(static_cast<const ps_dict*>(o), here);
            break;
        case type_pdf_reference:
            // The object that the reference points to is not followed.
            add(static_cast<const pdf_reference*>(o)->number);
            add(static_cast<const pdf_reference*>(o)->generation);
            break;
        case type_pdf_stream: {
            auto* stream = static_cast<const pdf_stream*>(o);
            // The data itself is not read. Its offset and length represent it.
            walk(stream->dictionary, here);
            add(stream->offset);
            add(stream->length);
            break;
        }
        case type_file:
            // Nothing is read from a file, so two files with equal attributes add the same bytes.
            add(0);
            break;
        default:
            break;
        }
    }

    void dictionary(const ps_dict* dict, const link* here) {
        // Slot order depends on the hash table and not just on the content. If all keys are names,
        // the entries can be sorted to make equal dictionaries give equal digests.
        bool by_name = std::all_of(dict->begin(), dict->end(),
                                   [](const dict_entry& entry) { return !entry.used() || entry.key.is_name(); });
        // `count` must equal the number of used slots, because the copy below fills exactly that
        // many. The copies take no references. With other keys, or without memory, the entries are
        // added in slot order and without the brackets.
        mem_holder<dict_entry> entries(
            ctx, by_name ? static_cast<dict_entry*>(mem_alloc(ctx, dict->count * sizeof(dict_entry))) : nullptr);
        if (entries) {
            dict_entry* end = std::copy_if(dict->begin(), dict->end(), entries.get(),
                                           [](const dict_entry& entry) { return entry.used(); });
            // The characters are compared, as name numbers differ between instances.
            std::sort(entries.get(), end, [this](const dict_entry& a, const dict_entry& b) {
                return ps_name_chars(ctx, a.key) < ps_name_chars(ctx, b.key);
            });
            add(std::string_view("<<"));
            for (dict_entry* entry = entries.get(); entry != end; ++entry) {
                add(ps_name_chars(ctx, entry->key));
                walk(entry->value, here);
            }
            add(std::string_view(">>"));
        } else
            for (const dict_entry& entry : *dict)
                if (entry.used()) {
                    walk(entry.key, here);
                    walk(entry.value, here);
                }
        if (dict->represents && dict->represents->type == type_function) {
            const auto program = upcalls.program_of_function(dict->represents);
            // The braces select the string_view overload, because a template can't deduce its type
            // from them.
            add({reinterpret_cast<const char*>(program.data()), program.size()});
        }
    }
};

} // namespace

void md5_init(md5_ctx* md5) { *md5 = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, 0, {}}; }

void md5_update(md5_ctx* md5, const void* data, size_t n) {
    // Leaving early for n = 0 also permits a null `data`.
    if (!md5 || !n)
        return;
    auto* bytes = static_cast<const uint8_t*>(data);
    // `length` counts all bytes so far, and its remainder says how many wait in the buffer. With 6
    // waiting, an update of 100 fills the buffer with 58 and leaves 42.
    size_t held = md5->length % 64;
    md5->length += n;
    if (held) {
        size_t part = std::min(n, 64 - held);
        memcpy(md5->buffer + held, bytes, part);
        if (held + part < 64)
            return;
        md5_block(md5->state, md5->buffer);
        bytes += part, n -= part;
    }
    // Whole blocks are hashed where they lie, without a copy.
    for (; n >= 64; bytes += 64, n -= 64)
        md5_block(md5->state, bytes);
    memcpy(md5->buffer, bytes, n);
}

void md5_final(md5_ctx* md5, uint8_t digest[16]) {
    static constexpr uint8_t padding[64] = {0x80};
    // This must be read before the padding, which also increases `length`.
    uint64_t bits = md5->length * 8;
    // One to 64 bytes bring the length to 56 modulo 64, leaving room for the eight bytes of the
    // bit count. A remainder of 55 takes 1 byte, and 56 takes 64.
    md5_update(md5, padding, 1 + (119 - md5->length % 64) % 64);
    md5_update(md5, &bits, 8);
    // The context is cleared after this, so it needs md5_init before it is used again.
    memcpy(digest, md5->state, 16);
    *md5 = {};
}

void md5_update_object(rip_context* ctx, md5_ctx* md5, ps_value value) {
    // The difference in length shows how much the walk has added: 100 bytes cost 200 units. Here
    // `md5` must not be null, though md5_update would accept it.
    const uint64_t before = md5->length;
    walker{ctx, md5}.walk(value, nullptr);
    constexpr uint64_t per_byte = 2;
    static_cast<void>(rip_spend_on_shared(ctx, (md5->length - before) * per_byte)); // Whoever runs the program ends it.
}

ps_value md5_final_to_string(rip_context* ctx, md5_ctx* md5) {
    // The string is global whatever the current VM mode, and holds the 16 raw bytes, not
    // hexadecimal digits. If it can't be made, the context is left unfinished.
    ps_string* text = ps_string_new(ctx, 16, attr_global);
    if (!text)
        return rip_status::VMerror;
    md5_final(md5, text->bytes);
    return text;
}

// The value is only borrowed. The result is a new string, or VMerror.
ps_value ps_object_digest(rip_context* ctx, ps_value value) {
    md5_ctx md5;
    md5_init(&md5);
    md5_update_object(ctx, &md5, value);
    return md5_final_to_string(ctx, &md5);
}

} // namespace rip
