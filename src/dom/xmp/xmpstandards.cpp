// How an XMP packet claims PDF/A, PDF/UA, PDF/X or PDF/E.
#include "dom/xmp/xmpimpl.h"

#include "controller/edlerror.h"
#include "platform/random.h"

#include <algorithm>
#include <sstream>

namespace DIZ {

namespace {

// PDF/A wants each schema that it doesn't predefine described in the packet.
struct CExtensionSchema {
    struct Property {
        const char *name, *valueType, *description;
    };
    const char* name;
    std::string_view namespaceUri;
    // describe() writes an entry for each element of this array, so a schema has to fill both.
    Property properties[2];
};

constexpr CExtensionSchema pdfAIdentification{
    "PDF/A Identification Schema",
    xmpns::pdfaid,
    {{"part", "Integer", "PDF/A version identifier"}, {"conformance", "Text", "PDF/A conformance level: A or B"}}};
constexpr CExtensionSchema pdfUaIdentification{
    "PDF/UA identification schema",
    xmpns::pdfuaid,
    {{"part", "Integer", "PDF/UA version identifier"}, {"corr", "Text", "PDF/UA corrigenda identifier"}}};

constexpr CXMPName schemaName{xmpns::pdfaSchema, "schema"};
constexpr CXMPName schemaNamespace{xmpns::pdfaSchema, "namespaceURI"};
constexpr CXMPName schemaProperties{xmpns::pdfaSchema, "property"};
constexpr CXMPName propertyName{xmpns::pdfaProperty, "name"};
constexpr CXMPName propertyType{xmpns::pdfaProperty, "valueType"};
constexpr CXMPName describedType{xmpns::pdfaType, "type"};
constexpr CXMPName pdfAPart{xmpns::pdfaid, "part"};
constexpr CXMPName pdfAConformance{xmpns::pdfaid, "conformance"};
constexpr CXMPName pdfUaPart{xmpns::pdfuaid, "part"};
constexpr CXMPName pdfXIdVersion{xmpns::pdfxid, "GTS_PDFXVersion"};
constexpr CXMPName pdfXSchemaVersion{xmpns::pdfx, "GTS_PDFXVersion"};

// With parseType set to Resource, RDF lets the fields stand directly inside the item, with no
// Description element around them.
CXMPNode createResource(std::vector<CXMPNode> fields) {
    return {rdfItem, {}, {{{xmpns::rdf, "parseType"}, "Resource"}}, std::move(fields)};
}

// Builds a schema's entry for the bag of extension schemas. The prefix it states comes from the
// same function that the writer asks, so the description agrees with the elements as they are
// written.
CXMPNode describe(const CExtensionSchema& schema) {
    CXMPNode entry = createResource({
        {schemaName, schema.name},
        {schemaNamespace, CEDLString(schema.namespaceUri)},
        {{xmpns::pdfaSchema, "prefix"}, CEDLString(getFixedXMPPrefix(schema.namespaceUri))},
    });
    // This reference points into entry's children, so entry must gain no further child while the
    // list is being filled.
    CXMPNode& list = entry.appendChild({schemaProperties}).appendChild({rdfSeq});
    for (const CExtensionSchema::Property& property : schema.properties) {
        list.appendChild(createResource({
            {propertyName, property.name},
            {propertyType, property.valueType},
            {{xmpns::pdfaProperty, "category"}, "internal"},
            {{xmpns::pdfaProperty, "description"}, property.description},
        }));
    }
    return entry;
}

void listTexts(const CXMPNode& node, const CXMPName& name, std::set<CEDLString>& texts) {
    if (node.name == name)
        texts.insert(node.value);
    for (const CXMPNode& child : node.children)
        listTexts(child, name, texts);
}

} // namespace

// Returns the bag whose children are the schema entries, or null if either element is missing. The
// pointer may go stale when nodes are added or removed around it, so callers fetch it anew after a
// removal.
CXMPNode* CXmp::findExtensionSchemas() {
    CXMPNode* const schemas = m_root.findNode(extensionSchemas);
    return schemas ? schemas->findNode(rdfBag) : nullptr;
}

std::set<CEDLString> CXmp::listDescribedProperties() {
    std::set<CEDLString> names;
    CXMPNode* const bag = findExtensionSchemas();
    if (!bag)
        return names;
    for (CXMPNode& schema : bag->children) {
        const CXMPNode* const uri = schema.findNode(schemaNamespace);
        CXMPNode* const properties = schema.findNode(schemaProperties);
        CXMPNode* const list = uri && properties ? properties->findNode(rdfSeq) : nullptr;
        // The conditional makes a copy of the list, which will do for reading; a change to
        // property would not reach the tree.
        for (CXMPNode& property : list ? list->children : std::vector<CXMPNode>()) {
            if (const CXMPNode* const name = property.findNode(propertyName))
                names.insert(getQualifiedName(uri->value, name->value));
        }
    }
    return names;
}

// Packets of pages and pictures may use types that only the document's packet describes, which PDF/A refuses.
void CXmp::removePropertiesOfUnknownTypes() {
    CXMPNode* const bag = findExtensionSchemas();
    if (!bag)
        return;
    std::set<CEDLString> describedTypes;
    listTexts(*bag, describedType, describedTypes);
    const auto hasUnknownType = [&](CXMPNode& property) {
        const CXMPNode* const type = property.findNode(propertyType);
        std::istringstream words(type ? type->value : CEDLString());
        // Each word counts by itself: "Seq Text" needs both "Seq" and "Text" to be predefined or
        // described anywhere in the bag. A property without a value type has no words and stays.
        for (std::string word; words >> word;)
            if (!isPredefinedXMPType(word) && !describedTypes.contains(word))
                return true;
        return false;
    };
    for (CXMPNode& schema : bag->children) {
        CXMPNode* const properties = schema.findNode(schemaProperties);
        if (CXMPNode* const list = properties ? properties->findNode(rdfSeq) : nullptr)
            std::erase_if(list->children, hasUnknownType);
    }
}

void CXmp::removeExtensionSchema(std::string_view name) {
    CXMPNode* const bag = findExtensionSchemas();
    if (!bag) {
        // Without a bag there are no entries to search, so whatever is left of the extension
        // elements goes as a whole.
        getRdfNode().removeNodes({xmpns::pdfaExtension, {}});
        return;
    }
    // The name must match exactly, and only the first match goes. Rewording a name in the
    // constants above would leave the entries of packets written before in place.
    const auto entry = std::ranges::find_if(bag->children, [&](CXMPNode& item) {
        const CXMPNode* const field = item.findNode(schemaName);
        return field && field->value == name;
    });
    if (entry != bag->children.end())
        bag->children.erase(entry);
}

void CXmp::setPdfAIdentification(const CEDLString& part, const CEDLString& conformance) {
    removePdfAIdentification();
    CXMPNode* bag = findExtensionSchemas();
    if (!bag)
        bag = &findOrCreateDescription().appendChild({extensionSchemas}).appendChild({rdfBag});
    // The bag must be used before setProperty() changes the tree, because added nodes can move it.
    bag->appendChild(describe(pdfAIdentification));
    setProperty(pdfAConformance, conformance);
    setProperty(pdfAPart, part);
}

// The values and their description need separate steps, because the description's own elements
// belong to the pdfaSchema and pdfaProperty namespaces, not to pdfaid.
void CXmp::removePdfAIdentification() {
    getRdfNode().removeNodes({xmpns::pdfaid, {}});
    removeExtensionSchema(pdfAIdentification.name);
}

// Unlike the PDF/A claim, this creates neither the Description nor the bag.
// setPdfAIdentification() adds a missing bag, so it has to come first unless the packet brought
// one along.
void CXmp::setPdfUaIdentification() {
    removePdfUaIdentification();
    if (!m_root.findNode(rdfDescription))
        throwError(errGeneral, "Internal Error: XMP Description node is missing");
    CXMPNode* const bag = findExtensionSchemas();
    if (!bag)
        throwError(errGeneral, "Internal Error: PDF/A Extensions Schema is missing");
    bag->appendChild(describe(pdfUaIdentification));
    setProperty(pdfUaPart, "1");
}

void CXmp::removePdfUaIdentification() {
    getRdfNode().removeNodes({xmpns::pdfuaid, {}});
    removeExtensionSchema(pdfUaIdentification.name);
}

void CXmp::setPdfXVersion(const CEDLString& version) {
    // Set before the removal, which would spare an old GTS_PDFXVersion of the pdf namespace if the
    // part were still 1.
    m_pdfXPart = 4;
    removePdfXIdentification();
    setProperty(pdfXIdVersion, version);
    setProperty(pdfXSchemaVersion, version);
}

void CXmp::removePdfXIdentification() {
    CXMPNode& rdf = getRdfNode();
    // The pdfxid namespace goes as a whole, but pdf and pdfx lose just the named properties, since
    // they can hold others that have nothing to do with the claim.
    rdf.removeNodes({xmpns::pdfxid, {}});
    rdf.removeNodes({xmpns::pdf, "GTS_PDFXConformance"});
    rdf.removeNodes({xmpns::pdfx, "GTS_PDFXConformance"});
    rdf.removeNodes(pdfXSchemaVersion);
    if (m_pdfXPart != 1) // PDF/X-1a keeps what came from the information dictionary
        rdf.removeNodes({xmpns::pdf, "GTS_PDFXVersion"});
}

// The first claim found wins, in the order PDF/UA, PDF/A, PDF/E, PDF/X. For example, part 2 with
// conformance B gives "PDF/A-2B", but if there is also a pdfuaid part of 1, the answer is
// "PDF/UA-1". An empty string means that no claim was found.
CEDLString CXmp::getConformance() {
    if (const CXMPNode* part = m_root.findNode(pdfUaPart))
        return "PDF/UA-" + part->value;
    const CXMPNode* const part = m_root.findNode(pdfAPart);
    const CXMPNode* const level = m_root.findNode(pdfAConformance);
    if (part && level)
        return "PDF/A-" + part->value + level->value;
    if (const CXMPNode* version = m_root.findNode({xmpns::pdfe, "ISO_PDFEVersion"}); version && !version->value.empty())
        return version->value;
    const CXMPNode* const version = m_root.findNode(pdfXIdVersion);
    if (!version)
        return {};
    // This query also changes state: a later removePdfXIdentification() will then remove the
    // version in the pdf namespace, too.
    m_pdfXPart = 4;
    return version->value;
}

void CXmp::ensureMediaManagementIds() {
    // Values that are there already stay. A CXMPName only views its texts, so the name passed here
    // has to outlive the tree, as a literal does.
    const auto ensure = [this](std::string_view name, const CEDLString& text) {
        if (!m_root.findNode({xmpns::xmpMM, name}))
            setProperty({xmpns::xmpMM, name}, text);
    };
    ensure("RenditionClass", "Default");
    ensure("DocumentID", "uuid:" + platform::make_uuid_text());
    ensure("VersionID", "1");
}

} // namespace DIZ
