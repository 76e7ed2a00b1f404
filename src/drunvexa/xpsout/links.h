// The names of elements, and the URIs by which links and outline entries lead to them.
#pragma once

#include "common/xpspackage/xpspart.h"
#include "dom/domtypes.h"

#include <map>
#include <set>

namespace DIZ {
class IDOMPageRectTarget;
}

namespace DrunVexa {

class CPage;

// A link to an element is the URI of its fixed document, "#" and its name; one to a page that of the sequence, "#" and
// the page's number. Pages from several inputs may bring the same names: all but one of them get new ones.
//
// First all pages are added, then the outlines; after that the pages can be written, in any order.
class CXPSOutputLinks {
public:
    // The place that a page of the assembly gets in the package.
    struct CPlace {
        const CXPSFixedDocumentPart* document = nullptr;
        uint32_t pageNumber = 0; // It counts through the whole sequence, from 1.
    };

    CXPSOutputLinks(DIZ::IEDLClassFactory* factory, const CXPSPart& sequence, bool usePageLinksForOutlines);
    ~CXPSOutputLinks();

    // If several pages have the same name in them, the page that is added first keeps it.
    void addPage(const shared_ptr<CPage>& page, const CPlace& place);
    // The markup of a copied page stays as it is, so its names must too. This is called before any addPage.
    void keepNamesOf(const shared_ptr<CPage>& page, const CPlace& place);
    // After this call, what the copied page has in common with others has its name there, and only there.
    void markWritten(const CPlace& place) { m_copiedPages.insert(place.pageNumber); }
    // Makes a marker for each entry that leads to a rectangle of a page. The outline must stay alive and unchanged.
    void addOutline(const DIZ::IDOMOutline& outline);

    // Call this after the last outline. Only the places of the pages are needed from then on.
    void releasePages();

    bool hasMarkers(DIZ::DOMid page) const { return m_markersByPage.contains(page); }
    // Appends the page's markers: invisible rectangles that have names.
    void placeMarkers(DIZ::DOMid page, DIZ::IDOMFixedPage& content);

    // The names that are handed out from now on become link targets of that part.
    void beginPage(CPage& page, const CPlace& place, CXPSFixedPagePart& part);
    // Returns an empty name for an element that has none, and for one that has been written before.
    CEDLString takeElementName(DIZ::DOMid id);
    // Returns the page's link targets that haven't been written, because their elements drew nothing or were rendered.
    std::vector<CEDLString> takeRemainingNames();

    // Both return an empty URI for a link that leads nowhere.
    CEDLString getLinkUri(const DIZ::IDOMTarget& target);
    CEDLString getOutlineUri(const shared_ptr<DIZ::IDOMTarget>& target);

private:
    struct CElement {
        CEDLString name;
        CPlace place;
        bool written = false;
    };
    struct CKnownPage {
        shared_ptr<CPage> page; // It is null after releasePages.
        CPlace place;
    };
    struct CMarker {
        DIZ::DOMid id;
        DIZ::Rect rect;
    };

    void addElements(const std::vector<DIZ::DOMid>& ids, const CKnownPage& known);
    void readCopiedPages(const CXPSFixedDocumentPart* document);
    // Returns null if the catalogue has no name for the identifier.
    CElement* findOrAddElement(DIZ::DOMid id, const DIZ::IDOMCatalog* catalog, const CPlace& place);
    void addMarker(const DIZ::IDOMPageRectTarget& target);
    CEDLString getOutlineUri(const DIZ::IDOMTarget& target);
    CEDLString getElementUri(const CElement* element) const;
    CEDLString getPageUri(uint32_t number) const;

    DIZ::IEDLClassFactory* const m_factory;
    const CXPSPart& m_sequence;
    const bool m_usePageLinksForOutlines;

    std::map<DIZ::DOMid, CElement> m_elements;
    std::set<CEDLString> m_usedNames;
    std::set<uint32_t> m_copiedPages; // These are their numbers.
    // Of these copied pages, only the names are known that their document lists as link targets.
    std::multimap<const CXPSFixedDocumentPart*, CKnownPage> m_unreadPages;
    shared_ptr<DIZ::IDOMCatalog> m_copiedCatalog; // All copied pages have the same.
    std::map<DIZ::DOMid, CKnownPage> m_pages;
    std::multimap<DIZ::DOMid, CMarker> m_markersByPage;
    std::map<const DIZ::IDOMTarget*, DIZ::DOMid> m_markersByTarget;

    // These belong to the page that is being written.
    shared_ptr<DIZ::IDOMCatalog> m_catalog;
    CPlace m_place;
    std::vector<DIZ::DOMid> m_linkTargets;
    CXPSFixedPagePart* m_part = nullptr;
};

} // namespace DrunVexa
