/*
 * Answers each font request of a job from two stores, the fixed internal faces and the soft fonts,
 * with user symbol sets laid over the built-in ones. A request by characteristics goes through a
 * cache to matchFont; a request by key looks up the soft fonts directly. The cached results depend
 * on both stores, so adding or deleting a font or a set clears the cache. m_bitmapBytes must
 * follow each change to a soft font, as it decides whether further characters are accepted.
 */
#include "drunvexa/pcl5in/fonts/fontregistry.h"

#include "drunvexa/idrunvexa.h"
#include "drunvexa/pcl5in/fonts/faces.h"
#include "drunvexa/pclfonts/softfontlosses.h"

#include "controller/attempt.h"
#include "controller/losses.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

constexpr CLossKind lostSymbolSet{"downloaded symbol set is damaged and was left out",
                                  "downloaded symbol sets are damaged and were left out"};

template<class F> void tryDownload(CLossKind loss, F&& download) {
    if (!attempt(download))
        reportLoss(loss);
}

// Applies the operation to a map of entries that are permanent or not, and gives those that it has taken out.
template<class Key, class Entry>
std::vector<Entry> controlResources(std::map<Key, Entry>& entries, eResourceControl operation, const Key& key) {
    std::vector<Entry> deleted;
    if (operation == eResourceControl::deleteAll || operation == eResourceControl::deleteTemporary) {
        std::erase_if(entries, [&](const auto& pair) {
            const bool goes = operation == eResourceControl::deleteAll || !pair.second.permanent;
            // The entry is copied out before the predicate returns, because erase_if destroys what
            // it removes.
            if (goes)
                deleted.push_back(pair.second);
            return goes;
        });
    } else if (const auto found = entries.find(key); found != entries.end()) {
        // The operations that only change permanence return nothing, so callers can take an empty
        // result to mean that no selection is affected.
        if (operation == eResourceControl::deleteOne)
            deleted.push_back(entries.extract(found).mapped());
        else
            found->second.permanent = operation == eResourceControl::makePermanent;
    }
    return deleted;
}

FontInfo sizeByCharacteristics(const CPcl5Font& font, const FontCharacteristics& wanted) {
    const Pcl5FaceInfo& face = font.face->getInfo();
    double size = wanted.height;
    // The pitch decides the size of a fixed-pitch face, whatever height was wanted. With a width
    // of 0.6 and 10 characters an inch, it is 72 / (0.6 * 10) = 12 points, and the advance is 7.2
    // points.
    if (face.fixedPitch)
        size = 72 / (face.width * wanted.pitch);
    return {font, size, face.width * size, font.symbolSet ? font.symbolSet->getType() : face.symbolSetType};
}

// A bitmap has one size, and a fixed-pitch face takes its size from the pitch. A proportional face
// uses the wanted height, unless heightFromPitch is still set from an earlier font: then it keeps
// that font's size.
double getSizeById(FontCriteria& criteria, const Pcl5FaceInfo& face) {
    if (face.isBitmap()) {
        criteria.heightFromPitch = false;
        return face.bitmapHeight;
    }
    double size = criteria.heightFromPitch ? criteria.fontInfo.size : criteria.wanted.height;
    if (face.fixedPitch) {
        criteria.heightFromPitch = true;
        size = 72 / (face.width * criteria.wanted.pitch);
    }
    // Sizes go in quarter points. At width 0.6 and pitch 16.67 the size is about 7.2, which
    // becomes 29 / 4 = 7.25. Both limits are whole quarters, so rounding can't leave the range.
    return std::round(std::clamp(size, smallestFontSize, largestFontSize) * 4) / 4;
}

void takeCharacteristics(FontCharacteristics& wanted, const Pcl5FaceInfo& face, int32_t symbolSet) {
    wanted.symbolSet = symbolSet;
    wanted.proportional = !face.fixedPitch;
    wanted.style = face.style;
    wanted.strokeWeight = face.strokeWeight;
    wanted.typeface = face.typeface;
    // A scalable face leaves the wanted height and pitch alone. A bitmap of 12 points and width
    // 0.6 imposes its own: height 12 and pitch 72 / (0.6 * 12) = 10.
    if (face.isBitmap())
        wanted.height = face.bitmapHeight;
    if (face.isBitmap() && face.fixedPitch)
        wanted.pitch = 72 / (face.width * face.bitmapHeight);
}

} // namespace

CPcl5FontRegistry::CPcl5FontRegistry(const shared_ptr<IDrunVexa>& root, eCourier courier)
    : m_root(root), m_internalFaces(createInternalFaces(root, courier)) {}

CPcl5FontRegistry::~CPcl5FontRegistry() = default;

// Returns null for a value that names no symbol set.
SymbolSetPtr CPcl5FontRegistry::findSymbolSet(int32_t value) const {
    // A user's set hides a built-in one with the same value until it is deleted.
    const auto own = m_userSymbolSets.find(value);
    return own != m_userSymbolSets.end() ? own->second.set : IPcl5SymbolSet::findBuiltIn(value);
}

