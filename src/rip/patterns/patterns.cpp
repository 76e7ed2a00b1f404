// makepattern. A tiling pattern's cell is recorded once; a shading pattern's dictionary is read into a record.
#include "rip/patterns/patterns.h"

#include "rip/colour/colour.h"
#include "rip/displaylist/finecells.h"
#include "rip/displaylist/list.h"
#include "rip/displaylist/store.h"
#include "rip/fonts/font.h"
#include "rip/fonts/operators.h"
#include "rip/graphics/pagerecord.h"
#include "rip/graphics/pattern.h"
#include "rip/kernel/file.h"
#include "rip/kernel/guard.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/stackops.h"
#include "rip/kernel/vm.h"
#include "rip/patterns/shading.h"
#include "rip/tables.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

namespace rip {
namespace {

// The cache only counts: a cell belongs to its pattern.
void forget(rip_context* ctx, uint32_t pattern_id) {
    std::map<uint32_t, int64_t>& all = ctx->lists->pattern_bytes;
    const auto entry = all.find(pattern_id);
    if (entry == all.end())
        return;
    ctx->system->cur_pattern_cache -= static_cast<int32_t>(entry->second);
    all.erase(entry);
}

void account(rip_context* ctx, const pattern_record& pattern) {
    const int64_t size = pattern.tiling->cell->bytes, item_limit = ctx->params.max_pattern_item,
                  limit = ctx->system->max_pattern_cache;
    if ((item_limit && size > item_limit) || (limit > 0 && size > limit))
        return;
    std::map<uint32_t, int64_t>& all = ctx->lists->pattern_bytes;
    while (!all.empty() && limit > 0 && limit - ctx->system->cur_pattern_cache < size)
        forget(ctx, all.begin()->first);
    if (all.emplace(pattern.id, size).second)
        ctx->system->cur_pattern_cache += static_cast<int32_t>(size);
}

// Makes `instance` the dictionary that stands for the pattern: the given one, or a copy when others could change it.
// The dictionary takes the record over.
rip_status attach(rip_context* ctx, ps_dict* given, ps_owner<pattern_record*> pattern, ps_holder& instance) {
    ps_owner<ps_dict*> dict;
    if (given->refs != 1 || !given->writable()) {
        dict = {ctx, ps_dict_new(ctx, given->count + 1, ctx->vm_mode)};
        if (!dict)
            return rip_status::VMerror;
        RETURN_IF_FAILED(ps_dict_copy_into(ctx, given, dict));
    } else {
        dict = ps_share(ctx, given);
    }
    RETURN_IF_FAILED(ps_dict_put(ctx, dict, "Implementation"_n, ps_true));
    ps_unref(ctx, std::exchange(dict->represents, nullptr)); // a copy of a pattern's dictionary becomes another pattern
    pattern->dictionary = dict;
    dict->represents = pattern.release();
    dict->attributes &= ~attr_write;
    instance = {ctx, dict.release()};
    return rip_status::ok;
}

pattern_record* record_new(rip_context* ctx, int type, const rip_matrix& m) {
    auto* pattern = vm_new<pattern_record>(ctx, type_pattern, ctx->vm_mode & attr_global);
    if (!pattern)
        return nullptr;
    pattern->id = ++ctx->lists->last_pattern_id;
    pattern->pattern_type = type;
    pattern->base = ctx->graphics->pattern_base;
    mtx_concat_inverse(pattern->matrix, ctx->graphics->pattern_base, m);
    return pattern;
}

// ----- the cell of a tiling pattern

// The region of a turned box has the pixels whose centres lie inside. Cells move by whole pixels, so some pixels
// between them would be left out, and a tiny cell might have none. This one therefore gets all pixels that it touches.
rip_status widen_turned_box(rip_context* ctx, const rip_matrix& m, rip_path& box) {
    const bool upright = (m.b == 0 && m.c == 0) || (m.a == 0 && m.d == 0);
    if (upright || box.region || !(ctx->gs->device_flags & dev_takes_regions))
        return rip_status::ok;
    // Some writers give a boundless box to a small drawing. It has no neighbours to meet, and a region with all its
    // rows would take long to make and much memory.
    constexpr float boundless = 50000; // pixels
    path_stroke_outline(ctx, &box);
    if (!(box.box.x1 - box.box.x0 < boundless && box.box.y1 - box.box.y0 < boundless))
        return rip_status::ok;
    ps_owner<region*> pixels;
    const rip_status status = path_to_region(ctx, &box, fill_rule::nonzero, nullptr, nullptr, pixels);
    box.region = pixels.release();
    return status == rip_status::limitcheck ? rip_status::ok : status; // Nobody sees a box that is so far away.
}

// Marks and clips often fill the pixels of a small cell only in part. They get about as many as their area has, and so
// does the box.
rip_status keep_area(rip_context* ctx, rip_path& box) {
    box.flags |= path_keeps_area;
    ps_unref(ctx, std::exchange(box.region, nullptr));
    ps_owner<region*> pixels;
    RETURN_IF_FAILED(path_to_region(ctx, &box, fill_rule::nonzero, nullptr, nullptr, pixels));
    box.region = pixels.release();
    return rip_status::ok;
}

// Shapes on the edge may show at the opposite one, so the marks reach through the whole cell.
void note_small_cell(display_list& cell, const region& pixels) {
    cell.small_cell = {pixels.x0, pixels.x1, pixels.y0, pixels.y1};
    if (cell.box.x0 <= cell.box.x1)
        cell.box = {static_cast<float>(pixels.x0), static_cast<float>(pixels.x1), static_cast<float>(pixels.y0),
                    static_cast<float>(pixels.y1)};
}

enum class enlargement : uint8_t { none, one_way, both_ways };

// A cell that dl_fine_cells paints has its first corner at the origin.
rip_matrix fine_matrix(const pattern_record& pattern) {
    const float across = fine_layer::side / pattern.tiling->x_step, up = fine_layer::side / pattern.tiling->y_step;
    return {across, 0, 0, up, -pattern.bbox[0] * across, -pattern.bbox[1] * up};
}

struct cell_frame {
    enum class step : uint8_t { start, recorded, restored };
    pattern_record* pattern;
    ps_owner<ps_dict*> dictionary;
    int operands; // This many lay on the operand stack before PaintProc had its own.
    uint32_t dictionaries;
    step at;
    bool restore_due;
    bool may_wait; // The cell may be recorded when the pattern is first set as a colour.
    enlargement enlarged;
    bool keeps_area;      // See keep_area.
    bool thins_strokes;   // See display_list.
    bool is_fine;         // The cell is recorded for dl_fine_cells.
    bool may_show_shapes; // A fine cell has enough pixels to be recorded as usual, unless its marks are too fine.
    rip_matrix exact;     // The cell's matrix as it was before the cell was enlarged.
    rip_matrix usual;     // The matrix for a cell that dl_fine_cells can't paint.

