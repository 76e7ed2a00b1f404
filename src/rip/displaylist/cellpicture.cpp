/*
 * Paints a tiled pattern pixel by pixel from a picture of one cell. The cell is played once into a
 * picture that holds a layer number for each pixel, which is cropped, renumbered and kept with the
 * cell's list. For each pixel of the area, a search then finds the uppermost cell that paints it,
 * and equal neighbours in a row become runs, chained by layer. find_picture must come before
 * saves_time and find_runs, which read the picture, and find_runs before paint, which sends the
 * runs of one layer as a region.
 */
#include "rip/displaylist/cellpicture.h"

#include "rip/displaylist/player.h"
#include "rip/graphics/pattern.h"
#include "rip/graphics/regionbuilder.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace rip {
namespace {

constexpr int64_t most_pixels = 1 << 24; // of one cell, and of the pictures that all lists keep

// Intersects the marks with the clip, widens the result by the margin and rounds outwards: marks
// from 3.4 to 10.2 give columns 1 to 13. The limits are clamped while still floats, as casting a
// float that int32_t can't hold is undefined.
pixel_box box_of_marks(const display_list& cell) {
    constexpr float margin = 2, furthest = 1 << 30; // Rounding and the rules for thin shapes may add this many pixels.
    const auto edge = [&](float v) { return static_cast<int32_t>(std::clamp(v, -furthest, furthest)); };
    const device_box &marks = cell.box, &clip = cell.clip->box;
    return {
        edge(std::floor(std::max(marks.x0, clip.x0) - margin)), edge(std::ceil(std::min(marks.x1, clip.x1) + margin)),
        edge(std::floor(std::max(marks.y0, clip.y0) - margin)), edge(std::ceil(std::min(marks.y1, clip.y1) + margin))};
}

// Sides that are inside out count as 0, so two negative ones can't give a positive product.
int64_t pixels_in(const pixel_box& box) {
    return std::max(int64_t{box.x1} - box.x0, int64_t{0}) * std::max(int64_t{box.y1} - box.y0, int64_t{0});
}

// Later layers overwrite earlier ones, which leaves the uppermost at each pixel. That is enough
// only for marks that hide what lies below, hence the flags that is_possible refuses.
class picture_view : public dl_layer_view {
public:
    explicit picture_view(cell_picture& drawn) : picture(drawn) {}

