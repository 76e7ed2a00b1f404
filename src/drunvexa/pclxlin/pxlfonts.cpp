/*
 * Supplies the fonts for text: built-in faces, a line printer bitmap font, fonts that the job
 * downloads, and emboldened ones made from another font. Downloads and removals are recorded with
 * their sequence number, and a lookup picks the font that a name stood for at a given number, so a
 * replay sees what the scan saw. Such a lookup also marks the font as in use. At the end of a page
 * completeAllFonts() completes the marked fonts, and releaseGlyphs() later rewinds those that are
 * still marked. Built-in fonts and symbol sets are made on first use and kept.
 */
#include "drunvexa/pclxlin/pxlfonts.h"

#include "drunvexa/pclxlin/pxlboldfont.h"
#include "drunvexa/pclxlin/pxlsoftfont.h"

#include "drunvexa/pclfonts/builtinfonts.h"
#include "drunvexa/pclfonts/lineprinter.h"

#include "controller/attempt.h"
#include "dom/resources/domfontopentype.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPxlBuiltInFont : public IPxlFont {
public:
    CPxlBuiltInFont(IEDLClassFactory* factory, const CBuiltInFontRow& row) : m_face(factory, row) {}

    // Whatever other set the row names, the font takes Unicode codes unless it is a symbol font.
    int32_t getSymbolSet() const override {
        return m_face.getRow().symbolSet == symbolSetSymbol ? symbolSetSymbol : symbolSetUnicode;
    }
    std::optional<CPxlGlyph> mapCharacter(uint16_t code, bool) override {
        // Index 0 means that the face lacks the character. The space's glyph then takes its place,
        // and if that is missing too, the character only takes up its room. A symbol font does
        // this without a report.
        const bool isMissing = m_face.findGlyph(code).index == 0;
        if (isMissing && getSymbolSet() == symbolSetUnicode)
            reportMissingCharacter(code);
        const CBuiltInFace::CGlyph& glyph = m_face.findGlyph(isMissing ? ' ' : code);
        return glyph.index ? std::optional(CPxlGlyph{glyph.index, glyph.character}) : std::nullopt;
    }
    shared_ptr<IDOMFont> getDOMFont() override { return m_face.getDOMFont(); }

private:
    CBuiltInFace m_face;
};

class CPxlLinePrinterFont : public IPxlFont {
public:
    explicit CPxlLinePrinterFont(const shared_ptr<IDrunVexa>& root) : m_glyphs(root) {
        addLinePrinterGlyphs(root.get(), m_glyphs, 1);
    }

    int32_t getSymbolSet() const override { return symbolSetUnicode; }
    std::optional<double> getResolution() const override { return linePrinterResolution; }
    std::optional<CPxlGlyph> mapCharacter(uint16_t code, bool) override {
        // The glyphs are numbered by their character codes. A missing one becomes the default
        // glyph, which has index 0 and stands for a space.
        if (m_glyphs.findGlyph(code))
            return CPxlGlyph{code, code};
        reportMissingCharacter(code);
        return CPxlGlyph{};
    }
    shared_ptr<IDOMFont> getDOMFont() override { return m_glyphs.getDOMFont(); }

private:
    CType3Builder m_glyphs;
};

// The symbol set in the name plays no part.
constexpr std::string_view linePrinterNames[] = {"Line Printer  0N", "Line Printer 10U", "Line Printer 11U",
                                                 "Line Printer 12U", "Line Printer  1U", "Line Printer  2N",
                                                 "Line Printer  5N", "Line Printer  8U"};

} // namespace

CPxlFontStore::CPxlFontStore(const shared_ptr<IDrunVexa>& root) : m_root(root) {}
CPxlFontStore::~CPxlFontStore() = default;

void CPxlFontStore::addFont(int64_t sequence, const CEDLString& name, std::span<const uint8_t> header) {
    std::unique_ptr<CPxlSoftFont> font;
    // The name stays marked as damaged even if a good font of the same name follows.
    if (!attempt([&] { font = CPxlSoftFont::create(m_root, name, header, sequence); }))
        m_damaged.insert(name);
    if (font)
        m_downloaded[name].push_back(std::move(font));
    // The number is recorded even if no font came of it. Otherwise isNew() would be true again in
    // a replay, which would then add the font a second time.
    m_lastRecorded = sequence;
}

