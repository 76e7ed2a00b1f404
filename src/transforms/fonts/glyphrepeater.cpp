/*
 * Swaps the font of an invisible run for a copy in which characters that shared a glyph have their
 * own. transformGlyphs edits the run in place and asks m_replacements for the new font, which
 * repeatSharedGlyphs builds from the run's face.
 */
#include "transforms/fonts/glyphrepeater.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CInvisibleTextUnicodeGlyphRepeater : public CTransform<IInvisibleTextUnicodeGlyphRepeater> {
public:
    using CTransform::CTransform;

    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State&) override {
        const CFontFace face = CFontFace::of(*glyphs);
        if (!glyphs->isInvisible() || face.isOfDocument())
            return glyphs;
        // A null replacement leaves both the run's font and the flag as they were.
        if (const auto replacement = m_replacements.get(face, [&] { return repeatSharedGlyphs(face); })) {
            setRunFont(*glyphs, replacement->font);
            changed = true;
        }
        return glyphs;
    }

private:
    // Returns null when no characters share a glyph.
    std::shared_ptr<CFontFace> repeatSharedGlyphs(const CFontFace& face) const {
        const shared_ptr<COTFFont> model = face.load(getRoot());
        model->makeCmapGlyphsUnique();
        // This tells whether the step above had to split a glyph, so it must be asked after it and
        // before any font is written.
        if (!model->isModified())
            return nullptr;
        model->finalise();
        return std::make_shared<CFontFace>(model->getFontStream());
    }

    CFontMemo<CFontFace> m_replacements;
};

} // namespace

shared_ptr<IInvisibleTextUnicodeGlyphRepeater>
IInvisibleTextUnicodeGlyphRepeater::create(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CInvisibleTextUnicodeGlyphRepeater>(root, abort);
}

} // namespace DrunVexa
