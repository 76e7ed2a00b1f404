// The XMP packet of a document, an image or a piece of content: read, brought in line with the rest, written again.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

namespace DIZ {

class IDOMMetadata;
class IInputStream;
class ISession;

// No lock: one thread at a time uses it. Texts are UTF-8.
class IXmp : public IRCObject {
public:
    // Without a packet, or with one that can't be read, a default packet stands in. The stream is closed before and
    // after.
    // Standard: the version code of the PDF output, or 0. Its bits 20 to 27 are 'A' for PDF/A or 'X' for PDF/X, and
    // bits 16 to 19 the part.
    // Validate: only the properties of the predefined schemas and of the standards' identifications are kept.
    static shared_ptr<IXmp> create(const shared_ptr<ISession>& owner, const shared_ptr<IInputStream>& packet,
                                   uint32_t standard, bool validate);

    // Rewrites title, author, dates and the like from the PDF information entries. Throws errUndefined when "Producer",
    // "Creator", "CreationDate" or "ModDate" is missing, or "Trapped" under PDF/X-4.
    virtual void syncFromInfo(const shared_ptr<IDOMMetadata>& info) = 0;
    // The other way round. A packet that is older than the information only adds the entries that are missing.
    virtual void syncToInfo(const shared_ptr<IDOMMetadata>& info) = 0;
    // Padding: blanks before the packet's end, so that an editor can grow it in place.
    virtual shared_ptr<IInputStream> serialize(uint32_t padding) = 0;

    // The part in digits, and the level as a capital letter.
    virtual void setPdfAIdentification(const CEDLString& part, const CEDLString& conformance) = 0;
    virtual void removePdfAIdentification() = 0;
    // After setPdfAIdentification, whose list of extension schemas it adds to.
    virtual void setPdfUaIdentification() = 0;
    virtual void removePdfUaIdentification() = 0;
    virtual void setPdfXVersion(const CEDLString& version) = 0;
    virtual void removePdfXIdentification() = 0;
    // The standard that the packet claims, such as "PDF/A-2B"; empty when it claims none.
    virtual CEDLString getConformance() = 0;

    virtual void removeMediaManagement() = 0; // every xmpMM property
    virtual void removeHistory() = 0;         // xmpMM:History and xmpMM:DerivedFrom
    virtual void removeTrapped() = 0;
    // Adds the rendition class, document identifier and version that PDF/X asks for, where they are missing.
    virtual void ensureMediaManagementIds() = 0;
};

// The metadata of a PDF document with what its packet adds: the information entries of syncToInfo, and "Standard"
// where it is missing. The packet is read by the first call of the result, from whatever thread.
shared_ptr<IDOMMetadata> createMetadataWithXmp(const shared_ptr<ISession>& owner,
                                               const shared_ptr<IDOMMetadata>& metadata,
                                               const shared_ptr<IInputStream>& packet);

} // namespace DIZ
