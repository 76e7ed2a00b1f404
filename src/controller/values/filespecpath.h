// File names as PDF writes them (parts between slashes, absolute when the first is empty), paths of this host and URIs.
#pragma once

#include "controller/text/edlstring.h"

#include <vector>

namespace DIZ {

// A backslash keeps the separator behind it from counting, and stays in its fragment. False when there is no fragment.
bool splitFileSpecStr(std::vector<CEDLString>& fragments, const CEDLString& text, char separator);

// The paths that a file name may stand for, the likeliest first. This host has no drives, so there is one at most, and
// none for a name that climbs above the root.
std::vector<CEDLString> getCandidateHostPathsForFileSpecStr(const CEDLString& currentDirectory, const CEDLString& spec);

// It begins with a scheme of letters and "://".
bool isURIString(const CEDLString& text);
// A path as the path of a URI: every byte that would mean something else there is escaped.
CEDLString escapeURIString(const CEDLString& path);
CEDLString hostPathToFileURI(const CEDLString& path);
// The file name for a file's URI or a relative one: "file:///C:/a%20b.pdf#page=2" gives "/C/a b.pdf".
CEDLString fileSpecStrFromURI(const CEDLString& uri);

} // namespace DIZ
