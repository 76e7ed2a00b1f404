/*
 * Replaces sideways runs that place glyphs by offsets with upright runs of one glyph each, whose
 * transforms do the turning. The generic transform goes first, and its result is tested, split and
 * turned. Groups of outlined text then have their split runs dissolved.
 */
#include "drunvexa/xpsout/uprighttext.h"

#include "common/support/glyphsclusters.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/domglyphsutil.h"
#include "transforms/fonts/fontsupport.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

namespace {

// One glyph with an offset is enough to make the whole run count. Sideways runs without offsets,
// and those with simulated styles, stay as they are.
bool dependsOnGlyphTops(const IDOMGlyphs& run) {
    if (!run.isSideways() || run.getStyleSimulations() != IDOMGlyphs::eStyleNone)
        return false;
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        const auto isPlaced = [](const CIndicesGlyph& glyph) { return glyph.uOffset || glyph.vOffset; };
        if (std::ranges::any_of(clusters->getCluster(i).glyphs, isPlaced))
            return true;
    }
    return false;
}

// The run has a single glyph: the space is turned in its place.
void setUpright(IEDLClassFactory* factory, IDOMGlyphs& run) {
    const CEDLVector<IDOMGlyph::Data> glyphs = run.getGlyphData();
    const double size = run.getFontRenderingEmSize();
    if (glyphs.size() != 1 || size == 0)
        return run.setSideways(false); // It shows nothing, whichever way it stands.
    // The matrix must be taken before the origin, the offsets and the sideways flag are cleared
    // below, since it is made from them.
    const Matrix fromOutline =
        getGlyphMatrix(glyphs[0], {run.getOriginX(), run.getOriginY()}, size, true, IDOMGlyphs::eStyleNone);
    // The run keeps its font size, so its space is first scaled down to that of the outline, where
    // y points up. At size 20, the point (10, -20) becomes (0.5, 1).
    prependRunTransform(factory, run, concat(Matrix{1 / size, 0, 0, -1 / size, 0, 0}, fromOutline));
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    // The offsets are part of the matrix now, and would shift the glyph twice if they stayed.
    for (CIndicesGlyph& glyph : clusters->getCluster(0).glyphs)
        glyph = {.index = glyph.index, .advance = {}, .uOffset = {}, .vOffset = {}};
    run.setFromClusters(clusters);
    run.setSideways(false);
    run.setOriginX(0);
    run.setOriginY(0);
}

} // namespace

ICustomTransform::IImplementation::Node CUprightText::transformGlyphs(IImplementation* generic, Ref<IDOMGlyphs> glyphs,
                                                                      bool& changed, const State& state) {
    const Node result = generic->transformGlyphs(nullptr, glyphs, changed, state);
    // The cast also gives null if the generic transform returned nothing or another kind of node.
    const auto run = dynamicCast<IDOMGlyphs>(result);
    if (!run || !dependsOnGlyphTops(*run))
        return result;
    changed = true;
    run->setBlendMode(eBlendNormal); // XPS has no other.
    const Node parts = run->splitGlyphs();
    // A run that needs no splitting comes back itself. Otherwise the parts are the children of a
    // new node, which takes the run's place.
    if (parts == result)
        setUpright(m_factory, *run);
    for (IDOMNode* part = parts == result ? nullptr : parts->firstChild(); part; part = part->nextSibling())
        setUpright(m_factory, static_cast<IDOMGlyphs&>(*part));
    return parts;
}

ICustomTransform::IImplementation::Node CUprightText::transformCharPathGroup(IImplementation* generic,
                                                                             Ref<IDOMCharPathGroup> group,
                                                                             bool& changed, bool descend,
                                                                             const State& state) {
    const Node result = generic->transformCharPathGroup(nullptr, group, changed, descend, state);
    // Code that reads such a group, like getOutlineThickness, looks for runs among its direct
    // children.
    if (result && changed)
        dissolveSplitRuns(*group);
    return result;
}

} // namespace DrunVexa
