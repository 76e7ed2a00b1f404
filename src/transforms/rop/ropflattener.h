// Replaces the ROP groups of a page by content that can be drawn and written.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Works on fixed pages, one at a time; other nodes pass unchanged. A result has the shape of its source, and the
// property "RopResult".
class IRopFlattenerTransform : public ITransform {
public:
    static shared_ptr<IRopFlattenerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                     const shared_ptr<IAbort>& abort = nullptr);

    // Of the pixels that operations are computed on: 600 dots per inch at first, never 0.
    virtual void setResolution(uint32_t resolution) = 0;
};

} // namespace DrunVexa
