// Bands of pages on their way from the main thread to the render threads, and as pixels to the pages' encoders.
#pragma once

#include "drunvexa/drunrender.h"

#include "dom/nodes/domnode.h"
#include "common/libpack/packedrows.h"
#include "controller/losses.h"

#include <array>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

class CEncoder;

// The pixels of a band: a plane for each colour component, then alpha when it is drawn. Spot inks lie behind them. A
// render thread keeps one for all its bands, since fresh memory costs more than drawing into it.
class CRenderedBuffer {
public:
    void resize(uint32_t width, uint32_t rows, uint32_t planes, uint32_t spotPlanes);

    uint8_t* plane(uint32_t index) { return m_data.get() + size_t(m_rows.width) * m_rows.rows * index; }
    const DIZ::CPlanarRows& getRows() const { return m_rows; } // without the spot inks

private:
    DIZ::CPlanarRows m_rows;
    std::unique_ptr<uint8_t[]> m_data;
    size_t m_capacity = 0;
};

struct CBandJob {
    DIZ::shared_ptr<DIZ::IDOMNode> page;
    DIZ::CRenderParameters parameters; // of the whole page, with the band's rows
    std::shared_ptr<CEncoder> encoder;
    std::shared_ptr<DIZ::CLossReport> losses; // of the page
    // For overprint preview: the CMYK colours of parameters.retainedSpots.
    std::vector<std::array<float, 4>> spotColors;
};

// Prints a spot ink over the process inks of a band. Values are amounts of ink, 255 for all of it.
void overprintSpot(CRenderedBuffer& buffer, uint32_t spotPlane, const std::array<float, 4>& color);

// First in, first out. Holds the main thread back when it runs too far ahead.
class CRenderQueue {
public:
    void push(CBandJob job);
    // Waits for a job; false when there will be none.
    bool pop(CBandJob& job);
    // After the last push.
    void close();

private:
    static constexpr size_t capacity = 128;

    std::mutex m_mutex; // guards what follows
    std::condition_variable m_jobAdded, m_slotFreed;
    std::deque<CBandJob> m_jobs;
    bool m_closed = false;
};

// Each renders bands with a renderer of its own until the queue is closed. A band that can't be rendered fails its page
// alone.
class CRenderThreads {
public:
    // One thread starts at once, the others when there is work for them.
    CRenderThreads(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, uint32_t mostThreads);
    ~CRenderThreads(); // closes the queue and waits

    // Announces bands, so that their threads can start their engines while the page is still being read.
    void expectBands(uint64_t count);
    void push(CBandJob job) { m_queue.push(std::move(job)); }

private:
    void run();
    static void renderBand(DrunVexa::IDrunRenderer& renderer, const CBandJob& job, CRenderedBuffer& buffer);

    DIZ::shared_ptr<DrunVexa::IDrunVexa> m_root;
    uint32_t m_mostThreads;
    uint64_t m_expectedBands = 0;
    CRenderQueue m_queue;
    std::vector<std::thread> m_threads;
};
