// The glyph cache, and text from it.
//
// A display list names the glyphs of its page by address and pins them; a page's end takes the pins away, but for those
// that forms and pattern cells need.
#include "rip/displaylist/list.h"
#include "rip/fonts/cmap.h"
#include "rip/fonts/font.h"
#include "rip/fonts/program.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace rip {

// ----- records and instances

font_record* font_record_new(rip_context* ctx, font_type type) {
    auto* record = vm_new<font_record>(ctx, type_font, 0);
    if (!record)
        return nullptr;
    record->type = type;
    record->unit = 1;
    record->serial = ++ctx->fonts->last_serial;
    return record;
}

bool font_record_release(rip_context* ctx, ps_object* object) {
    auto* record = static_cast<font_record*>(object);
    for (ps_value v : {record->encoding, record->char_strings, record->metrics, record->metrics2, record->cdevproc,
                       record->build_char, record->build_glyph, record->cid_to_gid})
        ps_unref(ctx, v);
    ps_unref(ctx, record->to_unicode);
    program_release(record->program);
    composite_release(ctx, record->composite);
    return true;
}

void composite_release(rip_context* ctx, composite_record* composite) {
    if (composite)
        ps_unref(ctx, composite->descendants);
    delete composite;
}

namespace {

void forget(rip_context* ctx, glyph_entry* entry) {
    ctx->fonts->bytes -= entry->size;
    --ctx->fonts->glyph_count;
    mem_free(ctx, entry);
}

} // namespace

bool font_instance_release(rip_context* ctx, ps_object* object) {
    auto* font = static_cast<font_instance*>(object);
    if (font->glyphs) {
        for (const auto& [number, entry] : *font->glyphs)
            forget(ctx, entry);
        delete font->glyphs;
    }
    ps_unref(ctx, font->record);
    return true;
}

font_instance* font_scaled(rip_context* ctx, font_record* record, const rip_matrix& m) {
    const auto [place, added] =
        ctx->fonts->sizes.try_emplace(font_size_key{record->serial, m.a, m.b, m.c, m.d}, nullptr);
    if (!added)
        return place->second;
    auto* font = vm_new<font_instance>(ctx, type_font_id, 0);
    if (!font) {
        ctx->fonts->sizes.erase(place);
        return nullptr;
    }
    ps_ref(record);
    font->record = record;
    font->matrix = {m.a, m.b, m.c, m.d, 0, 0};
    font->glyphs = new std::unordered_map<uint32_t, glyph_entry*>;
    place->second = font;
    return font;
}

// ----- the cache

namespace {

// Sizes whose glyphs have all gone and that nobody holds go, too.
void drop_glyphs(rip_context* ctx) {
    auto& sizes = ctx->fonts->sizes;
    for (auto at = sizes.begin(); at != sizes.end();) {
        font_instance* font = at->second;
        std::erase_if(*font->glyphs, [&](const auto& item) {
            if (item.second->pinned)
                return false;
            forget(ctx, item.second);
            return true;
        });
        if (font->refs == 1 && font->glyphs->empty()) {
            at = sizes.erase(at);
            ps_unref(ctx, font);
        } else {
            ++at;
        }
    }
}

constexpr size_t most_sizes = 4096;

} // namespace

void font_make_room(rip_context* ctx) {
    if (ctx->fonts->bytes > ctx->fonts->cache_size || ctx->fonts->sizes.size() > most_sizes)
        drop_glyphs(ctx);
}

void font_page_end(rip_context* ctx) {
    for (const auto& [key, font] : ctx->fonts->sizes)
        for (const auto& [number, entry] : *font->glyphs)
            entry->pinned = false;
    dl_mark_glyphs(ctx);
    if (ctx->fonts->bytes > ctx->fonts->cache_size / 2 || ctx->fonts->sizes.size() > most_sizes / 2)
        drop_glyphs(ctx);
}

