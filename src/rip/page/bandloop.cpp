// Drawing a recorded page band by band.
//
// The output device's callback runs as a frame of its own and is called after each step. It begins a replay (another
// frame), takes the band's rows when that has ended, and moves on. Nothing here waits: an instance can be interrupted
// between any two marks.
#include "rip/page/bandloop.h"

#include "rip/colour/colour.h"
#include "rip/displaylist/devices.h"
#include "rip/displaylist/player.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"
#include "rip/page/page.h"
#include "rip/raster/band_writer.h"
#include "rip/raster/levels.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace rip {
namespace {

dev_node* boundary(const rip_context* ctx) {
    dev_node* node = ctx->gs->device_chain;
    while (node && !(node->dev.flags & dev_list_boundary))
        node = node->next;
    return node;
}

display_list* page_list(const rip_context* ctx) {
    const dev_node* node = boundary(ctx);
    return node ? static_cast<display_list*>(node->data) : nullptr;
}

// ----- one pass over the list

struct replay_pass {
    enum class stage : uint8_t { draw, marks_end, restore, finished };
    dl_player* player; // owned
    display_list* list;
    dev_node* boundary;
    uint32_t chain_flags; // of the head, while marks are only recorded
    stage at;
    rip_status result;

    ps_value run(cont_frame& frame);
    bool cleanup(cont_frame& frame, cleanup_reason reason);
};

ps_value replay_pass::run(cont_frame& frame) {
    rip_context* ctx = frame.ctx;
    if (at == stage::draw) {
        const rip_status status = player->run();
        if (status == rip_status::again)
            return status;
        result = status;
        at = stage::marks_end;
    }
    if (at == stage::marks_end) {
        at = stage::restore;
        if (result == rip_status::ok)
            result = dev_ask<control::marks_end>(ctx, 0, boundary->next);
        if (result == rip_status::handled)
            result = rip_status::ok;
        if (result == rip_status::again) {
            result = rip_status::ok;
            return rip_status::again;
        }
    }
    if (at == stage::restore) {
        at = stage::finished;
        const rip_status status = gs_pop(ctx);
        if (status == rip_status::again)
            return status;
        if (result == rip_status::ok)
            result = status;
    }
    // The job's own pattern has come back with its state. The devices would never hear that it ends.
    return result == rip_status::ok ? player->finish() : result;
}

bool replay_pass::cleanup(cont_frame& frame, cleanup_reason reason) {
    if (reason == cleanup_reason::restore)
        return true;
    rip_context* ctx = frame.ctx;
    if (at != stage::finished && reason == cleanup_reason::popped)
        static_cast<void>(gs_pop(ctx));
    delete std::exchange(player, nullptr);
    list->store->playing = false;
    if (reason == cleanup_reason::popped)
        ctx->gs->device_chain->flags |= chain_flags;
    ctx->graphics->extent.active = false;
    ps_unref(ctx, list);
    return true;
}

// What the band may show: its rows within the page's initial clip.
rip_status band_clip(rip_context* ctx, const band_frame& band, ps_owner<region*>& result) {
    const int32_t low = std::max(band.y0, band.area.y0);
    const ps_owner rows(ctx, band.area.x0 < band.area.x1 && low < band.y1
                                 ? region_new_rect(ctx, band.area.x0, low, band.area.x1, band.y1)
                                 : region_empty(ctx));
    if (!rows)
        return rip_status::VMerror;
    const page_params* page = ctx->gs->page_device;
    if (!page || !page->imaging_clip || page->pd_flags & PD_SIGNATURE) { // there it is only the current cell
        result = rows;
        return rip_status::ok;
    }
    ps_owner<region*> clip;
    RETURN_IF_FAILED(path_to_region(ctx, page->imaging_clip, fill_rule::nonzero, rows, rows, clip));
    result = {ctx, region_intersect(ctx, clip, rows, region_result::owned)};
    if (result && !result->empty())
        result = {ctx, region_copy(ctx, result)}; // its rule would be everybody's
    if (result && !result->empty())
        result->rule = fill_rule::any;
    return result ? rip_status::ok : rip_status::VMerror;
}

// What is opaque looks the same with and without a compositor, unless dots or overprinted inks stand for colours.
band_compositing compositing_of(const rip_context* ctx, const band_frame& band) {
    const dl_store& s = *band.list->store;
    if (!dl_is_composited(*band.list))
        return band_compositing::none;
    const auto is_plain = [](const band_writer* w) {
        return w->format & bw_separation && w->bpp >= 8 && !(w->colorant == alpha_plate);
    };
    if (s.blending.meets(band.y0, band.y1) || ctx->params.simulate_overprint ||
        !std::ranges::all_of(band.output->writers, is_plain))
        return band_compositing::marks;
    if (!s.open_spaces.composited_page())
        return band_compositing::none;
    // The page's group is converted by one intent.
    const bool has_bytes = std::ranges::all_of(band.output->writers, [](const band_writer* w) { return w->bpp == 8; });
    return s.has_many_intents || !has_bytes ? band_compositing::marks : band_compositing::colours;
}

// ----- the loop

struct band_loop {
    band_frame band;
    band_frame* before; // the loop around this one; none, as a rule
    bool finished;

