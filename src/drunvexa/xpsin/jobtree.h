// CXPSJobTree: which documents and pages a package has, and which parts belong to each. It reads the package only as
// far as each question needs.
#pragma once

#include "drunvexa/xpsin/xpsprovider.h"
#include "platform/workbudget.h"

#include <deque>
#include <map>
#include <optional>

namespace DIZ {

// Pages are numbered from 1, through all documents.
struct XPSPageRange {
    bool include = true; // If false, the range tells the pages that are left out.
    uint32_t first = 1;
    uint32_t last = UINT32_MAX;

    bool keeps(uint32_t number) const { return (number >= first && number <= last) == include; }
};

// The names of the parts that one part has relationships to. A name is empty where there is none.
struct XPSRelatedParts {
    CEDLString startPart, coreProperties;                      // The package has these.
    CEDLString thumbnail;                                      // The package or a page has this.
    CEDLString printTicket;                                    // The sequence, a document or a page has this.
    CEDLString documentStructure, annotations, ownAnnotations; // A document has these.
};

class CXPSJobTree {
public:
    using Page = CXPSParsedReferences::CReference;

    CXPSJobTree(IXPSDocProvider& provider, bool openXps, const std::optional<XPSPageRange>& range);

    const XPSRelatedParts& getPackage();
    // Windows writes OpenXPS under the name of XPS, so a package that isn't of the expected kind may be of the other.
    bool isOpenXps();
    // Reads the relationships of the sequence, a document or a page. Each call reads them anew.
    XPSRelatedParts readRelatedParts(const CEDLString& partName, eXPSPartType type);

    // These return nothing beyond the last document or page. Pages outside the range aren't counted.
    std::optional<CEDLString> getDocumentName(uint32_t document);
    std::optional<Page> getPage(uint32_t document, uint32_t page);
    // Turns a page's index in the document's part into its index for getPage. Returns nothing for a page outside the
    // range.
    std::optional<uint32_t> findKeptPage(uint32_t document, uint32_t indexInPart);
    // Finds the page of that number, which counts from 1 through all documents, also those outside the range.
    struct CPlace {
        uint32_t document, page; // as getPage takes them
    };
    std::optional<CPlace> findPage(uint32_t number);
    uint32_t countDocuments();
    uint32_t countPages(uint32_t document);

private:
    // A part that lists documents or pages.
    struct List {
        std::vector<Page> references;                 // Those that have been read.
        std::unique_ptr<CXPSParsedReferences> reader; // It is null once the part has been read to its end.
    };
    // Mailings have hundreds of thousands of documents. The name of each stands in the sequence.
    struct Document {
        List pages;
        std::vector<uint32_t> kept; // These are the indexes of the pages within the range.
        uint32_t examined = 0;      // This many pages have been compared with the range.
    };

    // Finds the part at which a damaged package starts.
    CEDLString findLostStart();
    // Returns the documents or pages in the folder that no list has named so far. From then on they count as listed.
    std::vector<Page> takeUnlisted(eXPSPartType type, const CEDLString& folder);
    // Tells takeUnlisted what a list has named from its reference number `first` on.
    void strikeListed(const List& list, size_t first);
    Document* findDocument(uint32_t index);
    // These parse the part's next piece. They return false if the part was complete already.
    bool readMoreDocuments();
    bool readMorePages(uint32_t document);
    bool readMore(const CEDLString& partName, eXPSPartType type, List& list);
    void spendOnPages(size_t count, uint64_t bytes);
    // Adds the pages that the document's damaged list would have named.
    void completePages(const CEDLString& document, List& pages);
    uint32_t countPagesBefore(uint32_t document);
    bool addLostDocument(); // It returns false if there is none.

    IXPSDocProvider& m_provider;
    bool m_openXps;
    const std::optional<XPSPageRange> m_range;
    std::optional<XPSRelatedParts> m_package;
    List m_sequence;
    platform::work_budget m_budget; // for the lists of documents and pages
    std::deque<Document> m_documents;
    std::exception_ptr m_lostList; // This is the last fault in a list of documents or pages.
    // The names of the documents and pages that no list has named, by their keys. Only damaged packages need them.
    std::optional<std::map<eXPSPartType, std::map<CEDLString, CEDLString>>> m_unlisted;
    std::vector<std::pair<CEDLString, List*>> m_incomplete; // folders and damaged lists of documents
    bool m_isCompleted = false;                             // The search for a lost document has been made.
};

} // namespace DIZ
