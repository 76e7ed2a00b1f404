/*
 * Turns an OpenType font into a glyph list that can be edited and packs that list into a font file
 * again. Loading unpacks the tables, gives each glyph object its metrics, outline data and name or
 * CID, and then clears the table fields that building derives afresh. A glyph's number is its
 * position in the list; the character map, the substitutions and the indexes all refer to it, and
 * appendGlyph keeps the indexes in step. markModified makes the output font object, and finalise
 * gives it a source: the original one if nothing was changed, else a newly packed file.
 */
#include "common/font/otffont.h"

#include "common/font/otfpackager.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/glyphnames.h"
#include "common/libfont/gsubtable.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/isession.h"
#include "controller/streams/tempstore.h"
#include "controller/uniqueid.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace DIZ {

using Font::tagOf;
using Font::TTMetric;

namespace {

// The helpers below report failures in the name of initFromOpenTypeFont, whichever of them finds
// the trouble.
[[noreturn]] void fail(const char* message) {
    throwExplained(errFontProcessing, "DIZ::COTFFont::initFromOpenTypeFont", message);
}

// The name of a table in messages, such as "os2" for 'OS/2'.
CEDLString describe(uint32_t tag) {
    CEDLString name;
    // Letters are taken from the highest byte down, so the tag reads from left to right. For
    // 'OS/2' the slash is dropped and the capitals are lowered; 'cvt ' loses its blank and gives
    // "cvt".
    for (int shift = 24; shift >= 0; shift -= 8)
        if (const char letter = char(tag >> shift); letter != '/' && letter != ' ')
            name += char(letter >= 'A' && letter <= 'Z' ? letter - 'A' + 'a' : letter);
    return name;
}
[[noreturn]] void failWithout(uint32_t tag) {
    const bool isOutline = tag == tagOf("glyf") || tag == tagOf("loca");
    fail(("No " + describe(tag) + (isOutline ? " table??" : " table?")).c_str());
}
[[noreturn]] void failToUnpack(uint32_t tag) { fail(("Could not unpack " + describe(tag) + " table!").c_str()); }

using Accessor = shared_ptr<IFontOpenTypeTableAccessor>;

// Returns null if the font doesn't have the table, or has an empty one.
std::unique_ptr<Font::TTBlobTable> getTable(const Accessor& accessor, uint32_t tag) {
    // A table that the font lacks goes to readTableBlob as well, so the debug message appears just
    // for an empty table or a null accessor.
    if (accessor && (!accessor->hasTable(tag) || accessor->getTableLength(tag) > 0))
        return readTableBlob(accessor, tag);
    dizDebugMessage("DIZ::COTFFont::getTable", accessor ? "table size is <= 0" : "No accessor?");
    return nullptr;
}

// For tables that the font must have: the type of the table supplies the tag, and an absent, empty
// or damaged table throws.
template<class T> void unpack(T& table, const Accessor& accessor) {
    uint32_t tag;
    table.getTag(tag);
    auto blob = getTable(accessor, tag);
    if (!blob)
        failWithout(tag);
    if (!table.unpack(dizBigEndian, blob->getStorage(), uint32_t(blob->getPackedSize())))
        failToUnpack(tag);
}
// For tables that the font may lack: an absent or empty one leaves the optional without a value,
// but a damaged one still throws. The object must be made first because it supplies the tag.
template<class T> void unpack(std::optional<T>& table, const Accessor& accessor) {
    uint32_t tag;
    table.emplace().getTag(tag);
    if (auto blob = getTable(accessor, tag); !blob)
        table.reset();
    else if (!table->unpack(dizBigEndian, blob->getStorage(), uint32_t(blob->getPackedSize())))
        failToUnpack(tag);
}

std::optional<Font::TTBlobTable> findBlob(const Accessor& accessor, uint32_t tag) {
    auto blob = getTable(accessor, tag);
    return blob ? std::optional(std::move(*blob)) : std::nullopt;
}

// An absent table and an empty one both give an empty string, so callers need a single test.
CEDLString findBytes(const Accessor& accessor, uint32_t tag) {
    auto blob = findBlob(accessor, tag);
    return blob ? CEDLString(reinterpret_cast<const char*>(blob->getStorage()), size_t(blob->getPackedSize()))
                : CEDLString();
}

std::unique_ptr<Font::TTBlobTable> makeBlob(uint32_t tag, const CEDLString& bytes) {
    auto table = std::make_unique<Font::TTBlobTable>(tag, uint32_t(bytes.size()));
    std::memcpy(table->getStorage(), bytes.data(), bytes.size());
    return table;
}

// Returns the metrics of each glyph. Those without an advance of their own repeat the last one.
template<class Table> std::vector<TTMetric> readMetrics(const Accessor& accessor, uint32_t count, uint32_t glyphs) {
    // The header may claim more metrics than there are glyphs. Without this limit glyphs - count
    // would wrap around to a huge number.
    count = std::min(count, glyphs);
    if (!count)
        fail("No metrics?");
    Table table(count, glyphs - count);
    uint32_t tag;
    table.getTag(tag);
    // A full metric takes 4 bytes and a lone bearing 2, so the size is 4 * count + 2 * (glyphs -
    // count), which is 2 * (count + glyphs). For 3 metrics and 10 glyphs that is 26. A shorter
    // table is just logged here; unpack decides whether it fails.
    if (const int32_t size = accessor->getTableLength(tag), needed = int32_t(2 * (count + glyphs));
        accessor->hasTable(tag) && size < needed)
        dizDebugMessagef("DIZ::COTFFont::initFromOpenTypeFont", "Actual %d, calculated %d\n", size, needed);
    unpack(table, accessor);
    std::vector<TTMetric> metrics = std::move(table.metrics);
    // With 3 full metrics and 10 glyphs, glyphs 3 to 9 get the advance of glyph 2 and their own
    // bearings. The index count - 1 keeps pointing at the last full metric while the list grows.
    for (int16_t bearing : table.extraSideBearings)
        metrics.push_back({metrics[count - 1].advance, bearing});
    return metrics;
}

} // namespace

