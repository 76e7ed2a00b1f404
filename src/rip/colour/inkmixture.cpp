// Tint transforms with too many inks for a grid. Such procedures convert the inks one by one and add up the results, or
// lay the inks over one another like filters. So each ink's own curve and one rule for each output are enough. The
// rule is the one that comes closest to what the procedure gives for a number of test colours.
#include "rip/colour/procedures.h"
#include "rip/colour/sampledprocedure.h"

#include <array>
#include <cmath>

namespace rip {
namespace {

// Each ink has this many points of its own. All share one more, where there is no ink.
constexpr size_t curve_points = 33;
constexpr size_t test_colours = 256;

// A rule tells how the results of single inks make up that of a mixture.
enum class mixing { sum, towards_zero, towards_one };

class ink_mixture final : public sampled_procedure {
public:
    explicit ink_mixture(const colour_procedure& wanted) {
        domain = wanted.domain;
        outputs = wanted.outputs;
        calls = first_test() + test_colours;
    }

    void choose(size_t call, float* in) const override {
        for (size_t i = 0; i < domain.size(); ++i)
            in[i] = domain[i].lo + (domain[i].hi - domain[i].lo) * share(call, i);
    }

    void complete() override {
        const auto n = static_cast<size_t>(outputs);
        rules.assign(n, mixing::sum);
        for (size_t k = 0; k < n; ++k) {
            float_range extent{results[k], results[k]};
            for (size_t call = 0; call < calls; ++call) {
                extent.lo = std::min(extent.lo, results[call * n + k]);
                extent.hi = std::max(extent.hi, results[call * n + k]);
            }
            extents.push_back(extent);
        }
        std::vector<float> in(domain.size());
        std::vector<std::array<double, 3>> errors(n);
        for (size_t call = first_test(); call < calls; ++call) {
            choose(call, in.data());
            for (size_t k = 0; k < n; ++k)
                for (const mixing rule : {mixing::sum, mixing::towards_zero, mixing::towards_one})
                    errors[k][static_cast<size_t>(rule)] += std::fabs(mix(in.data(), k, rule) - results[call * n + k]);
        }
        for (size_t k = 0; k < n; ++k)
            rules[k] = static_cast<mixing>(std::ranges::min_element(errors[k]) - errors[k].begin());
        results.resize(first_test() * n);
    }

protected:
    rip_status evaluate(const float* in, float* out) const override {
        for (size_t k = 0; k < static_cast<size_t>(outputs); ++k)
            out[k] = mix(in, k, rules[k]);
        return rip_status::ok;
    }

private:
    std::vector<mixing> rules;
    std::vector<float_range> extents; // No mixture goes beyond the results that the procedure gave.

    size_t first_test() const { return 1 + domain.size() * curve_points; }

    // Returns how much of an ink a call takes. The first call takes no ink, the next ones take each ink alone, and the
    // test colours take from two inks to all.
    float share(size_t call, size_t ink) const {
        if (call < first_test())
            return call > 0 && (call - 1) / curve_points == ink
                       ? static_cast<float>((call - 1) % curve_points + 1) / curve_points
                       : 0;
        const size_t test = call - first_test(), m = domain.size();
        const auto noise = static_cast<uint32_t>((test * m + ink + 1) * 0x9E3779B97F4A7C15 >> 40);
        const size_t inks = 2 + test * (m - 2) / (test_colours - 1);
        return noise % m < inks ? static_cast<float>(noise / m % 16 + 1) / 16 : 0;
    }

    // Returns what output `k` is when there is no other ink.
    float alone(float value, size_t ink, size_t k) const {
        const float at = domain[ink].share_of(value) * curve_points;
        const auto below = std::min(static_cast<size_t>(at), curve_points - 1);
        const auto point = [&](size_t i) {
            return results[(i ? ink * curve_points + i : 0) * static_cast<size_t>(outputs) + k];
        };
        return std::lerp(point(below), point(below + 1), at - static_cast<float>(below));
    }

    float mix(const float* in, size_t k, mixing rule) const {
        const float none = results[k], end = rule == mixing::towards_one ? 1 : 0;
        if (rule == mixing::sum || none == end) {
            float sum = none;
            for (size_t i = 0; i < domain.size(); ++i)
                sum += alone(in[i], i, k) - none;
            return std::clamp(sum, extents[k].lo, extents[k].hi);
        }
        float left = 1;
        for (size_t i = 0; i < domain.size(); ++i)
            left *= (alone(in[i], i, k) - end) / (none - end);
        return std::clamp(end + (none - end) * left, extents[k].lo, extents[k].hi);
    }
};

} // namespace

std::shared_ptr<sampled_procedure> sampled_ink_mixture(const colour_procedure& wanted) {
    return std::make_shared<ink_mixture>(wanted);
}

} // namespace rip
