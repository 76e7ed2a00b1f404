#include "drun/domdv/actualtext.h"

#include "drun/domdv/domdvfont.h"

#include <algorithm>
#include <unicode/uchar.h>

namespace DrunVexa {

using namespace DIZ;

namespace {

constexpr char32_t unknownLetter = U'\ufffd';

// A ligature says the same as its letters, and a zero-width space nothing.
CEDLU32String spellOut(const CEDLU32String& text) {
    static constexpr std::u32string_view ligatures[] = {U"ff", U"fi", U"fl", U"ffi", U"ffl"};
    constexpr char32_t firstLigature = 0xfb00;
    CEDLU32String letters;
    for (const char32_t c : text)
        if (c >= firstLigature && c < firstLigature + std::size(ligatures))
            letters += ligatures[c - firstLigature];
        else if (c != *CDomDvFont::zeroWidthSpace)
            letters += c;
    return letters;
}

// Lines and words often stand apart without a blank between them.
CEDLU32String withoutBlanks(CEDLU32String text) {
    std::erase_if(text,
                  [](char32_t c) { return c == U' ' || c == U'\t' || c == U'\r' || c == U'\n' || c == U'\u00a0'; });
    return text;
}

bool areSmallAndCapital(char32_t a, char32_t b) { return a != b && u_tolower(UChar32(a)) == u_tolower(UChar32(b)); }

bool isInvisible(char32_t c) { return c == 0xad || (c >= 0x200b && c <= 0x200f) || c == 0x2060; }

} // namespace

CActualText::CLetters CActualText::listLetters() const {
    CLetters letters;
    for (size_t run = 0; run < m_runs.size(); ++run) {
        const IGlyphsClusters& clusters = *m_runs[run].clusters;
        for (uint32_t i = 0; i < clusters.getCount(); ++i) {
            const CGlyphsCluster& cluster = clusters.getCluster(i);
            letters.push_back(
                {run, &cluster, cluster.codePoints,
                 cluster.codePoints.empty() ? CEDLU32String(1, unknownLetter) : spellOut(cluster.codePoints)});
        }
    }
    return letters;
}

// Finds the next letters that agree with the text again, and the place in the text where they do. Without an answer,
// none of them does.
std::pair<size_t, size_t> CActualText::findAgreement(const CLetters& letters, size_t first, size_t end, CText text) {
    constexpr size_t sureMatch = 3, farthest = 100; // in letters
    for (size_t same = first; same + sureMatch <= end && same - first < farthest; ++same) {
        const CEDLU32String match = letters[same].says + letters[same + 1].says + letters[same + 2].says;
        const size_t place = match.empty() ? CText::npos : text.substr(0, farthest).find(match);
        if (place != CText::npos)
            return {same, place};
    }
    return {end, text.size()};
}

// Letters that agree with the text keep their part of it. The others share what lies between.
void CActualText::divide(CLetters& letters) const {
    size_t next = 0, end = letters.size();
    CText rest(m_text);
    while (end > 0 && rest.ends_with(letters[end - 1].says))
        rest.remove_suffix(letters[--end].says.size());
    while (next < end) {
        if (rest.starts_with(letters[next].says)) {
            rest.remove_prefix(letters[next++].says.size());
            continue;
        }
        const auto [same, place] = findAgreement(letters, next + 1, end, rest);
        CText between = rest.substr(0, place);
        rest.remove_prefix(place);
        for (; next < same; ++next) {
            letters[next].text = between.substr(0, next + 1 < same ? 1 : between.size());
            between.remove_prefix(letters[next].text.size());
        }
    }
    // The text may have more than the letters.
    CEDLU32String& nearest = letters[next ? next - 1 : 0].text;
    nearest.insert(next ? nearest.size() : 0, rest);
}

// A letter that adds nothing to the text belongs to the one before it, if its run has any.
void CActualText::rewrite(const CLetters& letters) const {
    for (size_t i = 0; i < letters.size();) {
        const size_t run = letters[i].run;
        const shared_ptr<IGlyphsClusters> clusters = IGlyphsClusters::create();
        for (; i < letters.size() && letters[i].run == run; ++i) {
            const CLetter& letter = letters[i];
            if (!letter.text.empty() || !clusters->getCount())
                clusters->appendNewCluster().codePoints =
                    letter.text.empty() ? CEDLU32String(CDomDvFont::zeroWidthSpace) : letter.text;
            for (const CIndicesGlyph& glyph : letter.cluster->glyphs)
                clusters->getCluster(clusters->getCount() - 1).glyphs.push_back(glyph);
        }
        m_runs[run].node->setFromClusters(clusters);
    }
}

// Some writers mistake the place of the marks, so that the text of one letter stands at another. Where the font knows
// all letters, their order alone is in doubt, and whether they are capitals: those of a style are small in the text.
bool CActualText::isNeeded(const CLetters& letters) const {
    CEDLU32String spelled;
    for (const CLetter& letter : letters)
        spelled += letter.says;
    spelled = withoutBlanks(spelled);
    if (spelled.empty()) // Browsers show soft hyphens and their like as blanks.
        return !letters.empty() && !m_text.empty() && std::ranges::all_of(m_text, isInvisible);
    if (spelled.find(unknownLetter) != spelled.npos)
        return true;
    const CEDLU32String text = withoutBlanks(spellOut(m_text));
    if (letters.size() == 1)
        return spelled.size() == 1 && text.size() == 1 && areSmallAndCapital(spelled[0], text[0]);
    return !text.empty() && spelled != text;
}

void CActualText::settle() {
    CLetters letters = listLetters();
    if (!isNeeded(letters))
        return;
    divide(letters);
    rewrite(letters);
}

} // namespace DrunVexa
