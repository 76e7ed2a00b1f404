/*
 * Turns the entries of a halftone into threshold tiles, and the tiles into bit patterns for each
 * level. screen_fit_cell first chooses whole-pixel cell vectors near the wanted angle and
 * frequency. tile_frame then makes each lacking tile from thresholds, by chance or from a spot
 * function, which it calls point by point through the interpreter. Finished tiles go into a cache
 * shared through ctx->colour, ordered by last use and limited in size, and the devices are told
 * once all are there. If the work breaks off, the former halftone comes back.
 */
#include "rip/colour/screens.h"

#include "rip/colour/colour.h"
#include "rip/colour/colourinternal.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/bind.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <numeric>
#include <utility>

namespace rip {

// Brings page_params::screen_frequency up to date with the current halftone.
static void update_screen_frequency(rip_context* ctx) {
    const gstate* gs = ctx->gs;
    page_params* page = gs->page_device;
    if (!page)
        return;
    const float resolution = std::max(page->resolution[0], page->resolution[1]);
    float& frequency = page->screen_frequency;
    if (page->pd_flags & PD_HALFTONED && gs->halftone) {
        // A halftone without entries sets 0, which tell_halftone takes as having no lines to
        // measure.
        if (gs->halftone->count == 0) {
            frequency = 0;
        } else {
            const halftone_entry& first = gs->halftone->entries[0];
            const float cell = first.kind == screen_kind::stochastic ? 4 : 2; // in pixels
            // An entry that knows no frequency gets one from its assumed cell: at 600 dpi, a
            // stochastic screen counts as 600 / 4 = 150 and others as 600 / 2 = 300.
            frequency = first.frequency != 0 ? first.frequency : resolution / cell;
        }
    } else if (frequency == 0) {
        // Without a screen, a frequency that is already there stays.
        frequency = resolution / 2;
    }
}

// The frequency is brought up to date before the devices hear of the halftone. The pixels per line
// are worked out afterwards, and only if the frequency isn't 0, as it is the divisor.
static rip_status tell_halftone(rip_context* ctx, dev_reason reason, dev_node* node) {
    update_screen_frequency(ctx);
    const rip_status status = send_halftone(ctx, reason, node);
    if (page_params* page = ctx->gs->page_device; page && page->screen_frequency != 0)
        page->pixels_per_line = std::max(page->resolution[0], page->resolution[1]) / page->screen_frequency;
    return status;
}

// ----- cells

namespace {

// The vectors of a tile with `cells` cells along each side, in device pixels before they are rounded. Both lie in the
// first quarter turn or on its edge: p = (px, py) and q = (-qx, qy).
struct cell_sides {
    double px, py, qx, qy;

