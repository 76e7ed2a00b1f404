// The distiller's parameters, as `setdistillerparams` leaves them. The fields are named after their keys.
#pragma once

#include "rip/distiller/writer/value.h"

#include <optional>

namespace rip {

struct dist_state;

enum class dist_colour_strategy : uint8_t { leave_unchanged, device_independent, device_dependent };
enum class dist_object_compression : uint8_t { off, tags, all };
enum class dist_transfer_info : uint8_t { apply, remove, preserve };
enum class dist_downsampling : uint8_t { none, subsample, average, bicubic };

// What is set for each of colour, gray and monochrome images.
struct dist_image_params {
    bool auto_filter = false, downsample = false, encode = false, predictor = false;
    std::string filter; // This names an encoding filter, such as "FlateEncode".
    int32_t resolution = 0;
    dist_downsampling method = dist_downsampling::none;
};

// What decides the form of the file, and so can't change once writing has begun: see dist_state::latched.
struct dist_file_params {
    int32_t level = 13; // This is ten times the PDF version.
    bool compress_pages = false, ascii85_encode_pages = false, optimize = false;
    dist_object_compression compress_objects = dist_object_compression::off;
};

// Bits of dist_params::ignored_orientation_comments.
enum dist_orientation_comment : uint32_t {
    comment_viewing_orientation = 1,
    comment_page_orientation = 2,
    comment_orientation = 4,
};

struct dist_panose_params {
    bool enabled = true;
    std::string default_style = std::string(12, '\0');
    std::vector<std::pair<std::string, std::string>> database; // Each entry is a font's name and its 12 bytes.
};

// The start values are those of dist_default_params.
struct dist_params {
    dist_file_params file; // These are as the job has requested them, latched or not.
    dist_dict stored;      // This holds every key that was accepted, the image dictionaries among them.

    // pages
    bool do_thumbnails = false, mono_thumbnails = false;
    int32_t max_thumbnail_memory = 0;
    bool auto_rotate_pages = false;
    int32_t rotate_landscape_to_portrait = 90, rotate_portrait_to_landscape = 90;
    bool parse_dsc_comments = false;
    uint32_t ignored_orientation_comments = 0;
    bool force_emit_page_group = false;

    // fonts
    bool embed_all_fonts = false, embed_base14_fonts = false, embed_disk_based_cid_fonts = false;
    bool always_embed_all = false, subset_fonts = false, replace_underscores_in_fontnames = false;
    std::vector<std::string> always_embed, never_embed;
    dist_panose_params panose;

    // colour
    dist_colour_strategy colour_conversion_strategy = dist_colour_strategy::leave_unchanged;
    // Each names a profile by its description, or is empty.
    std::u16string cal_cmyk_profile, cal_rgb_profile, cal_gray_profile;
    dist_transfer_info transfer_function_info = dist_transfer_info::remove;
    bool preserve_ucr_and_bg = false, preserve_halftone_info = false, preserve_overprint_settings = false;
    bool opm = false;
    bool overprint_mode_set = false; // The job has called `setoverprintmode`, which then holds over OPM.

    // images
    dist_image_params colour_images, gray_images, mono_images;
    std::string rendered_image_filter; // It is empty when no filter is used.
    bool convert_cmyk_images_to_rgb = false, image_direct_indexed = false;
    int32_t inline_image_threshold = 0;

    // the document
    bool allow_ps_xobjects = false, allow_transparency = false;
    bool create_job_ticket = false, emit_viewer_preferences = false;
    std::string pdfx_trapped; // It is "True", "False", "Unknown", or empty.
    std::optional<dist_dict> security;
    bool security_is_final = false; // The host has chosen it, so the job's own settings are passed over.
    bool acrobat_crypt_filter_length = false;
    int32_t off_optimizations = 0, off_drun_optimizations = 0;
};

dist_dict dist_default_params();
// Keys that are not the distiller's are passed over. The keys before one that fails stay in force.
rip_status dist_set_params(dist_state& state, const dist_dict& params);

} // namespace rip
