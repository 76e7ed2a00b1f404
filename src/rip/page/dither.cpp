// The output type "dither": line art is painted into a plane of 1 bit, images into one of 8 bits, from where they are
// diffused into the first when they are complete. Only the first is written.
#include "rip/graphics/bitrows.h"
#include "rip/graphics/gstate.h"
#include "rip/graphics/image.h"
#include "rip/graphics/device.h"
#include "rip/kernel/memory.h"
#include "rip/kernel/vm.h"
#include "rip/page/page.h"
#include "rip/graphics/pagerecord.h"
#include "rip/page/pagerender.h"
#include "rip/page/rasterjob.h"
#include "rip/raster/marks.h"
#include "rip/raster/pageoutput.h"
#include "rip/transparency/compositor.h"

#include <algorithm>
#include <utility>

namespace rip {
namespace {

// The order of the formats in open_dither gives the planes these bits: the 1-bit plane answers to
// line_art, the 8-bit one to image_samples.
constexpr uint8_t line_art = 1, image_samples = 2; // bits of plate_mask

// The writers come in two halves of equal size, first the 1-bit planes, then the 8-bit planes for
// the same plates. Only one image is in hand at a time: begin_image chooses its errors and clears
// its mask, show adds the mask row by row, and diffuse_plates then uses both through current and
// shown.
class dither_job final : public plane_job {
public:
    using plane_job::plane_job;

    rip_status begin_page(rip_context* ctx, page_output& output, const pixel_box& whole) override {
        // Errors go on from band to band but not from page to page.
        images.clear();
        current = 0;
        const band_writer& plane = *output.writers.front();
        region* const strip = region_new_rect(ctx, plane.x0, plane.y0, plane.x1, plane.y1);
        const ps_holder held(ctx, strip);
        if (!strip)
            return rip_status::VMerror;
        // This has to come before the guard, since whiten looks for the image planes in the second
        // half of the list, and the guard takes that half away.
        whiten(output, *strip);
        const line_planes guard(output);
        return plane_job::begin_page(ctx, output, whole);
    }
    rip_status write_rows(rip_context* ctx, page_output& output, int32_t y0, int32_t y1) override {
        // What was composited counts as one image, and lies in all planes.
        if (static_cast<const page_state&>(output).composited) {
            const band_writer& plane = *output.writers.front();
            region* const all = region_new_rect(ctx, plane.x0, y0, plane.x1, y1);
            const ps_holder held(ctx, all);
            if (!all)
                return rip_status::VMerror;
            // The mask of an earlier image would otherwise limit what is diffused here.
            shown.clear();
            // The same key is used in each band, so the composited rows find their own entry again
            // and their errors go on.
            find_errors({}, nullptr);
            diffuse_plates(output, *all);
            // The samples have been used up, and the plane has to be white again before the next
            // rows are composited into it.
            whiten(output, *all);
        }
        // This comes after the search above, so that the composited entry is freed too. An entry
        // still marked as drawn would not be found in the next band, and its image would start
        // again without errors.
        for (image_errors& image : images)
            image.drawn = false;
        const line_planes guard(output);
        return plane_job::write_rows(ctx, output, y0, y1);
    }
    rip_status device_keys(rip_context* ctx, page_output&, page_params& page, ps_dict* keys) override {
        const rip_status status = keys ? take_resolution(ctx, page, keys) : rip_status::ok;
        return accepted(status);
    }

    rip_matrix mask_matrix{}; // of the current image, when it has a mask

