/*
 * Implements the path node and the functions that create one. Creation fills a record, and init
 * turns it into a look: transform, brushes, geometry, and one style value for the rest. Getters
 * and setters read or replace parts of that look under the node's lock, while drawing code may
 * borrow it without the lock. Splitting fill from stroke and making a shape work on a private
 * copy, so that the lock is held only while copying. Bounds are derived from geometry, stroke,
 * clip and transform, in that order.
 */
#include "dom/nodes/dompath.h"

#include "dom/paint/dombrush.h"
#include "dom/nodes/domcanvas.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolorspace.h"
#include "dom/geometry/domgeometry.h"
#include "dom/resources/domimage.h"
#include "dom/paint/domimagebrush.h"
#include "dom/domproperties.h"
#include "dom/domregister.h"
#include "dom/geometry/domshape.h"
#include "dom/domrecord.h"
#include "dom/nodes/pathlook.h"

#include "common/support/drunshapes.h"
#include "controller/edllock.h"
#include "controller/hostservices.h"
#include "dom/nodes/contentdetails.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMPathNode::Data, Data);

// Keeps the path's appearance in m_look, so that a copy takes one assignment and a drawing thread
// needs one reference. Brushes, masks, geometry and clip are held by shared pointer: paths may
// have them in common, and copying a path doesn't duplicate them.
class CDOMPathNode : public IDOMPathNode {
public:
    const CClassID& getClassID() const override { return classid::CDOMPathNode; }
    eDOMNodeType getNodeType() const override { return eNodePath; }

