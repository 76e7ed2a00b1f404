// Moves the baseline of every run into its transform, so that its OriginY is 0.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Nothing moves on the page.
class IGlyphOriginZeroerTransform : public ITransform {
public:
    static shared_ptr<IGlyphOriginZeroerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                          const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
