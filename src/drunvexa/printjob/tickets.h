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

// The title and the author.
shared_ptr<DIZ::IDOMMetadata> makeJobMetadata(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl);
// A document's ticket with its duplex setting; null for a job on one side.
shared_ptr<DIZ::IDOMJobTk> makeDuplexTicket(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl);
// With that ticket.
shared_ptr<CDocumentLevelMetadata> makeJobDocumentMetadata(const shared_ptr<IDrunVexa>& root, const CPjlParser& pjl);

// A name in a ticket, in UTF-8: one of the print schema's keywords, or one in our own namespace.
struct CTicketName {
    static CTicketName keyword(CEDLString name) { return {std::move(name), false}; }
    static CTicketName own(CEDLString name) { return {std::move(name), true}; }
    CEDLString name;
    bool isOwn;
};

struct CTicketFeature {
    CTicketName name;
    CTicketName option;                       // the feature is left out if this is empty or no UTF-8
    std::optional<CTicketName> feedFace = {}; // of an output bin
};

// The feature "PageDuplex".
CTicketFeature makePageDuplexFeature(bool duplex, bool shortEdge);

// A page of this size in 1/96 inch, with a new identity and a ticket of its copies and features.
shared_ptr<CPageLevelMetadata> makeJobPageMetadata(const shared_ptr<IDrunVexa>& root, double width, double height,
                                                   int32_t copies, const std::vector<CTicketFeature>& features);
// Gives a page's content the crop box, rotation and ticket of its metadata.
void applyPageMetadata(const CPageLevelMetadata& metadata, DIZ::IDOMFixedPage& page);

} // namespace DrunVexa
