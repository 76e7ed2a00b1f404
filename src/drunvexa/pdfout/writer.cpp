/*
 * Turns pages that are handed over one at a time into one PDF, either as a new file or as an
 * update behind a copy of the source's bytes. A page is read and edited, gathered into a group
 * whose fonts are merged, moved to the ready queue, and then emitted or, if an update can leave it
 * as it is, merely recorded. Document-level data collects in m_packer, while page content goes to
 * m_job. After open come the documents, each with its pages between beginDocument and endDocument,
 * and then finish. An error while something is written drops m_job, and later calls are refused.
 */
#include "drunvexa/pdfout/writer.h"

#include "drunvexa/pdfout/chain.h"
#include "drunvexa/pdfout/documentinfo.h"
#include "drunvexa/pdfout/signatures.h"
#include "drunvexa/pdfout/standards.h"
#include "drunvexa/pdfout/update.h"

#include "drunvexa/attachedfiles.h"
#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pdfdoc/packing/metadatapacker.h"

#include "common/pdfobjects/pdfobjectstore.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/messages/threadpool.h"
#include "dom/domproperties.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/documents/dommetadata.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/xmp/xmp.h"
#include "drun/pdfoutputjob.h"
#include "platform/workbudget.h"
#include "transforms/scanners/markedcontentscanner.h"
#include "transforms/optionalcontentfixer.h"

#include <algorithm>
#include <cmath>
#include <future>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr CLossKind lossPassword{"The file is not encrypted: a password counts only with a key length", nullptr};
constexpr CLossKind lossRetainedFiles{"The attached files stay in the file: only PDF/A and PDF/X leave them out",
                                      nullptr};

// Without a key length nothing is encrypted, so a password is merely reported as a loss, but
// recipients are an error. With one, the version decides: 128 bits and a password pass for PDF
// 1.4, while 128 bits with recipients need PDF 1.5, and PDF 1.3 takes no more than 40 bits.
void checkSecurity(const CPDFOutputOptions& options) {
    const bool hasPassword = !options.ownerPassword.empty() || !options.userPassword.empty();
    if (options.keyLength == 0) {
        if (!options.recipients.empty()) // Anybody could read what is meant for them.
            throwError(errGeneralConfiguration);
        if (hasPassword)
            reportLoss(lossPassword);
        return;
    }
    const auto require = [](bool isSound, const char* rule) {
        if (!isSound)
            throwError(errGeneralConfiguration, rule);
    };
    require(!isStandard(options.version), "PDF/A and PDF/X forbid encryption");
    if (options.recipients.empty()) {
        require(hasPassword, "Encryption needs a password");
        // The entry EncryptMetadata has a meaning only with crypt filters, which encryption with
        // 40 bits doesn't use, so such a file couldn't say that its metadata is readable.
        require(options.keyLength != 40 || options.encryptMetadata, "A key of 40 bits needs encrypted metadata");
    } else {
        require(options.version >= ePDF15 && options.keyLength >= 128,
                "Recipients need PDF 1.5 and a key of 128 bits or more");
    }
    if (options.version == ePDF13 && options.keyLength > 40)
        throwError(errUnsupported, "PDF 1.3 has only keys of 40 bits");
}

// The language serves as an index, so the collections must stand in the order of eFormLanguage,
// and its value must be from 0 to 3.
CJKLanguage toCJKLanguage(eFormLanguage language) {
    constexpr CJKLanguage collections[] = {eCJKJapan1, eCJKKorea1, eCJKGB1, eCJKCNS1};
    return collections[int32_t(language)];
}

// The appearances of form fields have been written with resources of their own. Some applications list all pictures of
// the file among the form's resources, which would be written a second time.
void leaveOutFormDrawings(const CPDFDocumentStorage& storage) {
    const auto form = storage.get<IPDFDictionary>(*storage.getCatalog(), "AcroForm");
    // Only the pictures go. The fonts in DR must stay, because the default appearance strings of
    // the fields refer to them by name.
    if (const auto resources = form ? storage.get<IPDFDictionary>(*form, "DR") : nullptr)
        resources->remove("XObject");
}

