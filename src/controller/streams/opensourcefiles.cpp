#include "controller/streams/opensourcefiles.h"

#include "controller/edlerror.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <map>
#include <mutex>

namespace DrunVexa {

namespace {

struct Register {
    std::mutex lock;
    bool on = true;
    std::map<DIZ::CEDLString, int64_t> counts; // by absolute path
};

// Streams may outlive the static objects.
Register& theRegister() {
    static auto* files = new Register;
    return *files;
}

DIZ::CEDLString pathOf(const DIZ::shared_ptr<DIZ::IInputStream>& stream) {
    if (!stream)
        throwError(DIZ::errBadArguments);
    DIZ::CEDLString path;
    if (stream->getFullFileName(path))
        return path;
    return stream->getFileName(path) ? platform::absolute_path(path) : DIZ::CEDLString();
}

} // namespace

void registerOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream) {
    DIZ::CEDLString path = pathOf(stream);
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    if (files.on && !path.empty())
        ++files.counts[path];
}

void unregisterOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream) {
    DIZ::CEDLString path = pathOf(stream);
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    if (!files.on || path.empty())
        return;
    auto entry = files.counts.find(path);
    if (entry == files.counts.end())
        throwError(DIZ::errGeneral, "Internal Error: Source is finished with a file that it never registered as open");
    if (--entry->second == 0)
        files.counts.erase(entry);
}

bool isOpenSourceFile(const DIZ::CEDLString& path) {
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    return files.on && platform::file_exists(path) && files.counts.contains(platform::absolute_path(path));
}

void setOpenSourceFileCheck(bool on) {
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    files.on = on;
}

} // namespace DrunVexa
