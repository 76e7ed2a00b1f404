// Replaces text in Type 3 fonts by the content of its glyphs.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// A run becomes a group with its transform, clip and transparency, which holds a group for each glyph.
class IType3UnpackerTransform : public ITransform {
public:
    static shared_ptr<IType3UnpackerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                      const shared_ptr<IAbort>& abort = nullptr);
};

} // namespace DrunVexa
