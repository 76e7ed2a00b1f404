// From strings to glyphs: encodings, and the codes of composite fonts.
#include "rip/fonts/cmap.h"
#include "rip/fonts/dictprograms.h"
#include "rip/fonts/operators.h"
#include "rip/graphics/gstate.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace rip {

namespace {

using text_bytes = std::span<const uint8_t>;

// ----- base fonts and CIDFonts

uint32_t mapped_cid(const font_record& record, uint32_t cid) {
    const ps_value map = record.cid_map;
    // Without a map the CID is itself the glyph number.
    if (!map)
        return cid;
    // An integer map is an offset. A negative one works too, because the unsigned sum wraps
    // around: CID 5 with -2 gives 3.
    if (map.is_int())
        return cid + static_cast<uint32_t>(map.integer());
    if (ps_is_dict(map)) {
        const ps_value glyph = numbered_entry(map, cid);
        return glyph.is_int() ? static_cast<uint32_t>(glyph.integer()) : 0;
    }
    // The strings of an array count as one, and an entry may begin in one of them and end in the next.
    size_t at = size_t{cid} * record.cid_map_width, missing = record.cid_map_width;
    uint32_t glyph = 0;
    // `at` counts from the start of the current string. With two bytes per entry and strings of 5
    // bytes, CID 2 starts at 4: its first byte ends the first string, `at` falls from 5 to 0, and
    // its second byte begins the next string.
    for (ps_value part : ps_is_array(map) ? std::span<const ps_value>(*map.as<ps_array>()) : std::span(&map, 1)) {
        const font_bytes bytes = string_bytes(part);
        for (; at < bytes.size() && missing; --missing)
            glyph = glyph << 8 | bytes[at++];
        if (!missing)
            return glyph;
        // Bytes are still missing here, so `at` has reached or passed the end of this string and
        // the subtraction can't wrap. A string that lies wholly before the entry is skipped in the
        // same way.
        at -= bytes.size();
    }
    // The strings ended before the entry did. What was read of it is dropped in favour of glyph 0.
    return 0;
}

void choose_by_cid(text_code& c, const font_record& record) {
    const uint32_t cid = c.selector.is_int() ? static_cast<uint32_t>(c.selector.integer()) : 0;
    c.glyph = record.program->glyph_present(mapped_cid(record, cid));
    // CID 0 counts as .notdef only without a map, since a map may send it to a real glyph.
    c.notdef = c.glyph == 0 || (cid == 0 && !record.cid_map);
}

// Looks the selector up in CharStrings. What it finds there decides how the glyph is drawn: a
// procedure is run, an integer is a glyph number in the program, and a string is a charstring
// known by its name.
void choose_by_name(text_code& c, const font_record& record) {
    const auto* glyphs = record.char_strings.as<ps_dict>();
    ps_value name = c.selector.literal();
    ps_value found = font_entry(glyphs, name);
    if (found == ps_no_value) {
        name = ".notdef"_n;
        found = font_entry(glyphs, name);
    }
    // This is also true if the encoding asked for .notdef itself, not only after the fallback
    // above.
    c.notdef = name == ".notdef"_n;
    if (ps_is_procedure(found)) {
        c.procedure = found;
    } else if (int32_t number; ps_get_int(found, &number)) {
        // Numbers from first_named_glyph on are kept apart from glyph numbers, so an entry outside
        // the range becomes glyph 0 and counts as .notdef.
        const bool valid = number >= 0 && static_cast<uint32_t>(number) < first_named_glyph;
        c.glyph = valid ? record.program->glyph_present(static_cast<uint32_t>(number)) : 0;
        c.notdef = c.notdef || c.glyph == 0;
    } else if (ps_is_string(found)) {
        // `name` may have become .notdef by now, so the glyph is that of the entry found and not
        // of the one asked for.
        c.glyph = glyph_of_charstring(name);
    }
}

// Null and other entries that aren't names read as .notdef, so the caller gets a name in each
// case.
ps_value encoded(const font_record& record, int32_t code) {
    const ps_value name = numbered_entry(record.encoding, static_cast<uint32_t>(code));
    return name.is_name() ? name.literal() : ".notdef"_n;
}

// A character of a font that isn't composite. In base fonts an integer selector is a character code.
text_code character(ps_dict* dict, const rip_matrix& outer, int32_t code, ps_value selector) {
    const font_instance* font = font_of_dict(dict);
    const font_record& record = *font->record;
    text_code c{dict, {}, selector, rip_status::ok, 0, code, code, 1, record.vertical, false};
    // The font's own matrix applies first, then what leads from there to the device.
    mtx_concat(c.matrix, font->matrix, outer);
    if (!record.by_cid() && selector.is_int()) {
        // For a base font the selector replaces the `code` argument, which may be the code that a
        // CMap has read.
        c.code = static_cast<int32_t>(selector.integer());
        // BuildGlyph and outline fonts want a glyph name. BuildChar wants the character code, so
        // there the selector stays an integer.
        if (record.build_glyph || !record.by_procedure())
            c.selector = encoded(record, c.code);
    }
    if (record.by_procedure()) {
        // BuildGlyph wins if the font has both procedures.
        c.procedure = record.build_glyph ? record.build_glyph : record.build_char;
        c.notdef = record.by_cid() ? c.selector == ps_value::of_int(0) : c.selector == ".notdef"_n;
    } else if (record.by_cid()) {
        choose_by_cid(c, record);
    } else {
        choose_by_name(c, record);
    }
    return c;
}

// Fonts with only BuildChar know codes, not names. -1: neither the name nor .notdef has a code.
int32_t code_of_name(const font_record& record, ps_value name) {
    // The search goes from code 0 upwards, so a name that is encoded twice gets its lowest code.
    // The second round looks for .notdef in the same way.
    const auto* names = record.encoding.as<ps_array>();
    for (ps_value wanted : {name.literal(), ".notdef"_n}) {
        const ps_value* found = std::find_if(names->begin(), names->end(),
                                             [&](ps_value v) { return v.is_name() && v.literal() == wanted; });
        if (found != names->end())
            return static_cast<int32_t>(found - names->begin());
    }
    return -1;
}

// For such fonts a glyph name must go through code_of_name before it reaches character().
bool knows_codes_only(const font_record& record) { return record.type == font_type::type3 && !record.build_glyph; }

// The translation is left out, so the matrices of the characters don't depend on where the origin
// of user space lies on the page.
rip_matrix user_to_device(const rip_context* ctx) {
    const rip_matrix& m = ctx->gs->ctm;
    return {m.a, m.b, m.c, m.d, 0, 0};
}

// ----- composite fonts

// A font on the way down from the root, with the matrix that applies after its own.
struct font_level {
    ps_dict* dict; // This is null if an escape or a shift has chosen a font that isn't there.
    rip_matrix outer;

