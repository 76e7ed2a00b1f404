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

const CFileKind* findKind(string_view content) {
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