    bool init(CClassParams* params) override {
        // The cast gives null for a null pointer as well as for a record of another class. Both
        // are refused before anything in the node has changed.
        auto* record = dynamic_cast<Data*>(params);
        if (!record)
            return false;
        // The lock is held to the end, so that a getter on another thread sees either the old look
        // or the new one, but no mixture.
        std::lock_guard lock(m_lock);
        CDOMPathStyle style;
        style.thickness = record->strokeThickness;
        style.miterLimit = record->strokeMiterLimit;
        style.dashOffset = record->strokeDashOffset;
        style.lineJoin = record->strokeLineJoin;
        style.startLineCap = record->strokeStartLineCap;
        style.endLineCap = record->strokeEndLineCap;
        style.dashCap = record->strokeDashCap;
        style.miterStyle = record->strokeMiterStyle;
        style.opacity = record->opacity;
        style.blendMode = record->blendMode;
        style.thin = record->thinStroke;
        style.adjusted = record->strokeAdjust;
        style.strokeOverprint = record->strokeOverprint;
        style.fillOverprint = record->fillOverprint;
        style.overprintMode = record->overprintMode;
        // The style keeps the edge mode as one flag, and getEdgeMode turns it back into the enum.
        style.aliased = record->edgeMode == eEdgeAliased;
        style.snapsToDevicePixels = record->snapsToDevicePixels;
        // The record has no dashes. As the style is replaced as a whole below, the node's present
        // dashes must be carried over here or they would be lost.
        style.dashes = m_look.style.get().dashes;
        style.clip = record->clip;
        style.opacityMask = record->opacityMask;
        style.target = record->target;
        style.language = record->language;
        style.automationName = record->automationName;
        style.automationHelpText = record->automationHelpText;
        m_look.style = style;
        m_look.renderTransform = record->renderTransform;
        m_look.fill = record->fill;
        m_look.stroke = record->stroke;
        m_look.geometry = record->geometry;
        return true;
    }

    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        // The output is cleared first, so that a caller who gets false is left with null and not
        // with an older object.
        copy.reset();
        // The factory is required but otherwise unused, since makeCopy allocates the node
        // directly.
        if (!factory)
            return false;
        copy = makeCopy();
        return true;
    }

    Matrix getRenderTransform() const override {
        std::lock_guard lock(m_lock);
        // The result is a copy, made before the lock is released, so a later change to the path
        // can't reach the caller's matrix.
        return m_look.renderTransform.get();
    }
    void setRenderTransform(const Matrix& transform) override { set(m_look.renderTransform, CSharedMatrix(transform)); }
    // Style values are read and written through pointers to members of CDOMPathStyle. The
    // overloads of get and set that take these find the field inside the style while they hold the
    // lock.
    float getOpacity() const override { return get(&CDOMPathStyle::opacity); }
    void setOpacity(float opacity) override {
        // NaN is refused too, since both comparisons are false for it. The check comes before the
        // lock, and a refused value leaves the node as it was.
        requireArgument(opacity >= 0 && opacity <= 1);
        set(&CDOMPathStyle::opacity, opacity);
    }
    eBlendMode getBlendMode() const override { return get(&CDOMPathStyle::blendMode); }
    void setBlendMode(eBlendMode mode) override {
        requireArgument(mode >= 0 && mode <= eBlendLuminosity);
        set(&CDOMPathStyle::blendMode, mode);
    }
    eEdgeMode getEdgeMode() const override { return get(&CDOMPathStyle::aliased) ? eEdgeAliased : eEdgeNormal; }
    void setEdgeMode(eEdgeMode mode) override {
        requireArgument(mode <= eEdgeAliased);
        set(&CDOMPathStyle::aliased, mode == eEdgeAliased);
    }

    double getStrokeThickness() const override { return get(&CDOMPathStyle::thickness); }
    void setStrokeThickness(double thickness) override { set(&CDOMPathStyle::thickness, thickness); }
    bool getThinStroke() const override { return get(&CDOMPathStyle::thin); }
    void setThinStroke(bool thin) override { set(&CDOMPathStyle::thin, thin); }
    double getStrokeMiterLimit() const override { return get(&CDOMPathStyle::miterLimit); }
    void setStrokeMiterLimit(double limit) override { set(&CDOMPathStyle::miterLimit, limit); }
    eMiterStyle getStrokeMiterStyle() const override { return get(&CDOMPathStyle::miterStyle); }
    void setStrokeMiterStyle(eMiterStyle style) override {
        requireArgument(style <= eMiterBeveled);
        set(&CDOMPathStyle::miterStyle, style);
    }
    double getStrokeDashOffset() const override { return get(&CDOMPathStyle::dashOffset); }
    void setStrokeDashOffset(double offset) override { set(&CDOMPathStyle::dashOffset, offset); }
    eLineJoin getStrokeLineJoin() const override { return get(&CDOMPathStyle::lineJoin); }
    void setStrokeLineJoin(eLineJoin join) override { set(&CDOMPathStyle::lineJoin, join); }
    eLineCap getStrokeStartLineCap() const override { return get(&CDOMPathStyle::startLineCap); }
    void setStrokeStartLineCap(eLineCap cap) override { set(&CDOMPathStyle::startLineCap, cap); }
    eLineCap getStrokeEndLineCap() const override { return get(&CDOMPathStyle::endLineCap); }
    void setStrokeEndLineCap(eLineCap cap) override { set(&CDOMPathStyle::endLineCap, cap); }
    eLineCap getStrokeDashCap() const override { return get(&CDOMPathStyle::dashCap); }
    void setStrokeDashCap(eLineCap cap) override { set(&CDOMPathStyle::dashCap, cap); }

    bool getSnapsToDevicePixels() const override { return get(&CDOMPathStyle::snapsToDevicePixels); }
    void setSnapsToDevicePixels(bool snaps) override { set(&CDOMPathStyle::snapsToDevicePixels, snaps); }
    CEDLWString getLanguage() const override { return get(&CDOMPathStyle::language); }
    void setLanguage(const CEDLWString& language) override { set(&CDOMPathStyle::language, language); }
    shared_ptr<IDOMTarget> getTarget() const override { return get(&CDOMPathStyle::target); }
    void setTarget(const shared_ptr<IDOMTarget>& target) override { set(&CDOMPathStyle::target, target); }
    CEDLWString getAutomationName() const override { return get(&CDOMPathStyle::automationName); }
    void setAutomationName(const CEDLWString& name) override { set(&CDOMPathStyle::automationName, name); }
    CEDLWString getAutomationHelpText() const override { return get(&CDOMPathStyle::automationHelpText); }
    void setAutomationHelpText(const CEDLWString& text) override { set(&CDOMPathStyle::automationHelpText, text); }

    bool isDashed() const override {
        std::lock_guard lock(m_lock);
        return m_look.style.get().isDashed();
    }
    CEDLVector<double> getStrokeDashArray() const override { return get(&CDOMPathStyle::dashes); }
    void setStrokeDashArray(const CEDLVector<double>& dashes) override { set(&CDOMPathStyle::dashes, dashes); }
    // Reads the size in place, which avoids copying the whole array as getStrokeDashArray does.
    uint32_t getStrokeDashCount() const override {
        std::lock_guard lock(m_lock);
        return m_look.style.get().dashes.size();
    }
    void clearStrokeDashArray() override { set(&CDOMPathStyle::dashes, CEDLVector<double>()); }
    // Reads and writes under a single lock. Built from getStrokeDashArray and setStrokeDashArray,
    // two threads that add a dash at the same time could both start from {3}, and one of the new
    // lengths would be lost. Each call copies the style, so a known list is better set at once.
    void addStrokeDash(double length) override {
        std::lock_guard lock(m_lock);
        CDOMPathStyle style = m_look.style.get();
        style.dashes.push_back(length);
        m_look.style = style;
    }

    // Takes no lock, since one would be released on return and couldn't protect the reference. The
    // caller must keep the node alive and unchanged while it reads.
    const CDOMPathLook& getLook() const override { return m_look; }

    shared_ptr<IDOMBrush> getFill() const override { return get(m_look.fill); }
    void setFill(const shared_ptr<IDOMBrush>& brush) override { set(m_look.fill, brush); }
    shared_ptr<IDOMBrush> getStroke() const override { return get(m_look.stroke); }
    void setStroke(const shared_ptr<IDOMBrush>& brush) override { set(m_look.stroke, brush); }
    shared_ptr<IDOMBrush> getOpacityMask() const override { return get(&CDOMPathStyle::opacityMask); }
    void setOpacityMask(const shared_ptr<IDOMBrush>& mask) override { set(&CDOMPathStyle::opacityMask, mask); }
    shared_ptr<IDOMPathGeometry> getGeometry() const override { return get(m_look.geometry); }
    void setGeometry(const shared_ptr<IDOMPathGeometry>& geometry) override { set(m_look.geometry, geometry); }
    shared_ptr<IDOMPathGeometry> getClip() const override { return get(&CDOMPathStyle::clip); }
    void setClip(const shared_ptr<IDOMPathGeometry>& clip) override { set(&CDOMPathStyle::clip, clip); }

    shared_ptr<IDOMNode> splitFillAndStroke(IEDLClassFactory* factory) override {
        requireArgument(factory);
        // From here on the work is done on a snapshot, so a change on another thread can't make
        // the two halves disagree.
        shared_ptr<CDOMPathNode> whole = makeCopy();
        // With only one brush there is nothing to separate, and the caller gets this very node,
        // not the copy. It must therefore not assume that the result is new.
        if (!whole->m_look.fill || !whole->m_look.stroke)
            return this;
        shared_ptr<IDOMNode> container = whole->makeContainer(factory);
        // The container takes the path's place, so it gets the user data. The halves are set to 0
        // below, so that one ID doesn't appear on three nodes.
        container->setUserData(getUserData());
        // The fill comes first because children are drawn in order and the stroke must lie on top
        // of it.
        for (bool fills : {true, false}) {
            shared_ptr<CDOMPathNode> half = whole->makeCopy();
            half->setUserData(0);
            // The container has taken over transform, opacity, mask and blend mode, so they are
            // reset here or they would apply twice: an opacity of 0.5 would end up as 0.25. The
            // clip stays on each half. It lies in the space of the geometry, which the container's
            // transform maps just as the path's own did.
            half->m_look.renderTransform = {};
            half->setOpacity(1);
            half->setOpacityMask(nullptr);
            half->setBlendMode(eBlendNormal);
            if (fills)
                half->setStroke(nullptr);
            else
                half->setFill(nullptr);
            half->markComplete();
            container->appendChild(half);
        }
        container->markComplete();
        return container;
    }

    shared_ptr<IDOMShape> getShape(const Matrix& transform, float resolution, IEDLClassFactory* factory) override {
        IDOMShape::Data data;
        data.resolution = resolution;
        // The shape is made from a copy, so the node isn't locked during this possibly long work.
        // The temporary copy lives until the end of the statement.
        data.shape = makeShapeFromPath(factory, *makeCopy(), transform, resolution);
        if (!data.shape)
            throwExplained(errUndefined, "DIZ::CDOMPathNode::getShape", "Could not make shape for path!");
        return createFromRecord<IDOMShape>(factory, classid::CDOMShape, data, errUndefined);
    }

    bool getFillOverprint() const override { return get(&CDOMPathStyle::fillOverprint); }
    void setFillOverprint(bool overprint) override { set(&CDOMPathStyle::fillOverprint, overprint); }
    bool getStrokeOverprint() const override { return get(&CDOMPathStyle::strokeOverprint); }
    void setStrokeOverprint(bool overprint) override { set(&CDOMPathStyle::strokeOverprint, overprint); }
    bool getOverprintMode() const override { return get(&CDOMPathStyle::overprintMode); }
    void setOverprintMode(bool mode) override { set(&CDOMPathStyle::overprintMode, mode); }
    bool getStrokeAdjust() const override { return get(&CDOMPathStyle::adjusted); }
    void setStrokeAdjust(bool adjust) override { set(&CDOMPathStyle::adjusted, adjust); }
    // The namespace must be written out. Without it the name would find this method itself, which
    // takes no argument. The same holds for the three methods below.
    eRenderingIntent getRenderingIntent() const override { return DIZ::getRenderingIntent(*this); }
    void setRenderingIntent(eRenderingIntent intent) override { DIZ::setRenderingIntent(*this, intent); }
    eBlackPointCompensation getBlackPointCompensation() const override { return DIZ::getBlackPointCompensation(*this); }
    void setBlackPointCompensation(eBlackPointCompensation mode) override {
        DIZ::setBlackPointCompensation(*this, mode);
    }

