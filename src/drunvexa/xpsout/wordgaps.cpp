#include "drunvexa/xpsout/wordgaps.h"

#include "common/libfont/fontlibrary.h"
#include "common/support/glyphsclusters.h"
#include "dom/nodes/domglyphs.h"
#include "dom/resources/domfont.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr double perEm = 100;         // of the units of advances
constexpr double narrowestGap = 0.15; // between words, in ems

// The glyph of the space, or else .notdef, which is empty in most fonts that lack a space.
std::optional<uint16_t> findBlank(IFontLibrary& library, const shared_ptr<IDOMFont>& font, uint32_t face) {
    for (const uint16_t glyph : {library.getGlyphForUnicode(font, face, U' '), uint16_t(0)})
        if (const Rect box = library.getGlyphMetrics(font, face, glyph).bounds; !(box.width > 0 && box.height > 0))
            return glyph;
    return std::nullopt;
}

// Ideographs have no gaps between words, only around other scripts. Leaders are rows of full stops.
bool canPartWords(const CEDLU32String& before, const CEDLU32String& after) {
    const auto isOfWord = [](const CEDLU32String& text) {
        constexpr char32_t noBreakSpace = 0xa0;
        return !text.empty() &&
               std::ranges::all_of(text, [](char32_t c) { return c > ' ' && c != noBreakSpace && !isIdeographic(c); });
    };
    return isOfWord(before) && isOfWord(after) && !(before == U"." && after == U".");
}

// Rounds as the advance will be written, so that the parts of one add up to it.
double roundAdvance(double advance) { return std::round(advance * 1000) / 1000; }

} // namespace

shared_ptr<IGlyphsClusters> fillWordGaps(IFontLibrary& library, const IDOMGlyphs& run) {
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    const uint32_t count = clusters->getCount();
    if (count < 2 || run.isSideways() || run.getBidiLevel() % 2)
        return nullptr;

    const CEDLVector<IDOMGlyph::Data> glyphs = run.getGlyphData();
    std::vector<double> gaps;   // The gap after each cluster is in ems, and 0 where no word can end.
    std::vector<double> sorted; // These are those after which one can.
    for (uint32_t i = 0, next = 0; i + 1 < count; ++i) {
        const CGlyphsCluster &before = clusters->getCluster(i), &after = clusters->getCluster(i + 1);
        next += std::max(before.glyphs.size(), 1U);
        if (next > glyphs.size())
            return nullptr;
        const IDOMGlyph::Data& last = glyphs[next - 1];
        gaps.push_back(last.advanceAdjusted ? last.advance - last.nominalAdvance : 0);
        if (!before.glyphs.empty() && !after.glyphs.empty() && canPartWords(before.codePoints, after.codePoints))
            sorted.push_back(gaps.back());
        else
            gaps.back() = 0;
    }
    if (sorted.empty())
        return nullptr;

    // Letterspaced text has gaps everywhere, and they are uneven where a form has a box for each letter.
    const auto middle = sorted.begin() + std::ptrdiff_t(sorted.size() - 1) / 2;
    std::ranges::nth_element(sorted, middle);
    const double usual = std::max(*middle, 0.0), narrowest = narrowestGap + 1.5 * usual;
    if (std::ranges::none_of(gaps, [&](double gap) { return gap >= narrowest; }))
        return nullptr;

    const std::optional<uint16_t> blank = findBlank(library, run.getFont(), run.getFontFaceIndex());
    const shared_ptr<IGlyphsClusters> filled = IGlyphsClusters::create();
    for (uint32_t i = 0; i < count; ++i) {
        filled->appendCluster(clusters->getCluster(i));
        if (i + 1 == count || gaps[i] < narrowest)
            continue;
        if (!blank) { // The next word's first glyph stands for the space, too, and so has to be named.
            CGlyphsCluster& next = clusters->getCluster(i + 1);
            if (std::optional<uint16_t>& glyph = next.glyphs[0].index; !glyph)
                glyph = library.getGlyphForUnicode(run.getFont(), run.getFontFaceIndex(), next.codePoints[0]);
            next.codePoints.insert(0, 1, U' ');
            continue;
        }
        std::optional<float>& advance = filled->getCluster(filled->getCount() - 1).glyphs.back().advance;
        const double whole = roundAdvance(advance.value_or(0)), own = roundAdvance(whole - (gaps[i] - usual) * perEm);
        advance = float(own);
        filled->appendCluster({U" ", {{.index = blank, .advance = float(whole - own), .uOffset = {}, .vOffset = {}}}});
    }
    return filled;
}

} // namespace DrunVexa