    // Gives the cell its place, and makes the devices record its marks.
    rip_status start_recording(rip_context* ctx, const rip_matrix& m) {
        gstate* gs = ctx->gs;
        tiling_data& t = *pattern->tiling;
        mtx_concat_inverse(pattern->matrix, pattern->base, m);
        t.cell_state.ctm = m;
        mtx_concat_inverse(t.to_page, gs_default_matrix(gs), m);
        const auto [x0, y0, x1, y1] = pattern->bbox;
        const rip_matrix placed = is_fine ? fine_matrix(*pattern) : m;
        ps_owner<rip_path*> box;
        RETURN_IF_FAILED(path_make_rect(ctx, placed, x0, y0, x1, y1, box));
        RETURN_IF_FAILED(widen_turned_box(ctx, placed, *box));
        if (keeps_area || is_fine)
            RETURN_IF_FAILED(keep_area(ctx, *box));
        ps_replace(ctx, pattern->box_path, box);
        mark_context_guard guard(gs);
        RETURN_IF_FAILED(dev_push_display_list(ctx, "@patterndisplaylist", std::move(box), t.paint_type == 2, placed));
        restore_due = true;
        RETURN_IF_FAILED(dev_ask<control::pattern_list_begin>(ctx, *pattern));
        return t.paint_type == 1 ? send_colour(ctx, reason_setup) : rip_status::ok;
    }

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        gstate* gs = ctx->gs;
        if (at == step::start) {
            at = step::recorded;
            operands = ps_operand_count(ctx);
            RETURN_IF_FAILED(ps_push(ctx, ps_mark));
            RETURN_IF_FAILED(ps_push_ref(ctx, dictionary.get()));
            gs->runs_procedure = true;
            gs->sets_overprint = false;
            dictionaries = ctx->dstack.count;
            const ps_value paint = ps_dict_get(dictionary, "PaintProc"_n);
            if (!may_wait)
                return paint;
            RETURN_IF_FAILED(ps_push_ref(ctx, paint));
            return ps_dict_get(ctx->systemdict, "stopped"_n);
        }
        if (at == step::restored)
            return rip_status::ok;
        at = step::restored;
        if (may_wait) {
            const bool stopped = *ctx->op == ps_true;
            ps_pop(ctx);
            if (stopped)
                return stop_or_wait(ctx);
        }
        RETURN_IF_FAILED(psop_cleartomark(ctx, nullptr));
        gs->runs_procedure = false;
        const gstate* below = gs;
        while (below && below->kind != saved_kind::recording)
            below = below->saved;
        display_list* cell = nullptr;
        if (below)
            RETURN_IF_FAILED(dev_ask<control::pattern_list_end>(ctx, cell, below->device_chain));
        if (!cell)
            return rip_status::limitcheck;
        pattern->tiling->cell = cell;
        cell->takes_overprint = pattern->tiling->paint_type == 2 && gs->state_flags & state_document_content;
        cell->is_fine = is_fine;
        cell->thins_strokes = thins_strokes && !is_fine;
        if (keeps_area || is_fine)
            note_small_cell(*cell, *pattern->box_path->region);
        constexpr uint32_t unfit = dl_has_image | dl_has_controls | dl_has_transparency | dl_has_overprint;
        bool is_usual = !is_fine || cell->flags & unfit;
        if (!is_usual && may_show_shapes)
            RETURN_IF_FAILED(find_whether_pixels_show_marks(ctx, *cell, is_usual));

