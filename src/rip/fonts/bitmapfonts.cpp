// Type 32 fonts: bitmaps in device pixels, which addglyph and its kin put in and take out.
//
// A bitmap is drawn as the rectangles of its runs, so that at its own size it gives the same pixels again, and every
// device, size and operator can take it like any other outline.
#include "rip/fonts/bitmapfonts.h"

#include "rip/fonts/entries.h"
#include "rip/fonts/operators.h"
#include "rip/graphics/bitrows.h"

#include <map>

namespace rip {

namespace {

// Edges are whole device pixels, and a row is padded to whole bytes: a width of 9 gives a stride
// of 2.
struct bitmap_glyph {
    glyph_widths widths;
    int32_t x0, y0, width, height;
    std::vector<uint8_t> rows; // the first is that at y0

    size_t stride() const { return (static_cast<size_t>(width) + 7) / 8; }
    font_bytes row(int32_t y) const { return part_of(rows, static_cast<size_t>(y) * stride(), stride()); }
};

// A CID leads to a number and the number to a bitmap. glyph_present takes the first step; draw and
// find expect its result, not a CID.
class bitmap_program final : public glyph_program {
public:
    bool draw(rip_context*, uint32_t glyph, outline_builder& out, device_point& advance) override {
        const bitmap_glyph* g = find(glyph);
        if (!g)
            return false;
        advance = g->widths.width;
        // Equal rows next to each other share their rectangles. Three equal rows from y0 = 10 give
        // rectangles from 10 to 13. Row y equals itself, so `end` moves on by at least one each
        // time. A glyph without pixels still has its advance.
        for (int32_t y = 0, end = 0; y < g->height && g->width; y = end) {
            while (end < g->height && std::ranges::equal(g->row(end), g->row(y)))
                ++end;
            const auto low = static_cast<float>(g->y0 + y), high = static_cast<float>(g->y0 + end);
            // Each search starts where the last run ended, so `to` must survive from one round to
            // the next.
            for (int32_t from, to = 0; bitrow_find_run(g->row(y).data(), to, g->width, from, to);) {
                const auto left = static_cast<float>(g->x0 + from), right = static_cast<float>(g->x0 + to);
                out.move(left, low);
                out.line(right, low);
                out.line(right, high);
                out.line(left, high);
                out.close();
            }
        }
        return true;
    }
    // Each bitmap has a number of its own, so one that replaces another is never taken for it in the cache.
    uint32_t glyph_present(uint32_t cid) override {
        // A missing CID falls back to CID 0. The result 0 means that there is no glyph, which is
        // unambiguous because add gives numbers from 1.
        auto found = numbers.find(cid);
        if (found == numbers.end())
            found = numbers.find(0);
        return found == numbers.end() ? 0 : found->second;
    }

