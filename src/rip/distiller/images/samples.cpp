/*
 * Takes the rows of an image or a mask, converts and downsamples them, and writes them into a
 * stream whose form may be settled only at the end. A begin method plans the work; add_row passes
 * rows through the converter and the downsampler to store, and finish adds missing rows and
 * completes the stream. The variant `way` tells where stored rows go: into a palette, a spool or
 * the encoder, and it changes only towards the encoder. While the rows are likely to be those of a
 * known JPEG image, they are held back before store.
 */
#include "rip/distiller/images/samples.h"

#include "rip/distiller/colour/prepare.h"
#include "rip/distiller/colour/requests.h"
#include "rip/graphics/gstate.h"
#include "rip/images/downsample.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

// Bits of OffDrunOptimizations.
constexpr int32_t no_palette = 0x1, no_fewer_bits = 0x200;
// The bitmap of a glyph stands in its procedure, where it costs no object of its own.
constexpr size_t largest_inline_glyph = 4096;
// A job that declares a vast image and gives next to no data shall not fill the disk with zeros.
constexpr size_t most_missing_bytes = size_t{1} << 28;

// Subsampling is kept whatever the image is. Bicubic is left for gray and colour images without a
// mask; plan_downsampling has ruled out `none` before.
downsample_method method_of(dist_downsampling setting, dist_image_class kind, bool is_masked) {
    if (setting == dist_downsampling::subsample)
        return downsample_method::subsample;
    // A spline would draw colours that the mask hides into those beside them.
    const bool averages = setting == dist_downsampling::average || kind == dist_image_class::mono || is_masked;
    return averages ? downsample_method::average : downsample_method::bicubic;
}

bool is_gray(const dist_space& space) {
    // One component alone doesn't make gray: it may be an index into a palette or the amount of
    // some ink.
    return space.is_black_ink || (space.components() == 1 && space.kind != dist_space_kind::indexed &&
                                  space.kind != dist_space_kind::separation && space.kind != dist_space_kind::devicen);
}

std::string preferred_filter_of(rip_context* ctx, const image_record& image) {
    return image.preferred_filter.is_name() ? std::string(ps_name_chars(ctx, image.preferred_filter)) : "";
}

} // namespace

rip_status dist_image_space(dist_content& content, const image_record& image, const dist_space*& space) {
    // A space given in the content goes before that of the image itself, and an image without
    // either counts as device gray.
    if (const ps_value given = dist_image_colour_space(content)) {
        RETURN_IF_FAILED(dist_without_waiting(content.ctx, dist_cspace_resource(content.state, given, space)));
    } else if (image.colour) {
        RETURN_IF_FAILED(dist_cspace_capture(content.state, *image.colour, space));
        RETURN_IF_FAILED(
            dist_without_waiting(content.ctx, dist_duotone_samples(content.state, image.colour->space, space)));
    } else {
        space = &dist_device_space(content.state, 1);
    }
    dist_see_colours(content, *space);
    return rip_status::ok;
}

// ----- planning

void dist_image_samples::plan_downsampling(const rip_matrix& to_device, dist_image_class kind, bool is_masked) {
    const dist_image_params& params = dist_image_params_of(state.params, kind);
    const page_params* page = content.ctx->gs->page_device;
    float x = 0, y = 0;
    if (!params.downsample || params.method == dist_downsampling::none || params.resolution <= 0 || !page ||
        !mtx_dtransform(to_device, 1, 1, x, y) || x == 0 || y == 0)
        return;
    // The diagonal of one sample on the page, in inches, gives the image's resolution. At 600 dots
    // per inch, a sample of 1 by 1 dots has hypot(1/600, 1/600) = 0.002357, and 1.4142 / 0.002357
    // is 600. If 300 is wanted, the ratio is 2, and a width of 1000 becomes 500.
    const double ratio = 1.4142 / std::hypot(x / page->resolution[0], y / page->resolution[1]) / params.resolution;
    if (!(ratio > 1))
        return;
    const auto width = static_cast<int32_t>(std::lround(source.width / ratio));
    const auto height = static_cast<int32_t>(std::lround(source.height / ratio));
    if (width == 0 || height == 0)
        return;
    grid = source.resized(width, height);
    downsampler = downsampler_new(method_of(params.method, kind, is_masked), source, width, height);
}

