#include "dom/nodes/domopacity.h"

#include "dom/paint/dombrush.h"
#include "dom/paint/domcolor.h"
#include "dom/nodes/domglyphs.h"
#include "dom/paint/dommaskedbrush.h"

namespace DIZ {

bool isClear(const shared_ptr<IDOMBrush>& brush) {
    if (!brush)
        return false;
    if (brush->getBrushType() == eSolidColorBrush) {
        const shared_ptr<IDOMColor> color = static_cast<IDOMSolidColorBrush&>(*brush).getColor();
        if (color && color->getAlpha() == 0)
            return true;
    }
    return brush->getOpacity() == 0 ||
           (brush->getBrushType() == eMaskedBrush && isClear(static_cast<IDOMMaskedBrush&>(*brush).getSubBrush()));
}

bool isClear(const IDOMGlyphs& run) { return run.getOpacity() == 0 || isClear(run.getFill()); }

} // namespace DIZ