    // Null for a base font as well as for a missing one; a caller that must tell them apart looks
    // at `dict`.
    const composite_record* parts() const { return dict ? font_of_dict(dict)->record->composite : nullptr; }
    // Escapes and shifts choose a descendant until the next ones come.
    bool is_modal() const {
        const int32_t type = parts() ? parts()->map_type : 0;
        return type == 3 || type == 7 || type == 8;
    }
};

// Decodes one string. `levels` holds the fonts chosen by escapes and shifts, which last from
// character to character; fonts chosen by the code itself are found anew in descend() and leave no
// trace. The root must be composite, and each string starts again from it.
class composite_decoder {
public:
    composite_decoder(const font_level& root, std::vector<text_code>& codes) : levels{root}, out(codes) {}

    rip_status decode(text_bytes text) {
        const composite_record& root = *levels[0].parts();
        while (!text.empty()) {
            rip_status status;
            if (root.map_type == 8 && (text[0] == root.shift_in || text[0] == root.shift_out)) {
                // Shifts choose directly below the root: shift_out takes descendant 1 and shift_in
                // descendant 0, whatever was chosen before.
                levels.resize(1);
                status = enter(take(text) == root.shift_out);
            } else if ((root.map_type == 3 || root.map_type == 7) && text[0] == root.escape) {
                status = escape(root, text);
            } else {
                status = next_character(text);
            }
            if (failed(status))
                return status;
        }
        return rip_status::ok;
    }

private:
    // This count includes the root, so three choices can stand below it.
    static constexpr size_t most_modal_levels = 4;
    static constexpr int most_levels = 5;

