// TIFFDecode: the samples of a TIFF file's first image. Each strip is read whole and goes through the filter that its
// compression stands for; the planes of a planar image are interleaved byte by byte. Extra samples, such as opacity,
// are left out: whoever draws the image knows only its photometric kind.
#include "rip/images/filters/codecs.h"

#include "rip/kernel/context.h"
#include "rip/kernel/dict.h"
#include "rip/kernel/vm.h"

#include <algorithm>
#include <numeric>
#include <string>

namespace rip {

namespace {

enum tiff_tag : uint32_t {
    tag_width = 256,
    tag_height = 257,
    tag_bits_per_sample = 258,
    tag_compression = 259,
    tag_photometric = 262,
    tag_fill_order = 266,
    tag_strip_offsets = 273,
    tag_samples_per_pixel = 277,
    tag_rows_per_strip = 278,
    tag_strip_sizes = 279,
    tag_planar = 284,
    tag_t4_options = 292,
    tag_predictor = 317,
    tag_colour_map = 320,
};
// An entry that is read must have one of these types, with two or four bytes for each value.
enum tiff_type : uint32_t { type_short = 3, type_long = 4 };
enum tiff_compression : uint32_t { fax_runs = 2, fax_t4 = 3, fax_t6 = 4, lzw = 5, old_jpeg = 6, pack_bits = 32773 };
enum tiff_fill_order : uint32_t { lowest_bit_first = 2 };
enum t4_option : uint32_t { t4_two_dimensional = 1 };

// CMYK needs four. An image with more samples per pixel is refused, even if the others are extra
// ones.
constexpr size_t most_planes = 4;
constexpr uint32_t largest_side = INT32_MAX;

// What the directory says. The defaults hold for entries that it lacks: one sample of one bit,
// stored without compression. No rows_per_strip means that it wasn't told; tiff_decode_create then
// puts the height there.
struct tiff_image {
    uint32_t width = 0, height = 0, rows_per_strip = 0;
    uint32_t compression = 1, photometric = 0, samples_per_pixel = 1, planar = 1, predictor = 1, t4_options = 0,
             fill_order = 1;
    std::vector<uint32_t> bits{1}, strip_offsets, strip_sizes, colour_map;
    bool big_endian = false;

    // Images and predictors expect samples of 16 bits with their high bytes first.
    bool swaps_bytes() const { return !big_endian && bits[0] == 16; }

    // Zero for a kind of image that isn't read.
    size_t samples() const {
        constexpr size_t by_kind[] = {1, 1, 3, 1, 0, 4}; // two grays, RGB, a palette, a mask, CMYK
        return photometric < std::size(by_kind) ? by_kind[photometric] : 0;
    }
    // With a single sample both layouts are the same, so such an image counts as not planar.
    bool has_planes() const { return planar != 1 && samples_per_pixel > 1; }
    // Planes of extra samples aren't opened. For RGB with a fourth plane and 40 strips there are
    // 10 strips per plane, and those from 30 on stay unread.
    size_t planes() const { return has_planes() ? samples() : 1; }
    size_t strips_per_plane() const { return strip_offsets.size() / (has_planes() ? samples_per_pixel : 1); }
    bool has_extra_samples() const { return !has_planes() && samples_per_pixel > samples(); }
    // Adds up the bits of the first samples of a pixel and rounds the row up to whole bytes. Five
    // pixels of RGB with opacity, 8 bits each, take 15 bytes with three samples kept and 20 as
    // stored; ten pixels of one bit take 2.
    uint64_t row_bytes(size_t samples_kept) const {
        const auto count = static_cast<ptrdiff_t>(std::min(samples_kept, bits.size()));
        return (std::accumulate(bits.begin(), bits.begin() + count, uint64_t{0}) * width + 7) / 8;
    }
    uint64_t row_bytes() const { return row_bytes(samples()); }
    uint64_t stored_row_bytes() const { return row_bytes(samples_per_pixel); }
};

// Reads the header and the first directory. Every count is checked against the file's length before it sizes anything.
class tiff_header_reader {
public:
    // A negative length becomes zero, and bytes_at then refuses to read anything.
    tiff_header_reader(rip_context* context, ps_file* source)
        : ctx(context), file(source), length(std::max<int64_t>(ps_file_length(context, source), 0)) {}

