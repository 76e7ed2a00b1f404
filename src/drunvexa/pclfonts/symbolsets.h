// The symbol sets that a printer knows: which character each code of a text stands for.
#pragma once

#include "controller/ircobject.h"

#include <optional>

namespace DrunVexa {

using DIZ::shared_ptr;

// Returns the value of a set that jobs name by a number and a letter, such as 8U.
constexpr int32_t symbolSetValue(int32_t number, char letter) { return number * 32 + letter - 64; }
inline constexpr int32_t symbolSetRoman8 = symbolSetValue(8, 'U');
inline constexpr int32_t symbolSetUnicode = symbolSetValue(18, 'N'); // every code is its own character
inline constexpr int32_t symbolSetSymbol = symbolSetValue(19, 'M');

// A code that lies in a set's range but has no character maps to this value. Codes outside the range map to 0.
inline constexpr uint16_t undefinedCharacter = 0xFFFF;

// The type of a symbol set says which of its codes are characters. The numbers are those of downloads.
enum class eSymbolSetType : uint8_t { sevenBit = 0, eightBit, pc8, everyCode };

// A symbol set never changes. MSL is the master symbol list, the numbering of characters that older fonts use.
class IBuiltInSymbolSet : public DIZ::IRCObject {
public:
    static shared_ptr<IBuiltInSymbolSet> create(int32_t value); // throws errSymbolSetNotFound
    static shared_ptr<IBuiltInSymbolSet> find(int32_t value);   // null for an unknown one

    virtual eSymbolSetType getType() const = 0;
    // If this is false, the two functions for MSL throw.
    virtual bool supportsMSL() const = 0;
    // These have a bit for each collection of characters that a font must have for this set.
    virtual uint64_t getUnicodeRequirements() const = 0;
    virtual uint64_t getMSLRequirements() const = 0;
    virtual uint16_t mapToUnicode(uint16_t code) const = 0;
    virtual uint16_t mapToMSL(uint16_t code) const = 0;
};

std::optional<uint16_t> mslToUnicode(uint16_t msl);

// Returns the character as the text of a glyph run. Control codes, surrogates and whatever else a text can't hold
// become a space.
char32_t toTextCharacter(char32_t character);

} // namespace DrunVexa
