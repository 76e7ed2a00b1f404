/*
 * Turns glyph runs into positioned glyph records and answers questions about fonts, by way of
 * faces that it opens once and shares between threads. Calls that ask about a font pass through
 * getFace, which reduces the font to the source that holds its data and looks in a small cache
 * before it opens anything. Runs go through flatten, which joins text, glyph entries, metrics and
 * simulated styles; bounds and validation are built on it. The library is made by a class factory
 * and needs that factory set before a face is opened.
 */
#include "common/libfont/fontlibrary.h"

#include "common/libfont/face.h"
#include "common/support/glyphsclusters.h"
#include "controller/values/edlcache.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/values/edlhash.h"
#include "dom/paint/dombrush.h"
#include "dom/resources/domfont.h"
#include "dom/resources/domfontprogram.h"
#include "dom/resources/domfonttype3.h"
#include "dom/geometry/domgeometry.h"
#include "dom/documents/domtarget.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <unordered_map>

namespace DIZ {

namespace {

// The name can't change once the object is made, so one object can serve many glyphs and threads.
class CDOMGlyphName : public IDOMGlyphName {
public:
    explicit CDOMGlyphName(const CEDLString& name) : m_name(name) {}
    const CEDLString& getName() const override { return m_name; }

private:
    CEDLString m_name;
};

} // namespace

class CFontLibrary : public IFontLibrary {
public:
    const CClassID& getClassID() const override { return classID; }
    // The pointer is not counted: the factory keeps the library, and a counted reference back
    // would hold both alive.
    void setClassFactory(IEDLClassFactory* factory) { m_factory = factory; }

    // Only the cache's references go. A face that another call is using lives until that call lets
    // go of it, and the next request opens the font anew.
    void clearFaceCache() override { m_faces.clear(); }
    CEDLVector<IDOMGlyph::Data> makeFlattenedGlyphs(const IDOMGlyphs::Data& run, const CPlainGlyphs* plain) override {
        if (!run.font)
            throwError(errFontProcessing);
        return flatten(run, plain);
    }
    Rect getGlyphsBounds(const IDOMGlyphs::Data& run, CEDLVector<IDOMGlyph::Data>* glyphs,
                         const CPlainGlyphs* plain) override;
    void validateGlyphs(const IDOMGlyphs::Data& run) override;

    // This and the calls below look the face up each time. The returned pointer holds the face
    // until the call ends, even if the cache drops it meanwhile.
    uint32_t getUnitsPerEm(const Font& font, uint32_t index) override { return getFace(font, index)->getUnitsPerEm(); }
    uint16_t getNumGlyphs(const Font& font, uint32_t index) override { return getFace(font, index)->getNumGlyphs(); }
    CDOMIntRect getFontBBox(const Font& font, uint32_t index) override { return getFace(font, index)->getFontBBox(); }
    int32_t getLineHeight(const Font& font, uint32_t index) override { return getFace(font, index)->getLineHeight(); }
    void getAscenderDescender(const Font& font, uint32_t index, int32_t& ascender, int32_t& descender) override {
        getFace(font, index)->getAscenderDescender(ascender, descender);
    }
    IDOMGlyph::Data getGlyphMetrics(const Font& font, uint32_t index, uint16_t glyph) override {
        return getFace(font, index)->getGlyphMetrics(glyph, false);
    }
    IDOMGlyph::Data getSidewaysMetrics(const Font& font, uint32_t index, uint16_t glyph) override {
        return getFace(font, index)->getGlyphMetrics(glyph, true);
    }
    shared_ptr<IDOMPathGeometry> getGlyphOutline(const Font& font, uint32_t index, uint16_t glyph) override {
        return getFace(font, index)->getGlyphOutline(glyph);
    }
    CGlyphBitmap getGlyphBitmap(const Font& font, uint32_t index, uint16_t glyph, double width, double height,
                                double emboldening) override {
        return getFace(font, index)->getGlyphBitmap(glyph, width, height, emboldening);
    }
    bool hasGlyphNames(const Font& font, uint32_t index) override {
        return getFace(font, index, eForNames)->hasGlyphNames();
    }
    void getFontNames(const Font& font, uint32_t index, CEDLString& postScriptName, CEDLString& fullName) override {
        getFace(font, index, eForNames)->getFontNames(postScriptName, fullName);
    }
    uint16_t getGlyphForUnicode(const Font& font, uint32_t index, uint32_t codePoint) override {
        return getFace(font, index, eForNames)->getGlyphForUnicode(codePoint);
    }
    bool isGlyphHintable(const Font& font, uint32_t index, uint16_t glyph) override {
        return getFace(font, index)->isGlyphHintable(glyph);
    }