// ---- Loading

shared_ptr<COTFFont> COTFFont::create(const shared_ptr<ISession>& session, const shared_ptr<IDOMFontOpenType>& font,
                                      uint32_t fontIndex) {
    shared_ptr<COTFFont> model = new CRCObjectSingle<COTFFont>;
    model->initFromOpenTypeFont(session, font, fontIndex);
    return model;
}

void COTFFont::initFromOpenTypeFont(const shared_ptr<ISession>& session, const shared_ptr<IDOMFontOpenType>& font,
                                    uint32_t fontIndex) {
    if (!session || !font)
        throwError(errBadArguments);
    m_session = session;
    m_factory = session->getFactory();
    if (!m_factory)
        throwError(errUndefined);
    m_sourceFont = font;
    m_fontData = font->getData();
    // This data describes the output font, which gets its source in finalise.
    m_fontData.fontSource.reset();
    m_fontData.obfuscated = false;
    // Once an Identity map is gone, the TrueType branch below doesn't take the font as CID-keyed
    // and uses glyph names instead.
    if (m_fontData.cidMap && m_fontData.cidMap->ordering == "Identity")
        m_fontData.cidMap.reset();
    // This makes the output font object from m_fontData, so the changes to that data must come
    // before it. The next line then takes back the mark of modification, so that an untouched font
    // at index 0 can keep its original source.
    markModified();
    m_modified = fontIndex != 0; // a font of a collection becomes a file of its own

    Accessor accessor = font->getFontOpenTypeTableAccessor(fontIndex);
    unpack(m_head, accessor);
    // The box is kept as origin and size, because the fields of m_head are cleared below. An xMin
    // of -100 and an xMax of 900 become x = -100 and width = 1000, and building adds them up to
    // 900 again.
    m_bbox = {double(m_head.xMin), double(m_head.yMin), double(m_head.xMax - m_head.xMin),
              double(m_head.yMax - m_head.yMin)};
    unpack(m_hhea, accessor);
    unpack(m_maxp, accessor);
    uint16_t glyphs = m_maxp.numGlyphs;
    if (!accessor->hasTable(tagOf("cmap")))
        failWithout(tagOf("cmap"));
    m_cmap = *readCmapTable(accessor, glyphs);
    auto name = findBlob(accessor, tagOf("name"));
    if (!name)
        failWithout(tagOf("name"));
    m_name = name->clone();
    unpack(m_os2, accessor);
    unpack(m_vhea, accessor);
    m_cvt = findBlob(accessor, tagOf("cvt "));
    m_fpgm = findBlob(accessor, tagOf("fpgm"));
    m_prep = findBlob(accessor, tagOf("prep"));
    unpack(m_post, accessor);
    // Version 2.0 of 'post' is the one that stores a name for each glyph.
    m_hasGlyphNames = m_post && m_post->version == 0x20000;

    auto horizontal = readMetrics<Font::TTHmtxTable>(accessor, m_hhea.numberOfMetrics, glyphs);
    std::vector<TTMetric> vertical;
    // Vertical metrics need both tables. If 'vmtx' is absent, m_vhea is dropped too, so later code
    // can take m_vhea alone as the sign that the vertical list is filled.
    if (m_vhea && accessor->hasTable(tagOf("vmtx")))
        vertical = readMetrics<Font::TTVmtxTable>(accessor, m_vhea->numberOfMetrics, glyphs);
    else
        m_vhea.reset();
    unpack(m_vorg, accessor);

    if (CEDLString cff = findBytes(accessor, tagOf("CFF ")); !cff.empty()) {
        // From here on, m_cff having a value is what marks the font as one with CFF outlines.
        m_cff.emplace().initFromData(cff);
        m_isCIDKeyed = m_cff->isCIDFont();
        if (m_isCIDKeyed) {
            m_cidRegistry = m_cff->getRegistry();
            m_cidOrdering = m_cff->getOrdering();
            m_cidSupplement = m_cff->getSupplement();
        } else {
            m_hasGlyphNames = true;
        }
        // The glyphs read m_isCIDKeyed, m_cidOrdering, m_vhea and m_vorg, so all of these must be
        // set by now.
        loadCFFGlyphs(horizontal, vertical);
        CEDLString fontName = font->getPostScriptName(m_factory, fontIndex);
        if (!fontName.empty() && fontName != m_cff->getFontName()) {
            dizDebugMessage("DIZ::COTFFont::initFromOpenTypeFont", "Font name does not match CFF name. Fixing...");
            m_cff->setFontName(fontName);
            // The new name exists just in the model, so finalise must pack a new file instead of
            // reusing the original source.
            markModified();
        }
    } else {
        if (const auto& map = m_fontData.cidMap) {
            m_isCIDKeyed = true;
            m_cidRegistry = map->registry;
            m_cidOrdering = map->ordering;
            m_cidSupplement = int32_t(map->supplement);
        }
        // The format field says whether offsets are stored long or short. It must be read here,
        // before it is overwritten at the end of loading.
        Font::TTLocaTable places(glyphs, m_head.indexToLocFormat != 0);
        unpack(places, accessor);
        loadTrueTypeGlyphs(horizontal, vertical, findBytes(accessor, tagOf("glyf")), places);
    }
    // The glyph objects hold the names now, and building fills this list from them in their
    // current order.
    if (m_post)
        m_post->glyphNames.clear();
    // This has to wait until the glyphs are loaded. After it, each number that the character map
    // gives is a valid position in m_glyphs.
    std::erase_if(m_cmap.glyphs, [&](const auto& entry) { return entry.second >= m_glyphs.size(); });
    // Reading the substitutions checks them against m_glyphs, so it also comes after the glyphs.
    readSubstitutions(findBytes(accessor, tagOf("GSUB")));

    // These fields are set when the font is built. Until then they are the same in all fonts, so that subsets of one
    // font have equal tables.
    m_maxp.numGlyphs = 0;
    m_head.xMin = m_head.yMin = m_head.xMax = m_head.yMax = 0;
    m_head.indexToLocFormat = 1;
    m_head.checkSumAdjustment = 0;
    m_head.created = m_head.modified = 0;
    m_os2.usFirstCharIndex = m_os2.usLastCharIndex = 0;
}