    ps_value run(cont_frame& frame) {
        const rip_status status = band.next_band(frame.ctx, &band);
        finished = status == rip_status::ok;
        return status;
    }
    bool cleanup(cont_frame& frame, cleanup_reason reason) {
        if (reason == cleanup_reason::restore)
            return true;
        rip_context* ctx = frame.ctx;
        if (ctx->lists->band == &band)
            ctx->lists->band = before;
        if (reason == cleanup_reason::popped) {
            static_cast<void>(dev_ask<control::output_over>(ctx));
            if (!finished) // the page is lost
                static_cast<void>(dev_ask<control::page_start>(ctx, 0));
        }
        ps_unref(ctx, band.list);
        return true;
    }
};

int32_t granular(int32_t length, int32_t granule) {
    return granule > 1 ? (length + granule - 1) / granule * granule : length;
}

// The page, or the part of it that has marks.
pixel_box rendered_area(const rip_context* ctx, const display_list* list) {
    const page_params* page = ctx->gs->page_device;
    pixel_box area = page->device_box;
    if (!(page->pd_flags & PD_AUTO_BBOX))
        return area;
    const auto low = [](float v, int32_t from, int32_t to) {
        return static_cast<int32_t>(std::clamp(std::floor(v), static_cast<float>(from), static_cast<float>(to)));
    };
    const auto high = [](float v, int32_t from, int32_t to) {
        return static_cast<int32_t>(std::clamp(std::ceil(v), static_cast<float>(from), static_cast<float>(to)));
    };
    const device_box& marks = list->box;
    area = {low(marks.x0, area.x0, area.x1), high(marks.x1, area.x0, area.x1), low(marks.y0, area.y0, area.y1),
            high(marks.y1, area.y0, area.y1)};
    // An empty page is a file of one pixel, since one without any can't be read.
    if (const pixel_box& all = page->device_box; area.x0 >= area.x1 || area.y0 >= area.y1)
        area = {all.x0, all.x0 + 1, all.y0, all.y0 + 1};
    area.x1 = area.x0 + granular(area.x1 - area.x0, page->width_granule);
    area.y1 = area.y0 + granular(area.y1 - area.y0, page->height_granule);
    return area;
}

} // namespace

rip_status dl_page_output_install(rip_context* ctx, const output_callbacks& callbacks, void* job,
                                  const dl_store_config& config, const char* const* filters) {
    if (const rip_status status = pd_output_install(ctx, callbacks, job, filters); failed(status))
        return status;
    page_output* output = nullptr;
    rip_status status = dev_ask<control::output_state>(ctx, output);
    if (failed(status) || !output)
        return failed(status) ? status : rip_status::configurationerror;
    output->recorded = true;
    status = dev_push(ctx, page_list_device);
    if (failed(status))
        return status;
    const ps_owner list(ctx, dl_list_new(ctx, config.spool_prefix, &status));
    if (!list)
        return status;
    dl_store& s = *list->store;
    s.is_page = s.colour_due = true;
    s.band_size = config.band_size ? config.band_size : 2000000;
    s.total_budget = config.total_budget;
    // Records may take what the bands leave; without a common budget a quarter of the instance's memory.
    s.budget.limit = config.total_budget > s.band_size ? config.total_budget - s.band_size : mem_reserved(ctx) / 4;
    // A page of a million marks has a list in each thread, which reads it from end to end, once or a few times.
    s.records.prefer_disk(2 << 20);
    constexpr uint64_t least_buffer = 4096, largest_buffer = 64 << 20;
    if (config.buffer_size)
        for (dl_budget* budget : {&s.budget, &s.budget_of_records, &s.pictures->budget})
            budget->largest_block = std::clamp(config.buffer_size, least_buffer, largest_buffer);
    return dev_ask<control::page_list_install>(ctx, *list);
}

