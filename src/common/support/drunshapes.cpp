/*
 * Combines, moves and compares sets of pixels, and makes such sets from paths. The set operations
 * walk the bands of two shapes together in forEachBand, merge the spans of a row in combineSpans
 * and give the result to DrunShapeBuilder, which drops repeats so that equal areas get equal
 * bands. Paths reach the same builder another way: their elements are mapped to pixels,
 * DrunScanConverter gathers them as lines, and makeShape sweeps down the rows with a
 * ShapeRowScanner. Row limits must be set before the lines are added, because addLine applies
 * them. Finished shapes are shared, so several functions just return an operand.
 */
#include "common/support/drunshapes.h"

#include "common/libstroker/stroker.h"
#include "common/support/curves.h"
#include "dom/paint/dombrush.h"
#include "dom/geometry/domcompactgeometry.h"
#include "dom/nodes/dompath.h"

#include "controller/edlerror.h"
#include "controller/hostservices.h"

#include <cmath>

namespace DIZ {

namespace {

// Nothing is drawn beyond this, so that rows and columns can be added without overflow.
constexpr int32_t farthest = 500000;

// Gives the spans where inside(is in a, is in b) holds.
template<class F>
void combineSpans(std::span<const int32_t> a, std::span<const int32_t> b, F inside, std::vector<int32_t>& result) {
    // Both lists hold begins and ends in turn, in rising order. With a = {2, 5} and b = {4, 8}, a
    // union gives {2, 8} and an intersection {4, 5}. The result has an even length as long as
    // inside(false, false) is false, since both lists end outside.
    result.clear();
    size_t i = 0, j = 0;
    bool was = false;
    while (i < a.size() || j < b.size()) {
        const int32_t x = std::min(i < a.size() ? a[i] : INT32_MAX, j < b.size() ? b[j] : INT32_MAX);
        // Both lists pass x before the state is tested. Otherwise the union of {2, 5} and {5, 8}
        // would be split at 5 instead of giving {2, 8}.
        while (i < a.size() && a[i] == x)
            ++i;
        while (j < b.size() && b[j] == x)
            ++j;
        // An odd number of passed values means that a span has begun and not yet ended.
        bool is = inside(i % 2 != 0, j % 2 != 0);
        if (is != was)
            result.push_back(x);
        was = is;
    }
}

// Calls row(y, spans of a, spans of b) for the bands of both shapes, from the top down, until it returns false.
template<class F> int32_t forEachBand(const DrunShape& a, const DrunShape& b, F&& row) {
    size_t i = 0, j = 0; // These are the next band of each shape.
    std::span<const int32_t> inA, inB;
    int32_t y = INT32_MIN;
    while (i < a.bands.size() || j < b.bands.size()) {
        y = std::min(i < a.bands.size() ? a.bands[i].y : INT32_MAX, j < b.bands.size() ? b.bands[j].y : INT32_MAX);
        // The last band of a shape only marks its end, and spans() reads the band after the one
        // asked for, so the last one gets an empty list instead. A shape that has ended thus
        // counts as empty while the other goes on.
        if (i < a.bands.size() && a.bands[i].y == y)
            inA = ++i < a.bands.size() ? a.spans(i - 1) : std::span<const int32_t>();
        if (j < b.bands.size() && b.bands[j].y == y)
            inB = ++j < b.bands.size() ? b.spans(j - 1) : std::span<const int32_t>();
        if (!row(y, inA, inB))
            break;
    }
    // This is the row of the last band visited, or INT32_MIN when both shapes are empty. In that
    // case combine has added no band, and finish returns the empty shape whatever the row is.
    return y;
}

// The inside function must give false for two false values, or the area would have no end on the
// right or at the bottom.
template<class F> DrunShapePtr combine(const DrunShape& a, const DrunShape& b, F inside) {
    DrunShapeBuilder builder;
    std::vector<int32_t> spans;
    int32_t end = forEachBand(a, b, [&](int32_t y, auto inA, auto inB) {
        combineSpans(inA, inB, inside, spans);
        builder.addBand(y, spans);
        return true;
    });
    return builder.finish(end);
}

// Tells whether combine would give any pixel, and stops at the first.
template<class F> bool hasPixel(const DrunShape& a, const DrunShape& b, F inside) {
    std::vector<int32_t> spans;
    forEachBand(a, b, [&](int32_t, auto inA, auto inB) {
        combineSpans(inA, inB, inside, spans);
        // An empty row lets the walk go on. The walk stops with the first filled row still in
        // spans; if it gets to the end, both shapes are over and spans is empty.
        return spans.empty();
    });
    return !spans.empty();
}

// Compares bounding boxes only, so false doesn't mean that the shapes share a pixel. Ends are
// exclusive, and so boxes that merely abut are apart.
bool areApart(const DrunShape& a, const DrunShape& b) {
    return a.isEmpty() || b.isEmpty() || a.x1 <= b.x0 || b.x1 <= a.x0 || a.y1 <= b.y0 || b.y1 <= a.y0;
}

// The value is clamped while it is still a double, because converting one that int32_t can't hold
// is undefined.
int32_t toPixel(double value) { return int32_t(std::clamp(value, double(-farthest), double(farthest))); }

// An area that ends at the edge of a pixel may miss it by a rounding error of its matrix. On a grid this fine it
// doesn't, and so it doesn't reach into the next pixel.
Point roundToGrid(const Point& point) {
    // A power of two keeps the division exact. For example, 2 - 1e-9 becomes 8192 steps and so
    // exactly 2, where floor would otherwise give pixel 1.
    constexpr double stepsPerPixel = 4096;
    return {std::nearbyint(point.x * stepsPerPixel) / stepsPerPixel,
            std::nearbyint(point.y * stepsPerPixel) / stepsPerPixel};
}

// However thin the rectangle is, it covers a pixel in each direction.
DrunShapePtr shapeTouchedBy(const Rect& rect) {
    const int32_t left = toPixel(std::floor(rect.x)), top = toPixel(std::floor(rect.y));
    const int32_t right = toPixel(std::ceil(rect.x + rect.width)), bottom = toPixel(std::ceil(rect.y + rect.height));
    // A rectangle wholly beyond a limit has both of its sides clamped to that limit. Without this
    // test the widening below would turn it into a line of pixels at the edge.
    if (left == farthest || top == farthest || right == -farthest || bottom == -farthest)
        return dizShapeEmpty();
    // At x = 2.5 a width of 0 gives 2 to 3 by rounding alone. At x = 2 both sides round to 2, and
    // the maximum makes that 2 to 3 as well.
    return dizShapeFromRect(left, top, std::max(right, left + 1), std::max(bottom, top + 1));
}

// Finds the covered pixels of one row from the lines that reach into it: those that are inside the path at the row's
// middle and, for eTouchedPixels, those that a line passes through.
class ShapeRowScanner {
public:
    // One scanner serves a whole sweep: addLine is called for the lines of a row, then finishRow,
    // which empties the lists for the next row but keeps their memory.
    ShapeRowScanner(bool evenOdd, ePixelCoverage coverage) : m_evenOdd(evenOdd), m_coverage(coverage) {}

