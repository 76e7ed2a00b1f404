// Function dictionaries and streams as functions of the page model.
#include "drun/domdv/domdvdevice.h"

#include "controller/edlerror.h"
#include "controller/text/numbertext.h"
#include "dom/paint/domfunction.h"
#include "common/pdfobjects/pdfobject.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/file.h"
#include "rip/kernel/names.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/kernel/vm.h"
#include "rip/pdf/document.h"
#include "rip/functions/calculator.h"

#include <deque>
#include <map>

namespace DrunVexa {

using namespace DIZ;
using rip::ps_holder;
using rip::ps_value;
using rip::operator""_n;
using rip::operator""_xn;

namespace {

constexpr int deepestFunction = 32;
constexpr int32_t mostSamples = 1 << 28;

// Limits what a function and all the functions within it may still take. A few dictionaries that name each other many
// times would otherwise make a tree that no memory holds.
struct CFunctionAllowance {
    uint32_t functions = 1 << 17;
    uint32_t parts = 1 << 20; // of stitching functions, which may share them
    uint64_t sampleBytes = 1 << 28;
};

// Reads one function from its dictionary or stream; a stitching function makes further readers for
// its parts. All readers of a tree take from the same allowance through m_left, so its limits hold
// for the tree as a whole. Entries that are wrong, or missing without a default, end in an
// exception, and no partial function is returned.
class CFunctionReader {
public:
    CFunctionReader(CDomDevice& device, ps_value function, CFunctionAllowance& left)
        : m_device(device), m_context(device.getEngineContext()), m_stream(function),
          m_dictionary(rip::pdf_dict_of(function)), m_left(left) {
        if (!m_dictionary)
            throwError(errBadArguments);
    }

    shared_ptr<IDOMFunction> read(int depth) {
        // Both limits are needed: the depth stops a function that contains itself, the count stops
        // a shallow tree that branches widely. The outermost function has depth 0, so 33 levels
        // can be read.
        if (depth > deepestFunction || m_left.functions == 0)
            throwError(errBadArguments);
        --m_left.functions;
        // Each mark may have a gradient of thousands of parts. Whoever runs the content finds the budget spent.
        static_cast<void>(rip::rip_spend_on_kept(m_context, platform::work_budget::per_kept_mark));
        switch (getInt("FunctionType"_n)) {
        case 0:
            return readSampled();
        case 2:
            return readExponential();
        case 3:
            return readStitching(depth);
        case 4:
            return readCalculator();
        default:
            throwError(errUndefined);
        }
    }

private:
    ps_value get(ps_value key) const { return m_device.getEntry(m_dictionary, key); }

    // Empty when absent.
    CEDLVector<float> getNumbers(ps_value key) const {
        // What get returns carries a reference that must be given back, and the holder does so
        // even when an exception is thrown. A value that is no array counts as absent, but an
        // array with an item that is no number is an error in getFloatArray.
        const ps_holder value(m_context, get(key));
        return rip::ps_is_array(value.get()) ? m_device.getFloatArray(value.get()) : CEDLVector<float>();
    }
    // The entries read here list two numbers for each input, output or part, so 0 1 0 is refused.
    // An empty result passes, and callers that need the entry test for that themselves.
    CEDLVector<float> getPairs(ps_value key) const {
        CEDLVector<float> pairs = getNumbers(key);
        if (pairs.size() % 2)
            throwError(errUndefined);
        return pairs;
    }
    CEDLVector<float> getDomain() const {
        CEDLVector<float> domain = getPairs("Domain"_n);
        if (domain.empty())
            throwError(errBadArguments);
        return domain;
    }
    int32_t getInt(ps_value key) const {
        const ps_holder value(m_context, get(key));
        int32_t number = 0;
        if (!rip::ps_get_int(value.get(), &number))
            throwError(errUndefined);
        return number;
    }