        restore_due = false;
        const rip_status status = gs_restore_to(ctx, nullptr, saved_kind::recording);
        if (failed(status))
            return status;
        if (is_fine && is_usual) {
            ps_unref(ctx, std::exchange(pattern->tiling->cell, nullptr));
            at = step::start;
            is_fine = false;
            RETURN_IF_FAILED(start_recording(ctx, usual));
            return rip_status::again;
        }
        // The samples of images are averaged where they are finer than the pixels.
        if (std::exchange(enlarged, enlargement::none) != enlargement::none && cell->flags & dl_has_image) {
            ps_unref(ctx, std::exchange(pattern->tiling->cell, nullptr));
            at = step::start;
            keeps_area = false;
            RETURN_IF_FAILED(start_recording(ctx, exact));
            return rip_status::again;
        }
        account(ctx, *pattern);
        return status;
    }

    // Marks that get each pixel that they touch need more room than lines of one pixel.
    rip_status find_whether_pixels_show_marks(rip_context* ctx, const display_list& cell, bool& do_show) const {
        double least_distance = 2; // pixels
        if (!keeps_area && cell.flags & (dl_has_fill | dl_has_glyphs))
            least_distance = cell.flags & dl_has_stroke ? 2.5 : 3;
        const tiling_data& t = *pattern->tiling;
        const rip_matrix& m = t.cell_state.ctm;
        fine_view view;
        RETURN_IF_FAILED(dl_fine_cells(*pattern, {}).find_view(ctx, ctx->gs->device_chain, view));
        do_show = !view.has_marks_closer_than(least_distance / (std::hypot(m.a, m.b) * t.x_step),
                                              least_distance / (std::hypot(m.c, m.d) * t.y_step));
        return rip_status::ok;
    }

    // Drawing programs make their patterns at the head of a file, with procedures that use names which are defined only
    // further down. Such a cell is recorded when the pattern is first used. Any other error ends the operator.
    ps_value stop_or_wait(rip_context* ctx) {
        if (ps_dict_get(ctx->error_state, "newerror"_n) != ps_true ||
            ps_to_name(ctx, ps_dict_get(ctx->error_state, "errorname"_n)) != "undefined"_n)
            return ps_dict_get(ctx->systemdict, "stop"_n);
        while (ctx->dstack.count > dictionaries)
            RETURN_IF_FAILED(ps_dstack_pop(ctx));
        ps_pop(ctx, std::max(ps_operand_count(ctx) - operands, 0)); // The procedure may have left marks, too.
        ctx->gs->runs_procedure = false;
        pattern->tiling->waits = true;
        return ps_dict_put(ctx, ctx->error_state, "newerror"_n, ps_false);
    }

    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, dictionary.get()); }
    void leave(rip_context* ctx) const {
        if (restore_due)
            static_cast<void>(gs_restore_to(ctx, nullptr, saved_kind::recording));
    }
};

