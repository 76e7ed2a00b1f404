// The codes of composite fonts. Readers choose the glyphs of a font that isn't embedded by its character collection,
// and the PDF standard wants such a font's text in the codes of a CMap that every reader has.
#include "rip/distiller/text/fonts.h"

#include "rip/fonts/cmap.h"
#include "rip/graphics/gstate.h"

#include <algorithm>

namespace rip {
namespace {

bool dist_cmap_is_predefined(dist_state& state, std::string_view name) {
    static const struct {
        int32_t level; // Readers have the CMaps since this version of PDF.
        std::initializer_list<std::string_view> names;
    } lists[] = {
        {13,
         {"GB-EUC-H",
          "GB-EUC-V",
          "GBpc-EUC-H",
          "B5pc-H",
          "B5pc-V",
          "ETen-B5-H",
          "ETen-B5-V",
          "CNS-EUC-H",
          "CNS-EUC-V",
          "83pv-RKSJ-H",
          "90ms-RKSJ-H",
          "90ms-RKSJ-V",
          "90pv-RKSJ-H",
          "Add-RKSJ-H",
          "Add-RKSJ-V",
          "Ext-RKSJ-H",
          "Ext-RKSJ-V",
          "H",
          "V",
          "KSC-EUC-H",
          "KSC-EUC-V",
          "KSCms-UHC-H",
          "KSCms-UHC-V",
          "KSCpc-EUC-H",
          "GBpc-EUC-V",
          "GBK-EUC-H",
          "GBK-EUC-V",
          "UniGB-UCS2-H",
          "UniGB-UCS2-V",
          "ETenms-B5-H",
          "ETenms-B5-V",
          "UniCNS-UCS2-H",
          "UniCNS-UCS2-V",
          "UniJIS-UCS2-H",
          "UniJIS-UCS2-V",
          "UniJIS-UCS2-HW-H",
          "UniJIS-UCS2-HW-V",
          "90msp-RKSJ-H",
          "90msp-RKSJ-V",
          "EUC-H",
          "EUC-V",
          "KSCms-UHC-HW-H",
          "KSCms-UHC-HW-V",
          "UniKS-UCS2-H",
          "UniKS-UCS2-V"}},
        {14, {"GBKp-EUC-H", "GBKp-EUC-V", "GBK2K-H", "GBK2K-V", "HKscs-B5-H", "HKscs-B5-V"}},
        {15,
         {"UniCNS-UTF16-H", "UniCNS-UTF16-V", "UniGB-UTF16-H", "UniGB-UTF16-V", "UniJIS-UTF16-H", "UniJIS-UTF16-V",
          "UniKS-UTF16-H", "UniKS-UTF16-V"}},
    };
    return std::ranges::any_of(lists, [&](const auto& list) {
        return list.level <= dist_compat_level(state) && std::ranges::find(list.names, name) != list.names.end();
    });
}

// The name of the CMap that the current font reads its text with, or nothing when that is no composite font.
std::string_view current_cmap(rip_context* ctx) {
    const ps_value name = ps_dict_get(dist_ps_get(ctx, ctx->gs->font, "CMap"), "CMapName"_n);
    return name.is_name() ? ps_name_chars(ctx, name) : std::string_view();
}

// The CMap of the text comes first. Of the others, one has most of a collection's characters, and one the letters of
// half the width.
std::vector<std::string> fitting_cmaps(dist_state& state, const dist_face& face, const text_code& shown) {
    static constexpr struct {
        std::string_view ordering;
        const char *unicode, *half_width;
    } collections[] = {{"Japan1", "UniJIS", "90ms-RKSJ"},
                       {"Korea1", "UniKS", "KSCms-UHC-HW"},
                       {"CNS1", "UniCNS", "ETen-B5"},
                       {"GB1", "UniGB", "GBK-EUC"}};
    const auto* known =
        std::ranges::find(collections, face.collection.ordering, [](const auto& c) { return c.ordering; });
    if (face.collection.registry != "Adobe" || known == std::end(collections))
        return {};
    const std::string direction = shown.vertical ? "-V" : "-H";
    std::vector<std::string> names{known->unicode + std::string(dist_compat_level(state) < 15 ? "-UCS2" : "-UTF16"),
                                   known->half_width};
    for (std::string& name : names)
        name += direction;
    const std::string own = face.host ? face.host->cmap_name(shown.vertical) : std::string(current_cmap(state.ctx));
    if (own.ends_with(direction.back()) && dist_cmap_is_predefined(state, own))
        names.insert(names.begin(), own);
    return names;
}

dist_font& font_with_cmap(dist_state& state, dist_face& face, bool vertical, const std::string& cmap) {
    for (dist_font& font : face.fonts)
        if (font.vertical == vertical && font.cmap == cmap)
            return font;
    dist_font& font = dist_font_add(state, face, vertical);
    font.cmap = cmap;
    return font;
}

} // namespace

void dist_font::append_code(std::string& text, uint16_t code) const {
    if (const auto found = cid_codes.find(code); found != cid_codes.end()) {
        text += found->second;
        return;
    }
    if (face.by_cid)
        text += static_cast<char>(code >> 8);
    text += static_cast<char>(code);
}

bool dist_font::is_space(uint16_t code) const {
    const auto found = cid_codes.find(code);
    return found == cid_codes.end() ? code == ' ' && !face.by_cid : found->second == " ";
}

dist_font& dist_cid_font_of(dist_state& state, dist_face& face, const text_code& shown, uint16_t cid) {
    if (face.embedded)
        return font_with_cmap(state, face, shown.vertical, {});
    for (dist_font& font : face.fonts)
        if (font.vertical == shown.vertical && font.cid_codes.contains(cid))
            return font;
    for (const std::string& name : fitting_cmaps(state, face, shown)) {
        const std::shared_ptr<const code_map> map = code_map_named(state.ctx, name);
        std::string code = map ? map->code_of(cid) : "";
        if (code.empty())
            continue;
        dist_font& font = font_with_cmap(state, face, shown.vertical, name);
        font.cid_codes.emplace(cid, std::move(code));
        return font;
    }
    // pdftoppm 22.12, MuPDF 1.21 and Ghostscript 10.00 also find the glyph by its CID alone.
    dist_font& font = font_with_cmap(state, face, shown.vertical, {});
    font.cid_codes.emplace(cid, std::string{static_cast<char>(cid >> 8), static_cast<char>(cid)});
    return font;
}

} // namespace rip
