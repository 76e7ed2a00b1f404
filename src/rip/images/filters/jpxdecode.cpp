// JPXDecode: JPEG 2000 images as rows of 8- or 16-bit samples, a row of tiles or a part of one at a time. What the file
// says of itself is left in the parameters under JPXVals.
#include "rip/images/filters/codecs.h"
#include "rip/images/filters/jpx.h"
#include "rip/images/filters/jpxreader.h"
#include "rip/images/filters/jpxtile.h"

#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/losses.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/objects.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace rip {

namespace {

// Turns a JPEG 2000 file into rows of interleaved samples. open reads all the data, chooses the
// pixel grid and the channels, and describes the result in the parameters; decode then hands out
// `rows` and calls decode_rows whenever they are used up. For each tile or part of one,
// decode_strip gets the samples, put looks them up in the palette and scales them, and
// repeat_neighbours fills the edges of coarse components. A soft mask is decoded in full during
// open, by the same helpers. Rows of tiles are taken from top to bottom, as state carries over
// between them.
class jpx_filter final : public decode_filter {
public:
    // Reads the whole source: the caller wants to know the image's kind at once.
    rip_status open(rip_context* ctx, ps_value params) {
        if (ps_file_gather(ctx, source_file(), data) != file_step::end)
            return rip_status::ioerror;
        try {
            file.emplace(data);
            image.emplace(file->codestream);
            damaged = image->is_damaged;
            // The order matters from here on: expected_colours needs `indexed`, choose_channels
            // needs both, and has_luminance and describe count the channels that were chosen.
            const ps_value space = ps_dict_get(params, "ColorSpace"_n);
            indexed = ps_is_array(space) && space.as<ps_array>()->length > 0 &&
                      space.as<ps_array>()->items[0].literal() == "Indexed"_n;
            is_stencil = ps_dict_get(params, "ImageMask"_n).is_true();
            choose_grid(ps_dict_get(params, "Width"_n));
            choose_channels(expected_colours(space));
            // Only without a colour space from the caller; otherwise the samples go out
            // unconverted. convert_to_rgb steps three samples at a time, hence the test of
            // colours().
            has_luminance = absent(space) && file->colour_method == jpx_colour_method::enumerated &&
                            file->colour_space == jpx_sycc_space && colours() == 3;
            return ps_is_dict(params) ? describe(ctx, params.as<ps_dict>()) : rip_status::ok;
        } catch (const jpx_trouble& trouble) {
            (void)fail(ctx, trouble.message);
            return rip_status::ioerror;
        }
    }

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        while (made < room.size()) {
            // True at the first call too, when both are 0. A row of tiles without pixels leaves
            // `rows` empty, and the loop goes on to the next one.
            if (next == rows.size()) {
                if (tile_row == image->tiles_down)
                    return file_step::end;
                try {
                    decode_rows();
                } catch (const jpx_trouble& trouble) {
                    return fail(ctx, trouble.message);
                }
                // `damaged` may be set since open, by the codestream or a soft mask. It is
                // reported once, with the first rows decoded after it.
                if (damaged && !std::exchange(damage_told, true))
                    rip_report_loss(ctx, {"A JPEG 2000 image is damaged; parts of it are wrong", nullptr});
                next = 0;
            }
            const size_t n = std::min(rows.size() - next, room.size() - made);
            std::copy_n(rows.data() + next, n, room.data() + made);
            next += n;
            made += n;
        }
        return file_step::ready;
    }

private:
    static constexpr size_t most_pixels = size_t{1} << 29; // of a soft mask, which lies in one piece of memory

    static bool absent(ps_value value) { return value == ps_no_value || value.is_null(); }

