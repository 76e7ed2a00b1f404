/*
 * Takes the marks of a glyph's procedure and turns them into a cache mask, the samples of a single
 * bitmap, or subpaths of a target path. The devices share one state: setting a path or region
 * keeps it in the node, and the fill or stroke that follows uses what was kept. Image masks pass
 * through begin, data and end, and begin decides whether the rows are wanted. Each push function
 * must push first and fill in the state afterwards, because opening the device creates that state.
 * The mask and the clip box are placed by the glyph's origin in the capture.
 */
#include "rip/fonts/glyphdevices.h"

#include "rip/fonts/dots.h"
#include "rip/fonts/program.h"
#include "rip/graphics/bitrows.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/keptpath.h"
#include "rip/graphics/operators.h"
#include "rip/graphics/stroke.h"
#include "rip/graphics/transparency.h"
#include "rip/kernel/memory.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {

// font_keep_glyph either keeps a block or frees it, so an entry given to it must have left the
// capture before this runs.
mask_capture::~mask_capture() { mem_free(ctx, entry); }

// A target that stops at a line or a curve has a subpath still open, so a move ends it first. An
// empty target, or one that ends otherwise, needs none.
rip_status append_subpaths(rip_context* ctx, rip_path* target, rip_path* source) {
    const bool open = !target->empty() && (target->last_op() == path_op::line || target->last_op() == path_op::curve);
    if (open && !path_seg_append_to(ctx, target, path_op::move))
        return rip_status::VMerror;
    if (!target->empty())
        path_stroke_outline(ctx, target);
    return path_append(ctx, target, source);
}

namespace {

// What both devices keep.
struct glyph_device_state {
    ps_owner<rip_path*> path; // of the next fill or stroke; or else `shape`
    ps_owner<region*> shape;
    // This belongs to a fill of `path`; strokes pass a rule of their own, and `shape` needs none.
    fill_rule rule = fill_rule::nonzero;

    // push_charpath_device stores a reference of the device's own here.
    ps_owner<rip_path*> target; // "@charpath"

    std::shared_ptr<mask_capture> capture; // "@cache"
    rip_matrix image_matrix;               // from mask samples to pixels that count from the glyph's origin
    // While this is empty, mask_data samples at pixel centres instead of adding up areas.
    std::vector<float> coverage;           // of each pixel of the entry, by an image mask whose samples are smaller

    std::shared_ptr<dots_capture> dots;    // "@glyphdots"
    const rip_path* widest_clip = nullptr; // It is compared, never followed.
};

// The node must have been opened by open_glyph_device, since its data is taken for this type.
glyph_device_state& state_of(dev_node* node) { return node->state<glyph_device_state>(); }

rip_status open_glyph_device(rip_context*, dev_node* node) {
    node->data = new glyph_device_state;
    return rip_status::ok;
}

rip_status close_glyph_device(rip_context*, dev_node* node) {
    // The exchange leaves null behind, so closing a node twice deletes the state once.
    delete static_cast<glyph_device_state*>(std::exchange(node->data, nullptr));
    return rip_status::ok;
}

rip_status keep_path(rip_context* ctx, rip_path* path, fill_rule rule, dev_node* node) {
    // At most one of path and shape may be set. A shape left here would come back to life in
    // paint_kept as soon as the path was gone.
    state_of(node).shape = {};
    return dev_keep_path<glyph_device_state>(ctx, path, rule, node);
}

rip_status keep_region(rip_context* ctx, region* shape, dev_node* node) {
    glyph_device_state& state = state_of(node);
    // paint_kept looks at the path first, so an old path would be painted in place of this region.
    state.path = {};
    state.shape = {ctx, region_share(ctx, shape)};
    return state.shape ? rip_status::ok : rip_status::VMerror;
}

// The devices below never hear of the glyphs and recordings within a glyph that they don't see.
rip_status glyph_device_control(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    case control::glyph_begin:
    case control::glyph_end:
    case control::form_cached:
        return rip_status::ok;
    case control::initial_clip:
        // With a mask, the widest clip is the mask's box in device pixels: an origin at x = 100,
        // x0 = -2 and a width of 10 give 98 to 108. Without an entry the null device answers.
        if (const mask_capture* c = state_of(node).capture.get(); c && c->entry) {
            const auto x = static_cast<float>(c->x + c->entry->x0), y = static_cast<float>(c->y + c->entry->y0);
            ps_owner<rip_path*>& box = *request.as<control::initial_clip>();
            box = path_seg_alloc(ctx, x, y, x + c->entry->width, y + c->entry->height);
            return box ? rip_status::ok : rip_status::VMerror;
        }
        [[fallthrough]];
    default:
        return null_device.control(ctx, request, node);
    }
}