std::vector<CPDFFarReference> valuesOf(const IMarkedContentScanner::References& references) {
    std::vector<CPDFFarReference> values;
    for (const shared_ptr<IPDFFarReference>& reference : references)
        values.push_back(reference->getValue());
    return values;
}

// The engine draws in points; the page's own units are larger by this factor.
void scaleToUserUnit(IEDLClassFactory* factory, IDOMFixedPage& content, double unit) {
    const shared_ptr<IDOMGroup> group = IDOMGroup::create(factory, Matrix(1 / unit, 0, 0, 1 / unit, 0, 0));
    // The group is appended only after this loop. If it were a child already, the loop would move
    // it into itself.
    while (content.hasChildren())
        group->appendChild(content.extractChild(nullptr));
    content.appendChild(group);
    // With a unit of 2, a page of 1200 points gets a width of 600, and its content is drawn at
    // half the size. A viewer multiplies both by 2 again.
    content.setWidth(content.getWidth() / unit);
    content.setHeight(content.getHeight() / unit);
}

// between documents -> in a document   beginDocument
// in a document -> between documents   endDocument
// between documents -> closed          finish
// any -> closed                        an error while something is written
class CPDFOutputWriter : public IOutputWriter {
public:
    CPDFOutputWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                     const CPDFOutputOptions& options, const shared_ptr<IOutputStream>& stream)
        : m_root(root), m_monitor(monitor), m_abort(monitor ? monitor->getAbort() : nullptr), m_options(options),
          m_stream(stream) {}
    void open(const shared_ptr<IDocumentAssembly>& assembly, bool wholeAssembly);

    void beginDocument(const shared_ptr<IDocument>& document) override;
    void endDocument() override;
    void writePage(const shared_ptr<IPage>& page) override;
    void finish() override;

private:
    struct CPendingPage {
        shared_ptr<CPage> page; // a copy
        // False only in an update, for a page whose objects in the source can stay. Reading the
        // page can still turn this to true, but never back.
        bool needsWriting;
        bool mayHaveForeignLayers; // It may have content of layers that the document lacks.
        platform::work_budget work;
    };
    // The packaged task keeps what the reading throws, so that it doesn't escape into the pool's
    // thread. It is thrown again where m_pageBeingRead.get() is called.
    struct CReading : ITPWorkItem {
        explicit CReading(std::packaged_task<CPendingPage()> work) : task(std::move(work)) {}
        void run() override { task(); }
        std::packaged_task<CPendingPage()> task;
    };

    void requireState(bool inDocument) const;
    template<class F> void closeOnError(F&& action);
    void setUpDocument(const shared_ptr<IDocument>& document);
    void addDocument(const shared_ptr<IDocument>& document);
    void prepareCatalog(CDocumentLevelMetadata& metadata) const;
    void takePage(const CPendingPage& page);
    void gatherPage(const CPendingPage& given);
    void finishGroup();
    void emitNextPage();
    void flushPages();
    void emitPage(CPendingPage& next);
    bool mayHaveForeignLayers(CPage& page) const;
    void skipPage(const shared_ptr<CPage>& page);
    shared_ptr<CPageLevelMetadata> getOutputMetadata(CPage& page) const;
    void finishCatalog();

    const shared_ptr<IDrunVexa> m_root;
    const shared_ptr<IProgressMonitor> m_monitor;
    const shared_ptr<IAbort> m_abort;

    std::mutex m_lock; // held by each public call from its start to its end
    CPDFOutputOptions m_options;
    const shared_ptr<IOutputStream> m_stream;
    std::unique_ptr<IStandardRules> m_standard; // null for plain PDF
    // If this is set, the stream already holds the source's bytes, and pages may be skipped. It is
    // empty for a new file.
    std::optional<CUpdatedFile> m_update;
    shared_ptr<ISource> m_firstSource; // Its attached files are in the output. It may be null.
    shared_ptr<IDOMMetadata> m_information;
    shared_ptr<IXmp> m_xmp; // null for PDF 1.3

    shared_ptr<IOptionalContentFixerTransform> m_layerFixer;        // null: the document's layers are written
    shared_ptr<IOptionalContentFixerTransform> m_foreignLayerFixer; // for those that the document lacks
    shared_ptr<IOptionalContent> m_layers; // Those of the document that is being written; it may have none.
    shared_ptr<ISource> m_source;          // where that document comes from, or null
    shared_ptr<IFontProcessorDeferredTransform> m_fontMerger;
    shared_ptr<ITransformChain> m_chain;
    shared_ptr<ILinkScannerTransform> m_linkScanner;
    shared_ptr<IMarkedContentScanner> m_markScanner;

    CMetadataPacker m_packer;
    std::unique_ptr<CPDFOutputJob> m_job; // null: closed
    CSourceFiles m_files{m_root};
    CPageFaults m_faults; // used by the one that reads pages
    // At most one reading is under way, the one of the page given last. The next takePage or
    // flushPages collects it, which keeps the pages in order.
    std::future<CPendingPage> m_pageBeingRead;
    std::deque<CPendingPage> m_gatheredPages; // the group whose fonts are being merged
    CGatheredNodes m_gatheredNodes;
    std::deque<CPendingPage> m_readyPages; // what is left of the group before
    bool m_inDocument = false;
    // This pool has one thread, which reads pages. It is null while a caller gives single pages: no thread of ours may
    // run when that caller has the turn.
    shared_ptr<IThreadPool> m_reader;
};