    // The number of components of the caller's colour space, or 0 when that isn't known.
    static int components_of(ps_value space) {
        if (space == "DeviceGray"_n)
            return 1;
        if (space == "DeviceRGB"_n)
            return 3;
        if (space == "DeviceCMYK"_n)
            return 4;
        if (!ps_is_array(space) || space.as<ps_array>()->length < 2)
            return 0;
        const ps_value kind = space.as<ps_array>()->items[0].literal(), details = space.as<ps_array>()->items[1];
        if (kind == "CalGray"_n || kind == "Separation"_n)
            return 1;
        if (kind == "CalRGB"_n || kind == "Lab"_n)
            return 3;
        if (kind == "DeviceN"_n && ps_is_array(details))
            return static_cast<int>(details.as<ps_array>()->length);
        int32_t count = 0;
        if (kind == "ICCBased"_n && details.is_object(type_pdf_stream))
            static_cast<void>(ps_get_int(ps_dict_get(details.as<pdf_stream>()->dictionary, "N"_n), &count));
        return count;
    }
    // The same for what the samples are delivered in. Without any colour space, their number has to tell it.
    int expected_colours(ps_value space) const {
        // Indices are one channel. With a palette in the file the channels are its columns, and 0
        // keeps choose_channels from taking one for opacity.
        if (indexed)
            return file->palette_columns == 0 ? 1 : 0;
        if (!absent(space))
            return components_of(space);
        if (const int own = file->colours())
            return own;
        // Two channels are taken as gray and opacity. Five give 4, so that choose_channels makes
        // the fifth the opacity.
        const size_t count = channels_of_file().size();
        return count == 2 ? 1 : static_cast<int>(std::min<size_t>(count, 4));
    }
    // Callers can read the samples as gray, RGB or CMYK whatever space they expect.
    static bool is_readable(int colours) { return colours == 1 || colours == 3 || colours == 4; }

    // Some encoders give all components the same subsampling, and the image the size of a component.
    void choose_grid(ps_value width) {
        const jpx_component& first = image->components[0];
        const bool alike = std::ranges::all_of(
            image->components, [&](const jpx_component& c) { return c.dx == first.dx && c.dy == first.dy; });
        // With all components at dx = 2 and an area from 0 to 200, a Width of 100 matches and each
        // sample becomes one pixel. With 200 it doesn't: common_dx stays 1 and each sample covers
        // two pixels. Only the width is compared.
        if (alike && width == ps_value::of_int(reduced(image->area, first.dx, first.dy).width())) {
            common_dx = first.dx;
            common_dy = first.dy;
        }
    }
    // Both ends are divided in the same way, so tiles that touch still touch afterwards: 0 to 5
    // and 5 to 12 become 0 to 3 and 3 to 6 with a step of 2.
    static jpx_rect reduced(const jpx_rect& area, int dx, int dy) {
        return {jpx_divide_up(area.x0, dx), jpx_divide_up(area.y0, dy), jpx_divide_up(area.x1, dx),
                jpx_divide_up(area.y1, dy)};
    }
    // Both areas are in pixels of the image that is delivered.
    jpx_rect image_area() const { return reduced(image->area, common_dx, common_dy); }
    jpx_rect tile_area(int number) const { return reduced(image->tile_area(number), common_dx, common_dy); }
    // Subsampling is counted from the delivered pixels here. The division leaves no rest, as the
    // common steps are either 1 or those of every component.
    jpx_component component(size_t number) const {
        jpx_component c = image->components[number];
        c.dx /= common_dx;
        c.dy /= common_dy;
        return c;
    }

    // A channel's samples are those of a component, or what a column of the palette has for them.
    struct channel {
        int component;
        int column; // -1 without a palette
        // Bits of a sample as stored; put scales from it. For indices choose_channels sets it to
        // the output's bits, which turns the scaling off.
        int depth;
    };
    channel component_channel(int number) const {
        return {number, -1, image->components[static_cast<size_t>(number)].precision};
    }
    channel palette_channel(int number, int column) const {
        return {number, column, file->palette_depths[static_cast<size_t>(column)]};
    }

