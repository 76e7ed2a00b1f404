// Making one font of several: which fonts fit together, and how the glyphs of one get into another.
#include "common/font/otffont.h"

#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "controller/hostservices.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace DIZ {

namespace {

// Comparing two glyphs and all their components may take this many comparisons.
constexpr int comparisons = 1000;

// pack() needs a table that isn't const, so callers hand in copies where theirs is. The sizes are
// asked for after packing. If either table can't be packed, the two count as different.
bool samePacked(Font::TTTable& a, Font::TTTable& b) {
    const uint8_t *left = a.pack(dizBigEndian), *right = b.pack(dizBigEndian);
    return left && right && a.getPackedSize() == b.getPackedSize() &&
           std::memcmp(left, right, size_t(a.getPackedSize())) == 0;
}
bool samePacked(const std::optional<Font::TTBlobTable>& a, const std::optional<Font::TTBlobTable>& b) {
    return a.has_value() == b.has_value() && (!a || samePacked(*a->clone(), *b->clone()));
}

// Compares lists of numbers, which may differ by a thousandth.
bool sameNumbers(const CCFFFont::Numbers* a, const CCFFFont::Numbers* b) {
    // A missing list equals only another missing one, not an empty one. The tolerance follows the
    // larger number: 500 and 500.4 are equal, 500 and 501 aren't.
    return !a || !b ? a == b : std::equal(a->begin(), a->end(), b->begin(), b->end(), [](double x, double y) {
        return std::abs(x - y) <= std::max(std::abs(x), std::abs(y)) / 1000;
    });
}

// What the glyphs of both call must be the same. Either may have more subroutines, unless calls would count from
// another number then.
template<class F> bool sameSubrs(uint32_t a, uint32_t b, F&& isEqual) {
    // Charstrings store a subroutine's number less a bias that depends on how many there are.
    // Lists of 1200 and 1300 have different biases, so a glyph moved from one to the other would
    // call the wrong subroutine. Only numbers that both lists have are compared.
    if ((a == 0) != (b == 0) || getSubrBias(a) != getSubrBias(b))
        return false;
    for (uint32_t i = 0; i < std::min(a, b); ++i)
        if (!isEqual(i))
            return false;
    return true;
}

template<class T> void raise(T& value, const T& other) { value = std::max(value, other); }
template<class T> void lower(T& value, const T& other) { value = std::min(value, other); }

// Keeps the extreme of each pair, so that the header covers the glyphs of both fonts. Fields that
// aren't listed, such as the line gap, stay those of the own font.
void mergeHeader(Font::TTHeaderFields& own, const Font::TTHeaderFields& other) {
    raise(own.ascender, other.ascender);
    lower(own.descender, other.descender);
    raise(own.advanceMax, other.advanceMax);
    lower(own.minFirstSideBearing, other.minFirstSideBearing);
    lower(own.minSecondSideBearing, other.minSecondSideBearing);
    raise(own.maxExtent, other.maxExtent);
}

} // namespace

// ---- Equal glyphs

// Components only lend their outlines. A subset often names one after its character, and the next has no name for it.
bool COTFFont::componentsEqual(const COTFFont& other, const COTFGlyph& own, const COTFGlyph& theirs,
                               int& budget) const {
    return std::equal(own.components.begin(), own.components.end(), theirs.components.begin(), theirs.components.end(),
                      [&](uint16_t a, uint16_t b) {
                          // The budget is shared by the whole recursion and goes down with each
                          // pair. This bounds deeply nested glyphs and ends the comparison of one
                          // that contains itself. When it is used up, the glyphs count as
                          // different, which at worst costs a second copy.
                          return --budget > 0 && a < m_glyphs.size() && b < other.m_glyphs.size() &&
                                 m_glyphs[a]->looksLike(*other.m_glyphs[b]) &&
                                 componentsEqual(other, *m_glyphs[a], *other.m_glyphs[b], budget);
                      });
}
bool COTFFont::glyphsEqual(const COTFFont& other, uint16_t own, uint16_t theirs) const {
    if (own >= m_glyphs.size() || theirs >= other.m_glyphs.size()) {
        dizDebugMessage("DIZ::COTFFont::glyphsEqual", "GlyphIDs out of range!");
        return false;
    }
    int budget = comparisons;
    // The glyphs themselves must match by the strict comparison, while their components only have
    // to look alike. Component numbers are resolved in the font that each glyph comes from.
    return m_glyphs[own]->isEqualTo(*other.m_glyphs[theirs]) &&
           componentsEqual(other, *m_glyphs[own], *other.m_glyphs[theirs], budget);
}

