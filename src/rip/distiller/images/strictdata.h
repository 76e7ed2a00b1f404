// Readers of PDF differ in how much damage they bear. This engine shows images that others leave out, so compressed
// data is looked over before it is copied into a document. That costs next to nothing where the data is sound.
#pragma once

#include <string>
#include <string_view>

namespace rip {

struct dist_strict_data {
    std::string front;     // These bytes belong in front of `data`.
    std::string_view data; // This is the given data, or its end.
    int depth = 0;         // The dictionary has to tell the samples' depth, unless this is 0.
    bool is_sound = true;  // If false, the samples that this engine makes of the data have to take their place.
};
// `filter` is the data's only filter. PDF/A allows fewer kinds of JPEG 2000 images than readers can show.
dist_strict_data dist_make_strict(std::string_view filter, std::string_view data, bool for_archive = false);

} // namespace rip
