// The class behind IXmp, shared by xmp.cpp (reading), xmpinfo.cpp and xmpstandards.cpp.
#pragma once

#include "dom/xmp/xmp.h"
#include "dom/xmp/xmpschemas.h"

#include <set>

namespace DIZ {

class PValue;

constexpr CXMPName extensionSchemas{xmpns::pdfaExtension, "schemas"};
constexpr CXMPName rdfDescription{xmpns::rdf, "Description"};
constexpr CXMPName rdfAbout{xmpns::rdf, "about"};
constexpr CXMPName rdfAlt{xmpns::rdf, "Alt"};
constexpr CXMPName rdfBag{xmpns::rdf, "Bag"};
constexpr CXMPName rdfSeq{xmpns::rdf, "Seq"};
constexpr CXMPName rdfItem{xmpns::rdf, "li"};
constexpr CXMPName xmlLanguage{xmpns::xml, "lang"};

inline CEDLString getQualifiedName(std::string_view namespaceUri, std::string_view localName) {
    return CEDLString(namespaceUri) + ' ' + CEDLString(localName);
}

// The tree always has the same shape: x:xmpmeta has rdf:RDF as its only child, that holds the descriptions, and their
// properties are elements rather than attributes.
class CXmp : public IXmp {
public:
    CXmp(const shared_ptr<ISession>& owner, const shared_ptr<IInputStream>& packet, uint32_t standard, bool validate);
    ~CXmp() override;

    void syncFromInfo(const shared_ptr<IDOMMetadata>& info) override;
    void syncToInfo(const shared_ptr<IDOMMetadata>& info) override;
    shared_ptr<IInputStream> serialize(uint32_t padding) override;

    void setPdfAIdentification(const CEDLString& part, const CEDLString& conformance) override;
    void removePdfAIdentification() override;
    void setPdfUaIdentification() override;
    void removePdfUaIdentification() override;
    void setPdfXVersion(const CEDLString& version) override;
    void removePdfXIdentification() override;
    CEDLString getConformance() override;

    void removeMediaManagement() override;
    void removeHistory() override;
    void removeTrapped() override;
    void ensureMediaManagementIds() override;

private:
    CXMPNode load(const shared_ptr<IInputStream>& packet);
    void normalize(CXMPNode top);
    template<class F> void prune(F&& isKept); // Leaves out the properties whose names it rejects.

    CXMPNode& getRdfNode() { return m_root.children.front(); }
    CXMPNode& findOrCreateDescription(); // Returns the first description.
    void setProperty(const CXMPName& name, const CEDLString& text);
    void removeEmptyDescriptions();

    bool isNewerThan(const IDOMMetadata& info);
    // Returns an empty value if there is nothing to take.
    PValue toInfoValue(const CXMPNode& property, bool isDate) const;
    PValue toInfoValue(const CEDLString& text, bool isDate) const;

    CXMPNode* findExtensionSchemas();               // Returns the rdf:Bag that lists them, or null.
    std::set<CEDLString> listDescribedProperties(); // Returns qualified names.
    void removePropertiesOfUnknownTypes();          // Leaves out their descriptions in the extension schemas.
    void removeExtensionSchema(std::string_view name);

    const shared_ptr<ISession> m_owner;
    int32_t m_pdfAPart = 0, m_pdfXPart = 0; // A part is 0 unless the output follows that standard.
    CXMPNode m_root;
    XMPPrefixes m_prefixes;
};

} // namespace DIZ
