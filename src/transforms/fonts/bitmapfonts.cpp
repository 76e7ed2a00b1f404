/*
 * Turns runs in Type 3 fonts made of bitmaps into runs in an OpenType font with traced outlines.
 * For each run, convert asks findFont for the replacement, which comes from the cache or from
 * makeFont. The latter traces the glyphs, chooses an em, encodes the outlines as TrueType entries
 * and has the rest of the file completed. The chosen em links both halves: outlines and advances
 * are divided by it, and the font size of the run is multiplied by it, so that the text keeps its
 * size.
 */
#include "transforms/fonts/bitmapfonts.h"

#include "common/font/otfcompleter.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/tttables.h"
#include "common/support/glyphsclusters.h"
#include "controller/attempt.h"
#include "controller/streams/edlstream.h"
#include "controller/values/edlhash.h"
#include "dom/domclone.h"
#include "dom/nodes/domglyphs.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/resources/domsfnt.h"
#include "drun/glyphmask.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint16_t unitsPerEm = 2048;
using Contours = std::vector<std::vector<Point>>;

// Returns the outline in glyph space, or nothing if the glyph is more than a bitmap.
std::optional<Contours> traceGlyph(IEDLClassFactory* factory, const IDOMGlyph& glyph) {
    // A glyph without content, such as a space, is valid and gets empty contours. That differs
    // from nullopt, which keeps the glyph out of the new font.
    if (!glyph.hasChildren())
        return Contours();
    const std::optional<CGlyphMask> mask = findGlyphMask(factory, glyph);
    return mask ? traceGlyphMask(*mask) : std::nullopt;
}

// The em of a font with drawn glyphs may be a pixel, or the whole page. Readers tell words apart by the size of the
// letters.
double findEm(const std::map<uint16_t, Contours>& outlines) {
    // Heights are measured from the baseline, upwards or downwards. A tallest corner at 0.9 leaves
    // the em at 1, while one at 20 gives 20 / 0.7, about 28.57, which makes that glyph 0.7 of the
    // new em high.
    constexpr double lowest = 0.5, highest = 1.2, usualHeight = 0.7;
    double height = 0;
    for (const auto& [glyph, contours] : outlines)
        for (const std::vector<Point>& contour : contours)
            for (const Point& corner : contour)
                height = std::max(height, std::abs(corner.y));
    // Without any corners the height is 0. The em has to be 1 then, as it is a divisor later.
    return height == 0 || (height >= lowest && height <= highest) ? 1 : height / usualHeight;
}

