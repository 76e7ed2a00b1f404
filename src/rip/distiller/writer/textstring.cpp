/*
 * Turns a PDF text string into UTF-16: after either byte order mark, pairs of bytes are joined to
 * units, and otherwise each byte is looked up as one character.
 */
#include "rip/distiller/writer/textstring.h"

#include <cstdint>

namespace rip {
namespace {

// PDFDocEncoding differs from Latin-1 in two ranges of codes.
char16_t character_of(uint8_t code) {
    static constexpr std::u16string_view accents = u"˘ˇˆ˙˝˛˚˜", signs = u"•†‡…—–ƒ⁄‹›−‰„“”‘’‚™ﬁﬂŁŒŠŸŽıłœšž\uFFFD€";
    if (code >= 0x18 && code <= 0x1F)
        return accents[code - 0x18U];
    return code >= 0x80 && code <= 0xA0 ? signs[code - 0x80U] : code;
}

} // namespace

std::u16string dist_text_to_utf16(std::string_view text) {
    const auto byte = [text](size_t i) { return static_cast<uint8_t>(text[i]); };
    const bool little_endian = text.starts_with("\xFF\xFE");
    std::u16string result;
    // The bool adds 0 or 1 to the index, so FF FE 41 00 and FE FF 00 41 both give U+0041. An odd
    // last byte is dropped.
    if (little_endian || text.starts_with("\xFE\xFF"))
        for (size_t i = 2; i + 1 < text.size(); i += 2)
            result += static_cast<char16_t>(byte(i + little_endian) << 8 | byte(i + !little_endian));
    else
        for (size_t i = 0; i < text.size(); ++i)
            result += character_of(byte(i));
    return result;
}

} // namespace rip
