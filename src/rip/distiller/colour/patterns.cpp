#include "rip/distiller/colour/patterns.h"

#include "rip/displaylist/store.h"
#include "rip/distiller/colour/rendering.h"
#include "rip/distiller/device/device.h"
#include "rip/graphics/gstate.h"
#include "rip/kernel/shortage.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace rip {
namespace {

// What is known of a pattern's objects. Forgetting it costs only time: equal objects are written once in any case.
struct written_pattern {
    dist_object* shading = nullptr;
    const dist_applied_transfer* transfer = nullptr; // The colours of the shading went through it.
    struct placement {
        rip_matrix matrix;
        const dist_dict* rendering;
        const dist_applied_transfer* transfer;
        const dist_object* states;
        dist_object* object;
    };
    std::vector<placement> placements;
};

struct pattern_store {
    std::map<uint32_t, written_pattern> by_id;
    std::shared_ptr<const bool> job = std::make_shared<const bool>(); // goes with the job's objects

    written_pattern& of(const pattern_record& pattern) {
        constexpr size_t most = 256;
        if (by_id.size() >= most && !by_id.contains(pattern.id))
            by_id.clear();
        return by_id[pattern.id];
    }
};

// How many units of its stream one unit of a cell has, along each axis.
struct cell_scale {
    float x = 1, y = 1;

