// The parts of a package that is being written.
#pragma once

#include "common/support/dizname.h"
#include "controller/streams/edlstream.h"

#include <memory>
#include <vector>

namespace DIZ {
class CXMLWriter;
class CZipOutputStream;
class IEDLTempStoreObject;
class ISession;
class IZip;
} // namespace DIZ

namespace DrunVexa {

using DIZ::CEDLString;
using DIZ::shared_ptr;

class CXPSPackage;
class CXPSPart;

// Returns sixteen random bytes as hexadecimal digits, either in groups with hyphens or in one row.
CEDLString makeGuidText(bool grouped = true);

// The relationships of a part, or of the package itself.
class CXPSRelationships {
public:
    struct CRelationship {
        DIZ::DizName type; // Every page has some of the same few types.
        CXPSPart* target;
        CEDLString externalTarget; // It is used if `target` is null.
        CEDLString id;             // If it is empty, one is made up.
    };

    void add(const CRelationship& relationship) { m_list.push_back(relationship); }
    void add(const CEDLString& type, CXPSPart& target) { add({DIZ::dizInternName(type), &target, {}, {}}); }
    void removeOfType(std::string_view type);
    bool hasType(std::string_view type) const;
    const std::vector<CRelationship>& getAll() const { return m_list; }
    void write(DIZ::CXMLWriter& xml) const;

private:
    std::vector<CRelationship> m_list;
};

// A part belongs to the package that made it. Its content is compressed as it comes, and waits in the temporary store.
class CXPSPart {
public:
    // An entry of the archive as it is stored. A part that came in pieces has several.
    struct CRawPiece {
        CEDLString name;
        shared_ptr<DIZ::IInputStream> rawStream;
        bool compressed = false;
        int64_t uncompressedSize = 0;
        uint32_t crc = 0;
    };

    CXPSPart(CXPSPackage& package, const CEDLString& name, const CEDLString& contentType, bool compress);
    virtual ~CXPSPart();

    const CEDLString& getName() const { return m_name; }
    const CEDLString& getContentType() const { return m_contentType; }
    CEDLString getFolder() const { return m_name.substr(0, m_name.rfind('/') + 1); }
    CEDLString getRelativeReference(const CXPSPart& base) const;
    // Returns the name by which markup in the base part refers to this one. It is absolute in XPS and relative in
    // OpenXPS.
    CEDLString getReferenceFrom(const CXPSPart& base) const;

    // The content is given in one of three ways. This stream is open; releaseOutputStream ends the content.
    shared_ptr<DIZ::IOutputStream> getOutputStream();
    void releaseOutputStream();
    // The caller gives plain bytes, also for a font of the obfuscated content type.
    void setContent(const shared_ptr<DIZ::IInputStream>& content);
    void setRawContent(std::vector<CRawPiece> pieces) { m_pieces = std::move(pieces); }

    // Returns the parts that this one lists in its markup.
    virtual std::vector<CXPSPart*> getListedParts() const { return {}; }
    // Writes the part and its relationships. Throws errUndefined if it has no content.
    virtual void writeToZip(DIZ::IZip& zip);

    CXPSRelationships relationships;
    bool isReached = false; // The package sets it at the end for the parts that it writes.

protected:
    CXPSPackage& m_package;

private:
    const CEDLString m_name;
    const CEDLString& m_contentType; // The package has it once for all parts of the type.
    const bool m_compress;
    std::vector<CRawPiece> m_pieces; // These came with setRawContent.
    struct CContent {                // The package has put it aside.
        int64_t start = 0, storedSize = -1, uncompressedSize = 0;
        uint32_t crc = 0;
    } m_content;
    // These two exist only while the content is being written.
    shared_ptr<DIZ::CZipOutputStream> m_encoder;
    shared_ptr<DIZ::IEDLTempStoreObject> m_storedBytes;
};

class CXPSFixedPagePart : public CXPSPart {
public:
    CXPSFixedPagePart(CXPSPackage& package, const CEDLString& name);

    std::vector<CEDLString> linkTargets;
};

class CXPSFixedDocumentPart : public CXPSPart {
public:
    CXPSFixedDocumentPart(CXPSPackage& package, const CEDLString& name);

    // Appends a new page.
    CXPSFixedPagePart& addPage();
    std::vector<CXPSPart*> getListedParts() const override { return {pages.begin(), pages.end()}; }
    void writeToZip(DIZ::IZip& zip) override;

    std::vector<CXPSFixedPagePart*> pages; // The caller may rearrange them.
};

class CXPSDocumentSequencePart : public CXPSPart {
public:
    CXPSDocumentSequencePart(CXPSPackage& package, const CEDLString& name);

    // Appends a new document.
    CXPSFixedDocumentPart& addDocument();
    std::vector<CXPSPart*> getListedParts() const override { return {documents.begin(), documents.end()}; }
    void writeToZip(DIZ::IZip& zip) override;

    std::vector<CXPSFixedDocumentPart*> documents; // The caller may rearrange them.
};

} // namespace DrunVexa
