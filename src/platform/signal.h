// Named signals that reach every process of the user.
#pragma once

#include "platform/file.h"

namespace platform {

// The signal is a file of that name in runtime_folder(): there while somebody offers it, set while it holds anything.
// So a shell can set it too: echo 1 > $XDG_RUNTIME_DIR/AbortJobSignal
class named_signal {
public:
    // False when nobody has created it.
    bool open(const char* name);
    // Creates it, cleared, when it is missing.
    bool create(const char* name);
    static void remove(const char* name);

    bool is_set() const { return m_file.is_open() && m_file.size() > 0; }
    // Only through the object that called create().
    bool set() { return m_file.write_at(0, "1", 1); }
    bool reset() { return m_file.truncate(0); }

private:
    file m_file;
};

// Set by whoever wants to abort all jobs of this user.
constexpr const char* abort_job_signal = "AbortJobSignal";

} // namespace platform
