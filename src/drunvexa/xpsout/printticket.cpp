// A job ticket as a print ticket in XML.
#include "drunvexa/xpsout/documentparts.h"
#include "drunvexa/stringconversion.h"

#include "common/support/xmlwriter.h"
#include "controller/edlerror.h"
#include "dom/jobs/domjobtk.h"
#include "dom/documents/dommetadata.h"

#include <map>

using namespace DIZ;

namespace DrunVexa {

namespace {

// An empty prefix means the default namespace or none, so the name stands alone, without a colon.
CEDLString qualify(const CEDLString& prefix, const CEDLString& name) {
    return prefix.empty() ? name : prefix + ":" + name;
}

// The prefix is the one that the name's own namespace carries, not one looked up among the
// declared ones.
CEDLString qualify(const QName& name) {
    return qualify(name.ns ? name.ns->getPrefix() : "", U16StringToU8String(name.localName));
}

// Returns null for a kind that the print schema hasn't.
const char* findElementName(int32_t kind) {
    constexpr const char* names[] = {"ParameterInit", "ParameterRef", "ParameterDef",  "Property",
                                     "Feature",       "Option",       "ScoredProperty"};
    // The table follows the order of the enumeration from eKindParameterInit on. A kind below that
    // wraps round to a huge index and gives null, as does one far above. The kind just behind the
    // table, index 7, is an error.
    const auto index = size_t(kind - IDOMJobTkNode::eKindParameterInit);
    if (index == std::size(names))
        throwError(errGeneral, "Invalid job ticket structure!");
    return index < std::size(names) ? names[index] : nullptr;
}

// Writes one ticket. serializePrintTicket settles the prefixes that the other methods use, then
// walks the tree; startNode opens elements and serializeChildren closes them.
class CXPSDOMJobTkSerializer {
public:
    explicit CXPSDOMJobTkSerializer(CXMLWriter& xml) : m_xml(xml) {}

    void serializePrintTicket(IDOMJobTkContent& content) {
        // The ticket's own declarations are taken in first, so that they keep their prefixes and
        // the three fixed namespaces have to give way. Of two declarations with the same prefix,
        // emplace keeps the first.
        shared_ptr<IEDLNamespace> declared;
        for (const auto namespaces = content.getNamespaces(); namespaces && namespaces->getNext(&declared);)
            m_uris.emplace(declared->getPrefix(), declared->getURI());
        // These calls may add to m_uris, so they must come before the loop that writes the
        // declarations on the root element.
        m_psfPrefix = findOrDeclare("psf", printSchemaFramework);
        m_xsdPrefix = findOrDeclare("xsd", xmlSchemaNamespace);
        m_xsiPrefix = findOrDeclare("xsi", xmlSchemaInstanceNamespace);

        m_xml.startElement(qualify(m_psfPrefix, "PrintTicket"));
        m_xml.attribute("version", "1");
        for (const auto& [prefix, uri] : m_uris)
            m_xml.attribute(prefix.empty() ? "xmlns" : "xmlns:" + prefix, uri);
        serializeChildren(content);
        m_xml.endElement();
    }

private:
    // Never the empty prefix, which wouldn't do for attributes.
    CEDLString findOrDeclare(CEDLString wish, const char* uri) {
        for (const auto& [prefix, declared] : m_uris)
            if (declared == uri && !prefix.empty())
                return prefix;
        // The insertion fails while the prefix belongs to another URI: if "psf" is taken, "psf_"
        // is tried, then "psf__".
        while (!m_uris.emplace(wish, uri).second)
            wish += '_';
        return wish;
    }

    // The loop stands in the place of a recursion, because a ticket nests as deep as its file did.
    void serializeChildren(const IDOMNode& root) {
        for (const IDOMNode* node = root.firstChild(); node;) {
            const bool started = startNode(*node);
            // The element stays open while its children are written. A node for which nothing was
            // started is passed over together with its children.
            if (started && node->firstChild()) {
                node = node->firstChild();
                continue;
            }
            if (started)
                m_xml.endElement();
            // After a last child, this closes its parent and goes on from there, up to a child of
            // the root. With A in the root and B alone in A, B is closed above and A here. The
            // root's own element is left to serializePrintTicket.
            for (; !node->nextSibling() && node->parentNode() != &root; node = node->parentNode())
                m_xml.endElement();
            node = node->nextSibling();
        }
    }