bool dist_image_samples::fits_inline() const {
    // This is the size before compression but after downsampling, so plan_downsampling has to come
    // first. A null space means a mask.
    const size_t bytes = grid.row_bytes() * static_cast<size_t>(grid.height);
    const bool is_glyph = !space && content.kind == dist_content_kind::glyph && bytes <= largest_inline_glyph;
    return (is_glyph || static_cast<int64_t>(bytes) < state.params.inline_image_threshold) &&
           (!space || space->kind == dist_space_kind::device) && !dist_image_must_be_object(content);
}

rip_status dist_image_samples::begin_mask(const image_record& image) {
    const bool stencil = image.kind == image_kind::stencil;
    source = grid = {image.mask_width, image.mask_height, 1, 1};
    // Only a stencil is downsampled or put inline; the mask that comes with an image keeps its
    // size.
    if (stencil)
        plan_downsampling(image.matrix, dist_image_class::mono, false);
    is_inline = stencil && fits_inline();
    // A glyph's procedure is compressed as a whole.
    if (!is_inline || content.kind != dist_content_kind::glyph)
        compression = dist_compression::of_class(state.params, dist_image_class::mono,
                                                 stencil ? preferred_filter_of(content.ctx, image) : "");
    stream.entries =
        dist_image_entries(grid.width, grid.height, image.mask_interpolate || (stencil && image.interpolate));
    dist_mask_entries(stream.entries, true);
    return open_encoder(grid, nullptr);
}

rip_status dist_image_samples::begin_samples(const image_record& image) {
    const dist_image_requests& requests = content.part<dist_image_requests>();
    const std::vector<dist_pending_image>& named = dist_pending_images(state);
    const bool is_named_mask = !named.empty() && named.back().is_soft_mask;
    const bool is_soft_mask = requests.is_soft_mask || is_named_mask;
    RETURN_IF_FAILED(dist_image_space(content, image, space));
    RETURN_IF_FAILED(converter.emplace().begin(state, image, *space, is_soft_mask));
    space = converter->space;
    source = grid = {image.width, image.height, static_cast<int32_t>(space->components()), 8};

    dist_image_class kind = dist_image_class::colour;
    if (is_gray(*space))
        kind = requests.monochrome ? dist_image_class::mono : dist_image_class::gray;
    preferred_filter = preferred_filter_of(content.ctx, image);
    compression = requests.rendered && kind != dist_image_class::mono
                      ? dist_compression::of_rendered(state.params)
                      : dist_compression::of_class(state.params, kind, preferred_filter);
    const bool indexed = space->kind == dist_space_kind::indexed;
    // A mean of indices would be the index of an unrelated colour: between 2 and 4 it is 3,
    // whatever colour that is.
    if (!indexed)
        plan_downsampling(image.matrix, kind, image.kind == image_kind::masked);
    thresholds = downsampler && kind == dist_image_class::mono;
    is_inline = image.kind == image_kind::image && fits_inline();
    // The digest can match only if the rows are the samples that came, with their 8 bits and in
    // full size.
    if (!is_inline && !downsampler && image.source_bits == 8 && converter->keeps_samples())
        look_for_jpeg();
    stream.entries = dist_image_entries(grid.width, grid.height, image.interpolate);

    if (indexed) {
        compression.by_smoothness = false;
        // hi is the last index: 15 means 16 values, which take 4 bits each.
        return open_encoder({grid.width, grid.height, 1, dist_bits_for(static_cast<size_t>(space->target[0].hi) + 1)},
                            space);
    }
    // Samples that came as bits go out as bits even when no colours are to be collected: that takes no search.
    // Masks that a job names itself keep the 8 bits of their samples.
    const bool bilevel = !is_named_mask && grid.ncomps == 1 &&
                         (thresholds || (image.ncomps == 1 && image.source_bits == 1 && !downsampler));
    const int32_t off = state.params.off_drun_optimizations;
    // Here no colours are collected. Bilevel rows escape the last condition, but not the first
    // two: an inline image, or fewer bits switched off.
    if (is_inline || off & no_fewer_bits || ((is_soft_mask || off & no_palette) && !bilevel)) {
        // Around the shapes that a mask cuts out, JPEG would leave specks of what it hides.
        compression.by_smoothness = is_soft_mask && compression.filter == "DCTEncode" && !compression.is_preferred;
        if (!compression.by_smoothness)
            return open_encoder(grid, space);
        way = std::make_unique<dist_spool>(state);
        return rip_status::ok;
    }
    way = std::make_unique<dist_palette_rows>(state, *space, grid, bilevel);
    may_index = !converter->was_cmyk && !is_soft_mask;
    return rip_status::ok;
}

