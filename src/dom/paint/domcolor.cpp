/*
 * Holds a colour as a packed run of floats beside its space, and converts it or tests its gamut
 * through the colour manager. The factory functions at the end share one template, which checks
 * the arguments, makes the object by its class ID and sets the space before the values, since a
 * value can be neither placed nor clamped without it. A change of the alpha or of the component
 * count goes through store, which lays the numbers out anew, while a single component is
 * overwritten in place. Palettes and inks are evaluated down to the space beneath them before the
 * colour manager sees them.
 */
#include "dom/paint/domcolor.h"

#include "common/libcmm/colormanager.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/domclassid.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domdevicen.h"
#include "dom/paint/domfunction.h"
#include "dom/domhashing.h"
#include "dom/domregister.h"

namespace DIZ {

namespace {

// A page may have a million of these, so up to four numbers lie in the object itself, and an alpha of 1 takes no room.
class CDOMColor : public IDOMColor {
public:
    CDOMColor() = default;
    // The union may hold an owned array, which a member-wise copy would make two colours delete.
    // Copies are made by clone.
    CDOMColor(const CDOMColor&) = delete;
    CDOMColor& operator=(const CDOMColor&) = delete;
    ~CDOMColor() override { dropList(); }

    const CClassID& getClassID() const override { return classid::CDOMColor; }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        if (!m_space || !factory)
            return false;
        copy = factory->createObject(getClassID());
        auto color = dynamicCast<CDOMColor>(copy);
        if (!color)
            return false;
        color->m_space = m_space;
        color->store(getValues(), getAlpha());
        return true;
    }
    bool hash(uint64_t& state) override {
        uint64_t hash = 0;
        if (!m_space || !m_space->hash(hash))
            return false;
        // An alpha of 1 is not among the stored numbers, so the alpha is hashed on its own and
        // m_components leaves out one that is stored.
        hashValue(getAlpha(), hash);
        hashBytes(numbers(), m_components * 4, hash);
        state = hash;
        return true;
    }

    float getAlpha() const override { return m_hasAlpha ? numbers()[m_components] : 1; }
    void setAlpha(float alpha) override {
        // NaN fails both comparisons and is refused too. Testing for less than 0 or more than 1
        // would let it in.
        if (!(alpha >= 0 && alpha <= 1))
            throwError(errBadArguments);
        // The alpha cannot just be written in place, since going to or from 1 changes how many
        // numbers are kept. With four components, an alpha of 1 fits inline, while 0.5 needs a
        // fifth place and moves them all to an array.
        store(getValues(), alpha);
    }
    const shared_ptr<IDOMColorSpace>& getColorSpace() const override {
        if (!m_space)
            throwError(errBadColorSpace, "IDOMColor has NULL colorspace");
        return m_space;
    }
    void setColorSpace(const shared_ptr<IDOMColorSpace>& space, bool) override {
        if (!space)
            throwError(errBadArguments);
        const uint32_t count = space->getNumComponents();
        const bool keep = m_space && count == m_components;
        // This must come before the loop, because setComponentValue clamps to the ranges of
        // m_space.
        m_space = space;
        if (!keep)
            store(Values(count), getAlpha());
        // Values that do not carry over start at the lower end of their range, which need not be
        // 0: for -128 to 127 it is -128.
        for (uint32_t i = 0; i < count; ++i) {
            float min = 0, max;
            if (keep)
                setComponentValue(i, numbers()[i]);
            else
                numbers()[i] = space->getComponentRange(i, min, max) ? min : 0;
        }
    }
    float getComponentValue(uint32_t index) const override {
        if (!m_space)
            throwError(errBadColorSpace, "Invalid color object");
        if (index >= m_components)
            throwError(errBadArguments, "Invalid index");
        return numbers()[index];
    }
    void setComponentValue(uint32_t index, float value) override {
        if (!m_space || index >= m_components)
            throwError(errBadArguments);
        float min, max;
        // NaN is not greater than min and so becomes min. A component without a range takes the
        // value as it is.
        if (m_space->getComponentRange(index, min, max))
            value = value > min ? std::min(value, max) : min;
        numbers()[index] = value;
    }

    void convertToColorSpace(const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent,
                             eBlackPointCompensation blackPointCompensation, IEDLClassFactory* factory) override {
        if (!space || !factory || !m_space)
            throwError(errBadArguments);
        // The reduction works on copies, so the colour is still as it was if the evaluation or the
        // conversion throws.
        shared_ptr<IDOMColorSpace> from = m_space;
        Values values = getValues();
        if (!reduce(from, values)) {
            // Inks that leave no mark have no colour to convert. The result lies in the new space
            // but is fully transparent.
            setColorSpace(space, true);
            setAlpha(0);
            return;
        }
        Values converted(space->getNumComponents());
        const shared_ptr<IColorManager> colors = manager(factory);
        try {
            colors->convertColors(1, false, from, space, intent, blackPointCompensation, values.data(),
                                  converted.data());
        } catch (const IEDLError& error) {
            if (isFatal(error))
                throw;
            throwError(errColorConversion);
        }
        m_space = space;
        store(converted, getAlpha());
    }
    bool isInGamut(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent,
                   eBlackPointCompensation blackPointCompensation) override {
        if (!space || !factory || !m_space)
            throwError(errBadArguments);
        shared_ptr<IDOMColorSpace> from = m_space;
        Values values = getValues();
        // Inks that leave no mark count as in gamut, without asking the colour manager.
        return !reduce(from, values) ||
               manager(factory)->isInGamut(1, from, space, intent, blackPointCompensation, values.data());
    }

private:
    using Values = CEDLVector<float, 4>;