    // The picture has the numbers of the layers, from 1, until all are drawn.
    rip_status paint(rip_context* ctx, const region& pixels, int32_t layer) override {
        const pixel_box& box = picture.box;
        const auto width = static_cast<size_t>(box.x1 - box.x0);
        uint64_t count = 0;
        for (int32_t i = 0; i < pixels.band_count(); ++i) {
            const std::span<const int32_t> xs = pixels.band(i);
            const int32_t end = std::min(pixels.rows[i + 1].y, box.y1);
            for (int32_t y = std::max(pixels.rows[i].y, box.y0); y < end; ++y) {
                uint32_t* const row = &picture.pixels[static_cast<size_t>(y - box.y0) * width];
                for (size_t k = 0; k < xs.size(); k += 2) {
                    const int32_t x0 = std::max(xs[k], box.x0), x1 = std::min(xs[k + 1], box.x1);
                    if (x0 >= x1)
                        continue;
                    std::fill(row + (x0 - box.x0), row + (x1 - box.x0), static_cast<uint32_t>(layer) + 1);
                    count += static_cast<uint64_t>(x1 - x0);
                }
            }
        }
        return rip_spend(ctx, count * platform::work_budget::per_pixel);
    }

private:
    cell_picture& picture;
};

// Numbers the layers that can be seen anew.
void number_layers(cell_picture& picture) {
    // The first pass gathers the numbers in use, and the second replaces each by its place in
    // their sorted list. The pixels 0 6 6 3 stand for layers 5 and 2, so `seen` becomes 2 5 and
    // the pixels become 0 2 2 1.
    std::vector<uint32_t>& pixels = picture.pixels;
    std::vector<int32_t>& seen = picture.seen;
    uint32_t last = 0;
    for (const uint32_t pixel : pixels) {
        picture.painted += pixel != 0;
        if (pixel && pixel != last) // Neighbours are mostly alike.
            seen.push_back(static_cast<int32_t>(pixel) - 1);
        last = pixel;
    }
    std::ranges::sort(seen);
    seen.erase(std::unique(seen.begin(), seen.end()), seen.end());
    seen.shrink_to_fit();
    uint32_t place = 0;
    last = 0;
    for (uint32_t& pixel : pixels) {
        if (pixel && pixel != last) {
            const auto found = std::ranges::lower_bound(seen, static_cast<int32_t>(pixel) - 1);
            place = static_cast<uint32_t>(found - seen.begin()) + 1;
        }
        // Keeps the old number before the pixel is overwritten, as the next pixel still has its
        // old number when they are compared.
        last = pixel;
        pixel = pixel ? place : 0;
    }
}

// Cuts off the rows and columns at the edges that have nothing.
void crop(cell_picture& picture) {
    const pixel_box old = picture.box;
    // Starts inside out, so that the first painted pixel sets all four limits.
    pixel_box painted{old.x1, old.x0, old.y1, old.y0};
    for (int32_t y = old.y0; y < old.y1; ++y)
        for (int32_t x = old.x0; x < old.x1; ++x)
            if (picture.at(x, y))
                painted = {std::min(painted.x0, x), std::max(painted.x1, x + 1), std::min(painted.y0, y), y + 1};
    std::vector<uint32_t> pixels;
    pixels.reserve(static_cast<size_t>(pixels_in(painted)));
    for (int32_t y = painted.y0; y < painted.y1; ++y)
        for (int32_t x = painted.x0; x < painted.x1; ++x)
            pixels.push_back(picture.at(x, y));
    picture.pixels = std::move(pixels);
    // The box is replaced last, because at() finds the pixels through the old one.
    picture.box = painted;
}

struct number_range {
    double low, high;

    // Takes the ends in either order, since dividing by a negative step swaps them. If nothing is
    // left, low is above high.
    void narrow(double a, double b) {
        low = std::max(low, std::min(a, b));
        high = std::min(high, std::max(a, b));
    }
};

// Looks for the uppermost cell that paints a pixel. Cells are painted row by row from the last one down, and from left
// to right, so the search goes the other way.
class cell_search {
public:
    cell_search(const dl_tiles& painted_tiles, const cell_picture& cell) : tiles(painted_tiles), picture(cell) {
        // Cell (i, j) lies near (a i + c j, b i + d j), so the inverse matrix turns a pixel into a
        // row of cells. It exists only if the determinant isn't 0.
        const double determinant = double{tiles.a} * tiles.d - double{tiles.b} * tiles.c;
        row_per_x = -tiles.b / determinant;
        row_per_y = tiles.a / determinant;
        const pixel_box& box = picture.box;
        const double across[2] = {-row_per_x * (box.x1 - 1 + rounding), -row_per_x * (box.x0 - rounding)};
        const double up[2] = {-row_per_y * (box.y1 - 1 + rounding), -row_per_y * (box.y0 - rounding)};
        // How far the rows that may reach a pixel lie from the row computed for it. With a = d =
        // 10, b = c = 0, no fraction and a box from 0 to 10 both ways, this is -0.951 to 0.051, so
        // row_y = 25 leaves only row 2.
        rows = {std::min(across[0], across[1]) + std::min(up[0], up[1]),
                std::max(across[0], across[1]) + std::max(up[0], up[1])};
    }

