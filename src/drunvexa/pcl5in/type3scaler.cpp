/*
 * A glyph run in a Type 3 font goes through transformGlyphs, which asks getScaledFont for an
 * enlarged twin of the font. Where there is one, the run moves to it and its em size is divided by
 * the same factor, so the text keeps its place and size. scaleGlyph enlarges the glyphs, and
 * scaleIndices the run's own advances and offsets. All of them need the same factor, which is why
 * the cache keeps it next to the font.
 */
#include "drunvexa/pcl5in/type3scaler.h"

#include "drunvexa/idrunvexa.h"
#include "drunvexa/pcl5in/basics.h"
#include "drunvexa/pclfonts/type3builder.h"

#include "common/support/glyphsclusters.h"
#include "controller/hostservices.h"
#include "controller/values/edlcache.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "transforms/framework/customtransform.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

namespace {

// This is compared with the shorter side of a font's box, and a side of exactly 100 counts as
// large enough.
constexpr double smallestBox = 100;

shared_ptr<IDOMGlyph> scaleGlyph(IEDLClassFactory* factory, const IDOMGlyph& glyph, double scale) {
    const Matrix scaling{scale, 0, 0, scale};
    IDOMGlyph::Data data = glyph.getData();
    for (double* length : {&data.advance, &data.yAdvance, &data.uOffset, &data.vOffset, &data.nominalAdvance})
        *length *= scale;
    transformRectBounds(scaling, data.bounds);
    const shared_ptr<IDOMGlyph> scaled = IDOMGlyph::create(factory, data);
    if (glyph.hasChildren()) {
        const shared_ptr<IDOMNode> group = IDOMGroup::create(factory, scaling);
        // The children are cloned because the unscaled glyph keeps its own tree. The group's
        // matrix enlarges the clones, so their coordinates stay as they are.
        for (IDOMNode* child = glyph.firstChild(); child; child = child->nextSibling())
            child->cloneTreeInto(factory, group);
        scaled->appendChild(group);
    }
    return scaled;
}

// Advances and offsets count in ems, and the em shrinks as the glyphs grow.
void scaleIndices(IDOMGlyphs& run, double scale) {
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    for (uint32_t i = 0; i < clusters->getCount(); ++i)
        for (CIndicesGlyph& glyph : clusters->getCluster(i).glyphs)
            for (std::optional<float>* length : {&glyph.advance, &glyph.uOffset, &glyph.vOffset})
                if (*length)
                    *length = float(**length * scale);
    run.setFromClusters(clusters);
}

class CType3ScalerTransformImplementation : public ICustomTransform::IImplementation {
public:
    explicit CType3ScalerTransformImplementation(const shared_ptr<IDrunVexa>& root)
        : m_root(root), m_scaledFonts(dizGetEnvCount("VEXA_PCL5_TYPE3_SCALED_CACHE_SIZE", 0, 25)) {}

    Node transformGlyphs(IImplementation*, Ref<IDOMGlyphs> run, bool& changed, const State&) override {
        const shared_ptr<IDOMType3Font> font = dynamicCast<IDOMType3Font>(run->getFont());
        const CScaledFontInfo scaled = font ? getScaledFont(*font) : CScaledFontInfo();
        if (scaled.font) {
            run->setFont(scaled.font);
            // An advance of 0.5 em at size 12 is 6 units. With a scale of 100 it becomes 50 em at
            // size 0.12, which is 6 again.
            run->setFontRenderingEmSize(run->getFontRenderingEmSize() / scaled.scale);
            scaleIndices(*run, scaled.scale);
            changed = true;
        }
        return run;
    }
    // The brushes of these pages hold no text.
    Node transformPathNode(IImplementation*, Ref<IDOMPathNode> path, bool&, const State&) override { return path; }

private:
    struct CScaledFontInfo {
        double scale = 1;
        shared_ptr<IDOMType3Font> font; // null for one that is left alone
    };

    CScaledFontInfo getScaledFont(const IDOMType3Font& font) {
        CScaledFontInfo scaled;
        if (m_scaledFonts.contains(font.getIdentity(), scaled))
            return scaled;
        const Rect box = font.getBBox();
        // A box without width or height is left alone, as the division needs a side above 0. A box
        // of 0.8 by 2 gives a scale of 125 and grows to 100 by 250.
        if (const double side = std::min(box.width, box.height); side > 0 && side < smallestBox) {
            scaled.scale = smallestBox / side;
            CType3Builder builder(m_root);
            for (const shared_ptr<IDOMGlyph>& glyph : font.getGlyphs())
                builder.setGlyph(scaleGlyph(m_root.get(), *glyph, scaled.scale));
            scaled.font = builder.getDOMFont();
        }
        // A font that is left alone is stored too, with a null font, so its box isn't examined
        // again while the entry lasts.
        m_scaledFonts.insert(font.getIdentity(), scaled);
        return scaled;
    }

    const shared_ptr<IDrunVexa> m_root;
    CEDLCache<CScaledFontInfo> m_scaledFonts;
};

} // namespace

shared_ptr<ITransform> createType3Scaler(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort) {
    return ICustomTransform::create(root, std::make_shared<CType3ScalerTransformImplementation>(root), abort);
}

} // namespace DrunVexa::pcl5
