/*
 * Translates glyph names to characters and back, using two embedded lists that are parsed on first
 * use and then kept. A name is tried as it stands, then in the looser readings that the caller
 * allows, and last as a hexadecimal form like "uni0041". The way back knows only the names of the
 * first list and can make up a "uni" name for other characters.
 */
#include "common/libfont/glyphnames.h"

#include "platform/embed.h"

#include <charconv>
#include <cstdio>
#include <span>
#include <string_view>
#include <unordered_map>

EMBED_FILE(glyph_list, "AdobeGlyphList")
EMBED_FILE(tex_glyph_list, "TeXGlyphList")

namespace DIZ {

namespace {

// The number in a sign's name is its place here, from 0 on: "a1" is the second.
constexpr std::u32string_view dingbats = U" ✁✂✄☎✆✝✞✟✠✡☛☞✌✍✎✏✑✒✓✔✕✖✗✘✙✚✛✜✢✣✤✥✦✧★✩✪✫✬✭✮✯✰✱✲✳✴✵✶✷✸"
                                         U"✹✺✻✼✽✾✿❀❁❂❃❄❅❆❇❈❉❊❋●❍■❏❑▲▼◆❖ ◗❘❙❚❯❱❲❳❨❩❬❭❪❫❴❵❛❜❝❞❡❢❣"
                                         U"❤✐❥❦❧♠♥♦♣    ✉✈✇①②③④⑤⑥⑦⑧⑨⑩❶❷❸❹❺❻❼❽❾❿➀➁➂➃➄➅➆➇➈➉➊➋➌➍➎➏"
                                         U"➐➑➒➓➔→➣↔↕➙➛➜➝➞➟➠➡➢➤➥➦➧➨➩➫➭➯➲➳➵➸➺➻➼➽➾➚➪➶➹➘➴➷➬➮➱✃❐❒❮❰";

struct GlyphList {
    // The views point into the embedded bytes, so no name is copied.
    std::unordered_map<std::string_view, uint32_t> values;
    std::unordered_map<uint32_t, std::string_view> names; // Of several names, the alphabetically first counts.

    GlyphList() {
        read(embedded_glyph_list(), true);
        read(embedded_tex_glyph_list(), false); // Few readers know these names, so no character gets one.
    }

    // The engine's resources: "/name 65/other[1491 1458]" in that order. Of several characters the first counts.
    void read(std::span<const uint8_t> bytes, bool givesNames) {
        std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        size_t at = text.find("<<"), end = text.rfind(">>");
        // When no slash is left, find returns npos, which isn't below `end`, and the loop stops.
        while ((at = text.find('/', at)) < end) {
            size_t nameEnd = text.find_first_of(" [\n", ++at), number = text.find_first_of("0123456789", nameEnd);
            std::string_view name = text.substr(at, nameEnd - at);
            uint32_t value = 0;
            std::from_chars(text.data() + number, text.data() + text.size(), value);
            // emplace leaves an existing entry alone, so a name in both lists keeps the value of
            // the first list.
            values.emplace(name, value);
            if (givesNames)
                names.emplace(value, name);
            at = number;
        }
    }
};

const GlyphList& glyphList() {
    static const GlyphList list;
    return list;
}

bool readNumber(std::string_view text, int base, uint32_t& value) {
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, base);
    // Text behind the digits makes the result false, though `value` may have been written by then.
    return error == std::errc() && end == text.data() + text.size();
}

bool findDingbat(std::string_view name, uint32_t& value) {
    uint32_t number;
    // Leading zeros are refused, so "a01" isn't another name for "a1". A space in the list marks a
    // number without a sign.
    if (name.size() < 2 || name[0] != 'a' || name[1] == '0' || !readNumber(name.substr(1), 10, number) ||
        number >= dingbats.size() || dingbats[number] == ' ')
        return false;
    value = dingbats[number];
    return true;
}

bool findValue(std::string_view name, uint32_t& value, bool tryDigits, bool stripSuffix, bool tryDingbats) {
    const auto& values = glyphList().values;
    auto find = [&] {
        auto entry = values.find(name);
        if (entry != values.end())
            value = entry->second;
        return entry != values.end();
    };
    if (find())
        return true;
    if (tryDigits && name.size() == 1 && name[0] >= '0' && name[0] <= '9') {
        value = uint32_t(name[0]);
        return true;
    }
    // The shortened name stays in use for the steps below, so "uni0041.alt" is found as "uni0041".
    // A dot in first place doesn't count, which keeps ".notdef" whole.
    if (size_t dot = name.rfind('.'); stripSuffix && dot != name.npos && dot > 0) {
        name = name.substr(0, dot);
        if (find())
            return true;
    }
    if (tryDingbats && findDingbat(name, value))
        return true;
    if (name.size() == 7 && name.starts_with("uni") && readNumber(name.substr(3), 16, value))
        return true;
    return (name.size() == 5 || name.size() == 7) && name[0] == 'u' && readNumber(name.substr(1), 16, value);
}

} // namespace

bool getUnicodeForGlyphName(const CEDLString& name, uint32_t& value, bool checkRange, bool tryDigits, bool stripSuffix,
                            bool tryDingbats) {
    if (!findValue(name, value, tryDigits, stripSuffix, tryDingbats))
        return false;
    // Leaves out the control characters below 32, the surrogates, and 0xfffe and 0xffff. `value`
    // has been written even when this says no.
    return !checkRange || (value >= 32 && value <= 0xd7ff) || (value >= 0xe000 && value <= 0xfffd) ||
           (value >= 0x10000 && value <= 0x10ffff);
}

bool getGlyphNameForUnicode(uint32_t value, CEDLString& name, bool listOnly) {
    const auto& names = glyphList().names;
    if (auto entry = names.find(value); entry != names.end()) {
        name = entry->second;
        return true;
    }
    if (listOnly)
        return false;
    // The longest name is "uni" with eight digits, which fits with its closing zero.
    char text[16];
    std::snprintf(text, sizeof text, "uni%04X", value);
    name = text;
    return true;
}

} // namespace DIZ