    void begin_image(const image_record& image, const page_output& output, const region& area) {
        // A shading is recognised by its pointer, with the identity in place of its matrix. Other
        // images are recognised by their matrix alone.
        find_errors(image.shading ? identity_matrix : image.matrix, image.shading);
        whiten(output, area); // Rows may be missing.
        // Clearing comes before the return below, because diffuse takes an empty mask to mean that
        // all pixels are shown.
        shown.clear();
        if (image.kind == image_kind::image)
            return;
        mask_matrix = image.mask_matrix();
        const band_writer& plane = *output.writers.back();
        shown_row_bytes = static_cast<size_t>(plane.stride + 7) / 8;
        // All bits start at 0, so pixels for which no mask row arrives are not diffused. A stride
        // of 100 pixels takes 13 bytes a row.
        shown.assign(shown_row_bytes * static_cast<size_t>(plane.y1 - plane.y0), 0);
    }
    void show(const band_writer& plane, const region& covered) {
        for_runs(plane, covered, [&](int32_t y, int32_t x0, int32_t x1) { bitrow_fill(shown_row(plane, y), x0, x1); });
    }
    // An image has been painted inside this area.
    void diffuse_plates(const page_output& output, const region& area) {
        // With 8 writers there are 4 plates, and plate 1 is diffused from writer 5 into writer 1.
        const size_t plates = output.writers.size() / 2;
        for (size_t i = 0; i < plates; ++i)
            diffuse(i, *output.writers[plates + i], *output.writers[i], area);
    }

private:
    static void whiten(const page_output& output, const region& area) {
        for (size_t i = output.writers.size() / 2; i < output.writers.size(); ++i)
            for_runs(*output.writers[i], area, [&](int32_t y, int32_t x0, int32_t x1) {
                // A sample of 255 without an earlier error comes out light and leaves a rest of 0,
                // so white adds nothing to its neighbours.
                std::fill(output.writers[i]->row(y) + x0, output.writers[i]->row(y) + x1, uint8_t{255});
            });
    }

    void diffuse(size_t plate, const band_writer& from, const band_writer& to, const region& area) {
        std::vector<std::vector<int32_t>>& errors = images[current].errors;
        if (errors.size() <= plate)
            errors.resize(plate + 1);
        std::vector<int32_t>& error = errors[plate];
        // The extra entry is for diffuse_row, which also writes to the column after the last one.
        // Values from the rows above are kept, and new entries are 0.
        error.resize(static_cast<size_t>(from.stride) + 1);
        for_runs(from, area, [&](int32_t y, int32_t first, int32_t end) {
            const auto diffuse_run = [&](int32_t x0, int32_t x1) {
                diffuse_row(from.row(y), to.row(y), x0, x1, static_cast<uint8_t>(to.invert[0]), error.data());
            };
            if (shown.empty())
                return diffuse_run(first, end);
            // Each search starts where the last run ended, so the runs of shown pixels are taken
            // from left to right until none is left before end.
            int32_t x0, x1 = first;
            while (bitrow_find_run(shown_row(from, y), x1, end, x0, x1))
                diffuse_run(x0, x1);
        });
    }

    // Calls run(y, x0, x1) from the top down, with columns of the plane.
    template<class Run> static void for_runs(const band_writer& plane, const region& area, Run&& run) {
        // Errors are handed to the row below, so the highest rows must come first. Region bands
        // are stored by rising y and are therefore read from the last; a band from 10 up to 13
        // gives the rows 12, 11, 10. Each pair of columns goes down the whole band before the next
        // pair begins.
        for (int32_t i = area.band_count(); i-- > 0;) {
            const std::span<const int32_t> xs = area.band(i);
            for (size_t k = 0; k < xs.size(); k += 2)
                for (int32_t y = area.rows[i + 1].y; y-- > area.rows[i].y;)
                    run(y, xs[k] + plane.x_bias, xs[k + 1] + plane.x_bias);
        }
    }

    // The next band may have the same image again, in the same order but perhaps without some of the others. Its errors
    // go on from there.
    void find_errors(const rip_matrix& place, const void* shading) {
        // The search starts at the last image found and wraps around: with three entries and
        // current at 2 it tries 2, 0, 1. The drawn mark keeps two images with the same key in one
        // band from sharing a row of errors.
        for (size_t i = 0; i < images.size(); ++i) {
            const size_t at = (current + i) % images.size();
            if (!images[at].drawn && images[at].place == place && images[at].shading == shading) {
                images[at].drawn = true;
                current = at;
                return;
            }
        }
        // The index is taken before the entry is added, so it is that of the new entry, whose
        // errors are still empty.
        current = images.size();
        images.push_back({place, shading, true, {}});
    }

    // While it lives the page has only the planes that are written: the first half.
    class line_planes {
    public:
        explicit line_planes(page_output& output) : writers(output.writers), all(writers) {
            writers.resize(all.size() / 2);
        }
        // The full list comes back on each way out of the scope, also after an error.
        ~line_planes() { writers = std::move(all); }
        line_planes(const line_planes&) = delete;
        line_planes& operator=(const line_planes&) = delete;

    private:
        // The reference sign belongs to writers alone: that is the output's own list, while all is
        // a copy made before the list is cut.
        std::vector<band_writer*>&writers, all;
    };

