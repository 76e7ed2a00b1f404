// The two geometries without figure objects: a flat list of drawing elements, and a rectangle.
#pragma once

#include "dom/geometry/domgeometry.h"

#include <optional>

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

// A list of path elements in one block of memory, which takes 9 bytes for each while all coordinates fit into floats,
// as those that the engine reads do, and 17 otherwise. Copies share the block until one of them is changed.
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
    Point point(uint32_t index) const {
        if (m_block->isWide)
            return m_block->points<double>()[index];
        const PointTmpl<float>& point = m_block->points<float>()[index];
        return {point.x, point.y};
    }
    CDOMPointsListElement operator[](uint32_t index) const { return {kind(index), flag(index), point(index)}; }

    void append(eElementKind kind, bool flag, const Point& point) {
        prepare(size() + 1, point);
        put(m_block->count, point);
        m_block->kinds()[m_block->count++] = uint8_t(kind | flag << 7);
    }
    void append(const CDOMPointsListElement& element) { append(element.kind, element.flag, element.point); }
    void setPoint(uint32_t index, const Point& point) {
        prepare(size(), point);
        put(index, point);
    }
    void clear() {
        drop();
        m_block = nullptr;
    }
    bool contains(eElementKind kind) const;
    bool hasDoubles() const { return m_block && m_block->isWide; }
    // Reallocates the block to hold exactly this many elements, or the present number if that is larger.
    void reserve(uint32_t capacity) { reallocate(capacity, m_block && m_block->isWide); }

private:
    // The header is followed by all points, and then by one byte for each element, which holds its kind and, in the top
    // bit, its flag.
    struct Block {
        std::atomic<uint32_t> references;
        uint32_t count;
        uint32_t capacity;
        uint32_t isWide; // Whether the points are doubles.
        template<class T> PointTmpl<T>* points() { return reinterpret_cast<PointTmpl<T>*>(this + 1); }
        uint8_t* kinds() { return reinterpret_cast<uint8_t*>(this + 1) + capacity * pointSize(isWide); }
    };
    static size_t pointSize(bool isWide) { return isWide ? sizeof(Point) : sizeof(PointTmpl<float>); }
    static bool fitsFloats(const Point& point) { return float(point.x) == point.x && float(point.y) == point.y; }

    // Makes sure that the block isn't shared and has room for `count` elements, one of which has this point.
    void prepare(uint32_t count, const Point& point) {
        const bool widens = !(m_block && m_block->isWide) && !fitsFloats(point);
        if (!m_block || widens || count > m_block->capacity || m_block->references.load(std::memory_order_acquire) != 1)
            grow(count, widens);
    }
    void put(uint32_t index, const Point& point) {
        if (m_block->isWide)
            m_block->points<double>()[index] = point;
        else
            m_block->points<float>()[index] = {float(point.x), float(point.y)};
    }
    void grow(uint32_t count, bool widens);
    void reallocate(uint32_t capacity, bool isWide);
    // The kinds lie behind the room for points, so they move when that changes.
    void moveKinds(uint32_t from, uint32_t to);
    void drop();

    Block* m_block = nullptr;
};

// What the figures of a points list are made from.
struct CDOMPointsListContent {
    IEDLClassFactory* factory = nullptr; // The factory is required: it makes the figures.
    CDOMPointsList elements;
    bool dropEmptyFigures = false; // If true, a subpath without segments makes no figure.
};

struct CDOMPointsListPathGeometryData : CClassParams, CDOMPointsListContent {
    Matrix transform;
    eFillRule fillRule = eFillEvenOdd;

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

// Makes a geometry from the record. One of a few points takes little memory, as plots and maps have a million of them.
shared_ptr<IDOMPathGeometry> createPointsListGeometry(CDOMPointsListPathGeometryData& data);

// Gives the stroker, the scan converter and the renderer direct access to the elements. Returns none if the geometry
// isn't a points list.
std::optional<CDOMPointsListContent> getPointsList(const IDOMPathGeometry& geometry);

} // namespace DIZ
