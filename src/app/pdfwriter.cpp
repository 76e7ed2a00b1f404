/*
 * Writes pages to a PDF file on a separate thread, fed through a bounded queue. One condition
 * variable serves both sides: the thread waits on it for pages, and addPage for room. finish lets
 * the queue drain and joins the thread before it completes the file, while the destructor drops
 * the pages that still wait.
 */
#include "app/pdfwriter.h"

#include "app/messages.h"

#include <stdexcept>

using namespace DIZ;
using namespace DrunVexa;

namespace {

constexpr size_t mostWaitingPages = 60;
constexpr uint64_t mostQueuedBytes = 256 << 20;
constexpr const char* threadFailure = "Writer thread threw an exception";

} // namespace

CAsyncPdfWriter::CAsyncPdfWriter(const shared_ptr<IDrunVexa>& root, const std::string& path) {
    const shared_ptr<IOutput> output = IOutput::create(root, eFormatPDF);
    // The writer would gather pages for the sake of their fonts, and these have none.
    output->setParameter("maxaccumulatedpages", "0");
    // Pages with alpha come as samples, which must stay exact. All others have been compressed already.
    output->setParameter("colorimagecompression", "flate");
    output->setParameter("grayimagecompression", "flate");
    // The pictures have the numbers of the profile that was asked for, also if it is newer than the file's version.
    output->setParameter("overridemaximumiccversionmajor", "4");
    output->setParameter("overridemaximumiccversionminor", "255");
    m_writer = output->openWriter(IDocumentAssembly::create(root), path);
    m_writer->beginDocument(IDocument::create(root));
    // The thread starts last, because it uses the writer at once, and the mutex and queue are
    // declared after m_thread.
    m_thread = std::thread(&CAsyncPdfWriter::run, this);
}

CAsyncPdfWriter::~CAsyncPdfWriter() {
    {
        const std::lock_guard lock(m_mutex);
        m_queue.clear();
    }
    stop();
}

void CAsyncPdfWriter::addPage(const shared_ptr<IPage>& page, uint64_t bytes) {
    std::unique_lock lock(m_mutex);
    // The limits are tested before the new page is counted, so a page of 1 GB still gets in, and
    // the sum can pass the limit by one page.
    m_changed.wait(
        lock, [this] { return m_failed || (m_queue.size() < mostWaitingPages && m_waitingBytes < mostQueuedBytes); });
    if (m_failed)
        throw std::runtime_error(threadFailure);
    m_queue.push_back({page, bytes});
    m_waitingBytes += bytes;
    m_changed.notify_all();
}

void CAsyncPdfWriter::finish() {
    stop();
    // The thread has been joined, so this needs no lock.
    if (m_failed)
        throw std::runtime_error(threadFailure);
    m_writer->endDocument();
    m_writer->finish();
}

void CAsyncPdfWriter::stop() {
    {
        const std::lock_guard lock(m_mutex);
        m_ended = true;
        m_changed.notify_all();
    }
    // After finish the destructor comes here again, and finds nothing to join.
    if (m_thread.joinable())
        m_thread.join();
}

shared_ptr<IPage> CAsyncPdfWriter::takePage() {
    std::unique_lock lock(m_mutex);
    // The end doesn't discard pages: those still queued are handed out first, and null follows
    // once the queue is empty.
    m_changed.wait(lock, [this] { return m_ended || !m_queue.empty(); });
    if (m_queue.empty())
        return nullptr;
    const CWaitingPage next = std::move(m_queue.front());
    m_queue.pop_front();
    m_waitingBytes -= next.bytes;
    m_changed.notify_all();
    return next.page;
}

void CAsyncPdfWriter::run() {
    try {
        while (const shared_ptr<IPage> page = takePage())
            m_writer->writePage(page);
    } catch (...) {
        std::string message = describeException();
        constexpr std::string_view thrown = " thrown: ";
        if (const size_t at = message.find(thrown); at != message.npos)
            message.replace(at, thrown.size(), " thrown in thread: ");
        printMessage(message);
        const std::lock_guard lock(m_mutex);
        // This also wakes an addPage that waits for room, which nobody would make any more.
        m_failed = true;
        m_changed.notify_all();
    }
}
