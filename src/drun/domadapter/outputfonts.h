// These are the engine's fonts for jobs that write documents. Runs address glyphs by number and carry their characters,
// but the devices want fonts as PostScript jobs have them. So each font of the page model gets font dictionaries whose
// encodings grow as its glyphs are met. A glyph gets another code for each text that it stands for.
#pragma once

#include "dom/resources/domfont.h"
#include "dom/nodes/domglyph.h"
#include "drun/domadapter/outputface.h"
#include "drun/domadapter/pagecontext.h"

#include <memory>
#include <span>
#include <unordered_map>

namespace DIZ::domadapter {

// This is a glyph as the engine is to show it.
struct CEncodedGlyph {
    rip::ps_dict* font = nullptr; // The font is borrowed. Null means that the glyph is left out.
    rip::ps_value selector;       // This is its code or CID.
    float stretch = 1;            // The font's glyph already has this much of the run's horizontal scale.
    rip::device_point origin;     // The current point lies this many ems from the glyph's origin.
};

class COutputFont {
public:
    virtual ~COutputFont() = default;

    // Returns one answer for each glyph of a run in `font`. With `sideways` the glyphs stand in a column. Where the
    // job's standard forbids a glyph, it leaves the compliance note and throws CEngineFailure.
    virtual std::vector<CEncodedGlyph> encode(const IDOMFont& font, std::span<const IDOMGlyph::Data> glyphs,
                                              bool sideways) = 0;
    // Finds a Type 3 font's glyph by the name that it has in the engine's font. It returns null if there is none.
    virtual shared_ptr<IDOMGlyph> findDrawnGlyph(rip::ps_value /*name*/) const { return nullptr; }

    uint64_t lastPage = 0; // The font was last used on this page.
};

struct COutputFonts {
    COutputFonts(rip::rip_context* ctx, CPageContext& page);

    // Throws CEngineFailure for a font that the job may not use.
    COutputFont& find(const shared_ptr<IDOMFont>& font, uint32_t faceIndex);
    // Returns a Type 3 font whose glyphs have this font's advances and draw nothing. By the standard, the text
    // rendering mode doesn't hide Type 3 glyphs.
    COutputFont& findBlank(const shared_ptr<IDOMFont>& font, uint32_t faceIndex);
    // The identity is the InternalFont of a Type 3 font's dictionary. It returns null when the font is gone.
    const COutputFont* findByIdentity(uint64_t identity) const;

private:
    template<class F> COutputFont& findOrMake(IDOMFont& font, uint32_t faceIndex, bool blank, F&& make);
    void discardStaleFonts();

    rip::rip_context* const m_ctx;
    CPageContext& m_page;
    std::unordered_map<uint64_t, std::unique_ptr<COutputFont>> m_fonts; // The keys are identities.
    const uint64_t m_staleAfter; // A font is discarded after this many pages without use. 0 means never.
    uint64_t m_lastPage = 0;
    uint32_t m_drawnFonts = 0; // This counts the fonts whose glyphs are procedures.
};

// Returns the fonts of the job, which must be one that writes.
COutputFonts& getOutputFonts(rip::rip_context* ctx);

} // namespace DIZ::domadapter