    shared_ptr<IDOMGlyphName> getGlyphName(const CEDLString& name) override {
        std::lock_guard lock(m_nameLock);
        // The sweep must come before the lookup, as a new entry is null at first and the sweep
        // would call through it. A count of 1 means that only the map holds the name, and nobody
        // can get another reference while the lock is held.
        if (m_names.size() >= m_namesBeforeSweep) {
            std::erase_if(m_names, [](const auto& entry) { return entry.second->getRefCount() == 1; });
            // The limit doubles with what survives, so that names in use aren't scanned at every
            // call. If 15000 of 20000 names survive, the next sweep comes at 30000; if 4000 do, it
            // stays at 20000.
            m_namesBeforeSweep = std::max(leastNamesKept, 2 * m_names.size());
        }
        shared_ptr<IDOMGlyphName>& known = m_names[name];
        if (!known)
            known = new CRCObjectSingle<CDOMGlyphName>(name);
        return known;
    }

private:
    // A bare program has the glyphs, but only its complete file is sure to have names and characters.
    enum ePurpose { eForGlyphs, eForNames };
    shared_ptr<CFace> getFace(const Font& font, uint32_t faceIndex, ePurpose purpose = eForGlyphs);
    CEDLVector<IDOMGlyph::Data> flatten(const IDOMGlyphs::Data& run, const CPlainGlyphs* plain, bool strict = false);

