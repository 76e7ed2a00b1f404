// A file that appears under its name only when it is whole.
#pragma once

#include <atomic>
#include <string>

namespace platform {

// Until it is published the file has no name, so nothing stays behind however the process ends. Where the file system
// has no nameless files, as on network drives, it has a hidden name. The destructor removes that, and so does a signal
// that ends the process, if the program asked for it.
//
// Where the name is a symbolic link, the link stays, and the file that it leads to is replaced or made.
//
// A replaced file passes its permissions on. One that this user may not write is not replaced.
//
// A file that can be written but not replaced, because its folder is closed to this user, is overwritten in the end.
// Only then can a kill leave it half written.
class pending_file {
public:
    pending_file() = default;
    pending_file(const pending_file&) = delete;
    pending_file& operator=(const pending_file&) = delete;
    ~pending_file();

    // Makes an empty file in the folder where the published one will be. On failure errno has the reason.
    bool create(const std::string& name);
    // Returns the path by which this process opens the file meanwhile. It is empty before `create` and after `publish`.
    const std::string& path() const { return m_path; }
    // Gives the file its name, and replaces a file of that name in one step if it can be replaced.
    bool publish();

private:
    bool create_in(const std::string& folder); // The name must end with a slash.
    void discard();
    void forget_path(); // The file was removed, or has its final name.

    std::string m_name, m_path;
    bool m_overwrites = false;
    int m_nameless = -1; // The descriptor that keeps a nameless file alive.
    // The slot in the list of names that a signal removes, or null.
    std::atomic<char*>* m_listed = nullptr;
};

// From now on the signals by which users, pipes and limits end a process remove all hidden files first. Signals that
// the process ignores, or has a handler for, stay as they are.
void remove_pending_files_on_signals();

} // namespace platform
