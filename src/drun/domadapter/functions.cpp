/*
 * Wraps a DOM function so that the engine can evaluate it, and hands it over as a dictionary, a
 * shading function or a procedure. These three forms rest on functionDictionary, which ties a
 * dictionary to a CEngineFunction. Where the colour space has ranges of its own, the wrapper maps
 * the results to 0 to 1. Shadings and procedures also pass through findOrMake, which reuses values
 * held in the page context.
 */
#include "drun/domadapter/functions.h"

#include "controller/attempt.h"
#include "controller/edlerror.h"
#include "dom/paint/domcolorspace.h"
#include "dom/paint/domfunction.h"
#include "drun/domadapter/cachekey.h"
#include "drun/domadapter/enginevalues.h"
#include "drun/domadapter/outputfunctions.h"
#include "drun/domadapter/pagecontext.h"

#include <algorithm>

namespace DIZ::domadapter {

using namespace rip;

namespace {

class CEngineFunction final : public function {
public:
    CEngineFunction(shared_ptr<IDOMFunction> source, const IDOMColorSpace* space) : m_source(std::move(source)) {
        for (uint32_t i = 0; i < m_source->getNumInputs(); ++i) {
            float low, high;
            m_source->getDomain(i, low, high);
            domain.push_back({low, high});
        }
        outputs = static_cast<int32_t>(m_source->getNumOutputs());
        // m_low and m_high hold usable ranges only when m_scaled is true. The test for three
        // outputs lets evaluate_points pick the range with i % 3.
        m_scaled = space && outputs == 3 && hasOwnRanges(*space, m_low, m_high);
    }
    uint64_t work() const override { return m_source->getWork(); }

protected:
    rip_status evaluate(const float* in, float* out) const override { return evaluate_points(1, in, out); }
    rip_status evaluate_points(size_t count, const float* in, float* out) const override {
        try {
            m_source->evaluateSamples(uint32_t(count), in, out);
        } catch (const IEDLError& error) {
            // A fatal error must reach the caller; other DOM errors become a status, and `out` is
            // then left unscaled.
            if (isFatal(error))
                throw;
            return rip_status::undefinedresult;
        }
        // With a range of -100 to 100, an output of 50 becomes (50 + 100) / 200 = 0.75.
        for (size_t i = 0; m_scaled && i < 3 * count; ++i)
            out[i] = (out[i] - m_low[i % 3]) / (m_high[i % 3] - m_low[i % 3]);
        return rip_status::ok;
    }

private:
    shared_ptr<IDOMFunction> m_source;
    bool m_scaled;
    float m_low[3], m_high[3];
};

bool isScaled(const IDOMColorSpace* space) {
    float low[3], high[3];
    return space && hasOwnRanges(*space, low, high);
}

// Equal functions of a page are shared. Thousands of shadings and inks may have the same samples of megabytes, and the
// engine keeps the colours that it makes with a function.
template<class Make>
ps_value findOrMake(rip_context* ctx, std::string_view kind, IDOMFunction& source, const IDOMColorSpace* space,
                    Make&& make) {
    uint64_t hash = 0;
    // Without a hash there is no key, so the value is made afresh and belongs to the caller alone.
    if (!source.hash(hash))
        return make();
    CCacheKey key{std::string(kind)};
    key.add(hash);
    // The ranges are part of the key because the same source gives different results under
    // different ranges.
    if (float low[3], high[3]; space && hasOwnRanges(*space, low, high)) {
        key.add(low);
        key.add(high);
    }
    auto& known = getPageContext(ctx)->patterns;
    if (const auto found = known.find(key.bytes); found != known.end())
        return ps_ref(found->second);
    const ps_value made = make();
    // The map keeps the reference from make(), and the caller gets one more. If make() throws,
    // nothing is stored.
    known.emplace(key.bytes, made);
    return ps_ref(made);
}

} // namespace

bool hasOwnRanges(const IDOMColorSpace& space, float (&low)[3], float (&high)[3]) {
    if (space.getColorSpaceType() != eColorSpaceICCBased || space.getNumComponents() != 3)
        return false;
    // Refusing equal bounds keeps the divisor in evaluate_points from being zero. A range of 0 to
    // 1 needs no scaling.
    for (uint32_t i = 0; i < 3; ++i)
        if (!space.getComponentRange(i, low[i], high[i]) || low[i] == high[i] || (low[i] == 0 && high[i] == 1))
            return false;
    return true;
}

std::shared_ptr<const function> engineFunction(const shared_ptr<IDOMFunction>& source, const IDOMColorSpace* space) {
    return std::make_shared<CEngineFunction>(source, space);
}

ps_value functionDictionary(rip_context* ctx, const shared_ptr<IDOMFunction>& source, const IDOMColorSpace* space) {
    CDictBuilder builder(ctx);
    const std::shared_ptr<const function> body = engineFunction(source, space);
    if (getPageContext(ctx)->output) {
        // The source knows nothing of the scaling, so a scaled function is described from the
        // wrapper, which applies it.
        if (isScaled(space) || source->getFunctionType() == eFunctionGrouping)
            describeBySamples(builder, *body);
        else
            describeFunction(builder, *source);
    }
    function_record* record = function_record_new(ctx, body);
    if (!record)
        throw CEngineFailure{rip_status::VMerror};
    builder.dict->represents = record;
    return builder.release();
}

ps_value shadingFunction(rip_context* ctx, const shared_ptr<IDOMFunction>& source, const IDOMColorSpace* space) {
    return findOrMake(ctx, "shading", *source, space, [&] {
        const auto grouping = dynamicCast<IDOMGroupingFunction>(source);
        // For output, an unscaled grouping becomes an array with one dictionary per member
        // function. The members need no colour space, since nothing is scaled here.
        if (!grouping || !getPageContext(ctx)->output || isScaled(space))
            return functionDictionary(ctx, source, space);
        CArrayBuilder parts(ctx, grouping->getNumFunctions());
        for (uint32_t i = 0; i < grouping->getNumFunctions(); ++i)
            parts.set(i, functionDictionary(ctx, grouping->getFunction(i)));
        return parts.release();
    });
}

ps_value functionProcedure(rip_context* ctx, const shared_ptr<IDOMFunction>& source, const IDOMColorSpace* space) {
    CArrayBuilder procedure(ctx, 2);
    // Only the dictionary is shared; the array around it is new on each call. The dictionary comes
    // first so that it is on the operand stack when execfunction runs.
    procedure.set(0,
                  findOrMake(ctx, "procedure", *source, space, [&] { return functionDictionary(ctx, source, space); }));
    procedure.set(1, "execfunction"_xn);
    procedure.array->attributes |= attr_exec | attr_procedure;
    return procedure.release();
}

} // namespace DIZ::domadapter
