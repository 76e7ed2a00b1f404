// What the characters of a font mean: its ToUnicode CMap, read into a table.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

#include <optional>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace DrunVexa {

using DIZ::CEDLU32String;

class CDomDvToUnicode : public DIZ::IRCObject {
public:
    // Parses the CMap. Entries that can't be read are left out, and for a simple font also codes of two bytes.
    CDomDvToUnicode(std::string_view cmap, bool simpleFont);
    // Makes the identity map, in which the codes are Unicode themselves.
    CDomDvToUnicode() = default;

    // Tells whether the table would come out the same for a font of this kind.
    bool serves(bool simpleFont) const { return m_singleByte || simpleFont == m_simpleFont; }
    CEDLU32String lookupUnicode(uint32_t code) const; // The text is empty for an unmapped code.
    // Tells whether the map gives the code an empty text: where several glyphs stand for one text, some writers give it
    // to the first of them, and nothing to the others.
    bool isSilent(uint32_t code) const { return m_silent.contains(code); }
    const std::unordered_map<uint32_t, CEDLU32String>& getMappings() const { return m_mappings; }

private:
    struct CCode {
        uint32_t value;
        uint32_t bytes;
    };

    std::string_view nextToken();
    static std::optional<CCode> parseCode(std::string_view token);
    static CEDLU32String parseDestination(std::string_view token);
    static CEDLU32String parseCID(std::string_view token);
    void handleChars(std::string_view endKeyword);
    void handleRange(std::string_view endKeyword);
    // Tells whether codes of this length belong to the font. If they don't, the debug callback hears of it.
    bool accepts(const CCode& code, const char* function, const char* what);
    void addMapping(uint32_t code, const CEDLU32String& text);
    void addDestination(uint32_t code, std::string_view token);

    const bool m_identity = true;
    const bool m_simpleFont = false;
    bool m_singleByte = true;                               // All codes so far have had one byte.
    std::unordered_map<uint32_t, CEDLU32String> m_mappings; // The first mapping of a code counts.
    std::unordered_set<uint32_t> m_silent;
    std::string_view m_rest; // This much of the CMap is left to parse.
};

} // namespace DrunVexa
