// The path node: one geometry, filled with a brush, stroked with another, or both.
#pragma once

#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domnode.h"

namespace DIZ {

struct CDOMPathLook;

// A lock guards the node's own attributes. Values that few paths have are stored apart, and take no memory while they
// are at their defaults.
class IDOMPathNode : public IDOMNode {
public:
    // The record doesn't hold the dash array: init keeps the node's dashes, and new ones are added afterwards.
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        double strokeThickness = 1;
        double strokeMiterLimit = 10;
        eLineJoin strokeLineJoin = eJoinMiter;
        eLineCap strokeStartLineCap = eCapFlat;
        eLineCap strokeEndLineCap = eCapFlat;
        eLineCap strokeDashCap = eCapFlat;
        eMiterStyle strokeMiterStyle = eMiterClipped;
        double strokeDashOffset = 0;
        bool snapsToDevicePixels = false;
        CEDLWString language;
        CEDLWString automationName;
        CEDLWString automationHelpText;
        Matrix renderTransform;
        shared_ptr<IDOMTarget> target;
        shared_ptr<IDOMBrush> fill;
        shared_ptr<IDOMBrush> stroke;
        shared_ptr<IDOMBrush> opacityMask;
        shared_ptr<IDOMPathGeometry> geometry;
        shared_ptr<IDOMPathGeometry> clip;
        eBlendMode blendMode = eBlendNormal;
        eEdgeMode edgeMode = eEdgeNormal;
        bool thinStroke = false;
        bool overprintMode = false;
        bool fillOverprint = false;
        bool strokeOverprint = false;
        bool strokeAdjust = false;
    };

    static shared_ptr<IDOMPathNode> create(IEDLClassFactory* factory, const shared_ptr<IDOMPathGeometry>& geometry,
                                           const shared_ptr<IDOMBrush>& fill, const Matrix& renderTransform = Matrix(),
                                           const shared_ptr<IDOMPathGeometry>& clip = nullptr, float opacity = 1,
                                           eBlendMode blendMode = eBlendNormal, eEdgeMode edgeMode = eEdgeNormal);
    static shared_ptr<IDOMPathNode>
    createStroked(IEDLClassFactory* factory, const shared_ptr<IDOMPathGeometry>& geometry,
                  const shared_ptr<IDOMBrush>& stroke, const Matrix& renderTransform = Matrix(),
                  const shared_ptr<IDOMPathGeometry>& clip = nullptr, double thickness = 1, double miterLimit = 10,
                  eLineJoin lineJoin = eJoinMiter, eLineCap startLineCap = eCapFlat, eLineCap endLineCap = eCapFlat,
                  eLineCap dashCap = eCapFlat, eMiterStyle miterStyle = eMiterClipped, double dashOffset = 0,
                  const CEDLVector<double>& dashes = {}, bool thinStroke = false, float opacity = 1,
                  eBlendMode blendMode = eBlendNormal, eEdgeMode edgeMode = eEdgeNormal);
    // Makes a rectangle that is filled with the whole image.
    static shared_ptr<IDOMPathNode> createImageRectangle(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image,
                                                         const Rect& rect, const Matrix& renderTransform = Matrix());
    static shared_ptr<IDOMPathNode> createFromData(IEDLClassFactory* factory, Data& data);

    // Lends the path's own record, which holds all of the following, until somebody changes the path. Threads that draw
    // the same paths read it, since they would wait for each other's locks and references.
    virtual const CDOMPathLook& getLook() const = 0;

    virtual Matrix getRenderTransform() const = 0;
    virtual void setRenderTransform(const Matrix& transform) = 0;
    virtual float getOpacity() const = 0;
    virtual void setOpacity(float opacity) = 0; // The opacity must be between 0 and 1.
    virtual eBlendMode getBlendMode() const = 0;
    virtual void setBlendMode(eBlendMode mode) = 0;
    virtual eEdgeMode getEdgeMode() const = 0;
    virtual void setEdgeMode(eEdgeMode mode) = 0;

