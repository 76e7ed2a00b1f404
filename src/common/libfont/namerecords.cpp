#include "common/libfont/namerecords.h"

#include "controller/edlerror.h"
#include "controller/text/textencoding.h"

using namespace DIZ;

namespace DrunVexa {

namespace {

// These are the characters of the bytes from 0x80 on, in the newer edition that has the euro sign.
constexpr std::u32string_view macRomanUpperHalf =
    U"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø"
    U"¿¡¬√ƒ≈∆«»…\u00a0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ\uf8ffÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ";
static_assert(macRomanUpperHalf.size() == 0x80);

bool isPrintableAscii(char32_t character) { return character >= 0x20 && character < 0x7F; }

CEDLU32String decodeName(const CEDLString& text) {
    CEDLU32String characters;
    if (!dizUtf8ToUtf32(text, characters))
        throwError(errInvalidUnicode);
    return characters;
}

} // namespace

void addNameRecords(Font::TTNameTable& table, uint16_t nameID, const CEDLString& text) {
    CEDLString wide;
    for (const char32_t character : decodeName(text)) {
        if (character < 0xFFFF)
            wide += {char(character >> 8), char(character)};
    }
    table.records.push_back({1, 0, 0, nameID, utf8ToMacRoman(text)});
    table.records.push_back({3, 1, 0x409, nameID, wide});
}

CEDLString utf8ToMacRoman(const CEDLString& text) {
    CEDLString bytes;
    for (const char32_t character : decodeName(text)) {
        if (isPrintableAscii(character))
            bytes += char(character);
        else if (const size_t place = macRomanUpperHalf.find(character); place != macRomanUpperHalf.npos)
            bytes += char(0x80 + place);
    }
    return bytes;
}

CEDLString macRomanToUtf8(const CEDLString& bytes) {
    CEDLU32String characters;
    for (const uint8_t byte : bytes) {
        if (byte < 0x80 && !isPrintableAscii(byte))
            return {};
        characters += byte < 0x80 ? byte : macRomanUpperHalf[byte - 0x80];
    }
    CEDLString text;
    dizUtf32ToUtf8(characters, text);
    return text;
}

} // namespace DrunVexa