// ---- Fonts that fit together

const CCFFCalls& COTFFont::getCalledSubrs() const {
    // Built on first use and then kept, as every charstring has to be gone through. mergeSubrs()
    // needs the calls of the glyphs from before the merge.
    if (!m_calledSubrs) {
        CCFFCalls& calls = m_calledSubrs.emplace(*m_cff);
        for (const shared_ptr<COTFGlyph>& glyph : m_glyphs)
            calls.addGlyph(*m_cff, glyph->data, glyph->fdIndex);
    }
    return *m_calledSubrs;
}

bool COTFFont::cffFontsAreCompatible(const COTFFont& otherFont) const {
    // Both fonts must have CFF data, which fontsAreCompatible() checks before it calls this.
    const CCFFFont &cff = *m_cff, &other = *otherFont.m_cff;
    uint32_t fonts = 1;
    if (cff.isCIDFont() != other.isCIDFont())
        return false;
    if (cff.isCIDFont()) {
        // CID-keyed fonts are merged only if their ordering is Identity, and setting the
        // environment variable to anything turns even that off.
        if (!dizGetEnv("VEXA_DONT_MERGE_CIDCFF").empty() || cff.getOrdering() != "Identity" ||
            cff.getNumFDs() != other.getNumFDs() || cff.getRegistry() != other.getRegistry() ||
            cff.getOrdering() != other.getOrdering() || cff.getSupplement() != other.getSupplement())
            return false;
        fonts = cff.getNumFDs();
        for (int fd = 0; fd < int(fonts); ++fd)
            if (cff.hasFontMatrix(fd) != other.hasFontMatrix(fd) || cff.getFontMatrix(fd) != other.getFontMatrix(fd) ||
                cff.getFontBBox(fd) != other.getFontBBox(fd))
                return false;
        if (cff.hasFontMatrix() != other.hasFontMatrix())
            return false;
    }
    if (cff.getFontMatrix() != other.getFontMatrix() ||
        !sameSubrs(cff.getNumGlobalSubrs(), other.getNumGlobalSubrs(), [&](uint32_t i) {
            // Different subroutines under one number do no harm as long as one of the fonts
            // doesn't call its own: mergeSubrs() then keeps the one that is in use. The calls are
            // looked up only where the contents differ.
            return cff.getGlobalSubr(i) == other.getGlobalSubr(i) || !getCalledSubrs().callsGlobalSubr(i) ||
                   !otherFont.getCalledSubrs().callsGlobalSubr(i);
        }))
        return false;
    for (uint32_t fd = 0; fd < fonts; ++fd) {
        // These must match exactly, unlike the lists below. Widths in charstrings are stored
        // relative to the default and nominal width, so glyphs from a font with other values would
        // change their advance.
        for (eCFFKey key : {eCFFBlueScale, eCFFBlueShift, eCFFBlueFuzz, eCFFExpansionFactor, eCFFdefaultWidthX,
                            eCFFnominalWidthX, eCFFinitialRandomSeed})
            if (cff.getPrivateNumber(key, fd) != other.getPrivateNumber(key, fd))
                return false;
        for (eCFFKey key : {eCFFBlueValues, eCFFFamilyBlues, eCFFOtherBlues, eCFFFamilyOtherBlues, eCFFStemSnapH,
                            eCFFStemSnapV, eCFFStdHW, eCFFStdVW})
            if (!sameNumbers(cff.findPrivate(key, fd), other.findPrivate(key, fd)))
                return false;
        if (!sameSubrs(cff.getNumLocalSubrs(fd), other.getNumLocalSubrs(fd), [&](uint32_t i) {
                return cff.getLocalSubr(i, fd) == other.getLocalSubr(i, fd) ||
                       !getCalledSubrs().callsLocalSubr(i, fd) || !otherFont.getCalledSubrs().callsLocalSubr(i, fd);
            }))
            return false;
    }
    return true;
}

