/*
 * Keeps the pixels of a device rectangle as rows of cells, and works out the shapes and bounds
 * that go with them. A row gets its own cells on the first write, through editRow; until then
 * getRow lends out one shared white row. Writes go through fillPiece, which keeps a cell to one
 * colour where it can, or editPixels, which gives it pixels of its own. Readers must test
 * cell.pixels first, since the colour of a cell with pixels may be out of date.
 */
#include "transforms/rop/buffer.h"

#include "controller/edlerror.h"

#include <cmath>
#include <cstring>

using namespace DIZ;

namespace DrunVexa {

namespace {

constexpr double farthestPixel = 1 << 29; // so that the distance of any two fits 32 bits
constexpr int32_t pixelsInStrip = 2 << 20;

} // namespace

void repeatPixel(const CRopBuffer::Pixel& color, uint32_t numComponents, int32_t count, uint8_t* to) {
    const size_t size = size_t(count) * numComponents;
    if (numComponents == 1 || (color[0] == color[1] && color[0] == color[2])) {
        std::memset(to, color[0], size);
        return;
    }
    std::memcpy(to, color.data(), std::min<size_t>(3, size));
    // The part already written is copied behind itself, so it doubles each round and always holds
    // whole pixels. For 5 pixels of 3 components, `done` runs 3, 6, 12, and the last copy is cut
    // to 3 bytes.
    for (size_t done = 3; done < size; done *= 2)
        std::memcpy(to + done, to, std::min(done, size - done));
}

CRopBuffer::CRopBuffer(const CDOMIntRect& area, uint32_t numComponents)
    : m_area(area), m_numComponents(numComponents), m_whiteRow(size_t(area.width + cellWidth - 1) / cellWidth),
      m_rows(size_t(area.height)) {
    if (numComponents != 1 && numComponents != 3)
        throwError(errGeneral, "Unexpected number of components in rop renderer");
    for (CCell& cell : m_whiteRow)
        cell.color = getWhite(m_numComponents);
}

const CRopBuffer::CCell* CRopBuffer::getRow(int32_t y) const {
    const std::vector<CCell>& row = m_rows[size_t(y - m_area.y)];
    return row.empty() ? m_whiteRow.data() : row.data();
}

// The pointer stays good while the buffer isn't replaced, as neither m_rows nor a filled row
// changes its size afterwards.
CRopBuffer::CCell* CRopBuffer::editRow(int32_t y) {
    std::vector<CCell>& row = m_rows[size_t(y - m_area.y)];
    if (row.empty()) {
        row.resize(m_whiteRow.size());
        for (CCell& cell : row)
            cell.color = getWhite(m_numComponents);
    }
    return row.data();
}

uint8_t* CRopBuffer::editPixels(CCell& cell, const CPiece& piece) const {
    // The new memory isn't initialised, and the caller may change just a part of it. So the old
    // colour of the cell is spread over it first.
    if (!cell.pixels) {
        const int32_t width = std::min(cellWidth, m_area.width);
        cell.pixels = std::make_unique_for_overwrite<uint8_t[]>(countBytes(width));
        repeatPixel(cell.color, m_numComponents, width, cell.pixels.get());
    }
    return &cell.pixels[countBytes(piece.offset)];
}

void CRopBuffer::fillPiece(CCell& cell, const CPiece& piece, const Pixel& color) const {
    const int32_t count = piece.x1 - piece.x0;
    // A piece covers its cell if it starts it and has 256 pixels or ends at the right edge of the
    // area. Then the pixels can go. A smaller piece in the colour that the cell already has needs
    // no memory.
    if (piece.offset == 0 && (count == cellWidth || piece.x1 == m_area.x + m_area.width)) {
        cell.pixels.reset();
        cell.color = color;
    } else if (cell.pixels || cell.color != color) {
        repeatPixel(color, m_numComponents, count, editPixels(cell, piece));
    }
}

std::optional<CRopBuffer::Pixel> CRopBuffer::findCommonColor(const uint8_t* pixels, int32_t count) const {
    // Comparing the pixels with themselves, moved on by one pixel, shows whether each equals the
    // next. A single pixel compares no bytes and passes; count must be at least 1, or the length
    // would wrap round.
    if (std::memcmp(pixels, pixels + m_numComponents, countBytes(count - 1)) != 0)
        return std::nullopt;
    Pixel color{};
    copyPixel(pixels, m_numComponents, color.data());
    return color;
}

void CRopBuffer::fill(const DrunShape& shape, const Pixel& color) {
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) { fillRun(y, x0, x1, color); });
}

void CRopBuffer::fillRun(int32_t y, int32_t x0, int32_t x1, const Pixel& color) {
    CCell* const row = editRow(y);
    forEachPiece(x0, x1, [&](const CPiece& piece) { fillPiece(row[piece.column], piece, color); });
}

void CRopBuffer::readRun(int32_t y, int32_t x0, int32_t x1, uint8_t* to) const {
    const CCell* const row = getRow(y);
    forEachPiece(x0, x1, [&](const CPiece& piece) {
        const CCell& cell = row[piece.column];
        uint8_t* const pixels = to + countBytes(piece.x0 - x0);
        if (cell.pixels)
            std::memcpy(pixels, &cell.pixels[countBytes(piece.offset)], countBytes(piece.x1 - piece.x0));
        else
            repeatPixel(cell.color, m_numComponents, piece.x1 - piece.x0, pixels);
    });
}

