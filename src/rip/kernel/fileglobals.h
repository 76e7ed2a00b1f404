// The files of one instance share this state. Only the file code of this folder and of images/filters looks in here.
#pragma once

#include "rip/kernel/filesystem.h"

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace rip {

struct mounted_device {
    std::string name;
    std::unique_ptr<fs_volume> volume;
};

// A chunk is what the host fed in one call. The bytes are the host's until ps_stdin_detach copies what is left.
struct input_chunk {
    const uint8_t* data = nullptr;
    int64_t count = 0; // A count of -1 ends the input, and -2 makes it fail.
    std::vector<uint8_t> own;
};

struct file_globals {
    std::vector<mounted_device> devices;
    // Each pair is the first component of a file name and the text that replaces it.
    std::vector<std::pair<std::string, std::string>> path_prefixes;

    std::deque<input_chunk> input; // The first chunk is being read.
    bool echo = true;
    bool binary_protocol = false;
    std::string line; // This line is being typed.
    bool line_escaped = false;

    uint64_t memory = 0; // The open files and their buffers took so many bytes when they were made.

    uint32_t spool_number = 0; // This is the number of the last file that was made for a stream's data.
};

// A place is a device, and a name without the device's prefix. The volume is null when no device has that name.
struct fs_place {
    fs_volume* volume = nullptr;
    std::string device; // An example is "%ram%".
    std::string name;
};
// Returns the places where a name may lie, in the order in which they are searched.
std::vector<fs_place> fs_places(rip_context* ctx, std::string_view name);
// Returns the device of a standard stream, or null for other names.
fs_volume* stdio_device(std::string_view name);
rip_status stdio_get_params(rip_context* ctx, ps_value dict);
rip_status stdio_set_params(rip_context* ctx, ps_value dict);

// Returns a line or a whole statement from the standard input as a file, or input_wait while it isn't complete.
ps_value ps_line_edit(rip_context* ctx, bool statement);

// Makes a file that reads constant bytes in place. `owner` keeps them alive.
ps_value ps_file_of_memory(rip_context* ctx, const uint8_t* bytes, int64_t size, std::shared_ptr<const void> owner,
                           std::string_view full_name);

// In a packed line, a byte below 64 is a byte of the plain line plus 32. Any other byte is 63 more than the number of
// plain bytes that follow it, from 1 to 192. The line is unpacked in place. Returns its length.
uint32_t ps_unpack_line(uint8_t* bytes, uint32_t length);
// Makes an operator that reads a packed line of up to `width` bytes from the current file, or returns VMerror.
ps_value ps_packed_line_reader(rip_context* ctx, uint32_t width);

// Writes a string for an operator, and takes over both references. A frame goes on when the file must wait.
rip_status ps_write_text(rip_context* ctx, ps_file* file, ps_string* string, ps_value marker);

} // namespace rip
