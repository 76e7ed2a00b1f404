// A document is an ordered list of pages, with what belongs to all of them: layers, bookmarks, a form and so on.
#pragma once

#include "drunvexa/page.h"
#include "controller/messages/progressmonitor.h"

#include <map>
#include <memory>
#include <optional>
#include <unordered_map>

namespace DIZ {
class IDOMOutline;
class IEDLError;
} // namespace DIZ

namespace DrunVexa {

// Any thread may use a document. The pages of an input are read as they are asked for; indices count from 0.
class IDocument : public DIZ::IRCObject {
public:
    static shared_ptr<IDocument> create(const shared_ptr<IDrunVexa>& root,
                                        const shared_ptr<IProgressMonitor>& monitor = nullptr);

    virtual uint32_t getNumPages() = 0; // This may read the whole input.
    virtual shared_ptr<IPage> getPage(uint32_t index) = 0;
    virtual bool pageExists(uint32_t index) = 0;
    // The page itself is inserted, not a copy. When the document that it comes from is given, its bookmarks, layers and
    // form fields come along.
    virtual void insertPage(const shared_ptr<IPage>& page, uint32_t index,
                            const shared_ptr<IDocument>& sourceDocument = nullptr) = 0;
    virtual void appendPage(const shared_ptr<IPage>& page, const shared_ptr<IDocument>& sourceDocument = nullptr) = 0;
    virtual void removePage(const shared_ptr<IPage>& page) = 0; // It removes every occurrence.
    virtual void removePageAt(uint32_t index) = 0;

    // The ID is that of a link target, not of a page. These throw errTargetNotFound and errAnnotationNotFound.
    virtual uint32_t getPageIndexForDOMid(uint64_t id) = 0;
    virtual shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference,
                                                   uint32_t* pageIndex = nullptr) = 0;

    // The getters return null for what the document doesn't have.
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
    // Replaces the file of the same name, if there is one.
    virtual void addEmbeddedFile(const shared_ptr<DIZ::IFileSpecAsEmbeddedData>& file) = 0;
    virtual std::vector<shared_ptr<INamedDestination>> getNamedDestinations() = 0;
    // Replaces the destination of the same name, if there is one.
    virtual void addNamedDestination(const shared_ptr<INamedDestination>& destination) = 0;
    virtual void setNamedDestinations(const std::vector<shared_ptr<INamedDestination>>& destinations) = 0;
    virtual shared_ptr<IThreads> getThreads() = 0;

    // The clone has all changes that were made so far, and pages of its own.
    virtual shared_ptr<IDocument> clone() = 0;

    // Looks in the document's own objects and then in those of its pages, and sets store to where the object was found.
    // The result is null when it is nowhere.
    virtual shared_ptr<IPDFObject> resolveObject(const shared_ptr<IPDFObject>& reference,
                                                 shared_ptr<IPDFObjectStore>& store) = 0;
    virtual shared_ptr<IPDFObjectStore> getObjectStore() = 0;
    // These read the PDF file behind the document, and return null for other documents. A null reference gives the
    // catalogue.
    virtual shared_ptr<IPDFObject> getPDFObject(const shared_ptr<IPDFReference>& reference) = 0;
    virtual shared_ptr<IPDFDictionary> getTrailer() = 0;
};

// True for an error that lies in the page at hand. Its neighbours can be read all the same, unlike after errors of the
// run or of the stream that the document comes from.
bool isPageFault(const DIZ::IEDLError& error);
// Tells whether nothing can be learnt of the page, not even its size. A damaged file may count pages that it doesn't
// have; then everything that is asked of them throws errPageNotFound. A page of XPS that breaks the rules of the markup
// throws what is wrong with it.
bool isUnreadable(IPage& page);

