#include "platform/pendingfile.h"

#include "platform/file.h"
#include "platform/random.h"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

namespace platform {

namespace {

// With its final slash.
std::string folder_around(const std::string& name) {
    const size_t slash = name.rfind('/');
    return slash == name.npos ? "./" : name.substr(0, slash + 1);
}

bool add_name(const std::string& path, const std::string& name) {
    return linkat(AT_FDCWD, path.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

// A link can't replace a file, so the new one takes a hidden name for a moment.
bool add_name_replacing(const std::string& path, const std::string& name) {
    if (add_name(path, name))
        return true;
    if (errno != EEXIST)
        return false;
    const std::string hidden = folder_around(name) + ".vexa" + make_uuid_text() + ".part";
    if (!add_name(path, hidden))
        return false;
    if (rename_file(hidden, name))
        return true;
    const int reason = errno;
    remove_file(hidden);
    errno = reason;
    return false;
}

} // namespace

pending_file::~pending_file() {
    if (m_nameless >= 0)
        ::close(m_nameless);
    else if (!m_path.empty())
        remove_file(m_path);
}

bool pending_file::create(const std::string& name) {
    m_name = name;
    m_nameless = ::open(folder_around(name).c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666);
    if (m_nameless >= 0) {
        m_path = "/proc/self/fd/" + std::to_string(m_nameless);
        if (file_exists(m_path))
            return true;
        ::close(std::exchange(m_nameless, -1)); // Without /proc it could be neither opened nor named.
    }
    m_path = make_unique_file(folder_around(name), ".vexa", ".part", true);
    return !m_path.empty();
}

bool pending_file::publish() {
    if (!(m_nameless >= 0 ? add_name_replacing(m_path, m_name) : rename_file(m_path, m_name)))
        return false;
    m_path.clear();
    return true;
}

} // namespace platform
