// An instance's memory. The range of addresses is dealt out in runs of units of 64 KiB. A unit serves small blocks of
// one size (a slab), or a run holds one large block; the header at the start of the unit tells which, so a block finds
// its slab by its address.
#include "rip/kernel/memory.h"

#include "platform/memory.h"
#include "platform/workbudget.h"
#include "rip/kernel/context.h"
#include "rip/kernel/engine.h"
#include "rip/kernel/shortage.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <utility>

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#define MEM_POISON(p, n) __asan_poison_memory_region(p, n)
#define MEM_UNPOISON(p, n) __asan_unpoison_memory_region(p, n)
#else
#define MEM_POISON(p, n) (void)0
#define MEM_UNPOISON(p, n) (void)0
#endif

namespace rip {

namespace {

constexpr size_t unit_size = 65536;
constexpr size_t header_size = 64; // blocks of a run's first unit start behind it; keeps large blocks 64-byte aligned
constexpr size_t commit_step = platform::large_page_size;
constexpr uint64_t usual_reserve = uint64_t{2} << 30, least_reserve = uint64_t{512} << 20;

constexpr uint32_t slab_magic = 0x51AB0001, large_magic = 0x1A46E001;
// The second word of a free block, so that freeing it again is noticed.
constexpr uint64_t free_mark = 0x8811'A5C3'E7F2'D4FF;

// With the address sanitizer a few bytes behind each block are out of bounds.
#if defined(__SANITIZE_ADDRESS__)
constexpr size_t guard_size = 16;
#else
constexpr size_t guard_size = 0;
#endif

// Block sizes: steps of 16 bytes up to 256, four per doubling up to 8 KiB, then what divides a unit evenly. From 256 on
// they are multiples of 64, so that blocks are aligned to 64 bytes.
constexpr uint16_t block_sizes[] = {16,   32,   48,   64,   80,    96,    112,   128,   144,  160,  176,
                                    192,  208,  224,  240,  256,   320,   384,   448,   512,  640,  768,
                                    896,  1024, 1280, 1536, 1792,  2048,  2560,  3072,  3584, 4096, 5120,
                                    6144, 7168, 8128, 9344, 10880, 13056, 16320, 21824, 32704};
constexpr size_t class_count = std::size(block_sizes);
constexpr size_t largest_block = block_sizes[class_count - 1];
constexpr auto class_of_size = [] {
    std::array<uint8_t, largest_block / 16 + 1> table{};
    for (size_t sixteens = 0, c = 0; sixteens < table.size(); ++sixteens) {
        while (block_sizes[c] < sixteens * 16)
            ++c;
        table[sixteens] = static_cast<uint8_t>(c);
    }
    return table;
}();

struct free_block {
    free_block* next;
    uint64_t mark;
};

struct slab {
    uint32_t magic;
    uint32_t size;      // of each block
    uint32_t used;      // blocks in use
    uint32_t untouched; // offset of the blocks that were never used
    free_block* free;
    slab *next, *previous; // in the list of its class; full slabs are in none
    uint8_t size_class;
    bool listed;
    uint64_t large_size; // of a large block: bytes asked for, from the end of the header
};
static_assert(sizeof(slab) <= header_size);

constexpr size_t bin_count = 96; // of free runs: one for each length up to 64 units, then one per doubling
size_t bin_of(size_t units) { return units <= 64 ? units - 1 : std::min<size_t>(58 + std::bit_width(units - 1), 95); }

// Boundary tags of runs: valid at their first and last unit.
struct run_tag {
    uint32_t length : 31;
    uint32_t in_use : 1;
};
struct run_links {
    uint32_t next, previous; // units; 0 is none, as the first unit is never free
};

} // namespace

// The addresses of an instance, and how much of them has memory.
struct mem_range {
    uint8_t* base = nullptr;
    size_t range_size = 0;
    size_t committed = 0;        // bytes from the base on
    uint8_t* reserved = nullptr; // where the system's own range starts, which also holds the tables
    size_t reserved_size = 0;
};

// Lies at the start of the range it deals out. The tables lie behind that: most of their entries are never touched, and
// would part the blocks that every instance starts with.
struct mem_state : mem_range {
    slab* current[class_count]; // never null: `no_slab` has no room
    uint64_t bytes_in_use;
    uint64_t fail_countdown;         // for tests; 1: every allocation fails
    uint64_t limit;                  // of what is in use and `kept` by the host; see shortage.h
    uint64_t limit_of_painted_pages; // while the program runs that paints them
    uint64_t kept;
    bool was_short, was_excessive; // see shortage.h
    bool is_ending;                // since mem_make_room_for_end
    slab no_slab;