void dist_image_samples::look_for_jpeg() {
    constexpr size_t most_held_bytes = size_t{1} << 28;
    dist_jpeg_store* store = state.find_part<dist_jpeg_store>();
    if (!store)
        return;
    // The digest is taken even if no JPEG image is expected. The rows then aren't held back but go
    // on as usual, and finish may still replace them.
    jpeg.emplace();
    if (store->expects(grid) && grid.row_bytes() * static_cast<size_t>(grid.height) <= most_held_bytes)
        jpeg->held = std::make_unique<dist_spool>(state);
    store->is_decoding = false;
}

// ----- rows

rip_status dist_image_samples::open_encoder(const sample_grid& form, const dist_space* form_space) {
    written = form;
    if (form_space) {
        stream.entries["ColorSpace"] = dist_cspace_value(state, *form_space);
        stream.entries["BitsPerComponent"] = form.bits;
    }
    stream.data = std::make_unique<dist_spool>(state);
    // This destroys what `way` held before, so callers that still need a palette or a spool move
    // it out first. The encoder writes into stream.data, which has to exist by now.
    const auto& encoder = way.emplace<encoded>(std::make_unique<dist_encoder>(state, *stream.data));
    const bool are_indices = form_space && form_space->kind == dist_space_kind::indexed;
    const std::optional<dist_filter> filter = compression.filter_for(state, form, are_indices);
    if (!filter)
        return rip_status::ok;
    dist_filter_declare(stream.entries, *filter);
    return encoder->open(*filter);
}

rip_status dist_image_samples::stop_collecting_colours() {
    const as_indices indices = std::move(std::get<as_indices>(way));
    if (compression.by_smoothness)
        way = std::make_unique<dist_spool>(state);
    else
        RETURN_IF_FAILED(open_encoder(grid, space));
    // The rows come back in the space and grid in which they were added. The row that was refused
    // isn't among them; store sends it afterwards.
    return indices->read(indices->unchanged_form(), [this](const uint8_t* row) { return send(row); });
}

rip_status dist_image_samples::send(const uint8_t* row) {
    if (const auto* waiting = std::get_if<unchanged>(&way)) {
        (*waiting)->write(row, grid.row_bytes());
        return (*waiting)->status();
    }
    // This packs the indices of an Indexed space. `scratch` is free for it: store fills it only
    // for thresholds, which need a downsampler, and an Indexed image has none.
    if (written.bits < grid.bits) {
        scratch.resize(written.row_bytes());
        dist_pack_samples(row, grid.row_samples(), written.bits, scratch.data());
        row = scratch.data();
    }
    return std::get<encoded>(way)->write(row, written.row_bytes());
}

rip_status dist_image_samples::store(const uint8_t* row) {
    ++rows_stored;
    if (converter)
        last_row.assign(row, row + grid.row_bytes());
    if (thresholds) {
        scratch.resize(grid.row_bytes());
        // An average of 127 becomes 0 and one of 128 becomes 255, so the palette sees two values
        // at most.
        std::transform(row, row + scratch.size(), scratch.begin(),
                       [](uint8_t sample) { return sample > 127 ? 255 : 0; });
        row = scratch.data();
    }
    // A row has to be counted here, whichever way it takes next, since finish chooses the filter
    // by all of them.
    if (compression.by_smoothness)
        smoothness.add_row(row, grid);
    if (const auto* indices = std::get_if<as_indices>(&way)) {
        if ((*indices)->add(row))
            return rip_status::ok;
        RETURN_IF_FAILED(stop_collecting_colours());
    }
    return send(row);
}

rip_status dist_image_samples::add_row(const uint8_t* row, const uint8_t* painted) {
    if (rows_taken == source.height)
        return rip_status::ok;
    ++rows_taken;
    if (converter)
        row = converter->convert(row);
    if (jpeg)
        jpeg->digest.add_row({row, grid.row_bytes()});
    if (jpeg && jpeg->held) {
        jpeg->held->write(row, grid.row_bytes());
        return jpeg->held->status();
    }
    if (!downsampler)
        return store(row);
    downsampler->take(row, painted);
    while (downsampler->ready())
        RETURN_IF_FAILED(store(downsampler->next()));
    return rip_status::ok;
}

