/*
 * Writes the job's images to the output, either as stencils painted in the current colour or as
 * colour samples with an optional mask. xlat_begin_image chooses the class and leaves the object
 * in the canvas; its add_rows then takes the rows as they arrive, and finish writes the image
 * operators. A mask is gathered in full, while colour rows are converted and compressed as soon as
 * their mask rows allow it. Images that come again are kept with the job, and xlat_repeat_image
 * writes them by number. Nothing is placed on the page before finish, because size, filter and
 * mask treatment can still change until then.
 */
#include "rip/translator/images.h"

#include "rip/fonts/entries.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/pagerecord.h"
#include "rip/kernel/names.h"
#include "rip/translator/canvas.h"
#include "rip/translator/imagetext.h"
#include "rip/translator/job.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace rip {
namespace {

// ----- geometry

sample_grid mask_grid(const image_record& image) { return {image.mask_width, image.mask_height, 1, 1}; }

// A stencil has nothing but its mask. Other images start with 8 bits for each sample, which
// begin() raises to 16 for long palettes.
sample_grid main_grid(const image_record& image) {
    return image.kind == image_kind::stencil ? mask_grid(image)
                                             : sample_grid{image.width, image.height, image.ncomps, 8};
}

// The record's matrix places one sample, and scaled by the grid it places the whole image. With
// 200 by 100 samples of half a pixel each, the square measures 100 by 50.
rip_matrix unit_square_of(const image_record& image) {
    const sample_grid grid = main_grid(image);
    rip_matrix m;
    mtx_concat(m, {static_cast<float>(grid.width), 0, 0, static_cast<float>(grid.height), 0, 0}, image.matrix);
    return m;
}

// False means that there is nothing to write: the square has no area, its box can't be computed,
// or the canvas doesn't take the mark.
bool mark_square(xlat_canvas& canvas, const rip_matrix& square) {
    device_box box{0, 1, 0, 1};
    return double{square.a} * square.d != double{square.b} * square.c &&
           mtx_transform_rect(square, box.x0, box.y0, box.x1, box.y1) && canvas.mark(box);
}

// Changes the grid to the size that is written. `m` places one sample. Null: it stays as it is.
std::unique_ptr<row_resampler> plan_downsampling(const xlat_canvas& canvas, const rip_matrix& m,
                                                 const xlat_image_options& options, bool may_mix, sample_grid& grid) {
    const page_params* page = canvas.ctx->gs->page_device;
    if (options.method == downsample_method::none || !page || !(options.resolution > 0) ||
        canvas.kind == xlat_canvas_kind::glyph)
        return nullptr;
    // This is the diagonal of one sample in inches. A sample of one pixel at 600 dpi has
    // 1.4142/600, which gives a resolution of 600. If 300 is wanted, the factor is 2, and 1000 by
    // 800 samples become 500 by 400.
    const double diagonal = std::hypot((m.a + m.c) / page->resolution[0], (m.b + m.d) / page->resolution[1]);
    const double resolution = 1.4142 / diagonal, factor = resolution / options.resolution;
    // A sample without extent gives an infinite factor, which is refused here together with images
    // that are coarse enough.
    if (!(factor > 1) || !std::isfinite(factor) || resolution < options.threshold)
        return nullptr;
    const sample_grid reduced = grid.resized(static_cast<int32_t>(std::lround(grid.width / factor)),
                                             static_cast<int32_t>(std::lround(grid.height / factor)));
    // Rounding may leave no sample at all, or change nothing.
    if (reduced.width == 0 || reduced.height == 0 || (reduced.width == grid.width && reduced.height == grid.height))
        return nullptr;
    // Where samples must not be averaged, some of them are picked instead.
    const downsample_method method = may_mix && !canvas.job.options.cie ? options.method : downsample_method::subsample;
    // The exchange hands the old grid to the resampler as its input, and leaves the new one with
    // the caller.
    return downsampler_new(method, std::exchange(grid, reduced), reduced.width, reduced.height);
}

// The engine paints shadings pixel by pixel. A job that asks for no page size has a medium of several square metres,
// and may fill it with one shading.
std::unique_ptr<row_resampler> limit_shading(const xlat_canvas& canvas, sample_grid& grid) {
    constexpr double most_pixels = 32e6;
    const double pixels = static_cast<double>(grid.width) * grid.height;
    if (pixels <= most_pixels || !canvas.ctx->gs->device_chain->dev.is("@pattern"))
        return nullptr;
    // The factor applies to both sides, hence the root: 128 million pixels give 2, and a quarter
    // of them remains.
    const double factor = std::sqrt(pixels / most_pixels);
    // A long thin strip must keep at least one pixel across.
    const auto reduce = [factor](int32_t size) { return std::max(static_cast<int32_t>(size / factor), 1); };
    const sample_grid reduced = grid.resized(reduce(grid.width), reduce(grid.height));
    return downsampler_new(downsample_method::subsample, std::exchange(grid, reduced), reduced.width, reduced.height);
}

// Differences between rows are used at level 1 only, on pages that are not captured. The image
// must be large enough to be worth it, and a row must fit into one string.
xlat_row_layout layout_without_mask(const xlat_canvas& canvas, const xlat_sample_format& format) {
    constexpr int64_t worth_deltas = 4096;
    const bool takes_deltas = canvas.job.options.level == 1 && !canvas.is_captured() && format.bytes() > worth_deltas &&
                              format.row_bytes() <= xlat_longest_string;
    return takes_deltas ? xlat_row_layout::delta : xlat_row_layout::plain;
}

// The place of an image's first `rows`, where damaged files may claim many more.
rip_matrix place_of_rows(const rip_matrix& square, int32_t rows, int32_t height) {
    // With 30 rows of 100, the unit square is cut to 0.3 of its height, starting at the first row.
    rip_matrix place;
    mtx_concat(place, {1, 0, 0, static_cast<float>(rows) / static_cast<float>(height), 0, 0}, square);
    return place;
}

// ----- masks

// A mask is kept whole. Rows that never came paint nothing.
class mask_bitmap {
public:
    // Only stencils are downsampled. A coarser mask would show samples of its image that it hid.
    mask_bitmap(const xlat_canvas& canvas, const image_record& image) : grid(mask_grid(image)) {
        if (image.kind == image_kind::stencil)
            resampler = plan_downsampling(canvas, image.matrix, canvas.job.options.mono, false, grid);
        // Must follow the planning, which may change the grid. The size of this row also serves as
        // the length of each kept row.
        blank.resize(grid.row_bytes());
        // A damaged image may claim any height.
        constexpr size_t most_reserved = 64 << 20;
        // This limits only what is reserved at once; the vector still grows with the rows that
        // really come.
        bits.reserve(std::min(blank.size() * static_cast<size_t>(grid.height), most_reserved));
    }

