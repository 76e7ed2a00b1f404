// The PDF shadings that a function drives: over a plane (type 1), along an axis (2) and between two circles (3).
#pragma once

#include "dom/paint/dombrush.h"

namespace DIZ {

// Every shading's record begins with these fields.
struct CDOMShadingData : CClassParams {
    DOM_RECORD(CDOMShadingData);
    float opacity = 1;
    uint8_t shadingType = 0;
    CDOMBox boundingBox;
    bool hasBoundingBox = false;
    bool antiAlias = false;
    shared_ptr<IDOMColorSpace> colorSpace;
    shared_ptr<IDOMColor> background; // The background is painted where the shading itself doesn't reach.
    Matrix transform;
};

class IDOMShadingPatternBrush : public IDOMTransformableBrush {
public:
    virtual uint8_t getShadingType() const = 0;
    virtual bool getBBox(CDOMBox& box) const = 0; // Returns false if the shading has no bounding box.
    virtual void setBBox(const CDOMBox& box) = 0;
    virtual shared_ptr<IDOMColor> getBackground() const = 0;
    virtual void setBackground(const shared_ptr<IDOMColor>& color) = 0;
    virtual void convertToColorSpace(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                     eRenderingIntent intent, eBlackPointCompensation blackPointCompensation) = 0;
    virtual shared_ptr<IDOMColorSpace> getColorSpace() const = 0;
    virtual void setColorSpace(const shared_ptr<IDOMColorSpace>& space) = 0;
    // A mesh in an Indexed space changes to its base space. The other shadings can't have such a space, and throw
    // errBadBrush.
    virtual void removeIndexedColorSpace(IEDLClassFactory* factory) = 0;
    virtual bool getAntiAlias() const = 0;
    virtual void setAntiAlias(bool antiAlias) = 0;
    virtual shared_ptr<IDOMFunction> getFunction() const = 0;
    virtual void setFunction(const shared_ptr<IDOMFunction>& function) = 0;
};

class IDOMShadingPatternType1Brush : public IDOMShadingPatternBrush {
public:
    struct Data : CDOMShadingData {
        DOM_RECORD(Data);
        float domain[4] = {0, 1, 0, 1}; // These are the minimum and maximum of x, then those of y.
        Matrix shadingMatrix;           // This maps the domain to the shading's space.
        shared_ptr<IDOMFunction> function;
    };
    virtual void getDomain(float domain[4]) const = 0;
    virtual void setDomain(const float domain[4]) = 0;
    virtual Matrix getShadingMatrix() const = 0;
    virtual void setShadingMatrix(const Matrix& matrix) = 0;
};

class IDOMShadingPatternType2Brush : public IDOMShadingPatternBrush {
public:
    struct Data : CDOMShadingData {
        DOM_RECORD(Data);
        Point startPoint;
        Point endPoint;
        float domain[2] = {0, 1};
        shared_ptr<IDOMFunction> function;
        bool extendStart = false;
        bool extendEnd = false;
    };
    virtual void getDomain(float& t0, float& t1) const = 0;
    virtual void setDomain(float t0, float t1) = 0;
    virtual Point getStartPoint() const = 0;
    virtual void setStartPoint(const Point& point) = 0;
    virtual Point getEndPoint() const = 0;
    virtual void setEndPoint(const Point& point) = 0;
    virtual void getExtend(bool& start, bool& end) const = 0;
    virtual void setExtend(bool start, bool end) = 0;
    // Returns a gradient brush that is sampled at up to sampleCount points, wrapped in a visual brush if the shading
    // has a bounding box. It is cached, so callers must not change it.
    virtual shared_ptr<IDOMBrush> getEquivalentGradientBrush(IEDLClassFactory* factory, uint32_t sampleCount) = 0;
    // Tells whether that brush shows what the function does. So few points can't show a gradient that repeats thousands
    // of times.
    virtual bool looksLikeGradient(IEDLClassFactory* factory, uint32_t sampleCount) = 0;
};

class IDOMShadingPatternType3Brush : public IDOMShadingPatternBrush {
public:
    struct Data : CDOMShadingData {
        DOM_RECORD(Data);
        Point startCenter;
        float startRadius = 0;
        Point endCenter;
        float endRadius = 0;
        float domain[2] = {0, 1};
        shared_ptr<IDOMFunction> function;
        bool extendStart = false;
        bool extendEnd = false;
    };
    virtual void getDomain(float& t0, float& t1) const = 0;
    virtual void setDomain(float t0, float t1) = 0;
    virtual Point getStartCenter() const = 0;
    virtual void setStartCenter(const Point& point) = 0;
    virtual float getStartRadius() const = 0;
    virtual void setStartRadius(float radius) = 0;
    virtual Point getEndCenter() const = 0;
    virtual void setEndCenter(const Point& point) = 0;
    virtual float getEndRadius() const = 0;
    virtual void setEndRadius(float radius) = 0;
    virtual void getExtend(bool& start, bool& end) const = 0;
    virtual void setExtend(bool start, bool end) = 0;
    // Does the same as for an axial shading, but returns null unless the first circle is a point inside the second.
    virtual shared_ptr<IDOMBrush> getEquivalentGradientBrush(IEDLClassFactory* factory, uint32_t sampleCount) = 0;
    // Tells whether there is such a brush, and it shows what the function does.
    virtual bool looksLikeGradient(IEDLClassFactory* factory, uint32_t sampleCount) = 0;
};

} // namespace DIZ