    // Of the rest, 3/8 goes to the right, 3/8 below and 1/4 below to the right. One row of errors
    // serves two rows: entries left of x are already for the next row, those from x on still for
    // this one. Two samples of 100 without earlier errors show it: the first is dark, passes on 37
    // and carries 25; the second makes 137, is light, and has a rest of -118.
    static void diffuse_row(const uint8_t* from, uint8_t* to, int32_t x0, int32_t x1, uint8_t invert, int32_t* error) {
        int32_t carried = 0;
        for (int32_t x = x0; x < x1; ++x) {
            const int32_t wanted = from[x] + error[x];
            const bool light = wanted >= 128;
            const int32_t rest = light ? wanted - 255 : wanted, share = 3 * rest / 8;
            error[x + 1] += share;
            // The entry for this column has been read, so it can now take the errors for the row
            // below: the share of this pixel and what its left neighbour carried.
            error[x] = carried + share;
            carried = rest / 4;
            const int bit = 1 << (x & 7);
            uint8_t& byte = to[x >> 3];
            // The leftmost pixel of a byte is its lowest bit, so column 10 is bit 2 of byte 1. A
            // light pixel sets its bit, or clears it when the plane is inverted.
            byte = static_cast<uint8_t>(light != (invert != 0) ? byte | bit : byte & ~bit);
        }
    }

    struct image_errors {
        rip_matrix place;
        // Only compared, never followed.
        const void* shading;
        bool drawn;                               // in the current band
        std::vector<std::vector<int32_t>> errors; // a row for each plate
    };
    uint8_t* shown_row(const band_writer& plane, int32_t y) {
        // The top row comes first: with y1 at 200, row 199 starts at offset 0 and row 198 one row
        // further on.
        return shown.data() + static_cast<size_t>(plane.y1 - 1 - y) * shown_row_bytes;
    }

