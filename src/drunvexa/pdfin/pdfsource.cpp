/*
 * Serves the pages, annotations, metadata and raw objects of one PDF file to the document model.
 * `open` has to come first: it cuts off text before the header, starts the first engine and sizes
 * the page table. Later calls reach the engine through `withEngine`, which takes m_engineLock and
 * starts a new engine if the last one was dropped. Page work first runs `setUpDocument`, since the
 * engine needs the document's layers. Finished records are kept under m_stateLock, which may be
 * held while m_engineLock is taken, but not the other way round.
 */
#include "drunvexa/pdfin/pdfsource.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/drunvexa.h"
#include "drunvexa/pdfdoc/packing/documentunpacker.h"
#include "drunvexa/pdfdoc/packing/pageunpacker.h"
#include "drunvexa/pdfdoc/annotations/printingannotations.h"
#include "drunvexa/pdfdoc/structure/structureunpacker.h"
#include "drunvexa/pdfin/drunobjectsource.h"
#include "drunvexa/pdfin/printticket.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/streams/opensourcefiles.h"
#include "controller/values/pvalue.h"
#include "controller/uniqueid.h"
#include "dom/domproperties.h"
#include "dom/documents/domcatalog.h"
#include "dom/domclassid.h"
#include "dom/documents/domdocument.h"
#include "dom/nodes/domform.h"
#include "dom/documents/dommetadata.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/domoutline.h"
#include "dom/nodes/dompage.h"
#include "dom/documents/domsecurity.h"
#include "drun/pdfjob.h"
#include "drun/pdfaccessor.h"
#include "controller/losses.h"

#include <algorithm>
#include <cstring>

using namespace DIZ;

