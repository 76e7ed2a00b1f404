#include "dom/paint/dombrush.h"

#include "dom/paint/dombrushimpl.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/dommaskedbrush.h"
#include "dom/domregister.h"

namespace DIZ {

DOM_RECORD_BODY(IDOMSolidColorBrush::Data, Data);

shared_ptr<IDOMBrush> IDOMBrush::getInverseTransformedBrush(IEDLClassFactory* factory, const Matrix& transform) {
    requireFactory(factory);
    Matrix inverse;
    if (transform == Matrix() || !dynamic_cast<IDOMTransformableBrush*>(this) || !invertMatrix(transform, inverse))
        return this;
    auto copy = cloneObject(static_cast<IDOMTransformableBrush&>(*this), factory);
    copy->setTransform(concat(copy->getTransform(), inverse));
    if (getBrushType() == eMaskedBrush) {
        auto& masked = static_cast<IDOMMaskedBrush&>(*copy);
        masked.setSubBrush(masked.getSubBrush()->getInverseTransformedBrush(factory, transform));
    }
    return copy;
}

// Pages have as many of these as paths, so they go without a lock.
class CDOMSolidColorBrush : public CDOMBrushImpl<IDOMSolidColorBrush, CEDLNoLock> {
public:
    const CClassID& getClassID() const override { return classid::CDOMSolidColorBrush; }
    eBrushType getBrushType() const override { return eSolidColorBrush; }
    bool hash(uint64_t& state) override {
        if (!m_data.color || !hashHashable(*m_data.color, state))
            return false;
        hashBytes("SolidBrush", 10, state);
        hashValue(m_data.opacity, state);
        return true;
    }
    shared_ptr<IDOMColor> getColor() const override { return require(&Data::color, "Solid color brush has no color"); }
    void setColor(const shared_ptr<IDOMColor>& color) override { setRequired(&Data::color, color); }

protected:
    bool accepts(const Data& data) const override { return data.color && data.opacity >= 0 && data.opacity <= 1; }
};

class CDOMNullBrush : public CDOMBrushImpl<IDOMNullBrush, CEDLNoLock> {
public:
    const CClassID& getClassID() const override { return classid::CDOMNullBrush; }
    eBrushType getBrushType() const override { return eNullBrush; }
    bool hash(uint64_t& state) override {
        hashBytes("NullBrush", 9, state);
        hashValue(m_data.opacity, state);
        return true;
    }
};

shared_ptr<IDOMSolidColorBrush> IDOMSolidColorBrush::create(IEDLClassFactory* factory,
                                                            const shared_ptr<IDOMColor>& color, float opacity) {
    if (!factory || !color)
        throwError(errBadArguments);
    Data data;
    data.opacity = opacity;
    data.color = color;
    return createFromRecord<IDOMSolidColorBrush>(factory, classid::CDOMSolidColorBrush, data);
}

shared_ptr<IDOMSolidColorBrush> IDOMSolidColorBrush::createFromValues(IEDLClassFactory* factory,
                                                                      const shared_ptr<IDOMColorSpace>& space,
                                                                      float opacity, const float* values) {
    if (!factory || !space || !values || !(opacity >= 0 && opacity <= 1))
        throwError(errBadArguments);
    return create(factory, IDOMColor::createFromArray(factory, space, 1, values), opacity);
}

shared_ptr<IDOMSolidColorBrush> IDOMSolidColorBrush::createFromComponents(IEDLClassFactory* factory,
                                                                          const shared_ptr<IDOMColorSpace>& space,
                                                                          double opacity, const double* values) {
    if (!factory || !space || !values || !(opacity >= 0 && opacity <= 1))
        throwError(errBadArguments);
    return create(factory, IDOMColor::createFromValues(factory, space, 1, values), float(opacity));
}

shared_ptr<IDOMNullBrush> IDOMNullBrush::create(IEDLClassFactory* factory) {
    requireFactory(factory);
    auto brush = createInstance<IDOMNullBrush>(factory, classid::CDOMNullBrush);
    if (!brush)
        throwError(errCreateDOMObject);
    return brush;
}

shared_ptr<IDOMColor> createDeviceGrayColor(IEDLClassFactory* factory, float gray) {
    return IDOMColor::createOneComponent(factory, IDOMColorSpaceDeviceGray::create(factory), 1, gray);
}

CDOMClasses brushClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMNullBrush, createClass<CDOMNullBrush>},
        {classid::CDOMSolidColorBrush, createClass<CDOMSolidColorBrush>},
    };
    return rows;
}

} // namespace DIZ
