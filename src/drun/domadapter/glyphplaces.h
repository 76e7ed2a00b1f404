// This finds where the glyphs of a run lie on the device.
#pragma once

#include "dom/nodes/domglyphsutil.h"
#include "drun/engineterms.h"

namespace DIZ::domadapter {

// Simulated bold letters are stroked with a line of this width, in ems.
inline constexpr double boldLineWidth = 0.02;

// Calls draw(glyph, matrix from ems to device space) for each glyph.
template<class F> void placeGlyphs(const IDOMGlyphs& run, const rip::rip_matrix& ctm, F&& draw) {
    const Matrix toDevice = toMatrix(ctm);
    const double size = run.getFontRenderingEmSize();
    const bool sideways = run.isSideways();
    const auto simulations = run.getStyleSimulations();
    Point pen{run.getOriginX(), run.getOriginY()};
    for (const IDOMGlyph::Data& glyph : run.getGlyphData()) {
        draw(glyph, concat(getGlyphMatrix(glyph, pen, size, sideways, simulations), toDevice));
        pen.x += size * glyph.advance;
        pen.y += size * glyph.yAdvance;
    }
}

} // namespace DIZ::domadapter