namespace {

// The region's pixels as a mask with the glyph's box.
glyph_entry* entry_of_region(rip_context* ctx, const region* shape) {
    const bool blank = !shape || shape->empty();
    const int64_t width = blank ? 0 : int64_t{shape->x1} - shape->x0,
                  height = blank ? 0 : int64_t{shape->y1} - shape->y0;
    const int64_t stride = (width + 31) / 32 * 4;
    const bool as_path = width > 32767 || height > 32767 || stride * height > ctx->fonts->largest ||
                         ctx->fonts->bytes > int64_t{ctx->fonts->cache_size} * 4;
    const size_t size = sizeof(glyph_entry) + static_cast<size_t>(as_path ? 0 : stride * height);
    auto* entry = static_cast<glyph_entry*>(mem_calloc(ctx, size));
    if (!entry)
        return nullptr;
    entry->size = static_cast<uint32_t>(size);
    entry->as_path = as_path;
    if (as_path || blank)
        return entry;
    entry->width = static_cast<uint16_t>(width);
    entry->height = static_cast<uint16_t>(height);
    entry->x0 = shape->x0;
    entry->y0 = shape->y0;
    for (int32_t i = 0; i < shape->band_count(); ++i) {
        const std::span<const int32_t> xs = shape->band(i);
        if (xs.empty())
            continue;
        const int32_t last = shape->rows[i + 1].y - 1;
        uint8_t* row = entry->mask() + stride * (shape->y1 - 1 - last);
        auto* words = reinterpret_cast<uint32_t*>(row);
        for (size_t k = 0; k + 1 < xs.size(); k += 2)
            for (int32_t x = xs[k] - shape->x0; x < xs[k + 1] - shape->x0;) {
                const int32_t bit = x & 31, n = std::min(32 - bit, xs[k + 1] - shape->x0 - x);
                words[x >> 5] |= (n == 32 ? ~0U : (1U << n) - 1) << bit;
                x += n;
            }
        for (int32_t y = last - 1; y >= shape->rows[i].y; --y)
            std::memcpy(entry->mask() + stride * (shape->y1 - 1 - y), row, static_cast<size_t>(stride));
    }
    return entry;
}

rip_matrix program_matrix(const font_instance* font, device_point at) {
    const float unit = font->record->unit;
    const rip_matrix& m = font->matrix;
    return {m.a * unit, m.b * unit, m.c * unit, m.d * unit, at.x, at.y};
}

rip_status draw_outline(rip_context* ctx, const font_instance* font, uint32_t glyph, device_point at, rip_path* path,
                        device_point* advance, bool fitted) {
    const rip_matrix m = program_matrix(font, at);
    outline_builder out(ctx, path, m);
    out.for_pixels = fitted;
    device_point width;
    if (font->record->program)
        static_cast<void>(font->record->program->draw(ctx, glyph, out, width));
    if (advance && !mtx_dtransform(m, width.x, width.y, advance->x, advance->y))
        *advance = {};
    return out.out_of_memory() ? rip_status::VMerror : rip_status::ok;
}

} // namespace

const glyph_entry* font_glyph(rip_context* ctx, font_instance* font, uint32_t glyph) {
    if (const auto known = font->glyphs->find(glyph); known != font->glyphs->end())
        return known->second;
    rip_path* path = path_new(ctx, 32);
    if (!path)
        return nullptr;
    const ps_holder held(ctx, path);
    path->flags |= path_glyph_outline;
    device_point advance;
    if (failed(draw_outline(ctx, font, glyph, {}, path, &advance, font->record->paint_type != 2)))
        return nullptr;
    region* shape = nullptr;
    if (!(path->flags & path_box_valid))
        path_stroke_outline(ctx, path);
    // Whatever size a document asks for: no page is so large.
    constexpr float largest = 16384;
    const device_box& box = path->box;
    const bool fits = path->empty() || (box.x1 - box.x0 < largest && box.y1 - box.y0 < largest);
    if (font->record->paint_type != 2 && fits)
        if (const rip_status status = path_to_region(ctx, path, fill_rule::nonzero, nullptr, nullptr, shape);
            failed(status) && status != rip_status::limitcheck)
            return nullptr;
    const ps_holder held_shape(ctx, shape);
    glyph_entry* entry = entry_of_region(ctx, shape);
    if (!entry)
        return nullptr;
    entry->as_path = entry->as_path || (!shape && !path->empty());
    entry->advance_x = advance.x;
    entry->advance_y = advance.y;
    ctx->fonts->bytes += entry->size;
    ++ctx->fonts->glyph_count;
    font->glyphs->emplace(glyph, entry);
    return entry;
}

region* glyph_to_region(rip_context* ctx, const glyph_entry* glyph, int32_t x, int32_t y) {
    if (!glyph->width || !glyph->height)
        return region_empty(ctx);
    region_scratch* scratch = region_scratch_begin(ctx, glyph->height + 1U, 64);
    if (!scratch)
        return nullptr;
    uint32_t count = 0;
    for (int32_t row = 0; row < glyph->height; ++row) { // from the lowest on
        const auto* words =
            reinterpret_cast<const uint32_t*>(glyph->mask() + glyph->stride() * (glyph->height - 1 - row));
        scratch->rows[row] = {y - glyph->height + row, count};
        for (int32_t at = 0; at < glyph->width;) {
            const auto bit = [&](int32_t i) { return words[i >> 5] >> (i & 31) & 1; };
            while (at < glyph->width && !bit(at))
                ++at;
            const int32_t begin = at;
            while (at < glyph->width && bit(at))
                ++at;
            if (begin == at)
                break;
            if (count + 2 > scratch->xs_capacity && !region_scratch_grow_xs(ctx, scratch, count + 64))
                return nullptr;
            scratch->xs[count++] = x + begin;
            scratch->xs[count++] = x + at;
        }
    }
    scratch->rows[glyph->height] = {y, count};
    return region_finish_scratch(ctx, scratch, glyph->height, region_result::owned);
}

