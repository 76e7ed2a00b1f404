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
    // Null: each piece of content decides as its document had it.
    virtual void setOptionalContent(const shared_ptr<IOptionalContent>& content) = 0;
    // An image with alternates stays if it is visible, else the first visible alternate takes its place; no alternates
    // remain. Off at first.
    virtual void setResolveAlternateImages(bool resolve) = 0;
};

} // namespace DrunVexa
