/*
 * Renders the bands of pages on several threads and hands the pixels to each page's encoder. Jobs
 * pass through a bounded queue; a thread takes one, draws it into a buffer that it keeps, prints
 * spot inks over the process inks and pushes the rows to the encoder. A failure is recorded in the
 * encoder, which makes the threads skip that page's remaining bands while other pages go on.
 * Closing the queue lets the threads finish the waiting jobs before they end.
 */
#include "app/renderqueue.h"

#include "app/encoder.h"
#include "app/messages.h"

#include "controller/edlerror.h"
#include "controller/streams/tempstore.h"
#include "dom/paint/domcolorspace.h"
#include "platform/memory.h"

using namespace DIZ;
using namespace DrunVexa;

void CRenderedBuffer::resize(uint32_t width, uint32_t rows, uint32_t planes, uint32_t spotPlanes) {
    size_t size = 0;
    // An overflowing product would give a block too small for the planes, so it is reported as a
    // failed allocation.
    if (__builtin_mul_overflow(size_t(width) * rows, planes + spotPlanes, &size) || size > PTRDIFF_MAX)
        throw std::bad_alloc();
    if (size > m_capacity) {
        // The old block goes first, so that the two never take up memory together. The capacity is
        // cleared in case the allocation throws; otherwise the next call would count on a block
        // that is gone.
        m_data.reset();
        m_capacity = 0;
        m_data = std::make_unique_for_overwrite<uint8_t[]>(size);
        platform::prefer_large_pages(m_data.get(), size);
        m_capacity = size;
    }
    m_rows = {m_data.get(), width, rows, planes};
}

uint32_t limitBandHeight(uint32_t rows, uint32_t width) {
    // Each thread holds a band, and drawing and packing it take as much again, or as some rows. Low bands cost time, so
    // plots keep theirs.
    constexpr uint32_t widestPlot = 1 << 15, fewestOtherRows = 32;
    constexpr uint64_t mostPixels = 1 << 25;
    // At a width of 40000, 512 rows count as 1024 * 40000 = 40960000 pixels, which is above the
    // limit of 33554432. 256 rows give 20480000, so the height becomes 256.
    while (width > widestPlot && (uint64_t{rows} + std::max(rows, fewestOtherRows)) * width > mostPixels && rows > 1)
        rows /= 2;
    return rows;
}

void overprintSpot(CRenderedBuffer& buffer, uint32_t spotPlane, const std::array<float, 4>& color) {
    const uint8_t* spot = buffer.plane(spotPlane);
    const size_t count = size_t(buffer.getRows().width) * buffer.getRows().rows;
    for (uint32_t component = 0; component < 4; ++component) {
        // With no share of this component the formula would give back the old values, so the plane
        // is skipped.
        if (color[component] == 0)
            continue;
        uint8_t* process = buffer.plane(component);
        const float scale = color[component] / 255;
        for (size_t i = 0; i < count; ++i) {
            // Each ink lets through what it doesn't cover.
            const float left = (1 - float(spot[i]) * scale) * float(255 - process[i]);
            // With process 55, full spot ink and a share of 0.5, left is 0.5 * 200 = 100, and the
            // result is 155. Adding 0.5 makes the cast round instead of cut.
            process[i] = uint8_t(255 - left + 0.5f);
        }
    }
}

void CRenderQueue::push(CBandJob job) {
    std::unique_lock lock(m_mutex);
    // The wait gives up the mutex while it sleeps, so that pop can take a job and free a slot.
    m_slotFreed.wait(lock, [this] { return m_jobs.size() < capacity; });
    m_jobs.push_back(std::move(job));
    m_jobAdded.notify_one();
}

bool CRenderQueue::pop(CBandJob& job) {
    std::unique_lock lock(m_mutex);
    m_jobAdded.wait(lock, [this] { return !m_jobs.empty() || m_closed; });
    // After the wait, an empty queue means that it is closed. Jobs pushed before the closing are
    // still handed out.
    if (m_jobs.empty())
        return false;
    job = std::move(m_jobs.front());
    m_jobs.pop_front();
    m_slotFreed.notify_one();
    return true;
}

