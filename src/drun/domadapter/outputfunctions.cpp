/*
 * Turns functions into the dictionary entries that PostScript and PDF use for them, in one of two
 * ways. A function of the page model is translated: first the entries that its type shares with
 * the others, then those of the type itself, with its numbers kept. A function of the engine is
 * instead evaluated on a grid over its domain and written as a table of 16-bit samples. Both ways
 * add to the caller's dictionary and throw CEngineFailure for what they can't describe.
 */
#include "drun/domadapter/outputfunctions.h"

#include "controller/values/edlbuffer.h"
#include "controller/streams/edlstream.h"
#include "dom/paint/domfunction.h"
#include "drun/domadapter/functions.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace DIZ::domadapter {

using namespace rip;

namespace {

// Makes an array of the two numbers that `get` returns for each index.
template<class Get> ps_value pairsOf(rip_context* ctx, uint32_t count, Get get) {
    // The pairs lie flat, low before high: index 1 fills numbers 2 and 3.
    std::vector<float> numbers(2 * count);
    for (uint32_t i = 0; i < count; ++i)
        get(i, numbers[2 * i], numbers[2 * i + 1]);
    return numberArray(ctx, numbers);
}

void putDomainAndRange(CDictBuilder& entries, const IDOMFunction& function) {
    entries.put("Domain"_n, pairsOf(entries.ctx, function.getNumInputs(),
                                    [&](uint32_t i, float& low, float& high) { function.getDomain(i, low, high); }));
    // A calculator function must have a Range, so it gets one even if no output states its own.
    // For other types one output with a range is enough.
    bool hasRange = function.getFunctionType() == eFunctionPostScriptCalculator;
    // Building the pairs also sets hasRange, so this must come before the test below. The holder
    // keeps the array until then.
    ps_holder range(entries.ctx,
                    pairsOf(entries.ctx, function.getNumOutputs(), [&](uint32_t i, float& low, float& high) {
                        if (function.getRange(i, low, high)) {
                            hasRange = true;
                        } else {
                            // Range has a pair for each output or is absent, so an output without
                            // limits needs a filler once another has some.
                            low = 0;
                            high = 1;
                        }
                    }));
    if (hasRange)
        entries.put("Range"_n, range.release());
}

void describeSampled(CDictBuilder& entries, const IDOMSampledFunction& function) {
    rip_context* ctx = entries.ctx;
    entries.put("FunctionType"_n, ps_value::of_int(0));
    // Without this entry the interpolation is linear, which is Order 1.
    if (function.getOrder() != 0)
        entries.put("Order"_n, ps_value::of_int(3));
    entries.put("BitsPerSample"_n, ps_value::of_int(function.getBitsPerSample()));
    entries.put("Encode"_n, pairsOf(ctx, function.getNumInputs(),
                                    [&](uint32_t i, float& low, float& high) { function.getEncode(i, low, high); }));
    entries.put("Decode"_n, pairsOf(ctx, function.getNumOutputs(),
                                    [&](uint32_t i, float& low, float& high) { function.getDecode(i, low, high); }));
    CArrayBuilder size(ctx, function.getNumInputs());
    for (uint32_t i = 0; i < function.getNumInputs(); ++i)
        size.set(i, ps_value::of_int(function.getSize(i)));
    entries.put("Size"_n, size.release());
    const CEDLVector<uint8_t>& samples = function.getSamples();
    entries.put("DataSource"_n, engineString(ctx, {reinterpret_cast<const char*>(samples.data()), samples.size()}));
}

void describeExponential(CDictBuilder& entries, const IDOMExponentialFunction& function) {
    std::vector<float> from, to;
    for (uint32_t i = 0; i < function.getNumOutputs(); ++i) {
        from.push_back(function.getC0(i));
        to.push_back(function.getC1(i));
    }
    entries.put("FunctionType"_n, ps_value::of_int(2));
    entries.put("C0"_n, numberArray(entries.ctx, from));
    entries.put("C1"_n, numberArray(entries.ctx, to));
    entries.put("N"_n, ps_value::of_real(function.getN()));
}

void describeStitching(CDictBuilder& entries, const IDOMStitchingFunction& function) {
    rip_context* ctx = entries.ctx;
    entries.put("FunctionType"_n, ps_value::of_int(3));
    entries.put("Bounds"_n, numberArray(ctx, {function.getBounds().data(), function.getBounds().size()}));
    entries.put("Encode"_n, numberArray(ctx, {function.getEncode().data(), function.getEncode().size()}));
    CArrayBuilder parts(ctx, function.getNumFunctions());
    for (uint32_t i = 0; i < function.getNumFunctions(); ++i)
        parts.set(i, functionDictionary(ctx, function.getFunction(i)));
    entries.put("Functions"_n, parts.release());
}

// The program's text is copied as it stands. A stream that can't be read ends in ioerror, before
// any entry of this type is put.
void describeCalculator(CDictBuilder& entries, IDOMPostScriptCalculatorFunction& function) {
    CEDLBuffer text;
    if (!IInputStream::readAllToBuffer(function.getProgramStream(), text))
        throw CEngineFailure{rip_status::ioerror};
    entries.put("FunctionType"_n, ps_value::of_int(4));
    entries.put("DataSource"_n, engineString(entries.ctx, {reinterpret_cast<const char*>(text.data()), text.size()}));
}

} // namespace

