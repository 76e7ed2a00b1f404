#include "platform/latelibrary.h"

#include "platform/memory.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <new>

#if defined(__x86_64__)

// Threads that come here at the same time write the same address. Without the library the program ends, as it would
// have ended at its start. A lack of memory for it is an error like any other lack of memory, which callers survive.
extern "C" [[gnu::used, gnu::visibility("hidden")]] void* platform_bind_late(platform::late_function* function) {
    void* library = dlopen(function->library, RTLD_LAZY);
    void* address = library ? dlsym(library, function->name) : nullptr;
    if (!address) {
        if (platform::memory_is_short())
            throw std::bad_alloc();
        std::fprintf(stderr, "Error while loading shared libraries: %s\n", dlerror());
        std::_Exit(127);
    }
    std::atomic_ref(function->address).store(address, std::memory_order_release);
    return address;
}

// The binder keeps every register that can carry an argument; rax counts those of a variadic function. The .cfi lines
// tell exceptions the way through it.
asm(R"(
    .pushsection .text
    .globl platform_late_binder
    .hidden platform_late_binder
    .type platform_late_binder, @function
platform_late_binder:
    .cfi_startproc
    .irp name, rax, rdi, rsi, rdx, rcx, r8, r9
        pushq %\name
        .cfi_adjust_cfa_offset 8
    .endr
    subq $128, %rsp
    .cfi_adjust_cfa_offset 128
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
    .cfi_adjust_cfa_offset -128
    .irp name, r9, r8, rcx, rdx, rsi, rdi, rax
        popq %\name
        .cfi_adjust_cfa_offset -8
    .endr
    jmp *%r11
    .cfi_endproc
    .popsection
)");

#endif
