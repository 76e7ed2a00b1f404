/*
 * Stores path outlines in little memory and turns them into figures, bounds or simpler outlines on
 * demand. A points list is a reference-counted block of points and kind bytes, which copies share.
 * createPointsListGeometry first tries to pack a short outline right behind its object, and
 * otherwise has the factory make a geometry that holds the list itself; both share a base class
 * that works on the unpacked elements. Rectangles have a class of their own, which keeps two
 * opposite corners. The elements are fixed once a geometry is made, while its transform and fill
 * rule may change. getSimpleElements brings any geometry, compact or not, to lines and cubic
 * curves.
 */
#include "dom/geometry/domcompactgeometry.h"

#include "dom/domclone.h"
#include "dom/geometry/domgeometryimpl.h"
#include "dom/domhashing.h"
#include "dom/domregister.h"
#include "dom/sharedvalue.h"

#include "common/support/curves.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/hostservices.h"
#include "platform/packedpoints.h"
#include "platform/workbudget.h"

namespace DIZ {

// ---- The list

void CDOMPointsList::grow(uint32_t count, bool widens) {
    // Adding one element to a list of four or more makes room for half as many again, so that
    // repeated appending stays cheap: the fifth element gives a capacity of 5 + 2 = 7. Larger
    // jumps and very short lists get just what they ask for.
    uint32_t capacity = count <= size() + 1 && count > 4 ? count + count / 2 : count;
    if (m_block && count <= m_block->capacity && widens) // Somebody reserved it.
        capacity = m_block->capacity;
    // A list that has become wide stays wide.
    reallocate(capacity, widens || (m_block && m_block->isWide));
}

// Gives the list a block of the wanted capacity and width. A block that nobody shares and that
// keeps its width is resized in place; otherwise the elements are copied to a new block, and other
// owners keep the old one.
void CDOMPointsList::reallocate(uint32_t capacity, bool isWide) {
    uint32_t count = size();
    // The capacity can't fall below the number of elements, so shrinking loses none.
    capacity = std::max(capacity, count);
    const size_t elementSize = pointSize(isWide) + 1;
    // Checked by division before the product is formed. The whole block, header included, must
    // have a size that fits into 32 bits.
    if (capacity > (UINT32_MAX - sizeof(Block)) / elementSize)
        throwError(errOutOfMemory);
    const size_t bytes = sizeof(Block) + capacity * elementSize;
    // With more than one reference, resizing would pull the block away from the other owners. The
    // acquire pairs with the release in drop, so that what former owners did with the block is
    // finished before it moves.
    if (m_block && isWide == bool(m_block->isWide) && m_block->references.load(std::memory_order_acquire) == 1) {
        // The system can move a large block without copying it, so that a very long list is never in memory twice.
        const uint32_t old = m_block->capacity;
        // The kinds lie behind room for as many points as the capacity says, so their place
        // depends on it. When the block shrinks they must move forward before its end is cut off.
        if (capacity < old)
            moveKinds(old, capacity);
        void* const moved = std::realloc(static_cast<void*>(m_block), bytes);
        // If shrinking fails, the old block is still valid and already arranged for the smaller
        // capacity, so the list just goes on with it. A failure to grow is an error, and the list
        // is then unchanged.
        if (!moved && capacity > old)
            throwError(errOutOfMemory);
        if (moved)
            m_block = static_cast<Block*>(moved);
        // When the block grows, the kinds can move back only now that the new room exists.
        if (capacity > old)
            moveKinds(old, capacity);
        return;
    }
    // The new block belongs to a list from the start, and is not handed to this one until it is
    // complete.
    CDOMPointsList copy;
    copy.m_block = static_cast<Block*>(std::malloc(bytes));
    if (!copy.m_block)
        throwError(errOutOfMemory);
    // The memory is raw, so the atomic counter must be constructed before its first use. This list
    // is the one owner.
    std::construct_at(&copy.m_block->references, 1u);
    copy.m_block->count = count;
    copy.m_block->capacity = capacity;
    copy.m_block->isWide = isWide;
    // An empty list may have no block at all, and then there are no kinds to copy from.
    if (count) {
        // The points go one by one, because the two blocks may store them in different widths. The
        // kinds are bytes in both and can be copied as a whole.
        for (uint32_t i = 0; i < count; ++i)
            copy.put(i, point(i));
        std::copy_n(m_block->kinds(), count, copy.m_block->kinds());
    }
    *this = std::move(copy);
}

// Moves the kinds from their place under one capacity to that under another, and leaves the block
// with the new capacity. The block must be large enough for both layouts during the call.
void CDOMPointsList::moveKinds(uint32_t from, uint32_t to) {
    // kinds() computes its address from the capacity, so this is set to the old value and then to
    // the new one to get both addresses.
    m_block->capacity = from;
    const uint8_t* const before = m_block->kinds();
    m_block->capacity = to;
    // The two ranges may overlap, which memcpy doesn't allow.
    std::memmove(m_block->kinds(), before, m_block->count);
}

// Gives up one reference, and the last owner frees the block. The pointer itself is left as it
// was, so the caller must replace it or be done with the list.
void CDOMPointsList::drop() {
    if (m_block && m_block->references.fetch_sub(1, std::memory_order_acq_rel) == 1)
        std::free(m_block);
}

// Looks through the kinds one after the other. The highest bit of a byte isn't part of the kind
// and is masked. A list without a block contains nothing.
bool CDOMPointsList::contains(eElementKind kind) const {
    return m_block && std::any_of(m_block->kinds(), m_block->kinds() + m_block->count,
                                  [kind](uint8_t byte) { return (byte & 0x7f) == kind; });
}

namespace {

// Reads the arc that begins at the index. Returns null, or what is wrong with its three elements.
const char* readArc(const CDOMPointsList& elements, uint32_t index, CEllipticalArc& arc) {
    // The index must not lie behind the end of the list, as the difference is unsigned.
    if (elements.size() - index < 3)
        return "Too few elements for an arc!";
    for (uint32_t i = index; i < index + 3; ++i)
        if (elements.kind(i) != eArcTo)
            return "Expected three arctos - didn't get them!";
    // An arc's elements are its two radii, then the rotation angle with the flags as y, then the
    // end point. Where it starts isn't stored: that is the current point of the path.
    Point radii = elements.point(index), turn = elements.point(index + 1);
    // Converting a double that is too large for an int is undefined. Such a value, or a NaN, for
    // which the comparison is false, counts as no flags.
    int flags = std::abs(turn.y) < 1e9 ? int(turn.y) : 0;
    arc = {elements.point(index + 2), radii.x, radii.y, turn.x, (flags & arcLarge) != 0, (flags & arcClockwise) != 0};
    return nullptr;
}

// Returns how many elements the drawing operation at the index takes. Throws errBadPath if they aren't there.
uint32_t countPoints(const CDOMPointsList& elements, uint32_t index, CEllipticalArc& arc) {
    // Callers must deal with moves, closes and the end themselves, since those kinds land in the
    // default case and throw. The arc is filled in only for an arc.
    eElementKind kind = elements.kind(index);
    // The count includes the element at the index, whose kind is known, so the loop begins at the
    // next one. A cubic curve, for example, needs two more curve elements after its first.
    auto need = [&](uint32_t count, const char* tooFew, const char* expected) {
        if (elements.size() - index < count)
            throwError(errBadPath, tooFew);
        for (uint32_t i = index + 1; i < index + count; ++i)
            if (elements.kind(i) != kind)
                throwError(errBadPath, expected);
        return count;
    };
    switch (kind) {
    case eLineTo:
        return 1;
    case eCurveTo:
        return need(3, "Bad compact geometry - Too few path elements for a cubic bezier",
                    "Bad compact geometry - Expected a curveto point");
    case eQuadTo:
        return need(2, "Bad compact geometry - Too few path elements for a quadratic bezier",
                    "Bad compact geometry - Expected a quadcurveto point");
    case eArcTo:
        // Negative radii are rejected here as well, so callers get an arc that they can convert.
        if (readArc(elements, index, arc) || arc.xRadius < 0 || arc.yRadius < 0)
            throwError(errBadPath, "Bad compact geometry - could not initialize an arc segment");
        return 3;
    default:
        throwError(errBadPath, "Bad compact geometry - unexpected point type");
    }
}

[[noreturn]] void throwNoMove() {
    throwError(errBadPath, "Bad compact geometry - expected moveto at start of sub path");
}

} // namespace

// Replaces arcs, quadratic curves or both by cubic curves. An outline that needs no change is
// still walked through, so that a malformed one throws in either case, but then the given list is
// returned and its block stays shared.
CDOMPointsList simplifyPointsList(const CDOMPointsList& elements, bool arcs, bool quadratics) {
    if (!elements.empty() && elements.kind(0) != eMoveTo && elements.kind(0) != eEndPath)
        throwNoMove();
    constexpr uint64_t perElement = 4; // Thousands of paths may share one long list.
    // Reports the work in proportion to the length before it is done.
    platform::work_scope::count(elements.size() * perElement);
    const bool changes = (arcs && elements.contains(eArcTo)) || (quadratics && elements.contains(eQuadTo));
    CDOMPointsList result;
    if (changes)
        result.reserve(elements.size());
    // While nothing changes, elements are checked but not copied.
    const auto keep = [&](uint32_t index) {
        if (changes)
            result.append(elements[index]);
    };
    // Arcs and quadratic curves don't store their starting point, so the walk must know the
    // current point. The start of the subpath is needed because a close leads back to it.
    Point current, start;
    CEllipticalArc arc;
    CEDLVector<Point> points;
    for (uint32_t i = 0; i < elements.size();) {
        eElementKind kind = elements.kind(i);
        // Whatever follows the end is neither checked nor copied to a new list.
        if (kind == eEndPath) {
            keep(i);
            break;
        }
        if (kind == eMoveTo || kind == eClosePath) {
            if (kind == eMoveTo)
                start = elements.point(i);
            keep(i++);
            // After a move this is the new point. After a close it is the subpath's start,
            // whatever point the close itself carries.
            current = start;
            continue;
        }
        uint32_t count = countPoints(elements, i, arc);
        // The last element of an operation holds its end point, for lines, curves and arcs alike.
        Point end = elements.point(i + count - 1);
        if (kind == eArcTo && arcs) {
            points.clear();
            // An arc that can't be converted becomes a line. The new elements take their flag from
            // the arc's first element.
            eElementKind simple = convertArcToBezierPoints(current, arc, points) ? eCurveTo : eLineTo;
            for (const Point& point : points)
                result.append(simple, elements.flag(i), point);
        } else if (kind == eQuadTo && quadratics) {
            Point control1, control2;
            // A quadratic curve has one control point and a cubic two, so two elements become
            // three.
            quadraticToCubicControlPoints(current, elements.point(i), end, control1, control2);
            for (const Point& point : {control1, control2, end})
                result.append(eCurveTo, elements.flag(i), point);
        } else {
            for (uint32_t j = i; j < i + count; ++j)
                keep(j);
        }
        current = end;
        i += count;
    }
    return changes ? result : elements;
}

// Fills an arc segment from the three elements at the index. Bad elements give false rather than
// an exception, which is how it differs from countPoints.
bool CDOMPointsListPathGeometryData::initArcSegment(uint32_t index, const CDOMPointsList& elements,
                                                    IDOMArcSegment& segment, bool stroked) {
    CEllipticalArc arc;
    if (const char* fault = readArc(elements, index, arc)) {
        dizDebugMessage("DIZ::CDOMPointsListPathGeometryData::initArcSegment", fault);
        return false;
    }
    // This is tested before the first setter is called, so a refused segment keeps its old values.
    if (arc.xRadius < 0 || arc.yRadius < 0 || segment.isImmutable())
        return false;
    segment.setXRadius(arc.xRadius);
    segment.setYRadius(arc.yRadius);
    segment.setRotationAngle(arc.rotationAngle);
    segment.setLargeArc(arc.largeArc);
    segment.setSweepDirection(arc.clockwise ? eSweepClockwise : eSweepCounterclockwise);
    segment.setPoint(arc.end);
    segment.setStroked(stroked);
    return true;
}

// ---- A few elements in few bytes

namespace {

// Packed coordinates are whole numbers. Those from the engine are floats, whose bits serve as such.
struct CFloatBits {
    using Word = uint32_t;
    static constexpr int mostBits = 32; // of a step
    // Floats are kept bit by bit, which needs no rounding. A double that isn't also a float would
    // differ after unpacking, and the comparison in pack would notice.
    static Word pack(double value) { return std::bit_cast<Word>(float(value)); }
    static double unpack(Word word) { return std::bit_cast<float>(word); }
};

// Coordinates from texts are doubles, but they are a whole number of decimal units. These steps are limited to fewer
// bits than a word has.
template<class Integer, int64_t unitsInOne, int stepBits> struct CDecimals {
    using Word = Integer;
    static constexpr int mostBits = stepBits;
    static Word pack(double value) {
        // The limits also keep the conversion to a signed word in range. They allow coordinates up
        // to 200,000 in the short form (2e9 / 10,000) and 9,000 in the long one (9e15 / 1e12). A
        // larger value is clamped, comes back changed, and so makes pack fail.
        constexpr double most = sizeof(Word) == 4 ? 2e9 : 9e15; // Doubles hold whole numbers up to here exactly.
        // In the short form 1.25 becomes 12500 and -0.5 becomes -5000. A value with more decimals
        // is rounded here and found out when pack compares it.
        return Word(std::make_signed_t<Word>(std::clamp(std::nearbyint(value * unitsInOne), -most, most)));
    }
    // The word is unsigned, so it must be read as signed to get negative coordinates back.
    static double unpack(Word word) { return double(std::make_signed_t<Word>(word)) / unitsInOne; }
};
using CShortDecimals = CDecimals<uint32_t, 10'000, 24>;
using CLongDecimals = CDecimals<uint64_t, 1'000'000'000'000, 48>; // Ten significant digits, as XPS files have.

// Packed elements are these bytes: how many there are, how their coordinates are packed and how wide a step is, the
// first point, a code for each further element, and the steps from point to point. The first element is a move.
class CPackedElements {
public:
    // Packs the elements beside the place that they get, as its size is known only then.
    explicit CPackedElements(const CDOMPointsList& elements) {
        // The first element's code isn't stored, so it must be a flagged move, as firstCode says.
        // Arcs are excluded because their elements hold radii, angles and flags, which aren't
        // points near each other.
        if (elements.empty() || elements.size() > most || elements.contains(eArcTo) || elements.kind(0) != eMoveTo ||
            !elements.flag(0))
            return;
        // The forms are tried from short to long. If none fits, the count stays 0 and size() tells
        // the caller so.
        if (!elements.hasDoubles())
            pack<CFloatBits>(elements, floats);
        else if (!pack<CShortDecimals>(elements, shortDecimals))
            pack<CLongDecimals>(elements, longDecimals);
    }
    // Returns 0 for elements that can't be packed: too many, arcs, or other coordinates.
    size_t size() const {
        // The first element has no code, hence one code fewer than there are elements.
        return m_count ? m_headSize + m_count - 1 + platform::bytes_of_steps(m_stepCount, m_width) : 0;
    }
    // Needs room for size() bytes, and may be called only if that isn't 0: with no elements the
    // number of codes would wrap around.
    void write(uint8_t* to) const {
        std::memcpy(to, m_head, m_headSize);
        std::memcpy(to + m_headSize, m_codes + 1, m_count - 1);
        platform::step_writer steps(to + m_headSize + m_count - 1, m_width);
        for (uint32_t i = 0; i < m_stepCount; ++i)
            steps.put(m_steps[i]);
        steps.end();
    }