protected:
    // Computes the box in the path's own space and maps it at the end. The steps can't be swapped:
    // the clip also cuts the stroke, so widening comes before clipping, and the clip is given in
    // untransformed coordinates, so the transform comes last.
    bool getOwnBounds(Rect& bounds, bool applyTransform, bool applyClip) const override {
        std::lock_guard lock(m_lock);
        bounds = m_look.geometry ? m_look.geometry->getBounds(true) : emptyRect;
        // Without a geometry, or with an empty one, the result is an empty box and still a
        // success. Stopping here keeps the stroke from widening nothing into something.
        if (bounds.isEmpty())
            return true;
        if (m_look.stroke) {
            const CDOMPathStyle& style = m_look.style.get();
            // Half the thickness would do for a straight edge, but the corner of a square cap lies
            // about 0.71 thicknesses from the end of the line. The full thickness covers both.
            double reach = style.thickness;
            if (style.lineJoin == eJoinMiter)
                reach = std::max(reach, 0.5 * style.miterLimit * reach);
            bounds = {bounds.x - reach, bounds.y - reach, bounds.width + 2 * reach, bounds.height + 2 * reach};
        }
        if (const shared_ptr<IDOMPathGeometry>& clip = m_look.style.get().clip; clip && applyClip)
            intersectRect(bounds, clip->getBounds(true));
        if (applyTransform)
            transformRectBounds(m_look.renderTransform.get(), bounds);
        return true;
    }

