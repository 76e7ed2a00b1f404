/*
 * Replaces the brushes of colourless content by one given brush. Both factory functions end in the
 * same transform, a plain colour being wrapped in a solid brush first. For each mark,
 * transformBrush moves the given brush into the space of the mark, by the inverse of the matrix in
 * the state, and multiplies in the opacity of the brush it replaces. Opacity masks pass unchanged,
 * and masked brushes are entered so that only their inner brush is replaced.
 */
#include "transforms/colourapplicator.h"

#include "transforms/framework/transformcommon.h"

#include "controller/edlerror.h"
#include "dom/domclone.h"
#include "dom/paint/dommaskedbrush.h"
#include "drunvexa/idrunvexa.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// A solid colour looks the same wherever it is used, so neither the matrix nor the state has to
// tell results apart. Any other brush has a place, and a cached result would be wrong under
// another matrix.
CTransformOptions getOptionsFor(const IDOMBrush& brush) {
    const bool hasPlace = brush.getBrushType() != eSolidColorBrush;
    return {.tracking = {.linearPart = hasPlace, .translation = hasPlace}, .stateInCacheKey = hasPlace};
}

class CUncolouredTilingColourApplicator : public CTransform<IUncolouredTilingColourApplicator> {
public:
    CUncolouredTilingColourApplicator(Ref<IDrunVexa> root, Ref<IDOMBrush> brush, Ref<IAbort> abort)
        : CTransform(root, abort, getOptionsFor(*brush)), m_brush(brush) {}

    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        if (!brush)
            throwError(errBadArguments);
        if (use == eBrushUseOpacityMask)
            return brush;
        if (brush->getBrushType() == eMaskedBrush)
            return transformSubBrush(staticCast<IDOMMaskedBrush>(brush), state.forBrush(*brush, use));
        // The brush is placed by the inverse of this matrix, which does not exist if the
        // determinant is 0.
        if (state.matrix.determinant() == 0)
            return nullptr;
        // The matrix will be applied to the content and its brush alike, so the inverse cancels
        // it. Under a scale of 2, what lies at 100 in the brush is put at 50 and drawn at 100
        // again.
        Brush paint = m_brush->getInverseTransformedBrush(getFactory(), state.matrix);
        if (brush->getOpacity() != 1) { // the content has no colours, but its opacity is its own
            // The copy keeps the opacity of this mark out of the brush that paints the others.
            // Opacities multiply: 0.5 on both sides gives 0.25.
            paint = cloneObject(*paint, getFactory());
            paint->setOpacity(paint->getOpacity() * brush->getOpacity());
        }
        return paint;
    }

private:
    const Brush m_brush;
};

} // namespace

shared_ptr<IUncolouredTilingColourApplicator>
IUncolouredTilingColourApplicator::create(const shared_ptr<IDrunVexa>& root, const shared_ptr<IDOMColor>& color,
                                          const shared_ptr<IAbort>& abort) {
    if (!root || !color)
        throwError(errBadArguments);
    return createForBrush(root, IDOMSolidColorBrush::create(root.get(), color), abort);
}

shared_ptr<IUncolouredTilingColourApplicator>
IUncolouredTilingColourApplicator::createForBrush(const shared_ptr<IDrunVexa>& root, const shared_ptr<IDOMBrush>& brush,
                                                  const shared_ptr<IAbort>& abort) {
    // The constructor dereferences the brush to choose its options, so null has to be refused
    // before.
    if (!brush)
        throwError(errBadArguments);
    return new CRCObjectSingle<CUncolouredTilingColourApplicator>(root, brush, abort);
}

} // namespace DrunVexa
