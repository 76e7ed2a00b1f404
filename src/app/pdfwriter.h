// Writes pages into one PDF file on a thread of its own, while later ones are being rendered.
#pragma once

#include "drunvexa/output.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

class CAsyncPdfWriter {
public:
    CAsyncPdfWriter(const DIZ::shared_ptr<DrunVexa::IDrunVexa>& root, const std::string& path);
    // Without finish no file is left.
    ~CAsyncPdfWriter();

    // Pages are written in the order of the calls. Waits while too many of them, or of their bytes, wait to be written.
    // Like finish it throws when the thread has failed, which has told why.
    void addPage(const DIZ::shared_ptr<DrunVexa::IPage>& page, uint64_t bytes);
    void finish();

private:
    struct CWaitingPage {
        DIZ::shared_ptr<DrunVexa::IPage> page;
        uint64_t bytes;
    };

    void run();
    DIZ::shared_ptr<DrunVexa::IPage> takePage(); // null: no more will come
    void stop();

    DIZ::shared_ptr<DrunVexa::IOutputWriter> m_writer; // the thread's, while that runs
    std::thread m_thread;

    std::mutex m_mutex; // guards what follows
    std::condition_variable m_changed;
    std::deque<CWaitingPage> m_queue;
    uint64_t m_waitingBytes = 0;
    bool m_ended = false, m_failed = false;
};
