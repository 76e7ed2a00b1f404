/*
 * Turns linear and radial gradient brushes into shading brushes, tiling patterns or a plain mean
 * colour. Building a shading first normalises the brush's own stops: they get one colour space,
 * ascending offsets and a stop at both 0 and 1. From those stops a function from 0 to 1 is made,
 * either stitched from linear pieces or, for very many stops, as a table. Repeating and reflecting
 * brushes then repeat that function, or lay copies of one shading side by side. The methods hold
 * the brush's lock while they call each other, and some of those take it again, so the lock must
 * allow the same thread to enter twice.
 */
#include "dom/paint/domgradient.h"

#include "common/libcmm/colormanager.h"
#include "dom/domclone.h"
#include "dom/domrecord.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/dombrushimpl.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "dom/geometry/domgeometry.h"
#include "dom/nodes/domgroup.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"
#include "dom/paint/domshading.h"
#include "dom/paint/domshadingimpl.h"
#include "dom/paint/domtilingbrush.h"
#include "dom/resources/domiccprofile.h"

#include <cmath>
#include <deque>
#include <numbers>

namespace DIZ {

DOM_RECORD_BODY(IDOMGradientStop::Data, Data);
DOM_RECORD_BODY(IDOMLinearGradientBrush::Data, Data);
DOM_RECORD_BODY(IDOMRadialGradientBrush::Data, Data);

// ---- Stops

class CDOMGradientStop : public IDOMGradientStop {
public:
    const CClassID& getClassID() const override { return classid::CDOMGradientStop; }
    // Takes over the record only if it is of the right type and has a colour. The cast also gives
    // null for null parameters, so those are refused by the same test.
    bool init(CClassParams* params) override {
        auto* record = dynamic_cast<Data*>(params);
        if (!record || !record->color)
            return false;
        m_data = *record;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneFromRecord(getClassID(), m_data, copy, factory);
    }
    // Both init and setColor refuse a null colour, so this throws only for a stop that was never
    // initialised.
    shared_ptr<IDOMColor> getColor() const override {
        if (!m_data.color)
            throwError(errBadBrush, "Gradient stop has no color");
        return m_data.color;
    }
    void setColor(const shared_ptr<IDOMColor>& color) override {
        if (!color)
            throwError(errBadArguments);
        m_data.color = color;
    }
    double getOffset() const override { return m_data.offset; }
    // Offsets outside 0 to 1 are allowed here. They still count later, because normalize mixes the
    // colours at 0 and 1 from the stops on either side of them.
    void setOffset(double offset) override { m_data.offset = offset; }

private:
    Data m_data;
};

// Arguments that are null throw here instead of giving a null stop, so callers can put the result
// straight into a list.
shared_ptr<IDOMGradientStop> IDOMGradientStop::create(IEDLClassFactory* factory, const shared_ptr<IDOMColor>& color,
                                                      double offset) {
    if (!factory || !color)
        throwError(errBadArguments);
    Data data;
    data.offset = offset;
    data.color = color;
    return createFromRecord<IDOMGradientStop>(factory, classid::CDOMGradientStop, data);
}

namespace {

using Stops = IDOMGradientBrush::Stops;
using eInterpolationMode = IDOMGradientBrush::eInterpolationMode;
using eSpreadMethod = IDOMGradientBrush::eSpreadMethod;

// The gradient's own conversions treat colours in this way.
constexpr eRenderingIntent intent = eIntentRelativeColorimetric;
constexpr eBlackPointCompensation compensation = eBPCDefault;

// Only eSRgbLinear mixes in sRGB. Other modes take scRGB, whose components are linear in light, so
// the middle between black and white comes out lighter there.
shared_ptr<IDOMColorSpace> getInterpolationSpace(IEDLClassFactory* factory, eInterpolationMode mode) {
    if (mode == IDOMGradientBrush::eSRgbLinear)
        return IDOMColorSpacesRGB::create(factory);
    return IDOMColorSpacescRGB::create(factory);
}

// The complaint becomes the text of the error. Callers use the result without a test, so it must
// not be null.
shared_ptr<IDOMColorSpace> getSpace(const IDOMGradientStop& stop, const char* complaint) {
    shared_ptr<IDOMColorSpace> space = stop.getColor()->getColorSpace();
    if (!space)
        throwError(errBadBrush, complaint);
    return space;
}

// Stops of different spaces meet in the first one's. A space of one component gives way to a later one of more, since
// it would turn all of their colours gray.
shared_ptr<IDOMColorSpace> getCommonSpace(const Stops& stops) {
    // The search ends at the first space with several components. Stops in gray, CMYK and RGB, in
    // this order, therefore meet in CMYK.
    for (const shared_ptr<IDOMGradientStop>& stop : stops) {
        if (shared_ptr<IDOMColorSpace> space = getSpace(*stop, "Gradient stop has no colour space");
            space->getNumComponents() > 1)
            return space;
    }
    // This is reached only if no stop has more than one component. The list must not be empty.
    return stops[0]->getColor()->getColorSpace();
}

// Changes a clone, since the colour may be shared with other stops and brushes. The parameters
// hide the two constants above, so a caller's own intent is honoured.
shared_ptr<IDOMColor> convertedCopy(IEDLClassFactory* factory, IDOMColor& color,
                                    const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent,
                                    eBlackPointCompensation compensation) {
    shared_ptr<IDOMColor> copy = cloneObject(color, factory);
    if (!colorSpacesEqual(color.getColorSpace(), space)) // No colour can be converted to inks, not even one of theirs.
        copy->convertToColorSpace(space, intent, compensation, factory);
    return copy;
}

// Makes a stop between two others, in the first one's colour space.
shared_ptr<IDOMGradientStop> interpolate(IEDLClassFactory* factory, const IDOMGradientStop& lower,
                                         const IDOMGradientStop& upper, double offset, eInterpolationMode mode) {
    // The offset must lie between the two stops. The test is written as a negation so that NaN in
    // any of the three values fails it, too.
    double from = lower.getOffset(), to = upper.getOffset();
    if (!(from <= to && from <= offset && offset <= to))
        throwError(errBadBrush, "Stops out of order, or offset out of bounds!");
    shared_ptr<IDOMColorSpace> space = getSpace(lower, "Failed to retrieve a gradient stop's color space");
    // Inks are mixed directly, without a detour through RGB, because there would be no way back.
    // The upper stop must then have the same inks already, as it does once the stops share one
    // space.
    const bool isOfInks = space->getColorSpaceType() == eColorSpaceDeviceN;
    shared_ptr<IDOMColorSpace> working = isOfInks ? space : getInterpolationSpace(factory, mode);
    auto color = convertedCopy(factory, *lower.getColor(), working, intent, compensation);
    auto other = convertedCopy(factory, *upper.getColor(), working, intent, compensation);
    // Stops at -0.25 and 0.75 give a part of 0.25 at offset 0. Two stops at one place would give 0
    // / 0, so they are mixed half and half.
    double part = from == to ? 0.5 : (offset - from) / (to - from);
    // An infinite offset turns the quotient into NaN, which clamp would pass on to the colours.
    part = std::isfinite(part) ? std::clamp(part, 0.0, 1.0) : 0.5;
    auto mix = [part](float a, float b) { return float(a * (1 - part) + b * part); };
    // With a part of 0.25, components of 0.2 and 0.6 become 0.3. The clone of the lower colour is
    // overwritten in place and serves as the result.
    for (uint32_t i = 0; i < working->getNumComponents(); ++i)
        color->setComponentValue(i, mix(color->getComponentValue(i), other->getComponentValue(i)));
    color->setAlpha(mix(color->getAlpha(), other->getAlpha()));
    // The mixture returns to the lower stop's space, so a stop inserted into a normalised list
    // fits in with its neighbours.
    return IDOMGradientStop::create(factory, convertedCopy(factory, *color, space, intent, compensation), offset);
}

// Tells whether normalize can be skipped. The list must have at least one stop.
bool areNormal(const Stops& stops) {
    bool atStart = false, atEnd = false;
    // Starting at 0 makes a negative first offset fail the test for ascending order.
    double last = 0;
    shared_ptr<IDOMColorSpace> space = stops[0]->getColor()->getColorSpace();
    for (uint32_t i = 0; i < stops.size(); ++i) {
        double offset = stops[i]->getOffset();
        // The offsets are known to ascend up to here, so if the stop two places back has the same
        // offset, the one between has it as well. Two stops at one place are a sharp change of
        // colour and are normal; a third is not.
        bool thirdInPlace = i > 1 && stops[i - 2]->getOffset() == offset;
        if (!(offset >= last && offset <= 1) || thirdInPlace ||
            !colorSpacesEqual(getSpace(*stops[i], "Unable to get colorspace"), space))
            return false;
        atStart |= offset == 0;
        atEnd |= offset == 1;
        last = offset;
    }
    return atStart && atEnd;
}

// Works in four steps: convert, sort, cut to the range from 0 to 1, and thin out stops that
// coincide. It returns a new list and leaves the given one as it was. There must be at least one
// stop.
Stops normalize(IEDLClassFactory* factory, const Stops& stops, const shared_ptr<IDOMColorSpace>& space,
                eInterpolationMode mode, eRenderingIntent intent, eBlackPointCompensation compensation) {
    // Colours are converted in copies: other brushes and threads may hold these.
    std::deque<shared_ptr<IDOMGradientStop>> list;
    for (const shared_ptr<IDOMGradientStop>& stop : stops) {
        // A stop that is already in the space goes into the list itself, not as a copy, so it must
        // not be changed below.
        if (colorSpacesEqual(getSpace(*stop, "Failed to obtain gradient stop colour space and hash"), space))
            list.push_back(stop);
        else
            list.push_back(IDOMGradientStop::create(
                factory, convertedCopy(factory, *stop->getColor(), space, intent, compensation), stop->getOffset()));
    }
    // The sort has to be stable. The order of two stops at one offset decides which colour lies
    // before the jump and which after it.
    std::stable_sort(list.begin(), list.end(),
                     [](const auto& a, const auto& b) { return a->getOffset() < b->getOffset(); });

    // After the loop this holds the last stop before 0, which is the nearest one and so decides
    // the colour at 0.
    shared_ptr<IDOMGradientStop> dropped;
    while (!list.empty() && list.front()->getOffset() < 0) {
        dropped = list.front();
        list.pop_front();
    }
    // All stops lay before 0. The nearest one's colour then fills the whole gradient, as it is set
    // at 0 here and again at 1 below.
    if (list.empty())
        list.push_front(IDOMGradientStop::create(factory, dropped->getColor(), 0));
    else if (list.front()->getOffset() > 0)
        list.push_front(dropped ? interpolate(factory, *dropped, *list.front(), 0, mode)
                                : IDOMGradientStop::create(factory, list.front()->getColor(), 0));
    // The variable is used again for the upper end. If a stop from below 0 stayed in it, it would
    // be taken for one beyond 1.
    dropped.reset();
    // The list can't run empty here, since its first stop lies at 0 by now.
    while (list.back()->getOffset() > 1) {
        dropped = list.back();
        list.pop_back();
    }
    // Stops at 0.5 and 1.5 get one halfway between them at 1. If none lay beyond 1, the last
    // colour is simply held up to the end.
    if (list.back()->getOffset() < 1)
        list.push_back(dropped ? interpolate(factory, *list.back(), *dropped, 1, mode)
                               : IDOMGradientStop::create(factory, list.back()->getColor(), 1));

    // Of several stops at one place, only the first and the last show.
    Stops result;
    // Offsets 0, 0.5, 0.5, 0.5, 1 lose the middle one of the three. The order of the tests
    // matters: the first two keep result.back() and list[i + 1] from reaching outside their lists.
    for (size_t i = 0; i < list.size(); ++i) {
        double offset = list[i]->getOffset();
        if (i == 0 || i + 1 == list.size() || result.back()->getOffset() != offset ||
            list[i + 1]->getOffset() != offset)
            result.push_back(list[i]);
    }
    return result;
}

// Sets the domain and the ranges for a function from 0 to 1 to the components of a space.
template<class Data> void setRanges(Data& data, const IDOMColorSpace& space) {
    // The ranges are appended, so the record must come without any.
    data.domain = {0, 1};
    data.numOutputs = space.getNumComponents();
    for (uint32_t i = 0; i < data.numOutputs; ++i) {
        // Each output gets a pair of values, in the order of the components. Spaces whose
        // components don't run from 0 to 1 thus keep their full range.
        const auto [min, max] = componentRangeOf(space, i);
        data.range.push_back(min);
        data.range.push_back(max);
    }
}

// A file may hold scRGB as a profile.
bool isScRGB(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space) {
    // Without a profile of three components, the type alone decides, and no colour manager has to
    // be made.
    if (space->getColorSpaceType() != eColorSpaceICCBased || space->getNumComponents() != 3)
        return space->getColorSpaceType() == eColorSpacescRGB;
    // The profiles are compared by their hashes, so a separately loaded copy of the same profile
    // is recognised.
    const shared_ptr<IColorManager> manager = IColorManager::create(factory);
    return manager->getICCProfile(space)->hashOrThrow() == manager->getScRGBProfile()->hashOrThrow();
}

// sRGB, which DeviceRGB stands for, and scRGB differ only by their curve. In the other one's components a gradient is
// no straight line.
bool isCurve(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space, eInterpolationMode mode) {
    // Spaces that are not RGB, such as CMYK, give false and are interpolated straight in their own
    // components, whatever the mode.
    const eColorSpaceType type = space->getColorSpaceType();
    return mode == IDOMGradientBrush::eSRgbLinear ? isScRGB(factory, space)
                                                  : type == eColorSpacesRGB || type == eColorSpaceDeviceRGB;
}

constexpr int curvePieces = 12; // They are straight, and stand for the curve between two stops.

// Puts further stops between each two that lie apart, so that straight pieces come close to the
// curve. Two stops at 0 and 1 become 13.
Stops followCurve(IEDLClassFactory* factory, const Stops& stops, eInterpolationMode mode) {
    Stops result{stops[0]};
    for (size_t i = 1; i < stops.size(); ++i) {
        // The cosine crowds the new stops towards both ends. Between 0 and 1 the first one lies at
        // about 0.017 and the sixth at 0.5, and the pieces in the middle are about 0.13 long.
        // Stops at one place get none between them, which keeps the jump sharp.
        const double from = stops[i - 1]->getOffset(), to = stops[i]->getOffset();
        // The curve is steepest where a component is near 0, which may be at either end.
        for (int k = 1; k < curvePieces && from != to; ++k)
            result.push_back(interpolate(factory, *stops[i - 1], *stops[i],
                                         from + (to - from) * (1 - std::cos(std::numbers::pi * k / curvePieces)) / 2,
                                         mode));
        result.push_back(stops[i]);
    }
    return result;
}

// Returns the colours of very many stops as a table. Stops at equal distances keep their places in it. Among others, it
// is finer than the pixels of a page.
shared_ptr<IDOMFunction> tabulateStops(IEDLClassFactory* factory, const Stops& stops,
                                       const shared_ptr<IDOMColorSpace>& space, eInterpolationMode mode, bool bends) {
    constexpr uint32_t fine = 1 << 16;
    // If the gradient is a curve in the target space, the table is filled in the space where it is
    // straight, and converted as a whole at the end.
    const shared_ptr<IDOMColorSpace> working = bends ? getInterpolationSpace(factory, mode) : space;
    const uint32_t pieces = stops.size() - 1, components = working->getNumComponents();
    // Evenly spaced stops need just one entry each, since the table itself is interpolated between
    // entries. A curve needs more entries, so it always takes the fine table.
    bool areEven = !bends;
    // A stop may be off its even place by up to half a step of the fine table.
    for (uint32_t i = 0; areEven && i <= pieces; ++i)
        areEven = std::abs(stops[i]->getOffset() - double(i) / pieces) * fine < 0.5;
    // The fine table has the smallest multiple of the number of pieces that is not below 65536.
    // For 3000 pieces that is 66000, or 22 steps for each, so evenly spaced stops still fall on
    // entries.
    const uint32_t last = areEven ? pieces : (fine + pieces - 1) / pieces * pieces;

    // Reads the colour directly if it is in the working space already, which saves a clone for
    // each of very many stops.
    const auto valuesOf = [&](const IDOMGradientStop& stop) {
        shared_ptr<IDOMColor> color = stop.getColor();
        if (!colorSpacesEqual(color->getColorSpace(), working))
            color = convertedCopy(factory, *color, working, intent, compensation);
        std::vector<float> values(components);
        for (uint32_t i = 0; i < components; ++i)
            values[i] = color->getComponentValue(i);
        return values;
    };
    std::vector<float> colors, from = valuesOf(*stops[0]), to = valuesOf(*stops[1]);
    // There is one entry more than there are steps, as both 0 and 1 have one. The product is taken
    // in size_t so that it can't overflow 32 bits.
    colors.reserve((size_t(last) + 1) * components);
    // The entries and the stops are walked through together. `from` and `to` hold the values of
    // stops next - 1 and next, so each stop is converted only once.
    for (uint32_t i = 0, next = 1; i <= last; ++i) {
        const double place = double(i) / last;
        // Moves on to the pair of stops around this place, and passes over pairs that lie at one
        // place. Entry 0 stays with the first pair, so it shows the first of two stops at 0. The
        // last pair is never left, so entry `last` shows the final stop.
        for (; i > 0 && next < pieces && stops[next]->getOffset() <= place; ++next) {
            from = std::move(to);
            to = valuesOf(*stops[next + 1]);
        }
        // Where the first two stops or the last two lie at one place, the outer ones go on beyond the ends.
        const double start = stops[next - 1]->getOffset(), length = stops[next]->getOffset() - start;
        const double part = length > 0 ? (place - start) / length : place;
        for (uint32_t c = 0; c < components; ++c)
            colors.push_back(float(std::lerp(from[c], to[c], part)));
    }
    if (bends) {
        // All entries are converted in one call. The number of components may change here, so the
        // result needs an array of its own.
        std::vector<float> converted((size_t(last) + 1) * space->getNumComponents());
        createColorConversion(factory, working, space, intent, compensation)(last + 1, colors.data(), converted.data());
        colors = std::move(converted);
    }
    return tabulateColors(factory, *space, std::move(colors));
}

// The function maps the place along the gradient to the space's components.
shared_ptr<IDOMFunction> createFunctionFromStops(IEDLClassFactory* factory, const Stops& given,
                                                 const shared_ptr<IDOMColorSpace>& space, eInterpolationMode mode) {
    // A normalised list has at least the stops at 0 and 1, so this catches a caller that skipped
    // normalizeStops.
    if (given.size() < 2)
        throwError(errGeneral,
                   "Invalid logic state while creating a function for gradient stops - incorrect number of stops");
    // A stitching function in PostScript has no more parts, and others would need a kilobyte for each.
    constexpr uint32_t mostParts = 2000;
    const bool bends = isCurve(factory, space, mode);
    // A curve multiplies the pieces by 12, so it goes into a table from 167 pieces on, and a
    // straight gradient from 2001 on.
    if (given.size() - 1 > mostParts / (bends ? curvePieces : 1))
        return tabulateStops(factory, given, space, mode, bends);
    const Stops stops = bends ? followCurve(factory, given, mode) : given;
    uint32_t count = space->getNumComponents();
    IDOMStitchingFunction::Data data;
    setRanges(data, *space);
    // The stops may be in another space than the function, as the caller can ask for the
    // interpolation space. Only their end colours are converted, and the pieces between them are
    // straight in the function's space.
    auto colorOf = [&](const IDOMGradientStop& stop) {
        return convertedCopy(factory, *stop.getColor(), space, intent, compensation);
    };
    shared_ptr<IDOMColor> from = colorOf(*stops[0]);
    // Each pass makes the piece that ends at stop i. `from` moves on even where no piece is made,
    // so after a jump the next piece begins with the later colour.
    for (uint32_t i = 1; i < stops.size(); ++i) {
        shared_ptr<IDOMColor> to = colorOf(*stops[i]);
        bool last = i + 1 == stops.size();
        // Two stops at one place need no piece in the middle of a gradient. At either end they do:
        // a shading that is extended goes on with its outermost colour, which would otherwise be
        // lost.
        if (stops[i]->getOffset() != stops[i - 1]->getOffset() || i == 1 || last) {
            IDOMExponentialFunction::Data part;
            setRanges(part, *space);
            // The exponent keeps its default of 1, so each piece runs straight from c0 to c1.
            for (uint32_t k = 0; k < count; ++k) {
                part.c0.push_back(from->getComponentValue(k));
                part.c1.push_back(to->getComponentValue(k));
            }
            data.functions.push_back(IDOMExponentialFunction::create(factory, part));
            // Each piece runs through the whole of its own domain from 0 to 1, however short it is
            // in the gradient.
            data.encode.push_back(0);
            data.encode.push_back(1);
            // The end of the last piece is the end of the domain and is no bound. This keeps the
            // bounds one fewer than the functions.
            if (!last)
                data.bounds.push_back(float(stops[i]->getOffset()));
        }
        from = to;
    }
    // Bounds must lie within the domain.
    CEDLVector<float>& bounds = data.bounds;
    uint32_t n = bounds.size();
    // A bound of 0 comes from two stops at the start. It is moved to 0.00001, or halfway to the
    // next bound if that lies closer, so that the bounds still ascend.
    if (n && bounds[0] == 0) {
        bounds[0] = 1e-5f;
        if (n > 1 && bounds[0] > bounds[1])
            bounds[0] = bounds[1] * 0.5f;
    }
    // This mirrors the case above for two stops at the end. An offset just below 1 may also have
    // become 1 when it was rounded to float.
    if (n && bounds[n - 1] == 1) {
        bounds[n - 1] = 0.99999f;
        if (n > 1 && bounds[n - 2] > bounds[n - 1])
            bounds[n - 1] = 1 - (1 - bounds[n - 2]) * 0.5f;
    }
    return IDOMStitchingFunction::create(factory, data);
}

// Repeats the function `count` times. If the copies are reflected, every second one runs backwards.
shared_ptr<IDOMFunction> repeatFunction(IEDLClassFactory* factory, const shared_ptr<IDOMFunction>& function,
                                        const IDOMColorSpace& space, uint32_t count, bool reflect) {
    // All copies share one function object, and only their encoding differs. The count must be at
    // least 1. For 4 copies the bounds are 0.25, 0.5 and 0.75.
    IDOMStitchingFunction::Data data;
    setRanges(data, space);
    for (uint32_t i = 0; i < count; ++i) {
        if (i)
            data.bounds.push_back(float(i) / float(count));
        data.functions.push_back(function);
        // The first copy runs forwards. A pair of 1 and 0 feeds the function from its end to its
        // start, so copies meet in the same colour.
        bool back = reflect && i % 2;
        data.encode.push_back(back ? 1 : 0);
        data.encode.push_back(back ? 0 : 1);
    }
    return IDOMStitchingFunction::create(factory, data);
}

} // namespace

// ---- What both gradients share

template<class T> class CDOMGradientImpl : public CDOMTransformableBrushImpl<T> {
public:
    using Data = typename T::Data;

    // The stops are cloned as well. If the two brushes shared them, setting a stop's colour in one
    // would change the other.
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        Data data = this->getData();
        if (!factory)
            return false;
        for (shared_ptr<IDOMGradientStop>& stop : data.stops)
            stop = cloneObject(*stop, factory);
        copy = factory->createObject(this->getClassID());
        return copy && copy->init(&data);
    }

