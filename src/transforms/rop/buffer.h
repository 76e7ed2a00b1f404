// The pixels that raster operations are computed on.
#pragma once

#include "common/support/drunshapes.h"
#include "dom/domtypes.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <vector>

namespace DrunVexa {

// Holds the pixels of a rectangle of the device, with 1 or 3 components of a byte each. All are white at first.
//
// Most of a page is paper or flat colour. So each row is cut into cells, and a cell whose pixels are all alike stores
// only their colour. Memory and time then grow with the detail on the page, not with its area.
//
// All coordinates are those of the device and must lie in the area. A run is the pixels of row y from x0 up to x1.
class CRopBuffer {
public:
    using Pixel = std::array<uint8_t, 3>; // A gray buffer has one component, and the others are 0.

    CRopBuffer(const DIZ::CDOMIntRect& area, uint32_t numComponents);

    const DIZ::CDOMIntRect& getArea() const { return m_area; }
    uint32_t getNumComponents() const { return m_numComponents; }
    size_t countBytes(int32_t pixels) const { return size_t(pixels) * m_numComponents; }
    static Pixel getWhite(uint32_t numComponents) {
        return numComponents == 1 ? Pixel{255, 0, 0} : Pixel{255, 255, 255};
    }

    void fill(const DIZ::DrunShape& shape, const Pixel& color);
    void fillRun(int32_t y, int32_t x0, int32_t x1, const Pixel& color);
    void readRun(int32_t y, int32_t x0, int32_t x1, uint8_t* to) const;
    void writeRun(int32_t y, int32_t x0, int32_t x1, const uint8_t* from);
    // Calls edit(pixels) with the pixels of the run, and keeps what it makes of them.
    template<class F> void editRun(int32_t y, int32_t x0, int32_t x1, F&& edit) {
        m_run.resize(std::max(m_run.size(), countBytes(x1 - x0)));
        readRun(y, x0, x1, m_run.data());
        edit(m_run.data());
        writeRun(y, x0, x1, m_run.data());
    }
    // Replaces each colour in the shape by another. It calls map(to, from, number of bytes) for whole pixels, and only
    // once for a cell of one colour.
    template<class F> void mapColors(const DIZ::DrunShape& shape, F&& map);

    // Returns the colour that all pixels of the shape have, or nothing if they differ.
    std::optional<Pixel> findCommonColor(const DIZ::DrunShape& shape) const;
    // Returns the shape of the pixels that aren't white.
    DIZ::DrunShapePtr findMarks() const;

private:
    static constexpr int32_t cellWidth = 256;

    struct CCell {
        std::unique_ptr<uint8_t[]> pixels; // It is null while all pixels have the colour.
        Pixel color;
    };
    // The part of a run that lies in one cell.
    struct CPiece {
        size_t column;  // This is the place of the cell in its row.
        int32_t offset; // This many pixels of the cell lie before the piece.
        int32_t x0, x1;
    };

    template<class F> void forEachPiece(int32_t x0, int32_t x1, F&& visit) const {
        while (x0 < x1) {
            const int32_t offset = (x0 - m_area.x) % cellWidth, end = std::min(x1, x0 - offset + cellWidth);
            visit(CPiece{size_t((x0 - m_area.x) / cellWidth), offset, x0, end});
            x0 = end;
        }
    }
    const CCell* getRow(int32_t y) const;
    CCell* editRow(int32_t y);
    uint8_t* editPixels(CCell& cell, const CPiece& piece) const;
    void fillPiece(CCell& cell, const CPiece& piece, const Pixel& color) const;
    std::optional<Pixel> findCommonColor(const uint8_t* pixels, int32_t count) const;

    DIZ::CDOMIntRect m_area;
    uint32_t m_numComponents;
    std::vector<CCell> m_whiteRow;          // This row stands for those that were never written.
    std::vector<std::vector<CCell>> m_rows; // A row is empty until it is written.
    std::vector<uint8_t> m_run;             // This is the scratch memory of editRun.
};

// Writes `count` pixels of one colour.
void repeatPixel(const CRopBuffer::Pixel& color, uint32_t numComponents, int32_t count, uint8_t* to);

inline void copyPixel(const uint8_t* from, uint32_t numComponents, uint8_t* to) {
    to[0] = from[0];
    if (numComponents == 3) {
        to[1] = from[1];
        to[2] = from[2];
    }
}

// Calls visit(y, x0, x1) for each run of the shape, from the top down.
template<class F> void forEachRun(const DIZ::DrunShape& shape, F&& visit) {
    for (size_t band = 0; band + 1 < shape.bands.size(); ++band) {
        const std::span<const int32_t> xs = shape.spans(band);
        for (int32_t y = shape.bands[band].y; y < shape.bands[band + 1].y; ++y)
            for (size_t i = 0; i + 1 < xs.size(); i += 2)
                visit(y, xs[i], xs[i + 1]);
    }
}

// Calls visit(x0, x1) for each run of the pixels between `first` and `end` for which isSet(x) holds.
template<class P, class F> void forEachRunWhere(int32_t first, int32_t end, P&& isSet, F&& visit) {
    for (int32_t x = first; x < end; ++x) {
        const int32_t start = x;
        while (x < end && isSet(x))
            ++x;
        if (x > start)
            visit(start, x);
    }
}

template<class F> void CRopBuffer::mapColors(const DIZ::DrunShape& shape, F&& map) {
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        CCell* const row = editRow(y);
        forEachPiece(x0, x1, [&](const CPiece& piece) {
            CCell& cell = row[piece.column];
            if (cell.pixels) {
                uint8_t mapped[3 * cellWidth];
                uint8_t* const pixels = editPixels(cell, piece);
                map(mapped, pixels, countBytes(piece.x1 - piece.x0));
                std::copy_n(mapped, countBytes(piece.x1 - piece.x0), pixels);
            } else {
                Pixel mapped{};
                map(mapped.data(), cell.color.data(), countBytes(1));
                fillPiece(cell, piece, mapped);
            }
        });
    });
}

inline DIZ::CDOMIntRect getBounds(const DIZ::DrunShape& shape) {
    return {shape.x0, shape.y0, shape.x1 - shape.x0, shape.y1 - shape.y0};
}

inline DIZ::DrunShapePtr shapeOfRect(const DIZ::CDOMIntRect& rect) {
    return DIZ::dizShapeFromRect(rect.x, rect.y, rect.x + rect.width, rect.y + rect.height);
}

// Returns how many pixels the shape has.
uint64_t countPixels(const DIZ::DrunShape& shape);

inline double countPixelsInBounds(const DIZ::DrunShape& shape) {
    return double(shape.x1 - shape.x0) * (shape.y1 - shape.y0);
}

// Returns the rectangle around both shapes.
DIZ::DrunShapePtr uniteBounds(const DIZ::DrunShape& a, const DIZ::DrunShape& b);

// Work that needs every pixel in memory is done in strips of this many rows, which take a few megabytes.
int32_t getStripHeight(int32_t width);

// Returns the whole pixels that a rectangle touches under a matrix; edges that are all but whole count as whole. The
// shape is empty for an empty rectangle, and for one whose coordinates aren't numbers.
DIZ::DrunShapePtr deviceBoundsOfRect(DIZ::Rect rect, const DIZ::Matrix& matrix);

} // namespace DrunVexa