class CDoc : public IDocument {
public:
    CDoc();
    ~CDoc() override;
    void initFromSource(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                        const shared_ptr<ISource>& source, uint32_t documentIndex,
                        const shared_ptr<CDocumentLevelMetadata>& metadata = nullptr);
    void initFromPages(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                       const shared_ptr<CDocumentLevelMetadata>& metadata, std::vector<shared_ptr<IPage>> pages);

    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(); // The record must not be changed.
    shared_ptr<CDocumentLevelMetadata> getEditableDocumentLevelMetadata();
    // Copies the record under the document's lock, as another thread may be changing it.
    shared_ptr<CDocumentLevelMetadata> cloneDocumentLevelMetadata();
    // Tells whether the document has such a copy, which may differ from what its source says.
    bool hasOwnMetadata();
    // Tells whether the source could give the document and its pages again, and nobody holds any of them.
    bool isAsInSource();
    // Answers for IForm::getNeedAppearances without reading the fields, of which there can be thousands.
    bool formNeedsAppearances();
    const shared_ptr<ISource>& getSource() const { return m_source; } // It may be null.
    // Returns the index of the first page whose getDOMid is this one.
    std::optional<uint32_t> findPage(uint64_t id);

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
    // Two documents may take pages of each other at once, so the lock of the one that they come from is taken together
    // with the own one. Without such a document, this is the own one again.
    DIZ::CEDLCriticalSection& getLockOf(const shared_ptr<IDocument>& source);
    shared_ptr<IPage> makeSourcePageLocked(uint32_t index);
    void fetchPagesUpToLocked(uint32_t index);
    void completeLocked();
    void forgetPagesFromLocked(uint32_t index);
    void tick();
    CDocumentLevelMetadata& metadataLocked(); // The source's loader may not have run yet.
    CDocumentLevelMetadata& completeMetadataLocked();

    // These take over what belongs to a page of another document: the bookmarks that lead to it, and all layers.
    void mergeOutlineLocked(uint32_t pageIndex, const shared_ptr<IDocument>& source);
    void mergeOptionalContentLocked(const shared_ptr<IDocument>& source);
    // Widgets lie on pages, while their fields are in the document's form. These keep the two in step.
    void attachWidgetsLocked(uint32_t pageIndex, const shared_ptr<IDocument>& source);
    void detachWidgetsLocked(const shared_ptr<IPage>& page);
    // Returns the fields above a widget that has left with its page, nearest first.
    std::vector<shared_ptr<IFormField>> getFieldsOfRemoved(const IAnnotationReference& widget);

    // The init functions set these, and nothing changes them later.
    shared_ptr<IDrunVexa> m_root;
    shared_ptr<IProgressMonitor> m_monitor;
    shared_ptr<ISource> m_source; // It is null unless the document comes from an input.
    uint32_t m_documentIndex = 0;

    // This lock guards the members below. It is taken before the locks of the pages and the source.
    DIZ::CEDLCriticalSection m_lock;
    bool m_complete = false; // It is set once every page of the source is in the list.
    bool m_pagesEdited = false;
    shared_ptr<CDocumentLevelMetadata> m_metadata;
    bool m_ownMetadata = false; // It is set when m_metadata is this document's own copy.
    // This is the document's own copy of the layers, when they were asked for before anything else was copied. It moves
    // into m_metadata as soon as that is the document's own.
    shared_ptr<IOptionalContent> m_optionalContent;
    std::vector<shared_ptr<IPage>> m_pages;
    // These are the indices that findPage has found out, by the pages' ids. They cover the first m_knownPages pages.
    std::unordered_map<uint64_t, uint32_t> m_pageIndices;
    uint32_t m_knownPages = 0;
    // These were asked for before the pages in front of them.
    std::map<uint32_t, shared_ptr<IPage>> m_pagesAhead;
    // Pages are moved by removing and inserting them, and their fields must not lose their names and values by that.
    struct CRemovedWidgets;
    std::shared_ptr<CRemovedWidgets> m_removedWidgets;
    // It stays for the next page.
    class COutlineMerger;
    std::shared_ptr<COutlineMerger> m_outlineMerger;
    uint32_t m_pageMoves = 0; // It grows when pages that were in the list get another index, or are removed.
};

} // namespace DrunVexa
