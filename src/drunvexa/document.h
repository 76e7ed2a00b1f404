// A document: its pages in order and what belongs to all of them.
#pragma once

#include "drunvexa/page.h"
#include "controller/messages/progressmonitor.h"

#include <memory>

#include <map>

namespace DIZ {
class IDOMOutline;
}

namespace DrunVexa {

// Callable from any thread. Pages of an input appear as they are asked for; indices count from 0.
class IDocument : public DIZ::IRCObject {
public:
    static shared_ptr<IDocument> create(const shared_ptr<IDrunVexa>& root,
                                        const shared_ptr<IProgressMonitor>& monitor = nullptr);

    virtual uint32_t getNumPages() = 0; // reads the whole input
    virtual shared_ptr<IPage> getPage(uint32_t index) = 0;
    virtual bool pageExists(uint32_t index) = 0;
    // The page itself goes in, not a copy. The document it comes from lets its bookmarks, layers and form
    // fields come along.
    virtual void insertPage(const shared_ptr<IPage>& page, uint32_t index,
                            const shared_ptr<IDocument>& sourceDocument = nullptr) = 0;
    virtual void appendPage(const shared_ptr<IPage>& page, const shared_ptr<IDocument>& sourceDocument = nullptr) = 0;
    virtual void removePage(const shared_ptr<IPage>& page) = 0; // wherever it stands
    virtual void removePageAt(uint32_t index) = 0;

    // They throw when no page has it.
    virtual uint32_t getPageIndexForDOMid(uint64_t id) = 0;
    virtual shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference,
                                                   uint32_t* pageIndex = nullptr) = 0;

    virtual shared_ptr<DIZ::IDOMJobTk> getJobTicket() = 0;
    virtual void setJobTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket) = 0;
    virtual std::vector<shared_ptr<IOutputIntent>> getOutputIntents() = 0;
    virtual shared_ptr<IOptionalContent> getOptionalContent() = 0;
    virtual void setOptionalContent(const shared_ptr<IOptionalContent>& content) = 0;
    virtual shared_ptr<IStructure> getStructure() = 0;
    virtual void setStructure(const shared_ptr<IStructure>& structure) = 0;
    virtual shared_ptr<DIZ::IDOMOutline> getOutline() = 0;
    virtual void setOutline(const shared_ptr<DIZ::IDOMOutline>& outline) = 0;
    virtual shared_ptr<IForm> getForm() = 0;
    virtual void setForm(const shared_ptr<IForm>& form) = 0;
    virtual DIZ::CEDLVector<shared_ptr<DIZ::IFileSpecAsEmbeddedData>> getEmbeddedFiles() = 0;
    virtual void addEmbeddedFile(const shared_ptr<DIZ::IFileSpecAsEmbeddedData>& file) = 0;
    virtual std::vector<shared_ptr<INamedDestination>> getNamedDestinations() = 0;
    virtual void addNamedDestination(const shared_ptr<INamedDestination>& destination) = 0; // replaces its namesake
    virtual void setNamedDestinations(const std::vector<shared_ptr<INamedDestination>>& destinations) = 0;
    virtual shared_ptr<IThreads> getThreads() = 0;

    virtual shared_ptr<IDocument> clone() = 0;

    // From the document's own objects, else a page's; store tells whose. Null when nobody has it.
    virtual shared_ptr<IPDFObject> resolveObject(const shared_ptr<IPDFObject>& reference,
                                                 shared_ptr<IPDFObjectStore>& store) = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0;
    // Of the file behind a PDF document; null for others.
    virtual shared_ptr<IPDFObject> getPDFObject(const shared_ptr<IPDFReference>& reference) = 0;
    virtual shared_ptr<IPDFDictionary> getTrailer() = 0;
};

class CDoc : public IDocument {
public:
    CDoc();
    ~CDoc() override;
    void initFromSource(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                        const shared_ptr<ISource>& source, uint32_t documentIndex,
                        const shared_ptr<CDocumentLevelMetadata>& metadata = nullptr);
    void initFromPages(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                       const shared_ptr<CDocumentLevelMetadata>& metadata, std::vector<shared_ptr<IPage>> pages);

    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(); // read only
    shared_ptr<CDocumentLevelMetadata> getEditableDocumentLevelMetadata();
    uint32_t getDocumentIndex();
    const shared_ptr<ISource>& getSource() const { return m_source; } // or null

