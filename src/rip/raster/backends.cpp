// Where finished planes go: the host's own buffers, plain files, or nowhere.
#include "rip/raster/backend.h"

#include "rip/kernel/context.h"
#include "rip/kernel/filter.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/scanner.h"
#include "rip/raster/backendfiles.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <string_view>
#include <vector>

namespace rip {

// ----- the host's buffers

namespace {

// ";buffers=0,1,2;strides=..." : one item for each plane, or several sets of planes that pages take in turn.
struct memory_options {
    // The lists run in parallel: item k of each belongs to buffer k. After read_memory_options has
    // succeeded, buffers and strides are equally long and not empty, and the other two are empty
    // or of that same length.
    std::vector<uint8_t*> buffers;
    std::vector<int> strides, pixel_strides, inverts;
    // Stays 0 unless the string gives it. It serves to check the other options; the depth that is
    // written comes from plane_info.
    int bits = 0;
    bool swap_bytes = false;
};

// Reads whole numbers with single commas between them, so "0,1,2" gives three items. Empty text, a
// comma at the end, a blank or a number too large for an int is an error, and then `items` may
// hold the numbers before it.
rip_status read_list(std::string_view text, std::vector<int>& items) {
    items.clear();
    const char *at = text.data(), *const end = at + text.size();
    for (;;) {
        int item = 0;
        const auto [rest, error] = std::from_chars(at, end, item);
        // An address would otherwise pass for the number that it begins with.
        if (error != std::errc() || (rest < end && *rest != ','))
            return rip_status::configurationerror;
        items.push_back(item);
        if (rest == end)
            return rip_status::ok;
        at = rest + 1;
    }
}

// Takes the options one by one, each from its ';' up to the next. Text before the first ';' and
// options of unknown names are passed over. The lists can come in any order, so their lengths are
// compared only after the loop.
rip_status read_memory_options(rip_context* ctx, const char* text, memory_options& options) {
    const std::string_view all(text);
    for (size_t at = all.find(';'); at != std::string_view::npos;) {
        const size_t next = all.find(';', at + 1);
        // The last option has no ';' behind it; npos as the length then takes all that is left.
        const std::string_view option = all.substr(at + 1, next == std::string_view::npos ? next : next - at - 1);
        const auto value_of = [&](std::string_view key) { return option.substr(key.size()); };
        rip_status status = rip_status::ok;
        if (option.starts_with("buffers=")) {
            std::vector<int> numbers;
            status = read_list(value_of("buffers="), numbers);
            // A second "buffers=" replaces the first instead of adding to it, as read_list does
            // for the other lists.
            options.buffers.clear();
            for (int number : numbers) {
                options.buffers.push_back(output_host_buffer(ctx, number));
                // A number for which the host has lent no buffer ends the reading here, so the
                // planes get no null pointer from this list.
                if (!options.buffers.back())
                    return rip_status::configurationerror;
            }
        } else if (option.starts_with("strides=")) {
            status = read_list(value_of("strides="), options.strides);
        } else if (option.starts_with("pstrides=")) {
            status = read_list(value_of("pstrides="), options.pixel_strides);
        } else if (option.starts_with("inverts=")) {
            status = read_list(value_of("inverts="), options.inverts);
        } else if (option.starts_with("bits=")) {
            double bits;
            // `at` is the place of the ';', and "bits=" has five letters, so the number begins six
            // further on. The clamp comes before the cast because a double beyond the range of int
            // has no defined conversion.
            if (ps_parse_option_number(ctx, text + at + 6, &bits))
                options.bits = static_cast<int>(std::clamp(bits, -1.0, 1000.0));
        } else if (option == "bswap") {
            options.swap_bytes = true;
        }
        if (status != rip_status::ok)
            return status;
        at = next;
    }

    const size_t n = options.buffers.size();
    // Buffers and strides are required, one stride for each buffer. The other lists may be left
    // out, but not be of another length.
    if (n == 0 || options.strides.size() != n ||
        (!options.pixel_strides.empty() && options.pixel_strides.size() != n) ||
        (!options.inverts.empty() && options.inverts.size() != n))
        return rip_status::configurationerror;
    // With pixels side by side the depth need not be given, except that swapping bytes demands an
    // explicit bits=16.
    if (options.pixel_strides.empty())
        return options.swap_bytes && options.bits != 16 ? rip_status::configurationerror : rip_status::ok;
    // Pixels that lie apart are placed by whole bytes, which rules out depths below 8. A sample of
    // one byte has nothing to swap.
    if ((options.bits != 8 && options.bits != 16) || (options.bits == 8 && options.swap_bytes))
        return rip_status::configurationerror;
    // For example, bits=16 with pstrides=2,2 leaves no gaps, so the list is dropped and the planes
    // take the faster copy(). A single stride that differs keeps the whole list.
    if (std::all_of(options.pixel_strides.begin(), options.pixel_strides.end(),
                    [&](int stride) { return stride == options.bits / 8; }))
        options.pixel_strides.clear(); // the pixels lie side by side anyway
    return rip_status::ok;
}

// Writes rows straight into memory that the host owns and this class does not free. The buffer
// must stay valid while the plane is in use and have room for `height` rows, `stride` bytes apart.
// Since nothing is held back, finish() has nothing to do, and dropping the plane early leaves the
// rows already written where they are.
class memory_plane final : public raster_plane {
public:
    uint8_t* buffer; // the page's top row
    int64_t stride;
    int pixel_stride = 0; // 0: side by side
    bool invert, swap_bytes;
    int32_t width, height, bits;
    // Counts the rows written so far over all bands. Device coordinates do not enter into it: the
    // first row to arrive goes to the top of the buffer, whatever its y.
    int32_t next_row = 0; // The area that is written may begin anywhere on the page.

