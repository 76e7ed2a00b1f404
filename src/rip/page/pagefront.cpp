// "@pagefront": gives each mark a colour that also paints the page's plate of opacity.
#include "rip/colour/planes.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/device.h"
#include "rip/page/page.h"
#include "rip/page/pagerender.h"
#include "rip/raster/levels.h"
#include "rip/raster/pageoutput.h"
#include "rip/transparency/compositor.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace rip {
namespace {

// Puts itself ahead of the page's output so that each mark it converts becomes a colour over all
// of the page's plates, with the plate of opacity last. front_open fixes the order of the plates
// and finds the page state further down the chain, and everything else relies on both. Fills,
// strokes, glyphs and stencils swap the current colour only while a call is passed on. Other
// images are converted row by row into interleaved plates, and image_converted carries that
// decision from the start of an image to its end.
struct front_state {
    const page_state* page = nullptr;
    std::vector<ps_value> plates; // the last one is that of opacity
    std::vector<uint16_t> levels;
    std::vector<float> tints;
    colour_record image_colour{};
    bool image_converted = false;
    std::vector<uint8_t> row, plane;
};

// Valid only once front_open has succeeded, as that is what sets the node's data.
front_state& front_of(const dev_node* node) { return *static_cast<front_state*>(node->data); }

// The record holds pointers into the vectors of `state`, so these must not be resized while a
// record made here is in use. Levels in and out share one array.
colour_record over_plates(front_state& state) {
    colour_record c{};
    c.flags = cspace_devicen;
    c.icc_index = -1;
    c.dn_count = static_cast<uint16_t>(state.plates.size());
    c.dn_names = state.plates.data();
    c.dn_levels = c.dn_levels_out = state.levels.data();
    c.dn_tints = state.tints.data();
    c.dn_borrowed = 1;
    return c;
}

// Colours that tell the opacity themselves, or paint nothing.
bool keeps_colour(const colour_record& c) {
    // One hit on the opacity plate is enough, whatever other colorants the colour names.
    if (c.flags & cspace_devicen)
        return std::find(c.dn_names, c.dn_names + c.dn_count, alpha_plate) != c.dn_names + c.dn_count;
    // "None" paints nothing, so it must not be turned into a colour that would mark the opacity
    // plate.
    return c.flags & cspace_separation && (c.colorant == "None"_n || c.colorant == alpha_plate);
}

// A compositor keeps the opacity itself, and wants colours in the space of its open group, not as the page's plates.
bool is_composited(const gstate* gs, const front_state& state) {
    // Erasing is excepted, so an erase sets all plates even while the compositor is active.
    return state.page->composited && state.page->composited->active && !gs->erasing();
}

// While the guard lives the current colour paints all plates.
colour_guard use_opaque_colour(rip_context* ctx, front_state& state) {
    // A guard made with a null colour stands for leaving the current colour as it is. Otherwise
    // the levels are worked out anew for each call, since the current colour may have changed
    // since the last mark.
    gstate* gs = ctx->gs;
    if (keeps_colour(gs->colour) || is_composited(gs, state))
        return {gs, nullptr};
    // Erasing and painting are opposites in the last plate: an erase gives the colorants full
    // light and opacity none, while a mark gives opacity full light.
    const bool erasing = gs->erasing();
    const size_t last = state.plates.size() - 1;
    // Stops short of the last plate, which is no colorant of the current colour and gets its level
    // separately.
    for (size_t i = 0; i < last; ++i)
        state.levels[i] =
            erasing ? level_full_light : colorant_value(ctx, colorant_process_index(state.plates[i]), state.plates[i]);
    state.levels[last] = erasing ? level_no_light : level_full_light;
    // Tints run against levels: full light becomes tint 0, and half of it becomes 0.5. The cap at
    // level_full_light keeps a tint from going below 0.
    for (size_t i = 0; i <= last; ++i)
        state.tints[i] = 1 - static_cast<float>(std::min(state.levels[i], level_full_light)) / level_full_light;
    const colour_record plates = over_plates(state);
    return {gs, &plates};
}

// The guard has to outlive the send, because the next device reads the current colour during that
// call.
rip_status front_fill(rip_context* ctx, dev_node* node) {
    const colour_guard guard = use_opaque_colour(ctx, front_of(node));
    return send_fill(ctx, node->next);
}

rip_status front_stroke(rip_context* ctx, dev_node* node) {
    const colour_guard guard = use_opaque_colour(ctx, front_of(node));
    return send_stroke(ctx, node->next);
}

// One guard serves the whole run, so all its glyphs get the same plate levels.
rip_status front_glyphs(rip_context* ctx, glyph_run run, dev_node* node) {
    const colour_guard guard = use_opaque_colour(ctx, front_of(node));
    return send_glyphs(ctx, run, node->next);
}

// ----- images

void make_opaque(image_record& image, front_state& state) {
    // Refers to state.image_colour rather than to a local record, so state.image_colour has to be
    // filled by front_image_begin first. The callers hold an image_record_guard, since the
    // caller's record is changed here.
    image.colour = &state.image_colour;
    image.ncomps = state.image_colour.dn_count;
}

// Decides once for the whole image whether its rows are converted. Stencils have no colours of
// their own and take the current one. Images without a colour, with one that names its opacity, or
// under an active compositor are passed on as they are.
rip_status front_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    front_state& state = front_of(node);
    state.image_converted = image->kind != image_kind::stencil && image->colour && !keeps_colour(*image->colour) &&
                            !is_composited(ctx->gs, state);
    if (!state.image_converted) {
        const colour_guard guard = use_opaque_colour(ctx, state);
        return send_image_begin(ctx, image, node->next);
    }
    // Filled before make_opaque points the image at it. The rows that follow use the same record.
    state.image_colour = over_plates(state);
    const image_record_guard guard(*image);
    make_opaque(*image, state);
    return send_image_begin(ctx, image, node->next);
}