// Permissions and security are checked before the stream is touched, since
// prepareIncrementalOutput may copy the whole source into it. Until m_job is set at the end, the
// writer counts as closed.
void CPDFOutputWriter::open(const shared_ptr<IDocumentAssembly>& assembly, bool wholeAssembly) {
    checkOutputPermissions(assembly, m_options.allowedPermissions, m_root);
    checkSecurity(m_options);
    if (wholeAssembly)
        m_reader = CThreadPool::create(1);
    if (isStandard(m_options.version))
        m_standard = IStandardRules::create(m_root, m_abort, m_options);
    m_information = makeDocumentInfo(m_root.get(), *assembly, m_options.producer);
    if (m_standard)
        m_standard->writeDocumentInfo(*m_information);
    // The standards write their identification into m_xmp without asking whether it is there, so
    // each of them has to build on a version above PDF 1.3.
    if (plainVersion(m_options.version) > ePDF13)
        m_xmp = makeDocumentXmp(m_root, *assembly, m_information, m_options);
    m_chain = buildTransformChain(m_root, m_monitor, m_options);
    m_fontMerger = createFontMerger(m_root, m_abort, m_options);
    m_linkScanner = ILinkScannerTransform::create(m_root, m_abort);
    m_foreignLayerFixer = IOptionalContentFixerTransform::create(m_root, m_abort);
    m_foreignLayerFixer->setOnlyForeign(true);
    m_foreignLayerFixer->setTellsLosses(true);
    if (m_standard) {
        m_standard->writeIdentification(*m_xmp);
        m_standard->extendChain(*m_chain);
    }

    if (m_options.incrementalOutput && wholeAssembly)
        m_update = prepareIncrementalOutput(assembly, m_options, m_stream);
    // Objects within object streams can be found only through a cross-reference stream. The update
    // therefore follows the kind that the source has, whatever the caller has asked for.
    if (m_update)
        m_options.compressObjects = m_update->hasCrossReferenceStream;
    // Offsets in a PDF count from the start of the file, so the job has to know how many bytes of
    // the source stand before its own. For a new file that is 0.
    m_job = CPDFOutputJob::beginPDFOutputJob(
        m_root, m_options,
        {m_monitor, m_standard ? m_standard->getGraySubstitute() : nullptr, m_update ? m_update->length : 0}, m_stream);
}

void CPDFOutputWriter::requireState(bool inDocument) const {
    // A null m_job is refused whatever state is asked for. That covers calls after finish and
    // after an error alike.
    if (!m_job || m_inDocument != inDocument)
        throwError(errUndefined);
}

