// Files come from file-system devices. The host gives an instance a table of them, and programs reach nothing else.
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
    int64_t referenced = 0, created = 0; // Both count seconds since 1970.
    bool is_directory = false;
};

struct fs_entry {
    std::string name; // This is only the last component of the path.
    bool is_directory = false;
};

// A device gives these values to `currentdevparams`.
struct fs_params {
    bool mounted = true, removable = false, searchable = true, writable = true;
    int32_t search_order = 50;
    int64_t block_size = 1024, free = 1073741823, logical_size = 1073741823, physical_size = 1073741823;
};

// A handle is an open file of a simple device. fs_file_new adds the buffer and keeps the position.
class fs_handle {
public:
    virtual ~fs_handle() = default; // The destructor closes the file.
    // Returns the number of bytes read: 0 when none are there yet, -1 at the end, and -2 after a failure.
    virtual int64_t read(rip_context* ctx, uint8_t* to, int64_t n) = 0;
    // Writes all n bytes, or returns false.
    virtual bool write(rip_context* ctx, const uint8_t* from, int64_t n) = 0;
    virtual bool flush(rip_context*) { return true; }
    // Called when all is written. A file that was opened with mode_whole gets its name here.
    virtual bool complete(rip_context*) { return true; }
    // Positions are asked for only when can_seek().
    virtual bool can_seek() const { return true; }
    virtual bool seek(rip_context* ctx, int64_t position) = 0;
    virtual int64_t size(rip_context* ctx) = 0; // It is -1 when the size is unknown.
    virtual bool truncate(rip_context*, int64_t) { return false; }
    // After a failure, $error gets this text.
    virtual const char* failure_text() const { return nullptr; }
};

// A volume is a mounted device. It gets names without the device's prefix. When it returns undefinedfilename, the
// search goes on with the next device.
class fs_volume {
public:
    fs_params params;

    virtual ~fs_volume() = default; // The destructor unmounts the device.
    // Returns a file object or an error. It calls open_handle, unless the device has files of its own kind.
    virtual ps_value open(rip_context* ctx, std::string_view name, std::string_view full_name, uint32_t mode);
    // Returns null and sets *error when the file can't be opened.
    virtual std::unique_ptr<fs_handle> open_handle(rip_context* ctx, std::string_view name, uint32_t mode,
                                                   rip_status* error);
    virtual rip_status status(rip_context* ctx, std::string_view name, fs_status& status) = 0;
    virtual rip_status remove(rip_context* ctx, std::string_view name);
    // Both names lie on this device. After `unimplemented` the caller copies the file and deletes it.
    virtual rip_status rename(rip_context* ctx, std::string_view from, std::string_view to);
    // Adds the entries of a directory. The top directory has an empty name.
    virtual rip_status list(rip_context* ctx, std::string_view directory, std::vector<fs_entry>& entries);
    virtual rip_status get_params(rip_context* ctx, ps_value dict);
    virtual rip_status set_params(rip_context* ctx, ps_value dict);
    // An absolute name means a place in the host's file system, whatever the device's own directory is.
    virtual bool is_absolute(std::string_view name) const { return name.starts_with('/'); }
    // In patterns, '?' then stands for a character, which may have several bytes.
    virtual bool has_utf8_names() const { return false; }
};

// This is a row of the table that the host gives to rip_start. A row without a name ends the table. The texts must live
// as long as the instance.
struct fs_device {
    const char* name = nullptr; // An example is "%ram%".
    // When it returns null, *error tells why.
    std::unique_ptr<fs_volume> (*mount)(rip_context* ctx, const fs_device& device, rip_status* error) = nullptr;
    const char* parameter = nullptr; // It lists directories, separated by commas.
    const void* data = nullptr;      // Each type of device has its own use for this.
    bool searchable = true;
    int16_t search_order = -1; // With -1 the type of the device decides.
    // For emulated_mount: names on the host stay as long as they are, and clashes are told apart by escapes.
    bool escaped_names = false;
};

// These functions mount the types of devices.
std::unique_ptr<fs_volume> ram_mount(rip_context* ctx, const fs_device& device, rip_status* error);
std::unique_ptr<fs_volume> os_mount(rip_context* ctx, const fs_device& device, rip_status* error);
std::unique_ptr<fs_volume> os_mount_readonly(rip_context* ctx, const fs_device& device, rip_status* error);
// This device keeps files with any PostScript name in plain directories of the host. Its data is null, or a fs_device
// that is asked for the files that it lacks.
std::unique_ptr<fs_volume> emulated_mount(rip_context* ctx, const fs_device& device, rip_status* error);

// Makes a buffered file over a handle. It stands at its end when the mode appends.
ps_value fs_file_new(rip_context* ctx, std::unique_ptr<fs_handle> handle, std::string_view full_name, uint32_t mode);

// Such a device has parameters, but no files.
struct param_device {
    const char* name; // A null name ends a table.
    rip_status (*get)(rip_context* ctx, ps_value dict);
    rip_status (*set)(rip_context* ctx, ps_value dict);
};

rip_status fs_devices_mount(rip_context* ctx);
void fs_devices_unmount(rip_context* ctx);

// Returns the mounted device with a name such as "%os%", or null.
fs_volume* fs_device_find(rip_context* ctx, std::string_view name);

// In the pattern, '*' stands for any run of characters and '?' for any one. A backslash quotes the next character.
bool fs_match_name(std::string_view pattern, std::string_view name, bool is_utf8 = false);

} // namespace rip
