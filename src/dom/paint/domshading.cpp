/*
 * Implements the shading brushes whose colours come from a function, converts those colours to
 * another space, and approximates axial and radial shadings by gradient brushes. A conversion
 * replaces the function by a table in the target space and changes the colour space along with it.
 * For a gradient, makeGradient supplies the geometry, then sampleStops evaluates the function,
 * keeps the places where the colour curve bends and turns them into stops. The result is cached in
 * the brush under its lock until changed() drops it. The helpers work with places from 0 to 1,
 * which are mapped to the shading's domain only when the function is evaluated.
 */
#include "dom/paint/domshading.h"

#include "common/libcmm/colormanager.h"
#include "dom/paint/domdevicen.h"
#include "dom/geometry/domgeometry.h"
#include "dom/paint/domgradient.h"
#include "dom/nodes/dompath.h"
#include "dom/domregister.h"
#include "dom/nodes/domroots.h"
#include "dom/paint/domshadingimpl.h"
#include "dom/paint/domvisualbrush.h"

#include <tuple>
#include <vector>

namespace DIZ {

DOM_RECORD_BODY(CDOMShadingData, CDOMShadingData);
// The common record starts with shading type 0, so each kind has to set its own number here.
IDOMShadingPatternType1Brush::Data::Data() { shadingType = 1; }
DOM_RECORD_COPIES(IDOMShadingPatternType1Brush::Data, Data);
IDOMShadingPatternType2Brush::Data::Data() { shadingType = 2; }
DOM_RECORD_COPIES(IDOMShadingPatternType2Brush::Data, Data);
IDOMShadingPatternType3Brush::Data::Data() { shadingType = 3; }
DOM_RECORD_COPIES(IDOMShadingPatternType3Brush::Data, Data);

// Returns a converter that can be called many times and takes a count of colours, not of floats. A
// DeviceN colour goes through its tint transform into the alternate space first, and from there to
// the target.
ConvertColorValues createColorConversion(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& given,
                                         const shared_ptr<IDOMColorSpace>& target, eRenderingIntent intent,
                                         eBlackPointCompensation blackPointCompensation) {
    constexpr uint32_t mostComponents = 32;
    auto checked = [](const shared_ptr<IDOMColorSpace>& space) {
        // The alternate space of a DeviceN space has to pass this limit too, as it becomes the
        // source of the conversion.
        if (space->getNumComponents() > mostComponents)
            throwError(errBadColorSpace, "Invalid number of color components in shading function color space");
        return space;
    };
    shared_ptr<IDOMColorSpace> source = checked(given);
    shared_ptr<IDOMFunction> tint;
    if (source->getColorSpaceType() == eColorSpaceDeviceN) {
        auto& deviceN = static_cast<IDOMColorSpaceDeviceN&>(*source);
        tint = deviceN.getTintTransform();
        source = checked(deviceN.getAlternateSpace());
    }
    // The captures are copies, so the converter keeps the spaces, the tint function and the
    // manager alive after this function has returned.
    return [=, manager = IColorManager::create(factory)](uint32_t count, const float* colors, float* converted) {
        // This buffer is declared outside the branch because colors points into it until
        // convertColors is done. Three colours with a four-component alternate space need 12
        // floats.
        std::vector<float> alternate;
        if (tint) {
            alternate.resize(size_t(count) * source->getNumComponents());
            tint->evaluateSamples(count, colors, alternate.data());
            colors = alternate.data();
        }
        manager->convertColors(int32_t(count), false, source, target, intent, blackPointCompensation, colors,
                               converted);
    };
}

// Leaves the shading as it is and returns a new function that yields colours of the target space.
// The caller has to store the two together, since the new outputs mean nothing in the old space.
shared_ptr<IDOMFunction> convertFunction(IEDLClassFactory* factory, const IDOMShadingPatternBrush& shading,
                                         const shared_ptr<IDOMColorSpace>& target, eRenderingIntent intent,
                                         eBlackPointCompensation blackPointCompensation) {
    const shared_ptr<IDOMColorSpace> source = shading.getColorSpace();
    const ConvertColorValues convert = createColorConversion(factory, source, target, intent, blackPointCompensation);
    // The converter reads one float per component of the source space for each colour, so another
    // number of outputs would shift the colours or run past the samples.
    if (shading.getFunction()->getNumOutputs() != source->getNumComponents())
        throwError(errBadArguments);
    return tabulateFunction(factory, shading, *target, convert);
}

namespace {

// These are the error texts of one shading type.
struct Complaints {
    const char *noSpace, *noFunction, *indexed;
};
// The rows have to stay in the order of the brush types, because texts() uses the distance from
// the first type as the index.
constexpr Complaints complaints[] = {
    {"Type 1 shading brush has no color space", "Type 1 shading brush has no function",
     "Type 1 shading brush uses indexed color space"},
    {"Type 2 shading pattern has no color space", "Type 2 shading pattern has no function",
     "Type 2 shading brush uses indexed color space"},
    {"Type 3 shading pattern has no colorspace", "Type 3 shading pattern has no function",
     "Type 3 shading brush uses indexed color space"},
};

// Marks the samples that are needed to draw the curve through all of them with straight lines. Each sample has a place
// and `outputs` values.
std::vector<bool> findCorners(const std::vector<float>& places, const std::vector<float>& samples, uint32_t outputs) {
    // This is half a step of an 8-bit channel, about 0.002, so a sample that is left out moves the
    // colour by no more than that.
    constexpr float tolerance = 0.5f / 255;
    // Checks the samples strictly between first and last against the line that joins those two.
    // The places must rise strictly, or the division below would be by zero.
    const auto isStraight = [&](size_t first, size_t last) {
        for (size_t i = first + 1; i < last; ++i) {
            const float part = (places[i] - places[first]) / (places[last] - places[first]);
            for (uint32_t c = 0; c < outputs; ++c)
                if (std::abs(std::lerp(samples[first * outputs + c], samples[last * outputs + c], part) -
                             samples[i * outputs + c]) > tolerance)
                    return false;
        }
        return true;
    };
    std::vector<bool> corners(places.size());
    corners.front() = corners.back() = true;
    // The line from the latest corner is stretched until it misses a sample, and then the sample
    // before last becomes the next corner. With the values 0, 0.5, 1, 1, 1 at even places, the
    // line from the first to the fourth gives 0.33 instead of 0.5 at the second, so the third
    // becomes a corner. Two places skip the loop, and both are kept.
    for (size_t first = 0, last = 2; last < places.size(); ++last) {
        if (!isStraight(first, last)) {
            first = last - 1;
            corners[first] = true;
        }
    }
    return corners;
}

// Adds places between neighbours whose colours differ much, so that a sudden change is found where it is.
std::vector<float> addPlacesAtEdges(const std::vector<float>& places, const std::vector<float>& samples,
                                    uint32_t outputs) {
    // A change of more than an eighth in a single component is enough to split the interval.
    constexpr float edge = 1.0F / 8;
    // An interval that is split gains 15 places. Between 0.5 and 0.75 they lie 0.015625 apart.
    constexpr int pieces = 16;
    std::vector<float> added;
    for (size_t i = 0; i + 1 < places.size(); ++i) {
        added.push_back(places[i]);
        bool differs = false;
        // The same component of the next place lies `outputs` values further on, which is why the
        // outer loop stops one place before the end.
        for (size_t k = i * outputs; k < (i + 1) * outputs; ++k)
            differs |= std::abs(samples[k + outputs] - samples[k]) > edge;
        for (int piece = 1; differs && piece < pieces; ++piece)
            added.push_back(std::lerp(places[i], places[i + 1], float(piece) / pieces));
    }
    added.push_back(places.back());
    return added;
}

// The same samples as a reader blends them.
std::vector<float> convertTosRGB(IEDLClassFactory* factory, const std::vector<float>& samples,
                                 const shared_ptr<IDOMColorSpace>& space) {
    // The samples hold whole colours one after another. Each becomes three values, whatever the
    // number of components it had.
    const size_t count = samples.size() / space->getNumComponents();
    std::vector<float> converted(count * 3);
    createColorConversion(factory, space, IDOMColorSpacesRGB::create(factory), space->getRenderingIntent(),
                          eBPCDefault)(uint32_t(count), samples.data(), converted.data());
    return converted;
}

// True if two stops are enough: between t0 and t1 the function is a straight line that no range cuts off.
bool isStraightBlend(const IDOMFunction& function, float t0, float t1, const IDOMColorSpace& space) {
    // For another kind of function this is null, and the answer is false, which only costs more
    // samples.
    const auto* blend = dynamic_cast<const IDOMExponentialFunction*>(&function);
    float low, high, min, max;
    function.getDomain(0, low, high);
    // An exponent of 0 gives a constant and 1 gives a line. Outside the domain the input would be
    // held at its limit, which puts a bend into the line. The domain may run backwards, hence min
    // and max.
    if (!blend || (blend->getN() != 0 && blend->getN() != 1) || std::min(t0, t1) < low || std::max(t0, t1) > high)
        return false;
    // Looking at the two ends is enough, as a line has its extremes there. With C0 = 0, C1 = 2 and
    // a range of 0 to 1, the value at t = 1 is 2, so the answer is false: the colour really stops
    // changing at t = 0.5.
    for (uint32_t i = 0; i < function.getNumOutputs(); ++i) {
        for (float t : {t0, t1}) {
            const float value = blend->getC0(i) + std::pow(t, blend->getN()) * (blend->getC1(i) - blend->getC0(i));
            std::tie(min, max) = componentRangeOf(space, i);
            // The order matters: the value is compared with the range of the space before getRange
            // reuses min and max for that of the function.
            if (value < min || value > max || (function.getRange(i, min, max) && (value < min || value > max)))
                return false;
        }
    }
    return true;
}

// Returns places between 0 and 1 at uneven distances, which never fall in with the repeats of a gradient.
std::vector<float> makeProbes() {
    constexpr int count = 512;
    constexpr double goldenRatio = 0.6180339887498949;
    std::vector<float> places;
    // The first places are 0.618, 0.236 and 0.854. Starting at 1 avoids the place 0, and
    // followsFunction relies on each probe lying strictly between 0 and 1.
    for (int i = 1; i <= count; ++i)
        places.push_back(float(std::fmod(i * goldenRatio, 1.0)));
    return places;
}

// Tells whether straight lines between the corners give much the same colours as the function has at the probes. Those
// of a gradient that repeats hundreds of times don't. Each colour has `components` values between 0 and 1.
bool followsFunction(const std::vector<float>& places, const std::vector<float>& colors,
                     const std::vector<bool>& corners, const std::vector<float>& probes,
                     const std::vector<float>& expected, uint32_t components) {
    constexpr double tolerance = 8.0 / 255;
    double difference = 0;
    for (size_t i = 0; i < probes.size(); ++i) {
        // The probe lies between these two neighbours. This needs places that begin at 0 and end
        // at 1, so that there is one on either side.
        size_t last = size_t(std::ranges::upper_bound(places, probes[i]) - places.begin()), first = last - 1;
        // The gradient has stops only at corners, so the colour to compare is the blend between
        // the nearest corners. Both walks end because the first and the last place are corners.
        while (!corners[first])
            --first;
        while (!corners[last])
            ++last;
        const float part = (probes[i] - places[first]) / (places[last] - places[first]);
        for (uint32_t c = 0; c < components; ++c)
            difference += std::abs(std::lerp(colors[first * components + c], colors[last * components + c], part) -
                                   expected[i * components + c]);
    }
    // The size counts probes times components, so this limits the mean difference and lets a few
    // probes be far off at a sharp edge. With 512 probes of three components, the sum may reach
    // about 48.
    return difference <= tolerance * double(expected.size());
}

// Gives the brush stops at what the function yields between t0 and t1. Returns false if it does much else between them.
bool sampleStops(IEDLClassFactory* factory, IDOMGradientBrush& brush, IDOMFunction& function, float t0, float t1,
                 const shared_ptr<IDOMColorSpace>& space, uint32_t most, bool extendStart, bool extendEnd,
                 const shared_ptr<IDOMColor>& background) {
    // The function is given a pointer to a single float below, so it must not read a second input.
    if (function.getNumInputs() != 1)
        throwError(errBadBrush, "Shading pattern function has other than one input");
    uint32_t outputs = function.getNumOutputs();
    if (space->getNumComponents() > 32 || space->getNumComponents() != outputs)
        throwError(errBadBrush, "Shading pattern colourspace has invalid number of components");

    // Readers blend in sRGB, where a line of another space is a curve.
    const int32_t kind = space->getColorSpaceType();
    // In these spaces the samples are judged as they are. In others they are first converted to
    // sRGB, the space in which the stops are blended.
    const bool blendsStraight = kind == eColorSpaceDeviceRGB || kind == eColorSpacesRGB ||
                                kind == eColorSpaceDeviceGray || kind == eColorSpacesGray;
    constexpr uint32_t curvePieces = 32;
    // The parameter counts stops, and there is one piece fewer than stops. The lower limit of 2
    // keeps a count of 0 or 1 from wrapping round or leaving no piece.
    const uint32_t mostPieces = std::max(most, 2u) - 1;
    uint32_t pieces = mostPieces;
    // A straight blend needs one piece, and a table one for each step between its entries. With
    // most = 100, a table of 5 entries gives 4 pieces and one of 256 gives 99. Any other function
    // gets the full number.
    if (isStraightBlend(function, t0, t1, *space))
        pieces = 1;
    else if (auto* table = dynamic_cast<IDOMSampledFunction*>(&function))
        pieces = std::clamp(table->getSize(0), 2u, mostPieces + 1) - 1;
    // The pieces are divided by a whole factor, so the places chosen above remain among the new
    // ones. With most = 100, 5 pieces become 35. With most = 21, the factor is limited to 4 and
    // they become 20.
    if (!blendsStraight && pieces < curvePieces)
        pieces *= std::min((curvePieces + pieces - 1) / pieces, mostPieces / pieces);

    std::vector<float> even, places, samples, shown;
    std::vector<bool> needed;
    std::vector<std::pair<float, float>> ranges; // A colour goes no further, and the blend has a corner there.
    for (uint32_t i = 0; i <= pieces; ++i)
        even.push_back(float(i) / float(pieces));
    for (uint32_t c = 0; c < outputs; ++c)
        ranges.push_back(componentRangeOf(*space, c));
    // Maps places to the domain and clamps the colours to the ranges of the space. In a domain
    // from 2 to 4, the place 0.25 is t = 2.5.
    const auto evaluateAt = [&](const std::vector<float>& wanted) {
        std::vector<float> colors(wanted.size() * outputs);
        for (size_t i = 0; i < wanted.size(); ++i) {
            const float t = t0 + (t1 - t0) * wanted[i];
            function.evaluate(&t, &colors[i * outputs]);
            for (uint32_t c = 0; c < outputs; ++c)
                colors[i * outputs + c] = std::clamp(colors[i * outputs + c], ranges[c].first, ranges[c].second);
        }
        return colors;
    };
    const auto asShown = [&](const std::vector<float>& colors) {
        return blendsStraight ? colors : convertTosRGB(factory, colors, space);
    };
    const uint32_t shownComponents = blendsStraight ? outputs : 3;
    // Sets four variables together, so that an index means the same place in each of them. The
    // stops take their colours from samples, while shown only serves to find the corners.
    const auto sampleAt = [&](const std::vector<float>& wanted) {
        places = wanted;
        samples = evaluateAt(places);
        shown = asShown(samples);
        // Readers of XPS need take no more than 100 stops.
        needed = findCorners(places, shown, shownComponents);
    };
    sampleAt(even);
    const std::vector<float> finer = addPlacesAtEdges(places, samples, outputs);
    // Finer places are tried only where the limit on pieces was reached. If they leave more
    // corners than `most` allows, the even places come back, which are few enough by themselves.
    if (pieces == mostPieces && finer.size() > even.size()) {
        sampleAt(finer);
        if (std::ranges::count(needed, true) > int64_t(mostPieces) + 1)
            sampleAt(even);
    }
    static const std::vector<float> probes = makeProbes();
    // With fewer pieces than the limit, the number came from the shape of the function, so the
    // probes are skipped.
    const bool isFollowed = pieces < mostPieces || followsFunction(places, shown, needed, probes,
                                                                   asShown(evaluateAt(probes)), shownComponents);

    IDOMGradientBrush::Stops stops;
    CEDLVector<float> values(outputs);
    // Takes its colour from values, which the loop below has to fill first.
    auto add = [&](float alpha, double offset) {
        stops.push_back(
            IDOMGradientStop::create(factory, IDOMColor::createFromVector(factory, space, alpha, values), offset));
    };
    // Without a background, the colour of the neighbouring stop is used again with alpha 0, so
    // only the opacity changes across the step.
    const auto addOutside = [&](double offset) {
        if (background)
            stops.push_back(IDOMGradientStop::create(factory, cloneObject(*background, factory), offset));
        else
            add(0, offset);
    };
    const size_t last = places.size() - 1;
    for (size_t i = 0; i <= last; ++i) {
        if (!needed[i])
            continue;
        std::copy_n(&samples[i * outputs], outputs, values.data());
        // Where the shading isn't extended, it ends in a sharp step to the background or to nothing.
        if (i == 0 && !extendStart) {
            // The outer stop takes the end itself, and the shading's colour moves slightly
            // inwards. If the next place is nearer than 0.0001, half its distance is used, which
            // keeps the offsets rising. A straight blend that is extended at neither end gets
            // stops at 0, 0.0001, 0.999 and 1.
            addOutside(0);
            add(1, places[1] < 1e-4F ? places[1] / 2 : 1e-4);
        } else if (i == last && !extendEnd) {
            // This mirrors the start: if the place before is 0.9995, the colour goes to 0.99975,
            // between that place and the end.
            add(1, places[last - 1] > 0.999F ? (1 + places[last - 1]) / 2 : 0.999);
            addOutside(1);
        } else {
            add(1, places[i]);
        }
    }
    brush.setColorInterpolationMode(IDOMGradientBrush::eSRgbLinear);
    // Padding carries the end stops outwards. That is the shading's own colour where it is
    // extended, and otherwise the background or nothing.
    brush.setSpreadMethod(IDOMGradientBrush::ePad);
    brush.setStops(stops);
    return isFollowed;
}

} // namespace

// ---- The three kinds

template<class T> class CDOMFunctionShading : public CDOMShadingImpl<T> {
public:
    using Data = typename T::Data;

    shared_ptr<IDOMColorSpace> getColorSpace() const override {
        return this->require(&Data::colorSpace, texts().noSpace);
    }
    shared_ptr<IDOMFunction> getFunction() const override { return this->require(&Data::function, texts().noFunction); }
    void setFunction(const shared_ptr<IDOMFunction>& function) override {
        this->setRequired(&Data::function, function);
    }
    // Unlike a mesh, these brushes have nothing to convert here, so this is purely a check. A
    // missing space is refused as well.
    void removeIndexedColorSpace(IEDLClassFactory*) override {
        shared_ptr<IDOMColorSpace> space = this->get(&Data::colorSpace);
        if (!space || space->getColorSpaceType() == eColorSpaceIndexed)
            throwError(errBadBrush, texts().indexed);
    }
    void convertToColorSpace(IEDLClassFactory* factory, const shared_ptr<IDOMColorSpace>& space,
                             eRenderingIntent intent, eBlackPointCompensation compensation) override {
        this->checkTarget(factory, space);
        CEDLLock lock(this->m_lock);
        if (this->getBrushType() == eShadingPatternType1Brush && (!this->m_data.function || !this->m_data.colorSpace))
            throwError(errBadBrush, "Type 1 shading pattern missing function and/or color space");
        // The function has to be converted while the record still holds the old space, because
        // convertFunction reads both from this brush. The new function is stored only after the
        // background has been converted too.
        auto function = convertFunction(factory, *this, space, intent, compensation);
        this->m_data.background = this->convertBackground(factory, space, intent, compensation);
        this->m_data.function = function;
        this->m_data.colorSpace = space;
        // This must follow the assignments, since a gradient made from the old colours may be
        // cached.
        this->changed();
    }

protected:
    // This needs the three brush types to have consecutive values. Type 2 gives the index 1.
    const Complaints& texts() const { return complaints[this->getBrushType() - eShadingPatternType1Brush]; }
};

class CDOMShadingPatternType1Brush : public CDOMFunctionShading<IDOMShadingPatternType1Brush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMShadingPatternType1Brush; }
    eBrushType getBrushType() const override { return eShadingPatternType1Brush; }

    // The parameter is a plain pointer, so the caller has to provide room for four floats.
    void getDomain(float domain[4]) const override {
        CEDLLock lock(m_lock);
        std::copy_n(m_data.domain, 4, domain);
    }
    void setDomain(const float domain[4]) override {
        CEDLLock lock(m_lock);
        std::copy_n(domain, 4, m_data.domain);
        changed();
    }
    Matrix getShadingMatrix() const override { return get(&Data::shadingMatrix); }
    void setShadingMatrix(const Matrix& matrix) override { set(&Data::shadingMatrix, matrix); }