// The other font's accented characters are put together from glyphs that they find by standard names. Merged, they
// would find this font's glyphs.
bool COTFFont::accentsKeepTheirParts(const COTFFont& other) const {
    if (std::ranges::none_of(other.m_glyphs, [](const auto& glyph) { return glyph->mayUseSeac; }))
        return true;
    // A name that is missing or has an empty glyph in either font is no conflict, since
    // mergeGlyph() gives the name to the glyph with the outline. If both have outlines, they must
    // be equal.
    return std::ranges::all_of(getStandardEncodingGlyphs(), [&](const char* name) {
        const auto own = m_glyphByName.find(name), theirs = other.m_glyphByName.find(name);
        return own == m_glyphByName.end() || theirs == other.m_glyphByName.end() || m_glyphs[own->second]->isEmpty() ||
               other.m_glyphs[theirs->second]->isEmpty() || glyphsEqual(other, own->second, theirs->second);
    });
}

bool COTFFont::fontsAreCompatible(const COTFFont& other) const {
    const IDOMFontOpenType::Data &data = m_fontData, &otherData = other.m_fontData;
    if (m_cff.has_value() != other.m_cff.has_value() || m_isCIDKeyed != other.m_isCIDKeyed ||
        m_cidRegistry != other.m_cidRegistry || m_cidOrdering != other.m_cidOrdering ||
        m_cidSupplement != other.m_cidSupplement || !samePacked(*m_name, *other.m_name) ||
        data.embedded != otherData.embedded || data.name != otherData.name ||
        (!data.embedded && (data.descriptorFlags != otherData.descriptorFlags || data.panose != otherData.panose)))
        return false;
    // Copies, because packing needs tables that can be changed. In the condition below, the tests
    // for presence come first, and the later parts rely on them when they look into the other
    // font's optional tables.
    Font::TTHeadTable head = m_head, otherHead = other.m_head;
    if (m_vorg.has_value() != other.m_vorg.has_value() || m_vhea.has_value() != other.m_vhea.has_value() ||
        m_post.has_value() != other.m_post.has_value() || m_hasGlyphNames != other.m_hasGlyphNames ||
        (m_vhea && m_vhea->version != other.m_vhea->version) || m_maxp.version != other.m_maxp.version ||
        !samePacked(head, otherHead) || !samePacked(m_cvt, other.m_cvt) || !samePacked(m_fpgm, other.m_fpgm) ||
        !samePacked(m_prep, other.m_prep) || (m_cff && !cffFontsAreCompatible(other)) || !accentsKeepTheirParts(other))
        return false;

    // Where both have a glyph for something, it must be the same one.
    auto agree = [&](const auto& own, const auto& theirs) {
        // Keys that only one font has are no obstacle. This is what lets two subsets of the same
        // font, with different characters, fit together.
        for (const auto& [key, glyph] : theirs)
            if (auto entry = own.find(key); entry != own.end() && !glyphsEqual(other, entry->second, glyph))
                return false;
        return true;
    };
    // With the Identity ordering, two fonts may use one CID for different glyphs. That isn't a
    // conflict, because mergeGlyph() then takes a free CID.
    if (!agree(m_cmap.glyphs, other.m_cmap.glyphs) || !glyphsEqual(other, 0, 0) ||
        (m_isCIDKeyed && m_cidOrdering != "Identity" && !agree(m_glyphByCID, other.m_glyphByCID)))
        return false;

    // Starts with the sum and takes off one for each glyph that is equal under the same number,
    // stopping as soon as the rest fits. If the limit were 100, fonts of 70 and 40 glyphs would
    // need ten such pairs. Equal glyphs under different numbers aren't counted, so the estimate
    // errs on the high side.
    size_t count = m_glyphs.size() + other.m_glyphs.size();
    for (size_t i = 0; i < std::min(m_glyphs.size(), other.m_glyphs.size()) && count > maxGlyphs; ++i)
        count -= glyphsEqual(other, uint16_t(i), uint16_t(i));
    return count <= maxGlyphs;
}

// Uses only what fontsAreCompatible() requires to be equal. Fonts with different hashes therefore
// can't fit together, while equal hashes still need the full comparison. Anything that may differ
// between compatible fonts must stay out of it.
uint64_t COTFFont::getCompatibilityHash() const {
    uint64_t hash = 0;
    hashBytes(m_fontData.name.data(), uint32_t(m_fontData.name.size()), hash);
    const auto hashTable = [&hash](const std::unique_ptr<Font::TTTable>& table) {
        if (const uint8_t* bytes = table->pack(dizBigEndian))
            hashBytes(bytes, uint32_t(table->getPackedSize()), hash);
    };
    hashTable(m_name->clone());
    hashTable(m_head.clone());
    for (const auto* table : {&m_cvt, &m_fpgm, &m_prep})
        if (*table)
            hashTable((*table)->clone());
    return hash;
}

