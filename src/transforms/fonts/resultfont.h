// The fonts that the font processor makes: each is merged from fonts that fit together, and handed out in subsets.
#pragma once

#include "transforms/fonts/fontsupport.h"

#include <span>

namespace DrunVexa {

// Runs get a subset's font object while it is still empty. `finalise` fills it and freezes the subset; text that no
// frozen subset can show opens the next subset. Only one thread may use the object at a time.
class CResultFontInfo {
public:
    CResultFontInfo(const shared_ptr<IDrunVexa>& root, const shared_ptr<DIZ::COTFFont>& model, bool subset);

    DIZ::COTFFont& getModel();
    // Nothing will be merged into the font any more. Once it is written, its model goes, and comes back only if further
    // runs need it.
    void retire() { m_isRetired = true; }

    struct CNeededGlyph {
        uint16_t glyph;
        std::optional<char32_t> character; // If it is given, the font must map it to the glyph.
    };
    // Returns the font that is to show all the glyphs.
    shared_ptr<DIZ::IDOMFontOpenType> getSubsetFont(std::span<const CNeededGlyph> glyphs);
    void finalise();

private:
    struct CFontSubset {
        DIZ::COTFFont::CGlyphSet glyphs;
        shared_ptr<DIZ::IDOMFontOpenType> font;
        bool frozen = false;
    };

    shared_ptr<DIZ::IDOMFontOpenType> getWholeFont() const;
    bool canShow(const CFontSubset& subset, std::span<const CNeededGlyph> glyphs) const;
    void freeze(CFontSubset& subset);

    const shared_ptr<IDrunVexa> m_root;
    shared_ptr<DIZ::COTFFont> m_model;           // null while a retired font isn't needed
    shared_ptr<DIZ::IDOMFontOpenType> m_written; // what the model made before it went
    bool m_isRetired = false;
    const bool m_subsetting;
    std::vector<CFontSubset> m_subsets; // only the last one may be open
};

} // namespace DrunVexa
