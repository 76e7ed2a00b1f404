// What the characters of a font mean: its ToUnicode CMap, read into a table.
#pragma once

#include "controller/text/edlstring.h"
#include "controller/ircobject.h"

#include <map>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace DrunVexa {

using DIZ::CEDLU32String;

class CDomDvToUnicode : public DIZ::IRCObject {
public:
    // Parses the CMap. Entries that can't be read are left out, and for a simple font also codes above 255.
    CDomDvToUnicode(std::string_view cmap, bool simpleFont);
    // Makes the identity map, in which the codes are Unicode themselves.
    CDomDvToUnicode() = default;

    // Tells whether the table would come out the same for a font of this kind.
    bool serves(bool simpleFont) const { return m_singleByte || simpleFont == m_simpleFont; }
    // The text is empty for an unmapped code. A font may have codes of one byte beside longer ones of the same value.
    CEDLU32String lookupUnicode(uint32_t code, uint8_t bytes) const;
    // Tells whether the map gives the code an empty text: where several glyphs stand for one text, some writers give it
    // to the first of them, and nothing to the others.
    bool isSilent(uint32_t code) const { return m_silent.contains(code); }
    bool hasMappings() const { return !m_oneByteMappings.empty() || !m_longMappings.empty(); }
    std::map<uint32_t, CEDLU32String> getMappings() const; // Of two codes of the same value, this has the longer one.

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
    bool isExhausted() const;
    void addMapping(CCode code, const CEDLU32String& text);
    void addDestination(CCode code, std::string_view token);

    const bool m_identity = true;
    const bool m_simpleFont = false;
    size_t m_characters = 0;  // Mappings to so many characters were tried.
    bool m_singleByte = true; // All codes so far have had one byte.
    // The first mapping of a code counts.
    std::unordered_map<uint32_t, CEDLU32String> m_oneByteMappings, m_longMappings;
    std::unordered_set<uint32_t> m_silent;
    std::string_view m_rest; // This much of the CMap is left to parse.
};

} // namespace DrunVexa
