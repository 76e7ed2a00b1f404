#include "drunvexa/ppmlin/ppmlcontent.h"

#include "drunvexa/annotationprinter.h"
#include "drunvexa/page.h"
#include "drunvexa/psin/psinput.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/messages/abortscope.h"
#include "controller/messages/threadpool.h"
#include "controller/streams/edlstream.h"
#include "controller/text/numbertext.h"
#include "dom/nodes/domform.h"
#include "dom/nodes/domgroup.h"
#include "dom/resources/domimage.h"
#include "dom/nodes/dompage.h"
#include "dom/nodes/domsearch.h"
#include "transforms/optionalcontentfixer.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <exception>

using namespace DIZ;

namespace DrunVexa::ppml {

namespace {

constexpr uint64_t bytesPerNode = 500;
// Pages and frames are mostly picked from one file after another, and each open assembly has an engine instance.
constexpr uint64_t keptFiles = 4;

eFormat formatOf(ContentKind kind) {
    switch (kind) {
    case ContentKind::postScript:
        return eFormatPostScript;
    case ContentKind::pcl5:
        return eFormatPCL5;
    case ContentKind::pclXL:
        return eFormatPCLXL;
    default:
        return eFormatPDF;
    }
}

// Content that sets no page size must not be cut by the default paper, and needs no `showpage`.
void frameProgram(IEDLClassFactory* factory, IPSInput& input, const Size& paper) {
    const auto streamOf = [&](std::string_view text) {
        return IInputStream::createFromMemory(factory, text.data(), int64_t(text.size()), true, false);
    };
    constexpr double largestSide = 200 * 72;
    char prolog[256];
    dizSprintf(prolog, sizeof prolog,
               "<< /PageSize [ currentpagedevice /PageSize get aload pop "
               "exch dup %1$.2f lt { pop %1$.2f } if exch dup %2$.2f lt { pop %2$.2f } if ] >> setpagedevice\n",
               std::clamp(paper.width, 0.0, largestSide), std::clamp(paper.height, 0.0, largestSide));
    input.setPrologStream(streamOf(prolog));
    // A page without marks isn't added: BeginPage may have filled it, or a transfer function made its white black, and
    // it would hide the others. The program may have defined names of its own.
    input.setEpilogStream(streamOf("\nsystemdict begin dist_has_marks { end //showpage } if\n"));
}

} // namespace

struct CContentStore::COpened : Content {
    CLossReport losses;
    std::exception_ptr error;
    uint64_t cost = bytesPerNode;
    std::shared_ptr<CUnpacked> unpacked; // the file of a frame, so that others of the page find it
};

struct CContentStore::CUnpacked {
    shared_ptr<IRAInputStream> stream;
    CLossReport losses;
};

// Tells when the caller has aborted, or nobody wants what other threads are opening.
class CContentStore::CStop : public IAbort {
public:
    explicit CStop(const shared_ptr<IAbort>& caller) : m_caller(caller) {}
    bool isAborted() override { return isUnwanted || (m_caller && m_caller->isAborted()); }

    std::atomic<bool> isUnwanted = false;

private:
    const shared_ptr<IAbort> m_caller;
};

// What threads of the pool are to open, in the order in which it is needed. They may still hold it when the store is
// gone.
struct CContentStore::CQueue {
    std::mutex lock;
    std::deque<std::shared_ptr<CPreparation>> waiting; // It is guarded by the lock.
    std::atomic<uint64_t> openedCost = 0;              // of what was opened and not yet taken
    std::atomic<uint32_t> helpersWithoutRoom = 0;
};

// Content that is opened by a thread of the pool, or by whoever needs it before that has begun.
class CContentStore::CPreparation {
public:
    CPreparation(CContentStore& store, const std::shared_ptr<const PagePlan>& page, const ContentPiece& piece)
        : m_store(store), m_queue(store.m_queue), m_page(page), m_piece(piece) {}
    ~CPreparation() { release(); }
    CPreparation(const CPreparation&) = delete;
    CPreparation& operator=(const CPreparation&) = delete;

    // After an error that concerns more than this content, the next caller tries again.
    void finish() {
        const std::lock_guard lock(m_lock);
        if (m_isSettled)
            return;
        const CAbortScope scope(m_store.m_abort);
        m_opened = m_store.open(m_piece);
        m_queue->openedCost += m_opened->cost;
        m_isSettled = true;
    }
    std::shared_ptr<COpened> take() {
        finish();
        return release();
    }
    // Afterwards no thread works for the store any more.
    void cancel() {
        const std::lock_guard lock(m_lock);
        m_isSettled = true;
    }

private:
    std::shared_ptr<COpened> release() {
        if (m_opened)
            m_queue->openedCost -= m_opened->cost;
        return std::move(m_opened);
    }

    CContentStore& m_store;
    const std::shared_ptr<CQueue> m_queue;
    const std::shared_ptr<const PagePlan> m_page; // The piece points into it.
    const ContentPiece& m_piece;
    std::mutex m_lock; // guards what follows
    bool m_isSettled = false;
    std::shared_ptr<COpened> m_opened;
};

// Opens the first content that waits, unless what was opened before takes all the room.
class CContentStore::CHelper : public ITPWorkItem {
public:
    explicit CHelper(const std::shared_ptr<CQueue>& queue) : m_queue(queue) {}