void CRopBuffer::writeRun(int32_t y, int32_t x0, int32_t x1, const uint8_t* from) {
    CCell* const row = editRow(y);
    forEachPiece(x0, x1, [&](const CPiece& piece) {
        CCell& cell = row[piece.column];
        const uint8_t* const pixels = from + countBytes(piece.x0 - x0);
        if (const std::optional<Pixel> color = findCommonColor(pixels, piece.x1 - piece.x0))
            fillPiece(cell, piece, *color);
        else
            std::memcpy(editPixels(cell, piece), pixels, countBytes(piece.x1 - piece.x0));
    });
}

std::optional<CRopBuffer::Pixel> CRopBuffer::findCommonColor(const DrunShape& shape) const {
    std::optional<Pixel> common;
    bool differs = false;
    forEachRun(shape, [&](int32_t y, int32_t x0, int32_t x1) {
        if (differs)
            return;
        forEachPiece(x0, x1, [&](const CPiece& piece) {
            const CCell& cell = getRow(y)[piece.column];
            const std::optional<Pixel> color =
                cell.pixels ? findCommonColor(&cell.pixels[countBytes(piece.offset)], piece.x1 - piece.x0) : cell.color;
            differs |= !color || (common && common != color);
            common = color;
        });
    });
    return differs ? std::nullopt : common;
}

DrunShapePtr CRopBuffer::findMarks() const {
    DrunShapeBuilder builder;
    std::vector<int32_t> spans;
    const auto addSpan = [&spans](int32_t x0, int32_t x1) {
        // The list holds pairs of start and end. A run that starts where the last one ended, as at
        // the edge of a cell, is joined to it: 200 to 256 and 256 to 300 become 200 to 300.
        if (!spans.empty() && spans.back() == x0)
            spans.back() = x1;
        else
            spans.insert(spans.end(), {x0, x1});
    };
    const Pixel white = getWhite(m_numComponents);
    for (int32_t y = m_area.y; y < m_area.y + m_area.height; ++y) {
        spans.clear();
        forEachPiece(m_area.x, m_area.x + m_area.width, [&](const CPiece& piece) {
            const CCell& cell = getRow(y)[piece.column];
            const auto isMarked = [&](int32_t x) {
                // The walk starts at the left edge of the area, so each piece starts its cell, and
                // x - piece.x0 counts from the first pixel of the cell.
                return std::memcmp(&cell.pixels[countBytes(x - piece.x0)], white.data(), m_numComponents) != 0;
            };
            if (cell.pixels)
                forEachRunWhere(piece.x0, piece.x1, isMarked, addSpan);
            else if (cell.color != white)
                addSpan(piece.x0, piece.x1);
        });
        builder.addBand(y, spans);
    }
    return builder.finish(m_area.y + m_area.height);
}

DrunShapePtr uniteBounds(const DrunShape& a, const DrunShape& b) {
    if (a.isEmpty() || b.isEmpty())
        return shapeOfRect(getBounds(a.isEmpty() ? b : a));
    return dizShapeFromRect(std::min(a.x0, b.x0), std::min(a.y0, b.y0), std::max(a.x1, b.x1), std::max(a.y1, b.y1));
}

uint64_t countPixels(const DrunShape& shape) {
    uint64_t count = 0;
    for (size_t band = 0; band + 1 < shape.bands.size(); ++band) {
        uint64_t inRow = 0;
        const std::span<const int32_t> xs = shape.spans(band);
        for (size_t i = 0; i + 1 < xs.size(); i += 2)
            inRow += uint64_t(xs[i + 1] - xs[i]);
        // The rows of a band share their spans. Spans 0 to 10 and 20 to 25 in a band from y 5 to 8
        // give 15 * 3 = 45. The last band only tells where the one before it ends.
        count += inRow * uint64_t(shape.bands[band + 1].y - shape.bands[band].y);
    }
    return count;
}

// A width of 2000 gives 1048 rows. A width of 0 counts as 1, and a very wide area still gets one
// row.
int32_t getStripHeight(int32_t width) { return std::max(1, pixelsInStrip / std::max(width, 1)); }

// Takes the errors of rounding out of a coordinate that is meant to be whole.
static double snapToInteger(double value) {
    const double whole = std::floor(value + 0.5);
    return std::abs(value - whole) < 1e-6 ? whole : value;
}

DrunShapePtr deviceBoundsOfRect(Rect rect, const Matrix& matrix) {
    transformRectBounds(matrix, rect);
    if (rect.isEmpty() || std::isnan(rect.x + rect.y + rect.width + rect.height))
        return dizShapeEmpty();
    // Converting a double that int32_t can't hold is undefined, so the limit comes before the
    // cast. Edges at 2.3 and 5.2 give 2 to 6, while a right edge at 10.0000001 gives 10 and adds
    // no pixel.
    const auto limit = [](double value) { return int32_t(std::clamp(value, -farthestPixel, farthestPixel)); };
    return dizShapeFromRect(limit(std::floor(snapToInteger(rect.x))), limit(std::floor(snapToInteger(rect.y))),
                            limit(std::ceil(snapToInteger(rect.x + rect.width))),
                            limit(std::ceil(snapToInteger(rect.y + rect.height))));
}

} // namespace DrunVexa
