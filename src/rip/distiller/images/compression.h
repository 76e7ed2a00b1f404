// Which of the job's parameters hold for an image, and the filter that follows from them.
#pragma once

#include "rip/distiller/state.h"
#include "rip/distiller/writer/encoder.h"
#include "rip/images/resampler.h"

#include <optional>

namespace rip {

enum class dist_image_class : uint8_t { mono, gray, colour };

// True if the host wants images soon rather than short.
bool dist_saves_time(const dist_state& state);

const dist_image_params& dist_image_params_of(const dist_params& params, dist_image_class kind);

// Measures how much an image is like a drawing and how little like a photograph. Drawings have flat areas and sharp
// edges, while the neighbouring pixels of a photograph differ a little nearly everywhere.
class dist_smoothness {
public:
    void add_row(const uint8_t* row, const sample_grid& grid);
    double score() const;

private:
    std::vector<uint8_t> previous;
    uint64_t pixels = 0, flat_pixels = 0;
    double sharp = 0, soft = 0; // These sum by how much the differences lie above and below the middle.
};

struct dist_compression {
    std::string filter; // This names a filter such as "FlateEncode", or is empty for none.
    bool predictor = false;
    bool by_smoothness = false;  // If true, the image's score chooses between Flate and DCT.
    bool is_preferred = false;   // If true, this is the compression that the job's data had.
    const char* dictionary = ""; // This names the parameter that holds the encoder's settings.

    // `preferred` is the filter of the job's data, or empty.
    static dist_compression of_class(const dist_params& params, dist_image_class kind, std::string_view preferred);
    static dist_compression of_rendered(const dist_params& params);

    void choose_by(const dist_state& state, const dist_smoothness& smoothness);
    // Returns the filter for the samples as they are written. Indices into a palette never get a lossy one.
    std::optional<dist_filter> filter_for(dist_state& state, const sample_grid& grid, bool are_indices) const;
};

} // namespace rip