    void addLine(int32_t row, const Point& top, const Point& bottom, int32_t winding) {
        // A horizontal line has a winding of 0, and its slope would be a division by zero.
        const double slope = winding ? (bottom.x - top.x) / (bottom.y - top.y) : 0;
        auto xAt = [&](double y) {
            // Beyond its ends the line is held at the end point, so a line that begins or ends
            // inside the row adds only the part that exists, with the exact x of its end.
            if (y <= top.y)
                return top.x;
            return y >= bottom.y ? bottom.x : top.x + (y - top.y) * slope;
        };
        if (m_coverage == eTouchedPixels) {
            // A line from (0, 0) to (4, 2) runs from 0 to 2 in row 0 and so covers pixels 0 and 1.
            // A horizontal line covers its whole length. A vertical one at exactly x = 2 gives an
            // empty span, as it lies between two pixels.
            const double from = winding ? xAt(row) : top.x, to = winding ? xAt(row + 1) : bottom.x;
            addSpan(toPixel(std::floor(std::min(from, to))), toPixel(std::ceil(std::max(from, to))));
        }
        const double middle = row + 0.5;
        // The lower end is left out, so where two lines meet at the middle of a row and both run
        // down, one crossing is counted and not two. Horizontal lines can't pass this test.
        if (top.y <= middle && middle < bottom.y)
            m_crossings.push_back({xAt(middle), winding});
    }