    uint32_t find(int32_t x, int32_t y) {
        const pixel_box& box = picture.box;
        const int32_t column_x = x - tiles.moved_x, row_y = y - tiles.moved_y; // where the pattern has them
        const double at = column_x * row_per_x + row_y * row_per_y;
        // Clamping to one row before the first here, and to one past the last below, keeps the
        // loop empty if the range misses the tiles.
        const int32_t last_row = within(std::floor(at + rows.high), tiles.j0 - 1, tiles.j1);
        for (int32_t j = within(std::ceil(at + rows.low), tiles.j0, tiles.j1 + 1); j <= last_row; ++j) {
            number_range columns{double(tiles.i0), double(tiles.i1)};
            if (tiles.a != 0)
                columns.narrow((column_x - box.x1 + 1 - rounding - double{tiles.c} * j) / tiles.a,
                               (column_x - box.x0 + rounding - double{tiles.c} * j) / tiles.a);
            if (tiles.b != 0)
                columns.narrow((row_y - box.y1 + 1 - rounding - double{tiles.d} * j) / tiles.b,
                               (row_y - box.y0 + rounding - double{tiles.d} * j) / tiles.b);
            const int32_t first_column = within(std::ceil(columns.low), tiles.i0, tiles.i1 + 1);
            // The cell painted last is tried first. With steps of 10 and a box from 0 to 25,
            // column 25 is tried with i = 2 and then i = 1, which is seen only where the other
            // paints nothing.
            for (int32_t i = within(std::floor(columns.high), tiles.i0 - 1, tiles.i1); i >= first_column; --i) {
                ++cells_tried;
                const int32_t cell_x = x - tiles.dx(i, j), cell_y = y - tiles.dy(i, j);
                // The ranges are slightly too wide, and this test with the cell's final place
                // decides.
                if (cell_x < box.x0 || cell_x >= box.x1 || cell_y < box.y0 || cell_y >= box.y1)
                    continue;
                if (const uint32_t pixel = picture.at(cell_x, cell_y))
                    return pixel;
            }
        }
        return 0;
    }
    uint64_t take_cells_tried() { return std::exchange(cells_tried, 0); }

private:
    static int32_t within(double v, int32_t low, int32_t high) {
        return static_cast<int32_t>(std::clamp(v, double(low), double(high)));
    }

    const dl_tiles& tiles;
    const cell_picture& picture;
    // Cells lie on whole pixels.
    const double rounding = 0.51 + std::max(std::fabs(tiles.fraction.x), std::fabs(tiles.fraction.y));
    double row_per_x, row_per_y;
    number_range rows;
    uint64_t cells_tried = 0;
};

} // namespace

bool dl_pictured_cells::is_possible(rip_context* ctx, const pattern_record& pattern, const dl_tiles& tiles) {
    constexpr uint32_t unfit = dl_has_controls | dl_has_transparency | dl_has_overprint | dl_has_image;
    const display_list& cell = *pattern.tiling->cell;
    if (cell.flags & unfit || !(ctx->gs->device_flags & dev_takes_regions))
        return false;
    path_stroke_outline(ctx, cell.clip);
    const device_box& area = tiles.area;
    return pixels_in(box_of_marks(cell)) <= most_pixels &&
           (double{area.x1} - area.x0) * (double{area.y1} - area.y0) < 1 << 26;
}

rip_status dl_pictured_cells::find_picture(rip_context* ctx, dev_node* node) {
    display_list* const cell = pattern.tiling->cell;
    picture = cell->store->picture;
    if (picture)
        return rip_status::ok;
    const auto drawn = std::make_shared<cell_picture>();
    drawn->box = box_of_marks(*cell);
    const int64_t size = pixels_in(drawn->box);
    int64_t& kept = ctx->lists->picture_pixels;
    // All lists share one budget. With 12 million pixels kept, a cell of 6 million goes beyond
    // 2^24, so all kept pictures are dropped. Painters that still use one hold it by their own
    // shared pointer.
    if (kept + size > most_pixels) {
        for (display_list* list = ctx->lists->newest; list; list = list->older)
            list->store->picture.reset();
        kept = 0;
    }
    kept += size;
    drawn->pixels.resize(static_cast<size_t>(size));
    picture_view view(*drawn);
    const pixel_box& box = drawn->box;
    if (size) {
        const ps_owner within(ctx, region_new_rect(ctx, box.x0, box.y0, box.x1, box.y1));
        if (!within)
            return rip_status::VMerror;
        RETURN_IF_FAILED(dl_view_cell(ctx, cell, 1, within, node, view));
    }
    crop(*drawn);
    number_layers(*drawn);
    picture = cell->store->picture = drawn;
    return rip_status::ok;
}

