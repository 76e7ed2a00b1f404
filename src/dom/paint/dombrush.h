// Brushes: what fills, strokes and opacity masks are painted with. Here: what all share, solid colours and nothing.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Shared between nodes, caches and threads: the brushes with a transform have a lock.
class IDOMBrush : public IEDLObject {
public:
    virtual eBrushType getBrushType() const = 0;
    virtual float getOpacity() const = 0;
    virtual void setOpacity(float opacity) = 0; // 0 to 1

    // A brush that looks under the extra transform as this one does without it; itself where nothing changes.
    shared_ptr<IDOMBrush> getInverseTransformedBrush(IEDLClassFactory* factory, const Matrix& transform);

    // Folds in what the brush looks like; here, for hashable brushes, their hash. False: it can't be told, and nothing
    // made with the brush may be cached by hash.
    virtual bool hashInto(uint64_t& state);
};

class IDOMTransformableBrush : public IDOMBrush {
public:
    // From the brush's content to the space of what is painted.
    virtual Matrix getTransform() const = 0;
    virtual void setTransform(const Matrix& transform) = 0;
};

class IDOMSolidColorBrush : public IDOMBrush, public IDOMHashable {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        shared_ptr<IDOMColor> color;
    };
    static shared_ptr<IDOMSolidColorBrush> create(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color,
                                                  float opacity = 1);
    // As many values as the space has components.
    static shared_ptr<IDOMSolidColorBrush> createFromValues(IEDLClassFactory* factory,
                                                            const shared_ptr<IDOMColorSpace>& space, float opacity,
                                                            const float* values);
    static shared_ptr<IDOMSolidColorBrush> createFromComponents(IEDLClassFactory* factory,
                                                                const shared_ptr<IDOMColorSpace>& space, double opacity,
                                                                const double* values);
    virtual shared_ptr<IDOMColor> getColor() const = 0;
    virtual void setColor(const shared_ptr<IDOMColor>& color) = 0;
};

// Paints nothing.
class IDOMNullBrush : public IDOMBrush, public IDOMHashable {
public:
    struct Data : CClassParams {
        float opacity = 1;
    };
    static shared_ptr<IDOMNullBrush> create(IEDLClassFactory* factory);
};

// Opaque, in DeviceGray.
shared_ptr<IDOMColor> createDeviceGrayColor(IEDLClassFactory* factory, float gray);

} // namespace DIZ
