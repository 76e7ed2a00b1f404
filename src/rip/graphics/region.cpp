// Regions: making, moving and combining them.
#include "rip/graphics/region.h"

#include "rip/graphics/gstate.h"
#include "rip/graphics/scan.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <cstring>

namespace rip {
namespace {

// The scratch sets and the shared empty region belong to the context. A borrowed result lies in
// one of these sets, so it lasts only until a later operation picks the same set again.
region_scratch_sets& scratch_of(rip_context* ctx) { return ctx->graphics->regions; }

// Everything not set here becomes zero or its default, so the callers fill in arrays, box and
// flags afterwards. The count starts at 1 for scratch shapes, too, which is why a count of 1 alone
// doesn't make a region writable.
void init_header(region* r) {
    *r = {};
    r->refs = 1;
    r->attributes = attr_read | attr_write;
    r->type = type_region;
}

// Merges two sorted lists of spans, and keeps the pixels for which inside(in a, in b) holds.
template<class Inside>
int32_t* merge_spans(std::span<const int32_t> a, std::span<const int32_t> b, int32_t* out, Inside inside) {
    const int32_t *pa = a.data(), *pb = b.data(), *ea = pa + a.size(), *eb = pb + b.size();
    bool in_a = false, in_b = false, in = false;
    while (pa != ea || pb != eb) {
        const int32_t x = pb == eb || (pa != ea && *pa <= *pb) ? *pa : *pb;
        // Both lists are advanced past x before the test. So the union of {0, 5} and {5, 9} has no
        // edge at 5 and comes out as {0, 9}.
        if (pa != ea && *pa == x) {
            ++pa;
            in_a = !in_a;
        }
        if (pb != eb && *pb == x) {
            ++pb;
            in_b = !in_b;
        }
        if (inside(in_a, in_b) != in) {
            in = !in;
            *out++ = x;
        }
    }
    return out;
}

// Clips sorted spans to the one from start to end. With 4 and 12, the list {0, 5, 8, 10, 11, 20}
// becomes {4, 5, 8, 10, 11, 12}. The loop stops at the first span that begins at or after `end`.
int32_t* merge_one_span(int32_t start, int32_t end, std::span<const int32_t> spans, int32_t* out) {
    for (size_t i = 0; i < spans.size() && spans[i] < end; i += 2)
        if (spans[i + 1] > start) {
            *out++ = std::max(spans[i], start);
            *out++ = std::min(spans[i + 1], end);
        }
    return out;
}

// Walks the bands of both regions from y to end and writes one band for each step in which neither changes; bands equal
// to the one before are joined.
template<class Merge>
region* sweep(rip_context* ctx, region* a, region* b, int32_t y, int32_t end, region_result result, Merge merge) {
    // A step ends at a row of a or b, or at `end`, and writes one row at most. The two extra rows
    // leave room for the start and the closing row, so the rows needn't grow in the loop.
    const uint32_t rows = static_cast<uint32_t>(a->row_count + b->row_count) + 2;
    region_scratch* scratch = region_scratch_begin(ctx, rows, static_cast<uint32_t>(a->x_count + b->x_count) + 2, a, b);
    if (!scratch)
        return nullptr;

    // The band that holds y, or -1 above the region's first row.
    auto band_at = [](const region* r, int32_t at) {
        const region_row* after = std::upper_bound(r->rows, r->rows + r->row_count, at,
                                                   [](int32_t v, const region_row& row) { return v < row.y; });
        return static_cast<int32_t>(after - r->rows) - 1;
    };
    int32_t ia = band_at(a, y), ib = band_at(b, y);
    int32_t last = -1;
    uint32_t used = 0, band_first = 0;
    while (y < end) {
        // An index of -1 lies above the region, and the last row only closes the band before it.
        // In both cases the region adds no spans at this y.
        const bool has_a = ia >= 0 && ia < a->row_count - 1, has_b = ib >= 0 && ib < b->row_count - 1;
        const std::span<const int32_t> xa = has_a ? a->band(ia) : std::span<const int32_t>();
        const std::span<const int32_t> xb = has_b ? b->band(ib) : std::span<const int32_t>();
        // The first estimate can be too small, because a tall band of one region is written again
        // for each differing band of the other. The merges write no more values than they read, so
        // the sum of both sizes is enough.
        const uint32_t wanted = used + static_cast<uint32_t>(xa.size() + xb.size());
        if (wanted > scratch->xs_capacity && !region_scratch_grow_xs(ctx, scratch, wanted))
            return nullptr;

        // This pointer is taken after the growth, which may have moved the array.
        int32_t* start = scratch->xs + used;
        const auto n = static_cast<uint32_t>(merge(xa, xb, start) - start);
        const bool same = last >= 0 && n == used - band_first &&
                          std::memcmp(start, scratch->xs + band_first, n * sizeof(int32_t)) == 0;
        // Empty bands before the first spans are left out. Later ones are kept as rows without x
        // values, since they separate the bands above and below. If the band equals the last one,
        // `used` stays put and the next merge overwrites the copy.
        if (!same && (n || last >= 0)) {
            scratch->rows[++last] = {y, used};
            band_first = used;
            used += n;
        }
        const int32_t next_a = ia + 1 < a->row_count ? a->rows[ia + 1].y : end;
        const int32_t next_b = ib + 1 < b->row_count ? b->rows[ib + 1].y : end;
        y = std::min({next_a, next_b, end});
        // The second condition keeps the index on the closing row when `end` only stood in for a
        // missing next row.
        ia += next_a == y && ia + 1 < a->row_count;
        ib += next_b == y && ib + 1 < b->row_count;
    }
    // The closing row gives the last band its lower edge and its end in the x values. If no band
    // was written, it is the only row, and the result is empty.
    scratch->rows[++last] = {y, used};
    return region_finish_scratch(ctx, scratch, last, result);
}

// A borrowed answer may be one of the operands itself and carries no new reference. An owned one
// has a reference that the caller must give back.
region* answer(rip_context* ctx, region* r, region_result result) {
    return result == region_result::borrowed ? r : region_share(ctx, r);
}

region* empty_result(rip_context* ctx, region_result result, const region* a, const region* b) {
    if (result == region_result::owned)
        return region_empty(ctx);
    // region_empty would add a reference that nobody gives back for a borrowed result, so an empty
    // scratch shape is used instead.
    region_scratch* scratch = region_scratch_begin(ctx, 1, 2, a, b);
    if (!scratch)
        return nullptr;
    scratch->rows[0] = {};
    return region_finish_scratch(ctx, scratch, 0, result);
}

bool is_borrowed(const region* r) { return r->storage == region_borrowed; }

// Replaces r by a private copy unless the caller holds the only reference. On success the
// reference to the old region is gone; on failure r and its reference are as before.
bool make_writable(rip_context* ctx, region*& r, bool force_copy) {
    if (r->refs == 1 && !force_copy && !is_borrowed(r))
        return true;
    region* copy = region_copy(ctx, r);
    if (!copy)
        return false;
    if (!is_borrowed(r))
        ps_unref(ctx, r);
    r = copy;
    return true;
}

} // namespace

// Header, rows and x values share one block, so they are freed together. The arrays aren't filled,
// and the box and flags are still cleared: the caller has to set them.
region* region_alloc(rip_context* ctx, int32_t row_count, int32_t x_count) {
    const size_t rows = static_cast<size_t>(row_count) * sizeof(region_row);
    auto* r =
        static_cast<region*>(mem_alloc(ctx, sizeof(region) + rows + static_cast<size_t>(x_count) * sizeof(int32_t)));
    if (!r)
        return nullptr;
    init_header(r);
    r->row_count = row_count;
    r->x_count = x_count;
    r->rows = reinterpret_cast<region_row*>(r + 1);
    r->xs = reinterpret_cast<int32_t*>(r->rows + row_count);
    return r;
}

region* region_new_rect(rip_context* ctx, int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
    region* r = region_alloc(ctx, 2, 2);
    if (!r)
        return nullptr;
    r->x0 = x0;
    r->x1 = x1;
    r->y0 = y0;
    r->y1 = y1;
    r->single_rect = r->one_span_per_band = true;
    // A row holds the top of its band and the index of its first x value. The second row closes
    // the region: its y is the bottom edge, and its index is the count of x values.
    r->rows[0] = {y0, 0};
    r->rows[1] = {y1, 2};
    r->xs[0] = x0;
    r->xs[1] = x1;
    return r;
}

// The context keeps the first reference and each caller gets another. Thus the count is above 1
// while a caller holds it, and make_writable would copy the region instead of changing it.
region* region_empty(rip_context* ctx) {
    region*& shared = scratch_of(ctx).shared_empty;
    if (!shared) {
        shared = region_alloc(ctx, 0, 0);
        if (!shared)
            return nullptr;
        shared->single_rect = true;
    }
    ps_ref(shared);
    return shared;
}

// Counting a reference wouldn't keep a borrowed region alive, since its scratch set will be
// overwritten. It is copied instead, or replaced by the shared empty region.
region* region_share(rip_context* ctx, region* r) {
    if (is_borrowed(r))
        return r->empty() ? region_empty(ctx) : region_copy(ctx, r);
    ps_ref(r);
    return r;
}

// The rows hold indexes rather than pointers, so they can be copied as they are. The count and the
// attributes aren't taken over: the copy starts with one reference, readable and writable.
region* region_copy(rip_context* ctx, const region* r) {
    region* copy = region_alloc(ctx, r->row_count, r->x_count);
    if (!copy)
        return nullptr;
    if (!r->empty()) {
        std::memcpy(copy->rows, r->rows, static_cast<size_t>(r->row_count) * sizeof(region_row));
        std::memcpy(copy->xs, r->xs, static_cast<size_t>(r->x_count) * sizeof(int32_t));
    }
    copy->x0 = r->x0;
    copy->x1 = r->x1;
    copy->y0 = r->y0;
    copy->y1 = r->y1;
    copy->rule = r->rule;
    copy->single_rect = r->single_rect;
    copy->one_span_per_band = r->one_span_per_band;
    return copy;
}

bool region_release(rip_context* ctx, ps_object* object) {
    auto* r = static_cast<region*>(object);
    if (r->storage == region_separate) {
        mem_free(ctx, r->rows);
        mem_free(ctx, r->xs);
    }
    return true;
}

// Derives box and flags from the arrays, which must be complete. A gap between bands clears
// `one_span_per_band`, because it has no span at all.
void region_update_bbox(region* r) {
    r->x0 = r->x1 = r->y0 = r->y1 = 0;
    r->single_rect = r->row_count == 0 || (r->row_count == 2 && r->x_count == 2);
    r->one_span_per_band = r->row_count > 0;
    if (r->empty())
        return;
    r->y0 = r->rows[0].y;
    r->y1 = r->rows[r->row_count - 1].y;
    bool first = true;
    for (int32_t i = 0; i < r->band_count(); ++i) {
        const std::span<const int32_t> xs = r->band(i);
        r->one_span_per_band &= xs.size() == 2;
        if (xs.empty())
            continue;
        // The spans are sorted, so the first and last value of a band are its extremes.
        r->x0 = first ? xs.front() : std::min(r->x0, xs.front());
        r->x1 = first ? xs.back() : std::max(r->x1, xs.back());
        first = false;
    }
}

// Right and bottom edges are exclusive, so 0 to 10 and 10 to 20 are disjoint. An empty region's
// box of zeros within -5 to 5 doesn't count as disjoint; callers test for empty regions first.
bool region_bbox_disjoint(const region* a, const region* b) {
    return !(a->x0 < b->x1 && b->x0 < a->x1 && a->y0 < b->y1 && b->y0 < a->y1);
}

int64_t region_pixel_count(const region& r) {
    int64_t count = 0;
    for (int32_t i = 0; i < r.band_count(); ++i) {
        const std::span<const int32_t> xs = r.band(i);
        int64_t in_row = 0;
        for (size_t k = 0; k < xs.size(); k += 2)
            in_row += int64_t{xs[k + 1]} - xs[k];
        // A band from y = 0 to 10 with the spans {0, 5, 8, 10} has 7 pixels in a row and adds 70.
        count += in_row * (int64_t{r.rows[i + 1].y} - r.rows[i].y);
    }
    return count;
}

// This compares the arrays, not the pixels: a region with one band split into two equal ones
// differs from its joined form. Fill rule and flags don't matter.
bool region_equal(const region* a, const region* b) {
    return a == b ||
           (a->row_count == b->row_count && a->x_count == b->x_count &&
            std::equal(a->rows, a->rows + a->row_count, b->rows) && std::equal(a->xs, a->xs + a->x_count, b->xs));
}

// The caller goes on with the returned region, as the old reference may have been given up. After
// null it still holds the old one.
region* region_translate(rip_context* ctx, region* r, int32_t dx, int32_t dy) {
    if ((dx == 0 && dy == 0) || r->empty())
        return r;
    if (!make_writable(ctx, r, false))
        return nullptr;
    r->x0 += dx;
    r->x1 += dx;
    r->y0 += dy;
    r->y1 += dy;
    for (int32_t i = 0; i < r->row_count; ++i)
        r->rows[i].y += dy;
    for (int32_t i = 0; i < r->x_count; ++i)
        r->xs[i] += dx;
    return r;
}

// Only the outer edges move: the top, the bottom, and the two ends of each band. With dx = 1, {0,
// 5, 8, 10} becomes {-1, 5, 8, 11}, and the hole keeps its width. `force_copy` has no effect if
// there is nothing to grow.
region* region_grow(rip_context* ctx, region* r, int32_t dx, int32_t dy, bool force_copy) {
    if ((dx == 0 && dy == 0) || r->empty())
        return r;
    if (!make_writable(ctx, r, force_copy))
        return nullptr;
    r->x0 -= dx;
    r->x1 += dx;
    r->y0 -= dy;
    r->y1 += dy;
    r->rows[0].y -= dy;
    r->rows[r->row_count - 1].y += dy;
    for (int32_t i = 0; i < r->band_count(); ++i)
        if (r->rows[i].first != r->rows[i + 1].first) {
            // A band without spans is skipped, since these indexes would hit the values of its
            // neighbours.
            r->xs[r->rows[i].first] -= dx;
            r->xs[r->rows[i + 1].first - 1] += dx;
        }
    return r;
}

region* region_intersect(rip_context* ctx, region* a, region* b, region_result result) {
    if (a == b || a->empty())
        return answer(ctx, a, result);
    if (b->empty())
        return answer(ctx, b, result);
    if (region_bbox_disjoint(a, b))
        return empty_result(ctx, result, a, b);
    // If a plain rectangle covers the other region's box, that other region is the answer, and
    // nothing has to be built.
    auto holds = [](const region* outer, const region* inner) {
        return outer->single_rect && inner->x0 >= outer->x0 && inner->x1 <= outer->x1 && inner->y0 >= outer->y0 &&
               inner->y1 <= outer->y1;
    };
    if (holds(a, b))
        return answer(ctx, b, result);
    if (holds(b, a))
        return answer(ctx, a, result);

    const int32_t y0 = std::max(a->y0, b->y0), y1 = std::min(a->y1, b->y1);
    if (a->single_rect && b->single_rect) {
        // The boxes overlap, as tested above, so this rectangle has at least one pixel.
        const int32_t x0 = std::max(a->x0, b->x0), x1 = std::min(a->x1, b->x1);
        if (result == region_result::owned)
            return region_new_rect(ctx, x0, y0, x1, y1);
        region_scratch* scratch = region_scratch_begin(ctx, 2, 2, a, b);
        if (!scratch)
            return nullptr;
        scratch->rows[0] = {y0, 0};
        scratch->rows[1] = {y1, 2};
        scratch->xs[0] = x0;
        scratch->xs[1] = x1;
        return region_finish_scratch(ctx, scratch, 1, result);
    }
    // Most clips have one span in each band: no need to merge two lists.
    if (b->one_span_per_band)
        std::swap(a, b);
    if (a->one_span_per_band)
        return sweep(ctx, a, b, y0, y1, result, [](auto xa, auto xb, int32_t* out) {
            return xa.empty() ? out : merge_one_span(xa[0], xa[1], xb, out);
        });
    return sweep(ctx, a, b, y0, y1, result, [](auto xa, auto xb, int32_t* out) {
        return merge_spans(xa, xb, out, [](bool in_a, bool in_b) { return in_a && in_b; });
    });
}

region* region_union(rip_context* ctx, region* a, region* b, region_result result) {
    if (a->empty() || a == b)
        return answer(ctx, b, result);
    if (b->empty())
        return answer(ctx, a, result);
    // If one region ends above the other, the rows between them become a band without spans.
    return sweep(ctx, a, b, std::min(a->y0, b->y0), std::max(a->y1, b->y1), result, [](auto xa, auto xb, int32_t* out) {
        return merge_spans(xa, xb, out, [](bool in_a, bool in_b) { return in_a || in_b; });
    });
}

region* region_subtract(rip_context* ctx, region* a, region* b, region_result result) {
    if (a->empty() || b->empty() || region_bbox_disjoint(a, b))
        return answer(ctx, a, result);
    // Only the rows of `a` can remain, so the sweep keeps to them. If `b` covers all of `a`, no
    // band is written and the result is empty.
    return sweep(ctx, a, b, a->y0, a->y1, result, [](auto xa, auto xb, int32_t* out) {
        return merge_spans(xa, xb, out, [](bool in_a, bool in_b) { return in_a && !in_b; });
    });
}

const region_row* region_row_find(const region* r, int32_t y) {
    if (r->empty() || y < r->y0 || y >= r->y1)
        return nullptr;
    const region_row* after = std::upper_bound(r->rows, r->rows + r->row_count, y,
                                               [](int32_t v, const region_row& row) { return v < row.y; });
    // The range test guarantees that a row at or above y exists and that it isn't the closing one.
    // So the entry after the result can be read for the end of the band.
    return after - 1;
}

// ----- scratch arrays

region_scratch* region_scratch_begin(rip_context* ctx, uint32_t rows, uint32_t xs, const region* a, const region* b) {
    region_scratch* scratch = scratch_of(ctx).sets;
    // An operand may be a borrowed result of an earlier step, and its set must not be overwritten
    // while it is read. At most two sets are skipped, so three are enough.
    while (&scratch->shape == a || &scratch->shape == b)
        ++scratch;
    if (!region_scratch_grow_rows(ctx, scratch, rows) || !region_scratch_grow_xs(ctx, scratch, xs))
        return nullptr;
    return scratch;
}

bool region_scratch_grow_rows(rip_context* ctx, region_scratch* scratch, uint32_t rows) {
    if (rows <= scratch->rows_capacity)
        return true;
    // Doubling keeps repeated growth rare. From 0, a need of 10 gives 266; a later need of 300
    // gives 532 + 256 = 788.
    const uint32_t capacity = std::max(rows, scratch->rows_capacity * 2) + 256;
    if (!mem_resize(ctx, scratch->rows, capacity))
        return false;
    scratch->rows_capacity = capacity;
    return true;
}

bool region_scratch_grow_xs(rip_context* ctx, region_scratch* scratch, uint32_t xs) {
    if (xs <= scratch->xs_capacity)
        return true;
    const uint32_t capacity = std::max(xs, scratch->xs_capacity * 2) + 512;
    // The sweep calls this with bands already written, so it depends on their values being kept.
    if (!mem_resize(ctx, scratch->xs, capacity))
        return false;
    scratch->xs_capacity = capacity;
    return true;
}

region* region_finish_scratch(rip_context* ctx, region_scratch* scratch, int32_t last_row, region_result result) {
    region_row* rows = scratch->rows;
    // Bands without spans are cut off at the bottom, then at the top, so that the box fits
    // tightly. Rows {0, 0}, {10, 2}, {20, 2} lose the last one, and y = 10 closes the region.
    while (last_row > 0 && rows[last_row - 1].first == rows[last_row].first)
        --last_row;
    int32_t first = 0;
    while (first < last_row && rows[first].first == rows[first + 1].first)
        ++first;
    if (first) {
        std::copy(rows + first, rows + last_row + 1, rows); // gaps hold no x values: the indexes stay
        last_row -= first;
    }
    region& shape = scratch->shape;
    init_header(&shape);
    shape.storage = region_borrowed;
    shape.rule = fill_rule::any;
    shape.rows = rows;
    shape.xs = scratch->xs;
    // With no band left, both counts stay 0, which is the form of an empty region.
    if (last_row > 0) {
        shape.row_count = last_row + 1;
        shape.x_count = static_cast<int32_t>(rows[last_row].first);
    }
    region_update_bbox(&shape);
    return answer(ctx, &shape, result);
}

void region_scratch_release(rip_context* ctx) {
    region_scratch_sets& scratch = scratch_of(ctx);
    for (region_scratch& set : scratch.sets) {
        mem_free(ctx, set.rows);
        mem_free(ctx, set.xs);
    }
    // This gives back only the context's own reference; another holder keeps the empty region
    // alive.
    ps_unref(ctx, scratch.shared_empty);
    scan_workspace_release(ctx);
    // Clearing the pointers and capacities lets a later operation start again with new arrays.
    scratch = {};
}

} // namespace rip