// Writes an entry of the table 'glyf'. Returns false if the glyph is too large for one.
bool writeOutline(const Contours& contours, double em, CGlyphExtent& extent, CEDLString& entry) {
    // Steps between points are stored in 16 bits with a sign. Two coordinates within 16000 of zero
    // are at most 32000 apart, which still fits.
    constexpr double farthest = 16000;
    constexpr size_t mostCorners = 10'000;
    // Font tables are big-endian, so the high byte goes first. Negative values come out as two's
    // complement.
    const auto append = [&entry](int value) {
        entry += char(value >> 8);
        entry += char(value);
    };
    std::vector<std::pair<int, int>> points;
    std::vector<int> lastPoints;
    for (const std::vector<Point>& contour : contours) {
        for (const Point& corner : contour) {
            const double x = corner.x / em * unitsPerEm, y = corner.y / em * unitsPerEm;
            // The comparison is written as a negation so that a coordinate that is not a number is
            // refused as well.
            if (!(std::abs(x) <= farthest && std::abs(y) <= farthest) || points.size() == mostCorners)
                return false;
            points.emplace_back(int(std::lround(x)), int(std::lround(y)));
        }
        // The format marks a contour by the index of its last point, counted through the whole
        // glyph: two contours of four corners give 3 and 7.
        lastPoints.push_back(int(points.size()) - 1);
    }
    // An entry of no bytes is how the table stores a blank glyph, so there must be no header
    // either.
    if (points.empty())
        return true;
    const auto [left, right] = std::ranges::minmax(points, {}, &std::pair<int, int>::first);
    const auto [bottom, top] = std::ranges::minmax(points, {}, &std::pair<int, int>::second);
    extent.xMin = extent.leftBearing = int16_t(left.first);
    extent.xMax = int16_t(right.first);
    extent.yMin = int16_t(bottom.second);
    extent.yMax = int16_t(top.second);

    constexpr int instructions = 0;
    // The format fixes this order: the number of contours, then the box.
    for (const int field :
         {int(contours.size()), int(extent.xMin), int(extent.yMin), int(extent.xMax), int(extent.yMax)})
        append(field);
    for (const int last : lastPoints)
        append(last);
    append(instructions);
    constexpr int onCurve = 1, shortX = 2, shortY = 4, sameOrPositiveX = 16, sameOrPositiveY = 32;
    CEDLString flags, columns, rows;
    // Appends a step in its shortest form and returns the flag bits that tell a reader how to
    // decode it. A step of 0 takes no bytes. For x, a step of -5 gives the byte 5 and flag 2, the
    // sign being in the missing bit 16; 300 gives the bytes 1 and 44 and flag 0.
    const auto write = [](int step, int isShort, int sameOrPositive, CEDLString& steps) {
        if (step == 0)
            return sameOrPositive;
        if (std::abs(step) < 256) {
            steps += char(std::abs(step));
            return step > 0 ? isShort | sameOrPositive : isShort;
        }
        steps += char(step >> 8);
        steps += char(step);
        return 0;
    };
    // Starts at (0, 0), because the first point is stored as a step from the origin.
    std::pair<int, int> last;
    for (const std::pair<int, int>& point : points) {
        flags += char(onCurve | write(point.first - last.first, shortX, sameOrPositiveX, columns) |
                      write(point.second - last.second, shortY, sameOrPositiveY, rows));
        last = point;
    }
    // All flags come first, then all x steps, then all y steps, which is why they were collected
    // apart.
    entry += flags + columns + rows;
    return true;
}

} // namespace

// Glyphs that are no bitmaps, or too large, are left out of the map of glyphs, by which convert
// later recognises runs that it must refuse. The font stays null if no glyph could be traced.
CBitmapFonts::CFont CBitmapFonts::makeFont(const IDOMType3Font& font) const {
    CFont made;
    std::map<uint16_t, Contours> outlines;
    std::map<uint16_t, double> advances;
    for (const shared_ptr<IDOMGlyph>& glyph : font.getGlyphs()) {
        if (std::optional<Contours> outline = traceGlyph(m_factory, *glyph)) {
            outlines[glyph->getGlyphIndex()] = std::move(*outline);
            advances[glyph->getGlyphIndex()] = glyph->getAdvance();
        }
    }
    if (outlines.empty())
        return made;
    made.em = findEm(outlines);

    CFontParts parts;
    parts.name = "Bitmaps";
    parts.unitsPerEm = unitsPerEm;
    parts.glyphs.resize(1); // stands for missing glyphs
    // Has an empty entry for glyph 0 from the start, so that entries and parts.glyphs keep the
    // same indices.
    std::vector<CEDLString> entries(1);
    for (const auto& [glyph, contours] : outlines) {
        CGlyphExtent extent;
        CEDLString entry;
        if (parts.glyphs.size() == UINT16_MAX || !writeOutline(contours, made.em, extent, entry))
            continue;
        // Clamped before the cast, as a value outside the range of uint16_t would make the cast
        // undefined. An advance of 0.5 with an em of 1 becomes 1024.
        extent.advance =
            uint16_t(std::clamp(std::round(std::abs(advances[glyph]) / made.em * unitsPerEm), 0.0, double(UINT16_MAX)));
        // The size before the push is the new number, so the first glyph that is kept becomes 1.
        made.glyphs[glyph] = uint16_t(parts.glyphs.size());
        parts.glyphs.push_back(extent);
        entries.push_back(std::move(entry));
    }
    CEDLString all;
    for (const CEDLString& entry : entries) {
        // The parts are handed pointers into the entries, and below into the joined table. Both
        // must stay unchanged until the file is complete.
        parts.outlines.emplace_back(reinterpret_cast<const uint8_t*>(entry.data()), entry.size());
        all += entry;
    }
    Font::TTHeadTable head;
    parts.tables = {{Font::tagOf("head"), {head.pack(dizBigEndian), size_t(head.getPackedSize())}},
                    {Font::tagOf("glyf"), {reinterpret_cast<const uint8_t*>(all.data()), all.size()}}};
    const CEDLString file = completeOpenTypeFont(parts);
    made.font = IDOMFontOpenType::create(
        m_factory, IInputStream::createFromMemory(m_factory, file.data(), int64_t(file.size()), true, false));
    return made;
}

