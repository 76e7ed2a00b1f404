/*
 * Finds the pages of a session by parsing it in order, and builds a found page by parsing it again
 * from its bookmark. Each scan step starts from the bookmark that the step before it left, so the
 * session state and the font sequence carry on. A replay leaves the scan's progress alone, but
 * both use the same font store. Pages are looked up without a range check, so pageExists() must
 * have returned true for a page before it is asked for.
 */
#include "drunvexa/pclxlin/pxldocument.h"

#include "drunvexa/printjob/ropgroup.h"
#include "drunvexa/printjob/tickets.h"

#include "dom/nodes/dompage.h"

using namespace DIZ;

namespace DrunVexa {

CPxlDocument::CPxlDocument(const CPxlJob& job, int64_t position)
    : m_job(job), m_metadata(makeJobDocumentMetadata(job.root, *job.settings.pjlParser)), m_fonts(job.root) {
    m_job.media = readJobMediaSettings(*job.settings.pjlParser);
    m_scanned.position = position;
    m_scanned.session.media = m_job.media;
}

bool CPxlDocument::pageExists(uint32_t page) {
    while (page >= m_pages.size() && !m_complete)
        scanNextPage();
    return page < m_pages.size();
}

void CPxlDocument::scanNextPage() {
    // The step that met the cut has still listed its page if there was one, so the error is thrown
    // only when a further page is wanted.
    if (m_cutOffError)
        std::rethrow_exception(m_cutOffError);
    CPxlParser parser(m_job, m_fonts, m_scanned, ePxlPass::scan);
    if (parser.runPage() && parser.session.media.copies != 0) {
        // A page with the same media settings as the last listed one gets its metadata from that
        // page's.
        const bool isLikeLast = !m_pages.empty() && parser.session.media == m_lastMedia;
        m_lastMedia = parser.session.media;
        m_pages.push_back({parser.getPageStart(), isLikeLast
                                                      ? makeMetadataOfNextPage(m_job.root, *m_pages.back().metadata)
                                                      : buildPageMetadata(m_job.root, m_lastMedia)});
    }
    m_scanned = parser.getBookmark();
    m_complete = parser.isSessionEnded();
    m_cutOffError = parser.getCutOffError();
}

shared_ptr<IDOMFixedPage> CPxlDocument::getPage(uint32_t page) {
    CPxlParser parser(m_job, m_fonts, m_pages[page].start, ePxlPass::replay);
    if (!parser.runPage())
        throwError(errUndefined);
    if (parser.getCutOffError())
        reportLoss(lossOfPageEnd);
    // The number that the page ended with decides which fonts are finished with and which stay in
    // use for further pages.
    m_fonts.completeAllFonts(parser.session.fontSequence);
    const shared_ptr<IDOMFixedPage> content =
        flattenRops(m_job.root, m_job.monitor, m_job.settings, parser.target.getPage());
    applyPageMetadata(m_job.root, *m_pages[page].metadata, *content);
    return content;
}

} // namespace DrunVexa
