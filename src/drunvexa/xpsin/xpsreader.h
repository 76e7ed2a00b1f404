// CXPSReader makes the objects of the page model for a package, each when it is asked for and from nothing but the
// parts that it needs. It keeps none of them. An error costs only the object that was asked for.
#pragma once

#include "dom/jobs/domjobtk.h"
#include "drunvexa/xpsin/jobtree.h"
#include "drunvexa/xpsin/links.h"
#include "drunvexa/xpsin/resources.h"
#include "drunvexa/xpsin/xpsprocessor.h"

namespace DIZ {

// One thread at a time may call it. Documents and pages count from 0 and must exist; the tree tells which do.
class CXPSReader {
public:
    CXPSReader(const shared_ptr<ISession>& session, const shared_ptr<IXPSDocProvider>& provider,
               const shared_ptr<IDOMCatalog>& catalog, bool openXps, const std::optional<XPSPageRange>& range);

    CXPSJobTree& getTree() { return m_tree; }

    // Reads the sequence with its core properties, thumbnail and ticket. It announces `documentCount` documents.
    shared_ptr<IDOMDocumentSequence> readSequence(uint32_t documentCount);
    // Reads a document with its ticket and outline. On request the stream of an annotations part becomes the property
    // "MSAnnotation". Our own annotations become the storage in "PDFMETADATA".
    shared_ptr<IDOMFixedDocument> readDocument(uint32_t document, bool withAnnotationsPart);
    // Returns the identifiers of the names on a page that links from elsewhere may lead to.
    CEDLVector<DOMid> getLinkTargets(uint32_t document, uint32_t page);
    DOMid getPageID(uint32_t document, uint32_t page) { return m_links.getPageID(document, page); }
    // Returns the size of the page's markup in bytes.
    uint64_t getPageSize(uint32_t document, uint32_t page);
    // Reads a page with its ticket, thumbnail and page group. See readFixedPage and CXPSProcessor for the two flags.
    // The page inherits settings from its parent, but isn't appended to it.
    shared_ptr<IDOMFixedPage> readPage(const IDOMFixedDocument& parent, uint32_t document, uint32_t page,
                                       bool headerOnly, bool processAnnotations);

private:
    XPSJobServices getServices() { return {m_factory, m_tree.isOpenXps(), m_resources, m_links}; }
    CXPSInputPart getPagePart(uint32_t document, uint32_t page);
    CXPSInputPart getOptionalPart(const CEDLString& name);
    // Returns null for an empty name and for a part that is no thumbnail.
    shared_ptr<IDOMImage> readThumbnail(const CEDLString& partName);
    shared_ptr<IEDLObject> readOwnAnnotations(uint32_t document, const CXPSInputPart& part);
    shared_ptr<IDOMJobTkContent> getTicketContent(const CEDLString& partName, DIZ::IDOMJobTkContent::eLevel level);
    void processJobTicket(const CEDLString& partName, DIZ::IDOMJobTkContent::eLevel level, IDOMJobTkOwner& owner);

    const shared_ptr<ISession> m_session;
    const shared_ptr<IXPSDocProvider> m_provider;
    IEDLClassFactory* const m_factory;
    CXPSJobTree m_tree;
    CXPSResources m_resources;
    CXPSLinks m_links;
};

} // namespace DIZ
