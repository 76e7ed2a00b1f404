// The pages to render: "1-10,30,100-".
#pragma once

#include <cstdint>
#include <optional>
#include <ranges>
#include <string>
#include <vector>

struct CPageRange {
    std::optional<uint32_t> first, last;
    bool operator==(const CPageRange&) const = default;
};

// Throws std::invalid_argument or std::out_of_range for what is no page number.
std::vector<CPageRange> parsePageRanges(const std::string& text);

// Page numbers, held as runs: a small file can have billions of pages.
class CPageList {
public:
    using Run = std::ranges::iota_view<uint64_t, uint64_t>;
    explicit CPageList(std::vector<Run> runs) : m_runs(std::move(runs)) {}

    uint64_t size() const;
    auto numbers() const {
        return m_runs | std::views::join | std::views::transform([](uint64_t page) { return uint32_t(page); });
    }

private:
    std::vector<Run> m_runs;
};

// The pages that exist, counted from 1, ascending and each once. Ranges may be given backwards.
CPageList buildPageList(const std::vector<CPageRange>& ranges, uint32_t pageCount);
