// Finds the device for a name, and does what needs more than one device: searching, renaming across them, matching.
#include "rip/kernel/filesystem.h"

#include "rip/kernel/context.h"
#include "rip/kernel/fileglobals.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <new>

namespace rip {

// ----- names

bool fs_match_name(std::string_view pattern, std::string_view name, bool is_utf8) {
    // Where to go on when the run of the last '*' must grow by one.
    size_t p = 0, n = 0, star = std::string_view::npos, run = 0;
    // Each round uses up a letter, passes a '*', or goes back to the last '*'. For "a*c" and
    // "abbc": 'a' fits, the run starts empty at 1, 'c' fails on both 'b's and the run grows to 3,
    // then 'c' fits. Going back to the last '*' alone is enough, since an earlier one could gain
    // nothing by taking more, and it keeps the time within pattern length times name length.
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            // The run starts empty, so '*' can stand for nothing; "star" is the place behind it,
            // where matching resumes.
            star = ++p;
            run = n;
            continue;
        }
        if (p < pattern.size()) {
            const bool escaped = pattern[p] == '\\';
            // A backslash with nothing to escape fails outright, without trying longer runs.
            if (escaped && p + 1 == pattern.size())
                return false;
            // For an escaped letter the comparison looks one place further. "\?" isn't taken for
            // the wildcard, as its first character is the backslash.
            if ((pattern[p] == '?') || pattern[p + escaped] == name[n]) {
                const bool is_any = pattern[p] == '?';
                p += escaped + 1;
                ++n;
                // Bytes of the form 10xxxxxx continue a UTF-8 letter, so '?' takes them along: of
                // C3 A9 the first was passed above and the second goes here.
                while (is_any && is_utf8 && n < name.size() && (name[n] & 0xC0) == 0x80)
                    ++n;
                continue;
            }
        }
        if (star == std::string_view::npos)
            return false;
        // One more letter goes to the run, and the pattern behind the '*' is tried again from
        // there.
        p = star;
        n = ++run;
    }
    // With the name used up, the rest of the pattern must be able to match nothing, so only stars
    // may be left.
    while (p < pattern.size() && pattern[p] == '*')
        ++p;
    return p == pattern.size();
}

// Compares the whole name, percent signs included. The volume stays the property of the instance
// and is valid until the devices are unmounted. Without a file_globals the answer is null, as for
// an unknown name.
fs_volume* fs_device_find(rip_context* ctx, std::string_view name) {
    if (ctx->files)
        for (const mounted_device& device : ctx->files->devices)
            if (device.name == name)
                return device.volume.get();
    return nullptr;
}

namespace {

// "%ram" means "%ram%"; a first component that the host maps is replaced.
std::string normal_name(rip_context* ctx, std::string_view name) {
    // The result has a second '%' in any case, which fs_places relies on when it splits the name.
    if (name.starts_with('%'))
        return std::string(name) + (name.find('%', 1) == std::string_view::npos ? "%" : "");
    size_t slash = name.find('/');
    // A name without a slash has no first component to replace, and one that begins with a slash
    // is absolute.
    if (slash == std::string_view::npos || slash == 0)
        return std::string(name);
    // The first match wins. The slash is dropped behind a device: with "fonts" mapped to "%os%",
    // "fonts/a" becomes "%os%a"; mapped to "/f", it becomes "/f/a".
    for (const auto& [prefix, replacement] : ctx->files->path_prefixes)
        if (prefix == name.substr(0, slash))
            return replacement + std::string(name.substr(slash + replacement.ends_with('%')));
    return std::string(name);
}

} // namespace

