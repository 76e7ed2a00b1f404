/*
 * Serves the files of the embedded image as PostScript file devices. A host takes a row from
 * rom_device, and mounting it makes a volume over the image's tree of the same name. Lookups are
 * binary searches in the sorted file records. Contents stored plainly are read in place, while
 * packed ones are inflated once and then shared by all instances in the process. The %font% volume
 * looks in its tree first and then for installed .otf files in a folder.
 */
#include "rip/kernel/romfs.h"

#include "platform/embed.h"
#include "platform/file.h"
#include "platform/inflate.h"
#include "platform/paths.h"
#include "rip/kernel/context.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/romimage.h"
#include "rip/tables.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

EMBED_FILE(rom, "rom.bin")

namespace rip {

namespace {

using bytes_ptr = std::shared_ptr<const std::vector<uint8_t>>;

// What was opened once stays for all instances of the process: every job starts with the same files.
bytes_ptr shared_bytes(const std::string& key, const auto& make) {
    // The lock is held while `make` runs, so two threads that ask for the same file do not both
    // produce it. Requests for other files wait as well.
    static std::mutex lock;
    static std::map<std::string, bytes_ptr, std::less<>> opened;
    std::lock_guard guard(lock);
    // A failed `make` leaves a null entry, so the next request tries again. Entries are not
    // removed, so successful contents stay in memory until the process ends.
    bytes_ptr& bytes = opened[key];
    if (!bytes)
        bytes = make();
    return bytes;
}

// The view points into the image and has no terminating zero.
std::string_view text_at(uint32_t position, uint32_t length) {
    return {reinterpret_cast<const char*>(embedded_rom().data()) + position, length};
}

// A volume over one tree. When the image has no tree of that name, `files` stays empty and every
// lookup misses.
class rom_volume : public fs_volume {
public:
    explicit rom_volume(std::string_view name) : tree_name(name) {
        params.writable = false;
        // The records are used in place, one table after the other. With 5 trees the file records
        // begin at byte 16 + 5 * 24 = 136. Those of all trees form one array, from which a tree
        // takes `count` records starting at `first`.
        auto* image = reinterpret_cast<const rom_image*>(embedded_rom().data());
        auto* trees = reinterpret_cast<const rom_tree*>(image + 1);
        auto* all = reinterpret_cast<const rom_file*>(trees + image->trees);
        for (const rom_tree& tree : std::span(trees, image->trees))
            if (name == tree.name)
                files = {all + tree.first, tree.count};
    }

    ps_value open(rip_context* ctx, std::string_view name, std::string_view full_name, uint32_t mode) override {
        // Any mode bit besides reading is refused before the name is even looked up.
        if (mode & ~uint32_t{mode_read})
            return rip_status::invalidfileaccess;
        const rom_file* file = find(name);
        if (!file)
            return is_directory(name) ? rip_status::invalidfileaccess : rip_status::undefinedfilename;
        const uint8_t* data = embedded_rom().data() + file->data;
        // Equal sizes mean that the data is stored plainly. The image lives as long as the
        // program, so the file needs no owner for its memory.
        if (file->packed == file->size)
            return ps_file_of_memory(ctx, data, file->size, nullptr, full_name);
        // The tree's name is part of the key, because two trees may contain files of the same
        // name.
        bytes_ptr bytes = shared_bytes(tree_name + std::string(name), [&]() -> bytes_ptr {
            auto plain = std::make_shared<std::vector<uint8_t>>(file->size);
            return platform::inflate_all({data, file->packed}, *plain) ? plain : nullptr;
        });
        if (!bytes)
            return rip_status::ioerror;
        // The shared pointer goes along with the raw address as the owner of that memory.
        return ps_file_of_memory(ctx, bytes->data(), file->size, bytes, full_name);
    }

    rip_status status(rip_context*, std::string_view name, fs_status& status) override {
        const rom_file* file = find(name);
        if (!file && !is_directory(name))
            return rip_status::undefinedfilename;
        status.bytes = file ? file->size : 0;
        status.is_directory = !file;
        return rip_status::ok;
    }