void CPxlFontStore::addCharacter(int64_t sequence, CPxlSoftFont& font, int64_t code, std::vector<uint8_t> data) {
    // A character that can't be read is still noted under its number and code, as a damaged one.
    if (!attempt([&] { font.addCharacter(sequence, code, std::move(data)); }))
        font.addDamagedCharacter(sequence, code);
    m_lastRecorded = sequence;
}

void CPxlFontStore::removeFont(int64_t sequence, CPxlSoftFont& font) {
    font.remove(sequence);
    m_lastRecorded = sequence;
}

CPxlSoftFont* CPxlFontStore::findDownloadedFont(const CEDLString& name, int64_t sequence) {
    const auto fonts = m_downloaded.find(name);
    if (fonts == m_downloaded.end())
        return nullptr;
    // Fonts of one name are removed in the order in which they came.
    const auto first = std::ranges::partition_point(
        fonts->second, [sequence](const auto& font) { return font->isRemovedAt(sequence); });
    // If one font came at 3 and was removed at 7, and the next came at 9, then 5 finds the first,
    // 8 finds none, and 10 finds the second. A font that comes while an older one of its name is
    // still there stays hidden until that one is removed.
    if (first == fonts->second.end() || (*first)->getFirstSequence() > sequence)
        return nullptr;
    // Any lookup marks the font, even one that only adds characters to it. The pointer stays valid
    // because a removed font is kept in m_downloaded.
    m_inUse.emplace((*first)->getFirstSequence(), first->get());
    return first->get();
}

IPxlFont* CPxlFontStore::findBuiltInFont(const CEDLString& name) {
    const bool isLinePrinter = std::ranges::find(linePrinterNames, name) != std::end(linePrinterNames);
    // All the line printer names share one font, which is kept under the first of them.
    const CEDLString key = isLinePrinter ? CEDLString(linePrinterNames[0]) : name;
    if (const auto known = m_builtIn.find(key); known != m_builtIn.end())
        return known->second.get();
    std::unique_ptr<IPxlFont> font;
    if (isLinePrinter)
        font = std::make_unique<CPxlLinePrinterFont>(m_root);
    else if (const CBuiltInFontRow* row = findBuiltInFontRow(name))
        font = std::make_unique<CPxlBuiltInFont>(m_root.get(), *row);
    else
        return nullptr;
    return m_builtIn.emplace(key, std::move(font)).first->second.get();
}

const shared_ptr<IBuiltInSymbolSet>& CPxlFontStore::getSymbolSet(int32_t value) {
    shared_ptr<IBuiltInSymbolSet>& set = m_symbolSets[value];
    if (!set)
        set = IBuiltInSymbolSet::find(value);
    if (!set)
        set = IBuiltInSymbolSet::create(symbolSetUnicode);
    return set;
}

IPxlFont& CPxlFontStore::getEmboldenedFont(IPxlFont& font, double charSize, double boldValue) {
    constexpr size_t mostKept = 64;
    font.getDOMFont(); // Only a font that has been asked for can be completed.
    font.complete();
    for (const auto& emboldened : m_emboldened) {
        if (emboldened->isMadeFrom(font, charSize, boldValue))
            return *emboldened;
    }
    // With 64 fonts kept, the one that was made first goes, however recently it was used.
    if (m_emboldened.size() == mostKept)
        m_emboldened.erase(m_emboldened.begin());
    return *m_emboldened.emplace_back(std::make_unique<CPxlEmboldenedFont>(m_root, font, charSize, boldValue));
}

void CPxlFontStore::completeAllFonts(int64_t sequence) {
    // A font that was removed during the page is completed as well, since text before the removal
    // may have used it. It is then rewound and loses its mark, while the others keep theirs for
    // the next page.
    std::erase_if(m_inUse, [sequence](const auto& entry) {
        CPxlSoftFont& font = *entry.second;
        font.complete();
        const bool isRemoved = font.isRemovedAt(sequence);
        if (isRemoved)
            font.rewind();
        return isRemoved;
    });
    for (const auto& font : m_emboldened)
        font->complete();
}

void CPxlFontStore::releaseGlyphs() {
    // The marks are cleared along with the glyphs; the next lookup of a font sets its mark again.
    for (const auto& [sequence, font] : std::exchange(m_inUse, {}))
        font->rewind();
    // Emboldened fonts are dropped whole, as they can be made again from their base fonts.
    m_emboldened.clear();
}

} // namespace DrunVexa
