/*
 * Converts numbers, places, colours, borders, widget looks and sounds between PDF objects and
 * plain records. Reading rests on readNumber and readNumbers, which resolve references and return
 * no value for unsuitable input; the callers then choose a default, skip the entry or give up.
 * Lists of numbers are written through makeRealArray. The members of CPDFPageSpace turn the y axis
 * and change the units on the way, while the free makeRectArray takes coordinates that are in user
 * space already. The functions share no changing state, so they need no order of calls.
 */
#include "drunvexa/pdfdoc/annotations/annotationvalues.h"

#include "controller/edlerror.h"
#include "dom/paint/domcolorspace.h"

using namespace DIZ;

namespace DrunVexa {

// ----- numbers

std::optional<double> readNumber(const shared_ptr<IPDFObject>& value, const PDFResolver& resolve) {
    const shared_ptr<IPDFObject> object = resolve(value);
    double number;
    // The order of the tests matters: number has no value until getDouble has succeeded.
    if (!object || !object->getDouble(number) || !std::isfinite(number))
        return std::nullopt;
    return number;
}

// One bad element voids the whole list, so positions never shift. An empty array is not a failure:
// it gives an empty list, which callers must tell from no value.
std::optional<std::vector<double>> readNumbers(const shared_ptr<IPDFObject>& value, const PDFResolver& resolve) {
    const auto array = dynamicCast<IPDFArray>(resolve(value));
    if (!array)
        return std::nullopt;
    std::vector<double> numbers;
    for (uint32_t i = 0; i < array->getLength(); ++i) {
        const std::optional<double> number = readNumber(array->get(i), resolve);
        if (!number)
            return std::nullopt;
        numbers.push_back(*number);
    }
    return numbers;
}

shared_ptr<IPDFArray> makeRealArray(std::span<const double> numbers) {
    const shared_ptr<IPDFArray> array = IPDFArray::create(0);
    for (const double number : numbers)
        array->append(IPDFReal::create(number));
    return array;
}

// ----- places

shared_ptr<IPDFArray> makeRectArray(const Rect& rect) {
    return makeRealArray({{rect.x, rect.y, rect.x + rect.width, rect.y + rect.height}});
}

// Maps the origin as a point and divides the conversion factors by the stretch of their axis. With
// a matrix that doubles both axes, a factor of 0.5 becomes 0.25: a distance of 10 units that meant
// 5 is now 20 units long and still means 5. The matrix must not flatten an axis, because its
// length is the divisor.
shared_ptr<IPDFDictionary> moveMeasure(IPDFDictionary& measure, const Matrix& matrix, const PDFResolver& resolve) {
    const auto moved = dynamicCast<IPDFDictionary>(measure.clone());
    if (const auto origin = readNumbers(measure.get("O"), resolve); origin && origin->size() == 2) {
        const Point place = matrix.map({(*origin)[0], (*origin)[1]});
        moved->put("O", makeRealArray({{place.x, place.y}}));
    }
    const std::pair<const char*, double> scales[] = {{"X", std::hypot(matrix.a, matrix.b)},
                                                     {"Y", std::hypot(matrix.c, matrix.d)}};
    for (const auto& [key, scale] : scales) {
        const auto formats = dynamicCast<IPDFArray>(resolve(measure.get(key)));
        // Only the first format converts from units of the page. Those after it divide up the unit
        // before them, so they stay as they are.
        const auto first = formats && formats->getLength() > 0 ? dynamicCast<IPDFDictionary>(resolve(formats->get(0)))
                                                               : shared_ptr<IPDFDictionary>();
        const std::optional<double> factor = first ? readNumber(first->get("C"), resolve) : std::nullopt;
        if (!factor)
            continue;
        // The formats may be reached through references that the original measure still uses. Both
        // the dictionary and its list are therefore cloned before they are changed.
        const auto scaled = dynamicCast<IPDFDictionary>(first->clone());
        scaled->put("C", IPDFReal::create(*factor / scale));
        const auto list = dynamicCast<IPDFArray>(formats->clone());
        list->set(0, scaled);
        moved->put(key, list);
    }
    return moved;
}

CPDFPageSpace CPDFPageSpace::ofBoxInPoints(const Rect& box, double userUnit) {
    // The negated comparison refuses NaN as well as zero and negative units.
    if (!(userUnit > 0))
        throwError(errBadArguments);
    // A box may have a negative size. With x = 300, a width of -200 and a user unit of 2, the left
    // edge is min(300, 100) / 2 = 50 and the width is 100.
    return {{std::min(box.x, box.x + box.width) / userUnit, std::min(box.y, box.y + box.height) / userUnit,
             std::abs(box.width) / userUnit, std::abs(box.height) / userUnit},
            userUnit};
}

// Accepts any two opposite corners. {300, 500, 100, 700} gives left 100, right 300, bottom 500 and
// top 700. The PDF's y axis points up, so the result's origin comes from the left and the top.
Rect CPDFPageSpace::makeRect(std::span<const double, 4> corners) const {
    const auto [left, right] = std::minmax(corners[0], corners[2]);
    const auto [bottom, top] = std::minmax(corners[1], corners[3]);
    const Point origin = fromPdfPoint({left, top});
    return {origin.x, origin.y, fromPdfLength(right - left), fromPdfLength(top - bottom)};
}

shared_ptr<IPDFArray> CPDFPageSpace::makeRectArray(const Rect& rect) const {
    // These are the lower left and upper right corners, counted from the rectangle's own origin,
    // which makePointArray adds again.
    const Point corners[] = {{0, rect.height}, {rect.width, 0}};
    return makePointArray(corners, {rect.x, rect.y});
}

// A last number without a partner is ignored, so five numbers give two points. To get the same
// numbers back, makePointArray needs the same origin.
std::vector<Point> CPDFPageSpace::makePoints(std::span<const double> numbers, const Point& origin) const {
    std::vector<Point> points;
    for (size_t i = 0; i + 1 < numbers.size(); i += 2) {
        const Point point = fromPdfPoint({numbers[i], numbers[i + 1]});
        points.push_back({point.x - origin.x, point.y - origin.y});
    }
    return points;
}

shared_ptr<IPDFArray> CPDFPageSpace::makePointArray(std::span<const Point> points, const Point& origin) const {
    std::vector<double> numbers;
    for (const Point& point : points) {
        const Point onPage = toPdfPoint({point.x + origin.x, point.y + origin.y});
        numbers.insert(numbers.end(), {onPage.x, onPage.y});
    }
    return makeRealArray(numbers);
}

// ----- colours

shared_ptr<IDOMColor> createDeviceColor(IEDLClassFactory* factory, std::span<const double> components) {
    const shared_ptr<IDOMColorSpace> space = createDeviceSpace(factory, int64_t(components.size()));
    // This must come before the copy, as values has room for only four components.
    if (!space)
        return nullptr;
    double values[4];
    std::ranges::transform(components, values, [](double value) { return std::clamp(value, 0.0, 1.0); });
    return IDOMColor::createFromValues(factory, space, 1, values);
}

shared_ptr<IDOMColor> readColor(IEDLClassFactory* factory, const shared_ptr<IPDFObject>& value,
                                const PDFResolver& resolve) {
    const auto components = readNumbers(value, resolve);
    return components ? createDeviceColor(factory, *components) : nullptr;
}

bool isDeviceColor(const IDOMColor& color) {
    const shared_ptr<IDOMColorSpace> space = color.getColorSpace();
    if (!space)
        return false;
    const eColorSpaceType type = space->getColorSpaceType();
    return type == eColorSpaceDeviceRGB || type == eColorSpaceDeviceGray || type == eColorSpaceDeviceCMYK;
}

shared_ptr<IPDFArray> makeColorArray(const IDOMColor& color) {
    // This also refuses a colour without a colour space, which the loop below relies on.
    if (!isDeviceColor(color))
        throwError(errBadArguments);
    std::vector<double> components;
    for (uint32_t i = 0; i < color.getColorSpace()->getNumComponents(); ++i)
        components.push_back(color.getComponentValue(i));
    return makeRealArray(components);
}

// ----- borders

namespace {

// A name's position is the value of its style, both in reading and in writing, so the order must
// match eBorderStyle.
constexpr std::string_view borderStyleNames[] = {"S", "D", "B", "I", "U"};

} // namespace

std::optional<CPDFBorder> readBorder(const IPDFDictionary& annotation, const PDFResolver& resolve) {
    CPDFBorder border;
    shared_ptr<IPDFObject> dashes;
    // A /BS dictionary hides /Border even if it is empty, and then gives a solid border of width
    // 1.
    if (const auto style = dynamicCast<IPDFDictionary>(resolve(annotation.get("BS")))) {
        border.width = readNumber(style->get("W"), resolve).value_or(1);
        if (const auto name = dynamicCast<IPDFName>(resolve(style->get("S")))) {
            const auto found = std::ranges::find(borderStyleNames, name->getValue());
            if (found != std::end(borderStyleNames))
                border.style = CBorderStyle::eBorderStyle(found - borderStyleNames);
        }
        dashes = dynamicCast<IPDFArray>(resolve(style->get("D")));
    } else if (const auto array = dynamicCast<IPDFArray>(resolve(annotation.get("Border")))) {
        // A shorter array keeps the defaults. [0 0 2 [4 2]] gives a width of 2 and the dashed
        // style with dashes of 4 and 2.
        if (array->getLength() >= 3) {
            border.horizontalCornerRadius = readNumber(array->get(0), resolve).value_or(0);
            border.verticalCornerRadius = readNumber(array->get(1), resolve).value_or(0);
            border.width = readNumber(array->get(2), resolve).value_or(1);
        }
        // An empty pattern stands for a solid line.
        const auto pattern = array->getLength() >= 4 ? dynamicCast<IPDFArray>(resolve(array->get(3))) : nullptr;
        if (pattern && pattern->getLength() > 0) {
            dashes = pattern;
            border.style = CBorderStyle::eDashed;
        }
    } else {
        return std::nullopt;
    }
    // The style decides, so a /D beside another style is ignored. A dashed border without an array
    // of dashes stays dashed, with an empty list.
    if (border.style == CBorderStyle::eDashed && dashes) {
        std::optional<std::vector<double>> lengths = readNumbers(dashes, resolve);
        if (lengths) {
            border.dashes = std::move(*lengths);
        } else {
            border.width = 0;
            border.style = CBorderStyle::eSolid;
        }
    }
    return border;
}

// This form has no place for the corner radii, which only makeBorderArray writes.
shared_ptr<IPDFDictionary> makeBorderStyleDictionary(IEDLClassFactory* factory, const CPDFBorder& border) {
    const shared_ptr<IPDFDictionary> style = IPDFDictionary::create(factory);
    style->put("W", IPDFReal::create(border.width));
    style->put("S", IPDFName::create(factory, CEDLString(borderStyleNames[border.style])));
    if (border.style == CBorderStyle::eDashed && !border.dashes.empty())
        style->put("D", makeRealArray(border.dashes));
    return style;
}

// The array can tell only solid from dashed, by whether there is a fourth element. The other
// styles need the dictionary.
shared_ptr<IPDFArray> makeBorderArray(const CPDFBorder& border) {
    const shared_ptr<IPDFArray> array =
        makeRealArray(std::array{border.horizontalCornerRadius, border.verticalCornerRadius, border.width});
    if (border.style == CBorderStyle::eDashed && !border.dashes.empty())
        array->append(makeRealArray(border.dashes));
    return array;
}

// ----- widgets

CPDFWidgetLook readWidgetLook(IEDLClassFactory* factory, const IPDFDictionary& characteristics,
                              const PDFResolver& resolve) {
    CPDFWidgetLook look;
    if (const auto rotation = dynamicCast<IPDFInteger>(resolve(characteristics.get("R"))))
        look.rotation = rotation->getValue();
    look.borderColor = readColor(factory, characteristics.get("BC"), resolve);
    look.backgroundColor = readColor(factory, characteristics.get("BG"), resolve);
    look.normalCaption = readText(resolve(characteristics.get("CA")));
    look.rolloverCaption = readText(resolve(characteristics.get("RC")));
    look.alternateCaption = readText(resolve(characteristics.get("AC")));
    return look;
}

// The colours must be in a device space, or makeColorArray throws.
shared_ptr<IPDFDictionary> makeWidgetLookDictionary(IEDLClassFactory* factory, const CPDFWidgetLook& look) {
    const shared_ptr<IPDFDictionary> dictionary = IPDFDictionary::create(factory);
    if (look.rotation)
        dictionary->put("R", IPDFInteger::create(look.rotation));
    if (look.borderColor)
        dictionary->put("BC", makeColorArray(*look.borderColor));
    if (look.backgroundColor)
        dictionary->put("BG", makeColorArray(*look.backgroundColor));
    for (const auto& [key, caption] : {std::pair{"CA", &look.normalCaption}, std::pair{"RC", &look.rolloverCaption},
                                       std::pair{"AC", &look.alternateCaption}}) {
        if (!caption->empty())
            dictionary->put(key, IPDFString::createTextString(*caption));
    }
    return dictionary;
}

// ----- sounds

std::optional<IDOMAudioFile::Data> readSoundStream(IPDFStream& sound, const PDFResolver& resolve) {
    const auto getInteger = [&](const char* key, int32_t otherwise) {
        const auto number = dynamicCast<IPDFInteger>(resolve(sound.get(key)));
        return number ? number->getValue() : otherwise;
    };
    IDOMAudioFile::Data data;
    const shared_ptr<IRAInputStream> samples = sound.getRAInputStream();
    // The rate has no default: -1 stands for a missing one and is refused below. Channels and bits
    // fall back to 1 and 8.
    const double rate = readNumber(sound.get("R"), resolve).value_or(-1);
    data.channels = getInteger("C", 1);
    data.bitsPerSample = getInteger("B", 8);
    if (!samples || rate < 0 || rate >= INT32_MAX || data.channels < 1 || data.bitsPerSample < 1)
        return std::nullopt;
    // Rounds to the nearest whole rate, so 22050.6 gives 22051. The bound above leaves room for
    // the added half.
    data.sampleRate = int32_t(rate + 0.5);
    constexpr std::string_view encodings[] = {"Raw", "Signed", "ALaw", "muLaw"};
    const auto name = dynamicCast<IPDFName>(resolve(sound.get("E")));
    // A missing /E counts as /Raw, while an unknown name leaves the encoding that Data starts
    // with. /ALaw is at 2 and becomes eEncodingRaw + 2.
    const auto encoding = std::ranges::find(encodings, name ? name->getValue() : "Raw");
    if (encoding != std::end(encodings))
        data.encoding = IDOMAudioFile::eEncoding(IDOMAudioFile::eEncodingRaw + (encoding - encodings));
    data.addHeader = true;
    data.stream = samples;
    // The stream is open only while its length is asked for, and goes to the caller closed.
    samples->open();
    data.length = samples->getLength();
    samples->close();
    return data;
}

} // namespace DrunVexa
