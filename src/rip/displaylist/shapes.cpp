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
    slot_op = 0x7,
    slot_continues = 0x8,
    slot_end_shift = 4,
};

constexpr uint32_t kept_flags =
    path_made_as_rect | path_glyph_outline | path_keeps_area | path_region_first | path_box_valid;

bool begins_subpath(path_op before) { return before == path_op::close || before == path_op::move; }

// Passes on the code of each slot and each step, in their order.
template<class Put, class PutStep> void code_slots(const rip_path* path, Put&& put_code, PutStep&& put_step) {
    point_bits last{}, start{};
    path_op before = path_op::move;
    for (uint32_t i = 0; i < path->count; ++i) {
        const path_slot& s = path->slots[i];
        const point_bits begin = bits_of(s.x0, s.y0), end = bits_of(s.x1, s.y1);
        if (begins_subpath(before))
            start = begin;
        before = path->ops[i];
        auto code = static_cast<uint8_t>(before);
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
    platform::step_writer steps(codes + h.count, layout.width);
    code_slots(
        path, [&](uint8_t code) { *codes++ = code; }, [&](uint32_t step) { steps.put(step); });
    steps.end();
    if (h.has_glyphs) {
        const uint64_t glyphs = path->glyph_count;
        std::memcpy(to + layout.glyphs, &glyphs, sizeof glyphs);
        std::memcpy(to + layout.glyphs + sizeof glyphs, path->glyphs, glyphs * sizeof(path_glyph));
    }
}

rip_status get_path(rip_context* ctx, const uint8_t* from, float dx, float dy, rip_path*& path) {
    path_head h;
    std::memcpy(&h, from, sizeof h);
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
        const uint8_t* glyphs = from + glyphs_offset(static_cast<size_t>(steps.end() - from));
        uint64_t count;
        std::memcpy(&count, glyphs, sizeof count);
        path->glyphs = mem_new_array<path_glyph>(ctx, count);
        if (!path->glyphs)
            return rip_status::VMerror;
        path->glyph_count = path->glyph_capacity = static_cast<uint32_t>(count);
        std::memcpy(path->glyphs, glyphs + sizeof count, count * sizeof(path_glyph));
        for (uint64_t i = 0; i < count; ++i) {
            ps_ref(path->glyphs[i].sized_font);
            ps_ref(path->glyphs[i].font);
        }
    }
    return rip_status::ok;
}

// ----- regions

namespace {

struct region_head {
    int32_t row_count, x_count;
    uint32_t rule, reserved;
};

} // namespace

size_t region_bytes(const region* r) {
    return sizeof(region_head) + static_cast<size_t>(r->row_count) * sizeof(region_row) +
           static_cast<size_t>(r->x_count) * sizeof(int32_t);
}

void put_region(uint8_t* to, const region* r) {
    const region_head h{r->row_count, r->x_count, static_cast<uint32_t>(r->rule), 0};
    std::memcpy(to, &h, sizeof h);
    auto* rows = reinterpret_cast<region_row*>(to + sizeof h);
    std::copy_n(r->rows, r->row_count, rows);
    std::copy_n(r->xs, r->x_count, reinterpret_cast<int32_t*>(rows + r->row_count));
}

region* get_region(rip_context* ctx, const uint8_t* from, int32_t dx, int32_t dy) {
    region_head h;
    std::memcpy(&h, from, sizeof h);
    if (!h.row_count)
        return region_empty(ctx);
    region* r = region_alloc(ctx, h.row_count, h.x_count);
    if (!r)
        return nullptr;
    const auto* rows = reinterpret_cast<const region_row*>(from + sizeof h);
    const auto* xs = reinterpret_cast<const int32_t*>(rows + h.row_count);
    for (int32_t i = 0; i < h.row_count; ++i)
        r->rows[i] = {rows[i].y + dy, rows[i].first};
    for (int32_t i = 0; i < h.x_count; ++i)
        r->xs[i] = xs[i] + dx;
    r->rule = static_cast<fill_rule>(h.rule);
    region_update_bbox(r);
    return r;
}

} // namespace rip