// The type is found by casts, and an unknown one ends in rangecheck. By then the dictionary
// already has its Domain.
void describeFunction(CDictBuilder& entries, IDOMFunction& function) {
    putDomainAndRange(entries, function);
    if (const auto* sampled = dynamic_cast<const IDOMSampledFunction*>(&function))
        describeSampled(entries, *sampled);
    else if (const auto* exponential = dynamic_cast<const IDOMExponentialFunction*>(&function))
        describeExponential(entries, *exponential);
    else if (const auto* stitching = dynamic_cast<const IDOMStitchingFunction*>(&function))
        describeStitching(entries, *stitching);
    else if (auto* calculator = dynamic_cast<IDOMPostScriptCalculatorFunction*>(&function))
        describeCalculator(entries, *calculator);
    else
        throw CEngineFailure{rip_status::rangecheck};
}

void describeBySamples(CDictBuilder& entries, const function& source) {
    rip_context* ctx = entries.ctx;
    const auto inputs = static_cast<uint32_t>(source.inputs()), outputs = static_cast<uint32_t>(source.outputs);
    constexpr uint32_t mostInputs = 16;
    constexpr double allPoints = 8192, mostPoints = 256, largestSample = 65535;
    if (inputs == 0 || inputs > mostInputs)
        throw CEngineFailure{rip_status::limitcheck};
    // The grid has about 8192 points in all, shared among the inputs: one input gets 256 steps,
    // capped, two get 90 each (8100 points) and three get 20 (8000). The lower limit of 2 keeps
    // both ends of each domain and a divisor above zero below, so 16 inputs take 65536 points.
    const auto points = static_cast<size_t>(std::clamp(std::pow(allPoints, 1.0 / inputs), 2.0, mostPoints));
    const auto count = static_cast<size_t>(std::llround(std::pow(points, inputs)));

    std::vector<float> in(inputs), values(count * outputs);
    for (size_t point = 0; point < count; ++point) {
        // The point's number is read as digits in base `points`, the first input's digit first,
        // since sampled functions expect the first input to vary fastest. With two inputs, point
        // 95 is 5 + 1 * 90, which gives 5/89 and 1/89 of the domains.
        for (size_t i = 0, rest = point; i < inputs; ++i, rest /= points)
            in[i] = std::lerp(source.domain[i].lo, source.domain[i].hi,
                              static_cast<float>(rest % points) / static_cast<float>(points - 1));
        check(source(in.data(), &values[point * outputs]));
    }
    const auto [least, most] = std::ranges::minmax(values);
    // All outputs share one range that contains at least 0 to 1, so it is never empty, even if all
    // values are equal. Values from -0.5 to 0.7 give -0.5 to 1.
    const float_range range{std::min(least, 0.0F), std::max(most, 1.0F)};
    std::string samples;
    for (const float value : values) {
        const long sample = std::lround(range.share_of(value) * largestSample);
        // Samples are stored with the high byte first: 258 becomes the bytes 1 and 2.
        samples += {static_cast<char>(sample >> 8), static_cast<char>(sample)};
    }

    entries.put("FunctionType"_n, ps_value::of_int(0));
    entries.put("Domain"_n, pairsOf(ctx, inputs, [&](uint32_t i, float& low, float& high) {
                    low = source.domain[i].lo;
                    high = source.domain[i].hi;
                }));
    // Decode is left out and defaults to Range, so this must be the range that scaled the samples.
    // Encode defaults to the whole grid.
    entries.put("Range"_n, pairsOf(ctx, outputs, [&](uint32_t, float& low, float& high) {
                    low = range.lo;
                    high = range.hi;
                }));
    entries.put("BitsPerSample"_n, ps_value::of_int(16));
    CArrayBuilder size(ctx, inputs);
    for (uint32_t i = 0; i < inputs; ++i)
        size.set(i, ps_value::of_int(static_cast<int32_t>(points)));
    entries.put("Size"_n, size.release());
    entries.put("DataSource"_n, engineString(ctx, samples));
}

} // namespace DIZ::domadapter