    // The file counts its channels behind the palette.
    std::vector<channel> channels_of_file() const {
        const int components = static_cast<int>(image->components.size());
        std::vector<channel> all;
        if (file->palette_columns == 0) {
            for (int i = 0; i < components; ++i)
                all.push_back(component_channel(i));
            return all;
        }
        // One bad mapping discards all of them, as its component or column would be used as an
        // index later. Each column is then looked up with the first component.
        const bool is_sound = std::ranges::all_of(file->mappings, [&](const jpx_file::mapping& m) {
            return m.component < components && (!m.uses_palette || m.column < file->palette_columns);
        });
        if (is_sound && !file->mappings.empty()) {
            for (const jpx_file::mapping& m : file->mappings)
                all.push_back(m.uses_palette ? palette_channel(m.component, m.column) : component_channel(m.component));
            return all;
        }
        for (int i = 0; i < file->palette_columns; ++i)
            all.push_back(palette_channel(0, i));
        return all;
    }

    void choose_channels(int expected) {
        const std::vector<channel> all = channels_of_file();
        const int count = static_cast<int>(all.size());
        std::vector<std::pair<int, int>> places; // and numbers of channels
        for (const jpx_file::channel& c : file->channels) {
            if (c.number >= count)
                continue;
            if (c.kind == jpx_channel_kind::colour)
                places.emplace_back(c.place, c.number);
            else if (c.kind == jpx_channel_kind::opacity || c.kind == jpx_channel_kind::premultiplied_opacity)
                opacity = all[static_cast<size_t>(c.number)];
        }
        // Places decide the order, then channel numbers. Channels 0, 1, 2 at places 3, 2, 1 are
        // delivered as 2, 1, 0.
        std::stable_sort(places.begin(), places.end());
        for (const auto& [place, number] : places)
            channels.push_back(all[static_cast<size_t>(number)]);
        if (channels.empty()) {
            channels = all;
            // Some encoders add an opacity channel without defining it.
            const bool has_opacity = count == expected + 1;
            // Expecting 3, four channels become three and an opacity, and five lose the last one
            // as well. Expecting 1, two become gray and opacity, but three or four are all kept,
            // since callers can read them as RGB or CMYK. An expected 0 keeps everything.
            if (expected > 0 && (has_opacity || (count > expected && !(is_readable(expected) && is_readable(count))))) {
                opacity = all[static_cast<size_t>(expected)];
                channels.resize(static_cast<size_t>(expected));
            }
        }
        if (indexed) // The caller has a palette of its own.
            channels = {component_channel(channels[0].component)};
        int depth = 1;
        // The deepest shown channel decides for all: 8, 8 and 12 bits are all delivered in two
        // bytes. The opacity doesn't count and is scaled to fit.
        for (const channel& c : channels)
            depth = std::max(depth, c.depth);
        sample_bytes = depth > 8 ? 2 : 1;
        // Without this a 4-bit index 9 would be stretched to 153.
        if (indexed) // Other samples are brought to the full range.
            for (channel& c : channels)
                c.depth = static_cast<int>(8 * sample_bytes);
    }
    size_t colours() const { return channels.size(); }

    // Large tiles are decoded a part at a time. This many rows of a tile, and of the image, take a bounded memory.
    int32_t rows_at_once(const jpx_rect& tile) const {
        constexpr int64_t most_samples = 1 << 21, most_bytes = 1 << 28, fewest = 64;
        const int64_t row_bytes = int64_t{image_area().width()} * static_cast<int64_t>(colours() * sample_bytes);
        // Even the fewest rows must stay within a bound: a row may have up to 2^25 = 33554432
        // bytes.
        if (row_bytes * fewest > most_bytes * 8)
            throw jpx_trouble{"Image is too wide"};
        // A tile of 4096 columns and three components gets 2097152 / 12288 = 170 rows at a time.
        // If it has 128 rows, the clamp gives 128 and it is done at once. The result can exceed
        // the height of a tile below 64 rows, so callers cut it.
        const int64_t rows_of_tile = most_samples / std::max<int64_t>(tile.width() * std::ssize(image->components), 1);
        const int64_t rows_of_image = most_bytes / std::max<int64_t>(row_bytes, 1);
        return static_cast<int32_t>(std::clamp<int64_t>(std::min(rows_of_tile, rows_of_image), fewest,
                                                        std::max<int64_t>(tile.height(), fewest)));
    }

