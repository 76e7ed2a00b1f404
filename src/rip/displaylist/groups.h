// Follows, while a list is recorded, the groups that are open and how its marks are composited.
//
// A strip of the page needs only the groups that have marks in it, and the soft masks through which such marks are
// seen. The others are skipped with all that they hold. What a soft mask holds is drawn only in the squares of the page
// in which marks are seen through it: masks often cover a whole page that has few marks behind them.
#pragma once

#include "rip/graphics/control.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/region.h"
#include "rip/graphics/transparency.h"

#include <algorithm>
#include <array>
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

inline constexpr pixel_box dl_all_pixels{dl_all_rows.y0, dl_all_rows.y1, dl_all_rows.y0, dl_all_rows.y1};

// The squares of a page that marks reach. There are as many along the longer side of any page. What lies beyond the
// page counts for the squares at its edge.
class page_squares {
public:
    void add(const pixel_box& page, const pixel_box& marks);
    void join(const page_squares& others);
    // Returns the pixels of the squares within the box, which isn't empty. Null tells that memory is short.
    region* pixels(rip_context* ctx, const pixel_box& page, const pixel_box& within) const;

private:
    friend class packed_squares;
    static constexpr int32_t along_side = 64;
    static int32_t side_of(const pixel_box& page) {
        return std::max(page.x1 - page.x0, page.y1 - page.y0) / along_side + 1;
    }
    std::array<uint64_t, along_side> rows{}; // with a bit for each square
};

// The same squares without the empty rows above and below them. A page may have tens of thousands of soft masks, most
// of them for small marks.
class packed_squares {
public:
    void join(const page_squares& others);
    page_squares unpacked() const;

private:
    size_t first = 0;
    std::vector<uint64_t> rows;
};

class recorded_groups {
public:
    pixel_box page{}; // It is set before the first group.

    void follow(const control_request& request); // after it was recorded
    void add_mark(const pixel_box& reached);     // A mark is recorded, which reaches these pixels.
    void end_recording() { open = {}; }          // No further request or mark follows.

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
    // Returns where marks are seen through a soft mask, and nothing for other groups.
    std::optional<page_squares> squares_that_need(uint32_t number) const {
        const std::optional<packed_squares> none;
        const auto& squares = groups[number].is_mask ? views.at(number).squares : none;
        return squares ? std::optional(squares->unpacked()) : std::nullopt;
    }
    // Tells whether no mark is seen through this soft mask once the group `next` begins.
    bool is_mask_over(uint32_t number, uint32_t next) const {
        return !groups[number].is_mask || views.at(number).end <= next;
    }

private:
    static constexpr uint32_t no_group = std::numeric_limits<uint32_t>::max();
    struct group { // A page may have millions.
        dl_rows needed;
        uint32_t outer; // the group around it
        bool is_open = true;
        bool is_mask = false; // It has become a soft mask.
    };
    struct mask_view {
        uint32_t end = 0;                        // The last mark behind the mask lies before the group of this number.
        std::optional<packed_squares> squares{}; // These have such marks. A mask outside all groups has none.
    };
    struct open_group {
        uint32_t number;
        bool is_mask;
        tr_params outside; // The finished group is painted with these.
        page_squares reached{};
    };
    void need_mask(int32_t id, dl_rows rows, const page_squares& squares);

    std::vector<group> groups;
    std::unordered_map<uint32_t, mask_view> views; // of the soft masks, by the numbers of their groups
    std::vector<open_group> open;
    std::unordered_map<int32_t, uint32_t> masks;     // These groups have become soft masks.
    tr_params params;                                // of the next mark
    std::optional<tr_params> in_force = tr_params{}; // It is empty after a group, which strips may have skipped.
    std::optional<tr_params> of_image;               // While the soft mask of an image is drawn, these wait.
};

} // namespace rip
