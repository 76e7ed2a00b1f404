/*
 * Turns file names of a PDF into URIs and back. Resolving leaves a text with a scheme as it is,
 * apart from missing escapes; another name is joined to the base directory, split at its slashes,
 * freed of "." and ".." and put behind the file scheme. The way back cuts off the fragment, the
 * scheme and the local host before it decodes the escapes. The functions keep no state between
 * calls, and two byte helpers do the percent coding for all of them.
 */
#include "controller/values/filespecpath.h"

#include "controller/text/ascii.h"
#include "controller/values/filespec.h"
#include "controller/hostservices.h"
#include "controller/text/textencoding.h"
#include "platform/file.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

namespace DIZ {

namespace {

// The slash belongs to the host's prefix, so "localhosts/a" doesn't match. fileSpecStrFromURI puts
// the lost slash back in front.
constexpr std::string_view fileScheme = "file://", thisHost = "localhost/";

// Controls, blanks and what isn't ASCII are escaped in any case.
CEDLString escapeBytes(const CEDLString& text, std::string_view also) {
    CEDLString escaped;
    for (const char c : text) {
        // Where char is signed, bytes from 0x80 on would be negative, and the shift below would
        // index before the table of digits.
        const auto byte = uint8_t(c);
        if (byte > ' ' && byte < 0x7f && also.find(c) == also.npos) {
            escaped += c;
        } else {
            escaped += '%';
            // The high half comes first: the UTF-8 bytes c3 a9 become "%c3%a9".
            escaped += "0123456789abcdef"[byte >> 4];
            escaped += "0123456789abcdef"[byte & 15];
        }
    }
    return escaped;
}

CEDLString unescapeBytes(std::string_view text) {
    CEDLString bytes;
    for (size_t i = 0; i < text.size(); ++i) {
        const char* const digits = text.data() + i + 1;
        uint8_t byte = 0;
        // Both digits must be there and be hexadecimal. Otherwise the percent sign is copied as it
        // stands, so "50%" and "%4g" come through unchanged.
        if (text[i] == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            bytes += char(byte);
            i += 2;
        } else {
            bytes += text[i];
        }
    }
    return bytes;
}

} // namespace

bool splitFileSpecStr(std::vector<CEDLString>& fragments, const CEDLString& text, char separator) {
    fragments.clear();
    size_t start = 0;
    bool isEscaped = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == separator && !isEscaped) {
            fragments.push_back(text.substr(start, i - start));
            start = i + 1;
        }
        // This is set after the test above, so it concerns the next character. An escaped
        // backslash escapes nothing itself: with one backslash before the slash the text stays
        // whole, with two it is split there.
        isEscaped = text[i] == '\\' && separator != '\\' && !isEscaped;
    }
    // A separator at the end adds no empty fragment: "/a/" gives "" and "a".
    if (start < text.size())
        fragments.push_back(text.substr(start));
    return !fragments.empty();
}

std::vector<CEDLString> getCandidateHostPathsForFileSpecStr(const CEDLString& currentDirectory,
                                                            const CEDLString& spec) {
    constexpr const char* function = "DIZ::getCandidateHostPathsForFileSpecStr";
    std::vector<CEDLString> fragments, path;
    // An absolute spec ignores the current directory. With "/home/u", the spec "../b.pdf" gives
    // "", "home", "u", ".." and "b.pdf", which end up as "/home/b.pdf".
    if (spec.empty() ||
        !splitFileSpecStr(fragments, spec.starts_with('/') ? spec : currentDirectory + '/' + spec, '/')) {
        dizDebugMessage(function, "Could not split file spec into paths");
        return {};
    }
    for (const CEDLString& fragment : fragments) {
        // This must come before the pop below, which an empty vector doesn't allow.
        if (fragment == ".." && path.empty()) {
            dizDebugMessage(function, "Relative path goes past the file system root!\n");
            return {};
        }
        if (fragment == "..")
            path.pop_back();
        else if (!fragment.empty() && fragment != ".")
            path.push_back(fragment);
    }
    CEDLString joined;
    for (const CEDLString& fragment : path)
        joined += '/' + fragment;
    // When no part is left, as for "/a/..", the path is the root.
    return {joined.empty() ? "/" : joined};
}

