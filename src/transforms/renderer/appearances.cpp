#include "transforms/renderer/appearances.h"

#include "transforms/pageedit.h"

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

using namespace DIZ;

namespace DrunVexa {

namespace {

// A page the size of the annotation, with the part of the content that lies beneath it.
shared_ptr<IDOMFixedPage> copyBackdrop(IEDLClassFactory* factory, IDOMFixedPage& content, const Rect& rect) {
    const shared_ptr<IDOMFixedPage> page = IDOMFixedPage::create(factory, rect.width, rect.height);
    if (const shared_ptr<IDOMTransparencyGroup> group = content.getPageGroup())
        page->setPageGroup(group);
    const shared_ptr<IDOMGroup> backdrop = IDOMGroup::create(factory, {1, 0, 0, 1, -rect.x, -rect.y});
    for (IDOMNode* child = content.firstChild(); child; child = child->nextSibling()) {
        Rect common = child->getBounds(true, true);
        intersectRect(common, rect);
        if (!common.isEmpty())
            child->cloneTreeInto(factory, backdrop);
    }
    page->appendChild(backdrop);
    return page;
}

shared_ptr<IDOMForm> renderAnnotationAppearance(IEDLClassFactory* factory, IRendererTransform& renderer,
                                                IDOMFixedPage& content, IAnnotationAppearance& appearance,
                                                const Rect& rect, float opacity) {
    if (!(rect.width > 0 && rect.height > 0))
        return IDOMForm::create(factory, Matrix(), rect);
    const Rect box{0, 0, rect.width, rect.height};
    shared_ptr<IDOMNode> placed = appearance.createPlacedGroup(box);
    if (opacity != 1) {
        const shared_ptr<IDOMNode> faint = IDOMTransparencyGroup::create(factory, Matrix(), nullptr, opacity, nullptr,
                                                                         eBlendNormal, nullptr, false, false);
        faint->appendChild(placed);
        placed = faint;
    }
    const shared_ptr<IDOMNode> stage = IDOMGroup::create(factory);
    stage->setProperty("Annotation", PValue(true));
    stage->setProperty("AnnotationState", PValue(true));
    stage->appendChild(placed);
    const shared_ptr<IDOMFixedPage> page = copyBackdrop(factory, content, rect);
    page->appendChild(stage);

    bool changed = false;
    const shared_ptr<IDOMNode> rendered = renderer.transform(page, changed);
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
    for (const shared_ptr<IAnnotation>& annotation : edit.getPage().getAnnotations()) {
        const auto markup = settings.flattenTransparency ? dynamicCast<IMarkupAnnotation>(annotation) : nullptr;
        const float opacity = markup ? markup->getOpacity() : 1;
        for (const shared_ptr<IAnnotationAppearance>& appearance : annotation->getAppearances()) {
            if (opacity == 1 && !renderer.needsRendering(appearance->getForm()))
                continue;
            const shared_ptr<IDOMForm> form = renderAnnotationAppearance(factory, renderer, *edit.getContent(),
                                                                         *appearance, annotation->getRect(), opacity);
            annotation->addAppearance(IAnnotationAppearance::create(factory, form, appearance->getAppearanceType(),
                                                                    appearance->getStateName()));
        }
        if (markup)
            markup->setOpacity(1);
    }
}

} // namespace DrunVexa
