/*
 * Checks the memory functions by what the system itself reports: mincore tells which pages are in
 * memory, /proc/self/smaps which flags a range has, and setrlimit makes addresses scarce for a
 * moment. Limits and heaps belong to the whole process, so a test that lowers the limit here
 * restores it before it checks its results. The death test does its work in a child process
 * instead.
 */
#include "platform/memory.h"

#include "platform/lcmsmemory.h"

#include <gtest/gtest.h>

#include <lcms2_plugin.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <barrier>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

namespace platform {
namespace {

TEST(Memory, clearsALongPartExactlyAndGivesItsPagesBack) {
    // The margin of 100 bytes puts both ends of the cleared part inside a page. Those pages also
    // hold ones that must stay, so they can't simply go back to the system.
    const size_t size = 20 * large_page_size, margin = 100;
    auto* range = static_cast<uint8_t*>(reserve_memory(size));
    ASSERT_TRUE(range && commit_memory(range, size));
    std::fill_n(range, size, 1);
    clear_committed_memory(range + margin, size - 2 * margin);

    // This gets one byte per page, whose lowest bit tells whether the page is in memory. It must
    // come before the searches below, as reading a page that was given back brings it in again.
    std::vector<unsigned char> resident(size / page_size());
    ASSERT_EQ(mincore(range, size, resident.data()), 0);
    EXPECT_FALSE(resident[resident.size() / 2] & 1);
    // The first zero shows where clearing began, and the first one behind it where clearing ended,
    // so no byte between them was missed.
    EXPECT_EQ(std::find(range, range + size, 0), range + margin);
    EXPECT_EQ(std::find(range + margin, range + size, 1), range + size - margin);
    release_memory(range, size);
}

TEST(Memory, untouchedZerosTakeNone) {
    const size_t size = 6 << 20; // The heap has so much from the start, or keeps it.
    // This leaves freed memory full of ones in the heap, which a plain allocation could hand out
    // again.
    void* const used = std::malloc(size);
    std::fill_n(static_cast<uint8_t*>(used), size, 1);
    std::free(used);
    auto* zeros = static_cast<uint8_t*>(allocate_untouched_zeros(size));
    ASSERT_TRUE(zeros);
    std::vector<unsigned char> resident(size / page_size());
    // mincore fails unless the address is a multiple of the page size, so this also demands that
    // the zeros begin on a page.
    ASSERT_EQ(mincore(zeros, size, resident.data()), 0);
    EXPECT_EQ(std::ranges::count_if(resident, [](unsigned char page) { return page & 1; }), 0);
    // Counting reads all the pages, so it has to follow the check that none is resident.
    EXPECT_EQ(std::count(zeros, zeros + size, 0), std::ptrdiff_t(size));
    std::free(zeros);
}

// An engine reserves 1/32 of the addresses and at least 128 MB, and the C library 64 MB for each thread.
TEST(Memory, threadsWithRoomFitIntoTheAddresses) {
    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_AS, &usual), 0);
    for (const uint64_t gigabytes : {1, 4, 8, 64}) {
        const uint64_t addresses = gigabytes << 30;
        // Only the soft limit is lowered. The hard one stays, since a process without privileges
        // couldn't raise it again.
        const rlimit limited{addresses, usual.rlim_max};
        ASSERT_EQ(setrlimit(RLIMIT_AS, &limited), 0);
        const uint64_t threads = threads_with_room();
        ASSERT_EQ(setrlimit(RLIMIT_AS, &usual), 0);
        EXPECT_GT(threads, 1u) << gigabytes;
        // With 4 GB, 1/32 is just the least 128 MB, so a thread takes 192 MB and at most 21 fit.
        // With 64 GB it takes 2 GB and 64 MB, and at most 31 fit.
        EXPECT_LT(threads * (std::max(addresses / 32, uint64_t(128) << 20) + (64 << 20)), addresses) << gigabytes;
    }
}

