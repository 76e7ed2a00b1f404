#include "common/font/cffcalls.h"

#include "common/font/cfffont.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace DIZ {

namespace {

// A font of 65535 elaborate glyphs needs fewer. Subroutines that call each other many times could need any number.
constexpr size_t mostInstructions = 50'000'000;
constexpr size_t mostOperands = 513;
constexpr int deepestCall = 10;

// Arithmetic takes numbers from the stack and leaves others there.
struct Arithmetic {
    uint8_t code, taken, left;
};
constexpr Arithmetic arithmetic[] = {{3, 2, 1},  {4, 2, 1},  {5, 1, 1},  {9, 1, 1},  {10, 2, 1}, {11, 2, 1},
                                     {12, 2, 1}, {14, 1, 1}, {15, 2, 1}, {18, 1, 0}, {20, 2, 0}, {21, 1, 1},
                                     {22, 4, 1}, {23, 0, 1}, {24, 2, 1}, {26, 1, 1}, {27, 1, 2}, {28, 2, 2}};
constexpr uint8_t indexOperator = 29, rollOperator = 30; // These move numbers from anywhere on the stack.

} // namespace

// Follows the program of one glyph as far as its calls need it. They take their number from the stack, where another
// subroutine may have left it, and the length of a hint mask depends on the stems that were declared before it.
class CCFFCalls::Runner {
public:
    Runner(CCFFCalls& calls, const CCFFFont& font, uint32_t fd) : m_calls(calls), m_font(font), m_fd(fd) {}

    enum class End { returned, glyphEnded, unclear };

    End run(const CEDLString& program, int depth) {
        enum : uint8_t {
            hstem = 1,
            vstem = 3,
            callsubr = 10,
            return_ = 11,
            escape = 12,
            endchar = 14,
            hstemhm = 18,
            hintmask = 19,
            cntrmask = 20,
            vstemhm = 23,
            shortInteger = 28,
            callgsubr = 29,
            firstNumber = 32,
            firstPositivePair = 247,
            firstNegativePair = 251,
            fixedPoint = 255
        };
        const auto byteAt = [&](size_t i) { return i < program.size() ? uint8_t(program[i]) : uint8_t(0); };
        for (size_t i = 0; i < program.size();) {
            if (m_calls.m_budget == 0 || m_stack.size() > mostOperands)
                return End::unclear;
            --m_calls.m_budget;
            const uint8_t code = byteAt(i++);
            if (code == shortInteger) {
                m_stack.push_back(int16_t(byteAt(i) << 8 | byteAt(i + 1)));
                i += 2;
            } else if (code == fixedPoint) {
                m_stack.push_back(int16_t(byteAt(i) << 8 | byteAt(i + 1)) +
                                  (byteAt(i + 2) << 8 | byteAt(i + 3)) / 65536.0);
                i += 4;
            } else if (code >= firstNegativePair) {
                m_stack.push_back(-(code - firstNegativePair) * 256 - byteAt(i++) - 108);
            } else if (code >= firstPositivePair) {
                m_stack.push_back((code - firstPositivePair) * 256 + byteAt(i++) + 108);
            } else if (code >= firstNumber) {
                m_stack.push_back(code - 139);
            } else if (code == callsubr || code == callgsubr) {
                if (const End end = call(code == callgsubr, depth); end != End::returned)
                    return end;
            } else if (code == return_) {
                return End::returned;
            } else if (code == endchar) {
                return End::glyphEnded;
            } else if (code == escape) {
                if (!calculate(byteAt(i++)))
                    return End::unclear;
            } else {
                const bool isMask = code == hintmask || code == cntrmask;
                if (isMask || code == hstem || code == vstem || code == hstemhm || code == vstemhm)
                    m_stems += m_stack.size() / 2;
                if (isMask)
                    i += (m_stems + 7) / 8;
                m_stack.clear();
            }
        }
        return End::returned;
    }

private:
    End call(bool isGlobal, int depth) {
        const uint32_t count = isGlobal ? m_font.getNumGlobalSubrs() : m_font.getNumLocalSubrs(m_fd);
        if (m_stack.empty() || !std::isfinite(m_stack.back()) || depth >= deepestCall)
            return End::unclear;
        const int place = int(m_stack.back()) + getSubrBias(count);
        m_stack.pop_back();
        if (place < 0 || uint32_t(place) >= count)
            return End::unclear;
        const auto index = uint32_t(place);
        (isGlobal ? m_calls.m_global : m_calls.m_local[m_fd])[index] = true;
        return run(isGlobal ? m_font.getGlobalSubr(index) : m_font.getLocalSubr(index, m_fd), depth + 1);
    }

    // Only the number of operands is followed. A call of a calculated number is unclear.
    bool calculate(uint8_t code) {
        if (code == indexOperator || code == rollOperator)
            return false;
        const auto found = std::ranges::find(arithmetic, code, &Arithmetic::code);
        if (found == std::end(arithmetic)) {
            m_stack.clear(); // A flex has drawn its curves.
            return true;
        }
        if (m_stack.size() < found->taken)
            return false;
        m_stack.resize(m_stack.size() - found->taken);
        m_stack.resize(m_stack.size() + found->left, std::numeric_limits<double>::quiet_NaN());
        return true;
    }

    CCFFCalls& m_calls;
    const CCFFFont& m_font;
    const uint32_t m_fd;
    std::vector<double> m_stack;
    size_t m_stems = 0;
};

CCFFCalls::CCFFCalls(const CCFFFont& font) : m_global(font.getNumGlobalSubrs()), m_budget(mostInstructions) {
    for (uint32_t fd = 0; fd < std::max(font.getNumFDs(), 1u); ++fd)
        m_local.emplace_back(font.getNumLocalSubrs(fd));
    // Glyphs may be programmed as in a Type 1 font instead.
    if (const CCFFFont::Numbers* type = font.find(eCFFCharstringType); type && *type != CCFFFont::Numbers{2})
        takeAll();
}

void CCFFCalls::addGlyph(const CCFFFont& font, const CEDLString& charString, uint32_t fd) {
    if (m_budget && (Runner(*this, font, fd).run(charString, 0) == Runner::End::unclear || !m_budget))
        takeAll();
}

void CCFFCalls::takeAll() {
    m_budget = 0;
    m_global.assign(m_global.size(), true);
    for (std::vector<bool>& subrs : m_local)
        subrs.assign(subrs.size(), true);
}

} // namespace DIZ
