/*
 * Evaluates functions that map numbers to numbers: from a sampled table, a power curve, pieces
 * joined along one input, single-output functions side by side, or a PostScript program. An
 * object's init copies a Data record, which accept checks and completes; evaluate then works on
 * raw pointers without checking the record again. The kinds with a domain of their own clip inputs
 * to it first and outputs to the range last, if there is one. Decoded samples, program texts and
 * the tables of long programs are made on first use, under a lock. Stitching and grouping hand
 * their inputs to other function objects.
 */
#include "dom/paint/domfunction.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "controller/hostservices.h"
#include "controller/values/edlhash.h"
#include "controller/edllock.h"
#include "controller/losses.h"
#include "controller/values/pscalculator.h"
#include "controller/values/pscompiled.h"
#include "controller/streams/streamclasses.h"
#include "dom/domclassid.h"
#include "dom/domhashing.h"
#include "dom/domrecord.h"
#include "dom/domregister.h"

#include "common/pdfobjects/pdfobject.h"
#include "platform/workbudget.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <memory>
#include <numeric>

namespace DIZ {

DOM_RECORD_BODY(IDOMStitchingFunction::Data, Data);
DOM_RECORD_BODY(IDOMGroupingFunction::Data, Data);
DOM_RECORD_BODY(IDOMPostScriptCalculatorFunction::Data, Data);

// The vector form checks the number of inputs, which the pointer form cannot do, and makes room
// for the outputs before it hands both over. The wrong number throws errBadArguments and leaves
// outputs as they were.
void IDOMFunction::evaluate(const CEDLVector<float>& inputs, CEDLVector<float>& outputs) {
    if (inputs.size() != getNumInputs())
        throwError(errBadArguments);
    outputs.resize(getNumOutputs());
    evaluate(inputs.data(), outputs.data());
}

// The default for kinds that gain nothing from batches is one evaluate call per sample. Samples
// lie packed, so with 3 inputs and 4 outputs the pointers move on by 3 and 4 floats each time. A
// count of 0 does nothing.
void IDOMFunction::evaluateSamples(uint32_t count, const float* inputs, float* outputs) {
    const uint32_t m = getNumInputs(), n = getNumOutputs();
    for (; count; --count, inputs += m, outputs += n)
        evaluate(inputs, outputs);
}

// Compares two functions by their results and not by their kind or data, so a table and a curve
// can be equal. They need the same range and domain, no more than one input and at most six
// outputs. Whole numbers in the domain are tried: for 0 to 255 that is 256 points, and each result
// must match exactly.
bool functionsSampleEqual(const shared_ptr<IDOMFunction>& a, const shared_ptr<IDOMFunction>& b) {
    constexpr uint32_t maxOutputs = 6;
    try {
        uint32_t inputs = a->getNumInputs(), outputs = a->getNumOutputs();
        // The limit on outputs also keeps the evaluations below within their fixed arrays.
        if (inputs != b->getNumInputs() || outputs != b->getNumOutputs() || inputs > 1 || outputs > maxOutputs)
            return false;
        float minA, maxA, minB, maxB;
        // A function without a range makes the two count as different, even if neither has one.
        for (uint32_t i = 0; i < outputs; ++i)
            if (!a->getRange(i, minA, maxA) || !b->getRange(i, minB, maxB) || minA != minB || maxA != maxB)
                return false;
        a->getDomain(0, minA, maxA);
        b->getDomain(0, minB, maxB);
        if (minA != minB || maxA != maxB)
            return false;
        for (auto k = int64_t(minA); k <= int64_t(maxA); ++k) {
            auto input = float(k);
            float outputsA[maxOutputs], outputsB[maxOutputs];
            a->evaluate(&input, outputsA);
            b->evaluate(&input, outputsB);
            if (!std::equal(outputsA, outputsA + outputs, outputsB))
                return false;
        }
        return true;
    } catch (const IEDLError& error) {
        // A fatal error goes on to the caller. Any other only means that equality could not be
        // shown.
        if (isFatal(error))
            throw;
        return false;
    }
}

namespace {

constexpr CLossKind lossFunction{"function of a colour fails and gave a wrong one",
                                 "functions of colours fail and gave wrong ones"};

// Pairs lie flat as min, max, min, max, so index 2 reads places 4 and 5. The index is widened
// before it is doubled, as a large one would wrap around in 32 bits. It is not checked here.
void getPair(const CEDLVector<float>& values, uint32_t index, float& min, float& max) {
    min = values[2 * size_t(index)];
    max = values[2 * size_t(index) + 1];
}
void checkIndex(uint32_t index, uint32_t count) {
    if (index >= count)
        throwError(errBadArguments);
}
uint32_t notZero(uint32_t count, const char* text) {
    if (!count)
        throwError(errGeneral, text);
    return count;
}
// A value that is not a number becomes the minimum.
float clip(float value, const CEDLVector<float>& pairs, uint32_t index) {
    // The form of the test matters: comparisons with NaN are false, so a test for value <= min
    // would let NaN through to the result. With the pair 0 and 1, 1.5 gives 1 and -2 gives 0.
    float min = pairs.data()[2 * size_t(index)], max = pairs.data()[2 * size_t(index) + 1];
    return value > min ? std::min(value, max) : min;
}
// Brings an input into the function's domain.
float clipInput(float value, const CEDLVector<float>& domain, uint32_t index) {
    // The message does not stop the evaluation: an infinite input goes to an end of the domain,
    // and NaN to its minimum.
    if (!std::isfinite(value))
        dizDebugMessage("DIZ::IDOMFunction::evaluate", "Non-finite value being presented to a function!");
    return clip(value, domain, index);
}
// Maps x linearly from one interval to another: 0.25 in 0 to 1 becomes 63.75 in 0 to 255. An
// interval of no width gives yMin, which avoids a division by zero.
float interpolate(float x, float xMin, float xMax, float yMin, float yMax) {
    return xMax == xMin ? yMin : yMin + (x - xMin) * (yMax - yMin) / (xMax - xMin);
}

// The length goes in before the values. Without it, {1} followed by {2, 3} would give the same
// bytes as {1, 2} followed by {3}.
void hashFloats(const CEDLVector<float>& values, uint64_t& state) {
    hashValue(values.size(), state);
    hashBytes(values.data(), values.size() * 4, state);
}
// One null or unhashable part makes the whole list unhashable. The state is then partly changed,
// so the caller has to drop it, as hash does with its local value.
bool hashFunctions(const IDOMFunction::Functions& functions, uint64_t& state) {
    hashValue(functions.size(), state);
    for (const auto& function : functions)
        if (!function || !hashHashable(*function, state))
            return false;
    return true;
}
// The reference points into the list itself and lasts no longer than the entry does. getFunction
// returns a copy of the pointer instead, which keeps the function alive.
const shared_ptr<IDOMFunction>& entry(const IDOMFunction::Functions& functions, uint32_t index) {
    checkIndex(index, functions.size());
    if (!functions[index])
        throwError(errGeneral, "Unable to retrieve function");
    return functions[index];
}

// The base of all kinds. Records are checked once, by accept, and evaluation relies on that.
template<class Interface, const CClassID& id> class CDOMFunctionImpl : public Interface {
public:
    using Data = typename Interface::Data;

    const CClassID& getClassID() const override { return id; }
    // The new record is put in place before accept runs, because accept works on m_data. The old
    // one is kept aside and comes back if accept refuses. Null, or parameters of another type, are
    // refused before anything changes.
    bool init(CClassParams* params) override {
        const auto* record = dynamic_cast<const Data*>(params);
        if (!record)
            return false;
        const Data previous = std::exchange(m_data, *record);
        if (!accept()) {
            m_data = previous;
            return false;
        }
        // The cached hash belonged to the old record.
        m_hash = 0;
        return true;
    }
    bool clone(shared_ptr<IEDLObject>& copy, IEDLClassFactory* factory) override {
        return cloneFromRecord(id, m_data, copy, factory);
    }
    // Two threads may both compute the hash, but they get the same value from the same record, so
    // relaxed order is enough and no lock is needed. The class id goes in first, which keeps two
    // kinds with like data apart. A failure is not cached.
    bool hash(uint64_t& state) override {
        uint64_t hash = m_hash.load(std::memory_order_relaxed);
        if (!hash) {
            hashBytes(&id, sizeof id, hash);
            if (!hashData(hash))
                return false;
            m_hash.store(hash, std::memory_order_relaxed);
        }
        state = hash;
        return true;
    }

protected:
    // Completes the new record, and takes from it what evaluation needs. It changes nothing else if it refuses.
    virtual bool accept() = 0;
    // Mixes the record into state, or returns false if a part of it cannot be hashed.
    virtual bool hashData(uint64_t& state) = 0;

    Data m_data;

private:
    std::atomic<uint64_t> m_hash{0}; // It is 0 until it has been computed.
};

// The base of the kinds whose record has a domain and, optionally, a range.
template<class Interface, const CClassID& id> class CDOMBoundedFunction : public CDOMFunctionImpl<Interface, id> {
public:
    void getDomain(uint32_t input, float& min, float& max) const override {
        checkIndex(input, this->m_data.domain.size() / 2);
        getPair(this->m_data.domain, input, min, max);
    }
    // Without a range this returns false and leaves min and max alone, whatever the output. With
    // one, an output that does not exist throws.
    bool getRange(uint32_t output, float& min, float& max) const override {
        if (this->m_data.range.empty())
            return false;
        checkIndex(output, this->m_data.numOutputs);
        getPair(this->m_data.range, output, min, max);
        return true;
    }
};

class CDOMSampledFunction : public CDOMBoundedFunction<IDOMSampledFunction, classid::CDOMSampledFunction> {
public:
    eFunctionType getFunctionType() const override { return eFunctionSampled; }
    uint32_t getNumInputs() const override { return notZero(m_data.numInputs, "Function has zero inputs"); }
    uint32_t getNumOutputs() const override { return notZero(m_data.numOutputs, "Function has zero outputs"); }
    uint32_t getSize(uint32_t input) const override { return m_data.size[input]; }
    uint8_t getBitsPerSample() const override {
        return uint8_t(notZero(m_data.bitsPerSample, "Missing bits per sample in sampled function"));
    }
    int32_t getOrder() const override { return m_data.order; }
    void getEncode(uint32_t input, float& min, float& max) const override {
        checkIndex(input, m_data.numInputs);
        getPair(m_data.encode, input, min, max);
    }
    void getDecode(uint32_t output, float& min, float& max) const override {
        checkIndex(output, m_data.numOutputs);
        getPair(m_data.decode, output, min, max);
    }
    const CEDLVector<uint8_t>& getSamples() const override { return m_data.samples; }

