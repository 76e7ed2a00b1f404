// The XMP packet of a document, an image or a piece of content: read, brought in line with the rest, written again.
#pragma once

#include "controller/edlobject.h"
#include "controller/text/edlstring.h"

namespace DIZ {

class IDOMMetadata;
class IInputStream;
class ISession;

// A packet has no lock, so one thread at a time may use it. All texts are UTF-8.
class IXmp : public IRCObject {
public:
    // Reads a packet. If there is none, a default packet takes its place; if it is damaged or can't be opened, an empty
    // one. The stream must be closed, and is closed again afterwards.
    // `standard` is the version code of the PDF output, or 0. Its bits 20 to 27 hold 'A' for PDF/A or 'X' for PDF/X,
    // and its bits 16 to 19 the part of that standard.
    // With `validate`, only the properties of the predefined schemas and of the standards' identifications are kept.
    static shared_ptr<IXmp> create(const shared_ptr<ISession>& owner, const shared_ptr<IInputStream>& packet,
                                   uint32_t standard, bool validate);

    // Rewrites title, author, dates and the like from the PDF information entries. Throws errUndefined when "Producer",
    // "Creator", "CreationDate" or "ModDate" is missing, or "Trapped" under PDF/X-4.
    virtual void syncFromInfo(const shared_ptr<IDOMMetadata>& info) = 0;
    // Updates the information entries from the packet. A packet that is older than they are only adds the missing ones.
    virtual void syncToInfo(const shared_ptr<IDOMMetadata>& info) = 0;
    // Writes the packet. The padding is white space before its end, which lets an editor grow it in place.
    virtual shared_ptr<IInputStream> serialize(uint32_t padding) = 0;

    // The part is given in digits, and the conformance level as a capital letter.
    virtual void setPdfAIdentification(const CEDLString& part, const CEDLString& conformance) = 0;
    virtual void removePdfAIdentification() = 0;
    // Call this after setPdfAIdentification, which writes the list of extension schemas anew. This adds its own there.
    virtual void setPdfUaIdentification() = 0;
    virtual void removePdfUaIdentification() = 0;
    virtual void setPdfXVersion(const CEDLString& version) = 0;
    virtual void removePdfXIdentification() = 0;
    // Returns the standard that the packet claims, such as "PDF/A-2B", or an empty string.
    virtual CEDLString getConformance() = 0;

    virtual void removeMediaManagement() = 0; // Removes every xmpMM property.
    virtual void removeHistory() = 0;         // Removes xmpMM:History and xmpMM:DerivedFrom.
    virtual void removeTrapped() = 0;
    // Adds the rendition class, document identifier and version that PDF/X asks for, where they are missing.
    virtual void ensureMediaManagementIds() = 0;
};

// Returns the metadata of a PDF document together with what its packet adds: the information entries of syncToInfo, and
// "Standard" if that is missing. The packet is read by the first call on the result, from whichever thread.
shared_ptr<IDOMMetadata> createMetadataWithXmp(const shared_ptr<ISession>& owner,
                                               const shared_ptr<IDOMMetadata>& metadata,
                                               const shared_ptr<IInputStream>& packet);

} // namespace DIZ
