// The read-only file trees in the program, as tools/mkrom writes them: a header, the trees, their files, then names and
// contents. Numbers are the machine's own. Positions count from the header.
#pragma once

#include <cstdint>

namespace rip {

inline constexpr uint32_t rom_magic = 0x314d4f52;

struct rom_image {
    uint32_t magic;
    uint32_t trees; // rom_tree follow
    uint32_t files; // then rom_file
    uint32_t size;  // of everything
};

struct rom_tree {
    char name[16]; // "%lib%"
    uint32_t first, count;
};

// Sorted by name within a tree. Directories are what stands before a '/'.
struct rom_file {
    uint32_t name, name_length;
    uint32_t data, packed; // zlib, when packed < size
    uint32_t size;
};

} // namespace rip