// ---- Merging

uint16_t COTFFont::allocateFreeCID() const {
    if (!m_isCIDKeyed || m_glyphByCID.empty())
        throwError(errFontProcessing);
    uint32_t above = m_glyphByCID.rbegin()->first;
    // Normally the number above the highest CID is taken, up to 0xfffe. Nothing is reserved: until
    // a glyph with the CID has been added, the next call returns the same one.
    if (above < 0xfffe)
        return uint16_t(above + 1);
    // Walks down from the second highest CID and takes the number above the first one that has a
    // gap over it. With 0, 1, 2 and 0xfffe in use, the result is 3.
    for (auto entry = std::next(m_glyphByCID.rbegin()); entry != m_glyphByCID.rend(); ++entry) {
        if (entry->first + 1u < above)
            return uint16_t(entry->first + 1);
        above = entry->first;
    }
    throwError(errGeneral, "Internal Error: Unable to allocate a free CID when merging a CID CFF font");
}

void COTFFont::renameGlyph(uint16_t id, const CEDLString& name) {
    const shared_ptr<COTFGlyph> glyph = m_glyphs[id]->clone();
    // The old hash and the old name have to leave the indexes while they are still known. The
    // glyph is replaced by a changed clone, so others that hold the old object don't see the new
    // name.
    m_glyphsByHash.remove(glyph->hash, id);
    m_glyphByName.erase(glyph->name);
    glyph->setGlyphName(name);
    glyph->calcHash();
    m_glyphs[id] = glyph;
    m_glyphByName[name] = id;
    indexGlyph(id);
}

// Returns the number that the other font's glyph has here, and appends it if it is new. An equal glyph most often has
// the same number, and otherwise the same hash. But names must be unique, so an earlier merge may have renamed it: then
// it is looked for under each name that it would have been given, up to the first that is free.
uint16_t COTFFont::mergeGlyph(const COTFFont& other, uint16_t id, CGlyphMap& merged, int depth) {
    // Glyphs that were reached earlier as a component are in the map already. Without it they
    // would be compared and perhaps added again.
    if (auto known = merged.find(id); known != merged.end())
        return known->second;
    if (id < m_glyphs.size() && glyphsEqual(other, id, id))
        return merged[id] = id;
    const COTFGlyph& source = other.getGlyph(id);
    shared_ptr<COTFGlyph> glyph = source.clone();
    if (depth > 64)
        throwError(errFontProcessing); // The glyph is a component of itself.
    // Components go in first, since the new glyph has to refer to them by the numbers of this
    // font. From here on, the component numbers in the clone and in the source belong to different
    // fonts.
    for (uint16_t& component : glyph->components)
        component = mergeGlyph(other, component, merged, depth + 1);
    // Glyph 0 only stands for the other font's glyph 0. An ordinary glyph that happens to equal it
    // must not end up as .notdef.
    for (uint16_t known : m_glyphsByHash.find(glyph->hash))
        if ((known || !id) && glyphsEqual(other, known, id))
            return merged[id] = known;

    if (!glyph->name.empty()) {
        auto isThere = [&](uint16_t known) {
            int budget = comparisons;
            // The clone carries the name that is being tried, but the components are taken from
            // the source: componentsEqual() looks them up in the other font, where the clone's new
            // numbers would be wrong.
            return m_glyphs[known]->isEqualTo(*glyph) && componentsEqual(other, *m_glyphs[known], source, budget);
        };
        CEDLString name = glyph->name;
        auto rename = [&](const CEDLString& newName) {
            glyph->name = newName;
            glyph->calcHash();
        };
        // The name of an empty glyph that stands for no character doesn't matter. It is looked for
        // by its hash without a name and takes on the name of each candidate, so that only the
        // rest is compared. If none fits, it gets its own name back.
        if (glyph->isEmpty() && !glyphNameHasUnicode(name)) {
            rename({});
            for (uint16_t known : m_emptyGlyphsByHash.find(glyph->hash)) {
                rename(m_glyphs[known]->name);
                if (isThere(known))
                    return merged[id] = known;
            }
            rename(name);
        }
        if (hasGlyphNamed(name)) {
            size_t dot = name.rfind('.');
            // An earlier suffix is dropped, so a.alt3 leads to a.alt0 and not to a.alt3.alt0. A
            // dot at the start doesn't count. A second .notdef is named after its number instead,
            // as in g12.alt0.
            CEDLString base = dot == name.npos || dot == 0 ? name : name.substr(0, dot);
            if (base == ".notdef" && id)
                base = "g" + std::to_string(id);
            // The names are tried in the order in which earlier merges gave them out. The first
            // free one ends the search and stays with the glyph, while an equal glyph on the way
            // is used again.
            for (uint32_t i = 0;; ++i) {
                rename(base + ".alt" + std::to_string(i));
                auto known = m_glyphByName.find(glyph->name);
                if (known == m_glyphByName.end())
                    break;
                if (isThere(known->second))
                    return merged[id] = known->second;
            }
            // Subsets keep the names of the glyphs that they emptied. The name goes to the glyph with the outline:
            // accented characters find their parts by name.
            if (const uint16_t namesake = m_glyphByName[name];
                name != ".notdef" && m_glyphs[namesake]->isEmpty() && !glyph->isEmpty()) {
                // The two swap names: the empty glyph takes the free one that was just found. It
                // must give up the old name first, so that the index can lead to the new glyph.
                renameGlyph(namesake, glyph->name);
                rename(name);
            }
        }
    }
    if (m_isCIDKeyed && m_cidOrdering == "Identity" && glyph->cid >= 0 && m_glyphByCID.contains(uint16_t(glyph->cid)))
        glyph->cid = allocateFreeCID();
    // fontsAreCompatible() has only compared counts, so the limit is checked again before each
    // glyph that is really added.
    if (m_glyphs.size() >= maxGlyphs)
        throwExplained(errUndefined, "DIZ::COTFFont::perhapsMergeInGlyph", "Too many glyphs in font!");
    markModified();
    return merged[id] = appendGlyph(glyph);
}

