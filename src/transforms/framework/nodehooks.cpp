// What the walk does with each kind of node and font unless a transform overrides it.
#include "transforms/framework/transformcommon.h"

#include "controller/edlerror.h"
#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/nodes/domcharpathgroup.h"
#include "dom/domclone.h"
#include "dom/paint/domcolorspace.h"
#include "dom/resources/domfontopentype.h"
#include "dom/resources/domfonttype3.h"
#include "dom/nodes/domform.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domglyphs.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/dompath.h"
#include "dom/nodes/domroots.h"
#include "dom/documents/domtarget.h"
#include "drunvexa/annotation.h"

using namespace DIZ;

namespace DrunVexa {

using Node = CTransformCommon::Node;
using Font = CTransformCommon::Font;

// Returns false when the mask paints nothing any more, and so hides its owner.
template<class Owner> bool CTransformCommon::transformOpacityMask(Owner& owner, bool& changed, const State& state) {
    // Null stands for two things here. A missing mask is no reason to hide the owner, so it gives
    // true, while a mask that transformBrush turns into null gives false, and the caller then
    // drops the whole node.
    const Brush mask = owner.getOpacityMask();
    if (!mask)
        return true;
    const Brush result = transformBrush(mask, eBrushUseOpacityMask, state);
    if (result && result != mask) {
        owner.setOpacityMask(result);
        changed = true;
    }
    return bool(result);
}

void CTransformCommon::transformAnnotation(Ref<IAnnotation> annotation) {
    checkAbort();
    if (!annotation)
        throwError(errUndefined);
    for (const shared_ptr<IAnnotationAppearance>& appearance : annotation->getAppearances())
        if (const shared_ptr<IAnnotationAppearance> result = transformAppearance(appearance); result != appearance)
            annotation->addAppearance(result);
}

shared_ptr<IAnnotationAppearance> CTransformCommon::transformAppearance(Ref<IAnnotationAppearance> appearance) {
    if (!appearance)
        throwError(errBadArguments);
    // transformSharedForm returns the same pointer when nothing has changed, so comparing pointers
    // is enough here. The empty State() means that nothing of the page around the annotation has a
    // say in the result.
    const shared_ptr<IDOMForm> form = appearance->getFormToRead();
    shared_ptr<IDOMForm> result = transformSharedForm(form, State());
    if (result == form)
        return appearance;
    // An appearance that paints nothing still keeps viewers from making up one.
    if (!result)
        result = staticCast<IDOMForm>(form->cloneNode(m_factory));
    return IAnnotationAppearance::createShared(m_factory, result, appearance->getAppearanceType(),
                                               appearance->getStateName());
}

// ----- containers

Node CTransformCommon::transformFixedPage(Ref<IDOMFixedPage> page, bool& changed, bool descend, const State& state) {
    // The page group is held beside the page's children and may be shared with other pages, so it
    // is copied before its colour space is replaced. The page itself is edited in place and is
    // returned in every case.
    const shared_ptr<IDOMTransparencyGroup> group = m_options.colors ? page->getPageGroup() : nullptr;
    if (const shared_ptr<IDOMColorSpace> space = group ? group->getColorSpace() : nullptr) {
        if (const shared_ptr<IDOMColorSpace> newSpace = transformColorSpace(space, state); newSpace != space) {
            const auto copy = staticCast<IDOMTransparencyGroup>(group->cloneNode(m_factory));
            copy->setColorSpace(newSpace);
            page->setPageGroup(copy);
            changed = true;
        }
    }
    if (descend)
        transformChildren(*page, changed, state);
    return page;
}

Node CTransformCommon::transformGroup(Ref<IDOMGroup> group, bool& changed, bool descend, const State& state) {
    if (descend)
        transformChildren(*group, changed, state);
    return group;
}

// The mask comes first, because a group that it hides is dropped whole and its children need no
// walk. Unlike the page group, this node belongs to the tree that is being edited, so its colour
// space is set without a copy.
Node CTransformCommon::transformTransparencyGroup(Ref<IDOMTransparencyGroup> group, bool& changed, bool descend,
                                                  const State& state) {
    if (!transformOpacityMask(*group, changed, state))
        return nullptr;
    if (const shared_ptr<IDOMColorSpace> space = m_options.colors ? group->getColorSpace() : nullptr) {
        if (const shared_ptr<IDOMColorSpace> newSpace = transformColorSpace(space, state); newSpace != space) {
            group->setColorSpace(newSpace);
            changed = true;
        }
    }
    if (descend)
        transformChildren(*group, changed, state);
    return group;
}

Node CTransformCommon::transformCanvas(Ref<IDOMCanvas> canvas, bool& changed, bool descend, const State& state) {
    return transformTransparencyGroup(canvas, changed, descend, state);
}

Node CTransformCommon::transformGlyph(Ref<IDOMGlyph> glyph, bool& changed, bool descend, const State& state) {
    if (descend)
        transformChildren(*glyph, changed, state);
    return glyph;
}

Node CTransformCommon::transformVisualRoot(Ref<IDOMVisualRoot> root, bool& changed, bool descend, const State& state) {
    if (descend)
        transformChildren(*root, changed, state);
    return root;
}

// ----- text as paths

bool CTransformCommon::transformStrokePath(IDOMCharPathGroup& group, bool& changed, const State& state) {
    // A false result tells transformCharPathGroup to drop the group, while true covers a missing
    // path and an unchanged one as well. transformCopy hands back a new path if something has
    // changed, so the group has to be given it.
    const Node path = group.getStrokePath();
    if (!path)
        return true;
    const Node result = transformCopy(path, state);
    if (!result || result == path)
        return bool(result);
    if (result->getNodeType() != eNodePath)
        throwError(errUndefined);
    group.setStrokePath(staticCast<IDOMPathNode>(result));
    changed = true;
    return true;
}

bool CTransformCommon::transformClippedContent(IDOMCharPathGroup& group, bool& changed, const State& state) {
    const Node content = group.getClippedContent();
    if (!content)
        return true;
    Node result = transformCopy(content, state);
    if (!result || result == content)
        return bool(result);
    // The clipped content has to be a group. If a hook turns it into a single path, for example,
    // that path becomes the only child of a new group.
    if (!dynamicCast<IDOMGroup>(result)) {
        const Node wrapper = IDOMGroup::create(m_factory);
        wrapper->appendChild(result);
        result = wrapper;
    }
    group.setClippedContent(result);
    changed = true;
    return true;
}

Node CTransformCommon::transformCharPathGroup(Ref<IDOMCharPathGroup> group, bool& changed, bool descend,
                                              const State& state) {
    // Either part can make the whole group vanish. When the stroke path is gone, the clipped
    // content isn't looked at any more, and the children aren't walked.
    if (!transformStrokePath(*group, changed, state) || !transformClippedContent(*group, changed, state))
        return nullptr;
    if (descend)
        transformChildren(*group, changed, state);
    return group;
}

// ----- marks

Node CTransformCommon::transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) {
    // For a path with a fill but no stroke, a fill that turns into null leaves nothing to paint,
    // and the path is dropped unless it has a target. A path that had neither brush to begin with
    // stays, because null equals null and the comparison finds no change.
    const Brush fill = path->getFill(), stroke = path->getStroke();
    const Brush newFill = fill ? transformBrush(fill, eBrushUseFill, state) : nullptr;
    const Brush newStroke = stroke ? transformBrush(stroke, eBrushUseStroke, state) : nullptr;
    if (newFill != fill || newStroke != stroke) {
        if (!newFill && !newStroke && !path->getTarget())
            return nullptr;
        path->setFill(newFill);
        path->setStroke(newStroke);
        changed = true;
    }
    if (!transformOpacityMask(*path, changed, state))
        return nullptr;
    return path;
}

