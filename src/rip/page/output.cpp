// Choosing the output device that OutputDevice names, and writing the planes of its pages.
#include "rip/page/output.h"

#include "rip/graphics/gstate.h"
#include "rip/kernel/vm.h"
#include "rip/page/page.h"
#include "rip/page/pagedevice.h"
#include "rip/raster/indexed.h"

#include <cstring>
#include <utility>

namespace rip {

// Takes the old dictionary out of the graphics state, lets the output type build its chain, and
// fills in a new dictionary. On failure the old dictionary and record go back; on success `old`
// gives up its reference when the function returns.
rip_status pd_install_device(rip_context* ctx, ps_dict* request) {
    const ps_value wanted = ps_dict_get(request, "OutputDevice"_n);
    if (!ps_is_string(wanted))
        return rip_status::typecheck;
    const std::string options(wanted.as<ps_string>()->text());
    // Without a semicolon find returns npos, and substr then takes the whole string as the name.
    const std::string name = options.substr(0, options.find(';'));
    const output_type* type = nullptr;
    // Does nothing when a type has been found already, so the first match wins. A null table is
    // allowed, and a null name ends one.
    const auto find_in = [&](const output_type* row) {
        for (; row && row->name && !type; ++row)
            if (name == row->name)
                type = row;
    };
    // Searched before the built-in tables, so a configured type takes precedence over a built-in
    // one of the same name.
    find_in(ctx->config->output_types);
    for (const output_type* const* table = output_type_tables; *table; ++table)
        find_in(*table);
    if (!type)
        return page_key_error(ctx, "OutputDevice"_n, wanted);

    // The caller keeps the old chain and dictionary until all has gone well.
    gstate* gs = ctx->gs;
    // page_dict has to be null while open runs, because install tells from it whether open made a
    // dictionary itself.
    ps_owner old(ctx, std::exchange(gs->page_dict, nullptr));
    page_params* old_page = std::exchange(gs->page_device, nullptr);
    const auto install = [&]() -> rip_status {
        RETURN_IF_FAILED(type->open(ctx, options.c_str()));
        // If open left no dictionary, the new chain is asked for one. Success without a dictionary
        // counts as a configuration error.
        if (!gs->page_dict) {
            ps_owner<ps_dict*> made;
            RETURN_IF_FAILED(dev_ask<control::make_page_params>(ctx, made));
            if (!made)
                return rip_status::configurationerror;
            gs->page_dict = made.release();
        }
        ps_dict* dict = gs->page_dict;
        page_params* page = gs->page_device = page_params_of(dict);
        // The counter isn't turned back when a later step fails, so a serial isn't given out
        // twice.
        page->serial = ++ctx->graphics->last_device_serial;
        // Zero stands for a limit that has not been set.
        if (page->max_separations == 0)
            page->max_separations = 250;
        RETURN_IF_FAILED(pd_device_defaults(ctx, dict, page));
        // With no earlier dictionary there is nothing to carry over.
        if (!old)
            return rip_status::ok;
        // These procedures outlive a change of device. A key that the old dictionary lacks is left
        // as the new device set it.
        for (ps_value key : {"BeginPage"_n, "EndPage"_n, "Install"_n})
            if (const ps_value procedure = ps_dict_get(old, key); !(procedure == ps_no_value))
                RETURN_IF_FAILED(ps_dict_put(ctx, dict, key, ps_ref(procedure)));
        const ps_value old_policies = ps_dict_get(old, "Policies"_n), policies = ps_dict_get(dict, "Policies"_n);
        // Only keys that the new Policies lack are copied, so what the device itself laid down
        // stays.
        if (ps_is_dict(old_policies) && ps_is_dict(policies))
            for (const dict_entry& entry : *old_policies.as<ps_dict>())
                if (entry.used() && ps_dict_get(policies.as<ps_dict>(), entry.key) == ps_no_value)
                    RETURN_IF_FAILED(ps_dict_put(ctx, policies.as<ps_dict>(), entry.key, ps_ref(entry.value)));
        return rip_status::ok;
    };
    const rip_status status = install();
    // Both pointers must go back together, since page_device refers to the record of page_dict.
    // The chain isn't touched here.
    if (failed(status)) {
        ps_replace(ctx, gs->page_dict, std::move(old));
        gs->page_device = old_page;
        ps_set_errorinfo(ctx, "OutputDevice"_n, wanted);
    }
    return status;
}

// ----- planes

rip_status output_open(rip_context* ctx, const char* format, const char* options,
                       std::unique_ptr<raster_output>& output) {
    // The first row is also the fallback for a format that matches no prefix. Otherwise the first
    // matching row wins, so a longer prefix has to stand before a shorter one that it begins with.
    const raster_backend* chosen = raster_backend_table;
    for (const raster_backend* row = raster_backend_table; row->prefix; ++row)
        if (std::strncmp(format, row->prefix, std::strlen(row->prefix)) == 0) {
            chosen = row;
            break;
        }
    return chosen->open(ctx, format, options, output);
}

namespace {

// Numbers of colours mean nothing without their table, and hardly any reader knows files with a table of 16 bits. So
// this plane writes the colours themselves.
class numbered_plane final : public raster_plane {
public:
    explicit numbered_plane(std::unique_ptr<raster_plane> file) : target(std::move(file)) {}

