// The screens that a render can be halftoned with.
#pragma once

#include <cstdint>
#include <vector>

namespace DrunVexa {

struct IHalftone {
    virtual ~IHalftone() = default;
};

// Round dots at 45 degrees, for gray targets.
struct CSpotHalftone : IHalftone {
    float frequency = 60; // lines per inch
    bool fullResolutionForImageFlattening = false;
};

// Round dots for RGB and CMYK targets.
struct CColorSpotHalftone : IHalftone {
    float frequency = 60;
    bool fullResolutionForImageFlattening = false;
    std::vector<float> angles; // in degrees, one for each process colorant
};

// A tile of at most 65,535 thresholds, row by row, for gray targets. A pixel is inked where its level is below its
// threshold.
struct CThresholdArrayHalftone : IHalftone {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> thresholds;
};

// The same with a tile for each process colorant.
struct CColorThresholdArrayHalftone : IHalftone {
    uint32_t width = 0, height = 0;
    std::vector<std::vector<uint8_t>> thresholds;
};

// No screen: one threshold for all pixels of a gray target.
struct CThresholdHalftone : IHalftone {
    uint8_t threshold = 128;
};

// Error diffusion; by default with Floyd and Steinberg's weights.
struct CEDSHalftone : IHalftone {
    uint8_t dropSizes = 1; // up to 8; with more than one a pixel has 4 bits
    uint8_t weightRows = 2;
    uint8_t weightColumns = 3;
    uint8_t pixelColumn = 1; // the place of the pixel in the first row of weights
    int32_t denominator = 16;
    uint8_t weights[20] = {0, 0, 7, 0, 0, 3, 5, 1}; // four rows of five
    bool serpentine = true;
    float perturbation = 0;
};

} // namespace DrunVexa