    bool read(tiff_image& image) {
        std::vector<uint8_t> head, count, entries;
        if (!bytes_at(0, 8, head) || head[0] != head[1] || (head[0] != 'I' && head[0] != 'M'))
            return false;
        // This must be known before the first call of number, which goes by it.
        big_endian = image.big_endian = head[0] == 'M';
        const uint64_t directory = number(&head[4], 4);
        if (number(&head[2], 2) != 42 || !bytes_at(directory, 2, count) ||
            !bytes_at(directory + 2, number(count.data(), 2) * entry_size, entries))
            return false;
        for (size_t at = 0; at < entries.size(); at += entry_size)
            if (!read_entry(&entries[at], image))
                return false;
        // An RGB image that doesn't tell its samples per pixel gets 3 here instead of 1. This has
        // to wait for the whole directory, since the photometric kind may come late, and must come
        // before the bits are filled up and the strips measured, as both depend on it.
        image.samples_per_pixel = std::max(image.samples_per_pixel, static_cast<uint32_t>(image.samples()));
        // Some writers say it once for all samples, or leave out the extra ones.
        if (image.bits.size() < image.samples_per_pixel && image.samples_per_pixel <= most_planes)
            image.bits.resize(image.samples_per_pixel, image.bits[0]);
        measure_strips(image);
        return is_sound(image);
    }

private:
    static constexpr uint64_t entry_size = 12;

    // Strips whose size isn't told, or that the end of the file cuts off, are read as far as the file goes.
    void measure_strips(tiff_image& image) const {
        // The largest size stands for an unknown one until the loop cuts it down. A planar image
        // gets no such sizes; is_sound then finds fewer sizes than offsets and refuses it.
        if (image.strip_sizes.empty() && !image.has_planes())
            image.strip_sizes.resize(image.strip_offsets.size(), UINT32_MAX);
        for (size_t i = 0; i < std::min(image.strip_sizes.size(), image.strip_offsets.size()); ++i) {
            const int64_t rest = std::max<int64_t>(length - image.strip_offsets[i], 0);
            // In a file of 1000 bytes, a strip of 300 at offset 900 is cut to 100, and one that
            // begins behind the end to 0. open_strip relies on this when it makes a buffer of that
            // size.
            image.strip_sizes[i] = static_cast<uint32_t>(std::min<int64_t>(image.strip_sizes[i], rest));
        }
    }

    // Checks what the decoder takes for granted, such as sizes for all strips and bits for all
    // samples that are kept. The bits are never empty here: they start with one value, and values
    // refuses an entry without any.
    bool is_sound(const tiff_image& image) const {
        const std::vector<uint32_t>& bits = image.bits;
        if (!image.samples() || image.samples_per_pixel > most_planes || image.width > largest_side ||
            image.height > largest_side || image.strip_offsets.size() != image.strip_sizes.size())
            return false;
        if (bits.size() > most_planes || bits.size() < image.samples() || std::ranges::max(bits) > 64)
            return false;
        const bool alike = std::ranges::all_of(bits, [&](uint32_t n) { return n == bits[0]; });
        // Extra samples are cut out with one sample size for the whole pixel, and planes are
        // interleaved in whole bytes. A planar image with 4 bits per sample is therefore refused.
        return !(image.has_extra_samples() && !alike) && !(image.has_planes() && (!alike || bits[0] % 8 != 0));
    }

