/*
 * Works out which cells of a tiling pattern still show once later cells are painted over them.
 * `find` first gets the pixels that a cell surely hides, by playing its list into a cover_view,
 * and keeps that region in the cell's store. It then goes from the last painted cell to the first,
 * asks covered_area for the box of a cell that is still open, and marks the cell's cover there.
 * The boxes pile up in reverse, so that `next` can pop them from the back in painting order. Where
 * the search is given up, is_known stays false and `next` lets the cells through.
 */
#include "rip/displaylist/seencells.h"

#include "rip/displaylist/layers.h"
#include "rip/displaylist/player.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/transparency.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <tuple>
#include <utility>

namespace rip {
namespace {

// Converting a float outside the range of int32_t is undefined. The bound of 1e9 also leaves room
// to add margins afterwards.
int32_t whole(float v) { return static_cast<int32_t>(std::clamp(v, -1e9F, 1e9F)); }

// Joins the pixels of the marks that hide what lies beneath them.
class cover_view : public dl_layer_view {
public:
    cover_view(dl_joined_pixels& pixels, int64_t least) : cover(pixels), least_pixels(least) {}

    rip_status paint(rip_context* ctx, const region& pixels, int32_t) override {
        // Leaving out a mark makes the cover smaller, so that more cells are drawn than need be.
        // Joining one that lets something through would drop cells that can be seen.
        if (!group_hides || !is_plain || ctx->gs->overprint() || region_pixel_count(pixels) < least_pixels)
            return rip_status::ok;
        const ps_owner copy(ctx, region_copy(ctx, &pixels));
        return copy ? cover.add(ctx, copy) : rip_status::VMerror;
    }
    void follow(const control_request& request) override {
        if (const auto* params = request.as<control::transparency_params>()) {
            is_plain = tr_is_plain(*params);
        } else if (const auto* begun = request.as<control::group_begin>()) {
            // The contents of a group count if the groups around it hide, its own parameters are
            // plain, and it is neither a knockout nor a soft mask. Inside, is_plain begins as
            // true; the values pushed here come back at group_end.
            groups.push_back({group_hides, is_plain});
            group_hides = group_hides && is_plain && !(begun->flags & (tr_group_knockout | tr_group_softmask));
            is_plain = true;
        } else if (request.code == control::group_end && !groups.empty()) {
            std::tie(group_hides, is_plain) = groups.back();
            groups.pop_back();
        }
    }

private:
    dl_joined_pixels& cover;
    const int64_t least_pixels; // Smaller marks hide too little.
    bool group_hides = true, is_plain = true;
    std::vector<std::pair<bool, bool>> groups; // what both were outside the open groups
};

// Keeps the pixels whose neighbours are there, too.
rip_status shrink(rip_context* ctx, ps_owner<region*>& pixels) {
    // A run from 10 to 20 is met with itself moved to 9 to 19 and to 11 to 21, which leaves 11 to
    // 19. The second round begins with the result of the first, so a pixel stays if the whole
    // square of 3 by 3 around it is there.
    for (const auto& [x, y] : {std::pair{1, 0}, {0, 1}}) {
        const ps_owner before = std::move(pixels);
        pixels = ps_share(ctx, before.get());
        for (const int32_t sign : {-1, 1}) {
            region* const copy = region_copy(ctx, before);
            region* const moved = copy ? region_translate(ctx, copy, sign * x, sign * y) : nullptr;
            const ps_holder held(ctx, moved ? moved : copy);
            pixels = {ctx, moved ? region_intersect(ctx, pixels, moved, region_result::owned) : nullptr};
            if (!pixels)
                return rip_status::VMerror;
        }
    }
    return rip_status::ok;
}

rip_status find_cover(rip_context* ctx, display_list* cell, const dl_tiles& tiles, dev_node* node,
                      ps_owner<region*>& cover) {
    const auto box = [&](float low, float high) { return std::pair{whole(std::floor(low)), whole(std::ceil(high))}; };
    const auto [x0, x1] = box(cell->box.x0, cell->box.x1);
    const auto [y0, y1] = box(cell->box.y0, cell->box.y1);
    const ps_owner within(ctx, region_new_rect(ctx, x0 - 2, y0 - 2, x1 + 2, y1 + 2));
    if (!within)
        return rip_status::VMerror;
    constexpr double least_part = 1.0 / 256; // of the area that each cell has for itself
    // With a = d = 64 and b = c = 0 the area is 4096, so marks of fewer than 16 pixels are left
    // out.
    const double area = std::abs(double{tiles.a} * tiles.d - double{tiles.b} * tiles.c);
    dl_joined_pixels joined;
    cover_view view(joined, static_cast<int64_t>(std::min(area * least_part, 1e9)));
    rip_status status = dl_view_cell(ctx, cell, 1, within, node, view);
    if (status == rip_status::ok)
        status = joined.take(ctx, cover);
    joined.clear(ctx);
    // Turned cells lie between the pixels, and the edges of their marks may get others in each.
    return status == rip_status::ok && cover && !tiles.is_upright() ? shrink(ctx, cover) : status;
}

// The part of the page that is painted, with a byte for each pixel: 1 once it is covered.
class covered_area {
public:
    explicit covered_area(const pixel_box& area)
        : box(area), width(static_cast<size_t>(area.x1 - area.x0)),
          pixels(width * static_cast<size_t>(area.y1 - area.y0)),
          left(static_cast<size_t>(area.y1 - area.y0), static_cast<int32_t>(width)), left_in_all(pixels.size()) {}