void CTransformCommon::transformRunFont(IDOMGlyphs& glyphs, bool& changed, const State& state) {
    const Font font = glyphs.getFont();
    const uint32_t faceIndex = glyphs.getFontFaceIndex();
    const double size = glyphs.getFontRenderingEmSize();
    State scaled = state;
    // The font gets the run's matrix with the em size multiplied in and the y axis turned round.
    // At size 12 the factor is {12, 0, 0, -12, 0, 0}, which takes the point (0.5, 1) to (6, -12).
    // Only the copy of the state is scaled.
    multiplyMatrix(scaled.matrix, {size, 0, 0, -size, 0, 0});
    uint32_t newFaceIndex = faceIndex;
    const Font newFont = transformFont(font, newFaceIndex, scaled);
    // Another face of the same font counts as a change, too.
    if (newFont == font && newFaceIndex == faceIndex)
        return;
    glyphs.setFont(newFont);
    glyphs.setFontFaceIndex(newFaceIndex);
    changed = true;
}

// A run that loses its fill or is hidden by its mask is dropped before its font is looked at,
// which spares the work on the font. A run that had no fill from the start isn't dropped for that
// reason.
Node CTransformCommon::transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) {
    const Brush fill = glyphs->getFill();
    if (const Brush newFill = fill ? transformBrush(fill, eBrushUseFill, state) : nullptr; newFill != fill) {
        // Invisible text is there to be found, and the runs of a char path group for their outlines.
        const IDOMNode* const parent = glyphs->parentNode();
        if (!newFill && !glyphs->isInvisible() && !(parent && parent->getNodeType() == eNodeCharPathGroup))
            return nullptr;
        glyphs->setFill(newFill);
        changed = true;
    }
    if (!transformOpacityMask(*glyphs, changed, state))
        return nullptr;
    if (m_options.openTypeFonts || m_options.type3Fonts)
        transformRunFont(*glyphs, changed, state);
    return glyphs;
}

