/*
 * Opens a PPML package as an assembly of documents whose pages are built on demand. CPPMLInput
 * keeps the settings and makes a CPPMLSource from the stream; the source plans the document's
 * pages in its constructor, and the assembly gets its pages from there. A page goes from the plan
 * through ppml::buildPage, with its content taken from one store that all pages of the source
 * share. When pages are asked for in order, readAhead has the content of the coming ones prepared
 * under the same lock that guards building.
 */
#include "drunvexa/ppmlin/ppmlinput.h"

#include "drunvexa/ppmlin/ppmlpages.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/drunvexa.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/messages/threadpool.h"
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
    // Members are initialised in the order of their declaration, and the steps depend on it: the
    // package needs the file, the plan needs the package, and the block of page ids needs the
    // plan. In destruction the content store goes before the package it was given.
    CPPMLSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                const shared_ptr<IInputStream>& stream, bool onlyDraws, uint32_t lastPage)
        : m_root(root), m_stream(stream), m_file(IInputStream::createRandomAccess(root.get(), stream)),
          m_package(root, m_file),
          m_plan(m_package.openDocument(), platform::most_memory_for(m_package.getStoredSize()), lastPage),
          m_content(root, monitor ? monitor->getAbort() : nullptr, m_package, onlyDraws),
          m_firstPageId(dizNewUniqueID(m_plan.countAllPages())),
          m_documentMetadata(CDocumentLevelMetadata::create(root)) {
        IDOMDocumentSequence::Data data;
        m_sequence =
            createFromRecord<IDOMDocumentSequence>(root.get(), classid::CDOMDocumentSequence, data, errUndefined);
        m_sequence->setMetadata(create<IDOMMetadata>(classid::CDOMMetadata));
        m_catalog = create<IDOMCatalog>(classid::CDOMCatalog);
        m_jobTicket = create<IDOMJobTk>(classid::CDOMJobTk);
        // Registering comes last because the destructor, which undoes it, does not run if the
        // constructor throws.
        registerOpenSourceFile(m_file);
    }
    ~CPPMLSource() override { unregisterOpenSourceFileQuietly(m_file); }

    // The constructor has planned the pages already, so there is nothing left to wait for.
    bool isComplete() override { return true; }
    void complete() override {}
    shared_ptr<IFileReadState> getReadState() override { return DIZ::getReadState(m_stream); }
    bool documentExists(uint32_t document) override { return document < m_plan.countDocuments(); }
    bool pageExists(uint32_t document, uint32_t page) override { return page < countPages(document); }
    std::optional<uint32_t> getKnownPageCount(uint32_t document) override { return countPages(document); }

    shared_ptr<IDOMFixedPage> getFixedPage(uint32_t document, uint32_t page) override {
        CEDLLock lock(m_lock);
        // This must come before the page is built, since a jump to another place drops what was
        // prepared for the old one.
        readAhead({document, page});
        const shared_ptr<IDOMFixedPage> content = ppml::buildPage(m_root.get(), *getPage(document, page), m_content);
        content->setCropBox(getPageBoxes(document, page).cropBox);
        return content;
    }
    uint64_t getPageId(uint32_t document, uint32_t page) override {
        if (page >= countPages(document))
            throwError(errPageNotFound);
        // The constructor reserved one id for each page, so an id is computed and needs no record.
        // With documents of 2 pages each, page 1 of document 2 gets the first id + 4 + 1.
        return m_firstPageId + m_plan.countPagesBefore(document) + page;
    }
    CPageBoxes getPageBoxes(uint32_t document, uint32_t page) override {
        // The media box is in points, the crop box in page units. At 4/3 units to a point, a page
        // 12 points wide has a media box 12 wide and a crop box 16 wide.
        const ppml::Size size = getPage(document, page)->size;
        CPageBoxes boxes;
        boxes.mediaBox = {0, 0, size.width, size.height};
        boxes.cropBox = {0, 0, size.width * pointsToPageUnits, size.height * pointsToPageUnits};
        return boxes;
    }

    // Mailings have too many pages to keep a record of each.
    shared_ptr<CPageLevelMetadata> getPageLevelMetadata(uint32_t document, uint32_t page) override {
        const shared_ptr<CPageLevelMetadata> metadata = CPageLevelMetadata::create(m_root);
        metadata->boxes = getPageBoxes(document, page);
        metadata->domId = getPageId(document, page);
        metadata->jobTicket = m_jobTicket;
        return metadata;
    }
    bool mayHaveAnnotations(uint32_t, uint32_t) override { return false; } // They are part of the content.
    shared_ptr<CDocumentLevelMetadata> getDocumentLevelMetadata(uint32_t document) override {
        // Called only for its check: it throws errDocumentNotFound for a document that does not
        // exist.
        countPages(document);
        return m_documentMetadata;
    }

    shared_ptr<ISession> getSession() override { return m_root; }
    shared_ptr<IDOMDocumentSequence> getDocumentSequence() override { return m_sequence; }
    shared_ptr<IDOMCatalog> getCatalog() override { return m_catalog; }
    uint64_t getSerial() override { return m_serial; }
    uint64_t getInputBytes() override { return m_content.getPackageSize(); }
    shared_ptr<IInputStream> getInputStream() override { return cloneInputStream(m_stream, m_root.get()); }
    eFormat getFormat() override { return eFormatPPML; }

