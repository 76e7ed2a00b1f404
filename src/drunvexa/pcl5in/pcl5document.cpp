/*
 * Finds the pages of a job on demand and draws those that are fetched. pageExists runs the scanner
 * just as far as it must and records the metadata of each page; getPage then draws the page,
 * finishes it and applies that metadata. Callers have to ask pageExists before they fetch a page
 * or its metadata, since m_pages is indexed without a check.
 */
#include "drunvexa/pcl5in/pcl5document.h"

#include "drunvexa/doclevelmetadata.h"
#include "drunvexa/pcl5in/type3scaler.h"
#include "drunvexa/printjob/tickets.h"
#include "transforms/colour/colourconverter.h"

#include "controller/losses.h"
#include "dom/nodes/dompage.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

CPcl5Document::CPcl5Document(CPcl5Job job, const shared_ptr<IProgressMonitor>& monitor,
                             const CPrintJobSettings& settings, const CPcl5Options& options)
    : m_job(std::move(job)), m_monitor(monitor), m_settings(settings), m_options(options),
      m_metadata(makeJobDocumentMetadata(m_job.root, *settings.pjlParser)),
      m_scanner(std::make_unique<CPcl5Interpreter>(m_job)) {
    m_scanner->setFirstDrawnPage(CPcl5Interpreter::noPage);
}

CPcl5Document::~CPcl5Document() = default;

void CPcl5Document::scanNextPage() {
    CLossReport losses; // Those of a page are told when it is drawn.
    const auto parse = [&] {
        const CLossScope scope(&losses);
        return m_scanner->parseNextPage();
    };
    if (const std::optional<CParsedPage> page = parse()) {
        m_pages.push_back({page->metadata});
        if (m_monitor && m_monitor->getProgressTick())
            m_monitor->getProgressTick()->tick();
        return;
    }
    losses.repeat(); // What was lost behind the last page may be why there isn't another.
    // The scanner leaves its member first, so pageExists doesn't run it again even if throwRefusal
    // throws. That call comes last, when the end position, the permanent resources and the place
    // in the stream are already set for the next job.
    const std::unique_ptr<CPcl5Interpreter> scanner = std::move(m_scanner);
    m_endPosition = scanner->getEndPosition();
    m_options.resourceStore->set(scanner->getPermanentResources());
    m_job.data->leaveStreamAt(*m_endPosition);
    scanner->throwRefusal();
}

bool CPcl5Document::pageExists(uint32_t page) {
    while (page >= m_pages.size() && m_scanner)
        scanNextPage();
    return page < m_pages.size();
}

CParsedPage CPcl5Document::drawPage(uint32_t page) {
    // An interpreter that fails here isn't used again.
    std::unique_ptr<CPcl5Interpreter> painter = std::move(m_painter);
    // An interpreter only goes forward. If page 3 is next, a call for 4 runs through 3 and draws
    // 4, but a call for 2 needs a new start at page 0.
    if (!painter || painter->getNextPageIndex() > page)
        painter = std::make_unique<CPcl5Interpreter>(m_job);
    painter->setFirstDrawnPage(page);
    std::optional<CParsedPage> parsed;
    while (painter->getNextPageIndex() <= page) {
        // Losses of pages that are only passed over are dropped. Those of the wanted page go to
        // the caller's report.
        const CLossScope scope(painter->getNextPageIndex() == page ? CLossScope::getCurrent() : nullptr);
        parsed = painter->parseNextPage();
        if (!parsed)
            throwError(errPCL5, "Logic error - expected page is missing", painter->getEndPosition());
    }
    // While the scanner still runs, more pages may follow, so the painter is kept.
    if (m_scanner || page + 1 < m_pages.size())
        m_painter = std::move(painter);
    return *parsed;
}

shared_ptr<IDOMFixedPage> CPcl5Document::finishPage(const CParsedPage& page) {
    shared_ptr<IDOMFixedPage> content = page.content;
    bool changed = false;
    if (page.isMonochrome) {
        const shared_ptr<IColorConverterTransform> converter =
            IColorConverterTransform::create(m_job.root, m_job.config.abort);
        converter->setTargetColorSpace(IDOMColorSpaceDeviceGray::create(m_job.root.get()));
        content = dynamicCast<IDOMFixedPage>(converter->transform(content, changed));
    }
    content = flattenRops(m_job.root, m_monitor, m_settings, content);
    // One scaler serves all pages until releaseFonts drops it.
    if (!m_type3Scaler)
        m_type3Scaler = createType3Scaler(m_job.root, m_job.config.abort);
    return dynamicCast<IDOMFixedPage>(m_type3Scaler->transform(content, changed));
}

shared_ptr<IDOMFixedPage> CPcl5Document::getPage(uint32_t page) {
    if (m_options.discardFetchedPages && m_pages[page].wasFetched)
        throwError(errPCL5, "Attempted to request a page which has been discarded",
                   m_endPosition.value_or(m_job.start));
    const shared_ptr<IDOMFixedPage> content = finishPage(drawPage(page));
    applyPageMetadata(m_job.root, *m_pages[page].metadata, *content);
    // This is set only after success, so a page that failed can be asked for again even when
    // fetched pages are discarded.
    m_pages[page].wasFetched = true;
    return content;
}

void CPcl5Document::releaseFonts() {
    // The next getPage makes both anew, and its interpreter reads the job from the start again.
    m_painter = nullptr;
    m_type3Scaler = nullptr;
}

shared_ptr<CPageLevelMetadata> CPcl5Document::getPageMetadata(uint32_t page) { return m_pages[page].metadata; }
shared_ptr<CDocumentLevelMetadata> CPcl5Document::getMetadata() { return m_metadata; }

} // namespace DrunVexa::pcl5
