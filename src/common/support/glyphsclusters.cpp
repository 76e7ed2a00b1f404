/*
 * Turns the two strings of a run into clusters and back, and converts simple runs to and from
 * CPlainGlyphs. Reading walks the indices and the text side by side: an entry takes one character
 * unless a head such as "(2:1)" says otherwise, and characters left over get clusters without
 * glyphs. getStrings() leaves out what reading can fill in again. getPlainGlyphs() must give what
 * the way through the strings would give, so the two share isSeen() and the number of decimals.
 */
#include "common/support/glyphsclusters.h"

#include "common/support/numberformat.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

namespace DIZ {

// Both ends of a range are included. The range from 0xff00 also takes in full-width Latin letters,
// while Hangul syllables, from 0xac00, are outside.
bool isIdeographic(char32_t character) {
    constexpr std::pair<char32_t, char32_t> ranges[] = {
        {0x2e80, 0x9fff}, {0xf900, 0xfaff}, {0xfe30, 0xfe4f}, {0xff00, 0xffef}, {0x20000, 0x3ffff}};
    return std::ranges::any_of(ranges, [&](const auto& r) { return character >= r.first && character <= r.second; });
}

// A character above U+FFFF is a surrogate pair, so "a" with U+1F600 gives 3. This is the number
// that stands first in a head.
uint32_t CGlyphsCluster::countUnits() const {
    uint32_t units = 0;
    for (char32_t c : codePoints)
        units += c > 0xffff ? 2 : 1;
    return units;
}

namespace {

// The limit in isSeen() is half of the last decimal, so the two must change together.
constexpr int lengthDecimals = 3;

// Shorter offsets aren't written.
bool isSeen(const std::optional<float>& offset) { return offset && std::abs(*offset) >= 0.0005f; }

[[noreturn]] void throwInvalid(const char* reason) {
    throwExplained(errInvalidGlyphs, "DIZ::CGlyphsClusters::init", reason);
}

// Moves `next` behind the number, or leaves it in place if there is none. strtol also takes
// leading blanks and a sign, so "-1" is a number here.
bool readNumber(const char*& next, long& number) {
    char* end;
    number = std::strtol(next, &end, 10);
    bool found = end != next;
    next = end;
    return found;
}

// Reads a cluster's head, such as "(2:1)". Returns false and reads nothing when it is malformed.
bool readSpec(const char*& next, long& units, long& glyphs) {
    // The caller has made sure that `next` stands at the bracket. Work goes on in a copy, so a
    // failure leaves `next` untouched.
    const char* at = next + 1;
    // This is the count for a head without a colon, such as "(3)".
    glyphs = 1;
    if (!readNumber(at, units) || units == 0)
        return false;
    if (*at == ':' && (!readNumber(++at, glyphs) || glyphs == 0))
        return false;
    if (*at != ')')
        return false;
    next = at + 1;
    return true;
}

// Reads an entry such as "36,50,,2;", in which any field may be left out.
CIndicesGlyph readGlyph(const char*& next) {
    CIndicesGlyph glyph;
    const char* at = next;
    // Steps over the comma and tells whether another field follows.
    auto endField = [&] {
        if (*at != ',')
            return false;
        ++at;
        return true;
    };
    auto readLength = [&](std::optional<float>& length) {
        char* end;
        double value = dizStrtod(at, &end);
        // The test is made on the float, so "1e99", which only a double can hold, is dropped just
        // like "nan".
        if (end != at && std::isfinite(float(value)))
            length = float(value);
        at = end;
        return endField();
    };
    long index;
    if (*at != ',' && readNumber(at, index))
        glyph.index = uint16_t(index);
    // Reading stops at the first field that no comma follows. In "3,1.5e1,x" the advance is 15,
    // and the x is neither number nor comma, so both offsets stay absent.
    if (endField() && readLength(glyph.advance) && readLength(glyph.uOffset))
        readLength(glyph.vOffset);
    // Whatever couldn't be read is skipped up to the end of the entry. As the semicolon is
    // consumed too, each call on remaining text moves forward, which lets the loop in create()
    // end.
    while (*at && *at != ';')
        ++at;
    next = *at ? at + 1 : at;
    return glyph;
}

} // namespace

shared_ptr<IGlyphsClusters> IGlyphsClusters::create() { return new CRCObjectSingle<IGlyphsClusters>; }

shared_ptr<IGlyphsClusters> IGlyphsClusters::create(const CEDLWString& unicodeString, const CEDLString& indices,
                                                    bool strict) {
    shared_ptr<IGlyphsClusters> clusters = create();
    CEDLU32String text;
    // A lone surrogate is refused here. From now on `read` counts whole characters, while heads
    // count UTF-16 units.
    if (!dizWideToUtf32(unicodeString, text))
        throwError(errInvalidUnicode);
    clusters->m_clusters.setCapacity(uint32_t(text.size()));
    size_t read = 0;
    const char* next = indices.c_str();
    // The loop goes on until both strings are used up. Entries beyond the text become clusters
    // without characters.
    while (*next || read < text.size()) {
        CGlyphsCluster& cluster = clusters->appendNewCluster();
        if (!*next) {
            cluster.codePoints = text[read++];
            continue;
        }
        long units, glyphs;
        if (*next != '(' || !readSpec(next, units, glyphs)) {
            if (*next == '(') {
                if (strict)
                    throwInvalid("Failed during cluster map spec parsing!");
                dizDebugMessage("DIZ::CGlyphsClusters::parseClusterSpec",
                                "Failed during cluster map spec parsing, continuing anyway!");
            }
            // After a malformed head `next` still stands at the bracket, which isn't a number. So
            // "(0)7;" gives a glyph without an index, its 7 is skipped, and it takes one character
            // as usual.
            cluster.glyphs.push_back(readGlyph(next));
            if (read < text.size())
                cluster.codePoints = text[read++];
            continue;
        }
        // readSpec() turns away only 0, so a head such as "(-1)" gets this far.
        if (units < 1)
            throwInvalid("Bad cluster spec - unit count is less than 1");
        if (read == text.size() && glyphs != 1)
            throwInvalid("XPS cluster map has multiple glyphs and no unicode");
        // `any` is set once, at the start: without text left, "(1)4" is a glyph without
        // characters, but "(3)" with only "ab" left runs out midway and throws. A character of two
        // units is taken whole even if one unit was left, as `units` then goes from 1 to -1.
        for (bool any = read < text.size(); any && units > 0; units -= text[read++] > 0xffff ? 2 : 1) {
            if (read == text.size())
                throwInvalid("Cluster is missing unicode code points!");
            cluster.codePoints += text[read];
        }
        // There are no more glyphs than the text has entries.
        for (; glyphs > 0 && (*next || cluster.glyphs.empty()); --glyphs)
            cluster.glyphs.push_back(readGlyph(next));
    }
    return clusters;
}

// Each glyph takes the next `characters` of the text: counts of 2 and 1 split "fib" into "fi" and
// "b". In what getPlainGlyphs() returns, the counts add up to the length of the text.
shared_ptr<IGlyphsClusters> IGlyphsClusters::create(const CPlainGlyphs& plain) {
    shared_ptr<IGlyphsClusters> clusters = create();
    clusters->m_clusters.setCapacity(plain.glyphs.size());
    size_t read = 0;
    for (const CPlainGlyphs::Glyph& glyph : plain.glyphs) {
        clusters->appendCluster({plain.text.substr(read, glyph.characters), {{glyph.index, glyph.advance, {}, {}}}});
        read += glyph.characters;
    }
    return clusters;
}

shared_ptr<const CPlainGlyphs> IGlyphsClusters::getPlainGlyphs() const {
    const auto isPlain = [](const CGlyphsCluster& cluster) {
        const CIndicesGlyph* const glyph = cluster.glyphs.size() == 1 ? &cluster.glyphs[0] : nullptr;
        // CPlainGlyphs can't express an absent index or advance, and its count of characters has
        // 16 bits. Surrogates are excluded because they have no valid UTF-16 form of their own.
        return glyph && glyph->index && glyph->advance && std::isfinite(*glyph->advance) && !isSeen(glyph->uOffset) &&
               !isSeen(glyph->vOffset) && cluster.codePoints.size() <= UINT16_MAX &&
               std::ranges::all_of(cluster.codePoints,
                                   [](char32_t c) { return c && c <= 0x10ffff && (c < 0xd800 || c > 0xdfff); });
    };
    if (m_clusters.empty() || !std::ranges::all_of(m_clusters, isPlain))
        return nullptr;
    // Without text in any cluster the text stays empty, as in getStrings(). Otherwise blanks fill
    // the gaps.
    const bool hasText =
        std::ranges::any_of(m_clusters, [](const auto& cluster) { return !cluster.codePoints.empty(); });
    shared_ptr<CPlainGlyphs> plain = new CRCObjectSingle<CPlainGlyphs>;
    plain->glyphs.setCapacity(m_clusters.size());
    for (const CGlyphsCluster& cluster : m_clusters) {
        const size_t before = plain->text.size();
        if (hasText && cluster.codePoints.empty())
            plain->text += U' '; // which keeps the place of a glyph without text
        else
            plain->text += cluster.codePoints;
        // The advance is rounded as if it had been written and read back, so 12.3456 becomes
        // 12.346.
        plain->glyphs.push_back({*cluster.glyphs[0].index, uint16_t(plain->text.size() - before),
                                 float(dizRoundToDecimals(*cluster.glyphs[0].advance, lengthDecimals))});
    }
    return plain;
}

void IGlyphsClusters::getStrings(CEDLWString& unicodeString, CEDLString& indices) const {
    unicodeString.clear();
    indices.clear();
    CEDLU32String text;
    bool hasText = false;
    // `needsIndex` is set where a missing index isn't allowed: for glyphs without text and for
    // those behind a head.
    auto writeGlyph = [&](const CIndicesGlyph& glyph, bool needsIndex) {
        if (glyph.index)
            indices += std::to_string(*glyph.index);
        else if (needsIndex)
            throwError(errBadArguments);
        bool u = isSeen(glyph.uOffset), v = isSeen(glyph.vOffset);
        auto writeLength = [&](float length, bool given) {
            indices += ',';
            char number[32];
            if (given) {
                dizFormatDouble(length, number, lengthDecimals);
                indices += number;
            }
        };
        // A later field needs the commas of the earlier ones, even when those are empty. Index 12
        // with only a vOffset of 0.5 gives "12,,,0.500".
        if (glyph.advance || u || v)
            writeLength(glyph.advance.value_or(0), bool(glyph.advance));
        if (u || v)
            writeLength(glyph.uOffset.value_or(0), u);
        if (v)
            writeLength(*glyph.vOffset, true);
    };
    for (const CGlyphsCluster& cluster : m_clusters) {
        // An empty entry still gets its semicolon, because create() matches entries to characters
        // by order. "AB" without glyphs gives ";".
        if (&cluster != m_clusters.begin())
            indices += ';';
        const CEDLU32String& points = cluster.codePoints;
        uint32_t glyphs = cluster.glyphs.size();
        if (points.empty()) {
            // create() refuses several glyphs without text, so they can't be written either.
            if (glyphs != 1)
                throwError(errUndefined);
            // Without the blank, the characters that follow would move to the wrong glyphs. Read
            // back, this glyph has a blank as its text.
            text += U' ';
            writeGlyph(cluster.glyphs[0], true);
            continue;
        }
        hasText = true;
        text += points;
        // A character of two units needs "(2:1)", which can't be written without the number of its glyph.
        if (points.size() == 1 && (glyphs == 0 || (glyphs == 1 && (points[0] <= 0xffff || !cluster.glyphs[0].index)))) {
            if (glyphs)
                writeGlyph(cluster.glyphs[0], false);
            continue;
        }
        indices += "(" + std::to_string(cluster.countUnits()) + ":" + std::to_string(glyphs) + ")";
        for (uint32_t i = 0; i < glyphs; ++i) {
            if (i)
                indices += ';';
            writeGlyph(cluster.glyphs[i], true);
        }
    }
    // If no cluster had text, the collected blanks are dropped and the string stays empty.
    if (hasText && !dizUtf32ToWide(text, unicodeString))
        throwError(errInvalidUnicode);
}

shared_ptr<IGlyphsClusters> IGlyphsClusters::clone() const {
    shared_ptr<IGlyphsClusters> copy = create();
    copy->m_clusters = m_clusters;
    return copy;
}

bool IGlyphsClusters::equals(const shared_ptr<IGlyphsClusters>& other, float tolerance) const {
    // Written this way, the test refuses NaN as well as negative numbers.
    if (!other || !(tolerance >= 0))
        throwError(errBadArguments);
    // An absent length equals only another absent one, not 0. Indices and characters must match
    // exactly, whatever the tolerance.
    auto near = [tolerance](const std::optional<float>& a, const std::optional<float>& b) {
        return a.has_value() == b.has_value() && (!a || std::abs(*a - *b) <= tolerance);
    };
    auto sameGlyph = [&](const CIndicesGlyph& a, const CIndicesGlyph& b) {
        return a.index == b.index && near(a.advance, b.advance) && near(a.uOffset, b.uOffset) &&
               near(a.vOffset, b.vOffset);
    };
    return std::equal(m_clusters.begin(), m_clusters.end(), other->m_clusters.begin(), other->m_clusters.end(),
                      [&](const CGlyphsCluster& a, const CGlyphsCluster& b) {
                          return a.codePoints == b.codePoints &&
                                 std::equal(a.glyphs.begin(), a.glyphs.end(), b.glyphs.begin(), b.glyphs.end(),
                                            sameGlyph);
                      });
}

} // namespace DIZ
