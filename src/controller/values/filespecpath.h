// Conversions between the paths of this host, URIs and file names as PDF writes them. Those have slashes between their
// parts and are absolute when the first part is empty.
#pragma once

#include "controller/text/edlstring.h"

#include <string_view>
#include <vector>

namespace DIZ {

// A backslash escapes the separator behind it and stays in its fragment. Returns false when there is no fragment.
bool splitFileSpecStr(std::vector<CEDLString>& fragments, const CEDLString& text, char separator);

// Returns the paths that a file name may stand for, the likeliest first. This host has no drives, so there is one at
// most, and none for a name that climbs above the root.
std::vector<CEDLString> getCandidateHostPathsForFileSpecStr(const CEDLString& currentDirectory, const CEDLString& spec);

// Tells whether the text begins with a scheme of letters and "://".
bool isURIString(const CEDLString& text);
// Escapes every byte of a path that would mean something else in a URI.
CEDLString escapeURIString(const CEDLString& path);
// Escapes what no URI may have, such as blanks and letters beyond ASCII. Escapes that are there stay as they are.
CEDLString completeURIEscapes(const CEDLString& uri);
CEDLString hostPathToFileURI(const CEDLString& path);
// Returns the file name for a file URI or a relative URI: "file:///C:/a%20b.pdf#page=2" gives "/C/a b.pdf".
CEDLString fileSpecStrFromURI(const CEDLString& uri);
// Returns a parameter that the fragment of a URI has for the reader of a PDF file (RFC 8118), or an empty text:
// "a.pdf#zoom=50&page=2" has "2" as its "page".
CEDLString getOpenParameter(const CEDLString& uri, std::string_view name);

} // namespace DIZ