// A file that has lost a page must never be finished.
template<class F> void CPDFOutputWriter::closeOnError(F&& action) {
    try {
        m_files.watch(action);
    } catch (...) {
        m_job.reset();
        m_reader.reset(); // This waits for the page that is being read.
        // The future of a packaged task doesn't wait when it is dropped, so the reader had to go
        // first. A deferred reading that nobody has asked for is dropped here without being run.
        m_pageBeingRead = {};
        m_gatheredPages.clear();
        m_readyPages.clear();
        throw;
    }
}

// ----- documents

void CPDFOutputWriter::beginDocument(const shared_ptr<IDocument>& document) {
    if (!document)
        throwError(errBadArguments);
    const std::lock_guard lock(m_lock);
    requireState(false);
    // This stands outside closeOnError: nothing of the document has been taken yet, so an abort
    // leaves the writer open.
    throwIfAborted(m_monitor);
    closeOnError([&] {
        // Later documents bring only their pages, form fields and bookmarks, so their layers have to be settled like
        // those of an early version.
        const bool isFirst = !m_packer.getStorage();
        const shared_ptr<IOptionalContent> layers = document->getOptionalContent();
        const auto own = dynamicCast<CDoc>(document);
        // Waiting pages must be emitted with the layer fixers and the standard's state of their
        // own document, which are replaced below. If neither document has layers and there is
        // neither a fixer nor a standard, the pages may wait on, and a group can reach across both
        // documents.
        if (layers || m_layers || m_layerFixer || m_standard)
            flushPages();
        m_layerFixer.reset();
        m_layers = layers;
        m_source = own ? own->getSource() : nullptr;
        m_files.add(m_source);
        m_foreignLayerFixer->setOptionalContent(layers);
        // For PDF 1.4 each document gets this fixer, even one without layers. For PDF 1.7 the
        // first document keeps its layers, and a later one gets the fixer only if it has some.
        if (plainVersion(m_options.version) < ePDF15 || (layers && !isFirst)) {
            m_layerFixer = IOptionalContentFixerTransform::create(m_root, m_abort);
            m_layerFixer->setOptionalContent(layers);
            m_layerFixer->setTellsLosses(true);
            m_layerFixer->setResolveAlternateImages(isStandard(m_options.version));
        }
        if (m_standard)
            m_standard->prepareForDocument(*document);
        if (isFirst)
            setUpDocument(document);
        else
            addDocument(document);
    });
    m_inDocument = true;
    throwIfAborted(m_monitor);
}

void CPDFOutputWriter::addDocument(const shared_ptr<IDocument>& document) {
    const auto own = dynamicCast<CDoc>(document);
    if (!own)
        throwError(errUndefined);
    // The bookmarks are written at the very end, and the document may change until then.
    const shared_ptr<CDocumentLevelMetadata> metadata = own->cloneDocumentLevelMetadata();
    m_packer.addOutline(metadata->outline);
    // The rules are applied before the packer takes the form, and to the clone's metadata, which
    // is what addForm is given.
    if (metadata->form && m_standard)
        m_standard->applyFormRules(*metadata->form);
    m_packer.addForm(metadata->form);
    // A further document from the first source has the same attached files, and those are in the
    // output already. A document without a source can't be matched, so its files are reported even
    // if the first one had no source either.
    if (!own->getSource() || own->getSource() != m_firstSource)
        reportFilesOf(*document);
}