bool dl_pictured_cells::saves_time() const {
    // Looking for a pixel takes as long as these parts of a mark: once, and for each cell that is tried.
    constexpr double marks_per_pixel = 0.04, marks_per_try = 0.02;
    const display_list& cell = *pattern.tiling->cell;
    // There is nothing to look for, and the division by `painted` below needs at least one pixel.
    if (!picture->painted)
        return true;
    const double cell_area = std::abs(double{tiles.a} * tiles.d - double{tiles.b} * tiles.c);
    const auto box = static_cast<double>(pixels_in(picture->box));
    // About box / cell_area cells lie over a pixel, and a painted pixel turns up after about box /
    // painted tries. The search ends at whichever comes first.
    const double tries = std::min(box / cell_area, box / static_cast<double>(picture->painted));
    // Compares the costs for one step of the pattern. If step and box have 100 pixels each, half
    // of them painted, tries is 1 and the search costs 0.06 * 100 = 6 marks, so it pays if the
    // cell's work is more.
    return (marks_per_pixel + tries * marks_per_try) * cell_area < cell.store->work_in_marks();
}

rip_status dl_pictured_cells::find_runs(rip_context* ctx) {
    lists.resize(picture->seen.size());
    if (!picture->painted)
        return rip_status::ok;
    cell_search cells(tiles, *picture);
    const auto x0 = static_cast<int32_t>(tiles.area.x0), x1 = static_cast<int32_t>(tiles.area.x1);
    const auto y0 = static_cast<int32_t>(tiles.area.y0), y1 = static_cast<int32_t>(tiles.area.y1);
    for (int32_t y = y0; y < y1; ++y) {
        uint32_t last = 0;
        for (int32_t x = x0; x < x1; ++x) {
            const uint32_t pixel = cells.find(x, y);
            // `last` is 0 at the start of a row and after a gap, so an equal number means the
            // pixel just before.
            if (pixel && pixel == last) {
                ++runs.back().x1;
            } else if (pixel) {
                runs.push_back({y, x, x + 1, 0});
                run_list& list = lists[pixel - 1];
                // Runs are linked by number, as pointers would dangle when the vector grows, and 0
                // ends a chain. If the first row is 1 1 2 1, it makes three runs: the list of
                // layer 1 has first 1 and last 3, and the first run's next becomes 3.
                const auto number = static_cast<uint32_t>(runs.size());
                (list.last ? runs[list.last - 1].next : list.first) = number;
                list.last = number;
                ++list.count;
            }
            last = pixel;
        }
        constexpr uint64_t per_try = 10;
        RETURN_IF_FAILED(rip_spend(ctx, cells.take_cells_tried() * per_try));
    }
    return rip_status::ok;
}

rip_status dl_pictured_cells::paint(rip_context* ctx, int32_t number, dev_node* node) {
    const std::vector<int32_t>& seen = picture->seen;
    const auto found = std::ranges::lower_bound(seen, number);
    // A layer that can't be seen in the cell has nothing to send.
    if (found == seen.end() || *found != number)
        return rip_status::ok;
    const run_list& list = lists[static_cast<size_t>(found - seen.begin())];
    // The layer shows in the cell, but other cells cover it or it falls outside the area.
    if (!list.count)
        return rip_status::ok;
    const int32_t first = runs[list.first - 1].y, last = runs[list.last - 1].y;
    region_scratch* const scratch =
        region_scratch_begin(ctx, static_cast<uint32_t>(last - first) + 3, 2 * list.count + 2);
    if (!scratch)
        return rip_status::VMerror;
    region_builder builder(ctx, *scratch);
    const run* next = &runs[list.first - 1];
    // The chain rises in y and then in x, so one walk along it is enough. Rows without runs are
    // added too, with no xs.
    for (int32_t y = first; y <= last; ++y) {
        int32_t* end = builder.next_xs();
        while (next && next->y == y) {
            *end++ = next->x0;
            *end++ = next->x1;
            next = next->next ? &runs[next->next - 1] : nullptr;
        }
        builder.add_row(y, end);
    }
    region* const pixels = builder.finish(last + 1, fill_rule::any);
    const ps_holder held(ctx, pixels);
    return pixels ? send_filled_region(ctx, pixels, node) : rip_status::VMerror;
}

} // namespace rip