    uint32_t getNumPages() override;
    shared_ptr<IPage> getPage(uint32_t index) override;
    bool pageExists(uint32_t index) override;
    void insertPage(const shared_ptr<IPage>& page, uint32_t index,
                    const shared_ptr<IDocument>& sourceDocument) override;
    void appendPage(const shared_ptr<IPage>& page, const shared_ptr<IDocument>& sourceDocument) override;
    void removePage(const shared_ptr<IPage>& page) override;
    void removePageAt(uint32_t index) override;
    uint32_t getPageIndexForDOMid(uint64_t id) override;
    shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference,
                                           uint32_t* pageIndex) override;
    shared_ptr<DIZ::IDOMJobTk> getJobTicket() override;
    void setJobTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket) override;
    std::vector<shared_ptr<IOutputIntent>> getOutputIntents() override;
    shared_ptr<IOptionalContent> getOptionalContent() override;
    void setOptionalContent(const shared_ptr<IOptionalContent>& content) override;
    shared_ptr<IStructure> getStructure() override;
    void setStructure(const shared_ptr<IStructure>& structure) override;
    shared_ptr<DIZ::IDOMOutline> getOutline() override;
    void setOutline(const shared_ptr<DIZ::IDOMOutline>& outline) override;
    shared_ptr<IForm> getForm() override;
    void setForm(const shared_ptr<IForm>& form) override;
    DIZ::CEDLVector<shared_ptr<DIZ::IFileSpecAsEmbeddedData>> getEmbeddedFiles() override;
    void addEmbeddedFile(const shared_ptr<DIZ::IFileSpecAsEmbeddedData>& file) override;
    std::vector<shared_ptr<INamedDestination>> getNamedDestinations() override;
    void addNamedDestination(const shared_ptr<INamedDestination>& destination) override;
    void setNamedDestinations(const std::vector<shared_ptr<INamedDestination>>& destinations) override;
    shared_ptr<IThreads> getThreads() override;
    shared_ptr<IDocument> clone() override;
    shared_ptr<IPDFObject> resolveObject(const shared_ptr<IPDFObject>& reference,
                                         shared_ptr<IPDFObjectStore>& store) override;
    shared_ptr<IPDFObjectStore> getObjectStore() override;
    shared_ptr<IPDFObject> getPDFObject(const shared_ptr<IPDFReference>& reference) override;
    shared_ptr<IPDFDictionary> getTrailer() override;

private:
    shared_ptr<IPage> makeSourcePageLocked(uint32_t index);
    void fetchPagesUpToLocked(uint32_t index);
    void completeLocked();
    void tick();
    CDocumentLevelMetadata& metadataLocked(); // as far as the source gave it
    CDocumentLevelMetadata& completeMetadataLocked();

    // What comes along with a page of another document: the bookmarks that lead to it, and all layers.
    void mergeOutlineLocked(uint32_t pageIndex, const shared_ptr<IDocument>& source);
    void mergeOptionalContentLocked(const shared_ptr<IDocument>& source);
    // Widgets lie on pages, the fields that they show in the document's form.
    void attachWidgetsLocked(uint32_t pageIndex, const shared_ptr<IDocument>& source);
    void detachWidgetsLocked(const shared_ptr<IPage>& page);

    // Set by the init functions, then read-only.
    shared_ptr<IDrunVexa> m_root;
    shared_ptr<IProgressMonitor> m_monitor;
    shared_ptr<ISource> m_source; // null: the document was made here
    uint32_t m_documentIndex = 0;

    DIZ::CEDLCriticalSection m_lock; // guards what follows; taken before the locks of pages and the source
    bool m_complete = false;         // every page of the source is in the list
    bool m_pagesEdited = false;
    shared_ptr<CDocumentLevelMetadata> m_metadata;
    bool m_ownMetadata = false; // m_metadata is this document's copy
    // The own copy of the layers, when they were asked for before anything else. It belongs to m_metadata as soon as
    // that is the document's own.
    shared_ptr<IOptionalContent> m_optionalContent;
    std::vector<shared_ptr<IPage>> m_pages;
    std::map<uint32_t, shared_ptr<IPage>> m_pagesAhead; // those that were asked for out of turn
};

} // namespace DrunVexa
