// A colour: component values in a colour space, with an alpha.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// A colour has no lock. Only the thread that made it may change it, before other threads see it.
class IDOMColor : public IDOMHashable {
public:
    // The number of values must equal the space's number of components.
    static shared_ptr<IDOMColor> createOneComponent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                    double alpha, double value);
    static shared_ptr<IDOMColor> createThreeComponent(IEDLClassFactory* factory,
                                                      const shared_ptr<IDOMColorSpace>& space, double alpha,
                                                      double value0, double value1, double value2);
    static shared_ptr<IDOMColor> createFourComponent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                     double alpha, double value0, double value1, double value2,
                                                     double value3);
    // These take as many values as the space has components.
    static shared_ptr<IDOMColor> createFromValues(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                  double alpha, const double* values);
    static shared_ptr<IDOMColor> createFromArray(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                 float alpha, const float* values);
    static shared_ptr<IDOMColor> createFromVector(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                  float alpha, const CEDLVector<float>& values);

    virtual float getAlpha() const = 0;
    virtual void setAlpha(float alpha) = 0; // The alpha must be between 0 and 1.
    virtual const shared_ptr<IDOMColorSpace>& getColorSpace() const = 0;
    virtual void convertToColorSpace(const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent,
                                     eBlackPointCompensation blackPointCompensation, IEDLClassFactory* factory) = 0;
    // Changes the space without converting. If the new space has as many components, the values are kept and clamped to
    // its ranges. Otherwise they are reset. `resetValues` makes no difference.
    virtual void setColorSpace(const shared_ptr<IDOMColorSpace>& space, bool resetValues) = 0;
    virtual float getComponentValue(uint32_t index) const = 0;
    // The value is clamped to the component's range.
    virtual void setComponentValue(uint32_t index, float value) = 0;
    virtual bool isInGamut(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent,
                           eBlackPointCompensation blackPointCompensation) = 0;
};

} // namespace DIZ
