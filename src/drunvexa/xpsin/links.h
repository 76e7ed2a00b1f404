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
    // Makes the target of a link that stands in a part of the given document. Returns null if the text is no URI.
    shared_ptr<IDOMTarget> resolveNavigateUri(const CEDLString& text, const CEDLString& partName,
                                              const CEDLString& documentName);

private:
    CEDLString findDocumentOf(const CEDLString& key, const CEDLString& otherwise);
    shared_ptr<IDOMTarget> makeInternalTarget(DOMid id) const;

    IEDLClassFactory* const m_factory;
    const shared_ptr<IDOMCatalog> m_catalog;
    IXPSDocProvider& m_provider;
    CXPSJobTree& m_tree;
    // This maps a page's part key, or a link target's "#name", to the first of the indexed documents that has it.
    std::unordered_map<CEDLString, CEDLString> m_documentOf;
    uint32_t m_indexedDocuments = 0;
};

} // namespace DIZ
