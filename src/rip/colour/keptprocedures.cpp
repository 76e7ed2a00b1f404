#include "rip/colour/keptprocedures.h"

#include "rip/kernel/digest.h"

namespace rip {
namespace {

// Compares them without any ink, with each one alone, and with all.
bool agree_at_corners(const function& a, const function& b) {
    const size_t m = a.domain.size();
    std::vector<float> in(m), of_a(static_cast<size_t>(a.outputs)), of_b(of_a.size());
    for (size_t corner = 0; corner < m + 2; ++corner) {
        for (size_t i = 0; i < m; ++i)
            in[i] = corner == i || corner == m ? a.domain[i].hi : a.domain[i].lo;
        if (failed(a(in.data(), of_a.data())) || failed(b(in.data(), of_b.data())) || of_a != of_b)
            return false;
    }
    return true;
}

} // namespace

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
            waiting->second = {result, round};
        return rip_status::ok;
    }
    const std::shared_ptr<bool> at_work = is_at_work.lock();
    sample& known = sampled[key];
    if (known.result && known.round != round && at_work && *at_work) {
        // Jobs set a spot colour thousands of times. Its full and empty tints tell whether it is still the same.
        colour_procedure corners = wanted;
        corners.points = 2;
        const bool is_table = wanted.points > 0;
        const std::shared_ptr<const function> probe = is_table ? nullptr : procedure_function(ctx, corners);
        if (!is_table && !probe)
            return procedure_sample(ctx, corners);
        if (!probe || !agree_at_corners(*probe, *known.result))
            known.result = nullptr;
        known.round = round;
    }
    result = known.result;
    return result ? rip_status::ok : procedure_sample(ctx, wanted);
}

std::function<rip_status()> kept_procedures::afresh(std::function<rip_status()> work) {
    // A procedure that sets a space itself stays in the round, or it would undo what was sampled before it.
    std::shared_ptr<bool> at_work = is_at_work.lock();
    if (!at_work) {
        at_work = std::make_shared<bool>(false);
        is_at_work = at_work;
        ++round;
    }
    return [at_work, work = std::move(work)] {
        *at_work = true;
        const rip_status status = work();
        *at_work = false;
        return status;
    };
}

} // namespace rip
