// Writing marks into a list.
#include "rip/colour/overprint.h"
#include "rip/displaylist/imageplayer.h"
#include "rip/displaylist/imagerecording.h"
#include "rip/displaylist/store.h"
#include "rip/displaylist/tiles.h"
#include "rip/graphics/bitrows.h"
#include "rip/graphics/halftone.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <cmath>
#include <cstring>
#include <functional>
#include <span>
#include <string_view>
#include <utility>

namespace rip {
namespace {

// The page device adds flags of its own while it paints.
constexpr uint32_t line_flags = paint_overprint | paint_stroke_adjust | paint_ctm_conformal | paint_line_cap |
                                paint_line_join | paint_overprint_mode;
constexpr uint32_t fill_flags = paint_overprint | paint_overprint_mode;

// ----- records

// Returns zeroed bytes.
uint8_t* piece(dl_store& s, size_t size, dl_position& at, rip_status* error) {
    const bool starts_block = s.records.starts_block(size);
    const size_t all = starts_block ? sizeof(dl_items) + size : size;
    uint8_t* bytes = s.records.append(s.ctx, all, at, error);
    if (!bytes)
        return nullptr;
    std::memset(bytes, 0, all);
    if (!starts_block)
        return bytes;
    s.colours.clear(); // Marks that used colours of many earlier blocks would read these again and again.
    auto* items = reinterpret_cast<dl_items*>(bytes);
    items->kind = dl_record::items;
    items->size = sizeof(dl_items);
    std::copy_n(s.items, item_count, items->at);
    at.offset += sizeof(dl_items);
    s.extents.resize(at.block + size_t{1});
    return bytes + sizeof(dl_items);
}

// The page's own list goes to a file when it is long. Three million strokes make half a gigabyte of it, and a few bytes
// can place thousands of pictures that each have a gigabyte of samples.
constexpr uint64_t per_page_byte = 2 * platform::work_budget::per_byte;

// The record's fixed part, with `more` bytes behind it. Null: *error tells why.
template<class Record>
Record* put(dl_store& s, dl_record kind, size_t more, rip_status* error, dl_position* where = nullptr) {
    dl_position at;
    const size_t size = (sizeof(Record) + more + 7) & ~size_t{7};
    // What patterns, forms and soft masks hold may stand in others, and so on. Patterns within patterns grow the
    // fastest, and each thread keeps their cells for itself, so these end at some 300 MB. A map with thousands of
    // hatched areas has a quarter of that.
    using platform::work_budget;
    const bool has_cells = s.budget.whole == &s.ctx->lists->with_cells;
    *error = s.is_page ? rip_spend(s.ctx, size * per_page_byte)
                       : rip_spend_on_kept(s.ctx, size * work_budget::per_kept_byte * (has_cells ? 8 : 1));
    if (failed(*error))
        return nullptr;
    uint8_t* bytes = piece(s, size, at, error);
    if (!bytes)
        return nullptr;
    s.written_bytes += size;
    auto* record = reinterpret_cast<Record*>(bytes);
    record->kind = kind;
    record->size = static_cast<uint32_t>(size);
    if (where)
        *where = at;
    return record;
}

int32_t whole(float v) {
    constexpr float limit = 1e9F;
    return static_cast<int32_t>(v > -limit ? std::min(v, limit) : -limit); // also of what isn't a number
}
// Rounding and the rules for thin shapes can add a pixel on each side.
pixel_box pixels_of(const device_box& box, float margin_x = 0, float margin_y = 0) {
    return {whole(std::floor(box.x0 - margin_x)) - 2, whole(std::ceil(box.x1 + margin_x)) + 2,
            whole(std::floor(box.y0 - margin_y)) - 2, whole(std::ceil(box.y1 + margin_y)) + 2};
}

void reaches(dl_store& s, dl_mark* mark, const pixel_box& r, bool always = false) {
    mark->y0 = r.y0;
    mark->y1 = r.y1;
    dl_store::extent& e = s.extents.back();
    e.y0 = std::min(e.y0, r.y0);
    e.y1 = std::max(e.y1, r.y1);
    e.always |= always;
    ++s.marks;
    if (mark->kind != dl_record::control && mark->kind != dl_record::marker)
        s.groups.add_mark(r);
}

// What is transparent or blended inside a pattern's cells is so where they are painted. Returns those of the flags that
// the cells have.
uint32_t flags_of_cells(const colour_record& c, uint32_t flags) {
    const display_list* cell = c.is_pattern() && c.pattern && c.pattern->tiling ? c.pattern->tiling->cell : nullptr;
    return cell ? cell->flags & flags : 0;
}

// Marks and clips show in each pixel that they touch, and share pixels though they may lie side by side.
bool share_pixels(float a0, float a1, float b0, float b1) {
    if (a0 >= b0 && a0 + 1 <= b1) // So it is for most marks and their clip.
        return true;
    constexpr float rounding_error = 0.001F;
    const auto first = [](float v) { return std::floor(v + rounding_error); };
    const auto end = [first](float v0, float v1) { return std::max(std::ceil(v1 - rounding_error), first(v0) + 1); };
    return first(a0) < end(b0, b1) && first(b0) < end(a0, a1);
}

bool share_pixels(const device_box& a, const device_box& b) {
    return a.x0 <= a.x1 && b.x0 <= b.x1 && share_pixels(a.x0, a.x1, b.x0, b.x1) && share_pixels(a.y0, a.y1, b.y0, b.y1);
}

// True if an overprinting mark would keep inks that aren't of its group's backdrop, unless the page is composited.
// Where groups blend in other colours than the output's inks, all of the page would go through those for it.
bool overprints_too_much(const rip_context* ctx, const display_list& list, const device_box& mark, uint32_t shown) {
    const dl_store& s = *list.store;
    return !s.covered.empty() && (ctx->gs->overprint() || shown & dl_has_overprint) &&
           ctx->gs->process_models & model_cmyk && !s.open_spaces.in_foreign_space() &&
           share_pixels(mark, s.covered.back()) && (!s.is_page || share_pixels(mark, list.box));
}

// Returns the number by which page_blending knows the current colour.
uint64_t colour_number(const dl_store& s) {
    const dl_position at = s.items[item_colour];
    return s.ctx->gs->colour.is_pattern() || !at ? page_blending::many_colours
                                                 : (uint64_t{at.block} + 1) << 32 | at.offset;
}

// A mark has been recorded. If it lies within the clip, the list's box grows, and the list gets the flags `shown`.
void grow_box(rip_context* ctx, display_list* list, device_box box, float margin_x, float margin_y, uint32_t shown,
              uint64_t colour = page_blending::many_colours) {
    if (list->marks_inside_clip) {
        const region* all = list->clip->region;
        list->marks_inside_clip = all && all->single_rect && box.x0 - margin_x >= static_cast<float>(all->x0) &&
                                  box.x1 + margin_x <= static_cast<float>(all->x1) &&
                                  box.y0 - margin_y >= static_cast<float>(all->y0) &&
                                  box.y1 + margin_y <= static_cast<float>(all->y1);
    }
    rip_path* clip = ctx->gs->clip;
    if (clip->region && clip->region->empty()) // Its box is the point 0, 0, far from all that shows.
        return;
    if (list->store->open_spaces.draws_mask()) // Only what is seen through the mask appears.
        return;
    path_stroke_outline(ctx, clip);
    box = {box.x0 - margin_x, box.x1 + margin_x, box.y0 - margin_y, box.y1 + margin_y};
    const device_box& within = clip->box;
    const bool is_seen = share_pixels(box, within);
    dl_store& s = *list->store;
    const bool is_composited = s.open_spaces.composites_marks();
    bool is_blended = is_seen && (shown & dl_has_transparency || overprints_too_much(ctx, *list, box, shown) ||
                                  s.open_spaces.blends_marks());
    if (is_seen)
        list->flags |= shown | (is_composited || is_blended ? dl_has_transparency : 0U);
    box = {std::max(box.x0, within.x0), std::min(box.x1, within.x1), std::max(box.y0, within.y0),
           std::min(box.y1, within.y1)};
    if (s.is_page && is_seen && s.open_spaces.composites_page())
        is_blended |= shown & dl_has_overprint ||
                      !s.blending.covers(ctx->gs->page_device->device_box, box, colour, ctx->gs->overprint());
    if (const pixel_box r = pixels_of(box); is_blended)
        s.blending.add(r.y0, r.y1);
    if (box.x0 > box.x1 || box.y0 > box.y1)
        return;
    device_box& all = list->box;
    all = {std::min(all.x0, box.x0), std::max(all.x1, box.x1), std::min(all.y0, box.y0), std::max(all.y1, box.y1)};
}

// ----- items

rip_status use_item(dl_store& s, dl_item item, dl_position at) {
    rip_status error = rip_status::ok;
    auto* record = put<dl_use_item>(s, dl_record::use_item, 0, &error);
    if (!record)
        return error;
    record->code = item;
    record->at = at;
    s.items[item] = at;
    return rip_status::ok;
}

// Where user space lies makes no difference to a stroke, only how its axes run.
bool have_same_axes(const rip_matrix& a, const rip_matrix& b) {
    return a.a == b.a && a.b == b.b && a.c == b.c && a.d == b.d;
}

// Text without strokes, and fills, depend on a part only.
bool line_differs(const line_state& a, const line_state& b, bool stroked) {
    const uint32_t flags = stroked ? line_flags : fill_flags;
    if ((a.paint_flags ^ b.paint_flags) & flags || a.flatness != b.flatness || a.smoothness != b.smoothness ||
        a.merge_lanes != b.merge_lanes)
        return true;
    return stroked && (a.miter_limit != b.miter_limit || a.half_line_width != b.half_line_width ||
                       a.dash_serial != b.dash_serial || !have_same_axes(a.ctm, b.ctm));
}

// Whoever draws a form has its state in force. But a pattern may be painted between dashed lines, and no state tells
// that those of its cells aren't: their first stroke does.
rip_status need_line(dl_store& s, const display_list& list, bool stroked) {
    const gstate* gs = s.ctx->gs;
    const bool is_known = s.items[item_line] || !(s.is_page || (stroked && list.is_pattern_cell));
    if (is_known && !line_differs(*gs, s.line, stroked))
        return rip_status::ok;
    const dash_record* dash = gs->dash;
    const size_t dashes = dash ? static_cast<size_t>(dash->count) * sizeof(float) : 0;
    rip_status error = rip_status::ok;
    dl_position at;
    auto* record = put<dl_line>(s, dl_record::item, dashes, &error, &at);
    if (!record)
        return error;
    record->code = item_line;
    record->state = *gs;
    record->state.paint_flags &= line_flags;
    record->state.scaled_font = nullptr;
    if (dash) {
        record->dash_offset = dash->offset;
        record->dash_count = dash->count;
        std::memcpy(record + 1, dash->lengths, dashes);
    }
    s.line = *gs;
    s.items[item_line] = at;
    return rip_status::ok;
}

template<class Object> rip_status put_object(dl_store& s, dl_item item, Object* object) {
    rip_status error = rip_status::ok;
    dl_position at;
    auto* record = put<dl_object<Object>>(s, dl_record::item, 0, &error, &at);
    if (!record)
        return error;
    record->code = item;
    record->object = object;
    s.items[item] = at;
    return rip_status::ok;
}

rip_status need_screens(dl_store& s) {
    const gstate* gs = s.ctx->gs;
    if (halftone_set* const halftone = gs->halftone; halftone != s.halftone) {
        if (halftone)
            s.keep(halftone);
        s.halftone = halftone;

        if (const rip_status status = put_object(s, item_halftone, halftone); status != rip_status::ok)
            return status;
    }
    if (gs->transfer_samples != s.transfer) {
        if (gs->transfer_samples)
            s.keep(gs->transfer_samples);
        s.transfer = gs->transfer_samples;

        return put_object(s, item_transfer, gs->transfer_samples);
    }
    return rip_status::ok;
}

// The clip as it is now, not the steps that led to it.
rip_status need_clip(dl_store& s) {
    const gstate* gs = s.ctx->gs;
    const uint32_t evenodd = gs->state_flags & state_clip_evenodd;
    const auto is_now = [&](const dl_store::known_clip& k) { return k.clip == gs->clip && k.evenodd == evenodd; };
    if (is_now(s.clips[s.clip_now]))
        return rip_status::ok;
    for (uint32_t i = 0; i < std::size(s.clips); ++i)
        if (is_now(s.clips[i])) {
            s.clip_now = i;
            return use_item(s, item_clip, s.clips[i].at);
        }
    rip_path* clip = gs->clip;
    const bool is_region = clip->empty();
    region* const none = is_region && !clip->region ? region_empty(s.ctx) : nullptr;
    const region* const shape = clip->region ? clip->region : none;
    if (is_region && !shape)
        return rip_status::VMerror;
    rip_status error = rip_status::ok;
    dl_position at;
    const path_layout layout = is_region ? path_layout{} : layout_of(clip);
    auto* record = put<dl_clip>(s, dl_record::item, is_region ? region_bytes(shape) : layout.bytes, &error, &at);
    if (record) {
        record->code = item_clip;
        record->bits = static_cast<uint16_t>(evenodd ? fill_rule::evenodd : fill_rule::nonzero);
        record->is_region = is_region;
        auto* bytes = reinterpret_cast<uint8_t*>(record + 1);
        if (is_region)
            put_region(bytes, shape);
        else
            put_path(bytes, clip, layout);
    }
    ps_unref(s.ctx, none);
    if (!record)
        return error;
    s.items[item_clip] = at;
    s.clip_now = s.next_clip;
    // The list's own clip has no record, and stays known. If it were recorded, a small turned cell on the edge of a
    // band would be clipped to its outline twice, the second time by the rule for thin shapes.
    const bool has_own_clip = s.clips[0].clip && !s.clips[0].at;
    s.next_clip = s.clip_now + 1 < std::size(s.clips) ? s.clip_now + 1 : has_own_clip;
    dl_store::known_clip& known = s.clips[s.clip_now];
    known = {ps_share(s.ctx, clip), evenodd, at};
    return rip_status::ok;
}

rip_status need_transparency(dl_store& s) {
    const tr_params* const params = s.is_page ? s.groups.missing_params() : nullptr;
    if (!params)
        return rip_status::ok;
    rip_status error = rip_status::ok;
    dl_position at;
    auto* record = put<dl_transparency>(s, dl_record::item, 0, &error, &at);
    if (!record)
        return error;
    record->code = item_transparency;
    record->params = *params;
    s.items[item_transparency] = at;
    s.groups.put_params();
    return rip_status::ok;
}

// ----- colours

// Devices behind the list work on device colours. Only those for DeviceN, and for simulated spot colours, look at the
// space, and `restore` would empty an array of the program's.
rip_status kept_space(dl_store& s, colour_record& c) {
    const ps_value space = c.space;
    if (!space.is_object())
        return rip_status::ok;
    if (!(c.flags & (cspace_devicen | colour_has_spots))) {
        c.space = ps_null;
        return rip_status::ok;
    }
    if (!(s.copied_space == space)) {
        const ps_value copy = ps_object_copy_deep(s.ctx, space);
        if (copy.is_error())
            return copy.status();
        s.copied_space = ps_share(s.ctx, space);
        s.space_copy = {s.ctx, copy};
    }
    s.keep(s.space_copy);
    c.space = s.space_copy;
    return rip_status::ok;
}

size_t devicen_bytes(const colour_record& c) {
    return c.flags & cspace_devicen && c.dn_names ? c.dn_count * devicen_colorant_bytes : 0;
}
size_t behind_colour(const colour_record& c) { return devicen_bytes(c) + (c.is_pattern() ? sizeof(rip_matrix) : 0); }

// A shading is drawn when the list is played, and `restore` would empty its tint transform or CIE-based space before
// that.
void keep_special_space(rip_context* ctx, shading_record& shading) {
    for (colour_record* c : {&shading.colour, &shading.start_colour, &shading.base_colour}) {
        if (!(c->flags & (cspace_separation | cspace_devicen | cspace_cie)) || ps_is_global(c->space))
            continue;
        if (const ps_value copy = ps_object_copy_deep(ctx, c->space); !copy.is_error())
            ps_unref(ctx, std::exchange(c->space, copy));
    }
}

// A copy that may lie in the list: `c` without what is the program's, and the DeviceN block behind it.
void put_colour(dl_store& s, dl_colour* record, const colour_record& c, const colour_record& original) {
    record->colour = c;
    const size_t size = devicen_bytes(original);
    if (original.is_pattern())
        std::memcpy(reinterpret_cast<uint8_t*>(record + 1) + size, &s.ctx->graphics->pattern_base, sizeof(rip_matrix));
    if (size) {
        colour_place_devicen(record->colour, record + 1);
        colour_copy_devicen(record->colour, original);
        for (const ps_value name : std::span(original.dn_names, original.dn_count))
            s.keep(name);
    }
    record->colour.dn_names = nullptr;
    record->colour.dn_tints = nullptr;
    record->colour.dn_levels = record->colour.dn_levels_out = nullptr;
    s.keep(c.colorant);
    if (c.pattern) {
        s.keep(c.pattern);
        if (c.pattern->shading)
            keep_special_space(s.ctx, *c.pattern->shading);
        if (c.pattern->dictionary)
            s.keep(c.pattern->dictionary);
    }
}

dl_colour_item* put_plain_colour(dl_store& s, const colour_record& c, dl_position& at, rip_status* error) {
    const auto words = std::bit_cast<colour_words>(c);
    uint32_t used = 0;
    for (size_t i = 0; i < words.size(); ++i)
        used |= uint32_t{words[i] != 0} << i;
    auto* item = put<dl_colour_item>(s, dl_record::item, std::popcount(used) * sizeof(uint64_t), error, &at);
    if (!item)
        return nullptr;
    static_assert(std::tuple_size_v<colour_words> <= 16);
    assert(used); // Without bits it would be read as a dl_colour.
    item->bits = static_cast<uint16_t>(used);
    std::ranges::copy_if(words, reinterpret_cast<uint64_t*>(item + 1), [](uint64_t word) { return word != 0; });
    s.keep(c.colorant);
    return item;
}

rip_status put_params(dl_store& s) {
    param_cache* params = s.ctx->gs->params;
    if (!params || (!s.kept_params.empty() && s.kept_params.back() == params))
        return rip_status::ok;
    ++params->refs;
    s.kept_params.push_back(params);
    return put_object(s, item_params, params);
}

rip_status need_params(dl_store& s) {
    const gstate* gs = s.ctx->gs;
    // Colours that are converted behind the list go through the sampled transfer functions there.
    const bool usual = gs->state_flags & state_default_transfer && s.kept_params.empty();
    return usual ? rip_status::ok : put_params(s);
}

rip_status need_colour(dl_store& s) {
    rip_context* ctx = s.ctx;
    const gstate* gs = ctx->gs;
    // Cells and forms without a colour of their own take the one that they are painted with, and its intent.
    const bool holds = !s.items[item_colour] || s.colour_intent == gs->rendering_intent;
    if (!s.colour_due && holds)
        return rip_status::ok;
    if (const rip_status status = need_params(s); status != rip_status::ok)
        return status;
    colour_record c = gs->colour;
    if (const rip_status status = kept_space(s, c); status != rip_status::ok)
        return status;
    if (ctx->params.simulate_overprint)
        c.flags |= sep_current_overprint_mask(ctx, gs->colour, true);
    s.colour_due = false;
    s.colour_intent = gs->rendering_intent;
    if (!s.first_intent)
        s.first_intent = s.colour_intent;
    s.has_many_intents |= !(s.first_intent == s.colour_intent);
    const bool repeatable = !(c.flags & (cspace_devicen | cspace_pattern));
    size_t hash = 0;
    if (repeatable) {
        c.dn_names = nullptr;
        c.dn_tints = nullptr;
        c.dn_levels = c.dn_levels_out = nullptr;
        hash = std::hash<std::string_view>()({reinterpret_cast<const char*>(&c), sizeof c});
        if (const auto known = s.colours.find(hash); known != s.colours.end())
            if (const dl_store::known_colour& k = known->second;
                k.intent == gs->rendering_intent && std::memcmp(&k.colour, &c, sizeof c) == 0)
                return k.at == s.items[item_colour] ? rip_status::ok : use_item(s, item_colour, k.at);
    }
    rip_status error = rip_status::ok;
    dl_position at;
    dl_colour_item* item = nullptr;
    if (repeatable) {
        item = put_plain_colour(s, c, at, &error);
    } else if (auto* record = put<dl_colour>(s, dl_record::item, behind_colour(gs->colour), &error, &at)) {
        put_colour(s, record, c, gs->colour);
        item = record;
    }
    if (!item)
        return error;
    if (repeatable)
        s.colours[hash] = {gs->rendering_intent, c, at};
    item->code = item_colour;
    item->intent = gs->rendering_intent;
    s.items[item_colour] = at;
    return rip_status::ok;
}

rip_status need_state(dl_store& s, display_list* list, bool stroked, bool shows_colour = true) {
    rip_status status = need_line(s, *list, stroked);
    if (status == rip_status::ok)
        status = need_screens(s);
    if (status == rip_status::ok)
        status = need_clip(s);
    if (status == rip_status::ok)
        status = need_transparency(s);
    if (shows_colour)
        list->flags |= flags_of_cells(s.ctx->gs->colour, dl_has_blending);
    return status == rip_status::ok ? need_colour(s) : status;
}

} // namespace

// ----- fills and strokes

void dl_set_path(display_list* list, rip_path* path, fill_rule rule) {
    dl_store& s = *list->store;
    s.path = ps_share(s.ctx, path);
    s.shape = {};
    s.rule = rule;
}

rip_status dl_set_region(display_list* list, region* shape) {
    dl_store& s = *list->store;
    region* kept = region_share(s.ctx, shape);
    if (!kept)
        return rip_status::VMerror;
    s.shape = {s.ctx, kept};
    s.path = {};
    return rip_status::ok;
}

// A small mark that is painted with a pattern gets the pixels of all its cells, however many there are. Of these, only
// the part that lies near the clip is kept.
static rip_status keep_near_clip(rip_context* ctx, ps_owner<region*>& shape) {
    constexpr int32_t many_edges = 1000;
    if (shape->x_count < many_edges)
        return rip_status::ok;
    path_stroke_outline(ctx, ctx->gs->clip);
    const pixel_box near = pixels_of(ctx->gs->clip->box);
    const ps_owner within(ctx, region_new_rect(ctx, near.x0, near.y0, near.x1, near.y1));
    if (!within)
        return rip_status::VMerror;
    const fill_rule rule = shape->rule;
    ps_owner kept(ctx, region_intersect(ctx, shape, within, region_result::owned));
    if (!kept)
        return rip_status::VMerror;
    if (!kept->empty())
        kept->rule = rule;
    shape = std::move(kept);
    return rip_status::ok;
}

rip_status dl_record_paint(rip_context* ctx, display_list* list, dl_paint paint) {
    dl_store& s = *list->store;
    const gstate* gs = ctx->gs;
    rip_path* path = s.path;
    region* shape = s.shape;
    if (path && path->empty()) {
        shape = path->region;
        path = nullptr;
    }
    const bool stroked = paint == paint_stroke, erases = gs->erasing();
    ps_owner<region*> near;
    if (!path && shape && !erases) {
        near = ps_share(ctx, shape);
        RETURN_IF_FAILED(keep_near_clip(ctx, near));
        shape = near;
    }
    if (!path && (!shape || shape->empty()))
        return rip_status::ok;
    if (const rip_status status = need_state(s, list, stroked); status != rip_status::ok)
        return status;

    const float margin_x = stroked ? gs->stroke_margin_x : 0, margin_y = stroked ? gs->stroke_margin_y : 0;
    rip_status error = rip_status::ok;
    dl_mark* mark;
    device_box box;
    if (path) {
        path_stroke_outline(ctx, path);
        box = path->box;
        if (path == s.written_path) {
            auto* record = put<dl_same_path>(s, dl_record::same_path, 0, &error);
            if (record)
                record->at = s.written_path_at;
            mark = record;
        } else {
            dl_position at;
            const path_layout layout = layout_of(path);
            mark = put<dl_mark>(s, dl_record::path, layout.bytes, &error, &at);
            if (mark) {
                put_path(reinterpret_cast<uint8_t*>(mark + 1), path, layout);
                for (uint32_t i = 0; i < path->glyph_count; ++i) {
                    s.keep(path->glyphs[i].sized_font);
                    s.keep(path->glyphs[i].font);
                }
                s.written_path = ps_share(ctx, path);
                s.written_path_at = at;
            }
        }
    } else {
        box = box_of(shape);
        mark = put<dl_mark>(s, dl_record::region, region_bytes(shape), &error);
        if (mark)
            put_region(reinterpret_cast<uint8_t*>(mark + 1), shape);
    }
    if (!mark)
        return error;
    mark->code = paint;
    mark->bits = static_cast<uint16_t>(path ? s.rule : shape->rule);
    reaches(s, mark, erases ? dl_all_pixels : pixels_of(box, margin_x, margin_y));
    list->flags |= stroked ? dl_has_stroke : dl_has_fill;
    if (erases)
        dl_box_reset(list);
    else
        grow_box(ctx, list, box, margin_x, margin_y, flags_of_cells(gs->colour, dl_has_transparency), colour_number(s));
    return rip_status::ok;
}

rip_status dl_record_glyphs(rip_context* ctx, display_list* list, glyph_run run) {
    dl_store& s = *list->store;
    if (run.empty())
        return rip_status::ok;
    const region* bounds = glyphs_bbox_region(ctx, run);
    if (!bounds)
        return rip_status::VMerror;
    if (bounds->empty())
        return rip_status::ok;
    const device_box box = box_of(bounds);
    if (const rip_status status = need_state(s, list, false); status != rip_status::ok)
        return status;
    rip_status error = rip_status::ok;
    auto* mark = put<dl_mark>(s, dl_record::glyphs, run.size_bytes(), &error);
    if (!mark)
        return error;
    std::memcpy(mark + 1, run.data(), run.size_bytes());
    reaches(s, mark, {bounds->x0, bounds->x1, bounds->y0, bounds->y1});
    for (const placed_glyph& g : run)
        if (g.glyph)
            g.glyph->pinned = true;
    list->flags |= dl_has_glyphs;
    grow_box(ctx, list, box, 0, 0, flags_of_cells(ctx->gs->colour, dl_has_transparency), colour_number(s));
    return rip_status::ok;
}

// ----- blends, other lists, controls

rip_status dl_record_blend(rip_context* ctx, display_list* list, const blend_params& params, bool shaped) {
    dl_store& s = *list->store;
    s.colour_due |= !s.items[item_colour];
    if (rip_status status = need_params(s); status != rip_status::ok)
        return status;
    if (rip_status status = need_state(s, list, true); status != rip_status::ok)
        return status;
    colour_record c = *params.colour;
    if (rip_status status = kept_space(s, c); status != rip_status::ok)
        return status;
    const auto n = static_cast<size_t>(colour_ncomps(c));
    const size_t data = params.kind == 8
                            ? static_cast<size_t>(std::max(params.steps, 0)) * n * static_cast<size_t>(params.bits) / 8
                            : n * 2 * sizeof(float);
    const size_t colour = (sizeof(dl_colour) + behind_colour(*params.colour) + 7) & ~size_t{7};
    rip_status error = rip_status::ok;
    auto* mark = put<dl_blend>(s, shaped ? dl_record::blend_shaped : dl_record::blend, colour + data, &error);
    if (!mark)
        return error;
    mark->params = params;
    mark->params.data = nullptr;
    mark->params.colour = nullptr;
    mark->data_size = data;
    auto* copy = reinterpret_cast<dl_colour*>(mark + 1);
    copy->size = static_cast<uint32_t>(colour);
    put_colour(s, copy, c, *params.colour);
    std::memcpy(reinterpret_cast<uint8_t*>(copy) + colour, params.data, data);
    rip_path* clip = ctx->gs->clip;
    path_stroke_outline(ctx, clip);
    reaches(s, mark, pixels_of(clip->box));
    grow_box(ctx, list, clip->box, 0, 0, 0);
    return rip_status::ok;
}

rip_status dl_record_list(rip_context* ctx, display_list* list, display_list* other, const line_state& placement) {
    dl_store& s = *list->store;
    if (const rip_status status = need_state(s, list, true); status != rip_status::ok)
        return status;
    rip_status error = rip_status::ok;
    auto* mark = put<dl_list_mark>(s, dl_record::list, 0, &error);
    if (!mark)
        return error;
    mark->list = other;
    s.keep(other);
    mark->placement = placement;
    mark->placement.scaled_font = nullptr;
    const float dx = placement.ctm.tx - other->recorded.ctm.tx, dy = placement.ctm.ty - other->recorded.ctm.ty;
    device_box box = other->box;
    box = {box.x0 + dx, box.x1 + dx, box.y0 + dy, box.y1 + dy};
    const bool always = other->flags & dl_has_controls;
    reaches(s, mark, always ? dl_all_pixels : pixels_of(box), always);
    if (box.x0 <= box.x1)
        grow_box(ctx, list, box, 0, 0, other->flags & (dl_has_transparency | dl_has_overprint));
    list->flags |= other->flags & (dl_has_glyphs | dl_has_stroke | dl_has_fill | dl_has_image | dl_has_controls |
                                   dl_has_overprint | dl_has_blending | dl_has_stencil);
    s.rows_across += other->store->rows_across;
    return rip_status::ok;
}

rip_status dl_record_cells(rip_context* ctx, display_list* list, pattern_record* pattern, bool is_stroke,
                           device_point moved, double marks) {
    dl_store& s = *list->store;
    RETURN_IF_FAILED(need_state(s, list, true));
    rip_status error = rip_status::ok;
    auto* mark = put<dl_cells_mark>(s, dl_record::cells, 0, &error);
    if (!mark)
        return error;
    mark->pattern = pattern;
    mark->is_stroke = is_stroke;
    mark->moved = moved;
    s.marks_of_patterns += marks;
    s.keep(pattern);
    if (pattern->dictionary)
        s.keep(pattern->dictionary);
    rip_path* const clip = ctx->gs->clip;
    path_stroke_outline(ctx, clip);
    const uint32_t flags = pattern->tiling->cell->flags;
    reaches(s, mark, pixels_of(clip->box));
    list->flags |= dl_has_patterns | dl_has_controls | (flags & ~uint32_t{dl_has_transparency | dl_has_overprint});
    grow_box(ctx, list, clip->box, 0, 0, flags & (dl_has_transparency | dl_has_overprint));
    list->marks_inside_clip = false; // The cells end where the clip does.
    return rip_status::ok;
}

void dl_follow_groups(rip_context* ctx, display_list* list, const control_request& request) {
    constexpr device_box nothing{1, 0, 1, 0}, everything{-1e6F, 1e6F, -1e6F, 1e6F};
    dl_store& s = *list->store;
    s.open_spaces.follow(ctx, request);
    if (request.code == control::group_end && !s.covered.empty())
        s.covered.pop_back();
    const auto* begun = request.as<control::group_begin>();
    if (!begun)
        return;
    s.covered.push_back(s.covered.empty() ? nothing : s.covered.back());
    if (!tr_begins_apart(request))
        return;
    // The marks of a knockout group don't mix, and nobody knows what lies beneath a form.
    if (begun->flags & tr_group_knockout || !s.is_page)
        s.covered.back() = everything;
    else if (!(begun->flags & tr_group_of_page))
        s.covered.back() = list->box;
}

rip_status dl_record_control(rip_context*, display_list* list, const control_request& request) {
    dl_store& s = *list->store;
    if (const rip_status status = need_state(s, list, true, false); status != rip_status::ok)
        return status;
    rip_status error = rip_status::ok;
    auto* mark = put<dl_control>(s, dl_record::control, static_cast<size_t>(request.size), &error);
    if (!mark)
        return error;
    mark->request = request;
    mark->group = s.groups.number_of(request);
    if (request.size)
        std::memcpy(mark + 1, request.data, static_cast<size_t>(request.size));
    if (s.is_page)
        s.groups.page = s.ctx->gs->page_device->device_box;
    s.groups.follow(request);
    reaches(s, mark, dl_all_pixels, true);
    list->flags |= dl_has_controls;
    // Each thread keeps the squares of a soft mask outside the list, up to some 300 MB.
    constexpr uint64_t per_mask = sizeof(page_squares) * 8 * platform::work_budget::per_kept_byte;
    if (request.code == control::group_end && s.groups.squares_that_need(mark->group))
        return rip_spend_on_kept(s.ctx, per_mask);
    return rip_status::ok;
}

rip_status dl_record_marker(rip_context*, display_list* list, int64_t value) {
    rip_status error = rip_status::ok;
    auto* mark = put<dl_marker>(*list->store, dl_record::marker, 0, &error);
    if (!mark)
        return error;
    mark->value = value;
    reaches(*list->store, mark, dl_all_pixels, true);
    return rip_status::ok;
}

// ----- images

void row_groups::start(size_t bytes, int32_t count, bool tiled) {
    row_bytes = bytes;
    rows = count;
    constexpr size_t group_size = size_t{64} << 10;
    group_rows = bytes ? static_cast<uint32_t>(std::clamp<size_t>(group_size / bytes, 1, 4096)) : 1;
    group_rows = tiled ? tile_side : std::min(group_rows, static_cast<uint32_t>(std::max(count, 1)));
    if (rows > 0)
        group.resize(group_rows * row_bytes);
}

namespace {

using byte_span = std::span<const uint8_t>;

rip_status put_piece(rip_context* ctx, const display_list& list, dl_stream& stream, row_groups& g, byte_span bytes) {
    // A few bytes can make thousands of patterns, each with a picture of its own.
    RETURN_IF_FAILED(list.is_pattern_cell
                         ? rip_spend_on_kept(ctx, bytes.size() * 2 * platform::work_budget::per_kept_byte)
                         : rip_spend(ctx, bytes.size() * per_page_byte));
    rip_status error = rip_status::ok;
    dl_position at;
    uint8_t* const to = stream.append(ctx, bytes.size(), at, &error);
    if (!to)
        return error;
    std::ranges::copy(bytes, to);
    g.groups.push_back(at);
    return rip_status::ok;
}

// Scans often have no colours but black and white. One bit for each of their samples will do. Each row begins with a
// byte of its own.
bool make_bits(image_recording& r, byte_span samples) {
    const size_t columns = r.tiled ? tile_side : r.samples.row_bytes, row_bytes = (columns + 7) / 8;
    r.bits.resize(samples.size() / columns * row_bytes);
    for (uint8_t* to = r.bits.data(); !samples.empty(); samples = samples.subspan(columns), to += row_bytes)
        if (!bitrow_pack(samples.data(), columns, to))
            return false;
    return true;
}

rip_status put_samples(rip_context* ctx, display_list* list, image_recording& r, byte_span bytes) {
    dl_store& s = *list->store;
    dl_pictures& pictures = *s.pictures;
    row_groups& g = r.samples;
    const bool has_bits = r.sample_bytes == 1 && make_bits(r, bytes);
    if (has_bits)
        bytes = r.bits;
    if (g.groups.empty()) {
        const std::string_view first(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        r.key = {g.row_bytes, g.rows, r.tiled ? r.sample_bytes : 0, std::hash<std::string_view>{}(first)};
        if (const auto twin = pictures.last.find(r.key); twin != pictures.last.end())
            r.twin = twin->second;
    }
    if (g.groups.size() < r.twin.size()) {
        const dl_position at = r.twin[g.groups.size()];
        rip_status error = rip_status::ok;
        const uint8_t* const known = pictures.samples.at(ctx, at, &error);
        if (!known)
            return error;
        if (at.has_bits == has_bits && std::memcmp(known, bytes.data(), bytes.size()) == 0) {
            g.groups.push_back(at);
            return rip_status::ok;
        }
    }
    s.picture_bytes += bytes.size();
    RETURN_IF_FAILED(put_piece(ctx, *list, pictures.samples, g, bytes));
    g.groups.back().has_bits = has_bits;
    return rip_status::ok;
}

// 128 rows of pixels become tiles of 128 columns, each column a run of 128 pixels. Each tile is a piece, so that it can
// be read without its neighbours.
rip_status put_tiles(rip_context* ctx, display_list* list, image_recording& r) {
    const size_t pixel = r.sample_bytes, side = tile_side, width = static_cast<size_t>(r.image.width0);
    std::vector<uint8_t> tile(side * side * pixel);
    for (size_t first = 0; first < width; first += side) {
        const size_t columns = std::min(side, width - first);
        if (columns < side)
            std::ranges::fill(tile, uint8_t{0});
        for (size_t row = 0; row < side; ++row) {
            const uint8_t* from = r.samples.group.data() + row * r.samples.row_bytes + first * pixel;
            uint8_t* to = tile.data() + row * pixel;
            for (size_t column = 0; column < columns; ++column, from += pixel, to += side * pixel)
                std::memcpy(to, from, pixel);
        }
        RETURN_IF_FAILED(put_samples(ctx, list, r, tile));
    }
    return rip_status::ok;
}

// Keeps the rows that wait in a group.
rip_status end_group(rip_context* ctx, display_list* list, image_recording& r, row_groups& g) {
    const uint32_t rows = g.waiting() ? g.waiting() : g.group_rows;
    const byte_span bytes(g.group.data(), rows * g.row_bytes);
    list->store->written_bytes += bytes.size();
    if (&g == &r.mask)
        return put_piece(ctx, *list, list->store->mask_samples, g, bytes);
    return r.tiled ? put_tiles(ctx, list, r) : put_samples(ctx, list, r, bytes);
}

// Takes the next row. Without one, all of its bytes are `blank`.
rip_status put_row(rip_context* ctx, display_list* list, image_recording& r, row_groups& g, const uint8_t* row,
                   uint8_t blank) {
    if (g.written >= g.rows)
        return rip_status::ok;
    uint8_t* const to = g.group.data() + g.waiting() * g.row_bytes;
    if (row)
        std::memcpy(to, row, g.row_bytes);
    else
        std::memset(to, blank, g.row_bytes);
    ++g.written;
    return g.waiting() == 0 || g.written == g.rows ? end_group(ctx, list, r, g) : rip_status::ok;
}

rip_status put_samples_row(rip_context* ctx, display_list* list, image_recording& r, const uint8_t* row) {
    return put_row(ctx, list, r, r.samples, row, 0xFF);
}
rip_status put_mask_row(rip_context* ctx, display_list* list, image_recording& r, const uint8_t* row) {
    return put_row(ctx, list, r, r.mask, row, 0);
}

// True when a large image brought less than a thousandth of its rows. Its size is then damaged, next to nothing of it
// would show, and making up the rest could fill the disk.
bool is_nearly_all_missing(const row_groups& g) {
    constexpr uint64_t large = 16 << 20;
    return int64_t{g.written} * 1000 < g.rows && static_cast<uint64_t>(g.rows) * g.row_bytes > large;
}

// Copies the colour, whose own record doesn't last as long as the image's data.
rip_status keep_colour(dl_store& s, image_recording& r, const colour_record& colour) {
    r.colour_copy = colour;
    RETURN_IF_FAILED(kept_space(s, r.colour_copy));
    if (const size_t size = devicen_bytes(colour)) {
        r.dn_block.resize(size / sizeof r.dn_block[0]);
        colour_place_devicen(r.colour_copy, r.dn_block.data());
        colour_copy_devicen(r.colour_copy, colour);
    }
    s.keep(colour.colorant);
    return rip_status::ok;
}

// Data may end early. Then a plain image ends there, too, and a masked one goes on with a mask that paints nothing.
rip_status put_missing_rows(rip_context* ctx, display_list* list, image_recording& r) {
    while (r.samples.written < r.samples.rows)
        RETURN_IF_FAILED(put_samples_row(ctx, list, r, nullptr));
    while (r.mask.written < r.mask.rows)
        RETURN_IF_FAILED(put_mask_row(ctx, list, r, nullptr));
    return rip_status::ok;
}

// Writes the image itself, when its rows have been written.
rip_status put_image(dl_store& s, const image_recording& r) {
    const colour_record* colour = r.image.colour ? &r.colour_copy : nullptr;
    const auto padded = [](size_t n) { return (n + 7) & ~size_t{7}; };
    const size_t groups = r.samples.groups.size(), mask_groups = r.mask.groups.size();
    const size_t decode = padded(r.decode.size() * sizeof(float)), keys = padded(r.keys.size() * sizeof(uint32_t));
    const size_t colour_size = colour ? padded(sizeof(dl_colour) + behind_colour(*colour)) : 0;
    rip_status error = rip_status::ok;
    auto* mark = put<dl_image>(
        s, dl_record::image,
        (groups + mask_groups) * sizeof(dl_position) + decode + keys + colour_size + r.outline.size(), &error);
    if (!mark)
        return error;
    mark->image = r.image;
    image_record& image = mark->image;
    image.decode = nullptr;
    image.outline = nullptr;
    image.key_low = image.key_range = nullptr;
    image.shading = nullptr;
    image.colour = nullptr;
    image.row_data = image.mask_row_data = nullptr;
    image.skip_data = false;
    mark->group_rows = r.samples.group_rows;
    mark->mask_group_rows = r.mask.group_rows;
    mark->groups = static_cast<uint32_t>(groups);
    mark->mask_groups = static_cast<uint32_t>(mask_groups);
    mark->decode_count = static_cast<uint32_t>(r.decode.size());
    mark->key_count = static_cast<uint32_t>(r.keys.size());
    mark->has_colour = colour != nullptr;
    mark->tiled = r.tiled;
    if (!r.tiled && std::fabs(image.matrix.b) > std::fabs(image.matrix.d))
        s.rows_across += int64_t{r.samples.rows} + r.mask.rows;

    auto* bytes = reinterpret_cast<uint8_t*>(mark + 1);
    const auto copy = [&bytes](const void* from, size_t size, size_t room) {
        if (size)
            std::memcpy(bytes, from, size);
        bytes += room;
    };
    copy(r.samples.groups.data(), groups * sizeof(dl_position), groups * sizeof(dl_position));
    copy(r.mask.groups.data(), mask_groups * sizeof(dl_position), mask_groups * sizeof(dl_position));
    copy(r.decode.data(), r.decode.size() * sizeof(float), decode);
    copy(r.keys.data(), r.keys.size() * sizeof(uint32_t), keys);
    if (colour) {
        auto* record = reinterpret_cast<dl_colour*>(bytes);
        record->size = static_cast<uint32_t>(colour_size);
        put_colour(s, record, *colour, *colour);
        bytes += colour_size;
    }
    copy(r.outline.data(), r.outline.size(), r.outline.size());
    reaches(s, mark, r.reached);
    return rip_status::ok;
}

} // namespace

void dl_note_image(rip_context* ctx, display_list* list, const device_box& box) {
    list->flags |= dl_has_image;
    grow_box(ctx, list, box, 0, 0, 0);
}

rip_status dl_record_image_begin(rip_context* ctx, display_list* list, image_record* image, bool stays) {
    dl_store& s = *list->store;
    if (s.image)
        return rip_status::ok;
    const bool samples = image->kind != image_kind::stencil;
    const int32_t width = image->width0 ? image->width0 : image->width, height = samples ? image->height : 0;
    const int32_t mask_width = image->mask_width0 ? image->mask_width0 : image->mask_width;
    const int32_t mask_height = image->kind == image_kind::image ? 0 : image->mask_height;
    const rip_matrix& m = image->matrix;
    const bool has_outline = image->outline && !image->outline->empty();
    device_box box;
    if (has_outline) {
        path_stroke_outline(ctx, image->outline);
        box = image->outline->box;
    } else {
        float x0 = 0, y0 = 0, x1 = static_cast<float>(samples ? width : mask_width),
              y1 = static_cast<float>(samples ? height : mask_height);
        if (!mtx_transform_rect(m, x0, y0, x1, y1))
            return rip_status::limitcheck;
        box = {x0, x1, y0, y1};
    }
    // An image that the cell doesn't show would keep the others from being drawn as one, and so would its clip.
    if (list->is_pattern_cell && dl_box_misses_clip(ctx, box, 0, 0)) {
        image->skip_data = true;
        return rip_status::handled;
    }
    if (samples)
        if (const rip_status status = put_params(s); status != rip_status::ok)
            return status;
    if (const rip_status status = need_state(s, list, false, !samples); status != rip_status::ok)
        return status;

    auto r = std::make_unique<image_recording>();
    r->image = *image;
    const int64_t pixel = int64_t{image->ncomps} * (image->bits == 16 ? 2 : 1);
    if (pixel < 0 || width < 0 || height < 0 || mask_width < 0 || mask_height < 0 || pixel * width > INT32_MAX)
        return rip_status::rangecheck;
    r->image.width0 = width;
    r->image.mask_width0 = mask_width;
    r->sample_bytes = static_cast<uint32_t>(pixel);
    // Upright cells move by whole pixels, and each of them shows the same samples.
    if (stays || (s.cell_steps && !dl_may_fill_cell(*image, *s.cell_steps)))
        r->finer = fine_samples::reduce(r->image);
    image->takes_shown_rows = r->finer.has_value();
    const size_t row_bytes = samples ? static_cast<size_t>(pixel * r->image.width0) : 0;
    r->tiled = image->kind == image_kind::image && height > 1 && std::fabs(m.b) > std::fabs(m.d) && row_bytes &&
               std::max(r->image.width0, r->image.height) > tile_side;
    r->samples.start(row_bytes, samples ? r->image.height : 0, r->tiled);
    r->mask.start((static_cast<size_t>(mask_width) + 7) / 8, mask_height);

    if (image->colour)
        RETURN_IF_FAILED(keep_colour(s, *r, *image->colour));
    const auto comps = static_cast<size_t>(image->ncomps);
    if (image->decode)
        r->decode.assign(image->decode, image->decode + 2 * (comps + (mask_height ? 1 : 0)));
    assert(!image->key_low || !image->colour_converted); // A key has one number for each component of the source.
    if (image->key_low) {
        r->keys.assign(image->key_low, image->key_low + comps);
        if (image->key_range)
            r->keys.insert(r->keys.end(), image->key_range, image->key_range + comps);
    }
    if (has_outline) {
        const path_layout layout = layout_of(image->outline);
        r->outline.resize((layout.bytes + 7) & ~size_t{7});
        put_path(r->outline.data(), image->outline, layout);
    }
    r->reached = pixels_of(box);
    list->flags |= dl_has_image | (samples ? 0U : dl_has_stencil);
    grow_box(ctx, list, box, 0, 0, samples ? 0 : flags_of_cells(ctx->gs->colour, dl_has_transparency));
    s.image = std::move(r);
    return rip_status::ok;
}

rip_status dl_record_image_data(rip_context* ctx, display_list* list, const image_record* image) {
    dl_store& s = *list->store;
    if (!s.image)
        return rip_status::ok;
    image_recording& r = *s.image;
    const uint8_t* row = image->has_row ? image->row_data : nullptr;
    if (row && r.finer)
        row = r.finer->take(image->row_place(), row);
    if (row)
        RETURN_IF_FAILED(put_samples_row(ctx, list, r, row));
    return image->has_mask_row && image->mask_row_data ? put_mask_row(ctx, list, r, image->mask_row_data)
                                                       : rip_status::ok;
}

rip_status dl_record_image_end(rip_context* ctx, display_list* list) {
    dl_store& s = *list->store;
    const std::unique_ptr<image_recording> r = std::move(s.image);
    if (!r)
        return rip_status::ok;
    const int32_t height_begun = r->samples.rows;
    // Data that ended early: a plain image ends there too, and a masked one goes on with a mask that paints nothing.
    if (r->image.kind == image_kind::image && r->samples.written < r->samples.rows) {
        if (r->samples.written == 0)
            return rip_status::ok;
        r->image.height = r->image.height0 = r->samples.written;
        r->samples.rows = r->samples.written;
        if (r->samples.waiting())
            RETURN_IF_FAILED(end_group(ctx, list, *r, r->samples));
    }
    if (is_nearly_all_missing(r->samples) || is_nearly_all_missing(r->mask))
        return rip_status::ok;
    RETURN_IF_FAILED(put_missing_rows(ctx, list, *r));
    if (r->samples.rows == height_begun && !r->samples.groups.empty())
        s.pictures->last[r->key] = r->samples.groups;
    return put_image(s, *r);
}

} // namespace rip
