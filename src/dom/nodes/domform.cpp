/*
 * Implements forms, which hold content once, and the instances that place it. A form's bounds are
 * its box, or those of its children if the box is empty, mapped by the form's matrix; an instance
 * takes that result and maps it by its own transform. Instances share the form when they are
 * cloned, whereas a cloned form gets a new ID and its own copy of the source object. The form
 * locks its attributes one access at a time, and instances have no lock. Since forms can place
 * further forms, measuring keeps a depth and a table of results for each thread.
 */
#include "dom/nodes/domform.h"

#include "dom/paint/dombrush.h"
#include "dom/domclassid.h"
#include "dom/domdepthguard.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include "controller/attempt.h"
#include "controller/edllock.h"
#include "controller/uniqueid.h"
#include "dom/nodes/contentdetails.h"

#include <unordered_map>

namespace DIZ {

DOM_RECORD_BODY(IDOMForm::Data, Data);
DOM_RECORD_BODY(IDOMFormInstance::Data, Data);

class CDOMForm : public IDOMForm {
public:
    const CClassID& getClassID() const override { return classid::CDOMForm; }
    eDOMNodeType getNodeType() const override { return eNodeForm; }

    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        auto* form = new CRCObjectSingle<CDOMNodeSingle<CDOMForm>>;
        // The reference is stored at once, so the resets below also free a copy that was begun.
        copy = form;
        CEDLLock lock(m_lock);
        // This still shares the source object with the original; the step after next replaces it
        // with a copy. The ID isn't part of the record, so the new form keeps the one it was
        // constructed with.
        form->m_data = m_data;
        form->m_structureElement = m_structureElement;
        // Reading the source may throw. The exception is turned into a result of false with an
        // empty pointer, so that no half-made form gets out.
        if (!attempt([&] { form->m_data.sourceObject = copySource(m_data.sourceObject); })) {
            copy.reset();
            return false;
        }
        return form->copyNodeData(this);
    }

    uint64_t getUniqueID() const override { return m_id; }
    Matrix getMatrix() const override { return get(m_data.matrix); }
    void setMatrix(const Matrix& matrix) override { set(m_data.matrix, matrix); }
    void setBoundingBox(const Rect& box) override { set(m_data.boundingBox, box); }
    shared_ptr<DrunVexa::IStructureElementReference> getStructureElementReference() const override {
        return get(m_structureElement);
    }
    void setStructureElementReference(const shared_ptr<DrunVexa::IStructureElementReference>& reference) override {
        set(m_structureElement, reference);
    }
    shared_ptr<DrunVexa::IPDFObject> getSourceObject() const override { return get(m_data.sourceObject); }
    void setSourceObject(const shared_ptr<DrunVexa::IPDFObject>& object) override { set(m_data.sourceObject, object); }

protected:
    bool getOwnBounds(Rect& bounds, bool applyTransform, bool /*applyClip*/) const override {
        bounds = get(m_data.boundingBox);
        // An empty box isn't an answer. The false tells the caller to go by the children instead,
        // whose bounds then pass through finishBounds for the matrix.
        if (bounds.isEmpty())
            return false;
        finishBounds(bounds, applyTransform, true);
        return true;
    }
    // The clip flag has no effect, as a form has no clip of its own.
    void finishBounds(Rect& bounds, bool applyTransform, bool /*applyClip*/) const override {
        if (applyTransform)
            transformRectBounds(getMatrix(), bounds);
    }

private:
    // The value is returned as a copy made under the lock, so a caller can go on using it while
    // another thread sets the field. Two calls in a row may see different states.
    template<class V> V get(const V& field) const {
        CEDLLock lock(m_lock);
        return field;
    }
    template<class V> void set(V& field, const V& value) {
        CEDLLock lock(m_lock);
        field = value;
    }

    static shared_ptr<DrunVexa::IPDFObject> copySource(const shared_ptr<DrunVexa::IPDFObject>& source) {
        if (!source)
            return nullptr;
        shared_ptr<DrunVexa::IPDFObject> copy = source->clone();
        // Only a dictionary or a stream can be the source of a form. A copy of another type, such
        // as an array, is dropped, and the cloned form then has no source, which doesn't count as
        // a failure.
        bool isForm = copy && (copy->getType() == DrunVexa::ePDFDictionary || copy->getType() == DrunVexa::ePDFStream);
        return isForm ? copy : nullptr;
    }

    mutable CEDLCriticalSection m_lock;
    Data m_data;
    shared_ptr<DrunVexa::IStructureElementReference> m_structureElement;
    // The initializer runs for each object constructed, clones included.
    const uint64_t m_id = dizNewUniqueID();
};