    // The decoded data of a PDF stream, or what DataSource gives.
    ps_value readData() const {
        // The caller owns the string it gets and puts it in a holder; release hands over the
        // reference that source would otherwise drop.
        if (m_stream.is_object(rip::type_pdf_stream))
            return m_device.readStream(m_stream);
        ps_holder source(m_context, get("DataSource"_n));
        if (rip::ps_is_string(source.get()))
            return source.release();
        // The file may have been read before, and it gives all its data only from the beginning.
        if (!rip::ps_is_file(source.get()) || failed(rip::ps_file_rewind(m_context, rip::ps_as_file(source.get()))))
            throwError(errUndefined);
        return rip::pdf_file_read_all(m_context, rip::ps_as_file(source.get()), 0, rip::attr_global);
    }

    shared_ptr<IDOMFunction> readSampled() {
        IDOMSampledFunction::Data data;
        data.domain = getDomain();
        data.range = getPairs("Range"_n);
        data.numInputs = data.domain.size() / 2;
        data.numOutputs = data.range.size() / 2;
        data.encode = getPairs("Encode"_n);
        data.decode = getPairs("Decode"_n);
        data.bitsPerSample = uint8_t(getInt("BitsPerSample"_n));
        uint64_t bits = uint64_t(data.bitsPerSample) * data.numOutputs;
        const ps_holder sizes(m_context, get("Size"_n));
        if (!rip::ps_is_array(sizes.get()))
            throwError(errUndefined);
        for (ps_value item : *sizes.get().as<rip::ps_array>()) {
            const ps_holder number(m_context, m_device.resolve(item));
            int32_t size = 0;
            if (!rip::ps_get_int(number.get(), &size) || size < 1 || size > mostSamples)
                throwError(errUndefined);
            data.size.push_back(uint32_t(size));
            // From the second size on, bits is at most 2^35 before it is multiplied by at most
            // 2^28. The product therefore fits 64 bits, and it is checked before the next size
            // comes in.
            bits *= uint32_t(size);
            if (bits > uint64_t(1) << 35)
                throwError(errUndefined);
        }
        if (data.size.size() != data.numInputs || !data.numOutputs)
            throwError(errUndefined);
        const ps_holder samples(m_context, readData());
        // Only the end of the data is filled up to a whole byte: 3 points of one output with 4
        // bits make 12 bits, so 2 bytes. Longer data is accepted, and what lies beyond the length
        // is ignored.
        const uint64_t length = (bits + 7) / 8;
        if (!rip::ps_is_string(samples.get()) || samples.get().as<rip::ps_string>()->length < length ||
            length > m_left.sampleBytes)
            throwError(errUndefined);
        m_left.sampleBytes -= length;
        const uint8_t* bytes = samples.get().as<rip::ps_string>()->bytes;
        data.samples.resize(uint32_t(length));
        std::copy_n(bytes, length, data.samples.begin());
        return IDOMSampledFunction::create(m_device.getClassFactory(), data);
    }

    shared_ptr<IDOMFunction> readExponential() {
        IDOMExponentialFunction::Data data;
        data.domain = getDomain();
        data.range = getPairs("Range"_n);
        data.c0 = getNumbers("C0"_n);
        data.c1 = getNumbers("C1"_n);
        // C0 gets as many zeros as C1 has numbers, or a single one if C1 is absent too: a C1 of 1
        // 0 0 gives a C0 of 0 0 0.
        if (data.c0.empty()) // both may be absent: from 0 to 1
            data.c0.resize(std::max(data.c1.size(), 1u));
        // The count is fixed before the loop, because c1 grows in it. Three numbers in C0 and no
        // C1 add three ones; a C1 that is present is left alone.
        for (uint32_t i = data.c1.empty() ? data.c0.size() : 0; i > 0; --i)
            data.c1.push_back(1);
        data.numOutputs = data.c0.size();
        const ps_holder n(m_context, get("N"_n));
        if (data.c1.size() != data.numOutputs || !rip::ps_get_float(n.get(), &data.n))
            throwError(errUndefined);
        return IDOMExponentialFunction::create(m_device.getClassFactory(), data);
    }