region* glyphs_bbox_region(rip_context* ctx, glyph_run run) {
    region_scratch_sets& sets = ctx->graphics->regions;
    int32_t x0 = INT32_MAX, x1 = INT32_MIN, y0 = INT32_MAX, y1 = INT32_MIN;
    for (const placed_glyph& g : run)
        if (g.glyph && g.glyph->width && g.glyph->height) {
            x0 = std::min(x0, g.x);
            x1 = std::max(x1, g.x + g.glyph->width);
            y0 = std::min(y0, g.y - g.glyph->height);
            y1 = std::max(y1, g.y);
        }
    if (x0 >= x1)
        return sets.shared_empty;
    region& r = sets.glyph_rect;
    sets.glyph_rows[0] = {y0, 0};
    sets.glyph_rows[1] = {y1, 2};
    sets.glyph_xs[0] = x0;
    sets.glyph_xs[1] = x1;
    r.storage = region_borrowed;
    r.row_count = r.x_count = 2;
    r.rows = sets.glyph_rows;
    r.xs = sets.glyph_xs;
    region_update_bbox(&r);
    return &r;
}

// ----- text

rip_status text_outline(rip_context* ctx, const shown_glyph& glyph, rip_path* path) {
    return draw_outline(ctx, glyph.font, glyph.glyph, glyph.at, path, nullptr, false);
}

namespace {

// Devices that take no masks are given outlines.
bool takes_masks(const gstate* gs) {
    if (gs->device_flags & dev_glyph_outlines)
        return false;
    for (const dev_node* node = gs->device_chain; node; node = node->next)
        if (node->dev.enabled() && node->dev.glyphs)
            return true;
    return false;
}

rip_status fill_outlines(rip_context* ctx, std::span<const shown_glyph> glyphs) {
    rip_path* path = path_new(ctx, 64);
    if (!path)
        return rip_status::VMerror;
    const ps_holder held(ctx, path);
    path->flags |= path_glyph_outline;
    for (const shown_glyph& g : glyphs)
        if (rip_status status = text_outline(ctx, g, path); failed(status))
            return status;
    if (path->empty())
        return rip_status::ok;
    const font_record* record = glyphs[0].font->record;
    if (record->paint_type != 2)
        return dev_fill_current(ctx, path, fill_rule::nonzero);
    // Stroked glyphs: the width is measured in glyph space.
    gstate* gs = ctx->gs;
    const rip_matrix& m = glyphs[0].font->matrix;
    const float before = gs->half_line_width;
    gs->half_line_width = record->stroke_width / 2 * std::sqrt(std::fabs((m.a * m.d - m.b * m.c) * gs->ctm_inv_det));
    gs_stroke_margin(gs);
    const rip_status status = dev_stroke_current(ctx, path, fill_rule::stroke);
    gs->half_line_width = before;
    gs_stroke_margin(gs);
    return status;
}

int32_t pixel(float v) { return static_cast<int32_t>(std::lround(std::clamp(v, -1e9F, 1e9F))); }

} // namespace

rip_status text_fill(rip_context* ctx, std::span<const shown_glyph> glyphs) {
    if (glyphs.empty())
        return rip_status::ok;
    if (!takes_masks(ctx->gs))
        return fill_outlines(ctx, glyphs);
    std::vector<placed_glyph> run;
    run.reserve(glyphs.size());
    for (const shown_glyph& g : glyphs) {
        const glyph_entry* entry = font_glyph(ctx, g.font, g.glyph);
        if (!entry)
            return rip_status::VMerror;
        if (entry->as_path) {
            if (rip_status status = fill_outlines(ctx, {&g, 1}); failed(status))
                return status;
        } else if (entry->width) {
            run.push_back({pixel(g.at.x) + entry->x0, pixel(g.at.y) + entry->y0 + entry->height,
                           const_cast<glyph_entry*>(entry)});
        }
    }
    return run.empty() ? rip_status::ok : dev_fwd_slot9_current(ctx, run);
}

// ----- the folder's record

static rip_status fonts_create(rip_context* ctx) {
    ctx->fonts = new font_globals;
    return rip_status::ok;
}

static void fonts_destroy(rip_context* ctx) {
    if (!ctx->fonts)
        return;
    for (const auto& [key, font] : std::exchange(ctx->fonts->sizes, {}))
        ps_unref(ctx, font);
    delete std::exchange(ctx->fonts, nullptr);
}

const rip_module fonts_module = {"fonts", fonts_create, nullptr, fonts_destroy};

} // namespace rip
