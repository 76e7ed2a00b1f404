// Makes one of a page's boxes the page.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The content moves with the box's corner to the origin, and so do the annotations. All boxes are cleared. Nodes other
// than pages pass unchanged.
class IPageCropperTransform : public ITransform {
public:
    enum eBoxType : int32_t { eCropBox = 0, eContentBox, eTrimBox, eBleedBox };

    static shared_ptr<IPageCropperTransform> create(const shared_ptr<IDrunVexa>& root,
                                                    const shared_ptr<IAbort>& abort = nullptr);

    // The crop box is the default, and is also used for pages that lack the chosen box. An unknown type throws
    // errUndefined.
    virtual void setCropBoxType(eBoxType type) = 0;
    // Says whether the content is clipped to the box. This is on by default.
    virtual void setClip(bool clip) = 0;
};

} // namespace DrunVexa
