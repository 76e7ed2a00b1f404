// Regions, hairlines, glyphs and image masks in one colour word.
#include "rip/raster/marks.h"

#include "rip/graphics/bitrows.h"
#include "rip/graphics/path.h"
#include "rip/graphics/regionbuilder.h"
#include "rip/kernel/memory.h"
#include "rip/raster/image_rows.h"
#include "rip/raster/spans.h"
#include "rip/raster/writers.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <vector>

namespace rip {
namespace {

// Words of a screen, which lies still on the page whatever is painted through it.
struct screen_store {
    const band_writer* w;
    const screen_pattern* screen;
    const merge_mode* merge; // null: replace

    void some(word* at, uint64_t mask) const {
        place p(*this, at);
        put(at, p.next(*this), mask);
    }
    void all(word* at, int64_t count) const {
        place p(*this, at);
        for (int64_t i = 0; i < count; ++i)
            put(at + i, p.next(*this), ~uint64_t{0});
    }

private:
    struct place {
        const uint64_t* row;
        int32_t column;

        place(const screen_store& s, const word* at) {
            const int64_t offset = reinterpret_cast<const uint8_t*>(at) - s.w->buffer, line = offset / s.w->stride;
            const int64_t x = ((offset - line * s.w->stride) * 8 >> s.w->log2_bpp) - s.w->x_bias;
            int32_t tile_row;
            s.screen->tile->locate(static_cast<int32_t>(x), static_cast<int32_t>(s.w->y1 - 1 - line), column, tile_row);
            row = s.screen->tile->level_row(s.screen->level, tile_row);
        }
        uint64_t next(const screen_store& s) {
            const int shift = column & 63;
            const uint64_t* at = row + (column >> 6);
            uint64_t bits = shift ? at[0] >> shift | at[1] << (64 - shift) : at[0];
            column = (column + (64 >> s.w->log2_bpp)) % s.screen->tile->width;
            if (s.w->log2_bpp) { // 16 pixels of 4 bits
                bits = (bits & 0xFF) | (bits & 0xFF00) << 24;
                bits = (bits | bits << 12) & 0x000F000F000F000F;
                bits = (bits | bits << 6) & 0x0303030303030303;
                bits = ((bits | bits << 3) & 0x1111111111111111) +
                       0x1111111111111111 * static_cast<uint64_t>(s.screen->base);
            }
            return bits ^ s.screen->invert;
        }
    };
    void put(word* at, uint64_t fresh, uint64_t mask) const {
        *at = merge ? merge_word<uint8_t>(*merge, fresh, *at, mask) : (*at & ~mask) | (fresh & mask);
    }
};

// Calls draw(store) with what stores this paint.
template<class Draw> void with_store(const band_writer& w, const gstate* gs, const solid_paint& paint, Draw&& draw) {
    const merge_mode mode = merge_mode_of(gs, w.log2_bpp);
    if (paint.screen) {
        draw(screen_store{&w, paint.screen, merging(gs) ? &mode : nullptr});
    } else if (merging(gs)) {
        if (paint.wide)
            draw(merging_store<uint16_t>{paint.colour, paint.planes, mode});
        else
            draw(merging_store<uint8_t>{paint.colour, paint.planes, mode});
    } else if (~paint.planes == 0 && w.bpp == 8) {
        draw(byte_store{paint.colour});
    } else if (~paint.planes == 0) {
        draw(solid_store{paint.colour});
    } else {
        draw(masked_store{paint.colour, paint.planes});
    }
}

template<class Store>
void store_rect(const band_writer& w, const Store& store, int32_t x0, int32_t x1, int32_t y0, int32_t y1) {
    const int64_t bit = (int64_t{x0} + w.x_bias) << w.log2_bpp, bits = (int64_t{x1} - x0) << w.log2_bpp;
    uint8_t* line = w.row(y1 - 1);
    for (int32_t n = y1 - y0; n > 0; --n, line += w.stride)
        store_span(line, bit, bits, store);
}

// Runs of set bits in a row of 32-bit words, lowest bit first.
template<class Run> void glyph_row_runs(const uint8_t* bits, int32_t width, Run&& run) {
    const auto* words = reinterpret_cast<const uint32_t*>(bits);
    int32_t start = -1; // of a run that goes on from the word before
    for (int32_t x = 0; x < width; x += 32, ++words) {
        uint32_t rest = width - x < 32 ? *words & ((1U << (width - x)) - 1) : *words;
        if (start >= 0) {
            const int32_t n = std::countr_one(rest);
            if (n == 32)
                continue;
            run(start, x + n);
            start = -1;
            rest &= ~0U << n;
        }
        while (rest) {
            const int32_t from = std::countr_zero(rest), n = std::countr_one(rest >> from);
            if (from + n == 32) {
                start = x + from;
                break;
            }
            run(x + from, x + from + n);
            rest &= ~0U << (from + n);
        }
    }
    if (start >= 0)
        run(start, width);
}

} // namespace

void paint_region(rip_context* ctx, const band_writer& w, const region& shape, const solid_paint& paint) {
    with_store(w, ctx->gs, paint,
               [&](const auto& store) { store_region(w, shape, [&](int32_t, uint8_t*) { return store; }); });
}

void paint_hairlines(rip_context* ctx, const band_writer& w, const region& clip, std::span<const hairline> lines,
                     const solid_paint& paint) {
    with_store(w, ctx->gs, paint, [&](const auto& store) {
        for (const hairline& line : lines)
            walk_hairline(clip, line, [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1) {
                store_rect(w, store, x0, x1, y0, y1);
            });
    });
}

// For each byte of a glyph's mask, the bytes of the eight pixels that it sets.
static constexpr auto byte_masks = [] {
    std::array<uint64_t, 256> masks{};
    for (size_t bits = 0; bits < masks.size(); ++bits)
        for (int i = 0; i < 8; ++i)
            if (bits >> i & 1)
                masks[bits] |= uint64_t{0xFF} << 8 * i;
    return masks;
}();

// Wider glyphs are painted run by run: most of their bytes are empty, or like the one before.
static constexpr int32_t widest_in_bytes = 256;

// Rows of a glyph in a plane of 8 bits, eight pixels at a time. The plane must reach to the end of the last eight.
static void paint_glyph_bytes(const uint8_t* bits, int32_t bits_stride, int32_t width, int32_t rows, uint8_t* line,
                              int64_t line_stride, uint64_t colour) {
    const int32_t bytes = (width + 7) / 8, last_bits = 0xFF >> (-width & 7);
    for (; rows > 0; --rows, bits += bits_stride, line += line_stride)
        for (int32_t i = 0; i < bytes; ++i) {
            uint64_t pixels;
            std::memcpy(&pixels, line + 8 * i, 8);
            pixels ^= (pixels ^ colour) & byte_masks[i + 1 == bytes ? bits[i] & last_bits : bits[i]];
            std::memcpy(line + 8 * i, &pixels, 8);
        }
}

rip_status paint_glyphs(rip_context* ctx, const band_writer& w, const region& clip, glyph_run run,
                        const solid_paint& paint) {
    with_store(w, ctx->gs, paint, [&](const auto& store) {
        for (const placed_glyph& placed : run) {
            const glyph_entry* glyph = placed.glyph;
            if (!glyph || !glyph->height || placed.x >= clip.x1 || placed.x + glyph->width <= clip.x0 ||
                placed.y - glyph->height >= clip.y1 || placed.y <= clip.y0)
                continue;
            const uint8_t* bits = glyph->mask();
            const int32_t stride = glyph->stride();
            const bool inside = clip.single_rect && placed.x >= clip.x0 && placed.x + glyph->width <= clip.x1;
            const int32_t top = std::min(placed.y, clip.y1), low = std::max(placed.y - glyph->height, clip.y0);
            if constexpr (std::is_same_v<decltype(store), const byte_store&>)
                if (inside && glyph->width <= widest_in_bytes && placed.x + glyph->width + 7 <= w.x1) {
                    paint_glyph_bytes(bits + int64_t{stride} * (placed.y - top), stride, glyph->width, top - low,
                                      w.row(top - 1) + (placed.x + w.x_bias), w.stride, store.colour);
                    continue;
                }
            for (int32_t y = top - 1; y >= low; --y)
                glyph_row_runs(bits + int64_t{stride} * (placed.y - 1 - y), glyph->width, [&](int32_t x0, int32_t x1) {
                    if (inside)
                        store_span(w.row(y), (int64_t{placed.x} + x0 + w.x_bias) << w.log2_bpp,
                                   int64_t{x1 - x0} << w.log2_bpp, store);
                    else
                        clip_rect(
                            clip, placed.x + x0, placed.x + x1, y, y + 1,
                            [&](int32_t a, int32_t b, int32_t c, int32_t d) { store_rect(w, store, a, b, c, d); });
                });
        }
    });
    return rip_status::ok;
}

namespace {

// True if no pixel of the clip can have its centre within the corners. That goes for most runs of a mask that is finer
// than the pixels.
bool misses_centres(const device_point (&p)[4], const region& clip) {
    constexpr float margin = 1.0F / 64; // for rounding
    const auto misses = [](float low, float high, int32_t start, int32_t end) {
        const float first = std::max(std::ceil(low - 0.5F - margin), static_cast<float>(start));
        const float last = std::min(std::floor(high - 0.5F + margin), static_cast<float>(end - 1));
        return last < first;
    };
    const auto [left, right] = std::minmax({p[0].x, p[1].x, p[2].x, p[3].x});
    const auto [bottom, top] = std::minmax({p[0].y, p[1].y, p[2].y, p[3].y});
    return misses(left, right, clip.x0, clip.x1) || misses(bottom, top, clip.y0, clip.y1);
}

// True if a row of a mask meets far fewer pixels than it has samples.
bool is_finer_than_pixels(const image_row_place& place) {
    constexpr double fine = 0.25; // square pixels for each sample
    const rip_matrix& m = place.matrix;
    const double size = std::fabs(double{m.a} * m.d - double{m.b} * m.c);
    return place.orientation == image_orientation::general && size > 0 && size < fine && std::isfinite(m.tx + m.ty);
}

// Finds the set samples of a turned mask's row in which the centre of one of the clip's pixels lies, or beside which it
// lies so closely that rounding decides. They are in order, and may be named twice.
std::vector<int32_t> samples_at_centres(const region& clip, const mask_row& mask) {
    // In pixels. It is more than misses_centres has, the overlap of the rows and the outline's distance from the
    // centre.
    constexpr double margin = 1.0 / 32;
    const image_row_outline outline(mask.place, mask.count, clip, margin);
    const int32_t first = mask.place.first.column, end = first + mask.count;
    std::vector<int32_t> found;
    for (int32_t y = outline.y0; y < outline.y1; ++y) {
        int32_t x0, x1;
        if (!outline.columns(y, clip, x0, x1))
            continue;
        for (int32_t x = x0; x < x1; ++x) {
            const double u = x * outline.u_x + y * outline.u_y + outline.u_0;
            const int32_t last = std::min(static_cast<int32_t>(std::floor(u + outline.u_margin)), end - 1);
            for (int32_t i = std::max(static_cast<int32_t>(std::floor(u - outline.u_margin)), first); i <= last; ++i)
                if (bitrow_get(mask.bits, i - first))
                    found.push_back(i);
        }
    }
    std::ranges::sort(found);
    return found;
}

// Calls add(from, to) for the runs of a mask that is finer than the pixels, but only for those that may have the centre
// of a pixel. They are the same pieces that mask_runs gives.
template<class Add> rip_status each_run_at_centres(const region& clip, const mask_row& mask, Add&& add) {
    const int32_t first = mask.place.first.column, end = first + mask.count;
    int32_t done = first;
    for (const int32_t sample : samples_at_centres(clip, mask)) {
        if (sample < done)
            continue;
        const int32_t piece = sample - sample % mask_piece_columns;
        const int32_t low = std::max(piece, first), high = std::min(piece + mask_piece_columns, end);
        int32_t from = sample, to = sample + 1;
        while (from > low && bitrow_get(mask.bits, from - 1 - first))
            --from;
        while (to < high && bitrow_get(mask.bits, to - first))
            ++to;
        RETURN_IF_FAILED(add(from, to));
        done = to;
    }
    return rip_status::ok;
}

// In a turned mask each run of set samples is a parallelogram. It paints the pixels whose centres lie inside, as an
// upright one does. Each row reaches a hair into the next one, and beyond the mask's outline, which is the clip: a
// common edge may be rounded in two ways, and would lose some pixels otherwise.
rip_status turned_mask_region(rip_context* ctx, const region& clip, const mask_row& mask, ps_owner<region*>& result) {
    constexpr float hair = 1.0F / 128; // pixels
    const rip_matrix& m = mask.place.matrix;
    const float row_height = std::hypot(m.c, m.d), overlap = row_height > 0 ? hair / row_height : 0;
    const float column_width = std::hypot(m.a, m.b), beside = column_width > 0 ? hair / column_width : 0;
    const ps_owner path = path_new(ctx, 64);
    if (!path)
        return rip_status::VMerror;
    const int32_t first = mask.place.first.column, end = first + mask.count;
    const auto v = static_cast<float>(mask.place.first.row), above = v == 0 ? -overlap : v;
    const auto add_run = [&](int32_t from, int32_t to) {
        const float s = static_cast<float>(from) - (from == first ? beside : 0);
        const float e = static_cast<float>(to) + (to == end ? beside : 0);
        const float corners[4][2] = {{s, above}, {e, above}, {e, v + 1}, {s, v + 1}};
        device_point p[4];
        for (int i = 0; i < 4; ++i)
            if (!mtx_transform(m, corners[i][0], corners[i][1], p[i].x, p[i].y))
                return rip_status::rangecheck;
        for (device_point& far : std::span(p).last(2)) {
            far.x += m.c * overlap;
            far.y += m.d * overlap;
        }
        if (misses_centres(p, clip))
            return rip_status::ok;
        for (int i = 0; i < 4; ++i) {
            path_slot* slot = path_seg_append_to(ctx, path, i < 3 ? path_op::line : path_op::close);
            if (!slot)
                return rip_status::VMerror;
            *slot = {p[i].x, p[i].y, p[(i + 1) & 3].x, p[(i + 1) & 3].y};
        }
        return rip_status::ok;
    };
    if (is_finer_than_pixels(mask.place)) {
        RETURN_IF_FAILED(each_run_at_centres(clip, mask, add_run));
    } else {
        for (mask_runs run(mask); run.next();)
            RETURN_IF_FAILED(add_run(run.from, run.to));
    }
    if (path->empty()) {
        result = {ctx, region_empty(ctx)};
        return result ? rip_status::ok : rip_status::VMerror;
    }
    return path_to_centres(ctx, path, clip, result);
}

// Collects the rectangles of one row. Any two of them have the same device rows or none in common.
class row_rectangles {
public:
    void operator()(int32_t x0, int32_t x1, int32_t y0, int32_t y1) { all.push_back({y0, y1, x0, x1}); }

