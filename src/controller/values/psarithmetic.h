// What calculator programs compute, and how much of it: shared by their interpreter and their compiled form, which must
// agree to the last bit.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <numbers>

namespace DIZ::psarithmetic {

// Programs that copy copies could fill any memory, for each pixel anew. The standard promises room for 100.
constexpr size_t largestStack = 1000;

// There are no loops, so a program runs each of its elements once at most. Only procedures that are copied on the stack
// run again, and one that runs a copy of itself would never end.
constexpr size_t mostRunsOfElement = 10;

inline int32_t wrap(int64_t value) { return int32_t(uint32_t(value)); }
inline int32_t clampToInteger(double value) {
    return std::isnan(value) ? 0 : int32_t(std::clamp<double>(std::trunc(value), INT32_MIN, INT32_MAX));
}
inline bool isWhole(double value) { return value == std::floor(value) && std::fabs(value) <= INT32_MAX; }

inline int32_t shift(int32_t value, int32_t places) {
    const auto bits = uint32_t(value);
    if (places >= 32 || places <= -32)
        return 0;
    return int32_t(places > 0 ? bits << places : bits >> -places);
}

inline float angle(double degrees) { return float(degrees / 360 * std::numbers::pi * 2); }
inline float arcTangent(float y, float x) {
    const float degrees = std::atan2(y, x) * 57.29578f;
    return degrees < 0 ? degrees + 360 : degrees;
}
inline float naturalLogarithm(float value) { return std::log(value) / std::log(2.7182817f); }
inline float commonLogarithm(float value) { return std::log(value) / std::log(10.0f); }

} // namespace DIZ::psarithmetic
