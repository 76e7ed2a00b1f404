// The pages' lists of annotations in the storage, kept in step with the page model's.
#include "drunvexa/pdfdocumentstorage.h"

#include "controller/attempt.h"
#include "dom/annotations/domannotation.h"

#include <optional>

using namespace DrunVexa;

namespace DIZ {

namespace {

// Compares the values of references, not the objects, as two reference objects can name the same
// dictionary. Gives the first match. Dictionaries that stand directly in the array are passed
// over, and a null reference is found nowhere.
std::optional<uint32_t> findReference(const IPDFArray& array, const shared_ptr<IPDFReference>& reference) {
    for (uint32_t i = 0; reference && i < array.getLength(); ++i) {
        const auto element = dynamicCast<IPDFReference>(array.get(i));
        if (element && element->getValue() == reference->getValue())
            return i;
    }
    return std::nullopt;
}

} // namespace

// Null means either an unknown page or one without a list. Callers that want to add to the list
// use getPageAnnotsForWriting instead.
CPDFDocumentStorage::Array CPDFDocumentStorage::getPageAnnots(const CPDFReference& page) const {
    const PageRecord* const record = findPage(page);
    return record ? get<IPDFArray>(*record->dictionary, "Annots") : nullptr;
}

// The reference is set only if the element is one. For a dictionary directly in the array it keeps
// the caller's value.
CPDFDocumentStorage::Dictionary CPDFDocumentStorage::getPageAnnotation(const CPDFReference& page, uint32_t index,
                                                                       CPDFReference& reference) const {
    const Array annotations = getPageAnnots(page);
    if (!annotations)
        return nullptr;
    const Object element = annotations->get(index);
    if (const auto elementReference = dynamicCast<IPDFReference>(element))
        reference = elementReference->getValue();
    return dynamicCast<IPDFDictionary>(resolve(element));
}

void CPDFDocumentStorage::markPageAnnotsChanged(const Reference& page) {
    const PageRecord* const record = page ? findPage(page->getValue()) : nullptr;
    if (!record)
        return;
    // If the list is an object of its own, that object changes and the page doesn't. Otherwise the
    // list is part of the page's dictionary, and the page has to be written.
    const auto list = dynamicCast<IPDFReference>(record->dictionary->get("Annots"));
    markChanged(list ? list : page);
}

CPDFDocumentStorage::Array CPDFDocumentStorage::getPageAnnotsForWriting(const PageRecord& page) {
    Array annotations = getPageAnnots(page.reference->getValue());
    if (!annotations) {
        annotations = IPDFArray::create(0);
        // A new list is entered in the page before the marking below, which looks at the page's
        // entry to decide what to mark.
        editPage(page.reference->getValue()).put("Annots", annotations);
    }
    markPageAnnotsChanged(page.reference);
    return annotations;
}

bool CPDFDocumentStorage::setPageAnnotationManager(const Reference& page,
                                                   const shared_ptr<IDOMPageAnnotationManager>& manager) {
    const auto found = page ? m_pages.find(page->getValue()) : m_pages.end();
    if (found == m_pages.end())
        return false;
    shared_ptr<IDOMPageAnnotationManager>& known = found->second.annotationManager;
    // Two managers must not write to the same list, so the former one loses its storage. The
    // comparison keeps a manager that is set again from being cut off.
    if (known && known != manager)
        known->setObjectStore(nullptr);
    known = manager;
    return true;
}

bool CPDFDocumentStorage::findAnnotationManager(const Reference& page, shared_ptr<IDOMPageAnnotationManager>& manager) {
    const PageRecord* const record = page ? findPage(page->getValue()) : nullptr;
    if (record)
        manager = record->annotationManager;
    // True with a null manager means a page that is known but has no manager yet. For an unknown
    // page the manager is left as it was.
    return record;
}

// Serves three cases. Without a reference the annotation is new and gets an object, which is
// returned in it. With a reference and no popup, a removed annotation returns to the list. With
// both, the annotation is listed already and only its popup is added.
bool CPDFDocumentStorage::insertPageAnnotation(const Reference& page, const Reference& before,
                                               const shared_ptr<IDOMAnnotation>& annotation, Reference& reference,
                                               const shared_ptr<IDOMAnnotation>& popup, Reference& popupReference,
                                               const Reference& inReplyTo) {
    const PageRecord* const record = page ? findPage(page->getValue()) : nullptr;
    const auto markup = dynamicCast<IDOMAnnotationMarkup>(annotation);
    if (!record || !annotation || (popup && !markup))
        return false;
    return attempt([&] {
        // Nothing is entered until both dictionaries are complete.
        const bool isNew = !reference;
        const Dictionary dictionary =
            isNew ? IPDFDictionary::create(m_factory) : dynamicCast<IPDFDictionary>(lookupReference(reference));
        const Dictionary popupDictionary = popup ? IPDFDictionary::create(m_factory) : nullptr;
        // An existing dictionary isn't filled here but updated below. A failure at this point has
        // used no object number and left the list alone.
        if (!dictionary || (isNew && !fillAnnotationDictionary(dictionary, annotation, record->getSpace())) ||
            (popup && !fillAnnotationDictionary(popupDictionary, popup, record->getSpace())))
            return false;
        if (isNew) {
            reference = addObject(dictionary);
            noteAnnotationInStep(*annotation, reference, record->getSpace());
        } else if (!updatePageAnnotation(page, annotation, reference)) { // it may have changed while it was on no page
            return false;
        }
        dictionary->put("P", page);
        // This looks up the dictionary by its reference, so a new one must have been added as an
        // object by now.
        if (inReplyTo && markup)
            setInReplyTo(reference, markup->getReplyType(), inReplyTo);

        const Array annotations = getPageAnnotsForWriting(*record);
        // A place that is null or not in the list means the end. With [10 11 12] and before = 12,
        // the index is 2: the annotation goes to 2, its popup to 3, and 12 moves to 4.
        uint32_t index = findReference(*annotations, before).value_or(annotations->getLength());
        if (isNew || !popup)
            annotations->insert(index++, reference);
        if (popup) {
            popupReference = addObject(popupDictionary);
            noteAnnotationInStep(*popup, popupReference, record->getSpace());
            // Annotation and popup refer to each other, which is possible only now that both have
            // numbers.
            popupDictionary->put("Parent", reference);
            popupDictionary->put("P", page);
            dictionary->put("Popup", popupReference);
            annotations->insert(index, popupReference);
        }
        return true;
    });
}

// Only the entry in the list goes. The dictionary remains an object, so insertPageAnnotation can
// enter it again under the same reference.
bool CPDFDocumentStorage::removePageAnnotation(const Reference& page, const Reference& annotation) {
    const Array annotations = page ? getPageAnnots(page->getValue()) : nullptr;
    const std::optional<uint32_t> index = annotations ? findReference(*annotations, annotation) : std::nullopt;
    if (!index)
        return false;
    markPageAnnotsChanged(page);
    annotations->remove(*index);
    return true;
}

bool CPDFDocumentStorage::replacePageAnnotationReference(const Reference& page, const Reference& old,
                                                         const Reference& reference) {
    const PageRecord* const record = page ? findPage(page->getValue()) : nullptr;
    if (!record || !reference)
        return false;
    const Array annotations = getPageAnnotsForWriting(*record);
    // If the old reference isn't found, the index is the length of the list, one past its last
    // element.
    annotations->set(findReference(*annotations, old).value_or(annotations->getLength()), reference);
    return true;
}

bool CPDFDocumentStorage::setInReplyTo(const Reference& annotation, CDOMAnnotationVault::eReplyType replyType,
                                       const Reference& inReplyTo) {
    // Clearing first removes a /RT left from a group, as a plain reply writes none. It also proves
    // that the dictionary exists, so the lookup below needs no check, and marks the object as
    // changed.
    if (!inReplyTo || !clearInReplyTo(annotation))
        return false;
    const Dictionary dictionary = dynamicCast<IPDFDictionary>(lookupReference(annotation));
    if (replyType == CDOMAnnotationVault::eGroup)
        dictionary->put("RT", IPDFName::create(m_factory, "Group"));
    dictionary->put("IRT", inReplyTo);
    return true;
}

bool CPDFDocumentStorage::clearInReplyTo(const Reference& annotation) {
    const Dictionary dictionary = dynamicCast<IPDFDictionary>(lookupReference(annotation));
    if (!dictionary)
        return false;
    dictionary->remove("RT");
    dictionary->remove("IRT");
    markChanged(annotation);
    return true;
}

} // namespace DIZ
