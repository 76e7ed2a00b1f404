// Each instance has one range of addresses for its memory. The range is handed out in blocks, and is given back as a
// whole when the instance ends.
//
// Everything takes the context first and is called by the one thread that drives the instance. A null answer means
// that the memory limit is reached; return VMerror then. Caches and display lists have limits of their own, so they
// leave most of the memory to jobs.
#pragma once

#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

namespace rip {

struct mem_state;

[[nodiscard]] void* mem_alloc(rip_context* ctx, size_t size);
void mem_free(rip_context* ctx, void* block); // The block may be null.
// The old block stays valid when there is no memory.
[[nodiscard]] void* mem_realloc(rip_context* ctx, void* block, size_t size);
[[nodiscard]] void* mem_calloc(rip_context* ctx, size_t size);
[[nodiscard]] void* mem_calloc_n(rip_context* ctx, size_t count, size_t element_size);
[[nodiscard]] void* mem_dup(rip_context* ctx, const void* source, size_t size);
// The alignment must be a power of two. mem_free frees the block.
[[nodiscard]] void* mem_alloc_aligned(rip_context* ctx, size_t alignment, size_t size);

// These two make and destroy records. The constructor must not throw.
template<class T, class... Args> [[nodiscard]] T* mem_new(rip_context* ctx, Args&&... args) {
    void* block = mem_calloc(ctx, sizeof(T));
    return block ? new (block) T(std::forward<Args>(args)...) : nullptr;
}
template<class T> void mem_delete(rip_context* ctx, T* record) {
    if (record) {
        record->~T();
        mem_free(ctx, record);
    }
}
// The elements start as zeros.
template<class T> [[nodiscard]] T* mem_new_array(rip_context* ctx, size_t count) {
    static_assert(std::is_trivially_destructible_v<T>);
    return static_cast<T*>(mem_calloc_n(ctx, count, sizeof(T)));
}
template<class T> bool mem_resize(rip_context* ctx, T*& block, size_t count) {
    static_assert(std::is_trivially_copyable_v<T>);
    void* moved = count > SIZE_MAX / sizeof(T) ? nullptr : mem_realloc(ctx, block, count * sizeof(T));
    if (moved)
        block = static_cast<T*>(moved);
    return moved != nullptr;
}

// A holder frees its block when its scope ends. release() hands the block on instead.
template<class T> class mem_holder {
public:
    mem_holder(rip_context* ctx, T* block) : context(ctx), held(block) {}
    ~mem_holder() { mem_free(context, held); }
    mem_holder(const mem_holder&) = delete;
    mem_holder& operator=(const mem_holder&) = delete;
    T* get() const { return held; }
    T* operator->() const { return held; }
    T& operator[](size_t i) const { return held[i]; }
    explicit operator bool() const { return held != nullptr; }
    T* release() { return std::exchange(held, nullptr); }

private:
    rip_context* context;
    T* held;
};

// ----- an instance's memory as a whole

// Sets ctx->mem. `reserve` is the limit in bytes. With 0 the limit is 2 GiB, or what the system gives.
rip_status mem_init(rip_context* ctx, uint64_t reserve);
// Frees everything, whatever still lies there. A later instance may get the same addresses, and finds only zeros there.
void mem_shutdown(rip_context* ctx);
uint64_t mem_reserved(const rip_context* ctx);     // It returns the limit.
uint64_t mem_bytes_in_use(const rip_context* ctx); // It counts the blocks that were not freed.
// Tests use this to make the nth allocation from now fail, and each one after it. With 0 none fails.
void mem_fail_after(rip_context* ctx, uint64_t nth);

} // namespace rip