    static uint32_t count(const uint8_t* packed) { return packed[0]; }
    // Calls the visitor for each element in the order of the list. The two top bits of the second
    // byte choose the form in which the coordinates are read.
    template<class F> static void forEach(const uint8_t* packed, F&& visit) {
        switch (packed[1] & formBits) {
        case floats:
            return unpack<CFloatBits>(packed, visit);
        case shortDecimals:
            return unpack<CShortDecimals>(packed, visit);
        default:
            return unpack<CLongDecimals>(packed, visit);
        }
    }

private:
    // The count has to fit into one byte, and it sets the size of the arrays below, which lie
    // within the packer itself.
    static constexpr uint32_t most = 63;

    // The second byte holds the form of the coordinates and the bits of a step.
    enum : uint8_t { widthBits = 0x3f, formBits = 0xc0, floats = 0x00, shortDecimals = 0x40, longDecimals = 0x80 };

    // An element's code tells its kind, its flag, and the steps to its point. Closes have their point at the origin,
    // and it doesn't count as the last one.
    enum : uint8_t { kindBits = 0x07, flagBit = 0x08, atOrigin = 0x10 };
    // Kind, flag and origin mark take the five lower bits of a code, so three are left to tell the
    // steps.
    static constexpr int stepsShift = 5;
    // unpack uses this for the first element. Its step bits are 0, so a point that equals the last
    // one must have the step code 0.
    static constexpr uint8_t firstCode = uint8_t(eMoveTo) | flagBit;

