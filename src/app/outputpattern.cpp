/*
 * Splits an output pattern once into the text before the page number, the text after it and the
 * padding, so that getFileName only joins them. With "page%03u.png", page 7 becomes "page007.png".
 */
#include "app/outputpattern.h"

#include <cctype>
#include <stdexcept>

COutputPattern::COutputPattern(const std::string& pattern) {
    // The longest number has ten digits; a wider field only serves to fill the disk's name limit.
    constexpr uint32_t widest = 99;
    for (size_t i = 0; i < pattern.size(); ++i) {
        std::string& text = m_hasNumber ? m_after : m_before;
        if (pattern[i] != '%') {
            text += pattern[i];
            continue;
        }
        // After the last character this reads the string's terminating null, so a single % at the
        // end reaches the error below.
        if (pattern[i + 1] == '%') {
            text += pattern[++i];
            continue;
        }
        const size_t start = i++;
        bool zeros = false;
        uint32_t width = 0;
        for (; pattern[i] == '0'; ++i)
            zeros = true;
        // Stopping once the width exceeds 99 keeps it from overflowing: %100u is read up to 100
        // and then refused.
        for (; std::isdigit(uint8_t(pattern[i])) && width <= widest; ++i)
            width = width * 10 + uint32_t(pattern[i] - '0');
        if (pattern[i] != 'u' || width > widest)
            throw std::invalid_argument("Unsupported conversion \"" + pattern.substr(start, i + 1 - start) +
                                        "\" in output pattern " + pattern +
                                        " (one %u stands for the page number, and %% for a percent sign)");
        if (m_hasNumber)
            throw std::invalid_argument("More than one page number in output pattern " + pattern);
        m_hasNumber = true;
        m_zeros = zeros;
        m_width = width;
    }
}

std::string COutputPattern::getFileName(uint32_t page) const {
    if (!m_hasNumber)
        return m_before;
    std::string number = std::to_string(page);
    // The test keeps the unsigned difference from wrapping. Longer numbers are never cut.
    if (number.size() < m_width)
        number.insert(0, m_width - number.size(), m_zeros ? '0' : ' ');
    return m_before + number + m_after;
}
