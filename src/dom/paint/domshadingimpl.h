// The base class of all shadings. Only their source files include this.
#pragma once

#include "dom/paint/componentrange.h"
#include "dom/paint/dombrushimpl.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/domshading.h"
#include "dom/paint/functiontable.h"

namespace DIZ {

// Returns what converts colours from the source, which isn't Indexed, to the target.
ConvertColorValues createColorConversion(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& source,
                                         const shared_ptr<IDOMColorSpace>& target, eRenderingIntent intent,
                                         eBlackPointCompensation blackPointCompensation);

// Returns a sampled function that gives the colours of the shading's function in the target space.
shared_ptr<IDOMFunction> convertFunction(IEDLClassFactory* factory, const IDOMShadingPatternBrush& shading,
                                         const shared_ptr<IDOMColorSpace>& target, eRenderingIntent intent,
                                         eBlackPointCompensation blackPointCompensation);

// T is the shading's interface.
template<class T> class CDOMShadingImpl : public CDOMHashedBrushImpl<T> {
public:
    using Data = typename T::Data;

    uint8_t getShadingType() const override { return this->get(&Data::shadingType); }
    // Leaves `box` as it was if there is no bounding box, so callers must look at the result
    // first. One lock covers the flag and the box, which keeps the two in step with setBBox().
    bool getBBox(CDOMBox& box) const override {
        CEDLLock lock(this->m_lock);
        if (this->m_data.hasBoundingBox)
            box = this->m_data.boundingBox;
        return this->m_data.hasBoundingBox;
    }
    void setBBox(const CDOMBox& box) override {
        CEDLLock lock(this->m_lock);
        // The box and its flag must change together under one lock, so this writes them directly
        // and calls changed() itself.
        this->m_data.boundingBox = box;
        this->m_data.hasBoundingBox = true;
        this->changed();
    }
    shared_ptr<IDOMColor> getBackground() const override { return this->get(&Data::background); }
    void setBackground(const shared_ptr<IDOMColor>& color) override { this->set(&Data::background, color); }
    void setColorSpace(const shared_ptr<IDOMColorSpace>& space) override {
        this->setRequired(&Data::colorSpace, space);
    }
    bool getAntiAlias() const override { return this->get(&Data::antiAlias); }
    void setAntiAlias(bool antiAlias) override { this->set(&Data::antiAlias, antiAlias); }

protected:
    // Adds the fields that all shadings share to the hash. It takes no lock, unlike the accessors
    // above. It stops at the first object that can't be hashed and returns false; the state has
    // changed by then and must be thrown away.
    bool hashCommon(const char* tag, uint64_t& state) {
        const Data& data = this->m_data;
        const CDOMBox& box = data.boundingBox;
        // The tag goes in first, so that shadings of different classes don't get the same hash
        // just because these fields are equal.
        hashBytes(tag, uint32_t(std::strlen(tag)), state);
        hashFields(state, data.opacity, data.shadingType, data.hasBoundingBox, box.llx, box.lly, box.urx, box.ury,
                   data.antiAlias);
        hashMatrix(data.transform, state);
        return hashOptional(data.colorSpace, state) && hashOptional(data.background, state) &&
               hashOptional(data.function, state);
    }

    // Refuses targets whose values can't be blended or converted to here. The components of an
    // Indexed colour are places in a palette, so a value between two of them means nothing. The
    // null checks must come first, since the space is asked for its type after them.
    static void checkTarget(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space) {
        if (!factory || !space || space->getColorSpaceType() == eColorSpaceIndexed ||
            space->getColorSpaceType() == eColorSpaceDeviceN)
            throwError(errBadArguments);
    }
    // Returns a converted copy of the background, or null if there is none.
    shared_ptr<IDOMColor> convertBackground(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                                            eRenderingIntent intent, eBlackPointCompensation compensation) const {
        if (!this->m_data.background)
            return nullptr;
        // The conversion changes the colour in place, so it needs a copy. Without one, the brush's
        // own background would change while its colour space stayed the same.
        auto color = cloneObject(*this->m_data.background, factory);
        color->convertToColorSpace(space, intent, compensation, factory);
        return color;
    }
};

} // namespace DIZ