    std::vector<image_errors> images; // of the page so far
    size_t current = 0;
    // A masked image is painted whole into its plane, but only the pixels that the mask shows are diffused. Their bits
    // are set here, in rows like those of the plane. Images without a mask leave it empty.
    std::vector<uint8_t> shown;
    size_t shown_row_bytes = 0;
};

// ----- "@dither": tells the two kinds of marks apart

dither_job& dither_job_of(const page_output& output) {
    // This holds only for an output whose job was made by open_dither.
    return *static_cast<dither_job*>(static_cast<raster_job*>(output.job));
}

// Returns null when the page has no planes for images, or is composited: it is then diffused as a whole.
page_output* output_of(rip_context* ctx, const dev_node* node) {
    page_output* output = nullptr;
    const rip_status status = dev_ask<control::output_state>(ctx, output, node->next);
    if (failed(status) || !output || output->writers.size() < 2)
        return nullptr;
    const auto& composited = static_cast<const page_state*>(output)->composited;
    return composited && composited->active ? nullptr : output;
}

// The choice outlasts the call, so whoever selects the image planes has to go back to line_art.
rip_status select_plane(rip_context* ctx, uint8_t planes, dev_node* node) {
    return dev_ask<control::plate_mask>(ctx, planes, node->next);
}

void forget(rip_context* ctx, dev_node* node) {
    ps_unref(ctx, static_cast<region*>(std::exchange(node->data, nullptr)));
}

// The devices further on then paint all pixels of the image, and the mask takes effect only when
// the plane is diffused.
void remove_mask(image_record& image) {
    image.kind = image_kind::image;
    image.mask_width = image.mask_height = image.mask_width0 = image.mask_height0 = 0;
    image.has_mask_row = false;
}

rip_status dither_image_begin(rip_context* ctx, image_record* image, dev_node* node) {
    // An image that never reached its end may have left its region here.
    forget(ctx, node);
    page_output* output = image->kind != image_kind::stencil && image->outline ? output_of(ctx, node) : nullptr;
    region* clip = nullptr;
    if (output)
        RETURN_IF_FAILED(dev_ask<control::page_clip>(ctx, clip, node->next));
    // The node's data stays null, which tells the later calls to pass this image on unchanged.
    if (!clip)
        return send_image_begin(ctx, image, node->next);
    ps_owner<region*> area;
    RETURN_IF_FAILED(path_to_region(ctx, image->outline, fill_rule::nonzero, nullptr, nullptr, area));
    region* inside = region_intersect(ctx, clip, area, region_result::owned);
    if (!inside)
        return rip_status::VMerror;
    node->data = inside; // counted
    // The job has to see the image before its mask is removed, since it reads the kind and the
    // mask's matrix.
    dither_job_of(*output).begin_image(*image, *output, *inside);
    const image_record_guard guard(*image);
    remove_mask(*image);
    return send_image_begin(ctx, image, node->next);
}

rip_status show_mask_row(rip_context* ctx, const image_record& image, const dev_node* node) {
    const page_output* output = output_of(ctx, node);
    if (!output)
        return rip_status::configurationerror;
    dither_job& job = dither_job_of(*output);
    // The mask's rows count from its origin: with an origin at row 10, mask row 3 is placed as row
    // 13.
    const image_row_place place{
        image.orientation, job.mask_matrix, {image.mask_origin.column, image.mask_origin.row + image.mask_row}};
    region* covered = nullptr;
    RETURN_IF_FAILED(mask_row_region(ctx, static_cast<region*>(node->data),
                                     {place, image.mask_width, image.mask_row_data}, covered));
    const ps_holder held(ctx, covered);
    job.show(*output->writers.back(), *covered);
    return rip_status::ok;
}

rip_status dither_image_data(rip_context* ctx, image_record* image, dev_node* node) {
    if (!node->data)
        return send_image_data(ctx, image, node->next);
    // The mask row is taken first because remove_mask clears has_mask_row. A call may bring a mask
    // row without an image row, and then nothing is painted.
    if (image->has_mask_row)
        RETURN_IF_FAILED(show_mask_row(ctx, *image, node));
    if (!image->has_row)
        return rip_status::ok;
    const image_record_guard guard(*image);
    remove_mask(*image);
    RETURN_IF_FAILED(select_plane(ctx, image_samples, node));
    // The status is held back until line_art is selected again, or marks after a failed row would
    // go into the image planes.
    const rip_status status = send_image_data(ctx, image, node->next);
    RETURN_IF_FAILED(select_plane(ctx, line_art, node));
    return status;
}

rip_status dither_image_end(rip_context* ctx, dev_node* node) {
    if (const auto* area = static_cast<const region*>(node->data)) {
        page_output* output = output_of(ctx, node);
        if (!output)
            return rip_status::configurationerror;
        // Diffusion waits for the end because samples and mask rows arrive separately, and the
        // errors need the rows from the top down, whatever order the image has.
        dither_job_of(*output).diffuse_plates(*output, *area);
        forget(ctx, node);
    }
    return send_image_end(ctx, node->next);
}

rip_status dither_open(rip_context*, dev_node* node) {
    node->flags &= ~uint32_t{dev_culls};
    return rip_status::ok;
}

rip_status open_dither(rip_context* ctx, const char* text) {
    job_options o;
    if (!job_options_parse(ctx, text,
                           "roll ignorebbox autobbox width= height= dpi= granularity= bandsize= bufsize= totalsize= "
                           "filename= temp= format= ",
                           true, o))
        return rip_status::configurationerror;
    if (o.roll && o.width == 0)
        o.width = 36;
    auto job = std::make_unique<dither_job>(o, "drun%03d.%s");
    job->default_band = 4000000;
    job->sep_models = model_rgb | model_gray | model_cmyk;
    job->composite_models = model_gray;
    job->process_model = model_cmyk;
    job->page_flags = PD_HONOUR_ORDER;
    RETURN_IF_FAILED(job->open(ctx, text));
    // The order counts: line_planes and write_rows take the first half of the planes as those to
    // be written, and the masks below follow the same order.
    const plane_format written{plates_format(1), {}, nullptr, 0, 0};
    const plane_format for_images{plates_format(8) | format_ignores_negative, {}, nullptr, 0, 0};
    RETURN_IF_FAILED(raster_job_install(ctx, std::move(job), {written, for_images}, false, "@dither"));
    uint8_t masks[] = {line_art, image_samples};
    RETURN_IF_FAILED(dev_ask<control::plane_masks>(ctx, std::span<const uint8_t>(masks)));
    // Marks go to the 1-bit planes from the start, and dither_image_data leaves them only for the
    // length of one row.
    return dev_ask<control::plate_mask>(ctx, line_art);
}

} // namespace

// The region in the node's data links the three image calls: the first sets it, the second paints
// into the image planes while it is there, and the last diffuses inside it and lets it go.
const dev_class dither_device = {
    .name = "@dither",
    .flags = dev_data_object, // where the image is painted
    .state = 0,
    .image_begin = dither_image_begin,
    .image_end = dither_image_end,
    .image_data = dither_image_data,
    .open = dither_open,
};

const output_type dither_output_types[] = {
    {"dither", open_dither},
    {},
};

} // namespace rip
