// The two geometries without figure objects: a flat list of drawing elements, and a rectangle.
#pragma once

#include "dom/geometry/domgeometry.h"

namespace DIZ {

enum eElementKind : uint8_t {
    eMoveTo = 0,
    // If its flag is set, it closes the figure; otherwise it draws an unstroked line to its start.
    eClosePath = 1,
    eLineTo = 2,
    eCurveTo = 3, // A curve takes three elements: two control points and the end.
    eQuadTo = 4,  // A quadratic curve takes two elements: the control point and the end.
    // An arc takes three elements: (x radius, y radius), (rotation in degrees, arc flags) and the end.
    eArcTo = 5,
    eEndPath = 6,
};

// These flags are stored in the y coordinate of an arc's second element.
constexpr int arcClockwise = 1, arcLarge = 2;

struct CDOMPointsListElement {
    eElementKind kind = eEndPath;
    bool flag = true; // For lines, curves and arcs, the flag tells whether they are stroked.
    Point point;
};

// A list of path elements in one block of memory, which takes 17 bytes for each. Copies share the block until one of
// them is changed.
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
        Point copy = point; // The point may lie in the block that is about to move.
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
    // Reallocates the block to hold exactly this many elements, or the present number if that is larger.
    void reserve(uint32_t capacity);

private:
    // The header is followed by all points, and then by one byte for each element, which holds its kind and, in the top
    // bit, its flag.
    struct Block {
        std::atomic<uint32_t> references;
        uint32_t count;
        uint32_t capacity;
        uint32_t unused;
        Point* points() { return reinterpret_cast<Point*>(this + 1); }
        uint8_t* kinds() { return reinterpret_cast<uint8_t*>(points() + capacity); }
    };

    // Makes sure that the block isn't shared and has room for `count` elements.
    void prepare(uint32_t count) {
        if (!m_block || count > m_block->capacity || m_block->references.load(std::memory_order_acquire) != 1)
            reserve(count <= size() + 1 && count > 4 ? count + count / 2 : count);
    }
    // The kinds lie behind the room for points, so they move when that changes.
    void moveKinds(uint32_t from, uint32_t to);
    void drop();

    Block* m_block = nullptr;
};

struct CDOMPointsListPathGeometryData : CClassParams {
    Matrix transform;
    IEDLClassFactory* factory = nullptr; // The factory is required: it makes the figures.
    CDOMPointsList elements;
    eFillRule fillRule = eFillEvenOdd;
    bool dropEmptyFigures = false; // If true, a subpath without segments makes no figure.

    // Fills an arc from the three elements at the index, and returns false when they don't make one.
    static bool initArcSegment(uint32_t index, const CDOMPointsList& elements, IDOMArcSegment& arc, bool stroked);
};

struct CDOMRectPathGeometryData : CClassParams {
    IEDLClassFactory* factory = nullptr; // The factory is required: it makes the figure.
    Matrix transform;
    Point corner;
    Point opposite;
    eFillRule fillRule = eFillNonZero;
    bool firstEdgeHorizontal = false;
    bool closed = false;
};

// Returns the same path with its arcs, its quadratic curves or both replaced by lines and cubic curves. If nothing
// needs replacing, the result shares the list. Throws errBadPath for a malformed list.
CDOMPointsList simplifyPointsList(const CDOMPointsList& elements, bool arcs, bool quadratics);

// Returns any geometry as moves, lines, cubic curves and closes, without applying its transform. Drawing that continues
// after a close starts where the closed figure did. With filledOnly, figures that aren't filled are left out. Throws
// errBadPath for a malformed geometry.
CDOMPointsList getSimpleElements(const IDOMPathGeometry& geometry, bool filledOnly);

// Gives the stroker, the scan converter and the renderer direct access to the elements. Returns null if the geometry
// isn't a points list. The elements don't change until the geometry is initialised again.
const CDOMPointsListPathGeometryData* getPointsList(const IDOMPathGeometry& geometry);

} // namespace DIZ
