// The two geometries without figure objects: a flat list of drawing elements, and a rectangle.
#pragma once

#include "dom/geometry/domgeometry.h"

namespace DIZ {

enum eElementKind : uint8_t {
    eMoveTo = 0,
    eClosePath = 1, // flag: close the figure, else draw an unstroked line to its start
    eLineTo = 2,
    eCurveTo = 3, // three elements in a row: two control points, the end
    eQuadTo = 4,  // two: control point, end
    eArcTo = 5,   // three: (x radius, y radius); (rotation in degrees, arcFlags); end
    eEndPath = 6,
};

// In the y of an arc's second element.
constexpr int arcClockwise = 1, arcLarge = 2;

struct CDOMPointsListElement {
    eElementKind kind = eEndPath;
    bool flag = true; // stroked, for what draws
    Point point;
};

// A path of a million segments is one block of 17 bytes for each. Copies share it until one of them changes.
class CDOMPointsList {
public:
    CDOMPointsList() = default;
    CDOMPointsList(const CDOMPointsList& other) : m_block(other.m_block) {
        if (m_block)
            m_block->references.fetch_add(1, std::memory_order_relaxed);
    }
    CDOMPointsList(CDOMPointsList&& other) noexcept : m_block(std::exchange(other.m_block, nullptr)) {}
    CDOMPointsList& operator=(CDOMPointsList other) noexcept {
        std::swap(m_block, other.m_block);
        return *this;
    }
    ~CDOMPointsList() { drop(); }

    uint32_t size() const { return m_block ? m_block->count : 0; }
    bool empty() const { return size() == 0; }

    // The index must be below the size.
    eElementKind kind(uint32_t index) const { return eElementKind(m_block->kinds()[index] & 0x7f); }
    bool flag(uint32_t index) const { return m_block->kinds()[index] >> 7; }
    const Point& point(uint32_t index) const { return m_block->points()[index]; }
    CDOMPointsListElement operator[](uint32_t index) const { return {kind(index), flag(index), point(index)}; }

    void append(eElementKind kind, bool flag, const Point& point) {
        Point copy = point; // it may lie in the block that moves
        prepare(size() + 1);
        m_block->points()[m_block->count] = copy;
        m_block->kinds()[m_block->count++] = uint8_t(kind | flag << 7);
    }
    void append(const CDOMPointsListElement& element) { append(element.kind, element.flag, element.point); }
    void setPoint(uint32_t index, const Point& point) {
        Point copy = point;
        prepare(size());
        m_block->points()[index] = copy;
    }
    void clear() {
        drop();
        m_block = nullptr;
    }
    bool contains(eElementKind kind) const;
    // Room for exactly this many elements in all.
    void reserve(uint32_t capacity);

private:
    // Points first, then a byte for each element: its kind and, in the top bit, its flag.
    struct Block {
        std::atomic<uint32_t> references;
        uint32_t count;
        uint32_t capacity;
        uint32_t unused;
        Point* points() { return reinterpret_cast<Point*>(this + 1); }
        uint8_t* kinds() { return reinterpret_cast<uint8_t*>(points() + capacity); }
    };

    // Makes the block this list's own, with room for count elements.
    void prepare(uint32_t count) {
        if (!m_block || count > m_block->capacity || m_block->references.load(std::memory_order_acquire) != 1)
            reserve(count <= size() + 1 && count > 4 ? count + count / 2 : count);
    }
    void drop();

    Block* m_block = nullptr;
};

struct CDOMPointsListPathGeometryData : CClassParams {
    Matrix transform;
    IEDLClassFactory* factory = nullptr; // required; makes the figures
    CDOMPointsList elements;
    eFillRule fillRule = eFillEvenOdd;
    bool dropEmptyFigures = false; // subpaths without segments make no figure
};

struct CDOMRectPathGeometryData : CClassParams {
    IEDLClassFactory* factory = nullptr; // required; makes the figure
    Matrix transform;
    Point corner;
    Point opposite;
    eFillRule fillRule = eFillNonZero;
    bool firstEdgeHorizontal = false;
    bool closed = false;
};

// The same path without arcs or quadratic curves; a list that has none is shared. Throws errBadPath for a list that
// makes no path.
CDOMPointsList simplifyPointsList(const CDOMPointsList& elements, bool arcs, bool quadratics);

// Any geometry as moves, lines, cubic curves and closes, without its transform. Drawing that goes on after a close
// starts where the closed figure did. filledOnly leaves out figures that aren't filled. Throws errBadPath.
CDOMPointsList getSimpleElements(const IDOMPathGeometry& geometry, bool filledOnly);

// How stroker, scan converter and drawing code reach the elements: null when the geometry isn't a points list.
// The geometry keeps them as they are until it is initialised again.
const CDOMPointsListPathGeometryData* getPointsList(const IDOMPathGeometry& geometry);

} // namespace DIZ
