// tools/mkrom writes the program's read-only files in this layout: a header, the trees, their files, and then the names
// and the contents. Numbers have the machine's byte order. Positions count from the header.
#pragma once

#include <cstdint>

namespace rip {

inline constexpr uint32_t rom_magic = 0x314d4f52;

struct rom_image {
    uint32_t magic;
    uint32_t trees; // This many rom_tree records follow.
    uint32_t files; // This many rom_file records follow those.
    uint32_t size;  // This is the size of the whole image.
};

struct rom_tree {
    char name[16]; // An example is "%lib%".
    uint32_t first, count;
};

// The files of a tree are sorted by name. A directory is just the part of a name before a '/'.
struct rom_file {
    uint32_t name, name_length;
    uint32_t data, packed; // The data is compressed with zlib when `packed` is less than `size`.
    uint32_t size;
};

} // namespace rip