private:
    // Serves the members that lie directly in m_look. It returns a copy, so a shared pointer is
    // counted for the caller before the lock is released.
    template<class V> V get(const V& field) const {
        std::lock_guard lock(m_lock);
        return field;
    }
    template<class V> void set(V& field, const V& value) {
        std::lock_guard lock(m_lock);
        field = value;
    }
    template<class V> V get(V CDOMPathStyle::*field) const {
        std::lock_guard lock(m_lock);
        return m_look.style.get().*field;
    }
    // The value's type isn't deduced, only the member's. A caller can therefore pass anything that
    // converts to it, such as nullptr for a mask.
    template<class V> void set(V CDOMPathStyle::*field, const std::type_identity_t<V>& value) {
        std::lock_guard lock(m_lock);
        // Setting a value that is already there ends here and saves the copy of the style.
        if (m_look.style.get().*field == value)
            return;
        // The style is changed in a copy and put back as a whole, because get lends it for reading
        // only. Both steps happen under the same lock, so changes to two different fields can't
        // undo each other.
        CDOMPathStyle style = m_look.style.get();
        style.*field = value;
        m_look.style = style;
    }

    shared_ptr<CDOMPathNode> makeCopy() const {
        // The node is allocated before the lock is taken, which keeps the locked part short. The
        // new node needs no lock of its own, as nobody else can reach it yet.
        shared_ptr<CDOMPathNode> copy = new CRCObjectSingle<CDOMNodeSingle<CDOMPathNode>>;
        std::lock_guard lock(m_lock);
        copy->m_look = m_look;
        copy->copyNodeData(this);
        return copy;
    }

    // Takes over how the two halves are composited: a plain group where that is not needed.
    shared_ptr<IDOMNode> makeContainer(IEDLClassFactory* factory) const {
        // Reads m_look without the lock, so it may be called only on a node that no other thread
        // can reach, such as the snapshot in splitFillAndStroke.
        const CDOMPathStyle& look = m_look.style.get();
        // A blend mode other than normal needs a transparency group, which takes opacity and mask
        // as well, so this case is tested first.
        if (look.blendMode != eBlendNormal)
            return IDOMTransparencyGroup::create(factory, m_look.renderTransform.get(), nullptr, look.opacity,
                                                 look.opacityMask, look.blendMode, nullptr, false, false);
        if (look.opacity == 1 && !look.opacityMask)
            return IDOMGroup::create(factory, m_look.renderTransform.get());
        // Opacity or a mask with normal blending needs only a canvas. It applies them once to the
        // finished pair: at opacity 0.5 the fill doesn't show through where the stroke covers it,
        // as it would if each half were made translucent.
        IDOMCanvas::Data data;
        data.opacity = look.opacity;
        data.opacityMask = look.opacityMask;
        data.renderTransform = m_look.renderTransform.get();
        return createFromRecord<IDOMCanvas>(factory, classid::CDOMCanvas, data);
    }

    // It is mutable so that const getters can take it. Code here that holds it works on m_look
    // directly and doesn't call the getters and setters, which would take it again.
    mutable CEDLSmallLock m_lock;
    CDOMPathLook m_look;
};

