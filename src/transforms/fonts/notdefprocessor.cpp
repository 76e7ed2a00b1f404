/*
 * Finds the entries of a glyph run that resolve to glyph 0 and makes them show a copy of that
 * glyph at another index. The copy lives in a font derived from the run's own, which is kept by
 * face so that runs can share it. Normally the run stays whole and just changes its font and
 * indices. If the derived font holds nothing but the copy, the run is split instead, and the other
 * characters stay with their old font.
 */
#include "transforms/fonts/notdefprocessor.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

#include "common/font/otfpackager.h"
#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "common/libfont/namerecords.h"
#include "controller/attempt.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Fonts within documents may lack the tables 'name' and 'OS/2', as no glyph needs them. Returns a font that has both.
CFontFace withDescribingTables(const shared_ptr<IDrunVexa>& root, const CFontFace& face) {
    using DIZ::Font::tagOf;
    const shared_ptr<IFontOpenTypeTableAccessor> tables = face.font->getFontOpenTypeTableAccessor(face.index);
    // A face that has both tables comes back as it is, so the repacking below is done only where
    // something is missing.
    if (!tables || (tables->hasTable(tagOf("name")) && tables->hasTable(tagOf("OS/2"))))
        return face;
    COTFPackager packager;
    // This table is added in parsed form, which is why the list of tags below leaves it out.
    packager.addTable(readTable<DIZ::Font::TTHeadTable>(tables).clone());
    // Only the tables listed here reach the new font. Those that are absent or empty are skipped,
    // so 'OS/2' and 'name' are copied if they exist and made up below if not.
    for (const uint32_t tag : {tagOf("CFF "), tagOf("GSUB"), tagOf("OS/2"), tagOf("VORG"), tagOf("cmap"), tagOf("cvt "),
                               tagOf("fpgm"), tagOf("glyf"), tagOf("hhea"), tagOf("hmtx"), tagOf("loca"), tagOf("maxp"),
                               tagOf("name"), tagOf("post"), tagOf("prep"), tagOf("vhea"), tagOf("vmtx")})
        if (tables->getTableLength(tag) > 0)
            packager.addTable(readTableBlob(tables, tag));
    if (!tables->hasTable(tagOf("name"))) {
        constexpr uint16_t family = 1, full = 4, postScript = 6;
        auto names = std::make_unique<DIZ::Font::TTNameTable>();
        for (const uint16_t id : {family, full, postScript})
            addNameRecords(*names, id, "Untitled");
        packager.addTable(std::move(names));
    }
    if (!tables->hasTable(tagOf("OS/2"))) {
        const auto hhea = readTable<DIZ::Font::TTHheaTable>(tables);
        auto os2 = std::make_unique<DIZ::Font::TTOS2Table>();
        os2->version = 3;
        os2->usWeightClass = 400;
        os2->usWidthClass = 5;
        // The line metrics come from 'hhea', so that both tables tell the same ascent and descent.
        os2->sTypoAscender = hhea.ascender;
        os2->sTypoDescender = hhea.descender;
        // The two Windows fields are unsigned, and the descent counts downwards. An ascender of
        // 900 and a descender of -200 give 900 and 200; a descender of 50, above the baseline,
        // gives 0 rather than a huge wrapped number.
        os2->usWinAscent = uint16_t(std::max<int16_t>(hhea.ascender, 0));
        os2->usWinDescent = uint16_t(std::max(-hhea.descender, 0));
        packager.addTable(std::move(os2));
    }
    // The old face index isn't carried over, as it belongs to the file that the tables were read
    // from.
    return {packFace(root, packager, *face.font)};
}

// A sideways run hangs its glyphs from their middles. A font that is made of a document's may have other widths than
// those by which the run was placed.
void hangGlyphsWhereTheyWere(IDOMGlyphs& run, const CEDLVector<IDOMGlyph::Data>& before) {
    // The run must have its new font by now, while `before` was read under the old one: the
    // difference between the two is what has to be made up for.
    const CEDLVector<IDOMGlyph::Data> glyphs = run.getGlyphData();
    const shared_ptr<IGlyphsClusters> clusters = getClustersWithEntries(run);
    constexpr double perEm = 100;
    // `next` runs on through all clusters, because the glyph data is one flat list in the order of
    // the clusters' entries.
    for (uint32_t i = 0, next = 0; i < clusters->getCount(); ++i)
        for (CIndicesGlyph& entry : clusters->getCluster(i).glyphs) {
            const IDOMGlyph::Data &was = before[next], &is = glyphs[next];
            // Offsets that the run already had are kept and added to, and a missing one counts as
            // 0. If a glyph was at 0.5 and is now at 0.25, its entry gets 25 more, as entries
            // count in hundredths of an em.
            entry.uOffset = entry.uOffset.value_or(0) + float(perEm * (was.uOffset - is.uOffset));
            entry.vOffset = entry.vOffset.value_or(0) + float(perEm * (was.vOffset - is.vOffset));
            ++next;
        }
    run.setFromClusters(clusters);
}

