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

} // namespace

CDomDvToUnicode::CDomDvToUnicode(std::string_view cmap, bool simpleFont)
    : m_identity(false), m_simpleFont(simpleFont), m_rest(cmap) {
    for (std::string_view token = nextToken(); !token.empty(); token = nextToken()) {
        // Some writers put in a copy of the Identity-H CMap, whose CIDs are Unicode then, as with its name.
        if (token == "beginbfrange" || token == "begincidrange")
            handleRange(token == "beginbfrange" ? "endbfrange" : "endcidrange");
        else if (token == "beginbfchar" || token == "begincidchar")
            handleChars(token == "beginbfchar" ? "endbfchar" : "endcidchar");
    }
}

CEDLU32String CDomDvToUnicode::lookupUnicode(uint32_t code) const {
    if (m_identity)
        return code <= 0x10ffff && (code < 0xd800 || code > 0xdfff) ? CEDLU32String(1, char32_t(code))
                                                                    : CEDLU32String();
    const auto found = m_mappings.find(code);
    return found == m_mappings.end() ? CEDLU32String() : found->second;
}

// Empty at the end. Strings come with their first delimiter.
std::string_view CDomDvToUnicode::nextToken() {
    while (!m_rest.empty() && isSpace(m_rest[0]))
        m_rest.remove_prefix(1);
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
               std::string_view("<>()[]/").find(m_rest[length]) == std::string_view::npos)
            ++length;
    }
    const std::string_view token = m_rest.substr(0, length);
    m_rest.remove_prefix(length);
    return token;
}

std::string_view CDomDvToUnicode::requireToken() {
    const std::string_view token = nextToken();
    if (token.empty())
        throwError(errBadToUnicode);
    return token;
}

// At most two bytes.
CDomDvToUnicode::CCode CDomDvToUnicode::parseCode(std::string_view token) {
    if (token.size() < 3 || token[0] != '<' || token.back() != '>' || token.size() > 6 || token.size() % 2)
        throwError(errBadToUnicode);
    CCode code{0, uint32_t(token.size() - 2) / 2};
    for (const char c : token.substr(1, token.size() - 2)) {
        if (hexValue(c) < 0)
            throwError(errBadToUnicode);
        code.value = code.value << 4 | uint32_t(hexValue(c));
    }
    return code;
}

// Empty for half a surrogate pair, which ranges over all codes often begin with.
CEDLU32String CDomDvToUnicode::parseDestination(std::string_view token) {
    if (token.size() < 2 || token[0] != '<' || token.back() != '>')
        throwError(errBadToUnicode);
    CEDLWString units;
    char16_t unit = 0;
    int digits = 0;
    for (const char c : token.substr(1, token.size() - 2)) {
        if (isSpace(c))
            continue;
        if (hexValue(c) < 0)
            throwError(errBadToUnicode);
        unit = char16_t(unit << 4 | hexValue(c));
        if (++digits % 4 == 0)
            units += std::exchange(unit, 0);
    }
    CEDLU32String text;
    if (digits % 4)
        throwError(errBadToUnicode);
    return dizWideToUtf32(units, text) ? text : CEDLU32String();
}

CEDLU32String CDomDvToUnicode::parseCID(std::string_view token) {
    uint16_t cid = 0;
    if (const auto [end, error] = std::from_chars(token.data(), token.data() + token.size(), cid);
        error != std::errc() || end != token.data() + token.size())
        throwError(errBadToUnicode);
    return CEDLU32String(1, char32_t(cid));
}

bool CDomDvToUnicode::accepts(const CCode& code, const char* function, const char* what) {
    if (code.bytes < 2)
        return true;
    m_singleByte = false;
    if (m_simpleFont)
        dizDebugMessagef(function, "%d byte %s %.*x invalid for a simple font! Ignoring.", int(code.bytes), what,
                         int(2 * code.bytes), code.value);
    return !m_simpleFont;
}

// The first mapping of a code holds, unless it is U+0000: some writers put that in as a placeholder for ligatures.
void CDomDvToUnicode::addMapping(uint32_t code, const CEDLU32String& text) {
    CEDLU32String& known = m_mappings[code];
    if (known.empty() || known[0] == 0)
        known = text;
}

void CDomDvToUnicode::handleChars(std::string_view endKeyword) {
    constexpr char function[] = "DrunVexa::CDomDvToUnicode::handleBfChar";
    for (std::string_view token = requireToken(); token != endKeyword; token = requireToken()) {
        const CCode code = parseCode(token);
        const std::string_view destination = requireToken();
        if (!accepts(code, function, "code"))
            continue;
        const CEDLU32String text = endKeyword == "endcidchar" ? parseCID(destination) : parseDestination(destination);
        if (text.size() > 1 && text[0] == 0)
            throwError(errBadToUnicode);
        addMapping(code.value, text);
    }
}

void CDomDvToUnicode::handleRange(std::string_view endKeyword) {
    constexpr char function[] = "DrunVexa::CDomDvToUnicode::handleBfRange";
    for (std::string_view token = nextToken(); !token.empty() && token != endKeyword; token = nextToken()) {
        const CCode start = parseCode(token), end = parseCode(requireToken());
        if (end.value < start.value || end.bytes != start.bytes)
            throwError(errBadToUnicode);
        bool accepted = accepts(start, function, "start code");
        accepted = accepts(end, function, "end code") && accepted;
        const std::string_view destination = requireToken();
        if (destination == "[") {
            for (uint32_t code = start.value; code <= end.value; ++code) {
                const std::string_view item = requireToken();
                if (accepted)
                    addMapping(code, parseDestination(item));
            }
            if (nextToken() != "]")
                throwError(errBadToUnicode);
        } else if (accepted) {
            CEDLU32String text = endKeyword == "endcidrange" ? parseCID(destination) : parseDestination(destination);
            if (text.empty())
                continue;
            // A range over all codes may lead through the surrogates, or beyond the last character.
            for (uint32_t code = start.value; code <= end.value; ++code, ++text.back())
                if (dizIsScalarValue(text.back()))
                    addMapping(code, text);
        }
    }
}

// ----- the device's part

shared_ptr<CDomDvToUnicode> CDomDevice::makeToUnicode(rip::ps_value given, bool simpleFont) {
    if (given == "Identity-H"_n)
        return new CRCObjectSingle<CDomDvToUnicode>;
    if (!given.is_object(rip::type_pdf_stream))
        return nullptr;
    // A font with a damaged one goes without.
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
