// What every file of the PCL5 interpreter needs: its units, its error and the SDK's most used names.
#pragma once

#include "controller/edlerror.h"
#include "controller/values/geometry.h"
#include "controller/ircobject.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace DrunVexa::pcl5 {

using DIZ::CEDLString;
using DIZ::Matrix;
using DIZ::Point;
using DIZ::Rect;
using DIZ::shared_ptr;

using Bytes = std::vector<uint8_t>;
using ByteSpan = std::span<const uint8_t>;

// The interpreter measures in internal units of 1/7200 inch, with y running down the page.
inline constexpr int32_t unitsPerInch = 7200;
inline constexpr int32_t unitsPerPoint = 100;
inline constexpr int32_t unitsPerDecipoint = 10;

// Device space has the pixels of a printer of this many dots per inch, from the top left corner of the portrait sheet.
inline constexpr int32_t deviceResolution = 600;

// Most commands accept no larger magnitude than this.
inline constexpr int32_t maxValue = 32767;

// Ends the job, where it can't go on. The interpreter adds the position in the stream. The error of a command
// that only makes no sense goes to pcl5_refuse.
[[noreturn]] inline void pcl5_fail(std::string_view text, DIZ::ErrorSite site = DIZ::errPCL5) {
    DIZ::throwError(site, text, 0);
}

// Returns nothing unless the whole text is a decimal number.
std::optional<int32_t> parseInteger(std::string_view text);

inline Matrix translation(double x, double y) { return {1, 0, 0, 1, x, y}; }

// Returns the identity for a matrix that has no inverse.
inline Matrix inverse(const Matrix& matrix) {
    Matrix result;
    DIZ::invertMatrix(matrix, result);
    return result;
}

// Returns a rotation that is counterclockwise as seen on the page.
inline Matrix quarterTurns(int32_t turns) {
    constexpr Matrix matrices[] = {{1, 0, 0, 1}, {0, -1, 1, 0}, {-1, 0, 0, -1}, {0, 1, -1, 0}};
    return matrices[turns & 3];
}

} // namespace DrunVexa::pcl5