    rip_status write_rows(rip_context*, const band_writer& band, int32_t y0, int32_t y1) override {
        // Device rows count upwards, so y1 - 1 is the band's top row, and adding band.stride leads
        // down the page.
        const uint8_t* from = band.row(y1 - 1);
        uint8_t* to = buffer + next_row * stride;
        // Rows beyond the plane's height are left out without an error, which keeps the writing
        // inside the buffer's rows.
        for (int32_t y = y1; y > y0 && next_row < height; --y, ++next_row, from += band.stride, to += stride) {
            if (!pixel_stride)
                copy(from, to);
            else if (bits == 8)
                scatter<1>(from, to);
            else
                scatter<2>(from, to);
        }
        return rip_status::ok;
    }
    rip_status finish(rip_context*) override { return rip_status::ok; }

private:
    void copy(const uint8_t* from, uint8_t* to) const {
        // Rounded up to whole bytes: 10 pixels of 1 bit take 2.
        const int64_t n = (int64_t{bits} * width + 7) / 8;
        // The row is converted straight into the buffer, and the steps below then work on it in
        // place. The source stride can be 0 because there is just one row.
        if (bits < 8) {
            rows_to_file_order(from, 0, to, bits, width, 1);
            from = to;
        }
        const uint8_t flip = invert ? 0xFF : 0;
        if (swap_bytes) {
            for (int64_t i = 0; i + 1 < n; i += 2) {
                // Kept aside because `from` and `to` may be the same row, where the next line
                // would overwrite it.
                const uint8_t low = from[i];
                to[i] = from[i + 1] ^ flip;
                to[i + 1] = low ^ flip;
            }
        } else if (invert) {
            for (int64_t i = 0; i < n; ++i)
                to[i] = from[i] ^ 0xFF;
        } else if (from != to) {
            std::memcpy(to, from, static_cast<size_t>(n));
        }
    }
    // Puts each sample `pixel_stride` bytes behind the one before and leaves the bytes between
    // alone, so several planes can share one interleaved buffer. With a stride of 4 and one byte
    // for each sample, pixels 0, 1 and 2 go to offsets 0, 4 and 8.
    template<int bytes> void scatter(const uint8_t* from, uint8_t* to) const {
        const uint8_t flip = invert ? 0xFF : 0;
        // For two bytes this is 1, and i ^ 1 exchanges offsets 0 and 1. For one byte it is 0
        // either way.
        const int swap = swap_bytes ? bytes - 1 : 0;
        for (int32_t x = 0; x < width; ++x, from += bytes, to += pixel_stride)
            for (int i = 0; i < bytes; ++i)
                to[i] = from[i ^ swap] ^ flip;
    }
};

class memory_output final : public raster_output {
public:
    memory_options options;
    // Goes on counting from page to page. With 8 buffers and 4 planes a page, the first page takes
    // buffers 0 to 3, the second 4 to 7, and the third 0 to 3 again.
    size_t opened = 0; // planes, over all pages