void COTFFont::loadCFFGlyphs(const std::vector<TTMetric>& horizontal, const std::vector<TTMetric>& vertical) {
    // Metrics and charstrings are paired by index, so their counts must agree.
    if (m_cff->getNumGlyphs() != horizontal.size())
        throwError(errUndefined);
    for (uint32_t i = 0; i < horizontal.size(); ++i) {
        auto id = uint16_t(i);
        shared_ptr<COTFGlyph> glyph = new COTFGlyph(m_isCIDKeyed ? COTFGlyph::eCFFCID : COTFGlyph::eCFF);
        glyph->horizontal = horizontal[i];
        if (m_vhea) {
            int16_t originY = 0;
            if (m_vorg) {
                auto entry = m_vorg->vertOriginY.find(id);
                // 'VORG' lists just the glyphs that differ from its default. A glyph without an
                // entry gets the default, and a font without the table gets 0.
                originY = entry == m_vorg->vertOriginY.end() ? m_vorg->defaultVertOriginY : entry->second;
            }
            glyph->setVerticalMetrics(vertical[i], originY);
        }
        if (m_isCIDKeyed) {
            glyph->cid = m_cff->getCID(id);
            // CIDs of the Identity ordering are mere numbers that stand for no particular
            // character.
            glyph->cidHasMeaning = m_cidOrdering != "Identity";
            glyph->fdIndex = m_cff->getFD(id);
        } else {
            glyph->name = m_cff->getGlyphName(id);
        }
        glyph->setData(m_cff->getCharString(id));
        appendGlyph(glyph);
    }
    m_cff->clearGlyphs(); // The model has its own.
}

