/*
 * Makes functions of procedures by recognising them, compiling them or, failing both, running them
 * for chosen inputs and interpolating. A caller that gets null from procedure_function calls
 * procedure_sample, whose frame runs the procedure once per chosen input and stores the finished
 * table in the cache. The caller's next attempt finds it there under an equal key and takes it
 * out. Keys in the cache and in a running frame hold references of their own, which must be
 * released exactly once.
 */
#include "rip/colour/procedures.h"

#include "rip/colour/sampledprocedure.h"
#include "rip/colour/screens.h"
#include "rip/functions/calculator.h"
#include "rip/kernel/frame.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

namespace {

// The arrays are made anew for each attempt to convert a colour, so their numbers count.
bool is_same_operand(ps_value a, ps_value b) {
    // If arrays matched by identity alone, a retry with fresh arrays would miss the table just
    // sampled for it and would sample again.
    return a == b || (ps_is_array(a) && ps_is_array(b) && std::ranges::equal(*a.as<ps_array>(), *b.as<ps_array>()));
}

} // namespace

bool colour_procedure::operator==(const colour_procedure& other) const {
    return procedure == other.procedure && outputs == other.outputs && points == other.points &&
           domain == other.domain && std::ranges::equal(operands, other.operands, is_same_operand);
}

// ----- what is known

namespace {

void hold_procedure(const colour_procedure& key) {
    ps_ref(key.procedure);
    for (const ps_value operand : key.operands)
        ps_ref(operand);
}

void release_procedure(rip_context* ctx, const colour_procedure& key) {
    ps_unref(ctx, key.procedure);
    for (const ps_value operand : key.operands)
        ps_unref(ctx, operand);
}

} // namespace

void procedure_cache::store(rip_context* ctx, const colour_procedure& key, std::shared_ptr<const function> result,
                            bool once) {
    constexpr size_t limit = 64;
    hold_procedure(key);
    entries.push_back({key, std::move(result), once});
    if (entries.size() <= limit)
        return;
    // The 65th entry pushes out the one at the front. It leaves the list before its references are
    // dropped, so the list never holds a key whose values may be gone.
    const entry oldest = std::move(entries.front());
    entries.erase(entries.begin());
    release_procedure(ctx, oldest.key);
}

void procedure_cache::clear(rip_context* ctx) {
    for (const entry& known : std::exchange(entries, {})) {
        release_procedure(ctx, known.key);
    }
}

std::shared_ptr<const function> procedure_function(rip_context* ctx, const colour_procedure& wanted) {
    procedure_cache& cache = ctx->colour->procedures;
    const auto known = std::ranges::find(cache.entries, wanted, &procedure_cache::entry::key);
    if (known != cache.entries.end()) {
        // Moves the hit to the end and keeps the order of the others: A B C with a hit on A
        // becomes B C A. The front thus stays the least recently used.
        std::rotate(known, known + 1, cache.entries.end());
        procedure_cache::entry& entry = cache.entries.back();
        std::shared_ptr<const function> result = entry.result;
        if (entry.once) {
            // The key is moved out because pop_back destroys the entry, while its references still
            // have to be released.
            const colour_procedure key = std::move(entry.key);
            cache.entries.pop_back();
            release_procedure(ctx, key);
        }
        return result;
    }
    // A function with other numbers of inputs or outputs than wanted is of no use here; null sends
    // the caller to sampling.
    if (std::shared_ptr<const function> direct = function_of_procedure(ctx, wanted.procedure))
        return direct->outputs == wanted.outputs && direct->domain.size() == wanted.domain.size() ? direct : nullptr;
    if (!ps_is_array(wanted.procedure))
        return nullptr;
    bool lasting = true;
    std::shared_ptr<const function> compiled = procedure_compile(ctx, *wanted.procedure.as<ps_array>(), wanted.domain,
                                                                 wanted.outputs, wanted.operands, lasting);
    // A result that does not last is handed out but not stored, so the next request compiles
    // again.
    if (compiled && lasting)
        cache.store(ctx, wanted, compiled, false);
    return compiled;
}

// ----- sampling

namespace {

// Interpolates between the points of a grid. One input: the points lie closer together near its lower end, where
// gamma curves are steep.
class procedure_grid final : public sampled_procedure {
public:
    static constexpr size_t most_inputs = 16;

    explicit procedure_grid(const colour_procedure& wanted) {
        // Indexed by the number of inputs: two take 33 * 33 = 1089 calls, four take 9^4 = 6561.
        // Nine or more inputs get two points each, at most 2^16 = 65536 calls.
        constexpr uint32_t usual[] = {0, 513, 33, 17, 9, 6, 4, 3, 3}; // up to some thousand calls
        const size_t m = wanted.domain.size();
        points = wanted.points > 0 ? static_cast<uint32_t>(std::max(wanted.points, 2))
                                   : (m < std::size(usual) ? usual[m] : 2);
        even = m > 1 || wanted.points > 0;
        domain = wanted.domain;
        outputs = wanted.outputs;
        calls = 1;
        for (size_t i = 0; i < m; ++i)
            calls *= points;
    }