    // Decodes what a strip of a tile needs of some components.
    std::vector<jpx_samples> decode_strip(jpx_tile_decoder& tile, const jpx_rect& strip, std::span<const int> wanted) {
        // The first three components may be coded as a mixture that can only be undone with all of
        // them, so needing one means decoding all three.
        constexpr int colours_mixed = 3;
        const bool needs_colours = std::ranges::any_of(wanted, [](int c) { return c < colours_mixed; });
        std::vector<jpx_rows> rows_needed(image->components.size());
        for (int c = 0; c < std::ssize(rows_needed); ++c) {
            const jpx_rect& area = tile.area(static_cast<size_t>(c));
            const int dy = component(static_cast<size_t>(c)).dy;
            const bool is_needed = c < colours_mixed ? needs_colours : std::ranges::find(wanted, c) != wanted.end();
            if (area.empty() || !is_needed)
                continue;
            // Rows of the component that cover the strip: with dy = 2, pixel rows 64 to 127 need
            // rows 32 to 63. The clamps keep at least one row within the tile, even for a strip
            // that lies outside it, which borrow_first_sample relies on.
            const int32_t first = std::clamp(strip.y0 / dy, area.y0, area.y1 - 1);
            rows_needed[static_cast<size_t>(c)] = {first, std::clamp((strip.y1 - 1) / dy + 1, first + 1, area.y1)};
        }
        std::vector<jpx_samples> samples = tile.decode(rows_needed);
        // Taken out of the tile, so that its next strip doesn't add them again.
        block_ends.add(std::exchange(tile.ends, {}));
        damaged |= tile.is_damaged || block_ends.show_damage();
        if (tile.is_missing())
            for (const int c : wanted)
                std::ranges::fill(samples[static_cast<size_t>(c)].values, sample_of_missing_tile(c));
        return samples;
    }
    // Where the image begins between two samples of a coarse component, its first tiles may have none. They show the
    // first sample of the tiles that follow, as other first pixels do.
    void borrow_first_sample(int number, const jpx_rect& strip, int wanted, jpx_samples& samples) {
        if (!samples.area.empty())
            return;
        const jpx_component coarse = component(static_cast<size_t>(wanted));
        const jpx_rect whole = image_area();
        // The first position with a sample: an image that begins at 5 has its first one at 8 when
        // dx is 4. Tiles that end there or before have none.
        const int64_t x = int64_t{jpx_divide_up(whole.x0, coarse.dx)} * coarse.dx,
                      y = int64_t{jpx_divide_up(whole.y0, coarse.dy)} * coarse.dy;
        int follower = number;
        while (follower % image->tiles_across + 1 < image->tiles_across && tile_area(follower).x1 <= x)
            ++follower;
        while (follower + image->tiles_across < image->tiles_across * image->tiles_down && tile_area(follower).y1 <= y)
            follower += image->tiles_across;
        if (follower == number)
            return;
        // The strip lies beside or above this tile. decode_strip clamps its rows and
        // for_each_pixel its columns to the nearest ones that the tile has.
        jpx_tile_decoder tile = image->begin_tile(follower);
        samples = std::move(decode_strip(tile, strip, {&wanted, 1})[static_cast<size_t>(wanted)]);
    }
    // The tile shows white, and is opaque.
    int32_t sample_of_missing_tile(int number) const {
        // These are raw samples of the component, before palette and scaling. With 8 bits: 255 for
        // white or opaque, 0 for CMYK without ink, and 255 / 2 + 1 = 128 for a colour difference
        // of zero.
        const auto most =
            static_cast<int32_t>((int64_t{1} << image->components[static_cast<size_t>(number)].precision) - 1);
        if (opacity && opacity->component == number)
            return most;
        if (colours() == 4)
            return 0;
        return has_luminance && number > 0 ? most / 2 + 1 : most;
    }

