/*
 * Puts the SDK's rules on top of the platform layer: environment settings pass through dizGetEnv
 * and are then parsed, and files are read or replaced as a whole. Two things here belong to the
 * whole process: the memory reserve with its new-handler, and the receiver of debug messages. The
 * reserve does nothing until installGrowZone is called, and messages are dropped until a callback
 * is set.
 */
#include "controller/hostservices.h"

#include "controller/values/edlbuffer.h"
#include "controller/edlerror.h"
#include "controller/text/textencoding.h"
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/pendingfile.h"
#include "platform/random.h"
#include "platform/thread.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <mutex>
#include <new>

namespace DIZ {

namespace {

// The reserve is given up once; the failures after that go straight to the caller.
class GrowZone {
public:
    // Members are initialized in the order of their declaration, so the reserve is allocated
    // before the handler is installed. In the other order, a failure here would call the handler,
    // which needs the finished instance.
    GrowZone() : m_reserve(new char[reserveSize]), m_before(std::set_new_handler(handleFailure)) {}
    ~GrowZone() { std::set_new_handler(m_before); }

    static GrowZone& instance() {
        // Constructed by the first call only, which is why installing again has no effect.
        static GrowZone zone;
        return zone;
    }

private:
    static constexpr size_t reserveSize = 0x200000;

    // operator new calls this after a failure and tries again if it returns. The first time, the
    // reserve is freed before the throw, so the unwinding finds memory. The next time, the handler
    // removes itself and returns; operator new fails once more, finds no handler and throws by
    // itself.
    static void handleFailure() {
        GrowZone& zone = instance();
        // Allocations can fail in several threads at once, but only one may give up the reserve.
        std::lock_guard lock(zone.m_lock);
        if (zone.m_reserve) {
            zone.m_reserve.reset();
            throw std::bad_alloc();
        }
        std::set_new_handler(nullptr);
    }

    std::mutex m_lock;
    std::unique_ptr<char[]> m_reserve;
    std::new_handler m_before;
};

struct {
    std::atomic<DebugCallback> callback{nullptr};
    std::atomic<void*> context{nullptr};
} debugReceiver;

} // namespace

CEDLString dizGetEnv(const char* name) {
    constexpr size_t longest = 260;
    CEDLString value = platform::environment(name).value_or("");
    CEDLWString wide;
    // The length is counted after the conversion to UTF-16. A value that isn't valid UTF-8 is
    // treated like one that isn't set.
    if (!dizUtf8ToWide(value, wide) || wide.size() > longest)
        value.clear();
    return value;
}

bool dizGetEnvInt(const char* name, int32_t& value) {
    const CEDLString text = dizGetEnv(name);
    if (text.empty())
        return false;
    char* end;
    const long number = std::strtol(text.c_str(), &end, 10);
    // The first test catches a text without digits, such as " ", the second one with a rest, such
    // as "42x". Leading spaces are skipped by strtol, so " 42" is a number.
    if (end == text.c_str() || *end)
        return false;
    // Where long has 64 bits, 99999999999 still fits and is cut to 2147483647 here.
    value = int32_t(std::clamp<long>(number, INT32_MIN, INT32_MAX));
    return true;
}

uint32_t dizGetEnvCount(const char* name, uint32_t least, uint32_t usual) {
    int32_t value = 0;
    // The comparison has 64 bits because with 32 unsigned ones a value of -7 would become
    // 4294967289 and pass as large enough.
    return dizGetEnvInt(name, value) && value >= int64_t(least) ? uint32_t(value) : usual;
}

CEDLString dizGetFullPath(const CEDLString& path) {
    if (path.empty())
        return {};
    CEDLWString checked;
    // Only the success of the conversion matters; the wide text isn't used.
    if (!dizUtf8ToWide(path, checked))
        throwError(errInvalidUnicode);
    CEDLString full = platform::absolute_path(path);
    if (full.empty())
        throwError(errIO);
    return full;
}

CEDLString dizGetAppDataDirectory() {
    const CEDLString folder = platform::cache_folder();
    if (folder.empty())
        throwError(errUndefined);
    return folder + "/";
}

bool dizIsDirectory(const char* path) { return platform::is_directory(path); }

bool dizFileExists(const char* path) { return platform::file_exists(path); }

void dizReadWholeFile(const CEDLString& path, CEDLBuffer& content) {
    platform::file file;
    if (!file.open(path, platform::open_read) || !file.lock(false))
        throwError(errIO);
    const int64_t size = file.size();
    // The upper limit also keeps the cast to 32 bits from losing anything.
    if (size < 0 || size > INT32_MAX)
        throwError(errIO);
    content.resize(uint32_t(size));
    // A file that gives fewer bytes than its size promised is an error. The buffer has its new
    // size by then, so its old content is lost.
    if (file.read(content.data(), size_t(size)) != size)
        throwError(errIO);
}

void dizWriteWholeFile(const CEDLString& path, const CEDLBuffer& content) {
    // The old file is replaced in one step, because others may be reading it, or the disk may be full.
    platform::pending_file pending;
    platform::file file;
    // The order matters: each step runs only if those before it succeeded, and publish() comes
    // last. Closing is checked as well, since a write error may show up only there.
    if (!pending.create(path) || !file.open(pending.path(), platform::open_write) ||
        !file.write(content.data(), content.size()) || !file.close() || !pending.publish())
        throwError(errIO);
}

uint32_t dizRandom() { return platform::random_u32(); }

int32_t dizGetProcessorCount() {
    // The platform is asked once; later calls return the same count.
    static const int32_t count = platform::processor_count();
    return count;
}

void installGrowZone() { GrowZone::instance(); }

void setDebugCallback(DebugCallback callback, void* context) {
    debugReceiver.callback = nullptr;
    debugReceiver.context = context;
    // The callback is set after its context, so a message that sees the new callback finds its
    // context in place.
    debugReceiver.callback = callback;
}

bool hasDebugCallback() { return debugReceiver.callback.load(); }

int32_t dizDebugMessage(const char* function, const char* text) noexcept {
    // Loaded once, so the test and the call use the same pointer even if another thread clears the
    // callback in between.
    const DebugCallback callback = debugReceiver.callback;
    return callback && function && text ? callback(debugReceiver.context, function, text) : 0;
}

int32_t dizDebugMessagef(const char* function, const char* format, ...) noexcept {
    // Nothing is formatted when nobody listens. Otherwise the text is cut to the 1023 characters
    // that fit the buffer.
    if (!hasDebugCallback() || !format)
        return 0;
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    return dizDebugMessage(function, text);
}

} // namespace DIZ
