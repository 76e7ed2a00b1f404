// The nodes above the pages, and the root that a job holds its page model by.
#pragma once

#include "dom/jobs/domjobtk.h"

namespace DIZ {

// Root of a job's page model.
class IDOM : public IEDLObject {
public:
    virtual shared_ptr<IDOMContentRoot> getContentRoot() const = 0;
    virtual bool setContentRoot(const shared_ptr<IDOMContentRoot>& root) = 0; // refuses null, as the next
    virtual shared_ptr<IDOMCatalog> getCatalog() const = 0;
    virtual bool setCatalog(const shared_ptr<IDOMCatalog>& catalog) = 0;
};

// What an input delivers: its children are the documents. No lock here or in the next.
class IDOMDocumentSequence : public IDOMJobTkOwner {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMJobTk> jobTicket;
        shared_ptr<IDOMMetadata> metadata;
        shared_ptr<IDOMImage> thumbnail;
        shared_ptr<IDOMSecurityInfo> securityInfo;
        uint32_t documentCount = 0; // announced by the source; 0 when it doesn't say
    };
    virtual shared_ptr<IDOMMetadata> getMetadata() const = 0;
    virtual bool setMetadata(const shared_ptr<IDOMMetadata>& metadata) = 0;
    virtual shared_ptr<IDOMImage> getThumbnail() const = 0;
    virtual bool setThumbnail(const shared_ptr<IDOMImage>& thumbnail) = 0;
    virtual uint32_t getDocumentCount() const = 0;
    virtual shared_ptr<IDOMSecurityInfo> getSecurityInfo() const = 0; // of an encrypted PDF
};

// Its children are the pages.
class IDOMFixedDocument : public IDOMJobTkOwner {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        shared_ptr<IDOMJobTk> jobTicket;
        shared_ptr<IDOMOutline> outline;
        shared_ptr<IDOMTarget> openAction;
        uint32_t pageCount = 0; // announced by the source; 0 when it doesn't say
    };
    virtual shared_ptr<IDOMOutline> getOutline() const = 0;
    virtual bool setOutline(const shared_ptr<IDOMOutline>& outline) = 0;
    virtual shared_ptr<IDOMTarget> getOpenAction() const = 0;
    // Also puts it into the PDF catalogue of a document that has one; false when that fails.
    virtual bool setOpenAction(const shared_ptr<IDOMTarget>& target) = 0;
    virtual uint32_t getPageCount() const = 0;
    virtual bool storeOpenAction(const shared_ptr<IDOMTarget>& target) = 0; // here only
    virtual void setPageCount(uint32_t count) = 0;
    virtual void setClassFactory(IEDLClassFactory* factory) = 0;
    virtual IEDLClassFactory* getClassFactory() const = 0;
};

// Returns the PDF document that the node's "PDFMETADATA" property names, or null.
shared_ptr<CPDFMetadataStorage> findPDFMetadataStorage(const IDOMFixedDocument& document);

class IDOMDocument : public IDOMNode {};

} // namespace DIZ