    static shared_ptr<IColorManager> manager(IEDLClassFactory* factory) {
        auto manager = dynamicCast<IColorManager>(factory->getSingleton(IColorManager::classID));
        if (!manager)
            throwError(errGeneral, "Unable to create cmm object");
        return manager;
    }
    // Replaces a colour of a palette or of inks by that in the space it stands on. Returns false for inks that leave no
    // mark.
    static bool reduce(shared_ptr<IDOMColorSpace>& space, Values& values) {
        // One pass may not be enough, since a palette can lie over inks: the index gives tints,
        // and these give a colour of the alternate space. On false, an earlier pass may already
        // have replaced both arguments.
        while (true) {
            shared_ptr<IDOMColorSpace> base;
            shared_ptr<IDOMFunction> function;
            if (auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space)) {
                base = indexed->getUnderlyingSpace();
                function = indexed->getMappingFunction();
            } else if (auto deviceN = dynamicCast<IDOMColorSpaceDeviceN>(space)) {
                if (!deviceN->hasColorantOtherThanNone())
                    return false;
                base = deviceN->getAlternateSpace();
                function = deviceN->getTintTransform();
            } else {
                return true;
            }
            // The function writes through a bare pointer, so it must not give more numbers than
            // the base space has components.
            Values baseValues(base->getNumComponents());
            function->evaluate(values.data(), baseValues.data());
            space = base;
            values = baseValues;
        }
    }

    Values getValues() const { return Values(numbers(), m_components); }
    void store(const Values& values, float alpha) {
        const uint32_t count = values.size() + (alpha != 1);
        // Allocating first leaves the colour intact if new throws. dropList must run before the
        // two fields below change, because they tell it whether there is an array to delete.
        float* const list = count > std::size(m_inline) ? new float[count] : nullptr;
        dropList();
        m_components = uint8_t(values.size());
        m_hasAlpha = alpha != 1;
        if (list)
            m_list = list;
        std::copy_n(values.data(), m_components, numbers());
        if (m_hasAlpha)
            numbers()[m_components] = alpha;
    }
    void dropList() {
        if (hasList())
            delete[] m_list;
    }
    // Nothing else records which member of the union is in use, so the two counts must change
    // together with the storage.
    bool hasList() const { return m_components + m_hasAlpha > int(std::size(m_inline)); }
    float* numbers() { return hasList() ? m_list : m_inline; }
    const float* numbers() const { return hasList() ? m_list : m_inline; }

    // The numbers are the value of each component, and then the alpha unless it is 1. Their count is kept here, as an
    // ICC-based space may get a profile with more components. These two fill the padding after the reference count.
    uint8_t m_components = 0;
    bool m_hasAlpha = false;
    shared_ptr<IDOMColorSpace> m_space;
    union {
        float m_inline[4] = {};
        float* m_list;
    };
};

// A value out of range is clamped, but a wrong count or alpha is an error: in a range of 0 to 1,
// the value 1.5 is stored as 1, while an alpha of 1.2 throws.
template<class Number>
shared_ptr<IDOMColor> createColor(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space, double alpha,
                                  const Number* values, uint32_t count) {
    if (!factory || !space || !values || !(alpha >= 0 && alpha <= 1) || space->getNumComponents() != count)
        throwError(errBadArguments);
    auto color = createInstance<IDOMColor>(factory, classid::CDOMColor);
    if (!color)
        throwError(errCreateDOMObject);
    color->setColorSpace(space, false);
    color->setAlpha(float(alpha));
    for (uint32_t i = 0; i < count; ++i)
        color->setComponentValue(i, float(values[i]));
    return color;
}

// A null space gives 0, so that it gets as far as the check in createColor and throws
// errBadArguments there.
uint32_t componentsOf(const shared_ptr<IDOMColorSpace>& space) { return space ? space->getNumComponents() : 0; }

} // namespace

shared_ptr<IDOMColor> IDOMColor::createOneComponent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                    double alpha, double value) {
    return createColor(factory, space, alpha, &value, 1);
}
shared_ptr<IDOMColor> IDOMColor::createThreeComponent(IEDLClassFactory* factory,
                                                      const shared_ptr<IDOMColorSpace>& space, double alpha,
                                                      double value0, double value1, double value2) {
    double values[] = {value0, value1, value2};
    return createColor(factory, space, alpha, values, 3);
}
shared_ptr<IDOMColor> IDOMColor::createFourComponent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                     double alpha, double value0, double value1, double value2,
                                                     double value3) {
    double values[] = {value0, value1, value2, value3};
    return createColor(factory, space, alpha, values, 4);
}
shared_ptr<IDOMColor> IDOMColor::createFromValues(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                  double alpha, const double* values) {
    return createColor(factory, space, alpha, values, componentsOf(space));
}
shared_ptr<IDOMColor> IDOMColor::createFromArray(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                 float alpha, const float* values) {
    return createColor(factory, space, alpha, values, componentsOf(space));
}
shared_ptr<IDOMColor> IDOMColor::createFromVector(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                                  float alpha, const CEDLVector<float>& values) {
    return createColor(factory, space, alpha, values.data(), values.size());
}

CDOMClasses colorClasses() {
    // clone needs this ID to yield a CDOMColor, since it fills the private fields of the new
    // object.
    static constexpr CClassRow rows[] = {{classid::CDOMColor, createClass<CDOMColor>}};
    return rows;
}

} // namespace DIZ
