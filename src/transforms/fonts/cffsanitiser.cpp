/*
 * Replaces fonts whose CFF data has to be cleaned and moves what their matrix did into the runs.
 * The memo keeps one result of sanitise per face, and null there leaves the run alone. If the
 * matrix keeps the direction of the baseline, adjust changes the run as a whole. Otherwise visible
 * text becomes a path, and text that has to remain text is split so that adjust can treat each
 * glyph by itself.
 */
#include "transforms/fonts/cffsanitiser.h"

#include "transforms/fonts/fontsupport.h"
#include "transforms/framework/transformcommon.h"

#include "common/libfont/fieldstream.h"
#include "common/libfont/fontlibrary.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/documents/domtarget.h"

#include <cmath>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Advances and offsets are lengths in the run's space, which the adjustment is about to change.
void compensateEntries(IDOMGlyphs& run, const Matrix& adjustment) {
    // Applies the inverse of the linear part to the entries, so that the transform of the run
    // brings them back to their old lengths. The translation is left out, as lengths have no
    // position.
    Matrix inverse;
    const Matrix linear{adjustment.a, adjustment.b, adjustment.c, adjustment.d, 0, 0};
    if (linear == Matrix() || !invertMatrix(linear, inverse))
        return;
    // An advance runs along the x axis, which the matrix stretches by the length of (a, b). With a
    // = 2 and b = 0, an advance of 100 becomes 50 and is drawn as 100.
    const double advanceScale = 1 / std::hypot(linear.a, linear.b);
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    for (uint32_t i = 0; i < clusters->getCount(); ++i)
        for (CIndicesGlyph& entry : clusters->getCluster(i).glyphs) {
            if (entry.advance)
                entry.advance = float(*entry.advance * advanceScale);
            if (entry.uOffset || entry.vOffset) {
                // Offsets count v upwards while the matrix has y down, hence the sign on the way
                // in and out. With d = 2 and no slant, a vOffset of 10 is mapped as -10 to -5 and
                // stored as 5.
                const Point offset = inverse.map({entry.uOffset.value_or(0), -entry.vOffset.value_or(0)});
                entry.uOffset = float(offset.x);
                entry.vOffset = float(-offset.y);
            }
        }
    run.setFromClusters(clusters);
}

// Gives each glyph that advances as its font says that advance as its own.
void spellOutAdvances(IDOMGlyphs& run) {
    const CEDLVector<IDOMGlyph::Data> glyphs = run.getGlyphData();
    const shared_ptr<IGlyphsClusters> clusters = getClustersWithEntries(run);
    // The argument of value_or is evaluated even if the entry has an advance, so next moves on
    // with each entry and stays in step with the glyph data. Entries count in hundredths of an em:
    // 0.5 becomes 50.
    for (uint32_t i = 0, next = 0; i < clusters->getCount(); ++i)
        for (CIndicesGlyph& entry : clusters->getCluster(i).glyphs)
            entry.advance = entry.advance.value_or(float(std::abs(glyphs[next++].advance) * 100));
    run.setFromClusters(clusters);
}

class CCFFSanitiserTransform : public CRunSplitter<ICFFSanitizerTransform> {
public:
    using CRunSplitter::CRunSplitter;

    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        if (!CTransform::transformGlyphs(glyphs, changed, state))
            return nullptr;
        const CFontFace face = CFontFace::of(*glyphs);
        // The checks in sanitise read face 0 of the font, so runs in other faces of a collection
        // are left as they are.
        const auto info = face.index == 0 ? m_fonts.get(face, [&] { return sanitise(face); }) : nullptr;
        if (!info)
            return glyphs;
        changed = true;
        // A slant alone passes this test, since c moves only what lies off the baseline. A
        // negative a would reverse the direction of the text, and b would tilt it.
        if (info->adjustment.a > 0 && info->adjustment.b == 0) {
            adjust(*glyphs, *info);
            return glyphs;
        }

        // The adjustment would turn the baseline with the glyphs.
        const IDOMNode* const parent = glyphs->parentNode();
        if (!glyphs->isInvisible() && !(parent && parent->getNodeType() == eNodeCharPathGroup)) {
            // The path takes the place of the run in the tree, so it needs the node data and the
            // target of the run.
            const shared_ptr<IDOMPathNode> path = glyphs->toPathNode();
            path->copyNodeData(glyphs.get());
            path->setTarget(glyphs->getTarget());
            return path;
        }
        // Where the text has to stay text, each glyph is turned by itself.
        const Node pieces = glyphs->splitGlyphs();
        // If the run comes back unsplit, it is itself the piece to adjust.
        if (pieces.get() == glyphs.get())
            adjust(*glyphs, *info);
        for (IDOMNode* piece = pieces->firstChild(); piece; piece = piece->nextSibling())
            adjust(static_cast<IDOMGlyphs&>(*piece), *info);
        return pieces;
    }

private:
    struct CSanitisedFontInfo {
        Font font;
        Matrix adjustment;  // from the new font's glyphs to the old one's, y down
        bool keepsAdvances; // those of the font, under the adjustment
    };

    // Returns null when the font needs nothing.
    std::shared_ptr<CSanitisedFontInfo> sanitise(const CFontFace& face) const {
        if (!face.font->getFontOpenTypeTableAccessor(0)->hasTable(DIZ::Font::tagOf("CFF ")))
            return nullptr;
        const shared_ptr<COTFFont> model = face.load(getRoot());
        Matrix adjustment, inverse;
        // The inverse is needed only as a test: a matrix without one would flatten the glyphs, and
        // such a font is kept.
        if (!model->sanitiseCFF(adjustment) || !invertMatrix(adjustment, inverse))
            return nullptr;
        model->finalise();
        const uint32_t unitsPerEm = IFontLibrary::create(getFactory())->getUnitsPerEm(face.font, 0);
        // True if the horizontal scale times the units per em of the old font is 1000: 0.5 with
        // 2000 units passes, 1 with 2048 does not, and adjust then writes the advances into the
        // run.
        return std::make_shared<CSanitisedFontInfo>(model->getFontStream(), adjustment,
                                                    std::abs(adjustment.a * unitsPerEm - 1000) < 0.1);
    }

    void adjust(IDOMGlyphs& run, const CSanitisedFontInfo& info) const {
        // Has to happen before the font is replaced, because the advances are still read from the
        // old one.
        if (!info.keepsAdvances)
            spellOutAdvances(run);
        setRunFont(run, info.font);
        // The offset of a font matrix is in ems.
        Matrix matrix = info.adjustment;
        // The origin moves into the matrix and is then set to 0, or it would count twice. An
        // offset of 0.1 em at size 20 with an origin of 50 gives 52.
        matrix.e = matrix.e * run.getFontRenderingEmSize() + run.getOriginX();
        matrix.f = matrix.f * run.getFontRenderingEmSize() + run.getOriginY();
        run.setOriginX(0);
        run.setOriginY(0);
        prependRunTransform(getFactory(), run, matrix);
        // Comes after the advances were spelled out, so that these are compensated too. Entries
        // without an advance follow the new font and are scaled by the matrix.
        compensateEntries(run, info.adjustment);
    }

    CFontMemo<CSanitisedFontInfo> m_fonts;
};

} // namespace

shared_ptr<ICFFSanitizerTransform> ICFFSanitizerTransform::create(const shared_ptr<IDrunVexa>& root,
                                                                  const shared_ptr<IAbort>& abort) {
    return new CRCObjectSingle<CCFFSanitiserTransform>(root, abort);
}

} // namespace DrunVexa
