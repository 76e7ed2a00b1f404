// Named signals that reach every process of the user.
#pragma once

#include "platform/file.h"

namespace platform {

// A signal is a file of its name in runtime_folder(). The file exists while somebody offers the signal, and the signal
// is set while the file isn't empty. So a shell can set it too:
//     echo 1 > $XDG_RUNTIME_DIR/AbortJobSignal
class named_signal {
public:
    // Returns false when nobody has created the signal.
    bool open(const char* name);
    // Opens the signal, and creates it cleared when it is missing.
    bool create(const char* name);
    static void remove(const char* name);

    bool is_set() const { return m_file.is_open() && m_file.size() > 0; }
    // These work only on the object that called create().
    bool set() { return m_file.write_at(0, "1", 1); }
    bool reset() { return m_file.truncate(0); }

private:
    file m_file;
};

// Setting this signal aborts all jobs of this user.
constexpr const char* abort_job_signal = "AbortJobSignal";

} // namespace platform