    void add_row(const uint8_t* row) {
        if (!resampler)
            return keep_row(row);
        // One row taken may yield no row, or several, so the loop runs until the resampler has
        // nothing ready.
        for (resampler->take(row, nullptr); resampler->ready();)
            keep_row(resampler->next());
    }
    int32_t rows() const { return static_cast<int32_t>(bits.size() / blank.size()); }
    // Rows that never came count as blank here, so an incomplete mask doesn't paint all.
    bool paints_all() const {
        for (int32_t y = 0; y < grid.height; ++y) {
            size_t painted = 0;
            xlat_for_each_run(row(y), static_cast<size_t>(grid.width),
                              [&painted](size_t start, size_t end) { painted += end - start; });
            if (painted < static_cast<size_t>(grid.width))
                return false;
        }
        return true;
    }
    // The pointer holds only until the next row is added, which may move the bits.
    const uint8_t* row(int32_t y) const {
        return y < rows() ? &bits[static_cast<size_t>(y) * blank.size()] : blank.data();
    }

    // Only the rows that came are encoded, though the format states the full height. A stencil is
    // therefore placed with place_of_rows.
    std::unique_ptr<xlat_samples> encode(xlat_canvas& canvas) const {
        xlat_job& job = canvas.job;
        xlat_sample_format format{grid.width, grid.height, 1, 1};
        format.layout = layout_without_mask(canvas, format);
        auto samples = std::make_unique<xlat_samples>(
            job, format, xlat_choose_filter(job, format, job.options.mono.compression, job.options.mono, false));
        for (int32_t y = 0; y < rows(); ++y)
            samples->add_packed_row(as_text({row(y), blank.size()}), nullptr);
        samples->data.fail(samples->finish());
        return samples;
    }

    // A rectangle for each run; equal rows share theirs. Null: out of memory.
    ps_owner<rip_path*> outline(rip_context* ctx, const rip_matrix& square) const {
        ps_owner path = path_new(ctx, 64);
        // Corners are computed from whole column and row numbers, in double, so rectangles that
        // touch get exactly the same coordinates and leave no gap.
        const auto corner = [&](size_t column, int32_t y) {
            const double u = static_cast<double>(column) / grid.width, v = static_cast<double>(y) / grid.height;
            return device_point{static_cast<float>(square.a * u + square.c * v + square.tx),
                                static_cast<float>(square.b * u + square.d * v + square.ty)};
        };
        // If rows 0 to 2 are equal, y1 moves on to 3 and their rectangles reach from 0 to 3. Then
        // y0 becomes 3 and y1 becomes 4.
        for (int32_t y0 = 0, y1 = 1; y0 < rows() && path; y0 = y1++) {
            while (y1 < rows() && std::memcmp(row(y0), row(y1), blank.size()) == 0)
                ++y1;
            xlat_for_each_run(row(y0), static_cast<size_t>(grid.width), [&](size_t x0, size_t x1) {
                // A failure empties the path, which ends both loops and tells the caller.
                if (path &&
                    failed(path_add_quad(ctx, path, {corner(x0, y0), corner(x1, y0), corner(x1, y1), corner(x0, y1)})))
                    path = {};
            });
        }
        return path;
    }

    sample_grid grid;

private:
    void keep_row(const uint8_t* row) {
        // Rows beyond the height that the image states are dropped.
        if (rows() < grid.height)
            bits.insert(bits.end(), row, row + blank.size());
    }

    std::unique_ptr<row_resampler> resampler;
    std::vector<uint8_t> bits, blank;
};

// Collects a stencil and paints it in finish(), where the current paint is asked for.
class stencil_image final : public xlat_image {
public:
    stencil_image(xlat_canvas& target, const image_record& image)
        : canvas(target), square(unit_square_of(image)), interpolate(image.interpolate || image.mask_interpolate),
          mask(canvas, image) {}

    rip_status add_rows(const image_record& rows) override {
        mask.add_row(rows.mask_row_data);
        return rip_spend(canvas.ctx, static_cast<uint64_t>(rows.mask_width) * 2 * platform::work_budget::per_pixel);
    }

