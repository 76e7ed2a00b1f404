// A cache key holds, as bytes, what something was made of. The result is kept under it for one page.
#pragma once

#include "controller/values/geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <string>

namespace DIZ::domadapter {

// Whoever adds an address must keep its object alive for as long as the key.
struct CCacheKey {
    std::string bytes;

    template<class T> void add(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
    }

    // Adds a matrix, coarsely rounded: marks that share a pattern or a mask reach its place through matrices of their
    // own, each with its own rounding errors.
    void addPlace(const Matrix& toDevice) {
        constexpr int significantBits = 16;
        constexpr double stepsPerPixel = 16;
        int exponent = 0;
        std::frexp(std::max({std::abs(toDevice.a), std::abs(toDevice.b), std::abs(toDevice.c), std::abs(toDevice.d)}) *
                       std::sqrt(2.0),
                   &exponent);
        add(exponent);
        for (const double coefficient : {toDevice.a, toDevice.b, toDevice.c, toDevice.d})
            add(std::llround(std::ldexp(coefficient, significantBits - exponent)));
        add(std::llround(toDevice.e * stepsPerPixel));
        add(std::llround(toDevice.f * stepsPerPixel));
    }
};

} // namespace DIZ::domadapter