void COTFFont::loadTrueTypeGlyphs(const std::vector<TTMetric>& horizontal, const std::vector<TTMetric>& vertical,
                                  const CEDLString& outlines, const Font::TTLocaTable& places) {
    if (outlines.empty())
        failWithout(tagOf("glyf"));
    std::unordered_map<uint16_t, uint16_t> cids; // This gives the lowest CID of each glyph.
    if (m_isCIDKeyed) {
        const auto& glyphs = m_fontData.cidMap->glyphs;
        // CIDs have 16 bits, so later entries are ignored. Going upwards with emplace keeps the
        // first CID: if the map is 0, 5, 5, glyph 5 gets CID 1.
        for (uint32_t cid = 0; cid < std::min<uint32_t>(glyphs.size(), 0x10000); ++cid)
            cids.emplace(glyphs[cid], uint16_t(cid));
    }
    for (size_t i = 0; i < horizontal.size(); ++i) {
        // The list has one offset more than there are glyphs, and each glyph ends where the next
        // begins. Offsets 0, 0, 40 mean that glyph 0 is blank and glyph 1 has 40 bytes.
        uint32_t start = places.offsets[i], end = places.offsets[i + 1];
        if (end < start || end > outlines.size())
            fail("Bad place of a glyph");
        shared_ptr<COTFGlyph> glyph = new COTFGlyph(COTFGlyph::eTrueType);
        glyph->horizontal = horizontal[i];
        if (m_vhea)
            glyph->setVerticalMetrics(vertical[i], 0);
        if (m_isCIDKeyed) {
            // A glyph that no CID reaches keeps the value of a new COTFGlyph; appendGlyph indexes
            // it by CID just if that is not negative.
            if (auto entry = cids.find(uint16_t(i)); entry != cids.end())
                glyph->cid = entry->second;
        } else if (m_post && i < m_post->glyphNames.size()) {
            glyph->name = m_post->glyphNames[i];
        }
        glyph->setData(outlines.substr(start, end - start));
        appendGlyph(glyph);
    }
}