    // Takes the angle in radians from 0 up to a quarter turn, which keeps all four numbers from
    // being negative. For 300 dpi, 45 degrees, 60 lines and one cell, each is 5 * 0.7071 = 3.54.
    cell_sides(double xres, double yres, double angle, double frequency, int cells)
        : px(std::cos(angle) * xres * cells / frequency), py(std::sin(angle) * yres * cells / frequency),
          qx(std::sin(angle) * xres * cells / frequency), qy(std::cos(angle) * yres * cells / frequency) {}
    // The sign of qx is put back here, since the entry holds q as a real vector. The example with
    // 3.54 becomes p = (4, 4) and q = (-4, 4).
    void round_into(halftone_entry& e) const {
        e.px = static_cast<int32_t>(std::lround(px));
        e.py = static_cast<int32_t>(std::lround(py));
        e.qx = -static_cast<int32_t>(std::lround(qx));
        e.qy = static_cast<int32_t>(std::lround(qy));
    }
    // How far the rounded corners lie from the exact ones, as a share of the sides.
    double error() const {
        // The larger error of the two sides counts. With 3.54 rounded to 4, a corner is off by
        // 0.46 in both directions, which is 0.66 pixels or about 13% of a side of 5.
        const auto off = [](double v) { return std::fabs(v - std::round(v)); };
        return std::max(std::hypot(off(px), off(py)) / std::hypot(px, py),
                        std::hypot(off(qx), off(qy)) / std::hypot(qx, qy));
    }
    // The area of the upright box around the tile, which is larger than the tile itself unless the
    // angle is 0.
    double box() const { return (px + qx) * (py + qy); }
};

// The tile of an accurate screen takes as many more cells as bring its corners near enough to the exact ones.
int most_accurate(double xres, double yres, double angle, double frequency, int cells, double limit) {
    constexpr double near_enough = 0.0005, most_pixels = 1 << 16;
    int best = cells;
    double least = INFINITY;
    // Tries one more cell at a time and keeps the best so far. It ends when the error is small
    // enough or the box too large, and the box grows with every step. The first count is tried
    // whatever its size, so there is always a result.
    for (int n = cells; least > near_enough; ++n) {
        const cell_sides sides(xres, yres, angle, frequency, n);
        if (n > cells && sides.box() > std::min(limit, most_pixels))
            break;
        if (sides.error() < least) {
            least = sides.error();
            best = n;
        }
    }
    return best;
}

// How many thresholds all screens together may have.
int32_t screen_storage(const rip_context* ctx) { return std::max(ctx->system->max_screen_storage, 1 << 20); }

} // namespace

// Sets the entry's vectors, cells, quarter turns and true frequency and angle from the requested
// ones. It works in square units within the first quarter turn, corrects the frequency until the
// rounded tile has pixels and fits the memory, and goes back to device pixels at the end.
void screen_fit_cell(const rip_context* ctx, halftone_entry& e) {
    const page_params* page = ctx->gs->page_device;
    // Without a page or a resolution, 72 pixels per inch are assumed.
    double xres = page && page->resolution[0] > 0 ? double{page->resolution[0]} : 72;
    double yres = page && page->resolution[1] > 0 ? double{page->resolution[1]} : 72;
    // Where the pixels are oblong, several of them may make a square. Cells with corners on those squares keep their
    // shape and angle better.
    const auto pixels_in_square = [&e](double fine, double coarse) {
        constexpr double most = 64; // Beyond that, the squares would take too much memory.
        const bool makes_square = fine > coarse && fine <= most * coarse && std::fmod(fine, coarse) == 0;
        return makes_square && !e.accurate ? static_cast<int32_t>(fine / coarse) : 1;
    };
    // At 1200 by 600 dpi, two columns make a square. The search then runs at 600 by 600, and the x
    // coordinates are doubled at the end. At least one of the two numbers is 1.
    const int32_t columns = pixels_in_square(xres, yres), rows = pixels_in_square(yres, xres);
    xres /= columns;
    yres /= rows;
    const user_params& params = ctx->params;
    // The angle is split into whole quarter turns and a rest from 0 to 90 degrees. For -45
    // degrees, floor(-0.5) = -1 becomes 3 turns and the rest is -45 + 90 = 45, which together make
    // 315.
    const double quarter_turns = std::floor(std::fmod(double{e.requested_angle}, 360) / 90);
    const double turns = quarter_turns < 0 ? quarter_turns + 4 : quarter_turns;
    const double rest = std::fmod(double{e.requested_angle}, 90);
    const double angle = (rest < 0 ? rest + 90 : rest) * std::numbers::pi / 180;
    const int32_t storage = screen_storage(ctx), most = params.max_screen_item;
    // Counted in squares, like the boxes that it is compared with, so the pixels in each square
    // are divided out.
    const double limit = double(most > 0 ? std::min(most, storage) : storage) / columns / rows;

    // The sides of a tile must fit into 32 bits, and those of a cell must have pixels for more than one level.
    const double coarsest = std::max(xres, yres) / (1 << 20);
    // At most half the resolution, so that a cell is at least two pixels wide: at 600 dpi, a
    // request for 1000 lines becomes 300. A request for 0 is raised to `coarsest`, which also
    // avoids a division by zero.
    double frequency = std::min({std::max(double{e.requested_frequency}, coarsest), xres / 2, yres / 2});
    // The quarter turns are already gone from the angle, so this applies to 90, 180 and 270
    // degrees too.
    if (e.accurate && angle == 0 && params.multiply90 > 0)
        frequency = std::min({std::max(frequency * params.multiply90, coarsest), xres / 2, yres / 2});
    int cells = e.accurate ? std::clamp(params.oversample_screens, 1, 16) : 1;
    bool is_smallest = false; // A finer screen had no pixels, so this one stands even if it is above the limit.
    bool may_double = !e.accurate;
    // Each round makes a tile and then changes one thing at most. It ends when the tile has
    // pixels, fits the limit and needs no second cell.
    for (;;) {
        cell_sides(xres, yres, angle, frequency, cells).round_into(e);
        // The cross product of the two sides, which is the number of squares in the tile. The
        // corners must not collapse into a line or turn over.
        const int64_t area = int64_t{e.px} * e.qy - int64_t{e.qx} * e.py;
        const double box = (double(e.px) - e.qx) * (double(e.py) + e.qy);
        if (area <= 0) {
            frequency /= 2;
            // Without this, the branch below could raise the frequency again and the two would
            // take turns for ever.
            is_smallest = true;
        } else if (box > limit && !is_smallest) {
            // More cells were a matter of quality, so they go first. Only then does the screen
            // become finer: a box four times too large doubles the frequency.
            if (cells > 1)
                --cells;
            else
                frequency *= std::sqrt(box / limit);
        } else if (may_double && page && page->super_cell_limit > area && area < params.max_super_screen) {
            // A small cell has few levels, so a tile of two by two cells is tried once. If it is
            // too large, the branch above goes back to one cell, and may_double stops a second
            // attempt.
            cells = 2;
            may_double = false;
        } else {
            break;
        }
    }
    if (e.accurate) {
        cells = most_accurate(xres, yres, angle, frequency, cells, limit);
        cell_sides(xres, yres, angle, frequency, cells).round_into(e);
    }
    e.cells = cells;
    e.quarter_turns = static_cast<int32_t>(turns);
    // Reports what the rounding has made of the request. For p = (4, 4) at 300 dpi, the side is
    // 0.01886 inches long, so a screen asked for at 60 lines has 53.
    const double x = e.px / xres, y = e.py / yres;
    // The two sides differ when the page has another resolution in each direction.
    e.frequency = static_cast<float>(cells / std::max(std::hypot(x, y), std::hypot(e.qx / xres, e.qy / yres)));
    e.angle = static_cast<float>(90 * turns + std::atan2(y, x) * 180 / std::numbers::pi);
    // This has to follow the frequency and angle, which were worked out with the resolution of the
    // squares.
    e.px *= columns;
    e.qx *= columns;
    e.py *= rows;
    e.qy *= rows;
}

// A procedure that has the default spot as its single element counts as the default as well.
bool screen_spot_is_default(const rip_context* ctx, ps_value spot) {
    const ps_value own = ps_dict_get(ctx->systemdict, "defaultspot"_n);
    if (ps_is_array(spot) && spot.as<ps_array>()->length == 1)
        spot = spot.as<ps_array>()->items[0];
    return spot == own || spot == "defaultspot"_xn;
}

// Gives 1 at the middle of the cell and -1 at its corners. Since low values show the paper first,
// dark dots remain around the middle and light holes open at the corners.
float screen_default_spot(float x, float y, bool fine) {
    const float a = std::fabs(x), b = std::fabs(y);
    const float dot = 1 - a * a - b * b, hole = (b - 1) * (b - 1) + (a - 1) * (a - 1) - 1;
    if (!fine)
        return a + b > 1 ? hole : dot;
    if (a + b <= 0.75F)
        return dot;
    // Between dot and hole lies a flat slope. Its two weights differ, giving 0.25 at (1, 0) but 0
    // at (0, 1), so neighbouring dots touch in one direction before the other.
    return a + b <= 1.25F ? 1 - 0.75F * a - b : hole;
}

bool screen_spots_are_fine(const rip_context* ctx) {
    constexpr float critical_dpi = 200;
    const page_params* page = ctx->gs->page_device;
    // Above 200 dpi along x, or whenever the parameter asks for it.
    return ctx->params.ignore_critical_dpi_for_default_spot || (page && page->resolution[0] > critical_dpi);
}

// ----- tiles

void halftone_tile::make_level(int level) {
    // Sets the bits of the pixels that show paper at this level. As thresholds run from 1 to 255,
    // level 0 sets none and level 255 sets all.
    auto bits = std::make_unique<uint64_t[]>(static_cast<size_t>(row_words) * static_cast<size_t>(height));
    for (int32_t y = 0; y < height; ++y) {
        const uint8_t* row = &thresholds[static_cast<size_t>(y) * static_cast<size_t>(width)];
        uint64_t* out = bits.get() + int64_t{y} * row_words;
        // The row is repeated beyond the width until its words are full. With the spare word from
        // screen_new_tile, 64 bits can be taken from any column without wrapping round: a width of
        // 10 has 128 bits.
        for (int32_t x = 0, column = 0; x < row_words * 64; ++x, column = column + 1 == width ? 0 : column + 1)
            out[x >> 6] |= uint64_t{level >= row[column]} << (x & 63);
    }
    levels[level] = std::move(bits);
}

// Turns the slanted tile with sides p and q into an upright one of the same area, whose copies in
// the next course lie `shift` columns to the side. The two sides must not be parallel, since the
// area is used for divisions.
std::unique_ptr<halftone_tile> screen_new_tile(int32_t id, int32_t px, int32_t py, int32_t qx, int32_t qy) {
    auto tile = std::make_unique<halftone_tile>();
    tile->id = id;
    // The lowest course that the lattice comes back to: a * py + b * qy = height.
    int64_t r0 = py, r1 = qy, x0 = px, x1 = qx;
    // Euclid's algorithm on the heights, with the x coordinates carried along, so both pairs
    // remain corners of the lattice. For p = (4, 4) and q = (-4, 4) it ends at height 4 with x =
    // -4. The area of 32 then gives a width of 8 and a shift of 4.
    while (r1) {
        const int64_t q = r0 / r1;
        r0 = std::exchange(r1, r0 - q * r1);
        x0 = std::exchange(x1, x0 - q * x1);
    }
    if (r0 < 0) {
        r0 = -r0;
        x0 = -x0;
    }
    const int64_t area = std::abs(int64_t{px} * qy - int64_t{qx} * py);
    tile->height = static_cast<int32_t>(r0);
    tile->width = static_cast<int32_t>(area / r0);
    // The remainder is made positive, since the corner may lie to the left.
    tile->shift = static_cast<int32_t>((x0 % tile->width + tile->width) % tile->width);
    tile->thresholds.assign(static_cast<size_t>(area), 1);
    tile->row_words = (tile->width + 63) / 64 + 1;
    return tile;
}

namespace {

// The k-th of n pixels to show its paper.
uint8_t threshold_of(size_t rank, size_t n) {
    // Spreads the ranks evenly from 1 to 255. Of 32 pixels, rank 0 gets 1, rank 16 gets 132 and
    // rank 31 gets 255. Staying just below 255 before 1 is added keeps the last one from
    // overflowing.
    return static_cast<uint8_t>(n > 1 ? static_cast<double>(rank) * 254.999 / static_cast<double>(n - 1) + 1 : 128);
}

std::unique_ptr<halftone_tile> tile_of_thresholds(const halftone_entry& e) {
    // Two rectangles make one tile if their corners are taken as the vectors (width2, height) and
    // (-width, height2). Its area is width * height + width2 * height2, so each given threshold
    // has one place.
    const bool two = e.height2 > 0 && e.width2 > 0;
    auto tile = two ? screen_new_tile(e.id, e.width2, e.height, -e.width, e.height2)
                    : screen_new_tile(e.id, e.width, 0, 0, e.height);
    const std::string_view bytes = e.source.as<ps_string>()->text();
    // Of two bytes only the first is used, as the tiles hold 8 bits.
    const size_t step = e.kind == screen_kind::threshold_16 ? 2 : 1; // high bytes first
    size_t at = 0;
    // The second rectangle's rows follow the first's, each as wide as its own rectangle. Places in
    // the string thus depend on the order of these loops.
    for (int32_t y = 0; y < e.height + (two ? e.height2 : 0); ++y)
        for (int32_t x = 0; x < (y < e.height ? e.width : e.width2); ++x, at += step) {
            int32_t column, row;
            tile->locate(x, y, column, row);
            // A threshold of 0 is raised to 1, or the pixel would show paper even at level 0.
            tile->thresholds[static_cast<size_t>(row) * static_cast<size_t>(tile->width) +
                             static_cast<size_t>(column)] = std::max<uint8_t>(static_cast<uint8_t>(bytes[at]), 1);
        }
    return tile;
}

// Dots spread evenly by chance: each new one goes where the earlier ones are far.
std::unique_ptr<halftone_tile> stochastic_tile(const halftone_entry& e) {
    // The tile has 64 by 64 dots, and each dot is a square of `dot` by `dot` pixels.
    constexpr int side = 64, reach = 8;
    const int dot = e.width;
    std::vector<int32_t> energy(side * side);
    std::vector<bool> taken(side * side);
    auto tile = screen_new_tile(e.id, side * dot, 0, 0, side * dot);
    // A fixed start gives the same tile every time.
    uint32_t seed = 1;
    const auto random = [&seed] {
        seed = seed * 1103515245 + 12345;
        return seed >> 16 & (side * side - 1);
    };
    // The first dots placed get the highest thresholds, so they are the last to show paper and
    // stay alone in the lightest tones. That is where uneven spacing would be seen most.
    for (size_t rank = side * side; rank-- > 0;) {
        size_t best = 0;
        int32_t lowest = INT32_MAX;
        // The best of up to 20 random places is taken. A place without energy can't be bettered
        // and ends the search early.
        for (int i = 0; i < 20 && lowest > 0; ++i) {
            size_t candidate = random();
            // A taken place leads on to the next free one. One is left in every round, as there
            // are as many ranks as places.
            while (taken[candidate])
                candidate = (candidate + 1) % (side * side);
            if (energy[candidate] < lowest) {
                lowest = energy[candidate];
                best = candidate;
            }
        }
        taken[best] = true;
        const int bx = static_cast<int>(best) % side, by = static_cast<int>(best) / side;
        // Each dot makes its surroundings less attractive: a direct neighbour gets 10000, one two
        // places away 2500. Coordinates wrap round at the edges, so that the tile repeats without
        // seams; `side` is added first to keep them from being negative.
        for (int dy = -reach; dy <= reach; ++dy)
            for (int dx = -reach; dx <= reach; ++dx)
                energy[static_cast<size_t>((by + dy + side) % side * side + (bx + dx + side) % side)] +=
                    dx || dy ? 10000 / (dx * dx + dy * dy) : 20000;
        for (int i = 0; i < dot * dot; ++i)
            tile->thresholds[static_cast<size_t>((by * dot + i / dot) * side * dot + bx * dot + i % dot)] =
                threshold_of(rank, side * side);
    }
    return tile;
}

// ----- spot functions

// Programs look up patterns in strings of bits, some with one direction negated, and would read beyond the string's end
// for a point on the very side of the cell.
float within_cell(float v) {
    constexpr float edge = 1 - 0x1p-20F;
    return std::clamp(v, -edge, edge);
}

constexpr int grid = 128; // samples along a cell's side, where the tile has more pixels than that

// Works in three steps: choose_points lists the places, the owner fills `values` in the same
// order, and rank turns them into thresholds.
struct spot_sampler {
    std::unique_ptr<halftone_tile> tile;
    // Points into the halftone set, which tile_frame holds for as long as the sampler exists.
    const halftone_entry* entry;
    std::vector<device_point> points; // where the procedure is called, -1 to 1
    std::vector<float> values;
    bool on_grid = false;
    bool is_bitmap = false; // The spot function returns 1 and 0.

