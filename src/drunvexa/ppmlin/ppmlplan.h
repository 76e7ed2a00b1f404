// The plan of a PPML document: for each page its size and what is placed on it, with all names looked up. A page is
// planned when it is needed.
#pragma once

#include "drunvexa/ppmlin/ppmlmodel.h"
#include "drunvexa/ppmlin/ppmltext.h"

#include "controller/edllock.h"
#include "controller/values/edlcache.h"

#include <deque>
#include <span>

namespace DrunVexa::ppml {

// A file that another input or an image reader opens.
struct ContentFile {
    ContentKind kind = ContentKind::unknown;
    std::span<const DataItem> items;
    std::vector<const SuppliedResource*> resources; // These go in front of the items.
    Size leastPaper;                                // PostScript gets this paper, since it needn't set a page size.
    uint64_t id = 0;                                // Files of the same items and resources share it.
};

// The page or frame that is taken from such a file.
struct ContentPiece {
    ContentFile file;
    int32_t index = 0; // Pages and frames count from 1; 0 means every page, or the first frame.
    bool isReused = false;
    uint64_t id = 0;
};

struct MarkPlacement {
    DIZ::Point markPosition;
    const ViewRecord* markView = nullptr;
    const ViewRecord* occurrenceView = nullptr; // It is null for a mark with objects of its own.
    const ObjectRecord* object = nullptr;
    ContentPiece content = {};
};

// It points into the page and into the plan that made it, which must outlive it.
struct PagePlan {
    std::shared_ptr<const Page> page;
    Size size;
    std::deque<MarkPlacement> placements; // A hostile page has millions, and a vector would copy them as it grows.
    std::vector<std::string_view> unknownOccurrences;
    const char* failure = nullptr; // If it isn't null, it tells why the page can't be built.
};

struct OpenLevel;

// Any thread may call it.
class CPlan {
public:
    // Reads the text once, and keeps it to read pages again. Only those up to the last page, counted from 1, are asked
    // for.
    CPlan(const DIZ::shared_ptr<DIZ::IRAInputStream>& text, uint64_t mostMemory, uint32_t lastPage);
    ~CPlan();

    size_t countDocuments() const { return m_documents.size(); }
    // Counts the pages of all copies.
    uint32_t countPages(size_t document) const { return m_documents[document].pageCount; }
    uint32_t countPagesBefore(size_t document) const { return m_documents[document].pagesBefore; }
    uint32_t countAllPages() const { return m_pageCount; }
    std::shared_ptr<const PagePlan> getPage(size_t document, uint32_t page) const;

private:
    struct DocumentPlan {
        const Document* document;
        OpenLevel* level; // This is the job's, unless names hold in the document.
        uint32_t pageCount, pagesBefore;
    };

    mutable DIZ::CEDLCriticalSection m_lock; // guards the text
    mutable CDocumentText m_text;
    mutable CModelReader m_reader;
    RootObject m_root;
    std::deque<OpenLevel> m_levels;
    std::vector<DocumentPlan> m_documents;
    uint32_t m_pageCount = 0;
    // Whoever wants a page asks for its size, too, and plans some pages ahead.
    mutable DIZ::CEDLCache<std::shared_ptr<const PagePlan>> m_lastPlans;
};

} // namespace DrunVexa::ppml