    shared_ptr<IDOMFunction> readStitching(int depth) {
        IDOMStitchingFunction::Data data;
        data.domain = getDomain();
        data.range = getPairs("Range"_n);
        data.bounds = getNumbers("Bounds"_n);
        data.encode = getPairs("Encode"_n);
        const ps_holder functions(m_context, get("Functions"_n));
        if (!rip::ps_is_array(functions.get()) || functions.get().as<rip::ps_array>()->length == 0)
            throwError(errUndefined);
        CKnownParts known;
        for (ps_value part : *functions.get().as<rip::ps_array>())
            data.functions.push_back(readPart(part, known, depth));
        // The first part decides the number of outputs. There is one, as an empty array was
        // refused above.
        data.numOutputs = data.functions[0]->getNumOutputs();
        if (data.functions.size() > rip::most_function_parts)
            joinParts(data);
        return IDOMStitchingFunction::create(m_device.getClassFactory(), data);
    }

    struct CKnownParts {
        std::map<const rip::ps_object*, shared_ptr<IDOMFunction>> functions;
        std::deque<ps_holder> objects; // which therefore keep their addresses to themselves
    };

    // A gradient that repeats has the same few parts again and again. Parts that have parts are not shared: what walks
    // through a function would meet them too often.
    shared_ptr<IDOMFunction> readPart(ps_value part, CKnownParts& known, int depth) {
        // A known part is charged as well, since it still takes a place in the list of the
        // stitching function.
        if (m_left.parts == 0)
            throwError(errBadArguments);
        --m_left.parts;
        static_cast<void>(rip::rip_spend(m_context, platform::work_budget::per_mark / 2)); // It may be known.
        // The holder has to outlive this call: if the object were freed, another part could get
        // its address and be mistaken for it in the map.
        const ps_value object = known.objects.emplace_back(m_context, m_device.resolve(part)).get();
        shared_ptr<IDOMFunction>& function = known.functions[rip::pdf_dict_of(object)];
        // A new key starts with a null function and is read below. For a known part the latest
        // holder can go, as the one from its first reading still keeps the object. A stitching
        // part is read anew and its entry replaced.
        if (function && function->getFunctionType() != eFunctionStitching)
            known.objects.pop_back();
        else
            function = CFunctionReader(m_device, object, m_left).read(depth + 1);
        return function;
    }

    // Neighbouring parts become functions of their own, so that no function has more parts than the engine takes.
    void joinParts(IDOMStitchingFunction::Data& data) const {
        const uint32_t count = data.functions.size(), most = rip::most_function_parts;
        // The indexes below rely on this layout: on a single input, n parts have n - 1 bounds and
        // 2n encode numbers.
        if (data.domain.size() != 2 || data.bounds.size() != count - 1 || data.encode.size() != 2 * count)
            throwError(errUndefined);
        // Gives the edges of the parts, so that part i lies between boundAt(i) and boundAt(i + 1).
        // Three parts on the domain 0 1 with the bounds 0.2 0.7 have the edges 0, 0.2, 0.7 and 1.
        const auto boundAt = [&](uint32_t i) {
            return i == 0 ? data.domain[0] : i == count ? data.domain[1] : data.bounds[i - 1];
        };
        IDOMStitchingFunction::Data joined;
        joined.domain = data.domain;
        joined.range = data.range;
        joined.numOutputs = data.numOutputs;
        // If most were 4, ten parts would make the groups 0 to 3, 4 to 7 and 8 to 9, and joined
        // would get its bounds from the edges 4 and 8.
        for (uint32_t first = 0; first < count; first += most) {
            const uint32_t end = std::min(first + most, count);
            IDOMStitchingFunction::Data group;
            group.numOutputs = data.numOutputs;
            // A group's domain and its encode pair in joined are the same two numbers. The input
            // thus reaches the group unchanged, and the parts can keep their old bounds and encode
            // numbers.
            for (const uint32_t i : {first, end}) {
                group.domain.push_back(boundAt(i));
                joined.encode.push_back(boundAt(i));
            }
            for (uint32_t i = first; i < end; ++i) {
                // Only the edges inside a group are bounds of it; its two outer edges are its
                // domain already.
                if (i > first)
                    group.bounds.push_back(boundAt(i));
                group.encode.push_back(data.encode[2 * i]);
                group.encode.push_back(data.encode[2 * i + 1]);
                group.functions.push_back(data.functions[i]);
            }
            if (first > 0)
                joined.bounds.push_back(boundAt(first));
            joined.functions.push_back(IDOMStitchingFunction::create(m_device.getClassFactory(), group));
        }
        data = joined;
    }

