// Destinations and actions of PDF as link targets of the page model.
#pragma once

#include "drunvexa/pdfdoc/pdfobjectsource.h"

#include <map>

namespace DIZ {
class IDOMCatalog;
class IDOMOutline;
class IDOMPageRectTarget;
class IDOMTarget;
} // namespace DIZ

namespace DrunVexa {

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
    shared_ptr<DIZ::IDOMTarget> createSingleActionTarget(const IPDFDictionary& action);

    DIZ::IEDLClassFactory* const m_factory;
    const shared_ptr<DIZ::IDOMCatalog> m_catalog;
    const shared_ptr<IPdfObjectSource> m_source;
    const int64_t m_documentIdentity;
    std::map<CPDFReference, CPageSpace> m_pageSpaces; // many destinations lie on one page
};

} // namespace DrunVexa