    // Reads the number of the call as digits in base `points`, lowest digit first. With 33 points,
    // call 70 is 4 + 2 * 33: point 4 of the first input and point 2 of the second.
    void choose(size_t call, float* in) const override {
        for (size_t i = 0; i < domain.size(); ++i, call /= points)
            in[i] = position(i, static_cast<uint32_t>(call % points));
    }

protected:
    rip_status evaluate(const float* in, float* out) const override {
        // Only the inputs that lie between two points have neighbours to blend.
        const size_t m = domain.size(), n = static_cast<size_t>(outputs);
        size_t below = 0, between = 0, steps[most_inputs], step = n;
        float shares[most_inputs];
        for (size_t i = 0; i < m; ++i) {
            const float extent = domain[i].hi - domain[i].lo;
            float t = extent > 0 ? (in[i] - domain[i].lo) / extent : 0;
            // Undoes the square in position(): 0.25 of the extent has the root 0.5, which is point
            // 256 of 513.
            if (!even)
                t = std::sqrt(t);
            t *= static_cast<float>(points - 1);
            // The upper end falls into the last cell with a share of 1, not into a cell beyond the
            // grid: with 33 points, t = 32 gives cell 31.
            const auto cell = std::min(static_cast<size_t>(t), static_cast<size_t>(points - 2));
            float share = t - static_cast<float>(cell);
            // The root bends the share: halfway between points 1 and 2 it gives about 0.58 where a
            // straight line needs 0.5. The share is therefore taken from the positions themselves.
            if (!even) { // straight between the points themselves
                const float a = position(0, static_cast<uint32_t>(cell)),
                            b = position(0, static_cast<uint32_t>(cell) + 1);
                share = b > a ? std::clamp((in[i] - a) / (b - a), 0.0F, 1.0F) : 0;
            }
            // A share of 1 counts as the next point, so this input needs no blending and no
            // neighbour past the end of the table is read.
            below += (cell + (share == 1)) * step;
            if (share > 0 && share < 1) {
                steps[between] = step;
                shares[between++] = share;
            }
            step *= points;
        }
        std::fill_n(out, n, 0.0F);
        // Each bit of `corner` picks the lower or upper neighbour of one blended input. Shares of
        // 0.25 and 0.5 give corner 1 the weight 0.25 * 0.5 = 0.125. With nothing to blend, one
        // pass copies the point.
        for (size_t corner = 0; corner < size_t{1} << between; ++corner) {
            float weight = 1;
            size_t at = below;
            for (size_t i = 0; i < between; ++i) {
                const bool upper = corner >> i & 1;
                weight *= upper ? shares[i] : 1 - shares[i];
                at += upper ? steps[i] : 0;
            }
            for (size_t k = 0; k < n; ++k)
                out[k] += weight * results[at + k];
        }
        return rip_status::ok;
    }

private:
    uint32_t points; // Each axis has this many. The first input varies fastest.
    bool even;       // True when the points are evenly spread.

    float position(size_t axis, uint32_t point) const {
        const float t = static_cast<float>(point) / static_cast<float>(points - 1);
        return domain[axis].lo + (domain[axis].hi - domain[axis].lo) * (even ? t : t * t);
    }
};

struct sampling {
    colour_procedure key;
    std::shared_ptr<sampled_procedure> result;
    size_t done = 0; // calls
    // Set while a call is under way, whose outputs the next run of the frame finds on the stack.
    bool waits = false;

    rip_status push(rip_context* ctx) const {
        std::vector<float> in(key.domain.size());
        // Room for everything is reserved first, because the pushes below do not check.
        if (const rip_status status = ps_ostack_reserve(ctx, static_cast<int>(key.operands.size() + in.size()));
            failed(status))
            return status;
        for (const ps_value operand : key.operands)
            *++ctx->op = ps_ref(operand);
        result->choose(done, in.data());
        for (const float value : in)
            *++ctx->op = ps_value::of_real(value);
        return rip_status::ok;
    }
    rip_status take(rip_context* ctx) {
        const int n = key.outputs;
        if (!ps_has_operands(ctx, n))
            return rip_status::stackunderflow;
        float* const out = &result->results[done * static_cast<size_t>(n)];
        if (const rip_status status = ps_pop_floats(ctx, ctx->op - n + 1, out, n); failed(status))
            return status;
        ps_pop(ctx, n);
        ++done;
        return rip_status::ok;
    }
};

struct sampling_frame {
    sampling* work; // owned

    // Each run collects the outputs of the call before it and starts the next by returning the
    // procedure. For 513 calls it is entered 514 times; the last run only collects and stores.
    ps_value run(cont_frame& frame) {
        rip_context* const ctx = frame.ctx;
        if (std::exchange(work->waits, false))
            if (const rip_status status = work->take(ctx); failed(status))
                return status;
        if (work->done == work->result->calls) {
            work->result->complete();
            ctx->colour->procedures.store(ctx, work->key, work->result, true);
            return rip_status::ok;
        }
        if (const rip_status status = work->push(ctx); failed(status))
            return status;
        work->waits = true;
        return work->key.procedure;
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        release_procedure(frame.ctx, work->key);
        delete work;
        return true;
    }
};

} // namespace

rip_status procedure_sample(rip_context* ctx, const colour_procedure& wanted) {
    if (wanted.domain.empty())
        return rip_status::limitcheck;
    auto* frame = ps_push_frame<sampling_frame>(ctx, 0, "@image"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    auto* work = frame->work = new sampling;
    work->key = wanted;
    // The frame outlives this call, so it needs references of its own; cleanup releases them.
    hold_procedure(wanted);
    if (wanted.domain.size() > procedure_grid::most_inputs)
        work->result = sampled_ink_mixture(wanted);
    else
        work->result = std::make_shared<procedure_grid>(wanted);
    // take() writes by index, so the table must have its full size before the first run.
    work->result->results.resize(work->result->calls * static_cast<size_t>(wanted.outputs));
    return rip_status::again;
}

} // namespace rip
