// Settles which layers of a page are seen: the others are taken out, and what is left belongs to none.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

class IOptionalContent;

class IOptionalContentFixerTransform : public ITransform {
public:
    enum eEvent : int32_t { eView = 0, ePrint, eExport };

    static shared_ptr<IOptionalContentFixerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                             const shared_ptr<IAbort>& abort = nullptr);

    // Says what the page is prepared for, since a layer may show only on screen or only in print. The default is eView.
    virtual void setEvent(eEvent event) = 0;
    // Sets the layer configuration to go by. With null, each piece of content is shown or hidden as in its own
    // document.
    virtual void setOptionalContent(const shared_ptr<IOptionalContent>& content) = 0;
    // With this on, an image with alternates stays if it is visible, and otherwise the first alternate in a visible
    // layer takes its place; no alternates remain. It is off by default.
    virtual void setResolveAlternateImages(bool resolve) = 0;
    // With this on, only layers that the configuration's document lacks are settled, and the others stay. It is off by
    // default.
    virtual void setOnlyForeign(bool only) = 0;
    // With this on, the layers whose content is taken out are reported as losses. It is off by default.
    virtual void setTellsLosses(bool tells) = 0;
};

} // namespace DrunVexa
