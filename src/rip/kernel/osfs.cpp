// The host's files, for programs. Whatever a program writes in a name, it stays below the directories of the device:
// an absolute name means a place below one of them, "../" can't climb out, and neither can links.
#include "platform/environment.h"
#include "platform/file.h"
#include "platform/paths.h"
#include "platform/pendingfile.h"
#include "rip/kernel/context.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/vm.h"

#include <cerrno>
#include <filesystem>

namespace rip {

namespace {

// One open file of the host. Failing calls pass through trouble, which keeps the system's message
// for failure_text until the next failure replaces it.
class os_handle final : public fs_handle {
public:
    os_handle(platform::file opened, std::string temporary, std::unique_ptr<platform::pending_file> pending)
        : file(std::move(opened)), temporary(std::move(temporary)), pending(std::move(pending)) {}
    ~os_handle() override {
        // Closed by hand because the member's own destructor would run after this body, and some
        // systems refuse to remove a file that is still open.
        file.close();
        if (!temporary.empty())
            platform::remove_file(temporary);
    }

    // Returns the number of bytes read, -1 at the end of the file and -2 after an error.
    int64_t read(rip_context*, uint8_t* to, int64_t n) override {
        int64_t got = file.read(to, static_cast<size_t>(n));
        if (got < 0)
            return trouble(-2);
        return got > 0 ? got : -1;
    }
    // trouble(0) records the message and yields false, so the whole expression is false just when
    // the write failed. The other calls below use the same form.
    bool write(rip_context*, const uint8_t* from, int64_t n) override {
        return file.write(from, static_cast<size_t>(n)) || trouble(0);
    }
    bool seek(rip_context*, int64_t position) override { return file.seek(position) || trouble(0); }
    int64_t size(rip_context*) override { return file.size(); }
    bool truncate(rip_context*, int64_t length) override { return file.truncate(length) || trouble(0); }
    // A file without a pending copy was written in place and has nothing to publish.
    bool complete(rip_context*) override { return !pending || pending->publish() || trouble(0); }
    const char* failure_text() const override { return text.c_str(); }

private:
    // Must directly follow the failed call, before something else changes errno.
    int trouble(int answer) {
        text = platform::system_error_text(errno);
        return answer;
    }

    platform::file file;
    std::string temporary;                           // removed in the end
    std::unique_ptr<platform::pending_file> pending; // Only a file that was opened with mode_whole has one.
    std::string text;
};

// Serves names from a list of root directories. Existing files are looked for in the order of the
// list, new ones go below the first root, and names become host paths through below, which refuses
// those that lead out.
class os_volume final : public fs_volume {
public:
    os_volume(std::string_view directories, bool read_only) : read_only(read_only) {
        params.search_order = 2;
        params.writable = !read_only;
        for (;;) {
            size_t comma = directories.find(',');
            // An empty piece of the list stands for the current directory: "a,,b" gives three
            // roots, and an empty list gives one.
            std::string root = platform::absolute_path(
                directories.substr(0, comma).empty() ? "." : std::string(directories.substr(0, comma)));
            // The root "/" is kept as an empty string, so that appending "/name" doesn't give two
            // slashes. A directory without an absolute path is left out.
            if (!root.empty())
                roots.push_back(root == "/" ? std::string() : std::move(root));
            if (comma == std::string_view::npos)
                break;
            directories.remove_prefix(comma + 1);
        }
    }

    ps_value open(rip_context* ctx, std::string_view name, std::string_view full_name, uint32_t mode) override {
        // With this variable set in the environment, temporary files lose their mark and stay on
        // the disk for inspection.
        if (platform::environment("DEBUGTEMPFILES"))
            mode &= ~uint32_t{mode_temporary};
        return fs_volume::open(ctx, name, full_name, mode);
    }

