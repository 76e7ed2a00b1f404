// Shared libraries that are loaded when the first of their functions is called, and not when the program starts.
//
// Loading all libraries would take longer than rendering a small document, and most runs need neither ciphers nor XML
// nor every image format. cmake/LateLibraries.cmake writes one LATE_FUNCTION line for each function that such a library
// exports. The line defines a stub with the function's own name, so callers include the library's headers as always.
// The linker keeps the stubs that are called, and then finds that it doesn't need the library.
//
// A stub jumps to the address in its late_function record. At first that is the address of a binder, which loads the
// library, writes the function's true address into the record and goes on there with the caller's arguments untouched.
#pragma once

namespace platform {

struct late_function {
    void* address;
    const char* name;
    const char* library; // The name under which the dynamic loader knows it, such as "libtiff.so.6".
};

} // namespace platform

// The stub passes its record in r11, a register that carries no argument and that nobody expects to be preserved.
#define LATE_FUNCTION(library, name)                                                                                   \
    asm(".pushsection .text." name ",\"ax\",@progbits\n"                                                               \
        ".globl " name "\n"                                                                                            \
        ".hidden " name "\n"                                                                                           \
        ".type " name ",@function\n" name ":\n"                                                                        \
        "    leaq 1f(%rip), %r11\n"                                                                                    \
        "    jmp *(%r11)\n"                                                                                            \
        ".section .data." name ",\"aw\",@progbits\n"                                                                   \
        ".balign 8\n"                                                                                                  \
        "1: .quad platform_late_binder, 2f, 3f\n"                                                                      \
        "2: .asciz \"" name "\"\n"                                                                                     \
        "3: .asciz \"" library "\"\n"                                                                                  \
        ".popsection\n");
