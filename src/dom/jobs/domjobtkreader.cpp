/*
 * Builds the nodes of a job ticket while an XML parser runs through a print ticket. CJobTkReader
 * keeps a stack of open elements: start() looks at the innermost one to decide what a new element
 * becomes, characters() adds text to it, and end() stores a finished value and takes it off.
 * readPrintTicket() fills the caller's content directly and by the strict rules. readFromStream()
 * reads leniently into a scratch content first, from which applySettings() carries chosen options
 * and parameter values into the ticket that was asked.
 */
#include "dom/jobs/domjobtkreader.h"

#include "dom/domclassid.h"

#include "common/support/xmlparser.h"
#include "controller/edlclassfactory.h"
#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/streams/edlstream.h"
#include "controller/text/numbertext.h"
#include "controller/text/textencoding.h"

#include <algorithm>
#include <cmath>

namespace DIZ {

namespace {

struct ElementKind {
    const char* name;
    IDOMJobTkNode::eKind kind;
};
// These elements become an IDOMJobTkNode. Value is not among them, because it has a node class of
// its own and start() tests for it separately.
constexpr ElementKind elementKinds[] = {
    {"Feature", IDOMJobTkNode::eKindFeature},
    {"Option", IDOMJobTkNode::eKindOption},
    {"ParameterInit", IDOMJobTkNode::eKindParameterInit},
    {"ParameterRef", IDOMJobTkNode::eKindParameterRef},
    {"Property", IDOMJobTkNode::eKindProperty},
    {"ScoredProperty", IDOMJobTkNode::eKindScoredProperty},
};

// An attribute without a namespace never matches. One without a prefix still can, because the
// parser reports it in the namespace of its element: a plain name="..." on a Feature of the schema
// is found like a prefixed one.
const char* findAttribute(const DizXMLAttributes& attributes, const char* namespaceUri, const char* localName) {
    for (const DizXMLAttribute& attribute : attributes)
        if (attribute.localName->text == localName && attribute.namespaceUri &&
            attribute.namespaceUri->text == namespaceUri)
            return attribute.value;
    return nullptr;
}

// Every element of the document is given to start() and end(), whatever its namespace.
class CJobTkReader {
public:
    // A lenient reader takes a value of a type that it doesn't know as text; a strict one refuses it.
    CJobTkReader(IDOMJobTkContent& content, bool lenient) : m_content(content), m_lenient(lenient) {
        // The parser keeps this address and the handlers get back to the reader through it, so a
        // reader must not be copied or moved.
        m_parser.m_context = this;
        m_parser.m_nameSpaceTbl = &m_noElements;
        m_parser.m_defaultStartHandler = [](DizXMLParser& parser, DizName name, DizName namespaceUri,
                                            const DizXMLAttributes& attributes) {
            of(parser).start(name, namespaceUri, attributes);
            return 0;
        };
        m_parser.m_defaultEndHandler = [](DizXMLParser& parser, DizName, DizName) { of(parser).end(); };
        m_parser.m_defaultCharactersHandler = [](DizXMLParser& parser, CEDLWString text, uint32_t) {
            of(parser).characters(text);
        };
    }

    bool read(const shared_ptr<IInputStream>& stream, const CEDLString& name) {
        m_parser.parse_document(stream, name);
        // Errors leave through an exception, so false means that the document was read but its
        // root was no PrintTicket.
        return m_ticketFound;
    }

private:
    static CJobTkReader& of(DizXMLParser& parser) { return *static_cast<CJobTkReader*>(parser.m_context); }