    std::unique_ptr<fs_handle> open_handle(rip_context* ctx, std::string_view name, uint32_t mode,
                                           rip_status* error) override {
        *error = rip_status::undefinedfilename;
        const bool writes = mode & (mode_write | mode_append);
        // mode_temporary is refused as well, because its handle removes the file in the end. The
        // error is the same as for a name that doesn't exist.
        if (read_only && mode & (mode_write | mode_append | mode_create | mode_truncate | mode_temporary))
            return nullptr;
        // A file that exists below some root is used even with mode_create; the first root gets a
        // new file only when none has the name.
        std::string path = find(name);
        if (path.empty()) {
            if (mode & mode_create)
                path = place_for(name);
            if (path.empty())
                return nullptr;
            if (!platform::make_directories(path.substr(0, path.rfind('/')))) {
                *error = report(ctx, name);
                return nullptr;
            }
        } else if (platform::is_directory(path)) {
            *error = rip_status::invalidfileaccess;
            return nullptr;
        }
        // Writers may read too. Creating and truncating count only together with writing, so a
        // reader can't empty a file by its mode.
        unsigned flags = writes ? platform::open_read | platform::open_write : platform::open_read;
        if (writes && mode & mode_create)
            flags |= platform::open_create;
        if (writes && mode & mode_truncate)
            flags |= platform::open_truncate;
        platform::file file;
        std::unique_ptr<platform::pending_file> pending;
        // The data goes to a pending file first and reaches the real name through complete.
        // Special files such as devices are opened directly, since another file can't take their
        // place.
        if (mode & mode_whole && !platform::is_special_file(path))
            pending = std::make_unique<platform::pending_file>();
        // A missing file or directory on the path counts as an unknown name. For other failures
        // report reads errno, so nothing may come between.
        if ((pending && !pending->create(path)) || !file.open(pending ? pending->path() : path, flags)) {
            *error = errno == ENOENT || errno == ENOTDIR ? rip_status::undefinedfilename : report(ctx, name);
            return nullptr;
        }
        // What the handle removes is the final path, not the one of the pending file.
        return std::make_unique<os_handle>(std::move(file), mode & mode_temporary ? path : std::string(),
                                           std::move(pending));
    }

    rip_status status(rip_context*, std::string_view name, fs_status& status) override {
        platform::file_info info;
        std::string path = find(name);
        if (path.empty() || !platform::get_file_info(path, info))
            return rip_status::undefinedfilename;
        status = {info.directory ? 0 : info.size, info.accessed, info.modified, info.directory};
        return rip_status::ok;
    }

    rip_status remove(rip_context* ctx, std::string_view name) override {
        std::string path = read_only ? std::string() : find(name);
        if (path.empty())
            return rip_status::undefinedfilename;
        return platform::remove_file(path) ? rip_status::ok : report(ctx, name);
    }

    rip_status rename(rip_context* ctx, std::string_view from, std::string_view to) override {
        if (read_only)
            return rip_status::unimplemented;
        // The new name goes below the root where the old one was found. With roots /a and /b,
        // renaming x that lies in /b to y gives /b/y.
        const std::string* root = nullptr;
        const std::string old_path = find(from, &root);
        if (old_path.empty())
            return rip_status::undefinedfilename;
        const std::string new_path = below(*root, to);
        if (new_path.empty())
            return rip_status::invalidfileaccess;
        return platform::rename_file(old_path, new_path) ? rip_status::ok : report(ctx, from);
    }

    // Merges the directory from all roots, so a name that two of them have appears twice. Roots
    // without the directory are passed over, and the result is ok even if none has it.
    rip_status list(rip_context*, std::string_view directory, std::vector<fs_entry>& entries) override {
        for (const std::string& root : roots) {
            std::string path = below(root, directory);
            std::vector<std::string> names;
            if (path.empty() || !platform::list_directory(path, names))
                continue;
            for (std::string& name : names)
                if (!name.starts_with('.')) {
                    // Asked before the name is moved into the entry, which leaves the string
                    // unspecified.
                    bool is_directory = platform::is_directory(path + '/' + name);
                    entries.push_back({std::move(name), is_directory});
                }
        }
        return rip_status::ok;
    }

    rip_status get_params(rip_context* ctx, ps_value dict) override {
        platform::disk_space space;
        // The figures describe the first root alone. The block size is a divisor below, so zero is
        // refused; params then keeps the values it had.
        if (!roots.empty() && platform::get_disk_space(roots[0].empty() ? "/" : roots[0], space) && space.block_size) {
            params.block_size = space.block_size;
            params.free = space.free_bytes / space.block_size;
            params.logical_size = params.physical_size = space.total_bytes / space.block_size;
            params.writable = !read_only && !space.read_only;
        }
        return fs_volume::get_params(ctx, dict);
    }

