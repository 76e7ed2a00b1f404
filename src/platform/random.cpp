/*
 * Fills buffers from getrandom and builds the number and both forms of UUID on that one function,
 * so a failure of the generator ends the process for all of them.
 */
#include "platform/random.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <sys/random.h>

namespace platform {

void random_bytes(void* data, size_t size) {
    auto* next = static_cast<char*>(data);
    while (size > 0) {
        // It may deliver fewer bytes than asked, so the loop goes on behind those that came.
        ssize_t count = getrandom(next, size, 0);
        if (count > 0) {
            next += count;
            size -= static_cast<size_t>(count);
        } else if (errno != EINTR) {
            // Keys and names that anyone can guess are worse than no program.
            std::perror("getrandom");
            std::abort();
        }
    }
}

uint32_t random_u32() {
    uint32_t value;
    random_bytes(&value, sizeof value);
    return value;
}

void make_uuid(uint8_t uuid[16]) {
    random_bytes(uuid, 16);
    // Byte 6 gets the version 4 in its upper half, and byte 8 the variant in its top two bits:
    // 0xff becomes 0x4f and 0xbf.
    uuid[6] = static_cast<uint8_t>((uuid[6] & 0x0f) | 0x40);
    uuid[8] = static_cast<uint8_t>((uuid[8] & 0x3f) | 0x80);
}

std::string make_uuid_text() {
    uint8_t uuid[16];
    make_uuid(uuid);
    std::string text;
    for (int i = 0; i < 16; ++i) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02x", uuid[i]);
        if (i == 4 || i == 6 || i == 8 || i == 10)
            text += '-';
        text += digits;
    }
    return text;
}

} // namespace platform
