#include "rip/translator/type3.h"

#include "rip/graphics/gstate.h"
#include "rip/translator/cmaps.h"
#include "rip/translator/device.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>

namespace rip {

// It is a part of the job, since a `restore` within the procedure takes the device away before the glyph ends.
struct xlat_fonts::glyph_capture {
    const glyph_bracket* bracket;
    xlat_canvas* canvas; // as long as the device has it
    glyph_box box;
    xlat_text procedure;
    xlat_uses uses;

    void take_marks() {
        xlat_writer& writer = std::exchange(canvas, nullptr)->writers.front();
        writer.move_into(procedure);
        uses = writer.uses;
    }
};

namespace {

// In vertical writing the captured marks hang from another origin, so they make another glyph.
xlat_glyph_source drawn_source(const xlat_job& job, const ps_dict* root, const text_code& shown) {
    xlat_glyph_source source = xlat_source_of(job.ctx, shown);
    source.keeps_cid = shown.record()->by_cid() && xlat_own_cmap(job, root);
    if (shown.vertical)
        source.vertical_advance.emplace(); // The glyph's procedure tells the advance.
    return source;
}

xlat_fonts::key key_of(const xlat_glyph_source& source) {
    constexpr uint64_t beyond_glyph_numbers = uint64_t{1} << 32;
    return {source.record->serial, beyond_glyph_numbers, source.selector.bits, source.variant()};
}

device_point advance_of(const glyph_bracket& bracket) {
    const device_point exact = bracket.code->vertical ? bracket.widths.vertical_advance : bracket.widths.width;
    return {std::round(exact.x * 1000) / 1000, std::round(exact.y * 1000) / 1000};
}

rip_status close_glyph_device(rip_context* ctx, dev_node* node) {
    if (node->data)
        if (const auto& capture = xlat_node_of(node).job->fonts.capture;
            capture && capture->canvas == &xlat_canvas_of(node))
            capture->take_marks();
    return xlat_dev_close(ctx, node);
}

} // namespace

const xlat_glyph* xlat_type3_glyph(xlat_job& job, const ps_dict* root, const text_code& shown) {
    const auto found = job.fonts.glyphs.find(key_of(drawn_source(job, root, shown)));
    return found == job.fonts.glyphs.end() ? nullptr : found->second;
}

rip_status xlat_begin_glyph(xlat_canvas& canvas, const glyph_bracket& bracket) {
    rip_context* ctx = canvas.ctx;
    xlat_job& job = canvas.job;
    if (job.fonts.capture || !xlat_takes_drawn_glyph(canvas, *bracket.code))
        return rip_status::ok;
    if (!bracket.cacheable) {
        // The page model has decided about invisible text itself.
        if (!ctx->dom && !bracket.invisible && !bracket.code->vertical)
            job.fonts.in_place.begin(bracket);
        return rip_status::ok;
    }
    dev_class device = xlat_marking_device("@xlatt3");
    device.close = close_glyph_device;
    RETURN_IF_FAILED(dev_push(ctx, device));
    xlat_canvas& own =
        *xlat_node_attach(ctx->gs->device_chain, job, xlat_canvas_kind::glyph, bracket.start, false).canvas;
    job.fonts.capture =
        std::make_shared<xlat_fonts::glyph_capture>(&bracket, &own, bracket.box, xlat_text(job.spool), xlat_uses());

    // The box is given in the coordinates of the moment, which the procedure may have changed.
    glyph_box& box = job.fonts.capture->box;
    return box.empty() || mtx_transform_rect(own.from_engine(ctx->gs->ctm), box.x0, box.y0, box.x1, box.y1)
               ? rip_status::ok
               : rip_status::rangecheck;
}

// A search finds what was drawn where it stands, unless it was text in itself: a glyph without marks is shown over it.
static rip_status leave_glyph_in_place(xlat_canvas& canvas, const glyph_bracket& bracket) {
    xlat_fonts& fonts = canvas.job.fonts;
    if (!fonts.in_place.end_without_text(bracket))
        return rip_status::ok;
    const xlat_glyph_source source = drawn_source(canvas.job, bracket.font, *bracket.code);
    xlat_fonts::key key = key_of(source);
    key[1] *= 2; // The glyphs with marks have keys of their own.
    const xlat_glyph*& known = fonts.glyphs[key];
    if (!known) {
        xlat_glyph& glyph = xlat_add_type3_glyph(canvas.job, source);
        glyph.advance = advance_of(bracket);
        glyph.procedure = xlat_text(canvas.job.spool);
        glyph.procedure << xlat_number{glyph.advance.x} << xlat_number{glyph.advance.y} << "cw\n";
        known = &glyph;
    }
    const rip_status status = xlat_show_type3_glyph(canvas, *known, bracket.start);
    return failed(status) ? status : rip_status::ok;
}

rip_status xlat_end_glyph(xlat_canvas& canvas, const glyph_bracket& bracket) {
    xlat_job& job = canvas.job;
    RETURN_IF_FAILED(leave_glyph_in_place(canvas, bracket));
    if (!job.fonts.capture || job.fonts.capture->bracket != &bracket)
        return rip_status::ok;
    const std::shared_ptr<xlat_fonts::glyph_capture> capture = std::move(job.fonts.capture);
    if (bracket.failed)
        return rip_status::ok;
    // Ghostscript 10.00 cuts a glyph to its box, which fonts often make too small.
    glyph_box box = capture->box;
    if (const xlat_canvas* canvas = capture->canvas) {
        if (device_box marks = canvas->marked.value_or(device_box{});
            canvas->marked && mtx_transform_rect(canvas->from_device, marks.x0, marks.y0, marks.x1, marks.y1))
            box = {std::min(box.x0, marks.x0), std::min(box.y0, marks.y0), std::max(box.x1, marks.x1),
                   std::max(box.y1, marks.y1)};
        capture->take_marks();
    }

    const xlat_glyph_source source = drawn_source(job, bracket.font, *bracket.code);
    xlat_glyph& glyph = xlat_add_type3_glyph(job, source);
    glyph.advance = advance_of(bracket);
    glyph.box = box;
    glyph.procedure = xlat_text(job.spool);
    for (const float number : {glyph.advance.x, glyph.advance.y, box.x0, box.y0, box.x1, box.y1})
        glyph.procedure << xlat_number{number};
    if (glyph.font->vertical)
        glyph.procedure << xlat_number{glyph.advance.x} << xlat_number{glyph.advance.y} << "0 0 cd2\n";
    else
        glyph.procedure << "cd\n";
    glyph.procedure.splice(capture->procedure);
    RETURN_IF_FAILED(glyph.procedure.status());
    glyph.font->uses.add(capture->uses);
    job.fonts.glyphs[key_of(source)] = &glyph;
    return rip_status::handled;
}

} // namespace rip
