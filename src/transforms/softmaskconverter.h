// Replaces soft masks by images, for outputs that have no masks made of content.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// The image is gray with alpha, and both hold the mask's value. It covers the area in which the mask can take effect.
class ISoftMaskConverterTransform : public ITransform {
public:
    static shared_ptr<ISoftMaskConverterTransform> create(const shared_ptr<IDrunVexa>& root,
                                                          const shared_ptr<IAbort>& abort = nullptr);

    // The default is 150 dots per inch. A mask that is one image keeps that image's pixels.
    virtual void setResolution(int32_t resolution) = 0;
};

} // namespace DrunVexa