    template<class Form> using CPackedPoint = platform::packed_point<typename Form::Word>;
    template<class Form> static CPackedPoint<Form> packPoint(const Point& point) {
        return {Form::pack(point.x), Form::pack(point.y)};
    }
    template<class Form> static Point unpackPoint(const CPackedPoint<Form>& point) {
        return {Form::unpack(point.x), Form::unpack(point.y)};
    }

    // Returns false if a coordinate doesn't have this form, or if a step is too wide.
    template<class Form> bool pack(const CDOMPointsList& elements, uint8_t form) {
        using PackedPoint = CPackedPoint<Form>;
        const uint32_t count = elements.size();
        const PackedPoint first = packPoint<Form>(elements.point(0));
        platform::step_width<typename Form::Word> needed;
        // An earlier form may have failed halfway, so the steps start anew.
        m_stepCount = 0;
        const auto addStep = [&](typename Form::Word step) {
            m_steps[m_stepCount++] = step;
            needed.add(step);
        };
        // Points are described relative to the last one and to the start of their subpath. Both
        // begin at the first point, which is stored in full.
        PackedPoint last = first, start = first;
        for (uint32_t i = 0; i < count; ++i) {
            const CDOMPointsListElement element = elements[i];
            const PackedPoint point = packPoint<Form>(element.point);
            // The element is unpacked again and compared, so that packing can't change an outline.
            // For 0.12345 the short form would need 1234.5 units, so it fails and the long form is
            // tried.
            if (!CEqualBits()(unpackPoint<Form>(point), element.point))
                return false;
            m_codes[i] = uint8_t(element.kind | (element.flag ? flagBit : 0));
            // A point at the origin is only marked. Without this, a close at (0, 0) in a shape far
            // from there would need long steps to the origin and back, and the widest step sets
            // the width of all of them.
            if (point == PackedPoint{}) {
                m_codes[i] |= atOrigin;
            } else {
                m_codes[i] |= platform::code_point(start, last, point, addStep) << stepsShift;
                last = point;
            }
            // For a move at the origin this takes the last point, not the origin. unpack does the
            // same, and the two must agree, as later steps build on the start.
            if (element.kind == eMoveTo)
                start = last;
        }
        // All steps have the same number of bits, that of the widest.
        m_width = needed.bits();
        if (m_width > Form::mostBits)
            return false;
        // Set only after all checks are passed, because a count other than 0 means that the
        // elements are packed.
        m_count = count;
        m_head[0] = uint8_t(count);
        m_head[1] = uint8_t(form | m_width);
        std::memcpy(m_head + 2, &first, sizeof first);
        m_headSize = 2 + sizeof first;
        return true;
    }