    rip_matrix stream_to(const rip_matrix& cell_to_device) const {
        rip_matrix result;
        mtx_concat(result, {1 / x, 0, 0, 1 / y, 0, 0}, cell_to_device);
        return result;
    }
};

// pdftoppm 22.12 draws the shadings in a cell as if the pattern's matrix didn't scale. The cells of a page model are
// often unit squares, so they are written in the page's units.
cell_scale find_scale(const dist_state& state, const rip_matrix& cell_to_device) {
    if (!state.ctx->dom)
        return {};
    const rip_matrix m = dist_to_stream(*state.page, cell_to_device);
    const float x = std::hypot(m.a, m.b), y = std::hypot(m.c, m.d);
    constexpr float smallest = 1e-4F, largest = 1e5F, tolerance = 0.001F;
    if (!(std::min(x, y) > smallest && std::max(x, y) < largest) ||
        std::max(std::fabs(x - 1), std::fabs(y - 1)) < tolerance)
        return {};
    return {x, std::fabs(x / y - 1) < tolerance ? x : y};
}

// The host of a tiling pattern's display list. It may outlive the job, and the distiller too.
struct captured_cell {
    std::string content;
    dist_dict resources;
    dist_seen seen{};
    cell_scale scale;
    std::weak_ptr<const bool> job; // whose objects the resources refer to
};

rip_status end_cell(dist_content& content, display_list*& list) {
    rip_context* ctx = content.ctx;
    RETURN_IF_FAILED(dist_content_end(content));
    auto cell = std::make_unique<captured_cell>();
    RETURN_IF_FAILED(content.data->read([&cell](std::string_view bytes) {
        cell->content += bytes;
        return rip_status::ok;
    }));
    cell->resources = dist_resources_build(content);
    cell->seen = content.seen;
    cell->scale = content.part<cell_scale>();
    cell->job = content.state.part<pattern_store>().job;
    // A cell may be painted with another one, and so on without end.
    constexpr uint64_t memory_per_cell = 2'000;
    if (!mem_keep(ctx, memory_per_cell + cell->content.size()))
        return rip_status::VMerror;

    rip_status status = rip_status::ok;
    list = dl_form_list_new(ctx, &status);
    if (!list)
        return status;
    // Other devices can't draw what has become PDF.
    list->play = [](rip_context*, display_list*, const line_state*, line_state*, decltype(dev_class::paint_object),
                    dev_node*) { return rip_status::handled; };
    list->host = cell.release();
    list->host_release = [](void* host) { delete static_cast<captured_cell*>(host); };
    return rip_status::ok;
}

rip_status dist_pattern_open(rip_context* ctx, dev_node* node) {
    dist_state& state = *dist_state_of(ctx);
    const cell_scale scale = find_scale(state, ctx->gs->ctm);
    auto content = std::make_unique<dist_content>(state, dist_content_kind::pattern, scale.stream_to(ctx->gs->ctm));
    content->part<cell_scale>() = scale;
    dist_node_attach(node, std::move(content));
    return rip_status::ok;
}

rip_status dist_pattern_control(rip_context* ctx, const control_request& request, dev_node* node) {
    switch (request.code) {
    case control::pattern_list_begin:
        dist_content_of(node).colour_allowed = request.as<control::pattern_list_begin>()->tiling->paint_type == 1;
        return rip_status::ok;
    case control::pattern_list_end:
        return end_cell(dist_own_content(node), *request.as<control::pattern_list_end>());
    case control::list_is_pattern:
    case control::list_clip:
        return rip_status::ok;
    default:
        return dist_dev_control(ctx, request, node);
    }
}

dist_dict tiling_entries(int32_t paint_type, int32_t tiling_type, dist_array box, float x_step, float y_step,
                         dist_dict resources) {
    return {{"Type", dist_name{"Pattern"}},
            {"PatternType", 1},
            {"PaintType", paint_type},
            {"TilingType", tiling_type},
            {"BBox", std::move(box)},
            {"XStep", x_step},
            {"YStep", y_step},
            {"Resources", std::move(resources)}};
}

const captured_cell* cell_of(const pattern_record& pattern) {
    const display_list* list = pattern.tiling->cell;
    const auto* cell = list ? static_cast<const captured_cell*>(list->host) : nullptr;
    return cell && !cell->job.expired() ? cell : nullptr;
}

// Each mark of a pattern gives its place a little differently. Rounded it is one pattern, which doesn't part the marks:
// a glyph's stroke may follow its fill in the same string.
rip_matrix rounded(const rip_matrix& m) {
    const auto factor = [](float value) {
        constexpr int bits = 19; // At the end of the longest page, that is less than a thirtieth of a point.
        int exponent = 0;
        const float fraction = std::frexp(value, &exponent);
        return std::ldexp(std::round(std::ldexp(fraction, bits)), exponent - bits);
    };
    constexpr float steps = 1 << 12; // of a point
    const auto place = [](float value) { return std::round(value * steps) / steps; };
    return {factor(m.a), factor(m.b), factor(m.c), factor(m.d), place(m.tx), place(m.ty)};
}

rip_status transfer_in_force(dist_state& state, const dist_applied_transfer*& result) {
    return dist_transfer_to_apply(state, dist_plain_device_space(state, 1), result);
}

// `rendering` is in force where the cell's stream begins, or null. `states` is the ExtGState of a shading, or null.
rip_status write_pattern(dist_state& state, const pattern_record& pattern, const rip_matrix& placement,
                         const dist_dict* rendering, dist_object* states, dist_object*& result) {
    if (const tiling_data* tiling = pattern.tiling) {
        const captured_cell* cell = cell_of(pattern);
        if (!cell) // it was made for another device or job
            return rip_status::undefinedresource;
        const auto [x, y] = cell->scale;
        const float box[] = {pattern.bbox[0] * x, pattern.bbox[1] * y, pattern.bbox[2] * x, pattern.bbox[3] * y};
        result = &dist_obj_new_stream(state, tiling_entries(tiling->paint_type, tiling->tiling_type, dist_numbers(box),
                                                            tiling->x_step * x, tiling->y_step * y, cell->resources));
        if (rendering) {
            dist_object* plain = nullptr;
            RETURN_IF_FAILED(dist_rendering_change(state, rendering, nullptr, plain));
            const std::string& name = dist_obj_resource_name(state, *plain, "GS");
            dist_value& states = result->dict()["Resources"].as<dist_dict>()->operator[]("ExtGState");
            if (!states.as<dist_dict>())
                states = dist_dict{};
            (*states.as<dist_dict>())[name] = plain;
            result->stream->write("/" + name + " gs\n");
        }
        result->stream->write(cell->content);
    } else {
        dist_object* shading = nullptr;
        RETURN_IF_FAILED(dist_shading_capture(state, pattern, shading));
        result =
            &dist_obj_new(state, dist_dict{{"Type", dist_name{"Pattern"}}, {"PatternType", 2}, {"Shading", shading}});
    }
    if (states)
        result->dict()["ExtGState"] = states;
    if (!mtx_is_identity(placement))
        result->dict()["Matrix"] = dist_matrix_array(placement);
    return dist_obj_write_shared(state, result);
}

} // namespace