// ----- forms

Node CTransformCommon::transformForm(Ref<IDOMForm> form, bool& changed, bool descend, const State& state) {
    if (descend)
        transformChildren(*form, changed, state);
    return form;
}

Node CTransformCommon::transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) {
    if (!transformOpacityMask(*instance, changed, state))
        return nullptr;
    const shared_ptr<IDOMForm> form = instance->getForm();
    // An instance without a form has null on both sides of the comparison and comes back as it is.
    // Otherwise only this instance is pointed to the new form, since other instances may still
    // show the old one.
    const shared_ptr<IDOMForm> newForm = form ? transformSharedForm(form, state) : nullptr;
    if (newForm == form)
        return instance;
    if (!newForm)
        return nullptr;
    instance->setForm(newForm);
    changed = true;
    return instance;
}

Node CTransformCommon::transformAnnotationAppearance(Ref<IDOMAnnotationAppearance> appearance, bool& changed,
                                                     const State& state) {
    const shared_ptr<IDOMForm> form = appearance->getForm();
    IDOMAnnotationAppearance::Data data;
    data.form = form ? transformSharedForm(form, state) : nullptr;
    if (data.form == form)
        return appearance;
    if (!data.form)
        return nullptr;
    // init takes the whole Data at once, so the object number, the generation and the DOM ID have
    // to go along with the new form.
    data.objectNumber = appearance->getObjectNumber();
    data.generation = appearance->getGeneration();
    data.domID = appearance->getDOMID();
    appearance->init(&data);
    changed = true;
    return appearance;
}

// ----- fonts

Font CTransformCommon::transformOpenTypeFont(Ref<IDOMFontOpenType> font, uint32_t&, const State&) { return font; }

Font CTransformCommon::transformType3Font(Ref<IDOMType3Font> font, const State& state) {
    // transformFont searches this chain and so stops at a glyph that shows text in its own font.
    // The cast gives the IDOMFont address that it compares. The link lies on the stack and is
    // valid only during this call.
    const State::CEnclosing enclosing{static_cast<IDOMFont*>(font.get()), state.enclosing};
    State inside = state;
    inside.enclosing = &enclosing;
    // A glyph is shown in any number of places.
    inside.hasBounds = false;
    inside.clip = nullptr;

    CEDLVector<shared_ptr<IDOMGlyph>> glyphs = font->getGlyphs();
    bool changed = false;
    for (shared_ptr<IDOMGlyph>& glyph : glyphs) {
        // This is worked out for each glyph from the outer state, so an uncoloured glyph doesn't
        // pass its setting on to a coloured one after it.
        inside.uncoloredPattern = state.uncoloredPattern || !glyph->isColored();
        Node result = transformShared(glyph, inside);
        if (result.get() == glyph.get())
            continue;
        // A glyph that paints nothing still advances the pen.
        if (!result)
            result = glyph->cloneNode(m_factory);
        if (result->getNodeType() != eNodeGlyph)
            throwError(errUndefined);
        glyph = staticCast<IDOMGlyph>(result);
        changed = true;
    }
    if (!changed)
        return font;
    // The new font takes all the glyphs in their old order, changed or not. The font that came in
    // isn't edited, because other runs and pages may show it.
    const shared_ptr<IDOMType3Font> copy = cloneObject(*font, m_factory);
    copy->clearGlyphs();
    for (const shared_ptr<IDOMGlyph>& glyph : glyphs)
        copy->addGlyph(glyph);
    return copy;
}

} // namespace DrunVexa
