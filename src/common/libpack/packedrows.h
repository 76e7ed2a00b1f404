// Rows that are compressed apart from their file, so that the bands of one image can be compressed on several threads.
// The file's writer then only puts the pieces in their order.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace DIZ {

// These are samples of 8 bits, in planes of equal size that follow each other.
struct CPlanarRows {
    const uint8_t* samples = nullptr;
    uint32_t width = 0, rows = 0, planes = 0;

    size_t getRowBytes() const { return size_t(width) * planes; }
    // Puts a row's samples together as pixels.
    void interleave(uint32_t row, uint8_t* pixels) const;
};

struct CPackedRows {
    uint32_t rows = 0;
    std::vector<uint8_t> bytes;

    // For PNG, these are the Adler-32 checksum and the length of the data before it was deflated.
    uint32_t checksum = 1;
    uint64_t plainLength = 0;
    // For TIFF, these tell where each strip ends in the bytes. All strips of a file but the last have the same height.
    uint32_t rowsPerStrip = 0;
    std::vector<size_t> stripEnds;
};

// Gives the pixels uncompressed, row after row.
CPackedRows packRowsPlainly(const CPlanarRows& rows);
// Gives filtered rows as deflate blocks that end at a byte boundary. None is marked as the last block of its stream.
CPackedRows packRowsForPNG(const CPlanarRows& rows);
// Gives strips that are compressed by LZW. Runs of the byte `paper` are compressed fastest.
CPackedRows packRowsForTIFF(const CPlanarRows& rows, uint32_t rowsPerStrip, uint8_t paper);

// This class makes one zlib stream of pieces from packRowsForPNG: write the head, the pieces' bytes and the tail.
class CZlibJoiner {
public:
    static constexpr uint8_t head[] = {0x78, 0x5e};
    void add(const CPackedRows& piece);
    std::vector<uint8_t> getTail() const;

private:
    uint32_t m_checksum = 1;
};

// The writers of PNG files, and of TIFF files with LZW, take these pieces in place of single rows.
class IPackedRowsWriter {
public:
    virtual void writePackedRows(const CPackedRows& piece) = 0;

protected:
    ~IPackedRowsWriter() = default;
};

} // namespace DIZ