// The image arrives with its own colour each time, so the change to plates that front_image_begin
// made is repeated here for each converted row.
rip_status front_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    front_state& state = front_of(node);
    if (image->kind == image_kind::stencil) {
        const colour_guard guard = use_opaque_colour(ctx, state);
        return send_image_data(ctx, image, node->next);
    }
    // Without a row there is nothing to convert, so the call is passed on unchanged.
    if (!state.image_converted || !image->has_row)
        return send_image_data(ctx, image, node->next);
    // Every plate in turn, as amounts of ink; opacity has none.
    const size_t bytes = image->bits == 16 ? 2 : 1, plates = state.plates.size(), n = static_cast<size_t>(image->width);
    // Zeroed for each row, because a plate reported as untouched is skipped below and would
    // otherwise show the previous row. The opacity plate is never written, so its 0, no ink, means
    // full opacity.
    state.row.assign(n * plates * bytes, 0);
    state.plane.resize(n * bytes);
    // Conversion reads the image's own colour and row, so it has to be finished before make_opaque
    // and the new row_data replace them.
    for (size_t p = 0; p + 1 < plates; ++p) {
        const uint8_t* light = state.plane.data();
        // Yields one plate as light values. When the result equals the input, the input row is
        // read directly and `plane` is not used.
        switch (colour_to_device_values(ctx, *image->colour, image->row_data, image->width, state.plane.data(),
                                        state.plates[p], ctx->gs->page_device->process_models, image->bits)) {
        case plane_values::untouched:
            continue;
        case plane_values::same_as_input:
            light = image->row_data;
            break;
        case plane_values::written:
            break;
        }
        // Interleaves by pixel and turns light into ink: an 8-bit 200 becomes 55. With five
        // plates, pixel 1 of plate 2 goes to byte 1 * 5 + 2 = 7. Inverting 16-bit samples byte by
        // byte gives the same result as inverting them whole, in either byte order.
        for (size_t x = 0; x < n; ++x)
            for (size_t b = 0; b < bytes; ++b)
                state.row[(x * plates + p) * bytes + b] = static_cast<uint8_t>(~light[x * bytes + b]);
    }
    const image_record_guard guard(*image);
    make_opaque(*image, state);
    image->row_data = state.row.data();
    // The transfer functions have been applied.
    param_cache* const tables = std::exchange(ctx->gs->params, nullptr);
    const rip_status status = send_image_data(ctx, image, node->next);
    // Put back whether or not the send failed, since later marks still need the tables.
    ctx->gs->params = tables;
    return status;
}

// The flag is cleared before the end is passed on, so it is also cleared when the next device
// fails.
rip_status front_image_end(rip_context* ctx, dev_node* node) {
    front_of(node).image_converted = false;
    return send_image_end(ctx, node->next);
}

// ----- life

rip_status front_open(rip_context* ctx, dev_node* node) {
    // A copy, as the opacity plate is moved to the end here while the page device keeps its own
    // order.
    std::vector<ps_value> plates = ctx->gs->page_device->plate_order;
    const auto has = [&plates](std::initializer_list<ps_value> family) {
        return std::all_of(family.begin(), family.end(), [&plates](ps_value name) {
            return std::find(plates.begin(), plates.end(), name) != plates.end();
        });
    };
    const int families =
        has({"Gray"_n}) + has({"Red"_n, "Green"_n, "Blue"_n}) + has({"Cyan"_n, "Magenta"_n, "Yellow"_n, "Black"_n});
    // Exactly one complete set of process colorants is required besides opacity. Cyan, Magenta,
    // Yellow, Black and a spot plate pass, while Gray together with all four of those counts as
    // two sets and fails.
    if (!has({alpha_plate}) || families != 1)
        return rip_status::configurationerror;
    // The other plates keep their order. The rest of the code takes the last index to be opacity.
    std::erase(plates, alpha_plate);
    plates.push_back(alpha_plate);
    page_output* output = nullptr;
    RETURN_IF_FAILED(dev_ask<control::output_state>(ctx, output, node->next));
    if (!output)
        return rip_status::configurationerror;
    // Allocated only after the checks, so the failing returns above leave nothing to free. The
    // vectors get their final sizes here, which over_plates depends on.
    auto* state = new front_state;
    state->page = static_cast<const page_state*>(output);
    state->levels.resize(plates.size());
    state->tints.resize(plates.size());
    state->plates = std::move(plates);
    node->data = state;
    return rip_status::ok;
}

} // namespace

// front_open and dev_delete_state form a pair: the one allocates the front_state in the node's
// data, the other disposes of it.
const dev_class pagefront_device = {
    .name = "@pagefront",
    .flags = 0,
    .state = 0,
    .fill = front_fill,
    .stroke = front_stroke,
    .glyphs = front_glyphs,
    .image_begin = front_image_begin,
    .image_end = front_image_end,
    .image_data = front_image_data,
    .open = front_open,
    .close = dev_delete_state<front_state>,
};

} // namespace rip