protected:
    bool hashContent(uint64_t& state) override {
        const float* domain = m_data.domain;
        hashFields(state, domain[0], domain[1], domain[2], domain[3]);
        hashMatrix(m_data.shadingMatrix, state);
        return hashCommon("ShadingPatternType1", state);
    }
};

// The base of the two shadings whose function has one input. They can be shown as gradients.
template<class T> class CDOMAxialShading : public CDOMFunctionShading<T> {
public:
    using Data = typename T::Data;

    void getDomain(float& t0, float& t1) const override {
        CEDLLock lock(this->m_lock);
        t0 = this->m_data.domain[0];
        t1 = this->m_data.domain[1];
    }
    // A t0 above t1 is accepted, and the colours then run backwards through the function.
    void setDomain(float t0, float t1) override {
        CEDLLock lock(this->m_lock);
        this->m_data.domain[0] = t0;
        this->m_data.domain[1] = t1;
        changed();
    }
    void getExtend(bool& start, bool& end) const override {
        CEDLLock lock(this->m_lock);
        start = this->m_data.extendStart;
        end = this->m_data.extendEnd;
    }
    void setExtend(bool start, bool end) override {
        CEDLLock lock(this->m_lock);
        this->m_data.extendStart = start;
        this->m_data.extendEnd = end;
        changed();
    }
    shared_ptr<IDOMBrush> getEquivalentGradientBrush(IEDLClassFactory* factory, uint32_t sampleCount) override {
        CEDLLock lock(this->m_lock);
        // The count is an upper limit, so a gradient made for 20 samples also serves a request for
        // 50. A request for 10 makes a new one, which replaces it.
        if (m_gradient && sampleCount >= m_gradientSamples)
            return m_gradient;
        requireFactory(factory);
        const Data& data = this->m_data;
        shared_ptr<IDOMGradientBrush> gradient = makeGradient(factory);
        // Nothing is cached in this case, so the next call tries again.
        if (!gradient)
            return nullptr;
        // A radial gradient starts at a point, where a step to the background or to nothing would show as a speck.
        const bool startsAtPoint = this->getBrushType() == eShadingPatternType3Brush;
        m_showsFunction =
            sampleStops(factory, *gradient, *this->getFunction(), data.domain[0], data.domain[1], this->getColorSpace(),
                        sampleCount, data.extendStart || startsAtPoint, data.extendEnd, data.background);
        m_gradient = gradient;
        if (data.hasBoundingBox) {
            const Rect rect = data.boundingBox.toRect();
            // The transform moves from the gradient to the visual brush, which applies it to the
            // box and the gradient alike. If both had it, the gradient would be transformed twice.
            gradient->setTransform(Matrix());
            auto geometry = IDOMPathGeometry::createFromRect(factory, rect);
            auto path = IDOMPathNode::create(factory, geometry, gradient, Matrix(), geometry);
            path->markComplete();
            auto root = IDOMVisualRoot::create(factory);
            root->appendChild(path);
            root->markComplete();
            m_gradient = IDOMVisualBrush::create(factory, root, rect, rect, data.transform);
        }
        m_gradientSamples = sampleCount;
        return m_gradient;
    }
    // The lock is taken again by the call below, so it has to allow the same thread to enter
    // twice.
    bool looksLikeGradient(IEDLClassFactory* factory, uint32_t sampleCount) override {
        CEDLLock lock(this->m_lock);
        // The call has to come first, because it brings m_showsFunction up to date. Without a
        // gradient the answer is false and the flag isn't read.
        return getEquivalentGradientBrush(factory, sampleCount) && m_showsFunction;
    }

protected:
    // Makes the gradient without its stops. Returns null if no gradient looks like the shading.
    virtual shared_ptr<IDOMGradientBrush> makeGradient(IEDLClassFactory* factory) const = 0;
    void changed() override {
        CDOMFunctionShading<T>::changed();
        // Dropping the pointer is enough: the sample count and the flag count for something only
        // while there is a gradient.
        m_gradient.reset();
    }

private:
    shared_ptr<IDOMBrush> m_gradient; // This is the equivalent, once somebody has asked for it.
    // This is the count that was asked for when the gradient was made, not the number of its
    // stops.
    uint32_t m_gradientSamples = 0;
    bool m_showsFunction = false; // It does so between its stops, too.
};

