// Follows, while a list is recorded, the groups that are open and how its marks are composited.
//
// A strip of the page needs only the groups that have marks in it, and the soft masks through which such marks are
// seen. The others are skipped with all that they hold.
#pragma once

#include "rip/graphics/control.h"
#include "rip/graphics/transparency.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <optional>
#include <unordered_map>
#include <vector>

namespace rip {

struct dl_rows {
    int32_t y0, y1;

    bool meet(int64_t low, int64_t high) const { return y1 > low && y0 < high; }
    void join(dl_rows other) { *this = {std::min(y0, other.y0), std::max(y1, other.y1)}; }
};
inline constexpr dl_rows dl_all_rows{std::numeric_limits<int32_t>::min(), std::numeric_limits<int32_t>::max()};
inline constexpr dl_rows dl_no_rows{std::numeric_limits<int32_t>::max(), std::numeric_limits<int32_t>::min()};

class recorded_groups {
public:
    void follow(const control_request& request); // after it was recorded
    void add_mark(dl_rows reached);              // A mark is recorded, which reaches these rows.

    // Returns the parameters that the next mark needs, unless they are in force.
    const tr_params* missing_params() const { return in_force == params ? nullptr : &params; }
    void put_params() { in_force = params; }

    // Groups are numbered in the order in which they begin.
    uint32_t next_number() const { return static_cast<uint32_t>(groups.size()); }
    // Returns the number of the group that the request begins or ends.
    uint32_t number_of(const control_request& request) const {
        return request.code == control::group_end && !open.empty() ? open.back().number : next_number();
    }
    dl_rows rows_that_need(uint32_t number) const { return groups[number].needed; }
    // Tells whether no mark is seen through this soft mask once the group `next` begins.
    bool is_mask_over(uint32_t number, uint32_t next) const { return groups[number].seen_through_until <= next; }

private:
    static constexpr uint32_t no_group = std::numeric_limits<uint32_t>::max();
    struct group {
        dl_rows needed;
        uint32_t outer; // the group around it
        bool is_open;
        // For a soft mask: the last mark that is seen through it lies before the group of this number.
        uint32_t seen_through_until = 0;
    };
    struct open_group {
        uint32_t number;
        bool is_mask;
        tr_params outside; // The finished group is painted with these.
    };
    void need_mask(int32_t id, dl_rows rows);

    std::vector<group> groups;
    std::vector<open_group> open;
    std::unordered_map<int32_t, uint32_t> masks;     // These groups have become soft masks.
    tr_params params;                                // of the next mark
    std::optional<tr_params> in_force = tr_params{}; // It is empty after a group, which strips may have skipped.
    std::optional<tr_params> of_image;               // While the soft mask of an image is drawn, these wait.
};

} // namespace rip