    void start(DizName name, DizName namespaceUri, const DizXMLAttributes& attributes) {
        const bool inSchema = namespaceUri && namespaceUri->text == printSchemaFramework;
        IDOMNode* node = nullptr;
        // The stack is empty only at the root. If the root isn't a PrintTicket of the schema, null
        // is pushed for it, and then for everything below it, since a null parent gives no nodes.
        if (m_open.empty()) {
            if (inSchema && name->text == "PrintTicket")
                node = startTicket(attributes);
        } else if (IDOMNode* parent = m_open.back(); parent && parent->getNodeType() != eNodeJobTkValue) {
            // Children of a Value are passed over, as its type is excluded above. So are schema
            // elements inside a generic node, which keeps only generic children.
            const auto known = std::ranges::find(elementKinds, name->text, &ElementKind::name);
            const bool isValue = name->text == "Value";
            if (!inSchema || (!isValue && known == std::end(elementKinds)))
                node = startGeneric(*parent, name, namespaceUri, attributes);
            else if (parent->getNodeType() != eNodeJobTkGenericNode)
                node = isValue ? startValue(*parent, attributes) : startElement(*parent, known->kind, attributes);
        }
        // Null is pushed as well, so that each call of end() finds the entry of its own element.
        m_open.push_back(node);
    }

    void end() {
        IDOMNode* node = m_open.back();
        m_open.pop_back();
        if (!node)
            return;
        // In strict reading an empty Value stays without a value. A lenient reader converts the
        // empty text too, which makes an integer 0 and a string empty.
        if (node->getNodeType() == eNodeJobTkValue && (!m_valueText.empty() || m_lenient))
            static_cast<IDOMJobTkValue*>(node)->setValue(convertValue());
        node->markComplete();
    }

    void characters(const CEDLWString& text) {
        IDOMNode* node = m_open.empty() ? nullptr : m_open.back();
        // The text may come in several pieces, so it is gathered here and converted in end(). Text
        // inside a child of the Value doesn't count, because the top of the stack is then null.
        if (node && node->getNodeType() == eNodeJobTkValue)
            m_valueText += text;
        if (!node || node->getNodeType() != eNodeJobTkGenericNode)
            return;
        // Text is joined to the last child if that is text already. In "a<b/>c" the last child is
        // the element b when "c" arrives, so a second text node is made and the order is kept.
        auto* data = dynamic_cast<IDOMJobTkGenericCharacterData*>(node->lastChild());
        if (!data)
            data = appendNew<IDOMJobTkGenericCharacterData>(*node, classid::CDOMJobTkGenericCharacterData, {});
        data->appendText(text);
    }

    IDOMNode* startTicket(const DizXMLAttributes& attributes) {
        // A binding without a URI has nothing to declare and is skipped.
        for (const auto& [prefix, uri] : m_parser.getCompatibility().getBindings())
            if (uri)
                m_content.declareNamespace(prefix ? prefix->text : "", uri->text);
        const char* text = findAttribute(attributes, printSchemaFramework, "version");
        // A version that is absent, below 1, infinite or not a number leaves the version of the
        // content as it was.
        if (const double version = text ? dizStrtod(text, nullptr) : 0; version >= 1 && std::isfinite(version))
            m_content.setVersion(version);
        m_ticketFound = true;
        return &m_content;
    }

    IDOMNode* startElement(IDOMNode& parent, IDOMJobTkNode::eKind kind, const DizXMLAttributes& attributes) {
        IDOMJobTkNode::Data data;
        data.kind = kind;
        // The name is optional here. An element without one is still added to the tree, but
        // applySettings() skips it later.
        if (const char* name = findAttribute(attributes, printSchemaFramework, "name"))
            data.name = resolveName(name);
        return appendNew<IDOMJobTkNode>(parent, classid::CDOMJobTkNode, data);
    }

