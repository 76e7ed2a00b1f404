// An output face holds the outlines of a font for a job that writes, and what all the engine's fonts over these
// outlines have in common.
#pragma once

#include "dom/resources/domfontopentype.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/pagecontext.h"
#include "drun/domdv/domdvopentype.h"
#include "rip/fonts/emulation.h"

namespace DIZ::domadapter {

class COutputFace {
public:
    // Throws CEngineFailure for a font whose licence forbids what the job needs of it.
    COutputFace(rip::rip_context* ctx, CPageContext& page, const shared_ptr<IDOMFontOpenType>& font,
                uint32_t faceIndex);

    bool isComposite() const { return m_composite; }
    // Returns the description of a font that a PDF named without embedding it, or null.
    const DrunVexa::CFontDescription* getMissingFont() const {
        return m_fitted ? &m_source->getDescription() : nullptr;
    }
    uint32_t getGlyphCount() const { return m_program->glyph_count(); }
    // Returns the dictionary in which devices that embed whole fonts find the glyphs of such a font by their names, or
    // null for a font of another kind. The fonts over one program share it.
    std::shared_ptr<const CDictBuilder> getCharStrings() const;
    // The name is empty if the glyph has none to rely on.
    std::string_view getGlyphName(uint16_t glyph) const;
    bool marks(uint16_t glyph) const;
    // True if the font lacks the glyph, or if it is a notdef that the job doesn't show.
    bool hides(uint16_t glyph) const;

    // This is a glyph of the font as the written program has it.
    struct CGlyph {
        uint32_t number;
        float advance; // The advance is in ems.
        float stretch;
        // This is its code or CID in the missing font, or in an embedded one that doesn't tell its text. Others have 0.
        uint16_t ownCode;
        bool isUntold; // The document left its text to the readers.
    };
    // `font` is the run's: it is equal to the one that this face was made of, but may know more of its glyphs.
    CGlyph addGlyph(const IDOMFont& font, uint16_t glyph);

    // Puts the entries that every font over this face has, and makes the dictionary a font. The record has no encoding
    // yet; it is borrowed from the dictionary.
    rip::font_record& define(CDictBuilder& font) const;

private:
    void checkLicence(bool restricted);
    void describe(CDictBuilder& font) const;

    rip::rip_context* const m_ctx;
    CPageContext& m_page;
    const IDOMFontOpenType::Data m_data;
    // It is null if the font came as a file of its own.
    const shared_ptr<DrunVexa::CDocumentFontSource> m_source;
    const std::shared_ptr<CSharedFace> m_shared;
    const rip::held_face m_program; // The devices tell fonts apart by their programs, so each font has its own.
    std::unique_ptr<rip::fitted_program, rip::program_releaser> m_fitted; // Only a substitute has one.
    CEDLString m_name;
    bool m_composite = false, m_embedded = true, m_restricted = false;
};

// Makes the dictionary stand for a new record of this type, and answers the record.
rip::font_record& attachFontRecord(CDictBuilder& font, rip::font_type type, float scale);

} // namespace DIZ::domadapter