// The C library would reserve 64 MB of addresses for each thread, however little it allocates.
TEST(HeapDeathTest, threadsShareHeapsWhereAddressesAreShort) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizer has heaps of its own.";
#endif
    // EXPECT_EXIT runs this in the child, so the limit of 2 GB and the heap settings end with it.
    const auto countHeapsOfThreads = [] {
        constexpr size_t count = 30;
        rlimit limited{};
        getrlimit(RLIMIT_AS, &limited);
        limited.rlim_cur = uint64_t(2) << 30;
        setrlimit(RLIMIT_AS, &limited);
        keep_heap_memory();
        std::array<uintptr_t, count> heaps{};
        // Each thread keeps its block until all have one. Otherwise the heap of a thread that has
        // ended could serve a later one, and the count would be too low.
        std::barrier all(count);
        std::vector<std::jthread> threads;
        for (uintptr_t& heap : heaps)
            threads.emplace_back([&] {
                const auto block = std::make_unique<char[]>(100);
                // The shift divides by 64 MB, so blocks in the same 64 MB of addresses count as
                // one heap.
                heap = reinterpret_cast<uintptr_t>(block.get()) >> 26;
                all.arrive_and_wait();
            });
        // This joins the threads, so all entries are written before they are read.
        threads.clear();
        return std::set(heaps.begin(), heaps.end()).size();
    };
    EXPECT_EXIT(std::exit(countHeapsOfThreads() <= threads_with_room() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(LcmsMemory, refusalsCountUnlessTheirSizeIsBeyondReason) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizer's own allocator needs memory.";
#endif
    lcms_memory_watch watch;
    EXPECT_EQ(_cmsMalloc(nullptr, 1u << 31), nullptr);
    EXPECT_FALSE(watch.was_refused());
    rlimit usual{};
    ASSERT_EQ(getrlimit(RLIMIT_AS, &usual), 0);
    // The limit lies below what the process already uses. What it has stays usable, but any new
    // mapping is refused, and 50 MB should need one.
    const rlimit none{1, usual.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &none), 0);
    void* const block = _cmsMalloc(nullptr, 50 << 20);
    ASSERT_EQ(setrlimit(RLIMIT_AS, &usual), 0);
    EXPECT_EQ(block, nullptr);
    EXPECT_TRUE(watch.was_refused());
    // A new watch doesn't report a refusal from before it began.
    EXPECT_FALSE(lcms_memory_watch().was_refused());
}

// Returns the flags that the system keeps for the range that holds the address.
std::string flags_at(uintptr_t address) {
    std::ifstream ranges("/proc/self/smaps");
    bool found = false;
    // A range starts with a line like "5000-7000 rw-p", and its details follow. Only such a line
    // yields both numbers: "Anonymous:" stops after the A. The space added to the result lets a
    // search for " hg " find the last flag too.
    for (std::string line; std::getline(ranges, line);) {
        uintptr_t first = 0, last = 0;
        if (std::sscanf(line.c_str(), "%zx-%zx ", &first, &last) == 2)
            found = first <= address && address < last;
        else if (found && line.starts_with("VmFlags:"))
            return line + " ";
    }
    return "";
}

// This comes last, as it leaves much free memory to others.
TEST(HeapGrowth, getsLargePagesToo) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizer has a heap of its own.";
#endif
    if (access("/sys/kernel/mm/transparent_hugepage", F_OK) != 0)
        GTEST_SKIP() << "The system has none.";
    const auto heap_end = [] { return reinterpret_cast<uintptr_t>(sbrk(0)); };
    keep_heap_memory();
    const uintptr_t before = heap_end();
    std::vector<std::unique_ptr<char[]>> blocks;
    // The blocks are kept, so the heap must grow in the end. The bound stops the loop after about
    // 1 GB if it never does.
    while (heap_end() == before && blocks.size() < 1000)
        blocks.push_back(std::make_unique<char[]>(1 << 20));
    follow_heap_growth();
    EXPECT_NE(flags_at(heap_end() - 2 * large_page_size).find(" hg "), std::string::npos);
    // The temporary thread is joined at the end of this statement, so its check is done before the
    // test returns.
    std::jthread([] {
        prefer_large_heap_pages();
        std::vector<std::unique_ptr<char[]>> more; // They fill the thread's first heap and begin another one.
        // These blocks make about 78 MB, more than the 64 MB of one heap, so the last lies in a
        // later one.
        for (int i = 0; i < 20'000; ++i) {
            more.push_back(std::make_unique<char[]>(4 << 10));
            follow_heap_growth();
        }
        EXPECT_NE(flags_at(reinterpret_cast<uintptr_t>(more.back().get())).find(" hg "), std::string::npos);
    });
}

} // namespace
} // namespace platform
