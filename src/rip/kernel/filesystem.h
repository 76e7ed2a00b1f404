// File-system devices: where files come from. The host gives an instance a table of them; programs reach nothing else.
//
// A name may begin with its device ("%ram%list"); other names are looked for on every searchable device in turn.
#pragma once

#include "rip/kernel/file.h"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct fs_status {
    int64_t bytes = 0;
    int64_t referenced = 0, created = 0; // seconds
    bool is_directory = false;
};

struct fs_entry {
    std::string name; // the last component only
    bool is_directory = false;
};

// What a device answers to `currentdevparams`.
struct fs_params {
    bool mounted = true, removable = false, searchable = true, writable = true;
    int32_t search_order = 50;
    int64_t block_size = 1024, free = 1073741823, logical_size = 1073741823, physical_size = 1073741823;
};

// An open file as simple devices have it. Buffering, positions and the rest are added by fs_file_new.
class fs_handle {
public:
    virtual ~fs_handle() = default; // closes it
    // Bytes read; 0 when none are there yet, -1 at the end, -2 on failure.
    virtual int64_t read(rip_context* ctx, uint8_t* to, int64_t n) = 0;
    // All n bytes, or false.
    virtual bool write(rip_context* ctx, const uint8_t* from, int64_t n) = 0;
    virtual bool flush(rip_context*) { return true; }
    // Positions are asked for only when can_seek().
    virtual bool can_seek() const { return true; }
    virtual bool seek(rip_context* ctx, int64_t position) = 0;
    virtual int64_t size(rip_context* ctx) = 0;                  // -1 when unknown
    virtual const char* failure_text() const { return nullptr; } // for $error, after a failure
};

// A mounted device. Names come without the device's prefix. `undefinedfilename` sends the search on to the next device.
class fs_volume {
public:
    fs_params params;

    virtual ~fs_volume() = default; // unmounts it
    // A file object or an error. The usual form calls open_handle; devices with files of their own kind replace it.
    virtual ps_value open(rip_context* ctx, std::string_view name, std::string_view full_name, uint32_t mode);
    // Null with *error set when it can't be opened.
    virtual std::unique_ptr<fs_handle> open_handle(rip_context* ctx, std::string_view name, uint32_t mode,
                                                   rip_status* error);
    virtual rip_status status(rip_context* ctx, std::string_view name, fs_status& status) = 0;
    virtual rip_status remove(rip_context* ctx, std::string_view name);
    // Both on this device; `unimplemented` makes the caller copy and delete.
    virtual rip_status rename(rip_context* ctx, std::string_view from, std::string_view to);
    // Adds the entries of a directory ("" for the top).
    virtual rip_status list(rip_context* ctx, std::string_view directory, std::vector<fs_entry>& entries);
    virtual rip_status get_params(rip_context* ctx, ps_value dict);
    virtual rip_status set_params(rip_context* ctx, ps_value dict);
    // The name means a place in the host's file system whatever the device's own directory is.
    virtual bool is_absolute(std::string_view name) const { return name.starts_with('/'); }
};

// A row of the table that the host gives to rip_start; a row without a name ends it. The texts must live as long as
// the instance.
struct fs_device {
    const char* name = nullptr; // "%ram%"
    // Null result: *error tells why.
    std::unique_ptr<fs_volume> (*mount)(rip_context* ctx, const fs_device& device, rip_status* error) = nullptr;
    const char* parameter = nullptr; // directories, separated by commas
    const void* data = nullptr;      // the device type's own: a ROM image, the host's object
    bool searchable = true;
    int16_t search_order = -1; // -1: the device type's
};

// Device types.
std::unique_ptr<fs_volume> ram_mount(rip_context* ctx, const fs_device& device, rip_status* error);
std::unique_ptr<fs_volume> rom_mount(rip_context* ctx, const fs_device& device, rip_status* error); // data: rom_image
std::unique_ptr<fs_volume> os_mount(rip_context* ctx, const fs_device& device, rip_status* error);  // reads and writes
std::unique_ptr<fs_volume> os_mount_readonly(rip_context* ctx, const fs_device& device, rip_status* error);
// PostScript names of any kind in plain host directories. data: a fs_device to ask for what they don't have, or null.
std::unique_ptr<fs_volume> emulated_mount(rip_context* ctx, const fs_device& device, rip_status* error);

// A file over a handle, buffered, at its end when the mode appends.
ps_value fs_file_new(rip_context* ctx, std::unique_ptr<fs_handle> handle, std::string_view full_name, uint32_t mode);

// A device that has parameters only.
struct param_device {
    const char* name; // null ends a table
    rip_status (*get)(rip_context* ctx, ps_value dict);
    rip_status (*set)(rip_context* ctx, ps_value dict);
};

rip_status fs_devices_mount(rip_context* ctx);
void fs_devices_unmount(rip_context* ctx);

// Mounted devices by name ("%os%"), or null.
fs_volume* fs_device_find(rip_context* ctx, std::string_view name);

// '*' stands for any run, '?' for any character, a backslash takes the next one as it is.
bool fs_match_name(std::string_view pattern, std::string_view name);

} // namespace rip