    // A tag that isn't listed is passed over, but a listed one with a bad type, count or offset
    // makes the whole header invalid. If a tag comes twice, the later entry wins.
    bool read_entry(const uint8_t* entry, tiff_image& image) {
        switch (number(entry, 2)) {
        case tag_width:
            return single(entry, image.width);
        case tag_height:
            return single(entry, image.height);
        case tag_rows_per_strip:
            return single(entry, image.rows_per_strip);
        case tag_compression:
            return single(entry, image.compression);
        case tag_photometric:
            return single(entry, image.photometric);
        case tag_fill_order:
            return single(entry, image.fill_order);
        case tag_samples_per_pixel:
            return single(entry, image.samples_per_pixel);
        case tag_planar:
            return single(entry, image.planar);
        case tag_t4_options:
            return single(entry, image.t4_options);
        case tag_predictor:
            return single(entry, image.predictor);
        case tag_bits_per_sample:
            return values(entry, image.bits);
        case tag_strip_offsets:
            return values(entry, image.strip_offsets);
        case tag_strip_sizes:
            return values(entry, image.strip_sizes);
        case tag_colour_map:
            return values(entry, image.colour_map);
        default:
            return true;
        }
    }

    bool single(const uint8_t* entry, uint32_t& value) {
        std::vector<uint32_t> all;
        if (!values(entry, all))
            return false;
        // Further values are ignored. There is at least one, because values refuses a count of
        // zero.
        value = all[0];
        return true;
    }

    // Up to four bytes of values stand in the entry itself; otherwise their offset does.
    bool values(const uint8_t* entry, std::vector<uint32_t>& result) {
        const uint32_t type = number(entry + 2, 2);
        const uint64_t size = type == type_short ? 2 : 4, count = number(entry + 4, 4);
        if ((type != type_short && type != type_long) || count == 0)
            return false;
        // Two short values or one long value fit in here. The bits of an RGB image, three short
        // values, take 6 bytes, so the entry holds their offset and bytes_at replaces these four
        // bytes.
        std::vector<uint8_t> bytes(entry + 8, entry + entry_size);
        if (size * count > 4 && !bytes_at(number(entry + 8, 4), size * count, bytes))
            return false;
        // By now the values are known to lie within the file, so a huge count in a small file
        // can't ask for memory here.
        result.resize(count);
        for (size_t i = 0; i < count; ++i)
            result[i] = number(&bytes[i * size], size);
        return true;
    }

    bool bytes_at(uint64_t position, uint64_t size, std::vector<uint8_t>& bytes) {
        // The sum can't wrap round, as both parts are made from numbers of at most 32 bits. The
        // check comes before the resize so that a false size takes no memory.
        if (position + size > static_cast<uint64_t>(length))
            return false;
        bytes.resize(size);
        return ps_file_seek_read(ctx, file, static_cast<int64_t>(position), bytes.data(), std::ssize(bytes)) ==
               rip_status::ok;
    }

    // Puts the high byte first, whichever end it stands at. The bytes 01 00 give 256 in a
    // big-endian file and 1 in the other kind.
    uint32_t number(const uint8_t* bytes, size_t size) const {
        uint32_t value = 0;
        for (size_t i = 0; i < size; ++i)
            value = value << 8 | bytes[big_endian ? i : size - 1 - i];
        return value;
    }

