// Work that an instance hands to other threads: strips of images, rows of planes.
//
// An instance's interpreter runs on one thread. It may keep a number of slots busy, each with one piece of work on a
// thread of the platform's pool. Work that must come out in order passes through a sequence_gate.
#pragma once

#include "rip/kernel/engine.h"

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

namespace rip {

// What rip_init was given, with the counts made good: 1 to 16, and at most twice the number of processors.
const rip_start_record& rip_thread_settings();
rip_status rip_thread_settings_set(const rip_start_record& record, int processors);

struct thread_record {
    uint32_t owner = 0;        // the thread that drives the instance
    bool asynchronous = false; // images may use the slots now
    int slots = 1;

    std::mutex lock;
    std::condition_variable changed;
    uint32_t busy = 0; // bit i: slot i; under the lock
};

rip_status rip_thread_record_new(rip_context* ctx);
void rip_thread_record_destroy(rip_context* ctx); // waits for all slots

// Starts the routine on another thread; the slot is busy until it returns. False when no thread can be had: nothing
// runs.
bool rip_worker_queue(rip_context* ctx, int slot, void (*routine)(void*), void* data);
// A free slot, once there is one.
int rip_worker_free_slot(rip_context* ctx);
void rip_wait_workers(rip_context* ctx); // until none is busy

// Lets calls through by their numbers, 0 first, whatever threads they come from. After the first error the others are
// not made any more, and everybody gets that error.
class sequence_gate {
public:
    rip_status pass(uint32_t number, const std::function<rip_status()>& call);
    void reset(); // nobody waits

private:
    std::mutex m_lock;
    std::condition_variable m_changed;
    uint32_t m_next = 0;
    rip_status m_error = rip_status::ok;
};

} // namespace rip