    // Returns the begin and end of each span, from left to right, and starts a new row.
    std::span<const int32_t> finishRow() {
        addInside();
        std::ranges::sort(m_spans, {}, &Span::begin);
        m_xs.clear();
        for (const Span& span : m_spans) {
            // Spans that merely abut are joined too: {2, 5} and {5, 7} give {2, 7}. The builder
            // compares spans value by value, so one area must have one form.
            if (!m_xs.empty() && span.begin <= m_xs.back()) {
                m_xs.back() = std::max(m_xs.back(), span.end);
            } else {
                m_xs.push_back(span.begin);
                m_xs.push_back(span.end);
            }
        }
        m_spans.clear();
        m_crossings.clear();
        // The result points into m_xs and holds until the next call of finishRow; addBand copies
        // it before that.
        return m_xs;
    }

private:
    struct Span {
        int32_t begin, end;
    };
    // A crossing is where a line passes the middle of the row, with the line's direction as its
    // winding.
    struct Crossing {
        double x;
        int32_t winding;
    };

    void addSpan(int32_t begin, int32_t end) {
        if (begin < end)
            m_spans.push_back({begin, end});
    }
    // Testing the middle of the row is enough for eTouchedPixels as well: a pixel that no line
    // enters lies wholly inside or wholly outside, and addLine has covered the others.
    void addInside() {
        std::ranges::sort(m_crossings, {}, &Crossing::x);
        int32_t winding = 0;
        for (size_t i = 0; i + 1 < m_crossings.size(); ++i) {
            winding += m_crossings[i].winding;
            // Between crossing i and the next one, the sum of the windings so far tells whether
            // the path is inside. Two nested loops in the same direction give 2 within the inner
            // one, which is filled by the nonzero rule and a hole by the even-odd rule.
            if (!(m_evenOdd ? winding & 1 : winding))
                continue;
            const double left = m_crossings[i].x, right = m_crossings[i + 1].x;
            if (m_coverage == eTouchedPixels) {
                const int32_t begin = toPixel(std::floor(left));
                addSpan(begin, std::max(begin + 1, toPixel(std::ceil(right))));
            } else {
                // Both sides round to the first pixel whose centre is at or right of them. From 2
                // to 4.5 this gives pixels 2 and 3, and an area that begins at 4.5 starts with
                // pixel 4, so neighbours neither overlap nor leave a gap.
                addSpan(toPixel(std::ceil(left - 0.5)), toPixel(std::ceil(right - 0.5)));
            }
        }
    }