// Fills the maps of half-width and vertical forms. A table that can't be unpacked or a lookup of
// another shape is passed over, because the font is usable without these forms.
void COTFFont::readSubstitutions(const CEDLString& bytes) {
    Font::TTGSUBTable table;
    if (bytes.empty())
        return;
    if (!table.unpack(dizBigEndian, reinterpret_cast<const uint8_t*>(bytes.data()), uint32_t(bytes.size()))) {
        dizDebugMessage("DIZ::COTFFont::initFromOpenTypeFont", "Could not unpack GSUB table. Ignoring.");
        return;
    }
    // Only the scripts of the code pages that the font is meant for are searched.
    enum : uint32_t { japanese = 1 << 17, korean = 1 << 19 | 1 << 12, chinese = 1 << 18 | 1 << 20 };
    uint32_t pages = m_os2.ulCodePageRange[0];
    std::vector<uint32_t> scripts = {tagOf("DFLT")};
    if (pages & japanese)
        scripts.insert(scripts.end(), {tagOf("kana"), tagOf("hani")});
    if (pages & korean)
        scripts.insert(scripts.end(), {tagOf("hang"), tagOf("jamo")});
    // The Japanese case has already added 'hani', so it is added here just for Korean or Chinese
    // fonts without Japanese.
    if (pages & (korean | chinese) && !(pages & japanese))
        scripts.push_back(tagOf("hani"));

    // Takes a feature just if it has a single lookup with a single subtable, the shape that
    // makeGSUBTable writes. Pairs that point outside the glyph list or to a blank glyph are left
    // out.
    auto add = [&](uint32_t feature, const Font::TTGSUBTable::CScript& script, CGlyphMap& target) {
        const std::vector<uint16_t>* lookups = findLookupsForScript(feature, script, table);
        if (!lookups || lookups->size() != 1 || (*lookups)[0] >= table.lookups.size())
            return;
        const auto& subTables = table.lookups[(*lookups)[0]].subTables;
        if (subTables.size() != 1) {
            dizDebugMessage("DIZ::COTFFont::getCombinedLookup", "Single lookups only for now");
            return;
        }
        for (const auto& [from, to] : subTables[0])
            if (from < m_glyphs.size() && to < m_glyphs.size() && !m_glyphs[to]->isEmpty())
                target.emplace(from, to);
    };
    // The outer loop runs over the tags, so their order sets the priority, and emplace keeps the
    // first answer. If 'DFLT' maps glyph 10 to 20 and 'kana' maps it to 30, 20 stays.
    for (uint32_t tag : scripts)
        for (const auto& script : table.scripts)
            if (script.tag == tag) {
                add(tagOf("hwid"), script, m_halfWidthSubstitutions);
                add(tagOf("vert"), script, m_verticalSubstitutions);
            }
}

// ---- Glyphs and their indexes

void COTFFont::markModified() {
    m_modified = true;
    // The set of called subroutines depends on the glyphs, so a change makes it stale.
    m_calledSubrs.reset();
    // The object is made once for each round of changes. After finalise has cleared the flag, the
    // next change makes a new object and leaves the finished one alone.
    if (!std::exchange(m_domFontMade, true)) {
        try {
            m_domFont = IDOMFontOpenType::createFromData(m_factory, m_fontData);
        } catch (...) {
            // Without this reset, a later call would believe that the object exists.
            m_domFontMade = false;
            throw;
        }
    }
}

bool COTFFont::glyphNameHasUnicode(const CEDLString& name) const {
    // A suffix after the last dot names a variant, so "a.sc" is looked up as "a". A dot at the
    // start is no suffix, and ".notdef" is looked up whole.
    size_t dot = name.rfind('.');
    uint32_t value;
    return !name.empty() && getUnicodeForGlyphName(dot == name.npos || dot == 0 ? name : name.substr(0, dot), value,
                                                   true, true, false, false);
}

static shared_ptr<COTFGlyph> withoutName(const COTFGlyph& glyph) {
    shared_ptr<COTFGlyph> copy = glyph.clone();
    copy->name.clear();
    // indexGlyph searches by this hash, so it must match the cleared name.
    copy->calcHash();
    return copy;
}

