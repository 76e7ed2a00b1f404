// Small nodes: the roots of visual brushes and of job content, references, and the appearances of annotations.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

// Only holds children: the content of a visual brush.
class IDOMVisualRoot : public IDOMNode {
public:
    static shared_ptr<IDOMVisualRoot> create(IEDLClassFactory* factory);
};

// Top of content that belongs to no document. It is made with an empty job ticket.
class IDOMContentRoot : public IDOMJobTkOwner {};

// Stands for another object.
class IDOMRefNode : public IDOMNode {
public:
    virtual shared_ptr<IDOMNode> getReferent() const = 0;
    virtual void setReferent(const shared_ptr<IDOMNode>& referent) = 0;
};

// One appearance of a PDF annotation: a form and the stream it came from.
class IDOMAnnotationAppearance : public IDOMNode {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        int32_t objectNumber = -1;
        int32_t generation = -1;
        DOMid domID = 0;
        shared_ptr<IDOMForm> form;
    };

    // Made empty on the first call when there is none. One thread at a time, like every change.
    virtual shared_ptr<IDOMForm> getForm() = 0;
    virtual int32_t getObjectNumber() const = 0;
    virtual int32_t getGeneration() const = 0;
    virtual void setObjectReference(int32_t objectNumber, int32_t generation) = 0;
    virtual DOMid getDOMID() const = 0;
    virtual void setClassFactory(IEDLClassFactory* factory) = 0;
    virtual IEDLClassFactory* getClassFactory() const = 0;
};

} // namespace DIZ
