// Input profiles of version 2.1 with XYZ as their connection space. A space in which each component adds its own share
// of one fixed colour becomes curves and a matrix, which is small and exact; any other becomes a table.
#include "rip/distiller/colour/icc.h"

#include "rip/colour/ciespace.h"
#include "rip/distiller/writer/bitwriter.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace rip {
namespace {

constexpr size_t curve_points = 256;
constexpr size_t header_size = 128;
// XYZ values that differ by less look the same.
constexpr float unnoticed = 0.002F;

class icc_bytes : public dist_bit_writer {
public:
    // The data of a tag begins with its type.
    explicit icc_bytes(std::string_view type = {}) {
        if (!type.empty())
            text(type).zeros(4);
    }
    icc_bytes& text(std::string_view characters) {
        bytes += characters;
        return *this;
    }
    icc_bytes& zeros(size_t n) { return text(std::string(n, '\0')); }
    icc_bytes& number(size_t value, int bits = 32) {
        put(static_cast<uint32_t>(value), bits);
        return *this;
    }
    icc_bytes& fixed(std::span<const float> values) {
        for (const float value : values)
            put(static_cast<uint32_t>(std::lround(std::clamp(value, -32767.0F, 32767.0F) * 65536)), 32);
        return *this;
    }
    icc_bytes& unit(float value) {
        return number(static_cast<size_t>(std::lround(float_range{0, 1}.share_of(value) * 65535)), 16);
    }
};

// A space as curves and a matrix: a colour is the sum of the colorants, each scaled by its curve.
struct additive_model {
    std::vector<cie_triple> colorants;
    std::vector<std::vector<float>> curves;
};

class profile_writer {
public:
    explicit profile_writer(const cie_space_data& data) : space(data), adaptation(cie_adaptation_from(data.white)) {}
    std::string write(std::string_view family);

private:
    using point = std::array<float, 4>; // each component from 0 to 1
    const cie_space_data& space;
    const cie_matrix adaptation;
    std::vector<std::pair<std::string_view, std::string>> tags;