    // The stops are hashed as they stand, so the hash may change once normalizeStops has rewritten
    // them. If a colour can't be hashed, the result is false and the state has already been
    // altered.
    bool hashInto(uint64_t& state) override {
        const Data data = this->getData();
        hashValue(this->getBrushType(), state);
        hashFields(state, data.opacity, data.colorInterpolationMode, data.spreadMethod, data.stops.size());
        hashMatrix(data.transform, state);
        hashShape(data, state);
        return std::ranges::all_of(data.stops, [&state](const shared_ptr<IDOMGradientStop>& stop) {
            hashFields(state, stop->getOffset());
            return hashHashable(*stop->getColor(), state);
        });
    }

    eInterpolationMode getColorInterpolationMode() const override { return this->get(&Data::colorInterpolationMode); }
    void setColorInterpolationMode(eInterpolationMode mode) override { this->set(&Data::colorInterpolationMode, mode); }
    eSpreadMethod getSpreadMethod() const override { return this->get(&Data::spreadMethod); }
    void setSpreadMethod(eSpreadMethod method) override { this->set(&Data::spreadMethod, method); }
    // The list is a copy, but the stops in it are the brush's own, so changing one of them changes
    // the gradient. An empty list is an error here, which spares the callers a test.
    Stops getStops() const override {
        Stops stops = this->get(&Data::stops);
        if (stops.empty())
            throwError(errBadBrush, this->getBrushType() == eRadialGradientBrush
                                        ? "Radial gradient brush has no stops"
                                        : "Linear gradient brush has no stops");
        return stops;
    }
    void setStops(const Stops& stops) override {
        if (stops.empty() || hasNull(stops))
            throwError(errBadArguments);
        this->set(&Data::stops, stops);
    }
    // The stop goes to the end of the list whatever its offset. It is sorted in when the stops are
    // normalised.
    void addStop(const shared_ptr<IDOMGradientStop>& stop) override {
        if (!stop)
            throwError(errBadArguments);
        CEDLLock lock(this->m_lock);
        this->m_data.stops.push_back(stop);
    }
    // Rewrites the brush's stops for good. Without a space the stops choose one themselves.
    void normalizeStops(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space, eRenderingIntent intent,
                        eBlackPointCompensation compensation) override {
        requireFactory(factory);
        CEDLLock lock(this->m_lock);
        Stops stops = getStops();
        const shared_ptr<IDOMColorSpace> target = space ? space : getCommonSpace(stops);
        // Stops that are normal already are left alone, so the shading methods can call this each
        // time at little cost.
        if (colorSpacesEqual(getSpace(*stops[0], "Gradient stop has no colour space"), target) && areNormal(stops))
            return;
        // The member is assigned only after normalize has succeeded. If a conversion throws, the
        // old stops are still in place, and the second attempt starts from the same list.
        const auto normalizeIn = [&](const shared_ptr<IDOMColorSpace>& common) {
            this->m_data.stops =
                normalize(factory, stops, common, this->m_data.colorInterpolationMode, intent, compensation);
        };
        try {
            normalizeIn(target);
        } catch (const IEDLError& error) {
            // Only a space chosen here may be replaced. A caller that named its own gets the
            // error, since it counts on colours in that space.
            if (space || error.getErrorCode() != errColorConversion)
                throw;
            // Some profiles, such as those of scanners, only lead away from their space.
            normalizeIn(IDOMColorSpacesRGB::create(factory));
        }
    }

protected:
    // Hashes where the gradient starts and ends.
    virtual void hashShape(const Data& data, uint64_t& state) const = 0;