    rip_status make_region(rip_context* ctx, region*& result) {
        if (all.empty()) {
            result = region_empty(ctx);
            return result ? rip_status::ok : rip_status::VMerror;
        }
        std::ranges::sort(all, {}, [](const rectangle& r) { return std::pair(r.y0, r.x0); });
        const auto count = static_cast<uint32_t>(2 * all.size());
        region_scratch* scratch = region_scratch_begin(ctx, count + 1, count);
        if (!scratch)
            return rip_status::VMerror;
        region_builder builder(ctx, *scratch);
        int32_t end = all.front().y0;
        for (size_t i = 0; i < all.size();) {
            const rectangle& first = all[i];
            if (first.y0 > end)
                builder.add_row(end, builder.next_xs());
            int32_t* const start = builder.next_xs();
            int32_t* to = start;
            for (; i < all.size() && all[i].y0 == first.y0; ++i) {
                if (to != start && all[i].x0 <= to[-1]) {
                    to[-1] = std::max(to[-1], all[i].x1);
                    continue;
                }
                *to++ = all[i].x0;
                *to++ = all[i].x1;
            }
            builder.add_row(first.y0, to);
            end = first.y1;
        }
        result = builder.finish(end, fill_rule::any);
        return result ? rip_status::ok : rip_status::VMerror;
    }

private:
    struct rectangle {
        int32_t y0, y1, x0, x1;
    };
    std::vector<rectangle> all;
};

} // namespace

rip_status mask_row_region(rip_context* ctx, region* clip, const mask_row& mask, region*& result) {
    if (mask.place.lies_along_axes()) {
        row_rectangles rectangles;
        walk_mask_row(*clip, mask, rectangles);
        return rectangles.make_region(ctx, result);
    }
    ps_owner<region*> whole;
    RETURN_IF_FAILED(turned_mask_region(ctx, *clip, mask, whole));
    result = region_intersect(ctx, whole, clip, region_result::owned);
    return result ? rip_status::ok : rip_status::VMerror;
}

rip_status image_row_region(rip_context* ctx, const region& clip, const image_row_place& place, int32_t count,
                            region*& result) {
    row_rectangles rectangles;
    walk_image_row(clip, place, count, [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1, const sample_walk&) {
        rectangles(x0, x1, y0, y1);
    });
    return rectangles.make_region(ctx, result);
}

// For each byte of a mask's row, the bytes of the eight pixels that it sets.
static constexpr auto row_byte_masks = [] {
    std::array<uint64_t, 256> masks{};
    for (size_t bits = 0; bits < masks.size(); ++bits)
        for (int i = 0; i < 8; ++i)
            if (bits << i & 0x80)
                masks[bits] |= uint64_t{0xFF} << 8 * i;
    return masks;
}();

// Paints a mask whose samples are pixels into a plane of 8 bits, eight of them at a time: dotted areas have a run at
// every other pixel. Returns false for other masks and clips, whose runs have to be found.
static bool paint_mask_bytes(const band_writer& w, const region& clip, const mask_row& mask, uint64_t colour) {
    const rip_matrix& m = mask.place.matrix;
    if (mask.place.orientation != image_orientation::rows || m.a != 1 || !clip.single_rect)
        return false;
    const auto [low, high] = std::minmax(
        {image_row_edge(mask.place.first.row, m.d, m.ty), image_row_edge(mask.place.first.row + 1, m.d, m.ty)});
    const int32_t left = image_sample_edge(mask.place.first.column, m.a, m.tx);
    const int32_t first = std::max(clip.x0 - left, 0), end = std::min(clip.x1 - left, mask.count);
    for (int32_t y = std::max(low, clip.y0); y < std::min(high, clip.y1); ++y) {
        uint8_t* const line = w.row(y) + (left + w.x_bias);
        int32_t i = first;
        const auto paint_until = [&](int32_t stop) {
            for (; i < stop; ++i)
                if (bitrow_get(mask.bits, i))
                    line[i] = static_cast<uint8_t>(colour);
        };
        paint_until(std::min((first + 7) & ~7, end));
        for (; i + 8 <= end; i += 8)
            if (const uint8_t bits = mask.bits[i >> 3]) {
                uint64_t pixels;
                std::memcpy(&pixels, line + i, 8);
                pixels ^= (pixels ^ colour) & row_byte_masks[bits];
                std::memcpy(line + i, &pixels, 8);
            }
        paint_until(end);
    }
    return true;
}

rip_status paint_mask_row(rip_context* ctx, const band_writer& w, region* clip, const mask_row& mask,
                          const solid_paint& paint) {
    if (mask.place.lies_along_axes()) {
        with_store(w, ctx->gs, paint, [&](const auto& store) {
            if constexpr (std::is_same_v<decltype(store), const byte_store&>)
                if (paint_mask_bytes(w, *clip, mask, store.colour))
                    return;
            walk_mask_row(*clip, mask, [&](int32_t x0, int32_t x1, int32_t y0, int32_t y1) {
                store_rect(w, store, x0, x1, y0, y1);
            });
        });
        return rip_status::ok;
    }
    ps_owner<region*> shape;
    RETURN_IF_FAILED(turned_mask_region(ctx, *clip, mask, shape));
    region* inside = bw_clipped(ctx, &w, clip, shape);
    if (!inside)
        return rip_status::VMerror;
    paint_region(ctx, w, *inside, paint);
    return rip_status::ok;
}

bool mask_runs::next() {
    if (to == run_end) {
        const int32_t first = mask.place.first.column;
        int32_t start = 0, end = 0;
        if (!bitrow_find_run(mask.bits, run_end - first, mask.count, start, end))
            return false;
        to = first + start;
        run_end = first + end;
    }
    from = to;
    to = run_end;
    if (mask.place.orientation == image_orientation::general)
        to = from + std::min(run_end - from, mask_piece_columns - from % mask_piece_columns);
    return true;
}

} // namespace rip