    rip_status finish() override {
        xlat_paint paint;
        RETURN_IF_FAILED(xlat_current_paint(canvas, paint));
        // Without any row, place_of_rows would give a square without height.
        if (!paint.paints || mask.rows() == 0)
            return rip_status::ok;
        // Such a paint can't colour an image mask, so the painted runs are filled as a path.
        if (paint.only_fills) {
            const ps_owner outline = mask.outline(canvas.ctx, square);
            return outline ? xlat_fill(canvas, outline, fill_rule::nonzero) : rip_status::VMerror;
        }
        for (xlat_writer& writer : canvas.writers) {
            // A plate on which the colour leaves nothing gets no stencil.
            const std::optional<xlat_colour> colour = xlat_colour_on(paint, writer.plate);
            if (!colour)
                continue;
            const std::unique_ptr<xlat_samples> samples = mask.encode(canvas);
            RETURN_IF_FAILED(samples->data.status());
            RETURN_IF_FAILED(writer.begin_mark(&*colour));
            writer.set_colour(*colour);
            writer.open_level();
            // The square is shortened to the rows that came, to match the data of encode().
            writer.set_matrix(canvas.from_engine(place_of_rows(square, mask.rows(), mask.grid.height)));
            xlat_put_image(writer, {samples.get(), nullptr, true, interpolate, false, {}, {}});
            writer.close_level();
        }
        return canvas.status();
    }

private:
    xlat_canvas& canvas;
    const rip_matrix square;
    const bool interpolate;
    mask_bitmap mask;
};

// ----- colours

// Rows of one byte for each sample, converted pixel by pixel.
class pixel_converter {
public:
    using pixel_function = std::function<void(const uint8_t* in, uint8_t* out)>;

    // With one byte of input, all 256 results are computed here. The function is thus called
    // during construction, and whatever it uses must be ready by then.
    pixel_converter(size_t pixels, size_t inputs, size_t outputs, pixel_function each)
        : in_size(inputs), out_size(outputs), convert(std::move(each)), row(pixels * outputs) {
        table.resize(inputs == 1 ? 256 * outputs : 0);
        for (size_t value = 0; value < table.size() / outputs; ++value) {
            const auto sample = static_cast<uint8_t>(value);
            convert(&sample, &table[value * outputs]);
        }
    }

    // The result stays valid until the next call. A pixel equal to the one before it copies that
    // result, which spares the conversion in plain areas.
    const uint8_t* operator()(const uint8_t* in) {
        for (size_t at = 0; at < row.size(); at += out_size, in += in_size) {
            if (!table.empty())
                std::copy_n(&table[*in * out_size], out_size, &row[at]);
            else if (at > 0 && std::equal(in, in + in_size, in - in_size))
                std::copy_n(&row[at - out_size], out_size, &row[at]);
            else
                convert(in, &row[at]);
        }
        return row.data();
    }

private:
    size_t in_size, out_size;
    pixel_function convert;
    std::vector<uint8_t> table, row;
};

// Rounds to the nearest byte, so 0.5 becomes 128. The share must lie between 0 and 1, as the cast
// can't hold anything else.
uint8_t byte_of(float share) { return static_cast<uint8_t>(share * 255 + 0.5F); }

// Samples of two values become bits, the first value being 0. That is the background in most scans, which is what
// the fax codes are made for.
struct two_levels {
    std::optional<uint8_t> first, second;
    std::vector<uint8_t> bits;

    // Gives one byte of 0 or 1 for each sample. A first row of 255 255 0 sets `first` to 255 and
    // `second` to 0, and becomes 0 0 1. Both values then stay for the whole image. The count must
    // not be 0.
    const uint8_t* operator()(const uint8_t* row, size_t count) {
        const uint8_t zero = first.value_or(row[0]);
        first = zero;
        bits.resize(count);
        for (size_t i = 0; i < count; ++i)
            bits[i] = row[i] != zero;
        // `second` is looked for until a row has a value other than `first`; a plain image never
        // sets it.
        if (const auto other = second ? bits.end() : std::ranges::find(bits, 1); other != bits.end())
            second = row[other - bits.begin()];
        return bits.data();
    }
    // Tells whether the row that became the bits has no third value.
    bool is_exact_for(const uint8_t* row) const {
        for (size_t i = 0; i < bits.size(); ++i)
            if (bits[i] && row[i] != *second)
                return false;
        return true;
    }
};

// The ways a mask can travel: not at all, within the data of the image, as data of its own, or as
// a path that clips the image.
enum class mask_treatment : uint8_t { none, in_rows, own_data, clip };

// Writes an image with colours of its own. begin() must have returned ok before rows are added,
// since it settles the colour space, the mask, the size and at least one stream. Each row then
// passes through write_row and send_row into every stream, and finish() writes one call for each.
class colour_image final : public xlat_image {
public:
    colour_image(xlat_canvas& target, const image_record& image)
        : canvas(target), job(target.job), options(job.options), notices(target.image_notices), placed(image),
          square(unit_square_of(image)), source(main_grid(image)), grid(source) {}

    // `placed` points to nothing valid afterwards.
    rip_status begin() {
        RETURN_IF_FAILED(xlat_space_of(job, *placed.colour, given));
        RETURN_IF_FAILED(conversion.prepare(job, *given, canvas.plates));
        // The decoding and the converters count on one value for each component of the space.
        if (given->components() != static_cast<size_t>(placed.ncomps))
            return rip_status::rangecheck;
        if (conversion.to->is_separation("None"))
            return rip_status::handled;
        // Indices above 255 don't fit into a byte. The grids must have their 16 bits before the
        // streams are laid out.
        has_wide_indices = is_indexed() && placed.bits == 16 && given->ranges[0].hi > 255;
        if (has_wide_indices)
            source.bits = grid.bits = 16;
        // Must come before the mask is planned, which asks for the number of components that are
        // written.
        RETURN_IF_FAILED(choose_space());
        // An image with a mask is not downsampled, so that its rows and those of the mask still
        // match.
        if (placed.kind == image_kind::masked) {
            choose_mask_treatment();
            plan_coverage();
        } else if (!notices.rendered) {
            // Palette indices can't be averaged, as the result would be an unrelated colour.
            resampler =
                plan_downsampling(canvas, placed.matrix, class_options(), !is_indexed() && !is_two_level(), grid);
            if (!resampler)
                resampler = limit_shading(canvas, grid);
        }
        // A plate that overprinting leaves untouched gets no stream. With no stream left, the
        // image has nothing to do.
        for (xlat_writer& writer : canvas.writers)
            if (!writer.plate || !xlat_spares_plate(*conversion.to, *writer.plate, canvas.ctx->gs->overprint()))
                add_stream(writer);
        return streams.empty() ? rip_status::handled : rip_status::ok;
    }