    bool is_full() const { return left_in_all == 0; }
    // Returns the box of the pixels in a part that aren't covered.
    pixel_box uncovered(const pixel_box& part) {
        const int32_t x0 = std::max(part.x0, box.x0), x1 = std::min(part.x1, box.x1);
        pixel_box found{x1, x0, INT32_MAX, INT32_MIN};
        if (x0 >= x1)
            return {};
        const auto size = static_cast<size_t>(x1 - x0);
        for (int32_t y = std::max(part.y0, box.y0); y < std::min(part.y1, box.y1); ++y) {
            ++work;
            if (!left[static_cast<size_t>(y - box.y0)])
                continue;
            const uint8_t* const row = row_at(y) + (x0 - box.x0);
            work += size / 16;
            // The ends are enough, since holes between them belong to the box anyway. If the part
            // begins at 10 and its bytes are 1 0 1 0 1, the hits at 1 and 3 give 11 up to 14.
            const void* const first = std::memchr(row, 0, size);
            if (!first)
                continue;
            const void* const last = memrchr(row, 0, size);
            found.x0 = std::min(found.x0, x0 + static_cast<int32_t>(static_cast<const uint8_t*>(first) - row));
            found.x1 = std::max(found.x1, x0 + static_cast<int32_t>(static_cast<const uint8_t*>(last) - row) + 1);
            found.y0 = std::min(found.y0, y);
            found.y1 = y + 1;
        }
        return found.x0 < found.x1 ? found : pixel_box{};
    }
    void cover(const region& shape, int32_t dx, int32_t dy) {
        for (int32_t i = 0; i < shape.band_count(); ++i) {
            const std::span<const int32_t> xs = shape.band(i);
            const int32_t end = std::min(shape.rows[i + 1].y + dy, box.y1);
            for (int32_t y = std::max(shape.rows[i].y + dy, box.y0); y < end; ++y) {
                int32_t& uncovered = left[static_cast<size_t>(y - box.y0)];
                if (!uncovered)
                    continue;
                work += xs.size();
                for (size_t k = 0; k < xs.size(); k += 2) {
                    const int32_t x0 = std::max(xs[k] + dx, box.x0), x1 = std::min(xs[k + 1] + dx, box.x1);
                    if (x0 >= x1)
                        continue;
                    uint8_t *const first = row_at(y) + (x0 - box.x0), *const last = first + (x1 - x0);
                    work += static_cast<uint64_t>(x1 - x0) / 8;
                    // Pixels are counted before they are filled, so that one covered twice is
                    // subtracted once: after 10 to 20, a run from 15 to 25 takes off 5. is_full
                    // and the skipping of full rows rely on this.
                    const auto newly = std::count(first, last, uint8_t{0});
                    uncovered -= static_cast<int32_t>(newly);
                    left_in_all -= static_cast<size_t>(newly);
                    std::fill(first, last, uint8_t{1});
                }
            }
        }
    }
    uint64_t take_work() { return std::exchange(work, 0); }

private:
    uint8_t* row_at(int32_t y) { return pixels.data() + static_cast<size_t>(y - box.y0) * width; }

