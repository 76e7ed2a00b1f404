// Encoding and CharStrings of a Type 42 font that is made from a TrueType file.
#include "rip/fonts/font.h"
#include "rip/fonts/sfntfonts.h"
#include "rip/kernel/losses.h"

#include <algorithm>
#include <cstdlib>

namespace rip {

// Builds Encoding and CharStrings of a base font from the character map, which leads from codes to
// glyphs, and the `post` table, which leads from glyphs to names. The glyphs of the 256 codes are
// listed first, then the names are read, CharStrings is filled and Encoding is written last, so
// each step rests on the one before. If the `post` table has no names, an encoding lends them to
// the glyphs that codes reach.
rip_status sfnt_view::list_glyphs(rip_context* ctx, std::span<uint8_t> out, int width) const {
    if (file.cmaps().empty())
        rip_warn(ctx, "No font 'cmap' table found, using identity cmap");
    return sfnt_cmap_to_array(file, choice, out, width, is_windows_map) ? rip_status::ok : rip_status::rangecheck;
}

namespace {

// Twice the version of `post`.
enum class post_format : uint32_t { standard = 2, listed = 4, offsets = 5, nameless = 6, codes = 8 };

constexpr size_t post_header = 32;

class encoding_builder {
public:
    encoding_builder(rip_context* c, const sfnt_view& f, ps_dict* d)
        : ctx(c), font(f), post(f.file.table(sfnt_tag("post"))), out(c, d, status) {}

    rip_status build(ps_value candidates, ps_value base) {
        // The width of 4 bytes must match glyph_of, which reads the list back as big-endian 32-bit
        // numbers.
        if (rip_status listed = font.list_glyphs(ctx, glyph_list, 4); failed(listed))
            return listed;
        const post_format format = read_format();
        if (format == post_format::nameless) {
            name_by_codes(base_encoding(candidates, base));
            return status;
        }
        if (rip_status read = read_names(format); failed(read))
            return read;
        glyphs = out.dictionary("CharStrings"_n, static_cast<uint32_t>(names.size()) + 1);
        // This goes in before the names of the table, so .notdef stays glyph 0 whatever glyph the
        // table gives that name to.
        add_glyph(".notdef"_n, 0);
        for (uint32_t glyph = 0; glyph < names.size(); ++glyph)
            add_glyph(names[glyph], glyph);
        encoding codes;
        // Without a fitting candidate, each code takes the name of its glyph. The bound by
        // names.size() matters because `names` follows the table or the standard list, whose
        // length can differ from the glyph count of `maxp`.
        if (format != post_format::listed || !take_candidate(candidates, codes))
            for (uint32_t code = 0; code < codes.size(); ++code)
                codes[code] = has_glyph(code) && glyph_of(code) < names.size() ? names[glyph_of(code)] : ".notdef"_n;
        write_encoding(codes);
        return status;
    }

private:
    uint32_t glyph_of(uint32_t code) const { return be32_at(glyph_list, size_t{code} * 4); }
    bool has_glyph(uint32_t code) const { return glyph_of(code) != 0 && glyph_of(code) < font.glyph_count(); }

    post_format read_format() const {
        using enum post_format;
        // The version is a 16.16 fixed point number, so a shift by 15 leaves twice its value:
        // 0x00020000 gives 4 and 0x00028000 gives 5. A font without the table counts as format 1,
        // with no warning.
        const post_format format = post.empty() ? standard : static_cast<post_format>(be32_at(post, 0) >> 15);
        const char* warning = nullptr;
        // A format 2 table has to hold its header, a count and one index per glyph, two bytes
        // each: for 3 glyphs, 32 + 2 + 6 = 40 bytes.
        if (format == codes)
            warning = "format 4 TrueType 'post' table found, treating as format 1";
        else if (format == listed && post.size() < (size_t{font.glyph_count()} + 1) * 2 + post_header)
            warning = "Invalid format 2 TrueType 'post' table, treating as format 1";
        else if (format < standard && post.size() >= post_header)
            warning = "TrueType 'post' table with invalid format found, assuming format 1";
        if (warning)
            rip_warn(ctx, warning);
        return warning ? standard : format;
    }

    ps_value name_of(std::string_view chars) const {
        const ps_value name = chars.empty() ? ps_null : ps_name_intern(ctx, chars);
        return name.is_name() ? name : ".notdef"_n;
    }

    // The strings of a format 2 table, as far as its glyphs use them.
    rip_status read_own_names(size_t count, std::vector<std::string_view>& all) const {
        // The highest index in use tells how many names `all` must have. If it starts with 258
        // standard names and the highest index is 260, three strings are read.
        size_t needed = 0;
        for (size_t glyph = 0; glyph < count; ++glyph)
            needed = std::max(needed, size_t{be16_at(post, post_header + 2 + glyph * 2)} + 1);
        // Each string is a length byte and its characters, so the place of one is known only by
        // walking those before it.
        for (size_t at = post_header + 2 + count * 2; all.size() < needed; at += size_t{1} + byte_at(post, at)) {
            if (at + 1 + byte_at(post, at) <= post.size()) {
                all.emplace_back(reinterpret_cast<const char*>(post.data()) + at + 1, post[at]);
                continue;
            }
            if (std::getenv("VEXA_ERROR_ON_OUT_OF_BOUNDS_POST_STRING")) {
                rip_tell(ctx, "Error: TrueType 'post' table glyph names point beyond the table.");
                return rip_status::invalidfont;
            }
            rip_warn(ctx, "TrueType 'post' table glyph names point beyond the table. Using notdef for an out of "
                          "range name.");
            // The new entries are empty, which name_of turns into .notdef, and the full size ends
            // the loop.
            all.resize(needed); // One warning tells of all that follow.
        }
        return rip_status::ok;
    }