    rip_status add_rows(const image_record& rows) override {
        // The mask's row goes first, so that an image row arriving with it need not wait.
        if (mask && rows.has_mask_row)
            add_mask_row(rows.mask_row_data);
        // Rows beyond the stated height are counted but not used.
        if (rows.has_row && rows_taken++ < source.height) {
            // It is reduced anew for each place that shows it.
            constexpr uint64_t per_byte_read = 1;
            if (!resampler || resampler->looks_at_next())
                RETURN_IF_FAILED(rip_spend(canvas.ctx, source.row_bytes() * per_byte_read));
            const uint8_t* row = placed.bits == 16 && !has_wide_indices ? narrow(rows.row_data) : rows.row_data;
            if (resampler) {
                for (resampler->take(row, nullptr); resampler->ready();)
                    write_row(resampler->next());
            } else if ((treatment == mask_treatment::in_rows || coverer || replaces_hidden) &&
                       mask_rows() < rows_taken) {
                // The row needs its mask row, which hasn't come. It is copied, because the
                // caller's buffer doesn't last. No resampler is at work here, so the source's row
                // size fits.
                early_rows.emplace_back(row, row + source.row_bytes());
            } else {
                // Rows that waited must go first, as write_row numbers them in the order they
                // come.
                write_early_rows(grid.height);
                write_row(row);
            }
        }
        // The new mask row may release rows that waited for it.
        if (mask)
            write_early_rows(mask_rows());
        RETURN_IF_FAILED(spend_on_written_rows());
        return streams.front().samples ? streams.front().samples->data.status() : rip_status::ok;
    }

    rip_status finish() override {
        // An image without any row leaves the page as it was.
        if (rows_taken == 0)
            return rip_status::ok;
        // Rows whose mask never came are written now without it.
        write_early_rows(grid.height);
        RETURN_IF_FAILED(spend_on_written_rows());
        const std::vector<uint8_t> blank(grid.row_bytes(), paper());
        while (rows_written < rows_wanted())
            write_row(blank.data());
        // If nothing showed in any row, the rows are still owed to the data and are sent blank.
        send_hidden_rows(blank.data());
        // Without all rows, the data of the image and of its mask would cover different places.
        if (treatment == mask_treatment::own_data && (rows_taken < source.height || mask->rows() < mask->grid.height))
            treatment = mask_treatment::clip;
        for (plate_stream& stream : streams)
            RETURN_IF_FAILED(write_call(stream));
        return rip_status::ok;
    }

private:
    // What one writer gets of the image. The alternatives are fed side by side and dropped when
    // they lose.
    struct plate_stream {
        xlat_writer& writer;
        std::unique_ptr<xlat_samples> samples{}; // null: the image only clears its place
        // The same rows packed in another way, until one of both is clearly smaller.
        std::unique_ptr<xlat_samples> rival{};
        // The same rows as bits, until one has a third value.
        std::unique_ptr<xlat_samples> bilevel{};
        std::optional<pixel_converter> convert{};
        std::optional<two_levels> levels{};
    };

    bool is_indexed() const { return given->family == xlat_family::indexed; }
    bool is_level1_spot() const { return options.level == 1 && written->is_named(); } // Its 0 is full ink.
    bool is_hifi() const { return options.level > 1 && written->hifi; }
    bool is_two_level() const { return placed.source_bits == 1 && placed.ncomps == 1; }

    // Separations hold one component on each plate, so they go by the options for gray images.
    const xlat_image_options& class_options() const {
        if (is_two_level())
            return options.mono;
        return options.separations || conversion.to->components() == 1 ? options.gray : options.colour;
    }

    // ----- planning

    rip_status choose_space() {
        // At level 1 only the page's procedure for spot colours takes tints.
        if (options.level == 1 && !options.separations && conversion.to->is_named() &&
            (canvas.is_captured() || placed.kind == image_kind::masked || !xlat_spot_resource(job, *conversion.to)))
            RETURN_IF_FAILED(conversion.go_beyond_colorants(job));
        // The palette can be written as it is if an index fits into a byte and the output takes
        // several colours at once. Otherwise each index is turned into its colour.
        keeps_palette = is_indexed() && options.level > 1 && !options.separations && given->ranges[0].hi < 256 &&
                        conversion.to->has_unit_ranges();
        written = keeps_palette ? given.get() : conversion.to;
        for (size_t i = 0; i < given->components(); ++i) {
            const float_range range = is_indexed() ? float_range{0, 255} : given->ranges[i];
            // The record gives a start and a span for each component: 1 and -1 become the range
            // from 1 to 0, an inverted image. Without them, an index stands for itself.
            decode.push_back(placed.decode
                                 ? float_range{placed.decode[2 * i], placed.decode[2 * i] + placed.decode[2 * i + 1]}
                                 : range);
        }
        return rip_status::ok;
    }

    void choose_mask_treatment() {
        constexpr int32_t widest = 65534;
        const bool same_size = placed.mask_width == grid.width && placed.mask_height == grid.height;
        mask.emplace(canvas, placed);
        // The clip is what remains if no branch below applies. It works at each level, and for any
        // size of the mask.
        treatment = mask_treatment::clip;
        if (options.level == 1 || !options.masks || canvas.is_captured())
            return;
        if (same_size && options.level == 3 && notices.rendered) {
            treatment = mask_treatment::own_data; // Only rows of one length can be predicted from each other.
            replaces_hidden = true;
        } else if (same_size && options.level == 3) {
            treatment = mask_treatment::in_rows;
            // Runs are used only if the options allow them, the image isn't fragmented and the row
            // is short enough; otherwise the mask goes along as bits.
            const bool takes_runs = options.masks_as_runs && !notices.fragmented && grid.width <= widest;
            layout = takes_runs ? xlat_row_layout::runs : xlat_row_layout::mask_bits;
        } else if (same_size && grid.width * static_cast<int64_t>(written->components()) <= widest) {
            // Below level 3 the mask is mixed into the samples as bytes. The limit is on the
            // samples in a row, so an image of three components may be 21844 pixels wide.
            treatment = mask_treatment::in_rows;
            layout = xlat_row_layout::mask_bytes;
        } else if (options.level == 3) {
            treatment = mask_treatment::own_data;
        }
    }

