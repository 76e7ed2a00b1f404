#include "transforms/fonts/fontprocessor.h"

#include "transforms/fonts/resultfont.h"
#include "transforms/framework/transformcommon.h"

#include "common/libfont/fontlibrary.h"
#include "controller/attempt.h"
#include "controller/values/edlhash.h"
#include "dom/nodes/domcharpathgroup.h"

#include <algorithm>
#include <deque>
#include <ranges>
#include <set>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr uint16_t fsTypeNoSubsetting = 0x100;

// What became of a font that runs came with.
struct CSourceFontInfo {
    std::shared_ptr<CResultFontInfo> result; // null: the font is left alone
    uint16_t glyphCount = 0;
    COTFFont::CGlyphMap remap; // to the result's glyphs; empty for the font that the result began with
};

// Readers find a phrase where it stays in one font. Ideographs and glyphs without text don't stay with their
// neighbours, or else each new one would bring its line with it.
bool standsAlone(const CGlyphsCluster& cluster) {
    return cluster.codePoints.empty() || std::ranges::any_of(cluster.codePoints, isIdeographic);
}

class CFontProcessorDeferred : public CRunSplitter<IFontProcessorDeferredTransform> {
public:
    CFontProcessorDeferred(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CRunSplitter(root, abort, {.type3Fonts = true}), m_library(IFontLibrary::create(getFactory())) {}

    void setSubsetFonts(bool subset) override { change(m_subset, subset); }
    bool getSubsetFonts() const override { return m_subset; }
    void setMergeFonts(bool merge) override { change(m_merge, merge); }
    bool getMergeFonts() const override { return m_merge; }
    void setIgnoreNonEmbeddableFonts(bool ignore) override { change(m_ignoreNonEmbeddable, ignore); }
    void setIgnoreRestrictedFonts(bool ignore) override { change(m_ignoreRestricted, ignore); }
    void setIgnoredFonts(const std::vector<CEDLString>& names) override { change(m_ignoredNames, names); }

    void finaliseFonts() override {
        std::lock_guard lock(m_lock);
        while (!m_unfinished.empty()) {
            (*m_unfinished.begin())->finalise();
            m_unfinished.erase(m_unfinished.begin());
        }
    }

    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override;

private:
    // The clusters of a run as the result font numbers their glyphs, and the font of each.
    struct CRemappedRun {
        shared_ptr<IGlyphsClusters> clusters;
        bool renumbered = false;
        std::vector<Font> fonts; // none: the run stays as it is
    };

    template<class T> void change(T& setting, const T& value) {
        if (setting == value)
            return;
        // Runs may hold fonts that still wait for their data.
        finaliseFonts();
        setting = value;
        m_sources.clear();
        m_results.clear();
        m_kinds.clear();
        settingsChanged();
    }

    bool isIgnored(const CFontFace& face) const;
    CSourceFontInfo addSourceFontLocked(const CFontFace& face);
    void retireOldestLocked(uint64_t kind);
    CRemappedRun remapClusters(const IDOMGlyphs& run);

    const shared_ptr<IFontLibrary> m_library;
    bool m_subset = true, m_merge = true;
    bool m_ignoreNonEmbeddable = false, m_ignoreRestricted = false;
    std::vector<CEDLString> m_ignoredNames;

    std::mutex m_lock; // for what follows, and the result fonts themselves
    std::map<uint64_t, CSourceFontInfo> m_sources;
    // These fonts may still take in others. The key is a hash of what they must have in common.
    std::map<uint64_t, std::deque<std::shared_ptr<CResultFontInfo>>> m_results;
    std::deque<uint64_t> m_kinds; // These are the keys of all fonts in m_results, of which the oldest comes first.
    std::set<std::shared_ptr<CResultFontInfo>> m_unfinished; // used or retired since finaliseFonts
};

bool CFontProcessorDeferred::isIgnored(const CFontFace& face) const {
    IDOMFontOpenType& font = *face.font;
    // The substitutes for two missing fonts are equal, but each has the widths of its own.
    return ((m_ignoreNonEmbeddable || (face.isOfDocument() && !m_subset)) && !font.isEmbedded()) ||
           (m_ignoreRestricted && font.isEmbeddingRestricted(face.index)) ||
           (!m_ignoredNames.empty() &&
            std::ranges::count(m_ignoredNames, font.getPostScriptName(getFactory(), face.index)) > 0) ||
           (!m_merge && (!m_subset || font.getFsType(face.index) & fsTypeNoSubsetting));
}

CSourceFontInfo CFontProcessorDeferred::addSourceFontLocked(const CFontFace& face) {
    const shared_ptr<COTFFont> model = attempt([&]() -> shared_ptr<COTFFont> {
        // The library has to read the font as well, to tell the glyphs of its characters.
        if (isIgnored(face) || m_library->getNumGlyphs(face.font, face.index) == 0)
            return nullptr;
        return face.load(getRoot());
    });
    CSourceFontInfo source;
    if (!model)
        return source;
    source.glyphCount = model->getNumGlyphs();
    uint64_t kind = model->getCompatibilityHash();
    // What may not be embedded must neither slip into another font nor keep that one out.
    hashValue(face.font->isEmbeddingRestricted(face.index), kind);
    std::deque<std::shared_ptr<CResultFontInfo>>& candidates = m_results[kind];
    for (const std::shared_ptr<CResultFontInfo>& candidate : candidates | std::views::reverse)
        if (m_merge && candidate->getModel().fontsAreCompatible(*model)) {
            candidate->getModel().mergeFont(*model, source.remap);
            source.result = candidate;
            return source;
        }
    source.result = candidates.emplace_back(std::make_shared<CResultFontInfo>(getRoot(), model, m_subset));
    m_kinds.push_back(kind);
    // A printer's job may give a font another glyph for each letter that it prints, or a new name on each page, and so
    // bring thousands of fonts.
    constexpr size_t mostCompared = 64, mostKept = 256;
    if (candidates.size() > mostCompared)
        retireOldestLocked(kind);
    else if (m_kinds.size() > mostKept)
        retireOldestLocked(m_kinds.front());
    return source;
}

void CFontProcessorDeferred::retireOldestLocked(uint64_t kind) {
    const auto candidates = m_results.find(kind);
    candidates->second.front()->retire();
    m_unfinished.insert(candidates->second.front());
    candidates->second.pop_front();
    if (candidates->second.empty())
        m_results.erase(candidates);
    m_kinds.erase(std::ranges::find(m_kinds, kind));
}

CFontProcessorDeferred::CRemappedRun CFontProcessorDeferred::remapClusters(const IDOMGlyphs& run) {
    const CFontFace face = CFontFace::of(run);
    const std::optional<uint64_t> key = face.getKey();
    if (!key)
        return {};
    std::lock_guard lock(m_lock);
    auto known = m_sources.find(*key);
    if (known == m_sources.end())
        known = m_sources.emplace(*key, addSourceFontLocked(face)).first;
    const CSourceFontInfo& source = known->second;
    if (!source.result)
        return {};
    m_unfinished.insert(source.result);

    CRemappedRun remapped{getClustersWithEntries(run), false, {}};
    std::vector<CResultFontInfo::CNeededGlyph> phrase;
    const uint32_t count = remapped.clusters->getCount();
    for (uint32_t i = 0; i < count; ++i) {
        CGlyphsCluster& cluster = remapped.clusters->getCluster(i);
        for (CIndicesGlyph& entry : cluster.glyphs) {
            const uint16_t own = face.findGlyph(*m_library, cluster, entry);
            // Its number might mean another glyph after a merge.
            if (own >= source.glyphCount)
                return {};
            const uint16_t glyph = source.remap.empty() ? own : source.remap.at(own);
            CResultFontInfo::CNeededGlyph& needed = phrase.emplace_back(glyph);
            // A character that the font lacks has to stay missing, whatever is merged in.
            if (!entry.index && glyph != 0 && source.result->getGlyphForCode(cluster.codePoints[0]) == glyph) {
                needed.character = cluster.codePoints[0];
                // An entry without "(2:1)" stands for one unit of UTF-16, though libgxps 0.3 and MuPDF 1.21 let it
                // stand for the whole character.
                if (*needed.character > 0xffff)
                    entry.index = glyph;
            } else if (entry.index != glyph) {
                entry.index = glyph;
                remapped.renumbered = true;
            }
        }
        if (i + 1 == count || standsAlone(cluster) || standsAlone(remapped.clusters->getCluster(i + 1))) {
            remapped.fonts.resize(i + 1, source.result->getSubsetFont(phrase));
            phrase.clear();
        }
    }
    return remapped;
}

CTransformCommon::Node CFontProcessorDeferred::transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed,
                                                               const State& state) {
    if (!CTransform::transformGlyphs(glyphs, changed, state))
        return nullptr;
    const CRemappedRun remapped = remapClusters(*glyphs);
    const std::vector<Font>& fonts = remapped.fonts;
    if (fonts.empty() || (fonts[0] == glyphs->getFont() && !remapped.renumbered))
        return glyphs;
    changed = true;
    if (std::ranges::count(fonts, fonts[0]) == std::ssize(fonts)) {
        setRunFont(*glyphs, fonts[0]);
        if (remapped.renumbered)
            glyphs->setFromClusters(remapped.clusters);
        return glyphs;
    }

    // The run is measured for the split while it has its old font and numbers: the new fonts have no data yet.
    return splitByFonts(*glyphs, fonts, *remapped.clusters);
}

