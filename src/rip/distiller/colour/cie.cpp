// CIE-based spaces of PostScript as CalGray, CalRGB or Lab where they are one, else by a profile.
#include "rip/colour/cie.h"
#include "rip/colour/ciespace.h"
#include "rip/colour/colour.h"
#include "rip/distiller/colour/icc.h"
#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/colour/spaces.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>
#include <span>

namespace rip {
namespace {

// Two values of a curve, or of XYZ, count as equal within this.
constexpr float tolerance = 0.015F;
constexpr int grid_points = 9;

bool near(float a, float b) { return std::abs(a - b) < tolerance; }
bool near(const cie_triple& a, const cie_triple& b) { return near(a[0], b[0]) && near(a[1], b[1]) && near(a[2], b[2]); }
float grid_share(int step) { return static_cast<float>(step) / (grid_points - 1); }

// The exponent, if a component from 0 to 1 is decoded by a power.
std::optional<float> gamma_of(const cie_stage& stage, size_t i) {
    if (stage.range[i] != float_range{0, 1})
        return std::nullopt;
    const float gamma = std::log(stage(i, 0.5F)) / std::log(0.5F);
    for (int step = 1; step < grid_points - 1; ++step)
        if (!near(std::log(stage(i, grid_share(step))) / std::log(grid_share(step)), gamma))
            return std::nullopt;
    if (!(gamma > 0))
        return std::nullopt;
    return near(gamma, 1) ? 1 : gamma;
}

// L*, a* and b* are differences of these, for shares of the white point.
float lab_root(float share) {
    share = std::max(share, 0.0F);
    return share > 216.0F / 24389 ? std::cbrt(share) : share * 841 / 108 + 4.0F / 29;
}

// Each candidate is a formula from shares of the components' ranges to XYZ. It is taken if it gives the space's own
// colours all over a grid.
class cie_analysis {
public:
    cie_analysis(dist_state& owner, const cie_space_data& analysed, dist_space& result)
        : state(owner), data(analysed), space(result) {}

    bool try_calgray() {
        const std::optional<float> gamma = gamma_of(data.abc, 0);
        const auto formula = [&](const cie_triple& at) {
            const float y = std::pow(at[0], *gamma);
            return cie_triple{data.white[0] * y, data.white[1] * y, data.white[2] * y};
        };
        if (!gamma || !agrees(formula))
            return false;
        make("CalGray", *gamma == 1 ? dist_dict{} : dist_dict{{"Gamma", *gamma}});
        return true;
    }

    bool try_calrgb() {
        cie_triple gammas;
        cie_matrix matrix;
        for (size_t i = 0; i < 3; ++i) {
            const bool linear = !data.abc.functions[i] && data.abc.range[i].lo == 0;
            const std::optional<float> gamma = linear ? 1 : gamma_of(data.abc, i);
            if (!gamma || data.lmn.functions[i])
                return false;
            gammas[i] = *gamma;
            cie_triple primary{};
            primary[i] = 1;
            std::ranges::copy(xyz(primary), &matrix[3 * i]);
        }
        const auto formula = [&](const cie_triple& at) {
            return cie_through({std::pow(at[0], gammas[0]), std::pow(at[1], gammas[1]), std::pow(at[2], gammas[2])},
                               matrix);
        };
        if (!agrees(formula))
            return false;
        dist_dict entries;
        if (gammas != cie_triple{1, 1, 1})
            entries["Gamma"] = dist_numbers(gammas);
        if (matrix != cie_identity)
            entries["Matrix"] = dist_numbers(matrix);
        make("CalRGB", std::move(entries));
        return true;
    }

    // The components are taken to span these ranges of L*, a* and b*.
    bool try_lab(std::vector<float_range> ranges) {
        const auto formula = [&](const cie_triple& at) {
            const auto cube = [](float t) { return t >= 6.0F / 29 ? t * t * t : (t - 4.0F / 29) * 108 / 841; };
            const auto value = [&](size_t i) { return std::lerp(ranges[i].lo, ranges[i].hi, at[i]); };
            const float y = (value(0) + 16) / 116;
            return cie_triple{data.white[0] * cube(y + value(1) / 500), data.white[1] * cube(y),
                              data.white[2] * cube(y - value(2) / 200)};
        };
        // Programs clip what lies far outside all real colours in ways of their own.
        const auto real_colours = [&](const cie_triple& at) {
            const cie_triple lab = formula(at);
            const bool is_real =
                std::ranges::equal(lab, data.white, [](float v, float white) { return v >= 0 && v <= white; });
            return is_real ? lab : xyz(at);
        };
        if (ranges[0] != float_range{0, 100} || !agrees(real_colours))
            return false;
        make_lab(std::move(ranges));
        return true;
    }

