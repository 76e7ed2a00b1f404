// The engine's fonts for jobs that write documents. Runs address glyphs by number and carry their characters; the
// devices want fonts as PostScript jobs have them. So each font of the page model gets font dictionaries whose
// encodings grow as its glyphs are met. A glyph gets another code for each text that it stands for.
#pragma once

#include "dom/resources/domfont.h"
#include "dom/nodes/domglyph.h"
#include "drun/domadapter/pagecontext.h"

#include <memory>
#include <span>
#include <unordered_map>

namespace DIZ::domadapter {

// A glyph as the engine is to show it.
struct CEncodedGlyph {
    rip::ps_dict* font = nullptr; // borrowed; null: the glyph is left out
    rip::ps_value selector;       // its code or CID
    float stretch = 1;            // of the run's matrix, which the font's glyph already has
    rip::device_point origin;     // in ems: where the current point lies, from the glyph's origin
};

class COutputFont {
public:
    virtual ~COutputFont() = default;

    // One answer for each glyph of a run in `font`. `sideways`: they stand in a column. Throws CEngineFailure where the
    // job's standard forbids a glyph, after leaving the compliance note.
    virtual std::vector<CEncodedGlyph> encode(const IDOMFont& font, std::span<const IDOMGlyph::Data> glyphs,
                                              bool sideways) = 0;
    // Of a Type 3 font, by the name that it has in the engine's font. Null: there is none.
    virtual shared_ptr<IDOMGlyph> findDrawnGlyph(rip::ps_value /*name*/) const { return nullptr; }

    uint64_t lastPage = 0; // that used it
};

struct COutputFonts {
    COutputFonts(rip::rip_context* ctx, CPageContext& page);

    // Throws CEngineFailure for a font that the job may not use.
    COutputFont& find(const shared_ptr<IDOMFont>& font, uint32_t faceIndex);
    // A Type 3 font whose glyphs have the advances of this font's and draw nothing: readers disagree about whether the
    // rendering mode hides those that draw.
    COutputFont& findBlank(const shared_ptr<IDOMFont>& font, uint32_t faceIndex);
    // By the number that a Type 3 font's dictionary has as InternalFont; null when it is gone.
    const COutputFont* findByIdentity(uint64_t identity) const;

private:
    template<class F> COutputFont& findOrMake(IDOMFont& font, uint32_t faceIndex, bool blank, F&& make);
    void discardStaleFonts();

    rip::rip_context* const m_ctx;
    CPageContext& m_page;
    std::unordered_map<uint64_t, std::unique_ptr<COutputFont>> m_fonts; // by identity
    uint64_t m_staleAfter = 100;                                        // pages without use; 0: never
    uint64_t m_lastPage = 0;
};

// Those of the job, which must be one that writes.
COutputFonts& getOutputFonts(rip::rip_context* ctx);

} // namespace DIZ::domadapter
