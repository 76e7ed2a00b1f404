/*
 * Reads numbers from the command stream while looking only one character ahead, so the character
 * that ends a parameter list stays in the input for the next reader. The parsing itself happens in
 * readNumber. The other functions pair, clamp or truncate its result and pass its empty result on.
 */
#include "drunvexa/pcl5in/hpgl2/scanner.h"

namespace DrunVexa::pcl5::hpgl2 {

namespace {

// Even with a fraction added, a value stays below 2^30, so the cast in readInt can't overflow.
constexpr double largestNumber = (1 << 30) - 1;

bool isDigit(int c) { return c >= '0' && c <= '9'; }
// Plot programs break long lists into lines.
bool isSeparator(int c) { return c == ',' || c == ' ' || c == '\t' || c == '\r' || c == '\n'; }
double clampTo16Bits(double value) { return std::clamp<double>(value, INT16_MIN, INT16_MAX); }

} // namespace

bool CScanner::atEnd() {
    while (isSeparator(m_input.peek()))
        m_input.get();
    const int c = m_input.peek();
    return !isDigit(c) && c != '-' && c != '+' && c != '.';
}

std::optional<double> CScanner::readNumber() {
    if (atEnd())
        return std::nullopt;
    const bool negative = m_input.peek() == '-';
    if (negative || m_input.peek() == '+')
        m_input.get();
    // The sign is already consumed here, so a sign with no number behind it is lost from the
    // input.
    if (!isDigit(m_input.peek()) && m_input.peek() != '.')
        return std::nullopt;
    double value = 0;
    while (isDigit(m_input.peek()))
        value = std::min(value * 10 + (m_input.get() - '0'), largestNumber);
    if (m_input.peek() == '.') {
        // Digits after the fifteenth are consumed but don't count, which keeps the fraction within
        // a double's exact integers.
        constexpr double finestDivisor = 1e15;
        double fraction = 0, divisor = 1;
        for (m_input.get(); isDigit(m_input.peek()); m_input.get()) {
            if (divisor < finestDivisor) {
                fraction = fraction * 10 + (m_input.peek() - '0');
                divisor *= 10;
            }
        }
        // For "-1.25", the fraction is 25 and the divisor 100, which gives 1.25 before the sign is
        // applied.
        value += fraction / divisor;
    }
    return negative ? -value : value;
}

std::optional<int32_t> CScanner::readInt() {
    const std::optional<double> value = readNumber();
    return value ? std::optional(int32_t(*value)) : std::nullopt;
}

std::optional<double> CScanner::readReal16() {
    const std::optional<double> value = readNumber();
    return value ? std::optional(clampTo16Bits(*value)) : std::nullopt;
}

std::optional<int32_t> CScanner::readInt16() {
    const std::optional<double> value = readReal16();
    // Clamping comes before truncation towards zero: 40000 gives 32767, and -2.7 gives -2.
    return value ? std::optional(int32_t(*value)) : std::nullopt;
}

std::optional<Point> CScanner::readPoint() {
    const std::optional<double> x = readNumber();
    // An x without a y is consumed and dropped.
    const std::optional<double> y = x ? readNumber() : std::nullopt;
    return y ? std::optional(Point{*x, *y}) : std::nullopt;
}

std::optional<Point> CScanner::readPoint16() {
    const std::optional<Point> point = readPoint();
    return point ? std::optional(Point{clampTo16Bits(point->x), clampTo16Bits(point->y)}) : std::nullopt;
}

} // namespace DrunVexa::pcl5::hpgl2
