// A render can be halftoned with these screens.
#pragma once

#include <cstdint>
#include <vector>

namespace DrunVexa {

struct IHalftone {
    virtual ~IHalftone() = default;
};

// This screen has round dots at 45 degrees, and serves gray targets.
struct CSpotHalftone : IHalftone {
    float frequency = 60; // It is in lines per inch.
    bool fullResolutionForImageFlattening = false;
};

// This screen has round dots, and serves RGB and CMYK targets.
struct CColorSpotHalftone : IHalftone {
    float frequency = 60;
    bool fullResolutionForImageFlattening = false;
    std::vector<float> angles; // Each process colorant has one, in degrees.
};

// This screen is a tile of at most 65,535 thresholds, row by row, and serves gray targets. A pixel is inked where its
// level is below its threshold.
struct CThresholdArrayHalftone : IHalftone {
    uint32_t width = 0, height = 0;
    std::vector<uint8_t> thresholds;
};

// This screen has such a tile for each process colorant.
struct CColorThresholdArrayHalftone : IHalftone {
    uint32_t width = 0, height = 0;
    std::vector<std::vector<uint8_t>> thresholds;
};

// This makes no dots: one threshold serves all pixels of a gray target.
struct CThresholdHalftone : IHalftone {
    uint8_t threshold = 128;
};

// Error diffusion passes each pixel's rounding error on to its neighbours. The default weights are Floyd and
// Steinberg's.
struct CEDSHalftone : IHalftone {
    uint8_t dropSizes = 1; // There are at most 8. With more than one, a pixel has 4 bits.
    uint8_t weightRows = 2;
    uint8_t weightColumns = 3;
    uint8_t pixelColumn = 1; // This is the pixel's own place in the first row of weights.
    int32_t denominator = 16;
    uint8_t weights[20] = {0, 0, 7, 0, 0, 3, 5, 1}; // They lie in four rows of five.
    bool serpentine = true;
    float perturbation = 0;
};

} // namespace DrunVexa
