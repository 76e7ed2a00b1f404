// An instance's memory: one range of addresses that is handed out in blocks, and given back as a whole in the end.
//
// Everything takes the context first and is called by the one thread that drives the instance. A null answer means
// that the memory limit is reached, after caches have been asked to shrink; return VMerror then.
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
void mem_free(rip_context* ctx, void* block); // null is fine
// The old block stays valid when there is no memory.
[[nodiscard]] void* mem_realloc(rip_context* ctx, void* block, size_t size);
[[nodiscard]] void* mem_calloc(rip_context* ctx, size_t size);
[[nodiscard]] void* mem_calloc_n(rip_context* ctx, size_t count, size_t element_size);
[[nodiscard]] void* mem_dup(rip_context* ctx, const void* source, size_t size);
// `alignment` is a power of two, else null. Freed with mem_free.
[[nodiscard]] void* mem_alloc_aligned(rip_context* ctx, size_t alignment, size_t size);

// Records. Not for types with constructors that can throw.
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
template<class T> [[nodiscard]] T* mem_new_array(rip_context* ctx, size_t count) { // zeroed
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

// Frees a block on every way out. release() gives it away.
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

// Sets ctx->mem. `reserve` is the limit in bytes; 0: the usual one (2 GiB, or what the system gives).
rip_status mem_init(rip_context* ctx, uint64_t reserve);
// Gives everything back to the operating system, whatever still lies there.
void mem_shutdown(rip_context* ctx);
uint64_t mem_reserved(const rip_context* ctx);     // the limit
uint64_t mem_bytes_in_use(const rip_context* ctx); // in blocks that were not freed
// For tests: the nth allocation from now on fails, and each one after it; 0: none fails.
void mem_fail_after(rip_context* ctx, uint64_t nth);

// Asked in turn when the memory limit is reached, to give back what they can; true: it is worth another try.
using mem_reliever = bool(rip_context*, size_t wanted);
extern mem_reliever* const mem_relievers[]; // rip/objecttypes.cpp; ended by null

} // namespace rip