    // A rough cost: half of a cell's corners for each output, on top of a fixed 20. With 4 inputs
    // and 3 outputs that is 20 + 48 / 2 = 44. The shift stops at mostBlended, since evaluate does
    // not visit all corners when more inputs than that lie between samples.
    uint64_t getWork() const override {
        return 20 + (uint64_t(m_data.numOutputs) << std::min(m_data.numInputs, mostBlended)) / 2;
    }
    // Interpolates between the corners of the table's cell that the inputs lie in. An input that lies right on a sample
    // adds no corners, which saves work: most inks of a colour are usually at an end.
    using IDOMFunction::evaluate;
    void evaluate(const float* inputs, float* outputs) override {
        if (!inputs || !outputs)
            throwError(errBadArguments);
        // The acquire pairs with the store in decodeSamples: a thread that sees true also sees the
        // finished tables, and later calls take no lock.
        if (!m_isDecoded.load(std::memory_order_acquire))
            decodeSamples();
        // first becomes the place of the cell's lowest corner, and step is the distance between
        // neighbours along the current input. The first input varies fastest: with sizes 3 and 2
        // and one output, the steps are 1 and 3.
        uint32_t n = m_data.numOutputs, between = 0;
        size_t first = 0, step = n;
        float fractions[maxInputs];
        size_t steps[maxInputs];
        // With those sizes, domains of 0 to 1 and the default encode, inputs 0.5 and 0.25 become 1
        // and 0.25. The first lies right on a sample, so first is 1 and only step 3 is kept, with
        // fraction 0.25. The result is 0.75 of sample 1 plus 0.25 of sample 4.
        for (uint32_t i = 0; i < m_data.numInputs; ++i) {
            float x = clipInput(inputs[i], m_data.domain, i), last = float(m_data.size.data()[i] - 1);
            const float *domain = m_data.domain.data() + 2 * i, *encode = m_data.encode.data() + 2 * i;
            x = interpolate(x, domain[0], domain[1], encode[0], encode[1]);
            // Keeps x on the grid, and makes NaN 0 before the cast to size_t, which is undefined
            // for it. At last itself no fraction is left, so no corner beyond the table is read.
            x = x > 0 ? std::min(x, last) : 0;
            auto cell = size_t(x);
            first += cell * step;
            if (x > float(cell)) {
                fractions[between] = x - float(cell);
                steps[between++] = step;
            }
            step *= m_data.size.data()[i];
        }
        std::fill_n(outputs, n, 0.0f);
        // What counts is the inputs that lie between samples, not all inputs. A function of 20
        // inputs still blends all corners of its cell if 8 or more of them lie on samples.
        if (between > mostBlended)
            addAlongEdges(first, fractions, steps, between, outputs);
        else
            addCorners(first, fractions, steps, between, outputs);
        for (uint32_t j = 0; j < n; ++j)
            outputs[j] = clip(outputs[j], m_data.range, j);
    }

private:
    // accept refuses more inputs than this, which keeps evaluate and addAlongEdges within their
    // arrays.
    static constexpr uint32_t maxInputs = 31;
    // This also bounds the arrays on the stack in addCorners: 2^12 makes 4096 weights and as many
    // places.
    static constexpr uint32_t mostBlended = 12; // inputs
    static constexpr uint32_t blockSize = 4;    // outputs that are summed up together
    // At 32 bits each, this many samples take 2^30 bytes, so countBytes can return 32 bits.
    static constexpr uint64_t maxSamples = 1 << 28;