// One step becomes a whole number of pixels, unless nothing would be left of it.
void snap_steps(float& x, float& y, float step) {
    for (float* v : {&x, &y})
        if (const float whole = std::floor(*v * step + 0.5F); whole != 0)
            *v = whole / step;
}

// Where a matrix has been multiplied with another and its inverse, rounding errors are left of a turn. The cells would
// then be drawn as turned ones, which takes longer and gives other pixels.
void drop_rounding_errors(rip_matrix& m) {
    constexpr float tiny = 1e-6F; // one pixel in a million
    const auto drop = [](float& x, float& y) {
        if (std::fabs(x) < std::fabs(y) * tiny)
            x = 0;
        else if (std::fabs(y) < std::fabs(x) * tiny)
            y = 0;
    };
    drop(m.a, m.b);
    drop(m.c, m.d);
}

// A cell of about a pixel can't show its marks: the smallest speck fills the pixel, and so the whole area. It is drawn
// larger, and the area keeps its tone. On a smoothed page, the pixels are those of the result.
enlargement enlarge_tiny_cell(rip_matrix& m, const float (&box)[4], float x_step, float y_step,
                              int32_t samples_per_pixel) {
    constexpr float enlarged = 4;
    const float tiny = 1.5F * static_cast<float>(samples_per_pixel);
    // Boxes beyond the step may hold marks that can be seen.
    const auto is_tiny = [tiny](float step, float pixels, float size) {
        return pixels > 0 && pixels < tiny && size <= 2 * step;
    };
    const float width = std::hypot(m.a, m.b) * x_step, height = std::hypot(m.c, m.d) * y_step;
    const bool widens = is_tiny(x_step, width, box[2] - box[0]), heightens = is_tiny(y_step, height, box[3] - box[1]);
    if (widens && heightens) { // Nobody sees whether the cell is turned.
        m = {enlarged / x_step, 0, 0, enlarged / y_step, m.tx, m.ty};
    } else if (widens) {
        m.a *= enlarged / width;
        m.b *= enlarged / width;
    } else if (heightens) {
        m.c *= enlarged / height;
        m.d *= enlarged / height;
    }
    if (!widens && !heightens)
        return enlargement::none;
    m.tx = std::round(m.tx); // Marks would reach into more pixels.
    m.ty = std::round(m.ty);
    return widens && heightens ? enlargement::both_ways : enlargement::one_way;
}

// Where the steps are whole numbers of pixels, the cells of every tiling type look alike.
bool has_whole_steps(const rip_matrix& m, float x_step, float y_step) {
    const auto is_whole = [](float pixels) { return std::fabs(pixels - std::round(pixels)) < 1e-3F; };
    return is_whole(m.a * x_step) && is_whole(m.b * x_step) && is_whole(m.c * y_step) && is_whole(m.d * y_step);
}

// Returns true for a cell that has fewer pixels than this in both directions. Boxes far beyond the step may hold marks
// that are larger.
bool is_smaller_cell(const rip_matrix& m, const float (&box)[4], float x_step, float y_step, float pixels) {
    return std::hypot(m.a, m.b) * x_step < pixels && std::hypot(m.c, m.d) * y_step < pixels &&
           box[2] - box[0] <= 2 * x_step && box[3] - box[1] <= 2 * y_step;
}

// Within the cell of another pattern, all pixels of these patterns are recorded. For a cell as large as a page that
// takes long, and more than a list may hold.
bool may_record_pixels(rip_context* ctx) {
    constexpr double most = 1 << 22;
    if (!(ctx->gs->device_flags & dev_recorder))
        return true;
    path_stroke_outline(ctx, ctx->gs->clip);
    const device_box& clip = ctx->gs->clip->box;
    return (double{clip.x1} - clip.x0) * (double{clip.y1} - clip.y0) <= most;
}

// What the dictionary of a tiling pattern says.
struct tiling_values {
    int32_t paint_type, tiling_type;
    float box[4], x_step, y_step; // The steps are positive.

