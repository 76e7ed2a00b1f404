// The PDF writer puts pages into one file on a thread of its own, while later pages are being rendered.
#pragma once

#include "drunvexa/output.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

class CAsyncPdfWriter {
public:
    CAsyncPdfWriter(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, const std::string& path);
    // A writer that is destroyed before finish leaves no file.
    ~CAsyncPdfWriter();

    // Queues a page; pages are written in the order of the calls. The call waits while too many pages or bytes are
    // queued. Like finish, it throws when the writer's thread has failed, which has already printed the reason.
    void addPage(const DIZ::shared_ptr<DrunVexa::IPage>& page, uint64_t bytes);
    void finish();

private:
    struct CWaitingPage {
        DIZ::shared_ptr<DrunVexa::IPage> page;
        uint64_t bytes;
    };

    void run();
    DIZ::shared_ptr<DrunVexa::IPage> takePage(); // It returns null when no more pages will come.
    void stop();

    DIZ::shared_ptr<DrunVexa::IOutputWriter> m_writer; // Only the thread uses it while that runs.
    std::thread m_thread;

    std::mutex m_mutex; // It guards the members below.
    std::condition_variable m_changed;
    std::deque<CWaitingPage> m_queue;
    uint64_t m_waitingBytes = 0;
    bool m_ended = false, m_failed = false;
};