    // For a palette, the smallest of 1, 2, 4 or 8 bits that holds the last index: 15 needs 4,
    // while 20 needs 5 and gets 8.
    int32_t written_bits() const {
        if (options.level == 1 || layout == xlat_row_layout::runs || layout == xlat_row_layout::mask_bytes)
            return 8;
        if (keeps_palette)
            return static_cast<int32_t>(
                std::bit_ceil(static_cast<unsigned>(std::bit_width(static_cast<unsigned>(given->ranges[0].hi)))));
        return is_two_level() && (options.separations || written->components() == 1) ? 1 : 8;
    }

    // What the job itself used, unless the options rule out losses.
    xlat_compression wanted_compression() const {
        using enum xlat_compression;
        // The options for the class decide first, and the job's own filter only adjusts them. An
        // image that came with a lossless filter is never given JPEG here: `dct` becomes `flate`.
        // One that came as JPEG stays so if no compression is set.
        const xlat_compression of_class = notices.rendered ? options.rendered_compression : class_options().compression;
        const ps_value own = placed.preferred_filter;
        if (own == "DCTEncode"_n)
            return of_class == none ? dct : of_class;
        if (own == "FlateEncode"_n || own == "LZWEncode"_n)
            return of_class == none || of_class == dct ? flate : of_class;
        return own == "CCITTFaxEncode"_n && of_class == none ? ccitt : of_class;
    }

    void convert_pixel(const xlat_plate* plate, const uint8_t* in, uint8_t* out) const {
        xlat_components values;
        // Sample 0 stands for the low end and 255 for the high end of the component's range.
        for (size_t i = 0; i < decode.size(); ++i)
            values[i] = std::lerp(decode[i].lo, decode[i].hi, static_cast<float>(in[i]) / 255);
        // The two bytes form one index, copied since the row may not be aligned. Indices past the
        // palette get its last entry.
        if (has_wide_indices) {
            uint16_t index;
            std::memcpy(&index, in, sizeof index);
            values[0] = std::min(static_cast<float>(index), given->ranges[0].hi);
        }
        // The index itself is written, after decoding and limited to the last entry; the colour
        // conversion is left out.
        if (keeps_palette) {
            *out = static_cast<uint8_t>(std::min(values[0], given->ranges[0].hi) + 0.5F);
            return;
        }
        conversion(values);
        // Plates and spot colours at level 1 are written as light: full ink gives 0, and no ink
        // 255.
        if (plate || is_level1_spot())
            *out = byte_of(1 - (plate ? xlat_ink_on(*plate, *written, values) : values[0]));
        else
            for (size_t i = 0; i < written->components(); ++i)
                out[i] = byte_of(written->ranges[i].share_of(values[i]));
    }

    void add_stream(xlat_writer& writer) {
        plate_stream& stream = streams.emplace_back(plate_stream{writer});
        const xlat_plate* plate = writer.plate;
        // The stream is left without samples, and write_call then paints the place white on this
        // plate. With a mask the samples are needed.
        if (plate && !mask && !xlat_space_has_plate(*written, *plate))
            return;
        xlat_sample_format format{grid.width, grid.height, plate ? 1 : static_cast<int32_t>(written->components()),
                                  written_bits()};
        format.layout = treatment == mask_treatment::in_rows ? layout : layout_without_mask(canvas, format);
        // The lambda reads `format` by reference, so its second call below sees the changed
        // `rendered` and may choose another filter. That one becomes the rival.
        const auto choose_filter = [&] {
            return xlat_choose_filter(job, format, wanted_compression(), class_options(), !keeps_palette && !mask);
        };
        const xlat_filter filter = choose_filter();
        stream.samples = std::make_unique<xlat_samples>(job, format, filter);
        format.rendered = notices.rendered;
        if (const xlat_filter other = choose_filter(); other.decode != filter.decode)
            stream.rival = std::make_unique<xlat_samples>(job, format, other);
        // Without a converter the samples go out as they came, and the job's decoding is written
        // with the call.
        if (plate || conversion.changes() || is_level1_spot())
            stream.convert.emplace(grid.width, decode.size() * (has_wide_indices ? 2 : 1), format.components,
                                   [this, plate](const uint8_t* in, uint8_t* out) { convert_pixel(plate, in, out); });
        // An image with one component in bytes may turn out to have two values only. It is packed
        // as bits too until a third value shows up.
        if (options.level > 1 && !keeps_palette && !mask && format.components == 1 && format.bits == 8) {
            format.bits = 1;
            stream.bilevel = std::make_unique<xlat_samples>(
                job, format, xlat_choose_filter(job, format, options.mono.compression, options.mono, false));
        }
        if (format.bits == 1 && !keeps_palette)
            stream.levels.emplace();
    }

    // ----- rows

    const uint8_t* narrow(const uint8_t* row) {
        // Indices are cut off at 255, other samples are scaled and rounded: 129 becomes 1, and
        // 65535 becomes 255. The result lasts until the next call.
        narrowed.resize(source.row_samples());
        for (size_t i = 0; i < narrowed.size(); ++i) {
            uint16_t sample;
            std::memcpy(&sample, row + 2 * i, 2);
            narrowed[i] = static_cast<uint8_t>(is_indexed() ? std::min<int>(sample, 255) : (sample + 128) / 257);
        }
        return narrowed.data();
    }