    static bool hasNull(const Stops& stops) {
        return std::any_of(stops.begin(), stops.end(), [](const auto& stop) { return !stop; });
    }
    // An empty list passes, because stops can still be added. It becomes an error when getStops is
    // called.
    bool accepts(const Data& data) const override { return !hasNull(data.stops); }

    // Reads the field without locking, so the caller must hold the lock.
    bool repeats() const { return this->m_data.spreadMethod == T::eReflect || this->m_data.spreadMethod == T::eRepeat; }
    // The caller holds the lock and has normalised the stops.
    shared_ptr<IDOMColorSpace> getShadingSpace(IEDLClassFactory* factory, bool useStopColorSpace) const {
        return useStopColorSpace
                   ? getSpace(*this->m_data.stops[0], "Could not retrieve colour space from gradient stop colour")
                   : getInterpolationSpace(factory, this->m_data.colorInterpolationMode);
    }
};

// ---- Linear

class CDOMLinearGradientBrush : public CDOMGradientImpl<IDOMLinearGradientBrush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMLinearGradientBrush; }
    eBrushType getBrushType() const override { return eLinearGradientBrush; }

    Point getStartPoint() const override { return get(&Data::startPoint); }
    void setStartPoint(const Point& point) override { set(&Data::startPoint, point); }
    Point getEndPoint() const override { return get(&Data::endPoint); }
    void setEndPoint(const Point& point) override { set(&Data::endPoint, point); }

    // Returns null for a brush that repeats, unless ignoreSpread is set. The result then stands
    // for a single pass of the gradient, which other methods move, repeat or tile.
    shared_ptr<IDOMShadingPatternType2Brush> getAsShadingPatternBrush(IEDLClassFactory* factory, bool ignoreSpread,
                                                                      bool useStopColorSpace) override {
        requireFactory(factory);
        CEDLLock lock(m_lock);
        if (repeats() && !ignoreSpread)
            return nullptr;
        normalizeStops(factory, nullptr, intent, compensation);
        IDOMShadingPatternType2Brush::Data data;
        data.opacity = m_data.opacity;
        data.colorSpace = getShadingSpace(factory, useStopColorSpace);
        data.transform = m_data.transform;
        data.startPoint = m_data.startPoint;
        data.endPoint = m_data.endPoint;
        // When the spread is ignored, the end colours go on in both directions, as for padding.
        data.extendStart = data.extendEnd = ignoreSpread || m_data.spreadMethod == ePad;
        // This is a copy, so the replacement below doesn't touch the brush's own stops.
        Stops stops = m_data.stops;
        // All of the plane lies behind the end then. A shading of no length would be filled with the first colour by
        // pdftoppm 22.12, and not be drawn at all by MuPDF 1.21 and Ghostscript 10.00.
        if (isPoint()) {
            // The shading gets a length of 1 and the last colour at both ends. As it is extended
            // to both sides, it fills the plane evenly.
            data.endPoint.x += 1;
            stops = {IDOMGradientStop::create(factory, stops[stops.size() - 1]->getColor(), 0),
                     stops[stops.size() - 1]};
        }
        data.function = createFunctionFromStops(factory, stops, data.colorSpace, m_data.colorInterpolationMode);
        return createFromRecord<IDOMShadingPatternType2Brush>(factory, classid::CDOMShadingPatternType2Brush, data);
    }

    // Covers the area with one long shading that holds the repetitions in its function. Returns
    // null if the brush doesn't repeat, the area is empty, the gradient has no length or too many
    // stripes would be needed.
    shared_ptr<IDOMShadingPatternType2Brush> getRepeatedShadingBrush(IEDLClassFactory* factory, Rect area,
                                                                     uint32_t mostStripes,
                                                                     bool useStopColorSpace) override {
        CEDLLock lock(m_lock);
        const Point from = m_data.startPoint, way{m_data.endPoint.x - from.x, m_data.endPoint.y - from.y};
        Matrix toAxis;
        if (!repeats() || area.isEmpty() || !invertMatrix(concat(getAxis(), m_data.transform), toAxis))
            return nullptr;
        // From here on the area is measured in gradients: x runs from 0 at the start point to 1 at
        // the end point.
        transformRectBounds(toAxis, area);
        const bool reflects = m_data.spreadMethod == eReflect;
        const double period = getPeriod();
        // The first stripe is a multiple of the period, so a reflected gradient begins with a copy
        // that runs forwards, as repeatFunction expects. If the area reaches from -1.5 to 2.3 and
        // is reflected, the stripes run from -2 to 3, which makes five.
        const double first = std::floor(area.x / period) * period;
        // An area of hardly any width at a whole number would otherwise get no stripe at all.
        const double last = std::max(std::ceil(area.x + area.width), first + 1);
        // Far from the gradient's start, whole numbers can't be told apart.
        if (!(last - first >= 1 && last - first <= mostStripes))
            return nullptr;
        auto shading = getAsShadingPatternBrush(factory, true, useStopColorSpace);
        shading->setFunction(repeatFunction(factory, shading->getFunction(), *shading->getColorSpace(),
                                            uint32_t(last - first), reflects));
        // Both ends move along the gradient by whole lengths, so each copy in the function is as
        // long as the brush's own gradient.
        shading->setStartPoint({from.x + first * way.x, from.y + first * way.y});
        shading->setEndPoint({from.x + last * way.x, from.y + last * way.y});
        return shading;
    }

    // Replaces stripes too narrow to be seen by their mean colour. Returns null if they are wide
    // enough or the brush doesn't repeat.
    shared_ptr<IDOMBrush> getMeanOfFineStripes(IEDLClassFactory* factory, const Matrix& toPage,
                                               bool useStopColorSpace) override {
        constexpr double finest = 0.5; // of a pixel
        constexpr int samples = 100;
        CEDLLock lock(m_lock);
        Matrix toAxis;
        // The hypotenuse says how many gradients pass in one pixel, square to the stripes. With a
        // = 3 and c = 4 that is 5, so half a pixel holds 2.5, which is more than the period of 1
        // or 2.
        if (!repeats() || !invertMatrix(concat(getAxis(), concat(m_data.transform, toPage)), toAxis) ||
            !(std::hypot(toAxis.a, toAxis.c) * finest > getPeriod()))
            return nullptr;
        const auto shading = getAsShadingPatternBrush(factory, true, useStopColorSpace);
        const shared_ptr<IDOMColorSpace> space = shading->getColorSpace();
        CEDLVector<float> mean(space->getNumComponents()), color(space->getNumComponents());
        // The samples are taken in the middle of 100 equal parts, from 0.005 to 0.995. One pass is
        // enough for a reflected gradient, too, as its mirror image has the same mean.
        for (int i = 0; i < samples; ++i) {
            shading->getFunction()->evaluate({(float(i) + 0.5F) / samples}, color);
            for (uint32_t k = 0; k < mean.size(); ++k)
                mean[k] += color[k] / samples;
        }
        return IDOMSolidColorBrush::create(factory, IDOMColor::createFromVector(factory, space, 1, mean),
                                           m_data.opacity);
    }

    // Builds a tile whose sides are parallel to the page, even if the gradient runs at an angle.
    // Returns null if the brush doesn't repeat, the area is empty, a matrix can't be inverted or
    // the tile would need more than 100 stripes.
    shared_ptr<IDOMBrush> getUprightPattern(IEDLClassFactory* factory, const Matrix& toPage,
                                            const Rect& area) override {
        CEDLLock lock(m_lock);
        const Matrix gradientToPage = concat(m_data.transform, toPage);
        Matrix pageToPainted, pageToAxis;
        if (!repeats() || area.isEmpty() || !invertMatrix(toPage, pageToPainted) ||
            !invertMatrix(concat(getAxis(), gradientToPage), pageToAxis))
            return nullptr;

        // The colours come again along a row of the page as well as down a column. Gradients of one kind then have the
        // same tile, wherever they begin.
        const double period = getPeriod(), alongRow = pageToAxis.a, downColumn = pageToAxis.c;
        const Point start = gradientToPage.map(m_data.startPoint);
        // pdftoppm 22.12, MuPDF 1.21 and Ghostscript 10.00 round a tile's ends to their own pixels, and would show the
        // next one along the edge of the area.
        constexpr double spare = 50; // pixels, since pages may be shown small
        Rect place{area.x - spare, area.y - spare, area.width + 2 * spare, area.height + 2 * spare};
        // A side along which the colours don't change has an infinite period. limitTile then
        // leaves it as long as the area and its spare margin.
        limitTile(place.x, place.width, start.x, period / std::abs(alongRow));
        limitTile(place.y, place.height, start.y, period / std::abs(downColumn));
        // The tile begins at (0, 0), and its place on the page goes only into the pattern's matrix
        // at the end.
        const Rect tile{0, 0, place.width, place.height};
        // A sheared gradient runs askew to its stripes. The same colours lie along this axis, which is square to them.
        // It is mirrored, since MuPDF 1.21 then loses less of the ends of fine stripes.
        const double square = alongRow * alongRow + downColumn * downColumn;
        const Matrix axisToTile{alongRow / square,  downColumn / square, downColumn / square,
                                -alongRow / square, start.x - place.x,   start.y - place.y};
        Matrix tileToAxis;
        if (!invertMatrix(axisToTile, tileToAxis))
            return nullptr;
        // These are the bounds of the tile in the axis's space, where each stripe is 1 wide.
        Rect stripes = tile;
        transformRectBounds(tileToAxis, stripes);
        const double first = std::floor(stripes.x), count = std::ceil(stripes.x + stripes.width) - first;
        // Far from the gradient's start, whole numbers can't be told apart.
        if (!(count >= 1 && count <= 100))
            return nullptr;

        // The shading is reduced to the stretch from 0 to 1 on the x axis, without a transform.
        // The stripes' own matrices put it in place, so two shadings serve for all of them.
        const auto forth = getAsShadingPatternBrush(factory, true, true);
        forth->setStartPoint({0, 0});
        forth->setEndPoint({1, 0});
        forth->setTransform({});
        const auto back = cloneObject(*forth, factory);
        back->setStartPoint({1, 0});
        back->setEndPoint({0, 0});
        const auto content = IDOMGroup::create(factory);
        // One pixel is as long as the root in the axis's space, so the margin is turned into that
        // unit.
        const double margin = 10 * std::sqrt(square); // pixels, since pages may be shown small
        // The stripes are painted in order, and each covers what the one before it painted past
        // its own end.
        for (double i = 0; i < count; ++i) {
            // Each stripe covers the rest of the tile, too, so no gap shows before the next one.
            const double from = i == 0 ? stripes.x - first - margin : 0, to = stripes.x + stripes.width - first - i;
            const Rect rest{from, stripes.y - margin, to + margin - from, stripes.height + 2 * margin};
            // The number of a stripe can be negative, and fmod gives -1 for odd ones then, so the
            // result is compared with 0.
            const bool isMirrored = period == 2 && std::fmod(first + i, 2) != 0;
            content->appendChild(IDOMPathNode::create(factory, IDOMPathGeometry::createFromRect(factory, rest),
                                                      isMirrored ? back : forth,
                                                      concat({1, 0, 0, 1, first + i, 0}, axisToTile)));
        }
        content->markTreeComplete();
        // The steps equal the tile's sides, so the copies join without a gap. The matrix moves the
        // tile to its place on the page and from there back into the space that is painted in.
        return IDOMTilingPatternBrush::create(
            factory, content, tile, IDOMTilingPatternBrush::eColored, nullptr, float(tile.width), float(tile.height),
            IDOMTilingPatternBrush::eNoDistortion, concat({1, 0, 0, 1, place.x, place.y}, pageToPainted));
    }

    shared_ptr<IDOMBrush> getEquivalentBrush(IEDLClassFactory* factory, bool useStopColorSpace) override {
        requireFactory(factory);
        CEDLLock lock(m_lock);
        // A gradient of no length has no stripes to tile, even if it repeats. Passing repeats() on
        // as ignoreSpread keeps the shading from being null.
        if (!repeats() || isPoint())
            return getAsShadingPatternBrush(factory, repeats(), useStopColorSpace);

        // The cell lies along the axis. It is as long as one gradient, or as one and its mirror image.
        auto shading = getAsShadingPatternBrush(factory, true, useStopColorSpace);
        // The cell is drawn in the unit square, and the pattern's matrix takes it to the
        // gradient's axis. The brush's transform is part of that matrix, so it is removed from the
        // shading.
        shading->setStartPoint({0, 0});
        shading->setEndPoint({1, 0});
        shading->setTransform(Matrix());
        const CDOMTileCopies copies(m_data.spreadMethod == eReflect ? eTileFlipX : eTileTile);
        return copies.createPattern(factory, copies.createFilledCell(factory, shading),
                                    concat(getAxis(), m_data.transform), 1);
    }