class CFontProcessor : public IFontProcessorTransform {
public:
    explicit CFontProcessor(const shared_ptr<IFontProcessorDeferredTransform>& inner) : m_inner(inner) {}

    shared_ptr<IDOMNode> transform(const shared_ptr<IDOMNode>& node, bool& changed, bool descend,
                                   const CTransformState& state) override {
        return finished(m_inner->transform(node, changed, descend, state));
    }
    shared_ptr<IDOMColorSpace> transformColorSpace(const shared_ptr<IDOMColorSpace>& space,
                                                   const CTransformState& state) override {
        return m_inner->transformColorSpace(space, state);
    }
    shared_ptr<IDOMColor> transformColor(const shared_ptr<IDOMColor>& color, const CTransformState& state) override {
        return m_inner->transformColor(color, state);
    }
    shared_ptr<IDOMImage> transform(const shared_ptr<IDOMImage>& image, const CTransformState& state) override {
        return m_inner->transform(image, state);
    }
    shared_ptr<IDOMBrush> transformBrush(const shared_ptr<IDOMBrush>& brush, eBrushUse use,
                                         const CTransformState& state) override {
        return finished(m_inner->transformBrush(brush, use, state));
    }
    void applyToPage(CPageEdit& edit, bool content, bool annotations) override {
        m_inner->applyToPage(edit, content, annotations);
        m_inner->finaliseFonts();
    }
    void flushCache() override { m_inner->flushCache(); }
    void setProgressMonitor(const shared_ptr<IProgressMonitor>& monitor) override {
        m_inner->setProgressMonitor(monitor);
    }

    void setSubsetFonts(bool subset) override { m_inner->setSubsetFonts(subset); }
    bool getSubsetFonts() const override { return m_inner->getSubsetFonts(); }
    void setMergeFonts(bool merge) override { m_inner->setMergeFonts(merge); }
    bool getMergeFonts() const override { return m_inner->getMergeFonts(); }
    void setIgnoreNonEmbeddableFonts(bool ignore) override { m_inner->setIgnoreNonEmbeddableFonts(ignore); }
    void setIgnoreRestrictedFonts(bool ignore) override { m_inner->setIgnoreRestrictedFonts(ignore); }
    void setIgnoredFonts(const std::vector<CEDLString>& names) override { m_inner->setIgnoredFonts(names); }

private:
    template<class T> T finished(T result) {
        m_inner->finaliseFonts();
        return result;
    }

    const shared_ptr<IFontProcessorDeferredTransform> m_inner;
};

} // namespace

shared_ptr<IFontProcessorDeferredTransform> IFontProcessorDeferredTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                                    const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CFontProcessorDeferred>(root, abort);
}

shared_ptr<IFontProcessorTransform> IFontProcessorTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                    const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CFontProcessor>(IFontProcessorDeferredTransform::create(root, abort));
}

} // namespace DrunVexa