    const pixel_box box;
    const size_t width;
    std::vector<uint8_t> pixels;
    std::vector<int32_t> left; // So many pixels of each row aren't covered.
    size_t left_in_all;
    uint64_t work = 0;
};

} // namespace

rip_status dl_seen_cells::find(rip_context* ctx, const pattern_record& pattern, const dl_tiles& tiles, dev_node* node) {
    // At a byte for each pixel, this is 32 MiB. Above it the search isn't made, and all cells are
    // drawn.
    constexpr double most_pixels = 1 << 25;
    constexpr size_t most_cells = 1 << 20;
    display_list* const cell = pattern.tiling->cell;
    const device_box& area = tiles.area;
    if ((double{area.x1} - area.x0 + 2) * (double{area.y1} - area.y0 + 2) > most_pixels)
        return rip_status::ok;
    if (cell->takes_overprint && ctx->gs->overprint())
        return rip_status::ok;
    // An optional that holds null says that the search was made and found nothing, so it isn't
    // made again.
    std::optional<ps_owner<region*>>& known = cell->store->cover;
    if (!known) {
        ps_owner<region*> found;
        RETURN_IF_FAILED(find_cover(ctx, cell, tiles, node, found));
        known = std::move(found);
    }
    const ps_owner<region*> cover = *known;
    if (!cover || cover->empty())
        return rip_status::ok;
    constexpr int32_t margin = 2; // Rounding and the rules for thin shapes may add this many pixels to a mark.
    const device_box& marks = cell->box;
    const pixel_box reach{whole(std::floor(marks.x0)) - margin, whole(std::ceil(marks.x1)) + margin,
                          whole(std::floor(marks.y0)) - margin, whole(std::ceil(marks.y1)) + margin};
    // `whole` cuts towards zero, so the page is widened by a pixel on each side: -0.5 becomes 0
    // and then -1, and 10.7 becomes 10 and then 11.
    covered_area page({whole(area.x0) - 1, whole(area.x1) + 1, whole(area.y0) - 1, whole(area.y1) + 1});
    // The last cell that is painted lies above all others.
    for (int32_t j = tiles.j0; j <= tiles.j1 && !page.is_full(); ++j)
        for (int32_t i = tiles.i1; i >= tiles.i0 && !page.is_full(); --i) {
            const int32_t dx = tiles.dx(i, j), dy = tiles.dy(i, j);
            // The box is taken before the cell's own cover is added, or the cell would hide
            // itself. A cell without open pixels needn't be added, as its cover lies within its
            // reach.
            const pixel_box shown = page.uncovered({reach.x0 + dx, reach.x1 + dx, reach.y0 + dy, reach.y1 + dy});
            if (shown.x0 < shown.x1) {
                if (cells.size() == most_cells) {
                    cells = {};
                    return rip_status::ok;
                }
                cells.push_back({i, j, shown});
                page.cover(*cover, dx, dy);
            }
            RETURN_IF_FAILED(rip_spend(ctx, 10 + page.take_work()));
        }
    // This is set last, because `next` takes a cell missing from the list as hidden, and a list
    // cut short would lose cells that show. If the loop ended on a full page, the cells it didn't
    // reach are hidden.
    is_known = true;
    narrows = !(ctx->gs->device_flags & dev_recorder);
    return rip_status::ok;
}

} // namespace rip
