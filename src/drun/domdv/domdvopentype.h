// The source of a PDF font in the page model: its bare program, and what the document tells beside it.
#pragma once

#include "dom/resources/domfontprogram.h"
#include "rip/fonts/program.h"

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

namespace DrunVexa {

using DIZ::shared_ptr;

// What a font's dictionaries and its descriptor say.
struct CFontDescription {
    DIZ::CEDLString name;
    bool embedded = false;  // Otherwise the program is a substitute.
    bool subset = false;    // The document embeds a part of the font, as its name's tag tells.
    bool composite = false; // Its glyphs are chosen by CID.
    bool trueType = false;  // The program has TrueType outlines.
    // No reader would choose this substitute: it has small capitals, or the caller has chosen it. So documents that are
    // written get it.
    bool goesAlong = false;
    int32_t flags = -1; // They are negative if the descriptor gives none.
    DIZ::CEDLString panose;
    DIZ::CEDLString registry, ordering;
    uint32_t supplement = 0;
    // These are the descriptor's numbers by their keys, such as Ascent and StemV.
    std::map<DIZ::CEDLString, float> numbers;
    // These are the widths in ems that the document gives the characters of a missing font, by their glyph names.
    std::map<DIZ::CEDLString, float> widths;
    // This defines the descriptor's entries anew where a PostScript interpreter gets the font.
    DIZ::CEDLString postScript;
    // Gives the width in ems of a glyph that has none of its own. Only the blanks for unknown characters have this.
    std::function<float(uint32_t glyph)> findWidth;
    // Lists the widths in ems that the document gives the glyphs of an embedded program, by the numbers that
    // ListCharacters gives them, too. A glyph may come several times, and the first time counts.
    std::function<std::vector<std::pair<uint32_t, float>>()> listWidths;
    uint64_t widthsAndTexts = 0; // This hash tells such blanks of fonts with the same name apart.
};

// The source makes a complete OpenType file of the bare program when one is asked for. Any thread may call it.
class CDocumentFontSource : public DIZ::IDOMFontSourceFromProgram {
public:
    // Gives the glyph of each character that the document's encoding reaches: its CID where the program is a bare CFF
    // font with CIDs. It must not depend on the engine, which may be gone by then.
    using ListCharacters = std::function<std::map<uint32_t, uint32_t>()>;

    // What the document wants of a glyph.
    struct CGlyphUse {
        uint16_t cid; // In a simple font this is the code.
        float width;  // The width is in ems.
        // Runs draw a substitute's glyph stretched by this factor, and a writer undoes that.
        float stretch;
        bool isUntold = false; // In a simple font, readers guess at unknown text by the code.
    };

    CDocumentFontSource(DIZ::IEDLClassFactory* factory, const shared_ptr<DIZ::IDOMFontSource>& program,
                        CFontDescription description, ListCharacters listCharacters);

    const DIZ::CClassID& getClassID() const override;
    bool clone(shared_ptr<DIZ::IEDLObject>& copy, DIZ::IEDLClassFactory* factory) override;
    bool hash(uint64_t& state) override;
    DIZ::eFontSourceKind getSourceKind() const override { return DIZ::eFontSourceFilter; }
    DIZ::CEDLString getSourceName() const override { return m_description.name; }
    shared_ptr<DIZ::IInputStream> getStream() override;
    const shared_ptr<DIZ::IDOMFontSource>& getProgram() const override { return m_program; }
    bool hasTrueTypeOutlines() const override { return m_description.trueType; }
    void releaseFile() override;
    uint16_t getFsType() const override;

    const CFontDescription& getDescription() const { return m_description; }
    // A use is known for each glyph that has been shown; the first showing counts.
    std::optional<CGlyphUse> findUse(uint16_t glyph) const;
    void addUse(uint16_t glyph, const CGlyphUse& use);

private:
    DIZ::CEDLString makeOpenTypeFile() const;

    DIZ::IEDLClassFactory* const m_factory;
    const shared_ptr<DIZ::IDOMFontSource> m_program;
    const CFontDescription m_description;
    const ListCharacters m_listCharacters;

    std::mutex m_fileLock;
    shared_ptr<DIZ::IDOMFontSource> m_file; // It is null until it is asked for.
    mutable std::mutex m_useLock;
    std::unordered_map<uint16_t, CGlyphUse> m_uses;
};

// Opens a source's data with the engine's font reader, which needs no engine instance. Throws errFontProcessing.
rip::held_face openFace(DIZ::IDOMFontSource& source, uint32_t faceIndex);

} // namespace DrunVexa
