// Paths and regions as bytes. Most segments begin where the last one ended, and many are horizontal or vertical: only
// what is new is written.
#include "rip/displaylist/records.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cstring>

namespace rip {
namespace {

struct path_head {
    uint32_t count, floats, glyph_count;
    uint32_t flags;
};

// A byte for each slot: its op, and how its points are written.
enum : uint8_t {
    slot_op = 0x7,
    slot_continues = 0x8, // begins at the last point
    slot_end = 0x30,      // both numbers
    end_both = 0x00,
    end_at_start = 0x10, // of the subpath
    end_same_x = 0x20,
    end_same_y = 0x30,
};

constexpr uint32_t kept_flags =
    path_made_as_rect | path_glyph_outline | path_keeps_area | path_region_first | path_box_valid;

bool begins_subpath(path_op before) { return before == path_op::close || before == path_op::move; }

template<class Put> void code_slots(const rip_path* path, Put&& put) {
    float x = 0, y = 0, start_x = 0, start_y = 0;
    path_op before = path_op::move;
    for (uint32_t i = 0; i < path->count; ++i) {
        const path_slot& s = path->slots[i];
        if (begins_subpath(before)) {
            start_x = s.x0;
            start_y = s.y0;
        }
        before = path->ops[i];
        auto code = static_cast<uint8_t>(before);
        if (i && s.x0 == x && s.y0 == y)
            code |= slot_continues;
        if (s.x1 == start_x && s.y1 == start_y)
            code |= end_at_start;
        else if (s.x1 == s.x0)
            code |= end_same_x;
        else if (s.y1 == s.y0)
            code |= end_same_y;
        put(s, code);
        x = s.x1;
        y = s.y1;
    }
}

size_t codes_size(uint32_t count) { return (size_t{count} + 3) & ~size_t{3}; }
size_t glyphs_offset(const path_head& h) {
    return (sizeof(path_head) + codes_size(h.count) + size_t{h.floats} * 4 + 7) & ~size_t{7};
}
size_t total(const path_head& h) { return glyphs_offset(h) + size_t{h.glyph_count} * sizeof(path_glyph); }

path_head head_of(const rip_path* path) {
    path_head h{path->count, 0, path->glyph_count, path->flags & kept_flags};
    code_slots(path, [&](const path_slot&, uint8_t code) {
        h.floats += code & slot_continues ? 0 : 2;
        const int end = code & slot_end;
        if (end != end_at_start)
            h.floats += end == end_both ? 2 : 1;
    });
    return h;
}

} // namespace

size_t path_bytes(const rip_path* path) { return total(head_of(path)); }

size_t put_path(uint8_t* to, const rip_path* path) {
    const path_head h = head_of(path);
    std::memcpy(to, &h, sizeof h);
    uint8_t* codes = to + sizeof h;
    auto* floats = reinterpret_cast<float*>(codes + codes_size(h.count));
    code_slots(path, [&](const path_slot& s, uint8_t code) {
        *codes++ = code;
        if (!(code & slot_continues)) {
            *floats++ = s.x0;
            *floats++ = s.y0;
        }
        const int end = code & slot_end;
        if (end == end_both || end == end_same_y)
            *floats++ = s.x1;
        if (end == end_both || end == end_same_x)
            *floats++ = s.y1;
    });
    if (h.glyph_count)
        std::memcpy(to + glyphs_offset(h), path->glyphs, size_t{h.glyph_count} * sizeof(path_glyph));
    return total(h);
}

rip_status get_path(rip_context* ctx, const uint8_t* from, float dx, float dy, rip_path*& path) {
    path_head h;
    std::memcpy(&h, from, sizeof h);
    if (!path || path->refs != 1 || path->capacity < h.count || path->glyph_count || h.glyph_count) {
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

    const uint8_t* codes = from + sizeof h;
    const auto* floats = reinterpret_cast<const float*>(codes + codes_size(h.count));
    float x = 0, y = 0, start_x = 0, start_y = 0;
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
        if (code & slot_continues) {
            s.x0 = x;
            s.y0 = y;
        } else {
            s.x0 = *floats++ + dx;
            s.y0 = *floats++ + dy;
        }
        if (begins_subpath(before)) {
            start_x = s.x0;
            start_y = s.y0;
        }
        switch (code & slot_end) {
        case end_at_start:
            x = start_x;
            y = start_y;
            break;
        case end_same_x:
            x = s.x0;
            y = *floats++ + dy;
            break;
        case end_same_y:
            x = *floats++ + dx;
            y = s.y0;
            break;
        default:
            x = *floats++ + dx;
            y = *floats++ + dy;
            break;
        }
        s.x1 = x;
        s.y1 = y;
        if (i == 0)
            box = {s.x0, s.x0, s.y0, s.y0};
        if (op != path_op::move) { // Breaks carry points that don't count.
            extend(s.x0, s.y0);
            extend(x, y);
        }
        path->ops[i] = before = op;
    }
    // Neither do those of glyph markers.
    if (h.flags & path_box_valid && !h.glyph_count) {
        path->box = box;
        path->flags |= path_box_valid;
    }
    if (h.glyph_count) {
        path->glyphs = mem_new_array<path_glyph>(ctx, h.glyph_count);
        if (!path->glyphs)
            return rip_status::VMerror;
        path->glyph_count = path->glyph_capacity = h.glyph_count;
        std::memcpy(path->glyphs, from + glyphs_offset(h), size_t{h.glyph_count} * sizeof(path_glyph));
        for (uint32_t i = 0; i < h.glyph_count; ++i) {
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
