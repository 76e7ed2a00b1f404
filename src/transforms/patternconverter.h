// Replaces the patterns of PDF by the brushes of XPS.
#pragma once

#include "transforms/framework/transform.h"

namespace DrunVexa {

// Tiling patterns become visual brushes, axial and radial shadings become gradients. What has no equivalent stays:
// cells that overlap, radial shadings that don't start in a point, and the other kinds of shading.
class IPatternConverterTransform : public ITransform {
public:
    static shared_ptr<IPatternConverterTransform> create(const shared_ptr<IDrunVexa>& root,
                                                         const shared_ptr<IAbort>& abort = nullptr);

    // By default both kinds of shading are converted, with 255 gradient stops.
    virtual void setConvertAxialShadings(bool convert) = 0;
    virtual void setAxialShadingStops(uint32_t count) = 0;
    virtual void setConvertRadialShadings(bool convert) = 0;
    virtual void setRadialShadingStops(uint32_t count) = 0;
};

} // namespace DrunVexa
