// Memory straight from the system: reserved address ranges and large pages.
#pragma once

#include <cstddef>
#include <cstdint>

namespace platform {

size_t page_size();
// Returns how many bytes of memory the machine has.
uint64_t physical_memory();
// Returns how much address space the process may use, or UINT64_MAX when there is no limit.
uint64_t address_space_limit();
// Returns how many threads can have an engine and a heap of their own without taking the addresses that pages need. It
// is at least one.
uint32_t threads_with_room();
// Returns true when the process can't get much more memory. This tells whether something failed for that reason, where
// the failure itself doesn't say.
bool memory_is_short();
// Tells why an allocation was refused. The answer is false when only its size was beyond all reason: damaged documents
// claim such sizes.
bool refused_for_shortage();

// Reserves an address range without memory behind it. Touching it before commit_memory ends the process. Sizes and
// addresses are multiples of the page size. These two return null or false when the system has no room.
void* reserve_memory(size_t size);
// Makes the range readable and writable. It holds zeros where it was not committed before.
bool commit_memory(void* start, size_t size);
void release_memory(void* start, size_t size);
// Gives the memory behind whole pages of a committed range back to the system. They hold zeros when they are used
// again. Returns false when the system refuses.
bool return_pages(void* start, size_t size);
// Zeroes any part of a committed range. The pages of a very long part go back to the system instead, so that they cost
// neither time nor memory until they are used.
void clear_committed_memory(void* start, size_t size);

inline constexpr size_t large_page_size = 2 << 20;
// Asks for large pages behind the whole ones that a range holds. One of them costs less to touch than a few dozen
// small ones, but all of it is in memory from then on.
void prefer_large_pages(void* start, size_t size);

// Returns zeros for std::free that take no memory until they are written, or null when there is no room. A heap that
// was used before can't promise that: calloc would write all of them.
void* allocate_untouched_zeros(size_t size);

// Programs that free and allocate large blocks all the time call this. The heap then grows in large steps and keeps
// what is freed, since the first touch of a page costs more than most of what is then done with it.
void keep_heap_memory();
// Such a program calls this now and then while it builds something of unknown size. What the main heap has grown by
// since then gets large pages, too, and so does the next heap of a thread that has asked for them and filled its first
// one. This saves a third of the time of a page with millions of marks, or with a huge image. It costs next to nothing.
void follow_heap_growth();
// In such a program, each further thread that will allocate megabytes calls this: its heap then grows in large pages.
// In any other program the call changes nothing, since heaps there grow by single pages.
void prefer_large_heap_pages();
// Returns how many bytes of all heaps are in use, or 0 where that isn't known, as under a sanitizer. It walks through
// what is free, so it isn't for every allocation.
uint64_t heap_in_use();
// Gives the system back what all heaps hold without use. By themselves, those of threads keep it for good.
void return_freed_memory();

} // namespace platform
