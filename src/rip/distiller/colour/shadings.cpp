// Shading dictionaries, from what the engine has read of them. Their functions are written from the job's own.
#include "rip/distiller/colour/patterns.h"
#include "rip/distiller/colour/rendering.h"
#include "rip/kernel/numbers.h"
#include "rip/patterns/shading.h"

#include <algorithm>

namespace rip {
namespace {

// For a space whose components aren't written as they are, and for functions whose data can't be read again.
rip_status sample_functions(dist_state& state, const shading_record& shading, const dist_space& space,
                            dist_value& result) {
    std::vector<float_range> domain = shading_inputs(shading);
    // With one input there are 1024 points; with two there are 128 for each, which makes 128 × 128
    // = 16384.
    const int32_t points = domain.size() == 1 ? 1024 : 128;
    dist_sampled_function table{std::move(domain), space.written().target, points, 16};
    uint64_t work = 0;
    for (const std::shared_ptr<const function>& function : shading.functions)
        work += function->work();
    RETURN_IF_FAILED(table.sample(state.ctx, work, [&](const float* in, float* out) {
        dist_components values{};
        // Either a single function gives all components, starting at the first place, or there is
        // one for each component, which fills its own place.
        for (size_t i = 0; i < shading.functions.size(); ++i)
            RETURN_IF_FAILED((*shading.functions[i])(in, &values[i]));
        // The functions give components of the job's space, while the range of the table is that
        // of the space as written, so each point is converted before it is stored.
        space.convert(values);
        std::copy_n(values.begin(), table.range.size(), out);
        return rip_status::ok;
    }));
    return dist_function_capture_sampled(state, table, result);
}

rip_status copy_functions(dist_state& state, ps_value given, dist_value& result) {
    if (!ps_is_array(given))
        return dist_function_capture_dict(state, given, result);
    dist_array functions;
    for (const ps_value function : *given.as<ps_array>())
        RETURN_IF_FAILED(dist_function_capture_dict(state, function, functions.emplace_back()));
    // An array with one function is written as the function alone.
    result = functions.size() == 1 ? functions[0] : functions;
    return rip_status::ok;
}

void add_geometry(const shading_record& shading, dist_dict& entries) {
    const shading_data& data = *shading.data;
    // Holds a start and a length for each input: 2 and 3 mean 2 to 5. The second pair counts for
    // type 1 only.
    const float(&d)[4] = data.domain;
    std::vector<float_range> domain{{d[0], d[0] + d[1]}};
    if (shading.type == 1) {
        domain.push_back({d[2], d[2] + d[3]});
        // The sums are rounded, but no domain may reach beyond that of its function.
        for (size_t i = 0; i < domain.size(); ++i) {
            const float end = shading.functions.front()->domain[i].hi, sum = domain[i].hi;
            // Allows for rounding of about 2 to the power of -22 of the values: for 0 to 1 that is
            // 0.00000024. An end that is further off is meant to differ and stays.
            if (std::abs(sum - end) <= (std::abs(domain[i].lo) + std::abs(end)) * 0x1p-22F)
                domain[i].hi = end;
        }
    }
    // PDF takes 0 to 1 for each input if there is no Domain.
    if (domain != std::vector<float_range>(domain.size(), {0, 1}))
        entries["Domain"] = dist_ranges_array(domain);
    if (shading.type == 1) {
        entries["Matrix"] = dist_matrix_array(data.matrix); // Ghostscript 10.0 draws nothing without it.
        return;
    }
    // An axial shading has x and y of both ends. A radial one has x, y and radius for each circle,
    // so the radii are numbers 2 and 5.
    entries["Coords"] = dist_numbers(std::span(data.coords).first(shading.type == 2 ? 4 : 6));
    bool before = data.extend[0], after = data.extend[1];
    // Behind a circle without a radius there is nothing, but pdftocairo 22.12 loses all rings unless both ends are
    // alike.
    if (shading.type == 3 && data.coords[2] == 0)
        before = after;
    else if (shading.type == 3 && data.coords[5] == 0)
        after = before;
    // Without the entry neither end is extended.
    if (before || after)
        entries["Extend"] = dist_array{before, after};
}

// An Indexed space whose palette holds what these transfer functions make of its colours.
const dist_space& indexed_with_transfer(dist_state& state, const dist_space& space,
                                        const dist_applied_transfer& transfer) {
    const size_t n = space.base->components();
    std::string palette;
    // The palette has the components of one colour after another, so with three of them i = 4 is
    // the second component of the second colour. The values lie from 0 to 1 and are rounded to
    // bytes: 0.5 becomes 128.
    for (size_t i = 0; i < space.lookup.size(); ++i) {
        const auto sample = static_cast<uint8_t>(std::lround(space.lookup[i] * 255));
        palette += static_cast<char>(transfer(*space.base, i % n, sample));
    }
    return dist_indexed_space(state, *space.base, palette);
}

// The colours of the space as these transfer functions leave them.
dist_space with_transfer(const dist_space& space, const dist_applied_transfer& transfer) {
    dist_space result = space;
    result.base = &space.written();
    // Refers to both arguments, so they must live as long as the result or a copy of it. The
    // conversion comes first, because the tables belong to the components that are written.
    result.to_base = [&space, &transfer](dist_components& values) {
        space.convert(values);
        transfer.apply(space.written(), values);
    };
    return result;
}

} // namespace

rip_status dist_shading_write(dist_state& state, const pattern_record& pattern, dist_object*& result) {
    const shading_record& shading = *pattern.shading;
    const ps_value given = pattern.dictionary ? ps_dict_get(pattern.dictionary, "Shading"_n) : ps_no_value;
    const auto entry = [given](ps_value key) { return ps_dict_get(given, key); };
    // Put as a negation so that NaN is refused as well.
    if (shading.type == 1 && !(shading.data->domain[1] > 0 && shading.data->domain[3] > 0))
        return rip_status::rangecheck;

    const dist_space* space = nullptr;
    RETURN_IF_FAILED(dist_cspace_capture(state, shading.start_colour, space));
    const dist_applied_transfer* transfer = nullptr;
    RETURN_IF_FAILED(dist_transfer_to_apply(state, space->written(), transfer));
    // Declared out here because `space` may point to it until the end.
    dist_space transferred;
    // The component of an indexed space is an index, which no transfer function may change, so its
    // palette is changed instead. For other spaces the functions become a last step of the
    // conversion.
    if (transfer && space->written().kind == dist_space_kind::indexed) {
        space = &indexed_with_transfer(state, *space, *transfer);
    } else if (transfer) {
        transferred = with_transfer(*space, *transfer);
        space = &transferred;
    }

    dist_dict entries{{"ShadingType", shading.type}, {"ColorSpace", dist_cspace_value(state, space->written())}};
    if (shading.type < 4)
        add_geometry(shading, entries);
    // The job's own functions can stay only if their results are written unconverted. If copying
    // fails, that isn't an error: the same entry is filled by sampling.
    if (!shading.functions.empty() &&
        (!space->is_plain() || failed(copy_functions(state, entry("Function"_n), entries["Function"]))))
        RETURN_IF_FAILED(sample_functions(state, shading, *space, entries["Function"]));
    // Read with the number of components of the job's space, but written with that of the other: a
    // single tint that becomes CMYK gives four numbers. If the array can't be read, the entry is
    // left out.
    if (dist_components values{};
        shading.has_background && ps_get_float_array(entry("Background"_n), values.data(), shading.ncomps)) {
        space->convert(values);
        entries["Background"] = dist_numbers(std::span(values).first(space->written().components()));
    }
    // A right edge that lies left of the left one means that there is no box.
    if (pattern.bbox[2] >= pattern.bbox[0])
        entries["BBox"] = dist_numbers(pattern.bbox);
    if (shading.anti_alias)
        entries["AntiAlias"] = true;

    dist_object* object = &dist_obj_new(state, std::move(entries));
    // The mesh has to be in the object before that is written.
    if (shading.type >= 4)
        dist_shading_write_mesh(state, shading, *space, *object);
    RETURN_IF_FAILED(dist_obj_write_shared(state, object));
    // Set only now, so that the caller's pointer stays as it was after an error.
    result = object;
    return rip_status::ok;
}

} // namespace rip