    IDOMNode* startValue(IDOMNode& parent, const DizXMLAttributes& attributes) {
        const char* type = findAttribute(attributes, xmlSchemaInstanceNamespace, "type");
        // The type is itself a qualified name, such as "xsd:integer", and its prefix is looked up
        // among the parser's bindings. Without a type the value is read as a string.
        const QName typeName = type ? resolveName(type) : QName();
        m_valueType = type ? typeName.localName : u"string";
        // The buffer is shared by all Value elements, so the text of the one before has to go.
        m_valueText.clear();
        if (!m_lenient) {
            // This compares addresses, not texts: findAttribute() returned the very pointer of the
            // type attribute, so each other attribute is refused, even one with the same text.
            for (const DizXMLAttribute& attribute : attributes)
                if (attribute.value != type)
                    throwError(errInvalidAttribute, attribute.localName->text, "Value");
            const bool known = m_valueType == u"integer" || m_valueType == u"decimal" || m_valueType == u"string" ||
                               m_valueType == u"QName";
            if (type && !(known && typeName.ns && typeName.ns->getURI() == xmlSchemaNamespace))
                throwError(errInvalidAttribute, "type", "Value");
        }
        return appendNew<IDOMJobTkValue>(parent, classid::CDOMJobTkValue, {});
    }

    IDOMNode* startGeneric(IDOMNode& parent, DizName name, DizName namespaceUri, const DizXMLAttributes& attributes) {
        IDOMJobTkGenericNode::Data data;
        data.name = {findOrDeclareNamespace(namespaceUri), dizUtf8ToWideString(name->text)};
        auto* node = appendNew<IDOMJobTkGenericNode>(parent, classid::CDOMJobTkGenericNode, data);
        // The parser reports an attribute without a prefix in its element's namespace. Written back with that prefix,
        // it would be another attribute.
        for (const DizXMLAttribute& attribute : attributes)
            node->addAttribute({findOrDeclareNamespace(attribute.prefixed ? attribute.namespaceUri : nullptr),
                                dizUtf8ToWideString(attribute.localName->text)},
                               attribute.value);
        return node;
    }

    // Numbers are read as far as they make sense: "12abc" gives 12, text without digits gives 0,
    // and 99999999999 is held at 2147483647. Strings keep their spaces, while the name in a QName
    // is trimmed by resolveName().
    PValue convertValue() {
        const CEDLString text = dizWideToUtf8String(m_valueText);
        if (m_valueType == u"integer")
            return PValue(int32_t(std::clamp<long>(std::strtol(text.c_str(), nullptr, 10), INT32_MIN, INT32_MAX)));
        if (m_valueType == u"decimal") {
            const double number = dizStrtod(text.c_str(), nullptr);
            return PValue(std::isfinite(number) ? number : 0.0);
        }
        if (m_valueType != u"QName")
            return PValue(m_valueText);
        const QName name = resolveName(text);
        return PValue(CNamedObject{name.ns, name.localName});
    }

    // Without a prefix, or with one that isn't in scope, the name has no namespace.
    QName resolveName(std::string_view text) {
        text = trimXMLSpace(text);
        const size_t colon = text.find(':');
        if (colon == text.npos)
            return {nullptr, dizUtf8ToWideString(CEDLString(text))};
        return {findOrDeclareNamespace(m_parser.getCompatibility().findNamespace(text.substr(0, colon))),
                dizUtf8ToWideString(CEDLString(text.substr(colon + 1)))};
    }

    shared_ptr<IEDLNamespace> findOrDeclareNamespace(DizName namespaceUri) {
        if (!namespaceUri)
            return nullptr;
        // The prefix that the document uses for this URI is passed on, so that the ticket can keep
        // the same one.
        for (const auto& [prefix, uri] : m_parser.getCompatibility().getBindings())
            if (uri == namespaceUri)
                return m_content.findOrDeclareNamespace(prefix ? prefix->text : "", uri->text);
        return m_content.findOrDeclareNamespace("xml", namespaceUri->text); // the one that needs no declaration
    }

    // The plain pointer that is returned, and kept in m_open, stays valid because the parent holds
    // the node from appendChild() on. A class that can't be created, or data that init() refuses,
    // ends the reading with an exception.
    template<class T> T* appendNew(IDOMNode& parent, const CClassID& classID, typename T::Data data) {
        const shared_ptr<T> node = createInstance<T>(m_content.getClassFactory(), classID);
        if (!node || !node->init(&data))
            throwError(errUndefined);
        parent.appendChild(node);
        return node.get();
    }