// Whatever these devices don't keep is dropped. What the procedure told the page's devices before is undone at
// grestore.
dev_class glyph_device(const char* name, uint32_t flags) {
    dev_class device = null_device;
    device.name = name;
    device.flags = dev_base | dev_compares_all | flags;
    device.open = open_glyph_device;
    device.close = close_glyph_device;
    device.set_path = keep_path;
    device.set_region = keep_region;
    device.control = glyph_device_control;
    return device;
}

// ----- outlines

rip_status append_kept_path(rip_context* ctx, dev_node* node) {
    // For "@charpath" this serves strokes too, which then add the bare path. After a region has
    // been set there is no path, and nothing is appended.
    const glyph_device_state& state = state_of(node);
    return state.path ? append_subpaths(ctx, state.target, state.path) : rip_status::ok;
}

rip_status append_stroke_outline(rip_context* ctx, dev_node* node) {
    const glyph_device_state& state = state_of(node);
    if (!state.path)
        return rip_status::ok;
    // The outline is a path of its own, so the kept path stays as it was for a later fill or
    // stroke.
    const ps_owner outline = stroke_to_path(ctx, state.path);
    return outline ? append_subpaths(ctx, state.target, outline) : rip_status::VMerror;
}

// ----- masks

rip_status paint_region(rip_context* ctx, const mask_capture& capture, region* shape) {
    // The procedure may have narrowed the clip since the device was pushed, so each shape is cut
    // to the clip of the moment. The cut region is borrowed and isn't released here.
    const gstate* gs = ctx->gs;
    ps_owner<region*> clip;
    RETURN_IF_FAILED(path_to_region(ctx, gs->clip, gs->clip_rule(), nullptr, nullptr, clip));
    const region* visible = region_intersect(ctx, shape, clip, region_result::borrowed);
    if (!visible)
        return rip_status::VMerror;
    // A gstate object can keep the device alive after the cache has taken the entry. Marks that
    // come then are dropped without an error.
    if (capture.entry)
        glyph_entry_add_region(capture.entry, visible, capture.x, capture.y);
    return rip_status::ok;
}

// A kept region is already in pixels and ignores the rule. A path is converted with the flatness
// for glyphs, and the clip's region is only a window for that work; paint_region does the exact
// clipping.
rip_status paint_kept(rip_context* ctx, dev_node* node, fill_rule rule) {
    const glyph_device_state& state = state_of(node);
    if (!state.path)
        return state.shape ? paint_region(ctx, *state.capture, state.shape) : rip_status::ok;
    ps_owner<region*> shape;
    RETURN_IF_FAILED(glyph_path_to_region(ctx, state.path, rule, ctx->gs->clip->region, shape));
    return paint_region(ctx, *state.capture, shape);
}

// Text shown by the procedure arrives as finished masks. Each becomes a region again so that it
// passes through the clip as other marks do, and `held` releases it at the end of its turn, also
// when the function returns early.
rip_status paint_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    for (const placed_glyph& g : run) {
        if (!g.glyph)
            continue;
        region* shape = glyph_to_region(ctx, g.glyph, g.x, g.y);
        const ps_holder held(ctx, shape);
        const rip_status status = shape ? paint_region(ctx, *state_of(node).capture, shape) : rip_status::VMerror;
        if (failed(status))
            return status;
    }
    return rip_status::ok;
}

// Bitmap fonts are image masks, made for one resolution and shown at any. Where a sample is about a pixel or more, a
// pixel takes the sample at its centre. Smaller samples add their area to the pixel that they lie in, and a pixel is
// set when enough of it is covered: its centre alone would miss thin strokes.
constexpr float smallest_whole_sample = 0.7F, least_coverage = 0.2F;