rip_status dl_render_prepare(rip_context* ctx, page_output* output, int32_t copies, bool erase, int32_t page,
                             dl_band_callback* next_band, int32_t first_column, int32_t columns) {
    display_list* list = page_list(ctx);
    if (!list)
        return rip_status::configurationerror;
    auto* loop = ps_push_frame<band_loop>(ctx, 0, "@bandshowpage"_n);
    if (!loop)
        return rip_status::execstackoverflow;
    band_frame& band = loop->band;
    band.output = output;
    band.copies = copies;
    band.erase = erase;
    band.page = page;
    band.next_band = next_band;
    band.list = list;
    ps_ref(list);
    loop->before = std::exchange(ctx->lists->band, &band);
    const dl_store& s = *list->store;
    band.memory = std::max(s.band_size, s.total_budget > s.budget.used ? s.total_budget - s.budget.used : 0);
    band.area = rendered_area(ctx, list);
    if (output->rows > 0) {
        band.area.y1 = std::max(band.area.y1 - output->first_row, band.area.y0);
        band.area.y0 = std::max(band.area.y1 - output->rows, band.area.y0);
    }
    if (columns > 0) {
        band.area.x0 = std::min(band.area.x0 + first_column, band.area.x1);
        band.area.x1 = std::min(band.area.x0 + columns, band.area.x1);
    }
    band.x0 = band.area.x0;
    const rip_status status = dev_ask<control::band_setup>(ctx, band);
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    band.y1 = band.area.y1;
    band.y0 = band.y1 - band.band_height;
    return rip_status::again;
}

rip_status dl_replay_begin(rip_context* ctx) {
    band_frame* band = ctx->lists->band;
    dev_node* node = boundary(ctx);
    if (!band || !node || !node->next)
        return rip_status::undefined;
    band->compositing = compositing_of(ctx, *band);
    if (const rip_status status = gs_push(ctx); failed(status))
        return status;
    auto* pass = ps_push_frame<replay_pass>(ctx, 0, "@displaylist"_n);
    if (!pass) {
        static_cast<void>(gs_pop(ctx));
        return rip_status::execstackoverflow;
    }
    pass->list = band->list;
    ps_ref(pass->list);
    pass->boundary = node;
    pass->list->store->playing = true;
    pass->list->store->forget_path();
    const auto prepare = [&]() -> rip_status {
        gstate* gs = ctx->gs;
        pass->chain_flags = gs->device_chain->flags & dev_interprets;
        gs->device_chain->flags &= ~dev_interprets;
        gs->device_flags &= ~dev_interprets;

        auto* player = pass->player = new dl_player(ctx, pass->list, node->next);
        player->culls = node->flags & dev_culls;
        player->y0 = std::max(band->y0, band->area.y0);
        player->y1 = band->y1;
        RETURN_IF_FAILED(band_clip(ctx, *band, player->page_region));
        ps_owner clip = path_of_region(ctx, ps_share(ctx, player->page_region.get()).release());
        if (!clip)
            return rip_status::VMerror;
        ps_replace(ctx, gs->clip, std::move(clip));
        gs->state_flags &= ~state_clip_evenodd;

        ctx->graphics->extent = {player->y0, player->y1, true};

        // The list tells of the screens and of the levels for white from the first mark that has any.
        ps_replace(ctx, gs->halftone, {});
        ps_replace(ctx, gs->transfer_samples, {});

        param_cache* params = gs_alloc(ctx, 0);
        if (!params)
            return rip_status::VMerror;
        gs_free(ctx, std::exchange(gs->params, params));
        gs->params_serial = params->serial;
        // The page's last colour may have left the pattern device in the chain, where it would take the first marks.
        if (gs->colour.is_pattern()) {
            RETURN_IF_FAILED(gs_set_colour_space(ctx, "DeviceGray"_n, cspace_gray));
            RETURN_IF_FAILED(dev_push_pattern(ctx, nullptr, true, node->next));
        }
        RETURN_IF_FAILED(send_render_page(ctx, node->next));
        return send_clip(ctx, reason_setgstate, node->next);
    };
    const rip_status status = prepare();
    if (failed(status)) {
        ps_pop_frame(ctx);
        return status;
    }
    return rip_status::again;
}

rip_status dl_band_next(rip_context* ctx, int32_t height) {
    band_frame* band = ctx->lists->band;
    int32_t by[2] = {-band->shift_x, height};
    ++band->band_index;
    band->y0 -= height;
    band->y1 -= height;
    band->shift_x = 0;
    return dev_ask<control::band_move>(ctx, by);
}

rip_status dl_band_end(rip_context* ctx) {
    band_frame* band = ctx->lists->band;
    const page_params* page = ctx->gs->page_device;
    if ((page->pd_flags & (PD_SEPARATIONS | PD_FIXED_PLANES)) == PD_SEPARATIONS && !page->plate_order.empty())
        band->separation = (band->separation + 1) % static_cast<int32_t>(page->plate_order.size());
    if (--band->copies <= 0)
        return rip_status::ok;
    band->band_index = 0;
    band->y1 = band->area.y1;
    band->y0 = band->y1 - band->band_height;
    return dev_ask<control::band_first_again>(ctx);
}

rip_status dl_page_discard(rip_context* ctx, bool keep) {
    display_list* list = page_list(ctx);
    if (!list)
        return rip_status::ok;
    list->store->clear(false);
    dl_box_reset(list);
    list->flags = 0;
    if (keep) {
        list->recorded = *ctx->gs;
        list->recorded.scaled_font = nullptr;
    }
    return dev_open_chain(ctx);
}

} // namespace rip
