// Turns the data of raster transfers into rows of pixels: it undoes the compression and merges planes.
#pragma once

#include "drunvexa/pcl5in/basics.h"

namespace DrunVexa::pcl5 {

// The values are those that the commands use. Adaptive data is a series of rows, each in one of the other four methods.
enum class eCompression : int32_t { unencoded = 0, runLength, packBits, deltaRow, adaptive = 5 };

// Data that is too short leaves zeros, or in a delta row what the row above had; what is too long is cut off.
class CRasterRowDecoder {
public:
    // A single plane carries whole pixels. Several carry a bit of each pixel: the lowest of an index first or, with
    // three bits for each pixel, the first component first.
    CRasterRowDecoder(uint32_t width, uint32_t planes, uint32_t bitsPerPixel);

    // Planes beyond the row's last are ignored. Returns false if the data end within a run, as only damaged ones do.
    bool addPlane(eCompression compression, ByteSpan data);
    bool hasPartialRow() const { return m_planesReceived > 0; }
    // Adds the missing planes as transfers without data.
    void addEmptyPlanes(eCompression compression);
    // Planes that never came count as zero.
    void finishRow();
    // Zeroes the row and the seed rows.
    void clear();

    // Returns the last finished row.
    ByteSpan getRow() const { return m_planes.size() == 1 ? m_planes[0].bytes : m_merged; }
    // Returns how many pixels of that row the data has reached; the others are zero. It is 0 for a row without data.
    uint32_t getDataWidth() const;

private:
    // What a plane held last is the seed for its next delta row.
    struct Plane {
        Bytes bytes;
        size_t extent = 0; // The bytes from here on are zero.
    };

    void mergePlane(size_t index);

    uint32_t m_width;
    uint32_t m_bitsPerPixel;
    std::vector<Plane> m_planes;
    size_t m_planesReceived = 0;
    bool m_repeatsRow = false; // All that came so far is a delta row without changes.
    Bytes m_merged;
};

} // namespace DrunVexa::pcl5
