// What the option string of the output devices "xlat" and "xlatsep" asks for.
#pragma once

#include "rip/images/downsample.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rip {

struct rip_context;

enum class xlat_mode : uint8_t {
    assembled,     // The pages wait, and the document is written when the job ends.
    file_per_page, // Each page is a document of its own.
    streamed,      // Each page is written when it ends, and the trailer has the counts.
};

enum class xlat_compression : uint8_t { none, flate, dct, lzw, ccitt, run_length };

// Tells how the images of one class (colour, gray or monochrome) are written.
struct xlat_image_options {
    xlat_compression compression = xlat_compression::none;
    bool predictor = false;
    int32_t jpeg_step = 2; // The quality runs from 0, the coarsest, to 4.
    downsample_method method = downsample_method::none;
    float resolution = 300; // Downsampling leads to this many pixels per inch.
    float threshold = 0;    // Images of a lower resolution are left alone.
};

struct xlat_options {
    std::string file_name = "diz.ps", temp_prefix = "%temp%edltmp";
    std::optional<std::string> eps_directory;
    float resolution = 300;
    std::optional<int32_t> width, height; // These limit the medium, in points.
    int32_t first_page = 1;
    int64_t body_memory = 1 << 20; // A page or form of more bytes goes to the temporary file.

    xlat_mode mode = xlat_mode::assembled;
    int32_t level = 1;
    bool separations = false, eps = false, binary = false;
    bool comments = true, profile_comments = false, opi = false;
    bool process_dsc = false, preserve_bbox = false, page_bbox = false;

    bool cid_fonts = true, type42 = false, all_fonts = false, embed_all_fonts = false;
    bool to_unicode = false, invisible_text = false;

    bool devicen = true, cie = true, icc = true; // These kinds of colour space may be written.
    int32_t preferred_components = 4; // CIE-based colours that may not are converted to this many components.
    bool preserve_halftones = false, preserve_transfers = false;

    xlat_image_options colour, gray, mono{.resolution = 1200};
    xlat_compression rendered_compression = xlat_compression::none;
    bool run_length_fallback = false;
    bool masks = true, masks_as_runs = false, reusable_images = false;
};

// The text has the form "type;key;key=value". Items that make no sense are passed over. Returns nothing if two items
// exclude each other.
std::optional<xlat_options> xlat_parse_options(rip_context* ctx, std::string_view text, bool separations);

} // namespace rip
