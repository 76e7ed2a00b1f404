// What a document has besides its pages.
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

// What the PDF output needs to add to the file that a document was read from.
class CPDFFileInformation : public DIZ::IRCObject {
public:
    static shared_ptr<CPDFFileInformation> create() { return new DIZ::CRCObjectSingle<CPDFFileInformation>; }
    shared_ptr<CPDFFileInformation> clone() const;

    struct Fields {
        CEDLString firstId, secondId;     // of the trailer
        int64_t crossReferenceOffset = 0; // of the newest section; 0: there was no good one
        bool crossReferenceIsStream = false;
        int32_t firstFreeObject = 0; // new objects are numbered from here
        CPDFReference root, info, encrypt, pages;
    } fields;
};

// A plain record like that of a page: a document changes its own clone.
class CDocumentLevelMetadata : public DIZ::IRCObject {
public:
    static shared_ptr<CDocumentLevelMetadata> create(const shared_ptr<IDrunVexa>& root);
    shared_ptr<CDocumentLevelMetadata> clone(); // a complete one

    // A source may give the output intents and the optional content alone, which pages are drawn with, and a loader for
    // the rest. Whoever reads another member calls complete() first, without locks that the loader takes.
    using Loader = std::function<void(CDocumentLevelMetadata&)>;
    void setLoader(Loader loader); // null: as far as it is, it is complete
    void complete();               // after an error: the next call tries again

    // The logical structure is large and seldom wanted, so it has a loader of its own, which the first request runs.
    // Clones put the request off, too: the source must outlive them.
    using StructureLoader = std::function<shared_ptr<IStructure>()>;
    void setStructureLoader(StructureLoader loader);
    shared_ptr<IStructure> getStructure(); // or null
    void setStructure(const shared_ptr<IStructure>& structure);

    shared_ptr<DIZ::IDOMJobTk> jobTicket;
    std::vector<shared_ptr<IOutputIntent>> outputIntents;
    shared_ptr<IEmbeddedFiles> embeddedFiles;
    std::vector<shared_ptr<INamedDestination>> namedDestinations;
    shared_ptr<IOptionalContent> optionalContent;
    shared_ptr<DIZ::IDOMOutline> outline;
    shared_ptr<IPDFObjectStore> objectStore;
    shared_ptr<IForm> form;
    shared_ptr<IThreads> threads;
    std::vector<shared_ptr<IPDFObjectStore>> furtherObjectStores;
    shared_ptr<CPDFFileInformation> fileInformation;

protected:
    explicit CDocumentLevelMetadata(const shared_ptr<IDrunVexa>& root);
    ~CDocumentLevelMetadata() override;

private:
    shared_ptr<IDrunVexa> m_root;
    DIZ::CEDLCriticalSection m_loaderLock; // held while it loads
    Loader m_loader;
    StructureLoader m_structureLoader;
    shared_ptr<IStructure> m_structure;
};

} // namespace DrunVexa