    rip_status begin_plane(rip_context*, const plane_info& info, std::unique_ptr<raster_plane>& plane) override {
        const int bits = info.bits_per_pixel;
        const bool apart = !options.pixel_strides.empty();
        // Checked before `opened` is raised, so a plane that is refused uses up no buffer.
        if ((bits != 1 && bits != 4 && bits != 8 && bits != 16) || (apart && bits < 8))
            return rip_status::configurationerror;
        // The division needs at least one buffer; memory_open hands out no output without one.
        const size_t n = options.buffers.size(), k = opened++ % n;
        auto made = std::make_unique<memory_plane>();
        made->buffer = options.buffers[k];
        made->stride = options.strides[k];
        made->pixel_stride = apart ? options.pixel_strides[k] : 0;
        // Without a list, exactly four buffers mean inverted samples, and any other number means
        // samples as they are.
        made->invert = options.inverts.empty() ? n == 4 : options.inverts[k] != 0;
        // One bit turns the choice round, even one from the list: four buffers without "inverts="
        // are written as they are at 1 bit, and three are inverted.
        made->invert ^= bits == 1;
        made->swap_bytes = options.swap_bytes;
        made->width = info.width;
        made->height = info.height;
        made->bits = bits;
        plane = std::move(made);
        return rip_status::ok;
    }
    bool takes_colour_numbers() const override { return true; } // the host laid its buffers out for 16 bits
};

// `output` is set only when all the options are valid; otherwise the caller's pointer is left as
// it was.
rip_status memory_open(rip_context* ctx, const char*, const char* options, std::unique_ptr<raster_output>& output) {
    auto made = std::make_unique<memory_output>();
    const rip_status status = read_memory_options(ctx, options, made->options);
    if (status == rip_status::ok)
        output = std::move(made);
    return status;
}

// ----- nowhere

class no_plane final : public raster_plane {
    // Answers ok to everything, so a page runs through the same calls as with a real output, but
    // its pixels go nowhere.
    rip_status write_rows(rip_context*, const band_writer&, int32_t, int32_t) override { return rip_status::ok; }
    rip_status finish(rip_context*) override { return rip_status::ok; }
};

class no_output final : public raster_output {
    rip_status begin_plane(rip_context*, const plane_info&, std::unique_ptr<raster_plane>& plane) override {
        plane = std::make_unique<no_plane>();
        return rip_status::ok;
    }
};

// Format and options are not looked at, so a faulty option string is no error here.
rip_status discard_open(rip_context*, const char*, const char*, std::unique_ptr<raster_output>& output) {
    output = std::make_unique<no_output>();
    return rip_status::ok;
}

// ----- raw samples behind a short header

class raw_plane final : public file_plane {
public:
    using file_plane::file_plane;

private:
    // Makes file_plane::write_rows leave out samples_to_file_order. Channels therefore keep the
    // order they have in the band, and light is not turned into ink.
    bool keeps_plate_order() const override { return true; }
    // Deep colours have their high bytes first.
    void finish_row(uint8_t* row, int64_t bytes) override {
        // The test is on the channel and not on the pixel: 16, 48 and 64 bits are swapped, but 32
        // is four channels of 8 and stays. Bytes 34 12 become 12 34.
        if (channels_of(bits).bits == 16)
            for (int64_t i = 0; i + 1 < bytes; i += 2)
                std::swap(row[i], row[i + 1]);
    }
};

// Writes a header of 48 bytes, two doubles and eight integers of 32 bits, in the machine's own
// byte order. The rows follow directly behind it.
class raw_output final : public raster_output {
    rip_status begin_plane(rip_context* ctx, const plane_info& info, std::unique_ptr<raster_plane>& plane) override {
        const auto [channels, bits] = channels_of(info.bits_per_pixel);
        // Fractions are cut off, so 300.7 is written as 300, and a resolution below 1 becomes 0
        // and is refused below.
        const auto x = static_cast<int32_t>(info.x_resolution), y = static_cast<int32_t>(info.y_resolution);
        // Lets through channels of 1, 2, 4, 8 or 16 bits. All this is checked before the file is
        // created, so a refused plane leaves no file behind.
        if (!std::has_single_bit(static_cast<uint32_t>(bits)) || bits > 16 || info.width <= 0 || info.height <= 0 ||
            x <= 0 || y <= 0)
            return rip_status::typecheck;
        auto made = std::make_unique<raw_plane>(ctx, info);
        if (rip_status status = made->create_file(info); status != rip_status::ok)
            return status;
        const double resolution[2] = {static_cast<double>(x), static_cast<double>(y)};
        const int32_t rest[8] = {channels, 0x0ED10ED1, info.width, info.height, channels, bits, 0, 0};
        if (rip_status status = made->write(resolution, sizeof resolution); status != rip_status::ok)
            return status;
        if (rip_status status = made->write(rest, sizeof rest); status != rip_status::ok)
            return status;
        // Handed over only once the header is written. On an earlier return `made` is destroyed,
        // which closes its file as abandoned.
        plane = std::move(made);
        return rip_status::ok;
    }
};

rip_status raw_open(rip_context*, const char*, const char*, std::unique_ptr<raster_output>& output) {
    output = std::make_unique<raw_output>();
    return rip_status::ok;
}

// ----- JPEG through the engine's own encoder

class jpeg_output final : public raster_output {
    // An ordinary file_plane with the DCTEncode filter on top: rows go through file_plane::write
    // into the encoder, and finish() closes the encoder before the file. Depths of 8, 24 and 32
    // bits pass the check.
    rip_status begin_plane(rip_context* ctx, const plane_info& info, std::unique_ptr<raster_plane>& plane) override {
        if (channels_of(info.bits_per_pixel).bits != 8) // the encoder takes no other samples
            return rip_status::undefinedresult;
        auto made = std::make_unique<file_plane>(ctx, info);
        if (rip_status status = made->create_file(info); status != rip_status::ok)
            return status;
        ps_dict* params = ps_dict_new(ctx, 4, 0);
        if (!params)
            return rip_status::VMerror;
        const ps_holder release(ctx, params);
        const int colors = channels_of(info.bits_per_pixel).channels;
        // The encoder cannot learn the size of the image from the bytes it is sent, so it must
        // have these before the first row.
        const std::pair<ps_value, int> entries[] = {
            {"Columns"_n, info.width}, {"Rows"_n, info.height}, {"Colors"_n, colors}};
        for (const auto& [key, value] : entries)
            if (rip_status status = ps_dict_put(ctx, params, key, ps_value::of_int(value)); failed(status))
                return status;
        // Must follow create_file, since the filter is laid over the file that was opened there.
        if (rip_status status = made->add_filter("DCTEncode"_n, params); status != rip_status::ok)
            return status;
        plane = std::move(made);
        return rip_status::ok;
    }
};

rip_status jpeg_open(rip_context*, const char*, const char*, std::unique_ptr<raster_output>& output) {
    output = std::make_unique<jpeg_output>();
    return rip_status::ok;
}

} // namespace

// Numbers come from option strings, so any value can arrive. Null is the answer when the host has
// given no list, and for a number below 0 or past the list's end.
uint8_t* output_host_buffer(const rip_context* ctx, int64_t number) {
    const std::vector<uint8_t*>* buffers = ctx->config->buffers;
    return buffers && number >= 0 && number < std::ssize(*buffers) ? (*buffers)[static_cast<size_t>(number)] : nullptr;
}

// ----- planes in files

channel_layout channels_of(int32_t bits_per_pixel) {
    // 32 bits are four channels whether the fourth is an ink or opacity. A depth that is not
    // listed counts as one channel, so 12 gives {1, 12}; callers that cannot take such a depth
    // must refuse it themselves.
    switch (bits_per_pixel) {
    case 24:
        return {3, 8};
    case 32:
        return {4, 8};
    case 48:
        return {3, 16};
    case 64:
        return {4, 16};
    default:
        return {1, bits_per_pixel};
    }
}

// The pattern comes from programs, so it never reaches the C library. It has places for the page number, for the
// plate's name, and as %p for the plate's number: names can be alike once they are safe in a file's name.
rip_status plane_file_name(rip_context* ctx, const plane_info& info, std::string& name) {
    // Builds the name letter by letter. For page 7 and plate Cyan, "p%03d_%s.tif" gives
    // "p007_Cyan.tif". A second page number, an unknown letter, a '%' at the very end, or %p
    // without a plate number is a rangecheck.
    name.clear();
    bool page_used = false;
    for (size_t i = 0; i < info.file_pattern.size(); ++i) {
        const char c = info.file_pattern[i];
        if (c != '%') {
            name += c;
            continue;
        }
        size_t width = 0;
        bool zeros = false;
        for (++i; i < info.file_pattern.size() && info.file_pattern[i] >= '0' && info.file_pattern[i] <= '9'; ++i) {
            // A zero asks for padding with zeros only as the first digit: "%03d" pads with zeros,
            // "%10d" with blanks.
            zeros |= width == 0 && info.file_pattern[i] == '0';
            // The limit of 20 keeps a long run of digits from overflowing, and from asking for
            // endless padding.
            width = std::min<size_t>(width * 10 + static_cast<size_t>(info.file_pattern[i] - '0'), 20);
        }
        const char kind = i < info.file_pattern.size() ? info.file_pattern[i] : '\0';
        if (kind == '%') {
            name += '%';
        } else if ((kind == 'd' || kind == 'u' || kind == 'i') && !page_used) {
            const std::string digits = std::to_string(info.page);
            if (digits.size() < width)
                name.append(width - digits.size(), zeros ? '0' : ' ');
            name += digits;
            page_used = true;
        } else if (kind == 'p' && info.plate_number) {
            name += std::to_string(*info.plate_number);
        } else if (kind == 's') {
            // Without a plate "%s" adds nothing. An ink called A/B becomes A_B. A '%' in an ink's
            // name is replaced only where it would begin the whole file name.
            if (info.plate) // Documents name their inks; that must not lead to another folder or device.
                for (const char letter : ps_name_chars(ctx, info.plate))
                    name += letter == '/' || letter == 0 || (letter == '%' && name.empty()) ? '_' : letter;
        } else {
            return rip_status::rangecheck;
        }
    }
    return name.size() < 512 ? rip_status::ok : rip_status::limitcheck;
}

void samples_to_file_order(const band_writer& band, std::span<uint8_t> pixels) {
    const auto [channels, bits] = channels_of(band.bpp);
    // Comes before the early return below, so the samples are inverted even when their order is
    // already right. Flipping every byte is correct for samples of 8 and of 16 bits alike.
    if (band.format & bw_composite_cmyk && !(band.format & format_counts_ink)) // Files want the ink, not the light.
        for (uint8_t& byte : pixels)
            byte ^= 0xFF;
    // places[k] tells where in the band's pixel the file's channel k lies. With 2, 1, 0, 3, the
    // samples a b c d become c b a d.
    const uint8_t* places = band.chan_pos;
    if (channels == 1 || std::is_sorted(places, places + channels))
        return;
    const size_t sample = static_cast<size_t>(bits / 8), size = sample * static_cast<size_t>(channels);
    uint8_t pixel[8];
    for (size_t at = 0; at + size <= pixels.size(); at += size) {
        // The pixel is rewritten in place, so its samples are read from a copy. Eight bytes are
        // enough for the largest, four channels of 16 bits.
        std::memcpy(pixel, &pixels[at], size);
        for (size_t k = 0; k < static_cast<size_t>(channels); ++k)
            std::memcpy(&pixels[at + k * sample], pixel + places[k] * sample, sample);
    }
}

// Opens nothing. create_file must succeed before anything is written.
file_plane::file_plane(rip_context* context, const plane_info& info)
    : ctx(context), width(info.width), height(info.height), bits(info.bits_per_pixel) {}

// After finish() both holders are empty and this does nothing. Before that, the error status makes
// close() abandon the file.
file_plane::~file_plane() { static_cast<void>(close(rip_status::ioerror)); }

// After an error the files are abandoned.
rip_status file_plane::close(rip_status status) {
    // The filter goes first, as it may still have data to pass to the file below. Each holder is
    // emptied before its file is closed, so a second call closes nothing twice. The first error is
    // the one returned, and if the filter fails, the file is closed as abandoned too.
    for (ps_holder* part : {&filter, &target})
        if (const ps_holder file = std::exchange(*part, {})) {
            const rip_status closed = ps_file_close(ctx, ps_as_file(file), failed(status));
            if (!failed(status))
                status = closed;
        }
    return status;
}

rip_status file_plane::create_file(const plane_info& info) {
    std::string name;
    if (rip_status status = plane_file_name(ctx, info, name); status != rip_status::ok)
        return status;
    const ps_value file = ps_file_open(ctx, name, mode_output);
    if (file.is_error())
        return file.status();
    target = {ctx, file};
    return rip_status::ok;
}

rip_status file_plane::add_filter(ps_value name, ps_dict* params) {
    // A second holder, so that `target` stays set while the filter is in use and end_filter() can
    // return to it.
    ps_holder below = target;
    const ps_value made = filter_create_by_name(ctx, below, name, params);
    if (made.is_error())
        return made.status();
    static_cast<void>(below.release()); // The filter has taken it over.
    filter = {ctx, made};
    return rip_status::ok;
}

rip_status file_plane::end_filter() {
    // The holder is emptied even if closing then fails, so close() does not meet this filter
    // again. Without a filter the call is a harmless ok.
    const ps_holder ended = std::exchange(filter, {});
    return ended ? ps_file_close(ctx, ps_as_file(ended), false) : rip_status::ok;
}

rip_status file_plane::write(const void* data, size_t size) {
    return ps_file_write(ctx, ps_as_file(filter ? filter : target), data, static_cast<int64_t>(size));
}

rip_status file_plane::write_rows(rip_context*, const band_writer& band, int32_t y0, int32_t y1) {
    const int64_t row_bytes = (int64_t{bits} * width + 7) / 8;
    // A run of rows at a time: writing each alone would cost more than converting it.
    const auto most = static_cast<int32_t>(std::max<int64_t>((1 << 18) / std::max<int64_t>(row_bytes, 1), 1));
    // Goes down the page from y1 in runs of about 256 KB: rows of 1000 bytes go 262 at a time, and
    // a row larger than that goes alone. `top` lies one above the highest row still to be written.
    for (int32_t top = y1; top > y0;) {
        const int32_t n = std::min(most, top - y0);
        rows.resize(static_cast<size_t>(n * row_bytes));
        // The order of steps matters: this packs the pixels, samples_to_file_order relies on that
        // packing, and finish_row gets the row in its final layout.
        rows_to_file_order(band.row(top - 1), band.stride, rows.data(), bits, width, n);
        if (!keeps_plate_order())
            samples_to_file_order(band, rows);
        for (int32_t i = 0; i < n; ++i)
            finish_row(rows.data() + i * row_bytes, row_bytes);
        if (rip_status status = write(rows.data(), rows.size()); failed(status))
            return status;
        top -= n;
    }
    return rip_status::ok;
}

// Reports errors that show up only on closing, when the last data is written out.
rip_status file_plane::finish(rip_context*) { return close(rip_status::ok); }

// An unknown or empty format is TIFF.
const raster_backend raster_backend_table[] = {
    {"tiff", tiff_output_open},
    {"jfif", jpeg_open},
    {"dummy", discard_open},
    {"discard", discard_open},
    {"libtiff", libtiff_output_open},
    {"mem", memory_open},
    {"vexaraw", raw_open},
    {"pdfraster", pdf_output_open},
    {},
};

// ----- rows as files have them

void rows_to_file_order(const uint8_t* source, int64_t source_stride, uint8_t* target, int32_t bits, int32_t width,
                        int32_t rows) {
    const int64_t row_bytes = (static_cast<int64_t>(bits) * width + 7) / 8;
    // After the conversion the first pixel is in the highest bits, so unused bits are cleared from
    // the low end. Ten pixels of 1 bit use 2 bits of the second byte, and 0xFF00 >> 2 gives the
    // mask 0xC0.
    for (int32_t row = 0; row < rows; ++row, source += source_stride, target += row_bytes) {
        switch (bits) {
        case 1:
            for (int64_t i = 0; i < row_bytes; ++i) {
                uint8_t b = source[i];
                // Reverses the bits by swapping halves, then pairs, then neighbours: 0x01 becomes
                // 0x10, 0x40 and at last 0x80.
                b = static_cast<uint8_t>(b >> 4 | b << 4);
                b = static_cast<uint8_t>((b & 0xCC) >> 2 | (b & 0x33) << 2);
                target[i] = static_cast<uint8_t>((b & 0xAA) >> 1 | (b & 0x55) << 1);
            }
            break;
        case 4:
            for (int64_t i = 0; i < row_bytes; ++i)
                target[i] = static_cast<uint8_t>(source[i] >> 4 | source[i] << 4);
            break;
        case 24:
            // In the band such a pixel takes four bytes, of which the last is dropped. At 48 bits
            // it is six out of eight.
            for (int32_t x = 0; x < width; ++x)
                std::memcpy(target + 3 * x, source + 4 * x, 3);
            break;
        case 48:
            for (int32_t x = 0; x < width; ++x)
                std::memcpy(target + 6 * x, source + 8 * x, 6);
            break;
        default:
            std::memcpy(target, source, static_cast<size_t>(row_bytes));
            break;
        }
        // Bands hold anything behind their last pixel, but the same page must give the same file.
        if (const auto used = static_cast<int>(static_cast<int64_t>(bits) * width % 8); used && row_bytes > 0)
            target[row_bytes - 1] &= static_cast<uint8_t>(0xFF00 >> used);
    }
}

} // namespace rip
