/*
 * Tracks which squares of a 64 by 64 grid the marks reach, and carries rows and squares from the
 * marks to the groups and soft masks they need. Boxes become bits in page_squares, are gathered
 * for a mask in packed_squares, and can be turned back into a region. recorded_groups depends on
 * requests and marks arriving in recording order. A mark is charged to the innermost open group,
 * and an ending group hands its total outward or, as a soft mask, starts to collect from the marks
 * seen through it.
 */
#include "rip/displaylist/groups.h"

#include "rip/graphics/regionbuilder.h"

#include <utility>

namespace rip {

void page_squares::add(const pixel_box& page, const pixel_box& marks) {
    if (marks.x0 >= marks.x1)
        return;
    const int32_t side = side_of(page);
    // The difference is taken in 64 bits, since the ends of a box such as dl_all_pixels would
    // overflow 32.
    const auto square = [side](int32_t v, int32_t origin) {
        return static_cast<size_t>(std::clamp<int64_t>((int64_t{v} - origin) / side, 0, along_side - 1));
    };
    // Bits from the first column up, cut by the bits down from the last. If the page starts at 0
    // and its longer side is 1000, a square is 16 wide, and marks from 100 to 200 set bits 6 to
    // 12.
    const uint64_t columns =
        ~uint64_t{0} << square(marks.x0, page.x0) & ~uint64_t{0} >> (along_side - 1 - square(marks.x1 - 1, page.x0));
    for (size_t row = square(marks.y0, page.y0), end = square(marks.y1 - 1, page.y0); row <= end; ++row)
        rows[row] |= columns;
}

void page_squares::join(const page_squares& others) {
    for (size_t i = 0; i < rows.size(); ++i)
        rows[i] |= others.rows[i];
}

region* page_squares::pixels(rip_context* ctx, const pixel_box& page, const pixel_box& within) const {
    region_scratch* const scratch = region_scratch_begin(ctx, along_side + 1, along_side * (along_side + 2));
    if (!scratch)
        return nullptr;
    const int32_t side = side_of(page);
    region_builder builder(ctx, *scratch);
    for (int32_t row = 0; row < along_side; ++row) {
        // The first and last rows also stand for what lies off the page, so one starts at the top
        // of the box and the other is kept even if the box begins below it.
        const int32_t y0 = row ? page.y0 + row * side : within.y0, y1 = page.y0 + (row + 1) * side;
        if (y0 >= within.y1 || (y1 <= within.y0 && row + 1 < along_side))
            continue;
        int32_t* const start = builder.next_xs();
        int32_t* next = start;
        // Dropping an end flips the parity just as adding one does, so the count still tells
        // whether a span is open. With squares of 16 and a box from 40 to 100, column 1 turns at
        // 16 and 32, which both clamp to 40 and vanish.
        const auto turn = [&](int32_t x) {
            x = std::clamp(x, within.x0, within.x1);
            if (next > start && next[-1] == x)
                --next; // What lies between two equal ends is empty.
            else
                *next++ = x;
        };
        for (int32_t column = 0; column < along_side; ++column)
            if ((rows[static_cast<size_t>(row)] >> column & 1) != static_cast<uint64_t>((next - start) % 2))
                turn(column ? page.x0 + column * side : within.x0);
        if ((next - start) % 2)
            turn(within.x1);
        // Rows without ends are passed on too, as add_row is told where a row starts but not where
        // it stops.
        builder.add_row(std::max(y0, within.y0), next);
    }
    return builder.finish(within.y1, fill_rule::any);
}

void packed_squares::join(const page_squares& others) {
    const auto is_used = [](uint64_t row) { return row != 0; };
    const auto begin = others.rows.begin(), end = others.rows.end();
    const auto from = static_cast<size_t>(std::find_if(begin, end, is_used) - begin);
    const auto to = static_cast<size_t>(std::find_if(others.rows.rbegin(), others.rows.rend(), is_used).base() - begin);
    // If no row is used, from is 64 and to is 0.
    if (from >= to)
        return;
    if (rows.empty())
        first = from;
    // With rows 10 to 12 held and 8 to 14 joined, two zero rows go in front, first becomes 8, and
    // the resize makes seven rows.
    if (from < first)
        rows.insert(rows.begin(), std::exchange(first, from) - from, 0);
    rows.resize(std::max(rows.size(), to - first));
    for (size_t i = from; i < to; ++i)
        rows[i - first] |= others.rows[i];
}

page_squares packed_squares::unpacked() const {
    page_squares squares;
    std::ranges::copy(rows, squares.rows.begin() + first);
    return squares;
}

void recorded_groups::need_mask(int32_t id, dl_rows rows, const page_squares& squares) {
    const auto mask = id ? masks.find(id) : masks.end();
    if (mask == masks.end())
        return;
    views.at(mask->second).end = next_number();
    // It may have been made in a group that has ended, and that a strip would skip together with it.
    for (uint32_t i = mask->second; i != no_group && !groups[i].is_open; i = groups[i].outer) {
        // The walk stops at an open group, which gets its rows from add_mark and from groups that
        // end in it.
        groups[i].needed.join(rows);
        if (groups[i].is_mask)
            if (auto& seen = views.at(i).squares)
                seen->join(squares);
    }
}

void recorded_groups::add_mark(const pixel_box& reached) {
    const dl_rows rows{reached.y0, reached.y1};
    if (!open.empty()) {
        groups[open.back().number].needed.join(rows);
        open.back().reached.add(page, reached);
    }
    if (params.soft_mask) {
        page_squares squares;
        squares.add(page, reached);
        need_mask(params.soft_mask, rows, squares);
    }
}

void recorded_groups::follow(const control_request& request) {
    if (const auto* given = request.as<control::transparency_params>()) {
        params = *given;
    } else if (const auto* begun = request.as<control::group_begin>()) {
        // The first one may be the page's own, by which the devices know the others.
        const bool is_first = open.empty();
        const uint32_t number = next_number();
        groups.push_back({is_first ? dl_all_rows : dl_no_rows, is_first ? no_group : open.back().number});
        // This must come before params are made plain, as the end of the group brings them back.
        open.push_back({number, (begun->flags & tr_group_softmask) != 0, params});
        in_force = params = tr_made_plain(params);
    } else if (const auto* mask = request.as<control::group_end>(); mask && !open.empty()) {
        const open_group ended = open.back();
        open.pop_back();
        dl_rows& needed = groups[ended.number].needed;
        groups[ended.number].is_open = false;
        params = ended.outside;
        in_force.reset();
        if (ended.is_mask) { // Nothing is seen through it yet.
            masks[*mask] = ended.number;
            groups[ended.number].is_mask = true;
            mask_view& view = views[ended.number];
            if (!open.empty()) {
                // The rows so far are those of the mask's own content. From now on need_mask adds
                // those of the marks behind it.
                needed = dl_no_rows;
                view.squares.emplace();
            }
        } else {
            if (!open.empty()) {
                groups[open.back().number].needed.join(needed);
                open.back().reached.join(ended.reached);
            }
            // With the outer params back, the finished group counts as one mark behind their soft
            // mask.
            need_mask(params.soft_mask, needed, ended.reached);
        }
    } else if (const auto* step = request.as<control::softmasked_image>()) {
        if (*step == tr_image_step::mask)
            of_image = std::exchange(params, {});
        else if (of_image)
            params = *std::exchange(of_image, {});
        // After either step missing_params has nothing to report until the params change again.
        in_force = params;
    }
}

} // namespace rip