    device_point cell_point(int32_t x, int32_t y) const {
        // A little off the corner, lest symmetrical pixels tie.
        const double px = entry->px, py = entry->py, qx = entry->qx, qy = entry->qy, det = px * qy - qx * py;
        const double dx = x + 0.05, dy = y + 0.05;
        // Solves pixel = u * p + v * q and scales by the number of cells, so that the fraction
        // tells the place within a single cell.
        const double u = (dx * qy - dy * qx) / det * entry->cells, v = (dy * px - dx * py) / det * entry->cells;
        float across = static_cast<float>(u - std::floor(u)), along = static_cast<float>(v - std::floor(v));
        for (int i = 0; i < entry->quarter_turns; ++i)
            across = std::exchange(along, 1 - across);
        // Each quarter turn before this made (x, y) into (y, 1 - x); four of them would lead back
        // to the start.
        return {across, along};
    }
    void choose_points() {
        const size_t pixels = tile->thresholds.size();
        // Above 16384 pixels the procedure is called for a fixed grid over one cell, which bounds
        // the number of calls.
        on_grid = pixels > grid * grid;
        for (size_t i = 0; i < (on_grid ? size_t{grid} * grid : pixels); ++i) {
            const device_point p =
                on_grid ? device_point{static_cast<float>(i % grid) / grid, static_cast<float>(i / grid) / grid}
                        : cell_point(static_cast<int32_t>(i) % tile->width, static_cast<int32_t>(i) / tile->width);
            points.push_back({2 * p.x - 1, 2 * p.y - 1});
        }
        values.reserve(points.size());
    }
    float between(device_point p) const {
        const float x = p.x * grid, y = p.y * grid;
        const auto column = static_cast<int>(x), row = static_cast<int>(y);
        const float fx = x - static_cast<float>(column), fy = y - static_cast<float>(row);
        // Cells repeat, so the neighbour of the last sample is the first one. A place of 0.999
        // becomes 127.87 and lies between samples 127 and 0.
        const auto at = [this](int c, int r) { return values[static_cast<size_t>(r % grid * grid + c % grid)]; };
        return (at(column, row) * (1 - fx) + at(column + 1, row) * fx) * (1 - fy) +
               (at(column, row + 1) * (1 - fx) + at(column + 1, row + 1) * fx) * fy;
    }
    // The pixels with the lowest values show the paper first.
    void rank() {
        const size_t n = tile->thresholds.size();
        std::vector<float> keys(n);
        for (size_t i = 0; i < n; ++i)
            keys[i] =
                on_grid
                    ? between(cell_point(static_cast<int32_t>(i) % tile->width, static_cast<int32_t>(i) / tile->width))
                    : values[i];
        if (is_bitmap) { // Its set bits are painted in every level but white, the others only in black.
            for (size_t i = 0; i < n; ++i)
                tile->thresholds[i] = keys[i] >= 0.5F ? 255 : 1;
            return;
        }
        std::vector<uint32_t> order(n);
        std::iota(order.begin(), order.end(), 0U);
        // Stable, so that pixels with equal values keep their order and the tile comes out the
        // same each time.
        std::stable_sort(order.begin(), order.end(), [&keys](uint32_t a, uint32_t b) { return keys[a] < keys[b]; });
        for (size_t k = 0; k < n; ++k)
            tile->thresholds[order[k]] = threshold_of(k, n);
    }
};

// A tile that is found moves to the end, which marks it as the latest used. The tile itself stays
// where it is in memory, so pointers to it hold until it is dropped.
halftone_tile* find(colour_globals& globals, int32_t id) {
    auto& tiles = globals.tiles;
    const auto found = std::find_if(tiles.begin(), tiles.end(), [id](const auto& tile) { return tile->id == id; });
    if (found == tiles.end())
        return nullptr;
    std::rotate(found, found + 1, tiles.end());
    return tiles.back().get();
}

// Adds the newest tile and then drops the longest unused ones above the limit.
void keep(rip_context* ctx, std::unique_ptr<halftone_tile> tile) {
    auto& tiles = ctx->colour->tiles;
    tiles.push_back(std::move(tile));
    const auto limit = static_cast<size_t>(screen_storage(ctx));
    const auto in_use = [ctx](const halftone_tile& t) {
        for (const gstate* gs = ctx->gs; gs; gs = gs->saved)
            if (gs->kind != saved_kind::clipsave && gs->halftone)
                for (const halftone_entry& e : gs->halftone->all())
                    if (e.id == t.id)
                        return true;
        return false;
    };
    size_t total = 0;
    // Goes from the newest to the oldest, so erasing doesn't disturb the places still to be
    // visited. Tiles that a graphics state on the stack still needs are kept even above the limit,
    // and the total may then exceed it.
    for (size_t i = tiles.size(); i-- > 0;) {
        total += tiles[i]->thresholds.size();
        if (total > limit && !in_use(*tiles[i])) {
            total -= tiles[i]->thresholds.size();
            tiles.erase(tiles.begin() + static_cast<std::ptrdiff_t>(i));
        }
    }
    ctx->system->cur_screen_storage = static_cast<int32_t>(std::min<size_t>(total, INT32_MAX));
}

// Offset45 moves a screen of 45 degrees sideways, so that its dots fall between those of the other inks. It counts the
// sides of a tile with as many cells as the screen is oversampled, or half sides when such a tile is small or huge.
void move_origin(halftone_tile& tile, const halftone_entry& entry, const user_params& params) {
    // Converted to a tile with as many cells as the oversampling parameter says, since the
    // accurate screen may have taken more.
    const double px = double(entry.px) * std::clamp(params.oversample_screens, 1, 16) / entry.cells;
    const bool whole_sides = px > 32 && px <= 64;
    // At 45 degrees px is one leg of the triangle, so the side is px times the square root of 2.
    const double side = px * std::numbers::sqrt2;
    const int64_t columns = std::lround(params.offset45 * (whole_sides ? side : side / 2));
    // Moving right by `columns` is the same as rotating left by the rest of the width, and the
    // remainder is made positive for either sign. In a width of 8, moving right by 3 means
    // rotating left by 5.
    const int64_t left = (-columns % tile.width + tile.width) % tile.width;
    for (auto row = tile.thresholds.begin(); row != tile.thresholds.end(); row += tile.width)
        std::rotate(row, row + left, row + tile.width);
}

// Puts the former halftone back where the failed one is current. Between its spot function's calls the program may have
// saved the graphics state.
void halftone_put_back(rip_context* ctx, const halftone_set* failed_set, const former_halftone& former) {
    for (gstate* gs = ctx->gs; gs; gs = gs->saved) {
        if (gs->kind == saved_kind::clipsave || gs->halftone != failed_set)
            continue;
        // Each graphics state gets its own reference to the former set, and gives up the one to
        // the failed set after the exchange.
        ps_unref(ctx, std::exchange(gs->halftone, ps_owner(former.set).release()));
        ps_unref(ctx, std::exchange(gs->halftone_dict, ps_owner(former.dict).release()));
        gs->screen_by_operator = former.by_operator;
        if (former.is_default)
            gs->state_flags |= state_halftone_default;
        gs_transfer_default_update(ctx, gs);
    }
}

// Makes the tiles that the current halftone lacks. Spot functions are called between its steps.
struct tile_frame {
    // Keeps the entries alive even if a spot function sets another halftone meanwhile.
    ps_owner<halftone_set*> set;
    former_halftone former; // It is empty when the halftone has been current for longer.
    int32_t index;
    // True while a spot function is out and its result is expected on the operand stack.
    bool waits;
    std::unique_ptr<spot_sampler> sampler;

