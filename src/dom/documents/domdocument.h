// The nodes above the pages, and the root that a job holds its page model by.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

// The root of a job's page model.
class IDOM : public IEDLObject {
public:
    virtual shared_ptr<IDOMContentRoot> getContentRoot() const = 0;
    // Both setters refuse null by returning false.
    virtual bool setContentRoot(const shared_ptr<IDOMContentRoot>& root) = 0;
    virtual shared_ptr<IDOMCatalog> getCatalog() const = 0;
    virtual bool setCatalog(const shared_ptr<IDOMCatalog>& catalog) = 0;
};

// The document sequence is what an input delivers; its children are the fixed documents. It has no lock.
class IDOMDocumentSequence : public IDOMJobTkOwner {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMJobTk> jobTicket;
        shared_ptr<IDOMMetadata> metadata;
        shared_ptr<IDOMImage> thumbnail;
        shared_ptr<IDOMSecurityInfo> securityInfo;
        uint32_t documentCount = 0; // This is the count that the source announced, or 0.
    };
    virtual shared_ptr<IDOMMetadata> getMetadata() const = 0;
    virtual bool setMetadata(const shared_ptr<IDOMMetadata>& metadata) = 0;
    virtual shared_ptr<IDOMImage> getThumbnail() const = 0;
    virtual bool setThumbnail(const shared_ptr<IDOMImage>& thumbnail) = 0;
    virtual uint32_t getDocumentCount() const = 0;
    // Returns null unless the source is an encrypted PDF.
    virtual shared_ptr<IDOMSecurityInfo> getSecurityInfo() const = 0;
};

// A fixed document's children are its pages. It has no lock.
class IDOMFixedDocument : public IDOMJobTkOwner {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMJobTk> jobTicket;
        shared_ptr<IDOMOutline> outline;
        shared_ptr<IDOMTarget> openAction;
        uint32_t pageCount = 0; // This is the count that the source announced, or 0.
    };
    virtual shared_ptr<IDOMOutline> getOutline() const = 0;
    virtual bool setOutline(const shared_ptr<IDOMOutline>& outline) = 0;
    virtual shared_ptr<IDOMTarget> getOpenAction() const = 0;
    // Stores the action, and also writes it into the catalogue of the PDF behind the document, if there is one. Returns
    // false if that fails.
    virtual bool setOpenAction(const shared_ptr<IDOMTarget>& target) = 0;
    virtual uint32_t getPageCount() const = 0;
    // Stores the action without touching the PDF.
    virtual bool storeOpenAction(const shared_ptr<IDOMTarget>& target) = 0;
    virtual void setPageCount(uint32_t count) = 0;
    virtual void setClassFactory(IEDLClassFactory* factory) = 0;
    virtual IEDLClassFactory* getClassFactory() const = 0;
};

// Returns the PDF document that the node's "PDFMETADATA" property names, or null.
shared_ptr<CPDFMetadataStorage> findPDFMetadataStorage(const IDOMFixedDocument& document);

// A plain document node has no state of its own.
class IDOMDocument : public IDOMNode {};

} // namespace DIZ
