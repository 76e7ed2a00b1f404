// The path node: one geometry, filled with a brush, stroked with another, or both.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

// Every operation of its own takes the node's lock. Values that few paths have are kept apart and cost nothing while
// they are at their defaults.
class IDOMPathNode : public IDOMNode {
public:
    // The dashes aren't part of it: they survive init and are added afterwards.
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
    // A rectangle filled with the whole image.
    static shared_ptr<IDOMPathNode> createImageRectangle(IEDLClassFactory* factory, const shared_ptr<IDOMImage>& image,
                                                         const Rect& rect, const Matrix& renderTransform = Matrix());
    static shared_ptr<IDOMPathNode> createFromData(IEDLClassFactory* factory, Data& data);

    virtual Matrix getRenderTransform() const = 0;
    virtual void setRenderTransform(const Matrix& transform) = 0;
    virtual float getOpacity() const = 0;
    virtual void setOpacity(float opacity) = 0; // 0 to 1
    virtual eBlendMode getBlendMode() const = 0;
    virtual void setBlendMode(eBlendMode mode) = 0;
    virtual eEdgeMode getEdgeMode() const = 0;
    virtual void setEdgeMode(eEdgeMode mode) = 0;

    virtual double getStrokeThickness() const = 0;
    virtual void setStrokeThickness(double thickness) = 0;
    // A thickness of 0 means the thinnest line there is, not none.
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

    // Lengths and offset count in stroke thicknesses (1 for a thickness of 0). Dashed: one of them is above 0.
    virtual bool isDashed() const = 0;
    virtual CEDLVector<double> getStrokeDashArray() const = 0;
    virtual void setStrokeDashArray(const CEDLVector<double>& dashes) = 0;
    virtual uint32_t getStrokeDashCount() const = 0;
    virtual void clearStrokeDashArray() = 0;
    virtual void addStrokeDash(double length) = 0;

    // Null: not filled, not stroked.
    virtual shared_ptr<IDOMBrush> getFill() const = 0;
    virtual void setFill(const shared_ptr<IDOMBrush>& brush) = 0;
    virtual shared_ptr<IDOMBrush> getStroke() const = 0;
    virtual void setStroke(const shared_ptr<IDOMBrush>& brush) = 0;
    virtual shared_ptr<IDOMBrush> getOpacityMask() const = 0;
    virtual void setOpacityMask(const shared_ptr<IDOMBrush>& mask) = 0;
    virtual shared_ptr<IDOMPathGeometry> getGeometry() const = 0;
    virtual void setGeometry(const shared_ptr<IDOMPathGeometry>& geometry) = 0;
    // In the geometry's space: the render transform maps both.
    virtual shared_ptr<IDOMPathGeometry> getClip() const = 0;
    virtual void setClip(const shared_ptr<IDOMPathGeometry>& clip) = 0;

    // A container with one path that fills and one that strokes; this node itself when it does only one of them.
    virtual shared_ptr<IDOMNode> splitFillAndStroke(IEDLClassFactory* factory) = 0;
    // The pixels it paints at a resolution, under its own transform and then the given one.
    virtual shared_ptr<IDOMShape> getShape(const Matrix& transform, float resolution, IEDLClassFactory* factory) = 0;

    virtual bool getFillOverprint() const = 0;
    virtual void setFillOverprint(bool overprint) = 0;
    virtual bool getStrokeOverprint() const = 0;
    virtual void setStrokeOverprint(bool overprint) = 0;
    virtual bool getOverprintMode() const = 0;
    virtual void setOverprintMode(bool mode) = 0;
    virtual bool getStrokeAdjust() const = 0;
    virtual void setStrokeAdjust(bool adjust) = 0;
    virtual eRenderingIntent getRenderingIntent() const = 0; // eIntentNone when not set
    virtual void setRenderingIntent(eRenderingIntent intent) = 0;
    virtual eBlackPointCompensation getBlackPointCompensation() const = 0; // eBPCNone when not set
    virtual void setBlackPointCompensation(eBlackPointCompensation mode) = 0;
};

} // namespace DIZ