    // With the usual decoding, 255 is white in gray and RGB, and 0 means no ink in CMYK.
    uint8_t paper() const { return given->family == xlat_family::device && given->components() < 4 ? 255 : 0; }

    // A mask that becomes a clip is also kept at the image's size, unless it is coarser. There a pixel shows if any
    // part of it does.
    void plan_coverage() {
        // Must follow the choice of the treatment. Without a coverer, the image's rows neither
        // wait for a clip's mask nor have hidden pixels replaced.
        if (treatment == mask_treatment::clip && mask->grid.width >= grid.width && mask->grid.height >= grid.height)
            coverer = downsampler_new(downsample_method::cover, mask->grid, grid.width, grid.height);
    }

    // Counted in rows of the image, so that it can be compared with rows_taken.
    int32_t mask_rows() const { return coverer ? static_cast<int32_t>(coverage.size()) : mask->rows(); }

    void add_mask_row(const uint8_t* row) {
        mask->add_row(row);
        if (!coverer)
            return;
        for (coverer->take(row, nullptr); coverer->ready();) {
            const uint8_t* covered = coverer->next();
            // One bit for each pixel, rounded up to whole bytes: 10 pixels take 2.
            coverage.emplace_back(covered, covered + (grid.width + 7) / 8);
        }
    }

    // Returns the row's bits for the pixels that show, or null where it doesn't matter what the others hold.
    const uint8_t* shown_pixels(int32_t y) const {
        if (replaces_hidden)
            return y < mask->rows() ? mask->row(y) : nullptr;
        return y < std::ssize(coverage) ? coverage[static_cast<size_t>(y)].data() : nullptr;
    }

    // A clip lets through a fringe of what the mask hides, and so do readers that reduce image and mask each by itself.
    // That gets the colour of the nearest pixel that shows in its row, or else of the pixel above it. Returns false if
    // nothing shows in this row or above.
    bool replace_hidden(const uint8_t* row, const uint8_t* shown) {
        const size_t width = static_cast<size_t>(grid.width), size = grid.row_bytes() / width;
        const auto repeat = [&](size_t pixel, size_t from, size_t to) {
            for (size_t x = from; x < to; ++x)
                std::copy_n(row + pixel * size, size, &visible[x * size]);
        };
        // In a row of 10 where pixels 2, 3 and 8 show, 0 and 1 take the colour of 2, 4 and 5 that
        // of 3, 6 and 7 that of 8, and 9 that of 8.
        size_t last_end = 0;
        xlat_for_each_run(shown, width, [&](size_t start, size_t end) {
            // The buffer gets its size at the first run that shows. While it is empty nothing has
            // shown yet, which the result tells. A row without runs leaves it holding the row
            // above.
            visible.resize(grid.row_bytes());
            const size_t middle = last_end ? (last_end + start) / 2 : 0;
            if (last_end)
                repeat(last_end - 1, last_end, middle);
            repeat(start, middle, start);
            std::copy(row + start * size, row + end * size, &visible[start * size]);
            last_end = end;
        });
        if (last_end)
            repeat(last_end - 1, last_end, width);
        return !visible.empty();
    }

    // Each place has its own rows, and they are compressed one by one. Those of flattened areas are mostly plain, and
    // the whole of a banner may be one.
    rip_status spend_on_written_rows() {
        constexpr uint64_t per_rendered_byte = 3;
        const uint64_t per_byte = notices.rendered ? per_rendered_byte : platform::work_budget::per_byte;
        // Only rows written since the last call are paid for.
        const auto rows = static_cast<uint64_t>(rows_written - std::exchange(rows_paid, rows_written));
        return rip_spend(canvas.ctx, rows * grid.row_bytes() * per_byte);
    }

    void write_row(const uint8_t* row) {
        // The number must match the mask's row, so rows have to be written in order, with none
        // left out.
        const int32_t y = rows_written++;
        if (const uint8_t* const shown = shown_pixels(y)) {
            // No colour is known yet for this row, so it is only counted. The first row that shows
            // sends the counted ones.
            if (!replace_hidden(row, shown)) {
                ++hidden_rows;
                return;
            }
            row = visible.data();
        }
        send_hidden_rows(row);
        // With `in_rows` no row is ever held back as hidden, so each mask row meets its own image
        // row.
        send_row(row, treatment == mask_treatment::in_rows ? mask->row(y) : nullptr);
    }

    // The rows above the first one that shows are sent as copies of that one.
    void send_hidden_rows(const uint8_t* row) {
        for (; hidden_rows > 0; --hidden_rows)
            send_row(row, nullptr);
    }

    // The mask's row is null unless it goes into the same data.
    void send_row(const uint8_t* row, const uint8_t* mask_row) {
        for (plate_stream& stream : streams) {
            if (!stream.samples)
                continue;
            // A row is converted for each stream, as plates take different inks from it.
            const uint8_t* samples = stream.convert ? (*stream.convert)(row) : row;
            if (stream.levels) {
                const uint8_t* const bits = (*stream.levels)(samples, static_cast<size_t>(grid.width));
                // Without a byte alternative the bits are the samples themselves.
                if (!stream.bilevel) {
                    samples = bits;
                } else if (stream.levels->is_exact_for(samples)) {
                    stream.bilevel->add_row(bits, nullptr);
                } else {
                    // A third value rules out bits for good, and the bytes go on alone.
                    stream.bilevel.reset();
                    stream.levels.reset();
                }
            }
            stream.samples->add_row(samples, mask_row);
            if (stream.rival) {
                stream.rival->add_row(samples, mask_row);
                constexpr int64_t clearly = 100000;
                // Packing twice costs time, so the larger one goes as soon as it is 100000 bytes
                // behind.
                drop_larger(stream, clearly);
            }
        }
    }

