/*
 * Turns a list such as "1-10,30,100-" into ascending runs of pages that don't overlap.
 * parsePageRanges keeps each range as it was written, with an empty optional for an open end,
 * because the page count isn't needed until buildPageList sorts and clips them.
 */
#include "app/pageranges.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <stdexcept>

namespace {

std::string describeBadNumber(const std::string& text) {
    return ": \"" + text + "\" is no page number. The option pages takes a list such as 1-10,30,100-";
}

// What follows the digits doesn't matter.
uint32_t parsePageNumber(const std::string& text) {
    char* end;
    // A number too large for long long comes back as its limit, so the range test below catches
    // that too.
    const long long number = std::strtoll(text.c_str(), &end, 10);
    if (end == text.c_str())
        throw std::invalid_argument("invalid stoi argument" + describeBadNumber(text));
    if (number < INT_MIN || number > INT_MAX)
        throw std::out_of_range("stoi argument out of range" + describeBadNumber(text));
    return uint32_t(number);
}

std::optional<uint32_t> parseOptionalNumber(const std::string& text) {
    if (text.empty())
        return std::nullopt;
    return parsePageNumber(text);
}

std::string trim(const std::string& text) {
    const size_t start = text.find_first_not_of(" \t");
    if (start == std::string::npos)
        return {};
    return text.substr(start, text.find_last_not_of(" \t") + 1 - start);
}

} // namespace

std::vector<CPageRange> parsePageRanges(const std::string& text) {
    std::vector<CPageRange> ranges;
    for (size_t start = 0; start < text.size();) {
        // Without another comma the item reaches to the end of the text, and start then passes the
        // size and ends the loop. An empty item between two commas throws, but a comma at the very
        // end is accepted.
        const size_t comma = std::min(text.find(',', start), text.size());
        const std::string item = trim(text.substr(start, comma - start));
        const size_t dash = item.find('-');
        if (dash == std::string::npos) {
            const uint32_t page = parsePageNumber(item);
            ranges.push_back({page, page});
        } else {
            ranges.push_back({parseOptionalNumber(item.substr(0, dash)), parseOptionalNumber(item.substr(dash + 1))});
        }
        start = comma + 1;
    }
    return ranges;
}

uint64_t CPageList::size() const {
    uint64_t count = 0;
    for (const Run& run : m_runs)
        count += *run.end() - *run.begin();
    return count;
}

CPageList buildPageList(const std::vector<CPageRange>& ranges, uint32_t pageCount) {
    std::vector<std::pair<uint32_t, uint32_t>> ordered;
    // Open ends become 1 and the largest number, and a range written backwards, such as 10-5, is
    // turned round.
    for (const CPageRange& range : ranges)
        ordered.push_back(std::minmax({range.first.value_or(1), range.last.value_or(UINT32_MAX)}));
    std::ranges::sort(ordered);
    std::vector<CPageList::Run> runs;
    uint64_t next = 1; // the first page that isn't listed yet
    for (const auto& [first, last] : ordered) {
        // With 6 pages, 1-5 and 3-8 give the runs 1 to 5 and 6 to 6. The 64 bits keep the added 1
        // from wrapping, and a range that is already covered or lies past the last page comes out
        // empty and is dropped.
        const uint64_t begin = std::max<uint64_t>(first, next), end = uint64_t(std::min(last, pageCount)) + 1;
        if (begin < end) {
            runs.emplace_back(begin, end);
            next = end;
        }
    }
    return CPageList(std::move(runs));
}
