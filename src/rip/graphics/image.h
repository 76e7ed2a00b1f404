// The record of an image on its way down the device chain.
//
// image_begin announces it; then each image_data call carries one image row, one mask row, or both; image_end closes.
// Stages may rewrite fields for the devices below them and put them back before they return.
//
// A band of a rendered page gets only the part of an image that it shows. A matrix that was moved to that part would
// round differently in each band, so the matrix stays the whole image's and `origin` tells where the part begins.
// Devices that make pixels compute every position from a sample's column and row in the whole image. For all other
// devices the origins are zero.
#pragma once

#include "rip/graphics/matrix.h"
#include "rip/kernel/numbers.h"
#include "rip/kernel/value.h"

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace rip {

struct colour_record;
struct dev_node;
struct device_box;
struct rip_path;

enum class image_kind : uint8_t {
    stencil = 0, // painted in the current colour where the mask is set; it has no image rows
    image = 1,
    masked = 2, // an image with a mask
};

enum class image_orientation : uint8_t {
    general = 0,
    rows = 1,    // The image's rows lie along device rows.
    columns = 2, // They lie along device columns.
};

// The geometry that an image dictionary gives. An image and its mask each have their own.
struct image_params {
    int32_t width, height, bits;
    rip_matrix image_matrix; // user space to image space
    bool multiple_sources, interpolate;
};

struct sample_position {
    int32_t column = 0, row = 0;
};

// The place of one row of an image or a mask on the device.
struct image_row_place {
    image_orientation orientation;
    rip_matrix matrix;       // sample u of row v covers (u, v) to (u + 1, v + 1)
    sample_position first{}; // the u and v of the row's first sample

    // True if samples are rectangles of whole device rows and columns.
    bool lies_along_axes() const {
        return orientation == image_orientation::rows || orientation == image_orientation::columns;
    }
};

// Slanted runs of a mask are drawn in pieces that end at multiples of this column, and so does a part of such a mask.
// The pieces then have the same corners, and cover the same pixels, whichever part is drawn.
inline constexpr int32_t mask_piece_columns = 64;

struct image_record {
    // ----- from the set-up
    image_kind kind;
    image_orientation orientation;
    bool interpolate, mask_interpolate;
    bool skip_data;                      // The devices take no rows, so these are read and dropped.
    bool takes_shown_rows;               // The devices need no rows but those of which image_row_is_shown is true.
    bool composited;                     // A document's image is transparent, or has a soft mask.
    bool in_cell;                        // It is recorded for a pattern's cell, and will be drawn over and over.
    const float* decode;                 // each component's minimum and extent; null when the samples need no decoding
    int32_t bits;                        // The delivered samples have 8 or 16 bits, those of stencils 1.
    int32_t source_bits;                 // The job gave samples of this many bits.
    int32_t ncomps;                      // samples in a pixel; 0 for stencils
    rip_matrix matrix;                   // image space to device space
    sample_position origin, mask_origin; // where the visible part begins, in samples and in mask bits
    int32_t width, height;               // the visible part; it is reset to width0 and height0 before every row
    int32_t width0, height0;
    int64_t pixel_count;             // of the whole image, whichever part is visible; 0 if it is another in each band
    int32_t mask_width, mask_height; // A stencil has its size here too.
    int32_t mask_width0, mask_height0;
    rip_path* outline;                   // (0, 0, width, height) in device space, with its region
    const uint32_t *key_low, *key_range; // each component's colour key in delivered samples, or null
    colour_record* colour;
    ps_value intent;
    ps_value preferred_filter; // the encoder of the compression that the job used (DCTEncode ...), or 0
    const void* shading;       // The image shows this, and is another in each band. Null for the images of the job.

    // ----- for each data call
    int32_t row, row_count; // Both count from the first visible row.
    int32_t mask_row, mask_row_count;
    bool has_row, has_mask_row;
    const uint8_t* row_data;      // interleaved; 16-bit samples as the machine stores them
    const uint8_t* mask_row_data; // most significant bit first, 1 paints

    // ----- by the stages
    bool colour_converted; // A colour stage has replaced `colour` and `bits`.
    bool downsampled;      // "@downsample" was inserted for the image, or must not be.
    bool merged;           // The image comes from "@imgmrg".

    // The origin in the grid that `matrix` maps: a stencil's bits, or else an image's samples.
    sample_position placed_origin() const { return kind == image_kind::stencil ? mask_origin : origin; }
    // The matrix that maps the bits of a masked image's mask to device space, as `matrix` maps the samples.
    rip_matrix mask_matrix() const {
        const float across = static_cast<float>(width) / static_cast<float>(mask_width > 0 ? mask_width : 1);
        const float down = static_cast<float>(height) / static_cast<float>(mask_height > 0 ? mask_height : 1);
        return {matrix.a * across, matrix.b * across, matrix.c * down, matrix.d * down, matrix.tx, matrix.ty};
    }
    // Such a mask takes a mask_pairing (maskpairing.h) to tell which samples are seen.
    bool has_mask_of_other_size() const {
        return kind == image_kind::masked && (mask_width != width || mask_height != height);
    }
    // The bits that tell which samples of this call's row are seen. Null without a mask of the image's own size. The
    // other samples may have any colour, such as a key's.
    const uint8_t* painted_samples() const {
        const bool is_alike = kind == image_kind::masked && !has_mask_of_other_size();
        return is_alike && has_row && has_mask_row && row == mask_row ? mask_row_data : nullptr;
    }
    // Where the row of a data call goes. A masked image's matrix maps its samples, not its mask's bits.
    image_row_place row_place() const {
        const sample_position start = placed_origin();
        return {orientation, matrix, {start.column, start.row + (kind == image_kind::stencil ? mask_row : row)}};
    }
};

// A stage holds this guard while the devices below it see a record that it has rewritten. What they tell in the record
// stays; all else is put back.
class image_record_guard {
public:
    explicit image_record_guard(image_record& record) : image(record), before(record) {}
    ~image_record_guard() {
        before.skip_data = image.skip_data;
        before.takes_shown_rows = image.takes_shown_rows;
        before.downsampled = image.downsampled;
        image = before;
    }
    image_record_guard(const image_record_guard&) = delete;
    image_record_guard& operator=(const image_record_guard&) = delete;

private:
    image_record& image;
    image_record before;
};

// Reads one sample of a row whose samples have 1, 2, 4, 8, 12 or 16 bits, the most significant bit first.
inline uint32_t image_sample(const uint8_t* data, size_t index, int32_t bits) {
    switch (bits) {
    case 8:
        return data[index];
    case 16:
        return static_cast<uint32_t>(data[2 * index] << 8 | data[2 * index + 1]);
    case 12: {
        const uint8_t* p = data + index / 2 * 3;
        return static_cast<uint32_t>(index % 2 ? (p[1] & 15) << 8 | p[2] : p[0] << 4 | p[1] >> 4);
    }
    default: {
        const size_t bit = index * static_cast<size_t>(bits);
        return static_cast<uint32_t>(data[bit / 8] >> (8 - bits - static_cast<int32_t>(bit % 8)) & ((1 << bits) - 1));
    }
    }
}

// Calls use(bytes) with the size of a pixel, as a constant for the usual ones, so that copying one takes no call.
template<class Use> void with_pixel_size(size_t bytes, Use&& use) {
    switch (bytes) {
    case 1:
        return use(std::integral_constant<size_t, 1>());
    case 2:
        return use(std::integral_constant<size_t, 2>());
    case 3:
        return use(std::integral_constant<size_t, 3>());
    case 4:
        return use(std::integral_constant<size_t, 4>());
    case 6:
        return use(std::integral_constant<size_t, 6>());
    case 8:
        return use(std::integral_constant<size_t, 8>());
    default:
        return use(bytes);
    }
}

// Sets the image's orientation and outline from its matrix. Edges that nearly lie on a pixel's edge are moved there.
void image_place(rip_context* ctx, image_record& image, int32_t width, int32_t height);
// The window holds the columns and rows of an image that the clip shows, and `margin` more on each side.
struct image_window {
    int32_t x0, x1, y0, y1;
};
image_window image_visible_part(rip_context* ctx, const rip_matrix& matrix, int32_t width, int32_t height,
                                int32_t margin);

// The same for a rendered page: the part covers the same pixels inside the clip as the whole image does.
image_window image_rendered_part(rip_context* ctx, const image_record& image, int32_t width, int32_t height,
                                 int32_t margin, bool has_mask);
// Finds the columns of an image row, or of several rows from there on, that the clip may show, counted from the first
// one that was delivered. A band gets every row of an image that doesn't lie along its own rows, but shows few of its
// columns.
struct image_columns {
    int32_t first = 0, end = 0;
};
image_columns image_seen_columns(const device_box& clip, const image_row_place& place, int32_t count, int32_t rows = 1);
image_columns image_seen_columns(rip_context* ctx, const image_row_place& place, int32_t count);

// Returns the pixel at which a row begins, in an image or mask that lies along the axes.
inline int32_t image_row_edge(int32_t row, float step, float origin) {
    return float_to_int_sat(static_cast<float>(row) * step + origin + 0.4995F);
}

// Returns false if no pixel shows anything of a row that lies along the axes. Of a fine image, many rows lie between
// the centres of two rows of pixels.
bool image_row_is_shown(const image_row_place& place);
// The same for the pixels inside the clip.
bool image_row_is_seen(const device_box& clip, const image_row_place& place);

// Returns the matrix for samples whose columns and rows are counted from `first`.
rip_matrix image_matrix_from(rip_matrix matrix, sample_position first);

} // namespace rip