// Takes its argument by value, since the fallback replaces the symbol set in it.
CPcl5Font CPcl5FontRegistry::matchFont(FontCharacteristics wanted) const {
    std::vector<const SoftFont*> softFonts;
    for (const auto& [key, font] : m_softFonts)
        softFonts.push_back(&font);
    // The map is in the order of the keys; the serials restore the order in which the fonts were
    // added.
    std::ranges::sort(softFonts, {}, &SoftFont::serial);
    const auto findBest = [&](const SymbolSetPtr& set) {
        CFontMatch match(wanted, set.get());
        for (const SoftFont* font : softFonts)
            match.offer(font->face);
        for (const FacePtr& face : m_internalFaces)
            match.offer(face);
        // A built-in set accepts the best face even if characters are lacking. A user's set or an
        // unknown value needs a face with all of them; otherwise the null result leads to the
        // second search with Roman-8.
        return match.hasAllCharacters() || (set && set->isBuiltIn()) ? match.getBest() : nullptr;
    };

    SymbolSetPtr set = findSymbolSet(wanted.symbolSet);
    FacePtr face = findBest(set);
    int32_t missingSymbolSet = 0;
    if (!face) {
        // The value that was asked for is kept as the missing one, while the font itself is
        // recorded with Roman-8.
        missingSymbolSet = std::exchange(wanted.symbolSet, symbolSetRoman8);
        set = IPcl5SymbolSet::findBuiltIn(symbolSetRoman8);
        face = findBest(set);
    }
    // A bound face brings its own characters, so it gets no set to map codes with.
    return {face, face->getInfo().isBound() ? nullptr : set, wanted.symbolSet, missingSymbolSet};
}

void CPcl5FontRegistry::wantInternalFont(FontCharacteristics& wanted, uint32_t number) const {
    if (number >= m_internalFaces.size())
        return;
    const Pcl5FaceInfo& face = m_internalFaces[number]->getInfo();
    // Symbol fonts have a set of their own; the others take the job's.
    const bool hasOwnSet = face.kind == Pcl5FaceInfo::eKind::builtIn && face.symbolSet != 0;
    takeCharacteristics(wanted, face, hasOwnSet ? face.symbolSet : wanted.symbolSet);
}

void CPcl5FontRegistry::selectFontByAttributes(FontCriteria& criteria) {
    constexpr size_t mostCachedSelections = 4096;
    auto known = m_selectionCache.find(criteria.wanted);
    if (known == m_selectionCache.end()) {
        // The cache is emptied as a whole when full, which costs only repeated matching.
        if (m_selectionCache.size() == mostCachedSelections)
            m_selectionCache.clear();
        const FontInfo selected = sizeByCharacteristics(matchFont(criteria.wanted), criteria.wanted);
        known = m_selectionCache.emplace(criteria.wanted, selected).first;
    }
    criteria.fontInfo = known->second;
    criteria.valid = true;
    criteria.stability = FontCriteria::eStability::byCharacteristics;
}

void CPcl5FontRegistry::selectFontById(FontCriteria& criteria, const FontKey& key) {
    const auto found = m_softFonts.find(key);
    if (found == m_softFonts.end())
        return;
    const Pcl5FaceInfo& face = found->second.face->getInfo();
    // Bound fonts and copies of built-in ones keep the set they came with; other downloads take
    // the wanted one.
    const bool hasOwnSet = face.isBound() || face.kind == Pcl5FaceInfo::eKind::builtInCopy;
    CPcl5Font font{found->second.face, nullptr, hasOwnSet ? face.symbolSet : criteria.wanted.symbolSet};
    if (!face.isBound())
        font.symbolSet = findSymbolSet(font.symbolSetValue);
    // Roman-8 maps the codes here, but unlike in matchFont, symbolSetValue keeps the number that
    // was asked for.
    if (!face.isBound() && !font.symbolSet) {
        font.symbolSet = IPcl5SymbolSet::findBuiltIn(symbolSetRoman8);
        font.missingSymbolSet = font.symbolSetValue;
    }

    if (!key.isString())
        takeCharacteristics(criteria.wanted, face, font.symbolSetValue);
    // This must come before fontInfo is replaced, because the size may be taken from the previous
    // font.
    const double size = getSizeById(criteria, face);
    criteria.fontInfo = {font, size, size * face.width,
                         font.symbolSet ? font.symbolSet->getType() : eSymbolSetType::pc8};
    criteria.valid = true;
    criteria.stability = FontCriteria::eStability::byId;
}

// The key should be free by now: the bytes of a font that is replaced here would stay in the sum.
// The downloads therefore delete first.
void CPcl5FontRegistry::addSoftFont(const FontKey& key, const FacePtr& face, bool permanent) {
    if (m_changeCallback)
        m_changeCallback(nullptr);
    m_selectionCache.clear();
    m_bitmapBytes += face->getBitmapBytes();
    m_softFonts.insert_or_assign(key, SoftFont{face, m_nextSerial++, permanent});
}