    cie_triple xyz(point at) const {
        for (size_t i = 0; i < space.inputs; ++i)
            at[i] = std::lerp(space.first().range[i].lo, space.first().range[i].hi, at[i]);
        return cie_through(space.to_xyz(at.data()), adaptation);
    }
    // Calls `visit` with the step along each input, of a grid whose last input varies fastest.
    template<class Visit> void walk(size_t points, Visit visit) const {
        const auto count = static_cast<size_t>(std::lround(std::pow(points, space.inputs)));
        for (size_t n = 0; n < count; ++n) {
            std::array<size_t, 4> steps{};
            point at{};
            for (size_t i = space.inputs, rest = n; i-- > 0; rest /= points) {
                steps[i] = rest % points;
                at[i] = static_cast<float>(steps[i]) / static_cast<float>(points - 1);
            }
            visit(at, steps);
        }
    }
    std::optional<additive_model> fit_additive() const;
    std::string table_tag() const;
    void add_curves(const additive_model& model);
    std::string assemble() const;
};

float dot(const cie_triple& a, const cie_triple& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

std::optional<additive_model> profile_writer::fit_additive() const {
    if (space.inputs == 4)
        return std::nullopt;
    additive_model model;
    for (size_t i = 0; i < space.inputs; ++i) {
        point at{};
        at[i] = 1;
        const cie_triple colorant = space.inputs == 1 ? cie_d50 : xyz(at);
        if (!(dot(colorant, colorant) > unnoticed))
            return std::nullopt;
        model.colorants.push_back(colorant);
        std::vector<float>& curve = model.curves.emplace_back();
        for (size_t k = 0; k < curve_points; ++k) {
            at[i] = static_cast<float>(k) / (curve_points - 1);
            curve.push_back(float_range{0, 1}.share_of(dot(xyz(at), colorant) / dot(colorant, colorant)));
        }
    }
    // A gray that is a little off its white point is still meant as gray.
    const float tolerance = space.inputs == 1 ? 8 * unnoticed : unnoticed;
    constexpr size_t tested_points = 6, stride = (curve_points - 1) / (tested_points - 1);
    bool fits = true;
    walk(tested_points, [&](const point& at, const std::array<size_t, 4>& steps) {
        cie_triple rest = xyz(at);
        for (size_t k = 0; k < 3; ++k) {
            for (size_t i = 0; i < space.inputs; ++i)
                rest[k] -= model.curves[i][steps[i] * stride] * model.colorants[i][k];
            fits &= std::abs(rest[k]) < tolerance;
        }
    });
    return fits ? std::optional(model) : std::nullopt;
}

std::string xyz_tag(const cie_triple& value) { return icc_bytes("XYZ ").fixed(value).bytes; }

// A power is written as its exponent, with eight fraction bits.
std::string curve_tag(const std::vector<float>& curve) {
    const auto input = [&](size_t k) { return static_cast<float>(k) / static_cast<float>(curve.size() - 1); };
    const size_t middle = curve.size() / 2;
    const float gamma = curve.size() == 2 ? 1 : std::log(curve[middle]) / std::log(input(middle));
    bool is_power = gamma > 0 && gamma < 255;
    for (size_t k = 0; k < curve.size() && is_power; ++k)
        is_power = std::abs(std::pow(input(k), gamma) - curve[k]) < unnoticed / 10;
    icc_bytes tag("curv");
    if (is_power)
        return tag.number(1).number(static_cast<size_t>(std::lround(gamma * 256)), 16).bytes;
    tag.number(curve.size());
    for (const float value : curve)
        tag.unit(value);
    return tag.bytes;
}

void profile_writer::add_curves(const additive_model& model) {
    if (space.inputs == 1) {
        tags.emplace_back("kTRC", curve_tag(model.curves[0]));
        return;
    }
    constexpr std::string_view colorant_tags[] = {"rXYZ", "gXYZ", "bXYZ"}, curve_tags[] = {"rTRC", "gTRC", "bTRC"};
    for (size_t i = 0; i < 3; ++i)
        tags.emplace_back(colorant_tags[i], xyz_tag(model.colorants[i]));
    for (size_t i = 0; i < 3; ++i)
        tags.emplace_back(curve_tags[i], curve_tag(model.curves[i]));
}

// Readers interpolate XYZ linearly, which shows in dark colours: the grid is as fine as some 40 kB allow.
std::string profile_writer::table_tag() const {
    constexpr size_t points_by_inputs[] = {0, 255, 0, 17, 9};
    const size_t points = points_by_inputs[space.inputs];
    icc_bytes tag("mft2");
    const auto identity_tables = [&tag](size_t channels) {
        for (size_t i = 0; i < channels; ++i)
            tag.unit(0).unit(1);
    };
    tag.number(space.inputs, 8).number(3, 8).number(points, 8).zeros(1).fixed(cie_identity).number(2, 16).number(2, 16);
    identity_tables(space.inputs);
    walk(points, [&](const point& at, const auto&) {
        for (const float value : xyz(at))
            tag.unit(value / 2);
    });
    identity_tables(3);
    return tag.bytes;
}

std::string profile_writer::assemble() const {
    icc_bytes directory, data;
    const size_t first_tag = header_size + 4 + 12 * tags.size();
    directory.number(tags.size());
    for (const auto& [signature, bytes] : tags) {
        directory.text(signature).number(first_tag + data.bytes.size()).number(bytes.size());
        data.text(bytes).zeros(-bytes.size() % 4);
    }
    icc_bytes profile;
    profile.number(first_tag + data.bytes.size()).zeros(4).number(0x02100000);
    profile.text("scnr").text(dist_icc_space_signature(space.inputs)).text("XYZ ");
    // The date is a fixed one, so that one job always gives one file.
    profile.number(2000, 16).number(1, 16).number(1, 16).zeros(6);
    profile.text("acsp").zeros(8).text("none").zeros(16).fixed(cie_d50).text("DRUN");
    return profile.zeros(header_size - profile.bytes.size()).text(directory.bytes).text(data.bytes).bytes;
}

std::string profile_writer::write(std::string_view family) {
    const std::string description = "PostScript " + std::string(family) + " CSA Profile";
    constexpr size_t other_scripts = 4 + 4 + 2 + 1 + 67; // no Unicode text, and no ScriptCode text
    tags.emplace_back(
        "desc", icc_bytes("desc").number(description.size() + 1).text(description).zeros(1 + other_scripts).bytes);
    tags.emplace_back(
        "cprt", icc_bytes("text").text("Made from a colour space of the job; no rights reserved.").zeros(1).bytes);
    if (const std::optional<additive_model> model = fit_additive()) {
        add_curves(*model);
    } else {
        // Readers expect these tags of a gray or RGB profile, though the table holds over them.
        if (space.inputs != 4)
            add_curves({{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {{0, 1}, {0, 1}, {0, 1}}});
        tags.emplace_back("A2B0", table_tag());
    }
    tags.emplace_back("wtpt", xyz_tag(space.white));
    if (dot(space.black, space.black) > 0)
        tags.emplace_back("bkpt", xyz_tag(space.black));
    return assemble();
}

} // namespace

std::string dist_icc_write(const cie_space_data& space, std::string_view family) {
    return profile_writer(space).write(family);
}

} // namespace rip
