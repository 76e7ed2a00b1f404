// Splits CID-keyed CFF fonts into one font for each Font DICT.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// A run becomes a group of runs, each in the font of its glyphs. Glyphs keep their numbers.
class ICFFCIDSplitterTransform : public ITransform {
public:
    static shared_ptr<ICFFCIDSplitterTransform> create(const shared_ptr<IDrunVexa>& root,
                                                       const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