void CPcl5FontRegistry::downloadFontHeader(const FontKey& key, ByteSpan header) {
    // The old font goes even if the new header turns out to be damaged, which leaves the key
    // without a font.
    fontControl(eResourceControl::deleteOne, key);
    FacePtr face;
    tryDownload(lostSoftFont, [&] { face = createSoftFace(m_root, header); });
    if (face)
        addSoftFont(key, face, false);
}

void CPcl5FontRegistry::copyFontAsSoftFont(const CPcl5Font& font, const FontKey& key) {
    // The copy is made before the deletion, as the key may be that of the very font being copied.
    const FacePtr copy = font.face->createSoftCopy(font.symbolSetValue);
    fontControl(eResourceControl::deleteOne, key);
    addSoftFont(key, copy, false);
}

void CPcl5FontRegistry::downloadCharacter(const FontKey& key, uint16_t code, ByteSpan data) {
    // A few compressed bytes can describe a large bitmap.
    constexpr size_t mostBitmapBytes = 256 << 20;
    const auto found = m_softFonts.find(key);
    if (found == m_softFonts.end())
        return;
    IPcl5UnderlyingFont& face = *found->second.face;
    const size_t bytesBefore = face.getBitmapBytes();
    tryDownload(lostSoftCharacter, [&] {
        // The sum so far is tested, not the size of the new character, so the one that crosses the
        // limit is still taken and later ones are refused.
        if (m_bitmapBytes > mostBitmapBytes)
            refuseDownload();
        face.downloadCharacter(code, data);
    });
    // This also runs after a failed download. If the character replaced a larger one, the unsigned
    // difference wraps, and the addition wraps back to the right sum.
    m_bitmapBytes += face.getBitmapBytes() - bytesBefore;
}

void CPcl5FontRegistry::deleteCharacter(const FontKey& key, uint16_t code) {
    const auto found = m_softFonts.find(key);
    if (found == m_softFonts.end())
        return;
    m_bitmapBytes -= found->second.face->getBitmapBytes();
    found->second.face->deleteCharacter(code);
    m_bitmapBytes += found->second.face->getBitmapBytes();
}

void CPcl5FontRegistry::fontControl(eResourceControl operation, const FontKey& key) {
    // The returned copies keep the faces alive here, although the map has already lost all of them
    // when the first callback runs.
    for (const SoftFont& font : controlResources(m_softFonts, operation, key)) {
        font.face->completeDOMFont(); // the open page may have used it
        m_bitmapBytes -= font.face->getBitmapBytes();
        // The cache is cleared before the callback, so that a selection made from there can't find
        // the deleted face.
        m_selectionCache.clear();
        if (m_changeCallback)
            m_changeCallback(font.face.get());
    }
}

void CPcl5FontRegistry::defineSymbolSet(int32_t value, ByteSpan definition) {
    m_userSymbolSets.erase(value);
    m_selectionCache.clear();
    // The right side is evaluated first, so a definition that throws leaves no empty entry. The
    // value then means the built-in set again, if there is one.
    tryDownload(lostSymbolSet, [&] { m_userSymbolSets[value] = {IPcl5SymbolSet::createFromDefinition(definition)}; });
}

void CPcl5FontRegistry::symbolSetControl(eResourceControl operation, int32_t value) {
    if (!controlResources(m_userSymbolSets, operation, value).empty())
        m_selectionCache.clear();
}

void CPcl5FontRegistry::completeDOMFonts() {
    for (const auto& [key, font] : m_softFonts)
        font.face->completeDOMFont();
    for (const FacePtr& face : m_internalFaces)
        face->completeDOMFont();
}

PermanentFonts CPcl5FontRegistry::getPermanentFonts() const {
    PermanentFonts fonts;
    // Fonts are cloned because later downloads to this job would change them; the symbol sets are
    // shared.
    for (const auto& [key, font] : m_softFonts)
        if (font.permanent)
            fonts.faces.emplace(key, font.face->clone());
    for (const auto& [value, entry] : m_userSymbolSets)
        if (entry.permanent)
            fonts.symbolSets.emplace(value, entry.set);
    return fonts;
}

void CPcl5FontRegistry::restorePermanentFonts(const PermanentFonts& fonts) {
    for (const auto& [value, set] : fonts.symbolSets)
        m_userSymbolSets[value] = {set, true};
    // The fonts get new serials in the order of their keys, so their former order of age isn't
    // kept.
    for (const auto& [key, face] : fonts.faces)
        addSoftFont(key, face->clone(), true);
    // This is needed when only symbol sets were restored, since addSoftFont wasn't called then.
    m_selectionCache.clear();
}

} // namespace DrunVexa::pcl5
