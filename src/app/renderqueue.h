// Bands travel from the main thread through a queue to the render threads, and from there as pixels to the encoders of
// their pages.
#pragma once

#include "drunvexa/drunrender.h"

#include "dom/nodes/domnode.h"
#include "common/libpack/packedrows.h"
#include "controller/losses.h"
#include "controller/streams/filestream.h"

#include <array>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

class CEncoder;

// This holds the pixels of a band: a plane for each colour component, then one for alpha when it is drawn, then one for
// each spot ink. A render thread keeps one buffer for all its bands, since fresh memory costs more than drawing into
// it.
class CRenderedBuffer {
public:
    void resize(uint32_t width, uint32_t rows, uint32_t planes, uint32_t spotPlanes);

    uint8_t* plane(uint32_t index) { return m_data.get() + size_t(m_rows.width) * m_rows.rows * index; }
    const DIZ::CPlanarRows& getRows() const { return m_rows; } // The spot inks are left out.

private:
    DIZ::CPlanarRows m_rows;
    std::unique_ptr<uint8_t[]> m_data;
    size_t m_capacity = 0;
};

// Answers the height that was asked for, or a lower one where a page is so wide that each thread's band would take
// gigabytes.
uint32_t limitBandHeight(uint32_t rows, uint32_t width);

struct CBandJob {
    DIZ::shared_ptr<DIZ::IDOMNode> page;
    DIZ::CRenderParameters parameters; // They describe the whole page, and name the band's rows.
    std::shared_ptr<CEncoder> encoder;
    std::shared_ptr<DIZ::CLossReport> losses;       // All bands of a page share one report.
    DIZ::shared_ptr<DIZ::IFileReadState> readState; // of the source; null if that is no file
    // For an overprint preview, these are the CMYK colours of parameters.retainedSpots.
    std::vector<std::array<float, 4>> spotColors;
};

// Prints a spot ink over the process inks of a band. Values are amounts of ink, 255 for all of it.
void overprintSpot(CRenderedBuffer& buffer, uint32_t spotPlane, const std::array<float, 4>& color);

// Jobs leave the queue in the order in which they came. A full queue holds the main thread back.
class CRenderQueue {
public:
    void push(CBandJob job);
    // Waits for a job. The result is false when the queue is closed and empty.
    bool pop(CBandJob& job);
    // Call this after the last push.
    void close();

private:
    static constexpr size_t capacity = 128;

    std::mutex m_mutex; // It guards the members below.
    std::condition_variable m_jobAdded, m_slotFreed;
    std::deque<CBandJob> m_jobs;
    bool m_closed = false;
};

// Each of these threads renders bands with a renderer of its own until the queue is closed. A band that can't be
// rendered fails only its own page.
class CRenderThreads {
public:
    // One thread starts at once, the others when there is work for them.
    CRenderThreads(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, uint32_t mostThreads);
    ~CRenderThreads(); // It closes the queue and waits for the threads.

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
