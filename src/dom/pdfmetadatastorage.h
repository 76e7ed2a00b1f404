// The PDF document behind a page model, as the page model needs it.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

class CPDFMetadataStorage : public IEDLObject {
public:
    // The annotations that were read for a page. False for an unknown page; the manager may be null.
    virtual bool findAnnotationManager(const shared_ptr<DrunVexa::IPDFReference>& page,
                                       shared_ptr<IDOMPageAnnotationManager>& manager) = 0;
    // Puts the action into the document's catalogue; null removes it. False when it can't be written as PDF.
    virtual bool setOpenAction(const shared_ptr<IDOMTarget>& target) = 0;
};

} // namespace DIZ
