#include "controller/streams/opensourcefiles.h"

#include "controller/edlerror.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>

namespace DrunVexa {

namespace {

struct Register {
    std::mutex lock;
    bool on = true;
    std::map<DIZ::CEDLString, int64_t> counts; // The keys are absolute paths.
    // The path that each registration has counted. Asking the stream again could give another one: a relative name
    // changes its meaning with the working directory.
    std::multimap<const DIZ::IInputStream*, DIZ::CEDLString> paths;
};

// Streams may outlive the static objects.
Register& theRegister() {
    static auto* files = new Register;
    return *files;
}

DIZ::CEDLString pathOf(const DIZ::shared_ptr<DIZ::IInputStream>& stream) {
    DIZ::CEDLString path;
    if (stream->getFullFileName(path))
        return path;
    return stream->getFileName(path) ? platform::absolute_path(path) : DIZ::CEDLString();
}

// Tells whether two paths lead to one file because one of them is a link.
bool isSameFile(const DIZ::CEDLString& a, const DIZ::CEDLString& b) {
    std::error_code ignored;
    return std::filesystem::equivalent(a, b, ignored);
}

} // namespace

void registerOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream) {
    if (!stream)
        throwError(DIZ::errBadArguments);
    DIZ::CEDLString path = pathOf(stream);
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    if (!files.on || path.empty())
        return;
    ++files.counts[path];
    files.paths.emplace(stream.get(), path);
}

void unregisterOpenSourceFile(const DIZ::shared_ptr<DIZ::IInputStream>& stream) {
    if (!stream)
        throwError(DIZ::errBadArguments);
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    if (!files.on)
        return;
    auto registered = files.paths.find(stream.get());
    if (registered == files.paths.end()) {
        const DIZ::CEDLString path = pathOf(stream);
        if (path.empty())
            return;
        registered =
            std::find_if(files.paths.begin(), files.paths.end(), [&](const auto& each) { return each.second == path; });
        if (registered == files.paths.end())
            throwError(DIZ::errGeneral,
                       "Internal Error: Source is finished with a file that it never registered as open");
    }
    auto entry = files.counts.find(registered->second);
    if (--entry->second == 0)
        files.counts.erase(entry);
    files.paths.erase(registered);
}

void unregisterOpenSourceFileQuietly(const DIZ::shared_ptr<DIZ::IInputStream>& stream) noexcept {
    try {
        unregisterOpenSourceFile(stream);
    } catch (const std::exception&) {
        // The register was switched on meanwhile.
    }
}

bool isOpenSourceFile(const DIZ::CEDLString& path) {
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    if (!files.on || !platform::file_exists(path))
        return false;
    if (files.counts.contains(platform::absolute_path(path)))
        return true;
    // A connection may well be read and written at once.
    return !platform::is_special_file(path) &&
           std::any_of(files.counts.begin(), files.counts.end(),
                       [&](const auto& entry) { return isSameFile(path, entry.first); });
}

void setOpenSourceFileCheck(bool on) {
    Register& files = theRegister();
    std::lock_guard lock(files.lock);
    files.on = on;
}

} // namespace DrunVexa