    // Returns to the interpreter for each call of a spot function and goes on from index and
    // sampler when it comes back.
    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        if (std::exchange(waits, false)) {
            float v;
            if (rip_status status = pop_number(ctx, v); failed(status))
                return status;
            sampler->values.push_back(std::clamp(v, -1.0F, 1.0F));
        }
        for (; index < set->count; ++index) {
            const halftone_entry& entry = set->entries[index];
            if (!sampler) {
                // Asked only between tiles, as the one under way isn't in the cache yet.
                if (find(*ctx->colour, entry.id))
                    continue;
                if (entry.kind != screen_kind::spot_function) {
                    keep(ctx,
                         entry.kind == screen_kind::stochastic ? stochastic_tile(entry) : tile_of_thresholds(entry));
                    continue;
                }
                sampler = std::make_unique<spot_sampler>();
                sampler->entry = &entry;
                sampler->is_bitmap = ps_is_bitmap_spot(ctx, entry.spot);
                sampler->tile = screen_new_tile(entry.id, entry.px, entry.py, entry.qx, entry.qy);
                sampler->choose_points();
                // The default spot is computed here for all points at once, so no call is needed
                // and the tile is ranked in the same run.
                if (screen_spot_is_default(ctx, entry.spot))
                    for (device_point p : sampler->points)
                        sampler->values.push_back(screen_default_spot(p.x, p.y, screen_spots_are_fine(ctx)));
            }
            if (sampler->values.size() < sampler->points.size()) {
                // Room for both coordinates is made sure of first, since they are pushed without a
                // further check.
                if (rip_status status = ps_ostack_reserve(ctx, 2); failed(status))
                    return status;
                const device_point p = sampler->points[sampler->values.size()];
                *++ctx->op = ps_value::of_real(within_cell(p.x));
                *++ctx->op = ps_value::of_real(within_cell(p.y));
                waits = true;
                return entry.spot;
            }
            sampler->rank();
            // Equal x parts of the two sides mean a turn of 45 degrees where the pixels are
            // square. The move has to come before `keep`, which takes the tile away.
            if (entry.accurate && entry.px == -entry.qx)
                move_origin(*sampler->tile, entry, ctx->params);
            keep(ctx, std::move(sampler->tile));
            sampler.reset();
        }
        // The index goes past the count here. The first arrival tells the devices about the
        // finished halftone, and the next one only ends the frame.
        if (index++ == set->count) {
            if (rip_status status = tell_halftone(ctx, reason_setup, ctx->gs->device_chain); failed(status))
                return status;
            return colour_chain_setup(ctx);
        }
        return rip_status::ok;
    }
    void leave(rip_context* ctx) const {
        // An index below the count means that tiles are still lacking, as after an error in a spot
        // function. Once all are made, the new halftone stays.
        if (former.set && index < set->count)
            halftone_put_back(ctx, set, former);
    }
};

} // namespace