    shared_ptr<IDOMFunction> readCalculator() {
        IDOMPostScriptCalculatorFunction::Data data;
        data.domain = getDomain();
        data.range = getPairs("Range"_n);
        data.numInputs = data.domain.size() / 2;
        data.numOutputs = data.range.size() / 2;
        data.factory = m_device.getClassFactory();
        if (!data.numOutputs)
            throwError(errUndefined);
        // An array is a program that has been scanned already and is converted item by item.
        // Anything else is read as text, from the stream itself or from DataSource.
        ps_holder program(m_context, get("DataSource"_n));
        if (!rip::ps_is_array(program.get())) {
            const ps_holder text(m_context, readData());
            if (!rip::ps_is_string(text.get()))
                throwError(errUndefined);
            // The scanner may be in the middle of the page's content.
            data.program = parseProgram(text.get().as<rip::ps_string>()->text());
        } else {
            data.program = convertProgram(*program.get().as<rip::ps_array>(), 0);
        }
        return IDOMPostScriptCalculatorFunction::create(m_device.getClassFactory(), data);
    }

    shared_ptr<IPDFArray> convertProgram(const rip::ps_array& program, int depth) const {
        if (depth > rip::deepest_procedure)
            throwError(errUndefined);
        shared_ptr<IPDFArray> result = IPDFArray::create(program.length, true);
        for (uint32_t i = 0; i < program.length; ++i) {
            const ps_value item = program.items[i];
            float number;
            // Integers are tested before ps_get_float so that they stay integers, which operators
            // such as idiv depend on. Booleans go back to the words true and false, which are
            // operators in a calculator.
            if (rip::ps_is_array(item))
                result->set(i, convertProgram(*item.as<rip::ps_array>(), depth + 1));
            else if (item.is_int())
                result->set(i, IPDFInteger::create(int32_t(item.integer())));
            else if (rip::ps_get_float(item, &number))
                result->set(i, IPDFReal::create(number));
            else if (item.is_bool())
                result->set(i, IPDFOperator::create(item.is_true() ? "true" : "false"));
            else
                result->set(i, IPDFOperator::create(getOperatorName(item)));
        }
        return result;
    }

    // A procedure holds names or, once it is bound, the operators themselves; both lead to the
    // same word. Items of other types, such as strings, are refused.
    CEDLString getOperatorName(ps_value item) const {
        if (rip::ps_is_operator(item))
            item = item.as<rip::ps_operator>()->name;
        if (!item.is_name())
            throwError(errUndefined);
        return CEDLString(rip::ps_name_chars(m_context, item));
    }

    // { ... }, in the words that calculators may hold.
    static shared_ptr<IPDFArray> parseProgram(std::string_view text) {
        // Holds the procedures that are still open, the innermost last. The first entry is no
        // procedure: it takes words outside the braces, which are dropped. In { dup { pop } if }
        // the word pop goes into a third entry, and at its closing brace that part is added to the
        // second entry after dup.
        std::vector<CEDLVector<shared_ptr<IPDFObject>>> open(1);
        size_t at = 0;
        const auto isSpace = [](char c) { return c == ' ' || (c >= 9 && c <= 13) || c == 0; };
        while (at < text.size()) {
            const char c = text[at];
            if (isSpace(c)) {
                ++at;
            } else if (c == '%') {
                while (at < text.size() && text[at] != '\n' && text[at] != '\r')
                    ++at;
            } else if (c == '{') {
                if (open.size() > rip::deepest_procedure)
                    throwError(errUndefined);
                open.emplace_back();
                ++at;
            } else if (c == '}') {
                if (open.size() == 1)
                    throwError(errUndefined);
                const shared_ptr<IPDFArray> part = IPDFArray::create(open.back(), true);
                open.pop_back();
                // The closing brace of the outermost procedure ends the program, and text behind
                // it isn't looked at.
                if (open.size() == 1)
                    return part;
                open.back().push_back(part);
                ++at;
            } else {
                const size_t start = at;
                // The branches above have taken spaces, braces and comments, so a word has at
                // least one character and word.back() below is valid.
                while (at < text.size() && !isSpace(text[at]) && text[at] != '{' && text[at] != '}' && text[at] != '%')
                    ++at;
                const CEDLString word(text.substr(start, at - start));
                char* end = nullptr;
                const double number = dizStrtod(word.c_str(), &end);
                // The whole word has to be a number: 2x stays an operator, because reading stops
                // at the x. The test of the last character keeps out words such as inf, which a
                // strtod may accept as numbers.
                const bool isNumber = end == word.c_str() + word.size() && !std::isalpha(uint8_t(word.back()));
                open.back().push_back(isNumber ? IPDFObject::createNumber(number)
                                               : shared_ptr<IPDFObject>(IPDFOperator::create(word)));
            }
        }
        throwError(errUndefined);
    }