    virtual double getStrokeThickness() const = 0;
    virtual void setStrokeThickness(double thickness) = 0;
    // If this is set, a thickness of 0 means the thinnest line that the device can draw, rather than no line.
    virtual bool getThinStroke() const = 0;
    virtual void setThinStroke(bool thin) = 0;
    virtual double getStrokeMiterLimit() const = 0;
    virtual void setStrokeMiterLimit(double limit) = 0;
    virtual eMiterStyle getStrokeMiterStyle() const = 0;
    virtual void setStrokeMiterStyle(eMiterStyle style) = 0;
    virtual double getStrokeDashOffset() const = 0;
    virtual void setStrokeDashOffset(double offset) = 0;
    virtual eLineJoin getStrokeLineJoin() const = 0;
    virtual void setStrokeLineJoin(eLineJoin join) = 0;
    virtual eLineCap getStrokeStartLineCap() const = 0;
    virtual void setStrokeStartLineCap(eLineCap cap) = 0;
    virtual eLineCap getStrokeEndLineCap() const = 0;
    virtual void setStrokeEndLineCap(eLineCap cap) = 0;
    virtual eLineCap getStrokeDashCap() const = 0;
    virtual void setStrokeDashCap(eLineCap cap) = 0;

    virtual bool getSnapsToDevicePixels() const = 0;
    virtual void setSnapsToDevicePixels(bool snaps) = 0;
    virtual CEDLWString getLanguage() const = 0;
    virtual void setLanguage(const CEDLWString& language) = 0;
    virtual shared_ptr<IDOMTarget> getTarget() const = 0;
    virtual void setTarget(const shared_ptr<IDOMTarget>& target) = 0;
    virtual CEDLWString getAutomationName() const = 0;
    virtual void setAutomationName(const CEDLWString& name) = 0;
    virtual CEDLWString getAutomationHelpText() const = 0;
    virtual void setAutomationHelpText(const CEDLWString& text) = 0;

    // Dash lengths and the dash offset are multiples of the stroke thickness, or of 1 if that is 0. A path is dashed if
    // at least one length is above 0.
    virtual bool isDashed() const = 0;
    virtual CEDLVector<double> getStrokeDashArray() const = 0;
    virtual void setStrokeDashArray(const CEDLVector<double>& dashes) = 0;
    virtual uint32_t getStrokeDashCount() const = 0;
    virtual void clearStrokeDashArray() = 0;
    virtual void addStrokeDash(double length) = 0;

    // A null brush means that the path isn't filled, or isn't stroked.
    virtual shared_ptr<IDOMBrush> getFill() const = 0;
    virtual void setFill(const shared_ptr<IDOMBrush>& brush) = 0;
    virtual shared_ptr<IDOMBrush> getStroke() const = 0;
    virtual void setStroke(const shared_ptr<IDOMBrush>& brush) = 0;
    virtual shared_ptr<IDOMBrush> getOpacityMask() const = 0;
    virtual void setOpacityMask(const shared_ptr<IDOMBrush>& mask) = 0;
    virtual shared_ptr<IDOMPathGeometry> getGeometry() const = 0;
    virtual void setGeometry(const shared_ptr<IDOMPathGeometry>& geometry) = 0;
    // The clip lies in the same space as the geometry: the render transform maps both.
    virtual shared_ptr<IDOMPathGeometry> getClip() const = 0;
    virtual void setClip(const shared_ptr<IDOMPathGeometry>& clip) = 0;

    // Returns a container with one path that fills and one that strokes. A path that doesn't do both is returned
    // itself.
    virtual shared_ptr<IDOMNode> splitFillAndStroke(IEDLClassFactory* factory) = 0;
    // Returns the pixels that the path paints at the resolution, transformed by its own matrix and then by the given
    // one.
    virtual shared_ptr<IDOMShape> getShape(const Matrix& transform, float resolution, IEDLClassFactory* factory) = 0;

    virtual bool getFillOverprint() const = 0;
    virtual void setFillOverprint(bool overprint) = 0;
    virtual bool getStrokeOverprint() const = 0;
    virtual void setStrokeOverprint(bool overprint) = 0;
    virtual bool getOverprintMode() const = 0;
    virtual void setOverprintMode(bool mode) = 0;
    virtual bool getStrokeAdjust() const = 0;
    virtual void setStrokeAdjust(bool adjust) = 0;
    // Returns eIntentNone if the path has no intent of its own.
    virtual eRenderingIntent getRenderingIntent() const = 0;
    virtual void setRenderingIntent(eRenderingIntent intent) = 0;
    // Returns eBPCNone if the path has no setting of its own.
    virtual eBlackPointCompensation getBlackPointCompensation() const = 0;
    virtual void setBlackPointCompensation(eBlackPointCompensation mode) = 0;
};

} // namespace DIZ
