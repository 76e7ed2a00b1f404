// Paths and regions as bytes. A plot has a million paths, so they take few: most segments begin where the last one
// ended, and that point isn't written again.
#include "platform/packedpoints.h"
#include "rip/displaylist/records.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rip {

namespace {

using point_bits = platform::packed_point<uint32_t>;

// Points are compared and subtracted as bit patterns, so that the written ones come back exactly,
// which differences of floats wouldn't ensure.
point_bits bits_of(float x, float y) { return {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y)}; }

struct path_head {
    uint32_t count;
    point_bits first;
    uint16_t flags;
    uint8_t width;   // the bits of each step
    bool has_glyphs; // Their number and the glyphs come last.
};

// A byte for each slot: its op, whether it begins at the last point, and the steps to its end.
enum : uint8_t {
    // The op takes bits 0 to 2, the flag bit 3, and the code of the end bits 4 to 7. Op 2 that
    // continues and has end code 3 is 0x2 | 0x8 | 0x30 = 0x3a.
    slot_op = 0x7,
    slot_continues = 0x8,
    slot_end_shift = 4,
};

// path_box_valid is kept though the box isn't written: it tells get_path to work the box out again
// from the points.
constexpr uint32_t kept_flags =
    path_made_as_rect | path_glyph_outline | path_keeps_area | path_region_first | path_box_valid;

bool begins_subpath(path_op before) { return before == path_op::close || before == path_op::move; }

// Passes on the code of each slot and each step, in their order.
template<class Put, class PutStep> void code_slots(const rip_path* path, Put&& put_code, PutStep&& put_step) {
    // layout_of runs this to measure and put_path to write, so both see the same steps. get_path
    // tracks the last point and the start by the same rules, so a change here needs one there.
    point_bits last{}, start{};
    path_op before = path_op::move;
    for (uint32_t i = 0; i < path->count; ++i) {
        const path_slot& s = path->slots[i];
        const point_bits begin = bits_of(s.x0, s.y0), end = bits_of(s.x1, s.y1);
        if (begins_subpath(before))
            start = begin;
        before = path->ops[i];
        auto code = static_cast<uint8_t>(before);
        // The first slot counts as continuing, since the head holds its point. Otherwise the steps
        // are differences modulo 2^32: from 5 to 3 is 0xfffffffe, and adding that to 5 gives 3
        // again.
        if (!i || begin == last) {
            code |= slot_continues;
        } else {
            put_step(begin.x - last.x);
            put_step(begin.y - last.y);
        }
        code |= platform::code_point(start, begin, end, put_step) << slot_end_shift;
        put_code(code);
        last = end;
    }
}

size_t glyphs_offset(size_t end_of_steps) {
    return (end_of_steps + alignof(path_glyph) - 1) & ~(alignof(path_glyph) - 1);
}

} // namespace

path_layout layout_of(const rip_path* path) {
    size_t steps = 0;
    platform::step_width<uint32_t> widest;
    code_slots(
        path, [](uint8_t) {},
        [&](uint32_t step) {
            ++steps;
            widest.add(step);
        });
    const int width = widest.bits();
    const size_t glyphs = glyphs_offset(sizeof(path_head) + path->count + platform::bytes_of_steps(steps, width));
    const size_t glyph_bytes = path->glyph_count ? sizeof(uint64_t) + path->glyph_count * sizeof(path_glyph) : 0;
    return {width, glyphs, glyphs + glyph_bytes};
}

void put_path(uint8_t* to, const rip_path* path, const path_layout& layout) {
    const point_bits first = path->count ? bits_of(path->slots[0].x0, path->slots[0].y0) : point_bits{};
    const path_head h{path->count, first, static_cast<uint16_t>(path->flags & kept_flags),
                      static_cast<uint8_t>(layout.width), path->glyph_count > 0};
    std::memcpy(to, &h, sizeof h);
    uint8_t* codes = to + sizeof h;
    // The steps begin behind all the codes, so that both can be written in one pass. Their place
    // must be taken before `codes` moves on.
    platform::step_writer steps(codes + h.count, layout.width);
    code_slots(
        path, [&](uint8_t code) { *codes++ = code; }, [&](uint32_t step) { steps.put(step); });
    steps.end();
    if (h.has_glyphs) {
        const uint64_t glyphs = path->glyph_count;
        std::memcpy(to + layout.glyphs, &glyphs, sizeof glyphs);
        // The glyphs are copied with their font pointers and no reference is taken here, so
        // something else must keep the fonts alive for as long as the bytes are read.
        std::memcpy(to + layout.glyphs + sizeof glyphs, path->glyphs, glyphs * sizeof(path_glyph));
    }
}

