// The plan of a PPML document: for each page its size and what is placed on it, with all names looked up.
#pragma once

#include "drunvexa/ppmlin/ppmlmodel.h"

#include <deque>
#include <span>

namespace DrunVexa::ppml {

// A file that another input or an image reader opens. Sources that name the same entries share one record.
struct ContentFile {
    ContentKind kind = ContentKind::unknown;
    std::span<const DataItem> items;
    std::vector<const SuppliedResource*> resources; // These go in front of the items.
    Size leastPaper;                                // PostScript gets this paper, since it needn't set a page size.
};

// The page or frame that is taken from such a file.
struct ContentPiece {
    const ContentFile* file = nullptr;
    int32_t index = 0; // Pages and frames count from 1; 0 means every page, or the first frame.
    bool isReused = false;
};

struct MarkPlacement {
    DIZ::Point markPosition;
    const ViewRecord* markView = nullptr;
    const ViewRecord* occurrenceView = nullptr; // It is null for a mark with objects of its own.
    const ObjectRecord* object = nullptr;
    const ContentPiece* content = nullptr;
};

struct PagePlan {
    Size size;
    std::vector<MarkPlacement> placements;
    std::vector<std::string_view> unknownOccurrences;
    const char* failure = nullptr; // If it isn't null, it tells why the page can't be built.
};

struct DocumentPlan {
    std::vector<PagePlan> pages; // These are the pages of one copy.
    uint32_t pageCount = 0;      // This counts the pages of all copies.

    const PagePlan& getPage(uint32_t index) const { return pages[index % pages.size()]; }
};

// A plan points into the model, which must outlive it.
struct Plan {
    std::vector<DocumentPlan> documents;
    std::deque<ContentFile> files;
    std::deque<ContentPiece> pieces;
};

Plan planDocuments(const RootObject& root);

} // namespace DrunVexa::ppml
