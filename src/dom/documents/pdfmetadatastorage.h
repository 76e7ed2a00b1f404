// The PDF document behind a page model, as the page model needs it.
#pragma once

#include "dom/annotations/domannotation.h"

namespace DIZ {

// CPDFDocumentStorage (drunvexa/pdfdocumentstorage.h) implements this interface. Pages and annotations are named by
// their PDF references. An operation that fails returns false and doesn't undo what it has done so far.
class CPDFMetadataStorage : public IEDLObject {
public:
    using Reference = shared_ptr<DrunVexa::IPDFReference>;

    // Returns a new object number with generation 0, or null if none is left.
    virtual Reference allocateReference() = 0;
    // Makes the form be written under this reference. Returns false if another form has it already.
    virtual bool registerObject(const shared_ptr<IDOMForm>& form, int32_t objectNumber, int32_t generation) = 0;

    // Gives the annotations that were read for a page. Returns false for an unknown page; the manager may be null.
    virtual bool findAnnotationManager(const Reference& page, shared_ptr<IDOMPageAnnotationManager>& manager) = 0;
    // Puts the action into the document's catalogue, or removes it for null. Returns false if PDF can't express it.
    virtual bool setOpenAction(const shared_ptr<IDOMTarget>& target) = 0;

    // Places an annotation in the page's /Annots array, in front of `before` or else at the end. An annotation that has
    // no reference yet first gets a dictionary and a reference. If a popup is given, it always gets both and is placed
    // after its annotation; the annotation itself is then placed only if it is new.
    virtual bool insertPageAnnotation(const Reference& page, const Reference& before,
                                      const shared_ptr<IDOMAnnotation>& annotation, Reference& reference,
                                      const shared_ptr<IDOMAnnotation>& popup, Reference& popupReference,
                                      const Reference& inReplyTo) = 0;
    // Takes the annotation off the page's /Annots array. Its object stays in the document.
    virtual bool removePageAnnotation(const Reference& page, const Reference& annotation) = 0;
    // Updates the annotation's dictionary. Entries that the page model doesn't represent stay as they are.
    virtual bool updatePageAnnotation(const Reference& page, const shared_ptr<IDOMAnnotation>& annotation,
                                      const Reference& reference) = 0;
    // These write and remove the entries that make an annotation a reply.
    virtual bool setInReplyTo(const Reference& annotation, CDOMAnnotationVault::eReplyType replyType,
                              const Reference& inReplyTo) = 0;
    virtual bool clearInReplyTo(const Reference& annotation) = 0;
};

} // namespace DIZ