    // Decodes the next row of tiles, or the next part of it, into `rows`.
    void decode_rows() {
        const jpx_rect whole = image_area();
        const size_t width = static_cast<size_t>(whole.width());
        const jpx_rect first = tile_area(tile_row * image->tiles_across);
        const size_t pixel = colours() * sample_bytes;
        const int32_t top = first.y0 + rows_done, end = std::min(first.y1, top + rows_at_once(first));
        // Stays true in the last part too, as that is shorter than the tile.
        const bool in_parts = end - top < first.height();
        rows.resize(width * static_cast<size_t>(end - top) * pixel);
        std::vector<int> shown; // components
        for (const channel& c : channels)
            shown.push_back(c.component);
        for (int i = 0; i < image->tiles_across; ++i) {
            const int number = tile_row * image->tiles_across + i;
            jpx_rect strip = tile_area(number);
            strip.y0 = top;
            strip.y1 = end;
            // In parts, the decoders of the whole row are kept until its last part. Otherwise each
            // is dropped after its tile, so that they don't pile up.
            if (rows_done == 0)
                tiles.push_back(image->begin_tile(number));
            jpx_tile_decoder& tile = in_parts ? tiles[static_cast<size_t>(i)] : tiles.back();
            std::vector<jpx_samples> samples = decode_strip(tile, strip, shown);
            // Tiles go from left to right because repeat_neighbours copies pixels of the tile
            // before. When two channels share a component, the second finds the borrowed samples
            // in place.
            for (size_t c = 0; c < channels.size(); ++c) {
                const size_t from = static_cast<size_t>(channels[c].component);
                borrow_first_sample(number, strip, channels[c].component, samples[from]);
                for_each_pixel(strip, samples[from], component(from), [&](int x, int y, int32_t value) {
                    const size_t at = static_cast<size_t>(y - top) * width + static_cast<size_t>(x - whole.x0);
                    put(rows.data() + at * pixel + c * sample_bytes, value, channels[c]);
                });
                repeat_neighbours(strip, tile.area(from), component(from), rows.data() + c * sample_bytes, pixel,
                                  last_row.empty() ? nullptr : last_row.data() + c * sample_bytes);
            }
            if (!in_parts)
                tiles.clear();
        }
        // Has to come before the conversion and the packing: repeat_neighbours copies from this
        // row into samples that have not been through either. Without new rows the older row
        // stays.
        if (!rows.empty()) // Low tiles may lie between two rows of a coarse image.
            last_row.assign(rows.end() - static_cast<ptrdiff_t>(width * pixel), rows.end());
        if (has_luminance)
            convert_to_rgb();
        if (is_stencil)
            pack_bits(width, pixel);
        rows_done = end - first.y0;
        if (end == first.y1) {
            tiles.clear();
            rows_done = 0;
            ++tile_row;
        }
    }

    // A sample of a coarse component covers several pixels. Where a tile begins between two of its samples, the first
    // pixels show that of the tile beside or above it. `line` is the channel's first sample in the strip's first row,
    // across the whole image, and `above` that in the row before, if there is one.
    void repeat_neighbours(const jpx_rect& strip, const jpx_rect& samples, const jpx_component& coarse, uint8_t* line,
                           size_t pixel, const uint8_t* above) const {
        if (coarse.dx == 1 && coarse.dy == 1)
            return;
        const auto first_pixel = [](int32_t sample, int step, int32_t end) {
            return static_cast<int32_t>(std::min<int64_t>(int64_t{sample} * step, end));
        };
        // First column with a sample of its own. With dx = 2 a tile that begins at 5 has its first
        // sample at 3 * 2 = 6, so pixel 5 takes the value of pixel 4 in the tile to the left.
        const int32_t first_x = first_pixel(samples.x0, coarse.dx, strip.x1), left = image_area().x0;
        const int32_t first_y = first_pixel(samples.y0, coarse.dy, strip.y1);
        const size_t row = static_cast<size_t>(image_area().width()) * pixel;
        // After the first row, `above` is the row just finished, so a copied row spreads down to
        // first_y.
        for (int32_t y = strip.y0; y < strip.y1; ++y, above = line, line += row) {
            // Rows before first_y are copied in full, later ones only up to first_x. At the left
            // edge of the image, a pixel that isn't copied from above keeps what for_each_pixel
            // gave it.
            const bool is_above = above && y < first_y;
            for (int32_t x = strip.x0; x < (is_above ? strip.x1 : first_x); ++x) {
                const size_t at = static_cast<size_t>(x - left) * pixel;
                if (is_above)
                    std::copy_n(above + at, sample_bytes, line + at);
                else if (x > left)
                    std::copy_n(line + at - pixel, sample_bytes, line + at);
            }
        }
    }

