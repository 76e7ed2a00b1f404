// Which band writers a page has, and where their pixels lie.
#include "rip/displaylist/store.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/memory.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/pagerender.h"
#include "rip/page/rasterjob.h"
#include "rip/raster/pageoutput.h"
#include "rip/raster/writers.h"

#include <algorithm>

namespace rip {
namespace {

constexpr uint32_t one_per_plate = 0x10; // the entries of these formats are the plates
constexpr uint32_t index_field(uint32_t format) { return (format & bw_colorant_index) >> 19; }
constexpr uint32_t index_from_name = 15, index_none = 8;

struct plane_plan {
    uint32_t format;
    ps_value colorant;
    uint8_t* buffer; // the output device's own
    int64_t stride, size;
    int64_t offset; // else the place in the shared pixels
    size_t entry;   // of the formats
};

int64_t stored_bits(uint32_t format) { return bw_stored_bits(bw_format_bits(format)); }

// The colour models that have this process colorant.
uint32_t models_with(int colorant) {
    if (colorant >= colorant_cyan)
        return model_cmyk;
    return colorant == colorant_gray ? uint32_t{model_gray} : uint32_t{model_rgb | model_rgb_as_cmyk};
}

// The colour model and the colorant of a plane, where the format leaves them to the page.
void settle(const page_params* page, plane_plan& plane) {
    if ((plane.format & bw_model) == format_model_of_page)
        plane.format = (plane.format & ~uint32_t{bw_model}) | (page->process_models & bw_model);
    if (!(plane.format & bw_separation))
        return;
    const uint32_t model = plane.format & bw_model;
    uint32_t index = index_field(plane.format);
    if (model == model_gray && !plane.colorant && (index == index_from_name || index == 0)) {
        index = colorant_gray;
        plane.colorant = "Gray"_n;
    }
    if (index == index_from_name && plane.colorant) {
        const int place = colorant_process_index(plane.colorant);
        index = place >= 0 && model & models_with(place) ? static_cast<uint32_t>(place) : index_none;
    }
    plane.format = (plane.format & ~uint32_t{bw_colorant_index}) | index << 19;
}

// All plates are painted at once: a format that stands for each plate in turn becomes one plane for each.
rip_status plan_planes(const page_params* page, const std::vector<plane_format>& formats,
                       std::vector<plane_plan>& planes) {
    if (page->plate_order.empty() || formats.empty())
        return rip_status::configurationerror;
    for (const plane_format& f : formats) {
        plane_plan plane{f.format, f.colorant, f.buffer, f.stride, f.size, 0, static_cast<size_t>(&f - formats.data())};
        const bool from_order = f.format & bw_separation && !f.colorant && index_field(f.format) == index_from_name;
        if (!from_order) {
            settle(page, plane);
            planes.push_back(plane);
        } else if (f.format & one_per_plate) {
            return rip_status::configurationerror;
        } else {
            for (ps_value name : page->plate_order) {
                plane_plan plate = plane;
                plate.colorant = name;
                settle(page, plate);
                planes.push_back(plate);
                plane.buffer = nullptr;
            }
        }
    }
    return rip_status::ok;
}

// Places a row of each plane; answers the bytes that one row of the page takes. Planes that lie interleaved share their
// rows.
int64_t place_rows(std::vector<plane_plan>& planes, int64_t width, int32_t rows) {
    int64_t interleaved = 0, total = 0;
    for (const plane_plan& p : planes)
        if (p.format & bw_interleaved && !p.buffer)
            interleaved += (stored_bits(p.format) * width + 63) / 64 * 8;
    int64_t in_row = 0, next = interleaved * rows;
    for (plane_plan& p : planes) {
        if (p.buffer)
            continue;
        const int64_t row = p.stride ? p.stride : (stored_bits(p.format) * width + 63) / 64 * 8;
        if (p.format & bw_interleaved) {
            p.stride = interleaved;
            p.offset = in_row;
            p.size = interleaved * rows - in_row;
            in_row += row;
        } else {
            p.stride = row;
            p.offset = next;
            p.size = row * rows;
            next += p.size;
            total += row;
        }
    }
    return total + interleaved;
}

int64_t row_cost(std::vector<plane_plan> planes, int64_t width) { return place_rows(planes, width, 0); }

// The rows that are painted at a time. They should stay in the processor's cache; but each strip plays the list again,
// so a long list gets higher ones, as far as the memory of all threads allows.
int64_t strip_rows(const display_list& list, int64_t row_bytes, int64_t height) {
    constexpr int64_t strip_bytes = 1 << 20, least_rows = 16, list_bytes_per_row = 64 << 10;
    constexpr int64_t group_factor = 4; // each open group has deep planes of the strip's size
    const bool composited = dl_is_composited(list);
    const int64_t bytes = composited ? strip_bytes / group_factor : strip_bytes;
    // Blocks whose marks lie in a few rows are read for few strips. But the lower those are, the more marks lie in two.
    constexpr int64_t least_share = 4;
    const dl_store& s = *list.store;
    int64_t list_bytes = 0;
    for (uint32_t block = 0; block < s.records.block_count(); ++block) {
        const dl_store::extent& reach = s.extents[block];
        const bool is_low = !reach.always && (int64_t{reach.y1} - reach.y0) * least_share < height;
        list_bytes += static_cast<int64_t>(s.records.block_bytes(block)) / (is_low ? least_share : 1);
    }
    constexpr int64_t bytes_per_row_across = 4 << 10; // So much of a list takes as long as such a row.
    const int64_t across_bytes = s.rows_across * bytes_per_row_across / (composited ? group_factor : 1);
    // Marks that a strip doesn't show are soon skipped, so that many of them gain little from the highest strips.
    const int64_t highest = across_bytes > list_bytes || composited ? 32 : 4; // as a multiple of the usual height
    const int64_t most_rows = highest * bytes / row_bytes;
    return std::max(
        {bytes / row_bytes, least_rows, std::min((list_bytes + across_bytes) / list_bytes_per_row, most_rows)});
}

bool reserve_pixels(rip_context* ctx, page_state& page, int64_t bytes) {
    if (bytes <= page.pixel_bytes)
        return true;
    mem_free(ctx, page.pixels);
    page.pixels = static_cast<uint8_t*>(mem_alloc_aligned(ctx, 64, static_cast<size_t>(bytes)));
    page.pixel_bytes = page.pixels ? bytes : 0;
    return page.pixels != nullptr;
}

void destroy(rip_context* ctx, std::vector<band_writer*>& writers) {
    for (band_writer* w : writers)
        bw_destroy(ctx, w);
    writers.clear();
}

} // namespace

void page_free_writers(rip_context* ctx, page_state& page) {
    destroy(ctx, page.writers);
    mem_free(ctx, page.pixels);
    page.pixels = nullptr;
    page.pixel_bytes = 0;
}

rip_status page_build_writers(rip_context* ctx, page_state& page) {
    page_params* params = ctx->gs->page_device;
    if (!params)
        return rip_status::unregistered;
    std::vector<plane_plan> planes;
    RETURN_IF_FAILED(plan_planes(params, page.planes, planes));

    pixel_box box = params->device_box;
    if (band_frame* band = page.band) {
        box = band->area;
        const int64_t width = int64_t{box.x1} - box.x0, height = int64_t{box.y1} - box.y0;
        const int64_t cost = row_cost(planes, width);
        int64_t rows = cost > 0 ? static_cast<int64_t>(std::min<uint64_t>(band->memory, INT64_MAX)) / cost : height;
        if (rows == 0 && height > 0)
            return rip_status::configurationerror;
        if (cost > 0)
            rows = std::min(rows, strip_rows(*band->list, cost, height));
        if (const int32_t granule = params->band_granule; granule > 0)
            rows = std::max<int64_t>(rows / granule, 1) * granule;
        rows = std::min(rows, height);
        band->band_height = static_cast<int32_t>(rows);
        box.y0 = box.y1 - band->band_height;
    } else if (page.recorded) {
        box.y0 = box.y1;
    }

    // A page or a band whose pixels fit into the old ones keeps them.
    place_rows(planes, int64_t{box.x1} - box.x0, box.y1 - box.y0);
    int64_t bytes = 8;
    for (const plane_plan& p : planes)
        if (!p.buffer)
            bytes = std::max(bytes, p.offset + p.size);
    if (!reserve_pixels(ctx, page, bytes))
        return rip_status::VMerror;

    const bool negative = params->pd_flags & PD_NEGATIVE;
    std::vector<band_writer*> writers;
    page.plate_masks.clear();
    params->pd_flags &= ~PD_HALFTONED;
    for (const plane_plan& p : planes) {
        bw_create_args args{.format = p.format & ~uint32_t{bw_alloc},
                            .colorant = p.colorant,
                            .buffer = p.buffer ? p.buffer : page.pixels + p.offset,
                            .stride = p.stride,
                            .size = p.size,
                            .x0 = box.x0,
                            .x1 = box.x1,
                            .y0 = box.y0,
                            .y1 = box.y1};
        band_writer* writer = nullptr;
        if (rip_status status = bw_create(ctx, args, writer); failed(status)) {
            destroy(ctx, writers);
            return status;
        }
        if ((negative && !(p.format & format_ignores_negative)) != ((p.format & format_counts_ink) != 0))
            writer->invert[0] = writer->invert[1] = ~uint64_t{0};
        if (writer->halftoned)
            params->pd_flags |= PD_HALFTONED;
        writers.push_back(writer);
        page.plate_masks.push_back(p.entry < page.format_masks.size() ? page.format_masks[p.entry] : uint8_t{0xFF});
    }
    destroy(ctx, page.writers);
    page.writers = std::move(writers);

    ps_owner area(ctx, box.x0 < box.x1 && box.y0 < box.y1 ? region_new_rect(ctx, box.x0, box.y0, box.x1, box.y1)
                                                          : region_empty(ctx));
    if (!area)
        return rip_status::VMerror;
    page.band_region = std::move(area);
    page.setup_needed = false;
    return rip_status::ok;
}

rip_status page_move_band(rip_context* ctx, page_state& page, int32_t dx, int32_t dy) {
    for (band_writer* w : page.writers) {
        if (w->ops->release)
            w->ops->release(ctx, w);
        w->x0 += dx;
        w->x1 += dx;
        w->y0 -= dy;
        w->y1 -= dy;
        w->x_bias -= dx;
        w->row_bias += dy;
    }
    if (page.band_region) {
        region* moved = region_translate(ctx, page.band_region, dx, -dy);
        if (!moved)
            return rip_status::VMerror;
        static_cast<void>(page.band_region.release()); // region_translate has taken it over.
        page.band_region = {ctx, moved};
    }
    return rip_status::ok;
}

} // namespace rip