void COTFFont::mergeFont(const COTFFont& other, CGlyphMap& merged) {
    // Filled with the number here for each glyph of the other font. The steps for codes and
    // substitutions depend on its being complete, so all glyphs have to be merged before them.
    merged.clear();
    if (m_cff)
        mergeSubrs(other); // This has to know which subroutines the glyphs called before.
    for (size_t i = 0; i < other.m_glyphs.size(); ++i)
        mergeGlyph(other, uint16_t(i), merged, 0);

    bool hasNewCodes = false;
    // A code that this font has already keeps its glyph. Only codes that are really new lead to an
    // update of the ranges in OS/2.
    for (const auto& [code, glyph] : other.m_cmap.glyphs)
        hasNewCodes |= m_cmap.glyphs.emplace(code, merged.at(glyph)).second;
    if (hasNewCodes) {
        uint32_t pages[2] = {}, ranges[4];
        if (other.m_os2.version >= 1)
            std::copy_n(other.m_os2.ulCodePageRange, 2, pages);
        // Version 0 of the table has no code page ranges and other fonts may leave them at zero.
        // They are then worked out from the character codes.
        if (!pages[0] && !pages[1])
            Font::getCodePageRanges(other.m_cmap.glyphs, pages);
        Font::getUnicodeRanges(other.m_cmap.glyphs, ranges);
        for (int i = 0; i < 2; ++i)
            m_os2.ulCodePageRange[i] |= pages[i];
        for (int i = 0; i < 4; ++i)
            m_os2.ulUnicodeRange[i] |= ranges[i];
    }
    mergeVerticalSubstitutions(other, merged);

    // Only version 1.0 of the table has these fields. Each is raised to the larger value, because
    // programs reserve memory by them and must have enough for the glyphs of both fonts.
    if (m_maxp.version == 0x10000)
        for (auto field :
             {&Font::TTMaxpTable::maxPoints, &Font::TTMaxpTable::maxContours, &Font::TTMaxpTable::maxCompositePoints,
              &Font::TTMaxpTable::maxCompositeContours, &Font::TTMaxpTable::maxZones,
              &Font::TTMaxpTable::maxTwilightPoints, &Font::TTMaxpTable::maxStorage,
              &Font::TTMaxpTable::maxFunctionDefs, &Font::TTMaxpTable::maxInstructionDefs,
              &Font::TTMaxpTable::maxStackElements, &Font::TTMaxpTable::maxSizeOfInstructions,
              &Font::TTMaxpTable::maxComponentElements, &Font::TTMaxpTable::maxComponentDepth})
            raise(m_maxp.*field, other.m_maxp.*field);

    Rect box = m_bbox;
    if (m_bbox.isEmpty())
        m_bbox = other.m_bbox;
    else
        uniteRect(m_bbox, other.m_bbox);
    if (m_bbox != box && m_cff) {
        Rect own = m_cff->getFontBBox(), theirs = other.m_cff->getFontBBox();
        // A box of zeros gives no bounds. If either font has one, the result has to be the same,
        // since the union would claim to hold glyphs whose extent isn't known.
        if (own == Rect() || theirs == Rect())
            own = {};
        else
            uniteRect(own, theirs);
        m_cff->setFontBBox(own);
    }
    mergeHeader(m_hhea, other.m_hhea);
    if (m_vhea && other.m_vhea)
        mergeHeader(*m_vhea, *other.m_vhea);
    markModified();
}

