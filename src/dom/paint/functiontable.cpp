#include "dom/paint/functiontable.h"

#include "dom/domclassid.h"
#include "dom/domhashing.h"
#include "dom/paint/componentrange.h"
#include "dom/paint/domcolor.h"
#include "dom/paint/domfunction.h"
#include "dom/paint/dommeshshading.h"
#include "dom/paint/domshading.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <vector>

namespace DIZ {

namespace {

struct Interval {
    float low, high;
};

// Returns the part of a domain that is asked for, or all of it if that is nothing.
Interval restrictDomain(const Interval& domain, const Interval& asked) {
    const Interval common{std::max(domain.low, asked.low), std::min(domain.high, asked.high)};
    return common.low < common.high ? common : domain;
}

// The values of the function's inputs that the shading shows. They may be a small part of the domain.
std::vector<Interval> findShownInputs(const IDOMShadingPatternBrush& shading, const IDOMFunction& function) {
    float ends[4] = {};
    uint32_t known = 1;
    if (const auto* plane = dynamic_cast<const IDOMShadingPatternType1Brush*>(&shading)) {
        plane->getDomain(ends);
        known = 2;
    } else if (const auto* axial = dynamic_cast<const IDOMShadingPatternType2Brush*>(&shading)) {
        axial->getDomain(ends[0], ends[1]);
    } else if (const auto* radial = dynamic_cast<const IDOMShadingPatternType3Brush*>(&shading)) {
        radial->getDomain(ends[0], ends[1]);
    } else if (const auto* mesh = dynamic_cast<const IDOMShadingPatternType4567Brush*>(&shading)) {
        // The ranges of the coordinates come first.
        if (const CEDLVector<float> decode = mesh->getDecode(); decode.size() >= 6)
            std::copy_n(&decode[4], 2, ends);
    }
    std::vector<Interval> shown(function.getNumInputs());
    for (uint32_t i = 0; i < shown.size(); ++i) {
        auto& [low, high] = shown[i];
        function.getDomain(i, low, high);
        if (i >= known)
            continue;
        const auto [from, to] = std::minmax({ends[2 * i], ends[2 * i + 1]});
        shown[i] = restrictDomain(shown[i], {from, to});
    }
    return shown;
}

// The least and the greatest value that each component of a colour may have, or nothing where all are let through.
using Limits = std::vector<std::pair<float, float>>;

// Returns what is left when the values of a function are first cut off at its own range.
Limits narrow(const Limits& limits, const IDOMFunction& function) {
    Limits narrowed = limits;
    for (uint32_t c = 0; c < narrowed.size(); ++c) {
        auto& [low, high] = narrowed[c];
        if (float from, to; function.getRange(c, from, to) && from <= to)
            narrowed[c] = {std::clamp(from, low, high), std::clamp(to, low, high)};
    }
    return narrowed;
}

// Samples lie at equal distances along each input, the first varying fastest. Each has a value between 0 and 1 for each
// component.
struct Samples {
    uint32_t size; // along each input
    uint32_t components;
    std::vector<float> values;
};

// Converts a row of colours. Where the function has edges, most colours equal their neighbours, and each run of equal
// ones is converted once.
void convertRow(const std::vector<float>& colors, size_t tints, const ConvertColorValues& convert, size_t components,
                float* converted) {
    std::vector<float> distinct;
    std::vector<size_t> runs; // the run that each colour belongs to
    for (auto color = colors.begin(); color != colors.end(); color += tints) {
        if (distinct.empty() || !std::equal(color, color + tints, distinct.end() - tints))
            distinct.insert(distinct.end(), color, color + tints);
        runs.push_back(distinct.size() / tints - 1);
    }
    std::vector<float> results((runs.back() + 1) * components);
    convert(uint32_t(runs.back() + 1), distinct.data(), results.data());
    for (const size_t run : runs)
        converted = std::copy_n(&results[run * components], components, converted);
}

void scaleToUnit(Samples& samples, const IDOMColorSpace& space) {
    for (uint32_t c = 0; c < samples.components; ++c) {
        const auto [min, max] = componentRangeOf(space, c);
        for (size_t i = c; i < samples.values.size(); i += samples.components) {
            const float share = (samples.values[i] - min) / (max - min);
            samples.values[i] = share > 0 ? std::min(share, 1.0F) : 0;
        }
    }
}

Samples takeSamples(uint32_t size, IDOMFunction& function, const std::vector<Interval>& shown, const Limits& limits,
                    const IDOMColorSpace& target, const ConvertColorValues& convert) {
    const uint32_t components = target.getNumComponents(), rows = shown.size() == 1 ? 1 : size;
    const auto placeOf = [&](size_t input, uint32_t i) {
        return std::lerp(shown[input].low, shown[input].high, float(i) / float(size - 1));
    };
    Samples samples{size, components, std::vector<float>(size_t(rows) * size * components)};
    std::vector<float> places, colors(size_t(size) * function.getNumOutputs());
    for (uint32_t row = 0; row < rows; ++row) {
        places.clear();
        for (uint32_t i = 0; i < size; ++i) {
            places.push_back(placeOf(0, i));
            if (shown.size() == 2)
                places.push_back(placeOf(1, row));
        }
        function.evaluateSamples(size, places.data(), colors.data());
        for (size_t i = 0; i < colors.size() && !limits.empty(); ++i) {
            const auto& [low, high] = limits[i % limits.size()];
            colors[i] = std::clamp(colors[i], low, high);
        }
        convertRow(colors, function.getNumOutputs(), convert, components,
                   &samples.values[size_t(row) * size * components]);
    }
    scaleToUnit(samples, target);
    return samples;
}

// Returns the fewest samples of one input that still show the same when they are joined by lines.
Samples thinOut(const Samples& fine, uint32_t widestStep) {
    constexpr float tolerance = 4.0F / 255;
    const uint32_t n = fine.components;
    const auto isEnough = [&](uint32_t step) {
        for (uint32_t i = 0; i + 1 < fine.size; ++i) {
            const uint32_t before = i / step * step;
            for (uint32_t c = 0; c < n; ++c)
                if (std::abs(std::lerp(fine.values[before * n + c], fine.values[(before + step) * n + c],
                                       float(i - before) / float(step)) -
                             fine.values[i * n + c]) > tolerance)
                    return false;
        }
        return true;
    };
    uint32_t step = widestStep;
    while (step > 1 && !isEnough(step))
        step /= 2;
    Samples thin{(fine.size - 1) / step + 1, n, {}};
    for (uint32_t i = 0; i < fine.size; i += step)
        thin.values.insert(thin.values.end(), &fine.values[i * n], &fine.values[i * n] + n);
    return thin;
}

// Tells whether samples have edges between them, which their interpolation would blur.
bool hasEdges(const Samples& samples) {
    constexpr float edge = 1.0F / 8;
    const size_t n = samples.components, row = samples.size * n;
    for (size_t i = 0; i < samples.values.size(); ++i) {
        const float value = samples.values[i];
        if ((i % row >= n && std::abs(value - samples.values[i - n]) > edge) ||
            (i >= row && std::abs(value - samples.values[i - row]) > edge))
            return true;
    }
    return false;
}

// Returns the samples as a function of inputs in these intervals.
shared_ptr<IDOMFunction> createTable(IEDLClassFactory* factory, const IDOMColorSpace& space,
                                     const std::vector<Interval>& inputs, const Samples& samples) {
    IDOMSampledFunction::Data data;
    data.numInputs = uint32_t(inputs.size());
    data.numOutputs = samples.components;
    data.bitsPerSample = inputs.size() == 1 ? 16 : 8;
    for (const auto& [low, high] : inputs) {
        data.domain.push_back(low);
        data.domain.push_back(high);
        data.size.push_back(samples.size);
        data.encode.push_back(0);
        data.encode.push_back(float(samples.size - 1));
    }
    for (uint32_t c = 0; c < samples.components; ++c) {
        const auto [min, max] = componentRangeOf(space, c);
        data.range.push_back(min);
        data.range.push_back(max);
    }
    data.decode = data.range;
    data.samples.setCapacity(uint32_t(samples.values.size()) * data.bitsPerSample / 8);
    for (const float value : samples.values) {
        const auto whole = uint32_t(std::lround(value * float((1 << data.bitsPerSample) - 1)));
        if (data.bitsPerSample == 16)
            data.samples.push_back(uint8_t(whole >> 8));
        data.samples.push_back(uint8_t(whole));
    }
    return createFromRecord<IDOMFunction>(factory, classid::CDOMSampledFunction, data, errUndefined);
}

// Functions of equal content are one part. Those that have no hash are told apart by their addresses.
uint64_t identify(IDOMFunction& function) {
    uint64_t hash = 0;
    return hashHashable(function, hash) ? hash : reinterpret_cast<uintptr_t>(&function);
}

// The inputs that each different part of a function is asked for. They may be a small part of its domain.
using AskedInputs = std::map<uint64_t, Interval>;

// Makes tables of functions, whose values it converts.
class CTabulator {
public:
    CTabulator(IEDLClassFactory* factory, const IDOMColorSpace& source, const IDOMColorSpace& target,
               const ConvertColorValues& convert)
        : m_factory(factory), m_source(source), m_target(target), m_convert(convert) {}