    // Needs a rival. After the swap `samples` is the smaller one, so with a least difference of 0
    // the rival always goes.
    static void drop_larger(plate_stream& stream, int64_t least_difference) {
        if (stream.rival->data.size() < stream.samples->data.size())
            stream.samples.swap(stream.rival);
        if (stream.rival->data.size() - stream.samples->data.size() >= least_difference)
            stream.rival.reset();
    }

    // Bits keep the dots of a halftone sharp, which JPEG data don't. But the fax codes suit fine dots badly, and these
    // may take less room as bytes.
    static void choose_depth(plate_stream& stream) {
        // Equal sizes go to the bits. If the bytes win, `levels` must go, or written_decode would
        // describe them as bits.
        if (stream.samples->filter.name == "DCT" || stream.bilevel->data.size() <= stream.samples->data.size())
            stream.samples = std::move(stream.bilevel);
        else
            stream.levels.reset();
    }

    // The last row that came may be a part of a downsampled one. JPEG data must have all rows.
    int32_t rows_wanted() const {
        const auto is_jpeg = [](const plate_stream& s) { return s.samples && s.samples->filter.name == "DCT"; };
        if (rows_taken >= source.height || std::ranges::any_of(streams, is_jpeg))
            return grid.height;
        // Rounded up, so that a partial row gets its place: 301 of 1000 rows reduced to 500 give
        // 151. The product needs 64 bits.
        return static_cast<int32_t>((int64_t{rows_taken} * grid.height + source.height - 1) / source.height);
    }

    void write_early_rows(int32_t up_to) {
        for (; !early_rows.empty() && rows_written < up_to; early_rows.pop_front())
            write_row(early_rows.front().data());
    }

    // ----- the call

    std::vector<float> written_decode(const plate_stream& stream) const {
        // Each sample then decodes to itself as an index; with 4 bits the range is 0 to 15.
        if (keeps_palette)
            return {0, static_cast<float>((1 << stream.samples->format.bits) - 1)};
        // Converted samples span the ranges of the written space, while others still carry the
        // job's decoding.
        std::vector<float_range> ranges = stream.convert ? written->ranges : decode;
        if (stream.writer.plate)
            ranges = {{0, 1}};
        if (stream.levels) {
            const auto level = [range = ranges[0]](uint8_t sample) {
                return std::lerp(range.lo, range.hi, static_cast<float>(sample) / 255);
            };
            // Bit 0 stands for the first value and bit 1 for the second. An image of 255 alone has
            // no second value and gets 0 for it, which no bit uses.
            return {level(*stream.levels->first), level(stream.levels->second.value_or(~*stream.levels->first))};
        }
        std::vector<float> ends;
        // The list stays empty when all ranges are 0 to 1.
        if (std::ranges::any_of(ranges, [](float_range range) { return range != float_range{0, 1}; }))
            for (const auto [lo, hi] : ranges)
                ends.insert(ends.end(), {lo, hi});
        return ends;
    }

    // A spot colour's procedure on the page selects the colour itself; `spot` gets its name then.
    void select_space(const xlat_writer& writer, xlat_text& out, xlat_uses& uses,
                      std::optional<std::string>* spot) const {
        if (spot && !writer.plate) {
            const xlat_resource* ink =
                is_hifi() ? xlat_hifi_resource(job, *written) : xlat_spot_resource(job, *written);
            if (ink) {
                uses.need(*ink);
                *spot = ink->colour_key;
                return;
            }
        }
        // The image operators of level 1 imply the colour space, so only the use of process
        // colours is noted.
        if (options.level == 1) {
            xlat_note_process_colours(writer.plate ? 1 : written->components(), uses);
        } else if (written->family == xlat_family::cie && !writer.plate) {
            const xlat_resource* resource = nullptr;
            out.fail(xlat_space_resource(job, *written, resource));
            if (!resource)
                return;
            uses.need(*resource);
            xlat_select_space(job, *resource, out);
        } else {
            xlat_put_space(job, writer.plate ? xlat_device_space(1) : *written, out, uses);
            out << " setcolorspace\n";
        }
    }

    // The space and the operands are stored apart, because xlat_repeat_image sets the matrix
    // between them. The first showing takes the same way as the later ones.
    rip_status keep(const plate_stream& stream, const xlat_image_call& call) {
        auto kept = std::make_shared<xlat_kept_image>();
        kept->is_cie = written->family == xlat_family::cie;
        select_space(stream.writer, kept->space, kept->uses, nullptr);
        job.image_bytes += call.samples->data.size() + (call.mask ? call.mask->data.size() : 0);
        xlat_keep_image(job, call, kept->operands, kept->uses);
        job.images.push_back(std::move(kept));
        // Numbers begin with 1, so the size after adding is the number of this image.
        canvas.image_notices.last_kept = static_cast<int32_t>(job.images.size());
        return xlat_repeat_image(canvas, canvas.image_notices.last_kept, placed);
    }

