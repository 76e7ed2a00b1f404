#include "platform/process.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>

extern "C" { // Some versions of this header lack it.
#include <sys/pidfd.h>
}

namespace platform {

namespace {

// A crash is expected here: it leaves no dump, calls none of the program's handlers and says nothing.
void prepare_for_crash() {
    for (const int crash : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT})
        signal(crash, SIG_DFL);
    const rlimit none{0, 0};
    setrlimit(RLIMIT_CORE, &none);
    prctl(PR_SET_PDEATHSIG, SIGKILL); // Nobody would wait for the result any more.
    const int nowhere = open("/dev/null", O_WRONLY);
    dup2(nowhere, STDOUT_FILENO);
    dup2(nowhere, STDERR_FILENO);
}

// Returns when the process has ended, or has been told to. A number may soon belong to another process if somebody else
// has waited for this one, but the handle never does. Kernels without such handles let the work end by itself.
void watch(pid_t process, const std::function<bool()>& should_stop) {
    constexpr int milliseconds_between_questions = 50;
    const int handle = pidfd_open(process, 0);
    if (handle < 0)
        return;
    pollfd end{.fd = handle, .events = POLLIN, .revents = 0};
    int ended = 0;
    while (ended == 0 || (ended < 0 && errno == EINTR)) {
        if (should_stop()) {
            pidfd_send_signal(handle, SIGKILL, nullptr, 0);
            break;
        }
        ended = poll(&end, 1, milliseconds_between_questions);
    }
    close(handle);
}

} // namespace

void occupy_standard_streams() {
    for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0)
            open("/", O_PATH); // It gets the lowest free number, and refuses to be read or written.
}

shared_memory::shared_memory(size_t size) : m_size(size) {
    void* const start = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (start != MAP_FAILED)
        m_start = static_cast<uint8_t*>(start);
}

bool run_apart(const std::function<bool()>& work, const std::function<bool()>& should_stop) {
    // The exit status may go to somebody else, as programs can wait for all their processes at once.
    const shared_memory succeeded(1);
    const pid_t copy = succeeded.get() ? fork() : -1;
    if (copy < 0)
        return work();
    if (copy == 0) {
        prepare_for_crash();
        *succeeded.get() = work();
        _exit(0);
    }
    if (should_stop)
        watch(copy, should_stop);
    while (waitpid(copy, nullptr, 0) < 0 && errno == EINTR) {
    }
    return *succeeded.get();
}

} // namespace platform
