#include "app/filekind.h"

#include "platform/file.h"

#include <algorithm>
#include <string_view>

using std::string_view;

namespace {

struct CFileKind {
    string_view start;
    const char* name;
    const char* endings;   // It is null for what the program doesn't read.
    bool isNeeded = false; // No file with these endings can do without the start.
};

constexpr CFileKind kinds[] = {
    {"%PDF-", "a PDF file", ".pdf", true},
    {"%!", "a PostScript file", ".ps or .eps"},
    {"\xC5\xD0\xD3\xC6", "an EPS file with a preview", ".eps"},
    {"PK\3\4", "a ZIP package", ".xps, .oxps or .zip", true},
    {"\x1b%-12345X", "a print job", ".prn, .pcl or .pxl"},
    {") HP-PCL XL", "a PCL XL file", ".pxl"},
    {"\x1b", "a PCL5 file", ".pcl"},
    {"\x89PNG", "a PNG image", nullptr},
    {"\xFF\xD8\xFF", "a JPEG image", nullptr},
    {"II*", "a TIFF image", nullptr},
    {"<", "a web page or XML file", nullptr},
};

// A print job's header names the language of what follows. Other files may speak of such headers.
constexpr CFileKind jobKinds[] = {
    {"PCLXL", "a print job in PCL XL", ".prn or .pxl"},
    {"PCL", "a print job in PCL5", ".prn or .pcl"},
    {"POSTSCRIPT", "a print job in PostScript", ".prn or .ps"},
    {"PDF", "a print job with a PDF file", ".prn or .pdf"},
};

const CFileKind* findJobKind(string_view content) {
    if (!content.starts_with("\x1b%-12345X") && !content.starts_with("@PJL"))
        return nullptr;
    std::string header(content);
    std::ranges::transform(header, header.begin(), [](unsigned char c) { return char(std::toupper(c)); });
    constexpr string_view setting = "ENTER LANGUAGE";
    const size_t end = header.find(setting);
    if (end == header.npos)
        return nullptr;
    const size_t language = std::min(header.find_first_not_of(" =", end + setting.size()), header.size());
    const auto* const found = std::ranges::find_if(
        jobKinds, [&](const CFileKind& kind) { return string_view(header).substr(language).starts_with(kind.start); });
    return found == std::end(jobKinds) ? nullptr : found;
}

const CFileKind* findKind(string_view content) {
    if (const CFileKind* const job = findJobKind(content))
        return job;
    // A PDF file may have other bytes before its header, and text may have a byte order mark or blanks. But a package
    // may hold a PDF file.
    if (!content.starts_with("PK\3\4") && content.find(kinds[0].start) != content.npos)
        return &kinds[0];
    for (const size_t start : {size_t{0}, std::min(content.find_first_not_of("\xEF\xBB\xBF \t\r\n"), content.size())})
        for (const CFileKind& kind : kinds)
            if (content.substr(start).starts_with(kind.start))
                return &kind;
    return nullptr;
}

} // namespace

std::string describeWrongContent(const std::string& path) {
    char buffer[1024];
    platform::file file;
    const size_t dot = path.rfind('.');
    if (dot == path.npos || platform::is_special_file(path) || !file.open(path, platform::open_read))
        return {};
    const int64_t size = file.read(buffer, sizeof buffer);
    if (size <= 0)
        return size < 0 ? "" : path + " is empty";

    std::string ending = path.substr(dot);
    std::ranges::transform(ending, ending.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    const auto hasEnding = [&](const CFileKind& kind) {
        return kind.endings && string_view(kind.endings).find(ending) != string_view::npos;
    };
    const CFileKind* const kind = findKind({buffer, size_t(size)});
    if (!kind) {
        const CFileKind* const named = std::ranges::find_if(kinds, hasEnding);
        return named != std::end(kinds) && named->isNeeded ? path + " doesn't begin like " + named->name : "";
    }
    if (hasEnding(*kind) || ending == ".prn") // Print jobs may begin in any language.
        return {};
    const std::string beginning = path + " begins like " + kind->name;
    return kind->endings ? beginning + ": its name should end in " + kind->endings
                         : beginning + ", which can't be read";
}