private:
    void hashShape(const Data& data, uint64_t& state) const override {
        hashFields(state, data.startPoint.x, data.startPoint.y, data.endPoint.x, data.endPoint.y);
    }
    // Shortens a side of a tile if its colours come again before its end, and lets it begin with the gradient. Where
    // tiles are rounded to whole pixels, this moves the stripes less if several of them share a tile.
    static void limitTile(double& from, double& length, double start, double period) {
        constexpr double enough = 100, most = 8;
        // A period of 30 pixels is taken 4 times for a side of 120, one of 5 only 8 times for 40,
        // and one of 250 once.
        const double whole = period * std::clamp(std::ceil(enough / period), 1.0, most);
        // If the whole periods wouldn't make the side shorter, it keeps its place and covers the
        // area by itself.
        if (whole < length) {
            from = start;
            length = whole;
        }
    }
    // Returns after how many gradients the colours come again.
    double getPeriod() const { return m_data.spreadMethod == eReflect ? 2 : 1; }
    // Returns the matrix that leads from the unit square to the one whose lower side is the gradient's axis.
    Matrix getAxis() const {
        // From (10, 20) to (13, 24) the way is (3, 4), so (1, 0) leads to the end point and (0, 1)
        // to (6, 23). If both points coincide, the matrix has no inverse, which the callers use to
        // turn such gradients away.
        const Point from = m_data.startPoint, way{m_data.endPoint.x - from.x, m_data.endPoint.y - from.y};
        return {way.x, way.y, -way.y, way.x, from.x, from.y};
    }
    bool isPoint() const {
        return m_data.startPoint.x == m_data.endPoint.x && m_data.startPoint.y == m_data.endPoint.y;
    }
};