namespace DrunVexa {

namespace {

// `findPDFHeader` carries one character less than this text from block to block, so its length
// also sizes the buffer there.
constexpr std::string_view header = "%PDF-";
// This many pages' metadata is kept beside that which somebody holds.
constexpr size_t sparePages = 16;
// An annotation takes more than 1 KB until it is drawn. For each portion the engine goes through the whole list again.
constexpr uint32_t mostAnnotationsAtOnce = 250000;
// Each run of appearance streams that the engine gives up costs a new engine.
constexpr int mostFailedRuns = 30;
constexpr CLossKind lossAppearance{"appearance of an annotation is damaged and was left out",
                                   "appearances of annotations are damaged and were left out"};

// Converts from points, y up, to 1/96 inch from the media box's top left corner.
Rect toPageUnits(const Rect& box, const Rect& media) {
    // An absent box stays absent. The arithmetic below would turn the marker into an ordinary
    // looking box.
    if (isAbsent(box))
        return absentBox;
    // PDF measures a box from its lower edge, so the new y is the gap between the box's top and
    // the top of the media box. In a media box of 612 x 792 at 0, 0, a box at 36, 36 of 540 x 720
    // gets y = (792 - 756) * 4/3 = 48, x = 48, and a size of 720 x 960.
    return {(box.x - media.x) * pointsToPageUnits, (media.height - (box.y - media.y + box.height)) * pointsToPageUnits,
            box.width * pointsToPageUnits, box.height * pointsToPageUnits};
}

} // namespace

CPDFSource::CPDFSource(const shared_ptr<CDrunVexa>& root, const shared_ptr<IProgressMonitor>& monitor,
                       const CPDFInputSettings& settings)
    : m_root(root), m_monitor(monitor), m_settings(settings) {
    if (!root)
        throwError(errBadArguments);
}

// Undoes only what `open` got done, as it may have thrown halfway. Callers can hold the metadata
// record longer than this object lives, and its loaders capture `this`, so they are taken out
// first. The engine reads from m_engineStream and is ended before that stream is unregistered.
CPDFSource::~CPDFSource() {
    if (m_documentMetadata) {
        m_documentMetadata->setLoader(nullptr);
        m_documentMetadata->setStructureLoader(nullptr);
    }
    if (m_engine)
        m_root->getPDFInputJobs().end(std::move(m_engine));
    if (m_serial)
        m_root->evictSourceImages(m_serial);
    if (m_registered)
        unregisterOpenSourceFileQuietly(m_engineStream);
}

void CPDFSource::open(const shared_ptr<IInputStream>& stream) {
    if (!stream)
        throwError(errBadArguments);
    // The serial is set before anything that can fail on the file, so an object whose `open` threw
    // can't be opened again either. A new one is needed.
    if (m_serial)
        throwError(errUndefined);
    m_serial = dizNewUniqueID();
    m_inputStream = stream;
    m_engineStream = IInputStream::createRandomAccess(m_root.get(), stream);
    m_engineStream = cutToHeader(m_root, m_engineStream, findPDFHeader(*m_engineStream));
    m_engineStream->open();
    // The length is that of the cut stream, without text before the header. A negative length
    // counts as 0.
    m_fileLength = uint64_t(std::max<int64_t>(m_engineStream->getLength(), 0));
    m_engineStream->close();
    registerOpenSourceFile(m_engineStream);
    // Set only once the registration has succeeded, so that the destructor doesn't unregister a
    // stream that was never registered.
    m_registered = true;
    IDOMDocumentSequence::Data data;
    {
        // This first start doesn't go through `withEngine`. An error here ends `open`, so there is
        // no later call to prepare a new engine for.
        CEDLLock lock(m_engineLock);
        startEngineLocked();
        data.securityInfo = m_engine->getSecurityInfo();
        data.metadata = m_engine->getObjectAccessor().getDocumentMetadata();
    }
    m_documentSequence = createInstance<IDOMDocumentSequence>(m_root.get(), classid::CDOMDocumentSequence);
    // The catalog has to be created after the engine was started: `startEngineLocked` takes a null
    // m_catalog as the sign of the first start and only then reads the page count.
    m_catalog = createInstance<IDOMCatalog>(m_root.get(), classid::CDOMCatalog);
    if (!m_documentSequence || !m_documentSequence->init(&data) || !m_catalog)
        throwError(errCreateDOMObject);
    if (const shared_ptr<IDOMJobTk> ticket = createPrintTicket(m_root.get(), *data.metadata))
        m_documentSequence->setJobTicket(ticket);
    // One empty entry for each page. `checkPage` compares with the same count, so a page that
    // passes it is a valid index here.
    m_pages.resize(m_pageCount);
}

// Reads the stream in blocks until the header turns up or a read returns nothing. The stream is
// closed again afterwards, whether or not the header was found.
int64_t findPDFHeader(IRAInputStream& stream) {
    stream.open();
    constexpr int32_t blockSize = 1 << 16;
    std::vector<char> block(header.size() - 1 + blockSize);
    size_t kept = 0;
    int64_t start = 0; // of the block in the file
    int64_t found = -1;
    for (int32_t count; found < 0 && (count = stream.read(block.data() + kept, blockSize)) > 0;) {
        const std::string_view text(block.data(), kept + size_t(count));
        if (const size_t place = text.find(header); place != text.npos)
            found = start + int64_t(place);
        // The last 4 characters go to the front of the next text, because a header may lie across
        // two blocks. If "%PD" ends a first block of 65536 bytes, start becomes 65532, the next
        // text finds the header at place 1, and the result is 65533. As 4 characters can't hold
        // the whole header, none is found twice.
        const size_t keep = std::min(text.size(), header.size() - 1);
        start += int64_t(text.size() - keep);
        std::memmove(block.data(), text.data() + text.size() - keep, keep);
        kept = keep;
    }
    stream.close();
    return found;
}

shared_ptr<IRAInputStream> cutToHeader(const shared_ptr<CDrunVexa>& root, const shared_ptr<IRAInputStream>& stream,
                                       int64_t start) {
    // With the header at 0 there is nothing to cut. Without any header (-1) the stream is passed
    // on whole, and it is left to the engine to accept or reject it.
    if (start <= 0)
        return stream;
    stream->open();
    const int64_t length = stream->getLength();
    stream->close();
    // With 300 bytes before the header in a stream of 10300, the result is 10000 bytes long and
    // its offset 0 is the "%" of the header.
    const auto result =
        dynamicCast<IRAInputStream>(IInputStream::createSubfile(root.get(), stream, start, length - start));
    if (!result)
        throwError(errCreateDOMObject);
    return result;
}

// The caller holds m_engineLock. Each engine gets the same stream, serial and settings, so one
// that replaces another sees the same document.
void CPDFSource::startEngineLocked() {
    CPDFJobSettings job;
    job.stream = m_engineStream;
    job.objectStoreId = int64_t(m_serial);
    job.password = m_settings.password;
    job.certificate = m_settings.certificate;
    job.getFontMapPath = [this] { return m_root->getFontMapPath(); };
    job.base35Fonts = m_settings.base35Fonts;
    job.blockFontFallback = m_settings.blockFontFallback;
    job.remapIdentityFonts = m_settings.remapIdentityFonts;
    job.onlyDraws = m_settings.onlyDraws;
    job.isDistilled = m_settings.isDistilled;
    job.originalSize = m_settings.originalSize;
    job.renderingIntent = m_settings.renderingIntent;
    const shared_ptr<CPDFInputJob> engine = m_root->getPDFInputJobs().begin(m_monitor, job);
    if (!m_catalog)
        m_pageCount = engine->getNumPages(); // a file that is opened again keeps the pages it had
    // Null at the first start. For later engines this restores the layers that `setUpDocument`
    // found, as that runs its work only once.
    engine->setOptionalContent(m_optionalContent);
    // Assigned last, so that an error above leaves m_engine null and the next call tries again
    // from the start.
    m_engine = engine;
}

CPDFInputJob& CPDFSource::engineLocked() {
    if (!m_engine)
        startEngineLocked();
    return *m_engine;
}

// After an error the engine is in no state to go on. The next call starts another one. Only a search for a page that
// the file lacks leaves the engine as it was.
template<class F> auto CPDFSource::withEngine(F&& call) {
    // The lock is held until the call returns, so calls from several threads reach the engine one
    // after the other. What the call returns has to stay usable without the lock.
    CEDLLock lock(m_engineLock);
    try {
        return call(engineLocked());
    } catch (const IEDLError& error) {
        // Errors that a call catches itself don't get here and so don't cost the engine. It
        // therefore matters whether an `attempt` stands inside or around `withEngine`.
        if (error.getErrorCode() != errPanic && error.getErrorCode() != errPageNotFound)
            m_engine.reset();
        throw;
    }
}

void CPDFSource::checkPage(uint32_t document, uint32_t page) {
    if (document != 0)
        throwError(errBadArguments);
    // `pageExists` answers false in this case, while the methods that need the page throw.
    if (page >= m_pageCount)
        throwError(errPageNotFound);
}

bool CPDFSource::pageExists(uint32_t document, uint32_t page) {
    if (document != 0)
        throwError(errBadArguments);
    return page < m_pageCount;
}

CPageBoxes CPDFSource::getPageBoxes(uint32_t document, uint32_t page) {
    checkPage(document, page);
    {
        CEDLLock lock(m_stateLock);
        // A kept record already holds converted boxes, so the engine isn't asked. The lock ends
        // with this block, before the engine is called.
        if (m_pages[page])
            return m_pages[page]->boxes;
    }
    CPageBoxes boxes = withEngine([page](CPDFInputJob& engine) { return engine.getPageInfo(page); });
    // Only these four boxes are converted. The media box stays in points with y up, because it is
    // the reference for the others, and `getFixedPage` checks its size in points.
    for (Rect CPageBoxes::*box :
         {&CPageBoxes::cropBox, &CPageBoxes::bleedBox, &CPageBoxes::trimBox, &CPageBoxes::artBox})
        boxes.*box = toPageUnits(boxes.*box, boxes.mediaBox);
    return boxes;
}

shared_ptr<IDOMFixedPage> CPDFSource::getFixedPage(uint32_t document, uint32_t page) {
    checkPage(document, page);
    // Has to come before the page is interpreted: it hands the document's layers to the engine,
    // and the page's content refers to them.
    setUpDocument();
    const CPageBoxes boxes = getPageBoxes(document, page);
    // Outputs place marks in pixels of 1/7200 inch, which have to be numbered.
    constexpr double longestSide = INT32_MAX / 100;
    // The media box is in points, and a point is 100 of these pixels. The limit of 21474836 points
    // makes 2147483600 pixels, which still fits a 32-bit integer. The condition is written as a
    // negation so that a side that is not a number is refused, too.
    if (!(boxes.mediaBox.width < longestSide && boxes.mediaBox.height < longestSide))
        throwError(errPageTooLarge);
    shared_ptr<IDOMFixedPage> content = withEngine([page](CPDFInputJob& engine) { return engine.getPage(page); });
    // Checked between calls, when the page has already been handed over. A full engine is dropped
    // here, and the next call starts a fresh one.
    restartIfTooFull();
    content->setCropBox(boxes.cropBox);
    content->setBleedBox(boxes.bleedBox);
    content->setTrimBox(boxes.trimBox);
    content->setContentBox(boxes.artBox);
    content->setProperty(nodekey::rotate, PValue(boxes.rotate));
    return content;
}

uint64_t CPDFSource::getPageId(uint32_t document, uint32_t page) {
    checkPage(document, page);
    {
        CEDLLock lock(m_stateLock);
        if (m_pages[page])
            return m_pages[page]->domId;
    }
    const CPDFReference reference =
        withEngine([page](CPDFInputJob& engine) { return engine.getObjectAccessor().getPageReference(page); });
    // The id hangs on the page object's number and generation in the catalog, not on the page's
    // index. The catalog outlives the engines, so a restart doesn't affect it.
    const uint64_t id = m_catalog->lookupReference(reference.objectNumber, reference.generation, true);
    if (!id)
        throwError(errUndefined);
    return id;
}

shared_ptr<CPageLevelMetadata> CPDFSource::getPageLevelMetadata(uint32_t document, uint32_t page) {
    checkPage(document, page);
    setUpDocument();
    {
        CEDLLock lock(m_stateLock);
        if (m_pages[page])
            return m_pages[page];
    }
    shared_ptr<CPageLevelMetadata> metadata = CPageLevelMetadata::create(m_root);
    metadata->boxes = getPageBoxes(document, page);
    metadata->domId = getPageId(document, page);
    // Runs without m_stateLock, so that a slow page doesn't keep others from records that are
    // ready. Two threads may thus read the same page at once.
    withEngine([&](CPDFInputJob& engine) {
        // The unpacker exists until `loadDocumentMetadata` has read the rest. Until then it
        // supplies what pages need from the document, including the labels; afterwards
        // m_pageLabels already holds them.
        if (m_unpacker) {
            m_unpacker->unpackForPages(*m_documentMetadata, getObjectSource(engine));
            m_pageLabels = m_unpacker->getPageLabels();
        }
        CPageObjectUnpacker unpacker(m_root, getAbort(), getObjectSource(engine), m_documentMetadata,
                                     int64_t(m_serial));
        unpacker.shareObjects(m_sharedObjects);
        unpacker.unpack(page, *metadata, std::bind_front(&CPDFSource::loadAppearanceForms, this, page));
        if (m_pageLabels)
            metadata->pageLabel = m_pageLabels->getPageLabel(page);
    });
    restartIfTooFull();
    CEDLLock lock(m_stateLock);
    // If another thread finished the same page meanwhile, its record is used and this one is
    // dropped. All callers then share one record, and the page stands in m_keptPages only once.
    if (m_pages[page])
        return m_pages[page];
    m_pages[page] = metadata;
    m_keptPages.push_back(page);
    forgetOldPagesLocked();
    return metadata;
}

// Looks at two for each one that comes, so that those which are let go late are found, too.
void CPDFSource::forgetOldPagesLocked() {
    // With 17 pages kept, one that nobody else holds is dropped and the loop ends at 16. If the
    // front one is still held, it moves to the back and the next is tried. When 40 were held and
    // then let go, each new page adds one and removes two, so the surplus shrinks by one each
    // time.
    for (int i = 0; i < 2 && m_keptPages.size() > sparePages; ++i) {
        const uint32_t page = m_keptPages.front();
        m_keptPages.pop_front();
        // The table itself accounts for one reference. Any further one belongs to a user, such as
        // the caller that is just receiving the newest page.
        if (m_pages[page]->getRefCount() > 1)
            m_keptPages.push_back(page);
        else
            m_pages[page].reset();
    }
}

void CPDFSource::restartIfTooFull() {
    CEDLLock lock(m_engineLock);
    if (m_engine && m_engine->hasExceededResourceLimit())
        m_engine.reset();
}

void CPDFSource::releaseEngine() {
    CEDLLock lock(m_engineLock);
    m_engine.reset();
}

shared_ptr<IPDFArray> CPDFSource::readAnnotationList(uint32_t page) {
    return withEngine([page](CPDFInputJob& engine) -> shared_ptr<IPDFArray> {
        CPdfObjectAccessor& accessor = engine.getObjectAccessor();
        shared_ptr<IPDFArray> list;
        // A damaged list counts as no list. The error is caught inside the engine call, so the
        // engine stays in use.
        attempt([&] {
            list = dynamicCast<IPDFArray>(accessor.getObjectByPath(accessor.getPageReference(page), {"Annots"}));
        });
        // An empty array is turned into null as well, so callers need to test only for null.
        return list && list->getLength() ? list : nullptr;
    });
}

bool CPDFSource::mayHaveAnnotations(uint32_t document, uint32_t page) {
    checkPage(document, page);
    return bool(readAnnotationList(page));
}

std::vector<shared_ptr<IAnnotation>> CPDFSource::getPrintingAnnotations(uint32_t document, uint32_t page,
                                                                        CAnnotationCursor& cursor) {
    checkPage(document, page);
    const uint32_t first = cursor.next;
    const shared_ptr<IPDFArray> list = cursor.list ? cursor.list : readAnnotationList(page);
    if (!list)
        return {};
    // With 600000 annotations the calls cover 0 to 250000, 250000 to 500000 and 500000 to 600000.
    // The subtraction relies on `first` not lying beyond the list's end, which holds for a cursor
    // that was set below.
    const uint32_t end = first + std::min(list->getLength() - first, mostAnnotationsAtOnce);
    // The cursor carries the list along, so the next portion needn't read it again. After the last
    // portion it goes back to its default state.
    cursor = end < list->getLength() ? CAnnotationCursor{list, end} : CAnnotationCursor();
    setUpDocument();
    const CObjectStoreList stores = withEngine([&](CPDFInputJob& engine) {
        return CPrintingAnnotationUnpacker(m_root, getAbort(), getObjectSource(engine), int64_t(m_serial))
            .unpack(*list, first, end);
    });
    return createAnnotations(m_root.get(), stores, getPageBoxes(document, page),
                             std::bind_front(&CPDFSource::loadAppearanceForms, this, page));
}

// All streams in one run. When the engine gives that up, each half alone, so that a damaged stream costs only itself.
void CPDFSource::loadAppearanceForms(uint32_t page, const std::set<CPDFReference>& streams, IDOMCatalog& catalog) {
    const auto load = [&](const std::set<CPDFReference>& wanted) {
        return attempt([&] {
            for (const shared_ptr<IDOMForm>& form :
                 withEngine([&](CPDFInputJob& engine) { return engine.getPageAnnotationForms(page, wanted); })) {
                PValue number, generation;
                if (!form->getProperty("AnnotAPObject", number) || !form->getProperty("AnnotAPGeneration", generation))
                    throwError(errUndefined);
                // Each form names the object it was made from. Entering it under that reference
                // lets the annotations find their appearance through the catalog.
                catalog.setObject(catalog.registerReference(uint32_t(number.getInt()), uint32_t(generation.getInt())),
                                  form);
            }
        });
    };
    int failures = 0;
    for (std::vector<std::set<CPDFReference>> waiting{streams}; !waiting.empty();) {
        const std::set<CPDFReference> wanted = std::move(waiting.back());
        waiting.pop_back();
        if (load(wanted))
            continue;
        // Of 8 streams with one damaged, the runs of 8, 4 and 2 fail and are halved, then the
        // damaged one fails alone and is reported; the other 7 are loaded. Many damaged ones would
        // cost too many engines, so from the 31st counted failure on, a set that fails is given up
        // whole, with one loss reported for each of its streams.
        if (wanted.size() == 1 || ++failures > mostFailedRuns) {
            for (size_t i = 0; i < wanted.size(); ++i)
                reportLoss(lossAppearance);
            continue;
        }
        const auto middle = std::next(wanted.begin(), ptrdiff_t(wanted.size() / 2));
        waiting.emplace_back(wanted.begin(), middle);
        waiting.emplace_back(middle, wanted.end());
    }
}

shared_ptr<IAbort> CPDFSource::getAbort() const { return m_monitor ? m_monitor->getAbort() : nullptr; }

shared_ptr<IPdfObjectSource> CPDFSource::getObjectSource(CPDFInputJob& engine) const {
    return new CRCObjectSingle<CDrunPdfObjectSource>(engine.getObjectAccessor(), m_fileLength);
}

// What pages are drawn with. The rest is read when somebody asks for it.
void CPDFSource::setUpDocument() {
    // Held through the whole setup, so a second thread waits and then finds the record finished.
    CEDLLock lock(m_stateLock);
    if (m_documentMetadata)
        return;
    const shared_ptr<CDocumentLevelMetadata> metadata = CDocumentLevelMetadata::create(m_root);
    auto unpacker = std::make_unique<CDocumentObjectUnpacker>(m_root, getAbort(), m_catalog, int64_t(m_serial));
    withEngine([&](CPDFInputJob& engine) {
        unpacker->unpackForDrawing(*metadata, getObjectSource(engine));
        // A plain pointer without ownership. The layers live as long as the record, which
        // m_documentMetadata keeps for the life of this object.
        m_optionalContent = metadata->optionalContent.get();
        engine.setOptionalContent(m_optionalContent);
    });
    m_unpacker = std::move(unpacker);
    metadata->setLoader([this](CDocumentLevelMetadata& record) { loadDocumentMetadata(record); });
    metadata->setStructureLoader([this] {
        return withEngine([this](CPDFInputJob& engine) {
            return CStructureUnpacker(m_root, getAbort(), getObjectSource(engine), int64_t(m_serial))
                .unpackLogicalStructure();
        });
    });
    // Stored last, because it marks the setup as done. If a step above throws, the next call
    // begins again.
    m_documentMetadata = metadata;
}

// Called once, before anybody sees these members of the record.
void CPDFSource::loadDocumentMetadata(CDocumentLevelMetadata& metadata) {
    withEngine([&](CPDFInputJob& engine) {
        m_unpacker->unpackRest(metadata, getObjectSource(engine));
        // The labels are taken over before the unpacker goes, as `getPageLevelMetadata` has no
        // other source for them afterwards.
        m_pageLabels = m_unpacker->getPageLabels();
        m_unpacker.reset();
    });
}

shared_ptr<IInputStream> CPDFSource::getMetadataStream() {
    return withEngine([](CPDFInputJob& engine) -> shared_ptr<IInputStream> {
        try {
            return engine.getObjectAccessor().getMetadataStream();
        } catch (const IEDLError& error) { // the pages don't need it
            // Caught inside the engine call, so damaged metadata costs neither the engine nor the
            // document. Fatal errors go on to the caller.
            if (isFatal(error))
                throw;
            reportLoss({"The document's metadata is damaged and was left out", nullptr});
            return nullptr;
        }
    });
}

shared_ptr<IPDFObject> CPDFSource::getPDFObject(const shared_ptr<IPDFReference>& reference) {
    return withEngine([&](CPDFInputJob& engine) -> shared_ptr<IPDFObject> {
        const shared_ptr<IPdfObjectSource> source = getObjectSource(engine);
        // A null reference asks for the document's catalog dictionary, the root from which other
        // objects can be reached.
        return reference ? source->getObject(reference->getValue()) : source->getCatalogDictionary();
    });
}

std::vector<CPdfFontInfo> CPDFSource::scanFonts(bool makeDOMFonts, IProgressMonitor* monitor) {
    return withEngine([&](CPDFInputJob& engine) { return engine.scanFonts(makeDOMFonts, monitor); });
}

std::vector<CPdfScannedInk> CPDFSource::scanInks(IProgressMonitor* monitor, uint32_t firstPage, uint32_t endPage) {
    return withEngine([&](CPDFInputJob& engine) { return engine.scanInks(monitor, firstPage, endPage); });
}

shared_ptr<IPDFDictionary> CPDFSource::getTrailer() {
    return withEngine([this](CPDFInputJob& engine) { return getObjectSource(engine)->getTrailer(); });
}

shared_ptr<IDOMFont> CPDFSource::loadFont(const CPDFReference& font) {
    {
        CEDLLock lock(m_stateLock);
        if (const auto known = m_fonts.find(font); known != m_fonts.end())
            return known->second;
    }
    shared_ptr<IDOMFont> loaded;
    // Here the `attempt` stands around the engine call, so a font that fails also gets the engine
    // replaced, and `loaded` stays null.
    attempt([&] { loaded = withEngine([&](CPDFInputJob& engine) { return engine.getFont(font); }); });
    CEDLLock lock(m_stateLock);
    // Null is stored, too, so a damaged font is tried once and doesn't cost an engine at each
    // request. If two threads load the same font, both get the one that was entered first.
    return m_fonts.try_emplace(font, loaded).first->second;
}

shared_ptr<CDocumentLevelMetadata> CPDFSource::getDocumentLevelMetadata(uint32_t document) {
    if (document != 0)
        throwError(errDocumentNotFound);
    setUpDocument();
    CEDLLock lock(m_stateLock);
    return m_documentMetadata;
}

shared_ptr<ISession> CPDFSource::getSession() { return m_root; }

shared_ptr<IDOMDocumentSequence> CPDFSource::getDocumentSequence() {
    if (!m_documentSequence)
        throwError(errUndefined);
    return m_documentSequence;
}

shared_ptr<IDOMCatalog> CPDFSource::getCatalog() {
    if (!m_catalog)
        throwError(errUndefined);
    return m_catalog;
}

shared_ptr<IInputStream> CPDFSource::getInputStream() {
    // Callers get a clone of the stream as it was passed to `open`, including any text before the
    // header. Before `open` there is none, and the result is null.
    return m_inputStream ? cloneInputStreamOrThrow(m_inputStream, m_root.get()) : nullptr;
}

} // namespace DrunVexa