    rip_status read_names(post_format format) {
        std::vector<std::string_view> all = sfnt_standard_names();
        if (format == post_format::standard) {
            for (std::string_view chars : all)
                names.push_back(name_of(chars));
            return rip_status::ok;
        }
        if (format != post_format::listed && format != post_format::offsets)
            return rip_status::invalidfont;
        const size_t count = be16_at(post, post_header);
        if (count != font.glyph_count())
            rip_warn(ctx, "TrueType 'post' table numberOfGlyphs field does not match 'maxp' table numGlyphs field");
        if (format == post_format::listed)
            if (rip_status read = read_own_names(count, all); failed(read))
                return read;
        for (size_t glyph = 0; glyph < count; ++glyph) {
            // Format 2.5 stores a signed distance from the glyph's own index. Glyph 10 with -3
            // takes name 7; glyph 1 with -3 wraps to a huge number, which fails the bound below
            // and gives .notdef.
            const size_t place =
                format == post_format::listed
                    ? be16_at(post, post_header + 2 + glyph * 2)
                    : glyph + static_cast<size_t>(static_cast<int8_t>(byte_at(post, post_header + 2 + glyph)));
            names.push_back(place < all.size() ? name_of(all[place]) : ".notdef"_n);
        }
        return rip_status::ok;
    }

    // The first glyph of a name keeps it.
    bool add_glyph(ps_value name, uint32_t glyph) {
        // The status comes first, as `glyphs` may be null once a write has failed.
        if (failed(status) || ps_dict_find(glyphs, name))
            return false;
        status = ps_dict_put(ctx, glyphs, name, ps_value::of_int(glyph));
        return true;
    }

    static encoding names_of(ps_value vector) {
        encoding codes;
        for (uint32_t code = 0; code < codes.size(); ++code) {
            const ps_value name = numbered_entry(vector, code);
            codes[code] = name.is_name() ? name.literal() : ".notdef"_n;
        }
        return codes;
    }

    // The first encoding all of whose glyphs the font has.
    bool take_candidate(ps_value candidates, encoding& codes) {
        // The walk ends at the first entry that is no array. `codes` may be left with a rejected
        // candidate, which build then overwrites for every code.
        for (uint32_t i = 0; !failed(status) && ps_is_array(numbered_entry(candidates, i)); ++i) {
            codes = names_of(numbered_entry(candidates, i));
            if (std::ranges::all_of(codes, [this](ps_value name) { return ps_dict_find(glyphs, name) != nullptr; })) {
                out.put("OrigEncoding"_n, ps_false);
                return true;
            }
        }
        return false;
    }

    // A given base encoding wins, then the first candidate, then the usual one for the kind of
    // map. Unlike take_candidate, this doesn't ask whether the font has the glyphs.
    encoding base_encoding(ps_value candidates, ps_value base) {
        if (ps_is_array(base))
            return names_of(base);
        if (const ps_value first = numbered_entry(candidates, 0); ps_is_array(first)) {
            out.put("OrigEncoding"_n, ps_false);
            return names_of(first);
        }
        const encoding* usual = encoding_named(ctx, font.is_mac_map ? "MacRomanEncoding"_n : "StandardEncoding"_n);
        return usual ? *usual : names_of(ps_null);
    }

    // A font without names lends them from an encoding. A code whose name is taken gets one made of its glyph's index.
    void name_by_codes(encoding codes) {
        glyphs = out.dictionary("CharStrings"_n, 257);
        add_glyph(".notdef"_n, 0);
        for (uint32_t code = 0; code < codes.size(); ++code)
            if (has_glyph(code) && !add_glyph(codes[code], glyph_of(code))) {
                // If codes 32 and 160 are both named space and lead to glyphs 3 and 5, the second
                // becomes g5. Another code whose name is taken and that leads to glyph 5 gets g5
                // too; the put is then refused, but the entry already holds that glyph.
                codes[code] = name_of("g" + std::to_string(glyph_of(code)));
                add_glyph(codes[code], glyph_of(code));
            }
        write_encoding(codes);
    }

    void write_encoding(const encoding& codes) {
        if (ps_array* array = out.array("Encoding"_n, codes.size()))
            std::ranges::copy(codes, array->items);
    }

    rip_context* ctx;
    const sfnt_view& font;
    const font_bytes post;
    rip_status status = rip_status::ok;
    entry_writer out;
    std::array<uint8_t, 256 * 4> glyph_list{};
    std::vector<ps_value> names; // by glyph
    ps_dict* glyphs = nullptr;   // CharStrings
};

} // namespace

rip_status sfnt_post_encoding(rip_context* ctx, const sfnt_view& font, ps_value candidates, ps_value base,
                              ps_dict* dict) {
    return encoding_builder(ctx, font, dict).build(candidates, base);
}

} // namespace rip