    // Looks up each 16-bit number in the shared table and passes the colours on one row at a time.
    // It relies on shared_table being set, which planes_begin_page checks before it wraps a plane.
    rip_status write_rows(rip_context* ctx, const band_writer& band, int32_t y0, int32_t y1) override {
        const auto& table = *static_cast<const colour_index_table*>(band.shared_table);
        const auto width = static_cast<size_t>(band.x1 - band.x0);
        row.resize(width);
        // The copy keeps the horizontal range and the other settings of the band. Depth, buffer
        // and stride are replaced here, and the vertical range for each row below.
        band_writer colours = band;
        colours.bpp = colour_bits;
        colours.buffer = reinterpret_cast<uint8_t*>(row.data());
        colours.stride = static_cast<int64_t>(width * sizeof(uint32_t));
        // Rows go out from the highest y down. `row` has room for one of them, so each call must
        // describe a band of height 1.
        for (int32_t y = y1 - 1; y >= y0; --y) {
            const auto* numbers = reinterpret_cast<const uint16_t*>(band.row(y));
            for (size_t x = 0; x < width; ++x)
                row[x] = table.colours[numbers[x]];
            colours.y0 = y;
            colours.y1 = y + 1;
            RETURN_IF_FAILED(target->write_rows(ctx, colours, y, y + 1));
        }
        return rip_status::ok;
    }
    rip_status finish(rip_context* ctx) override { return target->finish(ctx); }

    static constexpr uint8_t colour_bits = 32;

private:
    std::unique_ptr<raster_plane> target;
    std::vector<uint32_t> row;
};

} // namespace

rip_status planes_begin_page(rip_context* ctx, const page_output& output, raster_output& target,
                             const std::string& file_pattern, const pixel_box* page_box, plane_set& planes,
                             int32_t scale) {
    const page_params* page = ctx->gs->page_device;
    planes.clear();
    for (const band_writer* writer : output.writers) {
        // A target that understands colour numbers gets them unchanged, and so does a band without
        // a table.
        const bool numbered = writer->shared_table && !target.takes_colour_numbers();
        // The depth announced must match what will be written, so a numbered plane states 32 bits
        // here. Resolution is that of the written pixels: 1200 painted at scale 2 is announced as
        // 600. planes.size() serves as the plane's index, counted from 0, because the plane is
        // added only afterwards.
        plane_info info{file_pattern,
                        ctx->graphics->pages_output,
                        writer->colorant,
                        page_box ? page_box->x1 - page_box->x0 : writer->x1 - writer->x0,
                        page_box ? page_box->y1 - page_box->y0 : writer->y1 - writer->y0,
                        numbered ? numbered_plane::colour_bits : writer->bpp,
                        page->resolution[0] / static_cast<float>(scale),
                        page->resolution[1] / static_cast<float>(scale),
                        writer->bpp == 32 && (writer->format & bw_composite) != 0,
                        planes.size()};
        std::unique_ptr<raster_plane> plane;
        if (rip_status status = target.begin_plane(ctx, info, plane); failed(status)) {
            planes.clear(); // drops what the others began
            return status;
        }
        if (numbered)
            plane = std::make_unique<numbered_plane>(std::move(plane));
        planes.push_back(std::move(plane));
    }
    return rip_status::ok;
}

// Planes and writers are paired by index, so the writers need the order they had in
// planes_begin_page. The first failure leaves the later planes without this band.
rip_status planes_write_band(rip_context* ctx, const page_output& output, plane_set& planes, int32_t y0, int32_t y1) {
    for (size_t i = 0; i < planes.size() && i < output.writers.size(); ++i)
        if (planes[i])
            RETURN_IF_FAILED(planes[i]->write_rows(ctx, *output.writers[i], y0, y1));
    return rip_status::ok;
}

rip_status planes_end_page(rip_context* ctx, plane_set& planes) {
    rip_status status = rip_status::ok;
    // After a failure the remaining planes are destroyed without finish, which drops their output.
    // The first error is the one returned.
    for (std::unique_ptr<raster_plane>& plane : planes) {
        if (plane && !failed(status))
            status = plane->finish(ctx);
        plane.reset();
    }
    planes.clear();
    return status;
}

} // namespace rip