std::vector<fs_place> fs_places(rip_context* ctx, std::string_view given) {
    std::vector<fs_place> places;
    if (!ctx->files)
        return places;
    // From here on the name has its device completed and its prefix replaced, so a mapping can
    // lead to a device or to an absolute path.
    std::string name = normal_name(ctx, given);
    if (name.starts_with('%')) {
        size_t end = name.find('%', 1) + 1;
        std::string device = name.substr(0, end);
        fs_volume* volume = fs_device_find(ctx, device);
        if (!volume)
            volume = stdio_device(device);
        if (volume)
            places.push_back({volume, std::move(device), name.substr(end)});
        // A named device is the only place, or there is none: an unknown one gives an empty list,
        // which callers report as undefinedfilename.
        return places;
    }
    // An absolute path belongs to "%os%" alone, even if that device takes no part in searches.
    if (fs_volume* os = fs_device_find(ctx, "%os%"); os && os->is_absolute(name)) {
        places.push_back({os, "%os%", std::move(name)});
        return places;
    }
    for (const mounted_device& device : ctx->files->devices)
        if (device.volume->params.searchable)
            places.push_back({device.volume.get(), device.name, name});
    // Devices of equal order must stay in the order in which they were mounted, hence the stable
    // sort.
    std::stable_sort(places.begin(), places.end(), [](const fs_place& a, const fs_place& b) {
        return a.volume->params.search_order < b.volume->params.search_order;
    });
    return places;
}

// ----- files by name

ps_value ps_file_open(rip_context* ctx, std::string_view name, uint32_t mode) {
    try {
        for (const fs_place& place : fs_places(ctx, name)) {
            ps_value file = place.volume->open(ctx, place.name, name, mode);
            // Only "not found" moves on to the next device. Any other error ends the search, so a
            // file that can't be opened isn't passed over for one of the same name further on.
            if (file != rip_status::undefinedfilename)
                return file;
        }
        return rip_status::undefinedfilename;
    } catch (const std::bad_alloc&) {
        // Building names and lists can throw; callers work with statuses, so nothing may leave
        // here as an exception.
        mem_note_shortage(ctx);
        return rip_status::VMerror;
    }
}

ps_value ps_file_open_temp(rip_context* ctx, std::string_view name, uint32_t more) {
    // A file that exists under the name is emptied. "more" can add to these modes but not take any
    // away.
    return ps_file_open(ctx, name, mode_read | mode_write | mode_create | mode_truncate | mode_temporary | more);
}

rip_status ps_file_delete(rip_context* ctx, std::string_view name) {
    try {
        for (const fs_place& place : fs_places(ctx, name)) {
            rip_status status = place.volume->remove(ctx, place.name);
            // At most one file is deleted: the first device that has the name settles it, also by
            // refusing.
            if (status != rip_status::undefinedfilename)
                return status;
        }
        return rip_status::undefinedfilename;
    } catch (const std::bad_alloc&) {
        mem_note_shortage(ctx);
        return rip_status::VMerror;
    }
}

namespace {

rip_status copy_and_delete(rip_context* ctx, const fs_place& from, const fs_place& to) {
    // Holders, so that both files are released on every way out.
    ps_holder source(ctx, from.volume->open(ctx, from.name, from.device + from.name, mode_read));
    if (!ps_is_file(source.get()))
        return source.get().status();
    ps_holder target(ctx, to.volume->open(ctx, to.name, to.device + to.name, mode_write | mode_create | mode_truncate));
    if (!ps_is_file(target.get()))
        return target.get().status();
    rip_status status = ps_file_copy(ctx, ps_as_file(source.get()), ps_as_file(target.get()));
    // Closed before the old file goes: what could not be written is reported here.
    if (status == rip_status::ok)
        status = ps_file_close(ctx, ps_as_file(target.get()), false);
    // The old file goes only when the copy is complete, so a failure before that leaves it in
    // place. It is still open at this moment, since its holder lets go on return.
    return status == rip_status::ok ? from.volume->remove(ctx, from.name) : status;
}

// The first device that has the name, or (with `may_be_new`) the first that could take it.
const fs_place* find_place(rip_context* ctx, const std::vector<fs_place>& places, bool may_be_new, rip_status* error) {
    // The first place without the name is remembered, but the search goes on: a device further on
    // that has it takes precedence.
    const fs_place* absent = nullptr;
    *error = rip_status::undefinedfilename;
    for (const fs_place& place : places) {
        fs_status found;
        rip_status status = place.volume->status(ctx, place.name, found);
        if (status == rip_status::ok)
            return &place;
        // A device that can't say whether it has the name stops the search, rather than letting a
        // later one be picked by mistake.
        if (status != rip_status::undefinedfilename) {
            *error = status;
            return nullptr;
        }
        if (!absent)
            absent = &place;
    }
    // The result points into "places", which the caller must keep. The error means something only
    // when the result is null.
    return may_be_new ? absent : nullptr;
}

} // namespace