shared_ptr<IDOMForm> IDOMForm::create(IEDLClassFactory* factory, const Matrix& matrix, const Rect& boundingBox,
                                      const shared_ptr<DrunVexa::IPDFObject>& sourceObject) {
    if (!factory)
        throwError(errUndefined);
    Data data;
    data.matrix = matrix;
    data.boundingBox = boundingBox;
    data.sourceObject = sourceObject;
    return createFromRecord<IDOMForm>(factory, classid::CDOMForm, data);
}

class CDOMFormInstance : public IDOMFormInstance {
public:
    const CClassID& getClassID() const override { return classid::CDOMFormInstance; }
    eDOMNodeType getNodeType() const override { return eNodeFormInstance; }

    bool init(CClassParams* params) override { return takeRecord(m_data, params); }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        auto* instance = new CRCObjectSingle<CDOMNodeSingle<CDOMFormInstance>>;
        copy = instance;
        // The form, the mask and the other shared pointers are copied as pointers, so both
        // instances place the same form and see later changes to it.
        instance->m_data = m_data;
        return instance->copyNodeData(this);
    }

    float getOpacity() const override { return m_data.opacity; }
    void setOpacity(float opacity) override {
        // Written this way round, the test also refuses NaN, for which both comparisons are false.
        if (!(opacity >= 0 && opacity <= 1))
            throwError(errBadArguments);
        m_data.opacity = opacity;
    }
    Matrix getRenderTransform() const override { return m_data.renderTransform; }
    void setRenderTransform(const Matrix& transform) override { m_data.renderTransform = transform; }
    shared_ptr<IDOMForm> getForm() const override { return m_data.form; }
    void setForm(const shared_ptr<IDOMForm>& form) override {
        if (!form)
            throwError(errBadArguments, "Must have a form instance");
        m_data.form = form;
    }
    eBlendMode getBlendMode() const override { return m_data.blendMode; }
    void setBlendMode(eBlendMode mode) override { m_data.blendMode = mode; }
    shared_ptr<IDOMBrush> getOpacityMask() const override { return m_data.opacityMask; }
    void setOpacityMask(const shared_ptr<IDOMBrush>& mask) override { m_data.opacityMask = mask; }

protected:
    bool getOwnBounds(Rect& bounds, bool applyTransform, bool /*applyClip*/) const override {
        // The form's matrix is already in the measured rectangle. If it gives {5, 5, 10, 10} and
        // the instance scales by 2, the result is {10, 10, 20, 20}.
        bounds = m_data.form ? measure(*m_data.form) : emptyRect;
        if (applyTransform)
            transformRectBounds(m_data.renderTransform, bounds);
        return true;
    }

private:
    // Forms without a box ask their children, which may place further forms. One that places itself would never end,
    // and each level that places the next one twice would double the work, if nested forms weren't measured only once.
    static Rect measure(const IDOMForm& form) {
        constexpr int maxFormDepth = 500;
        // Depth and table belong to the thread, so measuring on several threads needs no lock for
        // them.
        thread_local int depth = 0;
        thread_local std::unordered_map<const IDOMForm*, Rect> nested; // This is of use during the outermost call only.
        const CDOMDepthGuard guard(depth);
        // The guard has already counted this call, so the outermost one sees 1 and the 501st
        // nested one throws. This is how a form that places itself comes to an end.
        if (depth > maxFormDepth)
            throwError(errNodeBounds);
        if (depth == 1) {
            // Forms may have changed or gone since the last measurement, and their addresses are
            // mere keys here. Clearing at the start also removes what a call that ended in an
            // exception left behind.
            if (!nested.empty())
                nested.clear();
            return form.getBounds(true, true);
        }
        // With 20 levels that each place the next one twice, the lowest form would otherwise be
        // measured about a million times.
        if (const auto known = nested.find(&form); known != nested.end())
            return known->second;
        // The right side is evaluated first, so the entry appears when the bounds are known. A
        // nested call can't find an unfinished one, and an exception leaves none.
        return nested[&form] = form.getBounds(true, true);
    }

    Data m_data;
};

shared_ptr<IDOMFormInstance> IDOMFormInstance::create(IEDLClassFactory* factory, const shared_ptr<IDOMForm>& form,
                                                      const Matrix& renderTransform) {
    // The record alone would accept a null form, so it is refused here, as setForm does.
    if (!factory || !form)
        throwError(errBadArguments);
    Data data;
    data.renderTransform = renderTransform;
    data.form = form;
    return createFromRecord<IDOMFormInstance>(factory, classid::CDOMFormInstance, data);
}

CDOMClasses formClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMForm, createClass<CDOMNodeSingle<CDOMForm>>},
        {classid::CDOMFormInstance, createClass<CDOMNodeSingle<CDOMFormInstance>>},
    };
    return rows;
}

} // namespace DIZ