rip_status get_path(rip_context* ctx, const uint8_t* from, float dx, float dy, rip_path*& path) {
    path_head h;
    std::memcpy(&h, from, sizeof h);
    // A path is filled again if nobody else holds it, it has room, and no glyphs are involved. A
    // new one gets at least 16 slots, so that short paths after this one fit as well.
    if (!path || path->refs != 1 || path->capacity < h.count || path->glyph_count || h.has_glyphs) {
        ps_owner made = path_new(ctx, std::max(h.count, 16U));
        if (!made)
            return rip_status::VMerror;
        ps_replace(ctx, path, std::move(made));
    } else if (path->region) {
        ps_unref(ctx, path->region);
        path->region = nullptr;
    }
    path->count = h.count;
    path->flags = static_cast<uint16_t>(h.flags & ~path_box_valid);

    const uint8_t* const codes = from + sizeof h;
    platform::step_reader steps(codes + h.count, h.width);
    // `at` keeps the bits as they were written, and dx and dy are added just to the placed floats.
    // Moving `at` itself would spoil the later steps, which are differences of bits.
    point_bits at = h.first, start{};
    const auto place = [&](float& x, float& y) {
        x = std::bit_cast<float>(at.x) + dx;
        y = std::bit_cast<float>(at.y) + dy;
    };
    device_box box{};
    path_op before = path_op::move;
    const auto extend = [&box](float px, float py) {
        box.x0 = std::min(box.x0, px);
        box.x1 = std::max(box.x1, px);
        box.y0 = std::min(box.y0, py);
        box.y1 = std::max(box.y1, py);
    };
    for (uint32_t i = 0; i < h.count; ++i) {
        const uint8_t code = codes[i];
        const auto op = static_cast<path_op>(code & slot_op);
        path_slot& s = path->slots[i];
        if (!(code & slot_continues)) {
            at.x += steps.take<uint32_t>();
            at.y += steps.take<uint32_t>();
        }
        place(s.x0, s.y0);
        if (begins_subpath(before))
            start = at;
        platform::take_point(at, start, code >> slot_end_shift, steps);
        place(s.x1, s.y1);
        if (i == 0)
            box = {s.x0, s.x0, s.y0, s.y0};
        if (op != path_op::move) { // Breaks carry points that don't count.
            extend(s.x0, s.y0);
            extend(s.x1, s.y1);
        }
        path->ops[i] = before = op;
    }
    // Neither do those of glyph markers.
    if (h.flags & path_box_valid && !h.has_glyphs) {
        path->box = box;
        path->flags |= path_box_valid;
    }
    if (h.has_glyphs) {
        // The offset isn't stored but follows from where the steps end, so glyphs_offset must give
        // here what it gave in layout_of.
        const uint8_t* glyphs = from + glyphs_offset(static_cast<size_t>(steps.end() - from));
        uint64_t count;
        std::memcpy(&count, glyphs, sizeof count);
        path->glyphs = mem_new_array<path_glyph>(ctx, count);
        if (!path->glyphs)
            return rip_status::VMerror;
        path->glyph_count = path->glyph_capacity = static_cast<uint32_t>(count);
        std::memcpy(path->glyphs, glyphs + sizeof count, count * sizeof(path_glyph));
        for (uint64_t i = 0; i < count; ++i) {
            // The bytes brought pointers without references, and the new path needs its own.
            ps_ref(path->glyphs[i].sized_font);
            ps_ref(path->glyphs[i].font);
        }
    }
    return rip_status::ok;
}

// ----- regions