    rip_context* ctx;
    ps_file* file;
    int64_t length;
    bool big_endian = false;
};

using filter_params = std::vector<std::pair<ps_value, ps_value>>;

struct strip_filter {
    ps_value name; // none: the strip is stored as it is
    filter_params params;
};

// The predictor works on rows as they are stored, so extra samples count among its colours, while
// the strip of a single plane has just one. Without LZW or with another predictor there are no
// parameters.
filter_params predictor_for(const tiff_image& image) {
    if (image.compression != lzw || image.predictor != 2)
        return {};
    return {{"Columns"_n, ps_value::of_int(image.width)},
            {"Predictor"_n, ps_value::of_int(2)},
            {"Colors"_n, ps_value::of_int(image.has_planes() ? 1 : image.samples_per_pixel)},
            {"BitsPerComponent"_n, ps_value::of_int(image.bits[0])}};
}

strip_filter filter_for(const tiff_image& image) {
    // Black runs become ones, as in the photometric kind 0, where zero is white. The kind itself
    // goes to whoever draws the image, through describe.
    const std::pair columns{"Columns"_n, ps_value::of_int(image.width)}, black{"BlackIs1"_n, ps_true};
    switch (image.compression) {
    case fax_runs: // each row begins with a byte
        // No code marks the end of such a strip, so the number of rows must. The last strip may
        // have fewer; decode asks for no more bytes than its rows have.
        return {"CCITTFaxDecode"_n,
                {columns,
                 black,
                 {"Rows"_n, ps_value::of_int(image.rows_per_strip)},
                 {"EndOfBlock"_n, ps_false},
                 {"EncodedByteAlign"_n, ps_true}}};
    case fax_t4: // Zeros may fill up the bytes in front of end-of-line codes, which the decoder passes over.
        return {"CCITTFaxDecode"_n,
                {columns, black, {"K"_n, ps_value::of_int(image.t4_options & t4_two_dimensional ? 4 : 0)}}};
    // The sign of K chooses the scheme: negative for rows that are all two-dimensional, zero for
    // one-dimensional rows, positive for a mixture.
    case fax_t6:
        return {"CCITTFaxDecode"_n, {columns, black, {"K"_n, ps_value::of_int(-1)}}};
    case lzw:
        // If the bytes are to be swapped, the predictor has to come after that, and open_strip
        // puts it there.
        return {"LZWDecode"_n, image.swaps_bytes() ? filter_params{} : predictor_for(image)};
    case pack_bits:
        return {"RunLengthDecode"_n, {}};
    default:
        return {};
    }
}

// Swaps the halves of the byte, then the pairs of bits in each half, then the bits in each pair.
// 0x16 becomes 0x61, then 0x94, then 0x68.
uint8_t reversed_bits(uint8_t byte) {
    unsigned bits = byte;
    bits = (bits & 0x0f) << 4 | bits >> 4;
    bits = (bits & 0x33) << 2 | (bits >> 2 & 0x33);
    return static_cast<uint8_t>((bits & 0x55) << 1 | (bits >> 1 & 0x55));
}

// Exchanges the two bytes of each 16-bit sample. It works in whole pairs, so a sample is never
// split between two calls, and an odd last byte of the room stays unused.
class byte_swapper final : public decode_filter {
public:
    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        while (made + 2 <= room.size()) {
            if (file_step got = input(ctx, 2); got != file_step::ready)
                return got;
            file_body& in = *source();
            const size_t count = std::min(static_cast<size_t>(in.avail), room.size() - made) / 2 * 2;
            // The exclusive or turns 0, 1, 2, 3 into 1, 0, 3, 2.
            for (size_t i = 0; i < count; ++i)
                room[made + i] = in.ptr[i ^ 1];
            made += count;
            in.take(static_cast<int64_t>(count));
        }
        return file_step::ready;
    }
};

// Works through the strips in order. open_strips opens one strip, or one for each plane, and sets
// pixels_left; the calls of decode use that up, and the call after that releases the readers and
// opens the next. The strips are read from memory, so the readers of several planes don't disturb
// each other's position in the file.
class tiff_decoder final : public decode_filter {
public:
    // The height comes from the member, since the parameter has been moved from. The member image
    // must stay declared before rows_left to be set first.
    explicit tiff_decoder(tiff_image description) : image(std::move(description)), rows_left(image.height) {}

