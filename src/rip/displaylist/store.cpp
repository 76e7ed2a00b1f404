/*
 * Creates, links, empties and frees the stores that hold what display lists record. An ordinary
 * list gets a store of its own and goes to the head of the chain at ctx->lists->newest, while the
 * lists of hosts share one store outside the chain. Budgets are nested through `whole`: records in
 * the store, the store in the context. What a store keeps is counted once and given back at the
 * latest by clear(), which the destructor runs too. ctx->lists must exist before the first store
 * and outlive the last.
 */
#include "rip/displaylist/store.h"

#include "rip/displaylist/devices.h"
#include "rip/displaylist/imagerecording.h"
#include "rip/displaylist/list.h"
#include "rip/fonts/font.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace rip {
namespace {

// Stores share a prefix; each kind of stream has a number of its own in each of them.
std::string file_name(const std::string& prefix, int store, int kind) {
    // Kinds must stay below 5, or the names of neighbouring stores would meet: store 3 with kind 2
    // gives 17, and store 4 begins at 20.
    return prefix + std::to_string(store * 5 + kind) + ".0";
}

uint64_t pixels_key(dl_position mark) { return uint64_t{mark.block} << 32 | mark.offset; }

size_t bytes_of(const region& r) {
    return sizeof r + static_cast<size_t>(r.row_count) * sizeof *r.rows + static_cast<size_t>(r.x_count) * sizeof *r.xs;
}

} // namespace

// The first set of pictures has this store's budget as its whole, so it can't be shared with lists
// that may outlive the store.
dl_store::dl_store(rip_context* context, int id, const std::string& prefix)
    : ctx(context), number(id), records(budget_of_records, file_name(prefix, id, 0)),
      mask_samples(budget, file_name(prefix, id, 2)),
      pictures(std::make_shared<dl_pictures>(context, budget, file_name(prefix, id, 1))) {
    budget_of_records.whole = &budget;
    budget.whole = &ctx->lists->memory;
}

dl_store::~dl_store() { clear(true); }

void dl_store::share_pictures(const std::string& prefix, uint64_t memory) {
    display_list_globals& all = *ctx->lists;
    pictures = all.pictures.lock();
    if (!pictures) {
        // Their file has a name of its own, as the list that made them may be gone before them.
        const auto number = static_cast<int>(++all.last_pictures);
        pictures = std::make_shared<dl_pictures>(ctx, all.memory, file_name(prefix, number, 3));
        all.pictures = pictures;
    }
    // Each list that joins sets the limit anew: with 10 MB in use and 4 MB allowed it becomes 14
    // MB, whatever it was before.
    pictures->budget.limit = pictures->budget.used + memory;
}

void dl_store::keep(ps_object* object) {
    // Only the first insertion takes a reference, since clear() gives back one for each object,
    // however often records name it.
    if (object && kept.insert(object).second)
        ps_ref(object);
}

// The result is borrowed: keep_pixels for another list may drop it, so a caller that needs it
// longer must hold a reference.
region* dl_store::known_pixels(dl_position mark) const {
    const auto found = mark_pixels.find(pixels_key(mark));
    return found == mark_pixels.end() ? nullptr : found->second;
}

void dl_store::keep_pixels(dl_position mark, region* pixels) {
    constexpr size_t most_bytes = 16 << 20; // of all lists together
    const size_t size = bytes_of(*pixels);
    if (size > most_bytes / 4)
        return;
    size_t& used = ctx->lists->mark_pixel_bytes;
    // With 14 MiB in use, another 3 MiB passes the limit, and all linked lists drop their pixels.
    // `used` is a reference, so the sum below starts from what they left.
    if (used + size > most_bytes)
        for (display_list* list = ctx->lists->newest; list; list = list->older)
            list->store->forget_pixels();
    if (mark_pixels.emplace(pixels_key(mark), pixels).second) {
        ps_ref(pixels);
        used += size;
    }
}

void dl_store::forget_pixels() {
    // The map is emptied first, and the size is taken before the unref, which may free the region.
    for (const auto& [mark, pixels] : std::exchange(mark_pixels, {})) {
        ctx->lists->mark_pixel_bytes -= bytes_of(*pixels);
        ps_unref(ctx, pixels);
    }
}

void dl_store::end_recording() {
    forget_path();
    groups.end_recording();
    clips = {};
    colours = {};
    copied_space = space_copy = {};
    covered = {};
    seen = {};
}

void dl_store::clear(bool all) {
    image.reset();
    open_spaces = {};
    covered.clear();
    groups = {};
    blending.clear();
    has_many_intents = false;
    first_intent = {};
    dot_styles.clear();
    forget_pixels();
    cover.reset();
    records.clear(ctx, all);
    mask_samples.clear(ctx, true);
    if (is_page) {
        pictures->clear();
        ctx->lists->pictures.reset(); // A form that is kept for later pages mustn't keep the pictures of all of them.
    }
    extents.clear();
    marks = 0;
    marks_of_patterns = 0;
    rows_across = 0;
    picture_bytes = written_bytes = 0;
    std::fill(std::begin(items), std::end(items), dl_position{});
    // These two hold no reference of their own and would dangle once the kept objects go below.
    halftone = nullptr;
    transfer = nullptr;
    colour_due = is_page;
    written_path = {};
    for (known_clip& k : clips)
        k = {};
    clip_now = next_clip = 0;
    colours.clear();
    copied_space = space_copy = {};
    // Objects may hold others of the set: all of it is ours until the last one has gone.
    const auto objects = std::exchange(kept, {});
    for (ps_object* object : objects)
        ps_unref(ctx, object);
    for (param_cache* params : std::exchange(kept_params, {}))
        gs_free(ctx, params);
}