    CDomDevice& m_device;
    rip::rip_context* const m_context;
    const ps_value m_stream;
    const rip::ps_dict* const m_dictionary;
    CFunctionAllowance& m_left;
};

} // namespace

shared_ptr<IDOMFunction> CDomDevice::getDomFunction(ps_value function) {
    // { function execfunction }
    if (rip::ps_is_array(function)) {
        const auto* procedure = function.as<rip::ps_array>();
        // The second element is the name or, once the procedure is bound, the operator itself.
        // Other procedures can't be expressed as a function dictionary here and are refused.
        const bool evaluates = procedure->length == 2 &&
                               (procedure->items[1] == "execfunction"_xn ||
                                (rip::ps_is_operator(procedure->items[1]) &&
                                 procedure->items[1].as<rip::ps_operator>()->name.literal() == "execfunction"_n));
        if (!evaluates)
            throwError(errBadArguments);
        function = procedure->items[0];
    }
    const ps_holder resolved(m_context, resolve(function));
    CFunctionAllowance allowance;
    CKnownFunction known;
    uint64_t key = 0;
    if (resolved.get().is_object(rip::type_pdf_stream) && resolved.get().as<rip::pdf_stream>()->number >= 0) {
        key = uint64_t(resolved.get().as<rip::pdf_stream>()->number);
    } else if (ps_is_dict(resolved.get()) && getPdfDocument()) {
        // Shadings that share a function share what the engine has made of it. Only programs change their dictionaries.
        const rip::ps_object* record = resolved.get().as<rip::ps_dict>()->represents;
        if (record && record->type == rip::type_function)
            known.compiled = static_cast<const rip::function_record*>(record)->body;
        // Stream numbers aren't negative here and so never have the top bit. Setting it for
        // addresses keeps the two kinds of key apart in one cache.
        constexpr uint64_t isAddress = uint64_t{1} << 63;
        key = known.compiled ? reinterpret_cast<uintptr_t>(known.compiled.get()) | isAddress : 0;
    }
    // A key of 0 means that there is nothing to recognize the function by, such as a dictionary
    // without a compiled body, so it is read anew each time.
    if (!key)
        return CFunctionReader(*this, resolved.get(), allowance).read(0);
    if (!m_functions.contains(key, known)) {
        constexpr uint64_t bytesOfFunction = 500;
        // The cost in the cache is what the reading took from the allowance. A sampled function
        // with 768 bytes of samples costs 768 + 500 = 1268, a stitching function with two
        // different exponential parts 3 * 500 = 1500.
        const CFunctionAllowance before = allowance;
        known.function = CFunctionReader(*this, resolved.get(), allowance).read(0);
        m_functions.insert(key, known,
                           before.sampleBytes - allowance.sampleBytes +
                               (before.functions - allowance.functions) * bytesOfFunction);
    }
    return known.function;
}

shared_ptr<IDOMFunction> CDomDevice::getDomFunctions(ps_value functions) {
    const ps_holder resolved(m_context, resolve(functions));
    // An executable array is a procedure and stands for one function, which getDomFunction takes
    // apart. Only a plain array is a list of functions.
    if (!rip::ps_is_array(resolved.get()) || resolved.get().object()->executable())
        return getDomFunction(resolved.get());
    const auto* list = resolved.get().as<rip::ps_array>();
    if (list->length == 0)
        throwError(errBadArguments);
    if (list->length == 1)
        return getDomFunction(list->items[0]);
    IDOMGroupingFunction::Data data;
    for (ps_value part : *list)
        data.functions.push_back(getDomFunction(part));
    return IDOMGroupingFunction::create(m_factory, data);
}

shared_ptr<IDOMFunction> CDomDevice::sampleFunction(const rip::function& function) const {
    if (function.inputs() != 1 || function.outputs != 1)
        throwError(errBadArguments);
    // The step is 1/256, which a float holds exactly, so there are samples at both ends and, with
    // i = 128, at 0.5.
    constexpr uint32_t count = 257;
    IDOMSampledFunction::Data data;
    data.numInputs = data.numOutputs = 1;
    data.domain = data.range = data.decode = {0, 1};
    data.size = {count};
    data.bitsPerSample = 16;
    for (uint32_t i = 0; i < count; ++i) {
        const float in = float(i) / (count - 1);
        float out = 0;
        if (failed(function(&in, &out)))
            throwError(errUndefined);
        // Rounds to the nearest of 65536 levels, which are stored with the high byte first: 0.5
        // gives 32767.5, then 32768, so the bytes 0x80 and 0x00. The clamp keeps results beyond 0
        // and 1 from spilling out of 16 bits.
        const auto sample = uint32_t(std::clamp(out, 0.0F, 1.0F) * 65535 + 0.5F);
        data.samples.push_back(uint8_t(sample >> 8));
        data.samples.push_back(uint8_t(sample));
    }
    return IDOMSampledFunction::create(m_factory, data);
}

// ----- reading the engine's objects

ps_value CDomDevice::resolve(ps_value value) const {
    // The caller owns the result whether or not it was a reference, so a direct value gets one
    // more count here.
    if (!value.is_object(rip::type_pdf_reference))
        return rip::ps_ref(value);
    rip::pdf_document* document = getPdfDocument();
    const ps_value result = document ? rip::pdf_resolve(m_context, document, value) : ps_value(rip::rip_status::ok);
    // A reference that fails to resolve reads as null, so the type checks of the callers treat it
    // like an absent entry.
    return result.is_error() ? rip::ps_null : result;
}

ps_value CDomDevice::getEntry(const rip::ps_dict* dictionary, ps_value key) const {
    const ps_value value = rip::ps_dict_get(dictionary, key);
    return value == rip::ps_no_value ? rip::ps_null : resolve(value);
}

ps_value CDomDevice::readStream(ps_value stream, bool isProfile) const {
    rip::pdf_document* document = getPdfDocument();
    if (!document || !stream.is_object(rip::type_pdf_stream))
        throwError(errUndefined);
    auto* source = stream.as<rip::pdf_stream>();
    const ps_value data = isProfile ? rip::pdf_profile_read(m_context, document, source, rip::attr_global)
                                    : rip::pdf_stream_read_all(m_context, document, source, 0, rip::attr_global);
    // Lack of memory is told apart first, as the test below would report it as a damaged stream.
    if (data == rip::rip_status::VMerror)
        throwError(errOutOfMemory);
    if (!rip::ps_is_string(data))
        throwError(errGeneral, "Damaged stream");
    return data;
}

// References are followed for the array and for each item in it. One item that is no number fails
// the whole array, so that positions in the result match those in the array.
CEDLVector<float> CDomDevice::getFloatArray(ps_value value) const {
    const ps_holder resolved(m_context, resolve(value));
    if (!rip::ps_is_array(resolved.get()))
        throwError(errBadArguments);
    CEDLVector<float> numbers;
    for (ps_value item : *resolved.get().as<rip::ps_array>()) {
        const ps_holder number(m_context, resolve(item));
        float value = 0;
        if (!rip::ps_get_float(number.get(), &value))
            throwError(errBadArguments);
        numbers.push_back(value);
    }
    return numbers;
}

} // namespace DrunVexa
