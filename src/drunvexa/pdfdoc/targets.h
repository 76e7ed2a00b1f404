// Destinations and actions of PDF as link targets of the page model.
#pragma once

#include "dom/documents/domtarget.h"
#include "drunvexa/pdfdoc/pdfobjectsource.h"

#include <map>

namespace DIZ {
class IDOMCatalog;
class IDOMOutline;
class IDOMPageRectTarget;
class IDOMTarget;
} // namespace DIZ

namespace DrunVexa {

// A way to fit a page into the window, with the places of its edges in a destination's array; 0: not used.
struct CDestinationFit {
    const char* name;
    DIZ::IDOMPageRectTarget::eFitType type;
    uint8_t left, top, right, bottom;
};
const CDestinationFit* findDestinationFit(DIZ::IDOMPageRectTarget::eFitType type); // or null

// A chain of actions that comes back to itself ends here.
constexpr size_t longestActionChain = 1000;

// Whatever is malformed gives no target.
class CTargetReader {
public:
    // Identity: of the document's object stores.
    CTargetReader(DIZ::IEDLClassFactory* factory, const shared_ptr<DIZ::IDOMCatalog>& catalog,
                  const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity);
    ~CTargetReader();

    // An explicit destination, or the name of one of the targets below.
    shared_ptr<DIZ::IDOMTarget> createDestinationTarget(const shared_ptr<IPDFObject>& destination);
    // Chained actions give an array.
    shared_ptr<DIZ::IDOMTarget> createActionTarget(const shared_ptr<IPDFDictionary>& action);
    shared_ptr<DIZ::IDOMTarget> createSingleActionTarget(const IPDFDictionary& action); // whatever follows it
    // What a named destination stands for: an array, or a dictionary with one.
    shared_ptr<DIZ::IDOMPageRectTarget> unpackDestination(const shared_ptr<IPDFObject>& value);
    // Null when the value is no dictionary.
    shared_ptr<DIZ::IDOMOutline> unpackOutlines(const shared_ptr<IPDFObject>& value);

    // By the strings of the name tree, and by the names of the catalogue's dictionary.
    std::map<CEDLString, shared_ptr<DIZ::IDOMPageRectTarget>> namedTargets, catalogTargets;

private:
    // Maps points of the page's space to 1/96 inch from the media box's top left corner.
    struct CPageSpace {
        bool valid = false;
        double left = 0, top = 0, scale = 1;
    };
    const CPageSpace& getPageSpace(const CPDFReference& page);

    DIZ::IEDLClassFactory* const m_factory;
    const shared_ptr<DIZ::IDOMCatalog> m_catalog;
    const shared_ptr<IPdfObjectSource> m_source;
    const int64_t m_documentIdentity;
    std::map<CPDFReference, CPageSpace> m_pageSpaces; // many destinations lie on one page
};

} // namespace DrunVexa