    // Each input doubles the corners that are known so far: those at its far side lie a step further on.
    void addCorners(size_t first, const float* fractions, const size_t* steps, uint32_t count, float* outputs) const {
        float weights[1 << mostBlended];
        size_t places[1 << mostBlended];
        weights[0] = 1;
        places[0] = first;
        uint32_t corners = 1;
        // The far corner must take its weight before the near one is scaled down in place.
        // Fractions 0.25 and 0.5 give the weights 0.75 and 0.25, and then 0.375, 0.125, 0.375 and
        // 0.125, which still add up to 1.
        for (uint32_t i = 0; i < count; ++i, corners *= 2)
            for (uint32_t corner = 0; corner < corners; ++corner) {
                weights[corners + corner] = weights[corner] * fractions[i];
                places[corners + corner] = places[corner] + steps[i];
                weights[corner] *= 1 - fractions[i];
            }
        // An empty m_table means that decodeSamples has left the samples as bytes.
        if (m_table.empty()) {
            for (uint32_t corner = 0; corner < corners; ++corner)
                for (uint32_t j = 0; j < m_data.numOutputs; ++j)
                    outputs[j] += weights[corner] * getDecodedByte(places[corner] + j, j);
            return;
        }
        // The inner loop runs over a whole block even if fewer outputs are left. With 5 outputs,
        // the second block also sums up three values of the next point or of the padding, and
        // copy_n drops them.
        for (uint32_t j = 0; j < m_data.numOutputs; j += blockSize) {
            float sums[blockSize] = {};
            for (uint32_t corner = 0; corner < corners; ++corner)
                for (uint32_t k = 0; k < blockSize; ++k)
                    sums[k] += weights[corner] * m_table[places[corner] + j + k];
            std::copy_n(sums, std::min(blockSize, m_data.numOutputs - j), outputs + j);
        }
    }

    // The corners double with each input, and a pixel of many inks would take as long as a page. So this goes along the
    // cell's edges from its first corner to its last, by the largest fraction first, and blends what it meets.
    void addAlongEdges(size_t at, const float* fractions, const size_t* steps, uint32_t count, float* outputs) const {
        std::array<uint32_t, maxInputs> order;
        std::iota(order.begin(), order.begin() + count, 0u);
        std::sort(order.begin(), order.begin() + count,
                  [&](uint32_t a, uint32_t b) { return fractions[a] > fractions[b]; });
        // A point's weight is the drop from the fraction before it to its own. Fractions 0.7 and
        // 0.2 give the three points 0.3, 0.5 and 0.2, which add up to 1. Thirteen inputs take 14
        // points instead of 8192 corners.
        float before = 1;
        for (uint32_t i = 0; i <= count; ++i) {
            // The last round is the far corner. No input is left to step along, so it uses 0 and
            // takes all the weight that remains.
            const float fraction = i < count ? fractions[order[i]] : 0;
            for (uint32_t j = 0; j < m_data.numOutputs; ++j)
                outputs[j] += (before - fraction) * (m_table.empty() ? getDecodedByte(at + j, j) : m_table[at + j]);
            before = fraction;
            at += i < count ? steps[order[i]] : 0;
        }
    }

