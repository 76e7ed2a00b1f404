/*
 * Computes the weights of a multiple-master font's masters from user coordinates, and estimates
 * the coordinates from weights. The forward path goes from user to normalised coordinates and then
 * to weights. For a CFF font, design_normalise must run before design_convert, because the second
 * reads what the first left in the shared vectors. The font's own subroutine, if it has one, runs
 * after the built-in formula has filled in its result.
 */
#include "rip/fonts/cff/masters.h"

#include "rip/fonts/cff/type2.h"

#include <algorithm>
#include <cmath>

namespace rip {

namespace {

// Reads the line through the pairs from their element `from` to the other one. Beyond its ends it is level.
float along_axis(std::span<const float> pairs, size_t from, float value) {
    // `from` must be 0 or 1: 0 looks up user coordinates, 1 normalised ones.
    const size_t to = 1 - from;
    // With the pairs (0, 0) and (100, 1), the value 25 stops at the second pair and gives 0 + 1 *
    // 25 / 100 = 0.25.
    size_t at = 0;
    while (at + 2 < pairs.size() && value > pairs[at + from])
        at += 2;
    if (at == 0 || value >= pairs[at + from])
        return pairs[at + to];
    const float* low = &pairs[at - 2];
    return low[to] + (pairs[at + to] - low[to]) * (value - low[from]) / (pairs[at + from] - low[from]);
}

bool has_subroutine(const cff_record& font, int32_t number) {
    return number >= 0 && number != 0xffff && static_cast<uint32_t>(number) < font.priv.subrs.count;
}

bool run_subroutine(const cff_record& font, const cff_index& global_subrs, int32_t number, design_vectors& vectors) {
    return t2_machine().run_design_program(font.priv.subrs[static_cast<uint32_t>(number)], font.priv, global_subrs,
                                           vectors);
}

} // namespace

std::span<const float> design_next_axis(std::span<const float>& map) {
    static constexpr float usual[] = {0, 0, 100, 1};
    size_t length = 0;
    // An axis ends at the first pair whose normalised value reaches 1, and `map` moves on past it,
    // so axes must be asked for in order.
    while (length + 2 <= map.size() && (length == 0 || map[length - 1] < 1))
        length += 2;
    const std::span<const float> pairs = map.first(length);
    map = map.subspan(length);
    return pairs.empty() ? usual : pairs;
}

std::vector<float> design_normalised(std::span<const float> user, std::span<const float> map) {
    std::vector<float> normalised;
    for (float coordinate : user)
        normalised.push_back(along_axis(design_next_axis(map), 0, coordinate));
    return normalised;
}

std::vector<float> design_weights(std::span<const float> normalised, size_t masters) {
    std::vector<float> weights(masters, 1);
    // Bit `axis` of a master's number tells which end of that axis it lies at. Coordinates 0.25
    // and 0.5 give the weights 0.375, 0.125, 0.375 and 0.125.
    for (size_t master = 0; master < masters; ++master)
        for (size_t axis = 0; axis < normalised.size(); ++axis)
            weights[master] *= axis < 32 && master >> axis & 1 ? normalised[axis] : 1 - normalised[axis];
    return weights;
}

std::vector<float> design_of_weights(std::span<const float> weights, size_t axes, std::span<const float> map) {
    std::vector<float> user;
    for (size_t axis = 0; axis < std::min<size_t>(axes, 16) && size_t{1} << axis < weights.size(); ++axis) {
        // Master 0 and this one differ in one axis only, so the other factors cancel: 0.125 /
        // (0.125 + 0.375) = 0.25.
        const float far = weights[size_t{1} << axis], sum = far + weights[0];
        const float coordinate = along_axis(design_next_axis(map), 1, sum == 0 ? 0 : far / sum);
        user.push_back(coordinate > 100 ? std::round(coordinate * 100) / 100 : coordinate);
    }
    // Axes that the weights don't reach get the coordinate 0.
    user.resize(axes);
    return user;
}

bool design_normalise(const cff_record& font, const cff_index& global_subrs, design_vectors& vectors) {
    vectors.normalised = design_normalised(vectors.user, font.design_map);
    return !has_subroutine(font, font.priv.ndv) || run_subroutine(font, global_subrs, font.priv.ndv, vectors);
}

bool design_convert(const cff_record& font, const cff_index& global_subrs, design_vectors& vectors) {
    vectors.weights = design_weights(vectors.normalised, font.weights.size());
    return !has_subroutine(font, font.priv.cdv) || run_subroutine(font, global_subrs, font.priv.cdv, vectors);
}

} // namespace rip
