// Where things lie on this system, and the form of its paths.
#pragma once

#include <string>
#include <vector>

namespace platform {

// Folders end without '/'. They need not exist yet. Those of the user are empty when nobody says where they are.
std::string home_folder();
std::string cache_folder(); // of the user: XDG_CACHE_HOME, else ~/.cache
std::string data_folder();  // of the user: XDG_DATA_HOME, else ~/.local/share
std::string temp_folder();  // TMPDIR, else /tmp
// For signals between this user's processes; closed to other users. Empty when there is no safe place.
std::string runtime_folder();

// The folders that exist of those where fonts and ICC profiles are installed: the system's, then the user's.
// Files lie in their sub-folders too: see find_files.
std::vector<std::string> font_folders();
std::vector<std::string> profile_folders();
// Where the package fonts-urw-base35 puts the 35 standard fonts.
inline constexpr const char* base_font_folder = "/usr/share/fonts/opentype/urw-base35";
// All files below the folder, sorted; links in a circle are followed once.
std::vector<std::string> find_files(const std::string& folder);

// "A/B"; B alone when it is absolute, or A is empty.
std::string join_path(const std::string& folder, const std::string& name);
bool is_absolute_path(const std::string& path);
// Absolute, without ".", ".." and double '/'; links stay. Empty for an empty path, or when the current folder is gone.
std::string absolute_path(const std::string& path);

} // namespace platform
