/*
 * Gives each part of a run a font that holds only the Font DICT of its glyphs. On the first run of
 * a face, analyse records which Font DICT each glyph belongs to; the fonts themselves are made by
 * getFont on demand and kept with that record. For each run, addCluster builds a new list of
 * clusters and a parallel list of fonts, by which the run is then split. If a glyph has no usable
 * font, the run stays as it was.
 */
#include "transforms/fonts/cidsplitter.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "controller/attempt.h"
#include "dom/nodes/domcharpathgroup.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CCFFCIDSplitterTransform : public CRunSplitter<ICFFCIDSplitterTransform> {
public:
    CCFFCIDSplitterTransform(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CRunSplitter(root, abort), m_library(IFontLibrary::create(getFactory())) {}

    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        if (!CTransform::transformGlyphs(glyphs, changed, state))
            return nullptr;
        const CFontFace face = CFontFace::of(*glyphs);
        const auto split = face.index == 0 ? m_splits.get(face, [&] { return analyse(face); }) : nullptr;
        if (!split)
            return glyphs;

        const shared_ptr<IGlyphsClusters> clusters = getClustersWithEntries(*glyphs);
        const shared_ptr<IGlyphsClusters> sorted = IGlyphsClusters::create();
        // Element i belongs to cluster i of sorted, so addCluster must extend both lists by the
        // same number.
        std::vector<Font> fonts; // of the sorted clusters
        for (uint32_t i = 0; i < clusters->getCount(); ++i)
            addCluster(*split, face, clusters->getCluster(i), *sorted, fonts);
        // Nothing has been written to the run so far, so giving up here leaves it whole. One null
        // font is enough, as its glyphs could not be shown.
        if (fonts.empty() || std::ranges::count(fonts, Font()) > 0)
            return glyphs;
        // Must come before the split: the fonts are counted by the sorted clusters, of which there
        // may be more than the run had.
        glyphs->setFromClusters(sorted);
        changed = true;
        return splitByFonts(*glyphs, fonts);
    }

private:
    struct CCIDSplitInfo {
        // Maps glyph numbers to Font DICTs. It is filled before the record is shared and only read
        // afterwards, so it needs no lock, unlike the fonts below.
        std::map<uint16_t, uint32_t> glyphFDs;
        // By Font DICT. Text seldom uses more than a few of a large font's, so they are made when they are needed.
        std::map<uint32_t, Font> fonts;
    };

    // Returns null unless the font is CID-keyed.
    std::shared_ptr<CCIDSplitInfo> analyse(const CFontFace& face) const {
        if (!face.font->getFontOpenTypeTableAccessor(0)->hasTable(DIZ::Font::tagOf("CFF ")))
            return nullptr;
        const shared_ptr<COTFFont> model = face.load(getRoot());
        if (!model->isCIDKeyedCFF())
            return nullptr;
        const auto split = std::make_shared<CCIDSplitInfo>();
        model->getFDIndexes(split->glyphFDs);
        return split;
    }

    // Each call loads the model for itself, since it is then cut down to a single Font DICT.
    Font makeFont(const CFontFace& face, uint8_t fd) const {
        const shared_ptr<COTFFont> model = face.load(getRoot());
        uint32_t codePages = 0, moreCodePages = 0;
        model->getCodePageRanges(codePages, moreCodePages);
        // Bit 0 of the first word is Latin 1, so a value of exactly 1 means that the font declares
        // this code page and no other. With a single Font DICT as well, the font can be
        // name-keyed; any other font is reduced by reduceToFD.
        const bool isLatinOnly = model->getNumFDs() == 1 && codePages == 1 && moreCodePages == 0;
        if (isLatinOnly)
            model->convertFDToNameKeyed(fd);
        else
            model->reduceToFD(fd);
        model->finalise();
        return model->getFontStream();
    }

    // Returns null when the font lacks the glyph, or is damaged.
    Font getFont(CCIDSplitInfo& split, const CFontFace& face, uint16_t glyph) {
        const auto fd = split.glyphFDs.find(glyph);
        if (fd == split.glyphFDs.end())
            return nullptr;
        // The lock is held while a font is made, so a second thread that needs the same one waits
        // for it instead of making its own.
        std::lock_guard lock(m_lock);
        // Tests for the key and not for a font: a failed attempt leaves a null that is kept, and
        // the damaged part is not tried again for each glyph.
        if (!split.fonts.contains(fd->second))
            split.fonts[fd->second] = attempt([&] { return makeFont(face, uint8_t(fd->second)); });
        return split.fonts[fd->second];
    }

    // A cluster whose glyphs need several fonts falls apart, and its characters are lost.
    void addCluster(CCIDSplitInfo& split, const CFontFace& face, const CGlyphsCluster& cluster,
                    IGlyphsClusters& clusters, std::vector<Font>& fonts) {
        std::vector<Font> own;
        for (const CIndicesGlyph& entry : cluster.glyphs)
            own.push_back(getFont(split, face, face.findGlyph(*m_library, cluster, entry)));
        // The cluster stays whole, with its characters, if all its glyphs share one font. This
        // also holds if that font is null for all of them, which makes transformGlyphs give up.
        if (!own.empty() && std::ranges::count(own, own[0]) == std::ssize(own)) {
            clusters.appendCluster(cluster);
            fonts.push_back(own[0]);
            return;
        }
        // One cluster and one font for each glyph keep the lists parallel: glyphs in fonts A, A
        // and B give three clusters, even though the first two could share one.
        for (const CIndicesGlyph& entry : cluster.glyphs)
            clusters.appendCluster({{}, {entry}});
        fonts.insert(fonts.end(), own.begin(), own.end());
    }

    const shared_ptr<IFontLibrary> m_library;
    CFontMemo<CCIDSplitInfo> m_splits;
    std::mutex m_lock; // for the fonts of the splits
};

} // namespace

shared_ptr<ICFFCIDSplitterTransform> ICFFCIDSplitterTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                      const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CCFFCIDSplitterTransform>(root, abort);
}

} // namespace DrunVexa