    // The caller makes sure that a byte is left.
    static uint32_t take(text_bytes& text) {
        const uint32_t byte = text[0];
        text = text.subspan(1);
        return byte;
    }

    static rip_status descendant(const font_level& from, uint32_t number, font_level& to) {
        const composite_record& parts = *from.parts();
        if (number >= parts.fonts.size())
            return rip_status::rangecheck;
        // Two steps lead to the font: the number picks an entry of Encoding, and that entry picks
        // one of FDepVector. The array is the font's own and not a copy, so its element is tested
        // again here.
        const ps_value font = parts.descendants->items[parts.fonts[number]];
        if (!ps_is_dict(font) || !font_of_dict(font.as<ps_dict>()))
            return rip_status::invalidfont;
        to.dict = font.as<ps_dict>();
        // The parent's matrix goes between the descendant's own matrix and what already applied to
        // the parent.
        mtx_concat(to.outer, font_of_dict(from.dict)->matrix, from.outer);
        return rip_status::ok;
    }

    rip_status enter(uint32_t number) {
        if (levels.size() == most_modal_levels)
            return rip_status::limitcheck;
        // A missing font is an error only if a character follows.
        font_level next{};
        if (levels.back().dict && number < levels.back().parts()->fonts.size())
            if (rip_status status = descendant(levels.back(), number, next); failed(status))
                return status;
        // An empty level is pushed too. It lets a following escape or shift choose another font,
        // while next_character() reports rangecheck if a character comes first.
        levels.push_back(next);
        modal_number = number;
        return rip_status::ok;
    }

    // An escape goes up one level, unless the last one has just chosen a font with escapes of its own; the byte after
    // it chooses a descendant there, or is another escape.
    rip_status escape(const composite_record& root, text_bytes& text) {
        take(text);
        // With escape 255 and a descendant 1 that has escapes too, 255 1 255 2 stays in descendant
        // 1 and chooses 2 there. A further 255 3 first leaves that choice and then takes 3 from
        // descendant 1.
        if (!(just_chosen && levels.back().is_modal()) && levels.size() > 1)
            levels.pop_back();
        just_chosen = false;
        if (text.empty())
            return rip_status::rangecheck;
        const bool doubled = text[0] == root.escape;
        // The second escape is left in the text, so decode() calls here again and goes up one more
        // level. At the root of type 7 a doubled escape instead adds 256 to the number: 255 255 2
        // chooses 258.
        if (doubled && (root.map_type != 7 || levels.size() > 1))
            return rip_status::ok;
        if (doubled)
            take(text);
        if (text.empty())
            return rip_status::rangecheck;
        just_chosen = true;
        return enter(take(text) + (doubled ? 256 : 0));
    }

    rip_status next_character(text_bytes& text) {
        // Characters that come before an escape or shift use descendant 0, at each level that has
        // such choices.
        while (levels.back().is_modal())
            if (rip_status status = enter(0); failed(status))
                return status;
        if (!levels.back().dict)
            return rip_status::rangecheck;
        just_chosen = false;
        const text_bytes before = text;
        const uint32_t lead = take(text);
        if (rip_status status = descend(levels.back(), lead, text, 0); failed(status))
            return status;
        // A successful descend() has appended exactly one code, so the last one belongs to this
        // character.
        text_code& c = out.back();
        const size_t length = before.size() - text.size();
        // Taking the value also clears it, or the next character would inherit the code of this
        // one.
        const std::optional<int32_t> from_cmap = std::exchange(base_font_code, std::nullopt);
        uint32_t whole = modal_number;
        // The number of the chosen font goes above the bytes read: font 1 and byte 0x41 give
        // 0x141. Without escapes or shifts the number is 0.
        for (uint8_t byte : before.first(length))
            whole = whole << 8 | byte;
        c.root_code = from_cmap.value_or(static_cast<int32_t>(whole));
        c.nbytes = static_cast<uint8_t>(length);
        // A WMode in the root overrules that of the base font, even if it is 0.
        if (const font_record& root = *font_of_dict(levels[0].dict)->record; root.has_wmode)
            c.vertical = root.vertical;
        return rip_status::ok;
    }