bool screen_spot_has_effects(rip_context* ctx, ps_value spot) {
    // A spot that can be had as a function of x and y from -1 to 1 counts as free of effects. One
    // for which no function is found counts as having them, too.
    return !screen_spot_is_default(ctx, spot) && !procedure_function(ctx, {spot, {{-1, 1}, {-1, 1}}});
}

// Null if the set has no entry for the colorant or its tile isn't in the cache. Looking it up also
// marks the tile as used.
halftone_tile* halftone_find_tile(rip_context* ctx, const halftone_set* set, ps_value colorant) {
    const halftone_entry* entry = halftone_find_entry(set, colorant);
    return entry ? find(*ctx->colour, entry->id) : nullptr;
}

bool halftone_lacks_tiles(const rip_context* ctx) {
    const gstate* gs = ctx->gs;
    const page_params* page = gs->page_device;
    // Only screened pages need thresholds.
    return gs->halftone && page && page->pd_flags & PD_HALFTONED &&
           std::any_of(gs->halftone->entries, gs->halftone->entries + gs->halftone->count,
                       [ctx](const halftone_entry& e) { return !find(*ctx->colour, e.id); });
}

// Returns again, as the frame does the work later. If no frame can be pushed, its `leave` won't
// run, so the former halftone is put back here.
rip_status screen_make_tiles(rip_context* ctx, const former_halftone& former) {
    halftone_set* set = ctx->gs->halftone;
    auto* frame = ps_push_frame<tile_frame>(ctx, 0, "@spotfunction"_n);
    if (!frame) {
        if (former.set)
            halftone_put_back(ctx, set, former);
        return rip_status::execstackoverflow;
    }
    frame->set = ps_share(ctx, set);
    frame->former = former;
    return rip_status::again;
}

