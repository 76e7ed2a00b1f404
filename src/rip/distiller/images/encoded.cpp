// Images whose data is compressed already: it is copied as it is, which loses neither quality nor time.
#include "rip/distiller/colour/spaces.h"
#include "rip/distiller/images/compression.h"
#include "rip/distiller/images/strictdata.h"
#include "rip/distiller/images/xobjects.h"
#include "rip/distiller/writer/encoder.h"

#include <cmath>
#include <algorithm>

namespace rip {
namespace {

// The only element stands for the list.
void put_list(dist_dict& entries, std::string_view key, const dist_array& list) {
    // A list without entries counts as all null too, so unfiltered data gets no Filter key, which
    // `dist_image_write_encoded` relies on. In a longer list the nulls stay, because filters and
    // parameters are matched by position.
    if (!std::ranges::all_of(list, &dist_value::is_null))
        entries[key] = list.size() == 1 ? list[0] : list;
}

// Returns `handled` if the image is needed as rows after all.
rip_status copy_source(dist_state& state, const dist_encoded_source& source, dist_image_stream& stream) {
    const dist_array filters = dist_filter_list(source.filter);
    const auto* only = filters.size() == 1 ? filters[0].as<dist_name>() : nullptr;
    const dist_strict_data strict = dist_make_strict(only ? only->text : "", source.data, dist_pdfa_part(state));
    // Nothing has been put into the stream yet, so the caller can fall back to rows.
    if (!strict.is_sound)
        return rip_status::handled;
    // This replaces the depth that `describe_samples` may have entered, so that function has to
    // run first. It also assigns the whole dictionary anew.
    if (strict.depth)
        stream.entries["BitsPerComponent"] = strict.depth;
    dist_array parameters = dist_filter_list(source.decode_parms);
    // Equal lengths let the loop use one index for a filter and its parameters. Surplus parameters
    // are dropped.
    parameters.resize(filters.size());
    for (size_t i = 0; i < filters.size(); ++i) {
        if (!filters[i].as<dist_name>())
            return rip_status::typecheck;
        if (!filters[i].is_name("JBIG2Decode") || source.jbig2_globals.empty())
            continue;
        // JBIG2Decode finds its global segments through a reference to a separate stream, so they
        // become an object of their own. The filter's parameters are made a dictionary if they
        // aren't one, to have a place for that reference.
        dist_object* globals = &dist_obj_new_stream(state);
        globals->never_compress = true;
        globals->stream->write(source.jbig2_globals);
        RETURN_IF_FAILED(dist_obj_write_shared(state, globals));
        if (!parameters[i].as<dist_dict>())
            parameters[i] = dist_dict{};
        (*parameters[i].as<dist_dict>())["JBIG2Globals"] = globals;
    }
    put_list(stream.entries, "Filter", filters);
    put_list(stream.entries, "DecodeParms", parameters);
    stream.data = std::make_unique<dist_spool>(state);
    // `front` belongs before the rest of the data, so the order of these two writes matters. Their
    // failures show in the status returned below.
    stream.data->write(strict.front);
    stream.data->write(strict.data);
    return stream.data->status();
}

// Fills the entries that tell a reader how to interpret the samples. It returns `handled` if the
// colour space can't be written without converting samples, which copied data rules out.
rip_status describe_samples(dist_content& content, const dist_encoded_image& encoded, dist_dict& entries) {
    dist_state& state = content.state;
    const image_record& image = encoded.image;
    const auto n = static_cast<size_t>(image.ncomps);
    entries = dist_image_entries(image.width, image.height, image.interpolate);
    const dist_space* space = nullptr;
    if (image.colour) {
        RETURN_IF_FAILED(dist_cspace_capture(state, *image.colour, space));
        if (space->to_base) // the samples would have to be converted
            return rip_status::handled;
        dist_see_colours(content, *space);
        entries["ColorSpace"] = dist_cspace_value(state, *space);
    }
    if (image.bits != 0)
        entries["BitsPerComponent"] = image.bits;
    if (image.decode) {
        dist_array decode;
        // Decode holds a low and a high value for each component, so `i / 2` is the component.
        // Where the written space has another range than the job's, a value keeps its relative
        // place: a share of 0.25 in a target of -1 to 1 becomes -0.5.
        for (size_t i = 0; i < 2 * n; ++i) {
            const bool remaps = space && !space->is_plain() && i / 2 < space->components();
            decode.emplace_back(remaps ? std::lerp(space->target[i / 2].lo, space->target[i / 2].hi,
                                                   space->source[i / 2].share_of(image.decode[i]))
                                       : image.decode[i]);
        }
        entries["Decode"] = std::move(decode);
    }
    // The record has a lowest value and a range, while the Mask array wants the lowest and
    // highest: 10 with range 5 becomes 10 15.
    if (image.key_low && image.key_range) {
        dist_array key;
        for (size_t i = 0; i < n; ++i)
            key.insert(key.end(), {image.key_low[i], image.key_low[i] + image.key_range[i]});
        entries["Mask"] = std::move(key);
    }
    if (encoded.smask_in_data > 0)
        entries["SMaskInData"] = encoded.smask_in_data;
    return rip_status::ok;
}

} // namespace

// Prepares the mask first, then the samples, and passes both on only when they are complete. If
// either yields `handled`, the function returns before `dist_image_write`, so the image isn't
// written twice when its rows follow.
rip_status dist_image_write_encoded(dist_content& content, const dist_encoded_image& encoded) {
    const image_record& image = encoded.image;
    dist_image_stream samples, mask;
    if (!encoded.mask.data.empty() || image.kind == image_kind::stencil) {
        mask.entries = dist_image_entries(image.mask_width, image.mask_height, image.mask_interpolate);
        dist_mask_entries(mask.entries, encoded.mask_paints_ones);
        if (const rip_status status = copy_source(content.state, encoded.mask, mask); status != rip_status::ok)
            return status;
        // An empty filter name means that mono images are to stay uncompressed. Otherwise a mask
        // that came without a filter gets Flate, whichever filter the parameters name.
        const bool compresses =
            !dist_compression::of_class(content.state.params, dist_image_class::mono, "").filter.empty();
        if (compresses && !mask.entries.has("Filter"))
            RETURN_IF_FAILED(dist_filter_apply(content.state, mask.entries, mask.data, {"Flate"}));
    }
    // A stencil has no samples besides its mask, so the mask takes their place as the image's own
    // data.
    if (image.kind == image_kind::stencil)
        return dist_image_write(content, image, std::move(mask), {});
    if (const rip_status status = describe_samples(content, encoded, samples.entries); status != rip_status::ok)
        return status;
    if (const rip_status status = copy_source(content.state, encoded.samples, samples); status != rip_status::ok)
        return status;
    // This has to follow `describe_samples`, whose ColorSpace it overrides: a soft mask must be
    // DeviceGray.
    if (content.part<dist_image_requests>().is_soft_mask)
        samples.entries["ColorSpace"] = dist_name{"DeviceGray"};
    return dist_image_write(content, image, std::move(samples), std::move(mask));
}

} // namespace rip
