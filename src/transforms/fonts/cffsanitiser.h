// Replaces CFF fonts that have a matrix of their own, or a senseless box, by plain ones.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The runs take over the matrix. Visible text in a font whose matrix turns or mirrors becomes a path.
class ICFFSanitizerTransform : public ITransform {
public:
    static shared_ptr<ICFFSanitizerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                     const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