void CRenderQueue::close() {
    std::lock_guard lock(m_mutex);
    m_closed = true;
    // Each waiting thread has to wake and see the end. One left asleep would block the join in the
    // destructor of CRenderThreads.
    m_jobAdded.notify_all();
}

CRenderThreads::CRenderThreads(const shared_ptr<IDrunVexa>& root, uint32_t mostThreads)
    : m_root(root), m_mostThreads(std::min(mostThreads, platform::threads_with_room())) {
    m_threads.emplace_back(&CRenderThreads::run, this);
}

void CRenderThreads::expectBands(uint64_t count) {
    // The total only grows. With a limit of 8, a first page of 3 bands brings the threads to 3,
    // and a second of 10 makes the total 13 and the threads 8.
    m_expectedBands += count;
    try {
        while (m_threads.size() < std::min<uint64_t>(m_expectedBands, m_mostThreads))
            m_threads.emplace_back(&CRenderThreads::run, this);
    } catch (const std::system_error&) {
        // Lowering the limit also keeps later announcements from trying again to start threads.
        m_mostThreads = uint32_t(m_threads.size()); // Fewer threads do as well.
    }
}

CRenderThreads::~CRenderThreads() {
    // This must come before the joins, since the threads leave their loop only once the queue is
    // closed and empty.
    m_queue.close();
    for (std::thread& thread : m_threads)
        thread.join();
}

void CRenderThreads::renderBand(IDrunRenderer& renderer, const CBandJob& job, CRenderedBuffer& buffer) {
    const CRenderParameters& parameters = job.parameters;
    // The flag for alpha counts as 0 or 1. CMYK without alpha and with two spot inks makes 4 + 2 =
    // 6 planes, with the spots at 4 and 5.
    const uint32_t planes = parameters.colorSpace->getNumComponents() + parameters.alpha;
    const uint32_t spots = uint32_t(job.spotColors.size());
    buffer.resize(parameters.width, parameters.bandRows, planes, spots);
    std::vector<CFrameBufferInfo> frameBuffers(planes + spots);
    for (uint32_t i = 0; i < planes + spots; ++i) {
        frameBuffers[i].buffer = buffer.plane(i);
        frameBuffers[i].rowStride = int32_t(parameters.width);
    }
    renderer.renderToFrameBuffers(job.page, parameters, frameBuffers);
    throwIfReadFailed(job.readState); // The band may lack what the file has.
    for (uint32_t i = 0; i < spots; ++i)
        overprintSpot(buffer, planes + i, job.spotColors[i]);
    // The rows point into the thread's buffer, which the next band draws over.
    job.encoder->pushBuffer(parameters.firstRow, buffer.getRows());
}

void CRenderThreads::run() {
    platform::prefer_large_heap_pages();
    shared_ptr<IDrunRenderer> renderer;
    try {
        renderer = IDrunRenderer::create(m_root);
        renderer->prepare();
    } catch (...) {
        renderer.reset(); // The first band tries again, and tells what is wrong.
    }
    CRenderedBuffer buffer;
    CBandJob job;
    while (m_queue.pop(job)) {
        // The other bands of a failed page aren't worth the time.
        if (!job.encoder->hasFailed()) {
            // An exception that left the thread's function would end the program, so both kinds
            // are caught here and turned into a failure of the page.
            try {
                const CLossScope scope(job.losses.get());
                if (!renderer)
                    renderer = IDrunRenderer::create(m_root);
                renderBand(*renderer, job, buffer);
            } catch (const IEDLError&) {
                job.encoder->fail({"Exception IError in thread", describePageFailure(*m_root->getTempStore())});
                renderer.reset(); // its engine may be in any state
            } catch (...) {
                job.encoder->fail({"Exception std::exception in thread", describePageFailure(*m_root->getTempStore())});
                renderer.reset();
            }
        }
        job = CBandJob(); // the page goes with its last band, not with the next job
    }
}