    IEDLClassFactory* m_factory = nullptr;
    // It stands before the cache because members are destroyed in reverse order: the cached faces
    // are released before this reference to FreeType.
    shared_ptr<CFreeTypeLibrary> m_freeType = new CRCObjectSingle<CFreeTypeLibrary>;
    std::mutex m_openLock;                    // It is held while a face is opened, so that each is opened once.
    CEDLCache<shared_ptr<CFace>> m_faces{20}; // It keeps the faces that were used last.
    // Equal names are one object. Some fonts make up names of their own, so those that no glyph has any more are
    // dropped when there are many.
    static constexpr size_t leastNamesKept = 20000;
    std::mutex m_nameLock;
    std::unordered_map<CEDLString, shared_ptr<IDOMGlyphName>> m_names;
    size_t m_namesBeforeSweep = leastNamesKept;
};

// A font stands for its source, so that fonts that differ in other things share the face.
shared_ptr<CFace> CFontLibrary::getFace(const Font& font, uint32_t faceIndex, ePurpose purpose) {
    if (!font)
        throwError(errBadArguments);
    auto* dom = dynamic_cast<IDOMFont*>(font.get());
    bool isType3 = dom && dom->getFontType() == eFontType3;
    // The source goes through the same checks, so a null one ends in errBadArguments. A Type 3
    // font goes on as itself.
    if (dom && !isType3)
        return getFace(dom->getFontSource(), faceIndex, purpose);
    // Requests for names skip this step and open the complete source, so one font may take two
    // places in the cache.
    if (auto* bare = purpose == eForGlyphs ? dynamic_cast<IDOMFontSourceFromProgram*>(font.get()) : nullptr)
        return getFace(bare->getProgram(), faceIndex);

    uint64_t key = 0;
    if (!font->hash(key))
        throwError(errFontProcessing);
    // The face index is part of the key, or the faces of a collection would be taken for one
    // another.
    hashValue(faceIndex, key);
    // This lookup is outside m_openLock, so that a face at hand needn't wait while another thread
    // opens a font.
    shared_ptr<CFace> face = m_faces.get(key);
    if (face)
        return face;
    std::lock_guard lock(m_openLock);
    // Another thread may have opened the same face between the first lookup and the lock.
    face = m_faces.get(key);
    if (!face) {
        if (isType3 && faceIndex)
            throwError(errBadArguments);
        face = isType3 ? openType3Face(dynamicCast<IDOMType3Font>(font))
                       : openFreeTypeFace(m_factory, m_freeType, font, faceIndex);
        m_faces.insert(key, face);
    }
    return face;
}

namespace {

// Simulated bold adds this many ems to a glyph's width. Simulated italics lean by 20 degrees.
constexpr double boldWidth = 0.02;
// This is about 0.364, the shift to the right for each unit of height: a point 0.5 em above the
// baseline moves by 0.182 em.
const double lean = std::tan(0.34906585);

// The box has y down, and it grows by 0.02 em above, below and to the right. With y -0.7 and
// height 0.7 it becomes y -0.72 and height 0.74, so its bottom lies at 0.02.
void embolden(IDOMGlyph::Data& glyph, bool widens) {
    if (widens) {
        glyph.advance += boldWidth;
        glyph.advanceAdjusted = true;
    }
    glyph.bounds.width += boldWidth;
    glyph.bounds.height += 2 * boldWidth;
    glyph.bounds.y -= boldWidth;
}

// Widens the box to hold the slanted glyph; the advance stays. Upright, what is below the baseline
// moves left and what is above moves right. With y -0.7 and height 0.9 the bottom is at 0.2, so x
// falls by 0.073 and the width grows by 0.328. Sideways, the growth is taken from the top edge
// alone and split evenly between both sides.
void italicise(IDOMGlyph::Data& glyph, bool sideways) {
    Rect& box = glyph.bounds;
    double left;
    if (sideways) {
        double lengthened = -box.y * lean;
        box.width += lengthened;
        left = lengthened / 2;
    } else {
        left = (box.y + box.height) * lean;
        box.width += left - box.y * lean;
    }
    box.x -= left;
}

} // namespace

CEDLVector<IDOMGlyph::Data> CFontLibrary::flatten(const IDOMGlyphs::Data& run, const CPlainGlyphs* plain, bool strict) {
    shared_ptr<CFace> face = getFace(run.font, run.fontFaceIndex);
    shared_ptr<CFace> namingFace;
    // The second face is fetched only when an entry lacks its glyph index, so most runs with
    // indices never need the complete font.
    const auto getNamingFace = [&]() -> CFace& {
        if (!namingFace)
            namingFace = getFace(run.font, run.fontFaceIndex, eForNames);
        return *namingFace;
    };
    // Odd levels run from right to left, as in the Unicode bidirectional algorithm.
    bool rightToLeft = run.bidiLevel & 1;
    bool italic = run.styleSimulations & IDOMGlyphs::eStyleItalic, bold = run.styleSimulations & IDOMGlyphs::eStyleBold;

    // Letters come again and again, and all threads share the face's lock.
    std::array<std::optional<IDOMGlyph::Data>, 32> measured;
    // Each index has one slot, its remainder by 32, so glyphs 5 and 37 displace each other. The
    // reference holds only until the slot is filled again.
    const auto measure = [&](uint16_t index) -> const IDOMGlyph::Data& {
        std::optional<IDOMGlyph::Data>& known = measured[index % measured.size()];
        if (!known || known->glyphIndex != index)
            known = face->getGlyphMetrics(index, run.sideways);
        return *known;
    };

    CEDLVector<IDOMGlyph::Data> result;
    auto add = [&](const CIndicesGlyph& entry, const CEDLU32String& text, bool hasText) {
        // Without an index the glyph must come from a character, so one of them is needed.
        if (!entry.index && !hasText)
            throwError(errInvalidGlyphs);
        uint16_t index = entry.index ? *entry.index : getNamingFace().getGlyphForUnicode(text[0]);
        // Indices run from 0 to count - 1. A face that reports no glyphs is not checked.
        if (const uint32_t count = strict ? face->getNumGlyphs() : 0; count && index >= count)
            throwError(errFontProcessing);
        // The record is a copy, so the changes below don't reach the measured metrics.
        IDOMGlyph::Data& glyph = result.emplace_back(measure(index));
        // The font's own advance is kept before entry and styles change it, as the mirroring below
        // needs it.
        double nominal = glyph.advance;
        glyph.characters = text;
        if (entry.advance) {
            // Entries are in hundredths of an em: 60 becomes 0.6.
            glyph.advance = *entry.advance / 100;
            glyph.advanceAdjusted = true;
        }
        glyph.uOffset += entry.uOffset.value_or(0) / 100;
        glyph.vOffset += entry.vOffset.value_or(0) / 100;
        // An advance given by the run stays as it is; bold widens only the font's own. Bold comes
        // before italics, so that the lean covers the added height.
        if (bold)
            embolden(glyph, !entry.advance);
        if (italic)
            italicise(glyph, run.sideways);
        // The pen moves left and the glyph ends where the pen stood, less its offset. With nominal
        // advance 0.5, given advance 0.6 and offset 0.1, uOffset becomes -0.6 and the advance
        // -0.6: the glyph fills -0.6 to -0.1.
        if (rightToLeft) {
            glyph.uOffset = -glyph.uOffset - nominal;
            glyph.vOffset -= glyph.yAdvance;
            glyph.advance = -glyph.advance;
            glyph.yAdvance = -glyph.yAdvance;
            glyph.nominalAdvance = -glyph.nominalAdvance;
            glyph.advanceAdjusted = true;
        }
    };
    if (plain) {
        result.setCapacity(plain->glyphs.size());
        size_t read = 0;
        for (const CPlainGlyphs::Glyph& glyph : plain->glyphs) {
            // Each glyph takes the next characters of the text, as many as it counts, so the
            // glyphs must be in text order.
            add({glyph.index, glyph.advance, {}, {}}, plain->text.substr(read, glyph.characters), true);
            read += glyph.characters;
        }
        return result;
    }
    const auto clusters = IGlyphsClusters::create(run.unicodeString, run.indices, true);
    result.setCapacity(clusters->getCount());
    uint32_t unitsRead = 0;
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        const CGlyphsCluster& cluster = clusters->getCluster(i);
        if (strict && !run.unicodeString.empty() && !cluster.glyphs.empty() && unitsRead > run.unicodeString.size())
            throwError(errInvalidGlyphs); // There are more entries than text.
        unitsRead += std::max(cluster.countUnits(), 1u);
        uint32_t glyphs = cluster.glyphs.size();
        const CEDLU32String& text = cluster.codePoints;
        // A character without an entry gets its glyph from the font. A single glyph for several
        // characters, such as a ligature, carries them all but must bring its own index.
        if (glyphs == 0 && text.size() == 1)
            add({}, text, true);
        // Of several glyphs none stands for the text by itself.
        for (const CIndicesGlyph& glyph : cluster.glyphs)
            add(glyph, glyphs == 1 ? text : CEDLU32String(), glyphs == 1 && text.size() == 1);
    }
    return result;
}