    uint32_t units, frontier; // the units from `frontier` on were never used
    uint32_t bins[bin_count]; // first free run of each bin
    uint64_t bins_used[2];    // one bit for each bin that isn't empty
    run_tag* tags;
    run_links* links;
};

namespace {

// ----- runs of units

void tag_run(mem_state* m, uint32_t start, uint32_t length, bool in_use) {
    m->tags[start] = m->tags[start + length - 1] = {length, in_use};
}

void bin_insert(mem_state* m, uint32_t start, uint32_t length) {
    tag_run(m, start, length, false);
    size_t bin = bin_of(length);
    m->links[start] = {m->bins[bin], 0};
    if (m->bins[bin])
        m->links[m->bins[bin]].previous = start;
    m->bins[bin] = start;
    m->bins_used[bin / 64] |= uint64_t{1} << bin % 64;
}

void bin_remove(mem_state* m, uint32_t start) {
    run_links links = m->links[start];
    size_t bin = bin_of(m->tags[start].length);
    if (links.previous)
        m->links[links.previous].next = links.next;
    else
        m->bins[bin] = links.next;
    if (!m->bins[bin])
        m->bins_used[bin / 64] &= ~(uint64_t{1} << bin % 64);
    if (links.next)
        m->links[links.next].previous = links.previous;
}

bool commit_up_to(mem_state* m, size_t end) {
    if (end <= m->committed)
        return true;
    size_t target = std::min((end + commit_step - 1) / commit_step * commit_step, m->range_size);
    if (!platform::commit_memory(m->base + m->committed, target - m->committed))
        return false;
    m->committed = target;
    return true;
}

// Moves the frontier, or returns false when there is no more memory.
bool advance(mem_state* m, size_t length) {
    const size_t end = (m->frontier + length) * unit_size;
    if (length > m->units - m->frontier)
        return false;
    if (end + m->kept > m->limit) {
        m->was_excessive = true;
        return false;
    }
    if (!commit_up_to(m, end))
        return false;
    m->frontier += static_cast<uint32_t>(length);
    return true;
}

// The first unit of a run, or 0.
uint32_t run_alloc(mem_state* m, size_t length) {
    for (size_t bin = length > m->units ? bin_count : bin_of(length); bin < bin_count; ++bin) {
        if (!(m->bins_used[bin / 64] >> bin % 64)) {
            bin |= 63;
            continue;
        }
        for (uint32_t start = m->bins[bin]; start; start = m->links[start].next) {
            uint32_t room = m->tags[start].length;
            if (room < length)
                continue;
            bin_remove(m, start);
            if (room > length)
                bin_insert(m, start + static_cast<uint32_t>(length), room - static_cast<uint32_t>(length));
            tag_run(m, start, static_cast<uint32_t>(length), true);
            return start;
        }
    }
    const uint32_t start = m->frontier;
    if (!advance(m, length))
        return 0;
    tag_run(m, start, static_cast<uint32_t>(length), true);
    return start;
}

void run_free(mem_state* m, uint32_t start, uint32_t length) {
    MEM_POISON(m->base + start * unit_size, length * unit_size);
    if (run_tag before = m->tags[start - 1]; !before.in_use) {
        start -= before.length;
        bin_remove(m, start);
        length += before.length;
    }
    uint32_t end = start + length;
    if (end < m->frontier && !m->tags[end].in_use) {
        bin_remove(m, end);
        length += m->tags[end].length;
    }
    if (start + length == m->frontier)
        m->frontier = start;
    else
        bin_insert(m, start, length);
}

uint32_t unit_of(const mem_state* m, const void* p) {
    return static_cast<uint32_t>((static_cast<const uint8_t*>(p) - m->base) / unit_size);
}
slab* header_of(const void* block) {
    return reinterpret_cast<slab*>(reinterpret_cast<uintptr_t>(block) & ~(uintptr_t{unit_size} - 1));
}
uint8_t* at(slab* s, size_t offset) { return reinterpret_cast<uint8_t*>(s) + offset; }

// ----- blocks

void list_slab(mem_state* m, slab* s) { // behind the current one
    slab* first = m->current[s->size_class];
    s->listed = true;
    if (first == &m->no_slab) {
        s->next = s->previous = nullptr;
        m->current[s->size_class] = s;
        return;
    }
    s->previous = first;
    s->next = first->next;
    if (first->next)
        first->next->previous = s;
    first->next = s;
}

void unlist_slab(mem_state* m, slab* s) {
    if (s->previous)
        s->previous->next = s->next;
    else
        m->current[s->size_class] = s->next ? s->next : &m->no_slab;
    if (s->next)
        s->next->previous = s->previous;
    s->listed = false;
}

void* slab_alloc_slow(mem_state* m, size_t c) {
    for (;;) {
        slab* s = m->current[c];
        if (s == &m->no_slab) {
            uint32_t unit = run_alloc(m, 1);
            if (!unit)
                return nullptr;
            s = reinterpret_cast<slab*>(m->base + unit * unit_size);
            MEM_UNPOISON(s, header_size);
            *s = {};
            s->magic = slab_magic;
            s->size = block_sizes[c];
            s->size_class = static_cast<uint8_t>(c);
            s->untouched = header_size;
            MEM_POISON(at(s, header_size), unit_size - header_size);
            list_slab(m, s);
        }
        if (free_block* block = s->free) {
            MEM_UNPOISON(block, sizeof *block);
            s->free = block->next;
            ++s->used;
            return block;
        }
        if (s->untouched + s->size <= unit_size) {
            void* block = at(s, s->untouched);
            s->untouched += s->size;
            ++s->used;
            return block;
        }
        unlist_slab(m, s); // full; mem_free lists it again
    }
}

void* large_alloc(mem_state* m, size_t size) {
    if (size > m->range_size)
        return nullptr;
    size_t units = (size + header_size + unit_size - 1) / unit_size;
    uint32_t unit = run_alloc(m, units);
    if (!unit)
        return nullptr;
    auto* s = reinterpret_cast<slab*>(m->base + unit * unit_size);
    MEM_POISON(s, units * unit_size);
    MEM_UNPOISON(s, header_size + size - guard_size);
    *s = {};
    s->magic = large_magic;
    s->large_size = size;
    m->bytes_in_use += size;
    return at(s, header_size);
}

// `size` includes the guard.
void* try_alloc(mem_state* m, size_t size) {
    if (m->fail_countdown && (m->fail_countdown == 1 || --m->fail_countdown == 1))
        return nullptr;
    if (size > largest_block)
        return large_alloc(m, size);
    size_t c = class_of_size[(size + 15) / 16];
    slab* s = m->current[c];
    void* block = s->free;
    if (block) {
        MEM_UNPOISON(block, sizeof(free_block));
        s->free = static_cast<free_block*>(block)->next;
        ++s->used;
    } else if (!(block = slab_alloc_slow(m, c)))
        return nullptr;
    m->bytes_in_use += block_sizes[c];
    MEM_UNPOISON(block, sizeof(free_block));
    static_cast<free_block*>(block)->mark = 0;
    MEM_POISON(block, sizeof(free_block));
    MEM_UNPOISON(block, std::max<size_t>(size - guard_size, 1));
    return block;
}

[[noreturn]] void corrupted(rip_context* ctx, const char* what, const void* block) {
    char text[96];
    snprintf(text, sizeof text, "%s 0x%08x", what, static_cast<unsigned>(reinterpret_cast<uintptr_t>(block)));
    rip_fatal(ctx, text);
}

size_t usable_size(slab* s, const void* block) {
    size_t all =
        s->magic == large_magic ? s->large_size - (static_cast<const uint8_t*>(block) - at(s, header_size)) : s->size;
    return all - guard_size;
}

} // namespace

void* mem_alloc(rip_context* ctx, size_t size) {
    if (!ctx || size > SIZE_MAX / 2)
        return nullptr;
    void* block = try_alloc(ctx->mem, size + guard_size);
    if (block)
        mem_count_work(ctx, size);
    else if (size <= largest_block) // A program may ask for a large one in vain, and do without.
        mem_note_refusal(ctx);
    return block;
}

void mem_free(rip_context* ctx, void* block) {
    if (!ctx || !block)
        return;
    mem_state* m = ctx->mem;
    slab* s = header_of(block);
    if (static_cast<uint8_t*>(block) < m->base + unit_size || static_cast<uint8_t*>(block) >= m->base + m->committed)
        corrupted(ctx, "free: bad address", block);
    if (s->magic == large_magic) {
        // Blocks of this size are rare, and an instance may live on for long after its one huge path.
        constexpr size_t huge = 16 * platform::large_page_size;
        const uint32_t unit = unit_of(m, s), length = m->tags[unit].length;
        m->bytes_in_use -= s->large_size;
        s->magic = 0;
        if (length * unit_size >= huge)
            static_cast<void>(platform::return_pages(s, length * unit_size));
        run_free(m, unit, length);
        return;
    }
    if (s->magic != slab_magic)
        corrupted(ctx, "free: bad address", block);
    auto* start = static_cast<free_block*>(block);
#if defined(__SANITIZE_ADDRESS__)
    if (__asan_address_is_poisoned(block))
        corrupted(ctx, "free: freeing free block", block);
#else
    if (start->mark == free_mark) // or the block's owner wrote this number
        for (free_block* f = s->free; f; f = f->next)
            if (f == start)
                corrupted(ctx, "free: freeing free block", block);
#endif
    m->bytes_in_use -= s->size;
    MEM_UNPOISON(start, s->size);
    start->next = s->free;
    start->mark = free_mark;
    s->free = start;
    MEM_POISON(start, s->size);
    --s->used;
    if (!s->listed)
        list_slab(m, s);
    else if (s->used == 0 && m->current[s->size_class] != s) {
        unlist_slab(m, s);
        s->magic = 0;
        run_free(m, unit_of(m, s), 1);
    }
}

void* mem_realloc(rip_context* ctx, void* block, size_t size) {
    if (!block)
        return mem_alloc(ctx, size);
    slab* s = header_of(block);
    size_t old = usable_size(s, block);
#if !defined(__SANITIZE_ADDRESS__)
    // Shrinking to less than half moves, so that a large block gives its memory back.
    if (size <= old && (size >= old / 2 || old <= 64))
        return block;
#endif
    if (s->magic == large_magic && size > old && block == at(s, header_size) && ctx->mem->fail_countdown != 1) {
        // Into the free units behind it, with room to grow further.
        mem_state* m = ctx->mem;
        uint32_t unit = unit_of(m, s), have = m->tags[unit].length, end = unit + have;
        size_t need = (size + guard_size + header_size + unit_size - 1) / unit_size;
        uint32_t more = need > have ? static_cast<uint32_t>(std::min<size_t>(need - have, m->units)) : 0;
        bool fits = more == 0;
        if (!fits && end == m->frontier) {
            fits = advance(m, more);
        } else if (!fits && end < m->frontier && !m->tags[end].in_use && m->tags[end].length >= more) {
            uint32_t room = m->tags[end].length;
            bin_remove(m, end);
            if (room > more)
                bin_insert(m, end + more, room - more);
            fits = true;
        }
        if (fits) {
            tag_run(m, unit, have + more, true);
            mem_count_work(ctx, size + guard_size - s->large_size);
            m->bytes_in_use += size + guard_size - s->large_size;
            s->large_size = size + guard_size;
            MEM_UNPOISON(block, size);
            return block;
        }
    }
    void* moved = mem_alloc(ctx, size);
    if (!moved)
        return nullptr;
#if defined(__SANITIZE_ADDRESS__)
    MEM_UNPOISON(block, old);
#endif
    memcpy(moved, block, std::min(old, size));
    mem_free(ctx, block);
    return moved;
}

void* mem_calloc(rip_context* ctx, size_t size) {
    void* block = mem_alloc(ctx, size);
    if (block)
        platform::clear_committed_memory(block, size);
    return block;
}

void* mem_calloc_n(rip_context* ctx, size_t count, size_t element_size) {
    size_t size;
    return __builtin_mul_overflow(count, element_size, &size) ? nullptr : mem_calloc(ctx, size);
}

void* mem_dup(rip_context* ctx, const void* source, size_t size) {
    void* block = mem_alloc(ctx, size);
    return block && size ? memcpy(block, source, size) : block;
}

void* mem_alloc_aligned(rip_context* ctx, size_t alignment, size_t size) {
    if (!std::has_single_bit(alignment) || size > SIZE_MAX / 2 || alignment > unit_size / 2)
        return nullptr;
    if (alignment <= 16)
        return mem_alloc(ctx, size);
    if (alignment <= 64) // as every block is whose size is a multiple of 64
        return mem_alloc(ctx, (std::max<size_t>(size, 1) + guard_size + 63) / 64 * 64 - guard_size);
    // A large block may begin anywhere in its first unit.
    auto* block = static_cast<uint8_t*>(mem_alloc(ctx, std::max(size + alignment, largest_block + 1)));
    return block ? block + (-reinterpret_cast<uintptr_t>(block) & (alignment - 1)) : nullptr;
}

// ----- ranges

namespace {

// An instance starts by touching a few pages in each of some fifty slabs, and goes on with the pixels of a band. The
// faults of small pages would take most of its time, so all of its memory comes in large ones. These hold the slabs.
constexpr size_t dense_end = 2 * platform::large_page_size;

size_t tables_size(size_t range_size) {
    const size_t bytes = range_size / unit_size * (sizeof(run_tag) + sizeof(run_links));
    return (bytes + unit_size - 1) / unit_size * unit_size;
}

// Ranges of instances that have ended, with the large pages of their first slabs. A short job would spend a good part
// of its time on getting new ones from the system. The last of them stay until the process ends.
struct {
    std::mutex lock; // It guards the two below.
    std::array<mem_range, 2> ranges;
    size_t count = 0;
} spare;

void release_range(const mem_range& range) { platform::release_memory(range.reserved, range.reserved_size); }

bool keep_as_spare(const mem_range& range) {
    // What a large job has committed would go on counting towards the system's limits, although its pages are gone. And
    // where a process has few addresses, its page images need them.
    constexpr size_t most_committed = 8 * platform::large_page_size;
    if (range.committed < dense_end || range.committed > most_committed ||
        platform::address_space_limit() != UINT64_MAX ||
        !platform::return_pages(range.base + dense_end, range.committed - dense_end))
        return false;
    const std::lock_guard guard(spare.lock);
    if (spare.count == spare.ranges.size())
        return false;
    spare.ranges[spare.count++] = range;
    return true;
}

// Returns a range whose blocks hold nothing but zeros, as in new ones, or one without a base. One of another size goes
// back to the system, or it would keep out those that are of use.
mem_range take_spare(size_t size) {
    mem_range range;
    {
        const std::lock_guard guard(spare.lock);
        if (spare.count)
            range = spare.ranges[--spare.count];
    }
    if (!range.base)
        return {};
    if (range.range_size != size) {
        release_range(range);
        return {};
    }
    memset(range.base, 0, dense_end);
    return range;
}

// The result has no base when the system has no room.
mem_range reserve_range(size_t size) {
    mem_range range;
    range.range_size = size;
    range.reserved_size = size + tables_size(size) + commit_step;
    range.reserved = static_cast<uint8_t*>(platform::reserve_memory(range.reserved_size));
    if (!range.reserved)
        return {};
    range.base = range.reserved + (-reinterpret_cast<uintptr_t>(range.reserved) & (commit_step - 1));
    range.committed = std::min(size, dense_end);
    platform::prefer_large_pages(range.base, size);
    if (platform::commit_memory(range.base, range.committed) &&
        platform::commit_memory(range.base + size, tables_size(size)))
        return range;
    release_range(range);
    return {};
}

} // namespace

rip_status mem_init(rip_context* ctx, uint64_t reserve) {
    size_t size = std::max<uint64_t>((reserve ? reserve : usual_reserve) / unit_size, 32) * unit_size;
    mem_range range = take_spare(size);
    if (!range.base)
        range = reserve_range(size);
    // A limit that the host asked for is kept to; the usual one shrinks where addresses are scarce.
    while (!range.base && !reserve && size > least_reserve) {
        size -= (usual_reserve - least_reserve) / 32;
        range = reserve_range(size);
    }
    if (!range.base)
        return rip_status::VMerror;
    auto* m = new (range.base) mem_state{};
    static_cast<mem_range&>(*m) = range;
    std::fill_n(m->current, class_count, &m->no_slab);
    m->no_slab.untouched = unit_size;
    m->limit = UINT64_MAX;
    m->units = static_cast<uint32_t>(size / unit_size);
    m->frontier = 1;
    m->links = reinterpret_cast<run_links*>(range.base + size);
    m->tags = reinterpret_cast<run_tag*>(m->links + m->units);
    m->tags[0] = {1, true};
    ctx->mem = m;
    return rip_status::ok;
}

void mem_shutdown(rip_context* ctx) {
    if (!ctx->mem)
        return;
    const mem_range range = *std::exchange(ctx->mem, nullptr);
    MEM_UNPOISON(range.base, range.committed);
    if (!keep_as_spare(range))
        release_range(range);
}

uint64_t mem_reserved(const rip_context* ctx) { return ctx->mem->range_size; }
uint64_t rip_instance_memory(const rip_context* ctx) { return ctx->mem->committed; }
uint64_t mem_bytes_in_use(const rip_context* ctx) { return ctx->mem->bytes_in_use; }

void rip_return_freed_memory(rip_context* ctx) {
    // Less isn't worth that the next page has to get it anew.
    constexpr size_t much = 16 * platform::large_page_size, least_run = 4;
    mem_state* m = ctx->mem;
    if (m->committed < m->bytes_in_use + much)
        return;
    const auto give_back = [m](size_t from, size_t to) {
        static_cast<void>(platform::return_pages(m->base + from, to - from));
    };
    for (uint32_t unit = 1; unit < m->frontier; unit += m->tags[unit].length)
        if (const run_tag run = m->tags[unit]; !run.in_use && run.length >= least_run)
            give_back(unit * unit_size, (unit + run.length) * unit_size);
    give_back(m->frontier * unit_size, m->committed);
}

void mem_note_shortage(rip_context* ctx) {
    if (ctx->mem)
        ctx->mem->was_short = true;
}
void mem_note_refusal(rip_context* ctx) {
    if (platform::refused_for_shortage())
        mem_note_shortage(ctx);
}
bool mem_was_short(const rip_context* ctx) { return ctx->mem && ctx->mem->was_short; }

void mem_begin_source(rip_context* ctx, int64_t bytes) {
    const auto size = static_cast<uint64_t>(std::max<int64_t>(bytes, 0));
    ctx->mem->limit = platform::most_memory_for(size);
    ctx->mem->limit_of_painted_pages = platform::most_memory_for_program(size);
    ctx->mem->kept = 0;
}
void mem_begin_painted_pages(rip_context* ctx, int64_t program_bytes) {
    mem_begin_source(ctx, program_bytes);
    ctx->mem->limit = ctx->mem->limit_of_painted_pages;
}
void mem_end_source(rip_context* ctx) {
    ctx->mem->limit = UINT64_MAX;
    ctx->mem->kept = 0;
}
bool mem_may_take(rip_context* ctx, uint64_t bytes) {
    mem_state* m = ctx->mem;
    const bool fits = m->frontier * unit_size + m->kept + bytes <= m->limit;
    m->was_excessive |= !fits;
    return fits && (!m->was_excessive || m->is_ending);
}
bool mem_painted_page_may_take(rip_context* ctx, uint64_t bytes) {
    mem_state* m = ctx->mem;
    m->was_excessive |= m->limit != UINT64_MAX && bytes > m->limit_of_painted_pages;
    return !m->was_excessive || m->is_ending;
}
bool mem_keep(rip_context* ctx, uint64_t bytes) {
    ctx->mem->kept += bytes;
    return mem_may_take(ctx, 0);
}
void mem_count_work(rip_context* ctx, uint64_t bytes) {
    constexpr uint64_t per_byte = platform::work_budget::per_byte / 2;
    if (ctx->mem->limit != UINT64_MAX)
        static_cast<void>(rip_spend(ctx, bytes * per_byte));
}
void mem_make_room_for_end(rip_context* ctx) {
    constexpr uint64_t room = uint64_t{64} << 20;
    mem_state* m = ctx->mem;
    m->is_ending = true;
    if (m->limit != UINT64_MAX)
        m->limit = std::max(m->limit, m->frontier * unit_size + m->kept + room);
}
void mem_note_excess(rip_context* ctx) { ctx->mem->was_excessive = true; }
bool mem_was_excessive(const rip_context* ctx) { return ctx->mem && ctx->mem->was_excessive; }

void mem_fail_after(rip_context* ctx, uint64_t nth) { ctx->mem->fail_countdown = nth ? nth + 1 : 0; }

} // namespace rip
