// Windows drivers download TrueType fonts in pieces under made-up names. Where the host supplies the resource category
// HostFontInfo, the start-up files look each such font up by its signature, and the file gets its real name and its
// characters.
#include "rip/distiller/text/fonts.h"

#include "rip/distiller/areas.h"
#include "rip/fonts/cmap.h"
#include "rip/fonts/truetype/sfnt.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/vm.h"

#include <cctype>
#include <charconv>
#include <cstdio>

namespace rip {
namespace {

// Bits of OffDrunOptimizations.
enum host_font_option : int32_t { no_type1_match = 1 << 5, no_type3_match = 1 << 6, no_truetype_match = 1 << 7 };

// An entry that is absent, of another type, or empty gives the same empty view, so callers test
// only for emptiness.
std::string_view text_entry(rip_context* ctx, const ps_dict* dict, std::string_view key) {
    const ps_value value = dist_ps_get(ctx, dict, key);
    if (value.is_name())
        return ps_name_chars(ctx, value);
    return ps_is_string(value) ? value.as<ps_string>()->text() : std::string_view();
}

// A font's signature, and what its names tell beside it.
struct font_match {
    // Both callers of match_font take an empty signature as no match, whatever the host part says.
    std::string signature; // It is empty when the font has none.
    // The match fills in only what the font's own names tell. dist_host_font_read adds the rest
    // once the host has answered.
    dist_host_font host;
};

// The signature is a fixed run of 40 hex digits, eight for each of four table checksums and eight
// for a field of the head table. The host looks fonts up by this text, so the order of the parts
// and the padding with zeros must stay as they are.
std::string dist_truetype_signature(const sfnt_file& file) {
    std::string signature;
    const auto add = [&signature](uint32_t value) {
        // Eight digits and the closing zero.
        char digits[9];
        std::snprintf(digits, sizeof digits, "%08x", value);
        signature += digits;
    };
    for (uint32_t tag : {sfnt_tag("hmtx"), sfnt_tag("head"), sfnt_tag("hhea"), sfnt_tag("maxp")}) {
        // One missing table voids the whole signature, since a shorter one would stand for
        // something else.
        if (!file.has(tag))
            return {};
        add(file.checksum(tag));
    }
    // In a TrueType file these four bytes are the checkSumAdjustment of the head table.
    add(be32_at(file.table(sfnt_tag("head")), 8));
    return signature;
}

// A name that begins with "@" is the vertical form of the font without it.
std::string dist_signature_lookup(rip_context* ctx, const ps_dict* signatures, std::string_view name) {
    // The full name goes through all three lists before the name without "@" is tried, so an entry
    // for the vertical form wins. Within one name the order of the lists decides, and an empty
    // entry counts as a miss.
    for (std::string_view wanted : {name, name.substr(name.starts_with('@') ? 1 : 0)})
        for (const char* list : {"fontname_4", "fontname_6", "fontname_1"})
            if (const ps_value names = dist_ps_get(ctx, signatures, list); ps_is_dict(names))
                if (const std::string_view found = text_entry(ctx, names.as<ps_dict>(), wanted); !found.empty())
                    return std::string(found);
    return {};
}

// The last two digits of a name like MSTT31c5ab02 tell which 256 glyphs of the font this piece has.
font_match dist_mstt_signature(rip_context* ctx, const ps_dict* font, const ps_dict* signatures) {
    const std::string_view name = text_entry(ctx, font, "FontName"), original = text_entry(ctx, font, "OrigFontName");
    uint32_t piece = 0;
    // The length is tested first because the digits are read at fixed places. Parsing must reach
    // the end of the name: "0g" stops after one digit and is refused.
    if (name.size() != 12 || !name.starts_with("MSTT") || original.empty() ||
        text_entry(ctx, font, "OrigFontType") != "TrueType" ||
        std::from_chars(name.data() + 10, name.data() + 12, piece, 16).ptr != name.data() + 12)
        return {};
    font_match match{dist_signature_lookup(ctx, signatures, original), {}};
    // MSTT31c5ab02 ends in 02, so the piece starts at glyph 512, and character_of takes its code 5
    // for glyph 517.
    match.host.first_glyph = piece * 256;
    match.host.by_collection = font_of_dict(font)->record->type == font_type::type1 && !original.starts_with('@');
    // The styles are tried only when the full name has no signature. "Foo,BoldItalic" ends with
    // neither ",Italic" nor ",Bold" because of the comma, so just one suffix can fit; the lookup
    // then asks for "Foo", and the style that was cut off is kept as flags.
    for (std::string_view style : {",Italic", ",Bold", ",BoldItalic"})
        if (match.signature.empty() && original.ends_with(style)) {
            match.signature =
                dist_signature_lookup(ctx, signatures, original.substr(0, original.size() - style.size()));
            match.host.bold = style.starts_with(",Bold");
            match.host.italic = style.ends_with("Italic");
        }
    return match;
}

// Both operators come through here, so the signature that dist_font_signature gives to the job is
// found by the same rules when dist_definefont decides whether to keep the host's data. A
// signature that isn't empty also proves that the operand is a dictionary with a font record,
// which dist_definefont relies on.
font_match match_font(dist_state& state, ps_value font, ps_value signatures) {
    rip_context* ctx = state.ctx;
    const ps_dict* dict = ps_is_dict(font) ? font.as<ps_dict>() : nullptr;
    if (!font_of_dict(dict) || !font_is_embedded(dict))
        return {};
    const font_record& record = *font_of_dict(dict)->record;
    // A bit that is set turns the matching off for its type of font.
    const int32_t options = state.params.off_drun_optimizations;
    if (record.type == font_type::truetype || record.type == font_type::cid_truetype) {
        const std::string_view name = text_entry(ctx, dict, record.by_cid() ? "CIDFontName" : "FontName");
        // A name such as TT1A passes. The cast is needed because isxdigit is undefined for
        // negative characters.
        const bool made_up = name.size() > 2 && name.starts_with("TT") && std::isxdigit(static_cast<uint8_t>(name[2]));
        if (made_up && !(options & no_truetype_match) && record.program && record.program->tables())
            return {dist_truetype_signature(*record.program->tables()), {}};
    } else if ((record.type == font_type::type1 && !(options & no_type1_match)) ||
               (record.type == font_type::type3 && !(options & no_type3_match))) {
        // Type 1 and Type 3 pieces have no TrueType tables to sum up, so their signature comes
        // from the job's dictionary by the original name.
        return dist_mstt_signature(ctx, dict, ps_is_dict(signatures) ? signatures.as<ps_dict>() : nullptr);
    }
    return {};
}

// Registry, ordering and supplement are joined by hyphens.
std::optional<dist_collection> dist_parse_ros(std::string_view text) {
    // In "Adobe-Japan1-2" the hyphens are at 5 and 12, which gives the registry "Adobe", the
    // ordering "Japan1" and the supplement 2. Without a hyphen, first + 1 wraps round to 0 and the
    // second search finds nothing either.
    const size_t first = text.find('-'), second = text.find('-', first + 1);
    if (first == 0 || first == text.npos || second == text.npos || second == first + 1)
        return std::nullopt;
    dist_collection collection{std::string(text.substr(0, first)),
                               std::string(text.substr(first + 1, second - first - 1))};
    // The supplement must begin with a digit and fit its type. What follows the digits is ignored.
    if (std::from_chars(text.data() + second + 1, text.data() + text.size(), collection.supplement).ec != std::errc())
        return std::nullopt;
    return collection;
}

// Where the digits of Panose lie behind the two bytes of the family class, and what they may say.
enum panose_place : size_t { panose_family = 2, panose_serif = 3, panose_proportion = 5, panose_letterform = 9 };
// These are byte values, not the characters of digits.
constexpr char panose_text_face = 2, panose_monospaced = 9, sans_serif_class = 8;

// The collection has to be read before Panose, because the test for a missing class asks
// cmap_name, which looks at the collection. The style flags and first glyph from the match are
// left alone.
void dist_host_font_read(rip_context* ctx, const ps_dict* info, dist_host_font& host) {
    host.name = text_entry(ctx, info, "psfontname");
    host.characters = text_entry(ctx, info, "gidtounicode");
    host.collection = dist_parse_ros(text_entry(ctx, info, "cidcharset"));
    const ps_value family = dist_ps_get(ctx, info, "os2_familyclass");
    // If either entry is missing or too short, panose stays empty, which the style methods take as
    // unknown.
    if (const std::string_view panose = text_entry(ctx, info, "os2_panose"); family.is_int() && panose.size() >= 10) {
        // The class goes in high byte first: 0x0805 becomes 8 and 5. With the ten bytes of Panose
        // the string has twelve.
        host.panose = {static_cast<char>(family.integer() >> 8), static_cast<char>(family.integer())};
        host.panose += panose.substr(0, 10);
        // A text face that tells no class counts as one without serifs.
        if (!host.panose[0] && host.panose[panose_family] == panose_text_face && host.cmap_name(false).empty())
            host.panose[0] = sans_serif_class;
    }
}

// font signatures dist_font_signature font signatures signature, which is empty when the font has none
rip_status push_signature(dist_content& content) {
    rip_context* ctx = content.ctx;
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    // A font without a match gets an empty string, not an error.
    ps_string* signature = ps_string_from_cstr(ctx, match_font(content.state, ctx->op[-1], *ctx->op).signature.c_str());
    return signature ? ps_push(ctx, signature) : rip_status::VMerror;
}

// font signatures info dist_definefont -
rip_status dist_definefont(dist_content& content) {
    rip_context* ctx = content.ctx;
    if (!ps_has_operands(ctx, 3))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    if (font_match match = match_font(content.state, ctx->op[-2], ctx->op[-1]); !match.signature.empty()) {
        dist_host_font_read(ctx, ctx->op->as<ps_dict>(), match.host);
        const uint64_t serial = font_of_dict(ctx->op[-2].as<ps_dict>())->record->serial;
        // The key is the serial of the font's record, which dist_host_font_of looks up later. A
        // second definition of the same record keeps the first entry.
        content.state.part<dist_font_table>().hosts.try_emplace(serial, std::move(match.host));
    }
    // The operands go whether or not the font matched; the error returns above leave them on the
    // stack.
    ps_pop(ctx, 3);
    return rip_status::ok;
}

// array dict distreversecmap string: for each code, the first place in the array that holds the dictionary's value
rip_status reverse_cmap(dist_content& content) {
    rip_context* ctx = content.ctx;
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    // With exactly 256 elements each place fits into one byte of the result.
    if (!ps_is_dict(*ctx->op) || !ps_is_array(ctx->op[-1]) || ctx->op[-1].as<ps_array>()->length != 256)
        return rip_status::typecheck;
    const ps_array& values = *ctx->op[-1].as<ps_array>();
    // Zero stands both for place 0 and for a value that the array lacks. Code 0 is never looked up
    // and keeps its zero.
    std::string places(256, '\0');
    for (size_t code = 1; code < places.size(); ++code) {
        // If the dictionary has 36 for code 65 and the array first holds 36 at place 3, byte 65 of
        // the result is 3.
        const ps_value wanted = ps_dict_get(ctx->op->as<ps_dict>(), ps_value::of_int(static_cast<int64_t>(code)));
        if (const ps_value* found = std::find(values.begin(), values.end(), wanted); found != values.end())
            places[code] = static_cast<char>(found - values.begin());
    }
    // The string is made before the operands are popped, so they are still there if memory runs
    // out.
    ps_string* result = ps_string_from(ctx, places, ctx->vm_mode);
    if (!result)
        return rip_status::VMerror;
    ps_pop(ctx, 2);
    return ps_push(ctx, result);
}

} // namespace

const dist_request_row dist_font_requests[] = {
    {"dist_definefont", dist_definefont},
    {"dist_font_signature", push_signature},
    {"distreversecmap", reverse_cmap},
    {},
};

// Returns null for a font that dist_definefont didn't match. The pointer leads into the table
// itself.
const dist_host_font* dist_host_font_of(dist_state& state, const text_code& shown) {
    const auto& hosts = state.part<dist_font_table>().hosts;
    const auto found = hosts.find(shown.record()->serial);
    return found == hosts.end() ? nullptr : &found->second;
}

std::string dist_host_font::styled_name() const {
    static constexpr const char* suffixes[2][2] = {{"", ",Italic"}, {",Bold", ",BoldItalic"}};
    // The flags serve as indices: a bold font without a name becomes "unnamed,Bold".
    return (name.empty() ? "unnamed" : name) + suffixes[bold][italic];
}

bool dist_host_font::is_monospaced() const { return !panose.empty() && panose[panose_proportion] == panose_monospaced; }

int dist_host_font::style_flags() const {
    int flags = (bold ? flag_force_bold : 0) | (italic ? flag_italic : 0);
    // The other Panose digits mean something else outside the text faces, so only the flags from
    // the name count there.
    if (panose.empty() || panose[panose_family] != panose_text_face)
        return flags;
    constexpr char first_serif = 2, last_serif = 10, last_upright = 8;
    if (panose[panose_serif] >= first_serif && panose[panose_serif] <= last_serif)
        flags |= flag_serif;
    if (is_monospaced())
        flags |= flag_fixed_pitch;
    // The letterform can make a font italic even if its name had no style to cut off.
    if (panose[panose_letterform] > last_upright)
        flags |= flag_italic;
    return flags;
}

// The result is empty without a collection or with an ordering outside the table. The registry
// isn't looked at here, unlike in cid_of.
std::string dist_host_font::cmap_name(bool vertical) const {
    static constexpr std::pair<std::string_view, const char*> stems[] = {
        {"Japan1", "90msp-RKSJ"}, {"Korea1", "KSCms-UHC"}, {"CNS1", "ETen-B5"}, {"GB1", "GBK-EUC"}};
    const std::string_view ordering = collection ? std::string_view(collection->ordering) : "";
    const auto* found = std::ranges::find(stems, ordering, &std::pair<std::string_view, const char*>::first);
    if (found == std::end(stems))
        return {};
    // A vertical Japan1 font gets "90ms-RKSJ-V" if it is monospaced and "90msp-RKSJ-V" if not.
    const std::string stem = ordering == "Japan1" && is_monospaced() ? "90ms-RKSJ" : found->second;
    return stem + (vertical ? "-V" : "-H");
}

uint32_t dist_host_font::cid_of(rip_context* ctx, const text_code& shown) const {
    static constexpr std::pair<std::string_view, std::string_view> maps[] = {
        {"Japan1", "UniJIS-UCS2-"}, {"Korea1", "UniKS-UCS2-"}, {"CNS1", "UniCNS-UCS2-"}, {"GB1", "UniGB-UCS2-"}};
    // A character other than zero implies a collection, so the loop may use it after testing the
    // character alone.
    const char16_t character = collection && collection->registry == "Adobe" ? character_of(shown) : u'\0';
    for (const auto& [ordering, prefix] : maps) {
        if (!character || ordering != collection->ordering)
            continue;
        const bool half_width = ordering == "Japan1" && is_monospaced();
        const auto map =
            code_map_named(ctx, std::string(prefix) + (half_width ? "HW-" : "") + (shown.vertical ? "V" : "H"));
        // The UCS2 maps take two bytes, high byte first: U+3042 is looked up as 30 42.
        const uint8_t code[] = {static_cast<uint8_t>(character >> 8), static_cast<uint8_t>(character)};
        return map ? map->next(code).cid : 0;
    }
    return 0;
}

// Returns zero where no character is known, which cid_of turns into CID 0.
char16_t dist_host_font::character_of(const text_code& shown) const {
    // A TrueType font keeps the numbers of the host's glyphs; the other pieces have them by their codes.
    int64_t glyph = shown.code < 0 ? -1 : int64_t{first_glyph} + shown.code;
    if (shown.record()->type == font_type::truetype)
        glyph = shown.glyph;
    else if (shown.record()->by_cid() && shown.selector.is_int())
        glyph = shown.selector.integer();
    const font_bytes table(reinterpret_cast<const uint8_t*>(characters.data()), characters.size());
    // The host's table has two bytes for each glyph, so glyph 517 is read at byte 1034.
    const uint32_t character = glyph < 0 ? 0 : be16_at(table, 2 * static_cast<size_t>(glyph));
    // U+FFFD is the replacement character and tells nothing, so it counts as no character.
    return character == 0xFFFD ? u'\0' : static_cast<char16_t>(character);
}

} // namespace rip