void CPDFOutputWriter::setUpDocument(const shared_ptr<IDocument>& document) {
    const auto own = dynamicCast<CDoc>(document);
    if (!own)
        throwError(errUndefined);
    m_firstSource = own->getSource();
    const shared_ptr<CDocumentLevelMetadata> metadata = own->cloneDocumentLevelMetadata();
    // The document's own layers take the place of those in the clone, so that changes made to them
    // while pages are written can still count. The same option goes to the packer with each page.
    if (m_options.allowOptionalContentUpdateDuringWrite)
        metadata->optionalContent = document->getOptionalContent();
    // The fixer settles the layers in the pages themselves, so the file must list none. This comes
    // after the lines above because it has to win over them.
    if (m_layerFixer)
        metadata->optionalContent.reset();
    prepareCatalog(*metadata);
    if (m_standard)
        m_standard->applyDocumentRules(*metadata);
    else if (!m_options.retainEmbeddedFiles && metadata->embeddedFiles &&
             !metadata->embeddedFiles->getEmbeddedFiles().empty())
        reportLoss(lossRetainedFiles);
    // Text strings in UTF-8 exist only since PDF 2.0, and PDF/A-1 demands that the document
    // information agrees with the XMP.
    m_packer.beginDocument(m_root.get(), metadata, m_information, m_xmp.get(),
                           {.writeOutlines = true,
                            .utf8TextStrings = plainVersion(m_options.version) >= ePDF20,
                            .infoMatchesXmp = m_options.version == ePDFA1b,
                            .keepsBookmarkActions = !m_standard});
    // The packer has a storage only once its beginDocument has run. A null storage is also how
    // beginDocument and finish see that no document has come yet.
    m_job->prepareMetadata(m_packer.getStorage());
    m_markScanner = IMarkedContentScanner::create(m_root, metadata->getStructure(), m_abort);
}

// The catalog's version holds over the header's. An update can't change the header, and a new file needs no other.
void CPDFOutputWriter::prepareCatalog(CDocumentLevelMetadata& metadata) const {
    if (!metadata.objectStore || !static_cast<CObjectStore&>(*metadata.objectStore).hasRoot())
        metadata.objectStore = IPDFObjectStore::createWithRoot(m_root.get());
    const auto catalog = dynamicCast<IPDFDictionary>(metadata.objectStore->getRoot());
    if (!catalog)
        throwError(errUndefined);
    // When a source of version 1.4 (code 1 << 4 | 4 = 20) is updated to 1.7 (code 23), the header
    // still says 1.4, so the catalog has to say 1.7. If both versions are equal, the source's
    // entry is left as it is.
    if (!m_update) {
        catalog->remove("Version");
    } else if (m_update->isOlder) {
        catalog->put("Version", IPDFName::create(m_root.get(), getVersionText(m_options.version)));
        // The entries of Extensions are relative to a base version, which the new Version may no
        // longer match.
        catalog->remove("Extensions");
    }
}

// This only changes the state. Pages of the document may still be waiting to be read, gathered or
// emitted; a later call writes them.
void CPDFOutputWriter::endDocument() {
    const std::lock_guard lock(m_lock);
    requireState(true);
    throwIfAborted(m_monitor);
    m_inDocument = false;
}

void CPDFOutputWriter::finishCatalog() {
    CPDFDocumentStorage& storage = *m_packer.getStorage();
    // A signature covers bytes of its file. An update keeps those bytes, so only signatures on
    // foreign pages have to go, while a new file can keep none. The form's pictures also stay in
    // an update, since they are in the source's part already.
    if (m_update) {
        leaveOutSignaturesOn(storage, m_packer.getForeignPages());
    } else {
        leaveOutSignatures(storage);
        leaveOutFormDrawings(storage);
    }
    // Layers came with PDF 1.5 and output intents with PDF 1.4, but the catalog carried on from
    // the source may have either.
    if (plainVersion(m_options.version) < ePDF15)
        storage.setCatalogEntry("OCProperties", nullptr);
    if (plainVersion(m_options.version) < ePDF14)
        storage.setCatalogEntry("OutputIntents", nullptr);
    if (m_standard) {
        m_standard->applyStorageRules(storage);
        // The XMP was handed to the packer when the document was set up, so it has to be packed
        // again if the claims have changed it.
        if (m_standard->settleClaims(storage, *m_xmp))
            m_packer.packXmp(*m_xmp);
    }
}