    // Repeats what pack did, with the same last point and start, so a change in one needs the same
    // change in the other.
    template<class Form, class F> static void unpack(const uint8_t* packed, F& visit) {
        using PackedPoint = CPackedPoint<Form>;
        const uint32_t elements = count(packed);
        PackedPoint last;
        // The bytes have no particular alignment, so the point is copied out rather than read in
        // place.
        std::memcpy(&last, packed + 2, sizeof last);
        PackedPoint start = last;
        const uint8_t* const codes = packed + 2 + sizeof last;
        // The steps begin right behind the codes, of which there is one fewer than elements.
        platform::step_reader steps(codes + elements - 1, packed[1] & widthBits);
        for (uint32_t i = 0; i < elements; ++i) {
            const uint8_t code = i ? codes[i - 1] : firstCode;
            const auto kind = eElementKind(code & kindBits);
            const bool isOrigin = code & atOrigin;
            if (!isOrigin)
                platform::take_point(last, start, code >> stepsShift, steps);
            if (kind == eMoveTo)
                start = last;
            // A marked point is the origin itself, while the last point stays where it was for the
            // next step.
            visit(CDOMPointsListElement{kind, (code & flagBit) != 0, isOrigin ? Point() : unpackPoint<Form>(last)});
        }
    }

    uint32_t m_count = 0, m_stepCount = 0;
    int m_width = 0; // the bits of a step
    size_t m_headSize = 0;
    uint8_t m_head[2 + sizeof(CPackedPoint<CLongDecimals>)];
    uint8_t m_codes[most];
    // Steps of both word sizes fit into 64 bits, and a point takes at most two: one for x and one
    // for y.
    uint64_t m_steps[2 * most];
};

} // namespace

// ---- What both geometries have in common

class CDOMCompactGeometry : public CDOMGeometryImpl {
public:
    // The figures are derived from the compact data, so they can't be changed one by one. Callers
    // who want to do so must take the expanded geometry.
    void clearFigures() override { throwError(errImmutableGeometry, "Compact IDOMPathFigure"); }
    void addFigure(const shared_ptr<IDOMPathFigure>&) override { clearFigures(); }
    bool isCompact() const override { return true; }
    // Makes an ordinary geometry with the same figures, transform and fill rule. getFigures
    // returns immutable figures, so they are cloned with the given factory first.
    shared_ptr<IDOMPathGeometry> getExpandedGeometry(IEDLClassFactory* factory) override {
        if (!factory)
            throwError(errBadArguments);
        Figures figures = getFigures();
        for (shared_ptr<IDOMPathFigure>& figure : figures)
            figure = cloneObject(*figure, factory);
        return create(factory, figures, getTransform(), getFillRule());
    }
};

// ---- Points list

namespace {

// Makes the figures of a points list: runs of the same kind of element, stroked alike, share a segment.
class FigureMaker {
public:
    // Keeps references to the content, which must live until run has returned.
    explicit FigureMaker(const CDOMPointsListContent& content) : m_data(content), m_elements(content.elements) {}

    // Walks the elements once and collects points into runs, runs into segments and segments into
    // figures. It can be called once per object, as the result is moved out.
    IDOMPathGeometry::Figures run() {
        CEllipticalArc arc;
        uint32_t count = m_elements.size();
        for (uint32_t i = 0; i < count;) {
            eElementKind kind = m_elements.kind(i);
            if (kind == eEndPath) {
                if (i + 1 < count)
                    dizDebugMessage("DIZ::CDOMPointsListPathGeometry::getFigures",
                                    "eEndPath should have been the last element. Ignoring...");
                break;
            }
            if (kind == eMoveTo) {
                // Ends the figure before this move, if there is one. A move without a drawing
                // operation counts as a figure unless the content says to drop those.
                finishFigure(!m_data.dropEmptyFigures);
                m_open = true;
                m_start = m_elements.point(i++);
            } else if (!m_open) {
                throwNoMove();
            } else if (kind == eClosePath) {
                // A close without its flag must not be stroked. The figure then stays open and
                // gets an unstroked line back to its start instead.
                if (m_elements.flag(i)) {
                    m_closed = true;
                } else {
                    beginRun(eLineTo, false);
                    m_points.push_back(m_start);
                }
                ++i;
                // Drawing may go on after a close without a new move. The next figure then starts
                // at the same point: move, line, close, line makes two figures with one start.
                if (i < count && m_elements.kind(i) != eMoveTo && m_elements.kind(i) != eEndPath) {
                    finishRun();
                    if (!m_segments.empty()) {
                        finishFigure(false);
                        m_open = true;
                    }
                }
            } else {
                bool stroked = m_elements.flag(i);
                // This must come before the points are added, since it may turn the points
                // collected so far into a segment.
                beginRun(kind, stroked);
                uint32_t taken = countPoints(m_elements, i, arc);
                if (kind == eArcTo) {
                    // An arc is a segment by itself. The points before it have already been
                    // finished by beginRun, so the order is kept.
                    m_segments.push_back(IDOMArcSegment::create(
                        m_data.factory, stroked, arc.end, arc.xRadius, arc.yRadius, arc.rotationAngle, arc.largeArc,
                        arc.clockwise ? eSweepClockwise : eSweepCounterclockwise));
                    m_segments.back()->setImmutable();
                } else {
                    for (uint32_t j = i; j < i + taken; ++j)
                        m_points.push_back(m_elements.point(j));
                }
                i += taken;
            }
        }
        // The last figure has no move behind it to end it.
        finishFigure(!m_data.dropEmptyFigures);
        return std::move(m_figures);
    }

private:
    // Continues the current run if kind and stroking are the same, or else finishes it. Two
    // stroked lines and an unstroked one therefore make two segments.
    void beginRun(eElementKind kind, bool stroked) {
        if (kind != m_kind || stroked != m_stroked)
            finishRun();
        m_kind = kind;
        m_stroked = stroked;
    }
    void finishRun() {
        // There are no points at the beginning, after an arc or after a finished run.
        if (m_points.empty())
            return;
        shared_ptr<IDOMPathSegment> segment;
        if (m_kind == eLineTo)
            segment = IDOMPolyLineSegment::create(m_data.factory, m_stroked, m_points);
        else if (m_kind == eCurveTo)
            segment = IDOMPolyBezierSegment::create(m_data.factory, m_stroked, m_points);
        else
            segment = IDOMPolyQuadraticBezierSegment::create(m_data.factory, m_stroked, m_points);
        segment->setImmutable();
        m_segments.push_back(std::move(segment));
        m_points.clear();
    }
    // Closes the books on the open figure and prepares for the next. The start point stays,
    // because a figure that goes on after a close needs it again.
    void finishFigure(bool keepEmpty) {
        finishRun();
        if (m_open && (keepEmpty || !m_segments.empty())) {
            m_figures.push_back(IDOMPathFigure::create(m_data.factory, m_start, m_closed, true, m_segments));
            m_figures.back()->setImmutable();
        }
        m_segments.clear();
        m_open = m_closed = false;
    }

