/*
 * Keeps the compressed data of decoded JPEG images, so that an image drawn with the same samples
 * can be written with that data instead of being compressed again. `add` appends the data to one
 * spool and notes its position with the image's size and digest. `find` looks up a drawn image by
 * these and copies the data out. The `dist_state` methods at the end connect the store to the
 * job's filters.
 */
#include "rip/distiller/images/jpegstore.h"

#include "rip/distiller/images/compression.h"
#include "rip/distiller/images/strictdata.h"

#include <algorithm>

namespace rip {

// The bits of the grid don't count, so `add` can leave them out when it builds one for the
// comparison.
static bool has_size(const jpeg_image& image, const sample_grid& grid) {
    return image.width == grid.width && image.height == grid.height && image.ncomps == grid.ncomps;
}

void dist_jpeg_store::add(const jpeg_image& image, std::string_view data) {
    const bool is_known = std::ranges::any_of(places, [&](const place& known) {
        return has_size(known.image, {image.width, image.height, image.ncomps}) && known.image.samples == image.samples;
    });
    if (is_known)
        return;
    const dist_strict_data strict = dist_make_strict("DCTDecode", data);
    if (!strict.is_sound)
        return;
    // Most images are drawn right after they were decoded, so those that have gathered by then can go.
    constexpr int64_t most_bytes = int64_t{256} << 20;
    // The places point into the spool, so both are emptied together. The test precedes the write,
    // so the spool can exceed the limit by the last image added.
    if (spool.size() > most_bytes) {
        places.clear();
        spool.truncate(0);
    }
    const int64_t from = spool.size();
    spool.write(strict.front);
    spool.write(strict.data);
    places.push_back({image, from, spool.size() - from});
}

bool dist_jpeg_store::expects(const sample_grid& grid) const {
    // While a filter is still decoding, its image isn't among the places yet, so any size may turn
    // out to match.
    return is_decoding || std::ranges::any_of(places, [&](const place& known) { return has_size(known.image, grid); });
}

bool dist_jpeg_store::find(const sample_grid& grid, const sample_digest& samples, dist_state& state,
                           dist_image_stream& stream) {
    const auto found = std::ranges::find_if(places, [&](const place& known) {
        return has_size(known.image, grid) && known.image.samples.equals_or_inverts(samples);
    });
    if (found == places.end())
        return false;
    auto data = std::make_unique<dist_spool>(state);
    const rip_status status = spool.read(found->from, found->length, [&data](std::string_view piece) {
        data->write(piece);
        return data->status();
    });
    // The stream is changed only after this point, so a failed read leaves it as it was and the
    // image can be compressed as usual.
    if (failed(status))
        return false;
    stream.data = std::move(data);
    stream.entries["Filter"] = dist_name{"DCTDecode"};
    if (found->image.colour_transform)
        stream.entries["DecodeParms"] = dist_dict{{"ColorTransform", *found->image.colour_transform ? 1 : 0}};
    // The digests match only as inverses here, so a Decode of 1 0 for each component turns the
    // values round when they are read.
    if (!(found->image.samples == samples)) {
        dist_array inverted;
        for (int32_t i = 0; i < grid.ncomps; ++i)
            inverted.insert(inverted.end(), {1, 0});
        stream.entries["Decode"] = std::move(inverted);
    }
    return true;
}

// Other files than those that are read back get the compression that their parameters name.
bool dist_state::expect_jpeg_data() {
    const bool wanted = dist_is_for_reading(ctx) && !dist_saves_time(*this);
    if (wanted)
        part<dist_jpeg_store>().is_decoding = true;
    return wanted;
}

void dist_state::add_jpeg_data(const jpeg_image& image, std::string_view data) {
    part<dist_jpeg_store>().add(image, data);
}

} // namespace rip
