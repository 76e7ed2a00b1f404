#include "platform/pendingfile.h"

#include "platform/file.h"
#include "platform/paths.h"
#include "platform/random.h"

#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <tuple>
#include <unistd.h>
#include <utility>
#include <vector>

namespace platform {

namespace {

// The result ends with a slash.
std::string folder_around(const std::string& name) {
    const size_t slash = name.rfind('/');
    return slash == name.npos ? "./" : name.substr(0, slash + 1);
}

// The files of /proc have no folder of their own to be replaced in: "/dev/stdout" leads to what is open there.
bool is_open_file(const std::string& link) {
    struct statfs state;
    return statfs(folder_around(link).c_str(), &state) == 0 && state.f_type == PROC_SUPER_MAGIC;
}

// Replaces the name of a symbolic link by the name that it leads to, which need not exist yet.
bool follow_links(std::string& name) {
    constexpr int most_links = 40; // More are taken for a circle, as the system does.
    for (int links = 0; links <= most_links; ++links) {
        std::string target(PATH_MAX, '\0');
        const ssize_t length = is_open_file(name) ? 0 : readlink(name.c_str(), target.data(), target.size());
        if (length <= 0)
            return true;
        target.resize(static_cast<size_t>(length));
        name = is_absolute_path(target) ? target : folder_around(name) + target;
    }
    errno = ELOOP;
    return false;
}

bool add_name(const std::string& path, const std::string& name) {
    return linkat(AT_FDCWD, path.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

// These are the names of the hidden files. Whoever takes a name out of its slot owns it, so that a signal handler never
// reads one that another thread has freed.
constexpr size_t most_listed = 256; // Further files are only removed by their destructors.
std::atomic<char*> hidden_names[most_listed];
static_assert(std::atomic<char*>::is_always_lock_free);

std::atomic<char*>* list_hidden_name(const std::string& path) {
    char* const name = strdup(path.c_str());
    for (std::atomic<char*>& slot : hidden_names) {
        char* empty = nullptr;
        if (name && slot.compare_exchange_strong(empty, name))
            return &slot;
    }
    std::free(name);
    return nullptr;
}

void unlist_hidden_name(std::atomic<char*>* slot) {
    if (slot)
        std::free(slot->exchange(nullptr));
}

// A link can't replace a file, so the new one takes a hidden name for a moment.
bool add_name_replacing(const std::string& path, const std::string& name) {
    if (add_name(path, name))
        return true;
    if (errno != EEXIST)
        return false;
    const std::string hidden = folder_around(name) + ".vexa" + make_uuid_text() + ".part";
    std::atomic<char*>* const listed = list_hidden_name(hidden);
    const bool is_replaced = add_name(path, hidden) && rename_file(hidden, name);
    if (!is_replaced) {
        const int reason = errno;
        remove_file(hidden);
        errno = reason;
    }
    unlist_hidden_name(listed);
    return is_replaced;
}

bool may_overwrite(const std::string& name) {
    file_info info;
    return get_file_info(name, info) && !info.directory && info.writable;
}

// Room for the whole content is reserved before the old one is touched, so that a full disk costs nothing.
bool overwrite(const std::string& name, const std::string& content) {
    file from, to;
    if (!from.open(content, open_read) || !to.open(name, open_write))
        return false;
    const int64_t size = from.size();
    if (size > 0 && fallocate(to.handle(), FALLOC_FL_KEEP_SIZE, 0, size) != 0 && errno != EOPNOTSUPP)
        return false;
    std::vector<char> block(1 << 20);
    for (int64_t at = 0; at < size;) {
        const int64_t got = from.read(block.data(), block.size());
        if (got <= 0 || !to.write(block.data(), size_t(got)))
            return false;
        at += got;
    }
    return to.truncate(size) && to.close();
}

// The system has restored the signal's default action, which follows when this function returns.
void remove_hidden_files(int signal) {
    for (std::atomic<char*>& slot : hidden_names)
        if (const char* name = slot.exchange(nullptr))
            unlink(name);
    raise(signal);
}

} // namespace

void remove_pending_files_on_signals() {
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGPIPE, SIGTERM, SIGXCPU, SIGXFSZ}) {
        struct sigaction action = {};
        if (sigaction(signal, nullptr, &action) != 0 || action.sa_handler != SIG_DFL)
            continue;
        action.sa_handler = remove_hidden_files;
        action.sa_flags = static_cast<int>(SA_RESETHAND);
        sigaction(signal, &action, nullptr);
    }
}

pending_file::~pending_file() { discard(); }

void pending_file::discard() {
    if (m_nameless >= 0)
        ::close(std::exchange(m_nameless, -1));
    else if (!m_path.empty())
        remove_file(m_path);
    forget_path();
}

void pending_file::forget_path() {
    m_path.clear();
    unlist_hidden_name(std::exchange(m_listed, nullptr));
}

bool pending_file::create(const std::string& name) {
    m_name = name;
    m_overwrites = false;
    if (!follow_links(m_name))
        return false;
    // Who protects a file from being written doesn't want it to be replaced either.
    if (file_exists(m_name) && faccessat(AT_FDCWD, m_name.c_str(), W_OK, AT_EACCESS) != 0)
        return false;
    if (create_in(folder_around(m_name)))
        return true;
    const int reason = errno;
    m_overwrites = may_overwrite(m_name);
    if (m_overwrites && create_in(temp_folder() + "/"))
        return true;
    errno = reason;
    return false;
}

bool pending_file::create_in(const std::string& folder) {
    m_nameless = ::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666);
    if (m_nameless >= 0) {
        m_path = "/proc/self/fd/" + std::to_string(m_nameless);
        if (file_exists(m_path))
            return true;
        ::close(std::exchange(m_nameless, -1)); // Without /proc it could be neither opened nor named.
    }
    m_path = make_unique_file(folder, ".vexa", ".part", true);
    if (m_path.empty())
        return false;
    m_listed = list_hidden_name(m_path);
    return true;
}

bool pending_file::publish() {
    if (!m_overwrites) {
        struct stat replaced;
        if (stat(m_name.c_str(), &replaced) == 0 && S_ISREG(replaced.st_mode)) {
            // What root replaces stays its owner's. Others may only keep a group that they belong to.
            if (chown(m_path.c_str(), replaced.st_uid, replaced.st_gid) != 0)
                std::ignore = chown(m_path.c_str(), uid_t(-1), replaced.st_gid);
            chmod(m_path.c_str(), replaced.st_mode & 0777);
        }
        if (m_nameless >= 0 ? add_name_replacing(m_path, m_name) : rename_file(m_path, m_name)) {
            forget_path();
            return true;
        }
        if (errno != EBUSY) // That is a file on which another is mounted, as containers do.
            return false;
    }
    if (!overwrite(m_name, m_path))
        return false;
    discard();
    return true;
}

} // namespace platform
