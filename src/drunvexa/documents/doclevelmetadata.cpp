#include "drunvexa/doclevelmetadata.h"

#include "common/pdfobjects/pdfobjectstore.h"

#include "controller/edlerror.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/domoutline.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

template<class T> shared_ptr<T> cloned(const shared_ptr<T>& object) {
    return object ? object->clone() : shared_ptr<T>();
}

template<class T> std::vector<shared_ptr<T>> cloned(const std::vector<shared_ptr<T>>& objects) {
    std::vector<shared_ptr<T>> copies;
    copies.reserve(objects.size());
    for (const shared_ptr<T>& object : objects)
        copies.push_back(object->clone());
    return copies;
}

} // namespace

shared_ptr<CPDFFileInformation> CPDFFileInformation::clone() const {
    shared_ptr<CPDFFileInformation> copy = create();
    copy->fields = fields;
    return copy;
}

CDocumentLevelMetadata::CDocumentLevelMetadata(const shared_ptr<IDrunVexa>& root) : m_root(root) {}
CDocumentLevelMetadata::~CDocumentLevelMetadata() = default;

shared_ptr<CDocumentLevelMetadata> CDocumentLevelMetadata::create(const shared_ptr<IDrunVexa>& root) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CDocumentLevelMetadata>(root);
}

void CDocumentLevelMetadata::setLoader(Loader loader) {
    CEDLLock lock(m_loaderLock);
    m_loader = std::move(loader);
}

void CDocumentLevelMetadata::complete() {
    CEDLLock lock(m_loaderLock);
    if (!m_loader)
        return;
    m_loader(*this);
    m_loader = nullptr;
}

void CDocumentLevelMetadata::setStructureLoader(StructureLoader loader) {
    CEDLLock lock(m_loaderLock);
    m_structureLoader = std::move(loader);
}

shared_ptr<IStructure> CDocumentLevelMetadata::getStructure() {
    CEDLLock lock(m_loaderLock);
    if (m_structureLoader)
        setStructure(m_structureLoader());
    return m_structure;
}

void CDocumentLevelMetadata::setStructure(const shared_ptr<IStructure>& structure) {
    CEDLLock lock(m_loaderLock);
    m_structure = structure;
    m_structureLoader = nullptr;
}

shared_ptr<CDocumentLevelMetadata> CDocumentLevelMetadata::clone() {
    complete();
    shared_ptr<CDocumentLevelMetadata> copy = create(m_root);
    copy->jobTicket = jobTicket ? cloneJobTicket(jobTicket, m_root.get()) : nullptr;
    if (jobTicket && !copy->jobTicket)
        throwError(errUndefined);
    copy->embeddedFiles = cloned(embeddedFiles);
    copy->namedDestinations = cloned(namedDestinations);
    copy->optionalContent = cloned(optionalContent);
    {
        CEDLLock lock(m_loaderLock);
        copy->m_structure = cloned(m_structure);
        copy->m_structureLoader = m_structureLoader;
    }
    copy->outputIntents = cloned(outputIntents);
    if (outline) {
        shared_ptr<IEDLObject> object;
        if (outline->clone(object, m_root.get()))
            copy->outline = dynamicCast<IDOMOutline>(object);
        if (!copy->outline)
            throwError(errUndefined);
    }
    copy->objectStore = cloned(objectStore);
    copy->form = cloned(form);
    copy->formNeedsAppearances = formNeedsAppearances;
    copy->threads = cloned(threads);
    copy->fileInformation = cloned(fileInformation);
    copy->furtherObjectStores = cloned(furtherObjectStores);
    return copy;
}

} // namespace DrunVexa
