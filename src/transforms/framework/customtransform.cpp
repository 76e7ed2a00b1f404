/*
 * Lets a caller's object take part in the walk over a document without deriving from the walk.
 * CCustomTransform overrides the walk's hooks and hands each call to the caller's body, together
 * with a generic implementation. The body does its own work, calls the generic implementation, or
 * does both; the hooks it doesn't override forward there by default. The generic implementation
 * runs the walk's own version of the hook on the same walk object, and the hooks which that
 * version calls for nested objects come to the body again. Thus a body sees inner objects only as
 * long as it, or the default, calls the generic hook for the outer ones.
 */
#include "transforms/framework/customtransform.h"

#include "transforms/framework/transformcommon.h"

#include "controller/edlerror.h"
#include "drunvexa/annotation.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

using Body = ICustomTransform::IImplementation;
using Node = Body::Node;
using Brush = Body::Brush;
using Font = Body::Font;

// Turns a caller's pointer into a reference and raises errBadArguments if it is null. The create
// functions use it on the body, so that a missing one is reported at once and not in the midst of
// a walk. The default hooks use it on their generic argument.
Body& checked(Body* implementation) {
    if (!implementation)
        throwError(errBadArguments);
    return *implementation;
}

// The way back from a body to the walk's own hooks.
class CGenericImplementation : public Body {
public:
    // Only binds the reference. It must not call into the walk, because it runs while the
    // CCustomTransform that owns this object is still being constructed.
    explicit CGenericImplementation(CTransformCommon& walk) : m_walk(walk) {}

