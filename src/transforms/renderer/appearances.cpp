/*
 * Walks a page's annotations in order and replaces the appearances that need rendering by forms
 * drawn together with what lies beneath them. For such an appearance it builds a small page from
 * the page's content and the visible annotations before it, puts the appearance on top as a marked
 * group, and has the renderer transform that page. The marked group's children become the new
 * form, and the rest is dropped. One backdrop object serves the whole run: it gathers the visible
 * annotations as the loop passes them, and carries the work budgets that all appearances draw on.
 */
#include "transforms/renderer/appearances.h"

#include "transforms/pageedit.h"
#include "transforms/renderer/parts.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/values/pvalue.h"
#include "dom/paint/dombrush.h"
#include "dom/paint/domcolorspace.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/domsearch.h"
#include "drunvexa/annotation.h"
#include "drunvexa/page.h"
#include "drunvexa/renderparameters.h"
#include "platform/workbudget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

struct CShownAnnotation {
    shared_ptr<IAnnotationAppearance> appearance;
    Rect rect;
    Matrix turn; // Viewers show what lies in the rectangle turned by this matrix.
};

// Gives the upright box around the turned rectangle, since overlap is tested box against box.
// After a quarter turn, a rectangle of 50 by 20 has a box of 20 by 50.
Rect getShownArea(const CShownAnnotation& annotation) {
    Rect area = annotation.rect;
    transformRectBounds(annotation.turn, area);
    return area;
}

// What an annotation covers: the page's content, and the annotations before it.
struct CBackdrop {
    const CPageEdit& edit;
    std::vector<CShownAnnotation> annotations;
    const std::shared_ptr<CPageWork> work = std::make_shared<CPageWork>(); // All appearances share it.
    platform::work_budget copying{}; // Each appearance gets a copy of those beneath it.

    // Returns a page the size of the box, with the parts that the annotation covers. They are scaled as the
    // annotation's rectangle is to fit into the box.
    shared_ptr<IDOMFixedPage> copy(IEDLClassFactory* factory, const CShownAnnotation& above, const Rect& box) const {
        const shared_ptr<IDOMFixedPage> content = edit.getContent();
        const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, box.width, box.height);
        const Rect rect = getShownArea(above);
        Matrix turnBack;
        invertMatrix(above.turn, turnBack);
        if (const shared_ptr<IDOMTransparencyGroup> group = content->getPageGroup())
            page->setPageGroup(group);
        const Matrix toCorner{1, 0, 0, 1, -above.rect.x, -above.rect.y};
        // The caller has ruled out empty rectangles, so neither division is by zero.
        const Matrix toBox{box.width / above.rect.width, 0, 0, box.height / above.rect.height, 0, 0};
        // The order matters: the turn is undone first, then the corner goes to the origin, then
        // the size is fitted to the box. Without a turn, a rectangle of 10000 by 400 at (100, 200)
        // has a box of 5000 by 400, and the page's point (300, 210) lands at (100, 10).
        const shared_ptr<IDOMGroup> backdrop = IDOMGroup::create(factory, concat(concat(turnBack, toCorner), toBox));
        for (IDOMNode* child = content->firstChild(); child; child = child->nextSibling())
            copyParts(factory, *child, Matrix(), rect, *backdrop);
        for (const CShownAnnotation& annotation : annotations) {
            if (!overlap(getShownArea(annotation), rect))
                continue;
            // The appearance is placed in the rectangle as it is before the turn, so a group
            // around it has to add the turn.
            const shared_ptr<IDOMGroup> turned = IDOMGroup::create(factory, annotation.turn);
            turned->appendChild(annotation.appearance->createPlacedGroup(annotation.rect));
            backdrop->appendChild(turned);
        }
        page->appendChild(backdrop);
        return page;
    }
};