    void make_lab(std::vector<float_range> ranges) {
        space.target = std::move(ranges);
        const std::span<const float_range> chroma = std::span(space.target).subspan(1);
        // Even the usual range is told: without it, Ghostscript 10.0 shows all colours of the space as black or white.
        make("Lab", {{"Range", dist_ranges_array(chroma)}});
    }

    // Readers look up a profile's black at the lowest components, or at all four inks, and shift all colours by what
    // they find there. That is a light colour in luminance-chrominance spaces, and where 0 means white.
    bool has_light_black() const {
        const float black = data.inputs == 4 ? 1 : 0;
        const float found = lightness({black, black, black, black});
        float darkest = found;
        std::array<float, 4> at{};
        const auto count = static_cast<size_t>(std::lround(std::pow(grid_points, data.inputs)));
        for (size_t n = 0; n < count; ++n) {
            for (size_t i = 0, rest = n; i < data.inputs; ++i, rest /= grid_points)
                at[i] = grid_share(static_cast<int>(rest % grid_points));
            darkest = std::min(darkest, lightness(at));
        }
        constexpr float usual = 8; // Much ink can look a little lighter than less.
        return found > darkest + usual;
    }

    // The colours are written as those of `lab`, which stays where it is.
    void convert_to_lab(dist_space& lab) {
        lab.kind = dist_space_kind::cie;
        lab.source = {{0, 100}, {-128, 127}, {-128, 127}};
        cie_analysis(state, data, lab).make_lab(lab.source);
        space.base = &lab;
        space.to_base = [copy = data](dist_components& values) {
            const cie_triple colour = copy.to_xyz(values.data());
            std::array<float, 3> root;
            for (size_t i = 0; i < 3; ++i)
                root[i] = lab_root(colour[i] / copy.white[i]);
            values[0] = 116 * root[1] - 16;
            values[1] = 500 * (root[0] - root[1]);
            values[2] = 200 * (root[1] - root[2]);
        };
    }

private:
    dist_state& state;
    const cie_space_data& data;
    dist_space& space;