// Printer drivers add glyphs to their fonts as they need them.
CBitmapFonts::CFont CBitmapFonts::findFont(const IDOMType3Font& font) {
    // The number of glyphs is part of the key, so a font that has grown since the last run is
    // converted again.
    uint64_t key = font.getIdentity();
    hashValue(font.getGlyphCount(), key);
    CFont found;
    if (!m_fonts.contains(key, found)) {
        attempt([&] { found = makeFont(font); });
        // An empty result is stored too, so that a font that cannot be converted is not traced
        // anew for each run.
        m_fonts.insert(key, found);
    }
    return found;
}

shared_ptr<IDOMGlyphs> CBitmapFonts::convert(IDOMGlyphs& run) {
    const auto drawn = dynamicCast<IDOMType3Font>(run.getFont());
    const CFont font = drawn && !run.isSideways() ? findFont(*drawn) : CFont();
    if (!font.font)
        return nullptr;
    constexpr double perEm = 100; // of the units of advances
    // Converts a length from ems of the Type 3 font to hundredths of the new em. With an em of 20
    // / 0.7, an advance of 10 becomes 35, and the larger font size makes up for the division.
    const auto length = [&font](double ems) { return float(ems / font.em * perEm); };
    const CEDLVector<IDOMGlyph::Data> glyphs = run.getGlyphData();
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    uint32_t next = 0;
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        CGlyphsCluster& cluster = clusters->getCluster(i);
        // Glyph data is matched to entries by counting, so a cluster without entries needs one to
        // stay in step.
        cluster.glyphs.resize(std::max(cluster.glyphs.size(), 1U));
        for (CIndicesGlyph& entry : cluster.glyphs) {
            if (next == glyphs.size())
                return nullptr;
            const IDOMGlyph::Data& glyph = glyphs[next++];
            const auto index = font.glyphs.find(glyph.glyphIndex);
            // A glyph that the Type 3 font itself lacks may become glyph 0. One that it has but
            // that was not converted would vanish from the page, so the whole run is refused, as
            // it is for a vertical advance, which an entry cannot hold.
            const bool isMissing = !drawn->hasGlyphForID(glyph.glyphIndex);
            if ((index == font.glyphs.end() && !isMissing) || glyph.yAdvance != 0)
                return nullptr;
            entry = {.index = isMissing ? uint16_t(0) : index->second,
                     .advance = length(std::abs(glyph.advance)),
                     .uOffset = length(glyph.uOffset),
                     .vOffset = length(glyph.vOffset)};
        }
        // A run has a space wherever it knows no character. The glyphs of such fonts are often numbered by their codes.
        const IDOMGlyph::Data& last = glyphs[next - 1];
        if (cluster.glyphs.size() > 1)
            continue;
        // A space whose glyph has a visible box is only a placeholder. Clearing it lets the next
        // step take the glyph number as the character: 65 becomes "A", whereas 200 leaves the
        // cluster without characters.
        if (cluster.codePoints == U" " && last.bounds.width > 0 && last.bounds.height > 0)
            cluster.codePoints.clear();
        if (cluster.codePoints.empty() && last.glyphIndex > ' ' && last.glyphIndex <= '~')
            cluster.codePoints = char32_t(last.glyphIndex);
    }
    const shared_ptr<IDOMGlyphs> copy = cloneObject(run, m_factory);
    copy->setFont(font.font);
    copy->setFontFaceIndex(0);
    copy->setFontRenderingEmSize(run.getFontRenderingEmSize() * font.em);
    copy->setFromClusters(clusters);
    return copy;
}

} // namespace DrunVexa
