/*
 * Puts POSIX calls behind a file object and a set of free functions that work on paths and keep no
 * state. The object's one piece of state is its descriptor, -1 when closed, so a file has to be
 * opened before the calls on its content make sense. Reads and writes pass a small lambda to
 * read_all or write_all, which call it until the whole size is moved; the lambda alone decides
 * between the file position and a place of its own. open_temporary leans on make_unique_file and
 * on open when the file system has no nameless files.
 */
#include "platform/file.h"

#include "platform/random.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

namespace platform {

namespace {

// The kernel moves at most this much in one call.
constexpr size_t largest_transfer = 0x7ffff000;

// Fits calls that report failure with a negative result and leave the reason in errno. A signal
// that arrives before such a call has done anything makes it fail with EINTR; asking again is then
// harmless. close() must not go through here.
template<class Call> auto retry(Call call) {
    auto result = call();
    while (result < 0 && errno == EINTR)
        result = call();
    return result;
}

// Hands the call the number of bytes done so far, which pread needs for its place and read
// ignores. An error after some pieces gives -1, not the count so far, though those pieces are in
// the buffer already.
template<class Call> int64_t read_all(void* data, size_t size, Call call) {
    size_t done = 0;
    while (done < size) {
        size_t part = std::min(size - done, largest_transfer);
        ssize_t count = retry([&] { return call(static_cast<char*>(data) + done, part, done); });
        if (count < 0)
            return -1;
        // Zero bytes mean the end of the file. Pipes may give less than was asked for earlier than
        // that, so a short count alone just leads to another round.
        if (count == 0)
            break;
        done += static_cast<size_t>(count);
    }
    return static_cast<int64_t>(done);
}

template<class Call> bool write_all(const void* data, size_t size, Call call) {
    size_t done = 0;
    while (done < size) {
        size_t part = std::min(size - done, largest_transfer);
        ssize_t count = retry([&] { return call(static_cast<const char*>(data) + done, part, done); });
        // A write that moves nothing sets no errno. Going on could loop forever, so it is reported
        // as a full disk.
        if (count <= 0) {
            if (count == 0)
                errno = ENOSPC;
            return false;
        }
        done += static_cast<size_t>(count);
    }
    return true;
}

} // namespace

// The old file is closed first and stays closed when the new one can't be opened. Without
// open_write the file is opened for reading, whether open_read is given or not.
bool file::open(const std::string& path, unsigned flags) {
    close();
    int mode = O_RDONLY;
    if (flags & open_write)
        mode = flags & open_read ? O_RDWR : O_WRONLY;
    if (flags & open_create)
        mode |= O_CREAT;
    if (flags & open_exclusive)
        mode |= O_EXCL;
    if (flags & open_truncate)
        mode |= O_TRUNC;
    if (flags & open_append)
        mode |= O_APPEND;
    // O_CLOEXEC keeps the descriptor out of programs that this process starts. The mode counts
    // only for a file created here, less the user's mask.
    int handle = retry([&] { return ::open(path.c_str(), mode | O_CLOEXEC, 0666); });
    if (handle < 0)
        return false;
    struct stat state;
    int error = 0;
    // The system lets folders be opened for reading, so they have to be turned away here. The name
    // is removed last, when the descriptor is known to belong to something other than a folder.
    if (fstat(handle, &state) != 0)
        error = errno;
    else if (S_ISDIR(state.st_mode))
        error = EISDIR;
    else if ((flags & open_delete_on_close) && unlink(path.c_str()) != 0)
        error = errno;
    if (error) {
        ::close(handle);
        // close() may change errno, so the reason is put back after it.
        errno = error;
        return false;
    }
    // Set only after the checks have passed: a failed open leaves the object closed.
    m_handle = handle;
    return true;
}

bool file::open_temporary(const std::string& folder) {
    close();
    const std::string place = folder.empty() ? "." : folder;
    // O_TMPFILE takes the folder, not a file name. A failure stores -1, which is the closed state,
    // so nothing has to be undone.
    m_handle = retry([&] { return ::open(place.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600); });
    if (m_handle >= 0)
        return true;
    // Some file systems have no nameless files.
    if (errno != EOPNOTSUPP && errno != EISDIR && errno != EINVAL)
        return false;
    // Here the file has a name for a moment: make_unique_file creates and closes it, then open()
    // takes it up again and removes the name.
    const std::string name = make_unique_file(place, "tmp");
    return !name.empty() && open(name, open_read | open_write | open_delete_on_close);
}

bool file::close() {
    if (m_handle < 0)
        return true;
    // Never closed twice: after EINTR the descriptor is gone all the same.
    return ::close(std::exchange(m_handle, -1)) == 0 || errno == EINTR;
}

int64_t file::read(void* data, size_t size) {
    return read_all(data, size, [&](char* to, size_t part, size_t) { return ::read(m_handle, to, part); });
}

bool file::write(const void* data, size_t size) {
    return write_all(data, size, [&](const char* from, size_t part, size_t) { return ::write(m_handle, from, part); });
}

bool file::seek(int64_t position) { return lseek(m_handle, position, SEEK_SET) >= 0; }

int64_t file::read_at(int64_t position, void* data, size_t size) const {
    // pread leaves the file position alone, so each round has to name its own place: the start
    // plus what is done.
    return read_all(data, size, [&](char* to, size_t part, size_t done) {
        return pread(m_handle, to, part, position + static_cast<int64_t>(done));
    });
}

bool file::write_at(int64_t position, const void* data, size_t size) {
    return write_all(data, size, [&](const char* from, size_t part, size_t done) {
        return pwrite(m_handle, from, part, position + static_cast<int64_t>(done));
    });
}

int64_t file::size() const {
    struct stat state;
    return fstat(m_handle, &state) == 0 ? state.st_size : -1;
}

int64_t file::modified() const {
    struct stat state;
    return fstat(m_handle, &state) == 0 ? state.st_mtim.tv_sec : -1;
}

// The number is unsigned, so failure shows as 0 and not as -1 like in size().
uint64_t file::number() const {
    struct stat state;
    return fstat(m_handle, &state) == 0 ? state.st_ino : 0;
}

bool file::truncate(int64_t size) {
    return retry([&] { return ftruncate(m_handle, size); }) == 0;
}

bool file::lock(bool exclusive) {
    // This kind of lock belongs to the open file, not to the process: closing another descriptor doesn't drop it.
    struct flock range {};
    // The zeros left in the structure matter: start 0 and length 0 cover the file however far it
    // grows, and this kind of lock demands a process number of 0. A shared lock needs a file
    // opened for reading, an exclusive one a file opened for writing.
    range.l_type = exclusive ? F_WRLCK : F_RDLCK;
    range.l_whence = SEEK_SET;
    if (retry([&] { return fcntl(m_handle, F_OFD_SETLKW, &range); }) == 0)
        return true;
    // Some network file systems and sandboxes have no locks. Their files can still be read and written.
    return errno == ENOLCK || errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP;
}

// An empty result stands for an empty file as well as for a failure.
std::vector<uint8_t> read_file(const std::string& path, int64_t most) {
    file whole;
    // The size is checked before memory is taken. A file that shrinks before the read gives a
    // short count and is dropped.
    const int64_t size = whole.open(path, open_read) ? whole.size() : -1;
    if (size < 0 || size > most)
        return {};
    std::vector<uint8_t> bytes(static_cast<size_t>(size));
    if (whole.read(bytes.data(), bytes.size()) != size)
        bytes.clear();
    return bytes;
}

bool get_file_info(const std::string& path, file_info& info) {
    struct stat state;
    if (stat(path.c_str(), &state) != 0)
        return false;
    info.directory = S_ISDIR(state.st_mode);
    // access() also notices a read-only file system, which the permission bits don't show. It asks
    // for the real user, not the effective one.
    info.writable = access(path.c_str(), W_OK) == 0;
    info.size = state.st_size;
    info.modified = state.st_mtim.tv_sec;
    // Installers and copies keep the time at which the content was made. What they put in place has changed now.
    info.changed = std::max(state.st_mtim.tv_sec, state.st_ctim.tv_sec);
    info.accessed = state.st_atim.tv_sec;
    info.number = state.st_ino;
    return true;
}

bool is_special_file(const std::string& path) {
    struct stat state;
    return stat(path.c_str(), &state) == 0 && !S_ISDIR(state.st_mode) && !S_ISREG(state.st_mode);
}

// stat follows links, so a link to nothing counts as missing.
bool file_exists(const std::string& path) {
    struct stat state;
    return stat(path.c_str(), &state) == 0 && !S_ISDIR(state.st_mode);
}

bool is_directory(const std::string& path) {
    struct stat state;
    return stat(path.c_str(), &state) == 0 && S_ISDIR(state.st_mode);
}

bool remove_file(const std::string& path) { return unlink(path.c_str()) == 0; }

bool remove_directory(const std::string& path) { return rmdir(path.c_str()) == 0; }

// Works within one file system only; across two it fails with EXDEV.
bool rename_file(const std::string& from, const std::string& to) { return rename(from.c_str(), to.c_str()) == 0; }

bool make_directory(const std::string& path) { return mkdir(path.c_str(), 0777) == 0; }

bool make_directories(const std::string& path) {
    // Starts at 1 so that a leading '/' doesn't yield an empty parent. "/a/b/c" makes "/a" and
    // "/a/b" here and the whole path after the loop.
    for (size_t end = path.find('/', 1); end != std::string::npos; end = path.find('/', end + 1)) {
        const std::string parent = path.substr(0, end);
        // Whatever mkdir complains about, an existing folder is good enough. This also covers
        // another process that makes the same folder at the same time.
        if (mkdir(parent.c_str(), 0777) != 0 && !is_directory(parent))
            return false;
    }
    return mkdir(path.c_str(), 0777) == 0 || is_directory(path);
}

bool list_directory(const std::string& path, std::vector<std::string>& names) {
    names.clear();
    DIR* folder = opendir(path.c_str());
    if (!folder)
        return false;
    // readdir returns null at the end and on an error alike; only errno tells them apart. It must
    // be zero before each call, hence the second reset in the loop.
    errno = 0;
    while (const dirent* entry = readdir(folder)) {
        if (std::strcmp(entry->d_name, ".") != 0 && std::strcmp(entry->d_name, "..") != 0)
            names.emplace_back(entry->d_name);
        errno = 0;
    }
    // Kept because closing and sorting may change errno. After an error the names read so far stay
    // in the list.
    int error = errno;
    closedir(folder);
    std::sort(names.begin(), names.end());
    errno = error;
    return error == 0;
}

std::string make_unique_file(const std::string& folder, const std::string& prefix, const std::string& suffix,
                             bool for_others) {
    const mode_t mode = for_others ? 0666 : 0600; // less what the user's mask takes away
    // Only a name that is taken leads to another try. Other errors, such as a missing folder,
    // would come back each time.
    for (int attempt = 0; attempt < 100; ++attempt) {
        // Eight hexadecimal digits and the closing zero.
        char middle[9];
        std::snprintf(middle, sizeof middle, "%08x", random_u32());
        const std::string name = (folder.empty() ? "." : folder) + "/" + prefix + middle + suffix;
        // O_EXCL makes the test for the name and its creation one step, so two processes can't get
        // the same file. It refuses links too, even those to nothing.
        int handle = retry([&] { return ::open(name.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, mode); });
        if (handle >= 0) {
            ::close(handle);
            return name;
        }
        if (errno != EEXIST)
            break;
    }
    return {};
}

bool get_disk_space(const std::string& path, disk_space& space) {
    struct statvfs state;
    if (statvfs(path.c_str(), &state) != 0)
        return false;
    space.block_size = static_cast<int64_t>(state.f_frsize);
    // f_bavail leaves out the blocks kept for root. Both block counts are in units of f_frsize,
    // not f_bsize.
    space.free_bytes = static_cast<int64_t>(state.f_bavail * state.f_frsize);
    space.total_bytes = static_cast<int64_t>(state.f_blocks * state.f_frsize);
    space.read_only = state.f_flag & ST_RDONLY;
    return true;
}

std::string system_error_text(int error) {
    char text[256];
    // The GNU form returns the text, which may lie outside the buffer, so the result is used and
    // not the buffer.
    return strerror_r(error, text, sizeof text);
}

} // namespace platform