    void run() override {
        std::shared_ptr<CPreparation> next;
        {
            const std::lock_guard lock(m_queue->lock);
            if (m_queue->waiting.empty())
                return;
            if (m_queue->openedCost >= keptBytes) {
                ++m_queue->helpersWithoutRoom;
                return;
            }
            next = std::move(m_queue->waiting.front());
            m_queue->waiting.pop_front();
        }
        next->finish();
    }

private:
    const std::shared_ptr<CQueue> m_queue;
};

CContentStore::CContentStore(const shared_ptr<IDrunVexa>& root, const shared_ptr<IAbort>& abort, CPackage& package,
                             bool onlyDraws)
    : m_root(root), m_abort(new CRCObjectSingle<CStop>(abort)), m_package(package), m_onlyDraws(onlyDraws),
      m_pieces(keptBytes), m_assemblies(0, keptFiles), m_lastUnpacked(0, keptFiles),
      m_queue(std::make_shared<CQueue>()) {}

CContentStore::~CContentStore() { dropPrepared(); }

void CContentStore::callHelper() {
    CThreadPool::getInstance()->addWorkItem(new CRCObjectSingle<CHelper>(m_queue), false);
}

void CContentStore::prepare(const std::shared_ptr<const PagePlan>& page) {
    for (const MarkPlacement& placement : page->placements) {
        const ContentPiece& piece = placement.content;
        if (piece.isReused || piece.index != 0 || !isPageDescriptionKind(piece.file.kind))
            continue;
        const auto preparation = std::make_shared<CPreparation>(*this, page, piece);
        m_prepared.emplace(piece.id, preparation);
        {
            const std::lock_guard lock(m_queue->lock);
            m_queue->waiting.push_back(preparation);
        }
        callHelper();
    }
}

std::shared_ptr<CContentStore::COpened> CContentStore::takePrepared(const ContentPiece& piece) {
    const auto found = m_prepared.find(piece.id);
    if (found == m_prepared.end())
        return open(piece);
    std::shared_ptr<COpened> opened = found->second->take();
    m_prepared.erase(found); // After an error it stays, since a helper may still try it until it is dropped.
    if (m_queue->helpersWithoutRoom > 0) {
        --m_queue->helpersWithoutRoom;
        callHelper();
    }
    return opened;
}

void CContentStore::dropPrepared() {
    m_abort->isUnwanted = true;
    {
        const std::lock_guard lock(m_queue->lock);
        m_queue->waiting.clear();
        m_queue->helpersWithoutRoom = 0;
    }
    for (const auto& [id, preparation] : m_prepared)
        preparation->cancel();
    m_prepared.clear();
    m_abort->isUnwanted = false;
}

std::shared_ptr<const Content> CContentStore::get(const ContentPiece& piece) {
    if (m_abort->isAborted())
        throwError(errAborted);
    std::shared_ptr<COpened> opened = m_pieces.get(piece.id);
    if (!opened) {
        opened = takePrepared(piece);
        // The largest content is the one that gains most from being kept.
        if (piece.isReused)
            m_pieces.insert(piece.id, opened, std::min(opened->cost, keptBytes / 4));
        else
            m_largestOwnCost = std::max(m_largestOwnCost, opened->cost);
    }
    if (opened->error)
        std::rethrow_exception(opened->error);
    opened->losses.repeat();
    return opened;
}

std::shared_ptr<CContentStore::COpened> CContentStore::open(const ContentPiece& piece) {
    const auto opened = std::make_shared<COpened>();
    const CLossScope scope(&opened->losses);
    try {
        if (!isPageDescriptionKind(piece.file.kind))
            openImage(piece, *opened);
        else if (piece.index != 0)
            openPage(piece, *opened);
        else
            openAllPages(piece.file, *opened);
    } catch (const IEDLError& error) {
        // A program without end isn't run again for each page.
        if (isFatal(error) && error.getErrorCode() != errTooMuchWork)
            throw;
        // A program that paints nothing is no error, unless one of its pages is wanted.
        if (error.getErrorCode() != errNoPages || piece.index != 0)
            opened->error = std::current_exception();
    }
    return opened;
}

shared_ptr<IRAInputStream> CContentStore::openFile(const ContentFile& file, COpened& opened) {
    const std::lock_guard lock(m_packageLock);
    const shared_ptr<IRAInputStream> stream = m_package.openFile(file);
    stream->open();
    opened.cost += uint64_t(std::max<int64_t>(stream->getLength(), 0));
    stream->close();
    return stream;
}

shared_ptr<IRAInputStream> CContentStore::openFileAgain(const ContentFile& file, COpened& opened) {
    std::shared_ptr<CUnpacked> unpacked = m_unpacked[file.id].lock();
    if (!unpacked) {
        unpacked = std::make_shared<CUnpacked>();
        const CLossScope scope(&unpacked->losses);
        unpacked->stream = openFile(file, opened);
        checkZipPart(*unpacked->stream);
        m_unpacked[file.id] = unpacked;
    }
    m_lastUnpacked.insert(file.id, unpacked);
    opened.unpacked = unpacked;
    unpacked->losses.repeat();
    return cloneRAInputStream(unpacked->stream, m_root.get());
}

void CContentStore::openImage(const ContentPiece& piece, COpened& opened) {
    if (piece.index < 0 || piece.index - 1 > UINT16_MAX)
        throwError(errIndex);
    const shared_ptr<IInputStream> stream =
        piece.index > 0 ? openFileAgain(piece.file, opened) : openFile(piece.file, opened);
    // Whoever writes a CMYK JPEG file stores its inks inverted, as XPS has it.
    constexpr bool invertedInks = true;
    if (piece.file.kind == ContentKind::tiff) {
        if (piece.index == 0)
            checkZipPart(*stream);
        opened.image = IDOMTIFFImage::create(m_root.get(), stream, uint16_t(std::max(piece.index - 1, 0)));
    } else if (piece.file.kind == ContentKind::jpeg)
        opened.image = IDOMJPEGImage::create(m_root.get(), stream, invertedInks);
    else
        opened.image = IDOMPNGImage::create(m_root.get(), stream);
}

shared_ptr<IDocumentAssembly> CContentStore::openAssembly(const ContentFile& file, COpened& opened) {
    const shared_ptr<IInput> input = IInput::create(m_root, formatOf(file.kind), IProgressMonitor::create(m_abort));
    input->setOnlyDraws(m_onlyDraws);
    if (const shared_ptr<IPSInput> postScript = dynamicCast<IPSInput>(input))
        frameProgram(m_root.get(), *postScript, file.leastPaper);
    return input->open(shared_ptr<IInputStream>(openFile(file, opened)));
}

void CContentStore::openPage(const ContentPiece& piece, COpened& opened) {
    shared_ptr<IDocumentAssembly> assembly = m_assemblies.get(piece.file.id);
    if (!assembly) {
        assembly = openAssembly(piece.file, opened);
        m_assemblies.insert(piece.file.id, assembly);
    }
    const auto index = uint32_t(piece.index) - 1;
    if (piece.index > 0 && assembly->getDocument(0)->pageExists(index))
        return takePage(*assembly, index, opened);
    assembly->throwInputError();
    throwError(errPageNotFound);
}

void CContentStore::openAllPages(const ContentFile& file, COpened& opened) {
    const shared_ptr<IDocumentAssembly> assembly = openAssembly(file, opened);
    try {
        for (uint32_t index = 0; assembly->getDocument(0)->pageExists(index); ++index)
            takePage(*assembly, index, opened);
        assembly->throwInputError();
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
        throwError(errGeneral, error.getFormattedMessage(getDIZErrorMessage(error.getErrorCode())));
    }
}

// Annotations and layers are settled here, since what they need stays behind with the embedded document.
void CContentStore::takePage(IDocumentAssembly& assembly, uint32_t index, COpened& opened) {
    const shared_ptr<IDocument> document = assembly.getDocument(0);
    CAnnotationPrinter annotationPrinter(m_root); // Other threads take pages at the same time.
    const shared_ptr<IPage> page = document->getPage(index);
    const int32_t quarterTurns = countQuarterTurns(page->getRotate());
    shared_ptr<IDOMFixedPage> content = annotationPrinter.takeContent(*document, *page);
    if (const shared_ptr<IOptionalContent> layers = document->getOptionalContent()) {
        const auto fixer = IOptionalContentFixerTransform::create(m_root, m_abort);
        fixer->setOptionalContent(layers);
        fixer->setEvent(IOptionalContentFixerTransform::ePrint);
        fixer->setResolveAlternateImages(true);
        bool changed = false;
        content = dynamicCast<IDOMFixedPage>(fixer->transform(content, changed));
    }
    // A blank page may still hold the groups of its clips.
    const auto mayPaint = [](IDOMNode& node) {
        return node.getNodeType() != eNodeFixedPage && node.getNodeType() != eNodeGroup;
    };
    if (!containsNode(*content, mayPaint))
        return;

    const shared_ptr<IDOMForm> form = IDOMForm::create(m_root.get(), Matrix(), emptyRect);
    while (content->hasChildren())
        form->appendChild(content->extractChild(nullptr));
    // The box is found once, and leaves room for hairlines, which have no width of their own.
    constexpr double margin = 4;
    const Rect bounds = form->getBounds(false, true);
    if (!bounds.isEmpty())
        form->setBoundingBox(
            {bounds.x - margin, bounds.y - margin, bounds.width + 2 * margin, bounds.height + 2 * margin});
    form->markTreeComplete();
    containsNode(*form, [&](IDOMNode&) {
        ++opened.nodes;
        opened.cost += bytesPerNode;
        return false;
    });
    opened.pages.push_back({form, {content->getWidth(), content->getHeight()}, quarterTurns, content->getPageGroup()});
}

} // namespace DrunVexa::ppml
