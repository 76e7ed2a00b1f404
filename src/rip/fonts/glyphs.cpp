// The glyph cache, and text from it.
//
// A display list names the glyphs of its page by address and pins them; a page's end takes the pins away, but for those
// that forms and pattern cells need.
#include "rip/fonts/font.h"
#include "rip/fonts/layout.h"
#include "rip/fonts/program.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/path.h"
#include "rip/graphics/stroke.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"
#include "rip/tables.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>
#include <unordered_set>

namespace rip {

// ----- records and instances

font_record* font_record_new(rip_context* ctx, font_type type) {
    auto* record = vm_new<font_record>(ctx, type_font, 0);
    if (!record)
        return nullptr;
    record->type = type;
    record->unit = record->metrics_unit = 1;
    // Sizes are looked up by this number and not by the record's address, so a new record at a
    // freed address can't find the glyphs of an older font.
    record->serial = ++ctx->fonts->last_serial;
    return record;
}

bool font_record_release(rip_context* ctx, ps_object* object) {
    auto* record = static_cast<font_record*>(object);
    for (ps_value v : {record->encoding, record->char_strings, record->metrics, record->metrics2, record->cdevproc,
                       record->build_char, record->build_glyph, record->char_procs, record->cid_map})
        ps_unref(ctx, v);
    // The sets hold plain pointers, so the record has to leave them before its memory goes.
    // ctx->fonts is null once fonts_destroy has run.
    if (record->char_procs && ctx->fonts)
        ctx->fonts->with_char_procs.erase(record);
    if (record->layouts && ctx->fonts)
        ctx->fonts->with_layouts.erase(record);
    delete record->layouts;
    program_release(record->program);
    composite_release(ctx, record->composite);
    return true;
}

// Null is allowed and does nothing.
void composite_release(rip_context* ctx, composite_record* composite) {
    if (composite)
        ps_unref(ctx, composite->descendants);
    delete composite;
}

namespace {

constexpr int32_t usual_cache_size = 16 << 20;

void count_glyph(rip_context* ctx, const glyph_entry* entry, int sign) {
    font_globals& fonts = *ctx->fonts;
    // `sign` is 1 or -1. The size is widened first, because -1 times an unsigned 100 would wrap to
    // 4294967196. The figure for PostScript below has 32 bits and stops at INT32_MAX.
    fonts.bytes += sign * int64_t{entry->size};
    fonts.glyph_count += sign;
    ctx->system->cur_font_cache = static_cast<int32_t>(std::min<int64_t>(fonts.bytes, INT32_MAX));
}

// The count comes first because it reads the size from the block. Taking the entry out of its
// font's map is left to the caller.
void forget(rip_context* ctx, glyph_entry* entry) {
    count_glyph(ctx, entry, -1);
    mem_free(ctx, entry);
}

} // namespace

bool font_instance_release(rip_context* ctx, ps_object* object) {
    auto* font = static_cast<font_instance*>(object);
    if (font->glyphs) {
        // The map is left with dangling pointers by this loop, and must go right after it.
        for (const auto& [number, entry] : *font->glyphs)
            forget(ctx, entry);
        delete font->glyphs;
    }
    ps_unref(ctx, font->record);
    return true;
}

// Gives the one instance for this font, linear matrix and set of hint parameters. The translation
// isn't part of the key, since glyphs are cached without their place. The pointer is borrowed: the
// table of sizes holds the reference.
font_instance* font_scaled(rip_context* ctx, font_record* record, const rip_matrix& m) {
    const user_params& p = ctx->params;
    // Each parameter has a bit of its own, so changing one leads to another instance and not to
    // pixels made with the old hints. The first and the last alone give 1 + 8 = 9.
    const auto hint_settings = static_cast<uint8_t>(p.cjk_bad_hints | p.disable_counter_hint_generation << 1 |
                                                    p.use_positive_t1_ghost_hints << 2 | p.disable_type42_hints << 3);
    const auto [place, added] =
        ctx->fonts->sizes.try_emplace(font_size_key{record->serial, m.a, m.b, m.c, m.d, hint_settings});
    if (!added)
        return place->second;
    auto* font = vm_new<font_instance>(ctx, type_font_id, 0);
    if (!font) {
        // try_emplace has already made the place. If it stayed, the next call would find it and
        // return its null pointer as a known size.
        ctx->fonts->sizes.erase(place);
        return nullptr;
    }
    // The instance keeps its record alive; font_instance_release gives this reference back.
    ps_ref(record);
    font->record = record;
    font->matrix = {m.a, m.b, m.c, m.d, 0, 0};
    font->glyphs = new std::unordered_map<uint32_t, glyph_entry*>;
    place->second = {ctx, font};
    return font;
}

// ----- the cache

namespace {

// Sizes whose glyphs have all gone and that nobody holds go, too.
template<class Chosen> void drop_glyphs(rip_context* ctx, const Chosen& chosen) {
    auto& sizes = ctx->fonts->sizes;
    for (auto at = sizes.begin(); at != sizes.end();) {
        font_instance* font = at->second;
        if (!chosen(font->record)) {
            ++at;
            continue;
        }
        // Display lists name pinned glyphs by address, so those have to stay where they are.
        std::erase_if(*font->glyphs, [&](const auto& item) {
            if (item.second->pinned)
                return false;
            forget(ctx, item.second);
            return true;
        });
        // The one reference left is the table's own. Erasing the size releases the instance and,
        // through it, a reference to the record.
        if (font->refs == 1 && font->glyphs->empty())
            at = sizes.erase(at);
        else
            ++at;
    }
}

void drop_glyphs(rip_context* ctx) {
    drop_glyphs(ctx, [](const font_record*) { return true; });
}

// Jobs may bring their fonts anew with every page. A font that only its sizes still hold can never be shown again,
// though its glyphs can if its program lives on in another font.
void drop_dead_fonts(rip_context* ctx) {
    std::unordered_map<const font_record*, uint32_t> sizes;
    std::unordered_set<const font_record*> with_glyphs;
    for (const auto& [key, font] : ctx->fonts->sizes) {
        // Each size holds one reference to its record, so this counts the references that come
        // from the cache itself.
        ++sizes[font->record];
        if (!font->glyphs->empty())
            with_glyphs.insert(font->record);
    }
    // Three sizes and four references mean that somebody else still holds the font, so it isn't
    // dead.
    std::erase_if(sizes, [](const auto& item) { return item.first->refs > item.second; });
    std::unordered_map<const glyph_program*, int32_t> dead_users;
    for (const auto& [record, count] : sizes)
        ++dead_users[record->program];
    // Dead fonts are spared while their program has users beyond them and they have glyphs. With
    // two dead fonts on a program that counts three uses, one user is still alive.
    std::erase_if(sizes, [&](const auto& item) {
        const glyph_program* program = item.first->program;
        return program && program->uses > dead_users[program] && with_glyphs.contains(item.first);
    });
    // Dropping the sizes may free the records, so from here on the keys are only compared and not
    // followed.
    if (!sizes.empty())
        drop_glyphs(ctx, [&](const font_record* record) { return sizes.contains(record); });
}

constexpr size_t most_sizes = 4096;

} // namespace

void font_make_room(rip_context* ctx) {
    font_globals& fonts = *ctx->fonts;
    // The page pins what stays. Pages with thousands of sizes would look at all of them before each string, unless the
    // next look waits until a quarter more has come.
    const auto is_full = [](auto now, auto most, auto kept) { return now > most && now > kept + kept / 4; };
    // If 20 MB stayed at the last look and the limit is 16 MB, the next look waits until there are
    // more than 25 MB. font_page_end sets both kept values to 0, after which the plain limits
    // count again.
    if (is_full(fonts.bytes, int64_t{ctx->system->max_font_cache}, fonts.kept_bytes) ||
        is_full(fonts.sizes.size(), most_sizes, fonts.kept_sizes)) {
        drop_glyphs(ctx);
        fonts.kept_bytes = fonts.bytes;
        fonts.kept_sizes = fonts.sizes.size();
    }
}

namespace {

// The sizes of these fonts get a key that no font asks for. Their glyphs stay as long as somebody shows them.
template<class Chosen> void retire_sizes(rip_context* ctx, const Chosen& chosen) {
    font_globals& fonts = *ctx->fonts;
    // The keys are gathered first, because taking sizes out and putting them back would upset a
    // loop over the same table.
    std::vector<font_size_key> retired;
    for (const auto& [key, font] : fonts.sizes)
        if (chosen(font->record) && !font->glyphs->empty())
            retired.push_back(key);
    for (const font_size_key& key : retired) {
        // Extracting the node changes the key without touching the instance, so pointers to it
        // stay valid. The record keeps its serial number, and the next font_scaled for it
        // therefore starts a fresh size.
        auto size = fonts.sizes.extract(key);
        size.key().serial = ++fonts.last_serial;
        fonts.sizes.insert(std::move(size));
    }
}

} // namespace

// The end of a job takes back the glyphs that it has added to an older font, and frees their names. The next job may
// add other glyphs under the same numbers.
void font_forget_job_glyphs(rip_context* ctx) {
    font_globals& fonts = *ctx->fonts;
    std::unordered_set<const glyph_program*> in_dictionaries;
    // Programs drop what they know of their glyphs first; the set then tells which fonts draw from
    // such a program.
    for (const auto& [objects, program] : fonts.programs) {
        program->forget_glyphs();
        in_dictionaries.insert(program);
    }
    for (font_record* record : fonts.with_layouts)
        record->layouts->clear();

    const auto changeable = [&](const font_record* record) {
        return record->by_procedure() || in_dictionaries.contains(record->program);
    };
    // Dropping goes first: it removes what isn't pinned, and retire_sizes then has to deal only
    // with sizes that still have glyphs.
    drop_glyphs(ctx, changeable);
    retire_sizes(ctx, changeable); // A display list has pinned those that are left.
}

// Everybody who keeps what a glyph procedure has drawn tells the fonts apart by their serial numbers.
static void renew_restored_procedures(font_globals& fonts) {
    std::vector<ps_object*> restored;
    for (font_record* record : fonts.with_char_procs)
        if (ps_object* procedures = record->char_procs.object(); procedures->attributes & attr_restored) {
            // Sizes under the old number are no longer found, so the glyphs are drawn anew by the
            // restored procedures.
            record->serial = ++fonts.last_serial;
            restored.push_back(procedures); // Another font may share them.
        }
    for (ps_object* procedures : restored)
        procedures->attributes &= ~attr_restored;
}

void font_forget_restored_glyphs(rip_context* ctx) {
    font_globals& fonts = *ctx->fonts;
    renew_restored_procedures(fonts);
    std::unordered_map<glyph_program*, std::pair<uint64_t, uint64_t>> changed;
    const auto is_restored = [](uint64_t bits) {
        const ps_value holder = ps_value::from_bits(bits);
        return holder.is_object() && holder.object()->attributes & attr_restored;
    };
    // The key of a program is a pair of holders, stored as bits. One restored holder is enough to
    // make the program count as changed.
    for (const auto& [holders, program] : fonts.programs)
        if (is_restored(holders.first) || is_restored(holders.second))
            changed.emplace(program, holders);
    if (changed.empty())
        return;
    for (const auto& [program, holders] : changed) {
        program->forget_glyphs();
        // The marks are cleared only now that all programs have been looked at, since two of them
        // may share a holder.
        for (const uint64_t bits : {holders.first, holders.second})
            if (const ps_value holder = ps_value::from_bits(bits); holder.is_object())
                holder.object()->attributes &= ~attr_restored;
    }
    const auto is_changed = [&](const font_record* record) { return changed.contains(record->program); };
    for (font_record* record : fonts.with_layouts)
        if (is_changed(record))
            record->layouts->clear();
    // Nothing is dropped here. The old glyphs keep their memory until a later drop_glyphs finds
    // them without a pin.
    retire_sizes(ctx, is_changed);
}

void font_page_end(rip_context* ctx) {
    ctx->fonts->kept_bytes = 0;
    ctx->fonts->kept_sizes = 0;
    // All pins go, and the call after the loop marks again what recordings need. Both must be done
    // before anything is dropped, or a recording would be left with freed glyphs.
    for (const auto& [key, font] : ctx->fonts->sizes)
        for (const auto& [number, entry] : *font->glyphs)
            entry->pinned = false;
    upcalls.mark_recorded_glyphs(ctx);
    drop_dead_fonts(ctx);
    // Clearing at half of each limit leaves the next page room before font_make_room has to act.
    if (ctx->fonts->bytes > ctx->system->max_font_cache / 2 || ctx->fonts->sizes.size() > most_sizes / 2)
        drop_glyphs(ctx);
}

// A page's list pins its glyphs, so the cache may overflow for a while; beyond four times its size it takes no more.
glyph_entry* glyph_entry_new(rip_context* ctx, int32_t x0, int32_t y0, int32_t x1, int32_t y1) {
    // The corners may lie far apart, so the differences are taken in 64 bits before they are
    // checked.
    const int64_t width = int64_t{x1} - x0, height = int64_t{y1} - y0;
    if (width > 32767 || height > 32767)
        return nullptr;
    // Rows are whole 32-bit words: 33 columns take 8 bytes. An entry without pixels has size 0 and
    // passes the limits below, so font_glyph can still note a blank glyph or one kept as a path.
    const int64_t mask_size = (width + 31) / 32 * 4 * height;
    if (mask_size && (mask_size >= ctx->params.max_font_item || ctx->fonts->bytes / 4 > ctx->system->max_font_cache))
        return nullptr;
    const size_t size = sizeof(glyph_entry) + static_cast<size_t>(mask_size);
    auto* entry = static_cast<glyph_entry*>(mem_calloc(ctx, size));
    if (!entry)
        return nullptr;
    entry->size = static_cast<uint32_t>(size);
    entry->width = static_cast<uint16_t>(width);
    entry->height = static_cast<uint16_t>(height);
    entry->x0 = x0;
    entry->y0 = y0;
    return entry;
}

void glyph_entry_set_span(glyph_entry* entry, int32_t y, int32_t from, int32_t to) {
    // `y` counts upwards from the glyph's origin while the mask starts at the top. With y0 = -2
    // and a height of 10, y = 7 is row 0 and y = -2 is row 9.
    const int32_t row = entry->y0 + entry->height - 1 - y, end = std::min<int32_t>(to - entry->x0, entry->width);
    if (row < 0 || row >= entry->height)
        return;
    auto* words = reinterpret_cast<uint32_t*>(entry->mask() + entry->stride() * row);
    for (int32_t x = std::max(from - entry->x0, 0); x < end;) {
        // Works through one word at a time: columns 30 to 34 are 2 bits of the first word and then
        // 3 of the second.
        const int32_t bit = x & 31, n = std::min(32 - bit, end - x);
        // A full word needs its own case, because shifting a 32-bit value by 32 is undefined. Bits
        // are only added, so marks may overlap.
        words[x >> 5] |= (n == 32 ? ~0U : (1U << n) - 1) << bit;
        x += n;
    }
}

void glyph_entry_add_region(glyph_entry* entry, const region* shape, int32_t origin_x, int32_t origin_y) {
    const int32_t low = origin_y + entry->y0, left = origin_x + entry->x0;
    // Clamping both ends turns a span that lies wholly outside into an empty one, which sets
    // nothing.
    const auto column = [&](int32_t x) { return std::clamp(x, left, left + entry->width) - origin_x; };
    for (int32_t i = 0; i < shape->band_count(); ++i) {
        const std::span<const int32_t> xs = shape->band(i);
        // A band reaches from its own y up to the y of the next row record, which is why one more
        // record than bands is read. Its columns come in pairs of begin and end.
        for (int32_t y = std::max(shape->rows[i].y, low); y < std::min(shape->rows[i + 1].y, low + entry->height); ++y)
            for (size_t k = 0; k + 1 < xs.size(); k += 2)
                glyph_entry_set_span(entry, y - origin_y, column(xs[k]), column(xs[k + 1]));
    }
}

rip_status glyph_path_to_region(rip_context* ctx, rip_path* path, fill_rule rule, region* window,
                                ps_owner<region*>& result) {
    // The job's flatness must not shape pixels that other text will share. It is put back before
    // the status is returned, also after a failure.
    const float of_job = std::exchange(ctx->gs->flatness, glyph_flatness);
    const rip_status status = path_to_region(ctx, path, rule, window, window, result);
    ctx->gs->flatness = of_job;
    return status;
}

// Takes over the block. An entry that is already there stays, since display lists may name it by
// address, and only a block that is kept is counted.
void font_keep_glyph(rip_context* ctx, font_instance* font, uint32_t glyph, glyph_entry* entry) {
    if (font->glyphs->emplace(glyph, entry).second)
        count_glyph(ctx, entry, 1);
    else
        mem_free(ctx, entry); // The glyph's own procedure has shown it meanwhile.
}

namespace {

rip_matrix program_matrix(const font_instance* font, device_point at) {
    const float unit = font->record->unit;
    const rip_matrix& m = font->matrix;
    // The unit scales the linear part only. With a unit of 0.001 and m.a = 50, a glyph 1000 units
    // wide covers 50 pixels, while `at` is in pixels already.
    return {m.a * unit, m.b * unit, m.c * unit, m.d * unit, at.x, at.y};
}

rip_status draw_outline(rip_context* ctx, const font_instance* font, uint32_t glyph, device_point at, rip_path* path,
                        bool fitted) {
    RETURN_IF_FAILED(rip_spend(ctx, 5 * platform::work_budget::per_mark)); // Only pixels are kept, not outlines.
    outline_builder out(ctx, path, program_matrix(font, at));
    out.for_pixels = fitted;
    device_point width;
    if (glyph_program* const program = font->record->program) {
        // The result of draw isn't used; the builder's flags tell below whether it was refused or
        // ran out of memory. A font without a program leaves the path empty and succeeds.
        static_cast<void>(program->draw(ctx, glyph, out, width));
        // Charstrings have hints that keep their bars. Programs that can only draw don't tell what they are made of.
        const bool in_pixels = out.to_device() == identity_matrix;
        if (fitted && in_pixels && program->kind() != program_kind::charstrings)
            path->flags |= path_instructed;
    }
    if (out.refused)
        return rip_status::invalidfont;
    return out.out_of_memory() ? rip_status::VMerror : rip_status::ok;
}

// The glyph at this size, drawn if need be. `entry` stays null for a blank glyph that may get its outline later.
rip_status font_glyph(rip_context* ctx, font_instance* font, uint32_t glyph, glyph_entry*& entry) {
    if (const auto known = font->glyphs->find(glyph); known != font->glyphs->end()) {
        entry = known->second;
        return rip_status::ok;
    }
    const font_record* record = font->record;
    const ps_owner path = path_new(ctx, 32);
    if (!path)
        return rip_status::VMerror;
    path->flags = path_glyph_outline; // Other text will show the same pixels, so the place mustn't matter.
    // The glyph is drawn at the origin, and text_fill adds the place in whole pixels. Stroked
    // fonts aren't fitted, since they don't become masks.
    if (rip_status status = draw_outline(ctx, font, glyph, {}, path, record->paint_type != 2); failed(status))
        return status;
    // A program that grows may receive this glyph later, so its absence isn't cached. Other blank
    // glyphs get an entry without pixels and are found at once next time.
    if (path->empty() && (!record->program || record->program->grows))
        return rip_status::ok;
    ps_owner<region*> shape;
    path_stroke_outline(ctx, path);
    // Whatever size a document asks for: no page is so large.
    constexpr float largest = 16384;
    const device_box& box = path->box;
    const bool fits = path->empty() || (box.x1 - box.x0 < largest && box.y1 - box.y0 < largest);
    // Running into limitcheck isn't an error here: the shape stays null and the glyph is kept as a
    // path.
    if (record->paint_type != 2 && fits)
        if (const rip_status status = glyph_path_to_region(ctx, path, fill_rule::nonzero, nullptr, shape);
            failed(status) && status != rip_status::limitcheck)
            return status;
    entry = shape ? glyph_entry_new(ctx, shape->x0, shape->y0, shape->x1, shape->y1) : nullptr;
    if (entry) {
        glyph_entry_add_region(entry, shape, 0, 0);
    } else {
        // No mask could be had, because the font is stroked, the glyph is too large or the cache
        // is too full. An entry of no size passes those limits, so a second null means that memory
        // has run out.
        entry = glyph_entry_new(ctx, 0, 0, 0, 0);
        if (!entry)
            return rip_status::VMerror;
        // This sends text_fill to the outline. A glyph that is really blank leaves it false and is
        // passed over.
        entry->as_path = !path->empty();
    }
    font_keep_glyph(ctx, font, glyph, entry);
    return rip_status::ok;
}

} // namespace

region* glyph_to_region(rip_context* ctx, const glyph_entry* glyph, int32_t x, int32_t y) {
    if (!glyph->width || !glyph->height)
        return region_empty(ctx);
    // One row record more than the mask has rows is needed, to close the topmost band.
    region_scratch* scratch = region_scratch_begin(ctx, glyph->height + 1U, 64);
    if (!scratch)
        return nullptr;
    uint32_t count = 0;
    // A region's rows ascend while the mask starts at the top, so the mask is read from its last
    // row. With y = 20 and a height of 10, the bands lie at 10 to 19.
    for (int32_t row = 0; row < glyph->height; ++row) { // from the lowest on
        const auto* words =
            reinterpret_cast<const uint32_t*>(glyph->mask() + glyph->stride() * (glyph->height - 1 - row));
        scratch->rows[row] = {y - glyph->height + row, count};
        for (int32_t at = 0; at < glyph->width;) {
            const auto bit = [&](int32_t i) { return words[i >> 5] >> (i & 31) & 1; };
            while (at < glyph->width && !bit(at))
                ++at;
            // Each run of set bits becomes a pair of columns, the end not included: bits 0, 1, 1,
            // 0, 1 at x = 100 give 101 to 103 and 104 to 105.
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
    // The bounds start out reversed, so a run without any pixels leaves x0 above x1 and gets the
    // shared empty region.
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
    // The region lives in the context, and the next call overwrites it. Nobody may keep the
    // pointer or free it.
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
    // This outline isn't fitted to pixels and lies at the exact place of the glyph, unlike the one
    // that font_glyph draws for its mask.
    return draw_outline(ctx, glyph.font, glyph.glyph, glyph.at, path, false);
}

bool text_takes_masks(const rip_context* ctx) {
    const gstate* gs = ctx->gs;
    if (gs->device_flags & dev_glyph_outlines)
        return false;
    // One enabled device that draws glyphs is enough for masks to be made.
    for (const dev_node* node = gs->device_chain; node; node = node->next)
        if (node->dev.enabled() && node->dev.glyphs)
            return true;
    return false;
}

namespace {

// As long as it lives, lines are those of a stroked font: as wide as the font says in glyph space, with mitred corners
// and round ends whatever the job has chosen for its own lines.
class glyph_pen {
public:
    glyph_pen(rip_context* c, const font_instance& font)
        : ctx(c), width_before(c->gs->half_line_width), flags_before(c->gs->paint_flags), ctm_before(c->gs->ctm),
          user_ctm_before(c->gs->user_ctm) {
        gstate* gs = ctx->gs;
        const rip_matrix& m = font.matrix;
        // The scale is the mean one from user space to the font's size: a font matrix of 24 by 24
        // and an inverse determinant of 1/4 give sqrt(576 / 4) = 12. Where the font has other
        // proportions than the CTM, its matrix divided by the scale takes the CTM's place, so the
        // pen is squeezed as the letters are.
        const float scale = std::sqrt(std::fabs((m.a * m.d - m.b * m.c) * gs->ctm_inv_det));
        // Letters that are narrower than high have such lines, too.
        if (scale > 0 && !has_shape_of(gs->ctm, m, scale))
            gs_set_ctm(ctx, {m.a / scale, m.b / scale, m.c / scale, m.d / scale, gs->ctm.tx, gs->ctm.ty});
        constexpr uint32_t round_caps = 0x10;
        gs->paint_flags = (gs->paint_flags & ~uint32_t{paint_line_cap | paint_line_join}) | round_caps;
        gs->half_line_width = font.record->stroke_width / 2 * scale;
        // The margin has to follow each change of the line's width and style, here and in the
        // destructor.
        gs_stroke_margin(gs);
    }
    ~glyph_pen() {
        gstate* gs = ctx->gs;
        gs->half_line_width = width_before;
        // The CTM is put back only if the constructor has replaced it. The user's matrix is
        // restored after gs_set_ctm, which could otherwise leave its own value there.
        if (!(gs->ctm == ctm_before)) {
            gs_set_ctm(ctx, ctm_before);
            gs->user_ctm = user_ctm_before;
        }
        gs->paint_flags = flags_before;
        gs_stroke_margin(gs);
    }
    glyph_pen(const glyph_pen&) = delete;
    glyph_pen& operator=(const glyph_pen&) = delete;

private:
    static bool has_shape_of(const rip_matrix& ctm, const rip_matrix& m, float scale) {
        // The tolerance grows with the CTM: a scale of 2 both ways allows 0.0004. The translation
        // isn't compared.
        const float near = 1e-4F * (std::fabs(ctm.a) + std::fabs(ctm.b) + std::fabs(ctm.c) + std::fabs(ctm.d));
        const auto alike = [=](float x, float y) { return std::fabs(x / scale - y) <= near; };
        return alike(m.a, ctm.a) && alike(m.b, ctm.b) && alike(m.c, ctm.c) && alike(m.d, ctm.d);
    }

    rip_context* ctx;
    float width_before;
    uint32_t flags_before;
    rip_matrix ctm_before, user_ctm_before;
};

// Puts all glyphs into one path, so that they are painted as one mark. The first glyph's font
// decides between filling and stroking for all of them, and its size gives the pen.
rip_status fill_outlines(rip_context* ctx, std::span<const shown_glyph> glyphs) {
    const ps_owner path = path_new(ctx, 64);
    if (!path)
        return rip_status::VMerror;
    path->flags |= path_glyph_outline;
    for (const shown_glyph& g : glyphs)
        if (rip_status status = text_outline(ctx, g, path); failed(status))
            return status;
    if (path->empty())
        return rip_status::ok;
    const font_record* record = glyphs[0].font->record;
    if (record->paint_type != 2)
        return send_filled_path(ctx, path, fill_rule::nonzero);
    const glyph_pen pen(ctx, *glyphs[0].font);
    return send_stroked_path(ctx, path, fill_rule::stroke);
}

} // namespace

device_point text_pixel(device_point origin) {
    constexpr double more_than_half = 0.5 + 1.0 / 512;
    // Fractions just under a half round up as well: 2.499 gives 3 while 2.498 gives 2. The sum is
    // taken in double so that the small extra part isn't lost at large coordinates.
    const auto whole = [](float v) { return static_cast<float>(std::floor(double{v} + more_than_half)); };
    return {whole(origin.x), whole(origin.y)};
}

// An empty result stands for any failure; the reason isn't passed on. The pen must live until the
// stroke has been converted.
ps_owner<rip_path*> text_stroked_outline(rip_context* ctx, const shown_glyph& glyph) {
    const ps_owner path = path_new(ctx, 64);
    if (!path || failed(text_outline(ctx, glyph, path)))
        return {};
    const glyph_pen pen(ctx, *glyph.font);
    return stroke_to_path(ctx, path);
}

rip_status text_fill(rip_context* ctx, std::span<const shown_glyph> glyphs, bool apart) {
    if (glyphs.empty())
        return rip_status::ok;
    const bool takes_masks = text_takes_masks(ctx);
    // With `apart`, each glyph has to be a mark of its own, so one common path won't do even where
    // no device takes masks.
    if (!takes_masks && !apart)
        return fill_outlines(ctx, glyphs);
    rip_status result = rip_status::ok; // It is `again` if an outline's colour has something to run, as a shading does.
    std::vector<placed_glyph> run;
    run.reserve(glyphs.size());
    // Masks are gathered and sent only after the loop. So if a glyph turns out to need its outline
    // and the text must be one mark, all of it can still go as outlines without painting anything
    // twice.
    for (const shown_glyph& g : glyphs) {
        glyph_entry* entry = nullptr;
        if (takes_masks)
            RETURN_IF_FAILED(font_glyph(ctx, g.font, g.glyph, entry));
        if (takes_masks && !entry)
            continue;
        if (!entry || entry->as_path) {
            // A mask and an outline can't be one mark.
            if (!apart)
                return fill_outlines(ctx, glyphs);
            const rip_status status = fill_outlines(ctx, {&g, 1});
            if (failed(status))
                return status;
            if (status == rip_status::again)
                result = status;
        } else if (entry->width && entry->height && std::isfinite(g.at.x) && std::isfinite(g.at.y)) {
            // The origin goes to a whole pixel before the entry's offsets are added. An origin at
            // (10.2, 20.7) becomes (10, 21); with x0 = 1, y0 = -3 and a height of 12 the glyph is
            // placed at x = 11, y = 30 and covers rows 18 to 29.
            const device_point at = text_pixel(g.at);
            // The clamp keeps the cast defined and leaves room to add the offsets.
            const auto whole = [](float v) { return static_cast<int32_t>(std::clamp(v, -1e9F, 1e9F)); };
            run.push_back({whole(at.x) + entry->x0, whole(at.y) + entry->y0 + entry->height, entry});
        }
    }
    // Patterns show through all glyphs of a run at once.
    const size_t together = apart && ctx->gs->colour.is_pattern() ? 1 : run.size();
    // An empty run has nothing to send. `again` is remembered while the other glyphs still go out;
    // a failure stops at once.
    for (glyph_run rest = run; !rest.empty(); rest = rest.subspan(together)) {
        const rip_status status = send_glyphs(ctx, rest.first(together));
        if (failed(status))
            return status;
        if (status == rip_status::again)
            result = status;
    }
    return result;
}

// ----- the folder's record

static rip_status fonts_create(rip_context* ctx) {
    ctx->fonts = new font_globals;
    ctx->system->max_font_cache = usual_cache_size;
    return rip_status::ok;
}

static void fonts_destroy(rip_context* ctx) {
    // Nothing is left to do if the record was not created or is gone already.
    if (!ctx->fonts)
        return;
    // These still need the record.
    ctx->fonts->scaled.clear();
    ctx->fonts->sizes.clear();
    // The pointer is null before the deletion starts, which is what font_record_release checks
    // for.
    delete std::exchange(ctx->fonts, nullptr);
}

const rip_module fonts_module = {"fonts", fonts_create, nullptr, fonts_destroy};

} // namespace rip