    bool has_utf8_names() const override { return true; }

private:
    // The path of a name below a root, or nothing when it would lead out.
    static std::string below(const std::string& root, std::string_view name) {
        // The host's calls would stop at a zero byte and open another path than the one checked
        // here.
        if (name.find('\0') != std::string_view::npos)
            return {};
        // Accepts a full host path too: below /data, "/data/x" becomes "/x". The test for the
        // slash keeps "/database" from being cut.
        if (!root.empty() && name.starts_with(root) && (name.size() == root.size() || name[root.size()] == '/'))
            name.remove_prefix(root.size());
        // Dots are resolved in the text before the disk is asked: "a/./b/../c" becomes a and c,
        // while "../c" finds no part to take back and is refused.
        std::vector<std::string_view> parts;
        while (!name.empty()) {
            std::string_view part = name.substr(0, name.find('/'));
            // The last part has no slash behind it, so the step is held to what remains.
            name.remove_prefix(std::min(name.size(), part.size() + 1));
            if (part.empty() || part == ".")
                continue;
            if (part != "..")
                parts.push_back(part);
            else if (parts.empty())
                return {};
            else
                parts.pop_back();
        }
        std::string path = root;
        for (std::string_view part : parts)
            path.append("/").append(part);
        if (path.empty())
            path = "/";
        return stays_below(root, path) ? path : std::string();
    }

    static bool stays_below(const std::string& root, const std::string& path) {
        if (root.empty())
            return true; // the host has given everything
        std::error_code error;
        std::string real_root = std::filesystem::canonical(root, error).string();
        if (error)
            return false;
        // The weak form resolves the part that exists and keeps the rest, so the name of a new
        // file can be checked as well.
        std::filesystem::path real = std::filesystem::weakly_canonical(path, error);
        // A link to nothing would be followed when the file is made.
        if (error || std::filesystem::is_symlink(std::filesystem::symlink_status(real, error)))
            return false;
        std::string text = real.string();
        // The slash after the root keeps /data2 from passing as a place below /data. The root "/"
        // ends with one already.
        return text == real_root || text.starts_with(real_root == "/" ? real_root : real_root + '/');
    }

    // Returns the first match in the order of the roots, or an empty string. The pointer handed
    // out leads into roots itself and is set only when a path was found.
    std::string find(std::string_view name, const std::string** found_below = nullptr) const {
        for (const std::string& root : roots)
            if (std::string path = below(root, name);
                !path.empty() && (platform::file_exists(path) || platform::is_directory(path))) {
                if (found_below)
                    *found_below = &root;
                return path;
            }
        return {};
    }
    // Where a new file of the name goes.
    std::string place_for(std::string_view name) const { return roots.empty() ? std::string() : below(roots[0], name); }

    // Takes the message first, because making the string could change errno. Without memory the
    // error info is missing, but the result is still ioerror.
    static rip_status report(rip_context* ctx, std::string_view name) {
        std::string text = platform::system_error_text(errno);
        if (ps_string* shown = ps_string_from(ctx, name, attr_global)) {
            ps_set_errorinfo(ctx, shown, text.c_str());
            ps_unref(ctx, shown);
        }
        return rip_status::ioerror;
    }

    std::vector<std::string> roots; // without '/' at the end: the whole file system is ""
    bool read_only;
};

// A device without a parameter is treated as an empty list, which means the current directory.
std::unique_ptr<fs_volume> mount(const fs_device& device, bool read_only) {
    return std::make_unique<os_volume>(device.parameter ? device.parameter : "", read_only);
}

} // namespace

std::unique_ptr<fs_volume> os_mount(rip_context*, const fs_device& device, rip_status*) { return mount(device, false); }

std::unique_ptr<fs_volume> os_mount_readonly(rip_context*, const fs_device& device, rip_status*) {
    return mount(device, true);
}

} // namespace rip