void CPDFOutputWriter::finish() {
    const std::lock_guard lock(m_lock);
    requireState(false);
    closeOnError([this] {
        // If no document was ever begun, an empty one supplies the catalog and the storage that
        // the steps below need.
        if (!m_packer.getStorage())
            setUpDocument(IDocument::create(m_root));
        flushPages();
        // Only after the flush has the last page been read. From then on no other thread uses
        // m_faults, and its findings are complete.
        m_faults.requireSoundPage();
        // The links and their targets are complete only when the last page has gone through the
        // scanner, so this too must follow the flush.
        if (!pdfXVersion(m_options.version))
            m_packer.setLinkInfo(m_linkScanner->getLinks(), m_linkScanner->getTargets());
        if (m_standard)
            m_standard->endPages(m_packer);
        m_packer.endDocument();
        // The catalog gets its last changes after the packer has ended the document and before the
        // job writes what remains.
        finishCatalog();
        m_job->emitForms(toCJKLanguage(m_options.preferredFormLanguage));
        m_job->endJob();
    });
    // The writer is closed before the flush. If the flush fails, finish can't be called a second
    // time on a file that is already complete.
    m_job.reset();
    if (!m_stream->flush())
        throwError(errWrite);
    m_stream->close();
}

// ----- pages

void CPDFOutputWriter::writePage(const shared_ptr<IPage>& page) {
    if (!page)
        throwError(errBadArguments);
    const std::lock_guard lock(m_lock);
    requireState(true);
    // The page may wait for several calls before it is written, and the caller may change its own
    // in the meantime. The transforms also edit the copy directly.
    const auto copy = dynamicCast<CPage>(page->clone());
    if (!copy)
        throwError(errUndefined);
    closeOnError([&] {
        m_files.add(copy->getSource());
        // Whether foreign layers are possible is decided now, because m_source may belong to a
        // later document by the time the page is emitted.
        takePage({copy, !m_update || m_update->pageNeedsWriting(*copy), mayHaveForeignLayers(*copy),
                  makePageBudget(copy->getSource())});
    });
    // The page has been taken by now. An abort thrown here doesn't undo that, so giving the same
    // page again would write it twice.
    throwIfAborted(m_monitor);
}

bool CPDFOutputWriter::mayHaveForeignLayers(CPage& page) const {
    // An unedited page from the document's own source can name only layers of that source. An
    // edited page may have been given content from elsewhere, and without a source nothing can be
    // compared.
    return page.isEdited() || !m_source || page.getSourceSerial() != m_source->getSerial();
}

// Pages come in groups, whose fonts and inks are known before the first of their pages is written. While a page of one
// group is being read on another thread, a page of the group before is written, so no more are held than one group has.
void CPDFOutputWriter::takePage(const CPendingPage& page) {
    // This may run at once, on the reader's thread, or deferred in a later call. It therefore
    // holds its own copy of the page's data and the loss scope of the present caller, which it
    // restores wherever it runs.
    const auto read = [this, given = page, losses = CLossScope::getCurrent()] {
        const CLossScope scope(losses);
        CPendingPage page = given;
        if (!page.needsWriting) { // The source may have no object that could stay.
            const CPDFFarReference identity = page.page->getObjectStoreRoot()->getValue();
            page.needsWriting = identity.allocatorId != identity.sourceId;
        }
        if (page.needsWriting)
            editForOutput(*page.page, m_faults); // the copy is ours, so the transforms need make no other
        else
            m_faults.passOver();
        // When the page is written, its source is busy with reading a later one.
        page.page->getPageLevelMetadata();
        return page;
    };
    // With 0 or 1 each page is a group of its own, read and written within this call. With 0 its
    // fonts aren't even given to the merger.
    if (m_options.maxAccumulatedPages <= 1) {
        gatherPage(read());
        return flushPages();
    }
    // The reading before must be over before the next one starts, since both use m_faults. An
    // error from it surfaces here, one call after its page was given.
    const std::optional<CPendingPage> before =
        m_pageBeingRead.valid() ? std::optional(m_pageBeingRead.get()) : std::nullopt;
    if (m_reader) {
        std::packaged_task<CPendingPage()> task(read);
        m_pageBeingRead = task.get_future();
        m_reader->addWorkItem(new CRCObjectSingle<CReading>(std::move(task)), false);
    } else {
        // Without a pool the work runs in the caller's own thread, when the next takePage or
        // flushPages asks for the result.
        m_pageBeingRead = std::async(std::launch::deferred, read);
    }
    // The next reading has been started already, so with a pool the gathering and emitting below
    // run beside it.
    if (before)
        gatherPage(*before);
    // This has to be asked before finishGroup, which resets the count of nodes.
    const bool areLarge = m_gatheredNodes.areMany();
    // With groups of 3, the fourth call gathers page 3, finishes the group and emits page 1. The
    // fifth and sixth emit pages 2 and 3, and the seventh finishes pages 4 to 6 and emits page 4.
    // The ready queue is thus empty whenever a full group moves in. A group cut short by its size
    // would break that rhythm, so then the whole queue is emitted at once.
    if (areLarge || m_gatheredPages.size() >= m_options.maxAccumulatedPages)
        finishGroup();
    do
        emitNextPage();
    while (areLarge && !m_readyPages.empty());
}

