// An output pattern names the image of each page. One %u stands for the page number; it may have zeros and a width, as
// in printf.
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