shared_ptr<IDOMForm> renderAnnotationAppearance(IEDLClassFactory* factory, IRendererTransform& renderer,
                                                CBackdrop& backdrop, const CShownAnnotation& shown) {
    const Rect& rect = shown.rect;
    // The scale to the box would divide by zero here. Written with a negation, the test also
    // catches sides that aren't numbers.
    if (!(rect.width > 0 && rect.height > 0))
        return IDOMForm::create(factory, Matrix(), rect);
    // Viewers fit an appearance into its rectangle, which in damaged files can be of any size.
    constexpr double longestSide = 5000; // a little more than that of an A0 sheet
    const Rect box{0, 0, std::min(rect.width, longestSide), std::min(rect.height, longestSide)};
    const shared_ptr<IDOMNode> stage = IDOMGroup::create(factory);
    stage->setProperty("Annotation", PValue(true));
    stage->setProperty("AnnotationState", PValue(true));
    stage->appendChild(shown.appearance->createPlacedGroup(box));
    const shared_ptr<IDOMFixedPage> page = backdrop.copy(factory, shown, box);
    page->appendChild(stage);
    // The nodes are paid for from one budget for all appearances, because the copies add up: if
    // 1000 annotations lie on one another and each is rendered once, about 500,000 copies of
    // earlier ones are made.
    const auto count = [&backdrop](const shared_ptr<IDOMNode>&) {
        if (!backdrop.copying.spend(3 * platform::work_budget::per_mark))
            throwError(errTooMuchWork, "annotations repeat without end");
        return true;
    };
    page->walkTree(count, false, false);

    bool changed = false;
    // The state keeps a pointer to this variable, so it has to outlive the call of the transform.
    std::shared_ptr<CPageWork> work = backdrop.work;
    CTransformState state;
    state.note = &work;
    const shared_ptr<IDOMNode> rendered = renderer.transform(page, changed, true, state);
    // The stage was appended last, so it is looked for there. The property shows that it is the
    // stage and not a part of the backdrop.
    const shared_ptr<IDOMNode> result = rendered ? rendered->getLastChild() : nullptr;
    if (PValue value; !result || !result->getProperty("Annotation", value))
        throwError(errUndefined);
    const shared_ptr<IDOMForm> form = IDOMForm::create(factory, Matrix(), box);
    while (const shared_ptr<IDOMNode> child = result->extractChild(nullptr))
        form->appendChild(child);
    return form;
}

} // namespace

void renderAnnotationAppearances(IEDLClassFactory* factory, IRendererTransform& renderer, CPageEdit& edit) {
    const CRenderSettings settings = renderer.getSettings();
    if (settings.probingMode)
        return;
    CBackdrop backdrop{edit, {}};
    for (const shared_ptr<IAnnotation>& annotation : edit.getPage().getAnnotations()) {
        const auto markup = settings.flattenTransparency ? dynamicCast<IMarkupAnnotation>(annotation) : nullptr;
        // Viewers apply an annotation's own opacity only where it has no appearance and they draw it themselves.
        // Without its opacity it would hide what lies beneath.
        if (markup && markup->getOpacity() != 1 && annotation->getAppearances().empty()) {
            completeMarkupRect(*annotation);
            attempt([&] { annotation->addAppearance(markup->generateAppearance()); });
        }
        const Rect rect = annotation->getRect();
        const Matrix turn = getUprightTurn(*annotation, edit.getPage().getRotate());
        // Picked before the loop adds rendered forms, as those already contain the colours beneath
        // them. A hidden annotation gets into no backdrop, but its own appearances are still
        // rendered.
        const shared_ptr<IAnnotationAppearance> visible =
            annotationIsSeen(annotation->getFlags()) ? findNormalAppearance(*annotation) : nullptr;
        for (const shared_ptr<IAnnotationAppearance>& appearance : annotation->getAppearances()) {
            if (!renderer.needsRendering(appearance->getFormToRead()))
                continue;
            completeHighlightColor(factory, *annotation);
            const shared_ptr<IDOMForm> form =
                renderAnnotationAppearance(factory, renderer, backdrop, {appearance, rect, turn});
            annotation->addAppearance(IAnnotationAppearance::create(factory, form, appearance->getAppearanceType(),
                                                                    appearance->getStateName()));
        }
        // Added after the loop, so that an annotation is never part of its own backdrop.
        if (visible)
            backdrop.annotations.push_back({visible, rect, turn});
        // Without flattening there is no markup here, and the annotation keeps its opacity.
        if (markup)
            markup->setOpacity(1);
    }
}

} // namespace DrunVexa
