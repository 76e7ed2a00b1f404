// Annotations: so far what a page needs of them.
#pragma once

#include "dom/domcollection.h"

namespace DIZ {

// A page's annotations in their order, kept in step with its PDF document when there is one.
class IDOMPageAnnotationManager : public IEDLObject {
public:
    virtual shared_ptr<IInputEnumRC<shared_ptr<IDOMAnnotation>>> getAnnotations() = 0;
    virtual uint32_t getAnnotationCount() const = 0;
    // The PDF document; null without one. Not kept alive.
    virtual CPDFMetadataStorage* getObjectStore() const = 0;
};

} // namespace DIZ