// ---- Radial

namespace {

// Beyond this number nobody could tell the rings apart.
constexpr uint32_t mostRings = 10000;

// Returns how often the gradient must be repeated to cover the corners. In their space the origin is (0, 0), and the
// k-th repetition ends on the circle of radius k around (k * distance, 0).
uint32_t countRings(const Point corners[4], double distance) {
    double count = 1;
    if (std::abs(distance) < 0.999) {
        double rest = 1 - distance;
        for (int i = 0; i < 4; ++i) {
            const Point& p = corners[i];
            double way = 2 * distance * p.x, square = way * way + 4 * rest * (p.x * p.x + p.y * p.y);
            if (square >= 0)
                count = std::max(count, std::ceil((std::sqrt(square) - way) / (2 * rest)));
        }
    } else if (std::abs(distance) <= 1.001) {
        // Here the circles nearly touch one another at the origin's side, and the other two ways
        // would divide by almost 0. A fixed number stands in for the count.
        count = 50;
    } else {
        // The origin lies outside the ellipse, so the circles grow inside a wedge that opens to
        // the right.
        auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
        auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
        // Circle k begins at x = k * (distance - 1). With a distance of 3 and a right edge at 8,
        // circle 4 is the last one that reaches the area.
        double reach = right / (distance - 1);
        // All circles lie to the right of the origin, so none reaches an area that ends at or
        // before it.
        if (right <= 0)
            count = 0;
        else if (!(bottom < -reach || top > reach))
            count = std::ceil(reach);
    }
    // The limit is applied before the cast, because a double too large for uint32_t has no defined
    // value there.
    return uint32_t(std::clamp(count, 0.0, double(mostRings)));
}

} // namespace

