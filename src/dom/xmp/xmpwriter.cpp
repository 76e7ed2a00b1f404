// Writes the tree of an XMP packet: an element on each line, with its namespace declared on its parent.
#include "dom/xmp/xmpschemas.h"

#include <cstdio>
#include <set>

namespace DIZ {

namespace {

// In attributes, readers turn tabs and line ends into blanks unless they are escaped; in text, carriage returns into
// line feeds.
void appendEscaped(CEDLString& packet, std::string_view text, bool inAttribute) {
    for (size_t i = 0; i < text.size(); ++i) {
        switch (const char c = text[i]) {
        case '"':
            packet += "&quot;";
            break;
        case '&':
            packet += "&amp;";
            break;
        case '\'':
            packet += "&apos;";
            break;
        case '<':
            packet += "&lt;";
            break;
        case '>':
            packet += "&gt;";
            break;
        case '\r':
            packet += "&#xD;";
            break;
        case '\n':
            packet += inAttribute ? "&#xA;" : "\n";
            break;
        case '\t':
            packet += inAttribute ? "&#x9;" : "\t";
            break;
        default:
            // Near the end, substr() is just shorter and matches nothing. After a match, i += 2
            // and the loop's own step skip all three bytes. Other control characters are dropped
            // below; the cast keeps the bytes of longer UTF-8 sequences, which are negative where
            // char is signed.
            if (text.substr(i, 3) == "\xEF\xBF\xBE" || text.substr(i, 3) == "\xEF\xBF\xBF") // U+FFFE and U+FFFF
                i += 2;
            else if (uint8_t(c) >= ' ')
                packet += c;
        }
    }
}

// Needs two passes over the same tree: assignPrefixes() gives each namespace its prefix, then
// writeNode() writes. Without the first, the lookups with at() would throw. The packet and the
// declared prefixes are held by reference and must outlive the writer.
class CXMPWriter {
public:
    CXMPWriter(CEDLString& packet, const XMPPrefixes& declared) : m_packet(packet), m_declared(declared) {}

    // Invented prefixes are numbered in document order.
    void assignPrefixes(const CXMPNode& node) {
        assignPrefix(node.name.namespaceUri);
        for (const CXMPAttribute& attribute : node.attributes)
            assignPrefix(attribute.name.namespaceUri);
        for (const CXMPNode& child : node.children)
            assignPrefixes(child);
    }

    void writeNode(const CXMPNode& node, size_t depth) {
        m_packet.append(2 * depth, ' ') += '<';
        writeName(node.name);
        for (const CXMPAttribute& attribute : node.attributes) {
            m_packet += ' ';
            writeName(attribute.name);
            writeAttributeValue(attribute.value);
        }
        const Namespaces declared = writeDeclarations(node, depth == 0);
        m_packet += '>';
        // A leaf's text stands right between its tags, because added blanks would become part of
        // its value.
        if (node.children.empty()) {
            appendEscaped(m_packet, node.value, false);
        } else {
            m_packet += '\n';
            for (const CXMPNode& child : node.children)
                writeNode(child, depth + 1);
            m_packet.append(2 * depth, ' ');
        }
        m_packet += "</";
        writeName(node.name);
        m_packet += ">\n";
        // Erasing through find() takes out one copy. An outer element may have declared the same
        // namespace, and erasing by value would drop its copy, too.
        for (const std::string_view uri : declared)
            m_inScope.erase(m_inScope.find(uri));
    }

private:
    using Namespaces = std::set<std::string_view>;

    // No two namespaces share a prefix, even where the packet that was read used one for both.
    void assignPrefix(std::string_view uri) {
        if (m_prefixes.contains(uri))
            return;
        // A fixed prefix comes first, then the one that the packet declared, then an invented one:
        // ns000, ns001 and so on. A declared prefix that is fixed for another namespace is refused
        // even if that namespace hasn't been met, since it may still come later in the tree.
        CEDLString prefix(getFixedXMPPrefix(uri));
        if (prefix.empty()) {
            if (const auto declared = m_declared.find(uri); declared != m_declared.end())
                prefix = declared->second;
            while (prefix.empty() || isFixedXMPPrefix(prefix) || m_taken.contains(prefix)) {
                char invented[16];
                std::snprintf(invented, sizeof invented, "ns%03u", m_inventedCount++);
                prefix = invented;
            }
        }
        m_taken.insert(prefix);
        m_prefixes[uri] = prefix;
    }

    Namespaces writeDeclarations(const CXMPNode& node, bool isTop) {
        Namespaces declared;
        const auto declare = [&](std::string_view uri) {
            // The xml prefix is bound by XML itself. The set prevents a second declaration on the
            // same element, which would be a duplicate attribute and make the packet malformed.
            if (uri == xmpns::xml || !declared.insert(uri).second)
                return;
            m_inScope.insert(uri);
            m_packet += " xmlns:" + m_prefixes.at(uri);
            writeAttributeValue(uri);
        };
        for (const CXMPNode& child : node.children) {
            declare(child.name.namespaceUri);
            // Some validators of PDF/A look for the namespaces of extension schemas on the description alone.
            if (child.name.namespaceUri == xmpns::pdfaExtension) {
                for (const std::string_view uri : {xmpns::pdfaSchema, xmpns::pdfaProperty}) {
                    // The tree may hold no element of these namespaces, so the first pass may have
                    // given them no prefix.
                    assignPrefix(uri);
                    declare(uri);
                }
            }
            // A leaf's attributes are declared on its parent, too. A child with children of its
            // own declares its attributes' namespaces itself, in the last loop below, unless they
            // are in scope already.
            if (child.children.empty()) {
                for (const CXMPAttribute& attribute : child.attributes)
                    declare(attribute.name.namespaceUri);
            }
        }
        // The top element has no parent that could declare its namespace.
        if (isTop)
            declare(node.name.namespaceUri);
        for (const CXMPAttribute& attribute : node.attributes)
            if (!m_inScope.contains(attribute.name.namespaceUri))
                declare(attribute.name.namespaceUri);
        return declared;
    }

    void writeName(const CXMPName& name) {
        m_packet += m_prefixes.at(name.namespaceUri) + ':';
        m_packet += name.localName;
    }

    void writeAttributeValue(std::string_view value) {
        m_packet += "=\"";
        appendEscaped(m_packet, value, true);
        m_packet += '"';
    }

    CEDLString& m_packet;
    const XMPPrefixes& m_declared;
    std::map<std::string_view, CEDLString> m_prefixes; // by namespace
    std::set<CEDLString> m_taken;
    std::multiset<std::string_view> m_inScope; // the namespaces that open elements declare
    unsigned m_inventedCount = 0;
};

} // namespace

CEDLString writeXMPPacket(const CXMPNode& top, const XMPPrefixes& prefixes, uint32_t padding) {
    constexpr uint32_t paddingLine = 80;
    CEDLString packet = "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n";
    CXMPWriter writer(packet, prefixes);
    writer.assignPrefixes(top);
    writer.writeNode(top, 0);
    // The blanks leave room to lengthen the packet in place. They are rounded up to whole lines: a
    // padding of 100 gives two lines, 0 gives none. A 32-bit counter could wrap around before it
    // reached a padding near the limit of that type.
    for (uint64_t written = 0; written < padding; written += paddingLine)
        packet.append(paddingLine, ' ') += '\n';
    return packet += "<?xpacket end=\"w\"?>\n";
}

} // namespace DIZ