    rip_status read(const ps_dict* dict) {
        if (!ps_get_int(ps_dict_get(dict, "PaintType"_n), &paint_type) ||
            !ps_get_int(ps_dict_get(dict, "TilingType"_n), &tiling_type))
            return rip_status::typecheck;
        if (paint_type < 1 || paint_type > 2 || tiling_type < 1 || tiling_type > 3)
            return rip_status::rangecheck;
        if (!ps_get_float_array(ps_dict_get(dict, "BBox"_n), box, 4) ||
            !ps_get_float(ps_dict_get(dict, "XStep"_n), &x_step) ||
            !ps_get_float(ps_dict_get(dict, "YStep"_n), &y_step))
            return rip_status::typecheck;
        if (x_step == 0 || y_step == 0)
            return rip_status::rangecheck;
        if (!ps_is_procedure(ps_dict_get(dict, "PaintProc"_n)))
            return rip_status::typecheck;
        if (box[0] > box[2])
            std::swap(box[0], box[2]);
        if (box[1] > box[3])
            std::swap(box[1], box[3]);
        x_step = std::fabs(x_step);
        y_step = std::fabs(y_step);
        return rip_status::ok;
    }
};

rip_status tiling_new(rip_context* ctx, ps_dict* dict, const rip_matrix& given, ps_holder& instance, bool may_wait,
                      const std::optional<device_box>& seen = {}) {
    tiling_values values;
    RETURN_IF_FAILED(values.read(dict));
    auto& [paint_type, tiling_type, box, x_step, y_step] = values;
    gstate* gs = ctx->gs;
    rip_matrix m;
    mtx_concat(m, given, gs->ctm);
    if (!(gs->device_flags & dev_keeps_geometry))
        drop_rounding_errors(m);
    rip_matrix enlarged = m;
    const int32_t samples = gs->page_device ? gs->page_device->samples_per_pixel : 1;
    const bool may_enlarge = gs->device_flags & dev_takes_regions && !(gs->device_flags & dev_keeps_geometry);
    const enlargement how = may_enlarge ? enlarge_tiny_cell(enlarged, box, x_step, y_step, samples) : enlargement::none;
    // On a smoothed page, the pixels are those of the result.
    const auto is_smaller_than = [&](float pixels) {
        return may_enlarge && is_smaller_cell(m, box, x_step, y_step, pixels * static_cast<float>(samples));
    };
    // Marks could fill a small cell though they are far smaller, if they got each pixel that they touch.
    const bool is_small = how == enlargement::none && is_smaller_than(10.5F);
    const bool is_fitted = tiling_type != 2 || (is_small && has_whole_steps(m, x_step, y_step));
    if (is_fitted && !(gs->device_flags & dev_keeps_geometry))
        for (rip_matrix* placed : {&m, &enlarged}) {
            snap_steps(placed->a, placed->b, x_step);
            snap_steps(placed->c, placed->d, y_step);
            if (gs->device_flags & dev_takes_regions) {
                placed->tx = std::round(placed->tx);
                placed->ty = std::round(placed->ty);
            }
        }
    pattern_record* pattern = record_new(ctx, 1, m);
    if (!pattern)
        return rip_status::VMerror;
    auto* t = pattern->tiling = new tiling_data{};
    t->paint_type = static_cast<uint8_t>(paint_type);
    t->tiling_type = static_cast<uint8_t>(tiling_type);

    dl_place(gs, identity_matrix, t->cell_state);
    t->dash = gs->dash;
    if (t->dash)
        ++t->dash->refs;
    t->font = gs->font;
    if (t->font)
        ps_ref(t->font);
    if (const colour_record& c = gs->colour; c.flags & cspace_indexed) {
        t->colour = {static_cast<float>(c.index)};
    } else if (!c.is_pattern()) {
        const float* values = c.flags & cspace_devicen ? c.dn_tints : c.values;
        t->colour.assign(values, values + colour_ncomps(c));
    }
    t->colour_space = ps_ref(gs->colour.space);
    t->x_step = x_step;
    t->y_step = y_step;
    t->matrix = given;
    t->seen = seen;
    std::copy_n(box, 4, pattern->bbox);
    RETURN_IF_FAILED(attach(ctx, dict, {ctx, pattern}, instance));

    // From here on the dictionary owns the record.
    auto* frame = ps_push_frame<cell_frame>(ctx, 0, "@pattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->pattern = pattern;
    frame->dictionary = ps_share(ctx, pattern->dictionary);
    frame->may_wait = may_wait;
    frame->enlarged = how;
    const bool is_upright = (m.b == 0 && m.c == 0) || (m.a == 0 && m.d == 0);
    // The cell's edges have to lie between pixels: where they don't, areas that end there would leave gaps.
    frame->keeps_area = how == enlargement::both_ways || (is_small && is_upright && is_fitted);
    frame->thins_strokes = is_small && !is_upright;
    frame->exact = m;
    frame->usual = how == enlargement::none ? m : enlarged;
    // Fewer pixels can't show any shapes. More may still be too few for fine marks, unless the page is smoothed.
    const bool shows_tone = is_smaller_than(4.5F);
    frame->may_show_shapes = !shows_tone;
    frame->is_fine = (shows_tone || (is_small && samples == 1)) && may_record_pixels(ctx);
    const rip_status status = frame->start_recording(ctx, frame->is_fine ? m : frame->usual);
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    return rip_status::again;
}

const pattern_record& record_of(ps_value instance) {
    return *static_cast<const pattern_record*>(instance.as<ps_dict>()->represents);
}

// True if the value is the instance of a tiling pattern whose cell has expired or waits to be recorded.
bool has_expired(const rip_context* ctx, ps_value instance) {
    const ps_object* record = ps_is_dict(instance) ? instance.as<ps_dict>()->represents : nullptr;
    if (!record || record->type != type_pattern || !record_of(instance).tiling)
        return false;
    return record_of(instance).tiling->waits || record_of(instance).id < ctx->lists->first_usable_cell;
}

// Lines of a PaintProc that doesn't set their width or dashes get those at makepattern, however late it runs.
void restore_line_style(rip_context* ctx, const tiling_data& pattern) {
    constexpr uint32_t style = paint_line_cap | paint_line_join | paint_stroke_adjust;
    gstate* gs = ctx->gs;
    const line_state& made = pattern.cell_state;
    gs->paint_flags = (gs->paint_flags & ~style) | (made.paint_flags & style);
    gs->half_line_width = made.half_line_width;
    gs->miter_limit = made.miter_limit;
    gs->flatness = made.flatness;
    if (pattern.dash)
        ++pattern.dash->refs;
    if (dash_record* const other = std::exchange(gs->dash, pattern.dash))
        gs_dash_release(ctx, other);
    gs->dash_serial = made.dash_serial;
    gs_stroke_margin(gs);
}

// Runs the PaintProc of an expired pattern once more, with the page's default matrix.
struct renewal_frame {
    enum class step : uint8_t { prepare, set_colour, record, deliver, finished };
    ps_holder expired, instance, next;
    step at;
    bool restore_due;

    ps_value run(cont_frame& frame) {
        rip_context* ctx = frame.ctx;
        tiling_data& old = *record_of(expired).tiling;
        const rip_matrix page = gs_default_matrix(ctx->gs);
        if (at == step::prepare) {
            // A restore has emptied the dictionary if that is newer than the save.
            if (old.renewed && old.renewed->represents && old.renewed_for == page && !has_expired(ctx, old.renewed)) {
                at = step::finished;
                RETURN_IF_FAILED(ps_push_ref(ctx, old.renewed));
                return next;
            }
            RETURN_IF_FAILED(gs_push(ctx));
            restore_due = true;
            at = step::set_colour;
            gs_set_ctm(ctx, page);
            restore_line_style(ctx, old);
            // A restore may have emptied the font and the colour space if they are newer than the save.
            if (font_of_dict(old.font))
                RETURN_IF_FAILED(font_set_current(ctx, old.font));
            if (old.colour.empty() || cspace_classify(ctx, old.colour_space) < 0) {
                old.colour = {0};
                ps_unref(ctx, std::exchange(old.colour_space, "DeviceGray"_n));
            }
            if (const rip_status status = colour_set_space(ctx, old.colour_space); status != rip_status::ok)
                return status;
        }
        if (at == step::set_colour) {
            at = step::record;
            if (const rip_status status = colour_set_components(ctx, old.colour); status != rip_status::ok)
                return status;
        }
        if (at == step::record) {
            at = step::deliver;
            return tiling_new(ctx, expired.get().as<ps_dict>(), old.to_page, instance, false);
        }
        if (at == step::deliver) {
            at = step::finished;
            restore_due = false;
            RETURN_IF_FAILED(gs_pop(ctx));
            ps_unref(ctx, std::exchange(old.renewed, ps_ref(instance).as<ps_dict>()));
            old.renewed_for = page;
            RETURN_IF_FAILED(ps_push(ctx, instance.release()));
            return next;
        }
        return rip_status::ok;
    }

    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, expired); }
    void leave(rip_context* ctx) const {
        if (restore_due)
            static_cast<void>(gs_pop(ctx));
    }
};