    // Each font reads its code from `lead`, which is what its parent has left of the last byte, and the bytes after it.
    rip_status descend(const font_level& font, uint32_t lead, text_bytes& text, int depth) {
        const composite_record* parts = font.parts();
        if (!parts) {
            out.push_back(character(font.dict, font.outer, static_cast<int32_t>(lead), ps_value::of_int(lead)));
            return rip_status::ok;
        }
        if (depth >= most_levels)
            return rip_status::limitcheck;
        if (parts->map_type == 9)
            return descend_by_cmap(font, lead, text, depth);
        uint32_t chosen = 0;
        if (rip_status status = split(*parts, lead, text, chosen); failed(status))
            return status;
        font_level next{};
        const rip_status status = descendant(font, chosen, next);
        return failed(status) ? status : descend(next, lead, text, depth + 1);
    }

    // Takes the number of a descendant out of the code; `lead` becomes what is left for that descendant.
    static rip_status split(const composite_record& parts, uint32_t& lead, text_bytes& text, uint32_t& chosen) {
        // Type 4 splits one byte into 1 and 7 bits, type 5 two bytes into 9 and 7, type 2 two
        // bytes into 8 and 8. Code 0x0185 in type 5 gives font 3 and character 5. In type 6 the
        // vector's first byte is the width less one.
        size_t width = parts.map_type == 4 ? 1 : 2;
        if (parts.map_type == 6)
            width = byte_at(parts.parts, 0) + 1;
        // `lead` is already the first byte, so only width - 1 more are needed. Four bytes are what
        // a 32-bit code can hold.
        if (width > 4 || text.size() < width - 1)
            return rip_status::rangecheck;
        for (size_t i = 1; i < width; ++i)
            lead = lead << 8 | take(text);
        if (parts.map_type != 6) {
            const int bits = parts.map_type == 2 ? 8 : 7;
            chosen = lead >> bits;
            lead &= (1U << bits) - 1;
            return rip_status::ok;
        }
        // Each entry is the size of one font's range. With sizes 100 and 50, code 120 is character
        // 20 of font 1. Code 200 lies past both and becomes character 50 of font 2, if there is
        // one.
        for (size_t at = 1; at + width <= parts.parts.size(); at += width, ++chosen) {
            const uint32_t size = get_be_n(&parts.parts[at], static_cast<int>(width));
            if (lead < size)
                break;
            lead -= size;
        }
        return rip_status::ok;
    }

    rip_status descend_by_cmap(const font_level& font, uint32_t lead, text_bytes& text, int depth) {
        const code_map& map = *font.parts()->codes;
        // The CMap wants the whole code in one piece, so `lead` is put back before the bytes that
        // follow. They are only looked at here, not yet taken.
        uint8_t bytes[4] = {static_cast<uint8_t>(lead)};
        const size_t more = std::min<size_t>(text.size(), 3);
        std::copy_n(text.begin(), more, bytes + 1);
        const mapped_code found = map.next({bytes, more + 1});
        font_level next{};
        if (rip_status status = descendant(font, found.font, next); failed(status))
            return status;
        // A code that a rearranged map leaves alone goes on unread, and the descendant splits it
        // by its own rules.
        if (map.rearranged && !found.mapped)
            return descend(next, lead, text, depth + 1);
        // `lead` was taken from the text earlier, so one byte less has to go.
        text = text.subspan(found.nbytes - 1U);
        if (next.parts())
            return descend_by_value(next, found.cid, depth + 1);
        const font_record& record = *font_of_dict(next.dict)->record;
        ps_value selector = found.name ? found.name : ps_value::of_int(found.cid);
        // If the encoding has neither the name nor .notdef, the character falls back to code 0.
        if (found.name && knows_codes_only(record))
            selector = ps_value::of_int(std::max(code_of_name(record, found.name), 0));
        // Font 2 and character 0x41 give 0x241. next_character() puts this in place of the bytes
        // read.
        if (found.mapped && !found.name && !map.rearranged && !record.by_cid())
            base_font_code = static_cast<int32_t>(uint32_t{found.font} << 8 | (found.cid & 0xff));
        out.push_back(character(next.dict, next.outer, static_cast<int32_t>(found.code), selector));
        return rip_status::ok;
    }

