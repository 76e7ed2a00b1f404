#include "common/support/uri.h"

#include "controller/hostservices.h"
#include "controller/text/ascii.h"

#include <algorithm>

namespace DIZ {

namespace {

bool isHexDigit(char c) { return isDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }

bool isOneOf(char c, std::string_view set) { return set.find(c) != set.npos; }

// These are the characters that RFC 3986 calls unreserved and sub-delims. They may stand everywhere.
bool isPlain(char c) { return isLetter(c) || isDigit(c) || isOneOf(c, "-._~!$&'()*+,;="); }

// Returns the length of the run of plain characters, percent-encoded ones and those of the set.
size_t runLength(std::string_view text, std::string_view set) {
    size_t i = 0;
    while (i < text.size()) {
        if (isPlain(text[i]) || isOneOf(text[i], set))
            ++i;
        else if (text[i] == '%' && i + 2 < text.size() && isHexDigit(text[i + 1]) && isHexDigit(text[i + 2]))
            i += 3;
        else
            break;
    }
    return i;
}

bool isIPv4Address(std::string_view text) {
    int numbers = 0;
    while (numbers < 4) {
        size_t digits = 0;
        int value = 0;
        for (; digits < text.size() && digits < 3 && isDigit(text[digits]); ++digits)
            value = value * 10 + text[digits] - '0';
        if (digits == 0 || value > 255)
            return false;
        text.remove_prefix(digits);
        if (++numbers < 4) {
            if (!text.starts_with('.'))
                return false;
            text.remove_prefix(1);
        }
    }
    return text.empty();
}

// An address has eight groups of up to four digits. "::" may stand once for one or more groups of zeros, and an IPv4
// address for the last two groups.
bool isIPv6Address(std::string_view text) {
    int groups = 0;
    bool gap = text.starts_with("::");
    if (gap)
        text.remove_prefix(2);
    while (!text.empty()) {
        if (isIPv4Address(text)) {
            groups += 2;
            break;
        }
        size_t digits = 0;
        while (digits < text.size() && digits < 4 && isHexDigit(text[digits]))
            ++digits;
        if (digits == 0)
            return false;
        ++groups;
        text.remove_prefix(digits);
        if (text.starts_with("::")) {
            if (gap)
                return false;
            gap = true;
            text.remove_prefix(2);
        } else if (text.size() > 1 && text[0] == ':') {
            text.remove_prefix(1);
        } else if (!text.empty()) {
            return false;
        }
    }
    return gap ? groups <= 7 : groups == 8;
}

bool isFutureAddress(std::string_view text) {
    if (text.empty() || (text[0] != 'v' && text[0] != 'V'))
        return false;
    const size_t dot = text.find('.');
    return dot != text.npos && dot > 1 && dot + 1 < text.size() &&
           std::all_of(text.begin() + 1, text.begin() + dot, isHexDigit) &&
           std::all_of(text.begin() + dot + 1, text.end(), [](char c) { return isPlain(c) || c == ':'; });
}

// Tells whether the text has the form "user@host:port".
bool isAuthority(std::string_view text) {
    const size_t at = text.find('@');
    if (at != text.npos && runLength(text, ":") == at)
        text.remove_prefix(at + 1);
    if (text.starts_with('[')) {
        const size_t end = text.find(']');
        if (end == text.npos)
            return false;
        const std::string_view address = text.substr(1, end - 1);
        if (!isIPv6Address(address) && !isFutureAddress(address))
            return false;
        text.remove_prefix(end + 1);
    } else {
        text.remove_prefix(runLength(text, ""));
    }
    if (text.starts_with(':'))
        return std::all_of(text.begin() + 1, text.end(), isDigit);
    return text.empty();
}

// Resolves the segments "." and "..".
CEDLString removeDotSegments(std::string_view path) {
    CEDLString result;
    while (!path.empty()) {
        if (path.starts_with("../")) {
            path.remove_prefix(3);
        } else if (path.starts_with("./")) {
            path.remove_prefix(2);
        } else if (path.starts_with("/./")) {
            path.remove_prefix(2);
        } else if (path == "/.") {
            path = "/";
        } else if (path.starts_with("/../") || path == "/..") {
            path = path.size() > 3 ? path.substr(3) : "/";
            const size_t slash = result.rfind('/');
            result.resize(slash == result.npos ? 0 : slash);
        } else if (path == "." || path == "..") {
            break;
        } else {
            const size_t end = std::min(path.find('/', 1), path.size());
            result += path.substr(0, end);
            path.remove_prefix(end);
        }
    }
    return result;
}

} // namespace

class CUri::Parser {
public:
    explicit Parser(std::string_view text) : m_text(text) {}

