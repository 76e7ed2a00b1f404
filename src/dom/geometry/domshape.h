// An area of whole pixels at a resolution.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Two shapes can be combined or compared only if they have the same resolution. Each shape has a lock, but no operation
// holds two of them at once.
class IDOMShape : public IDOMHashable {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float resolution = 96; // The resolution is in pixels per inch.
        shared_ptr<const DrunShape> shape;
    };

    // The shape covers each pixel that the rectangle, given in page units, touches.
    static shared_ptr<IDOMShape> create(IEDLClassFactory* factory, const Rect& rect, float resolution);
    static shared_ptr<IDOMShape> create(IEDLClassFactory* factory, const CDOMIntRect& deviceRect, float resolution);

    // Returns a one-bit image of the shape's bounds, in which the covered pixels are black.
    virtual shared_ptr<IDOMImage> createImage(const shared_ptr<ISession>& session, bool useTempStore) = 0;
    // The geometry is in page units.
    virtual shared_ptr<IDOMPathGeometry> getPathGeometry(IEDLClassFactory* factory) = 0;
    virtual Rect getBounds() const = 0; // Both kinds of bounds are in pixels.
    virtual CDOMIntRect getDeviceBounds() const = 0;
    virtual float getResolution() const = 0;
    virtual bool isEmpty() const = 0;
    virtual bool isRectangle() const = 0;
    virtual bool equals(const shared_ptr<IDOMShape>& other) const = 0;
    virtual void unionWith(const shared_ptr<IDOMShape>& other) = 0;
    virtual void intersectWith(const shared_ptr<IDOMShape>& other) = 0;
    virtual void subtract(const shared_ptr<IDOMShape>& other) = 0;
    virtual void offset(int32_t dx, int32_t dy) = 0;
    virtual bool intersects(const shared_ptr<IDOMShape>& other) const = 0;
    virtual bool contains(const shared_ptr<IDOMShape>& other) const = 0;
    // Returns the bands and spans. That object is immutable: an operation on this shape replaces it by another.
    virtual shared_ptr<const DrunShape> getSpans() const = 0;
};

} // namespace DIZ
