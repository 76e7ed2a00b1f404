// Changes to one font: more glyphs, fewer glyphs, another structure or name.
#include "common/font/otffont.h"

#include "common/libfont/glyphnames.h"
#include "common/libfont/namerecords.h"
#include "controller/edlerror.h"
#include "controller/text/textencoding.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

namespace DIZ {

static const char* const tooManyGlyphs =
    "Internal Error: Attempting to add an empty glyph to a font that has too many glyphs";

// Throws once the count has reached the limit: with a limit of 10, nine glyphs pass and ten don't.
// The callers run it before markModified(), so a font that is full stays exactly as it was.
void COTFFont::requireRoom(size_t glyphs, size_t limit) {
    if (glyphs >= limit)
        throwError(errGeneral, tooManyGlyphs);
}

// ---- Adding glyphs

uint16_t COTFFont::addEmptyGlyph() {
    // A glyph added here gets neither a name nor a CID, so fonts that identify their glyphs by
    // either are refused. CFF fonts are refused too, because the new glyph is always a TrueType
    // one.
    if (m_hasGlyphNames || m_cff || m_isCIDKeyed)
        throwError(errFontProcessing);
    requireRoom(m_glyphs.size(), maxGlyphs);
    markModified();
    shared_ptr<COTFGlyph> glyph = new COTFGlyph(COTFGlyph::eTrueType);
    glyph->hasVerticalMetrics = m_vhea.has_value();
    return appendGlyph(glyph);
}

uint16_t COTFFont::addEmptyNamedGlyph(const CEDLString& name) {
    if (!m_hasGlyphNames)
        throwError(errFontProcessing);
    if (name.empty())
        throwError(errBadArguments);
    if (hasGlyphNamed(name))
        throwError(errGeneral,
                   "Internal Error: Attempting to add an empty glyph to a font that already has that glyph");
    requireRoom(m_glyphs.size(), maxGlyphs - 1);
    markModified();
    shared_ptr<COTFGlyph> glyph = new COTFGlyph(m_cff ? COTFGlyph::eCFF : COTFGlyph::eTrueType);
    // An empty CFF glyph still needs a charstring, so it gets one of a single byte. An empty
    // TrueType glyph has no data at all.
    if (m_cff)
        glyph->data = "\x0e";
    glyph->name = name;
    glyph->hasVerticalMetrics = m_vhea.has_value();
    return appendGlyph(glyph);
}

uint16_t COTFFont::duplicateNamedGlyph(const CEDLString& existing, const CEDLString& name) {
    if (!m_hasGlyphNames)
        throwError(errFontProcessing);
    if (hasGlyphNamed(name))
        throwError(errGeneral,
                   "Internal Error: Attempting to add a duplicate glyph to a font that already has that glyph");
    requireRoom(m_glyphs.size(), maxGlyphs - 1);
    // Both names are checked before anything changes: the new one must be free and the existing
    // one must be known. The copy is a clone, so renaming it leaves the original and its entry in
    // the index alone.
    auto entry = m_glyphByName.find(existing);
    if (entry == m_glyphByName.end())
        throwError(errGeneral, "Internal Error: Attempting tot duplicate a glyph that does not exist");
    markModified();
    shared_ptr<COTFGlyph> glyph = m_glyphs[entry->second]->clone();
    glyph->setGlyphName(name);
    return appendGlyph(glyph);
}

// Moves the look of glyph 0 to a new glyph at the end and leaves glyph 0 empty, with its name and
// CID unchanged. Returns the number of the new glyph.
uint16_t COTFFont::duplicateNotdefGlyph() {
    if (m_glyphs.empty())
        throwError(errGeneral, "No notdef glyph!");
    if (m_glyphs.size() >= maxGlyphs)
        throwError(errGeneral, "Too many glyphs in font!");
    shared_ptr<COTFGlyph> copy = m_glyphs[0]->clone();
    if (!copy->name.empty()) {
        uint32_t i = 0;
        // Takes the first free name of the series nd0, nd1 and so on. If nd0 and nd1 exist, the
        // copy becomes nd2.
        while (hasGlyphNamed("nd" + std::to_string(i)))
            ++i;
        copy->name = "nd" + std::to_string(i);
    }
    if (copy->cid >= 0)
        copy->cid = allocateFreeCID();
    markModified();
    shared_ptr<COTFGlyph> empty = m_glyphs[0]->clone();
    // The index still lists glyph 0 under its old hash. The entry has to go before setData()
    // changes the contents, and indexGlyph() then enters the emptied glyph again.
    m_glyphsByHash.remove(empty->hash, 0);
    empty->setData(m_cff ? "\x0e" : "");
    m_glyphs[0] = empty;
    indexGlyph(0);
    return appendGlyph(copy);
}

// The position in the list is the CID and the value is the glyph shown for it. The first CID that
// uses a glyph keeps it, and each later one gets a copy of its own. With {0, 5, 5}, CID 2 gets a
// clone of glyph 5 and the list then holds the clone's number. The result tells whether any copies
// were made.
bool COTFFont::makeCIDsUnique(CEDLVector<uint16_t>& glyphs) {
    if (!m_isCIDKeyed)
        throwError(errBadArguments);
    std::set<uint16_t> used;
    bool added = false;
    for (uint32_t cid = 0; cid < std::min<uint32_t>(glyphs.size(), 0x10000); ++cid) {
        uint16_t& glyph = glyphs[cid];
        if (used.insert(glyph).second) {
            // The first use must already be what the font itself says about this CID. Otherwise
            // the list belongs to another state of the font, and copies made from it would show
            // the wrong characters.
            auto known = m_glyphByCID.find(uint16_t(cid));
            if (known == m_glyphByCID.end() || known->second != glyph)
                throwError(errGeneral, "Internal Error: Adjusting font to remap CIDs, but the font status does not "
                                       "match expectations");
            continue;
        }
        // A full font isn't an error here. The remaining CIDs go on sharing their glyphs, so the
        // caller can't count on every entry being unique.
        if (m_glyphs.size() >= maxGlyphs - 1)
            break;
        markModified();
        shared_ptr<COTFGlyph> copy = m_glyphs[glyph]->clone();
        copy->setCID(int32_t(cid));
        glyph = appendGlyph(copy);
        used.insert(glyph);
        added = true;
    }
    return added;
}

// Gives each character code a glyph of its own. The first code in the order of the map keeps the
// glyph, later ones get clones, and the loop changes the map's values in place. When the font is
// full, the remaining codes go on sharing.
void COTFFont::makeCmapGlyphsUnique() {
    std::set<uint16_t> used;
    for (auto& [code, glyph] : m_cmap.glyphs) {
        if (used.insert(glyph).second)
            continue;
        if (m_glyphs.size() >= maxGlyphs - 1)
            break;
        markModified();
        shared_ptr<COTFGlyph> copy = m_glyphs[glyph]->clone();
        if (copy->cid >= 0)
            copy->cid = allocateFreeCID();
        if (m_hasGlyphNames) {
            // The copy is named after its character, not after the glyph that it was cloned from.
            // If the name is taken, .alt0, .alt1 and so on are tried until one is free.
            CEDLString base;
            getGlyphNameForUnicode(code, base, false);
            copy->name = base;
            for (uint32_t i = 0; hasGlyphNamed(copy->name); ++i)
                copy->name = base + ".alt" + std::to_string(i);
        }
        glyph = appendGlyph(copy);
        used.insert(glyph);
    }
}

// ---- Leaving glyphs out

void COTFFont::addDependentGlyphs(CGlyphSet& wanted) const {
    if (wanted.size() > m_glyphs.size())
        throwError(errVectorAccess);
    // Marks a glyph and tells whether it was unmarked before. A component number beyond the set
    // throws, so the set must have a place for each glyph that may be reached.
    auto want = [&](uint16_t glyph) {
        if (glyph >= wanted.size())
            throwError(errVectorAccess);
        bool isNew = !wanted[glyph];
        wanted[glyph] = true;
        return isNew;
    };
    std::vector<uint16_t> open;
    for (size_t i = 0; i < wanted.size(); ++i)
        if (wanted[i])
            open.push_back(uint16_t(i));
    if (m_cff) {
        // The charstrings aren't searched for the accents' parts. One wanted glyph that may use
        // seac is enough to keep all glyphs with standard names, which can be more than needed.
        // Parts are found by name, so CID-keyed fonts have nothing to add.
        if (!m_isCIDKeyed && std::any_of(open.begin(), open.end(), [&](uint16_t i) { return m_glyphs[i]->mayUseSeac; }))
            for (const char* name : getStandardEncodingGlyphs())
                if (auto entry = m_glyphByName.find(name); entry != m_glyphByName.end())
                    want(entry->second);
        return;
    }
    // Follows components of components. Only newly marked glyphs are put on the list, so each is
    // visited once and even a glyph that contains itself brings the loop to an end. If glyph 5
    // uses 3 and 3 uses 1, wanting 5 keeps all three.
    while (!open.empty()) {
        uint16_t glyph = open.back();
        open.pop_back();
        for (uint16_t component : m_glyphs[glyph]->components)
            if (want(component))
                open.push_back(component);
    }
}

// Drops the character codes and the substitutions that name any other glyph.
void COTFFont::keepCodes(const CGlyphSet& wanted) {
    // The set may be shorter than the font was, since subsetGlyphs() cuts it off behind the last
    // wanted glyph. Numbers beyond its end count as gone.
    const auto isGone = [&](uint16_t glyph) { return glyph >= wanted.size() || !wanted[glyph]; };
    std::erase_if(m_cmap.glyphs, [&](const auto& entry) { return isGone(entry.second); });
    for (CGlyphMap* map : {&m_verticalSubstitutions, &m_halfWidthSubstitutions})
        std::erase_if(*map, [&](const auto& entry) { return isGone(entry.first) || isGone(entry.second); });
}

// All glyphs have a place in what comes back.
static COTFFont::CGlyphSet completed(const COTFFont& font, COTFFont::CGlyphSet wanted) {
    if (!font.getNumGlyphs())
        throwError(errFontProcessing);
    if (wanted.size() > font.getNumGlyphs())
        throwError(errVectorAccess);
    wanted.resize(font.getNumGlyphs());
    // Glyph 0 is kept whatever the caller chose. The search for the last wanted glyph in
    // subsetGlyphs() relies on it to stop. Dependent glyphs come last, so that those of glyph 0
    // are found as well.
    wanted[0] = true;
    font.addDependentGlyphs(wanted);
    return wanted;
}

// Keeps the numbers of the glyphs that stay. Those behind the last wanted one are cut off, and
// unwanted ones before it are emptied. Of ten glyphs with 0, 3 and 5 wanted, six remain, and 1, 2
// and 4 are empty.
void COTFFont::subsetGlyphs(const CGlyphSet& chosen) {
    CGlyphSet wanted = completed(*this, chosen);
    size_t count = wanted.size();
    while (!wanted[count - 1])
        --count;
    bool changed = count < m_glyphs.size();
    m_glyphs.resize(count);
    for (size_t i = 0; i < count; ++i) {
        const COTFGlyph& glyph = *m_glyphs[i];
        bool isTrueType = glyph.type == COTFGlyph::eTrueType;
        // Unwanted TrueType glyphs lose their names, even if they were empty already. CFF glyphs
        // keep theirs, and mergeGlyph() has to reckon with such empty namesakes.
        bool losesName = isTrueType && !glyph.name.empty() && glyph.name != ".notdef";
        if (wanted[i] || (glyph.isEmpty() && !losesName))
            continue;
        shared_ptr<COTFGlyph> empty = glyph.clone();
        if (losesName)
            empty->name = ".notdef";
        empty->setData(isTrueType ? "" : "\x0e");
        m_glyphs[i] = empty;
        changed = true;
    }
    // If there was nothing to cut off, empty or rename, the font isn't marked as modified. Codes
    // that lead to unwanted but already empty glyphs then stay too.
    if (!changed)
        return;
    wanted.resize(count);
    keepCodes(wanted);
    rebuildIndexes();
    markModified();
}

void COTFFont::subsetAndRenumberGlyphs(const CGlyphSet& chosen, CGlyphMap& oldToNew) {
    CGlyphSet wanted = completed(*this, chosen);
    oldToNew.clear();
    // The right side of an assignment is evaluated first, so the size is the one before the new
    // entry goes in. Wanted glyphs 0, 3 and 5 become 0, 1 and 2.
    for (size_t i = 0; i < wanted.size(); ++i)
        if (wanted[i])
            oldToNew[uint16_t(i)] = uint16_t(oldToNew.size());
    std::vector<shared_ptr<COTFGlyph>> kept;
    for (const auto& [old, id] : oldToNew) {
        shared_ptr<COTFGlyph> glyph = m_glyphs[old]->clone();
        // Each component has an entry, since completed() has added all that the wanted glyphs use.
        // The position in kept must equal the new number, which requires the map to be walked in
        // the order of the old numbers.
        for (uint16_t& component : glyph->components)
            component = oldToNew.at(component);
        kept.push_back(glyph);
    }
    m_glyphs = std::move(kept);
    // The set speaks of old numbers, so this must come before codes and substitutions are
    // renumbered. It also removes every entry for which at() would find no new number.
    keepCodes(wanted);
    for (auto& [code, glyph] : m_cmap.glyphs)
        glyph = oldToNew.at(glyph);
    for (CGlyphMap* map : {&m_verticalSubstitutions, &m_halfWidthSubstitutions}) {
        CGlyphMap renumbered;
        for (const auto& [from, to] : *map)
            renumbered[oldToNew.at(from)] = oldToNew.at(to);
        *map = std::move(renumbered);
    }
    rebuildIndexes();
    markModified();
}

void COTFFont::removeHinting(const CEDLVector<uint16_t>* chosen) {
    if (m_cff)
        return;
    // Without a list, all glyphs lose their instructions. With one, numbers outside the font are
    // ignored, and the flags make sure that a repeated number counts once in the comparison below.
    CGlyphSet strip(m_glyphs.size(), !chosen);
    if (chosen)
        for (uint16_t glyph : *chosen)
            if (glyph < strip.size())
                strip[glyph] = true;
    size_t count = 0;
    for (size_t i = 0; i < strip.size(); ++i) {
        if (!strip[i])
            continue;
        shared_ptr<COTFGlyph> glyph = m_glyphs[i]->clone();
        glyph->removeInstructions();
        m_glyphs[i] = glyph;
        ++count;
    }
    if (!count)
        return;
    rebuildIndexes();
    // The tables for the whole font may still serve the instructions of other glyphs. They go only
    // when no glyph has kept its own.
    if (count == m_glyphs.size()) {
        m_cvt.reset();
        m_prep.reset();
        m_fpgm.reset();
        m_maxp.maxSizeOfInstructions = 0;
    }
    markModified();
}

// ---- Another structure

uint32_t COTFFont::getNumFDs() const {
    if (!isCIDKeyedCFF())
        throwError(errUndefined);
    return m_cff->getNumFDs();
}

void COTFFont::getFDIndexes(std::map<uint16_t, uint32_t>& fds) const {
    if (!isCIDKeyedCFF())
        throwError(errUndefined);
    fds.clear();
    for (size_t i = 0; i < m_glyphs.size(); ++i)
        fds[uint16_t(i)] = m_glyphs[i]->fdIndex;
}

// Glyphs behind the last one of the Font DICT go, others outside it become empty: their subroutines are gone.
void COTFFont::keepFD(uint8_t fd, COTFGlyph::eGlyphType type) {
    m_cff->clearGlyphs();
    CGlyphSet kept(m_glyphs.size());
    size_t count = 0;
    for (size_t i = 0; i < m_glyphs.size(); ++i) {
        const COTFGlyph& old = *m_glyphs[i];
        shared_ptr<COTFGlyph> glyph = new COTFGlyph(type);
        glyph->hasVerticalMetrics = old.hasVerticalMetrics;
        kept[i] = old.fdIndex == fd;
        // Glyph 0 keeps its metrics and its place even if it belongs to another Font DICT, though
        // its outline goes then. The count ends up just behind the last glyph that stays.
        if (kept[i] || i == 0) {
            glyph->horizontal = old.horizontal;
            glyph->vertical = old.vertical;
            glyph->verticalOriginY = old.verticalOriginY;
            count = i + 1;
        }
        if (type == COTFGlyph::eCFFCID) {
            glyph->cid = old.cid;
            glyph->cidHasMeaning = old.cidHasMeaning;
        } else {
            // Glyphs of a CID-keyed font have no names, so they are made from the numbers: glyph
            // 12 becomes gid12. Glyph 0 and all emptied glyphs are called .notdef.
            glyph->name = kept[i] && i ? "gid" + std::to_string(i) : ".notdef";
        }
        glyph->setData(kept[i] ? old.data : "\x0e");
        m_glyphs[i] = glyph;
    }
    m_glyphs.resize(count);
    // Only now, because the loop needed to know whether glyph 0 really belongs to the Font DICT.
    // From here on it counts as kept, so codes that lead to it survive.
    kept[0] = true;
    keepCodes(kept);
    rebuildIndexes();
    markModified();
}

void COTFFont::convertFDToNameKeyed(uint8_t fd) {
    if (!isCIDKeyedCFF())
        throwError(errFontProcessing);
    m_cff->convertToNameKeyed(fd);
    keepFD(fd, COTFGlyph::eCFF);
    m_isCIDKeyed = false;
    m_hasGlyphNames = true;
    // fontsAreCompatible() compares these three, so values left over from the CID-keyed font would
    // count as a difference.
    m_cidRegistry.clear();
    m_cidOrdering.clear();
    m_cidSupplement = -1;
}

void COTFFont::reduceToFD(uint8_t fd) {
    if (!isCIDKeyedCFF())
        throwError(errUndefined);
    // Both matrices must be read before keepOnlyFD() removes the other Font DICTs. With an em of
    // 1000, 0.001 for the first glyph and 0.0005 for the DICT that stays, the new em is 1000 *
    // 0.001 / 0.0005 = 2000.
    const double emScale = m_glyphs.empty() ? 0 : m_cff->getFontMatrix(m_glyphs[0]->fdIndex).d;
    const double scale = m_cff->getFontMatrix(fd).d;
    m_cff->keepOnlyFD(fd);
    keepFD(fd, COTFGlyph::eCFFCID);
    // The em is measured in the units of the first glyph's Font DICT. Those that stay may have others.
    if (emScale > 0 && scale > 0)
        changeUnitsPerEm(m_head.unitsPerEm * emScale / scale);
}

// No other font may share the glyphs.
void COTFFont::changeUnitsPerEm(double units) {
    constexpr double fewest = 16, most = 16384;
    const auto rounded = uint16_t(std::round(std::clamp(units, fewest, most)));
    if (rounded == m_head.unitsPerEm || m_head.unitsPerEm == 0)
        return;
    // The factor comes from the rounded and limited em, so that the lengths fit the value that is
    // stored. Outlines aren't touched, only metrics.
    const double factor = double(rounded) / m_head.unitsPerEm;
    m_head.unitsPerEm = rounded;
    const auto scale = [factor](auto&... lengths) {
        const auto scaled = [factor](auto length) {
            using Length = std::numeric_limits<decltype(length)>;
            // Each length is held within the range of its own type. A signed 16-bit 20000 that
            // doubles becomes 32767 instead of wrapping round.
            return decltype(length)(
                std::clamp(std::round(length * factor), double(Length::min()), double(Length::max())));
        };
        ((lengths = scaled(lengths)), ...);
    };
    const auto scaleHeader = [&](Font::TTHeaderFields& header) {
        scale(header.ascender, header.descender, header.lineGap, header.advanceMax, header.minFirstSideBearing,
              header.minSecondSideBearing, header.maxExtent, header.caretOffset);
    };
    scaleHeader(m_hhea);
    if (m_vhea)
        scaleHeader(*m_vhea);
    if (m_vorg)
        scale(m_vorg->defaultVertOriginY);
    scale(m_os2.sTypoAscender, m_os2.sTypoDescender, m_os2.sTypoLineGap, m_os2.usWinAscent, m_os2.usWinDescent);
    for (const shared_ptr<COTFGlyph>& glyph : m_glyphs) {
        scale(glyph->horizontal.advance, glyph->horizontal.sideBearing, glyph->vertical.advance,
              glyph->vertical.sideBearing, glyph->verticalOriginY);
        // The glyphs are changed in place, so their hashes and the indexes built on them have to
        // be made anew.
        glyph->calcHash();
    }
    rebuildIndexes();
}

bool COTFFont::sanitiseCFF(Matrix& matrix) {
    if (!m_cff)
        throwError(errGeneral, "Attempting to sanitise a CFF font where the font is not CFF");
    matrix = {};
    // Read before the next call, which takes the matrix out of its old place. If that call has
    // nothing to do, the result is false and the caller's matrix stays as reset above.
    Matrix scale = m_cff->getFontMatrix();
    if (!(m_isCIDKeyed ? m_cff->pushFontMatrixToFDs() : m_cff->normaliseTopDict(true)))
        return false;
    markModified();
    // The Font DICTs have taken over the matrix, so the glyphs are what they were.
    if (m_isCIDKeyed)
        return true;
    // Where the size of the em and the matrix disagree, readers go by the em.
    const double emByMatrix = m_head.unitsPerEm * std::abs(scale.d != 0 ? scale.d : scale.b);
    // If em and matrix agree, their product is 1 and the factor is 1000: with an em of 2048 and a
    // scale of 1/2048, outlines shrink by 1000/2048. With an em of 1000 and a scale of 0.0005 the
    // product is 0.5, the factor 2000 and the scale 1. A product of 0 would otherwise mean a
    // division by zero.
    const double factor = emByMatrix == 0 || std::abs(emByMatrix - 1) < 0.001 ? 1000 : 1000 / emByMatrix;
    m_head.unitsPerEm = 1000;
    // The changed signs are those of the same transformation with the y axis pointing the other
    // way. The glyphs' data isn't changed here; the matrix only reports what they need.
    matrix = {factor * scale.a, -factor * scale.b, -factor * scale.c, factor * scale.d, scale.e, -scale.f};
    return true;
}

void COTFFont::setFontName(const CEDLString& name) {
    if (m_cff)
        m_cff->setFontName(name);
    auto table = std::make_unique<Font::TTNameTable>();
    // The position decides the name ID, which is one higher: "Regular" is ID 2 and the version is
    // ID 5. The order must therefore stay. The new table replaces all earlier records.
    const CEDLString texts[] = {name, "Regular", name, name, "Version 1.00", name};
    for (uint16_t i = 0; i < std::size(texts); ++i)
        DrunVexa::addNameRecords(*table, i + 1, dizIsValidUtf8(name) ? texts[i] : DrunVexa::macRomanToUtf8(texts[i]));
    m_name = std::move(table);
    markModified();
}

} // namespace DIZ
