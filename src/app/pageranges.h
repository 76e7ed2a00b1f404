// This is the language of the option "pages", in which "1-10,30,100-" names three ranges.
#pragma once

#include <cstdint>
#include <optional>
#include <ranges>
#include <string>
#include <vector>

// A missing end stands for the first or the last page of the document.
struct CPageRange {
    std::optional<uint32_t> first, last;
    bool operator==(const CPageRange&) const = default;
};

// Throws std::invalid_argument or std::out_of_range when an item is not a page number.
std::vector<CPageRange> parsePageRanges(const std::string& text);

// The page numbers are held as runs, because a small file can have billions of pages.
class CPageList {
public:
    using Run = std::ranges::iota_view<uint64_t, uint64_t>;
    explicit CPageList(std::vector<Run> runs) : m_runs(std::move(runs)) {}

    uint64_t size() const;
    uint32_t last() const { return m_runs.empty() ? 0 : uint32_t(m_runs.back().back()); }
    auto numbers() const {
        return m_runs | std::views::join | std::views::transform([](uint64_t page) { return uint32_t(page); });
    }

private:
    std::vector<Run> m_runs;
};

// Lists the pages of the ranges that exist, counted from 1, in ascending order and each once. A range may be given
// backwards.
CPageList buildPageList(const std::vector<CPageRange>& ranges, uint32_t pageCount);