    file_step decode(rip_context* ctx, std::span<uint8_t> room, size_t& made) override {
        const size_t planes = image.planes();
        if (pixels_left == 0) {
            release_readers(ctx);
            // A width or a sample size of zero gives rows without bytes. Such strips would leave
            // pixels_left at zero, and decode would report success without making anything.
            if (rows_left == 0 || next_strip == image.strips_per_plane() || image.row_bytes() < planes)
                return file_step::end;
            if (!open_strips(ctx))
                return fail(ctx, "Bad strip");
        }
        if (image.has_extra_samples())
            return decode_without_extras(ctx, room, made);
        const size_t unit = image.bits[0] == 16 ? 2 : 1; // the bytes that stay together
        // Each plane gets an equal share of the room, in whole units. With 100 bytes for three
        // planes of 16 bits, that is 32 bytes each, and 96 are made.
        const size_t wanted = std::min<uint64_t>(pixels_left, room.size() / planes / unit * unit);
        size_t count = wanted;
        plane_bytes.resize(wanted);
        for (size_t plane = 0; plane < planes; ++plane) {
            const int64_t got =
                ps_file_read_some(ctx, ps_as_file(readers[plane]), plane_bytes.data(), static_cast<int64_t>(wanted));
            if (got < 0)
                return fail(ctx, "Bad strip");
            // The plane that gives least decides how many pixels are whole.
            count = std::min(count, static_cast<size_t>(got));
            // In RGB with 16 bits, byte 5 of the green plane is the second byte of pixel 2. It
            // goes to (2 * 3 + 1) * 2 + 1 = 15, behind the four bytes that begin with that pixel's
            // red at 12 and end with green's first at 14, less one.
            for (size_t i = 0; i < count; ++i)
                room[(i / unit * planes + plane) * unit + i % unit] = plane_bytes[i];
        }
        made = count * planes;
        pixels_left -= count;
        // A strip that gives out early ends the whole image, and later strips aren't opened. What
        // was made up to there still counts.
        return count < wanted ? file_step::end : file_step::ready;
    }

    file_step close(rip_context* ctx, bool abandon) override {
        release_readers(ctx);
        return decode_filter::close(ctx, abandon);
    }

private:
    // Takes the stored rows one by one.
    file_step decode_without_extras(rip_context* ctx, std::span<uint8_t> room, size_t& made) {
        if (row_left == 0) {
            // No compression gets near this, so a longer row isn't there, and must not take memory.
            constexpr uint64_t most_expansion = 4096;
            // open_strips has already moved next_strip on, so the open strip is the one before it.
            // A strip of 100 bytes may have rows of up to 409600 bytes.
            if (image.stored_row_bytes() > image.strip_sizes[next_strip - 1] * most_expansion)
                return file_step::end;
            stored_row.resize(image.stored_row_bytes());
            const int64_t got =
                ps_file_read_some(ctx, ps_as_file(readers[0]), stored_row.data(), std::ssize(stored_row));
            if (got < 0)
                return fail(ctx, "Bad strip");
            // A row that is cut short is dropped, and the image ends with the row before it.
            if (got < std::ssize(stored_row))
                return file_step::end;
            // The bits are put in with an or below, so what the last row left must be cleared.
            row.assign(image.row_bytes(), 0);
            const size_t bits = image.bits[0], kept = image.samples() * bits, stored = image.samples_per_pixel * bits;
            if (bits % 8 == 0) {
                // For RGB with opacity in 8 bits, kept is 24 and stored is 32: pixel 2 is copied
                // from byte 8 to byte 6.
                for (size_t x = 0; x < image.width; ++x)
                    std::copy_n(&stored_row[x * stored / 8], kept / 8, &row[x * kept / 8]);
            } else {
                for (size_t i = 0; i < image.width * kept; ++i) {
                    // For gray with one extra sample, 4 bits each, kept is 4 and stored is 8. Bit
                    // 5 of the new row is bit 1 of pixel 1, which is stored as bit 9.
                    const size_t from = i / kept * stored + i % kept;
                    row[i / 8] |= static_cast<uint8_t>((stored_row[from / 8] << from % 8 & 0x80) >> i % 8);
                }
            }
            row_left = row.size();
        }
        made = std::min(row_left, room.size());
        std::copy_n(row.end() - static_cast<ptrdiff_t>(row_left), made, room.begin());
        row_left -= made;
        // Here pixels_left counts bytes without the extra samples, so it reaches zero together
        // with row_left at the end of the strip's last row.
        pixels_left -= made;
        return file_step::ready;
    }

