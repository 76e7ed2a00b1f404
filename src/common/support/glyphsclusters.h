// Clusters tell which glyphs of a run stand for which characters.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/values/edlvector.h"
#include "controller/ircobject.h"

#include <optional>

namespace DIZ {

// This holds what a run says about a glyph. The font supplies what is absent. Lengths are hundredths of the em.
struct CIndicesGlyph {
    std::optional<uint16_t> index;
    std::optional<float> advance;
    std::optional<float> uOffset; // The offset runs along the baseline.
    std::optional<float> vOffset; // The offset runs up from the baseline.
};

// Either part may be empty: there are glyphs without text, and characters whose glyph the font chooses.
struct CGlyphsCluster {
    CEDLU32String codePoints;
    CEDLVector<CIndicesGlyph> glyphs;

    uint32_t countUnits() const; // Returns the length of the characters in UTF-16.
};

// The numbers of the usual run, in which each cluster has one glyph with an index and an advance, and no offset.
// A page of text is drawn from them, without writing the run's strings and reading them back.
struct CPlainGlyphs : IRCObject {
    struct Glyph {
        uint16_t index;
        uint16_t characters; // That many of `text` follow those of the glyph before.
        float advance;
    };
    CEDLVector<Glyph> glyphs; // There is one at least.
    CEDLU32String text;
};

// Ideographs, kana and their punctuation stand without blanks.
bool isIdeographic(char32_t character);

// Clusters are built from the two strings of a run, such as "fi" and "(2:1)36,50", and can be written back to them. The
// object has no lock.
class IGlyphsClusters : public IRCObject {
public:
    static shared_ptr<IGlyphsClusters> create();
    // With strict, a malformed "(2:1)" is an error; otherwise the entry is read as if it weren't there. Other faults
    // throw errInvalidGlyphs or errInvalidUnicode.
    static shared_ptr<IGlyphsClusters> create(const CEDLWString& unicodeString, const CEDLString& indices,
                                              bool strict = false);
    static shared_ptr<IGlyphsClusters> create(const CPlainGlyphs& plain);

    void getStrings(CEDLWString& unicodeString, CEDLString& indices) const;
    // Returns the same that the strings would tell, or null if this isn't a usual run.
    shared_ptr<const CPlainGlyphs> getPlainGlyphs() const;
    shared_ptr<IGlyphsClusters> clone() const;

    void clear() { m_clusters.clear(); }
    uint32_t getCount() const { return m_clusters.size(); }
    CGlyphsCluster& getCluster(uint32_t index) { return m_clusters[index]; }
    const CGlyphsCluster& getCluster(uint32_t index) const { return m_clusters[index]; }
    void removeCluster(uint32_t index) { m_clusters.erase(index); }
    void insertCluster(uint32_t index, const CGlyphsCluster& cluster) { m_clusters.insert(index, cluster); }
    void appendCluster(const CGlyphsCluster& cluster) { m_clusters.push_back(cluster); }
    CGlyphsCluster& appendNewCluster() { return m_clusters.emplace_back(); }
    // Lengths may differ by the tolerance.
    bool equals(const shared_ptr<IGlyphsClusters>& other, float tolerance) const;

private:
    CEDLVector<CGlyphsCluster> m_clusters;
};

} // namespace DIZ
