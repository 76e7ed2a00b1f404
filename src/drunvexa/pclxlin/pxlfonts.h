// The fonts that PCL XL text is drawn with, and the store that holds those of a session.
#pragma once

#include "drunvexa/pclfonts/symbolsets.h"
#include "drunvexa/idrunvexa.h"

#include "controller/values/geometry.h"

#include <map>
#include <memory>
#include <set>
#include <span>
#include <vector>

namespace DIZ {
class IDOMFont;
}

namespace DrunVexa {

class CPxlEmboldenedFont;
class CPxlSoftFont;

struct CPxlGlyph {
    uint16_t index = 0;
    char32_t character = ' ';
    // A glyph that is turned in vertical writing has offsets along the line and up from it, in hundredths of an em.
    std::optional<DIZ::Point> verticalOffset = {};
};

class IPxlFont {
public:
    virtual ~IPxlFont() = default;

    // Returns the symbol set of the font's codes. Only a Unicode font takes the codes of other sets, which are mapped
    // for it.
    virtual int32_t getSymbolSet() const = 0;
    // Returns the dots per inch of a bitmap font, whose em is one dot. A scalable font has no resolution.
    virtual std::optional<double> getResolution() const { return std::nullopt; }

    // Puts the font into the state that it has at a number of the font sequence. The other functions answer for that
    // state.
    virtual void moveTo(int64_t /*sequence*/) {}
    // Returns nothing for a character that only takes up its room.
    virtual std::optional<CPxlGlyph> mapCharacter(uint16_t code, bool verticalSubstitution) = 0;
    virtual shared_ptr<DIZ::IDOMFont> getDOMFont() = 0;
    // Gives the font of the page model its data, and freezes it.
    virtual void complete() {}
};

// Pages are read more than once and in any order, and each must see the fonts as they were at its place in the job. So
// every operator that downloads or removes something gets the next number of the font sequence. The scan, which meets
// them first and in order, records what they bring; a replay only counts them, and asks for the fonts by that number.
class CPxlFontStore {
public:
    explicit CPxlFontStore(const shared_ptr<IDrunVexa>& root);
    ~CPxlFontStore();

    // Tells whether the operator with this number is met for the first time.
    bool isNew(int64_t sequence) const { return sequence > m_lastRecorded; }
    // These record an operator that is new. A header that is damaged or of an unknown kind adds no font.
    void addFont(int64_t sequence, const CEDLString& name, std::span<const uint8_t> header);
    void addCharacter(int64_t sequence, CPxlSoftFont& font, int64_t code, std::vector<uint8_t> data);
    void removeFont(int64_t sequence, CPxlSoftFont& font);

    // These two return null if there is no such font.
    CPxlSoftFont* findDownloadedFont(const CEDLString& name, int64_t sequence);
    IPxlFont* findBuiltInFont(const CEDLString& name);
    // Tells whether a font of this name was left out because its header is damaged.
    bool isDamaged(const CEDLString& name) const { return m_damaged.contains(name); }
    // The set that maps every code to itself stands in for an unknown one.
    const shared_ptr<IBuiltInSymbolSet>& getSymbolSet(int32_t value);
    // The font is valid until the next call.
    IPxlFont& getEmboldenedFont(IPxlFont& font, double charSize, double boldValue);

    // Ends a page at a number of the font sequence.
    void completeAllFonts(int64_t sequence);
    // Keeps only what the job has sent. This is called between pages.
    void releaseGlyphs();

private:
    shared_ptr<IDrunVexa> m_root;
    int64_t m_lastRecorded = 0;
    // The oldest font of a name comes first.
    std::map<CEDLString, std::vector<std::unique_ptr<CPxlSoftFont>>> m_downloaded;
    // These downloaded fonts may have glyphs made for the page model. The key is their first sequence number.
    std::map<int64_t, CPxlSoftFont*> m_inUse;
    std::set<CEDLString> m_damaged;
    std::map<CEDLString, std::unique_ptr<IPxlFont>> m_builtIn;
    std::map<int32_t, shared_ptr<IBuiltInSymbolSet>> m_symbolSets;
    std::vector<std::unique_ptr<CPxlEmboldenedFont>> m_emboldened;
};

} // namespace DrunVexa