void COTFFont::mergeSubrs(const COTFFont& otherFont) {
    const CCFFFont& other = *otherFont.m_cff;
    const CCFFCalls &called = getCalledSubrs(), &calledByOther = otherFont.getCalledSubrs();
    // The count is taken before the loop, as adding raises it. Subroutines beyond it are all taken
    // over, called or not, so that the numbers run on without gaps. Below it, one is replaced only
    // if this font doesn't call it and the other does.
    const uint32_t ownGlobals = m_cff->getNumGlobalSubrs();
    for (uint32_t i = 0; i < other.getNumGlobalSubrs(); ++i)
        if (i >= ownGlobals || (!called.callsGlobalSubr(i) && calledByOther.callsGlobalSubr(i)))
            m_cff->addGlobalSubr(i, other.getGlobalSubr(i));
    // A font without Font DICTs still has one set of local subroutines, under number 0.
    for (uint32_t fd = 0; fd < std::max(other.getNumFDs(), 1u); ++fd) {
        const uint32_t ownLocals = m_cff->getNumLocalSubrs(fd);
        for (uint32_t i = 0; i < other.getNumLocalSubrs(fd); ++i)
            if (i >= ownLocals || (!called.callsLocalSubr(i, fd) && calledByOther.callsLocalSubr(i, fd)))
                m_cff->addLocalSubr(i, other.getLocalSubr(i, fd), fd);
    }
}

// A subset may have a glyph's vertical form and only an empty place for the glyph itself.
void COTFFont::mergeVerticalSubstitutions(const COTFFont& other, const CGlyphMap& merged) {
    auto haveSameMetrics = [&](uint16_t id) {
        return id < m_glyphs.size() && id < other.m_glyphs.size() && m_glyphs[id]->hasSameMetrics(*other.m_glyphs[id]);
    };
    CGlyphMap& map = m_verticalSubstitutions;
    // Goes through a copy, since entries of the map are removed and added on the way. If glyph 7
    // is empty here and has form 20, and the other font's real glyph 7 was added as 50, the entry
    // moves from 7 to 50.
    for (auto [glyph, form] : CGlyphMap(map)) {
        auto place = merged.find(glyph);
        if (place != merged.end() && place->second != glyph && m_glyphs[glyph]->isEmpty() &&
            !other.m_verticalSubstitutions.contains(glyph) && !other.m_glyphs[glyph]->isEmpty() &&
            haveSameMetrics(glyph)) {
            map.erase(glyph);
            map[place->second] = form;
        }
    }
    // The opposite case: the other font has the form but only an empty glyph 7, which ended up as
    // 60. The form then goes to this font's own glyph 7, provided that the metrics match. Entries
    // that exist already are never replaced.
    for (const auto& [glyph, form] : other.m_verticalSubstitutions) {
        auto place = merged.find(glyph), target = merged.find(form);
        if (place == merged.end() || target == merged.end())
            continue;
        if (place->second == glyph || !other.m_glyphs[glyph]->isEmpty())
            map.emplace(place->second, target->second);
        else if (!map.contains(place->second) && haveSameMetrics(glyph))
            map.emplace(glyph, target->second);
    }
}

} // namespace DIZ
