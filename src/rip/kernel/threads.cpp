#include "rip/kernel/threads.h"

#include "platform/thread.h"
#include "rip/kernel/context.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <bit>

namespace rip {

static constexpr int most_threads = 16;
static rip_start_record settings;

const rip_start_record& rip_thread_settings() { return settings; }

rip_status rip_thread_settings_set(const rip_start_record& record, int processors) {
    // Interpreters that share one VM were never finished: nothing can start their threads.
    if (record.shared_vm)
        return rip_status::unregistered;
    int usual = std::min(processors, most_threads);
    auto count = [&](int request) {
        return request >= 1 && request <= std::min(most_threads, 2 * processors) ? request : usual;
    };
    settings = record;
    settings.slot_count = record.slot_count < 0 ? 1 : count(record.slot_count);
    settings.instance_count = record.serial_instances ? 1 : count(record.instance_count);
    return rip_status::ok;
}

rip_status rip_thread_record_new(rip_context* ctx) {
    ctx->threads = new (std::nothrow) thread_record;
    if (!ctx->threads)
        return rip_status::VMerror;
    ctx->threads->slots = std::clamp(settings.slot_count, 1, most_threads);
    ctx->threads->owner = platform::current_thread_id();
    return rip_status::ok;
}

void rip_thread_record_destroy(rip_context* ctx) {
    if (!ctx->threads)
        return;
    rip_wait_workers(ctx);
    delete std::exchange(ctx->threads, nullptr);
}

// ----- slots

namespace {
struct work_item {
    thread_record* threads;
    int slot;
    void (*routine)(void*);
    void* data;
};
} // namespace

static void slot_done(thread_record* threads, int slot) {
    // Told under the lock: once it is free, the record may go.
    std::lock_guard guard(threads->lock);
    threads->busy &= ~(1U << slot);
    threads->changed.notify_all();
}

static void work_run(void* argument) {
    std::unique_ptr<work_item> item(static_cast<work_item*>(argument));
    item->routine(item->data);
    slot_done(item->threads, item->slot);
}

bool rip_worker_queue(rip_context* ctx, int slot, void (*routine)(void*), void* data) {
    thread_record* threads = ctx->threads;
    auto* item = new (std::nothrow) work_item{threads, slot, routine, data};
    if (!item)
        return false;
    mem_share(ctx, true); // until rip_wait_workers
    {
        std::lock_guard guard(threads->lock);
        threads->busy |= 1U << slot;
    }
    if (platform::queue_work(work_run, item))
        return true;
    delete item;
    slot_done(threads, slot);
    return false;
}

int rip_worker_free_slot(rip_context* ctx) {
    thread_record* threads = ctx->threads;
    uint32_t all = (1U << threads->slots) - 1;
    std::unique_lock guard(threads->lock);
    threads->changed.wait(guard, [&] { return (threads->busy & all) != all; });
    return std::countr_one(threads->busy);
}

void rip_wait_workers(rip_context* ctx) {
    thread_record* threads = ctx->threads;
    std::unique_lock guard(threads->lock);
    threads->changed.wait(guard, [&] { return threads->busy == 0; });
    if (ctx->mem)
        mem_share(ctx, false);
}

// ----- order

rip_status sequence_gate::pass(uint32_t number, const std::function<rip_status()>& call) {
    std::unique_lock guard(m_lock);
    m_changed.wait(guard, [&] { return m_next == number || failed(m_error); });
    if (failed(m_error))
        return m_error;
    guard.unlock(); // the others wait for m_next
    rip_status status = call();
    guard.lock();
    if (failed(status))
        m_error = status;
    ++m_next;
    m_changed.notify_all();
    return status;
}

void sequence_gate::reset() {
    std::lock_guard guard(m_lock);
    m_next = 0;
    m_error = rip_status::ok;
}

} // namespace rip
