// This turns PDF's destinations, actions and bookmarks into link targets of the page model.
#pragma once

#include "dom/documents/domtarget.h"
#include "drunvexa/pdfdoc/pdfobjectsource.h"

#include <functional>
#include <map>

namespace DIZ {
class IDOMCatalog;
class IDOMOutline;
class IDOMPageRectTarget;
class IDOMTarget;
} // namespace DIZ

namespace DrunVexa {

class IPDFObjectStore;

// This describes one way to fit a page into the window, such as /FitH. The four numbers are the positions of the edges
// in the destination array; 0 means that the edge is not given.
struct CDestinationFit {
    const char* name;
    DIZ::IDOMPageRectTarget::eFitType type;
    uint8_t left, top, right, bottom;

    // Returns how many numbers follow the name. The last one of /XYZ is the zoom.
    uint32_t countNumbers() const;
};
// Returns null for a type that PDF doesn't have.
const CDestinationFit* findDestinationFit(DIZ::IDOMPageRectTarget::eFitType type);
const CDestinationFit* findDestinationFit(std::string_view name);

// A chain of /Next actions is cut off at this length, because it may lead back to itself.
constexpr size_t longestActionChain = 1000;

// A malformed destination or action gives a null target, not an error.
class CTargetReader {
public:
    // The identity is that of the document's object stores; far references to pages must carry it.
    CTargetReader(DIZ::IEDLClassFactory* factory, const shared_ptr<DIZ::IDOMCatalog>& catalog,
                  const shared_ptr<IPdfObjectSource>& source, int64_t documentIdentity);
    virtual ~CTargetReader();

    // The destination is an explicit array or a name.
    shared_ptr<DIZ::IDOMTarget> createDestinationTarget(const shared_ptr<IPDFObject>& destination);
    // The entry is an action, or a reference to one. An action with a /Next chain gives an array of targets, without
    // the actions that have none, such as scripts.
    shared_ptr<DIZ::IDOMTarget> createActionTarget(const shared_ptr<IPDFObject>& entry);
    // Reads the value of a named destination, which is an array or a dictionary with an array under /D.
    shared_ptr<DIZ::IDOMPageRectTarget> unpackDestination(const shared_ptr<IPDFObject>& value);
    // Reads the tree of bookmarks. The result is null if the value is no dictionary. Actions of which the targets don't
    // say all are copied into stores of their own.
    using ActionCopier = std::function<shared_ptr<IPDFObjectStore>(const shared_ptr<IPDFDictionary>& action)>;
    shared_ptr<DIZ::IDOMOutline> unpackOutlines(const shared_ptr<IPDFObject>& value, const ActionCopier& copyAction);

    // The first map is keyed by the strings of the /Dests name tree, the second by the names of the catalogue's /Dests
    // dictionary.
    std::map<CEDLString, shared_ptr<DIZ::IDOMPageRectTarget>> namedTargets, catalogTargets;

protected:
    // The name is a string or a name object. It is looked up in the two maps.
    virtual shared_ptr<DIZ::IDOMTarget> findNamedTarget(const shared_ptr<IPDFObject>& name);
    // This ignores the action's /Next entry.
    virtual shared_ptr<DIZ::IDOMTarget> createSingleActionTarget(const shared_ptr<IPDFDictionary>& action);

private:
    // This maps a page's user space to units of 1/96 inch from the media box's top left corner.
    struct CPageSpace {
        bool valid = false;
        double left = 0, top = 0, scale = 1;
    };
    const CPageSpace& getPageSpace(const CPDFReference& page);
    DIZ::CEDLString completeURI(const DIZ::CEDLString& uri) const;
    DIZ::CEDLString getPlaceInFile(const shared_ptr<IPDFObject>& destination) const;
    DIZ::CEDLString getViewInFile(const IPDFArray& destination) const;

    DIZ::IEDLClassFactory* const m_factory;
    const shared_ptr<DIZ::IDOMCatalog> m_catalog;
    const shared_ptr<IPdfObjectSource> m_source;
    const int64_t m_documentIdentity;
    // The spaces are cached, because many destinations lie on one page.
    std::map<CPDFReference, CPageSpace> m_pageSpaces;
};

} // namespace DrunVexa