    // Lists one level only. With the files a/b, a/c/d and a/c/e, listing "a" gives the file b and,
    // once, the directory c. An unknown directory adds nothing and is no error.
    rip_status list(rip_context*, std::string_view directory, std::vector<fs_entry>& entries) override {
        std::string prefix(directory);
        if (!prefix.empty() && !prefix.ends_with('/'))
            prefix += '/';
        for (const rom_file* file = lower_bound(prefix); file != files.data() + files.size(); ++file) {
            std::string_view rest = name_of(*file);
            // Names with the same prefix stand together in sorted order, so the first one without
            // it ends the search.
            if (!rest.starts_with(prefix))
                break;
            rest.remove_prefix(prefix.size());
            size_t slash = rest.find('/');
            // Without a slash the whole rest is the part. Files below one directory follow each
            // other, so comparing with the last entry is enough to avoid repeats.
            std::string_view part = rest.substr(0, slash);
            if (entries.empty() || entries.back().name != part)
                entries.push_back({std::string(part), slash != std::string_view::npos});
        }
        return rip_status::ok;
    }

protected:
    static std::string_view name_of(const rom_file& file) { return text_at(file.name, file.name_length); }
    // Returns the position past the last file when every name is smaller, so callers compare with
    // the end before they look at the record.
    const rom_file* lower_bound(std::string_view name) const {
        return std::lower_bound(files.data(), files.data() + files.size(), name,
                                [](const rom_file& file, std::string_view name) { return name_of(file) < name; });
    }
    const rom_file* find(std::string_view name) const {
        const rom_file* file = lower_bound(name);
        return file != files.data() + files.size() && name_of(*file) == name ? file : nullptr;
    }
    // There are no directory records: a directory exists when some file's name begins with it and
    // a slash.
    bool is_directory(std::string_view name) const {
        std::string prefix = std::string(name) + '/';
        const rom_file* file = lower_bound(prefix);
        return file != files.data() + files.size() && name_of(*file).starts_with(prefix);
    }

    std::string tree_name;
    std::span<const rom_file> files;
};

// ----- base fonts

// The tree's own files name fonts by what they stand for; the fonts themselves are installed on the machine.
class font_volume final : public rom_volume {
public:
    font_volume(std::string_view name, const char* folder)
        : rom_volume(name), folder(folder ? folder : platform::base_font_folder) {}

    ps_value open(rip_context* ctx, std::string_view name, std::string_view full_name, uint32_t mode) override {
        // The tree's own file wins over an installed font of the same name. Requests to write also
        // go to the base class, which refuses them.
        if (find(name) || mode & ~uint32_t{mode_read})
            return rom_volume::open(ctx, name, full_name, mode);
        std::string path = installed(name);
        if (path.empty())
            return rip_status::undefinedfilename;
        // The key is the path on the machine, so the upcall that supplies the font program runs
        // once for each font as long as it succeeds.
        bytes_ptr bytes = shared_bytes(path, [&] { return upcalls.base_font_program(path, name); });
        if (!bytes)
            return rip_status::ioerror;
        return ps_file_of_memory(ctx, bytes->data(), static_cast<int64_t>(bytes->size()), bytes, full_name);
    }

    rip_status status(rip_context* ctx, std::string_view name, fs_status& status) override {
        if (find(name))
            return rom_volume::status(ctx, name, status);
        platform::file_info info;
        std::string path = installed(name);
        if (path.empty() || !platform::get_file_info(path, info))
            return rip_status::undefinedfilename;
        status = {.bytes = info.size, .referenced = info.accessed, .created = info.modified};
        return rip_status::ok;
    }

    rip_status list(rip_context* ctx, std::string_view directory, std::vector<fs_entry>& entries) override {
        std::vector<std::string> names;
        // Installed fonts appear only at the top level, without their suffix: F.otf is listed as
        // F, and `installed` adds the suffix again. If the folder cannot be read, the tree is
        // still listed.
        if (directory.empty() && platform::list_directory(folder, names))
            for (const std::string& name : names)
                if (name.ends_with(".otf"))
                    entries.push_back({name.substr(0, name.size() - 4), false});
        return rom_volume::list(ctx, directory, entries);
    }

private:
    // Returns the font's path, or an empty string when there is none. A slash would lead out of
    // the folder and a zero byte would cut the path short, so such names count as not installed.
    // The explicit length 2 makes the zero byte part of the searched set.
    std::string installed(std::string_view name) const {
        if (name.empty() || name.find_first_of(std::string_view("/\0", 2)) != std::string_view::npos)
            return {};
        std::string path = folder + '/' + std::string(name) + ".otf";
        return platform::file_exists(path) ? path : std::string();
    }

    std::string folder;
};

} // namespace

static std::unique_ptr<fs_volume> rom_mount(rip_context*, const fs_device& device, rip_status*) {
    if (std::string_view(device.name) == "%font%")
        return std::make_unique<font_volume>(device.name, device.parameter);
    return std::make_unique<rom_volume>(device.name);
}

// The rows are static, so the reference stays valid as long as the process runs. A name that is
// not in the table gets the %lib% row.
const fs_device& rom_device(const char* name) {
    static const fs_device devices[] = {
        {.name = "%lib%", .mount = rom_mount, .searchable = false},
        {.name = "%font%", .mount = rom_mount, .searchable = false},
        {.name = "%resource%", .mount = rom_mount, .searchable = false},
        {.name = "%ttfont%", .mount = rom_mount, .searchable = false},
        {.name = "%tounicode%", .mount = rom_mount, .searchable = false},
    };
    for (const fs_device& device : devices)
        if (std::string_view(device.name) == name)
            return device;
    return devices[0];
}

} // namespace rip