Rect CFontLibrary::getGlyphsBounds(const IDOMGlyphs::Data& run, CEDLVector<IDOMGlyph::Data>* glyphs,
                                   const CPlainGlyphs* plain) {
    double size = run.fontRenderingEmSize;
    Point pen{run.originX, run.originY};
    Rect bounds = emptyRect;
    CEDLVector<IDOMGlyph::Data> flattened = makeFlattenedGlyphs(run, plain);
    for (const IDOMGlyph::Data& glyph : flattened) {
        const Rect& box = glyph.bounds;
        // The box has y down but vOffset points up, hence the minus. At size 20 and origin y 200,
        // a box y of -0.7 with vOffset 0.1 gives 184.
        uniteRect(bounds, {(box.x + glyph.uOffset) * size + pen.x, (box.y - glyph.vOffset) * size + pen.y,
                           box.width * size, box.height * size});
        // The advance is negative in runs from right to left, so the same sum moves the pen left.
        pen.x += size * glyph.advance;
    }
    if (glyphs)
        *glyphs = std::move(flattened);
    return bounds;
}

void CFontLibrary::validateGlyphs(const IDOMGlyphs::Data& run) {
    if (!run.font)
        throwError(errInvalidGlyphs);
    // The records are dropped; the call matters for what it throws. It reads the run's own
    // strings, with the strict checks on.
    flatten(run, nullptr, true);
}

shared_ptr<IFontLibrary> IFontLibrary::create(IEDLClassFactory* factory) {
    if (!factory)
        throwExplained(errBadArguments, "DIZ::createFontLibrary", "Could not set factory!");
    auto library = dynamicCast<IFontLibrary>(factory->getSingleton(classID));
    if (!library)
        throwError(errUndefined);
    return library;
}

void registerFontLibrary(IEDLClassFactory& factory) {
    factory.registerCreateFunction(IFontLibrary::classID,
                                   [](CClassParams*, IEDLClassFactory* owner) -> shared_ptr<IEDLObject> {
                                       // The raw pointer becomes a counted one on return, after
                                       // the factory has been set.
                                       auto* library = new CRCObjectSingle<CFontLibrary>;
                                       library->setClassFactory(owner);
                                       return library;
                                   });
    factory.registerSingleton(IFontLibrary::classID);
}

} // namespace DIZ