    // The qualified name is essential here and in all the hooks below: it switches off virtual
    // dispatch. A plain m_walk.transformAnnotation(annotation) would end up in the override of
    // CCustomTransform, which calls the body, which calls this method again, without end.
    void transformAnnotation(Body*, Ref<IAnnotation> annotation) override {
        m_walk.CTransformCommon::transformAnnotation(annotation);
    }
    // The unnamed first argument is ignored in this whole class, as there is no further
    // implementation behind it. That is why callers may pass null for it.
    shared_ptr<IAnnotationAppearance> transformAppearance(Body*, Ref<IAnnotationAppearance> appearance) override {
        return m_walk.CTransformCommon::transformAppearance(appearance);
    }
    shared_ptr<IDOMColor> transformColor(Body*, Ref<IDOMColor> color, const State& state) override {
        return m_walk.CTransformCommon::transformColor(color, state);
    }
    shared_ptr<IDOMColorSpace> transformColorSpace(Body*, Ref<IDOMColorSpace> space, const State& state) override {
        return m_walk.CTransformCommon::transformColorSpace(space, state);
    }
    // The walk's version looks up the image's colour space and gives it to the virtual
    // transformColorSpace. So a body that overrides only the hook for colour spaces still changes
    // images.
    shared_ptr<IDOMImage> transformImage(Body*, Ref<IDOMImage> image, const State& state) override {
        return m_walk.CTransformCommon::transformImage(image, state);
    }
    // The flag is handed through by reference, so whatever the walk's version writes to it arrives
    // in the variable of whoever called this hook.
    Node transform(Body*, Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        return m_walk.CTransformCommon::transform(node, changed, descend, state);
    }
    Node transformFixedPage(Body*, Ref<IDOMFixedPage> page, bool& changed, bool descend, const State& state) override {
        return m_walk.CTransformCommon::transformFixedPage(page, changed, descend, state);
    }
    Node transformGroup(Body*, Ref<IDOMGroup> group, bool& changed, bool descend, const State& state) override {
        return m_walk.CTransformCommon::transformGroup(group, changed, descend, state);
    }
    Node transformCharPathGroup(Body*, Ref<IDOMCharPathGroup> group, bool& changed, bool descend,
                                const State& state) override {
        return m_walk.CTransformCommon::transformCharPathGroup(group, changed, descend, state);
    }
    Node transformTransparencyGroup(Body*, Ref<IDOMTransparencyGroup> group, bool& changed, bool descend,
                                    const State& state) override {
        return m_walk.CTransformCommon::transformTransparencyGroup(group, changed, descend, state);
    }
    Node transformCanvas(Body*, Ref<IDOMCanvas> canvas, bool& changed, bool descend, const State& state) override {
        return m_walk.CTransformCommon::transformCanvas(canvas, changed, descend, state);
    }
    Node transformGlyphs(Body*, Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        return m_walk.CTransformCommon::transformGlyphs(glyphs, changed, state);
    }
    // The face index goes through by reference like the flag of the node hooks, so a font and its
    // index stay together on the way back.
    Font transformFont(Body*, Ref<IDOMFont> font, uint32_t& faceIndex, const State& state) override {
        return m_walk.CTransformCommon::transformFont(font, faceIndex, state);
    }
    Node transformPathNode(Body*, Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        return m_walk.CTransformCommon::transformPathNode(path, changed, state);
    }
    Node transformVisualRoot(Body*, Ref<IDOMVisualRoot> root, bool& changed, bool descend,
                             const State& state) override {
        return m_walk.CTransformCommon::transformVisualRoot(root, changed, descend, state);
    }
    Node transformForm(Body*, Ref<IDOMForm> form, bool& changed, bool descend, const State& state) override {
        return m_walk.CTransformCommon::transformForm(form, changed, descend, state);
    }
    Node transformFormInstance(Body*, Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        return m_walk.CTransformCommon::transformFormInstance(instance, changed, state);
    }
    // Brushes within brushes come by here again: the walk calls the virtual transformBrush for the
    // sub-brush of a masked brush and for the alternates of an image brush. It passes the brushUse
    // of the state as the use in these calls.
    Brush transformBrush(Body*, Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        return m_walk.CTransformCommon::transformBrush(brush, use, state);
    }
    // Asks the virtual transformColor for the new colour, so overriding that one hook is enough to
    // recolour solid brushes.
    Brush transformSolidColorBrush(Body*, Ref<IDOMSolidColorBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformSolidColorBrush(brush, state);
    }
    shared_ptr<IDOMGradientStop> transformGradientStop(Body*, Ref<IDOMGradientStop> stop, const State& state) override {
        return m_walk.CTransformCommon::transformGradientStop(stop, state);
    }
    // The walk's version calls the virtual transformGradientStop for each stop, and that in turn
    // calls transformColor. The step shared by both kinds of gradient, transformGradientBrush, has
    // no hook in the body.
    Brush transformLinearGradientBrush(Body*, Ref<IDOMLinearGradientBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformLinearGradientBrush(brush, state);
    }
    Brush transformRadialGradientBrush(Body*, Ref<IDOMRadialGradientBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformRadialGradientBrush(brush, state);
    }
    Brush transformVisualBrush(Body*, Ref<IDOMVisualBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformVisualBrush(brush, state);
    }
    // Handles the alternates along with the main image. A body that doesn't call this has to see
    // to the alternates itself.
    Brush transformImageBrush(Body*, Ref<IDOMImageBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformImageBrush(brush, state);
    }
    Brush transformTilingPatternBrush(Body*, Ref<IDOMTilingPatternBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformTilingPatternBrush(brush, state);
    }
    // Changes the colour space and, where the component count stays the same, the background
    // through transformColor. Where the count differs, the conversion of the copied brush covers
    // it and transformColor isn't called here.
    Brush transformShadingPatternBrush(Body*, Ref<IDOMShadingPatternBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformShadingPatternBrush(brush, state);
    }
    // Doesn't return null when the mask's group loses its content, but a mask with an empty group,
    // so null is no sign to wait for here.
    Brush transformSoftMaskBrush(Body*, Ref<IDOMSoftMaskBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformSoftMaskBrush(brush, state);
    }
    // Where image brushes are dispatched, the walk's version first calls the virtual
    // transformImageBrush with the masked brush itself. The body therefore gets one masked brush
    // in both hooks, first here and then as an image brush, before its sub-brush arrives in
    // transformBrush.
    Brush transformMaskedBrush(Body*, Ref<IDOMMaskedBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformMaskedBrush(brush, state);
    }
    Brush transformNullBrush(Body*, Ref<IDOMNullBrush> brush, const State& state) override {
        return m_walk.CTransformCommon::transformNullBrush(brush, state);
    }

private:
    // Not owned. The walk is the very CCustomTransform that has this object as a member, so the
    // reference is valid for as long as this object exists.
    CTransformCommon& m_walk;
};

