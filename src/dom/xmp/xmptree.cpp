/*
 * Edits the element tree and builds it from a packet. While parsing, a start tag puts a node on
 * the stack of open elements, text goes to the innermost one, and an end tag moves the finished
 * node into its parent. The end of the outermost element stops the reader and gives the result.
 * Names, texts and attribute comparisons are paid from one work budget on the way, so that a
 * packet of excessive size ends in an error. The editing methods recurse through the children,
 * which is why the parser limits the depth.
 */
#include "dom/xmp/xmptree.h"

#include "common/support/xmlparser.h"
#include "controller/edlerror.h"
#include "controller/text/textencoding.h"
#include "platform/workbudget.h"

namespace DIZ {

void CXMPNode::setAttribute(const CXMPName& attribute, const CEDLString& text) {
    for (CXMPAttribute& known : attributes) {
        if (known.name == attribute) {
            known.value = text;
            return;
        }
    }
    attributes.push_back({attribute, text});
}

CXMPNode& CXMPNode::findOrCreateChild(const CXMPName& child) {
    for (CXMPNode& known : children)
        if (known.name == child)
            return known;
    return appendChild({child});
}

CXMPNode* CXMPNode::findNode(const CXMPName& wanted) {
    if (name == wanted)
        return this;
    for (CXMPNode& child : children)
        if (CXMPNode* found = child.findNode(wanted))
            return found;
    return nullptr;
}

// A matching child goes with its whole subtree, so only the survivors are searched further. The
// node on which this is called is not tested itself.
void CXMPNode::removeNodes(const CXMPName& unwanted) {
    std::erase_if(children, [&](const CXMPNode& child) {
        return unwanted.localName.empty() ? child.name.namespaceUri == unwanted.namespaceUri : child.name == unwanted;
    });
    for (CXMPNode& child : children)
        child.removeNodes(unwanted);
}

void CXMPNode::replaceNamespace(std::string_view oldUri, std::string_view newUri) {
    if (name.namespaceUri == oldUri)
        name.namespaceUri = newUri;
    // Two attributes may end up with one name.
    for (CXMPAttribute& attribute : std::exchange(attributes, {})) {
        if (attribute.name.namespaceUri == oldUri)
            attribute.name.namespaceUri = newUri;
        // Adding them again through setAttribute() merges such a pair: the place of the first
        // stays and the value of the last wins. If the old namespace has a="1" and then the new
        // one has a="2", a single a="2" remains.
        setAttribute(attribute.name, attribute.value);
    }
    for (CXMPNode& child : children)
        child.replaceNamespace(oldUri, newUri);
}

namespace {

class CXMPParser {
public:
    // The reader keeps a pointer to this object for its callbacks, so the parser must not be
    // copied or moved.
    explicit CXMPParser(XMPPrefixes& prefixes) : m_prefixes(prefixes) {
        m_reader.m_context = this;
        m_reader.m_nameSpaceTbl = &m_noElements;
        m_reader.m_defaultStartHandler = onStartElement;
        m_reader.m_defaultEndHandler = onEndElement;
        m_reader.m_defaultCharactersHandler = onCharacterData;
        m_reader.m_namespaceDeclHook = onNamespaceDecl;
    }

    CXMPNode parse(const shared_ptr<IInputStream>& stream) {
        m_reader.parse_document(stream, {});
        if (m_top.name.localName.empty())
            throwError(errUndefined);
        return std::move(m_top);
    }

private:
    // Whatever works on the tree recurses by level.
    static constexpr size_t mostLevels = 100;
    // The parser, the tree and the written packet each have a copy of a text.
    static constexpr uint64_t perByte = 3 * platform::work_budget::per_kept_byte;

    static CXMPParser& of(DizXMLParser& reader) { return *static_cast<CXMPParser*>(reader.m_context); }

    // Image editors write lists of a million earlier versions, but a compressed packet can unpack to any size.
    void count(uint64_t units) {
        if (!m_budget.spend(units))
            throwError(errTooMuchWork, "the XMP packet is too long");
    }

    CXMPName takeName(DizName namespaceUri, DizName localName) {
        // Attributes come through here too, so one without a namespace is refused just like such
        // an element.
        if (!namespaceUri)
            throwError(errBadArguments);
        // The writer repeats the namespaces.
        count(platform::work_budget::per_kept_mark +
              (namespaceUri->text.size() + localName->text.size()) * platform::work_budget::per_kept_byte);
        return {namespaceUri->text, localName->text};
    }

    static int32_t onStartElement(DizXMLParser& reader, DizName localName, DizName namespaceUri,
                                  const DizXMLAttributes& attributes) {
        CXMPParser& parser = of(reader);
        // While 100 elements are open, the start of another one fails.
        if (parser.m_open.size() == mostLevels)
            throwError(errGeneral, "The XMP packet is too complex");
        parser.count(uint64_t(attributes.size()) * attributes.size()); // Each is compared with those before it.
        CXMPNode node{parser.takeName(namespaceUri, localName)};
        for (const DizXMLAttribute& attribute : attributes) {
            const CEDLString value = attribute.value;
            parser.count(value.size() * perByte);
            node.setAttribute(parser.takeName(attribute.namespaceUri, attribute.localName), value);
        }
        parser.m_open.push_back(std::move(node));
        return 0;
    }

    static void onEndElement(DizXMLParser& reader, DizName, DizName) {
        CXMPParser& parser = of(reader);
        CXMPNode node = std::move(parser.m_open.back());
        parser.m_open.pop_back();
        // Text beside child elements is dropped, such as the line ends and blanks that indent
        // them.
        if (!node.children.empty())
            node.value = CEDLString();
        if (!parser.m_open.empty()) {
            parser.m_open.back().appendChild(std::move(node));
            return;
        }
        parser.m_top = std::move(node);
        reader.stop(); // some writers pad their packets with null bytes
    }

    static void onCharacterData(DizXMLParser& reader, CEDLWString text, uint32_t utf8Length) {
        CXMPParser& parser = of(reader);
        parser.count(utf8Length * perByte);
        // A text may arrive in several pieces, so they are joined until the end tag. Text outside
        // the top element is ignored.
        if (!parser.m_open.empty())
            parser.m_open.back().value += dizWideToUtf8String(text);
    }

    static void onNamespaceDecl(DizXMLParser& reader, DizName prefix, DizName namespaceUri) {
        // A default namespace has no prefix to remember; the writer finds one for it.
        if (prefix)
            of(reader).m_prefixes[namespaceUri->text] = prefix->text;
    }

    // Declared before m_reader, which points to it, so that it is destroyed after the reader.
    const CNameSpaceTbl m_noElements; // so that every element comes to the functions above
    DizXMLParser m_reader;
    XMPPrefixes& m_prefixes;
    std::vector<CXMPNode> m_open; // the innermost is the last
    CXMPNode m_top;
    platform::work_budget m_budget;
};

} // namespace

CXMPNode parseXMPPacket(const shared_ptr<IInputStream>& stream, XMPPrefixes& prefixes) {
    return CXMPParser(prefixes).parse(stream);
}

} // namespace DIZ