    const CDOMPointsListContent& m_data;
    const CDOMPointsList& m_elements;
    IDOMPathGeometry::Figures m_figures;
    IDOMPathFigure::Segments m_segments; // These belong to the open figure.
    CEDLVector<Point> m_points;          // These belong to the run that goes on.
    // This is no drawing kind, so the first run always differs from it.
    eElementKind m_kind = eEndPath;
    bool m_stroked = true;
    bool m_open = false;
    bool m_closed = false;
    Point m_start;
};

// Returns the bounds of the transformed points. Control points count too, so the result holds the
// curves but may be larger than they are. Unlike countPoints it doesn't throw: arcs that can't be
// read are passed over.
Rect measure(const CDOMPointsList& elements, const Matrix& transform) {
    CDOMExtent extent;
    Point current, start;
    CEllipticalArc arc;
    CEDLVector<Point> points;
    Rect arcs = emptyRect;
    for (uint32_t i = 0; i < elements.size(); ++i) {
        switch (elements.kind(i)) {
        case eMoveTo:
            start = elements.point(i);
            [[fallthrough]];
        case eLineTo:
        case eCurveTo:
        case eQuadTo:
            current = elements.point(i);
            extent.add(transform.map(current));
            break;
        case eClosePath:
            // The close's own point is ignored, as it may be anything; the start has been counted
            // with its move.
            current = start;
            break;
        case eArcTo:
            if (!readArc(elements, i, arc) && arc.xRadius >= 0 && arc.yRadius >= 0) {
                // An arc is measured without the transform, and then its box is transformed. Under
                // a turn this may give more than the arc covers. The current point is included as
                // the arc's start.
                CDOMExtent own;
                own.add(current);
                points.clear();
                convertArcToBezierPoints(current, arc, points);
                for (const Point& point : points)
                    own.add(point);
                Rect bounds = own.getRect();
                transformRectBounds(transform, bounds);
                uniteRect(arcs, bounds);
                current = arc.end;
                // The loop itself steps over the third element.
                i += 2;
            }
            break;
        default:
            break;
        }
    }
    uniteRect(arcs, extent.getRect());
    return arcs;
}

// True if upright rectangles stay upright: the matrix either has no turn or skew, or it swaps the
// axes. A quarter turn with a = 0, b = 1, c = -1, d = 0 is of the second sort.
bool keepsUpright(const Matrix& m) { return (m.b == 0 && m.c == 0) || (m.a == 0 && m.d == 0); }

} // namespace

namespace {

// What the outlines of a page have in common. They share it as long as nobody changes one of them.
struct CDOMOutlineFrame {
    // A plain pointer: the frame doesn't keep the factory alive.
    IEDLClassFactory* factory = nullptr;
    Matrix transform;
    bool isEvenOdd = true;
    bool dropEmptyFigures = false;

    bool operator==(const CDOMOutlineFrame& other) const {
        return factory == other.factory && CEqualBits()(transform, other.transform) && isEvenOdd == other.isEvenOdd &&
               dropEmptyFigures == other.dropEmptyFigures;
    }
};

} // namespace

// The elements stay as they are from init on, so they are read without the lock; it guards the rest.
class CDOMPointsListPathGeometry : public CDOMCompactGeometry {
public:
    const CClassID& getClassID() const override { return classid::CDOMPointsListPathGeometry; }
    // The copy is made from the elements with the geometry's own factory. The given one creates
    // the object only if there is none.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        CDOMPointsListPathGeometryData data = copyData();
        if (data.factory)
            copy = createPointsListGeometry(data);
        else // The geometry was never initialised.
            copy = factory->createObject(getClassID(), nullptr);
        return true;
    }
    // Hashes the unpacked elements, so the result doesn't depend on whether the outline is stored
    // packed or as a list.
    bool hash(uint64_t& state) override {
        const CDOMPointsListPathGeometryData data = copyData();
        constexpr uint64_t perElement = 10;
        platform::work_scope::count(data.elements.size() * perElement);
        hashBytes("PointsListGeometry", 18, state);
        hashValue(data.fillRule, state);
        hashMatrix(data.transform, state);
        hashValue(data.elements.size(), state);
        for (uint32_t i = 0; i < data.elements.size(); ++i) {
            const Point& point = data.elements.point(i);
            // Kinds are below 8, so kind and flag can share one number without being confused.
            double values[] = {point.x, point.y, double(data.elements.kind(i) + 8 * data.elements.flag(i))};
            hashBytes(values, sizeof values, state);
        }
        return true;
    }

    eFillRule getFillRule() const override { return getFrame().isEvenOdd ? eFillEvenOdd : eFillNonZero; }
    // Changes a copy of the frame and stores that, since other outlines may share the present one.
    // The lock is held from reading to writing, or a setTransform in between could be lost.
    void setFillRule(eFillRule rule) override {
        std::lock_guard lock(m_lock);
        CDOMOutlineFrame frame = m_frame.get();
        frame.isEvenOdd = rule == eFillEvenOdd;
        m_frame = frame;
    }
    Matrix getTransform() const override { return getFrame().transform; }
    void setTransform(const Matrix& transform) override {
        std::lock_guard lock(m_lock);
        CDOMOutlineFrame frame = m_frame.get();
        frame.transform = transform;
        m_frame = frame;
    }

