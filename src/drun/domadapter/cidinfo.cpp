/*
 * Glyph indices are matched with the CIDs of a character collection, in one of two ways. If the
 * font brings a usable CID map, that is simply turned round. Otherwise the code pages in the OS/2
 * table choose a collection, and the font's characters are looked up in the Unicode CMaps of that
 * collection, along with their vertical and half-width forms from the GSUB table. If neither way
 * works, the result is empty.
 */
#include "drun/domadapter/cidinfo.h"

#include "common/libfont/fieldstream.h"
#include "common/libfont/gsubtable.h"
#include "dom/resources/domfontprogram.h"
#include "dom/resources/domsfnt.h"
#include "rip/fonts/cmap.h"

#include <algorithm>
#include <array>

namespace DIZ::domadapter {
namespace {

struct CCollection {
    uint32_t codePages;
    const char *ordering, *cmapPrefix;
    uint32_t supplement;
};

// Bits outside this mask don't matter, but those within it must equal a row exactly. 0x20001 still
// gives Japan1, while 0x60000, which has the bits of two rows, gives nothing.
constexpr uint32_t decisiveCodePages = 0x801E1000;
constexpr CCollection collections[] = {
    {0x20000, "Japan1", "UniJIS-UCS2-", 4}, {0x100000, "CNS1", "UniCNS-UCS2-", 3},
    {0x40000, "GB1", "UniGB-UCS2-", 4},     {0x80000, "Korea1", "UniKS-UCS2-", 1},
    {0x1000, "Korea1", "UniKS-UCS2-", 1},   {0x81000, "Korea1", "UniKS-UCS2-", 1},
};

// Returns false when the font has no such table, or a damaged one.
bool readTable(IDOMFontOpenType& font, Font::TTTable& table) {
    const shared_ptr<IFontOpenTypeTableAccessor> accessor = font.getFontOpenTypeTableAccessor(0);
    uint32_t tag = 0;
    const bool hasBytes = table.getTag(tag) && accessor->getTableLength(tag) > 0;
    const auto bytes = hasBytes ? readTableBlob(accessor, tag) : nullptr;
    return bytes && table.unpack(dizBigEndian, bytes->getStorage(), uint32_t(bytes->getPackedSize()));
}

CCIDInfo domMakeCIDInfoForFontExplicit(const IDOMFontOpenType::CCIDMap& map) {
    CCIDInfo info{map.registry, map.ordering, map.supplement, {}};
    // CIDs ascend and try_emplace keeps the first, so a glyph with several gets the lowest: if 5
    // and 9 both show glyph 40, it gets 5. CID 0 and glyph 0 are left out.
    for (uint32_t cid = 1; cid < map.glyphs.size() && cid <= UINT16_MAX; ++cid)
        if (map.glyphs[cid])
            info.cids.try_emplace(map.glyphs[cid], uint16_t(cid));
    return info;
}

std::optional<CCIDInfo> makeCIDSystemInfo(rip::rip_context* ctx, IDOMFontOpenType& font,
                                          const CCollection& collection) {
    const auto mapNamed = [&](const char* ending) {
        return rip::code_map_named(ctx, collection.cmapPrefix + std::string(ending));
    };
    const auto horizontal = mapNamed("H"), vertical = mapNamed("V"), halfWidth = mapNamed("HW-H"),
               both = mapNamed("HW-V");
    // Only the horizontal CMap is required; without one of the others, just its forms are skipped.
    if (!horizontal)
        return std::nullopt;
    Font::TTGSUBTable forms;
    const bool hasForms = readTable(font, forms);

    CCIDInfo info{"Adobe", collection.ordering, collection.supplement, {}};
    std::vector<bool> taken(UINT16_MAX + 1);
    for (const auto& [character, glyph] : font.getCodeMap(0)) {
        // The CMaps take two-byte codes, high byte first: U+3042 becomes 0x30, 0x42. Characters
        // beyond 0xFFFF don't fit, and the loop's break at the first of them relies on ascending
        // order.
        const std::array code{uint8_t(character >> 8), uint8_t(character)};
        const auto add = [&](const rip::code_map& map, uint16_t form) {
            const uint32_t cid = map.next(code).cid;
            // A CID belongs to the first glyph that claims it, so no two glyphs share one.
            if (!cid || cid > UINT16_MAX || !form || taken[cid])
                return;
            taken[cid] = true;
            uint16_t& known = info.cids[form];
            // A glyph that claims several CIDs keeps the highest: after 90 and 100 it has 100, and
            // 90 stays taken.
            known = std::max(known, uint16_t(cid));
        };
        if (character > UINT16_MAX)
            break;
        add(*horizontal, glyph);
        if (!hasForms)
            continue;
        // A form is asked for only if its CMap was found; the dereferences below rely on that. The
        // plain glyph was added first, so a form whose CMap leads to the same CID can't take it
        // away.
        Font::CGlyphForm upright{bool(vertical)}, narrow{bool(halfWidth)}, narrowUpright{bool(both)};
        Font::applyVerticalAndHalfWidthSubstitutions(glyph, upright, narrow, narrowUpright, forms);
        if (upright.wanted)
            add(*vertical, upright.glyph);
        if (narrow.wanted)
            add(*halfWidth, narrow.glyph);
        if (narrowUpright.wanted)
            add(*both, narrowUpright.glyph);
    }
    return info;
}

std::optional<CCIDInfo> domMakeCIDInfoForFontImplicit(rip::rip_context* ctx, IDOMFontOpenType& font) {
    constexpr int32_t trueTypeFile = 1;
    // What a PDF had under the ordering Identity stays there.
    if (font.getFileKind() != trueTypeFile || dynamicCast<IDOMFontSourceFromProgram>(font.getFontSource()))
        return std::nullopt;
    Font::TTOS2Table os2;
    // Version 0 of the OS/2 table has no code page ranges yet.
    if (!readTable(font, os2) || os2.version == 0 ||
        !font.getFontOpenTypeTableAccessor(0)->hasTable(Font::tagOf("cmap")))
        return std::nullopt;
    for (const CCollection& collection : collections)
        if (collection.codePages == (os2.ulCodePageRange[0] & decisiveCodePages))
            return makeCIDSystemInfo(ctx, font, collection);
    return std::nullopt;
}

} // namespace

std::optional<CCIDInfo> domMakeCIDInfoForFont(rip::rip_context* ctx, IDOMFontOpenType& font, uint32_t faceIndex) {
    const shared_ptr<IDOMFontOpenType::CCIDMap> map = font.getCIDMap();
    // A map with the ordering Identity names no real collection, so such a font is still tried by
    // its code pages.
    if (map && faceIndex == 0 && map->ordering != "Identity")
        return domMakeCIDInfoForFontExplicit(*map);
    return domMakeCIDInfoForFontImplicit(ctx, font);
}

} // namespace DIZ::domadapter
