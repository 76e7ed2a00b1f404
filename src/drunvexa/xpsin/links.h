// CXPSLinks: the names of elements and the links that lead to them, as identifiers of the job's catalogue.
#pragma once

#include "dom/domtypes.h"

#include <unordered_map>

namespace DIZ {

class CXPSJobTree;
class IXPSDocProvider;

// A name is unique only within its fixed document, so the catalogue knows it as "document part#name". A link may come
// before the element that it names: both get the same identifier.
class CXPSLinks {
public:
    CXPSLinks(IEDLClassFactory* factory, const shared_ptr<IDOMCatalog>& catalog, IXPSDocProvider& provider,
              CXPSJobTree& tree);
    ~CXPSLinks();

    DOMid registerName(const CEDLString& documentName, std::string_view name);
    // Returns the identifier of a page itself. Both indexes are those of the job tree.
    DOMid getPageID(uint32_t document, uint32_t page);
    // Makes the target of a link that stands in a part of the given document. Returns null if the text is no URI.
    shared_ptr<IDOMTarget> resolveNavigateUri(const CEDLString& text, const CEDLString& partName,
                                              const CEDLString& documentName);

private:
    struct Place {
        CEDLString documentName;
        uint32_t document, page;
        uint32_t pageNumber; // It counts from 1, through all documents.
    };
    // Finds the first page of the part with that key, or the one that announces the link target of that "#name".
    // Returns null if there is none.
    const Place* findPlace(const CEDLString& key);
    bool isDocument(const CEDLString& partName) const;
    shared_ptr<IDOMTarget> makeInternalTarget(DOMid id) const;
    shared_ptr<IDOMTarget> makePageTarget(uint32_t number, DOMid id) const;
    DOMid findPageID(uint32_t number);

    IEDLClassFactory* const m_factory;
    const shared_ptr<IDOMCatalog> m_catalog;
    IXPSDocProvider& m_provider;
    CXPSJobTree& m_tree;
    std::unordered_map<CEDLString, Place> m_places; // of the documents that have been indexed
    uint32_t m_indexedDocuments = 0, m_indexedPages = 0;
};

} // namespace DIZ