    bool accept() override {
        Data& d = m_data;
        if (!d.numInputs || d.numInputs > maxInputs || !d.numOutputs)
            return false;
        // The default encode spreads the domain over the sample positions: size 5 gives 0 and 4. A
        // size of 0 wraps around here, but countSamples then returns 0 and findFault refuses the
        // record. Both defaults must be in place before findFault compares lengths.
        if (d.encode.empty())
            for (uint32_t size : d.size)
                d.encode.append(CEDLVector<float>{0, float(size - 1)}.data(), 2);
        if (d.decode.empty())
            d.decode = d.range;
        if (const char* fault = findFault()) {
            dizDebugMessage("DIZ::CDOMSampledFunction::init", fault);
            return false;
        }
        // findFault has made sure that there are at least this many bytes. Surplus ones are cut
        // off, so they do not change the hash.
        d.samples.resize(countBytes(countSamples()));
        return true;
    }
    // Returns 0 if there are none, or too many.
    uint64_t countSamples() const {
        // The outputs count too: a grid of 17 by 17 by 17 with 3 outputs has 14739 samples. The
        // limit is tested after each multiplication, so the product never outgrows 64 bits.
        uint64_t samples = m_data.numOutputs;
        for (uint32_t size : m_data.size) {
            samples *= size;
            if (samples > maxSamples)
                return 0;
        }
        return samples;
    }
    // Samples follow each other without gaps, and only the end is rounded up to a byte: 5 samples
    // of 12 bits are 60 bits and take 8 bytes.
    uint32_t countBytes(uint64_t samples) const { return uint32_t((samples * m_data.bitsPerSample + 7) / 8); }
    // Returns null for a record that fits together.
    const char* findFault() const {
        // The order of the checks matters: the sizes and the bit width must be known to be good
        // before the bytes are counted. The range is required here, though the other kinds with a
        // range may omit it, because evaluate clips by it without asking.
        const Data& d = m_data;
        constexpr uint8_t widths[] = {1, 2, 4, 8, 12, 16, 24, 32};
        if (d.domain.size() != 2 * d.numInputs)
            return "Incorrect size of domain vector!";
        if (d.range.size() != 2 * uint64_t(d.numOutputs))
            return "Incorrect size of range vector!";
        if (d.order < 0 || d.order > 1)
            return "Invalid interpolation method!";
        if (d.size.size() != d.numInputs || !countSamples())
            return "Invalid size vector!";
        if (std::find(std::begin(widths), std::end(widths), d.bitsPerSample) == std::end(widths))
            return "Invalid BitsPerSample!";
        if (d.encode.size() != 2 * d.numInputs || d.decode.size() != d.range.size())
            return "Incorrect size of encode vector!";
        if (d.samples.size() < countBytes(countSamples()))
            return "Size of table data is not as expected!";
        return nullptr;
    }
    void decodeSamples() {
        const std::lock_guard lock(m_lock);
        // Another thread may have done the work while this one waited for the lock.
        if (m_isDecoded)
            return;
        const auto count = uint32_t(countSamples());
        uint32_t bits = m_data.bitsPerSample, n = m_data.numOutputs;
        // The largest sample value stands for the upper end of the output's decode pair. With 8
        // bits that is 255, so 51 becomes 0.2 for a pair of 0 and 1. Double is used because float
        // cannot hold all 32-bit values exactly.
        double largest = std::ldexp(1.0, int(bits)) - 1;
        const uint8_t* data = m_data.samples.data();
        const auto decode = [&](uint64_t value, uint32_t output) {
            const float* range = m_data.decode.data() + 2 * output;
            return float(range[0] + double(value) * (range[1] - range[0]) / largest);
        };
        // m_table stays empty in this case, which tells addCorners and addAlongEdges to use
        // getDecodedByte.
        if (bits == 8 && count > largeTable) {
            for (uint32_t i = 0; i < n << 8; ++i)
                m_valuesOfBytes.push_back(decode(i & 255, i >> 8));
            m_isDecoded = true;
            return;
        }
        m_table.resize(count + blockSize - 1); // The last block may reach beyond the end.
        for (uint32_t i = 0; i < count; ++i) {
            // at is a position in bits, counted from the highest bit of the first byte. With 2
            // bits, sample 5 starts at bit 10, so byte 1 is shifted right by 8 - 2 - 2 = 4 and
            // masked with 3. Widths of 1, 2 and 4 never cross a byte. Two samples of 12 bits share
            // three bytes: the first has byte 0 and the upper half of byte 1, the second has the
            // lower half and byte 2. Wider samples have their highest byte first.
            uint64_t at = uint64_t(i) * bits, value = 0;
            if (bits < 8)
                value = data[at / 8] >> (8 - bits - at % 8) & ((1u << bits) - 1);
            else if (bits == 12)
                value = at % 8 ? (data[at / 8] & 15u) << 8 | data[at / 8 + 1]
                               : uint32_t(data[at / 8]) << 4 | data[at / 8 + 1] >> 4;
            else
                for (uint32_t byte = 0; byte < bits / 8; ++byte)
                    value = value << 8 | data[at / 8 + byte];
            // The outputs of a point lie next to each other, so the remainder tells whose decode
            // pair applies.
            m_table[i] = decode(value, i % n);
        }
        // This comes last, since evaluate reads the tables without the lock once it sees true.
        m_isDecoded = true;
    }
    // The numbers of inputs and outputs need no hashing of their own, as the lengths of domain and
    // range give them.
    bool hashData(uint64_t& state) override {
        for (const auto* values : {&m_data.domain, &m_data.range, &m_data.encode, &m_data.decode})
            hashFloats(*values, state);
        hashVector32(m_data.size, state);
        hashValue(m_data.bitsPerSample, state);
        hashValue(m_data.order, state);
        hashBytes(m_data.samples.data(), m_data.samples.size(), state);
        return true;
    }

    // Each output has 256 values in a row, so the byte fills the low eight bits of the place:
    // output 2 with byte 10 reads place 522.
    float getDecodedByte(size_t at, uint32_t output) const {
        return m_valuesOfBytes[output << 8 | m_data.samples.data()[at]];
    }

    // The samples are decoded when the first value is asked for: large tables are often only written to a file. Those
    // of many bytes stay as they are, or they would take five times the memory, and each output's 256 values are
    // decoded.
    static constexpr uint32_t largeTable = 1 << 20;
    std::vector<float> m_table, m_valuesOfBytes;
    std::atomic<bool> m_isDecoded = false;
    CEDLSmallLock m_lock;
};

// Runs from c0 at input 0 to c1 at input 1 when n is positive, and n bends the curve between them.
class CDOMExponentialFunction : public CDOMBoundedFunction<IDOMExponentialFunction, classid::CDOMExponentialFunction> {
public:
    eFunctionType getFunctionType() const override { return eFunctionExponential; }
    uint32_t getNumInputs() const override { return 1; }
    uint32_t getNumOutputs() const override { return notZero(m_data.numOutputs, "Function has zero outputs"); }
    float getC0(uint32_t output) const override {
        checkIndex(output, m_data.numOutputs);
        return m_data.c0[output];
    }
    float getC1(uint32_t output) const override {
        checkIndex(output, m_data.numOutputs);
        return m_data.c1[output];
    }
    float getN() const override { return m_data.n; }