// The box starts inside out and thus empty: taking minimum and maximum with a first mark from 10
// to 20 leaves just 10 to 20.
void dl_box_reset(display_list* list) { list->box = {1e6F, -1e6F, 1e6F, -1e6F}; }

static display_list* new_list(rip_context* ctx, rip_status* error) {
    auto* list = vm_new<display_list>(ctx, type_display_list, attr_global);
    if (!list) {
        *error = rip_status::VMerror;
        return nullptr;
    }
    dl_box_reset(list);
    list->recorded = list->replayed = *ctx->gs;
    list->recorded.scaled_font = list->replayed.scaled_font = nullptr;
    return list;
}

display_list* dl_list_new(rip_context* ctx, const std::string& prefix, rip_status* error) {
    display_list_globals& all = *ctx->lists;
    display_list* list = new_list(ctx, error);
    if (!list)
        return nullptr;
    // Numbers tell open files apart; lists beyond 32 at a time get larger ones.
    int id = std::countr_one(all.store_ids);
    // countr_one finds the lowest free number: with bits 0, 1 and 3 set it gives 2. A full mask
    // gives 32, for which the shift would be undefined.
    if (id < 32)
        all.store_ids |= 1U << id;
    else
        id = static_cast<int>(32 + ++all.unnumbered);
    list->store = new dl_store(ctx, id, prefix);
    list->older = all.newest;
    if (all.newest)
        all.newest->newer = list;
    all.newest = list;
    return list;
}

display_list* dl_host_list_new(rip_context* ctx, rip_status* error) {
    display_list* list = new_list(ctx, error);
    if (!list)
        return nullptr;
    std::unique_ptr<dl_store>& store = ctx->lists->of_hosts;
    if (!store)
        store = std::make_unique<dl_store>(ctx, 0, std::string());
    list->store = store.get();
    return list;
}

display_list* dl_form_list_new(rip_context* ctx, rip_status* error) {
    return dl_list_new(ctx, std::string(ctx->params.disp_list_spill_file.as<ps_string>()->text()), error);
}

bool display_list_release(rip_context* ctx, ps_object* object) {
    auto* list = static_cast<display_list*>(object);
    display_list_globals& all = *ctx->lists;
    // The lists of hosts were never linked and only borrow their store. Any other store is deleted
    // after unlinking, since releasing its kept objects may release further lists, which change
    // the same links.
    if (list->store != all.of_hosts.get()) {
        (list->newer ? list->newer->older : all.newest) = list->older;
        if (list->older)
            list->older->newer = list->newer;
        if (list->store->number < 32)
            all.store_ids &= ~(1U << list->store->number);
        delete list->store;
    }
    ps_unref(ctx, list->clip);
    if (list->host)
        list->host_release(list->host);
    return true;
}

int64_t dl_total_bytes(const rip_context* ctx) { return static_cast<int64_t>(ctx->lists->memory.used); }

void dl_mark_glyphs(rip_context* ctx) {
    for (const display_list* list = ctx->lists->newest; list; list = list->older) {
        dl_store& s = *list->store;
        if (!(list->flags & dl_has_glyphs))
            continue;
        for (uint32_t b = 0; b < s.records.block_count(); ++b) {
            rip_status error = rip_status::ok;
            const uint8_t* bytes = s.records.block(ctx, b, &error);
            if (!bytes)
                continue;
            const uint8_t* const end = bytes + s.records.block_bytes(b);
            // Records lie end to end and the size covers the whole record, so a size of 0 would
            // never leave the block.
            for (; bytes < end; bytes += reinterpret_cast<const dl_head*>(bytes)->size) {
                const auto* mark = reinterpret_cast<const dl_mark*>(bytes);
                if (mark->kind != dl_record::glyphs)
                    continue;
                const auto* glyphs = reinterpret_cast<const placed_glyph*>(mark + 1);
                for (size_t i = 0; i < (mark->size - sizeof *mark) / sizeof *glyphs; ++i)
                    if (glyphs[i].glyph)
                        glyphs[i].glyph->pinned = true;
            }
        }
    }
}

// ----- the folder's own part of a context

namespace {

rip_status create(rip_context* ctx) {
    ctx->lists = new display_list_globals;
    ctx->lists->memory.limit = mem_reserved(ctx) / 2;
    ctx->lists->with_cells.whole = &ctx->lists->memory;
    return rip_status::ok;
}

void destroy(rip_context* ctx) {
    ctx->lists->of_hosts.reset(); // It still uses the others.
    // The pointer is null before the members are destroyed, so none of them may still reach the
    // globals through ctx while it goes.
    delete std::exchange(ctx->lists, nullptr);
}

} // namespace

const rip_module display_list_module = {"displaylist", create, nullptr, destroy};

} // namespace rip