shared_ptr<IDOMPathNode> IDOMPathNode::createFromData(IEDLClassFactory* factory, Data& data) {
    if (!factory)
        throwError(errBadArguments);
    return createFromRecord<IDOMPathNode>(factory, classid::CDOMPathNode, data);
}

shared_ptr<IDOMPathNode> IDOMPathNode::create(IEDLClassFactory* factory, const shared_ptr<IDOMPathGeometry>& geometry,
                                              const shared_ptr<IDOMBrush>& fill, const Matrix& renderTransform,
                                              const shared_ptr<IDOMPathGeometry>& clip, float opacity,
                                              eBlendMode blendMode, eEdgeMode edgeMode) {
    // The stroke brush stays null, so the stroke values keep their defaults and have no effect
    // until a stroke is set.
    Data data;
    data.geometry = geometry;
    data.fill = fill;
    data.renderTransform = renderTransform;
    data.clip = clip;
    data.opacity = opacity;
    data.blendMode = blendMode;
    data.edgeMode = edgeMode;
    return createFromData(factory, data);
}

shared_ptr<IDOMPathNode>
IDOMPathNode::createStroked(IEDLClassFactory* factory, const shared_ptr<IDOMPathGeometry>& geometry,
                            const shared_ptr<IDOMBrush>& stroke, const Matrix& renderTransform,
                            const shared_ptr<IDOMPathGeometry>& clip, double thickness, double miterLimit,
                            eLineJoin lineJoin, eLineCap startLineCap, eLineCap endLineCap, eLineCap dashCap,
                            eMiterStyle miterStyle, double dashOffset, const CEDLVector<double>& dashes,
                            bool thinStroke, float opacity, eBlendMode blendMode, eEdgeMode edgeMode) {
    Data data;
    data.geometry = geometry;
    data.stroke = stroke;
    data.renderTransform = renderTransform;
    data.clip = clip;
    data.strokeThickness = thickness;
    data.strokeMiterLimit = miterLimit;
    data.strokeLineJoin = lineJoin;
    data.strokeStartLineCap = startLineCap;
    data.strokeEndLineCap = endLineCap;
    data.strokeDashCap = dashCap;
    data.strokeMiterStyle = miterStyle;
    data.strokeDashOffset = dashOffset;
    data.thinStroke = thinStroke;
    data.opacity = opacity;
    data.blendMode = blendMode;
    data.edgeMode = edgeMode;
    shared_ptr<IDOMPathNode> node = createFromData(factory, data);
    // The node must exist before it can get its dashes. An empty array is skipped, which leaves
    // the stroke as the record made it.
    if (!dashes.empty())
        node->setStrokeDashArray(dashes);
    return node;
}

shared_ptr<IDOMPathNode> IDOMPathNode::createImageRectangle(IEDLClassFactory* factory,
                                                            const shared_ptr<IDOMImage>& image, const Rect& rect,
                                                            const Matrix& renderTransform) {
    if (!factory || !image || rect.isEmpty())
        throwError(errBadArguments);
    // The same rectangle serves as the outline and as the area where the brush places the image,
    // so the two coincide. Both are given before the transform, and the image moves and scales
    // with the path.
    return create(factory, IDOMPathGeometry::createFromRect(factory, rect),
                  IDOMImageBrush::create(factory, image, emptyRect, rect), renderTransform);
}

CDOMClasses pathClasses() {
    // The table is static, so the rows still exist after the function has returned. The class
    // named here is the one that makeCopy allocates, so created and copied nodes are of the same
    // kind.
    static constexpr CClassRow rows[] = {{classid::CDOMPathNode, createClass<CDOMNodeSingle<CDOMPathNode>>}};
    return rows;
}

} // namespace DIZ
