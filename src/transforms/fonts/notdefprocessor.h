// Keeps text from showing glyph 0, which the PDF standards forbid.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// A run that shows glyph 0 gets a font with a copy of that glyph at another index, and shows the copy.
class CNotdefProcessor : public ITransform {
public:
    static shared_ptr<CNotdefProcessor> create(const shared_ptr<IDrunVexa>& root,
                                               const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
