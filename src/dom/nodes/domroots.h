// Small nodes: the roots of visual brushes and of job content, references, and the appearances of annotations.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

// A visual root holds the content of a visual brush as its children, and has no attributes.
class IDOMVisualRoot : public IDOMNode {
public:
    static shared_ptr<IDOMVisualRoot> create(IEDLClassFactory* factory);
};

// A content root is the top of content that belongs to no document. It is created with an empty job ticket.
class IDOMContentRoot : public IDOMJobTkOwner {};

// A reference node stands for another node.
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

    // If the appearance has no form, the first call makes an empty one. That is a change, so it mustn't race with other
    // calls.
    virtual shared_ptr<IDOMForm> getForm() = 0;
    virtual int32_t getObjectNumber() const = 0;
    virtual int32_t getGeneration() const = 0;
    virtual void setObjectReference(int32_t objectNumber, int32_t generation) = 0;
    virtual DOMid getDOMID() const = 0;
    virtual void setClassFactory(IEDLClassFactory* factory) = 0;
    virtual IEDLClassFactory* getClassFactory() const = 0;
};

} // namespace DIZ
