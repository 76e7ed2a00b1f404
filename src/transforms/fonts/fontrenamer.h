// Gives every OpenType font a name that no other has.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The name is the font's own behind six random capitals and a plus sign, as subsets have them.
class IFontRenamerTransform : public ITransform {
public:
    static shared_ptr<IFontRenamerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                    const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
