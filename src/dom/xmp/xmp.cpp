/*
 * Reads an XMP packet into a tree of nodes, brings the tree into one shape, filters it for the
 * requested standard and writes it out as a stream. The constructor runs the steps in a fixed
 * order: load parses, normalize rebuilds the tree under m_root, and the filters then rely on every
 * property being a child element of its description. Later edits change the same tree, and
 * serialize writes it with m_prefixes, which the parser filled. The functions that drop properties
 * also drop the descriptions that this leaves empty.
 */
#include "dom/xmp/xmpimpl.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/losses.h"
#include "controller/streams/edlstream.h"
#include "controller/isession.h"

#include <algorithm>

namespace DIZ {

namespace {

constexpr CXMPName wrapperElement{xmpns::wrapper, "xmpmeta"};
constexpr CXMPName rdfElement{xmpns::rdf, "RDF"};

CXMPNode createDescription(std::vector<CXMPNode> properties) {
    return {rdfDescription, {}, {{rdfAbout, {}}}, std::move(properties)};
}

CXMPNode createDefaultPacket() {
    const CXMPNode untitled{rdfItem, "Untitled", {{xmlLanguage, "x-default"}}};
    CXMPNode title{{xmpns::dc, "title"}};
    // appendChild returns the node that it added, so the chain nests: the title gets an rdf:Alt,
    // and that gets the rdf:li.
    title.appendChild({rdfAlt}).appendChild(untitled);
    CXMPNode top{wrapperElement, {}, {{{xmpns::wrapper, "xmptk"}, "3.1-701"}}};
    top.appendChild({rdfElement}).children = {
        createDescription({{{xmpns::xmp, "CreateDate"}}, {{xmpns::xmp, "CreatorTool"}}, {{xmpns::xmp, "ModifyDate"}}}),
        createDescription({{{xmpns::dc, "format"}, "application/pdf"}, title}),
    };
    return top;
}

int32_t partOf(uint32_t standard, char family) {
    // For 0x4126217, the shift by 20 gives 0x41, which is 'A', and the four bits below it give
    // part 2. Asked for 'X', the same code gives 0.
    return char(standard >> 20) == family ? int32_t(standard >> 16 & 0xf) : 0;
}

// RDF lets simple properties be written as attributes of their description.
void turnAttributesIntoProperties(CXMPNode& description) {
    // The attributes are moved out first, as the loop refills the list that it would otherwise be
    // walking. From xap:Rating='3' xml:lang='de', the rating becomes a child with the value 3, and
    // the language stays an attribute.
    for (CXMPAttribute& attribute : std::exchange(description.attributes, {})) {
        if (attribute.name.namespaceUri == xmpns::rdf || attribute.name.namespaceUri == xmpns::xml)
            description.attributes.push_back(std::move(attribute));
        else
            description.appendChild({attribute.name, std::move(attribute.value)});
    }
}

// ISO 19005 shows the records of extension schemas with an element for each field, and a validator need not know them
// in another form. Some programs write attributes, and a description within the item.
void writeOutRecords(CXMPNode& node) {
    // An item with nothing but text is no record and stays as it is.
    if (node.name == rdfItem && !(node.attributes.empty() && node.children.empty())) {
        if (node.children.size() == 1 && node.children[0].name == rdfDescription)
            node = {rdfItem, {}, std::move(node.children[0].attributes), std::move(node.children[0].children)};
        // This must come before the next line, which overwrites whatever attributes are left. The
        // fields would be lost with them.
        turnAttributesIntoProperties(node);
        node.attributes = {{{xmpns::rdf, "parseType"}, "Resource"}};
    }
    std::ranges::for_each(node.children, writeOutRecords);
}

// PDF/A prescribes these containers, and some programs write plain text or another container in their place.
void fitContainer(CXMPNode& property) {
    constexpr std::pair<std::string_view, CXMPName> containers[] = {
        {"title", rdfAlt},    {"description", rdfAlt}, {"rights", rdfAlt},   {"creator", rdfSeq},
        {"date", rdfSeq},     {"contributor", rdfBag}, {"language", rdfBag}, {"publisher", rdfBag},
        {"relation", rdfBag}, {"subject", rdfBag},     {"type", rdfBag},
    };
    const auto wanted =
        std::ranges::find(containers, property.name.localName, [](const auto& entry) { return entry.first; });
    if (property.name.namespaceUri != xmpns::dc || wanted == std::end(containers))
        return;
    // Plain text moves into a single item of a new container, so dc:language with "en" becomes an
    // rdf:Bag with one rdf:li. An existing container is only renamed and keeps its items. Children
    // of another kind are left alone.
    if (property.children.empty())
        property.appendChild({wanted->second})
            .appendChild({rdfItem, std::exchange(property.value, {}), {{xmlLanguage, "x-default"}}});
    else if (const CXMPName& name = property.children[0].name; name == rdfAlt || name == rdfSeq || name == rdfBag)
        property.children[0].name = wanted->second;
}

} // namespace

// PDF/A wants each property to be predefined or described in the packet. With validation only the former stay, and the
// writer adds the descriptions of its own.
CXmp::CXmp(const shared_ptr<ISession>& owner, const shared_ptr<IInputStream>& packet, uint32_t standard, bool validate)
    : m_owner(owner), m_pdfAPart(partOf(standard, 'A')), m_pdfXPart(partOf(standard, 'X')) {
    if (!owner)
        throwError(errUndefined);
    normalize(load(packet));
    // Properties whose prefix came from the packet are then written with one that the writer
    // picks.
    if (validate)
        m_prefixes.clear();
    if (m_pdfAPart) {
        // The order matters. Records are first written out as elements, then properties of unknown
        // types leave the schemas, and only what is still described there is listed as allowed.
        if (CXMPNode* const schemas = findExtensionSchemas())
            writeOutRecords(*schemas);
        removePropertiesOfUnknownTypes();
        const std::set<CEDLString> described = validate ? std::set<CEDLString>() : listDescribedProperties();
        // The schemas themselves stay only if they describe something. With validation the list is
        // empty, so neither they nor the properties that they describe pass on its account.
        prune([&](const CXMPName& name) {
            return isPredefinedXMPProperty(name, m_pdfAPart) || (!described.empty() && name == extensionSchemas) ||
                   described.contains(getQualifiedName(name.namespaceUri, name.localName));
        });
        for (CXMPNode& description : getRdfNode().children)
            std::ranges::for_each(description.children, fitContainer);
    } else if (validate) {
        prune(isKnownXMPProperty);
    }
}

CXmp::~CXmp() = default;

CXMPNode CXmp::load(const shared_ptr<IInputStream>& packet) {
    if (!packet)
        return createDefaultPacket();
    // This only tests whether the stream can be opened. It is closed again at once, since the
    // parser is given a closed stream.
    if (!packet->tryOpen())
        return {wrapperElement};
    packet->close();
    try {
        return parseXMPPacket(packet, m_prefixes);
    } catch (const IEDLError& error) {
        if (isFatal(error))
            throw;
    }
    // The default packet would give a damaged image or page a title, and dates that PDF/A refuses.
    reportLoss({"Some metadata is damaged and was left out", nullptr});
    // The parser may have stored some prefixes before it failed.
    m_prefixes.clear();
    return {wrapperElement};
}

// Old packets have no wrapper, or one called x:xapmeta. What stands beside rdf:RDF is no metadata, and goes.
void CXmp::normalize(CXMPNode top) {
    top.replaceNamespace("http://www.aiim.org/pdfa/ns/id", xmpns::pdfaid);
    top.replaceNamespace("http://www.aiim.org/pdfa/ns/id.html", xmpns::pdfaid);
    m_root = {wrapperElement};
    // Only a wrapper of the current name hands on its attributes. In any case m_root gets exactly
    // one child, an rdf:RDF that is empty if the packet has none.
    if (top.name == wrapperElement)
        m_root.attributes = top.attributes;
    CXMPNode* const rdf = top.findNode(rdfElement);
    m_root.appendChild(rdf ? std::move(*rdf) : CXMPNode{rdfElement});
    for (CXMPNode& description : getRdfNode().children)
        turnAttributesIntoProperties(description);
}

template<class F> void CXmp::prune(F&& isKept) {
    // Only the direct children of a description are tested, so a property is kept or dropped with
    // all that it contains.
    for (CXMPNode& description : getRdfNode().children)
        std::erase_if(description.children, [&](const CXMPNode& node) { return !isKept(node.name); });
    std::erase_if(getRdfNode().children, [](const CXMPNode& node) { return node.children.empty(); });
}

CXMPNode& CXmp::findOrCreateDescription() {
    // The result refers into the vector of descriptions, so it may dangle once another one is
    // added or removed.
    std::vector<CXMPNode>& descriptions = getRdfNode().children;
    const auto first = std::ranges::find(descriptions, rdfDescription, &CXMPNode::name);
    return first != descriptions.end() ? *first : getRdfNode().appendChild(createDescription({}));
}

void CXmp::setProperty(const CXMPName& name, const CEDLString& text) {
    findOrCreateDescription().findOrCreateChild(name).value = text;
}

void CXmp::removeEmptyDescriptions() {
    // Unlike prune, this spares empty nodes of other names.
    std::erase_if(getRdfNode().children,
                  [](const CXMPNode& node) { return node.name == rdfDescription && node.children.empty(); });
}

void CXmp::removeMediaManagement() {
    getRdfNode().removeNodes({xmpns::xmpMM, {}});
    removeEmptyDescriptions();
}

void CXmp::removeHistory() {
    getRdfNode().removeNodes({xmpns::xmpMM, "History"});
    getRdfNode().removeNodes({xmpns::xmpMM, "DerivedFrom"});
    removeEmptyDescriptions();
}

void CXmp::removeTrapped() {
    getRdfNode().removeNodes({xmpns::pdf, "Trapped"});
    removeEmptyDescriptions();
}

shared_ptr<IInputStream> CXmp::serialize(uint32_t padding) {
    const CEDLString packet = writeXMPPacket(m_root, m_prefixes, padding);
    return IInputStream::createFromMemory(m_owner->getFactory(), packet.data(), int64_t(packet.size()), true, false);
}

shared_ptr<IXmp> IXmp::create(const shared_ptr<ISession>& owner, const shared_ptr<IInputStream>& packet,
                              uint32_t standard, bool validate) {
    return new CRCObjectSingle<CXmp>(owner, packet, standard, validate);
}

} // namespace DIZ