rip_status mask_begin(rip_context*, image_record* image, dev_node* node) {
    glyph_device_state& state = state_of(node);
    const glyph_entry* entry = state.capture->entry;
    // `m` refers to the matrix in the state, so taking off the origin below also changes what
    // mask_data will use.
    rip_matrix& m = state.image_matrix = image_matrix_from(image->matrix, image->mask_origin);
    m.tx -= static_cast<float>(state.capture->x);
    m.ty -= static_cast<float>(state.capture->y);
    // Anything but a stencil, a capture without an entry, or a matrix that flattens the samples to
    // a line gives no ink. Such an image is skipped rather than refused.
    if (image->kind != image_kind::stencil || !entry || m.a * m.d == m.b * m.c) {
        image->skip_data = true;
        return rip_status::handled;
    }
    // (a, b) is the step from one column to the next and (c, d) the step between rows; the longer
    // one decides. Samples of 0.5 by 0.5 pixels are added up as areas, those of 0.5 by 0.8 are
    // sampled.
    const bool reduced = std::max(std::hypot(m.a, m.b), std::hypot(m.c, m.d)) < smallest_whole_sample;
    state.coverage.assign(reduced ? size_t{entry->width} * entry->height : 0, 0);
    return rip_status::ok;
}

void cover_with_run(glyph_device_state& state, int32_t row, int32_t from, int32_t to) {
    const glyph_entry& entry = *state.capture->entry;
    const rip_matrix& m = state.image_matrix;
    // The determinant is a sample's area in pixels. A sample of 0.5 by 0.5 adds 0.25 and sets its
    // pixel alone; of samples of 0.25 by 0.25, which add 0.0625, it takes four to reach 0.2.
    const float area = std::abs(m.a * m.d - m.b * m.c), v = static_cast<float>(row) + 0.5F;
    for (int32_t column = from; column < to; ++column) {
        const device_point centre = mtx_point(m, {static_cast<float>(column) + 0.5F, v});
        const float x = centre.x - static_cast<float>(entry.x0), y = centre.y - static_cast<float>(entry.y0);
        // The test has to come before the conversion to an index: -0.5 would be cut to 0 and
        // counted in the first column. Row 0 of the coverage is the lowest row, as mask_end
        // expects.
        if (x >= 0 && x < entry.width && y >= 0 && y < entry.height)
            state.coverage[static_cast<size_t>(y) * entry.width + static_cast<size_t>(x)] += area;
    }
}

// Treats the run as a rectangle one sample high, transforms it, and sets the pixels whose centres
// it holds. `from` is included and `to` is not.
void sample_run(const glyph_device_state& state, int32_t row, int32_t from, int32_t to) {
    glyph_entry* entry = state.capture->entry;
    const rip_matrix& m = state.image_matrix;
    const glyph_box run{static_cast<float>(from), static_cast<float>(row), static_cast<float>(to),
                        static_cast<float>(row + 1)};
    // The transformation overwrites its corners, while the test for slanted images below still
    // needs the run in samples.
    glyph_box box = run;
    if (!mtx_transform_rect(m, box.x0, box.y0, box.x1, box.y1))
        return;
    // The first pixel whose centre lies beyond an edge; a centre on the edge goes to the same side for all runs.
    constexpr float centre = 0.499F;
    // An edge at 2.4 gives ceil(1.901) = 2 and one at 5.6 gives ceil(5.101) = 6, so that run sets
    // pixels 2 to 5. Clamping to the entry before the cast keeps huge edges within the integer's
    // range.
    const auto pixel = [](float edge, int32_t low, int32_t count) {
        return static_cast<int32_t>(
            std::clamp(std::ceil(edge - centre), static_cast<float>(low), static_cast<float>(low + count)));
    };
    const int32_t left = pixel(box.x0, entry->x0, entry->width), right = pixel(box.x1, entry->x0, entry->width);
    // After quarter turns, mirroring and scaling the box is exactly the run, so whole spans can be
    // set.
    const bool aligned = (m.b == 0 && m.c == 0) || (m.a == 0 && m.d == 0);
    for (int32_t y = pixel(box.y0, entry->y0, entry->height); y < pixel(box.y1, entry->y0, entry->height); ++y) {
        if (aligned) {
            glyph_entry_set_span(entry, y, left, right);
            continue;
        }
        // A turned or slanted run fills only part of its box. Each pixel's centre is taken back to
        // samples, and the half-open bounds give a centre on a shared border to one run only.
        for (int32_t x = left; x < right; ++x)
            if (float u, v; mtx_itransform(m, static_cast<float>(x) + centre, static_cast<float>(y) + centre, u, v) &&
                            u >= run.x0 && u < run.x1 && v >= run.y0 && v < run.y1)
                glyph_entry_set_span(entry, y, x, x + 1);
    }
}

