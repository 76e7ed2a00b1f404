// Images that lie at an angle to the pixels. Their rows are collected, and each device row then takes the samples that
// it crosses, as a row of an upright image. The other way round, each row of samples would meet each device row in a
// few pixels only.
#pragma once

#include "rip/graphics/image.h"
#include "rip/raster/image_rows.h"

#include <cstdint>
#include <vector>

namespace rip {

class slanted_image {
public:
    void begin(const image_record& image);
    const image_record& record() const { return source; }
    // Keeps the row of a data call, or the part of it that a mask shows. Rows come in their order.
    void keep(const image_record& image, const region& clip);
    // If not, the rows that are kept must be painted first.
    bool has_room_for(const image_record& image) const { return is_empty() || place_of(image) < most_rows; }
    bool is_empty() const { return rows == 0; }
    // True if the last row is there, and no mask hides any sample that is kept.
    bool is_complete() const { return rows > 0 && first.row + rows == end_row && !has_holes(); }

    // Calls paint(image_record&) for each run of pixels that show the kept rows, and forgets these.
    template<class Paint> rip_status paint(const region& clip, Paint&& paint) {
        rip_status status = rip_status::ok;
        const image_row_outline outline({source.orientation, source.matrix, first}, columns, clip, 0, rows);
        for (int32_t y = outline.y0; y < outline.y1 && !failed(status); ++y) {
            take_row(outline, y, clip);
            for (int32_t from = 0, end = 0; !failed(status) && find_run(from, end); from = end) {
                image_record run = upright_run(y, from, end);
                status = paint(run);
            }
        }
        rows = 0;
        return status;
    }

private:
    int32_t place_of(const image_record& image) const { return image.row_place().first.row - first.row; }
    bool has_holes() const { return !shown.empty(); }
    void begin_rows(const image_record& image, const region& clip);
    void take_row(const image_row_outline& outline, int32_t y, const region& clip);
    bool find_run(int32_t& from, int32_t& end) const;
    image_record upright_run(int32_t y, int32_t from, int32_t end);

    image_record source{};
    int32_t begin_column = 0, end_column = 0, end_row = 0; // of the delivered part, in the whole image

    sample_position first; // of the kept rows, in the whole image
    int32_t rows = 0, most_rows = 0, columns = 0;
    size_t pixel_bytes = 0;
    // `shown` has a byte for each sample, which is 1 where the sample has come. It is empty as long as all have.
    std::vector<uint8_t> samples, shown;

    // The pixels of a device row from `left` on, and which of them are shown, if not all are.
    int32_t left = 0, width = 0;
    std::vector<uint8_t> line, line_shown;
};

} // namespace rip