void CPDFOutputWriter::gatherPage(const CPendingPage& given) {
    // Pages that need no writing queue up as well, because the order of the queue is the order of
    // the pages in the file.
    CPendingPage& page = m_gatheredPages.emplace_back(given);
    const platform::work_scope scope(page.work);
    if (page.needsWriting && m_standard)
        m_standard->scanPage(page.page);
    if (page.needsWriting && m_options.maxAccumulatedPages > 0)
        m_fontMerger->transformPage(page.page, true, false);
    if (page.needsWriting)
        m_gatheredNodes.add(*page.page->getContent());
}

void CPDFOutputWriter::finishGroup() {
    // The merged fonts must be final before the first page of the group is emitted. After this,
    // the pages go behind whatever the ready queue still holds.
    m_fontMerger->finaliseFonts();
    std::ranges::move(std::exchange(m_gatheredPages, {}), std::back_inserter(m_readyPages));
    m_gatheredNodes = {};
}

void CPDFOutputWriter::emitNextPage() {
    if (m_readyPages.empty())
        return;
    CPendingPage next = std::move(m_readyPages.front());
    m_readyPages.pop_front();
    if (next.needsWriting)
        emitPage(next);
    else
        skipPage(next.page);
}

// The stages are emptied in the order in which pages pass through them. Afterwards no page is
// being read, gathered or ready, so the state that emitting depends on may be exchanged.
void CPDFOutputWriter::flushPages() {
    if (m_pageBeingRead.valid())
        gatherPage(m_pageBeingRead.get());
    finishGroup();
    while (!m_readyPages.empty())
        emitNextPage();
}

// Records a page whose content stays where the source has it. Only an update leads here, as
// needsWriting is true for any page without one, so m_update is set.
void CPDFOutputWriter::skipPage(const shared_ptr<CPage>& page) {
    m_chain->transformPage(page, false, true);
    m_packer.addPage(*page->getPageLevelMetadata(), m_options.allowOptionalContentUpdateDuringWrite);
    m_linkScanner->skipPage();
    const CPDFDocumentStorage& storage = *m_packer.getStorage();
    // The page just added is the last in the list, and its dictionary is completed in place.
    IPDFDictionary& dictionary = *storage.findPage(storage.getPageList().back())->dictionary;
    dictionary.put("Type", IPDFName::create(m_root.get(), "Page")); // The file may have another one, or none.
    m_update->keepInheritedResources(page->getObjectStoreRoot()->getValue().reference, dictionary);
}

shared_ptr<CPageLevelMetadata> CPDFOutputWriter::getOutputMetadata(CPage& page) const {
    shared_ptr<CPageLevelMetadata> metadata = page.getPageLevelMetadata();
    CPageBoxes boxes = metadata->boxes;
    if (m_options.forceMediaBoxOriginZero)
        boxes.mediaBox.x = boxes.mediaBox.y = 0;
    // UserUnit exists since PDF 1.6, so getUserUnit is told when the version can't express it.
    boxes.userUnit = page.getUserUnit(plainVersion(m_options.version) <= ePDF15);
    if (boxes != metadata->boxes) {
        // The page holds this metadata too, so a changed box goes into a clone.
        metadata = metadata->clone();
        metadata->boxes = boxes;
    }
    return metadata;
}

