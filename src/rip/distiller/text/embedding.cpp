// Under which name a font is written, and whether its program goes with it.
#include "rip/distiller/text/fonts.h"

#include "rip/distiller/writer/serialise.h"
#include "rip/fonts/description.h"
#include "rip/fonts/entries.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/domjob.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace rip {
namespace {

bool is_listed(const std::vector<std::string>& list, std::string_view name) {
    return std::ranges::find(list, name) != list.end();
}

// Tells whether the font's encoding has characters that a reader's own font may lack.
bool has_symbolic_encoding(dist_state& state, const ps_dict* font) {
    const ps_value given = ps_dict_get(font, "Encoding"_n);
    if (!ps_is_array(given))
        return true;
    const ps_array& names = *given.as<ps_array>();
    auto& last = state.part<dist_font_table>().last_encoding;
    // It is asked for nearly every glyph, and the library compares records one by one.
    if (last.names.size() != names.length ||
        memcmp(last.names.data(), names.items, names.length * sizeof(ps_value)) != 0) {
        last.names.assign(names.begin(), names.end());
        last.is_symbolic = std::ranges::any_of(last.names, [&state](ps_value name) {
            return name.is_name() && name.literal() != ".notdef"_n &&
                   !dist_is_latin_name(state, ps_name_chars(state.ctx, name));
        });
    }
    return last.is_symbolic;
}

} // namespace

bool dist_is_base14_name(std::string_view name) {
    static constexpr std::string_view names[] = {
        "Courier",     "Courier-Bold",   "Courier-Oblique",   "Courier-BoldOblique",
        "Helvetica",   "Helvetica-Bold", "Helvetica-Oblique", "Helvetica-BoldOblique",
        "Times-Roman", "Times-Bold",     "Times-Italic",      "Times-BoldItalic",
        "Symbol",      "ZapfDingbats"};
    return std::ranges::find(names, name) != std::end(names);
}

bool dist_is_latin_name(dist_state& state, std::string_view name) {
    auto& names = state.part<dist_font_table>().latin_names;
    if (names.empty()) {
        names = {"minus", "Euro", "nonbreakingspace", "softhyphen"};
        for (const char* encoding_name : {"StandardEncoding", "WinAnsiEncoding"})
            if (const encoding* glyphs = encoding_named(state.ctx, ps_name_intern(state.ctx, encoding_name)))
                for (ps_value glyph : *glyphs)
                    names.emplace(ps_name_chars(state.ctx, glyph));
    }
    return names.contains(name);
}

std::string_view dist_font_name(rip_context* ctx, const ps_dict* font) {
    for (const ps_value key : {"NewSubstFontName"_n, "SubstFontName"_n, "CIDFontName"_n, "FontName"_n})
        if (const std::string_view name = font_text_entry(ctx, font, key); !name.empty())
            return name;
    return {};
}

bool dist_font_is_restricted(const dist_state& state, const ps_dict* font) {
    const dom_globals* dom = state.ctx->dom;
    return dom && !dom->allow_restricted_fonts && dist_ps_get(state.ctx, font, "RestrictedFont").is_true();
}

bool dist_glyph_is_embedded(dist_state& state, const text_code& shown) {
    rip_context* ctx = state.ctx;
    const dist_params& params = state.params;
    if (dist_font_is_restricted(state, shown.font))
        return false;
    const bool from_job = font_is_embedded(shown.font);
    const std::string_view name = dist_font_name(ctx, shown.font);
    // A driver's piece of a font for East Asia can go without its outlines where its glyph has a CID.
    if (const dist_host_font* host = dist_host_font_of(state, shown); host && host->cid_of(ctx, shown)) {
        if (is_listed(params.never_embed, host->name))
            return false;
        return !host->by_collection || params.always_embed_all || is_listed(params.always_embed, host->name);
    }

    // No reader can make up what has no standard name or number, unless the document has always relied on that.
    const bool resident = ctx->dom && !from_job;
    const bool substituted = resident && dist_ps_get(ctx, shown.font, "Substituted").is_true();
    if (shown.record()->by_cid()) {
        const ps_value ordering = ps_dict_get(ps_dict_get(shown.font, "CIDSystemInfo"_n), "Ordering"_n);
        const bool identity = !ps_is_string(ordering) || ordering.as<ps_string>()->text() == "Identity";
        if (from_job || (identity && !(resident && ctx->params.allow_unembedded_identity_cid_fonts)))
            return true;
    } else if (!substituted && (!shown.selector.is_name() || name == "Symbol" || name == "ZapfDingbats" ||
                                !dist_is_latin_name(state, ps_name_chars(ctx, shown.selector)) ||
                                font_glyph_is_renamed(ctx, *shown.record(), shown.selector, shown.glyph))) {
        return true;
    } else if (!ctx->dom && !dist_host_font_of(state, shown) && has_symbolic_encoding(state, shown.font)) {
        return true; // The text stays in one font.
    }

    // The page model has decided for the fonts that it holds.
    bool wanted = params.embed_all_fonts || params.always_embed_all || (ctx->dom && from_job);
    if (shown.record()->by_cid())
        wanted = params.always_embed_all || (params.embed_all_fonts && (params.embed_disk_based_cid_fonts || resident));
    else if (dist_is_base14_name(name))
        wanted = params.embed_base14_fonts || (wanted && from_job);
    // What a job has put in the place of a standard font is as good as that one. But the stand-in for a missing font
    // has to go along: its widths fit no other.
    const bool keeps_equals = params.off_drun_optimizations & font_embeds_equals_of_base14 && params.embed_base14_fonts;
    if (const ps_value equal = ps_dict_get(shown.font, "SubstFontName"_n);
        !ctx->dom && !keeps_equals && equal.is_name() && ps_name_chars(ctx, equal) != name &&
        dist_is_base14_name(ps_name_chars(ctx, equal)) && !dist_ps_get(ctx, shown.font, "Substituted").is_true())
        wanted = false;
    return (wanted || is_listed(params.always_embed, name)) && !is_listed(params.never_embed, name);
}

std::string dist_font_base_name(dist_state& state, std::string_view name, const dist_face& face) {
    // With a tag and a CMap's name it must still be a name that every reader takes.
    constexpr size_t longest = 100;
    name.remove_prefix(font_name_has_subset_tag(name) ? subset_tag_length : 0);
    // Names from East Asia are often in Shift-JIS or the like, which PDF/A forbids since its second part.
    std::string valid;
    if (dist_pdfa_part(state) >= 2) {
        valid = dist_valid_utf8(name);
        name = valid;
    }
    size_t length = std::min(name.size(), longest);
    // A character of UTF-8, which has up to four bytes, stays whole.
    while (length < name.size() && length > longest - 3 && (name[length] & 0xC0) == 0x80)
        --length;
    std::string result(name.substr(0, length));
    std::erase(result, '\0');
    // A reader looks for a missing font under the name that the source has given it.
    const char* edits_always = std::getenv("VEXA_DONT_USE_RAW_REQUESTED_FONT_NAME");
    if (!state.ctx->dom || face.embedded || edits_always) {
        if (face.kind == dist_face_kind::truetype)
            std::erase(result, ' ');
        std::ranges::replace(result, ' ', '-');
    }
    if (state.params.replace_underscores_in_fontnames)
        std::ranges::replace(result, '_', '.');
    return result.empty() ? "Anonymous-" + std::to_string(++state.part<dist_font_table>().anonymous) : result;
}

} // namespace rip