    IDOMJobTkContent& m_content;
    const bool m_lenient;
    // The table is empty, so no element has a handler of its own and the default handlers get them
    // all. It stands before m_parser, which points to it, and is therefore destroyed after it.
    CNameSpaceTbl m_noElements;
    DizXMLParser m_parser;
    std::vector<IDOMNode*> m_open; // It has the node of each open element, or null for one that is passed over.
    bool m_ticketFound = false;
    CEDLWString m_valueType, m_valueText; // These belong to the open Value element.
};

// Sets the options and parameter values of one ticket in another.
void applySettings(IDOMJobTkContent& source, IDOMJobTkContent& target) {
    shared_ptr<IEDLNamespace> ns;
    // Namespaces come first, because ownNamespace() below just looks them up in the target by URI.
    // If a declaration is refused, the second call finds or declares one for the same URI.
    for (auto namespaces = source.getNamespaces(); namespaces->getNext(&ns);)
        if (!target.declareNamespace(ns->getPrefix(), ns->getURI()))
            target.findOrDeclareNamespace(ns->getPrefix(), ns->getURI());
    const auto ownNamespace = [&](const QName& name) { return target.findNamespaceByUri(name.ns->getURI()); };

    CEDLVector<shared_ptr<IDOMNode>> nodes;
    source.findNodesOfType(eNodeJobTkNode, nodes, false);
    for (const shared_ptr<IDOMNode>& node : nodes) {
        const auto& element = static_cast<IDOMJobTkNode&>(*node);
        const QName name = element.getName();
        // ownNamespace() reads the URI through name.ns, so a name without a namespace can't go
        // further.
        if (!name.ns || name.isEmpty())
            continue;
        const shared_ptr<IDOMJobTkValue> value = element.getValue();
        // A parameter whose Value was still open when the reading broke off has no value yet and
        // is left out.
        if (element.getKind() == IDOMJobTkNode::eKindParameterInit && value && value->hasValue())
            target.setParameterInit(ownNamespace(name), dizWideToUtf8String(name.localName), value->getValue());

        // An option counts only directly below a named feature; the feature needs a namespace for
        // the same reason as the option.
        const auto* feature = dynamic_cast<IDOMJobTkNode*>(element.parentNode());
        if (element.getKind() == IDOMJobTkNode::eKindOption && feature &&
            feature->getKind() == IDOMJobTkNode::eKindFeature && feature->getName().ns)
            target.selectFeatureOption(ownNamespace(feature->getName()),
                                       dizWideToUtf8String(feature->getName().localName),
                                       {ownNamespace(name), name.localName});
    }
}

} // namespace

bool readPrintTicket(IDOMJobTkContent& content, const shared_ptr<IInputStream>& stream, const CEDLString& name) {
    return CJobTkReader(content, false).read(stream, name);
}

bool IDOMJobTkContent::readFromStream(const shared_ptr<IRAInputStream>& stream) {
    if (!stream)
        throwError(errBadArguments);
    // Errors in the middle of the document don't touch this ticket's tree. What was read before
    // the error is still applied, and the result tells the caller whether the reading got to its
    // end.
    const auto scratch = createInstance<IDOMJobTkContent>(getClassFactory(), classid::CDOMJobTkContent);
    const bool complete = attempt([&] {
        stream->close();
        CJobTkReader(*scratch, true).read(stream, "print ticket");
    });
    applySettings(*scratch, *this);
    return complete;
}

bool IDOMJobTkContent::readFromFile(const CEDLString& path) {
    // An empty path returns false without opening anything, whereas a null stream makes
    // readFromStream() throw.
    return !path.empty() && readFromStream(IInputStream::createFromFile(getClassFactory(), path));
}

} // namespace DIZ
