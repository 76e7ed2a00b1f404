// The standard folders of this system, and operations on paths.
#pragma once

#include <string>
#include <vector>

namespace platform {

// These paths end without '/', and the folders need not exist yet. A folder of the user is empty when it is unknown.
std::string home_folder();
std::string cache_folder(); // It is XDG_CACHE_HOME, or else ~/.cache.
std::string data_folder();  // It is XDG_DATA_HOME, or else ~/.local/share.
std::string temp_folder();  // It is TMPDIR, or else /tmp.
// This folder holds the signals between this user's processes and is closed to other users. The path is empty when
// there is no safe place, or when the folder is missing and shall not be made.
std::string runtime_folder(bool make = true);

// These return the existing folders in which fonts and ICC profiles are installed, the system's before the user's.
// Their sub-folders hold files too: see find_files.
std::vector<std::string> font_folders();
std::vector<std::string> profile_folders();
// The package fonts-urw-base35 puts the 35 standard fonts here.
inline constexpr const char* base_font_folder = "/usr/share/fonts/opentype/urw-base35";
// Returns all files below the folder, sorted, but no pipes or devices. Links that form a cycle are followed once.
std::vector<std::string> find_files(const std::string& folder);

// Returns "folder/name", or the name alone when it is absolute or the folder is empty.
std::string join_path(const std::string& folder, const std::string& name);
bool is_absolute_path(const std::string& path);
// Returns the absolute path without ".", ".." and double '/'. Links are not resolved. The result is empty for an empty
// path, or when the current folder is gone.
std::string absolute_path(const std::string& path);

} // namespace platform
