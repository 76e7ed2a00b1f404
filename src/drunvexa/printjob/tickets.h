// What a job's settings become in the document model: metadata records and print tickets.
#pragma once

#include "drunvexa/idrunvexa.h"
#include "drunvexa/pagelevelmetadata.h"

#include <optional>

namespace DIZ {
class IDOMFixedPage;
class IDOMMetadata;
} // namespace DIZ

namespace DrunVexa {

class CDocumentLevelMetadata;
class CPjlParser;

// Returns a record with the job's title and author.
shared_ptr<DIZ::IDOMMetadata> makeJobMetadata(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl);
// Returns a document's ticket with its duplex setting, or null for a simplex job.
shared_ptr<DIZ::IDOMJobTk> makeDuplexTicket(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl);
// Returns a document's metadata, which holds that ticket.
shared_ptr<CDocumentLevelMetadata> makeJobDocumentMetadata(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl);

// A name in a ticket is one of the print schema's keywords, or a name in our own namespace. It is in UTF-8.
struct CTicketName {
    static CTicketName keyword(CEDLString name) { return {std::move(name), false}; }
    static CTicketName own(CEDLString name) { return {std::move(name), true}; }
    CEDLString name;
    bool isOwn;
};

struct CTicketFeature {
    CTicketName name;
    CTicketName option;                       // The feature is left out if this is empty or no UTF-8.
    std::optional<CTicketName> feedFace = {}; // Only an output bin has one.
};

// Returns the feature "PageDuplex".
CTicketFeature makePageDuplexFeature(bool duplex, bool shortEdge);

// Returns the metadata for a page of this size in 1/96 inch, with a new identity and a ticket of its copies and
// features.
shared_ptr<CPageLevelMetadata> makeJobPageMetadata(const shared_ptr<IDrunVexa>& root, double width, double height,
                                                   int32_t copies, const std::vector<CTicketFeature>& features);
// Returns the same for a further page that is like this one. They share the ticket, for a short job can have a million
// pages.
shared_ptr<CPageLevelMetadata> makeMetadataOfNextPage(const shared_ptr<IDrunVexa>& root,
                                                      const CPageLevelMetadata& previous);
// Gives a page's content the crop box and rotation of its metadata, and a copy of the ticket.
void applyPageMetadata(const shared_ptr<IDrunVexa>& root, const CPageLevelMetadata& metadata, DIZ::IDOMFixedPage& page);

} // namespace DrunVexa