// ----- shadings

// It keeps the pattern while procedures compute the background, or run for a device that keeps the colour space.
struct shading_frame {
    ps_owner<ps_dict*> dictionary;

    static ps_value run(cont_frame&) { return rip_status::ok; }
    bool survives_restore(rip_context* ctx) const { return vm_object_survives_restore(ctx, dictionary.get()); }
};

rip_status shading_new(rip_context* ctx, ps_dict* dict, const rip_matrix& given, ps_holder& instance) {
    const ps_value shading = ps_dict_get(dict, "Shading"_n);
    if (!ps_is_dict(shading)) {
        ps_set_errorinfo(ctx, "Shading"_n, shading == ps_no_value ? ps_null : shading);
        return rip_status::typecheck;
    }
    rip_matrix m;
    mtx_concat(m, given, ctx->gs->ctm);
    pattern_record* pattern = record_new(ctx, 2, m);
    if (!pattern)
        return rip_status::VMerror;
    RETURN_IF_FAILED(attach(ctx, dict, {ctx, pattern}, instance));
    // Beneath the frames that the set-up may push.
    auto* frame = ps_push_frame<shading_frame>(ctx, 0, "@pattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->dictionary = ps_share(ctx, pattern->dictionary);
    const rip_status status = shading_setup(ctx, pattern, shading.as<ps_dict>(), m);
    if (status != rip_status::again)
        ps_pop_frame(ctx);
    return status;
}

// ----- the operator

rip_status make(rip_context* ctx, ps_dict* dictionary, ps_value matrix, ps_holder& instance, bool may_wait,
                const std::optional<device_box>& seen = {}) {
    float v[6] = {1, 0, 0, 1, 0, 0};
    if (!(matrix == ps_no_value) && !ps_get_float_array(matrix, v, 6))
        return rip_status::typecheck;
    if (std::all_of(v, v + 6, [](float x) { return x == 0; }))
        return rip_status::undefinedresult;
    const rip_matrix m{v[0], v[1], v[2], v[3], v[4], v[5]};
    int32_t type;
    if (!ps_get_int(ps_dict_get(dictionary, "PatternType"_n), &type) || type < 1 || type > 2)
        return rip_status::typecheck;
    return type == 1 ? tiling_new(ctx, dictionary, m, instance, may_wait, seen)
                     : shading_new(ctx, dictionary, m, instance);
}

struct makepattern_frame {
    enum class step : uint8_t { start, read_mesh, set_space, restore, make, finished, delivered };
    ps_holder dictionary, matrix, instance;
    std::vector<uint8_t> mesh; // what has been read of the shading's data
    stack_state before;
    step at;
    bool restore_due;

    ps_value run(cont_frame& frame) {
        for (;;) {
            const bool last = at == step::finished;
            const rip_status status = next(frame.ctx);
            if (status != rip_status::ok || last)
                return status;
        }
    }

    rip_status next(rip_context* ctx) {
        auto* dict = dictionary.get().as<ps_dict>();
        switch (at) {
        case step::start: {
            int32_t type;
            if (!ps_get_int(ps_dict_get(dict, "PatternType"_n), &type))
                return rip_status::typecheck;
            at = step::make;
            if (type != 2)
                return rip_status::ok;
            const ps_value shading = ps_dict_get(dict, "Shading"_n);
            if (!ps_is_dict(shading) || ps_dict_get(shading.as<ps_dict>(), "ColorSpace"_n) == ps_no_value)
                return rip_status::typecheck;
            at = step::read_mesh;
            return rip_status::ok;
        }
        case step::read_mesh: {
            const ps_value shading = ps_dict_get(dict, "Shading"_n);
            if (!ps_is_dict(shading)) // The procedure that brings the data has changed the pattern.
                return rip_status::typecheck;
            if (rip_status status = keep_mesh(ctx, shading.as<ps_dict>()); status != rip_status::ok)
                return status;
            RETURN_IF_FAILED(gs_push(ctx));
            restore_due = true;
            at = step::set_space;
            return rip_status::ok;
        }
        case step::set_space: { // every device sees the space before the shading is built
            at = step::restore;
            const ps_value space = ps_dict_get(ps_dict_get(dict, "Shading"_n).as<ps_dict>(), "ColorSpace"_n);
            return space.is_object() ? colour_set_space(ctx, space) : rip_status::ok;
        }
        case step::restore:
            at = step::make;
            restore_due = false;
            return gs_pop(ctx);
        case step::make:
            at = step::finished;
            return make(ctx, dict, matrix, instance, true);
        case step::finished:
            at = step::delivered;
            return ps_push(ctx, instance.release());
        case step::delivered:
            break;
        }
        return rip_status::ok;
    }

    // Data that stand in the job itself can be read only once, and may have to be waited for. The shading gets a file
    // that has them all at hand.
    rip_status keep_mesh(rip_context* ctx, ps_dict* shading) {
        const ps_value source = ps_dict_get(shading, "DataSource"_n);
        if (!ps_is_file(source) || ps_as_file(source)->body->can_seek || !source.object()->readable())
            return rip_status::ok;
        const cont_frame* own = ctx->exec_top;
        const file_step step = ps_file_gather(ctx, ps_as_file(source), mesh);
        if (step == file_step::wait)
            return ctx->exec_top != own ? rip_status::again : rip_status::input_wait;
        if (step != file_step::end)
            return rip_status::ioerror;
        const uint32_t mode = std::exchange(ctx->vm_mode, shading->attributes & attr_global);
        const ps_value file = ps_file_of_bytes(ctx, std::move(mesh));
        ctx->vm_mode = mode;
        return ps_is_file(file) ? ps_dict_give(ctx, shading, "DataSource"_n, file) : file.status();
    }

    bool survives_restore(rip_context* ctx) const {
        return vm_object_survives_restore(ctx, dictionary) && vm_object_survives_restore(ctx, matrix);
    }
    void leave(rip_context* ctx) const {
        if (restore_due)
            static_cast<void>(gs_pop(ctx));
        if (at != step::delivered)
            ps_restore_stacks(ctx, before, std::array{dictionary.get(), matrix.get()});
    }
};

} // namespace