// Which hooks a body overrides can't be known here, so every kind of object is switched on. With
// colors off, for instance, shading brushes and the colour spaces of images would be passed over,
// and the body would never be asked about them. The state belongs in the cache key because a body
// may answer differently for the same object in another state.
CTransformOptions dispatchEverything(const CTransformTracking& tracking) {
    return {.colors = true,
            .images = true,
            .shadings = true,
            .openTypeFonts = true,
            .type3Fonts = true,
            .tracking = tracking,
            .stateInCacheKey = true};
}

// The walk's side of the bridge. Its overrides hold no logic: each passes its arguments on
// unchanged, with m_generic in front, and returns what the body returns. A hook added to the walk
// needs an override here, a method in CGenericImplementation and a default in the body, or bodies
// can't take part in it.
class CCustomTransform : public CTransform<ICustomTransform> {
public:
    // The body comes as a reference, already checked for null by the create functions. The second
    // argument only settles ownership, and must be null or point to the same body.
    CCustomTransform(Ref<IDrunVexa> root, Body& body, const std::shared_ptr<Body>& ownedBody, Ref<IAbort> abort,
                     const CTransformTracking& tracking)
        : CTransform(root, abort, dispatchEverything(tracking)), m_ownedBody(ownedBody), m_body(body) {}