rip_status halftone_refresh_device(rip_context* ctx, dev_reason reason, dev_node* node) {
    // The frame then tells the devices itself, once the tiles are there.
    if (halftone_lacks_tiles(ctx))
        return screen_make_tiles(ctx);
    // Both messages are sent before either status is looked at, so a failed transfer doesn't keep
    // the halftone from the devices. Without a failure, the greater status is returned.
    const rip_status transfer = send_transfer(ctx, reason, node), halftone = tell_halftone(ctx, reason, node);
    RETURN_IF_FAILED(transfer);
    RETURN_IF_FAILED(halftone);
    return std::max(transfer, halftone);
}

void tile_cache_drop_gstates(rip_context* ctx) {
    const page_params* page = ctx->gs->page_device;
    auto& tiles = ctx->colour->tiles;
    for (gstate* gs = ctx->gs; gs; gs = gs->saved) {
        if (gs->kind == saved_kind::clipsave || !gs->halftone)
            continue;
        // Graphics states below this one belong to another page device, whose resolution hasn't
        // changed.
        if (gs->page_device != page)
            break;
        for (halftone_entry& e : gs->halftone->all())
            if (e.kind == screen_kind::spot_function) {
                // The entry keeps its id while its cell changes, so a tile left in the cache would
                // be found again with the old size. Threshold and stochastic tiles are given in
                // pixels and don't depend on the resolution.
                std::erase_if(tiles, [&e](const auto& tile) { return tile->id == e.id; });
                screen_fit_cell(ctx, e); // to the new resolution
            }
    }
}

const rip_module colour_module = {
    .name = "colour",
    .create =
        [](rip_context* ctx) {
            ctx->colour = new colour_globals;
            return rip_status::ok;
        },
    .toplevel = nullptr,
    .destroy =
        [](rip_context* ctx) {
            // The procedures need the context to be cleared, so this comes before the globals are
            // deleted.
            if (ctx->colour)
                ctx->colour->procedures.clear(ctx);
            delete std::exchange(ctx->colour, nullptr);
        },
};

} // namespace rip
