#include "drun/domdv/domdvtounicode.h"

#include "drun/domdv/domdvdevice.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/values/edlhash.h"
#include "controller/text/textencoding.h"
#include "controller/text/unicode.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"

#include <algorithm>
#include <charconv>

namespace DrunVexa {

using namespace DIZ;
using rip::operator""_n;

namespace {

bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r'; }

int hexValue(char c) {
    int value = -1;
    std::from_chars(&c, &c + 1, value, 16);
    return value;
}

// The values of a hexadecimal string's digits, between which blanks may stand. No value where the token is no such
// string.
std::optional<std::string> readDigits(std::string_view token) {
    if (token.size() < 2 || token.front() != '<' || token.back() != '>')
        return std::nullopt;
    std::string digits;
    for (const char c : token.substr(1, token.size() - 2)) {
        if (isSpace(c))
            continue;
        if (hexValue(c) < 0)
            return std::nullopt;
        digits += char(hexValue(c));
    }
    return digits;
}

uint32_t toNumber(std::string_view digits) {
    uint32_t number = 0;
    for (const char digit : digits)
        number = number << 4 | uint32_t(digit);
    return number;
}

// The mathematical alphabets have gaps where a letter has long been a character of its own. Ranges of codes run through
// them.
char32_t fillAlphabetGap(char32_t character) {
    static constexpr std::pair<char32_t, char32_t> letters[] = {
        {0x1d455, U'ℎ'}, {0x1d49d, U'ℬ'}, {0x1d4a0, U'ℰ'}, {0x1d4a1, U'ℱ'}, {0x1d4a3, U'ℋ'}, {0x1d4a4, U'ℐ'},
        {0x1d4a7, U'ℒ'}, {0x1d4a8, U'ℳ'}, {0x1d4ad, U'ℛ'}, {0x1d4ba, U'ℯ'}, {0x1d4bc, U'ℊ'}, {0x1d4c4, U'ℴ'},
        {0x1d506, U'ℭ'}, {0x1d50b, U'ℌ'}, {0x1d50c, U'ℑ'}, {0x1d515, U'ℜ'}, {0x1d51d, U'ℨ'}, {0x1d53a, U'ℂ'},
        {0x1d53f, U'ℍ'}, {0x1d545, U'ℕ'}, {0x1d547, U'ℙ'}, {0x1d548, U'ℚ'}, {0x1d549, U'ℝ'}, {0x1d551, U'ℤ'}};
    const auto found = std::ranges::lower_bound(letters, character, {}, &std::pair<char32_t, char32_t>::first);
    return found != std::end(letters) && found->first == character ? found->second : character;
}

} // namespace

CDomDvToUnicode::CDomDvToUnicode(std::string_view cmap, bool simpleFont)
    : m_identity(false), m_simpleFont(simpleFont), m_rest(cmap) {
    for (std::string_view token = nextToken(); !token.empty() && !isExhausted(); token = nextToken()) {
        // Some writers put in a copy of the Identity-H CMap, whose CIDs are Unicode then, as with its name.
        if (token == "beginbfrange" || token == "begincidrange")
            handleRange(token == "beginbfrange" ? "endbfrange" : "endcidrange");
        else if (token == "beginbfchar" || token == "begincidchar")
            handleChars(token == "beginbfchar" ? "endbfchar" : "endcidchar");
    }
}

CEDLU32String CDomDvToUnicode::lookupUnicode(uint32_t code, uint8_t bytes) const {
    if (m_identity)
        return code <= 0x10ffff && (code < 0xd800 || code > 0xdfff) ? CEDLU32String(1, char32_t(code))
                                                                    : CEDLU32String();
    const bool isShort = bytes == 1;
    for (const auto* mappings :
         {isShort ? &m_oneByteMappings : &m_longMappings,
          isShort ? &m_longMappings : &m_oneByteMappings}) // Some fonts' maps have other lengths.
        if (const auto found = mappings->find(code); found != mappings->end())
            return found->second;
    return {};
}

std::map<uint32_t, CEDLU32String> CDomDvToUnicode::getMappings() const {
    std::map<uint32_t, CEDLU32String> all(m_longMappings.begin(), m_longMappings.end());
    all.insert(m_oneByteMappings.begin(), m_oneByteMappings.end());
    return all;
}

// Empty at the end. Strings come with their first delimiter.
std::string_view CDomDvToUnicode::nextToken() {
    while (!m_rest.empty() && (isSpace(m_rest[0]) || m_rest[0] == '%')) // A comment ends with its line.
        m_rest.remove_prefix(m_rest[0] == '%' ? std::min(m_rest.find_first_of("\r\n"), m_rest.size()) : 1);
    if (m_rest.empty())
        return {};
    size_t length = 1;
    const char first = m_rest[0];
    const auto next = m_rest.size() > 1 ? m_rest[1] : '\0';
    if ((first == '<' || first == '>') && next == first) {
        length = 2;
    } else if (first == '<') {
        length = std::min(m_rest.find('>'), m_rest.size() - 1) + 1;
    } else if (first == '(') {
        for (int depth = 1; length < m_rest.size() && depth > 0; ++length) {
            if (m_rest[length] == '\\')
                ++length;
            else
                depth += (m_rest[length] == '(') - (m_rest[length] == ')');
        }
        length = std::min(length, m_rest.size());
    } else if (first != '[' && first != ']') {
        while (length < m_rest.size() && !isSpace(m_rest[length]) &&
               std::string_view("<>()[]/%").find(m_rest[length]) == std::string_view::npos)
            ++length;
    }
    const std::string_view token = m_rest.substr(0, length);
    m_rest.remove_prefix(length);
    return token;
}

// At most four bytes; no value where the token is no such code.
std::optional<CDomDvToUnicode::CCode> CDomDvToUnicode::parseCode(std::string_view token) {
    std::optional<std::string> digits = readDigits(token);
    if (!digits || digits->empty() || digits->size() > 8)
        return std::nullopt;
    if (digits->size() % 2) // As in every string of PDF, the digit that lacks is 0.
        *digits += '\0';
    return CCode{toNumber(*digits), uint32_t(digits->size()) / 2};
}

// Empty for what can't be read, and for half a surrogate pair, which ranges over all codes often begin with.
CEDLU32String CDomDvToUnicode::parseDestination(std::string_view token) {
    const std::optional<std::string> digits = readDigits(token);
    if (!digits || digits->empty())
        return {};
    if (digits->size() % 4) {
        // Some writers give a character by its number, in as many digits as that has, instead of in UTF-16.
        const uint32_t number = toNumber(*digits);
        return digits->size() <= 6 && dizIsScalarValue(number) ? CEDLU32String(1, char32_t(number)) : CEDLU32String();
    }
    CEDLWString units;
    for (size_t i = 0; i < digits->size(); i += 4)
        units += char16_t(toNumber(std::string_view(*digits).substr(i, 4)));
    CEDLU32String text;
    return dizWideToUtf32(units, text) && (text.size() == 1 || text[0] != 0) ? text : CEDLU32String();
}

CEDLU32String CDomDvToUnicode::parseCID(std::string_view token) {
    uint16_t cid = 0;
    const auto [end, error] = std::from_chars(token.data(), token.data() + token.size(), cid);
    return error == std::errc() && end == token.data() + token.size() ? CEDLU32String(1, char32_t(cid))
                                                                      : CEDLU32String();
}

bool CDomDvToUnicode::accepts(const CCode& code, const char* function, const char* what) {
    if (code.bytes < 2)
        return true;
    m_singleByte = false;
    // Some writers, such as that of the manual pages, fill the codes of simple fonts up with a zero byte.
    const bool accepted = !m_simpleFont || code.value <= UINT8_MAX;
    if (!accepted)
        dizDebugMessagef(function, "%d byte %s %.*x invalid for a simple font! Ignoring.", int(code.bytes), what,
                         int(2 * code.bytes), code.value);
    return accepted;
}

// A few ranges that map the same codes again and again, or to long texts, only take time and memory.
bool CDomDvToUnicode::isExhausted() const {
    constexpr size_t mostCharacters = 1 << 24;
    return m_characters >= mostCharacters;
}

// The first mapping of a code holds, unless it is U+0000: some writers put that in as a placeholder for ligatures.
void CDomDvToUnicode::addMapping(CCode code, const CEDLU32String& text) {
    constexpr size_t mostMappings = 1 << 17; // A few ranges over long codes would otherwise fill the memory.
    auto& mappings = code.bytes == 1 ? m_oneByteMappings : m_longMappings;
    if (text.empty() || mappings.size() >= mostMappings)
        return;
    m_characters += text.size();
    CEDLU32String& known = mappings[code.value];
    if (known.empty() || known[0] == 0) {
        known = text;
        std::ranges::transform(known, known.begin(), fillAlphabetGap);
    }
}

void CDomDvToUnicode::addDestination(CCode code, std::string_view token) {
    if (const std::optional<std::string> digits = readDigits(token); digits && digits->empty())
        m_silent.insert(code.value);
    else
        addMapping(code, parseDestination(token));
}

void CDomDvToUnicode::handleChars(std::string_view endKeyword) {
    constexpr char function[] = "DrunVexa::CDomDvToUnicode::handleBfChar";
    for (std::string_view token = nextToken(); !token.empty() && token != endKeyword && !isExhausted();
         token = nextToken()) {
        const std::optional<CCode> code = parseCode(token);
        const std::string_view destination = nextToken();
        if (destination == endKeyword)
            return;
        if (!code || !accepts(*code, function, "code"))
            continue;
        if (endKeyword == "endcidchar")
            addMapping(*code, parseCID(destination));
        else
            addDestination(*code, destination);
    }
}

void CDomDvToUnicode::handleRange(std::string_view endKeyword) {
    constexpr char function[] = "DrunVexa::CDomDvToUnicode::handleBfRange";
    for (std::string_view token = nextToken(); !token.empty() && token != endKeyword && !isExhausted();
         token = nextToken()) {
        const std::optional<CCode> start = parseCode(token);
        const std::string_view endToken = nextToken();
        if (endToken == endKeyword)
            return;
        const std::optional<CCode> end = parseCode(endToken);
        const std::string_view destination = nextToken();
        if (destination == endKeyword)
            return;
        bool accepted = start && end && start->value <= end->value && start->bytes == end->bytes;
        if (accepted) {
            accepted = accepts(*start, function, "start code");
            accepted = accepts(*end, function, "end code") && accepted;
        }
        if (destination == "[") {
            CCode code = accepted ? *start : CCode();
            for (std::string_view item = nextToken(); !item.empty() && item != "]"; item = nextToken(), ++code.value) {
                if (item == endKeyword)
                    return;
                if (accepted && code.value <= end->value)
                    addDestination(code, item);
            }
        } else if (accepted) {
            CEDLU32String text = endKeyword == "endcidrange" ? parseCID(destination) : parseDestination(destination);
            if (text.empty())
                continue;
            // A range over all codes may lead through the surrogates, or beyond the last character.
            const uint32_t last = std::min<uint32_t>(end->value - start->value, UINT16_MAX);
            for (uint32_t i = 0; i <= last && !isExhausted(); ++i, ++text.back())
                if (dizIsScalarValue(text.back()))
                    addMapping({start->value + i, start->bytes}, text);
        }
    }
}

// ----- the device's part

shared_ptr<CDomDvToUnicode> CDomDevice::makeToUnicode(rip::ps_value given, bool simpleFont) {
    if (given == "Identity-H"_n)
        return new CRCObjectSingle<CDomDvToUnicode>;
    if (!given.is_object(rip::type_pdf_stream))
        return nullptr;
    // A font whose CMap can't be decoded goes without.
    return attempt([&] {
        // Many fonts of a document come with the same CMap.
        const rip::ps_holder data(m_context, readStream(given));
        const std::string_view text = data.get().as<rip::ps_string>()->text();
        uint64_t key = 0;
        hashBytes(text.data(), uint32_t(text.size()), key);
        shared_ptr<CDomDvToUnicode>& known = m_toUnicodes[key];
        if (!known || !known->serves(simpleFont))
            known = new CRCObjectSingle<CDomDvToUnicode>(text, simpleFont);
        return known;
    });
}

} // namespace DrunVexa