// Computes in a space where the origin is (0, 0) and the ellipse a circle of radius 1. There each
// repetition is just a larger circle, and a single matrix leads back to the brush's space.
class CDOMRadialGradientBrush : public CDOMGradientImpl<IDOMRadialGradientBrush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMRadialGradientBrush; }
    eBrushType getBrushType() const override { return eRadialGradientBrush; }

    Point getCenter() const override { return get(&Data::center); }
    void setCenter(const Point& point) override { set(&Data::center, point); }
    Point getGradientOrigin() const override { return get(&Data::gradientOrigin); }
    void setGradientOrigin(const Point& point) override { set(&Data::gradientOrigin, point); }
    double getRadiusX() const override { return get(&Data::radiusX); }
    void setRadiusX(double radius) override { setRadius(&Data::radiusX, radius); }
    double getRadiusY() const override { return get(&Data::radiusY); }
    void setRadiusY(double radius) override { setRadius(&Data::radiusY, radius); }

    // Paints the repetitions as one shading between the outermost circle and the origin. The area
    // only decides how many there are.
    shared_ptr<IDOMShadingPatternType3Brush> getAsShadingPatternBrush(IEDLClassFactory* factory, const Rect& area,
                                                                      bool useStopColorSpace) override {
        requireFactory(factory);
        CEDLLock lock(m_lock);
        double distance;
        Matrix fromUnit = getUnitSpace(distance);
        normalizeStops(factory, nullptr, intent, compensation);
        shared_ptr<IDOMColorSpace> space = getShadingSpace(factory, useStopColorSpace);
        shared_ptr<IDOMFunction> function =
            createFunctionFromStops(factory, m_data.stops, space, m_data.colorInterpolationMode);
        bool reflects = m_data.spreadMethod == eReflect;
        // The count may be 0 if no circle reaches the area, but the shading needs one.
        uint32_t rings = std::max(getRings(fromUnit, distance, area), 1u);
        if (rings > 1)
            function = repeatFunction(factory, function, *space, rings, reflects);

        // Beyond the outermost circle the last colour goes on.
        CEDLVector<float> outermost(space->getNumComponents());
        // This has to come before the function is turned round below, while 1 still stands for the
        // outermost circle.
        function->evaluate({1}, outermost);
        IDOMShadingPatternType3Brush::Data data;
        data.opacity = m_data.opacity;
        data.colorSpace = space;
        data.background = IDOMColor::createFromVector(factory, space, 1, outermost);
        data.transform = concat(fromUnit, m_data.transform);
        // The start circle is the outermost one, as large as all the repetitions together.
        data.startCenter = {rings * distance, 0};
        data.startRadius = float(rings);
        if (!reflects) {
            // It is painted from the outside in.
            IDOMStitchingFunction::Data reverse;
            // The start of the shading is its outer edge, while the stops count from the origin,
            // so the function is run from 1 to 0. An even number of reflected copies reads the
            // same both ways and needs no turning.
            setRanges(reverse, *space);
            reverse.functions = {function};
            reverse.encode = {1, 0};
            function = IDOMStitchingFunction::create(factory, reverse);
        }
        data.function = function;
        return createFromRecord<IDOMShadingPatternType3Brush>(factory, classid::CDOMShadingPatternType3Brush, data);
    }

    // Writes the repetitions out as stops of a larger brush. Where one pass is enough, the brush
    // itself is returned and not a copy.
    shared_ptr<IDOMRadialGradientBrush> getPaddedEquivalent(IEDLClassFactory* factory, const Rect& area) override {
        if (!factory || area.isEmpty())
            throwError(errBadArguments);
        CEDLLock lock(m_lock);
        if (!repeats())
            return this;
        double distance;
        Matrix fromUnit = getUnitSpace(distance);
        normalizeStops(factory, nullptr, intent, compensation);
        bool reflects = m_data.spreadMethod == eReflect;
        uint32_t rings = getRings(fromUnit, distance, area, true);
        if (rings <= 1)
            return this;

        Data data;
        data.opacity = m_data.opacity;
        data.colorInterpolationMode = m_data.colorInterpolationMode;
        // The geometry is given in the unit space, where the gradient's origin is (0, 0), and the
        // transform carries it back.
        data.center = {rings * distance, 0};
        data.radiusX = data.radiusY = rings;
        data.transform = concat(fromUnit, m_data.transform);
        for (uint32_t ring = 0; ring < rings; ++ring) {
            bool back = reflects && ring % 2;
            for (uint32_t i = 0; i < m_data.stops.size(); ++i) {
                // Reflected copies run backwards; where two meet they share a stop.
                const IDOMGradientStop& stop = *m_data.stops[back ? m_data.stops.size() - 1 - i : i];
                // A reflected ring leaves its last stop to the next ring, which begins with the
                // same one. Repeated rings keep both, since the colour jumps there. The outermost
                // ring has no successor and keeps its last stop.
                if (reflects && ring + 1 < rings && i + 1 == m_data.stops.size())
                    continue;
                // A stop at 0.25 in the second of four reflected rings lands at (0.75 + 1) / 4 =
                // 0.4375.
                double offset = back ? 1 - stop.getOffset() : stop.getOffset();
                data.stops.push_back(IDOMGradientStop::create(factory, stop.getColor(), (offset + ring) / rings));
            }
        }
        auto brush =
            createFromRecord<IDOMRadialGradientBrush>(factory, classid::CDOMRadialGradientBrush, data, errUndefined);
        // If the brush has two stops at offset 1, three of them meet between reflected rings. This
        // drops the middle one.
        brush->normalizeStops(factory, nullptr, intent, compensation);
        return brush;
    }