rip_status ps_file_rename(rip_context* ctx, std::string_view from, std::string_view to) {
    try {
        rip_status error;
        // Both lists live to the end of the block, because "source" and "target" point into them.
        std::vector<fs_place> old_places = fs_places(ctx, from), new_places = fs_places(ctx, to);
        const fs_place* source = find_place(ctx, old_places, false, &error);
        if (!source)
            return error;
        const std::string new_name = normal_name(ctx, to);
        // A new name without a device stays with the old file: "%ram%a" renamed to "b" becomes
        // "%ram%b", not a file on the first device searched.
        bool same_device = !new_name.starts_with('%') && !source->volume->is_absolute(new_name);
        fs_place moved{source->volume, source->device, new_name};
        const fs_place* target = same_device ? &moved : find_place(ctx, new_places, true, &error);
        if (!target)
            return error;
        if (source->volume == target->volume) {
            // Besides saving work this protects the file: a copy onto itself would empty it before
            // reading it.
            if (source->name == target->name)
                return rip_status::ok;
            rip_status status = source->volume->rename(ctx, source->name, target->name);
            // Only "unimplemented" falls through to copying; a real failure of the rename is the
            // answer.
            if (status != rip_status::unimplemented)
                return status;
        }
        return copy_and_delete(ctx, *source, *target);
    } catch (const std::bad_alloc&) {
        mem_note_shortage(ctx);
        return rip_status::VMerror;
    }
}

// ----- volumes

ps_value fs_volume::open(rip_context* ctx, std::string_view name, std::string_view full_name, uint32_t mode) {
    // Preset, so that a volume which returns no handle and sets no error still reports a missing
    // file.
    rip_status error = rip_status::undefinedfilename;
    std::unique_ptr<fs_handle> handle = open_handle(ctx, name, mode, &error);
    return handle ? fs_file_new(ctx, std::move(handle), full_name, mode) : ps_value(error);
}

std::unique_ptr<fs_handle> fs_volume::open_handle(rip_context*, std::string_view, uint32_t, rip_status* error) {
    *error = rip_status::undefinedfilename;
    return nullptr;
}

// A volume that doesn't override these can't delete, has its renames done by copying, and lists as
// empty without an error.
rip_status fs_volume::remove(rip_context*, std::string_view) { return rip_status::invalidfileaccess; }
rip_status fs_volume::rename(rip_context*, std::string_view, std::string_view) { return rip_status::unimplemented; }
rip_status fs_volume::list(rip_context*, std::string_view, std::vector<fs_entry>&) { return rip_status::ok; }

rip_status fs_volume::get_params(rip_context* ctx, ps_value dict) {
    // "HasNames" simply follows "Mounted", and "InitializeAction" reads as 0 whatever the volume.
    // The dictionary is taken as one unchecked, so the caller must have made sure of its type.
    const struct {
        ps_value key, value;
    } rows[] = {
        {"Type"_n, "FileSystem"_n},
        {"Mounted"_n, ps_value::of_bool(params.mounted)},
        {"HasNames"_n, ps_value::of_bool(params.mounted)},
        {"Removable"_n, ps_value::of_bool(params.removable)},
        {"Searchable"_n, ps_value::of_bool(params.searchable)},
        {"Writeable"_n, ps_value::of_bool(params.writable)},
        {"SearchOrder"_n, ps_value::of_int(params.search_order)},
        {"BlockSize"_n, ps_value::of_int(params.block_size)},
        {"Free"_n, ps_value::of_int(params.free)},
        {"LogicalSize"_n, ps_value::of_int(params.logical_size)},
        {"PhysicalSize"_n, ps_value::of_int(params.physical_size)},
        {"InitializeAction"_n, ps_value::of_int(0)},
    };
    for (const auto& row : rows)
        if (rip_status status = ps_dict_put(ctx, dict.as<ps_dict>(), row.key, row.value); status != rip_status::ok)
            return status;
    return rip_status::ok;
}