class CDOMShadingPatternType2Brush : public CDOMAxialShading<IDOMShadingPatternType2Brush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMShadingPatternType2Brush; }
    eBrushType getBrushType() const override { return eShadingPatternType2Brush; }

    Point getStartPoint() const override { return get(&Data::startPoint); }
    void setStartPoint(const Point& point) override { set(&Data::startPoint, point); }
    Point getEndPoint() const override { return get(&Data::endPoint); }
    void setEndPoint(const Point& point) override { set(&Data::endPoint, point); }

protected:
    bool hashContent(uint64_t& state) override {
        hashFields(state, m_data.startPoint.x, m_data.startPoint.y, m_data.endPoint.x, m_data.endPoint.y,
                   m_data.domain[0], m_data.domain[1], m_data.extendStart, m_data.extendEnd);
        return hashCommon("ShadingPatternType2", state);
    }
    shared_ptr<IDOMGradientBrush> makeGradient(IEDLClassFactory* factory) const override {
        // Without a length, a shading paints nothing and a gradient its last colour.
        if (m_data.startPoint == m_data.endPoint)
            return nullptr;
        // The bounding box isn't passed on here, as getEquivalentGradientBrush deals with it
        // afterwards.
        IDOMLinearGradientBrush::Data data;
        data.opacity = m_data.opacity;
        data.startPoint = m_data.startPoint;
        data.endPoint = m_data.endPoint;
        data.transform = m_data.transform;
        return createFromRecord<IDOMGradientBrush>(factory, classid::CDOMLinearGradientBrush, data);
    }
};