private:
    void hashShape(const Data& data, uint64_t& state) const override {
        hashFields(state, data.center.x, data.center.y, data.gradientOrigin.x, data.gradientOrigin.y, data.radiusX,
                   data.radiusY);
    }
    // Written as a negation, the test refuses NaN along with negative numbers. A radius of 0 is
    // allowed, and getUnitSpace deals with it.
    void setRadius(double Data::*field, double radius) {
        if (!(radius >= 0))
            throwError(errBadArguments);
        set(field, radius);
    }

    // Returns the matrix from the space in which the origin is (0, 0) and the ellipse is the circle of radius 1 around
    // (distance, 0).
    Matrix getUnitSpace(double& distance) const {
        double rx = m_data.radiusX, ry = m_data.radiusY;
        const Point& origin = m_data.gradientOrigin;
        Matrix m{rx, 0, 0, ry, origin.x, origin.y};
        distance = 0;
        // An ellipse without area gives a matrix that has no inverse, so getRings answers 1 for
        // it. The early return also avoids dividing by 0.
        if (rx == 0 || ry == 0)
            return m;
        // This is the centre as seen from the origin, in units of the radii. With radii of 10 and
        // 5, a centre 3 to the right and 2 down gives (0.3, 0.4) and a distance of 0.5.
        Point way{(m_data.center.x - origin.x) / rx, (m_data.center.y - origin.y) / ry};
        distance = std::sqrt(way.x * way.x + way.y * way.y);
        double angle = std::atan2(way.y, way.x), cosine = std::cos(angle), sine = std::sin(angle);
        // The rotation comes first and takes (distance, 0) to that centre. The scaling to the
        // radii and the move to the origin follow.
        return concat(Matrix{cosine, sine, -sine, cosine, 0, 0}, m);
    }

    // Returns how often the gradient is drawn to cover the area. If it is reflected, that is an even number.
    uint32_t getRings(const Matrix& fromUnit, double distance, const Rect& area, bool keepOne = false) const {
        Matrix toBrush, toUnit;
        // If a matrix can't be inverted, the area has no counterpart in the unit space, and a
        // single ring is used.
        if (!repeats() || !invertMatrix(m_data.transform, toBrush) || !invertMatrix(fromUnit, toUnit))
            return 1;
        Matrix m = concat(toBrush, toUnit);
        // Under a rotation the area is no upright rectangle in the unit space, so all four corners
        // are mapped.
        const Point corners[4] = {m.map(area.x, area.y), m.map(area.x + area.width, area.y),
                                  m.map(area.x, area.y + area.height),
                                  m.map(area.x + area.width, area.y + area.height)};
        uint32_t rings = countRings(corners, distance);
        // Three reflected rings become four. A single one becomes two, unless the caller asks to
        // keep it because it needs no symmetric function.
        return m_data.spreadMethod == eReflect && !(keepOne && rings == 1) ? rings + rings % 2 : rings;
    }
};

// Pairs each class ID with the function that makes an empty object of the class. The rows are
// static, so they outlast the call.
CDOMClasses gradientClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMGradientStop, createClass<CDOMGradientStop>},
        {classid::CDOMLinearGradientBrush, createClass<CDOMLinearGradientBrush>},
        {classid::CDOMRadialGradientBrush, createClass<CDOMRadialGradientBrush>},
    };
    return rows;
}

} // namespace DIZ