// What the device can or can't do isn't for programs to change: only how it takes part in searches.
rip_status fs_volume::set_params(rip_context*, ps_value dict) {
    ps_value searchable = ps_dict_get(dict.as<ps_dict>(), "Searchable"_n);
    ps_value order = ps_dict_get(dict.as<ps_dict>(), "SearchOrder"_n);
    // Both are checked before either is set, so a typecheck leaves the volume as it was. A missing
    // key is no error and changes nothing.
    if ((searchable != ps_no_value && !searchable.is_bool()) || (order != ps_no_value && !order.is_int()))
        return rip_status::typecheck;
    if (searchable != ps_no_value)
        params.searchable = searchable.is_true();
    if (order != ps_no_value)
        params.search_order = static_cast<int32_t>(order.integer());
    return rip_status::ok;
}

// ----- an instance's devices

rip_status fs_devices_mount(rip_context* ctx) {
    try {
        file_globals& files = *ctx->files;
        std::string_view mapping = ctx->config->path_mapping;
        while (!mapping.empty()) {
            // Items are separated by commas, and each is split at its first '='; one without '='
            // is skipped.
            std::string_view item = mapping.substr(0, mapping.find(','));
            // The last item has no comma behind it, so the step is held to what is left. "a=b,c=d"
            // loses 4 characters, then 3 instead of 4.
            mapping.remove_prefix(std::min(mapping.size(), item.size() + 1));
            if (size_t equals = item.find('='); equals != std::string_view::npos)
                files.path_prefixes.emplace_back(item.substr(0, equals), item.substr(equals + 1));
        }
        for (const fs_device* device = ctx->host_devices; device && device->name; ++device) {
            // The answer for a device without a mount function, or for one whose mount fails
            // without saying why.
            rip_status error = rip_status::configurationerror;
            std::unique_ptr<fs_volume> volume = device->mount ? device->mount(ctx, *device, &error) : nullptr;
            if (!volume) {
                // All or nothing: the devices already mounted are taken down again, and so are the
                // prefixes.
                fs_devices_unmount(ctx);
                return error;
            }
            volume->params.searchable = device->searchable;
            // A negative order means that the volume keeps the one it came with.
            if (device->search_order >= 0)
                volume->params.search_order = device->search_order;
            files.devices.push_back({device->name, std::move(volume)});
        }
        return rip_status::ok;
    } catch (const std::bad_alloc&) {
        fs_devices_unmount(ctx);
        return rip_status::VMerror;
    }
}

void fs_devices_unmount(rip_context* ctx) {
    if (!ctx->files)
        return;
    // One by one from the back, so the device mounted last goes first; clear() would promise no
    // order.
    while (!ctx->files->devices.empty())
        ctx->files->devices.pop_back();
    ctx->files->path_prefixes.clear();
}

namespace {

rip_status files_create(rip_context* ctx) {
    // Made without throwing, so a lack of memory arrives as null. If mounting fails the object
    // stays, without devices, for files_destroy to delete.
    ctx->files = new (std::nothrow) file_globals;
    return ctx->files ? fs_devices_mount(ctx) : rip_status::VMerror;
}

void files_destroy(rip_context* ctx) {
    // The volumes go while ctx->files is still valid, and the pointer is cleared last so that
    // later lookups find no devices instead of freed memory.
    fs_devices_unmount(ctx);
    delete ctx->files;
    ctx->files = nullptr;
}

} // namespace

// A const object at namespace scope is private to its file in C++; declaring it extern first lets
// others refer to it.
extern const rip_module files_module;
const rip_module files_module = {
    .name = "files", .create = files_create, .toplevel = nullptr, .destroy = files_destroy};

} // namespace rip