    // The temporary content lives until run has returned, as FigureMaker needs.
    Figures getFigures() const override { return FigureMaker(getContent()).run(); }
    // Counts by the kinds alone, without making figures. For move, line, close, line the move
    // counts one and the close, with a line behind it, another, which makes 2.
    uint32_t getNumFigures() const override {
        const CDOMPointsListContent content = getContent();
        const CDOMPointsList& elements = content.elements;
        uint32_t figures = 0, count = elements.size();
        for (uint32_t i = 0; i < count; ++i) {
            eElementKind next = i + 1 < count ? elements.kind(i + 1) : eEndPath;
            // The range test relies on the drawing kinds being numbered from eLineTo to eArcTo
            // without others between them.
            if (elements.kind(i) == eMoveTo)
                figures += !content.dropEmptyFigures || (next >= eLineTo && next <= eArcTo);
            else if (elements.kind(i) == eClosePath)
                figures += next != eMoveTo && next != eEndPath;
        }
        return figures;
    }

    Rect getBounds(bool applyTransform) const override {
        const Matrix transform = applyTransform ? getTransform() : Matrix();
        // Transforming finished bounds would give too much under a turn. A line from (0, 0) to (1,
        // 1) turned by 45 degrees has width 0, but its turned box is 1.41 wide. So the points
        // themselves are transformed.
        if (!keepsUpright(transform))
            return measureElements(transform);
        // Here both ways give the same bounds, and this one can use those that a long list has
        // stored.
        Rect bounds = measureElements(Matrix());
        if (applyTransform)
            transformRectBounds(transform, bounds);
        return bounds;
    }
    bool isRectangle(Point& corner, Point& opposite, bool& firstEdgeHorizontal, bool& closed) const override {
        closed = firstEdgeHorizontal = false;
        const CDOMPointsList elements = getElements();
        // A rectangle is a move with three or four lines, perhaps a close and an end. The shortest
        // form has 5 elements, such as move, three lines and close; the longest has 7.
        if (elements.size() < 5 || elements.size() > 7 || elements.kind(0) != eMoveTo)
            return false;
        Matrix transform = getTransform();
        Point points[5] = {transform.map(elements.point(0))};
        uint32_t count = 1;
        // This can't run past the list, which has at least five elements. A fifth line is left for
        // the next loop, which rejects it.
        while (count < 5 && elements.kind(count) == eLineTo) {
            points[count] = transform.map(elements.point(count));
            ++count;
        }
        for (uint32_t i = count; i < elements.size(); ++i) {
            if (elements.kind(i) == eClosePath)
                closed = true;
            else if (elements.kind(i) != eEndPath)
                return false;
        }
        // The points are already transformed, so a turned outline is judged by how it finally
        // lies.
        return isUprightRectangle(points, count, corner, opposite, firstEdgeHorizontal);
    }

    shared_ptr<IDOMPathGeometry> convertToSimpleSegments(IEDLClassFactory* factory, bool arcs,
                                                         bool quadratics) override {
        if (!factory)
            throwError(errBadArguments);
        CDOMPointsListPathGeometryData data = copyData();
        // Only the copied data changes. The new geometry keeps the transform, the fill rule and
        // the stored factory; the argument is merely checked for null.
        data.elements = simplifyPointsList(data.elements, arcs, quadratics);
        return createPointsListGeometry(data);
    }
    shared_ptr<IDOMPathGeometry> flatten(IEDLClassFactory* factory, const Matrix& transform,
                                         float resolution) override {
        // Written this way, the test also rejects a NaN.
        if (!(resolution > 0))
            throwError(errBadArguments);
        if (!factory)
            throwError(errUndefined);
        CDOMPointsListPathGeometryData data = copyData();
        // Now lines and cubic curves are the only drawing kinds left, which flattened relies on.
        data.elements = simplifyPointsList(data.elements, true, true);
        // An outline without curves keeps its points and its transform.
        if (data.elements.contains(eCurveTo)) {
            const CDOMFlatteningSpace space(transform, resolution);
            // The points go to device space with the geometry's own transform included, and the
            // curves are divided there, where the resolution applies. The new transform therefore
            // leads back from device space and replaces the old one.
            data.elements = flattened(data.elements, concat(data.transform, space.toDevice));
            data.transform = space.fromDevice;
        }
        return createPointsListGeometry(data);
    }

    CDOMPointsListContent getContent() const {
        const CDOMOutlineFrame frame = getFrame();
        return {frame.factory, getElements(), frame.dropEmptyFigures};
    }

protected:
    virtual CDOMPointsList getElements() const = 0;
    virtual Rect measureElements(const Matrix& transform) const = 0;
    void setFrame(const CDOMPointsListPathGeometryData& data) {
        std::lock_guard lock(m_lock);
        m_frame = CDOMOutlineFrame{data.factory, data.transform, data.fillRule == eFillEvenOdd, data.dropEmptyFigures};
    }

private:
    CDOMOutlineFrame getFrame() const {
        std::lock_guard lock(m_lock);
        // The frame is copied while the lock is held, so callers can use theirs without it.
        return m_frame.get();
    }
    CDOMPointsListPathGeometryData copyData() const {
        // Taken once, so that transform and fill rule belong to the same moment.
        const CDOMOutlineFrame frame = getFrame();
        CDOMPointsListPathGeometryData data;
        data.factory = frame.factory;
        data.elements = getElements();
        data.dropEmptyFigures = frame.dropEmptyFigures;
        data.transform = frame.transform;
        data.fillRule = frame.isEvenOdd ? eFillEvenOdd : eFillNonZero;
        return data;
    }
    // Maps the elements and replaces cubic curves by lines. It handles neither arcs nor quadratic
    // curves, so the list must be simplified first.
    static CDOMPointsList flattened(const CDOMPointsList& elements, const Matrix& m) {
        CDOMPointsList result;
        // Just a guess to save some growing; curves may yield more.
        result.reserve(elements.size() * 2);
        Point current, start;
        for (uint32_t i = 0; i < elements.size(); ++i) {
            if (elements.kind(i) == eCurveTo) {
                // The current point is already mapped, but the other three come from the list and
                // aren't.
                Point cubic[4] = {current, m.map(elements.point(i)), m.map(elements.point(i + 1)),
                                  m.map(elements.point(i + 2))};
                flattenBezier(cubic, 1, [&](const Point& point) { result.append(eLineTo, elements.flag(i), point); });
                i += 2;
                current = cubic[3];
            } else {
                current = m.map(elements.point(i));
                result.append(elements.kind(i), elements.flag(i), current);
                if (elements.kind(i) == eMoveTo)
                    start = current;
                else if (elements.kind(i) == eClosePath) // Its own point may be anything.
                    current = start;
            }
        }
        return result;
    }

    mutable CEDLSmallLock m_lock; // It comes first to fill the padding after the reference count.
    CSharedValue<CDOMOutlineFrame> m_frame;
};

