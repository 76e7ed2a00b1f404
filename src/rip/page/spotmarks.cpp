/*
 * Lets a mark in spot colours take the place of earlier ink in the same colours instead of mixing
 * with it. Before a mark is painted, begin_mark puts back saved pixels where the mark names all
 * inks of an older one, saves the pixels under the rest, and returns parts for the caller to
 * paint. The layers record which inks lie where, and `beneath` holds pixels in the writers' own
 * layout. So the writers have to keep their order and size until clear is called.
 */
#include "rip/page/spotmarks.h"

#include "rip/colour/overprint.h"
#include "rip/kernel/memory.h"
#include "rip/raster/spans.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace rip {
namespace {

// Fills spans with the pixels that another plane of the same layout has there.
struct copying_store {
    const word* row;
    const word* other;

    void some(word* at, uint64_t mask) const { *at = (*at & ~mask) | (other[at - row] & mask); }
    void all(word* at, int64_t count) const {
        std::memcpy(at, other + (at - row), static_cast<size_t>(count) * sizeof(word));
    }
};

void copy_pixels(const band_writer& from, const band_writer& to, const region& shape) {
    store_region(to, shape, [&](int32_t y, const uint8_t* line) {
        return copying_store{reinterpret_cast<const word*>(line), reinterpret_cast<const word*>(from.row(y))};
    });
}

// The result shares the writer's layout but points into `pixels`, so it holds until that vector is
// resized.
band_writer with_pixels(const band_writer& writer, std::vector<uint64_t>& pixels) {
    band_writer other = writer;
    other.buffer = reinterpret_cast<uint8_t*>(pixels.data());
    return other;
}

// The colorants that a Separation or DeviceN space names, also as the base of an Indexed space.
std::vector<ps_value> colorants_of_space(rip_context* ctx, ps_value space) {
    const auto element = [](ps_value array, uint32_t i) {
        return ps_is_array(array) && array.as<ps_array>()->length > i ? array.as<ps_array>()->items[i]
                                                                      : ps_value(ps_null);
    };
    if (element(space, 0).literal() == "Indexed"_n)
        space = element(space, 1);
    const ps_value named = element(space, 1);
    std::vector<ps_value> names;
    if (!ps_is_array(named))
        names.push_back(named);
    else
        names.assign(named.as<ps_array>()->begin(), named.as<ps_array>()->end());
    for (ps_value& name : names)
        name = ps_to_name(ctx, name).literal();
    return names;
}

// An empty result means that the mark has no spot ink to keep track of.
std::vector<ps_value> spot_inks(rip_context* ctx, const colour_record& c) {
    if (!sep_has_spots(ctx, c))
        return {};
    if (c.flags & cspace_separation)
        return {c.colorant};
    std::vector<ps_value> inks;
    if (c.flags & cspace_devicen)
        inks.assign(c.dn_names, c.dn_names + c.dn_count);
    else
        inks = colorants_of_space(ctx, c.space);
    std::erase_if(inks, [](ps_value name) {
        return colorant_process_index(name) != colorant_other || name == "None"_n || name == "LightCyan"_n ||
               name == "LightMagenta"_n;
    });
    return inks;
}

bool has_all(const std::vector<ps_value>& inks, const std::vector<ps_value>& wanted) {
    return std::ranges::all_of(wanted, [&](ps_value ink) { return std::ranges::find(inks, ink) != inks.end(); });
}

// `area` is replaced after the subtraction has succeeded, so a failure leaves it whole.
rip_status take_out(rip_context* ctx, ps_owner<region*>& area, region* part) {
    ps_owner rest(ctx, region_subtract(ctx, area, part, region_result::owned));
    if (!rest)
        return rip_status::VMerror;
    area = std::move(rest);
    return rip_status::ok;
}

} // namespace

rip_status spot_marks::forget(rip_context* ctx, region* shape) {
    for (layer& l : layers)
        if (!region_bbox_disjoint(l.area, shape))
            RETURN_IF_FAILED(take_out(ctx, l.area, shape));
    std::erase_if(layers, [](const layer& l) { return l.area->empty(); });
    return rip_status::ok;
}

rip_status spot_marks::begin_mark(rip_context* ctx, const std::vector<band_writer*>& writers, region* shape,
                                  const colour_record& colour, bool merges, std::vector<part>& parts) {
    ps_owner rest(ctx, region_share(ctx, shape));
    if (!rest)
        return rip_status::VMerror;
    // This part starts as the whole shape and loses what the loop below finds. `parts` has to come
    // in empty, because front() is taken to be this one.
    parts.push_back({std::move(rest), merges});
    const std::vector<ps_value> inks = spot_inks(ctx, colour);
    if (inks.empty())
        return forget(ctx, shape);

    beneath.resize(writers.size());
    // X is replaced by a mark in X and Y, but X and Y not by a mark in X, since Y would be lost.
    // `beneath` has its size here already: a layer exists only after an earlier call has saved
    // pixels.
    for (const layer& l : layers) {
        if (!merges || region_bbox_disjoint(l.area, shape) || !has_all(inks, l.inks))
            continue;
        const ps_owner common(ctx, region_intersect(ctx, l.area, shape, region_result::owned));
        if (!common)
            return rip_status::VMerror;
        parts.push_back({common, l.merges});
        RETURN_IF_FAILED(take_out(ctx, parts.front().area, common));
        for (size_t i = 0; i < writers.size(); ++i)
            copy_pixels(with_pixels(*writers[i], beneath[i]), *writers[i], *common);
    }
    // The replaced areas are no longer in front(), so their older pixels in `beneath` stay as the
    // base for later marks.
    for (size_t i = 0; i < writers.size(); ++i) {
        beneath[i].resize(static_cast<size_t>(writers[i]->size + 7) / 8);
        copy_pixels(*writers[i], with_pixels(*writers[i], beneath[i]), *parts.front().area);
    }
    // Cutting the shape out of the layers before the parts are added keeps the areas apart. If X
    // covers columns 0 to 10 and a mark in X and Y covers 5 to 15 with the same `merges`, X keeps
    // 0 to 5 and the new layer gets 5 to 15.
    RETURN_IF_FAILED(forget(ctx, shape));
    for (const part& p : parts) {
        if (p.area->empty())
            continue;
        const auto same =
            std::ranges::find_if(layers, [&](const layer& l) { return l.merges == p.merges && l.inks == inks; });
        if (same == layers.end()) {
            layers.push_back({p.area, inks, p.merges});
            continue;
        }
        ps_owner both(ctx, region_union(ctx, same->area, p.area, region_result::owned));
        if (!both)
            return rip_status::VMerror;
        same->area = std::move(both);
    }
    return rip_status::ok;
}

} // namespace rip
