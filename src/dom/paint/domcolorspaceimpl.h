// The base class of all colour spaces. Only this folder's source files include this.
#pragma once

#include "common/libcmm/colormanager.h"
#include "controller/edlclassfactory.h"
#include "controller/edlerror.h"
#include "controller/values/edlhash.h"
#include "dom/paint/domcolorspace.h"
#include "dom/domhashing.h"
#include "dom/domregister.h"

namespace DIZ {

// This stands outside the template, so the comparison is written once for all interfaces. The
// method below passes the space itself as a.
bool areEquivalent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& a, const shared_ptr<IDOMColorSpace>& b,
                   bool exactOnly);
bool areColorimetricallyEquivalent(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& a,
                                   const shared_ptr<IDOMColorSpace>& b, eRenderingIntent intent,
                                   eBlackPointCompensation blackPointCompensation);

// Derive a concrete space from this with its interface as the argument. It supplies both
// comparisons, which need the factory, so setFactory has to run before either of them.
template<class Interface> class CDOMColorSpaceCommon : public Interface {
public:
    // The create function calls this. The factory outlives the space.
    void setFactory(IEDLClassFactory* factory) {
        if (!factory)
            throwError(errUndefined);
        m_factory = factory;
    }
    bool isEquivalent(const shared_ptr<IDOMColorSpace>& other, bool exactOnly) override {
        return areEquivalent(m_factory, self(), other, exactOnly);
    }
    bool isColorimetricallyEquivalent(const shared_ptr<IDOMColorSpace>& other, eRenderingIntent intent,
                                      eBlackPointCompensation blackPointCompensation) override {
        return areColorimetricallyEquivalent(m_factory, self(), other, intent, blackPointCompensation);
    }

protected:
    // The getters are const but the comparisons take pointers to mutable spaces, hence the cast.
    // Wrapping a raw this relies on a shared_ptr whose count belongs to the object.
    shared_ptr<IDOMColorSpace> self() const { return const_cast<CDOMColorSpaceCommon*>(this); }
    // On failure, including a null factory, copy becomes null. The base class is a template
    // parameter, so getClassID is found only through this.
    template<class Data> bool cloneWithRecord(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory, Data& data) {
        copy = factory ? factory->createObject(this->getClassID(), &data) : nullptr;
        return bool(copy);
    }

    // This is not owned, and is null until setFactory is called.
    IEDLClassFactory* m_factory = nullptr;
};

} // namespace DIZ
