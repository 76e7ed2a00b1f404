// Patterns: their bitmaps, and how one of them lies on the page.
#pragma once

#include "drunvexa/pcl5in/device/color.h"

#include <memory>

namespace DrunVexa::pcl5 {

// A bitmap never changes once it is shared.
struct PatternBitmap {
    uint32_t getRowBytes() const { return (width * bitsPerPixel + 7) / 8; }
    uint8_t getPixel(uint32_t x, uint32_t y) const {
        const uint8_t* row = rows.data() + size_t(y) * getRowBytes();
        return bitsPerPixel == 8 ? row[x] : row[x / 8] >> (7 - x % 8) & 1;
    }

    uint32_t width = 0; // pixels, 1 to 65535
    uint32_t height = 0;
    uint32_t xResolution = 300;
    uint32_t yResolution = 300;
    uint32_t bitsPerPixel = 1; // Only colour bitmaps may have 8.
    bool colour = false;       // The pixels are palette indices. Otherwise a set bit is ink of the current colour.
    Bytes rows;
};
using PatternBitmapPtr = std::shared_ptr<const PatternBitmap>;

// The default definition paints solid in the current colour.
struct PatternDefinition {
    enum class eKind : uint8_t { solid, white, raster };

    static PatternDefinition white() { return {eKind::white}; }
    bool operator==(const PatternDefinition&) const = default;

    eKind kind = eKind::solid;
    // The rest describes raster patterns.
    PatternBitmapPtr bitmap = {};
    Pcl5ColorTable palette = {}; // A colour bitmap has this palette.
    int32_t quarterTurns = 0;    // The turns are counterclockwise on the sheet.
    Point origin = {};           // A tile has a corner here, in device space.
};

} // namespace DrunVexa::pcl5
