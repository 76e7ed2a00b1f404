// The pages to render: "1-10,30,100-".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

struct CPageRange {
    std::optional<uint32_t> first, last;
    bool operator==(const CPageRange&) const = default;
};

// Throws std::invalid_argument or std::out_of_range for what is no page number.
std::vector<CPageRange> parsePageRanges(const std::string& text);

// The pages that exist, counted from 1, ascending and each once. Ranges may be given backwards.
std::vector<uint32_t> buildPageList(const std::vector<CPageRange>& ranges, uint32_t pageCount);
