/*
 * Rebuilds glyph runs so that they consist of glyph indices without characters. The generic
 * transform handles a run first, and its result is stripped if it is still a run with text. Where
 * a glyph has no index yet, the font is asked for it while the character is still known.
 */
#include "transforms/unicodestripper.h"

#include "common/libfont/fontlibrary.h"
#include "common/support/glyphsclusters.h"
#include "controller/edlerror.h"
#include "dom/resources/domfont.h"
#include "dom/nodes/domglyphs.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

CUnicodeStripperImplementation::CUnicodeStripperImplementation(Ref<IDrunVexa> root) : m_root(root) {
    // This has to come before the library is created from the same root.
    if (!root)
        throwError(errBadArguments);
    m_fontLibrary = IFontLibrary::create(root.get());
}

CUnicodeStripperImplementation::~CUnicodeStripperImplementation() = default;

shared_ptr<IDOMNode> CUnicodeStripperImplementation::transformGlyphs(IImplementation* generic, Ref<IDOMGlyphs> glyphs,
                                                                     bool& changed, const State& state) {
    Node result = IImplementation::transformGlyphs(generic, glyphs, changed, state);
    // The generic step may return null or another kind of node, and the cast below holds for glyph
    // runs alone.
    if (!result || result->getNodeType() != eNodeGlyphs)
        return result;
    auto& run = static_cast<IDOMGlyphs&>(*result);
    if (!run.getUnicodeString().empty()) {
        if (!run.getFont())
            throwError(errGeneral, "Glyphs node has not font!");
        strip(run);
        changed = true;
    }
    return result;
}

void CUnicodeStripperImplementation::strip(IDOMGlyphs& run) const {
    const shared_ptr<IGlyphsClusters> clusters = run.getClusters();
    const shared_ptr<IGlyphsClusters> stripped = IGlyphsClusters::create();
    for (uint32_t i = 0; i < clusters->getCount(); ++i) {
        CGlyphsCluster& cluster = clusters->getCluster(i);
        // One character with at most one glyph can be looked up. A missing glyph, or index 0, gets
        // the index that the font gives for the character.
        if (cluster.codePoints.size() == 1 && cluster.glyphs.size() <= 1) {
            if (cluster.glyphs.empty())
                cluster.glyphs.emplace_back();
            if (!cluster.glyphs[0].index)
                cluster.glyphs[0].index =
                    m_fontLibrary->getGlyphForUnicode(run.getFont(), run.getFontFaceIndex(), cluster.codePoints[0]);
        }
        // A cluster of two glyphs becomes two clusters of one, neither with code points.
        for (const CIndicesGlyph& glyph : cluster.glyphs)
            stripped->appendNewCluster().glyphs.push_back(glyph);
    }
    run.setFromClusters(stripped);
}

} // namespace DrunVexa
