#include "platform/signal.h"

#include "platform/paths.h"

namespace platform {

namespace {

// Only who offers a signal makes the folder: looking for one leaves nothing behind.
std::string signal_path(const char* name, bool make_folder = false) {
    const std::string folder = runtime_folder(make_folder);
    return folder.empty() ? std::string() : folder + "/" + name;
}

} // namespace

bool named_signal::open(const char* name) { return m_file.open(signal_path(name), open_read); }

bool named_signal::create(const char* name) {
    return m_file.open(signal_path(name, true), open_read | open_write | open_create);
}

void named_signal::remove(const char* name) { remove_file(signal_path(name)); }

} // namespace platform
