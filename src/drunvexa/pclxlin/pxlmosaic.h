// A picture that grows out of small rectangles, each in a single colour.
#pragma once

#include "drunvexa/idrunvexa.h"

#include "controller/values/geometry.h"

#include <array>
#include <memory>
#include <unordered_map>

namespace DIZ {
class IDOMPathNode;
}

namespace DrunVexa {

// Some drivers send a gradient or a photograph as millions of rectangles, a unit or two high and each as long as its
// colour lasts. As marks of their own they would take gigabytes; here each unit is a pixel.
class CPxlMosaic {
public:
    struct CTile {
        int32_t left, top, right, bottom; // The sides are in user units.
        std::array<uint8_t, 3> rgb;
    };

    bool isEmpty() const { return m_tileCount == 0; }
    // Covers what lies under the tile. Returns false, and changes nothing, if the picture would be too large or mostly
    // empty.
    bool add(const CTile& tile);
    // Returns the picture with the given render transform, and starts a new one.
    shared_ptr<DIZ::IDOMPathNode> finish(IDrunVexa& root, const DIZ::Matrix& transform);

private:
    static constexpr int32_t blockSide = 64; // pixels
    struct CBlock {
        std::array<std::array<uint8_t, 3>, blockSide * blockSide> pixels;
        std::array<uint8_t, blockSide * blockSide> mask;
    };
    CBlock& getBlock(int32_t column, int32_t row);

    std::unordered_map<int64_t, std::unique_ptr<CBlock>> m_blocks; // The keys are made of a block's column and row.
    int64_t m_tileCount = 0;
    int64_t m_coveredPixels = 0;                              // Where tiles overlap, their pixels count again.
    int32_t m_left = 0, m_top = 0, m_right = 0, m_bottom = 0; // These are the sides of all tiles together.
    bool m_isGray = true;
};

} // namespace DrunVexa
