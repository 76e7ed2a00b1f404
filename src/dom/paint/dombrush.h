// Brushes are what fills, strokes and opacity masks are painted with. This file has their base and the two simplest.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Brushes are shared between nodes, caches and threads. Those that have a transform also have a lock.
class IDOMBrush : public IDOMHashable {
public:
    virtual eBrushType getBrushType() const = 0;
    virtual float getOpacity() const = 0;
    virtual void setOpacity(float opacity) = 0; // The opacity must be between 0 and 1.

    // Returns a brush that, painted under the extra transform, looks as this one does without it. If the transform
    // makes no difference, that is this brush itself.
    shared_ptr<IDOMBrush> getInverseTransformedBrush(IEDLClassFactory* factory, const Matrix& transform);

    // Folds the brush's appearance into the state; by default that is its hash. Returns false if the brush can't be
    // hashed, and nothing that is made with it may be cached by hash then.
    virtual bool hashInto(uint64_t& state);
};

class IDOMTransformableBrush : public IDOMBrush {
public:
    // The transform maps the brush's content into the space of the node that is painted.
    virtual Matrix getTransform() const = 0;
    virtual void setTransform(const Matrix& transform) = 0;
};

class IDOMSolidColorBrush : public IDOMBrush {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        shared_ptr<IDOMColor> color;
    };
    static shared_ptr<IDOMSolidColorBrush> create(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color,
                                                  float opacity = 1);
    // These take as many values as the space has components.
    static shared_ptr<IDOMSolidColorBrush> createFromValues(IEDLClassFactory* factory,
                                                            const shared_ptr<IDOMColorSpace>& space, float opacity,
                                                            const float* values);
    static shared_ptr<IDOMSolidColorBrush> createFromComponents(IEDLClassFactory* factory,
                                                                const shared_ptr<IDOMColorSpace>& space, double opacity,
                                                                const double* values);
    virtual const shared_ptr<IDOMColor>& getColor() const = 0;
    virtual void setColor(const shared_ptr<IDOMColor>& color) = 0;
};

// The null brush paints nothing.
class IDOMNullBrush : public IDOMBrush {
public:
    struct Data : CClassParams {
        float opacity = 1;
    };
    static shared_ptr<IDOMNullBrush> create(IEDLClassFactory* factory);
};

// Makes an opaque colour in DeviceGray.
shared_ptr<IDOMColor> createDeviceGrayColor(IEDLClassFactory* factory, float gray);

} // namespace DIZ
