// The document-level metadata are all that a document has besides its pages.
#pragma once

#include "drunvexa/documentobjects.h"
#include "drunvexa/outputintent.h"

#include "controller/edllock.h"

#include <functional>
#include <vector>

namespace DIZ {
class IDOMJobTk;
class IDOMOutline;
} // namespace DIZ

namespace DrunVexa {

class IPDFObjectStore;

// The PDF output needs these facts to append an incremental update to the file that a document was read from.
class CPDFFileInformation : public DIZ::IRCObject {
public:
    static shared_ptr<CPDFFileInformation> create() { return new DIZ::CRCObjectSingle<CPDFFileInformation>; }
    shared_ptr<CPDFFileInformation> clone() const;

    struct Fields {
        CEDLString firstId, secondId; // These are the two strings of the trailer's /ID.
        // The newest cross-reference section starts here. It is 0 when the file had no sound one.
        int64_t crossReferenceOffset = 0;
        bool crossReferenceIsStream = false;
        int32_t firstFreeObject = 0; // New objects are numbered from here.
        CPDFReference root, info, encrypt, pages;
    } fields;
};

// This is a plain record. The one that a source hands out is shared, so a document changes only its own clone.
class CDocumentLevelMetadata : public DIZ::IRCObject {
public:
    static shared_ptr<CDocumentLevelMetadata> create(const shared_ptr<IDrunVexa>& root);
    shared_ptr<CDocumentLevelMetadata> clone(); // It completes this record first.

    // A source may give alone what pages are drawn with, and a loader for the rest: the output intents, the optional
    // content and formNeedsAppearances. Whoever reads another member calls complete() first, without locks that the
    // loader takes.
    using Loader = std::function<void(CDocumentLevelMetadata&)>;
    void setLoader(Loader loader); // With a null loader, the record is complete as it is.
    void complete();               // After an error, the next call tries again.

    // The logical structure is large and seldom wanted, so it has a loader of its own, which the first request runs. A
    // clone takes the loader along, so the source must outlive it.
    using StructureLoader = std::function<shared_ptr<IStructure>()>;
    void setStructureLoader(StructureLoader loader);
    shared_ptr<IStructure> getStructure(); // It may be null.
    void setStructure(const shared_ptr<IStructure>& structure);

    shared_ptr<DIZ::IDOMJobTk> jobTicket;
    std::vector<shared_ptr<IOutputIntent>> outputIntents;
    shared_ptr<IEmbeddedFiles> embeddedFiles;
    std::vector<shared_ptr<INamedDestination>> namedDestinations;
    shared_ptr<IOptionalContent> optionalContent;
    shared_ptr<DIZ::IDOMOutline> outline;
    shared_ptr<IPDFObjectStore> objectStore;
    shared_ptr<IForm> form;
    bool formNeedsAppearances = false; // This is what the form said in the file. The form itself may be edited.
    shared_ptr<IThreads> threads;
    std::vector<shared_ptr<IPDFObjectStore>> furtherObjectStores;
    shared_ptr<CPDFFileInformation> fileInformation;

protected:
    explicit CDocumentLevelMetadata(const shared_ptr<IDrunVexa>& root);
    ~CDocumentLevelMetadata() override;

private:
    shared_ptr<IDrunVexa> m_root;
    DIZ::CEDLCriticalSection m_loaderLock; // It is held while a loader runs.
    Loader m_loader;
    StructureLoader m_structureLoader;
    shared_ptr<IStructure> m_structure;
};

} // namespace DrunVexa