    using IDOMFunction::evaluate;
    void evaluate(const float* inputs, float* outputs) override {
        if (!inputs || !outputs)
            throwError(errBadArguments);
        float x = clipInput(*inputs, m_data.domain, 0);
        // An exponent of 1 spares the call of pow. With c0 = 1, c1 = 0, n = 2 and x = 0.5, power
        // is 0.25 and the output is 0.75.
        float power = m_data.n == 1 ? x : std::pow(x, m_data.n);
        for (uint32_t j = 0; j < m_data.numOutputs; ++j) {
            float c0 = m_data.c0.data()[j];
            outputs[j] = c0 + power * (m_data.c1.data()[j] - c0);
            if (!m_data.range.empty())
                outputs[j] = clip(outputs[j], m_data.range, j);
        }
    }

private:
    bool accept() override {
        Data& d = m_data;
        uint32_t n = d.numOutputs;
        if (!n || d.domain.size() != 2 || (!d.range.empty() && d.range.size() != 2 * uint64_t(n)))
            return false;
        // Missing ends are filled in before the lengths are compared below. Ends that were given
        // with the wrong length are refused and not padded.
        if (d.c0.empty())
            d.c0.resize(n);
        if (d.c1.empty()) {
            d.c1.resize(n);
            std::fill(d.c1.begin(), d.c1.end(), 1.0f);
        }
        return d.c0.size() == n && d.c1.size() == n;
    }
    bool hashData(uint64_t& state) override {
        for (const auto* values : {&m_data.domain, &m_data.range, &m_data.c0, &m_data.c1})
            hashFloats(*values, state);
        hashValue(m_data.n, state);
        return true;
    }
};

// Cuts the domain into pieces at the bounds and lets one function answer for each piece, with the
// input rescaled for it.
class CDOMStitchingFunction : public CDOMBoundedFunction<IDOMStitchingFunction, classid::CDOMStitchingFunction> {
public:
    eFunctionType getFunctionType() const override { return eFunctionStitching; }
    uint32_t getNumInputs() const override { return 1; }
    uint32_t getNumOutputs() const override { return notZero(m_data.numOutputs, "Function has zero outputs"); }
    uint32_t getNumFunctions() const override { return m_data.functions.size(); }
    shared_ptr<IDOMFunction> getFunction(uint32_t index) const override { return entry(m_data.functions, index); }
    const CEDLVector<float>& getBounds() const override { return m_data.bounds; }
    const CEDLVector<float>& getEncode() const override { return m_data.encode; }
    uint64_t getWork() const override { return m_work; }

    using IDOMFunction::evaluate;
    void evaluate(const float* inputs, float* outputs) override {
        if (!inputs || !outputs)
            throwError(errBadArguments);
        float x = clipInput(*inputs, m_data.domain, 0);
        const float* const bounds = m_data.bounds.data();
        const uint32_t count = m_data.bounds.size();
        // A bound belongs to the piece above it: with bounds 0.3 and 0.6, an x of 0.6 goes to
        // function 2. The binary search only works on bounds that rise. The linear one stops at
        // the first bound above x, so i is a valid index for any order.
        const auto isBehind = [x](float bound) { return x >= bound; };
        const float* const next = m_isInOrder ? std::partition_point(bounds, bounds + count, isBehind)
                                              : std::find_if_not(bounds, bounds + count, isBehind);
        const auto i = uint32_t(next - bounds);
        // The outermost pieces end where the domain does. With domain 0 to 1, bounds 0.3 and 0.6
        // and an encode pair of 0 and 1, an x of 0.45 reaches function 1 as 0.5. A pair of 1 and 0
        // would run the piece backwards. If the last bound equals the domain's end, that piece has
        // no width and interpolate returns encode[0].
        float low = i ? bounds[i - 1] : m_data.domain.data()[0];
        float high = i < count ? bounds[i] : m_data.domain.data()[1];
        const float* encode = m_data.encode.data() + 2 * i;
        x = interpolate(x, low, high, encode[0], encode[1]);
        m_data.functions.data()[i]->evaluate(&x, outputs);
        for (uint32_t j = 0; j < m_data.numOutputs && !m_data.range.empty(); ++j)
            outputs[j] = clip(outputs[j], m_data.range, j);
    }

private:
    bool accept() override {
        const Data& d = m_data;
        uint32_t n = d.numOutputs, k = d.functions.size();
        // k pieces have k - 1 bounds between them and k encode pairs. evaluate indexes all of
        // these without checks of its own.
        if (!n || !k || d.domain.size() != 2 || (!d.range.empty() && d.range.size() != 2 * uint64_t(n)) ||
            d.bounds.size() != k - 1 || d.encode.size() != 2 * k)
            return false;
        // Each part writes straight into the caller's outputs. One with more than n outputs would
        // write beyond them, and one with fewer would leave some unset.
        for (const auto& function : d.functions)
            if (!function || function->getNumInputs() != 1 || function->getNumOutputs() != n)
                return false;
        m_isInOrder = std::is_sorted(d.bounds.data(), d.bounds.data() + k - 1);
        m_work = 0;
        // Only one part runs for an input, so the slowest one sets the cost.
        for (const auto& function : d.functions)
            m_work = std::max(m_work, 20 + function->getWork());
        return true;
    }
    bool hashData(uint64_t& state) override {
        for (const auto* values : {&m_data.domain, &m_data.range, &m_data.bounds, &m_data.encode})
            hashFloats(*values, state);
        return hashFunctions(m_data.functions, state);
    }

    bool m_isInOrder = false; // Damaged files may have bounds that fall.
    uint64_t m_work = 0;      // that of the part which takes longest
};

// Puts functions of one output side by side: they all get the same inputs, and function number j
// supplies output j. It has no clipping of its own and leaves that to the functions.
class CDOMGroupingFunction : public CDOMFunctionImpl<IDOMGroupingFunction, classid::CDOMGroupingFunction> {
public:
    eFunctionType getFunctionType() const override { return eFunctionGrouping; }
    uint32_t getNumInputs() const override { return m_numInputs; }
    uint32_t getNumOutputs() const override { return getNumFunctions(); }
    // The domain is the union of what the functions take.
    void getDomain(uint32_t input, float& min, float& max) const override {
        checkIndex(input, m_numInputs);
        // min and max need a first value to be compared with. The loop meets function 0 again,
        // which changes nothing.
        m_data.functions[0]->getDomain(input, min, max);
        for (const auto& function : m_data.functions) {
            float low, high;
            function->getDomain(input, low, high);
            min = std::min(min, low);
            max = std::max(max, high);
        }
    }
    bool getRange(uint32_t output, float& min, float& max) const override {
        // The output's number picks the function, whose own single output has number 0.
        return getFunction(output)->getRange(0, min, max);
    }
    uint32_t getNumFunctions() const override {
        return notZero(m_data.functions.size(), "Grouping function has zero sub-functions");
    }
    shared_ptr<IDOMFunction> getFunction(uint32_t index) const override { return entry(m_data.functions, index); }
    uint64_t getWork() const override { return m_work; }