    rip_status write_call(plate_stream& stream) {
        xlat_writer& writer = stream.writer;
        xlat_image_call call{nullptr, nullptr, false, placed.interpolate, placed.mask_interpolate, {}, {}};
        if (stream.samples) {
            // Sizes can be compared for good only once all data are finished.
            RETURN_IF_FAILED(stream.samples->finish());
            if (stream.rival) {
                RETURN_IF_FAILED(stream.rival->finish());
                drop_larger(stream, 0);
            }
            if (stream.bilevel) {
                RETURN_IF_FAILED(stream.bilevel->finish());
                // The smaller of the two byte versions meets the bits here. The decoding comes
                // after, since it depends on which one won.
                choose_depth(stream);
            }
            call.samples = stream.samples.get();
            call.decode = written_decode(stream);
        }
        const bool is_whole = rows_taken >= source.height;
        // A mask that hides nothing is left out.
        const std::unique_ptr<xlat_samples> mask_data =
            treatment == mask_treatment::own_data && !mask->paints_all() ? mask->encode(canvas) : nullptr;
        call.mask = mask_data.get();
        // Only a complete image that needs no clip is kept, as neither clip belongs to what is
        // stored.
        if (is_whole && notices.comes_again && options.reusable_images &&
            (!mask || treatment == mask_treatment::own_data || layout == xlat_row_layout::runs))
            return keep(stream, call);

        ps_owner<rip_path*> outline;
        if (treatment == mask_treatment::clip) {
            outline = mask->outline(canvas.ctx, square);
            if (!outline)
                return rip_status::VMerror;
        }

        RETURN_IF_FAILED(writer.begin_mark());
        writer.open_level();
        if (!is_whole) { // What was painted before shows in the place of the rows that never came.
            ps_owner<rip_path*> received;
            // The clip covers the share of rows that came, 25 of 100 being a quarter of the
            // square. It hides the blank rows that fill up the data.
            RETURN_IF_FAILED(
                path_make_rect(canvas.ctx, square, 0, 0, 1, float(rows_taken) / float(source.height), received));
            writer.clip(received, fill_rule::nonzero);
        }
        if (outline)
            writer.clip(outline, fill_rule::nonzero);
        writer.flush();
        writer.set_overprint();
        if (written->family == xlat_family::cie)
            writer.set_intent(placed.intent);
        // Captured pages and masked images get no spot procedure and select the space in the
        // ordinary way.
        if (stream.samples)
            select_space(writer, writer.out, writer.uses, canvas.is_captured() || mask ? nullptr : &call.spot);
        call.is_hifi = call.spot && is_hifi();
        // The matrix goes by the rows in the data, blank ones included, while the clip above goes
        // by the rows that came.
        writer.set_matrix(canvas.from_engine(place_of_rows(square, rows_written, grid.height)));
        if (stream.samples)
            xlat_put_image(writer, call);
        else
            writer.out << "0 0 1 1 re 1 g f\n";
        writer.close_level();
        return writer.out.status();
    }

    xlat_canvas& canvas;
    xlat_job& job;
    const xlat_options& options;
    // A copy from the start of the image; keep() changes the canvas's own notices.
    const xlat_image_notices notices;
    const image_record placed;
    const rip_matrix square;
    sample_grid source; // as the rows arrive
    sample_grid grid;   // after downsampling

    std::shared_ptr<const xlat_space> given;
    std::vector<float_range> decode; // what the samples 0 and 255 stand for
    xlat_conversion conversion;
    const xlat_space* written = nullptr;
    bool keeps_palette = false;
    bool has_wide_indices = false; // The palette is so long that the rows have two bytes for each index.

    std::optional<mask_bitmap> mask;
    mask_treatment treatment = mask_treatment::none;
    bool replaces_hidden = false;                    // The mask has the image's size, and data of its own.
    xlat_row_layout layout = xlat_row_layout::plain; // of rows that hold the mask

    // The first reduces the image, the second brings a mask to the image's size. They are not used
    // together, since an image with a mask isn't reduced.
    std::unique_ptr<row_resampler> resampler, coverer;
    std::vector<std::vector<uint8_t>> coverage; // the rows of the mask at the image's size, if the mask becomes a clip
    std::deque<plate_stream> streams;
    std::vector<uint8_t> narrowed, visible;
    std::deque<std::vector<uint8_t>> early_rows; // wait for the mask's
    // Rows taken are counted as they arrive, rows written after downsampling, so the two differ
    // for a reduced image.
    int32_t rows_taken = 0, rows_written = 0, rows_paid = 0;
    int32_t hidden_rows = 0; // They are written, but not yet sent.
};

} // namespace

rip_status xlat_begin_image(xlat_canvas& canvas, const image_record& image) {
    const sample_grid grid = main_grid(image), mask = mask_grid(image);
    const bool is_stencil = image.kind == image_kind::stencil;
    // Such an image paints nothing: it has no samples, its mask has none, the canvas takes no
    // colour in separations, or its place can't be marked. The classes rely on sizes above 0, as
    // they divide by them.
    if (grid.width <= 0 || grid.height <= 0 ||
        (image.kind != image_kind::image && (mask.width <= 0 || mask.height <= 0)) ||
        (!is_stencil && !canvas.takes_colour && canvas.job.options.separations) ||
        !mark_square(canvas, unit_square_of(image)))
        return rip_status::handled;
    if (is_stencil) {
        canvas.image = std::make_unique<stencil_image>(canvas, image);
        return rip_status::ok;
    }
    auto begun = std::make_unique<colour_image>(canvas, image);
    const rip_status status = begun->begin();
    // The canvas gets the image only if rows are wanted. Any other status, `handled` included,
    // discards it.
    if (status == rip_status::ok)
        canvas.image = std::move(begun);
    return status;
}

rip_status xlat_repeat_image(xlat_canvas& canvas, int32_t number, const image_record& image) {
    // Numbers begin with 1 and can't go past the images kept so far.
    if (number < 1 || number > std::ssize(canvas.job.images))
        return rip_status::typecheck;
    const xlat_kept_image& kept = *canvas.job.images[static_cast<size_t>(number - 1)];
    const rip_matrix square = unit_square_of(image);
    if (!mark_square(canvas, square))
        return rip_status::ok;
    xlat_writer& writer = canvas.writers.front();
    RETURN_IF_FAILED(writer.begin_mark());
    writer.open_level();
    writer.set_overprint();
    // The intent comes from the current graphics state, as the kept data hold none.
    if (kept.is_cie)
        writer.set_intent(canvas.ctx->gs->rendering_intent);
    // What the kept image needs must be noted anew for each place that shows it.
    writer.uses.add(kept.uses);
    writer.out << kept.space;
    // The matrix stands between space and operands, because it is the one part that differs from
    // place to place.
    writer.set_matrix(canvas.from_engine(square));
    writer.out << kept.operands;
    writer.close_level();
    return writer.out.status();
}

} // namespace rip