bool isURIString(const CEDLString& text) {
    const size_t end = text.find("://");
    return end != text.npos && std::all_of(text.begin(), text.begin() + ptrdiff_t(end), isLetter);
}

// The percent sign is in the set so that decoding restores the name: "100%.pdf" becomes
// "100%25.pdf". Slashes aren't, as they separate the parts.
CEDLString escapeURIString(const CEDLString& path) { return escapeBytes(path, "%#?:\\\"<>[]^`{|}"); }

CEDLString completeURIEscapes(const CEDLString& uri) { return escapeBytes(uri, ""); }

CEDLString hostPathToFileURI(const CEDLString& path) { return CEDLString(fileScheme) + escapeURIString(path); }

CEDLString fileSpecStrFromURI(const CEDLString& uri) {
    // The fragment goes before the escapes do: "%23" belongs to the name.
    std::string_view rest = std::string_view(uri).substr(0, uri.find('#'));
    const bool isFileURI = rest.starts_with(fileScheme);
    if (isFileURI)
        rest.remove_prefix(fileScheme.size());
    if (isFileURI && rest.starts_with(thisHost))
        rest.remove_prefix(thisHost.size());
    CEDLString spec = unescapeBytes(rest);
    if (isFileURI && !spec.empty() && spec.front() != '/')
        spec.insert(0, "/");
    // The escapes are gone by now, so "/C%3A/x" also loses its colon and gives "/C/x".
    if (spec.size() > 3 && spec[0] == '/' && isLetter(spec[1]) && spec[2] == ':' && spec[3] == '/')
        spec.erase(2, 1);
    return spec;
}

CEDLString getOpenParameter(const CEDLString& uri, std::string_view name) {
    // The first parameter starts behind '#', the others behind '&'. Without a '#' the loop doesn't
    // run.
    for (size_t mark = uri.find('#'); mark != uri.npos; mark = uri.find('&', mark + 1)) {
        const std::string_view rest = std::string_view(uri).substr(mark + 1),
                               parameter = rest.substr(0, rest.find('&'));
        // The equals sign must follow at once, or "page" would match "pagemode=none". The value is
        // decoded after the split, so a "%26" in it doesn't end it.
        if (parameter.starts_with(name) && parameter.substr(name.size()).starts_with('='))
            return unescapeBytes(parameter.substr(name.size() + 1));
    }
    return {};
}

// The return value tells whether a URI could be formed, and resolved whether its target counts as
// found. For a missing file the URI is set all the same.
bool IFileSpecAsFileReference::resolveToURI(CEDLString& uri, const CEDLString& spec, bool& resolved,
                                            const CEDLWString& baseDirectory) {
    constexpr const char* function = "DIZ::IFileSpecAsFileReference::resolveToURI";
    resolved = isURIString(spec);
    if (resolved) {
        uri = escapeBytes(spec, {});
        return true;
    }
    CEDLString directory;
    if (!dizWideToUtf8(baseDirectory, directory)) {
        dizDebugMessage(function, "Unable to convert filespec and/or current directory to UTF-8");
        return false;
    }
    // The error code keeps current_path from throwing. A relative base directory is taken from the
    // working directory of the process.
    std::error_code ignored;
    if (!directory.starts_with('/'))
        directory = (std::filesystem::current_path(ignored) / directory).string();
    const std::vector<CEDLString> paths = getCandidateHostPathsForFileSpecStr(directory, spec);
    if (paths.empty()) {
        dizDebugMessage(function, "No candidate paths generated!\n");
        return false;
    }
    platform::file_info info;
    resolved = platform::get_file_info(paths.front(), info);
    uri = hostPathToFileURI(paths.front());
    return true;
}

} // namespace DIZ