// ----- the end

rip_status dist_image_samples::encode_indices() {
    const as_indices indices = std::move(std::get<as_indices>(way));
    const dist_palette_form form = indices->shortest_form(may_index);
    // One bit for each pixel without a palette is compressed as a mono image, whatever class was
    // planned at first.
    if (form.space == space && form.grid.bits == 1 && form.grid.ncomps == 1)
        compression = dist_compression::of_class(state.params, dist_image_class::mono, preferred_filter);
    RETURN_IF_FAILED(open_encoder(form.grid, form.space));
    const encoded& encoder = std::get<encoded>(way);
    // These rows are already packed as the form wants them, so they bypass send.
    return indices->read(form, [&](const uint8_t* row) { return encoder->write(row, written.row_bytes()); });
}

rip_status dist_image_samples::encode_unchanged() {
    const unchanged rows = std::move(std::get<unchanged>(way));
    RETURN_IF_FAILED(open_encoder(grid, space));
    const encoded& encoder = std::get<encoded>(way);
    return rows->read([&](std::string_view bytes) { return encoder->write(bytes.data(), bytes.size()); });
}

rip_status dist_image_samples::store_held() {
    std::string row;
    const std::unique_ptr<dist_spool> rows = std::move(jpeg->held);
    return rows->read([&](std::string_view piece) {
        while (!piece.empty()) {
            // Pieces from the spool needn't end where rows do. With rows of 300 bytes, a piece of
            // 1000 gives three rows and leaves 100 bytes, which the first 200 of the next piece
            // complete.
            const std::string_view part = piece.substr(0, grid.row_bytes() - row.size());
            row += part;
            piece.remove_prefix(part.size());
            if (row.size() == grid.row_bytes()) {
                RETURN_IF_FAILED(store(reinterpret_cast<const uint8_t*>(row.data())));
                row.clear();
            }
        }
        return rip_status::ok;
    });
}

rip_status dist_image_samples::finish(dist_image_stream& result) {
    // The digest has to cover all rows to match. If it does, the stream of the JPEG image becomes
    // the result, and the rows gathered so far are dropped.
    if (jpeg && rows_taken == grid.height) {
        dist_image_stream original;
        original.entries = dist_image_entries(grid.width, grid.height, stream.entries.has("Interpolate"));
        if (state.part<dist_jpeg_store>().find(grid, jpeg->digest, state, original)) {
            original.entries["ColorSpace"] = dist_cspace_value(state, *space);
            original.entries["BitsPerComponent"] = grid.bits;
            result = std::move(original);
            return result.data->status();
        }
    }
    if (jpeg && jpeg->held)
        RETURN_IF_FAILED(store_held());
    if (static_cast<size_t>(grid.height - rows_stored) * grid.row_bytes() > most_missing_bytes)
        return rip_status::limitcheck;
    // A pixel of the page that the last row covers in part may show the one below it.
    std::vector<uint8_t> missing = std::move(last_row);
    // `last_row` is empty for a mask, or if no row has come, and this then gives a row of zeros.
    // Otherwise the size is right already.
    missing.resize(grid.row_bytes());
    // This counts the rows stored, which after downsampling are fewer than those taken. store also
    // assigns to last_row, so the row it is given here must not lie in there.
    while (rows_stored < grid.height)
        RETURN_IF_FAILED(store(missing.data()));
    // By now the last row has been counted, and the filter has to be chosen before open_encoder
    // asks for it below.
    compression.choose_by(state, smoothness);
    if (std::holds_alternative<as_indices>(way))
        RETURN_IF_FAILED(encode_indices());
    else if (std::holds_alternative<unchanged>(way))
        RETURN_IF_FAILED(encode_unchanged());
    const encoded encoder = std::move(std::get<encoded>(way));
    // Closing comes before the status is read, so that a failure while the last bytes are written
    // isn't missed.
    RETURN_IF_FAILED(encoder->close());
    result = std::move(stream);
    return result.data->status();
}

} // namespace rip
