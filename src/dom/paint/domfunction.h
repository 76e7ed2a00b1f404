// Functions from m to n numbers: lookup tables, tint transforms and the colours of shadings.
#pragma once

#include "dom/domtypes.h"

namespace DIZ {

// Read-only once initialised, and shared between threads.
class IDOMFunction : public IEDLObject, public IDOMHashable {
public:
    using Functions = CEDLVector<shared_ptr<IDOMFunction>>;

    virtual eFunctionType getFunctionType() const = 0;
    virtual uint32_t getNumInputs() const = 0;
    virtual uint32_t getNumOutputs() const = 0;
    virtual void getDomain(uint32_t input, float& min, float& max) const = 0;
    virtual bool getRange(uint32_t output, float& min, float& max) const = 0; // false without one
    // As many values as there are inputs and outputs.
    virtual void evaluate(const float* inputs, float* outputs) = 0;
    void evaluate(const CEDLVector<float>& inputs, CEDLVector<float>& outputs);
};

// By domain and range, and by the values at whole numbers: enough for lookup tables.
bool functionsSampleEqual(const shared_ptr<IDOMFunction>& a, const shared_ptr<IDOMFunction>& b);

class IDOMSampledFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        uint32_t numInputs = 0;
        CEDLVector<float> domain; // min and max of each input
        uint32_t numOutputs = 0;
        CEDLVector<float> range;
        CEDLVector<uint32_t> size; // samples along each input
        uint8_t bitsPerSample = 0;
        int32_t order = 0; // 0 linear, 1 cubic
        CEDLVector<float> encode;
        CEDLVector<float> decode;
        CEDLVector<uint8_t> samples; // packed; the first input varies fastest
    };
    static shared_ptr<IDOMSampledFunction> create(IEDLClassFactory* factory, Data& data);
    virtual uint32_t getSize(uint32_t input) const = 0;
    virtual uint8_t getBitsPerSample() const = 0;
    virtual int32_t getOrder() const = 0;
    virtual void getEncode(uint32_t input, float& min, float& max) const = 0;
    virtual void getDecode(uint32_t output, float& min, float& max) const = 0;
    virtual const CEDLVector<uint8_t>& getSamples() const = 0;
};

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

// Joins functions of one input along it.
class IDOMStitchingFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLVector<float> domain;
        uint32_t numOutputs = 0;
        CEDLVector<float> range;
        CEDLVector<float> bounds; // one fewer than functions
        CEDLVector<float> encode; // two for each function
        Functions functions;
    };
    static shared_ptr<IDOMStitchingFunction> create(IEDLClassFactory* factory, Data& data);
    virtual uint32_t getNumFunctions() const = 0;
    virtual shared_ptr<IDOMFunction> getFunction(uint32_t index) const = 0;
    virtual const CEDLVector<float>& getBounds() const = 0;
    virtual const CEDLVector<float>& getEncode() const = 0;
};

// One function for each output.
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

class IDOMPostScriptCalculatorFunction : public IDOMFunction {
public:
    struct Data : CClassParams {
        DOM_RECORD(Data);
        CEDLVector<float> domain;
        uint32_t numInputs = 1;
        uint32_t numOutputs = 0;
        CEDLVector<float> range;
        shared_ptr<DrunVexa::IPDFArray> program;
        IEDLClassFactory* factory = nullptr; // runs the program
    };
    static shared_ptr<IDOMPostScriptCalculatorFunction> create(IEDLClassFactory* factory, Data& data);
    virtual shared_ptr<IInputStream> getProgramStream() = 0; // as text, from its start
    virtual shared_ptr<DrunVexa::IPDFArray> getProgram() const = 0;
    // count samples, one after another in both arrays.
    virtual void evaluateSamples(uint32_t count, const float* inputs, float* outputs) = 0;
};

} // namespace DIZ
