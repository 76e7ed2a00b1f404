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

    // Sets the dots per inch of the pixels that operations are computed on. It is 600 at first; 0 throws
    // errBadArguments. For a page whose operations spread over more than 140 million pixels it is halved until they
    // don't.
    virtual void setResolution(uint32_t resolution) = 0;
};

} // namespace DrunVexa
