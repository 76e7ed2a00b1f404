// A glyph of a font that is taken apart: its outline's bytes and all that belongs to it alone.
#pragma once

#include "common/libfont/tttables.h"
#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

#include <algorithm>
#include <unordered_map>

namespace DIZ {

// Fonts share glyphs: clone before a change, and calcHash after it.
class COTFGlyph : public IRCObject {
public:
    enum eGlyphType : int32_t { eTrueType, eCFF, eCFFCID }; // All glyphs of a font have the same type.
    static constexpr int32_t noCID = -1;

    explicit COTFGlyph(eGlyphType type) : type(type) {}
    shared_ptr<COTFGlyph> clone() const { return new COTFGlyph(*this); }
    // Throws errFontProcessing if the components of a TrueType glyph are damaged.
    void setData(const CEDLString& bytes);
    void setVerticalMetrics(const Font::TTMetric& metric, int16_t originY);

    uint32_t calcHash();
    CEDLString getGlyphData() const; // Returns the data as a font file has it, with the numbers of its components.
    bool isEmpty() const { return data.empty() || (type != eTrueType && data == "\x0e"); }
    // The components themselves are not compared, because their glyphs belong to the fonts.
    bool isEqualTo(const COTFGlyph& other) const;
    bool looksLike(const COTFGlyph& other) const; // This ignores the names and CIDs.
    bool hasSameMetrics(const COTFGlyph& other) const;

    void setGlyphName(const CEDLString& newName);
    void setCID(int32_t newCID);
    void removeInstructions();

    const eGlyphType type;
    uint32_t hash = 0;
    CEDLString data; // The data is a charstring, or an entry of 'glyf' whose components all have the number 0.
    std::vector<uint16_t> components;
    Font::TTMetric horizontal, vertical;
    bool hasVerticalMetrics = false;
    int16_t verticalOriginY = 0;
    CEDLString name; // The name is empty if the glyph has none.
    int32_t cid = noCID;
    bool cidHasMeaning = true; // False when merging may give the glyph another CID.
    uint8_t fdIndex = 0;
    bool mayUseSeac = false; // True when the charstring may draw other glyphs by their standard names.
};

// Finds the numbers of glyphs by their hashes.
class COTFGlyphIndexesByHash {
public:
    void add(uint32_t hash, uint16_t glyph) {
        std::vector<uint16_t>& glyphs = m_glyphs[hash];
        if (std::find(glyphs.begin(), glyphs.end(), glyph) == glyphs.end())
            glyphs.push_back(glyph);
    }
    void remove(uint32_t hash, uint16_t glyph) { std::erase(m_glyphs[hash], glyph); }
    // Returns the glyphs in the order in which they were added.
    const std::vector<uint16_t>& find(uint32_t hash) const {
        static const std::vector<uint16_t> none;
        auto entry = m_glyphs.find(hash);
        return entry == m_glyphs.end() ? none : entry->second;
    }
    void clear() { m_glyphs.clear(); }

private:
    std::unordered_map<uint32_t, std::vector<uint16_t>> m_glyphs;
};

} // namespace DIZ