    void transformAnnotation(Ref<IAnnotation> annotation) override {
        m_body.transformAnnotation(&m_generic, annotation);
    }
    shared_ptr<IAnnotationAppearance> transformAppearance(Ref<IAnnotationAppearance> appearance) override {
        return m_body.transformAppearance(&m_generic, appearance);
    }
    // Called by the walk for colours in solid brushes, gradient stops, shading backgrounds, tiling
    // patterns and soft mask backdrops, so the body meets them all in one hook.
    shared_ptr<IDOMColor> transformColor(Ref<IDOMColor> color, const State& state) override {
        return m_body.transformColor(&m_generic, color, state);
    }
    shared_ptr<IDOMColorSpace> transformColorSpace(Ref<IDOMColorSpace> space, const State& state) override {
        return m_body.transformColorSpace(&m_generic, space, state);
    }
    shared_ptr<IDOMImage> transformImage(Ref<IDOMImage> image, const State& state) override {
        return m_body.transformImage(&m_generic, image, state);
    }
    // The general entry for nodes, beside the hooks for the single kinds. A body that overrides it
    // and neither calls the generic version nor those hooks itself cuts off everything beneath the
    // node.
    Node transform(Ref<IDOMNode> node, bool& changed, bool descend, const State& state) override {
        return m_body.transform(&m_generic, node, changed, descend, state);
    }
    Node transformFixedPage(Ref<IDOMFixedPage> page, bool& changed, bool descend, const State& state) override {
        return m_body.transformFixedPage(&m_generic, page, changed, descend, state);
    }
    Node transformGroup(Ref<IDOMGroup> group, bool& changed, bool descend, const State& state) override {
        return m_body.transformGroup(&m_generic, group, changed, descend, state);
    }
    Node transformCharPathGroup(Ref<IDOMCharPathGroup> group, bool& changed, bool descend,
                                const State& state) override {
        return m_body.transformCharPathGroup(&m_generic, group, changed, descend, state);
    }
    Node transformTransparencyGroup(Ref<IDOMTransparencyGroup> group, bool& changed, bool descend,
                                    const State& state) override {
        return m_body.transformTransparencyGroup(&m_generic, group, changed, descend, state);
    }
    Node transformCanvas(Ref<IDOMCanvas> canvas, bool& changed, bool descend, const State& state) override {
        return m_body.transformCanvas(&m_generic, canvas, changed, descend, state);
    }
    Node transformGlyphs(Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) override {
        return m_body.transformGlyphs(&m_generic, glyphs, changed, state);
    }
    // The index is the caller's variable, so a body which returns another font can set the
    // matching face at the same time.
    Font transformFont(Ref<IDOMFont> font, uint32_t& faceIndex, const State& state) override {
        return m_body.transformFont(&m_generic, font, faceIndex, state);
    }
    Node transformPathNode(Ref<IDOMPathNode> path, bool& changed, const State& state) override {
        return m_body.transformPathNode(&m_generic, path, changed, state);
    }
    Node transformVisualRoot(Ref<IDOMVisualRoot> root, bool& changed, bool descend, const State& state) override {
        return m_body.transformVisualRoot(&m_generic, root, changed, descend, state);
    }
    Node transformForm(Ref<IDOMForm> form, bool& changed, bool descend, const State& state) override {
        return m_body.transformForm(&m_generic, form, changed, descend, state);
    }
    Node transformFormInstance(Ref<IDOMFormInstance> instance, bool& changed, const State& state) override {
        return m_body.transformFormInstance(&m_generic, instance, changed, state);
    }
    Brush transformBrush(Ref<IDOMBrush> brush, eBrushUse use, const State& state) override {
        return m_body.transformBrush(&m_generic, brush, use, state);
    }
    // The result must follow the walk's convention: the same object for no change, another one as
    // the replacement, null for removal. Nothing here checks or alters it.
    Brush transformSolidColorBrush(Ref<IDOMSolidColorBrush> brush, const State& state) override {
        return m_body.transformSolidColorBrush(&m_generic, brush, state);
    }
    shared_ptr<IDOMGradientStop> transformGradientStop(Ref<IDOMGradientStop> stop, const State& state) override {
        return m_body.transformGradientStop(&m_generic, stop, state);
    }
    Brush transformLinearGradientBrush(Ref<IDOMLinearGradientBrush> brush, const State& state) override {
        return m_body.transformLinearGradientBrush(&m_generic, brush, state);
    }
    Brush transformRadialGradientBrush(Ref<IDOMRadialGradientBrush> brush, const State& state) override {
        return m_body.transformRadialGradientBrush(&m_generic, brush, state);
    }
    Brush transformVisualBrush(Ref<IDOMVisualBrush> brush, const State& state) override {
        return m_body.transformVisualBrush(&m_generic, brush, state);
    }
    // Also reached with masked brushes, by way of transformMaskedBrush. If the body returns
    // another kind of brush for one of these, the walk takes it as the final result and doesn't go
    // on to the sub-brush.
    Brush transformImageBrush(Ref<IDOMImageBrush> brush, const State& state) override {
        return m_body.transformImageBrush(&m_generic, brush, state);
    }
    Brush transformTilingPatternBrush(Ref<IDOMTilingPatternBrush> brush, const State& state) override {
        return m_body.transformTilingPatternBrush(&m_generic, brush, state);
    }
    Brush transformShadingPatternBrush(Ref<IDOMShadingPatternBrush> brush, const State& state) override {
        return m_body.transformShadingPatternBrush(&m_generic, brush, state);
    }
    Brush transformSoftMaskBrush(Ref<IDOMSoftMaskBrush> brush, const State& state) override {
        return m_body.transformSoftMaskBrush(&m_generic, brush, state);
    }
    Brush transformMaskedBrush(Ref<IDOMMaskedBrush> brush, const State& state) override {
        return m_body.transformMaskedBrush(&m_generic, brush, state);
    }
    Brush transformNullBrush(Ref<IDOMNullBrush> brush, const State& state) override {
        return m_body.transformNullBrush(&m_generic, brush, state);
    }

private:
    // Is never called through, and serves only to keep the body alive as long as the transform. It
    // is null if the caller looks after the lifetime.
    const std::shared_ptr<Body> m_ownedBody; // or null
    // Used for all calls, whoever owns the body. As the owning pointer is declared before it, that
    // one is destroyed after m_generic, so the body outlives the generic implementation.
    Body& m_body;
    // Belongs to this one transform and is what every hook of the body receives. A body shared by
    // two transforms gets a different one from each, so it should use the argument and not keep
    // the pointer.
    CGenericImplementation m_generic{*this};
};

} // namespace

