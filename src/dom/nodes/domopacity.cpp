/*
 * Judges brushes and glyph runs by opacity and colour alpha: getColorAlpha serves both brush
 * tests, and isClear follows masked brushes inwards.
 */
#include "dom/nodes/domopacity.h"

#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/paint/domtilingbrush.h"

namespace DIZ {

float getColorAlpha(const IDOMBrush& brush) {
    if (brush.getBrushType() == eSolidColorBrush)
        return static_cast<const IDOMSolidColorBrush&>(brush).getColor()->getAlpha();
    shared_ptr<IDOMColor> color;
    if (brush.getBrushType() == eTilingPatternBrush)
        color = static_cast<const IDOMTilingPatternBrush&>(brush).getPatternColor();
    return color ? color->getAlpha() : 1;
}

bool isOpaqueColor(const IDOMBrush& brush) {
    // The product must be exactly 1: opacity 0.5 with alpha 1 gives 0.5, so false.
    return brush.getBrushType() == eSolidColorBrush && brush.getOpacity() * getColorAlpha(brush) == 1;
}

bool isClear(const shared_ptr<IDOMBrush>& brush) {
    if (!brush)
        return false;
    // One zero factor is enough. A masked brush without a sub-brush is not clear.
    return brush->getOpacity() == 0 || getColorAlpha(*brush) == 0 ||
           (brush->getBrushType() == eMaskedBrush && isClear(static_cast<IDOMMaskedBrush&>(*brush).getSubBrush()));
}

bool isClear(const IDOMGlyphs& run) { return run.getOpacity() == 0 || isClear(run.getFill()); }

} // namespace DIZ
