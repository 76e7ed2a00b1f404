// Gradients as XPS has them: colour stops along a line, or from a point to an ellipse.
#pragma once

#include "dom/paint/dombrush.h"

namespace DIZ {

// A stop has no lock. A cloned brush has stops of its own, but shares their colours.
class IDOMGradientStop : public IEDLObject {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        double offset = 0; // The offset is 0 at the gradient's start and 1 at its end.
        shared_ptr<IDOMColor> color;
    };
    static shared_ptr<IDOMGradientStop> create(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color,
                                               double offset);
    virtual shared_ptr<IDOMColor> getColor() const = 0;
    virtual void setColor(const shared_ptr<IDOMColor>& color) = 0;
    virtual double getOffset() const = 0;
    virtual void setOffset(double offset) = 0;
};

class IDOMGradientBrush : public IDOMTransformableBrush {
public:
    using Stops = CEDLVector<shared_ptr<IDOMGradientStop>>;
    enum eInterpolationMode : int32_t { eSRgbLinear = 0, eScRgbLinear = 1 };
    enum eSpreadMethod : int32_t { ePad = 0, eReflect, eRepeat, eNoExtension };

    virtual eInterpolationMode getColorInterpolationMode() const = 0;
    virtual void setColorInterpolationMode(eInterpolationMode mode) = 0;
    virtual eSpreadMethod getSpreadMethod() const = 0;
    virtual void setSpreadMethod(eSpreadMethod method) = 0;
    virtual Stops getStops() const = 0;
    virtual void setStops(const Stops& stops) = 0;
    virtual void addStop(const shared_ptr<IDOMGradientStop>& stop) = 0;
    // Sorts the stops, converts them to one colour space, and makes them run from exactly 0 to exactly 1. A null space
    // stands for that of the first stop. Stops and colours that others may hold are replaced, not changed.
    virtual void normalizeStops(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                eRenderingIntent intent, eBlackPointCompensation blackPointCompensation) = 0;
};

class IDOMLinearGradientBrush : public IDOMGradientBrush {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        Point startPoint;
        Point endPoint;
        Stops stops;
        eInterpolationMode colorInterpolationMode = eSRgbLinear;
        eSpreadMethod spreadMethod = ePad;
        Matrix transform;
    };
    virtual Point getStartPoint() const = 0;
    virtual void setStartPoint(const Point& point) = 0;
    virtual Point getEndPoint() const = 0;
    virtual void setEndPoint(const Point& point) = 0;
    // Returns the gradient as an axial shading, or null if it is reflected or repeated and ignoreSpread isn't set. With
    // useStopColorSpace the shading has the first stop's colour space instead of sRGB or scRGB.
    virtual shared_ptr<IDOMShadingPatternType2Brush>
    getAsShadingPatternBrush(IEDLClassFactory* factory, bool ignoreSpread, bool useStopColorSpace) = 0;
    // Returns a reflected or repeated gradient as one shading that covers the area, which lies in the space that the
    // transform maps to. Returns null for other gradients, and if there are more than `mostStripes`.
    virtual shared_ptr<IDOMShadingPatternType2Brush>
    getRepeatedShadingBrush(IEDLClassFactory* factory, Rect area, uint32_t mostStripes, bool useStopColorSpace) = 0;
    // Returns the mean colour of a reflected or repeated gradient if its stripes are too fine for the pixels that the
    // matrix leads to, and null for others.
    virtual shared_ptr<IDOMBrush> getMeanOfFineStripes(IEDLClassFactory* factory, const Matrix& toPage,
                                                       bool useStopColorSpace) = 0;
    // Returns a reflected or repeated gradient as a pattern whose tiles stand upright on the page, however slanted its
    // stripes are. The matrix leads from the painted space to the page's pixels, where the area lies. Returns null for
    // other gradients, and if nobody could tell its stripes apart. The shadings have the first stop's colour space.
    virtual shared_ptr<IDOMBrush> getUprightPattern(IEDLClassFactory* factory, const Matrix& toPage,
                                                    const Rect& area) = 0;
    // Returns a shading, or a tiling pattern of shadings if the gradient is reflected or repeated.
    virtual shared_ptr<IDOMBrush> getEquivalentBrush(IEDLClassFactory* factory, bool useStopColorSpace) = 0;
};

// Offset 0 lies at the gradient origin, and offset 1 on the ellipse around the centre.
class IDOMRadialGradientBrush : public IDOMGradientBrush {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        float opacity = 1;
        eInterpolationMode colorInterpolationMode = eSRgbLinear;
        eSpreadMethod spreadMethod = ePad;
        Point center;
        Point gradientOrigin;
        double radiusX = 0;
        double radiusY = 0;
        Stops stops;
        Matrix transform;
    };
    virtual Point getCenter() const = 0;
    virtual void setCenter(const Point& point) = 0;
    virtual Point getGradientOrigin() const = 0;
    virtual void setGradientOrigin(const Point& point) = 0;
    virtual double getRadiusX() const = 0;
    virtual void setRadiusX(double radius) = 0; // Neither radius may be negative.
    virtual double getRadiusY() const = 0;
    virtual void setRadiusY(double radius) = 0;
    // Returns the gradient as a radial shading. The area is what will be painted, in the space that the transform maps
    // to.
    virtual shared_ptr<IDOMShadingPatternType3Brush>
    getAsShadingPatternBrush(IEDLClassFactory* factory, const Rect& area, bool useStopColorSpace) = 0;
    // Returns a padded gradient that looks the same as this one within the area.
    virtual shared_ptr<IDOMRadialGradientBrush> getPaddedEquivalent(IEDLClassFactory* factory, const Rect& area) = 0;
};

} // namespace DIZ
