// A font that a PCL XL job has downloaded: a header, and characters that arrive in the course of the job.
#pragma once

#include "drunvexa/pclxlin/pxlfonts.h"

namespace DrunVexa {

// Keeps the characters as they came, each with its number of the font sequence, and makes glyphs of those that a page
// can see. Bad data throws errFontProcessing when it is added.
class CPxlSoftFont : public IPxlFont {
public:
    // Returns null for a font that is neither TrueType nor bitmap.
    static std::unique_ptr<CPxlSoftFont> create(const shared_ptr<IDrunVexa>& root, const CEDLString& name,
                                                std::span<const uint8_t> header, int64_t sequence);

    int64_t getFirstSequence() const { return m_firstSequence; }
    void remove(int64_t sequence) { m_removal = sequence; }
    bool isRemovedAt(int64_t sequence) const { return sequence >= m_removal; }
    void addCharacter(int64_t sequence, int64_t code, std::vector<uint8_t> data);
    // Keeps the place of a character whose data can't be used. Pages that show it tell the loss.
    void addDamagedCharacter(int64_t sequence, int64_t code);

    int32_t getSymbolSet() const override { return m_symbolSet; }
    void moveTo(int64_t sequence) override;
    // Lets go of the glyphs; moveTo makes them anew.
    void rewind();

protected:
    CPxlSoftFont(int32_t symbolSet, int64_t sequence);

    // Returns the character that a code stands for.
    char32_t getCharacter(uint16_t code) const;
    // Tells the loss if the code's character is damaged.
    void reportDamage(uint16_t code) const;

    virtual void checkCharacter(std::span<const uint8_t> data) const = 0;
    virtual void makeGlyph(int64_t code, std::span<const uint8_t> data) = 0;
    virtual void dropGlyphs() = 0;

private:
    struct CCharacter {
        int64_t sequence;
        int64_t code;
        std::vector<uint8_t> data; // Damaged characters have none.
    };
    const int32_t m_symbolSet;
    const shared_ptr<IBuiltInSymbolSet> m_encoding; // It is null when the set is none of ours.
    const int64_t m_firstSequence;
    int64_t m_removal = INT64_MAX;
    std::vector<CCharacter> m_characters;
    size_t m_madeCount = 0; // This many characters have their glyphs.
    std::set<int64_t> m_damagedCodes;
};

} // namespace DrunVexa
