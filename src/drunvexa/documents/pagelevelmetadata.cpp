/*
 * Creates and copies the record that a page keeps beside its content. clone() duplicates
 * annotations, output intents, the job ticket and the object store, so that changes to those of
 * the copy do not reach the original, and it assigns the remaining members as they are. A root is
 * required, and a clone gets the same one.
 */
#include "drunvexa/pagelevelmetadata.h"

#include "drunvexa/doclevelmetadata.h"

#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/edlerror.h"
#include "dom/jobs/domjobtk.h"

using namespace DIZ;

namespace DrunVexa {

CPageLevelMetadata::CPageLevelMetadata(const shared_ptr<IDrunVexa>& root) : m_root(root) {}
CPageLevelMetadata::~CPageLevelMetadata() = default;

shared_ptr<CPageLevelMetadata> CPageLevelMetadata::create(const shared_ptr<IDrunVexa>& root) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPageLevelMetadata>(root);
}

shared_ptr<CPageLevelMetadata> CPageLevelMetadata::clone() const {
    shared_ptr<CPageLevelMetadata> copy = create(m_root);
    copy->domId = domId;
    copy->boxes = boxes;
    copy->shift = shift;
    copy->jobTicket = jobTicket ? cloneJobTicket(jobTicket, m_root.get()) : nullptr;
    // A ticket that could not be cloned is an error, so that the copy does not silently lack it.
    if (jobTicket && !copy->jobTicket)
        throwError(errUndefined);
    copy->pageLabel = pageLabel;
    copy->sourceDocument = sourceDocument;
    copy->annotations.reserve(annotations.size());
    for (const shared_ptr<IAnnotation>& annotation : annotations)
        copy->annotations.push_back(annotation->clone());
    if (objectStore)
        copy->objectStore = objectStore->clone();
    copy->domIds = domIds;
    for (const shared_ptr<IOutputIntent>& intent : outputIntents)
        copy->outputIntents.push_back(intent->clone());
    return copy;
}

// Copies just the annotations whose flags let them print, in their present order. Null entries are
// skipped.
std::vector<shared_ptr<IAnnotation>> CPageLevelMetadata::clonePrintingAnnotations() const {
    std::vector<shared_ptr<IAnnotation>> copies;
    for (const shared_ptr<IAnnotation>& annotation : annotations)
        if (annotation && annotationPrints(annotation->getFlags()))
            copies.push_back(annotation->clone());
    return copies;
}

} // namespace DrunVexa
