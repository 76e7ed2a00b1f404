#include "platform/latelibrary.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>

#if defined(__x86_64__)

// Threads that come here at the same time write the same address. Without the library the program ends, as it would
// have ended at its start.
extern "C" [[gnu::used, gnu::visibility("hidden")]] void* platform_bind_late(platform::late_function* function) {
    void* library = dlopen(function->library, RTLD_LAZY);
    void* address = library ? dlsym(library, function->name) : nullptr;
    if (!address) {
        std::fprintf(stderr, "Error while loading shared libraries: %s\n", dlerror());
        std::_Exit(127);
    }
    std::atomic_ref(function->address).store(address, std::memory_order_release);
    return address;
}

// The binder keeps every register that can carry an argument; rax counts those of a variadic function.
asm(R"(
    .pushsection .text
    .globl platform_late_binder
    .hidden platform_late_binder
    .type platform_late_binder, @function
platform_late_binder:
    .irp name, rax, rdi, rsi, rdx, rcx, r8, r9
        pushq %\name
    .endr
    subq $128, %rsp
    .irp number, 0, 1, 2, 3, 4, 5, 6, 7
        movups %xmm\number, 16 * \number(%rsp)
    .endr

    movq %r11, %rdi
    call platform_bind_late
    movq %rax, %r11

    .irp number, 0, 1, 2, 3, 4, 5, 6, 7
        movups 16 * \number(%rsp), %xmm\number
    .endr
    addq $128, %rsp
    .irp name, r9, r8, rcx, rdx, rsi, rdi, rax
        popq %\name
    .endr
    jmp *%r11
    .popsection
)");

#endif
