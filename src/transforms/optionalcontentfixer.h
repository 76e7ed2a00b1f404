// Settles which layers of a page are seen: the others are taken out, and what is left belongs to none.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

class IOptionalContent;

class IOptionalContentFixerTransform : public ITransform {
public:
    static shared_ptr<IOptionalContentFixerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                             const shared_ptr<IAbort>& abort = nullptr);

    // 0 view, 1 print, 2 export.
    virtual void setEvent(int32_t event) = 0;
    // Null: each piece of content decides as its document had it.
    virtual void setOptionalContent(const shared_ptr<IOptionalContent>& content) = 0;
    // An image with alternates stays if it is visible, else the first visible alternate takes its place; no alternates
    // remain. Off at first.
    virtual void setResolveAlternateImages(bool resolve) = 0;
};

} // namespace DrunVexa