// Enters a glyph that is already in m_glyphs and has its hash. A blank glyph equal to a known one
// is skipped, so the first stands for all its equals; glyphs with outlines are entered even as
// duplicates.
void COTFFont::indexGlyph(uint16_t id) {
    const COTFGlyph& glyph = *m_glyphs[id];
    if (glyph.isEmpty()) {
        for (uint16_t known : m_glyphsByHash.find(glyph.hash))
            if (m_glyphs[known]->isEqualTo(glyph))
                return;
        // A blank glyph whose name tells no character is also filed under the hash of its nameless
        // copy. Blanks that differ just in such names can then be found as one, and the first of
        // them is kept.
        if (!glyph.name.empty() && glyph.name != ".notdef" && !glyphNameHasUnicode(glyph.name)) {
            shared_ptr<COTFGlyph> nameless = withoutName(glyph);
            const auto& known = m_emptyGlyphsByHash.find(nameless->hash);
            if (std::none_of(known.begin(), known.end(),
                             [&](uint16_t other) { return withoutName(*m_glyphs[other])->isEqualTo(*nameless); }))
                m_emptyGlyphsByHash.add(nameless->hash, id);
        }
    }
    m_glyphsByHash.add(glyph.hash, id);
}

// The glyph must be in the list before indexGlyph looks it up by number. If a name or CID occurs
// twice, the later glyph takes it: with "a" at 3 and 7, the name leads to 7.
uint16_t COTFFont::appendGlyph(const shared_ptr<COTFGlyph>& glyph) {
    auto id = uint16_t(m_glyphs.size());
    glyph->calcHash();
    m_glyphs.push_back(glyph);
    if (!glyph->name.empty())
        m_glyphByName[glyph->name] = id;
    if (glyph->cid >= 0)
        m_glyphByCID[uint16_t(glyph->cid)] = id;
    indexGlyph(id);
    return id;
}

// Appending the glyphs again in their old order keeps their numbers and recalculates their hashes.
void COTFFont::rebuildIndexes() {
    m_glyphsByHash.clear();
    m_emptyGlyphsByHash.clear();
    m_glyphByName.clear();
    m_glyphByCID.clear();
    for (const shared_ptr<COTFGlyph>& glyph : std::exchange(m_glyphs, {}))
        appendGlyph(glyph);
}

// ---- Asking

const COTFGlyph& COTFFont::getGlyph(uint16_t glyph) const {
    if (glyph >= m_glyphs.size())
        throwError(errBadArguments);
    return *m_glyphs[glyph];
}
uint16_t COTFFont::countNonEmptyGlyphs() const {
    return uint16_t(std::count_if(m_glyphs.begin(), m_glyphs.end(), [](const auto& g) { return !g->isEmpty(); }));
}
// Glyph 0 is the one for missing characters, so an unmapped code and one mapped to 0 give the same
// answer.
uint16_t COTFFont::getGlyphForCode(uint32_t code) const {
    auto entry = m_cmap.glyphs.find(code);
    return entry == m_cmap.glyphs.end() ? 0 : entry->second;
}
void COTFFont::getCodePageRanges(uint32_t& range1, uint32_t& range2) const {
    range1 = m_os2.ulCodePageRange[0];
    range2 = m_os2.ulCodePageRange[1];
}
// A caller may take this object before finalise, which sets the source on the same object.
shared_ptr<IDOMFontOpenType> COTFFont::getFontStream() const {
    if (!m_domFont)
        throwError(errUndefined);
    return m_domFont;
}

// ---- Building

