#include "common/support/fontmap.h"

#include "common/libfont/fontnames.h"
#include "controller/values/edlbuffer.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/paths.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string_view>

namespace DIZ {

static constexpr const char* noFont = "-No Font-";

// Removes ",index" from the end of the text, if it is there.
static std::optional<int32_t> takeFaceIndex(std::string_view& path) {
    const size_t comma = path.rfind(',');
    if (comma == path.npos)
        return std::nullopt;
    int32_t index = 0;
    const char *first = path.data() + comma + 1, *last = path.data() + path.size();
    if (first != last && std::from_chars(first, last, index).ptr != last)
        return std::nullopt;
    path = path.substr(0, comma);
    return index;
}

CFontMap::CFontMap(IEDLClassFactory* factory, const CEDLString& mapFilePath) : m_mapFilePath(mapFilePath) {
    if (!factory || mapFilePath.empty())
        throwError(errUndefined);
    // Another process may be making the file at the same time, so it isn't emptied.
    if (!platform::file_exists(mapFilePath) &&
        !platform::file().open(mapFilePath, platform::open_write | platform::open_create))
        throwError(errIO);
    load();
}
CFontMap::~CFontMap() = default;

// The file has two lines for each font: its name, and its path with ",index" for a font of a collection.
void CFontMap::load() {
    CEDLBuffer content;
    dizReadWholeFile(m_mapFilePath, content);
    std::string_view rest(reinterpret_cast<const char*>(content.data()), content.length());
    auto takeLine = [&] {
        size_t end = std::min(rest.find_first_of("\r\n"), rest.size());
        std::string_view line = rest.substr(0, end);
        rest.remove_prefix(end);
        if (rest.size() > 1 && rest[0] != rest[1] && (rest[1] == '\r' || rest[1] == '\n'))
            rest.remove_prefix(1);
        if (!rest.empty())
            rest.remove_prefix(1);
        return line;
    };
    while (!rest.empty()) {
        std::string_view name = takeLine();
        if (rest.empty()) {
            dizDebugMessage("DIZ::CFontMap::CFontMap", "Corrupted font map encountered - resetting.");
            m_fonts.clear();
            m_files.clear();
            m_dirty = true;
            return;
        }
        std::string_view path = takeLine();
        if (name == noFont) {
            m_files[CEDLString(path)] = false;
            continue;
        }
        CFont font;
        if (const std::optional<int32_t> index = takeFaceIndex(path))
            font.faceIndex = *index;
        font.path = path;
        m_files[font.path] = true;
        m_fonts[CEDLString(name)] = std::move(font);
    }
}

void CFontMap::update() { update(platform::font_folders()); }

void CFontMap::update(const std::vector<CEDLString>& folders) {
    // A time in the future says nothing about changes.
    auto fileTime = [now = platform::time_now()](const platform::file_info& info) {
        return info.changed > now ? 0 : info.changed;
    };
    platform::file_info info;
    if (!platform::get_file_info(m_mapFilePath, info))
        throwError(errIO);
    const int64_t saved = fileTime(info);
    std::vector<CEDLString> files;
    bool lostFonts = false;
    std::erase_if(m_files, [&](const auto& entry) {
        const auto& [path, hasFonts] = entry;
        const bool exists = platform::get_file_info(path, info);
        if (exists)
            files.push_back(path);
        // In the second in which the map was saved, the file may have changed after it.
        if (exists && fileTime(info) < saved)
            return false;
        m_dirty = true;
        lostFonts |= hasFonts;
        return true;
    });
    // The names that are gone may stand in other files, too, which came second when they were read.
    if (lostFonts) {
        m_files.clear();
        m_fonts.clear();
    }
    for (const CEDLString& folder : folders)
        for (CEDLString& path : platform::find_files(folder))
            files.push_back(std::move(path));
    // Many fonts are installed twice: their OpenType files get the names.
    std::stable_partition(files.begin(), files.end(), [](const CEDLString& path) {
        return !path.ends_with(".pfa") && !path.ends_with(".pfb") && !path.ends_with(".t1");
    });
    for (const CEDLString& path : files)
        if (path != m_mapFilePath)
            addFontFile(path);
}

bool CFontMap::addName(CEDLString name, const CFont& font) {
    std::erase_if(name, [](char c) { return c == '\r' || c == '\n'; });
    return m_fonts.emplace(std::move(name), font).second;
}

void CFontMap::addFontFile(const CEDLString& path) {
    // The map's lines can't hold such a path.
    if (m_files.contains(path) || path.find_first_of("\r\n") != path.npos)
        return;
    const std::vector<CFontNames> fonts = readFontNames(path);
    bool added = false;
    for (size_t i = 0; i < fonts.size(); ++i) {
        const CFont font{path, fonts.size() > 1 ? int32_t(i) : -1};
        // The first file that claims a name keeps it.
        added |= addName(fonts[i].postScriptName, font);
        added |= addName(fonts[i].fullName, font);
    }
    m_files[path] = added;
    m_dirty = true;
}

void CFontMap::save() {
    if (!m_dirty)
        return;
    CEDLString text;
    for (const auto& [name, font] : m_fonts) {
        text += name + "\r\n" + font.path;
        // Where the path itself seems to end in an index, the -1 of a single font keeps it whole.
        std::string_view path = font.path;
        if (font.faceIndex >= 0 || takeFaceIndex(path))
            text += "," + std::to_string(font.faceIndex);
        text += "\r\n";
    }
    for (const auto& [path, hasFonts] : m_files)
        if (!hasFonts)
            text += CEDLString(noFont) + "\r\n" + path + "\r\n";
    dizWriteWholeFile(m_mapFilePath, CEDLBuffer(text.data(), uint32_t(text.size())));
    m_dirty = false;
}

} // namespace DIZ
