/*
 * Converts the parts of an annotation that are positions or lengths between PDF dictionaries and
 * the units used in memory, and turns them with the page. A caller reads the rectangle first and
 * makes its corner the origin. Each geometry then keeps its points relative to that corner, and
 * gets the present corner again for writing. Entries of the wrong form mostly throw, except in
 * CLooseGeometry, which passes over what it can't use. Nothing here takes a lock, so the
 * annotation that owns the geometry has to hold its own.
 */
#include "drunvexa/pdfdoc/annotations/annotationgeometry.h"

#include "controller/edlerror.h"

#include <algorithm>
#include <cmath>
#include <numeric>

using namespace DIZ;

namespace DrunVexa {

namespace {

// Returns no value for what is no array.
std::optional<std::vector<double>> numbersOf(const CPlacedDictionary& from, const shared_ptr<IPDFObject>& value) {
    // Tested apart from the numbers, so that a missing entry can be told from a broken one: the
    // first gives no value, the second throws below.
    if (!dynamicCast<IPDFArray>(from.resolve(value)))
        return std::nullopt;
    const auto numbers = readNumbers(value, from.resolve);
    if (!numbers)
        throwError(errUndefined);
    return numbers;
}

// Zeros when the entry is no array.
template<size_t count> std::array<double, count> readLengths(const CPlacedDictionary& from, const char* key) {
    std::array<double, count> lengths{};
    if (const auto numbers = numbersOf(from, from.dictionary.get(key))) {
        // A list that is present must be complete; two numbers for /RD are an error, not two
        // insets and two zeros.
        if (numbers->size() != count)
            throwError(errUndefined);
        std::ranges::transform(*numbers, lengths.begin(), [&](double v) { return from.space.fromPdfLength(v); });
    }
    return lengths;
}

// Zeros aren't written.
void writeLengths(const CPlacedDictionary& to, const char* key, std::vector<double> lengths) {
    // Removed in any case, or lengths that have been set back to zero would leave the old entry in
    // the dictionary.
    to.dictionary.remove(key);
    // One length that isn't zero is enough to write the whole list, zeros included, as the
    // position tells which length it is.
    if (std::ranges::all_of(lengths, [](double length) { return length == 0; }))
        return;
    for (double& length : lengths)
        length = to.space.toPdfLength(length);
    to.dictionary.put(key, makeRealArray(lengths));
}

float readLength(const CPlacedDictionary& from, const char* key) {
    const shared_ptr<IPDFObject> value = from.dictionary.get(key);
    // A missing entry counts as 0, while one that is there but is no number throws.
    const std::optional<double> length = value ? readNumber(value, from.resolve) : 0;
    if (!length)
        throwError(errUndefined);
    return float(from.space.fromPdfLength(*length));
}

// The caller decides what is needed, since a zero sometimes has to be written for the sake of
// another entry.
void writeLength(const CPlacedDictionary& to, const char* key, float length, bool needed) {
    to.dictionary.remove(key);
    if (needed)
        to.dictionary.put(key, IPDFReal::create(to.space.toPdfLength(length)));
}

// Gives an empty list for a missing entry, and throws if a coordinate has no partner.
std::vector<Point> readPointList(const CPlacedDictionary& from, const shared_ptr<IPDFObject>& value) {
    const std::vector<double> numbers = numbersOf(from, value).value_or(std::vector<double>());
    if (numbers.size() % 2)
        throwError(errUndefined);
    return from.space.makePoints(numbers, from.origin);
}

// An empty list isn't written.
void writePointList(const CPlacedDictionary& to, const char* key, std::span<const Point> points) {
    to.dictionary.remove(key);
    if (!points.empty())
        to.dictionary.put(key, to.space.makePointArray(points, to.origin));
}

void turnPoints(std::span<Point> points, const Matrix& matrix) {
    for (Point& point : points)
        point = matrix.map(point);
}

} // namespace

void CQuadGeometry::read(const CPlacedDictionary& from) {
    const auto numbers = numbersOf(from, from.dictionary.get("QuadPoints"));
    const std::vector<Point> points = numbers ? from.space.makePoints(*numbers, from.origin) : std::vector<Point>();
    // Corners that don't fill a quad are dropped without an error: 20 numbers are 10 points, which
    // give two quads and leave two points over.
    for (size_t i = 0; i + 4 <= points.size(); i += 4)
        quads.push_back({points[i], points[i + 1], points[i + 2], points[i + 3]});
}

// The corners go out in the order in which they were read, which isn't normalised anywhere here.
void CQuadGeometry::write(const CPlacedDictionary& to) const {
    std::vector<Point> points;
    for (const CQuadPoint& quad : quads)
        points.insert(points.end(), quad.begin(), quad.end());
    writePointList(to, "QuadPoints", points);
}

void CQuadGeometry::turn(const Matrix& matrix) {
    for (CQuadPoint& quad : quads)
        turnPoints(quad, matrix);
}

void CTextQuadGeometry::read(const CPlacedDictionary& from) {
    CQuadGeometry::read(from);
    // This is a whole-number division, giving 21474836, so a hundred times any coordinate that is
    // kept still fits into an int32_t.
    constexpr double farthest = INT32_MAX / 100; // Larger pages are refused.
    // One distant corner removes the whole quad. The test asks for what is near, so NaN and
    // infinity fail it as well.
    std::erase_if(quads, [](const CQuadPoint& quad) {
        return !std::ranges::all_of(
            quad, [](const Point& corner) { return std::abs(corner.x) < farthest && std::abs(corner.y) < farthest; });
    });
}

void CLineGeometry::read(const CPlacedDictionary& from) {
    const std::vector<Point> ends = readPointList(from, from.dictionary.get("L"));
    // A missing /L ends here too, because it was read as an empty list.
    if (ends.size() != 2)
        throwError(errUndefined);
    start = ends[0];
    end = ends[1];
    leaderLength = readLength(from, "LL");
    leaderExtension = readLength(from, "LLE");
    leaderOffset = readLength(from, "LLO");
    const auto [right, up] = readLengths<2>(from, "CO");
    // PDF counts the vertical offset upwards, and the members count downwards. At equal scale, [5
    // 10] is kept as (5, -10), and write changes the sign back.
    captionOffset = {float(right), float(-up)};
}

void CLineGeometry::write(const CPlacedDictionary& to) const {
    writePointList(to, "L", std::array{start, end});
    // PDF requires /LL wherever /LLE is present, so a length of 0 is written along with an
    // extension.
    writeLength(to, "LL", leaderLength, leaderLength != 0 || leaderExtension != 0);
    writeLength(to, "LLE", leaderExtension, leaderExtension != 0);
    writeLength(to, "LLO", leaderOffset, leaderOffset != 0);
    writeLengths(to, "CO", {captionOffset.x, -captionOffset.y});
}

// The leader lengths and the caption's offset are measured relative to the line, so they follow
// its ends and stay unchanged.
void CLineGeometry::turn(const Matrix& matrix) {
    start = matrix.map(start);
    end = matrix.map(end);
}

void CPolyGeometry::read(const CPlacedDictionary& from) {
    vertices = readPointList(from, from.dictionary.get("Vertices"));
}

void CPolyGeometry::write(const CPlacedDictionary& to) const {
    // Written even when there are no points, unlike the optional lists that go through
    // writePointList.
    to.dictionary.put("Vertices", to.space.makePointArray(vertices, to.origin));
}

void CPolyGeometry::turn(const Matrix& matrix) { turnPoints(vertices, matrix); }

void CInkGeometry::read(const CPlacedDictionary& from) {
    const auto list = dynamicCast<IPDFArray>(from.resolve(from.dictionary.get("InkList")));
    // Without an /InkList the list is null, and the loop ends at once with no strokes.
    for (uint32_t i = 0; list && i < list->getLength(); ++i) {
        const auto stroke = dynamicCast<IPDFArray>(from.resolve(list->get(i)));
        // Has to be checked here, since readPointList would take anything but an array for an
        // empty stroke.
        if (!stroke)
            throwError(errUndefined);
        strokes.push_back(readPointList(from, stroke));
    }
}

void CInkGeometry::write(const CPlacedDictionary& to) const {
    const shared_ptr<IPDFArray> list = IPDFArray::create(0);
    // A stroke without points is written as an empty array, so the number of strokes stays the
    // same.
    for (const std::vector<Point>& stroke : strokes)
        list->append(to.space.makePointArray(stroke, to.origin));
    to.dictionary.put("InkList", list);
}

void CInkGeometry::turn(const Matrix& matrix) {
    for (std::vector<Point>& stroke : strokes)
        turnPoints(stroke, matrix);
}

void CInsetGeometry::read(const CPlacedDictionary& from) {
    const auto [left, top, right, bottom] = readLengths<4>(from, "RD");
    differences = {left, top, right, bottom};
}

void CInsetGeometry::write(const CPlacedDictionary& to) const {
    writeLengths(to, "RD", {differences.left, differences.top, differences.right, differences.bottom});
}

// The matrix turns by whole quarters.
void CInsetGeometry::turn(const Matrix& matrix) {
    // These names refer to the members of differences itself. Each braced list below is a complete
    // new value before it is assigned, so no side is overwritten before it has been read.
    const auto& [left, top, right, bottom] = differences;
    // The signs tell the angle: a is negative only at 180 degrees, b is positive at 90 and
    // negative at 270. Insets of 1, 2, 3, 4 for left, top, right, bottom become 4, 1, 2, 3 at 90
    // degrees, as the bottom side comes to lie on the left.
    if (matrix.a < 0)
        differences = {right, bottom, left, top};
    else if (matrix.b > 0)
        differences = {bottom, left, top, right};
    else if (matrix.b < 0)
        differences = {top, right, bottom, left};
}

void CFreeTextGeometry::read(const CPlacedDictionary& from) {
    callout = readPointList(from, from.dictionary.get("CL"));
    // A callout has two points or three with a knee; none at all means that there is no callout.
    if (callout.size() == 1 || callout.size() > 3)
        throwError(errUndefined);
    CInsetGeometry::read(from);
}

void CFreeTextGeometry::write(const CPlacedDictionary& to) const {
    CInsetGeometry::write(to);
    writePointList(to, "CL", callout);
}

void CFreeTextGeometry::turn(const Matrix& matrix) {
    CInsetGeometry::turn(matrix);
    turnPoints(callout, matrix);
}

// Tries the entries of all kinds, whatever the annotation is, and leaves out those that don't hold
// usable numbers instead of throwing.
void CLooseGeometry::read(const CPlacedDictionary& from) {
    const auto readPoints = [&from](const shared_ptr<IPDFObject>& value) {
        return from.space.makePoints(readNumbers(value, from.resolve).value_or(std::vector<double>()), from.origin);
    };
    // Makes a list for each key, even an empty one, which write then skips.
    for (const char* key : {"L", "Vertices", "CL", "QuadPoints"})
        points[key] = readPoints(from.dictionary.get(key));
    for (const char* key : {"RD", "CO"})
        for (const double length : readNumbers(from.dictionary.get(key), from.resolve).value_or(std::vector<double>()))
            lengthLists[key].push_back(from.space.fromPdfLength(length));
    for (const char* key : {"LL", "LLE", "LLO"})
        if (const auto length = readNumber(from.dictionary.get(key), from.resolve))
            lengths[key] = from.space.fromPdfLength(*length);
    const auto list = dynamicCast<IPDFArray>(from.resolve(from.dictionary.get("InkList")));
    for (uint32_t i = 0; list && i < list->getLength(); ++i)
        if (std::vector<Point> stroke = readPoints(list->get(i)); !stroke.empty())
            strokes.push_back(std::move(stroke));
}

// Removes nothing, so an entry that couldn't be read stays in the dictionary as it was found.
void CLooseGeometry::write(const CPlacedDictionary& to) const {
    for (const auto& [key, list] : points)
        if (!list.empty())
            to.dictionary.put(key, to.space.makePointArray(list, to.origin));
    // Takes a copy, as the lengths are converted in place and the members must keep their own
    // units.
    for (auto [key, list] : lengthLists) {
        for (double& length : list)
            length = to.space.toPdfLength(length);
        to.dictionary.put(key, makeRealArray(list));
    }
    for (const auto& [key, length] : lengths)
        to.dictionary.put(key, IPDFReal::create(to.space.toPdfLength(length)));
    // The condition matters because the ink geometry writes /InkList even without strokes, which
    // would add the entry to annotations of other kinds.
    if (!strokes.empty())
        CInkGeometry{strokes}.write(to);
}

void CLooseGeometry::turn(const Matrix& matrix) {
    for (auto& [key, list] : points)
        turnPoints(list, matrix);
    for (std::vector<Point>& stroke : strokes)
        turnPoints(stroke, matrix);
}

// ----- what all kinds have

Rect readAnnotationRect(const CPlacedDictionary& from) {
    // The only entry here that every kind must have. A missing one gets an error of its own, apart
    // from that for a wrong count of numbers.
    const auto corners = numbersOf(from, from.dictionary.get("Rect"));
    if (!corners)
        throwError(errInvalidAnnotation, "Annotation has no Rect entry");
    if (corners->size() != 4)
        throwError(errUndefined);
    return from.space.makeRect(std::span(*corners).first<4>());
}

CBorderStyle readBorderStyle(const CPlacedDictionary& from) {
    // Without a border in the dictionary, the defaults of CPDFBorder apply and are converted like
    // given values.
    const CPDFBorder given = readBorder(from.dictionary, from.resolve).value_or(CPDFBorder());
    CBorderStyle border{float(from.space.fromPdfLength(given.width)), given.style, {}};
    for (const double dash : given.dashes)
        border.dashes.push_back(float(from.space.fromPdfLength(dash)));
    return border;
}

void checkBorderStyle(const CBorderStyle& border) {
    const std::vector<float>& dashes = border.dashes;
    // The negated comparisons refuse NaN along with negative numbers. Dashes may contain zeros but
    // not consist of them: [3 0] passes, [0 0] would never advance along the line, and an empty
    // list means no dashes. As none is negative, a sum of 0 proves that all are 0.
    if (border.style < CBorderStyle::eSolid || border.style > CBorderStyle::eUnderline || !(border.width >= 0) ||
        std::ranges::any_of(dashes, [](float dash) { return !(dash >= 0); }) ||
        (!dashes.empty() && std::reduce(dashes.begin(), dashes.end()) == 0))
        throwError(errBadArguments);
}

void writeBorderStyle(IEDLClassFactory* factory, const CPlacedDictionary& to, const CBorderStyle& border,
                      IAnnotation::eAnnotationType type) {
    // The usual border is written only where the dictionary named one. Without a word of it pdftoppm 22.12, MuPDF 1.21
    // and Ghostscript 10.00 draw it all the same, but viewers in browsers are said to draw none.
    const bool isGiven = to.dictionary.get("Border") || to.dictionary.get("BS");
    to.dictionary.remove("Border");
    to.dictionary.remove("BS");
    // The usual width is one PDF unit, converted and rounded to float just as readBorderStyle does
    // it, so a border read at the same scale compares equal.
    if (!isGiven && border == CBorderStyle{float(to.space.fromPdfLength(1)), CBorderStyle::eSolid, {}})
        return;
    CPDFBorder written;
    written.width = to.space.toPdfLength(border.width);
    written.style = border.style;
    for (const float dash : border.dashes)
        written.dashes.push_back(to.space.toPdfLength(dash));
    using enum IAnnotation::eAnnotationType;
    // PDF defines /BS for these kinds only. The others get /Border, which any annotation may have.
    constexpr std::array withStyles{eCircle, eFreeText, eInk, eLine, eLink, ePolygon, ePolyLine, eSquare, eWidget};
    if (std::ranges::find(withStyles, type) != withStyles.end())
        to.dictionary.put("BS", makeBorderStyleDictionary(factory, written));
    else
        to.dictionary.put("Border", makeBorderArray(written));
}

// Turns clockwise, with y pointing down, and shifts the result back to start at (0, 0). Width and
// height are those before the turn. At 90 degrees on 600 by 800, (0, 0) goes to (800, 0) and (0,
// 800) to (0, 0), which makes an area of 800 by 600.
Matrix rotationMatrix(uint16_t degrees, double width, double height) {
    switch (degrees) {
    case 90:
        return {0, 1, -1, 0, height, 0};
    case 180:
        return {-1, 0, 0, -1, width, height};
    case 270:
        return {0, -1, 1, 0, 0, width};
    // Refuses 0 and 360 as well, so callers have to handle the case without a turn themselves.
    default:
        throwError(errBadArguments);
    }
}

} // namespace DrunVexa