namespace {

struct region_head {
    int32_t row_count, x_count, x0, y0;
    fill_rule rule;
    uint8_t width; // the bytes of each number that follows
};

// Regions can reach from one end of the numbers to the other, so that a distance may need all 32 bits.
uint32_t distance(int32_t from, int32_t to) { return static_cast<uint32_t>(to) - static_cast<uint32_t>(from); }
// The sum wraps as the difference did: from -2000000000 to 2000000000 is 4000000000, more than an
// int32_t holds, and adding it gives 2000000000 again.
int32_t moved(int32_t from, uint32_t distance) { return static_cast<int32_t>(static_cast<uint32_t>(from) + distance); }

// The head is followed by the rows and the number of xs of each band, and then by the xs, counted from x0. Most regions
// are clips of small marks, and no such number is above 255.
int width_of_numbers(const region* r) {
    // The width of the region bounds the distances of the xs. The largest number sets the size for
    // all: a region 300 pixels wide takes two bytes even for the height of a band of one row.
    uint32_t largest = distance(r->x0, r->x1);
    for (int32_t i = 0; i < r->band_count(); ++i)
        largest =
            std::max({largest, distance(r->rows[i].y, r->rows[i + 1].y), static_cast<uint32_t>(r->band(i).size())});
    return largest <= UINT8_MAX ? 1 : largest <= UINT16_MAX ? 2 : 4;
}

// A rectangle from (10, 5) to (20, 8) has one band and becomes 3, 2, 0, 10: the band's height, its
// number of xs, and the xs less 10.
template<class Number> void put_numbers(uint8_t* to, const region* r) {
    auto* next = reinterpret_cast<Number*>(to);
    for (int32_t i = 0; i < r->band_count(); ++i) {
        *next++ = static_cast<Number>(distance(r->rows[i].y, r->rows[i + 1].y));
        *next++ = static_cast<Number>(r->band(i).size());
    }
    for (int32_t i = 0; i < r->x_count; ++i)
        next[i] = static_cast<Number>(distance(r->x0, r->xs[i]));
}

// Heights and counts are summed up again. With x0 = 10, y0 = 5, dx = 100 and dy = 0, the numbers
// 3, 2, 0, 10 give the rows {5, 0} and {8, 2} and the xs 110 and 120. The last row has no xs and
// just ends the band before it.
template<class Number> void get_numbers(const uint8_t* from, const region_head& h, int32_t dx, int32_t dy, region* r) {
    const auto* next = reinterpret_cast<const Number*>(from);
    region_row row{h.y0 + dy, 0};
    r->rows[0] = row;
    for (int32_t i = 1; i < h.row_count; ++i) {
        row.y = moved(row.y, *next++);
        row.first += *next++;
        r->rows[i] = row;
    }
    for (int32_t i = 0; i < h.x_count; ++i)
        r->xs[i] = moved(h.x0 + dx, next[i]);
}

// Calls f with a number of this width.
template<class F> void with_width(int width, F&& f) {
    if (width == 1)
        f(uint8_t{});
    else if (width == 2)
        f(uint16_t{});
    else
        f(uint32_t{});
}

} // namespace

size_t region_bytes(const region* r) {
    const size_t numbers = 2 * static_cast<size_t>(r->band_count()) + static_cast<size_t>(r->x_count);
    return sizeof(region_head) + numbers * static_cast<size_t>(width_of_numbers(r));
}

void put_region(uint8_t* to, const region* r) {
    // The width is worked out anew here, so the region mustn't change after region_bytes has given
    // the size.
    const int width = width_of_numbers(r);
    const region_head h{r->row_count, r->x_count, r->x0, r->y0, r->rule, static_cast<uint8_t>(width)};
    std::memcpy(to, &h, sizeof h);
    with_width(width, [&](auto number) { put_numbers<decltype(number)>(to + sizeof h, r); });
}

region* get_region(rip_context* ctx, const uint8_t* from, int32_t dx, int32_t dy) {
    region_head h;
    std::memcpy(&h, from, sizeof h);
    // get_numbers writes the first row without asking, so a region without rows mustn't get there.
    if (!h.row_count)
        return region_empty(ctx);
    region* r = region_alloc(ctx, h.row_count, h.x_count);
    if (!r)
        return nullptr;
    with_width(h.width, [&](auto number) { get_numbers<decltype(number)>(from + sizeof h, h, dx, dy, r); });
    r->rule = h.rule;
    // The head has just one corner, so the box is found from the rows and xs, which must be in
    // place by now.
    region_update_bbox(r);
    return r;
}

} // namespace rip