    // Returns true when it has started an element for the node's children.
    bool startNode(const IDOMNode& node) {
        if (const auto* item = dynamic_cast<const IDOMJobTkNode*>(&node))
            return startItem(*item);
        if (const auto* generic = dynamic_cast<const IDOMJobTkGenericNode*>(&node)) {
            startGenericNode(*generic);
            return true;
        }
        // Text is written on the spot. The result is false because there is no element that the
        // caller would have to close.
        const auto* data = dynamic_cast<const IDOMJobTkGenericCharacterData*>(&node);
        if (data && !data->getText().empty())
            m_xml.characterData(U16StringToU8String(data->getText()));
        return false;
    }

    // Writes the name before the value, since attributes must precede content. A value is looked
    // for in the first child alone and is written here, ahead of the children that the walk
    // reaches later.
    bool startItem(const IDOMJobTkNode& item) {
        const char* element = findElementName(item.getKind());
        if (!element)
            return false;
        m_xml.startElement(qualify(m_psfPrefix, element));
        if (const QName name = item.getName(); !name.isEmpty())
            m_xml.attribute("name", qualify(name));
        if (const auto* value = dynamic_cast<const IDOMJobTkValue*>(item.firstChild()))
            serializeValue(value->getValue());
        return true;
    }

    // Leaves the element open for serializeValue to append the characters and close it. The empty
    // text keeps white space out of the value, as in startGenericNode.
    void startValue(const char* type) {
        m_xml.startElement(qualify(m_psfPrefix, "Value"));
        m_xml.attribute(qualify(m_xsiPrefix, "type"), qualify(m_xsdPrefix, type));
        m_xml.text({});
    }

    // An integer 5 becomes a Value of the type "xsd:integer" with the text 5, if the prefix is
    // "xsd". Other kinds return before the common endElement, because no element was started for
    // them.
    void serializeValue(const PValue& value) {
        switch (value.kind()) {
        case PValue::integer:
            startValue("integer");
            m_xml.appendNumber(value.getInt());
            break;
        case PValue::real:
            startValue("decimal");
            m_xml.appendNumber(value.getDouble());
            break;
        case PValue::empty: // A parameter must have a value, even if it is an empty text.
            startValue("string");
            break;
        case PValue::text:
            startValue("string");
            m_xml.appendText(U16StringToU8String(value.getWideString()));
            break;
        case PValue::named:
            startValue("QName");
            // The object of a named value is taken as its namespace, which supplies the prefix of
            // the written name.
            m_xml.appendText(
                qualify({dynamicCast<IEDLNamespace>(value.getObjectString().object), value.getObjectString().name}));
            break;
        default:
            return;
        }
        m_xml.endElement();
    }

    // A foreign element keeps its own name and attributes. The check comes first, so that nothing
    // is started for an element without a name.
    void startGenericNode(const IDOMJobTkGenericNode& node) {
        if (node.getName().isEmpty())
            throwError(errGeneral, "Internal error: failed to serialize generic print ticket item");
        m_xml.startElement(qualify(node.getName()));
        for (uint32_t i = 0; i < node.getAttributeCount(); ++i) {
            QName name;
            const CEDLString value = node.getAttribute(i, name);
            m_xml.attribute(qualify(name), value);
        }
        // White space may mean something in a foreign element, so none is added.
        if (node.hasChildren())
            m_xml.text({});
    }

    CXMLWriter& m_xml;
    std::map<CEDLString, CEDLString> m_uris; // by prefix
    // Set before the first element is written, and not empty, so they do for attributes such as
    // the type of a value.
    CEDLString m_psfPrefix, m_xsdPrefix, m_xsiPrefix;
};

} // namespace

// The check precedes all output, so an invalid ticket leaves the writer as it was.
void serializeJobTicket(CXMLWriter& xml, IDOMJobTkContent& content) {
    if (!content.isValid())
        throwError(errGeneral, "Job ticket is not valid!");
    CXPSDOMJobTkSerializer(xml).serializePrintTicket(content);
}

} // namespace DrunVexa
