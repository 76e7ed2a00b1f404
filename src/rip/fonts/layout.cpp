/*
 * Works out a glyph's widths, box and shift by letting each source override the one before: the
 * font program, then Metrics, then Metrics2 or a default for vertical writing. An answer from
 * CDevProc stands above them all and is kept in the font record by selector. To get one, a caller
 * pushes the question, runs the procedure and takes the answer, after which layout_of returns the
 * stored layout. Placed glyphs are mapped to device space at the end, straight from the program's
 * own units.
 */
#include "rip/fonts/layout.h"

#include "rip/fonts/bitmapfonts.h"
#include "rip/kernel/numbers.h"

namespace rip {

namespace {

bool has_own_cdevproc(const font_record& record) { return record.cdevproc && !record.usual_cdevproc; }

// An entry of Metrics is a width, [bearing width], or both as vectors.
void apply_metrics(ps_value entry, float unit, glyph_layout& layout) {
    // A glyph without an entry matches none of these forms and keeps the program's values. With a
    // unit of 0.001 and a box that starts at 0.02, [50 600] gives a shift of 0.03 and a width of
    // 0.6.
    float v[4];
    if (ps_get_float(entry, v) || ps_get_float_array(entry, v, 1)) {
        layout.width = {v[0] * unit, 0};
    } else if (ps_get_float_array(entry, v, 2)) {
        layout.shift = {v[0] * unit - layout.box.x0, 0};
        layout.width = {v[1] * unit, 0};
    } else if (ps_get_float_array(entry, v, 4)) {
        layout.shift = {v[0] * unit - layout.box.x0, v[1] * unit};
        layout.width = {v[2] * unit, v[3] * unit};
    }
    const auto [dx, dy] = layout.shift;
    layout.box = {layout.box.x0 + dx, layout.box.y0 + dy, layout.box.x1 + dx, layout.box.y1 + dy};
}

} // namespace

glyph_layout layout_of(rip_context* ctx, const text_code& c) {
    const font_record& record = *c.record();
    // A stored layout already includes Metrics, so it is returned whole and nothing is applied
    // twice.
    if (record.layouts)
        if (const auto known = record.layouts->find(c.selector.bits); known != record.layouts->end())
            return known->second;
    const glyph_metrics own = record.program->metrics(ctx, c.glyph);
    const float unit = record.unit;
    glyph_layout layout{};
    layout.box = {own.box.x0 * unit, own.box.y0 * unit, own.box.x1 * unit, own.box.y1 * unit};
    layout.is_damaged = own.is_damaged;
    if (record.type == font_type::bitmap) {
        static_cast<glyph_widths&>(layout) = bitmap_glyph_widths(record, c.glyph);
        return layout;
    }
    layout.width = {own.advance.x * unit, own.advance.y * unit};
    if (record.metrics)
        apply_metrics(ps_dict_get(record.metrics.as<ps_dict>(), c.selector), record.metrics_unit, layout);

    float v[4];
    if (record.usual_cdevproc) {
        layout.vertical_advance = {0, record.vertical_advance};
        layout.vertical_origin = {layout.width.x / 2, record.vertical_origin};
    } else if (record.metrics2 && ps_get_float_array(ps_dict_get(record.metrics2.as<ps_dict>(), c.selector), v, 4)) {
        layout.vertical_advance = {v[0] * record.metrics_unit, v[1] * record.metrics_unit};
        layout.vertical_origin = {v[2] * record.metrics_unit, v[3] * record.metrics_unit};
    } else if (record.by_cid() && !record.cdevproc) { // one em down, from above the middle
        // For example, with an em of 1 and a width of 0.5 the advance is (0, -1) and the origin is
        // (0.25, 0.88).
        const float em = record.program->units_per_em() * unit;
        layout.vertical_advance = {0, -em};
        layout.vertical_origin = {layout.width.x / 2, 0.88F * em};
    } else {
        // The vertical origin stays at zero here, so both writing modes place the glyph alike.
        layout.vertical_advance = layout.width;
    }
    return layout;
}

// Turns false once the answer is stored, so a glyph is asked about once until the record's layouts
// are cleared.
bool layout_needs_cdevproc(const text_code& c) {
    const font_record& record = *c.record();
    return has_own_cdevproc(record) && !c.procedure && !(record.layouts && record.layouts->contains(c.selector.bits));
}

rip_status layout_push_question(rip_context* ctx, const text_code& c) {
    // Room for ten numbers and the selector is made at once, so that the stack never holds half a
    // question.
    if (rip_status status = ps_ostack_reserve(ctx, 11); failed(status))
        return status;
    const glyph_layout l = layout_of(ctx, c);
    // The procedure works in the units of Metrics, hence the division; layout_take_answer
    // multiplies by the same unit. Both must keep to this order of the ten numbers.
    for (float v : {l.width.x, l.width.y, l.box.x0, l.box.y0, l.box.x1, l.box.y1, l.vertical_advance.x,
                    l.vertical_advance.y, l.vertical_origin.x, l.vertical_origin.y})
        *++ctx->op = ps_value::of_real(v / c.record()->metrics_unit);
    *++ctx->op = c.selector;
    return rip_status::ok;
}

// The box that the procedure returns would only size a mask, and masks take their size from the outline.
rip_status layout_take_answer(rip_context* ctx, const text_code& c) {
    float v[10];
    if (!ps_has_operands(ctx, 10))
        return rip_status::stackunderflow;
    if (rip_status status = ps_pop_floats(ctx, ctx->op - 9, v, 10); failed(status))
        return status;
    ps_pop(ctx, 10);
    // This gives the shift, the box and the damage mark, which stay; only the widths come from the
    // answer. Numbers 2 to 5 are the box that is dropped.
    glyph_layout layout = layout_of(ctx, c);
    font_record& record = *c.record();
    for (float& value : v)
        value *= record.metrics_unit;
    static_cast<glyph_widths&>(layout) = {{v[0], v[1]}, {v[6], v[7]}, {v[8], v[9]}};
    if (!record.layouts) {
        // The record is entered in the set once, together with its new map.
        record.layouts = new glyph_layouts;
        ctx->fonts->with_layouts.insert(&record);
    }
    record.layouts->insert_or_assign(c.selector.bits, layout);
    return rip_status::ok;
}

// ----- placed glyphs

rip_matrix text_glyph::em_to_device() const {
    // The result maps coordinates in which 1 is one em. A program of 2048 units with a unit of
    // 1/2048 has an em of 1, so the matrix stays as it is.
    const float em = record()->program->units_per_em() * record()->unit;
    return {matrix.a * em, matrix.b * em, matrix.c * em, matrix.d * em, origin.x, origin.y};
}

// Returns false for a glyph without an outline box, such as a space, or one that a procedure
// draws. Otherwise the box is changed in place from the program's units to device space.
bool text_glyph::device_bounds(rip_context* ctx, glyph_box& box) const {
    const float unit = record()->unit;
    const rip_matrix m{matrix.a * unit, matrix.b * unit, matrix.c * unit, matrix.d * unit, origin.x, origin.y};
    box = record()->program && !procedure ? record()->program->metrics(ctx, glyph).box : glyph_box{};
    return !box.empty() && mtx_transform_rect(m, box.x0, box.y0, box.x1, box.y1);
}

} // namespace rip
