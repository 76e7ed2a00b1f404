// The data of JPEG images that the job's filters have decoded, until images show them.
#pragma once

#include "rip/distiller/images/xobjects.h"
#include "rip/images/filters/jpegdata.h"
#include "rip/images/resampler.h"

namespace rip {

class dist_jpeg_store {
public:
    explicit dist_jpeg_store(dist_state& state) : spool(state) {}

    void add(const jpeg_image& image, std::string_view data);
    // Returns false if no image is known that has these samples. Otherwise the stream gets its data, and the entries
    // that go with them.
    bool find(const sample_grid& grid, const sample_digest& samples, dist_state& state, dist_image_stream& stream);

    // An image of this size is likely to be found when all its samples have come.
    bool expects(const sample_grid& grid) const;
    bool is_decoding = false; // A filter was made, and no image has been drawn since.

private:
    struct place {
        jpeg_image image;
        int64_t from, length;
    };
    std::vector<place> places;
    dist_spool spool;
};

} // namespace rip
