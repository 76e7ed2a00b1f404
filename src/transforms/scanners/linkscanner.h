// Finds the links that nodes carry, and where the nodes lie that links may lead to.
#pragma once

#include "transforms/framework/transform.h"

#include "controller/text/edlstring.h"

#include <map>
#include <vector>

namespace DrunVexa {

// The scanner changes nothing. It must be shown the pages of one document in their order, by one thread at a time.
// Areas are in the page's space. The content of brushes isn't scanned.
class ILinkScannerTransform : public ITransform {
public:
    struct CLinkInfo {
        enum eType : int32_t { eInternal = 0, ePage, eExternal };

        eType type = eExternal;
        DIZ::Rect bounds = DIZ::emptyRect;
        // An internal link leads to the target with this key, and a link to a page to the page with this identifier.
        // With 0, only the page's number counts.
        DIZ::DOMid internalTarget = 0;
        int32_t pageIndex = 0; // A link to a page has the page's number here, counted from 1.
        DIZ::CEDLString uri;
        bool isMap = false;
        size_t linksInside = 0; // This many links before this one in the list are those of its own content.
    };
    struct CTargetInfo {
        int32_t pageIndex = 0; // Pages are counted from 0.
        DIZ::Rect bounds = DIZ::emptyRect;
    };
    using Links = std::vector<std::vector<CLinkInfo>>; // There is one list for each page.
    using Targets = std::map<DIZ::DOMid, CTargetInfo>; // The keys are the nodes' user data.

    static shared_ptr<ILinkScannerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                    const shared_ptr<IAbort>& abort = nullptr);

    // Counts a page that isn't scanned.
    virtual void skipPage() = 0;
    virtual Targets getTargets() const = 0;
    virtual Links getLinks() const = 0;
};

} // namespace DrunVexa
