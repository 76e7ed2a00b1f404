/*
 * Works out which compression an image's samples get, from the job's parameters, the filter that
 * its data had and, where asked for, a score of its pixels. `of_class` or `of_rendered` makes a
 * `dist_compression`. If that has `by_smoothness` set, `choose_by` turns the score of a
 * `dist_smoothness` that has seen the rows into a filter name. `filter_for` comes last, since it
 * checks the name against the grid and falls back to Flate where the two don't fit.
 */
#include "rip/distiller/images/compression.h"

#include <algorithm>
#include <cstdlib>

namespace rip {
namespace {

// Filters cost more than they save for data of up to these bytes.
constexpr size_t too_small_to_compress = 128, too_small_for_dct = 384;
constexpr int32_t longest_dct_side = 65500;

// Both parameter sets are the same here, because a decoder has to undo the prediction with the
// very grid that the encoder used.
dist_filter with_predictor(std::string name, bool predictor, const sample_grid& grid) {
    if (!predictor)
        return {std::move(name)};
    const dist_dict params{
        {"Predictor", 2}, {"Columns", grid.width}, {"Colors", grid.ncomps}, {"BitsPerComponent", grid.bits}};
    return {std::move(name), params, params};
}

} // namespace

bool dist_saves_time(const dist_state& state) {
    return dist_ps_get(state.ctx, dist_system_dict(state.ctx, "QuorinDict"), "CompressesQuickly").is_true();
}

const dist_image_params& dist_image_params_of(const dist_params& params, dist_image_class kind) {
    if (kind == dist_image_class::mono)
        return params.mono_images;
    return kind == dist_image_class::gray ? params.gray_images : params.colour_images;
}

// Each pixel is compared crosswise with those to its left and above it.
void dist_smoothness::add_row(const uint8_t* row, const sample_grid& grid) {
    const size_t size = grid.row_bytes(), n = static_cast<size_t>(grid.ncomps);
    // The first row is compared with itself, and the first pixel of a row has itself as its left
    // neighbour. Stepping by `ncomps` bytes requires samples of 8 bits.
    const uint8_t* above = previous.empty() ? row : previous.data();
    constexpr double middle = 127.5;
    for (size_t at = 0; at < size; at += n) {
        const size_t left = at == 0 ? 0 : at - n;
        int difference = 0;
        // The combined value is 0 just when all components agree, and is at least the largest of
        // their sums: 5 and 2 give 7. It can exceed 255, hence the cap below.
        for (size_t c = 0; c < n; ++c)
            difference |= std::abs(row[at + c] - above[left + c]) + std::abs(row[left + c] - above[at + c]);
        if (difference == 0)
            ++flat_pixels;
        else if (difference > middle)
            sharp += std::min(difference, 255) - middle;
        else
            soft += middle - difference;
    }
    pixels += static_cast<uint64_t>(grid.width);
    previous.assign(row, row + size);
}

// With at most 90% flat pixels, one difference of 200 (sharp 72.5) and one of 10 (soft 117.5)
// score 72.5 / 235, about 0.31. A flat share of 95% would add 0.5. An image without soft
// differences, even an empty one, scores at least 1.
double dist_smoothness::score() const {
    const double flat = pixels == 0 ? 0 : static_cast<double>(flat_pixels) / static_cast<double>(pixels);
    return (soft == 0 ? 1 : sharp / (2 * soft)) + std::max(flat - 0.9, 0.0) * 10;
}

dist_compression dist_compression::of_class(const dist_params& params, dist_image_class kind,
                                            std::string_view preferred) {
    const dist_image_params& images = dist_image_params_of(params, kind);
    dist_compression result{images.encode ? images.filter : "", images.predictor};
    if (kind == dist_image_class::mono) {
        result.dictionary = "MonoImageDict";
        result.is_preferred =
            !preferred.empty() && preferred != "DCTEncode" && std::getenv("VEXA_ALLOW_PREFERRED_FOR_MONO");
    } else if (images.auto_filter) {
        result.dictionary = kind == dist_image_class::gray ? "GrayACSImageDict" : "ColorACSImageDict";
        result.is_preferred = !preferred.empty();
        result.by_smoothness = images.encode && preferred.empty();
    } else {
        result.dictionary = kind == dist_image_class::gray ? "GrayImageDict" : "ColorImageDict";
    }
    // The preferred filter replaces the parameters' one even if `encode` is off.
    if (result.is_preferred)
        result.filter = preferred;
    return result;
}

dist_compression dist_compression::of_rendered(const dist_params& params) {
    return {.filter = params.rendered_image_filter, .dictionary = "RenderedImageDict"};
}

void dist_compression::choose_by(const dist_state& state, const dist_smoothness& smoothness) {
    // A score of 0.31 gives Flate when `dom` is set, and DCT otherwise.
    const double threshold = state.ctx->dom ? 0.2 : 0.5;
    if (by_smoothness)
        filter = smoothness.score() > threshold ? "FlateEncode" : "DCTEncode";
    // A second call then leaves the filter as it was chosen.
    by_smoothness = false;
}

std::optional<dist_filter> dist_compression::filter_for(dist_state& state, const sample_grid& grid,
                                                        bool are_indices) const {
    const size_t bytes = grid.row_bytes() * static_cast<size_t>(grid.height);
    if (filter.empty() || bytes <= too_small_to_compress)
        return std::nullopt;
    if (filter == "CCITTFaxEncode" && grid.bits == 1 && grid.ncomps == 1) {
        const dist_dict params{{"Columns", grid.width}, {"K", -1}};
        return dist_filter{"CCITTFax", params, params};
    }
    // Samples that fail one of these tests go on to Flate below, as do those that CCITTFax can't
    // hold.
    if (filter == "DCTEncode" && !are_indices && grid.bits == 8 && grid.ncomps <= 4 && bytes > too_small_for_dct &&
        std::max(grid.width, grid.height) <= longest_dct_side) {
        const dist_dict* settings = state.params.stored.get(dictionary).as<dist_dict>();
        dist_filter dct{"DCT", settings ? *settings : dist_dict{}};
        dct.encode_params.merge({{"Columns", grid.width}, {"Rows", grid.height}, {"Colors", grid.ncomps}});
        return dct;
    }
    if (filter == "RunLengthEncode")
        return dist_filter{"RunLength", {{"RecordSize", 0}}};
    // Flate also stands in for a filter that doesn't suit the samples, and for LZW where a standard forbids it.
    const bool lzw = filter == "LZWEncode" && dist_pdfa_part(state) == 0 && dist_pdfx_part(state) == 0;
    // `Effort` goes into the encoder's parameters alone, as a reader of the file has no use for
    // it.
    dist_filter result = with_predictor(lzw ? "LZW" : "Flate", predictor, grid);
    if (!lzw && dist_saves_time(state))
        result.encode_params["Effort"] = 0;
    return result;
}

} // namespace rip