void COTFFont::finalise() {
    // With no change since the last call there is no object waiting for a source, so a repeated
    // call does nothing.
    if (!m_domFontMade)
        return;
    if (!m_modified) {
        m_domFont->setFontSource(m_sourceFont->getFontSource());
        m_domFontMade = false;
        return;
    }
    COTFPackager packager;
    createFontTablesAndAddToPackager(packager);
    shared_ptr<IRAInputStream> reader;
    shared_ptr<IRAOutputStream> writer;
    m_session->getTempStore()->createReaderAndWriter(reader, writer);
    packager.write(writer);
    // A TrueType file has no place for CIDs, so the map goes to the font object. CFF outlines
    // carry their CIDs themselves.
    if (m_isCIDKeyed && !m_cff) {
        if (m_glyphByCID.empty())
            throwError(errGeneral, "Attempting to finalise an empty CID font");
        // The map is indexed by CID, so the highest one sets its length: CIDs 1 and 4 need five
        // entries.
        CEDLVector<uint16_t> glyphs(m_glyphByCID.rbegin()->first + 1u);
        for (const auto& [cid, glyph] : m_glyphByCID)
            glyphs[cid] = glyph;
        m_domFont->setCIDMap(new CRCObjectSingle<IDOMFontOpenType::CCIDMap>(
            m_cidRegistry, m_cidOrdering, uint32_t(m_cidSupplement), std::move(glyphs)));
    }
    char name[32];
    std::snprintf(name, sizeof name, "%llx.otf", static_cast<unsigned long long>(dizNewUniqueID()));
    m_domFont->setFontSource(IDOMFontSourceFromStream::create(m_factory, reader, name));
    // The flag is cleared last, so if packing throws, the object still counts as waiting for its
    // source.
    m_domFontMade = false;
}

// Most tables are copied and completed here, so the model keeps its neutral fields and can be
// changed and built again.
void COTFFont::createFontTablesAndAddToPackager(COTFPackager& packager) {
    auto add = [&]<class T>(const T& table) { packager.addTable(std::make_unique<T>(table)); };
    auto count = uint16_t(m_glyphs.size());

    Font::TTMaxpTable maxp = m_maxp;
    maxp.numGlyphs = count;
    add(maxp);
    Font::TTHeadTable head = m_head;
    head.xMin = int16_t(m_bbox.x);
    head.yMin = int16_t(m_bbox.y);
    head.xMax = int16_t(m_bbox.x + m_bbox.width);
    head.yMax = int16_t(m_bbox.y + m_bbox.height);
    // This must agree with the long offsets that addTrueTypeOutlines writes; with CFF outlines it
    // is 0.
    head.indexToLocFormat = !m_cff;
    add(head);
    Font::TTHheaTable hhea = m_hhea;
    // Each glyph is written with a full metric, so the count covers all glyphs and no lone
    // bearings follow.
    hhea.numberOfMetrics = count;
    add(hhea);
    Font::TTOS2Table os2 = m_os2;
    // Version 0 of 'OS/2' has no code page fields. Version 1 adds them, and zeros claim no code
    // page.
    if (os2.version == 0) {
        os2.version = 1;
        os2.ulCodePageRange[0] = os2.ulCodePageRange[1] = 0;
    }
    if (!m_cmap.glyphs.empty()) {
        // These fields have 16 bits. A character beyond them, such as 0x1F600, is entered as
        // 0xffff.
        os2.usFirstCharIndex = uint16_t(std::min(m_cmap.glyphs.begin()->first, 0xffffu));
        os2.usLastCharIndex = uint16_t(std::min(m_cmap.glyphs.rbegin()->first, 0xffffu));
    }
    add(os2);
    add(m_cmap);
    packager.addTable(m_name->clone());
    for (const auto* table : {&m_cvt, &m_prep, &m_fpgm})
        if (*table)
            add(**table);

    Font::TTHmtxTable hmtx(0, 0);
    Font::TTVmtxTable vmtx(0, 0);
    std::vector<CEDLString> names;
    for (const auto& glyph : m_glyphs) {
        hmtx.metrics.push_back(glyph->horizontal);
        vmtx.metrics.push_back(glyph->vertical);
        // The list needs an entry at each glyph's position, so a nameless glyph can't be left out.
        names.push_back(glyph->name.empty() ? ".notdef" : glyph->name);
    }
    add(hmtx);
    if (m_vhea) {
        Font::TTVheaTable vhea = *m_vhea;
        vhea.numberOfMetrics = count;
        add(vhea);
        add(vmtx);
    }
    if (m_post) {
        Font::TTPostTable post = *m_post;
        if (post.version == 0x20000)
            post.glyphNames = std::move(names);
        add(post);
    }
    if (auto gsub = makeGSUBTable())
        packager.addTable(std::move(gsub));
    if (m_cff)
        addCFFOutlines(packager);
    else
        addTrueTypeOutlines(packager);
}

