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

    // The model takes in other fonts until `retire` is called.
    DIZ::COTFFont& getModel() { return *m_model; }
    uint16_t getGlyphForCode(char32_t code) const;
    // Nothing will be merged into the font any more, so it is written at once, and its model goes. One page may bring
    // thousands of fonts, and models take several times the memory. So do the complete files of fonts that share a
    // program.
    void retire();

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
    uint16_t countGlyphs() const;
    bool canShow(const CFontSubset& subset, std::span<const CNeededGlyph> glyphs) const;
    void freeze(CFontSubset& subset);
    void releaseFiles();

    const shared_ptr<IDrunVexa> m_root;
    shared_ptr<DIZ::COTFFont> m_model; // null once the font is retired
    // These are what the model leaves when it goes.
    shared_ptr<DIZ::IDOMFontOpenType> m_written, m_source;
    uint16_t m_writtenGlyphs = 0;
    const bool m_subsetting;
    std::vector<CFontSubset> m_subsets; // only the last one may be open
};

} // namespace DrunVexa