    // sYCC: red, green and blue as luminance and two differences.
    void convert_to_rgb() {
        const float most = sample_bytes == 2 ? 65535 : 255, middle = (most + 1) / 2;
        const auto get = [&](const uint8_t* at) {
            return static_cast<float>(sample_bytes == 2 ? at[0] << 8 | at[1] : at[0]);
        };
        for (size_t i = 0; i + 3 * sample_bytes <= rows.size(); i += 3 * sample_bytes) {
            uint8_t* pixel = rows.data() + i;
            const float y = get(pixel), blue = get(pixel + sample_bytes) - middle,
                        red = get(pixel + 2 * sample_bytes) - middle;
            // The list is computed in full before the first sample is overwritten. With y = 100
            // and red = 50 the first value is 170.1, which adding a half and cutting off rounds to
            // 170.
            for (const float value : {y + 1.402F * red, y - 0.344136F * blue - 0.714136F * red, y + 1.772F * blue}) {
                const auto sample = static_cast<uint32_t>(std::clamp(value + 0.5F, 0.0F, most));
                if (sample_bytes == 2)
                    *pixel++ = static_cast<uint8_t>(sample >> 8);
                *pixel++ = static_cast<uint8_t>(sample);
            }
        }
    }

    // The rows of a stencil have a bit for each pixel, as they have behind other filters.
    void pack_bits(size_t width, size_t pixel_bytes) {
        // Each row begins at a new byte: 10 pixels take 2 bytes, and pixel 9 is bit 0x40 of the
        // second.
        const size_t count = width ? rows.size() / (width * pixel_bytes) : 0, row_bytes = (width + 7) / 8;
        std::vector<uint8_t> packed(count * row_bytes);
        for (size_t y = 0; y < count; ++y)
            for (size_t x = 0; x < width; ++x)
                if (rows[(y * width + x) * pixel_bytes] > 127)
                    packed[y * row_bytes + x / 8] |= static_cast<uint8_t>(0x80 >> x % 8);
        rows = std::move(packed);
    }

    template<class F>
    static void for_each_pixel(const jpx_rect& tile, const jpx_samples& samples, const jpx_component& component,
                               F&& action) {
        if (samples.area.empty())
            return;
        for (int y = tile.y0; y < tile.y1; ++y) {
            // Pixels before the first sample get that sample for the moment; repeat_neighbours
            // replaces them where there is a neighbour.
            const int row = std::clamp(y / component.dy - samples.area.y0, 0, samples.area.height() - 1);
            const int32_t* line =
                samples.values.data() + static_cast<size_t>(row) * static_cast<size_t>(samples.area.width());
            // Columns match pixels one to one when dx is 1. With dx = 2 and samples from 3 on,
            // pixel 5 gives 2 - 3 = -1, clamped to 0, and pixel 8 gives 1.
            for (int x = tile.x0; x < tile.x1; ++x)
                action(x, y,
                       line[component.dx == 1
                                ? x - tile.x0
                                : std::clamp(x / component.dx - samples.area.x0, 0, samples.area.width() - 1)]);
        }
    }

    void put(uint8_t* to, int64_t value, const channel& of) const {
        if (of.column >= 0) {
            // read_palette_box refuses a palette without entries or columns, so the width is at
            // least 1 and `last` at least 0. Indices out of range show the nearest entry.
            const size_t width = file->palette_depths.size(), last = file->palette.size() / width - 1;
            const size_t entry = std::min(static_cast<size_t>(std::max<int64_t>(value, 0)), last);
            value = file->palette[entry * width + static_cast<size_t>(of.column)];
        }
        const int bits = static_cast<int>(8 * sample_bytes);
        if (of.depth != bits) {
            // The largest input gives the largest output, with rounding between: 9 of 4 bits
            // becomes (9 * 255 + 7) / 15 = 153, and 40000 of 16 bits becomes 156 in one byte.
            const int64_t most = (int64_t{1} << of.depth) - 1;
            value = (value * ((1 << bits) - 1) + most / 2) / most;
        }
        if (sample_bytes == 2)
            *to++ = static_cast<uint8_t>(value >> 8);
        *to = static_cast<uint8_t>(value);
    }