// An outline of any length.
class CDOMLongPathGeometry : public CDOMPointsListPathGeometry {
public:
    // Fails for null, for a record of another type and for one without a factory, and leaves the
    // geometry unchanged then.
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<CDOMPointsListPathGeometryData*>(params);
        if (!record || !record->factory)
            return false;
        setFrame(*record);
        m_elements = record->elements;
        constexpr uint32_t shortList = 32;
        m_bounds.reset();
        // Since the elements don't change afterwards, the bounds of a list with more than 32 are
        // measured once and kept. Shorter ones are measured on demand.
        if (m_elements.size() > shortList)
            m_bounds = std::make_unique<const Rect>(measure(m_elements, Matrix()));
        return true;
    }

private:
    CDOMPointsList getElements() const override { return m_elements; }
    Rect measureElements(const Matrix& transform) const override {
        // The stored bounds are those without a transform, so they serve no other matrix.
        return m_bounds && transform == Matrix() ? *m_bounds : measure(m_elements, transform);
    }

    CDOMPointsList m_elements;
    std::unique_ptr<const Rect> m_bounds; // Those of a long list, without the transform.
};

// An outline of a few points, which lie behind the object in the same piece of memory, as CPackedElements writes them.
class CDOMShortPathGeometry : public CDOMPointsListPathGeometry {
public:
    // Returns null if the elements can't be packed.
    static shared_ptr<IDOMPathGeometry> create(const CDOMPointsListPathGeometryData& data) {
        using Object = CRCObjectSingle<CDOMShortPathGeometry>;
        static_assert(sizeof(Object) == sizeof(CDOMShortPathGeometry), "getPacked looks right behind the object");
        const CPackedElements packed(data.elements);
        // The caller then makes a geometry that holds the list.
        if (!packed.size())
            return nullptr;
        // One allocation holds the object and the packed bytes, so its size must be given by hand
        // and the object constructed in place.
        auto* const object = new (::operator new(sizeof(Object) + packed.size())) Object;
        // From here on the object has an owner, which releases it if a later step throws.
        shared_ptr<IDOMPathGeometry> result = object;
        packed.write(reinterpret_cast<uint8_t*>(object + 1));
        object->setFrame(data);
        return result;
    }
    static void operator delete(void* memory) { ::operator delete(memory); } // Its size isn't that of the class.

private:
    // Unpacks into a new list at every call, so callers should keep the result rather than ask
    // again.
    CDOMPointsList getElements() const override {
        CDOMPointsList elements;
        elements.reserve(CPackedElements::count(getPacked()));
        CPackedElements::forEach(getPacked(), [&](const CDOMPointsListElement& element) { elements.append(element); });
        return elements;
    }
    // Measures while unpacking, without making a list. There are no arcs here, so apart from
    // closes and the end, whose points mean nothing, every element has a point of the outline.
    Rect measureElements(const Matrix& transform) const override {
        CDOMExtent extent;
        CPackedElements::forEach(getPacked(), [&](const CDOMPointsListElement& element) {
            if (element.kind != eClosePath && element.kind != eEndPath)
                extent.add(transform.map(element.point));
        });
        return extent.getRect();
    }

    // Valid only for objects from create, as no others have packed bytes behind them.
    const uint8_t* getPacked() const { return reinterpret_cast<const uint8_t*>(this + 1); }
};

// Tries the packed form first. The result has the same class id in either form, so callers can
// treat both alike.
shared_ptr<IDOMPathGeometry> createPointsListGeometry(CDOMPointsListPathGeometryData& data) {
    if (shared_ptr<IDOMPathGeometry> geometry = data.factory ? CDOMShortPathGeometry::create(data) : nullptr)
        return geometry;
    return createFromRecord<IDOMPathGeometry>(data.factory, classid::CDOMPointsListPathGeometry, data);
}

std::optional<CDOMPointsListContent> getPointsList(const IDOMPathGeometry& geometry) {
    if (geometry.getClassID() != classid::CDOMPointsListPathGeometry)
        return std::nullopt;
    // Both the packed and the long geometry have this id, so the cast goes to their common base.
    return static_cast<const CDOMPointsListPathGeometry&>(geometry).getContent();
}

// ---- Rectangle

class CDOMRectPathGeometry : public CDOMCompactGeometry {
public:
    const CClassID& getClassID() const override { return classid::CDOMRectPathGeometry; }
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<CDOMRectPathGeometryData*>(params);
        if (!record || !record->factory)
            return false;
        m_factory = record->factory;
        m_transform = record->transform;
        m_corner = record->corner;
        m_opposite = record->opposite;
        m_fillRule = record->fillRule;
        m_firstEdgeHorizontal = record->firstEdgeHorizontal;
        m_closed = record->closed;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        copy.reset();
        if (!factory)
            return false;
        // Copies the members as they are, so the clone keeps the original's factory and not the
        // given one.
        copy =
            new CRCObjectSingle<CDOMRectPathGeometry>(static_cast<const CRCObjectSingle<CDOMRectPathGeometry>&>(*this));
        return true;
    }
    bool hash(uint64_t& state) override {
        hashBytes("RectGeometry", 12, state);
        hashMatrix(m_transform.get(), state);
        // The fill rule is 0 or 1, so the three values can be added without overlapping: a closed
        // nonzero rectangle whose first edge is vertical gives 1 + 512 = 513.
        double values[] = {m_corner.x, m_corner.y, m_opposite.x, m_opposite.y,
                           double(m_fillRule + 256 * m_firstEdgeHorizontal + 512 * m_closed)};
        hashBytes(values, sizeof values, state);
        return true;
    }

    eFillRule getFillRule() const override { return m_fillRule; }
    void setFillRule(eFillRule rule) override { m_fillRule = rule; }
    Matrix getTransform() const override { return m_transform.get(); }
    void setTransform(const Matrix& transform) override { m_transform = transform; }

    Figures getFigures() const override {
        // The factory is missing until init has succeeded, and the figure can't be made without
        // it.
        if (!m_factory)
            throwError(errGeneral, "Internal Error: Bad state in CDOMRectPathGeometry - missing factory");
        const Point& corner = m_corner;
        CEDLVector<Point> points = getOtherCorners();
        shared_ptr<IDOMPathSegment> segment = IDOMPolyLineSegment::create(m_factory, true, points);
        segment->setImmutable();
        auto figure = IDOMPathFigure::create(m_factory, corner, m_closed, true, {segment});
        figure->setImmutable();
        return {figure};
    }
    uint32_t getNumFigures() const override { return 1; }

    // The box between the corners is the outline itself, so transforming it needs no separate
    // treatment of turns, as a points list does.
    Rect getBounds(bool applyTransform) const override {
        CDOMExtent extent;
        extent.add(m_corner);
        extent.add(m_opposite);
        Rect bounds = extent.getRect();
        if (applyTransform)
            transformRectBounds(m_transform.get(), bounds);
        return bounds;
    }
    bool isRectangle(Point& corner, Point& opposite, bool& firstEdgeHorizontal, bool& closed) const override {
        closed = firstEdgeHorizontal = false;
        const Matrix& m = m_transform.get();
        if (!keepsUpright(m))
            return false;
        corner = m.map(m_corner);
        opposite = m.map(m_opposite);
        closed = m_closed;
        // A quarter turn makes horizontal edges vertical, so it inverts the answer: true and a
        // turn give false, false and a turn give true.
        firstEdgeHorizontal = m_firstEdgeHorizontal != (m.a == 0 && m.d == 0);
        return true;
    }
    bool getRect(Rect& rect) const override {
        // On failure the caller gets an empty rectangle.
        rect.width = rect.height = -1;
        if (!keepsUpright(m_transform.get()))
            return false;
        rect = getBounds(true);
        return true;
    }

    // A rectangle consists of lines, so there is nothing to convert or to flatten, and it returns
    // itself.
    shared_ptr<IDOMPathGeometry> convertToSimpleSegments(IEDLClassFactory*, bool, bool) override { return this; }
    shared_ptr<IDOMPathGeometry> flatten(IEDLClassFactory*, const Matrix&, float) override { return this; }

    // Gives the outline as elements without the transform, in the order in which getFigures draws
    // it.
    CDOMPointsList getElements() const {
        CDOMPointsList elements;
        elements.reserve(6);
        elements.append(eMoveTo, true, m_corner);
        for (const Point& point : getOtherCorners())
            elements.append(eLineTo, true, point);
        if (m_closed)
            elements.append(eClosePath, true, m_corner);
        return elements;
    }

