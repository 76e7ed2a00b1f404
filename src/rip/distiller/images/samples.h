// The rows of one image, or of one mask, on their way into a stream.
//
// Rows are encoded as they come, unless it is still open how: while they have few colours they wait as indices, and
// while their filter depends on how smooth they are they wait as they are.
#pragma once

#include "rip/distiller/images/compression.h"
#include "rip/distiller/images/jpegstore.h"
#include "rip/distiller/images/palette.h"
#include "rip/distiller/images/rowconverter.h"
#include "rip/distiller/images/xobjects.h"

#include <variant>

namespace rip {

// Gives the colour space in which the image's samples come.
rip_status dist_image_space(dist_content& content, const image_record& image, const dist_space*& space);

class dist_image_samples {
public:
    explicit dist_image_samples(dist_content& owner) : content(owner), state(owner.state) {}

    // Call one of these two first.
    rip_status begin_samples(const image_record& image);
    rip_status begin_mask(const image_record& image);

    // Downsampling leaves out the pixels whose bit in `painted` is clear. A null `painted` hides none.
    rip_status add_row(const uint8_t* row, const uint8_t* painted);
    int32_t rows() const { return rows_taken; }
    bool downsamples() const { return downsampler != nullptr; }
    // Completes the stream. Rows that haven't come repeat the last one; those of a mask are filled with zeros.
    rip_status finish(dist_image_stream& result);

    bool is_inline = false; // If true, the image is to stand in the content stream.

private:
    dist_content& content;
    dist_state& state;
    sample_grid source, grid; // The first is the grid as converted, the second as downsampled.
    int32_t rows_taken = 0, rows_stored = 0;
    std::optional<dist_row_converter> converter; // A mask has no converter.
    const dist_space* space = nullptr;
    std::unique_ptr<row_resampler> downsampler;
    bool thresholds = false; // If true, averaged black and white becomes black and white again.
    bool may_index = false;  // If true, the image may get an Indexed space. A soft mask has to stay gray.
    std::string preferred_filter;
    dist_compression compression;
    dist_smoothness smoothness;
    std::vector<uint8_t> scratch;
    std::vector<uint8_t> last_row; // the last one stored; masks don't keep theirs

    // This is set while the samples may be those of a JPEG image, whose data then replace them.
    struct jpeg_search {
        sample_digest digest;
        // If that is likely, all rows are held back here, and go on their way only when it has turned out wrong.
        std::unique_ptr<dist_spool> held;
    };
    std::optional<jpeg_search> jpeg;

    sample_grid written; // The encoder takes rows of this grid.
    dist_image_stream stream;

    // The ways that rows can take once they have their final size. They change from one to another of those below it
    // when it shows that there are many colours, and at the end.
    using as_indices = std::unique_ptr<dist_palette_rows>; // They have few colours so far.
    using unchanged = std::unique_ptr<dist_spool>;         // Their filter depends on how smooth they all are.
    using encoded = std::unique_ptr<dist_encoder>;
    std::variant<as_indices, unchanged, encoded> way;

    void plan_downsampling(const rip_matrix& to_device, dist_image_class kind, bool is_masked);
    bool fits_inline() const;
    void look_for_jpeg();
    rip_status store_held();
    rip_status store(const uint8_t* row);
    rip_status stop_collecting_colours();
    rip_status send(const uint8_t* row);
    rip_status open_encoder(const sample_grid& form, const dist_space* form_space);
    rip_status encode_indices();
    rip_status encode_unchanged();
};

} // namespace rip