rip_status mask_data(rip_context*, image_record* image, dev_node* node) {
    glyph_device_state& state = state_of(node);
    if (!image->has_mask_row || !state.capture->entry)
        return rip_status::ok;
    // Each search starts at `to`, where the last run ended, until the row has no more set samples.
    for (int32_t from, to = 0; bitrow_find_run(image->mask_row_data, to, image->mask_width, from, to);)
        if (state.coverage.empty())
            sample_run(state, image->mask_row, from, to);
        else
            cover_with_run(state, image->mask_row, from, to);
    return rip_status::ok;
}

rip_status mask_end(rip_context*, dev_node* node) {
    glyph_device_state& state = state_of(node);
    // Taking the coverage out of the state leaves it empty for the next image. For an image that
    // was sampled directly it is empty already, and the loop does nothing.
    const std::vector<float> coverage = std::exchange(state.coverage, {});
    glyph_entry* entry = state.capture->entry;
    for (size_t i = 0; entry && i < coverage.size(); ++i)
        if (coverage[i] >= least_coverage) {
            // In an entry 10 pixels wide, i = 23 is column 3 of the third row from the bottom, y0
            // + 2.
            const int32_t x = entry->x0 + static_cast<int32_t>(i % entry->width);
            glyph_entry_set_span(entry, entry->y0 + static_cast<int32_t>(i / entry->width), x, x + 1);
        }
    return rip_status::ok;
}

// ----- glyphs that are bitmaps

constexpr float farthest_dot = 30000; // pixels

// Any fill, stroke or shown glyph ends up here. It reports success so that the procedure runs on;
// the flag alone makes is_bitmap false.
rip_status find_more(rip_context*, dev_node* node) {
    state_of(node).dots->has_more = true;
    return rip_status::ok;
}

// A clip of the glyph's own may hide dots, and the widest one does where a bitmap reaches its edge.
bool is_clipped(const rip_context* ctx, dev_node* node, const image_record& image, const rip_matrix& to_device) {
    glyph_box box{0, 0, static_cast<float>(image.mask_width), static_cast<float>(image.mask_height)};
    // Clips are told apart by address, so one that the procedure has set counts even if it is just
    // as wide. A box that reaches 29999.5 counts as clipped too, since the limit lies a pixel
    // inside the clip.
    return ctx->gs->clip != state_of(node).widest_clip ||
           !mtx_transform_rect(to_device, box.x0, box.y0, box.x1, box.y1) ||
           std::max({-box.x0, -box.y0, box.x1, box.y1}) > farthest_dot - 1;
}

rip_status dots_begin(rip_context* ctx, image_record* image, dev_node* node) {
    dots_capture& dots = *state_of(node).dots;
    const rip_matrix to_device = image_matrix_from(image->matrix, image->mask_origin);
    // Once set, the flag stays set. Rows that are there already mean that this is a second image,
    // and the product is taken in 64 bits because two large sides would overflow 32.
    dots.has_more |= image->kind != image_kind::stencil || !dots.rows.empty() || !mtx_is_usable(to_device) ||
                     int64_t{image->mask_width} * image->mask_height > dot_outline::most_dots ||
                     is_clipped(ctx, node, *image, to_device);
    if (dots.has_more) {
        image->skip_data = true;
        return rip_status::handled;
    }
    dots.width = image->mask_width;
    dots.height = image->mask_height;
    dots.to_device = to_device;
    // Rows are rounded up to whole bytes, so 10 columns take 2. The zeros leave a row blank if no
    // data comes for it.
    dots.rows.assign((static_cast<size_t>(dots.width) + 7) / 8 * static_cast<size_t>(dots.height), 0);
    return rip_status::ok;
}

