#include "platform/memory.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>

namespace platform {
namespace {

// The C library gives each further thread a heap of this size, at an address that is a multiple of it.
constexpr uintptr_t thread_heap_size = 64 << 20;
// MADV_COLLAPSE, which older headers lack. Older kernels refuse it, and nothing is lost but time.
constexpr int make_large_page_now = 25;

} // namespace

size_t page_size() {
    static const auto size = static_cast<size_t>(sysconf(_SC_PAGESIZE));
    return size;
}

uint64_t physical_memory() { return uint64_t(sysconf(_SC_PHYS_PAGES)) * page_size(); }

uint64_t address_space_limit() {
    rlimit limit{};
    return getrlimit(RLIMIT_AS, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY ? limit.rlim_cur : UINT64_MAX;
}

uint32_t threads_with_room() {
    const uint64_t limit = address_space_limit();
    if (limit == UINT64_MAX)
        return UINT32_MAX;
    // Engines reserve a share of the addresses, so a high limit has no room for ever more of them.
    constexpr uint64_t shared = 384 << 20, least_per_thread = 256 << 20;
    const uint64_t per_thread = std::max(limit / 16, least_per_thread);
    return uint32_t(std::max((std::max(limit, shared) - shared) / per_thread, uint64_t(1)));
}

bool memory_is_short() {
    constexpr size_t much = 64 << 20;
    void* const pages = mmap(nullptr, much, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (pages == MAP_FAILED)
        return true;
    munmap(pages, much);
    return false;
}

bool refused_for_shortage() {
    // Without a limit, the system only refuses what it could never give.
    return address_space_limit() != UINT64_MAX || memory_is_short();
}

void* reserve_memory(size_t size) {
    void* start = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return start == MAP_FAILED ? nullptr : start;
}

bool commit_memory(void* start, size_t size) { return mprotect(start, size, PROT_READ | PROT_WRITE) == 0; }

void release_memory(void* start, size_t size) { munmap(start, size); }

bool return_pages(void* start, size_t size) { return size == 0 || madvise(start, size, MADV_DONTNEED) == 0; }

void clear_committed_memory(void* start, size_t size) {
    constexpr size_t very_long = 16 * large_page_size;
    auto* bytes = static_cast<uint8_t*>(start);
    if (size >= very_long) {
        const size_t head = -reinterpret_cast<uintptr_t>(start) % large_page_size;
        const size_t pages = (size - head) / large_page_size * large_page_size;
        if (madvise(bytes + head, pages, MADV_DONTNEED) == 0) {
            memset(bytes, 0, head);
            memset(bytes + head + pages, 0, size - head - pages);
            return;
        }
    }
    memset(bytes, 0, size);
}

void prefer_large_pages(void* start, size_t size) {
    const auto first = (reinterpret_cast<uintptr_t>(start) + large_page_size - 1) & ~(large_page_size - 1);
    const auto end = (reinterpret_cast<uintptr_t>(start) + size) & ~(large_page_size - 1);
    if (first < end)
        madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

void* allocate_untouched_zeros(size_t size) {
    const size_t pages = (size + page_size() - 1) / page_size() * page_size();
    void* const start = pages < size ? nullptr : std::aligned_alloc(page_size(), pages);
    if (start && madvise(start, pages, MADV_DONTNEED) != 0)
        memset(start, 0, pages);
    return start;
}

// The end of what has large pages in the main heap, or 0 in a program that doesn't ask for them.
static std::atomic<uintptr_t> large_pages_end;

// Where the heap lies that the thread allocated in when it last asked for large pages there, or 0.
static thread_local uintptr_t thread_heap;

void follow_heap_growth() {
    if (thread_heap != 0) {
        prefer_large_heap_pages(); // A full heap is followed by another one.
        return;
    }
    uintptr_t known = large_pages_end.load(std::memory_order_relaxed);
    const auto end = reinterpret_cast<uintptr_t>(sbrk(0)) & ~(large_page_size - 1);
    if (known == 0 || known == end || !large_pages_end.compare_exchange_strong(known, end))
        return;
    if (known < end) // Otherwise the heap has shrunk.
        prefer_large_pages(reinterpret_cast<void*>(known), end - known);
}

void keep_heap_memory() {
    mallopt(M_TOP_PAD, thread_heap_size);
    mallopt(M_MMAP_THRESHOLD, 8 << 20);
    mallopt(M_TRIM_THRESHOLD, 32 << 20);
    // Each thread would reserve a heap's addresses, also those that do little. Where they are short, threads share
    // heaps.
    if (const uint32_t most = threads_with_room(); most < UINT32_MAX)
        mallopt(M_ARENA_MAX, int(most));
    void* const block = std::malloc(1 << 20); // A block of this size makes the main heap grow by a step.
    const auto inside = reinterpret_cast<uintptr_t>(block), end = reinterpret_cast<uintptr_t>(sbrk(0));
    if (block && inside < end) {
        prefer_large_pages(block, end - inside);
        large_pages_end = end & ~(large_page_size - 1);
    }
    std::free(block);
    // The heap begins in the middle of a large page, of which it only gets small ones, each at the price of a fault.
    // This block fills that part, and is never touched. Unless something knows it, the compiler may leave it out.
    [[maybe_unused]] static void* volatile filler;
    if (const size_t rest = -inside % large_page_size; block && inside < end && rest)
        filler = std::malloc(rest);
}

void prefer_large_heap_pages() {
    // The block tells where the thread's heap lies, or where it goes on: it only grows when small blocks have filled
    // all gaps, so that this one has none to go to. A larger one might lie outside it.
    void* const block = std::malloc(64 << 10);
    const auto inside = reinterpret_cast<uintptr_t>(block), main_heap_end = reinterpret_cast<uintptr_t>(sbrk(0));
    const uintptr_t start = inside & ~(thread_heap_size - 1);
    if (block && inside > main_heap_end && start != thread_heap) {
        void* const heap = reinterpret_cast<void*>(start);
        prefer_large_pages(heap, thread_heap_size);
        madvise(heap, large_page_size, make_large_page_now); // Its first pages were touched before the advice.
        thread_heap = start;
    }
    std::free(block);
}

uint64_t heap_in_use() {
    const struct mallinfo2 heaps = mallinfo2();
    return heaps.uordblks + heaps.hblkhd;
}

void return_freed_memory() { malloc_trim(0); }

} // namespace platform