    cie_triple xyz(std::span<const float> at) const {
        std::array<float, 4> values{};
        for (size_t i = 0; i < data.inputs; ++i)
            values[i] = std::lerp(space.source[i].lo, space.source[i].hi, at[i]);
        return data.to_xyz(values.data());
    }
    float lightness(const std::array<float, 4>& at) const { return 116 * lab_root(xyz(at)[1] / data.white[1]) - 16; }
    template<class Formula> bool agrees(Formula formula) const {
        const int further = data.inputs == 1 ? 1 : grid_points;
        for (int a = 0; a < grid_points; ++a)
            for (int b = 0; b < further; ++b)
                for (int c = 0; c < further; ++c)
                    if (const cie_triple at{grid_share(a), grid_share(b), grid_share(c)}; !near(formula(at), xyz(at)))
                        return false;
        return true;
    }
    void make(const char* family, dist_dict entries) {
        entries["WhitePoint"] = dist_numbers(data.white);
        if (data.black != cie_triple{})
            entries["BlackPoint"] = dist_numbers(data.black);
        space.object = &dist_obj_new(state, dist_array{dist_name{family}, std::move(entries)});
    }
};

// These stand in for spaces that readers would misunderstand.
struct lab_spaces {
    std::deque<dist_space> all;
};

// The job wants device colours only: they are those that its colour rendering dictionary gives. Inks stay inks.
rip_status make_device_dependent(dist_state& state, ps_value array, int code, dist_space& space) {
    const size_t n = space.components();
    if (n == 4) {
        space.base = &dist_plain_device_space(state, n);
        space.to_base = [ranges = space.source](dist_components& values) {
            for (size_t i = 0; i < ranges.size(); ++i)
                values[i] = ranges[i].share_of(values[i]);
        };
        return rip_status::ok;
    }
    cie_converter converter;
    RETURN_UNLESS_OK(converter.prepare(state.ctx, array, code));
    const size_t outputs = n == 1 && converter.components == 3 ? 1 : static_cast<size_t>(converter.components);
    space.base = &dist_plain_device_space(state, outputs);
    // No table could follow the edges of the device's colours, where the components stop to change.
    space.to_base = [converter = std::move(converter), n, outputs](dist_components& values) {
        float in[4], out[4];
        converter.clamp(std::span(values).first(n), in);
        converter(in, out);
        for (size_t i = 0; i < outputs; ++i)
            values[i] = std::clamp(out[i], 0.0F, 1.0F);
    };
    return rip_status::ok;
}

// A space that brings its profile along may bring the space to use in its place, too.
rip_status add_alternate(dist_state& state, const ps_dict* dict, const dist_space& space) {
    const ps_value given = ps_dict_get(dict, "Alternate"_n);
    const int code = given == ps_no_value ? -1 : cspace_classify(state.ctx, given);
    if (code < 0 || code > 0xFF || static_cast<size_t>(code & cspace_ncomps) != space.components())
        return rip_status::ok;
    // An alternate with one of its own could lead in a circle.
    if (code & cspace_cie &&
        (!ps_is_array(given) || given.as<ps_array>()->length != 2 || !ps_is_dict(given.as<ps_array>()->items[1]) ||
         ps_dict_find(given.as<ps_array>()->items[1].as<ps_dict>(), "Alternate"_n)))
        return rip_status::ok;
    const dist_space* alternate = nullptr;
    RETURN_UNLESS_OK(dist_cspace_resource(state, given, alternate));
    space.parts.front()->dict()["Alternate"] = dist_cspace_value(state, alternate->written());
    return rip_status::ok;
}

// A profile holds the colours at so many points, and a program may make up a new space for each mark.
uint64_t work_of_profile(const cie_space_data& data) {
    constexpr uint64_t points = 5'000, least_work = 100;
    uint64_t work = least_work;
    for (const cie_stage* stage : {&data.def, &data.abc, &data.lmn})
        for (const std::shared_ptr<const function>& function : stage->functions)
            work += function ? function->work() : 0;
    return points * work;
}

} // namespace

rip_status dist_cs_cie(dist_state& state, ps_value array, dist_space& space) {
    rip_context* ctx = state.ctx;
    const int code = cspace_classify(ctx, array);
    std::shared_ptr<const cie_space_data> data;
    RETURN_UNLESS_OK(cie_prepare_space(ctx, array, code, data));
    space.kind = dist_space_kind::cie;
    space.source.assign(data->first().range.begin(),
                        data->first().range.begin() + static_cast<ptrdiff_t>(data->inputs));
    space.target.assign(data->inputs, {0, 1});
    if (state.params.colour_conversion_strategy == dist_colour_strategy::device_dependent)
        return make_device_dependent(state, array, code, space);

    const ps_dict* dict = array.as<ps_array>()->items[1].as<ps_dict>();
    if (const ps_value profile = dist_ps_get(ctx, dict, "ICCProfile"); profile != ps_no_value) {
        if (!ps_is_string(profile))
            return rip_status::typecheck;
        if (data->inputs == 3)
            space.target = space.source;
        dist_make_iccbased(state, profile.as<ps_string>()->text(), space);
        return add_alternate(state, dict, space);
    }

    RETURN_IF_FAILED(rip_spend(ctx, work_of_profile(*data)));
    cie_analysis analysis(state, *data, space);
    if (code == cspace_cie_a && analysis.try_calgray())
        return rip_status::ok;
    if (code == cspace_cie_abc) {
        if (dist_ps_get(ctx, dict, "IsVexaLAB").is_true()) {
            analysis.make_lab(space.source);
            return rip_status::ok;
        }
        if (analysis.try_calrgb() || analysis.try_lab(space.source) ||
            analysis.try_lab({{0, 100}, {-128, 127}, {-128, 127}}))
            return rip_status::ok;
    }
    if (analysis.has_light_black()) {
        analysis.convert_to_lab(state.part<lab_spaces>().all.emplace_back());
        return rip_status::ok;
    }
    dist_make_iccbased(state, dist_icc_write(*data, ps_name_chars(ctx, array.as<ps_array>()->items[0])), space);
    return add_alternate(state, dict, space);
}

} // namespace rip
