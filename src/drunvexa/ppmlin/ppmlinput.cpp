#include "drunvexa/ppmlin/ppmlinput.h"

#include "drunvexa/ppmlin/ppmlpages.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/drunvexa.h"

#include "controller/edlerror.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/streams/edlstream.h"
#include "controller/uniqueid.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/documents/dommetadata.h"
#include "dom/nodes/dompage.h"
#include "platform/workbudget.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

class CPPMLSource : public ISource {
public:
    CPPMLSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                const shared_ptr<IInputStream>& stream, bool onlyDraws)
        : m_root(root), m_stream(stream), m_file(IInputStream::createRandomAccess(root.get(), stream)),
          m_package(root, m_file),
          m_plan(m_package.openDocument(), platform::most_memory_for(m_package.getStoredSize())),
          m_content(root, monitor ? monitor->getAbort() : nullptr, m_package, onlyDraws),
          m_metadata(m_plan.countDocuments()) {
        IDOMDocumentSequence::Data data;
        m_sequence =
            createFromRecord<IDOMDocumentSequence>(root.get(), classid::CDOMDocumentSequence, data, errUndefined);
        m_sequence->setMetadata(create<IDOMMetadata>(classid::CDOMMetadata));
        m_catalog = create<IDOMCatalog>(classid::CDOMCatalog);
        registerOpenSourceFile(m_file);
    }
    ~CPPMLSource() override { unregisterOpenSourceFileQuietly(m_file); }

    bool isComplete() override { return true; }
    void complete() override {}
    shared_ptr<IFileReadState> getReadState() override { return DIZ::getReadState(m_stream); }
    bool documentExists(uint32_t document) override { return document < m_plan.countDocuments(); }
    bool pageExists(uint32_t document, uint32_t page) override { return page < countPages(document); }
    std::optional<uint32_t> getKnownPageCount(uint32_t document) override { return countPages(document); }

    shared_ptr<IDOMFixedPage> getFixedPage(uint32_t document, uint32_t page) override {
        CEDLLock lock(m_lock);
        const shared_ptr<IDOMFixedPage> content = ppml::buildPage(m_root.get(), *getPage(document, page), m_content);
        content->setCropBox(getPageBoxes(document, page).cropBox);
        return content;
    }
    uint64_t getPageId(uint32_t document, uint32_t page) override {
        return getPageLevelMetadata(document, page)->domId;
    }
    CPageBoxes getPageBoxes(uint32_t document, uint32_t page) override {
        const ppml::Size size = getPage(document, page)->size;
        CPageBoxes boxes;
        boxes.mediaBox = {0, 0, size.width, size.height};
        boxes.cropBox = {0, 0, size.width * pointsToPageUnits, size.height * pointsToPageUnits};
        return boxes;
    }

    shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t document, uint32_t page) override {
        const CPageBoxes boxes = getPageBoxes(document, page);
        CEDLLock lock(m_lock);
        shared_ptr<CPageLevelMetadata>& metadata = m_metadata[document].pages[page];
        if (!metadata) {
            metadata = CPageLevelMetadata::create(m_root);
            metadata->boxes = boxes;
            metadata->domId = dizNewUniqueID();
            metadata->jobTicket = create<IDOMJobTk>(classid::CDOMJobTk);
        }
        return metadata;
    }
    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t document) override {
        countPages(document);
        CEDLLock lock(m_lock);
        shared_ptr<CDocumentLevelMetadata>& metadata = m_metadata[document].document;
        if (!metadata)
            metadata = CDocumentLevelMetadata::create(m_root);
        return metadata;
    }

    shared_ptr<ISession> getSession() override { return m_root; }
    shared_ptr<IDOMDocumentSequence> getDocumentSequence() override { return m_sequence; }
    shared_ptr<IDOMCatalog> getCatalog() override { return m_catalog; }
    uint64_t getSerial() override { return m_serial; }
    shared_ptr<IInputStream> getInputStream() override { return cloneInputStream(m_stream, m_root.get()); }
    eFormat getFormat() override { return eFormatPPML; }

private:
    struct CMetadata {
        shared_ptr<CDocumentLevelMetadata> document;
        std::map<uint32_t, shared_ptr<CPageLevelMetadata>> pages; // those that were asked for
    };

    template<class T> shared_ptr<T> create(const CClassID& id) const {
        const shared_ptr<T> object = createInstance<T>(m_root.get(), id);
        if (!object)
            throwError(errOutOfMemory);
        return object;
    }
    uint32_t countPages(uint32_t document) const {
        if (document >= m_plan.countDocuments())
            throwError(errDocumentNotFound);
        return m_plan.countPages(document);
    }
    std::shared_ptr<const ppml::PagePlan> getPage(uint32_t document, uint32_t page) const {
        if (page >= countPages(document))
            throwError(errPageNotFound);
        return m_plan.getPage(document, page);
    }

    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IInputStream> m_stream;
    const shared_ptr<IRAInputStream> m_file;
    const uint64_t m_serial = dizNewUniqueID();
    shared_ptr<IDOMDocumentSequence> m_sequence;
    shared_ptr<IDOMCatalog> m_catalog;

    CEDLCriticalSection m_lock; // guards the package, the content and the metadata
    ppml::CPackage m_package;
    const ppml::CPlan m_plan;
    ppml::CContentStore m_content;
    std::vector<CMetadata> m_metadata;
};

class CPPMLInput : public IPPMLInput {
public:
    CPPMLInput(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor) {}

    shared_ptr<IDocumentAssembly> open(const shared_ptr<IInputStream>& stream) override {
        if (!stream)
            throwError(errBadArguments);
        shared_ptr<ISource> source;
        try {
            source = new CRCObjectSingle<CPPMLSource>(m_root, m_monitor, stream, m_onlyDraws);
        } catch (const IEDLError&) {
            throwIfReadFailed(getReadState(stream)); // The package may be sound.
            throw;
        }
        const shared_ptr<CDocAssembly> assembly(new CRCObjectSingle<CDocAssembly>);
        assembly->init(m_root, source, m_monitor);
        return assembly;
    }
    shared_ptr<IDocumentAssembly> open(const CEDLString& path) override {
        return open(shared_ptr<IInputStream>(IInputStream::createFromFile(m_root.get(), path)));
    }
    void setOnlyDraws(bool onlyDraws) override { m_onlyDraws = onlyDraws; }
    void setParameter(const CEDLString&, const CEDLString&) override {}

private:
    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    bool m_onlyDraws = false;
};

} // namespace

shared_ptr<IPPMLInput> IPPMLInput::create(const shared_ptr<CDrunVexa>& root,
                                          const shared_ptr<IProgressMonitor>& monitor) {
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPPMLInput>(root, monitor);
}

} // namespace DrunVexa
