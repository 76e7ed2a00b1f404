// Settles which layers of a page are seen: the others are taken out, and what is left belongs to none.
#pragma once

#include "transforms/transform.h"

namespace DIZ {
class IEDLClassFactory;
}

namespace DrunVexa {

class IOptionalContent;

class IOptionalContentFixerTransform : public ITransform {
public:
    static shared_ptr<IOptionalContentFixerTransform> create(DIZ::IEDLClassFactory* factory);

    // 0 view, 1 print, 2 export.
    virtual void setEvent(int32_t event) = 0;
    // Null: each piece of content decides as its document had it.
    virtual void setOptionalContent(const shared_ptr<IOptionalContent>& content) = 0;
};

} // namespace DrunVexa