    const bool m_evenOdd;
    const ePixelCoverage m_coverage;
    std::vector<Span> m_spans;
    std::vector<Crossing> m_crossings;
    std::vector<int32_t> m_xs;
};

// Returns the last row in which the line covers the same pixels as in this one. Only vertical lines get further.
int32_t lastEqualRow(int32_t row, const Point& top, const Point& bottom) {
    // A vertical line that begins or ends within this row may miss the middle of it, so the next
    // row can differ.
    if (top.x != bottom.x || top.y > row || bottom.y < row + 1)
        return row;
    // The row in which the line ends partway is left for its own pass: from 0 to 5.5, rows 0 to 4
    // are equal.
    return int32_t(std::min(std::floor(bottom.y), double(farthest))) - 1;
}

} // namespace

DrunShapeBuilder::DrunShapeBuilder() : m_shape(new CRCObjectSingle<DrunShape>) {}

// Rows must come in rising order. Leading empty bands and repeats of the last band are dropped:
// {2, 5} at rows 3 and 4 and nothing at row 6 leave the bands at 3 and 6. dizShapeEquals depends
// on this.
void DrunShapeBuilder::addBand(int32_t y, std::span<const int32_t> spans) {
    std::vector<DrunShape::Band>& bands = m_shape->bands;
    std::vector<int32_t>& xs = m_shape->xs;
    // The values of the last band run to the end of xs, because no later band has added any yet.
    if (bands.empty() ? spans.empty() : std::ranges::equal(std::span(xs).subspan(bands.back().first), spans))
        return;
    bands.push_back({y, uint32_t(xs.size())});
    xs.insert(xs.end(), spans.begin(), spans.end());
}

// Call this once, after the last band. The builder still holds the shape it returns, so a further
// addBand would change a shape that others may share.
DrunShapePtr DrunShapeBuilder::finish(int32_t end) {
    // This closes the last filled band. If the area had already ended higher up, the call changes
    // nothing and the earlier end stays.
    addBand(end, {});
    DrunShape& shape = *m_shape;
    if (shape.bands.empty())
        return dizShapeEmpty();
    shape.y0 = shape.bands.front().y;
    shape.y1 = shape.bands.back().y;
    shape.x0 = INT32_MAX;
    shape.x1 = INT32_MIN;
    for (size_t i = 0; i + 1 < shape.bands.size(); ++i) {
        std::span<const int32_t> spans = shape.spans(i);
        if (!spans.empty()) {
            shape.x0 = std::min(shape.x0, spans.front());
            shape.x1 = std::max(shape.x1, spans.back());
        }
    }
    shape.bands.shrink_to_fit();
    shape.xs.shrink_to_fit();
    return m_shape;
}

DrunShapePtr dizShapeEmpty() {
    // One object serves as the empty shape for all callers. The language makes its first
    // construction safe between threads.
    static const DrunShapePtr empty = new CRCObjectSingle<DrunShape>;
    return empty;
}

DrunShapePtr dizShapeFromRect(int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
    if (x0 >= x1 || y0 >= y1)
        return dizShapeEmpty();
    DrunShapeBuilder builder;
    int32_t span[] = {x0, x1};
    builder.addBand(y0, span);
    return builder.finish(y1);
}

DrunShapePtr dizShapeUnion(const DrunShapePtr& a, const DrunShapePtr& b) {
    // The pointers are compared and not the areas; equal areas in two objects go through combine
    // and give the same result.
    if (a == b || b->isEmpty())
        return a;
    return a->isEmpty() ? b : combine(*a, *b, [](bool inA, bool inB) { return inA || inB; });
}

DrunShapePtr dizShapeIntersect(const DrunShapePtr& a, const DrunShapePtr& b) {
    if (a == b)
        return a;
    return areApart(*a, *b) ? dizShapeEmpty() : combine(*a, *b, [](bool inA, bool inB) { return inA && inB; });
}

DrunShapePtr dizShapeSubtract(const DrunShapePtr& a, const DrunShapePtr& b) {
    // Nothing is cut away from a shape that b doesn't reach, so a is returned itself, even when it
    // is empty.
    if (areApart(*a, *b))
        return a;
    return combine(*a, *b, [](bool inA, bool inB) { return inA && !inB; });
}

DrunShapePtr dizShapeOffset(const DrunShapePtr& shape, int32_t dx, int32_t dy) {
    if (shape->isEmpty() || (dx == 0 && dy == 0))
        return shape;
    auto fits = [](int32_t low, int32_t high, int32_t by) {
        return int64_t(low) + by >= INT32_MIN && int64_t(high) + by <= INT32_MAX;
    };
    // The bands and spans lie within the bounding box, so testing the box covers every value moved
    // below. It happens in 64 bits, since the sum itself could overflow, and before the copy is
    // made.
    if (!fits(shape->x0, shape->x1, dx) || !fits(shape->y0, shape->y1, dy))
        throwError(errUndefined, "Unable to offset shape!");
    // The shape may be shared, so a copy is moved. The cast requires that the shape was made as a
    // CRCObjectSingle<DrunShape>, as the builder and dizShapeEmpty do.
    shared_ptr<DrunShape> moved =
        new CRCObjectSingle<DrunShape>(static_cast<const CRCObjectSingle<DrunShape>&>(*shape));
    for (DrunShape::Band& band : moved->bands)
        band.y += dy;
    for (int32_t& x : moved->xs)
        x += dx;
    moved->x0 += dx;
    moved->x1 += dx;
    moved->y0 += dy;
    moved->y1 += dy;
    return moved;
}

// This works because the builder gives equal areas the same bands and spans, however they were put
// together.
bool dizShapeEquals(const DrunShape& a, const DrunShape& b) { return a.bands == b.bands && a.xs == b.xs; }

bool dizShapeContains(const DrunShape& a, const DrunShape& b) {
    // b lies inside a when b without a leaves no pixel. An empty b is therefore inside any shape.
    return !hasPixel(a, b, [](bool inA, bool inB) { return inB && !inA; });
}

bool dizShapeIntersects(const DrunShape& a, const DrunShape& b) {
    return !areApart(a, b) && hasPixel(a, b, [](bool inA, bool inB) { return inA && inB; });
}

// ---- Scan conversion

void DrunScanConverter::limitRows(int32_t first, int32_t end) {
    // An empty clip with rows 0 to 0 gives a first row of 0 and a last of -1, so addLine keeps
    // nothing.
    m_firstRow = first;
    m_lastRow = end - 1;
}

void DrunScanConverter::moveTo(const Point& point) {
    // The open subpath is closed before its start is overwritten, since filling needs closed
    // outlines.
    close();
    m_start = m_current = roundToGrid(point);
    ++m_subpaths;
    m_points.assign(1, m_start);
}

void DrunScanConverter::lineTo(const Point& end) {
    const Point point = roundToGrid(end);
    addLine(m_current, point);
    m_current = point;
    // Six points are enough to show that there are more than the five a closed rectangle may have.
    if (m_points.size() < 6)
        m_points.push_back(point);
}

void DrunScanConverter::curveTo(const Point& control1, const Point& control2, const Point& end) {
    // Lines farther out than this would take for ever, and none of them is drawn.
    if (!(std::abs(end.x) < 1e9 && std::abs(end.y) < 1e9 && std::abs(control1.x) < 1e9 && std::abs(control1.y) < 1e9 &&
          std::abs(control2.x) < 1e9 && std::abs(control2.y) < 1e9))
        return lineTo(end);
    // The start is copied, because lineTo moves m_current while the curve is being flattened.
    Point curve[4] = {m_current, control1, control2, end};
    flattenBezier(curve, 0.5, [this](const Point& point) { lineTo(point); });
}

void DrunScanConverter::close() {
    if (m_current != m_start)
        addLine(m_current, m_start);
}

void DrunScanConverter::addLine(const Point& from, const Point& to) {
    // One NaN or infinity makes the whole sum non-finite. The flag is never reset, and makeShape
    // then gives the empty shape, since an outline that lacks a line would fill wrongly.
    if (!std::isfinite(from.x + from.y + to.x + to.y)) {
        m_finite = false;
        return;
    }
    bool down = from.y < to.y;
    Line line{down ? from : to, down ? to : from, int32_t(down) - int32_t(from.y > to.y), 0, 0};
    // A line that ends where a row begins doesn't reach into that row.
    line.firstRow = std::max(toPixel(std::floor(line.top.y)), m_firstRow);
    // A line from y = 3 to 6 gets rows 3 to 5. A horizontal line at y = 3 gets 3 to 2 and is
    // dropped, while one at 3.5 stays in row 3. Lines wholly above or below the drawable rows are
    // dropped in the same way.
    line.lastRow = std::min(toPixel(std::ceil(line.bottom.y)) - 1, m_lastRow);
    if (line.firstRow <= line.lastRow)
        m_lines.push_back(line);
}

bool DrunScanConverter::isRectangle(Rect& rect) const {
    size_t count = m_points.size();
    // The fifth point may only repeat the first. With a second subpath the area could have a hole,
    // and m_points would describe just the last one.
    if (m_subpaths != 1 || !(count == 4 || (count == 5 && m_points[4] == m_points[0])))
        return false;
    const Point *p = m_points.data(), &a = p[0], &c = p[2];
    bool upright = (a.y == p[1].y && p[1].x == c.x && c.y == p[3].y && p[3].x == a.x) ||
                   (a.x == p[1].x && p[1].y == c.y && c.x == p[3].x && p[3].y == a.y);
    rect = {std::min(a.x, c.x), std::min(a.y, c.y), std::abs(a.x - c.x), std::abs(a.y - c.y)};
    return upright;
}

DrunShapePtr DrunScanConverter::makeShape(bool evenOdd, ePixelCoverage coverage) {
    close();
    // A second call then finds the subpath closed and doesn't add its closing line again.
    m_start = m_current;
    if (!m_finite)
        return dizShapeEmpty();
    Rect rect;
    // The rectangle isn't cut to the rows of limitRows; makeClippedShape does that with the clip.
    if (coverage == eTouchedPixels && isRectangle(rect))
        return shapeTouchedBy(rect);

    // The spans of what lies wholly to one side would end up at the edge.
    const auto areAll = [&](auto isBeyond) {
        return std::ranges::all_of(m_lines, [&](const Line& l) { return isBeyond(l.top.x) && isBeyond(l.bottom.x); });
    };
    // Both tests also hold when there are no lines, so an empty path ends here.
    if (areAll([](double x) { return x > farthest; }) || areAll([](double x) { return x < -farthest; }))
        return dizShapeEmpty();

    ShapeRowScanner scanner(evenOdd, coverage);
    std::vector<const Line*> active;
    // The sort must come before the sweep, which keeps pointers into m_lines.
    std::sort(m_lines.begin(), m_lines.end(), [](const Line& a, const Line& b) { return a.firstRow < b.firstRow; });
    DrunShapeBuilder builder;
    size_t next = 0;
    int32_t row = 0;
    while (next < m_lines.size() || !active.empty()) {
        if (active.empty() && m_lines[next].firstRow != row) {
            // This ends the area above a gap. On the first pass row is still 0 and may lie below
            // the first line, but the builder ignores an empty band at the start.
            builder.addBand(row, {});
            row = m_lines[next].firstRow;
        }
        while (next < m_lines.size() && m_lines[next].firstRow == row)
            active.push_back(&m_lines[next++]);

        // Rows that equal this one are skipped.
        int32_t lastEqual = next < m_lines.size() ? m_lines[next].firstRow - 1 : farthest;
        for (const Line* line : active) {
            scanner.addLine(row, line->top, line->bottom, line->winding);
            lastEqual = std::min(lastEqual, lastEqualRow(row, line->top, line->bottom));
        }
        builder.addBand(row, scanner.finishRow());
        // The upright sides of a box from row 3 to 6 give a last equal row of 5, so the next row
        // is 6 and one pass did all three. The step stops before the next line begins, so none is
        // skipped.
        row = std::max(lastEqual, row) + 1;
        std::erase_if(active, [row](const Line* line) { return line->lastRow < row; });
    }
    return builder.finish(row);
}

// ---- From the page model

namespace {

void scanElements(DrunScanConverter& scan, const CDOMPointsList& elements, const Matrix& m) {
    Point start;
    bool closed = false; // What follows starts again where the subpath began.
    for (uint32_t i = 0; i < elements.size(); ++i) {
        eElementKind kind = elements.kind(i);
        if (kind == eMoveTo)
            start = elements.point(i);
        // Closing needs no call of its own, as the converter closes a subpath at the next moveTo
        // or in makeShape.
        if (kind == eMoveTo || (closed && kind != eClosePath && kind != eEndPath))
            scan.moveTo(m.map(start));
        closed = kind == eClosePath;
        if (kind == eLineTo) {
            scan.lineTo(m.map(elements.point(i)));
        } else if (kind == eCurveTo) {
            scan.curveTo(m.map(elements.point(i)), m.map(elements.point(i + 1)), m.map(elements.point(i + 2)));
            // The curve's other two points are stored as the next two elements, which must not be
            // read as curves themselves.
            i += 2;
        }
    }
}

// Returns null for a geometry that can't be read.
DrunShapePtr scanGeometry(DrunScanConverter& scan, const IDOMPathGeometry& geometry, const Matrix& elementsToPixels,
                          ePixelCoverage coverage) {
    try {
        scanElements(scan, getSimpleElements(geometry, true), elementsToPixels);
    } catch (const IEDLError& error) {
        dizDebugMessage("DIZ::makeShapeFromGeometry", error.what());
        return nullptr;
    }
    return scan.makeShape(geometry.getFillRule() != eFillNonZero, coverage);
}

} // namespace

DrunShapePtr makeShapeFromGeometry(const IDOMPathGeometry& geometry, const Matrix& transform, float resolution,
                                   ePixelCoverage coverage) {
    // One unit is 1/96 inch, so 300 pixels per inch give a scale of 3.125.
    double scale = resolution / 96.0;
    DrunScanConverter scan;
    return scanGeometry(scan, geometry,
                        concat(concat(geometry.getTransform(), transform), Matrix{scale, 0, 0, scale, 0, 0}), coverage);
}

DrunShapePtr makeClippedShape(const IDOMPathGeometry& geometry, const Matrix& toPixels, const DrunShapePtr& clip,
                              ePixelCoverage coverage) {
    DrunScanConverter scan;
    scan.limitRows(clip->y0, clip->y1);
    const DrunShapePtr shape = scanGeometry(scan, geometry, concat(geometry.getTransform(), toPixels), coverage);
    // The intersection also removes what lies left and right of the clip, which limitRows doesn't
    // touch.
    return shape ? dizShapeIntersect(shape, clip) : dizShapeEmpty();
}

DrunShapePtr makeShapeFromPath(IEDLClassFactory* factory, IDOMPathNode& path, const Matrix& transform,
                               float resolution) {
    // The geometry's own transform is left out here, because makeShapeFromGeometry applies it.
    Matrix toPage = concat(path.getRenderTransform(), transform);
    DrunShapePtr result = dizShapeEmpty();
    // Returns false when the geometry can't be read.
    auto add = [&](const shared_ptr<IDOMPathGeometry>& geometry, auto combine) {
        DrunShapePtr shape = makeShapeFromGeometry(*geometry, toPage, resolution);
        if (shape)
            result = combine(result, shape);
        return bool(shape);
    };
    shared_ptr<IDOMPathGeometry> geometry = path.getGeometry(), clip = path.getClip();
    if (geometry && path.getStroke()) {
        double scale = resolution / 96.0;
        Matrix toPixels = concat(toPage, Matrix{scale, 0, 0, scale, 0, 0});
        if (!add(strokeGeometry(factory, *geometry, toPixels, getStrokeStyle(path)), dizShapeUnion))
            return nullptr;
    }
    if (geometry && path.getFill() && !add(geometry, dizShapeUnion))
        return nullptr;
    // The clip comes last, so that it cuts both stroke and fill. When nothing was painted it isn't
    // read, and a clip that can't be read then gives the empty shape instead of null.
    if (clip && !result->isEmpty() && !add(clip, dizShapeIntersect))
        return nullptr;
    return result;
}

} // namespace DIZ
