// Joins images that were cut into strips or tiles.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Siblings join when they follow each other, show a whole image each and nothing else, share a colour space and a grid
// of pixels, and touch. Pictures that lie side by side without being parts of one stay apart. The samples keep their
// depth, and JPEG data stay as they are if they were cut between blocks.
class IImageMergerTransform : public ITransform {
public:
    static shared_ptr<IImageMergerTransform> create(const shared_ptr<IDrunVexa>& root,
                                                    const shared_ptr<IAbort>& abort = nullptr);

    // Allows the result to have a mask channel, so that stencils, masked images and pieces that leave gaps join,
    // too. This is on by default.
    virtual void setMaskedMerge(bool masked) = 0;
};

} // namespace DrunVexa