private:
    // If the outline isn't closed, the first corner follows again.
    CEDLVector<Point> getOtherCorners() const {
        // With the corner (0, 0), the opposite (4, 3) and a horizontal first edge, the result is
        // (4, 0), (4, 3), (0, 3). With a vertical one it is (0, 3), (4, 3), (4, 0).
        const Point &corner = m_corner, &opposite = m_opposite;
        Point across{opposite.x, corner.y}, down{corner.x, opposite.y};
        CEDLVector<Point> points = {m_firstEdgeHorizontal ? across : down, opposite,
                                    m_firstEdgeHorizontal ? down : across};
        if (!m_closed)
            points.push_back(corner);
        return points;
    }

    IEDLClassFactory* m_factory = nullptr;
    CSharedMatrix m_transform;
    Point m_corner;
    Point m_opposite;
    eFillRule m_fillRule = eFillNonZero;
    bool m_firstEdgeHorizontal = false;
    bool m_closed = false;
};

// Returns the outline as moves, lines, cubic curves and closes. The geometry's transform isn't
// applied, so the caller has to do that. With filledOnly, figures that aren't filled are left out.
CDOMPointsList getSimpleElements(const IDOMPathGeometry& geometry, bool filledOnly) {
    if (const auto list = getPointsList(geometry))
        return simplifyPointsList(list->elements, true, true);
    // A rectangle's elements are simple already.
    if (geometry.getClassID() == classid::CDOMRectPathGeometry)
        return static_cast<const CDOMRectPathGeometry&>(geometry).getElements();

    CDOMPointsList elements;
    for (const shared_ptr<IDOMPathFigure>& figure : geometry.getFigures()) {
        // A figure without segments draws nothing and gives no elements.
        if (figure->getNumSegments() == 0 || (filledOnly && !figure->isFilled()))
            continue;
        elements.append(eMoveTo, true, figure->getStartPoint());
        for (const shared_ptr<IDOMPathSegment>& segment : figure->getSegments()) {
            auto append = [&](eElementKind kind, const CEDLVector<Point>& points) {
                for (const Point& point : points)
                    elements.append(kind, segment->isStroked(), point);
            };
            switch (segment->getSegmentType()) {
            case eSegmentPolyLine:
                append(eLineTo, static_cast<IDOMPolyLineSegment&>(*segment).getPoints());
                break;
            case eSegmentPolyBezier:
                append(eCurveTo, static_cast<IDOMPolyBezierSegment&>(*segment).getPoints());
                break;
            case eSegmentPolyQuadraticBezier:
                append(eQuadTo, static_cast<IDOMPolyQuadraticBezierSegment&>(*segment).getPoints());
                break;
            case eSegmentArc: {
                auto& arc = static_cast<IDOMArcSegment&>(*segment);
                int flags =
                    (arc.isLargeArc() ? arcLarge : 0) | (arc.getSweepDirection() == eSweepClockwise ? arcClockwise : 0);
                // The same three points that readArc expects: radii, angle with flags, end point.
                // simplifyPointsList then converts them.
                append(eArcTo,
                       {{arc.getXRadius(), arc.getYRadius()}, {arc.getRotationAngle(), double(flags)}, arc.getPoint()});
                break;
            }
            }
        }
        if (figure->isClosed())
            elements.append(eClosePath, true, figure->getStartPoint());
    }
    // The elements are collected as the segments have them, and arcs and quadratic curves are
    // replaced in one go here.
    return simplifyPointsList(elements, true, true);
}

shared_ptr<IDOMPathGeometry> IDOMPathGeometry::createFromRect(IEDLClassFactory* factory, const Rect& rect, bool closed,
                                                              const Matrix& transform) {
    if (!factory)
        throwError(errBadArguments);
    CDOMRectPathGeometryData data;
    data.factory = factory;
    data.transform = transform;
    data.corner = {rect.x, rect.y};
    // A rectangle from (10, 20) with width 30 and height 40 gets the opposite corner (40, 60).
    data.opposite = {rect.x + rect.width, rect.y + rect.height};
    data.closed = closed;
    return createFromRecord<IDOMPathGeometry>(factory, classid::CDOMRectPathGeometry, data);
}

// The id of a points list creates the long form. The packed one can't be made by the factory,
// because its size depends on the elements.
CDOMClasses compactGeometryClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMPointsListPathGeometry, createClass<CDOMLongPathGeometry>},
        {classid::CDOMRectPathGeometry, createClass<CDOMRectPathGeometry>},
    };
    return rows;
}

} // namespace DIZ
