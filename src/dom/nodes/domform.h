// Forms: content that is kept once and placed by any number of instances.
#pragma once

#include "dom/nodes/domnode.h"

namespace DIZ {

// Its children are the content. Has a lock.
class IDOMForm : public IDOMNode {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Matrix matrix;    // from the form's space to that of its instances
        Rect boundingBox; // empty: the children's bounds
        shared_ptr<DrunVexa::IPDFObject> sourceObject;
    };

    static shared_ptr<IDOMForm> create(IEDLClassFactory* factory, const Matrix& matrix, const Rect& boundingBox,
                                       const shared_ptr<DrunVexa::IPDFObject>& sourceObject = nullptr);

    // Every form's own, copies included.
    virtual uint64_t getUniqueID() const = 0;
    virtual Matrix getMatrix() const = 0;
    virtual void setMatrix(const Matrix& matrix) = 0;
    // getBounds without the transform gives it back.
    virtual void setBoundingBox(const Rect& box) = 0;
    virtual shared_ptr<DrunVexa::IStructureElementReference> getStructureElementReference() const = 0;
    virtual void setStructureElementReference(const shared_ptr<DrunVexa::IStructureElementReference>& reference) = 0;
    // The dictionary or stream of the PDF that the form was made from. A copied form has a copy of it.
    virtual shared_ptr<DrunVexa::IPDFObject> getSourceObject() const = 0;
    virtual void setSourceObject(const shared_ptr<DrunVexa::IPDFObject>& object) = 0;
};

// Shows the form's children under the form's matrix, then its own. No lock.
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
    virtual void setOpacity(float opacity) = 0; // 0 to 1
    virtual Matrix getRenderTransform() const = 0;
    virtual void setRenderTransform(const Matrix& transform) = 0;
    virtual shared_ptr<IDOMForm> getForm() const = 0;
    virtual void setForm(const shared_ptr<IDOMForm>& form) = 0; // not null
    virtual eBlendMode getBlendMode() const = 0;
    virtual void setBlendMode(eBlendMode mode) = 0;
    virtual shared_ptr<IDOMBrush> getOpacityMask() const = 0;
    virtual void setOpacityMask(const shared_ptr<IDOMBrush>& mask) = 0;
};

} // namespace DIZ
