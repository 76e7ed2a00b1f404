/*
 * Chooses the size and colour of a small picture at the end of each page, and has the pictures
 * drawn and written at the end of the job. In between, wanted_thumbnails in the job's state keeps
 * the formats by page number. For each of them write_thumbnails asks the host's draw function for
 * samples, and dist_thumbnail_write turns these to suit the page and links the image to it.
 * Without a host that draws, the job simply gets no thumbnails.
 */
#include "rip/distiller/document/thumbnails.h"

#include "rip/distiller/writer/writer.h"
#include "rip/graphics/gstate.h"

#include <algorithm>
#include <cmath>

namespace rip {
namespace {

constexpr double longest_side = 106; // Viewers expect no larger ones.

struct thumbnail {
    int32_t width = 0, height = 0, components = 0;
    std::vector<uint8_t> samples = {};
};

// The page's device pixels, reduced by a whole factor. MaxThumbnailMemory is reckoned against those pixels: with less
// than three bits for each there is no colour, and with less than one no thumbnail.
thumbnail choose_format(const dist_params& params, const page_params& page) {
    const double width = std::ceil(page.page_size[0] * page.resolution[0] / 72);
    const double height = std::ceil(page.page_size[1] * page.resolution[1] / 72);
    const double bits = 8.0 * params.max_thumbnail_memory / (width * height);
    // Written this way round, the test also catches the NaN of 0 / 0. A page without area but with
    // memory to spare passes and is dropped by note_thumbnail.
    if (!(bits >= 1))
        return {};
    const bool colour = !params.mono_thumbnails && bits >= 3;
    // A page of 612 by 792 pixels needs ceil(792 / 106) = 8, which gives 76 by 99. Colour with
    // fewer than 24 bits takes at least 24, which gives 25 by 33.
    const double factor = std::max(colour && bits < 24 ? 24.0 : 8.0, std::ceil(std::max(width, height) / longest_side));
    return {static_cast<int32_t>(width / factor), static_cast<int32_t>(height / factor), colour ? 3 : 1};
}

// Each column, read from the bottom up, becomes a row: ab, cd, ef turns into eca, fdb.
thumbnail turn_clockwise(const thumbnail& from) {
    thumbnail to{from.height, from.width, from.components};
    for (int32_t x = 0; x < from.width; ++x)
        for (int32_t y = from.height - 1; y >= 0; --y) {
            const auto pixel = from.samples.begin() + (y * from.width + x) * from.components;
            to.samples.insert(to.samples.end(), pixel, pixel + from.components);
        }
    return to;
}

// The host draws the pages when the job has ended, since only then can it read the job again.
struct wanted_thumbnails {
    std::map<int32_t, thumbnail> by_page; // They have no samples yet.
};

rip_status note_thumbnail(dist_content& content, dist_object&) {
    dist_state& state = content.state;
    if (!state.params.do_thumbnails)
        return rip_status::ok;
    if (const thumbnail picture = choose_format(state.params, *state.ctx->gs->page_device);
        picture.width > 0 && picture.height > 0)
        state.part<wanted_thumbnails>().by_page[state.current_page()] = picture;
    return rip_status::ok;
}

rip_status dist_thumbnail_write(dist_state& state, thumbnail picture, dist_object& page) {
    const int64_t* rotation = page.dict().get("Rotate").as<int64_t>();
    // The mask brings any multiple of 90 into 0 to 3 turns: 450 gives 5 & 3 = 1, and -90 gives -1
    // & 3 = 3.
    for (int64_t turns = rotation ? *rotation / 90 & 3 : 0; turns > 0; --turns)
        picture = turn_clockwise(picture);

    dist_object& image = dist_obj_new_stream(state);
    image.kind = dist_object_kind::thumbnail;
    image.always_compress = true;
    image.always_ascii85 = state.latched().optimize;
    image.dict().merge({{"Width", picture.width},
                        {"Height", picture.height},
                        {"BitsPerComponent", 8},
                        {"ColorSpace", dist_name{picture.components == 1 ? "DeviceGray" : "DeviceRGB"}}});
    image.stream->write(picture.samples.data(), picture.samples.size());
    page.dict()["Thumb"] = image;
    return dist_obj_write(state, image);
}

rip_status write_thumbnails(dist_state& state) {
    // find_part makes no part, so a job that noted no page ends here.
    const wanted_thumbnails* wanted = state.find_part<wanted_thumbnails>();
    const dist_thumbnail_source* source = state.find_part<dist_thumbnail_source>();
    if (!wanted || !source || !source->draw)
        return rip_status::ok;
    for (const auto& [number, format] : wanted->by_page) {
        const std::optional<int32_t> index = state.page_index(number);
        if (!index) // An error has ended the page.
            continue;
        thumbnail picture = format;
        picture.samples = source->draw(*index, picture.width, picture.height, picture.components);
        if (!picture.samples.empty())
            RETURN_IF_FAILED(dist_thumbnail_write(state, std::move(picture), dist_page_obj(state, number)));
    }
    return rip_status::ok;
}

} // namespace

const dist_area dist_thumbnails_area = {.page_end = note_thumbnail, .job_end = write_thumbnails};

} // namespace rip
