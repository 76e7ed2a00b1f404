// Files inside the program. In one source file, at its top level: EMBED_FILE(name, "file") defines embedded_name(),
// which gives the file's bytes. The folder's CMakeLists says vexa_embed(source files...), which tells the compiler
// where they are.
#pragma once

#include <cstdint>
#include <span>

#define EMBED_FILE(name, file)                                                                                         \
    asm(".pushsection .rodata\n"                                                                                       \
        ".balign 16\n"                                                                                                 \
        ".hidden embedded_" #name "_start, embedded_" #name "_end\n"                                                   \
        ".globl embedded_" #name "_start, embedded_" #name "_end\n"                                                    \
        "embedded_" #name "_start:\n"                                                                                  \
        ".incbin \"" file "\"\n"                                                                                       \
        "embedded_" #name "_end:\n"                                                                                    \
        ".popsection\n");                                                                                              \
    extern "C" [[gnu::visibility("hidden")]] const uint8_t embedded_##name##_start[], embedded_##name##_end[];         \
    static inline std::span<const uint8_t> embedded_##name() {                                                         \
        return {embedded_##name##_start, embedded_##name##_end};                                                       \
    }
