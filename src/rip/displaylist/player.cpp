/*
 * Plays a display list on a chain of devices. The run loop goes through the records block by block
 * and only notes state items; a mark that can be seen puts the changed ones into force and is then
 * sent on. Depending on what the player was given, a mark goes to the devices directly, is turned
 * into pixels and repeated in the cells of a pattern, or is told to or replaced by layers. The
 * position in the list and the items still to be applied are members, so that a run can stop for a
 * device's frame and go on later. Reading one record may move another, so pointers into the store
 * are fetched again after such steps.
 */
#include "rip/displaylist/player.h"

#include "rip/colour/blend.h"
#include "rip/displaylist/imageplayer.h"
#include "rip/graphics/halftone.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>

namespace rip {

namespace {

// Which mark is the first to need a clip differs from band to band. All of them must see the same curves, so the marks'
// own flatness doesn't count.
class clip_flatness_guard {
public:
    explicit clip_flatness_guard(gstate* state) : gs(state), kept(std::exchange(state->flatness, default_flatness)) {}
    // The old value comes back on each way out of the scope, early returns after failures
    // included.
    ~clip_flatness_guard() { gs->flatness = kept; }
    clip_flatness_guard(const clip_flatness_guard&) = delete;
    clip_flatness_guard& operator=(const clip_flatness_guard&) = delete;

private:
    gstate* const gs;
    const float kept;
};

// True if the player can tell which pixels the mark paints in a cell.
bool has_pixels(const dl_mark& mark) {
    return mark.kind == dl_record::path || mark.kind == dl_record::same_path || mark.kind == dl_record::region ||
           mark.kind == dl_record::glyphs;
}

} // namespace

rip_status region_of_glyphs(rip_context* ctx, glyph_run run, region*& all) {
    // The caller owns the result: an empty region if no glyph has pixels, or null together with
    // VMerror.
    all = region_empty(ctx);
    for (const placed_glyph& g : run) {
        // Glyphs without an area, such as spaces, add nothing.
        if (!g.glyph || !g.glyph->width || !g.glyph->height)
            continue;
        region* one = glyph_to_region(ctx, g.glyph, g.x, g.y);
        region* joined = one && all ? region_union(ctx, all, one, region_result::owned) : nullptr;
        ps_unref(ctx, one);
        // If the glyph's region or the union can't be made, `joined` is null and takes the place
        // of `all`. That ends the loop, and the return below turns the null into VMerror.
        ps_unref(ctx, std::exchange(all, joined));
        if (!joined)
            break;
    }
    return all ? rip_status::ok : rip_status::VMerror;
}

// `evenodd` is either 0 or `state_clip_evenodd`, as it is put into the flags unchanged. The new
// clip is counted before the old one is released, since both may be the same path. The new serial
// marks the graphics state as changed.
rip_status dl_use_clip(rip_context* ctx, rip_path* clip, uint32_t evenodd, dev_node* node) {
    gstate* gs = ctx->gs;
    ps_ref(clip);
    ps_unref(ctx, std::exchange(gs->clip, clip));
    gs->state_flags = (gs->state_flags & ~state_clip_evenodd) | evenodd;
    gs->serial = gs_new_serial(ctx);
    return accepted(send_clip(ctx, reason_setgstate, node));
}

// The share in the list keeps `store` valid as long as the player lives. The pattern base is
// remembered because pattern colours overwrite the context's own, which the destructor puts back.
dl_player::dl_player(rip_context* context, display_list* played, dev_node* target)
    : ctx(context), list(ps_share(context, played)), node(target), store(*played->store),
      skips_masks(context->lists->band && context->lists->band->compositing == band_compositing::none),
      pattern_base(context->graphics->pattern_base) {}

dl_player::~dl_player() {
    // The image player refers to this player, so it has to go before the things that it may use.
    image.reset();
    for (read_path& p : paths)
        ps_unref(ctx, p.path);
    turned_clip.set(ctx, nullptr, fill_rule::nonzero);
    ctx->graphics->pattern_base = pattern_base;
    if (!store.is_page) // which is read again for the next band
        for (dl_stream* stream : {&store.records, &store.pictures->samples, &store.mask_samples})
            stream->end_reading(ctx);
}

rip_status dl_player::finish() {
    // Where no device has the pattern, telling of none would begin the one that paints nothing.
    const dev_node* taker = node;
    // One device in the chain that takes patterns is enough.
    while (taker && !taker->dev.pattern)
        taker = taker->next;
    // The test looks at the colour in force. `apply_colour` therefore calls this before it
    // replaces a pattern by a plain colour; afterwards there would be nothing left to tell that a
    // pattern has to end.
    if (!ctx->gs->colour.is_pattern() || !taker)
        return rip_status::ok;
    return accepted(send_pattern(ctx, reason_setup, nullptr, node));
}

// An item is only noted when it is met. The first mark that is drawn after it puts it into force. `block` and `offset`
// tell where to go on once a device's frame has ended.
rip_status dl_player::run() {
    // Only the first call may take the clip. When a run goes on after a frame, the clip in force
    // may already be one that the list's marks have narrowed.
    if (!start_clip) {
        start_clip = ps_share(ctx, ctx->gs->clip);
        start_clip_rule = ctx->gs->state_flags & state_clip_evenodd;
    }
    // An image that had to wait for a frame goes on first. `offset` already lies behind its mark,
    // so the loop below doesn't start it again.
    if (image) {
        const rip_status status = image->run();
        if (status == rip_status::again)
            return status;
        image.reset();
        if (failed(status))
            return status;
    }
    for (; block < store.records.block_count(); ++block, offset = 0) {
        const dl_store::extent& reach = store.extents[block];
        // A block is passed over if its extent, moved by `dy`, lies outside the rows from `y0` up
        // to, but without, `y1`. With `dy` = 50, an extent from 100 to 200 lies at 150 to 250, and
        // is left out if `y0` is 250. The sums have 64 bits so that they can't overflow. A block
        // that was left in the middle is not tested again.
        if (offset == 0 && culls && !reach.always && (reach.y1 + int64_t{dy} <= y0 || reach.y0 + int64_t{dy} >= y1))
            continue;
        rip_status error = rip_status::ok;
        const auto size = static_cast<uint32_t>(store.records.block_bytes(block));
        const uint8_t* bytes = store.records.block(ctx, block, &error);
        if (!bytes)
            return error;
        while (offset < size) {
            const auto* head = reinterpret_cast<const dl_head*>(bytes + offset);
            const auto want = [this](dl_item item, dl_position at) {
                // Only another position sets the bit. If an item goes from A to B and back to A
                // between two marks, the bit stays set, and A is applied once more.
                if (!(wanted[item] == at)) {
                    wanted[item] = at;
                    changed |= 1U << item;
                }
            };
            switch (head->kind) {
            case dl_record::items:
                // This record names the positions of all items at once, so what was noted before
                // it no longer matters.
                for (int i = 0; i < item_count; ++i)
                    want(static_cast<dl_item>(i), static_cast<const dl_items*>(head)->at[i]);
                break;
            case dl_record::item:
                // The record is the item itself, so its own position is noted. `use_item` points
                // to one elsewhere instead.
                want(static_cast<dl_item>(head->code), {block, offset});
                break;
            case dl_record::use_item:
                want(static_cast<dl_item>(head->code), static_cast<const dl_use_item*>(head)->at);
                break;
            default:
                // `is_hidden` also counts groups in and out. It changes the count only where it
                // answers true, so a mark that has to wait for a frame here can be met again
                // without being counted twice.
                if (!reached(static_cast<const dl_mark*>(head)) || is_hidden(static_cast<const dl_mark*>(head)))
                    break;
                constexpr uint64_t per_mark = 300; // Its pixels, edges and clips count for themselves.
                RETURN_IF_FAILED(rip_spend(ctx, per_mark));
                if (changed) {
                    // `offset` still points to this mark. After a frame, the next run meets it
                    // again and applies the items whose bits are left.
                    if (const rip_status status = apply_items(); status != rip_status::ok)
                        return status;
                    head = here<dl_head>(&error); // looking at the items may have moved it
                    if (!head)
                        return error;
                }
                // The position moves on before the mark is played, so that a mark whose device
                // asks for a frame isn't drawn twice. `read_path_of` and `fill_in_tiles` rely on
                // this: they find the mark's own position as `offset` less its size.
                offset += head->size;
                const rip_status status = accepted(play_mark(static_cast<const dl_mark*>(head)));
                if (status != rip_status::ok)
                    return status;
                // The host and pending interrupts get a look after 64 marks that were played, not
                // after each, to keep the cost per mark low.
                if (--until_poll == 0) {
                    until_poll = 64;
                    rip_host_long_poll(ctx);
                    if (const rip_status interrupt = ctx->pending_interrupt; interrupt != rip_status::ok)
                        return rip_status::interrupt;
                }
                // Playing the mark may have moved the block. The `continue` further down skips the
                // common step at the loop's end, as `offset` has been moved already.
                bytes = store.records.block(ctx, block, &error);
                if (!bytes)
                    return error;
                continue;
            }
            offset += head->size;
        }
    }
    return rip_status::ok;
}

// `skipped_groups` is the depth within a group that is left out. If such a group holds another
// one, the count goes 1, 2, 1, 0, and the marks behind the outer end are seen again.
bool dl_player::is_hidden(const dl_mark* mark) {
    const auto* record = mark->kind == dl_record::control ? static_cast<const dl_control*>(mark) : nullptr;
    if (!record)
        return skipped_groups > 0;
    if (record->request.code == control::black_point_mode)
        return false; // It is recorded only where it changes, and holds for the marks behind the group, too.
    // Within a group that is left out, inner groups count too, whether or not they would be left
    // out themselves. Otherwise the first inner end would be taken for the outer one.
    if (record->request.code == control::group_begin && (skipped_groups || leaves_out(*record))) {
        ++skipped_groups;
        return true;
    }
    if (!skipped_groups)
        return false;
    // The end that brings the count to 0 is still hidden, because its beginning wasn't sent
    // either.
    if (record->request.code == control::group_end)
        --skipped_groups;
    return true;
}

bool dl_player::leaves_out(const dl_control& group) const {
    if (skips_masks && tr_begins_mask(group.with_record()))
        return true;
    // The rows of the band are brought into the list's coordinates here, so `dy` is subtracted,
    // where the test of the blocks adds it. With `y0` = 250 and `dy` = 50, the rows in question
    // begin at 200 of the list.
    return culls && !store.groups.rows_that_need(group.group).meet(int64_t{y0} - dy, int64_t{y1} - dy);
}

// ----- items

rip_status dl_player::apply_items() {
    // Items are applied in the order of their numbers. If one fails or needs a frame, the bits of
    // those after it stay set for the next run.
    for (int i = 0; i < item_count; ++i)
        if (const uint32_t bit = 1U << i; changed & bit) {
            changed &= ~bit; // also when a device needs a frame first
            if (const rip_status status = accepted(apply(static_cast<dl_item>(i), wanted[i])); status != rip_status::ok)
                return status;
        }
    return rip_status::ok;
}

rip_status dl_player::apply(dl_item item, dl_position at) {
    gstate* gs = ctx->gs;
    // Layers are painted in place of the marks, whose own clips then have no use.
    if (item == item_clip && shown_layers)
        return rip_status::ok;
    if (item == item_clip && tiles)
        return apply_tile_clip(at);
    // The clip comes before the test for an empty position, because having no clip is a change
    // too: the one of the marks before must be undone.
    if (item == item_clip)
        return page_region ? apply_page_clip(at) : apply_clip(at);
    if (!at)
        return rip_status::ok; // as the list found it
    rip_status error = rip_status::ok;
    const auto* head = reinterpret_cast<const dl_head*>(store.records.at(ctx, at, &error));
    if (!head)
        return error;
    // Where only pixels are asked for, the line state and the clip are all that matters.
    // `fill_tiles` looks up the colour by itself.
    if (found_layers && item != item_line)
        return rip_status::ok;
    switch (item) {
    case item_line:
        return apply_line(static_cast<const dl_line*>(head));
    case item_halftone: {
        halftone_set* const halftone = static_cast<const dl_halftone*>(head)->object;
        // The graphics state gets a count of its own, taken before the old halftone is released:
        // the two may be the same object. Null is a valid value.
        if (halftone)
            ps_ref(halftone);
        ps_unref(ctx, std::exchange(gs->halftone, halftone));
        return send_halftone(ctx, reason_setup, node);
    }
    case item_transfer: {
        ps_object* const samples = static_cast<const dl_transfer*>(head)->object;
        if (samples)
            ps_ref(samples);
        ps_unref(ctx, std::exchange(gs->transfer_samples, samples));
        return send_transfer(ctx, reason_setup, node);
    }
    case item_params: {
        param_cache* const params = static_cast<const dl_params*>(head)->object;
        // Here, too, the new count comes first. The serial has to change together with the
        // pointer, so that it tells of the parameters in force.
        ++params->refs;
        gs_free(ctx, std::exchange(gs->params, params));
        gs->params_serial = params->serial;
        return rip_status::ok;
    }
    case item_transparency: {
        const tr_params params = static_cast<const dl_transparency*>(head)->params;
        return dev_ask<control::transparency_params>(ctx, params, node);
    }
    case item_colour:
        return apply_colour(static_cast<const dl_colour_item*>(head));
    default:
        return rip_status::ok;
    }
}

// Only the part of the graphics state that is a `line_state` is overwritten. The font and the
// serial of the parameters belong to the present state, not to the recording, so they are saved
// around the assignment. The margin is worked out last, from the values just copied and moved.
void dl_set_line_state(gstate* gs, const line_state& recorded, int32_t dx, int32_t dy) {
    font_instance* const font = gs->scaled_font;
    const int32_t params_serial = gs->params_serial;
    static_cast<line_state&>(*gs) = recorded;
    gs->scaled_font = font;
    gs->params_serial = params_serial;
    gs->ctm.tx += static_cast<float>(dx);
    gs->ctm.ty += static_cast<float>(dy);
    gs_stroke_margin(gs);
}

rip_status dl_player::apply_line(const dl_line* record) {
    gstate* gs = ctx->gs;
    constexpr uint32_t page_flags = paint_black_overprint | paint_merge | paint_merge_rule; // stay as they are
    constexpr uint32_t overprint_flags = paint_overprint | paint_overprint_mode;
    const uint32_t before = gs->paint_flags;
    dl_set_line_state(gs, record->state, dx, dy);
    // Flags of the page that were set stay set, even if the recording lacks them.
    gs->paint_flags |= before & page_flags;
    if (found_layers && list->is_fine && gs->half_line_width == 0) { // The thinnest line is about a pixel wide.
        // The root of the inverse determinant turns device pixels into user space. If the matrix
        // scales by 4, the inverse determinant is 1/16 and the root 0.25, so the width in user
        // space is a quarter of that in pixels. The margin depends on the width and is found
        // again.
        gs->half_line_width = fine_layer::side / 8 * std::sqrt(std::fabs(gs->ctm_inv_det));
        gs_stroke_margin(gs);
    }
    // Such a list is drawn with the overprint of the place where it is used, so its recorded flags
    // give way to those from before.
    if (list->takes_overprint)
        gs->paint_flags = (gs->paint_flags & ~overprint_flags) | (before & overprint_flags);
    const bool overprint_changed = (gs->paint_flags ^ before) & overprint_flags;
    dash_record* dash = nullptr;
    // The dash lengths follow the record directly. A count of 0 leaves `dash` null, which means a
    // solid line. The old dash is released only when the new one is complete, so a failed
    // allocation leaves it in force.
    if (record->dash_count) {
        const size_t size = static_cast<size_t>(record->dash_count) * sizeof(float);
        dash = static_cast<dash_record*>(mem_alloc(ctx, sizeof(dash_record) + size));
        if (!dash)
            return rip_status::VMerror;
        dash->refs = 1;
        dash->count = record->dash_count;
        dash->offset = record->dash_offset;
        std::memcpy(dash->lengths, record + 1, size);
    }
    if (dash_record* old = std::exchange(gs->dash, dash))
        gs_dash_release(ctx, old);
    return overprint_changed && !found_layers ? send_overprint(ctx, reason_setup, node) : rip_status::ok;
}

// Finds the pixels of a path that has been moved with the list.
rip_status dl_player::find_pixels(rip_path* path, fill_rule rule, region* limit, region*& result) const {
    const pixel_box& small = list->small_cell;
    // The box of the small cell moves with the list, as the path has been moved already. Null
    // tells `path_to_region` that the list has no such cell.
    const pixel_box cell{small.x0 + dx, small.x1 + dx, small.y0 + dy, small.y1 + dy};
    ps_owner<region*> found;
    const rip_status status =
        path_to_region(ctx, path, rule, limit, limit, found, small.x0 < small.x1 ? &cell : nullptr);
    result = found.release();
    return status;
}

// Does the same where the devices take paths. They don't know the cell, so the result is null for paths of other lists.
rip_status dl_player::find_pixels_in_small_cell(rip_path* path, fill_rule rule, region*& result) const {
    const pixel_box& cell = list->small_cell;
    // `result` isn't touched here, so callers have to set it to null first. Null together with
    // `ok` tells them to go on with the path.
    if (cell.x0 >= cell.x1 || !(path->flags & path_keeps_area))
        return rip_status::ok;
    // A pixel box names both x values first, while this call takes corner by corner.
    region* const limit = region_new_rect(ctx, cell.x0 + dx, cell.y0 + dy, cell.x1 + dx, cell.y1 + dy);
    const ps_holder held(ctx, limit);
    return limit ? find_pixels(path, rule, limit, result) : rip_status::VMerror;
}

// Undoes the clip of the marks before, then narrows the one in which the list is drawn.
rip_status dl_player::apply_clip(dl_position at) {
    if (std::exchange(clip_saved, false) && gs_cliprestore_quiet(ctx))
        if (const rip_status status = accepted(send_clip(ctx, reason_grestore, node)); status != rip_status::ok)
            return status;
    if (!at)
        return rip_status::ok;
    rip_status error = rip_status::ok;
    const auto* record = reinterpret_cast<const dl_clip*>(store.records.at(ctx, at, &error));
    if (!record)
        return error;
    const auto* bytes = reinterpret_cast<const uint8_t*>(record + 1);
    const auto rule = static_cast<fill_rule>(record->bits);
    rip_path* path = nullptr;
    if (!record->is_region) {
        const device_point by = exact_move();
        error = get_path(ctx, bytes, by.x, by.y, path);
        // Without this flag `find_pixels_in_small_cell` would leave the path alone, and the clip
        // could differ from the pixels of the strokes it limits.
        if (path && list->thins_strokes)
            path->flags |= path_keeps_area;
        region* shape = nullptr;
        if (error == rip_status::ok)
            error = find_pixels_in_small_cell(path, rule, shape);
        if (shape) {
            ps_unref(ctx, path);
            path = path_of_region(ctx, shape).release();
            error = path ? rip_status::ok : rip_status::VMerror;
        }
    } else {
        path = path_of_region(ctx, get_region(ctx, bytes, dx, dy)).release();
        error = path ? rip_status::ok : rip_status::VMerror;
    }
    ps_holder held(ctx, path);
    if (error == rip_status::ok)
        error = gs_clipsave_core(ctx);
    if (error != rip_status::ok)
        return error;
    // This is set before the clip is narrowed, so that the next clip undoes the saved one even if
    // a step below fails.
    clip_saved = true;
    const clip_flatness_guard flatness(ctx->gs);
    rip_status narrowed = rip_status::handled;
    // The clip in which the enclosing group began comes first, then the mark's own clip narrows it
    // further.
    if (!group_clips.empty()) {
        narrowed = gs_clip_with_path(ctx, group_clips.back().clip, group_clips.back().rule);
        if (failed(narrowed))
            return narrowed;
    }
    error = gs_clip_with_path(ctx, path, rule);
    // The devices are told if either of the two steps answered `ok`. If the group's clip did and
    // the path's answer was `handled`, the status becomes `ok` again; if both were `handled`,
    // nothing is sent.
    if (error == rip_status::handled)
        error = narrowed;
    return error == rip_status::ok ? send_clip_path(ctx, path, rule, node) : error;
}

// The clip's pixels within a region that is ours to name.
rip_status dl_player::clip_region(dl_position at, region* within, ps_owner<region*>& result) {
    rip_status error = rip_status::ok;
    const auto* record = reinterpret_cast<const dl_clip*>(store.records.at(ctx, at, &error));
    if (!record)
        return error;
    const auto* bytes = reinterpret_cast<const uint8_t*>(record + 1);
    region* shape = nullptr;
    if (record->is_region) {
        shape = get_region(ctx, bytes, 0, 0);
        error = shape ? rip_status::ok : rip_status::VMerror;
    } else {
        rip_path* path = nullptr;
        error = get_path(ctx, bytes, 0, 0, path);
        const clip_flatness_guard flatness(ctx->gs);
        if (error == rip_status::ok)
            error = find_pixels(path, static_cast<fill_rule>(record->bits), within, shape);
        ps_unref(ctx, path);
    }
    ps_holder held(ctx, shape);
    if (error != rip_status::ok)
        return error;
    // The result may be a region that others hold too, so it is copied before its rule is changed.
    // An empty region is neither copied nor marked.
    result = {ctx, region_intersect(ctx, shape, within, region_result::owned)};
    if (result && !result->empty() && result->refs > 1) // its rule would be everybody's
        result = {ctx, region_copy(ctx, result)};
    if (!result)
        return rip_status::VMerror;
    if (!result->empty())
        result->rule = fill_rule::any;
    return rip_status::ok;
}

rip_status dl_player::apply_page_clip(dl_position at) {
    rip_path* clip = at ? nullptr : start_clip.get();
    // While a soft mask is limited, `page_region` is smaller, and the same clip record gives other
    // pixels. The mask's group is therefore part of what a kept clip is found by; 0 stands for no
    // limit.
    const uint32_t limit = limited_masks.empty() ? 0 : limited_masks.back().group;
    for (const page_clip& c : page_clips)
        if (c.clip && c.at == at && c.limit == limit)
            clip = c.clip;
    if (!clip) {
        ps_owner<region*> shape;
        if (const rip_status status = clip_region(at, page_region, shape); status != rip_status::ok)
            return status;
        ps_owner made = path_of_region(ctx, shape.release());
        if (!made)
            return rip_status::VMerror;
        clip = made;
        // The kept clips form a ring, in which a new one takes the place of the oldest. The entry
        // then owns the path, and `clip` only borrows it until `dl_use_clip` counts it.
        page_clip& kept = page_clips[next_page_clip];
        next_page_clip = (next_page_clip + 1) % static_cast<uint32_t>(std::size(page_clips));
        kept = {at, limit, std::move(made)};
    }
    // A clip made from a region needs no even-odd bit. The clip found at the start keeps the rule
    // that it came with.
    return dl_use_clip(ctx, clip, at ? 0 : start_clip_rule, node);
}

rip_status dl_player::apply_tile_clip(dl_position at) {
    // A clip in a cell has two forms: pixels for upright cells, and a path for turned ones, where
    // pixels of the cell would not fit. Both are emptied first, so that nothing of the last clip
    // stays if a step fails.
    tile_clip = {};
    turned_clip.set(ctx, nullptr, fill_rule::nonzero);
    if (!at)
        return rip_status::ok;
    RETURN_IF_FAILED(clip_region(at, tiles->cell, tile_clip));
    // The record is looked up again, since finding the region may have moved it. A clip recorded
    // as a region has no path, and `turned_clip` stays empty.
    rip_status error = rip_status::ok;
    const auto* record = reinterpret_cast<const dl_clip*>(store.records.at(ctx, at, &error));
    if (!record || record->is_region)
        return error;
    const auto rule = static_cast<fill_rule>(record->bits);
    rip_path* path = nullptr;
    error = get_path(ctx, reinterpret_cast<const uint8_t*>(record + 1), 0, 0, path);
    turned_clip.set(ctx, path, rule);
    return error;
}

colour_record dl_colour_of(const dl_colour_item* item) {
    // A colour has two forms. If `bits` isn't 0, only the words whose bits are set were stored,
    // one after the other, and the rest are 0. With `bits` = 5, the first stored word goes to word
    // 0 and the second to word 2, while word 1 stays 0.
    if (item->bits) {
        colour_words words{};
        const auto* next = reinterpret_cast<const uint64_t*>(item + 1);
        for (size_t i = 0; i < words.size(); ++i)
            if (item->bits >> i & 1)
                words[i] = *next++;
        return std::bit_cast<colour_record>(words);
    }
    const auto* record = static_cast<const dl_colour*>(item);
    colour_record c = record->colour;
    // The colorants lie behind the record, and the colour returned relies on them. It has to be
    // used or copied before the record moves.
    if (c.flags & cspace_devicen && c.dn_count)
        colour_place_devicen(c, const_cast<dl_colour*>(record) + 1);
    return c;
}

rip_status dl_player::apply_colour(const dl_colour_item* item) {
    gstate* gs = ctx->gs;
    const colour_record c = dl_colour_of(item);
    // The pattern must end while it is still the colour in force, since that is what `finish`
    // looks at.
    if (!c.is_pattern())
        if (const rip_status status = finish(); failed(status))
            return status;
    // The base matrix lies behind the record and its colorants: with 3 of them, it begins 3 *
    // `devicen_colorant_bytes` further on. This relies on pattern colours being recorded in the
    // full form, not as single words. The copy is made bytewise, so the place needn't be aligned.
    if (c.is_pattern())
        std::memcpy(&ctx->graphics->pattern_base,
                    reinterpret_cast<const uint8_t*>(static_cast<const dl_colour*>(item) + 1) +
                        (c.flags & cspace_devicen ? c.dn_count * devicen_colorant_bytes : 0),
                    sizeof(rip_matrix));
    if (const rip_status status = colour_copy(ctx, gs->colour, true, c); status != rip_status::ok)
        return status;
    gs->rendering_intent = item->intent;
    gs->serial = gs_new_serial(ctx);
    return send_colour(ctx, reason_setup, node);
}

// ----- marks

rip_status dl_player::play_mark(const dl_mark* mark) {
    // Controls and markers go to the devices once, however many cells or layers there are.
    const bool is_sent_once = mark->kind == dl_record::control || mark->kind == dl_record::marker;
    if (found_layers && mark->kind == dl_record::control)
        found_layers->follow(static_cast<const dl_control*>(mark)->with_record());
    // Where only pixels are looked for, the devices get nothing, and marks without known pixels
    // are passed over.
    if (found_layers && (is_sent_once || !has_pixels(*mark)))
        return rip_status::ok;
    // The first mark of a layer paints all of it, and the others of that layer then have nothing
    // left to do.
    if (shown_layers && !is_sent_once)
        return begins_layer() ? shown_layers->paint(ctx, layer, node) : rip_status::ok;
    // Images are left out here because the image player repeats them in the cells by itself.
    if (tiles && mark->kind != dl_record::image && !is_sent_once)
        return play_in_tiles(mark);
    switch (mark->kind) {
    case dl_record::path:
    case dl_record::same_path:
    case dl_record::region:
        return play_shape(mark);
    case dl_record::glyphs: {
        const auto* from = reinterpret_cast<const placed_glyph*>(mark + 1);
        // The record has no count of glyphs; it follows from the size.
        const size_t n = (mark->size - sizeof *mark) / sizeof *from;
        if (!dx && !dy)
            return send_glyphs(ctx, {from, n}, node);
        scratch.resize(n * sizeof *from / sizeof scratch[0]);
        auto* moved = reinterpret_cast<placed_glyph*>(scratch.data());
        // The moved glyphs are written to `scratch`, so the record stays as it is for other places
        // and bands. A list that isn't moved is sent straight from the record.
        for (size_t i = 0; i < n; ++i)
            moved[i] = {from[i].x + dx, from[i].y + dy, from[i].glyph};
        return send_glyphs(ctx, {moved, n}, node);
    }
    case dl_record::image: {
        // The image player is a member so that it outlives this call. If it needs a frame, it is
        // kept, and the next `run` goes on with it.
        image = std::make_unique<image_player>(*this, static_cast<const dl_image*>(mark));
        const rip_status status = image->run();
        if (status != rip_status::again)
            image.reset();
        return status;
    }
    case dl_record::list:
        return play_list(mark);
    case dl_record::cells: {
        const auto* record = static_cast<const dl_cells_mark*>(mark);
        const device_point by = exact_move();
        return pattern_tiles_play(ctx, record->pattern, record->is_stroke,
                                  {record->moved.x + by.x, record->moved.y + by.y}, node);
    }
    case dl_record::blend:
    case dl_record::blend_shaped:
        return play_blend(mark);
    case dl_record::control:
        return play_control(mark);
    case dl_record::marker:
        return send_gstate_event(ctx, static_cast<int32_t>(static_cast<const dl_marker*>(mark)->value), node);
    default:
        // A kind that isn't known here means that the list can't be read properly.
        return rip_status::ioerror;
    }
}

rip_status dl_player::play_shape(const dl_mark* mark) {
    if (mark->kind == dl_record::region) {
        region* shape = get_region(ctx, reinterpret_cast<const uint8_t*>(mark + 1), dx, dy);
        if (!shape)
            return rip_status::VMerror;
        ps_holder held(ctx, shape);
        const auto paint = static_cast<dl_paint>(mark->code);
        const rip_status status = send_region(ctx, shape, node);
        if (status != rip_status::ok)
            return status;
        return paint == paint_fill ? send_fill(ctx, node) : send_stroke(ctx, node);
    }
    const dl_mark paint = *mark; // reading the path may move the record
    rip_path* path = nullptr;
    const rip_status status = read_path_of(mark, path);
    return status == rip_status::ok ? play_path(path, &paint) : status;
}

// Borrowed: it is read again for the mark after the next.
rip_status dl_player::read_path_of(const dl_mark* mark, rip_path*& path) {
    const bool repeats = mark->kind == dl_record::same_path, is_stroke = mark->code == paint_stroke;
    // `run` has moved `offset` behind the mark already, so the size leads back to its beginning.
    const dl_position at =
        repeats ? static_cast<const dl_same_path*>(mark)->at : dl_position{block, offset - mark->size};
    if (!paths[last_path].path || !(paths[last_path].at == at)) {
        rip_status error = rip_status::ok;
        if (repeats)
            mark = reinterpret_cast<const dl_mark*>(store.records.at(ctx, at, &error));
        if (!mark)
            return error;
        // The two places take turns, so the path read before this one stays valid during one more
        // read. Marks that follow each other and use the same path, as a fill and a stroke do,
        // share one reading.
        last_path ^= 1;
        read_path& p = paths[last_path];
        // The position is emptied first. If reading fails, the place can't be mistaken for one
        // that holds the path.
        p.at = {};
        const device_point by = exact_move();
        error = get_path(ctx, reinterpret_cast<const uint8_t*>(mark + 1), by.x, by.y, p.path);
        if (error != rip_status::ok)
            return error;
        p.at = at;
    }
    path = paths[last_path].path;
    if (list->thins_strokes) { // The path may have been filled before.
        const auto others = static_cast<uint16_t>(path->flags & ~path_keeps_area);
        // The flag has to fit the current use of a shared path: with it,
        // `find_pixels_in_small_cell` finds the stroke's pixels, and without it, the fill goes out
        // as a path.
        path->flags = is_stroke ? others | path_keeps_area : others;
    }
    return rip_status::ok;
}

rip_status dl_player::play_in_tiles(const dl_mark* mark) {
    const rip_status status = fill_in_tiles(mark);
    return tiles->joined && status == rip_status::ok ? tiles->joined->fill(ctx, node) : status;
}

// Consecutive marks of one colour are a layer.
bool dl_player::begins_layer() {
    // Positions are compared, not the colours themselves. Marks with the colours A, A, B, A make
    // the layers 0, 0, 1 and 2. The function changes the count, so it may be asked only once for a
    // mark.
    if (layer >= 0 && wanted[item_colour] == layer_colour)
        return false;
    layer_colour = wanted[item_colour];
    ++layer;
    return true;
}

rip_status dl_player::fill_tiles(region* pixels) {
    if (!found_layers)
        return tiles->fill(ctx, pixels, node);
    // Whether the layer paints is decided at its first mark and holds for the rest, which share
    // the colour. Without a recorded colour it counts as painting.
    if (begins_layer()) {
        rip_status error = rip_status::ok;
        const uint8_t* const colour = layer_colour ? store.records.at(ctx, layer_colour, &error) : nullptr;
        if (failed(error))
            return error;
        layer_paints = !colour || !dl_colour_of(reinterpret_cast<const dl_colour_item*>(colour)).paints_nothing();
    }
    return layer_paints ? found_layers->paint(ctx, *pixels, layer) : rip_status::ok;
}

// The mark as a region within the cell, then that region in all cells.
rip_status dl_player::fill_in_tiles(const dl_mark* mark) {
    const dl_position at{block, offset - mark->size};
    // The store may already have the pixels from an earlier drawing, clipped as below. The count
    // keeps the region alive while it is filled, even if the store lets go of it.
    if (region* const known = store.known_pixels(at)) {
        ps_ref(known);
        const ps_holder held(ctx, known);
        return fill_tiles(known);
    }
    region* const limit = tile_clip ? tile_clip.get() : tiles->cell;
    region* shape = nullptr;
    rip_status status = rip_status::ok;
    if (mark->kind == dl_record::region) {
        shape = get_region(ctx, reinterpret_cast<const uint8_t*>(mark + 1), 0, 0);
        status = shape ? status : rip_status::VMerror;
    } else if (mark->kind == dl_record::glyphs) {
        const auto* glyphs = reinterpret_cast<const placed_glyph*>(mark + 1);
        status = region_of_glyphs(ctx, {glyphs, (mark->size - sizeof *mark) / sizeof *glyphs}, shape);
    } else if (mark->kind == dl_record::path || mark->kind == dl_record::same_path) {
        const fill_rule rule = mark->code == paint_stroke ? fill_rule::stroke : static_cast<fill_rule>(mark->bits);
        rip_path* path = nullptr;
        status = read_path_of(mark, path);
        // A turned cell is clipped by a path. If no mark's clip is in force, the clip of the list
        // stands in, counted once more because `turned_clip` releases what it holds.
        if (!tile_clip && !turned_clip.path && !tiles->is_upright()) {
            ps_ref(list->clip);
            turned_clip.set(ctx, list->clip, fill_rule::nonzero);
        }
        // In a turned cell the path itself is turned and filled. Pixels found upright would be too
        // coarse for that.
        if (status == rip_status::ok && !tiles->is_upright() && turned_clip.path)
            return tiles->fill_turned(ctx, path, rule, turned_clip, node);
        if (status == rip_status::ok)
            status = find_pixels(path, rule, limit, shape);
    } else {
        return rip_status::ioerror;
    }
    ps_holder held(ctx, shape);
    if (status != rip_status::ok)
        return status;
    // Regions and glyphs exist only as pixels, so they go this way in turned cells, if a clip with
    // a path is in force.
    if (!tiles->is_upright() && tile_clip && turned_clip.path)
        return tiles->fill_turned(ctx, shape, turned_clip, node);
    region* inside = region_intersect(ctx, shape, limit, region_result::owned);
    ps_holder held_inside(ctx, inside);
    if (!inside)
        return rip_status::VMerror;
    // Pixels are kept only for upright cells that are really drawn, so that a later `known_pixels`
    // finds nothing made for viewing layers.
    if (tiles->is_upright() && !found_layers)
        store.keep_pixels(at, inside);
    return fill_tiles(inside);
}

rip_status dl_player::play_path(rip_path* path, const dl_mark* mark) {
    const bool stroked = mark->code == paint_stroke;
    const fill_rule rule = stroked ? fill_rule::stroke : static_cast<fill_rule>(mark->bits);
    region* shape = nullptr;
    // If the pixels are found here, they are filled even for a stroke: they already are those of
    // the stroked line, and stroking them again would widen it.
    RETURN_IF_FAILED(find_pixels_in_small_cell(path, rule, shape));
    if (shape) {
        const ps_holder held(ctx, shape);
        const rip_status status = send_region(ctx, shape, node);
        return status == rip_status::ok ? send_fill(ctx, node) : status;
    }
    // Such a path has to have its region before the devices see it.
    if (path->flags & path_region_first && !path->region)
        if (const rip_status status = path_make_region(ctx, path); status != rip_status::ok)
            return status;
    {
        mark_context_guard guard(ctx->gs);
        if (const rip_status status = send_path(ctx, path, rule, node); status != rip_status::ok)
            return status;
    }
    return stroked ? send_stroke(ctx, node) : send_fill(ctx, node);
}

rip_status dl_player::play_list(const dl_mark* mark) {
    const auto* record = static_cast<const dl_list_mark*>(mark);
    display_list* other = record->list;
    // The placement is copied and then moved, so the record can serve again elsewhere. The copy
    // lives in the other list, and each mark that draws that list writes it anew.
    other->replayed = record->placement;
    other->replayed.ctm.tx += static_cast<float>(dx);
    other->replayed.ctm.ty += static_cast<float>(dy);
    return send_paint_object(ctx, other, &other->recorded, &other->replayed, node);
}

rip_status dl_player::play_blend(const dl_mark* mark) {
    const auto* record = static_cast<const dl_blend*>(mark);
    const auto* copy = reinterpret_cast<const dl_colour*>(record + 1);
    // Devices may look at it after a frame of their own.
    scratch.resize((copy->size + record->data_size + 7) / 8);
    // The colour and the data behind it are copied together, with the size rounded up to whole
    // words: 20 bytes take 3 words of 8. `dl_colour_of` then works on the copy, so the colorants
    // don't depend on a record that may move.
    std::memcpy(scratch.data(), copy, copy->size + record->data_size);
    copy = reinterpret_cast<const dl_colour*>(scratch.data());
    colour_record colour = dl_colour_of(copy);
    blend_params params = record->params;
    params.colour = &colour;
    params.data = reinterpret_cast<const uint8_t*>(copy) + copy->size;
    params.matrix.tx += static_cast<float>(dx);
    params.matrix.ty += static_cast<float>(dy);
    return record->kind == dl_record::blend ? send_blend(ctx, params, node) : send_blend_shaped(ctx, params, node);
}

rip_status dl_player::play_control(const dl_mark* mark) {
    const auto* record = static_cast<const dl_control*>(mark);
    control_request request = record->request;
    if (const auto size = static_cast<size_t>(request.size)) {
        // The request's data follows the record. The devices get a copy, since the record may move
        // while they work.
        scratch.resize((size + 7) / 8);
        std::memcpy(scratch.data(), record + 1, size);
        request.data = scratch.data();
    }
    if (fraction.x != 0 || fraction.y != 0 || list->thins_strokes)
        follow_groups(request.code);
    if (!store.is_page)
        return send_control(ctx, request, node);
    // Masks that are over are dropped, and a limit that ends is lifted, before the devices get the
    // request.
    RETURN_IF_FAILED(follow_masks(*record, request));
    const bool begins_mask = tr_begins_mask(request);
    // This is read before the request is sent, as the record may have moved afterwards.
    const uint32_t group = record->group;
    const rip_status status = send_control(ctx, request, node);
    // The mask has to have begun, because `limit_mask` measures the clip that is then in force.
    if (begins_mask && !failed(status))
        RETURN_IF_FAILED(limit_mask(group));
    return status;
}

// The marks of a soft mask that has just begun are clipped to the squares that need it, if these are much less than its
// area.
rip_status dl_player::limit_mask(uint32_t group) {
    constexpr int64_t least_pixels = 1 << 16; // Finding the squares takes longer than drawing less than this.
    region* const clip = ctx->gs->clip->region;
    const std::optional<page_squares> squares = store.groups.squares_that_need(group);
    // Without known squares, or with a clip of fewer than 65536 pixels, such as 200 by 200, the
    // mask is drawn without a limit. That is no failure.
    if (!squares || !page_region || !clip || clip->empty() || region_pixel_count(*clip) < least_pixels)
        return rip_status::ok;
    const ps_owner needed(ctx, squares->pixels(ctx, store.groups.page, {clip->x0, clip->x1, clip->y0, clip->y1}));
    ps_owner limited(ctx, needed ? region_intersect(ctx, needed, page_region, region_result::owned) : nullptr);
    if (!limited)
        return rip_status::VMerror;
    // The limit has to save at least half. Of a clip of 100000 pixels, 50000 are accepted and
    // 50001 are not.
    if (region_pixel_count(*limited) > region_pixel_count(*clip) / 2)
        return rip_status::ok;
    // The former region waits on the stack until the group ends, so limits can be nested. The clip
    // item is marked as changed because its pixels now have to be found within the smaller region.
    limited_masks.push_back({group, std::exchange(page_region, std::move(limited))});
    changed |= 1U << item_clip;
    return rip_status::ok;
}

// A page can have thousands of soft masks, of which few serve at a time.
rip_status dl_player::follow_masks(const dl_control& record, const control_request& request) {
    // Only the mask limited last can end here, and its group tells whether it does. The marks
    // behind it need their clip in the larger region again.
    if (request.code == control::group_end && !limited_masks.empty() && limited_masks.back().group == record.group) {
        page_region = std::move(limited_masks.back().outside);
        limited_masks.pop_back();
        changed |= 1U << item_clip;
    }
    if (const auto* id = request.as<control::group_end>(); id && *id != no_mask) {
        // A mask drawn again under the same number replaces the older entry, so each number is in
        // the list once.
        std::erase_if(masks, [id](const drawn_mask& m) { return m.id == *id; });
        masks.push_back({*id, record.group});
    } else if (request.code == control::group_begin && masks.size() > most_masks) {
        // Masks that are still needed move to the front, and `over` is the rest. The devices are
        // told of those before they are removed.
        const auto over = std::ranges::partition(
            masks, [&](const drawn_mask& m) { return !store.groups.is_mask_over(m.group, record.group); });
        for (const drawn_mask& m : over)
            RETURN_IF_FAILED(accepted(dev_ask<control::softmask_over>(ctx, m.id, node)));
        masks.erase(over.begin(), over.end());
        // The next search waits until the list has doubled. If 20 masks remain, it starts with
        // more than 40, and with few masks only beyond 8, so that not every group pays for one.
        most_masks = std::max<size_t>(8, 2 * masks.size());
    }
    return rip_status::ok;
}

void dl_player::follow_groups(control request) {
    const gstate* gs = ctx->gs;
    if (request == control::group_begin) {
        // The clip is noted before the group's request is sent, so it is the one that surrounds
        // the group. `apply_clip` narrows by the last one noted.
        group_clips.push_back({ps_share(ctx, gs->clip), gs->clip_rule()});
    } else if (request == control::group_end && !group_clips.empty()) {
        group_clips.pop_back();
    }
}

rip_status dl_view_cell(rip_context* ctx, display_list* cell, float step, region* pixels, dev_node* node,
                        dl_layer_view& view) {
    // This is a single upright cell at the origin. Its region and the record must outlive the
    // player, which only points to them, so they are declared before it.
    dl_tiles one{.a = step, .b = 0, .c = 0, .d = step, .i0 = 0, .i1 = 0, .j0 = 0, .j1 = 0, .area = {}, .cell = nullptr};
    ps_owner<region*> shown;
    RETURN_IF_FAILED(path_to_region(ctx, cell->clip, fill_rule::nonzero, pixels, pixels, shown));
    one.cell = shown;
    dl_player player(ctx, cell, node);
    player.tiles = player.image_tiles = &one;
    player.found_layers = &view;
    // Items with an empty position leave the state as the list finds it, so it has to start out as
    // it was when the cell was recorded.
    dl_set_line_state(ctx->gs, cell->recorded, 0, 0);
    return player.run();
}

} // namespace rip
