#include "drunvexa/assembly.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/drunvexa.h"

#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/resources/domimage.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domsecurity.h"

#include <algorithm>

using namespace DIZ;

namespace DrunVexa {

shared_ptr<IDocumentAssembly> IDocumentAssembly::create(const shared_ptr<IDrunVexa>& root,
                                                        const shared_ptr<IProgressMonitor>& monitor) {
    getRoot(root);
    shared_ptr<CDocAssembly> assembly(new CRCObjectSingle<CDocAssembly>);
    assembly->initFromParts(root, nullptr, monitor, {}, nullptr, nullptr);
    return assembly;
}

CDocAssembly::CDocAssembly() = default;
CDocAssembly::~CDocAssembly() = default;

void CDocAssembly::init(const shared_ptr<IDrunVexa>& root, const shared_ptr<ISource>& source,
                        const shared_ptr<IProgressMonitor>& monitor) {
    if (!root || !source)
        throwError(errBadArguments);
    m_root = root;
    m_source = source;
    m_monitor = monitor;
    CEDLLock lock(m_lock);
    m_documentSequence = source->getDocumentSequence();
    m_metadataStream = source->getMetadataStream();
    if (source->isComplete())
        completeLocked();
}

void CDocAssembly::initFromParts(const shared_ptr<IDrunVexa>& root, const shared_ptr<ISource>& source,
                                 const shared_ptr<IProgressMonitor>& monitor,
                                 std::vector<shared_ptr<IDocument>> documents,
                                 const shared_ptr<IDOMDocumentSequence>& documentSequence,
                                 const shared_ptr<IInputStream>& metadataStream) {
    if (!root)
        throwError(errBadArguments);
    m_root = root;
    m_source = source;
    m_monitor = monitor;
    for (const shared_ptr<IDocument>& document : documents)
        m_documents.push_back({document, {}});
    m_documentSequence = documentSequence;
    m_metadataStream = metadataStream;
    m_complete = true;
}

const shared_ptr<IDocument>& CDocAssembly::fetchLocked(CEntry& entry) {
    if (!entry.document) {
        const shared_ptr<CDoc> document(new CRCObjectSingle<CDoc>);
        document->initFromSource(m_root, m_monitor, m_source, *entry.sourceIndex);
        entry.document = document;
    }
    return entry.document;
}

void CDocAssembly::findDocumentsUpToLocked(uint32_t index) {
    for (uint32_t i = uint32_t(m_documents.size()); i <= index; ++i) {
        if (!m_source->documentExists(i))
            throwError(errDocumentNotFound);
        m_documents.push_back({nullptr, i});
    }
}

void CDocAssembly::releaseDocument(uint32_t index) {
    CEDLLock lock(m_lock);
    if (index >= m_documents.size())
        return;
    CEntry& entry = m_documents[index];
    if (entry.document && entry.sourceIndex && entry.document->getRefCount() == 1 &&
        static_cast<CDoc&>(*entry.document).isAsInSource())
        entry.document = nullptr;
}

void CDocAssembly::completeLocked() {
    if (m_complete)
        return;
    m_source->complete();
    while (m_source->documentExists(uint32_t(m_documents.size())))
        findDocumentsUpToLocked(uint32_t(m_documents.size()));
    m_complete = true;
}

uint32_t CDocAssembly::getNumDocuments() {
    CEDLLock lock(m_lock);
    completeLocked();
    return uint32_t(m_documents.size());
}

shared_ptr<IDocument> CDocAssembly::getDocument(uint32_t index) {
    CEDLLock lock(m_lock);
    if (index >= m_documents.size()) {
        if (m_complete)
            throwError(errDocumentNotFound);
        findDocumentsUpToLocked(index);
    }
    return fetchLocked(m_documents[index]);
}

bool CDocAssembly::documentExists(uint32_t index) {
    CEDLLock lock(m_lock);
    return index < m_documents.size() || (!m_complete && m_source->documentExists(index));
}

void CDocAssembly::throwInputError() {
    if (!m_source)
        return;
    m_source->complete();
    throwIfReadFailed(m_source->getReadState()); // What else is wrong then follows from that.
    m_source->throwInputError();
}

void CDocAssembly::insertDocument(const shared_ptr<IDocument>& document, uint32_t index) {
    if (!document)
        throwError(errUndefined);
    CEDLLock lock(m_lock);
    completeLocked();
    if (index > m_documents.size())
        throwError(errIndex);
    m_documents.insert(m_documents.begin() + index, {document, {}});
}

void CDocAssembly::removeDocument(const shared_ptr<IDocument>& document) {
    if (!document)
        throwError(errUndefined);
    CEDLLock lock(m_lock);
    completeLocked();
    if (!std::erase_if(m_documents, [&](const CEntry& entry) { return entry.document == document; }))
        throwError(errDocumentNotFound);
}

void CDocAssembly::removeDocumentAt(uint32_t index) {
    CEDLLock lock(m_lock);
    completeLocked();
    if (index >= m_documents.size())
        throwError(errIndex);
    m_documents.erase(m_documents.begin() + index);
}

void CDocAssembly::appendDocument(const shared_ptr<IDocument>& document) {
    CEDLLock lock(m_lock);
    insertDocument(document, getNumDocuments());
}

void CDocAssembly::findPageByDOMid(uint64_t id, uint32_t& documentIndex, uint32_t& pageIndex) {
    if (!id)
        throwError(errInvalidDOMid);
    CEDLLock lock(m_lock);
    completeLocked();
    for (uint32_t i = 0; i < m_documents.size(); ++i) {
        try {
            pageIndex = fetchLocked(m_documents[i])->getPageIndexForDOMid(id);
            documentIndex = i;
            return;
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errTargetNotFound)
                throw;
        }
    }
    throwError(errTargetNotFound);
}

