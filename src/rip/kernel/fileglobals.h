// What one instance's files have in common. Only the file code of this folder and of images/filters looks in here.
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

// What the host fed in one call. The bytes are the host's until ps_stdin_detach copies what is left.
struct input_chunk {
    const uint8_t* data = nullptr;
    int64_t count = 0; // -1: the input ends here; -2: it failed
    std::vector<uint8_t> own;
};

struct file_globals {
    std::vector<mounted_device> devices;
    std::vector<std::pair<std::string, std::string>> path_prefixes; // first component of a name, what replaces it

    std::deque<input_chunk> input; // the first one is being read
    bool echo = true;
    bool binary_protocol = false;
    std::string line; // being edited
    bool line_escaped = false;

    uint32_t spool_number = 0; // of the last file made for a stream's data
};

// A name without its device prefix, and the device; null when there is none of that name.
struct fs_place {
    fs_volume* volume = nullptr;
    std::string device; // "%ram%"
    std::string name;
};
// Where a name may lie, in the order in which it is looked for.
std::vector<fs_place> fs_places(rip_context* ctx, std::string_view name);
// The standard streams' devices; null for other names.
fs_volume* stdio_device(std::string_view name);
rip_status stdio_get_params(rip_context* ctx, ps_value dict);
rip_status stdio_set_params(rip_context* ctx, ps_value dict);

// A line (or as many as a statement takes) typed on the standard input, as a file; input_wait when it isn't complete.
ps_value ps_line_edit(rip_context* ctx, bool statement);

// Bytes that never change, read in place. `owner` keeps them alive.
ps_value ps_file_of_memory(rip_context* ctx, const uint8_t* bytes, int64_t size, std::shared_ptr<const void> owner,
                           std::string_view full_name);

// Writes a string for an operator; a frame goes on when the file must wait. Takes over both references.
rip_status ps_write_text(rip_context* ctx, ps_file* file, ps_string* string, ps_value marker);

} // namespace rip