    // Blanks before a scheme don't matter.
    bool parseAbsolute(Parts& parts) {
        m_next = std::min(m_text.find_first_not_of(' '), m_text.size());
        const std::string_view rest = m_text.substr(m_next);
        size_t length = 0;
        while (length < rest.size() &&
               (isLetter(rest[length]) || (length && (isDigit(rest[length]) || isOneOf(rest[length], "+-.")))))
            ++length;
        if (length == 0 || length == rest.size() || rest[length] != ':')
            return false;
        parts.scheme = take(length);
        ++m_next;
        return parseRest(parts);
    }

    bool parseRelative(Parts& parts) {
        m_next = 0;
        // A colon in the first segment would make it a scheme.
        const std::string_view segment = m_text.substr(0, m_text.find('/'));
        return runLength(segment, "@") == runLength(segment, ":@") && parseRest(parts);
    }

private:
    bool parseRest(Parts& parts) {
        if (m_text.substr(m_next).starts_with("//")) {
            m_next += 2;
            const size_t end = std::min(m_text.find_first_of("/?#", m_next), m_text.size());
            parts.authority = take(end - m_next);
            if (!isAuthority(m_text.substr(parts.authority.start, parts.authority.length)))
                return false;
        }
        parts.path = take(runLength(m_text.substr(m_next), ":@/"));
        if (skip('?'))
            parts.query = take(runLength(m_text.substr(m_next), ":@/?"));
        if (skip('#'))
            parts.fragment = take(runLength(m_text.substr(m_next), ":@/?"));
        return m_next == m_text.size();
    }

    Span take(size_t length) {
        const Span span{uint32_t(m_next), uint32_t(length)};
        m_next += length;
        return span;
    }
    bool skip(char c) {
        const bool found = m_next < m_text.size() && m_text[m_next] == c;
        m_next += found;
        return found;
    }

    std::string_view m_text;
    size_t m_next = 0;
};

CUri::CUri(const CEDLString& text) : m_reference(text) { parse(text); }

CUri::CUri(const CEDLString& text, const CUri& base) : m_reference(text) {
    if (parse(text) && base.m_valid && base.m_parts.path.length)
        resolve(base);
}

bool CUri::get(const Span& span, CEDLString& text) const {
    if (!m_valid || span.length == 0)
        return false;
    text = part(span);
    return true;
}

bool CUri::parse(const CEDLString& text) {
    m_uri = text;
    m_parts = {};
    m_valid = Parser(m_uri).parseAbsolute(m_parts);
    if (!m_valid) {
        m_parts = {};
        m_valid = Parser(m_uri).parseRelative(m_parts);
    }
    if (!m_valid)
        dizDebugMessage("DIZ::CUri::CUri", ("Encountered invalid URI : " + text).c_str());
    return m_valid;
}

void CUri::resolve(const CUri& base) {
    const std::string_view path = part(m_parts.path);
    std::string_view scheme = part(m_parts.scheme), authority = part(m_parts.authority), query = part(m_parts.query);
    CEDLString target;
    if (!scheme.empty() || !authority.empty()) {
        target = removeDotSegments(path);
        if (scheme.empty())
            scheme = base.part(base.m_parts.scheme);
    } else {
        const std::string_view basePath = base.part(base.m_parts.path);
        if (path.empty()) {
            target = basePath;
            if (query.empty())
                query = base.part(base.m_parts.query);
        } else if (path[0] == '/') {
            target = removeDotSegments(path);
        } else {
            const size_t folder = basePath.rfind('/') + 1;
            target = removeDotSegments(CEDLString(basePath.substr(0, folder)).append(path));
        }
        scheme = base.part(base.m_parts.scheme);
        authority = base.part(base.m_parts.authority);
    }

    CEDLString uri;
    Parts parts;
    const auto append = [&uri](std::string_view before, std::string_view text, std::string_view after = {}) -> Span {
        if (text.empty())
            return {};
        uri += before;
        const Span span{uint32_t(uri.size()), uint32_t(text.size())};
        uri.append(text).append(after);
        return span;
    };
    parts.scheme = append("", scheme, ":");
    parts.authority = append("//", authority);
    parts.path = append("", target);
    parts.query = append("?", query);
    parts.fragment = append("#", part(m_parts.fragment));
    m_uri = std::move(uri);
    m_parts = parts;
}

} // namespace DIZ