    const bitmap_glyph* find(uint32_t glyph) const {
        const auto found = glyphs.find(glyph);
        return found == glyphs.end() ? nullptr : &found->second;
    }
    void add(uint32_t cid, bitmap_glyph glyph) {
        // Without this the old bitmap would stay in `glyphs` with no CID leading to it.
        remove(cid, cid);
        numbers[cid] = ++last_number;
        glyphs.emplace(last_number, std::move(glyph));
    }
    void remove(uint32_t first, uint32_t last) {
        // Both ends of the range are included. The loop visits existing entries alone, so a range
        // up to UINT32_MAX costs no more than the glyphs within it.
        for (auto at = numbers.lower_bound(first); at != numbers.end() && at->first <= last; at = numbers.erase(at))
            glyphs.erase(at->second);
    }

private:
    std::map<uint32_t, uint32_t> numbers; // by CID
    std::unordered_map<uint32_t, bitmap_glyph> glyphs;
    uint32_t last_number = 0;
};

// The program of the font on top of `operands` operands.
rip_status take_bitmap_font(rip_context* ctx, int operands, bitmap_program*& program) {
    if (!ps_has_operands(ctx, operands))
        return rip_status::stackunderflow;
    if (!ps_is_dict(*ctx->op))
        return rip_status::typecheck;
    const font_instance* font = font_of_dict(ctx->op->as<ps_dict>());
    if (!font || font->record->type != font_type::bitmap)
        return rip_status::invalidfont;
    // The cast relies on the check of the font's type above.
    program = static_cast<bitmap_program*>(font->record->program);
    return rip_status::ok;
}

// metrics bitmap cid font addglyph -
rip_status op_addglyph(rip_context* ctx, ps_object*) {
    // With a limit of 0 addglyph fails before it looks at its operands.
    if (ctx->params.max_font_item == 0)
        return rip_status::limitcheck;
    bitmap_program* program;
    if (rip_status status = take_bitmap_font(ctx, 4, program); failed(status))
        return status;
    const ps_value cid = ctx->op[-1], bits = ctx->op[-2];
    float v[10];
    // Ten numbers include metrics for vertical writing; six do not.
    const bool has_vertical = ps_get_float_array(ctx->op[-3], v, 10);
    if (!cid.is_int() || !(has_vertical || ps_get_float_array(ctx->op[-3], v, 6)) || !ps_is_string(bits))
        return rip_status::typecheck;
    // This has to come before the rounding: it keeps the edges and their differences within
    // int32_t, and it also turns away NaN, for which the comparison is false.
    if (!std::all_of(v + 2, v + 6, [](float edge) { return std::abs(edge) < 32767; }))
        return rip_status::limitcheck;
    const auto edge = [&](int i) { return static_cast<int32_t>(std::lround(v[i])); };
    // Width and height come from the rounded edges, so edges at 0.4 and 2.6 give 0 and 3 and a
    // width of 3, though the difference is 2.2.
    bitmap_glyph glyph{{{v[0], v[1]}, {v[0], v[1]}, {}}, edge(2), edge(3), edge(4) - edge(2), edge(5) - edge(3), {}};
    if (has_vertical)
        glyph.widths = {{v[0], v[1]}, {v[6], v[7]}, {v[8], v[9]}};
    // Reversed edges give a negative size and are refused, while a size of 0 is allowed.
    if (cid.integer() < 0 || cid.integer() > INT32_MAX || glyph.width < 0 || glyph.height < 0)
        return rip_status::rangecheck;
    // A bitmap 9 wide and 3 high needs 6 bytes. Further bytes of the string are ignored.
    const size_t size = glyph.stride() * static_cast<size_t>(glyph.height);
    if (string_bytes(bits).size() < size)
        return rip_status::rangecheck;
    // The glyph keeps a copy, so later changes to the string don't reach it.
    glyph.rows.assign(string_bytes(bits).data(), string_bytes(bits).data() + size);
    program->add(static_cast<uint32_t>(cid.integer()), std::move(glyph));
    // Operands are popped on success alone; after an error they are still on the stack.
    ps_pop(ctx, 4);
    return rip_status::ok;
}

// first last font removeglyphs -
rip_status op_removeglyphs(rip_context* ctx, ps_object*) {
    bitmap_program* program;
    if (rip_status status = take_bitmap_font(ctx, 3, program); failed(status))
        return status;
    if (!ctx->op[-1].is_int() || !ctx->op[-2].is_int())
        return rip_status::typecheck;
    const int64_t first = ctx->op[-2].integer(), last = ctx->op[-1].integer();
    if (last < first)
        return rip_status::rangecheck;
    const auto cid = [](int64_t v) { return static_cast<uint32_t>(std::clamp<int64_t>(v, 0, UINT32_MAX)); };
    // A range wholly below 0 has to be skipped, since clamping would turn -5 to -1 into 0 to 0 and
    // remove CID 0.
    if (last >= 0)
        program->remove(cid(first), cid(last));
    ps_pop(ctx, 3);
    return rip_status::ok;
}

// font removeall -
rip_status op_removeall(rip_context* ctx, ps_object*) {
    bitmap_program* program;
    if (rip_status status = take_bitmap_font(ctx, 1, program); failed(status))
        return status;
    program->remove(0, UINT32_MAX);
    ps_pop(ctx);
    return rip_status::ok;
}

} // namespace

glyph_program* bitmap_program_new() { return new bitmap_program; }

// `glyph` is a number from glyph_present, and the font must be a bitmap font. An unknown number
// gives widths of zero.
glyph_widths bitmap_glyph_widths(const font_record& font, uint32_t glyph) {
    const bitmap_glyph* found = static_cast<const bitmap_program*>(font.program)->find(glyph);
    return found ? found->widths : glyph_widths{};
}

const operator_row bitmap_font_operators[] = {
    {"addglyph", op_addglyph},
    {"removeglyphs", op_removeglyphs},
    {"removeall", op_removeall},
    {},
};

} // namespace rip