    // ----- JPXVals

    struct maker {
        rip_context* ctx;
        // Whether new objects go into global memory. It follows the parameters' dictionary, as a
        // global one may not refer to local objects.
        uint32_t global;
        void put(ps_dict* dict, ps_value key, ps_value value) const {
            if (value.is_error() || failed(ps_dict_put(ctx, dict, key, value)))
                throw std::bad_alloc();
        }
        ps_value array(std::initializer_list<ps_value> items) const {
            ps_array* made = ps_array_new(ctx, items.size(), global);
            if (!made)
                throw std::bad_alloc();
            std::copy(items.begin(), items.end(), made->items);
            return made;
        }
        ps_dict* dict() const {
            ps_dict* made = ps_dict_new(ctx, 8, global);
            if (!made)
                throw std::bad_alloc();
            return made;
        }
        ps_string* string(size_t length) const {
            ps_string* made = ps_string_new(ctx, length, global);
            if (!made)
                throw std::bad_alloc();
            return made;
        }
    };

    ps_value colour_space(const maker& make) const {
        const size_t count = colours();
        // An enumerated space goes first even when a profile is stored too. N is the number of
        // channels delivered, not what the profile says.
        if (file->colour_method != jpx_colour_method::enumerated && !file->profile.empty()) {
            ps_string* profile = make.string(file->profile.size());
            std::copy(file->profile.begin(), file->profile.end(), profile->bytes);
            ps_dict* dict = make.dict();
            make.put(dict, "Decode"_n, "JPXDecode"_n);
            make.put(dict, "N"_n, ps_value::of_int(static_cast<int64_t>(count)));
            make.put(dict, "P"_n, profile);
            return make.array({"ICCBased"_n, dict});
        }
        if (file->colour_method == jpx_colour_method::enumerated && file->colour_space == jpx_lab_space) {
            ps_dict* dict = make.dict();
            const auto real = [](float value) { return ps_value::of_real(value); };
            make.put(dict, "WhitePoint"_n, make.array({real(0.9505f), real(1), real(1.089f)}));
            make.put(dict, "Range"_n, make.array({real(-128), real(127), real(-128), real(127)}));
            return make.array({"Lab"_n, dict});
        }
        if (count == 4)
            return "DeviceCMYK"_n;
        return count == 3 ? "DeviceRGB"_n : "DeviceGray"_n;
    }

    rip_status describe(rip_context* ctx, ps_dict* params) {
        const ps_value mask = ps_dict_get(params, "SMaskInData"_n);
        if (mask.is_int() && (mask.integer() < 0 || mask.integer() > 2))
            return rip_status::rangecheck;
        const maker make{ctx, params->attributes & attr_global};
        ps_dict* values = make.dict();
        make.put(params, "JPXVals"_n, values);
        make.put(values, "Width"_n, ps_value::of_int(image_area().width()));
        make.put(values, "Height"_n, ps_value::of_int(image_area().height()));
        make.put(values, "BitsPerComponent"_n,
                 ps_value::of_int(is_stencil ? 1 : static_cast<int64_t>(8 * sample_bytes)));
        // The depth before scaling, such as 12 where BitsPerComponent says 16. For indices it
        // equals the output's bits.
        make.put(values, "BitsPerSample"_n, ps_value::of_int(channels[0].depth)); // in the data
        if (!indexed)
            make.put(values, "ColorSpace"_n, colour_space(make));

        // 1 and 2 are treated alike. The whole mask is decoded here, before the first row of the
        // image.
        if (mask.is_int() && mask.integer() > 0 && opacity)
            add_soft_mask(make, values, *opacity);
        return rip_status::ok;
    }

