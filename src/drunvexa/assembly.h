// An assembly is an ordered list of documents. Opening a file gives one, and an output writes one.
#pragma once

#include "drunvexa/document.h"

namespace DIZ {
class IDOMImage;
class IDOMMetadata;
class IDOMSecurityInfo;
} // namespace DIZ

namespace DrunVexa {

// Any thread may use an assembly. The documents of an input are read as they are asked for; indices count from 0.
class IDocumentAssembly : public DIZ::IRCObject {
public:
    static shared_ptr<IDocumentAssembly> create(const shared_ptr<IDrunVexa>& root,
                                                const shared_ptr<IProgressMonitor>& monitor = nullptr);

    virtual uint32_t getNumDocuments() = 0; // This reads the whole input.
    virtual shared_ptr<IDocument> getDocument(uint32_t index) = 0;
    virtual bool documentExists(uint32_t index) = 0;
    // An error in a print job costs neither the pages before it nor the other jobs of the file. This reads the whole
    // input and throws the first such error, if there was one. It also throws when the input's file couldn't be read at
    // some point, as its pages may then lack what the file has. Call it when the pages have been dealt with. Outputs
    // refuse to write such pages by themselves.
    virtual void throwInputError() = 0;
    virtual void insertDocument(const shared_ptr<IDocument>& document, uint32_t index) = 0;
    virtual void removeDocument(const shared_ptr<IDocument>& document) = 0; // It removes every occurrence.
    virtual void removeDocumentAt(uint32_t index) = 0;
    virtual void appendDocument(const shared_ptr<IDocument>& document) = 0;

    // The ID is that of a link target, not of a page. These throw errTargetNotFound and errAnnotationNotFound.
    virtual void findPageByDOMid(uint64_t id, uint32_t& documentIndex, uint32_t& pageIndex) = 0;
    virtual shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference,
                                                   uint32_t* documentIndex = nullptr,
                                                   uint32_t* pageIndex = nullptr) = 0;

    // The documents are cloned. The job ticket, core properties and thumbnail are shared with the clone.
    virtual shared_ptr<IDocumentAssembly> clone() = 0;

    virtual shared_ptr<DIZ::IDOMJobTk> getJobTicket() = 0; // It may be null.
    virtual void setJobTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket) = 0;
    virtual shared_ptr<DIZ::IDOMMetadata> getCoreProperties() = 0; // It may be null.
    virtual void setCoreProperties(const shared_ptr<DIZ::IDOMMetadata>& properties) = 0;
    virtual shared_ptr<DIZ::IInputStream> getMetadataStream() = 0; // It is an XMP packet, or null.
    virtual void setMetadataStream(const shared_ptr<DIZ::IInputStream>& stream) = 0;
    // Returns the security information of an encrypted PDF, and null for any other input.
    virtual shared_ptr<DIZ::IDOMSecurityInfo> getSequenceObject() = 0;
    virtual shared_ptr<DIZ::IDOMImage> getThumbnail() = 0; // It may be null.
    // Throws errUndefined for an assembly that was made empty and has neither a job ticket nor core properties.
    virtual void setThumbnail(const shared_ptr<DIZ::IDOMImage>& image) = 0;
};

class CDocAssembly : public IDocumentAssembly {
public:
    CDocAssembly();
    ~CDocAssembly() override;
    // Binds a new assembly to an input's source.
    void init(const shared_ptr<IDrunVexa>& root, const shared_ptr<ISource>& source,
              const shared_ptr<IProgressMonitor>& monitor);
    void initFromParts(const shared_ptr<IDrunVexa>& root, const shared_ptr<ISource>& source,
                       const shared_ptr<IProgressMonitor>& monitor, std::vector<shared_ptr<IDocument>> documents,
                       const shared_ptr<DIZ::IDOMDocumentSequence>& documentSequence,
                       const shared_ptr<DIZ::IInputStream>& metadataStream);
    const shared_ptr<ISource>& getSource() const { return m_source; } // It is null unless an input was opened.
    // Frees a document that nobody holds and nobody has changed. The next request makes it again.
    void releaseDocument(uint32_t index);

    uint32_t getNumDocuments() override;
    shared_ptr<IDocument> getDocument(uint32_t index) override;
    bool documentExists(uint32_t index) override;
    void throwInputError() override;
    void insertDocument(const shared_ptr<IDocument>& document, uint32_t index) override;
    void removeDocument(const shared_ptr<IDocument>& document) override;
    void removeDocumentAt(uint32_t index) override;
    void appendDocument(const shared_ptr<IDocument>& document) override;
    void findPageByDOMid(uint64_t id, uint32_t& documentIndex, uint32_t& pageIndex) override;
    shared_ptr<IAnnotation> findAnnotation(const shared_ptr<IAnnotationReference>& reference, uint32_t* documentIndex,
                                           uint32_t* pageIndex) override;
    shared_ptr<IDocumentAssembly> clone() override;
    shared_ptr<DIZ::IDOMJobTk> getJobTicket() override;
    void setJobTicket(const shared_ptr<DIZ::IDOMJobTk>& ticket) override;
    shared_ptr<DIZ::IDOMMetadata> getCoreProperties() override;
    void setCoreProperties(const shared_ptr<DIZ::IDOMMetadata>& properties) override;
    shared_ptr<DIZ::IInputStream> getMetadataStream() override;
    void setMetadataStream(const shared_ptr<DIZ::IInputStream>& stream) override;
    shared_ptr<DIZ::IDOMSecurityInfo> getSequenceObject() override;
    shared_ptr<DIZ::IDOMImage> getThumbnail() override;
    void setThumbnail(const shared_ptr<DIZ::IDOMImage>& image) override;

private:
    // A document of the source is made when it is asked for: mailings have hundreds of thousands.
    struct CEntry {
        shared_ptr<IDocument> document;
        std::optional<uint32_t> sourceIndex; // Only a document of the source has one, and it alone may be null.
    };
    const shared_ptr<IDocument>& fetchLocked(CEntry& entry);
    void findDocumentsUpToLocked(uint32_t index);
    void completeLocked();
    DIZ::IDOMDocumentSequence& sequenceLocked(); // It makes the sequence when there is none.

    // The init functions set these, and nothing changes them later.
    shared_ptr<IDrunVexa> m_root;
    shared_ptr<ISource> m_source; // It is null unless an input was opened.
    shared_ptr<IProgressMonitor> m_monitor;

    // This lock guards the members below. It is taken before the locks of the documents and the source.
    DIZ::CEDLCriticalSection m_lock;
    bool m_complete = false; // It is set once every document of the source is in the list.
    std::vector<CEntry> m_documents;
    shared_ptr<DIZ::IDOMDocumentSequence> m_documentSequence;
    shared_ptr<DIZ::IInputStream> m_metadataStream;
};

} // namespace DrunVexa
