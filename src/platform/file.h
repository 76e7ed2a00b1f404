// Files and folders. Names are UTF-8 with '/' between folders. A call that fails returns false, null or a negative
// number and leaves the reason in errno, which system_error_text puts into words.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace platform {

// These flags say how a file is opened. They are joined with '|'.
enum open_flags : unsigned {
    open_read = 1,
    open_write = 2,
    open_create = 4,    // A missing file is created.
    open_exclusive = 8, // With open_create, opening fails when the file exists.
    open_truncate = 16, // The file is emptied.
    // The name is gone at once: nothing stays behind, however the process ends. Only this object reaches the content.
    open_delete_on_close = 32,
    open_append = 64, // write() adds to the end, wherever the position is and whoever else adds to the file.
};

class file {
public:
    file() = default;
    file(file&& other) noexcept : m_handle(std::exchange(other.m_handle, -1)) {}
    ~file() { close(); }

    // Closes the file that was open before. Folders can't be opened.
    bool open(const std::string& path, unsigned flags);
    // Creates a nameless file in the folder. It disappears with this object or with the process.
    bool open_temporary(const std::string& folder);
    bool is_open() const { return m_handle >= 0; }
    // Returns false when the system reports that written data was lost.
    bool close();

    // These move the file position. A read is short only at the end of the file; a write is complete or fails.
    int64_t read(void* data, size_t size);
    bool write(const void* data, size_t size);
    // The position counts from the start. It may lie past the end: a write there leaves a gap of zeros.
    bool seek(int64_t position);

    // These leave the position alone; threads may share the file through them.
    int64_t read_at(int64_t position, void* data, size_t size) const;
    bool write_at(int64_t position, const void* data, size_t size);

    int64_t size() const;
    int64_t modified() const; // seconds since 1970, universal time
    uint64_t number() const;  // as in file_info
    bool truncate(int64_t size);

    // Locks the whole file until it is closed, waiting for other holders first. Two objects exclude each other even
    // within one process.
    bool lock(bool exclusive);

    int handle() const { return m_handle; }

private:
    int m_handle = -1;
};

// Returns the file's bytes. There are none when it can't be read whole, or has more than `most`.
std::vector<uint8_t> read_file(const std::string& path, int64_t most);

struct file_info {
    bool directory = false;
    bool writable = false;
    int64_t size = 0;
    int64_t modified = 0; // seconds since 1970, universal time
    int64_t changed = 0;  // This is when the file became what it is here, which for a copy may be later.
    int64_t accessed = 0;
    uint64_t number = 0; // A file that takes the place of another has its own.
};

// Links are followed.
bool get_file_info(const std::string& path, file_info& info);
bool file_exists(const std::string& path); // A folder doesn't count.
bool is_directory(const std::string& path);
bool is_special_file(const std::string& path); // That is a device, a pipe or a socket.

bool remove_file(const std::string& path);
bool remove_directory(const std::string& path); // The folder must be empty.
// A file that has the new name already is replaced atomically.
bool rename_file(const std::string& from, const std::string& to);
bool make_directory(const std::string& path);
// Creates the folder and its parents. It is no failure when they exist.
bool make_directories(const std::string& path);
// Lists the names in the folder, sorted and without "." and "..". Returns false when the folder can't be read.
bool list_directory(const std::string& path, std::vector<std::string>& names);

// Creates an empty file whose name is the prefix, eight random digits and the suffix, and returns its path, or an empty
// text on failure. Only this user can read the file, unless for_others is set.
std::string make_unique_file(const std::string& folder, const std::string& prefix, const std::string& suffix = {},
                             bool for_others = false);

struct disk_space {
    int64_t block_size = 0;
    int64_t free_bytes = 0; // This much is still available to this user.
    int64_t total_bytes = 0;
    bool read_only = false;
};
bool get_disk_space(const std::string& path, disk_space& space);

// Returns the system's description of an errno value.
std::string system_error_text(int error);

} // namespace platform