rip_status pattern_make(rip_context* ctx, ps_dict* dictionary, ps_value matrix, ps_holder& instance,
                        const std::optional<device_box>& seen) {
    return make(ctx, dictionary, matrix, instance, false, seen);
}

static rip_status op_makepattern(rip_context* ctx, ps_object*) {
    if (!ps_has_operands(ctx, 2))
        return rip_status::stackunderflow;
    if (!ps_is_dict(ctx->op[-1]))
        return rip_status::typecheck;
    auto* frame = ps_push_frame<makepattern_frame>(ctx, 0, "makepattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->before = ps_note_stacks(ctx, 2);
    frame->matrix = {ctx, *ctx->op--};
    frame->dictionary = {ctx, *ctx->op--};
    return rip_status::again;
}

void pattern_expire_cells(rip_context* ctx) {
    if (ctx->lists)
        ctx->lists->first_usable_cell = ctx->lists->last_pattern_id + 1;
}

rip_status pattern_renew(rip_context* ctx, ps_value next) {
    if (!has_expired(ctx, *ctx->op))
        return rip_status::ok;
    auto* frame = ps_push_frame<renewal_frame>(ctx, 0, "makepattern"_n);
    if (!frame)
        return rip_status::execstackoverflow;
    frame->expired = {ctx, *ctx->op--};
    frame->next = ps_share(ctx, next);
    // The instance made anew would pass for a pattern of the form that is being recorded.
    ctx->graphics->oldest_pattern_set = std::min(ctx->graphics->oldest_pattern_set, record_of(frame->expired).id);
    return rip_status::again;
}

bool pattern_record_release(rip_context* ctx, ps_object* object) {
    auto* pattern = static_cast<pattern_record*>(object);
    if (ctx->lists)
        forget(ctx, pattern->id);
    if (pattern->tiling) {
        ps_unref(ctx, pattern->tiling->cell);
        ps_unref(ctx, pattern->tiling->renewed);
        ps_unref(ctx, pattern->tiling->font);
        ps_unref(ctx, pattern->tiling->colour_space);
        if (pattern->tiling->dash)
            gs_dash_release(ctx, pattern->tiling->dash);
    }
    delete pattern->tiling;
    shading_free(ctx, pattern->shading);
    ps_unref(ctx, pattern->box_path);
    return true;
}

const operator_row pattern_operators[] = {{"makepattern", op_makepattern}, {}};

} // namespace rip
