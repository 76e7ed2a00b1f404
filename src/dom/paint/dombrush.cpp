/*
 * Implements the solid and null brushes and the undoing of a transform for brushes in general. The
 * static create functions check their arguments, put them into a record and have the object made
 * by class ID. For solid brushes init checks the record again, so it is the last gate for a colour
 * and an opacity between 0 and 1. The table at the end ties the class IDs to the functions that
 * make the objects.
 */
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
    // A brush without a transform has nothing to adjust, and a matrix without an inverse can't be
    // undone; both give back this very brush, so a caller must not take the result for a private
    // copy.
    if (transform == Matrix() || !dynamic_cast<IDOMTransformableBrush*>(this) || !invertMatrix(transform, inverse))
        return this;
    auto copy = cloneObject(static_cast<IDOMTransformableBrush&>(*this), factory);
    // The brush's own transform applies first, then the inverse. With an offset of 5 in x and an
    // extra scale of 2, the copy gets scale 0.5 and offset 2.5.
    copy->setTransform(concat(copy->getTransform(), inverse));
    if (getBrushType() == eMaskedBrush) {
        auto& masked = static_cast<IDOMMaskedBrush&>(*copy);
        // The sub-brush has a transform of its own and would still be distorted if only the mask
        // were adjusted. The result is set on the copy, so the original keeps its sub-brush;
        // nested masks are handled by the recursion.
        masked.setSubBrush(masked.getSubBrush()->getInverseTransformedBrush(factory, transform));
    }
    return copy;
}

// A page may have a million of these, so they are small and go without a lock.
class CDOMSolidColorBrush : public IDOMSolidColorBrush {
public:
    const CClassID& getClassID() const override { return classid::CDOMSolidColorBrush; }
    eBrushType getBrushType() const override { return eSolidColorBrush; }
    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<const Data*>(params);
        // The members are set only after all checks, so a rejected record leaves the brush as it
        // was.
        if (!record || !record->color || !isOpacity(record->opacity))
            return false;
        m_opacity = record->opacity;
        m_color = record->color;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        Data data;
        data.opacity = m_opacity;
        data.color = m_color;
        return cloneFromRecord(getClassID(), data, copy, factory);
    }
    bool hash(uint64_t& state) override {
        // Without a hashable colour there is no usable hash, and the caller is told so.
        if (!m_color || !hashHashable(*m_color, state))
            return false;
        // The name keeps brushes of different kinds apart when their other values agree. Its
        // length, 10, leaves out the terminating zero.
        hashBytes("SolidBrush", 10, state);
        hashValue(m_opacity, state);
        return true;
    }
    float getOpacity() const override { return m_opacity; }
    void setOpacity(float opacity) override {
        requireArgument(isOpacity(opacity));
        m_opacity = opacity;
    }
    const shared_ptr<IDOMColor>& getColor() const override {
        // An instance made by class ID alone has no colour until init or setColor gives it one.
        if (!m_color)
            throwError(errBadBrush, "Solid color brush has no color");
        return m_color;
    }
    void setColor(const shared_ptr<IDOMColor>& color) override {
        requireArgument(bool(color));
        m_color = color;
    }

private:
    // NaN fails both comparisons and is rejected too.
    static bool isOpacity(float value) { return value >= 0 && value <= 1; }

    float m_opacity = 1;
    shared_ptr<IDOMColor> m_color;
};

class CDOMNullBrush : public CDOMBrushImpl<IDOMNullBrush> {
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
    // The opacity isn't checked here but in init, when the record arrives there.
    Data data;
    data.opacity = opacity;
    data.color = color;
    return createFromRecord<IDOMSolidColorBrush>(factory, classid::CDOMSolidColorBrush, data);
}

shared_ptr<IDOMSolidColorBrush> IDOMSolidColorBrush::createFromValues(IEDLClassFactory* factory,
                                                                      const shared_ptr<IDOMColorSpace>& space,
                                                                      float opacity, const float* values) {
    // Written as a negated range so that NaN is refused as well.
    if (!factory || !space || !values || !(opacity >= 0 && opacity <= 1))
        throwError(errBadArguments);
    return create(factory, IDOMColor::createFromArray(factory, space, 1, values), opacity);
}

shared_ptr<IDOMSolidColorBrush> IDOMSolidColorBrush::createFromComponents(IEDLClassFactory* factory,
                                                                          const shared_ptr<IDOMColorSpace>& space,
                                                                          double opacity, const double* values) {
    if (!factory || !space || !values || !(opacity >= 0 && opacity <= 1))
        throwError(errBadArguments);
    // The range was checked on the double, before it is narrowed. The colour itself gets 1, and
    // the opacity goes to the brush alone.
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
    // Static, so that the rows outlive the call that returns them.
    static constexpr CClassRow rows[] = {
        {classid::CDOMNullBrush, createClass<CDOMNullBrush>},
        {classid::CDOMSolidColorBrush, createClass<CDOMSolidColorBrush>},
    };
    return rows;
}

} // namespace DIZ
