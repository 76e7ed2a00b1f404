#include "rip/colour/keptprocedures.h"

#include "rip/kernel/digest.h"

namespace rip {

rip_status kept_procedures::find(rip_context* ctx, const colour_procedure& wanted,
                                 std::shared_ptr<const function>& result) {
    result = procedure_function(ctx, wanted);
    if (result && sampled.empty())
        return rip_status::ok;

    md5_ctx md5;
    md5_init(&md5);
    md5_update_object(ctx, &md5, wanted.procedure);
    md5_update(&md5, wanted.domain.data(), wanted.domain.size() * sizeof(float_range));
    md5_update(&md5, &wanted.outputs, sizeof wanted.outputs);
    std::array<uint8_t, 16> key;
    md5_final(&md5, key.data());
    if (result) {
        if (const auto waiting = sampled.find(key); waiting != sampled.end())
            waiting->second = result;
        return rip_status::ok;
    }
    result = sampled[key];
    return result ? rip_status::ok : procedure_sample(ctx, wanted);
}

} // namespace rip
