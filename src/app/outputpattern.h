// The name of each page's image: one %u, with zeros and a width as printf takes them, stands for the page number.
#pragma once

#include <cstdint>
#include <string>

class COutputPattern {
public:
    COutputPattern() = default;
    // Throws std::invalid_argument when the pattern holds anything else that looks like a conversion. %% is a plain %.
    explicit COutputPattern(const std::string& pattern);

    bool hasPageNumber() const { return m_hasNumber; }
    std::string getFileName(uint32_t page) const;

private:
    std::string m_before, m_after;
    bool m_hasNumber = false;
    bool m_zeros = false;
    uint32_t m_width = 0;
};