// The sizes of edited pages are rounded.
static bool isSameSpace(const CPDFPageSpace& a, const CPDFPageSpace& b) {
    // With equal units, one point shows whether the spaces are shifted against each other: an
    // origin that lands at 0.0004 counts as the same, one at 0.5 does not.
    const Point origin = a.toPdfPoint(b.fromPdfPoint({0, 0}));
    return a.userUnit == b.userUnit && std::max(std::abs(origin.x), std::abs(origin.y)) < 0.001;
}

void CPDFOutputWriter::emitPage(CPendingPage& next) {
    const platform::work_scope scope(next.work);
    const shared_ptr<CPage>& page = next.page;
    // The document's own fixer takes precedence. The foreign one is needed only where the
    // document's layers are written and the page may name others.
    if (m_layerFixer)
        m_layerFixer->transformPage(page);
    else if (next.mayHaveForeignLayers)
        m_foreignLayerFixer->transformPage(page);
    if (m_standard)
        m_standard->applyPageRules(page);
    m_chain->transformPage(page);
    if (m_standard)
        m_standard->applyTransforms(page);
    // Both scanners come after the chain and the standard's transforms, so that they see the
    // content as it will be written.
    m_linkScanner->transformPage(page, true, false);
    m_markScanner->transformPage(page);
    if (m_standard)
        m_standard->endPage(*page);

    const shared_ptr<IDOMFixedPage> content = page->editContent();
    const shared_ptr<CPageLevelMetadata> metadata = getOutputMetadata(*page);
    const CPDFPageSpace space =
        CPDFPageSpace::ofBoxInPoints(metadata->boxes.mediaBox, double(metadata->boxes.userUnit));
    const CPDFPageSpace objectSpace = page->getObjectSpace();
    // The page is measured in the space of its final media box. The space of its objects is passed
    // along only if it differs.
    m_packer.addPage(*metadata, m_options.allowOptionalContentUpdateDuringWrite,
                     isSameSpace(space, objectSpace) ? std::nullopt : std::optional(objectSpace));
    // The references are taken from the scanner page by page, after this page was scanned and
    // before the next one adds its own.
    m_packer.registerStructureReferences(valuesOf(m_markScanner->takeFormObjectReferences()));
    const std::vector<CPDFFarReference> referred = valuesOf(m_markScanner->takeFarReferences());
    if (metadata->objectStore)
        m_packer.packPageStructureObjects(metadata->objectStore, referred);
    PValue key;
    content->getProperty("StructParents", key);
    // addPage has counted this page already, so its index is the count less one. A key that is
    // absent or not an integer becomes -1.
    m_packer.setStructParents(m_packer.getPageCount() - 1, key.kind() == PValue::integer ? key.getInt() : -1);

    const CPageBoxes& boxes = metadata->boxes;
    const auto unit = double(boxes.userUnit);
    if (unit != 1)
        scaleToUserUnit(m_root.get(), *content, unit);
    // The origin is divided like the width and height: 100 points with a unit of 2 are written as
    // 50.
    content->setProperty("MediaBoxOriginX", PValue(boxes.mediaBox.x / unit));
    content->setProperty("MediaBoxOriginY", PValue(boxes.mediaBox.y / unit));
    content->setProperty(nodekey::rotate, PValue(countQuarterTurns(boxes.rotate) * 90));
    m_job->writePDFPage(content);
}

} // namespace

// Returns a writer that waits for its first document. Set wholeAssembly only if the entire
// assembly will be written: it permits a reading thread and an incremental update.
shared_ptr<IOutputWriter> openPDFWriter(const shared_ptr<IDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                                        const shared_ptr<IDocumentAssembly>& assembly, bool wholeAssembly,
                                        const CPDFOutputOptions& options, const shared_ptr<IOutputStream>& stream) {
    if (!assembly || !stream)
        throwError(errBadArguments);
    const shared_ptr<CPDFOutputWriter> writer(new CRCObjectSingle<CPDFOutputWriter>(root, monitor, options, stream));
    writer->open(assembly, wholeAssembly);
    return writer;
}

} // namespace DrunVexa