private:
    struct CPosition {
        uint32_t document, page;
        bool operator==(const CPosition&) const = default;
    };

    // Returns the position behind the last document if there is no further page.
    CPosition findNext(CPosition position) const {
        ++position.page;
        // The loop also passes over documents without pages. Behind the last page of document 0,
        // with document 1 empty, the result is page 0 of document 2.
        while (position.document < m_plan.countDocuments() && position.page >= m_plan.countPages(position.document))
            position = {position.document + 1, 0};
        return position;
    }

    // Opening a page's own content takes far longer than placing it. So whoever takes page after page has the content
    // of the next ones opened meanwhile.
    void readAhead(CPosition wanted) {
        const CPosition next = findNext(wanted);
        // The exchange stores the new expectation and compares the old one. The first request
        // cannot match the initial value, so it merely sets the start; preparing begins with the
        // second page in a row.
        if (std::exchange(m_nextPage, next) != wanted) {
            m_content.dropPrepared();
            m_firstUnprepared = next;
            m_pagesAhead = 0;
            return;
        }
        // The wanted page was the first of the prepared ones, so one fewer lies ahead. If none
        // did, preparing starts behind the wanted page.
        if (m_pagesAhead > 0)
            --m_pagesAhead;
        else
            m_firstUnprepared = next;
        // With a limit of 4 threads, up to 8 pages lie ahead, or fewer if the store takes no more.
        const int32_t mostAhead = 2 * CThreadPool::getInstance()->getThreadLimit();
        while (m_pagesAhead < mostAhead && m_content.canPrepare() &&
               m_firstUnprepared.document < m_plan.countDocuments()) {
            // A page that can't be planned tells so when it is asked for.
            attempt([&] { m_content.prepare(getPage(m_firstUnprepared.document, m_firstUnprepared.page)); });
            // The position and the count move on even if the page failed, so a bad page cannot
            // hold up the loop.
            m_firstUnprepared = findNext(m_firstUnprepared);
            ++m_pagesAhead;
        }
    }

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
    // Reads the plan alone, which needs no lock. The page is checked here because the plan is
    // asked with numbers that come from the caller.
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
    shared_ptr<IDOMJobTk> m_jobTicket; // It is empty.

    CEDLCriticalSection m_lock; // guards what follows, but for the plan
    ppml::CPackage m_package;
    const ppml::CPlan m_plan;
    ppml::CContentStore m_content;
    const uint64_t m_firstPageId;
    const shared_ptr<CDocumentLevelMetadata> m_documentMetadata; // Nothing belongs to a document.
    CPosition m_nextPage{UINT32_MAX, 0};                         // It follows the page that was asked for last.
    CPosition m_firstUnprepared{};
    int32_t m_pagesAhead = 0; // So many pages before that one are prepared.
};

// Holds the settings for the sources it makes. Each source gets their values when it is opened, so
// a later change does not reach it.
class CPPMLInput : public IPPMLInput {
public:
    CPPMLInput(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor)
        : m_root(root), m_monitor(monitor) {}

    shared_ptr<IDocumentAssembly> open(const shared_ptr<IInputStream>& stream) override {
        if (!stream)
            throwError(errBadArguments);
        shared_ptr<ISource> source;
        try {
            source = new CRCObjectSingle<CPPMLSource>(m_root, m_monitor, stream, m_onlyDraws, m_lastPage);
        } catch (const IEDLError&) {
            // A failed read can look like a broken archive, so the state of the stream is asked
            // first and its error wins. If reading went well, the first error is thrown on.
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
    void setLastPage(uint32_t page) override { m_lastPage = page; }
    void setParameter(const CEDLString&, const CEDLString&) override {}

private:
    const shared_ptr<CDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    bool m_onlyDraws = false;
    // The default sets no limit, as no page number is greater.
    uint32_t m_lastPage = UINT32_MAX;
};

} // namespace

shared_ptr<IPPMLInput> IPPMLInput::create(const shared_ptr<CDrunVexa>& root,
                                          const shared_ptr<IProgressMonitor>& monitor) {
    // The root is required, but the monitor may be null: the source then works without an abort.
    if (!root)
        throwError(errBadArguments);
    return new CRCObjectSingle<CPPMLInput>(root, monitor);
}

} // namespace DrunVexa
