/*
 * Pages are made on demand: a request runs the job only while it hasn't ended and the device has
 * no finished page waiting. An error is kept and thrown once the pages finished before it have
 * been handed out, so a bad command doesn't cost the pages in front of it.
 */
#include "drunvexa/pcl5in/pcl5interpreter.h"

#include "drunvexa/drunvexa.h"
#include "drunvexa/pagelevelmetadata.h"
#include "drunvexa/pcl5in/dispatch.h"

#include "dom/nodes/dompage.h"

using namespace DIZ;

namespace DrunVexa::pcl5 {

CPcl5Interpreter::CPcl5Interpreter(const CPcl5Job& job)
    : m_context(job.root, CJobReader(job.data, job.start), job.config, job.resources) {}

// The context isn't used again after an error, so the handlers needn't leave it in order.
void CPcl5Interpreter::run() {
    // An exception skips the assignment below and so leaves the job ended: no later request
    // resumes it.
    m_ended = true;
    m_context.budget = {};
    try {
        m_ended = pcl5_run_to_page(m_context) == eRunResult::jobEnded;
    } catch (CEDLError& error) {
        if (error.getErrorCode() == errPCL5)
            error.setParameter(1, m_context.jobReader.tell());
        m_error = std::current_exception();
    } catch (...) {
        m_error = std::current_exception();
    }
}

std::optional<CParsedPage> CPcl5Interpreter::parseNextPage() {
    if (!m_ended && !m_context.device.hasCompletedPages())
        run();
    if (!m_context.device.hasCompletedPages()) {
        if (m_error)
            std::rethrow_exception(m_error);
        return std::nullopt;
    }
    CParsedPage page = m_context.device.takeCompletedPage();
    if (page.content)
        m_context.fonts.completeDOMFonts();
    ++m_nextPageIndex;
    return page;
}

} // namespace DrunVexa::pcl5
