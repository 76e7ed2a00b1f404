/*
 * Collects which glyphs are asked for, and later fills the font objects that were handed out for
 * them. Requests mark glyphs in the open subset, and freezing cuts that subset from the whole
 * font. The whole font comes from the model while there is one, and from the written font after
 * `retire`. The files of a retired font may be released only when no subset has to be cut from
 * them any more.
 */
#include "transforms/fonts/resultfont.h"

#include "common/libfont/fontlibrary.h"
#include "controller/attempt.h"
#include "controller/streams/edlstream.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Smaller fonts aren't worth it.
constexpr uint16_t fewestGlyphsToSubset = 50;

std::optional<int64_t> findLength(IDOMFont& font) {
    const auto stream = dynamicCast<IRAInputStream>(font.getStream());
    if (!stream)
        return std::nullopt;
    stream->open();
    const int64_t length = stream->getLength();
    stream->close();
    return length;
}

// A subset has to save an eleventh.
bool savesTooLittle(IDOMFont& subset, IDOMFont& whole) {
    // If either length is unknown, the subset is kept. Otherwise a whole font of 110 bytes and a
    // subset of 100 are just enough (1100 against 1100), while 109 bytes against 100 are too
    // little.
    const std::optional<int64_t> subsetLength = findLength(subset), wholeLength = findLength(whole);
    return subsetLength && wholeLength && *wholeLength * 10 < *subsetLength * 11;
}

} // namespace

CResultFontInfo::CResultFontInfo(const shared_ptr<IDrunVexa>& root, const shared_ptr<COTFFont>& model, bool subset)
    : m_root(root), m_model(model), m_subsetting(subset && model->countNonEmptyGlyphs() >= fewestGlyphsToSubset) {}

uint16_t CResultFontInfo::getGlyphForCode(char32_t code) const {
    return m_model ? m_model->getGlyphForCode(code)
                   : IFontLibrary::create(m_root.get())->getGlyphForUnicode(m_written, 0, code);
}

// Everything that is needed later has to be taken from the model before it is reset, and the glyph
// count and the font only after it is finalised.
void CResultFontInfo::retire() {
    m_model->finalise();
    m_writtenGlyphs = m_model->getNumGlyphs();
    m_written = m_model->getFontStream();
    m_source = m_model->getSourceFont();
    m_model.reset();
    // With subsetting, `freeze` still has to read the written font, so the release waits for
    // `finalise`.
    if (!m_subsetting)
        releaseFiles();
}

void CResultFontInfo::releaseFiles() {
    m_source->releaseFile();
    m_written->releaseFile();
}

shared_ptr<IDOMFontOpenType> CResultFontInfo::getWholeFont() const {
    return m_model ? m_model->getFontStream() : m_written;
}

uint16_t CResultFontInfo::countGlyphs() const { return m_model ? m_model->getNumGlyphs() : m_writtenGlyphs; }

bool CResultFontInfo::canShow(const CFontSubset& subset, std::span<const CNeededGlyph> glyphs) const {
    if (!subset.frozen)
        return true;
    // The glyph set keeps its size from the time of freezing, while the font may have grown since.
    // In a set of 300, glyph 310 counts as absent instead of being read past the end.
    const auto has = [&](const CNeededGlyph& needed) {
        return needed.glyph < subset.glyphs.size() && subset.glyphs[needed.glyph];
    };
    if (!std::ranges::all_of(glyphs, has))
        return false;
    // A character may have come with a font that was merged in after the subset was frozen.
    const shared_ptr<IFontLibrary> library = IFontLibrary::create(m_root.get());
    return std::ranges::all_of(glyphs, [&](const CNeededGlyph& needed) {
        return !needed.character || library->getGlyphForUnicode(subset.font, 0, *needed.character) == needed.glyph;
    });
}

shared_ptr<IDOMFontOpenType> CResultFontInfo::getSubsetFont(std::span<const CNeededGlyph> glyphs) {
    if (!m_subsetting)
        return getWholeFont();
    // Frozen subsets come first in the list and are reused if they fit. An open one accepts
    // everything, so a new one is added only when all are frozen and none fits.
    auto subset = std::ranges::find_if(m_subsets, [&](const CFontSubset& s) { return canShow(s, glyphs); });
    if (subset == m_subsets.end()) {
        IDOMFontOpenType::Data data;
        data.embedded = true;
        data.typeCode = getWholeFont()->getFontTypeCode();
        subset = m_subsets.insert(subset, {{}, IDOMFontOpenType::createFromData(m_root.get(), data)});
    }
    if (!subset->frozen) {
        // The font may have gained glyphs since the last request, so the set grows with it. An
        // index beyond the font's count makes `at` throw.
        subset->glyphs.resize(countGlyphs());
        for (const CNeededGlyph& needed : glyphs)
            subset->glyphs.at(needed.glyph) = true;
    }
    return subset->font;
}

void CResultFontInfo::freeze(CFontSubset& subset) {
    const shared_ptr<IDOMFontOpenType> whole = getWholeFont();
    shared_ptr<IDOMFontOpenType> chosen = attempt([&] {
        const shared_ptr<COTFFont> model = COTFFont::create(m_root, whole);
        // The font has .notdef anyway, and other glyphs for the sake of those that were asked for. Later runs needn't
        // be split to get them.
        subset.glyphs.resize(model->getNumGlyphs());
        subset.glyphs.at(0) = true;
        model->addDependentGlyphs(subset.glyphs);
        model->subsetGlyphs(subset.glyphs);
        model->finalise();
        return model->getFontStream();
    });
    // With the whole font in its place, the subset counts as having every glyph, so that later
    // runs find it instead of opening another.
    if (!chosen || savesTooLittle(*chosen, *whole)) {
        chosen = whole;
        subset.glyphs.assign(countGlyphs(), true);
    }
    // Runs already hold this font object, so it is filled in place and not exchanged.
    subset.font->setFontSource(chosen->getFontSource());
    subset.font->setCIDMap(chosen->getCIDMap());
    subset.frozen = true;
}

void CResultFontInfo::finalise() {
    if (m_model)
        m_model->finalise();
    if (!m_subsets.empty() && !m_subsets.back().frozen)
        freeze(m_subsets.back());
    // This comes after the freezing, which reads the written font.
    if (!m_model)
        releaseFiles();
}

} // namespace DrunVexa