// The defaults from here on make an empty body behave like the plain walk. They pass null as the
// next generic argument, since CGenericImplementation needs none. If a caller hands in a body of
// its own as the generic one, any hook that this body leaves to the default then fails with
// errBadArguments.
void Body::transformAnnotation(Body* generic, Ref<IAnnotation> annotation) {
    checked(generic).transformAnnotation(nullptr, annotation);
}
shared_ptr<IAnnotationAppearance> Body::transformAppearance(Body* generic, Ref<IAnnotationAppearance> appearance) {
    return checked(generic).transformAppearance(nullptr, appearance);
}
shared_ptr<IDOMColor> Body::transformColor(Body* generic, Ref<IDOMColor> color, const State& state) {
    return checked(generic).transformColor(nullptr, color, state);
}
shared_ptr<IDOMColorSpace> Body::transformColorSpace(Body* generic, Ref<IDOMColorSpace> space, const State& state) {
    return checked(generic).transformColorSpace(nullptr, space, state);
}
shared_ptr<IDOMImage> Body::transformImage(Body* generic, Ref<IDOMImage> image, const State& state) {
    return checked(generic).transformImage(nullptr, image, state);
}
// Both the result and the flag come from the generic hook untouched, so the walk can't tell a
// default hook from no hook.
Node Body::transform(Body* generic, Ref<IDOMNode> node, bool& changed, bool descend, const State& state) {
    return checked(generic).transform(nullptr, node, changed, descend, state);
}
Node Body::transformFixedPage(Body* generic, Ref<IDOMFixedPage> page, bool& changed, bool descend, const State& state) {
    return checked(generic).transformFixedPage(nullptr, page, changed, descend, state);
}
Node Body::transformGroup(Body* generic, Ref<IDOMGroup> group, bool& changed, bool descend, const State& state) {
    return checked(generic).transformGroup(nullptr, group, changed, descend, state);
}
Node Body::transformCharPathGroup(Body* generic, Ref<IDOMCharPathGroup> group, bool& changed, bool descend,
                                  const State& state) {
    return checked(generic).transformCharPathGroup(nullptr, group, changed, descend, state);
}
Node Body::transformTransparencyGroup(Body* generic, Ref<IDOMTransparencyGroup> group, bool& changed, bool descend,
                                      const State& state) {
    return checked(generic).transformTransparencyGroup(nullptr, group, changed, descend, state);
}
Node Body::transformCanvas(Body* generic, Ref<IDOMCanvas> canvas, bool& changed, bool descend, const State& state) {
    return checked(generic).transformCanvas(nullptr, canvas, changed, descend, state);
}
Node Body::transformGlyphs(Body* generic, Ref<IDOMGlyphs> glyphs, bool& changed, const State& state) {
    return checked(generic).transformGlyphs(nullptr, glyphs, changed, state);
}
// The reference to the index must be handed on and not a copy, or a new index would be lost on the
// way back to the walk.
Font Body::transformFont(Body* generic, Ref<IDOMFont> font, uint32_t& faceIndex, const State& state) {
    return checked(generic).transformFont(nullptr, font, faceIndex, state);
}
Node Body::transformPathNode(Body* generic, Ref<IDOMPathNode> path, bool& changed, const State& state) {
    return checked(generic).transformPathNode(nullptr, path, changed, state);
}
Node Body::transformVisualRoot(Body* generic, Ref<IDOMVisualRoot> root, bool& changed, bool descend,
                               const State& state) {
    return checked(generic).transformVisualRoot(nullptr, root, changed, descend, state);
}
Node Body::transformForm(Body* generic, Ref<IDOMForm> form, bool& changed, bool descend, const State& state) {
    return checked(generic).transformForm(nullptr, form, changed, descend, state);
}
Node Body::transformFormInstance(Body* generic, Ref<IDOMFormInstance> instance, bool& changed, const State& state) {
    return checked(generic).transformFormInstance(nullptr, instance, changed, state);
}
Brush Body::transformBrush(Body* generic, Ref<IDOMBrush> brush, eBrushUse use, const State& state) {
    return checked(generic).transformBrush(nullptr, brush, use, state);
}
// With a body that overrides only transformColor, a solid brush takes this way: the override in
// CCustomTransform, this default, CGenericImplementation, the walk's transformSolidColorBrush.
// That one calls the virtual transformColor, which leads back to CCustomTransform and at last to
// the body's own hook.
Brush Body::transformSolidColorBrush(Body* generic, Ref<IDOMSolidColorBrush> brush, const State& state) {
    return checked(generic).transformSolidColorBrush(nullptr, brush, state);
}
shared_ptr<IDOMGradientStop> Body::transformGradientStop(Body* generic, Ref<IDOMGradientStop> stop,
                                                         const State& state) {
    return checked(generic).transformGradientStop(nullptr, stop, state);
}
Brush Body::transformLinearGradientBrush(Body* generic, Ref<IDOMLinearGradientBrush> brush, const State& state) {
    return checked(generic).transformLinearGradientBrush(nullptr, brush, state);
}
Brush Body::transformRadialGradientBrush(Body* generic, Ref<IDOMRadialGradientBrush> brush, const State& state) {
    return checked(generic).transformRadialGradientBrush(nullptr, brush, state);
}
Brush Body::transformVisualBrush(Body* generic, Ref<IDOMVisualBrush> brush, const State& state) {
    return checked(generic).transformVisualBrush(nullptr, brush, state);
}
Brush Body::transformImageBrush(Body* generic, Ref<IDOMImageBrush> brush, const State& state) {
    return checked(generic).transformImageBrush(nullptr, brush, state);
}
Brush Body::transformTilingPatternBrush(Body* generic, Ref<IDOMTilingPatternBrush> brush, const State& state) {
    return checked(generic).transformTilingPatternBrush(nullptr, brush, state);
}
Brush Body::transformShadingPatternBrush(Body* generic, Ref<IDOMShadingPatternBrush> brush, const State& state) {
    return checked(generic).transformShadingPatternBrush(nullptr, brush, state);
}
Brush Body::transformSoftMaskBrush(Body* generic, Ref<IDOMSoftMaskBrush> brush, const State& state) {
    return checked(generic).transformSoftMaskBrush(nullptr, brush, state);
}
// Even if a body leaves this hook alone, its transformImageBrush and transformBrush can still be
// called for the parts of a masked brush, as the generic version dispatches to them.
Brush Body::transformMaskedBrush(Body* generic, Ref<IDOMMaskedBrush> brush, const State& state) {
    return checked(generic).transformMaskedBrush(nullptr, brush, state);
}
Brush Body::transformNullBrush(Body* generic, Ref<IDOMNullBrush> brush, const State& state) {
    return checked(generic).transformNullBrush(nullptr, brush, state);
}

// The caller keeps ownership: the null in the call stands for the owned body. The body has to live
// until the last reference to the transform is gone.
shared_ptr<ICustomTransform> ICustomTransform::create(const shared_ptr<IDrunVexa>& root, Body* implementation,
                                                      const shared_ptr<IAbort>& abort,
                                                      const CTransformTracking& tracking) {
    return new CRCObjectSingle<CCustomTransform>(root, checked(implementation), nullptr, abort, tracking);
}

// An empty std::shared_ptr is refused like a null pointer, through get(). The transform stores a
// copy of the pointer, so the caller may release its own right after the call.
shared_ptr<ICustomTransform> ICustomTransform::create(const shared_ptr<IDrunVexa>& root,
                                                      const std::shared_ptr<Body>& implementation,
                                                      const shared_ptr<IAbort>& abort,
                                                      const CTransformTracking& tracking) {
    return new CRCObjectSingle<CCustomTransform>(root, checked(implementation.get()), implementation, abort, tracking);
}

} // namespace DrunVexa