    using IDOMFunction::evaluate;
    void evaluate(const float* inputs, float* outputs) override {
        if (!inputs || !outputs)
            throwError(errBadArguments);
        // Moving on by one float relies on accept, which refuses functions that do not have
        // exactly one output.
        for (const auto& function : m_data.functions)
            function->evaluate(inputs, outputs++);
    }

private:
    bool accept() override {
        // All functions must take as many inputs as the first, since evaluate gives them the same
        // array. With an empty list the loop does not run, inputs stays 0 below, and the record is
        // refused.
        for (const auto& function : m_data.functions)
            if (!function || function->getNumOutputs() != 1 ||
                function->getNumInputs() != m_data.functions[0]->getNumInputs())
                return false;
        const uint32_t inputs = m_data.functions.empty() ? 0 : m_data.functions[0]->getNumInputs();
        if (inputs)
            m_numInputs = inputs;
        m_work = 0;
        // Unlike in a stitching function, every part runs, so their work adds up.
        for (const auto& function : m_data.functions)
            m_work += function->getWork();
        return inputs;
    }
    bool hashData(uint64_t& state) override { return hashFunctions(m_data.functions, state); }

    uint32_t m_numInputs = 0;
    uint64_t m_work = 0;
};

// Runs a PostScript program compiled if possible and interpreted otherwise; a long one with a
// range is replaced by a sampled table made from it. accept prepares these choices. Points pass
// through runSamples, which clips inputs and drops repeats, then run, which deals with failures
// and clips outputs, and runProgram, which picks the compiled or the interpreted way.
class CDOMPostScriptCalculatorFunction
    : public CDOMBoundedFunction<IDOMPostScriptCalculatorFunction, classid::CDOMPostScriptCalculatorFunction> {
public:
    eFunctionType getFunctionType() const override { return eFunctionPostScriptCalculator; }
    uint32_t getNumInputs() const override {
        return notZero(m_data.numInputs, "PostScript calculator function has zero inputs");
    }
    uint32_t getNumOutputs() const override {
        return notZero(m_data.numOutputs, "PostScript calculator function has zero outputs");
    }
    shared_ptr<IInputStream> getProgramStream() override {
        if (!m_data.factory || !m_data.program)
            throwError(errGeneral, "PostScript calculator has invalid internal state");
        // The text is written once. m_text is set only after the whole program has been written,
        // so after a failure the next call starts afresh. Callers get a clone and not the cached
        // stream itself.
        CEDLLock lock(m_lock);
        if (!m_text) {
            CIORAMemoryStreamClassParams params;
            auto text = makeStream<IRAInputOutputStream>(m_data.factory, params);
            if (!text)
                throwError(errOutOfMemory);
            text->open();
            m_data.program->writePostScript(text);
            m_text = text;
        }
        return cloneRAInputStream(m_text, m_data.factory);
    }
    shared_ptr<DrunVexa::IPDFArray> getProgram() const override {
        if (!m_data.program)
            throwError(errGeneral, "PostScript calculator function is missing the proc");
        return m_data.program;
    }

    // A compiled program works on many points at once.
    uint64_t getWork() const override {
        // Once its table exists, a long program costs no more than a look-up, however many
        // elements it has.
        if (m_isLong)
            return 20;
        return 20 + (m_compiled ? m_compiled->getWork() : 6 * m_program->size());
    }

    using IDOMFunction::evaluate;
    void evaluate(const float* inputs, float* outputs) override { evaluateSamples(1, inputs, outputs); }
    void evaluateSamples(uint32_t count, const float* inputs, float* outputs) override {
        if (!inputs || !outputs)
            throwError(errBadArguments);
        if (m_isLong)
            return getTable().evaluateSamples(count, inputs, outputs);
        runSamples(count, inputs, outputs);
    }

private:
    // Works through the samples in blocks of up to blockSize distinct ones, and writes each result
    // as often as its sample was repeated. It is used both for direct evaluation and to fill the
    // table of a long program.
    void runSamples(uint32_t count, const float* inputs, float* outputs) {
        const uint32_t m = m_data.numInputs, n = m_data.numOutputs;
        constexpr uint32_t most = CPSCompiledProgram::blockSize;
        std::array<float, 64> few;
        std::vector<float> many;
        // One buffer holds a block's clipped inputs and, behind them, its results. A single sample
        // with 4 inputs and 3 outputs takes 7 floats and stays in few; only more than 64 floats
        // need the heap.
        const size_t room = size_t(std::min(count, most)) * (m + n);
        if (room > few.size())
            many.resize(room);
        float* const clipped = room > few.size() ? many.data() : few.data();
        float* const results = clipped + size_t(std::min(count, most)) * m;
        // Neighbouring pixels of an image often have the same colour.
        const auto isRepeated = [&](uint32_t i) {
            const float* sample = inputs + size_t(i) * m;
            return i && std::equal(sample, sample + m, sample - m);
        };
        std::array<uint32_t, most> repeats; // This many samples in a row are like each distinct one.
        for (uint32_t end = 0; end < count;) {
            // The samples A, A, B make two distinct ones with repeats 2 and 1, so the program runs
            // for two points and three results are written. Repeats are looked for before the
            // block is tested for being full, so a row of equal samples is not split between two
            // blocks.
            uint32_t distinct = 0;
            for (; end < count; ++end) {
                if (distinct && isRepeated(end)) {
                    ++repeats[distinct - 1];
                    continue;
                }
                if (distinct == most)
                    break;
                for (uint32_t k = 0; k < m; ++k)
                    clipped[size_t(distinct) * m + k] = clipInput(inputs[size_t(end) * m + k], m_data.domain, k);
                repeats[distinct++] = 1;
            }
            run(distinct, clipped, results);
            const float* result = results;
            for (uint32_t i = 0; i < distinct; ++i, result += n)
                for (uint32_t left = repeats[i]; left; --left)
                    for (uint32_t k = 0; k < n; ++k)
                        *outputs++ = result[k];
        }
    }

    // Programs usually have a few hundred elements. With tens of thousands, the pixels of a page would take minutes. So
    // such a program only runs for the points of a grid, and the colours between them are blended.
    static constexpr size_t mostPerPixel = 10000; // elements
    static constexpr uint32_t mostTabulated = 16; // inputs
    // The lock is held while the table is made, so other threads wait for it instead of making
    // their own.
    IDOMFunction& getTable() {
        CEDLLock lock(m_lock);
        if (!m_table)
            m_table = makeTable();
        return *m_table;
    }
    // The grid is filled through runSamples directly. evaluateSamples would see m_isLong and come
    // back to getTable, which is still waiting for this table.
    shared_ptr<IDOMFunction> makeTable() {
        constexpr size_t work = size_t(1) << 30, fewestPoints = 1 << 10, mostPoints = 1 << 16;
        constexpr uint32_t mostOfInput = 1 << 12;
        const uint32_t m = m_data.numInputs, n = m_data.numOutputs;
        // Longer programs get fewer points. One of 20000 elements gets 53687, which with 3 inputs
        // makes 37 along each, the cube root rounded down. The 1e-9 keeps a root such as 16 from
        // becoming 15 when pow falls just short. Interpolation needs at least 2 points along an
        // input, and with 16 inputs those alone make 65536.
        const size_t points = std::clamp(work / m_program->size(), fewestPoints, mostPoints);
        const auto size = std::clamp(uint32_t(std::pow(double(points), 1.0 / m) + 1e-9), 2u, mostOfInput);
        // encode and decode are left empty, so the sampled function's accept sets them to the
        // whole grid and to the range.
        IDOMSampledFunction::Data table;
        table.numInputs = m;
        table.numOutputs = n;
        table.bitsPerSample = 16;
        table.domain = m_data.domain;
        table.range = m_data.range;
        table.size.resize(m);
        std::fill(table.size.begin(), table.size.end(), size);

        std::vector<uint32_t> at(m, 0);
        std::vector<float> inputs(size_t(size) * m), outputs(size_t(size) * n);
        // at counts like the digits of a number for all inputs but the first, which runs along the
        // row. That puts the first input fastest, the order that the sampled function expects. The
        // loop ends when the carry has passed the last input; with one input that is after a
        // single row.
        for (uint32_t next = 0; next < m;) { // for each row along the first input
            for (uint32_t i = 0; i < size; ++i)
                for (uint32_t k = 0; k < m; ++k)
                    inputs[size_t(i) * m + k] = std::lerp(m_data.domain[2 * k], m_data.domain[2 * k + 1],
                                                          float(k ? at[k] : i) / float(size - 1));
            runSamples(size, inputs.data(), outputs.data());
            for (size_t i = 0; i < outputs.size(); ++i) {
                float low, high;
                getPair(m_data.range, uint32_t(i % n), low, high);
                // run has clipped the output to its range, so the sample lies within 0 and 65535:
                // 0.5 in a range of 0 to 1 becomes 32768. The high byte goes first, as
                // decodeSamples reads it.
                const auto sample = uint32_t(std::lround(65535 * interpolate(outputs[i], low, high, 0, 1)));
                table.samples.push_back(uint8_t(sample >> 8));
                table.samples.push_back(uint8_t(sample));
            }
            for (next = 1; next < m && ++at[next] == size; ++next)
                at[next] = 0;
        }
        return IDOMSampledFunction::create(m_data.factory, table);
    }

    // The work is counted for the whole batch before it starts. failed holds one flag for each
    // point, which run looks at afterwards.
    void runProgram(uint32_t count, const float* inputs, float* outputs, bool* failed) const {
        const uint64_t perPoint = m_compiled ? m_compiled->getWork() : 2 * m_program->size();
        platform::work_scope::count(count * perPoint);
        if (m_compiled)
            m_compiled->run(count, inputs, outputs, failed);
        else
            interpret(count, inputs, outputs, failed);
    }
    // A gradient that turns around a point has no colour at the point itself. The colours beside it are as good.
    bool runBeside(const float* inputs, float* outputs) const {
        // Both coordinates move by a millionth of their domain's width. For a domain of -1 to 1
        // the step is 0.000002, so the point 0, 0 becomes 0.000002, 0.000002. A coordinate too
        // close to the upper end moves down instead, which keeps it in the domain.
        CEDLVector<float> beside(inputs, m_data.numInputs);
        for (uint32_t i = 0; i < beside.size(); ++i) {
            float low, high;
            getPair(m_data.domain, i, low, high);
            const float step = 1e-6F * (high - low);
            beside[i] += beside[i] + step <= high ? step : -step;
        }
        bool failed = true;
        runProgram(1, beside.data(), outputs, &failed);
        return !failed;
    }
    // A program that divides by zero, for instance, spoils its own colour and not the page.
    void run(uint32_t count, const float* inputs, float* outputs) {
        // count must not exceed blockSize, the length of failed. runSamples keeps to that.
        const uint32_t m = m_data.numInputs, n = m_data.numOutputs;
        std::array<bool, CPSCompiledProgram::blockSize> failed;
        runProgram(count, inputs, outputs, failed.data());
        for (uint32_t i = 0; i < count; ++i, inputs += m, outputs += n) {
            // Only functions of two inputs, such as those over a plane, get a second try beside
            // the point. If that fails too, the outputs become 0 and the loss is reported. The
            // clipping below still applies, so with a range of 0.5 to 1 that 0 ends up as 0.5.
            if (failed[i] && !(m == 2 && runBeside(inputs, outputs))) {
                std::fill_n(outputs, n, 0.0f);
                reportLossOf(lossFunction, this);
            }
            for (uint32_t k = 0; k < n && !m_data.range.empty(); ++k)
                outputs[k] = clip(outputs[k], m_data.range, k);
        }
    }
    void interpret(uint32_t count, const float* inputs, float* outputs, bool* failed) const {
        CPSObjectExec machine;
        for (uint32_t i = 0; i < count; ++i) {
            failed[i] = false;
            try {
                // A point that failed may have left operands behind, and they must not reach the
                // next one.
                machine.stack().clear();
                for (uint32_t k = 0; k < m_data.numInputs; ++k)
                    machine.stack().push(double(*inputs++));
                machine.run(*m_program);
                // The last output is on top of the stack, so the places run backwards: with 3
                // outputs, output 0 is read from place 2 and output 2 from place 0.
                for (uint32_t k = 0; k < m_data.numOutputs; ++k)
                    outputs[k] = float(machine.stack().at(m_data.numOutputs - 1 - k).number);
            } catch (const IEDLError& error) {
                // Fatal errors end the whole batch. Others only mark this point, and the loop goes
                // on with the next one's outputs.
                if (isFatal(error))
                    throw;
                failed[i] = true;
            }
            outputs += m_data.numOutputs;
        }
    }

    bool accept() override {
        const Data& d = m_data;
        // The factory is needed later, for the text stream and for the table of a long program.
        // The counts are doubled in 64 bits, so a huge one cannot wrap around and match a short
        // vector.
        if (!d.numInputs || !d.numOutputs || d.domain.size() != 2 * uint64_t(d.numInputs) ||
            (!d.range.empty() && d.range.size() != 2 * uint64_t(d.numOutputs)) || !d.program ||
            !d.program->isExecutable() || !d.factory)
            return false;
        // The program is built apart from the current one, so a procedure that cannot be
        // translated leaves the object's program, text and table as they were.
        auto program = std::make_unique<CPSProgram>();
        if (!build(*d.program, *program, 0))
            return false;
        // The text and the table came from the old program and are made again when they are next
        // asked for.
        m_text.reset();
        m_table.reset();
        // Only a program with a range can be tabulated, because the table stores its outputs as
        // fractions of that range.
        m_isLong = program->size() > mostPerPixel && !d.range.empty() && d.numInputs <= mostTabulated;
        m_compiled = CPSCompiledProgram::compile(*program, d.numInputs, d.numOutputs);
        m_program = std::move(program);
        return true;
    }
    // Translates the PDF objects into a program in their order, with nested arrays as procedures.
    // An object of any other type makes it fail.
    static bool build(const DrunVexa::IPDFArray& procedure, CPSProgram& program, int depth) {
        // The limit ends the recursion for arrays that are nested too deeply or contain
        // themselves.
        if (depth > 100)
            return false;
        for (uint32_t i = 0; i < procedure.getLength(); ++i) {
            auto object = procedure.get(i);
            double number;
            if (auto* nested = dynamic_cast<const DrunVexa::IPDFArray*>(object.get())) {
                program.beginProcedure();
                if (!build(*nested, program, depth + 1))
                    return false;
                program.endProcedure();
            } else if (auto* op = dynamic_cast<const DrunVexa::IPDFOperator*>(object.get())) {
                program.add(PSOperator(op->getCode()));
            } else if (auto* truth = dynamic_cast<const DrunVexa::IPDFBoolean*>(object.get())) {
                // Booleans and integers keep their own types and are not turned into doubles,
                // since PostScript operators such as idiv and mod take integers only.
                program.add(truth->getValue());
            } else if (auto* integer = dynamic_cast<const DrunVexa::IPDFInteger*>(object.get())) {
                program.add(integer->getValue());
            } else if (object->getDouble(number)) {
                program.add(number);
            } else {
                return false;
            }
        }
        return true;
    }
    bool hashData(uint64_t& state) override {
        hashFloats(m_data.domain, state);
        hashFloats(m_data.range, state);
        m_data.program->updateHash(state);
        return true;
    }

    CEDLCriticalSection m_lock;
    shared_ptr<IRAInputStream> m_text; // It holds the program's text once somebody has asked for it.
    shared_ptr<IDOMFunction> m_table;  // It is made when a long program's first colour is asked for.
    bool m_isLong = false;
    std::unique_ptr<const CPSProgram> m_program;
    std::unique_ptr<const CPSCompiledProgram> m_compiled; // It is null for programs that must be interpreted.
};

template<class Interface>
shared_ptr<Interface> createFunction(IEDLClassFactory* factory, const CClassID& id, typename Interface::Data& data) {
    requireArgument(factory);
    return createFromRecord<Interface>(factory, id, data);
}

} // namespace

shared_ptr<IDOMSampledFunction> IDOMSampledFunction::create(IEDLClassFactory* factory, Data& data) {
    return createFunction<IDOMSampledFunction>(factory, classid::CDOMSampledFunction, data);
}
shared_ptr<IDOMExponentialFunction> IDOMExponentialFunction::create(IEDLClassFactory* factory, Data& data) {
    return createFunction<IDOMExponentialFunction>(factory, classid::CDOMExponentialFunction, data);
}
shared_ptr<IDOMStitchingFunction> IDOMStitchingFunction::create(IEDLClassFactory* factory, Data& data) {
    return createFunction<IDOMStitchingFunction>(factory, classid::CDOMStitchingFunction, data);
}
shared_ptr<IDOMGroupingFunction> IDOMGroupingFunction::create(IEDLClassFactory* factory, Data& data) {
    return createFunction<IDOMGroupingFunction>(factory, classid::CDOMGroupingFunction, data);
}
shared_ptr<IDOMPostScriptCalculatorFunction> IDOMPostScriptCalculatorFunction::create(IEDLClassFactory* factory,
                                                                                      Data& data) {
    return createFunction<IDOMPostScriptCalculatorFunction>(factory, classid::CDOMPostScriptCalculatorFunction, data);
}

// Lists the five kinds with their ids, each the same id that the class has as its template
// argument, so that getClassID agrees with the row. The rows are static and outlive the call.
CDOMClasses functionClasses() {
    static constexpr CClassRow rows[] = {
        {classid::CDOMSampledFunction, createClass<CDOMSampledFunction>},
        {classid::CDOMExponentialFunction, createClass<CDOMExponentialFunction>},
        {classid::CDOMStitchingFunction, createClass<CDOMStitchingFunction>},
        {classid::CDOMGroupingFunction, createClass<CDOMGroupingFunction>},
        {classid::CDOMPostScriptCalculatorFunction, createClass<CDOMPostScriptCalculatorFunction>},
    };
    return rows;
}

} // namespace DIZ