dev_class dist_pattern_device() {
    dev_class device = dist_capture_class("@distpattern");
    device.open = dist_pattern_open;
    device.control = dist_pattern_control;
    return device;
}

rip_status dist_shading_capture(dist_state& state, const pattern_record& pattern, dist_object*& result) {
    written_pattern& known = state.part<pattern_store>().of(pattern);
    const dist_applied_transfer* transfer = nullptr;
    RETURN_IF_FAILED(transfer_in_force(state, transfer));
    if (!known.shading || known.transfer != transfer)
        RETURN_IF_FAILED(dist_shading_write(state, pattern, known.shading));
    known.transfer = transfer;
    result = known.shading;
    return rip_status::ok;
}

rip_status dist_see_shading(dist_content& content, const shading_record& shading) {
    const dist_space* space = nullptr;
    RETURN_IF_FAILED(dist_cspace_capture(content.state, shading.start_colour, space));
    dist_see_colours(content, *space);
    return rip_status::ok;
}

rip_status dist_pattern_capture(dist_content& content, const pattern_record* pattern, dist_object*& result) {
    dist_state& state = content.state;
    if (!pattern) {
        constexpr float beyond_any_page = 16384;
        result = &dist_obj_new_stream(state, tiling_entries(1, 1, {0, 0, 1, 1}, beyond_any_page, beyond_any_page, {}));
        return dist_obj_write_shared(state, result);
    }
    const captured_cell* const cell = pattern->tiling ? cell_of(*pattern) : nullptr;
    if (cell)
        content.seen |= cell->seen;
    if (pattern->shading)
        RETURN_IF_FAILED(dist_see_shading(content, *pattern->shading));
    const rip_matrix& to_device = pattern->tiling ? pattern->tiling->cell_state.ctm : pattern->shading->matrix;
    const rip_matrix placement = rounded(dist_to_stream(content, cell ? cell->scale.stream_to(to_device) : to_device));
    // An uncoloured cell is painted as its mark is.
    const bool own_colours = pattern->tiling && pattern->tiling->paint_type == 1;
    const dist_dict* const rendering = own_colours ? content.rendering_at_start : nullptr;
    // The colours of a cell have gone through the functions that it was made with.
    const dist_applied_transfer* transfer = nullptr;
    // A shading is painted with what is in force where the stream begins, and not where the mark is.
    dist_object* states = nullptr;
    if (!pattern->tiling) {
        RETURN_IF_FAILED(transfer_in_force(state, transfer));
        const dist_dict* wanted = nullptr;
        RETURN_IF_FAILED(dist_rendering_entries(content, wanted));
        if (wanted != content.rendering_at_start)
            RETURN_IF_FAILED(dist_rendering_change(state, content.rendering_at_start, wanted, states));
    }
    pattern_store& store = state.part<pattern_store>();
    for (const auto& known : store.of(*pattern).placements)
        if (known.matrix == placement && known.rendering == rendering && known.transfer == transfer &&
            known.states == states) {
            result = known.object;
            return rip_status::ok;
        }
    RETURN_IF_FAILED(write_pattern(state, *pattern, placement, rendering, states, result));
    store.of(*pattern).placements.push_back({placement, rendering, transfer, states, result});
    return rip_status::ok;
}

} // namespace rip