    // `parts` is how many functions it is joined from: each needs some samples. Returns null if the usual number of
    // samples isn't enough for a function of one input and `mayRefine` isn't set.
    shared_ptr<IDOMFunction> tabulate(const shared_ptr<IDOMFunction>& function, const std::vector<Interval>& shown,
                                      uint32_t parts, const Limits& limits = {}, bool mayRefine = true);
    // Converts the parts and keeps the way in which they are joined, and so the places of sudden changes. Programs
    // write a gradient that repeats thousands of times as the same few parts again and again.
    shared_ptr<IDOMFunction> convertParts(const IDOMStitchingFunction& function, const AskedInputs& asked,
                                          const Limits& limits);

private:
    IEDLClassFactory* const m_factory;
    const IDOMColorSpace &m_source, &m_target;
    const ConvertColorValues& m_convert;
    std::map<std::pair<uint64_t, Limits>, shared_ptr<IDOMFunction>> m_parts;
};

constexpr uint32_t usual = 256; // samples

shared_ptr<IDOMFunction> CTabulator::tabulate(const shared_ptr<IDOMFunction>& function,
                                              const std::vector<Interval>& shown, uint32_t parts, const Limits& limits,
                                              bool mayRefine) {
    constexpr uint32_t finerOfTwo = 4, mostOfTwo = (usual - 1) * finerOfTwo + 1;
    constexpr uint32_t samplesOfPart = 8, finestOfOne = 256;
    uint32_t finerOfOne = 16;
    while (finerOfOne < finestOfOne && usual * finerOfOne / samplesOfPart < parts)
        finerOfOne *= 2;
    const uint32_t mostOfOne = (usual - 1) * finerOfOne + 1;
    const size_t inputs = shown.size();
    const auto sample = [&](uint32_t size) { return takeSamples(size, *function, shown, limits, m_target, m_convert); };
    // The conversion takes much longer than the function, whose own colours tell whether it bends between the samples.
    const auto needsMoreOfOne = [&] {
        const auto keep = [n = function->getNumOutputs()](uint32_t count, const float* colors, float* kept) {
            std::copy_n(colors, size_t(count) * n, kept);
        };
        const Samples own = takeSamples(mostOfOne, *function, shown, limits, m_source, keep);
        return thinOut(own, finerOfOne).size > usual;
    };
    Samples samples = sample(usual);
    if (inputs == 1 && (hasEdges(samples) || needsMoreOfOne())) {
        if (!mayRefine)
            return nullptr;
        samples = thinOut(sample(mostOfOne), finerOfOne);
    } else if (inputs == 2 && hasEdges(samples)) {
        samples = sample(mostOfTwo);
    }

    return createTable(m_factory, m_target, shown, samples);
}

shared_ptr<IDOMFunction> CTabulator::convertParts(const IDOMStitchingFunction& function, const AskedInputs& asked,
                                                  const Limits& limits) {
    IDOMStitchingFunction::Data data;
    data.numOutputs = m_target.getNumComponents();
    Interval domain;
    function.getDomain(0, domain.low, domain.high);
    data.domain.push_back(domain.low);
    data.domain.push_back(domain.high);
    data.bounds = function.getBounds();
    data.encode = function.getEncode();
    const Limits own = narrow(limits, function);
    for (uint32_t i = 0; i < function.getNumFunctions(); ++i) {
        const shared_ptr<IDOMFunction> part = function.getFunction(i);
        shared_ptr<IDOMFunction>& converted = m_parts[{identify(*part), own}];
        if (converted) {
            // The same part has come before.
        } else if (const auto* joined = dynamic_cast<const IDOMStitchingFunction*>(part.get())) {
            converted = convertParts(*joined, asked, own);
        } else {
            part->getDomain(0, domain.low, domain.high);
            converted = tabulate(part, {restrictDomain(domain, asked.at(identify(*part)))}, 1, own);
        }
        data.functions.push_back(converted);
    }
    return IDOMStitchingFunction::create(m_factory, data);
}

// Counts the parts of a function and of those within it, and finds the different ones. Those that the inputs never
// reach are asked for nothing.
uint32_t countParts(IDOMFunction& function, Interval inputs, AskedInputs& distinct) {
    const auto* const joined = dynamic_cast<const IDOMStitchingFunction*>(&function);
    if (!joined) {
        Interval& asked = distinct.try_emplace(identify(function), inputs).first->second;
        asked = {std::min(asked.low, inputs.low), std::max(asked.high, inputs.high)};
        return 1;
    }
    Interval domain;
    joined->getDomain(0, domain.low, domain.high);
    const auto cutOff = [&](float input) { return std::max(domain.low, std::min(input, domain.high)); };
    if (inputs.low <= inputs.high)
        inputs = {cutOff(inputs.low), cutOff(inputs.high)};
    const auto &bounds = joined->getBounds(), &encode = joined->getEncode();
    const uint32_t parts = joined->getNumFunctions();
    uint32_t count = 0;
    for (uint32_t i = 0; i < parts; ++i) {
        const float low = i > 0 ? bounds[i - 1] : domain.low, high = i + 1 < parts ? bounds[i] : domain.high;
        const auto encoded = [&, from = encode[2 * i], to = encode[2 * i + 1]](float input) {
            return low < high ? std::lerp(from, to, (input - low) / (high - low)) : from;
        };
        const Interval reached{std::max(low, inputs.low), std::min(high, inputs.high)};
        Interval asked{INFINITY, -INFINITY}; // nothing yet
        if (reached.low <= reached.high)
            std::tie(asked.low, asked.high) = std::minmax({encoded(reached.low), encoded(reached.high)});
        count += countParts(*joined->getFunction(i), asked, distinct);
    }
    return count;
}

} // namespace

shared_ptr<IDOMFunction> tabulateFunction(IEDLClassFactory* factory, const IDOMShadingPatternBrush& shading,
                                          const IDOMColorSpace& target, const ConvertColorValues& convert) {
    const shared_ptr<IDOMFunction> function = shading.getFunction();
    if (function->getNumInputs() != 1 && function->getNumInputs() != 2)
        throwError(errBadArguments);
    const shared_ptr<IDOMColorSpace> source = shading.getColorSpace();
    CTabulator tabulator(factory, *source, target, convert);
    constexpr size_t fewParts = 16; // Their tables take no more room than the finest one of the whole function.
    AskedInputs distinct;
    const std::vector<Interval> shown = findShownInputs(shading, *function);
    const uint32_t parts = countParts(*function, shown[0], distinct);
    const bool hasFewParts = parts > 1 && distinct.size() <= fewParts;
    if (!hasFewParts || parts <= usual) {
        // A gradient of very many stops comes as a table.
        const auto* const given = dynamic_cast<const IDOMSampledFunction*>(function.get());
        if (const auto table = tabulator.tabulate(function, shown, given ? given->getSize(0) : parts, {}, !hasFewParts))
            return table;
    }
    Limits limits;
    for (uint32_t c = 0; c < function->getNumOutputs(); ++c)
        limits.push_back(componentRangeOf(*source, c));
    return tabulator.convertParts(static_cast<const IDOMStitchingFunction&>(*function), distinct, limits);
}

shared_ptr<IDOMFunction> tabulateColors(IEDLClassFactory* factory, const IDOMColorSpace& space,
                                        std::vector<float> colors) {
    const uint32_t components = space.getNumComponents();
    Samples samples{uint32_t(colors.size()) / components, components, std::move(colors)};
    scaleToUnit(samples, space);
    return createTable(factory, space, {{0, 1}}, samples);
}

void convertShading(IEDLClassFactory* factory, IDOMShadingPatternBrush& shading,
                    const shared_ptr<IDOMColorSpace>& target, const ConvertColorValues& convert) {
    const uint32_t components = shading.getColorSpace()->getNumComponents();
    const shared_ptr<IDOMColor> background = shading.getBackground();
    if (const shared_ptr<IDOMFunction> function = shading.getFunction()) {
        if (function->getNumOutputs() != components)
            throwError(errBadColorSpace, "Invalid number of color components in shading function color space");
        shading.setFunction(tabulateFunction(factory, shading, *target, convert));
        shading.setColorSpace(target);
    } else {
        dynamic_cast<IDOMShadingPatternType4567Brush&>(shading).convertVertices(target, convert);
    }
    if (!background)
        return;
    CEDLVector<float> values(components), converted(target->getNumComponents());
    for (uint32_t i = 0; i < components; ++i)
        values[i] = background->getComponentValue(i);
    convert(1, values.data(), converted.data());
    shading.setBackground(IDOMColor::createFromVector(factory, target, background->getAlpha(), converted));
}

} // namespace DIZ
