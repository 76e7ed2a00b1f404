#include "common/support/simplecolor.h"

#include "common/support/bitscaler.h"
#include "controller/edlerror.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domcolorspace.h"

#include <algorithm>
#include <limits>

namespace DIZ {

namespace {

struct Range {
    float min = 0, max = 1;
    uint8_t toByte(float value) const {
        return !(max > min) ? 0 : uint8_t(std::clamp((value - min) / (max - min), 0.0f, 1.0f) * 255 + 0.5f);
    }
};

// Returns the number of samples along each input.
uint32_t gridSize(uint32_t inputs) {
    static constexpr uint8_t sizes[] = {255, 45, 13, 7, 5, 4, 3};
    return inputs <= std::size(sizes) ? sizes[inputs - 1] : 2;
}

// T is an unsigned sample that uses all its bits.
template<class T> struct Formulas {
    static constexpr int32_t full = std::numeric_limits<T>::max();

    static void grayToRGB(const T* in, T* out) { out[0] = out[1] = out[2] = in[0]; }
    static void grayToCMYK(const T* in, T* out) {
        out[0] = out[1] = out[2] = 0;
        out[3] = T(full - in[0]);
    }
    static void rgbToGray(const T* in, T* out) {
        out[0] = T(std::min(0.3f * in[0] + 0.59f * in[1] + 0.11f * in[2] + 0.5f, float(full)));
    }
    static void rgbToCMYK(const T* in, T* out) {
        const T most = std::max({in[0], in[1], in[2]});
        for (int i = 0; i < 3; ++i)
            out[i] = T(most - in[i]);
        out[3] = T(full - most);
    }
    static void cmykToGray(const T* in, T* out) {
        float ink = 0.3f * in[0] + 0.59f * in[1] + 0.11f * in[2] + in[3];
        out[0] = T(full - int32_t(std::min(ink, float(full)) + 0.5f));
    }
    static void cmykToRGB(const T* in, T* out) {
        for (int i = 0; i < 3; ++i)
            out[i] = T(std::max(full - in[i] - in[3], 0));
    }

    template<int from, int to, void (*convert)(const T*, T*)>
    static void convertRow(uint32_t count, bool hasAlpha, const T* in, T* out) {
        for (; count; --count, in += from, out += to) {
            convert(in, out);
            if (hasAlpha) {
                out[to] = in[from];
                ++in;
                ++out;
            }
        }
    }
    using Row = void (*)(uint32_t count, bool hasAlpha, const T* in, T* out);
    static Row find(uint8_t from, uint8_t to) {
        switch (from * 10 + to) {
        case 13:
            return convertRow<1, 3, grayToRGB>;
        case 14:
            return convertRow<1, 4, grayToCMYK>;
        case 31:
            return convertRow<3, 1, rgbToGray>;
        case 34:
            return convertRow<3, 4, rgbToCMYK>;
        case 41:
            return convertRow<4, 1, cmykToGray>;
        case 43:
            return convertRow<4, 3, cmykToRGB>;
        default:
            throwError(errBadArguments);
        }
    }
};

} // namespace

bool isSimpleColorSpace(const IDOMColorSpace& space) {
    const eColorSpaceType type = space.getColorSpaceType();
    return type != eColorSpaceIndexed && type != eColorSpaceDeviceN && type != eColorSpaceLAB;
}

shared_ptr<IDOMSampledFunction> sampleFunction(IEDLClassFactory* factory, const shared_ptr<IDOMFunction>& function,
                                               const shared_ptr<IDOMColorSpace>& space) {
    if (!factory || !function)
        throwError(errBadArguments);
    const uint32_t inputs = function->getNumInputs(), outputs = function->getNumOutputs();
    if (inputs < 1 || inputs > 32 || outputs < 1 || outputs > 32)
        throwError(errGeneral, "Unexpected number of input and outputs while sampling a function");

    IDOMSampledFunction::Data data;
    data.numInputs = inputs;
    data.numOutputs = outputs;
    data.bitsPerSample = 8;
    const uint32_t size = gridSize(inputs);
    uint64_t points = 1;
    for (uint32_t i = 0; i < inputs; ++i) {
        Range domain;
        function->getDomain(i, domain.min, domain.max);
        data.domain.push_back(domain.min);
        data.domain.push_back(domain.max);
        data.size.push_back(size);
        data.encode.push_back(0);
        data.encode.push_back(float(size - 1));
        points = std::min<uint64_t>(points * size, UINT32_MAX);
    }
    Range ranges[32];
    for (uint32_t i = 0; i < outputs; ++i) {
        Range range;
        if (!(space && space->getComponentRange(i, range.min, range.max)) &&
            !function->getRange(i, range.min, range.max))
            range = Range();
        ranges[i] = range;
        data.range.push_back(range.min);
        data.range.push_back(range.max);
    }
    data.decode = data.range;

    if (points * outputs > INT32_MAX)
        throwError(errOutOfMemory);
    data.samples.resize(uint32_t(points * outputs));
    uint8_t* sample = data.samples.data();
    uint32_t place[32] = {};
    float in[32], out[32];
    for (uint64_t point = 0; point < points; ++point) {
        for (uint32_t i = 0; i < inputs; ++i) {
            const float min = data.domain[2 * i], max = data.domain[2 * i + 1];
            in[i] = min + float(place[i]) * (max - min) / float(size - 1);
        }
        function->evaluate(in, out);
        for (uint32_t i = 0; i < outputs; ++i)
            *sample++ = ranges[i].toByte(out[i]);
        for (uint32_t i = 0; i < inputs && ++place[i] == size; ++i)
            place[i] = 0;
    }
    return IDOMSampledFunction::create(factory, data);
}

void naiveColourConvert(uint32_t count, bool hasAlpha, const shared_ptr<IDOMColorSpace>& source,
                        const shared_ptr<IDOMColorSpace>& destination, const uint8_t* sourceData,
                        uint8_t* destinationData, uint8_t sourceBits, uint8_t destinationBits) {
    if (!source || !isSimpleColorSpace(*source) || !destination || !isSimpleColorSpace(*destination) || !sourceData ||
        !destinationData)
        throwError(errBadArguments);
    const uint8_t from = source->getNumComponents(), to = destination->getNumComponents();
    if (sourceBits == 8 && destinationBits == 8)
        return Formulas<uint8_t>::find(from, to)(count, hasAlpha, sourceData, destinationData);

    auto convert = Formulas<uint16_t>::find(from, to);
    auto reader = IBitScaler::createSampleReader(sourceBits);
    auto writer = IBitScaler::createSampleWriter(destinationBits);
    auto widen = IBitScaler::create(sourceBits, 16), narrow = IBitScaler::create(16, destinationBits);
    if (!reader || !writer || !widen || !narrow)
        throwError(errUndefined);
    CEDLVector<uint16_t> in(count * uint32_t(from + hasAlpha)), out(count * uint32_t(to + hasAlpha));
    reader->setBuffer(sourceData);
    reader->readSamples(in.data(), in.size());
    widen->scaleSamples(in.data(), in.data(), in.size());
    convert(count, hasAlpha, in.data(), out.data());
    narrow->scaleSamples(out.data(), out.data(), out.size());
    writer->setBuffer(destinationData);
    writer->writeSamples(out.data(), out.size());
}

bool convertIndexedSpaceToUseDifferentUnderlying(IEDLClassFactory* factory, shared_ptr<IDOMColorSpace>& space,
                                                 const shared_ptr<IDOMColorSpace>& newBase, eRenderingIntent intent,
                                                 eBlackPointCompensation blackPointCompensation) {
    if (!factory || !space || !newBase)
        throwError(errBadArguments);
    auto indexed = dynamicCast<IDOMColorSpaceIndexed>(space);
    if (!indexed)
        return false;
    const auto base = indexed->getUnderlyingSpace();
    const auto lookup = indexed->getMappingFunction();
    Range indices;
    indexed->getComponentRange(0, indices.min, indices.max);
    constexpr float largestIndex = 0xFFFF; // Images have no larger samples.
    const auto last = uint32_t(std::clamp(indices.max, 0.0f, largestIndex));

    CEDLVector<Range> ranges(newBase->getNumComponents());
    for (uint32_t i = 0; i < ranges.size(); ++i)
        newBase->getComponentRange(i, ranges[i].min, ranges[i].max);
    CEDLVector<uint8_t> table;
    CEDLVector<float> values(base->getNumComponents());
    for (uint32_t index = 0; index <= last; ++index) {
        const float position = float(index);
        lookup->evaluate(&position, values.data());
        auto color = IDOMColor::createFromVector(factory, base, 1, values);
        color->convertToColorSpace(newBase, intent, blackPointCompensation, factory);
        for (uint32_t i = 0; i < ranges.size(); ++i)
            table.push_back(ranges[i].toByte(color->getComponentValue(i)));
    }
    space = IDOMColorSpaceIndexed::createFromTable(factory, newBase, table);
    return true;
}

} // namespace DIZ
