// Forms: content that is kept once and placed by any number of instances.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

// A form's children are its content. A lock guards the form's own attributes.
class IDOMForm : public IDOMNode {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Matrix matrix;    // This maps the form's space to that of its instances.
        Rect boundingBox; // If the box is empty, the children's bounds stand for it.
        shared_ptr<DrunVexa::IPDFObject> sourceObject;
    };

    static shared_ptr<IDOMForm> create(IEDLClassFactory* factory, const Matrix& matrix, const Rect& boundingBox,
                                       const shared_ptr<DrunVexa::IPDFObject>& sourceObject = nullptr);

    // Every form has an ID of its own, and so has every clone.
    virtual uint64_t getUniqueID() const = 0;
    virtual Matrix getMatrix() const = 0;
    virtual void setMatrix(const Matrix& matrix) = 0;
    // To read the box, call getBounds without applying the transform.
    virtual void setBoundingBox(const Rect& box) = 0;
    virtual shared_ptr<DrunVexa::IStructureElementReference> getStructureElementReference() const = 0;
    virtual void setStructureElementReference(const shared_ptr<DrunVexa::IStructureElementReference>& reference) = 0;
    // The source object is the PDF dictionary or stream that the form was made from. A cloned form has a copy of it.
    virtual shared_ptr<DrunVexa::IPDFObject> getSourceObject() const = 0;
    virtual void setSourceObject(const shared_ptr<DrunVexa::IPDFObject>& object) = 0;
};

// An instance draws the form's children, transformed first by the form's matrix and then by its own. It has no lock.
class IDOMFormInstance : public IDOMNode {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Matrix renderTransform;
        shared_ptr<IDOMForm> form;
        shared_ptr<IDOMBrush> opacityMask;
        eBlendMode blendMode = eBlendNormal;
        float opacity = 1;
    };

    static shared_ptr<IDOMFormInstance> create(IEDLClassFactory* factory, const shared_ptr<IDOMForm>& form,
                                               const Matrix& renderTransform = Matrix());

    virtual float getOpacity() const = 0;
    virtual void setOpacity(float opacity) = 0; // The opacity must be between 0 and 1.
    virtual Matrix getRenderTransform() const = 0;
    virtual void setRenderTransform(const Matrix& transform) = 0;
    virtual shared_ptr<IDOMForm> getForm() const = 0;
    virtual void setForm(const shared_ptr<IDOMForm>& form) = 0; // The form must not be null.
    virtual eBlendMode getBlendMode() const = 0;
    virtual void setBlendMode(eBlendMode mode) = 0; // The mode isn't checked.
    virtual shared_ptr<IDOMBrush> getOpacityMask() const = 0;
    virtual void setOpacityMask(const shared_ptr<IDOMBrush>& mask) = 0;
};

} // namespace DIZ
