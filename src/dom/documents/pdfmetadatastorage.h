// The PDF document behind a page model, as the page model needs it.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// CPDFDocumentStorage (drunvexa/pdfmetadatastorage.h) is the class behind it. Pages and annotations are named by their
// references. An operation that fails answers false and leaves in place what it has done.
class CPDFMetadataStorage : public IEDLObject {
public:
    using Reference = shared_ptr<DrunVexa::IPDFReference>;

    // A new object number, with generation 0; null when there is none left.
    virtual Reference allocateReference() = 0;
    // The form is to be written under this reference. False when another one is.
    virtual bool registerObject(const shared_ptr<IDOMForm>& form, int32_t objectNumber, int32_t generation) = 0;

    // The annotations that were read for a page. False for an unknown page; the manager may be null.
    virtual bool findAnnotationManager(const Reference& page, shared_ptr<IDOMPageAnnotationManager>& manager) = 0;
    // Puts the action into the document's catalogue; null removes it. False when it can't be written as PDF.
    virtual bool setOpenAction(const shared_ptr<IDOMTarget>& target) = 0;

    // Places an annotation in the page's list, in front of another one or else at the end. One without a reference gets
    // a dictionary and a reference first. A popup, when given, gets both in any case and follows the annotation, which
    // is then placed only if it is new.
    virtual bool insertPageAnnotation(const Reference& page, const Reference& before,
                                      const shared_ptr<IDOMAnnotation>& annotation, Reference& reference,
                                      const shared_ptr<IDOMAnnotation>& popup, Reference& popupReference,
                                      const Reference& inReplyTo) = 0;
    // Takes it off the page's list; its object stays.
    virtual bool removePageAnnotation(const Reference& page, const Reference& annotation) = 0;
    // Brings the annotation's dictionary up to date. What the page model knows nothing of stays as it is.
    virtual bool updatePageAnnotation(const Reference& page, const shared_ptr<IDOMAnnotation>& annotation,
                                      const Reference& reference) = 0;
    virtual bool setInReplyTo(const Reference& annotation, int32_t replyType, const Reference& inReplyTo) = 0;
    virtual bool clearInReplyTo(const Reference& annotation) = 0;
};

} // namespace DIZ
