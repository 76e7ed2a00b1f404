// Gives every OpenType font a name that no other has.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The new name is six random capitals, a plus sign and the font's own name, as is usual for subsets.
class IFontRenamerTransform : public ITransform {
public:
    static shared_ptr<IFontRenamerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                    const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