void COTFFont::addCFFOutlines(COTFPackager& packager) {
    m_cff->keepOnlySubrs(getCalledSubrs());
    // Unlike the copied tables, m_cff is changed itself: it takes the glyphs for the writing and
    // gives them up afterwards.
    m_cff->clearGlyphs();
    for (const auto& glyph : m_glyphs) {
        if (glyph->type == COTFGlyph::eCFFCID)
            m_cff->addCIDGlyph(glyph->data, uint16_t(glyph->cid), glyph->fdIndex);
        else
            m_cff->addGlyph(glyph->data, glyph->name);
    }
    packager.addTable(makeBlob(tagOf("CFF "), m_cff->write()));
    m_cff->clearGlyphs();
    if (m_vorg && m_vhea) {
        Font::TTVORGTable vorg = *m_vorg;
        // The loaded entries may use outdated glyph numbers, so they are made anew. With a default
        // of 880 and origins of 880, 880 and 900, just glyph 2 gets an entry.
        vorg.vertOriginY.clear();
        for (size_t i = 0; i < m_glyphs.size(); ++i)
            if (m_glyphs[i]->verticalOriginY != vorg.defaultVertOriginY)
                vorg.vertOriginY[uint16_t(i)] = m_glyphs[i]->verticalOriginY;
        packager.addTable(vorg.clone());
    }
}

void COTFFont::addTrueTypeOutlines(COTFPackager& packager) const {
    const auto count = uint16_t(m_glyphs.size());
    Font::TTLocaTable loca(count, true);
    CEDLString outlines;
    for (size_t i = 0; i < m_glyphs.size(); ++i) {
        loca.offsets[i] = uint32_t(outlines.size());
        outlines += m_glyphs[i]->getGlyphData();
        // Each outline is padded to a multiple of 4, so 13 bytes take 16 and the next glyph starts
        // at an aligned offset. A blank glyph adds nothing, and its start equals its end.
        outlines.resize((outlines.size() + 3) & ~size_t(3));
    }
    // The extra offset closes the last glyph. It is set before the filler below is added, so no
    // glyph reaches into those bytes.
    loca.offsets[count] = uint32_t(outlines.size());
    if (outlines.empty()) // All glyphs are blank, and a table without bytes can't be written.
        outlines.resize(12);
    packager.addTable(loca.clone());
    packager.addTable(makeBlob(tagOf("glyf"), outlines));
}

// Puts both maps under the default script, which readSubstitutions searches in every font.
std::unique_ptr<Font::TTTable> COTFFont::makeGSUBTable() const {
    auto table = std::make_unique<Font::TTGSUBTable>();
    auto& script = table->scripts.emplace_back();
    script.tag = tagOf("DFLT");
    script.hasDefaultLangSys = true;
    auto add = [&](uint32_t feature, const CGlyphMap& map) {
        if (map.empty())
            return;
        // A feature and its lookup share this index, so both lists must grow together. If there
        // are just vertical forms, they get feature 0 and lookup 0.
        auto index = uint16_t(table->features.size());
        script.defaultLangSys.featureIndices.push_back(index);
        table->features.push_back({feature, {index}});
        table->lookups.emplace_back().subTables.push_back(map);
    };
    add(tagOf("hwid"), m_halfWidthSubstitutions);
    add(tagOf("vert"), m_verticalSubstitutions);
    // Substitutions that no table can hold cost their forms, not the font.
    if (table->features.empty() || !table->pack(dizBigEndian))
        return nullptr;
    return table;
}

} // namespace DIZ