    bool open_strips(rip_context* ctx) {
        const size_t planes = image.planes(), strips_per_plane = image.strips_per_plane();
        for (size_t plane = 0; plane < planes; ++plane) {
            // The strips of a plane stand together in the directory. With 10 per plane, the third
            // round opens 2, 12 and 22. If one fails, those opened before it stay in readers, to
            // be released later.
            const ps_value reader = open_strip(ctx, plane * strips_per_plane + next_strip);
            if (!ps_is_file(reader))
                return false;
            readers.push_back(reader);
        }
        ++next_strip;
        // An image of 100 rows with 30 in a strip gives 30, 30, 30 and 10.
        const uint32_t rows = std::min(rows_left, image.rows_per_strip);
        rows_left -= rows;
        // The division leaves no rest, because is_sound lets planes pass only with equal samples
        // of whole bytes.
        pixels_left = image.row_bytes() / planes * rows;
        return true;
    }

    // Builds the chain for one strip: its bytes, then the decompression, then the swapping of
    // bytes and the predictor. A step that fails puts an error in place of the reader; the later
    // steps pass it on to open_strips.
    ps_value open_strip(rip_context* ctx, size_t strip) {
        std::vector<uint8_t> bytes(image.strip_sizes[strip]);
        if (ps_file_seek_read(ctx, source_file(), image.strip_offsets[strip], bytes.data(), std::ssize(bytes)) !=
            rip_status::ok)
            return rip_status::ioerror;
        // This has to come before the decompression, whose codes run across the bits of the bytes.
        if (image.fill_order == lowest_bit_first) // as fax devices send them
            std::ranges::transform(bytes, bytes.begin(), reversed_bits);
        ps_value reader = ps_file_of_bytes(ctx, std::move(bytes));
        const strip_filter filter = filter_for(image);
        if (filter.name && ps_is_file(reader))
            reader = wrapped(ctx, reader, filter.params, [&](ps_value source, ps_value params) {
                return filter_create_by_name(ctx, source, filter.name, params);
            });
        // The predictor adds 16-bit samples with a carry from the low byte to the high one, so it
        // needs them in the right order already. This also serves strips that aren't compressed.
        if (image.swaps_bytes() && ps_is_file(reader))
            reader = wrapped(ctx, reader, predictor_for(image), [&](ps_value source, ps_value params) {
                const ps_value swapped = filter_decode_new(ctx, std::make_unique<byte_swapper>(), "TIFFDecode"_n, 4096,
                                                           source, rip_status::ok);
                return ps_is_file(swapped) ? filter_apply_predictor(ctx, swapped, source, params, false) : swapped;
            });
        return reader;
    }

    void release_readers(rip_context* ctx) {
        for (ps_value reader : readers)
            ps_unref(ctx, reader);
        // Both decode and close come here; the empty list keeps a reader from being released
        // twice.
        readers.clear();
    }

    // Puts a filter with these parameters over the file, whose reference it takes over. When there is an error, the
    // file is released.
    template<class Make>
    static ps_value wrapped(rip_context* ctx, ps_value file, const filter_params& entries, Make&& make) {
        // This stands if there is no memory for the dictionary.
        ps_value result = rip_status::VMerror;
        if (ps_dict* params = ps_dict_new(ctx, 8, 0)) {
            const ps_holder held(ctx, params);
            result = rip_status::ok;
            for (const auto& [key, value] : entries)
                if (rip_status status = ps_dict_put(ctx, params, key, value); failed(status))
                    result = status;
            // If an entry couldn't be put in, no filter is made, and the error goes back once the
            // file is released.
            if (!result.is_error())
                result = make(file, params);
        }
        if (!ps_is_file(result))
            ps_unref(ctx, file);
        return result;
    }

