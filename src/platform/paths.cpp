/*
 * Finds the user's and the system's folders and works on paths as text. A folder comes from its
 * environment variable if that holds an absolute path, or else from a default, which for cache and
 * data lies below the home folder. Failures show as empty strings or shorter lists, so callers
 * have to check for them. Only the search for files and the choice of a runtime folder look
 * closely at what is on the disk.
 */
#include "platform/paths.h"

#include "platform/environment.h"
#include "platform/file.h"

#include <algorithm>
#include <pwd.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace platform {

namespace {

// A lone "/" stays, as it would otherwise become the empty path, which means unknown here.
std::string without_final_slash(std::string path) {
    while (path.size() > 1 && path.back() == '/')
        path.pop_back();
    return path;
}

// The XDG rules say that a relative path counts as unset.
std::string folder_setting(const char* name, const std::string& otherwise) {
    // An empty value isn't absolute either, so it counts as unset too.
    auto value = environment(name);
    if (value && is_absolute_path(*value))
        return without_final_slash(*value);
    return otherwise;
}

// An unknown home gives an empty path instead of a folder such as "/.cache" at the root.
std::string below_home(const char* folder) {
    const std::string home = home_folder();
    return home.empty() ? home : home + folder;
}

// lstat doesn't follow a link, so a link to a folder is refused. So is any permission for the
// group or others: 0700 passes, 0750 doesn't.
bool only_mine(const std::string& folder) {
    struct stat state;
    return lstat(folder.c_str(), &state) == 0 && S_ISDIR(state.st_mode) && state.st_uid == geteuid() &&
           !(state.st_mode & 077);
}

std::vector<std::string> existing(std::vector<std::string> folders) {
    std::erase_if(folders, [](const std::string& folder) { return !is_directory(folder); });
    return folders;
}

// Device and inode identify a folder whichever path leads to it. A link back to a parent therefore
// finds its pair in `seen` and ends there, and a second link to the same folder adds no files
// twice.
void find_files_below(const std::string& folder, std::set<std::pair<dev_t, ino_t>>& seen,
                      std::vector<std::string>& files) {
    struct stat state;
    if (stat(folder.c_str(), &state) != 0 || !seen.emplace(state.st_dev, state.st_ino).second)
        return;
    std::vector<std::string> names;
    list_directory(folder, names);
    for (const std::string& name : names) {
        std::string path = folder + "/" + name;
        if (is_directory(path))
            find_files_below(path, seen, files);
        else if (file_exists(path) && !is_special_file(path)) // To read a pipe could take for ever.
            files.push_back(std::move(path));
    }
}

} // namespace

std::string home_folder() {
    const std::string home = folder_setting("HOME", "");
    if (!home.empty())
        return home;
    // The entry's strings lie in this buffer, so the result has to be a copy. A user without an
    // entry leaves `found` null although the call returns 0.
    char text[4096];
    passwd entry;
    passwd* found = nullptr;
    if (getpwuid_r(getuid(), &entry, text, sizeof text, &found) == 0 && found && found->pw_dir[0] == '/')
        return without_final_slash(found->pw_dir);
    return {};
}

std::string cache_folder() { return folder_setting("XDG_CACHE_HOME", below_home("/.cache")); }

std::string data_folder() { return folder_setting("XDG_DATA_HOME", below_home("/.local/share")); }

std::string temp_folder() { return folder_setting("TMPDIR", "/tmp"); }

// Each candidate has to pass only_mine, even one that the environment names. The last resort is a
// folder in the temporary one, with the effective user's number in its name.
std::string runtime_folder(bool make) {
    const std::string user = std::to_string(geteuid());
    for (const std::string& folder : {folder_setting("XDG_RUNTIME_DIR", ""), "/run/user/" + user})
        if (!folder.empty() && only_mine(folder))
            return folder;
    const std::string folder = temp_folder() + "/vexa-" + user;
    // The result doesn't matter: the folder may exist from an earlier run, and the check below
    // decides in either case.
    if (make)
        mkdir(folder.c_str(), 0700);
    // Somebody else may have taken the name.
    return only_mine(folder) ? folder : std::string();
}

std::vector<std::string> font_folders() {
    return existing({"/usr/share/fonts", "/usr/local/share/fonts", data_folder() + "/fonts", below_home("/.fonts")});
}

std::vector<std::string> profile_folders() {
    return existing({"/usr/share/color/icc", "/usr/local/share/color/icc", data_folder() + "/icc"});
}

std::vector<std::string> find_files(const std::string& folder) {
    std::set<std::pair<dev_t, ino_t>> seen;
    std::vector<std::string> files;
    find_files_below(without_final_slash(folder), seen, files);
    return files;
}

std::string join_path(const std::string& folder, const std::string& name) {
    if (folder.empty() || is_absolute_path(name))
        return name;
    return folder.back() == '/' ? folder + name : folder + "/" + name;
}

bool is_absolute_path(const std::string& path) { return !path.empty() && path[0] == '/'; }

std::string absolute_path(const std::string& path) {
    if (path.empty())
        return {};
    std::string full = path;
    if (!is_absolute_path(path)) {
        // With these arguments getcwd allocates the text itself, so it is freed here once it is
        // copied.
        char* current = getcwd(nullptr, 0);
        if (!current)
            return {};
        full = join_path(current, path);
        free(current);
    }
    // Names are collected as on a stack. For "/a//b/./../c/" it holds a and b, then ".." takes b
    // away and c follows, which gives "/a/c". A ".." at the root is dropped.
    std::vector<std::string> names;
    for (size_t start = 0; start < full.size();) {
        // Without another slash, find returns npos, and the minimum makes the last name end with
        // the path.
        const size_t end = std::min(full.find('/', start), full.size());
        std::string name = full.substr(start, end - start);
        if (name == ".." && !names.empty())
            names.pop_back();
        else if (!name.empty() && name != "." && name != "..")
            names.push_back(std::move(name));
        start = end + 1;
    }
    std::string result;
    for (const std::string& name : names)
        result += "/" + name;
    return result.empty() ? "/" : result;
}

} // namespace platform