class CDOMShadingPatternType3Brush : public CDOMAxialShading<IDOMShadingPatternType3Brush> {
public:
    const CClassID& getClassID() const override { return classid::CDOMShadingPatternType3Brush; }
    eBrushType getBrushType() const override { return eShadingPatternType3Brush; }

    Point getStartCenter() const override { return get(&Data::startCenter); }
    void setStartCenter(const Point& point) override { set(&Data::startCenter, point); }
    float getStartRadius() const override { return getRadius(&Data::startRadius); }
    void setStartRadius(float radius) override { setRadius(&Data::startRadius, radius); }
    Point getEndCenter() const override { return get(&Data::endCenter); }
    void setEndCenter(const Point& point) override { set(&Data::endCenter, point); }
    float getEndRadius() const override { return getRadius(&Data::endRadius); }
    void setEndRadius(float radius) override { setRadius(&Data::endRadius, radius); }

protected:
    bool hashContent(uint64_t& state) override {
        hashFields(state, m_data.startCenter.x, m_data.startCenter.y, m_data.startRadius, m_data.endCenter.x,
                   m_data.endCenter.y, m_data.endRadius, m_data.domain[0], m_data.domain[1], m_data.extendStart,
                   m_data.extendEnd);
        return hashCommon("ShadingPatternType3", state);
    }
    shared_ptr<IDOMGradientBrush> makeGradient(IEDLClassFactory* factory) const override {
        // From a start that isn't inside the end circle, a shading covers a cone and a gradient the whole plane.
        const Point &start = m_data.startCenter, &end = m_data.endCenter;
        // A start on the circle itself is refused too. From (0, 0) to a centre at (3, 4) the
        // distance is 5, so an end radius of 5 gives null and one of 6 gives a gradient. An end
        // radius of 0 always gives null.
        if (m_data.startRadius != 0 || std::hypot(start.x - end.x, start.y - end.y) >= getEndRadius())
            return nullptr;
        IDOMRadialGradientBrush::Data data;
        data.opacity = m_data.opacity;
        data.gradientOrigin = m_data.startCenter;
        data.center = m_data.endCenter;
        data.radiusX = data.radiusY = getEndRadius();
        data.transform = m_data.transform;
        return createFromRecord<IDOMGradientBrush>(factory, classid::CDOMRadialGradientBrush, data);
    }

private:
    // Checks on reading as well, for a radius that got into the record by another way than
    // setRadius.
    float getRadius(float Data::*field) const {
        float radius = get(field);
        if (radius < 0)
            throwError(errBadBrush, "Negative circle radius in Type 3 shading brush");
        return radius;
    }
    void setRadius(float Data::*field, float radius) {
        // Put this way round, the test refuses NaN too, which `radius < 0` would let through.
        if (!(radius >= 0))
            throwError(errBadArguments);
        set(field, radius);
    }
};

CDOMClasses shadingClasses() {
    // The rows are static, so a result that refers to them stays valid after the return.
    static constexpr CClassRow rows[] = {
        {classid::CDOMShadingPatternType1Brush, createClass<CDOMShadingPatternType1Brush>},
        {classid::CDOMShadingPatternType2Brush, createClass<CDOMShadingPatternType2Brush>},
        {classid::CDOMShadingPatternType3Brush, createClass<CDOMShadingPatternType3Brush>},
    };
    return rows;
}

} // namespace DIZ