    // A CMap has answered a code for a composite descendant. It is the shortest string of that value that the
    // descendant reads as one character.
    rip_status descend_by_value(const font_level& font, uint32_t value, int depth) {
        uint8_t bytes[4];
        store_be_n(value, bytes, 4, 0);
        for (size_t length = 1; length <= 4; ++length) {
            text_bytes code = text_bytes(bytes).last(length);
            const composite_record& parts = *font.parts();
            const mapped_code read = parts.codes ? parts.codes->next(code) : mapped_code{};
            // The test for length 4 comes first because a shift by 32 bits is undefined.
            const bool fits = length == 4 || value >> 8 * length == 0;
            if (!fits || (parts.codes && (!read.in_codespace || read.nbytes != length)))
                continue;
            const uint32_t lead = take(code);
            // Rangecheck may mean that the string was too short, so the next length is tried: 0x41
            // fails as one byte for a type 2 font, then works as 00 41. A failed attempt has
            // appended nothing.
            if (const rip_status status = descend(font, lead, code, depth); status != rip_status::rangecheck)
                return status;
        }
        return rip_status::rangecheck;
    }

    std::vector<font_level> levels; // the root, and what escapes or shifts have chosen below it
    std::vector<text_code>& out;
    uint32_t modal_number = 0;
    // widthshow knows a base font's character by the number of the font and the character's code in it, whatever bytes
    // the CMap has read.
    std::optional<int32_t> base_font_code;
    bool just_chosen = true;
};

} // namespace

rip_status text_decode(rip_context* ctx, ps_dict* font, text_bytes text, std::vector<text_code>& codes) {
    const font_record& record = *font_of_dict(font)->record;
    const rip_matrix outer = user_to_device(ctx);
    // A character takes at least one byte, so this is room enough.
    codes.reserve(codes.size() + text.size());
    if (record.composite)
        return composite_decoder({font, outer}, codes).decode(text);
    // Without a CMap there is no rule that turns bytes into CIDs.
    if (record.by_cid())
        return rip_status::invalidfont;
    for (uint8_t byte : text)
        codes.push_back(character(font, outer, byte, ps_value::of_int(byte)));
    return rip_status::ok;
}

rip_status text_select(rip_context* ctx, ps_dict* font, ps_value selector, std::vector<text_code>& codes) {
    const font_record& record = *font_of_dict(font)->record;
    if (record.composite)
        return rip_status::invalidfont;
    // A CIDFont is asked by number only, a base font by number or by name.
    if (!selector.is_int() && (record.by_cid() || !selector.is_name()))
        return rip_status::typecheck;
    if (selector.is_name() && knows_codes_only(record)) {
        const int32_t code = code_of_name(record, selector);
        // Here a name without a code is an error, unlike in descend_by_cmap(), which uses code 0.
        if (code < 0)
            return rip_status::invalidfont;
        selector = ps_value::of_int(code);
    }
    // -1 stands for no code. It stays for names and CIDs, which then count as 0 bytes of text; an
    // integer given to a base font replaces it.
    text_code c = character(font, user_to_device(ctx), -1, selector.is_name() ? selector.literal() : selector);
    c.root_code = c.code;
    c.nbytes = c.code < 0 ? 0 : 1;
    codes.push_back(c);
    return rip_status::ok;
}

} // namespace rip