    void add_soft_mask(const maker& make, ps_dict* values, const channel& mask) {
        const jpx_rect whole = image_area();
        const size_t width = static_cast<size_t>(whole.width()), height = static_cast<size_t>(whole.height());
        if (width * height > most_pixels)
            throw jpx_trouble{"Image is too large"};
        ps_string* samples = make.string(width * height * sample_bytes);
        ps_dict* dict = make.dict();
        make.put(values, "SMask"_n, dict);
        make.put(dict, "DataSource"_n, samples);
        const size_t from = static_cast<size_t>(mask.component);
        // Row by row from the top left, so that the neighbours repeat_neighbours copies from are
        // finished. These decoders aren't shared with decode_rows, which begins the tiles anew.
        for (int i = 0; i < image->tiles_across * image->tiles_down; ++i) {
            const jpx_rect area = tile_area(i);
            jpx_tile_decoder tile = image->begin_tile(i);
            for (jpx_rect strip = area; strip.y0 < area.y1; strip.y0 = strip.y1) {
                strip.y1 = std::min(area.y1, strip.y0 + rows_at_once(area));
                std::vector<jpx_samples> decoded = decode_strip(tile, strip, {&mask.component, 1});
                borrow_first_sample(i, strip, mask.component, decoded[from]);
                for_each_pixel(strip, decoded[from], component(from), [&](int x, int y, int32_t value) {
                    const size_t at = static_cast<size_t>(y - whole.y0) * width + static_cast<size_t>(x - whole.x0);
                    put(samples->bytes + at * sample_bytes, value, mask);
                });
                const size_t row = width * sample_bytes;
                // Begins at the image's left edge, whatever the tile. The row above is in the same
                // string, so no last_row is needed, and only the image's first row has none.
                uint8_t* const line = samples->bytes + static_cast<size_t>(strip.y0 - whole.y0) * row;
                repeat_neighbours(strip, tile.area(from), component(from), line, sample_bytes,
                                  strip.y0 > whole.y0 ? line - row : nullptr);
            }
        }
        make.put(dict, "Subtype"_n, "Image"_n);
        make.put(dict, "ColorSpace"_n, "DeviceGray"_n);
        make.put(dict, "BitsPerComponent"_n, ps_value::of_int(static_cast<int64_t>(8 * sample_bytes)));
        make.put(dict, "Width"_n, ps_value::of_int(static_cast<int64_t>(width)));
        make.put(dict, "Height"_n, ps_value::of_int(static_cast<int64_t>(height)));
    }

    // The file's codestream and profile point into this, so it must not change after open, and it
    // is declared first to be destroyed last.
    std::vector<uint8_t> data;
    std::optional<jpx_file> file;
    std::optional<jpx_codestream> image;
    std::vector<channel> channels; // that are shown, in order
    std::optional<channel> opacity;
    int common_dx = 1, common_dy = 1; // The subsampling that all components share isn't undone.
    bool indexed = false;             // The caller wants the samples as they are, as indices of a palette.
    bool is_stencil = false;          // The caller wants bits.
    bool has_luminance = false;       // The samples are converted, as there is no such colour space in PDF.
    size_t sample_bytes = 1;

    std::vector<uint8_t> rows;     // of one row of tiles, or of a part of it
    std::vector<uint8_t> last_row; // of the rows before, as decoded
    size_t next = 0;
    int tile_row = 0;
    int32_t rows_done = 0;               // of the row of tiles
    std::vector<jpx_tile_decoder> tiles; // of a row that is decoded in parts
    jpx_block_ends block_ends;           // of the image so far
    bool damaged = false, damage_told = false;
};

} // namespace

ps_value jpx_filter_create(rip_context* ctx, ps_value source, ps_value params) {
    auto filter = std::make_unique<jpx_filter>();
    // Stays valid after the move below, which hands over the object without relocating it. open
    // reads through source_file(), so the file is made first.
    jpx_filter* body = filter.get();
    const ps_value made = filter_decode_new(ctx, std::move(filter), "JPXDecode"_n, 65536, source, params);
    if (!ps_is_file(made))
        return made;
    if (const rip_status error = body->open(ctx, params); failed(error)) {
        filter_drop_new(ctx, made, source);
        return error;
    }
    return made;
}

} // namespace rip