rip_status dots_data(rip_context*, image_record* image, dev_node* node) {
    dots_capture& dots = *state_of(node).dots;
    const size_t stride = (static_cast<size_t>(dots.width) + 7) / 8;
    // Rows outside the bitmap are ignored. The data of a row must hold at least `stride` bytes.
    if (image->has_mask_row && image->mask_row >= 0 && image->mask_row < dots.height)
        std::copy_n(image->mask_row_data, stride, &dots.rows[static_cast<size_t>(image->mask_row) * stride]);
    return rip_status::ok;
}

rip_status dots_control(rip_context* ctx, const control_request& request, dev_node* node) {
    dots_capture& dots = *state_of(node).dots;
    constexpr size_t operands_of_d1 = 6;
    // The six operands of d1 are the width's two and the box's four, and such a glyph takes the
    // colour of the text. With another count is_bitmap stays false, however plain the marks are.
    if (const auto* operands = request.as<control::type3_capture_glyph>())
        dots.has_colour_of_text = operands->size() == operands_of_d1;
    dots.has_more |= tr_makes_transparent(request);
    return glyph_device_control(ctx, request, node);
}

} // namespace

rip_status push_cache_device(rip_context* ctx, std::shared_ptr<mask_capture> capture) {
    dev_class device = glyph_device("@cache", dev_glyph_cache);
    device.fill = [](rip_context* c, dev_node* node) { return paint_kept(c, node, state_of(node).rule); };
    device.stroke = [](rip_context* c, dev_node* node) { return paint_kept(c, node, fill_rule::stroke); };
    device.glyphs = paint_glyphs;
    device.image_begin = mask_begin;
    device.image_data = mask_data;
    device.image_end = mask_end;
    if (rip_status status = dev_push(ctx, device); failed(status))
        return status;
    // The request below reads the capture's entry through the state, so the capture has to be in
    // place by then.
    state_of(ctx->gs->device_chain).capture = std::move(capture);
    ps_owner<rip_path*> box;
    RETURN_IF_FAILED(dev_ask<control::initial_clip>(ctx, box));
    return gs_clip_set_path(ctx, box, fill_rule::nonzero);
}

rip_status push_dots_device(rip_context* ctx, std::shared_ptr<dots_capture> capture) {
    dev_class device = glyph_device("@glyphdots", dev_glyph_cache);
    device.fill = device.stroke = find_more;
    device.glyphs = [](rip_context* c, glyph_run, dev_node* node) { return find_more(c, node); };
    device.image_begin = dots_begin;
    device.image_data = dots_data;
    device.control = dots_control;
    if (rip_status status = dev_push(ctx, device); failed(status))
        return status;
    glyph_device_state& state = state_of(ctx->gs->device_chain);
    state.dots = std::move(capture);
    const ps_owner box = path_seg_alloc(ctx, -farthest_dot, -farthest_dot, farthest_dot, farthest_dot);
    const rip_status status = box ? gs_clip_set_path(ctx, box, fill_rule::nonzero) : rip_status::VMerror;
    // This must follow the setting of the clip, because is_clipped compares with the clip that is
    // in force from here on.
    state.widest_clip = ctx->gs->clip;
    return status;
}

rip_status push_charpath_device(rip_context* ctx, rip_path* target, bool outline_strokes) {
    // text_takes_masks looks for the flag dev_glyph_outlines, so text shown by the procedure comes
    // as outlines that can be appended.
    dev_class device = glyph_device(outline_strokes ? "@charpathstroke" : "@charpath", dev_glyph_outlines);
    device.fill = append_kept_path;
    device.stroke = outline_strokes ? append_stroke_outline : append_kept_path;
    if (rip_status status = dev_push(ctx, device); failed(status))
        return status;
    state_of(ctx->gs->device_chain).target = ps_share(ctx, target);
    return rip_status::ok;
}

rip_status begin_letter(rip_context* ctx) {
    rip_path* path = path_current_writable(ctx);
    if (!path)
        return rip_status::VMerror;
    path->flags |= path_glyph_outline;
    // This is the flag that "@cache" and "@glyphdots" carry, set here in the graphics state
    // without pushing a device.
    ctx->gs->device_flags |= dev_glyph_cache;
    return rip_status::ok;
}

} // namespace rip