    const tiff_image image;
    std::vector<ps_value> readers; // one for each plane; counted
    std::vector<uint8_t> plane_bytes;
    std::vector<uint8_t> stored_row, row; // with and without the extra samples
    size_t row_left = 0;                  // This many bytes of the row are still to be read.
    size_t next_strip = 0;
    uint32_t rows_left;       // behind the open strips
    uint64_t pixels_left = 0; // bytes that each of the open strips still has to give
};

// The colour map has all reds, then all greens, then all blues, in 16 bits.
std::string palette_of(const tiff_image& image) {
    const size_t entries = image.colour_map.size() / 3;
    std::string palette(entries * 3, 0);
    // With 256 entries, value 258 is the green of colour 2 and goes to 2 * 3 + 1 = 7. The high
    // byte of each value is kept. A map with fewer than three values gives an empty palette, and
    // the loop doesn't divide by zero.
    for (size_t i = 0; i < entries * 3; ++i)
        palette[i % entries * 3 + i / entries] = static_cast<char>(image.colour_map[i] >> 8);
    return palette;
}

// Tells whoever draws the image about it through the caller's own dictionary. It stops at the
// first error, and the entries made before that stay.
rip_status describe(rip_context* ctx, const tiff_image& image, ps_dict* params) {
    const auto put = [&](std::string_view text, ps_value value) {
        const ps_value key = ps_name_intern(ctx, text);
        return key.is_error() ? key.status() : ps_dict_put(ctx, params, key, value);
    };
    for (const auto& [key, value] : {std::pair{"Width", image.width},
                                     {"Height", image.height},
                                     {"BitsPerComponent", image.bits[0]},
                                     {"Photometric", image.photometric}})
        if (rip_status status = put(key, ps_value::of_int(value)); failed(status))
            return status;
    if (image.colour_map.empty())
        return rip_status::ok;
    // The palette goes into the same kind of memory as the dictionary, since a global dictionary
    // can't hold a local string.
    ps_string* palette = ps_string_from(ctx, palette_of(image), params->attributes & attr_global);
    return palette ? put("Palette", palette) : rip_status::VMerror;
}

} // namespace

// The parameters must be a dictionary because the description of the image is written there, and
// the source must be able to seek because the directory and the strips are found by their offsets.
ps_value tiff_decode_create(rip_context* ctx, ps_value source, ps_value params) {
    if (!ps_is_dict(params) || !ps_is_file(source) || !ps_as_file(source)->body->can_seek)
        return rip_status::rangecheck;
    tiff_image image;
    if (!tiff_header_reader(ctx, ps_as_file(source)).read(image)) {
        ps_set_errorinfo(ctx, "TIFFDecode"_n, "Invalid TIFF header");
        return rip_status::ioerror;
    }
    // Without the number of rows, nothing says how several strips share the height.
    if (image.rows_per_strip == 0 && image.strips_per_plane() != 1)
        return rip_status::ioerror;
    // From here on a strip has between 1 row and the full height, unless the height is zero. Both
    // open_strips and the fax parameters use this number.
    if (image.rows_per_strip == 0 || image.rows_per_strip > image.height)
        image.rows_per_strip = image.height;
    if (image.compression == old_jpeg)
        return rip_status::limitcheck;
    // This must come before the image is moved into the decoder.
    if (rip_status status = describe(ctx, image, params.as<ps_dict>()); failed(status))
        return status;
    return filter_decode_new(ctx, std::make_unique<tiff_decoder>(std::move(image)), "TIFFDecode"_n, 16384, source,
                             params);
}

} // namespace rip
