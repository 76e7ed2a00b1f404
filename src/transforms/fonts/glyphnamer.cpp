/*
 * Rebuilds a TrueType font that lacks glyph names, with a 'post' table that names each glyph. A
 * font arrives at transformOpenTypeFont, where needsNames decides whether it qualifies and rebuild
 * packs a new file from a fixed list of its tables plus the table of names. When no new font
 * results, the caller gets back its own font and face index.
 */
#include "transforms/fonts/glyphnamer.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

#include "common/font/otfpackager.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "common/libfont/glyphnames.h"
#include "controller/attempt.h"
#include "dom/geometry/domgeometry.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using Accessor = shared_ptr<IFontOpenTypeTableAccessor>;
using DIZ::Font::tagOf;

// The indexes of the names in a 'post' table must stay below 32768, and readers want some room.
constexpr uint32_t mostGlyphsToName = 32418;
constexpr uint8_t panoseSymbolFamily = 5;
constexpr int cjkUnicodeRanges[] = {48, 49, 50, 51, 52, 54, 55, 56, 59, 61, 65, 68};

// The ranges are bit numbers that run on through 32-bit words: 48 is bit 16 of word 1, and 65 is
// bit 1 of word 2. One set bit is enough, even if the font covers other scripts too.
bool isSymbolOrCJK(const DIZ::Font::TTOS2Table& os2) {
    return os2.panose[0] == panoseSymbolFamily ||
           std::ranges::any_of(cjkUnicodeRanges, [&](int bit) { return os2.ulUnicodeRange[bit / 32] >> bit % 32 & 1; });
}

// A glyph is named after the lowest character that shows it.
DIZ::Font::TTPostTable makePostTable(const CFontFace& face, const Accessor& accessor) {
    // Starting from the font's own table keeps its other fields; version 2.0 is the format that
    // can hold custom names.
    auto post = readTable<DIZ::Font::TTPostTable>(accessor);
    post.version = 0x20000;
    std::vector<CEDLString>& names = post.glyphNames;
    names.resize(face.font->getGlyphCount(face.index));
    if (names.empty())
        throwError(errFontProcessing);
    names[0] = ".notdef";
    // Glyph 0 already has its name, so characters mapped to it change nothing, and a glyph with
    // several characters keeps the first name it gets.
    for (const auto& [code, glyph] : face.font->getCodeMap(face.index))
        if (code != 0 && names[glyph].empty())
            getGlyphNameForUnicode(code, names[glyph], false);
    // Glyphs still without a name get one from their number, which keeps these names distinct:
    // glyph 7 becomes tscg7.
    for (size_t glyph = 1; glyph < names.size(); ++glyph)
        if (names[glyph].empty())
            names[glyph] = "tscg" + std::to_string(glyph);
    return post;
}

class CTrueTypeGlyphNamer : public CTransform<ITrueTypeGlyphNamerTransform> {
public:
    CTrueTypeGlyphNamer(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CTransform(root, abort, {.openTypeFonts = true, .type3Fonts = true}),
          m_library(IFontLibrary::create(getFactory())) {}

    void setKeepDocumentFonts(bool keep) override {
        m_keepDocumentFonts = keep;
        settingsChanged();
    }

    Font transformOpenTypeFont(Ref<IDOMFontOpenType> font, uint32_t& faceIndex, const State&) override {
        const CFontFace face{font, faceIndex};
        const Font named = attempt([&] { return needsNames(face) ? rebuild(face) : nullptr; });
        if (!named)
            return font;
        // The index counted faces in the old file; the new one is packed from the tables of a
        // single face.
        faceIndex = 0;
        return named;
    }

private:
    bool needsNames(const CFontFace& face) const {
        if (m_keepDocumentFonts && face.isOfDocument())
            return false;
        const Accessor accessor = face.font->getFontOpenTypeTableAccessor(face.index);
        if (!accessor->hasTable(tagOf("glyf")) || m_library->hasGlyphNames(face.font, face.index) ||
            isSymbolOrCJK(readTable<DIZ::Font::TTOS2Table>(accessor)) ||
            face.font->getGlyphCount(face.index) > mostGlyphsToName)
            return false;
        // Rebuilding names glyph 0 .notdef whatever it shows, so a font of this type qualifies
        // only if that glyph has no outline or an empty one.
        if (face.font->getFontTypeCode() != DIZ::IDOMFontOpenType::typeCodeOwnNotdef)
            return true;
        const shared_ptr<IDOMPathGeometry> notdef = m_library->getGlyphOutline(face.font, face.index, 0);
        return !notdef || notdef->getBounds(true).isEmpty();
    }

    Font rebuild(const CFontFace& face) const {
        const Accessor accessor = face.font->getFontOpenTypeTableAccessor(face.index);
        COTFPackager packager;
        // The new font cannot do without these tables, so a missing one ends the rebuilding.
        // Tables in neither list, such as those for kerning or substitution, are dropped.
        for (uint32_t tag : {tagOf("head"), tagOf("maxp"), tagOf("cmap"), tagOf("hhea"), tagOf("hmtx"), tagOf("name"),
                             tagOf("glyf"), tagOf("loca"), tagOf("OS/2")}) {
            if (!accessor->hasTable(tag))
                throwError(errFontProcessing);
            if (tag == tagOf("head"))
                packager.addTable(readTable<DIZ::Font::TTHeadTable>(accessor).clone());
            else
                packager.addTable(readTableBlob(accessor, tag));
        }
        for (uint32_t tag : {tagOf("cvt "), tagOf("fpgm"), tagOf("prep"), tagOf("vhea"), tagOf("vmtx")})
            if (accessor->getTableLength(tag) > 0)
                packager.addTable(readTableBlob(accessor, tag));
        packager.addTable(makePostTable(face, accessor).clone());
        return packFace(getRoot(), packager, *face.font);
    }

    const shared_ptr<IFontLibrary> m_library;
    bool m_keepDocumentFonts = false;
};

} // namespace

shared_ptr<ITrueTypeGlyphNamerTransform> ITrueTypeGlyphNamerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                              const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CTrueTypeGlyphNamer>(root, abort);
}

} // namespace DrunVexa