class CNotdefReplacer : public CRunSplitter<CNotdefProcessor> {
public:
    CNotdefReplacer(Ref<IDrunVexa> root, Ref<IAbort> abort)
        : CRunSplitter(root, abort, {.type3Fonts = true}), m_library(IFontLibrary::create(getFactory())) {}

    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        if (!CTransform::transformGlyphs(glyphs, changed, state))
            return nullptr;
        const CFontFace face = CFontFace::of(*glyphs);
        if (!face.font)
            return glyphs;
        const shared_ptr<IGlyphsClusters> clusters = getClustersWithEntries(*glyphs);
        // The pointers lead into `clusters`, so its entries must stay where they are until the new
        // indices are written.
        const std::vector<CIndicesGlyph*> notdefs = attempt([&] { return findNotdefs(face, *clusters); });
        // A font is made only for a run that really has a missing glyph; for all others this costs
        // no more than the search.
        const auto copy = notdefs.empty() ? nullptr : m_copies.get(face, [&] { return duplicateNotdef(face); });
        if (!copy)
            return glyphs;
        // Such a font can't show the run's other characters, so the run can't simply switch to it.
        if (copy->isAlone)
            return splitOff(glyphs, changed, face, *clusters, *copy);
        // This has to be read before the font changes, since the positions of sideways glyphs
        // depend on the font's widths. Upright runs don't need it.
        const CEDLVector<IDOMGlyph::Data> before =
            glyphs->isSideways() ? glyphs->getGlyphData() : CEDLVector<IDOMGlyph::Data>();
        // All missing characters of the run share the one copy.
        for (CIndicesGlyph* entry : notdefs)
            entry->index = copy->glyph;
        glyphs->setFromClusters(clusters);
        setRunFont(*glyphs, copy->font);
        if (glyphs->isSideways())
            hangGlyphsWhereTheyWere(*glyphs, before);
        changed = true;
        return glyphs;
    }

private:
    struct CCopy {
        Font font;
        uint16_t glyph;
        bool isAlone; // The font has no other glyphs.
    };

    std::vector<CIndicesGlyph*> findNotdefs(const CFontFace& face, IGlyphsClusters& clusters) const {
        std::vector<CIndicesGlyph*> notdefs;
        for (uint32_t i = 0; i < clusters.getCount(); ++i)
            for (CGlyphsCluster& cluster = clusters.getCluster(i); CIndicesGlyph & entry : cluster.glyphs)
                if (face.findGlyph(*m_library, cluster, entry) == 0)
                    notdefs.push_back(&entry);
        return notdefs;
    }

    std::shared_ptr<CCopy> duplicateNotdef(const CFontFace& face) const {
        // The model is loaded from a font with both describing tables, which the document's own
        // font may lack.
        const shared_ptr<COTFFont> model = withDescribingTables(getRoot(), face).load(getRoot());
        // Large fonts for Chinese, Japanese and Korean have all the glyphs that a font can have.
        const bool isFull = model->getNumGlyphs() == UINT16_MAX;
        // Glyph counts are 16 bits wide, so at 65535 there is no index left for a copy. Dropping
        // the glyphs makes room, at the price that the font can serve missing characters only.
        if (isFull)
            model->subsetGlyphs({});
        const uint16_t glyph = model->duplicateNotdefGlyph();
        model->finalise();
        return std::make_shared<CCopy>(model->getFontStream(), glyph, isFull);
    }

    // Gives the missing characters runs of their own.
    Node splitOff(Ref<IDOMGlyphs> glyphs, bool& changed, const CFontFace& face, IGlyphsClusters& clusters,
                  const CCopy& copy) const {
        std::vector<shared_ptr<IDOMFont>> fonts;
        for (uint32_t i = 0; i < clusters.getCount(); ++i) {
            CGlyphsCluster& cluster = clusters.getCluster(i);
            // A cluster gets one font for all its glyphs, so it moves only if every one of them is
            // missing. The test for emptiness is needed because `all_of` is true for an empty
            // range, which would move clusters without glyphs, too.
            const bool isMissing =
                !cluster.glyphs.empty() && std::ranges::all_of(cluster.glyphs, [&](const auto& entry) {
                    return face.findGlyph(*m_library, cluster, entry) == 0;
                });
            // There must be one font for each cluster, in the same order. With a missing character
            // between two others, the list is old font, copy, old font.
            fonts.push_back(isMissing ? copy.font : face.font);
            for (CIndicesGlyph& entry : cluster.glyphs)
                if (isMissing)
                    entry.index = copy.glyph;
        }
        changed = true;
        const Node container = splitByFonts(*glyphs, fonts, clusters);
        // The split is told the fonts but not their faces. Pieces in the old font therefore get
        // the face index back, or they could show another face of a collection.
        for (IDOMNode* node = container->firstChild(); node; node = node->nextSibling())
            if (auto& piece = static_cast<IDOMGlyphs&>(*node); piece.getFont() == face.font)
                piece.setFontFaceIndex(face.index);
        return container;
    }

    const shared_ptr<IFontLibrary> m_library;
    CFontMemo<CCopy> m_copies;
};

} // namespace

shared_ptr<CNotdefProcessor> CNotdefProcessor::create(const shared_ptr<IDrunVexa>& root,
                                                      const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CNotdefReplacer>(root, abort);
}

} // namespace DrunVexa
