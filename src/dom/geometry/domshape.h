// An area of whole pixels at a resolution.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Operations on two shapes want the same resolution. Each shape has a lock; an operation fetches the other shape's
// handle before it takes its own.
class IDOMShape : public IEDLObject, public IDOMHashable {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float resolution = 96; // pixels per inch
        shared_ptr<const DrunShape> shape;
    };

    // Covers each pixel that the rectangle, in page units, touches.
    static shared_ptr<IDOMShape> create(IEDLClassFactory* factory, const Rect& rect, float resolution);
    static shared_ptr<IDOMShape> create(IEDLClassFactory* factory, const CDOMIntRect& deviceRect, float resolution);

    // One bit for each pixel of the bounds: black where covered.
    virtual shared_ptr<IDOMImage> createImage(const shared_ptr<ISession>& session, bool useTempStore) = 0;
    virtual shared_ptr<IDOMPathGeometry> getPathGeometry(IEDLClassFactory* factory) = 0; // in page units
    virtual Rect getBounds() const = 0;                                                  // in pixels, as the next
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
    // The bands and spans. It never changes: operations on this object replace it.
    virtual shared_ptr<const DrunShape> getSpans() const = 0;
};

} // namespace DIZ