shared_ptr<IAnnotation> CDocAssembly::findAnnotation(const shared_ptr<IAnnotationReference>& reference,
                                                     uint32_t* documentIndex, uint32_t* pageIndex) {
    if (!reference)
        throwError(errBadArguments);
    CEDLLock lock(m_lock);
    completeLocked();
    for (uint32_t i = 0; i < m_documents.size(); ++i) {
        try {
            shared_ptr<IAnnotation> annotation = fetchLocked(m_documents[i])->findAnnotation(reference, pageIndex);
            if (documentIndex)
                *documentIndex = i;
            return annotation;
        } catch (const IEDLError& error) {
            if (error.getErrorCode() != errAnnotationNotFound)
                throw;
        }
    }
    throwError(errAnnotationNotFound);
}

shared_ptr<IDocumentAssembly> CDocAssembly::clone() {
    CEDLLock lock(m_lock);
    completeLocked();
    std::vector<shared_ptr<IDocument>> documents;
    for (CEntry& entry : m_documents)
        documents.push_back(fetchLocked(entry)->clone());
    shared_ptr<IInputStream> stream;
    if (m_metadataStream)
        stream = cloneInputStreamOrThrow(m_metadataStream, m_root.get());
    shared_ptr<CDocAssembly> copy(new CRCObjectSingle<CDocAssembly>);
    copy->initFromParts(m_root, m_source, m_monitor, std::move(documents), m_documentSequence, stream);
    return copy;
}

IDOMDocumentSequence& CDocAssembly::sequenceLocked() {
    if (!m_documentSequence) {
        m_documentSequence = createInstance<IDOMDocumentSequence>(m_root.get(), classid::CDOMDocumentSequence);
        if (!m_documentSequence)
            throwError(errCreateDOMObject);
    }
    return *m_documentSequence;
}

shared_ptr<IDOMJobTk> CDocAssembly::getJobTicket() {
    CEDLLock lock(m_lock);
    return m_documentSequence ? m_documentSequence->getJobTicket() : nullptr;
}

void CDocAssembly::setJobTicket(const shared_ptr<IDOMJobTk>& ticket) {
    CEDLLock lock(m_lock);
    sequenceLocked().setJobTicket(ticket);
}

shared_ptr<IDOMMetadata> CDocAssembly::getCoreProperties() {
    CEDLLock lock(m_lock);
    return m_documentSequence ? m_documentSequence->getMetadata() : nullptr;
}

void CDocAssembly::setCoreProperties(const shared_ptr<IDOMMetadata>& properties) {
    CEDLLock lock(m_lock);
    if (!sequenceLocked().setMetadata(properties))
        throwError(errUndefined);
}

shared_ptr<IInputStream> CDocAssembly::getMetadataStream() {
    CEDLLock lock(m_lock);
    return m_metadataStream;
}

void CDocAssembly::setMetadataStream(const shared_ptr<IInputStream>& stream) {
    CEDLLock lock(m_lock);
    m_metadataStream = stream;
}

shared_ptr<IDOMSecurityInfo> CDocAssembly::getSequenceObject() {
    CEDLLock lock(m_lock);
    return m_documentSequence ? m_documentSequence->getSecurityInfo() : nullptr;
}

shared_ptr<IDOMImage> CDocAssembly::getThumbnail() {
    CEDLLock lock(m_lock);
    return m_documentSequence ? m_documentSequence->getThumbnail() : nullptr;
}

void CDocAssembly::setThumbnail(const shared_ptr<IDOMImage>& image) {
    CEDLLock lock(m_lock);
    if (!m_documentSequence || !m_documentSequence->setThumbnail(image))
        throwError(errUndefined);
}

} // namespace DrunVexa
