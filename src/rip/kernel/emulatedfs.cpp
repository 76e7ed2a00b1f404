// Files with names of any kind in plain host folders: fonts and resources that programs download and expect to find
// again.
//
// On the host every name is short and plain, unless the device asks for escaped names. Each folder has an index,
// _edir_, that tells which is which, in PostScript:
//
//     %!
//     ... more comments
//     /Courier.afm		(courier.afm)
//     (Times New Roman.pfb)		(j0000000.emu)
//
// All instances of the process that use the same folders share what they know about them.
#include "rip/kernel/context.h"
#include "rip/kernel/filesystem.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>

namespace rip {

namespace {

constexpr std::string_view index_name = "_edir_";

struct emu_dir;

struct emu_entry {
    std::string name, host;
    std::unique_ptr<emu_dir> dir; // of a folder, once it has been read
};

struct emu_dir {
    std::vector<emu_entry> entries;

    emu_entry* find(std::string_view name) {
        for (emu_entry& entry : entries)
            if (entry.name == name)
                return &entry;
        return nullptr;
    }
    bool has_host(std::string_view host) const {
        return std::any_of(entries.begin(), entries.end(), [&](const emu_entry& e) { return e.host == host; });
    }
};

// ----- names on the host

bool is_plain(std::string_view name) {
    return std::all_of(name.begin(), name.end(), [](char c) {
        return c == '.' || (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    });
}

// Eight characters: vowels behind the first go before anything else does.
std::string shorten(std::string text) {
    for (char& c : text)
        if (c >= 'A' && c <= 'Z')
            c = static_cast<char>(c + 32);
    if (text.size() > 8) {
        auto vowel = [](char c) { return std::string_view("aeiou").find(c) != std::string_view::npos; };
        text.erase(std::remove_if(text.begin() + 1, text.end(), vowel), text.end());
        text.resize(std::min<size_t>(text.size(), 8));
    }
    return text;
}

// The whole name in lower case. One that is taken has 'x' and two hexadecimal digits for each unusual byte.
std::string escaped_name(const emu_dir& dir, std::string_view name) {
    std::string host(name);
    for (char& c : host)
        if (c >= 'A' && c <= 'Z')
            c = static_cast<char>(c + 32);
    const bool special = host == index_name || host == "." || host == ".." || host.find('\0') != std::string::npos;
    if (!special && !dir.has_host(host))
        return host;
    host.clear();
    for (char c : name)
        if (is_plain({&c, 1})) {
            host += c;
        } else {
            const auto byte = static_cast<unsigned char>(c);
            host += {'x', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
        }
    return host;
}

std::string host_name(const emu_dir& dir, std::string_view name, bool escaped) {
    if (escaped)
        if (std::string host = escaped_name(dir, name);
            host.find_first_not_of('.') != std::string::npos && host.size() <= 255 && !dir.has_host(host))
            return host;
    size_t dot = name.find('.');
    std::string host;
    if (!name.empty() && name != index_name && is_plain(name)) {
        if (dot == std::string_view::npos)
            host = shorten(std::string(name));
        else if (name.find('.', dot + 1) == std::string_view::npos && dot + 1 < name.size())
            host = shorten(std::string(name.substr(0, dot))) + '.' + shorten(std::string(name.substr(dot + 1, 3)));
    }
    for (int number = 0; (host.empty() || dir.has_host(host)) && number <= 9999999; ++number) {
        char numbered[20];
        std::snprintf(numbered, sizeof numbered, "j%07d.emu", number);
        host = numbered;
    }
    return host;
}

// ----- the index

std::string literal(std::string_view text) {
    std::string out = "(";
    for (char c : text) {
        auto byte = static_cast<unsigned char>(c);
        if (byte < 0x20 || byte > 0x7e) {
            char octal[8];
            std::snprintf(octal, sizeof octal, "\\%03o", byte);
            out += octal;
            continue;
        }
        if (c == '(' || c == ')' || c == '\\')
            out += '\\';
        out += c;
    }
    return out + ')';
}

std::string token(std::string_view name) {
    const bool regular = name.size() <= 1024 && std::ranges::none_of(name, [](char c) {
                             constexpr std::string_view special("\0\t\n\f\r ()<>[]{}/%\x04\x1a", 18);
                             return special.find(c) != std::string_view::npos || (c & 0xe0) == 0x80;
                         });
    return regular ? '/' + std::string(name) : literal(name);
}

std::string index_text(const std::string& place, const emu_dir& dir) {
    std::string text =
        "%!\r\n%%\r\n%% " + place +
        "\r\n%%\r\n%% This file was created by the Drun file system emulation code.\r\n%% Do not edit it by "
        "hand\r\n%%\r\n\r\n";
    for (const emu_entry& entry : dir.entries)
        text += token(entry.name) + "\t\t" + literal(entry.host) + "\r\n";
    return text;
}

// ----- the shared part

struct emu_root {
    std::string folder;
    std::unique_ptr<emu_dir> dir;
};

struct emu_state {
    std::mutex lock;
    std::vector<emu_root> roots;
};

std::shared_ptr<emu_state> shared_state(const std::string& folders) {
    static std::mutex lock;
    static std::map<std::string, std::weak_ptr<emu_state>> states;
    std::lock_guard guard(lock);
    std::shared_ptr<emu_state> state = states[folders].lock();
    if (!state) {
        state = std::make_shared<emu_state>();
        for (size_t at = 0; at <= folders.size();) {
            size_t comma = std::min(folders.find(',', at), folders.size());
            state->roots.push_back({folders.substr(at, comma - at), nullptr});
            at = comma + 1;
        }
        states[folders] = state;
    }
    return state;
}

// ----- the device

class emulated_volume final : public fs_volume {
public:
    emulated_volume(rip_context* ctx, const fs_device& device, std::unique_ptr<fs_volume> below)
        : state(shared_state(device.parameter ? device.parameter : "")), below(std::move(below)),
          escapes(device.escaped_names) {
        params.search_order = 2;
        for (const emu_root& root : state->roots) {
            rip_status error = rip_status::ok;
            hosts.push_back(os_mount(ctx, {.name = device.name, .parameter = root.folder.c_str()}, &error));
        }
    }

    // A file that somebody has taken away on the host is missing, though the index still has its name.
    ps_value open(rip_context* ctx, std::string_view name, std::string_view full_name, uint32_t mode) override {
        place found;
        rip_status status;
        {
            std::lock_guard guard(state->lock);
            status = resolve(ctx, name, found);
            if (status == rip_status::undefinedfilename && mode & mode_create)
                status = create(ctx, name, found);
        }
        const ps_value file =
            failed(status) ? ps_value(status) : hosts[found.root]->open(ctx, found.path, full_name, mode);
        return file == rip_status::undefinedfilename && below ? below->open(ctx, name, full_name, mode) : file;
    }

    rip_status status(rip_context* ctx, std::string_view name, fs_status& status) override {
        std::lock_guard guard(state->lock);
        place found;
        rip_status error = resolve(ctx, name, found);
        if (!failed(error))
            error = hosts[found.root]->status(ctx, found.path, status);
        return error == rip_status::undefinedfilename && below ? below->status(ctx, name, status) : error;
    }

    // A folder, which can't be removed, keeps its name. Without it, the files within would be lost.
    rip_status remove(rip_context* ctx, std::string_view name) override {
        std::lock_guard guard(state->lock);
        place found;
        if (rip_status error = resolve(ctx, name, found); failed(error))
            return error == rip_status::undefinedfilename && below ? below->remove(ctx, name) : error;
        const rip_status removed = hosts[found.root]->remove(ctx, found.path);
        if (is_on_host(ctx, found))
            return removed;
        forget(found);
        const rip_status written = write_index(ctx, found);
        return failed(removed) ? removed : written;
    }

    rip_status rename(rip_context* ctx, std::string_view from, std::string_view to) override {
        std::lock_guard guard(state->lock);
        place old, found;
        for (;; forget(found)) {
            if (rip_status error = resolve(ctx, from, old); failed(error))
                return error == rip_status::undefinedfilename && below ? rip_status::unimplemented : error;
            const rip_status error = resolve(ctx, to, found);
            if (error == rip_status::undefinedfilename)
                break;
            if (failed(error) || is_on_host(ctx, found))
                return failed(error) ? error : rip_status::invalidfileaccess;
        }
        // Its folder must be there, else the caller copies, which makes one.
        if (!found.dir || found.root != old.root)
            return rip_status::unimplemented;
        std::string new_host = host_name(*found.dir, found.leaf, escapes);
        found.path = found.folder + new_host;
        if (rip_status error = hosts[old.root]->rename(ctx, old.path, found.path); failed(error))
            return error;
        emu_entry moved{found.leaf, new_host, std::move(old.entry->dir)};
        forget(old);
        found.dir->entries.push_back(std::move(moved));
        const rip_status error = write_index(ctx, found);
        return failed(error) || found.dir == old.dir ? error : write_index(ctx, old);
    }

    rip_status list(rip_context* ctx, std::string_view directory, std::vector<fs_entry>& entries) override {
        std::lock_guard guard(state->lock);
        size_t first = entries.size();
        for (size_t root = 0; root < state->roots.size(); ++root) {
            emu_dir* dir = nullptr;
            std::string path;
            if (failed(walk(ctx, root, directory, &dir, path)) || !dir)
                continue;
            for (const emu_entry& entry : dir->entries) {
                fs_status info;
                if (!failed(hosts[root]->status(ctx, path + entry.host, info)))
                    entries.push_back({entry.name, info.is_directory});
            }
        }
        if (!below)
            return rip_status::ok;
        std::vector<fs_entry> more;
        rip_status error = below->list(ctx, directory, more);
        for (fs_entry& entry : more)
            if (std::none_of(entries.begin() + static_cast<ptrdiff_t>(first), entries.end(),
                             [&](const fs_entry& known) { return known.name == entry.name; }))
                entries.push_back(std::move(entry));
        return error;
    }

    // The room is that of the first folder's disk.
    rip_status get_params(rip_context* ctx, ps_value dict) override {
        if (!hosts.empty()) {
            if (rip_status error = hosts[0]->get_params(ctx, dict); failed(error))
                return error;
            const fs_params& disk = hosts[0]->params;
            params.block_size = disk.block_size;
            params.free = disk.free;
            params.logical_size = disk.logical_size;
            params.physical_size = disk.physical_size;
            params.writable = disk.writable;
        }
        return fs_volume::get_params(ctx, dict);
    }

    rip_status set_params(rip_context* ctx, ps_value dict) override {
        const ps_value action = ps_dict_get(dict.as<ps_dict>(), "InitializeAction"_n); // nothing is ever formatted
        if (action != ps_no_value && !action.is_int())
            return rip_status::typecheck;
        ps_value again = ps_dict_get(dict.as<ps_dict>(), "Resync"_n);
        if (again != ps_no_value && again.is_true()) { // somebody else has changed the folders
            std::lock_guard guard(state->lock);
            for (emu_root& root : state->roots)
                root.dir.reset();
        }
        return fs_volume::set_params(ctx, dict);
    }

private:
    struct place {
        size_t root = 0;
        emu_dir* dir = nullptr; // null: not even the folder is there
        std::string folder;     // host path of dir, with '/' at the end
        emu_entry* entry = nullptr;
        std::string path, leaf;
    };

    bool is_on_host(rip_context* ctx, const place& at) {
        fs_status info;
        return !failed(hosts[at.root]->status(ctx, at.path, info));
    }

    static void forget(const place& at) {
        at.dir->entries.erase(at.dir->entries.begin() + (at.entry - at.dir->entries.data()));
    }

    // Each name, which may also be a string, stands in front of a string with the host's name.
    rip_status read_index(rip_context* ctx, size_t root, const std::string& folder, std::unique_ptr<emu_dir>& dir) {
        dir = std::make_unique<emu_dir>();
        ps_value file = hosts[root]->open(ctx, folder + std::string(index_name), index_name, mode_read);
        if (!ps_is_file(file))
            return file == rip_status::undefinedfilename ? rip_status::ok : file.status();
        const ps_holder held(ctx, file);
        const auto next = [&] { return ps_scan_token(ctx, ps_as_file(file), scan_mode::postscript); };
        for (;;) {
            const ps_holder name(ctx, next());
            if (name.get().is_error())
                return rip_status::ioerror;
            if (!name.get().is_name() && !ps_is_string(name.get()))
                return rip_status::ok;
            const ps_holder host(ctx, next());
            if (!ps_is_string(host.get()))
                return rip_status::ioerror;
            const std::string_view host_text = host.get().as<ps_string>()->text();
            if (host_text.find('/') != std::string_view::npos)
                return rip_status::ioerror;
            const std::string_view text =
                name.get().is_name() ? ps_name_chars(ctx, name.get()) : name.get().as<ps_string>()->text();
            dir->entries.push_back({std::string(text), std::string(host_text), nullptr});
        }
    }

    rip_status write_index(rip_context* ctx, const place& at) {
        std::string name = at.folder + std::string(index_name);
        ps_value file = hosts[at.root]->open(ctx, name, name, mode_write | mode_create | mode_truncate);
        if (!ps_is_file(file))
            return file.status();
        rip_status status =
            ps_file_write(ctx, ps_as_file(file), index_text(state->roots[at.root].folder + '/' + name, *at.dir));
        if (!failed(status))
            status = ps_file_close(ctx, ps_as_file(file), false);
        ps_unref(ctx, file);
        return status;
    }

    // The folder of that name below a root; null when there is none.
    rip_status walk(rip_context* ctx, size_t root, std::string_view directory, emu_dir** dir, std::string& path) {
        *dir = nullptr;
        std::unique_ptr<emu_dir>* node = &state->roots[root].dir;
        for (;;) {
            if (!*node)
                if (rip_status error = read_index(ctx, root, path, *node); failed(error)) {
                    node->reset();
                    return error;
                }
            while (directory.starts_with('/'))
                directory.remove_prefix(1);
            if (directory.empty()) {
                *dir = node->get();
                return rip_status::ok;
            }
            size_t slash = std::min(directory.find('/'), directory.size());
            emu_entry* entry = (*node)->find(directory.substr(0, slash));
            if (!entry)
                return rip_status::ok;
            fs_status info;
            if (rip_status error = hosts[root]->status(ctx, path + entry->host, info); failed(error))
                return error;
            if (!info.is_directory)
                return rip_status::invalidfileaccess;
            path += entry->host + '/';
            node = &entry->dir;
            directory.remove_prefix(slash);
        }
    }

    // When nothing has the name, `found` tells the first root's folder where it would go.
    rip_status resolve(rip_context* ctx, std::string_view name, place& found) {
        while (name.starts_with('/'))
            name.remove_prefix(1);
        size_t slash = name.rfind('/');
        std::string_view directory = slash == std::string_view::npos ? "" : name.substr(0, slash);
        std::string_view leaf = name.substr(slash == std::string_view::npos ? 0 : slash + 1);
        for (size_t root = 0; root < state->roots.size(); ++root) {
            place here;
            here.root = root;
            here.leaf = leaf;
            if (rip_status error = walk(ctx, root, directory, &here.dir, here.folder); failed(error))
                return error;
            here.entry = here.dir ? here.dir->find(leaf) : nullptr;
            if (here.entry)
                here.path = here.folder + here.entry->host;
            if (here.entry || root == 0)
                found = here;
            if (here.entry)
                return rip_status::ok;
        }
        return rip_status::undefinedfilename;
    }

    // New names go into the first folder.
    rip_status create(rip_context* ctx, std::string_view name, place& found) {
        found = {};
        emu_dir* dir = nullptr;
        if (rip_status error = walk(ctx, 0, "", &dir, found.folder); failed(error))
            return error;
        for (;;) {
            while (name.starts_with('/'))
                name.remove_prefix(1);
            found.dir = dir;
            size_t slash = name.find('/');
            std::string_view part = name.substr(0, slash);
            emu_entry* entry = dir->find(part);
            if (!entry) {
                dir->entries.push_back({std::string(part), host_name(*dir, part, escapes), nullptr});
                entry = &dir->entries.back();
                if (rip_status error = write_index(ctx, found); failed(error)) {
                    dir->entries.pop_back();
                    return error;
                }
            }
            found.path = found.folder + entry->host;
            if (slash == std::string_view::npos)
                return rip_status::ok;
            found.folder = found.path + '/';
            if (!entry->dir)
                if (rip_status error = read_index(ctx, 0, found.folder, entry->dir); failed(error))
                    return error;
            dir = entry->dir.get();
            name.remove_prefix(slash + 1);
        }
    }

    std::shared_ptr<emu_state> state;
    std::vector<std::unique_ptr<fs_volume>> hosts; // one for each root, below which nothing leads out
    std::unique_ptr<fs_volume> below;              // has what the folders don't
    bool escapes;
};

} // namespace

std::unique_ptr<fs_volume> emulated_mount(rip_context* ctx, const fs_device& device, rip_status* error) {
    std::unique_ptr<fs_volume> below;
    if (auto* lower = static_cast<const fs_device*>(device.data))
        if (below = lower->mount(ctx, *lower, error); !below)
            return nullptr;
    return std::make_unique<emulated_volume>(ctx, device, std::move(below));
}

} // namespace rip
