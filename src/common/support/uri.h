// CUri: a URI reference with its parts, by RFC 3986. Parts are returned as they were written, undecoded and in their
// case. An empty part counts as absent.
#pragma once

#include "controller/text/edlstring.h"

#include <cstdint>

namespace DIZ {

class CUri {
public:
    CUri() = default;
    // Text that is no URI reference gives an invalid URI, which has no parts.
    explicit CUri(const CEDLString& text);
    // Resolves the text against the base. The text stands alone when the base is invalid or has no path.
    CUri(const CEDLString& text, const CUri& base);

    bool isValid() const { return m_valid; }
    // Returns the text as it was passed in.
    const CEDLString& getReference() const { return m_reference; }

    // These return false and change nothing when the part is absent. getString gives the whole resolved URI.
    bool getString(CEDLString& text) const { return get({0, uint32_t(m_uri.size())}, text); }
    bool getScheme(CEDLString& text) const { return get(m_parts.scheme, text); }
    bool getPath(CEDLString& text) const { return get(m_parts.path, text); }
    bool getFragment(CEDLString& text) const { return get(m_parts.fragment, text); }

private:
    struct Span {
        uint32_t start = 0, length = 0;
    };
    struct Parts {
        Span scheme, authority, path, query, fragment;
    };
    class Parser;

    std::string_view part(const Span& span) const { return std::string_view(m_uri).substr(span.start, span.length); }
    bool get(const Span& span, CEDLString& text) const;
    bool parse(const CEDLString& text);
    void resolve(const CUri& base);

    CEDLString m_reference, m_uri;
    Parts m_parts; // They are ranges in m_uri.
    bool m_valid = true;
};

} // namespace DIZ
