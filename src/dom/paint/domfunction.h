// Functions from m to n numbers: lookup tables, tint transforms and the colours of shadings.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// A function is immutable once it is initialised, and may be shared between threads.
class IDOMFunction : public IDOMHashable {
public:
    using Functions = CEDLVector<shared_ptr<IDOMFunction>>;

    virtual eFunctionType getFunctionType() const = 0;
    virtual uint32_t getNumInputs() const = 0;
    virtual uint32_t getNumOutputs() const = 0;
    virtual void getDomain(uint32_t input, float& min, float& max) const = 0;
    // Returns false if the function has no range.
    virtual bool getRange(uint32_t output, float& min, float& max) const = 0;
    // The arrays hold as many values as the function has inputs and outputs. A calculator program that fails gives
    // zeros and reports a loss.
    virtual void evaluate(const float* inputs, float* outputs) = 0;
    void evaluate(const CEDLVector<float>& inputs, CEDLVector<float>& outputs);
    // Evaluates `count` samples, which follow one another in both arrays. That is faster for calculators.
    virtual void evaluateSamples(uint32_t count, const float* inputs, float* outputs);
    // Returns about how many nanoseconds a sample may take.
    virtual uint64_t getWork() const { return 20; }
};

// Compares two functions of one input by their domains, their ranges and their values at the integers. That is enough
// for the lookup tables of Indexed spaces.
bool functionsSampleEqual(const shared_ptr<IDOMFunction>& a, const shared_ptr<IDOMFunction>& b);

// A sampled function interpolates in a table, like PDF's function type 0.
class IDOMSampledFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        uint32_t numInputs = 0;
        CEDLVector<float> domain; // It holds the minimum and maximum of each input.
        uint32_t numOutputs = 0;
        CEDLVector<float> range;
        CEDLVector<uint32_t> size; // It holds the number of samples along each input.
        uint8_t bitsPerSample = 0;
        // 0 means linear and 1 cubic. Outputs write the order, but evaluate is always linear.
        int32_t order = 0;
        CEDLVector<float> encode;
        CEDLVector<float> decode;
        CEDLVector<uint8_t> samples; // The samples are packed, and the first input varies fastest.
    };
    static shared_ptr<IDOMSampledFunction> create(IEDLClassFactory* factory, Data& data);
    virtual uint32_t getSize(uint32_t input) const = 0;
    virtual uint8_t getBitsPerSample() const = 0;
    virtual int32_t getOrder() const = 0;
    virtual void getEncode(uint32_t input, float& min, float& max) const = 0;
    virtual void getDecode(uint32_t output, float& min, float& max) const = 0;
    virtual const CEDLVector<uint8_t>& getSamples() const = 0;
};

// An exponential function computes c0 + x^n * (c1 - c0) for each output.
class IDOMExponentialFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        CEDLVector<float> domain;
        uint32_t numOutputs = 0;
        CEDLVector<float> range;
        CEDLVector<float> c0;
        CEDLVector<float> c1;
        float n = 1;
    };
    static shared_ptr<IDOMExponentialFunction> create(IEDLClassFactory* factory, Data& data);
    virtual float getC0(uint32_t output) const = 0;
    virtual float getC1(uint32_t output) const = 0;
    virtual float getN() const = 0;
};

// A stitching function divides the domain of its one input among several functions.
class IDOMStitchingFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLVector<float> domain;
        uint32_t numOutputs = 0;
        CEDLVector<float> range;
        CEDLVector<float> bounds; // There is one bound fewer than there are functions.
        CEDLVector<float> encode; // There are two values for each function.
        Functions functions;
    };
    static shared_ptr<IDOMStitchingFunction> create(IEDLClassFactory* factory, Data& data);
    virtual uint32_t getNumFunctions() const = 0;
    virtual shared_ptr<IDOMFunction> getFunction(uint32_t index) const = 0;
    virtual const CEDLVector<float>& getBounds() const = 0;
    virtual const CEDLVector<float>& getEncode() const = 0;
};

// A grouping function has one function for each of its outputs.
class IDOMGroupingFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        Functions functions;
    };
    static shared_ptr<IDOMGroupingFunction> create(IEDLClassFactory* factory, Data& data);
    virtual uint32_t getNumFunctions() const = 0;
    virtual shared_ptr<IDOMFunction> getFunction(uint32_t index) const = 0;
};

// A calculator function runs a small PostScript procedure, like PDF's function type 4.
class IDOMPostScriptCalculatorFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLVector<float> domain;
        uint32_t numInputs = 1;
        uint32_t numOutputs = 0;
        CEDLVector<float> range;
        shared_ptr<DrunVexa::IPDFArray> program;
        IEDLClassFactory* factory = nullptr; // The factory makes the stream of the program's text.
    };
    static shared_ptr<IDOMPostScriptCalculatorFunction> create(IEDLClassFactory* factory, Data& data);
    virtual shared_ptr<IInputStream> getProgramStream() = 0; // Returns the program as text.
    virtual shared_ptr<DrunVexa::IPDFArray> getProgram() const = 0;
};

} // namespace DIZ
