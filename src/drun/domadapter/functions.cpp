#include "drun/domadapter/functions.h"

#include "controller/edlerror.h"
#include "dom/domcolorspace.h"
#include "dom/domfunction.h"
#include "drun/domadapter/painttask.h"
#include "rip/kernel/vm.h"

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
        m_scaled = space && outputs == 3 && hasOwnRanges(*space, m_low, m_high);
    }

protected:
    rip_status evaluate(const float* in, float* out) const override {
        try {
            m_source->evaluate(in, out);
        } catch (const IEDLError& error) {
            if (error.getErrorCode() == errPanic)
                throw;
            return rip_status::undefinedresult;
        }
        if (m_scaled)
            for (int i = 0; i < 3; ++i)
                out[i] = (out[i] - m_low[i]) / (m_high[i] - m_low[i]);
        return rip_status::ok;
    }

private:
    shared_ptr<IDOMFunction> m_source;
    bool m_scaled;
    float m_low[3], m_high[3];
};

} // namespace

bool hasOwnRanges(const IDOMColorSpace& space, float (&low)[3], float (&high)[3]) {
    if (space.getColorSpaceType() != eColorSpaceICCBased || space.getNumComponents() != 3)
        return false;
    for (uint32_t i = 0; i < 3; ++i)
        if (!space.getComponentRange(i, low[i], high[i]) || low[i] == high[i] || (low[i] == 0 && high[i] == 1))
            return false;
    return true;
}

std::shared_ptr<const function> engineFunction(const shared_ptr<IDOMFunction>& source, const IDOMColorSpace* space) {
    return std::make_shared<CEngineFunction>(source, space);
}

ps_value functionProcedure(rip_context* ctx, const shared_ptr<IDOMFunction>& source, const IDOMColorSpace* space) {
    ps_dict* dict = ps_dict_new(ctx, 1, attr_global);
    const ps_holder held(ctx, dict);
    ps_array* procedure = ps_array_new(ctx, 2, attr_global);
    function_record* record = function_record_new(ctx, engineFunction(source, space));
    if (!dict || !procedure || !record) {
        ps_unref(ctx, procedure);
        ps_unref(ctx, record);
        throw CEngineFailure{rip_status::VMerror};
    }
    dict->represents = record; // what programs see is an empty dictionary
    procedure->attributes |= attr_exec | attr_procedure;
    procedure->items[0] = ps_ref(ps_value(dict));
    procedure->items[1] = "execfunction"_xn;
    return procedure;
}

} // namespace DIZ::domadapter
